#pragma once

#include <algorithm>
#include <string_view>

namespace zel::container {

/// Text put together while compiling, with a terminating zero. Unlike a static string it still exists when a
/// host closes its files from static destructors.
template <size_t Length>
struct FixedText
{
    char chars[Length + 1] = {};

    constexpr FixedText() = default;
    constexpr FixedText(const char (&text)[Length + 1]) { std::copy_n(text, Length, chars); }
    constexpr operator std::string_view() const { return {chars, Length}; }
};
template <size_t Size>
FixedText(const char (&)[Size]) -> FixedText<Size - 1>;

template <size_t A, size_t B>
constexpr FixedText<A + B> operator+(const FixedText<A>& a, const FixedText<B>& b)
{
    FixedText<A + B> both;
    std::copy_n(a.chars, A, both.chars);
    std::copy_n(b.chars, B, both.chars + A);
    return both;
}
template <size_t A, size_t Size>
constexpr auto operator+(const FixedText<A>& a, const char (&b)[Size])
{
    return a + FixedText(b);
}

/// Begins every TypeKey and the name of every child with a fixed role.
inline constexpr FixedText kVendorPrefix = "org.zelmd.";

template <FixedText word>
inline constexpr auto kPrefixed = kVendorPrefix + word;

/// Gives a node class its TypeKey, one text for the whole process:
///
///     struct ZelCameraNode : Typed<"Camera", ZelRegularNode> {};
template <FixedText word, class Base>
struct Typed : Base
{
    static constexpr auto& key = kPrefixed<word>;
    static std::string_view staticTypeKey() { return key; }
    std::string_view typeKey() const override { return key; }
};

} // namespace zel::container
