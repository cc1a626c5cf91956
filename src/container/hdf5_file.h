#pragma once

#include <filesystem>

#include "container/hdf5_handle.h"

namespace zel::container {

// Each throws std::runtime_error when HDF5 refuses, or when another HDF5 than the one that this library was
// built for is loaded.

/// `linkOrder`: whether the root records the order in which its members were created, as HDF5's flags.
Hdf5Handle createHdf5File(const std::filesystem::path& path, unsigned linkOrder = 0);
Hdf5Handle openHdf5File(const std::filesystem::path& path, bool readOnly);
/// Opens a copy of the image, for reading.
Hdf5Handle openHdf5Image(const void* image, size_t size);

} // namespace zel::container
