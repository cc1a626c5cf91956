/*
 * Lets hosts walk the metadata documents of a material and read their properties by index. A
 * document is reached from its material or from a parent document, and an index then selects a
 * name from the document's list, by which the data is looked up. To read a value, a host asks for
 * the type and the number of elements, multiplies the latter by the size of the scalar type to get
 * the bytes, and passes a buffer with that type and size. Handles that lead to no node mostly give
 * zero, null or false.
 */
#include <zel/decoding/metadata.h>

#include <stdexcept>

#include <zel/decoding/file.h>

#include "container/material_node.h"
#include "interface/handles.h"
#include "interface/text_output.h"

namespace zel::decoding::v1_9 {
namespace {

using namespace interface;
using container::DatasetScalarType;
using container::ZelMetaDataNode;

/// Null for an index out of range.
const std::string* findProperty(const ZelMetaDataNode* document, int index)
{
    // Accepts a null document so that callers can pass on the result of nodeOf unchecked.
    if (!document || index < 0 || static_cast<size_t>(index) >= document->getPropertyNames().size())
        return nullptr;
    // Points into the document's own list of names, so the result is good only while that list
    // stays unchanged.
    return &document->getPropertyNames()[index];
}

// Maps the stored scalar type and number of elements to one of the public property types. Booleans
// and strings have no array type of their own: several booleans are offered as 32-bit integers,
// and several strings as invalid.
int findPropertyType(const ZelMetaDataNode& document, const std::string& name)
{
    bool isUtf8 = false;
    const DatasetScalarType type = document.getDatasetScalarType(name, true, &isUtf8);
    // Anything but exactly one element is an array, the empty dataset included. Three floats give
    // PROPERTY_FLOAT_ARRAY, none at all gives the same, and one gives PROPERTY_FLOAT.
    const bool isArray = document.getDatasetNumElements(name) != 1;
    switch (type) {
    case DatasetScalarType::Half:
        return isArray ? PROPERTY_HALF_ARRAY : PROPERTY_HALF;
    case DatasetScalarType::Integer:
        return isArray ? PROPERTY_INT32_ARRAY : PROPERTY_INT32;
    case DatasetScalarType::Float:
        return isArray ? PROPERTY_FLOAT_ARRAY : PROPERTY_FLOAT;
    case DatasetScalarType::Boolean:
        return isArray ? PROPERTY_INT32_ARRAY : PROPERTY_BOOLEAN;
    case DatasetScalarType::String:
        // Only UTF-8 text is reported as wide. Other text is offered as narrow characters, though
        // readProperty can deliver either form.
        return isArray ? PROPERTY_INVALID : isUtf8 ? PROPERTY_WIDE_STRING : PROPERTY_STRING;
    case DatasetScalarType::Compound:
    case DatasetScalarType::None:
        break;
    }
    return PROPERTY_INVALID;
}

/// The bytes of one element, by type.
constexpr int kElementSizes[] = {
    sizeof(base::half), sizeof(base::half), sizeof(int32_t), sizeof(int32_t), sizeof(float), sizeof(float), 0,
    sizeof(char),       sizeof(wchar_t),    sizeof(uint8_t)};

// The property type is the index into the table, so the table's order has to follow the values of
// the constants. Entry 6 is 0, and so is the answer for types outside the table, which callers
// take as "has no elements to read". The size of wchar_t differs between platforms, so hosts
// should ask for it and not assume it.
int sizeOfElement(int type)
{
    return type >= 0 && static_cast<size_t>(type) < std::size(kElementSizes) ? kElementSizes[type] : 0;
}

// Copies text with its terminator, where capacity counts characters and not bytes. A null buffer
// with enough capacity gives true without writing.
template <class Char>
bool writeText(void* buffer, uint64_t capacity, const std::basic_string<Char>& text)
{
    // Equal lengths aren't enough because of the terminator: "abc" needs a capacity of 4.
    if (capacity <= text.size())
        return false;
    if (buffer)
        copyTerminated<Char>(static_cast<Char*>(buffer), capacity, text);
    return true;
}

// Reads a property as the type that the host asks for, which isn't compared with what
// findPropertyType would report. Whether the stored data can be delivered in that type is up to
// the document's read methods. The size is in bytes.
bool readProperty(const ZelMetaDataNode& document, const std::string& name, int type, void* buffer, int size)
{
    const int elementSize = sizeOfElement(type);
    if (elementSize == 0 || size < 0)
        return false;
    // Rounds down, so that a partial element at the end of the buffer isn't used: 10 bytes hold 2
    // floats. The zero size was turned away above, which keeps this division valid.
    const uint64_t capacity = size / elementSize;
    if (type == PROPERTY_STRING || type == PROPERTY_WIDE_STRING) {
        // Text is read in its wide form whichever type is wanted, and then narrowed to Latin-1 for
        // PROPERTY_STRING.
        std::wstring text;
        return document.readWideStringDataset(name, text) &&
               (type == PROPERTY_STRING ? writeText(buffer, capacity, base::wideToLatin1(text))
                                        : writeText(buffer, capacity, text));
    }

    const bool isArray =
        type == PROPERTY_HALF_ARRAY || type == PROPERTY_INT32_ARRAY || type == PROPERTY_FLOAT_ARRAY;
    // A scalar type asks for one element. An array type always asks for the whole dataset, so a
    // buffer that is too short gets nothing: 3 floats don't go into 8 bytes, which hold 2.
    const uint64_t count = isArray ? document.getDatasetNumElements(name) : 1;
    if (count > capacity || (!buffer && count > 0)) // hosts have no buffer for an empty array
        return false;
    switch (type) {
    case PROPERTY_HALF:
    case PROPERTY_HALF_ARRAY:
        return document.readHalfDataset(name, static_cast<base::half*>(buffer), count);
    case PROPERTY_INT32:
    case PROPERTY_INT32_ARRAY:
        return document.readIntDataset(name, static_cast<int32_t*>(buffer), count);
    case PROPERTY_FLOAT:
    case PROPERTY_FLOAT_ARRAY:
        return document.readFloatDataset(name, static_cast<float*>(buffer), count);
    default:
        // What is left here is PROPERTY_BOOLEAN, delivered as one byte. The text types have
        // returned above, and types without an element size never get this far.
        return document.readDataset(name, static_cast<uint8_t*>(buffer), count);
    }
}

} // namespace

int zelGetNumberOfMetadataDocuments(ZelMaterialHandle* hZelMaterial)
{
    return guarded("zelGetNumberOfMetadataDocuments", 0, [&] {
        const auto* material = nodeOf(hZelMaterial);
        const auto* documents = material ? material->getMetaData() : nullptr;
        // A material without metadata counts as one with no documents.
        return documents ? checkedCount(documents->getNumChildren()) : 0;
    });
}

int zelGetNumberOfMetadataDocuments(ZelFileHandle* hZelFile, const char* sMaterialID)
{
    // Both overloads end in the same code, so a count from either one fits the indices of either
    // zelGetMetadataDocument.
    return zelGetNumberOfMetadataDocuments(zelFindMaterialByIDString(hZelFile, sMaterialID));
}

ZelMetadataDocumentHandle* zelGetMetadataDocument(ZelMaterialHandle* hZelMaterial, int iDocumentIndex)
{
    return guarded<ZelMetadataDocumentHandle*>("zelGetMetadataDocument", nullptr, [&] {
        const auto* material = nodeOf(hZelMaterial);
        const auto* documents = material ? material->getMetaData() : nullptr;
        return documents && iDocumentIndex >= 0
                   ? handleOn<ZelMetadataDocumentHandle>(documents->getChildByIndex(iDocumentIndex))
                   : nullptr;
    });
}

ZelMetadataDocumentHandle* zelGetMetadataDocument(ZelFileHandle* hZelFile, const char* sMaterialID,
                                                  int iDocumentIndex)
{
    return zelGetMetadataDocument(zelFindMaterialByIDString(hZelFile, sMaterialID), iDocumentIndex);
}

int zelGetMetadataDocumentName(ZelMetadataDocumentHandle* hDocument, char* sBuffer, int iBufferSize)
{
    return guarded("zelGetMetadataDocumentName", 0, [&] {
        const auto* document = nodeOf(hDocument);
        return document ? writeNarrowStringToBuffer(sBuffer, iBufferSize, document->name()) : 0;
    });
}

int zelGetNumberOfMetadataSubDocuments(ZelMetadataDocumentHandle* hDocument)
{
    return guarded("zelGetNumberOfMetadataSubDocuments", 0, [&] {
        const auto* document = nodeOf(hDocument);
        return document ? checkedCount(document->getSubDocuments().size()) : 0;
    });
}

// Sub-documents have the same handle type as documents, so a host can descend to any depth with
// the same functions.
ZelMetadataDocumentHandle* zelGetMetadataDataSubDocument(ZelMetadataDocumentHandle* hDocument,
                                                         int iDocumentIndex)
{
    return guarded<ZelMetadataDocumentHandle*>("zelGetMetadataDataSubDocument", nullptr, [&] {
        const auto* document = nodeOf(hDocument);
        // The upper bound is tested here because operator[] on the list doesn't test it.
        return document && iDocumentIndex >= 0 &&
                       static_cast<size_t>(iDocumentIndex) < document->getSubDocuments().size()
                   ? handleOn<ZelMetadataDocumentHandle>(document->getSubDocuments()[iDocumentIndex])
                   : nullptr;
    });
}

int zelGetNumberOfMetadataProperties(ZelMetadataDocumentHandle* hDocument)
{
    return guarded("zelGetNumberOfMetadataProperties", 0, [&] {
        const auto* document = nodeOf(hDocument);
        return document ? checkedCount(document->getPropertyNames().size()) : 0;
    });
}

int zelGetMetadataPropertyName(ZelMetadataDocumentHandle* hDocument, int iPropertyIndex, char* sBuffer,
                               int iBufferSize)
{
    return guarded("zelGetMetadataPropertyName", 0, [&] {
        const std::string* name = findProperty(nodeOf(hDocument), iPropertyIndex);
        return name ? writeNarrowStringToBuffer(sBuffer, iBufferSize, *name) : 0;
    });
}

int zelGetMetadataPropertyType(ZelMetadataDocumentHandle* hDocument, int iPropertyIndex)
{
    // The braces turn the enumerator into an int, so that the fallback and the branches below
    // agree on one type.
    return guarded("zelGetMetadataPropertyType", int{PROPERTY_INVALID}, [&] {
        const auto* document = nodeOf(hDocument);
        const std::string* name = findProperty(document, iPropertyIndex);
        // Two failures are told apart: a bad index in an existing document gives PROPERTY_INVALID,
        // while a handle without a document gives 0.
        return name ? findPropertyType(*document, *name) : document ? int{PROPERTY_INVALID} : 0;
    });
}

// Gives the number of elements to provide room for, in units of the property's scalar type.
int zelGetMetadataPropertyNumElems(ZelMetadataDocumentHandle* hDocument, int iPropertyIndex)
{
    return guarded("zelGetMetadataPropertyNumElems", 0, [&] {
        const auto* document = nodeOf(hDocument);
        const std::string* name = findProperty(document, iPropertyIndex);
        if (!name)
            return 0;
        const DatasetScalarType type = document->getDatasetScalarType(*name, true);
        // For types other than text this is the stored number, which can be 0 for an empty array.
        if (type != DatasetScalarType::String)
            return checkedCount(document->getDatasetNumElements(*name));
        std::wstring text;
        // Text counts its characters and the terminator, so that "abc" gives 4, just what
        // writeText demands for it. The text has to be read in full to know its length, and one
        // that can't be read gives 0.
        return document->readWideStringDataset(*name, text) ? checkedCount(text.size() + 1) : 0;
    });
}

bool zelGetMetadataPropertyValue(ZelMetadataDocumentHandle* hDocument, int iPropertyIndex, int iPropertyType,
                                 void* pBuffer, int iBufferSize)
{
    return guarded("zelGetMetadataPropertyValue", false, [&] {
        const auto* document = nodeOf(hDocument);
        const std::string* name = findProperty(document, iPropertyIndex);
        if (!name)
            return false;
        // Reading comes first, so that the check below costs nothing when it succeeds.
        if (readProperty(*document, *name, iPropertyType, pBuffer, iBufferSize))
            return true;
        // Called for its exception alone, and the result is dropped. Without it, a name that is no
        // property would look to the host like a wrong type or a buffer that is too small.
        document->getDatasetScalarType(*name, true); // throws for what is no property at all
        return false;
    });
}

int zelSizeOfScalarPropertyType(int iPropertyType)
{
    return guarded("zelSizeOfScalarPropertyType", 0, [&] {
        const int size = sizeOfElement(iPropertyType);
        // Zero stands for both the gap in the table and a type outside it. Here that is an error,
        // whereas readProperty quietly gives false for the same types.
        if (size == 0)
            throw std::runtime_error("Invalid value for iPropertyType");
        return size;
    });
}

} // namespace zel::decoding::v1_9
