#include "studio.h"

#include <algorithm>
#include <cmath>
#include <thread>

namespace {

constexpr int kSize = 640;             // of the picture, in pixels
constexpr int kRaysPerSide = 3;        // of each pixel
constexpr float kRadius = 0.84f;       // of the sphere, in a picture from -1 to 1
constexpr float kTextureRepeat = 2.4f; // across the sphere

float dot(const Vector& a, const Vector& b)
{
    return a.xyz[0] * b.xyz[0] + a.xyz[1] * b.xyz[1] + a.xyz[2] * b.xyz[2];
}

Vector combine(float s, const Vector& a, float t, const Vector& b)
{
    return {{s * a.xyz[0] + t * b.xyz[0], s * a.xyz[1] + t * b.xyz[1], s * a.xyz[2] + t * b.xyz[2]}};
}

Vector cross(const Vector& a, const Vector& b)
{
    return {{a.xyz[1] * b.xyz[2] - a.xyz[2] * b.xyz[1], a.xyz[2] * b.xyz[0] - a.xyz[0] * b.xyz[2],
             a.xyz[0] * b.xyz[1] - a.xyz[1] * b.xyz[0]}};
}

Vector normalize(const Vector& v)
{
    return combine(1.0f / std::sqrt(dot(v, v)), v, 0.0f, v);
}

/// A rectangle that shines towards the sphere.
struct Softbox
{
    Softbox(const Vector& place, float halfWidth, float halfHeight, float light)
        : middle(normalize(place)), right(normalize(cross({{0, 1, 0}}, middle))), up(cross(middle, right)),
          halfWidth(halfWidth / dot(place, middle)), halfHeight(halfHeight / dot(place, middle)),
          radiance(light)
    {
    }

    Vector middle, right, up;    // directions, seen from the sphere's centre
    float halfWidth, halfHeight; // as they would be at a distance of 1
    float radiance;
};

const Softbox kSoftboxes[] = {
    {{{-2.2f, 2.4f, 2.4f}}, 1.2f, 1.2f, 7.0f},
    {{{3.0f, 0.6f, 0.3f}}, 0.35f, 1.8f, 9.0f},
    {{{0.3f, -3.0f, 1.5f}}, 2.0f, 0.8f, 0.6f},
};
constexpr float kWalls = 0.12f;

/// The mean of what comes from a patch around the direction, `width` radians wide.
float radianceFrom(const Vector& direction, float width)
{
    float radiance = kWalls * (1.0f + 0.6f * direction.xyz[1]);
    for (const Softbox& box : kSoftboxes) {
        const float depth = dot(direction, box.middle);
        const auto covered = [=](const Vector& side, float halfSize) {
            const float inside = halfSize * depth - std::abs(dot(direction, side));
            return std::clamp(0.5f + inside / width, 0.0f, 1.0f);
        };
        radiance += box.radiance * covered(box.right, box.halfWidth) * covered(box.up, box.halfHeight);
    }
    return radiance;
}

/// A part of all that surrounds the sphere.
struct Patch
{
    Vector direction;
    float solidAngle, width;
};

/// Patches in all directions, the smaller the closer to the camera. The sphere mirrors them: the smallest lie
/// where polished materials take their light from. Each ray takes other ones.
std::vector<Patch> patchesFor(int ray)
{
    constexpr int kNumPatches = 80, kNumRays = kRaysPerSide * kRaysPerSide;
    std::vector<Patch> patches;
    for (int i = 0; i < kNumPatches; ++i) {
        const int index = i * kNumRays + ray;
        const float t = (index + 0.5f) / (kNumPatches * kNumRays);
        const float z = 1.0f - 2.0f * t * t * t; // t^3 of all directions lie closer
        const float r = std::sqrt(1.0f - z * z);
        const float angle = 2.3999632f * index;
        const float solidAngle = 12.566371f * 3.0f * t * t / kNumPatches;
        const float width = std::sqrt(solidAngle) / kRaysPerSide; // other rays fill the rest
        patches.push_back({{{r * std::cos(angle), r * std::sin(angle), z}}, solidAngle, width});
    }
    return patches;
}

/// The texture lies on the front like a cloth, with no seam and all of its area kept.
SurfacePoint placeOnSphere(const Vector& normal, float aspect, const std::vector<Patch>& patches)
{
    const Vector x = normalize(combine(1.0f, {{1, 0, 0}}, -normal.xyz[0], normal));
    const Vector y = cross(normal, x);
    const auto toSurface = [=](const Vector& v) { return Vector{{dot(v, x), dot(v, y), dot(v, normal)}}; };
    const float stretch = kTextureRepeat / std::sqrt(2.0f * (1.0f + normal.xyz[2]));
    SurfacePoint point{
        {stretch * normal.xyz[0], -stretch * aspect * normal.xyz[1]}, toSurface({{0, 0, 1}}), {}, {}};
    for (const Patch& patch : patches) {
        const float cosine = dot(patch.direction, normal);
        const Vector mirrored = combine(2.0f * cosine, normal, -1.0f, patch.direction);
        if (cosine > 0.0f)
            point.lights.push_back(
                {toSurface(mirrored), patch.solidAngle * radianceFrom(mirrored, patch.width)});
    }
    point.lightFrom = [=](const Vector& v) {
        return radianceFrom(combine(1.0f, combine(v.xyz[0], x, v.xyz[1], y), v.xyz[2], normal), 0.02f);
    };
    return point;
}

/// Behind the sphere: a wall that is lit from above, and the sphere's soft shadow on it.
Color backdrop(float x, float y)
{
    const float glow = 0.10f + 0.55f * std::exp(-0.8f * ((x + 0.5f) * (x + 0.5f) + (y - 0.6f) * (y - 0.6f)));
    const float distance = std::hypot(x - 0.12f, y + 0.14f) - 0.8f * kRadius;
    const float light = glow * (1.0f - 0.7f * std::exp(-std::max(0.0f, distance) * 6.0f));
    return {{light, 0.97f * light, 0.92f * light}};
}

uint8_t toDisplay(float light)
{
    const float exposed = 1.0f - std::exp(-1.1f * light); // film, too, never burns out at once
    const float encoded =
        exposed < 0.0031308f ? 12.92f * exposed : 1.055f * std::pow(exposed, 1.0f / 2.4f) - 0.055f;
    return static_cast<uint8_t>(std::lround(255.0f * std::clamp(encoded, 0.0f, 1.0f)));
}

} // namespace

Picture photographSphere(float aspect, const std::function<Color(const SurfacePoint&)>& shade)
{
    constexpr int kNumRays = kRaysPerSide * kRaysPerSide;
    std::vector<std::vector<Patch>> patches;
    for (int ray = 0; ray < kNumRays; ++ray)
        patches.push_back(patchesFor(ray));

    Picture picture{kSize, kSize, std::vector<uint8_t>(3 * kSize * kSize)};
    const auto exposePixel = [&](int column, int row) {
        Color sum;
        for (int ray = 0; ray < kNumRays; ++ray) {
            const float x = 2.0f * (column + (ray % kRaysPerSide + 0.5f) / kRaysPerSide) / kSize - 1.0f;
            const float y = 1.0f - 2.0f * (row + (ray / kRaysPerSide + 0.5f) / kRaysPerSide) / kSize;
            const float z2 = kRadius * kRadius - x * x - y * y;
            const Vector normal{{x / kRadius, y / kRadius, std::sqrt(std::max(0.0f, z2)) / kRadius}};
            sum += z2 > 0.0f ? shade(placeOnSphere(normal, aspect, patches[ray])) : backdrop(x, y);
        }
        for (int c = 0; c < 3; ++c)
            picture.pixels[3 * (row * kSize + column) + c] = toDisplay(sum.rgb[c] / kNumRays);
    };

    const int numThreads = std::max(1u, std::thread::hardware_concurrency());
    std::vector<std::thread> threads;
    for (int thread = 0; thread < numThreads; ++thread)
        threads.emplace_back([&, thread] {
            for (int row = thread; row < kSize; row += numThreads)
                for (int column = 0; column < kSize; ++column)
                    exposePixel(column, row);
        });
    for (std::thread& thread : threads)
        thread.join();
    return picture;
}
