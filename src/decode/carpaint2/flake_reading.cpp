/*
 * Turns the flake parameters of a representation item and the planes of its resource into
 * CarPaintFlakeData: rows of patch numbers, and the patches themselves as layers of one half-float
 * texture. readFlakeBtfFromItem checks the type and the resource, then has readTable number the
 * planes in use. That list decides which planes readPatches copies and in what order, so the table
 * has to come first. Incomplete data ends in std::runtime_error.
 */
#include "decode/carpaint2/flake_reading.h"

#include <algorithm>
#include <stdexcept>

#include "base/logging.h"
#include "base/text.h"

namespace zel::decode::carpaint2 {

using items::Resource;
using items::ZelRepresentationItem;

namespace {

constexpr char kMissingPatch[] = "Missing patch data!";

// A missing count reads as 0. The limit keeps the product of two counts within 2^32, so the 64-bit
// arithmetic on rows and columns can't overflow.
uint64_t readAngleCount(const ZelRepresentationItem& item, const char* key)
{
    constexpr int32_t kMaxAngles = 65536;
    const int32_t count = getIntParameterOr(item, key, 0);
    if (count < 0 || count > kMaxAngles)
        throw std::runtime_error("Invalid number of flake angles");
    return count;
}

/// The stored table has a row for each theta I, which ends with the first negative entry. Entries are planes
/// of the resource; each plane that they name becomes a patch, however often they name it.
std::vector<uint32_t> readTable(const ZelRepresentationItem& item, size_t numPlanes,
                                CarPaintFlakeData& flakes)
{
    const uint64_t numColumns = readAngleCount(item, "MaxThetaF");
    const uint64_t numRows = readAngleCount(item, "MaxThetaI");
    const std::vector<int32_t> entries = getIntListParameterOr(item, "PatchesLookupTable");
    // A longer list is accepted, and what follows the last row is ignored.
    if (entries.size() < numRows * numColumns)
        throw std::runtime_error(kMissingPatch);

    constexpr uint32_t kUnused = UINT32_MAX;
    // Maps a plane to its patch number, so that a plane named again reuses its patch instead of
    // being copied twice.
    std::vector<uint32_t> patchOfPlane(numPlanes, kUnused);
    std::vector<uint32_t> planes;
    // With 3 columns, the entries 7 4 -1 and 4 -1 -1 make planes {7, 4} and append 0 1 and then 1
    // to the table. The row ends 2 and 3 are stored, and the evaluation takes a row's length from
    // the difference of neighbouring ones.
    for (uint64_t row = 0; row < numRows; ++row) {
        const auto begin = entries.begin() + row * numColumns;
        const auto end = std::find_if(begin, begin + numColumns, [](int32_t entry) { return entry < 0; });
        for (auto entry = begin; entry != end; ++entry) {
            // Negative entries have ended the row before, so the cast can't turn one into a huge
            // number.
            if (static_cast<size_t>(*entry) >= numPlanes)
                throw std::runtime_error(kMissingPatch);
            uint32_t& patch = patchOfPlane[*entry];
            if (patch == kUnused) {
                patch = planes.size();
                planes.push_back(*entry);
            }
            flakes.table.push_back(patch);
        }
        flakes.rowStarts.push_back(flakes.table.size());
    }
    flakes.numThetaF = readAngleCount(item, "NumThetaF");
    flakes.numThetaI = readAngleCount(item, "NumThetaI");
    // A number of bins that is missing or below the stored columns is replaced: 12 columns without
    // NumThetaF give 24 bins. As the bins divide a right angle, the columns then reach to 45
    // degrees.
    if (flakes.numThetaF < numColumns)
        flakes.numThetaF = 2 * numColumns;
    if (flakes.numThetaI < numRows)
        flakes.numThetaI = 2 * numRows;
    return planes;
}

const base::Texture<float>& patchOf(const Resource::Plane& plane)
{
    if (plane.levels->empty() || plane.levels->front().isEmpty())
        throw std::runtime_error(kMissingPatch);
    return plane.levels->front();
}

// Needs at least one plane. The first patch sets the size for all, and layer i holds the patch
// that the table calls i.
void readPatches(const Resource& resource, const std::vector<uint32_t>& planes, CarPaintFlakeData& flakes)
{
    const base::ImageExtents extents = patchOf(resource.planes[planes.front()]).extents();
    flakes.patches.setSize(extents.width, extents.height, planes.size(), extents.channels);
    for (size_t i = 0; i < planes.size(); ++i) {
        const base::Texture<float>& patch = patchOf(resource.planes[planes[i]]);
        if (patch.extents() != extents || extents.depth != 1)
            throw std::runtime_error("The flakes' patches have different sizes");
        base::convertFloatToHalf(patch.data(), flakes.patches.pixel(0, 0, i), patch.numValues());
    }
}

} // namespace

color::ColorSpecPointer findFittingColorSpec(const color::ColorSpecPointer& stored, uint64_t numChannels)
{
    // Without a stored specification the result is null even for 3 channels.
    if (!stored || stored->getNumChannels() == numChannels)
        return stored;
    return numChannels == 3 ? color::defaultSrgbColorSpec() : nullptr;
}

items::ResourcePointer getCompleteResource(const ZelRepresentationItem& item,
                                           items::RepresentationParameter parameter)
{
    const items::ZelResourceItem* holder = item.getKeyedChild(parameter);
    items::ResourcePointer resource = holder ? holder->getResource() : nullptr;
    // Only the numbers are compared. A resource implies a holder here, so the holder can be read.
    if (resource && resource->planes.size() < holder->locations.size())
        throw std::runtime_error("A part of the car paint's data is missing");
    return resource;
}

CarPaintFlakeData readFlakeBtfFromItem(const ZelRepresentationItem& item)
{
    if (!base::equalsIgnoringCase(getNarrowStringParameter(item, "Type"), "ThetaFI"))
        throw std::runtime_error("Only ThetaFI type supported");
    const items::ResourcePointer resource =
        getCompleteResource(item, items::RepresentationParameter::FlakesBtf);
    if (!resource)
        throw std::runtime_error("Flakes not found!");
    ZEL_LOG(base::engineLogger, Info, "read flake BTF...");

    CarPaintFlakeData flakes;
    const std::vector<uint32_t> planes = readTable(item, resource->planes.size(), flakes);
    // Returns fresh data because readTable may have filled in row ends and bin counts already.
    if (planes.empty())
        return {};
    readPatches(*resource, planes, flakes);
    flakes.patchWidthMM = static_cast<float>(resource->widthMM);
    flakes.patchHeightMM = static_cast<float>(resource->heightMM);
    // Resources without a size keep no origin.
    flakes.textureOrigin =
        resource->textureOrigin.isListed() ? resource->textureOrigin : base::TextureOrigin::TopLeft;
    flakes.colorSpec = findFittingColorSpec(resource->colorSpec(), flakes.patches.channels());
    return flakes;
}

} // namespace zel::decode::carpaint2
