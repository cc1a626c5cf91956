/*
 * Checks how a stored tree of layering operators and filters is taken apart into a coat, a base
 * item, an alpha and a height map, and how such a stack is written back. The helpers build small
 * trees from the leaves up, each handing its item over to the parent. Reading is tested on its own
 * first, then as a round trip: read, write, read again and compare. The two tests of refusals
 * compare the text of the exception, so the order in which the conditions are checked matters to
 * them as well.
 */
#include "brdf/layers/layered_representation.h"

#include <algorithm>
#include <array>

#include <gtest/gtest.h>

#include "items/material_item.h"

namespace zel::brdf {
namespace {

using items::RepresentationClass;
using items::RepresentationKind;
using items::ResourcePointer;
using items::ZelRepresentationItem;
using P = items::RepresentationParameter;
using ItemPointer = std::unique_ptr<ZelRepresentationItem>;

// Takes over the children and appends them in the order given, which carries meaning: below a
// layering operator the coat comes before the base, and several tests look up children by
// position.
template <class... Child>
ItemPointer makeItem(RepresentationKind kind, Child... children)
{
    auto item = std::make_unique<ZelRepresentationItem>(kind, container::Version{1, 8, 0});
    (item->appendChild(std::move(children)), ...);
    return item;
}

ResourcePointer makeValue(float value)
{
    return items::makeConstantResource({&value, 1}, {});
}

ResourcePointer makeNormal()
{
    // A tilted normal of unit length, 0.36 + 0.64 = 1, so it cannot be mistaken for the straight
    // one of a surface without a map.
    return items::makeConstantResource(std::array{0.6f, 0.0f, 0.8f}, {});
}

ItemPointer makeSvbrdf()
{
    auto diffuse = makeItem(RepresentationKind::DiffuseModel);
    diffuse->parameters = {{"Model", L"Lambert"}};
    auto specular = makeItem(RepresentationKind::SpecularModel);
    specular->parameters = {{"Model", L"GGX"}, {"Fresnel", true}, {"FresnelVariant", L"Schlick1994"}};
    auto svbrdf = makeItem(RepresentationKind::AdditionOperator, std::move(diffuse), std::move(specular));
    // The class goes on the sum alone, not on its two models. The tests below follow where it
    // moves when filters are put on top.
    svbrdf->representationClass = RepresentationClass::Svbrdf;
    return svbrdf;
}

ItemPointer makeRoughCoat()
{
    auto specular = makeItem(RepresentationKind::SpecularModel);
    specular->parameters = {
        {"Model", L"GGX"}, {"Variant", L"Ross2005"}, {"Fresnel", true}, {"FresnelVariant", L"SimpleFresnel"}};
    auto transmission = makeItem(RepresentationKind::TransmissionModel);
    transmission->parameters = {{"TransmissionModel", L"RefractiveDirac"}};
    // The index and the normal are stored with the transmission only. The reflection has none, so
    // the two cannot disagree until a test adds one.
    transmission->setKeyedResource(P::TransmissionIor, makeValue(1.5f));
    transmission->setKeyedResource(P::TransmissionNormal, makeNormal());
    auto coat = makeItem(RepresentationKind::AdditionOperator, std::move(specular), std::move(transmission));
    coat->representationClass = RepresentationClass::Svbsdf;
    return coat;
}

ItemPointer makeClearCoatFilter(ItemPointer base)
{
    // Here the coat has no node of its own. The filter describes it and has the base as its child.
    auto filter = makeItem(RepresentationKind::ClearCoatFilter, std::move(base));
    filter->parameters["TransmissionModel"] = std::wstring(L"NonRefractiveDirac");
    return filter;
}

ItemPointer makeFilter(RepresentationKind kind, P parameter, float value, ItemPointer input)
{
    // The class moves from the input to the filter, so that it stands on the outermost node alone.
    // It has to be taken before the input is moved into the tree.
    const RepresentationClass inputClass = std::exchange(input->representationClass, {});
    auto filter = makeItem(kind, std::move(input));
    filter->representationClass = inputClass;
    filter->setKeyedResource(parameter, makeValue(value));
    return filter;
}

constexpr auto kLayering = RepresentationKind::LayeringOperator;
constexpr auto kTransparency = RepresentationKind::TransparencyFilter;
constexpr auto kDisplacement = RepresentationKind::DisplacementFilter;

TEST(LayeredRepresentation, TakesAStackApart)
{
    // The stack is appended to a material because the example spectra are stored there and not in
    // the tree. The pointer returned leads into the material, which therefore has to live on while
    // it is read.
    items::ZelMaterialItem material;
    material.exampleSpectra.wavelengths = {400, 500};
    auto* stack = material.appendRepresentation(
        makeFilter(kTransparency, P::TransparencyAlpha, 0.5f,
                   makeFilter(kDisplacement, P::DisplacementHeight, 2.0f,
                              makeItem(kLayering, makeRoughCoat(), makeSvbrdf()))));
    // Two filters lie above the layering operator. Both have to be passed through, and each leaves
    // its map in a field of its own.
    const LayeredRepresentation read = readLayeredRepresentation(*stack, nullptr);
    ASSERT_TRUE(read.coat);
    EXPECT_EQ(read.coat->spec().reflectionModel, base::SpecularModelType::GGX);
    EXPECT_EQ(read.coat->getIor(), 1.5f);
    EXPECT_EQ(read.baseItem->representationClass, RepresentationClass::Svbrdf);
    EXPECT_TRUE(read.baseItem->findChildOfKind(RepresentationKind::DiffuseModel));
    EXPECT_EQ(read.alpha->meanValue(), 0.5f);
    EXPECT_EQ(read.height->meanValue(), 2.0f);
    EXPECT_EQ(read.exampleSpectra.wavelengths, material.exampleSpectra.wavelengths);
}

TEST(LayeredRepresentation, ABaseBelowAFilterBelongsToTheClassOfTheFilter)
{
    auto base = makeSvbrdf();
    // The base starts without a class, so the one found on it after reading can only come from the
    // filter above.
    base->representationClass = {};
    const auto filter = makeClearCoatFilter(std::move(base));
    filter->representationClass = RepresentationClass::EnergyPreservingSvbrdf;
    const LayeredRepresentation read = readLayeredRepresentation(*filter, nullptr);
    EXPECT_EQ(read.coat->spec().transmissionModel, base::TransmissionModelType::NonRefractiveDirac);
    EXPECT_EQ(read.baseItem->kind, RepresentationKind::AdditionOperator);
    EXPECT_EQ(read.baseItem->representationClass, RepresentationClass::EnergyPreservingSvbrdf);
}

TEST(LayeredRepresentation, TellsWhyItCannotBeRead)
{
    // Gives the text of the refusal, or an empty string if the item was read without one.
    const auto refusalOf = [](const ItemPointer& item) -> std::string {
        try {
            readLayeredRepresentation(*item, nullptr);
            return "";
        } catch (const std::runtime_error& refusal) {
            return refusal.what();
        }
    };
    auto tooNew = makeItem(kLayering, makeRoughCoat(), makeSvbrdf());
    // The parts of a version count as numbers: 1.10 is later than 1.8, although as text it would
    // sort before it.
    tooNew->version = {1, 10, 0};
    EXPECT_EQ(refusalOf(tooNew), "Representation version not supported");
    EXPECT_EQ(refusalOf(makeItem(RepresentationKind::Svbrdf)), "Representation type not supported");
    // An operator or a filter without children has no base, and both are refused with the same
    // words.
    EXPECT_EQ(refusalOf(makeItem(kLayering)), "Base layer is missing!");
    EXPECT_EQ(refusalOf(makeItem(kTransparency)), "Base layer is missing!");
    EXPECT_EQ(refusalOf(makeItem(kLayering, makeRoughCoat(), makeRoughCoat(), makeSvbrdf())),
              "More than one transmissive layer not supported yet!");
    // The upper layer is a plain surface model without a transmission, so no coat can be made from
    // it.
    EXPECT_EQ(refusalOf(makeItem(kLayering, makeSvbrdf(), makeSvbrdf())),
              "Creation of Coating Layer failed.");
    // One filter of each kind may be stacked, as TakesAStackApart shows. A second of the same kind
    // is refused, since there is one field for its map.
    EXPECT_EQ(refusalOf(makeItem(kTransparency, makeItem(kTransparency, makeSvbrdf()))),
              "Multiple transparency filter nodes not supported!");
    EXPECT_EQ(refusalOf(makeItem(kDisplacement, makeItem(kDisplacement, makeSvbrdf()))),
              "Multiple displacement filter nodes not supported!");
}

/// Models, and the very same resources.
bool isSame(const ZelRepresentationItem& a, const ZelRepresentationItem& b)
{
    // Compares kind, class, parameters, keyed resources and children, down the whole tree. Version
    // and description are left out, so items that differ in these alone count as the same.
    return a.kind == b.kind && a.representationClass == b.representationClass &&
           a.parameters == b.parameters &&
           std::ranges::equal(a.keyedChildren(), b.keyedChildren(),
                              [](const auto& left, const auto& right) {
                                  return left.first == right.first &&
                                         equals(left.second.get(), right.second.get());
                              }) &&
           std::ranges::equal(a.children(), b.children(),
                              [](const auto& left, const auto& right) { return isSame(*left, *right); });
}

ItemPointer makeVolume()
{
    auto volume = makeItem(RepresentationKind::Volumetric);
    volume->representationClass = RepresentationClass::Volumetric;
    volume->parameters = {{"PhaseFunction", L"HenyeyGreenstein"}};
    // The volume has no index of refraction, which lets the round trip show that the coat's is
    // filled in.
    volume->setKeyedResource(P::Absorption, makeValue(0.5f));
    return volume;
}

ItemPointer makeCoatOfVolume()
{
    auto coat = makeRoughCoat();
    // The transmission is the second child because makeRoughCoat() appends the reflection first.
    // It becomes GGX here, as rough as the reflection.
    coat->children()[1]->parameters["TransmissionModel"] = std::wstring(L"GGX");
    return coat;
}

TEST(LayeredRepresentation, WhatIsWrittenReadsAsTheSameStack)
{
    using enum RepresentationKind;
    // The filter form of a coat, with an index and a normal of its own, so that the round trip has
    // both to lose.
    const auto makeFiltered = [] {
        auto filter = makeClearCoatFilter(makeSvbrdf());
        filter->setKeyedResource(P::ClearCoatIor, makeValue(1.4f));
        filter->setKeyedResource(P::ClearCoatNormal, makeNormal());
        return filter;
    };
    const struct
    {
        const char* name;
        ItemPointer stored;
        // The order of the written nodes need not be that of the stored ones: with both maps,
        // displacement above transparency is stored, but transparency above displacement is
        // written. A coat from a filter is written as a filter again, not as a layering operator.
        std::vector<RepresentationKind> written; ///< each is the last child of the one before
        // Whether the written item carries a description. The one case without it has a filter
        // inside its base layer.
        bool hasProfile = true;
    } cases[] = {
        {"coated",
         makeItem(kLayering, makeRoughCoat(), makeSvbrdf()),
         {AdditionOperator, LayeringOperator, AdditionOperator, SpecularModel}},
        {"below both maps",
         makeFilter(kDisplacement, P::DisplacementHeight, 2.0f,
                    makeFilter(kTransparency, P::TransparencyAlpha, 0.5f,
                               makeItem(kLayering, makeRoughCoat(), makeSvbrdf()))),
         {TransparencyFilter, DisplacementFilter, LayeringOperator, AdditionOperator, SpecularModel}},
        {"filtered", makeFiltered(), {ClearCoatFilter, AdditionOperator, SpecularModel}},
        {"with a map in the base layer",
         makeItem(kLayering, makeRoughCoat(),
                  makeFilter(kTransparency, P::TransparencyAlpha, 0.5f, makeSvbrdf())),
         {AdditionOperator, LayeringOperator, TransparencyFilter, AdditionOperator, SpecularModel},
         false},
        {"volume",
         makeItem(kLayering, makeCoatOfVolume(), makeVolume()),
         {AdditionOperator, LayeringOperator, Volumetric}},
    };
    for (const auto& [name, stored, written, hasProfile] : cases) {
        SCOPED_TRACE(name);
        const LayeredRepresentation read = readLayeredRepresentation(*stored, nullptr);
        const ItemPointer item = writeLayeredRepresentation(read);
        std::vector<RepresentationKind> kinds{item->kind};
        // Follows the last child down to a leaf. The last child of a layering operator is its
        // base, so the coat's nodes do not appear in the list.
        for (auto* below = item.get(); !below->children().empty();)
            kinds.push_back((below = below->children().back().get())->kind);
        EXPECT_EQ(kinds, written);

        EXPECT_EQ(!item->description.empty(), hasProfile);

        const LayeredRepresentation again = readLayeredRepresentation(*item, nullptr);
        EXPECT_EQ(again.coat->spec(), read.coat->spec());
        // The resources are compared through equals(), because the coat is rebuilt on reading and
        // its items are not the same objects.
        EXPECT_TRUE(equals(again.coat->findIorResource(), read.coat->findIorResource()));
        EXPECT_TRUE(equals(again.coat->findNormalResource(), read.coat->findNormalResource()));
        // Where a stack has no such map, both sides are null and compare equal. A map inside the
        // base layer is not lifted out but stays in the base item, where isSame() checks it.
        EXPECT_EQ(again.alpha, read.alpha);
        EXPECT_EQ(again.height, read.height);
        // The volume is left out of isSame() because writing adds an index to it, so the trees
        // differ by design. Only the added 1.5 from makeRoughCoat() is checked.
        if (stored->children().back()->kind == Volumetric)
            EXPECT_EQ(again.baseItem->getKeyedChild(P::VolumeIor)->resource()->meanValue(), 1.5f)
                << "the coat's, which the volume lacked";
        else
            EXPECT_TRUE(isSame(*again.baseItem, *read.baseItem));
    }
}

TEST(LayeredRepresentation, TellsWhyItCannotBeWritten)
{
    const auto refusalOf = [](ItemPointer coat, ItemPointer base) -> std::string {
        LayeredRepresentation stack{.coat = std::make_shared<CoatingLayer>(), .baseItem = std::move(base)};
        // A coat that does not even load gets an answer of its own, so a failure there cannot pass
        // for a refusal to write.
        if (!stack.coat->load(std::move(coat), color::defaultSrgbColorSpec()))
            return "no coat";
        try {
            writeLayeredRepresentation(stack);
            return "";
        } catch (const std::runtime_error& refusal) {
            return refusal.what();
        }
    };
    EXPECT_EQ(refusalOf(makeRoughCoat(), nullptr), "Base layer is missing!");
    auto bending = makeClearCoatFilter(makeSvbrdf());
    // Loading accepts a filter that refracts, and only writing refuses it. The filtered coat of
    // the round trip above, with NonRefractiveDirac, can be written.
    bending->parameters["TransmissionModel"] = std::wstring(L"RefractiveDirac");
    EXPECT_EQ(refusalOf(std::move(bending), makeSvbrdf()), "Coating cannot be stored!");
    auto differing = makeCoatOfVolume();
    // The reflection now says 1.3 while the transmission still says 1.5. The layer loads with
    // both, but they cannot be written as one coat over a volume.
    differing->children()[0]->setKeyedResource(P::SpecularIor, makeValue(1.3f));
    EXPECT_EQ(refusalOf(std::move(differing), makeVolume()),
              "Differing IORs in coating layer not supported!");
}

} // namespace
} // namespace zel::brdf
