#include "nodes/resource_expression.h"

#include <functional>

#include "container/resource_locations.h"
#include "nodes/resource_operators.h"

namespace zel::nodes {

namespace {

/// The operator as a text, with lengths in front of the locations so that no two lists read alike.
std::wstring describe(const ZelResourceOperatorNode* source)
{
    std::wstring text;
    if (const auto* lookup = dynamic_cast<const ZelResourceLookupOperatorNode*>(source)) {
        for (const std::string& location : container::readResourceLocations(*lookup))
            text += std::to_wstring(location.size()) + L':' + std::wstring(location.begin(), location.end());
    } else if (const auto* arithmetic = dynamic_cast<const ZelArithmeticResourceOperatorNode*>(source)) {
        for (size_t i = 0; i < getNumOperands(*arithmetic); ++i)
            text += (i == 0 ? L"(" : getOperation(*arithmetic).orEmptyWideString()) +
                    describe(getOperand(*arithmetic, i));
        if (!text.empty())
            text += L')';
    }
    return text;
}

} // namespace

uint64_t hashResourceNode(const ZelResourceOperatorNode* source)
{
    const std::wstring text = describe(source);
    return text.empty() ? 0 : std::hash<std::wstring>()(text);
}

} // namespace zel::nodes
