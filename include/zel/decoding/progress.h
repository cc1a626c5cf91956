#pragma once

namespace zel::decoding::v1_9 {

/// Hears how much of a call's work is done, from 0 to 1, and gets back the pointer that the host passed with
/// it. Work that runs on several threads reports from each of them, perhaps at once and not always in order.
/// Nothing is reported after the call has returned.
using ProgressCallback = void (*)(float fProgress, void* pUserData);

} // namespace zel::decoding::v1_9
