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

/// Gives the host its own error handler back when the last one of the thread ends, if QuietHdf5 has switched
/// it off meanwhile. An exported function keeps one for all its runs of HDF5 calls: switching back and forth
/// would take as long as a small run itself.
class KeptErrorHandler
{
public:
    KeptErrorHandler();
    ~KeptErrorHandler();
    KeptErrorHandler(const KeptErrorHandler&) = delete;
    KeptErrorHandler& operator=(const KeptErrorHandler&) = delete;
};

/// For a callback of the host between two runs; the next run switches the handler off again.
void returnErrorHandler();

/// HDF5 locks the whole process in every call, and threads that fight over that lock take up to ten times as
/// long as one after the other. So they take turns with whole runs of calls.
///
/// That only saves time: HDF5's own lock still guards it. So nobody has to wait for a turn that doesn't end,
/// since whoever has it may be waiting for this very thread: in a callback of the host, or for HDF5's lock,
/// when the host calls the library from within a call of HDF5.
class Hdf5Turn
{
public:
    Hdf5Turn();
    ~Hdf5Turn();
    Hdf5Turn(const Hdf5Turn&) = delete;
    Hdf5Turn& operator=(const Hdf5Turn&) = delete;

private:
    bool isOwn_; ///< and not that of a run around this one
};

/// HDF5 is quiet while one of these lives: it prints no errors, and the library's other threads leave it
/// alone. Each run of HDF5 calls belongs into one; one inside another costs next to nothing.
class QuietHdf5
{
public:
    QuietHdf5();

private:
    Hdf5Turn turn_;
    KeptErrorHandler handler_;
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
