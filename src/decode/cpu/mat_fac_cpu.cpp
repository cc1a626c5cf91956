/*
 * Evaluates BTFs that are stored as products of two matrices, one over directions and one over
 * texels. Loading reads the direction grids, then a synthesis table if there is one, and last the
 * matrices, whose number of texels depends on that table. For each channel, eval blends the nine
 * products of three views and three lights. DfmfCPU has one set of matrices with a row for each
 * pair of view and light, DpvfCPU a set for each view; factorsPerView_ and rowsPerView_ let both
 * share the same indexing.
 */
#include "decode/cpu/mat_fac_cpu.h"

#include <algorithm>

#include "base/logging.h"
#include "base/texel_wrapping.h"

namespace zel::decode {
namespace {

/// C1 and C2 of a Dfmf have as many, whatever is stored, and so have all images of capture configurations.
constexpr uint64_t kNumHueComponents = 4;

/// Counts from 0; nothing for a number that isn't one of 1 to `count`.
std::optional<uint64_t> findCapturePosition(const base::CaptureParameters& configuration, const char* key,
                                            uint64_t count)
{
    const double number = base::lookupCaptureParameter(configuration, key);
    // NaN fails these comparisons too, and negative numbers never reach the unsigned cast.
    // Fractions are cut off: with a count of 5, 5.9 gives index 4 and 6 gives nothing.
    return number >= 1.0 && number < static_cast<double>(count) + 1.0
               ? std::optional(static_cast<uint64_t>(number) - 1)
               : std::nullopt;
}

/// Keeps the first components of each row and texel.
void shorten(ChannelFactors& factors, uint64_t count)
{
    // `count` must not exceed numComponents. Cutting 6 components to 4 moves row 1 from offset 6
    // to offset 4.
    const auto copy = [&](std::unique_ptr<float[]>& values, uint64_t numRows) {
        auto kept = std::make_unique_for_overwrite<float[]>(numRows * count);
        for (uint64_t row = 0; row < numRows; ++row)
            std::copy_n(&values[row * factors.numComponents], count, &kept[row * count]);
        values = std::move(kept);
    };
    copy(factors.u, factors.numRows);
    copy(factors.sxv, factors.numTexels);
    // Set last, because copy still steps through the old arrays by the old width.
    factors.numComponents = count;
}

/// The texel whose corner is nearest. The one beyond the last is the first.
uint64_t findNearestTexel(float coordinate, int64_t size)
{
    // The half rounds to the nearest: of 10 texels, 0.32 gives 3.7 and so 3, while 0.96 gives
    // 10.1, which the modulo takes back to 0. `size` must not be 0.
    const double texel = base::wrapTextureCoordinate(coordinate) * static_cast<double>(size) + 0.5;
    return static_cast<uint64_t>(texel) % static_cast<uint64_t>(size);
}

} // namespace

void MatFacCPU::eval(const TexelPosition& position, const Vector3& light, const Vector3& view, float* color,
                     float* alpha) const
{
    const uint64_t texel = findTexel(position);
    const LerpRecord& views = lookupDiskGridCell(*matFac_.viewLUT, projectToUnitDisk(view));
    const LerpRecord& lights = lookupDiskGridCell(*matFac_.lightLUT, projectToUnitDisk(light));
    const bool isSqrtY = matFac_.variant == base::BtfRepresentationVariant::SqrtY;

    std::array<float, kNumBtfChannels> sum{};
    for (int i = 0; i < 3; ++i) {
        const ChannelFactors* factors = &factors_[views.indices[i] * factorsPerView_];
        for (int j = 0; j < 3; ++j) {
            // In a Dfmf with 100 lights, view 2 and light 5 have row 205.
            const uint64_t row = views.indices[i] * rowsPerView_ + lights.indices[j];
            const float weight = views.weights[i] * lights.weights[j];
            const float y = factorDot(factors[0], row, texel, factors[0].numComponents);
            // Squared before blending, not after: roots of 0 and 1 with equal weights give 0.5,
            // where squaring their mean would give 0.25.
            const float brightness = isSqrtY ? y * y : y;
            sum[0] += brightness * weight;
            // In the SqrtY variant hue is relative to brightness: 0.4 at a brightness of 0.25 adds
            // 0.1 times the weight.
            for (int hue = 1; hue < kNumBtfChannels; ++hue)
                sum[hue] += factorDot(factors[hue], row, texel, factors[hue].numComponents) *
                            (isSqrtY ? brightness * weight : weight);
        }
    }
    std::ranges::copy(base::multiplyVector3(sum, matFac_.decorrelatingTransform), color);
    if (alpha)
        *alpha = 1.0f;
}

bool MatFacCPU::renderCaptureConfiguration(const base::CaptureParameters& configuration, float* color,
                                           float* alpha) const
{
    const auto view = findCapturePosition(configuration, base::kCameraId, matFac_.numViews);
    const auto light = findCapturePosition(configuration, base::kLampId, matFac_.numLights);
    if (!view || !light)
        return false;
    // With a synthesis table the image consists of the stored texels, not of widthPixel_ by
    // heightPixel_, and the buffers must have room for that many.
    const uint64_t numTexels = countStoredTexels();
    for (int channel = 0; channel < kNumBtfChannels; ++channel) {
        const ChannelFactors& factors = factors_[*view * factorsPerView_ + channel];
        // The first view decides how many brightness components count; std::min keeps a view with
        // fewer from being read past its row.
        const uint64_t count = channel == 0 ? factors_[0].numComponents : kNumHueComponents;
        for (uint64_t texel = 0; texel < numTexels; ++texel)
            color[texel * kNumBtfChannels + channel] = factorDot(
                factors, *view * rowsPerView_ + *light, texel, std::min(count, factors.numComponents));
    }
    if (alpha)
        std::fill_n(alpha, numTexels, 1.0f);
    return true;
}

uint64_t MatFacCPU::findTexel(const TexelPosition& position) const
{
    const uint64_t x = findNearestTexel(position.u, widthPixel_);
    const uint64_t y = findNearestTexel(matFac_.flipV ? -position.v : position.v, heightPixel_);
    // Without a table the texels lie row by row: x 3 and y 2 at a width of 256 give 515.
    return synthesis_ ? synthesis_->findTexel(x, y) : y * static_cast<uint64_t>(widthPixel_) + x;
}

uint64_t MatFacCPU::countStoredTexels() const
{
    return synthesis_ ? synthesis_->numTexels() : static_cast<uint64_t>(widthPixel_ * heightPixel_);
}

bool MatFacCPU::loadMatFac(nodes::ZelChunkedDataNode& node, const color::ColorSpecPointer& target,
                           base::TextureOrigin origin, base::ProgressListener* listener)
{
    return CPUDecoder::loadFromNode(node, target, origin, listener) &&
           loadHemisphereLerpLUTs(matFac_, node, *target, origin, listener);
}

FactorUser MatFacCPU::keepFactors()
{
    // Ignores the index it is given and relies on the order of arrival: view by view, with the
    // channels in order, as eval computes its indices.
    return [this](size_t, ChannelFactors&& factors) { factors_.push_back(std::move(factors)); };
}

bool DfmfCPU::canDecode(const container::ZelRepresentationNode& representation) const
{
    return dynamic_cast<const container::ZelDfmfNode*>(&representation);
}

bool DfmfCPU::loadFromNode(container::ZelRepresentationNode& representation,
                           const color::ColorSpecPointer& target, base::TextureOrigin origin,
                           base::ProgressListener* listener)
{
    auto* node = findBtfNode<container::ZelDfmfNode>(representation);
    if (!node || !loadMatFac(*node, target, origin, listener))
        return false;
    synthesis_ = readSynthesisTable(*node);
    if (synthesis_ && synthesis_->synthLUT.isEmpty())
        return refuse(base::decodeLogger, "Corrupt Zel structure: expected 2D dataset 'SynthLUT'");
    // MatFacCPU::findTexel uses the table without a check of its own, so gaps have to be refused
    // here.
    if (synthesis_ && !synthesis_->covers(widthPixel_, heightPixel_))
        return refuse(base::decodeLogger, "Corrupt Zel structure: 'SynthLUT' leaves texels without a tile");
    const auto keep = [this](size_t channel, ChannelFactors&& factors) {
        // Trimmed on arrival, since eval multiplies all the components that a matrix holds.
        // Brightness, channel 0, keeps its full number.
        if (channel > 0 && factors.numComponents > kNumHueComponents)
            shorten(factors, kNumHueComponents);
        factors_.push_back(std::move(factors));
    };
    if (!loadDfmfMatrices(*node, matFac_, countStoredTexels(), keep))
        return false;
    if (std::min(factors_[1].numComponents, factors_[2].numComponents) < kNumHueComponents)
        return refuse(base::decodeLogger, "Less than 4 components not allowed");
    rowsPerView_ = matFac_.numLights;
    return true;
}

bool DpvfCPU::canDecode(const container::ZelRepresentationNode& representation) const
{
    return dynamic_cast<const container::ZelDpvfNode*>(&representation);
}

bool DpvfCPU::loadFromNode(container::ZelRepresentationNode& representation,
                           const color::ColorSpecPointer& target, base::TextureOrigin origin,
                           base::ProgressListener* listener)
{
    auto* node = findBtfNode<container::ZelDpvfNode>(representation);
    // The matrices of view 2 are those at 6, 7 and 8 in factors_.
    factorsPerView_ = kNumBtfChannels;
    return node && loadMatFac(*node, target, origin, listener) &&
           loadDpvfMatrices(*node, matFac_, countStoredTexels(), keepFactors());
}

} // namespace zel::decode
