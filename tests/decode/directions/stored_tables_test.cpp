/*
 * Tests tables of directions that are stored in a file: they are built when missing, written, read
 * back, and shared by decoders that ask for equal ones. A stored table consists of records, with
 * three indices and three weights each, and of lines that say which cells of a grid row have
 * records. Lines that overreach are clipped, whereas unsound records make the loader build a table
 * in memory instead.
 */
#include "decode/directions/stored_tables.h"

#include <limits>

#include <gtest/gtest.h>

#include "support/captured_log.h"
#include "support/opened_file.h"
#include "support/recording_listener.h"

namespace zel::decode {
namespace {

using test::GroupBuilder;

/// Five directions, and a grid of four by four cells.
HemisphereLerpLUT makeTable()
{
    return {.resolution = 4,
            .samples = {{0.5f, 0.5f}, {0.9f, 0.5f}, {0.5f, 0.9f}, {0.1f, 0.5f}, {0.5f, 0.1f}}};
}

// All centres but those of the four corners lie on the disk.
const std::vector<int32_t> kLines = {1, 2, 0, 0, 4, 2, 0, 4, 6, 1, 2, 10};

/// The datasets of a table that shows the same direction everywhere, as no triangulation would.
struct Stored
{
    // Twelve records of three. Index 4 is the last of the five samples, so it is still valid.
    std::vector<int32_t> indices = std::vector<int32_t>(36, 4);
    // The tests recognise a table that was read from the file by this weight.
    std::vector<float> weights = std::vector<float>(36, 0.25f);
    // Each row of the grid has a first column, a number of cells and a first record. Row 0 begins
    // at column 1 and has 2 cells from record 0 on, row 1 has 4 from record 2 on; 2 + 4 + 4 + 2
    // gives the twelve records.
    std::vector<int32_t> lines = kLines;
};

void addTable(const GroupBuilder& file, const std::string& name, const Stored& stored)
{
    file.group("tables", "Collection<HemisphereLUT>")
        .group(name, "HemisphereLUT")
        .set("Indices", stored.indices)
        .set("Weights", stored.weights)
        .set("Lines", stored.lines);
}

std::vector<std::string> load(test::OpenedFile& file, const std::string& name, HemisphereLerpLUT& table)
{
    test::CapturedLog log;
    // The table goes in as the request and comes out as the result. The pointer is dereferenced
    // unchecked, so loading must return a table even where none could be built.
    table =
        *loadHemisphereLerpLUT(table, &file.get<nodes::HemisphereLUTCollectionNode>("tables"), name, nullptr);
    return log.take();
}

TEST(StoredTables, AreBuiltOnceAndThenRead)
{
    test::ZelFileBuilder builder;
    builder.group("tables", "Collection<HemisphereLUT>");
    test::OpenedFile file(builder);
    HemisphereLerpLUT built = makeTable();
    // There is no such table yet, so this call builds it and writes it to the file without a
    // warning.
    EXPECT_EQ(load(file, "Views", built), std::vector<std::string>());

    const auto& node = file.get<container::ZelHemisphereLUTNode>("tables/Views");
    std::vector<int32_t> lines(kLines.size());
    ASSERT_TRUE(node.readDataset("Lines", lines.data(), lines.size()));
    EXPECT_EQ(lines, kLines);

    HemisphereLerpLUT read = makeTable();
    // Neither value is that of the stored table, so the checks below show that reading replaces
    // both.
    read.resolution = 512;
    read.interpolationToZero = false;
    ASSERT_TRUE(readHemisphereLerpLUT(node, read));
    EXPECT_EQ(read.resolution, 4);
    EXPECT_TRUE(read.interpolationToZero);
    ASSERT_EQ(read.records.size(), 12u);
    for (size_t i = 0; i < 12; ++i) {
        EXPECT_EQ(read.records[i].indices, built.records[i].indices) << i;
        EXPECT_EQ(read.records[i].weights, built.records[i].weights) << i;
    }
}

TEST(StoredTables, HaveRunsThatAreClippedToGridAndRecords)
{
    test::ZelFileBuilder builder;
    // Rows may count up to the whole grid, begin before it, or have records that don't exist.
    addTable(builder, "runs", {.lines = {1, 4, 0, -2, 4, 2, 0, 4, 10, 1, 2, -1}});
    test::OpenedFile file(builder);
    HemisphereLerpLUT table = makeTable();
    ASSERT_TRUE(readHemisphereLerpLUT(file.get<container::ZelHemisphereLUTNode>("tables/runs"), table));
    std::string cells;
    for (int i = 0; i < 16; ++i) {
        const DiskPoint center{(i % 4 + 0.5f) / 4, (i / 4 + 0.5f) / 4};
        cells += lookupDiskGridCell(table, center).weights[0] == 0.25f ? 'x' : '.';
    }
    // Row 0 would end at column 4 and loses its last cell. Row 1 begins at -2, so only its last
    // two cells are on the grid. Row 2 starts at record 10 and runs out after record 11. Row 3
    // starts at record -1, so column 1 stays empty and column 2 gets record 0.
    EXPECT_EQ(cells, ".xxx"
                     "xx.."
                     "xx.."
                     "..x.");
}

TEST(StoredTables, AreBuiltAnewForTheDecoderAloneWhereTheFilesAreUnsound)
{
    test::ZelFileBuilder builder;
    constexpr float kNan = std::numeric_limits<float>::quiet_NaN();
    // There are samples 0 to 4, so index 5 is one too far. 33 weights don't match 36 indices, and
    // 15 values in "Lines" make five rows instead of four.
    const std::pair<const char*, Stored> cases[] = {
        {"sound", {}},
        {"a direction that doesn't exist", {.indices = std::vector<int32_t>(36, 5)}},
        {"a negative index", {.indices = std::vector<int32_t>(36, -1)}},
        {"weights that aren't finite", {.weights = std::vector<float>(36, kNan)}},
        {"fewer weights", {.weights = std::vector<float>(33, 0.25f)}},
        {"a finer grid than there are records for", {.lines = std::vector<int32_t>(15)}},
    };
    for (const auto& [name, stored] : cases)
        addTable(builder, name, stored);
    builder.group("tables/nothing", "HemisphereLUT");
    test::OpenedFile file(builder);
    for (const std::string& name : file.get<container::ZelBaseNode>("tables").listChildNames()) {
        HemisphereLerpLUT table = makeTable();
        EXPECT_EQ(load(file, name, table), std::vector<std::string>()) << name;
        // A table that was built anew has other weights in its first record, so this tells which
        // of the two ways was taken.
        const bool isStored = table.records.at(0).weights == std::array{0.25f, 0.25f, 0.25f};
        EXPECT_EQ(isStored, name == "sound") << name;
    }
    // The substitute isn't written back: the empty node is still empty after loading.
    EXPECT_FALSE(file.get<container::ZelHemisphereLUTNode>("tables/nothing").hasDataset("Indices"));

    // Such a file opens even if there is no table to be had.
    HemisphereLerpLUT table = makeTable();
    // Three directions are too few to build from. Loading turns that failure into a warning and
    // leaves the records empty.
    table.samples.resize(3);
    EXPECT_EQ(load(file, "nothing", table),
              std::vector<std::string>{
                  "warning: Only the first direction of \"nothing\" is shown: invalid point set"});
    EXPECT_TRUE(table.records.empty());
}

TEST(StoredTables, AreNotNeededInFilesThatCantBeWritten)
{
    test::ZelFileBuilder builder;
    builder.group("tables", "Collection<HemisphereLUT>");
    // The second argument makes the file read-only. The table is built in full all the same, and
    // that it can't be stored is no reason for a warning.
    test::OpenedFile file(builder, true);
    HemisphereLerpLUT table = makeTable();
    EXPECT_EQ(load(file, "Views", table), std::vector<std::string>());
    EXPECT_EQ(table.records.size(), 12u);
}

TEST(StoredTables, AreSharedByDecodersThatHaveEqualOnes)
{
    test::ZelFileBuilder builder;
    builder.group("tables", "Collection<HemisphereLUT>");
    addTable(builder, "of another kind", {});
    test::OpenedFile file(builder);
    // Hides the function of the same name above and returns the shared pointer itself, so that the
    // tests can compare identities instead of contents.
    const auto load = [&](const char* name, base::ProgressListener* listener = nullptr) {
        return loadHemisphereLerpLUT(makeTable(), &file.get<nodes::HemisphereLUTCollectionNode>("tables"),
                                     name, listener);
    };
    const HemisphereLUTPointer ofAnotherKind = load("of another kind");
    HemisphereLUTPointer built = load("first");
    // Both calls pass the same request, but the records in the file differ from those that are
    // built, so the two may not share a table.
    EXPECT_NE(built, ofAnotherKind);
    EXPECT_EQ(load("first"), built);

    // Nothing is built again, not even where the one that decoders have was read from a file.
    test::RecordingListener listener;
    EXPECT_EQ(load("second", &listener), built);
    // This was the test's last pointer to the built table, so the next call has to get "first"
    // from the file.
    built.reset();
    const HemisphereLUTPointer read = load("first");
    EXPECT_EQ(load("third"), read);
    EXPECT_EQ(load("fourth", &listener), read);
    // The listener was passed for "second" and "fourth"; no fraction at all means that neither was
    // built.
    EXPECT_EQ(listener.fractions, std::vector<double>());
    EXPECT_EQ(load("fourth"), read);
}

} // namespace
} // namespace zel::decode
