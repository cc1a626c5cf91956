#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/smart_enum.h"
#include "nodes/parameter_vocabulary.h"
#include "nodes/standard_children.h"

namespace zel::nodes {

using container::ZelAbstractLookupOperatorNode;
using container::ZelArithmeticResourceOperatorNode;
using container::ZelResourceLookupOperatorNode;
using container::ZelResourceNode;
using container::ZelResourceOperatorNode;

struct ResourceOperationWords
{
    enum Value { Lookup, Multiply, Add, Divide, Subtract, ChunkLookup };
    static constexpr const char* words[] = {"lookup", "mul", "add", "div", "sub", "chunklookup"};
};
using ResourceOperation = base::SmartEnum<ResourceOperationWords>;

// An operator says where a parameter's data come from. These describe the data that it stands for.

ResourceOperation getOperation(const ZelResourceOperatorNode& source);
struct PixelSize
{
    uint32_t width = 0, height = 0;
};
std::optional<PixelSize> getSizePixel(const ZelResourceOperatorNode& source);
struct SizeMM
{
    double width = 0, height = 0;
};
std::optional<SizeMM> getSizeMM(const ZelResourceOperatorNode& source);
/// Whether there are at least two texels, with a physical size.
bool isSpatiallyVarying(const ZelResourceOperatorNode& source);
bool isSpectral(const ZelResourceOperatorNode& source);
bool canConvertToSpectra(const ZelResourceOperatorNode& source, bool acceptNonSpectral);

/// The resource that a selector picks: "" or "[2]" by location, "(1,2)" by channel and chunk. Null when there
/// is none or the text doesn't parse.
ZelResourceNode* findByText(const ZelAbstractLookupOperatorNode& lookup, std::string_view selector);

// The operands of an arithmetic operator are operators again.
size_t getNumOperands(const ZelResourceOperatorNode& source);
ZelResourceOperatorNode* getOperand(const ZelResourceOperatorNode& source, size_t index);

// What creates operators answers null when the file takes none.
bool writeOperation(ZelArithmeticResourceOperatorNode& source, ResourceOperation operation);
/// Takes the place of a child that has the name.
ZelArithmeticResourceOperatorNode* createArithmeticOperatorNode(ZelBaseNode& parent, std::string_view name);
ZelResourceLookupOperatorNode* createResourceLookupOperatorNode(ZelBaseNode& parent, std::string_view name,
                                                                bool overwrite);
ZelResourceLookupOperatorNode* appendResourceLookupOperand(ZelArithmeticResourceOperatorNode& source);

/// The operator of a representation's parameter; null when there is none of that class.
template <class Node = ZelResourceOperatorNode>
Node* findParameterResource(const container::ZelRepresentationNode& representation,
                            RepresentationParameter parameter)
{
    const auto* parameters = findResourcesCollection(representation);
    return parameters ? parameters->template getChild<Node>(getParameterKey(parameter)) : nullptr;
}
/// The parameter whose operator the node is, or stands in.
RepresentationParameter getResourceParameterId(const ZelBaseNode& node);

} // namespace zel::nodes
