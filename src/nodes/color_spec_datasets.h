#pragma once

#include <initializer_list>
#include <map>
#include <string>

#include "base/color_enumerations.h"
#include "base/matrix3.h"
#include "container/node_classes.h"

namespace zel::nodes {

using container::ZelColorSpecNode;

/// The colour specification that "RColorSpec" names, or null.
ZelColorSpecNode* getReferencedColorSpecNode(const container::ZelBaseNode& node);

/// What "Type" says, which may be nothing or an unlisted word; `otherwise` without one.
base::ColorSpecType readColorSpecType(const container::ZelBaseNode& node,
                                      base::ColorSpecType otherwise = base::ColorSpecType::NonSpectral);
/// Whether the specification is spectral was stored in another way before version 1.6.1.
base::ColorSpecType readColorSpecNodeType(const ZelColorSpecNode& spec);

// Children of a colour specification:
inline constexpr container::TypedChild<container::ZelSpectrumArrayNode> kToSpectralMatrix{"ToSpectralMatrix"};
inline constexpr container::TypedChild<container::ZelRegularNode> kColorMatrices{
    container::kPrefixed<"ColorMatrices">};

/// The matrices from the channels to other colour spaces, by the names of those.
std::map<std::string, base::Matrix3> readColorMatrices(const ZelColorSpecNode& spec);

/// Stores floats that stand for nothing else, even in the place of a dataset that is tagged.
bool writeUntaggedDataset(container::ZelBaseNode& node, const std::string& name, const float* values,
                          std::initializer_list<uint64_t> extents);

} // namespace zel::nodes
