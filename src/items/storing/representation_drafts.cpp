/*
 * Picks the node class for a representation and prepares a draft node that is to take the place of
 * a stored one. The type key of the item, found behind filters without effect, decides whether the
 * draft is a copy of the stored node, a copy of one behind its filters, or a new node that
 * inherits documents. The stored node is left as it is throughout. Samplers can be judged only
 * once the draft has its new parameters, as they stay when old and new look alike.
 */
#include "items/storing/representation_drafts.h"

#include <algorithm>
#include <stdexcept>

#include "base/logging.h"
#include "base/names.h"
#include "container/node_walk.h"
#include "items/item_reading.h"
#include "nodes/model_classes.h"
#include "nodes/representation_nodes.h"
#include "nodes/standard_children.h"

namespace zel::items {

using container::DraftNode;
using container::ZelBaseNode;
using container::ZelRepresentationNode;
using Kind = RepresentationKind;

namespace {

/// The node classes of all but specular and transmission models, which have several.
constexpr struct
{
    Kind kind;
    std::string_view typeKey;
} kNodeClasses[] = {
    {Kind::CarPaint, container::ZelCarpaintNode::key},
    {Kind::Svbrdf, container::ZelSvbrdfNode::key},
    {Kind::Layered, container::ZelLayeredNode::key},
    {Kind::DiffuseModel, container::ZelLambertDiffuseModelNode::key},
    {Kind::TabulatedBrdf, container::ZelTabulatedBrdfNode::key},
    {Kind::FlakesBtf, container::ZelFlakesBtfNode::key},
    {Kind::ClearCoatFilter, container::ZelClearCoatFilterNode::key},
    {Kind::TransparencyFilter, container::ZelTransparencyFilterNode::key},
    {Kind::DisplacementFilter, container::ZelDisplacementFilterNode::key},
    {Kind::AdditionOperator, container::ZelSummationOperatorNode::key},
    {Kind::MultiplicationOperator, container::ZelMultiplicationOperatorNode::key},
    {Kind::SubtractionOperator, container::ZelSubtractionOperatorNode::key},
    {Kind::DivisionOperator, container::ZelDivisionOperatorNode::key},
    {Kind::LayeringOperator, container::ZelLayeringOperatorNode::key},
    {Kind::Volumetric, container::ZelVolumetricRepresentationNode::key},
    {Kind::DiffuseCompensationModel, container::ZelDiffuseCompensationModelNode::key},
    {Kind::SpecularCompensationModel, container::ZelSpecularCompensationModelNode::key},
    {Kind::SheenCompensationModel, container::ZelSheenCompensationModelNode::key},
    {Kind::SheenModel, container::ZelCharlieSheenModelNode::key},
};

/// Empty for a model that files don't hold.
template <class Type, class Class, size_t count>
std::string_view findTypeKey(const Class (&classes)[count], Type type)
{
    const Class* found = nodes::findModelClass(classes, type.value());
    return found ? found->typeKey : std::string_view();
}

} // namespace

std::string_view itemTypeKey(const ZelRepresentationItem& item)
{
    if (item.kind == Kind::SpecularModel) {
        const auto type = readWord<base::SpecularModelType>(item, "Model");
        if (type == base::SpecularModelType::Gaussian2)
            ZEL_LOG(base::zelLogger, Error, "Gaussian2 model not intended for storage in Zel file");
        return findTypeKey(nodes::kSpecularModelClasses, type);
    }
    if (item.kind == Kind::TransmissionModel)
        return findTypeKey(nodes::kTransmissionModelClasses,
                           readWord<base::TransmissionModelType>(item, "TransmissionModel"));
    // The table goes by kind alone, and its rows for these two stand for Lambert and Charlie.
    // Other models have to be turned away here, or they would be stored under the wrong class.
    if ((item.kind == Kind::DiffuseModel &&
         readWord<base::DiffuseModelType>(item, "Model") != base::DiffuseModelType::Lambert) ||
        (item.kind == Kind::SheenModel &&
         readWord<base::SheenModelType>(item, "Model") != base::SheenModelType::Charlie))
        return {};
    // A kind without a row has no node class, and its empty key makes replaceRepresentation() give
    // up.
    const auto found = std::ranges::find(kNodeClasses, item.kind, [](const auto& row) { return row.kind; });
    return found == std::end(kNodeClasses) ? std::string_view() : found->typeKey;
}

// Goes down along first children while a filter has no enabled resource. A transparency filter
// without one, over a clear coat that has one, gives the clear coat. Null comes back when idle
// filters lead to no other item.
ZelRepresentationItem* skipIdleFilters(ZelRepresentationItem* item)
{
    const auto isIdleFilter = [](const ZelRepresentationItem& item) {
        return (item.kind == Kind::ClearCoatFilter || item.kind == Kind::TransparencyFilter ||
                item.kind == Kind::DisplacementFilter) &&
               countEnabledKeyedResources(item) == 0 &&
               // The first car paints have a coat in any case.
               getRepresentationClass(item, true) != RepresentationClass::CarPaint;
    };
    while (item && isIdleFilter(*item))
        item = item->children().empty() ? nullptr : item->children().front().get();
    return item;
}

namespace {

// Besides its parts, a representation has documents: previews, metadata, and whatever other programs keep
// there. They belong to the whole, whichever class it has.

using container::kPrefixed;

// These make up a filter itself, so they stay behind when it gives way. Copied along, its input or
// resources would replace those of the draft.
constexpr std::string_view kParts[] = {
    kPrefixed<"Input">,   kPrefixed<"Operands">,       kPrefixed<"Resources">,
    kPrefixed<"Sources">, kPrefixed<"HemisphereLUTs">, kPrefixed<"HemisphereLUTCollection">,
};
constexpr std::string_view kPreviews[] = {kPrefixed<"PreviewImages">, kPrefixed<"PreviewImages.ver">,
                                          kPrefixed<"PreviewImageParameters">};

template <class Names>
bool contains(const Names& names, std::string_view name)
{
    return std::ranges::find(names, name) != std::end(names);
}

/// Those that fit any class. Metadata may tell how older ones are to be read.
bool isCommonDocument(std::string_view name)
{
    return !name.starts_with(container::kVendorPrefix) || contains(kPreviews, name);
}

/// Lets a new filter stand before what is stored. What only a later version knows stays with its class. From
/// now on the filter says what the representation is.
bool moveBehindFilter(ZelBaseNode& stored, ZelBaseNode& filter)
{
    // Works on a copy below the filter, so the stored node keeps its documents. A step that fails
    // answers false, and makeDraft() drops the whole draft.
    constexpr std::string_view kMetaData = kPrefixed<"MetaData">;
    ZelBaseNode* input = stored.parent()->copyChild(stored.name(), filter, kPrefixed<"Input">);
    return input && input->removeDataset("RepresentationClass") &&
           std::ranges::all_of(input->listChildNames(), [&](const std::string& name) {
               return !(isCommonDocument(name) || name == kMetaData) ||
                      input->moveChild(name, &filter, name, false, false);
           });
}

/// Gives the draft the documents of what it replaces. They go before those that it has already.
template <class IsWanted>
bool copyDocuments(ZelBaseNode& replaced, ZelBaseNode& draft, IsWanted isWanted)
{
    return std::ranges::all_of(replaced.listChildNames(), [&](const std::string& name) {
        // What the draft has under the same name is removed first, so in makeDraft() the documents
        // of a filter win over those behind it.
        return !isWanted(name) ||
               ((!draft.hasChild(name) || draft.removeChild(name)) && replaced.copyChild(name, draft, name));
    });
}

/// The same for what other programs have written into a filter that gives way.
bool shareDatasets(const ZelBaseNode& filter, ZelBaseNode& draft)
{
    constexpr std::string_view kOfCoats[] = {"BinderIOR", "NoRefraction", "TransmissionVariant",
                                             "UseSolidAngleCompression"};
    return std::ranges::all_of(filter.listDatasetNames(), [&](const std::string& name) {
        // Here the draft wins, unlike with documents: a dataset that it has already is kept. Those
        // of coats are left out, as they belong to the filter that goes.
        return contains(kOfCoats, name) || draft.hasDataset(name) || shareDataset(filter, name, draft);
    });
}

// Goes by operations, locations and operands, without reading a texel. Operands have to agree in
// their order and number.
bool haveSameData(const ZelResourceItem& a, const ZelResourceItem& b)
{
    // New data never lie where there were others.
    return a.operation == b.operation && a.enabled == b.enabled && a.locations == b.locations &&
           std::ranges::equal(a.operands(), b.operands(),
                              [](const auto& a, const auto& b) { return haveSameData(*a, *b); });
}

bool lookAlike(ZelRepresentationItem* a, ZelRepresentationItem* b)
{
    // Done at each level of the recursion, so a filter without effect makes no difference wherever
    // it stands.
    a = skipIdleFilters(a);
    b = skipIdleFilters(b);
    if (!a || !b)
        return a == b;
    return a->kind == b->kind && a->parameters == b->parameters &&
           std::ranges::equal(a->keyedChildren(), b->keyedChildren(),
                              [](const auto& a, const auto& b) {
                                  return a.first == b.first && haveSameData(*a.second, *b.second);
                              }) &&
           std::ranges::equal(a->children(), b->children(),
                              [](const auto& a, const auto& b) { return lookAlike(a.get(), b.get()); });
}

} // namespace

DraftNode makeDraft(ZelBaseNode* stored, std::string_view typeKey, ZelBaseNode& parent)
{
    const std::string name = base::makeUniqueChildName(
        "new", [&](const std::string& taken) { return parent.hasChild(taken); }, "_");
    std::vector<ZelBaseNode*> filters; // which give way
    ZelBaseNode* source = stored;
    // Looks for the wanted class behind the filters. A node of another class that is no filter
    // ends the search with null, and the draft then starts as a new node.
    while (source && source->typeKey() != typeKey) {
        filters.push_back(source);
        const auto* filter = dynamic_cast<const container::ZelRepresentationFilterNode*>(source);
        source = filter ? nodes::findInputNode(*filter) : nullptr;
    }
    if (!source) {
        DraftNode draft(parent.createChild(name, typeKey, false));
        // A new filter takes the stored representation as its input: an SVBRDF that gets a clear
        // coat comes to lie behind it. Another new class gets just the common documents, as the
        // rest belongs to the old class. Without a stored node the draft stays empty.
        const bool isNewFilter = dynamic_cast<container::ZelRepresentationFilterNode*>(draft.get());
        if (draft && stored &&
            !(isNewFilter ? moveBehindFilter(*stored, *draft)
                          : copyDocuments(*stored, *draft, isCommonDocument)))
            draft.reset();
        return draft;
    }
    DraftNode draft(source->parent()->copyChild(source->name(), parent, name));
    const auto isNoPart = [](std::string_view name) { return !contains(kParts, name); };
    // From the innermost filter to the outermost. With a coat over a transparency filter over the
    // wanted node, the coat's documents come last and win, while of equally named datasets the
    // transparency filter's, shared first, are kept.
    for (; draft && !filters.empty(); filters.pop_back())
        if (!copyDocuments(*filters.back(), *draft, isNoPart) || !shareDatasets(*filters.back(), *draft))
            draft.reset();
    return draft;
}

bool removeOldSamplers(ZelRepresentationNode& draft, const ZelBaseNode* replaced)
{
    // Has to run after the new parameters are in the draft, whose samplers came with the copy of
    // the old node. They stay if both nodes look alike; without an old representation, or when
    // reading fails, they go.
    const auto samplers = container::collectDescendants<container::ZelAbstractSamplerNode>(draft);
    const auto* old = dynamic_cast<const ZelRepresentationNode*>(replaced);
    try {
        if (samplers.empty() ||
            (old && lookAlike(readRepresentationOutline(draft).get(), readRepresentationOutline(*old).get())))
            return true;
    } catch (const std::runtime_error&) { // the old one is damaged
    }
    // The first that can't be removed ends this with false, and replaceRepresentation() gives up
    // the store.
    return std::ranges::all_of(samplers,
                               [](auto* sampler) { return sampler->parent()->removeChild(sampler->name()); });
}

} // namespace zel::items
