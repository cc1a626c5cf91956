/*
 * Turns look-up and operator nodes into resources, and tells whether a given resource would come
 * back with the same properties. ResourceReader resolves the locations once; read then settles
 * channel and colour spec, adds a plane per source, applies the class rules of checkVariation and
 * completes the placement, in an order where later steps use what earlier ones set. wouldRead goes
 * a similar way with planes handed in, then brings both sides to a common form and compares them.
 * Operators are folded recursively by readOperator, with one StoredPlanes and one budget for the
 * whole tree.
 */
#include "items/resource_reading.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "base/logging.h"
#include "color/color_spec_nodes.h"
#include "container/resource_locations.h"
#include "nodes/lookup_writing.h"
#include "nodes/representation_class.h"
#include "nodes/representation_nodes.h"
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

bool isStoredAsTexture(const Resource& resource)
{
    // One plane with several levels or more than one texel is enough, and isTexture alone keeps a
    // 1 by 1 image a texture.
    return resource.isTexture || std::ranges::any_of(resource.planes, [](const Resource::Plane& plane) {
               return plane.levels->size() != 1 || plane.levels->front().numPixels() != 1;
           });
}

namespace {

/// Sizes are stored with single precision.
bool haveSameProperties(const Resource& a, const Resource& b)
{
    const color::ColorSpec *inA = a.colorSpec().get(), *inB = b.colorSpec().get();
    // Planes and storage kind are left out, since wouldRead deals with those itself. Colour specs
    // count just for the Color channel, where they must be both null, the same object or equal.
    return a.channel == b.channel && a.isTexture == b.isTexture &&
           static_cast<float>(a.widthMM) == static_cast<float>(b.widthMM) &&
           static_cast<float>(a.heightMM) == static_cast<float>(b.heightMM) &&
           a.dimensionNames == b.dimensionNames && a.textureOrigin == b.textureOrigin &&
           (a.channel != TextureChannel::Color || inA == inB || (inA && inB && inA->equals(*inB)));
}

/// Reads the data behind one look-up into a resource.
class ResourceReader
{
public:
    ResourceReader(const ZelResourceLookupOperatorNode& lookup, StoredPlanes& planes)
        : lookup_(lookup), parameter_(nodes::getResourceParameterId(lookup)), planes_(planes),
          resource_(std::make_shared<Resource>())
    {
        // Locations that resolve to nothing are skipped, so sources_ can be shorter than the
        // stored list. If it is empty, read fails for want of planes and wouldRead by its own
        // check.
        for (const std::string& location : container::readResourceLocations(lookup))
            if (const ZelResourceNode* source = container::resolveResourceLocation(lookup, location))
                sources_.push_back(source);
    }

    /// False when the data can't be read or may not be what they are.
    bool read()
    {
        resource_->channel = readChannel();
        if (areSourcesHalf())
            resource_->storageKind = Resource::StorageKind::Half;
        if (resource_->channel == TextureChannel::Color)
            resource_->setColorSpec(readColorSpec());
        if (const auto& spec = resource_->colorSpec();
            spec && spec->getNumChannels() > color::SpectralColorSpec::kMaxWavelengths)
            return false;
        if (!std::ranges::all_of(sources_, [this](auto* node) { return addPlane(*node); }))
            return false;
        if (!checkVariation(*resource_))
            return false;
        readPlacement();
        completePlacement(*resource_);
        checkColorSpec();
        return !resource_->planes.empty();
    }

    /// Whether `given` would be read, apart from its planes, which the sources have.
    bool wouldRead(const Resource& given)
    {
        resource_->planes = given.planes;
        resource_->channel = readChannel();
        if (resource_->channel == TextureChannel::Color)
            resource_->setColorSpec(readColorSpec());
        for (const ZelResourceNode* source : sources_)
            readSize(*source);
        // An empty list must end here, because normalizePlacement takes the rank from
        // sources_.front().
        if (sources_.empty() || !checkVariation(*resource_))
            return false;
        readPlacement();
        normalizePlacement(*resource_);
        checkColorSpec();

        // Of textures, those with a single level can be.
        if (given.storageKind == Resource::StorageKind::Half && isStoredAsTexture(given) &&
            given.getNumLevels() == 1 && !areSourcesHalf())
            return false;
        // The copy gets the same treatment as resource_, so that differences without a meaning
        // vanish and `given` stays as it is.
        Resource expected(given);
        expected.isTexture = isStoredAsTexture(given);
        // What the representation says of its colours holds for those of which nothing else is known.
        if (!given.colorSpec() &&
            std::ranges::none_of(sources_, [](auto* node) { return nodes::getColorSpecNode(*node); }))
            expected.setColorSpec(resource_->colorSpec());
        if (const auto channel = nodes::textureChannelOfParameter(parameter_); !channel.empty())
            expected.channel = channel;
        // The same rules run on both sides: a single-texel TabulatedBrdf without a size becomes a
        // 10 by 10 mm texture here, as it would in resource_.
        checkVariation(expected);
        normalizePlacement(expected);
        return haveSameProperties(*resource_, expected);
    }

    /// Some parameters are textures whatever their size, and some classes allow no textures for others.
    bool checkVariation(Resource& resource) const
    {
        if (parameter_ == P::None)
            return true;
        if (!resource.isTexture && (parameter_ == P::TabulatedBrdf || parameter_ == P::FlakesBtf)) {
            constexpr double kDefaultSizeMM = 10.0;
            resource.isTexture = true;
            // One zero side is enough: 25 by 0 mm also becomes 10 by 10.
            if (resource.widthMM * resource.heightMM == 0)
                resource.widthMM = resource.heightMM = kDefaultSizeMM;
            return true;
        }
        const auto* representation = lookup_.findAncestor<container::ZelRepresentationNode>();
        if (!resource.isTexture || !representation)
            return true;
        const RepresentationClass type = nodes::getRepresentationClass(*representation, true);
        const bool isAlwaysUniform =
            type == RepresentationClass::Volumetric ||
            (type == RepresentationClass::EnergyPreservingSvbrdf && parameter_ == P::SpecularFresnel) ||
            (type == RepresentationClass::Svbsdf && parameter_ == P::InternalReflectionAmount) ||
            (type == RepresentationClass::CarPaint2 && parameter_ == P::ClearCoatIor);
        if (!isAlwaysUniform)
            return true;
        // A single texel is turned into a plain value and accepted. An image of 2 by 1 texels
        // gives 2 and is refused, with isTexture already cleared by then. The product is formed in
        // 64 bits because 65536 by 65536 would wrap to 0 in 32.
        resource.isTexture = false;
        const PixelSize size = resource.getPixelSize();
        return uint64_t{size.width} * size.height <= 1;
    }

    ReadResource result() const { return {resource_, isDefault_}; }

private:
    bool areSourcesHalf() const
    {
        // Without the first test an empty list would count as half, since all_of holds for no
        // elements.
        return !sources_.empty() &&
               std::ranges::all_of(sources_, [](auto* node) { return nodes::isHalfPrecision(*node); });
    }

    TextureChannel readChannel() const
    {
        // The parameter decides if it implies a channel, then the first source that names one, and
        // last the "Type" in the look-up's metadata.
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
        // A node that holds data but can't be read fails the look-up. Only one without data may be
        // replaced by the default, and then its size is not read either.
        if (!plane)
            return isWithoutData(source) && setDefault();
        resource_->planes.push_back(std::move(*plane));
        if (!StoredPlanes::mayMerge(resource_->planes, source))
            return false;
        readSize(source);
        return true;
    }

    void readSize(const ZelResourceNode& source)
    {
        // Gathers over the sources: one texture among them makes the whole resource a texture, and
        // the largest width and height win, so 20 and 50 mm give 50. NaN and infinite sizes are
        // passed over.
        resource_->isTexture = resource_->isTexture || nodes::isTexture(source);
        const auto enlarge = [](double& size, double found) {
            if (std::isfinite(found))
                size = std::max(size, found);
        };
        enlarge(resource_->widthMM, nodes::getWidthMM(source));
        enlarge(resource_->heightMM, nodes::getHeightMM(source));
    }

    static bool isWithoutData(const ZelResourceNode& source)
    {
        // Data nodes tell by the rank of "Data", trichromatic colours by the number of "Values".
        // Other node types don't count as being without data, so addPlane fails when they can't be
        // read.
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
        // Of three operands, 0 and 1 are coats and 2 is the base. A single operand is the base
        // itself, so it is no coat.
        const auto* base = layers->getElement(numLayers - 1);
        return layers->isSelfOrAncestorOf(&lookup_) && !(base && base->isSelfOrAncestorOf(&lookup_));
    }

    /// Where the texture lies on the surface and which way up.
    void readPlacement()
    {
        if (!resource_->isTexture)
            return;
        // The first source with a layout settles the axes, and the look-up's metadata serve only
        // when none has one. The origin comes from the first source alone.
        std::vector<std::wstring>& names = resource_->dimensionNames;
        for (const ZelResourceNode* source : sources_)
            if (names.empty())
                names = nodes::readLayout(*source);
        container::GroupValues::StringList stored;
        const auto* metaData = nodes::findMetaData(lookup_);
        if (names.empty() && metaData && metaData->readStringListDatasetEx("Dimensions", stored))
            names = base::decodeStringList(stored.strings, stored.isUtf8);
        if (!sources_.empty())
            resource_->textureOrigin = nodes::getTextureOrigin(*sources_.front());
    }

    /// Makes placements comparable that mean the same: the order of the axes doesn't matter to the texels,
    /// and the names of other axes than the data have are none.
    void normalizePlacement(Resource& resource) const
    {
        // Such sizes become 0, which completePlacement takes as having no size.
        for (double* size : {&resource.widthMM, &resource.heightMM})
            if (!std::isfinite(*size) || *size < 0)
                *size = 0;
        std::vector<std::wstring>& names = resource.dimensionNames;
        const size_t rank = nodes::getDataNumDims(*sources_.front());
        // Impossible names are cleared first so that completePlacement can put in the parameter's
        // layout. That one may not fit the rank either, hence the second test before
        // deriveAxisOrder gets the names.
        if (!nodes::isPossibleLayout(names, rank))
            names.clear();
        completePlacement(resource);
        if (!nodes::isPossibleLayout(names, rank))
            return;
        std::vector<std::wstring> arranged;
        for (const uint64_t axis : nodes::deriveAxisOrder(names, rank))
            arranged.push_back(names[axis]);
        names = std::move(arranged);
    }

    void completePlacement(Resource& resource) const
    {
        std::vector<std::wstring>& names = resource.dimensionNames;
        if (!resource.isTexture) {
            resource.widthMM = resource.heightMM = 0;
            resource.textureOrigin = {};
            names.clear();
            return;
        }
        // Size and axes must go together. With 50 by 50 mm but no axis "U", or with "U" and "V"
        // but 0 mm, the parameter's layout replaces the names, as it does when there are none. The
        // product is 0 when either side is, so 50 by 0 mm counts as no size.
        const bool hasSize = resource.widthMM * resource.heightMM != 0;
        const bool hasAxes = std::ranges::count(names, L"U") > 0 && std::ranges::count(names, L"V") > 0;
        if (names.empty() || hasAxes != hasSize)
            names = nodes::getParameterChannelLayout(parameter_);
        if (!hasSize)
            resource.textureOrigin = {};
        else if (resource.textureOrigin.empty())
            resource.textureOrigin = TextureOrigin::TopLeft;
    }

    void checkColorSpec()
    {
        const color::ColorSpecPointer& spec = resource_->colorSpec();
        // Only three-channel data get another spec: one of 31 channels gives way to sRGB on 3
        // channels, while on 4 channels it stays.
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
    // The counter is shared by reference through the whole recursion, so it bounds the depth as
    // well as the number of visits. An operand reached twice counts twice.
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
    // Folds from the left, so three operands give (a op b) op c, each step changing result in
    // place. If the first operand is null, the loop is skipped and null returned.
    for (size_t i = 1; i < numOperands && result; ++i) {
        const ResourcePointer operand = readOperator(nodes::getOperand(*source, i), planes, numLeft);
        // The size is checked before combine, on an extent made from both operands.
        if (!operand || !planes.mayCombine(cover(result->getLevelExtent(0), operand->getLevelExtent(0))) ||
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

bool wouldReadResource(const ZelResourceLookupOperatorNode& lookup, const Resource& resource)
{
    StoredPlanes planes;
    return ResourceReader(lookup, planes).wouldRead(resource);
}

bool isAllowedFor(const ZelResourceLookupOperatorNode& lookup, const Resource& resource)
{
    StoredPlanes planes;
    // checkVariation may change isTexture and the sizes, so it gets a copy, and just its verdict
    // is used.
    Resource stored(resource);
    stored.isTexture = isStoredAsTexture(resource);
    return ResourceReader(lookup, planes).checkVariation(stored);
}

ResourcePointer makeResourceFromOperatorNode(const ZelResourceOperatorNode& source)
{
    StoredPlanes planes;
    // The root counts too: with 1000, the 1001st visit fails.
    int numLeft = 1000; // files have some dozens
    if (ResourcePointer resource = readOperator(&source, planes, numLeft))
        return resource;
    throw std::runtime_error("Invalid resource from resource operator node");
}

} // namespace zel::items
