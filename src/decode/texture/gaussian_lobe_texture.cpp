/*
 * Makes the "gaussianTex" entry from a material's lobe resource. For the Gaussian model, findLobes
 * collects the planes that fit, buildGaussianLobeTexture sorts their values into layers and turns
 * the lobes by the material's rotation, and makeLevels stores the result as halves where these
 * suffice. The Gaussian2 model skips the sorting and has its texture loaded whole. Resources that
 * don't fit are logged, not thrown, and the result can then be an empty texture.
 */
#include "decode/texture/gaussian_lobe_texture.h"

#include <algorithm>
#include <cmath>

#include "base/logging.h"

namespace zel::decode {

using base::half;
using Texture = base::Texture<float>;

namespace {

/// The parameters of one lobe, angle by angle, whether the angles are slices or channels.
struct Lobe
{
    // Belongs to the resource, which must outlive the lobe.
    const Texture& texture;
    bool flips;

    const float* texel(uint64_t x, uint64_t y, uint64_t slice) const
    {
        // Rows are counted in the target's order. In a flipped texture of 4 rows, row 0 is read
        // from row 3.
        return texture.pixel(x, flips ? texture.height() - 1 - y : y, slice);
    }
};

std::vector<Lobe> findLobes(const items::Resource& resource, uint64_t numValues, base::TextureOrigin origin)
{
    std::vector<Lobe> lobes;
    for (const items::Resource::Plane& plane : resource.planes) {
        // The test for no levels has to come first, as front() needs one. Only the product of
        // slices and channels counts: 4 angles with 4 parameters may come as 16 slices of one
        // channel or as 4 slices of four.
        if (plane.levels->empty() ||
            plane.levels->front().depth() * plane.levels->front().channels() != numValues) {
            ZEL_LOG(base::engineLogger, Warning, "Invalid size of Gaussian lobe resource.");
            continue;
        }
        const Texture& texture = plane.levels->front();
        // The first plane that is accepted sets the size for all others. Until then a plane is
        // compared with itself and passes.
        const Texture& first = lobes.empty() ? texture : lobes.front().texture;
        if (texture.width() == first.width() && texture.height() == first.height())
            lobes.push_back({texture, resource.hasOtherOrigin(origin)});
        else
            ZEL_LOG(base::engineLogger, Warning,
                    "Gaussian lobe resources #0 and #"
                        << lobes.size() << " do not match in size, which is not yet supported.");
    }
    return lobes;
}

/// A parameter block of four begins with the lobe's centre, which turns with the material.
void turnLobe(float angle, float* parameters)
{
    const float cosine = std::cos(angle), sine = std::sin(angle);
    // Both are copied before either is written, since each result needs the two old values. A
    // centre at (1, 0) goes to (0, -1) for an angle of a quarter turn.
    const float x = parameters[0], y = parameters[1];
    parameters[0] = cosine * x + sine * y;
    parameters[1] = cosine * y - sine * x;
}

Texture buildGaussianLobeTexture(const std::vector<Lobe>& lobes, const Texture* rotation, uint64_t numAngles,
                                 uint64_t numParameters)
{
    if (lobes.empty())
        return {};
    Texture output(lobes.front().texture.width(), lobes.front().texture.height(), numAngles * lobes.size(),
                   numParameters);
    for (uint64_t layer = 0; layer < output.depth(); ++layer) {
        // The lobes change fastest and the angles slowest. With two lobes of four parameters,
        // layer 5 is lobe 1 at angle 2, whose values start at number 8.
        const Lobe& lobe = lobes[layer % lobes.size()];
        const uint64_t first = layer / lobes.size() * numParameters;
        const uint64_t numChannels = lobe.texture.channels();
        for (uint64_t y = 0; y < output.height(); ++y)
            for (uint64_t x = 0; x < output.width(); ++x) {
                float* parameters = output.pixel(x, y, layer);
                // Value numbers run through the channels of a slice and then on to the next slice.
                // With 3 channels, number 8 is channel 2 of slice 2, and number 9 is channel 0 of
                // slice 3.
                for (uint64_t i = 0; i < numParameters; ++i)
                    parameters[i] = lobe.texel(x, y, (first + i) / numChannels)[(first + i) % numChannels];
                // A rotation of a single texel holds for the whole surface. Any other must have
                // the lobes' size, which makeGaussianLevels asks for. It was loaded with the
                // target's origin, so its rows aren't flipped here.
                const float angle = !rotation                    ? 0.0f
                                    : rotation->numPixels() == 1 ? *rotation->data()
                                                                 : *rotation->pixel(x, y);
                if (numParameters == 4 && angle != 0.0f)
                    turnLobe(angle, parameters);
            }
    }
    return output;
}

using Levels = decltype(TextureEntry::levels);

/// Halves, unless a value is too large for them.
Levels makeLevels(items::TexturePointer texture)
{
    // One value beyond the range of halves keeps the whole texture in floats.
    if (std::any_of(texture->data(), texture->dataEnd(),
                    [](float value) { return std::abs(value) > kLargestHalf; }))
        return TextureLevels<float>{std::move(texture)};
    return makeHalfLevel(*texture);
}

Levels makeGaussianLevels(const brdf::BrdfModelInfo& model, const items::Resource& resource,
                          std::optional<ParameterSource> rotation, TextureTarget target)
{
    const uint64_t numAngles = model.gaussThetaAngles.size();
    // The model's counts are signed. Without the limit, a negative one would turn into a huge
    // unsigned number.
    const auto numParameters = static_cast<uint64_t>(std::max(model.numGaussParams, 0));
    const std::vector<Lobe> lobes = findLobes(resource, numAngles * numParameters, target.origin);
    if (lobes.size() != static_cast<uint64_t>(std::max(model.numGaussLobes, 0)) ||
        lobes.size() < resource.planes.size())
        ZEL_LOG(base::engineLogger, Warning,
                "Invalid or unsupported resources for Gaussian model encountered. (For Gaussian lobes, only "
                "resource lookups with exactly one resource per lobe are supported yet.)");
    items::TexturePointer angles;
    // Without a lobe there is no size to load the angles at, and nothing to turn.
    if (rotation && !lobes.empty()) {
        const Texture& first = lobes.front().texture;
        const items::PixelSize pixels{static_cast<uint32_t>(first.width()),
                                      static_cast<uint32_t>(first.height())};
        target.system = TargetSystem::SeparateTextures; // whose shaders take plain angles
        angles = loadParameterTexture(std::move(*rotation), target, {pixels});
    }
    return makeLevels(std::make_shared<const Texture>(
        buildGaussianLobeTexture(lobes, angles.get(), numAngles, numParameters)));
}

Levels makeGaussian2Levels(ParameterSource lobes, const TextureTarget& target, const items::SizeMM& size)
{
    constexpr uint64_t kMostChannels = 4;
    // No size in pixels is given, so the texture keeps its own resolution but covers the whole
    // material.
    items::TexturePointer texture = loadParameterTexture(std::move(lobes), target, {{}, size});
    if (texture->channels() <= kMostChannels)
        return makeLevels(std::move(texture));
    ZEL_LOG(base::engineLogger, Warning, "Invalid or unsupported resources for Gaussian2 model encountered.");
    return TextureLevels<half>{std::make_shared<const base::Texture<half>>()};
}

} // namespace

TextureEntry makeGaussianLobeTexture(const brdf::BrdfModelInfo& model, ParameterSource lobes,
                                     std::optional<ParameterSource> rotation, const TextureTarget& target,
                                     const items::SizeMM& largest)
{
    const bool isGaussian2 = model.model == base::SpecularModelType::Gaussian2;
    // Read here because the lobes may be moved away below. Gaussian2 lobes are loaded to cover the
    // whole material, so they get its size.
    const items::SizeMM size = isGaussian2 || !lobes.resource ? largest : lobes.getCoverage().size;
    // Takes the place of a missing resource, and has to live until the levels are made, as the
    // lobes refer into it.
    const items::Resource none;
    return {.name = "gaussianTex",
            .levels = isGaussian2 ? makeGaussian2Levels(std::move(lobes), target, largest)
                                  : makeGaussianLevels(model, lobes.resource ? *lobes.resource : none,
                                                       std::move(rotation), target),
            .sampler = kSurfaceSampler,
            .isTextureArray = true,
            .widthMM = static_cast<float>(size.width),
            .heightMM = static_cast<float>(size.height)};
}

} // namespace zel::decode
