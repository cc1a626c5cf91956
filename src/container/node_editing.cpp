/*
 * Moves, renames, renumbers and reorders child nodes while keeping the links in the HDF5 file and
 * the node objects in step. The moves and renamings come down to ZelBaseNode::moveChild, which
 * changes the link first and the nodes' own records only once that has worked. Renumbering and
 * reordering work out a list of renamings, which renameChildren carries out one by one. moveTo
 * also closes the gap in an enumeration that a child leaves, so renameChildren has to call
 * moveChild directly, or the list would be renumbered in the middle of its work.
 */
#include "container/node_editing.h"

#include <algorithm>
#include <charconv>
#include <set>
#include <stdexcept>
#include <typeinfo>

#include "base/logging.h"
#include "base/names.h"
#include "base/text.h"
#include "container/hdf5_turns.h"
#include "container/node_paths.h"
#include "container/node_walk.h"
#include "container/zel_file.h"

namespace zel::container {
namespace {

using base::toDecimalString;

/// A decimal number without a needless zero in front, as the children of lists are named.
bool isNumericName(std::string_view name)
{
    // Takes "0" and "10", but not "", "007" or "-1". The length isn't limited, so the number may
    // still be too large for an integer type.
    return !name.empty() && name.find_first_not_of("0123456789") == name.npos &&
           (name == "0" || name[0] != '0');
}

// The whole text has to be the number. For "12a" the result is invalid_argument although `number`
// is 12 by then, so callers mustn't use it after an error.
template <class Number>
std::errc parseWhole(std::string_view text, Number& number)
{
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    return error == std::errc() && end != text.data() + text.size() ? std::errc::invalid_argument : error;
}

// Throws for text that is no number and for one beyond 64 bits. chooseChildName calls it after
// isNumericName, so there only the size can fail.
uint64_t toChildNumber(const std::string& name)
{
    uint64_t number = 0;
    if (parseWhole(name, number) != std::errc())
        throw std::out_of_range("failed to interpret \"" + name + "\" as a number of type " +
                                typeid(uint64_t).name());
    return number;
}

bool isList(const ZelBaseNode& node)
{
    return node.isEnumeration() || hasNumericChildNames(node);
}

/// What a node called `name` is to be called as a child of `target`. A list takes only some names: nothing,
/// with a record, for another one.
std::optional<std::string> chooseChildName(const ZelBaseNode& target, std::string_view wanted,
                                           std::string_view name, bool allowAnyNumber)
{
    if (!target.isEnumeration())
        return toChildName(wanted.empty() ? name : wanted);
    // Counts on a list without gaps: after "0", "1" and "2" the next name is "3".
    if (wanted.empty())
        return toDecimalString(uint64_t{target.getNumChildren()});
    const std::string chosen = toChildName(wanted);
    // With three children, "3" appends and "4" is refused, as it would leave a gap. Renamings pass
    // allowAnyNumber because they put children aside under numbers past the end.
    if (isNumericName(chosen) && (allowAnyNumber || toChildNumber(chosen) <= target.getNumChildren()))
        return chosen;
    ZEL_LOG(base::zelLogger, Warning,
            "Nothing copied: Invalid target name for copying into enumeration. Do not specify any "
            "target name for automatic generation.");
    return {};
}

struct Renaming
{
    // `from` is the present name: renameChildren changes it when it puts the child aside.
    std::string from, to;
};

/// Gives children new names, all different. A child that still has one of them is put aside first, and never
/// lost: each renaming only takes a free name.
bool renameChildren(ZelBaseNode& node, std::vector<Renaming> renamings)
{
    // To swap "0" and "1", the search for spare names starts at 2 + 2 = 4: "1" becomes "4", "0"
    // becomes "1", and then "4" becomes "0".
    uint64_t free = node.getNumChildren() + renamings.size();
    for (size_t i = 0; i < renamings.size(); ++i) {
        auto& [from, to] = renamings[i];
        if (from == to)
            continue;
        if (node.hasChild(to)) {
            // Earlier entries have reached their names already, so only a later one can be in the
            // way. A child that isn't to be renamed at all ends the work instead of being
            // overwritten.
            const auto other = std::find_if(renamings.begin() + i, renamings.end(),
                                            [&](const Renaming& renaming) { return renaming.from == to; });
            while (node.hasChild(toDecimalString(free)))
                ++free;
            const std::string aside = toDecimalString(free);
            if (other == renamings.end() || !node.moveChild(to, &node, aside, false, true))
                return false;
            other->from = aside;
        }
        if (!node.moveChild(from, &node, to, false, true))
            return false;
    }
    return true;
}

} // namespace

// The search by leadsTo is left out when the child already stands in this group, since a new name
// adds no new way to it.
bool ZelBaseNode::canTake(const ZelBaseNode& child) const
{
    // Inside itself, nothing would lead to the child any more. HDF5 refuses to link into another file, but
    // for soft links.
    return child.file_ == file_ && depth() < kMaxTreeDepth && !isWithin(child.id_) &&
           (child.parent_->id_ == id_ || !leadsTo(child.group_, id_));
}

// Changes only links in the file; the node objects are left to moveChild.
bool ZelBaseNode::moveLinkOf(const ZelBaseNode& child, ZelBaseNode& target, const std::string& newName,
                             bool isTaken)
{
    const ZelBaseNode* replaced = isTaken ? target.getChild(newName) : nullptr;
    // The replaced node mustn't hold this one: moving "c" from /a/b to the root under the name "a"
    // would remove /a/b along with the old /a.
    if (!target.canTake(child) || (replaced && replaced->isSelfOrAncestorOf(this)))
        return false;
    return replaceLink(target.group_, newName, isTaken, [&] {
        if (!moveLink(group_, child.name_, target.group_, newName))
            return false;
        // A soft link may lead elsewhere from there, and so may one on the way to the target.
        const Link place{target.getPath() + "/" + newName};
        // Looks the child up by its full new path and compares ids, because the link call can
        // succeed while the path leads to another object.
        const auto found = findObject(target.group_, place, settings_->linkAccess);
        if (found && found->id == child.id_)
            return true;
        moveLink(target.group_, newName, group_, child.name_);
        return false;
    });
}

// Gives back the same node object under its new place, so pointers to it stay valid, or null when
// nothing was moved. A list that the child leaves isn't renumbered here.
ZelBaseNode* ZelBaseNode::moveChild(std::string_view name, ZelBaseNode* target, std::string_view targetName,
                                    bool overwrite, bool allowAnyNumber)
{
    if (!target)
        return nullptr;
    if (target->file_->isReadOnly()) {
        ZEL_LOG(base::zelLogger, Warning, "Target file is read-only. Nothing moved.");
        return nullptr;
    }
    ZelBaseNode* child = getChild(name);
    if (!child) {
        ZEL_LOG(base::zelLogger, Warning, "No child with name '" << name << "' found! Nothing moved.");
        return nullptr;
    }
    const auto newName = chooseChildName(*target, targetName, name, allowAnyNumber);
    if (!newName)
        return nullptr;
    // Staying in place counts as success. Without this test, the child would be found below as the
    // one that has the name already.
    if (target == this && *newName == name)
        return child;
    const bool isTaken = target->hasChild(*newName);
    if (isTaken && !overwrite)
        return nullptr;

    const QuietHdf5 quiet;
    if (!moveLinkOf(*child, *target, *newName, isTaken)) {
        // The links have their places back, but not in the order of creation.
        for (ZelBaseNode* parent : {this, target})
            parent->forgetListings();
        const PauseFromHdf5 pause;
        ZEL_LOG(base::zelLogger, Error, "Moving failed!");
        return nullptr;
    }
    // The node follows its link. So do those for other ways to a group in which it only gets another name.
    std::vector<std::pair<ZelBaseNode*, ZelBaseNode*>> followers{{target, child}};
    const std::string oldName = child->name_;
    // Goes before the search for followers, so that this node's own entry isn't found there a
    // second time.
    children_.erase(oldName);
    if (target == this)
        for (ZelBaseNode* parent : file_->nodesOfGroup(*this))
            if (const auto other = parent->children_.extract(oldName))
                followers.emplace_back(parent, other.mapped());
    // Has to come before the followers take the name, since removal goes by name and would
    // otherwise meet the moved child.
    if (isTaken)
        target->removeMember(*newName);
    removeMember(oldName);
    for (const auto& [parent, node] : followers) {
        node->name_ = *newName;
        node->parent_ = parent;
        parent->children_[*newName] = node;
    }
    target->addMember(*newName);
    if (target != this)
        child->followLinksAgain();
    return child;
}

// Removal goes through the parent, so a root, which has none, is left alone.
void RemoveNode::operator()(ZelBaseNode* node) const
{
    if (ZelBaseNode* parent = node->parent())
        parent->removeChild(node->name());
}

// A child that already has the name is replaced. The draft gives up the node only after the move
// has worked; until then it keeps it.
ZelBaseNode* publish(DraftNode& draft, ZelBaseNode* parent, std::string_view name)
{
    return moveTo(draft.get(), parent, name, true) ? draft.release() : nullptr;
}

// Copies the link and not the data. H5Lcopy fails when the target already has that name, so
// nothing is overwritten.
bool shareDataset(const ZelBaseNode& source, const std::string& name, ZelBaseNode& target)
{
    const QuietHdf5 quiet;
    return target.mayGrow(name) &&
           H5Lcopy(source.group(), name.c_str(), target.group(), name.c_str(), H5P_DEFAULT, H5P_DEFAULT) >= 0;
}

bool removeAllChildren(ZelBaseNode& node)
{
    if (!node.mayWrite())
        return false;
    // A child that can't be removed doesn't keep the others from being tried, but makes the result
    // false.
    bool areRemoved = true;
    for (const std::string& name : node.listChildNames())
        areRemoved &= node.removeChild(name);
    return areRemoved;
}

ZelBaseNode* moveTo(ZelBaseNode* node, ZelBaseNode* newParent, std::string_view newName, bool overwrite)
{
    ZelBaseNode* parent = node ? node->parent() : nullptr;
    if (!parent || !newParent)
        return nullptr;
    if (parent == newParent && newName == node->name())
        return node;
    ZelBaseNode* moved = parent->moveChild(node->name(), newParent, newName, overwrite, false);
    // The moved child may be renumbered too when it stays in the list: moving "0" of three to "3"
    // leaves "1", "2" and "3", which become "0" to "2", so its final name is "2".
    if (moved && parent->isEnumeration())
        renumberEnumerationChildren(*parent);
    return moved;
}

// Moves the node at `path` below `source` to the same containers below `target`, making those that
// are missing, and then clears away the containers that this has emptied.
ZelBaseNode* moveToPath(ZelBaseNode* source, std::string_view path, ZelBaseNode* target,
                        std::string_view newName)
{
    std::vector<std::string> names = base::splitNodePath(path);
    // The path is resolved before the loop, so that a wrong one creates no containers in the
    // target.
    if (!source || !target || source->file()->isReadOnly() || target->file()->isReadOnly() || names.empty() ||
        !source->resolveRelativePath(path))
        return nullptr;
    const std::string last = std::move(names.back());
    names.pop_back();
    ZelBaseNode* container = source;
    for (const std::string& name : names) {
        container = container->getChild(name);
        if (!container)
            return nullptr;
        ZelBaseNode* next = target->getChild(name);
        target = next ? next : target->createChild(name, container->typeKey(), false);
        // A container that exists already has to have the same key as its counterpart.
        if (!target || target->typeKey() != container->typeKey())
            return nullptr;
    }
    ZelBaseNode* moved = moveTo(container->getChild(last), target, newName, false);
    // Climbs towards `source`, which itself is kept, and stops at the first container that still
    // has a child or a dataset. Attributes alone don't keep one.
    while (moved && container != source && container->getNumChildren() == 0 &&
           container->listDatasetNames().empty()) {
        ZelBaseNode* parent = container->parent();
        if (!parent->removeChild(container->name()))
            break;
        if (parent->isEnumeration())
            renumberEnumerationChildren(*parent);
        container = parent;
    }
    return moved;
}

bool hasNumericChildNames(const ZelBaseNode& node)
{
    const auto names = node.listChildNames();
    // An empty collection counts as numeric, since all_of holds for no names.
    return node.isCollection() && std::all_of(names.begin(), names.end(), isNumericName);
}

// Closes gaps and keeps the order by number: "2", "5" and "x" become "1", "2" and "0", as "x"
// counts as 0.
bool renumberEnumerationChildren(ZelBaseNode& node)
{
    if (!isList(node))
        return false;
    // A name that is no number counts as 0 and follows the child that is.
    struct Child
    {
        int32_t number;
        bool isUnreadable;
        std::string name;
        // Compares the members in the order of their declaration, so moving one changes the
        // sorting. Numbers come first, which puts "10" after "9".
        auto operator<=>(const Child&) const = default;
    };
    std::vector<Child> children;
    for (const std::string& name : node.listChildNames()) {
        int32_t number = 0;
        const bool isUnreadable = parseWhole(name, number) != std::errc();
        children.push_back({isUnreadable ? 0 : number, isUnreadable, name});
    }
    std::sort(children.begin(), children.end());

    std::vector<Renaming> renamings;
    for (const Child& child : children)
        renamings.push_back({child.name, toDecimalString(uint64_t{renamings.size()})});
    return renameChildren(node, std::move(renamings));
}

// Place i of `order` holds the present number of the child that becomes i. For "0" to "2", the
// order {2, 0} turns "2" into "0" and "0" into "1"; "1" is left out, becomes "2" and is removed.
bool reorderEnumerationChildren(ZelBaseNode& node, std::span<const uint64_t> order)
{
    if (!isList(node))
        return false;
    std::set<uint64_t> listed;
    std::vector<Renaming> renamings;
    for (const uint64_t number : order) {
        const std::string name = toDecimalString(number);
        const bool exists = node.hasChild(name);
        // An enumeration refuses numbers that it lacks, while a collection skips them but keeps
        // their places free. Duplicates are refused in both.
        if ((node.isEnumeration() && !exists) || !listed.insert(number).second)
            return false;
        if (exists)
            renamings.push_back({name, toDecimalString(uint64_t{listed.size() - 1})});
    }
    // Children that are left out go behind the others, and are removed when these have their new names.
    std::vector<std::string> leftOut;
    for (const std::string& name : node.listChildNames()) {
        int32_t number = 0;
        // Names that can't be read throw here, before the first renaming, so the list is still
        // unchanged.
        const std::errc error = parseWhole(name, number);
        if (error == std::errc::result_out_of_range)
            throw std::out_of_range("stoi argument out of range");
        if (error != std::errc())
            throw std::invalid_argument("invalid stoi argument");
        // The sign is tested first, because -1 would turn into a huge unsigned number in the
        // look-up.
        if (number < 0 || !listed.contains(number)) {
            leftOut.push_back(toDecimalString(uint64_t{order.size() + leftOut.size()}));
            renamings.push_back({name, leftOut.back()});
        }
    }
    // An order that changes nothing succeeds even in a read-only file.
    if (leftOut.empty() && std::all_of(renamings.begin(), renamings.end(),
                                       [](const Renaming& renaming) { return renaming.from == renaming.to; }))
        return true;
    if (node.file()->isReadOnly())
        return false;

    bool isDone = renameChildren(node, std::move(renamings));
    // The names in leftOut belong to the right children only when all renamings have worked;
    // otherwise nothing may be removed by them.
    if (isDone)
        for (const std::string& name : leftOut)
            isDone &= node.removeChild(name);
    // Brings spare numbers and gaps from a broken-off renaming back into a plain count. The result
    // stays false.
    if (!isDone)
        renumberEnumerationChildren(node);
    return isDone;
}

// Reorders the children and then rewrites the stored links that lead below the node, since their
// paths hold the old numbers. The targets are noted as node objects beforehand, because these
// survive the renaming and the old paths don't.
bool reorderLinkedChildren(ZelBaseNode& node, std::span<const uint64_t> order)
{
    uint64_t next = 0;
    if (order.size() == node.getNumChildren() &&
        std::ranges::all_of(order, [&](uint64_t number) { return number == next++; }))
        return true;
    struct StoredLink
    {
        ZelBaseNode* holder;
        std::string name;
        const ZelBaseNode* target;
        bool hasMacros;
    };
    std::vector<StoredLink> links;
    walkNodes(*node.file()->root(), [&](ZelBaseNode& holder) {
        const auto add = [&](const std::string& name, const ZelBaseNode* target, bool hasMacros) {
            // Asks for the target's parent, as a link to the node itself keeps its path.
            if (target && target->parent() && target->parent()->isWithin(node.id()))
                links.push_back({&holder, name, target, hasMacros});
        };
        std::string path;
        for (const std::string& name : holder.listDatasetNames())
            if (readLinkDataset(holder, name, path))
                add(name, resolveLink(holder, path), path.starts_with("$("));
        // Older files hold the paths of these as plain text, which a link overrides.
        if (const auto* lookup = dynamic_cast<const ZelRepresentationLookupNode*>(&holder);
            lookup && !lookup->hasDataset("LookupDestination"))
            add("LookupDestination", lookup->findTarget(), false);
        return true;
    });
    // Room is reserved first, so that a failure there leaves the order untouched.
    if (!node.file()->reserveRoom() || !reorderEnumerationChildren(node, order))
        return false;
    return std::ranges::all_of(links, [](const StoredLink& link) {
        return writeLinkDataset(*link.holder, link.name,
                                makeLocationPath(*link.holder, link.target, false, link.hasMacros));
    });
}

} // namespace zel::container
