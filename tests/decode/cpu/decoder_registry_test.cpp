/*
 * Checks how a decoder is picked for a representation: a creator is registered under a class name
 * or a type key, the registry finds it by what the node states, and the decoder it makes has the
 * last word through canDecode. Registrations outlast the statements that make them, so the keys
 * must not be taken elsewhere in the test program.
 */
#include "decode/cpu/decoder_registry.h"

#include <gtest/gtest.h>

#include "support/opened_file.h"

namespace zel::decode {
namespace {

/// Takes what is named "good".
class DecoderOfGoodNodes : public CPUDecoder
{
public:
    void eval(const TexelPosition&, const Vector3&, const Vector3&, float*, float*) const override {}
    bool canDecode(const container::ZelRepresentationNode& node) const override
    {
        return node.name() == "good";
    }
};

std::unique_ptr<CPUDecoder> create()
{
    return std::make_unique<DecoderOfGoodNodes>();
}

TEST(CPUDecoderRegistry, FindsDecodersByClassOrTypeKeyAndAsksThem)
{
    ASSERT_TRUE(registerCPUDecoderCreator("ClassOfThisTest", create));
    EXPECT_FALSE(registerCPUDecoderCreator("ClassOfThisTest", create));
    ASSERT_TRUE(registerCPUDecoderCreator("org.zelmd.Bdi", create));
    // Keys are compared with regard to case.
    EXPECT_FALSE(createCPUDecoderByKey("classofthistest"));

    test::ZelFileBuilder builder;
    for (const std::string name : {"good", "bad"}) {
        builder.group("class/" + name, "Svbrdf").set("RepresentationClass", "ClassOfThisTest");
        // No creator has this class, so the type key has to find the decoder.
        builder.group("type/" + name, "Bdi").set("RepresentationClass", "OfNoDecoder");
        builder.group("none/" + name, "SparseRepresentation");
    }
    test::OpenedFile file(builder);
    const auto isSupported = [&](const char* path) {
        return isRepresentationSupportedByCPUDecoder(&file.get<container::ZelRepresentationNode>(path));
    };
    EXPECT_TRUE(isSupported("class/good"));
    EXPECT_FALSE(isSupported("class/bad"));
    EXPECT_TRUE(isSupported("type/good"));
    EXPECT_FALSE(isSupported("type/bad"));
    // The name alone doesn't help: without a registered key there is no decoder to ask.
    EXPECT_FALSE(isSupported("none/good"));
    EXPECT_FALSE(isRepresentationSupportedByCPUDecoder(nullptr));
}

} // namespace
} // namespace zel::decode
