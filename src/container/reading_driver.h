#pragma once

#include "container/file_bytes.h"
#include "container/hdf5_handle.h"

namespace zel::container {

// HDF5's own drivers let it gather small reads of a file in one buffer. HDF5 1.10 loses its way there when a
// damaged file refers to what lies nowhere, and writes past the buffer. This driver reads every file that is
// opened for reading, and knows no such buffer.

/// Makes files that are opened with this access list be read by the driver.
herr_t useReadingDriver(const Hdf5Handle& access);
/// The same for an image in memory, of which the file gets a copy. The name that it is opened by doesn't
/// matter.
herr_t useReadingDriver(const Hdf5Handle& access, const void* image, size_t size);

/// The bytes of a file that was opened so. They live as long as it is open.
FileBytes* findFileBytes(hid_t file);

} // namespace zel::container
