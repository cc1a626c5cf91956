/*
 * Builds a small GGX material directly as a tree of items, without a file to read. A transparency
 * filter holds an addition, which holds a diffuse and a specular model.
 */
#pragma once

#include "items/made_resource.h"
#include "items/representation_item.h"

namespace zel::convert {

using items::RepresentationKind;
using items::ZelRepresentationItem;
using P = items::RepresentationParameter;

// The parent owns the new part. The returned pointer only refers to it and is valid as long as the
// parent keeps it.
inline ZelRepresentationItem* appendPart(ZelRepresentationItem& item, RepresentationKind kind,
                                         std::map<std::string, items::ItemParameterValue, std::less<>> words)
{
    auto* part = item.appendChild(std::make_unique<ZelRepresentationItem>(kind, container::Version{1, 9, 0}));
    part->parameters = std::move(words);
    return part;
}

/// A GGX material in memory, which keeps no parameter: all have their defaults.
struct MadeMaterial
{
    // Has to stay the first member: members are initialized in the order of their declaration, and
    // the parts below are appended to this item. It owns them all, so the other pointers end with
    // it.
    std::unique_ptr<ZelRepresentationItem> item = std::make_unique<ZelRepresentationItem>(
        RepresentationKind::TransparencyFilter, container::Version{1, 9, 0});
    ZelRepresentationItem* svbrdf = appendPart(*item, RepresentationKind::AdditionOperator, {});
    ZelRepresentationItem* diffuse =
        appendPart(*svbrdf, RepresentationKind::DiffuseModel, {{"Model", L"Lambert"}});
    ZelRepresentationItem* specular = appendPart(*svbrdf, RepresentationKind::SpecularModel,
                                                 {{"Model", L"GGX"},
                                                  {"Fresnel", true},
                                                  {"FresnelVariant", L"Schlick1994"},
                                                  {"Normalized", true},
                                                  {"Anisotropic", false}});

    MadeMaterial() { item->representationClass = items::RepresentationClass::Svbrdf; }
};

} // namespace zel::convert
