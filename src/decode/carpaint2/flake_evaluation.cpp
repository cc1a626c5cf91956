#include "decode/carpaint2/flake_evaluation.h"

#include <algorithm>
#include <numbers>

#include "base/texel_wrapping.h"

namespace zel::decode::carpaint2 {

namespace {

struct Position
{
    double u, v;
};

/// The tile that a coordinate falls into. Positions may be anything: what is too large to have a fraction
/// counts as 0.
int64_t tileAt(double coordinate)
{
    if (!(std::abs(coordinate) < 0x1p52))
        return 0;
    const auto tile = static_cast<int64_t>(coordinate);
    return tile - (coordinate < static_cast<double>(tile));
}

/// Hides that a single patch covers the surface: every other row of tiles is moved by half a tile, and the
/// tiles of the others are mirrored.
Position placeInTile(Position position)
{
    auto [u, v] = position;
    if (tileAt(-v) % 2 == 0)
        return {u + 0.5, v};
    return tileAt(std::abs(u)) % 3 == 0 ? Position{u, -v} : Position{-u, v};
}

/// Rows that share their patches show other parts of them. Shaders have to move them alike, so the numbers
/// follow from a formula that can be told.
constexpr auto kShifts = [] {
    std::array<Position, 45> shifts{};
    const auto fraction = [](int hundredThousandths) {
        return (hundredThousandths % 100000 + 100000) % 100000 / 100000.0;
    };
    for (int i = 0; i < 45; ++i)
        shifts[i] = {fraction(23370 + 28125 * i - 3045 * i * i), fraction(88230 + 29460 * i - 9750 * i * i)};
    return shifts;
}();

/// The bins between which an angle lies. Beyond the last one they begin anew.
struct BinPair
{
    uint64_t first;
    float fraction; ///< the share of the next bin
};

BinPair binsAround(float theta, uint64_t numBins)
{
    const double position =
        theta * (2.0 / std::numbers::pi) * static_cast<double>(static_cast<int64_t>(numBins));
    const auto bin = static_cast<int64_t>(position);
    const uint64_t wrapped = static_cast<uint64_t>(bin) < numBins ? bin : bin % numBins;
    return {wrapped, static_cast<float>(position - static_cast<double>(bin))};
}

} // namespace

FlakeTexels findFlakeTexels(const CarPaintFlakeData& flakes, const InnerDirections& directions, float u,
                            float v)
{
    FlakeTexels found;
    const base::Texture<base::half>& patches = flakes.patches;
    const Position position = placeInTile({u, v});

    // Theta I is divided like theta F. Where fewer of its bins are stored, several share their patches.
    const BinPair columns = binsAround(directions.thetaF, flakes.numThetaF);
    const BinPair rows = binsAround(directions.thetaI, flakes.numThetaF);
    const auto texelAt = [&](const Position& place) {
        return base::texelAt(base::wrapTextureCoordinate(place.v), patches.height()) * patches.width() +
               base::texelAt(base::wrapTextureCoordinate(place.u), patches.width());
    };
    const bool areShared = flakes.numThetaI < flakes.numThetaF;
    uint64_t texel = areShared ? 0 : texelAt(position);
    for (const uint64_t i : {rows.first, rows.first + 1}) {
        const uint64_t row = areShared ? flakes.numThetaI * i / flakes.numThetaF : i;
        if (row >= flakes.numRows())
            continue;
        if (areShared) {
            const Position& shift = kShifts[i % kShifts.size()];
            texel = texelAt({position.u + shift.u, position.v + shift.v});
        }
        const float rowShare = i == rows.first ? 1.0f - rows.fraction : rows.fraction;

        const uint32_t* table = flakes.table.data() + flakes.rowStarts[row];
        const uint64_t numPatches = flakes.rowStarts[row + 1] - flakes.rowStarts[row];
        for (const uint64_t column : {columns.first, columns.first + 1}) {
            if (column >= numPatches)
                continue;
            const float share = column == columns.first ? 1.0f - columns.fraction : columns.fraction;
            found.shares[found.count++] = {patches.pixel(0, 0, table[column]) + texel * patches.channels(),
                                           share * rowShare * directions.transmitted};
        }
    }
    return found;
}

} // namespace zel::decode::carpaint2
