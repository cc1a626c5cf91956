#pragma once

#include <cstdint>
#include <exception>
#include <stdexcept>
#include <utility>

#include "base/logging.h"
#include "container/hdf5_turns.h"

namespace zel::interface {

/// Logs a failure that reached the interface: "zel::decoding::v1_9::" + function + "(): " + message. Never
/// throws.
void logFailure(base::ChannelLogger logger, const char* function, const char* message) noexcept;

/// A count or size as exported functions answer it. One that int doesn't hold is an error.
int checkedCount(uint64_t count);

/// Throws std::runtime_error with the message unless the condition holds.
inline void require(bool condition, const char* message)
{
    if (!condition)
        throw std::runtime_error(message);
}

/// Runs the body of an exported function. No exception reaches the host: it becomes an error record under the
/// function's qualified name, and the function answers `neutral`.
template <class Result, class Body>
Result guarded(base::ChannelLogger logger, const char* function, Result neutral, Body&& body) noexcept
{
    try {
        return std::forward<Body>(body)();
    } catch (const std::exception& failure) {
        logFailure(logger, function, failure.what());
    } catch (...) {
        logFailure(logger, function, "Unknown internal error");
    }
    return neutral;
}

/// The same for functions that may read files.
template <class Result, class Body>
Result guarded(const char* function, Result neutral, Body&& body) noexcept
{
    const container::KeptErrorHandler handler;
    return guarded(base::zelLogger, function, neutral, std::forward<Body>(body));
}

} // namespace zel::interface
