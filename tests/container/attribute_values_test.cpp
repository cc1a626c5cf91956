/*
 * Checks how single texts and integers are read from and written to HDF5 attributes. The first
 * three tests store raw values through HDF5 itself, so that reading is tested apart from the
 * library's own writing and meets shapes and fillings of other kinds; the last one takes values
 * through both.
 */
#include "container/attribute_values.h"

#include <gtest/gtest.h>

#include "support/changing_file.h"
#include "support/zel_file_builder.h"

namespace zel::container {
namespace {

// A failed assertion leaves this helper alone, and the calling test goes on. For texts of variable
// length, value points to an array of char pointers, not to the characters.
void storeAttribute(hid_t object, const char* name, hid_t type, hid_t space, const void* value)
{
    const Hdf5Handle attribute(H5Acreate2(object, name, type, space, H5P_DEFAULT, H5P_DEFAULT));
    ASSERT_GE(H5Awrite(attribute, type, value), 0) << name;
}

TEST(AttributeValues, OtherShapesAreUnreadable)
{
    const test::ChangingFile file;
    const FileSettings settings(false, "on disk");
    const hsize_t count = 4;
    const Hdf5Handle four(H5Screate_simple(1, &count, nullptr));
    const int32_t numbers[] = {1, 2, 3, 4};
    storeAttribute(file.id(), "numbers", H5T_NATIVE_INT32, four, numbers);
    const Hdf5Handle text(H5Tcopy(H5T_C_S1));
    H5Tset_size(text, H5T_VARIABLE);
    const char* texts[] = {"a", "b", "c", "d"};
    storeAttribute(file.id(), "texts", text, four, texts);

    // A single value is wanted, so four are refused, like a missing or empty name, and the output
    // keeps what it held.
    for (const char* name : {"numbers", "texts", "missing", ""}) {
        base::EncodedString text{"untouched"};
        EXPECT_FALSE(readStringAttribute(file.id(), name, text, settings)) << name;
        EXPECT_EQ(text.bytes, "untouched") << name;
        EXPECT_EQ(readInt32Attribute(file.id(), name), std::nullopt) << name;
    }
}

TEST(AttributeValues, TextsOfFixedLengthEndWhereTheirFillingBegins)
{
    const test::ZelFileBuilder file;
    const FileSettings settings(false, "on disk");
    const Hdf5Handle one(H5Screate(H5S_SCALAR)), type(H5Tcopy(H5T_C_S1));
    H5Tset_size(type, 4);
    const struct
    {
        const char* name;
        H5T_str_t filling;
        // Four bytes are stored for each. In the second nothing marks the end, so reading must
        // stop at the type's size and not look for a zero.
        const char *bytes, *text;
    } cases[] = {
        {"ends with a zero", H5T_STR_NULLTERM, "ab\0x", "ab"},
        {"fills its place", H5T_STR_NULLPAD, "abcd", "abcd"},
        {"filled with spaces", H5T_STR_SPACEPAD, "ab  ", "ab"},
    };
    for (const auto& [name, filling, bytes, text] : cases) {
        // Attributes written before keep the type they were created with, so the shared handle can
        // change from round to round.
        H5Tset_strpad(type, filling);
        storeAttribute(file.id(), name, type, one, bytes);
        base::EncodedString read;
        EXPECT_TRUE(readStringAttribute(file.id(), name, read, settings)) << name;
        EXPECT_EQ(read.bytes, text) << name;
    }
}

TEST(AttributeValues, NullTextIsEmpty)
{
    const test::ChangingFile file;
    const FileSettings settings(false, "on disk");
    const Hdf5Handle type(H5Tcopy(H5T_C_S1));
    H5Tset_size(type, H5T_VARIABLE);
    const char* null = nullptr;
    storeAttribute(file.id(), "null", type, Hdf5Handle(H5Screate(H5S_SCALAR)), &null);
    base::EncodedString text{"before"};
    EXPECT_TRUE(readStringAttribute(file.id(), "null", text, settings));
    EXPECT_EQ(text.bytes, "");
}

TEST(AttributeValues, WrittenValuesReadBack)
{
    const test::ChangingFile file;
    const FileSettings settings(false, "on disk");
    EXPECT_TRUE(writeInt32Attribute(file.id(), "zel.version.minor", -7));
    EXPECT_EQ(readInt32Attribute(file.id(), "zel.version.minor"), -7);

    for (const base::EncodedString& written :
         {base::EncodedString{"org.zelmd.Regular"}, {"Gr\xfcn"}, {"Gr\xc3\xbcn", true}, {""}}) {
        base::EncodedString read{"before"};
        // Writing refuses a name that is taken, as the last check shows, so each round clears the
        // text of the one before; in the first there is nothing to remove.
        removeAttribute(file.id(), "text");
        EXPECT_TRUE(writeStringAttribute(file.id(), "text", written)) << written.bytes;
        EXPECT_TRUE(readStringAttribute(file.id(), "text", read, settings)) << written.bytes;
        EXPECT_EQ(read, written) << written.bytes;
    }
    EXPECT_FALSE(writeStringAttribute(file.id(), "text", {"taken"}));
}

} // namespace
} // namespace zel::container
