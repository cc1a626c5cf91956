/*
 * Checks descriptions of instruments: which geometries the models of a family offer, how a
 * description is put into words, compared and extended, and which pairs of directions a simulated
 * instrument covers. Geometries are held by pointer, so lookups and the preview geometry are
 * compared by identity with the entries of the list. Manufacturer, model and serial number make up
 * the identity of an instrument, whatever geometries it lists.
 */
#include "measurement/instrument_family.h"

#include <gtest/gtest.h>

#include "measurement/rusinkiewicz_device.h"

namespace zel::measurement {
namespace {

using Names = std::vector<std::wstring>;

Names namesOf(const std::vector<GeometryPointer>& geometries)
{
    Names names;
    for (const GeometryPointer& geometry : geometries)
        names.push_back(geometry->name);
    return names;
}

TEST(InstrumentTest, ModelsOfTheFamilyMeasureTheirGeometries)
{
    const Names qd56 = {L"45as-15", L"45as15", L"45as25", L"45as45", L"45as75", L"45as110"};
    // Each list extends the one before, to 6, 19 and 22 names. Their order matters because the
    // vectors are compared entry by entry.
    Names qd58 = qd56;
    for (const wchar_t* name : {L"45as25az90", L"45as25az-90", L"45as60az125.3", L"45as60az-125.3",
                                L"15as-15", L"15as15", L"15as-45", L"15as45", L"15as80", L"15as38.3az43",
                                L"15as38.3az-43", L"15as46.9az104.5", L"15as46.9az-104.5"})
        qd58.push_back(name);
    Names unofficial = qd58;
    for (const wchar_t* name : {L"45as0", L"15as-30", L"15as-5"})
        unofficial.push_back(name);

    const struct
    {
        DeviceDescription device;
        std::wstring model;
        Names geometries;
    } cases[] = {
        {makeQD5xDeviceDescription(QD5xModel(L"QD51_OEM"), {}), L"QD51", {L"45as25", L"45as45", L"45as75"}},
        {makeQD5xDeviceDescription(QD5xModel(L"QD52"), {}), L"QD52", {}},
        {makeQD5xDeviceDescription(QD5xModel(L"VW54"), {}), L"QD54", {qd56.begin() + 1, qd56.end()}},
        {makeQD5xDeviceDescription(QD5xModel(L"VT56"), {}), L"QD56", qd56},
        {makeQD5xDeviceDescription(QD5xModel(L"VT58"), {}), L"QD58", qd58},
        {makeQD5xDeviceDescription({}, {}), L"Unidentified QD5x", {}},
        {makeQD58UnofficialGeometriesDeviceDescription({}), L"Unidentified QD5x", unofficial},
    };
    for (const auto& [device, model, geometries] : cases) {
        SCOPED_TRACE(testing::PrintToString(model));
        EXPECT_EQ(device.model, model);
        EXPECT_EQ(namesOf(device.geometries), geometries);
        // For a model without geometries both sides are null; the next check tells that case from
        // a preview that was found.
        EXPECT_EQ(device.previewGeometry, device.findGeometry(L"45AS45"));
        EXPECT_EQ(device.previewGeometry != nullptr, !geometries.empty());
        // One hit for each name means that no geometry answers to the angles of another, not even
        // 45as25az90 to 45as25az-90.
        for (const GeometryPointer& geometry : device.geometries)
            EXPECT_EQ(device.findGeometries(geometry->name), std::vector{geometry});
    }
}

TEST(InstrumentTest, DescriptionsNameWhatIsKnown)
{
    const struct
    {
        DeviceDescription device;
        std::wstring text;
    } cases[] = {
        {{.kind = {}, .manufacturer = L"Maker", .model = L"M1", .serialNumber = L"42"}, L"Maker M1 S/N 42"},
        {{.kind = {}, .model = L"M1"}, L"M1"},
        {{.kind = {}, .serialNumber = L"42"}, L"unkown device S/N 42"},
        {{.kind = {}}, L"unkown device"},
    };
    for (const auto& [device, text] : cases)
        EXPECT_EQ(device.getDescription(), text);
}

TEST(InstrumentTest, EqualGeometriesAreAddedOnce)
{
    DeviceDescription device = makeQD5xDeviceDescription(QD5xModel::QD51, {});
    auto renamed = std::make_shared<Geometry>(*device.geometries[1]);
    renamed->name = L"centre";
    // Equality ignores the name, so the entry already in the list comes back and the renamed one
    // is not added.
    EXPECT_EQ(device.addGeometry(renamed), device.geometries[1]);
    auto unlit = std::make_shared<Geometry>(*renamed);
    unlit->illumination = {};
    EXPECT_EQ(device.addGeometry(unlit), unlit);
    // A geometry without illumination does not even equal itself, so this second call appends it
    // again: 3 + 2 = 5 entries.
    EXPECT_EQ(device.addGeometry(unlit), unlit);
    EXPECT_EQ(device.geometries.size(), 5u);

    auto image = std::make_shared<Geometry>(*unlit);
    image->grid = {2, 1};
    EXPECT_THROW(device.addGeometry(image), std::runtime_error); // it sees one spot at a time
    EXPECT_EQ(device.geometries.size(), 5u);
    // Another device takes the same image, so the refusal above comes from the instrument and not
    // from the geometry.
    EXPECT_EQ(DeviceDescription{.kind = {}}.addGeometry(image), image);
}

TEST(InstrumentTest, ReadingsCoverADiscOfTheInstrumentsOwnSize)
{
    using Kind = DeviceDescription::Kind;

    const struct
    {
        // The QD52 lists no geometries, so its diameter of 6 cannot come from one of them.
        DeviceDescription device;
        double diameter;
    } cases[] = {
        {{.kind = Kind::SingleAngle}, 4},
        {{.kind = Kind::MultiAngle}, 4},
        {{.kind = Kind::Sphere}, 15},
        {makeQD5xDeviceDescription(QD5xModel::QD52, {}), 6},
    };
    for (const auto& [device, diameter] : cases)
        EXPECT_TRUE(device.createAperture().equals(makeDiscAperture(diameter))) << diameter;
}

TEST(InstrumentTest, AnInstrumentIsItselfWhateverItMeasures)
{
    const DeviceDescription device = makeQD5xDeviceDescription(QD5xModel::QD54, L"42");
    DeviceDescription changed = device;
    changed.geometries.clear();
    changed.calibrationStandard = L"white tile";
    EXPECT_TRUE(device.equals(changed));
    for (auto text :
         {&DeviceDescription::manufacturer, &DeviceDescription::model, &DeviceDescription::serialNumber}) {
        // A new copy for each member, so that a single difference has to be enough.
        DeviceDescription other = device;
        (other.*text) += L"b";
        EXPECT_FALSE(device.equals(other)) << testing::PrintToString(other.getDescription());
    }
}

TEST(InstrumentTest, SimulatedInstrumentCoversThePairsOfDirections)
{
    // Half angles go in steps of 90 / 200 = 0.45 degrees and difference angles in steps of 9, and
    // a pair is kept while their sum is at most 75. Over j = 0 to 8 that gives 167 + 147 + ... + 7
    // = 783 pairs.
    const DeviceDescription device = makeRusinkiewiczDeviceDescription({200, 10, 1}, 75);
    EXPECT_EQ(device.extraTexts[0],
              L"Simulated (#thetaHalf 200, #thetaDiff 10, #phiDiff 1, #athresh 75.000000)");
    // Half angle i / 200 and difference angle j / 10 of 90 degrees: all (i, j) with i + 20 j <= 166.
    ASSERT_EQ(device.geometries.size(), 783u);
    EXPECT_EQ(device.geometries.front()->name, L"V0_L0");
    EXPECT_EQ(device.geometries.back()->name, L"V166_L0");
    EXPECT_EQ(device.previewGeometry, device.geometries.front());
    EXPECT_EQ(device.geometries.front()->aperture.name, L"4.0 mm");

    const struct
    {
        const wchar_t* name;
        // In V1_L1 the light is at 0.45 + 9 = 9.45 degrees and the view at 9 - 0.45 = 8.55 on the
        // other side. With the half vector on the normal, as in V0_L1, the pair spreads along y
        // instead.
        Direction light, view;
    } cases[] = {
        {L"V0_L0", makeDirection(0, 0), makeDirection(0, 0)},
        {L"V0_L1", makeDirection(9, 90), makeDirection(9, -90)},
        {L"V1_L1", makeDirection(9.45, 0), makeDirection(8.55, 180)},
    };
    for (const auto& [name, light, view] : cases) {
        const GeometryPointer geometry = device.findGeometry(name);
        ASSERT_TRUE(geometry);
        EXPECT_LT((std::get<SingleDirection>(geometry->emitter).direction - light).norm(), 1e-5);
        EXPECT_LT((geometry->pickup - view).norm(), 1e-5);
    }

    // The number after L also runs over the steps of phi. All four are kept although the
    // difference angle is 0 and light and view coincide, and a half angle of 45 still lies within
    // the limit of 45.
    const Names turned = namesOf(makeRusinkiewiczDeviceDescription({2, 1, 4}, 45).geometries);
    EXPECT_EQ(turned,
              (Names{L"V0_L0", L"V0_L1", L"V0_L2", L"V0_L3", L"V1_L0", L"V1_L1", L"V1_L2", L"V1_L3"}));
    // A count of 0 in any of the three places leaves no geometry to preview.
    for (const RusinkiewiczSteps& none : {RusinkiewiczSteps{0, 1, 1}, {1, 0, 1}, {1, 1, 0}})
        EXPECT_FALSE(makeRusinkiewiczDeviceDescription(none, 75).previewGeometry);
}

} // namespace
} // namespace zel::measurement
