/*
 * Tells what a resource is, how its values are laid out and what they are, straight from the file
 * at each call. getResourceKind turns the node's class into a ResourceKind, on which the questions
 * about shape, precision and values branch. For mip maps and enumerations these go through
 * getMember to the numbered children and recurse. findDatasetHolder and buildResourceNodePath
 * climb the other way, through parents for as long as these are resources.
 */
#include "nodes/resource_nodes.h"

#include "base/text.h"
#include "container/node_dispatch.h"

namespace zel::nodes {
namespace {

using Kind = ResourceKind;

// Settled at compile time for each class. Classes derived from ZelDataNode count as Data, while
// the others must match exactly; what isn't listed ends as Collection.
template <class Node>
constexpr Kind kindOf()
{
    using namespace container;
    return std::is_base_of_v<ZelDataNode, Node>               ? Kind::Data
           : std::is_same_v<Node, ZelMipMapNode>              ? Kind::MipMap
           : std::is_same_v<Node, ZelUniformNode>             ? Kind::Uniform
           : std::is_same_v<Node, ZelTrichromaticColorNode>   ? Kind::TrichromaticColor
           : std::is_same_v<Node, ZelSpectrumNode>            ? Kind::Spectrum
           : std::is_same_v<Node, ZelResourceEnumerationNode> ? Kind::Enumeration
                                                              : Kind::Collection;
}

/// The dataset of a single value, colour or spectrum.
const char* valueDataset(const ZelResourceNode& resource)
{
    return getResourceKind(resource) == Kind::TrichromaticColor ? "Values" : "Data";
}

/// The resource whose values stand for those of `resource`: the first level of a mip map, the only member of
/// an enumeration. Null when there is none.
const ZelResourceNode* findValueHolder(const ZelResourceNode& resource)
{
    // An enumeration of several members has no single holder. The search goes on below the member,
    // so an enumeration whose only member is a mip map ends at that map's level 0.
    const Kind kind = getResourceKind(resource);
    if (kind == Kind::Collection || (kind == Kind::Enumeration && resource.getNumChildren() != 1))
        return nullptr;
    if (kind != Kind::Enumeration && kind != Kind::MipMap)
        return &resource;
    const ZelResourceNode* first = getMember(resource, 0);
    return first ? findValueHolder(*first) : nullptr;
}

template <size_t count>
std::optional<std::array<float, count>> readValues(const ZelResourceNode& resource)
{
    std::array<float, count> values;
    const ZelResourceNode* holder = findValueHolder(resource);
    // A spectrum is refused, since one of three samples could pass for a colour. The array holds
    // nothing usable until the read succeeds.
    if (!holder || getResourceKind(*holder) == Kind::Spectrum ||
        !holder->readFloatDataset(valueDataset(*holder), values.data(), count))
        return {};
    return values;
}

bool isHalfDataset(const ZelResourceNode& resource, const char* dataset)
{
    return resource.getDatasetDataType(dataset) == container::DatasetDataType::Half;
}

} // namespace

Kind getResourceKind(const ZelResourceNode& resource)
{
    return container::dispatch(resource, []<class Node>(const Node&) { return kindOf<Node>(); });
}

bool isTexture(const ZelResourceNode& resource)
{
    // Rests on the order of the enumerators: Collection (-1), Enumeration (0), Data (1) and MipMap
    // (2) lie below Uniform (3).
    return getResourceKind(resource) < Kind::Uniform;
}

bool holdsResources(const ZelResourceNode& resource)
{
    const Kind kind = getResourceKind(resource);
    return kind != Kind::MipMap && kind != Kind::Enumeration &&
           std::ranges::any_of(resource.listChildNames(), [&](const std::string& name) {
               return resource.getChild<ZelResourceNode>(name) != nullptr;
           });
}

const ZelResourceNode* getMember(const ZelResourceNode& resource, size_t index)
{
    // Members are found by their names, the index in decimal digits, not by their place among the
    // children. A gap in the numbers gives null even below getNumChildren().
    return resource.getChild<ZelResourceNode>(base::toDecimalString(uint64_t{index}));
}

size_t getDataNumDims(const ZelResourceNode& resource)
{
    switch (getResourceKind(resource)) {
    case Kind::Collection:
        return 0;
    case Kind::Enumeration:
    case Kind::MipMap: {
        const ZelResourceNode* first = getMember(resource, 0);
        return first ? getDataNumDims(*first) : 0;
    }
    case Kind::Data:
        return resource.getDatasetRank("Data");
    default:
        return 1;
    }
}

uint64_t getDataDimExtent(const ZelResourceNode& resource, size_t dimension)
{
    // Guards the dereference below as well: without a member 0 getDataNumDims is 0, so every
    // dimension ends here.
    if (dimension >= getDataNumDims(resource))
        return 0;
    switch (getResourceKind(resource)) {
    case Kind::Enumeration:
    case Kind::MipMap:
        return getDataDimExtent(*getMember(resource, 0), dimension);
    case Kind::Data: {
        std::vector<uint64_t> extents(getDataNumDims(resource));
        return resource.getDatasetExtents("Data", extents) ? extents[dimension] : 0;
    }
    case Kind::TrichromaticColor:
        return 3;
    default:
        return resource.getDatasetNumElements("Data");
    }
}

bool isHalfPrecision(const ZelResourceNode& resource)
{
    switch (getResourceKind(resource)) {
    case Kind::Collection:
        return false;
    case Kind::Enumeration:
    case Kind::MipMap: {
        // Stays false when no member is found, so an empty enumeration isn't half precision.
        // Missing numbers are skipped, and one member stored otherwise settles the answer.
        bool isHalf = false;
        for (size_t i = 0; i < resource.getNumChildren(); ++i)
            if (const ZelResourceNode* member = getMember(resource, i);
                member && !(isHalf = isHalfPrecision(*member)))
                return false;
        return isHalf;
    }
    case Kind::Spectrum:
        return isHalfDataset(resource, "Data") && isHalfDataset(resource, "Wavelengths");
    default:
        return isHalfDataset(resource, valueDataset(resource));
    }
}

std::optional<float> getScalar(const ZelResourceNode& resource)
{
    const auto values = readValues<1>(resource);
    return values ? std::optional((*values)[0]) : std::nullopt;
}

std::optional<std::array<float, 3>> getColor(const ZelResourceNode& resource)
{
    // Three members give one channel each, by number: scalars 0.2, 0.5 and 0.1 make {0.2, 0.5,
    // 0.1}. An enumeration of one still works through readValues; one of two has no colour.
    if (getResourceKind(resource) != Kind::Enumeration || resource.getNumChildren() != 3)
        return readValues<3>(resource);
    std::array<float, 3> color;
    for (size_t i = 0; i < color.size(); ++i) {
        const ZelResourceNode* member = getMember(resource, i);
        const auto value = member ? getScalar(*member) : std::nullopt;
        if (!value)
            return {};
        color[i] = *value;
    }
    return color;
}

std::vector<float> readFloatList(const container::ZelBaseNode& node, const std::string& dataset)
{
    // For any rank but 1 no values are asked for, so the list is empty whether that read succeeds
    // or not. A failed read gives an empty list too, not one of zeros.
    std::vector<float> values(node.getDatasetRank(dataset) == 1 ? node.getDatasetNumElements(dataset) : 0);
    return node.readFloatDataset(dataset, values.data(), values.size()) ? values : std::vector<float>();
}

std::vector<int32_t> readIntList(const container::ZelBaseNode& node, const std::string& dataset)
{
    std::vector<int32_t> values(node.getDatasetRank(dataset) == 1 ? node.getDatasetNumElements(dataset) : 0);
    return node.readIntDataset(dataset, values.data(), values.size()) ? values : std::vector<int32_t>();
}

std::vector<float> getValues(const ZelResourceNode& resource)
{
    // The holder can be a texture's data, whose texels must not be listed even if they have one
    // dimension.
    const ZelResourceNode* holder = findValueHolder(resource);
    return holder && !isTexture(*holder) ? readFloatList(*holder, valueDataset(*holder))
                                         : std::vector<float>();
}

const ZelResourceNode* findDatasetHolder(const ZelResourceNode& resource, const std::string& dataset)
{
    const ZelResourceNode* node = &resource;
    // The resource's own dataset goes before those around it. The cast gives null at the first
    // parent that is no resource, which ends the climb.
    while (node && !node->hasDataset(dataset))
        node = dynamic_cast<const ZelResourceNode*>(node->parent());
    return node;
}

std::string buildResourceNodePath(const ZelResourceNode& resource)
{
    const auto* parent = dynamic_cast<const ZelResourceNode*>(resource.parent());
    // The outermost resource has an empty path, so its children start without a slash: for "b" in
    // "a" in the outermost one the calls return "a/b", "a" and "".
    if (!parent)
        return {};
    const std::string path = buildResourceNodePath(*parent);
    return path.empty() ? resource.name() : path + "/" + resource.name();
}

} // namespace zel::nodes
