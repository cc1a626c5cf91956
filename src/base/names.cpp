/*
 * Translates names and paths between wide text and narrow forms. printableFileName and
 * decodePrintableName share one syntax: a run opens with "<U", holds an item for each escaped
 * character and closes with ">". Both loops carry an inRun flag, while the item helpers handle one
 * character at a time. The rest converts and quotes paths, splits node paths and finds free child
 * names.
 */
#include "base/names.h"

#include <algorithm>
#include <cstdio>

#include "base/text.h"

namespace zel::base {

namespace {

constexpr char32_t kReplacementCharacter = 0xFFFD;
constexpr std::string_view kHexDigits = "0123456789ABCDEFabcdef";
constexpr std::string_view kSeparators = "/\\";

/// The text within a run that stands for one character.
std::string escapeItem(char32_t codePoint)
{
    // A bare "?" carries no code, so all of these decode to the replacement character.
    if (codePoint == 0 || codePoint == kReplacementCharacter || !isUnicodeScalar(codePoint))
        return "?";
    char item[12];
    std::snprintf(item, sizeof item, "+%04lX", static_cast<unsigned long>(codePoint));
    return item;
}

/// The character whose digits start at `position`, which moves past them.
char32_t decodeEscapeItem(std::string_view name, size_t& position)
{
    // Leading zeros don't count towards the limit of six digits, which keeps stoul from
    // overflowing. In "003A>" begin is at the 3 and end at the bracket, giving 0x3A, a colon. An
    // item of zeros alone leaves begin equal to end and is refused.
    const size_t begin = std::min(name.find_first_not_of('0', position), name.size());
    const size_t end = std::min(name.find_first_not_of(kHexDigits, begin), name.size());
    // Moves even when the item is malformed, so the caller goes on at the first character that
    // isn't a digit.
    position = end;
    const bool isTerminated = end < name.size() && std::string_view("+>?").find(name[end]) != name.npos;
    if (!isTerminated || begin == end || end - begin > 6)
        return kReplacementCharacter;
    const auto codePoint =
        static_cast<char32_t>(std::stoul(std::string(name.substr(begin, end - begin)), nullptr, 16));
    return isUnicodeScalar(codePoint) ? codePoint : kReplacementCharacter;
}

} // namespace

std::string printableFileName(std::wstring_view name, std::span<const std::wstring_view> sequences)
{
    const auto isPlain = [&](size_t position) {
        const wchar_t unit = name[position];
        // At the last character the pair is that character alone, as the sequences of one character want it.
        const std::wstring_view pair = name.substr(position, 2);
        // A match escapes only the first character of a pair, which is enough to break it up: with
        // ".." listed, "a..b" becomes "a<U+002E>.b".
        return unit > 0 && unit < 0x80 && std::wstring_view(L"\"*/:<>?\\|").find(unit) == name.npos &&
               std::find(sequences.begin(), sequences.end(), pair) == sequences.end();
    };

    std::string printable;
    bool inRun = false;
    for (size_t position = 0; position < name.size();) {
        const bool isEscaped = !isPlain(position);
        // Brackets are written only where the state changes, so neighbours share a run: "a::b"
        // becomes "a<U+003A+003A>b".
        if (isEscaped != inRun)
            printable += isEscaped ? "<U" : ">";
        inRun = isEscaped;
        if (isEscaped)
            printable += escapeItem(nextCodePoint(name, position));
        else
            printable += static_cast<char>(name[position++]);
    }
    if (inRun)
        printable += '>';
    return printable;
}

std::wstring decodePrintableName(std::string_view name)
{
    name = name.substr(0, name.find('\0'));
    std::wstring decoded;
    bool inRun = false;
    for (size_t position = 0; position < name.size();) {
        const char byte = name[position];
        if (inRun && byte == '+') {
            appendCodePoint(decoded, decodeEscapeItem(name, ++position));
        } else if (inRun && byte == '?') {
            appendCodePoint(decoded, kReplacementCharacter);
            ++position;
        } else if (inRun) {
            inRun = false;
            // A byte other than the bracket ends the run too, but isn't consumed: the next pass
            // looks at it again outside the run.
            position += byte == '>';
        } else if (const auto opening = name.substr(position, 3); opening == "<U+" || opening == "<U?") {
            inRun = true;
            // Leaves the "+" or "?" for the branches above.
            position += 2;
        } else {
            decoded += narrowToWide(name.substr(position++, 1));
        }
    }
    return decoded;
}

std::wstring pathToWide(const std::filesystem::path& path)
{
    const std::u8string utf8 = path.u8string();
    return utf8ToWide(std::string(utf8.begin(), utf8.end()));
}

std::filesystem::path pathFromWide(std::wstring_view path)
{
    const std::string utf8 = wideToUtf8(path);
    return std::u8string(utf8.begin(), utf8.end());
}

std::wstring quotePathForMessage(const std::filesystem::path& path, bool full) noexcept
{
    try {
        return L" \"" + pathToWide(full ? path : path.filename()) + L'"';
    } catch (...) {
        // The function is noexcept, so an exception that got out would end the program.
        return {};
    }
}

bool isAbsoluteNodePath(std::string_view path)
{
    return !path.empty() && kSeparators.find(path.front()) != path.npos;
}

std::vector<std::string> splitNodePath(std::string_view path)
{
    std::vector<std::string> names;
    size_t begin = 0;
    // Leading, repeated and trailing separators yield no empty names: "/a//b/" gives "a" and "b".
    while ((begin = path.find_first_not_of(kSeparators, begin)) != path.npos) {
        const size_t end = std::min(path.find_first_of(kSeparators, begin), path.size());
        names.emplace_back(path.substr(begin, end - begin));
        begin = end;
    }
    return names;
}

std::string makeUniqueChildName(std::string_view base, const std::function<bool(const std::string&)>& isTaken,
                                std::string_view separator)
{
    std::string name(base);
    // Each try starts from base again, so numbers don't pile up: with "x" and "x_1" taken and "_"
    // as separator, the result is "x_2".
    for (uint64_t number = 1; isTaken(name); ++number)
        name = std::string(base).append(separator) + toDecimalString(number);
    return name;
}

} // namespace zel::base
