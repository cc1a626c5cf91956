/*
 * Reads a version from three stored integers, turns versions into text and judges whether a file
 * of a given version can be used. The judgement throws for files that are refused outright and
 * only logs old ones, so a normal return doesn't mean that the version is current.
 */
#include "container/format_version.h"

#include <stdexcept>

#include "base/logging.h"

namespace zel::container {

std::optional<Version> readVersionDataset(const GroupValues& group, const std::string& name)
{
    int32_t numbers[3];
    if (!group.readIntDataset(name, numbers, 3))
        return {};
    return Version{numbers[0], numbers[1], numbers[2]};
}

std::string versionToString(const Version& version, bool withRevision)
{
    std::string text = std::to_string(version.major) + "." + std::to_string(version.minor);
    return withRevision ? text + "." + std::to_string(version.revision) : text;
}

void judgeFileVersion(const Version& version)
{
    // This test comes first because 0.0.0 would also pass as too old further down, where it would
    // only be logged.
    if (isUnversioned(version))
        throw std::runtime_error("Unversioned Zel files are not supported anymore!");
    if (version > sdkRepresentationVersion)
        throw std::runtime_error("File has unsupported Zel version " + versionToString(version, true) +
                                 "! (The highest fully-supported Zel version is " +
                                 versionToString(sdkRepresentationVersion, true) + ")");
    // Neither branch throws: 0.5.3 is logged as an error, 0.6.0 as a warning, and 1.0.0 goes
    // unmentioned.
    if (isFileVersionTooOld(version))
        ZEL_LOG(base::zelLogger, Error,
                "File has unsupported Zel version " << versionToString(version, false)
                                                    << "! (The current Zel version is 1.x)");
    else if (version.major < 1)
        ZEL_LOG(base::zelLogger, Warning,
                "File has deprecated Zel version " << versionToString(version, false)
                                                   << " (The current Zel version is 1.x)");
}

} // namespace zel::container
