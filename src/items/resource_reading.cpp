#include "items/resource_reading.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "base/logging.h"
#include "color/color_spec_nodes.h"
#include "container/resource_locations.h"
#include "nodes/representation_class.h"
#include "nodes/representation_nodes.h"
#include "nodes/resource_locations.h"
#include "nodes/resource_nodes.h"
#include "nodes/resource_operators.h"
#include "nodes/texture_layout.h"
#include "nodes/texture_reading.h"

namespace zel::items {

using base::TextureChannel;
using base::TextureOrigin;
using container::ZelResourceLookupOperatorNode;
using container::ZelResourceNode;
using container::ZelResourceOperatorNode;
using nodes::RepresentationClass;
using P = nodes::RepresentationParameter;

namespace {

/// Reads the data behind one look-up into a resource.
class ResourceReader
{
public:
    ResourceReader(const ZelResourceLookupOperatorNode& lookup, StoredPlanes& planes)
        : lookup_(lookup), parameter_(nodes::getResourceParameterId(lookup)), planes_(planes),
          resource_(std::make_shared<Resource>())
    {
        for (const std::string& location : container::readResourceLocations(lookup))
            if (const ZelResourceNode* source = container::resolveResourceLocation(lookup, location))
                sources_.push_back(source);
    }

    /// False when the data can't be read or may not be what they are.
    bool read()
    {
        resource_->channel = readChannel();
        if (!sources_.empty() &&
            std::ranges::all_of(sources_, [](auto* node) { return nodes::isHalfPrecision(*node); }))
            resource_->storageKind = Resource::StorageKind::Half;
        if (resource_->channel == TextureChannel::Color)
            resource_->setColorSpec(readColorSpec());
        if (const auto& spec = resource_->colorSpec();
            spec && spec->getNumChannels() > color::SpectralColorSpec::kMaxWavelengths)
            return false;
        if (!std::ranges::all_of(sources_, [this](auto* node) { return addPlane(*node); }))
            return false;
        if (parameter_ != P::None && !checkVariation())
            return false;
        readPlacement();
        checkColorSpec();
        return !resource_->planes.empty();
    }

    ReadResource result() const { return {resource_, isDefault_}; }

private:
    TextureChannel readChannel() const
    {
        TextureChannel channel = nodes::textureChannelOfParameter(parameter_);
        for (const ZelResourceNode* source : sources_)
            if (channel.empty())
                channel = nodes::readImageNodeType(*source);
        std::wstring word;
        const auto* metaData = nodes::findMetaData(lookup_);
        if (channel.empty() && metaData && metaData->readWideStringDataset("Type", word))
            channel = TextureChannel(word);
        return channel;
    }

    color::ColorSpecPointer readColorSpec() const
    {
        if (auto spec = color::readColorSpec(nodes::findResourceColorSpecNode(lookup_)))
            return spec;
        for (const ZelResourceNode* source : sources_)
            if (const auto wavelengths = nodes::getWavelengths(*source); !wavelengths.empty())
                return color::makeSpectralColorSpec(wavelengths, "spectral");
        return nullptr;
    }

    bool addPlane(const ZelResourceNode& source)
    {
        auto plane = planes_.read(source);
        if (!plane)
            return isWithoutData(source) && setDefault();
        resource_->planes.push_back(std::move(*plane));
        if (!StoredPlanes::mayMerge(resource_->planes, source))
            return false;
        resource_->isTexture = resource_->isTexture || nodes::isTexture(source);
        const auto enlarge = [](double& size, double found) {
            if (std::isfinite(found))
                size = std::max(size, found);
        };
        enlarge(resource_->widthMM, nodes::getWidthMM(source));
        enlarge(resource_->heightMM, nodes::getHeightMM(source));
        return true;
    }

    static bool isWithoutData(const ZelResourceNode& source)
    {
        if (dynamic_cast<const container::ZelDataNode*>(&source))
            return source.getDatasetRank("Data") == 0;
        return dynamic_cast<const container::ZelTrichromaticColorNode*>(&source) &&
               source.getDatasetNumElements("Values") == 0;
    }

    bool setDefault()
    {
        const uint64_t numChannels = nodes::parameterChannelCount(parameter_);
        if (numChannels == 0)
            return false;
        base::Texture<float> texel;
        nodes::makeDefaultParameterTexture(parameter_, isInCoat(), texel, {1, 1, 1, numChannels});
        resource_->setConstantValues({texel.data(), numChannels});
        isDefault_ = true;
        return true;
    }

    /// Whether the parameter belongs to a coat over the base layer, which is the last operand.
    bool isInCoat() const
    {
        const auto* layering = lookup_.findAncestor<container::ZelLayeringOperatorNode>();
        const auto* layers = layering ? nodes::getOperandsEnumeration(*layering) : nullptr;
        const size_t numLayers = layers ? layers->getNumChildren() : 0;
        if (numLayers == 0)
            return false;
        const auto* base = layers->getElement(numLayers - 1);
        return layers->isSelfOrAncestorOf(&lookup_) && !(base && base->isSelfOrAncestorOf(&lookup_));
    }

    /// Some parameters are textures whatever their size, and some classes allow no textures for others.
    bool checkVariation()
    {
        if (!resource_->isTexture && (parameter_ == P::TabulatedBrdf || parameter_ == P::FlakesBtf)) {
            constexpr double kDefaultSizeMM = 10.0;
            resource_->isTexture = true;
            if (resource_->widthMM * resource_->heightMM == 0)
                resource_->widthMM = resource_->heightMM = kDefaultSizeMM;
            return true;
        }
        const auto* representation = lookup_.findAncestor<container::ZelRepresentationNode>();
        if (!resource_->isTexture || !representation)
            return true;
        const RepresentationClass type = nodes::getRepresentationClass(*representation, true);
        const bool isAlwaysUniform =
            type == RepresentationClass::Volumetric ||
            (type == RepresentationClass::EnergyPreservingSvbrdf && parameter_ == P::SpecularFresnel) ||
            (type == RepresentationClass::Svbsdf && parameter_ == P::InternalReflectionAmount) ||
            (type == RepresentationClass::CarPaint2 && parameter_ == P::ClearCoatIor);
        if (!isAlwaysUniform)
            return true;
        resource_->isTexture = false;
        const PixelSize size = resource_->getPixelSize();
        return uint64_t{size.width} * size.height <= 1;
    }

    /// Where the texture lies on the surface and which way up.
    void readPlacement()
    {
        if (!resource_->isTexture) {
            resource_->widthMM = resource_->heightMM = 0;
            return;
        }
        const bool hasSize = resource_->widthMM * resource_->heightMM != 0;
        std::vector<std::wstring>& names = resource_->dimensionNames;
        for (const ZelResourceNode* source : sources_)
            if (names.empty())
                names = nodes::readLayout(*source);
        container::GroupValues::StringList stored;
        const auto* metaData = nodes::findMetaData(lookup_);
        if (names.empty() && metaData && metaData->readStringListDatasetEx("Dimensions", stored))
            names = base::decodeStringList(stored.strings, stored.isUtf8);
        const bool hasAxes = std::ranges::count(names, L"U") > 0 && std::ranges::count(names, L"V") > 0;
        if (names.empty() || hasAxes != hasSize)
            names = nodes::getParameterChannelLayout(parameter_);
        if (!hasSize)
            return;
        const TextureOrigin origin =
            sources_.empty() ? TextureOrigin() : nodes::getTextureOrigin(*sources_.front());
        resource_->textureOrigin = origin.empty() ? TextureOrigin::TopLeft : origin;
    }

    void checkColorSpec()
    {
        const color::ColorSpecPointer& spec = resource_->colorSpec();
        if (!spec || resource_->getNumChannels() != 3 || spec->getNumChannels() == 3)
            return;
        ZEL_LOG(base::zelLogger, Warning,
                "Resource (3 channels) has a non-matching color spec ("
                    << spec->getNumChannels() << " channels), assuming sRGB,E instead");
        resource_->setColorSpec(color::defaultSrgbColorSpec());
    }

    const ZelResourceLookupOperatorNode& lookup_;
    const P parameter_;
    StoredPlanes& planes_;
    std::vector<const ZelResourceNode*> sources_;
    ResourcePointer resource_;
    bool isDefault_ = false;
};

/// Null when an operand can't be read or combined, or when there are more than `numLeft` operators: links can
/// make a few operands of a damaged file the operands of each other.
ResourcePointer readOperator(const ZelResourceOperatorNode* source, StoredPlanes& planes, int& numLeft)
{
    if (--numLeft < 0)
        return nullptr;
    if (const auto* lookup = dynamic_cast<const ZelResourceLookupOperatorNode*>(source)) {
        ResourceReader reader(*lookup, planes);
        return reader.read() ? reader.result().resource : nullptr;
    }
    if (!dynamic_cast<const container::ZelArithmeticResourceOperatorNode*>(source))
        return nullptr;
    const size_t numOperands = nodes::getNumOperands(*source);
    ResourcePointer result =
        numOperands > 0 ? readOperator(nodes::getOperand(*source, 0), planes, numLeft) : nullptr;
    for (size_t i = 1; i < numOperands && result; ++i) {
        const ResourcePointer operand = readOperator(nodes::getOperand(*source, i), planes, numLeft);
        if (!operand || !planes.mayCombine(result->getLevelExtent(0)) ||
            !result->combine(*operand, nodes::getOperation(*source)))
            return nullptr;
    }
    return result;
}

} // namespace

ReadResource readResource(const ZelResourceLookupOperatorNode& lookup, StoredPlanes& planes)
{
    ResourceReader reader(lookup, planes);
    if (!reader.read())
        throw std::runtime_error("Initialization of resource \"" +
                                 nodes::makeResourceNodeName(nodes::getResourceParameterId(lookup)) +
                                 "\" failed.");
    return reader.result();
}

ResourcePointer makeResourceFromOperatorNode(const ZelResourceOperatorNode& source)
{
    StoredPlanes planes;
    int numLeft = 1000; // files have some dozens
    if (ResourcePointer resource = readOperator(&source, planes, numLeft))
        return resource;
    throw std::runtime_error("Invalid resource from resource operator node");
}

} // namespace zel::items
