#pragma once

#include "decode/cpu/svbrdf_cpu.h"

namespace zel::decode {

/// Decodes coats over SVBRDFs, which evaluate like an SVBRDF with a clear coat. Exceptions tell why a stack
/// of layers can't be loaded.
class TransmissiveLayeredCPU final : public SvbrdfCPUBase
{
public:
    bool canDecode(const container::ZelRepresentationNode& representation) const override;
    bool canCreateFromItem() const override { return true; }
    bool loadFromNode(container::ZelRepresentationNode& representation, const color::ColorSpecPointer& target,
                      base::TextureOrigin origin, base::ProgressListener* listener) override;
    bool createFromItem(items::ZelRepresentationItem* item, const color::ColorSpecPointer& target,
                        base::TextureOrigin origin, base::ProgressListener* listener) override;
};

} // namespace zel::decode
