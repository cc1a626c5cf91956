/*
 * Implements the exported CPUDecoder on top of the internal decode::CPUDecoder. Both create
 * functions turn a representation handle and a colour target into a LoadedCPUDecoder, which the
 * host holds as a plain CPUDecoder pointer; the other methods cast back through decoderOf. Raw
 * pointers and sizes are checked here before the internal decoder sees them, and a check that
 * fails throws inside guardedDecoding, which logs the message and answers a neutral value.
 * Prefetching needs an order of calls: ask for the buffer size, fill a buffer of that size, then
 * pass it to the eval functions.
 */
#include <zel/decoding/cpu_decoder.h>
#include <zel/decoding/representations.h>

#include "container/hdf5_turns.h"
#include "decode/cpu/decoder_registry.h"
#include "decode/cpu/preview_rendering.h"
#include "interface/decoder_creation.h"
#include "interface/loaded_cpu_decoder.h"
#include "interface/texture_origin.h"

namespace zel::decoding::v1_9 {

using namespace interface;
using brdf::Vector3;
using decode::TexelPosition;

namespace {

/// Null when there is no decoder, or it refuses.
CPUDecoder* load(container::ZelRepresentationNode& representation, const color::ColorSpecPointer& target,
                 int textureOrigin, ProgressCallback callback, void* userData)
{
    // The guarded overload for functions that may read files holds one of these, but
    // guardedDecoding doesn't, so it is held here for the whole load.
    const container::KeptErrorHandler handler;
    // Passed on by address and gone when this function returns, so it serves the loading alone.
    ZelProgressCallbackListener listener(callback, userData);
    auto decoder = decode::createAndLoadCPUDecoder(&representation, target,
                                                   base::TextureOrigin::fromValue(textureOrigin), &listener);
    // Ownership passes to the host, which gives it back through destroy. A null decoder is
    // answered as null without an exception, so no record is logged here.
    return decoder ? new LoadedCPUDecoder(std::move(decoder)) : nullptr;
}

// Throws unless the buffer can be one that prefetchTexelForEval fills for this decoder.
void checkPrefetchBuffer(const decode::CPUDecoder& decoder, const void* buffer, int size)
{
    // The size must match exactly; a larger buffer is refused too. The sign is tested first
    // because a negative int would become a huge size_t in the cast.
    require(size >= 0 && static_cast<size_t>(size) == decoder.getTexelPrefetchBufferSize(),
            "Invalid size of prefetch buffer");
    // The host passes untyped memory that is then used as floats, so its address must be a
    // multiple of their alignment. Where that is 4, an address ending in 0x4 passes and one ending
    // in 0x2 doesn't.
    require(reinterpret_cast<uintptr_t>(buffer) % alignof(float) == 0, "Invalid value for pPrefetchBuf");
}

// Null coordinates stand for the position (0, 0). Without a buffer the size isn't looked at, and
// the position carries a null pointer in its place.
TexelPosition positionFrom(const decode::CPUDecoder& decoder, const float* coordinates, const void* buffer,
                           int size)
{
    if (buffer)
        checkPrefetchBuffer(decoder, buffer, size);
    return {coordinates ? coordinates[0] : 0.0f, coordinates ? coordinates[1] : 0.0f,
            static_cast<const float*>(buffer)};
}

// Called before the decoder runs, so that a missing output ends in a log record and not in a write
// through null.
void requireOutput(const float* values)
{
    require(values, "Invalid output argument (null pointer)");
}

decode::PreviewFrame makePreviewFrame(const decode::CPUDecoder& decoder, int width, int height, float widthMM,
                                      float heightMM)
{
    // Must come before the casts below, where a negative int would turn into an enormous uint64_t.
    require(width >= 1 && height >= 1, "Invalid value for iWidthPixel / iHeightPixel");
    // The preview buffers hold three colour values per pixel, so a decoder with another number of
    // channels is refused before anything is written.
    require(decoder.getNumChannels() == 3, "This function is supported for non-spectral CPUDecoders only");
    // The origin is fixed: previews start at the top left whatever texture origin the decoder was
    // created for.
    return {static_cast<uint64_t>(width), static_cast<uint64_t>(height), widthMM, heightMM,
            base::TextureOrigin::TopLeft};
}

} // namespace

CPUDecoder* CPUDecoder::create(ZelRepresentationHandle* hZelRepresentation, const char* sTargetColorSpace,
                               int iTextureOrigin, ProgressCallback pProgressCallback, void* pUserData)
{
    return guardedDecoding<CPUDecoder*>("CPUDecoder::create", nullptr, [&] {
        // Throws for a null handle or one on another kind of node, which gives the host null and a
        // log record.
        auto& representation = requireRepresentation(hZelRepresentation);
        return load(representation, makeTrichromaticTarget(sTargetColorSpace), iTextureOrigin,
                    pProgressCallback, pUserData);
    });
}

CPUDecoder* CPUDecoder::createSpectral(ZelRepresentationHandle* hZelRepresentation,
                                       const float* pfTargetWavelengths, int iNumTargetWavelengths,
                                       int iTextureOrigin, ProgressCallback pProgressCallback,
                                       void* pUserData)
{
    // The return type is spelled out because the body returns both nullptr and a CPUDecoder
    // pointer, from which the compiler can't deduce a common type.
    return guardedDecoding<CPUDecoder*>("CPUDecoder::createSpectral", nullptr, [&]() -> CPUDecoder* {
        auto* representation = nodeOf(hZelRepresentation);
        // Here an unusable handle is answered with null quietly, whereas create logs a record for
        // it.
        if (!representation)
            return nullptr;
        // Comes before the target is built, so a representation without spectral data is reported
        // as such even if the wavelengths are unusable as well.
        require(zelGetRepresentationIsSpectral(hZelRepresentation),
                "Cannot create a spectral decoder for a representation without spectral data");
        return load(*representation, makeSpectralTarget(pfTargetWavelengths, iNumTargetWavelengths),
                    iTextureOrigin, pProgressCallback, pUserData);
    });
}

void CPUDecoder::destroy(CPUDecoder** ppDecoder)
{
    // The host's pointer is nulled before the delete, so a second call with the same variable
    // deletes null, which does nothing. The cast names the type that load created, so the
    // destructor that runs is the one that frees the internal decoder.
    if (ppDecoder)
        delete static_cast<LoadedCPUDecoder*>(std::exchange(*ppDecoder, nullptr));
}

void CPUDecoder::destroy()
{
    // Hosts call this on null pointers too. Compilers take it that they don't, and would drop the test.
    CPUDecoder* volatile self = this;
    delete static_cast<LoadedCPUDecoder*>(self);
}

void CPUDecoder::eval(float* pfColor, float* pfAlpha, const float* pfLight, const float* pfView,
                      const float* pfTexCoord, const void* pPrefetchBuf, int iPrefetchBufSize) const
{
    guardedDecoding("CPUDecoder::eval", [&] {
        const decode::CPUDecoder& decoder = decoderOf(*this);
        const TexelPosition position = positionFrom(decoder, pfTexCoord, pPrefetchBuf, iPrefetchBufSize);
        requireOutput(pfColor);
        // Null directions become zero vectors in directionFrom. Unlike pfColor, pfAlpha is handed
        // on unchecked, null included.
        decoder.eval(position, directionFrom(pfLight), directionFrom(pfView), pfColor, pfAlpha);
    });
}

void CPUDecoder::evalDiracTransmission(float* pfColor, const float* pfLight, const float* pfTexCoord,
                                       const void* pPrefetchBuf, int iPrefetchBufSize) const
{
    guardedDecoding("CPUDecoder::evalDiracTransmission", [&] {
        const decode::CPUDecoder& decoder = decoderOf(*this);
        const TexelPosition position = positionFrom(decoder, pfTexCoord, pPrefetchBuf, iPrefetchBufSize);
        requireOutput(pfColor);
        decoder.evalDiracTransmission(position, directionFrom(pfLight), pfColor);
    });
}

void CPUDecoder::evalDiracReflection(float* pfColor, const float* pfLight, float* pfReflected,
                                     const float* pfTexCoord, const void* pPrefetchBuf,
                                     int iPrefetchBufSize) const
{
    guardedDecoding("CPUDecoder::evalDiracReflection", [&] {
        const decode::CPUDecoder& decoder = decoderOf(*this);
        const TexelPosition position = positionFrom(decoder, pfTexCoord, pPrefetchBuf, iPrefetchBufSize);
        requireOutput(pfColor);
        requireOutput(pfReflected);
        // The direction is collected in a local and copied out after the decoder has returned, so
        // pfReflected keeps its old content if the call throws.
        Vector3 reflected;
        decoder.evalDiracReflection(position, directionFrom(pfLight), pfColor, reflected);
        pfReflected[0] = reflected.x;
        pfReflected[1] = reflected.y;
        pfReflected[2] = reflected.z;
    });
}

void CPUDecoder::prefetchTexelForEval(const float* pfTexCoord, void* pPrefetchBuf, int iPrefetchBufSize) const
{
    guardedDecoding("CPUDecoder::prefetchTexelForEval", [&] {
        // Here the buffer is the output and must be given, while the eval functions take null to
        // mean that nothing was prefetched.
        require(pPrefetchBuf, "Invalid value for pPrefetchBuf");
        const decode::CPUDecoder& decoder = decoderOf(*this);
        checkPrefetchBuffer(decoder, pPrefetchBuf, iPrefetchBufSize);
        // The position is built without a buffer, since the buffer has no content to read until
        // this call has filled it.
        decoder.prefetchTexelForEval(positionFrom(decoder, pfTexCoord, nullptr, 0),
                                     static_cast<float*>(pPrefetchBuf));
    });
}

// checkPrefetchBuffer compares against this very number, so hosts must pass it back unchanged. It
// is 0 on failure.
int CPUDecoder::getTexelPrefetchBufferSize() const
{
    return guardedDecoding("CPUDecoder::getTexelPrefetchBufferSize", 0,
                           [&] { return checkedCount(decoderOf(*this).getTexelPrefetchBufferSize()); });
}

void CPUDecoder::computePreviewImage(float* pImage, int iWidthPixel, int iHeightPixel, int iChannels,
                                     float fWidthMM, float fHeightMM) const
{
    guardedDecoding("CPUDecoder::computePreviewImage", [&] {
        const decode::CPUDecoder& decoder = decoderOf(*this);
        require(pImage, "Invalid value for pImage");
        const auto frame = makePreviewFrame(decoder, iWidthPixel, iHeightPixel, fWidthMM, fHeightMM);
        require(iChannels == 3 || iChannels == 4, "Invalid value for iChannels");
        // With four channels, colour and alpha share one interleaved buffer, both with a step of
        // 4: the third pixel has its colour in floats 8 to 10 and its alpha in float 11. With
        // three channels the alpha pointer is null. The flag is then true whatever the decoder is
        // like; with four it depends on the decoder's Dirac transmission.
        const bool hasAlpha = iChannels == 4;
        decode::computePreviewImage(decoder, {pImage, hasAlpha ? 4u : 3u},
                                    {hasAlpha ? pImage + 3 : nullptr, 4},
                                    !hasAlpha || decoder.hasDiracTransmission(), frame);
    });
}

void CPUDecoder::computePreviewImage(float* pColorImage, float* pAlpha, int iWidthPixel, int iHeightPixel,
                                     float fWidthMM, float fHeightMM) const
{
    guardedDecoding("CPUDecoder::computePreviewImage", [&] {
        const decode::CPUDecoder& decoder = decoderOf(*this);
        require(pColorImage, "Invalid value for pColorImage");
        const auto frame = makePreviewFrame(decoder, iWidthPixel, iHeightPixel, fWidthMM, fHeightMM);
        // Colour and alpha lie in separate buffers here, hence the steps 3 and 1. The flag depends
        // on the decoder alone, not on whether pAlpha is given.
        decode::computePreviewImage(decoder, {pColorImage, 3}, {pAlpha, 1}, decoder.hasDiracTransmission(),
                                    frame);
    });
}

void CPUDecoder::computePreviewImage(float* pColorImage, float* pAlpha, float* pTransmission, int iWidthPixel,
                                     int iHeightPixel, float fWidthMM, float fHeightMM) const
{
    guardedDecoding("CPUDecoder::computePreviewImage", [&] {
        const decode::CPUDecoder& decoder = decoderOf(*this);
        require(pColorImage, "Invalid value for pColorImage");
        const auto frame = makePreviewFrame(decoder, iWidthPixel, iHeightPixel, fWidthMM, fHeightMM);
        // Transmission goes to an image of its own with three values per pixel, so this overload
        // calls renderPreviewImage and needs no flag for it.
        decode::renderPreviewImage(decoder, {pColorImage, 3}, {pAlpha, 1}, {pTransmission, 3}, frame);
    });
}

void CPUDecoder::computePreviewImage(float* pColorImage, float* pAlpha, int iSizePixel, float fSizeMM) const
{
    // Needs no guard of its own, since the overload it calls has one.
    computePreviewImage(pColorImage, pAlpha, iSizePixel, iSizePixel, fSizeMM, fSizeMM);
}

int CPUDecoder::getWidthPixel() const
{
    // A width beyond the range of int makes checkedCount throw, which the host sees as 0 and a log
    // record.
    return guardedDecoding("CPUDecoder::getWidthPixel", 0,
                           [&] { return checkedCount(decoderOf(*this).getWidthPixel()); });
}

int CPUDecoder::getHeightPixel() const
{
    return guardedDecoding("CPUDecoder::getHeightPixel", 0,
                           [&] { return checkedCount(decoderOf(*this).getHeightPixel()); });
}

float CPUDecoder::getWidthMM() const
{
    return decoderOf(*this).getWidthMM();
}

float CPUDecoder::getHeightMM() const
{
    return decoderOf(*this).getHeightMM();
}

bool CPUDecoder::hasAlphaTransparency() const
{
    // False can mean either that there is no transparency or that the query failed; the log tells
    // them apart.
    return guardedDecoding("CPUDecoder::hasAlphaTransparency", false,
                           [&] { return decoderOf(*this).hasAlphaTransparency(); });
}

bool CPUDecoder::hasDiracTransmission() const
{
    return guardedDecoding("CPUDecoder::hasDiracTransmission", false,
                           [&] { return decoderOf(*this).hasDiracTransmission(); });
}

bool CPUDecoder::hasCoatingWithDiracReflection() const
{
    return guardedDecoding("CPUDecoder::hasCoatingWithDiracReflection", false,
                           [&] { return decoderOf(*this).hasCoatingWithDiracReflection(); });
}

int CPUDecoder::getTargetTextureOrigin() const
{
    return guardedDecoding("CPUDecoder::getTargetTextureOrigin", 0,
                           [&] { return textureOriginToInt(decoderOf(*this).getTargetTextureOrigin()); });
}

} // namespace zel::decoding::v1_9
