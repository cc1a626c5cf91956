/*
 * Makes writing go wrong and checks that a Zel file afterwards holds the state before or after a
 * commit, but none in between. The replaced pwrite and fdatasync count down to a failure or to the
 * end of the process, and note whether data were synced before a journal's end. FileSizeLimit lets
 * the system refuse growth, and claimedRoom makes room look scarce. The switches are globals that
 * outlast a test, so they have to be put back.
 */
#include <fcntl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <csignal>
#include <fstream>
#include <random>
#include <sstream>
#include <string_view>

#include <gtest/gtest.h>

#include "container/journal.h"
#include "container/zel_file.h"
#include "support/captured_log.h"
#include "support/claimed_room.h"
#include "support/temporary_folder.h"
#include "support/zel_file_builder.h"

namespace {

/// How many writes go well before one fails.
int numGoodWrites = -1;
/// Whether no write goes well once a journal is on the disk.
bool doWritesEndWithJournal = false;
/// After how many writes the process is killed.
int numWritesOfLife = -1;
/// Whether the system may still hold back what was written, and whether it did so when a journal was ended.
bool isUnsynced = false, wasJournalEndedUnsynced = false;

} // namespace

// The driver calls these in place of the system's.
extern "C" ssize_t pwrite(int file, const void* from, size_t size, off_t address)
{
    // With 2, two writes pass, the third fails and the counter ends at -1, so later writes pass
    // again.
    if (numGoodWrites >= 0 && numGoodWrites-- == 0) {
        errno = EIO;
        return -1;
    }
    // With 0, the process ends at its next write, before any byte of it is written. _exit leaves
    // open files without running their destructors.
    if (numWritesOfLife >= 0 && numWritesOfLife-- == 0)
        _exit(1);
    if (std::string_view(static_cast<const char*>(from), size).starts_with("zel.journal.end")) {
        // This comes before isUnsynced is set below, since only the writes ahead of the journal's
        // end matter. Once true, the flag stays so until a test clears it.
        wasJournalEndedUnsynced |= isUnsynced;
        // The end itself is still written, and the next write fails.
        numGoodWrites = doWritesEndWithJournal ? 0 : numGoodWrites;
    }
    isUnsynced = true;
    return syscall(SYS_pwrite64, file, from, size, address);
}

extern "C" int fdatasync(int file)
{
    isUnsynced = false;
    return static_cast<int>(syscall(SYS_fdatasync, file));
}

namespace zel::container {
namespace {

using test::CapturedLog;
using test::claimedRoom;

std::string readBytes(const std::filesystem::path& path)
{
    std::ostringstream bytes;
    bytes << std::ifstream(path, std::ios::binary).rdbuf();
    return std::move(bytes).str();
}

void writeBytes(const std::filesystem::path& path, const std::string& bytes)
{
    std::ofstream(path, std::ios::binary) << bytes;
}

/// Files can't grow beyond `size` while it lives.
class FileSizeLimit
{
public:
    // By default SIGXFSZ would kill the process. Ignored, it lets the write fail with an error
    // instead. Only the soft limit is lowered, because a process without privileges couldn't raise
    // the hard one again.
    explicit FileSizeLimit(rlim_t size) : handler_(std::signal(SIGXFSZ, SIG_IGN))
    {
        getrlimit(RLIMIT_FSIZE, &before_);
        const rlimit limit{size, before_.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~FileSizeLimit()
    {
        setrlimit(RLIMIT_FSIZE, &before_);
        std::signal(SIGXFSZ, handler_);
    }

private:
    rlimit before_{};
    void (*handler_)(int);
};

TEST(FullDisk, GroupsAndValuesAskForRoomFirst)
{
    const test::TemporaryFolder folder;
    ZelFile file(folder / "file.zel", false, false);
    CapturedLog log;
    // Even 1 MiB is too little for any of these calls, while the 2 MiB below suffice. Each refusal
    // adds one message, three in a round.
    for (const int64_t room : {0, 4096, 1 << 20}) {
        claimedRoom = room;
        EXPECT_EQ(file.root()->createChild("child", "org.zelmd.Regular", false), nullptr) << room;
        EXPECT_FALSE(file.root()->writeInt32Attribute("number", 1)) << room;
        EXPECT_FALSE(file.root()->writeStringDataset("text", {"text"})) << room;
        EXPECT_EQ(log.take().size(), 3) << room;
    }
    claimedRoom = 2 << 20;
    EXPECT_TRUE(file.root()->createChild("child", "org.zelmd.Regular", false));
    EXPECT_TRUE(file.reserveRoom());
    claimedRoom = 0;
    EXPECT_TRUE(file.root()->writeInt32Attribute("number", 1)) << "it has its room already";
    claimedRoom = -1;
}

/// The limit isn't known before a write fails.
TEST(FullDisk, AFileThatCantGrowStaysAsItWas)
{
    const test::TemporaryFolder folder;
    std::vector<uint32_t> noise(100'000); // which can't be packed
    std::ranges::generate(noise, std::mt19937());
    const test::ZelFileBuilder builder;
    builder.set("old", 1);
    const auto path = builder.save(folder / "file.zel");
    const std::string before = readBytes(path);
    // The noise takes 400,000 bytes, so even the largest limit is 10,000 short, and the smaller
    // ones stop the write earlier.
    for (const size_t more : {0, 1000, 5000, 100'000, 390'000}) {
        CapturedLog log;
        {
            // The limit is declared before the file and so outlives it. The file's closing fails
            // under it too, which gives the third message after those of reserveRoom() and
            // commit().
            const FileSizeLimit limit(before.size() + more);
            ZelFile file(path, false, false);
            ASSERT_TRUE(file.isUsable());
            EXPECT_TRUE(file.root()->writeDataset("new", noise.data(), {{noise.size()}})) << "in memory";
            EXPECT_FALSE(file.reserveRoom()) << more;
            EXPECT_FALSE(file.commit()) << more;
        }
        EXPECT_EQ(log.take().size(), 3) << more << ": the last close tells it, too";
        EXPECT_EQ(readBytes(path).substr(0, before.size()), before) << more;
        const ZelFile reopened(path, true, false);
        ASSERT_TRUE(reopened.isUsable()) << more;
        EXPECT_EQ(reopened.root()->listDatasetNames(), std::vector<std::string>{"old"}) << more;
    }
    {
        const FileSizeLimit limit(0);
        EXPECT_FALSE(ZelFile(folder / "new.zel", false, false).isUsable());
    }
    EXPECT_FALSE(exists(folder / "new.zel")) << "a file that couldn't be created";
}

TEST(FullDisk, AWriteThatFailsNeverLeavesHalfACommit)
{
    const test::TemporaryFolder folder;
    const auto path = folder / "file.zel";
    const auto write = [](ZelFile& file, int number) {
        const std::vector<int> copies(5000, number);
        return file.root()->writeDataset("number", &number) &&
               file.root()->writeDataset("copies", copies.data(), {{copies.size()}}) && file.reserveRoom() &&
               file.commit();
    };
    // The first state has a number of 0 and no copies, which is why copies can be read only once
    // the number is above 0.
    ZelFile(path, false, false).root()->writeDataset("number", std::array{0}.data());
    int number = 0;
    for (int failing = 0; failing < 60; ++failing) {
        CapturedLog log;
        int committed = number;
        {
            ZelFile file(path, false, false);
            // This is set once the file is open, so the count leaves out the writes of the
            // opening.
            numGoodWrites = failing;
            // One failure doesn't end the round. From 4, say, a failed commit of 5 may be followed
            // by a good one of 6, which then is what the file must at least hold.
            for (const int next : {number + 1, number + 2, number + 3})
                if (write(file, next))
                    committed = next;
        }
        numGoodWrites = -1;
        const ZelFile file(path, true, false);
        ASSERT_TRUE(file.isUsable()) << failing;
        EXPECT_TRUE(file.root()->readIntDataset("number", &number, 1)) << failing;
        // The number may be higher than the last reported commit, since closing the file writes
        // what is still pending.
        EXPECT_GE(number, committed) << failing;
        std::vector<int> copies(5000);
        EXPECT_EQ(file.root()->readIntDataset("copies", copies.data(), copies.size()), number > 0) << failing;
        EXPECT_EQ(copies, std::vector<int>(5000, number)) << failing;
    }
}

TEST(FullDisk, TellsWhatCouldntBeWrittenToItsPlace)
{
    const test::TemporaryFolder folder;
    const auto path = folder / "file.zel";
    ZelFile(path, false, false).root()->writeDataset("number", std::array{1}.data());
    CapturedLog log;
    doWritesEndWithJournal = true;
    {
        ZelFile file(path, false, false);
        EXPECT_TRUE(file.root()->writeDataset("number", std::array{2}.data()));
        log.take();
        // The commit counts as done although the places weren't all written, because the journal
        // is whole and holds the changes.
        EXPECT_TRUE(file.commit());
        EXPECT_EQ(log.take(), std::vector<std::string>{
                                  "warning: Zel file \"" + path.string() +
                                  "\": The disk refuses some of the changes. They wait behind the file's end "
                                  "until it is opened for writing again"});
    }
    doWritesEndWithJournal = false;
    // Both switches are off before the next opening, which has to write the waiting changes to
    // their places.
    numGoodWrites = -1;
    int number = 0;
    EXPECT_TRUE(ZelFile(path, false, false).root()->readIntDataset("number", &number, 1));
    EXPECT_EQ(number, 2);
}

/// The next session would otherwise write over data that were to go.
TEST(FullDisk, PartsAreListedAsFreeOnlyByACommit)
{
    const test::TemporaryFolder folder;
    std::vector<uint8_t> noise(50'000);
    std::ranges::generate(noise, std::mt19937());
    const test::ZelFileBuilder builder;
    builder.set("kept", noise).set("last", noise);
    const auto path = builder.save(folder / "file.zel");
    {
        CapturedLog log;
        const FileSizeLimit limit(file_size(path) + 2000);
        ZelFile file(path, false, false);
        // The removal works in memory. The limit of 2000 further bytes only makes the commit fail,
        // and the close after it.
        EXPECT_TRUE(file.root()->removeDataset("kept"));
        EXPECT_FALSE(file.commit());
    }
    EXPECT_EQ(readBytes(path).find("zel.free.room"), std::string::npos);
    // Here the close commits without a limit. That the list is found now shows that the search
    // above looked for the right words.
    ZelFile(path, false, false).root()->removeDataset("kept");
    EXPECT_NE(readBytes(path).find("zel.free.room"), std::string::npos);
}

/// Lists of another name may call data free that are still there.
TEST(InterruptedCommit, TrustsNoListOfAnotherName)
{
    const test::TemporaryFolder folder;
    std::vector<uint8_t> noise(50'000), stored(noise.size());
    std::ranges::generate(noise, std::mt19937());
    const test::ZelFileBuilder builder;
    builder.set("kept", noise).set("last", noise);
    const auto path = builder.save(folder / "file.zel");
    const std::string before = readBytes(path);
    ZelFile(path, false, false).root()->removeDataset("kept");
    const std::string after = readBytes(path);
    std::string list = after.substr(after.find("zel.free.room"));
    // The name fills 16 bytes, 14 characters and two zeros, so the length is given for the zeros
    // to be copied.
    list.replace(0, 16, "zel.free.parts\0\0", 16);
    // "kept" is still whole here, but the list behind it calls its room free. The 40,000 new bytes
    // would fit into those 50,000 and destroy it if the list were believed.
    writeBytes(path, before + list);
    std::vector<uint8_t> other(40'000);
    std::ranges::generate(other, std::mt19937(1));
    EXPECT_TRUE(ZelFile(path, false, false).root()->writeDataset("new", other.data(), {{other.size()}}));
    EXPECT_TRUE(ZelFile(path, true, false).root()->readDataset("kept", stored.data(), stored.size()));
    EXPECT_EQ(stored, noise);
}

/// Without power, the disk could otherwise have a journal that refers to data which never got there.
TEST(InterruptedCommit, FindsAllDataOnTheDiskOnceTheJournalCounts)
{
    const test::TemporaryFolder folder;
    wasJournalEndedUnsynced = false;
    {
        ZelFile file(folder / "file.zel", false, false);
        ASSERT_TRUE(file.root()->writeDataset("new", std::vector<uint8_t>(40'000).data(), {{40'000}}));
        ASSERT_TRUE(file.commit());
    }
    EXPECT_FALSE(wasJournalEndedUnsynced);
}

/// A process that ended while it wrote to the pages' places.
TEST(InterruptedCommit, IsFinishedByWhoeverOpensTheFile)
{
    const test::TemporaryFolder folder;
    const test::ZelFileBuilder builder;
    builder.set("old", 1);
    const auto path = builder.save(folder / "file.zel");
    const std::string before = readBytes(path);
    {
        ZelFile file(path, false, false);
        file.root()->writeStringDataset("new", {"text"});
        file.root()->removeDataset("old");
    }
    const std::string after = readBytes(path);

    // The journal gets every page of the finished file. copy() stops at the end of the string, so
    // a last page may be filled in part.
    Pages pages;
    for (uint64_t address = 0; address < after.size(); address += Page::kSize) {
        Page& page = pages[address];
        page.address = address;
        after.copy(page.bytes.data(), Page::kSize, address);
    }
    std::string interrupted = before;
    // The first 100 bytes are new and the rest is old, as if the process had ended in the middle
    // of writing.
    interrupted.replace(0, 100, after, 0, 100);
    interrupted.resize(std::max(before.size(), after.size()));
    writeBytes(path, interrupted);
    // The journal goes behind the longer of both states, and the last argument is the size the
    // file has once it is finished.
    ASSERT_TRUE(writeJournal(FileDescriptor(path, O_RDWR), interrupted.size(), pages, after.size()));
    const std::string journaled = readBytes(path);

    const std::vector<std::string> expected{"new"};
    // Reading takes the journal's pages without writing them. These openings come before the one
    // for writing, which finishes the file and leaves nothing of the journal.
    EXPECT_EQ(ZelFile(journaled.data(), journaled.size(), false).root()->listDatasetNames(), expected);
    EXPECT_EQ(ZelFile(path, true, false).root()->listDatasetNames(), expected);
    EXPECT_EQ(readBytes(path), journaled) << "reading changes nothing";
    EXPECT_EQ(ZelFile(path, false, false).root()->listDatasetNames(), expected);
    EXPECT_EQ(readBytes(path), after);

    // A journal that isn't whole was never needed.
    writeBytes(path, before + journaled.substr(interrupted.size() + 1));
    EXPECT_EQ(ZelFile(path, true, false).root()->listDatasetNames(), std::vector<std::string>{"old"});
}

TEST(NewFile, CanBeBegunAnewWhereverItsProcessWasKilled)
{
    const test::TemporaryFolder folder;
    const auto path = folder / "file.zel";
    int status = -1;
    for (int numWrites = 0; status != 0; ++numWrites) {
        ASSERT_LT(numWrites, 100);
        const pid_t process = fork();
        if (process == 0) {
            numWritesOfLife = numWrites;
            // _exit doesn't return, so the file is never closed: the destructor of the argument
            // would run only after the call.
            _exit(ZelFile(path, false, false).isUsable() ? 0 : 2);
        }
        waitpid(process, &status, 0);
        EXPECT_TRUE(ZelFile(path, false, false).isUsable()) << numWrites;
        EXPECT_TRUE(ZelFile(path, true, false).isUsable()) << numWrites;
        std::filesystem::remove(path);
    }
    writeBytes(path, "");
    EXPECT_TRUE(ZelFile(path, false, false).isUsable()) << "an empty file";
}

TEST(LongLife, RoomThatOneSessionFreesIsUsedByTheNext)
{
    const test::TemporaryFolder folder;
    const auto path = test::ZelFileBuilder().save(folder / "file.zel");
    std::vector<uint8_t> bytes(50'000);
    uintmax_t largest = 0;
    for (size_t session = 0; session < 20; ++session) {
        std::ranges::generate(bytes, std::mt19937(session));
        const uint64_t size = bytes.size() - 500 * (session % 3); // never the same extents twice
        const auto replaceData = [&](ZelFile& file) {
            return file.root()->writeDataset("data", bytes.data(), {{size}}) && file.commit();
        };
        if (session % 5 == 0) {
            ZelFile file(path, false, false);
            ASSERT_TRUE(replaceData(file));
        } else if (const pid_t host = fork(); host == 0) {
            ZelFile file(path, false, false);
            // std::exit runs exit handlers such as HDF5's, but not the destructor of a local file.
            // On success, replaceData has committed before.
            std::exit(!replaceData(file)); // without closing the file
        } else {
            int status = -1;
            waitpid(host, &status, 0);
            ASSERT_EQ(status, 0);
        }
        largest = std::max(largest, file_size(path));
    }
    // The bound is 200,000 bytes. Twenty sessions that never reused room would need nearly
    // 1,000,000.
    EXPECT_LT(largest, 4 * bytes.size()) << "the old data, the new ones, and what lies between";
    // The last session is 19, and 19 % 3 is 1, so it stored 50,000 - 500 bytes, the beginning of
    // what bytes still holds.
    std::vector<uint8_t> stored(49'500);
    EXPECT_TRUE(ZelFile(path, true, false).root()->readDataset("data", stored.data(), stored.size()));
    EXPECT_TRUE(std::equal(stored.begin(), stored.end(), bytes.begin()));
}

} // namespace
} // namespace zel::container
