#pragma once

#include "items/representation_item.h"

namespace zel::items {

// Tables that a node holds itself, not through a resource. False when they are missing or don't fit.

bool readTabulatedBrdf(ZelRepresentationItem& item, const container::ZelTabulatedBrdfNode& node);
/// One image for each pair of angles. Black ones are left out, and the item's "PatchesLookupTable" tells
/// which image belongs to a pair, or -1.
bool readFlakesBtf(ZelRepresentationItem& item, const container::ZelFlakesBtfNode& node);
/// The stored table of the same kind, for images in a resource, which has to be read before.
bool readPatchesLookupTable(ZelRepresentationItem& item, const container::ZelFlakesBtfNode& node);

} // namespace zel::items
