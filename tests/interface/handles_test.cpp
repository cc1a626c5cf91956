#include <gtest/gtest.h>

#include "interface/handles.h"

namespace zel::interface {
namespace {

TEST(Handles, CountAsNullOnNodesOfOtherClasses)
{
    container::ZelSvbrdfNode svbrdf;
    auto* representation = handleOn<ZelRepresentationHandle>(&svbrdf);
    ASSERT_NE(representation, nullptr);
    EXPECT_EQ(nodeOf(representation), &svbrdf);
    EXPECT_EQ(handleOn<ZelMeasurementHandle>(&svbrdf), nullptr);
    EXPECT_EQ(handleOn<ZelMeasurementHandle>(nullptr), nullptr);

    // What a host does that casts one kind of handle to another.
    EXPECT_EQ(nodeOf(reinterpret_cast<ZelResourceHandle*>(representation)), nullptr);
    EXPECT_EQ(nodeOf(reinterpret_cast<ZelMetadataDocumentHandle*>(representation)), nullptr);
    EXPECT_EQ(nodeOf(static_cast<ZelMeasurementHandle*>(nullptr)), nullptr);
}

} // namespace
} // namespace zel::interface
