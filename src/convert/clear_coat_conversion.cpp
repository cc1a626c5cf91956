#include "convert/clear_coat_conversion.h"

namespace zel::convert {

using items::ZelRepresentationItem;

bool convertClearCoat(ZelRepresentationItem&, base::ClearCoatCompatibilityProfile, const base::TaskProgress&)
{
    return false;
}

} // namespace zel::convert
