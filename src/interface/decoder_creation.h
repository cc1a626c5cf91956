#pragma once

#include "color/color_spec.h"
#include "interface/frame.h"
#include "interface/handles.h"
#include "interface/progress_callback_listener.h"
#include "interface/texture_origin.h"

namespace zel::interface {

// What all exported decoders share: their records, and the arguments by which they are created. Arguments
// that can't be used throw std::runtime_error.

template <class Result, class Body>
Result guardedDecoding(const char* function, Result neutral, Body&& body) noexcept
{
    return guarded(base::decodeLogger, function, neutral, std::forward<Body>(body));
}

/// For functions without an answer.
template <class Body>
void guardedDecoding(const char* function, Body&& body) noexcept
{
    guardedDecoding(function, 0, [&] {
        body();
        return 0;
    });
}

/// Of a colour space such as "sRGB,E".
color::ColorSpecPointer makeTrichromaticTarget(const char* colorSpace);
color::ColorSpecPointer makeSpectralTarget(const float* wavelengths, int numWavelengths);

} // namespace zel::interface
