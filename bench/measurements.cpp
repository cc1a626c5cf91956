// Measurements through the exported classes, beside what bounds them: bare reads of their images, and the
// bare matrix of a colour conversion.

#include <fstream>

#include <benchmark/benchmark.h>

#include "interface/handles.h"
#include "interface/measured_objects.h"
#include "support/counted_allocations.h"
#include "support/measurement_builder.h"
#include "support/opened_file.h"

namespace {

using namespace zel;
using decoding::v1_9::Measured;
using decoding::v1_9::MeasurementSample;
using ExportedMeasurement = decoding::v1_9::Measurement;

// An image of three channels takes 2048 * 2048 * 3 * 4 = 50,331,648 bytes, and the ten of them
// 503,316,480.
constexpr uint64_t kSize = 2048;
constexpr int kNumImages = 10;

// Starts from the same seed in each call, so equal counts give equal values, multiples of 1/256
// from 0 to 255/256.
std::vector<float> makeNoise(size_t count)
{
    std::vector<float> values(count);
    uint32_t state = 1;
    for (float& value : values)
        value = static_cast<float>((state = state * 1664525 + 1013904223) >> 24) / 256;
    return values;
}

// Opens the first measurement of the file. The caller has to destroy the result.
ExportedMeasurement* create(test::OpenedFile& file)
{
    return ExportedMeasurement::create(interface::handleOn<interface::ZelMeasurementHandle>(
        &file.get<container::ZelMeasurementNode>("@Materials/Fabric/@Measurements/0")));
}

/// Ten samples that each have an image.
test::OpenedFile& images()
{
    // Built at first use and shared by the two benchmarks of images, which fetch it before their
    // loops to keep the writing out of the times.
    static test::OpenedFile file = [] {
        test::ZelFileBuilder builder;
        test::MeasurementBuilder measurement(builder);
        measurement.addGeometry("image", {.columns = kSize, .rows = kSize});
        const std::vector<float> values = makeNoise(kSize * kSize * 3);
        for (int i = 0; i < kNumImages; ++i)
            measurement.addSample("image",
                                  {.width = kSize, .height = kSize, .values = values, .colorSpec = "sRGB,E"});
        return test::OpenedFile(builder, true);
    }();
    return file;
}

void readImagesBare(benchmark::State& state)
{
    test::OpenedFile& file = images();
    for (auto _ : state) {
        // Keeps the ten images until the pass ends, as many as the measurement has samples,
        // instead of reusing one buffer.
        std::vector<std::unique_ptr<float[]>> read;
        for (int i = 0; i < kNumImages; ++i) {
            // Left uninitialised, so that the memory is written once, by HDF5.
            read.push_back(std::make_unique_for_overwrite<float[]>(kSize * kSize * 3));
            const auto& image = file.get("@Materials/Fabric/@Resources/Value" + std::to_string(i));
            const hid_t data = H5Dopen2(image.group(), "Data", H5P_DEFAULT);
            H5Dread(data, H5T_NATIVE_FLOAT, H5S_ALL, H5S_ALL, H5P_DEFAULT, read.back().get());
            H5Dclose(data);
        }
    }
}
BENCHMARK(readImagesBare)->Unit(benchmark::kMillisecond);

// The second number in statm is the count of resident pages, taken here as 4096 bytes each. Where
// the file can't be opened, the result is 0.
double usedMemory()
{
    std::ifstream status("/proc/self/statm");
    double total = 0, resident = 0;
    status >> total >> resident;
    return resident * 4096;
}

void createFromImages(benchmark::State& state)
{
    test::OpenedFile& file = images();
    double kept = 0;
    for (auto _ : state) {
        const double before = usedMemory();
        ExportedMeasurement* measurement = create(file);
        // Taken before destroy, while the measurement still holds its memory. Each pass overwrites
        // the figure, so the counter shows the last one.
        kept = usedMemory() - before;
        if (measurement->getNumSamples() != kNumImages)
            state.SkipWithError("the images can't be read");
        measurement->destroy();
    }
    // A result of 1 means as much memory as the pixels take as floats.
    state.counters["kept/data"] = kept / (kNumImages * kSize * kSize * 3 * sizeof(float));
}
BENCHMARK(createFromImages)->Unit(benchmark::kMillisecond);

/// With as many geometries as samples.
test::OpenedFile makeManySamples(int64_t count)
{
    test::ZelFileBuilder builder;
    test::MeasurementBuilder measurement(builder);
    for (int64_t i = 0; i < count; ++i) {
        // Runs from 0 to just below 1.5 radians, about 86 degrees, so the light stays above the
        // surface and no two geometries are alike. With 500 samples the step is 0.003.
        const double angle = 1.5 * static_cast<double>(i) / static_cast<double>(count);
        measurement.addGeometry(std::to_string(i), {.light = {std::sin(angle), 0, std::cos(angle)}});
        measurement.addSample(std::to_string(i), {.values = {1, 1, 1}, .colorSpec = "sRGB,E"});
    }
    return test::OpenedFile(builder, true);
}

void createFromGeometries(benchmark::State& state)
{
    for (auto _ : state) {
        // Writing the file isn't timed, but closing it is, since it goes out of scope after the
        // timer has resumed.
        state.PauseTiming();
        test::OpenedFile file = makeManySamples(state.range(0));
        state.ResumeTiming();
        create(file)->destroy();
    }
}
// Ten times the geometries show whether the cost grows faster than their number. The count of
// passes is fixed because each one writes its file anew, outside the time that the library would
// go by.
BENCHMARK(createFromGeometries)->Unit(benchmark::kMillisecond)->Arg(500)->Arg(5000)->Iterations(3);

/// A sample of 2048 x 2048 pixels.
measurement::SamplePointer makeSample(measurement::SampleColorSpec colorSpec)
{
    // Has to be read before the specification is moved into the sample below. Three channels make
    // about 50 MB, the 31 of a spectrum about 520 MB, and the noise takes as much again until it
    // is copied.
    const uint64_t numChannels = measurement::getNumChannels(colorSpec);
    auto values = std::make_shared<base::Image<float>>(kSize, kSize, 1, numChannels);
    std::ranges::copy(makeNoise(values->numValues()), values->data());
    return std::make_shared<measurement::Sample>(
        measurement::Sample{.kind = measurement::Sample::Kind::Reflectance,
                            .geometry = std::make_shared<measurement::Geometry>(measurement::Geometry{
                                .emitter = measurement::SingleDirection{measurement::makeDirection(45, 0)},
                                .pickup = measurement::makeDirection(0, 0),
                                .aperture = measurement::makeRectangularAperture(20, 20),
                                .grid = {kSize, kSize}}),
                            .colorSpec = std::move(colorSpec),
                            .values = std::move(values)});
}

const measurement::Sample& colorSample()
{
    static const measurement::SamplePointer sample = makeSample(base::kIdentityMatrix3);
    return *sample;
}

// Fits into one row or column of the 2048 x 2048 sample.
constexpr int kNumPixels = 1024;

void convertPixelsBare(benchmark::State& state)
{
    // Worked out once before the loop, which leaves nine multiplications and the loads for each
    // pixel.
    const base::Matrix3 matrix =
        color::getTrichromaticConversionMatrix(*color::defaultXyzColorSpec(), *color::defaultSrgbColorSpec());
    const float* values = colorSample().values->data();
    for (auto _ : state)
        for (int i = 0; i < kNumPixels; ++i) {
            const auto color =
                base::multiplyVector3({values[3 * i], values[3 * i + 1], values[3 * i + 2]}, matrix);
            benchmark::DoNotOptimize(color);
        }
    state.SetItemsProcessed(state.iterations() * kNumPixels);
}
// Rated by wall time: threads that don't hinder each other multiply the pixels per second.
BENCHMARK(convertPixelsBare)->Threads(1)->Threads(8)->UseRealTime();

void convertPixels(benchmark::State& state,
                   bool (MeasurementSample::*convert)(float*, int, int, const char*) const)
{
    // One sample for both captures and for all threads, so that the runs with eight threads show
    // what sharing it costs. It is kept until the process ends.
    static MeasurementSample* sample = [] {
        static const measurement::SamplePointer made = makeSample(base::kIdentityMatrix3);
        return new Measured<MeasurementSample>(made);
    }();
    // The conversion below comes before the count, so what only a first call allocates stays out
    // of it.
    float color[3];
    (sample->*convert)(color, 0, 0, "sRGB,E");
    const uint64_t before = numAllocations;
    for (auto _ : state)
        for (int i = 0; i < kNumPixels; ++i) {
            (sample->*convert)(color, 0, i, "sRGB,E");
            benchmark::DoNotOptimize(color);
        }
    state.SetItemsProcessed(state.iterations() * kNumPixels);
    state.counters["allocations"] = numAllocations - before;
}
BENCHMARK_CAPTURE(convertPixels, values, &MeasurementSample::getAsTrichromaticValue)
    ->Threads(1)
    ->Threads(8)
    ->UseRealTime();
BENCHMARK_CAPTURE(convertPixels, factors, &MeasurementSample::getAsTrichromaticReflectanceFactors)
    ->Threads(1)
    ->Threads(8)
    ->UseRealTime();

// 400 to 700 in steps of 10 makes 31 wavelengths, the number that convertSpectraBare passes as the
// distance between pixels.
std::vector<float> makeWavelengths()
{
    std::vector<float> wavelengths;
    for (int i = 0; i < 31; ++i)
        wavelengths.push_back(400 + 10 * i);
    return wavelengths;
}

const measurement::SamplePointer& spectralSample()
{
    static const measurement::SamplePointer sample = makeSample(makeWavelengths());
    return sample;
}

void convertSpectraBare(benchmark::State& state)
{
    const base::Image<float>& values = *spectralSample()->values;
    // The transform and the output exist before the loop, so a pass is the conversion of 4,194,304
    // spectra and nothing else.
    const auto transform = measurement::createColorSpec(spectralSample()->colorSpec)
                               ->createTransformTo(*color::defaultSrgbColorSpec());
    base::Image<float> converted(kSize, kSize, 1, 3);
    for (auto _ : state)
        transform->apply({values.data(), values.dataEnd(), 31}, {converted.data(), 3});
}
BENCHMARK(convertSpectraBare)->Unit(benchmark::kMillisecond);

void renderPreview(benchmark::State& state)
{
    constexpr int kPreviewSize = 512;
    auto device = std::make_shared<measurement::DeviceDescription>();
    Measured<ExportedMeasurement> measurement(
        {{},
         std::make_shared<measurement::AnyMeasurement>(
             measurement::Measurement{.name = {}, .device = device, .samples = {spectralSample()}})});
    // Three floats for each of 512 * 512 pixels. The sample has sixteen times as many pixels as
    // the preview.
    std::vector<float> preview(3 * kPreviewSize * kPreviewSize);
    for (auto _ : state)
        if (!measurement.getPreviewImage(0, "sRGB,E", preview.data(), kPreviewSize, kPreviewSize, 1))
            state.SkipWithError("there is no preview");
}
BENCHMARK(renderPreview)->Unit(benchmark::kMillisecond);

} // namespace
