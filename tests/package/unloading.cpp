// A host that uses HDF5 itself and unloads the library as a plug-in. HDF5 calls back what the library gave it
// when the process ends.

#include <cstdio>

#include <dlfcn.h>
#include <hdf5.h>

int main(int, char** arguments)
{
    H5open();
    void* library = dlopen(arguments[1], RTLD_NOW);
    using Open = void* (*)(const char*, bool, bool);
    const auto zelOpenFile =
        library ? reinterpret_cast<Open>(dlsym(library, "_ZN3zel8decoding4v1_911zelOpenFileEPKcbb"))
                : nullptr;
    if (!zelOpenFile || !zelOpenFile(arguments[2], true, true)) {
        std::fputs("the library doesn't open the file\n", stderr);
        return 1;
    }
    return dlclose(library);
}
