#pragma once

// How a shader draws what a TextureDecoder holds. The folder shaders/ beside this file has the code for it,
// which both GLSL 3.30 and GLSL ES 3.00 take.
//
// Each class that TextureDecoder::getRepresentationClass answers needs a shader of its own. Put its files one
// after another in the order below, behind `#version` and the #defines that they ask for on their top. GLSL
// ES also needs `precision highp` for float, int and all kinds of samplers.
//
// "SVBRDF"                  ordinary materials
//     fresnel, highlights, coats, surface, sheen, material: reflectLight is what the material reflects, and
//     transmitLight what passes straight through
// "EnergyPreservingSVBRDF"  the same, with light that facets pass on to one another
//     fresnel, highlights, coats, surface, energy, sheen, material
// "TransmissiveLayered"     one of these below a coat with textures of its own
//     the files of the lower layer, layers: reflectLayers, transmitLayers
// "CarPaint2"               car paints
//     fresnel, highlights, coats, directions, paint, car_paint: reflectCarPaint
// "CarPaint"                car paints of the first generation
//     fresnel, highlights, coats, directions, paint, first_car_paint: reflectFirstCarPaint
// "FactorizedBTF"           what was measured from many directions
//     directions, btf, and by getBtfRepresentationType dfmf: reflectDfmf, or dpvf: reflectDpvf
// "Volumetric"              translucent volumes
//     volume: HenyeyGreenstein, for a path tracer
//
// l points to the light, v to the camera: unit vectors with x along the rows of the textures, y towards their
// top, and z away from the surface. Colours are those of CPUDecoder::eval: the reflectance times the cosine
// of the light. BTFs reflect nothing where l.z or v.z is below 0, and car paints where one is below 0.00175:
// call no function there.
//
// For ordinary materials, the host fills a Surface with what the textures hold at a point. A texture begins
// at the texture origin and repeats after its size in millimetres, one without a size after that of the
// material. Filters blend texels, which CPUDecoder doesn't, so edges look different. Two textures need no
// code: Alpha, 1 where the surface is there and 0 where it has a hole, and Height, that of the relief, in the
// unit of whoever made the file.
//
// For car paints and BTFs, set each `uniform` to the decoder's texture or property of that name, and to black
// or 0 where there is none. A texture is of the kind that its sampler takes, even if it has a single layer.
//
// OpenGL ES always filters half floats, and floats on some devices only: ask getTextureData for the former.
//
// The code is for colours of three channels, and not for two kinds of ordinary materials. Those with the
// energy compensation "TabulatedAlbedos" become plain GGX when TextureDecoder::create may use the conversion
// 0x20. Those with Gaussian models are left to CPUDecoder.
