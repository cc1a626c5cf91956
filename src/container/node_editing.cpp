#include "base/logging.h"
#include "container/node.h"

namespace zel::container {

ZelBaseNode* ZelBaseNode::replaceChild(std::string_view name, std::string_view typeKey)
{
    if (const ZelBaseNode* other = getChild(name);
        other && other->typeKey() == ZelRegularNode::staticTypeKey()) {
        const std::string stored = readTypeKey(other->group_);
        if (!stored.empty() && stored != other->typeKey()) {
            ZEL_LOG(base::zelLogger, Warning,
                    "\"" << other->getPath() << "\" has the unknown type " << stored << " and is kept");
            return nullptr;
        }
    }
    return createChild(name, typeKey, true);
}

} // namespace zel::container
