/*
 * Answers every query with constants that the test sets beforehand, and eval() also appends the
 * query to a list for the test to read afterwards. The two transparency flags follow from the same
 * constants, so changing alpha or transmission is all it takes to make a renderer treat the
 * material as see-through.
 */
#pragma once

#include "base/concurrency.h"
#include "decode/cpu/cpu_decoder.h"

namespace zel::decode {

/// Keeps a record of what it is asked for. Its material has the same colour everywhere.
class ObservingDecoder : public CPUDecoder
{
public:
    ObservingDecoder(const nodes::PixelSize& pixels, const nodes::SizeMM& size, base::TextureOrigin origin)
    {
        setup(pixels, size, color::defaultSrgbColorSpec(), origin);
        base::setConcurrency(1); // keeps the calls in their order
    }

    struct Call
    {
        TexelPosition position;
        Vector3 light, view;
    };
    // Mutable because eval() is const. Nothing locks the vector, so recording relies on the
    // concurrency of one that the constructor sets.
    mutable std::vector<Call> calls;
    float color = 0.0f, alpha = 1.0f, transmission = 0.0f;

    void eval(const TexelPosition& position, const Vector3& light, const Vector3& view, float* colorOut,
              float* alphaOut) const override
    {
        calls.push_back({position, light, view});
        std::fill_n(colorOut, 3, color);
        if (alphaOut)
            *alphaOut = alpha;
    }
    void evalDiracTransmission(const TexelPosition&, const Vector3&, float* colorOut) const override
    {
        std::fill_n(colorOut, 3, transmission);
    }
    bool hasAlphaTransparency() const override { return alpha != 1.0f; }
    bool hasDiracTransmission() const override { return transmission != 0.0f; }
    bool canDecode(const container::ZelRepresentationNode&) const override { return true; }
};

} // namespace zel::decode
