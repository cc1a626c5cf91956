#pragma once

#include "base/model_enumerations.h"
#include "container/node_classes.h"

namespace zel::nodes {

// The words by which model nodes say which variant of a formula they mean. A dataset with an empty text means
// none; the answer without a dataset depends on the word.

base::FresnelVariant readFresnelVariant(const container::ZelRepresentationNode& model);
base::SpecularModelType readOriginalSpecularModel(const container::ZelSpecularModelNode& model);
base::AnisotropyVariant readAnisotropyVariant(const container::ZelSpecularModelNode& model);
base::SheenModelVariant readSheenModelVariant(const container::ZelSheenModelNode& model);
base::TransmissionModelVariant readTransmissionModelVariant(const container::ZelTransmissionModelNode& model);
base::SpecularModelVariant readGeometryTerm(const container::ZelGGXTransmissionModelNode& model);
base::EnergyCompensationVariant readEnergyCompensationVariant(const container::ZelRepresentationNode& model);
base::PhaseFunctionType readPhaseFunction(const container::ZelRepresentationNode& volume);
/// The first generation of car paints leaves its own type out.
base::BtfParameterization
readTypeAttribute(const container::ZelRepresentationNode& tabulated,
                  base::BtfParameterization otherwise = base::BtfParameterization::ThetaFI);
base::SpecularModelVariant readBrdfModelName(const container::ZelRepresentationNode& representation,
                                             base::SpecularModelVariant otherwise = {});

base::TransmissionModelVariant
defaultClearCoatTransmissionVariant(const container::ZelClearCoatFilterNode& coat);
base::TransmissionModelVariant
readClearCoatTransmissionVariant(const container::ZelClearCoatFilterNode& coat);

/// A dataset that says yes or no.
bool readFlag(const container::ZelBaseNode& node, const std::string& dataset, bool otherwise = false);

/// The texels of flakes, which are 16-bit floats. Integers are the bits of these, also where no tag says so.
bool readFlakeTexels(const container::ZelBaseNode& node, const std::string& dataset, base::half* texels,
                     uint64_t count);

} // namespace zel::nodes
