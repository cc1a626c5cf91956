#include "container/journaled_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <limits>
#include <stdexcept>
#include <utility>

namespace zel::container {
namespace {

constexpr uint64_t kEndless = std::numeric_limits<uint64_t>::max() / 2;

/// What a file begins with until its first commit.
constexpr char kUncommitted[] = "zel.file.without.a.commit";

bool hasNoContent(const FileDescriptor& file)
{
    char start[sizeof kUncommitted];
    return file.size() == 0 || (file.read(0, start, sizeof start) && std::ranges::equal(start, kUncommitted));
}

} // namespace

bool isNewFile(const std::filesystem::path& path)
{
    return !std::filesystem::exists(path) ||
           (std::filesystem::is_regular_file(path) && hasNoContent(FileDescriptor(path, O_RDONLY)));
}

JournaledFile::JournaledFile(const std::filesystem::path& path, bool create)
    : file_(path, create ? O_RDWR | O_CREAT : O_RDWR), claim_(file_)
{
    const auto lock = [&] {
        if (!file_.lock(true))
            throw std::runtime_error("Another process uses the file");
    };
    lock();
    // Another process may have packed it in the meantime. Some drives give a file another number each time.
    for (int numTries = 0; numTries < 10 && !file_.isAt(path); ++numTries) {
        file_.open(path, O_RDWR);
        lock();
    }
    if (create) {
        if (!hasNoContent(file_)) // somebody else has created it in the meantime
            throw std::runtime_error("The file has content");
        uncommitted_ = std::filesystem::absolute(path);
        freeReservedRoom(); // and what an earlier try has left
        file_.write(0, kUncommitted, sizeof kUncommitted);
        pages_[0] = {}; // waits in memory, so that only a commit takes the mark's place
        giveUp(0, {});
        return;
    }
    size_ = file_.size();
    if (auto journal = readJournal(*this)) {
        pages_ = std::move(journal->pages);
        size_ = journal->fileSize;
        finishCommit();
    } else {
        giveUp(size_, {});
    }
}

JournaledFile::~JournaledFile()
{
    std::error_code ignored;
    if (!uncommitted_.empty() && claim_.isHeld() &&
        file_.isAt(uncommitted_)) // and nobody has put another one there
        std::filesystem::remove(uncommitted_, ignored);
}

bool JournaledFile::read(uint64_t address, void* to, size_t size)
{
    if (!file_.read(address, to, size))
        return false;
    layOver(pages_, address, to, size);
    return true;
}

Page& JournaledFile::pageAt(uint64_t address)
{
    const auto [place, isNew] = pages_.try_emplace(address);
    if (isNew) {
        place->second.address = address;
        file_.read(address, place->second.bytes.data(), Page::kSize);
    }
    return place->second;
}

/// The bytes from there on that can go to their place at once: the last commit doesn't need them, and no page
/// in memory has them.
uint64_t JournaledFile::countUnjournaled(uint64_t address) const
{
    const auto page = pages_.lower_bound(address / Page::kSize * Page::kSize);
    const uint64_t end = page == pages_.end() ? kEndless : page->first;
    return std::min(unused_.countFrom(address), std::max(end, address) - address);
}

void JournaledFile::write(uint64_t address, const void* from, size_t size)
{
    size_ = std::max(size_, address + size);
    for (const auto* next = static_cast<const char*>(from); size > 0;) {
        uint64_t count = std::min<uint64_t>(size, countUnjournaled(address));
        // What the disk refuses waits in memory, too, and `commit` tells.
        if (count == 0 || !mayChangeDisk() || !file_.write(address, next, count)) {
            count = std::min<uint64_t>(size, Page::kSize - address % Page::kSize);
            writeWithCommit(address, next, count);
        }
        next += count;
        address += count;
        size -= count;
    }
}

void JournaledFile::writeWithCommit(uint64_t address, const void* from, size_t size)
{
    size_ = std::max(size_, address + size);
    for (const auto* next = static_cast<const char*>(from); size > 0;) {
        const uint64_t offset = address % Page::kSize;
        const uint64_t count = std::min<uint64_t>(size, Page::kSize - offset);
        std::memcpy(pageAt(address - offset).bytes.data() + offset, next, count);
        next += count;
        address += count;
        size -= count;
    }
}

void JournaledFile::giveUp(uint64_t size, ByteRanges unused)
{
    if (hasUnfinishedJournal_)
        return;
    committedSize_ = size;
    unused_ = std::move(unused);
    unused_.add(size, kEndless);
}

bool JournaledFile::reserveRoom(uint64_t more)
{
    if (hasUnfinishedJournal_ || !mayChangeDisk()) // the journal has to stay the file's end
        return false;
    // Some drives can't tell, and refuse the write itself.
    const auto reserve = [&](int mode, uint64_t address, uint64_t size) {
        return fallocate(file_, mode, static_cast<off_t>(address), static_cast<off_t>(size)) == 0 ||
               (errno != ENOSPC && errno != EDQUOT && errno != EFBIG);
    };
    // A page may lie in a gap of the file, and then its own place needs room as well.
    for (const auto& [address, page] : pages_)
        if (address < size_ && !reserve(FALLOC_FL_KEEP_SIZE, address, Page::kSize))
            return false;
    if (reserve(0, journalAddress(), journalSize(pages_) + more))
        return true;
    freeReservedRoom();
    return false;
}

uint64_t JournaledFile::reservedRoom() const
{
    return hasUnfinishedJournal_ ? 0 : std::max(file_.size(), journalAddress()) - journalAddress();
}

void JournaledFile::freeReservedRoom()
{
    if (file_.size() != journalAddress() && mayChangeDisk()) [[maybe_unused]]
        const int status = ftruncate(file_, static_cast<off_t>(journalAddress()));
}

bool JournaledFile::isOnDisk(const Page& page) const
{
    Page stored;
    return file_.read(page.address, stored.bytes.data(), Page::kSize) && stored.bytes == page.bytes;
}

bool JournaledFile::commit(uint64_t size)
{
    if (hasUnfinishedJournal_)
        return false;
    size_ = size;
    std::erase_if(pages_, [&](const auto& page) { return page.first >= size || isOnDisk(page.second); });
    if (pages_.empty() && size == committedSize_) {
        freeReservedRoom();
        return true;
    }
    if (!reserveRoom(0))
        return false;
    if (!writeJournal(file_, journalAddress(), pages_, size)) {
        freeReservedRoom();
        return false;
    }
    uncommitted_.clear();
    finishCommit();
    return true;
}

bool JournaledFile::writePages() const
{
    for (const auto& [address, page] : pages_)
        if (!file_.write(address, page.bytes.data(), std::min(Page::kSize, size_ - address)))
            return false;
    return fdatasync(file_) == 0 && ftruncate(file_, static_cast<off_t>(size_)) == 0;
}

/// A page that can't be written to its place can still be had from the journal, which then has to stay.
void JournaledFile::finishCommit()
{
    hasUnfinishedJournal_ = !writePages();
    if (hasUnfinishedJournal_) {
        unused_ = {};
        return;
    }
    pages_.clear();
    giveUp(size_, {});
}

} // namespace zel::container
