/*
 * Refines the colours with a nonlinear minimizer that evaluates the whole model for each sample,
 * and so also covers a sheen, which the linear fit refuses. refineColors packs the colours into
 * one parameter vector, the minimizer alternates between setting parameters and asking for
 * residuals, and the result is unpacked into the fit's data. packParameters and unpackParameters
 * have to agree on the order of the parameters.
 */
#include "brdf/bounded_parameters.h"
#include "fitting/color_fitting_steps.h"
#include "fitting/fitting_cost_function.h"

namespace zel::fitting {
namespace {

/// The parameters are the diffuse colour, the specular one or its single coefficient, and that of a sheen.
class ColorFitCostFunction final : public minimizer::NonlinearCostFunction
{
public:
    // Copies `data`, whose normal, lobe and F0 stay constant during the fit. Model, metric and
    // samples are held by reference and have to outlive this object.
    ColorFitCostFunction(const brdf::FittableBrdfModel& model, const FitMetric& metric,
                         const BrdfInputSamples& samples, const FittingData& data, bool hasSharedSpecular)
        : model_(model), metric_(metric), samples_(samples), seen_(metric, samples.colors()),
          channelWeights_(samples.channelWeights()), current_(data), hasSharedSpecular_(hasSharedSpecular)
    {
    }

    // Three channels give 6 parameters, 4 with a shared coefficient, and 3 more with a sheen. The
    // colours go in as they are, without an inverse of the mapping in unpackParameters.
    std::vector<float> packParameters(const FittingData& data) const
    {
        std::vector<float> x(data.diffuseColor.begin(), data.diffuseColor.end());
        if (hasSharedSpecular_)
            x.push_back(samples_.toScalar(data.specularColor));
        else
            x.insert(x.end(), data.specularColor.begin(), data.specularColor.end());
        if (model_.hasSheen())
            x.insert(x.end(), data.sheenColor.begin(), data.sheenColor.end());
        return x;
    }
    void unpackParameters(const float* x, FittingData& data) const
    {
        // The minimizer knows no bounds. Mapping each value into 0 to `upper` here lets it step
        // anywhere while the model sees only colours within the limits.
        const auto limit = [](float value, float upper) {
            return brdf::transformBoundedParameter(value, 0.0f, upper, brdf::BoundMapping::Reflect);
        };
        // It is a colour's brightness that has the limit. Alone, a channel may reach more.
        const auto limitColor = [&](std::vector<float>& color, float brightest) {
            // A channel weight of 0.25 and a limit of 1 let the channel reach 4. The loop moves
            // `x` on, so the order of the limitColor calls is the layout of the parameters.
            for (size_t c = 0; c < color.size(); ++c)
                color[c] = limit(*x++, brightest / channelWeights_[c]);
        };
        const float specularLimit = model_.getSpecularUpperLimit(-1.0f);
        limitColor(data.diffuseColor, 1.0f);
        if (hasSharedSpecular_)
            std::ranges::fill(data.specularColor, limit(*x++, specularLimit));
        else
            limitColor(data.specularColor, specularLimit);
        if (model_.hasSheen())
            limitColor(data.sheenColor, 1.0f);
    }

    void setParameters(const float* x) override { unpackParameters(x, current_); }
    // Counts blocks of `blockSize` values. One sample with three channels gives (1 + 2) * 3 = 9
    // residuals, just enough for the 9 parameters of a model with sheen.
    int64_t getNumResiduals() const override { return static_cast<int64_t>(seen_.size()) + kNumZeros; }
    void evaluateResiduals(float* out, int blockSize) override
    {
        // The factor goes on a copy. Applied to current_, it would pile up with each evaluation
        // that follows the same setParameters.
        std::vector<float> diffuse = current_.diffuseColor;
        for (float& channel : diffuse)
            channel *= current_.diffuseFactor;
        brdf::TexelParameters texel;
        texel.normal = current_.normal;
        texel.rotation = current_.rotation;
        // The texel holds plain pointers into `diffuse` and current_, which must not be resized
        // before the loop ends.
        texel.diffuse = diffuse.data();
        texel.specular = current_.specularColor.data();
        texel.lobe = current_.lobe.data();
        texel.fresnel = current_.fresnelOrNull();
        texel.sheenColor = current_.sheenColor.data();
        texel.sheenLobe = current_.sheenLobe.empty() ? nullptr : current_.sheenLobe.data();
        std::vector<float> color(diffuse.size()), model(diffuse.size());
        for (size_t i = 0; i < seen_.size(); ++i) {
            const BrdfSampleRecord& sample = samples_.colors()[i];
            std::ranges::fill(model, 0.0f);
            // A sample can have several weighted light directions, and their sum is what gets
            // compared with the colour seen.
            for (const auto& [direction, weight] : sample.lights) {
                model_.evaluateBrdfTermsBatch(texel, direction, sample.view, color.data(), color.size());
                for (size_t c = 0; c < color.size(); ++c)
                    model[c] += weight * color[c];
            }
            metric_.computeResiduals(seen_[i], model.data(), out);
            out += blockSize;
        }
        // `out` stands behind the last sample here. The zeros fill the remaining blocks and add
        // nothing to the squared error.
        std::fill_n(out, kNumZeros * blockSize, 0.0f);
    }

private:
    /// With these, the minimizer has as many residuals as parameters even for a single sample.
    static constexpr int kNumZeros = 2;

    const brdf::FittableBrdfModel& model_;
    const FitMetric& metric_;
    const BrdfInputSamples& samples_;
    const MetricSamples seen_;
    const std::vector<float> channelWeights_;
    FittingData current_;
    const bool hasSharedSpecular_;
};

} // namespace

void ColorFittingStep::refineColors(const BrdfInputSamples& samples, FittingData& data)
{
    constexpr int kMaxEvaluations = 200; // for each parameter

    ColorFitCostFunction cost(model_, metric_, samples, data, options_.hasSharedSpecular);
    std::vector<float> x = cost.packParameters(data);
    report_.iterations += minimizer::createNonlinearMinimizer(cost, static_cast<int>(x.size()),
                                                              static_cast<int>(samples.maxChannels()))
                              ->minimize(x.data(), kTolerance, kMaxEvaluations);
    // The minimizer leaves raw parameters in `x`, which can lie outside the limits. Only unpacking
    // them turns them into valid colours, the same ones that the residuals were computed from.
    cost.unpackParameters(x.data(), data);
}

} // namespace zel::fitting
