/*
 * Closes an HDF5 identifier with the call that fits its type, asked at run time, and turns
 * negative statuses into exceptions.
 */
#include "container/hdf5_handle.h"

#include <stdexcept>

#include "container/hdf5_forks.h"

namespace zel::container {

void Hdf5Handle::close() noexcept
{
    // The handle is emptied first, so closing again, as the destructor does, finds nothing left.
    const hid_t id = std::exchange(id_, H5I_INVALID_HID);
    // Zero, the value of H5P_DEFAULT, counts as empty here as in `operator bool`.
    if (id <= 0)
        return;
    const AwaitedByForks awaited; // owners may outlast the run
    switch (H5Iget_type(id)) {
    case H5I_FILE:
        H5Fclose(id);
        break;
    case H5I_GROUP:
        H5Gclose(id);
        break;
    case H5I_DATATYPE:
        H5Tclose(id);
        break;
    case H5I_DATASPACE:
        H5Sclose(id);
        break;
    case H5I_DATASET:
        H5Dclose(id);
        break;
    case H5I_ATTR:
        H5Aclose(id);
        break;
    case H5I_GENPROP_LST:
        H5Pclose(id);
        break;
    default: // closed already with its file, or by the host's H5close
        break;
    }
}

void requireHdf5(herr_t status)
{
    if (status < 0)
        throw std::runtime_error("HDF5 call failed");
}

} // namespace zel::container
