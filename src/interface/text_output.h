#pragma once

#include <algorithm>
#include <stdexcept>
#include <string_view>

#include "interface/frame.h"

namespace zel::interface {

// The ways in which exported functions hand text to a buffer of the host. What the text leaves of the buffer
// is filled with zeros; a text that holds a zero character ends there.

template <class Char>
void copyTerminated(Char* buffer, size_t capacity, std::basic_string_view<Char> text)
{
    text = text.substr(0, std::min(text.find(Char{}), capacity - 1));
    std::fill(std::copy(text.begin(), text.end(), buffer), buffer + capacity, Char{});
}

/// Answers the bytes that the text needs with its terminator, whether or not it was copied; `size` counts
/// bytes too. A text that doesn't fit is cut, and a buffer without room for one character stays as it is.
template <class Char>
int writeAndMeasure(Char* buffer, int size, std::basic_string_view<Char> text)
{
    const int capacity = size / static_cast<int>(sizeof(Char));
    if (buffer && capacity > 0)
        copyTerminated(buffer, capacity, text);
    return checkedCount((text.size() + 1) * sizeof(Char));
}

inline int writeNarrowStringToBuffer(char* buffer, int size, std::string_view text)
{
    return writeAndMeasure(buffer, size, text);
}

inline int writeWideStringToBuffer(wchar_t* buffer, int size, std::wstring_view text)
{
    return writeAndMeasure(buffer, size, text);
}

/// All or nothing: a buffer that doesn't hold the whole text is an error.
inline bool writeStringToBuffer(char* buffer, int size, std::string_view text)
{
    if (!buffer)
        throw std::runtime_error("Invalid value (null pointer) for output string buffer");
    if (size < 0 || static_cast<size_t>(size) <= text.size())
        throw std::runtime_error("Insufficient output string buffer size");
    copyTerminated(buffer, size, text);
    return true;
}

/// The same, but a buffer that doesn't hold the text is no error.
inline bool writeIfItFits(char* buffer, int size, std::string_view text)
{
    return buffer && size >= 0 && static_cast<size_t>(size) > text.size() &&
           writeStringToBuffer(buffer, size, text);
}

} // namespace zel::interface
