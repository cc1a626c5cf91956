#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "color/color_spec.h"
#include "items/preview_nodes.h"

namespace zel::items {

/// A small rendering of a material, in a colour space of its own. Immutable once it is made.
struct PreviewImage
{
    base::Texture<float> image;
    SizeMM sizeMM;
    base::TextureOrigin textureOrigin; ///< where the first row lies
    color::ColorSpecPointer colorSpec;

    /// The alpha follows the colour's channels.
    bool hasAlphaChannel() const { return image.channels() == colorSpec->getNumChannels() + 1; }
};

/// Null for what isn't a colour image.
std::shared_ptr<const PreviewImage> getPreviewImage(const ZelRepresentationNode& representation,
                                                    const container::ZelResourceNode& imageNode);

/// In another colour space, and from the other corner if need be. Nothing, with a record, when there is no
/// way.
std::optional<base::Texture<float>> transformPreviewImage(const PreviewImage& preview,
                                                          const color::TrichromaticDefinition& target,
                                                          base::TextureOrigin origin);

/// How a preview was rendered. Whatever is empty isn't stored.
struct PreviewParameters
{
    std::wstring illumination, technique, creator;
    std::optional<bool> renderedWithClearCoat;
    std::vector<int32_t> creatorVersion;
    std::wstring creatorVersionSuffix;

    bool operator==(const PreviewParameters&) const = default;
};

/// An empty name means "default". False when the preview doesn't fit its colour space, or the file didn't
/// take it.
bool storePreviewImage(const PreviewImage& preview, ZelRepresentationNode& representation, std::string name,
                       PreviewParameters parameters);

} // namespace zel::items
