#include "decode/carpaint/flake_evaluation.h"

#include <algorithm>
#include <numbers>
#include <optional>

#include "base/texel_wrapping.h"
#include "brdf/fresnel.h"
#include "brdf/half_difference.h"

namespace zel::decode::carpaint {
namespace {

constexpr Vector3 kUp{0.0f, 0.0f, 1.0f};

struct Directions
{
    Vector3 light, view;
};

/// Rougher paints have flakes that lean further from the surface: those which reflect between two directions
/// below the coat were measured between others. Nothing where these would never leave the coat.
std::optional<Directions> findMeasuredDirections(const Directions& outside, float ior, float roughScale)
{
    if (roughScale == 1.0f)
        return outside;
    const auto enterCoat = [ior](const Vector3& direction) {
        return -brdf::refractDirection(kUp, direction, 1.0f, ior).direction;
    };
    brdf::HalfDifference pair =
        brdf::halfDifferenceFrame(enterCoat(outside.view), enterCoat(outside.light), kUp);
    const float theta = brdf::angleOf(pair.half.z) / roughScale;
    const Vector3 azimuth = brdf::normalizeVector3({pair.half.x, pair.half.y, 0.0f});
    pair.half = std::sin(theta) * azimuth + std::cos(theta) * kUp;
    const auto [view, light] = brdf::directionsFromHalfDifference(pair, kUp);

    const brdf::Refraction viewOut = brdf::refractDirection(kUp, view, ior, 1.0f);
    const brdf::Refraction lightOut = brdf::refractDirection(kUp, light, ior, 1.0f);
    if (viewOut.isTotalReflection || lightOut.isTotalReflection)
        return std::nullopt;
    return Directions{-lightOut.direction, -viewOut.direction};
}

/// Turned about the normal until the view has no azimuth.
Vector3 turnWithView(const Vector3& light, const Vector3& view)
{
    const float radius = std::hypot(view.x, view.y);
    const float c = radius > 0.0f ? view.x / radius : 1.0f;
    const float s = radius > 0.0f ? view.y / radius : 0.0f;
    return {c * light.x + s * light.y, c * light.y - s * light.x, light.z};
}

/// The last measured view that leans no further than an angle, and the weights of it and of the next one.
struct ViewBlend
{
    size_t first;
    std::array<float, 2> weights; ///< their sum is up to 1.5 halfway between the two
};

ViewBlend blendViews(const std::vector<float>& polarAngles, float theta)
{
    constexpr float kHalfPi = std::numbers::pi_v<float> / 2.0f;
    const auto weightAt = [](float distance) {
        constexpr float kEnd = 0.60653067f; // of a Gaussian, at its standard deviation
        const float bell = (std::exp(-0.5f * distance * distance) - kEnd) / (1.0f - kEnd);
        return 1.0f - bell * bell * bell * bell;
    };
    size_t first = polarAngles.size() - 1;
    while (first > 0 && !(polarAngles[first] <= theta))
        --first;
    const bool isLast = first + 1 == polarAngles.size();
    const float end = isLast ? kHalfPi : polarAngles[first + 1];
    const float position = (theta - polarAngles[first]) / (end - polarAngles[first]);
    const float share = std::max(0.0f, std::min(1.0f, position)); // 0 / 0 counts as 1
    return {first, {weightAt(1.0f - share), isLast ? 0.0f : weightAt(share)}};
}

struct TileTexel
{
    uint32_t tile, x, y;
};

/// Hides that the same patches come again and again: some tiles show theirs with rows and columns swapped,
/// and most upside down.
TileTexel findTileTexel(const FlakeBtf& flakes, float u, float v)
{
    const auto width = static_cast<uint32_t>(flakes.patches.width());
    const auto height = static_cast<uint32_t>(flakes.patches.height());
    const auto x = static_cast<uint32_t>(base::texelAt(base::wrapTextureCoordinate(u), flakes.synthWidth()));
    const auto y = static_cast<uint32_t>(base::texelAt(base::wrapTextureCoordinate(v), flakes.synthHeight()));
    const uint32_t tile = y / height * static_cast<uint32_t>(flakes.synthTilesX) + x / width;
    const bool isTransposed = tile % 3 == 0;
    const uint32_t column = (isTransposed ? y : x) % width;
    const uint32_t row = (isTransposed ? x : y) % height;
    return {tile, column, tile % 4 == 1 ? row : height - 1 - row};
}

} // namespace

std::array<float, 3> evalFlakeBtf(const FlakeBtf& flakes, const Vector3& light, const Vector3& view, float u,
                                  float v, float ior)
{
    std::array<float, 3> color{};
    const auto measured = findMeasuredDirections({light, view}, ior, flakes.roughScale);
    if (!measured)
        return color;
    const ViewBlend views = blendViews(flakes.viewPolarAngles, brdf::angleOf(measured->view.z));
    const TileTexel texel = findTileTexel(flakes, u * flakes.spatialScale, v * flakes.spatialScale);
    const auto addView = [&](size_t index, float viewWeight, DiskPoint lightPoint) {
        const size_t* entries = flakes.synthEntries.data() + index * flakes.lights.size();
        const LerpRecord& lights = lookupDiskGridCell(*flakes.lightLut, lightPoint);
        for (int i = 0; i < 3; ++i) {
            const size_t entry = entries[lights.indices[i]];
            if (entry == FlakeBtf::kNoTiles)
                continue;
            const float weight = viewWeight * lights.weights[i];
            const base::half* value =
                flakes.patches.pixel(texel.x, texel.y, flakes.synthMap[entry + texel.tile]);
            for (int k = 0; k < 3; ++k)
                color[k] += weight * value[k];
        }
    };

    const DiskPoint point = projectToUnitDisk(turnWithView(measured->light, measured->view));
    // Seen along the normal, a light's azimuth makes no difference. It was measured for one only.
    const float radius = std::hypot(point.u - 0.5f, point.v - 0.5f);
    addView(views.first, views.weights[0], views.first == 0 ? DiskPoint{radius + 0.5f, 0.5f} : point);
    if (views.first + 1 < flakes.views.size())
        addView(views.first + 1, views.weights[1], point);
    return color;
}

} // namespace zel::decode::carpaint
