#pragma once

#include <utility>

#include <hdf5.h>

namespace zel::container {

/// Owns one HDF5 identifier of any type and closes it. It converts to the plain identifier that HDF5's calls
/// take, and is false when the call that should have opened it failed.
class Hdf5Handle
{
public:
    Hdf5Handle() = default;
    explicit Hdf5Handle(hid_t id) : id_(id) {}
    Hdf5Handle(Hdf5Handle&& other) noexcept : id_(std::exchange(other.id_, H5I_INVALID_HID)) {}
    Hdf5Handle& operator=(Hdf5Handle&& other) noexcept
    {
        std::swap(id_, other.id_);
        other.close();
        return *this;
    }
    ~Hdf5Handle() { close(); }

    void close() noexcept;
    operator hid_t() const { return id_; }
    explicit operator bool() const { return id_ > 0; }

private:
    hid_t id_ = H5I_INVALID_HID;
};

/// Throws std::runtime_error "HDF5 call failed" for a negative status.
void requireHdf5(herr_t status);

} // namespace zel::container
