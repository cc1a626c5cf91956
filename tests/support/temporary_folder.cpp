/*
 * Creates a uniquely named folder in the system's temporary directory and deletes it with its
 * contents on destruction.
 */
#include "support/temporary_folder.h"

#include <stdlib.h>

#include <string>
#include <system_error>

namespace zel::test {

TemporaryFolder::TemporaryFolder()
{
    std::string name = (std::filesystem::temp_directory_path() / "zel-XXXXXX").string();
    // Replaces the X's in place, so name then holds the real path.
    if (!mkdtemp(name.data()))
        throw std::system_error(errno, std::generic_category(), name);
    path_ = name;
}

TemporaryFolder::~TemporaryFolder()
{
    // Keeps the destructor from throwing when the removal fails.
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
}

} // namespace zel::test
