// How a car paint is filled from a stored representation.

#include <algorithm>
#include <stdexcept>

#include "base/logging.h"
#include "base/model_enumerations.h"
#include "base/task_progress.h"
#include "container/node_walk.h"
#include "decode/carpaint2/car_paint.h"
#include "decode/carpaint2/flake_reading.h"
#include "items/format_version_rules.h"
#include "items/material_item.h"
#include "nodes/model_datasets.h"
#include "nodes/representation_class.h"
#include "nodes/resource_operators.h"

namespace zel::decode::carpaint2 {

using items::RepresentationKind;
using items::Resource;
using items::ResourcePointer;
using items::ZelRepresentationItem;
using P = items::RepresentationParameter;

namespace {

// Takes plain text, so a check that passes builds no string.
void require(bool condition, const char* refusal)
{
    if (!condition)
        throw std::runtime_error(refusal);
}

void checkClassAndVersion(items::RepresentationClass type, const container::Version& version)
{
    require(type == items::RepresentationClass::CarPaint2,
            "Invalid representation class. Should be 'CarPaint2'");
    require(version >= kLowestVersion, "Invalid representation version. Should be at least 1.1.0");
}

/// What only nodes tell, and items don't hold.
void checkNodes(const container::ZelRepresentationNode& node)
{
    // Only the outermost node is looked at for a coat, as readItem also expects the coat to be the
    // outermost item.
    const auto* coat = dynamic_cast<const container::ZelClearCoatFilterNode*>(&node);
    require(!coat || !nodes::readFlag(*coat, "UseSolidAngleCompression"),
            "Solid angle compression not supported");
    // completeColorTableSpec relies on this check: it uses the table's node without testing for
    // null.
    const auto* table = container::findDescendant<container::ZelTabulatedBrdfNode>(node);
    require(table && table->getVersion() >= kLowestVersion,
            "Expected a TabulatedBrdfNode with at least Zel Version 1.1.0");
    const auto* specular = container::findDescendant<container::ZelSpecularModelNode>(node);
    // A paint without a specular node passes here and is refused by readLobes, which needs the
    // matching item.
    require(!specular || (specular->hasDataset("Fresnel") &&
                          nodes::readFresnelVariant(*specular) == base::FresnelVariant::Schlick1994),
            "Fresnel Parameters not compliant with specification");
}

/// A colour table that names no specification has that of the diffuse colour. One that its node holds itself
/// never names any, though its item does.
void completeColorTableSpec(const container::ZelRepresentationNode& node, ZelRepresentationItem& item)
{
    const auto tables = items::findItemsOfKind(item, RepresentationKind::TabulatedBrdf);
    const items::ZelResourceItem* table =
        tables.empty() ? nullptr : tables.front()->getKeyedChild(P::TabulatedBrdf);
    const auto* tableNode = container::findDescendant<container::ZelTabulatedBrdfNode>(node);
    // A table is the node's own when no resource node is linked for it. Its specification is then
    // replaced even if the item names one. A linked table keeps the one it has, and gets the
    // diffuse colour's only when it has none.
    const bool isOwn = !nodes::findParameterResource(*tableNode, P::TabulatedBrdf);
    // A missing table is no error yet, since readColorTable refuses it with its own message.
    if (!table || !table->resource() || (table->resource()->colorSpec() && !isOwn))
        return;
    const items::ZelResourceItem* diffuse = item.getKeyedChild(P::DiffuseColor, true);
    const ResourcePointer color = diffuse ? diffuse->getResource() : nullptr;
    require(color && color->colorSpec(), "Expected a non-null ColorSpecNode");
    // Has to happen before readItem, because readColorTable refuses a table without a
    // specification.
    table->resource()->setColorSpec(color->colorSpec());
}

/// The item if it adds up others, or null. Such a paint may also stand in a node of the first generation.
const ZelRepresentationItem* asSummation(const ZelRepresentationItem& item)
{
    const bool isSummation =
        item.kind == RepresentationKind::AdditionOperator || item.kind == RepresentationKind::CarPaint;
    return isSummation ? &item : nullptr;
}

// Looks at direct children only and takes the first that fits. The result refers into the tree of
// `around` and lives no longer than that.
const ZelRepresentationItem& findSummation(const ZelRepresentationItem& around, const char* refusal)
{
    for (const auto& child : around.children())
        if (const auto* summation = asSummation(*child))
            return *summation;
    throw std::runtime_error(refusal);
}

// Like findSummation, returns a reference into the tree, so callers need no test for null.
const ZelRepresentationItem& findPart(const ZelRepresentationItem& around, RepresentationKind kind,
                                      const char* refusal)
{
    const ZelRepresentationItem* part = around.findChildOfKind(kind);
    require(part, refusal);
    return *part;
}

void readCoat(const ZelRepresentationItem& item, brdf::CoatingLayer& coating)
{
    using Variant = base::TransmissionModelVariant;
    const base::TransmissionModelType model(getStringParameterOr(item, "TransmissionModel"));
    const Variant variant(getStringParameterOr(item, "TransmissionVariant"));
    // The variant matters only for the refractive model; others pass whatever they name.
    require(model != base::TransmissionModelType::RefractiveDirac ||
                variant == Variant::NoSolidAngleCompression,
            "Solid angle compression not supported");
    // The coat is loaded from a shared pointer, but this item belongs to its tree and is only
    // borrowed. Hence the copy, which is asked to share the resources instead of doubling them.
    const auto copy = std::make_shared<ZelRepresentationItem>(item, items::ResourceCopies::Shared);
    require(coating.load(copy, color::defaultSrgbColorSpec()), "Unsupported clear coat");
}

void readColorTable(const ZelRepresentationItem& multiplication, CarPaintBRDF& paint)
{
    const ZelRepresentationItem* item = multiplication.findChildOfKind(RepresentationKind::TabulatedBrdf);
    // The table's item has a version of its own, so it is checked apart from that of the
    // representation.
    require(item && getStringParameterOr(*item, "Type") == L"ThetaFI" && item->version >= kLowestVersion,
            "Expected a TabulatedBrdfNode with at least Zel Version 1.1.0");
    const ResourcePointer resource = getCompleteResource(*item, P::TabulatedBrdf);
    const items::TexturePointer table = resource ? resource->loadTexture({}) : nullptr;
    // The two angles take up width and height, so more than one slice can't be a table of this
    // kind. The order of the tests matters: a table that was loaded implies that the resource
    // isn't null.
    require(table && table->depth() == 1 && resource->colorSpec(), "Corrupt TabulatedBrdfNode");
    paint.colorTable = *table;
    paint.colorTableSpec = findFittingColorSpec(resource->colorSpec(), table->channels());
}

/// Each plane's texel, which has to have so many values.
std::vector<const float*> listTexels(const Resource& resource, uint64_t numChannels, const char* refusal)
{
    // The pointers lead into the resource's planes, so callers must hold the resource until they
    // have copied the values.
    std::vector<const float*> texels;
    for (const Resource::Plane& plane : resource.planes) {
        require(!plane.levels->empty() && plane.levels->front().channels() == numChannels, refusal);
        texels.push_back(plane.levels->front().data());
    }
    return texels;
}

// The diffuse part has to be one grey number for the whole paint, as the colour comes from the
// table. Textures and coloured values are refused.
float readDiffuse(const ZelRepresentationItem& model)
{
    constexpr char kRefusal[] = "Diffuse color could not be read.";
    const ResourcePointer color = getCompleteResource(model, P::DiffuseColor);
    require(color && !color->isTexture && color->getNumChannels() == 1, kRefusal);
    // The value is copied out before `color` lets go of the resource.
    return *listTexels(*color, 1, kRefusal).front();
}

// Each plane stands for one lobe, so one to five planes are accepted.
void checkNumLobes(const Resource& lobes)
{
    require(!lobes.planes.empty() && lobes.planes.size() <= CarPaintBRDF::kMaxLobes,
            "Unsupported number of lobes");
}

// Each plane holds a whole lobe in its three channels, in the order of Lobe's members:
// coefficient, roughness and F0.
void readCookTorranceLobes(const ZelRepresentationItem& model, CarPaintBRDF& paint)
{
    const ResourcePointer lobes = getCompleteResource(model, P::SpecularLobes);
    require(lobes && !lobes->isTexture, "Expected uniform lobe resource");
    checkNumLobes(*lobes);
    for (const float* lobe : listTexels(*lobes, 3, "Expected lobe resource with 3 channels"))
        paint.lobes.push_back({lobe[0], lobe[1], lobe[2]});
}

// Here the three numbers of a lobe are spread over three resources of one channel each. Plane i of
// the colours, lobes and Fresnel values together make lobe i, so a paint with two lobes has two
// planes in each resource.
void readGgxLobes(const ZelRepresentationItem& model, CarPaintBRDF& paint)
{
    constexpr char kOneChannel[] = "Expected 1 channel";
    const ResourcePointer colors = getCompleteResource(model, P::SpecularColor);
    const ResourcePointer lobes = getCompleteResource(model, P::SpecularLobes);
    const ResourcePointer fresnel = getCompleteResource(model, P::SpecularFresnel);
    const auto isUniform = [](const ResourcePointer& resource) { return resource && !resource->isTexture; };
    require(isUniform(colors) && isUniform(lobes) && isUniform(fresnel),
            "Expected uniform specular color, lobe and Fresnel resources");
    checkNumLobes(*lobes);
    const size_t numLobes = lobes->planes.size();
    // The loop below indexes all three lists with one counter, so unequal lengths would read past
    // the end of the shorter ones.
    require(colors->planes.size() == numLobes && fresnel->planes.size() == numLobes,
            "Corrupted SVBRDF model");
    const auto coefficients = listTexels(*colors, 1, kOneChannel);
    const auto roughnesses = listTexels(*lobes, 1, kOneChannel);
    const auto f0s = listTexels(*fresnel, 1, kOneChannel);
    for (size_t i = 0; i < numLobes; ++i)
        paint.lobes.push_back({*coefficients[i], *roughnesses[i], *f0s[i]});
}

void readLobes(const ZelRepresentationItem& summation, CarPaintBRDF& paint)
{
    constexpr char kRefusal[] = "Expected a CookTorranceSpecularModelNode or GGXSpecularModelNode";
    const ZelRepresentationItem& item = findPart(summation, RepresentationKind::SpecularModel, kRefusal);
    const base::SpecularModelType model(getStringParameterOr(item, "Model"));
    const base::FresnelVariant fresnel(getStringParameterOr(item, "FresnelVariant"));
    require(model == base::SpecularModelType::CookTorrance || model == base::SpecularModelType::GGX,
            kRefusal);
    paint.hasNormalizedFresnel = fresnel == base::FresnelVariant::Schlick1994Normalized;
    // The check above leaves just two models, so whatever isn't GGX is Cook-Torrance.
    paint.model =
        model == base::SpecularModelType::GGX ? CarPaintBRDF::Model::GGX : CarPaintBRDF::Model::CookTorrance;
    (paint.model == CarPaintBRDF::Model::GGX ? readGgxLobes : readCookTorranceLobes)(item, paint);
}

/// Items hold flakes that can't be read as something unknown.
bool isUnreadableFlakes(const std::unique_ptr<ZelRepresentationItem>& child)
{
    return child->kind == RepresentationKind::Other &&
           child->name == container::ZelFlakesBtfNode::staticTypeKey();
}

// A missing specification and one without a way to the target end in the same refusal, so the
// result is never null.
color::ColorTransformPointer findRoute(const color::ColorSpecPointer& from, const color::ColorSpec& target,
                                       const char* refusal)
{
    auto transform = from ? from->createTransformTo(target) : nullptr;
    require(transform != nullptr, refusal);
    return transform;
}

} // namespace

void CarPaintBase::loadFromNode(const container::ZelRepresentationNode& node, CarPaintBRDF& paint,
                                const color::ColorSpecPointer& target, base::ProgressListener* listener)
{
    // Before any texture is read.
    checkClassAndVersion(nodes::getRepresentationClass(node, true),
                         items::computeMinimumRepresentationVersion(node));
    // Has to precede completeColorTableSpec, which counts on the table's node being there.
    checkNodes(node);
    // The items live only as long as this material, that is until the end of the method. What the
    // paint keeps must not refer to them, which is one reason why readCoat makes a copy.
    const items::ZelMaterialItem material(&node);
    ZelRepresentationItem& item = *material.representations().front();
    completeColorTableSpec(node, item);
    readItem(item, paint, target, listener);
}

// An item is taken as it stands: nothing completes its colour table's specification here, and the
// checks that need nodes are left out.
void CarPaintBase::createFromItem(const ZelRepresentationItem& item, CarPaintBRDF& paint,
                                  const color::ColorSpecPointer& target, base::ProgressListener* listener)
{
    checkClassAndVersion(item.representationClass, item.version);
    readItem(item, paint, target, listener);
}

// Walks down the tree: an optional coat holds a summation, which holds a multiplication and
// perhaps flakes; the multiplication holds the colour table and a second summation, of the diffuse
// and the specular model. Lobes are appended, so the paint should come in fresh. After an
// exception it may be partly filled.
void CarPaintBase::readItem(const ZelRepresentationItem& item, CarPaintBRDF& paint,
                            const color::ColorSpecPointer& target, base::ProgressListener* listener)
{
    constexpr char kNoSummation[] = "Expected a SummationOperatorNode (for now)";
    const base::TaskProgress progress(listener);
    ZEL_LOG(base::engineLogger, Info, "get BRDF...");
    const bool hasCoat = item.kind == RepresentationKind::ClearCoatFilter;
    if (hasCoat)
        readCoat(item, paint.coating);
    require(hasCoat || asSummation(item), kNoSummation);
    // Under a coat the summation is a child; without one the item itself has to be the summation,
    // which the line above has made sure of.
    const ZelRepresentationItem& whole = hasCoat ? findSummation(item, kNoSummation) : item;
    const ZelRepresentationItem& product = findPart(whole, RepresentationKind::MultiplicationOperator,
                                                    "Expected a MultiplicationOperatorNode (for now)");
    readColorTable(product, paint);
    // Only possible once readColorTable has set the specification. From here on that is known not
    // to be null, which the comparison with the flakes' specification relies on.
    colorTableTransform_ =
        findRoute(paint.colorTableSpec, *target, "CarPaint2 color table has an invalid color specification");
    progress.progress(0.2);

    const ZelRepresentationItem& models = findSummation(product, "Expected a SummationOperatorNode");
    paint.diffuse =
        readDiffuse(findPart(models, RepresentationKind::DiffuseModel, "Expected a DiffuseModelNode"));
    readLobes(models, paint);
    progress.progress(0.4);

    // Without this, the search below would find no flakes and the paint would load as if it had
    // none.
    require(std::ranges::none_of(whole.children(), isUnreadableFlakes),
            "The car paint's flakes could not be read");
    if (const auto* flakes = whole.findChildOfKind(RepresentationKind::FlakesBtf))
        paint.flakes = readFlakeBtfFromItem(*flakes);
    const color::ColorSpecPointer& flakeSpec = paint.flakes.colorSpec;
    // Flakes without texels need no route of their own. Those with texels but no specification
    // count as different, so findRoute refuses them.
    const bool hasSameColors =
        paint.flakes.patches.isEmpty() || (flakeSpec && flakeSpec->isIdentical(*paint.colorTableSpec));
    flakeTransform_ =
        hasSameColors ? colorTableTransform_
                      : findRoute(flakeSpec, *target, "CarPaint2 flakes have an invalid color specification");
    progress.progress(1.0);
}

} // namespace zel::decode::carpaint2
