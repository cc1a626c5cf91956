#pragma once

#include "base/enumerations.h"
#include "base/matrix3.h"
#include "base/model_enumerations.h"
#include "base/progress_listener.h"
#include "color/color_spec.h"
#include "decode/directions/shared_tables.h"
#include "nodes/btf_tables.h"

namespace zel::decode {

/// What decoders of factorized BTFs know beside the factors. Their channels are Y, C1 and C2: brightness, and
/// two for the hue.
struct MatFac
{
    // At least 1, also where the file names no directions.
    uint64_t numViews = 1;
    uint64_t numLights = 1;
    HemisphereLUTPointer viewLUT;
    HemisphereLUTPointer lightLUT;
    base::BtfRepresentationVariant variant; ///< SqrtY where Y is to be squared, and then scales the others
    base::Matrix3 decorrelatingTransform{}; ///< from the three channels to the target's colours
    bool flipV = false;                     ///< whether the first row lies at the target's other end
};

/// The record of a decoder that takes another class of node.
void logMissingTypeKey(std::string_view typeKey);
/// The node as one of the class that a decoder takes. Null, with a record, for any other.
template <class Node>
Node* findBtfNode(container::ZelRepresentationNode& representation)
{
    auto* node = dynamic_cast<Node*>(&representation);
    if (!node)
        logMissingTypeKey(Node::staticTypeKey());
    return node;
}

/// False, with a record, when the representation's colours can't be had in the target's. Direction tables
/// that the file lacks are stored in it, if it can be written. Throws when they can't be made or the target
/// can't be reached. The listener may be null.
bool loadHemisphereLerpLUTs(MatFac& btf, nodes::ZelChunkedDataNode& representation,
                            const color::ColorSpec& target, base::TextureOrigin origin,
                            base::ProgressListener* listener);

} // namespace zel::decode
