#include <cstdlib>
#include <optional>

#include <gtest/gtest.h>
#include <zel/decoding/preview_images.h>
#include <zel/decoding/texture_decoder.h>

#include "interface/owned.h"
#include "support/material_builder.h"
#include "support/stored_representations.h"

namespace zel::interface {
namespace {

/// Stands for a host's static object that still works with its file when the process ends.
struct StaticHost
{
    ~StaticHost()
    {
        const float white[] = {1, 1, 1};
        const bool isStored =
            zelStorePreviewImage(firstRepresentation(*file), white, 1, 1, 3, 1, 1, "sRGB,E", 0, "last") == 1;
        const bool isDecoded = decode();
        file.reset();
        std::_Exit(isStored && isDecoded ? 0 : 1);
    }
    /// With a coat that doesn't refract, in place of one that does.
    bool decode()
    {
        return Owned<TextureDecoder>(
                   TextureDecoder::create(firstRepresentation(*file), "sRGB,E", 0, 0x1000)) != nullptr;
    }
    std::optional<test::OpenedFile> file;
};

TEST(StartupDeathTest, TheLibraryOutlivesTheHostsStaticObjects)
{
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    const auto coat = material.addRepresentation("ClearCoatFilter", "SVBRDF");
    material.set(coat, "IOR", {.values = {1.5f}});
    const auto svbrdf = addSvbrdf(coat, "@Input");
    material.set(svbrdf.group("@Operands/1"), "Lobes", {.values = {0.5f}});
    const auto runHost = [&] {
        static StaticHost host;
        host.file.emplace(builder);
        if (!host.decode())
            std::_Exit(3);
        std::exit(2);
    };
    EXPECT_EXIT(runHost(), testing::ExitedWithCode(0), "");
}

} // namespace
} // namespace zel::interface
