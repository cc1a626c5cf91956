/*
 * Ties the words for reflectance models to the node classes that store them, in one constant table
 * for specular and one for transmission models. findModelClass searches either table by the number
 * of a word. The assertions run while compiling, so a new model needs its row here and its class
 * in kNodeClasses before anything builds.
 */
#pragma once

#include <algorithm>
#include <string_view>

#include "base/model_enumerations.h"
#include "container/node_dispatch.h"

namespace zel::nodes {

// The reflectance models that files hold: each word of base/model_enumerations.h with its class of nodes, and
// with the first format version that has it.

struct SpecularModelClass
{
    base::SpecularModelTypeWords::Value type;
    std::string_view typeKey;
    container::Version firstVersion;
};
inline constexpr SpecularModelClass kSpecularModelClasses[] = {
    {base::SpecularModelTypeWords::Gaussian, container::ZelGaussianSpecularModelNode::key, {1, 0, 0}},
    {base::SpecularModelTypeWords::Phong, container::ZelPhongSpecularModelNode::key, {1, 0, 0}},
    {base::SpecularModelTypeWords::BlinnPhong, container::ZelBlinnPhongSpecularModelNode::key, {1, 0, 0}},
    {base::SpecularModelTypeWords::Ward, container::ZelWardSpecularModelNode::key, {1, 0, 0}},
    {base::SpecularModelTypeWords::CookTorrance, container::ZelCookTorranceSpecularModelNode::key, {1, 0, 0}},
    {base::SpecularModelTypeWords::GGX, container::ZelGGXSpecularModelNode::key, {1, 5, 0}},
};
// Only the counts are compared: six rows go with seven words.
static_assert(std::size(kSpecularModelClasses) == std::size(base::SpecularModelTypeWords::words) - 1,
              "every model but Gaussian2, which is never stored, has a class of nodes");

// Has no version, unlike the specular rows, so code that works on both tables can rely on type and
// typeKey alone.
struct TransmissionModelClass
{
    base::TransmissionModelTypeWords::Value type;
    std::string_view typeKey;
};
inline constexpr TransmissionModelClass kTransmissionModelClasses[] = {
    {base::TransmissionModelTypeWords::RefractiveDirac,
     container::ZelRefractiveDiracTransmissionModelNode::key},
    {base::TransmissionModelTypeWords::NonRefractiveDirac,
     container::ZelNonRefractiveDiracTransmissionModelNode::key},
    {base::TransmissionModelTypeWords::GGX, container::ZelGGXTransmissionModelNode::key},
};

/// Whether the nodes of all these models are made as objects of their classes.
template <class Class, size_t count>
constexpr bool haveNodes(const Class (&classes)[count])
{
    // The inner lambda takes a NodeClasses object just to deduce the list Own from its type. The
    // fold then compares the key of each class with that of the row, and a single row without a
    // match makes the whole answer false.
    return std::ranges::all_of(classes, [](const Class& model) {
        return [&]<class... Own>(container::NodeClasses<Own...>) {
            return ((std::string_view(Own::key) == model.typeKey) || ...);
        }(container::kNodeClasses);
    });
}
static_assert(haveNodes(kSpecularModelClasses) && haveNodes(kTransmissionModelClasses),
              "container/node_dispatch.h lists every class of nodes");

/// Null for a model that files don't hold.
template <class Class, size_t count>
constexpr const Class* findModelClass(const Class (&classes)[count], int32_t type)
{
    // The number is compared as it is, so one outside the enumeration is no error but gives null,
    // as Gaussian2 does in the specular table.
    for (const Class& candidate : classes)
        if (candidate.type == type)
            return &candidate;
    return nullptr;
}

} // namespace zel::nodes
