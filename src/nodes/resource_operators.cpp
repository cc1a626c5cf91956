/*
 * Describes the data behind a tree of operators, creates such operators and finds the parameter
 * that one belongs to. Questions about size and spectra go through testSources, which walks down
 * the operands to the look-ups and hands each to the caller's test; findExamples then supplies the
 * resources to ask. Sizes are gathered as a maximum over the look-ups, while spectral answers must
 * hold for each of them. The way back from a node to its parameter rests on kParameters, which
 * lists the parameters of each representation class.
 */
#include "nodes/resource_operators.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <set>

#include "container/node_paths.h"
#include "container/resource_locations.h"
#include "nodes/chunk_table.h"
#include "nodes/resource_nodes.h"

namespace zel::nodes {
namespace {

using Parameter = RepresentationParameter;

// Reading uses find and takes a missing collection as no operands; only
// appendResourceLookupOperand creates it.
constexpr container::TypedChild<container::ZelEnumerationNode<ZelResourceOperatorNode>> kOperands{"Operands"};

template <class Node>
bool is(const ZelBaseNode& node)
{
    // Derived classes match too. The function has this plain form so that kParameters can store
    // pointers to it.
    return dynamic_cast<const Node*>(&node);
}

/// The resources that tell what the data of a look-up are like.
std::vector<ZelResourceNode*> findExamples(const ZelAbstractLookupOperatorNode& lookup)
{
    // For a look-up of chunks the first resource stands for all the others, while any other
    // look-up gives every resource that its locations lead to.
    std::vector<ZelResourceNode*> resources;
    if (const auto* chunks = dynamic_cast<const ZelChunkLookupOperatorNode*>(&lookup))
        resources = {getFirstResource(*chunks)};
    else
        resources = resolveResourceLocations(lookup);
    // Callers dereference the entries unchecked, so nulls have to go here. The list can end up
    // empty, which each caller must allow for.
    std::erase(resources, nullptr);
    return resources;
}

/// Whether `test` holds for all look-ups from which the operator takes its data, and no operand is missing.
/// An operator without operands is tested too. Each is tested once, however many operators link to it.
template <class Test>
bool testSources(const ZelResourceOperatorNode& source, const Test& test,
                 std::set<container::ObjectInfo::Id>& tested)
{
    const size_t numOperands = getNumOperands(source);
    // True is right for an operator seen before: had its test failed, the whole walk would have
    // ended then. Entering it before the descent also stops operators that link back to
    // themselves.
    if (!tested.insert(source.id()).second)
        return true;
    // A look-up is a leaf whatever children it has. For an operator that has no operands and is no
    // look-up the cast gives null, so each test must accept a null pointer.
    if (numOperands == 0 || is<ZelAbstractLookupOperatorNode>(source))
        return test(dynamic_cast<const ZelAbstractLookupOperatorNode*>(&source));
    for (size_t i = 0; i < numOperands; ++i) {
        const ZelResourceOperatorNode* operand = getOperand(source, i);
        // The walk stops at the first failure, so a test that gathers something may have seen only
        // some of the look-ups.
        if (!operand || !testSources(*operand, test, tested))
            return false;
    }
    return true;
}

template <class Test>
bool testSources(const ZelResourceOperatorNode& source, const Test& test)
{
    std::set<container::ObjectInfo::Id> tested;
    return testSources(source, test, tested);
}

/// How a resource and the metadata of a representation tell one kind of size.
template <class Number>
struct SizeQueries
{
    // The getters return `otherwise` for an unknown extent. includeSize passes -1, which no real
    // extent can be.
    Number (*getWidth)(const ZelResourceNode&, Number otherwise, LegacyPlaces);
    Number (*getHeight)(const ZelResourceNode&, Number otherwise, LegacyPlaces);
    const char *widthDataset, *heightDataset;
};
constexpr SizeQueries<int32_t> kPixels{getWidthPixel, getHeightPixel, "WidthPixel", "HeightPixel"};
constexpr SizeQueries<float> kMillimetres{getWidthMM, getHeightMM, "WidthMM", "HeightMM"};

/// The larger of the known widths and heights. `size` stays as it is when there are none.
template <class Size, class Number>
bool includeSize(const ZelAbstractLookupOperatorNode& lookup, const SizeQueries<Number>& queries, Size& size)
{
    bool isKnown = false;
    // The comparison turns down the -1 for unknown as well as NaN, and isfinite turns down
    // infinity. An extent of 0 counts as known.
    const auto isPossible = [](Number extent) { return extent >= 0 && std::isfinite(extent); };
    const auto include = [&](Number width, Number height) {
        // A width without a height is dropped, so that half a size never makes the result known.
        if (!isPossible(width) || !isPossible(height))
            return;
        // Both extents grow on their own: 512 x 256 and 256 x 1024 give 512 x 1024, which neither
        // resource has. Negative numbers are gone by now, so the conversion to the unsigned fields
        // of PixelSize keeps the value.
        size.width = std::max<decltype(size.width)>(size.width, width);
        size.height = std::max<decltype(size.height)>(size.height, height);
        isKnown = true;
    };
    // The older places are left out here because the representation's metadata are asked below,
    // and only when no resource knows its size.
    for (const ZelResourceNode* resource : findExamples(lookup))
        include(queries.getWidth(*resource, -1, LegacyPlaces::Ignore),
                queries.getHeight(*resource, -1, LegacyPlaces::Ignore));
    if (isKnown)
        return true;

    const auto* representation = container::getTopRepresentation(lookup);
    const auto* metaData = representation ? findRepresentationMetaData(*representation) : nullptr;
    // Neither number is set until its read succeeds, hence the chain of conditions before include.
    Number width, height;
    if (metaData && metaData->readDataset(queries.widthDataset, &width, 1) &&
        metaData->readDataset(queries.heightDataset, &height, 1))
        include(width, height);
    return isKnown;
}

template <class Size, class Number>
std::optional<Size> findSize(const ZelResourceOperatorNode& source, const SizeQueries<Number>& queries)
{
    Size size;
    // One look-up without a known size makes the whole answer unknown, and what `size` has
    // gathered by then is discarded. An operator without operands passes and adds nothing.
    const bool isKnown = testSources(source, [&](const ZelAbstractLookupOperatorNode* lookup) {
        return !lookup || includeSize(*lookup, queries, size);
    });
    return isKnown ? std::optional(size) : std::nullopt;
}

/// The number behind `mark`, at which `text` must begin and past which it moves.
std::optional<int32_t> takeNumber(const char*& text, char mark)
{
    // With "(1,2)" the first call takes 1 and leaves `text` at ",2)", where the call for ',' goes
    // on. On failure `text` doesn't move.
    if (*text != mark)
        return {};
    char* end;
    const long long number = std::strtoll(text + 1, &end, 10);
    // `end` stays behind the mark when there are no digits. strtoll answers a number too large for
    // it with its own limit, which the range check turns down too.
    if (end == text + 1 || !std::in_range<int32_t>(number))
        return {};
    text = end;
    return static_cast<int32_t>(number);
}

template <class Node>
Node* createOperator(ZelBaseNode& parent, std::string_view name, bool overwrite)
{
    // The cast gives null both when no child was created and when the child is of another class.
    return dynamic_cast<Node*>(parent.createChild(name, Node::staticTypeKey(), overwrite));
}

/// The parameters of each class, which also has those of its base.
constexpr struct
{
    // Tests by class including derived ones, so several rows can apply to one representation; this
    // is how a class gets the parameters of its base.
    bool (*isHolder)(const ZelBaseNode&);
    std::initializer_list<Parameter> parameters;
} kParameters[] = {
    {is<container::ZelDiffuseModelNode>,
     {Parameter::DiffuseColor, Parameter::DiffuseNormal, Parameter::DiffuseHeight}},
    {is<container::ZelGaussianSpecularModelNode>, {Parameter::GaussianLobes}},
    {is<container::ZelSpecularModelNode>,
     {Parameter::SpecularColor, Parameter::SpecularAmount, Parameter::SpecularNormal,
      Parameter::SpecularLobes, Parameter::AnisotropicRotation, Parameter::SpecularFresnel,
      Parameter::SpecularIor, Parameter::DiffuseRoughnessThreshold, Parameter::SpecularHeight}},
    {is<container::ZelSheenModelNode>,
     {Parameter::SheenColor, Parameter::SheenLobes, Parameter::SheenNormal}},
    {is<container::ZelTransmissionModelNode>,
     {Parameter::TransmissionColor, Parameter::TransmissionNormal, Parameter::TransmissionIor,
      Parameter::InternalReflectionAmount}},
    {is<container::ZelNonRefractiveDiracTransmissionModelNode>,
     {Parameter::TransmissionSpecularColor, Parameter::TransmissionSpecularAmount,
      Parameter::TransmissionFresnel}},
    {is<container::ZelGGXTransmissionModelNode>, {Parameter::TransmissionLobes}},
    {is<container::ZelSvbrdfNode>, {Parameter::SvbrdfHeight, Parameter::SvbrdfAlpha}},
    {is<container::ZelClearCoatFilterNode>, {Parameter::ClearCoatIor, Parameter::ClearCoatNormal}},
    {is<container::ZelDisplacementFilterNode>, {Parameter::DisplacementHeight}},
    {is<container::ZelTransparencyFilterNode>, {Parameter::TransparencyAlpha}},
    {is<container::ZelTabulatedBrdfNode>, {Parameter::TabulatedBrdf}},
    {is<container::ZelFlakesBtfNode>, {Parameter::FlakesBtf}},
    {is<container::ZelVolumetricRepresentationNode>,
     {Parameter::Absorption, Parameter::Scattering, Parameter::PhaseFunctionAsymmetry, Parameter::VolumeIor}},
    {is<container::ZelCompensationModelNode>, {Parameter::SpecularAmount}},
};

/// The table of tiles is the one parameter that no operator holds.
constexpr bool areParametersComplete()
{
    // Counts through the enumerators up to None, which therefore has to stay the last one, with no
    // gaps before it.
    for (uint32_t number = 0; number < static_cast<uint32_t>(Parameter::None); ++number) {
        const auto parameter = static_cast<Parameter>(number);
        const bool isListed = std::ranges::any_of(kParameters, [&](const auto& row) {
            return std::ranges::find(row.parameters, parameter) != row.parameters.end();
        });
        // One comparison covers both mistakes: a parameter that no row lists, and a row that lists
        // SynthesisLut.
        if (isListed == (parameter == Parameter::SynthesisLut))
            return false;
    }
    return true;
}
static_assert(areParametersComplete(), "a new parameter has to stand beside the classes that have it");

} // namespace

ResourceOperation getOperation(const ZelResourceOperatorNode& source)
{
    // Look-ups are told by their class, without a read of "Operation"; only other operators store
    // the word.
    if (is<ZelResourceLookupOperatorNode>(source))
        return ResourceOperation::Lookup;
    if (is<ZelChunkLookupOperatorNode>(source))
        return ResourceOperation::ChunkLookup;
    return ResourceOperation(source.readWideStringDatasetOr("Operation", L""));
}

std::optional<PixelSize> getSizePixel(const ZelResourceOperatorNode& source)
{
    return findSize<PixelSize>(source, kPixels);
}

std::optional<SizeMM> getSizeMM(const ZelResourceOperatorNode& source)
{
    return findSize<SizeMM>(source, kMillimetres);
}

bool isSpatiallyVarying(const ZelResourceOperatorNode& source)
{
    const auto pixels = getSizePixel(source);
    // Multiplied in 64 bits, since 65536 x 65536 would wrap to 0 in 32 and count as no texels. A
    // single texel, 1 x 1, doesn't vary.
    if (!pixels || uint64_t{pixels->width} * pixels->height < 2)
        return false;
    const auto size = getSizeMM(source);
    return size && size->width > 0 && size->height > 0;
}

bool isSpectral(const ZelResourceOperatorNode& source)
{
    return testSources(source, [](const ZelAbstractLookupOperatorNode* lookup) {
        if (!lookup)
            return false;
        const auto examples = findExamples(*lookup);
        // Locations that all lead nowhere count as spectral, since nothing else is known of their data.
        const bool isNamed =
            is<ZelResourceLookupOperatorNode>(*lookup) && !readResourceLocations(*lookup).empty();
        // all_of is true for an empty list, so the first condition is what turns down a look-up
        // without locations or a chunk look-up without a resource.
        return (isNamed || !examples.empty()) &&
               std::ranges::all_of(examples, [](const auto* resource) { return isSpectral(*resource); });
    });
}

bool canConvertToSpectra(const ZelResourceOperatorNode& source, bool acceptNonSpectral)
{
    return testSources(source, [&](const ZelAbstractLookupOperatorNode* lookup) {
        if (!lookup)
            return false;
        const auto examples = findExamples(*lookup);
        // Unlike isSpectral, this accepts a resource look-up even when its list of locations is
        // empty.
        return (is<ZelResourceLookupOperatorNode>(*lookup) || !examples.empty()) &&
               std::ranges::all_of(examples, [&](const auto* resource) {
                   return canConvertToSpectra(*resource, acceptNonSpectral);
               });
    });
}

ZelResourceNode* findByText(const ZelAbstractLookupOperatorNode& lookup, std::string_view selector)
{
    // strtoll needs a terminated text, which a string_view doesn't promise. The copy must outlive
    // `text`, which points into it.
    const std::string terminated(selector);
    const char* text = terminated.c_str();
    if (const auto* chunks = dynamic_cast<const ZelChunkLookupOperatorNode*>(&lookup)) {
        // Two statements in this order, because each call moves `text` on: the channel comes
        // before the chunk.
        const auto channel = takeNumber(text, '(');
        const auto chunk = takeNumber(text, ',');
        return channel && chunk ? getChunkResource(*chunks, *channel, *chunk) : nullptr;
    }
    // An empty selector means location 0, and "[2]" means location 2. "[-1]" parses as well, so
    // the sign is checked before the cast would turn it into a huge index.
    const auto index = selector.empty() ? 0 : takeNumber(text, '[');
    return index && *index >= 0 ? resolveResourceLocation(lookup, static_cast<size_t>(*index)) : nullptr;
}

size_t getNumOperands(const ZelResourceOperatorNode& source)
{
    const auto* operands = source.find(kOperands);
    return operands ? operands->getNumChildren() : 0;
}

ZelResourceOperatorNode* getOperand(const ZelResourceOperatorNode& source, size_t index)
{
    const auto* operands = source.find(kOperands);
    // Without the collection the answer is null, which testSources takes as a missing operand.
    return operands ? operands->getElement(index) : nullptr;
}

bool writeOperation(ZelArithmeticResourceOperatorNode& source, ResourceOperation operation)
{
    // getOperation reads the word back from this dataset, so the two names must agree.
    return source.writeStringDataset("Operation",
                                     base::EncodedString::fromWide(operation.orEmptyWideString()));
}

ZelArithmeticResourceOperatorNode* createArithmeticOperatorNode(ZelBaseNode& parent, std::string_view name)
{
    return createOperator<ZelArithmeticResourceOperatorNode>(parent, name, true);
}

ZelResourceLookupOperatorNode* createResourceLookupOperatorNode(ZelBaseNode& parent, std::string_view name,
                                                                bool overwrite)
{
    return createOperator<ZelResourceLookupOperatorNode>(parent, name, overwrite);
}

ZelResourceLookupOperatorNode* appendResourceLookupOperand(ZelArithmeticResourceOperatorNode& source)
{
    auto* operands = source.findOrCreate(kOperands);
    return operands ? dynamic_cast<ZelResourceLookupOperatorNode*>(
                          operands->appendElement(ZelResourceLookupOperatorNode::staticTypeKey()))
                    : nullptr;
}

RepresentationParameter getResourceParameterId(const ZelBaseNode& node)
{
    const ZelBaseNode* outermost = &node;
    // Only the outermost operator is stored under the parameter's key. For a look-up inside a
    // product that gives the specular colour, the climb ends at the product, which then matches
    // SpecularColor.
    while (const auto* outer = outermost->findAncestor<ZelResourceOperatorNode>())
        outermost = outer;
    const auto* representation = node.findAncestor<container::ZelRepresentationNode>();
    // Operators are compared by identity, and only for parameters that the representation's class
    // has. A parameter listed in two rows, as SpecularAmount is, gives the same answer from
    // either.
    if (representation)
        for (const auto& [isHolder, parameters] : kParameters)
            for (const Parameter parameter : parameters)
                if (isHolder(*representation) &&
                    findParameterResource(*representation, parameter) == outermost)
                    return parameter;
    return Parameter::None;
}

} // namespace zel::nodes
