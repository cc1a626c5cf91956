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
base::BtfParameterization readTypeAttribute(const container::ZelRepresentationNode& tabulated);

base::TransmissionModelVariant
defaultClearCoatTransmissionVariant(const container::ZelClearCoatFilterNode& coat);
base::TransmissionModelVariant
readClearCoatTransmissionVariant(const container::ZelClearCoatFilterNode& coat);

/// A dataset that says yes or no.
bool readFlag(const container::ZelBaseNode& node, const std::string& dataset, bool otherwise = false);

} // namespace zel::nodes
