/*
 * Turns links between nodes into stored text and back. To store one, makeLocationPath climbs from
 * the target towards the root, and writeLinkDataset saves the path with a tag. To follow one,
 * readLinkDataset insists on that tag, and resolveLink expands the macros and looks the path up.
 * Both directions read kMacros from the holder of the link, so the same macro can mean another
 * node in another holder.
 */
#include "container/node_paths.h"

#include <set>

#include "container/format_version.h"
#include "container/material_node.h"
#include "container/zel_file.h"

namespace zel::container {
namespace {

const ZelBaseNode* findRoot(const ZelBaseNode& holder)
{
    return holder.file()->root();
}

const ZelBaseNode* findMaterial(const ZelBaseNode& holder)
{
    return holder.findSelfOrAncestor<ZelMaterialNode>();
}
const ZelBaseNode* findRepresentation(const ZelBaseNode& holder)
{
    return holder.findSelfOrAncestor<ZelRepresentationNode>();
}
const ZelBaseNode* findTopRepresentation(const ZelBaseNode& holder)
{
    return getTopRepresentation(holder);
}

/// A macro stands for the child of that name of an anchor, or for the anchor itself. The nearest one that
/// fits a path is taken, and of two that fit the same node the first.
constexpr struct
{
    std::string_view text;
    const ZelBaseNode* (*findAnchor)(const ZelBaseNode& holder);
    std::string_view child;
} kMacros[] = {
    {"$(COLORSPECS)", findRoot, kColorSpecs.name},
    {"$(DEVICESPECS)", findRoot, kDeviceSpecs.name},
    {"$(MATERIALS)", findRoot, kMaterials.name},
    {"$(MATERIAL)", findMaterial, {}},
    {"$(MATERIAL_RESOURCES)", findMaterial, kResources.name},
    {"$(MATERIAL_REPRESENTATIONS)", findMaterial, kRepresentations.name},
    {"$(REPRESENTATION)", findRepresentation, {}},
    {"$(TOP_REPRESENTATION)", findTopRepresentation, {}},
};

void setLink(ZelBaseNode& node, const std::string& name, const ZelBaseNode* target)
{
    if (target)
        writeLinkDataset(node, name, makeLocationPath(node, target, false, true));
}

} // namespace

bool expandPathMacros(const ZelBaseNode& holder, std::string& path)
{
    bool allExpanded = true;
    for (const auto& [text, findAnchor, child] : kMacros) {
        // The closing bracket is part of the text, so "$(MATERIAL)" isn't found within
        // "$(MATERIALS)".
        size_t position = path.find(text);
        if (position == path.npos)
            continue;
        const ZelBaseNode* anchor = findAnchor(holder);
        if (!anchor) {
            allExpanded = false;
            continue;
        }
        std::string expansion = anchor->getPath();
        if (!child.empty())
            expansion.append("/").append(child);
        // The search goes on behind the inserted text, so a node whose own name contains the macro
        // can't keep the loop going.
        for (; position != path.npos; position = path.find(text, position + expansion.size()))
            path.replace(position, text.size(), expansion);
    }
    return allExpanded;
}

std::string makeLocationPath(const ZelBaseNode& holder, const ZelBaseNode* target, bool relativeToHolder,
                             bool useMacros)
{
    std::string path;
    // The root has no parent and ends the loop without adding its name, so a root target gives an
    // empty path.
    for (const ZelBaseNode* node = target; node && node->parent(); node = node->parent()) {
        if (relativeToHolder && node == &holder)
            return "." + path;
        // A null anchor matches nothing, as neither the node nor its parent is null here. For a
        // holder in a material and a target "r" in that material's kResources child, the first
        // step makes "/r" and the second returns "$(MATERIAL_RESOURCES)/r", before "$(MATERIAL)"
        // could fit.
        if (useMacros)
            for (const auto& [text, findAnchor, child] : kMacros)
                if (child.empty() ? node == findAnchor(holder)
                                  : node->name() == child && node->parent() == findAnchor(holder))
                    return std::string(text) + path;
        path = "/" + node->name() + path;
    }
    return path;
}

bool readLinkDataset(const ZelBaseNode& node, const std::string& name, std::string& path)
{
    // A text without the tag counts as no link, and its path is cleared so that no caller uses it.
    if (node.readLatin1StringDataset(name, path) && node.getDatasetDataType(name) == DatasetDataType::Link)
        return true;
    path.clear();
    return false;
}

bool writeLinkDataset(ZelBaseNode& node, const std::string& name, const std::string& path)
{
    if (path.empty())
        return node.removeDataset(name);
    return node.writeStringDataset(name, {path}) && node.setDatasetDataType(name, DatasetDataType::Link);
}

ZelBaseNode* resolveLinkDataset(const ZelBaseNode& node, const std::string& name,
                                std::string_view defaultPath)
{
    std::string path;
    if (!readLinkDataset(node, name, path))
        path = defaultPath;
    return resolveLink(node, std::move(path));
}

ZelBaseNode* resolveLink(const ZelBaseNode& node, std::string path)
{
    if (path.empty())
        return nullptr;
    expandPathMacros(node, path);
    // Ask this after the expansion: "$(MATERIAL)" has no separator, but the path that replaces it
    // does. A macro that couldn't be expanded is looked up as it stands.
    const bool isName = path.find_first_of("/\\") == path.npos;
    return (isName ? node : *node.file()->root()).resolveRelativePath(path);
}

void setColorSpecLink(ZelBaseNode& node, const ZelBaseNode* target)
{
    setLink(node, "ColorSpec", target);
}

void setPreviewImageParametersLink(ZelBaseNode& node, const ZelBaseNode* target)
{
    setLink(node, "PreviewImageParameters", target);
}

const ZelRepresentationNode* getTopRepresentation(const ZelBaseNode& node)
{
    const auto* top = node.findSelfOrAncestor<ZelRepresentationNode>();
    while (const auto* outer = top ? top->findAncestor<ZelRepresentationNode>() : nullptr)
        top = outer;
    return top;
}

ZelBaseNode* getSupersedingNode(ZelBaseNode* node, const Version& version)
{
    std::set<ObjectInfo::Id> passed;
    while (node) {
        passed.insert(node->id());
        // With version 1.3 and a chain a, b (needs 1.2), c (needs 1.5) the answer is b. A
        // successor without a readable MinSDKVersion ends the chain too, and `passed` ends one
        // that runs in a circle.
        ZelBaseNode* next = resolveLinkDataset(*node, "NodeSupersededBy");
        const auto required = next ? readVersionDataset(*next, "MinSDKVersion") : std::nullopt;
        if (!required || *required > version || passed.contains(next->id()))
            break;
        node = next;
    }
    return node;
}

} // namespace zel::container
