#pragma once

#include "base/model_enumerations.h"
#include "container/node_classes.h"
#include "container/version.h"
#include "items/representation_item.h"

namespace zel::items {

// Every model, variant and option came with some format version. The lowest version that can hold a
// representation is the highest among those of its parts.

/// Above every supported version: what only a later format can hold.
inline constexpr container::Version kUnsupportedVersion{1, 100, 0};

/// The version that introduced a feature, by the feature's number.
container::Version minimumVersionForFeature(uint32_t feature);

// What a model needs by itself, whether a file or an item describes it.
container::Version specularMinimumVersion(RepresentationClass representationClass,
                                          base::SpecularModelType type, base::SpecularModelVariant variant,
                                          bool fresnel, base::FresnelVariant fresnelVariant,
                                          uint64_t numLobes);
container::Version transmissionMinimumVersion(base::TransmissionModelType type,
                                              base::TransmissionModelVariant variant,
                                              base::FresnelVariant fresnelVariant,
                                              base::SpecularModelVariant geometryTerm);
/// `representationClass` is that of the base layer below the coat.
container::Version clearCoatMinimumVersion(base::TransmissionModelType type,
                                           base::TransmissionModelVariant variant,
                                           RepresentationClass representationClass);

/// The lowest format version that can hold the representation; unset when nothing below it decides.
container::Version computeMinimumRepresentationVersion(const container::ZelRepresentationNode& node);
/// The stored version, or the lowest possible one where none is stored.
container::Version getEffectiveRepresentationVersion(const container::ZelRepresentationNode& node);
/// Whether the library reads the representation in full.
bool isRepresentationVersionSupported(const container::ZelRepresentationNode& node);

} // namespace zel::items
