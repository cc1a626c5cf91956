#include "convert/spatially_constant.h"

namespace zel::convert {

using items::ZelRepresentationItem;

bool convertToSpatiallyConstant(ZelRepresentationItem&, base::ProgressListener*)
{
    return false;
}

} // namespace zel::convert
