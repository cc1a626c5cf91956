#include "container/hdf5_handle.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <stdexcept>
#include <thread>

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

/// HDF5 has one handler a thread. A host that still uses the first version of HDF5's error interface can only
/// be asked through that version.
class ErrorHandler
{
public:
    void switchOff()
    {
        if (std::exchange(isOff_, true))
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
    void switchOn()
    {
        if (!std::exchange(isOff_, false))
            return;
        if (isVersion2_)
            H5Eset_auto2(H5E_DEFAULT, handler2_, data_);
        else
            H5Eset_auto1(handler1_, data_);
    }

private:
    bool isOff_ = false;
    unsigned isVersion2_ = 1;
    H5E_auto2_t handler2_ = nullptr;
    H5E_auto1_t handler1_ = nullptr;
    void* data_ = nullptr;
};

constinit thread_local ErrorHandler errorHandler;
constinit thread_local int numHandlerKeepers = 0;

constinit std::atomic<uint64_t> turns = 0; ///< begun and ended ones: odd while a thread has one
constinit std::atomic<uint64_t> endlessTurn = ~uint64_t{0}; ///< for whose end somebody has given up to wait
constinit thread_local bool hasTurn = false;
constinit thread_local uint64_t lastTurn = 0; ///< of this thread, as its end was counted

/// Whether the thread got a turn that it didn't have.
///
/// Most turns take microseconds, which is less than it takes to wake another thread and to bring it what HDF5
/// keeps in memory. So the thread that had the last turn goes on at once, and another one steps in when
/// nobody has had a turn for a moment, or when it has waited for long. It looks more and more rarely.
bool takeTurn()
{
    constexpr int kPatience = 150; // looks, or about 0.1 s
    if (hasTurn)
        return false;
    uint64_t seen = lastTurn;
    for (int numLooks = 0, numSame = 0; numSame <= kPatience; ++numLooks) {
        uint64_t current = turns;
        if (current == endlessTurn)
            return false;
        numSame = current == seen ? numSame + 1 : 0;
        const bool isFree = current % 2 == 0;
        if (isFree && (numSame > 0 || numLooks > kPatience) &&
            turns.compare_exchange_strong(current, current + 1))
            return hasTurn = true;
        seen = current;
        std::this_thread::sleep_for(std::chrono::microseconds(10 * std::min(numLooks, kPatience)));
    }
    endlessTurn = seen;
    return false;
}

void endTurn()
{
    if (std::exchange(hasTurn, false)) // a paused run may have got no new turn
        lastTurn = ++turns;
}

} // namespace

KeptErrorHandler::KeptErrorHandler()
{
    ++numHandlerKeepers;
}

KeptErrorHandler::~KeptErrorHandler()
{
    if (--numHandlerKeepers == 0)
        returnErrorHandler();
}

void returnErrorHandler()
{
    errorHandler.switchOn();
}

Hdf5Turn::Hdf5Turn() : isOwn_(takeTurn()) {}

Hdf5Turn::~Hdf5Turn()
{
    if (isOwn_)
        endTurn();
}

QuietHdf5::QuietHdf5()
{
    errorHandler.switchOff();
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
