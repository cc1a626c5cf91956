/*
 * Keeps changed pages behind the content of a file and shows them in their places when it is read.
 * writeJournal appends the pages and then a JournalEnd; readJournal starts from that end and
 * accepts the journal if all of it agrees. withJournal puts the result over the file, so that
 * readers see the new pages and the size that goes with them.
 */
#include "container/journal.h"

#include <libdeflate.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <utility>

namespace zel::container {
namespace {

// Written and read as raw bytes, so its fields and their order are the file's format. The magic's
// 15 characters and their zero just fill the array.
struct JournalEnd
{
    char magic[16] = "zel.journal.end";
    uint64_t numPages = 0;
    uint64_t fileSize = 0;
    uint64_t checksum = 0; ///< of the pages
};

// Covers the page's address as well as its bytes. Each result goes into the next call, so the
// order of the pages counts.
uint32_t addToChecksum(uint32_t checksum, const Page& page)
{
    return libdeflate_crc32(checksum, &page, sizeof page);
}

class JournaledBytes : public FileBytes
{
public:
    JournaledBytes(std::unique_ptr<FileBytes> file, Journal journal)
        : file_(std::move(file)), journal_(std::move(journal))
    {
    }
    // Hides the journal itself, which lies beyond this size.
    uint64_t size() const override { return journal_.fileSize; }
    bool read(uint64_t address, void* to, size_t size) override
    {
        if (!file_->read(address, to, size))
            return false;
        layOver(journal_.pages, address, to, size);
        return true;
    }

private:
    std::unique_ptr<FileBytes> file_;
    Journal journal_;
};

} // namespace

void layOver(const Pages& pages, uint64_t address, void* to, size_t size)
{
    // Rounding down finds a page that begins before the address but reaches into the range: from
    // kSize + 10 on, the search starts at kSize.
    for (auto page = pages.lower_bound(address / Page::kSize * Page::kSize);
         page != pages.end() && page->first < address + size; ++page) {
        const uint64_t start = std::max(page->first, address);
        const uint64_t end = std::min(page->first + Page::kSize, address + size);
        std::memcpy(static_cast<char*>(to) + (start - address),
                    page->second.bytes.data() + (start - page->first), end - start);
    }
}

uint64_t journalSize(const Pages& pages)
{
    return pages.size() * sizeof(Page) + sizeof(JournalEnd);
}

// The address must not be below fileSize, or readJournal refuses the journal.
bool writeJournal(const FileDescriptor& file, uint64_t address, const Pages& pages, uint64_t fileSize)
{
    JournalEnd end;
    end.numPages = pages.size();
    end.fileSize = fileSize;
    for (const auto& [place, page] : pages) {
        if (!file.write(address, &page, sizeof page))
            return false;
        end.checksum = addToChecksum(end.checksum, page);
        address += sizeof page;
    }
    // The file may have more room by now than the journal took. The end makes the journal count, so all that
    // its pages refer to has to be on the disk before.
    return ftruncate(file, static_cast<off_t>(address)) == 0 && fdatasync(file) == 0 &&
           file.write(address, &end, sizeof end) && fdatasync(file) == 0;
}

std::optional<Journal> readJournal(FileBytes& file)
{
    JournalEnd end;
    const uint64_t size = file.size();
    // Comparing by division keeps numPages * sizeof(Page) from overflowing and the start below
    // from going under 0.
    if (size < sizeof end || !file.read(size - sizeof end, &end, sizeof end) ||
        !std::ranges::equal(end.magic, JournalEnd().magic) ||
        end.numPages > (size - sizeof end) / sizeof(Page))
        return {};
    const uint64_t start = size - sizeof end - end.numPages * sizeof(Page);
    Journal journal{{}, end.fileSize};
    uint32_t checksum = 0;
    for (uint64_t i = 0; i < end.numPages; ++i) {
        Page page;
        if (!file.read(start + i * sizeof page, &page, sizeof page) || page.address >= end.fileSize ||
            page.address % Page::kSize != 0)
            return {};
        checksum = addToChecksum(checksum, page);
        journal.pages[page.address] = page;
    }
    return checksum == end.checksum && end.fileSize <= start ? std::optional(std::move(journal))
                                                             : std::nullopt;
}

// Without a sound journal the file comes back as it was.
std::unique_ptr<FileBytes> withJournal(std::unique_ptr<FileBytes> file)
{
    auto journal = readJournal(*file);
    return journal ? std::make_unique<JournaledBytes>(std::move(file), std::move(*journal)) : std::move(file);
}

} // namespace zel::container
