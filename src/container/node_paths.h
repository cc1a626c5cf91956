#pragma once

#include <string>
#include <string_view>

#include "container/node_classes.h"

namespace zel::container {

// Nodes refer to others by path. A stored path may begin with a macro such as "$(MATERIAL)", which stands for
// a node that is found from the one that holds the path, so that a material can be copied with its links.

/// Replaces the macros of a path that `holder` holds. False when one of them names nothing here; it then
/// stays in the path.
bool expandPathMacros(const ZelBaseNode& holder, std::string& path);

/// A path to `target` for `holder` to hold. It begins with "./" when `relativeToHolder` is set and the target
/// lies below the holder, else with the nearest macro on the way up when `useMacros` is set, else at the
/// root. Empty when there's no target.
std::string makeLocationPath(const ZelBaseNode& holder, const ZelBaseNode* target, bool relativeToHolder,
                             bool useMacros);

/// A text that is tagged as a path. Writing an empty path removes the dataset.
bool readLinkDataset(const ZelBaseNode& node, const std::string& name, std::string& path);
bool writeLinkDataset(ZelBaseNode& node, const std::string& name, const std::string& path);

/// The node to which a path leads that `node` holds, or null. One without separators names a child of `node`,
/// or "." itself; any other begins at the root.
ZelBaseNode* resolveLink(const ZelBaseNode& node, std::string path);
/// The same for a stored link, or for `defaultPath` when there is none.
ZelBaseNode* resolveLinkDataset(const ZelBaseNode& node, const std::string& name,
                                std::string_view defaultPath = {});

/// Links to shared nodes. A null `target` leaves the link as it is.
void setColorSpecLink(ZelBaseNode& node, const ZelBaseNode* target);
void setPreviewImageParametersLink(ZelBaseNode& node, const ZelBaseNode* target);

/// The outermost representation around the node, which may be the node itself; null outside representations.
const ZelRepresentationNode* getTopRepresentation(const ZelBaseNode& node);

/// The last node of the chain of successors that a library of `version` knows; the node itself when there is
/// none, and null only for null.
ZelBaseNode* getSupersedingNode(ZelBaseNode* node, const Version& version);

} // namespace zel::container
