#pragma once

#include "decode/carpaint2/car_paint.h"

namespace zel::decode::carpaint2 {

/// Throws std::runtime_error for flakes that are incomplete. Without any patch they count as none.
CarPaintFlakeData readFlakeBtfFromItem(const items::ZelRepresentationItem& item);

/// The specification of colours with so many channels, which is "sRGB,E" where there are three of them and
/// the stored one has another number. Null for one that doesn't fit otherwise.
color::ColorSpecPointer findFittingColorSpec(const color::ColorSpecPointer& stored, uint64_t numChannels);

/// The parameter's resource, or null. Throws std::runtime_error when a part of it is missing in the file:
/// nobody could tell which one.
items::ResourcePointer getCompleteResource(const items::ZelRepresentationItem& item,
                                           items::RepresentationParameter parameter);

} // namespace zel::decode::carpaint2
