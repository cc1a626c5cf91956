/*
 * Evaluates a car paint with three colour channels on the CPU. Loading fills data_, which the
 * evaluation then only reads. For a pair of directions, eval scales the colour from the table,
 * adds the flakes, turns the hue of the sum and finally applies the colour matrix. The smooth
 * reflection of the coat is reported separately by evalDiracReflection.
 */
#include "decode/cpu/car_paint_cpu.h"

#include <algorithm>
#include <stdexcept>

#include "base/logging.h"
#include "base/task_progress.h"
#include "base/texel_wrapping.h"
#include "brdf/clear_coat.h"
#include "decode/carpaint/brdf_evaluation.h"
#include "decode/carpaint/flake_evaluation.h"
#include "nodes/representation_class.h"

namespace zel::decode {
namespace {

using Color = std::array<float, 3>;

/// Turns the hue by an angle in degrees, and keeps saturation and brightness.
Color rotateHue(const Color& color, float angle)
{
    const auto [red, green, blue] = color;
    const auto [darkest, brightest] = std::ranges::minmax(color);
    const float range = brightest - darkest;
    // Greys have no hue, and the division by the range below would fail for them. Written as a
    // negation, the test also catches NaN.
    if (!(range > 0.0f))
        return color;
    float hue; // in sixths of the circle
    // Exact comparison is fine, since the brightest value is a copy of one of the three.
    if (brightest == red)
        hue = (green - blue) / range;
    else if (brightest == green)
        hue = (blue - red) / range + 2.0f;
    else
        hue = (red - green) / range + 4.0f;
    // The hue is negative where red is brightest and blue exceeds green, hence the wrapping. Red
    // {1, 0, 0} turned by 90 degrees gets position 1.5, so sixth 1 and fraction 0.5, which gives
    // {0.5, 1, 0}.
    const double position = 6.0 * base::wrapTextureCoordinate((hue + angle / 60.0) / 6.0);
    const int sixth = static_cast<int>(position);
    const auto fraction = static_cast<float>(position - sixth);
    const float falling = brightest - range * fraction;
    const float rising = darkest + range * fraction;
    const Color sixths[] = {
        {brightest, rising, darkest},  {falling, brightest, darkest}, {darkest, brightest, rising},
        {darkest, falling, brightest}, {rising, darkest, brightest},  {brightest, darkest, falling},
    };
    // The remainder leads a position of 6 back to the first sixth, should the wrapped value round
    // up to 1.
    return sixths[sixth % 6];
}

void requireThreeChannels(const base::ImageBase& texture)
{
    // An empty texture passes, as paints without flakes have one.
    if (!texture.isEmpty() && texture.channels() != 3)
        throw std::runtime_error("The colors of a car paint need 3 channels");
}

} // namespace

void CarPaintCPU::eval(const TexelPosition& position, const Vector3& light, const Vector3& view, float* color,
                       float* alpha) const
{
    // Set before the early return, so that grazing directions get an alpha too.
    if (alpha)
        *alpha = 1.0f;
    if (isGrazing(light) || isGrazing(view)) {
        std::fill_n(color, 3, 0.0f);
        return;
    }
    Color sum = carpaint::interpolateCarPaintBrdfTable(data_.table, light, view);
    // brdfScale acts on the base alone; the flakes bring their own scale from evalFlakes.
    const float factor = evalCpaBrdf(data_, light, view) * brdfScale;
    for (float& value : sum)
        value *= factor;
    if (!data_.flakes.patches.isEmpty()) {
        const Color flakes = evalFlakes(position, light, view);
        for (int k = 0; k < 3; ++k)
            sum[k] += flakes[k];
    }
    // The hue turns after the flakes are added, so they change colour with the base, and before
    // the matrix mixes the channels.
    if (hueRotation != 0.0f)
        sum = rotateHue(sum, hueRotation);
    std::ranges::copy(base::multiplyVector3(sum, colorMatrix()), color);
}

Color CarPaintCPU::evalFlakes(const TexelPosition& position, const Vector3& light, const Vector3& view) const
{
    const float v = getTargetTextureOrigin() == base::TextureOrigin::BottomLeft ? -position.v : position.v;
    Color flakes = evalFlakeBtf(data_.flakes, light, view, position.u, v, data_.binderIor);
    for (float& value : flakes) {
        // flakeBoost is merely a switch here, with a fixed factor of 5: 0.2 becomes 0.2 + 5 * 0.04
        // = 0.4 before scaling. Negative values are left out, because the square would push them
        // upwards.
        if (flakeBoost && value >= 0.0f)
            value += 5.0f * value * value;
        value *= flakeScale;
    }
    return flakes;
}

void CarPaintCPU::evalDiracReflection(const TexelPosition& position, const Vector3& light, float* color,
                                      Vector3& mirrored) const
{
    if (!hasCoatingWithDiracReflection())
        return CPUDecoder::evalDiracReflection(position, light, color, mirrored);
    // Mirrors at the surface's own normal, the z axis, so light.z is the cosine that the reflected
    // share depends on.
    mirrored = {-light.x, -light.y, light.z};
    std::fill_n(color, 3, brdf::reflectSmoothCoat(light.z, data_.binderIor));
}

bool CarPaintCPU::canDecode(const container::ZelRepresentationNode& representation) const
{
    return dynamic_cast<const container::ZelCarpaintNode*>(&representation) != nullptr;
}

bool CarPaintCPU::loadFromNode(container::ZelRepresentationNode& representation,
                               const color::ColorSpecPointer& target, base::TextureOrigin origin,
                               base::ProgressListener* listener)
{
    if (!checkTrichromaticTarget(*target) ||
        !CPUDecoder::loadFromNode(representation, target, origin, listener))
        return false;
    const base::SubProgress progress(listener, 0.5, 1.0);
    progress.progress(0.0);
    ZEL_LOG(base::decodeLogger, Info,
            "Loading data for representation class "
                << nodes::getRepresentationClass(representation, true).orEmptyWideString());
    CarPaintBase::loadFromNode(representation, data_, *target, progress.listener());
    progress.progress(1.0);

    base::Texture<base::half>& patches = data_.flakes.patches;
    // Read before the flakes may be dropped below, and at least 1 so that a paint without flakes
    // still has a texel.
    widthPixel_ = std::max<int64_t>(1, data_.flakes.synthWidth());
    heightPixel_ = std::max<int64_t>(1, data_.flakes.synthHeight());
    // Paints without flakes may have a black texel in their place, of any number of channels.
    if (patches.numPixels() == 1 &&
        std::all_of(patches.data(), patches.dataEnd(), [](base::half value) { return value == 0.0f; }))
        data_.flakes = {}; // with the table of their lights
    // Has to follow the removal of the black texel, which may have another number of channels. The
    // reference then sees the emptied texture, which passes.
    requireThreeChannels(data_.table);
    requireThreeChannels(patches);
    return true;
}

} // namespace zel::decode
