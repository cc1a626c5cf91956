/*
 * Draws light directions for a view by drawing half vectors and reflecting the view about them.
 * The constructor splits each column of the table's `g` into products of a cosine and an azimuth
 * density, and scales the matching row of `f` into their weights for each view. Sampling and
 * evaluation both turn these weights into shares that add up to 1, sum the components with them,
 * and convert the result from half vectors to light directions. The table has to be usable, since
 * its sizes aren't checked again here.
 */
#include "decode/sampler/factorized_density.h"

#include <cmath>

namespace zel::decode {
namespace {

constexpr float kFullTurn = 2.0f * brdf::kPi;
/// For light and view on the horizon, where densities have no limit.
constexpr float kLeastCosine = 1e-6f;

/// From 0 to 1.
float azimuthOf(const Vector3& direction)
{
    // atan2 answers half a turn to either side: the direction (0, -1) gives -0.25, which becomes
    // 0.75.
    const float turn = std::atan2(direction.y, direction.x) / kFullTurn;
    return turn < 0.0f ? turn + 1.0f : turn;
}

bool isWeight(float value)
{
    // The comparison also turns away NaN.
    return value >= 0.0f && std::isfinite(value);
}

/// Between two nodes of a grid that doesn't go on behind the last.
struct GridPosition
{
    // The position must not be negative. Among 4 nodes, 2.25 lies between nodes 2 and 3 with
    // fraction 0.25, while 3.5 has node 3 on both sides and so blends to its value.
    GridPosition(float position, size_t count)
        : first(std::min(static_cast<size_t>(position), count - 1)), second(std::min(first + 1, count - 1)),
          fraction(position - std::floor(position))
    {
    }

    float blend(float a, float b) const { return (1.0f - fraction) * a + fraction * b; }

    size_t first, second;
    float fraction;
};

/// A column of half vectors as a table of its own, a row for each cosine.
FloatMatrix unfoldColumn(const FactorizedTable& table, size_t column)
{
    const auto rows = static_cast<size_t>(table.numThetaH), cols = static_cast<size_t>(table.numPhiH);
    FloatMatrix unfolded{rows, cols, std::vector<float>(rows * cols)};
    // In `g` the cosine runs fastest: with 4 cosines, azimuth 2 and cosine 1 are in row 2 * 4 + 1
    // = 9. Here each cosine gets a row with its azimuths side by side.
    for (size_t row = 0; row < rows; ++row)
        for (size_t col = 0; col < cols; ++col)
            unfolded.values[row * cols + col] = table.g.values[(col * rows + row) * table.g.cols + column];
    return unfolded;
}

} // namespace

bool FactorizedTable::isUsable() const
{
    const auto isCount = [](int32_t count, int32_t most) { return count >= 1 && count <= most; };
    const auto product = [](int32_t a, int32_t b) { return static_cast<size_t>(a) * static_cast<size_t>(b); };
    constexpr int32_t kMaxViews = 1 << 15;
    // The order matters: `k` is known to be at least 1 before it divides, and counts are known to
    // be positive before they are multiplied as size_t. The limit on columns keeps all components
    // within Shares: with k = 3, two columns make 6 of at most 8.
    return isCount(numThetaH, FactorizedDensity::kMaxBins) && isCount(numPhiH, FactorizedDensity::kMaxBins) &&
           isCount(numThetaO, kMaxViews) && isCount(numPhiO, kMaxViews) &&
           isCount(k, FactorizedDensity::kMaxComponents) && g.cols >= 1 &&
           g.cols <= FactorizedDensity::kMaxComponents / static_cast<size_t>(k) && f.rows == g.cols &&
           g.rows == product(numThetaH, numPhiH) && f.cols == product(numThetaO, numPhiO) &&
           std::ranges::all_of(g.values, isWeight) && std::ranges::all_of(f.values, isWeight);
}

FactorizedDensity::FactorizedDensity(const FactorizedTable& table)
{
    NmfRandomState state; // one sequence for all columns
    const auto numViews = static_cast<std::ptrdiff_t>(table.f.cols);
    for (size_t column = 0; column < table.g.cols; ++column) {
        const auto [w, h] = factorizeNonNegative(unfoldColumn(table, column), table.k, state, nullptr);
        for (size_t k = 0; k < w.cols; ++k) {
            std::vector<float> ofCosines(w.rows);
            for (size_t row = 0; row < w.rows; ++row)
                ofCosines[row] = w.values[row * w.cols + k];
            const auto azimuths = h.values.begin() + static_cast<std::ptrdiff_t>(k * h.cols);
            Component component{Density1D(std::move(ofCosines)),
                                Density1D({azimuths, azimuths + static_cast<std::ptrdiff_t>(h.cols)}),
                                {}};
            const auto ofViews = table.f.values.begin() + static_cast<std::ptrdiff_t>(column) * numViews;
            component.weights = {static_cast<size_t>(table.numThetaO),
                                 static_cast<size_t>(table.numPhiO),
                                 {ofViews, ofViews + numViews}};
            // Density1D scales its values to an integral of 1, so the size of the component would
            // be lost. It goes into the weights instead, and a share then follows how much the
            // component really contributes for a view.
            const float scale = kFullTurn * component.cosTheta.integral() * component.phi.integral();
            for (float& weight : component.weights.values)
                weight *= scale;
            components_.push_back(std::move(component));
        }
    }
}

FactorizedDensity::Shares FactorizedDensity::getShares(const Vector3& view) const
{
    // All components have grids of the same size, so the positions are found once.
    const FloatMatrix& grid = components_.front().weights;
    // 0 straight above and 1 on the horizon. Views below it are held at the last row.
    const float theta = std::acos(std::clamp(view.z, -1.0f, 1.0f)) / (0.5f * brdf::kPi);
    const GridPosition row(theta * static_cast<float>(grid.rows), grid.rows);
    const GridPosition col(azimuthOf(view) * static_cast<float>(grid.cols), grid.cols);
    Shares shares{};
    float sum = 0.0f;
    for (size_t i = 0; i < components_.size(); ++i) {
        const auto weightAt = [&, &weights = components_[i].weights](size_t r, size_t c) {
            return weights.values[r * weights.cols + c];
        };
        shares[i] = col.blend(row.blend(weightAt(row.first, col.first), weightAt(row.second, col.first)),
                              row.blend(weightAt(row.first, col.second), weightAt(row.second, col.second)));
        sum += shares[i];
    }
    // A sum of 0, or one that overflowed, leaves no shares at all, and the densities become 0.
    for (float& share : shares)
        share = sum > 0.0f && std::isfinite(sum) ? share / sum : 0.0f;
    return shares;
}

float FactorizedDensity::densityOfHalf(const Shares& shares, float cosTheta, float turn) const
{
    float density = 0.0f;
    for (size_t i = 0; i < components_.size(); ++i)
        density += shares[i] * components_[i].cosTheta.at(cosTheta) * components_[i].phi.at(turn);
    // The azimuth density is over turns from 0 to 1. Dividing by a full turn makes it one over
    // radians, and with the cosine that is a density over solid angle.
    return density / kFullTurn;
}

float FactorizedDensity::sample(const std::array<float, 3>& random, const Vector3& view, Vector3& light) const
{
    const Shares shares = getShares(view);
    size_t chosen = 0;
    // Shares of 0.2, 0.5 and 0.3 with a random number of 0.6 pass the first sum, 0.2, and stop at
    // 0.7 with component 1. The bound on `chosen` holds when rounding leaves the sum below the
    // random number.
    for (float sum = shares[0]; random[0] >= sum && chosen + 1 < components_.size(); sum += shares[chosen])
        ++chosen;
    const Density1D::Draw cosTheta = components_[chosen].cosTheta.sample(random[1]);
    const Density1D::Draw turn = components_[chosen].phi.sample(random[2]);
    if (!(shares[chosen] > 0.0f && cosTheta.density > 0.0f && turn.density > 0.0f))
        return 0.0f;

    const float sinTheta = std::sqrt(std::max(0.0f, 1.0f - cosTheta.position * cosTheta.position));
    // Azimuths are stored relative to the view's. The sum may pass a full turn, which sine and
    // cosine don't mind.
    const float phi = kFullTurn * (turn.position + azimuthOf(view));
    const Vector3 half{sinTheta * std::cos(phi), sinTheta * std::sin(phi), cosTheta.position};
    const float cosViewHalf = std::abs(dotVector3(half, view));
    light = brdf::normalizeVector3(brdf::reflectDirection(view, half));
    // The density is that of all components, not just the chosen one, so that it agrees with
    // `pdf`. Dividing by four times the cosine converts it from half vectors to reflected
    // directions.
    return light.z > 0.0f && cosViewHalf > kLeastCosine
               ? densityOfHalf(shares, cosTheta.position, turn.position) / (4.0f * cosViewHalf)
               : 0.0f;
}

float FactorizedDensity::pdf(const Vector3& light, const Vector3& view) const
{
    if (!(light.z > 0.0f))
        return 0.0f;
    const Vector3 half = brdf::normalizeVector3(view + light);
    // The difference can be negative: 0.1 - 0.9 = -0.8 stands for 0.2 of a turn.
    const float turn = azimuthOf(half) - azimuthOf(view);
    // The half vector is as far from the light as from the view, so this matches the cosine that
    // `sample` takes with the view.
    const float cosLightHalf = std::abs(dotVector3(half, light));
    return cosLightHalf > kLeastCosine
               ? densityOfHalf(getShares(view), half.z, turn < 0.0f ? turn + 1.0f : turn) /
                     (4.0f * cosLightHalf)
               : 0.0f;
}

} // namespace zel::decode
