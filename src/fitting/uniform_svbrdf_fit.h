#pragma once

#include "color/color_spec.h"
#include "decode/svbrdf/svbrdf.h"
#include "fitting/fitting_color_space.h"
#include "fitting/sample_records.h"

namespace zel::fitting {

/// What lies over the fitted surface. It has no colour and no roughness.
struct FittingCoat
{
    float ior = 1.0f; ///< from 1 down there is no coat
    bool isRefractive = true;

    bool isVisible() const { return ior > 1.0f; }
    brdf::CoatingSpec spec() const;
};

/// Where a fit begins: near the material's look, or it may end in another minimum.
struct SvbrdfFitStartValues
{
    Xyz diffuse;
    Xyz specular;
    float roughness;
    float f0;
};

/// What the samples would be inside the coat, where the model is fitted.
BrdfSampleTuples removeCoat(const BrdfSampleTuples& samples, const FittingCoat& coat);

/// Fits an isotropic GGX model to samples seen from outside and puts it into `svbrdf`, one texel a parameter,
/// with its coat and its colours in the target specification, where none is below 0. Samples that aren't
/// finite are left out, and those of glaring highlights tell no colours. Throws std::runtime_error when there
/// are no others, or no fit.
void fitUniformSvbrdf(const BrdfSampleTuples& samples, const FittingCoat& coat,
                      const SvbrdfFitStartValues& start, const color::ColorSpecPointer& target,
                      decode::Svbrdf& svbrdf);

} // namespace zel::fitting
