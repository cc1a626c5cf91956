/*
 * Turns a stored geometry node into a Geometry, or throws std::runtime_error with a short reason.
 * readGeometry checks the version, then sends gloss geometries and the rest down separate paths,
 * and adds illumination and name to the result of either. Both paths take the aperture from
 * readAperture and directions from readDirection. The functions share no state but the node, so a
 * failure anywhere leaves nothing half made.
 */
#include "measurement/geometry_reading.h"

#include <stdexcept>

#include "color/spectrum_nodes.h"
#include "measurement/named_geometries.h"
#include "nodes/stored_words.h"

namespace zel::measurement {

namespace {

using container::ZelMeasurementGeometryNode;
using nodes::SpecularComponentMode;

constexpr nodes::TypedChild<container::ZelSpectrumNode> kIlluminationSpectrum{"IlluminationSpectrum"};

/// Throws std::runtime_error with the message where the node is missing or of another class.
template <class Node, class Base>
const Node& require(const Base* node, const char* message)
{
    // The cast of a null pointer is null too, so callers may pass the result of a find unchecked.
    if (const auto* found = dynamic_cast<const Node*>(node))
        return *found;
    throw std::runtime_error(message);
}

/// Whether the dataset has exactly so many numbers.
bool readNumbers(const container::GroupValues& node, const std::string& dataset, std::span<double> numbers)
{
    // Only half floats take the detour through a float buffer; other types are read straight into
    // the doubles.
    if (node.getDatasetDataType(dataset) != container::DatasetDataType::Half)
        return node.readDataset(dataset, numbers.data(), numbers.size());
    std::vector<float> halves(numbers.size());
    if (!node.readFloatDataset(dataset, halves.data(), halves.size()))
        return false;
    std::ranges::copy(halves, numbers.begin());
    return true;
}

// The fallback also stands in for a dataset of another size: two numbers where one is expected
// give the fallback, not the first of them.
double readNumberOr(const container::GroupValues& node, const std::string& dataset, double otherwise)
{
    double number;
    return readNumbers(node, dataset, {&number, 1}) ? number : otherwise;
}

Direction readDirection(const container::GroupValues& node)
{
    // Half floats aren't exact enough for a unit vector.
    Direction direction;
    // Only an exact zero vector is refused for its length, as it points nowhere. Others needn't
    // have unit length: (0, 0, 2) becomes (0, 0, 1). The stable form keeps very long or short
    // vectors from overflowing or vanishing when squared.
    if (readNumbers(node, "Direction", {direction.data(), 3}) && direction.allFinite() &&
        !direction.isZero(0))
        return direction.stableNormalized();
    throw std::runtime_error("unsupported directions");
}

/// The first two numbers of a list.
Aperture::Point readPair(const container::GroupValues& node, const std::string& dataset)
{
    // A dataset that isn't a plain list counts as empty and so is refused below. The buffer takes
    // the full length because readNumbers wants the exact count: of a list of three, all are read
    // and the third is dropped.
    std::vector<double> numbers(node.getDatasetRank(dataset) == 1 ? node.getDatasetNumElements(dataset) : 0);
    if (numbers.size() < 2 || !readNumbers(node, dataset, numbers))
        throw std::runtime_error("unsupported rectangular aperture");
    return {numbers[0], numbers[1]};
}

Aperture readAperture(const ZelMeasurementGeometryNode& geometry)
{
    const auto* node = geometry.find(nodes::kAperture);
    if (dynamic_cast<const container::ZelDiscApertureNode*>(node)) {
        // Checked beforehand, since the fallback of 0 below would otherwise turn a missing
        // diameter into a disc of no size.
        if (!node->hasDataset("Diameter"))
            throw std::runtime_error("unsupported disc aperture");
        return makeDiscAperture(readNumberOr(*node, "Diameter", 0),
                                node->readWideStringDatasetOr("Name", {}));
    }
    // A missing aperture ends up here as well, because the cast above fails for null, and gets the
    // same message as one of an unknown class.
    require<container::ZelRectangularApertureNode>(node, "unsupported aperture type");
    const auto [width, height] = readPair(*node, "Size");
    return makeRectangularAperture(width, height, readPair(*node, "Center"),
                                   node->readWideStringDatasetOr("Name", {}));
}

Geometry::Grid readGrid(const ZelMeasurementGeometryNode& geometry)
{
    // A missing count and a stored 0 both become 1, so that neither side of the grid is ever 0. A
    // stored 4 stays 4.
    const auto readCount = [&](const char* dataset) -> uint64_t {
        uint32_t count;
        return geometry.readDataset(dataset, &count, 1) ? std::max(count, 1u) : 1;
    };
    return {.columns = readCount("Columns"), .rows = readCount("Rows")};
}

Geometry readGlossGeometry(const ZelMeasurementGeometryNode& node)
{
    // Shared by the checks of pickup, emitter and grid, so these failures look alike to the
    // caller.
    constexpr char kInvalid[] = "invalid gloss geometry";
    Aperture aperture = readAperture(node);
    const auto& pickup = require<container::ZelOrthographicViewNode>(node.find(nodes::kPickup), kInvalid);
    const auto& emitter = require<container::ZelDirectionalLightNode>(node.find(nodes::kEmitter), kInvalid);
    // Gloss is a single spot: the extents may be missing or 1, while a stored 0 or 2 is refused,
    // unlike in readGrid, which takes 0 for 1.
    for (const char* extent : {"Columns", "Rows"})
        if (uint32_t count; node.readDataset(extent, &count, 1) && count != 1)
            throw std::runtime_error(kInvalid);
    const Direction view = readDirection(pickup);
    // The pickup follows from the light inside makeGlossGeometry. The stored view only serves for
    // the comparison below and is not kept, so the result has the derived direction even where the
    // stored one is slightly off.
    Geometry geometry = makeGlossGeometry(readDirection(emitter), std::move(aperture));
    // A view from the far side, along the same line, counts as well.
    if (!areAlmostParallel(geometry.pickup, view) && !areAlmostParallel(geometry.pickup, -view))
        throw std::runtime_error("invalid pair of view and light directions for gloss geometry");
    return geometry;
}

IdealDiffuseIllumination readSphere(const container::ZelSphereGeometryNode& node, const Direction& pickup,
                                    bool isImage)
{
    const auto mode = nodes::readWord<SpecularComponentMode>(node, "Geometry");
    // Scanners with a dome measure reflection whatever they store, but for the specular part.
    if (!isImage && !mode.isListed())
        throw std::runtime_error("unsupported sphere geometry");
    // Only a spot can be a transmission; an image with the same word still counts as reflection.
    IdealDiffuseIllumination sphere{.isTransmission = !isImage && mode == SpecularComponentMode::Diffuse};
    const double apexAngle = readNumberOr(node, "SpecularExcludedApexAngle", 0);
    // The cone lies about the direction from which a mirror would send light into the pickup.
    // Without a positive angle there is no cone, though the mode excludes the specular part, and
    // an angle stored with another mode is ignored.
    if (mode == SpecularComponentMode::SpecularExcluded && apexAngle > 0)
        sphere.excludedCone = {mirrorAboutNormal(pickup), apexAngle};
    return sphere;
}

double readInclination(const container::ZelAnnularLightNode& node)
{
    // The remainder keeps the sign: 405 becomes 45 and -30 stays -30. A missing angle starts as
    // NAN, and the remainder of an infinite one is NAN as well, so the check below catches both.
    const double inclination = std::fmod(readNumberOr(node, "InclinationAngle", NAN), 360);
    if (std::isfinite(inclination))
        return inclination;
    throw std::runtime_error("unsupported directions");
}

Geometry readEmitterPickupGeometry(const ZelMeasurementGeometryNode& node)
{
    Geometry geometry{.emitter = {}, .pickup = {}, .aperture = readAperture(node), .grid = readGrid(node)};
    const auto& pickup =
        require<container::ZelOrthographicViewNode>(node.find(nodes::kPickup), "unsupported pickup geometry");
    // May be null. Then both casts below fail, and the require in the last branch throws.
    const container::ZelBaseNode* emitter = node.find(nodes::kEmitter);
    if (const auto* light = dynamic_cast<const container::ZelDirectionalLightNode*>(emitter)) {
        geometry.pickup = readDirection(pickup);
        geometry.emitter = SingleDirection{readDirection(*light)};
    } else if (const auto* ring = dynamic_cast<const container::ZelAnnularLightNode*>(emitter)) {
        // Light from all around looks the same from every azimuth.
        geometry.pickup = makeDirection(getPolarAngle(readDirection(pickup)), 0);
        geometry.emitter = IdealAnnularIllumination{readInclination(*ring)};
    } else {
        const auto& sphere =
            require<container::ZelSphereGeometryNode>(emitter, "unsupported emitter geometry");
        // The pickup has to be set before readSphere, which mirrors it to place the excluded cone.
        geometry.pickup = readDirection(pickup);
        geometry.emitter = readSphere(sphere, geometry.pickup, geometry.isImage());
    }
    if (geometry.isImage()) {
        if (geometry.aperture.shape != Aperture::Shape::Rectangle)
            throw std::runtime_error("unsupported aperture for image geometry");
        // Made anew from its size alone, so that the stored centre and name don't carry over to
        // images.
        geometry.aperture = makeRectangularAperture(geometry.aperture.width, geometry.aperture.height);
    }
    return geometry;
}

Illumination readIllumination(const ZelMeasurementGeometryNode& node)
{
    // A stored spectrum goes before the word in StandardIllumination, which isn't even read then.
    // With neither, the illumination stays empty and the geometry is still accepted.
    if (node.hasChild(kIlluminationSpectrum.name))
        return color::readSpectrum(node.find(kIlluminationSpectrum));
    const auto condition = nodes::readWord<nodes::MeasurementCondition>(node, "StandardIllumination");
    return condition.empty() ? Illumination() : condition;
}

} // namespace

Geometry readGeometry(const ZelMeasurementGeometryNode& node)
{
    // This comes before all other reading, so that nothing of a newer layout is interpreted.
    // Version 1.8.0 itself still passes.
    if (node.getVersion() > kHighestMeasurementVersion)
        throw std::runtime_error("unsupported geometry version");
    // Only the gloss word changes the path. Any other word, or none, leaves it to the emitter's
    // class to tell the kind of geometry.
    const auto standard = nodes::readWord<StandardGeometry>(node, "StandardGeometry");
    Geometry geometry = standard == StandardGeometry::AstmD523Gloss ? readGlossGeometry(node)
                                                                    : readEmitterPickupGeometry(node);
    geometry.illumination = readIllumination(node);
    // Replaces any name that the geometry was made with, by an empty one where the node has none.
    geometry.name = node.readWideStringDatasetOr("Name", {});
    return geometry;
}

} // namespace zel::measurement
