#pragma once

#include "color/color_spec.h"
#include "container/node_classes.h"

namespace zel::color {

/// The specification that the node describes; null for no node. The file keeps those that aren't spectral, so
/// that a node gives one object for as long as the file is open. With `fitSpectra`, a specification that
/// knows no spectra for its channels gets some.
ColorSpecPointer readColorSpec(const container::ZelColorSpecNode* node, bool fitSpectra = true);

/// The node of the file that holds the specification, which is written when there is none. Null when no node
/// of that version can hold it or it can't be written; the latter leaves the file as it was.
container::ZelColorSpecNode* writeColorSpec(const ColorSpecPointer& spec, container::ZelFile& file,
                                            const container::Version& version);

/// From the three channels of the node's specification to the target's; the identity when there is none.
/// Throws like getTrichromaticConversionMatrix.
base::Matrix3 getColorSpecMatrixOfNode(const container::ZelColorSpecNode* node, const ColorSpec& target);

} // namespace zel::color
