#include "brdf/layers/layered_representation.h"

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

ItemPointer makeSvbrdf()
{
    auto svbrdf = makeItem(RepresentationKind::AdditionOperator, makeItem(RepresentationKind::DiffuseModel),
                           makeItem(RepresentationKind::SpecularModel));
    svbrdf->representationClass = RepresentationClass::Svbrdf;
    return svbrdf;
}

ItemPointer makeRoughCoat()
{
    auto specular = makeItem(RepresentationKind::SpecularModel);
    specular->parameters = {
        {"Model", L"GGX"}, {"Variant", L"Ross2005"}, {"FresnelVariant", L"SimpleFresnel"}};
    auto transmission = makeItem(RepresentationKind::TransmissionModel);
    transmission->parameters = {{"TransmissionModel", L"RefractiveDirac"}};
    transmission->setKeyedResource(P::TransmissionIor, makeValue(1.5f));
    auto coat = makeItem(RepresentationKind::AdditionOperator, std::move(specular), std::move(transmission));
    coat->representationClass = RepresentationClass::Svbsdf;
    return coat;
}

ItemPointer makeClearCoatFilter(ItemPointer base)
{
    auto filter = makeItem(RepresentationKind::ClearCoatFilter, std::move(base));
    filter->parameters["TransmissionModel"] = std::wstring(L"NonRefractiveDirac");
    return filter;
}

ItemPointer makeFilter(RepresentationKind kind, P parameter, float value, ItemPointer input)
{
    auto filter = makeItem(kind, std::move(input));
    filter->setKeyedResource(parameter, makeValue(value));
    return filter;
}

constexpr auto kLayering = RepresentationKind::LayeringOperator;
constexpr auto kTransparency = RepresentationKind::TransparencyFilter;
constexpr auto kDisplacement = RepresentationKind::DisplacementFilter;

TEST(LayeredRepresentation, TakesAStackApart)
{
    items::ZelMaterialItem material;
    material.exampleSpectra.wavelengths = {400, 500};
    auto* stack = material.appendRepresentation(
        makeFilter(kTransparency, P::TransparencyAlpha, 0.5f,
                   makeFilter(kDisplacement, P::DisplacementHeight, 2.0f,
                              makeItem(kLayering, makeRoughCoat(), makeSvbrdf()))));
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
    const auto refusalOf = [](const ItemPointer& item) -> std::string {
        try {
            readLayeredRepresentation(*item, nullptr);
            return "";
        } catch (const std::runtime_error& refusal) {
            return refusal.what();
        }
    };
    auto tooNew = makeItem(kLayering, makeRoughCoat(), makeSvbrdf());
    tooNew->version = {1, 10, 0};
    EXPECT_EQ(refusalOf(tooNew), "Representation version not supported");
    EXPECT_EQ(refusalOf(makeItem(RepresentationKind::Svbrdf)), "Representation type not supported");
    EXPECT_EQ(refusalOf(makeItem(kLayering)), "Base layer is missing!");
    EXPECT_EQ(refusalOf(makeItem(kTransparency)), "Base layer is missing!");
    EXPECT_EQ(refusalOf(makeItem(kLayering, makeRoughCoat(), makeRoughCoat(), makeSvbrdf())),
              "More than one transmissive layer not supported yet!");
    EXPECT_EQ(refusalOf(makeItem(kLayering, makeSvbrdf(), makeSvbrdf())),
              "Creation of Coating Layer failed.");
    EXPECT_EQ(refusalOf(makeItem(kTransparency, makeItem(kTransparency, makeSvbrdf()))),
              "Multiple transparency filter nodes not supported!");
    EXPECT_EQ(refusalOf(makeItem(kDisplacement, makeItem(kDisplacement, makeSvbrdf()))),
              "Multiple displacement filter nodes not supported!");
}

} // namespace
} // namespace zel::brdf
