#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "container/group_values.h"
#include "container/type_key.h"

namespace zel::container {

class ZelFile;

/// A child with a fixed role: its name, and the class without which it counts as absent.
///
///     inline constexpr auto kResourcesName = kVendorPrefix + "Resources";
///     inline constexpr TypedChild<ZelResourceCollectionNode> kResources{kResourcesName};
template <class Node>
struct TypedChild
{
    std::string_view name;
};

/// A group of an open file, seen through the class that its TypeKey names. The values in the group are its
/// own to read and write (GroupValues); a node that was removed has none.
///
/// The file owns every node until it closes, removed ones too, since hosts keep handles on them. A node is
/// therefore passed around as a plain pointer, and a constant one guards its own object, not the file.
class ZelBaseNode : public GroupValues
{
public:
    ZelBaseNode() = default;
    virtual ~ZelBaseNode();
    ZelBaseNode(const ZelBaseNode&) = delete;
    ZelBaseNode& operator=(const ZelBaseNode&) = delete;

    virtual std::string_view typeKey() const = 0;
    /// The node that this one stands for: itself, but for look-ups.
    virtual ZelBaseNode* resolve() { return this; }
    virtual bool isCollection() const { return false; }
    virtual bool isEnumeration() const { return false; }
    virtual bool isRepresentation() const { return false; }
    virtual bool isResource() const { return false; }

    const std::string& name() const { return name_; }
    ZelFile* file() const { return file_; }
    ZelBaseNode* parent() const { return parent_; }

    /// The nearest node above this one that is a `Node`.
    template <class Node>
    Node* findAncestor() const
    {
        for (ZelBaseNode* node = parent_; node; node = node->parent_)
            if (auto* found = dynamic_cast<Node*>(node))
                return found;
        return nullptr;
    }

    /// The child of that name; in a file opened on demand it is made when first asked for.
    ZelBaseNode* getChild(std::string_view name) const;
    /// Makes a child with a new group. A child that already has the name is replaced when `overwrite` is set;
    /// otherwise the answer is null.
    ZelBaseNode* createChild(std::string_view name, std::string_view typeKey, bool overwrite);

    template <class Node>
    Node* getChild(std::string_view name) const
    {
        return dynamic_cast<Node*>(getChild(name));
    }
    template <class Node>
    Node* find(const TypedChild<Node>& child) const
    {
        return getChild<Node>(child.name);
    }
    template <class Node>
    Node* findOrCreate(const TypedChild<Node>& child)
    {
        if (auto* found = find(child))
            return found;
        return dynamic_cast<Node*>(createChild(child.name, Node::staticTypeKey(), true));
    }

private:
    friend class ZelFile;

    struct ByName
    {
        using is_transparent = void;
        static std::string_view nameOf(const ZelBaseNode* node) { return node->name_; }
        static std::string_view nameOf(std::string_view name) { return name; }
        template <class A, class B>
        bool operator()(const A& a, const B& b) const
        {
            return nameOf(a) < nameOf(b);
        }
    };

    std::string name_;
    ZelFile* file_ = nullptr;
    ZelBaseNode* parent_ = nullptr;
    std::set<ZelBaseNode*, ByName> children_;
};

/// The base of nearly every class, and the class of groups with no or an unknown TypeKey.
struct ZelRegularNode : Typed<ZelRegularNode, ZelBaseNode>
{
    static constexpr char word[] = "Regular";
};

} // namespace zel::container
