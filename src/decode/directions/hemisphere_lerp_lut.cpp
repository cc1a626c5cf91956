/*
 * Precomputes, for each grid cell whose centre is inside the unit disk, which three samples to
 * blend and with what weights. The rows are laid out first, because each one's offset into the
 * packed record list is the sum of the counts before it. Then each triangle of the samples writes
 * the cells it covers, and cells that are still unset are interpolated from outside the hull. The
 * work is done on a copy that replaces the caller's table at the end.
 */
#include "decode/directions/hemisphere_lerp_lut.h"

#include <algorithm>
#include <limits>

namespace zel::decode {
namespace {

constexpr double kInfinity = std::numeric_limits<double>::infinity();
constexpr int32_t kUnset = -1; ///< the first index of a record that no triangle has filled

/// The cells whose centres are above the horizon.
LerpRow makeRow(int64_t row, int64_t resolution, size_t offset)
{
    // Coordinates are doubled so that centres are whole numbers and the test is exact. With a
    // resolution of 4, row 0 has y = -3: column 0 has x = -3 and 18 >= 16 is out, column 1 has x =
    // -1 and 10 < 16 is in, so the run is first 1, count 2.
    const auto isAbove = [resolution, y = 2 * row + 1 - resolution](int64_t column) {
        const int64_t x = 2 * column + 1 - resolution;
        return x * x + y * y < resolution * resolution;
    };
    int32_t first = 0;
    while (!isAbove(first))
        ++first;
    return {first, static_cast<int32_t>(resolution) - 2 * first, static_cast<int32_t>(offset)};
}

PlanePoint centerOf(int32_t row, int32_t column, int32_t resolution)
{
    return {(column + 0.5) / resolution, (row + 0.5) / resolution};
}

/// Fills the cells whose centres lie in the triangle.
void fillTriangle(HemisphereLerpLUT& table, const DirectionTriangle& triangle)
{
    // Counted in cells, with their centres at whole numbers. An edge is always crossed from its lower end, so
    // that its two triangles agree to the last bit and leave no cell between them.
    std::array<PlanePoint, 3> corners;
    std::ranges::transform(triangle.corners, corners.begin(), [&](const PlanePoint& corner) -> PlanePoint {
        return {corner[0] * table.resolution - 0.5, corner[1] * table.resolution - 0.5};
    });
    std::ranges::sort(corners, {}, [](const PlanePoint& corner) { return corner[1]; });
    const auto& [low, middle, high] = corners;

    const double end = std::min(std::floor(high[1]) + 1.0, 1.0 * table.resolution);
    for (double row = std::max(std::ceil(low[1]), 0.0); row < end; ++row) {
        // If no edge crosses the row, these clip to the run's end and its start, and the column
        // loop is empty.
        double left = kInfinity, right = -kInfinity;
        const auto cross = [&](const PlanePoint& from, const PlanePoint& to) {
            // Level edges are left out, which also avoids a division by zero. Their ends are
            // reached by the other edges.
            if (from[1] <= row && row <= to[1] && from[1] < to[1]) {
                const double column = from[0] + (row - from[1]) / (to[1] - from[1]) * (to[0] - from[0]);
                left = std::min(left, column);
                right = std::max(right, column);
            }
        };
        cross(low, middle);
        cross(middle, high);
        cross(low, high);

        const auto rowIndex = static_cast<int32_t>(row);
        const LerpRow& run = table.rows[rowIndex];
        // Clamped before the cast, since infinity doesn't fit an integer.
        const auto clip = [&run](double column) {
            return static_cast<int32_t>(std::clamp<double>(column, run.first, run.first + run.count));
        };
        // From 2.3 to 5.0 this fills columns 3, 4 and 5, if the run has them.
        for (int32_t column = clip(std::ceil(left)); column < clip(std::floor(right) + 1.0); ++column)
            table.records[run.offset + column - run.first] =
                triangle.interpolate(centerOf(rowIndex, column, table.resolution));
    }
}

} // namespace

void buildHemisphereLerpLUT(HemisphereLerpLUT& table, base::ProgressListener* listener)
{
    const auto report = [listener](double fraction) {
        if (listener)
            listener->progress(fraction);
    };
    table.rows.clear();
    table.records.clear();
    if (table.samples.size() <= 2)
        return;
    const DirectionInterpolator directions(table.samples, table.interpolationToZero);
    constexpr double kTriangulated = 0.05;
    report(kTriangulated);

    // After a throw the caller's table has no rows or records, instead of half-filled ones.
    HemisphereLerpLUT built = table;
    size_t numRecords = 0;
    for (int32_t row = 0; row < built.resolution; ++row)
        numRecords += built.rows.emplace_back(makeRow(row, built.resolution, numRecords)).count;
    built.records.assign(numRecords, {{kUnset}});
    for (const DirectionTriangle& triangle : directions.triangles())
        fillTriangle(built, triangle);

    for (int32_t row = 0; row < built.resolution; ++row) {
        const auto& [first, count, offset] = built.rows[row];
        for (int32_t i = 0; i < count; ++i)
            if (LerpRecord& record = built.records[offset + i]; record.indices[0] == kUnset)
                record = directions.interpolateOutsideHull(centerOf(row, first + i, built.resolution));
        if (row % 50 == 0)
            report(std::lerp(kTriangulated, 1.0, (row + 1.0) / built.resolution));
    }
    table = std::move(built);
    report(1.0);
}

} // namespace zel::decode
