#pragma once

#include <cstdint>

#include <zel/decoding/api.h>
#include <zel/decoding/handles.h>

namespace zel::decoding::v1_9 {

// Texts go to a buffer of the host. The result is always the number of bytes that the text needs with its
// terminating zero, so a null buffer asks for the size; `iBufferSize` counts bytes too. A text that doesn't
// fit is cut, perhaps within a character: narrow names and paths are UTF-8.

/// Opens a file, or creates one when it's missing and `bReadOnly` isn't set. With `bOnDemand` its parts are
/// read when they are first asked for, else all at once. Null, with the reason in the log, when the file
/// can't be used.
///
/// A file that is open for writing is open only once. Where another thread is in the way, this waits until it
/// has closed the file; where the same thread or another process is, the answer is null. decoding.h tells how
/// to load in parallel.
///
/// Processes that are forked off have the open files, too, and may read them. Only the first process that
/// changes a file from then on can go on to do so.
ZEL_API ZelFileHandle* zelOpenFile(const char* sPath, bool bReadOnly, bool bOnDemand);
ZEL_API ZelFileHandle* zelOpenFileW(const wchar_t* sPath, bool bReadOnly, bool bOnDemand);
/// Opens the bytes of a whole file for reading. They may be freed afterwards.
ZEL_API ZelFileHandle* zelOpenInMemory(const void* pData, uint64_t iSize, bool bOnDemand);
/// Sets the host's pointer to null.
ZEL_API void zelCloseFile(ZelFileHandle** phZelFile);

ZEL_API int zelGetNumberOfMaterials(ZelFileHandle* hZelFile);
ZEL_API ZelMaterialHandle* zelGetMaterial(ZelFileHandle* hZelFile, int iMaterialIndex);
/// The file's only material, or else the one that it names as its default.
ZEL_API ZelMaterialHandle* zelGetDefaultMaterial(ZelFileHandle* hZelFile);
ZEL_API ZelMaterialHandle* zelFindMaterialByIDString(ZelFileHandle* hZelFile, const char* sMaterialID);

/// The name under which the file holds the material. Characters that can't stand there are escaped.
ZEL_API int zelGetMaterialIDString(ZelMaterialHandle* hZelMaterial, char* sBuffer, int iBufferSize);
/// The name as people wrote it.
ZEL_API int zelGetMaterialDisplayName(ZelMaterialHandle* hZelMaterial, wchar_t* sBuffer, int iBufferSize);
/// The ID string of zelGetMaterial's answer.
ZEL_API int zelGetMaterialName(ZelFileHandle* hZelFile, int iMaterialIndex, char* sBuffer, int iBufferSize);
/// The ID string of zelGetDefaultMaterial's answer.
ZEL_API int zelGetDefaultMaterialName(ZelFileHandle* hZelFile, char* sBuffer, int iBufferSize);

ZEL_API int zelGetNumberOfMeasurements(ZelMaterialHandle* hZelMaterial);
/// Null for a number that no measurement has. Programs that remove one may leave a gap.
ZEL_API ZelMeasurementHandle* zelGetMeasurement(ZelMaterialHandle* hZelMaterial, int iMeasurementIndex);

} // namespace zel::decoding::v1_9
