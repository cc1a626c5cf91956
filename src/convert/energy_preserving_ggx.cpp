#include "convert/energy_preserving_ggx.h"

namespace zel::convert {

using items::ZelRepresentationItem;

bool convertGgxToEpGgx(ZelRepresentationItem&, base::ProgressListener*)
{
    return false;
}

bool convertEpGgxToGgx(ZelRepresentationItem&, base::ProgressListener*)
{
    return false;
}

} // namespace zel::convert
