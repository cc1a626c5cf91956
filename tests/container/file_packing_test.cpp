#include "container/file_packing.h"

#include <sys/file.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <functional>
#include <map>
#include <random>
#include <sstream>

#include <gtest/gtest.h>

#include "container/hdf5_objects.h"
#include "container/zel_file.h"
#include "support/zel_file_builder.h"

namespace {

/// What another process does just before this one locks a file.
std::function<void()> beforeLock;

} // namespace

// The driver calls this one in place of the system's.
extern "C" int flock(int file, int operation) noexcept
{
    if (const auto happen = std::exchange(beforeLock, nullptr))
        happen();
    return static_cast<int>(syscall(SYS_flock, file, operation));
}

namespace zel::container {
namespace {

/// Everything that HDF5 tells about an object and those below it, each under its first path.
class Description
{
public:
    explicit Description(const std::filesystem::path& path)
    {
        const Hdf5Handle file(H5Fopen(path.c_str(), H5F_ACC_RDONLY, H5P_DEFAULT));
        describe(file, "/");
    }
    std::string text() const { return text_.str(); }

private:
    void describeValues(const Hdf5Handle& type, const Hdf5Handle& space, const auto& read)
    {
        const size_t count = H5Sget_simple_extent_npoints(space);
        std::vector<char> values(count * H5Tget_size(type));
        read(values.data());
        if (H5Tis_variable_str(type) > 0)
            for (size_t i = 0; i < count; ++i)
                text_ << " " << reinterpret_cast<char**>(values.data())[i];
        else
            text_ << " " << std::hash<std::string_view>()({values.data(), values.size()});
        H5Dvlen_reclaim(type, space, H5P_DEFAULT, values.data());
    }

    void describe(hid_t parent, const std::string& name)
    {
        const ObjectInfo info = objectInfo(parent, name);
        const auto [first, isNew] = known_.try_emplace(info.id, known_.size());
        text_ << name << " is " << first->second << " of type " << info.type << "\n";
        if (!isNew)
            return;
        const Hdf5Handle object(H5Oopen(parent, name.c_str(), H5P_DEFAULT));
        for (int i = 0; i < H5Aget_num_attrs(object); ++i) {
            const Hdf5Handle attribute(
                H5Aopen_by_idx(object, ".", H5_INDEX_NAME, H5_ITER_INC, i, H5P_DEFAULT, H5P_DEFAULT));
            char label[100];
            H5Aget_name(attribute, sizeof label, label);
            text_ << "@" << label;
            const Hdf5Handle type(H5Aget_type(attribute));
            describeValues(type, Hdf5Handle(H5Aget_space(attribute)),
                           [&](void* to) { H5Aread(attribute, type, to); });
            text_ << "\n";
        }
        if (info.type == H5O_TYPE_DATASET) {
            const Hdf5Handle type(H5Dget_type(object));
            describeValues(type, Hdf5Handle(H5Dget_space(object)),
                           [&](void* to) { H5Dread(object, type, H5S_ALL, H5S_ALL, H5P_DEFAULT, to); });
            return;
        }
        std::vector<Link> links = listLinks(object);
        std::ranges::stable_sort(links, {}, &Link::creationOrder);
        for (const Link& link : links) {
            text_ << "link of type " << link.type << " ";
            if (link.type == H5L_TYPE_HARD)
                describe(object, link.name);
            else
                text_ << link.name << "\n";
        }
        text_ << "end of " << name << "\n";
    }

    std::ostringstream text_;
    std::map<ObjectInfo::Id, size_t> known_;
};

std::vector<float> makeNoise()
{
    std::mt19937 random;
    std::vector<float> values(100'000);
    for (float& value : values)
        value = static_cast<float>(random());
    return values;
}

TEST(FilePacking, FilesGetShorterAndKeepTheirContent)
{
    test::TemporaryFolder folder;
    const auto path = folder / "file.zel";
    {
        test::ZelFileBuilder builder;
        const auto noise = makeNoise();
        const auto material = builder.group("@Materials", "Collection<Material>").group("Later", "Material");
        builder.group("@Materials").group("Earlier", "Material").hardLink("shared", material);
        material.set("Removed", noise).set("Data", noise, {100, 1000}).set("Half", Imath::half(1));
        material.list("Texts", {"one", "another"}).set("Text", "\xc3\xa4").attribute("number", 7);
        material.softLink("soft", "/somewhere").externalLink("external", "other.zel", "/");
        material.group("Empty", "Regular").attribute("text", "value");
        builder.save(path);
    }
    std::filesystem::permissions(path,
                                 std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
    const bool takesNotes = setxattr(path.c_str(), "user.note", "mine", 4, 0) == 0; // not every disk does
    const auto alias = folder / "alias.zel";
    std::filesystem::create_symlink(path, alias);
    {
        const Hdf5Handle file(H5Fopen(path.c_str(), H5F_ACC_RDWR, H5P_DEFAULT));
        H5Ldelete(file, "org.zelmd.Materials/Later/Removed", H5P_DEFAULT);
        // HDF5 keeps more than eight in another way.
        const Hdf5Handle data(H5Dopen2(file, "org.zelmd.Materials/Later/Data", H5P_DEFAULT));
        const Hdf5Handle text(H5Tcopy(H5T_C_S1)), scalar(H5Screate(H5S_SCALAR));
        H5Tset_size(text, H5T_VARIABLE);
        for (const char* name : {"1", "2", "3", "4", "5", "6", "7", "8", "9"})
            H5Awrite(Hdf5Handle(H5Acreate2(data, name, text, scalar, H5P_DEFAULT, H5P_DEFAULT)), text, &name);
    }

    const auto size = std::filesystem::file_size(path);
    const std::string content = Description(path).text();
    packFile(alias);
    EXPECT_EQ(Description(path).text(), content);
    EXPECT_LT(std::filesystem::file_size(path), size * 0.6);
    EXPECT_EQ(std::filesystem::status(path).permissions(),
              std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
    EXPECT_EQ(getxattr(path.c_str(), "user.note", nullptr, 0), takesNotes ? 4 : -1);
    EXPECT_TRUE(std::filesystem::is_symlink(alias));
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(path.parent_path()), {}), 2);
}

TEST(FilePacking, FilesThatLeadInACircleStay)
{
    const test::TemporaryFolder folder;
    const std::string path = folder / "circle.h5";
    H5O_info_t header;
    {
        // In HDF5's oldest format, whose headers have no checksums.
        const Hdf5Handle file(H5Fcreate(path.c_str(), H5F_ACC_EXCL, H5P_DEFAULT, H5P_DEFAULT));
        const Hdf5Handle group(H5Gcreate2(file, "group", H5P_DEFAULT, H5P_DEFAULT, H5P_DEFAULT));
        H5Lcreate_hard(file, "group", group, "again", H5P_DEFAULT, H5P_DEFAULT);
        H5Oget_info2(group, &header, H5O_INFO_BASIC);
    }
    constexpr int kNumNames = 4;
    std::fstream(path, std::ios::in | std::ios::out | std::ios::binary)
        .seekp(header.addr + kNumNames)
        .put('\1');
    const auto inode = [&] {
        struct stat status;
        return stat(path.c_str(), &status) == 0 ? status.st_ino : 0;
    };
    const ino_t before = inode();
    packFile(path);
    EXPECT_EQ(inode(), before) << "a packed one is new";
}

TEST(FilePacking, WritersFindTheNewFile)
{
    test::TemporaryFolder folder;
    const auto path = test::ZelFileBuilder().save(folder / "file.zel");
    beforeLock = [&] { packFile(path); };
    ZelFile(path, false, false).root()->writeStringDataset("Text", {"written"});
    EXPECT_TRUE(ZelFile(path, true, false).root()->hasDataset("Text"));
}

} // namespace
} // namespace zel::container
