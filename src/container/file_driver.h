#pragma once

#include "container/file_bytes.h"
#include "container/hdf5_handle.h"

namespace zel::container {

// HDF5 reads and writes all files of the library through a driver of the library's own.
//
// HDF5's own drivers let it gather small reads of a file in one buffer. HDF5 1.10 loses its way there when a
// damaged file refers to what lies nowhere, and writes past the buffer. This driver knows no such buffer.
//
// HDF5 has no journal, and after a write that failed it loses the file and ends the process. So all that it
// writes goes to a JournaledFile, which refuses nothing, and only a commit brings it to the disk.

/// Sets up HDF5 and the driver before the first file needs them. They outlive the static objects that are
/// made later.
void startFileDriver();

/// Makes files that are opened with this access list be read and written by the driver.
herr_t useFileDriver(const Hdf5Handle& access);
/// The same for an image in memory, of which the file gets a copy. The name that it is opened by doesn't
/// matter.
herr_t useFileDriver(const Hdf5Handle& access, const void* image, size_t size);

/// The bytes of a file that was opened so. They live as long as it is open.
FileBytes* findFileBytes(hid_t file);

/// Where the bytes of a dataset's chunk are.
struct StoredChunk
{
    FileBytes* file = nullptr; ///< null when HDF5 finds no such chunk
    uint64_t address = 0, size = 0;
    uint32_t skippedFilters = 0; ///< a bit for each filter that the chunk went without
};
StoredChunk findChunk(hid_t dataset, const hsize_t* position);

// For files that may change.

/// To be called as soon as HDF5 has opened or created the file. What it refuses stays as it is.
void acceptChanges(hid_t file);
/// Lets new data have the room that earlier ones left. To be called when the file has just been opened.
void reuseFreeParts(hid_t file);

/// To be called before the file of an object changes. False when the file was opened before a fork, and
/// another process has it now.
bool claimChanges(hid_t object);

/// Whether the disk has room for everything that was written since the last commit, and for `more` bytes.
/// Throws when HDF5 can't write what it has changed, which only a damaged file brings about.
bool reserveRoom(hid_t file, uint64_t more);
/// What that has taken from the disk.
uint64_t reservedRoom(hid_t file);

/// What became of the changes. Unless they are on the disk, the file there is as it was after the last
/// commit.
enum class CommitResult {
    Done,
    Journaled,  ///< on the disk, but some wait behind the file's end until it is opened for writing again
    NoRoom,     ///< not on the disk
    Outdated,   ///< not on the disk, since another process has the file
    Unwritable, ///< by HDF5, since the file is damaged
};
CommitResult commitChanges(hid_t file);
/// How many bytes a file has, how many of them nobody uses, how many were written or became free since it was
/// opened, and how many texts have got since it was packed, which HDF5 never frees.
struct FileUse
{
    uint64_t size, free, changed, texts;
};
FileUse measureUse(hid_t file);
/// Commits the last changes, if there can be any. Others may use the file afterwards, whatever comes of it.
CommitResult closeFile(Hdf5Handle file);

} // namespace zel::container
