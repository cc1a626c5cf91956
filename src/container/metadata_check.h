#pragma once

#include "container/file_bytes.h"

namespace zel::container {

/// Looks at what HDF5 reads of a file's structure before HDF5 does. Version 1.10 takes a few sizes there for
/// granted, and divides by zero or writes past its buffers when they are damaged. Each file has its own.
class MetadataCheck
{
public:
    /// Whether HDF5 may see the block that it has read. `origin` is where the file's addresses count from.
    bool accepts(const void* block, size_t size, FileBytes& file, uint64_t origin);

private:
    // How many bytes a file's addresses and its sizes have. Its first block tells.
    size_t addressSize_ = 8, numberSize_ = 8;
};

} // namespace zel::container
