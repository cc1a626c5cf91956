/*
 * Turns a representation node and what lies below it into a tree of items. `ItemReader::read`
 * fills the item of one node: it sets the common fields, then dispatches on the node's class to a
 * `readParts` overload, which stores parameters and resource items and comes back to `read`
 * through `appendChild` for the nodes below. The content mode, the item count and the load cache
 * belong to the reader, so each of the three functions at the end makes a new reader for its tree.
 * A file that would need too many items or too much combining ends the reading with a
 * `std::runtime_error`.
 */
#include "items/item_reading.h"

#include <algorithm>
#include <charconv>
#include <stdexcept>

#include "base/logging.h"
#include "container/node_dispatch.h"
#include "container/node_paths.h"
#include "container/resource_locations.h"
#include "items/format_version_rules.h"
#include "items/resource_load_cache.h"
#include "items/tabulated_reading.h"
#include "nodes/model_datasets.h"
#include "nodes/representation_nodes.h"
#include "nodes/resource_expression.h"
#include "nodes/resource_nodes.h"

namespace zel::items {

using container::ZelRepresentationNode;
using container::ZelResourceOperatorNode;
using nodes::findParameterResource;
using nodes::readFlag;

namespace {

/// Of the textures below an item.
base::ImageExtents largestExtents(const ZelResourceItem& item)
{
    // An item without a loaded resource, such as an operator or a lookup in an outline, starts
    // from default extents, and its operands are then covered recursively.
    base::ImageExtents largest = item.resource() ? item.resource()->getLevelExtent(0) : base::ImageExtents{};
    for (const auto& operand : item.operands())
        largest = cover(largest, largestExtents(*operand));
    return largest;
}

/// Reads one tree of items. Each node class has its own overload of `readParts`, which answers whether the
/// item now holds all that the node says.
class ItemReader
{
public:
    // Only `Everything` loads textures and runs the readers of tabulated data. `OwnParameters`
    // still creates an item under each key that it finds, so that the keys can be listed
    // afterwards.
    enum class Content {
        Everything,
        Outline,       ///< no texels
        OwnParameters, ///< whose items stay empty, and no models below
    };
    explicit ItemReader(Content content) : content_(content) {}

    // Expects an item that already has its place in the tree: `appendChild` hands it to its parent
    // before it calls this.
    void read(ZelRepresentationItem& item, const ZelRepresentationNode& node)
    {
        // Counting comes before the work on the node, so that the limit also stops the recursion
        // through `readParts`.
        countItem();
        item.version = getEffectiveRepresentationVersion(node);
        if (hasOwnClass(node))
            item.representationClass = nodes::getRepresentationClass(node, true);
        item.kind = nodes::getNodeKind(node);
        readProcessingInfo(item, node);
        // The generic lambda gets the node as its concrete class, and overload resolution then
        // picks the nearest `readParts`. A class without an overload of its own uses that of its
        // base, down to the one that returns false. An item that turns into `Other` here keeps the
        // parameters and children that it got before the failure.
        if (!container::dispatch(node, [&](const auto& own) { return readParts(item, own); })) {
            item.kind = RepresentationKind::Other;
            item.name = node.typeKey();
        }
    }

private:
    /// A few dozen links can make more paths through a file than anybody can walk, and each path gets items.
    void countItem()
    {
        // Representations and resources share this one counter. It is raised before the test, so
        // item 10000 still passes and item 10001 throws.
        constexpr int kMaxItems = 10000; // files have some dozens
        if (++numItems_ > kMaxItems)
            throw std::runtime_error("A representation has too many parts.");
    }

    /// Models, inputs and operands belong to the class of the representation around them.
    static bool hasOwnClass(const ZelRepresentationNode& node)
    {
        // A list or similar node stands between a representation and what holds it, so the holder
        // is the grandparent. For a representation in a material, `parent()` is the list and
        // `above` the material, which gives it a class of its own. The test for null has to stay
        // first because the last test calls `above->parent()`.
        const auto* above = node.parent() ? node.parent()->parent() : nullptr;
        return !above || dynamic_cast<const container::ZelMaterialNode*>(above) ||
               dynamic_cast<const container::ZelLayeringOperatorNode*>(above) ||
               dynamic_cast<const container::ZelMelidusEditNode*>(above->parent());
    }

    // A link dataset with text wins and is stored as it stands. If it is missing or empty, the
    // name of the info node that belongs to the representation is taken, and without such a node
    // the parameter stays absent.
    static void readProcessingInfo(ZelRepresentationItem& item, const ZelRepresentationNode& node)
    {
        std::string path;
        if (!container::readLinkDataset(node, "ProcessingInfo", path) || path.empty()) {
            const auto* info = nodes::findProcessingInfoNode(node);
            if (!info)
                return;
            path = info->name();
        }
        setStringParameter(item, "ProcessingInfo", path);
    }

    // Resources.

    /// Links can make one texture the operand of thousands of operators.
    void countCombinations(const ZelResourceItem& item)
    {
        // Combining n operands takes n - 1 steps, so the loop starts at 1: three operands ask the
        // cache twice, a single one not at all. The operands must be appended before this call, as
        // their extents set the size of each step.
        for (size_t i = 1; i < item.operands().size(); ++i)
            if (!cache_.mayCombine(largestExtents(item)))
                throw std::runtime_error("A representation combines too many or too large textures.");
    }

    // Calls itself for the operands of an arithmetic operator, so operands are complete before
    // their operator is checked by `countCombinations`.
    std::unique_ptr<ZelResourceItem> readResourceItem(const ZelResourceOperatorNode& source)
    {
        countItem();
        auto item = std::make_unique<ZelResourceItem>();
        // The empty item isn't null on purpose: its presence under a key is what
        // `listReadParameters` looks for. The return also keeps operands from being followed.
        if (content_ == Content::OwnParameters)
            return item;
        item->enabled = readFlag(source, "melidus.edit.enabled", true);
        if (const auto* lookup = dynamic_cast<const container::ZelResourceLookupOperatorNode*>(&source)) {
            item->operation = nodes::ResourceOperation::Lookup;
            // The locations are stored in an outline too, where they are the only trace of the
            // data, since the texture itself is loaded just for `Everything`.
            item->locations = container::readResourceLocations(*lookup);
            if (content_ == Content::Everything)
                item->setResource(cache_.load(*lookup));
        } else if (dynamic_cast<const container::ZelArithmeticResourceOperatorNode*>(&source)) {
            item->operation = nodes::getOperation(source);
            for (size_t i = 0; i < nodes::getNumOperands(source); ++i)
                if (const auto* operand = nodes::getOperand(source, i))
                    item->appendOperand(readResourceItem(*operand));
            countCombinations(*item);
        }
        return item;
    }

    // The key in the item and the parameter in the node differ for Gaussian lobes, which the node
    // keeps as `SpecularLobes`. Returns whether the node has the resource; if not, the item is
    // left as it was.
    bool readResourceAs(ZelRepresentationItem& item, RepresentationParameter key,
                        const ZelRepresentationNode& node, RepresentationParameter parameter)
    {
        const auto* source = findParameterResource(node, parameter);
        if (source)
            item.setKeyedChild(key, readResourceItem(*source));
        return source != nullptr;
    }

    // A parameter that the node lacks is passed over and gets no keyed child, so later code can
    // test for its presence with `getKeyedChild`.
    void readResources(ZelRepresentationItem& item, const ZelRepresentationNode& node,
                       std::initializer_list<RepresentationParameter> parameters)
    {
        for (const RepresentationParameter parameter : parameters)
            readResourceAs(item, parameter, node, parameter);
    }

    /// Older files tint a colour by three plain numbers beside it.
    void readTintedColor(ZelRepresentationItem& item, const ZelRepresentationNode& node,
                         RepresentationParameter parameter)
    {
        // The colour has to be read first, because the tint is multiplied onto the item that this
        // call stores. Without a colour the tint is ignored.
        if (!readResourceAs(item, parameter, node, parameter) || !node.hasDataset("Modulate"))
            return;
        std::array<float, 3> tint{1.0f, 1.0f, 1.0f};
        uint64_t count = 0;
        // The count is tested before the values are read, because `tint` has room for three floats
        // and a longer list would be written past its end.
        if (!node.getDatasetExtents("Modulate", {&count, 1}) || count == 0 || count > tint.size() ||
            !node.readFloatDataset("Modulate", tint.data(), count)) {
            ZEL_LOG(base::zelLogger, Warning, "A tint that isn't a list of three values is left out");
            // Overwrites whatever a failed read left in the array. Multiplying by ones then leaves
            // the colour as it is.
            tint.fill(1.0f);
        }
        // The keyed child still belongs to `item`, so the product gets a copy, which has no parent
        // yet. Sharing the resources avoids a second copy of the texels.
        auto color =
            std::make_unique<ZelResourceItem>(*item.getKeyedChild(parameter), ResourceCopies::Shared);
        auto factor = makeConstantResourceItem(tint, base::TextureChannel::Color);
        // Gives both factors the same colour space, so that the numbers of the tint apply to the
        // colour's own values. There is nothing to take over when the colour has no resource of
        // its own, as in an outline or when it is an operator.
        if (color->resource())
            factor->resource()->setColorSpec(color->resource()->colorSpec());
        // The tint becomes an operator above the colour instead of changing its texels. A colour
        // of (0.8, 0.5, 0.2) with a `Modulate` of (0.5, 1, 1) comes out as (0.4, 0.5, 0.2).
        auto product = std::make_unique<ZelResourceItem>();
        product->operation = nodes::ResourceOperation::Multiply;
        product->appendOperand(std::move(color));
        product->appendOperand(std::move(factor));
        // This product isn't made by `readResourceItem`, so its one combination has to be counted
        // here.
        countCombinations(*product);
        item.setKeyedChild(parameter, std::move(product));
    }

    // Doing nothing for `OwnParameters` is what keeps that mode at the node itself, whatever
    // overload calls this.
    void appendChild(ZelRepresentationItem& item, const ZelRepresentationNode& node)
    {
        if (content_ != Content::OwnParameters)
            read(*item.appendChild(std::make_unique<ZelRepresentationItem>()), node);
    }

    // Representations by class.

    bool readParts(ZelRepresentationItem&, const ZelRepresentationNode&) { return false; }

    bool readParts(ZelRepresentationItem& item, const container::ZelRepresentationOperatorNode& node)
    {
        const auto* operands = nodes::getOperandsEnumeration(node);
        // Operands are looked up by the names "0", "1" and so on, which fixes their order. With
        // three children named 0, 1 and 3, index 2 isn't found: the result is false and the item
        // becomes `Other` with two children. A node without an enumeration counts as fully read.
        for (size_t i = 0; operands && i < operands->getNumChildren(); ++i) {
            const auto* operand =
                operands->getChild<ZelRepresentationNode>(base::toDecimalString(static_cast<uint64_t>(i)));
            if (!operand)
                return false;
            appendChild(item, *operand);
        }
        return true;
    }

    bool readParts(ZelRepresentationItem& item, const container::ZelSvbrdfNode& node)
    {
        readResources(item, node,
                      {RepresentationParameter::SvbrdfHeight, RepresentationParameter::SvbrdfAlpha});
        // The cast selects the overload of the base class. Without it the call would resolve to
        // this same function and never end. The filters below do the same.
        return readParts(item, static_cast<const container::ZelRepresentationOperatorNode&>(node));
    }

    // A filter without an input is still fully read; its item just has no child.
    bool readParts(ZelRepresentationItem& item, const container::ZelRepresentationFilterNode& filter)
    {
        if (const auto* input = nodes::findInputNode(filter))
            appendChild(item, *input);
        return true;
    }

    bool readParts(ZelRepresentationItem& item, const container::ZelTransparencyFilterNode& filter)
    {
        readResources(item, filter, {RepresentationParameter::TransparencyAlpha});
        return readParts(item, static_cast<const container::ZelRepresentationFilterNode&>(filter));
    }

    bool readParts(ZelRepresentationItem& item, const container::ZelDisplacementFilterNode& filter)
    {
        readResources(item, filter, {RepresentationParameter::DisplacementHeight});
        return readParts(item, static_cast<const container::ZelRepresentationFilterNode&>(filter));
    }

    bool readParts(ZelRepresentationItem& item, const container::ZelClearCoatFilterNode& coat)
    {
        readParts(item, static_cast<const container::ZelRepresentationFilterNode&>(coat));
        readResources(item, coat,
                      {RepresentationParameter::ClearCoatIor, RepresentationParameter::ClearCoatNormal});
        // The plain number is used only when no resource gave the index of refraction, so this
        // test has to follow `readResources`. An unreadable number becomes 1.0, and either way
        // later code finds a resource item under the same key.
        if (!item.getKeyedChild(RepresentationParameter::ClearCoatIor) && coat.hasDataset("BinderIOR")) {
            float ior = 1.0f;
            if (!coat.readFloatDataset("BinderIOR", &ior, 1))
                ior = 1.0f;
            item.setKeyedChild(RepresentationParameter::ClearCoatIor,
                               makeConstantResourceItem({&ior, 1}, base::TextureChannel::Ior));
        }
        using Type = base::TransmissionModelType;
        setWord<Type>(item, "TransmissionModel",
                      readFlag(coat, "NoRefraction") ? Type::NonRefractiveDirac : Type::RefractiveDirac);
        // In a volumetric representation the variant is stored as an empty word, not left out.
        const bool isVolume = nodes::getRepresentationClass(coat, true) == RepresentationClass::Volumetric;
        setWord(item, "TransmissionVariant",
                isVolume ? base::TransmissionModelVariant() : nodes::readClearCoatTransmissionVariant(coat));
        return true;
    }

    bool readParts(ZelRepresentationItem& item, const container::ZelDiffuseModelNode& model)
    {
        readTintedColor(item, model, RepresentationParameter::DiffuseColor);
        readResources(item, model, {RepresentationParameter::DiffuseNormal});
        setWord(item, "Model", nodes::getModelType(model));
        return true;
    }

    bool readParts(ZelRepresentationItem& item, const container::ZelSpecularModelNode& model)
    {
        readTintedColor(item, model, RepresentationParameter::SpecularColor);
        readResources(
            item, model,
            {RepresentationParameter::SpecularNormal, RepresentationParameter::DiffuseRoughnessThreshold});
        // The class of the node decides whether the lobes land under `SpecularLobes` or
        // `GaussianLobes`.
        readLobes(item, model);
        // A model that doesn't say whether it is normalized counts as normalized.
        item.parameters["Normalized"] = readFlag(model, "Normalized", true);
        setWord(item, "Variant", nodes::getModelVariant(model));
        setWord(item, "Model", nodes::getModelType(model));
        // Only energy-preserving materials use it, but whatever replaces one has to know of it to remove it.
        if (content_ == Content::OwnParameters ||
            nodes::getRepresentationClass(model, true) == RepresentationClass::EnergyPreservingSvbrdf)
            readResources(item, model, {RepresentationParameter::SpecularAmount});

        // The variant and the rotation are read only for anisotropic models. A rotation texture
        // beside a flag that is off gets no item, and `listReadParameters` doesn't list it either.
        const bool isAnisotropic = readFlag(model, "Anisotropic");
        item.parameters["Anisotropic"] = isAnisotropic;
        if (isAnisotropic) {
            setWord(item, "AnisotropyVariant", nodes::readAnisotropyVariant(model));
            readResources(item, model, {RepresentationParameter::AnisotropicRotation});
        }
        readFresnel(item, model);
        item.parameters["NumLobes"] = nodes::readNumLobes(model);
        return true;
    }

    void readLobes(ZelRepresentationItem& item, const container::ZelSpecularModelNode& model)
    {
        if (!dynamic_cast<const container::ZelGaussianSpecularModelNode*>(&model)) {
            readResources(item, model, {RepresentationParameter::SpecularLobes});
            return;
        }
        // The Gaussian parameters describe the lobe data, so none of them is written when the node
        // has no lobes.
        if (!readResourceAs(item, RepresentationParameter::GaussianLobes, model,
                            RepresentationParameter::SpecularLobes))
            return;
        setWord(item, "OriginalModel", nodes::readOriginalSpecularModel(model));
        item.parameters["GaussThetaAngles"] = nodes::readFloatList(model, "Angles");
        // The key exists only when there are angles, unlike `GaussThetaAngles`, which is stored
        // even as an empty list.
        if (auto angles = nodes::readFloatList(model, "PhiAngles"); !angles.empty())
            item.parameters["GaussPhiAngles"] = std::move(angles);
        item.parameters["NumGaussLobes"] = nodes::readNumLobes(model);
        // Four stands for a count that is absent or unreadable; the second assignment undoes
        // anything that a failed read wrote.
        int32_t numParameters = 4;
        if (!model.readIntDataset("NumParams", &numParameters, 1))
            numParameters = 4;
        item.parameters["NumGaussParams"] = numParameters;
    }

    void readFresnel(ZelRepresentationItem& item, const container::ZelSpecularModelNode& model)
    {
        const bool hasFresnel = readFlag(model, "Fresnel");
        item.parameters["Fresnel"] = hasFresnel;
        if (!hasFresnel)
            return;
        const auto variant = nodes::readFresnelVariant(model);
        setWord(item, "FresnelVariant", variant);
        // The variant decides which resource holds the data: none or `SimpleFresnel` reads an
        // index of refraction, `Schlick1994ColoredNoSeparateF0` reads nothing, and the others read
        // `SpecularFresnel`. The variant itself is stored in each case.
        if (variant.empty() || variant == base::FresnelVariant::SimpleFresnel)
            readResources(item, model, {RepresentationParameter::SpecularIor});
        else if (variant != base::FresnelVariant::Schlick1994ColoredNoSeparateF0)
            readResources(item, model, {RepresentationParameter::SpecularFresnel});
    }

    bool readParts(ZelRepresentationItem& item, const container::ZelSheenModelNode& model)
    {
        readResources(item, model,
                      {RepresentationParameter::SheenColor, RepresentationParameter::SheenLobes,
                       RepresentationParameter::SheenNormal});
        setWord(item, "Variant", nodes::readSheenModelVariant(model));
        setWord(item, "Model", nodes::getModelType(model));
        return true;
    }

    bool readParts(ZelRepresentationItem& item, const container::ZelTransmissionModelNode& model)
    {
        setWord(item, "TransmissionModel", nodes::getModelType(model));
        setWord(item, "TransmissionVariant", nodes::readTransmissionModelVariant(model));
        setWord(item, "FresnelVariant", nodes::readFresnelVariant(model));
        readResources(item, model,
                      {RepresentationParameter::TransmissionColor,
                       RepresentationParameter::TransmissionNormal, RepresentationParameter::TransmissionIor,
                       RepresentationParameter::InternalReflectionAmount});
        // The parameters above are common to the transmission models; those from here on depend on
        // the node's class. `GeometryTerm` is written for GGX only, so `readWord` gives an empty
        // word for it on other models.
        if (dynamic_cast<const container::ZelNonRefractiveDiracTransmissionModelNode*>(&model))
            readResources(item, model,
                          {RepresentationParameter::TransmissionSpecularColor,
                           RepresentationParameter::TransmissionSpecularAmount,
                           RepresentationParameter::TransmissionFresnel});
        if (const auto* ggx = dynamic_cast<const container::ZelGGXTransmissionModelNode*>(&model)) {
            readResources(item, model, {RepresentationParameter::TransmissionLobes});
            setWord(item, "GeometryTerm", nodes::readGeometryTerm(*ggx));
        }
        return true;
    }

    /// Layers in other materials of the file: an item for each, which only names where the layer is.
    bool readParts(ZelRepresentationItem& item, const container::ZelLayeredNode& node)
    {
        const auto* operands = nodes::getOperandsEnumeration(node);
        for (size_t i = 0; operands && i < operands->getNumChildren(); ++i) {
            // The item is appended before its target is looked up, so that a layer keeps its index
            // even when its link leads nowhere. Such a layer stays an item with default values.
            ZelRepresentationItem& layer = *item.appendChild(std::make_unique<ZelRepresentationItem>());
            const auto* lookup = operands->getChild<container::ZelRepresentationLookupNode>(
                base::toDecimalString(static_cast<uint64_t>(i)));
            const ZelRepresentationNode* target = lookup ? lookup->findTarget() : nullptr;
            const auto* material = target ? target->findAncestor<container::ZelMaterialNode>() : nullptr;
            if (!material)
                continue;
            layer.kind = nodes::getNodeKind(*target);
            layer.version = target->getVersion();
            // Only the name of the other material is stored and the target isn't read, so layers
            // that refer to each other can't cause endless recursion. `computeMinimumItemVersion`
            // relies on the version stored here.
            setStringParameter(layer, "target", material->name());
        }
        return true;
    }

    bool readParts(ZelRepresentationItem& item, const container::ZelTabulatedBrdfNode& node)
    {
        setWord(item, "Type", nodes::readTypeAttribute(node));
        // The order of the alternatives matters: a resource is preferred, then modes without
        // texels stop with success, and only `Everything` goes on to the node's own table. An
        // outline therefore keeps the kind even if the table couldn't be read.
        return readResourceAs(item, RepresentationParameter::TabulatedBrdf, node,
                              RepresentationParameter::TabulatedBrdf) ||
               content_ != Content::Everything || readTabulatedBrdf(item, node);
    }

    bool readParts(ZelRepresentationItem& item, const container::ZelFlakesBtfNode& node)
    {
        setWord(item, "Type", nodes::readTypeAttribute(node));
        for (const char* key : {"NumThetaF", "NumThetaI"}) {
            int32_t count = 0;
            // A count that is missing or unreadable is stored as 0, so both keys exist afterwards.
            item.parameters[key] = node.readIntDataset(key, &count, 1) ? count : 0;
        }
        // Without the resource the data come from the node itself, under the same conditions as
        // for a tabulated BRDF. With it, the item is complete only if the lookup table of the
        // patches can be read as well.
        if (!findParameterResource(node, RepresentationParameter::FlakesBtf))
            return content_ != Content::Everything || readFlakesBtf(item, node);
        readResources(item, node, {RepresentationParameter::FlakesBtf});
        return readPatchesLookupTable(item, node);
    }

    bool readParts(ZelRepresentationItem& item, const container::ZelVolumetricRepresentationNode& node)
    {
        setWord(item, "PhaseFunction", nodes::readPhaseFunction(node));
        readResources(item, node,
                      {RepresentationParameter::PhaseFunctionAsymmetry, RepresentationParameter::Scattering,
                       RepresentationParameter::Absorption, RepresentationParameter::VolumeIor});
        return true;
    }

    bool readParts(ZelRepresentationItem& item, const container::ZelDiffuseCompensationModelNode& node)
    {
        return readCompensation(item, node);
    }
    bool readParts(ZelRepresentationItem& item, const container::ZelSpecularCompensationModelNode& node)
    {
        return readCompensation(item, node);
    }

    /// The specular model and amount that a compensation names are kept only where they differ from those of
    /// the representation around it.
    bool readCompensation(ZelRepresentationItem& item, const ZelRepresentationNode& node)
    {
        // The comparison is with the specular operand of a summation above the node. If there is
        // none, `around` is null and a link that resolves counts as naming another model.
        const auto* summation = node.findAncestor<container::ZelSummationOperatorNode>();
        const auto* around =
            summation ? nodes::findOperand<container::ZelSpecularModelNode>(*summation) : nullptr;
        std::string link;
        container::readLinkDataset(node, "SpecularModel", link);
        const auto* linked = dynamic_cast<const container::ZelSpecularModelNode*>(
            container::resolveLinkDataset(node, "SpecularModel"));

        // An empty link means the model around it. A link that names something but doesn't resolve
        // to a specular model counts as another model, so that its text isn't lost.
        const bool isOther = !link.empty() && (!linked || linked != around);
        // A copy of the representation, or one that gets another number, has its own model.
        if (linked && container::getTopRepresentation(node)->isSelfOrAncestorOf(linked))
            link = container::makeLocationPath(node, linked, false, true);
        if (isOther)
            setStringParameter(item, "NonDefaultSpecularModel", link);
        constexpr auto kAmount = RepresentationParameter::SpecularAmount;
        if (const auto* amount = findParameterResource(node, kAmount)) {
            const auto* amountAround = around ? findParameterResource(*around, kAmount) : nullptr;
            // For another model the amount is kept in any case. Otherwise it is compared by hash
            // with the amount of the model around it, and where that has none, it is taken as one:
            // a texture of 1.0 throughout is dropped, one with 0.9 is kept.
            const bool isOwn = isOther || (amountAround ? nodes::hashResourceNode(amount) !=
                                                              nodes::hashResourceNode(amountAround)
                                                        : !isUniformlyOne(*amount));
            if (isOwn)
                readResources(item, node, {kAmount});
        }
        setWord(item, "Variant", nodes::readEnergyCompensationVariant(node));
        return true;
    }

    bool isUniformlyOne(const ZelResourceOperatorNode& source)
    {
        // Builds a temporary item just to look at its combined values; its parts count towards the
        // item limit as well. A failure answers "not one", which makes the caller read the amount
        // again, and there the exception isn't caught.
        try {
            const ResourcePointer resource = readResourceItem(source)->getResource();
            return resource && !resource->differsFrom(1.0f);
        } catch (const std::runtime_error&) {
            return false; // reading the parameter reports it
        }
    }

    bool readParts(ZelRepresentationItem& item, const container::ZelSheenCompensationModelNode& node)
    {
        const auto* model = dynamic_cast<const container::ZelSheenModelNode*>(
            container::resolveLinkDataset(node, "SheenModel"));
        // Both words come from the linked model, so without it there is nothing to store and the
        // item becomes `Other`.
        if (!model)
            return false;
        setWord(item, "Model", nodes::getModelType(*model));
        setWord(item, "Variant", nodes::readSheenModelVariant(*model));
        return true;
    }

    const Content content_;
    // Shared by the whole tree, so that its limit on combinations applies to the sum of all
    // operators and not to each one alone.
    ResourceLoadCache cache_;
    int numItems_ = 0;
};

/// Among its material's representations, which are named by numbers.
int32_t readNodeIndex(const ZelRepresentationNode& node)
{
    using List = container::ZelEnumerationNode<ZelRepresentationNode>;
    using Collection = container::ZelCollectionNode<ZelRepresentationNode>;
    // A node that isn't in a list or collection of representations has no number, which -1 tells
    // apart from the index 0.
    if (!dynamic_cast<const List*>(node.parent()) && !dynamic_cast<const Collection*>(node.parent()))
        return -1;
    int32_t index = 0;
    const std::string& name = node.name();
    // For a blank name `find_first_not_of` returns `npos`, which `min` turns into the end of the
    // name, so that the pointers below stay within it.
    const size_t start = std::min(name.find_first_not_of(" \t"), name.size());
    // `std::from_chars` doesn't accept a leading plus sign, so it is skipped here. " +12" gives 12
    // and "7b" gives 7, as parsing stops at the first other character; "abc", a blank name or a
    // number too large for `int32_t` gives 0.
    const char* digits = name.data() + start + (start < name.size() && name[start] == '+');
    const auto result = std::from_chars(digits, name.data() + name.size(), index);
    return result.ec == std::errc() ? index : 0;
}

} // namespace

std::unique_ptr<ZelRepresentationItem> readRepresentationItem(const ZelRepresentationNode& node)
{
    auto item = std::make_unique<ZelRepresentationItem>();
    // The description and the index are set for the top item only, as the reader doesn't touch
    // them. If reading throws, the unfinished tree is freed with `item`.
    item->description = nodes::getRepresentationDescription(node);
    ItemReader(ItemReader::Content::Everything).read(*item, node);
    item->nodeIndex = readNodeIndex(node);
    return item;
}

std::unique_ptr<ZelRepresentationItem> readRepresentationOutline(const ZelRepresentationNode& node)
{
    auto item = std::make_unique<ZelRepresentationItem>();
    // Neither the description nor `nodeIndex` is filled in here, so callers can't rely on them in
    // an outline.
    ItemReader(ItemReader::Content::Outline).read(*item, node);
    return item;
}

std::vector<RepresentationParameter> listReadParameters(const ZelRepresentationNode& node)
{
    // A temporary item serves to collect the keys, so the list follows the same rules as real
    // reading. A clear coat with only a `BinderIOR` number, for example, still lists
    // `ClearCoatIor`.
    ZelRepresentationItem item;
    ItemReader(ItemReader::Content::OwnParameters).read(item, node);
    std::vector<RepresentationParameter> parameters;
    for (const auto& [parameter, resource] : item.keyedChildren())
        parameters.push_back(parameter);
    return parameters;
}

} // namespace zel::items
