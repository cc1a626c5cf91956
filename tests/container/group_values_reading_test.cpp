/*
 * Reads datasets of many forms through GroupValues and compares them with what was put into the
 * file. The fixture creates a file, which a builder fills or store() fills by plain HDF5 calls,
 * and reads it through values while it is still open. A read that suits gives the values, and one
 * that doesn't returns false and leaves number buffers alone but empties texts, lists and columns.
 * The later tests turn to chunks, filters and blocks, and then to data that are refused because
 * they lie in other files or claim more than the file has.
 */
#include "container/group_values.h"

#include <gtest/gtest.h>

#include <cmath>
#include <fstream>
#include <numeric>
#include <random>

#include "support/captured_log.h"
#include "support/changing_file.h"
#include "support/zel_file_builder.h"

namespace zel::container {
namespace {

using base::half;

/// The values of the root of a file that a test builds.
struct GroupValuesReading : testing::Test
{
    // Members are built in this order and destroyed in reverse: values needs the file's id and the
    // settings, and its group is closed before the file.
    test::ChangingFile file;
    FileSettings settings{false, "on disk"};
    GroupValues values{Hdf5Handle(H5Gopen2(file.id(), ".", H5P_DEFAULT)), settings};

    /// Stores what the builder has no word for.
    void store(const char* name, hid_t type, const std::vector<hsize_t>& extents, hid_t creation,
               const void* data)
    {
        // Without extents the dataset is a scalar. Without data it is created but never written. A
        // failed ASSERT leaves only this function, and the test that called it goes on.
        const Hdf5Handle space(
            extents.empty() ? H5Screate(H5S_SCALAR)
                            : H5Screate_simple(static_cast<int>(extents.size()), extents.data(), nullptr));
        const Hdf5Handle dataset(
            H5Dcreate2(values.group(), name, type, space, H5P_DEFAULT, creation, H5P_DEFAULT));
        ASSERT_TRUE(dataset) << name;
        if (data) {
            ASSERT_GE(H5Dwrite(dataset, type, H5S_ALL, H5S_ALL, H5P_DEFAULT, data), 0) << name;
        }
    }
    static Hdf5Handle fixedText(size_t size, H5T_cset_t charset = H5T_CSET_ASCII)
    {
        // The size is in bytes and has to make room for a terminating zero if the text has one.
        // H5T_VARIABLE in its place gives a type for texts of any length.
        Hdf5Handle type(H5Tcopy(H5T_C_S1));
        H5Tset_size(type, size);
        H5Tset_cset(type, charset);
        return type;
    }
};

TEST_F(GroupValuesReading, NumbersConvertBetweenTypes)
{
    // All four datasets hold the same two numbers. The last is stored as floats but tagged "half",
    // so its tag and its stored type differ, and the stored one has to decide how the bits are
    // read.
    file.set("floats", {1.5f, -2.75f})
        .set("doubles", {1.5, -2.75})
        .set("halves", {half(1.5f), half(-2.75f)})
        .set("floats called halves", {1.5f, -2.75f})
        .tag("floats called halves", "half");
    for (const char* name : {"floats", "doubles", "halves", "floats called halves"}) {
        float floats[2] = {};
        half halves[2] = {};
        int32_t integers[2] = {};
        EXPECT_TRUE(values.readFloatDataset(name, floats, 2)) << name;
        EXPECT_TRUE(values.readHalfDataset(name, halves, 2)) << name;
        EXPECT_TRUE(values.readIntDataset(name, integers, 2)) << name;
        EXPECT_EQ(floats[0], 1.5f) << name;
        EXPECT_EQ(floats[1], -2.75f) << name;
        EXPECT_EQ(halves[0], 1.5f) << name;
        EXPECT_EQ(halves[1], -2.75f) << name;
        // Fractions are cut toward zero: 1.5 gives 1, and -2.75 gives -2 rather than -3.
        EXPECT_EQ(integers[0], 1) << name;
        EXPECT_EQ(integers[1], -2) << name;
    }
}

TEST_F(GroupValuesReading, EveryHalfWidens)
{
    // Each of the 65,536 bit patterns occurs once, at the index equal to its bits. That's why the
    // checks below can look up infinity at 0x7c00, minus infinity at 0xfc00 and a NaN at 0x7e00.
    std::vector<half> all(1 << 16);
    for (size_t i = 0; i < all.size(); ++i)
        all[i].setBits(static_cast<uint16_t>(i));
    file.set("all", all);
    std::vector<float> floats(all.size());
    std::vector<int32_t> integers(all.size());
    ASSERT_TRUE(values.readFloatDataset("all", floats.data(), floats.size()));
    ASSERT_TRUE(values.readIntDataset("all", integers.data(), integers.size()));
    for (size_t i = 0; i < all.size(); ++i) {
        const bool isNan = all[i].isNan();
        ASSERT_TRUE(isNan ? std::isnan(floats[i]) : floats[i] == all[i]) << i;
        ASSERT_TRUE(!all[i].isFinite() || integers[i] == std::trunc(floats[i])) << i;
    }
    EXPECT_EQ(integers[0x7c00], INT32_MAX);
    EXPECT_EQ(integers[0xfc00], INT32_MIN);
    EXPECT_EQ(integers[0x7e00], 0);
}

TEST_F(GroupValuesReading, OtherDatasetsLeaveTheBufferAlone)
{
    // "three" has numbers of a fitting type, but one more than is asked for. The count has to
    // match exactly.
    file.set("three", {1.0f, 2.0f, 3.0f}).set("text", "12").group("group");
    for (const char* name : {"three", "text", "group", "missing", ""}) {
        float pair[2] = {7, 8};
        int32_t integers[2] = {7, 8};
        half halves[2] = {7, 8};
        EXPECT_FALSE(values.readDataset(name, pair, 2)) << name;
        EXPECT_FALSE(values.readFloatDataset(name, pair, 2)) << name;
        EXPECT_FALSE(values.readIntDataset(name, integers, 2)) << name;
        EXPECT_FALSE(values.readHalfDataset(name, halves, 2)) << name;
        EXPECT_EQ(pair[0] + integers[0] + halves[0], 21) << name;
    }
}

TEST_F(GroupValuesReading, Shapes)
{
    file.set("scalar", 1.0f)
        .set("line", {1, 2, 3})
        .set("box", std::vector<float>(24), {2, 3, 4})
        .set("text", "ab");
    const struct
    {
        const char* name;
        std::vector<uint64_t> extents;
    } cases[] = {{"scalar", {1}}, {"line", {3}}, {"box", {2, 3, 4}}, {"text", {1}}, {"missing", {}}};
    for (const auto& [name, extents] : cases) {
        // An empty product is 1, though a missing dataset has 0 elements, hence the choice below.
        // The start value as uint64_t keeps the product in 64 bits.
        const uint64_t count =
            std::accumulate(extents.begin(), extents.end(), uint64_t{1}, std::multiplies());
        EXPECT_EQ(values.getDatasetRank(name), extents.size()) << name;
        EXPECT_EQ(values.getDatasetNumElements(name), extents.empty() ? 0 : count) << name;
        for (size_t rank = 0; rank < 5; ++rank) {
            std::vector<uint64_t> found(rank, 99);
            // Only a span of just the right length is filled. Others keep their 99s, and one of
            // length 0 fails even for "missing", whose rank is 0.
            const bool fits = rank == extents.size() && rank > 0;
            EXPECT_EQ(values.getDatasetExtents(name, found), fits) << name << ", rank " << rank;
            EXPECT_EQ(found, fits ? extents : std::vector<uint64_t>(rank, 99)) << name << ", rank " << rank;
        }
    }
}

TEST_F(GroupValuesReading, ScalarTypes)
{
    using enum DatasetScalarType;
    const Hdf5Handle row(H5Tcreate(H5T_COMPOUND, 4));
    H5Tinsert(row, "Theta", 0, H5T_NATIVE_FLOAT);
    store("table", row, {1}, H5P_DEFAULT, nullptr);
    store("opaque", Hdf5Handle(H5Tcreate(H5T_OPAQUE, 4)), {1}, H5P_DEFAULT, nullptr);
    store("legacy boolean", H5T_NATIVE_INT, {}, H5P_DEFAULT, nullptr);
    const Hdf5Handle legacy(H5Dopen2(file.id(), "legacy boolean", H5P_DEFAULT));
    // The attribute gets no value, so its presence alone makes the integer a boolean.
    Hdf5Handle(H5Acreate2(legacy, "zel.boolean", H5T_NATIVE_INT, Hdf5Handle(H5Screate(H5S_SCALAR)),
                          H5P_DEFAULT, H5P_DEFAULT));
    file.set("text", "a").set("utf8", "\xc3\xa4").set("int", 1).set("float", 1.0).set("boolean", true);
    file.set("half", half(1)).set("float boolean", 1.0f).tag("float boolean", "boolean");
    file.set("float half", 1.0f).tag("float half", "half").set("int other", 1).tag("int other", "other");
    // The second type is what is found if halves are asked for. Without that, "half" passes as
    // Integer and "float half" as Float. The tag "boolean" doesn't turn floats into booleans.
    const struct
    {
        const char* name;
        DatasetScalarType type, withHalf;
    } cases[] = {{"missing", None, None},         {"text", String, String},
                 {"utf8", String, String},        {"int", Integer, Integer},
                 {"int other", Integer, Integer}, {"float", Float, Float},
                 {"float boolean", Float, Float}, {"table", Compound, Compound},
                 {"boolean", Boolean, Boolean},   {"legacy boolean", Boolean, Boolean},
                 {"half", Integer, Half},         {"float half", Float, Half}};
    for (const auto& [name, type, withHalf] : cases) {
        bool isUtf8 = true;
        EXPECT_EQ(values.getDatasetScalarType(name, false, &isUtf8), type) << name;
        EXPECT_EQ(isUtf8, std::string("utf8") == name) << name;
        EXPECT_EQ(values.getDatasetScalarType(name, true), withHalf) << name;
    }
    EXPECT_THROW(values.getDatasetScalarType("opaque", false), std::runtime_error);
    EXPECT_EQ(values.getDatasetDataType("int other").orEmptyWideString(), L"other");
    EXPECT_TRUE(values.getDatasetDataType("int").empty());
}

TEST_F(GroupValuesReading, DatasetNamesAreInByteOrder)
{
    // "a" is a group, "lost" leads nowhere and "elsewhere" leads out of the file, so none of them
    // is listed. "c" leads to a dataset and is.
    file.set("b", 1).set("B", 1).set("10", 1).set("2", 1).group("a");
    file.softLink("lost", "/nowhere").softLink("c", "/b").externalLink("elsewhere", "other.zel", "/x");
    // Bytes are compared, not numbers or letters: '1' comes before '2', so "10" precedes "2", and
    // capitals precede small letters.
    EXPECT_EQ(values.listDatasetNames(), (std::vector<std::string>{"10", "2", "B", "b", "c"}));
    EXPECT_THROW(GroupValues().listDatasetNames(), std::runtime_error);
}

TEST_F(GroupValuesReading, Texts)
{
    file.set("plain", "Woven").set("utf8", "Gr\xc3\xbcn").set("empty", "").list("variable", {"Woven"});
    store("latin1", fixedText(5), {}, H5P_DEFAULT, "Gr\xfcn");
    store("unterminated", fixedText(3), {1}, H5P_DEFAULT, "abc");
    // The type promises UTF-8, but a lone 0xfc isn't valid there, so the text is read as Latin-1
    // instead.
    store("broken utf8", fixedText(5, H5T_CSET_UTF8), {}, H5P_DEFAULT, "Gr\xfcn");
    const char* null = nullptr;
    store("null", fixedText(H5T_VARIABLE), {}, H5P_DEFAULT, &null);
    const struct
    {
        const char* name;
        std::wstring text;
    } cases[] = {{"plain", L"Woven"},    {"utf8", L"Gr\u00fcn"},   {"empty", L""},
                 {"variable", L"Woven"}, {"latin1", L"Gr\u00fcn"}, {"broken utf8", L"Gr\u00fcn"},
                 {"null", L""},          {"unterminated", L"abc"}};
    for (const auto& [name, expected] : cases) {
        std::wstring wide = L"before";
        std::string latin1, utf8;
        EXPECT_TRUE(values.readWideStringDataset(name, wide)) << name;
        EXPECT_EQ(wide, expected) << name;
        EXPECT_TRUE(values.readLatin1StringDataset(name, latin1)) << name;
        EXPECT_EQ(latin1, base::wideToLatin1(expected)) << name;
        EXPECT_TRUE(values.readUtf8StringDataset(name, utf8)) << name;
        EXPECT_EQ(utf8, base::wideToUtf8(expected)) << name;
    }

    file.set("number", 1).list("two", {"a", "b"});
    for (const char* name : {"missing", "number", "two"}) {
        base::EncodedString text{"before", true};
        // Unlike the buffers for numbers, the text is emptied by a failed read. "two" fails
        // because it holds two texts where one is asked for.
        EXPECT_FALSE(values.readStringDataset(name, text)) << name;
        EXPECT_EQ(text, base::EncodedString()) << name;
        EXPECT_EQ(values.readWideStringDatasetOr(name, L"default"), L"default") << name;
    }
}

TEST_F(GroupValuesReading, TextLists)
{
    file.list("variable", {"a", "", "Gr\xc3\xbcn"}).list("none", {}).set("one", "Woven");
    store("fixed", fixedText(2), {2}, H5P_DEFAULT, "a\0b");
    GroupValues::StringList list;
    EXPECT_TRUE(values.readStringListDatasetEx("variable", list));
    EXPECT_EQ(list.strings, (std::vector<std::string>{"a", "", "Gr\xc3\xbcn"}));
    EXPECT_TRUE(list.isUtf8);
    EXPECT_TRUE(values.readStringListDatasetEx("one", list));
    EXPECT_EQ(list.strings, (std::vector<std::string>{"Woven"}));
    EXPECT_FALSE(list.isUtf8);
    for (const char* name : {"none", "fixed", "missing"}) {
        EXPECT_FALSE(values.readStringListDatasetEx(name, list)) << name;
        EXPECT_TRUE(list.strings.empty()) << name;
    }
}

TEST_F(GroupValuesReading, Timestamps)
{
    file.timestamp("day", "1970-01-02T00:00:00Z")
        .timestamp("leap", "2020-02-29T12:30:15Z")
        .timestamp("before", "1969-12-31T23:59:59Z")
        .timestamp("local", "2020-02-29 12:30:15")
        .timestamp("month", "2020-13-01T00:00:00Z")
        .timestamp("date", "2020-02-29")
        .timestamp("cut", "2020-02-29T12:30:1")
        .set("untagged", "1970-01-02T00:00:00Z");
    int64_t ticks = 0;
    EXPECT_TRUE(values.readTimestampDataset("day", ticks));
    // Ticks are 100 nanoseconds since 1970: one day is 86,400 seconds times 10,000,000. Earlier
    // times are negative, so the second before 1970 gives -10,000,000.
    EXPECT_EQ(ticks, 864'000'000'000);
    EXPECT_TRUE(values.readTimestampDataset("leap", ticks));
    EXPECT_EQ(ticks, 1'582'979'415 * 10'000'000LL); // date -u -d 2020-02-29T12:30:15Z +%s
    EXPECT_TRUE(values.readTimestampDataset("before", ticks));
    EXPECT_EQ(ticks, -10'000'000);
    // In turn these have no Z, a 13th month, no time, one digit of seconds, no tag and no dataset.
    // "untagged" has the same text as "day", so the tag is required.
    for (const char* name : {"local", "month", "date", "cut", "untagged", "missing"})
        EXPECT_FALSE(values.readTimestampDataset(name, ticks)) << name;
}

TEST_F(GroupValuesReading, Tables)
{
    // Rows as another machine may have written them: with gaps and in the other byte order.
#pragma pack(push, 1)
    struct Row
    {
        char gap[3];
        uint8_t theta[4];
        char name[2];
        uint8_t index[2];
    };
#pragma pack(pop)
    // The highest byte comes first: 3f 80 00 00 is 1.0f, c0 00 00 00 is -2.0f, and 01 02 is 258.
    const Row rows[] = {{{}, {0x3f, 0x80, 0, 0}, "a", {1, 2}}, {{}, {0xc0, 0, 0, 0}, "b", {0, 3}}};
    const Hdf5Handle row(H5Tcreate(H5T_COMPOUND, sizeof(Row)));
    H5Tinsert(row, "Theta", offsetof(Row, theta), H5T_IEEE_F32BE);
    H5Tinsert(row, "Name", offsetof(Row, name), fixedText(2));
    H5Tinsert(row, "Index", offsetof(Row, index), H5T_STD_U16BE);
    store("table", row, {2}, H5P_DEFAULT, rows);
    store("grid", row, {1, 2}, H5P_DEFAULT, rows);

    TableColumns columns;
    const std::string numbers[] = {"Index", "Theta", "Phi"};
    // Columns that the table lacks are passed over, so "Phi" doesn't hinder the other two. If none
    // of the names is there, the read fails and the columns are emptied. Without names all columns
    // are asked for, and the text in "Name" makes that fail.
    ASSERT_TRUE(values.readCompoundDataset("table", columns, numbers));
    EXPECT_EQ(columns.size(), 2);
    EXPECT_EQ(columns["Theta"], TableColumn(std::vector<float>{1, -2}));
    EXPECT_EQ(columns["Index"], TableColumn(std::vector<unsigned short>{0x0102, 3}));

    const std::string unknown[] = {"Phi"};
    EXPECT_FALSE(values.readCompoundDataset("table", columns, unknown));
    EXPECT_TRUE(columns.empty());
    EXPECT_FALSE(values.readCompoundDataset("table", columns)) << "Name is no number";
    EXPECT_FALSE(values.readCompoundDataset("grid", columns, numbers));
    EXPECT_FALSE(values.readCompoundDataset("missing", columns));
}

TEST_F(GroupValuesReading, Blocks)
{
    std::vector<float> grid(20);
    std::iota(grid.begin(), grid.end(), 0.0f);
    file.set("grid", grid, {4, 5}).set("scalar", 1.0f);
    float block[4] = {};
    const auto read = [&](const char* name, std::vector<uint64_t> offsets, std::vector<uint64_t> counts) {
        return values.readDatasetHyperslab(name, block, H5T_NATIVE_FLOAT, offsets, counts);
    };
    // A value is 5 times its row plus its column, so rows 1 and 2 with columns 3 and 4 give 8, 9,
    // 13 and 14.
    EXPECT_TRUE(read("grid", {1, 3}, {2, 2}));
    EXPECT_EQ(std::vector(block, block + 4), (std::vector<float>{8, 9, 13, 14}));
    EXPECT_FALSE(read("grid", {3, 3}, {2, 2})) << "beyond the last row";
    // The offset plus 2 wraps round to 1, so a check that simply added them would let this
    // through.
    EXPECT_FALSE(read("grid", {~0ull, 0}, {2, 2}));
    EXPECT_FALSE(read("grid", {1}, {2}));
    EXPECT_FALSE(read("scalar", {}, {}));
}

// The filters run in the order of the letters when data are written, and backwards when they are
// read. Any letter but s and d adds a checksum.
void addFilters(hid_t creation, std::string_view letters)
{
    for (const char letter : letters)
        letter == 's'   ? H5Pset_shuffle(creation)
        : letter == 'd' ? H5Pset_deflate(creation, 1)
                        : H5Pset_fletcher32(creation);
}

TEST_F(GroupValuesReading, EveryWayOfStoringLargeArrays)
{
    std::mt19937 random;
    std::vector<uint32_t> smooth(70 * 300), noise(70 * 300);
    std::iota(smooth.begin(), smooth.end(), 0);
    std::generate(noise.begin(), noise.end(), random);
    // The first chunk holds the whole array. 32 x 64 divides neither side, so 3 x 5 chunks are
    // needed and those at the edges reach beyond the array. The last shape gives 300 chunks of one
    // column.
    for (const std::vector<hsize_t>& chunk : {std::vector<hsize_t>{70, 300}, {32, 64}, {70, 1}})
        for (const char* filters : {"", "s", "d", "sd", "c", "sdc", "csd", "dc"})
            for (const auto* numbers : {&smooth, &noise}) { // HDF5 leaves noise as it is
                const Hdf5Handle creation(H5Pcreate(H5P_DATASET_CREATE));
                H5Pset_chunk(creation, 2, chunk.data());
                addFilters(creation, filters);
                const std::string name = "chunks of " + std::to_string(chunk[0]) + " x " +
                                         std::to_string(chunk[1]) + ", " + filters +
                                         (numbers == &noise ? ", noise" : "");
                store(name.c_str(), H5T_NATIVE_UINT32, {70, 300}, creation, numbers->data());
                std::vector<uint32_t> read(numbers->size()), block(2);
                std::vector<double> converted(numbers->size());
                EXPECT_TRUE(values.readDataset(name, read.data(), read.size())) << name;
                EXPECT_EQ(read, *numbers) << name;
                EXPECT_TRUE(values.readDataset(name, converted.data(), converted.size())) << name;
                EXPECT_TRUE(std::ranges::equal(converted, *numbers)) << name;
                std::vector<float> columns(numbers->size());
                // The order {1, 0} swaps the axes: result 71 is from row 71 % 70 = 1 and column 71
                // / 70 = 1, thus from index 301. Floats can't hold all of the noise exactly, so
                // the expected number is rounded in the same way.
                EXPECT_TRUE(values.readFloatDataset(name, columns.data(), columns.size(), {{1, 0}})) << name;
                for (size_t i = 0; i < columns.size(); ++i)
                    ASSERT_EQ(columns[i], static_cast<float>((*numbers)[i % 70 * 300 + i / 70])) << name;
                // With chunks of 32 x 64, rows 31 and 32 lie in different ones. Column 64 is the
                // first of a second chunk and 299 the last of all, in a chunk that reaches beyond
                // the array.
                for (const uint64_t column : {64, 65, 299}) {
                    EXPECT_TRUE(values.readDatasetHyperslab(name, block.data(), H5T_NATIVE_UINT32,
                                                            {{31, column}}, {{2, 1}}))
                        << name;
                    EXPECT_EQ(block,
                              (std::vector{(*numbers)[31 * 300 + column], (*numbers)[32 * 300 + column]}))
                        << name;
                }
            }

    // No chunk is ever stored here, so the zeros come from the default fill value. The buffer
    // starts with ones to show that the read has set them.
    const hsize_t whole = 10'000;
    const Hdf5Handle creation(H5Pcreate(H5P_DATASET_CREATE));
    H5Pset_chunk(creation, 1, &whole);
    H5Pset_deflate(creation, 1);
    store("never written", H5T_NATIVE_UINT32, {whole}, creation, nullptr);
    std::vector<uint32_t> read(whole, 1);
    EXPECT_TRUE(values.readDataset("never written", read.data(), read.size()));
    EXPECT_EQ(read, std::vector<uint32_t>(whole));
}

TEST_F(GroupValuesReading, LastOfManyChunksIsMissing)
{
    // There are 15,000 chunks of two numbers. The first 29,998 numbers are written, so the last
    // chunk is never stored and its two have to come out as the fill value.
    const hsize_t count = 30'000, chunk = 2, numWritten = count - chunk, start = 0;
    const uint32_t fill = 7;
    std::vector<uint32_t> expected(count), read(count);
    std::iota(expected.begin(), expected.end(), 0);
    std::fill(expected.begin() + numWritten, expected.end(), fill);
    for (const char* filters : {"", "sd"}) {
        const Hdf5Handle creation(H5Pcreate(H5P_DATASET_CREATE));
        H5Pset_chunk(creation, 1, &chunk);
        H5Pset_fill_value(creation, H5T_NATIVE_UINT32, &fill);
        addFilters(creation, filters);
        const std::string name = std::string("chunks ") + filters;
        store(name.c_str(), H5T_NATIVE_UINT32, {count}, creation, nullptr);
        {
            const Hdf5Handle dataset(H5Dopen2(values.group(), name.c_str(), H5P_DEFAULT)),
                space(H5Dget_space(dataset));
            H5Sselect_hyperslab(space, H5S_SELECT_SET, &start, nullptr, &numWritten, nullptr);
            ASSERT_GE(H5Dwrite(dataset, H5T_NATIVE_UINT32, space, space, H5P_DEFAULT, expected.data()), 0);
        }
        EXPECT_TRUE(values.readDataset(name, read.data(), count)) << name;
        EXPECT_EQ(read, expected) << name;
    }
}

TEST_F(GroupValuesReading, BlocksFollowWhatIsWritten)
{
    std::vector<float> line(10'000, 1.0f);
    ASSERT_TRUE(values.writeDataset("line", line.data(), {{line.size()}}));
    float value = 0;
    for (const float written : {2.0f, 3.0f}) {
        // This read comes before the write, so that anything kept from it would be out of date by
        // the read that follows. The second round repeats this after data were already replaced
        // once.
        ASSERT_TRUE(values.readDatasetHyperslab("line", &value, H5T_NATIVE_FLOAT, {{5'000}}, {{1}}));
        line.assign(line.size(), written);
        ASSERT_TRUE(values.writeDataset("line", line.data(), {{line.size()}}));
        ASSERT_TRUE(values.readDatasetHyperslab("line", &value, H5T_NATIVE_FLOAT, {{5'000}}, {{1}}));
        EXPECT_EQ(value, written);
    }
}

TEST_F(GroupValuesReading, TextListsWithFilters)
{
    // HDF5 lists the shuffling of references to texts, but doesn't do it.
    const std::vector<const char*> texts(300, "Woven");
    const hsize_t count = texts.size();
    const Hdf5Handle creation(H5Pcreate(H5P_DATASET_CREATE));
    // One chunk holds all 300 references. A reader that trusted the list of filters would undo a
    // shuffling that never took place and mix up their bytes.
    H5Pset_chunk(creation, 1, &count);
    addFilters(creation, "sd");
    store("list", fixedText(H5T_VARIABLE), {count}, creation, texts.data());
    std::vector<std::string> list;
    EXPECT_TRUE(values.readStringListDataset("list", list));
    EXPECT_EQ(list, std::vector<std::string>(texts.begin(), texts.end()));
}

TEST_F(GroupValuesReading, UnknownFiltersAreNamed)
{
    const hsize_t count = 10'000;
    const Hdf5Handle creation(H5Pcreate(H5P_DATASET_CREATE));
    H5Pset_chunk(creation, 1, &count);
    // HDF5 knows this filter and packs the data itself. GroupValues refuses it and says so, with
    // its name and number.
    H5Pset_nbit(creation);
    std::vector<int32_t> numbers(count, 7);
    store("packed", H5T_NATIVE_INT32, {count}, creation, numbers.data());
    test::CapturedLog log;
    EXPECT_FALSE(values.readIntDataset("packed", numbers.data(), count));
    EXPECT_EQ(log.take(),
              std::vector<std::string>{"warning: Dataset \"packed\" is skipped: it went through the filter "
                                       "\"nbit\" (5), which isn't supported"});
}

// Each of these reads without complaint through plain HDF5.
TEST_F(GroupValuesReading, DataOfOtherFilesAreRefused)
{
    const test::TemporaryFolder folder;
    const std::string secret = folder / "secret";
    std::ofstream(secret) << "password";
    const test::ZelFileBuilder other;
    other.set("data", uint64_t{42});
    const std::string otherPath = other.save(folder / "other.zel");

    const test::ZelFileBuilder builder;
    builder.externalLink("linked", otherPath, "data");
    // Virtual datasets take a file that is open for newer forms than the builder's.
    const Hdf5Handle reopened(H5Fopen(builder.save(folder / "file.zel").c_str(), H5F_ACC_RDWR, H5P_DEFAULT));
    // store() writes to the group of values, so from here on both work on the reopened file.
    values = GroupValues(Hdf5Handle(H5Gopen2(reopened, "/", H5P_DEFAULT)), settings);
    const Hdf5Handle external(H5Pcreate(H5P_DATASET_CREATE));
    H5Pset_external(external, secret.c_str(), 0, 8);
    store("external", H5T_NATIVE_UINT64, {1}, external, nullptr);
    const Hdf5Handle mapped(H5Pcreate(H5P_DATASET_CREATE));
    const Hdf5Handle scalar(H5Screate(H5S_SCALAR));
    H5Pset_virtual(mapped, scalar, otherPath.c_str(), "data", scalar);
    store("virtual", H5T_NATIVE_UINT64, {}, mapped, nullptr);

    test::CapturedLog log;
    for (const char* name : {"external", "virtual", "linked"}) {
        uint64_t value = 0;
        const Hdf5Handle plain(H5Dopen2(reopened, name, H5P_DEFAULT));
        // Plain HDF5 finds a value other than 0, which shows that the dataset really leads to the
        // other file. It is cleared afterwards, so that a 0 proves the refusal left it alone.
        EXPECT_GE(H5Dread(plain, H5T_NATIVE_UINT64, H5S_ALL, H5S_ALL, H5P_DEFAULT, &value), 0) << name;
        EXPECT_NE(value, 0) << name;
        value = 0;
        EXPECT_FALSE(values.readDataset(name, &value, 1)) << name;
        EXPECT_EQ(value, 0) << name;
        EXPECT_EQ(values.getDatasetNumElements(name), 0) << name;
        EXPECT_EQ(log.take().size(), 2) << name;
    }
}

TEST_F(GroupValuesReading, ClaimsBeyondTheFileAreRefused)
{
    const hsize_t chunk = 1 << 20;
    const Hdf5Handle chunked(H5Pcreate(H5P_DATASET_CREATE));
    H5Pset_chunk(chunked, 1, &chunk);
    // These are 104,857,600 bytes that were never written, in one piece or in 100 chunks. They
    // count as 0 elements, so a caller that allocates by the count asks for nothing.
    const hsize_t huge = hsize_t{100} << 20;
    store("unpacked", H5T_NATIVE_UINT8, {huge}, H5P_DEFAULT, nullptr);
    store("chunked", H5T_NATIVE_UINT8, {huge}, chunked, nullptr);
    store("text", fixedText(300 << 20), {}, H5P_DEFAULT, nullptr);
    store("texture", H5T_NATIVE_FLOAT, {4096, 4096, 4}, H5P_DEFAULT, nullptr);
    for (const char* name : {"unpacked", "chunked"}) {
        EXPECT_EQ(values.getDatasetNumElements(name), 0) << name;
        uint64_t extent = 0;
        EXPECT_FALSE(values.getDatasetExtents(name, {&extent, 1})) << name;
    }
    base::EncodedString text;
    EXPECT_FALSE(values.readStringDataset("text", text));
    // The 67,108,864 floats take 256 MiB, more than "unpacked" claims, and count nonetheless. So
    // the size in bytes alone doesn't decide.
    EXPECT_EQ(values.getDatasetNumElements("texture"), 4096 * 4096 * 4) << "that nobody has filled yet";
}

} // namespace
} // namespace zel::container
