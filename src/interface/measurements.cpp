/*
 * Gives hosts measurement and instrument objects as thin wrappers around records that are read
 * once. Measurement::create reads the whole node up front into a shared, constant variant, and the
 * getters answer from that record without going back to the node. Most of them first ask
 * supported(), which is null when the variant holds an unsupported measurement, and then return
 * zero, null or false. Name and version stay available in that case. Samples and instruments come
 * out as new wrapper objects that the caller has to destroy.
 */
#include <zel/decoding/measurements.h>

#include <chrono>

#include "base/image_resampling.h"
#include "interface/frame.h"
#include "interface/handles.h"
#include "interface/measured_objects.h"
#include "interface/text_output.h"
#include "measurement/sample_conversion.h"

namespace zel::decoding::v1_9 {

using namespace interface;

namespace {

/// Null for a measurement that the library doesn't support.
const measurement::Measurement* supported(const Measurement& object)
{
    // The result points into the variant that the record shares, so it must not outlive the object
    // that it was taken from.
    return std::get_if<measurement::Measurement>(recordOf(object).measurement.get());
}

/// Null for an index that there isn't.
measurement::SamplePointer findPreviewSample(const Measurement& object, int index)
{
    const auto* own = supported(object);
    // An unsupported measurement gets an empty list, so that the range check below turns down
    // every index and needs no case of its own.
    const auto samples = own ? own->getPreviewSamples() : std::vector<measurement::SamplePointer>();
    return index >= 0 && static_cast<size_t>(index) < samples.size() ? samples[index] : nullptr;
}

/// Such as "2021-03-04T05:06:07Z", from seconds since 1970. Empty for earlier times.
std::string formatTime(int64_t seconds)
{
    if (seconds < 0)
        return {};
    // Splits the time into a whole day and the rest within it. 1614834367 s is day 18690, which is
    // 2021-03-04, and 18367 s, which are 05:06:07.
    const std::chrono::sys_seconds time{std::chrono::seconds(seconds)};
    const auto day = std::chrono::floor<std::chrono::days>(time);
    const std::chrono::year_month_day date(day);
    const std::chrono::hh_mm_ss clock(time - day);
    char text[32];
    // The text has 20 characters for years up to 9999, which leaves room in the 32 bytes for a
    // longer year and the terminator.
    std::snprintf(text, sizeof text, "%04d-%02u-%02uT%02d:%02d:%02dZ", static_cast<int>(date.year()),
                  static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()),
                  static_cast<int>(clock.hours().count()), static_cast<int>(clock.minutes().count()),
                  static_cast<int>(clock.seconds().count()));
    return text;
}

} // namespace

Measurement* Measurement::create(ZelMeasurementHandle* hZelMeasurement)
{
    // The return type is spelled out because the branches return a null pointer and a pointer to
    // the derived Measured type, from which none could be deduced.
    return guarded<Measurement*>("Measurement::create", nullptr, [&]() -> Measurement* {
        const auto* node = nodeOf(hZelMeasurement);
        if (!node)
            return nullptr;
        // A node without a version of its own gets the one that getRequiredVersion works out from
        // its contents.
        const auto version = node->hasVersion() ? node->getVersion() : nodes::getRequiredVersion(*node);
        auto read = std::make_shared<const measurement::AnyMeasurement>(measurement::readMeasurement(*node));
        // An unsupported measurement is logged but still becomes an object. The host can then show
        // its name and learn from isSupported() why the other getters have nothing to give.
        if (const auto* unsupported = std::get_if<measurement::UnsupportedMeasurement>(read.get()))
            ZEL_LOG(base::zelLogger, Warning,
                    "Measurement \"" << unsupported->name << "\" is not supported: " << unsupported->reason);
        // The object takes a share of the variant, so it stays usable without the local pointer.
        // The caller owns the object and gives it back through destroy.
        return new Measured<Measurement>({version, std::move(read)});
    });
}

Measurement& Measurement::operator=(const Measurement& other)
{
    return assign(*this, other);
}

void Measurement::destroy(Measurement** ppMeasurement)
{
    destroyObject(ppMeasurement);
}

void Measurement::destroy()
{
    destroyObject(this);
}

int Measurement::getName(wchar_t* sBuffer, int iBufferSize) const
{
    return guarded("Measurement::getName", 0, [&] {
        // Visiting makes the name available for supported and unsupported measurements alike, so
        // every alternative of the variant needs a member called name. The explicit return type
        // keeps it a reference, where a plain auto would copy the string.
        const std::wstring& name = std::visit([](const auto& own) -> const std::wstring& { return own.name; },
                                              *recordOf(*this).measurement);
        return writeWideStringToBuffer(sBuffer, iBufferSize, name);
    });
}

bool Measurement::getVersion(int& iMajor, int& iMinor, int& iRevision) const
{
    const container::Version& version = recordOf(*this).version;
    // A version below 0.1.0 counts as none. The three outputs then keep what the caller had in
    // them.
    if (version < container::Version{0, 1, 0})
        return false;
    iMajor = version.major;
    iMinor = version.minor;
    iRevision = version.revision;
    return true;
}

bool Measurement::isSupported() const
{
    return supported(*this) != nullptr;
}

int Measurement::getDateTime(char* sBuffer, int iBufferSize) const
{
    return guarded("Measurement::getDateTime", 0, [&] {
        constexpr int64_t kTicksPerSecond = 10'000'000;
        const auto* own = supported(*this);
        // The record counts in ticks of 100 ns, and the fraction of a second is dropped:
        // 16148343679999999 ticks give 1614834367 s.
        const std::string text = own ? formatTime(own->time / kTicksPerSecond) : std::string();
        // Without a time there is nothing to write, so the buffer isn't touched. This covers both
        // an unsupported measurement and a time that formatTime turns down.
        return text.empty() ? 0 : writeNarrowStringToBuffer(sBuffer, iBufferSize, text);
    });
}

// Creates a new object on each call, even for the same instrument, so every result needs its own
// destroy.
Instrument* Measurement::getInstrument() const
{
    return guarded<Instrument*>("Measurement::getInstrument", nullptr, [&] {
        const auto* own = supported(*this);
        return own ? new Measured<Instrument>(own->device) : nullptr;
    });
}

int Measurement::getNumSamples() const
{
    return guarded("Measurement::getNumSamples", 0, [&] {
        const auto* own = supported(*this);
        return own ? checkedCount(own->samples.size()) : 0;
    });
}

MeasurementSample* Measurement::getSample(int iSampleIndex) const
{
    return guarded<MeasurementSample*>("Measurement::getSample", nullptr, [&] {
        const auto* own = supported(*this);
        // The negative test comes before the cast, so the comparison with the size deals only in
        // real positions. A valid index gives a new wrapper around the stored sample, which the
        // caller destroys.
        return own && iSampleIndex >= 0 && static_cast<size_t>(iSampleIndex) < own->samples.size()
                   ? new Measured<MeasurementSample>(own->samples[iSampleIndex])
                   : nullptr;
    });
}

int Measurement::getNumPreviewSamples() const
{
    return guarded("Measurement::getNumPreviewSamples", 0, [&] {
        const auto* own = supported(*this);
        // Counts the same list that findPreviewSample indexes, so the valid preview indices run
        // from 0 to this count less one. They are not indices for getSample, which uses the full
        // list of samples.
        return own ? checkedCount(own->getPreviewSamples().size()) : 0;
    });
}

bool Measurement::getPreviewImageInfo(int iPreviewIndex, int& iWidth, int& iHeight) const
{
    return guarded("Measurement::getPreviewImageInfo", false, [&] {
        const auto sample = findPreviewSample(*this, iPreviewIndex);
        if (!sample)
            return false;
        // These are the extents of the sample's own values. A host may ask getPreviewImage for
        // another size, as that one scales. An index that isn't found leaves both outputs
        // unchanged.
        iWidth = checkedCount(sample->values->width());
        iHeight = checkedCount(sample->values->height());
        return true;
    });
}

// Renders a preview in any positive size, in the colour space and orientation that the host names.
// The buffer's length isn't passed in, so the caller must provide room for iWidth * iHeight pixels
// with all their channels: 256 x 128 with three channels takes 98304 floats.
bool Measurement::getPreviewImage(int iPreviewIndex, const char* sTargetColorSpace, float* pImage, int iWidth,
                                  int iHeight, int iTextureOrigin) const
{
    return guarded("Measurement::getPreviewImage", false, [&] {
        const auto sample = findPreviewSample(*this, iPreviewIndex);
        // A missing sample is an ordinary false and is settled before the other arguments are
        // looked at. Bad arguments go through require instead, each with a message that names the
        // parameter.
        if (!sample)
            return false;
        require(pImage, "Invalid value for pImage");
        require(iWidth > 0 && iHeight > 0, "Invalid value for iWidth / iHeight");
        const auto origin = base::TextureOrigin::fromValue(iTextureOrigin);
        require(!origin.empty(), "Invalid value for iTextureOrigin");
        // A null name is handled like one that can't be parsed, so both end at the same message
        // below.
        const auto target =
            sTargetColorSpace ? color::parseColorSpaceString(sTargetColorSpace, false) : std::nullopt;
        require(target.has_value(), "Invalid value for sTargetColorSpace");

        // What shrinks does so before its colours are converted. What grows is turned around before: that
        // shifts it by half a texel.
        const auto picture = items::transformPreviewImage(
            measurement::renderSamplePreview(*sample, iWidth, iHeight), *target, origin);
        require(picture.has_value(), "Invalid/unsupported color space transformation");
        base::Image<float> resized;
        // The copy below relies on this step for the exact size that the host asked for, whatever
        // size the rendering had.
        base::resizeImage(*picture, iWidth, iHeight, resized);
        std::copy(resized.data(), resized.dataEnd(), pImage);
        return true;
    });
}

Instrument& Instrument::operator=(const Instrument& other)
{
    return assign(*this, other);
}

void Instrument::destroy(Instrument** ppInstrument)
{
    destroyObject(ppInstrument);
}

void Instrument::destroy()
{
    destroyObject(this);
}

int Instrument::getManufacturer(wchar_t* sBuffer, int iBufferSize) const
{
    return guarded("Instrument::getManufacturer", 0, [&] {
        return writeWideStringToBuffer(sBuffer, iBufferSize, recordOf(*this)->manufacturer);
    });
}

int Instrument::getModel(wchar_t* sBuffer, int iBufferSize) const
{
    return guarded("Instrument::getModel", 0,
                   [&] { return writeWideStringToBuffer(sBuffer, iBufferSize, recordOf(*this)->model); });
}

int Instrument::getSerialNumber(wchar_t* sBuffer, int iBufferSize) const
{
    return guarded("Instrument::getSerialNumber", 0, [&] {
        return writeWideStringToBuffer(sBuffer, iBufferSize, recordOf(*this)->serialNumber);
    });
}

int Instrument::getCalibrationStandard(wchar_t* sBuffer, int iBufferSize) const
{
    return guarded("Instrument::getCalibrationStandard", 0, [&] {
        return writeWideStringToBuffer(sBuffer, iBufferSize, recordOf(*this)->calibrationStandard);
    });
}

bool Instrument::getInstrumentClass(char* sBuffer, int iBufferSize) const
{
    return guarded("Instrument::getInstrumentClass", false, [&] {
        // The position in this list is the numeric value of kind: 0 gives "SingleAngle" and 2
        // gives "Sphere". A new kind needs its name here at the matching position, and reordering
        // the enumeration means reordering the list.
        constexpr const char* kNames[] = {"SingleAngle", "MultiAngle", "Sphere"};
        return writeStringToBuffer(sBuffer, iBufferSize, kNames[static_cast<int>(recordOf(*this)->kind)]);
    });
}

} // namespace zel::decoding::v1_9
