/*
 * Evaluates paints of the class CarPaint2 on the CPU. Both ways of loading call setup first and
 * then load, which reads paint_ and lets prepareEvaluation derive the coat, the repetitions and
 * the texel size from it. For each evaluation the directions are taken through the coat, and the
 * base and the flakes are looked up in their stored channels and brought to the target's colours.
 * Flakes share the conversion of the base where their transforms are the same, and get their own
 * otherwise.
 */
#include "decode/cpu/cpa2_cpu.h"

#include <algorithm>
#include <array>

#include "base/logging.h"
#include "base/texel_buffer.h"
#include "decode/carpaint2/brdf_evaluation.h"
#include "decode/carpaint2/flake_evaluation.h"
#include "items/format_version_rules.h"
#include "nodes/representation_class.h"
#include "nodes/representation_size.h"

namespace zel::decode {

using carpaint2::CoatPoint;
using carpaint2::InnerDirections;
using items::RepresentationClass;

/// Calls `function` with room for a texel's values and their number, which is a constant for usual colours:
/// the values then stay in registers.
template <class Function>
static void withTexel(uint64_t numChannels, const Function& function)
{
    // The number arrives either as an integral_constant or as a plain uint64_t, so callers take it
    // as auto. The array starts with undefined values: whoever adds to it has to clear it first.
    if (numChannels == 3) {
        std::array<float, 3> values;
        return function(values.data(), std::integral_constant<uint64_t, 3>());
    }
    base::TexelBuffer values(numChannels);
    function(values.values().data(), numChannels);
}

static void convert(const color::ColorTransform& transform, const float* stored, uint64_t numChannels,
                    float* color)
{
    transform.apply({stored, stored + numChannels, numChannels}, {color, transform.getNumOutputChannels()});
}

void Cpa2CPU::eval(const TexelPosition& position, const Vector3& light, const Vector3& view, float* color,
                   float* alpha) const
{
    if (alpha)
        *alpha = 1.0f;
    // Grazing directions get default InnerDirections, whose transmitted share is 0. The test below
    // thus turns them black together with places where the coat lets nothing through, and NaN ends
    // there as well.
    const InnerDirections directions =
        isGrazing(light) || isGrazing(view) ? InnerDirections{} : enterCoat(getCoatAt(position), light, view);
    if (!(directions.transmitted > 0.0f)) {
        std::fill_n(color, getNumChannels(), 0.0f);
        return;
    }
    const bool hasFlakes = !paint_.flakes.patches.isEmpty() && flakeScale != 0.0f;
    const bool areAlike = flakeTransform() == colorTableTransform(); // mostly: one conversion serves both
    withTexel(paint_.colorTable.channels(), [&](float* stored, auto numChannels) {
        // Fills the texel before addFlakes, which only adds to what is there.
        evalCpa2Brdf(paint_, directions, brdfScale, stored, numChannels);
        if (hasFlakes && areAlike)
            addFlakes(position, directions, stored, numChannels);
        if (hasTargetColors_)
            std::copy_n(stored, numChannels, color);
        else
            convert(*colorTableTransform(), stored, numChannels, color);
    });
    if (!hasFlakes || areAlike)
        return;
    // By now color holds the converted base. The flakes are gathered from zero in their own
    // channels, converted apart and added on top, so this must stay behind the first block.
    withTexel(paint_.flakes.patches.channels(), [&](float* stored, auto numChannels) {
        std::fill_n(stored, numChannels, 0.0f);
        addFlakes(position, directions, stored, numChannels);
        base::TexelBuffer converted(getNumChannels());
        convert(*flakeTransform(), stored, numChannels, converted.values().data());
        for (const float value : converted.values())
            *color++ += value;
    });
}

template <class Count>
void Cpa2CPU::addFlakes(const TexelPosition& position, const InnerDirections& directions, float* color,
                        Count numChannels) const
{
    // The flakes need room of their own, because evalFlakeBtf clears its output and the boost must
    // not touch the base already in color. The inner number is ignored, as numChannels carries the
    // same constant.
    withTexel(numChannels, [&](float* flakes, auto) {
        evalFlakeBtf(paint_.flakes, directions, position.u * flakeRepetition_.u,
                     position.v * flakeRepetition_.v, flakes, numChannels);
        for (uint64_t k = 0; k < numChannels; ++k) {
            // The boost grows with the flake's value: with flakeBoost 5 and flakeScale 1, a value
            // of 0.2 gets a boost of 1 and ends as 0.2 + 1 * 0.2 = 0.4. Negative values are scaled
            // without it.
            const float boost = flakeBoost > 0.0f && flakes[k] >= 0.0f ? flakeBoost * flakes[k] : 0.0f;
            color[k] += flakeScale * (flakes[k] + boost * flakes[k]);
        }
    });
}

CoatPoint Cpa2CPU::getCoatAt(const TexelPosition& position) const
{
    // Works on a copy, so coat_ stays the same for all positions. Only a normal map with more than
    // one texel sets coatNormals_; otherwise the normal found while loading holds everywhere.
    CoatPoint coat = coat_;
    if (coatNormals_) {
        std::array<float, 3> normal{0.0f, 0.0f, 1.0f};
        coatNormals_->sampleAt(normal, {position.u * coatRepetition_.u, position.v * coatRepetition_.v, 0},
                               getTargetTextureOrigin(), true);
        // Sampled values need not have unit length, but the angles are computed from dot products.
        coat.normal = brdf::normalizeVector3({normal[0], normal[1], normal[2]});
    }
    return coat;
}

void Cpa2CPU::evalDiracReflection(const TexelPosition& position, const Vector3& light, float* color,
                                  Vector3& mirrored) const
{
    if (!hasCoatingWithDiracReflection())
        return CPUDecoder::evalDiracReflection(position, light, color, mirrored);
    // Uses the same normal as eval, so the reflection follows the normal map too.
    const CoatPoint coat = getCoatAt(position);
    const brdf::MirroredLight reflected = brdf::mirrorInSmoothCoat(coat.normal, coat.ior, light);
    mirrored = reflected.direction;
    std::fill_n(color, getNumChannels(), reflected.share);
}

bool Cpa2CPU::canDecode(const container::ZelRepresentationNode& representation) const
{
    return nodes::getRepresentationClass(representation, true) == RepresentationClass::CarPaint2 &&
           items::computeMinimumRepresentationVersion(representation) >= carpaint2::kLowestVersion;
}

bool Cpa2CPU::loadFromNode(container::ZelRepresentationNode& representation,
                           const color::ColorSpecPointer& target, base::TextureOrigin origin,
                           base::ProgressListener* listener)
{
    ZEL_LOG(base::decodeLogger, Info,
            "Creating CPU decoder for Zel representation " << describeForLog(representation));
    // The paint itself tells its size in texels. To ask each patch for it would take as long as to read them.
    if (!setup({}, {nodes::getWidthMM(representation), nodes::getHeightMM(representation)}, target, origin))
        return false;
    ZEL_LOG(base::decodeLogger, Info,
            "Loading data for representation class "
                << nodes::getRepresentationClass(representation, true).orEmptyWideString());
    return load([&] { CarPaintBase::loadFromNode(representation, paint_, target, listener); });
}

bool Cpa2CPU::createFromItem(items::ZelRepresentationItem* item, const color::ColorSpecPointer& target,
                             base::TextureOrigin origin, base::ProgressListener* listener)
{
    if (!item)
        return false;
    // Unlike in loadFromNode, the version and the class are checked here, before setup is called,
    // and a mismatch is logged.
    if (!item->isVersionSupported() || item->representationClass != RepresentationClass::CarPaint2) {
        logUnsupportedRepresentation(item->representationClass, item->version);
        return false;
    }
    if (!setup(item->getPixelSize(), item->getSizeMM(), target, origin))
        return false;
    ZEL_LOG(base::decodeLogger, Info,
            "Creating CPU decoder for Zel representation: " << item->representationClass.orEmptyWideString());
    return load([&] { CarPaintBase::createFromItem(*item, paint_, target, listener); });
}

// Turns exceptions from reading or preparing into a logged error and false, so both callers only
// pass the result on.
bool Cpa2CPU::load(const std::function<void()>& readPaint)
{
    try {
        readPaint();
        prepareEvaluation();
        return true;
    } catch (const std::exception& failure) {
        ZEL_LOG(base::decodeLogger, Error, failure.what());
        return false;
    }
}

// Needs a paint that has been read, and the size and origin that were handed to setup.
void Cpa2CPU::prepareEvaluation()
{
    const carpaint2::CarPaintFlakeData& flakes = paint_.flakes;
    // Paints without flakes still count as one texel.
    widthPixel_ = std::max<int64_t>(1, flakes.patches.width());
    heightPixel_ = std::max<int64_t>(1, flakes.patches.height());
    flakeRepetition_ = getRepetition(flakes.patchWidthMM, flakes.patchHeightMM);
    hasTargetColors_ = isIdentityColorTransform(colorTableTransform());
    const base::TextureOrigin target = getTargetTextureOrigin();
    // Flake positions count from the patches' own origin. Where the target has another one, a
    // negative repetition lets v run the other way.
    if (flakes.textureOrigin.isListed() && flakes.textureOrigin != target)
        flakeRepetition_.v = -flakeRepetition_.v;

    const brdf::CoatingLayer& coating = paint_.coating;
    if (!coating.item())
        return;
    // The model has to exist before coat_ is set, which keeps a bare pointer to it.
    // coatTransmission_ owns the model and must not be replaced without renewing coat_.
    coatTransmission_ = createLayerTransmissionModel(coating);
    coat_ = {coating.sampleCoatNormal(0.0, 0.0), paint_.getCoatIor(), coatTransmission_.get()};
    const items::ResourcePointer normals = coating.getNormalTexture(brdf::MissingCoatTexture::Default);
    const items::PixelSize size = normals->getPixelSize();
    // The larger extent wins in each direction: flakes of 512 x 512 and normals of 1024 x 256 give
    // 1024 x 512.
    widthPixel_ = std::max<int64_t>(widthPixel_, size.width);
    heightPixel_ = std::max<int64_t>(heightPixel_, size.height);
    coatRepetition_ = getRepetition(normals->widthMM, normals->heightMM);
    // A single texel is the same everywhere, and coat_ already has its normal, so sampling is
    // spared. The product is formed in 64 bits to keep large maps from overflowing.
    if (size.width * uint64_t{size.height} > 1)
        coatNormals_ = normals;
}

Cpa2CPU::Repetition Cpa2CPU::getRepetition(double widthMM, double heightMM) const
{
    // Tells how often a texture fits into the surface: 100 mm over patches of 25 mm give 4, so
    // position 0.5 lies 2 patches in. Where either size is unknown, the factor 1 stretches one
    // patch over the whole surface.
    const auto divide = [](double whole, double size) {
        return whole > 0.0 && size > 0.0 ? static_cast<float>(whole / size) : 1.0f;
    };
    return {divide(getWidthMM(), widthMM), divide(getHeightMM(), heightMM)};
}

} // namespace zel::decode
