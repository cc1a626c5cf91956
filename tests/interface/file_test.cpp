/*
 * Checks the functions that open Zel files and lead from a file to its materials and their
 * measurements. The files are mostly built in memory by ZelFileBuilder and opened through open();
 * the first test also needs a real path. Handles of materials and measurements are looked up by
 * position, number or name, and the file handle is given back with zelCloseFile(), which takes its
 * address. Wrong arguments are expected to give null or zero.
 */
#include <zel/decoding/file.h>

#include <gtest/gtest.h>

#include "base/text.h"
#include "support/captured_log.h"
#include "support/temporary_folder.h"
#include "support/zel_file_builder.h"

namespace zel::interface {
namespace {

using namespace decoding::v1_9;
using test::CapturedLog;
using test::ZelFileBuilder;

using Records = std::vector<std::string>;

// The image ends with this function, so the tests also rely on the library not reading the
// caller's buffer later, even when it loads on demand.
ZelFileHandle* open(const ZelFileBuilder& builder, bool onDemand)
{
    const auto image = builder.image();
    return zelOpenInMemory(image.data(), image.size(), onDemand);
}

std::string idOf(ZelMaterialHandle* material)
{
    // If the call writes nothing, the failed comparison shows this word and not uninitialised
    // memory.
    char name[64] = "none";
    zelGetMaterialIDString(material, name, sizeof name);
    return name;
}

TEST(File, OpensAndClosesWithItsReasonsInTheLog)
{
    const test::TemporaryFolder folder;
    // The name holds the two UTF-8 bytes of one non-ASCII letter, so that the narrow and the wide
    // function have to agree on more than ASCII.
    const std::string path = folder / "n\xc3\xa4.zel";
    CapturedLog log;
    EXPECT_EQ(zelOpenFile(path.c_str(), true, false), nullptr);
    // A failure logs its reason first and then the call that failed. The lists are compared whole,
    // so one message too many fails as well.
    EXPECT_EQ(log.take(), (Records{"error: Zel file \"" + path + "\": Tried to create new read-only file.",
                                   "error: Opening Zel file failed"}));
    EXPECT_EQ(zelOpenFile(nullptr, true, false), nullptr);
    // A null argument is refused up front, with a single message that names the parameter.
    EXPECT_EQ(log.take(), Records{"error: zel::decoding::v1_9::zelOpenFile(): Invalid value for sPath"});
    EXPECT_EQ(zelOpenInMemory("no file", 7, false), nullptr);
    EXPECT_EQ(log.take().back(), "error: Opening Zel file from memory failed");
    EXPECT_EQ(zelOpenInMemory(nullptr, 100, false), nullptr);
    EXPECT_EQ(log.take(), Records{"error: zel::decoding::v1_9::zelOpenInMemory(): Invalid value for pData"});
    EXPECT_EQ(open(ZelFileBuilder({0, 5, 9}), false), nullptr);
    EXPECT_EQ(log.take(),
              (Records{"error: File has unsupported Zel version 0.5! (The current Zel version is 1.x)",
                       "error: Opening Zel file from memory failed"}));

    // Without the read-only flag the missing file is created. It stays on disk after closing,
    // which the wide call below needs.
    ZelFileHandle* file = zelOpenFile(path.c_str(), false, true);
    ASSERT_NE(file, nullptr);
    EXPECT_EQ(zelGetNumberOfMaterials(file), 0);
    EXPECT_EQ(zelGetDefaultMaterial(file), nullptr);
    zelCloseFile(&file);
    EXPECT_EQ(file, nullptr);
    // The first close has set the handle to null, so closing again does nothing, and neither does
    // a null address. The empty log at the end covers both.
    zelCloseFile(&file);
    zelCloseFile(nullptr);

    file = zelOpenFileW(base::utf8ToWide(path).c_str(), true, false);
    EXPECT_NE(file, nullptr) << "the same path as wide text";
    zelCloseFile(&file);
    EXPECT_EQ(log.take(), Records());
}

TEST(File, MaterialsByPositionNameAndDefault)
{
    // Loading on demand must not change any answer.
    for (const bool onDemand : {false, true}) {
        ZelFileBuilder builder;
        const auto materials = builder.group("@Materials", "Collection<Material>");
        materials.group("Stoff<U+00E4>", "Material");
        materials.group("Leather", "Material");
        // A group of another class still takes up a position: it is counted, but there is no
        // material to get from it.
        materials.group("Other", "Regular");
        ZelFileHandle* file = open(builder, onDemand);
        EXPECT_EQ(zelGetNumberOfMaterials(file), 3);
        // Positions follow the sorted names, not the order of creation: Leather is 0, Other is 1
        // and Stoff is 2.
        EXPECT_EQ(idOf(zelGetMaterial(file, 0)), "Leather");
        EXPECT_EQ(zelGetMaterial(file, 1), nullptr) << "no material";
        EXPECT_EQ(zelGetMaterial(file, 3), nullptr);
        EXPECT_EQ(zelGetMaterial(file, -1), nullptr);
        EXPECT_EQ(zelFindMaterialByIDString(file, "Leather"), zelGetMaterial(file, 0));
        EXPECT_EQ(zelFindMaterialByIDString(file, "leather"), nullptr);
        EXPECT_EQ(zelFindMaterialByIDString(file, nullptr), nullptr);
        // With several groups and no DefaultItemName there is no default to fall back on.
        EXPECT_EQ(zelGetDefaultMaterial(file), nullptr);
        EXPECT_EQ(zelGetDefaultMaterialName(file, nullptr, 0), 0);

        wchar_t name[16];
        // The size goes in and comes back in bytes, with the terminator: six letters and a zero
        // are 7 wide characters. The escaped U+00E4 of the group name arrives as the letter
        // itself.
        EXPECT_EQ(zelGetMaterialDisplayName(zelGetMaterial(file, 2), name, sizeof name), 7 * sizeof(wchar_t));
        EXPECT_STREQ(name, L"Stoff\u00e4");
        char id[4];
        // The result is the size that the whole name needs, 7 letters and a zero, although only 3
        // letters and a zero fit here.
        EXPECT_EQ(zelGetMaterialName(file, 0, id, sizeof id), 8);
        EXPECT_STREQ(id, "Lea");
        zelCloseFile(&file);

        // Only a newly built image has this setting, so the file is opened again.
        materials.set("DefaultItemName", "Leather");
        file = open(builder, onDemand);
        EXPECT_EQ(idOf(zelGetDefaultMaterial(file)), "Leather");
        zelCloseFile(&file);
    }
}

TEST(File, TheOnlyMaterialIsTheDefault)
{
    ZelFileBuilder builder;
    // The default names a material that does not exist, and the single material is taken all the
    // same.
    builder.group("@Materials", "Collection<Material>").set("DefaultItemName", "x").group("M", "Material");
    ZelFileHandle* file = open(builder, false);
    EXPECT_EQ(idOf(zelGetDefaultMaterial(file)), "M");
    zelCloseFile(&file);
}

TEST(File, MeasurementsByNumber)
{
    ZelFileBuilder builder;
    const auto measurements = builder.group("@Materials", "Collection<Material>")
                                  .group("M", "Material")
                                  .group("@Measurements", "Enumeration<Measurement>");
    // The names are numbers with gaps. Looking up by position would find something at 1, whereas
    // looking up by number finds nothing there.
    measurements.group("0", "Measurement");
    measurements.group("10", "Measurement");
    measurements.group("2", "Measurement");
    ZelFileHandle* file = open(builder, true);
    ZelMaterialHandle* material = zelGetMaterial(file, 0);
    EXPECT_EQ(zelGetNumberOfMeasurements(material), 3);
    EXPECT_NE(zelGetMeasurement(material, 2), nullptr);
    EXPECT_EQ(zelGetMeasurement(material, 1), nullptr);
    EXPECT_EQ(zelGetMeasurement(material, -1), nullptr);

    // Handles of another kind count as null.
    auto* measurement = reinterpret_cast<ZelMaterialHandle*>(zelGetMeasurement(material, 2));
    EXPECT_EQ(zelGetNumberOfMeasurements(measurement), 0);
    EXPECT_EQ(zelGetMaterialIDString(measurement, nullptr, 0), 0);
    EXPECT_EQ(zelGetMaterialIDString(nullptr, nullptr, 0), 0);
    EXPECT_EQ(zelGetNumberOfMaterials(nullptr), 0);
    zelCloseFile(&file);
}

} // namespace
} // namespace zel::interface
