/*
 * Walks through the stored bytes of header messages field by field to tell whether they hold
 * together, and picks out the addresses they lead to. isSoundMessage looks at the flags first,
 * then treats a shared message as a mere reference and reads any other by its kind. The readers
 * advance a StoredFields and mostly leave it to isWhole() to tell afterwards whether the bytes
 * sufficed. Formats that HDF5 refuses by itself pass as sound. findLists and findShared go through
 * the same layouts for the addresses and give no verdict.
 */
#include "container/header_messages.h"

#include <bit>
#include <optional>

namespace zel::container {
namespace {

// HDF5's own limit for the dimensions of a shape. The extents of a chunk may be one more, for the
// size of a value.
constexpr uint64_t kMostDimensions = 32;

// To the next multiple of 8: 9 becomes 16, while 0 and 8 stay as they are.
uint64_t roundUp(uint64_t size)
{
    return (size + 7) / 8 * 8;
}

/// A text that ends with a zero.
void skipText(StoredFields& fields, bool isPadded)
{
    // Without a zero, find() gives npos, so the size becomes all that is left plus one. Skipping
    // that runs past the end, and the fields no longer count as whole.
    const uint64_t size = std::min(fields.left().find('\0'), fields.left().size()) + 1;
    fields.skip(isPadded ? roundUp(size) : size);
}

/// Reads types, which can consist of others.
class TypeReader
{
public:
    TypeReader(StoredFields& fields, const FieldSizes& sizes) : fields_(fields), sizes_(sizes) {}

    /// The bytes of a value. 0 unless the type is sound.
    uint64_t read()
    {
        // Members, elements and base types come back to read(), so this bounds the stack. A type
        // that nests deeper yields 0 while isKnown_ stays true, and so it is refused.
        constexpr int kDeepest = 50;
        const uint64_t head = fields_.take(4), size = fields_.take(4);
        if (++depth_ > kDeepest || !fields_.isWhole())
            return 0;
        // The lowest four bits are the class, the next four the version, and the upper three bytes
        // depend on the class. A head of 0x2013 is version 1 of class 3, Text, with details 0x20.
        const unsigned version = head >> 4 & 15, details = head >> 8;
        // HDF5 refuses these itself.
        isKnown_ &= version >= 1 && version <= 3 && (head & 15) <= 10;
        // isKnown_ never becomes true again, even if just one member has an unknown version. The 0
        // that comes back is no verdict then, so callers have to ask isKnown() too, after read().
        const uint64_t read = isKnown_ ? readRest(head & 15, version, details, size) : 0;
        --depth_;
        return fields_.isWhole() ? read : 0;
    }
    bool isKnown() const { return isKnown_; }

private:
    enum Class { Integer, Float, Time, Text, Bits, Opaque, Compound, Reference, Enumeration, List, Array };

    uint64_t readRest(unsigned type, unsigned version, unsigned details, uint64_t size)
    {
        // Text and Reference have no case below, as nothing follows their head. They are sound
        // unless their size is 0, which is returned as it is.
        bool isSound = true;
        switch (type) {
        case Integer:
        case Bits:
            isSound = takeBits(2, 8 * size);
            break;
        case Float: {
            // The limit also keeps the shift below defined, as it is tested first. An exponent of
            // 8 bits allows a mantissa of less than (256 / 8 + 1) * 8 = 264 bits, one of 2 bits
            // less than 8.
            constexpr uint64_t kLargestExponent = 20;
            const auto isInside = [&](uint64_t first, uint64_t count) { return first + count <= 8 * size; };
            isSound = takeBits(2, 8 * size) && isInside(details >> 8 & 255, 1);
            const uint64_t exponent = fields_.take(1), exponentSize = fields_.take(1);
            const uint64_t mantissa = fields_.take(1), mantissaSize = fields_.take(1);
            // HDF5 shifts the mantissa in as many bits as the exponent lets it reach.
            isSound = isSound && isInside(exponent, exponentSize) && isInside(mantissa, mantissaSize) &&
                      exponentSize <= kLargestExponent &&
                      mantissaSize < ((uint64_t{1} << exponentSize) / 8 + 1) * 8;
            fields_.skip(4);
            break;
        }
        case Time:
            // A time stores no offset, just the count of its bits.
            isSound = takeBits(0, 8 * size);
            break;
        case Opaque:
            fields_.skip(details & 255);
            break;
        case Compound:
            isSound = readMembers(version, details & 0xffff, size);
            break;
        case Enumeration:
            // The base type comes first and must be as large as the enumeration itself. Then all
            // names precede all values, so the two are skipped one after the other.
            isSound = read() == size;
            for (unsigned i = 0; i < (details & 0xffff) && fields_.isWhole(); ++i)
                skipText(fields_, version < 3);
            fields_.skip((details & 0xffff) * size);
            break;
        case List:
            // Of values, or a text's characters. HDF5 takes the size for granted.
            isSound = (details & 15) <= 1 && size == 4 + sizes_.address + 4 && read() != 0;
            break;
        case Array:
            isSound = readArray(version, size);
            break;
        }
        return isSound ? size : 0;
    }

    /// Where the bits of a number lie in its bytes.
    bool takeBits(size_t offsetSize, uint64_t numBits)
    {
        // For a 4-byte integer numBits is 32: offset 8 with 24 bits fits, with 32 bits it would
        // reach 40 and fails.
        const uint64_t offset = fields_.take(offsetSize), count = fields_.take(2);
        return count != 0 && offset + count <= numBits;
    }

    // Every member has to lie within the compound's size. Whether members overlap isn't looked at.
    bool readMembers(unsigned version, unsigned count, uint64_t size)
    {
        for (unsigned i = 0; i < count; ++i) {
            skipText(fields_, version < 3);
            // From version 3 on, the offset takes as few bytes as the compound's size needs: 300
            // has 9 bits, so (9 + 7) / 8 = 2 bytes.
            const uint64_t offset = fields_.take(version < 3 ? 4 : (std::bit_width(size) + 7) / 8);
            uint64_t numValues = 1;
            if (version == 1) {
                const uint64_t numDimensions = fields_.take(1);
                fields_.skip(11);
                // Four extents are stored whatever numDimensions says, so all are taken and the
                // surplus ignored. The cap of size + 1 still counts as too large, and keeps the
                // product within 64 bits, as sizes and extents have 32.
                for (uint64_t k = 0; k < 4; ++k)
                    if (const uint64_t extent = fields_.take(4); k < numDimensions)
                        numValues = std::min(numValues * extent, size + 1);
                if (numDimensions > 4)
                    return false;
            }
            const uint64_t memberSize = read();
            // The subtraction can't go below 0, since the test before it has passed. In a compound
            // of 16 bytes, a member of 8 may start at 8 but not at 12.
            if (memberSize == 0 || numValues * memberSize > size || offset > size - numValues * memberSize)
                return false;
        }
        return true;
    }

    // With a size of 24, extents 2 and 3 and elements of 4 bytes just fit, as 6 * 4 = 24. An
    // extent of 0 is refused here, unlike in a member of version 1.
    bool readArray(unsigned version, uint64_t size)
    {
        const uint64_t numDimensions = fields_.take(1);
        fields_.skip(version < 3 ? 3 : 0);
        uint64_t numValues = 1;
        for (uint64_t i = 0; i < numDimensions; ++i)
            numValues = std::min(numValues * fields_.take(4), size + 1);
        // Older versions store an index for each dimension between the extents and the element's
        // type. It must be passed, or read() would start in the wrong place.
        fields_.skip(version < 3 ? 4 * numDimensions : 0);
        const uint64_t elementSize = read();
        return numDimensions <= kMostDimensions && numValues != 0 && elementSize != 0 &&
               numValues * elementSize <= size;
    }

    // Nested calls share this one position, so the type of a member is read from right behind its
    // name and offset.
    StoredFields& fields_;
    const FieldSizes& sizes_;
    bool isKnown_ = true;
    int depth_ = 0;
};

/// The number of values, as far as it fits; nothing when the shape isn't sound.
std::optional<uint64_t> readShape(StoredFields shape, const FieldSizes& sizes)
{
    // These are initialized from left to right, so the order of the names is the order of the
    // bytes and must not change.
    const uint64_t version = shape.take(1), numDimensions = shape.take(1), flags = shape.take(1);
    const bool isEmpty = shape.take(1) == 2 && version == 2;
    shape.skip(version == 1 ? 4 : 0);
    // No dimensions mean a single value, so the product starts at 1.
    uint64_t count = isEmpty ? 0 : 1;
    // After an overflow the count stays at the largest number, unless a later extent of 0 makes it
    // 0.
    for (uint64_t i = 0; i < numDimensions && shape.isWhole(); ++i)
        if (__builtin_mul_overflow(count, shape.take(sizes.number), &count))
            count = ~uint64_t{0};
    shape.skip(flags & 1 ? numDimensions * sizes.number : 0);
    return shape.isWhole() && numDimensions <= kMostDimensions ? std::optional(count) : std::nullopt;
}

/// Where another object has the message; nothing when that isn't told.
std::optional<uint64_t> readReference(StoredFields reference, const FieldSizes& sizes)
{
    const uint64_t version = reference.take(1), place = reference.take(1);
    // Version 1 has more fields before the address. Version 3 with place 1 has 8 bytes here,
    // however long addresses are.
    reference.skip(version == 1 ? 6 + sizes.number : 0);
    const uint64_t address = reference.take(version == 3 && place == 1 ? 8 : sizes.address);
    return reference.isWhole() ? std::optional(address) : std::nullopt;
}

// The name, type, shape and value follow each other. Besides the parts themselves, this checks
// that the value's bytes are all there.
bool isSoundAttribute(StoredFields fields, const FieldSizes& sizes)
{
    const uint64_t version = fields.take(1), flags = fields.take(1);
    if (version < 1 || version > 3)
        return true;
    // Version 1 pads each part to a multiple of 8 but stores the sizes without the padding.
    const auto takeSize = [&] { return version == 1 ? roundUp(fields.take(2)) : fields.take(2); };
    const uint64_t nameSize = takeSize(), typeSize = takeSize(), shapeSize = takeSize();
    fields.skip(version == 3 ? 1 : 0);
    const std::string_view name = fields.takeBytes(nameSize);
    // The copies keep the places of type and shape while the fields go on. What is left of them in
    // the end is the room for the value.
    StoredFields type = fields;
    fields.skip(typeSize);
    const StoredFields shape = fields;
    fields.skip(shapeSize);
    if (!fields.isWhole() || name.find('\0') == name.npos)
        return false;

    // Version 1 gives the second byte no meaning, so its bits don't count there.
    const bool hasSharedType = version > 1 && flags & 1, hasSharedShape = version > 1 && flags & 2;
    if ((hasSharedType && !readReference(type, sizes)) || (hasSharedShape && !readReference(shape, sizes)))
        return false;
    TypeReader reader(type, sizes);
    // A shared type or shape lies elsewhere, so its size isn't known here. The least possible is
    // assumed, 1 byte a value or no values, to refuse nothing that might fit.
    const uint64_t valueSize = hasSharedType ? 1 : reader.read();
    const std::optional<uint64_t> count = hasSharedShape ? 0 : readShape(shape, sizes);
    // Dividing avoids the overflow that a product could have: 3 values of 8 bytes need 24 bytes,
    // and 24 / 8 = 3. A size of 0 has to be ruled out first.
    return !reader.isKnown() || (valueSize != 0 && count && *count <= fields.left().size() / valueSize);
}

// Sets isSound to false for bad extents or sizes and leaves missing bytes to the caller's
// isWhole(). Versions above 4 pass unread.
void skipLayout(StoredFields& fields, const FieldSizes& sizes, uint64_t fileSize, bool& isSound)
{
    enum Class { Compact, Contiguous, Chunked, Virtual };
    const uint64_t version = fields.take(1);
    if (version > 4)
        return;
    uint64_t numExtents = 0;
    size_t extentSize = 4;
    const auto takeExtents = [&] {
        // There is at least the extent for the value's size. An extent of 0 would make an empty
        // chunk.
        isSound = numExtents != 0 && numExtents <= kMostDimensions + 1;
        for (uint64_t i = 0; i < numExtents && isSound; ++i)
            isSound = fields.take(extentSize) != 0;
    };
    if (version < 3) {
        numExtents = fields.take(1);
        const uint64_t type = fields.take(1);
        fields.skip(5 + (type == Compact ? 0 : sizes.address));
        if (type == Chunked)
            takeExtents();
        else
            fields.skip(4 * numExtents);
        fields.skip(type == Compact ? fields.take(4) : 0);
        return;
    }
    switch (fields.take(1)) {
    case Compact:
        fields.skip(fields.take(2));
        break;
    case Contiguous: {
        const bool isStored = fields.take(sizes.address) != sizes.noAddress();
        // Data without a place yet may state any size. The size is taken before isStored is asked,
        // so the position moves on in both cases.
        isSound = fields.take(sizes.number) <= fileSize || !isStored;
        break;
    }
    case Virtual:
        fields.skip(sizes.address + 4);
        break;
    case Chunked: {
        const uint64_t flags = version == 3 ? 0 : fields.take(1);
        numExtents = fields.take(1);
        if (version == 3)
            fields.skip(sizes.address);
        else
            extentSize = fields.take(1);
        takeExtents();
        if (version == 3)
            break;
        isSound = isSound && extentSize != 0 && extentSize <= 8;
        // What lies between the kind of index and its address, by that kind. The last three match
        // findChunkList: 1 and 5 bytes for the arrays, 4 + 2 for the tree. Kinds above 5 are read
        // like 5, which keeps the subscript inside the table.
        const size_t indexSizes[] = {0, flags & 2 ? sizes.number + 4 : 0, 0, 1, 5, 6};
        fields.skip(indexSizes[std::min<uint64_t>(fields.take(1), 5)] + sizes.address);
    }
    }
}

void skipFilters(StoredFields& fields)
{
    constexpr uint64_t kFirstForeign = 256;
    const uint64_t version = fields.take(1), count = fields.take(1);
    fields.skip(version == 1 ? 6 : 0);
    for (uint64_t i = 0; i < count; ++i) {
        // The filter's number is taken in any case. From version 2 on, numbers below 256 come
        // without a name's length, and taking one would shift all that follows.
        const uint64_t nameSize = fields.take(2) < kFirstForeign && version > 1 ? 0 : fields.take(2);
        fields.skip(2);
        const uint64_t numValues = fields.take(2);
        fields.skip(version == 1 ? roundUp(nameSize) : nameSize);
        // Version 1 pads to an even number of values: 3 of them take 16 bytes, not 12.
        fields.skip(4 * (numValues + (version == 1 ? numValues % 2 : 0)));
    }
}

void skipLink(StoredFields& fields, const FieldSizes& sizes)
{
    fields.skip(1);
    const uint64_t flags = fields.take(1), type = flags & 8 ? fields.take(1) : 0;
    fields.skip((flags & 4 ? 8 : 0) + (flags & 16 ? 1 : 0));
    // The lowest two flags tell how wide the name's length is: 1, 2, 4 or 8 bytes.
    fields.skip(fields.take(size_t{1} << (flags & 3)));
    // A hard link, type 0, is just an address. The others begin with the 2-byte length of their
    // content.
    fields.skip(type == 0 ? sizes.address : fields.take(2));
}

/// What lists the chunks of later formats. The layout tells how its header begins.
std::vector<std::pair<uint64_t, ListStart>> findChunkList(StoredFields layout, const FieldSizes& sizes)
{
    enum ListKind { FixedArray = 3, GrowingArray, Tree };
    layout.skip(1);
    const uint64_t numExtents = layout.take(1), extentSize = layout.take(1);
    uint64_t chunkSize = 1;
    for (uint64_t i = 0; i < numExtents; ++i)
        chunkSize *= layout.take(extentSize);
    // The width of a packed chunk's size, one byte more than the unpacked size needs, but at most
    // 8. A chunk of 4000 bytes has 12 bits, hence 1 + 2 = 3, and with addresses of 8 bytes
    // packedPlace is 8 + 3 + 4 = 15.
    const size_t sizeBytes = std::min<size_t>(1 + (std::bit_width(chunkSize) + 7) / 8, 8);
    const size_t place = sizes.address, packedPlace = place + sizeBytes + 4;
    const uint64_t kind = layout.take(1);
    ListStart start;
    if (kind == Tree) {
        const std::string nodeSize(layout.takeBytes(4));
        const size_t position = 8 * (numExtents - 1); // the last extent is that of a value
        // The record's size goes in with its low byte first. With two dimensions and addresses of
        // 8 bytes, a plain record takes 8 + 16 = 24 bytes.
        const auto begin = [&](TreeKind kind, size_t record) {
            return char(kind) + nodeSize + char(record) + char(record >> 8);
        };
        start = {begin(TreeKind::Chunks, place + position),
                 begin(TreeKind::PackedChunks, packedPlace + position)};
        // Two more settings of the tree, which aren't compared, stand before its address.
        layout.skip(2);
    } else if (kind == FixedArray || kind == GrowingArray) {
        std::string settings(layout.takeBytes(kind == FixedArray ? 1 : 5));
        if (kind == GrowingArray)
            std::swap(settings[2], settings[3]); // as the header has them
        // The braces make strings of two bytes, 0 or 1 for plain or packed and then the element's
        // size. Parentheses would take the first number for a length.
        start = {std::string{0, char(place)} + settings, std::string{1, char(packedPlace)} + settings};
    } else {
        // The other kinds of index have no header to compare.
        return {};
    }
    return {{layout.take(sizes.address), start}};
}

// Used for the flags and for whether a message is read as a reference, so a kind added here
// changes both.
bool canBeShared(MessageKind kind)
{
    switch (kind) {
    case MessageKind::Shape:
    case MessageKind::Type:
    case MessageKind::OldFillValue:
    case MessageKind::FillValue:
    case MessageKind::Filters:
    case MessageKind::Attribute:
        return true;
    default:
        return false;
    }
}

/// HDF5 refuses the same flags, but only when it has half read the header, which it then writes to.
bool arePossibleFlags(MessageKind kind, unsigned flags)
{
    constexpr unsigned kIsNeverShared = 4, kRefuseToWriteIfUnknown = 8, kMarkIfUnknown = 16, kWasUnknown = 32,
                       kMayBeShared = 64, kRefuseIfUnknown = 128;
    const auto has = [flags](unsigned flag) { return (flags & flag) != 0; };
    // Goes by the number alone, so 9 is known too, though it has no name here.
    const bool isKnown = kind <= MessageKind::CacheImage;
    return !(has(kIsShared) && has(kIsNeverShared)) &&
           !(has(kWasUnknown) && (has(kRefuseToWriteIfUnknown) || !has(kMarkIfUnknown))) &&
           !(isKnown ? has(kMayBeShared) && !canBeShared(kind) : has(kRefuseIfUnknown));
}

} // namespace

std::vector<std::pair<uint64_t, ListStart>> findLists(MessageKind kind, std::string_view message,
                                                      const FieldSizes& sizes)
{
    StoredFields fields(message);
    const uint64_t version = fields.take(1), flags = fields.take(1);
    // For links or attributes: skips the highest creation order, if stored, and the heap's
    // address. It gives two entries in any case; without an index by order the second one has
    // noAddress().
    const auto findTwo = [&](size_t orderSize, TreeKind byName, TreeKind byOrder) {
        fields.skip((flags & 1 ? orderSize : 0) + sizes.address);
        const uint64_t names = fields.take(sizes.address);
        const uint64_t order = flags & 2 ? fields.take(sizes.address) : sizes.noAddress();
        return std::vector<std::pair<uint64_t, ListStart>>{{names, {{char(byName)}}},
                                                           {order, {{char(byOrder)}}}};
    };
    if (kind == MessageKind::Links)
        return findTwo(8, TreeKind::LinksByName, TreeKind::LinksByOrder);
    if (kind == MessageKind::Attributes)
        return findTwo(2, TreeKind::AttributesByName, TreeKind::AttributesByOrder);
    constexpr uint64_t kChunked = 2;
    // In a layout the second byte is its class, not flags.
    if (kind == MessageKind::Layout && version == 4 && flags == kChunked)
        return findChunkList(fields, sizes);
    return {};
}

uint64_t findShared(std::string_view message, const FieldSizes& sizes)
{
    // 0 stands for a reference that ends too early.
    return readReference(StoredFields(message), sizes).value_or(0);
}

bool isSoundMessage(MessageKind kind, unsigned flags, std::string_view message, const FieldSizes& sizes,
                    uint64_t fileSize)
{
    if (!arePossibleFlags(kind, flags))
        return false;
    StoredFields fields(message);
    // HDF5 forgets to remove the flag when a message of another kind gets the place of a shared one.
    if ((flags & kIsShared) != 0 && canBeShared(kind))
        return readReference(fields, sizes).has_value();
    bool isSound = true;
    // Kinds without a case skip nothing and pass. Bytes left over behind the fields don't matter
    // either, as isWhole() just tells whether there were too few.
    switch (kind) {
    case MessageKind::None:
        break;
    case MessageKind::Shape:
        return readShape(fields, sizes).has_value();
    case MessageKind::Type: {
        TypeReader reader(fields, sizes);
        // read() has to run first, since it is what finds out whether the type is known.
        return reader.read() != 0 || !reader.isKnown();
    }
    case MessageKind::Attribute:
        return isSoundAttribute(fields, sizes);
    case MessageKind::OldFillValue:
        fields.skip(fields.take(4));
        break;
    case MessageKind::FillValue: {
        const uint64_t version = fields.take(1), flags = fields.take(1);
        if (version < 3)
            fields.skip(1);
        if (version < 3 ? fields.take(1) != 0 : (flags & 32) != 0) // HDF5 1.6 stores a size of -1 without one
            fields.skip(fields.take(4));
        break;
    }
    case MessageKind::Link:
        skipLink(fields, sizes);
        break;
    case MessageKind::Layout:
        skipLayout(fields, sizes, fileSize, isSound);
        break;
    case MessageKind::Filters:
        skipFilters(fields);
        break;
    case MessageKind::ExternalFiles:
        fields.skip(6);
        fields.skip(fields.take(2) * 3 * sizes.number + sizes.address);
        break;
    case MessageKind::Links: {
        fields.skip(1);
        const uint64_t flags = fields.take(1);
        fields.skip((flags & 1 ? 8 : 0) + (flags & 2 ? 3 : 2) * sizes.address);
        break;
    }
    case MessageKind::Attributes: {
        fields.skip(1);
        const uint64_t flags = fields.take(1);
        fields.skip((flags & 1 ? 2 : 0) + (flags & 2 ? 3 : 2) * sizes.address);
        break;
    }
    case MessageKind::GroupInfo: {
        fields.skip(1);
        const uint64_t flags = fields.take(1);
        fields.skip((flags & 1 ? 4 : 0) + (flags & 2 ? 4 : 0));
        break;
    }
    case MessageKind::Comment:
        skipText(fields, false);
        break;
    case MessageKind::OldTime:
        fields.skip(16);
        break;
    case MessageKind::SharedMessages:
        fields.skip(2 + sizes.address);
        break;
    case MessageKind::Continuation:
        fields.skip(sizes.address + sizes.number);
        break;
    case MessageKind::OldLinks:
        fields.skip(2 * sizes.address);
        break;
    case MessageKind::Time:
        fields.skip(8);
        break;
    case MessageKind::TreeSizes:
        fields.skip(7);
        break;
    case MessageKind::Driver:
        fields.skip(9);
        fields.skip(fields.take(2));
        break;
    case MessageKind::NumReferences:
        fields.skip(5);
        break;
    case MessageKind::FreeSpace:
    case MessageKind::CacheImage:
        fields.skip(2 + sizes.number);
        break;
    }
    return isSound && fields.isWhole();
}

} // namespace zel::container
