#pragma once

#include <any>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <typeindex>
#include <vector>

#include "container/group_values.h"
#include "container/hdf5_objects.h"
#include "container/type_key.h"
#include "container/until_written.h"

namespace zel::container {

class ZelFile;

/// The name that a new child gets: separators become "_".
std::string toChildName(std::string_view text);

/// Links further down than this are skipped, which bounds every recursion over nodes. Real files need a
/// tenth.
inline constexpr int kMaxTreeDepth = 200;

/// A child with a fixed role: its name, and the class without which it counts as absent.
///
///     inline constexpr TypedChild<ZelResourceCollectionNode> kResources{kPrefixed<"Resources">};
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
///
/// Each link of the group that leads to a group of the same file is a child. Links that lead nowhere, into
/// another file or back to a group above are none, so every walk down the tree ends. A group to which several
/// links lead has a node for each way to it. They have the same values and children, and their own names and
/// parents.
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
    /// Which group of the file this is.
    const ObjectInfo::Id& id() const { return id_; }
    ZelFile* file() const { return file_; }
    /// Null for the root and for removed nodes.
    ZelBaseNode* parent() const { return parent_; }
    /// From the root on, each name behind a "/"; empty for the root and for removed nodes.
    std::string getPath() const;
    /// The node itself for `n` below 1, its parent for 1, and so on up; null above the root.
    ZelBaseNode* getAncestor(int n);
    bool isSelfOrAncestorOf(const ZelBaseNode* other) const;
    /// Whether the group is this one or above it.
    bool isWithin(const ObjectInfo::Id& group) const;
    /// The nearest node above this one that is a `Node`.
    template <class Node>
    Node* findAncestor() const
    {
        for (ZelBaseNode* node = parent(); node; node = node->parent())
            if (auto* found = dynamic_cast<Node*>(node))
                return found;
        return nullptr;
    }

    template <class Node>
    const Node* findSelfOrAncestor() const
    {
        const auto* self = dynamic_cast<const Node*>(this);
        return self ? self : findAncestor<Node>();
    }
    template <class Node>
    Node* findSelfOrAncestor()
    {
        auto* self = dynamic_cast<Node*>(this);
        return self ? self : findAncestor<Node>();
    }

    size_t getNumChildren() const;
    bool hasChild(std::string_view name) const;
    /// The child of that name. It is made when somebody first asks for it, if not when the file was opened.
    ZelBaseNode* getChild(std::string_view name) const;
    /// By position in the bytes' order of the names ("10" comes before "2"), or in the order in which the
    /// children were created, where the group has recorded it.
    std::string getChildName(size_t index, bool byCreationOrder = false) const;
    ZelBaseNode* getChildByIndex(size_t index, bool byCreationOrder = false) const;
    /// In the bytes' order; only those of the class with that key when one is given.
    std::vector<std::string> listChildNames(std::string_view typeKey = {}) const;
    /// Walks down from this node by names between separators; ".." steps up, "." stays.
    ZelBaseNode* resolveRelativePath(std::string_view path) const;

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
    /// Replaces a child of another class, but not one whose class only a later library knows: null then.
    template <class Node>
    Node* findOrCreate(const TypedChild<Node>& child)
    {
        const std::string name = toChildName(child.name);
        if (auto* found = getChild<Node>(name))
            return found;
        return dynamic_cast<Node*>(replaceChild(name, Node::staticTypeKey()));
    }

    // Making and removing children: node_children.cpp.

    /// Makes a child with a new group under toChildName(name). A child that already has the name is replaced
    /// when `overwrite` is set, otherwise the answer is null.
    ZelBaseNode* createChild(std::string_view name, std::string_view typeKey, bool overwrite);
    /// Whether there was such a child and it could be unlinked.
    bool removeChild(std::string_view name);

    // Moving and copying them: node_editing.cpp and node_copying.cpp.

    /// Moves a child under `target`, by default under its own name, or in a list under the next number. A
    /// list takes no higher number unless `allowAnyNumber`. What has the name is replaced when `overwrite` is
    /// set; otherwise the answer is null, as it is for each failure.
    ZelBaseNode* moveChild(std::string_view name, ZelBaseNode* target, std::string_view targetName,
                           bool overwrite, bool allowAnyNumber);
    /// Copies a child with everything below it, under a name that `target` has free. Null for each failure.
    ZelBaseNode* copyChild(std::string_view name, ZelBaseNode& target, std::string_view targetName);

    /// What `find` answers about this node, kept until somebody writes to the file. That is one answer of
    /// each type.
    template <class Answer, class Find>
    const Answer& remember(Find&& find) const
    {
        const std::any& answer = answers_[typeid(Answer)].get(
            *settings_, [&] { return std::any(std::in_place_type<Answer>, find()); });
        return *std::any_cast<Answer>(&answer);
    }

private:
    friend class ZelFile;
    friend class TreeLoader;

    /// How often the file may have been written to until the link must be followed again.
    uint64_t validUntil(const Link& link) const;
    static constexpr uint64_t kAlways = ~uint64_t{0};

    /// A link that leads to a child.
    struct Member : Link
    {
        ObjectInfo group;
        ZelBaseNode* node = nullptr; ///< once somebody has asked for it by its position
    };
    /// All of the group in one of the two orders.
    struct Listing
    {
        std::vector<Member> members;
        uint64_t validUntil = kAlways;

        // In the order by name.
        std::vector<Member>::iterator find(std::string_view name);
        void add(const Member& member, uint64_t validUntil);
        void remove(std::string_view name);
    };

    // How the links of the group become children: node_children.cpp.

    std::optional<Member> followLink(const Link& link) const;
    std::optional<Member> findMember(const std::string& name) const;
    Listing& listing(bool byCreationOrder) const;
    Listing listMembers() const;
    int depth() const;
    std::string readTypeKey(hid_t group) const;
    static bool writeTypeKey(hid_t group, std::string_view typeKey);

    ZelBaseNode* openMember(const Member& member) const;
    ZelBaseNode* adopt(std::unique_ptr<ZelBaseNode> node, const Member& member, Hdf5Handle group) const;
    ZelBaseNode* replaceChild(std::string_view name, std::string_view typeKey);

    // How all nodes of the group follow when one of its links was made or removed: node_children.cpp, too.

    std::optional<Member> addMember(const std::string& name);
    void removeMember(const std::string& name);
    void forgetListings();
    /// The node and what is below it have no group any more.
    void release();
    /// For a node that was moved: other groups are above it, and links that lead back to them are no
    /// children.
    void followLinksAgain();

    // Moving and copying: node_editing.cpp and node_copying.cpp.

    /// Whether another parent's child, or a copy of it, may become a child of this node.
    bool canTake(const ZelBaseNode& child) const;
    /// Moves the child's link, and no node. `isTaken`: it replaces another child there.
    bool moveLinkOf(const ZelBaseNode& child, ZelBaseNode& target, const std::string& newName, bool isTaken);

    using Copies = std::map<ObjectInfo::Id, ZelBaseNode*>;
    ZelBaseNode* adoptCopy(const ZelBaseNode& source, const std::string& name, Copies& copies);

    std::string name_;
    ZelFile* file_ = nullptr;
    ZelBaseNode* parent_ = nullptr;
    ObjectInfo::Id id_;
    mutable uint64_t validUntil_ = kAlways; ///< that the parent's link leads here

    // What has been asked for so far.
    mutable std::map<std::string, ZelBaseNode*, std::less<>> children_;
    mutable std::optional<Listing> listings_[2]; ///< by name, by creation
    mutable std::map<std::type_index, UntilWritten<std::any>> answers_;
};

/// The base of nearly every class, and the class of groups with no or an unknown TypeKey.
struct ZelRegularNode : Typed<"Regular", ZelBaseNode>
{
};

} // namespace zel::container
