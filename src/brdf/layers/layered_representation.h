#pragma once

#include <memory>

#include "base/progress_listener.h"
#include "brdf/layers/coating_layer.h"
#include "color/spectrum.h"

namespace zel::brdf {

/// A coated material taken apart: at most one coat, the representation below it, and the maps that apply to
/// both.
struct LayeredRepresentation
{
    std::shared_ptr<CoatingLayer> coat = {}; ///< null without one
    /// Null below a clear-coat filter that filters nothing.
    std::shared_ptr<items::ZelRepresentationItem> baseItem = {};
    // Null where the material has none.
    items::ResourcePointer height = {};
    items::ResourcePointer alpha = {};
    color::SpectrumArray exampleSpectra = {}; ///< of the material
};

/// From a layering operator or a clear-coat filter, below transparency and displacement filters. Throws
/// std::runtime_error with the reason for a refusal; the listener may be null.
LayeredRepresentation readLayeredRepresentation(items::ZelRepresentationItem& item,
                                                base::ProgressListener* listener);

/// The other way round, for storing: the coat becomes a filter or a layer, whichever can hold it. Throws
/// std::runtime_error with the reason when neither can.
std::unique_ptr<items::ZelRepresentationItem> writeLayeredRepresentation(const LayeredRepresentation& stack);

} // namespace zel::brdf
