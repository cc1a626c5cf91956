/*
 * Creates texture decoders for hosts and copies out what they hold: sizes, properties, textures
 * and colour transforms. A decoder comes from a whole representation or from one layer of another
 * decoder, is always a LoadedTextureDecoder that pairs the decoder with its compatibility profile,
 * and belongs to the host until destroy(). Properties and textures are reached by index through
 * two lookup helpers that answer null out of range, which the exported functions turn into false,
 * 0 or an error. The pointers they return lead into the decoder and die with it.
 */
#include <zel/decoding/representations.h>
#include <zel/decoding/texture_decoder.h>

#include <iterator>
#include <optional>

#include "container/hdf5_turns.h"
#include "decode/texture/texture_data.h"
#include "interface/decoder_creation.h"
#include "interface/loaded_texture_decoder.h"
#include "interface/text_output.h"

namespace zel::decoding::v1_9 {

using namespace interface;
using decode::PropertyMap;
using decode::TextureDataType;
using decode::TextureEntry;

namespace {

// Shared by create() and createSpectral(), which differ only in the target they build. The caller
// owns the result.
TextureDecoder* load(container::ZelRepresentationNode& representation, const color::ColorSpecPointer& target,
                     int textureOrigin, int conversionFlags, ProgressCallback callback, void* userData)
{
    // It has to be a named object, so that it lasts until the load has ended and not just for one
    // statement.
    const container::KeptErrorHandler handler;
    const auto conversions = base::conversionFlagsToSet(conversionFlags);
    // The listener lives on this stack frame, so nothing may keep its address once the load has
    // returned.
    ZelProgressCallbackListener listener(callback, userData);
    return new LoadedTextureDecoder(convert::createAndLoadTextureDecoder(
        representation, {target, base::TextureOrigin::fromValue(textureOrigin)}, conversions, &listener));
}

// Properties and textures by index.

const PropertyMap::value_type* findProperty(const TextureDecoder& handle, int index)
{
    // An index is a position in the map's order of iteration, so it holds only as long as the set
    // of properties doesn't change. With three properties, 0 to 2 are found, while -1 and 3 give
    // null.
    const PropertyMap& properties = decoderOf(handle).properties();
    return index >= 0 && static_cast<size_t>(index) < properties.size()
               ? &*std::next(properties.begin(), index)
               : nullptr;
}

/// The values of a property as they lie in memory.
std::span<const std::byte> bytesOf(const decode::PropertyValue& value)
{
    // A single number is viewed as a span of one, and the other alternatives as the elements they
    // hold. The span refers to the stored value, so it must not outlive the property. An array of
    // three floats gives 12 bytes.
    return std::visit(
        [](const auto& stored) {
            if constexpr (std::is_arithmetic_v<std::remove_cvref_t<decltype(stored)>>)
                return std::as_bytes(std::span(&stored, 1));
            else
                return std::as_bytes(std::span(stored));
        },
        value);
}

const TextureEntry* findTexture(const TextureDecoder& handle, int index)
{
    const auto& textures = decoderOf(handle).textures();
    return index >= 0 && static_cast<size_t>(index) < textures.size() ? &textures[index] : nullptr;
}

bool copyName(char* buffer, int size, std::string_view name)
{
    // A long name is cut here and is no error, unlike in writeStringToBuffer(): "Diffuse" in a
    // buffer of 4 becomes "Dif" and a terminator. The test for a positive size is needed because
    // copyTerminated() subtracts one from the capacity.
    if (buffer && size > 0)
        copyTerminated(buffer, size, name);
    return true;
}

} // namespace

TextureDecoder* TextureDecoder::create(ZelRepresentationHandle* hZelRepresentation,
                                       const char* sTargetColorSpace, int iTextureOrigin,
                                       int iConversionFlags, ProgressCallback pProgressCallback,
                                       void* pUserData)
{
    return guardedDecoding<TextureDecoder*>("TextureDecoder::create", nullptr, [&] {
        auto& representation = requireRepresentation(hZelRepresentation);
        return load(representation, makeTrichromaticTarget(sTargetColorSpace), iTextureOrigin,
                    iConversionFlags, pProgressCallback, pUserData);
    });
}

TextureDecoder* TextureDecoder::createSpectral(ZelRepresentationHandle* hZelRepresentation,
                                               const float* pfTargetWavelengths, int iNumTargetWavelengths,
                                               int iTextureOrigin, int iConversionFlags,
                                               ProgressCallback pProgressCallback, void* pUserData)
{
    return guardedDecoding<TextureDecoder*>("TextureDecoder::createSpectral", nullptr, [&] {
        auto& representation = requireRepresentation(hZelRepresentation);
        // The handle is checked before this line, so that only a valid one is asked for its
        // spectral data. A representation without such data is refused before any loading starts.
        require(zelGetRepresentationIsSpectral(hZelRepresentation),
                "Cannot create a spectral texture decoder for a representation without spectral data");
        return load(representation, makeSpectralTarget(pfTargetWavelengths, iNumTargetWavelengths),
                    iTextureOrigin, iConversionFlags, pProgressCallback, pUserData);
    });
}

void TextureDecoder::destroy(TextureDecoder** ppDecoder)
{
    // The host's pointer is set to null before the object is deleted, so a second call with the
    // same variable deletes null, which does nothing. The cast relies on every decoder being made
    // as a LoadedTextureDecoder, as load() and createLayerDecoder() do.
    if (ppDecoder)
        delete static_cast<LoadedTextureDecoder*>(std::exchange(*ppDecoder, nullptr));
}

void TextureDecoder::destroy()
{
    // Hosts call this on null pointers too. Compilers take it that they don't, and would drop the test.
    TextureDecoder* volatile self = this;
    // The host's own pointer can't be cleared from here, unlike in the static overload, and must
    // not be used afterwards.
    delete static_cast<LoadedTextureDecoder*>(self);
}

int TextureDecoder::getNumLayers() const
{
    return decoderOf(*this).getNumLayers();
}

// The layer's decoder is a separate object that the host has to destroy as well.
TextureDecoder* TextureDecoder::createLayerDecoder(int iLayerIndex, ProgressCallback pProgressCallback,
                                                   void* pUserData) const
{
    return guardedDecoding<TextureDecoder*>("TextureDecoder::createLayerDecoder", nullptr, [&] {
        ZelProgressCallbackListener listener(pProgressCallback, pUserData);
        const auto& [decoder, profile] = loadedBehind(*this);
        // The layer starts with an empty profile and keeps it if the record lists no layers, as
        // with representations that classify() doesn't take for layered.
        convert::TextureDecoderWithProfile layer{decoder->createLayerDecoder(iLayerIndex, &listener), {}};
        require(layer.decoder != nullptr, "TextureDecoder creation failed");
        // A layer has no coat profile and no layers of its own. Its profile and version are those
        // that classifyLayers() stored at the same index.
        if (static_cast<size_t>(iLayerIndex) < profile.layers.size())
            layer.profile = {profile.layers[iLayerIndex], base::ClearCoatCompatibilityProfile::None, {}};
        return new LoadedTextureDecoder(std::move(layer));
    });
}

int TextureDecoder::getWidthPixel() const
{
    return guardedDecoding("TextureDecoder::getWidthPixel", 0,
                           [&] { return checkedCount(decoderOf(*this).getWidthPixel()); });
}

int TextureDecoder::getHeightPixel() const
{
    return guardedDecoding("TextureDecoder::getHeightPixel", 0,
                           [&] { return checkedCount(decoderOf(*this).getHeightPixel()); });
}

float TextureDecoder::getWidthMM() const
{
    return decoderOf(*this).getWidthMM();
}

float TextureDecoder::getHeightMM() const
{
    return decoderOf(*this).getHeightMM();
}

int TextureDecoder::getTargetTextureOrigin() const
{
    // textureOriginToInt() throws for an origin that isn't listed, so this getter needs the guard
    // that the plain ones go without.
    return guardedDecoding("TextureDecoder::getTargetTextureOrigin", 0,
                           [&] { return textureOriginToInt(decoderOf(*this).getTargetTextureOrigin()); });
}

int TextureDecoder::getNumProperties() const
{
    return static_cast<int>(decoderOf(*this).properties().size());
}

bool TextureDecoder::getPropertyName(int iPropertyIndex, char* sBuffer, int iBufferSize) const
{
    const auto* property = findProperty(*this, iPropertyIndex);
    // A null buffer answers false here, whereas getTextureName() accepts one.
    return property && sBuffer && copyName(sBuffer, iBufferSize, property->first);
}

int TextureDecoder::getPropertyType(int iPropertyIndex) const
{
    // A value of the third alternative has index 2 and so gives 3. Whoever adds or reorders
    // alternatives of PropertyValue must change this table too, or the lookup gives wrong types or
    // reads past the end. 0 isn't in the table and marks an unknown index.
    constexpr int kTypes[] = {2, 4, 3, 5}; // in the order of a value's alternatives
    const auto* property = findProperty(*this, iPropertyIndex);
    return property ? kTypes[property->second.index()] : 0;
}

int TextureDecoder::getPropertySize(int iPropertyIndex) const
{
    const auto* property = findProperty(*this, iPropertyIndex);
    // The size is in bytes. 0 stands for an unknown index, but an empty array would give it too.
    return property ? static_cast<int>(bytesOf(property->second).size()) : 0;
}

int TextureDecoder::getPropertyLen(int iPropertyIndex) const
{
    // This length also counts bytes; getPropertyNumElems() counts elements.
    return getPropertySize(iPropertyIndex);
}

int TextureDecoder::getPropertyNumElems(int iPropertyIndex) const
{
    // A property of 12 bytes has 3 elements, and an unknown index gives 0.
    return getPropertySize(iPropertyIndex) / 4; // all of them are 32-bit numbers
}

bool TextureDecoder::getProperty(int iPropertyIndex, void* pBuffer, int, int iBufferSize) const
{
    const auto* property = findProperty(*this, iPropertyIndex);
    // The unnamed parameter is ignored. A property is copied whole or not at all: one of 12 bytes
    // is refused for a buffer of 8, and in a buffer of 16 the last 4 bytes stay as they were.
    if (!property || !pBuffer || iBufferSize < getPropertySize(iPropertyIndex))
        return false;
    std::ranges::copy(bytesOf(property->second), static_cast<std::byte*>(pBuffer));
    return true;
}

int TextureDecoder::getNumTextures() const
{
    return static_cast<int>(decoderOf(*this).textures().size());
}

bool TextureDecoder::getTextureName(int iTextureIndex, char* sBuffer, int iBufferSize) const
{
    const TextureEntry* texture = findTexture(*this, iTextureIndex);
    // The answer tells only whether the texture exists. It is true even when a null buffer or a
    // size of 0 means that nothing was copied.
    return texture && copyName(sBuffer, iBufferSize, texture->name);
}

bool TextureDecoder::getTextureParams(int iTextureIndex, int& iMinFilter, int& iMagFilter, int& iWrapS,
                                      int& iWrapT, int& iWrapR, bool& bTextureArray) const
{
    const TextureEntry* texture = findTexture(*this, iTextureIndex);
    // For an unknown index all outputs keep their values, so hosts must look at the answer before
    // they use them.
    if (!texture)
        return false;
    iMinFilter = texture->sampler.minFilter;
    iMagFilter = texture->sampler.magFilter;
    iWrapS = texture->sampler.wrapS;
    iWrapT = texture->sampler.wrapT;
    iWrapR = texture->sampler.wrapR;
    bTextureArray = texture->isTextureArray;
    return true;
}

int TextureDecoder::getTextureNumMipLevels(int iTextureIndex) const
{
    const TextureEntry* texture = findTexture(*this, iTextureIndex);
    return texture ? static_cast<int>(getNumLevels(*texture)) : 0;
}

bool TextureDecoder::getTextureSize(int iTextureIndex, int iMipLevel, int& iWidth, int& iHeight, int& iDepth,
                                    int& iChannels, int& iDataType) const
{
    return guardedDecoding("TextureDecoder::getTextureSize", false, [&] {
        const TextureEntry* texture = findTexture(*this, iTextureIndex);
        // An unknown texture and a level that getLevelInfo() doesn't find end in the same empty
        // optional, and so in false.
        const auto level = texture ? getLevelInfo(*texture, iMipLevel) : std::nullopt;
        if (!level)
            return false;
        const auto [width, height, depth, channels] = level->extents;
        // The tuple on the right is complete before anything is assigned, so if one of the counts
        // throws, none of the four outputs has changed.
        std::tie(iWidth, iHeight, iDepth, iChannels) = std::tuple(
            checkedCount(width), checkedCount(height), checkedCount(depth), checkedCount(channels));
        iDataType = static_cast<int>(level->dataType);
        return true;
    });
}

bool TextureDecoder::getTextureSizeMM(int iTextureIndex, float& fWidth, float& fHeight) const
{
    const TextureEntry* texture = findTexture(*this, iTextureIndex);
    if (!texture)
        return false;
    fWidth = texture->widthMM;
    fHeight = texture->heightMM;
    // The sizes are written even when the answer is false, which says that neither is known. A
    // texture of 0 x 0 gives false, one of 50 x 0 gives true.
    return fWidth != 0.0f || fHeight != 0.0f;
}

bool TextureDecoder::getTextureData(int iTextureIndex, int iMipLevel, int iDataType, void* pBuffer) const
{
    return guardedDecoding("TextureDecoder::getTextureData", false, [&] {
        const TextureEntry* texture = findTexture(*this, iTextureIndex);
        // An unknown texture or a null buffer fails silently, and only an unsupported data type is
        // logged. As logging doesn't return, the type is tested again before it is dereferenced.
        const auto dataType = decode::toTextureDataType(iDataType);
        if (!texture || !pBuffer)
            return false;
        if (!dataType)
            ZEL_LOG(base::decodeLogger, Error, "getTextureData(): unsupported datatype");
        // No buffer size is passed, so the host must make room for the whole level in the data
        // type that it asks for.
        return dataType && copyTextureData(*texture, iMipLevel, *dataType, pBuffer);
    });
}

bool TextureDecoder::getTextureDataToSpectralTransform(int iTextureIndex, float* pOutMatrix,
                                                       int iNumMatrixEntries, bool bTransposed) const
{
    return guardedDecoding("TextureDecoder::getTextureDataToSpectralTransform", false, [&] {
        const decode::TextureDecoder& decoder = decoderOf(*this);
        require(decoder.getTargetColorSpec()->isSpectral(),
                "This function requires a spectral TextureDecoder");
        // The lookup serves only as a range check; the decoder is asked by index below.
        require(findTexture(*this, iTextureIndex), "Invalid value for index");
        require(pOutMatrix, "Invalid value for pOutMatrix");
        const auto transform = decoder.getTextureDataColorTransform(iTextureIndex);
        if (!transform)
            return false;
        color::FloatMatrix matrix = computeTransformMatrix(*transform);
        // The count has to match exactly, not just suffice. For a matrix of 3 x 31 the host must
        // pass 93, and both 92 and 94 throw, with the expected number in the message. Transposing
        // afterwards doesn't change it.
        if (iNumMatrixEntries != matrix.size())
            throw std::runtime_error("Invalid value for iNumMatrixEntries: expected " +
                                     std::to_string(matrix.size()));
        if (bTransposed)
            matrix.transposeInPlace();
        std::copy_n(matrix.data(), matrix.size(), pOutMatrix);
        return true;
    });
}

} // namespace zel::decoding::v1_9
