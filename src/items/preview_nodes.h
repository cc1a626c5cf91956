#pragma once

#include <string>
#include <vector>

#include "container/node_classes.h"
#include "container/version.h"
#include "items/resource.h"

namespace zel::items {

using container::ZelRepresentationNode;

// Previews lie below their representation, each with a chain of smaller images. Files below version 1 keep
// them with the representation's metadata, without names.

size_t getNumPreviewImages(const ZelRepresentationNode& representation);
/// In the order in which they were stored. Nothing beyond them.
std::optional<std::string> getPreviewImageName(const ZelRepresentationNode& representation, size_t index);
/// The full image that a library of this version is to show; null when there is none.
const container::ZelResourceNode* findPreviewImageNode(const ZelRepresentationNode& representation,
                                                       size_t index);

struct StoredPreview
{
    const base::Texture<float>& image; ///< the alpha is the last channel
    SizeMM sizeMM;
    base::TextureOrigin origin;
    bool hasAlpha;
    const container::ZelColorSpecNode* colorSpec;
};
/// Puts the preview in the place of the one with that name, and answers the nodes that hold it now: readers
/// up to version 1.5 get an opaque image beside one with alpha. `version` is that of the representation. None
/// when the file didn't take all of it, and then what was there is there still.
std::vector<container::ZelBaseNode*> writePreviewImageNode(ZelRepresentationNode& representation,
                                                           const std::string& name,
                                                           const container::Version& version,
                                                           const StoredPreview& preview);

} // namespace zel::items
