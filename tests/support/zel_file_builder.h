#pragma once

#include <array>
#include <bit>
#include <concepts>
#include <filesystem>
#include <initializer_list>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include <Imath/half.h>
#include <hdf5.h>

#include "support/temporary_folder.h"

namespace zel::test {

template <class T>
concept Number = std::is_arithmetic_v<T> || std::same_as<T, Imath::half>;

using Extents = std::vector<hsize_t>;

/// "Collection<Material>" with the vendor prefix in front of each word.
std::string expandTypeKey(std::string_view words);

/// A group of a file that a test builds. It speaks plain HDF5, so that readers aren't tested against the
/// library's own writers, and stores every value as real files do. A value that is set again replaces the one
/// before, so that tests can vary a ready-made material. Whatever HDF5 refuses throws.
///
/// In names and paths, '@' stands for the vendor prefix. Type keys are written without it (expandTypeKey).
class GroupBuilder
{
public:
    /// Owns the identifier of an open group or file.
    explicit GroupBuilder(hid_t id) : id_(id) {}
    GroupBuilder(const GroupBuilder& other) : id_(other.id_) { H5Iinc_ref(id_); }
    GroupBuilder& operator=(const GroupBuilder&) = delete;
    ~GroupBuilder() { H5Idec_ref(id_); }

    /// The group at `path`, made with the groups on the way when it isn't there yet.
    GroupBuilder group(std::string_view path, std::string_view typeKey = "") const;

    /// A number: a bool is tagged "boolean", a half "half".
    template <Number T>
    const GroupBuilder& set(std::string_view name, T value) const
    {
        return store(name, kind<T>(), &value, nullptr);
    }
    /// An array of numbers, of one dimension unless `extents` are given.
    template <Number T>
    const GroupBuilder& set(std::string_view name, const std::vector<T>& values, Extents extents = {}) const
    {
        return storeArray(name, kind<T>(), values.data(), values.size(), std::move(extents));
    }
    template <Number T>
    const GroupBuilder& set(std::string_view name, std::initializer_list<T> values,
                            Extents extents = {}) const
    {
        return storeArray(name, kind<T>(), std::data(values), values.size(), std::move(extents));
    }
    /// A text: UTF-8 when a byte of it isn't ASCII.
    const GroupBuilder& set(std::string_view name, std::string_view text) const;
    const GroupBuilder& list(std::string_view name, const std::vector<std::string>& texts) const;
    /// A column of 32-bit numbers; all columns of a table have the same length.
    struct Column
    {
        std::string name;
        std::variant<std::vector<int32_t>, std::vector<float>> values;
    };
    const GroupBuilder& table(std::string_view name, const std::vector<Column>& columns) const;
    /// A text tagged "link": a node's path, which may hold macros.
    const GroupBuilder& link(std::string_view name, std::string_view path) const;
    /// A text tagged "timestamp", such as "1970-01-02T00:00:00Z".
    const GroupBuilder& timestamp(std::string_view name, std::string_view text) const;

    /// Attributes of the group itself.
    const GroupBuilder& attribute(std::string_view name, int32_t value) const;
    const GroupBuilder& attribute(std::string_view name, std::string_view text) const;
    /// The "zel.datatype" of a dataset.
    const GroupBuilder& tag(std::string_view name, std::string_view dataType) const;

    const GroupBuilder& hardLink(std::string_view name, const GroupBuilder& target) const;
    const GroupBuilder& softLink(std::string_view name, std::string_view path) const;
    const GroupBuilder& externalLink(std::string_view name, std::string_view file,
                                     std::string_view path) const;

    /// For what only one test needs.
    hid_t id() const { return id_; }

private:
    struct Kind
    {
        hid_t type;
        const char* tag;
    };
    template <class T>
    static Kind kind()
    {
        if constexpr (std::same_as<T, bool>)
            return {H5T_NATIVE_UINT8, "boolean"};
        else if constexpr (std::same_as<T, Imath::half>)
            return {H5T_NATIVE_UINT16, "half"};
        else if constexpr (std::floating_point<T>)
            return {sizeof(T) == 4 ? H5T_NATIVE_FLOAT : H5T_NATIVE_DOUBLE, nullptr};
        else if constexpr (std::is_signed_v<T>)
            return {std::array{H5T_NATIVE_INT8, H5T_NATIVE_INT16, H5T_NATIVE_INT32,
                               H5T_NATIVE_INT64}[std::bit_width(sizeof(T)) - 1],
                    nullptr};
        else
            return {std::array{H5T_NATIVE_UINT8, H5T_NATIVE_UINT16, H5T_NATIVE_UINT32,
                               H5T_NATIVE_UINT64}[std::bit_width(sizeof(T)) - 1],
                    nullptr};
    }
    const GroupBuilder& store(std::string_view name, Kind kind, const void* values,
                              const Extents* extents) const;
    const GroupBuilder& storeArray(std::string_view name, Kind kind, const void* values, size_t count,
                                   Extents extents) const;

    hid_t id_;
};

/// A small Zel file:
///
///     ZelFileBuilder file;
///     file.group("@Materials", "Collection<Material>")
///         .group("Fabric", "Material")
///         .set("WidthMM", 50.0f)
///         .set("Version", {1, 4, 0})
///         .set("Comment", "Woven");
///     openFile(file.save(folder / "fabric.zel"));
class ZelFileBuilder : private TemporaryFolder, public GroupBuilder
{
public:
    /// A format version with a negative major isn't written.
    explicit ZelFileBuilder(std::array<int32_t, 3> version = {1, 0, 0});

    /// Writes what was built so far to `path`, which is also the result. Building may go on.
    std::filesystem::path save(const std::filesystem::path& path) const;
    /// The same as bytes in memory.
    std::string image() const;
};

} // namespace zel::test
