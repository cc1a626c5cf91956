#pragma once

#include <filesystem>

#include "container/hdf5_handle.h"

namespace zel::container {

// What is replaced has to stay until the new data are complete, so a file can be twice as large as its
// content when it closes.

/// Whether much of an open file is free, and so much has changed that packing is worth its time.
bool isLooselyPacked(hid_t file);

/// Puts a new file with the same content and access rights in the place of a closed one. That has happened as
/// a whole or not at all; a file that others use, or that has several names, stays as it is.
void packFile(const std::filesystem::path& path);
/// Removes what a process that was killed has left beside the file, which must be open for writing.
void removeUnfinishedPacking(const std::filesystem::path& path);

} // namespace zel::container
