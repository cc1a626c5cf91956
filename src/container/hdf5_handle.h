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

/// HDF5 is quiet while one of these lives: it prints no errors, and the library's other threads leave it
/// alone. Each run of HDF5 calls belongs into one; one inside another costs next to nothing. Afterwards the
/// host has its own error handler back.
///
/// HDF5 locks the whole process in every call, and threads that fight over that lock take up to ten times as
/// long as one after the other. So they wait for whole runs here. That only saves time, since HDF5's lock
/// still guards it. Nobody waits longer than 20 ms: a run that takes so long may itself wait for this
/// thread, in a callback of the host.
class QuietHdf5
{
public:
    QuietHdf5();
    ~QuietHdf5();
    QuietHdf5(const QuietHdf5&) = delete;
    QuietHdf5& operator=(const QuietHdf5&) = delete;

private:
    bool hasTurn_;
    unsigned isVersion2_ = 1;
    H5E_auto2_t handler2_ = nullptr;
    H5E_auto1_t handler1_ = nullptr;
    void* data_ = nullptr;
};

/// Lets the other threads go on while this one, in the middle of a run, does what takes long without HDF5, or
/// calls the host.
class PauseFromHdf5
{
public:
    PauseFromHdf5();
    ~PauseFromHdf5();
    PauseFromHdf5(const PauseFromHdf5&) = delete;
    PauseFromHdf5& operator=(const PauseFromHdf5&) = delete;

private:
    bool hadTurn_;
};

/// Throws std::runtime_error "HDF5 call failed" for a negative status.
void requireHdf5(herr_t status);

} // namespace zel::container
