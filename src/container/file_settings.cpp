/*
 * Builds the property lists that steer how HDF5 creates and reads the objects of one file; the
 * deflate level is read back from its list, not stored beside it.
 */
#include "container/file_settings.h"

#include "container/hdf5_turns.h"
#include "container/text_heap.h"

namespace zel::container {
namespace {

// HDF5 calls this before it follows an external link, and the negative result makes the traversal
// fail.
herr_t refuseExternalLink(const char*, const char*, const char*, const char*, unsigned*, hid_t, void*)
{
    return -1;
}

Hdf5Handle makeDatasetCreation(bool readOnly)
{
    Hdf5Handle list(H5Pcreate(H5P_DATASET_CREATE));
    H5Pset_fill_time(list, H5D_FILL_TIME_NEVER);
    if (!readOnly && H5Zfilter_avail(H5Z_FILTER_DEFLATE) > 0) {
        // Filters run in the order they were added, so shuffle must come first to give deflate
        // similar bytes side by side.
        H5Pset_shuffle(list);
        H5Pset_deflate(list, 1);
    }
    return list;
}

} // namespace

FileSettings::FileSettings(bool readOnly, const std::filesystem::path& path)
    : readOnly(readOnly), path(path.empty() ? path : std::filesystem::absolute(path)),
      datasetCreation(makeDatasetCreation(readOnly)), groupCreation(H5Pcreate(H5P_GROUP_CREATE)),
      linkAccess(H5Pcreate(H5P_LINK_ACCESS)), textReference(makeTextReference()),
      textTransfer(H5Pcreate(H5P_DATASET_XFER))
{
    H5Pset_buffer(textTransfer, 16 * 1024, nullptr, nullptr);
    // HDF5 refuses the index without the tracking.
    H5Pset_link_creation_order(groupCreation, H5P_CRT_ORDER_TRACKED | H5P_CRT_ORDER_INDEXED);
    H5Pset_elink_cb(linkAccess, refuseExternalLink, nullptr);
}

unsigned FileSettings::deflateLevel() const
{
    unsigned flags = 0, level = 0;
    size_t numValues = 1;
    const QuietHdf5 quiet; // HDF5 reports a list without the filter as an error
    const herr_t status = H5Pget_filter_by_id2(datasetCreation, H5Z_FILTER_DEFLATE, &flags, &numValues,
                                               &level, 0, nullptr, nullptr);
    // Read-only settings give 0 too, since their list never gets the filter.
    return status < 0 ? 0 : level;
}

} // namespace zel::container
