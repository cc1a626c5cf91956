/*
 * Tabulates how strongly a material reflects for pairs of half vector and view direction, each
 * value being a mean over several texels. Each column is a task with a random generator seeded by
 * the column's number, so the table doesn't depend on how tasks are scheduled.
 */
#include "decode/cpu/tabulated_brdf.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>
#include <random>

#include "base/logging.h"
#include "base/tasks.h"

namespace zel::decode {
namespace {

// Takes the cosine because half vectors are spaced evenly in it, while views are spaced evenly in
// the angle itself. It must lie within -1 to 1, or the root is NaN.
Vector3 directionOf(double cosTheta, double phi)
{
    const double sinTheta = std::sqrt(1.0 - cosTheta * cosTheta);
    return {static_cast<float>(sinTheta * std::cos(phi)), static_cast<float>(sinTheta * std::sin(phi)),
            static_cast<float>(cosTheta)};
}

/// The middle of one of `count` equal parts of 0 to 1.
double middleOf(uint32_t index, uint32_t count)
{
    // Four parts give 0.125, 0.375, 0.625 and 0.875. The ends are never hit, so no view lies
    // exactly on the horizon.
    return (index + 0.5) / count;
}

} // namespace

FloatMatrix generateTabulatedBrdf(const CPUDecoder& decoder)
{
    constexpr double kPi = std::numbers::pi;
    constexpr float kSmallest = std::numeric_limits<float>::epsilon();
    // SVBRDFs with more than one texel give 128 * 16 = 2048 rows, 16 * 16 = 256 columns and 8
    // samples.
    const auto [numThetaV, numPhiV, numThetaH, numPhiH, numSamples] = decoder.getTabulatedBrdfResolution();
    FloatMatrix table{size_t{numThetaH} * numPhiH, size_t{numThetaV} * numPhiV, {}};
    // Sized before the tasks start, as each of them writes its own column in place.
    table.values.resize(table.rows * table.cols);
    ZEL_LOG(base::decodeLogger, Info,
            "Generate " << table.rows << "X" << table.cols << " BRDF table based on n=" << numSamples
                        << " samples");

    const auto computeColumn = [&](size_t col) {
        std::vector<float> color(decoder.getNumChannels());
        std::mt19937 generator(static_cast<uint32_t>(col));
        const auto draw = [&generator] { return static_cast<float>(generator() * 0x1p-32); };
        // The azimuth varies fastest: with 16 azimuths, column 35 has polar index 2 and azimuth
        // index 3, which is 78.75 degrees.
        const double phiV = middleOf(col % numPhiV, numPhiV) * 2.0 * kPi;
        const Vector3 view = directionOf(std::cos(middleOf(col / numPhiV, numThetaV) * 0.5 * kPi), phiV);
        for (size_t row = 0; row < table.rows; ++row) {
            const Vector3 half = directionOf(middleOf(row % numThetaH, numThetaH),
                                             middleOf(row / numThetaH, numPhiH) * 2.0 * kPi + phiV);
            const Vector3 light = brdf::normalizeVector3(brdf::reflectDirection(view, half));
            // The further a half vector lies from the view, the fewer lights it stands for.
            const float weight = light.z > 0.0f ? std::abs(dotVector3(view, half)) : 0.0f;
            // Each value has texels of its own, which these steps spread evenly, however many they are.
            TexelPosition position{draw(), draw()};
            float sum = 0.0f;
            for (uint32_t i = 0; i < numSamples; ++i) {
                decoder.eval(position, light, view, color.data(), nullptr);
                position.u += 0.7548777f;
                position.v += 0.5698403f;
                const float mean =
                    std::accumulate(color.begin(), color.end(), 0.0f) / static_cast<float>(color.size());
                // The lower bound applies to each sample, so even a light below the surface, whose
                // weight is 0, leaves a mean above 0.
                sum += std::max(kSmallest, mean * weight);
            }
            table.values[row * table.cols + col] = sum / static_cast<float>(numSamples);
        }
    };
    base::runTasks(table.cols, computeColumn);
    return table;
}

} // namespace zel::decode
