#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "container/stored_fields.h"

namespace zel::container {

/// Messages are what the header of an object consists of: its type, its shape, its attributes ...
enum class MessageKind : uint16_t {
    None = 0,
    Shape = 1,
    Links = 2,
    Type = 3,
    OldFillValue = 4,
    FillValue = 5,
    Link = 6,
    ExternalFiles = 7,
    Layout = 8,
    GroupInfo = 10,
    Filters = 11,
    Attribute = 12,
    Comment = 13,
    OldTime = 14,
    SharedMessages = 15,
    Continuation = 16,
    OldLinks = 17,
    Time = 18,
    TreeSizes = 19,
    Driver = 20,
    Attributes = 21,
    NumReferences = 22,
    FreeSpace = 23,
    CacheImage = 24,
};

/// A flag of a message that only says where another object has it.
inline constexpr unsigned kIsShared = 2;

/// Whether HDF5 1.10 can read the message without harm. What it refuses by itself, such as versions that came
/// later, counts as sound: the object's other messages stay readable.
bool isSoundMessage(MessageKind kind, unsigned flags, std::string_view message, const FieldSizes& sizes,
                    uint64_t fileSize);
/// What a tree lists.
enum class TreeKind : uint8_t {
    LargeValues = 1, ///< that have no room in their heap, whose references give them numbers
    PackedLargeValues,
    PlacedLargeValues, ///< the same where references give their places
    PackedPlacedLargeValues,
    LinksByName,
    LinksByOrder,
    SharedMessages,
    AttributesByName,
    AttributesByOrder,
    Chunks,
    PackedChunks, ///< packed means that they went through filters
};
/// How the header of a tree or an array must begin, behind its name and version. HDF5 doesn't look whether it
/// got the list that it asked for, and crashes over another one.
struct ListStart
{
    std::string bytes;
    std::string packed = {}; ///< the same for packed chunks

    bool operator==(const ListStart&) const = default;
};
/// The lists that a message leads to, by their address.
std::vector<std::pair<uint64_t, ListStart>> findLists(MessageKind kind, std::string_view message,
                                                      const FieldSizes& sizes);
/// The address of the object that has a shared message.
uint64_t findShared(std::string_view message, const FieldSizes& sizes);

} // namespace zel::container
