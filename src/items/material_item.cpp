/*
 * Builds the root of an item tree, either from one representation node of a file or as a copy of
 * another root. Both constructors add representations through appendRepresentation, which adopts
 * them below this item and keeps ownership.
 */
#include "items/material_item.h"

#include <algorithm>
#include <limits>

#include "base/names.h"
#include "color/spectrum_nodes.h"
#include "container/material_node.h"
#include "container/zel_file.h"
#include "items/item_reading.h"

namespace zel::items {

ZelMaterialItem::ZelMaterialItem(const container::ZelRepresentationNode* representation)
{
    if (!representation)
        return;
    // Without a material node above it, the representation is still read, but name, path and
    // spectra stay empty.
    if (const auto* material = representation->findAncestor<container::ZelMaterialNode>()) {
        materialName = material->name();
        filePath = base::pathToWide(material->file()->path());
        exampleSpectra = color::readSpectrumArray(material->find(container::kExampleReflectanceSpectra));
    }
    appendRepresentation(readRepresentationItem(*representation));
}

ZelMaterialItem::ZelMaterialItem(const ZelMaterialItem& other, ResourceCopies copies)
    : ZelItem(other), materialName(other.materialName), filePath(other.filePath),
      exampleSpectra(other.exampleSpectra)
{
    // The copies share their resources at first; for Own, one pass over the finished tree detaches
    // them.
    for (const auto& representation : other.representations_)
        appendRepresentation(
            std::make_unique<ZelRepresentationItem>(*representation, ResourceCopies::Shared));
    if (copies == ResourceCopies::Own)
        detachItemTreeResources(*this);
}

ZelRepresentationItem*
ZelMaterialItem::appendRepresentation(std::unique_ptr<ZelRepresentationItem> representation)
{
    return representation ? representations_.emplace_back(adopt(std::move(representation))).get() : nullptr;
}

void ZelMaterialItem::replaceRepresentation(size_t index,
                                            std::unique_ptr<ZelRepresentationItem> representation)
{
    representations_.at(index) = adopt(std::move(representation));
}

SizeMM ZelMaterialItem::getMinSizeMM() const
{
    constexpr double kLargest = std::numeric_limits<double>::max();
    // Width and height are minimised separately: 10 x 40 and 30 x 20 give 10 x 20. Without
    // representations, both stay at the largest double.
    SizeMM smallest{kLargest, kLargest};
    for (const auto& representation : representations_) {
        const SizeMM size = representation->getSizeMM();
        smallest = {std::min(smallest.width, size.width), std::min(smallest.height, size.height)};
    }
    return smallest;
}

ZelRepresentationItem* ZelMaterialItem::getChild(size_t index) const
{
    return index < representations_.size() ? representations_[index].get() : nullptr;
}

} // namespace zel::items
