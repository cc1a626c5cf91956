/*
 * Reads the factor matrices of a BTF from its chunks and hands them to a callback, one channel
 * after the other. Both loaders take the least row and texel counts from a MatFac whose direction
 * counts are already set, look for the chunk table, and then go through readFactors, which
 * compares the stored extents with those counts before it allocates anything. A running total of
 * values, shared by the calls of one load, is held against what the file can contain. A refusal
 * midway comes after the callback has already received the earlier channels.
 */
#include "decode/btf/factor_loading.h"

#include <array>
#include <stdexcept>

#include "base/logging.h"
#include "nodes/chunk_table.h"

namespace zel::decode {
namespace {

using container::ZelPcaCompressedDataNode;
using nodes::ZelChunkedDataNode;
using nodes::ZelChunkLookupOperatorNode;

// The smallest matrices that will do; larger ones are accepted.
struct Counts
{
    uint64_t rows, texels;
};

/// Null when the values can't be read whole.
std::unique_ptr<float[]> readMatrix(const ZelPcaCompressedDataNode& data, const char* name, uint64_t numRows,
                                    uint64_t numComponents)
{
    const uint64_t count = numRows * numComponents;
    // Left uninitialised, since the values are either read whole or dropped.
    auto values = std::make_unique_for_overwrite<float[]>(count);
    return data.readFloatDataset(name, values.get(), count) ? std::move(values) : nullptr;
}

/// Nothing for factors that hold less than these counts. Small files may claim gigabytes that nobody wrote,
/// and name them for every view: `numValues` are those of all factors so far.
std::optional<ChannelFactors> readFactors(const ZelChunkLookupOperatorNode& chunks, int32_t channel,
                                          size_t chunk, const Counts& least, uint64_t& numValues)
{
    // A chunk of another class becomes null here and is refused like one without matrices.
    const auto* data = dynamic_cast<const ZelPcaCompressedDataNode*>(
        nodes::getChunkResource(chunks, channel, static_cast<int32_t>(chunk)));
    std::array<uint64_t, 2> u{}, sxv{};
    // The second extent counts the components and has to agree, because factorDot steps through
    // both matrices with the same numComponents.
    if (!data || !data->getDatasetExtents("MatrixU", u) || !data->getDatasetExtents("MatrixSxV", sxv) ||
        u[1] != sxv[1] || u[0] < least.rows || sxv[0] < least.texels)
        return std::nullopt;
    // Has to come before readMatrix, which allocates by these extents. A U of 100 x 8 and an SxV
    // of 1000 x 8 add 8800.
    numValues += u[0] * u[1] + sxv[0] * sxv[1];
    if (numValues > data->getMostValuesInFile())
        throw std::runtime_error("The factors of the BTF are more data than the file can hold");
    ChannelFactors factors{.numRows = u[0],
                           .numTexels = sxv[0],
                           .numComponents = u[1],
                           .u = readMatrix(*data, "MatrixU", u[0], u[1]),
                           .sxv = readMatrix(*data, "MatrixSxV", sxv[0], sxv[1])};
    // Either matrix may have failed to read; half a product is of no use.
    return factors.u && factors.sxv ? std::optional(std::move(factors)) : std::nullopt;
}

/// Null unless all channels are there, and somebody needs them.
const ZelChunkLookupOperatorNode* findChannels(const ZelChunkedDataNode& representation, const Counts& least)
{
    const auto* chunks = nodes::findChunks(representation);
    return chunks && least.texels != 0 && nodes::getNumChannels(*chunks) == kNumBtfChannels ? chunks
                                                                                            : nullptr;
}

} // namespace

bool loadDfmfMatrices(const container::ZelDfmfNode& representation, const MatFac& btf, uint64_t numTexels,
                      const FactorUser& use)
{
    // One row for each pair, as rows are counted by view * lights + light: 81 views and 81 lights
    // need 6561.
    const Counts least{btf.numViews * btf.numLights, numTexels};
    const auto* chunks = findChannels(representation, least);
    if (!chunks)
        return refuse(base::engineLogger, "ZelDfmfNode corrupt");
    uint64_t numValues = 0;
    for (int32_t channel = 0; channel < kNumBtfChannels; ++channel) {
        // Of several chunks the last one counts.
        auto factors =
            readFactors(*chunks, channel, nodes::getNumChunks(*chunks, channel) - 1, least, numValues);
        if (!factors)
            return refuse(base::engineLogger, "ZelDfmfNode corrupt: factors are missing or too small");
        use(channel, std::move(*factors));
    }
    return true;
}

bool loadDpvfMatrices(const container::ZelDpvfNode& representation, const MatFac& btf, uint64_t numTexels,
                      const FactorUser& use)
{
    // Each view has matrices of its own, so a row stands for a light alone.
    const Counts least{btf.numLights, numTexels};
    const auto* chunks = findChannels(representation, least);
    if (!chunks)
        return refuse(base::engineLogger, "ZelDpvfNode corrupt");
    // The chunk's number serves as the view's below, so the counts have to be equal. All channels
    // are checked before the callback gets anything.
    for (int32_t channel = 0; channel < kNumBtfChannels; ++channel)
        if (nodes::getNumChunks(*chunks, channel) != btf.numViews)
            return refuse(base::engineLogger,
                          "ZelDpvfNode corrupt: it has factors for other views than it names");
    uint64_t numValues = 0;
    for (size_t view = 0; view < btf.numViews; ++view)
        for (int32_t channel = 0; channel < kNumBtfChannels; ++channel) {
            auto factors = readFactors(*chunks, channel, view, least, numValues);
            if (!factors)
                return refuse(base::engineLogger, "ZelDpvfNode corrupt: factors are missing or too small");
            // Indices arrive in ascending order; channel 1 of view 2 is number 7.
            use(view * kNumBtfChannels + channel, std::move(*factors));
        }
    return true;
}

} // namespace zel::decode
