/*
 * Builds a small file for each case and checks which compatibility profile, version and clear coat
 * its representation is classified as. In the table-driven tests the representation goes through
 * two routes: straight from its file node, and again after it has been read into an item in
 * memory. Both results become a short text that is compared with the expected one, so a case can
 * state where the routes differ. One test edits items after reading to show that classification
 * follows their current state, and the last checks the readable names of profiles without a file.
 */
#include "items/compatibility_profiles.h"

#include <functional>

#include <gtest/gtest.h>

#include "items/item_reading.h"
#include "support/opened_file.h"
#include "support/stored_representations.h"

namespace zel::items {

namespace {

using namespace test;

// Joins the profile's narrow name and its version, as in "ZelSvbrdfWard 1". A record reuses this
// for its own profile and for its layers.
std::string describe(const LayerProfile& profile)
{
    return profile.profile.narrowName() + " " + std::to_string(profile.version);
}

/// "profile version coat", and for layers "(profile version | profile version)".
std::string describe(const CompatibilityProfileRecord& record)
{
    // A default record stands for a representation without a profile. It gets a word of its own,
    // so that the expected texts need not spell out an empty profile, version and coat.
    if (record == CompatibilityProfileRecord())
        return "none";
    // The cast selects the overload for a single layer. Without it the call would pick this same
    // function again and never return.
    std::string text =
        describe(static_cast<const LayerProfile&>(record)) + " " + record.clearCoatProfile.narrowName();
    // Comparing addresses finds the first layer, which opens the bracket, while later ones are set
    // off by a bar. The loop must therefore go by reference, as a copy would have another address.
    // Layers "ZelSvbsdfGGX 1" and "ZelVolumetric 1" add " (ZelSvbsdfGGX 1 | ZelVolumetric 1".
    for (const LayerProfile& layer : record.layers)
        text += (&layer == &record.layers.front() ? " (" : " | ") + describe(layer);
    // The bracket is closed only if a layer opened it.
    return record.layers.empty() ? text : text + ")";
}

// Takes the second route: reads the node into an item, then classifies that item instead of the
// node.
std::string describeItem(const container::ZelRepresentationNode& node)
{
    // A std::runtime_error is an outcome that cases can expect, kept apart from "none", which
    // means that the item was read but has no profile. Exceptions of other types pass through and
    // fail the test.
    try {
        return describe(getRepresentationItemInfo(*readRepresentationItem(node)));
    } catch (const std::runtime_error&) {
        return "unreadable";
    }
}

/// Classifies the representation "it" of each file, there and as an item in memory. The resource "texture"
/// has a size and four texels, "unsized" four texels, "texel" and "uniform" one.
struct Case
{
    const char* name;
    // Adds the representation "it" to a file that already holds the shared resources. Parameters
    // refer to those by name, as in addParameter(group, "Fresnel", "uniform").
    std::function<void(const GroupBuilder& file)> build;
    const char* expected;
    // Defaults to the result for the file, which works because that member is declared first. A
    // case gives a fourth value only where reading into memory changes the outcome.
    const char* expectedOfItem = expected;
};

// Runs each case through both routes. The checks are EXPECT ones and carry the case's name, so one
// wrong case is reported without hiding those after it.
void expectProfiles(std::initializer_list<Case> cases)
{
    for (const Case& c : cases) {
        // Each case gets a new file, since they use the same name "it" for what they build.
        ZelFileBuilder builder;
        const auto resources = builder.group("@Resources", "ResourceCollection");
        resources.group("texture", "Data")
            .set("Data", std::vector<float>(4), {2, 2, 1})
            .set("WidthMM", 10.0f)
            .set("HeightMM", 10.0f);
        resources.group("unsized", "Data").set("Data", std::vector<float>(4), {2, 2, 1});
        // This and "uniform" hold the same single value but differ in type, Data against Uniform.
        // Cases can thus tell whether a parameter is judged by how it is stored or by how many
        // texels it has.
        resources.group("texel", "Data").set("Data", {0.5f}, {1, 1, 1});
        resources.group("uniform", "Uniform").set("Data", {0.5f});
        c.build(builder);
        // The file is opened once the case has added its groups, and it stays open for both checks
        // because the node belongs to it.
        OpenedFile file(builder);
        const auto& node = file.get<container::ZelRepresentationNode>("it");
        EXPECT_EQ(describe(getRepresentationNodeInfo(node)), c.expected) << c.name;
        EXPECT_EQ(describeItem(node), c.expectedOfItem) << c.name << ", in memory";
    }
}

// Adds the model as operand "2", behind the diffuse model at "0" and the specular one at "1". The
// SVBRDF must not have a third operand yet.
GroupBuilder addTransmission(const GroupBuilder& svbrdf, std::string_view fresnelVariant)
{
    return addRepresentation(svbrdf.group("@Operands"), "2", "NonRefractiveDiracTransmissionModel")
        .set("FresnelVariant", fresnelVariant);
}

// The default operand suits an SVBRDF without transmission. After addTransmission, which takes
// "2", the caller has to pass "3". The group of the new model is returned, so that a case can
// change its settings.
GroupBuilder addSheen(const GroupBuilder& svbrdf, std::string_view operand = "2")
{
    return addRepresentation(svbrdf.group("@Operands"), operand, "CharlieSheenModel");
}

// Makes only the outer node. The caller puts what is filtered into its "@Input", and
// representationClass has to be given because the filter's type does not tell what it wraps.
GroupBuilder addFilter(const GroupBuilder& parent, std::string_view name, std::string_view typeKey,
                       std::string_view representationClass)
{
    return addRepresentation(parent, name, typeKey, representationClass);
}

// The same Ward SVBRDF is version 1 on its own, 2 below a displacement filter and 3 with
// transmission below a transparency filter. The later cases change one detail at a time and lose
// the profile altogether instead of getting a different version.
TEST(CompatibilityProfiles, WardNeedsHigherVersionsForFiltersAndTransmission)
{
    expectProfiles({
        {"plain", [](auto& file) { addSvbrdf(file, "it", kWard); }, "ZelSvbrdfWard 1 CCNone"},
        {"in the old container",
         [](auto& file) {
             // The older type "Svbrdf" takes the place of the summation operator, and Ward is
             // still recognized in it. For GGX the same container leads to "none".
             const auto operands = addOperands(addRepresentation(file, "it", "Svbrdf"));
             addRepresentation(operands, "0", "LambertDiffuseModel");
             addRepresentation(operands, "1", "WardSpecularModel");
         },
         "ZelSvbrdfWard 1 CCNone"},
        {"displaced",
         [](auto& file) {
             addSvbrdf(addFilter(file, "it", "DisplacementFilter", "SVBRDF"), "@Input", kWard);
         },
         "ZelSvbrdfWard 2 CCNone"},
        {"transparent and translucent",
         [](auto& file) {
             // The filter is the outermost node, while the transmission model is an operand of the
             // SVBRDF in its input. Version 3 is expected of the two together.
             const auto filter = addFilter(file, "it", "TransparencyFilter", "SVBRDF");
             addTransmission(addSvbrdf(filter, "@Input", kWard), "Schlick1994");
         },
         "ZelSvbrdfWard 3 CCNone"},
        {"with transmission of another Fresnel term",
         [](auto& file) { addTransmission(addSvbrdf(file, "it", kWard), "SimpleFresnel"); }, "none"},
        {"of another variant",
         [](auto& file) {
             addSvbrdf(file, "it", {"WardSpecularModel", "Duer2006", "Schlick1994"});
         },
         "none"},
        {"with two specular models",
         [](auto& file) { addSpecularModel(addSvbrdf(file, "it", kWard).group("@Operands"), "2", kWard); },
         "none"},
        {"without a diffuse model",
         [](auto& file) {
             addSpecularModel(addOperands(addRepresentation(file, "it", "SummationOperator", "SVBRDF")), "0",
                              kWard);
         },
         "none"},
        {"of a later format",
         [](auto& file) {
             // Built with group() instead of addRepresentation() so that the case sets the version
             // itself. The operands are those of a plain Ward SVBRDF, which leaves 1.9.1 as the
             // reason for "none".
             const auto operands =
                 addOperands(file.group("it", "SummationOperator").set("Version", {1, 9, 1}));
             addRepresentation(operands, "0", "LambertDiffuseModel");
             addSpecularModel(operands, "1", kWard);
         },
         "none"},
    });
}

// Versions rise with the operands: 1 for diffuse and specular, 2 with transmission, 3 with
// transmission and sheen. Variants and the number of lobes have to match too, so two lobes already
// give "none".
TEST(CompatibilityProfiles, GgxNeedsASummationOperator)
{
    expectProfiles({
        {"plain", [](auto& file) { addSvbrdf(file, "it"); }, "ZelSvbrdfGGX 1 CCNone"},
        {"with the old word for the only variant",
         [](auto& file) {
             addSvbrdf(file, "it", {"GGXSpecularModel", "Walter2007", "Schlick1994"});
         },
         "ZelSvbrdfGGX 1 CCNone"},
        {"in the old container",
         [](auto& file) {
             const auto operands = addOperands(addRepresentation(file, "it", "Svbrdf"));
             addRepresentation(operands, "0", "LambertDiffuseModel");
             addSpecularModel(operands, "1", kGgx);
         },
         "none"},
        {"transmitting", [](auto& file) { addTransmission(addSvbrdf(file, "it"), "Schlick1994"); },
         "ZelSvbrdfGGX 2 CCNone"},
        {"transmitting with sheen",
         [](auto& file) {
             // Kept in a variable because both models have to be added to the same SVBRDF,
             // transmission as operand "2" and sheen as "3".
             const auto svbrdf = addSvbrdf(file, "it");
             addTransmission(svbrdf, "Schlick1994");
             addSheen(svbrdf, "3");
         },
         "ZelSvbrdfGGX 3 CCNone"},
        {"with sheen of no variant", [](auto& file) { addSheen(addSvbrdf(file, "it")).set("Variant", ""); },
         "none"},
        {"with several lobes",
         [](auto& file) { addSvbrdf(file, "it").group("@Operands/1").set("NumLobes", 2); }, "none"},
        {"in a form that only memory holds",
         [](auto& file) {
             // The node with these variants has no profile, yet the item read from it has one. The
             // two routes therefore accept different spellings, and a change to one must not be
             // copied blindly to the other.
             addSvbrdf(file, "it", {"GGXSpecularModel", "", "Schlick1994Normalized"});
         },
         "none", "ZelSvbrdfGGX 1 CCNone"},
    });
}

TEST(CompatibilityProfiles, EnergyCompensationsShareTheAmountOfTheirModel)
{
    // Paths from the SVBRDF's group: the specular model is its second operand, the diffuse
    // compensation the second operand within the first. The lambdas that use them capture by
    // reference, since turning a local array into a pointer needs the array itself, even if it is
    // constexpr.
    constexpr char kSpecular[] = "@Operands/1", kDiffuseCompensation[] = "@Operands/0/@Operands/1";
    expectProfiles({
        {"plain", [](auto& file) { addEnergyPreservingSvbrdf(file, "it"); }, "ZelEPSvbrdfGGX 1 CCNone"},
        {"the same amount",
         [&](auto& file) {
             // Both models refer to the resource "texture", so their amounts agree, and a varying
             // amount does no harm to the profile.
             const auto svbrdf = addEnergyPreservingSvbrdf(file, "it");
             for (const char* model : {kSpecular, kDiffuseCompensation})
                 addParameter(svbrdf.group(model), "SpecularAmount", "texture");
         },
         "ZelEPSvbrdfGGX 1 CCNone"},
        {"another amount",
         [&](auto& file) {
             // Now the specular model refers to "texture" and the compensation to "uniform". Each
             // would be a usable amount, but they differ, which costs the profile.
             const auto svbrdf = addEnergyPreservingSvbrdf(file, "it");
             addParameter(svbrdf.group(kSpecular), "SpecularAmount", "texture");
             addParameter(svbrdf.group(kDiffuseCompensation), "SpecularAmount", "uniform");
         },
         "none"},
        {"uniform Fresnel values",
         [&](auto& file) {
             addParameter(addEnergyPreservingSvbrdf(file, "it").group(kSpecular), "Fresnel", "uniform");
         },
         "ZelEPSvbrdfGGX 1 CCNone"},
        {"a Fresnel texture",
         [&](auto& file) {
             // The file's node is merely without a profile, whereas reading it as an item throws,
             // hence "unreadable" for the second route.
             addParameter(addEnergyPreservingSvbrdf(file, "it").group(kSpecular), "Fresnel", "texture");
         },
         "none", "unreadable"},
        {"a Fresnel texture without a size",
         [&](auto& file) {
             // This resource has four texels but no size in millimetres. It fares like the sized
             // texture, so leaving out the size does not make it pass.
             addParameter(addEnergyPreservingSvbrdf(file, "it").group(kSpecular), "Fresnel", "unsized");
         },
         "none", "unreadable"},
        {"a Fresnel texture of one texel",
         [&](auto& file) {
             // Stored as Data like the textures above, but with one texel, and accepted like a
             // uniform value. What counts is that the value can't vary.
             addParameter(addEnergyPreservingSvbrdf(file, "it").group(kSpecular), "Fresnel", "texel");
         },
         "ZelEPSvbrdfGGX 1 CCNone"},
        {"without compensations",
         [](auto& file) {
             // The diffuse operand is still a product, but Lambert is its only factor. With no
             // compensation at "@Operands/0/@Operands/1", the energy-preserving class alone does
             // not earn the profile.
             const auto svbrdf = addRepresentation(file, "it", "SummationOperator", "EnergyPreservingSVBRDF");
             const auto operands = addOperands(svbrdf);
             addRepresentation(addOperands(addRepresentation(operands, "0", "MultiplicationOperator")), "0",
                               "LambertDiffuseModel");
             addSpecularModel(operands, "1", kEpGgx);
         },
         "none"},
        {"in a form that only memory holds",
         [](auto& file) {
             addEnergyPreservingSvbrdf(file, "it",
                                       {"GGXSpecularModel", "Ross2005", "Schlick1994ColoredNoSeparateF0"});
         },
         "none", "ZelEPSvbrdfGGX 1 CCNone"},
    });
}

TEST(CompatibilityProfiles, ClearCoatsAreToldApartByRefractionAndVariant)
{
    // Returns a builder for a coated representation. The inner lambda runs after this call has
    // returned, so it has to copy the arguments; references to them would dangle. The copied views
    // and pointers remain valid because the cases pass string literals.
    const auto coated = [](std::string_view representationClass, bool refracts, const char* variant) {
        return [=](const GroupBuilder& file) {
            const auto coat = addClearCoat(file, "it", representationClass, refracts);
            // A null variant keeps whatever addClearCoat wrote, while an empty string overwrites
            // it. On a refracting SVBRDF coat the first gives CCRefract and the second "none".
            if (variant)
                coat.set("TransmissionVariant", variant);
            // The input is a plain SVBRDF for car paint as well. In those cases the profile
            // ZelCarPaint2 follows from the class given to the coat.
            addSvbrdf(coat, "@Input");
        };
    };
    expectProfiles({
        {"refracting", coated("SVBRDF", true, nullptr), "ZelSvbrdfGGX 1 CCRefract"},
        {"refracting, compressed", coated("SVBRDF", true, ""), "none"},
        {"thin", coated("SVBRDF", false, nullptr), "ZelSvbrdfGGX 1 CCNoRefract"},
        {"thin and simple", coated("SVBRDF", false, "DSPBR2020x"), "ZelSvbrdfGGX 1 CCSimpleNoRefract"},
        {"thin, of a later format", coated("SVBRDF", false, "Other2030"), "none"},
        {"on car paint", coated("CarPaint2", true, nullptr), "ZelCarPaint2 1 CCRefract"},
        {"thin and simple on car paint", coated("CarPaint2", false, "DSPBR2020x"), "none"},
        {"on car paint of the first generation", coated("CarPaint", true, ""), "none"},
        {"two coats",
         [](auto& file) {
             const auto filter = addFilter(file, "it", "TransparencyFilter", "SVBRDF");
             const auto coat = addClearCoat(filter, "@Input", "SVBRDF", true);
             addSvbrdf(addClearCoat(coat, "@Input", "SVBRDF", true), "@Input");
         },
         "none"},
    });
}

// A volume keeps its profile with uniform parameters only. A texture gives "none" for the node and
// an exception on reading, as with Fresnel textures above.
TEST(CompatibilityProfiles, VolumesAreUniform)
{
    const auto volume = [](const GroupBuilder& parent, std::string_view name) {
        return addRepresentation(parent, name, "Volumetric");
    };
    expectProfiles({
        {"plain", [&](auto& file) { volume(file, "it"); }, "ZelVolumetric 1 CCNone"},
        {"uniform", [&](auto& file) { addParameter(volume(file, "it"), "SigmaS", "uniform"); },
         "ZelVolumetric 1 CCNone"},
        {"varying", [&](auto& file) { addParameter(volume(file, "it"), "SigmaS", "texture"); }, "none",
         "unreadable"},
        {"of no phase function", [&](auto& file) { volume(file, "it").set("PhaseFunction", ""); }, "none"},
        {"coated",
         [&](auto& file) {
             // Here the empty variant goes with CCRefract, the opposite of what a coat on an
             // SVBRDF requires.
             volume(addClearCoat(file, "it", "Volumetric", true).set("TransmissionVariant", ""), "@Input");
         },
         "ZelVolumetric 1 CCRefract"},
        {"thinly coated",
         [&](auto& file) { volume(addClearCoat(file, "it", "Volumetric", false), "@Input"); }, "none"},
        {"below a rough coat",
         [&](auto& file) {
             const auto coat = addClearCoat(file, "it", "Volumetric", true);
             addParameter(coat, "Normal", "texture");
             volume(coat, "@Input");
         },
         "none", "unreadable"},
    });
}

// Operand "0" is the upper layer and "1" the one below. Exactly two are accepted, in that order,
// and only in certain pairs.
TEST(CompatibilityProfiles, LayersAreOneThatTransmitsOverOneThatReflectsOrScatters)
{
    const auto layers = [](const GroupBuilder& file) {
        return addOperands(addRepresentation(file, "it", "LayeringOperator", "TransmissiveLayered"));
    };
    constexpr char kThin[] = "NonRefractiveDiracTransmissionModel";
    expectProfiles({
        {"over Ward",
         [&](auto& file) {
             const auto operands = layers(file);
             addSvbsdf(operands, "0", kThin);
             addSvbrdf(operands, "1", kWard);
         },
         "ZelLayering 1 CCNone (ZelSvbsdfGGXDiracNoRefract 1 | ZelSvbrdfWard 1)"},
        {"over a volume",
         [&](auto& file) {
             const auto operands = layers(file);
             addSvbsdf(operands, "0", "GGXTransmissionModel");
             addRepresentation(operands, "1", "Volumetric", "Volumetric");
         },
         "ZelLayering 1 CCNone (ZelSvbsdfGGX 1 | ZelVolumetric 1)"},
        {"straight transmission over a volume",
         [&](auto& file) {
             // Both layers occur in accepted pairs above, this one over Ward and the volume below
             // GGXTransmissionModel. It is their combination that has no profile.
             const auto operands = layers(file);
             addSvbsdf(operands, "0", kThin);
             addRepresentation(operands, "1", "Volumetric", "Volumetric");
         },
         "none"},
        {"upside down",
         [&](auto& file) {
             const auto operands = layers(file);
             addSvbrdf(operands, "0", kWard);
             addSvbsdf(operands, "1", kThin);
         },
         "none"},
        {"three layers",
         [&](auto& file) {
             const auto operands = layers(file);
             addSvbsdf(operands, "0", kThin);
             addSvbsdf(operands, "1", kThin);
             addSvbrdf(operands, "2", kWard);
         },
         "none"},
        {"a displaced layer",
         [&](auto& file) {
             // On its own a displaced Ward SVBRDF is version 2, but as a layer it rules out the
             // profile.
             const auto operands = layers(file);
             addSvbsdf(operands, "0", kThin);
             addSvbrdf(addFilter(operands, "1", "DisplacementFilter", "SVBRDF"), "@Input", kWard);
         },
         "none"},
        {"a lone SVBSDF", [](auto& file) { addSvbsdf(file, "it", "RefractiveDiracTransmissionModel"); },
         "ZelSvbsdfGGXDirac 1 CCNone"},
    });
}

// The type decides here: Dfmf and Dpvf are recognized, while Bdi is not, even though it is given
// the class FactorizedBTF.
TEST(CompatibilityProfiles, FactorizedBtfsAreKnownByTheirNode)
{
    // Their chunks stay in the file, so the items are placeholders.
    expectProfiles({
        {"full matrix", [](auto& file) { addRepresentation(file, "it", "Dfmf"); }, "ZelBtf 1 CCNone", "none"},
        {"per view", [](auto& file) { addRepresentation(file, "it", "Dpvf"); }, "ZelBtf 1 CCNone", "none"},
        {"another", [](auto& file) { addRepresentation(file, "it", "Bdi", "FactorizedBTF"); }, "none"},
    });
}

// Changes items after reading and classifies them again. This reaches states that reading refuses,
// and it would fail if the result were remembered from the first classification.
TEST(CompatibilityProfiles, EditedItemsAreClassifiedAnew)
{
    ZelFileBuilder builder;
    addEnergyPreservingSvbrdf(builder, "svbrdf");
    addRepresentation(builder, "volume", "Volumetric");
    OpenedFile file(builder);
    // Called anew for each case, so that an edit does not carry over to the next one.
    const auto read = [&](const char* name) {
        return readRepresentationItem(file.get<container::ZelRepresentationNode>(name));
    };
    // A texture made by hand: one plane with a single mip level of more than one texel, marked as
    // a texture and given a size, like "texture" in the files above.
    const auto texture = std::make_shared<Resource>();
    const auto levels = std::make_shared<MipChain>();
    levels->emplace_back(2, 2, 1, 3);
    texture->planes.push_back({levels, {}, {}});
    texture->isTexture = true;
    texture->widthMM = texture->heightMM = 10;

    const struct
    {
        const char *name, *file;
        std::function<void(ZelRepresentationItem&)> edit;
        const char* expected;
    } cases[] = {
        {"an own amount of a compensation", "svbrdf",
         [&](auto& item) {
             // Only the compensation gets the texture, so its amount no longer equals that of its
             // model. Taking front() relies on the SVBRDF having such a compensation.
             findItemsOfKind(item, RepresentationKind::DiffuseCompensationModel)
                 .front()
                 ->setKeyedResource(RepresentationParameter::SpecularAmount, texture);
         },
         "none"},
        {"a Fresnel texture", "svbrdf",
         [&](auto& item) {
             // In a file this texture makes reading throw. Set directly on the item it gets past
             // that step, so the classification has to turn it down itself.
             findItemsOfKind(item, RepresentationKind::SpecularModel)
                 .front()
                 ->setKeyedResource(RepresentationParameter::SpecularFresnel, texture);
         },
         "none"},
        {"a texture within the volume", "volume",
         [&](auto& item) { item.setKeyedResource(RepresentationParameter::Absorption, texture); }, "none"},
        {"a forgotten phase function", "volume", [](auto& item) { item.parameters.erase("PhaseFunction"); },
         "none"},
        {"a factorized BTF", "volume",
         [](auto& item) {
             // Kind and class are changed together to turn the volume into a factorized BTF. This
             // covers the item route to ZelBtf, which the placeholders read from files do not
             // reach.
             item.kind = RepresentationKind::FullMatrixFactorization;
             item.representationClass = RepresentationClass::FactorizedBtf;
         },
         "ZelBtf 1 CCNone"},
        {"a later version", "volume",
         [](auto& item) {
             item.version = {2, 0, 0};
         },
         "none"},
        {"no known kind", "volume", [](auto& item) { item.kind = RepresentationKind::Other; }, "none"},
    };
    for (const auto& c : cases) {
        const auto item = read(c.file);
        // Guards against a case that proves nothing: the item must not have the expected
        // description before the edit.
        ASSERT_NE(describe(getRepresentationItemInfo(*item)), c.expected) << c.name;
        c.edit(*item);
        EXPECT_EQ(describe(getRepresentationItemInfo(*item)), c.expected) << c.name;
    }
}

// One record is filled step by step. Versions are left out of the text, and layers are appended in
// brackets only once there are some: "Layered" becomes "Layered (Svbsdf [GGX] | Translucent)".
TEST(ProfileDescriptions, NameTheModels)
{
    using Profile = base::CompatibilityProfile;
    CompatibilityProfileRecord record;
    EXPECT_EQ(getRepresentationDescription(record), L"");
    record.profile = Profile::EpSvbrdfGgx;
    EXPECT_EQ(getRepresentationDescription(record), L"EP-Svbrdf [GGX]");
    record.profile = Profile::Layering;
    EXPECT_EQ(getRepresentationDescription(record), L"Layered");
    record.layers = {{Profile::SvbsdfGgx, 1}, {Profile::Volumetric, 1}};
    EXPECT_EQ(getRepresentationDescription(record), L"Layered (Svbsdf [GGX] | Translucent)");
}

} // namespace

} // namespace zel::items
