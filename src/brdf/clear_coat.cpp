/*
 * Computes what a clear coat mirrors off its top and what share of light crosses it to the base
 * and back. The two create functions turn a coat's words into models without data members, so
 * normal, refractive index and directions arrive with each call. An index for which isIndexMatched
 * holds acts as no coat: nothing is mirrored and all light passes. Refracting transmission models
 * overwrite the directions they are given, so a caller must evaluate the reflection first or keep
 * copies of the outer ones.
 */
#include "brdf/clear_coat.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "brdf/fresnel.h"
#include "brdf/ggx_lobe.h"

namespace zel::brdf {

using base::FresnelVariant;
using base::SpecularModelType;
using base::SpecularModelVariant;
using base::TransmissionModelType;
using base::TransmissionModelVariant;

namespace {

/// Mirror-like. Its reflection is a single direction, which decoders evaluate on their own.
class SmoothClearCoat final : public ClearCoatReflectionModel
{
public:
    bool isRough() const override { return false; }
    float evaluate(const Vector3&, float, float, const Vector3&, const Vector3&) const override
    {
        return 0.0f;
    }
};

class RoughClearCoatReflectionZel18 final : public ClearCoatReflectionModel
{
public:
    SpecularModelType getModelType() const override { return SpecularModelType::GGX; }
    SpecularModelVariant getModelVariant() const override { return SpecularModelVariant::Ross2005; }
    bool isRough() const override { return true; }

    float evaluate(const Vector3& normal, float ior, float alpha, const Vector3& light,
                   const Vector3& view) const override
    {
        const DirectionPair pair = makeDirectionPair(normal, 0.0f, light, view, false);
        // The negated comparisons also turn away cosines that are NaN. The index check leaves
        // values from 0.1 to 10 without 1, so the divisor 1 + ior below can't be zero.
        if (isIndexMatched(ior) || !(pair.cosLight > 0.0f) || !(pair.cosView > 0.0f))
            return 0.0f;
        // Reflectance at normal incidence: an index of 1.5 gives -0.5 / 2.5 = -0.2, squared 0.04.
        const float amplitude = (1.0f - ior) / (1.0f + ior);
        const float f0 = amplitude * amplitude;
        const float fresnel = std::clamp(f0 + (1.0f - f0) * schlickWeight(pair.cosViewHalf), 0.0f, 1.0f);
        return lightOrNone(fresnel *
                           IsotropicGgxLobe<GeometrySmithGGXHeightCorrelated>::evaluate(pair, &alpha));
    }
};

/// Light bends towards the normal inside the coat.
class RefractiveCCTModel : public ClearCoatTransmissionModel
{
public:
    TransmissionModelType getModelType() const override { return TransmissionModelType::RefractiveDirac; }
    TransmissionModelVariant getModelVariant() const override
    {
        return TransmissionModelVariant::NoSolidAngleCompression;
    }
    float evaluate(const Vector3& normal, float ior, Vector3& light, Vector3& view) const override
    {
        if (isIndexMatched(ior))
            return 1.0f;
        const Entry in = enter(normal, ior, light);
        // Must come before the cosines are read, which a failed entry leaves unset. The view then
        // keeps its outer direction.
        if (!(in.transmitted > 0.0f))
            return 0.0f;
        // The way out is computed as an entry along the view, as a surface transmits the same
        // share both ways along a refracted path. If this entry fails, the light has already been
        // replaced.
        const float transmitted = in.transmitted * enter(normal, ior, view).transmitted;
        // Reflectances here include the cosine of the light they are given, which is the refracted
        // one below the coat. The ratio puts the outer cosine in its place: light at 60 degrees
        // and an index of 1.5 give 0.5 / 0.816 = 0.61.
        return transmitted > 0.0f ? transmitted * in.cosOutside / in.cosInside : 0.0f;
    }

private:
    struct Entry
    {
        float transmitted = 0.0f; ///< 0: the other two aren't set
        float cosOutside, cosInside;
    };
    /// Replaces the direction by the refracted one.
    static Entry enter(const Vector3& normal, float ior, Vector3& direction)
    {
        const Refraction refraction = refractDirection(-normal, direction, 1.0f, ior);
        // The normal is passed negated, so a direction above the surface has a negative
        // cosIncident; the sign is turned back here.
        const float cosine = -refraction.cosIncident;
        // Total reflection needs an index below 1: at 0.5 it starts 30 degrees from the normal.
        // Such a direction, or one at or below the horizon, stays as it was and transmits nothing.
        if (refraction.isTotalReflection || !(cosine > 0.0f))
            return {};
        direction = refraction.direction;
        const float reflected = dielectricReflectance(cosine, refraction.cosRefracted, 1.0f, ior);
        return {1.0f - std::clamp(reflected, 0.0f, 1.0f), cosine, refraction.cosRefracted};
    }
};

/// Counts that the light from a whole hemisphere enters through a narrower cone.
class RefractiveCCTModelZel18 final : public RefractiveCCTModel
{
public:
    TransmissionModelVariant getModelVariant() const override { return {}; }
    float evaluate(const Vector3& normal, float ior, Vector3& light, Vector3& view) const override
    {
        const float transmitted = RefractiveCCTModel::evaluate(normal, ior, light, view);
        // Refraction squeezes solid angles by the squared index, so 1.5 leaves 1 / 2.25 = 0.44 of
        // the transmitted value. A matched index returns undivided, which also keeps a stored 0
        // out of the divisor.
        return isIndexMatched(ior) ? transmitted : transmitted / (ior * ior);
    }
};

class NonRefractiveCCTModel final : public ClearCoatTransmissionModel
{
public:
    TransmissionModelType getModelType() const override { return TransmissionModelType::NonRefractiveDirac; }
    float evaluate(const Vector3& normal, float ior, Vector3& light, Vector3& view) const override
    {
        return evaluateDirection(normal, ior, light) * evaluateDirection(normal, ior, view);
    }
};

/// Reflects like glass, whatever its refractive index.
class SimpleNonRefractiveCCTModel final : public ClearCoatTransmissionModel
{
public:
    TransmissionModelType getModelType() const override { return TransmissionModelType::NonRefractiveDirac; }
    TransmissionModelVariant getModelVariant() const override { return TransmissionModelVariant::DSPBR2020x; }
    bool hasTransmissionColor() const override { return false; }
    float evaluateDirection(const Vector3& normal, float ior, const Vector3& direction) const override
    {
        return isIndexMatched(ior) ? 1.0f : 1.0f - reflectance(normal, direction);
    }
    float evaluate(const Vector3& normal, float ior, Vector3& light, Vector3& view) const override
    {
        // Only the stronger of the two reflections counts: with light and view along the normal, 1
        // - 0.04 = 0.96 passes, where a product of both crossings would leave 0.92. The index
        // merely switches the coat on or off.
        return isIndexMatched(ior) ? 1.0f
                                   : 1.0f - std::max(reflectance(normal, view), reflectance(normal, light));
    }

private:
    static float reflectance(const Vector3& normal, const Vector3& direction)
    {
        // std::max returns its first argument when the comparison fails, so the 0 must stand
        // first.
        const float cosine = std::max(0.0f, dotVector3(normal, direction)); // NaN counts as 0
        return std::clamp(0.04f + 0.96f * schlickWeight(cosine), 0.0f, 1.0f);
    }
};

} // namespace

float reflectSmoothCoat(float cosine, float ior)
{
    return isIndexMatched(ior) ? 0.0f : std::min(1.0f, fresnelTermFull(cosine, 1.0f, ior)); // NaN counts as 1
}

MirroredLight mirrorInSmoothCoat(const Vector3& normal, float ior, const Vector3& light)
{
    const float cosine = dotVector3(normal, light);
    return std::isfinite(cosine)
               ? MirroredLight{reflectDirection(light, normal), reflectSmoothCoat(cosine, ior)}
               : MirroredLight{};
}

float ClearCoatTransmissionModel::evaluateDirection(const Vector3& normal, float ior,
                                                    const Vector3& direction) const
{
    // What isn't mirrored crosses, so both shares add up to 1. A NaN cosine counts as fully
    // mirrored and lets nothing through.
    return 1.0f - reflectSmoothCoat(dotVector3(normal, direction), ior);
}

bool isSupportedCoatingSpec(const CoatingSpec& spec)
{
    const auto isEmptyOr = [](auto word, auto value) { return word.empty() || word == value; };
    const bool isRough = spec.reflectionModel == SpecularModelType::GGX &&
                         spec.reflectionVariant == SpecularModelVariant::Ross2005;
    const bool isSmooth = spec.reflectionModel.empty() && spec.reflectionVariant.empty();
    if (!isEmptyOr(spec.fresnelVariant, FresnelVariant::SimpleFresnel))
        return false;
    // Rough transmission needs a rough top. A true answer doesn't promise a model:
    // createClearCoatTransmissionModel throws for GGX.
    if (spec.transmissionModel == TransmissionModelType::GGX)
        return spec.transmissionVariant.empty() && isRough;
    if (spec.transmissionModel == TransmissionModelType::RefractiveDirac)
        return isEmptyOr(spec.transmissionVariant, TransmissionModelVariant::NoSolidAngleCompression) &&
               (isSmooth || isRough);
    return spec.transmissionModel == TransmissionModelType::NonRefractiveDirac &&
           isEmptyOr(spec.transmissionVariant, TransmissionModelVariant::DSPBR2020x) && (isSmooth || isRough);
}

std::shared_ptr<const ClearCoatReflectionModel>
createClearCoatReflectionModel(SpecularModelType model, SpecularModelVariant variant, FresnelVariant fresnel)
{
    if (model.empty() && variant.empty() && (fresnel.empty() || fresnel == FresnelVariant::SimpleFresnel))
        return std::make_shared<SmoothClearCoat>();
    if (model == SpecularModelType::GGX && variant == SpecularModelVariant::Ross2005 &&
        fresnel == FresnelVariant::SimpleFresnel)
        return std::make_shared<RoughClearCoatReflectionZel18>();
    throw std::runtime_error("Invalid reflection model specification for coating layer");
}

std::shared_ptr<const ClearCoatTransmissionModel>
createClearCoatTransmissionModel(TransmissionModelType model, TransmissionModelVariant variant)
{
    const bool isPlain = variant == TransmissionModelVariant::NoSolidAngleCompression;
    const bool isDspbr = variant == TransmissionModelVariant::DSPBR2020x;
    // Includes the two variants above, so they must be tested first where they have a model of
    // their own. RefractiveDirac without a variant thus divides by the squared index, and
    // NoSolidAngleCompression leaves that out.
    const bool isKnown = variant.empty() || isPlain || isDspbr;
    if (model == TransmissionModelType::RefractiveDirac && isPlain)
        return std::make_shared<RefractiveCCTModel>();
    if (model == TransmissionModelType::RefractiveDirac && isKnown)
        return std::make_shared<RefractiveCCTModelZel18>();
    if (model == TransmissionModelType::NonRefractiveDirac && isDspbr)
        return std::make_shared<SimpleNonRefractiveCCTModel>();
    if (model == TransmissionModelType::NonRefractiveDirac && isKnown)
        return std::make_shared<NonRefractiveCCTModel>();
    throw std::runtime_error(model == TransmissionModelType::GGX
                                 ? "GGX transmission not supported"
                                 : "Invalid transmission model specification for coating layer");
}

} // namespace zel::brdf
