#include "container/hdf5_handle.h"

#include <stdexcept>

namespace zel::container {

void Hdf5Handle::close() noexcept
{
    const hid_t id = std::exchange(id_, H5I_INVALID_HID);
    if (id <= 0)
        return;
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

// HDF5 has one handler a thread, and only the outermost of these objects changes it.
static thread_local int numQuietScopes = 0;

// A host that still uses the first version of HDF5's error interface can only be asked through that version.
QuietHdf5::QuietHdf5()
{
    if (numQuietScopes++ > 0)
        return;
    H5Eauto_is_v2(H5E_DEFAULT, &isVersion2_);
    if (isVersion2_) {
        H5Eget_auto2(H5E_DEFAULT, &handler2_, &data_);
        H5Eset_auto2(H5E_DEFAULT, nullptr, nullptr);
    } else {
        H5Eget_auto1(&handler1_, &data_);
        H5Eset_auto1(nullptr, nullptr);
    }
}

QuietHdf5::~QuietHdf5()
{
    if (--numQuietScopes > 0)
        return;
    if (isVersion2_)
        H5Eset_auto2(H5E_DEFAULT, handler2_, data_);
    else
        H5Eset_auto1(handler1_, data_);
}

void requireHdf5(herr_t status)
{
    if (status < 0)
        throw std::runtime_error("HDF5 call failed");
}

} // namespace zel::container
