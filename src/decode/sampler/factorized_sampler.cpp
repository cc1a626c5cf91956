/*
 * Boils a decoder's material down to a small table that a sampler can draw from, and moves such a
 * table to and from a node of the representation. The table is made by tabulating the decoder,
 * scaling the columns and splitting the result into two factors: G, whose columns sum to 1, and F.
 * Storing and reading meet in the dataset names alone, so a name changed on one side has to change
 * on the other.
 */
#include "decode/sampler/factorized_sampler.h"

#include <cmath>
#include <optional>

#include <Eigen/Core>

#include "base/logging.h"
#include "base/names.h"
#include "container/node_editing.h"
#include "container/zel_file.h"

namespace zel::decode {
namespace {

using container::ZelBaseNode;
using container::ZelFactorizedSamplerNode;

// The extents give rows and columns, in that order. A missing dataset or a failed read gives
// nothing.
std::optional<FloatMatrix> readMatrix(const ZelFactorizedSamplerNode& node, const char* name)
{
    std::array<uint64_t, 2> extents{};
    if (!node.getDatasetExtents(name, extents))
        return std::nullopt;
    FloatMatrix matrix{extents[0], extents[1], std::vector<float>(node.getDatasetNumElements(name))};
    return node.readFloatDataset(name, matrix.values.data(), matrix.values.size()) ? std::optional(matrix)
                                                                                   : std::nullopt;
}

template <class T>
bool writeUntagged(ZelFactorizedSamplerNode& node, const char* name, const T* values,
                   std::span<const uint64_t> extents = {})
{
    const bool isWritten = node.writeDataset(name, values, extents);
    node.clearDatasetDataType(name);
    return isWritten;
}

bool writeMatrix(ZelFactorizedSamplerNode& node, const char* name, const FloatMatrix& matrix)
{
    return writeUntagged(node, name, matrix.values.data(), std::array<uint64_t, 2>{matrix.rows, matrix.cols});
}

bool writeTable(ZelFactorizedSamplerNode& node, const FactorizedTable& table)
{
    // The chain ends at the first write that fails, which may leave a node with part of its
    // datasets. storeFactorizedTable then removes that node.
    return writeUntagged(node, "NumThetaO", &table.numThetaO) &&
           writeUntagged(node, "NumPhiO", &table.numPhiO) &&
           writeUntagged(node, "NumThetaH", &table.numThetaH) &&
           writeUntagged(node, "NumPhiH", &table.numPhiH) && writeUntagged(node, "K", &table.k) &&
           writeMatrix(node, "F", table.f) && writeMatrix(node, "G", table.g);
}

/// Grazing views see highlights thousands of times as bright as others do, which would get a poor fit beside
/// them. Densities need the shape of a column only.
void normalizeColumns(FloatMatrix& table)
{
    using Matrix = Eigen::Matrix<float, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;
    Eigen::Map<Matrix> values(table.values.data(), static_cast<Eigen::Index>(table.rows),
                              static_cast<Eigen::Index>(table.cols));
    // This has to come before the scaling, as a single NaN would spread through the length to its
    // whole column. A column (3, 4) has length 5 and becomes (0.6, 0.8). If a column of zeros
    // turns into NaN here, factorizeNonNegative counts that as 0 again.
    values = values.unaryExpr([](float value) { return std::isfinite(value) ? value : 0.0f; });
    values.colwise().normalize();
}

} // namespace

FactorizedTable makeFactorizedTable(const CPUDecoder& decoder, base::ProgressListener* listener)
{
    constexpr int kRank = 4;
    const CPUDecoder::TabulatedBrdfResolution resolution = decoder.getTabulatedBrdfResolution();
    // A fresh state for each call makes equal tables give equal factors.
    NmfRandomState state;
    FloatMatrix table = generateTabulatedBrdf(decoder);
    normalizeColumns(table);
    auto [g, f] = factorizeNonNegative(table, kRank, state, listener);
    return {.numThetaO = static_cast<int32_t>(resolution.thetaV),
            .numPhiO = static_cast<int32_t>(resolution.phiV),
            .numThetaH = static_cast<int32_t>(resolution.thetaH),
            .numPhiH = static_cast<int32_t>(resolution.phiH),
            .g = std::move(g),
            .f = std::move(f)};
}

std::optional<FactorizedTable> readFactorizedTable(const ZelFactorizedSamplerNode& node,
                                                   base::ProgressListener* listener)
{
    const auto report = [&](double fraction) {
        if (listener)
            listener->progress(fraction);
    };
    // The result of the read isn't looked at: a read that writes nothing leaves 0, and isUsable()
    // decides over the finished table.
    const auto readCount = [&](const char* name) {
        int32_t count = 0;
        node.readIntDataset(name, &count, 1);
        return count;
    };
    auto g = readMatrix(node, "G");
    report(1.0 / 3.0);
    auto f = readMatrix(node, "F");
    report(2.0 / 3.0);
    if (!g || !f)
        return std::nullopt;
    FactorizedTable table{.numThetaO = readCount("NumThetaO"),
                          .numPhiO = readCount("NumPhiO"),
                          .numThetaH = readCount("NumThetaH"),
                          .numPhiH = readCount("NumPhiH"),
                          .k = readCount("K"),
                          .g = std::move(*g),
                          .f = std::move(*f)};
    report(1.0);
    return table.isUsable() ? std::optional(std::move(table)) : std::nullopt;
}

void storeFactorizedTable(const FactorizedTable& table, container::ZelRepresentationNode& representation)
{
    if (representation.file()->isReadOnly())
        return;
    const std::string name = std::string(container::kVendorPrefix) + "Sampler";
    const auto warn = [] {
        ZEL_LOG(base::engineLogger, Warning, "FactorizedSampler could not be stored in file");
    };
    // A child has the name already, but no sampler node is found: it is left alone.
    if (representation.hasChild(name) && !nodes::findSamplerNode(representation))
        return warn();
    // The table is written under a name that is still free and takes its final name once it is
    // complete, so a write that fails halfway doesn't touch a sampler stored before.
    const std::string newName = base::makeUniqueChildName(
        "new", [&](const std::string& taken) { return representation.hasChild(taken); }, "_");
    try {
        auto* node = dynamic_cast<ZelFactorizedSamplerNode*>(
            representation.createChild(newName, ZelFactorizedSamplerNode::staticTypeKey(), false));
        if (node && writeTable(*node, table) && container::moveTo(node, &representation, name, true))
            return;
    } catch (const std::exception& failure) {
        ZEL_LOG(base::engineLogger, Warning, failure.what());
    }
    // Reached by a null node, a failed write or move, and an exception alike. The half-made node
    // goes, and the caller still has its table.
    representation.removeChild(newName);
    warn();
}

} // namespace zel::decode
