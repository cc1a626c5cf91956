// How an SVBRDF takes the textures that conversions and fits compute, and becomes a representation that files
// can hold.

#include <algorithm>
#include <stdexcept>

#include "brdf/layers/layered_representation.h"
#include "decode/svbrdf/brdf_model_info_reading.h"
#include "decode/svbrdf/svbrdf.h"
#include "items/format_version_rules.h"
#include "items/layers.h"

namespace zel::decode {

using base::FresnelVariant;
using base::SpecularModelType;
using container::Version;
using items::RepresentationKind;
using items::Resource;
using items::ZelRepresentationItem;
using items::ZelResourceItem;
using nodes::ResourceOperation;
using P = RepresentationParameter;

// The first call for a parameter creates its resource from the description. Later calls without
// replace only add a plane and ignore the description, so two calls leave one resource with two
// planes.
void Svbrdf::setParameterResource(RepresentationParameter parameter, const ResourceDescription& description,
                                  std::shared_ptr<const items::MipChain> levels, bool replace)
{
    item_ = nullptr; // It doesn't show the parameter.
    ResourcePointer& resource = parameters[parameter];
    if (!resource || replace) {
        const items::SizeMM size = description.sizeMM.value_or(items::SizeMM{});
        // One nonzero side is enough. A description without a size counts as 0 by 0.
        const bool hasSize = size.width != 0 || size.height != 0;
        resource = std::make_shared<Resource>();
        resource->channel = description.channel;
        // A single pixel without a physical size is a constant. The same pixel with a size, or two
        // pixels without one, make a texture.
        resource->isTexture = hasSize || (!levels->empty() && levels->front().numPixels() >= 2);
        resource->widthMM = size.width;
        resource->heightMM = size.height;
        if (hasSize)
            resource->textureOrigin = description.origin;
        resource->dimensionNames = nodes::getParameterChannelLayout(parameter);
        if (description.colorSpec)
            resource->setColorSpec(description.colorSpec);
    } else {
        // Decoders may hold the resource already.
        resource = std::make_shared<Resource>(*resource);
    }
    resource->planes.push_back({std::move(levels), {}, {}});
}

// Null leaves the parameter as it was. Planes are added to a resource that is already there, not
// put in its place. The pointer comes by value, which keeps the planes alive during the loop even
// if the slot held the same resource and gets a new one.
void Svbrdf::setParameterResourceFromItem(RepresentationParameter parameter, ResourcePointer resource)
{
    if (!resource)
        return;
    const ResourceDescription description{resource->channel, resource->colorSpec(),
                                          items::SizeMM{resource->widthMM, resource->heightMM},
                                          resource->textureOrigin};
    for (const Resource::Plane& plane : resource->planes)
        setParameterResource(parameter, description, plane.levels, false);
}

namespace {

using ItemPointer = std::unique_ptr<ZelRepresentationItem>;

// Children are appended in the order of the arguments, and the item takes them over. Without
// children it is a leaf, as the models are.
template <class... Child>
ItemPointer makeItem(RepresentationKind kind, const Version& version, Child... children)
{
    auto item = std::make_unique<ZelRepresentationItem>(kind, version);
    (item->appendChild(std::move(children)), ...);
    return item;
}

/// Times the factor, where there is one. Null for both leaves the parameter out.
void setResource(ZelRepresentationItem& model, P parameter, const ResourcePointer& resource,
                 const ResourcePointer& factor = nullptr)
{
    // A factor without a resource becomes the value itself. The test below then keeps it from
    // being multiplied by itself: colour and factor give a product of two operands, the factor
    // alone gives a plain item.
    const ResourcePointer& used = resource ? resource : factor;
    if (!used)
        return;
    auto item = std::make_unique<ZelResourceItem>(used);
    if (factor && factor != used) {
        auto product = std::make_unique<ZelResourceItem>();
        product->operation = ResourceOperation::Multiply;
        product->appendOperand(std::move(item));
        product->appendOperand(std::make_unique<ZelResourceItem>(factor));
        item = std::move(product);
    }
    model.setKeyedChild(parameter, std::move(item));
}

/// No format version has the normalised Fresnel term. The plain one shows the same once the specular colour
/// has lost the F0 that it holds.
brdf::BrdfModelInfo modelInfoForWriting(const Svbrdf& svbrdf)
{
    brdf::BrdfModelInfo info = svbrdf.modelInfo();
    // BaseLayerBuilder compares this variant with the one in the SVBRDF to see whether it must
    // divide the colour by F0. Both changes belong together, or the written model would show other
    // colours.
    if (info.fresnelVariant == FresnelVariant::Schlick1994Normalized)
        info.fresnelVariant = FresnelVariant::Schlick1994;
    return info;
}

/// A colour keeps its value where F0 is 0.
ResourcePointer divideByF0(const Resource& color, const Resource& f0)
{
    // Copying the resource leaves the texels with their other holders, so each plane gets a chain
    // of its own before zeros are replaced.
    Resource divisor(f0);
    for (Resource::Plane& plane : divisor.planes) {
        auto levels = std::make_shared<items::MipChain>(*plane.levels);
        // Ones in place of zeros make the division harmless: a colour of 0.02 over an F0 of 0.04
        // becomes 0.5, while 0.02 over 0 is divided by 1 and stays 0.02.
        for (base::Texture<float>& texture : *levels)
            std::replace(texture.data(), texture.dataEnd(), 0.0f, 1.0f);
        plane.levels = std::move(levels);
    }
    auto quotient = std::make_shared<Resource>(color);
    quotient->divide(divisor);
    return quotient;
}

/// Makes the items of all that lies below a coat.
class BaseLayerBuilder
{
public:
    // Keeps references to both arguments, which must outlive the builder. A temporary info is fine
    // as long as build() is called in the same expression.
    BaseLayerBuilder(const Svbrdf& svbrdf, const brdf::BrdfModelInfo& info)
        : svbrdf_(svbrdf), info_(info), specularColor_(svbrdf.parameters[P::SpecularColor])
    {
        const ResourcePointer& f0 = svbrdf.parameters[P::SpecularFresnel];
        // The variants differ only if modelInfoForWriting has replaced the normalised one. The
        // SVBRDF's own colour stays as it is, since the quotient is a new resource.
        if (specularColor_ && f0 && info.fresnelVariant != svbrdf.modelInfo().fresnelVariant)
            specularColor_ = divideByF0(*specularColor_, *f0);
    }

    // Builds the tree from the inside out, and the order decides what scales what. The plain case
    // is a sum of diffuse and specular. With energy compensation and sheen it becomes
    // sheenCompensation * (diffuse * diffuseCompensation + specular + specularCompensation) +
    // sheen, and transmission joins the outermost sum.
    ItemPointer build() const
    {
        ItemPointer diffuse = makeDiffuseModel();
        if (info_.hasEnergyCompensation)
            diffuse = makeItem(
                RepresentationKind::MultiplicationOperator, kOperatorVersion, std::move(diffuse),
                makeCompensation(RepresentationKind::DiffuseCompensationModel, info_.diffuseCompensation));
        ItemPointer root = makeSum(std::move(diffuse), makeSpecularModel());
        // Must come before the sheen wraps the root, or this term would escape the sheen's
        // compensation.
        if (info_.hasEnergyCompensation)
            root->appendChild(
                makeCompensation(RepresentationKind::SpecularCompensationModel, info_.specularCompensation));
        // The former root becomes an operand of the product, and a new sum takes its place as
        // root.
        if (info_.hasSheen)
            root = makeSum(makeItem(RepresentationKind::MultiplicationOperator, kOperatorVersion,
                                    makeItem(RepresentationKind::SheenCompensationModel, kSheenVersion),
                                    std::move(root)),
                           makeSheenModel());
        // Appended after the wrapping, so the sheen compensation doesn't scale it. The root is a
        // sum in either case and takes one more operand.
        if (svbrdf_.parameters[P::TransmissionColor])
            root->appendChild(makeTransmissionModel());
        // Called for its effect on the operators, as the result is dropped. It has to wait until
        // the tree is complete, because a later operand could need a higher version.
        getHighestVersion(*root);
        root->representationClass = info_.hasEnergyCompensation
                                        ? items::RepresentationClass::EnergyPreservingSvbrdf
                                        : items::RepresentationClass::Svbrdf;
        return root;
    }

private:
    // Operators take on the highest version among their operands.
    static constexpr Version kOperatorVersion{1, 1, 0};
    static constexpr Version kSheenVersion{1, 9, 0};

    template <class... Child>
    static ItemPointer makeSum(Child... children)
    {
        return makeItem(RepresentationKind::AdditionOperator, kOperatorVersion, std::move(children)...);
    }

    static ItemPointer makeCompensation(RepresentationKind kind, base::EnergyCompensationVariant variant)
    {
        ItemPointer compensation = makeItem(kind, {1, 7, 0});
        setWord(*compensation, "Variant", variant);
        return compensation;
    }

    // The result may still be null when both are missing, and setResource then leaves the
    // parameter out. The reference points into the SVBRDF's own table.
    const ResourcePointer& find(P parameter, P otherwise) const
    {
        const ResourcePointer& found = svbrdf_.parameters[parameter];
        return found ? found : svbrdf_.parameters[otherwise];
    }

    ItemPointer makeDiffuseModel() const
    {
        ItemPointer model = makeItem(RepresentationKind::DiffuseModel, {1, 0, 0});
        setWord<base::DiffuseModelType>(*model, "Model", base::DiffuseModelType::Lambert);
        setResource(*model, P::DiffuseColor, svbrdf_.parameters[P::DiffuseColor], svbrdf_.diffuseColorFactor);
        // The specular model falls back the other way round, so a single normal map serves both.
        setResource(*model, P::DiffuseNormal, find(P::DiffuseNormal, P::SpecularNormal));
        return model;
    }

    ItemPointer makeSpecularModel() const
    {
        if (info_.fresnelVariant == FresnelVariant::SimpleFresnel)
            throw std::runtime_error("SimpleFresnel not supported in base layer");
        // The version follows from the features in use, taken from the info for writing and not
        // from the SVBRDF's own.
        ItemPointer model =
            makeItem(RepresentationKind::SpecularModel, specularItemVersion(describeSpecularModel(info_)));
        // Uses the member and not the parameter, because the colour may have been divided by F0.
        setResource(*model, P::SpecularColor, specularColor_, svbrdf_.specularColorFactor);
        setResource(*model, P::SpecularNormal, find(P::SpecularNormal, P::DiffuseNormal));
        for (const P parameter : {P::SpecularLobes, P::SpecularFresnel, P::SpecularIor,
                                  P::AnisotropicRotation, P::SpecularAmount, P::GaussianLobes})
            setResource(*model, parameter, svbrdf_.parameters[parameter]);

        setWord(*model, "Model", info_.model);
        setWord(*model, "Variant", info_.variant);
        model->parameters["Normalized"] = info_.isNormalized;
        model->parameters["Anisotropic"] = info_.isAnisotropic;
        // The variants of anisotropy and Fresnel are written only along with their flags, so an
        // item without the feature names no variant for it.
        if (info_.isAnisotropic)
            setWord(*model, "AnisotropyVariant", info_.anisotropyVariant);
        model->parameters["Fresnel"] = info_.hasFresnel;
        if (info_.hasFresnel)
            setWord(*model, "FresnelVariant", info_.fresnelVariant);
        model->parameters["NumLobes"] = info_.numLobes;
        // Gaussian models also record which model they stand for and the angles that go with their
        // parameters.
        if (info_.model == SpecularModelType::Gaussian || info_.model == SpecularModelType::Gaussian2) {
            setWord(*model, "OriginalModel", info_.originalModel);
            model->parameters["NumGaussParams"] = info_.numGaussParams;
            model->parameters["NumGaussLobes"] = info_.numGaussLobes;
            model->parameters["GaussThetaAngles"] = info_.gaussThetaAngles;
            model->parameters["IntegralThetaAngles"] = info_.integralThetaAngles;
        }
        return model;
    }

    ItemPointer makeSheenModel() const
    {
        ItemPointer model = makeItem(RepresentationKind::SheenModel, kSheenVersion);
        setResource(*model, P::SheenColor, svbrdf_.parameters[P::SheenColor]);
        setResource(*model, P::SheenLobes, svbrdf_.parameters[P::SheenLobes]);
        setResource(*model, P::SheenNormal, find(P::SheenNormal, P::DiffuseNormal));
        setWord(*model, "Model", info_.sheenType);
        setWord(*model, "Variant", info_.sheenVariant);
        return model;
    }

    /// It names what it shares with the specular model once more.
    ItemPointer makeTransmissionModel() const
    {
        // Compares pointers, not texels: equal values in two resources count as different. Null
        // passes, as convertColors clears the repeated colour.
        const auto isShared = [this](P parameter, P ofSpecularModel) {
            const ResourcePointer& resource = svbrdf_.parameters[parameter];
            return !resource || resource == svbrdf_.parameters[ofSpecularModel];
        };
        // These checks come before any item is made, so a combination that can't be written ends
        // in an exception and not in a partial model.
        if (!info_.hasFresnel)
            throw std::runtime_error("Transmission always requires a Fresnel term");
        if (!isShared(P::TransmissionSpecularColor, P::SpecularColor))
            throw std::runtime_error("The specular color resource of the transmission model must be shared "
                                     "with the specular model");
        if (!isShared(P::TransmissionFresnel, P::SpecularFresnel))
            throw std::runtime_error(
                "The Fresnel resource of the transmission model must be shared with the specular model");

        ItemPointer model = makeItem(RepresentationKind::TransmissionModel, svbrdf_.transmissionVersion());
        setWord(*model, "TransmissionModel", svbrdf_.transmissionModel);
        setWord(*model, "TransmissionVariant", svbrdf_.transmissionVariant);
        setWord(*model, "FresnelVariant", info_.fresnelVariant);
        setResource(*model, P::TransmissionColor, svbrdf_.parameters[P::TransmissionColor]);
        const ResourcePointer& normal = svbrdf_.parameters[P::TransmissionNormal];
        setResource(*model, P::TransmissionNormal,
                    normal ? normal : find(P::DiffuseNormal, P::SpecularNormal));
        // Same colour and same factor as in the specular model, including a division by F0, so
        // that the two can't drift apart.
        setResource(*model, P::TransmissionSpecularColor, specularColor_, svbrdf_.specularColorFactor);
        // Unlike colour and Fresnel, the amount may differ from the specular model's, which only
        // fills in when there is none.
        setResource(*model, P::TransmissionSpecularAmount,
                    find(P::TransmissionSpecularAmount, P::SpecularAmount));
        // With this variant the model is written without a Fresnel resource, even if the SVBRDF
        // has one.
        if (info_.fresnelVariant != FresnelVariant::Schlick1994ColoredNoSeparateF0)
            setResource(*model, P::TransmissionFresnel, svbrdf_.parameters[P::SpecularFresnel]);
        return model;
    }

    const Svbrdf& svbrdf_;
    const brdf::BrdfModelInfo& info_;
    ResourcePointer specularColor_;
};

/// A clear coat's parameter may stand in several places, but only with one value.
ResourcePointer selectSingleResource(std::initializer_list<ResourcePointer> places)
{
    // Places are compared by pointer and nulls are skipped: A, null, A gives A, while A, null, B
    // throws. If all are null, so is the result.
    ResourcePointer selected;
    for (const ResourcePointer& resource : places) {
        if (selected && resource && resource != selected)
            throw std::runtime_error("Representation parameter defined multiple times.");
        if (resource)
            selected = resource;
    }
    return selected;
}

} // namespace

// Normal and IOR are gathered from the base parameters and both coat models, and conflicting
// resources throw. The other inputs come from the coat's own table alone. Null means that there is
// no clear coat.
std::shared_ptr<brdf::CoatingLayer> Svbrdf::makeCoatingLayer() const
{
    if (!hasClearcoat())
        return nullptr;
    const ResourcePointer normal =
        selectSingleResource({parameters[P::ClearCoatNormal], coatParameters[P::SpecularNormal],
                              coatParameters[P::TransmissionNormal]});
    const ResourcePointer ior = selectSingleResource(
        {parameters[P::ClearCoatIor], coatParameters[P::SpecularIor], coatParameters[P::TransmissionIor]});
    auto coat = std::make_shared<brdf::CoatingLayer>();
    coat->setUp(coatingSpec_,
                {.normal = normal,
                 .ior = ior,
                 .specularLobe = coatParameters[P::SpecularLobes],
                 .transmissionColor = coatParameters[P::TransmissionColor],
                 .internalReflection = coatParameters[P::InternalReflectionAmount]},
                colorSpec_);
    return coat;
}

// Height and alpha are passed beside the base item, since BaseLayerBuilder doesn't write them. The
// coat may be null.
brdf::LayeredRepresentation Svbrdf::makeLayeredRepresentation() const
{
    return {.coat = makeCoatingLayer(),
            .baseItem = BaseLayerBuilder(*this, modelInfoForWriting(*this)).build(),
            .height = parameters[P::DisplacementHeight],
            .alpha = parameters[P::TransparencyAlpha]};
}

std::unique_ptr<ZelRepresentationItem> Svbrdf::buildItem() const
{
    ItemPointer item = writeLayeredRepresentation(makeLayeredRepresentation());
    // Asks with the info for writing, so that the version matches the Fresnel variant that the
    // item really names.
    const Version required = requiredItemVersion(modelInfoForWriting(*this));
    // Adapts only downwards: an item at or below the required version is returned as written. If
    // the adaptation yields null, the higher version is kept.
    ItemPointer adapted = item->version > required ? adaptToVersion(*item, required) : nullptr;
    return adapted ? std::move(adapted) : std::move(item);
}

void Svbrdf::rebuildItem()
{
    // Built before the old item is touched, so an exception leaves that one in place. Its
    // processing info also has to be read before it is replaced, as the parameters don't hold it.
    std::shared_ptr<ZelRepresentationItem> rebuilt = buildItem();
    const std::wstring processingInfo =
        item_ ? getStringParameterOr(*item_, "ProcessingInfo") : std::wstring();
    if (!processingInfo.empty())
        rebuilt->parameters["ProcessingInfo"] = processingInfo;
    item_ = std::move(rebuilt);
}

} // namespace zel::decode
