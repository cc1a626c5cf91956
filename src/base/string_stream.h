#pragma once

#include <locale>
#include <sstream>

namespace zel::base {

/// Composes wide messages. Numbers are plain whatever locale the host has set.
class UOStringStream : public std::wostringstream
{
public:
    UOStringStream() { imbue(std::locale::classic()); }
};

} // namespace zel::base
