#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "color/spectrum.h"
#include "items/representation_item.h"

namespace zel::items {

/// The root of an item tree: what decoders and conversions work on in place of the file.
class ZelMaterialItem final : public ZelItem
{
public:
    std::string materialName;
    std::wstring filePath;
    color::SpectrumArray exampleSpectra; ///< reflectances that are typical of the material; mostly none

    ZelMaterialItem() = default;
    /// Reads the representation with all its resources; the material's other representations stay out.
    explicit ZelMaterialItem(const container::ZelRepresentationNode* representation);
    ZelMaterialItem(const ZelMaterialItem& other, ResourceCopies copies);

    const std::vector<std::unique_ptr<ZelRepresentationItem>>& representations() const
    {
        return representations_;
    }
    /// Null for null.
    ZelRepresentationItem* appendRepresentation(std::unique_ptr<ZelRepresentationItem> representation);
    /// Deletes the one at `index`, which must exist, as must the new one.
    void replaceRepresentation(size_t index, std::unique_ptr<ZelRepresentationItem> representation);

    /// The smallest of the representations' largest sizes.
    SizeMM getMinSizeMM() const override;
    size_t getNumChildren() const override { return representations_.size(); }
    ZelRepresentationItem* getChild(size_t index) const override;

private:
    std::vector<std::unique_ptr<ZelRepresentationItem>> representations_;
};

} // namespace zel::items
