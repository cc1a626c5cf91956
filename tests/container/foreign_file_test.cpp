#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <fstream>
#include <functional>
#include <numeric>
#include <sstream>

#include "container/material_node.h"
#include "container/zel_file.h"
#include "support/captured_log.h"
#include "support/temporary_folder.h"
#include "support/zel_file_builder.h"

// Files that other programs wrote, and the same ones damaged where HDF5 1.10 would crash or never end.

namespace zel::container {
namespace {

using Settings = std::function<void(hid_t creation)>;
using Damage = std::function<void(std::string& bytes)>;

void keepSettings(hid_t) {}
void keepBytes(std::string&) {}

template <class T>
std::string bytesOf(T value)
{
    return {reinterpret_cast<const char*>(&value), sizeof value};
}

/// Writes a number into the first block of a kind, behind that many of its bytes.
template <class T>
Damage overwrite(std::string_view kind, size_t offset, T number)
{
    return [=](std::string& bytes) {
        const size_t block = bytes.find(kind);
        ASSERT_NE(block, std::string::npos) << kind;
        bytes.replace(block + offset, sizeof number, bytesOf(number));
    };
}

/// A root group with one material, in HDF5's default format.
class ForeignFile : public test::GroupBuilder
{
public:
    ForeignFile(const std::string& path, const Settings& set) : GroupBuilder(create(path, set))
    {
        attribute("zel.version.major", 1);
        const Hdf5Handle materials(H5Gcreate2(id(), "org.zelmd.Materials", 0, 0, 0));
        writeFixedType(materials, "org.zelmd.Collection<org.zelmd.Material>");
        writePackedList(group("@Materials/Fabric", "Material").list("Words", {"Woven", "Wool"}).id());
        // Both are met before what they lead to.
        softLink("Favourite", "/@Materials/Fabric");
        group("@Materials").softLink("Default", "Fabric");
    }

private:
    static hid_t create(const std::string& path, const Settings& set)
    {
        const Hdf5Handle creation(H5Pcreate(H5P_FILE_CREATE));
        set(creation);
        const Hdf5Handle file(H5Fcreate(path.c_str(), H5F_ACC_EXCL, creation, H5P_DEFAULT));
        return H5Gopen2(file, "/", H5P_DEFAULT);
    }
    static void writeFixedType(hid_t group, std::string_view key)
    {
        const Hdf5Handle type(H5Tcopy(H5T_C_S1)), space(H5Screate(H5S_SCALAR));
        H5Tset_size(type, key.size());
        H5Tset_strpad(type, H5T_STR_NULLPAD);
        H5Awrite(Hdf5Handle(H5Acreate2(group, "zel.type", type, space, 0, 0)), type, key.data());
    }
    static void writePackedList(hid_t group)
    {
        const char* words[] = {"Woven", "Wool"};
        const hsize_t count = std::size(words);
        const Hdf5Handle type(H5Tcopy(H5T_C_S1)), space(H5Screate_simple(1, &count, nullptr)),
            creation(H5Pcreate(H5P_DATASET_CREATE));
        H5Tset_size(type, H5T_VARIABLE);
        H5Pset_chunk(creation, 1, &count);
        H5Pset_deflate(creation, 1);
        H5Dwrite(Hdf5Handle(H5Dcreate2(group, "Packed words", type, space, 0, creation, 0)), type, H5S_ALL,
                 H5S_ALL, 0, words);
    }
};

std::string build(const Settings& set)
{
    const test::TemporaryFolder folder;
    const std::string path = folder / "foreign.zel";
    {
        const ForeignFile file(path, set);
    }
    std::stringstream bytes;
    bytes << std::ifstream(path, std::ios::binary).rdbuf();
    return bytes.str();
}

TEST(ForeignFile, IsReadWholeOrRefused)
{
    constexpr uint64_t kNowhere = ~uint64_t{0};
    const struct
    {
        const char* name;
        Settings set;
        Damage damage;
        bool isReadable;
    } cases[] = {
        {"default format", keepSettings, keepBytes, true},
        {"behind a block of another program", [](hid_t file) { H5Pset_userblock(file, 1024); }, keepBytes,
         true},
        {"addresses and sizes of 4 bytes", [](hid_t file) { H5Pset_sizes(file, 4, 4); }, keepBytes, true},
        {"addresses of 4 bytes behind a block",
         [](hid_t file) {
             H5Pset_sizes(file, 4, 8);
             H5Pset_userblock(file, 512);
         },
         keepBytes, true},
        {"links that lie nowhere", keepSettings, overwrite("TREE", 32, kNowhere), false},
        {"names that take more than the file", keepSettings, overwrite("HEAP", 8, kNowhere - 7), false},
        {"free names without end", keepSettings,
         [](std::string& bytes) {
             const size_t heap = bytes.find("HEAP");
             uint64_t free = 0, names = 0;
             std::memcpy(&free, &bytes[heap + 16], sizeof free);
             std::memcpy(&names, &bytes[heap + 24], sizeof names);
             bytes.replace(names + free, sizeof free, bytesOf(free));
         },
         false},
    };
    for (const auto& [name, set, damage, isReadable] : cases) {
        std::string image = build(set);
        damage(image);
        const ZelFile file(image.data(), image.size(), false);
        ASSERT_EQ(file.isUsable(), isReadable) << name;
        if (!isReadable)
            continue;
        const auto* materials = file.root()->find(kMaterials);
        ASSERT_TRUE(materials) << name;
        EXPECT_EQ(materials->listChildNames(), (std::vector<std::string>{"Default", "Fabric"})) << name;
        const auto* fabric = dynamic_cast<ZelMaterialNode*>(materials->getChildByIndex(1));
        ASSERT_TRUE(fabric) << name;
        EXPECT_EQ(fabric->getPath(), "/org.zelmd.Materials/Fabric") << name;
        EXPECT_EQ(materials->getChildByIndex(0)->id(), fabric->id()) << name;
        EXPECT_EQ(file.root()->getChild("Favourite")->id(), fabric->id()) << name;
        for (const char* list : {"Words", "Packed words"}) {
            std::vector<std::string> words;
            EXPECT_TRUE(fabric->readStringListDataset(list, words)) << name << ": " << list;
            EXPECT_EQ(words, (std::vector<std::string>{"Woven", "Wool"})) << name << ": " << list;
        }
    }
}

/// HDF5 looks for messages of the same content whenever it writes one.
TEST(ForeignFile, TakesChangesWhereATreeListsSharedMessages)
{
    const test::TemporaryFolder folder;
    const std::string path = folder / "shared.zel";
    {
        const ForeignFile built(path, [](hid_t file) {
            H5Pset_shared_mesg_nindexes(file, 1);
            H5Pset_shared_mesg_index(file, 0, H5O_SHMESG_ALL_FLAG, 1);
            H5Pset_shared_mesg_phase_change(file, 0, 0);
        });
    }
    const ZelFile file(path, false, false);
    ASSERT_TRUE(file.isUsable());
    EXPECT_TRUE(file.root()->writeStringDataset("Comment", {"Woven"}));
}

/// A program that allows later formats keeps that of an existing file, but not that of new datasets. Those
/// list their chunks in a tree, or in arrays unless both of their extents can grow.
TEST(ForeignFile, ChunksThatLaterFormatsListAreRead)
{
    const test::TemporaryFolder folder;
    const std::string path = folder / "foreign.zel";
    {
        const ForeignFile file(path, keepSettings);
    }
    constexpr hsize_t kEndless = H5S_UNLIMITED, kExtents[] = {20, 30}, kChunk[] = {8, 8};
    const struct
    {
        std::string name;
        std::array<hsize_t, 2> most;
    } lists[] = {{"tree", {kEndless, kEndless}}, {"growing array", {kEndless, 30}}, {"array", {20, 30}}};
    std::vector<float> values(20 * 30);
    std::iota(values.begin(), values.end(), 0.0f);
    {
        const Hdf5Handle access(H5Pcreate(H5P_FILE_ACCESS)), creation(H5Pcreate(H5P_DATASET_CREATE));
        H5Pset_libver_bounds(access, H5F_LIBVER_LATEST, H5F_LIBVER_LATEST);
        const Hdf5Handle file(H5Fopen(path.c_str(), H5F_ACC_RDWR, access));
        H5Pset_chunk(creation, 2, kChunk);
        for (const char* packed : {"", "packed "}) {
            for (const auto& [name, most] : lists) {
                const Hdf5Handle space(H5Screate_simple(2, kExtents, most.data()));
                const Hdf5Handle dataset(
                    H5Dcreate2(file, (packed + name).c_str(), H5T_NATIVE_FLOAT, space, 0, creation, 0));
                ASSERT_GE(H5Dwrite(dataset, H5T_NATIVE_FLOAT, H5S_ALL, H5S_ALL, 0, values.data()), 0);
            }
            H5Pset_deflate(creation, 1);
        }
    }
    const ZelFile file(path, true, false);
    for (const std::string packed : {"", "packed "})
        for (const auto& [name, most] : lists) {
            std::vector<float> read(values.size());
            EXPECT_TRUE(file.root()->readFloatDataset(packed + name, read.data(), read.size()))
                << packed << name;
            EXPECT_EQ(read, values) << packed << name;
        }
}

TEST(ForeignFile, FormatsAfterThatOfVersion18AreTheReason)
{
    const test::TemporaryFolder folder;
    const std::string path = folder / "new.zel";
    {
        const Hdf5Handle access(H5Pcreate(H5P_FILE_ACCESS));
        H5Pset_libver_bounds(access, H5F_LIBVER_V110, H5F_LIBVER_LATEST);
        ASSERT_TRUE(Hdf5Handle(H5Fcreate(path.c_str(), H5F_ACC_EXCL, H5P_DEFAULT, access)));
    }
    for (const bool readOnly : {false, true}) {
        test::CapturedLog log;
        EXPECT_FALSE(ZelFile(path, readOnly, false).isUsable());
        EXPECT_EQ(log.take(), std::vector<std::string>{
                                  "error: Zel file \"" + path +
                                  "\": File could not be opened: HDF5 wrote it in a newer format than 1.8"});
    }
}

} // namespace
} // namespace zel::container
