#include "container/attribute_values.h"

#include <gtest/gtest.h>

#include "support/zel_file_builder.h"

namespace zel::container {
namespace {

void storeAttribute(hid_t object, const char* name, hid_t type, hid_t space, const void* value)
{
    const Hdf5Handle attribute(H5Acreate2(object, name, type, space, H5P_DEFAULT, H5P_DEFAULT));
    ASSERT_GE(H5Awrite(attribute, type, value), 0) << name;
}

TEST(AttributeValues, OtherShapesAreUnreadable)
{
    const test::ZelFileBuilder file;
    const FileSettings settings(false, "on disk");
    const hsize_t count = 4;
    const Hdf5Handle four(H5Screate_simple(1, &count, nullptr));
    const Hdf5Handle one(H5Screate(H5S_SCALAR));
    const int32_t numbers[] = {1, 2, 3, 4};
    storeAttribute(file.id(), "numbers", H5T_NATIVE_INT32, four, numbers);
    const Hdf5Handle fixed(H5Tcopy(H5T_C_S1));
    H5Tset_size(fixed, 4);
    storeAttribute(file.id(), "fixed", fixed, one, "abc");
    H5Tset_size(fixed, H5T_VARIABLE);
    const char* texts[] = {"a", "b", "c", "d"};
    storeAttribute(file.id(), "texts", fixed, four, texts);

    for (const char* name : {"numbers", "fixed", "texts", "missing", ""}) {
        base::EncodedString text{"untouched"};
        EXPECT_FALSE(readStringAttribute(file.id(), name, text, settings)) << name;
        EXPECT_EQ(text.bytes, "untouched") << name;
        EXPECT_EQ(readInt32Attribute(file.id(), name), std::nullopt) << name;
    }
}

TEST(AttributeValues, NullTextIsEmpty)
{
    const test::ZelFileBuilder file;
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
    const test::ZelFileBuilder file;
    const FileSettings settings(false, "on disk");
    EXPECT_TRUE(writeInt32Attribute(file.id(), "zel.version.minor", -7));
    EXPECT_EQ(readInt32Attribute(file.id(), "zel.version.minor"), -7);

    for (const base::EncodedString& written :
         {base::EncodedString{"org.zelmd.Regular"}, {"Gr\xfcn"}, {"Gr\xc3\xbcn", true}, {""}}) {
        base::EncodedString read{"before"};
        removeAttribute(file.id(), "text");
        EXPECT_TRUE(writeStringAttribute(file.id(), "text", written)) << written.bytes;
        EXPECT_TRUE(readStringAttribute(file.id(), "text", read, settings)) << written.bytes;
        EXPECT_EQ(read, written) << written.bytes;
    }
    EXPECT_FALSE(writeStringAttribute(file.id(), "text", {"taken"}));
}

} // namespace
} // namespace zel::container
