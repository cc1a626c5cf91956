#pragma once

#include <cstdint>

namespace zel::test {

/// What every disk claims to have free in a program that uses this, unless it is negative.
extern int64_t claimedRoom;
/// How often disks tell the truth before they claim that.
extern int numTrueAnswers;

} // namespace zel::test
