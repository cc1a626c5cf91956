/*
 * Feeds MetadataCheck with blocks of HDF5 metadata, some cut from a file that was just built and
 * some put together byte by byte, and checks which ones it accepts. A block comes with its
 * address, its bytes and whether it belongs to an object header; the bytes of the whole file go
 * along for what lies outside the block. A check remembers what it has seen: a header has to come
 * first where it tells what the next block must look like, and a new check starts from nothing.
 */
#include "container/metadata_check.h"

#include <gtest/gtest.h>

#include "container/header_messages.h"
#include "support/zel_file_builder.h"

namespace zel::container {
namespace {

// Checksums protect these blocks from accidents, not from somebody who makes them fit. So the check gets the
// blocks alone.
TEST(MetadataCheck, RefusesSizesThatHdf5WouldTrust)
{
    test::ZelFileBuilder builder;
    for (int i = 0; i < 200; ++i) // enough links for a tree of two levels
        builder.set("value " + std::to_string(i), i);
    const std::string image = builder.image();
    const auto file = copyFileBytes(image.data(), image.size());

    const struct
    {
        const char* name;
        std::string_view kind;
        // Where bytes replace the block's own, counted from its signature: four zeros at 6 clear
        // the size of the nodes, bytes 6 to 9. Rows that put the signature's first letter back
        // leave the block as it is.
        size_t offset;
        std::string bytes;
        bool isAccepted;
    } cases[] = {
        {"tree as it is", "BTHD", 0, "B", true},
        {"tree of another kind", "BTHD", 5, "\x0a", false},
        {"tree of the same links in another order", "BTHD", 5, std::string("\6\0\2\0\0\x0f\0", 7), false},
        {"nodes without a size", "BTHD", 6, std::string(4, '\0'), false},
        {"records without a size", "BTHD", 10, std::string(2, '\0'), false},
        {"endlessly many levels", "BTHD", 12, "\xff\xff", false},
        {"more records than a node holds", "BTHD", 24, "\xff\xff", false},
        {"heap as it is", "FRHP", 0, "F", true},
        {"large objects that are none", "FRHP", 22, std::string(8, '\0'), false},
        {"rows without blocks", "FRHP", 110, std::string(2, '\0'), false},
        {"blocks without a size", "FRHP", 112, std::string(8, '\0'), false},
        {"more rows than addresses", "FRHP", 140, "\xff\xff", false},
    };
    const size_t root = image.find("OHDR"); // tells where the tree is
    for (const auto& [name, kind, offset, bytes, isAccepted] : cases) {
        const size_t address = image.find(kind);
        std::string block = image.substr(address, 146);
        block.replace(offset, bytes.size(), bytes);
        // Each case gets a check that has seen just the root, so no altered block can influence
        // the next.
        MetadataCheck check;
        ASSERT_TRUE(check.accepts({root, std::string_view(image).substr(root), true}, *file, 0));
        EXPECT_EQ(check.accepts({address, block, false}, *file, 0), isAccepted) << name;
    }
}

TEST(MetadataCheck, RefusesMessagesThatDontFit)
{
    std::string image(1000, '\0');
    // The continuation that is accepted below lies at 200 with 64 bytes: 8 for the start of the
    // message and these 56.
    image[202] = 56; // the size of the only message in a continuation
    const auto file = copyFileBytes(image.data(), image.size());
    // Sizes of up to 255, in as many bytes as they have.
    const auto number = [](int value, size_t size) { return char(value) + std::string(size - 1, '\0'); };
    // Makes 12 bytes, 4 + 4 + 2 + 2, which is the length that attribute(12, 2) states for its
    // type.
    const auto integer = [&](int size, int bits) {
        return number(16, 4) + number(size, 4) + number(0, 2) + number(bits, 2);
    };
    // floating(8, 23) is the usual float of 32 bits, with its exponent from bit 23 on. A mantissa
    // of 40 bits is longer than the whole value, and 3 bits of exponent count only to 7, less than
    // the 23 of the mantissa.
    const auto floating = [&](int exponentBits, int mantissaBits) {
        return std::string("\x11\x20\x1f\0", 4) + number(4, 4) + number(0, 2) + number(32, 2) + '\x17' +
               char(exponentBits) + '\0' + char(mantissaBits) + number(127, 4);
    };
    // States 8 bytes in all, whatever the extent: two integers of 4 bytes fit, three would need
    // 12.
    const auto array = [&](int extent) {
        return number(42, 4) + number(8, 4) + number(1, 4) + number(extent, 8);
    };
    const auto list = [&](int kind, int size) {
        return '\x19' + number(kind, 3) + number(size, 4) + integer(1, 8);
    };
    const std::string shape = {2, 1, 0, 1}, name = "a";
    // Has room for 8 bytes of values, so two integers of 4 bytes fit and three don't. A type of
    // 200 bytes would reach past the end of the message.
    const auto attribute = [&](int typeSize, int numValues) {
        return number(2, 2) + number(2, 2) + number(typeSize, 2) + number(12, 2) + name + '\0' +
               integer(4, 32) + shape + number(numValues, 8) + std::string(8, '\0');
    };
    const auto place = [&](int address, int size) { return number(address, 8) + number(size, 8); };
    constexpr auto kType = MessageKind::Type, kAttribute = MessageKind::Attribute,
                   kContinuation = MessageKind::Continuation;

    const struct
    {
        const char* name;
        MessageKind kind;
        std::string message;
        bool isAccepted;
    } cases[] = {
        {"integer", kType, integer(4, 32), true},
        {"integer with more bits than bytes", kType, integer(4, 255), false},
        {"integer without bits", kType, integer(4, 0), false},
        {"float", kType, floating(8, 23), true},
        {"float with more bits than bytes", kType, floating(8, 40), false},
        {"float whose exponent doesn't reach across its mantissa", kType, floating(3, 23), false},
        {"type of a later version", kType, number(0x50, 12), true},
        {"array", kType, array(2) + integer(4, 32), true},
        {"array with more values than bytes", kType, array(3) + integer(4, 32), false},
        {"array of nothing", kType, array(2), false},
        {"text of variable length", kType, list(1, 16), true},
        {"text whose place has another size", kType, list(1, 1), false},
        {"neither that nor a list of values", kType, list(2, 16), false},
        {"shape", MessageKind::Shape, shape + number(7, 8), true},
        {"shape with more extents than are stored", MessageKind::Shape, '\2' + std::string(7, '\3'), false},
        {"attribute", kAttribute, attribute(12, 2), true},
        {"attribute whose type goes on behind it", kAttribute, attribute(200, 2), false},
        {"attribute with more values than are stored", kAttribute, attribute(12, 3), false},
        {"continuation", kContinuation, place(200, 64), true},
        {"continuation without room for a message", kContinuation, place(200, 3), false},
        {"text without an end", MessageKind::Comment, "endless!", false},
        {"no fill value, with a size of -1", MessageKind::FillValue,
         "\1\3\2" + number(0, 1) + "\xff\xff\xff\xff", true},
        {"values in the file", MessageKind::Layout, "\3\1" + place(200, 64), true},
        {"more values than the file holds", MessageKind::Layout,
         "\3\1" + number(200, 8) + number(0, 7) + '\x7f', false},
    };
    const auto accepts = [&](MessageKind kind, const std::string& message, int flags) {
        // The header holds one message; its length counts the 8 bytes before the message's
        // content, so an integer type of 12 bytes gives 20.
        const std::string header = number(1, 2) + number(1, 6) + number(int(message.size()) + 8, 8) +
                                   number(int(kind), 2) + number(int(message.size()), 2) + number(flags, 4) +
                                   message;
        return MetadataCheck().accepts({0, header, true}, *file, 0);
    };
    for (const auto& [name, kind, message, isAccepted] : cases)
        EXPECT_EQ(accepts(kind, message, 0), isAccepted) << name;
    EXPECT_TRUE(accepts(kContinuation, place(200, 64), kIsShared)) << "in the place of a shared message";
    constexpr int kMayBeShared = 64;
    EXPECT_TRUE(accepts(kType, integer(4, 32), kMayBeShared));
    // The same continuation passes above without this flag; with it, it has to be refused, while a
    // type may carry it.
    EXPECT_FALSE(accepts(kContinuation, place(200, 64), kMayBeShared));
}

TEST(MetadataCheck, RefusesListsOfChunksThatDontBeginAsTheirLayoutSays)
{
    // Chunks of 8 floats in an array at 96 that grows, whose five settings the layout ends with.
    const std::string layout =
        std::string("\4\2\0\2\1\x8\4\4\x20\4\2\x10\x0a", 13) + '\x60' + std::string(7, '\0');
    // The lengths fit together: the layout has 13 + 1 + 7 = 21 bytes, stated as 0x15, and with the
    // 8 bytes before it the message takes 29, or 0x1d.
    const std::string header =
        std::string("\1\0\1\0\1\0\0\0\x1d\0\0\0\0\0\0\0\x8\0\x15\0\0\0\0\0", 24) + layout;
    const std::string image(200, '\0');
    const auto file = copyFileBytes(image.data(), image.size());
    const struct
    {
        const char* name;
        std::string start;
        bool isAccepted;
    } cases[] = {
        {"as it is", std::string("EAHD\0\0\x8\x20\4\x10\2\x0a", 12), true},
        {"packed", std::string("EAHD\0\1\x0e\x20\4\x10\2\x0a", 12), true},
        {"places without a size", std::string("EAHD\0\0\0\x20\4\x10\2\x0a", 12), false},
        {"more places than bytes",
         std::string("EAHD\0\0\x8\x20\4\x10\2\x0a", 12) + std::string(32, '\0') + std::string(8, '\x7f'),
         false},
        {"blocks without places", std::string("EAHD\0\0\x8\x20\4\0\2\x0a", 12), false},
    };
    for (const auto& [name, start, isAccepted] : cases) {
        MetadataCheck check;
        // The layout has to be seen first; it says that a list begins at 96 and with which
        // settings.
        ASSERT_TRUE(check.accepts({0, header, true}, *file, 0));
        EXPECT_EQ(check.accepts({96, start, false}, *file, 0), isAccepted) << name;
    }
}

TEST(MetadataCheck, RefusesFilesOfOtherDrivers)
{
    constexpr size_t kSizes = 13, kPlaceOfDriver = 48;
    std::string image = "\x89HDF\r\n\x1a\n" + std::string(88, '\0');
    image.replace(kSizes, 2, "\x8\x8");
    const auto accepts = [&] {
        // Copied anew at each call, as image changes between the two. The block ends at 16, so the
        // place at 48 has to come from the file.
        const auto file = copyFileBytes(image.data(), image.size());
        return MetadataCheck().accepts({0, std::string_view(image).substr(0, 16), false}, *file, 0);
    };
    // The place is still 0 here, which is an address; only eight bytes of 0xff mean that there is
    // none.
    EXPECT_FALSE(accepts());
    image.replace(kPlaceOfDriver, 8, std::string(8, '\xff')); // none
    EXPECT_TRUE(accepts());
}

TEST(MetadataCheck, RefusesHeapsWhoseFreeRoomIsListedElsewhere)
{
    test::ZelFileBuilder builder;
    for (int i = 0; i < 20; ++i)
        builder.set("value " + std::to_string(i), i);
    const std::string image = builder.image();
    const auto file = copyFileBytes(image.data(), image.size());
    const size_t address = image.find("FSHD");
    std::string block = image.substr(address, 82);
    EXPECT_TRUE(MetadataCheck().accepts({address, block, false}, *file, 0));
    constexpr size_t kPlaceOfList = 54;
    // Moves the place of the list by one byte, which is enough to be refused.
    block[kPlaceOfList] ^= 1;
    EXPECT_FALSE(MetadataCheck().accepts({address, block, false}, *file, 0));
}

TEST(MetadataCheck, KnowsTheRestOfAHeader)
{
    // HDF5 reads 512 bytes first. Only the checksum lies behind them, and looks like another header.
    constexpr size_t kStart = 512;
    // The header states 0x1f8, or 504, bytes after its first 8, which fills the 512 exactly and
    // leaves the 4 of the checksum.
    const std::string header =
        std::string("OHDR\2\1\xf8\1", 8) + std::string(504, '\0') + std::string("\1\0\0\0", 4);
    const auto file = copyFileBytes(header.data(), header.size());
    MetadataCheck check;
    EXPECT_TRUE(check.accepts({0, std::string_view(header).substr(0, kStart), true}, *file, 0));
    EXPECT_TRUE(check.accepts({kStart, std::string_view(header).substr(kStart), true}, *file, 0));
    // The rest is expected once: the same bytes at the same place are refused the second time.
    EXPECT_FALSE(check.accepts({kStart, std::string_view(header).substr(kStart), true}, *file, 0));
}

TEST(MetadataCheck, RefusesHeadersThatGoOnInEmptyRoomOfOthers)
{
    constexpr size_t kPlace = 64, kSize = 32;
    std::string image(kPlace + kSize, '\0');
    // One message of 16 bytes, the continuation.
    image.replace(
        0, 32, std::string("\1\0\1\0\1\0\0\0\x18\0\0\0\0\0\0\0\x10\0\x10\0\0\0\0\0\x40\0\0\0\0\0\0\0", 32));
    image[32] = kSize;
    const auto accepts = [&] {
        const auto file = copyFileBytes(image.data(), image.size());
        return MetadataCheck().accepts({0, std::string_view(image).substr(0, 40), true}, *file, 0);
    };
    EXPECT_FALSE(accepts());
    // One message now fills the 32 bytes, 8 for its start and 24 of content. With 0 here the room
    // was a row of four messages without content.
    image[kPlace + 2] = kSize - 8; // room that a removed message has left
    EXPECT_TRUE(accepts());
}

} // namespace
} // namespace zel::container
