#include "decode/svbrdf/sampling_plan.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/logging.h"
#include "base/texel_wrapping.h"
#include "decode/svbrdf/tinted_color.h"

namespace zel::decode {

using items::Resource;
using P = RepresentationParameter;

TexelLayout::TexelLayout(const Svbrdf& svbrdf)
    : numChannels(static_cast<uint32_t>(svbrdf.colorSpec()->getNumChannels())),
      hasSheen(svbrdf.model()->hasSheen()), hasCoatColor(svbrdf.coatTransmission().hasTransmissionColor()),
      hasCoatRoughness(svbrdf.coatReflection().isRough())
{
    const brdf::LambertBasedBrdfModel& model = *svbrdf.model();
    size = kLobe;
    const auto place = [this](uint32_t count) { return std::exchange(size, size + count); };
    place(model.getNumLobeParameters() + model.getNumGaussParameters());
    fresnel = place(model.getNumFresnelParameters());
    diffuse = place(numChannels);
    specular = place(numChannels);
    sheenLobe = place(model.getNumSheenParameters());
    sheenColor = place(hasSheen ? numChannels : 0);
    transmission = place(numChannels);
    coatColor = place(hasCoatColor ? numChannels : 0);
    coatRoughness = place(hasCoatRoughness);
}

/// Turns resources into reads. What a resource can't deliver keeps its default.
class SamplingPlanBuilder
{
public:
    SamplingPlanBuilder(SamplingPlan& plan, const Svbrdf& svbrdf, base::TextureOrigin origin)
        : plan_(plan), svbrdf_(svbrdf), origin_(origin), extent_(svbrdf.getSizeMM())
    {
    }

    void build()
    {
        setDefaults();
        readBase();
        readLobes();
        if (svbrdf_.hasClearcoat())
            readCoat();
        if (isInvalid_)
            ZEL_LOG(
                base::engineLogger, Warning,
                "Invalid resources for given SVBRDF representation (e.g. wrong number of channels)! Ignoring "
                "respective resources.");
        finishConstants();
        // The texel's place is computed once for neighbouring reads that share it. Planes of one resource
        // keep their order, since they add up.
        std::ranges::stable_sort(
            plan_.reads_, {}, [](const auto& read) { return std::pair(read.grid.scaleU, read.grid.scaleV); });
        for (size_t i = 1; i < plan_.reads_.size(); ++i)
            plan_.reads_[i].sharesGrid = plan_.reads_[i].grid == plan_.reads_[i - 1].grid;
    }

private:
    using Step = SamplingPlan::Step;
    const TexelLayout& layout() const { return plan_.layout_; }

    void setDefaults()
    {
        std::vector<float>& texel = plan_.constants_;
        texel.assign(layout().size, 0.0f);
        texel[TexelLayout::kAlpha] = texel[TexelLayout::kSpecularAmount] = texel[TexelLayout::kCoatIor] =
            1.0f;
        texel[TexelLayout::kNormal + 2] = texel[TexelLayout::kCoatNormal + 2] = 1.0f;
        const auto fill = [&](uint32_t from, uint32_t to, float value) {
            std::fill(texel.begin() + from, texel.begin() + to, value);
        };
        fill(TexelLayout::kLobe, layout().fresnel, 0.5f);
        fill(layout().fresnel, layout().diffuse, 1.0f);
        fill(layout().specular, layout().sheenLobe, 1.0f);
        fill(layout().sheenLobe, layout().sheenColor, 0.5f);
        fill(layout().coatColor, layout().coatRoughness, 1.0f);
    }

    void readBase()
    {
        const ParameterTable& base = svbrdf_.parameters;
        const brdf::BrdfModelInfo& info = svbrdf_.modelInfo();
        plan_.numFresnel_ = svbrdf_.model()->getNumFresnelParameters();

        if (info.hasFresnel && info.fresnelVariant != base::FresnelVariant::Schlick1994ColoredNoSeparateF0)
            readValues(base[P::SpecularFresnel], layout().fresnel, plan_.numFresnel_);
        readColor(base[P::DiffuseColor], svbrdf_.diffuseColorFactor, layout().diffuse);
        readColor(base[P::TransmissionColor], nullptr, layout().transmission);
        readColor(base[P::SpecularColor], svbrdf_.specularColorFactor, layout().specular);
        readValues(firstOf({base[P::DiffuseNormal], base[P::SpecularNormal]}), TexelLayout::kNormal, 3);
        readValues(base[P::TransparencyAlpha], TexelLayout::kAlpha, 1);
        readValues(base[P::AnisotropicRotation], TexelLayout::kRotation, 1);
        if (info.hasEnergyCompensation)
            readValues(base[P::SpecularAmount], TexelLayout::kSpecularAmount, 1);
        if (layout().hasSheen) {
            readColor(base[P::SheenColor], nullptr, layout().sheenColor);
            readValues(base[P::SheenLobes], layout().sheenLobe, layout().sheenColor - layout().sheenLobe);
        }
    }

    void readLobes()
    {
        const ResourcePointer& lobes = svbrdf_.parameters[P::SpecularLobes];
        const ResourcePointer& table = svbrdf_.parameters[P::GaussianLobes];
        const uint32_t numLobeValues = svbrdf_.model()->getNumLobeParameters();
        const uint32_t numGaussValues = svbrdf_.model()->getNumGaussParameters();
        if (numGaussValues == 0) {
            readValues(lobes, TexelLayout::kLobe, numLobeValues);
            return;
        }
        if (!table)
            return;
        if (lobes && numLobeValues > 0)
            readRepeatingLast(*lobes, TexelLayout::kLobe, numLobeValues);

        // Each Gaussian lobe has a slice of the table.
        const auto numChannels = static_cast<uint32_t>(table->getNumChannels());
        const uint32_t numLobes = numChannels == 0 ? 0 : numGaussValues / numChannels;
        if (numLobes == 0 || table->getLevelExtent(0).depth < numLobes) {
            ZEL_LOG(base::engineLogger, Warning, "Invalid GaussianLobe resource");
            isInvalid_ = true;
            return;
        }
        for (uint32_t lobe = 0; lobe < numLobes; ++lobe)
            readValues(table, TexelLayout::kLobe + numLobeValues + lobe * numChannels, numChannels, lobe);
    }

    void readCoat()
    {
        const ParameterTable& base = svbrdf_.parameters;
        const ParameterTable& coat = svbrdf_.coatParameters;
        const brdf::CoatingSpec& spec = svbrdf_.coatingSpec();
        readValues(firstOf({base[P::ClearCoatNormal], coat[P::TransmissionNormal], coat[P::SpecularNormal]}),
                   TexelLayout::kCoatNormal, 3);
        readValues(firstOf({base[P::ClearCoatIor], coat[P::TransmissionIor], coat[P::SpecularIor]}),
                   TexelLayout::kCoatIor, 1);
        if (layout().hasCoatColor)
            readColor(coat[P::TransmissionColor], nullptr, layout().coatColor);
        if (layout().hasCoatRoughness)
            readValues(coat[P::SpecularLobes], layout().coatRoughness, 1);
        if (!spec.reflectionModel.empty() &&
            spec.transmissionVariant != base::TransmissionModelVariant::DSPBR2020x &&
            spec.transmissionModel != base::TransmissionModelType::GGX)
            readValues(coat[P::InternalReflectionAmount], TexelLayout::kInternalReflection, 1);
    }

    void finishConstants()
    {
        const ParameterTable& base = svbrdf_.parameters;
        SamplingPlan::Finish all{true, true, false};
        if (!base[P::SpecularColor] && !svbrdf_.specularColorFactor && plan_.numFresnel_ > 0 &&
            !svbrdf_.model()->hasNormalizedFresnel())
            all.specular = true;
        const auto isSampled = [this](uint32_t place) {
            return std::ranges::any_of(plan_.reads_, [&](const auto& read) { return read.target == place; });
        };
        plan_.finish_ = {isSampled(TexelLayout::kNormal), isSampled(TexelLayout::kAlpha),
                         all.specular && plan_.numFresnel_ > 0 && isSampled(layout().fresnel)};
        all.specular = all.specular && !plan_.finish_.specular;
        plan_.finish(all, plan_.constants_.data());
    }

    static ResourcePointer firstOf(std::initializer_list<ResourcePointer> resources)
    {
        const auto* found =
            std::ranges::find_if(resources, [](const auto& resource) { return resource != nullptr; });
        return found == resources.end() ? nullptr : *found;
    }

    // Kinds of resources.

    /// Plain numbers. A single channel serves any count.
    void readValues(const ResourcePointer& resource, uint32_t target, uint32_t count, uint64_t slice = 0)
    {
        if (!resource || count == 0)
            return;
        const uint64_t numChannels = resource->getNumChannels();
        if (numChannels == 1 && count > 1)
            append(*resource, Step::Transform, 1, target, count, std::vector<float>(count, 1.0f), slice);
        else if (numChannels >= count)
            append(*resource, Step::Copy, count, target, count, {}, slice);
        else
            isInvalid_ = true;
    }

    /// Lobes beyond the resource's channels are like its last one.
    void readRepeatingLast(const Resource& resource, uint32_t target, uint32_t count)
    {
        const uint32_t numInputs =
            static_cast<uint32_t>(std::min<uint64_t>(resource.getNumChannels(), count));
        if (numInputs == 0)
            return;
        std::vector<float> rows(numInputs * count, 0.0f);
        for (uint32_t i = 0; i < count; ++i)
            rows[std::min(i, numInputs - 1) * count + i] = 1.0f;
        append(resource, Step::Transform, numInputs, target, count, std::move(rows), 0);
    }

    /// A colour in the target specification, times a constant tint.
    void readColor(const ResourcePointer& resource, const ResourcePointer& tint, uint32_t target)
    {
        const color::ColorSpecPointer& spec = svbrdf_.colorSpec();
        if (!resource) {
            if (std::vector<float> factor(layout().numChannels);
                tint && tint->sampleColorAt(factor, {}, {}, spec))
                for (uint32_t i = 0; i < factor.size(); ++i)
                    plan_.constants_[target + i] *= factor[i];
            return;
        }
        Resource::Route route = getTintedColorTransform(*resource, tint.get(), spec);
        isInvalid_ = isInvalid_ || !route.exists;
        if (!route.exists && tint)
            route = getTintedColorTransform(*resource, nullptr, spec);
        if (route.transform)
            readConvertedColor(*resource, *route.transform, target);
        else if (route.exists)
            readValues(resource, target, layout().numChannels);
    }

    void readConvertedColor(const Resource& resource, const color::ColorTransform& transform, uint32_t target)
    {
        const color::FloatMatrix matrix = computeTransformMatrix(transform);
        const auto numInputs = static_cast<uint32_t>(matrix.rows());
        const auto numOutputs = static_cast<uint32_t>(matrix.cols());
        if (numOutputs != layout().numChannels || resource.getNumChannels() < numInputs)
            isInvalid_ = true;
        else if (numInputs == numOutputs && matrix.isDiagonal(0.0f))
            append(resource, Step::Scale, numInputs, target, numOutputs, diagonalOf(matrix), 0);
        else
            append(resource, Step::Transform, numInputs, target, numOutputs,
                   {matrix.data(), matrix.data() + matrix.size()}, 0);
    }

    static std::vector<float> diagonalOf(const color::FloatMatrix& matrix)
    {
        std::vector<float> values(matrix.rows());
        Eigen::VectorXf::Map(values.data(), matrix.rows()) = matrix.diagonal();
        return values;
    }

    // Reads.

    void append(const Resource& resource, Step step, uint32_t numInputs, uint32_t target, uint32_t numOutputs,
                std::vector<float> factors, uint64_t slice)
    {
        std::vector<SamplingPlan::Read> reads;
        size_t firstFactor = plan_.factors_.size();
        plan_.factors_.insert(plan_.factors_.end(), factors.begin(), factors.end());
        bool isConstant = true;
        for (const Resource::Plane& plane : resource.planes) {
            if (plane.levels->empty() || plane.levels->front().isEmpty() || numInputs == 0)
                continue;
            const base::Texture<float>& texture = plane.levels->front();
            const auto count = static_cast<uint32_t>(std::min<uint64_t>(numInputs, texture.channels()));
            const uint32_t numWritten = step == Step::Transform ? numOutputs : count;
            reads.push_back({step, step == Step::Transform && !reads.empty(), gridOf(resource, texture),
                             false, texture.pixel(0, 0, std::min(slice, texture.depth() - 1)),
                             static_cast<uint32_t>(texture.channels()), count, numWritten, target,
                             firstFactor});
            numInputs -= count;
            target += step == Step::Transform ? 0 : count;
            firstFactor += step == Step::Transform ? size_t{count} * numOutputs : count;
            isConstant = isConstant && texture.width() * texture.height() == 1;
            plan_.levels_.push_back(plane.levels);
        }
        if (!isConstant)
            plan_.reads_.insert(plan_.reads_.end(), reads.begin(), reads.end());
        else
            for (const auto& read : reads)
                plan_.execute(read, read.texels, plan_.constants_.data());
    }

    SamplingPlan::Grid gridOf(const Resource& resource, const base::Texture<float>& texture) const
    {
        const auto scale = [](double extent, double size) {
            return size > 0 && extent > 0 ? extent / size : 1.0;
        };
        return {scale(extent_.width, resource.widthMM),
                scale(extent_.height, resource.heightMM) * (resource.hasOtherOrigin(origin_) ? -1.0 : 1.0),
                texture.width(), texture.height()};
    }

    SamplingPlan& plan_;
    const Svbrdf& svbrdf_;
    const base::TextureOrigin origin_;
    const items::SizeMM extent_;
    bool isInvalid_ = false;
};

SamplingPlan::SamplingPlan(const Svbrdf& svbrdf, base::TextureOrigin origin)
    : layout_(svbrdf), normalExaggeration_(svbrdf.normalExaggeration)
{
    SamplingPlanBuilder(*this, svbrdf, origin).build();
}

void SamplingPlan::sample(float u, float v, float* __restrict texel) const
{
    std::copy(constants_.begin(), constants_.end(), texel);
    uint64_t index = 0;
    for (const Read& read : reads_) {
        if (!read.sharesGrid) {
            const auto [scaleU, scaleV, width, height] = read.grid;
            index = base::texelAt(base::wrapTextureCoordinate(v * scaleV), height) * width +
                    base::texelAt(base::wrapTextureCoordinate(u * scaleU), width);
        }
        execute(read, read.texels + index * read.stride, texel);
    }
    finish(finish_, texel);
}

inline void SamplingPlan::execute(const Read& read, const float* __restrict source,
                                  float* __restrict texel) const
{
    float* __restrict target = texel + read.target;
    const float* __restrict factors = factors_.data() + read.factors;
    if (read.step == Step::Copy) {
        // Compilers call memcpy for the loop, which takes longer than to copy the usual one or three values.
        if (read.numInputs == 1) {
            target[0] = source[0];
        } else if (read.numInputs == 3) {
            target[0] = source[0];
            target[1] = source[1];
            target[2] = source[2];
        } else {
            std::copy_n(source, read.numInputs, target);
        }
    } else if (read.step == Step::Scale) {
        for (uint32_t i = 0; i < read.numInputs; ++i)
            target[i] = source[i] * factors[i];
    } else {
        if (!read.adds)
            std::fill_n(target, read.numOutputs, 0.0f);
        for (uint32_t i = 0; i < read.numInputs; ++i, factors += read.numOutputs)
            for (uint32_t k = 0; k < read.numOutputs; ++k)
                target[k] += source[i] * factors[k];
    }
}

namespace {

/// Turns a normal away from the surface's own.
brdf::Vector3 exaggerate(const brdf::Vector3& normal, float amount)
{
    constexpr float kRightAngle = 0.5f * brdf::kPi;
    const float theta = std::acos(std::clamp(normal.z, -1.0f, 1.0f));
    const float phi = std::atan2(normal.y, normal.x);
    const float turned = kRightAngle * std::pow(theta / kRightAngle, 1.0f - amount);
    return {std::cos(phi) * std::sin(turned), std::sin(phi) * std::sin(turned), std::cos(turned)};
}

} // namespace

inline void SamplingPlan::finish(const Finish& finish, float* texel) const
{
    if (finish.normal) {
        float* n = texel + TexelLayout::kNormal;
        brdf::Vector3 normal = brdf::normalizeVector3({n[0], n[1], n[2]});
        if (normalExaggeration_ != 0.0f)
            normal = exaggerate(normal, normalExaggeration_);
        n[0] = normal.x;
        n[1] = normal.y;
        n[2] = normal.z;
    }
    if (finish.alpha)
        texel[TexelLayout::kAlpha] = std::clamp(texel[TexelLayout::kAlpha], 0.0f, 1.0f);
    if (finish.specular && (numFresnel_ == 1 || numFresnel_ == layout_.numChannels))
        for (uint32_t c = 0; c < layout_.numChannels; ++c) {
            const float f0 = texel[layout_.fresnel + (numFresnel_ == 1 ? 0 : c)];
            texel[layout_.specular + c] /= f0 == 0.0f ? 1.0f : f0;
        }
}

} // namespace zel::decode
