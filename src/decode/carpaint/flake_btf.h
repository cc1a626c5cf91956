#pragma once

#include <vector>

#include "base/half_conversion.h"
#include "base/image.h"
#include "container/node_classes.h"
#include "decode/directions/shared_tables.h"

namespace zel::decode::carpaint {

using brdf::Vector3;

/// The sparkle of the metal flakes: a surface of tiles for each pair of a view and a light direction. Each
/// tile shows one of the patches.
struct FlakeBtf
{
    std::vector<Vector3> views, lights;
    std::vector<float> viewPolarAngles; ///< of the views, from the normal outwards
    HemisphereLUTPointer lightLut;      ///< null until the whole paint is loaded

    /// The patches, one a slice. Empty when the paint has no flakes.
    base::Texture<base::half> patches;
    uint64_t synthTilesX = 0, synthTilesY = 0;
    /// The patches of the tiles, row by row, with what the file has between them.
    std::vector<int32_t> synthMap;
    /// Where these begin, for each view all its lights. Nothing is seen of flakes at kNoTiles.
    std::vector<size_t> synthEntries;
    static constexpr size_t kNoTiles = SIZE_MAX;

    float spatialScale = 1.0f; ///< how often the surface repeats over the decoder's extent
    float roughScale = 1.0f;   ///< divides the angle of the half vector below the coat

    // The surface, in texels.
    uint64_t synthWidth() const { return synthTilesX * patches.width(); }
    uint64_t synthHeight() const { return synthTilesY * patches.height(); }
};

/// Without views, lights, tiles or texels there are no flakes. Throws std::runtime_error for tiles without a
/// patch.
FlakeBtf loadFlakeBtf(const container::ZelCarpaintFlakesNode& node);

/// The mean angle between the lights around the normal, in radians.
float computeLightSpacing(const FlakeBtf& flakes);

} // namespace zel::decode::carpaint
