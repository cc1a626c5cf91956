#pragma once

#include <filesystem>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace zel::base {

/// A narrow name that is valid as a link in a file: characters that may not stand there become runs such as
/// "<U+003A>". Each of `sequences` is escaped too: two characters anywhere, or one at the name's end.
std::string printableFileName(std::wstring_view name, std::span<const std::wstring_view> sequences = {});
/// The inverse of printableFileName.
std::wstring decodePrintableName(std::string_view name);

/// Paths hold UTF-8. The standard's own conversions would ask the host's locale instead.
std::wstring pathToWide(const std::filesystem::path& path);
std::filesystem::path pathFromWide(std::wstring_view path);

/// " \"path\"", or only the path's last element in quotes; empty when the text can't be built.
std::wstring quotePathForMessage(const std::filesystem::path& path, bool full) noexcept;

inline constexpr char kPathSeparator = '/';
/// Backslashes separate too, since hosts pass paths of either kind.
bool isAbsoluteNodePath(std::string_view path);
std::vector<std::string> splitNodePath(std::string_view path);

/// `base`, or `base` + `separator` + the smallest number from 1 on that gives a free name.
std::string makeUniqueChildName(std::string_view base, const std::function<bool(const std::string&)>& isTaken,
                                std::string_view separator);

} // namespace zel::base
