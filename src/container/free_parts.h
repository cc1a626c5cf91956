#pragma once

#include <vector>

#include "container/byte_ranges.h"
#include "container/file_bytes.h"

namespace zel::container {

// HDF5 forgets which parts of a file are free when the file closes. They are listed right behind the end of
// what it knows of the file. Another program that changes the file cuts that list off.
//
// Nor does it ever free the texts of what was removed. So the list also tells how many bytes texts have got
// since the file was packed.

/// The list as it is stored; nothing for none.
std::vector<char> packFreeParts(const ByteRanges& parts, uint32_t numTextBytes);
/// The list at `address`; empty when there is none.
ByteRanges readFreeParts(FileBytes& file, uint64_t address, uint32_t& numTextBytes);

} // namespace zel::container
