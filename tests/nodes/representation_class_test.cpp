/*
 * Checks how a representation gets its class and the names shown to readers. The class can come
 * from a text in the node, from the nodes around it or from the node's type, and the tests set
 * these against each other so that the precedence shows. Layered representations are looked at
 * separately, since one class has to stand for the whole stack there. The last test covers the
 * names built from the type and the operands.
 */
#include "nodes/representation_class.h"

#include <gtest/gtest.h>

#include "support/opened_file.h"

namespace zel::nodes {
namespace {

using Class = RepresentationClass;
using test::GroupBuilder;
using test::OpenedFile;
using test::ZelFileBuilder;

GroupBuilder addOperands(const GroupBuilder& representation)
{
    return representation.group("@Operands", "Enumeration<Representation>");
}

TEST(RepresentationClass, ComesFromTheTextThenFromAroundThenFromTheType)
{
    ZelFileBuilder builder;
    builder.group("svbrdf", "Svbrdf").group("@Operands/0", "GGXSpecularModel");
    builder.group("volume", "Volumetric");
    builder.group("lattice", "Dfmf");
    // A text that matches no known class is kept as it is: the expected class is "Hologram", not
    // the Svbrdf of the type.
    builder.group("unknown", "Svbrdf").set("RepresentationClass", "Hologram");
    const auto paint = builder.group("paint", "Carpaint");
    // "CPA2" is another spelling of a known class and has to compare equal to CarPaint2.
    paint.set("RepresentationClass", "CPA2");
    const auto coat = paint.group("@Operands/0", "ClearCoatFilter");
    // Two levels below the car paint. By itself this node is an Svbrdf, but with inheritance it
    // takes CarPaint2 from the outermost node, past the filter between them.
    coat.group("@Input", "Svbrdf");
    const auto none = builder.group("none", "Carpaint");
    none.set("RepresentationClass", "");
    // The node around this one is expected to have the default class, which must not replace the
    // operand's own: Svbrdf is expected with and without inheritance.
    none.group("@Operands/0", "Svbrdf");
    OpenedFile file(builder);

    const struct
    {
        const char* name;
        // own is the answer for the flag false, and inherited for true, when the nodes around are
        // asked as well.
        Class own, inherited;
    } cases[] = {
        {"svbrdf", Class::Svbrdf, Class::Svbrdf},
        {"svbrdf/@Operands/0", Class(L"GGXSpecularModel"), Class::Svbrdf},
        {"volume", Class::Volumetric, Class::Volumetric},
        {"lattice", Class::FactorizedBtf, Class::FactorizedBtf},
        {"unknown", Class(L"Hologram"), Class(L"Hologram")},
        {"paint", Class::CarPaint2, Class::CarPaint2},
        {"paint/@Operands/0", Class(L"ClearCoatFilter"), Class::CarPaint2},
        {"paint/@Operands/0/@Input", Class::Svbrdf, Class::CarPaint2},
        {"none", {}, {}},
        {"none/@Operands/0", Class::Svbrdf, Class::Svbrdf},
    };
    for (const auto& [name, own, inherited] : cases) {
        const auto& node = file.get<ZelRepresentationNode>(name);
        EXPECT_EQ(getRepresentationClass(node, false), own) << name;
        EXPECT_EQ(getRepresentationClass(node, true), inherited) << name;
    }
}

TEST(RepresentationClass, OfLayersIsThatOfTheBase)
{
    ZelFileBuilder builder;
    const auto layered = builder.group("layered", "TransparencyFilter");
    // The expected result is Volumetric, so neither this text nor the Svbrdf of layer 0 decides,
    // but layer 1.
    layered.set("RepresentationClass", "TransmissiveLayered");
    const auto layers = addOperands(layered.group("@Input", "LayeringOperator"));
    addOperands(layers.group("0", "Svbrdf")).group("0", "GGXSpecularModel");
    layers.group("1", "Volumetric");
    addOperands(builder.group("paint", "Carpaint")).group("0", "ClearCoatFilter");
    OpenedFile file(builder);

    // The second row starts inside layer 0 and still expects the class of layer 1, so the search
    // first goes out to the layered node. The last row has no layers and takes the class of the
    // car paint around it.
    const std::pair<const char*, Class> cases[] = {
        {"layered", Class::Volumetric},
        {"layered/@Input/@Operands/0/@Operands/0", Class::Volumetric},
        {"paint/@Operands/0", Class::CarPaint},
    };
    for (const auto& [name, expected] : cases)
        EXPECT_EQ(collectLayerRepresentationClasses(file.get<ZelRepresentationNode>(name)), expected) << name;
}

TEST(RepresentationClass, NamesTheRepresentationForReaders)
{
    ZelFileBuilder builder;
    const auto models = addOperands(builder.group("svbrdf", "Svbrdf"));
    models.group("0", "LambertDiffuseModel");
    // The specular model gives the "[Ward]" in the name of the Svbrdf. Asked for itself, the
    // operand is named just "SVBRDF", after the node around it.
    models.group("1", "WardSpecularModel");
    // The class text does not reach the display name: a Dfmf stays "BTF [Full Matrix
    // Factorization]".
    builder.group("full", "Dfmf").set("RepresentationClass", "SVBRDF");
    builder.group("view", "Dpvf");
    builder.group("chunks", "Bdi");
    // A stated description replaces only the description. The display name remains "CarPaint".
    builder.group("paint", "Carpaint").set("RepresentationDescription", "Midnight Blue");
    OpenedFile file(builder);

    const struct
    {
        const char* name;
        const wchar_t* displayName;
        const wchar_t* description;
    } cases[] = {
        {"svbrdf", L"SVBRDF [Ward]", L"SVBRDF [Ward]"},
        {"svbrdf/@Operands/1", L"SVBRDF", L"SVBRDF"},
        {"full", L"BTF [Full Matrix Factorization]", L"BTF [Full Matrix Factorization]"},
        {"view", L"BTF [Per View Factorization]", L"BTF [Per View Factorization]"},
        {"chunks", L"BTF", L"BTF"},
        {"paint", L"CarPaint", L"Midnight Blue"},
    };
    for (const auto& [name, displayName, description] : cases) {
        const auto& node = file.get<ZelRepresentationNode>(name);
        EXPECT_EQ(getDisplayName(node), displayName) << name;
        EXPECT_EQ(getRepresentationDescription(node), description) << name;
    }
}

} // namespace
} // namespace zel::nodes
