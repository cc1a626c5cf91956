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
/// another file or back to a group above are none, so every walk down the tree ends.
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
    /// Null for the root and for removed nodes. A group that several parents link to is one node in a file
    /// opened whole, and the first of them that still holds it is its parent.
    ZelBaseNode* parent() const { return holders_.empty() ? nullptr : holders_.front(); }
    /// From the root on, each name behind a "/"; empty for the root and for removed nodes.
    std::string getPath() const;
    /// The node itself for `n` below 1, its parent for 1, and so on up; null above the root.
    ZelBaseNode* getAncestor(int n);
    bool isSelfOrAncestorOf(const ZelBaseNode* other) const;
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
    /// The child of that name; in a file opened on demand it is made when first asked for.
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

    /// A link of the group that leads to a child.
    struct Member
    {
        std::string name;
        ObjectInfo group{};
        int64_t creationOrder = 0;
        bool isSoft = false; ///< a link to where another link leads
    };
    /// What stands at each position of one of the two orders.
    struct Positions
    {
        std::vector<Member> members;
        std::vector<ZelBaseNode*> children; ///< null until the child is asked for by its position

        // In the order by name.
        void add(const std::string& name);
        bool remove(const std::string& name); ///< whether it was there
    };

    // How the links of the group become children: node_children.cpp.

    std::optional<ObjectInfo> findMember(const Link& link) const;
    std::vector<Member> listMembers(bool byCreationOrder) const;
    Positions& positions(bool byCreationOrder) const;
    int depth() const;
    bool isBelow(const ZelBaseNode& other) const;
    /// Whether the link of that name leads to the child of that name. Links that are no children stay.
    bool isLinkedByName(const std::string& name) const;
    std::string readTypeKey(hid_t group) const;
    static bool writeTypeKey(hid_t group, std::string_view typeKey);

    ZelBaseNode* getMember(const Member& member) const;
    ZelBaseNode* openMember(const std::string& name, const ObjectInfo& object) const;
    ZelBaseNode* adopt(std::unique_ptr<ZelBaseNode> node, const std::string& name, Hdf5Handle group,
                       const ObjectInfo::Id& id) const;
    ZelBaseNode* replaceChild(std::string_view name, std::string_view typeKey);

    // How nodes follow when a link of the group was made or removed: node_children.cpp, too.

    void addPosition(const std::string& name);
    void forgetChild(const std::string& name);
    void hold(ZelBaseNode& child, const std::string& name) const;
    /// The child stays with another parent that links to it. Without one it has no group any more, like what
    /// is below it.
    void release(ZelBaseNode& child);
    /// A node that was moved has its old name where other parents hold it.
    void takeNameFromParent();
    /// A soft link may still name the group of a child that is gone. It leads nowhere now, or to what has
    /// taken its place.
    void followLinkAgain(const ZelBaseNode& gone);

    /// Moves the child's link, and no node: node_editing.cpp. `isTaken`: it replaces another child there.
    bool moveMember(const std::string& name, const ZelBaseNode& child, ZelBaseNode& target,
                    const std::string& newName, bool isTaken);

    using Copies = std::map<ObjectInfo::Id, ZelBaseNode*>;
    /// Copies a node with everything below it: node_copying.cpp.
    ZelBaseNode* adoptCopy(const ZelBaseNode& source, const std::string& name, Copies& copies);

    std::string name_;
    ZelFile* file_ = nullptr;
    ObjectInfo::Id id_;
    std::vector<ZelBaseNode*> holders_; ///< whose child this is, the parent first

    // What has been asked for so far. It follows every change that a node makes to the group.
    mutable std::map<std::string, ZelBaseNode*, std::less<>> children_;
    mutable std::optional<Positions> positions_[2]; ///< by name, by creation
    mutable std::map<std::type_index, UntilWritten<std::any>> answers_;
};

/// The base of nearly every class, and the class of groups with no or an unknown TypeKey.
struct ZelRegularNode : Typed<"Regular", ZelBaseNode>
{
};

} // namespace zel::container
