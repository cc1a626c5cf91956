#pragma once

#include <filesystem>

#include "container/hdf5_handle.h"

namespace zel::container {

// Each throws std::runtime_error when HDF5 refuses, or when another HDF5 than the one that this library was
// built for is loaded.

/// `creation`: HDF5's list of how to do it.
Hdf5Handle createHdf5File(const std::filesystem::path& path, hid_t creation = H5P_DEFAULT);
Hdf5Handle openHdf5File(const std::filesystem::path& path, bool readOnly);
/// Opens a copy of the image, for reading.
Hdf5Handle openHdf5Image(const void* image, size_t size);

} // namespace zel::container
