#pragma once

#include "container/hdf5_file.h"
#include "support/temporary_folder.h"
#include "support/zel_file_builder.h"

namespace zel::test {

/// A file that a test builds while the library has it open, for values that are read and written without a
/// tree of nodes.
class ChangingFile : private TemporaryFolder, public GroupBuilder
{
public:
    ChangingFile() : GroupBuilder(create(static_cast<TemporaryFolder&>(*this) / "changing.zel")) {}

private:
    static hid_t create(const std::filesystem::path& path)
    {
        const container::Hdf5Handle file = container::createHdf5File(path);
        H5Iinc_ref(file);
        return file;
    }
};

} // namespace zel::test
