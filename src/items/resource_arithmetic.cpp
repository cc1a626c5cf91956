#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "color/spectral_resampling.h"
#include "items/resource.h"

namespace zel::items {

using nodes::ResourceOperation;

namespace {

constexpr double kSizeTolerance = 5e-5; ///< in millimetres
/// Two long narrow textures across each other would ask for gigabytes.
constexpr uint64_t kMaxGrowth = 64;
constexpr uint64_t kAlwaysAllowed = uint64_t{1} << 24;

bool isColor(const Resource& resource)
{
    return resource.channel == base::TextureChannel::Color;
}

color::ColorSpecPointer combineSpectral(const color::SpectralColorSpec& a, const color::SpectralColorSpec& b)
{
    std::vector<float> wavelengths = color::makeCommonWavelengthGrid(a.wavelengths(), b.wavelengths());
    return wavelengths.empty() ? nullptr : color::makeSpectralColorSpec(wavelengths, "spectral");
}

/// Where two colours meet; null for plain values.
color::ColorSpecPointer combinedColorSpec(const Resource& a, const Resource& b)
{
    const color::ColorSpecPointer specA = isColor(a) ? a.colorSpec() : nullptr;
    const color::ColorSpecPointer specB = isColor(b) ? b.colorSpec() : nullptr;
    if (!specA || !specB || specA->equals(*specB))
        return specA ? specA : specB;
    const auto* spectralA = dynamic_cast<const color::SpectralColorSpec*>(specA.get());
    const auto* spectralB = dynamic_cast<const color::SpectralColorSpec*>(specB.get());
    if (spectralA && spectralB)
        return combineSpectral(*spectralA, *spectralB);
    if (spectralA)
        return specB->canReconstructSpectra(false) ? specA : specB;
    if (spectralB)
        return specA->canReconstructSpectra(false) ? specB : specA;
    return b.isTexture ? specB : specA;
}

template <class Operation>
void applyRows(const base::Texture<float>& a, const base::Texture<float>& b, base::Texture<float>& output,
               Operation operation)
{
    const uint64_t length = output.width() * output.channels();
    // A single texel stands for a whole row of them.
    const auto expand = [&](const base::Texture<float>& texture) {
        std::vector<float> row(texture.numPixels() == 1 ? length : 0);
        for (uint64_t i = 0; i < row.size(); ++i)
            row[i] = texture.data()[i % texture.channels()];
        return row;
    };
    const std::vector<float> rowA = expand(a);
    const std::vector<float> rowB = expand(b);
    for (uint64_t slice = 0; slice < output.depth(); ++slice)
        for (uint64_t y = 0; y < output.height(); ++y) {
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
        return applyRows(a, b, output, std::minus<>());
    }
}

/// Level `level` of the result: as large as the largest that an operand has, and never below half the level
/// before.
base::ImageExtents getCommonExtent(const Resource& a, const Resource& b, size_t level, uint64_t numChannels)
{
    const base::ImageExtents fullA = a.getLevelExtent(0);
    const base::ImageExtents fullB = b.getLevelExtent(0);
    const base::ImageExtents atA = a.getLevelExtent(level);
    const base::ImageExtents atB = b.getLevelExtent(level);
    return {std::max({atA.width, atB.width, std::max(fullA.width, fullB.width) >> level, uint64_t{1}}),
            std::max({atA.height, atB.height, std::max(fullA.height, fullB.height) >> level, uint64_t{1}}),
            std::max(fullA.depth, fullB.depth), numChannels};
}

} // namespace

bool Resource::combine(const Resource& other, ResourceOperation operation)
{
    const bool isArithmetic =
        operation.value() >= ResourceOperation::Multiply && operation.value() <= ResourceOperation::Subtract;
    if (!isArithmetic || planes.empty() || other.planes.empty())
        return false;
    const color::ColorSpecPointer spec = combinedColorSpec(*this, other);
    if (!spec && isColor(*this) && isColor(other) && colorSpec() && other.colorSpec())
        return false;

    const bool isPhysical = isTexture && other.isTexture &&
                            (std::abs(widthMM - other.widthMM) >= kSizeTolerance ||
                             std::abs(heightMM - other.heightMM) >= kSizeTolerance);
    const SizeMM size{std::max(widthMM, other.widthMM), std::max(heightMM, other.heightMM)};
    const base::TextureOrigin origin = isTexture ? textureOrigin : other.textureOrigin;
    const uint64_t numChannels =
        spec ? spec->getNumChannels() : std::max(getNumChannels(), other.getNumChannels());

    const auto load = [&](const Resource& resource, size_t level, const base::ImageExtents& common) {
        TextureRequest request{.origin = origin, .colorSpec = spec};
        request.level = std::min(level, std::max<size_t>(resource.planes.front().levels->size(), 1) - 1);
        request.extents = resource.getLevelExtent(request.level);
        if (request.extents->width * request.extents->height * request.extents->depth != 1)
            request.extents = common;
        request.extents->channels = numChannels;
        if (isPhysical)
            request.sizeMM = size;
        return resource.loadTexture(request);
    };

    const size_t numLevels = std::max(getNumLevels(), other.getNumLevels());
    auto levels = std::make_shared<MipChain>(numLevels);
    const uint64_t numOwnTexels = maxWidthPixel() * maxHeightPixel();
    const uint64_t numOtherTexels = other.maxWidthPixel() * other.maxHeightPixel();
    for (size_t level = 0; level < numLevels; ++level) {
        const base::ImageExtents common = getCommonExtent(*this, other, level, numChannels);
        if (common.width * common.height >
            std::max(kAlwaysAllowed, kMaxGrowth * std::max(numOwnTexels, numOtherTexels)))
            return false;
        const TexturePointer a = load(*this, level, common);
        const TexturePointer b = load(other, level, common);
        if (!a || !b)
            return false;
        (*levels)[level].setSize(common);
        apply(*a, *b, operation, (*levels)[level]);
    }

    Plane plane{std::move(levels), {}, {}};
    const Resource& described = !isTexture && other.isTexture ? other : *this;
    plane.axisPositions = described.planes.front().axisPositions;
    plane.extraExtents = described.planes.front().extraExtents;
    if (&described == &other) {
        isTexture = true;
        widthMM = other.widthMM;
        heightMM = other.heightMM;
        dimensionNames = other.dimensionNames;
    } else if (isPhysical) {
        widthMM = size.width;
        heightMM = size.height;
    }
    planes.assign(1, std::move(plane));
    textureOrigin = origin;
    if (spec) {
        channel = base::TextureChannel::Color;
        setColorSpec(spec);
    } else if (channel.empty()) {
        channel = other.channel;
    }
    return true;
}

void Resource::scaleValues(float factor)
{
    for (Plane& plane : planes) {
        auto levels = std::make_shared<MipChain>(*plane.levels);
        for (base::Texture<float>& texture : *levels)
            for (float* value = texture.data(); value != texture.dataEnd(); ++value)
                *value *= factor;
        plane.levels = std::move(levels);
    }
}

namespace {

/// Calls `visit` with the values of one level of each plane; an empty level counts as a single 0.
template <class Visit>
void visitLevel(const Resource& resource, bool coarsest, Visit visit)
{
    constexpr float kNothing[] = {0.0f};
    for (const Resource::Plane& plane : resource.planes) {
        if (plane.levels->empty() || plane.levels->front().isEmpty())
            visit(std::span<const float>(kNothing));
        else {
            const base::Texture<float>& texture = coarsest ? plane.levels->back() : plane.levels->front();
            visit(std::span<const float>(texture.data(), texture.numValues()));
        }
    }
}

} // namespace

float Resource::minValue() const
{
    float smallest = std::numeric_limits<float>::max();
    visitLevel(*this, false, [&](auto values) { smallest = std::min(smallest, std::ranges::min(values)); });
    return smallest;
}

float Resource::maxValue() const
{
    float largest = std::numeric_limits<float>::lowest();
    visitLevel(*this, false, [&](auto values) { largest = std::max(largest, std::ranges::max(values)); });
    return largest;
}

float Resource::meanValue() const
{
    double sum = 0.0;
    size_t count = 0;
    visitLevel(*this, true, [&](auto values) {
        sum = std::accumulate(values.begin(), values.end(), sum);
        count += values.size();
    });
    return static_cast<float>(sum / static_cast<double>(count));
}

std::vector<float> Resource::channelMeans() const
{
    std::vector<float> means;
    for (const Plane& plane : planes) {
        if (plane.levels->empty())
            continue;
        const base::Texture<float>& texture = plane.levels->back();
        std::vector<double> sums(texture.channels());
        for (uint64_t i = 0; i < texture.numValues(); ++i)
            sums[i % sums.size()] += texture.data()[i];
        for (const double sum : sums)
            means.push_back(static_cast<float>(sum / static_cast<double>(texture.numPixels())));
    }
    return means;
}

bool Resource::differsFrom(float value) const
{
    bool differs = false;
    visitLevel(*this, false, [&](auto values) {
        differs =
            differs || std::ranges::any_of(values, [value](float stored) { return !(stored == value); });
    });
    return differs;
}

} // namespace zel::items
