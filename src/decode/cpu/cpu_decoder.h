#pragma once

#include <random>
#include <unordered_map>

#include "base/capture_configuration.h"
#include "base/progress_listener.h"
#include "brdf/vector3.h"
#include "decode/target/decoder_base.h"
#include "decode/target/texel_position.h"
#include "items/representation_item.h"

namespace zel::decode {

using brdf::Vector3;

/// Whether a direction is so close to the horizon, less than 0.1 degrees, that car paints show nothing.
inline bool isGrazing(const Vector3& direction)
{
    return !(direction.z >= 0.0017453284f);
}

/// Evaluates a representation of one class. A decoder is made empty and loads one representation, of which it
/// keeps all that it needs: the file may be closed then. Nothing changes any more after that, and any number
/// of threads may evaluate at once.
///
/// A colour has as many floats as the target specification has channels. Whatever only some representations
/// can do has a neutral answer here.
class CPUDecoder : public DecoderBase
{
public:
    CPUDecoder() = default;
    CPUDecoder(const CPUDecoder&) = delete;
    CPUDecoder& operator=(const CPUDecoder&) = delete;
    virtual ~CPUDecoder() = default;

    /// The reflectance for a pair of directions, times the cosine of the light. `alpha` may be null.
    virtual void eval(const TexelPosition& position, const Vector3& light, const Vector3& view, float* color,
                      float* alpha) const = 0;
    /// The light that passes straight through.
    virtual void evalDiracTransmission(const TexelPosition& position, const Vector3& light,
                                       float* color) const;
    /// What a smooth coat reflects, and where to.
    virtual void evalDiracReflection(const TexelPosition& position, const Vector3& light, float* color,
                                     Vector3& mirrored) const;
    /// Every texel as one of the stored camera and lamp positions shows it; false for any other. `alpha` may
    /// be null.
    virtual bool renderCaptureConfiguration(const base::CaptureParameters& configuration, float* color,
                                            float* alpha) const;

    /// In bytes.
    size_t getTexelPrefetchBufferSize() const { return texelPrefetchSize_; }
    virtual void prefetchTexelForEval(const TexelPosition&, float*) const {}

    /// How finely a table of the reflectance has to be sampled.
    struct TabulatedBrdfResolution
    {
        uint32_t thetaV = 16, phiV = 16, thetaH = 32, phiH = 16, numSamples = 64;
    };
    virtual TabulatedBrdfResolution getTabulatedBrdfResolution() const { return {}; }

    virtual bool hasAlphaTransparency() const { return false; }
    virtual bool hasDiracTransmission() const { return false; }
    virtual bool hasCoatingWithDiracReflection() const { return false; }

    virtual bool canDecode(const container::ZelRepresentationNode& representation) const = 0;
    virtual bool canCreateFromItem() const { return false; }

    // Loading leaves a record of a refusal. The listener may be null.

    virtual bool loadFromNode(container::ZelRepresentationNode& representation,
                              const color::ColorSpecPointer& target, base::TextureOrigin origin,
                              base::ProgressListener* listener);
    virtual bool createFromItem(items::ZelRepresentationItem*, const color::ColorSpecPointer&,
                                base::TextureOrigin, base::ProgressListener*)
    {
        return false;
    }

protected:
    size_t texelPrefetchSize_ = 0; ///< every evaluation of a prefetched texel checks it

private:
    /// A camera or a lamp, at a rotation of the sample.
    struct CapturePosition
    {
        double id;
        float rotation;
        bool operator==(const CapturePosition&) const = default;
    };
    struct CapturePositionHash
    {
        size_t operator()(const CapturePosition& position) const
        {
            return std::hash<double>()(position.id) * 31 + std::hash<float>()(position.rotation);
        }
    };
    using CaptureDirections = std::unordered_map<CapturePosition, Vector3, CapturePositionHash>;

    CaptureDirections lightDirections_;
    CaptureDirections viewDirections_;
};

} // namespace zel::decode
