#pragma once

#include "base/model_enumerations.h"
#include "container/node_classes.h"
#include "container/version.h"
#include "items/representation_parts.h"

namespace zel::items {

// Every model, variant and option came with some format version. The lowest version that can hold a
// representation is the highest among those of its parts.

/// Above every supported version: what only a later format can hold.
inline constexpr container::Version kUnsupportedVersion{1, 100, 0};

/// The version that introduced a feature, by the feature's number.
container::Version minimumVersionForFeature(uint32_t feature);

// Specular models have three rules, which differ on purpose.

/// What a model needs that a file or an item describes. It may be of a later format, and those of car paints
/// had their Fresnel term first.
container::Version specularMinimumVersion(RepresentationClass representationClass,
                                          base::SpecularModelType type, base::SpecularModelVariant variant,
                                          bool fresnel, base::FresnelVariant fresnelVariant,
                                          uint64_t numLobes);
/// The version that the model of an SVBRDF in memory has as an item. Decoders take such items, too, and
/// refuse versions that they don't read: a Fresnel term that no file can hold counts like the plain one.
container::Version specularItemVersion(const SpecularModel& model);
/// What a file needs to hold the model of an SVBRDF in memory. Only Ward and GGX are stored that way.
container::Version specularStorageVersion(const SpecularModel& model);

// What other models need by themselves, whether a file or an item describes them.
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
