/*
 * Creates samplers for representations and lets hosts draw light directions and ask for their
 * densities. Sampler::create wraps an internal sampler in a LoadedSampler, and sample and pdf
 * reach it again through samplerOf. Hosts own the result and give it back through one of the two
 * destroy functions. Input that isn't finite never reaches the internal sampler and yields a
 * density of 0.
 */
#include <zel/decoding/sampler.h>

#include <cmath>

#include "decode/sampler/sampler_creation.h"
#include "interface/decoder_creation.h"
#include "interface/loaded_cpu_decoder.h"
#include "items/format_version_rules.h"
#include "nodes/representation_class.h"

namespace zel::decoding::v1_9 {

using namespace interface;
using brdf::Vector3;
using decode::TexelPosition;

/// What stands behind every Sampler that hosts get.
struct LoadedSampler final : Sampler
{
    explicit LoadedSampler(std::unique_ptr<const decode::Sampler> loaded) : sampler(std::move(loaded)) {}

    const std::unique_ptr<const decode::Sampler> sampler;
};

namespace {

// The cast isn't checked at run time. It relies on create giving out no other class derived from
// Sampler.
const decode::Sampler& samplerOf(const Sampler& handle)
{
    return *static_cast<const LoadedSampler&>(handle).sampler;
}

// CarPaint2 passes with any version, everything else only below 1.8.0: 1.7.9 is accepted, 1.8.0 is
// not.
void checkVersion(const container::ZelRepresentationNode& representation)
{
    require(nodes::getRepresentationClass(representation, true) == nodes::RepresentationClass::CarPaint2 ||
                items::getEffectiveRepresentationVersion(representation) < container::Version{1, 8, 0},
            "Sampler class deprecated: Zel representations with version above 1.7 are not supported (except "
            "for CarPaint2).");
}

bool isFinite(const Vector3& v)
{
    // One test on the sum is enough, as NaN or infinity in any component carries through, and
    // opposite infinities add up to NaN. Finite components so large that their sum overflows are
    // turned away too.
    return std::isfinite(v.x + v.y + v.z);
}
bool isFinite(const TexelPosition& position)
{
    return std::isfinite(position.u + position.v);
}

TexelPosition positionFrom(const float* coordinates)
{
    return coordinates ? TexelPosition{coordinates[0], coordinates[1]} : TexelPosition{};
}

} // namespace

Sampler* Sampler::create(ZelRepresentationHandle* hZelRepresentation, const CPUDecoder* pCPUDecoder,
                         ProgressCallback pProgressCallback, void* pUserData)
{
    return guardedDecoding<Sampler*>("Sampler::create", nullptr, [&]() -> Sampler* {
        auto* representation = nodeOf(hZelRepresentation);
        if (!representation)
            return nullptr;
        checkVersion(*representation);
        ZEL_LOG(base::decodeLogger, Warning,
                "Sampler class deprecated: consider switching to custom sampling routines.");
        ZelProgressCallbackListener listener(pProgressCallback, pUserData);
        const decode::CPUDecoder* decoder = pCPUDecoder ? &decoderOf(*pCPUDecoder) : nullptr;
        // The node itself is tried first, and the decoder only lends its texture origin, with
        // bottom left as the choice when there is none. If that gives no sampler, a decoder, where
        // present, is used to build one.
        auto sampler =
            decode::createSamplerFromNode(*representation,
                                          decoder ? decoder->getTargetTextureOrigin()
                                                  : base::TextureOrigin(base::TextureOrigin::BottomLeft),
                                          &listener);
        if (!sampler && decoder)
            sampler = decode::createSamplerFromCPUDecoder(*representation, *decoder, &listener);
        return sampler ? new LoadedSampler(std::move(sampler)) : nullptr;
    });
}

void Sampler::destroy(Sampler** ppSampler)
{
    // The host's pointer is set to null before the object is deleted, so a second call with the
    // same variable deletes null, which does nothing.
    if (ppSampler)
        delete static_cast<LoadedSampler*>(std::exchange(*ppSampler, nullptr));
}

// Unlike the static overload, this can't reset the host's pointer, which mustn't be used
// afterwards.
void Sampler::destroy()
{
    // Hosts call this on null pointers too. Compilers take it that they don't, and would drop the test.
    Sampler* volatile self = this;
    delete static_cast<LoadedSampler*>(self);
}

float Sampler::sample(const float* pfRandom, const float* pfView, const float* pfTexCoord,
                      float* pfLight) const
{
    return guardedDecoding("Sampler::sample", 0.0f, [&] {
        require(pfRandom, "Invalid value for pfRandom");
        require(pfLight, "Invalid value for pfLight");
        const Vector3 view = directionFrom(pfView);
        const Vector3 random = directionFrom(pfRandom);
        const TexelPosition position = positionFrom(pfTexCoord);
        // This direction is what the host gets along with density 0 when any input isn't finite;
        // pfLight is written in that case too.
        Vector3 light{0.0f, 0.0f, -1.0f};
        const float density =
            isFinite(view) && isFinite(random) && isFinite(position)
                ? samplerOf(*this).sample({random.x, random.y, random.z}, view, position, light)
                : 0.0f;
        pfLight[0] = light.x;
        pfLight[1] = light.y;
        pfLight[2] = light.z;
        return density;
    });
}

// Takes the same view and position as sample, but the light is given by the caller and nothing is
// written back.
float Sampler::pdf(const float* pfLight, const float* pfView, const float* pfTexCoord) const
{
    return guardedDecoding("Sampler::pdf", 0.0f, [&] {
        const Vector3 light = directionFrom(pfLight), view = directionFrom(pfView);
        const TexelPosition position = positionFrom(pfTexCoord);
        return isFinite(light) && isFinite(view) && isFinite(position)
                   ? samplerOf(*this).pdf(light, view, position)
                   : 0.0f;
    });
}

} // namespace zel::decoding::v1_9
