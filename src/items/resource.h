#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <shared_mutex>
#include <span>
#include <string>
#include <vector>

#include "base/enumerations.h"
#include "base/image.h"
#include "color/color_spec.h"
#include "nodes/resource_operators.h"

namespace zel::items {

using nodes::PixelSize;
using nodes::SizeMM;

/// A texture's levels, the full resolution first.
using MipChain = std::vector<base::Texture<float>>;
using TexturePointer = std::shared_ptr<const base::Texture<float>>;

/// What a texture is wanted as. Whatever is left out stays as it is stored.
struct TextureRequest
{
    base::TextureOrigin origin = {};
    size_t level = 0;
    /// Resampled to these; a single channel serves any number.
    std::optional<base::ImageExtents> extents = {};
    /// A larger size repeats the texture, a smaller one crops it.
    std::optional<SizeMM> sizeMM = {};
    /// Otherwise each texel is a stored one, as those of "AnisoRotation" always are.
    bool interpolates = true;
    color::ColorSpecPointer colorSpec = {};
    color::ColorTransformPointer transform = {}; ///< takes the place of the one to `colorSpec`
};

/// Where a texture is sampled: fractions of its width and height, with period 1, and of its slices.
struct TexturePosition
{
    double u = 0, v = 0;
    uint64_t slice = 0;
};

/// The data behind one parameter of a representation: a texture, or a single texel that stands for every
/// position. Resources are always shared. Their planes are immutable and shared too, so that copying a
/// resource copies no texel; operations that change values make new planes.
class Resource final
{
public:
    /// What one stored data node holds. The channels of a resource's planes follow one another.
    struct Plane
    {
        std::shared_ptr<const MipChain> levels;
        std::vector<uint64_t> axisPositions; ///< of the stored data's axes: rows, columns, then the others
        std::vector<uint64_t> extraExtents; ///< of the stored axes behind rows and columns, from four axes on
    };
    enum class StorageKind : uint32_t { Float = 0, Half = 2 };

    std::vector<Plane> planes;
    base::TextureChannel channel; ///< only "Color" is converted, and "AnisoRotation" never interpolated
    StorageKind storageKind = StorageKind::Float;
    bool isTexture = false;           ///< whether it varies over the surface and may have a physical size
    double widthMM = 0, heightMM = 0; ///< 0 when unknown, as is what isn't positive or finite
    std::vector<std::wstring> dimensionNames; ///< of the stored axes
    base::TextureOrigin textureOrigin;

    Resource();
    /// The copy has an id of its own and shares the planes.
    Resource(const Resource& other);
    Resource& operator=(const Resource&) = delete;

    /// Never given twice in a process, so that caches can tell a new resource from a freed one.
    uint64_t id() const { return id_; }

    const color::ColorSpecPointer& colorSpec() const { return colorSpec_; }
    void setColorSpec(color::ColorSpecPointer colorSpec);
    /// Everything but the planes.
    void copyPropertiesFrom(const Resource& other);
    void clear() { planes.clear(); }
    /// One texel with these values; whether it is a texture stays as it is.
    void setConstantValues(std::span<const float> values);

    size_t getNumLevels() const;
    uint64_t getNumChannels() const;
    uint64_t getTargetNumChannels(const color::ColorSpecPointer& target) const;
    uint64_t maxWidthPixel(size_t level = 0) const;
    uint64_t maxHeightPixel(size_t level = 0) const;
    PixelSize getPixelSize(size_t level = 0) const;
    /// All zero for a level that the first plane lacks.
    base::ImageExtents getLevelExtent(size_t level) const;
    /// Whether the rows run the other way than from there. False where either origin isn't known.
    bool hasOtherOrigin(base::TextureOrigin origin) const;
    /// Lets the rows begin there. Where that isn't known of the texture, they stay as they lie.
    void turnRows(base::TextureOrigin origin);

    /// The stored level itself where nothing has to change, a new texture otherwise. Null when the request
    /// can't be met.
    TexturePointer loadTexture(const TextureRequest& request) const;

    // Samples of level 0; whether all of `values` were filled. An origin that differs from the stored one
    // turns v around.
    bool sampleAt(std::span<float> values, const TexturePosition& position, base::TextureOrigin origin,
                  bool bilinear) const;
    bool sampleColorAt(std::span<float> values, const TexturePosition& position, base::TextureOrigin origin,
                       const color::ColorSpecPointer& target) const;
    /// Bilinear and across mip levels. A footprint is how far one step in x or y of the output goes.
    bool sampleFiltered(std::span<float> values, const TexturePosition& position,
                        const TexturePosition& footprintX, const TexturePosition& footprintY,
                        base::TextureOrigin origin) const;
    /// Draws a window of the surface, which the texture covers once where its size isn't known. False without
    /// planes.
    bool renderToTexture(base::Texture<float>& output, base::TextureOrigin origin, PixelSize size,
                         SizeMM sizeMM, SizeMM offsetMM) const;
    /// All channels in one plane; false without planes.
    bool mergePlanes();

    struct Route
    {
        bool exists; ///< false where values in one specification can't become the other
        color::ColorTransformPointer transform; ///< null where there is nothing to do
    };
    Route getColorTransformTo(const color::ColorSpecPointer& target) const;

    // Arithmetic and statistics: resource_arithmetic.cpp.

    /// This resource `operation` the other one, texel by texel, at the larger size. Nothing changes when it
    /// answers false.
    bool combine(const Resource& other, nodes::ResourceOperation operation);
    // The same, but a refusal throws std::runtime_error.
    Resource& multiply(const Resource& other);
    Resource& divide(const Resource& other);
    // Where nobody else holds the texels they change in place.
    void scaleValues(float factor);
    void divideByConstant(float divisor);
    float minValue() const;
    float maxValue() const;
    float meanValue() const;
    std::vector<float> channelMeans() const;
    /// NaN differs from everything.
    bool differsFrom(float value) const;

private:
    Route computeColorTransform(const color::ColorSpec& target) const;

    const uint64_t id_;
    color::ColorSpecPointer colorSpec_;

    // The transform to the last target that was asked for. Cached specifications outlive their file, so the
    // key is held weakly.
    mutable std::shared_mutex transformLock_;
    mutable std::weak_ptr<const color::ColorSpec> cachedTarget_;
    mutable Route cachedRoute_{false, nullptr};
};

using ResourcePointer = std::shared_ptr<Resource>;

/// What loadTexture answers, for callers that let the resource go. Where nobody else holds it, its texels are
/// changed in place and only they stay in memory.
TexturePointer takeTexture(ResourcePointer resource, const TextureRequest& request);

ResourcePointer makeConstantResource(std::span<const float> values, base::TextureChannel channel);
/// A copy with its colours in the other specification; null when there is nothing to convert, or no way to.
ResourcePointer convertResourceColorSpec(const Resource& resource, const color::ColorSpecPointer& target);

} // namespace zel::items
