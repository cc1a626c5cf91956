#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace zel::base {

template <class Char>
class basic_format;

/// A message with placeholders such as "%1%", whose text is put together only when somebody asks for it and
/// may be translated then.
template <>
class basic_format<wchar_t>
{
public:
    /// The translated text of a key, with "%n" replaced by the count.
    using Translator =
        std::function<std::wstring(const char* key, const std::wstring& text, std::optional<int32_t> count)>;

    explicit basic_format(std::wstring text, const char* key = nullptr, std::optional<int32_t> count = {})
        : text_(std::move(text)), key_(key), count_(count)
    {
    }

    /// Feeds the next argument. Plain text is a format without placeholders to fill.
    basic_format& operator%(basic_format argument)
    {
        arguments_.push_back(std::move(argument));
        return *this;
    }
    basic_format& operator%(std::wstring argument) { return *this % basic_format(std::move(argument)); }

    std::wstring str() const;
    std::wstring str(const Translator& translator) const;

private:
    template <class Produce>
    std::wstring fill(std::wstring text, Produce&& produce) const;

    std::wstring text_;
    const char* key_;
    std::optional<int32_t> count_;
    std::vector<basic_format> arguments_;
};

/// The format whose text is `prefix` followed by the text of `message`.
basic_format<wchar_t> prefixFormat(const std::wstring& prefix, const basic_format<wchar_t>& message);
/// The lines of `text` with their newlines, each behind `prefix`.
std::vector<std::wstring> prefixLines(const std::wstring& prefix, const std::wstring& text);

} // namespace zel::base
