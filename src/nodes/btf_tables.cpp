/*
 * Reads what a representation says about its bidirectional texture function: the chunk look-up,
 * the variant, and the directions of lights and views. Each reader tries the present place first
 * and then the older ones, so callers needn't know how old a file is. The two table readers share
 * readTable to find the dataset and then turn its columns into one record per row.
 */
#include "nodes/btf_tables.h"

#include "base/text.h"
#include "nodes/standard_children.h"

namespace zel::nodes {
namespace {

using container::kPrefixed;
using container::TableColumns;
using container::ZelChunkLookupOperatorNode;

/// False when the representation has no such table. Older files use another name, and keep it in the
/// metadata.
bool readTable(const ZelRepresentationNode& representation, const char* name, const char* olderName,
               std::span<const std::string> wantedColumns, TableColumns& columns)
{
    // The order is the precedence: the first dataset found is used alone, and rows from different
    // places are never joined. The last node may be null, which is why the loop tests it.
    const std::pair<const ZelBaseNode*, const char*> places[] = {
        {&representation, name},
        {&representation, olderName},
        {findRepresentationMetaData(representation), olderName}};
    for (const auto& [node, dataset] : places)
        if (node && node->hasDataset(dataset)) {
            node->readCompoundDataset(dataset, columns, wantedColumns);
            return true;
        }
    return false;
}

// For columns that a table may lack. The count is that of a required column, so that the loops
// over the rows can index every column alike.
template <class T>
std::vector<T> getColumnOrZeros(const TableColumns& columns, const std::string& name, size_t count)
{
    return columns.contains(name) ? container::getColumn<T>(columns, name) : std::vector<T>(count);
}

} // namespace

container::ZelChunkLookupOperatorNode* findChunks(const ZelChunkedDataNode& representation)
{
    const auto* parameters = findResourcesCollection(representation);
    if (!parameters)
        return nullptr;
    // The newer name wins when both children exist.
    auto* chunks = parameters->getChild<ZelChunkLookupOperatorNode>("Chunks");
    return chunks ? chunks : parameters->getChild<ZelChunkLookupOperatorNode>(kPrefixed<"ChunkedData">);
}

base::BtfRepresentationVariant readRepresentationVariant(const ZelRepresentationNode& representation)
{
    std::wstring variant;
    if (representation.readWideStringDataset("Variant", variant))
        return base::BtfRepresentationVariant(variant);
    // Without a "Variant" the choice is told by the name of a colour specification in the
    // metadata: "YUVg", in upper or lower case, means SqrtY, and another name or none gives the
    // default variant.
    const auto* metaData = findRepresentationMetaData(representation);
    std::string colorSpec;
    if (metaData && metaData->readLatin1StringDataset("RColorSpec", colorSpec) &&
        base::equalsIgnoringCase(colorSpec, "YUVg"))
        return base::BtfRepresentationVariant::SqrtY;
    return {};
}

std::vector<BtfLightRecord> readBtfLightTable(const ZelRepresentationNode& representation)
{
    TableColumns columns;
    if (!readTable(representation, "Lights", "lights",
                   {{"LampID", "Theta", "Phi", "Rotation", "LLSID", "LLSAngle"}}, columns))
        return {};
    // The three columns read with getColumn are required; the other three become zeros when
    // absent.
    const auto& lampIds = container::getColumn<int32_t>(columns, "LampID");
    const auto& thetas = container::getColumn<float>(columns, "Theta");
    const auto& phis = container::getColumn<float>(columns, "Phi");
    const auto rotations = getColumnOrZeros<float>(columns, "Rotation", lampIds.size());
    const auto llsIds = getColumnOrZeros<int32_t>(columns, "LLSID", lampIds.size());
    const auto llsAngles = getColumnOrZeros<float>(columns, "LLSAngle", lampIds.size());

    std::vector<BtfLightRecord> lights;
    // The values go in by position, in the order of the members of BtfLightRecord. Four of them
    // are floats, so an exchange of two would still compile.
    for (size_t i = 0; i < lampIds.size(); ++i)
        lights.push_back({lampIds[i], llsIds[i], rotations[i], llsAngles[i], thetas[i], phis[i]});
    return lights;
}

std::vector<BtfViewRecord> readBtfViewTable(const ZelRepresentationNode& representation)
{
    TableColumns columns;
    if (!readTable(representation, "Views", "views", {{"CameraID", "Theta", "Phi", "Rotation"}}, columns))
        return {};
    const auto& cameraIds = container::getColumn<int32_t>(columns, "CameraID");
    const auto& thetas = container::getColumn<float>(columns, "Theta");
    const auto& phis = container::getColumn<float>(columns, "Phi");
    const auto rotations = getColumnOrZeros<float>(columns, "Rotation", cameraIds.size());

    std::vector<BtfViewRecord> views;
    // By position here too: the rotation comes before the two angles, unlike in the list of
    // columns.
    for (size_t i = 0; i < cameraIds.size(); ++i)
        views.push_back({cameraIds[i], rotations[i], thetas[i], phis[i]});
    return views;
}

} // namespace zel::nodes
