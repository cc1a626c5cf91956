#pragma once

#include <memory>

#include <zel/decoding/cpu_decoder.h>

#include "decode/cpu/cpu_decoder.h"

namespace zel::decoding::v1_9 {

/// What stands behind every CPUDecoder that hosts get.
struct LoadedCPUDecoder final : CPUDecoder
{
    explicit LoadedCPUDecoder(std::unique_ptr<const decode::CPUDecoder> loaded) : decoder(std::move(loaded))
    {
    }

    const std::unique_ptr<const decode::CPUDecoder> decoder;
};

} // namespace zel::decoding::v1_9

namespace zel::interface {

inline const decode::CPUDecoder& decoderOf(const decoding::v1_9::CPUDecoder& handle)
{
    return *static_cast<const decoding::v1_9::LoadedCPUDecoder&>(handle).decoder;
}

/// Zero for a null pointer.
inline brdf::Vector3 directionFrom(const float* values)
{
    return values ? brdf::Vector3{values[0], values[1], values[2]} : brdf::Vector3{};
}

} // namespace zel::interface
