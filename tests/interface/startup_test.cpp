#include <cstdlib>

#include <gtest/gtest.h>
#include <hdf5.h>

namespace {

/// Stands for a host's static object that closes its file when the process ends.
struct StaticHost
{
    ~StaticHost() { std::_Exit(H5Iis_valid(opened) > 0 && H5Pclose(opened) >= 0 ? 0 : 1); }
    hid_t opened = H5I_INVALID_HID;
};

TEST(StartupDeathTest, Hdf5OutlivesTheHostsStaticObjects)
{
    const auto runHost = [] {
        static StaticHost host;
        host.opened = H5Pcreate(H5P_FILE_ACCESS);
        std::exit(2);
    };
    EXPECT_EXIT(runHost(), testing::ExitedWithCode(0), "");
}

} // namespace
