#pragma once

#include <array>

#include "brdf/vector3.h"
#include "decode/sampler/density_1d.h"
#include "decode/sampler/non_negative_factorization.h"

namespace zel::decode {

using brdf::Vector3;

/// A table of reflectance (generateTabulatedBrdf) as a product of two small matrices.
struct FactorizedTable
{
    int32_t numThetaO = 0, numPhiO = 0; ///< view directions
    int32_t numThetaH = 0, numPhiH = 0; ///< half vectors
    int32_t k = 1;                      ///< into how many parts each column of `g` is split again
    FloatMatrix g;                      ///< a row for each half vector
    FloatMatrix f;                      ///< a column for each view direction

    /// Whether a density can be made of it.
    bool isUsable() const;
};

/// How often half vectors reflect light to a viewer: a sum of a few components, each a density over the half
/// vector's cosine times one over its azimuth from the view's.
class FactorizedDensity
{
public:
    static constexpr size_t kMaxComponents = 8;
    static constexpr int32_t kMaxBins = 128;

    /// Of a usable table.
    explicit FactorizedDensity(const FactorizedTable& table);

    /// Answers the density of the drawn direction. `light` stays as it is when there is nothing to draw, and
    /// gets a direction below the surface with a density of 0.
    float sample(const std::array<float, 3>& random, const Vector3& view, Vector3& light) const;
    float pdf(const Vector3& light, const Vector3& view) const;

private:
    struct Component
    {
        Density1D cosTheta, phi;
        FloatMatrix weights; ///< a row for each polar angle of the view, a column for each azimuth
    };
    /// The components' shares for a view; all 0 where it sees nothing.
    using Shares = std::array<float, kMaxComponents>;

    Shares getShares(const Vector3& view) const;
    float densityOfHalf(const Shares& shares, float cosTheta, float turn) const;

    std::vector<Component> components_;
};

} // namespace zel::decode
