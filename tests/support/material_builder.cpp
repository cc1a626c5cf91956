/*
 * Writes a material with its representations, resources and colour specifications into a test's
 * file. A parameter goes from set through setEach to addLookup, which has addResource store each
 * texture under a new location and then lists these locations under the parameter's name. The
 * containers are asked for by name wherever they are needed, since GroupBuilder::group opens a
 * group that is there and creates one that isn't. Two counters keep the names within one builder
 * apart.
 */
#include "support/material_builder.h"

#include <stdexcept>

namespace zel::test {

// file_ takes only the GroupBuilder part of the file builder. It is kept beside material_ because
// colour specifications lie at the root and are shared by all materials.
MaterialBuilder::MaterialBuilder(const ZelFileBuilder& file, std::string_view name)
    : file_(file), material_(file.group("@Materials", "Collection<Material>").group(name, "Material"))
{
}

GroupBuilder MaterialBuilder::addRepresentation(std::string_view typeKey,
                                                std::string_view representationClass,
                                                std::initializer_list<int32_t> version)
{
    // Representations are named by their order of creation, "0", "1" and so on, whatever their
    // type.
    const GroupBuilder representation = material_.group("@Representations", "Enumeration<Representation>")
                                            .group(std::to_string(numRepresentations_++), typeKey);
    representation.set("Version", version).set("RepresentationClass", representationClass);
    return representation;
}

MaterialBuilder::Svbrdf MaterialBuilder::addSvbrdf()
{
    const GroupBuilder representation = addRepresentation("Svbrdf", "SVBRDF");
    const GroupBuilder models = representation.group("@Operands", "Enumeration<Representation>");
    const GroupBuilder diffuse = models.group("0", "LambertDiffuseModel");
    const GroupBuilder specular = models.group("1", "GGXSpecularModel");
    specular.set("Fresnel", true).set("FresnelVariant", "Schlick1994Normalized").set("NumLobes", 1);
    return {representation, diffuse, specular};
}

void MaterialBuilder::set(const GroupBuilder& model, const std::string& parameter, const TestTexture& texture)
{
    setEach(model, parameter, {texture});
}

void MaterialBuilder::setEach(const GroupBuilder& model, const std::string& parameter,
                              const std::vector<TestTexture>& textures)
{
    addLookup(model.group("@Resources", "Collection<ResourceOperator>"), parameter, textures);
}

void MaterialBuilder::addLookup(const GroupBuilder& holder, const std::string& name,
                                const std::vector<TestTexture>& textures)
{
    // The counter runs on across parameters and models: a "Color" and then a "Roughness" lie at
    // "Color0" and "Roughness1", and a "Color" of another model gets a location of its own.
    std::vector<std::string> locations;
    for (const TestTexture& texture : textures) {
        locations.push_back(name + std::to_string(numResources_++));
        addResource(locations.back(), texture);
    }
    holder.group(name, "ResourceLookupOperator").list("ResourceLocations", locations);
}

void MaterialBuilder::addResource(const std::string& location, const TestTexture& texture)
{
    // Divides the number of values below, so neither width nor height may be 0.
    const hsize_t numTexels = texture.width * texture.height;
    // A single texel is an image only if it has a size in millimetres; otherwise it is stored as a
    // uniform value without width and height.
    const bool isTexture = texture.sizeMM > 0 || numTexels > 1;
    const GroupBuilder resource =
        material_.group("@Resources", "ResourceCollection").group(location, isTexture ? "Image" : "Uniform");
    // Rows come first, then columns, then channels, whose number follows from the values: 12
    // values for 2 by 2 texels make 3 channels.
    if (isTexture)
        resource.set("Data", texture.values,
                     {texture.height, texture.width, texture.values.size() / numTexels});
    else
        resource.set("Data", texture.values);
    if (texture.sizeMM > 0)
        resource.set("WidthMM", texture.sizeMM).set("HeightMM", texture.sizeMM);
    if (!texture.origin.empty())
        resource.set("TextureOrigin", texture.origin);
    if (!texture.colorSpec.empty()) {
        addColorSpec(texture.colorSpec);
        resource.set("Type", "Color").link("ColorSpec", "$(COLORSPECS)/" + std::string(texture.colorSpec));
    }
}

// Adds a specification once per file, under the very name by which addResource links to it. Names
// other than the four known ones throw.
void MaterialBuilder::addColorSpec(std::string_view name)
{
    constexpr float kThird = 1.0f / 3.0f;
    const GroupBuilder specs = file_.group("@ColorSpecs", "Collection<ColorSpec>");
    if (H5Lexists(specs.id(), std::string(name).c_str(), H5P_DEFAULT) > 0)
        return; // another texture has it
    const GroupBuilder spec = specs.group(name, "ColorSpec");
    if (name == "400,500,600 nm") {
        spec.set("Type", "Spectral").set("Wavelengths", {400.0f, 500.0f, 600.0f});
        return;
    }
    if (name == "sensor") {
        // The extents {1, 3} make one response curve over the three wavelengths.
        spec.group("@SpectralSpec", "SpectralSpec")
            .group("@SpectralResponse", "SpectrumArray")
            .set("Wavelengths", {400.0f, 500.0f, 600.0f})
            .set("Data", {0.5f, 1.0f, 0.25f}, {1, 3});
        return;
    }
    const GroupBuilder colors = spec.group("@Chromaticities", "Regular");
    // Equal coordinates of a third are the white point of equal energy, illuminant E, for both RGB
    // spaces below.
    colors.set("WhitePoint", {kThird, kThird});
    if (name == "sRGB,E")
        colors.set("RedPrimary", {0.64f, 0.33f})
            .set("GreenPrimary", {0.3f, 0.6f})
            .set("BluePrimary", {0.15f, 0.06f});
    else if (name == "XYZ,E")
        colors.set("RedPrimary", {1.0f, 0.0f})
            .set("GreenPrimary", {0.0f, 1.0f})
            .set("BluePrimary", {0.0f, 0.0f});
    else
        throw std::invalid_argument("no such colour specification for tests: " + std::string(name));
}

} // namespace zel::test
