#include "container/open_dataset.h"

#include <algorithm>

#include "base/logging.h"
#include "container/attribute_values.h"

namespace zel::container {
namespace {

// A virtual dataset opens its sources as soon as it is asked for its extents.
bool readsOtherFiles(hid_t dataset)
{
    if (H5Dget_offset(dataset) != HADDR_UNDEF)
        return false; // the data lie in one piece in this file
    const Hdf5Handle creation(H5Dget_create_plist(dataset));
    return H5Pget_layout(creation) == H5D_VIRTUAL || H5Pget_external_count(creation) != 0;
}

} // namespace

Hdf5Handle openDataset(hid_t group, const std::string& name, const FileSettings* settings)
{
    const QuietHdf5 quiet;
    if (!settings || name.empty() || H5Lexists(group, name.c_str(), settings->linkAccess) <= 0)
        return {};
    Hdf5Handle object(H5Oopen(group, name.c_str(), settings->linkAccess));
    if (!object)
        findObject(group, name,
                   settings->linkAccess); // tells a damaged object from a link that leads nowhere
    return H5Iget_type(object) == H5I_DATASET ? std::move(object) : Hdf5Handle();
}

DatasetDataType readDataType(hid_t dataset, const FileSettings& settings)
{
    base::EncodedString name;
    if (hasAttribute(dataset, "zel.datatype"))
        return readStringAttribute(dataset, "zel.datatype", name, settings) ? DatasetDataType(name.toWide())
                                                                            : DatasetDataType();
    return hasAttribute(dataset, "zel.boolean") ? DatasetDataType::Boolean : DatasetDataType();
}

OpenDataset::OpenDataset(hid_t group, const std::string& name, const FileSettings* settings)
    : settings_(settings), dataset_(openDataset(group, name, settings))
{
    const char* obstacle = dataset_ ? findObstacle() : nullptr;
    if (!obstacle)
        return;
    ZEL_LOG(base::zelLogger, Warning, "Dataset \"" << name << "\" is skipped: " << obstacle);
    dataset_.close();
    extents_.clear();
    numElements_ = 0;
}

const char* OpenDataset::findObstacle()
{
    if (readsOtherFiles(dataset_))
        return "its data lie in other files";
    space_ = Hdf5Handle(H5Dget_space(dataset_));
    type_ = Hdf5Handle(H5Dget_type(dataset_));
    const int rank = H5Sget_simple_extent_ndims(space_);
    if (rank < 0 || !type_)
        return "its shape or type can't be read";
    extents_.resize(rank);
    H5Sget_simple_extent_dims(space_, extents_.data(), nullptr);

    numElements_ = H5Sget_simple_extent_type(space_) != H5S_NULL;
    uint64_t numBytes = H5Tget_size(type_);
    bool overflows = false;
    for (const hsize_t extent : extents_) {
        overflows |= __builtin_mul_overflow(numElements_, extent, &numElements_);
        overflows |= __builtin_mul_overflow(numBytes, extent, &numBytes);
    }
    return overflows || !isPlausible(numBytes) ? "it claims more data than the file can hold" : nullptr;
}

// A few bytes can declare terabytes. Deflate packs 1,032 bytes into one at best, and for data that aren't
// packed HDF5 gives the claim itself as the stored size.
bool OpenDataset::isPlausible(uint64_t numBytes) const
{
    constexpr uint64_t kAlwaysAccepted = uint64_t{256} << 20, kBestCompression = 1100;
    return numBytes <= kAlwaysAccepted ||
           numBytes / kBestCompression <= std::min<uint64_t>(H5Dget_storage_size(dataset_), fileSize());
}

uint64_t OpenDataset::fileSize() const
{
    hsize_t size = 0;
    H5Fget_filesize(Hdf5Handle(H5Iget_file_id(dataset_)), &size);
    return size;
}

bool OpenDataset::holdsHalfBits() const
{
    return H5Tget_class(type_) == H5T_INTEGER && dataType() == DatasetDataType::Half;
}

} // namespace zel::container
