#pragma once

#include <zel/decoding/api.h>
#include <zel/decoding/handles.h>

namespace zel::decoding::v1_9 {

// Resources are the textures, values, colours and spectra that a representation uses. Texts go to the host's
// buffer as file.h says. What there is none of is 0 or null.

ZEL_API int zelGetNumberOfRepresentationResources(ZelRepresentationHandle* hZelRepresentation);
/// The order stays the same as long as the file does.
ZEL_API ZelResourceHandle* zelGetRepresentationResourceFromIndex(ZelRepresentationHandle* hZelRepresentation,
                                                                 int iResourceIndex);

// A representation reaches each resource through a look-up, which may hold several. "Color" is the first
// resource of the look-up with that name, "Color[2]" its third, and "Chunks(0,3)" the fourth chunk of the
// first channel.

/// The look-up's path begins below the representation.
ZEL_API ZelResourceHandle*
zelGetRepresentationResourceFromLookupPath(ZelRepresentationHandle* hZelRepresentation,
                                           const char* sLookupPath);
/// Finds a parameter of the representation itself by its name, and with `bSearchLookups` else the first
/// look-up of that name anywhere below.
ZEL_API ZelResourceHandle*
zelGetRepresentationResourceFromLookupName(ZelRepresentationHandle* hZelRepresentation,
                                           const char* sLookupName, bool bSearchLookups);
/// The path that leads back to the resource.
ZEL_API int zelGetResourceLookupPath(ZelRepresentationHandle* hZelRepresentation,
                                     ZelResourceHandle* hResource, char* sBuffer, int iBufferSize);
/// The name of the resource among those of its material or file, such as "DiffuseModel/Color".
ZEL_API int zelGetResourceNodePath(ZelResourceHandle* hResource, char* sBuffer, int iBufferSize);

/// The data have axes: for a texture rows, columns and channels, and perhaps slices, in this order. Chunks of
/// BTFs consist of several tables. They have no axes, and zelGetResourceData answers 0.
ZEL_API int zelGetResourceDataNumDims(ZelResourceHandle* hResource);
ZEL_API int zelGetResourceDataDimExtent(ZelResourceHandle* hResource, int iDim);
/// The product of all extents: as many floats as zelGetResourceData writes.
ZEL_API int zelGetResourceDataNumElems(ZelResourceHandle* hResource);
/// Writes the values, channels fastest, then columns, then rows. The rows of a texture with a physical size
/// come bottom first. Answers how many floats were written: all of them, or 0 when `iBufferSize` bytes don't
/// hold them.
ZEL_API int zelGetResourceData(ZelResourceHandle* hResource, float* pfBuffer, int iBufferSize);

} // namespace zel::decoding::v1_9
