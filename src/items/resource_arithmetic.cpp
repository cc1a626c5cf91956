/*
 * Computes with texel values: joins two resources by an arithmetic operation, scales one resource
 * by a number, and reads figures such as means and extremes off the values. Joining first settles
 * a common colour specification and physical size, then has both operands loaded in that shape
 * level by level and works through their rows. The results go into new chains that replace the
 * planes only at the end, so a refusal leaves the resource as it was. Scaling goes plane by plane
 * and covers all mip levels, while the figures are read from just the finest or just the coarsest
 * one.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <numeric>
#include <stdexcept>

#include "color/spectral_resampling.h"
#include "items/sole_holder.h"
#include "items/texture_resizing.h"

namespace zel::items {

using nodes::ResourceOperation;

namespace {

// Sizes that differ by less count as equal: 100 and 100.00004 are 4e-5 apart, so neither texture
// is repeated or cropped for it.
constexpr double kSizeTolerance = 5e-5; ///< in millimetres

bool isColor(const Resource& resource)
{
    return resource.channel == base::TextureChannel::Color;
}

/// Where two colours meet; null for plain values, and nothing where spectra don't overlap.
std::optional<color::ColorSpecPointer> combinedColorSpec(const Resource& a, const Resource& b)
{
    // A specification on a resource whose channel isn't "Color" is ignored, and its numbers are
    // treated as plain values.
    const color::ColorSpecPointer specA = isColor(a) ? a.colorSpec() : nullptr;
    const color::ColorSpecPointer specB = isColor(b) ? b.colorSpec() : nullptr;
    // A null pointer inside the optional is an answer too: both sides are plain. A colour that
    // meets plain values keeps its own specification.
    if (!specA || !specB || specA->equals(*specB))
        return specA ? specA : specB;
    const auto* spectralA = dynamic_cast<const color::SpectralColorSpec*>(specA.get());
    const auto* spectralB = dynamic_cast<const color::SpectralColorSpec*>(specB.get());
    if (spectralA && spectralB) {
        const auto wavelengths =
            color::makeCommonWavelengthGrid(spectralA->wavelengths(), spectralB->wavelengths());
        // The empty optional is the refusal, which `combine` turns into false. It must stay
        // distinct from an optional that holds a null pointer.
        return wavelengths.empty() ? std::nullopt
                                   : std::optional(color::makeSpectralColorSpec(wavelengths, "spectral"));
    }
    // The spectral side wins only where the other one can be turned into spectra; if it can't, the
    // spectra are brought to the other specification.
    if (spectralA)
        return specB->canReconstructSpectra(false) ? specA : specB;
    if (spectralB)
        return specA->canReconstructSpectra(false) ? specB : specA;
    // Neither is spectral here. The second operand decides if it is a texture, even when the first
    // is one as well; a constant second operand adapts to the first.
    return b.isTexture ? specB : specA;
}

template <class Operation>
void applyRows(const base::Texture<float>& a, const base::Texture<float>& b, base::Texture<float>& output,
               Operation operation)
{
    const uint64_t length = output.width() * output.channels();
    // A single texel stands for a whole row of them.
    const auto expand = [&](const base::Texture<float>& texture) {
        // The row stays empty for a larger texture, which tells the loop below to read the texture
        // itself. One texel of 3 channels against a width of 4 becomes 12 values, its channels
        // repeated by `i % 3`.
        std::vector<float> row(texture.numPixels() == 1 ? length : 0);
        for (uint64_t i = 0; i < row.size(); ++i)
            row[i] = texture.data()[i % texture.channels()];
        return row;
    };
    const std::vector<float> rowA = expand(a);
    const std::vector<float> rowB = expand(b);
    for (uint64_t slice = 0; slice < output.depth(); ++slice)
        for (uint64_t y = 0; y < output.height(); ++y) {
            // A larger operand must already have the extents of the output, since its rows are
            // read at the same y and slice for `length` values. The output may not overlap an
            // operand because of `__restrict`; the operands may share texels with each other, as
            // they are only read.
            const float* __restrict x = rowA.empty() ? a.pixel(0, y, slice) : rowA.data();
            const float* __restrict z = rowB.empty() ? b.pixel(0, y, slice) : rowB.data();
            float* __restrict out = output.pixel(0, y, slice);
            for (uint64_t i = 0; i < length; ++i)
                out[i] = operation(x[i], z[i]);
        }
}

void apply(const base::Texture<float>& a, const base::Texture<float>& b, ResourceOperation operation,
           base::Texture<float>& output)
{
    switch (operation.value()) {
    case ResourceOperation::Multiply:
        return applyRows(a, b, output, std::multiplies<>());
    case ResourceOperation::Add:
        return applyRows(a, b, output, std::plus<>());
    case ResourceOperation::Divide:
        return applyRows(a, b, output, std::divides<>());
    default:
        // Takes whatever is left as Subtract, which relies on `combine` having refused operations
        // outside the arithmetic range.
        return applyRows(a, b, output, std::minus<>());
    }
}

/// Level `level` of the result: the finest one halved, rounded up where an operand's is.
base::ImageExtents getCommonExtent(const Resource& a, const Resource& b, size_t level,
                                   const base::ImageExtents& finest)
{
    // Shifting a 64-bit value by 64 or more is undefined, hence the cap at 63.
    const uint64_t step = uint64_t{1} << std::min<size_t>(level, 63);
    const auto halve = [step](uint64_t size, uint64_t ofOperands) {
        // Keeps the operands' own rounding where it is plausible: a finest width of 5 allows 2 or
        // 3 at level 1, so operands with 3 give 3 and operands with 2 give 2. Very deep levels end
        // at 1 instead of 0.
        return std::max<uint64_t>(std::clamp(ofOperands, size / step, (size + step - 1) / step), 1);
    };
    return {halve(finest.width, std::max(a.maxWidthPixel(level), b.maxWidthPixel(level))),
            halve(finest.height, std::max(a.maxHeightPixel(level), b.maxHeightPixel(level))), finest.depth,
            finest.channels};
}

/// The levels of the result. Null when they would be absurdly large, or can't be loaded.
std::shared_ptr<MipChain> combineLevels(const Resource& a, const Resource& b, ResourceOperation operation,
                                        TextureRequest request, uint64_t numChannels)
{
    const auto load = [&](const Resource& resource, size_t level, const base::ImageExtents& common) {
        const size_t numLevels = resource.planes.front().levels->size();
        // The shorter chain repeats its coarsest level: one level against five is loaded from
        // level 0 five times. The inner maximum keeps an empty chain from wrapping around to a
        // huge index.
        request.level = level < numLevels ? level : std::max<size_t>(numLevels, 1) - 1;
        const base::ImageExtents stored = resource.getLevelExtent(request.level);
        const bool isSingleTexel = stored.width * stored.height * stored.depth == 1;
        // A single texel is loaded as it is and spread later by `applyRows`, so a constant never
        // takes up the memory of a full texture. Its channel count still has to match the
        // result's.
        request.extents = isSingleTexel ? stored : common;
        request.extents->channels = numChannels;
        return resource.loadTexture(request);
    };
    MeetingTextures operands;
    operands.add(a.planes);
    operands.add(b.planes);
    const uint64_t depth = std::max(a.getLevelExtent(0).depth, b.getLevelExtent(0).depth);
    const PixelSize pixels = findCommonSize(std::array{&a, &b}, depth * numChannels).pixels;
    const base::ImageExtents finest{pixels.width, pixels.height, depth, numChannels};
    // Asked before the first level is allocated, as the common size can be far larger than either
    // operand.
    if (!operands.mayBecome(finest))
        return nullptr;
    auto levels = std::make_shared<MipChain>(std::max(a.getNumLevels(), b.getNumLevels()));
    for (size_t level = 0; level < levels->size(); ++level) {
        const base::ImageExtents common = getCommonExtent(a, b, level, finest);
        const TexturePointer first = load(a, level, common);
        const TexturePointer second = load(b, level, common);
        if (!first || !second)
            return nullptr;
        (*levels)[level].setSize(common);
        apply(*first, *second, operation, (*levels)[level]);
    }
    return levels;
}

} // namespace

bool Resource::combine(const Resource& other, ResourceOperation operation)
{
    const bool isArithmetic =
        operation.value() >= ResourceOperation::Multiply && operation.value() <= ResourceOperation::Subtract;
    const std::optional<color::ColorSpecPointer> spec = combinedColorSpec(*this, other);
    if (!isArithmetic || !spec || planes.empty() || other.planes.empty())
        return false;

    // Only two textures can disagree about their size. Then both are brought to the larger width
    // and height, so 100 x 50 mm and 60 x 80 mm meet at 100 x 80 mm. Otherwise the request names
    // no size, and just the pixels are matched.
    const bool isPhysical = isTexture && other.isTexture &&
                            (std::abs(widthMM - other.widthMM) >= kSizeTolerance ||
                             std::abs(heightMM - other.heightMM) >= kSizeTolerance);
    // Both operands are loaded with the same origin, or their rows would meet upside down. A
    // constant has no rows to preserve, so a texture on the other side decides.
    TextureRequest request{.origin = isTexture ? textureOrigin : other.textureOrigin, .colorSpec = *spec};
    if (isPhysical)
        request.sizeMM = {std::max(widthMM, other.widthMM), std::max(heightMM, other.heightMM)};
    // With a colour specification its channel count is binding; plain values take the larger
    // count, so 1 and 3 channels give 3.
    const uint64_t numChannels =
        *spec ? (*spec)->getNumChannels() : std::max(getNumChannels(), other.getNumChannels());
    auto levels = combineLevels(*this, other, operation, request, numChannels);
    if (!levels)
        return false;

    // The stored order of the axes goes with the channels.
    const bool isOthersTexture = !isTexture && other.isTexture;
    // The operand that lends its axis description is the texture, or this resource when both or
    // neither are textures. With another channel count its description would no longer fit the
    // data, and the axes stay empty.
    const Plane& described = (isOthersTexture ? other : *this).planes.front();
    const bool hasSameChannels =
        !described.levels->empty() && described.levels->front().channels() == numChannels;
    Plane plane{std::move(levels), {}, {}};
    if (hasSameChannels) {
        plane.axisPositions = described.axisPositions;
        plane.extraExtents = described.extraExtents;
    }
    // Everything needed from `described` has to be copied before this, since it may refer to the
    // plane that is replaced here. Several planes become one.
    planes.assign(1, std::move(plane));

    if (isOthersTexture) {
        isTexture = true;
        widthMM = other.widthMM;
        heightMM = other.heightMM;
        dimensionNames = other.dimensionNames;
    } else if (isPhysical) {
        widthMM = request.sizeMM->width;
        heightMM = request.sizeMM->height;
    }
    textureOrigin = request.origin;
    // Plain values multiplied by a colour become a colour, so the channel changes along with the
    // specification.
    if (*spec) {
        channel = base::TextureChannel::Color;
        setColorSpec(*spec);
    } else if (channel.empty()) {
        channel = other.channel;
    }
    return true;
}

namespace {

void combineOrThrow(Resource& resource, const Resource& other, ResourceOperation operation)
{
    if (!resource.combine(other, operation))
        throw std::runtime_error("Resources could not be combined.");
}

template <class Change>
void changeValues(std::vector<Resource::Plane>& planes, Change change)
{
    for (Resource::Plane& plane : planes) {
        // Changed values never stay the same object: the file that they came from still knows that one.
        MipChain* own = asSoleHolder(plane.levels);
        // Taking over the vector moves the texel buffers without copying them, and only the chain
        // object around them is new. If `own` is null, all levels are copied, and other holders
        // keep the old values.
        const auto changed =
            own ? std::make_shared<MipChain>(std::move(*own)) : std::make_shared<MipChain>(*plane.levels);
        for (base::Texture<float>& texture : *changed)
            std::transform(texture.data(), texture.dataEnd(), texture.data(), change);
        plane.levels = changed;
    }
}

} // namespace

Resource& Resource::multiply(const Resource& other)
{
    combineOrThrow(*this, other, ResourceOperation::Multiply);
    return *this;
}

Resource& Resource::divide(const Resource& other)
{
    combineOrThrow(*this, other, ResourceOperation::Divide);
    return *this;
}

void Resource::scaleValues(float factor)
{
    changeValues(planes, [factor](float value) { return value * factor; });
}

void Resource::divideByConstant(float divisor)
{
    // Divides each value directly, which rounds once; multiplying by a reciprocal would round
    // twice.
    changeValues(planes, [divisor](float value) { return value / divisor; });
}

namespace {

std::span<const float> valuesOf(const base::Texture<float>& texture)
{
    return {texture.data(), texture.numValues()};
}

/// The best value of the finest levels. A plane without values counts as 0, and NaN as nothing.
template <class Choose>
float chooseValue(const Resource& resource, float worst, Choose choose)
{
    constexpr float kNothing[] = {0.0f};
    // This is also the answer when there are no planes, or when all values are NaN, because a
    // comparison with NaN is false and leaves `best` alone.
    float best = worst;
    for (const Resource::Plane& plane : resource.planes) {
        const bool isEmpty = plane.levels->empty() || plane.levels->front().isEmpty();
        for (const float value : isEmpty ? std::span(kNothing) : valuesOf(plane.levels->front()))
            best = choose(best, value);
    }
    return best;
}

} // namespace

float Resource::minValue() const
{
    return chooseValue(*this, std::numeric_limits<float>::max(),
                       [](float best, float value) { return value < best ? value : best; });
}

float Resource::maxValue() const
{
    // `lowest()` is the most negative float. `min()` would be a tiny positive number and would
    // hide a maximum below zero.
    return chooseValue(*this, std::numeric_limits<float>::lowest(),
                       [](float best, float value) { return value > best ? value : best; });
}

float Resource::meanValue() const
{
    double sum = 0.0;
    uint64_t count = 0;
    for (const Plane& plane : planes)
        if (!plane.levels->empty()) {
            // The coarsest level has the fewest values to add up. Planes weigh by their number of
            // values: one value of 2 and three of 6 give 20 / 4 = 5. The start value is a double,
            // so the additions are done in double precision as well.
            const auto values = valuesOf(plane.levels->back());
            sum = std::accumulate(values.begin(), values.end(), sum);
            count += values.size();
        }
    return static_cast<float>(sum / static_cast<double>(count));
}

std::vector<float> Resource::channelMeans() const
{
    std::vector<float> means;
    for (const Plane& plane : planes)
        if (!plane.levels->empty()) {
            const base::Texture<float>& texture = plane.levels->back();
            std::vector<double> sums(texture.channels());
            // The channels of a texel lie side by side, so one step is as long as `sums`. Texels
            // (1, 2) and (3, 6) give the means 2 and 4. The means of later planes follow those of
            // earlier ones.
            for (const float* texel = texture.data(); texel != texture.dataEnd(); texel += sums.size())
                for (size_t i = 0; i < sums.size(); ++i)
                    sums[i] += texel[i];
            for (const double sum : sums)
                means.push_back(static_cast<float>(sum / static_cast<double>(texture.numPixels())));
        }
    return means;
}

bool Resource::differsFrom(float value) const
{
    return std::ranges::any_of(planes, [value](const Plane& plane) {
        // A plane without levels differs from nothing, so a resource without any values answers
        // false.
        return !plane.levels->empty() &&
               std::ranges::any_of(valuesOf(plane.levels->front()),
                                   [value](float stored) { return !(stored == value); });
    });
}

} // namespace zel::items
