#pragma once

#include "container/hdf5_forks.h"

namespace zel::container {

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
    AwaitedByForks awaited_;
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
    bool hadTurn_, wasAwaited_;
};

} // namespace zel::container
