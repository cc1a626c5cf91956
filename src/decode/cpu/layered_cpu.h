#pragma once

#include <map>

#include "container/hdf5_objects.h"
#include "decode/cpu/cpu_decoder.h"

namespace zel::decode {

/// Decodes representations that only refer to others of the file, and shows them side by side.
class LayeredCPU final : public CPUDecoder
{
public:
    void eval(const TexelPosition& position, const Vector3& light, const Vector3& view, float* color,
              float* alpha) const override;
    void evalDiracTransmission(const TexelPosition& position, const Vector3& light,
                               float* color) const override;

    bool canDecode(const container::ZelRepresentationNode& representation) const override;
    bool loadFromNode(container::ZelRepresentationNode& representation, const color::ColorSpecPointer& target,
                      base::TextureOrigin origin, base::ProgressListener* listener) override;

private:
    using DecoderPointer = std::shared_ptr<const CPUDecoder>;
    /// By what they decode, over all that one load comes across. Null while it is being loaded.
    using Loaded = std::map<container::ObjectInfo::Id, DecoderPointer>;

    bool load(container::ZelRepresentationNode& representation, const color::ColorSpecPointer& target,
              base::TextureOrigin origin, base::ProgressListener* listener, Loaded& loaded, int depth);
    DecoderPointer loadLayer(container::ZelRepresentationNode* layer, base::ProgressListener* listener,
                             Loaded& loaded, int depth) const;
    const CPUDecoder& decoderAt(const TexelPosition& position) const;

    std::vector<DecoderPointer> layerDecoders_;
};

} // namespace zel::decode
