/*
 * Writes values through GroupValues into the root of a real HDF5 file, then checks the result both
 * through its readers and through HDF5's own calls. The fixture owns the file and the values, and
 * small helpers open objects by name to look at layout, type, identity and links. The tests cover
 * chunking and compression, replacing a dataset or keeping it in place, failures, texts, type tags
 * and read-only settings. Several tables run their cases one after another on the same name, so
 * the state left by one case is the start of the next.
 */
#include "container/group_values.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>

#include "container/attribute_values.h"
#include "container/hdf5_objects.h"
#include "support/captured_log.h"
#include "support/changing_file.h"
#include "support/zel_file_builder.h"

namespace zel::container {
namespace {

using base::half;

/// The values of the root of a file that may be changed.
struct GroupValuesWriting : testing::Test
{
    test::ChangingFile file;
    FileSettings settings{false, "on disk"};
    // Built from the file and the settings, so it must be declared after both.
    GroupValues values{Hdf5Handle(H5Gopen2(file.id(), ".", H5P_DEFAULT)), settings};

    // Opens the dataset afresh at each call, so after a write it shows whatever now has this name,
    // be it the old object or a new one.
    Hdf5Handle dataset(const char* name) { return Hdf5Handle(H5Dopen2(file.id(), name, H5P_DEFAULT)); }
    Hdf5Handle creation(const char* name) { return Hdf5Handle(H5Dget_create_plist(dataset(name))); }
    Hdf5Handle type(const char* name) { return Hdf5Handle(H5Dget_type(dataset(name))); }
    ObjectInfo::Id identity(const char* name) { return objectInfo(file.id(), name).id; }
    std::vector<std::string> links()
    {
        std::vector<std::string> names;
        // Captures nothing, since HDF5 takes a plain function pointer; the vector travels through
        // the last argument instead. Returning 0 lets the iteration go on.
        const auto add = [](hid_t, const char* name, const H5L_info_t*, void* names) -> herr_t {
            static_cast<std::vector<std::string>*>(names)->push_back(name);
            return 0;
        };
        // Ordered by name, so expected lists must be alphabetical, whatever the order of creation.
        H5Literate(file.id(), H5_INDEX_NAME, H5_ITER_INC, nullptr, add, &names);
        return names;
    }
};

TEST_F(GroupValuesWriting, LargeArraysAreOneCompressedChunk)
{
    std::vector<float> numbers(7680);
    std::iota(numbers.begin(), numbers.end(), 0.0f);
    // Takes only the first 7,679 floats, which are 30,716 bytes. One more float makes 30,720
    // bytes, or 30 KiB, and the array below is chunked rather than compact.
    EXPECT_TRUE(values.writeDataset("small", numbers.data(), {{7679}}));
    EXPECT_TRUE(values.writeDataset("large", numbers.data(), {{96, 80}}));

    EXPECT_EQ(H5Pget_layout(creation("small")), H5D_COMPACT);
    hsize_t chunk[2] = {};
    EXPECT_EQ(H5Pget_chunk(creation("large"), 2, chunk), 2);
    EXPECT_EQ(chunk[0], 96);
    EXPECT_EQ(chunk[1], 80);
    // The order matters: shuffling first puts bytes of equal significance side by side, which
    // helps deflate find repetitions.
    const H5Z_filter_t expected[] = {H5Z_FILTER_SHUFFLE, H5Z_FILTER_DEFLATE};
    ASSERT_EQ(H5Pget_nfilters(creation("large")), 2);
    for (unsigned i = 0; i < 2; ++i) {
        unsigned flags, level = 0, config;
        // On the way in this is the room in level, on the way out the number of values the filter
        // has.
        size_t numValues = 1;
        EXPECT_EQ(H5Pget_filter2(creation("large"), i, &flags, &numValues, &level, 0, nullptr, &config),
                  expected[i]);
        // The one value of the shuffle filter is the element size, 4 for floats; that of deflate
        // is its compression level, 1.
        EXPECT_EQ(level, i == 0 ? sizeof(float) : 1);
    }

    std::vector<float> read(numbers.size());
    EXPECT_TRUE(values.readFloatDataset("large", read.data(), read.size()));
    EXPECT_EQ(read, numbers);
}

TEST_F(GroupValuesWriting, Hdf5ReadsLargeArraysWhetherOrNotTheyCanBeCompressed)
{
    // The first argument only tells the lambda its element type; its value is not used.
    const auto expectSameNumbers = [&]<class Number>(Number, hid_t type) {
        // Even with one byte per number, 40,000 numbers exceed the 30,720 bytes from which the
        // floats above are chunked.
        std::vector<Number> steps(40'000), noise(steps.size()), read(steps.size());
        std::iota(steps.begin(), steps.end(), Number());
        // The generator has its default seed, so every run gets the same noise, which hardly
        // compresses. The steps do compress; as uint8_t they wrap after 255.
        std::ranges::generate(noise, std::mt19937());
        for (const auto& numbers : {steps, noise, steps}) { // each in the place of the one before
            ASSERT_TRUE(values.writeDataset("numbers", numbers.data(), {{200, 200}}));
            // Read by HDF5 itself, so that a mistake shared by the writer and reader of
            // GroupValues can't go unnoticed.
            H5Dread(dataset("numbers"), type, H5S_ALL, H5S_ALL, H5P_DEFAULT, read.data());
            EXPECT_EQ(read, numbers) << sizeof(Number);
        }
    };
    expectSameNumbers(uint8_t(), H5T_NATIVE_UINT8);
    expectSameNumbers(uint16_t(), H5T_NATIVE_UINT16);
    expectSameNumbers(uint32_t(), H5T_NATIVE_UINT32);
}

TEST_F(GroupValuesWriting, ChunksStayBelowFourGiB)
{
    // One slab of 32,768 x 32,767 floats takes 4,294,836,224 bytes, 131,072 less than 4 GiB, which
    // HDF5 doesn't allow a chunk to reach. All three slabs together would exceed it, so the first
    // extent is split to 1. Null data spares the test an array of about 12 GiB.
    ASSERT_TRUE(values.writeDataset<float>("huge", nullptr, {{3, 32768, 32767}}));
    hsize_t chunk[3] = {};
    EXPECT_EQ(H5Pget_chunk(creation("huge"), 3, chunk), 3);
    EXPECT_EQ(std::vector(chunk, chunk + 3), (std::vector<hsize_t>{1, 32768, 32767}));
}

TEST_F(GroupValuesWriting, OnlyTheSameTypeAndShapeStayInPlace)
{
    // 2.5 is exact in both types, so the doubles can be read back as floats and compared for
    // equality.
    const std::vector<double> numbers(12, 2.5);
    const std::vector<float> floats(12, 2.5f);
    // Starts each case with a new 3 x 4 dataset of zeros. The Boolean tag serves as a marker that
    // lasts only if the dataset itself does.
    const auto writeFirst = [&] {
        values.removeDataset("data");
        ASSERT_TRUE(values.writeDataset("data", std::vector<float>(12).data(), {{3, 4}}));
        ASSERT_TRUE(values.setDatasetDataType("data", DatasetDataType::Boolean));
    };
    const struct
    {
        const char* name;
        const void* data;
        hid_t type;
        std::vector<uint64_t> extents;
        bool staysInPlace;
    } cases[] = {{"same", floats.data(), H5T_NATIVE_FLOAT, {3, 4}, true},
                 {"other extents", floats.data(), H5T_NATIVE_FLOAT, {4, 3}, false},
                 {"other rank", floats.data(), H5T_NATIVE_FLOAT, {12}, false},
                 {"other type", numbers.data(), H5T_NATIVE_DOUBLE, {3, 4}, false}};
    for (const auto& [name, data, type, extents, staysInPlace] : cases) {
        writeFirst();
        const Hdf5Handle before = dataset("data"); // keeps its address from being used again
        const ObjectInfo::Id identityBefore = identity("data");
        EXPECT_TRUE(values.writeDataset("data", data, type, extents)) << name;
        EXPECT_EQ(identity("data") == identityBefore, staysInPlace) << name;
        EXPECT_EQ(values.getDatasetDataType("data").empty(), !staysInPlace) << name;
        float read[12] = {};
        EXPECT_TRUE(values.readFloatDataset("data", read, 12)) << name;
        // The last of the 12 numbers was 0 before the write, so this shows that the new data
        // arrived to the end.
        EXPECT_EQ(read[11], 2.5f) << name;
        // A replacement must leave no second link behind, such as one under a temporary name.
        EXPECT_EQ(links(), std::vector<std::string>{"data"}) << name;
    }
    // Relies on the last case, which left 3 x 4 doubles: type and shape match, so the dataset
    // stays in place.
    EXPECT_TRUE(values.writeDataset<double>("data", nullptr, {{3, 4}}));
    double kept = 0;
    // Reads one element at row 2, column 3, the last of the 3 x 4.
    EXPECT_TRUE(values.readDatasetHyperslab("data", &kept, H5T_NATIVE_DOUBLE, {{2, 3}}, {{1, 1}}));
    EXPECT_EQ(kept, 2.5) << "without data the old ones stay";
}

TEST_F(GroupValuesWriting, FailuresAreReportedAndCostNothing)
{
    const test::TemporaryFolder folder;
    const FileSettings onDisk(false, folder / ".");
    values = GroupValues(Hdf5Handle(H5Gopen2(file.id(), ".", H5P_DEFAULT)), onDisk);
    file.set("data", 42).tag("data", "boolean").group("group");
    // 2^50 floats need 4 PiB, more than a disk has room for. The second shape has 2^80 elements, a
    // product that wraps to 0 in 64 bits and would look tiny if it weren't checked.
    const uint64_t petabytes[] = {uint64_t{1} << 50}, overflowing[] = {uint64_t{1} << 40, uint64_t{1} << 40};
    // HDF5 creates no dataset with a compound type that has no members, so this write fails within
    // the library, not in a check of the size.
    const Hdf5Handle unfinished(H5Tcreate(H5T_COMPOUND, 4));

    test::CapturedLog log;
    const struct
    {
        const char* name;
        // Held as a function so that each write runs in the loop, where its own log record and its
        // effect on the file can be checked before the next.
        std::function<bool()> write;
    } cases[] = {
        {"no room", [&] { return values.writeDataset<float>("data", nullptr, petabytes); }},
        {"no room for halves", [&] { return values.writeHalfDataset("data", nullptr, petabytes); }},
        {"overflow", [&] { return values.writeDataset<float>("data", nullptr, overflowing); }},
        {"type refused by HDF5", [&] { return values.writeDataset("data", &petabytes, unfinished); }},
        {"name of a group", [&] { return values.writeStringDataset("group", {"text"}); }},
        {"no name", [&] { return values.writeStringList("", {{"text"}}); }},
    };
    for (const auto& [name, write] : cases) {
        EXPECT_FALSE(write()) << name;
        // Exactly one record for each failure: neither silent nor reported again by an outer call.
        EXPECT_EQ(log.take().size(), 1) << name;
        int32_t kept = 0;
        EXPECT_TRUE(values.readIntDataset("data", &kept, 1)) << name;
        EXPECT_EQ(kept, 42) << name;
        EXPECT_EQ(values.getDatasetDataType("data"), DatasetDataType::Boolean) << name;
        EXPECT_EQ(links(), (std::vector<std::string>{"data", "group"})) << name;
    }
}

TEST_F(GroupValuesWriting, Texts)
{
    EXPECT_TRUE(values.writeStringDataset("text", {"Woven"}));
    // Five characters and the terminating null.
    EXPECT_EQ(H5Tget_size(type("text")), 6);
    EXPECT_EQ(H5Pget_layout(creation("text")), H5D_COMPACT);

    // A dataset's header holds 65,531 bytes of data.
    for (const size_t size : {0, 65'530, 65'531, 1'000'000}) {
        // With the terminating null, 65,530 characters just fit into the header and 65,531 don't.
        // The flag is true for the even sizes and false for 65,531, so both of its values make the
        // round trip.
        const base::EncodedString written{std::string(size, 'x'), size % 2 == 0};
        // Filled beforehand, so that reading the empty text must really replace it.
        base::EncodedString read{"before"};
        EXPECT_TRUE(values.writeStringDataset("text", written)) << size;
        EXPECT_TRUE(values.readStringDataset("text", read)) << size;
        EXPECT_EQ(read, written) << size;
    }
}

TEST_F(GroupValuesWriting, TextLists)
{
    const struct
    {
        std::vector<std::wstring> texts;
        std::vector<std::string> stored;
        bool isUtf8;
    } cases[] = {{{L"a", L"Gr\u00fcn"}, {"a", "Gr\xfcn"}, false},
                 {{L"Gr\u00fcn", L"\u20ac"}, {"Gr\xc3\xbcn", "\xe2\x82\xac"}, true}};
    for (const auto& [texts, stored, isUtf8] : cases) {
        GroupValues::StringList list;
        EXPECT_TRUE(values.writeWideStringList("list", texts));
        EXPECT_TRUE(values.readStringListDatasetEx("list", list));
        EXPECT_EQ(list.strings, stored);
        EXPECT_EQ(H5Tget_cset(type("list")), isUtf8 ? H5T_CSET_UTF8 : H5T_CSET_ASCII);
    }
    // An empty list is stored as no dataset at all, so this removes the one from the loop and
    // still succeeds.
    EXPECT_TRUE(values.writeStringList("list", {}));
    EXPECT_TRUE(links().empty());
}

TEST_F(GroupValuesWriting, TypedValuesCarryTheirTag)
{
    const half halves[] = {half(0.5f), half(-2)};
    EXPECT_TRUE(values.writeHalfDataset("data", halves, {{2}}));
    float floats[2] = {};
    EXPECT_TRUE(values.readFloatDataset("data", floats, 2));
    EXPECT_EQ(floats[1], -2.0f);
    EXPECT_EQ(values.getDatasetScalarType("data", true), DatasetScalarType::Half);

    EXPECT_TRUE(values.writeBooleanDataset("data", true));
    EXPECT_EQ(values.getDatasetScalarType("data", true), DatasetScalarType::Boolean);
    EXPECT_EQ(H5Tget_size(type("data")), 1);

    const int32_t version[] = {1, 4, 0};
    // The tag is wrong for a version on purpose. A plain write of equal type and shape would keep
    // it, so the triple has to remove it itself.
    file.set("Version", {0, 0, 0}).tag("Version", "boolean");
    EXPECT_TRUE(values.writeInt32Triple("Version", version));
    EXPECT_TRUE(values.getDatasetDataType("Version").empty());
    int32_t read[3] = {};
    EXPECT_TRUE(values.readIntDataset("Version", read, 3));
    EXPECT_EQ(read[1], 4);
}

TEST_F(GroupValuesWriting, LegacyBooleanTagOutlivesOnlyItsLikes)
{
    file.set("data", 1);
    const Hdf5Handle data = dataset("data");
    const struct
    {
        DatasetDataType written;
        bool keepsLegacyTag;
    } cases[] = {{DatasetDataType::Boolean, true}, {DatasetDataType::Half, false}, {{}, false}};
    for (const auto& [written, keepsLegacyTag] : cases) {
        // Set again for each case, as the case before may have removed it.
        container::writeInt32Attribute(data, "zel.boolean", 1);
        EXPECT_TRUE(values.setDatasetDataType("data", written)) << written.narrowName();
        EXPECT_EQ(hasAttribute(data, "zel.boolean"), keepsLegacyTag) << written.narrowName();
        EXPECT_EQ(values.getDatasetDataType("data"), written) << written.narrowName();
    }
    EXPECT_FALSE(values.setDatasetDataType("missing", DatasetDataType::Half));

    // Any other value, to show that existing flags are overwritten with 1 and not merged.
    container::writeInt32Attribute(data, "zel.flags", 7);
    EXPECT_TRUE(values.writeDatasetFlags("data"));
    EXPECT_EQ(readInt32Attribute(data, "zel.flags"), 1);
    EXPECT_FALSE(values.writeDatasetFlags("missing"));
}

TEST_F(GroupValuesWriting, ReadOnlyFilesStayAsTheyAre)
{
    const FileSettings readOnly(true, "on disk");
    values = GroupValues(Hdf5Handle(H5Gopen2(file.id(), ".", H5P_DEFAULT)), readOnly);
    // Goes past GroupValues: the file itself can still be changed, and only the settings forbid
    // it.
    file.set("data", 42);
    const int32_t triple[] = {1, 2, 3};
    test::CapturedLog log;
    const struct
    {
        const char* name;
        // The writes run while this table is being filled, from top to bottom, so their warnings
        // are all in the log before it is taken once below.
        bool written;
        // Two for halves and triples, which write both numbers and a tag; a refusal of the first
        // doesn't hide the second.
        size_t numWarnings;
    } cases[] = {{"remove", values.removeDataset("data"), 1},
                 {"number", values.writeDataset("data", triple), 1},
                 {"half", values.writeHalfDataset("data", nullptr), 2},
                 {"triple", values.writeInt32Triple("data", triple), 2},
                 {"text", values.writeStringDataset("text", {"a"}), 1},
                 {"list", values.writeStringList("text", {{"a"}}), 1},
                 {"tag", values.setDatasetDataType("data", DatasetDataType::Half), 1},
                 {"flags", values.writeDatasetFlags("data"), 1},
                 {"number attribute", values.writeInt32Attribute("a", 1), 1},
                 {"text attribute", values.writeStringAttribute("a", {"a"}), 1}};
    const std::vector<std::string> records = log.take();
    size_t expected = 0;
    for (const auto& [name, written, numWarnings] : cases) {
        EXPECT_FALSE(written) << name;
        expected += numWarnings;
    }
    // Compares number and wording at once: the counts above add up to 12 equal records and nothing
    // else.
    EXPECT_EQ(records,
              std::vector<std::string>(expected, "warning: File is read-only. No data written or removed."));
    int32_t kept = 0;
    EXPECT_TRUE(values.readIntDataset("data", &kept, 1));
    EXPECT_EQ(kept, 42);
    EXPECT_EQ(links(), std::vector<std::string>{"data"});
    // The values belong to the root group, so their attributes would appear on the file's root.
    EXPECT_FALSE(hasAttribute(file.id(), "a"));
}

} // namespace
} // namespace zel::container
