/*
 * Stores a color texture in the diffuse model of a file, reads the model back as an item and
 * checks that locations, texels, width and color specification survived.
 */
#include "items/resource_storing.h"

#include <gtest/gtest.h>

#include "items/item_reading.h"
#include "items/made_resource.h"
#include "support/material_builder.h"
#include "support/opened_file.h"

namespace zel::items {
namespace {

using container::ZelRepresentationNode;
using P = nodes::RepresentationParameter;

/// A file whose only representation is an SVBRDF with a diffuse and a specular model.
struct StoredFile : test::ZelFileBuilder, test::MaterialBuilder
{
    // The file builder is listed first among the bases and so exists by the time the material
    // builder is constructed with it.
    StoredFile() : MaterialBuilder(static_cast<test::ZelFileBuilder&>(*this)), svbrdf(addSvbrdf()) {}

    Svbrdf svbrdf;
};
const std::string kDiffuse = "@Materials/Fabric/@Representations/0/@Operands/0";

TEST(ResourceStoring, WhatIsWrittenReadsBack)
{
    const ResourcePointer texture = makeTexture({{{2, 1, 3, {1, 2, 3, 4, 5, 6}}}}, {20, 10},
                                                base::TextureChannel::Color, color::defaultSrgbColorSpec());
    test::OpenedFile file{StoredFile()};
    auto& model = file.get<ZelRepresentationNode>(kDiffuse);
    ZelResourceItem item(texture);
    ResourceLookupMap map;
    // The test ends here if storing fails, so keepCreated() follows only a success.
    ASSERT_TRUE(item.store(model, P::DiffuseColor, true, map));
    map.keepCreated();

    const auto read = readRepresentationItem(model);
    const ZelResourceItem* color = read->getKeyedChild(P::DiffuseColor);
    // Asserted and not just expected, because the lines below dereference both pointers.
    ASSERT_TRUE(color && color->resource());
    EXPECT_EQ(color->locations, item.locations);
    EXPECT_EQ(valuesOf(color->resource()->loadTexture({})), valuesOf(texture->loadTexture({})));
    EXPECT_EQ(color->getSizeMM().width, 20);
    EXPECT_TRUE(color->resource()->colorSpec());
}

} // namespace
} // namespace zel::items
