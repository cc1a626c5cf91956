#pragma once

#include <optional>
#include <string>

#include "container/group_values.h"
#include "container/version.h"

namespace zel::container {

/// The version that a dataset of three numbers holds.
std::optional<Version> readVersionDataset(const GroupValues& group, const std::string& name);

/// "1.9", or "1.9.0" with the revision.
std::string versionToString(const Version& version, bool withRevision);

/// A file or part without a version has 0.0.0 or less.
inline bool isUnversioned(const Version& version)
{
    return version <= Version{0, 0, 0};
}
/// Below 0.6: a file that loads, but is refused afterwards.
inline bool isFileVersionTooOld(const Version& version)
{
    return version.major < 1 && version.minor < 6;
}

/// Throws std::runtime_error for an unversioned file and for one from a later library. Files below 1.0 are
/// logged.
void judgeFileVersion(const Version& version);

} // namespace zel::container
