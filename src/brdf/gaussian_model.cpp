/*
 * Evaluates reflection as a weighted sum of Gauss functions of the angle between the light and
 * each lobe's centre, in a frame whose z axis is the mirrored view. specularLobe brings the light
 * into that frame, finds the two tabulated view angles around the current one and passes their
 * parameter blocks on to evaluateGaussianLobeSum, which mixes them value by value before it
 * evaluates a lobe. The blocks follow one another in the order of thetaAngles_, each numLobes_ *
 * lobeSize_ values long.
 */
#include "brdf/gaussian_model.h"

#include <stdexcept>

#include "brdf/evaluate_reflectance.h"

namespace zel::brdf {
namespace {

/// The light beside the mirrored view, which is z.
Vector3 getMirrorCoordinates(const DirectionPair& pair)
{
    const Vector3 mirrored = reflectDirection(pair.view, pair.normal);
    const Vector3 tangent = normalizeVector3({pair.normal.z, 0.0f, -pair.normal.x});
    const float along = dotVector3(mirrored, tangent);
    // Taking the part along the mirrored view out of the tangent leaves the y axis. Where the two
    // are nearly parallel, hardly any digits would remain, so a perpendicular vector is built from
    // the mirrored view's own components, leaving out the smaller of x and y so that it can't
    // vanish.
    const Vector3 across = std::abs(along) <= 0.99999f ? tangent - along * mirrored
                           : std::abs(mirrored.x) <= std::abs(mirrored.y)
                               ? Vector3{0.0f, mirrored.z, -mirrored.y}
                               : Vector3{-mirrored.z, 0.0f, mirrored.x};
    const Vector3 y = normalizeVector3(across);
    const Vector3 x = normalizeVector3(crossVector3(mirrored, y));
    return {dotVector3(pair.light, x), dotVector3(pair.light, y), dotVector3(pair.light, mirrored)};
}

/// The point of the unit sphere over (x, y). Beyond 1, x runs back over the other half of the sphere.
Vector3 getLobeCentre(float x, float y)
{
    float side = 1.0f;
    if (!(std::abs(x) <= 1.0f)) {
        // x wraps with period 2, and the side changes from one period to the next. For x = 1.5,
        // floor(1.25) = 1 is odd, so the side is -1, and turns = 1.25 leaves x = -0.5.
        side = std::fmod(std::floor(0.5f * std::abs(x) + 0.5f), 2.0f) == 0.0f ? 1.0f : -1.0f;
        const float turns = 0.5f * (x + 1.0f);
        x = 2.0f * (turns - std::floor(turns)) - 1.0f;
    }
    // The maximum keeps the root real where (x, y) lies outside the unit circle: (0.8, 0.8) gets z
    // = 0 and a vector longer than 1, whose dot product the caller clamps.
    return {x, y, side * std::sqrt(std::max(0.0f, 1.0f - x * x - y * y))};
}

/// 1 / integral of the lobe over the sphere, whose approximation loses all digits for narrow lobes.
float getGaussNormalization(float width)
{
    // The integral over a flat plane, 2 * pi * width^2. A width of 0.005 gives about 1.57e-4, and
    // so a factor of about 6366.
    if (width < 0.01f)
        return 1.0f / (2.0f * kPi * width * width);
    // At width 0.1, p is about 0.16076 and 2 * pi - 1 / p about 0.0627, close to the 0.0628 of the
    // flat plane.
    const float p =
        (((0.099737905f * width + 0.007946787f) * width + 0.15842627f) * width + 9.700369e-6f) * width +
        0.15915492f;
    return 1.0f / (2.0f * kPi - 1.0f / p);
}

// The counts and angles come from the file's information and say how to cut the parameter array
// into blocks and lobes. The angles have to ascend, because the search takes the first and last as
// its limits.
class GaussianBrdfModel : public FittableBrdfModel
{
public:
    GaussianBrdfModel(const BrdfModelInfo& info, int numParameters)
        : FittableBrdfModel({.type = base::SpecularModelType::Gaussian,
                             .variant = {},
                             .isAnisotropic = info.isAnisotropic,
                             .numLobeParameters = 0,
                             .numGaussParameters = numParameters}),
          numLobes_(info.numGaussLobes), lobeSize_(info.numGaussParams), thetaAngles_(info.gaussThetaAngles)
    {
    }

    /// The width of the widest lobe in the first block.
    float getEquivalentRoughness(const float* parameters) const override
    {
        // The counts are tested in the loop's condition, so unusable ones read nothing and give 0.
        // Stored widths are compared, not those mixed for a view.
        float widest = 0.0f;
        for (int i = 0; canEvaluate() && i < numLobes_; ++i)
            widest = std::max(widest, parameters[i * lobeSize_ + 2]);
        return widest;
    }
    float equivalentRoughnessToAlpha(float roughness) const override { return roughness; }

    // A width of 0 is below the limit in evaluateGaussianLobeSum, so these defaults reflect
    // nothing.
    void getDefaultLobeParameters(float* parameters) const override
    {
        std::fill_n(parameters, getNumGaussParameters(), 0.0f);
    }
    // The variables of the fit are the parameters themselves, hence a plain copy. The Fresnel
    // output is left unwritten.
    void restoreParametersFromBoundedOptimization(const float* variables, float* parameters, float*,
                                                  uint32_t) const override
    {
        std::copy_n(variables, getNumGaussParameters(), parameters);
    }
    void scaleLobeParameters(float*, float, uint32_t) const override { throwNotImplemented(); }
    float glossToRoughness(float) const override { throwNotImplemented(); }
    float roughnessToGloss(float) const override { throwNotImplemented(); }
    float getMaxGloss(uint32_t) const override { throwNotImplemented(); }
    float getMinGloss(uint32_t) const override { throwNotImplemented(); }

private:
    [[noreturn]] static void throwNotImplemented() { throw std::runtime_error("Not implemented"); }

    /// Files may count anything, even lobes without room for their parameters.
    bool canEvaluate() const { return getNumGaussParameters() > 0 && lobeSize_ >= 4; }

    float specularLobe(const DirectionPair& pair, const float* parameters) const override;

    /// `next` is the block of the next angle of the view, which has the share `share`.
    float evaluateGaussianLobeSum(const float* block, const float* next, float share, float rotation,
                                  const Vector3& light) const;

    const int numLobes_;
    const int lobeSize_;
    const std::vector<float> thetaAngles_;
};

float GaussianBrdfModel::evaluateGaussianLobeSum(const float* block, const float* next, float share,
                                                 float rotation, const Vector3& light) const
{
    const float cosine = std::cos(rotation);
    const float sine = std::sin(rotation);
    float sum = 0.0f;
    for (int i = 0; i < numLobes_; ++i, block += lobeSize_, next += lobeSize_) {
        // Mixes parameters, not results: centres at x = 0 and x = 0.2 with a share of 0.5 make one
        // lobe at 0.1, not two half ones.
        const auto parameter = [&](int k) { return (1.0f - share) * block[k] + share * next[k]; };
        const float width = parameter(2);
        // Has to come before the division by the width. Zero and negative widths both drop the
        // lobe.
        if (width < 1e-18f)
            continue;
        const Vector3 c = getLobeCentre(parameter(0), parameter(1));
        // Turns the centre by -rotation about the mirror direction: a quarter turn takes (1, 0) to
        // (0, -1).
        const Vector3 turned{c.x * cosine + c.y * sine, c.y * cosine - c.x * sine, c.z};
        // The distance is counted in widths. The lower limit of 0 makes lights more than 90
        // degrees away count as 90 degrees away.
        const float distance = std::acos(std::clamp(dotVector3(turned, light), 0.0f, 1.0f)) / width;
        sum += parameter(3) * std::exp(-0.5f * distance * distance) * getGaussNormalization(width);
    }
    return sum;
}

float GaussianBrdfModel::specularLobe(const DirectionPair& pair, const float* parameters) const
{
    if (!canEvaluate())
        return 0.0f;
    const Vector3 light = getMirrorCoordinates(pair);
    const std::vector<float>& angles = thetaAngles_;
    // A single block serves as its own neighbour, with a share of 0.
    if (angles.size() == 1)
        return evaluateGaussianLobeSum(parameters, parameters, 0.0f, pair.rotation, light);

    // Views outside the tabulated angles use the nearest block, without extrapolation.
    const float theta =
        std::min(std::max(std::acos(std::clamp(pair.cosView, -1.0f, 1.0f)), angles.front()), angles.back());
    // Widened before the multiplication, so that large counts don't overflow an int.
    const std::ptrdiff_t blockSize = std::ptrdiff_t{numLobes_} * lobeSize_;
    // `parameters` moves along with k and so points at the block of angles[k]. For angles 0, 0.5
    // and 1 and theta = 0.75, the search ends at k = 1 with a share of 0.5.
    for (size_t k = 0; k + 1 < angles.size(); ++k, parameters += blockSize)
        if (angles[k] <= theta && theta <= angles[k + 1]) {
            const float interval = angles[k + 1] - angles[k];
            // Two equal neighbouring angles would divide 0 by 0; the first block is taken then.
            const float share = interval > 0.0f ? (theta - angles[k]) / interval : 0.0f;
            return evaluateGaussianLobeSum(parameters, parameters + blockSize, share, pair.rotation, light);
        }
    // A NaN cosine lies in no interval and ends here.
    return 0.0f;
}

} // namespace

std::unique_ptr<FittableBrdfModel> makeGaussianModel(const BrdfModelInfo& info, int numParameters)
{
    return makeModel<GaussianBrdfModel>(info, numParameters);
}

} // namespace zel::brdf
