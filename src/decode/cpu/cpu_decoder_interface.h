#pragma once

#include "container/node_classes.h"

namespace zel::decode {

/// Evaluates the representations of one class. A decoder is made empty and loads one representation.
class CPUDecoderInterface
{
public:
    virtual ~CPUDecoderInterface() = default;

    virtual bool canDecode(const container::ZelRepresentationNode& representation) const = 0;
};

} // namespace zel::decode
