/*
 * Supplies what decoders share: neutral answers for light that leaves in a single direction, and
 * the replay of stored capture positions. Loading turns the angles of the camera and lamp tables
 * into unit vectors, keyed by id and rotation. Rendering a capture looks up one vector of each
 * kind and calls the derived class's eval for every texel, so it succeeds only after a load that
 * has filled both tables.
 */
#include "decode/cpu/cpu_decoder.h"

#include <algorithm>
#include <cmath>

#include "base/logging.h"
#include "nodes/btf_tables.h"

namespace zel::decode {

void CPUDecoder::evalDiracTransmission(const TexelPosition&, const Vector3&, float* color) const
{
    std::fill_n(color, getNumChannels(), 0.0f);
}

void CPUDecoder::evalDiracReflection(const TexelPosition&, const Vector3&, float* color,
                                     Vector3& mirrored) const
{
    std::fill_n(color, getNumChannels(), 0.0f);
    mirrored = {};
}

bool CPUDecoder::renderCaptureConfiguration(const base::CaptureParameters& configuration, float* color,
                                            float* alpha) const
{
    // The maps compare rotations for exact equality, so the parameter is narrowed to the float
    // that their keys hold. Ids lose their fraction: 3.7 finds camera 3.
    const auto rotation = static_cast<float>(base::lookupCaptureParameter(configuration, base::kRotation));
    const auto positionOf = [&](const char* key) {
        return CapturePosition{std::trunc(base::lookupCaptureParameter(configuration, key)), rotation};
    };
    const auto light = lightDirections_.find(positionOf(base::kLampId));
    const auto view = viewDirections_.find(positionOf(base::kCameraId));
    if (light == lightDirections_.end() || view == viewDirections_.end())
        return false;

    const int64_t width = getWidthPixel();
    const int64_t height = getHeightPixel();
    for (int64_t y = 0; y < height; ++y)
        for (int64_t x = 0; x < width; ++x) {
            // Rows run towards negative v: with a height of 4 they lie at 0, -0.25, -0.5 and
            // -0.75.
            const TexelPosition position{static_cast<float>(x) / static_cast<float>(width),
                                         -static_cast<float>(y) / static_cast<float>(height)};
            eval(position, light->second, view->second, color, alpha);
            color += getNumChannels();
            // Null stays null, so eval sees at each texel that no alpha is wanted.
            alpha += alpha ? 1 : 0;
        }
    return true;
}

bool CPUDecoder::loadFromNode(container::ZelRepresentationNode& representation,
                              const color::ColorSpecPointer& target, base::TextureOrigin origin,
                              base::ProgressListener*)
{
    // Other nodes leave both tables empty, and renderCaptureConfiguration then returns false for
    // them.
    if (const auto* btf = dynamic_cast<const container::ZelChunkedDataNode*>(&representation)) {
        const auto directionOf = [](const auto& record) {
            return Vector3{std::sin(record.theta) * std::cos(record.phi),
                           std::sin(record.theta) * std::sin(record.phi), std::cos(record.theta)};
        };
        for (const auto& view : nodes::readBtfViewTable(*btf))
            viewDirections_[{static_cast<double>(view.cameraId), view.rotation}] = directionOf(view);
        for (const auto& light : nodes::readBtfLightTable(*btf))
            lightDirections_[{static_cast<double>(light.lampId), light.rotation}] = directionOf(light);
    }
    ZEL_LOG(base::decodeLogger, Info,
            "Creating CPU decoder for Zel representation " << describeForLog(representation));
    return setup(representation, target, origin);
}

} // namespace zel::decode
