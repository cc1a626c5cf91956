#pragma once

#include <filesystem>

#include "container/hdf5_handle.h"

namespace zel::container {

// What is replaced has to stay until the new data are complete, so a file can be twice as large as its
// content when it closes.

/// Whether much of an open file is free.
bool isLooselyPacked(hid_t file);

/// Puts a new file with the same content in the place of a closed one. That has happened as a whole or not at
/// all; a file that others use, or that has several names, stays as it is.
void packFile(const std::filesystem::path& path);

} // namespace zel::container
