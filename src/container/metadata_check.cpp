#include "container/metadata_check.h"

#include <algorithm>
#include <bit>
#include <string>
#include <utility>

#include "container/header_messages.h"
#include "container/metadata_checksum.h"

namespace zel::container {
namespace {

/// Of blocks that begin with a name and end with a checksum.
constexpr size_t kNameSize = 4, kChecksumSize = 4;

size_t bytesFor(uint64_t largest)
{
    return (std::bit_width(largest) + 7) / 8;
}

/// Of a tree whose header doesn't choose it.
size_t recordSize(TreeKind kind, const FieldSizes& sizes)
{
    const size_t place = sizes.address + sizes.number;
    switch (kind) {
    case TreeKind::LargeValues:
        return place + sizes.number;
    case TreeKind::PackedLargeValues:
        return place + 4 + 2 * sizes.number;
    case TreeKind::PlacedLargeValues:
        return place;
    case TreeKind::PackedPlacedLargeValues:
        return place + 4 + sizes.number;
    case TreeKind::LinksByName:
        return 11;
    case TreeKind::LinksByOrder:
        return 15;
    case TreeKind::SharedMessages:
    case TreeKind::AttributesByName:
        return 17;
    case TreeKind::AttributesByOrder:
        return 13;
    default:
        return 0;
    }
}

/// The header of a tree: its records must fit into its nodes, level by level.
bool isSoundTree(StoredFields header, const FieldSizes& sizes, uint64_t fileSize)
{
    constexpr uint64_t kNodeFrame = 10, kHighest = 16;
    const auto kind = static_cast<TreeKind>(header.take(1));
    const uint64_t nodeSize = header.take(4), record = header.take(2), depth = header.take(2);
    const bool listsChunks = kind >= TreeKind::Chunks;
    header.skip(2 + sizes.address);
    const uint64_t numInRoot = header.take(2);
    if (record == 0 || (!listsChunks && record != recordSize(kind, sizes)) || depth > kHighest ||
        nodeSize > fileSize || nodeSize < kNodeFrame + record)
        return false;

    uint64_t capacity = (nodeSize - kNodeFrame) / record; // of a node on that level
    uint64_t below = capacity;                            // and of all nodes under it
    const size_t countSize = bytesFor(capacity);
    for (uint64_t level = 1; level <= depth; ++level) {
        const uint64_t pointer = sizes.address + countSize + (level > 1 ? bytesFor(below) : 0);
        if (nodeSize < kNodeFrame + 2 * pointer + record)
            return false;
        capacity = (nodeSize - kNodeFrame - pointer) / (record + pointer);
        if (__builtin_mul_overflow(capacity + 1, below, &below) ||
            __builtin_add_overflow(below, capacity, &below))
            return false;
    }
    return numInRoot <= capacity;
}

/// Of an array, which HDF5 goes through one by one.
uint64_t countPlaces(StoredFields header, bool isGrowing, const FieldSizes& sizes)
{
    header.skip(isGrowing ? 7 + 4 * sizes.number : 3);
    return header.take(sizes.number);
}

bool begins(std::string_view header, const ListStart& start)
{
    return header.starts_with(start.bytes) || (!start.packed.empty() && header.starts_with(start.packed));
}

/// The header of a heap whose blocks double in size from row to row. Tells which tree lists values that are
/// too large for it.
bool isSoundHeap(StoredFields header, const FieldSizes& sizes, uint64_t& tree, TreeKind& treeKind)
{
    constexpr uint64_t kLargestBlock = uint64_t{1} << 31;
    const uint64_t referenceSize = header.take(2), filterSize = header.take(2);
    header.skip(1 + 4 + sizes.number);
    tree = header.take(sizes.address);
    const bool isPacked = filterSize != 0;
    const uint64_t placeSize = sizes.address + sizes.number + (isPacked ? 4 + sizes.number : 0);
    if (referenceSize > placeSize)
        treeKind = isPacked ? TreeKind::PackedPlacedLargeValues : TreeKind::PlacedLargeValues;
    else
        treeKind = isPacked ? TreeKind::PackedLargeValues : TreeKind::LargeValues;
    header.skip(6 * sizes.number + sizes.address);
    const uint64_t numHuge = header.take(sizes.number);
    // HDF5 would remove the list of large objects that are none, and then fail to close the file.
    if (numHuge == 0 && tree != sizes.noAddress())
        return false;
    header.skip(2 * sizes.number);
    const uint64_t width = header.take(2), smallest = header.take(sizes.number),
                   largest = header.take(sizes.number), addressBits = header.take(2);
    header.skip(2 + sizes.address);
    const uint64_t numRows = header.take(2);
    if (!std::has_single_bit(width) || !std::has_single_bit(smallest) || !std::has_single_bit(largest) ||
        smallest > largest || largest > kLargestBlock || addressBits > 64)
        return false;
    const uint64_t firstRowBits = std::countr_zero(width) + std::countr_zero(smallest);
    return firstRowBits <= addressBits && numRows <= addressBits - firstRowBits + 1;
}

/// The header of the names of a group's links. What is free among them forms a chain, each piece beginning
/// with the place of the next one and its own size.
bool isSoundNameHeap(StoredFields header, const FieldSizes& sizes, FileBytes& file, uint64_t origin)
{
    constexpr uint64_t kEnd = 1;
    const uint64_t size = header.take(sizes.number);
    uint64_t free = header.take(sizes.number);
    const uint64_t names = header.take(sizes.address) + origin;
    if (size > file.size())
        return false;
    for (uint64_t left = size / (2 * sizes.number); free != kEnd; --left) {
        uint64_t next = 0;
        if (left == 0 || free >= size || !file.read(names + free, &next, sizes.number))
            return false;
        free = next;
    }
    return true;
}

/// Whether the file's first block leads to what another driver has stored. HDF5 then opens a file that this
/// one can't read, and crashes when the process ends.
bool namesDriver(uint64_t address, const FieldSizes& sizes, FileBytes& file)
{
    constexpr size_t kVersion = 8;
    std::string block(28 + 4 * sizes.address, '\0');
    if (!file.read(address, block.data(), block.size()) || block[kVersion] > 1)
        return false; // newer ones have no such place
    StoredFields fields(block, block[kVersion] == 0 ? 24 : 28);
    fields.skip(3 * sizes.address);
    return fields.take(sizes.address) != sizes.noAddress();
}

/// The header of what is free in a heap. When HDF5 can't read the list that the header leads to, it later
/// uses memory that it has given back.
bool isSoundFreeSpace(StoredFields header, uint64_t address, const FieldSizes& sizes, FileBytes& file,
                      uint64_t origin)
{
    header.skip(1 + 4 * sizes.number + 8 + sizes.number);
    const uint64_t list = header.take(sizes.address), usedSize = header.take(sizes.number),
                   size = header.take(sizes.number);
    if (list == sizes.noAddress())
        return true; // nothing is
    std::string bytes(5 + sizes.address, '\0');
    return header.isWhole() && usedSize <= size && size >= bytes.size() && size <= file.size() &&
           list + origin <= file.size() - size && file.read(list + origin, bytes.data(), bytes.size()) &&
           bytes.starts_with(std::string_view("FSSE\0", 5)) &&
           StoredFields(bytes, 5).take(sizes.address) + origin == address;
}

} // namespace

bool MetadataCheck::accepts(const MetadataBlock& block, FileBytes& file, uint64_t origin)
{
    constexpr std::string_view kFile = "\x89HDF\r\n\x1a\n";
    const std::string_view bytes = block.bytes;
    if (block.isOfHeader && !acceptsHeader(block, file, origin))
        return false;
    if (bytes.size() > 15 && bytes.starts_with(kFile)) {
        const size_t start = bytes[kFile.size()] < 2 ? 13 : 9;
        sizes_ = {static_cast<unsigned char>(bytes[start]), static_cast<unsigned char>(bytes[start + 1])};
        const auto isPossible = [](size_t size) { return size == 2 || size == 4 || size == 8; };
        return isPossible(sizes_.address) && isPossible(sizes_.number) &&
               !namesDriver(block.address, sizes_, file);
    }
    // Behind the name of the kind comes a version.
    if (bytes.starts_with("HEAP"))
        return isSoundNameHeap(StoredFields(bytes, 8), sizes_, file, origin);
    const bool isTree = bytes.starts_with("BTHD");
    if (isTree || bytes.starts_with("EAHD") || bytes.starts_with("FAHD")) {
        const StoredFields header(bytes, 5);
        const auto known = lists_.find(block.address); // whoever leads to a list is read first
        return known != lists_.end() && begins(header.left(), known->second) &&
               (isTree ? isSoundTree(header, sizes_, file.size())
                       : countPlaces(header, bytes.starts_with("EAHD"), sizes_) <= file.size());
    }
    if (bytes.starts_with("FRHP")) {
        uint64_t tree = 0;
        TreeKind kind{};
        const bool isSound = isSoundHeap(StoredFields(bytes, 5), sizes_, tree, kind);
        lists_[tree + origin] = {{char(kind)}};
        return isSound;
    }
    if (bytes.starts_with("FSHD"))
        return isSoundFreeSpace(StoredFields(bytes, 5), block.address, sizes_, file, origin);
    if (bytes.starts_with("SMTB"))
        for (StoredFields lists(bytes, 4); lists.left().size() > 4;) { // a checksum ends it
            const bool isTree = lists.take(2) >> 8 == 1;
            lists.skip(12);
            if (const uint64_t list = lists.take(sizes_.address); isTree)
                lists_[list + origin] = {{char(TreeKind::SharedMessages)}};
            lists.skip(sizes_.address);
        }
    return true;
}

bool MetadataCheck::acceptsHeader(const MetadataBlock& block, FileBytes& file, uint64_t origin)
{
    // HDF5 reads the start of a header, and the rest when it knows the size.
    const auto [restAddress, restSize] = std::exchange(restOfHeader_, {});
    if (block.address == restAddress && block.bytes.size() == restSize)
        return true;
    if (const auto known = continuations_.find(block.address);
        known != continuations_.end() && known->second == block.bytes.size())
        return true;

    StoredFields fields(block.bytes);
    Header header{block.address, HeaderForm::Old};
    uint64_t size = 0;
    if (block.bytes.starts_with("OHDR")) {
        fields.skip(kNameSize + 1);
        const uint64_t flags = fields.take(1);
        header.form = flags & 4 ? HeaderForm::Ordered : HeaderForm::New;
        fields.skip((flags & 32 ? 16 : 0) + (flags & 16 ? 4 : 0));
        size = fields.take(size_t{1} << (flags & 3));
    } else if (block.bytes.starts_with('\1')) {
        fields.skip(8);
        size = fields.take(4);
        fields.skip(4);
    } else {
        return true; // no header of an object
    }
    const size_t start = block.bytes.size() - fields.left().size();
    if (!fields.isWhole() || size > file.size())
        return false;
    const uint64_t wholeSize = start + size + (header.form == HeaderForm::Old ? 0 : kChecksumSize);
    if (wholeSize > block.bytes.size())
        restOfHeader_ = {block.address + block.bytes.size(), wholeSize - block.bytes.size()};
    if (headers_.contains(block.address))
        return true;
    if (size <= fields.left().size())
        return isSoundHeader(fields.takeBytes(size), header, file, origin);
    std::string messages(size, '\0');
    return file.read(block.address + start, messages.data(), size) &&
           isSoundHeader(messages, header, file, origin);
}

/// When HDF5 can't read a continuation, it keeps the header without it, and takes that for the whole one the
/// next time. So all of them are looked at first.
bool MetadataCheck::isSoundHeader(std::string_view start, Header header, FileBytes& file, uint64_t origin)
{
    std::vector<Continuation> continuations;
    if (!areSoundMessages(start, header, file, origin, continuations))
        return false;
    header.isContinued = true;
    uint64_t left = file.size(); // they don't overlap, nor lead in a circle
    for (size_t i = 0; i < continuations.size(); ++i) {
        const auto [address, size] = continuations[i];
        std::string block(std::min(size, left), '\0');
        if (size > left || !file.read(address, block.data(), size))
            return false;
        left -= size;
        std::string_view messages = block;
        if (header.form != HeaderForm::Old) {
            messages.remove_suffix(kChecksumSize);
            if (!block.starts_with("OCHK") ||
                computeMetadataChecksum(messages) != StoredFields(block, messages.size()).take(kChecksumSize))
                return false;
            messages.remove_prefix(kNameSize);
        }
        if (!areSoundMessages(messages, header, file, origin, continuations))
            return false;
    }
    for (const auto& [address, size] : continuations)
        continuations_[address] = size;
    headers_.insert(header.address);
    return true;
}

bool MetadataCheck::areSoundMessages(std::string_view messages, const Header& header, FileBytes& file,
                                     uint64_t origin, std::vector<Continuation>& continuations)
{
    const bool isOld = header.form == HeaderForm::Old;
    const size_t kindSize = isOld ? 2 : 1, reserved = isOld ? 3 : header.form == HeaderForm::Ordered ? 2 : 0;
    bool wasEmpty = false;
    StoredFields fields(messages);
    while (fields.left().size() >= kindSize + 3 + reserved) {
        const auto kind = static_cast<MessageKind>(fields.take(kindSize));
        const uint64_t size = fields.take(2);
        const auto flags = static_cast<unsigned>(fields.take(1));
        fields.skip(reserved);
        const std::string_view message = fields.takeBytes(size);
        if (!fields.isWhole() || !isSoundMessage(kind, flags, message, sizes_, file.size()))
            return false;
        // HDF5 refuses these, too, but only when it has read the start of the header.
        if (isOld && header.isContinued && (size % 8 != 0 || kind == MessageKind::NumReferences))
            return false;
        if (kind == MessageKind::Continuation) {
            StoredFields place(message);
            const uint64_t address = place.take(sizes_.address) + origin, length = place.take(sizes_.number);
            if (length < kNameSize + kChecksumSize || length > file.size() || address > file.size() - length)
                return false;
            continuations.push_back({address, length});
        }
        // Two messages of nothing are others' empty room. HDF5 would write there to make them one.
        const bool isEmpty = isOld && kind == MessageKind::None && size == 0;
        if (std::exchange(wasEmpty, isEmpty) && isEmpty && header.isContinued)
            return false;
        // HDF5 reads a list once, whoever leads to it.
        for (const auto& [address, start] : findLists(kind, message, sizes_))
            if (address != sizes_.noAddress() &&
                lists_.try_emplace(address + origin, start).first->second != start)
                return false;
        if (kind == MessageKind::Type && (flags & kIsShared) != 0) {
            types_.insert(findShared(message, sizes_) + origin);
            if (types_.contains(header.address)) // HDF5 would go from one to the next without end
                return false;
        }
    }
    return true;
}

} // namespace zel::container
