// The size of a resource and where its first row lies.

#include <algorithm>
#include <cmath>
#include <limits>

#include "nodes/legacy_layouts.h"
#include "nodes/resource_nodes.h"
#include "nodes/standard_children.h"
#include "nodes/stored_words.h"
#include "nodes/texture_layout.h"
#include "nodes/texture_reading.h"

namespace zel::nodes {
namespace {

using Kind = ResourceKind;

// One direction of a texture: the datasets that may state its size in pixels and millimetres, the
// layout name of its axis, and the member of the extents that holds it. The functions below take
// `kWidth` or `kHeight`, so both directions follow the same path.
struct Axis
{
    const char* pixels;
    const char* millimetres;
    const wchar_t* name;
    uint64_t base::ImageExtents::*extent;
};
constexpr Axis kWidth{"WidthPixel", "WidthMM", L"U", &base::ImageExtents::width};
constexpr Axis kHeight{"HeightPixel", "HeightMM", L"V", &base::ImageExtents::height};

// A stored NaN or infinity counts as missing, just like a failed read, so callers go on to their
// next source. The value is looked at only after the read has succeeded, as it is uninitialised
// before.
template <class T>
std::optional<T> readNumber(const container::ZelBaseNode& node, const char* dataset)
{
    T value;
    return node.readDataset(dataset, &value, 1) && std::isfinite(value) ? std::optional(value) : std::nullopt;
}

// Larger extents are capped before the cast: 5,000,000,000 gives 2,147,483,647 instead of a
// wrapped number.
std::optional<int32_t> toPixels(uint64_t extent)
{
    return static_cast<int32_t>(std::min<uint64_t>(extent, std::numeric_limits<int32_t>::max()));
}

/// The number that the resource or the nearest one around it has.
template <class T>
std::optional<T> findNumber(const ZelResourceNode* resource, const char* dataset)
{
    // The nearest holder decides. If its number can't be read, the search doesn't go on further
    // out.
    const ZelResourceNode* holder = resource ? findDatasetHolder(*resource, dataset) : nullptr;
    return holder ? readNumber<T>(*holder, dataset) : std::nullopt;
}

// Null both for a resource without a parent and for one whose parent is of another class, which
// ends the outward loops below.
const ZelResourceNode* getParentResource(const ZelResourceNode& resource)
{
    return dynamic_cast<const ZelResourceNode*>(resource.parent());
}

/// The extent of the axis that the layout calls by its name, or else what the texture says of itself.
std::optional<int32_t> readStatedPixels(const ZelResourceNode& texture, const Axis& axis)
{
    const std::vector<std::wstring> names = readLayout(texture);
    const auto named = std::ranges::find(names, axis.name);
    // The place of the name is the index of the dimension: with names V, U, C and data of 480 x
    // 640 x 3, U stands at 1 and gives a width of 640. Names that don't match the rank are
    // ignored, and the pixel dataset is asked instead.
    if (named != names.end() && isPossibleLayout(names, getDataNumDims(texture)))
        return toPixels(getDataDimExtent(texture, named - names.begin()));
    return readNumber<int32_t>(texture, axis.pixels);
}

std::optional<int32_t> readTextureExtent(const ZelResourceNode& texture, const Axis& axis)
{
    // Flattening lets data of more than four dimensions have an extent too. It moves slices into
    // the channels and leaves width and height as they are.
    const auto extents = getTextureExtents(texture, 0, true);
    return extents ? toPixels((*extents).*axis.extent) : std::nullopt;
}

template <class Node>
bool is(const ZelResourceNode& resource)
{
    return dynamic_cast<const Node*>(&resource);
}

/// The metadata that hold the size of a resource in an older file.
const container::ZelMetaDataNode* findLegacyMetaData(const ZelResourceNode& resource, LegacyPlaces places)
{
    return places == LegacyPlaces::Search && hasLegacyLayout(*resource.file())
               ? findSoleRepresentationMetaData(resource)
               : nullptr;
}

template <class T>
std::optional<T> findLegacyNumber(const ZelResourceNode& resource, const char* dataset, LegacyPlaces places)
{
    const auto* metaData = findLegacyMetaData(resource, places);
    return metaData ? readNumber<T>(*metaData, dataset) : std::nullopt;
}

std::optional<int32_t> findPixels(const ZelResourceNode& resource, const Axis& axis, LegacyPlaces places)
{
    switch (getResourceKind(resource)) {
    case Kind::Data: {
        // Images don't go through the datasets or metadata below: three dimensions give a size,
        // another rank gives none.
        if (is<container::ZelImageNode>(resource))
            return getDataNumDims(resource) == 3 ? readTextureExtent(resource, axis) : std::nullopt;
        // Compressed data take the number from the resources around them if they have none. Other
        // data are asked only for what they state themselves.
        const bool isCompressed = is<container::ZelPcaCompressedDataNode>(resource) ||
                                  is<container::ZelJp2kCompressedDataNode>(resource);
        if (const auto stated =
                isCompressed ? findNumber<int32_t>(&resource, axis.pixels) : readStatedPixels(resource, axis))
            return stated;
        // Once such metadata are found, their answer is final: if they lack the number, the result
        // is none and the extents aren't tried.
        if (const auto* metaData = findLegacyMetaData(resource, places))
            return readNumber<int32_t>(*metaData, axis.pixels);
        // The extents of compressed data are those of other values.
        return isCompressed || resource.getDatasetNumElements("Data") < 2 ? std::nullopt
                                                                          : readTextureExtent(resource, axis);
    }
    case Kind::MipMap: {
        // The first level stands for the whole mip map. It is asked without the legacy places,
        // even when the caller wants them searched.
        const ZelResourceNode* first = getMember(resource, 0);
        return first ? findPixels(*first, axis, LegacyPlaces::Ignore) : std::nullopt;
    }
    case Kind::Enumeration: {
        if (const auto own = findNumber<int32_t>(&resource, axis.pixels))
            return own;
        // Unlike in a mip map, the member's plain extents don't count here: it needs usable layout
        // names or a pixel dataset of its own.
        const ZelResourceNode* first = getMember(resource, 0);
        if (first && is<container::ZelDataNode>(*first))
            if (const auto stated = readStatedPixels(*first, axis))
                return stated;
        return findLegacyNumber<int32_t>(resource, axis.pixels, places);
    }
    case Kind::Collection:
        return findNumber<int32_t>(&resource, axis.pixels);
    // The remaining kinds measure one pixel each way, so the caller's `otherwise` isn't used for
    // them.
    default:
        return 1;
    }
}

std::optional<float> findMillimetres(const ZelResourceNode& resource, const Axis& axis, LegacyPlaces places)
{
    const Kind kind = getResourceKind(resource);
    // Zero is an answer, not a missing number: the caller's `otherwise` doesn't replace it.
    if (!isTexture(resource))
        return 0.0f;
    if (const auto own = readNumber<float>(resource, axis.millimetres))
        return own;
    // The comparison counts as 1 or 0: a mip map has all its levels asked, an enumeration its
    // first member, other kinds none. The first member that has the number wins.
    const size_t numMembers = kind == Kind::MipMap ? resource.getNumChildren() : kind == Kind::Enumeration;
    for (size_t i = 0; i < numMembers; ++i)
        if (const ZelResourceNode* member = getMember(resource, i);
            member && is<container::ZelDataNode>(*member))
            if (const auto size = readNumber<float>(*member, axis.millimetres))
                return size;
    // The resource itself has been asked above, so the search starts at its parent.
    if (const auto around = findNumber<float>(getParentResource(resource), axis.millimetres))
        return around;
    return kind == Kind::Data || kind == Kind::Enumeration
               ? findLegacyNumber<float>(resource, axis.millimetres, places)
               : std::nullopt;
}

/// Older files say which way the coordinates turn in which the data were made. They say it where the texture
/// is used, or a resource around it.
base::TextureOrigin findLegacyOrigin(const ZelResourceNode& resource)
{
    // The nearest use decides: the uses of the resource itself are looked at before those of the
    // resources around it.
    for (const ZelResourceNode* used = &resource; used; used = getParentResource(*used))
        for (const auto* representation : findRepresentationsUsingResource(*used)) {
            const auto* info = findProcessingInfoNode(*representation);
            // A representation that doesn't say is passed over, and the next one is asked.
            if (!info || !info->hasDataset("RightHanded"))
                continue;
            // A flag that exists but can't be read counts as 0, hence as the top left. It ends the
            // search all the same.
            const bool isRightHanded = readNumber<uint8_t>(*info, "RightHanded").value_or(0) != 0;
            return isRightHanded ? base::TextureOrigin::BottomLeft : base::TextureOrigin::TopLeft;
        }
    // Empty means that no use says anything, and `getTextureOrigin` then falls back to its
    // default.
    return {};
}

bool writeMillimetres(ZelResourceNode& resource, const Axis& axis, float size)
{
    // Other resources are refused before anything is written, in keeping with `findMillimetres`,
    // which gives 0 for them without looking at the dataset.
    return isTexture(resource) && resource.writeDataset(axis.millimetres, &size) &&
           resource.setDatasetDataType(axis.millimetres, {});
}

} // namespace

int32_t getWidthPixel(const ZelResourceNode& resource, int32_t otherwise, LegacyPlaces places)
{
    return findPixels(resource, kWidth, places).value_or(otherwise);
}

int32_t getHeightPixel(const ZelResourceNode& resource, int32_t otherwise, LegacyPlaces places)
{
    return findPixels(resource, kHeight, places).value_or(otherwise);
}

float getWidthMM(const ZelResourceNode& resource, float otherwise, LegacyPlaces places)
{
    return findMillimetres(resource, kWidth, places).value_or(otherwise);
}

float getHeightMM(const ZelResourceNode& resource, float otherwise, LegacyPlaces places)
{
    return findMillimetres(resource, kHeight, places).value_or(otherwise);
}

bool setWidthMM(ZelResourceNode& resource, float width)
{
    return writeMillimetres(resource, kWidth, width);
}

bool setHeightMM(ZelResourceNode& resource, float height)
{
    return writeMillimetres(resource, kHeight, height);
}

base::TextureOrigin getTextureOrigin(const ZelResourceNode& resource, base::TextureOrigin otherwise,
                                     LegacyPlaces places)
{
    if (!isTexture(resource))
        return {};
    // A word that isn't one of the listed origins doesn't end the search: the next resource
    // outwards is asked.
    for (const ZelResourceNode* holder = &resource; holder; holder = getParentResource(*holder))
        if (const auto own = readWord<base::TextureOrigin>(*holder, "TextureOrigin"); own.isListed())
            return own;
    if (places == LegacyPlaces::Search && hasLegacyLayout(*resource.file()))
        if (const auto origin = findLegacyOrigin(resource); !origin.empty())
            return origin;
    // Inside another resource the default is the top left, whatever the caller passes. `otherwise`
    // holds only for a resource with no resource as its parent.
    return getParentResource(resource) ? base::TextureOrigin::TopLeft : otherwise;
}

bool setTextureOrigin(ZelResourceNode& resource, base::TextureOrigin origin)
{
    if (!isTexture(resource))
        return false;
    // Without a word of its own, the resource takes the origin of those around it again.
    return origin.empty() ? resource.removeDataset("TextureOrigin")
                          : writeWord(resource, "TextureOrigin", origin);
}

} // namespace zel::nodes
