/*
 * Stores a tree of representation items in nodes of the matching classes. The writer first goes
 * down the tree and gives each node its version, header, plain parameters and children, and notes
 * each pair of item and node on the way. Once the whole tree has passed, it goes through these
 * notes and hands the keyed resources to store(), first those of ordinary nodes and then those of
 * compensations. Most steps answer with false on failure, which ends the writing and leaves the
 * node half done. Idle filters are left out on request, so positions among operands are counted
 * after that step.
 */
#include "items/storing/representation_writing.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <stdexcept>

#include "base/names.h"
#include "base/text.h"
#include "container/node_paths.h"
#include "items/format_version_rules.h"
#include "items/item_reading.h"
#include "items/storing/representation_drafts.h"
#include "nodes/model_datasets.h"
#include "nodes/representation_nodes.h"
#include "nodes/standard_children.h"
#include "nodes/stored_words.h"

namespace zel::items {

using container::DraftNode;
using container::Version;
using container::ZelBaseNode;
using container::ZelRepresentationNode;
using Kind = RepresentationKind;

namespace {

/// The class, description and processing info alone.
bool writeRepresentationHeader(const ZelRepresentationItem& item, ZelRepresentationNode& node)
{
    // An empty class leaves the stored word as it is instead of clearing it. This matters when
    // several filters write to the same node, since one that states no class doesn't wipe out what
    // an inner one stated.
    if (!item.representationClass.empty() &&
        !nodes::writeWord(node, "RepresentationClass", item.representationClass))
        return false;
    if (!item.description.empty() &&
        !node.writeStringDataset("RepresentationDescription",
                                 base::EncodedString::fromWide(item.description)))
        return false;
    // Nobody may read the version of what a filter gives way to, which was only a part.
    if (container::isSupportedRepresentationVersion(item.version) &&
        !container::isSupportedRepresentationVersion(node.getVersion()))
        node.setVersion(item.version, false, false);
    // Older files name the info in other ways, which stay as they are.
    const std::string info = getNarrowStringParameter(item, "ProcessingInfo");
    // The link is written when it leads to a processing info node as seen from this node.
    // Otherwise nothing is touched and the answer is still true.
    return !dynamic_cast<container::ZelProcessingInfoNode*>(container::resolveLink(node, info)) ||
           container::writeLinkDataset(node, "ProcessingInfo", info);
}

// Empty `extents` stand for a single value. Otherwise their product has to match the number of
// values, because the dataset gets just a pointer and the extents.
template <class Number>
bool writeNumbers(ZelBaseNode& node, const char* name, std::span<const Number> values,
                  std::span<const uint64_t> extents)
{
    // An empty list is stored as the absence of the dataset, so numbers from an earlier writing
    // don't stay behind.
    if (values.empty())
        return node.removeDataset(name);
    return node.writeDataset(name, values.data(), extents) && node.setDatasetDataType(name, {});
}

template <class Number>
bool writeNumber(ZelBaseNode& node, const char* name, Number value)
{
    // The span covers the local copy of the value, which lives until the call is over.
    return writeNumbers<Number>(node, name, {&value, 1}, {});
}

bool writeFloats(ZelBaseNode& node, const char* name, const std::vector<float>& values)
{
    // The inner braces make a list of one extent: four angles give the extents {4}.
    return writeNumbers<float>(node, name, values, {{values.size()}});
}

// Two null pointers count as the same, one null pointer and a resource don't. Otherwise planes and
// their levels are compared pairwise, and a differing number of either is a difference.
bool haveSameTexels(const ResourcePointer& a, const ResourcePointer& b)
{
    const auto areLevelsSame = [](const base::Texture<float>& a, const base::Texture<float>& b) {
        // The extents go first because memcmp reads as many values from `b` as `a` has. It
        // compares bits, so 0.0 and -0.0 differ, while a NaN equals another with the same bits.
        return a.extents() == b.extents() &&
               std::memcmp(a.data(), b.data(), a.numValues() * sizeof(float)) == 0;
    };
    const auto arePlanesSame = [&](const Resource::Plane& a, const Resource::Plane& b) {
        // Planes that share their levels are settled by the pointer, which spares the comparison
        // of all texels.
        return a.levels == b.levels || std::ranges::equal(*a.levels, *b.levels, areLevelsSame);
    };
    return a == b || (a && b && std::ranges::equal(a->planes, b->planes, arePlanesSame));
}

// Walks both trees side by side and compares their shape and the texels of resource items. Names
// and plain parameters don't count here. storeChild uses it to find out whether an item that can't
// be written still matches what is stored.
bool haveSameTextures(const ZelItem& a, const ZelItem& b)
{
    const auto* ofA = dynamic_cast<const ZelResourceItem*>(&a);
    const auto* ofB = dynamic_cast<const ZelResourceItem*>(&b);
    if (a.getNumChildren() != b.getNumChildren() ||
        (ofA && !(ofB && haveSameTexels(ofA->resource(), ofB->resource()))))
        return false;
    for (size_t i = 0; i < a.getNumChildren(); ++i)
        if (!haveSameTextures(*a.getChild(i), *b.getChild(i)))
            return false;
    return true;
}

/// Writes one tree of items. Each kind of item has a function for what its class of nodes adds.
class RepresentationWriter
{
public:
    RepresentationWriter(bool skipsFilters, ResourceLookupMap& map) : skipsFilters_(skipsFilters), map_(map)
    {
    }

    /// Textures come last, so that what can't be stored is found out before any of them is written.
    bool write(ZelRepresentationItem& item, ZelRepresentationNode& node)
    {
        // The root may be an idle filter itself. With nothing below it there is nothing to store,
        // and the writing fails.
        ZelRepresentationItem* stored = skipsFilters_ ? skipIdleFilters(&item) : &item;
        // Passing the root's parent as the upper end makes the root's own header count too, if the
        // root is a filter that gives way. The whole tree is stored before the first resource,
        // which also fills `written_` for the loops that follow.
        if (!stored || !storeBelow(item.parent(), *stored, node))
            return false;
        // What a compensation has of its own depends on the model beside it.
        for (const bool isCompensation : {false, true})
            for (const Written& written : written_)
                if (isCompensation == isCompensationNode(written.node) && !storeKeyedResources(written))
                    return false;
        return true;
    }

private:
    // Ties an item to the node it is stored in. Both are held by reference, so neither may be
    // destroyed or replaced until the resources are written.
    struct Written
    {
        ZelRepresentationItem& item;
        ZelRepresentationNode& node;
    };

    /// The filters between `above` and the item give way to it, and leave it the class that they state.
    bool storeBelow(const ZelItem* above, ZelRepresentationItem& item, ZelRepresentationNode& node)
    {
        // The item goes first and the filters follow from the inside out, so the outermost filter
        // that states a class or description has the last word. With filters A over B over a
        // model, the model is written, then B's header, then A's.
        if (!storeItem(item, node))
            return false;
        // `above` has to be an ancestor of the item, or null for a walk up to the root, because
        // the loop has no other end. The cast relies on all items in between being representation
        // items.
        for (const ZelItem* filter = item.parent(); filter != above; filter = filter->parent())
            if (!writeRepresentationHeader(static_cast<const ZelRepresentationItem&>(*filter), node))
                return false;
        return true;
    }

    bool storeItem(ZelRepresentationItem& item, ZelRepresentationNode& node)
    {
        // Noted before the children are stored, so parents stand before their children in
        // `written_`.
        written_.push_back({item, node});
        const Version version = versionToStore(item);
        node.setVersion(version, false, false);
        // setVersion reports nothing here, so reading the version back shows whether it was
        // accepted. The version comes before the header, which looks at the node's version to
        // decide whether a filter's version has to replace it.
        return node.getVersion() == version && writeRepresentationHeader(item, node) &&
               writeRepresentationItemParameters(item, node) && storeChildItems(item, node);
    }

    /// The item's own version may be too low for what it has become. None that can be read is raised beyond
    /// what the library reads, or for parts that it doesn't know.
    static Version versionToStore(ZelRepresentationItem& item)
    {
        const Version minimum = computeMinimumItemVersion(item);
        // A version that the library can't read is raised to the minimum if it is lower, without
        // the upper limit that applies below.
        if (!container::isSupportedRepresentationVersion(item.version))
            return std::max(item.version, minimum);
        // An item of 1.5.0 that needs 1.8.0 gets 1.8.0 if the library reads that far, and
        // otherwise the highest version that it does read. With a part of unknown kind anywhere in
        // the tree, the item keeps 1.5.0.
        return findItemsOfKind(item, Kind::Other).empty()
                   ? std::max(item.version, std::min(minimum, container::sdkRepresentationVersion))
                   : item.version;
    }

    // Children.

    std::vector<ZelRepresentationItem*> listStoredChildren(const ZelRepresentationItem& item) const
    {
        // An item's index in this list becomes the name of its operand node. writeCompensatedModel
        // builds its link from the same list, so both have to leave out the same filters.
        std::vector<ZelRepresentationItem*> stored;
        for (const auto& child : item.children())
            if (auto* item = skipsFilters_ ? skipIdleFilters(child.get()) : child.get())
                stored.push_back(item);
        return stored;
    }

    bool storeChildItems(ZelRepresentationItem& item, ZelRepresentationNode& node)
    {
        const std::vector<ZelRepresentationItem*> children = listStoredChildren(item);
        // A filter takes one input. Without a child the stored input is removed, and with two or
        // more the writing fails.
        if (dynamic_cast<container::ZelRepresentationFilterNode*>(&node)) {
            if (children.size() == 1)
                return storeChild({item, node}, *children.front(), node, container::kPrefixed<"Input">);
            const ZelBaseNode* input = nodes::findInputNode(node);
            return children.empty() && (!input || node.removeChild(input->name()));
        }
        // Nodes of other classes get no child nodes from here. Layers are compared by name in
        // namesSameLayers instead.
        if (!dynamic_cast<container::ZelRepresentationOperatorNode*>(&node))
            return true;
        ZelBaseNode* operands = nodes::getOrCreateOperandsEnumeration(node);
        if (!operands)
            return false;
        // Starts with all names in the list and loses those that are written again. If "0", "1"
        // and "2" are stored and the item has two children, "2" is left over and gets removed at
        // the end.
        std::vector<std::string> others = operands->listChildNames();
        for (size_t i = 0; i < children.size(); ++i) {
            const std::string name = base::toDecimalString(uint64_t{i});
            std::erase(others, name);
            if (!storeChild({item, node}, *children[i], *operands, name))
                return false;
        }
        // They would come back with the next reading.
        return std::ranges::all_of(others, [&](const auto& name) { return operands->removeChild(name); });
    }

    /// `parent`: the node of `written`, or the list of its operands.
    bool storeChild(const Written& written, ZelRepresentationItem& child, ZelBaseNode& parent,
                    std::string_view name)
    {
        // May be null, when the file has nothing under this name yet. The cases below deal with
        // that in their own ways.
        ZelBaseNode* present = parent.getChild(name);
        if (child.kind == Kind::Other) { // what the library can't read stays as it is
            // Such a child can be kept but not created. It has to be in its place already, with
            // the type key that the item has as its name and with the same textures, or the
            // writing fails.
            const auto* unread = dynamic_cast<const ZelRepresentationNode*>(present);
            return unread && unread->typeKey() == child.name &&
                   haveSameTextures(child, *readRepresentationItem(*unread));
        }
        const std::string_view typeKey = itemTypeKey(child);
        if (typeKey.empty())
            return false;
        // A node of the right class is written over in place, which keeps what else it holds. For
        // another class, or none, a draft is prepared and then published under the name.
        if (!present || present->typeKey() != typeKey) {
            DraftNode draft = makeDraft(present, typeKey, written.node);
            present = publish(draft, &parent, name);
        }
        // The cast also catches a null pointer from publishing and a node that is no
        // representation.
        auto* node = dynamic_cast<ZelRepresentationNode*>(present);
        // The parent item is the upper end, so the headers of filters skipped between it and the
        // child go into the child's node.
        return node && storeBelow(&written.item, child, *node);
    }

    // Parameters that are resources.

    static bool isCompensationNode(const ZelRepresentationNode& node)
    {
        return dynamic_cast<const container::ZelCompensationModelNode*>(&node);
    }

    bool storeKeyedResources(const Written& written)
    {
        const auto& [item, node] = written;
        // Goes first, so that parameters which the item no longer has are gone before new data are
        // written.
        if (!removeOtherParameters(item, node))
            return false;
        for (const auto& [parameter, resource] : item.keyedChildren())
            if (!store(*resource, node, parameter, skipsFilters_, map_))
                return false;
        constexpr auto kAmount = RepresentationParameter::SpecularAmount;
        // A compensation without an amount of its own gets that of the specular model in the same
        // sum, unless it names another model explicitly.
        if (!isCompensationNode(node) || item.getKeyedChild(kAmount) ||
            item.parameters.contains("NonDefaultSpecularModel"))
            return true;
        // Reading leaves out what equals the specular model's own.
        const ZelRepresentationItem* sum = findSummationAncestor(item);
        // Each step may come up empty: no sum around the item, no specular model in it, or a model
        // without an amount. Then there is nothing to add, which counts as success.
        const ZelRepresentationItem* model = sum ? sum->findChildOfKind(Kind::SpecularModel) : nullptr;
        ZelResourceItem* amount = model ? model->getKeyedChild(kAmount) : nullptr;
        // The model's node has had its turn by now, as compensations come second. Its data are
        // therefore in the file, and the new look-up can lead to them instead of getting a copy.
        return !amount || store(*amount, node, kAmount, skipsFilters_, map_);
    }

    // Parameters that are plain values.

    static bool writeText(ZelBaseNode& node, const char* name, const ZelRepresentationItem& item,
                          std::string_view key)
    {
        // Name and key are separate because they differ for some datasets: "Variant" of a
        // transmission model comes from the parameter "TransmissionVariant".
        return node.writeStringDataset(name, base::EncodedString::fromWide(getStringParameterOr(item, key)));
    }

    bool writeRepresentationItemParameters(const ZelRepresentationItem& item, ZelRepresentationNode& node)
    {
        // The static casts below need a node whose class fits the kind of the item. storeChild
        // sees to that by comparing type keys, and for the root it is up to the caller.
        switch (item.kind) {
        case Kind::SpecularModel:
            return writeSpecularModel(item, node);
        case Kind::SheenModel:
            return writeText(node, "Variant", item, "Variant");
        case Kind::TransmissionModel:
            return writeTransmissionModel(item, node);
        case Kind::ClearCoatFilter:
            return writeClearCoat(item, static_cast<container::ZelClearCoatFilterNode&>(node));
        case Kind::FlakesBtf:
            return writeFlakes(item, node);
        case Kind::TabulatedBrdf:
            return writeText(node, "Type", item, "Type") && node.removeDataset("Data");
        case Kind::Volumetric:
            return writeText(node, "PhaseFunction", item, "PhaseFunction");
        case Kind::DiffuseCompensationModel:
        case Kind::SpecularCompensationModel:
            // Diffuse and specular compensations both refer to the specular model, while the sheen
            // compensation refers to the sheen model.
            return writeCompensatedModel(item, node, "SpecularModel", Kind::SpecularModel) &&
                   writeText(node, "Variant", item, "Variant");
        case Kind::SheenCompensationModel:
            return writeCompensatedModel(item, node, "SheenModel", Kind::SheenModel);
        case Kind::Layered:
            return namesSameLayers(item, node);
        default:
            return true;
        }
    }

    bool writeSpecularModel(const ZelRepresentationItem& item, ZelRepresentationNode& node)
    {
        const bool isAnisotropic = getBoolParameter(item, "Anisotropic");
        if (!writeText(node, "Variant", item, "Variant") ||
            !node.writeBooleanDataset("Normalized", getBoolParameter(item, "Normalized")) ||
            !node.writeBooleanDataset("Anisotropic", isAnisotropic) ||
            (isAnisotropic && !writeText(node, "AnisotropyVariant", item, "AnisotropyVariant")))
            return false;
        // Both are optional. What the item doesn't have isn't written, and a stored value stays.
        for (const char* key : {"NormalTilt", "Attenuation"})
            if (item.parameters.contains(key) && !writeNumber(node, key, getFloatParameterOr(item, key, 0)))
                return false;

        bool hasFresnel = getBoolParameter(item, "Fresnel");
        // Invalid resources are left out in this mode. A Ward model whose Fresnel resource is
        // missing or invalid must then not claim to have a Fresnel term, or the file would
        // announce data that aren't there.
        if (skipsFilters_ && dynamic_cast<container::ZelWardSpecularModelNode*>(&node)) {
            const ZelResourceItem* fresnel = item.getKeyedChild(RepresentationParameter::SpecularFresnel);
            hasFresnel &= fresnel && fresnel->isValid();
        }
        // The flag and the variant go together: without a Fresnel term, an older variant is
        // removed.
        if (!node.writeBooleanDataset("Fresnel", hasFresnel) ||
            !(hasFresnel ? writeText(node, "FresnelVariant", item, "FresnelVariant")
                         : node.removeDataset("FresnelVariant")))
            return false;
        const int32_t numLobes = getIntParameterOr(item, "NumLobes", 1);
        if (!dynamic_cast<container::ZelGaussianSpecularModelNode*>(&node))
            return writeNumber(node, "NumLobes", numLobes);
        // Without azimuth angles there is still one, at zero, so "PhiAngles" gets one entry
        // instead of being removed as an empty list.
        const std::vector<float> noAngle{0.0f};
        // For Gaussians, "NumLobes" is the number of fitted lobes. With "NumGaussLobes" at 5 and
        // "NumLobes" at 2 the node gets 5, and without the former it gets 2.
        return writeText(node, "OriginalSpecularModel", item, "OriginalModel") &&
               writeNumber(node, "NumParams", getIntParameterOr(item, "NumGaussParams", 0)) &&
               writeNumber(node, "NumLobes", getIntParameterOr(item, "NumGaussLobes", numLobes)) &&
               writeFloats(node, "Angles", getFloatListParameterOr(item, "GaussThetaAngles")) &&
               writeFloats(node, "PhiAngles", getFloatListParameterOr(item, "GaussPhiAngles", noAngle));
    }

    static bool writeTransmissionModel(const ZelRepresentationItem& item, ZelRepresentationNode& node)
    {
        // An empty variant is stored as no dataset at all, so an earlier one doesn't live on.
        const bool hasVariant = !getStringParameterOr(item, "TransmissionVariant").empty();
        if (!(hasVariant ? writeText(node, "Variant", item, "TransmissionVariant")
                         : node.removeDataset("Variant")) ||
            !writeText(node, "FresnelVariant", item, "FresnelVariant"))
            return false;
        if (!dynamic_cast<container::ZelGGXTransmissionModelNode*>(&node))
            return true;
        // GGX nodes get a geometry term in any case, with Ross2005 as the value for items that
        // don't state one.
        return item.parameters.contains("GeometryTerm")
                   ? writeText(node, "GeometryTerm", item, "GeometryTerm")
                   : nodes::writeWord<base::SpecularModelVariant>(node, "GeometryTerm",
                                                                  base::SpecularModelVariant::Ross2005);
    }

    static bool writeClearCoat(const ZelRepresentationItem& item, container::ZelClearCoatFilterNode& node)
    {
        using Variant = base::TransmissionModelVariant;
        // Everything but the non-refractive Dirac type counts as refracting.
        const bool refracts = readWord<base::TransmissionModelType>(item, "TransmissionModel") !=
                              base::TransmissionModelType::NonRefractiveDirac;
        const auto variant = readWord<Variant>(item, "TransmissionVariant");
        const bool isVolume = getRepresentationClass(item, true) == RepresentationClass::Volumetric;
        const char* const compression = "UseSolidAngleCompression";
        // Compression is on for a refracting coat unless its variant rules it out, so a refracting
        // coat with NoSolidAngleCompression gets false for both flags. Volumes don't have the
        // compression flag, and an old one is removed.
        if (!(isVolume ? node.removeDataset(compression)
                       : node.writeBooleanDataset(compression,
                                                  refracts && variant != Variant::NoSolidAngleCompression)) ||
            !node.writeBooleanDataset("NoRefraction", !refracts) || !writeBinderIor(item, node))
            return false;
        // The default is asked of the node after both flags are written, so this step has to stay
        // last. A variant that equals the default is left out.
        return isVolume || variant == nodes::defaultClearCoatTransmissionVariant(node)
                   ? node.removeDataset("TransmissionVariant")
                   : nodes::writeWord(node, "TransmissionVariant", variant);
    }

    /// The first car paints have the index of refraction as a number, which their decoders go on reading.
    static bool writeBinderIor(const ZelRepresentationItem& item, ZelBaseNode& node)
    {
        const ZelResourceItem* ior = item.getKeyedChild(RepresentationParameter::ClearCoatIor);
        const ResourcePointer resource = ior ? ior->getResource() : nullptr;
        // The number is kept up to date where it exists but isn't added to nodes that do without
        // it.
        if (!node.hasDataset("BinderIOR"))
            return true;
        // A texture is reduced to its mean: one that is half 1.4 and half 1.6 gives 1.5. Without a
        // resource the number goes away, so that it can't contradict the item.
        return resource ? writeNumber(node, "BinderIOR", resource->meanValue())
                        : node.removeDataset("BinderIOR");
    }

    static bool writeFlakes(const ZelRepresentationItem& item, ZelRepresentationNode& node)
    {
        // A missing table ends the writing with an exception, unlike the other failures here,
        // which return false. Callers of storeParameters have to expect both.
        if (!item.parameters.contains("PatchesLookupTable"))
            throw std::runtime_error("invalid map<K, T> key");
        const std::vector<int32_t> table = getIntListParameterOr(item, "PatchesLookupTable");
        std::array<uint64_t, 2> extents;
        // Negative counts become 0 before they turn into unsigned extents, where -1 would be a
        // huge number.
        for (size_t i = 0; i < 2; ++i)
            extents[i] = std::max(getIntParameterOr(item, i == 0 ? "MaxThetaI" : "MaxThetaF", 0), 0);
        // The table has to fill its grid exactly: "MaxThetaI" of 3 and "MaxThetaF" of 4 need 12
        // entries. An empty table fits when one of the two is 0, and its dataset is then removed.
        if (extents[0] * extents[1] != table.size() || !writeText(node, "Type", item, "Type"))
            return false;
        for (const char* key : {"NumThetaF", "NumThetaI"})
            if (!writeNumber(node, key, getIntParameterOr(item, key, 0)))
                return false;
        return writeNumbers<int32_t>(node, "PatchesLookupTable", table, extents) &&
               node.removeDataset("Data");
    }

    /// A link to the model whose losses a compensation makes up for. It begins at the representation, whose
    /// number may change.
    bool writeCompensatedModel(const ZelRepresentationItem& item, ZelRepresentationNode& node,
                               const char* name, Kind kind) const
    {
        // A model that the item names itself takes precedence over the one in the sum, but just
        // for links to a specular model.
        if (const std::string other = getNarrowStringParameter(item, "NonDefaultSpecularModel");
            kind == Kind::SpecularModel && !other.empty())
            return container::writeLinkDataset(node, name, other);
        const auto* sumNode = node.findAncestor<container::ZelSummationOperatorNode>();
        const ZelBaseNode* operands = sumNode ? nodes::getOperandsEnumeration(*sumNode) : nullptr;
        const ZelRepresentationItem* sum = findSummationAncestor(item);
        // The same list that gives the operands their names, so a position found here is the name
        // of the node.
        const auto operandItems = sum ? listStoredChildren(*sum) : std::vector<ZelRepresentationItem*>();
        const auto model = std::ranges::find(operandItems, kind, &ZelRepresentationItem::kind);
        std::string link;
        // If the specular model is the second operand that is stored, the link ends in "/1".
        // Without a sum or a model of that kind, the link stays empty and is written like that.
        if (operands && model != operandItems.end())
            link = container::makeLocationPath(node, operands, false, true) + "/" +
                   base::toDecimalString(static_cast<uint64_t>(model - operandItems.begin()));
        return container::writeLinkDataset(node, name, link);
    }

    /// Layers in other materials can't be written, so they must be there.
    static bool namesSameLayers(const ZelRepresentationItem& item, const ZelRepresentationNode& node)
    {
        const auto nameOf = [](const auto& layer) { return getNarrowStringParameter(*layer, "target"); };
        // Reads the node back and compares the targets in order. A layer that was added, removed
        // or moved makes the writing fail.
        return std::ranges::equal(item.children(), readRepresentationItem(node)->children(), {}, nameOf,
                                  nameOf);
    }

    const bool skipsFilters_;
    // Belongs to the caller and may outlive this writer, so that trees written one after the other
    // can share textures.
    ResourceLookupMap& map_;
    // Grows while the tree is stored and isn't cleared, so a writer is good for one call of
    // write().
    std::vector<Written> written_;
};

} // namespace

// Makes a new writer for each tree. What has to be remembered between trees is in `map`.
bool storeParameters(ZelRepresentationItem& item, ZelRepresentationNode& node, bool skipsFilters,
                     ResourceLookupMap& map)
{
    return RepresentationWriter(skipsFilters, map).write(item, node);
}

} // namespace zel::items
