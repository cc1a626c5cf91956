#pragma once

#include <string>

#include "container/file_settings.h"

namespace zel::container {

// Texts of variable length don't lie in their attribute or dataset, but in heaps that these refer to.
// HDF5 1.10 believes every size it finds there: one wrong byte in a file writes past its buffers, or never
// ends.

/// The type that reads such texts as their references. FileSettings holds it.
Hdf5Handle makeTextReference();

/// Whether the `count` texts of an attribute or a dataset can be read. Ask before every such read.
bool areTextsSound(hid_t object, uint64_t count, const FileSettings& settings);

/// The text of an attribute that has one, of that type; false when it can't be read.
bool readText(hid_t attribute, hid_t type, const FileSettings& settings, std::string& text);

} // namespace zel::container
