#include "container/hdf5_turns.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <mutex>
#include <thread>
#include <utility>

#include <hdf5.h>

namespace zel::container {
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
        const AwaitedByForks awaited;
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

constinit std::mutex turn;
constinit std::atomic<bool> isEndless = false;  ///< somebody has given up to wait for the current turn
constinit std::atomic<bool> isPromised = false; ///< the next turn, to somebody who waits
constinit std::atomic<uint64_t> numTurns = 0;   ///< of all threads
constinit thread_local bool hasTurn = false;

/// How many of the last turns a thread had. It counts anew after 20,000 of all threads.
class Share
{
public:
    bool isSmall() const { return isOld() || numOwn_ < 100; }
    void add()
    {
        if (isOld())
            start_ = numTurns, numOwn_ = 0;
        ++numOwn_;
    }

private:
    bool isOld() const { return numTurns - start_ > 20'000; }

    uint64_t start_ = 0; ///< when it began to count
    int numOwn_ = 0;
};
constinit thread_local Share share;

/// Whether the thread got a turn that it didn't have.
///
/// Most turns take microseconds, which is less than it takes to wake another thread. So those that wait look
/// again after ever longer pauses, while one thread has many turns in a row. But whoever needs just a few
/// gets the next one.
bool takeTurn()
{
    using namespace std::chrono_literals;
    if (hasTurn)
        return false;
    std::chrono::microseconds pause = 25us, waited = 0us;
    bool isNext = false;
    while ((isPromised && !isNext) || !(hasTurn = turn.try_lock())) {
        if (waited > 100ms)
            isEndless = true;
        if (isEndless)
            break;
        isNext = isNext || (share.isSmall() && !isPromised.exchange(true));
        pause = isNext ? 25us : std::min<std::chrono::microseconds>(2 * pause, 10ms);
        std::this_thread::sleep_for(pause);
        waited += pause;
    }
    if (isNext)
        isPromised = false;
    if (hasTurn)
        share.add();
    return hasTurn;
}

void endTurn()
{
    if (!std::exchange(hasTurn, false))
        return; // a paused run may have got no new turn
    isEndless = false;
    numTurns = numTurns + 1;
    turn.unlock();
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
    endTurn();
    wasAwaited_ = letForks();
}

PauseFromHdf5::~PauseFromHdf5()
{
    if (wasAwaited_)
        holdForks();
    if (hadTurn_)
        takeTurn();
}

} // namespace zel::container
