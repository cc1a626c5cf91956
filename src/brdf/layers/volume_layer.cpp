/*
 * Builds a VolumeLayer from the base item of a layered stack, taking its values from keyed
 * children of the volumetric node. A missing asymmetry or coefficient item throws, while a missing
 * IOR falls back to another value. The coat is optional: where there is one, its IOR is used and
 * has to agree with the volume's own, if that is given too.
 */
#include "brdf/layers/volume_layer.h"

#include <array>
#include <cmath>
#include <stdexcept>

#include "base/text.h"
#include "items/layers.h"
#include "items/parameter_resources.h"

namespace zel::brdf {

using items::RepresentationKind;
using items::ResourcePointer;
using items::UniformColor;
using items::ZelRepresentationItem;
using P = items::RepresentationParameter;

namespace {

CoatResources getVolumeCoatResources(const CoatingLayer& coat)
{
    constexpr auto kNull = MissingCoatTexture::Null;
    CoatResources resources{.normal = coat.getNormalTexture(kNull),
                            .transmissionColor = coat.getTransmissionColorTexture(kNull)};
    // Only GGX coats get lobe textures; for other transmission models both fields keep their
    // defaults.
    if (coat.spec().transmissionModel == base::TransmissionModelType::GGX) {
        resources.coatLobe = coat.getCoatLobeTexture();
        resources.specularLobe = coat.getSpecularLobeTexture(MissingCoatTexture::Default);
    }
    return resources;
}

// Null means either that there is no such child or that the child has no resource.
ResourcePointer findResource(const ZelRepresentationItem& volume, P parameter)
{
    const items::ZelResourceItem* item = volume.getKeyedChild(parameter);
    return item ? item->getResource() : nullptr;
}

double readAsymmetry(const ZelRepresentationItem& volume)
{
    const ResourcePointer resource = findResource(volume, P::PhaseFunctionAsymmetry);
    std::array<float, 1> asymmetry;
    // The array holds no value until sampleAt succeeds, so a failure has to throw before it is
    // read.
    if (!resource || !resource->sampleAt(asymmetry, {}, {}, false))
        throw std::runtime_error("Cannot read g parameter from volume node");
    return asymmetry[0];
}

UniformColor readCoefficient(const ZelRepresentationItem& volume, P parameter)
{
    // findResource can't tell a missing item, which is an error here, from one without a resource,
    // which gets the default spectrum below.
    if (!volume.getKeyedChild(parameter))
        throw std::runtime_error("Resource item is not a color!");
    if (const ResourcePointer resource = findResource(volume, parameter))
        return UniformColor(*resource);
    std::array<float, 35> wavelengths; // 380 to 720 nm
    // The last index, 34, gives 380 + 340 = 720.
    for (size_t i = 0; i < wavelengths.size(); ++i)
        wavelengths[i] = 380.0f + 10.0f * static_cast<float>(i);
    return {color::makeSpectralColorSpec(wavelengths, "spectral"),
            nodes::getDefaultParameterValue(parameter, false)};
}

double findIor(const CoatingLayer* coat, const ZelRepresentationItem& volume)
{
    const ResourcePointer ofVolume = findResource(volume, P::VolumeIor);
    // The coat's IOR goes first, then the mean of the volume's, then 1. Without a coat the
    // comparison below sets the volume's value against itself.
    const double ior = coat ? coat->getIor() : ofVolume ? ofVolume->meanValue() : 1.0;
    if (!std::isfinite(ior))
        throw std::runtime_error("The IOR of a volume must be finite!");
    // What isn't a number is no match either.
    if (ofVolume && !(std::abs(ior - ofVolume->meanValue()) < items::kSameValue))
        throw std::runtime_error("Clear coat IOR and volume IOR must be identical!");
    return ior;
}

} // namespace

VolumeLayer loadVolumeLayer(const LayeredRepresentation& stack)
{
    const auto* volume = items::findSingleItemOfClass(stack.baseItem.get(), RepresentationKind::Volumetric);
    if (!volume)
        throw std::runtime_error("Could not find volumetric node inside of clear coat filter node!");
    VolumeLayer layer{
        .ior = findIor(stack.coat.get(), *volume),
        .absorption = readCoefficient(*volume, P::Absorption),
        .scattering = readCoefficient(*volume, P::Scattering),
        .phaseFunctionAsymmetry = readAsymmetry(*volume),
        .phaseFunction = base::wideToLatin1(getStringParameterOr(*volume, "PhaseFunction")),
    };
    if (stack.coat) {
        layer.coatingSpec = stack.coat->spec();
        layer.coat = getVolumeCoatResources(*stack.coat);
    }
    return layer;
}

} // namespace zel::brdf
