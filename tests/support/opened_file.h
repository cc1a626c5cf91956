#pragma once

#include <stdexcept>

#include "container/node_classes.h"
#include "container/zel_file.h"
#include "support/temporary_folder.h"
#include "support/zel_file_builder.h"

namespace zel::test {

/// What a builder has built, open for reading and writing in a folder of its own.
class OpenedFile
{
public:
    explicit OpenedFile(const ZelFileBuilder& builder, bool readOnly = false)
        : file_(builder.save(folder_ / "file.zel"), readOnly, false)
    {
    }

    container::ZelFile& operator*() { return file_; }
    /// The node at a path from the root. '@' stands for the vendor prefix.
    template <class Node = container::ZelResourceNode>
    Node& get(const std::string& path)
    {
        std::string names;
        for (const char c : path)
            c == '@' ? names += container::kVendorPrefix : names += c;
        auto* node = dynamic_cast<Node*>(file_.root()->resolveRelativePath(names));
        if (!node)
            throw std::runtime_error("the file has no such node: " + path);
        return *node;
    }
    /// One of those that a MaterialBuilder has added.
    container::ZelRepresentationNode& representation(int number = 0)
    {
        return get<container::ZelRepresentationNode>("@Materials/Fabric/@Representations/" +
                                                     std::to_string(number));
    }

private:
    TemporaryFolder folder_;
    container::ZelFile file_;
};

} // namespace zel::test
