#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <utility>

#include "base/half_conversion.h"

namespace zel::base {

struct ImageExtents
{
    uint64_t width = 0;
    uint64_t height = 0;
    uint64_t depth = 0;
    uint64_t channels = 0;

    bool operator==(const ImageExtents&) const = default;
};

template <class T>
class Image;

/// Pixels in memory: channels vary fastest, then x, then y, then depth slices.
class ImageBase
{
public:
    virtual ~ImageBase() = default;

    /// Integers divided by their largest value when `normalize` is 1, plain values otherwise.
    virtual Image<float> toFloatImage(uint32_t normalize) const = 0;
    virtual bool isEmpty() const = 0;
    virtual uint64_t bytesPerValue() const = 0;

    uint64_t width() const { return extents_.width; }
    uint64_t height() const { return extents_.height; }
    uint64_t depth() const { return extents_.depth; }
    uint64_t channels() const { return extents_.channels; }
    const ImageExtents& extents() const { return extents_; }
    uint64_t numPixels() const { return extents_.width * extents_.height * extents_.depth; }
    uint64_t numValues() const { return numPixels() * extents_.channels; }

protected:
    ImageBase() = default;
    ImageBase(const ImageBase&) = default;
    ImageBase& operator=(const ImageBase&) = default;

    ImageExtents extents_;
};

/// Throws std::runtime_error "Invalid size parameters" for extents beyond the limits; the number of values.
uint64_t checkImageExtents(const ImageExtents& extents);

/// An image that owns its block of values. T is float, half, unsigned char or int.
template <class T>
class Image final : public ImageBase
{
public:
    Image() = default;
    Image(uint64_t width, uint64_t height, uint64_t depth, uint64_t channels)
    {
        setSize(width, height, depth, channels);
    }
    explicit Image(const ImageExtents& extents) { setSize(extents); }
    Image(const Image& other) { setSizeAndCopy(other.extents_, other.data()); }
    Image(Image&& other) noexcept { swap(other); }
    Image& operator=(Image other) noexcept
    {
        swap(other);
        return *this;
    }
    void swap(Image& other) noexcept
    {
        std::swap(extents_, other.extents_);
        data_.swap(other.data_);
    }

    Image<float> toFloatImage(uint32_t normalize) const override;
    bool isEmpty() const override { return !data_; }
    uint64_t bytesPerValue() const override { return sizeof(T); }

    T* data() { return data_.get(); }
    const T* data() const { return data_.get(); }
    T* dataEnd() { return data() + numValues(); }
    const T* dataEnd() const { return data() + numValues(); }
    T* pixel(uint64_t x, uint64_t y, uint64_t slice = 0) { return data() + index(x, y, slice); }
    const T* pixel(uint64_t x, uint64_t y, uint64_t slice = 0) const { return data() + index(x, y, slice); }

    /// Values are zero after a change of extents and stay when the extents are the current ones.
    void setSize(const ImageExtents& extents);
    void setSize(uint64_t width, uint64_t height, uint64_t depth, uint64_t channels)
    {
        setSize(ImageExtents{width, height, depth, channels});
    }
    void setSizeAndCopy(const ImageExtents& extents, const T* source);
    void assignFromBuffer(uint64_t width, uint64_t height, uint64_t depth, uint64_t channels, const T* source)
    {
        setSizeAndCopy({width, height, depth, channels}, source);
    }

private:
    uint64_t index(uint64_t x, uint64_t y, uint64_t slice) const
    {
        return ((slice * extents_.height + y) * extents_.width + x) * extents_.channels;
    }

    struct Free
    {
        void operator()(T* values) const { std::free(values); }
    };
    std::unique_ptr<T[], Free> data_;
};

extern template class Image<float>;
extern template class Image<half>;
extern template class Image<unsigned char>;
extern template class Image<int>;

/// The name that appearance code uses.
template <class T>
using Texture = Image<T>;

/// Copies `count` channels of every destination pixel from the source pixel at the same place in memory
/// order.
template <class T>
void copyImageChannels(Image<T>& destination, uint64_t destinationChannel, uint64_t sourceChannel,
                       uint64_t count, const Image<T>& source);

/// Reverses the rows of every depth slice in place: from one texture origin to the other.
void flipImageVertically(float* values, const ImageExtents& extents);
inline void flipImageVertically(Image<float>& image)
{
    flipImageVertically(image.data(), image.extents());
}

} // namespace zel::base
