/*
 * Writes float textures into a resource: one level as a data node, several as a mip map, and a
 * single pixel as a uniform unless a texture is asked for. A resource of the wanted class is
 * filled in place; another is replaced by a new node, which is completed under a spare name and
 * then moved to the old one. Callers must go on with the returned node, as it may not be the one
 * they passed in. Null means that the write failed.
 */
#include "nodes/texture_writing.h"

#include <algorithm>
#include <functional>
#include <numeric>
#include <vector>

#include "base/half_conversion.h"
#include "base/names.h"
#include "container/node_editing.h"
#include "container/zel_file.h"
#include "nodes/axis_permutation.h"
#include "nodes/resource_nodes.h"
#include "nodes/texture_layout.h"

namespace zel::nodes {
namespace {

using container::ZelDataNode;
using container::ZelMipMapNode;
using container::ZelResourceNode;
using container::ZelUniformNode;
using Texture = base::Texture<float>;
using Levels = std::span<const Texture>;
using Extents = std::vector<uint64_t>;

// The last one stores floats whose values have been rounded to what a half can hold.
enum class Precision { Float, Half, FloatOfHalfPrecision };

bool writeValues(ZelDataNode& node, const Texture& values, const Extents& extents, Precision precision)
{
    if (precision == Precision::Float)
        return node.writeDataset("Data", values.data(), extents) && node.setDatasetDataType("Data", {});
    base::Texture<base::half> halves(values.extents());
    base::convertFloatToHalf(values.data(), halves.data(), values.numValues());
    if (precision == Precision::Half)
        return node.writeHalfDataset("Data", halves.data(), extents);
    // The rounded values go through the plain float branch, so this calls itself just once.
    return writeValues(node, halves.toFloatImage(0), extents, Precision::Float);
}

/// Whether the axes other than rows and columns hold a texel's values, those of all slices.
bool fits(const Texture& texture, std::span<const uint64_t> furtherExtents)
{
    const uint64_t count =
        std::accumulate(furtherExtents.begin(), furtherExtents.end(), uint64_t{1}, std::multiplies());
    // Several slices must be the first further axis, because `writeLevel` moves that one before
    // the rows. A depth of 5 with 3 channels fits 5 x 3, but neither 3 x 5 nor 15. With a single
    // slice, 12 channels may be split as 3 x 4. An empty list fails on the count before its first
    // element is read.
    return !texture.isEmpty() && count == texture.depth() * texture.channels() &&
           (texture.depth() == 1 || furtherExtents[0] == texture.depth());
}

bool writeLevel(ZelDataNode& node, const Texture& texture, std::span<const uint64_t> furtherExtents,
                Precision precision)
{
    // Here the axes are listed as rows, columns and further ones. `places` and `positions` say
    // where each of them lies in memory and in the file.
    Extents extents{texture.height(), texture.width()};
    extents.insert(extents.end(), furtherExtents.begin(), furtherExtents.end());
    const size_t rank = extents.size();
    Extents places(rank); // of the same axes in the texture's memory, where slices come before rows
    std::iota(places.begin(), places.end(), 0);
    // Rows, columns and slices go to places 1, 2 and 0, and the axes after them stay. `fits` has
    // made sure that there is a third axis.
    if (texture.depth() > 1)
        std::rotate(places.begin(), places.begin() + 1, places.begin() + 3);

    // The names that the node already has, or inherits, decide how the new data are stored, so
    // they must be in place before this call.
    const Extents positions = deriveAxisOrder(readLayout(node), rank);
    Extents memory(rank), stored(rank), order(rank);
    // For 480 x 640 pixels of 3 channels and the names C, V, U, the positions are 1, 2, 0. Memory
    // is then 480 x 640 x 3, the file gets 3 x 480 x 640, and the order is 2, 0, 1: the first
    // stored axis is the last one in memory.
    for (size_t axis = 0; axis < rank; ++axis) {
        memory[places[axis]] = stored[positions[axis]] = extents[axis];
        order[positions[axis]] = places[axis];
    }
    if (isSameInMemory(memory, order))
        return writeValues(node, texture, stored, precision);
    // Only a buffer of the right size: its values lie in stored order, and `stored` gives their
    // shape, not the extents of this texture.
    Texture moved(texture.extents());
    return permuteAxes(texture.data(), moved.data(), memory, order) &&
           writeValues(node, moved, stored, precision);
}

/// Lets `fill` write into the resource, or into a new one when it is of another class.
template <class Node>
ZelResourceNode* fillAs(ZelResourceNode& resource, const std::function<bool(Node&)>& fill)
{
    if (auto* node = dynamic_cast<Node*>(&resource))
        return fill(*node) ? node : nullptr;
    container::ZelBaseNode* parent = resource.parent();
    // A resource without a parent has no place for a new node, and one that holds other resources
    // isn't replaced.
    if (!parent || holdsResources(resource))
        return nullptr;
    // The spare name differs from those of the other children, so the old resource stays untouched
    // while the new one is filled.
    const std::string aside = base::makeUniqueChildName(
        resource.name(), [&](const std::string& name) { return parent->hasChild(name); }, ".");
    auto* node = dynamic_cast<Node*>(parent->createChild(aside, Node::staticTypeKey(), false));
    if (!node)
        return nullptr;
    // The names that held for the old data hold for the new ones.
    const auto layout = readLayout(resource);
    // The names go in before `fill`, since `writeLevel` arranges the axes by them. Room in the
    // file is reserved before the old resource is given up.
    const bool isComplete =
        (!isTexture(*node) || layout.empty() || node->writeWideStringList("Layout", layout)) && fill(*node) &&
        node->file()->reserveRoom();
    if (isComplete && container::moveTo(node, parent, resource.name(), true))
        return node;
    // Whatever step failed, the unfinished node is removed.
    parent->removeChild(aside);
    return nullptr;
}

/// The new levels follow the old ones until all are written, and then take their place.
bool replaceLevels(ZelMipMapNode& mipMap, size_t count, const std::function<bool(ZelDataNode&, size_t)>& fill)
{
    // The children are numbered without gaps first, so that the new levels get the numbers from
    // the count upwards: after 4 old levels, 3 new ones are 4, 5 and 6.
    if (!mipMap.mayWrite() || !container::renumberEnumerationChildren(mipMap))
        return false;
    std::vector<uint64_t> added(count);
    std::iota(added.begin(), added.end(), mipMap.getNumChildren());
    bool areWritten = true;
    for (size_t i = 0; i < count && areWritten; ++i) {
        auto* level = mipMap.appendElement(ZelDataNode::staticTypeKey());
        areWritten = level && fill(*level, i);
    }
    // Only the new numbers are passed on, which makes them the levels from 0 on in place of the
    // old ones.
    if (areWritten && mipMap.file()->reserveRoom())
        return container::reorderEnumerationChildren(mipMap, added);
    // Goes over all the planned numbers, including those after the level that failed.
    for (const uint64_t number : added)
        mipMap.removeChild(base::toDecimalString(number));
    return false;
}

ZelResourceNode* write(ZelResourceNode& resource, Levels levels, const Extents& furtherExtents, bool half)
{
    // Without extents from the caller, the slices come before the channels, as `fits` requires.
    const auto axesOf = [&](const Texture& level) {
        if (!furtherExtents.empty())
            return furtherExtents;
        return level.depth() == 1 ? Extents{level.channels()} : Extents{level.depth(), level.channels()};
    };
    // All levels are checked before the first write, so a level that doesn't fit leaves the
    // resource as it was.
    if (!std::ranges::all_of(levels, [&](const Texture& level) { return fits(level, axesOf(level)); }))
        return nullptr;
    if (levels.size() == 1)
        return fillAs<ZelDataNode>(resource, [&](ZelDataNode& node) {
            return writeLevel(node, levels[0], axesOf(levels[0]), half ? Precision::Half : Precision::Float);
        });
    // Readers expect mip maps in floats, whatever their precision.
    const Precision precision = half ? Precision::FloatOfHalfPrecision : Precision::Float;
    return fillAs<ZelMipMapNode>(resource, [&](ZelMipMapNode& mipMap) {
        return replaceLevels(mipMap, levels.size(), [&](ZelDataNode& node, size_t i) {
            return writeLevel(node, levels[i], axesOf(levels[i]), precision);
        });
    });
}

} // namespace

ZelResourceNode* writeTexture(ZelResourceNode& resource, Levels levels, bool isTexture, bool half)
{
    // Several levels or several pixels can't be a uniform, so they become a texture even when
    // `isTexture` is false.
    if (levels.size() != 1 || levels[0].numPixels() != 1 || isTexture)
        return write(resource, levels, {}, half);
    // A uniform is stored in floats, whatever `half` says.
    return fillAs<ZelUniformNode>(resource, [&](ZelUniformNode& uniform) {
        return setValues(uniform, {levels[0].data(), levels[0].numValues()});
    });
}

ZelResourceNode* writeTextureWithAxisOrder(ZelResourceNode& resource, Levels levels,
                                           std::span<const uint64_t> furtherExtents, bool half)
{
    // With further extents given, even a single pixel is written as a texture, since a uniform has
    // just one axis and couldn't keep them.
    if (furtherExtents.empty())
        return writeTexture(resource, levels, false, half);
    return write(resource, levels, {furtherExtents.begin(), furtherExtents.end()}, half);
}

bool setValues(ZelUniformNode& uniform, std::span<const float> values)
{
    // No values means no dataset, rather than one of zero length.
    if (values.empty())
        return uniform.removeDataset("Data");
    return uniform.writeDataset("Data", values.data(), {{values.size()}}) &&
           uniform.setDatasetDataType("Data", {});
}

} // namespace zel::nodes
