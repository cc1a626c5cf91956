/*
 * Writes HDF5 files for tests through chained calls on groups. ZelFileBuilder creates a file in
 * its own temporary folder and is itself the builder of the root group; group descends from there,
 * and the setters pass their values to writeDataset, which replaces what has the same name.
 * Failures that HDF5 reports to checked become exceptions. save flushes the open file and copies
 * it, so a test can go on building and save again.
 */
#include "support/zel_file_builder.h"

#include <algorithm>
#include <cstring>
#include <fstream>
#include <numeric>
#include <sstream>
#include <stdexcept>

namespace zel::test {
namespace {

// HDF5 reports failure by a negative number, be it an identifier, a status, a count or a yes-or-no
// answer. The template hands the value on in its own type, so calls can be wrapped where they
// stand.
template <class Status>
Status checked(Status status)
{
    if (status < 0)
        throw std::runtime_error("HDF5 refused a part of the test's file");
    return status;
}

/// Closes what this file opens.
class Scoped
{
public:
    // Takes over the identifier and throws if the call that made it failed, so such calls need no
    // checked of their own.
    explicit Scoped(hid_t id) : id_(checked(id)) {}
    Scoped(const Scoped&) = delete;
    Scoped& operator=(const Scoped&) = delete;
    // Dropping the last reference closes an identifier of any kind, so one class serves types,
    // spaces, attributes, datasets and files.
    ~Scoped() { H5Idec_ref(id_); }
    operator hid_t() const { return id_; }

private:
    hid_t id_;
};

constexpr std::string_view kPrefix = "org.zelmd.";

// "@Operands/0" becomes "org.zelmd.Operands/0". A name without '@' stays as it is, so expanding
// twice does no harm.
std::string expandName(std::string_view name)
{
    std::string result;
    for (const char c : name)
        c == '@' ? result += kPrefix : result += c;
    return result;
}

H5T_cset_t charset(std::string_view text)
{
    // Bytes from 0x80 on occur only outside ASCII. They are compared as unsigned because a plain
    // char may be negative.
    return std::any_of(text.begin(), text.end(), [](unsigned char c) { return c >= 0x80; }) ? H5T_CSET_UTF8
                                                                                            : H5T_CSET_ASCII;
}

// The size counts bytes, terminator included, or is H5T_VARIABLE. The caller has to close the
// type.
hid_t stringType(size_t size, H5T_cset_t charset)
{
    const hid_t type = checked(H5Tcopy(H5T_C_S1));
    checked(H5Tset_size(type, size));
    checked(H5Tset_cset(type, charset));
    return type;
}

hid_t scalarSpace()
{
    return H5Screate(H5S_SCALAR);
}

// Unlike the names of datasets and groups, the attribute's name is taken as it stands, without
// expanding '@'.
void writeAttribute(hid_t object, std::string_view name, hid_t type, const void* value)
{
    const std::string attributeName(name);
    // An attribute keeps its type for life, so one of the same name is deleted and made anew.
    if (checked(H5Aexists(object, attributeName.c_str())))
        checked(H5Adelete(object, attributeName.c_str()));
    const Scoped space(scalarSpace());
    const Scoped attribute(H5Acreate2(object, attributeName.c_str(), type, space, H5P_DEFAULT, H5P_DEFAULT));
    checked(H5Awrite(attribute, type, value));
}

void writeTextAttribute(hid_t object, std::string_view name, std::string_view text)
{
    const std::string terminated(text);
    // HDF5 takes a string of variable length as a pointer to its characters, so the value handed
    // over is the address of that pointer.
    const char* pointer = terminated.c_str();
    writeAttribute(object, name, Scoped(stringType(H5T_VARIABLE, charset(text))), &pointer);
}

// The type describes both the file's and the memory's layout, so the values are written without
// conversion. Replacing a dataset also loses its attributes, and a tag has to be set again
// afterwards.
void writeDataset(hid_t group, std::string_view name, hid_t type, hid_t space, hid_t creation,
                  const void* values)
{
    const std::string fullName = expandName(name);
    if (checked(H5Lexists(group, fullName.c_str(), H5P_DEFAULT)))
        checked(H5Ldelete(group, fullName.c_str(), H5P_DEFAULT));
    const Scoped dataset(
        H5Dcreate2(group, fullName.c_str(), type, space, H5P_DEFAULT, creation, H5P_DEFAULT));
    checked(H5Dwrite(dataset, type, H5S_ALL, H5S_ALL, H5P_DEFAULT, values));
}

hid_t accessLikeRealFiles()
{
    const hid_t access = checked(H5Pcreate(H5P_FILE_ACCESS));
    checked(H5Pset_libver_bounds(access, H5F_LIBVER_V18, H5F_LIBVER_V18));
    return access;
}

hid_t createFile(const std::filesystem::path& path)
{
    // Fails if the file exists already. The file's own identifier is closed on return; the caller
    // owns the root group's.
    const Scoped file(H5Fcreate(path.c_str(), H5F_ACC_EXCL, H5P_DEFAULT, Scoped(accessLikeRealFiles())));
    return checked(H5Gopen2(file, "/", H5P_DEFAULT)); // keeps the file open
}

constexpr char kBuiltFile[] = "built.zel";

} // namespace

// Puts the prefix before each name, which starts at the beginning or after '<' or ',':
// "Collection<Material>" becomes "org.zelmd.Collection<org.zelmd.Material>". There must be no
// space after a comma, or the prefix would come before the space.
std::string expandTypeKey(std::string_view words)
{
    std::string result;
    char before = '<';
    for (const char c : words) {
        if (before == '<' || before == ',')
            result += kPrefix;
        result += before = c;
    }
    return result;
}

// Goes down the path one step at a time, opening or creating each group, and calls itself for the
// rest. Only the last group gets the type; those on the way are created without one.
GroupBuilder GroupBuilder::group(std::string_view path, std::string_view typeKey) const
{
    const std::string names = expandName(path);
    const std::string name = names.substr(0, names.find('/'));
    const Scoped creation(H5Pcreate(H5P_GROUP_CREATE));
    // Lets readers list the members in the order in which a test added them.
    checked(H5Pset_link_creation_order(creation, H5P_CRT_ORDER_TRACKED | H5P_CRT_ORDER_INDEXED));
    const GroupBuilder child(
        checked(H5Lexists(id_, name.c_str(), H5P_DEFAULT) > 0
                    ? H5Gopen2(id_, name.c_str(), H5P_DEFAULT)
                    : H5Gcreate2(id_, name.c_str(), H5P_DEFAULT, creation, H5P_DEFAULT)));
    if (name.size() < names.size())
        return child.group(names.substr(name.size() + 1), typeKey);
    // A type that is already there stays, so a group can be asked for again with or without its
    // type.
    if (!typeKey.empty() && H5Aexists(child.id(), "zel.type") <= 0)
        child.attribute("zel.type", expandTypeKey(typeKey));
    return child;
}

// Small values lie in the dataset's header; from 30 KiB on they are one compressed chunk.
const GroupBuilder& GroupBuilder::store(std::string_view name, Kind kind, const void* values,
                                        const Extents* extents) const
{
    // Without extents the value is a scalar. That is far below the limit, so the branch for
    // chunks, which reads the extents, isn't reached.
    const Scoped space(extents ? H5Screate_simple(static_cast<int>(extents->size()), extents->data(), nullptr)
                               : scalarSpace());
    const Scoped creation(H5Pcreate(H5P_DATASET_CREATE));
    // 50 by 50 texels of three floats take 30,000 bytes and stay compact; 100 by 100 take 120,000
    // and are compressed.
    const hssize_t bytes = checked(H5Sget_simple_extent_npoints(space)) * H5Tget_size(kind.type);
    if (bytes < 30 * 1024) {
        checked(H5Pset_layout(creation, H5D_COMPACT));
    } else {
        checked(H5Pset_chunk(creation, static_cast<int>(extents->size()), extents->data()));
        // Filters run in the order in which they are added: shuffling first groups bytes of equal
        // rank, which deflate then packs better.
        checked(H5Pset_shuffle(creation));
        checked(H5Pset_deflate(creation, 1));
    }
    writeDataset(id_, name, kind.type, space, creation, values);
    // The tag is an attribute of the dataset, which must have been written by now.
    return kind.tag ? tag(name, kind.tag) : *this;
}

const GroupBuilder& GroupBuilder::storeArray(std::string_view name, Kind kind, const void* values,
                                             size_t count, Extents extents) const
{
    // Without extents the values form a single row.
    if (extents.empty())
        extents = {count};
    // The product starts as hsize_t, so it isn't computed in a narrower type.
    if (std::accumulate(extents.begin(), extents.end(), hsize_t{1}, std::multiplies()) != count)
        throw std::invalid_argument(std::string(name) + ": the extents don't fit the number of values");
    return store(name, kind, values, &extents);
}

const GroupBuilder& GroupBuilder::set(std::string_view name, std::string_view text) const
{
    const Scoped creation(H5Pcreate(H5P_DATASET_CREATE));
    // A compact dataset has to fit into an object header, which HDF5 limits to 64 KiB; longer text
    // lies outside it.
    checked(H5Pset_layout(creation, text.size() < 60'000 ? H5D_COMPACT : H5D_CONTIGUOUS));
    const std::string terminated(text);
    // The text is a scalar of fixed length, with one byte more for the terminator.
    writeDataset(id_, name, Scoped(stringType(text.size() + 1, charset(text))), Scoped(scalarSpace()),
                 creation, terminated.c_str());
    return *this;
}

const GroupBuilder& GroupBuilder::list(std::string_view name, const std::vector<std::string>& texts) const
{
    // The pointers borrow from texts, which outlives the write.
    std::vector<const char*> pointers;
    auto encoding = H5T_CSET_ASCII;
    for (const std::string& text : texts) {
        pointers.push_back(text.c_str());
        // All strings of a dataset share one character set. UTF-8 has the larger number, so a
        // single text beyond ASCII makes the whole list UTF-8.
        encoding = std::max(encoding, charset(text));
    }
    const hsize_t count = texts.size();
    writeDataset(id_, name, Scoped(stringType(H5T_VARIABLE, encoding)),
                 Scoped(H5Screate_simple(1, &count, nullptr)), H5P_DEFAULT, pointers.data());
    return *this;
}

// Stores rows of packed four-byte numbers, a column being either all integers or all floats. With
// two columns a row takes 8 bytes, and the second column's value in row 2 lies at 2 * 8 + 1 * 4 =
// 20. There must be at least one column, as the row's size is a divisor below.
const GroupBuilder& GroupBuilder::table(std::string_view name, const std::vector<Column>& columns) const
{
    constexpr size_t kNumberSize = 4;
    const size_t rowSize = columns.size() * kNumberSize;
    const Scoped row(H5Tcreate(H5T_COMPOUND, rowSize));
    std::vector<std::byte> rows;
    for (size_t i = 0; i < columns.size(); ++i) {
        const bool isInteger = columns[i].values.index() == 0;
        checked(H5Tinsert(row, columns[i].name.c_str(), i * kNumberSize,
                          isInteger ? H5T_NATIVE_INT32 : H5T_NATIVE_FLOAT));
        std::visit(
            [&](const auto& values) {
                // Each column sets the number of rows again, so all must be equally long; the
                // resize then leaves the earlier columns as they are.
                rows.resize(values.size() * rowSize);
                for (size_t j = 0; j < values.size(); ++j)
                    std::memcpy(&rows[j * rowSize + i * kNumberSize], &values[j], kNumberSize);
            },
            columns[i].values);
    }
    const hsize_t count = rows.size() / rowSize;
    writeDataset(id_, name, row, Scoped(H5Screate_simple(1, &count, nullptr)), H5P_DEFAULT, rows.data());
    return *this;
}

// This is a text tagged as a link, not a link of HDF5's own, and nothing checks that the path
// leads anywhere.
const GroupBuilder& GroupBuilder::link(std::string_view name, std::string_view path) const
{
    return set(name, std::string_view(expandName(path))).tag(name, "link");
}

const GroupBuilder& GroupBuilder::timestamp(std::string_view name, std::string_view text) const
{
    return set(name, text).tag(name, "timestamp");
}

const GroupBuilder& GroupBuilder::attribute(std::string_view name, int32_t value) const
{
    writeAttribute(id_, name, H5T_NATIVE_INT32, &value);
    return *this;
}

const GroupBuilder& GroupBuilder::attribute(std::string_view name, std::string_view text) const
{
    writeTextAttribute(id_, name, text);
    return *this;
}

// The dataset must exist, or opening it throws.
const GroupBuilder& GroupBuilder::tag(std::string_view name, std::string_view dataType) const
{
    writeTextAttribute(Scoped(H5Dopen2(id_, expandName(name).c_str(), H5P_DEFAULT)), "zel.datatype",
                       dataType);
    return *this;
}

// Gives the target a second name; both lead to the same object, and neither is the original.
const GroupBuilder& GroupBuilder::hardLink(std::string_view name, const GroupBuilder& target) const
{
    checked(H5Olink(target.id_, id_, expandName(name).c_str(), H5P_DEFAULT, H5P_DEFAULT));
    return *this;
}

// Only the path is stored, so the target may be added later or never.
const GroupBuilder& GroupBuilder::softLink(std::string_view name, std::string_view path) const
{
    checked(
        H5Lcreate_soft(expandName(path).c_str(), id_, expandName(name).c_str(), H5P_DEFAULT, H5P_DEFAULT));
    return *this;
}

// The file's name is stored as given; '@' is expanded only in the path and the link's name.
const GroupBuilder& GroupBuilder::externalLink(std::string_view name, std::string_view file,
                                               std::string_view path) const
{
    checked(H5Lcreate_external(std::string(file).c_str(), expandName(path).c_str(), id_,
                               expandName(name).c_str(), H5P_DEFAULT, H5P_DEFAULT));
    return *this;
}

// The folder is a base that has to be constructed before GroupBuilder, because the file is created
// in it here.
ZelFileBuilder::ZelFileBuilder(std::array<int32_t, 3> version)
    : GroupBuilder(createFile(static_cast<TemporaryFolder&>(*this) / kBuiltFile))
{
    constexpr const char* kNames[] = {"zel.version.major", "zel.version.minor", "zel.version.revision"};
    // A negative major version leaves out all three attributes, for a file that states no version.
    for (size_t i = 0; version[0] >= 0 && i < version.size(); ++i)
        attribute(kNames[i], version[i]);
}

std::filesystem::path ZelFileBuilder::save(const std::filesystem::path& path) const
{
    // HDF5 may still hold changes in memory, which the copy would miss.
    checked(H5Fflush(id(), H5F_SCOPE_GLOBAL));
    copy_file(*this / kBuiltFile, path, std::filesystem::copy_options::overwrite_existing);
    // Closing the copy takes away the mark of a file that is being written.
    const Scoped closed(H5Fopen(path.c_str(), H5F_ACC_RDWR, Scoped(accessLikeRealFiles())));
    return path;
}

// Returns the bytes of the file as saved. The copy has a name of its own, so the file being built
// isn't overwritten.
std::string ZelFileBuilder::image() const
{
    std::ostringstream bytes;
    bytes << std::ifstream(save(*this / "image.zel"), std::ios::binary).rdbuf();
    return std::move(bytes).str();
}

} // namespace zel::test
