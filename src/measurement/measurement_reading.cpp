/*
 * Reads a stored measurement with its instrument, geometries and samples. readMeasurement refuses
 * newer versions, then lets a MeasurementReader do the work and turns its exceptions into an
 * UnsupportedMeasurement. The reader fills the device first and notes which geometry each node
 * became; the samples then look up their geometry in that map, so that samples linked to one node
 * share one object.
 */
#include "measurement/measurement_reading.h"

#include <algorithm>
#include <stdexcept>
#include <unordered_map>

#include "container/format_version.h"
#include "container/material_node.h"
#include "container/node_paths.h"
#include "measurement/geometry_names.h"
#include "measurement/geometry_reading.h"
#include "measurement/sample_reading.h"

namespace zel::measurement {

namespace {

using container::ZelDeviceSpecNode;
using container::ZelMeasurementGeometryNode;
using container::ZelMeasurementNode;

/// Reads the instrument of a measurement and each geometry once, however many samples link to them.
class MeasurementReader
{
public:
    // The node is kept by reference and has to outlive the reader. A link to something other than
    // a device spec is refused here, so the other methods can use deviceNode_ without a check.
    explicit MeasurementReader(const ZelMeasurementNode& node)
        : node_(node), deviceNode_(findLinked<ZelDeviceSpecNode>(node, "Instrument"))
    {
        if (!deviceNode_)
            throw std::runtime_error("invalid instrument node link");
    }

    // Meant for one call per reader: a second would fill the same device again, which the first
    // measurement already shares.
    Measurement read()
    {
        // Has to come before the samples, whose geometries are looked up among those of the
        // device.
        readDevice();
        Measurement measurement{.name = node_.readWideStringDatasetOr("Name", {}), .device = device_};
        node_.readTimestampDataset("datetime", measurement.time);
        const auto* samples = node_.find(container::kMeasurementSamples);
        if (!samples)
            throw std::runtime_error("missing sample enumeration node");
        for (size_t i = 0; i < samples->getNumChildren(); ++i) {
            const auto* sample = samples->getElement(i);
            // One bad element refuses the whole measurement instead of being skipped. The message
            // counts from 0.
            if (!sample)
                throw std::runtime_error("invalid node " + std::to_string(i) + " in sample enumeration");
            measurement.samples.push_back(
                std::make_shared<Sample>(readSample(*sample, readSampleGeometry(*sample))));
        }
        return measurement;
    }

private:
    template <class Node>
    static const Node* findLinked(const container::ZelBaseNode& holder, const char* link)
    {
        // A target of another class gives null, just like no target, so callers need a single
        // check.
        return dynamic_cast<const Node*>(container::resolveLinkDataset(holder, link));
    }

    static DeviceDescription::Kind kindOf(const ZelDeviceSpecNode& node)
    {
        if (dynamic_cast<const container::ZelSingleAngleDeviceSpecNode*>(&node))
            return DeviceDescription::Kind::SingleAngle;
        if (dynamic_cast<const container::ZelMultiAngleDeviceSpecNode*>(&node))
            return DeviceDescription::Kind::MultiAngle;
        if (dynamic_cast<const container::ZelSphereGeometryDeviceSpecNode*>(&node))
            return DeviceDescription::Kind::Sphere;
        throw std::runtime_error("unsupported device spec node type");
    }

    void readDevice()
    {
        if (deviceNode_->getVersion() > kHighestMeasurementVersion)
            throw std::runtime_error("unsupported device spec version");
        device_->kind = kindOf(*deviceNode_);
        device_->manufacturer = deviceNode_->readWideStringDatasetOr("Manufacturer", {});
        device_->model = deviceNode_->readWideStringDatasetOr("Model", {});
        device_->serialNumber = deviceNode_->readWideStringDatasetOr("SerialNumber", {});
        device_->calibrationStandard = deviceNode_->readWideStringDatasetOr("CalibrationStandard", {});
        if (device_->kind == DeviceDescription::Kind::Sphere) {
            // Clears the defaults of 75 and 20, so that they can't pass for stored radii where a
            // sphere instrument has none.
            device_->sphereRadius = device_->sphereOpeningRadius = 0;
            deviceNode_->readDataset("SphereRadiusMM", &device_->sphereRadius, 1);
            deviceNode_->readDataset("SphereOpeningRadiusMM", &device_->sphereOpeningRadius, 1);
        }

        const auto* preview = findLinked<ZelMeasurementGeometryNode>(*deviceNode_, "PreviewGeometry");
        const auto* geometries = deviceNode_->find(nodes::kGeometries);
        if (!geometries)
            throw std::runtime_error("missing geometry collection node");
        for (size_t i = 0; i < geometries->getNumChildren(); ++i) {
            const auto* node =
                dynamic_cast<const ZelMeasurementGeometryNode*>(geometries->getChildByIndex(i));
            if (!node)
                throw std::runtime_error("invalid node " + std::to_string(i) + " in geometry collection");
            const auto geometry = std::make_shared<Geometry>(readGeometry(*node));
            // The same pointer comes back only if the geometry was new. Otherwise the node maps to
            // an equal one of the device if that answers to its name, and keeps its own object if
            // not: a second "45as45" is shared, but an equal geometry called "Front" stays
            // separate, so that its samples don't lose the name.
            const bool isNew = device_->addGeometry(geometry) == geometry;
            geometries_[node] = isNew ? geometry : findInDevice(geometry);
            // Takes the geometry as read from the linked node, with its own name, even where the
            // device kept an equal one instead.
            if (node == preview)
                device_->previewGeometry = geometry;
        }
        // A preview from outside the collection is read by itself and doesn't join the geometries
        // of the device.
        if (preview && !device_->previewGeometry)
            device_->previewGeometry = std::make_shared<Geometry>(readGeometry(*preview));
    }

    GeometryPointer readSampleGeometry(const container::ZelMeasurementSampleNode& sample)
    {
        const auto* node = findLinked<ZelMeasurementGeometryNode>(sample, "Geometry");
        if (!node)
            throw std::runtime_error("invalid geometry node link");
        // A node seen for the first time gets a null entry, which marks it as not yet read. The
        // reference stays valid and puts the result straight into the map, so the next sample with
        // this link skips the reading.
        GeometryPointer& geometry = geometries_[node];
        if (!geometry) {
            geometry = std::make_shared<Geometry>(readGeometry(*node));
            // Only nodes beneath the instrument are matched with its geometries. One from
            // elsewhere keeps its own object, even if it equals one of them.
            if (deviceNode_->isSelfOrAncestorOf(node))
                geometry = findInDevice(geometry);
        }
        return geometry;
    }

    /// The instrument's own geometry of that name where it has one, or else the given one.
    GeometryPointer findInDevice(const GeometryPointer& geometry) const
    {
        // Equality alone isn't enough, as it may hold between geometries of different names.
        const auto own = std::ranges::find_if(device_->geometries, [&](const GeometryPointer& candidate) {
            return geometry->equals(*candidate) && matchesName(*candidate, geometry->name);
        });
        return own == device_->geometries.end() ? geometry : *own;
    }

    const ZelMeasurementNode& node_;
    const ZelDeviceSpecNode* const deviceNode_;
    // Open to changes only through the reader; the measurement gets it as a pointer to const.
    const std::shared_ptr<DeviceDescription> device_ = std::make_shared<DeviceDescription>();
    // Keyed by the address of the node, not by content, so two equal nodes have two entries, which
    // may hold the same geometry.
    std::unordered_map<const ZelMeasurementGeometryNode*, GeometryPointer> geometries_;
};

} // namespace

AnyMeasurement readMeasurement(const ZelMeasurementNode& node)
{
    const container::Version version = node.getVersion();
    // Reads the name anew rather than from the reader, since it is needed even when the reader
    // couldn't be made.
    const auto unsupported = [&](std::string reason) {
        return UnsupportedMeasurement{node.readWideStringDatasetOr("Name", L"Unnamed"), std::move(reason)};
    };
    // Decided before a reader exists, so that of a newer node only version and name are looked at.
    if (version > kHighestMeasurementVersion)
        return unsupported("measurement node version " + container::versionToString(version, true) +
                           "is not supported"); // as hosts know it
    // Covers the constructor as well as read(). A failure costs the whole measurement, and the
    // caller gets the reason as a value instead of an exception.
    try {
        return MeasurementReader(node).read();
    } catch (const std::exception& failure) {
        return unsupported(failure.what());
    }
}

} // namespace zel::measurement
