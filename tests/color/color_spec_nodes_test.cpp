/*
 * Checks how color specs travel between memory and the nodes of a Zel file, and how the named
 * matrices in such a node are reconciled. Input that the writer wouldn't produce comes from
 * ZelFileBuilder, whose image or saved file is then opened as a ZelFile; the round trips use
 * writeColorSpec and read the result after reopening the file. CapturedLog collects the messages,
 * and take() is called after each case so that a message is counted for the case that caused it.
 * Several tests depend on the names of nodes, since a second, different spec with a name already
 * in use gets a numbered suffix.
 */
#include "color/color_spec_nodes.h"

#include <cmath>

#include <gtest/gtest.h>

#include "color/cie_observers.h"
#include "color/named_color_matrices.h"
#include "container/material_node.h"
#include "container/zel_file.h"
#include "support/captured_log.h"
#include "support/zel_file_builder.h"

namespace zel::color {
namespace {

using base::Matrix3;
using container::ZelColorSpecNode;
using container::ZelFile;
using test::CapturedLog;
using test::GroupBuilder;
using test::TemporaryFolder;
using test::ZelFileBuilder;

using Floats = std::vector<float>;
using Messages = std::vector<std::string>;

GroupBuilder addColorSpecs(const ZelFileBuilder& file)
{
    // The "@" in the builder's paths stands for the prefix "org.zelmd.", under which the tests
    // below look the groups up again.
    return file.group("@ColorSpecs", "Collection<ColorSpec>");
}

// The root needs a group of color specs, because the result of find() is used without a check.
ZelColorSpecNode* findColorSpec(const ZelFile& file, const std::string& name)
{
    return file.root()->find(container::kColorSpecs)->getChild<ZelColorSpecNode>(name);
}

// Adds response curves with the constant value 0.5, one row per curve and one column per
// wavelength. The number of curves becomes the number of channels of the spec. The group parameter
// allows the other spelling, without the "@", which the reader has to accept too.
void addCurves(const GroupBuilder& spec, const Floats& wavelengths, hsize_t numCurves,
               const char* group = "@SpectralSpec")
{
    spec.group(group, "SpectralSpec")
        .group("@SpectralResponse", "SpectrumArray")
        .set("Wavelengths", wavelengths)
        .set("Data", Floats(numCurves * wavelengths.size(), 0.5f), {numCurves, wavelengths.size()});
}

GroupBuilder addWords(const GroupBuilder& spec)
{
    return spec.group("@TristimulusSpec", "Regular");
}

/// The sRGB primaries, one after the other.
GroupBuilder addPrimaries(const GroupBuilder& spec)
{
    // The white point is left out on purpose and the group is returned, so that callers can add
    // one. Without it the reader reports incomplete chromaticities.
    const auto group = spec.group("@Chromaticities", "Regular");
    group.set("RedPrimary", {0.64f, 0.33f})
        .set("GreenPrimary", {0.3f, 0.6f})
        .set("BluePrimary", {0.15f, 0.06f});
    return group;
}

void addMatrix(const GroupBuilder& spec, const char* name, const Matrix3& matrix)
{
    spec.group("@ColorMatrices", "Regular").set(name, Floats(matrix.begin(), matrix.end()), {3, 3});
}

// Each node holds one oddity, and the table below says what has to come of it: the number of
// channels, whether the spec is valid, and at most one message. An unusable node still gives an
// object, so callers have to ask isValid() and not just test the pointer.
TEST(ColorSpecNodes, ReadWhatMakesSenseAndLogTheRest)
{
    const ZelFileBuilder builder;
    const GroupBuilder specs = addColorSpecs(builder);
    const auto add = [&](const char* name) { return specs.group(name, "ColorSpec"); };
    add("empty");
    addCurves(add("curves"), {400, 500, 600}, 5);
    addCurves(add("older curves"), {400, 500}, 1, "SpectralSpec");
    // A repeated wavelength leaves no usable interval between samples. The channel is still
    // counted, but the spec is invalid.
    addCurves(add("wavelengths twice"), {400, 400}, 1);
    const GroupBuilder lit = add("curves and light");
    addCurves(lit, {400, 500, 600}, 2);
    // The light has other wavelengths than the curves, 300 and 800 against 400 to 600, so the two
    // can only be combined after resampling.
    lit.group("@SpectralSpec/@LightSpectrum", "Spectrum")
        .set("Wavelengths", {300.0f, 800.0f})
        .set("Data", {1.0f, 2.0f});
    addWords(add("unknown observer")).set("Observer", "CIE2099");
    addWords(add("method without illuminant")).set("Method", "Default");
    addPrimaries(add("primaries alone"));
    const GroupBuilder white = add("white of five");
    addCurves(white, {400, 500, 600}, 5);
    white.group("@Chromaticities", "Regular").set("WhitePoint", {0.3f, 0.3f});
    // A chromaticity with y = 0 has no XYZ at Y = 1, as X = x / y would divide by zero. Hence the
    // spec is invalid, not merely incomplete.
    addPrimaries(add("white without luminance")).set("WhitePoint", {0.3f, 0.0f});
    const GroupBuilder contradiction = add("contradiction");
    addPrimaries(contradiction).set("WhitePoint", {0.3127f, 0.329f});
    // The 10 in the last place matters: it makes the determinant -3, while 1 to 9 in order would
    // give 0 and a matrix without an inverse. The matrix is therefore usable by itself and
    // disagrees just with the chromaticities, which costs a message but not validity.
    addMatrix(contradiction, "XYZ", {1, 2, 3, 4, 5, 6, 7, 8, 10});
    // Four spectra of two samples can't belong to a spec with three channels, so the reader
    // complains and the spec stays valid.
    add("spectra of four")
        .group("ToSpectralMatrix", "SpectrumArray")
        .set("Wavelengths", {400.0f, 500.0f})
        .set("Data", Floats(8, 1.0f), {4, 2});
    // The name cRGB denotes a matrix to the system's colours, not to XYZ, as the test of
    // processColorMatrices shows. A color spec has no use for one.
    addMatrix(add("system"), "cRGB", {1, 2, 3, 4, 5, 6, 7, 8, 10});
    // The NaN in the middle is expected to pass without a message and to leave a valid spec of
    // three channels.
    addMatrix(add("matrix without numbers"), "XYZ", {1, 0, 0, 0, std::nanf(""), 0, 0, 0, 1});
    add("bands").set("Type", "Spectral").set("Wavelengths", {400.0f, 500.0f});
    add("no bands").set("Type", "Spectral");

    const struct
    {
        const char* name;
        uint64_t numChannels;
        bool isValid;
        // An empty text means that the log has to stay empty; otherwise exactly one message is
        // expected and has to contain the text.
        const char* message; ///< a part of it, or nothing
    } cases[] = {
        {"empty", 3, true, ""},
        {"curves", 5, true, ""},
        {"older curves", 1, true, ""},
        {"wavelengths twice", 1, false, "derive a valid (canonical) spectral projection."},
        {"curves and light", 2, true, ""},
        {"unknown observer", 0, false, "derive a valid (canonical) spectral projection."},
        {"method without illuminant", 3, false, "derive a valid (canonical) spectral projection."},
        {"primaries alone", 3, true, "Incomplete chromaticities specification"},
        {"white of five", 5, true, "not supported for non-trichromatic color spaces."},
        {"white without luminance", 3, false, "derive a valid spectral projection."},
        {"contradiction", 3, true, "inconsistent with chromaticity specification."},
        {"spectra of four", 3, true, "Mismatch between number of primaries and size of to-spectral matrix."},
        {"system", 3, true, "Unexpected system color matrix"},
        {"matrix without numbers", 3, true, ""},
        {"bands", 2, true, ""},
        {"no bands", 0, false, "Missing wavelengths specification."},
    };
    // The image is declared before the file that gets a pointer to its bytes, so it is destroyed
    // after it.
    const std::string image = builder.image();
    const ZelFile file(image.data(), image.size(), true);
    CapturedLog log;
    for (const auto& c : cases) {
        const ColorSpecPointer spec = readColorSpec(findColorSpec(file, c.name), false);
        ASSERT_TRUE(spec) << c.name;
        EXPECT_EQ(spec->getNumChannels(), c.numChannels) << c.name;
        EXPECT_EQ(spec->isValid(), c.isValid) << c.name;
        const Messages messages = log.take();
        ASSERT_EQ(messages.size(), *c.message ? 1u : 0u) << c.name;
        // The test for emptiness comes first, so messages[0] is reached only when there is a
        // message. The streamed text is evaluated just on failure, which also needs one.
        EXPECT_TRUE(messages.empty() || messages[0].find(c.message) != std::string::npos) << messages[0];
    }
}

// Reading a non-spectral node twice has to give the same pointer, while a spectral node gives a
// new object each time. The spec also has to remain usable when the file is gone.
TEST(ColorSpecNodes, GiveOneObjectForEachNonSpectralNode)
{
    const ZelFileBuilder builder;
    const GroupBuilder specs = addColorSpecs(builder);
    // The suffix "_2" is the kind the writer adds to keep names apart, so reading drops it and the
    // spec is called "Paint". A white point of 1/3, 1/3 is that of equal energy, which makes the
    // colours those of the default sRGB spec.
    addPrimaries(specs.group("Paint_2", "ColorSpec")).set("WhitePoint", {1 / 3.0f, 1 / 3.0f});
    specs.group("bands", "ColorSpec").set("Type", "Spectral").set("Wavelengths", {400.0f, 500.0f});
    const std::string image = builder.image();
    // Declared outside the block so that it outlives the file, for the check at the end.
    ColorSpecPointer paint;
    {
        const ZelFile file(image.data(), image.size(), true);
        const auto* node = findColorSpec(file, "Paint_2");
        paint = readColorSpec(node);
        EXPECT_EQ(paint->name(), "Paint");
        // The node stores no spectra, yet a spec read with the default arguments can reconstruct
        // them.
        EXPECT_TRUE(paint->canReconstructSpectra(false));
        EXPECT_EQ(readColorSpec(node), paint);
        // Both temporaries live until the comparison is over, so different addresses do mean
        // different objects.
        EXPECT_NE(readColorSpec(findColorSpec(file, "bands")), readColorSpec(findColorSpec(file, "bands")));
        EXPECT_FALSE(readColorSpec(nullptr));

        EXPECT_EQ(getColorSpecMatrixOfNode(node, *defaultXyzColorSpec()), defaultSrgbProjection().matrix);
        // No node means no conversion, hence the identity. The spectral target below is refused
        // although it has three channels as well: the count alone doesn't make it trichromatic.
        EXPECT_EQ(getColorSpecMatrixOfNode(nullptr, *defaultXyzColorSpec()), base::kIdentityMatrix3);
        EXPECT_THROW(getColorSpecMatrixOfNode(node, *makeSpectralColorSpec(Floats{1, 2, 3}, "")),
                     std::runtime_error);
    }
    EXPECT_TRUE(isIdentityColorTransform(paint->createTransformTo(*defaultSrgbColorSpec())))
        << "after the file";
}

// Writes one spec of each kind, reopens the file and requires the strictest equality, isIdentical,
// of what is read. The last part pins down how the data are laid out in the file.
TEST(ColorSpecNodes, KeepEveryKindOfSpecification)
{
    SpectrumArray curves(Floats{400, 500, 600, 700}, 2);
    // Eigen fills row by row, so the first curve is 0, 1, 2, 0 and the second 1, 0, 0, 3.
    curves.values << 0, 1, 2, 0, 1, 0, 0, 3;
    const auto fromCurves = [&](SampledSpectrum light) {
        return std::make_shared<SpectralProjectionSpec>(
            std::make_shared<CanonicalSpectralProjectionSpec>(
                CanonicalSpectralProjectionSpec::create(curves, std::move(light))),
            std::nullopt, nullptr);
    };
    // This one is defined by a matrix without chromaticities, and the next by chromaticities under
    // another observer and illuminant. They are stored differently, so both are needed.
    const auto custom = std::make_shared<SpectralProjectionSpec>(
        defaultCanonicalProjection(), std::nullopt,
        std::make_shared<TrichromaticColorTransform>(Matrix3{1, 2, 3, 4, 5, 6, 7, 8, 10}));
    const auto underD50 = std::make_shared<SpectralProjectionSpec>(
        std::make_shared<CanonicalSpectralProjectionSpec>(
            CanonicalSpectralProjectionSpec::Definition{.observer = base::CieObserver::Cie1964,
                                                        .method = base::TristimulusMethod::Default,
                                                        .illuminant = base::CieIlluminant::D50}),
        kSrgbWithE, nullptr);
    // Two pairs share a name on purpose. The sRGB specs differ in their reconstruction and the
    // two-curve specs in their light, so the second of each pair needs a node of its own with the
    // suffix "_1".
    const ColorSpecPointer specs[] = {
        makeSpectralColorSpec(Floats{400, 450, 500}, "spectral"),
        defaultSrgbColorSpec(),
        defaultSrgbColorSpec()->withSpectralReconstruction(
            {Floats{400, 500, 600, 700}, FloatMatrix::Identity(4, 4)}, ExampleSpectra::Reflectances, false),
        std::make_shared<NonSpectralColorSpec>("matrix", custom),
        std::make_shared<NonSpectralColorSpec>("D50", underD50),
        std::make_shared<NonSpectralColorSpec>("two curves", fromCurves({})),
        std::make_shared<NonSpectralColorSpec>("two curves", fromCurves({{300, 800}, {1, 2}})),
    };
    const TemporaryFolder folder;
    const auto path = folder / "colours.zel";
    std::vector<std::string> names;
    {
        // This file object is gone at the end of the block, before the same path is opened again
        // for reading.
        ZelFile file(path, false, false);
        for (const ColorSpecPointer& spec : specs) {
            const auto* node = writeColorSpec(spec, file, {1, 9, 0});
            ASSERT_TRUE(node) << spec->name();
            names.push_back(node->name());
            // Writing an identical spec again has to return the existing node; otherwise the names
            // below would have more suffixes.
            EXPECT_EQ(writeColorSpec(spec, file, {1, 9, 0}), node) << "a second time";
        }
    }
    EXPECT_EQ(names,
              (Messages{"spectral", "sRGB,E", "sRGB,E_1", "matrix", "D50", "two curves", "two curves_1"}));

    CapturedLog log;
    ZelFile file(path, false, true);
    for (size_t i = 0; i < names.size(); ++i) {
        auto* node = findColorSpec(file, names[i]);
        const ColorSpecPointer read = readColorSpec(node, false);
        EXPECT_TRUE(read->isIdentical(*specs[i])) << names[i];
        // The search has to look past the plain name: for the third spec, "sRGB,E" holds something
        // else and "sRGB,E_1" is the match.
        EXPECT_EQ(writeColorSpec(specs[i], file, {1, 9, 0}), node) << names[i] << " is found again";
    }
    EXPECT_EQ(log.take(), Messages{});

    // As other readers expect it.
    const auto* spectral = findColorSpec(file, "spectral");
    // This is the first version with spectral specs, not the 1.9.0 passed to the writer. Specs
    // that need no such minimum carry no version at all.
    EXPECT_EQ(spectral->getVersion(), (container::Version{1, 6, 1}));
    EXPECT_EQ(spectral->readWideStringDatasetOr("Type", {}), L"Spectral");
    const auto* srgb = findColorSpec(file, "sRGB,E");
    EXPECT_FALSE(srgb->hasVersion());
    Matrix3 matrix;
    // The matrix is stored although the chromaticities determine it, so a reader that knows just
    // one of the two still gets the colours.
    ASSERT_TRUE(srgb->getChild("org.zelmd.ColorMatrices")->readFloatDataset("XYZ", matrix.data(), 9));
    EXPECT_EQ(matrix, defaultSrgbProjection().matrix);
    float green[2];
    ASSERT_TRUE(srgb->getChild("org.zelmd.Chromaticities")->readFloatDataset("GreenPrimary", green, 2));
    EXPECT_EQ(green[1], 0.6f);
}

// Writes the same spec in two sessions. If what was stored no longer matched the spec, the second
// session would add "camera_1", so the name shows whether the node was found.
TEST(ColorSpecNodes, AreFoundAgainByEverySession)
{
    SpectrumArray curves(Floats{400, 450, 500, 550, 600, 650, 700}, 3);
    // Three rows of seven, with their peaks at 450, 550 and 600 nm.
    curves.values << 0, 3, 1, 0, 0, 0, 0, 0, 0, 1, 3, 1, 0, 0, 0, 0, 0, 1, 3, 1, 0;
    const auto projection = std::make_shared<SpectralProjectionSpec>(
        std::make_shared<CanonicalSpectralProjectionSpec>(CanonicalSpectralProjectionSpec::create(curves)),
        kSrgbWithE, nullptr);
    const ColorSpecPointer plain = std::make_shared<NonSpectralColorSpec>("camera", projection);
    const SpectrumArray bands(Floats{400, 500, 600, 700}, FloatMatrix::Identity(4, 4));
    // The fit supplies the matrix for the last case, which keeps the resulting spectra but not the
    // examples they came from.
    const auto fitted =
        buildReconstructionSpec(*projection->canonical(), bands, ExampleSpectra::Reflectances);
    const struct
    {
        const char* name;
        ColorSpecPointer spec;
    } cases[] = {
        {"plain", plain},
        {"built-in spectra", plain->withSpectralReconstruction({})},
        {"spectra of the material", plain->withSpectralReconstruction(bands)},
        {"spectra alone",
         std::make_shared<NonSpectralColorSpec>(
             "camera", projection, std::make_shared<SpectralReconstructionSpec>(fitted.toSpectralMatrix()))},
    };
    for (const auto& [name, spec] : cases) {
        const TemporaryFolder folder;
        // The first pass starts the file and the second opens it with its contents, so the order
        // of the two values matters.
        for (const bool isFirst : {true, false}) {
            ZelFile file(folder / "file.zel", false, !isFirst);
            const auto* node = writeColorSpec(spec, file, {1, 9, 0});
            ASSERT_TRUE(node) << name;
            EXPECT_EQ(node->name(), "camera") << name;
        }
    }
}

// Covers a node that is stated differently but means the same, a node with data of an unknown
// class in the way, and a spec without a name.
TEST(ColorSpecNodes, AreRewrittenRefusedOrLeftAsTheyWere)
{
    const ZelFileBuilder builder;
    const GroupBuilder specs = addColorSpecs(builder);
    // These mean the same as what is written below, in other words.
    const GroupBuilder srgb = specs.group("sRGB,E", "ColorSpec"), camera = specs.group("camera", "ColorSpec");
    for (const GroupBuilder& spec : {srgb, camera})
        addWords(spec).set("Observer", "CIE1931_2Degree").set("Method", "Default").set("Illuminant", "E");
    addPrimaries(srgb).set("WhitePoint", {1 / 3.0f, 1 / 3.0f});
    // Occupies the place of the response curves with a class that the writer doesn't know.
    camera.group("@SpectralSpec", "OfALaterLibrary");
    const TemporaryFolder folder;
    ZelFile file(builder.save(folder / "file.zel"), false, true);
    // Looks the node up anew at each call, so it sees what the last write left behind.
    const auto word = [&](const char* spec, const char* name) {
        return findColorSpec(file, spec)
            ->getChild("org.zelmd.TristimulusSpec")
            ->readWideStringDatasetOr(name, L"none");
    };

    // The node is reused, not duplicated, but its words are replaced: Method was "Default" before
    // and is absent afterwards.
    EXPECT_EQ(writeColorSpec(defaultSrgbColorSpec(), file, {1, 9, 0}), findColorSpec(file, "sRGB,E"));
    EXPECT_EQ(word("sRGB,E", "Method"), L"none");

    // The curves go where the later library's data are.
    const auto curves = std::make_shared<CanonicalSpectralProjectionSpec>(
        CanonicalSpectralProjectionSpec::create(makeCie1931Observer()));
    const auto spec = std::make_shared<NonSpectralColorSpec>(
        "camera", std::make_shared<SpectralProjectionSpec>(curves, std::nullopt, nullptr));
    CapturedLog log(base::LogSeverityWords::Error);
    EXPECT_FALSE(writeColorSpec(spec, file, {1, 9, 0}));
    // The refusal has to come before anything is changed, so the old words are still there.
    EXPECT_EQ(word("camera", "Observer"), L"CIE1931_2Degree");

    EXPECT_EQ(writeColorSpec(std::make_shared<NonSpectralColorSpec>("", makeXyzProjection()), file, {1, 9, 0})
                  ->name(),
              "custom");
}

// One step below the required 1.6.1, the writer returns no node and logs the reason as a warning.
TEST(ColorSpecNodes, RefuseSpectraBeforeTheirVersion)
{
    const TemporaryFolder folder;
    ZelFile file(folder / "file.zel", false, true);
    CapturedLog log;
    EXPECT_FALSE(writeColorSpec(makeSpectralColorSpec(Floats{400, 500}, "bands"), file, {1, 6, 0}));
    EXPECT_EQ(
        log.take(),
        (Messages{"warning: Color spec 'bands' not written to Zel file: Zel 1.6.0 does not support spectral "
                  "color specs (requires version 1.6.1)."}));
}

TEST(NamedColorMatrices, AgreeOrTheFirstHolds)
{
    // Both matrices have an inverse and differ from each other, so a result shows which of them
    // was taken.
    constexpr Matrix3 a = {1, 2, 3, 4, 5, 6, 7, 8, 10}, b = {2, 0, 0, 0, 3, 0, 0, 0, 4};
    const Matrix3 &srgb = defaultSrgbProjection().matrix, &identity = base::kIdentityMatrix3;
    const struct
    {
        const char* name;
        // A map is sorted by name, so the order in which the cases list their entries has no
        // effect. AdobeRGB comes before XYZ and still yields to it, whereas of cRGB and system the
        // first in the alphabet holds.
        std::map<std::string, Matrix3> matrices;
        // Matrices to a known space are carried on to XYZ: b leads to sRGB,E, so b times the sRGB
        // matrix leads to XYZ. With the identity in place of b the product is the sRGB matrix
        // itself, which agrees with the XYZ entry and causes no warning.
        std::optional<Matrix3> toXyz, toSystem;
        Messages expected;
    } cases[] = {
        {"none", {}, {}, {}, {}},
        {"XYZ", {{"XYZ", a}}, a, {}, {}},
        {"through another space", {{"sRGB,E", b}}, base::multiplyMatrix3(b, srgb), {}, {}},
        {"in agreement", {{"XYZ", srgb}, {"sRGB,E", identity}}, srgb, {}, {}},
        {"XYZ before others",
         {{"AdobeRGB", a}, {"XYZ", a}},
         a,
         {},
         {"warning: here: Color matrix '[A d o b e R G B]': Inconsistent definition w.r.t. XYZ color matrix. "
          "Ignored."}},
        {"two systems",
         {{"cRGB", a}, {"system", b}},
         {},
         a,
         {"warning: here: Color matrix '[s y s t e m]': Inconsistent redefinition of system color matrix. "
          "Ignored."}},
        {"unknown", {{"foo", a}}, {}, {}, {"warning: here: Color matrix name '[f o o]' unknown. Ignored."}},
    };
    CapturedLog log;
    for (const auto& c : cases) {
        const NamedColorMatrices known = processColorMatrices(c.matrices, "here: ");
        EXPECT_EQ(known.toXyz, c.toXyz) << c.name;
        EXPECT_EQ(known.toSystem, c.toSystem) << c.name;
        EXPECT_EQ(log.take(), c.expected) << c.name;
    }
}

} // namespace
} // namespace zel::color
