// What a texture decoder tells shaders of the models that they have to evaluate.

#include <optional>

#include "container/node_registry.h"
#include "container/type_key.h"
#include "interface/decoder_creation.h"
#include "interface/loaded_texture_decoder.h"
#include "interface/text_output.h"

namespace zel::decoding::v1_9 {

using namespace interface;
using decode::ShaderDescription;

namespace {

using Text = std::optional<std::string>;

/// Writes the text that `find` makes of the description, if there is one.
template <class Find>
bool writeText(const TextureDecoder& handle, const char* function, char* buffer, int size, Find&& find)
{
    // Text() and an empty text differ here. Text() answers false and leaves the buffer alone,
    // while an empty text is written as a lone terminator and answers true, which takes a buffer
    // of at least one byte. A buffer that can't hold the whole text makes writeStringToBuffer()
    // throw, so a name is never cut.
    return guardedDecoding(function, false, [&] {
        const Text text = find(decoderOf(handle).description());
        return text && writeStringToBuffer(buffer, size, *text);
    });
}

/// The TypeKey of the nodes that hold such models.
template <class Enum>
std::string typeKeyOf(Enum model, const char* family)
{
    // The key is the vendor prefix, the name of the model and the family in a row, so a model
    // called "Abc" asked for with "SheenModel" ends in "AbcSheenModel".
    const std::string key = std::string(container::kVendorPrefix) + model.narrowName() + family;
    // The node is created only to learn whether the registry knows the key, and isn't used
    // further. For an unknown key the answer is "unsupported." and the bare model name, without
    // prefix or family.
    return container::createRegisteredNode(key) ? key : "unsupported." + model.narrowName();
}

// An empty model gives no text, so the exported function answers false. Callers of typeKeyOf()
// itself need another test first, such as hasClearCoat or isCoatLayer().
template <class Enum>
Text typeKeyIfAny(Enum model, const char* family)
{
    return model.empty() ? Text() : typeKeyOf(model, family);
}

// For this class the transmission fields of the description belong to the layer itself, which is
// why the transmission getters ask for it when hasTransmissionModel isn't set.
bool isCoatLayer(const TextureDecoder& handle)
{
    return decoderOf(handle).getRepresentationClass() == items::RepresentationClass::Svbsdf;
}

} // namespace

bool TextureDecoder::hasAlphaTransparency() const
{
    return decoderOf(*this).description().hasAlphaTransparency;
}

// Both conditions have to match those of getTransmissionModelType() and
// getTransmissionModelVariant(), or a host would be told of a model whose type it can't get.
bool TextureDecoder::hasTransmissionModel() const
{
    return decoderOf(*this).description().hasTransmissionModel || isCoatLayer(*this);
}

bool TextureDecoder::hasDisplacement() const
{
    return decoderOf(*this).description().hasDisplacement;
}

bool TextureDecoder::hasFlakes() const
{
    return decoderOf(*this).description().hasFlakes;
}

bool TextureDecoder::hasClearCoat() const
{
    return decoderOf(*this).description().hasClearCoat;
}

bool TextureDecoder::hasSheen() const
{
    return decoderOf(*this).description().hasSheen;
}

bool TextureDecoder::getRepresentationClass(char* sBuffer, int iBufferSize) const
{
    return guardedDecoding("TextureDecoder::getRepresentationClass", false, [&] {
        // There is no test for an empty class, so the call answers true whenever the name fits the
        // buffer.
        return writeStringToBuffer(sBuffer, iBufferSize,
                                   decoderOf(*this).getRepresentationClass().narrowName());
    });
}

bool TextureDecoder::getBrdfDiffuseModelType(char* sBuffer, int iBufferSize) const
{
    return writeText(*this, "TextureDecoder::getBrdfDiffuseModelType", sBuffer, iBufferSize,
                     [](auto& shader) { return typeKeyIfAny(shader.diffuseModel, "DiffuseModel"); });
}

bool TextureDecoder::getBrdfSpecularModelType(char* sBuffer, int iBufferSize) const
{
    return writeText(*this, "TextureDecoder::getBrdfSpecularModelType", sBuffer, iBufferSize,
                     [](auto& shader) { return typeKeyIfAny(shader.specularModel, "SpecularModel"); });
}

// Fills three outputs, but answers false and touches none of them when there is no specular model.
bool TextureDecoder::getBrdfSpecularModelVariant(char* sBuffer, int iBufferSize, bool& bAnisotropic,
                                                 bool& bFresnel) const
{
    return guardedDecoding("TextureDecoder::getBrdfSpecularModelVariant", false, [&] {
        const ShaderDescription& shader = decoderOf(*this).description();
        if (shader.specularModel.empty())
            return false;
        // GGX without a variant gets a name of its own, "Walter2007". Other models without a
        // variant hand out the name of the empty variant.
        const bool isPlainGgx =
            shader.specularModel == base::SpecularModelType::GGX && shader.specularVariant.empty();
        // A null buffer of size 0 asks for the two flags only. A null buffer with another size, or
        // a real one with size 0, still reaches writeStringToBuffer() and throws there. Since the
        // text comes first, the flags stay unchanged in that case.
        if (sBuffer || iBufferSize != 0)
            writeStringToBuffer(sBuffer, iBufferSize,
                                isPlainGgx ? "Walter2007" : shader.specularVariant.narrowName());
        bAnisotropic = shader.isAnisotropic;
        bFresnel = shader.hasFresnel;
        return true;
    });
}

bool TextureDecoder::getBrdfSpecularFresnelVariant(char* sBuffer, int iBufferSize) const
{
    return writeText(
        *this, "TextureDecoder::getBrdfSpecularFresnelVariant", sBuffer, iBufferSize, [](auto& shader) {
            const base::FresnelVariant variant = shader.fresnelVariant;
            // Without Fresnel there is no text and the answer is false. With Fresnel but no
            // variant the text is "Fresnel1818", so a host always learns which form to evaluate.
            return shader.hasFresnel ? Text(variant.empty() ? "Fresnel1818" : variant.narrowName()) : Text();
        });
}

bool TextureDecoder::getBrdfSheenModelType(char* sBuffer, int iBufferSize) const
{
    return writeText(*this, "TextureDecoder::getBrdfSheenModelType", sBuffer, iBufferSize,
                     [](auto& shader) { return typeKeyIfAny(shader.sheenModel, "SheenModel"); });
}

bool TextureDecoder::getBrdfSheenModelVariant(char* sBuffer, int iBufferSize) const
{
    // The model decides whether there is an answer, not the variant: a sheen model without a
    // variant still succeeds, with the name of the empty variant.
    return writeText(
        *this, "TextureDecoder::getBrdfSheenModelVariant", sBuffer, iBufferSize,
        [](auto& shader) { return shader.sheenModel.empty() ? Text() : shader.sheenVariant.narrowName(); });
}

bool TextureDecoder::getBrdfEnergyCompensationVariant(char* sBuffer, int iBufferSize) const
{
    return writeText(
        *this, "TextureDecoder::getBrdfEnergyCompensationVariant", sBuffer, iBufferSize, [](auto& shader) {
            // Here the variant itself decides, as no model type stands beside it: an empty one
            // answers false.
            return shader.energyCompensation.empty() ? Text() : shader.energyCompensation.narrowName();
        });
}

bool TextureDecoder::getBtfRepresentationType(char* sBuffer, int iBufferSize) const
{
    // The type is handed out as the description holds it, without the prefix and the registry test
    // that typeKeyOf() gives the other models.
    return writeText(*this, "TextureDecoder::getBtfRepresentationType", sBuffer, iBufferSize,
                     [](auto& shader) { return shader.btfType.empty() ? Text() : shader.btfType; });
}

bool TextureDecoder::getBtfRepresentationVariant(char* sBuffer, int iBufferSize) const
{
    return writeText(
        *this, "TextureDecoder::getBtfRepresentationVariant", sBuffer, iBufferSize,
        [](auto& shader) { return shader.btfType.empty() ? Text() : shader.btfVariant.narrowName(); });
}

bool TextureDecoder::getClearCoatTransmissionModelType(char* sBuffer, int iBufferSize) const
{
    return writeText(
        *this, "TextureDecoder::getClearCoatTransmissionModelType", sBuffer, iBufferSize, [](auto& shader) {
            // The coat shares the field transmissionModel with Svbsdf layers, so hasClearCoat has
            // to be tested before the field is read as the coat's.
            return shader.hasClearCoat ? typeKeyOf(shader.transmissionModel, "TransmissionModel") : Text();
        });
}

bool TextureDecoder::getClearCoatTransmissionModelVariant(char* sBuffer, int iBufferSize) const
{
    return writeText(
        *this, "TextureDecoder::getClearCoatTransmissionModelVariant", sBuffer, iBufferSize,
        [](auto& shader) { return shader.hasClearCoat ? shader.transmissionVariant.narrowName() : Text(); });
}

bool TextureDecoder::getTransmissionModelType(char* sBuffer, int iBufferSize) const
{
    // The order of the tests matters. With hasTransmissionModel set, the answer is a fixed key,
    // because the field transmissionModel may then describe a clear coat. Only for an Svbsdf layer
    // does that field name the layer's own model.
    return writeText(
        *this, "TextureDecoder::getTransmissionModelType", sBuffer, iBufferSize, [this](auto& shader) {
            // What lets light through below a surface never bends it.
            if (shader.hasTransmissionModel)
                return Text(container::ZelNonRefractiveDiracTransmissionModelNode::staticTypeKey());
            return isCoatLayer(*this) ? typeKeyOf(shader.transmissionModel, "TransmissionModel") : Text();
        });
}

bool TextureDecoder::getTransmissionModelVariant(char* sBuffer, int iBufferSize) const
{
    return writeText(*this, "TextureDecoder::getTransmissionModelVariant", sBuffer, iBufferSize,
                     [this](auto& shader) {
                         // The fixed model of getTransmissionModelType() has no variant, which is
                         // told by an empty string and true. Text() would answer false, as if
                         // there were no transmission at all.
                         if (shader.hasTransmissionModel)
                             return Text("");
                         return isCoatLayer(*this) ? shader.transmissionVariant.narrowName() : Text();
                     });
}

bool TextureDecoder::getRepresentationCompatibilityProfile(char* sBuffer, int iBufferSize,
                                                           int& iVersion) const
{
    return guardedDecoding("TextureDecoder::getRepresentationCompatibilityProfile", false, [&] {
        const auto& record = loadedBehind(*this).profile;
        if (record.profile.empty())
            return false;
        // The text is written before the version, so a buffer that is too small throws and leaves
        // iVersion as it was.
        writeStringToBuffer(sBuffer, iBufferSize, record.profile.narrowName());
        iVersion = record.version;
        return true;
    });
}

bool TextureDecoder::getClearCoatCompatibilityProfile(char* sBuffer, int iBufferSize, int& iVersion) const
{
    return guardedDecoding("TextureDecoder::getClearCoatCompatibilityProfile", false, [&] {
        const auto& record = loadedBehind(*this).profile;
        // None means that there is no coat. An empty coat profile needs no test of its own, since
        // classify() never pairs one with a profile that isn't empty.
        if (record.profile.empty() || record.clearCoatProfile == base::ClearCoatCompatibilityProfile::None)
            return false;
        writeStringToBuffer(sBuffer, iBufferSize, record.clearCoatProfile.narrowName());
        // This is the version of the coat profile and is fixed. The version in the record belongs
        // to the profile of the representation.
        iVersion = 1;
        return true;
    });
}

} // namespace zel::decoding::v1_9
