/*
 * Reads the small datasets by which model nodes describe themselves: words, flags and the texels
 * of flakes. The word readers differ in the dataset they name and in the answer they pass to
 * readWord for a missing one, which is fixed, worked out from the node or chosen by the caller.
 * For clear coats that answer comes from two flags, read through readFlag.
 */
#include "nodes/model_datasets.h"

#include "container/hdf5_turns.h"
#include "nodes/representation_nodes.h"
#include "nodes/stored_words.h"

namespace zel::nodes {

base::FresnelVariant readFresnelVariant(const container::ZelRepresentationNode& model)
{
    return readWord<base::FresnelVariant>(model, "FresnelVariant");
}

base::SpecularModelType readOriginalSpecularModel(const container::ZelSpecularModelNode& model)
{
    return readWord<base::SpecularModelType>(model, "OriginalSpecularModel", base::SpecularModelType::Ward);
}

base::AnisotropyVariant readAnisotropyVariant(const container::ZelSpecularModelNode& model)
{
    // The fallback is worked out before readWord runs, even when the dataset exists.
    // getAnisotropyVariant must therefore not come back here for the same model, or the calls
    // would never end. The same holds for getModelVariant below.
    return readWord(model, "AnisotropyVariant", getAnisotropyVariant(model));
}

base::SheenModelVariant readSheenModelVariant(const container::ZelSheenModelNode& model)
{
    return readWord(model, "Variant", getModelVariant(model));
}

base::TransmissionModelVariant readTransmissionModelVariant(const container::ZelTransmissionModelNode& model)
{
    return readWord<base::TransmissionModelVariant>(model, "Variant");
}

base::SpecularModelVariant readGeometryTerm(const container::ZelGGXTransmissionModelNode& model)
{
    return readWord<base::SpecularModelVariant>(model, "GeometryTerm");
}

base::EnergyCompensationVariant readEnergyCompensationVariant(const container::ZelRepresentationNode& model)
{
    return readWord<base::EnergyCompensationVariant>(model, "Variant",
                                                     base::EnergyCompensationVariant::Dassault2019);
}

base::PhaseFunctionType readPhaseFunction(const container::ZelRepresentationNode& volume)
{
    return readWord<base::PhaseFunctionType>(volume, "PhaseFunction",
                                             base::PhaseFunctionType::HenyeyGreenstein);
}

base::BtfParameterization readTypeAttribute(const container::ZelRepresentationNode& tabulated,
                                            base::BtfParameterization otherwise)
{
    return readWord(tabulated, "Type", otherwise);
}

base::SpecularModelVariant readBrdfModelName(const container::ZelRepresentationNode& representation,
                                             base::SpecularModelVariant otherwise)
{
    return readWord(representation, "BrdfModel", otherwise);
}

base::TransmissionModelVariant
defaultClearCoatTransmissionVariant(const container::ZelClearCoatFilterNode& coat)
{
    // Either flag is enough for the default-constructed variant. A coat with neither dataset reads
    // as false twice and gets NoSolidAngleCompression.
    if (readFlag(coat, "NoRefraction") || readFlag(coat, "UseSolidAngleCompression"))
        return {};
    return base::TransmissionModelVariant::NoSolidAngleCompression;
}

base::TransmissionModelVariant readClearCoatTransmissionVariant(const container::ZelClearCoatFilterNode& coat)
{
    // The flags matter only where the coat has no word of its own.
    return readWord(coat, "TransmissionVariant", defaultClearCoatTransmissionVariant(coat));
}

bool readFlag(const container::ZelBaseNode& node, const std::string& dataset, bool otherwise)
{
    uint8_t value = 0;
    // Any byte but 0 means yes, so 2 does as well. A failed read gives the same answer as a
    // missing dataset.
    return node.readDataset(dataset, &value, 1) ? value != 0 : otherwise;
}

bool readFlakeTexels(const container::ZelBaseNode& node, const std::string& dataset, base::half* texels,
                     uint64_t count)
{
    // Has to live until the return, so that it covers the query of the type and the read that
    // follows.
    const container::QuietHdf5 quiet; // the type is a call of HDF5, too
    // Reading integers as uint16_t puts their bits into the halves unchanged. Converting them as
    // numbers would turn 0x3C00, the bits of 1.0, into 15360.0.
    return node.getDatasetScalarType(dataset, false) == container::DatasetScalarType::Integer
               ? node.readDataset(dataset, texels, count, container::nativeType<uint16_t>())
               : node.readHalfDataset(dataset, texels, count);
}

} // namespace zel::nodes
