/*
 * Manages the block behind an image and converts, copies and flips its values. An image has either
 * no block and zero extents or a block that fits its extents. setSize keeps it so: it checks the
 * extents, drops the old block and records the new extents once cleared memory is there. Copying
 * and conversion rely on this and multiply extents without another overflow check. Blocks come
 * from calloc because the image's deleter calls free.
 */
#include "base/image.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <new>
#include <stdexcept>
#include <type_traits>

#ifdef __linux__
#include <sys/mman.h>
#endif

namespace zel::base {

namespace {

/// A fixed-point value, of which the largest is exactly 1.
template <class T>
float normalized(T value)
{
    // For bytes, the quotient of floats is the rounded quotient of doubles already.
    using Quotient = std::conditional_t<sizeof(T) == 1, float, double>;
    // An int needs doubles: as a float, 2147483647 would round up to 2147483648. The bound catches
    // the smallest int, whose quotient lies just below -1.
    return static_cast<float>(std::max(value / Quotient(std::numeric_limits<T>::max()), Quotient(-1)));
}

/// Zeros, or null. Large blocks come cleared from the system, so that no loop touches them before their first
/// use, and in large pages: a texture's first write would otherwise wait for thousands of small ones.
void* allocateCleared(uint64_t count, uint64_t valueSize)
{
    uint64_t size;
    // A count that fits 64 bits may still overflow in bytes, as 2^62 floats do; setSize turns the
    // null into bad_alloc.
    if (__builtin_mul_overflow(count, valueSize, &size))
        return nullptr;
    void* block = std::calloc(size, 1);
#ifdef MADV_HUGEPAGE
    constexpr uint64_t kPage = 4096;
    constexpr uint64_t kLarge = uint64_t(4) << 20;
    if (block && size >= kLarge) {
        // madvise wants a page-aligned start. The negated address modulo 4096 is the distance to
        // the next page: 4080 for an address 16 bytes into one, 0 on a boundary.
        const uint64_t offset = -reinterpret_cast<uintptr_t>(block) % kPage;
        madvise(static_cast<char*>(block) + offset, size - offset, MADV_HUGEPAGE);
    }
#endif
    return block;
}

} // namespace

uint64_t checkImageExtents(const ImageExtents& extents)
{
    const auto [width, height, depth, channels] = extents;
    // Long one-dimensional tables are valid images: only extents that all are out of bounds are refused.
    bool refused = width > 65536 && height > 65536 && depth > 65536 && channels > 1024;
    uint64_t count = 0;
    // A zero extent skips the products and gives the valid count 0. Otherwise the product must
    // fit: 2^33 by 2^33 pixels are refused even with one slice and one channel.
    if (width && height && depth && channels)
        refused = refused || __builtin_mul_overflow(width, height, &count) ||
                  __builtin_mul_overflow(count, depth, &count) ||
                  __builtin_mul_overflow(count, channels, &count);
    if (refused)
        throw std::runtime_error("Invalid size parameters");
    return count;
}

template <class T>
void Image<T>::setSize(const ImageExtents& extents)
{
    // Comes before any change, so that refused extents leave the image as it was.
    const uint64_t count = checkImageExtents(extents);
    if (extents == extents_)
        return;
    // Releasing first avoids holding two large blocks at once; zeroed extents leave a consistent
    // empty image if the allocation fails.
    data_.reset();
    extents_ = {};
    if (count == 0)
        return;
    data_.reset(static_cast<T*>(allocateCleared(count, sizeof(T))));
    if (!data_)
        throw std::bad_alloc();
    extents_ = extents;
}

template <class T>
void Image<T>::setSizeAndCopy(const ImageExtents& extents, const T* source)
{
    // `source` may point into this image only if the extents stay the same, since a change frees
    // the block. A null source copies nothing.
    setSize(extents);
    if (data_ && source)
        std::memmove(static_cast<void*>(data()), source, numValues() * sizeof(T));
}

template <class T>
Image<float> Image<T>::toFloatImage([[maybe_unused]] uint32_t normalize) const
{
    if constexpr (std::is_same_v<T, float>)
        return *this;
    Image<float> result(extents_);
    if constexpr (std::is_same_v<T, half>)
        convertHalfToFloat(data(), result.data(), numValues());
    else if (std::is_integral_v<T> && normalize == 1)
        std::transform(data(), dataEnd(), result.data(), normalized<T>);
    else
        std::transform(data(), dataEnd(), result.data(), [](T value) { return static_cast<float>(value); });
    return result;
}

template class Image<float>;
template class Image<half>;
template class Image<unsigned char>;
template class Image<int>;

template <class T>
void copyImageChannels(Image<T>& destination, uint64_t destinationChannel, uint64_t sourceChannel,
                       uint64_t count, const Image<T>& source)
{
    if (destination.isEmpty())
        return;
    // Subtracting avoids a wrap of `first + count`: with 4 channels, first 3 and count 2 fail
    // because only 1 is left.
    const auto holds = [count](const Image<T>& image, uint64_t first) {
        return first <= image.channels() && count <= image.channels() - first;
    };
    // Only pixel counts are compared, so the shapes may differ and a larger source is read from
    // its start.
    if (!holds(destination, destinationChannel) || !holds(source, sourceChannel) ||
        source.numPixels() < destination.numPixels())
        throw std::invalid_argument("Channels to copy lie outside the images");

    const uint64_t destinationStep = destination.channels();
    const uint64_t sourceStep = source.channels();
    const T* from = source.data() + sourceChannel;
    T* to = destination.data() + destinationChannel;
    for (uint64_t left = destination.numPixels(); left > 0; --left, from += sourceStep, to += destinationStep)
        for (uint64_t channel = 0; channel < count; ++channel)
            to[channel] = from[channel];
}

template void copyImageChannels(Image<float>&, uint64_t, uint64_t, uint64_t, const Image<float>&);
template void copyImageChannels(Image<half>&, uint64_t, uint64_t, uint64_t, const Image<half>&);
template void copyImageChannels(Image<unsigned char>&, uint64_t, uint64_t, uint64_t,
                                const Image<unsigned char>&);
template void copyImageChannels(Image<int>&, uint64_t, uint64_t, uint64_t, const Image<int>&);

void flipImageVertically(float* values, const ImageExtents& extents)
{
    const uint64_t rowSize = extents.width * extents.channels;
    for (uint64_t slice = 0; slice < extents.depth; ++slice) {
        float* top = values + slice * extents.height * rowSize;
        float* bottom = top + extents.height * rowSize;
        // `bottom` ends the rows not yet swapped, and a swap needs at least two: of three rows, 0
        // and 2 change places and row 1 stays.
        for (; top + rowSize < bottom; top += rowSize) {
            bottom -= rowSize;
            std::swap_ranges(top, top + rowSize, bottom);
        }
    }
}

} // namespace zel::base
