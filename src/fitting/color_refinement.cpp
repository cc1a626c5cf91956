#include "brdf/bounded_parameters.h"
#include "fitting/color_fitting_steps.h"
#include "fitting/fitting_cost_function.h"

namespace zel::fitting {
namespace {

/// The parameters are the diffuse colour, the specular one or its single coefficient, and that of a sheen.
class ColorFitCostFunction final : public minimizer::NonlinearCostFunction
{
public:
    ColorFitCostFunction(const brdf::LambertBasedBrdfModel& model,
                         const std::vector<BrdfSampleRecord>& samples, const FittingData& data,
                         bool hasSharedSpecular)
        : model_(model), samples_(samples), current_(data), hasSharedSpecular_(hasSharedSpecular)
    {
    }

    std::vector<float> packParameters(const FittingData& data) const
    {
        std::vector<float> x(data.diffuseColor.begin(), data.diffuseColor.end());
        if (hasSharedSpecular_)
            x.push_back(meanOfChannels(data.specularColor));
        else
            x.insert(x.end(), data.specularColor.begin(), data.specularColor.end());
        if (model_.hasSheen())
            x.insert(x.end(), data.sheenColor.begin(), data.sheenColor.end());
        return x;
    }
    void unpackParameters(const float* x, FittingData& data) const
    {
        // A colour's mean is at most 1, so that one channel may reach three times that.
        const auto limit = [](float value, float upper) {
            return brdf::transformBoundedParameter(value, 0.0f, upper, brdf::BoundMapping::Reflect);
        };
        const float specularLimit = model_.getSpecularUpperLimit(-1.0f);
        for (float& channel : data.diffuseColor)
            channel = limit(*x++, 3.0f);
        if (hasSharedSpecular_)
            data.specularColor.fill(limit(*x++, specularLimit));
        else
            for (float& channel : data.specularColor)
                channel = limit(*x++, 3.0f * specularLimit);
        if (model_.hasSheen())
            for (float& channel : data.sheenColor)
                channel = limit(*x++, 3.0f);
    }

    void setParameters(const float* x) override { unpackParameters(x, current_); }
    int64_t getNumResiduals() const override { return static_cast<int64_t>(samples_.size()) + kNumZeros; }
    void evaluateResiduals(float* out, int) override
    {
        Xyz diffuse = current_.diffuseColor;
        for (float& channel : diffuse)
            channel *= current_.diffuseFactor;
        brdf::TexelParameters texel;
        texel.normal = current_.normal;
        texel.rotation = current_.rotation;
        texel.diffuse = diffuse.data();
        texel.specular = current_.specularColor.data();
        texel.lobe = current_.lobe.data();
        texel.fresnel = current_.fresnelOrNull();
        texel.sheenColor = current_.sheenColor.data();
        texel.sheenLobe = current_.sheenLobe.empty() ? nullptr : current_.sheenLobe.data();
        for (const BrdfSampleRecord& sample : samples_) {
            Xyz seen{};
            for (const auto& [direction, weight] : sample.lights) {
                Xyz color;
                model_.evaluateBrdfTermsBatch(texel, direction, sample.view, color.data(), color.size());
                for (int c = 0; c < 3; ++c)
                    seen[c] += weight * color[c];
            }
            const Xyz actual = xyzToLab(seen);
            const Xyz expected = xyzToLab({sample.channels[0], sample.channels[1], sample.channels[2]});
            for (int c = 0; c < 3; ++c)
                *out++ = sample.weight * (actual[c] - expected[c]);
        }
        std::fill_n(out, 3 * kNumZeros, 0.0f);
    }

private:
    /// With these, the minimizer has as many residuals as parameters even for a single sample.
    static constexpr int kNumZeros = 2;

    const brdf::LambertBasedBrdfModel& model_;
    const std::vector<BrdfSampleRecord>& samples_;
    FittingData current_;
    const bool hasSharedSpecular_;
};

} // namespace

void ColorFittingStep::refineColors(const BrdfInputSamples& samples, FittingData& data)
{
    constexpr int kMaxEvaluations = 200; // for each parameter

    ColorFitCostFunction cost(model_, samples.colors(), data, options_.hasSharedSpecular);
    std::vector<float> x = cost.packParameters(data);
    report_.iterations += minimizer::createNonlinearMinimizer(cost, static_cast<int>(x.size()), 3)
                              ->minimize(x.data(), kTolerance, kMaxEvaluations);
    cost.unpackParameters(x.data(), data);
}

} // namespace zel::fitting
