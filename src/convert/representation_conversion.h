#pragma once

#include <memory>

#include "base/conversion_flags.h"
#include "base/progress_listener.h"
#include "decode/texture/texture_decoder.h"
#include "items/representation_item.h"

namespace zel::convert {

/// A copy of the representation after those of the allowed conversions that apply to it. Null when one of
/// them fails, and for null. The listener may be null. `host` wants the textures.
std::unique_ptr<items::ZelRepresentationItem> convertRepresentation(const items::ZelRepresentationItem* item,
                                                                    base::ConversionSet allowed,
                                                                    base::ProgressListener* listener,
                                                                    const decode::TextureTarget& host = {});

} // namespace zel::convert
