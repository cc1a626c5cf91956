/*
 * Reads what classification needs from either form of a representation. RepresentationParts
 * flattens the tree into a list of kinds and pointers, from which a rule picks a part by kind;
 * that part then goes to the overloads that describe or compare it. Node overloads cast to the
 * class that they expect and read from the file's nodes, while item overloads ask the helpers for
 * items. The two forms differ in shape: a node's operands lie below a list node, an item's
 * directly below the item.
 */
#include "items/representation_parts.h"

#include <algorithm>

#include "container/node_walk.h"
#include "items/layers.h"
#include "items/model_words.h"
#include "nodes/model_datasets.h"
#include "nodes/representation_nodes.h"
#include "nodes/resource_expression.h"
#include "nodes/resource_operators.h"

namespace zel::items {

using container::ZelRepresentationNode;

namespace {

/// Calls `add` with the kind of each representation, the whole first.
template <class Add>
void walk(const ZelRepresentationNode& whole, const Add& add)
{
    const auto kindOf = [](const ZelRepresentationNode& node) {
        // What a look-up stands for is no part of this representation.
        const bool isLookup = dynamic_cast<const container::ZelRepresentationLookupNode*>(&node);
        // The look-up still gets an entry, but under Other, so that a search for the kind behind
        // it finds nothing here.
        return isLookup ? RepresentationKind::Other : nodes::getNodeKind(node);
    };
    add(kindOf(whole), whole);
    // Nodes that are no representations, such as the lists that hold operands, get no entry
    // themselves.
    container::walkDescendants(whole, [&](container::ZelBaseNode& node) {
        if (const auto* part = dynamic_cast<const ZelRepresentationNode*>(&node))
            add(kindOf(*part), *part);
        return true;
    });
}

// Each item is added before its children, which puts the whole at the front of the list.
template <class Add>
void walk(ZelRepresentationItem& whole, const Add& add)
{
    add(whole.kind, whole);
    for (const auto& child : whole.children())
        walk(*child, add);
}

// A cast of a reference throws std::bad_cast when the node is of another class, where a pointer
// would give null. Callers must therefore have chosen the node by its kind.
template <class Node>
const Node& as(const ZelRepresentationNode& node)
{
    return dynamic_cast<const Node&>(node);
}

} // namespace

template <class Representation>
RepresentationParts<Representation>::RepresentationParts(Representation& whole)
{
    // The list borrows the parts, so the tree must outlive it and keep its shape meanwhile. The
    // walk adds at least the whole, which whole() and kindOfWhole() need, as they read the front
    // without asking.
    walk(whole, [&](RepresentationKind kind, Representation& representation) {
        parts_.push_back({kind, &representation});
    });
}

template <class Representation>
bool RepresentationParts<Representation>::has(RepresentationKind kind) const
{
    return std::ranges::find(parts_, kind, &Part::kind) != parts_.end();
}

// For the kinds A, B, C, B in walk order, A gives the whole, C gives the third part, and B is
// ambiguous. A second A further down would not matter, since the whole takes precedence.
template <class Representation>
Representation* RepresentationParts<Representation>::findSingle(RepresentationKind kind) const
{
    const auto found = std::ranges::find(parts_, kind, &Part::kind);
    if (found == parts_.end())
        return nullptr;
    // The search goes on behind the first hit, so one pass over the list settles both questions.
    const bool isOnly = found == parts_.begin() ||
                        std::find_if(found + 1, parts_.end(),
                                     [&](const Part& part) { return part.kind == kind; }) == parts_.end();
    if (isOnly)
        return found->representation;
    // Reached only when several parts below the whole have the kind. Items leave the choice to the
    // helper; for nodes that branch isn't instantiated, since it needs an item that can be
    // changed.
    if constexpr (std::is_same_v<Representation, ZelRepresentationItem>)
        return findSingleItemOfClass(&whole(), kind); // warns
    else
        return nullptr;
}

// The template's members are defined in this source alone and declared extern in the header, so
// use with another representation type needs an instantiation here, or it won't link.
template class RepresentationParts<const ZelRepresentationNode>;
template class RepresentationParts<ZelRepresentationItem>;

base::SpecularModelType typeOfSpecularModel(const ZelRepresentationNode& model)
{
    return nodes::getModelType(as<container::ZelSpecularModelNode>(model));
}

base::SpecularModelType typeOfSpecularModel(ZelRepresentationItem& model)
{
    return getSpecularModelType(&model, LayerRole::Whole);
}

SpecularModel describeSpecularModel(const ZelRepresentationNode& node)
{
    const auto& model = as<container::ZelSpecularModelNode>(node);
    // The values follow the order of the fields in SpecularModel. The two flags are neighbours of
    // the same type, so swapping them would compile without complaint.
    return {nodes::getModelType(model),        nodes::getModelVariant(model),
            nodes::readNumLobes(model),        nodes::readFlag(model, "Anisotropic"),
            nodes::readFlag(model, "Fresnel"), nodes::readFresnelVariant(model)};
}

SpecularModel describeSpecularModel(ZelRepresentationItem& model)
{
    // Same field order as for nodes. A model that doesn't give its number of lobes counts as
    // having one.
    return {getSpecularModelType(&model, LayerRole::Whole),
            getSpecularModelVariant(&model, LayerRole::Whole),
            getIntParameterOr(model, "NumLobes", 1),
            getBoolParameter(model, "Anisotropic"),
            getBoolParameter(model, "Fresnel"),
            getSpecularFresnelVariant(&model, LayerRole::Whole)};
}

TransmissionModel describeTransmissionModel(const ZelRepresentationNode& node)
{
    const auto& model = as<container::ZelTransmissionModelNode>(node);
    return {nodes::getModelType(model), nodes::readTransmissionModelVariant(model),
            nodes::readFresnelVariant(model)};
}

TransmissionModel describeTransmissionModel(ZelRepresentationItem& model)
{
    return {getTransmissionModelType(&model, LayerRole::Whole),
            getTransmissionModelVariant(&model, LayerRole::Whole),
            getTransmissionFresnelVariant(&model, LayerRole::Whole)};
}

ClearCoat describeClearCoat(const ZelRepresentationNode& node)
{
    const auto& filter = as<container::ZelClearCoatFilterNode>(node);
    // The file stores the negative, so the flag is inverted: a filter with NoRefraction set
    // doesn't refract.
    return {!nodes::readFlag(filter, "NoRefraction"), nodes::readClearCoatTransmissionVariant(filter)};
}

ClearCoat describeClearCoat(ZelRepresentationItem& filter)
{
    // Items express the same through the type of transmission. Every type but NonRefractiveDirac
    // counts as refracting.
    return {getTransmissionModelTypeOfItem(&filter) != base::TransmissionModelType::NonRefractiveDirac,
            getTransmissionModelVariantOfItem(&filter)};
}

bool isLambert(const ZelRepresentationNode& model)
{
    return nodes::getModelType(as<container::ZelDiffuseModelNode>(model)) == base::DiffuseModelType::Lambert;
}

bool isLambert(ZelRepresentationItem& model)
{
    return getDiffuseModelType(&model) == base::DiffuseModelType::Lambert;
}

// Type and variant must both match; a Charlie sheen of another variant answers false.
bool isCharlieSheen(const ZelRepresentationNode& node)
{
    const auto& model = as<container::ZelSheenModelNode>(node);
    return nodes::getModelType(model) == base::SheenModelType::Charlie &&
           nodes::readSheenModelVariant(model) == base::SheenModelVariant::Estevez2017;
}

bool isCharlieSheen(ZelRepresentationItem& model)
{
    return getSheenModelType(&model) == base::SheenModelType::Charlie &&
           getSheenModelVariant(&model) == base::SheenModelVariant::Estevez2017;
}

bool isHenyeyGreenstein(const ZelRepresentationNode& volume)
{
    return nodes::readPhaseFunction(volume) == base::PhaseFunctionType::HenyeyGreenstein;
}

bool isHenyeyGreenstein(ZelRepresentationItem& volume)
{
    // Items keep the phase function as a string, which is turned into the enumeration so that both
    // overloads compare the same values.
    return base::PhaseFunctionType(getStringParameterOr(volume, "PhaseFunction")) ==
           base::PhaseFunctionType::HenyeyGreenstein;
}

bool hasSeveralTexels(const ZelRepresentationNode& model, RepresentationParameter parameter)
{
    const auto* source = nodes::findParameterResource(model, parameter);
    const auto size = source ? nodes::getSizePixel(*source) : std::nullopt;
    // A size that can't be found counts as no texels to speak of. The product is taken in 64 bits,
    // since 65536 by 65536 would wrap to 0 in 32. One by one gives false, two by one true.
    return size && uint64_t{size->width} * size->height > 1;
}

bool hasSeveralTexels(ZelRepresentationItem& model, RepresentationParameter parameter)
{
    const ZelResourceItem* resource = model.getKeyedChild(parameter);
    const PixelSize size = resource ? resource->getPixelSize() : PixelSize();
    // Multiplied in 64 bits for the same reason as for nodes.
    return uint64_t{size.width} * size.height > 1;
}

bool hasOtherSpecularAmount(const ZelRepresentationNode& compensation,
                            const ZelRepresentationNode& specularModel)
{
    const auto* amount = nodes::findParameterResource(compensation, RepresentationParameter::SpecularAmount);
    const auto* ofModel =
        nodes::findParameterResource(specularModel, RepresentationParameter::SpecularAmount);
    // Without an amount of its own the compensation can't differ; with one, it differs from a
    // model that has none. If both have one, hashes are compared, so two separate nodes that hash
    // alike count as the same amount.
    return amount && !(ofModel && nodes::hashResourceNode(amount) == nodes::hashResourceNode(ofModel));
}

// The model goes unread, and is in the signature so that shared rules can call both overloads
// alike.
bool hasOtherSpecularAmount(ZelRepresentationItem& compensation, ZelRepresentationItem&)
{
    // Items don't repeat the model's amount.
    return compensation.getKeyedChild(RepresentationParameter::SpecularAmount);
}

// Two steps up, not one. A missing parent at either step, or something else than a representation
// there, gives Other.
RepresentationKind getOperatorKind(const ZelRepresentationNode& operand)
{
    const auto* around = dynamic_cast<const ZelRepresentationNode*>(
        operand.parent() ? operand.parent()->parent() : nullptr); // the list of operands lies between
    return around ? nodes::getNodeKind(*around) : RepresentationKind::Other;
}

// One step is enough here, since an item's operands are its children.
RepresentationKind getOperatorKind(ZelRepresentationItem& operand)
{
    const auto* around = dynamic_cast<const ZelRepresentationItem*>(operand.parent());
    return around ? around->kind : RepresentationKind::Other;
}

std::vector<const ZelRepresentationNode*> listLayers(const ZelRepresentationNode& layering)
{
    const auto* operands = nodes::getOperandsEnumeration(layering);
    // Sized in advance so that positions are kept: if the second of three operands is no
    // representation, the result has null in the middle and the third stays third. Without a list
    // of operands the result is empty.
    std::vector<const ZelRepresentationNode*> layers(operands ? operands->getNumChildren() : 0);
    for (size_t i = 0; i < layers.size(); ++i)
        layers[i] = operands->getElement(i);
    return layers;
}

// Has no null entries, because insertChild refuses null.
std::vector<ZelRepresentationItem*> listLayers(ZelRepresentationItem& layering)
{
    std::vector<ZelRepresentationItem*> layers;
    for (const auto& child : layering.children())
        layers.push_back(child.get());
    return layers;
}

} // namespace zel::items
