/*
 * Evaluates SVBRDFs by passing each request on to functions that work on one sampled surface, and
 * builds that surface from a node or an item. Both ways of loading end in loadSvbrdf, which fills,
 * checks and prepares the material before it stores the surface. Evaluation and the queries about
 * the material read this surface, so they need a successful load first. SvbrdfCPU turns exceptions
 * from loading into a log record and false.
 */
#include "decode/cpu/svbrdf_cpu.h"

#include <stdexcept>

#include "base/logging.h"
#include "container/format_version.h"
#include "nodes/representation_class.h"

namespace zel::decode {

using nodes::RepresentationClass;
using P = RepresentationParameter;

// Requires that loadSvbrdf has succeeded, as surface_ is null before. The same holds for the other
// evaluations and for the queries that read the material.
void SvbrdfCPUBase::eval(const TexelPosition& position, const Vector3& light, const Vector3& view,
                         float* color, float* alpha) const
{
    evalSvbrdf(*surface_, position, light, view, color, alpha);
}

void SvbrdfCPUBase::evalDiracTransmission(const TexelPosition& position, const Vector3& light,
                                          float* color) const
{
    evalSvbrdfDiracTransmission(*surface_, position, light, color);
}

void SvbrdfCPUBase::evalDiracReflection(const TexelPosition& position, const Vector3& light, float* color,
                                        Vector3& mirrored) const
{
    evalSvbrdfDiracReflection(*surface_, position, light, color, mirrored);
}

void SvbrdfCPUBase::prefetchTexelForEval(const TexelPosition& position, float* texel) const
{
    prefetchSvbrdfTexel(*surface_, position, texel);
}

// Asks whether the parameter is there, not what it holds: an alpha map that is 1 everywhere still
// counts. The preview decides by this whether to blend.
bool SvbrdfCPUBase::hasAlphaTransparency() const
{
    return svbrdf().parameters[P::TransparencyAlpha] != nullptr;
}

bool SvbrdfCPUBase::hasDiracTransmission() const
{
    return svbrdf().parameters[P::TransmissionColor] != nullptr;
}

bool SvbrdfCPUBase::hasCoatingWithDiracReflection() const
{
    return surface_->hasMirrorCoat;
}

// Shared by canDecode and createFromItem, so that nodes and items are held to the same classes.
static bool isSvbrdf(RepresentationClass representationClass)
{
    return representationClass == RepresentationClass::Svbrdf ||
           representationClass == RepresentationClass::EnergyPreservingSvbrdf;
}

bool SvbrdfCPUBase::canDecode(const container::ZelRepresentationNode& representation) const
{
    return isSvbrdf(nodes::getRepresentationClass(representation, true));
}

items::TexturePointer
SvbrdfCPUBase::getParameterTexture(P parameter, base::TextureOrigin origin,
                                   const std::optional<base::ImageExtents>& extents) const
{
    // A resource that yields no texture is treated like a missing one: both fall through to the
    // default below.
    if (const ResourcePointer& resource = svbrdf().parameters[parameter])
        if (auto texture = resource->loadTexture({.origin = origin, .extents = extents}))
            return texture;
    auto texture = std::make_shared<base::Texture<float>>();
    // Without requested extents the default is a single texel with as many channels as the
    // parameter has.
    nodes::makeDefaultParameterTexture(
        parameter, false, *texture,
        extents.value_or(base::ImageExtents{1, 1, 1, svbrdf().getParameterChannelCount(parameter)}));
    return texture;
}

// The new material stays local until the end. If `load` throws, the model is refused or setup
// fails, surface_ keeps what it held before.
bool SvbrdfCPUBase::loadSvbrdf(const std::function<void(Svbrdf&)>& load, base::TextureOrigin origin)
{
    auto svbrdf = std::make_shared<Svbrdf>();
    load(*svbrdf);
    // The refusal is null for a model that can be evaluated. Otherwise its text becomes the
    // exception's message, before any work goes into preparation.
    if (const char* refusal = svbrdf->model()->form().refusal)
        throw std::runtime_error(refusal);
    // Has to happen while the material can still be changed, since the surface holds it as const.
    svbrdf->prepareForEvaluation();
    if (!setup(svbrdf->getPixelSize(), svbrdf->getSizeMM(), svbrdf->colorSpec(), origin))
        return false;
    // Moves the material away, so setup must have read its sizes and colours by now.
    surface_ = std::make_shared<const SampledSvbrdf>(std::move(svbrdf), origin);
    texelPrefetchSize_ = getSvbrdfTexelPrefetchSize(*surface_);
    return true;
}

// Only exceptions derived from std::exception are caught; others reach the caller.
bool SvbrdfCPU::tryToLoadSvbrdf(const std::function<void(Svbrdf&)>& load, base::TextureOrigin origin)
{
    try {
        return loadSvbrdf(load, origin);
    } catch (const std::exception& failure) {
        ZEL_LOG(base::decodeLogger, Error, failure.what());
        return false;
    }
}

bool SvbrdfCPU::loadFromNode(container::ZelRepresentationNode& representation,
                             const color::ColorSpecPointer& target, base::TextureOrigin origin,
                             base::ProgressListener* listener)
{
    ZEL_LOG(base::decodeLogger, Info,
            "Loading data for Zel representation " << describeForLog(representation));
    if (!canDecode(representation)) {
        ZEL_LOG(base::decodeLogger, Error, "Unsupported representation class!");
        return false;
    }
    ZEL_LOG(base::decodeLogger, Info,
            "Creating CPU decoder for Zel representation " << describeForLog(representation));
    // The lambda may capture by reference because it is called before tryToLoadSvbrdf returns.
    return tryToLoadSvbrdf([&](Svbrdf& svbrdf) { svbrdf.loadFromNode(representation, target, listener); },
                           origin);
}

bool SvbrdfCPU::createFromItem(items::ZelRepresentationItem* item, const color::ColorSpecPointer& target,
                               base::TextureOrigin origin, base::ProgressListener* listener)
{
    // A null item gives false without a log record, unlike an unsupported one.
    if (!item)
        return false;
    if (!item->isVersionSupported() || !isSvbrdf(item->representationClass)) {
        logUnsupportedRepresentation(item->representationClass, item->version);
        return false;
    }
    ZEL_LOG(base::decodeLogger, Info,
            "Creating CPU decoder for Zel representation: " << item->representationClass.orEmptyWideString()
                                                            << " (" << item->description << ")");
    return tryToLoadSvbrdf([&](Svbrdf& svbrdf) { svbrdf.loadFromItem(*item, target, listener); }, origin);
}

} // namespace zel::decode
