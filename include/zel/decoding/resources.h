#pragma once

#include <zel/decoding/api.h>
#include <zel/decoding/handles.h>

namespace zel::decoding::v1_9 {

// Resources are the textures, values, colours and spectra that a representation uses. Every function answers
// 0 for null.

/// The name of the resource within the resources of its material or file, such as "DiffuseModel/Color".
/// Answers the bytes that the text needs with its terminating zero; what doesn't fit into `iSize` bytes is
/// cut.
ZEL_API int zelGetResourceNodePath(ZelResourceHandle* hResource, char* sBuffer, int iSize);

/// The data have axes: for a texture rows, columns and channels, and perhaps slices, in this order.
ZEL_API int zelGetResourceDataNumDims(ZelResourceHandle* hResource);
ZEL_API int zelGetResourceDataDimExtent(ZelResourceHandle* hResource, int iDim);
/// The product of all extents: as many floats as zelGetResourceData() writes.
ZEL_API int zelGetResourceDataNumElems(ZelResourceHandle* hResource);

/// Writes the values to `pfBuffer`, channels fastest, then columns, then rows. The rows of a texture with a
/// physical size come bottom first. Answers how many floats were written: all of them, or 0 when `iSize`
/// bytes don't hold them.
ZEL_API int zelGetResourceData(ZelResourceHandle* hResource, float* pfBuffer, int iSize);

} // namespace zel::decoding::v1_9
