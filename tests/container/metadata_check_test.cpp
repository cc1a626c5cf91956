#include "container/metadata_check.h"

#include <gtest/gtest.h>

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
        size_t offset;
        std::string bytes;
        bool isAccepted;
    } cases[] = {
        {"tree as it is", "BTHD", 0, "B", true},
        {"tree of another kind", "BTHD", 5, "\x0a", false},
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
    for (const auto& [name, kind, offset, bytes, isAccepted] : cases) {
        std::string block = image.substr(image.find(kind), 146);
        block.replace(offset, bytes.size(), bytes);
        EXPECT_EQ(MetadataCheck().accepts(block.data(), block.size(), *file, 0), isAccepted) << name;
    }
}

} // namespace
} // namespace zel::container
