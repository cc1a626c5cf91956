#include "convert/car_paint_conversion.h"

namespace zel::convert {

using items::ZelRepresentationItem;

std::unique_ptr<ZelRepresentationItem> convertCarPaint2ToGgx(ZelRepresentationItem&, base::ProgressListener*)
{
    return nullptr;
}

} // namespace zel::convert
