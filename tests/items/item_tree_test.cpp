/*
 * Exercises the item tree in memory, without any file: copying, finding layers, adapting to an
 * older version, and evaluating the resource items that hang from representation items. Trees are
 * put together with appendChild() and setKeyedResource() and then queried. Many checks compare
 * resource pointers and not values, because whether two places share one resource, or a caller
 * gets a copy, is part of what is tested.
 */
#include <gtest/gtest.h>

#include "items/layers.h"
#include "items/material_item.h"
#include "support/captured_log.h"

namespace zel::items {
namespace {

using Kind = RepresentationKind;
using P = RepresentationParameter;
using nodes::ResourceOperation;

// The default of 1.0.0 serves tests in which the version plays no part.
std::unique_ptr<ZelRepresentationItem> makeItem(Kind kind, container::Version version = {1, 0, 0})
{
    return std::make_unique<ZelRepresentationItem>(kind, version);
}

// A constant of a single channel, so its meanValue() is the value itself and can be compared
// exactly.
ResourcePointer makeValue(float value)
{
    return makeConstantResource({&value, 1}, base::TextureChannel::Lobe);
}

TEST(ItemTree, OwnedCopiesKeepWhatWasSharedTogether)
{
    // One resource is used twice, on the root and on a child, so the copy has to remember across
    // the whole tree what it has already duplicated.
    ZelRepresentationItem original(Kind::Svbrdf, {1, 0, 0});
    const ResourcePointer shared = makeValue(0.5f);
    original.setKeyedResource(P::SvbrdfAlpha, shared);
    original.appendChild(makeItem(Kind::SpecularModel))->setKeyedResource(P::SpecularLobes, shared);

    const ZelRepresentationItem copy(original, ResourceCopies::Own);
    const ResourcePointer& alpha = copy.getKeyedChild(P::SvbrdfAlpha)->resource();
    EXPECT_NE(alpha, shared);
    // The lobes belong to the child model, so the lookup from the root needs its second argument
    // to find them. Equal pointers show that both places got the same new copy.
    EXPECT_EQ(alpha, copy.getKeyedChild(P::SpecularLobes, true)->resource());
    EXPECT_EQ(
        ZelRepresentationItem(original, ResourceCopies::Shared).getKeyedChild(P::SvbrdfAlpha)->resource(),
        shared);
}

TEST(ItemTree, LayersCountFromTheBaseUpwards)
{
    // Layers are appended from the top down: layers[2] is the base and layers[1], directly above
    // it, the lowest coat.
    ZelRepresentationItem root(Kind::TransparencyFilter, {1, 8, 0});
    ZelRepresentationItem* layering = root.appendChild(makeItem(Kind::LayeringOperator));
    ZelRepresentationItem* layers[3];
    for (auto& layer : layers)
        layer = layering->appendChild(makeItem(Kind::AdditionOperator));
    ZelRepresentationItem* model = layers[1]->appendChild(makeItem(Kind::SpecularModel));

    EXPECT_EQ(getLayerItemByRole(&root, LayerRole::Base), layers[2]);
    EXPECT_EQ(getLayerItemByRole(&root, LayerRole::LowestCoat), layers[1]);
    // The model is no layer itself; its role and index are those of the layer that contains it.
    EXPECT_EQ(findLayerRole(model), LayerRole::LowestCoat);
    EXPECT_EQ(findLayerIndex(model), 1);
    // The root lies above the layering operator and so in no layer, which gives -1.
    EXPECT_EQ(findLayerIndex(&root), -1);

    test::CapturedLog log;
    layers[0]->appendChild(makeItem(Kind::LayeringOperator));
    // With two layering operators side by side it is unclear which one counts, so the role has no
    // item and a message is logged.
    ZelRepresentationItem twice(Kind::TransparencyFilter, {});
    twice.appendChild(makeItem(Kind::LayeringOperator));
    twice.appendChild(makeItem(Kind::LayeringOperator));
    EXPECT_EQ(getLayerItemByRole(&twice, LayerRole::LowestCoat), nullptr) << "two operators count as none";
    EXPECT_FALSE(log.take().empty());
}

TEST(ItemTree, AnOldVersionTakesFiltersIntoTheSvbrdfOrNothing)
{
    // Returns a new tree each time, because the cases below change theirs. The filter holds the
    // alpha, and the Svbrdf under it a diffuse and a specular model.
    const auto makeFiltered = [] {
        auto filter = makeItem(Kind::TransparencyFilter, {1, 4, 0});
        filter->representationClass = RepresentationClass::Svbrdf;
        filter->setKeyedResource(P::TransparencyAlpha, makeValue(0.25f));
        ZelRepresentationItem* svbrdf = filter->appendChild(makeItem(Kind::Svbrdf));
        svbrdf->appendChild(makeItem(Kind::DiffuseModel));
        svbrdf->appendChild(makeItem(Kind::SpecularModel, {1, 5, 0}));
        return filter;
    };
    constexpr container::Version kOld{1, 0, 0};
    // The source is a temporary that is gone after this statement, so the adapted tree has to
    // stand on its own.
    const auto adapted = adaptToVersion(*makeFiltered(), kOld);
    ASSERT_TRUE(adapted);
    EXPECT_EQ(adapted->version, kOld);
    // The filter's transparency of 0.25 is now the alpha of the Svbrdf, which has become the root.
    EXPECT_EQ(adapted->getKeyedChild(P::SvbrdfAlpha)->resource()->meanValue(), 0.25f);

    const auto withFresnel = makeFiltered();
    // Child 1 of the Svbrdf is the specular model. Its Fresnel can't be expressed in 1.0.0, so
    // there is no result at all rather than one that looks different.
    withFresnel->children()[0]->children()[1]->setKeyedResource(P::SpecularFresnel, makeValue(0.04f));
    EXPECT_FALSE(adaptToVersion(*withFresnel, kOld));
    const auto withCoat = makeItem(Kind::ClearCoatFilter, {1, 4, 0});
    withCoat->representationClass = RepresentationClass::Svbrdf;
    withCoat->appendChild(makeFiltered());
    EXPECT_FALSE(adaptToVersion(*withCoat, kOld)) << "the coat would be lost";
}

TEST(ResourceItem, EvaluatesFromTheLeftWithoutChangingWhatIsStored)
{
    // The operands are 10, 5, 2.5 and 1.25. With the second switched off the result is 10 - 2.5 -
    // 1.25 = 6.25.
    ZelResourceItem difference;
    difference.operation = ResourceOperation::Subtract;
    ZelResourceItem* operands[4];
    for (int i = 0; i < 4; ++i)
        operands[i] =
            difference.appendOperand(std::make_unique<ZelResourceItem>(makeValue(10.0f / (1 << i))));
    operands[1]->enabled = false;
    EXPECT_EQ(difference.getResource()->meanValue(), 10.0f - 2.5f - 1.25f);
    // The first operand is where the subtraction starts, so the result must not be written back
    // into its resource.
    EXPECT_EQ(operands[0]->resource()->meanValue(), 10.0f);

    // Only operand 0 is left. The shared resource comes back without a copy, but a caller that
    // asks for its own must get another one.
    operands[2]->enabled = operands[3]->enabled = false;
    EXPECT_EQ(difference.getResource(), operands[0]->resource()) << "a single operand is passed through";
    EXPECT_NE(difference.getResource(ResourceCopies::Own), operands[0]->resource());
}

TEST(ResourceItem, WithoutAnOperationOnlyASingleOperandHasAValue)
{
    // No operand gives null and a single one its own resource; two can't be combined without an
    // operation, so that throws.
    ZelResourceItem item;
    EXPECT_FALSE(item.getResource());
    item.appendOperand(std::make_unique<ZelResourceItem>(makeValue(2.0f)));
    EXPECT_EQ(item.getResource(), item.operands()[0]->resource());
    item.appendOperand(std::make_unique<ZelResourceItem>(makeValue(1.0f)));
    EXPECT_THROW(item.getResource(), std::runtime_error);
}

TEST(ResourceItem, NewDataAreNotTakenForWhatIsStored)
{
    ZelRepresentationItem item(Kind::SpecularModel, {1, 0, 0});
    ZelResourceItem* product = item.setKeyedResource(P::SpecularLobes, makeValue(2.0f), makeValue(3.0f));
    ASSERT_EQ(product->operands().size(), 2u);
    // Set as if the operand had been read from a file, to see that the location is dropped with
    // the old data. If it stayed, the new values would pass for those stored under "Lobes".
    product->operands()[1]->locations = {"Lobes"};
    // The existing product item is reused, so pointers to it stay valid; its value is now 4 * 5 =
    // 20.
    EXPECT_EQ(item.setKeyedResource(P::SpecularLobes, makeValue(4.0f), makeValue(5.0f)), product);
    EXPECT_EQ(product->getResource()->meanValue(), 20.0f);
    EXPECT_TRUE(product->operands()[1]->locations.empty());

    ZelResourceItem* plain = item.setKeyedResource(P::SpecularLobes, nullptr, makeValue(6.0f));
    EXPECT_EQ(plain->operation, ResourceOperation::Lookup) << "a factor alone is the resource";
    EXPECT_EQ(plain->getResource()->meanValue(), 6.0f);
}

TEST(ResourceItem, HashesAndComparesByResourceNotByContent)
{
    const ResourcePointer resource = makeValue(1.0f);
    const ZelResourceItem leaf(resource);
    // A sum of one operand has the value of that operand and must therefore count as equal to the
    // bare leaf, in the hash as well as in the comparison.
    ZelResourceItem sum;
    sum.operation = ResourceOperation::Add;
    sum.appendOperand(std::make_unique<ZelResourceItem>(resource));
    EXPECT_EQ(hashResourceItem(sum), hashResourceItem(leaf));
    EXPECT_TRUE(resourceItemsEquivalent(sum, leaf));
    // The same value in another resource object is a different resource.
    const ZelResourceItem equalContent(makeValue(1.0f));
    EXPECT_NE(hashResourceItem(equalContent), hashResourceItem(leaf));
    EXPECT_FALSE(resourceItemsEquivalent(equalContent, leaf));
}

} // namespace
} // namespace zel::items
