#pragma once

#include <cstdint>

#include <zel/decoding/api.h>

namespace zel::decoding::v1_9 {

enum LogLevel : int32_t { LOGLEVEL_INFO, LOGLEVEL_WARNING, LOGLEVEL_ERROR };

/// Receives the library's messages, on the thread that caused them and one at a time. `level` is a LogLevel.
/// `channel` tells who speaks: 0 the interface, files and colours, 1 the decoders, 2 the engine below them.
/// `text` is valid during the call only. The function may call the library, but must not throw. If it takes a
/// lock, no thread may call the library while it holds that lock: the two could wait for each other for ever.
using LogCallback = void (*)(int32_t level, int32_t channel, const wchar_t* text);

/// Sends messages from `iLogLevel` on to `pCallback`, and to no callback installed before. Without a callback
/// the library is silent. False, with logging disabled, if `pCallback` is null.
ZEL_API bool zelEnableLogging(LogCallback pCallback, int32_t iLogLevel);

/// A message that another thread is just delivering may still arrive.
ZEL_API void zelDisableLogging();

} // namespace zel::decoding::v1_9
