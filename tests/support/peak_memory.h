#pragma once

#include <fstream>
#include <string>

namespace zel::test {

/// The most memory that the process had since the last call, in bytes.
inline double takePeakMemory()
{
    std::ifstream status("/proc/self/status");
    double kilobytes = 0;
    for (std::string word; status >> word && word != "VmHWM:";) {
    }
    status >> kilobytes;
    std::ofstream("/proc/self/clear_refs") << 5;
    return kilobytes * 1024;
}

/// What the work needs at most beyond the memory that the process had before, in bytes.
template <class Work>
double measurePeakMemory(const Work& work)
{
    takePeakMemory();
    const double before = takePeakMemory();
    work();
    return takePeakMemory() - before;
}

} // namespace zel::test
