#pragma once

#include <algorithm>
#include <filesystem>

#include "container/byte_ranges.h"
#include "container/file_bytes.h"
#include "container/file_claim.h"
#include "container/file_descriptor.h"
#include "container/journal.h"

namespace zel::container {

/// Whether there is nothing at that path, or a file without content: an empty one, or one whose process was
/// killed before its first commit.
bool isNewFile(const std::filesystem::path& path);

/// A file on disk that changes as a whole or not at all. What is written can be read at once, and `commit`
/// brings it to the disk. A process that is killed before that, or a disk without room, leaves the file as it
/// was.
///
/// Changed pages wait in memory. `commit` first writes them behind the file's end, as a journal, and then to
/// their places. Whoever opens the file next finishes what was interrupted there.
class JournaledFile : public FileBytes
{
public:
    /// Opens a file, or creates one where isNewFile says so; it goes again unless something is committed.
    /// Throws std::runtime_error when that fails or others use the file.
    JournaledFile(const std::filesystem::path& path, bool create);
    ~JournaledFile() override;

    /// Nothing reaches the disk while this process doesn't hold it.
    FileClaim& claim() { return claim_; }

    uint64_t size() const override { return size_; }
    /// Zeros lie behind the end.
    bool read(uint64_t address, void* to, size_t size) override;
    void write(uint64_t address, const void* from, size_t size);
    /// The same for what means something even where nobody refers to it: it never reaches the disk before the
    /// commit does.
    void writeWithCommit(uint64_t address, const void* from, size_t size);
    /// Nobody will miss the bytes behind `size` and those of the `unused` parts: what is written there needs
    /// no journal until the next commit.
    void giveUp(uint64_t size, ByteRanges unused);

    /// Whether `commit` will find room for all that was written so far, and for `more` bytes.
    bool reserveRoom(uint64_t more);
    /// The bytes that the file holds for that until the next commit.
    uint64_t reservedRoom() const;
    /// Whether all that was written is on the disk for good, in a file of that size. If not, it still waits.
    bool commit(uint64_t size);
    /// Otherwise the disk refused to write a part of the last commit to its place. The journal has it, and
    /// stays until somebody opens the file anew; until then, no further commit works.
    bool isAtItsPlace() const { return !hasUnfinishedJournal_; }

private:
    Page& pageAt(uint64_t address);
    uint64_t countUnjournaled(uint64_t address) const;
    uint64_t journalAddress() const { return std::max(size_, committedSize_); }
    void freeReservedRoom();
    bool isOnDisk(const Page& page) const;
    bool writePages() const;
    void finishCommit();

    /// HDF5 also writes when a process just ends, which doesn't take the file from the others.
    bool mayChangeDisk() { return claim_.isHeld() && claim_.take(); }

    FileDescriptor file_;
    FileClaim claim_;
    std::filesystem::path uncommitted_; ///< a new file without a commit
    uint64_t size_ = 0, committedSize_ = 0;
    Pages pages_;
    ByteRanges unused_; ///< by what was committed last
    bool hasUnfinishedJournal_ = false;
};

} // namespace zel::container
