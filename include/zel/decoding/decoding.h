#pragma once

// The whole interface of the library. It reads files. All that it stores in them, if they are open for
// writing, are preview images and tables with which decoders load faster.
//
// An open file and every handle from it belong to one thread at a time. To load in parallel, open the file
// once in each thread, which takes an HDF5 that was built to be thread-safe. Decoders have left their file:
// any number of threads may use one at once.
//
// A colour space is a text such as "sRGB,E": primaries and a white point.
//
//     XYZ sRGB Rec709 AdobeRGB WideGamutRGB ProPhotoRGB P3 Rec2020 ACEScg
//     E A D50 D55 D65 D75 F1 F2 F4 F7 F8 F11 F12 DCI ACES
//
// Colours are linear, and negative where the primaries can't mix them. Encoding for a screen is up to the
// host. Hosts usually want "sRGB,E", in which perfect white reflects (1, 1, 1). Without a white point, as in
// "sRGB", the primaries' own one counts. For sRGB that is D65, and the same white is (1.205, 0.948, 0.909).
//
// Spectra come at the wavelengths that the host names, in its order. They are 0 beyond those that the file
// knows, and usually beyond 380 to 730 nm where it knows a colour alone. Where the host's wavelengths lie
// farther apart than the file's, each gets the average of what lies around it; a single one gets the exact
// value.
//
// Rows of textures come in the order that the host asks for: top first for the texture origin 0, bottom first
// for 1. Only a texture whose file gives no size in millimetres has no origin, and comes as it is stored.

#include <zel/decoding/compatibility.h>
#include <zel/decoding/concurrency.h>
#include <zel/decoding/cpu_decoder.h>
#include <zel/decoding/file.h>
#include <zel/decoding/handles.h>
#include <zel/decoding/logging.h>
#include <zel/decoding/measurements.h>
#include <zel/decoding/metadata.h>
#include <zel/decoding/preview_images.h>
#include <zel/decoding/progress.h>
#include <zel/decoding/representations.h>
#include <zel/decoding/resources.h>
#include <zel/decoding/sampler.h>
#include <zel/decoding/shading.h>
#include <zel/decoding/spectralization.h>
#include <zel/decoding/texture_decoder.h>
