/*
 * Checks what a resource node tells about itself: its kind, values and extents, its size, its
 * texture origin and channel, its colour specification and its path. The tests put resources into
 * collections, mip maps and enumerations, because many answers come from a node's parents or
 * children when it states none itself. Tables list the expected answers for each node by name. Two
 * tests also write to the opened file and read the values back, and one of them repeats a write on
 * a file opened read-only.
 */
#include "nodes/resource_nodes.h"

#include <gtest/gtest.h>

#include "support/opened_file.h"

namespace zel::nodes {
namespace {

using base::TextureChannel;
using base::TextureOrigin;
using test::OpenedFile;
using test::ZelFileBuilder;
using Floats = std::vector<float>;
using Kind = ResourceKind;

TEST(ResourceNodes, EachClassAnswersForItsValues)
{
    ZelFileBuilder builder;
    // One texel with three values reads as a colour, but not through getValues. The 2 by 4 image
    // below has more than one texel and gives no colour.
    builder.group("texel", "Data").set("Data", {1.0f, 2.0f, 3.0f}, {1, 1, 3});
    builder.group("image", "Image").set("Data", Floats(24), {2, 4, 3});
    // A mip map answers through its level, so the single value 5 becomes its scalar.
    builder.group("mips", "MipMap").group("0", "Data").set("Data", {5.0f}, {1, 1});
    builder.group("scalar", "Uniform").set("Data", Imath::half(0.5f));
    builder.group("color", "TrichromaticColor").set("Values", {0.1f, 0.2f, 0.3f});
    builder.group("spectrum", "Spectrum").set("Data", {1.0f, 2.0f}).set("Wavelengths", {400.0f, 700.0f});
    const auto three = builder.group("three", "ResourceEnumeration");
    // The character '0' is 48, so the elements hold 1, 2 and 3. Together they read as one colour,
    // while the extents are those of a single element.
    for (const char* name : {"0", "1", "2"})
        three.group(name, "Uniform").set("Data", {name[0] - 47.0f});
    // With just one element the enumeration answers like that element, with its values and
    // wavelengths, but still counts as a texture.
    const auto one = builder.group("one", "ResourceEnumeration");
    one.group("0", "Spectrum").set("Data", {3.0f, 4.0f}).set("Wavelengths", {500.0f, 600.0f});
    // A collection does not speak for its members: no extents or values are expected, although the
    // uniform inside has both.
    builder.group("collection", "ResourceCollection").group("0", "Uniform").set("Data", 1.0f);
    builder.group("empty", "MipMap");
    OpenedFile file(builder);

    const struct
    {
        const char* name;
        Kind kind;
        bool isTexture;
        std::vector<uint64_t> extents;
        // Empty means that the resource has no scalar, which differs from a scalar of 0.
        std::optional<float> scalar;
        Floats color, values, wavelengths;
        bool isHalf, isSpectral;
    } cases[] = {
        {"texel", Kind::Data, true, {1, 1, 3}, {}, {1, 2, 3}, {}, {}, false, false},
        {"image", Kind::Data, true, {2, 4, 3}, {}, {}, {}, {}, false, false},
        {"mips", Kind::MipMap, true, {1, 1}, 5.0f, {}, {}, {}, false, false},
        {"scalar", Kind::Uniform, false, {1}, 0.5f, {}, {0.5f}, {}, true, false},
        {"color",
         Kind::TrichromaticColor,
         false,
         {3},
         {},
         {0.1f, 0.2f, 0.3f},
         {0.1f, 0.2f, 0.3f},
         {},
         false,
         false},
        {"spectrum", Kind::Spectrum, false, {2}, {}, {}, {1, 2}, {400, 700}, false, true},
        {"three", Kind::Enumeration, true, {1}, {}, {1, 2, 3}, {}, {}, false, false},
        {"one", Kind::Enumeration, true, {2}, {}, {}, {3, 4}, {500, 600}, false, true},
        {"collection", Kind::Collection, true, {}, {}, {}, {}, {}, false, false},
        {"empty", Kind::MipMap, true, {}, {}, {}, {}, {}, false, false},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.name);
        const auto& resource = file.get(expected.name);
        EXPECT_EQ(getResourceKind(resource), expected.kind);
        EXPECT_EQ(isTexture(resource), expected.isTexture);
        EXPECT_EQ(getDataNumDims(resource), expected.extents.size());
        // Goes past the last dimension on purpose: an index beyond the count has to give 0.
        for (size_t i = 0; i < 4; ++i)
            EXPECT_EQ(getDataDimExtent(resource, i), i < expected.extents.size() ? expected.extents[i] : 0);
        EXPECT_EQ(getScalar(resource), expected.scalar);
        // A missing colour becomes an empty list so that it can be compared with the table. The
        // spectrum below is treated the same way.
        const auto color = getColor(resource);
        EXPECT_EQ(color ? Floats(color->begin(), color->end()) : Floats(), expected.color);
        EXPECT_EQ(getValues(resource), expected.values);
        const auto spectrum = getSpectrum(resource);
        EXPECT_EQ(spectrum ? spectrum->wavelengths : Floats(), expected.wavelengths);
        EXPECT_EQ(isHalfPrecision(resource), expected.isHalf);
        EXPECT_EQ(isSpectral(resource), expected.isSpectral);
    }
}

TEST(ResourceNodes, SizesComeFromTheResourceAndWhatIsAroundIt)
{
    ZelFileBuilder builder;
    const auto sized = builder.group("sized", "ResourceCollection");
    // These four values are what the resources inside fall back on when they have no size of their
    // own.
    sized.set("WidthPixel", 64).set("HeightPixel", 32).set("WidthMM", 8.0f).set("HeightMM", 4.0f);
    // Two rows of three columns give 3 by 2 pixels. The millimetres are not in the data and come
    // from the collection.
    sized.group("texture", "Data").set("Data", Floats(6), {2, 3});
    // The extents of compressed data are not taken for the image size, so 64 by 32 is inherited.
    sized.group("packed", "Jp2kCompressedData").set("Data", Floats(6), {2, 3});
    // Pixels are inherited as a pair: with a width of 7 stated, the height is the caller's -1 and
    // not 32. Millimetres are inherited one by one, so 1.5 stands beside the 4 of the collection.
    sized.group("stated", "Data").set("WidthPixel", 7).set("WidthMM", 1.5f);
    // A uniform is 1 by 1 pixel and 0 by 0 mm, whatever the collection around it states.
    sized.group("uniform", "Uniform").set("Data", 1.0f);
    // The levels are searched for each size: level 0 gives 5 by 3 pixels, level 1 the height of 2
    // mm, and the collection the missing width of 8 mm.
    const auto mips = sized.group("mips", "MipMap");
    mips.group("0", "Data").set("Data", Floats(15), {3, 5});
    mips.group("1", "Data").set("HeightMM", 2.0f);
    sized.group("list", "ResourceEnumeration").group("0", "Data").set("WidthMM", 3.0f);
    builder.group("texel", "Data").set("Data", {1.0f});
    // An "Image" does not take its pixels from the extents as the "Data" above does, so the
    // caller's default comes back.
    builder.group("flat", "Image").set("Data", Floats(6), {2, 3});
    // An element can supply a size for its enumeration: 9 is expected here, and the default for
    // the rest.
    builder.group("outside", "ResourceEnumeration").group("0", "Data").set("WidthPixel", 9);
    OpenedFile file(builder);

    const struct
    {
        const char* name;
        int32_t widthPixel, heightPixel;
        float widthMM, heightMM;
    } cases[] = {
        {"sized", 64, 32, 8, 4},          {"sized/texture", 3, 2, 8, 4}, {"sized/packed", 64, 32, 8, 4},
        {"sized/stated", 7, -1, 1.5f, 4}, {"sized/uniform", 1, 1, 0, 0}, {"sized/mips", 5, 3, 8, 2},
        {"sized/list", 64, 32, 3, 4},     {"texel", -1, -1, -1, -1},     {"flat", -1, -1, -1, -1},
        {"outside", 9, -1, -1, -1},
    };
    for (const auto& [name, widthPixel, heightPixel, widthMM, heightMM] : cases) {
        SCOPED_TRACE(name);
        const auto& resource = file.get(name);
        // The default of -1 tells a size that was not found from one that is really 0, as for the
        // uniform.
        EXPECT_EQ(getWidthPixel(resource, -1), widthPixel);
        EXPECT_EQ(getHeightPixel(resource, -1), heightPixel);
        EXPECT_EQ(getWidthMM(resource, -1), widthMM);
        EXPECT_EQ(getHeightMM(resource, -1), heightMM);
    }

    auto& texture = file.get("sized/texture");
    // The written value has to win over the 8 mm inherited until now.
    EXPECT_TRUE(setWidthMM(texture, 12.5f));
    EXPECT_EQ(getWidthMM(texture), 12.5f);
    // A uniform refuses a size, and the refused write must leave its 0 unchanged.
    EXPECT_FALSE(setWidthMM(file.get("sized/uniform"), 12.5f));
    EXPECT_EQ(getWidthMM(file.get("sized/uniform")), 0);
    // The builder gives a second file with the original values. A failed write there must leave
    // the 8 in place.
    OpenedFile readOnly(builder, true);
    EXPECT_FALSE(setWidthMM(readOnly.get("sized"), 1));
    EXPECT_EQ(getWidthMM(readOnly.get("sized")), 8);
}

TEST(ResourceNodes, OriginsAndChannelsAreInherited)
{
    ZelFileBuilder builder;
    const auto top = builder.group("top", "ResourceCollection");
    top.set("TextureOrigin", "BOTTOM_LEFT").set("Type", "Height");
    top.group("plain", "Data");
    // "CENTRE" is no known origin, so the search goes on to the parent and finds BottomLeft. The
    // stated type does end the search, with the default channel.
    top.group("odd", "Data").set("TextureOrigin", "CENTRE").set("Type", "");
    top.group("own", "Data").set("TextureOrigin", "TOP_LEFT").set("Type", "Normal");
    // A uniform has no origin, not even an inherited one, but it does inherit the channel.
    top.group("uniform", "Uniform");
    builder.group("alone", "ResourceCollection").group("plain", "Data");
    OpenedFile file(builder);

    const struct
    {
        const char* name;
        TextureOrigin origin;
        TextureChannel channel;
    } cases[] = {
        {"top/plain", TextureOrigin::BottomLeft, TextureChannel::Height},
        {"top/odd", TextureOrigin::BottomLeft, {}},
        {"top/own", TextureOrigin::TopLeft, TextureChannel::Normal},
        {"top/uniform", {}, TextureChannel::Height},
        // Only the outermost resource takes the caller's origin.
        {"alone", TextureOrigin::BottomLeft, TextureChannel::Alpha},
        {"alone/plain", TextureOrigin::TopLeft, TextureChannel::Alpha},
    };
    for (const auto& [name, origin, channel] : cases) {
        EXPECT_EQ(getTextureOrigin(file.get(name), TextureOrigin::BottomLeft), origin) << name;
        // Unlike the origin, the caller's channel also reaches inner resources: "alone/plain"
        // expects Alpha.
        EXPECT_EQ(readImageNodeType(file.get(name), TextureChannel::Alpha), channel) << name;
    }

    auto& own = file.get("top/own");
    // Writing the default value takes back what the node stated itself, so the origin of the
    // collection shows again. The second write runs only if the first succeeds.
    EXPECT_TRUE(setTextureOrigin(own, {}) && writeType(own, {}));
    EXPECT_EQ(getTextureOrigin(own), TextureOrigin::BottomLeft);
    EXPECT_TRUE(setTextureOrigin(own, TextureOrigin::TopLeft) && writeType(own, TextureChannel::Lobe));
    EXPECT_EQ(getTextureOrigin(own), TextureOrigin::TopLeft);
    EXPECT_EQ(readImageNodeType(own), TextureChannel::Lobe);
    EXPECT_FALSE(setTextureOrigin(file.get("top/uniform"), TextureOrigin::TopLeft));
}

TEST(ResourceNodes, ColoursAreSpectralByTheirSpecification)
{
    ZelFileBuilder builder;
    const auto specs = builder.group("@ColorSpecs", "Collection<ColorSpec>");
    specs.group("bands", "ColorSpec").set("Type", "Spectral").set("Wavelengths", {400.0f, 500.0f});
    specs.group("rgb", "ColorSpec").set("Type", "NonSpectral");
    specs.group("lifted", "ColorSpec").set("Type", "NonSpectral");
    // The matrix makes colours of this specification convertible to spectra, but does not make
    // them spectral.
    specs.group("lifted/ToSpectralMatrix", "SpectrumArray").set("Wavelengths", {400.0f, 700.0f});
    const auto color = builder.group("color", "ResourceCollection").set("Type", "Color");
    // The specification can be given by a link, as here, or by its name in RColorSpec, as below.
    // Both have to lead to the same wavelengths.
    color.group("linked", "Data").link("ColorSpec", "$(COLORSPECS)/bands");
    color.group("named", "Uniform").set("RColorSpec", "bands").set("Data", {1.0f, 2.0f});
    // One value for two wavelengths: no spectrum may be made from an incomplete list.
    color.group("short", "Uniform").set("RColorSpec", "bands").set("Data", {1.0f});
    color.group("rgb", "Data").set("RColorSpec", "rgb");
    color.group("lifted", "Data").set("RColorSpec", "lifted");
    // The text is a name, not a path. It must not be followed to "bands", so the resource behaves
    // as if it had no specification.
    color.group("path", "Data").set("RColorSpec", "rgb/../bands");
    // The "rgb" specification prevents conversion only for colours. With the type Normal of its
    // own, this resource remains convertible.
    color.group("normal", "Data").set("Type", "Normal").set("RColorSpec", "rgb");
    OpenedFile file(builder);

    const struct
    {
        const char* name;
        bool isSpectral, canConvert;
    } cases[] = {
        {"color/linked", true, true},  {"color/named", true, true}, {"color/rgb", false, false},
        {"color/lifted", false, true}, {"color/path", false, true}, {"color/normal", false, true},
    };
    for (const auto& [name, spectral, canConvert] : cases) {
        const auto& resource = file.get(name);
        EXPECT_EQ(isSpectral(resource), spectral) << name;
        // Only spectral resources report wavelengths. "lifted" expects none, although its matrix
        // has 400 and 700.
        EXPECT_EQ(getWavelengths(resource), spectral ? Floats({400, 500}) : Floats()) << name;
        EXPECT_EQ(canConvertToSpectra(resource, false), canConvert) << name;
        // With the flag true even "color/rgb" can be converted, the one resource here that is
        // refused without it.
        EXPECT_TRUE(canConvertToSpectra(resource, true)) << name;
    }
    EXPECT_EQ(getSpectrum(file.get("color/named"))->values, (Floats{1, 2}));
    EXPECT_FALSE(getSpectrum(file.get("color/short"))) << "a value is missing";
}

TEST(ResourceNodes, PathsLeaveOutTheOutermostResource)
{
    ZelFileBuilder builder;
    // "material" is a plain group and no resource, so "resources" is the outermost one and the
    // paths begin below it. For that node itself nothing is left.
    builder.group("material/resources", "ResourceCollection").group("Normal", "MipMap").group("3", "Data");
    OpenedFile file(builder);
    EXPECT_EQ(buildResourceNodePath(file.get("material/resources/Normal/3")), "Normal/3");
    EXPECT_EQ(buildResourceNodePath(file.get("material/resources")), "");
}

} // namespace
} // namespace zel::nodes
