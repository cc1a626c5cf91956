#pragma once

#include <zel/decoding/api.h>
#include <zel/decoding/handles.h>

namespace zel::decoding::v1_9 {

// A material carries documents of typed properties that describe it: names, dates, settings of instruments.
// Documents may hold further documents. Names go to the host's buffer as file.h says.

/// How a property's values are stored. Numbers may be asked for as any type of numbers, though several only
/// as an array, and a text as either type of texts.
enum MetadataPropertyType : int {
    PROPERTY_HALF = 0,
    PROPERTY_HALF_ARRAY = 1,
    PROPERTY_INT32 = 2,
    PROPERTY_INT32_ARRAY = 3,
    PROPERTY_FLOAT = 4,
    PROPERTY_FLOAT_ARRAY = 5,
    PROPERTY_STRING = 7,      ///< Latin-1
    PROPERTY_WIDE_STRING = 8, ///< stored as UTF-8, read as wchar_t
    PROPERTY_BOOLEAN = 9,
    PROPERTY_INVALID = 65535 ///< can't be read, such as a list of texts
};

ZEL_API int zelGetNumberOfMetadataDocuments(ZelMaterialHandle* hZelMaterial);
ZEL_API int zelGetNumberOfMetadataDocuments(ZelFileHandle* hZelFile, const char* sMaterialID);
ZEL_API ZelMetadataDocumentHandle* zelGetMetadataDocument(ZelMaterialHandle* hZelMaterial,
                                                          int iDocumentIndex);
ZEL_API ZelMetadataDocumentHandle* zelGetMetadataDocument(ZelFileHandle* hZelFile, const char* sMaterialID,
                                                          int iDocumentIndex);
ZEL_API int zelGetMetadataDocumentName(ZelMetadataDocumentHandle* hDocument, char* sBuffer, int iBufferSize);

ZEL_API int zelGetNumberOfMetadataSubDocuments(ZelMetadataDocumentHandle* hDocument);
ZEL_API ZelMetadataDocumentHandle* zelGetMetadataDataSubDocument(ZelMetadataDocumentHandle* hDocument,
                                                                 int iDocumentIndex);

ZEL_API int zelGetNumberOfMetadataProperties(ZelMetadataDocumentHandle* hDocument);
ZEL_API int zelGetMetadataPropertyName(ZelMetadataDocumentHandle* hDocument, int iPropertyIndex,
                                       char* sBuffer, int iBufferSize);
/// A MetadataPropertyType; PROPERTY_INVALID for an index out of range, but 0 without a document.
ZEL_API int zelGetMetadataPropertyType(ZelMetadataDocumentHandle* hDocument, int iPropertyIndex);
/// How many elements zelGetMetadataPropertyValue writes: for a text its characters and the terminating zero.
ZEL_API int zelGetMetadataPropertyNumElems(ZelMetadataDocumentHandle* hDocument, int iPropertyIndex);
/// Reads the whole property as `iPropertyType`. False, with the buffer as it was, when `iBufferSize` bytes
/// don't hold it or it can't be read that way.
ZEL_API bool zelGetMetadataPropertyValue(ZelMetadataDocumentHandle* hDocument, int iPropertyIndex,
                                         int iPropertyType, void* pBuffer, int iBufferSize);
/// The bytes that one element takes. Asking for PROPERTY_INVALID is an error.
ZEL_API int zelSizeOfScalarPropertyType(int iPropertyType);

} // namespace zel::decoding::v1_9
