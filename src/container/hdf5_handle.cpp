#include "container/hdf5_handle.h"

#include <atomic>
#include <chrono>
#include <mutex>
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

namespace {

// Hosts close files from their static destructors, too.
static_assert(std::is_trivially_destructible_v<std::timed_mutex>);
constinit std::timed_mutex turn;
thread_local bool hasTurn = false;

/// Whether the thread got a turn that it didn't have.
bool takeTurn()
{
    using namespace std::chrono;
    static constinit std::atomic<bool> isLong = false; // the turn of another thread, as one has found out
    if (hasTurn)
        return false;
    // The thread sanitizer of GCC 12 doesn't see who waits by the steady clock.
    hasTurn = turn.try_lock() || (!isLong && turn.try_lock_until(system_clock::now() + milliseconds(20)));
    isLong = !hasTurn;
    return hasTurn;
}

void endTurn()
{
    if (std::exchange(hasTurn, false))
        turn.unlock();
}

// HDF5 has one handler a thread, and only the outermost of these objects changes it.
thread_local int numQuietScopes = 0;

} // namespace

// A host that still uses the first version of HDF5's error interface can only be asked through that version.
QuietHdf5::QuietHdf5() : hasTurn_(takeTurn())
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
    if (--numQuietScopes == 0) {
        if (isVersion2_)
            H5Eset_auto2(H5E_DEFAULT, handler2_, data_);
        else
            H5Eset_auto1(handler1_, data_);
    }
    if (hasTurn_)
        endTurn();
}

PauseFromHdf5::PauseFromHdf5() : hadTurn_(hasTurn)
{
    if (hadTurn_)
        endTurn();
}

PauseFromHdf5::~PauseFromHdf5()
{
    if (hadTurn_)
        takeTurn();
}

void requireHdf5(herr_t status)
{
    if (status < 0)
        throw std::runtime_error("HDF5 call failed");
}

} // namespace zel::container
