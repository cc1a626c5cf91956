#pragma once

#include "items/resource.h"

namespace zel::decode {

/// How texels of a colour become colours of the target, times a constant tint if there is one. A single
/// channel becomes all of the tint's. There is no route when one of the two has no way to the target.
items::Resource::Route getTintedColorTransform(const items::Resource& color, const items::Resource* tint,
                                               const color::ColorSpecPointer& target);

} // namespace zel::decode
