#pragma once

#include "color/color_transform.h"
#include "decode/cpu/cpu_decoder.h"

namespace zel::decode {

/// What a preview shows, and how finely.
struct PreviewFrame
{
    uint64_t width, height; ///< in pixels
    float widthMM, heightMM;
    base::TextureOrigin origin; ///< the corner at which the shown part of the surface begins
};

// A preview is lit by a point above its centre and seen from straight above. Its rows come in the order of
// the decoder's own texture origin. Throw std::runtime_error for a stride that doesn't hold a pixel.

/// Outputs may be null; without a colour there is nothing to do.
void renderPreviewImage(const CPUDecoder& decoder, const color::StridedIterator& color,
                        const color::StridedIterator& alpha, const color::StridedIterator& transmission,
                        const PreviewFrame& frame);

/// With `composite`, a material that is seen through lies on a checkerboard, and the image is opaque.
void computePreviewImage(const CPUDecoder& decoder, const color::StridedIterator& color,
                         const color::StridedIterator& alpha, bool composite, const PreviewFrame& frame);

} // namespace zel::decode
