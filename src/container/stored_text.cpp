/*
 * Makes HDF5 string types for a size and character set, and tells whether a stored text really is
 * the UTF-8 that its type claims.
 */
#include "container/stored_text.h"

#include <stdexcept>

namespace zel::container {

Hdf5Handle textType(size_t size, bool isUtf8)
{
    Hdf5Handle type(H5Tcopy(H5T_C_S1));
    H5Tset_size(type, size);
    H5Tset_cset(type, isUtf8 ? H5T_CSET_UTF8 : H5T_CSET_ASCII);
    return type;
}

bool isStoredUtf8(hid_t type, std::string_view bytes)
{
    try {
        // The converted text is dropped: only whether the conversion throws matters.
        return H5Tget_cset(type) == H5T_CSET_UTF8 && (base::utf8ToWide(bytes), true);
    } catch (const std::range_error&) {
        return false;
    }
}

} // namespace zel::container
