// How a car paint is filled from a stored representation.

#include <algorithm>
#include <cmath>
#include <optional>
#include <stdexcept>

#include "base/logging.h"
#include "base/text.h"
#include "brdf/clear_coat.h"
#include "color/color_spec_nodes.h"
#include "container/material_node.h"
#include "decode/carpaint/car_paint.h"
#include "decode/directions/stored_tables.h"
#include "nodes/lookup_writing.h"
#include "nodes/model_datasets.h"
#include "nodes/representation_nodes.h"
#include "nodes/resource_nodes.h"
#include "nodes/resource_operators.h"

namespace zel::decode::carpaint {

using container::ZelRepresentationNode;
using container::ZelResourceLookupOperatorNode;
using nodes::findOperand;
using P = nodes::RepresentationParameter;

namespace {

// The reasons that require() throws. This one also stands for a missing coat, a coat without an
// input node and a table of another parameterization.
constexpr char kNoTable[] = "Incompatible TabulatedBrdf Node";
// Also the reason when the summation of the models is missing.
constexpr char kNoDiffuse[] = "Diffuse color could not be read.";
constexpr char kNoLobes[] = "Corrupt SVBRDF Node";

// Nothing here catches the exception, so a refused paint may be left partly filled.
void require(bool condition, const char* refusal)
{
    if (!condition)
        throw std::runtime_error(refusal);
}

// Operands are found by their class, not by a position. Use this for those a paint can't do
// without, and findOperand for optional ones.
template <class Node>
const Node& requireOperand(const ZelRepresentationNode& operation, const char* refusal)
{
    const Node* operand = findOperand<Node>(operation);
    require(operand, refusal);
    return *operand;
}

// 0, -2, NaN and infinity all become 1; NaN already fails the comparison.
float positiveOr1(float value)
{
    return value > 0.0f && std::isfinite(value) ? value : 1.0f;
}

void readCoat(const container::ZelClearCoatFilterNode& coat, CarPaintData& data)
{
    // A coat without this dataset isn't refused; it goes on with an index of 1.
    float ior = 1.0f;
    coat.readFloatDataset("BinderIOR", &ior, 1);
    data.binderIor = brdf::getCoatIor(ior);
    // Without the flag the model stays as it was.
    if (nodes::readFlag(coat, "UseSolidAngleCompression"))
        data.model = CarPaintData::Model::CpaCompressed;
}

void readTable(const ZelRepresentationNode& multiplication, CarPaintBrdfTable& table)
{
    using Parameterization = base::BtfParameterization;
    const auto& node = requireOperand<container::ZelTabulatedBrdfNode>(multiplication, kNoTable);
    // The table is later looked up by half and difference angles, so one laid out in another way
    // would give the colours of wrong directions.
    require(nodes::readTypeAttribute(node, Parameterization::HalfDiffIsotropicNonreciprocal) ==
                Parameterization::HalfDiffIsotropicNonreciprocal,
            kNoTable);
    constexpr char kCorrupt[] = "Corrupt TabulatedBrdf Node";
    std::array<uint64_t, 4> extents; // theta H, theta D, phi D, channels
    // No extent may be 0, since the interpolation subtracts 1 from the numbers of rows and slices
    // and takes remainders by that of columns.
    require(node.getDatasetExtents("Data", extents) && std::ranges::count(extents, 0u) == 0, kCorrupt);
    // The texture takes its width first, whereas the dataset starts with the slices: extents of
    // 90, 80, 360 and 3 make 360 columns, 80 rows, 90 slices and 3 channels.
    table.setSize(extents[2], extents[1], extents[0], extents[3]);
    require(node.readFloatDataset("Data", table.data(), table.numValues()), kCorrupt);
}

/// The look-up of the diffuse colour also tells in which colours the whole paint is stored.
const ZelResourceLookupOperatorNode& readDiffuse(const ZelRepresentationNode& models, float& diffuse)
{
    const auto& model = requireOperand<container::ZelLambertDiffuseModelNode>(models, kNoDiffuse);
    const auto* color = nodes::findParameterResource<ZelResourceLookupOperatorNode>(model, P::DiffuseColor);
    require(color, kNoDiffuse);
    const auto* resource = container::resolveResourceLocation(*color, 0);
    // A single value is enough, as this part of the paint is grey.
    require(resource && resource->readFloatDataset("Data", &diffuse, 1), kNoDiffuse);
    return *color;
}

void readLobes(const ZelRepresentationNode& models, std::vector<CarPaintData::Lobe>& lobes)
{
    const auto* model = findOperand<container::ZelCookTorranceSpecularModelNode>(models);
    const auto* lookup =
        model ? nodes::findParameterResource<ZelResourceLookupOperatorNode>(*model, P::SpecularLobes)
              : nullptr;
    // Lobes are optional: a paint without the model or its look-up keeps the diffuse term alone.
    if (!lookup)
        return;
    const auto resources = container::resolveResourceLocations(*lookup);
    // Too many lobes are refused instead of being cut off.
    require(resources.size() <= CarPaintData::kMaxLobes, kNoLobes);
    for (const container::ZelResourceNode* resource : resources) {
        // A location that leads nowhere gives an empty list, and is refused with it.
        std::vector<float> values = resource ? nodes::readFloatList(*resource, "Data") : std::vector<float>();
        require(!values.empty(), kNoLobes);
        // Short lists are filled with zeros and long ones cut: 0.3 and 0.1 become a coefficient of
        // 0.3, a spread of 0.1 and an f0 of 0.
        values.resize(3);
        lobes.push_back({values[0], values[1], values[2]});
    }
}

/// The preset that a material editor has marked as the default, or null.
const container::ZelPresetNode* findDefaultPreset(const ZelRepresentationNode& node)
{
    // Any missing link of this chain means no preset, and the factors then keep the values they
    // had.
    const auto* material = node.findAncestor<container::ZelMaterialNode>();
    const auto* edit = material ? material->findEditNode() : nullptr;
    const auto* presets = edit ? edit->getChild<container::ZelPresetCollectionNode>("Presets") : nullptr;
    std::string name;
    return presets && presets->readLatin1StringDataset("DefaultPreset", name)
               ? presets->getChild<container::ZelPresetNode>(name)
               : nullptr;
}

/// Nothing for integers and lists, which no preset that matters here is. Throws for other values.
std::optional<float> readPresetValue(const container::ZelPresetNode& preset, const std::string& name)
{
    using Type = container::DatasetScalarType;
    // These checks come before the name is compared with the known ones, so an unsupported dataset
    // refuses the paint even if its name means nothing here.
    require(preset.getDatasetRank(name) <= 1, "CarpaintBase: property not supported yet");
    const Type type = preset.getDatasetScalarType(name, true);
    const bool isFloat = type == Type::Float || type == Type::Half;
    require(isFloat || type == Type::Integer, "CarpaintBase: scalar type not supported yet");
    float value;
    return isFloat && preset.readFloatDataset(name, &value, 1) ? std::optional(value) : std::nullopt;
}

// Writes through pointers straight into the decoder and the flakes, so both must already hold what
// the preset is to override.
void applyPreset(const container::ZelPresetNode& preset, CarPaintBase& base, FlakeBtf& flakes)
{
    const std::pair<const char*, float*> factors[] = {
        {"Rough_Scale", &flakes.roughScale}, {"Spatial_Scale", &flakes.spatialScale},
        {"Hue_Rot", &base.hueRotation},      {"BRDF_Scale", &base.brdfScale},
        {"Flake_Scale", &base.flakeScale},
    };
    // Goes through the stored names instead of asking for the five known ones, because their case
    // may differ.
    for (const std::string& name : preset.listDatasetNames()) {
        const std::optional<float> value = readPresetValue(preset, name);
        for (const auto& [known, factor] : factors)
            if (base::equalsIgnoringCase(name, known)) {
                // A missing number matters just for a known name: an integer called BRDF_Scale
                // refuses the paint, while one of an unknown name is passed over.
                require(value.has_value(), "A preset of the car paint is no number");
                *factor = *value;
            }
    }
    // Done after the loop, since the preset may have set a value that isn't positive or finite.
    flakes.roughScale = positiveOr1(flakes.roughScale);
}

/// Shaders get a table of no lights for a paint without flakes.
HemisphereLUTPointer loadLightTable(const ZelRepresentationNode& node, const FlakeBtf& flakes,
                                    base::ProgressListener* listener)
{
    HemisphereLerpLUT table{.resolution = 1024};
    if (flakes.patches.isEmpty())
        return shareHemisphereLerpLUT(std::move(table));
    // The samples keep the order of the lights, so an index found in the table is that of a light.
    std::ranges::transform(flakes.lights, std::back_inserter(table.samples),
                           [](const Vector3& light) { return projectToUnitDisk(light); });
    return loadHemisphereLerpLUT(std::move(table), nodes::findHemisphereLUTCollection(node),
                                 "FlakesLightInterp", listener);
}

} // namespace

// Walks down the stored tree: from the node to its coat, on to the multiplication below it, and
// from there to the table and to the summation of the diffuse and specular models. Flakes, lobes
// and a preset may be missing; the coat, the table and the diffuse colour may not.
void CarPaintBase::loadFromNode(const ZelRepresentationNode& node, CarPaintData& data,
                                const color::ColorSpec& target, base::ProgressListener* listener)
{
    ZEL_LOG(base::engineLogger, Info, "get flakes...");
    // Replaces the flakes as a whole, their scales included, and so has to come before the preset.
    if (const auto* flakes = findOperand<container::ZelCarpaintFlakesNode>(node))
        data.flakes = loadFlakeBtf(*flakes);

    ZEL_LOG(base::engineLogger, Info, "get BRDF...");
    const auto& coat = requireOperand<container::ZelClearCoatFilterNode>(node, kNoTable);
    readCoat(coat, data);
    const ZelRepresentationNode* multiplication = nodes::findInputNode(coat);
    require(multiplication, kNoTable);
    readTable(*multiplication, data.table);
    // Comes after readCoat, so that this model wins over the compressed one that the coat may have
    // set.
    if (nodes::readBrdfModelName(node) == base::SpecularModelVariant::CpaTarvik)
        data.model = CarPaintData::Model::CpaTarvik;
    const auto& models = requireOperand<container::ZelSummationOperatorNode>(*multiplication, kNoDiffuse);
    const ZelResourceLookupOperatorNode& color = readDiffuse(models, data.diffuse);
    // The diffuse value itself is grey; its look-up matters here for the colour spec, which serves
    // the whole paint.
    colorMatrix_ = color::getColorSpecMatrixOfNode(nodes::findResourceColorSpecNode(color), target);
    readLobes(models, data.lobes);

    if (const auto* preset = findDefaultPreset(node))
        applyPreset(*preset, *this, data.flakes);
    // Needs the lights of the flakes, which are there once those are loaded.
    data.flakes.lightLut = loadLightTable(node, data.flakes, listener);
}

} // namespace zel::decode::carpaint
