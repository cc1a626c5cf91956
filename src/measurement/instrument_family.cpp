/*
 * Builds descriptions of the QD5x family from one table of angles. Each row carries the smallest
 * range that includes it, and makeDevice takes the rows up to the range asked for, in table order.
 * The public functions only choose a model name and a range.
 */
#include "measurement/instrument_family.h"

#include "measurement/named_geometries.h"

namespace zel::measurement {

namespace {

/// Each range of geometries holds those before it.
enum class Range { None, QD51, QD54, QD56, QD58, Unofficial };

constexpr struct
{
    BidirectionalAngles angles;
    // Compared by the order of the enumerators, so a new range has to stand at its place in size.
    // QD51 gets 3 rows, QD54 gets 5, QD56 gets 6 and QD58 gets 19.
    Range smallest;
} kGeometries[] = {
    {{45, -15, 0}, Range::QD56},       {{45, 15, 0}, Range::QD54},      {{45, 25, 0}, Range::QD51},
    {{45, 45, 0}, Range::QD51},        {{45, 75, 0}, Range::QD51},      {{45, 110, 0}, Range::QD54},
    {{45, 25, 90}, Range::QD58},       {{45, 25, -90}, Range::QD58},    {{45, 60, 125.3}, Range::QD58},
    {{45, 60, -125.3}, Range::QD58},   {{15, -15, 0}, Range::QD58},     {{15, 15, 0}, Range::QD58},
    {{15, -45, 0}, Range::QD58},       {{15, 45, 0}, Range::QD58},      {{15, 80, 0}, Range::QD58},
    {{15, 38.3, 43}, Range::QD58},     {{15, 38.3, -43}, Range::QD58},  {{15, 46.9, 104.5}, Range::QD58},
    {{15, 46.9, -104.5}, Range::QD58}, {{45, 0, 0}, Range::Unofficial}, {{15, -30, 0}, Range::Unofficial},
    {{15, -5, 0}, Range::Unofficial},
};

GeometryPointer makeGeometry(const BidirectionalAngles& angles, const Aperture& aperture)
{
    using nodes::MeasurementCondition;
    // The name comes from the angles, which lets makeDevice find its preview geometry by text.
    Geometry geometry = makeMultiAngleGeometry(angles, aperture, formatAngles(angles));
    geometry.illumination = MeasurementCondition(MeasurementCondition::Incandescent);
    return std::make_shared<Geometry>(std::move(geometry));
}

DeviceDescription makeDevice(const wchar_t* model, std::wstring serialNumber, Range range)
{
    // The family flag must be set before the loop, as createAperture depends on it: with it the
    // disc is 6, without it 4.
    DeviceDescription device{.kind = DeviceDescription::Kind::MultiAngle,
                             .manufacturer = L"Kelmora Instruments",
                             .model = model,
                             .serialNumber = std::move(serialNumber),
                             .isQD5x = true};
    // Rows are appended without the search for equals in addGeometry, so the table itself has to
    // be free of duplicates.
    for (const auto& [angles, smallest] : kGeometries)
        if (smallest <= range)
            device.geometries.push_back(makeGeometry(angles, device.createAperture()));
    // Part of the smallest range that has rows, and so found for each range but None, where the
    // preview stays null.
    device.previewGeometry = device.findGeometry(L"45as45");
    return device;
}

constexpr wchar_t kUnidentified[] = L"Unidentified QD5x";

} // namespace

DeviceDescription makeQD5xDeviceDescription(QD5xModel model, std::wstring serialNumber)
{
    switch (model.value()) {
    case QD5xModel::QD51:
    case QD5xModel::QD51B:
    case QD5xModel::QD51Oem:
        return makeDevice(L"QD51", std::move(serialNumber), Range::QD51);
    // Known by name, but without geometries, like an unidentified model.
    case QD5xModel::QD52:
        return makeDevice(L"QD52", std::move(serialNumber), Range::None);
    case QD5xModel::QD54:
    case QD5xModel::VT54:
    case QD5xModel::VW54:
        return makeDevice(L"QD54", std::move(serialNumber), Range::QD54);
    case QD5xModel::QD56:
    case QD5xModel::VT56:
        return makeDevice(L"QD56", std::move(serialNumber), Range::QD56);
    case QD5xModel::QD58:
    case QD5xModel::VT58:
        return makeDevice(L"QD58", std::move(serialNumber), Range::QD58);
    default:
        return makeDevice(kUnidentified, std::move(serialNumber), Range::None);
    }
}

DeviceDescription makeQD58UnofficialGeometriesDeviceDescription(std::wstring serialNumber)
{
    // The last range, and so the whole table of 22 rows.
    return makeDevice(kUnidentified, std::move(serialNumber), Range::Unofficial);
}

} // namespace zel::measurement
