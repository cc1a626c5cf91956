/*
 * Replaces a coat by one that doesn't bend light, and changes the base and its normals to make up
 * for it. convertClearCoat takes the item apart with findCoat, brings the colours to one
 * specification, refits the base, then the normals, and writes the new transmission model into the
 * coat last. The order matters, because the refit still needs the IORs and the colour of the old
 * coat. When a step fails, the coat keeps its old description, though the base may have changed by
 * then.
 */
#include "convert/clear_coat_conversion.h"

#include <functional>

#include "base/logging.h"
#include "base/model_enumerations.h"
#include "convert/base_refit.h"
#include "convert/parameter_limits.h"
#include "convert/refracted_normals.h"
#include "items/conversion_rules.h"
#include "items/layers.h"
#include "items/parameter_resources.h"

namespace zel::convert {

using base::TransmissionModelType;
using base::TransmissionModelVariant;
using items::ZelRepresentationItem;
using Coat = base::ClearCoatCompatibilityProfile;
using P = items::RepresentationParameter;

namespace {

// A single texel with a limited IOR other than 1 is enough. A texture that can't be loaded counts
// as not bending light.
bool bendsLight(const items::Resource& iors)
{
    const items::TexturePointer texture = iors.loadTexture({});
    return texture &&
           std::any_of(texture->data(), texture->dataEnd(), [](float ior) { return limitIor(ior) != 1.0f; });
}

/// Colours that the refit multiplies with one another get the same specification, if they don't have it. For
/// the colour of a coat it mustn't be XYZ: products of its channels are other colours than those of light
/// that passes two filters.
void matchColorSpecs(const CoatedItem& item, bool bakesCoat)
{
    // Stays empty when nothing is going to be multiplied; the test below then holds at once, and
    // no colour is converted.
    std::vector<std::pair<ZelRepresentationItem*, P>> colors;
    if (bakesCoat)
        colors = {{item.coat, P::TransmissionColor}, {item.diffuse, P::DiffuseColor}};
    if (item.transmission && (bakesCoat || item.isEnergyPreserving))
        for (const P parameter : {P::TransmissionColor, P::TransmissionSpecularColor})
            colors.emplace_back(item.transmission, parameter);
    const auto ofSpecular = getChildColorSpec(item.specular, P::SpecularColor);
    const bool isXyz = ofSpecular->isApprox(*color::defaultXyzColorSpec());
    const bool match = std::ranges::all_of(colors, [&](const auto& color) {
        const auto& [part, parameter] = color;
        const items::ZelResourceItem* child = part->getKeyedChild(parameter);
        // A colour that is missing or invalid can't disagree, so it counts as a match. For the
        // coat, XYZ is a mismatch even if the specular colour has it as well.
        return !(child && child->isValid()) ||
               (getChildColorSpec(part, parameter)->isApprox(*ofSpecular) && !(isXyz && part == item.coat));
    });
    if (match)
        return;
    // The specular colour was the measure until here and now joins the others. All of them go to
    // sRGB, also those that did match, so that none is left behind.
    colors.emplace_back(item.specular, P::SpecularColor);
    items::ConvertedResources converted;
    for (const auto& [part, parameter] : colors)
        convertChildResourcesToColorSpec(part, parameter, color::defaultSrgbColorSpec(), converted);
}

/// False, with the reason in the log, when the step throws.
bool tryTo(const char* step, const std::function<void()>& work)
{
    // Catches what derives from std::exception; anything else passes through to the caller.
    try {
        work();
        return true;
    } catch (const std::exception& error) {
        ZEL_LOG(base::engineLogger, Error, step << " failed: " << error.what());
        return false;
    }
}

void writeCoatingTransmissionSpec(ZelRepresentationItem& coat, bool becomesSimple)
{
    setWord<TransmissionModelType>(coat, "TransmissionModel", TransmissionModelType::NonRefractiveDirac);
    setWord(coat, "TransmissionVariant",
            becomesSimple ? TransmissionModelVariant(TransmissionModelVariant::DSPBR2020x)
                          : TransmissionModelVariant());
    // The transmission model of a layer needs only the words above. The version belongs to the
    // filter, and the root is brought up to date after it has changed.
    if (coat.kind != items::RepresentationKind::ClearCoatFilter)
        return;
    coat.version = becomesSimple ? container::Version{1, 7, 1} : container::Version{1, 3, 0};
    getHighestVersion(*getRootRepresentationItem(&coat));
}

} // namespace

bool convertClearCoat(ZelRepresentationItem& item, Coat target, const base::TaskProgress& progress)
{
    if (!isCoatingConvertible(getRepresentationItemInfo(item))) {
        ZEL_LOG(base::engineLogger, Warning, "Clear-coat cannot be converted.");
        return false;
    }
    CoatedItem coated = findCoat(item);
    const bool becomesSimple = target == Coat::SimpleNoRefract;
    // The default variant only takes refraction away, so there is nothing to do for a coat without
    // it. A simple target goes on, because the variant and perhaps the colour still have to
    // change.
    if (!becomesSimple && !coated.isRefractive)
        return true;
    if (!coated.coat)
        return false;
    ZEL_LOG(base::engineLogger, Info,
            "Converting " << getBaseLayerRepresentationClass(&item).orEmptyWideString()
                          << " representation from "
                          << (coated.isRefractive ? "refractive" : "non-refractive") << " coating to "
                          << (becomesSimple ? "DSPBR-2020x-like non-refractive coating"
                                            : "non-refractive coating (default variant)"));

    // False for a filter, whose base is thus refitted only if the IOR bends light.
    const bool bakesCoat = coated.isLayered && becomesSimple;
    if (bakesCoat || bendsLight(*coated.iors)) {
        // The refit writes into both models, so it can't begin without either.
        if (!coated.diffuse || !coated.specular)
            return false;
        matchColorSpecs(coated, bakesCoat);
        if (!tryTo("Under-clear-coat BRDF conversion", [&] { refitBase(coated, becomesSimple, progress); }))
            return false;
        // Directions change only where light is bent, so the normals below another coat are right
        // as they are.
        if (coated.isRefractive &&
            !tryTo("Under-clear-coat normal conversion", [&] { refractNormals(coated, progress); }))
            return false;
    }
    // Their effect is in the base by now and would count twice if they stayed.
    if (bakesCoat)
        for (const P parameter : {P::TransmissionColor, P::InternalReflectionAmount})
            coated.coat->removeKeyedChild(parameter);
    writeCoatingTransmissionSpec(*coated.coat, becomesSimple);
    return true;
}

} // namespace zel::convert
