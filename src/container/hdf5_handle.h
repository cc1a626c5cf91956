#pragma once

#include <array>
#include <functional>
#include <optional>
#include <string>
#include <utility>

#include <hdf5.h>

namespace zel::container {

/// Owns one HDF5 identifier of any type and closes it. It converts to the plain identifier that HDF5's calls
/// take, and is false when the call that should have opened it failed.
class Hdf5Handle
{
public:
    Hdf5Handle() = default;
    explicit Hdf5Handle(hid_t id) : id_(id) {}
    Hdf5Handle(Hdf5Handle&& other) noexcept : id_(std::exchange(other.id_, H5I_INVALID_HID)) {}
    Hdf5Handle& operator=(Hdf5Handle&& other) noexcept
    {
        std::swap(id_, other.id_);
        other.close();
        return *this;
    }
    ~Hdf5Handle() { close(); }

    void close() noexcept;
    operator hid_t() const { return id_; }
    explicit operator bool() const { return id_ > 0; }

private:
    hid_t id_ = H5I_INVALID_HID;
};

/// Keeps HDF5 from printing its errors while it lives, then gives the host its own handler back.
class QuietHdf5
{
public:
    QuietHdf5();
    ~QuietHdf5();
    QuietHdf5(const QuietHdf5&) = delete;
    QuietHdf5& operator=(const QuietHdf5&) = delete;

private:
    unsigned isVersion2_ = 1;
    H5E_auto2_t handler2_ = nullptr;
    H5E_auto1_t handler1_ = nullptr;
    void* data_ = nullptr;
};

/// Throws std::runtime_error "HDF5 call failed" for a negative status.
void requireHdf5(herr_t status);

/// What an object is, and which: two links lead to one object when `id` is equal.
struct ObjectInfo
{
    struct Id
    {
        unsigned long file = 0;
        std::array<unsigned char, 16> place{};
        auto operator<=>(const Id&) const = default;
    };
    H5O_type_t type = H5O_TYPE_UNKNOWN;
    Id id;
    unsigned numLinks = 0; ///< hard links that lead to the object
};
/// Throws like requireHdf5 when `name` leads nowhere or its object can't be read. "." is `location` itself.
/// `linkAccess` is FileSettings::linkAccess wherever `name` may be a link of an opened file.
ObjectInfo objectInfo(hid_t location, const std::string& name, hid_t linkAccess = H5P_DEFAULT);
/// The same, but nothing for an empty name, for a missing link, and for a link that leads nowhere or, which
/// is logged, out of the file. Only an object that is there and can't be read throws.
std::optional<ObjectInfo> findObject(hid_t group, const std::string& name, hid_t linkAccess);
/// Opens what was found. `location` is any object of the same file.
Hdf5Handle openObject(hid_t location, const ObjectInfo& object);

/// Whether `place` could give the name to an object. What has the name so far, if it `isTaken`, goes only
/// when that has worked.
bool replaceLink(hid_t group, const std::string& name, bool isTaken, const std::function<bool()>& place);
/// Gives a new object its name in the same way.
bool linkObject(hid_t group, const std::string& name, hid_t object, bool isTaken);

} // namespace zel::container
