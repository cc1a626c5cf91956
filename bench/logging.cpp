/*
 * Times a log statement that is disabled and one that reaches a callback, beside the bare load of
 * the severity threshold. The callback is installed for its own benchmark only and removed after
 * the loop.
 */
#include <benchmark/benchmark.h>

#include "base/logging.h"

namespace zel::base {
namespace {

// The bound: the same loop with the load that decides, and nothing to decide.
void bareLoad(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(lowestLoggedSeverity.load(std::memory_order_relaxed));
}
BENCHMARK(bareLoad);

void disabledStatement(benchmark::State& state)
{
    int value = 0;
    for (auto _ : state) {
        ZEL_LOG(engineLogger, Error, "The text " << ++value << " is never put together");
        // Memory counts as changed here, so the compiler can't decide the statement once for the
        // whole loop.
        benchmark::ClobberMemory();
    }
}
BENCHMARK(disabledStatement);

void deliveredStatement(benchmark::State& state)
{
    installLogCallback([](int32_t, int32_t, const wchar_t* text) { benchmark::DoNotOptimize(text); },
                       LogSeverityWords::Info);
    int value = 0;
    for (auto _ : state)
        ZEL_LOG(engineLogger, Error, "The text " << ++value << " reaches the callback");
    removeLogCallback();
}
BENCHMARK(deliveredStatement);

} // namespace
} // namespace zel::base
