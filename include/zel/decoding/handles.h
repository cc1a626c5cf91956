#pragma once

namespace zel::decoding::v1_9 {

/// An open file: the caller's until it is closed.
struct ZelFileHandle;

// What is in an open file. It belongs to the file and is gone when that is closed.
struct ZelMaterialHandle;
struct ZelRepresentationHandle;
struct ZelResourceHandle;
struct ZelMetadataDocumentHandle;
struct ZelMeasurementHandle;

} // namespace zel::decoding::v1_9
