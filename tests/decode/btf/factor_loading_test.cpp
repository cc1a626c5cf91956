/*
 * Loads the factor matrices of two kinds of BTF and compares them with what was written. makeBtf
 * describes a BTF in memory, load writes it to a file, opens that and runs the loader for its type
 * key, and the tests look at the Loaded that comes back. Wrong shapes must give false and one log
 * record, while matrices that claim more data than the file holds must throw.
 */
#include "decode/btf/factor_loading.h"

#include <algorithm>
#include <array>
#include <functional>
#include <stdexcept>

#include <gtest/gtest.h>

#include "support/btf.h"
#include "support/captured_log.h"
#include "support/opened_file.h"

namespace zel::decode {
namespace {

using test::TestBtf;
using test::TestFactors;

constexpr char kNode[] = "@Materials/Fabric/@Representations/0";

/// Five views, six lights, and three by two texels.
TestBtf makeBtf(std::string_view typeKey)
{
    const bool isPerView = typeKey == "Dpvf";
    TestBtf btf{.typeKey = typeKey,
                .views = test::makeRing(4, 1.0f),
                .lights = test::makeRing(5, 1.0f),
                .width = 3,
                .height = 2};
    // Dpvf has 5 views times 3 channels, so 15 pairs, with a row of U for each of the 6 lights.
    // Dfmf has 3 pairs, one per channel, with 5 * 6 = 30 rows. SxV has a row for each of the 6
    // texels either way.
    for (int i = 0; i < (isPerView ? 15 : 3); ++i) {
        // The first channel gets more components than the others, so a loader that takes one count
        // for all is noticed.
        const int numComponents = i % 3 == 0 ? 8 : 4;
        btf.factors.push_back({test::makeMatrix(isPerView ? 6 : 30, numComponents, 100.0f * i),
                               test::makeMatrix(6, numComponents, 1.0f + i)});
    }
    return btf;
}

struct Loaded
{
    bool succeeds;
    std::vector<std::string> records;
    std::vector<ChannelFactors> factors;
};

Loaded load(const TestBtf& btf, uint64_t numTexels = 6,
            const std::function<void(const test::MaterialBuilder&)>& change = {})
{
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    addBtf(material, btf);
    // Runs after addBtf and before the file is opened, so it can replace what was written.
    if (change)
        change(material);
    test::OpenedFile file(builder);
    test::CapturedLog log;
    MatFac shared;
    // These counts must be set before loading. They come from the described BTF, so a test that
    // changes its directions also changes what the matrices have to fit.
    shared.numViews = btf.views.thetas.size();
    shared.numLights = btf.lights.thetas.size();
    Loaded loaded;
    // Indices must come as 0, 1, 2 and so on, since each factor is appended. The matrices are
    // moved out and must stay usable after load returns and the file is gone.
    const auto keep = [&](size_t index, ChannelFactors&& factors) {
        EXPECT_EQ(index, loaded.factors.size());
        loaded.factors.push_back(std::move(factors));
    };
    loaded.succeeds =
        btf.typeKey == "Dfmf"
            ? loadDfmfMatrices(file.get<container::ZelDfmfNode>(kNode), shared, numTexels, keep)
            : loadDpvfMatrices(file.get<container::ZelDpvfNode>(kNode), shared, numTexels, keep);
    loaded.records = log.take();
    return loaded;
}

TEST(FactorLoading, FactorsComeByViewAndChannel)
{
    for (const char* typeKey : {"Dfmf", "Dpvf"}) {
        const TestBtf btf = makeBtf(typeKey);
        const Loaded loaded = load(btf);
        EXPECT_TRUE(loaded.succeeds) << typeKey;
        ASSERT_EQ(loaded.factors.size(), btf.factors.size()) << typeKey;
        for (size_t i = 0; i < btf.factors.size(); ++i) {
            // u and sxv carry no length of their own, so the spans below take theirs from the
            // counts.
            const auto& [numRows, numTexels, numComponents, u, sxv] = loaded.factors[i];
            const TestFactors& stored = btf.factors[i];
            EXPECT_EQ(numRows, stored.u.numRows) << typeKey << i;
            EXPECT_EQ(numTexels, stored.sxv.numRows) << typeKey << i;
            ASSERT_EQ(numComponents, stored.u.numColumns()) << typeKey << i;
            EXPECT_TRUE(std::ranges::equal(stored.u.values, std::span(u.get(), numRows * numComponents)));
            EXPECT_TRUE(
                std::ranges::equal(stored.sxv.values, std::span(sxv.get(), numTexels * numComponents)));
        }
    }
}

TEST(FactorLoading, RefusesWhatCannotBeIndexed)
{
    // Five views and seven lights need 35 rows of U where Dfmf has 30. Twelve Dpvf pairs cover 12
    // / 3 = 4 of the 5 views, and a ring of 3 names 4 views for pairs that cover 5.
    const struct
    {
        const char* name;
        std::string_view typeKey;
        std::function<void(TestBtf&)> damage;
        const char* record;
        uint64_t numTexels = 6;
    } cases[] = {
        {"two channels", "Dfmf", [](TestBtf& btf) { btf.factors.pop_back(); }, "error: ZelDfmfNode corrupt"},
        {"no texels", "Dfmf", [](TestBtf&) {}, "error: ZelDfmfNode corrupt", 0},
        {"a texel too few", "Dfmf", [](TestBtf&) {},
         "error: ZelDfmfNode corrupt: factors are missing or too small", 7},
        {"a light more than rows", "Dfmf", [](TestBtf& btf) { btf.lights = test::makeRing(6, 1.0f); },
         "error: ZelDfmfNode corrupt: factors are missing or too small"},
        {"unequal components", "Dfmf", [](TestBtf& btf) { btf.factors[1].sxv = test::makeMatrix(6, 5, 0); },
         "error: ZelDfmfNode corrupt: factors are missing or too small"},
        {"a view without factors", "Dpvf", [](TestBtf& btf) { btf.factors.resize(12); },
         "error: ZelDpvfNode corrupt: it has factors for other views than it names"},
        {"factors without a view", "Dpvf", [](TestBtf& btf) { btf.views = test::makeRing(3, 1.0f); },
         "error: ZelDpvfNode corrupt: it has factors for other views than it names"},
        {"a light more than rows", "Dpvf", [](TestBtf& btf) { btf.lights = test::makeRing(6, 1.0f); },
         "error: ZelDpvfNode corrupt: factors are missing or too small"},
    };
    for (const auto& [name, typeKey, damage, record, numTexels] : cases) {
        TestBtf btf = makeBtf(typeKey);
        damage(btf);
        const Loaded loaded = load(btf, numTexels);
        EXPECT_FALSE(loaded.succeeds) << typeKey << ": " << name;
        EXPECT_EQ(loaded.records, std::vector<std::string>{record}) << typeKey << ": " << name;
    }
}

TEST(FactorLoading, FactorsBeyondTheFileAreRefused)
{
    const auto claimMuch = [](const test::MaterialBuilder& material) {
        const test::GroupBuilder factors = material.group().group("@Resources/Factors2");
        const std::array<hsize_t, 2> extents{1 << 24, 4}; // 64 MB that nobody writes, as floats 256 MB
        const hid_t space = H5Screate_simple(2, extents.data(), nullptr);
        for (const char* name : {"MatrixU", "MatrixSxV"}) {
            // HDF5 refuses to create a dataset under a name in use, so the old link goes first. As
            // nothing is written to the new one, the file stays small.
            H5Ldelete(factors.id(), name, H5P_DEFAULT);
            H5Dclose(H5Dcreate2(factors.id(), name, H5T_NATIVE_UINT8, space, H5P_DEFAULT, H5P_DEFAULT,
                                H5P_DEFAULT));
        }
        H5Sclose(space);
    };
    for (const char* typeKey : {"Dfmf", "Dpvf"})
        EXPECT_THROW(load(makeBtf(typeKey), 6, claimMuch), std::runtime_error) << typeKey;
}

} // namespace
} // namespace zel::decode
