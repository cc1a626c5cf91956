#include <cstdio>
#include <cstdlib>

#include <zel/decoding/decoding.h>

using namespace zel::decoding::v1_9;

namespace {

int messages = 0;

void count(int32_t, int32_t, const wchar_t*)
{
    ++messages;
}

// Hosts clean up in static destructors, when the library must still work.
struct LastUse
{
    ~LastUse()
    {
        zelEnableLogging(count, 99); // an unknown level, which is worth a message
        zelDisableLogging();
        if (messages != 1) {
            std::fprintf(stderr, "%d messages arrived in place of 1\n", messages);
            std::_Exit(1);
        }
    }
} lastUse;

} // namespace

int main()
{
    zelSetConcurrency(2);
}
