#pragma once

#include <memory>

#include "base/conversion_flags.h"
#include "base/progress_listener.h"
#include "items/representation_item.h"

namespace zel::convert {

/// A copy of the representation after those of the allowed conversions that apply to it. Null when one of
/// them fails, and for null. The listener may be null. `origin` is where the textures of the host begin.
std::unique_ptr<items::ZelRepresentationItem> convertRepresentation(const items::ZelRepresentationItem* item,
                                                                    base::ConversionSet allowed,
                                                                    base::ProgressListener* listener,
                                                                    base::TextureOrigin origin = {});

} // namespace zel::convert
