#include "base/half_conversion.h"

#include <cstring>

#if defined(__x86_64__)
#include <cpuid.h>
#include <immintrin.h>
#endif

namespace zel::base {

namespace {

// Source and destination may share memory as values of different types: the copies into a local value keep
// the compiler from moving a read behind a write.

void widenOneByOne(const half* source, float* destination, uint64_t count)
{
    for (uint64_t i = 0; i < count; ++i) {
        half value;
        std::memcpy(static_cast<void*>(&value), source + i, sizeof value);
        destination[i] = value;
    }
}

void narrowOneByOne(const float* source, half* destination, uint64_t count)
{
    for (uint64_t i = 0; i < count; ++i) {
        float value;
        std::memcpy(&value, source + i, sizeof value);
        destination[i] = half(value);
    }
}

#if defined(__x86_64__)

// The instructions turn signalling NaN into quiet ones. Blocks that hold NaN are converted one by one, so
// that a file reads the same on every machine.

[[gnu::target("avx,f16c")]] bool holdsNan(__m256 values)
{
    return _mm256_movemask_ps(_mm256_cmp_ps(values, values, _CMP_UNORD_Q)) != 0;
}

[[gnu::target("avx,f16c")]] void widenByEight(const half* source, float* destination, uint64_t count)
{
    uint64_t i = 0;
    for (; i + 8 <= count; i += 8) {
        const __m256 values = _mm256_cvtph_ps(_mm_loadu_si128(reinterpret_cast<const __m128i*>(source + i)));
        if (holdsNan(values))
            widenOneByOne(source + i, destination + i, 8);
        else
            _mm256_storeu_ps(destination + i, values);
    }
    widenOneByOne(source + i, destination + i, count - i);
}

[[gnu::target("avx,f16c")]] void narrowByEight(const float* source, half* destination, uint64_t count)
{
    uint64_t i = 0;
    for (; i + 8 <= count; i += 8) {
        const __m256 values = _mm256_loadu_ps(source + i);
        if (holdsNan(values))
            narrowOneByOne(source + i, destination + i, 8);
        else
            _mm_storeu_si128(reinterpret_cast<__m128i*>(destination + i),
                             _mm256_cvtps_ph(values, _MM_FROUND_TO_NEAREST_INT | _MM_FROUND_NO_EXC));
    }
    narrowOneByOne(source + i, destination + i, count - i);
}

/// Some compilers can't ask for F16C by its name.
bool hasInstructions()
{
    static const bool areThere = [] {
        unsigned int a = 0, b = 0, c = 0, d = 0;
        return __builtin_cpu_supports("avx") && __get_cpuid(1, &a, &b, &c, &d) && (c & bit_F16C);
    }();
    return areThere;
}

#else

constexpr auto widenByEight = widenOneByOne;
constexpr auto narrowByEight = narrowOneByOne;

bool hasInstructions()
{
    return false;
}

#endif

} // namespace

void convertHalfToFloat(const half* source, float* destination, uint64_t count)
{
    (hasInstructions() ? widenByEight : widenOneByOne)(source, destination, count);
}

void convertFloatToHalf(const float* source, half* destination, uint64_t count)
{
    (hasInstructions() ? narrowByEight : narrowOneByOne)(source, destination, count);
}

} // namespace zel::base
