#pragma once

#include <stdexcept>

#include "container/node_classes.h"
#include "container/zel_file.h"
#include "support/temporary_folder.h"
#include "support/zel_file_builder.h"

namespace zel::test {

/// The node at a path from the root. '@' stands for the vendor prefix.
template <class Node = container::ZelResourceNode>
Node& getNode(const container::ZelFile& file, const std::string& path)
{
    std::string names;
    for (const char c : path)
        c == '@' ? names += container::kVendorPrefix : names += c;
    auto* node = dynamic_cast<Node*>(file.root()->resolveRelativePath(names));
    if (!node)
        throw std::runtime_error("the file has no such node: " + path);
    return *node;
}

/// MaterialBuilder calls its material "Fabric", unless it is told otherwise.
inline container::ZelRepresentationNode& representationOf(const container::ZelFile& file,
                                                          const std::string& number = "0",
                                                          const std::string& material = "Fabric")
{
    return getNode<container::ZelRepresentationNode>(file, "@Materials/" + material + "/@Representations/" +
                                                               number);
}

/// What a builder has built, open for reading and writing in a folder of its own.
class OpenedFile
{
public:
    explicit OpenedFile(const ZelFileBuilder& builder, bool readOnly = false)
        : file_(builder.save(folder_ / "file.zel"), readOnly, false)
    {
    }

    container::ZelFile& operator*() { return file_; }
    template <class Node = container::ZelResourceNode>
    Node& get(const std::string& path)
    {
        return getNode<Node>(file_, path);
    }
    container::ZelRepresentationNode& representation(int number = 0)
    {
        return representationOf(file_, std::to_string(number));
    }

private:
    TemporaryFolder folder_;
    container::ZelFile file_;
};

} // namespace zel::test
