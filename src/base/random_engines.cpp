#include "base/random_engines.h"

#include <algorithm>
#include <array>
#include <functional>

#include "base/immortal.h"

namespace zel::base {

namespace {

struct SeededEngine
{
    SeededEngine() { seedRandomEngineFromDevice(engine); }
    std::mt19937 engine;
};

} // namespace

void seedRandomEngineFromDevice(std::mt19937& engine)
{
    std::random_device device;
    std::array<uint32_t, std::mt19937::state_size> words;
    std::generate(words.begin(), words.end(), std::ref(device));
    std::seed_seq seed(words.begin(), words.end());
    engine.seed(seed);
}

std::mt19937& sampleSourceEngine()
{
    static Immortal<SeededEngine> seeded;
    return seeded->engine;
}

std::mt19937& apertureEngine()
{
    static Immortal<SeededEngine> seeded;
    return seeded->engine;
}

} // namespace zel::base
