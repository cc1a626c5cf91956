#pragma once

#include "support/zel_file_builder.h"

namespace zel::test {

/// What a parameter's resource holds: rows of texels, or one texel that is the same everywhere.
struct TestTexture
{
    hsize_t width = 1, height = 1;
    std::vector<float> values;       ///< a texel's channels lie together
    float sizeMM = 0.0f;             ///< 0: no texture, or one without a size
    std::string_view colorSpec = ""; ///< "sRGB,E", "XYZ,E", "400,500,600 nm" or "sensor"
    std::string_view origin = "";
};

/// A material with its representations, as real files hold them:
///
///     ZelFileBuilder file;
///     MaterialBuilder material(file);
///     const auto svbrdf = material.addSvbrdf();
///     material.set(svbrdf.diffuse, "Color", {.values = {0.5f, 0.25f, 0.125f}, .colorSpec = "sRGB,E"});
class MaterialBuilder
{
public:
    explicit MaterialBuilder(const ZelFileBuilder& file, std::string_view name = "Fabric");

    const GroupBuilder& group() const { return material_; }

    GroupBuilder addRepresentation(std::string_view typeKey, std::string_view representationClass,
                                   std::initializer_list<int32_t> version = {1, 9, 0});

    struct Svbrdf
    {
        GroupBuilder representation, diffuse, specular;
    };
    /// A Lambert and a GGX model with normalised Schlick reflection.
    Svbrdf addSvbrdf();

    /// Gives a model or filter a parameter.
    void set(const GroupBuilder& model, const std::string& parameter, const TestTexture& texture);
    /// The same with several resources, as the lobes of a car paint.
    void setEach(const GroupBuilder& model, const std::string& parameter,
                 const std::vector<TestTexture>& textures);
    /// A look-up of that name, with the resources that it leads to.
    void addLookup(const GroupBuilder& holder, const std::string& name,
                   const std::vector<TestTexture>& textures);

private:
    void addResource(const std::string& location, const TestTexture& texture);
    void addColorSpec(std::string_view name);

    GroupBuilder file_;
    GroupBuilder material_;
    int numRepresentations_ = 0;
    int numResources_ = 0;
};

} // namespace zel::test
