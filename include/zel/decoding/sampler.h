#pragma once

#include <zel/decoding/cpu_decoder.h>

namespace zel::decoding::v1_9 {

/// Draws directions for a path tracer: towards the light, more often where the material reflects more of it
/// to the viewer. Divide what CPUDecoder::eval answers for a direction by its density, and the mean over many
/// draws is all the light that the material reflects.
///
///     const float density = sampler->sample(random, toCamera, textureCoordinates, toLight);
///     if (density > 0)
///         material->eval(color, nullptr, toLight, toCamera, textureCoordinates); // color / density
///
/// Directions and texture coordinates are those of CPUDecoder. A sampler holds all that it needs, and any
/// number of threads may use it at once.
class Sampler
{
public:
    /// A file may hold a sampler with the representation. Without one, `pCPUDecoder` has to be a decoder of
    /// the same representation; it may be destroyed afterwards. Materials other than GGX and Ward SVBRDFs
    /// take a second or so, and a file that is open for writing keeps the result for the next time. Null, for
    /// most reasons with a record, when there is no sampler.
    ///
    /// Representations from version 1.8 on have none, except for car paints: draw these by methods of your
    /// own. Each call warns in the log that samplers are deprecated, and means no more than that.
    ZEL_API static Sampler* create(ZelRepresentationHandle* hZelRepresentation,
                                   const CPUDecoder* pCPUDecoder = nullptr,
                                   ProgressCallback pProgressCallback = nullptr, void* pUserData = nullptr);
    /// Sets the host's pointer to null.
    ZEL_API static void destroy(Sampler** ppSampler);
    ZEL_API void destroy();

    /// Turns three random numbers from 0 to 1 into a direction towards the light, and answers its density
    /// over the solid angle. 0 counts as a draw that found no light.
    ZEL_API float sample(const float* pfRandom, const float* pfView, const float* pfTexCoord,
                         float* pfLight) const;
    /// The density with which `sample` draws a direction.
    ZEL_API float pdf(const float* pfLight, const float* pfView, const float* pfTexCoord) const;

    Sampler(const Sampler&) = delete;
    Sampler& operator=(const Sampler&) = delete;

private:
    friend struct LoadedSampler;
    Sampler() = default;
    ~Sampler() = default;
};

} // namespace zel::decoding::v1_9
