#pragma once

#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "container/file_bytes.h"
#include "container/header_messages.h"
#include "container/stored_fields.h"

namespace zel::container {

/// What HDF5 reads at once of a file's structure.
struct MetadataBlock
{
    uint64_t address;
    std::string_view bytes;
    bool isOfHeader; ///< HDF5 wants a header there, such as that of an object
};

/// Looks at what HDF5 reads of a file's structure before HDF5 does. Version 1.10 takes many sizes there for
/// granted, and divides by zero or reads and writes past its buffers when they are damaged. Each file has its
/// own.
class MetadataCheck
{
public:
    /// Whether HDF5 may see the block that it has read. `origin` is where the file's addresses count from.
    bool accepts(const MetadataBlock& block, FileBytes& file, uint64_t origin);

private:
    /// How the messages in the header of an object are stored: in newer ones they can have an order.
    enum class HeaderForm { Old, New, Ordered };
    struct Header
    {
        uint64_t address;
        HeaderForm form;
        bool isContinued = false; ///< with the messages at hand
    };
    /// Where a header goes on.
    struct Continuation
    {
        uint64_t address, size;
    };
    bool acceptsHeader(const MetadataBlock& block, FileBytes& file, uint64_t origin);
    bool isSoundHeader(std::string_view start, Header header, FileBytes& file, uint64_t origin);
    /// Adds the continuations that the messages lead to.
    bool areSoundMessages(std::string_view messages, const Header& header, FileBytes& file, uint64_t origin,
                          std::vector<Continuation>& continuations);

    /// The file's first block tells them.
    FieldSizes sizes_;
    /// The headers that were found sound. HDF5 may have changed their continuations since.
    std::unordered_set<uint64_t> headers_;
    /// The sizes of their continuations, by address.
    std::unordered_map<uint64_t, uint64_t> continuations_;
    /// The objects whose type others have, too.
    std::unordered_set<uint64_t> types_;
    /// The trees and arrays that others refer to, by address.
    std::unordered_map<uint64_t, ListStart> lists_;
    /// Address and size of what was checked with the start of its header.
    std::pair<uint64_t, uint64_t> restOfHeader_;
};

} // namespace zel::container
