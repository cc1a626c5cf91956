/*
 * Damages HDF5 files on purpose and checks that reading them ends in a refusal. Most tests build a
 * small file, read it as it is to prove that reading works, find a structure in the image by its
 * signature or by known bytes, overwrite bytes without changing the length, and open the result
 * again. As the length stays the same, the offsets in the file still hold. Refusals come as false,
 * as an empty optional or as an exception, depending on the call.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <fstream>
#include <functional>
#include <sstream>

#include "container/attribute_values.h"
#include "container/group_values.h"
#include "container/hdf5_file.h"
#include "support/zel_file_builder.h"

// Files that HDF5 1.10 reads past its buffers for, or never stops reading.

namespace zel::container {
namespace {

// Gives the value's bytes in the order of the machine's memory, which has to be the little-endian
// order of the file for searches and replacements to match. The argument's type sets how many
// bytes that is: uint32_t{16} covers four, uint64_t{16} eight.
template <class T>
std::string bytesOf(T value)
{
    return {reinterpret_cast<const char*>(&value), sizeof value};
}

/// A file with the given bytes, open for reading.
struct OpenFile
{
    explicit OpenFile(const std::string& bytes)
        : file(openHdf5Image(bytes.data(), bytes.size())),
          values(Hdf5Handle(H5Gopen2(file, "/", H5P_DEFAULT)), settings)
    {
    }

    // Members are initialised in this order, and the values are opened from the file with these
    // settings, so both have to stand above them.
    FileSettings settings{true, {}};
    Hdf5Handle file;
    GroupValues values;
};

TEST(DamagedData, TextHeaps)
{
    test::ZelFileBuilder file;
    // The text is stored twice. The first one found has its header damaged, and the last one shows
    // where the free space begins: its five letters fill up to eight bytes.
    file.attribute("text", "Woven").list("list", {"Woven"});
    const std::string image = file.image();
    // A heap begins with 16 bytes, and so does each text in it; the free space comes last.
    const size_t heap = image.find("GCOL"), text = image.find("Woven") - 16,
                 freeSpace = image.rfind("Woven") + 8;
    ASSERT_NE(heap, std::string::npos);

    const struct
    {
        const char* name;
        // In the 16 bytes before a text the index comes first and the size at byte 8; the heap's
        // own size is at byte 8 as well. The first case writes what is there already and proves
        // the reading.
        size_t position;
        std::string bytes;
        bool isReadable;
    } cases[] = {
        {"sound", heap, "GCOL", true},
        {"no heap", heap, "HEAP", false},
        {"heap larger than the file", heap + 8, bytesOf(uint64_t{1} << 40), false},
        {"heap without room for its texts", heap + 8, bytesOf(uint64_t{16}), false},
        {"text larger than its heap", text + 8, bytesOf(uint64_t{1} << 40), false},
        {"text of endless size", text + 8, bytesOf(~uint64_t{0}), false},
        {"text longer than its reference says", text + 8, bytesOf(uint64_t{8}), false},
        {"text of another index", text, bytesOf(uint16_t{77}), false},
        {"free space that never ends", freeSpace + 8, bytesOf(uint64_t{0}), false},
    };
    for (const auto& [name, position, bytes, isReadable] : cases) {
        std::string damaged = image;
        damaged.replace(position, bytes.size(), bytes);
        const OpenFile opened(damaged);
        base::EncodedString read;
        std::vector<std::string> list;
        const bool readsAttribute = readStringAttribute(opened.values.group(), "text", read, opened.settings);
        const bool readsList = opened.values.readStringListDataset("list", list);
        // Damage to one text may leave the other readable, so a case counts as readable when both
        // reads succeed.
        EXPECT_EQ(readsAttribute && readsList, isReadable) << name;
    }
}

TEST(DamagedData, ManyReferencesToOneText)
{
    // One chunk spans the whole dataset, so a single raw read or write moves all references. HDF5
    // gives raw access to chunked datasets alone, hence the explicit layout.
    const auto makeChunked = [](hid_t group, const char* name, hsize_t count) {
        const Hdf5Handle type(H5Tcopy(H5T_C_S1)), creation(H5Pcreate(H5P_DATASET_CREATE));
        H5Tset_size(type, H5T_VARIABLE);
        H5Pset_chunk(creation, 1, &count);
        return Hdf5Handle(H5Dcreate2(group, name, type, Hdf5Handle(H5Screate_simple(1, &count, nullptr)),
                                     H5P_DEFAULT, creation, H5P_DEFAULT));
    };
    constexpr hsize_t kCount = 1000, kOrigin = 0;
    test::ZelFileBuilder file;
    {
        const Hdf5Handle one = makeChunked(file.id(), "one", 1),
                         many = makeChunked(file.id(), "many", kCount);
        const std::string text(50'000, 'x');
        const char* pointer = text.c_str();
        ASSERT_GE(H5Dwrite(one, Hdf5Handle(H5Dget_type(one)), H5S_ALL, H5S_ALL, H5P_DEFAULT, &pointer), 0);
        // A text of variable length is stored as a reference of 16 bytes into a heap. Repeating
        // the one reference makes 16,000 bytes stand for 1000 * 50,000 = 50 million characters.
        std::string references(16 * kCount, '\0');
        uint32_t filters = 0;
        ASSERT_GE(H5Dread_chunk(one, H5P_DEFAULT, &kOrigin, &filters, references.data()), 0);
        for (size_t i = 1; i < kCount; ++i)
            std::memcpy(&references[16 * i], references.data(), 16);
        ASSERT_GE(H5Dwrite_chunk(many, H5P_DEFAULT, 0, &kOrigin, references.size(), references.data()), 0);
    }
    const OpenFile opened(file.image());
    std::vector<std::string> texts;
    EXPECT_TRUE(opened.values.readStringListDataset("one", texts));
    EXPECT_FALSE(opened.values.readStringListDataset("many", texts));
}

TEST(DamagedData, ChunksShorterThanTheirArray)
{
    // The chunk of an array of 10,000 numbers becomes that of one with 1,000,000.
    test::ZelFileBuilder file;
    file.set("small", std::vector<int32_t>(10'000, 7)).set("large", std::vector<int32_t>(1'000'000, 7));
    const hsize_t origin = 0;
    std::string packed(40'000, '\0');
    {
        const Hdf5Handle small(H5Dopen2(file.id(), "small", H5P_DEFAULT));
        hsize_t size = 0;
        uint32_t filters = 0;
        ASSERT_GE(H5Dget_chunk_storage_size(small, &origin, &size), 0);
        packed.resize(size);
        ASSERT_GE(H5Dread_chunk(small, H5P_DEFAULT, &origin, &filters, packed.data()), 0);
    }
    // The mask names the filters to skip when the chunk is read, one bit each: 0 skips none, 2 the
    // second, 3 the first two. The same bytes are thus taken for something else in each round.
    for (const uint32_t skippedFilters : {0, 2, 3}) {
        const Hdf5Handle large(H5Dopen2(file.id(), "large", H5P_DEFAULT));
        ASSERT_GE(H5Dwrite_chunk(large, H5P_DEFAULT, skippedFilters, &origin, packed.size(), packed.data()),
                  0);
        const OpenFile opened(file.image());
        std::vector<int32_t> integers(1'000'000);
        std::vector<float> floats(1'000'000);
        EXPECT_TRUE(opened.values.readIntDataset("small", integers.data(), 10'000));
        EXPECT_FALSE(opened.values.readIntDataset("large", integers.data(), integers.size()))
            << skippedFilters;
        EXPECT_FALSE(opened.values.readFloatDataset("large", floats.data(), floats.size())) << skippedFilters;
        // The nine numbers start 2,000,000 bytes into the array, far behind the 40,000 bytes that
        // the chunk was made from, so a small selection needs the same check as the whole.
        EXPECT_FALSE(
            opened.values.readDatasetHyperslab("large", floats.data(), H5T_NATIVE_FLOAT, {{500'000}}, {{9}}))
            << skippedFilters;
    }
}

TEST(DamagedData, ChecksumsOfChunks)
{
    test::ZelFileBuilder file;
    const hsize_t count = 10'001; // bytes, so that the last word is half a one
    std::string bytes(count, '\0');
    for (size_t i = 0; i < count; ++i)
        bytes[i] = static_cast<char>(i * i);
    {
        const Hdf5Handle creation(H5Pcreate(H5P_DATASET_CREATE));
        H5Pset_chunk(creation, 1, &count);
        H5Pset_fletcher32(creation);
        const Hdf5Handle dataset(H5Dcreate2(file.id(), "data", H5T_NATIVE_UINT8,
                                            Hdf5Handle(H5Screate_simple(1, &count, nullptr)), H5P_DEFAULT,
                                            creation, H5P_DEFAULT));
        ASSERT_GE(H5Dwrite(dataset, H5T_NATIVE_UINT8, H5S_ALL, H5S_ALL, H5P_DEFAULT, bytes.data()), 0);
    }
    std::string image = file.image();
    // The checksum filter leaves the bytes as they are and appends its four, so the data can be
    // found in the image. That needs a pattern like the squares; zeros could match elsewhere.
    const size_t data = image.find(bytes);
    ASSERT_NE(data, std::string::npos);
    std::vector<uint8_t> read(count);
    EXPECT_TRUE(OpenFile(image).values.readDataset("data", read.data(), count));
    // These are the first byte, one in the middle, the odd one at the end, and the first of the
    // checksum itself, which lies right behind the data.
    for (const size_t place : {size_t{0}, size_t{5'000}, size_t{count - 1}, size_t{count}}) {
        std::string damaged = image;
        damaged[data + place] ^= 1;
        EXPECT_FALSE(OpenFile(damaged).values.readDataset("data", read.data(), count)) << place;
    }
}

TEST(DamagedData, IndexOfChunks)
{
    test::ZelFileBuilder file;
    const hsize_t count = 1234;
    {
        const Hdf5Handle creation(H5Pcreate(H5P_DATASET_CREATE));
        H5Pset_chunk(creation, 1, &count);
        const Hdf5Handle dataset(H5Dcreate2(file.id(), "data", H5T_NATIVE_INT32,
                                            Hdf5Handle(H5Screate_simple(1, &count, nullptr)), H5P_DEFAULT,
                                            creation, H5P_DEFAULT));
        const int32_t numbers[count] = {};
        ASSERT_GE(H5Dwrite(dataset, H5T_NATIVE_INT32, H5S_ALL, H5S_ALL, H5P_DEFAULT, numbers), 0);
    }
    const std::string image = file.image();
    std::vector<int32_t> numbers(count);
    EXPECT_TRUE(OpenFile(image).values.readIntDataset("data", numbers.data(), count));
    // The index of the chunks, which begins with "TREE", tells their sizes.
    const size_t size = image.find(bytesOf(uint32_t{count * 4}), image.find("TREE"));
    ASSERT_NE(size, std::string::npos);
    // Behind the size come the filters, the place in the array and that in the file.
    for (const auto& [place, bytes] :
         {std::pair(size, bytesOf(uint32_t{16})), {size + 24, bytesOf(uint64_t{1} << 40)}}) {
        // Size and filters take 4 bytes each and the place in the array 16, so the place in the
        // file is 24 bytes on. The first damage leaves 16 bytes for a chunk of 1234 * 4 = 4936,
        // the second points far past the end of the file.
        std::string damaged = image;
        damaged.replace(place, bytes.size(), bytes);
        EXPECT_FALSE(OpenFile(damaged).values.readIntDataset("data", numbers.data(), count));
    }
}

/// The bytes of a file in the oldest format, which has no checksums that would have to fit.
std::string buildInOldestFormat(const std::function<void(hid_t)>& build)
{
    const test::TemporaryFolder folder;
    const std::string path = folder / "old.zel";
    // The handle is a temporary that lasts until build returns, so the file is closed before its
    // bytes are read below.
    build(Hdf5Handle(H5Fcreate(path.c_str(), H5F_ACC_EXCL, H5P_DEFAULT, H5P_DEFAULT)));
    std::stringstream bytes;
    bytes << std::ifstream(path, std::ios::binary).rdbuf();
    return bytes.str();
}

TEST(DamagedData, HeadersShorterThanTheirArray)
{
    constexpr uint64_t kCount = 123, kClaim = 1'000'000;
    std::string image = buildInOldestFormat([&](hid_t file) {
        const Hdf5Handle creation(H5Pcreate(H5P_DATASET_CREATE));
        // A compact dataset keeps its values in the header itself, 123 * 4 = 492 bytes here, so a
        // larger extent would reach past the header.
        H5Pset_layout(creation, H5D_COMPACT);
        const hsize_t count = kCount;
        const Hdf5Handle space(H5Screate_simple(1, &count, nullptr));
        const Hdf5Handle dataset(
            H5Dcreate2(file, "data", H5T_NATIVE_INT32, space, H5P_DEFAULT, creation, H5P_DEFAULT));
        const int32_t numbers[kCount] = {};
        ASSERT_GE(H5Dwrite(dataset, H5T_NATIVE_INT32, H5S_ALL, H5S_ALL, H5P_DEFAULT, numbers), 0);
    });
    std::vector<int32_t> numbers(kClaim);
    EXPECT_TRUE(OpenFile(image).values.readIntDataset("data", numbers.data(), kCount));

    // Replaces every occurrence, whichever field holds it. The new bytes no longer match, so
    // searching again from the same place moves on and the loop ends.
    for (size_t at = 0; (at = image.find(bytesOf(kCount), at)) != std::string::npos;)
        image.replace(at, sizeof kClaim, bytesOf(kClaim));
    const OpenFile opened(image);
    EXPECT_TRUE(opened.values.hasDataset("data"));
    EXPECT_FALSE(opened.values.readIntDataset("data", numbers.data(), kClaim));
}

TEST(DamagedData, ChunksOfMoreDimensionsThanTheirArray)
{
    std::string image = buildInOldestFormat([](hid_t file) {
        const hsize_t extents[] = {8, 8, 3};
        const Hdf5Handle creation(H5Pcreate(H5P_DATASET_CREATE));
        H5Pset_chunk(creation, 3, extents);
        const Hdf5Handle space(H5Screate_simple(3, extents, nullptr));
        const Hdf5Handle dataset(
            H5Dcreate2(file, "data", H5T_NATIVE_FLOAT, space, H5P_DEFAULT, creation, H5P_DEFAULT));
        const float values[8 * 8 * 3] = {};
        ASSERT_GE(H5Dwrite(dataset, H5T_NATIVE_FLOAT, H5S_ALL, H5S_ALL, H5P_DEFAULT, values), 0);
    });
    std::vector<float> values(8 * 8 * 3);
    EXPECT_TRUE(OpenFile(image).values.readFloatDataset("data", values.data(), values.size()));
    // The number of dimensions stands in the second of 8 bytes before the extents.
    const size_t extents = image.find(bytesOf(uint64_t{8}) + bytesOf(uint64_t{8}) + bytesOf(uint64_t{3}));
    ASSERT_NE(extents, std::string::npos);
    // The array now has one dimension of 8 while its chunks keep three, so the read below asks for
    // just the 8 values that the array claims.
    image[extents - 7] = 1;
    EXPECT_FALSE(OpenFile(image).values.readFloatDataset("data", values.data(), 8));
}

TEST(DamagedData, TypesLargerThanTheirValues)
{
    std::string image = buildInOldestFormat([](hid_t file) {
        writeStringAttribute(file, "text", {"Woven"});
        const Hdf5Handle row(H5Tcreate(H5T_COMPOUND, sizeof(float)));
        H5Tinsert(row, "column", 0, H5T_NATIVE_FLOAT);
        const hsize_t count = 3;
        const Hdf5Handle space(H5Screate_simple(1, &count, nullptr));
        const Hdf5Handle dataset(
            H5Dcreate2(file, "table", row, space, H5P_DEFAULT, H5P_DEFAULT, H5P_DEFAULT));
        const float values[] = {1.0f, 2.0f, 3.0f};
        ASSERT_GE(H5Dwrite(dataset, row, H5S_ALL, H5S_ALL, H5P_DEFAULT, values), 0);
    });
    // Both lambdas refer to the image and open it anew on each call, so they see the damage done
    // in between.
    const auto readText = [&] {
        const OpenFile opened(image);
        base::EncodedString text;
        return readStringAttribute(opened.values.group(), "text", text, opened.settings);
    };
    const auto readTable = [&] {
        TableColumns columns;
        return OpenFile(image).values.readCompoundDataset("table", columns);
    };
    EXPECT_TRUE(readText());
    EXPECT_TRUE(readTable());

    // A text's type of 16 bytes holds that of its characters, of one byte.
    const size_t text = image.find(bytesOf(uint32_t{16}) + bytesOf(uint32_t{16}) + bytesOf(uint32_t{1}));
    ASSERT_NE(text, std::string::npos);
    // The third word is the size of a character, which goes from 1 to 2^28 bytes inside a text
    // type of 16.
    image.replace(text + 8, 4, bytesOf(uint32_t{1} << 28));
    EXPECT_FALSE(readText());
    // The offset of a column follows its name, which fills up to a multiple of 8 bytes.
    image.replace(image.find("column") + 8, 4, bytesOf(uint32_t{1} << 28));
    // The column now begins 2^28 bytes into a row of 4, and the table reports that with an
    // exception, not with false.
    EXPECT_THROW(readTable(), std::runtime_error);
}

TEST(DamagedData, OneOfManyAttributes)
{
    constexpr int kCount = 12;
    std::string image = buildInOldestFormat([](hid_t file) {
        for (int i = 0; i < kCount; ++i)
            writeStringAttribute(file, "text" + std::to_string(i), {"Woven"});
    });
    EXPECT_EQ(OpenFile(image).values.listTexts(), std::vector<std::string>(kCount, "Woven"));
    image[image.find("text9")] = '\0'; // HDF5 refuses names that end early
    // One unreadable name voids the whole list; the other eleven texts are not returned as if they
    // were all.
    EXPECT_EQ(OpenFile(image).values.listTexts(), std::nullopt);
}

TEST(DamagedData, HeadersThatGoOnInADamagedBlock)
{
    test::ZelFileBuilder file;
    const test::GroupBuilder group = file.group("group");
    for (int i = 0; i < 6; ++i)
        group.set("data " + std::to_string(i), i);
    std::string image = file.image();
    const auto canOpen = [](const OpenFile& opened) {
        return bool(Hdf5Handle(H5Gopen2(opened.file, "group", H5P_DEFAULT)));
    };
    EXPECT_TRUE(canOpen(OpenFile(image)));
    // Behind the name comes the first message, which is a link.
    const size_t rest = image.rfind("OCHK", image.find("data 5"));
    // The search runs back from the last link to the signature of the block that holds it.
    ASSERT_NE(rest, std::string::npos);
    // Byte 20 lies behind the signature among the messages, and after the change the block's
    // checksum no longer fits.
    image[rest + 20] ^= 1;
    const OpenFile opened(image);
    EXPECT_FALSE(canOpen(opened));
    // Asks the same open file again, as the library may keep what it read the first time.
    EXPECT_FALSE(canOpen(opened)) << "the second time";
}

TEST(DamagedData, HeapOfManyLinks)
{
    // The links of a group with more than eight lie in a heap, which begins with these letters.
    test::ZelFileBuilder file;
    for (int i = 0; i < 12; ++i)
        file.set("data " + std::to_string(i), i);
    std::string image = file.image();
    EXPECT_EQ(OpenFile(image).values.listDatasetNames().size(), 12);
    image.replace(image.find("FRHP"), 4, "lost");
    const OpenFile opened(image);
    // A heap that cannot be found must not pass for a group with fewer links or none.
    EXPECT_THROW(opened.values.listDatasetNames(), std::runtime_error);
}

} // namespace
} // namespace zel::container
