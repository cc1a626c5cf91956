/*
 * Reads and writes the datasets that describe colour specifications. A node refers to a
 * specification by name, and that name is looked up below the root of its file. The type of a
 * specification depends on the version that wrote it, so for the specification itself
 * readColorSpecNodeType goes before the plain reading of "Type".
 */
#include "nodes/color_spec_datasets.h"

#include <algorithm>
#include <cmath>

#include "container/material_node.h"
#include "container/zel_file.h"
#include "nodes/stored_words.h"

namespace zel::nodes {

using base::ColorSpecType;
using container::Version;

ZelColorSpecNode* getReferencedColorSpecNode(const container::ZelBaseNode& node)
{
    std::string name;
    if (!node.file() || !node.readUtf8StringDataset("RColorSpec", name))
        return nullptr;
    const auto* specs = node.file()->root()->find(container::kColorSpecs);
    return specs ? specs->getChild<ZelColorSpecNode>(name) : nullptr;
}

ColorSpecType readColorSpecType(const container::ZelBaseNode& node, ColorSpecType otherwise)
{
    return readWord(node, "Type", otherwise);
}

ColorSpecType readColorSpecNodeType(const ZelColorSpecNode& spec)
{
    const Version version = spec.getVersion();
    // A specification without a version is read like a new one.
    if (!spec.hasVersion() || version >= Version{1, 6, 1})
        return readColorSpecType(spec);
    // With wavelengths stored, version 1.6.0 gives Spectral, while 1.5.0 gives NonSpectral
    // whatever it stores.
    return version == Version{1, 6, 0} && spec.getDatasetNumElements("Wavelengths") > 0
               ? ColorSpecType::Spectral
               : ColorSpecType::NonSpectral;
}

std::map<std::string, base::Matrix3> readColorMatrices(const ZelColorSpecNode& spec)
{
    std::map<std::string, base::Matrix3> matrices;
    if (const auto* group = spec.find(kColorMatrices))
        for (const std::string& name : group->listDatasetNames()) {
            // A matrix that can't be read or holds an infinity or NaN is left out; the others are
            // still returned.
            base::Matrix3 matrix;
            if (group->readFloatDataset(name, matrix.data(), matrix.size()) &&
                std::ranges::all_of(matrix, [](float value) { return std::isfinite(value); }))
                matrices.emplace(name, matrix);
        }
    return matrices;
}

bool writeUntaggedDataset(container::ZelBaseNode& node, const std::string& name, const float* values,
                          std::initializer_list<uint64_t> extents)
{
    if (!node.writeDataset(name, values, std::span(extents.begin(), extents.size())))
        return false;
    // Comes after the write, since a dataset that was there before may still have its tag.
    node.clearDatasetDataType(name);
    return true;
}

} // namespace zel::nodes
