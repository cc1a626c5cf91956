/*
 * Reads a preview from its node into memory, converts it to another trichromatic colour space, and
 * stores one in a representation. Whether a preview has alpha is known only from its having one
 * channel more than its colour specification, so the code keeps the two in agreement. Storing goes
 * in a fixed order: colour specification, image nodes, rendering parameters, links from the image
 * nodes to the parameters, and last the commit of the file.
 */
#include "items/preview_image.h"

#include <algorithm>
#include <limits>

#include "base/logging.h"
#include "base/names.h"
#include "color/color_spec_nodes.h"
#include "color/spectrum_nodes.h"
#include "container/material_node.h"
#include "container/node_paths.h"
#include "container/zel_file.h"
#include "items/format_version_rules.h"
#include "items/representation_parts.h"
#include "nodes/legacy_layouts.h"
#include "nodes/representation_class.h"
#include "nodes/resource_nodes.h"
#include "nodes/texture_reading.h"

namespace zel::items {

using base::TextureChannel;
using base::TextureOrigin;
using color::ColorSpecPointer;
using container::ZelPreviewImageParametersNode;

namespace {

// Holds a child for a preview with parameters, under the same name as the preview. That name is
// the key for replacing and removing it.
constexpr container::TypedChild<container::ZelCollectionNode<ZelPreviewImageParametersNode>> kParameters{
    container::kPrefixed<"PreviewImageParameters">};

/// Previews are converted to wavelengths as the material's own colours are.
ColorSpecPointer fitSpectra(const ColorSpecPointer& spec, const ZelRepresentationNode& representation)
{
    const auto* material = representation.findAncestor<container::ZelMaterialNode>();
    // A representation outside a material has no example spectra, and the reader below gets a null
    // node.
    const auto* examples = material ? material->find(container::kExampleReflectanceSpectra) : nullptr;
    return spec->withSpectralReconstruction(color::readSpectrumArray(examples));
}

ColorSpecPointer readPreviewColorSpec(const container::ZelResourceNode& imageNode,
                                      const ZelRepresentationNode& representation)
{
    const ColorSpecPointer stored = color::readColorSpec(nodes::findColorSpecNode(imageNode), false);
    return fitSpectra(stored ? stored : color::defaultSrgbColorSpec(), representation);
}

} // namespace

std::shared_ptr<const PreviewImage> getPreviewImage(const ZelRepresentationNode& representation,
                                                    const container::ZelResourceNode& imageNode)
{
    const TextureChannel type = nodes::readImageNodeType(imageNode, TextureChannel::Color);
    const bool hasAlpha = type == TextureChannel::ColorAlpha;
    // Rank 3 stands for rows, columns and channels, as writePixels stores them.
    if ((type != TextureChannel::Color && !hasAlpha) || imageNode.getDatasetRank("Data") != 3)
        return nullptr;
    auto image = nodes::readTexture(imageNode, 0, false);
    ColorSpecPointer spec = readPreviewColorSpec(imageNode, representation);
    const uint64_t numChannels = spec->getNumChannels() + hasAlpha;
    // With alpha, a colour space of three channels needs an image of at least four.
    if (!image || image->channels() < numChannels)
        return nullptr;
    // Surplus channels must go, since hasAlphaChannel compares counts: a Color image with four
    // channels and a specification for three would otherwise pass its fourth off as alpha.
    if (image->channels() > numChannels) {
        base::Texture<float> fewer(image->width(), image->height(), 1, numChannels);
        base::copyImageChannels(fewer, 0, 0, numChannels, *image);
        image = std::move(fewer);
    }
    return std::make_shared<PreviewImage>(
        PreviewImage{std::move(*image),
                     {nodes::getWidthMM(imageNode), nodes::getHeightMM(imageNode)},
                     nodes::getTextureOrigin(imageNode, TextureOrigin::TopLeft),
                     std::move(spec)});
}

std::optional<base::Texture<float>> transformPreviewImage(const PreviewImage& preview,
                                                          const color::TrichromaticDefinition& target,
                                                          TextureOrigin origin)
{
    const base::Texture<float>& image = preview.image;
    const auto spec = color::makeTrichromaticColorSpec(target, false, "custom");
    const auto transform = preview.colorSpec->createTransformTo(*spec);
    const uint64_t numColors = spec->getNumChannels();
    const bool hasAlpha = preview.hasAlphaChannel();
    // The alpha has no part in the colour transform. Its channel is reserved here and copied
    // unchanged afterwards.
    base::Texture<float> converted(image.width(), image.height(), 1, numColors + hasAlpha);
    if (!color::applyColorTransformToImage(transform, {image.data(), image.dataEnd(), image.channels()},
                                           {converted.data(), converted.dataEnd(), converted.channels()})) {
        ZEL_LOG(base::zelLogger, Error, "Invalid/unsupported color space transformation");
        return std::nullopt;
    }
    if (hasAlpha)
        base::copyImageChannels(converted, numColors, image.channels() - 1, 1, image);
    // An origin that isn't listed doesn't tell where the first row lies, so the rows are flipped
    // only when both are listed and differ.
    if (preview.textureOrigin.isListed() && origin.isListed() && preview.textureOrigin != origin)
        base::flipImageVertically(converted);
    return converted;
}

namespace {

const container::ZelBaseNode* writePreviewParameters(ZelRepresentationNode& representation,
                                                     const std::string& name,
                                                     const PreviewParameters& parameters)
{
    // Parameters equal to the default ones are stored by having no node. One left by an earlier
    // preview of the same name is removed, or it would describe the wrong picture. A failure is
    // only logged, and the result is null as it is after a failed creation.
    if (parameters == PreviewParameters()) {
        auto* collection = representation.find(kParameters);
        if (collection && collection->hasChild(name) && !collection->removeChild(name))
            ZEL_LOG(base::zelLogger, Error, "Could not remove parameters for preview \"" << name << "\"");
        return nullptr;
    }
    auto* collection = representation.findOrCreate(kParameters);
    auto* node = collection
                     ? collection->createChild(name, ZelPreviewImageParametersNode::staticTypeKey(), true)
                     : nullptr;
    if (!node) {
        ZEL_LOG(base::zelLogger, Error, "Could not write parameters for preview \"" << name << "\"");
        return nullptr;
    }
    const auto writeText = [node](const char* dataset, const std::wstring& text) {
        if (!text.empty())
            node->writeStringDataset(dataset, base::EncodedString::fromWide(text));
    };
    writeText("Illumination", parameters.illumination);
    writeText("Technique", parameters.technique);
    writeText("Creator", parameters.creator);
    if (parameters.renderedWithClearCoat)
        node->writeBooleanDataset("RenderedWithClearCoat", *parameters.renderedWithClearCoat);
    constexpr int32_t kNoVersion = 0;
    const uint64_t numNumbers = parameters.creatorVersion.size();
    // An empty list is stored as a single 0, a version such as {2, 1, 3} as a one-dimensional
    // dataset of three numbers.
    if (numNumbers == 0)
        node->writeDataset("CreatorVersion", &kNoVersion);
    else
        node->writeDataset("CreatorVersion", parameters.creatorVersion.data(), {&numNumbers, 1});
    node->writeStringDataset("CreatorVersionSuffix",
                             base::EncodedString::fromWide(parameters.creatorVersionSuffix));
    return node;
}

/// Whether any texel lets something through.
bool isTranslucent(const base::Texture<float>& image)
{
    // The last channel is taken for the alpha, so the caller has to check hasAlphaChannel first.
    for (const float* texel = image.data(); texel != image.dataEnd(); texel += image.channels())
        if (texel[image.channels() - 1] < 1.0f)
            return true;
    return false;
}

/// Readers of other versions need to know that the coat is in the picture.
bool showsClearCoat(const ZelRepresentationNode& representation)
{
    constexpr container::Version kFirstWithCoatsInPreviews{1, 8, 0};
    // All three conditions must hold. From 1.8.0 on, and for car paint, the caller's own value
    // stays.
    return NodeParts(representation).findSingle(RepresentationKind::ClearCoatFilter) &&
           representation.getVersion() < kFirstWithCoatsInPreviews &&
           nodes::getRepresentationClass(representation, true) != nodes::RepresentationClass::CarPaint;
}

} // namespace

bool storePreviewImage(const PreviewImage& preview, ZelRepresentationNode& representation, std::string name,
                       PreviewParameters parameters)
{
    constexpr container::Version kFirstWithAlpha{1, 4, 0};
    const uint64_t numColors = preview.colorSpec->getNumChannels();
    const bool hasAlpha = preview.hasAlphaChannel();
    // For a colour space of three channels, images with three or four are taken and one with five
    // is turned down, before anything is written.
    if (preview.image.isEmpty() || (preview.image.channels() != numColors && !hasAlpha) ||
        !representation.mayWrite())
        return false;
    name = name.empty() ? "default" : container::toChildName(name);
    // Overrides what the caller passed. It also makes the parameters differ from the default ones,
    // so that a node is created even if the caller gave none.
    if (name == "default" && showsClearCoat(representation))
        parameters.renderedWithClearCoat = true;

    const container::Version version = getEffectiveRepresentationVersion(representation);
    // Has to exist before the image, which links to it. If this is null, writePreviewImageNode
    // refuses the preview except in the legacy layout.
    const auto* colorSpec =
        color::writeColorSpec(fitSpectra(preview.colorSpec, representation), *representation.file(), version);
    // An alpha of 1 everywhere adds nothing, so such a preview is stored as a plain colour image.
    const bool keepsAlpha = hasAlpha && isTranslucent(preview.image) && version >= kFirstWithAlpha;
    const bool dropsAlpha = hasAlpha && !keepsAlpha;
    base::Texture<float> opaque;
    if (dropsAlpha) {
        opaque.setSize(preview.image.width(), preview.image.height(), 1, numColors);
        base::copyImageChannels(opaque, 0, 0, numColors, preview.image);
    }
    const auto stored = writePreviewImageNode(
        representation, name, version,
        {dropsAlpha ? opaque : preview.image, preview.sizeMM, preview.textureOrigin, keepsAlpha, colorSpec});
    // The old parameters belong to the old image, which stays when the new one can't be written.
    if (stored.empty())
        return false;
    const auto* parametersNode = writePreviewParameters(representation, name, parameters);
    // There can be two nodes, an opaque preview and its successor with alpha, and both have to
    // lead to the same parameters.
    for (container::ZelBaseNode* node : stored)
        container::setPreviewImageParametersLink(*node, parametersNode);
    // False from here comes after the nodes were written, so it doesn't mean that the
    // representation is unchanged.
    return representation.file()->commit();
}

} // namespace zel::items
