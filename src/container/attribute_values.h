#pragma once

#include <optional>
#include <string>

#include "base/text.h"
#include "container/file_settings.h"

namespace zel::container {

// Attributes of any open object, a group or a dataset. Whatever has another shape than these functions write
// counts as unreadable.

bool hasAttribute(hid_t object, const std::string& name);
void removeAttribute(hid_t object, const std::string& name);

bool readStringAttribute(hid_t object, const std::string& name, base::EncodedString& text,
                         const FileSettings& settings);
/// Doesn't replace an attribute of that name; whether it could be created.
bool writeStringAttribute(hid_t object, const std::string& name, const base::EncodedString& text);

std::optional<int32_t> readInt32Attribute(hid_t object, const std::string& name);
/// Replaces an attribute of that name.
bool writeInt32Attribute(hid_t object, const std::string& name, int32_t value);

/// Calls `use` with each attribute of an object and its type, in the order of their creation.
template <class Use>
void forEachAttribute(hid_t object, Use use)
{
    // HDF5 crashes when it opens one of several by its number and can't read another. A look-up by name reads
    // them all, too, and fails.
    requireHdf5(H5Aexists(object, "no attribute"));
    const int count = H5Aget_num_attrs(object);
    requireHdf5(count);
    for (int i = 0; i < count; ++i) {
        const Hdf5Handle attribute(
            H5Aopen_by_idx(object, ".", H5_INDEX_CRT_ORDER, H5_ITER_INC, i, H5P_DEFAULT, H5P_DEFAULT));
        use(attribute, Hdf5Handle(H5Aget_type(attribute)));
    }
}
/// Gives an object without attributes those of another one, of any shape. Throws like requireHdf5 when one
/// can't be read or written.
void copyAttributes(hid_t source, hid_t target, const FileSettings& settings);

} // namespace zel::container
