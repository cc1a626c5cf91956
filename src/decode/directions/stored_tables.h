#pragma once

#include <string>

#include "decode/directions/shared_tables.h"
#include "nodes/representation_nodes.h"

namespace zel::decode {

/// Reads a stored table of the given one's samples. False, with nothing changed, unless it is whole and only
/// refers to these.
bool readHemisphereLerpLUT(const container::ZelHemisphereLUTNode& node, HemisphereLerpLUT& table);

/// Whether the new node has all of it.
bool writeHemisphereLerpLUT(const HemisphereLerpLUT& table, container::ZelHemisphereLUTNode& node);

/// The table with its rows and records: those that `tables` has under that name, or else new ones. New ones
/// are stored there for the next load, unless the name is taken or the file can't be written; a failure to do
/// so only leaves a warning. `tables` and the listener may be null. Throws what buildHemisphereLerpLUT
/// throws.
HemisphereLUTPointer loadHemisphereLerpLUT(HemisphereLerpLUT table,
                                           nodes::HemisphereLUTCollectionNode* tables,
                                           const std::string& name, base::ProgressListener* listener);

} // namespace zel::decode
