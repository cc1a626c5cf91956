#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "base/enumerations.h"
#include "container/node_classes.h"

namespace zel::nodes {

using container::ZelResourceNode;

// What every resource answers, whatever its class: a texture, a uniform value, a colour or a spectrum. All of
// it is read from the file at each call. Data that are missing or don't fit give the answer for "none".

/// The numbers are those of the exported interface.
enum class ResourceKind : int32_t {
    Collection = -1,
    Enumeration,
    Data,
    MipMap,
    Uniform,
    TrichromaticColor,
    Spectrum
};
ResourceKind getResourceKind(const ZelResourceNode& resource);
/// Whether the resource holds values for each texel, or resources that do.
bool isTexture(const ZelResourceNode& resource);
/// Whether there are resources of their own below it, which nothing that replaces it may take along. Levels
/// and members belong to their resource.
bool holdsResources(const ZelResourceNode& resource);
/// A level of a mip map or a member of an enumeration; null beyond them.
const ZelResourceNode* getMember(const ZelResourceNode& resource, size_t index);

/// Files below version 1 keep sizes, origins and channels of textures in other places, such as the metadata
/// of the representation that uses the texture.
enum class LegacyPlaces { Search, Ignore };

int32_t getWidthPixel(const ZelResourceNode& resource, int32_t otherwise = 0,
                      LegacyPlaces places = LegacyPlaces::Search);
int32_t getHeightPixel(const ZelResourceNode& resource, int32_t otherwise = 0,
                       LegacyPlaces places = LegacyPlaces::Search);
float getWidthMM(const ZelResourceNode& resource, float otherwise = 0,
                 LegacyPlaces places = LegacyPlaces::Search);
float getHeightMM(const ZelResourceNode& resource, float otherwise = 0,
                  LegacyPlaces places = LegacyPlaces::Search);
/// Where the first row of the data lies. Only a resource outside any other takes `otherwise`.
base::TextureOrigin getTextureOrigin(const ZelResourceNode& resource, base::TextureOrigin otherwise = {},
                                     LegacyPlaces places = LegacyPlaces::Search);
/// What the values stand for; empty when nothing says it.
base::TextureChannel readImageNodeType(const ZelResourceNode& resource, base::TextureChannel otherwise = {},
                                       LegacyPlaces places = LegacyPlaces::Search);

// Whether the file took the value. Values without texels have neither size nor origin.
bool setWidthMM(ZelResourceNode& resource, float width);
bool setHeightMM(ZelResourceNode& resource, float height);
/// An empty origin removes the stored one.
bool setTextureOrigin(ZelResourceNode& resource, base::TextureOrigin origin);
bool writeType(ZelResourceNode& resource, base::TextureChannel channel);

/// The number of dimensions of the stored values, and their extents in stored order; 0 beyond them.
size_t getDataNumDims(const ZelResourceNode& resource);
uint64_t getDataDimExtent(const ZelResourceNode& resource, size_t dimension);
/// Whether all values are stored as 16-bit floats.
bool isHalfPrecision(const ZelResourceNode& resource);

// Resources of a single value, colour or spectrum.
std::optional<float> getScalar(const ZelResourceNode& resource);
std::optional<std::array<float, 3>> getColor(const ZelResourceNode& resource);
/// Empty when there are none, as for every texture.
std::vector<float> getValues(const ZelResourceNode& resource);

/// Whether the channels are wavelengths. These are in nanometres.
bool isSpectral(const ZelResourceNode& resource);
std::vector<float> getWavelengths(const ZelResourceNode& resource);
struct StoredSpectrum
{
    std::vector<float> wavelengths, values;
};
/// None when there isn't one value for each wavelength.
std::optional<StoredSpectrum> getSpectrum(const ZelResourceNode& resource);
/// Whether the values can be delivered as spectra. What isn't a colour always can.
bool canConvertToSpectra(const ZelResourceNode& resource, bool acceptNonSpectral);
/// The colour specification that is stored with the resource or around it, or null.
container::ZelColorSpecNode* getColorSpecNode(const ZelResourceNode& resource);
/// The one by which the values are read, which older files keep with their users. Null when the values aren't
/// colours.
container::ZelColorSpecNode* findColorSpecOfColors(const ZelResourceNode& resource);

/// All values of a dataset of one dimension; empty for any other.
std::vector<float> readFloatList(const container::ZelBaseNode& node, const std::string& dataset);
std::vector<int32_t> readIntList(const container::ZelBaseNode& node, const std::string& dataset);

/// Some values hold for everything below the resource that has them: the nearest of `resource` and those
/// around it with a dataset of that name, or null.
const ZelResourceNode* findDatasetHolder(const ZelResourceNode& resource, const std::string& dataset);

/// The names that lead to the resource from the outermost one around it, which isn't named itself.
std::string buildResourceNodePath(const ZelResourceNode& resource);

} // namespace zel::nodes
