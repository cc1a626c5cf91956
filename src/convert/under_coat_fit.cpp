/*
 * Finds the factors by which the diffuse colour and the highlight of a base must change to look
 * below a straight coat as they did below a refractive one. Both states are compared for a fixed
 * set of light and view pairs, by weighted least squares. `updateIor` has to run before
 * `refitUnderCoat`, since it renews what depends on the index. The diffuse factor is fitted first,
 * and the specular fit builds on it. The order of the pairs matters: the one along the normal ends
 * the range of the first fit and begins that of the second.
 */
#include "convert/under_coat_fit.h"

#include <algorithm>
#include <bit>
#include <cfloat>

#include "minimizer/normal_equations.h"

namespace zel::convert {

using brdf::Vector3;

namespace {

/// t^(-1/3) to 2e-5, for vectorised loops, where std::cbrt is a call.
inline float inverseCubeRoot(float t)
{
    // The bits of a positive float grow roughly like its logarithm, so taking a third of them from
    // a constant gives a first guess. For 0 the result is finite but meaningless, and
    // `lightnessFactor` doesn't use it.
    const auto bits = static_cast<float>(std::bit_cast<int32_t>(t));
    const float y = std::bit_cast<float>(0x54a21000 - static_cast<int32_t>(bits * (1.0f / 3.0f)));
    const float error = 1.0f - t * y * y * y;
    // The series of (1 - error)^(-1/3), which corrects the guess.
    return y + y * error * (1.0f / 3.0f + error * (2.0f / 9.0f + error * (14.0f / 81.0f)));
}

/// CIE lightness over luminance: differences that are multiplied by it count as much as they are seen.
inline float lightnessFactor(float luminance)
{
    // Luminance 0.125 has the inverse root 2, which gives 4 * 84 = 336: its lightness 42 over
    // 0.125.
    const float root = inverseCubeRoot(luminance);
    return luminance > 0.008856f ? root * root * (116.0f - 16.0f * root) : 903.292f;
}

constexpr float square(float x)
{
    return x * x;
}

} // namespace

/// First the directions that look back along the light, then the normal, and then those from two fixed views.
/// Anisotropic lobes are seen along both axes.
std::vector<UnderClearCoatBRDFConverter::FitPair> UnderClearCoatBRDFConverter::makePairs(bool isAnisotropic)
{
    struct Ring
    {
        float polar;
        float share; ///< of the hemisphere: what is nearer to this ring than to the others
    };
    // Shares of solid angle are differences of cosines, with borders midway between the cosines of
    // neighbouring rings. Those of 22.5, 45 and 67.5 degrees are 0.924, 0.707 and 0.383, so the
    // ring at 45 reaches from 0.815 to 0.545 and gets 0.271. Together with the normal, the shares
    // add up to 1.
    constexpr Ring kRings[] = {{22.5f, 0.14644662f}, {45.0f, 0.27059805f}, {67.5f, 0.5448951f}};
    constexpr float kShareOfNormal = 0.038060248f;
    constexpr Ring kWideRings[] = {{22.5f, 0.34671857f}, {67.5f, 0.65328145f}};
    const int numAxes = isAnisotropic ? 2 : 1;

    std::vector<FitPair> pairs;
    for (int axis = 0; axis < numAxes; ++axis)
        for (const Ring& ring : kRings) {
            const Vector3 direction = makeDirection(ring.polar, 90.0f * axis);
            pairs.push_back({direction, direction, direction.z * ring.share});
        }
    // Stored once even for two axes, so it carries the weight of both.
    pairs.push_back({kNormal, kNormal, numAxes * kShareOfNormal});
    for (int axis = 0; axis < numAxes; ++axis) {
        for (const Ring& ring : kRings)
            pairs.push_back({makeDirection(ring.polar, 90.0f * axis), kNormal, ring.share});
        const Vector3 view = makeDirection(45.0f, 90.0f * axis);
        for (const Ring& ring : kWideRings) {
            // Half a turn away from the view. The ends stand for half as much as the steps between them.
            const int numSteps = ring.polar < 45.0f ? 2 : 4;
            // The inner ring has turns of 0, 90 and 180 degrees with 1/4, 1/2 and 1/4 of its
            // share. The outer one has five turns, with 1/8 at the ends and 1/4 between.
            for (int i = 0; i <= numSteps; ++i) {
                const float turn = 180.0f * i / numSteps;
                const float share = ring.share / (i % numSteps == 0 ? 2 * numSteps : numSteps);
                // The turn is counted from the view, whose azimuth is 90 degrees on the second
                // axis.
                pairs.push_back(
                    {makeDirection(ring.polar, axis == 0 ? turn : 90.0f - turn), view, view.z * share});
            }
        }
    }
    // That makes 15 pairs for isotropic lobes and 29 for anisotropic ones.
    return pairs;
}

UnderClearCoatBRDFConverter::UnderClearCoatBRDFConverter(const brdf::LambertBasedBrdfModel& model)
    : model_(model), pairs_(makePairs(model.isAnisotropic())),
      normal_(std::ranges::find(pairs_, 1.0f, [](const FitPair& pair) { return pair.light.z; }) -
              pairs_.begin()),
      before_(pairs_.size()), after_(pairs_.size())
{
    // The new coat doesn't bend light, so these records hold for any index, and `updateIor`
    // replaces just their weight.
    for (FitPair& pair : pairs_) {
        pair.after = model.packGeometryRecord(kNormal, 0.0f, 1.0f, pair.light, pair.view);
        pair.schlickAfter = evaluateSchlickWeight(pair.after.pair);
    }
}

// Without Fresnel the weight is 0, which takes the grazing terms out of `fitSpecular`.
float UnderClearCoatBRDFConverter::evaluateSchlickWeight(const brdf::DirectionPair& pair) const
{
    return model_.hasFresnel() ? brdf::schlickWeight(std::max(0.0f, pair.cosViewHalf)) : 0.0f;
}

void UnderClearCoatBRDFConverter::updateIor(float ior)
{
    // 1 - cosine shrinks by the square of the index or more, and the weight is its fifth power.
    schlickBelowCoat_ = std::pow(ior, -10.0f);
    for (FitPair& pair : pairs_) {
        pair.before = packRefractedRecord(model_, ior, pair.light, pair.view);
        pair.after.weight = evaluateStraightTransmission(ior, pair.light, pair.view);
        // What a white diffuse base reflects through the old coat.
        pair.diffuse = pair.before.pair.cosLight * brdf::kInversePi * pair.before.weight;
        pair.schlickBefore = evaluateSchlickWeight(pair.before.pair);
    }
}

void UnderClearCoatBRDFConverter::evaluateLobes(const TexelBlock& block)
{
    for (size_t i = 0; i < pairs_.size(); ++i) {
        model_.evaluateTexelLobes(pairs_[i].before, block.lobesBefore.data(), before_[i].data(),
                                  block.numTexels);
        model_.evaluateTexelLobes(pairs_[i].after, block.lobesAfter.data(), after_[i].data(),
                                  block.numTexels);
    }
}

void UnderClearCoatBRDFConverter::refitUnderCoat(TexelBlock& block)
{
    evaluateLobes(block);
    const FactorBounds bounds = boundFactors(block);
    const Values diffuse = fitDiffuse(block, bounds);
    Values specular;
    Values grazing;
    fitSpecular(block, diffuse, specular, grazing);

    for (int t = 0; t < block.numTexels; ++t) {
        // Without a highlight along the normal there is nothing to compare.
        const bool isFitted =
            block.specularLevel[t] > FLT_MIN && before_[normal_][t] > FLT_MIN && after_[normal_][t] > FLT_MIN;
        // The largest specular factor that the energy limit allows beside the fitted diffuse
        // colour: a limit of 0.9, diffuse 0.5 and specular 0.1 leave room for 4.
        float room = FLT_MAX;
        for (int c = 0; c < 3; ++c)
            room = std::min(room, std::max(block.energyLimit[c][t] -
                                               diffuse[t] * block.diffuse[c][t] * block.diffuseFactor[t],
                                           0.0f) /
                                      std::max(block.specular[c][t] * block.specularFactor[t], FLT_MIN));
        const float s = std::min(specular[t], room);
        block.diffuseFactor[t] *= isFitted ? diffuse[t] : 1.0f;
        block.specularFactor[t] *= isFitted ? s : 1.0f;
        // The cap at `s` keeps the grazing end from rising more than the highlight along the
        // normal.
        block.fresnelFactor[t] *= isFitted ? std::min(s, grazing[t]) : 1.0f;
    }
}

UnderClearCoatBRDFConverter::FactorBounds
UnderClearCoatBRDFConverter::boundFactors(const TexelBlock& block) const
{
    FactorBounds bounds;
    for (int t = 0; t < block.numTexels; ++t) {
        float diffuse[3];
        float specular[3];
        float highest = FLT_MAX;
        for (int c = 0; c < 3; ++c) {
            diffuse[c] = block.diffuse[c][t] * block.diffuseFactor[t];
            specular[c] = block.specular[c][t] * block.specularFactor[t];
            highest =
                std::min(highest, (block.energyLimit[c][t] - diffuse[c]) / std::max(specular[c], FLT_MIN));
        }
        // The highlight along the normal may not get brighter than it was: 0.6 before and 0.8
        // after allow 0.75, whatever the energy limit leaves. Where `after_` is 0 the ratio means
        // nothing, but `refitUnderCoat` leaves such texels alone.
        highest = std::min(std::max(highest, 1.0f), before_[normal_][t] / after_[normal_][t]);

        float lowestDiffuse = 0.0f;
        float highestDiffuse = FLT_MAX;
        for (int c = 0; c < 3; ++c) {
            const float excess = block.diffuse[c][t] + block.specular[c][t] + block.transmission[c][t] - 1.0f;
            const float divisor = std::max(diffuse[c], FLT_MIN);
            lowestDiffuse = std::max(lowestDiffuse, excess / divisor);
            highestDiffuse =
                std::min(highestDiffuse, (block.energyLimit[c][t] - highest * specular[c]) / divisor);
        }
        // The bounds of the diffuse factor enclose 1, so the lower one can't exceed the upper one,
        // as `std::clamp` demands.
        bounds.specular[t] = highest;
        bounds.lowestDiffuse[t] = std::min(lowestDiffuse, 1.0f);
        bounds.highestDiffuse[t] = std::max(highestDiffuse, 1.0f);
    }
    return bounds;
}

/// Looking back along the light, the colours stay what they were. The colour differences are those of CIELAB,
/// linear around the colour before.
Values UnderClearCoatBRDFConverter::fitDiffuse(const TexelBlock& block, const FactorBounds& bounds) const
{
    // The weights of CIELAB's a* and b*, 500 and 200, relative to the 116 of lightness.
    constexpr float kRedGreen = 500.0f / 116.0f;
    constexpr float kYellowBlue = 200.0f / 116.0f;
    Values aa{};
    Values ar{};
    for (int i = 0; i <= normal_; ++i) {
        const FitPair& pair = pairs_[i];
        const float weight = square(pair.weight);
        for (int t = 0; t < block.numTexels; ++t) {
            float a[3];
            float r[3];
            for (int c = 0; c < 3; ++c) {
                const float diffuse = block.diffuse[c][t] * pair.diffuse;
                const float reflected = diffuse + block.specular[c][t] * before_[i][t];
                const float seen = lightnessFactor(reflected);
                // `a` is what one unit of the factor adds, and `r` what the diffuse colour has to
                // supply if the highlight takes its upper bound. The factor `seen` comes from the
                // colour before, which keeps the problem linear.
                a[c] = seen * diffuse;
                r[c] = seen * (reflected - bounds.specular[t] * block.specular[c][t] * after_[i][t]);
            }
            const float redGreen = square(kRedGreen) * (a[0] - a[1]);
            const float yellowBlue = square(kYellowBlue) * (a[1] - a[2]);
            aa[t] += weight * (a[1] * a[1] + redGreen * (a[0] - a[1]) + yellowBlue * (a[1] - a[2]));
            ar[t] += weight * (a[1] * r[1] + redGreen * (r[0] - r[1]) + yellowBlue * (r[1] - r[2]));
        }
    }
    Values factor;
    for (int t = 0; t < block.numTexels; ++t)
        factor[t] = std::clamp(minimizer::solveOneUnknown(aa[t], ar[t]), bounds.lowestDiffuse[t],
                               bounds.highestDiffuse[t]);
    return factor;
}

/// From the fixed views, the luminance stays what it was.
void UnderClearCoatBRDFConverter::fitSpecular(const TexelBlock& block, const Values& diffuse,
                                              Values& specular, Values& grazing) const
{
    Values aa{}, ab{}, bb{}, ar{}, br{};
    for (size_t i = normal_; i < pairs_.size(); ++i) {
        const FitPair& pair = pairs_[i];
        for (int t = 0; t < block.numTexels; ++t) {
            const float level = block.specularLevel[t];
            const float luminance = block.specular[1][t];
            // Schlick's mix of the normal and the grazing end: luminance 0.04, level 1 and weight
            // 0.1 give 0.136.
            const float highlight = ((level - luminance) * pair.schlickBefore + luminance) * before_[i][t];
            const float below = block.diffuse[1][t] * pair.diffuse;
            const float weight = lightnessFactor(below + highlight) * pair.weight;
            const float lobe = weight * after_[i][t];
            // The unknowns are the factor along the normal, with `a`, and an extra one for grazing
            // angles, with `b`. At a Schlick weight of 1, `a` still holds the luminance over the
            // energy factor.
            const float a =
                (1.0f - pair.schlickAfter * (1.0f - 1.0f / block.specularEnergyFactor[t])) * luminance * lobe;
            const float b = pair.schlickAfter * level * lobe;
            // The highlight also makes up for what the diffuse fit took away or added: factor 0.9,
            // diffuse 0.2 and highlight 0.1 ask for 0.12.
            const float r = weight * ((1.0f - diffuse[t]) * below + highlight);
            aa[t] += a * a;
            ab[t] += a * b;
            bb[t] += b * b;
            ar[t] += a * r;
            br[t] += b * r;
        }
    }
    for (int t = 0; t < block.numTexels; ++t) {
        // With `b` at 0 the second unknown has no effect, so one factor serves both ends.
        if (!model_.hasFresnel()) {
            specular[t] = grazing[t] = std::max(minimizer::solveOneUnknown(aa[t], ar[t]), 0.0f);
            continue;
        }
        const auto [x, y] = minimizer::solveTwoNonNegativeUnknowns(aa[t], ab[t], bb[t], ar[t], br[t]);
        specular[t] = x;
        // The grazing end in units of the level, hence the ratio of the two. The cap follows what
        // the old coat let the base show of it: x 1.2, ratio 0.04 and index 1.5, with 0.017 for
        // `schlickBelowCoat_`, allow 0.069.
        const float along = block.specular[1][t] / block.specularLevel[t];
        // The fits see next to nothing of a smooth highlight from the side, and would let it rise at will.
        grazing[t] = std::min(x * along / block.specularEnergyFactor[t] + y, x * (along + schlickBelowCoat_));
    }
}

} // namespace zel::convert
