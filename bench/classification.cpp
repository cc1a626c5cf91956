// Classifying 1,000 representations beside a bare walk over their trees, which opens the same groups. Asking
// a hundred times is to cost little more than asking once.

#include <string>

#include <benchmark/benchmark.h>

#include "container/node_walk.h"
#include "container/zel_file.h"
#include "items/compatibility_profiles.h"
#include "support/stored_representations.h"

namespace {

using zel::container::ZelRepresentationNode;

constexpr int kNumMaterials = 1'000;

// Writes a file of materials and times a visitor on each representation in it. SetUp() runs before
// each run of a benchmark, outside the timing, and leaves the path that run() opens.
class Materials : public benchmark::Fixture
{
public:
    void SetUp(benchmark::State&) override
    {
        const zel::test::ZelFileBuilder builder;
        const auto materials = builder.group("@Materials", "Collection<Material>");
        for (int i = 0; i < kNumMaterials; ++i) {
            const auto representations = materials.group(std::to_string(i), "Material")
                                             .group("@Representations", "Enumeration<Representation>");
            // Each representation is a clear coat with an SVBRDF as its input, so a visitor has
            // nested groups to go through and not just one level.
            const auto svbrdf =
                addSvbrdf(addClearCoat(representations, "0", "SVBRDF", false), "@Input", zel::test::kGgx);
            addParameter(svbrdf.group("@Operands/0"), "Color", "diffuse");
            addParameter(svbrdf.group("@Operands/1"), "Lobes", "lobes");
        }
        path_ = builder.save(folder_ / "materials.zel").string();
    }

protected:
    /// Times `visit` for each representation of a file that nobody has looked into yet.
    template <class Visit>
    void run(benchmark::State& state, const Visit& visit)
    {
        for (auto _ : state) {
            state.PauseTiming();
            {
                // Opened on demand, so that the groups below a representation are still untouched
                // when the visitor arrives. A new file in each round keeps results of earlier
                // rounds from being reused.
                zel::container::ZelFile file(path_, true, true);
                std::vector<ZelRepresentationNode*> representations;
                // Finding the representations is done while the timer stands still. The paths have
                // to lead to representation nodes, since a failed cast would leave a null pointer
                // that is dereferenced below.
                for (int i = 0; i < kNumMaterials; ++i)
                    representations.push_back(
                        dynamic_cast<ZelRepresentationNode*>(file.root()->resolveRelativePath(
                            "org.zelmd.Materials/" + std::to_string(i) + "/org.zelmd.Representations/0")));
                state.ResumeTiming();
                for (ZelRepresentationNode* representation : representations)
                    visit(*representation);
                // Stopped inside the block, so that closing the file at its end isn't timed.
                state.PauseTiming();
            }
            // The benchmark loop stops the timer itself after the last round and expects it to be
            // running then.
            state.ResumeTiming();
        }
        // Counts representations and not rounds, so the rate tells how many are visited in a
        // second.
        state.SetItemsProcessed(state.iterations() * kNumMaterials);
    }

    zel::test::TemporaryFolder folder_;
    std::string path_;
};

BENCHMARK_DEFINE_F(Materials, bareWalk)(benchmark::State& state)
{
    // Counting gives the walk a result that the compiler can't drop, at next to no cost of its
    // own.
    run(state, [](ZelRepresentationNode& representation) {
        size_t numNodes = 0;
        zel::container::walkNodes(representation, [&](auto&) { return ++numNodes; });
        benchmark::DoNotOptimize(numNodes);
    });
}
BENCHMARK_REGISTER_F(Materials, bareWalk)->Unit(benchmark::kMillisecond);

BENCHMARK_DEFINE_F(Materials, classification)(benchmark::State& state)
{
    run(state, [&](ZelRepresentationNode& representation) {
        // An empty profile would mean that the classification gave up early, and its time would
        // say nothing.
        if (zel::items::getRepresentationNodeInfo(representation).profile.empty())
            state.SkipWithError("a representation has no profile");
    });
}
BENCHMARK_REGISTER_F(Materials, classification)->Unit(benchmark::kMillisecond);

BENCHMARK_DEFINE_F(Materials, askingAHundredTimes)(benchmark::State& state)
{
    run(state, [&](ZelRepresentationNode& representation) {
        // The file is new in each round, so the first call starts from nothing. The other 99 show
        // whether its result is kept.
        for (int i = 0; i < 100; ++i)
            benchmark::DoNotOptimize(zel::items::getRepresentationNodeInfo(representation));
    });
}
BENCHMARK_REGISTER_F(Materials, askingAHundredTimes)->Unit(benchmark::kMillisecond);

} // namespace
