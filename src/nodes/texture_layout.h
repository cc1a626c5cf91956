#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "container/node_classes.h"

namespace zel::nodes {

// A texture's "Data" may be stored with its axes in any order. The "Layout" of the resource, or of one around
// it, names them, slowest first: "V" for the rows, "U" for the columns, any other name for a further axis.

/// Empty when nothing names the axes. A mip map answers by its first level.
std::vector<std::wstring> readLayout(const container::ZelResourceNode& resource);

/// Whether these can be the names of `rank` axes. Neither "V" nor "U" may come twice.
bool isPossibleLayout(std::span<const std::wstring> names, size_t rank);
/// The position of the rows' axis among `rank` stored ones, that of the columns', and then those of the
/// others in stored order. Where "V" or "U" is missing, all keep their order. Without names, or with names
/// that contradict the rank or each other, four axes are slices, rows, columns and channels.
std::vector<uint64_t> deriveAxisOrder(std::span<const std::wstring> names, size_t rank);
/// The same for the data of a resource; empty when it has none.
std::vector<uint64_t> readDimensions(const container::ZelResourceNode& resource);

/// Names for the axes of data that are already stored. `names` may come in any order: "V" goes to the rows,
/// "U" to the columns and the others to the further axes, so that the data read as before. Empty when these
/// can't be their names.
std::vector<std::wstring> arrangeLayout(const container::ZelResourceNode& resource,
                                        std::span<const std::wstring> names);
/// Stores the names so arranged. No names remove the stored ones. False when the data can't have them, and
/// when the file takes nothing.
bool writeLayout(container::ZelResourceNode& resource, std::span<const std::wstring> names);

} // namespace zel::nodes
