#include "decode/cpu/tabulated_brdf.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>

#include "base/logging.h"
#include "base/tasks.h"

namespace zel::decode {
namespace {

Vector3 directionOf(double cosTheta, double phi)
{
    const double sinTheta = std::sqrt(1.0 - cosTheta * cosTheta);
    return {static_cast<float>(sinTheta * std::cos(phi)), static_cast<float>(sinTheta * std::sin(phi)),
            static_cast<float>(cosTheta)};
}

/// The middle of one of `count` equal parts of 0 to 1.
double middleOf(uint32_t index, uint32_t count)
{
    return (index + 0.5) / count;
}

std::vector<TexelPosition> drawPositions(bool rowsGoUp, std::mt19937& generator)
{
    const auto draw = [&generator] { return static_cast<float>(generator() * 0x1p-32); };
    // All values take them in turn. The number is a prime, so that each view direction begins elsewhere.
    std::vector<TexelPosition> positions(1021);
    for (TexelPosition& position : positions) {
        position.v = rowsGoUp ? -draw() : draw();
        position.u = draw();
    }
    return positions;
}

} // namespace

FloatMatrix generateTabulatedBrdf(const CPUDecoder& decoder, std::mt19937& generator)
{
    constexpr double kPi = std::numbers::pi;
    constexpr float kSmallest = std::numeric_limits<float>::epsilon();
    const auto [numThetaV, numPhiV, numThetaH, numPhiH, numSamples] = decoder.getTabulatedBrdfResolution();
    FloatMatrix table{size_t{numThetaH} * numPhiH, size_t{numThetaV} * numPhiV, {}};
    table.values.resize(table.rows * table.cols);
    const auto positions =
        drawPositions(decoder.getTargetTextureOrigin() == base::TextureOrigin::BottomLeft, generator);
    ZEL_LOG(base::decodeLogger, Info,
            "Generate " << table.rows << "X" << table.cols << " BRDF table based on n=" << numSamples
                        << " samples");

    const auto reflectance = [&](size_t index, const Vector3& light, const Vector3& view,
                                 std::vector<float>& color) {
        float sum = 0.0f;
        for (size_t i = index * numSamples; i < (index + 1) * numSamples; ++i) {
            decoder.eval(positions[i % positions.size()], light, view, color.data(), nullptr);
            const float mean =
                std::accumulate(color.begin(), color.end(), 0.0f) / static_cast<float>(color.size());
            sum += std::max(kSmallest, light.z > 0.0f ? mean * light.z : 0.0f);
        }
        return sum / static_cast<float>(numSamples);
    };

    const auto computeColumn = [&](size_t col) {
        std::vector<float> color(decoder.getNumChannels());
        const double phiV = middleOf(col % numPhiV, numPhiV) * 2.0 * kPi;
        const Vector3 view = directionOf(std::cos(middleOf(col / numPhiV, numThetaV) * 0.5 * kPi), phiV);
        for (size_t row = 0; row < table.rows; ++row) {
            const Vector3 half = directionOf(middleOf(row % numThetaH, numThetaH),
                                             middleOf(row / numThetaH, numPhiH) * 2.0 * kPi + phiV);
            const Vector3 light = brdf::normalizeVector3(brdf::reflectDirection(view, half));
            table.values[row * table.cols + col] = reflectance(col * table.rows + row, light, view, color);
        }
    };
    base::runTasks(table.cols, computeColumn);
    return table;
}

} // namespace zel::decode
