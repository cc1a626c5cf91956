#pragma once

#include <vector>

#include "base/progress_listener.h"
#include "decode/directions/direction_interpolator.h"

namespace zel::decode {

/// The cells of a row that have records.
struct LerpRow
{
    int32_t first = 0, count = 0; ///< columns
    int32_t offset = 0;           ///< of the first cell's record
    bool operator==(const LerpRow&) const = default;
};

/// For any direction, the three measured ones around it and their weights, without a search: a grid over the
/// unit square of disk points, with a record for each cell whose centre is above the horizon.
struct HemisphereLerpLUT
{
    std::vector<LerpRow> rows = {};       ///< one for each row of the grid
    std::vector<LerpRecord> records = {}; ///< none while there are too few directions to lie between
    int32_t interpolationType = 0;        ///< for other readers of the file
    int32_t resolution = 512;             ///< rows, and columns
    bool interpolationToZero = true; ///< whether weights outside the measured directions fade to the horizon
    std::vector<DiskPoint> samples = {}; ///< the measured directions

    bool operator==(const HemisphereLerpLUT&) const = default;
};

/// Makes the table's rows and records for its samples. Up to two of them leave it without. Throws what
/// DirectionInterpolator throws. The listener may be null.
void buildHemisphereLerpLUT(HemisphereLerpLUT& table, base::ProgressListener* listener);

/// Directions below the horizon have no weights. Without records, every direction is the first one.
inline const LerpRecord& lookupDiskGridCell(const HemisphereLerpLUT& table, DiskPoint point)
{
    static constexpr LerpRecord kNone{}, kFirst{{}, {1.0f}};
    if (table.records.empty())
        return kFirst;
    const auto size = static_cast<float>(table.resolution);
    const float row = size * point.v;
    const float column = size * point.u;
    // Hosts pass any direction, and not every float fits an integer. Casts cut towards zero.
    if (!(row > -1.0f && row < size && column > -1.0f && column < size))
        return kNone;
    const LerpRow& run = table.rows[static_cast<int32_t>(row)];
    const int32_t cell = static_cast<int32_t>(column) - run.first;
    return cell >= 0 && cell < run.count ? table.records[run.offset + cell] : kNone;
}

} // namespace zel::decode
