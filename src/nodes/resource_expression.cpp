/*
 * Reduces a tree of resource operators to one number by turning each node into text and hashing
 * that. Look-ups contribute their locations, and arithmetic operators contribute their operations
 * and the hashes of their operands. As std::hash is only sure to repeat within one run of the
 * program, the results are not fit for storing.
 */
#include "nodes/resource_expression.h"

#include <functional>
#include <map>

#include "container/resource_locations.h"
#include "nodes/resource_operators.h"

namespace zel::nodes {

namespace {

/// Operators may share operands, so each is hashed once.
using KnownHashes = std::map<container::ObjectInfo::Id, uint64_t>;

uint64_t hash(const ZelResourceOperatorNode* source, KnownHashes& known)
{
    if (!source)
        return 0;
    // The entry is set to 0 before the operands are visited, so an operator that leads back to
    // itself reads 0 and the recursion ends. Later insertions into a std::map leave this iterator
    // valid.
    const auto [answer, isNew] = known.try_emplace(source->id(), 0);
    if (!isNew)
        return answer->second;
    std::wstring text;
    if (const auto* lookup = dynamic_cast<const ZelResourceLookupOperatorNode*>(source)) {
        // With lengths in front, no two lists of locations read alike.
        for (const std::string& location : container::readResourceLocations(*lookup))
            text += std::to_wstring(location.size()) + L':' + std::wstring(location.begin(), location.end());
    } else if (const auto* arithmetic = dynamic_cast<const ZelArithmeticResourceOperatorNode*>(source)) {
        // Operands with the hashes 5 and 7 joined by an operation "+" read "(5+7", so their order
        // matters.
        for (size_t i = 0; i < getNumOperands(*arithmetic); ++i)
            text += (i == 0 ? L"(" : getOperation(*arithmetic).orEmptyWideString()) +
                    std::to_wstring(hash(getOperand(*arithmetic, i), known));
    }
    return answer->second = text.empty() ? 0 : std::hash<std::wstring>()(text);
}

} // namespace

uint64_t hashResourceNode(const ZelResourceOperatorNode* source)
{
    KnownHashes known;
    return hash(source, known);
}

} // namespace zel::nodes
