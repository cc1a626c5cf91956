/*
 * Stands in for the system's statvfs, so that a test can make disks appear full after a chosen
 * number of true answers.
 */
#include "support/claimed_room.h"

#include <fcntl.h>
#include <sys/statvfs.h>
#include <unistd.h>

int64_t zel::test::claimedRoom = -1;
int zel::test::numTrueAnswers = 0;

// std::filesystem::space asks it.
extern "C" [[gnu::visibility("default")]] int statvfs(const char* path, struct statvfs* status) noexcept
{
    // Goes through a descriptor and fstatvfs, since calling statvfs here would call this function
    // itself.
    const int folder = open(path, O_RDONLY | O_CLOEXEC);
    const int result = fstatvfs(folder, status);
    close(folder);
    // A negative claim uses up no true answers. With numTrueAnswers at 1, the first call tells the
    // truth and the second claims.
    if (zel::test::claimedRoom >= 0 && --zel::test::numTrueAnswers < 0)
        status->f_bavail = zel::test::claimedRoom / status->f_frsize;
    return result;
}
