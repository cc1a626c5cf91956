/*
 * Exercises the C functions that find metadata documents and read their properties. The Metadata
 * fixture builds a file with one material, "M", that has two documents; a test fills document_,
 * calls open() and works on the handle that comes back, so content has to be added before open().
 * Properties are addressed by index, and values are read into a caller's buffer with a wanted type
 * and a size in bytes. Bad arguments are expected to give zero, null, false or PROPERTY_INVALID.
 */
#include <zel/decoding/metadata.h>

#include <cstring>

#include <gtest/gtest.h>

#include <zel/decoding/file.h>

#include "support/captured_log.h"
#include "support/zel_file_builder.h"

namespace zel::interface {
namespace {

using namespace decoding::v1_9;
using test::CapturedLog;

class Metadata : public testing::Test
{
protected:
    Metadata()
    {
        const auto documents = builder_.group("@Materials", "Collection<Material>")
                                   .group("M", "Material")
                                   .group("@MetaData", "Collection<MetaData>");
        // Created before "First", yet "First" is expected at index 0: the index does not follow
        // the order of creation. Groups of both types, "MetaData" and "FileInfo", count as
        // documents.
        documents.group("Second", "MetaData");
        document_ = std::make_unique<test::GroupBuilder>(documents.group("First", "FileInfo"));
    }
    ~Metadata() override { zelCloseFile(&file_); }

    /// Opens the file with what was added to its first document.
    ZelMetadataDocumentHandle* open()
    {
        const auto image = builder_.image();
        file_ = zelOpenInMemory(image.data(), image.size(), false);
        return zelGetMetadataDocument(zelGetMaterial(file_, 0), 0);
    }

    // Declared before document_ and so destroyed after it, as that group was made from this
    // builder.
    test::ZelFileBuilder builder_;
    std::unique_ptr<test::GroupBuilder> document_;
    ZelFileHandle* file_ = nullptr;
};

TEST_F(Metadata, DocumentsNest)
{
    document_->group("b", "MetaData");
    // A group of this type is no document: two of the three are counted, and index 1 is "c".
    document_->group("a", "Regular");
    document_->group("c", "ProcessingInfo");
    ZelMetadataDocumentHandle* first = open();
    EXPECT_EQ(zelGetNumberOfMetadataDocuments(file_, "M"), 2);
    // The same document has the same pointer, whether it is found by material handle or by name.
    EXPECT_EQ(zelGetMetadataDocument(file_, "M", 0), first);
    EXPECT_EQ(zelGetMetadataDocument(file_, "M", 2), nullptr);
    EXPECT_EQ(zelGetMetadataDocument(file_, "missing", 0), nullptr);

    EXPECT_EQ(zelGetNumberOfMetadataSubDocuments(first), 2);
    char name[8];
    // The result includes the null: one character and the null make 2.
    EXPECT_EQ(zelGetMetadataDocumentName(zelGetMetadataDataSubDocument(first, 1), name, sizeof name), 2);
    EXPECT_STREQ(name, "c");
    EXPECT_EQ(zelGetMetadataDataSubDocument(first, 2), nullptr);
    EXPECT_EQ(zelGetMetadataDataSubDocument(first, -1), nullptr);
}

TEST_F(Metadata, PropertiesTellTheirTypeAndSize)
{
    // The initials a to k keep the index order equal to that of the table below. In "h utf8" the
    // last e is written \x65, since a plain e would be read as a further hex digit of \x9f.
    document_->set("a half", Imath::half(1.5f))
        .set("b halves", {Imath::half(1.0f), Imath::half(2.0f)})
        .set("c int", int32_t{7})
        .set("d ints", {int16_t{1}, int16_t{2}, int16_t{3}})
        .set("e double", 2.5)
        .set("f floats", {1.0f, 2.0f})
        .set("g latin", "text")
        .set("h utf8", "Stra\xc3\x9f\x65")
        .list("i list", {"x", "y"})
        .set("j bool", true)
        .set("k bools", {uint8_t{1}, uint8_t{0}, uint8_t{1}})
        .tag("k bools", "boolean");
    const struct
    {
        const char* name;
        // Texts count characters and the null: "text" has 5, and the six letters of "h utf8" have
        // 7, whatever their number of UTF-8 bytes. 16-bit integers and tagged bytes both come out
        // as type 3, and a list of texts has no elements to read.
        int type, numElems;
    } properties[] = {
        {"a half", 0, 1},     {"b halves", 1, 2}, {"c int", 2, 1},   {"d ints", 3, 3},
        {"e double", 4, 1},   {"f floats", 5, 2}, {"g latin", 7, 5}, {"h utf8", 8, 7},
        {"i list", 65535, 0}, {"j bool", 9, 1},   {"k bools", 3, 3},
    };
    ZelMetadataDocumentHandle* document = open();
    ASSERT_EQ(zelGetNumberOfMetadataProperties(document), std::ssize(properties));
    for (int i = 0; const auto& [expectedName, type, numElems] : properties) {
        char name[16];
        zelGetMetadataPropertyName(document, i, name, sizeof name);
        EXPECT_STREQ(name, expectedName);
        EXPECT_EQ(zelGetMetadataPropertyType(document, i), type) << name;
        EXPECT_EQ(zelGetMetadataPropertyNumElems(document, i), numElems) << name;
        ++i;
    }
    for (const int index : {-1, 11}) {
        EXPECT_EQ(zelGetMetadataPropertyName(document, index, nullptr, 0), 0);
        EXPECT_EQ(zelGetMetadataPropertyType(document, index), PROPERTY_INVALID);
        EXPECT_EQ(zelGetMetadataPropertyNumElems(document, index), 0);
    }
    EXPECT_EQ(zelGetMetadataPropertyType(nullptr, 0), 0);
}

TEST_F(Metadata, ValuesAreConvertedToTheTypeThatIsAskedFor)
{
    document_->set("a", {Imath::half(1.5f), Imath::half(-2.5f)})
        .set("b", {int32_t{3}, int32_t{4}})
        .set("c", true)
        .set("d", std::vector<float>{});
    ZelMetadataDocumentHandle* document = open();
    float floats[2] = {};
    EXPECT_TRUE(zelGetMetadataPropertyValue(document, 0, PROPERTY_FLOAT_ARRAY, floats, 8));
    EXPECT_EQ(floats[0], 1.5f);
    EXPECT_EQ(floats[1], -2.5f);
    EXPECT_TRUE(zelGetMetadataPropertyValue(document, 1, PROPERTY_FLOAT_ARRAY, floats, 8));
    EXPECT_EQ(floats[1], 4.0f);
    int32_t ints[2] = {};
    // Fractions are cut off towards zero: 1.5 gives 1 and -2.5 gives -2.
    EXPECT_TRUE(zelGetMetadataPropertyValue(document, 0, PROPERTY_INT32_ARRAY, ints, 8));
    EXPECT_EQ(ints[0], 1);
    EXPECT_EQ(ints[1], -2);
    Imath::half halves[2];
    EXPECT_TRUE(zelGetMetadataPropertyValue(document, 1, PROPERTY_HALF_ARRAY, halves, 4));
    EXPECT_EQ(halves[0], 3.0f);
    uint8_t truth = 0;
    EXPECT_TRUE(zelGetMetadataPropertyValue(document, 2, PROPERTY_BOOLEAN, &truth, 1));
    EXPECT_EQ(truth, 1);

    const struct
    {
        const char* reason;
        // The size is in bytes: two floats take 8, so 7 is refused. Types 6 and 10 are unknown
        // numbers, for which the last test expects the element size 0.
        int property, type, size;
    } refused[] = {
        {"too small", 0, PROPERTY_FLOAT_ARRAY, 7},
        {"two elements", 0, PROPERTY_FLOAT, 8},
        {"negative size", 0, PROPERTY_FLOAT_ARRAY, -1},
        {"no type", 0, 6, 8},
        {"no type", 0, 10, 8},
        {"no text", 0, PROPERTY_STRING, 8},
        {"no property", 4, PROPERTY_BOOLEAN, 8},
    };
    for (const auto& [reason, property, type, size] : refused) {
        // A mark that a refused call must leave alone.
        floats[0] = 42;
        EXPECT_FALSE(zelGetMetadataPropertyValue(document, property, type, floats, size)) << reason;
        EXPECT_EQ(floats[0], 42) << reason;
    }
    EXPECT_FALSE(zelGetMetadataPropertyValue(document, 0, PROPERTY_FLOAT_ARRAY, nullptr, 8));
    // An empty array needs no buffer, whereas the two halves above do.
    EXPECT_TRUE(zelGetMetadataPropertyValue(document, 3, PROPERTY_FLOAT_ARRAY, nullptr, 0)) << "empty";
}

TEST_F(Metadata, TextsArriveAsLatin1OrWide)
{
    document_->set("a", "\xe2\x82\xac\xc3\xa4"); // a euro sign and a-umlaut
    ZelMetadataDocumentHandle* document = open();
    char narrow[4];
    // Latin-1 has no euro sign, which becomes '?', and a-umlaut is 0xE4. With the null that takes
    // 3 bytes, so 2 are refused; given 4, the last x must be cleared as well.
    std::memset(narrow, 'x', sizeof narrow);
    EXPECT_FALSE(zelGetMetadataPropertyValue(document, 0, PROPERTY_STRING, narrow, 2));
    EXPECT_TRUE(zelGetMetadataPropertyValue(document, 0, PROPERTY_STRING, narrow, 4));
    EXPECT_EQ(std::string(narrow, 4), std::string("?\xe4\0\0", 4));
    wchar_t wide[3];
    // Two characters and the null fill the buffer exactly, so one byte less is refused.
    EXPECT_FALSE(zelGetMetadataPropertyValue(document, 0, PROPERTY_WIDE_STRING, wide, sizeof wide - 1));
    EXPECT_TRUE(zelGetMetadataPropertyValue(document, 0, PROPERTY_WIDE_STRING, wide, sizeof wide));
    EXPECT_STREQ(wide, L"\u20ac\u00e4");
    EXPECT_TRUE(zelGetMetadataPropertyValue(document, 0, PROPERTY_STRING, nullptr, 4));
}

TEST_F(Metadata, ValuesOfNoKnownTypeAreErrors)
{
    // Written with HDF5 directly: opaque bytes are neither number nor text, so there is nothing to
    // convert from.
    const hid_t type = H5Tcreate(H5T_OPAQUE, 4);
    const hid_t space = H5Screate(H5S_SCALAR);
    H5Dclose(H5Dcreate2(document_->id(), "opaque", type, space, H5P_DEFAULT, H5P_DEFAULT, H5P_DEFAULT));
    H5Sclose(space);
    H5Tclose(type);
    ZelMetadataDocumentHandle* document = open();
    CapturedLog log;
    int32_t value;
    EXPECT_FALSE(zelGetMetadataPropertyValue(document, 0, PROPERTY_INT32, &value, sizeof value));
    EXPECT_EQ(zelGetMetadataPropertyNumElems(document, 0), 0);
    EXPECT_EQ(zelGetMetadataPropertyType(document, 0), PROPERTY_INVALID);
    const std::string prefix = "error: zel::decoding::v1_9::zelGetMetadataProperty";
    EXPECT_EQ(log.take(), (std::vector{prefix + "Value(): Unknown scalar type",
                                       prefix + "NumElems(): Unknown scalar type",
                                       prefix + "Type(): Unknown scalar type"}));
}

TEST(MetadataTypes, SizesOfTheirElements)
{
    // Indexed by type number. Array types give the size of one element, so types 0 and 1 both have
    // 2, for halves. The zeros at 6 and 10 belong to unknown types and account for the two
    // messages.
    const int sizes[] = {2, 2, 4, 4, 4, 4, 0, 1, sizeof(wchar_t), 1, 0};
    CapturedLog log;
    for (int type = 0; type < std::ssize(sizes); ++type)
        EXPECT_EQ(zelSizeOfScalarPropertyType(type), sizes[type]) << type;
    EXPECT_EQ(log.take(),
              std::vector<std::string>(2, "error: zel::decoding::v1_9::zelSizeOfScalarPropertyType(): "
                                          "Invalid value for iPropertyType"));
}

} // namespace
} // namespace zel::interface
