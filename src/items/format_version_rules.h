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

container::Version sheenMinimumVersion(base::SheenModelType type, base::SheenModelVariant variant);
container::Version volumetricMinimumVersion(base::PhaseFunctionType phaseFunction, bool refracts);
container::Version tabulatedMinimumVersion(base::BtfParameterization parameterization);
/// `representationClass` is that of the representation of which the operator is a part.
container::Version operatorMinimumVersion(RepresentationKind kind, RepresentationClass representationClass);
/// For transparency and displacement.
inline constexpr container::Version kFilterVersion{1, 4, 0};
/// `representationClass` is that of the base layer.
container::Version spectralDataMinimumVersion(RepresentationClass representationClass);

/// The lowest format version that can hold the representation with everything that it refers to.
container::Version computeMinimumRepresentationVersion(const container::ZelRepresentationNode& node);
/// The stored version, or the lowest possible one where none is stored.
container::Version getEffectiveRepresentationVersion(const container::ZelRepresentationNode& node);
/// Whether the library reads the representation in full.
bool isRepresentationVersionSupported(const container::ZelRepresentationNode& node);

/// The lowest format version that can hold the item with everything below it.
container::Version computeMinimumItemVersion(ZelRepresentationItem& item);

} // namespace zel::items
