// How a sampling plan comes from an SVBRDF's resources.

#include <functional>
#include <span>

#include "base/logging.h"
#include "decode/svbrdf/sampling_plan.h"
#include "decode/svbrdf/tinted_color.h"

namespace zel::decode {

using brdf::Vector3;
using items::Resource;
using P = RepresentationParameter;

/// Turns resources into reads. What a resource can't deliver keeps its default.
class SamplingPlanBuilder
{
public:
    SamplingPlanBuilder(SamplingPlan& plan, const Svbrdf& svbrdf, base::TextureOrigin origin)
        : plan_(plan), svbrdf_(svbrdf), origin_(origin), extent_(svbrdf.getSizeMM())
    {
    }

    // The order matters. Defaults come first because constant textures overwrite them in place.
    // The finishing steps ask which parts still have reads, so they must run before placeReads
    // drops the reads that need no work per texel.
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
        finishSpecular();
        finishNormals();
        placeReads();
        // Looked at after placeReads, so that a plan whose textures all lie ready on one grid
        // takes the quick path in withTexel.
        plan_.isComputed_ =
            !plan_.reads_.empty() || plan_.dividesByFresnel_ || plan_.normalExaggeration_ != 0.0f;
    }

private:
    using Step = SamplingPlan::Step;
    const TexelPrefetchLayout& layout() const { return plan_.layout_; }
    uint32_t count(TexelPart part) const { return layout().count[part]; }
    std::span<float> constant(TexelPart part)
    {
        return {plan_.constants_.data() + layout().first[part], count(part)};
    }
    // A part without reads is the same everywhere, since textures of one texel go straight into
    // the constants. After placeReads this no longer holds, because ready parts have lost their
    // reads.
    bool varies(TexelPart part) const
    {
        return std::ranges::any_of(plan_.reads_, [part](const auto& read) { return read.part == part; });
    }

    void setDefaults()
    {
        constexpr struct
        {
            TexelPart part;
            P parameter;
            bool inCoat = false;
        } kParts[] = {
            {TexelPart::Alpha, P::TransparencyAlpha},
            {TexelPart::Rotation, P::AnisotropicRotation},
            {TexelPart::SpecularAmount, P::SpecularAmount},
            {TexelPart::CoatIor, P::TransmissionIor, true},
            {TexelPart::InternalReflection, P::InternalReflectionAmount, true},
            {TexelPart::Lobe, P::SpecularLobes},
            {TexelPart::Fresnel, P::SpecularFresnel},
            {TexelPart::Diffuse, P::DiffuseColor},
            {TexelPart::Specular, P::SpecularColor},
            {TexelPart::SheenLobe, P::SheenLobes},
            {TexelPart::SheenColor, P::SheenColor},
            {TexelPart::Transmission, P::TransmissionColor},
            {TexelPart::CoatColor, P::TransmissionColor, true},
            {TexelPart::CoatRoughness, P::SpecularLobes, true},
        };
        // The size must stay fixed from here on: places_ and the copying read for lobes keep
        // pointers into this buffer. Moving the plan keeps them valid, as a moved vector hands
        // over its storage.
        plan_.constants_.resize(layout().size);
        for (const auto& [part, parameter, inCoat] : kParts)
            std::ranges::fill(constant(part), nodes::getDefaultParameterValue(parameter, inCoat));
        for (const TexelPart part : {TexelPart::Normal, TexelPart::CoatNormal})
            plan_.setVector(part, {0, 0, 1}, plan_.constants_.data());
    }

    void readBase()
    {
        const ParameterTable& base = svbrdf_.parameters;
        readValues(svbrdf_.getFresnelResource(), TexelPart::Fresnel);
        readColor(base[P::DiffuseColor], svbrdf_.diffuseColorFactor, TexelPart::Diffuse);
        readColor(base[P::TransmissionColor], nullptr, TexelPart::Transmission);
        readColor(base[P::SpecularColor], svbrdf_.specularColorFactor, TexelPart::Specular);
        readValues(base[P::DiffuseNormal] ? base[P::DiffuseNormal] : base[P::SpecularNormal],
                   TexelPart::Normal);
        readValues(base[P::TransparencyAlpha], TexelPart::Alpha);
        readValues(base[P::AnisotropicRotation], TexelPart::Rotation);
        if (svbrdf_.modelInfo().hasEnergyCompensation)
            readValues(base[P::SpecularAmount], TexelPart::SpecularAmount);
        if (svbrdf_.model()->hasSheen()) {
            readColor(base[P::SheenColor], nullptr, TexelPart::SheenColor);
            readValues(base[P::SheenLobes], TexelPart::SheenLobe);
        }
    }

    void readLobes()
    {
        const ResourcePointer& lobes = svbrdf_.parameters[P::SpecularLobes];
        const ResourcePointer& table = svbrdf_.parameters[P::GaussianLobes];
        const uint32_t numLobeValues = svbrdf_.model()->getNumLobeParameters();
        if (svbrdf_.model()->getNumGaussParameters() == 0) {
            readValues(lobes, TexelPart::Lobe);
        } else if (table) {
            // Runs ahead of the lobe reads, which may fill some values only, and moves the whole
            // part into the computed texel. Constant lobe textures still arrive, since they are
            // written into the constants that this read copies.
            plan_.reads_.push_back(makeCopyOfConstants(TexelPart::Lobe));
            if (lobes && numLobeValues > 0)
                readRepeatingLast(*lobes, {TexelPart::Lobe, 0, numLobeValues});
            readGaussianLobes(*table, numLobeValues);
        }
    }

    /// Files have a plane for each lobe, which holds its values for one view angle after the other. The model
    /// wants all lobes of an angle together. Tables of a single plane have a slice for each lobe.
    void readGaussianLobes(const Resource& table, uint32_t firstValue)
    {
        const uint32_t numValues = svbrdf_.model()->getNumGaussParameters();
        const bool hasPlanes = table.planes.size() > 1;
        const auto numChannels = static_cast<uint32_t>(
            hasPlanes ? table.getNumChannels() / table.planes.size() : table.getNumChannels());
        // No channels count as no lobes, which avoids a division by zero and ends in the warning
        // below.
        const uint32_t numLobes = numChannels == 0 ? 0 : numValues / numChannels;
        if (numLobes == 0 || (hasPlanes ? table.planes.size() : table.getLevelExtent(0).depth) < numLobes) {
            ZEL_LOG(base::engineLogger, Warning, "Invalid GaussianLobe resource");
            isInvalid_ = true;
            return;
        }
        const auto numAngles = static_cast<uint32_t>(svbrdf_.modelInfo().gaussThetaAngles.size());
        // The number of values a lobe has for one angle. Channels that don't divide evenly by the
        // angles are copied as one block per lobe.
        const uint32_t size = numChannels % numAngles == 0 ? numChannels / numAngles : numChannels;
        for (uint32_t lobe = 0; lobe < numLobes; ++lobe) {
            const Source first = hasPlanes ? Source{0, lobe * numChannels} : Source{lobe, 0};
            // For 2 lobes, 3 angles and 6 channels a lobe, size is 2. Lobe 1 at the second angle
            // (channel 2) goes to firstValue + 2 * 2 + 1 * 2, the seventh Gaussian value, right
            // after lobe 0 of that angle.
            for (uint32_t channel = 0; channel < numChannels; channel += size)
                append(table, Step::Copy, size,
                       {TexelPart::Lobe, firstValue + channel * numLobes + lobe * size, size}, {},
                       {first.slice, first.channel + channel});
        }
    }

    void readCoat()
    {
        const ParameterTable& coat = svbrdf_.coatParameters;
        readValues(svbrdf_.getCoatNormalResource(), TexelPart::CoatNormal);
        readValues(svbrdf_.getCoatIorResource(), TexelPart::CoatIor);
        if (layout().has(TexelPart::CoatColor))
            readColor(coat[P::TransmissionColor], nullptr, TexelPart::CoatColor);
        readValues(coat[P::SpecularLobes], TexelPart::CoatRoughness);
        if (svbrdf_.hasInternalReflection())
            readValues(coat[P::InternalReflectionAmount], TexelPart::InternalReflection);
    }

    // What depends on several values of a texel. Constants are finished here.

    /// Without a specular colour, F0 leaves the Fresnel factor.
    void finishSpecular()
    {
        const uint32_t numFresnel = count(TexelPart::Fresnel);
        // Skipped when there is a specular colour or tint, when the model's Fresnel is normalised
        // already, or when the F0 values can't be matched to channels: one value serves all,
        // otherwise the counts must agree.
        if (svbrdf_.parameters[P::SpecularColor] || svbrdf_.specularColorFactor ||
            svbrdf_.model()->hasNormalizedFresnel() ||
            (numFresnel != 1 && numFresnel != count(TexelPart::Specular)))
            return;
        // An F0 that varies has to be divided out for each texel. A constant one is divided out
        // here once, in place in the constants.
        plan_.dividesByFresnel_ = varies(TexelPart::Fresnel);
        float* specular = constant(TexelPart::Specular).data();
        if (!plan_.dividesByFresnel_)
            plan_.divideByFresnel(specular, constant(TexelPart::Fresnel).data(), specular);
    }

    void finishNormals()
    {
        for (const TexelPart part : {TexelPart::Normal, TexelPart::CoatNormal})
            if (!varies(part)) {
                // Normals without reads get unit length here, so that hasUnitNormals_ depends on
                // the textures alone.
                const Vector3 normal = normalizeVector3(vectorAt(constant(part).data()));
                plan_.setVector(part, normal, plan_.constants_.data());
            }
        plan_.hasUnitNormals_ = std::ranges::all_of(plan_.reads_, [](const auto& read) {
            const bool isNormal = read.part == TexelPart::Normal || read.part == TexelPart::CoatNormal;
            return !isNormal || (read.step == Step::Refer && holdsUnitVectors(read));
        });
        plan_.normalExaggeration_ = svbrdf_.normalExaggeration;
    }

    static bool holdsUnitVectors(const SamplingPlan::Read& read)
    {
        const float* end = read.texels + read.stride * read.grid.width * read.grid.height;
        for (const float* n = read.texels; n != end; n += read.stride)
            if (!isUnitOrZero(vectorAt(n)))
                return false;
        return true;
    }

    /// Settles what every texel is read from. Parts that lie ready in textures of the commonest grid need no
    /// read of their own.
    void placeReads()
    {
        const auto countOf = [this](const TexelGrid& grid) {
            return std::ranges::count(plan_.reads_, grid, &SamplingPlan::Read::grid);
        };
        // Takes the grid with the most reads; on a tie the one that was read first wins. Without
        // reads the default grid of one texel stays.
        if (!plan_.reads_.empty())
            plan_.grid_ =
                std::ranges::max(plan_.reads_, {}, [&](const auto& read) { return countOf(read.grid); }).grid;
        const float* constants = plan_.constants_.data();
        // Every part starts at its constant, with stride 0 so that the texel number doesn't
        // matter. The loop below replaces those that lie ready in a texture.
        for (size_t i = 0; i < layout().first.size(); ++i)
            plan_.places_.at(i) = {reinterpret_cast<uintptr_t>(constants + layout().first.at(i)), 0};
        for (SamplingPlan::Read& read : plan_.reads_) {
            read.isOnCommonGrid = read.grid == plan_.grid_;
            if (liesReady(read))
                plan_.places_[read.part] = {reinterpret_cast<uintptr_t>(read.texels),
                                            read.stride * sizeof(float)};
        }
        std::erase_if(plan_.reads_, liesReady);
    }
    static bool liesReady(const SamplingPlan::Read& read)
    {
        // A view has one texel number for all parts, so a stored part on another grid still needs
        // a read that works out its own number.
        return read.isOnCommonGrid && read.step == Step::Refer;
    }

    // Kinds of resources.

    /// Some values of a part.
    struct Target
    {
        TexelPart part;
        // Relative to the start of the part, not of the texel.
        uint32_t first, count;
    };
    Target whole(TexelPart part) const { return {part, 0, count(part)}; }

    /// Plain numbers. A single channel serves any count.
    void readValues(const ResourcePointer& resource, TexelPart part)
    {
        const Target target = whole(part);
        if (!resource || target.count == 0)
            return;
        const uint64_t numChannels = resource->getNumChannels();
        // A single channel for three values becomes one input with the factors 1, 1, 1, which
        // repeats it. Channels beyond the count are ignored; too few, other than one, leave the
        // default.
        if (numChannels == 1 && target.count > 1)
            append(*resource, Step::Transform, 1, target, std::vector<float>(target.count, 1.0f));
        else if (numChannels >= target.count)
            append(*resource, Step::Copy, target.count, target);
        else
            isInvalid_ = true;
    }

    /// Values beyond the resource's channels are like its last one.
    void readRepeatingLast(const Resource& resource, const Target& target)
    {
        const uint32_t numInputs =
            static_cast<uint32_t>(std::min<uint64_t>(resource.getNumChannels(), target.count));
        if (numInputs == 0)
            return;
        std::vector<float> rows(numInputs * target.count, 0.0f);
        // Two channels for four values give the rows 1 0 0 0 and 0 1 1 1: the second channel fills
        // values 1 to 3.
        for (uint32_t i = 0; i < target.count; ++i)
            rows[std::min(i, numInputs - 1) * target.count + i] = 1.0f;
        append(resource, Step::Transform, numInputs, target, rows);
    }

    /// A colour in the target specification, times a constant tint.
    void readColor(const ResourcePointer& resource, const ResourcePointer& tint, TexelPart part)
    {
        const color::ColorSpecPointer& spec = svbrdf_.colorSpec();
        if (!resource) {
            // Without a resource the tint scales the default, once for all texels. If it can't be
            // sampled, the default stays as it is.
            if (std::vector<float> factor(count(part)); tint && tint->sampleColorAt(factor, {}, {}, spec))
                std::ranges::transform(constant(part), factor, constant(part).begin(), std::multiplies());
            return;
        }
        Resource::Route route = getTintedColorTransform(*resource, tint.get(), spec);
        isInvalid_ = isInvalid_ || !route.exists;
        // When the tint is what rules out a route, the colour is read without it; the warning in
        // build still comes.
        if (!route.exists && tint)
            route = getTintedColorTransform(*resource, nullptr, spec);
        if (route.transform)
            readConvertedColor(*resource, *route.transform, part);
        else if (route.exists)
            readValues(resource, part);
    }

    void readConvertedColor(const Resource& resource, const color::ColorTransform& transform, TexelPart part)
    {
        // Rows are inputs and columns are outputs. execute reads the factors one row after the
        // other, so the matrix's storage has to run the same way.
        const color::FloatMatrix matrix = computeTransformMatrix(transform);
        const auto numInputs = static_cast<uint32_t>(matrix.rows());
        const auto numOutputs = static_cast<uint32_t>(matrix.cols());
        // A diagonal matrix takes one product a channel instead of a full sum. The tolerance of 0
        // demands exact zeros beside the diagonal, so that no small contribution between channels
        // is lost.
        if (numOutputs != count(part) || resource.getNumChannels() < numInputs)
            isInvalid_ = true;
        else if (numInputs == numOutputs && matrix.isDiagonal(0.0f))
            append(resource, Step::Scale, numInputs, whole(part), diagonalOf(matrix));
        else
            append(resource, Step::Transform, numInputs, whole(part),
                   {matrix.data(), matrix.data() + matrix.size()});
    }

    static std::vector<float> diagonalOf(const color::FloatMatrix& matrix)
    {
        std::vector<float> values(matrix.rows());
        Eigen::VectorXf::Map(values.data(), matrix.rows()) = matrix.diagonal();
        return values;
    }

    // Reads.

    /// Where the values begin in a resource's texels.
    struct Source
    {
        // The channel counts across all planes of the resource. A slice beyond a texture's last
        // one is read as the last.
        uint64_t slice, channel;
    };

    // Makes one read for each plane that supplies inputs, until numInputs is used up. If all of
    // them come from single texels, the reads are carried out at once on the constants and none is
    // kept.
    void append(const Resource& resource, Step step, uint32_t numInputs, const Target& target,
                const std::vector<float>& factors = {}, Source source = {})
    {
        std::vector<SamplingPlan::Read> reads;
        uint32_t first = layout().first[target.part] + target.first;
        size_t firstFactor = plan_.factors_.size();
        plan_.factors_.insert(plan_.factors_.end(), factors.begin(), factors.end());
        bool isConstant = true;
        for (const Resource::Plane& plane : resource.planes) {
            if (plane.levels->empty() || plane.levels->front().isEmpty() || numInputs == 0)
                continue;
            const base::Texture<float>& texture = plane.levels->front();
            // A source channel of 5 with planes of 3 channels skips the first plane and starts at
            // channel 2 of the second.
            if (source.channel >= texture.channels()) {
                source.channel -= texture.channels();
                continue;
            }
            const uint64_t skipped = std::exchange(source.channel, 0);
            const auto numRead =
                static_cast<uint32_t>(std::min<uint64_t>(numInputs, texture.channels() - skipped));
            reads.push_back(
                {.step = step,
                 .adds = step == Step::Transform && !reads.empty(),
                 .part = target.part,
                 .grid = gridOf(resource, texture),
                 .texels = texture.pixel(0, 0, std::min(source.slice, texture.depth() - 1)) + skipped,
                 .stride = texture.channels(),
                 .numInputs = numRead,
                 .numOutputs = target.count,
                 .target = first,
                 .factors = firstFactor});
            numInputs -= numRead;
            // Copied and scaled inputs go side by side: planes of 3 and 1 channels fill values 0
            // to 2 and 3. Transformed ones share all outputs, so there the target stays and the
            // factors move on by a row for each input read.
            first += step == Step::Transform ? 0 : numRead;
            firstFactor += step == Step::Transform ? size_t{numRead} * target.count : numRead;
            isConstant = isConstant && texture.width() * texture.height() == 1;
            // Reads hold bare pointers into the texture, so the plan has to share in its
            // ownership.
            plan_.levels_.push_back(plane.levels);
        }
        // With no usable plane this is still true, and the return keeps reads.front() below from
        // an empty vector.
        if (isConstant) {
            for (const auto& read : reads)
                plan_.execute(read, read.texels, plan_.constants_.data());
            return;
        }
        // Pointing at the texture works when one read supplies the whole part and no earlier read
        // has filled some of it, since a place is a single address for all values.
        if (step == Step::Copy && reads.front().numInputs == count(target.part) && !varies(target.part))
            reads.front().step = Step::Refer;
        plan_.reads_.insert(plan_.reads_.end(), reads.begin(), reads.end());
    }

    /// For parts of which textures may fill some values only.
    SamplingPlan::Read makeCopyOfConstants(TexelPart part)
    {
        return {.step = Step::Copy,
                .part = part,
                .texels = constant(part).data(),
                .numInputs = count(part),
                .numOutputs = count(part),
                .target = layout().first[part]};
    }

    TexelGrid gridOf(const Resource& resource, const base::Texture<float>& texture) const
    {
        // A decoder 100 mm wide with a texture of 50 mm has two periods, so the scale is 2 * 2^32;
        // position 0.25 then falls on 2^31, half way into the first period. Without sizes one
        // period spans the extent.
        const auto scale = [](double extent, double size) {
            return size > 0 && extent > 0 ? 0x1p32 * extent / size : 0x1p32;
        };
        return {scale(extent_.width, resource.widthMM), scale(extent_.height, resource.heightMM),
                texture.width(), texture.height(), resource.hasOtherOrigin(origin_)};
    }

    SamplingPlan& plan_;
    const Svbrdf& svbrdf_;
    const base::TextureOrigin origin_;
    const items::SizeMM extent_;
    // Gathered over all resources, so that build gives one warning for them together.
    bool isInvalid_ = false;
};

SamplingPlan::SamplingPlan(const Svbrdf& svbrdf, base::TextureOrigin origin) : layout_(svbrdf)
{
    // layout_ has to be ready by now, because the builder sizes the constants from it.
    SamplingPlanBuilder(*this, svbrdf, origin).build();
}

} // namespace zel::decode
