#pragma once

#include <string>

#include "base/text.h"
#include "container/hdf5_handle.h"

namespace zel::container {

/// HDF5's type of a text of `size` bytes, its terminating zero included, or of H5T_VARIABLE.
Hdf5Handle textType(size_t size, bool isUtf8);

/// Whether `type` says UTF-8 and `bytes` are that. Broken UTF-8 is read as Latin-1 instead: a damaged comment
/// is no reason to refuse a material.
bool isStoredUtf8(hid_t type, std::string_view bytes);

} // namespace zel::container
