/*
 * Reads, writes and copies the attributes of HDF5 objects. The readers go through openAttribute(),
 * which admits a single element, and the writers through writeNewAttribute(), which makes exactly
 * that. Failures come back as false or an empty optional, except in copyAttributes(), which takes
 * any number of elements and throws.
 */
#include "container/attribute_values.h"

#include <algorithm>
#include <vector>

#include "container/hdf5_turns.h"
#include "container/stored_text.h"
#include "container/text_heap.h"

namespace zel::container {
namespace {

/// The attribute of that name, unless it holds any number of elements but one: reading those would write past
/// the end of a variable.
Hdf5Handle openAttribute(hid_t object, const std::string& name)
{
    Hdf5Handle attribute(H5Aopen(object, name.c_str(), H5P_DEFAULT));
    const Hdf5Handle space(H5Aget_space(attribute));
    // A failed open needs no check of its own: the calls after it fail as well, and the count
    // isn't 1.
    return H5Sget_simple_extent_npoints(space) == 1 ? std::move(attribute) : Hdf5Handle();
}

/// The library never writes such texts, but other programs do. HDF5 removes what fills them up.
bool readFixedText(hid_t attribute, hid_t type, std::string& text)
{
    // The extra byte leaves room for a final zero when a text fills its type: 8 stored bytes are
    // read into 9. The text is then cut at the first zero.
    text.assign(H5Tget_size(type) + 1, '\0');
    if (H5Aread(attribute, textType(text.size(), H5Tget_cset(type) == H5T_CSET_UTF8), text.data()) < 0)
        return false;
    text.resize(text.find('\0'));
    return true;
}

bool writeNewAttribute(hid_t object, const std::string& name, hid_t type, const void* value)
{
    const Hdf5Handle space(H5Screate(H5S_SCALAR));
    const Hdf5Handle attribute(H5Acreate2(object, name.c_str(), type, space, H5P_DEFAULT, H5P_DEFAULT));
    return attribute && H5Awrite(attribute, type, value) >= 0;
}

} // namespace

bool hasAttribute(hid_t object, const std::string& name)
{
    const QuietHdf5 quiet;
    // H5Aexists answers a negative number on failure, which counts as absent here.
    return !name.empty() && H5Aexists(object, name.c_str()) > 0;
}

void removeAttribute(hid_t object, const std::string& name)
{
    const QuietHdf5 quiet;
    if (hasAttribute(object, name))
        H5Adelete(object, name.c_str());
}

bool readStringAttribute(hid_t object, const std::string& name, base::EncodedString& text,
                         const FileSettings& settings)
{
    const QuietHdf5 quiet;
    const Hdf5Handle attribute = openAttribute(object, name);
    const Hdf5Handle type(H5Aget_type(attribute));
    if (H5Tget_class(type) != H5T_STRING ||
        !(H5Tis_variable_str(type) > 0 ? readText(attribute, type, settings, text.bytes)
                                       : readFixedText(attribute, type, text.bytes)))
        return false;
    // The encoding is judged by the bytes as well as the type, so they must be read first. On
    // failure `text.bytes` may already be overwritten.
    text.isUtf8 = isStoredUtf8(type, text.bytes);
    return true;
}

bool writeStringAttribute(hid_t object, const std::string& name, const base::EncodedString& text)
{
    const QuietHdf5 quiet;
    const char* bytes = text.bytes.c_str();
    // An element of a variable-length string type is a pointer to the characters, so HDF5 gets the
    // address of that pointer.
    return writeNewAttribute(object, name, textType(H5T_VARIABLE, text.isUtf8), &bytes);
}

std::optional<int32_t> readInt32Attribute(hid_t object, const std::string& name)
{
    const QuietHdf5 quiet;
    const Hdf5Handle attribute = openAttribute(object, name);
    int32_t value = 0;
    // HDF5 converts other numeric types to int32_t while reading; a text can't be converted and
    // gives nullopt.
    return H5Aread(attribute, H5T_NATIVE_INT32, &value) >= 0 ? std::optional(value) : std::nullopt;
}

bool writeInt32Attribute(hid_t object, const std::string& name, int32_t value)
{
    const QuietHdf5 quiet;
    // H5Acreate2 fails when the name is taken, so the old attribute has to go first.
    removeAttribute(object, name);
    return writeNewAttribute(object, name, H5T_NATIVE_INT32, &value);
}

void copyAttributes(hid_t source, hid_t target, const FileSettings& settings)
{
    forEachAttribute(source, [&](hid_t attribute, hid_t storedType) {
        const Hdf5Handle type(H5Tcopy(storedType)), space(H5Aget_space(attribute));
        const hssize_t count = H5Sget_simple_extent_npoints(space);
        // Variable-length texts must pass this check before H5Aread follows their references.
        requireHdf5(H5Tis_variable_str(type) == 0 || areTextsSound(attribute, count, settings) ? 0 : -1);
        // The first call only asks for the length, which leaves out the final zero; the second has
        // room for it.
        std::string name(H5Aget_name(attribute, 0, nullptr), '\0');
        H5Aget_name(attribute, name.size() + 1, name.data());
        // Room for one element at least, so that the buffer isn't empty when the attribute is.
        std::vector<char> values(H5Tget_size(type) * std::max<hssize_t>(count, 1));
        requireHdf5(H5Aread(attribute, type, values.data()));
        const Hdf5Handle copy(H5Acreate2(target, name.c_str(), type, space,
                                         Hdf5Handle(H5Aget_create_plist(attribute)), H5P_DEFAULT));
        const herr_t status = copy ? H5Awrite(copy, type, values.data()) : -1;
        // Frees the texts that H5Aread allocated. The status is checked only afterwards, because
        // throwing earlier would leak them.
        H5Dvlen_reclaim(type, space, H5P_DEFAULT, values.data());
        requireHdf5(status);
    });
}

} // namespace zel::container
