#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>

#include "container/file_bytes.h"
#include "container/file_descriptor.h"

namespace zel::container {

/// A part of a file as it is to be.
struct Page
{
    static constexpr uint64_t kSize = 4096;

    uint64_t address; ///< a multiple of the size
    std::array<char, kSize> bytes;
};
using Pages = std::map<uint64_t, Page>; ///< by address

/// Puts the pages' bytes over what was read from `address` on.
void layOver(const Pages& pages, uint64_t address, void* to, size_t size);

/// The changes to a file, which stand behind it until all are made. A journal ends with the file.
struct Journal
{
    Pages pages;
    uint64_t fileSize; ///< without the journal
};

uint64_t journalSize(const Pages& pages);
/// Whether it is on the disk for good.
bool writeJournal(const FileDescriptor& file, uint64_t address, const Pages& pages, uint64_t fileSize);
/// None unless changes were interrupted.
std::optional<Journal> readJournal(FileBytes& file);
/// The bytes as they are once all changes are made.
std::unique_ptr<FileBytes> withJournal(std::unique_ptr<FileBytes> file);

} // namespace zel::container
