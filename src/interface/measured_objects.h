#pragma once

#include <utility>

#include <zel/decoding/measurements.h>

#include "container/version.h"
#include "measurement/measurement_reading.h"

namespace zel::decoding::v1_9 {

// What stands behind the objects of measurements that hosts get: a few shared pointers.

struct VersionedMeasurement
{
    container::Version version;
    std::shared_ptr<const measurement::AnyMeasurement> measurement;
};

struct GeometryPosition
{
    measurement::GeometryPointer geometry;
    uint64_t row, column;
};

// Declared only, to tell which record belongs to which class.
VersionedMeasurement recordBehind(const Measurement&);
measurement::DevicePointer recordBehind(const Instrument&);
measurement::SamplePointer recordBehind(const MeasurementSample&);
GeometryPosition recordBehind(const MeasurementGeometry&);

template <class Exported>
struct Measured final : Exported
{
    using Record = decltype(recordBehind(std::declval<const Exported&>()));

    explicit Measured(Record record) : record(std::move(record)) {}

    Record record;
};

template <class Exported>
const auto& recordOf(const Exported& object)
{
    return static_cast<const Measured<Exported>&>(object).record;
}

// The exported operations that are the same for all of them.

template <class Exported>
Exported& assign(Exported& object, const Exported& other)
{
    static_cast<Measured<Exported>&>(object).record = recordOf(other);
    return object;
}

template <class Exported>
void destroyObject(Exported* object)
{
    // Hosts call this on null pointers too. Compilers take it that they don't, and would drop the test.
    Exported* volatile self = object;
    delete static_cast<Measured<Exported>*>(self);
}

template <class Exported>
void destroyObject(Exported** object)
{
    if (object)
        destroyObject(std::exchange(*object, nullptr));
}

} // namespace zel::decoding::v1_9
