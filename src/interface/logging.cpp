/*
 * Installs or removes the host's log callback; a null callback, or one that throws during
 * installation, leaves logging switched off.
 */
#include "base/logging.h"

#include <zel/decoding/logging.h>

namespace zel::decoding::v1_9 {

bool zelEnableLogging(LogCallback pCallback, int32_t iLogLevel)
{
    using Severity = base::LogSeverityWords;
    // Indexed by iLogLevel, so the order must follow the LOGLEVEL constants.
    constexpr Severity::Value kLowest[] = {Severity::Info, Severity::Warning, Severity::Error};
    const bool isKnown = iLogLevel >= LOGLEVEL_INFO && iLogLevel <= LOGLEVEL_ERROR;
    try {
        if (pCallback) {
            base::installLogCallback(pCallback, kLowest[isKnown ? iLogLevel : LOGLEVEL_INFO]);
            // Logged after the installation, so that the new callback receives the warning.
            if (!isKnown)
                ZEL_LOG(base::zelLogger, Warning,
                        "zel::decoding::v1_9::zelEnableLogging(): "
                        "Invalid value for iLogLevel; using LOGLEVEL_INFO instead");
            return true;
        }
    } catch (...) {
        // The callback threw: it is not to be called again.
    }
    zelDisableLogging();
    return false;
}

void zelDisableLogging()
{
    base::removeLogCallback();
}

} // namespace zel::decoding::v1_9
