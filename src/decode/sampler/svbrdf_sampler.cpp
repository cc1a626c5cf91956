/*
 * Draws from the lobes of an SVBRDF itself, texel by texel, for GGX and Ward models. A sampler is
 * a template over the kind of lobe and over whether a coat bends the light, and
 * createSvbrdfSampler picks among the four. For each call withMixture gathers the texel's values
 * into a LobeMixture, puts defaults in place of values that can't be used, and hands the mixture
 * as seen from the view to sample or pdf. Before that, the maps are scanned once, so that the log
 * names texels with such values.
 */
#include "decode/sampler/svbrdf_sampler.h"

#include <bit>
#include <utility>

#include "base/logging.h"
#include "brdf/clear_coat.h"
#include "decode/sampler/coated_mixture.h"

namespace zel::decode {
namespace {

using P = RepresentationParameter;

/// Coats that bend light have a sampler of their own, since others are faster without them.
template <class Facets, bool kHasRefractingCoat>
class SvbrdfSampler final : public Sampler
{
public:
    explicit SvbrdfSampler(const SvbrdfCPU& decoder)
        : surface_(decoder.surface()), isUniform_(decoder.getWidthPixel() * decoder.getHeightPixel() <= 1),
          hasSpecularColor_(decoder.svbrdf().parameters[P::SpecularColor] ||
                            decoder.svbrdf().specularColorFactor)
    {
    }

    float sample(const std::array<float, 3>& random, const Vector3& view, const TexelPosition& position,
                 Vector3& light) const override
    {
        float density = 0.0f;
        // The mixture comes through a callback because its type depends on the coat, and because
        // it refers to locals of withMixture and to the texel's data. It must not be kept beyond
        // the call.
        withMixture(position, view, [&](const auto& mixture) { density = mixture.sample(random, light); });
        return density;
    }

    float pdf(const Vector3& light, const Vector3& view, const TexelPosition& position) const override
    {
        float density = 0.0f;
        withMixture(position, view, [&](const auto& mixture) { density = mixture.pdf(light); });
        return density;
    }

private:
    template <class Use>
    void withMixture(const TexelPosition& position, const Vector3& view, const Use& use) const
    {
        surface_->plan.withTexel(position, [&](const auto& texel) {
            const float rotation = *texel[TexelPart::Rotation];
            // A material of a single texel ignores its normal and faces straight up.
            LobeMixture mixture{
                .normal = isUniform_ ? kUp : getUsable(texel.normal()),
                .rotation = std::isfinite(rotation) ? rotation : 0.0f,
                .diffuse = Facets::diffuseProbability(
                    getMean(texel[TexelPart::Diffuse], 0.0f),
                    // Where the material has none, the texel's own makes up for the Fresnel factor.
                    hasSpecularColor_ ? getMean(texel[TexelPart::Specular], 1.0f) : 1.0f),
                .lobes = texel[TexelPart::Lobe],
                .numLobes = surface_->model.getNumLobes(),
                .isAnisotropic = surface_->model.isAnisotropic(),
            };
            if constexpr (kHasRefractingCoat) {
                // The diffuse probability is handed over on its own, which leaves a mixture of
                // lobes alone.
                const float diffuse = std::exchange(mixture.diffuse, 0.0f);
                const float ior = brdf::getCoatIor(*texel[TexelPart::CoatIor]);
                // An index of 1 doesn't bend light, so the coat's normal makes no difference and
                // the texel's own takes its place.
                use(CoatedMixture<Facets>(mixture, diffuse,
                                          ior == 1.0f ? mixture.normal : getUsable(texel.coatNormal()), ior,
                                          view));
            } else {
                use(ViewedMixture<Facets>(mixture, view));
            }
        });
    }

    static constexpr Vector3 kUp{0.0f, 0.0f, 1.0f};
    static Vector3 getUsable(const Vector3& normal)
    {
        return dotVector3(normal, normal) > 0.5f ? normal : kUp; // neither zero nor NaN
    }

    float getMean(const float* color, float byDefault) const
    {
        // One channel that isn't finite makes the whole sum so, and the default applies. With
        // defaults of 0 for diffuse and 1 for specular, such a texel leans to its lobes: GGX gives
        // a diffuse probability of 0, Ward 0.1 / 1.1, about 0.09. Negative means count as 0.
        float sum = 0.0f;
        for (uint64_t c = 0; c < surface_->numChannels; ++c)
            sum += color[c];
        return std::isfinite(sum) ? std::max(0.0f, sum / static_cast<float>(surface_->numChannels))
                                  : byDefault;
    }

    // Ownership is shared, as the sampler keeps no reference to the decoder.
    const std::shared_ptr<const SampledSvbrdf> surface_;
    const bool isUniform_;
    const bool hasSpecularColor_;
};

bool isFinite(float value)
{
    // An exponent with all bits set means infinity or NaN. Testing the bits also holds where
    // compiler options let floats be assumed finite.
    return (std::bit_cast<uint32_t>(value) & 0x7f800000u) != 0x7f800000u;
}

/// Warns of texels that draws take defaults for. A map can hold millions of them.
class NonFiniteReport
{
public:
    explicit NonFiniteReport(const char* text) : text_(text) {}

    void scan(const ResourcePointer& resource)
    {
        // A missing map has no planes to visit. Of each plane the first level is scanned.
        for (const items::Resource::Plane& plane : resource ? resource->planes : kNone)
            if (!plane.levels->empty())
                scan(plane.levels->front());
    }

private:
    void scan(const base::Texture<float>& texture)
    {
        const uint64_t rowSize = texture.width() * texture.channels();
        for (uint64_t row = 0; row < texture.height() * texture.depth() && numLeft_ > 0; ++row) {
            const float* values = texture.data() + row * rowSize;
            // Counting a row without branches is quick, and rows without a find skip the second
            // pass.
            uint32_t numOdd = 0;
            for (uint64_t i = 0; i < rowSize; ++i)
                numOdd += !isFinite(values[i]);
            for (uint64_t i = 0; numOdd > 0 && i < rowSize && numLeft_ > 0; ++i)
                if (!isFinite(values[i])) {
                    // With 4 channels, value 10 of a row belongs to pixel 2. Rows run on through
                    // all slices, hence the remainder. A pixel with two such channels is logged
                    // twice.
                    ZEL_LOG(base::engineLogger, Warning,
                            "Pixel " << i / texture.channels() << "," << row % texture.height() << text_);
                    --numLeft_;
                }
        }
    }

    static inline const std::vector<items::Resource::Plane> kNone;
    const char* const text_;
    // Shared by all the maps that one report scans.
    int numLeft_ = 100;
};

template <class Facets>
std::unique_ptr<const Sampler> create(const SvbrdfCPU& decoder)
{
    // The coat's transmission is asked for only where there is a coat.
    if (decoder.svbrdf().hasClearcoat() &&
        decoder.svbrdf().coatTransmission().getModelType() == base::TransmissionModelType::RefractiveDirac)
        return std::make_unique<SvbrdfSampler<Facets, true>>(decoder);
    return std::make_unique<SvbrdfSampler<Facets, false>>(decoder);
}

} // namespace

std::unique_ptr<const Sampler> createSvbrdfSampler(const SvbrdfCPU& decoder)
{
    const ParameterTable& parameters = decoder.svbrdf().parameters;
    if (decoder.svbrdf().modelInfo().model == base::SpecularModelType::GGX) {
        NonFiniteReport report(" in GGX sampler has non-finite parameter");
        for (const P parameter : {P::DiffuseNormal, P::SpecularNormal, P::DiffuseColor, P::SpecularColor,
                                  P::SpecularLobes, P::AnisotropicRotation})
            report.scan(parameters[parameter]);
        return create<GgxFacets>(decoder);
    }
    // A Ward model with more than two parameters per lobe gets no sampler.
    if (decoder.svbrdf().model()->getNumLobeParameters() > 2) {
        ZEL_LOG(base::engineLogger, Error, "Creating from CPU decoder failed");
        return nullptr;
    }
    // The scan just warns. Draws then use WardFacets' default roughness of 0.3 for such values.
    NonFiniteReport(" in Ward sampler has !finite alpha").scan(parameters[P::SpecularLobes]);
    return create<WardFacets>(decoder);
}

} // namespace zel::decode
