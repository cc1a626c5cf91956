#pragma once

#include <hdf5.h>

namespace zel::container {

/// Writes a dataset that is a single chunk, shuffled and deflated, as Zel files store every large array. HDF5
/// would take twice the time. False for any other dataset, and when the chunk can't be written. `creation` is
/// the dataset's own list, and the `values` have its type.
bool writeOnlyChunk(hid_t dataset, hid_t creation, const void* values);

} // namespace zel::container
