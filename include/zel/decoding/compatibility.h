#pragma once

#include <cstdint>

#include <zel/decoding/api.h>
#include <zel/decoding/handles.h>

namespace zel::decoding::v1_9 {

// A compatibility profile names what a renderer must be able to draw: a combination of reflectance models, in
// a version that says which optional parts there are. Who draws a version draws the lower ones.
//
//     ZelSvbrdfWard     diffuse and Ward. 2: transparency or displacement, 3: transmission
//     ZelSvbrdfGGX      diffuse and GGX. 2: transmission, 3: sheen
//     ZelEPSvbrdfGGX    the same without loss of energy
//     ZelCarPaint2      car paint with flakes
//     ZelBtf            factorized bidirectional texture function
//     ZelVolumetric     translucent volume
//
// A clear coat over it has a profile of its own:
//
//     CCNone, CCRefract, CCNoRefract, CCSimpleNoRefract
//
// In place of a clear coat a representation may have a whole layer over its base layer:
//
//     ZelSvbsdfGGX, ZelSvbsdfGGXDirac, ZelSvbsdfGGXDiracNoRefract, ZelSvbsdfGGXDiracSimpleNoRefract
//
// The texture decoder converts representations when these flags allow it:
//
//     0x0001    car paint to GGX
//     0x0010    GGX to energy-preserving GGX
//     0x0020    energy-preserving GGX to GGX
//     0x1000    a refracting coat to one that doesn't refract
//     0x2000    that one to a simple one

/// The highest version of a profile that the host draws, at least 1.
struct VersionedCompatibilityProfile
{
    const char* sCompatibilityProfile;
    int32_t iVersion;
};

/// False for a representation without a profile. A layered one has the profile "ZelLayering". A null buffer
/// of size 0 asks only for the other two.
ZEL_API bool zelGetRepresentationCompatibilityProfile(ZelRepresentationHandle* hZelRepresentation,
                                                      char* sBuffer, int iBufferSize, int& iVersion,
                                                      bool& bHasClearCoat);
/// False without a clear coat.
ZEL_API bool zelGetClearCoatCompatibilityProfile(ZelRepresentationHandle* hZelRepresentation, char* sBuffer,
                                                 int iBufferSize, int& iVersion);

/// Whether a host draws the representation that draws these profiles: base layers, and over them clear coats
/// or layers. Everybody draws "CCNone".
ZEL_API bool zelCheckRepresentationCompatibility(ZelRepresentationHandle* hZelRepresentation,
                                                 const VersionedCompatibilityProfile* arrBaseLayerProfiles,
                                                 int iNumBaseLayerProfiles,
                                                 const VersionedCompatibilityProfile* arrCoatingProfiles,
                                                 int iNumCoatingProfiles);
/// The same after conversions. `iConversionFlags` holds those that are allowed, and then those that are
/// needed; it stays as it is when the result is false.
ZEL_API bool zelCheckRepresentationCompatibilityAfterConversions(
    ZelRepresentationHandle* hZelRepresentation, const VersionedCompatibilityProfile* arrBaseLayerProfiles,
    int iNumBaseLayerProfiles, const VersionedCompatibilityProfile* arrCoatingProfiles,
    int iNumCoatingProfiles, int& iConversionFlags);

/// The representation that takes the least conversion, for hosts that use the texture decoder.
/// `iConversionFlags` receives what it needs; it stays as it is when the result is null.
ZEL_API ZelRepresentationHandle* zelGetBestCompatibleRepresentation(
    ZelMaterialHandle* hZelMaterial, const VersionedCompatibilityProfile* arrBaseLayerProfiles,
    int iNumBaseLayerProfiles, const VersionedCompatibilityProfile* arrCoatingProfiles,
    int iNumCoatingProfiles, int& iConversionFlags);

} // namespace zel::decoding::v1_9
