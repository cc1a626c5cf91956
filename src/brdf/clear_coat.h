#pragma once

#include <memory>

#include "base/model_enumerations.h"
#include "brdf/vector3.h"

namespace zel::brdf {

/// The five words by which files describe a clear coat.
struct CoatingSpec
{
    base::TransmissionModelType transmissionModel;
    base::TransmissionModelVariant transmissionVariant;
    base::SpecularModelType reflectionModel;
    base::SpecularModelVariant reflectionVariant;
    base::FresnelVariant fresnelVariant;

    bool operator==(const CoatingSpec&) const = default;
};

/// A coat over a base is smooth, or rough like a GGX surface.
bool isSupportedCoatingSpec(const CoatingSpec& spec);

// Clear coats are formulas over a texel's normal and refractive index. The light's direction always comes
// first.

/// The refractive index that a stored one stands for: 1, which bends no light, where there is no coat. Files
/// also say 0 for that, and whatever else no coat can have is damaged.
inline float getCoatIor(float stored)
{
    constexpr float kHighest = 10.0f; // nothing bends visible light more than half as much
    return stored >= 1.0f / kHighest && stored <= kHighest ? stored : 1.0f;
}
/// Whether the coat bends no light, as if it weren't there.
inline bool isIndexMatched(float ior)
{
    return getCoatIor(ior) == 1.0f;
}

/// The share that a smooth coat mirrors of the light that comes with this cosine.
float reflectSmoothCoat(float cosine, float ior);

struct MirroredLight
{
    Vector3 direction;
    float share = 0.0f;
};
/// Where a smooth coat mirrors the light to. A damaged normal mirrors nothing.
MirroredLight mirrorInSmoothCoat(const Vector3& normal, float ior, const Vector3& light);

/// What the top of a coat reflects.
class ClearCoatReflectionModel
{
public:
    virtual ~ClearCoatReflectionModel() = default;
    virtual base::SpecularModelType getModelType() const { return {}; }
    virtual base::SpecularModelVariant getModelVariant() const { return {}; }
    base::FresnelVariant getFresnelVariant() const { return base::FresnelVariant::SimpleFresnel; }
    virtual bool isRough() const = 0;
    /// Times the cosine of the light.
    virtual float evaluate(const Vector3& normal, float ior, float alpha, const Vector3& light,
                           const Vector3& view) const = 0;
};

/// The share of light that crosses a coat.
class ClearCoatTransmissionModel
{
public:
    virtual ~ClearCoatTransmissionModel() = default;
    virtual base::TransmissionModelType getModelType() const = 0;
    virtual base::TransmissionModelVariant getModelVariant() const { return {}; }
    /// Whether the coat may be coloured.
    virtual bool hasTransmissionColor() const { return true; }
    /// Once, along one direction.
    virtual float evaluateDirection(const Vector3& normal, float ior, const Vector3& direction) const;
    /// In along `light` and out along `view`. Coats that refract replace both by the directions below them,
    /// also the first of them when the second can't be refracted.
    virtual float evaluate(const Vector3& normal, float ior, Vector3& light, Vector3& view) const = 0;
};

/// Throws std::runtime_error for a combination that no coat has, as the function below does.
std::shared_ptr<const ClearCoatReflectionModel>
createClearCoatReflectionModel(base::SpecularModelType model, base::SpecularModelVariant variant,
                               base::FresnelVariant fresnel);
std::shared_ptr<const ClearCoatTransmissionModel>
createClearCoatTransmissionModel(base::TransmissionModelType model, base::TransmissionModelVariant variant);

} // namespace zel::brdf
