/*
 * Reads and writes versions as datasets of three integers, collects what metadata nodes contain,
 * and lets a look-up node act for the representation that it leads to. A version equal to the
 * default is stored as no dataset at all, so the getter and setter of a class must name the same
 * default. Setting a representation's version can also raise those around it. Look-up nodes hand
 * versions on to whatever findTarget answers.
 */
#include "container/node_classes.h"

#include <algorithm>
#include <set>

#include "container/format_version.h"
#include "container/node_paths.h"
#include "container/zel_file.h"

namespace zel::container {
namespace {

constexpr char kVersionName[] = "Version";

/// Stores the version, or removes the dataset for the one that its absence means.
void storeVersion(ZelBaseNode& node, const Version& version, const Version& whenAbsent)
{
    // After setting the default, hasVersion() is therefore false, though getVersion() answers what
    // was set.
    if (version == whenAbsent)
        node.removeDataset(kVersionName);
    else
        node.writeInt32Triple(kVersionName, std::array{version.major, version.minor, version.revision});
}

} // namespace

const std::vector<std::string>& ZelMetaDataNode::getPropertyNames() const
{
    return propertyNames_.get(*settings_, [this] { return listDatasetNames(); });
}

// Children of other classes are left out. The list is kept until the next write; the nodes in it
// belong to the file.
const std::vector<ZelMetaDataNode*>& ZelMetaDataNode::getSubDocuments() const
{
    return subDocuments_.get(*settings_, [this] {
        std::vector<ZelMetaDataNode*> documents;
        for (size_t i = 0; i < getNumChildren(); ++i)
            if (auto* document = dynamic_cast<ZelMetaDataNode*>(getChildByIndex(i)))
                documents.push_back(document);
        return documents;
    });
}

bool ZelVersionedNode::hasVersion() const
{
    return hasDataset(kVersionName);
}

Version ZelVersionedNode::getVersion() const
{
    return readVersionDataset(*this, kVersionName).value_or(Version{1, 0, 0});
}

void ZelVersionedNode::setVersion(const Version& version)
{
    storeVersion(*this, version, {1, 0, 0});
}

bool ZelRepresentationNode::hasVersion() const
{
    return hasDataset(kVersionName);
}

Version ZelRepresentationNode::getVersion() const
{
    return readVersionDataset(*this, kVersionName).value_or(Version());
}

void ZelRepresentationNode::setVersion(const Version& version, bool propagate, bool updateFileVersion)
{
    storeVersion(*this, version, {});
    // The nearest representation above is raised but never lowered: setting 1.2.0 lifts an outer
    // 1.1.0 to 1.2.0 and leaves 1.5.0 alone. It passes the version on in turn, with
    // updateFileVersion off, so the file's version is updated once, after the whole chain.
    if (auto* outer = propagate ? findAncestor<ZelRepresentationNode>() : nullptr)
        outer->setVersion(std::max(version, outer->getVersion()), true, false);
    if (updateFileVersion)
        file()->updateFileVersion();
}

ZelRepresentationNode* ZelRepresentationLookupNode::findTarget() const
{
    std::set<ObjectInfo::Id> passed;
    const ZelRepresentationLookupNode* lookup = this;
    // Look-ups may lead to further look-ups. A group met a second time means a circle, as when A
    // leads to B and B back to A, and the answer is null.
    while (passed.insert(lookup->id()).second) {
        auto* target = dynamic_cast<ZelRepresentationNode*>(resolveLinkDataset(*lookup, "LookupDestination"));
        // Older files hold the path as plain text.
        for (const char* name : {"Source", "LookupDestinations"}) {
            std::string path;
            // The first text that isn't empty decides, even if its path leads nowhere. Paths count
            // from the root, not from the look-up.
            if (!target && lookup->readLatin1StringDataset(name, path) && !path.empty()) {
                target = dynamic_cast<ZelRepresentationNode*>(file()->root()->resolveRelativePath(path));
                break;
            }
        }
        // Ends the walk at a representation that is no look-up, or with null when nothing was
        // found.
        lookup = dynamic_cast<const ZelRepresentationLookupNode*>(target);
        if (!lookup)
            return target;
    }
    return nullptr;
}

Version ZelRepresentationLookupNode::getVersion() const
{
    const ZelRepresentationNode* target = findTarget();
    return target ? target->getVersion() : Version();
}

// Without a target nothing is stored, and getVersion() goes on answering the default.
void ZelRepresentationLookupNode::setVersion(const Version& version, bool propagate, bool updateFileVersion)
{
    if (ZelRepresentationNode* target = findTarget())
        target->setVersion(version, propagate, updateFileVersion);
}

} // namespace zel::container
