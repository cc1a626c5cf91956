// The smallest host: it loads the library and listens to it.

#include <clocale>
#include <cstdio>

#include <zel/decoding/decoding.h>

using namespace zel::decoding::v1_9;

static void print(int32_t level, int32_t, const wchar_t* text)
{
    static const char* const names[] = {"info", "warning", "error"};
    std::printf("%s: %ls\n", names[level], text);
}

int main()
{
    std::setlocale(LC_CTYPE, "C.UTF-8"); // for file names in messages
    zelSetConcurrency(4);

    std::puts("Asking for messages of level 3, which doesn't exist:");
    return zelEnableLogging(print, 3) ? 0 : 1;
}
