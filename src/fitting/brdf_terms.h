#pragma once

#include "brdf/brdf_model.h"
#include "fitting/fitting_data.h"
#include "fitting/samples.h"

namespace zel::fitting {

/// The directions of all samples, ready for the model.
std::vector<brdf::GeometryRecord> packGeometryRecords(const brdf::LambertBasedBrdfModel& model,
                                                      const BrdfInputSamples& samples,
                                                      const FittingData& data);

/// A reflectance is linear in its colours: diffuse colour * diffuse + specular colour * specular.
struct BrdfTerms
{
    float diffuse;
    float specular;
};

/// Throws std::runtime_error for terms that are negative or not finite, and for models with sheen.
BrdfTerms computeBrdfTerms(const brdf::LambertBasedBrdfModel& model, const brdf::GeometryRecord& record,
                           const float* lobe, const float* fresnel);

} // namespace zel::fitting
