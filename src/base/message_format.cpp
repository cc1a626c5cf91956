/*
 * Builds message text on demand: both str methods choose the message's own text, plain or
 * translated, and pass it to fill, which calls the same str on each argument before inserting it.
 * The prefix helpers serve callers that put text in front of a status or log message.
 */
#include "base/message_format.h"

#include <algorithm>

#include <boost/format.hpp>

namespace zel::base {

namespace {

std::wstring replaceCount(std::wstring text, int32_t count)
{
    const std::wstring digits = std::to_wstring(count);
    for (size_t at = 0; (at = text.find(L"%n", at)) != text.npos; at += digits.size())
        text.replace(at, 2, digits);
    return text;
}

} // namespace

template <class Produce>
std::wstring basic_format<wchar_t>::fill(std::wstring text, Produce&& produce) const
{
    // Text without arguments never reaches Boost, so a percent sign in it, as in "50%", stays as
    // written.
    if (arguments_.empty())
        return text;
    boost::wformat filled(text);
    for (const basic_format& argument : arguments_)
        filled % produce(argument);
    return filled.str();
}

std::wstring basic_format<wchar_t>::str() const
{
    return fill(count_ ? replaceCount(text_, *count_) : text_,
                [](const basic_format& argument) { return argument.str(); });
}

std::wstring basic_format<wchar_t>::str(const Translator& translator) const
{
    return fill(key_ ? translator(key_, text_, count_) : text_,
                [&](const basic_format& argument) { return argument.str(translator); });
}

basic_format<wchar_t> prefixFormat(const std::wstring& prefix, const basic_format<wchar_t>& message)
{
    return basic_format<wchar_t>(L"%1%%2%") % prefix % message;
}

std::vector<std::wstring> prefixLines(const std::wstring& prefix, const std::wstring& text)
{
    std::vector<std::wstring> lines;
    for (size_t begin = 0, end; begin < text.size(); begin = end) {
        // With "a\nb" the first line ends at 2, behind the newline. The next search finds none, so
        // the minimum gives 3, the size.
        end = std::min(text.find(L'\n', begin), text.size() - 1) + 1;
        lines.push_back(prefix + text.substr(begin, end - begin));
    }
    return lines;
}

} // namespace zel::base
