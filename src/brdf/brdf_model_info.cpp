/*
 * Decides when two model descriptions count as the same, and which energy compensation variant a
 * description asks for.
 */
#include "brdf/brdf_model_info.h"

#include "base/logging.h"

namespace zel::brdf {

bool BrdfModelInfo::operator==(const BrdfModelInfo& other) const
{
    // The flags that gate a comparison are read from this side alone. That is enough, since they
    // are compared as well: equal model and originalModel settle hasGaussLobes for both sides, so
    // swapping the two descriptions can't change the answer.
    const bool hasGaussLobes = !originalModel.empty() || model == base::SpecularModelType::Gaussian;
    return model == other.model && variant == other.variant && isNormalized == other.isNormalized &&
           isAnisotropic == other.isAnisotropic &&
           (!isAnisotropic || anisotropyVariant == other.anisotropyVariant) &&
           hasFresnel == other.hasFresnel && (!hasFresnel || fresnelVariant == other.fresnelVariant) &&
           numLobes == other.numLobes && hasEnergyCompensation == other.hasEnergyCompensation &&
           (!hasEnergyCompensation || (specularCompensation == other.specularCompensation &&
                                       diffuseCompensation == other.diffuseCompensation)) &&
           originalModel == other.originalModel &&
           (!hasGaussLobes ||
            (numGaussLobes == other.numGaussLobes && numGaussParams == other.numGaussParams &&
             gaussThetaAngles == other.gaussThetaAngles &&
             integralThetaAngles == other.integralThetaAngles)) &&
           hasSheen == other.hasSheen && sheenType == other.sheenType && sheenVariant == other.sheenVariant;
}

base::EnergyCompensationVariant getEnergyCompensationVariant(const BrdfModelInfo& info)
{
    // A variant that isn't listed becomes an empty one. An unknown specular variant therefore lets
    // the diffuse one through, and an unknown diffuse variant raises no warning.
    const auto known = [](base::EnergyCompensationVariant variant) {
        return variant.isListed() ? variant : base::EnergyCompensationVariant();
    };
    const auto specular = known(info.specularCompensation);
    const auto diffuse = known(info.diffuseCompensation);
    if (specular.empty())
        return diffuse;
    if (!diffuse.empty() && diffuse != specular)
        ZEL_LOG(base::engineLogger, Warning,
                "BRDF model: mismatching specular and diffuse energy compensation variants (ignoring the "
                "latter)");
    return specular;
}

} // namespace zel::brdf
