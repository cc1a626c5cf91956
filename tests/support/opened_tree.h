#pragma once

#include <optional>

#include <gtest/gtest.h>

#include "container/zel_file.h"
#include "support/zel_file_builder.h"

namespace zel::test {

/// Tests that run on a file that is opened whole and on one that is opened on demand, which answer alike.
class OpenedTree : public testing::TestWithParam<bool>
{
protected:
    container::ZelRegularNode& open(const ZelFileBuilder& builder, bool readOnly = false)
    {
        file_.reset();
        builder.save(path());
        return reopen(readOnly);
    }
    /// The same file as it was left.
    container::ZelRegularNode& reopen(bool readOnly = true)
    {
        file_.reset();
        file_.emplace(path(), readOnly, GetParam());
        return *file_->root();
    }
    std::filesystem::path path() const { return folder_ / "file.zel"; }

    TemporaryFolder folder_;
    std::optional<container::ZelFile> file_;
};

#define INSTANTIATE_OPENED_TREE(Suite)                                                                       \
    INSTANTIATE_TEST_SUITE_P(, Suite, testing::Bool(),                                                       \
                             [](const auto& info) { return info.param ? "OnDemand" : "Whole"; })

} // namespace zel::test
