/*
 * Lists, reads and stores the preview images of a representation. The reading functions resolve
 * the handle, find the image node by index and check the host's arguments. Those that deliver
 * pixels then examine the node's type and extents before they load it, convert it to the wanted
 * colour space and texture origin, and copy it into the host's buffer. Hosts are expected to ask
 * for the information first, since it tells how large that buffer must be. Storing takes the
 * opposite way and leaves the pixels in the host's colour space, described by a matching colour
 * specification.
 */
#include <zel/decoding/preview_images.h>

#include <algorithm>

#include "interface/frame.h"
#include "interface/handles.h"
#include "interface/text_output.h"
#include "items/preview_blending.h"
#include "items/preview_image.h"
#include "nodes/resource_nodes.h"
#include "nodes/texture_layout.h"

namespace zel::decoding::v1_9 {
namespace {

using namespace interface;
using base::TextureChannel;
using base::TextureOrigin;
using container::ZelRepresentationNode;
using container::ZelResourceNode;

/// Of an image that can be read.
constexpr int kMaxExtent = 65536;

// Shared by the lookups of nodes and of names, so that a bad index gives the same message in both.
constexpr char kNoSuchImage[] =
    "Invalid value for iImageIdx: No preview image with given index found in Zel file";

const ZelResourceNode& requireImage(const ZelRepresentationNode& representation, int index)
{
    // A negative index is turned into "not found" here, before the search gets to see it.
    const ZelResourceNode* node = index < 0 ? nullptr : items::findPreviewImageNode(representation, index);
    require(node, kNoSuchImage);
    return *node;
}

// Requires a colour space that can be parsed. A null name fails like an unknown one, and the
// message comes from the caller because reading and storing name different parameters.
color::TrichromaticDefinition requireColorSpace(const char* name, const char* message)
{
    const auto definition = name ? color::parseColorSpaceString(name, false) : std::nullopt;
    require(definition.has_value(), message);
    return *definition;
}

TextureOrigin requireOrigin(int value)
{
    const TextureOrigin origin = TextureOrigin::fromValue(value);
    require(!origin.empty(), "Invalid value for iTextureOrigin");
    return origin;
}

// What is known of an image before its pixels are loaded. The extents keep their 64 bits until
// readInfo has checked them, and the flag is enough to tell 3 channels from 4.
struct ImageInfo
{
    uint64_t width, height;
    bool hasAlpha;
};

// Checks type and extents without loading pixels. Callers rely on its limits when they narrow the
// extents to int.
ImageInfo readInfo(const ZelResourceNode& image)
{
    const TextureChannel type = nodes::readImageNodeType(image, TextureChannel::Color);
    // With the other types excluded, an image without alpha is known to have three colour
    // channels.
    require(type == TextureChannel::Color || type == TextureChannel::ColorAlpha,
            "Zel preview image cannot be read since it has an unknown type");
    const std::vector<uint64_t> axes = nodes::readDimensions(image); // of rows, columns and channels
    const auto extentOf = [&](size_t i) {
        // A node without exactly three axes gets the extent 65537, one more than allowed. It thus
        // fails the check below with the same message as an image that is too large, and axes
        // isn't indexed beyond its end.
        return axes.size() == 3 ? nodes::getDataDimExtent(image, axes[i]) : kMaxExtent + 1;
    };
    // The axes begin with the rows, so the width is the second one: an image 640 wide and 480 high
    // has the extents 480, 640.
    const ImageInfo info{extentOf(1), extentOf(0), type == TextureChannel::ColorAlpha};
    require(info.width <= kMaxExtent && info.height <= kMaxExtent,
            "Zel preview image cannot be read since it has invalid extents");
    return info;
}

// Loads an image and converts it. Both steps can fail, and each has its own message, so that a
// host can tell unreadable data from a colour space that isn't supported.
base::Texture<float> readConverted(const ZelRepresentationNode& representation, const ZelResourceNode& image,
                                   const color::TrichromaticDefinition& target, TextureOrigin origin)
{
    const auto preview = items::getPreviewImage(representation, image);
    require(preview != nullptr, "Zel preview image cannot be read");
    auto converted = items::transformPreviewImage(*preview, target, origin);
    require(converted.has_value(), "Invalid/unsupported color space transformation");
    // Moves the pixels out of the optional. Returning *converted by itself would copy the whole
    // texture.
    return std::move(*converted);
}

} // namespace

int zelGetNumPreviewImages(ZelRepresentationHandle* hZelRepresentation)
{
    return guarded("zelGetNumPreviewImages", 0, [&] {
        const auto* representation = nodeOf(hZelRepresentation);
        // A handle without a representation has no images. The other functions here insist on a
        // representation instead.
        return representation ? checkedCount(items::getNumPreviewImages(*representation)) : 0;
    });
}

int zelGetPreviewImageName(ZelRepresentationHandle* hZelRepresentation, int iImageIdx, char* sBuffer,
                           int iBufferSize)
{
    return guarded("zelGetPreviewImageName", 0, [&] {
        const ZelRepresentationNode& representation = requireRepresentation(hZelRepresentation);
        const auto name =
            iImageIdx < 0 ? std::nullopt : items::getPreviewImageName(representation, iImageIdx);
        require(name.has_value(), kNoSuchImage);
        return writeNarrowStringToBuffer(sBuffer, iBufferSize, *name);
    });
}

bool zelGetPreviewImageInfo(ZelRepresentationHandle* hZelRepresentation, int iImageIdx, int& iWidth,
                            int& iHeight, int& iChannels, float& fWidthMM, float& fHeightMM)
{
    return guarded("zelGetPreviewImageInfo", false, [&] {
        const ZelResourceNode& image = requireImage(requireRepresentation(hZelRepresentation), iImageIdx);
        const ImageInfo info = readInfo(image);
        // The casts lose nothing, since readInfo lets no extent above 65536 through.
        iWidth = static_cast<int>(info.width);
        iHeight = static_cast<int>(info.height);
        iChannels = info.hasAlpha ? 4 : 3;
        fWidthMM = nodes::getWidthMM(image);
        fHeightMM = nodes::getHeightMM(image);
        // An extent of 0 passes readInfo, so it is reported here as false. The outputs have been
        // filled by then all the same.
        return iWidth > 0 && iHeight > 0;
    });
}

// Fills a buffer whose size the host took from zelGetPreviewImageInfo, as this overload is told no
// extents. An image of 640 x 480 with alpha writes 1228800 floats.
bool zelGetPreviewImage(ZelRepresentationHandle* hZelRepresentation, int iImageIdx,
                        const char* sTargetColorSpace, float* pImage, int iTextureOrigin)
{
    return guarded("zelGetPreviewImage", false, [&] {
        const ZelRepresentationNode& representation = requireRepresentation(hZelRepresentation);
        const ZelResourceNode& image = requireImage(representation, iImageIdx);
        const auto target = requireColorSpace(sTargetColorSpace, "Invalid value for sTargetColorSpace");
        require(pImage, "Invalid value for pImage");
        const TextureOrigin origin = requireOrigin(iTextureOrigin);
        // Comes before the pixels are read, so that an unsuitable node is turned down without
        // loading it.
        const ImageInfo info = readInfo(image);
        const base::Texture<float> converted = readConverted(representation, image, target, origin);
        // The host's buffer has the channels that the information names.
        require(converted.channels() == (info.hasAlpha ? 4u : 3u), "Zel preview image cannot be read");
        std::copy(converted.data(), converted.dataEnd(), pImage);
        return true;
    });
}

// Here the host states the size and number of channels of its buffer. The size must be that of the
// image, as nothing is scaled, but the channels may differ: alpha is blended away or filled in as
// needed.
bool zelGetPreviewImage(ZelRepresentationHandle* hZelRepresentation, int iImageIdx,
                        const char* sTargetColorSpace, float* pImage, int iWidth, int iHeight, int iChannels,
                        int iTextureOrigin)
{
    return guarded("zelGetPreviewImage", false, [&] {
        const ZelRepresentationNode& representation = requireRepresentation(hZelRepresentation);
        const ZelResourceNode& image = requireImage(representation, iImageIdx);
        const auto target = requireColorSpace(sTargetColorSpace, "Invalid value for sTargetColorSpace");
        require(pImage, "Invalid value for pImage");
        // Negative values must be caught before the casts below, which would turn them into huge
        // unsigned numbers. Zero may pass, because the comparison with the actual extents decides
        // on it.
        require(iWidth >= 0 && iHeight >= 0, "Invalid value for iWidth / iHeight");
        require(iChannels == 3 || iChannels == 4, "Invalid value for iChannels");
        const TextureOrigin origin = requireOrigin(iTextureOrigin);
        const ImageInfo info = readInfo(image);
        require(info.width == static_cast<uint64_t>(iWidth),
                "Given value for iWidth does not match actual width of the preview image");
        require(info.height == static_cast<uint64_t>(iHeight),
                "Given value for iHeight does not match actual height of the preview image");

        const base::Texture<float> converted = readConverted(representation, image, target, origin);
        // As 64 bits, the stride keeps the offsets below from overflowing: 65536 x 65536 pixels
        // with 4 channels are 17179869184 floats. It also gives std::min two arguments of one
        // type.
        const uint64_t stride = iChannels;
        if (info.hasAlpha && iChannels == 3) {
            // Alpha that the host has no channel for is blended over a checkerboard. Copying just
            // the colours would show transparent areas as if they were opaque. The brightness of
            // the first tile switches with the origin, as does the row that comes first in memory.
            items::copyPreviewImageToBuffer({converted.data(), converted.channels()}, {pImage, stride},
                                            {nullptr, 0}, {info.width, info.height, 1, 3},
                                            {.isFirstTileBright = origin == TextureOrigin::TopLeft,
                                             .hasAlpha = true,
                                             .drawsCheckerboard = true});
            return true;
        }
        for (uint64_t i = 0; i < converted.numPixels(); ++i) {
            const float* pixel = converted.data() + i * converted.channels();
            // Source and target advance by their own numbers of channels: from 3 to 4, pixel 2
            // goes from offset 6 to offset 8. The smaller number is copied, which stays within the
            // pixel on both sides.
            std::copy_n(pixel, std::min(stride, converted.channels()), pImage + i * stride);
            if (!info.hasAlpha && iChannels == 4)
                pImage[i * stride + 3] = 1.0f;
        }
        return true;
    });
}

// Adds an image from the host's buffer, which must hold iWidth * iHeight * iChannels floats. Gives
// the number of images afterwards.
int zelStorePreviewImage(ZelRepresentationHandle* hZelRepresentation, const float* pImage, int iWidth,
                         int iHeight, int iChannels, float fWidthMM, float fHeightMM,
                         const char* sSourceColorSpace, int iTextureOrigin, const char* sName)
{
    return guarded("zelStorePreviewImage", -1, [&] {
        ZelRepresentationNode& representation = requireRepresentation(hZelRepresentation);
        require(pImage, "Invalid value for pImage");
        // The upper limit is the one that readInfo applies, so nothing is stored here that would
        // be too large to read back. Unlike in reading, an extent of 0 is refused.
        require(iWidth >= 1 && iHeight >= 1 && iWidth <= kMaxExtent && iHeight <= kMaxExtent,
                "Invalid value for iWidth / iHeight");
        require(iChannels == 3 || iChannels == 4, "Invalid value for iChannels");
        const auto source = requireColorSpace(sSourceColorSpace, "Invalid value for sSourceColorSpace");
        const TextureOrigin origin = requireOrigin(iTextureOrigin);
        // Describes the pixels by the host's origin and colour space instead of converting them.
        // The image itself starts empty and is filled in the next step.
        items::PreviewImage preview{
            {}, {fWidthMM, fHeightMM}, origin, color::makeTrichromaticColorSpec(source, false, "custom")};
        preview.image.assignFromBuffer(iWidth, iHeight, 1, iChannels, pImage);
        // A null name is passed on as an empty one.
        require(items::storePreviewImage(preview, representation, sName ? sName : "", {}),
                "Failure writing preview image to Zel");
        // Counted afresh after writing, so the result reflects what the representation now holds.
        return zelGetNumPreviewImages(hZelRepresentation);
    });
}

} // namespace zel::decoding::v1_9
