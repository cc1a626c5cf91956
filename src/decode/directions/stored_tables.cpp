/*
 * Gets a table from its node in a file, or builds it when the node is absent or its contents don't
 * pass the checks. A newly built table is written back only if there was no node. In the file,
 * records and rows are flat lists with three numbers to an entry, and they are checked against the
 * samples before use, because lookups index with them directly. Each successful path ends in the
 * shared tables, so equal ones are held once.
 */
#include "decode/directions/stored_tables.h"

#include <algorithm>
#include <stdexcept>

#include "base/logging.h"
#include "container/zel_file.h"
#include "nodes/resource_nodes.h"

namespace zel::decode {
namespace {

using container::ZelHemisphereLUTNode;

/// The part of a stored run that lies on the grid and has records. Some writers count a run that reaches the
/// last column as if it began in the first.
LerpRow clipRow(int64_t first, int64_t count, int64_t offset, int64_t resolution, int64_t numRecords)
{
    // `first - offset` is the column that record 0 would have, so neither end can leave the record
    // list. With 8 columns and 40 records, a run of first 2, count 8, offset 10 becomes first 2,
    // count 6, offset 10. The 64-bit arguments keep sums of stored numbers from overflowing.
    const int64_t begin = std::max({int64_t{0}, first, first - offset});
    const int64_t end = std::min({resolution, first + count, first - offset + numRecords});
    if (begin >= end)
        return {};
    return {static_cast<int32_t>(begin), static_cast<int32_t>(end - begin),
            static_cast<int32_t>(offset + begin - first)};
}

template <class T>
bool writeList(ZelHemisphereLUTNode& node, const char* name, const std::vector<T>& values)
{
    // An empty list is left out of the file and counts as written.
    return values.empty() || node.writeDataset(name, values.data(), {{values.size()}});
}

bool writeParameter(ZelHemisphereLUTNode& node, const char* name, int32_t value)
{
    return node.writeDataset(name, &value) && node.writeDatasetFlags(name);
}

void storeTable(const HemisphereLerpLUT& table, nodes::HemisphereLUTCollectionNode& tables,
                const std::string& name)
{
    if (tables.file()->isReadOnly())
        return;
    try {
        auto* node = dynamic_cast<ZelHemisphereLUTNode*>(
            tables.createChild(name, ZelHemisphereLUTNode::staticTypeKey(), false));
        // Without a node of this type there is nothing to write to, and nothing may be removed
        // either.
        if (!node || writeHemisphereLerpLUT(table, *node))
            return;
    } catch (const std::exception& failure) {
        ZEL_LOG(base::engineLogger, Warning, failure.what());
    }
    // Reached after a failed write or an exception. A partly written node would otherwise be found
    // by the next load.
    tables.removeChild(name);
    ZEL_LOG(base::engineLogger, Warning,
            "The table \"" << name << "\" can't be stored and has to be built again by the next load");
}

} // namespace

// The samples must be set beforehand, as indices are checked against their number. Nothing in the
// table is assigned until all checks have passed.
bool readHemisphereLerpLUT(const ZelHemisphereLUTNode& node, HemisphereLerpLUT& table)
{
    const auto indices = nodes::readIntList(node, "Indices");
    const auto weights = nodes::readFloatList(node, "Weights");
    const auto lines = nodes::readIntList(node, "Lines");
    // Numbers after the last whole triple are ignored: 7 indices make 2 records.
    const size_t numRecords = indices.size() / 3;
    const size_t resolution = lines.size() / 3;
    // Index 0 is accepted even without samples.
    const auto exists = [count = std::max<size_t>(table.samples.size(), 1)](int32_t index) {
        return index >= 0 && static_cast<size_t>(index) < count;
    };
    // The disk covers more than three quarters of the grid.
    if (numRecords == 0 || resolution == 0 || weights.size() != indices.size() ||
        resolution * resolution > 2 * numRecords || !std::ranges::all_of(indices, exists) ||
        !std::ranges::all_of(weights, [](float weight) { return std::isfinite(weight); }))
        return false;

    table.records.resize(numRecords);
    for (size_t i = 0; i < numRecords; ++i)
        table.records[i] = {{indices[3 * i], indices[3 * i + 1], indices[3 * i + 2]},
                            {weights[3 * i], weights[3 * i + 1], weights[3 * i + 2]}};
    table.rows.resize(resolution);
    for (size_t i = 0; i < resolution; ++i)
        table.rows[i] = clipRow(lines[3 * i], lines[3 * i + 1], lines[3 * i + 2], resolution, numRecords);
    table.resolution = static_cast<int32_t>(resolution);

    int32_t interpolationToZero = 0;
    node.readIntDataset("InterpolationToZero", &interpolationToZero, 1);
    // 0 and negative numbers mean false.
    table.interpolationToZero = interpolationToZero > 0;
    table.interpolationType = 0;
    node.readIntDataset("InterpolationType", &table.interpolationType, 1);
    return true;
}

bool writeHemisphereLerpLUT(const HemisphereLerpLUT& table, ZelHemisphereLUTNode& node)
{
    std::vector<int32_t> indices, lines;
    std::vector<float> weights, samples;
    for (const LerpRecord& record : table.records) {
        indices.insert(indices.end(), record.indices.begin(), record.indices.end());
        weights.insert(weights.end(), record.weights.begin(), record.weights.end());
    }
    for (const auto& [first, count, offset] : table.rows)
        lines.insert(lines.end(), {first, count, offset});
    for (const auto& [u, v] : table.samples)
        samples.insert(samples.end(), {u, v});
    // Stops at the first failure; storeTable then removes the node.
    return writeParameter(node, "InterpolationToZero", table.interpolationToZero) &&
           writeParameter(node, "InterpolationType", table.interpolationType) &&
           writeList(node, "Indices", indices) && writeList(node, "Weights", weights) &&
           writeList(node, "Lines", lines) && writeList(node, "Samples", samples);
}

HemisphereLUTPointer loadHemisphereLerpLUT(HemisphereLerpLUT table,
                                           nodes::HemisphereLUTCollectionNode* tables,
                                           const std::string& name, base::ProgressListener* listener)
{
    const auto* stored = tables ? tables->getChild<ZelHemisphereLUTNode>(name) : nullptr;
    if (!stored) {
        // Without `tables` the result is the same, but isn't stored.
        HemisphereLUTPointer built = buildSharedHemisphereLerpLUT(std::move(table), listener);
        if (tables)
            storeTable(*built, *tables, name);
        return built;
    }
    if (!readHemisphereLerpLUT(*stored, table)) {
        // Files whose table is empty have always been loaded, whatever their directions.
        try {
            // Passes a copy, since the table is still needed if this throws. The failed read has
            // left it as the caller gave it, and that is what gets shared below.
            return buildSharedHemisphereLerpLUT(table, listener);
        } catch (const std::exception& failure) {
            ZEL_LOG(base::engineLogger, Warning,
                    "Only the first direction of \"" << name << "\" is shown: " << failure.what());
        }
    }
    return shareHemisphereLerpLUT(std::move(table));
}

} // namespace zel::decode
