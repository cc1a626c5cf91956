/*
 * Forks processes that share an open ZelFile with their host and checks which of them may still
 * read, write, log or close it. Signals made before the fork put the steps of both processes in
 * order, and a ForkedProcess hands its test failures back as an exit status. Afterwards the file
 * is opened anew to see which datasets arrived. The replaced ftruncate lets a test step into a
 * commit through duringCommit.
 */
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <csignal>
#include <fstream>
#include <functional>
#include <future>
#include <random>
#include <sstream>
#include <thread>

#include <gtest/gtest.h>

#include "container/zel_file.h"
#include "support/captured_log.h"
#include "support/temporary_folder.h"

namespace {

/// What another thread does in the middle of a commit.
std::function<void()> duringCommit;

} // namespace

// The driver calls this one in place of the system's.
extern "C" int ftruncate(int file, off_t size) noexcept
{
    // The hook is taken out before it runs, so it happens once, and an ftruncate that it sets off
    // goes straight to the system.
    if (const auto happen = std::exchange(duringCommit, nullptr))
        happen();
    return static_cast<int>(syscall(SYS_ftruncate, file, size));
}

namespace zel::container {
namespace {

using test::CapturedLog;
using Names = std::vector<std::string>;

const std::string kTaken =
    "error: The file was opened before a fork, and another process uses it since. No data written or "
    "removed.";

/// Tells another process to go on, once or by its own end.
class Signal
{
public:
    // The pipe must exist before the fork, as both processes then hold both of its ends. A byte
    // given early waits in it, so give() may come before await().
    Signal() { EXPECT_EQ(pipe(ends_), 0); }
    ~Signal()
    {
        close(ends_[0]);
        close(ends_[1]);
    }
    void give() { EXPECT_EQ(write(ends_[1], "", 1), 1); }
    void await()
    {
        char byte;
        EXPECT_EQ(read(ends_[0], &byte, 1), 1);
    }

private:
    int ends_[2];
};

/// Runs in a process of its own, which ends without any clean-up.
class ForkedProcess
{
public:
    // In the new process fork() yields 0, and the constructor never returns there: run() is
    // followed by _exit, which skips destructors and exit handlers, HDF5's among them. Failures
    // noted before the fork count as well, since the test's state is copied.
    explicit ForkedProcess(const std::function<void()>& run) : id_(fork())
    {
        if (id_ != 0)
            return;
        run();
        _exit(testing::Test::HasFailure());
    }
    ~ForkedProcess() { end(); }
    /// Waits for it. Whether it has found no fault, and wasn't killed.
    bool end()
    {
        // The id is cleared with the first wait, so the destructor or a second call doesn't wait
        // again and the stored status stays the answer.
        if (id_ != 0)
            waitpid(std::exchange(id_, 0), &status_, 0);
        return status_ == 0;
    }

private:
    pid_t id_;
    int status_ = 0;
};

std::unique_ptr<ZelFile> open(const std::filesystem::path& path, bool readOnly = false)
{
    return std::make_unique<ZelFile>(path, readOnly, false);
}

/// So much that it can't be packed into what waits in memory, or is read ahead.
const std::vector<uint32_t> kValues = [] {
    std::vector<uint32_t> values(50'000);
    std::ranges::generate(values, std::mt19937());
    return values;
}();

bool write(ZelFile& file, const std::string& name)
{
    return file.root()->writeDataset(name, kValues.data(), {{kValues.size()}});
}

bool canRead(ZelFile& file, const std::string& name)
{
    std::vector<uint32_t> values(kValues.size());
    return file.root()->readDataset(name, values.data(), values.size()) && values == kValues;
}

Names listDatasets(const std::filesystem::path& path)
{
    // A file that is still locked gives the one name "unusable", so a comparison with the expected
    // names fails instead of meeting an empty root.
    const auto file = open(path, true);
    return file->isUsable() ? file->root()->listDatasetNames() : Names{"unusable"};
}

std::string readBytes(const std::filesystem::path& path)
{
    std::ostringstream bytes;
    bytes << std::ifstream(path, std::ios::binary).rdbuf();
    return std::move(bytes).str();
}

/// HDF5 closes what is open when a process ends.
TEST(ForkedProcess, LeavesItsHostsFileAloneWhenItEnds)
{
    const test::TemporaryFolder folder;
    const auto path = folder / "file.zel";
    auto file = open(path);
    ASSERT_TRUE(write(*file, "before"));
    Signal hostHasClosed;
    ForkedProcess idle([&] {
        hostHasClosed.await();
        EXPECT_GE(H5close(), 0);
    });
    for (const char* name : {"first", "second", "third"})
        ASSERT_TRUE(write(*file, name));
    file.reset();
    const std::string written = readBytes(path);
    EXPECT_EQ(listDatasets(path).size(), 4) << "the lock has gone with the host's file";
    hostHasClosed.give();
    EXPECT_TRUE(idle.end());
    EXPECT_TRUE(readBytes(path) == written);
}

TEST(ForkedProcess, GoesOnWithAFileThatItsHostLeaves)
{
    // release() gives up the pointer without closing the file, which leaves that to H5close() or
    // to nobody.
    const struct
    {
        const char* name;
        std::function<void(std::unique_ptr<ZelFile>)> end;
    } cases[] = {
        {"closes it", [](auto file) { file.reset(); }},
        {"is closed by HDF5", [](auto file) { file.release(), H5close(); }},
        {"just ends", [](auto file) { file.release(); }},
        {"is killed", [](auto) { raise(SIGKILL); }},
    };
    for (const auto& [name, end] : cases) {
        const test::TemporaryFolder folder;
        const auto path = folder / "file.zel";
        Signal hostHasEnded, daemonHasEnded;
        ForkedProcess host([&, &end = end] {
            auto file = open(path);
            EXPECT_TRUE(write(*file, "before") && file->commit());
            // This second fork makes a grandchild of the test, which waitpid can't wait for. It
            // tells of its end by daemonHasEnded instead, and only after the reset has closed the
            // file.
            if (fork() == 0) {
                hostHasEnded.await();
                write(*file, "after");
                file.reset();
                daemonHasEnded.give();
                _exit(0);
            }
            end(std::move(file));
        });
        host.end();
        hostHasEnded.give();
        daemonHasEnded.await();
        EXPECT_EQ(listDatasets(path), (Names{"after", "before"})) << "the host " << name;
    }
}

/// It also closes all files when the host ends.
TEST(ForkedProcess, Hdf5ClosesNoFileInTheMiddleOfACommit)
{
    const test::TemporaryFolder folder;
    const auto path = folder / "file.zel";
    ForkedProcess host([&] {
        const auto file = open(path);
        EXPECT_TRUE(write(*file, "values"));
        // The future lives outside the hook because the destructor of one from std::async waits
        // for its task. Inside, it would wait for H5close(), which waits for the commit that
        // called the hook.
        std::future<herr_t> closing;
        duringCommit = [&] {
            closing = std::async(std::launch::async, H5close);
            EXPECT_EQ(closing.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
        };
        EXPECT_TRUE(file->commit());
        EXPECT_GE(closing.get(), 0);
    });
    EXPECT_TRUE(host.end());
    EXPECT_EQ(listDatasets(path), Names{"values"});
}

TEST(ForkedProcess, ChangesAFileOnlyWhereNobodyElseHasChangedIt)
{
    const test::TemporaryFolder folder;
    for (const bool isHostFirst : {true, false}) {
        const auto path = folder / (isHostFirst ? "host.zel" : "forked.zel");
        // Whoever comes second fails at the write and again at the commit, which makes two
        // messages.
        const auto change = [](ZelFile& file, const char* name, bool isFirst) {
            CapturedLog log;
            EXPECT_EQ(write(file, name), isFirst);
            EXPECT_EQ(file.commit(), isFirst);
            EXPECT_EQ(log.take().size(), isFirst ? 0 : 2);
        };
        auto file = open(path);
        ASSERT_TRUE(write(*file, "before"));
        Signal hostHasChanged;
        ForkedProcess forked([&] {
            if (isHostFirst)
                hostHasChanged.await();
            change(*file, "forked", !isHostFirst);
            file.reset();
        });
        if (!isHostFirst)
            forked.end();
        change(*file, "host", isHostFirst);
        hostHasChanged.give();
        EXPECT_TRUE(forked.end());
        file.reset();
        EXPECT_EQ(listDatasets(path), (Names{"before", isHostFirst ? "host" : "forked"}));
    }
}

TEST(ForkedProcess, TouchesNoFileThatOthersHaveOpenedSince)
{
    const test::TemporaryFolder folder;
    const auto path = folder / "file.zel";
    auto file = open(path);
    ASSERT_TRUE(write(*file, "before") && file->commit());
    Signal isOpen, isRefused, isClosed;
    ForkedProcess forked([&] {
        CapturedLog log;
        isOpen.await();
        EXPECT_FALSE(write(*file, "meanwhile"));
        isRefused.give();
        isClosed.await();
        EXPECT_FALSE(write(*file, "afterwards"));
        file.reset();
        EXPECT_EQ(log.take(), (Names{kTaken, kTaken}));
    });
    // The reset is a step of its own because the assignment below would open the new file before
    // it closed the old one.
    file.reset();
    file = open(path);
    isOpen.give();
    isRefused.await();
    EXPECT_TRUE(write(*file, "new"));
    file.reset();
    isClosed.give();
    EXPECT_TRUE(forked.end());
    EXPECT_EQ(listDatasets(path), (Names{"before", "new"}));
}

TEST(ForkedProcess, ReadsWhatItsHostHasOpenedUnlessSomebodyHasChangedIt)
{
    const test::TemporaryFolder folder;
    const auto path = folder / "file.zel";
    EXPECT_TRUE(write(*open(path), "values"));
    for (const bool isChanged : {false, true}) {
        auto file = open(path, true);
        Signal mayRead, hasRead, mayEnd;
        // The reader holds back until its host has closed the file and maybe changed it. Up to its
        // first read others can still open the file for writing, afterwards they can't, even if
        // that read was refused.
        ForkedProcess reader([&] {
            mayRead.await();
            EXPECT_EQ(canRead(*file, "values"), !isChanged);
            hasRead.give();
            mayEnd.await();
        });
        file.reset();
        if (isChanged) {
            EXPECT_TRUE(write(*open(path), "new"));
        }
        mayRead.give();
        hasRead.await();
        EXPECT_FALSE(open(path)->isUsable()) << "others can't change what is read";
        mayEnd.give();
        EXPECT_TRUE(reader.end());
    }
}

TEST(ForkedProcess, WaitsForNoThreadOfItsHost)
{
    const test::TemporaryFolder folder;
    const auto path = folder / "file.zel";
    std::unique_ptr<ZelFile> file;
    // The thread that opened the file is gone before the fork, and only the forking thread lives
    // on in the new process. A lock that belonged to another would never be released there.
    std::thread([&] { file = open(path); }).join();
    ForkedProcess forked([&] { EXPECT_FALSE(open(path, true)->isUsable()) << "the host writes"; });
    EXPECT_TRUE(forked.end());
}

TEST(ForkedProcess, LogsThoughAnotherThreadOfItsHostDidSo)
{
    static std::atomic<int> numRecords = 0;
    static std::atomic<bool> mayEnd = false;
    // The callback holds its thread until mayEnd is set, so the fork happens in the middle of a
    // log call.
    const auto wait = [](int32_t, int32_t, const wchar_t*) {
        for (++numRecords; !mayEnd;)
            std::this_thread::yield();
    };
    const test::TemporaryFolder folder;
    const auto path = folder / "file.zel";
    open(path);
    const auto file = open(path, true);
    base::installLogCallback(wait, base::LogSeverityWords::Info);
    std::thread other([&] { file->root()->removeDataset("values"); }); // logs that nobody can
    while (numRecords == 0)
        std::this_thread::yield();
    const auto begin = std::chrono::steady_clock::now();
    ForkedProcess forked([] {
        // The alarm ends a process that hangs in the log call. Both atomics are copies here:
        // setting mayEnd frees only this process's callback, and numRecords goes from the host's 1
        // to 2.
        alarm(60);
        mayEnd = true;
        ZEL_LOG(base::zelLogger, Info, "from the new process");
        EXPECT_EQ(numRecords, 2);
    });
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(9))
        << "forks wait for HDF5 only";
    EXPECT_TRUE(forked.end());
    // The host needs its own mayEnd, and the callback may go only after the thread in it has been
    // joined.
    mayEnd = true;
    other.join();
    base::removeLogCallback();
}

} // namespace
} // namespace zel::container
