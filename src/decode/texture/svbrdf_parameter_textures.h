#pragma once

#include <optional>
#include <span>

#include "decode/svbrdf/svbrdf.h"
#include "decode/texture/texture_decoder.h"
#include "items/texture_resizing.h"

namespace zel::decode {

// The parameters of SVBRDFs as shaders want them, whether each has a texture of its own or several share one.

/// What textures have in common that meet in one.
struct TextureCoverage
{
    items::PixelSize pixels = {}; ///< 0: as many as are stored
    items::SizeMM size = {};      ///< 0: as large as the stored texture
    items::MeetingTextures stored = {};
};
/// Null resources are skipped. There is a texel at least. `numChannels` are those of the texture in which
/// they meet, if these may be many.
TextureCoverage findCommonCoverage(std::span<const ResourcePointer> resources, uint64_t numChannels = 0);

/// What a parameter's texture is made from.
struct ParameterSource
{
    RepresentationParameter parameter;
    ResourcePointer resource;
    const brdf::LambertBasedBrdfModel* model = nullptr; ///< null for the parameters of a coat
    ResourcePointer tint = {};
    ResourcePointer lobes = {}; ///< where the model computes the parameter from them too

    TextureCoverage getCoverage() const;
};

/// Shaders know Gaussian lobes for no more angles of the view.
inline constexpr size_t kMaxGaussianAngles = 4;

/// Nothing for a parameter that the system's shaders do without. The model stays the SVBRDF's own.
std::optional<ParameterSource> findParameterSource(const Svbrdf& svbrdf, TargetSystem system,
                                                   RepresentationParameter parameter);

/// The parameter's default as a single texel. It has as many channels as the texture.
items::TexturePointer makeDefaultTexel(const ParameterSource& source, const TextureTarget& target);

/// The default, after a record, where a resource doesn't fit. A value that is the same everywhere stays one
/// texel in any coverage. Textures that nobody else holds are changed in place.
items::TexturePointer loadParameterTexture(ParameterSource source, const TextureTarget& target,
                                           const TextureCoverage& coverage = {});

PropertyMap getSvbrdfProperties(const Svbrdf& svbrdf, TargetSystem system);

/// For shaders that take a texture for each parameter: those that the material has or its models need, in the
/// order of their numbers.
std::vector<TextureEntry> makeParameterTextures(Svbrdf svbrdf, const TextureTarget& target,
                                                base::ProgressListener* listener);

} // namespace zel::decode
