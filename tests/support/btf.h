#pragma once

#include <cmath>

#include "support/material_builder.h"

namespace zel::test {

struct TestMatrix
{
    hsize_t numRows;
    std::vector<float> values;

    hsize_t numColumns() const { return values.size() / numRows; }
};

/// Of numbers between 0 and 1 that have no pattern.
inline TestMatrix makeMatrix(hsize_t numRows, hsize_t numColumns, float seed)
{
    std::vector<float> values(numRows * numColumns);
    for (float& value : values) {
        seed += 1.0f;
        value = 0.5f + 0.5f * std::sin(seed * seed);
    }
    return {numRows, std::move(values)};
}

/// One channel of a factorized BTF: the components of its directions, and those of its texels.
struct TestFactors
{
    TestMatrix u, sxv;
};

struct TestDirections
{
    std::vector<float> thetas, phis; ///< in radians
};

/// Straight up, and a ring around it.
inline TestDirections makeRing(size_t numOnRing, float theta)
{
    TestDirections directions{{0.0f}, {0.0f}};
    for (size_t i = 0; i < numOnRing; ++i) {
        directions.thetas.push_back(theta);
        directions.phis.push_back(6.2831853f * static_cast<float>(i) / static_cast<float>(numOnRing));
    }
    return directions;
}

struct TestBtf
{
    std::string_view typeKey = "Dfmf"; ///< or "Dpvf", where each view has factors of its own
    TestDirections views, lights;
    int32_t width = 1, height = 1;
    std::vector<TestFactors> factors =
        {}; ///< Y, C1 and C2, for "Dpvf" those of the first view, then the next
    std::string_view variant = "";
    std::string_view origin = "TOP_LEFT";
    /// From the channels to XYZ colours, which they are by default; empty for a file without.
    std::vector<float> decorrelatingTransform = {1, 0, 0, 0, 1, 0, 0, 0, 1};
};

inline GroupBuilder addBtf(MaterialBuilder& material, const TestBtf& btf)
{
    const auto numbersOf = [](const TestDirections& directions) {
        std::vector<int32_t> numbers(directions.thetas.size());
        for (size_t i = 0; i < numbers.size(); ++i)
            numbers[i] = static_cast<int32_t>(i) + 1;
        return numbers;
    };
    const GroupBuilder representation = material.addRepresentation(btf.typeKey, "FactorizedBTF");
    representation
        .table("Views",
               {{"CameraID", numbersOf(btf.views)}, {"Theta", btf.views.thetas}, {"Phi", btf.views.phis}})
        .table("Lights",
               {{"LampID", numbersOf(btf.lights)}, {"Theta", btf.lights.thetas}, {"Phi", btf.lights.phis}});
    if (!btf.decorrelatingTransform.empty())
        representation.set("DecorrelatingTransform", btf.decorrelatingTransform);
    if (!btf.variant.empty())
        representation.set("Variant", btf.variant);

    std::vector<int32_t> channels, chunks;
    std::vector<std::string> locations;
    for (size_t i = 0; i < btf.factors.size(); ++i) {
        channels.push_back(static_cast<int32_t>(i % 3));
        chunks.push_back(static_cast<int32_t>(i / 3));
        locations.push_back("Factors" + std::to_string(i));
        const auto& [u, sxv] = btf.factors[i];
        material.group()
            .group("@Resources", "ResourceCollection")
            .group(locations.back(), "PcaCompressedData")
            .set("WidthPixel", btf.width)
            .set("HeightPixel", btf.height)
            .set("TextureOrigin", btf.origin)
            .set("MatrixU", u.values, {u.numRows, u.numColumns()})
            .set("MatrixSxV", sxv.values, {sxv.numRows, sxv.numColumns()});
    }
    representation.group("@Resources", "Collection<ResourceOperator>")
        .group("Chunks", "ChunkLookupOperator")
        .table("ChannelChunkPairs", {{"Channel", channels}, {"Chunk", chunks}})
        .list("ResourceLocations", locations);
    return representation;
}

} // namespace zel::test
