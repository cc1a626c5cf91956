#pragma once

#include <vector>

#include "base/model_enumerations.h"
#include "container/node_classes.h"
#include "items/representation_item.h"

namespace zel::items {

// What classification asks about representations. Each question has the same answer type for a node of a file
// and for an item in memory, so that the rules have one body for both.

/// A representation with all those below it by their kinds, found in one walk.
template <class Representation>
class RepresentationParts
{
public:
    explicit RepresentationParts(Representation& whole);

    Representation& whole() const { return *parts_.front().representation; }
    RepresentationKind kindOfWhole() const { return parts_.front().kind; }
    bool has(RepresentationKind kind) const;
    /// The whole if it is of that kind, or else the only one below it. Null when there is none, or several.
    Representation* findSingle(RepresentationKind kind) const;

private:
    struct Part
    {
        RepresentationKind kind;
        Representation* representation;
    };
    std::vector<Part> parts_; ///< the whole first
};

using NodeParts = RepresentationParts<const container::ZelRepresentationNode>;
using ItemParts = RepresentationParts<ZelRepresentationItem>;
extern template class RepresentationParts<const container::ZelRepresentationNode>;
extern template class RepresentationParts<ZelRepresentationItem>;

struct SpecularModel
{
    base::SpecularModelType type;
    base::SpecularModelVariant variant;
    int32_t numLobes;
    bool isAnisotropic, hasFresnel;
    base::FresnelVariant fresnelVariant;
};
/// The type alone, which takes no reading from the file.
base::SpecularModelType typeOfSpecularModel(const container::ZelRepresentationNode& model);
base::SpecularModelType typeOfSpecularModel(ZelRepresentationItem& model);
SpecularModel describeSpecularModel(const container::ZelRepresentationNode& model);
SpecularModel describeSpecularModel(ZelRepresentationItem& model);

struct TransmissionModel
{
    base::TransmissionModelType type;
    base::TransmissionModelVariant variant;
    base::FresnelVariant fresnelVariant;
};
TransmissionModel describeTransmissionModel(const container::ZelRepresentationNode& model);
TransmissionModel describeTransmissionModel(ZelRepresentationItem& model);

struct ClearCoat
{
    bool refracts;
    base::TransmissionModelVariant variant;
};
ClearCoat describeClearCoat(const container::ZelRepresentationNode& filter);
ClearCoat describeClearCoat(ZelRepresentationItem& filter);

bool isLambert(const container::ZelRepresentationNode& diffuseModel);
bool isLambert(ZelRepresentationItem& diffuseModel);
bool isCharlieSheen(const container::ZelRepresentationNode& sheenModel);
bool isCharlieSheen(ZelRepresentationItem& sheenModel);
bool isHenyeyGreenstein(const container::ZelRepresentationNode& volume);
bool isHenyeyGreenstein(ZelRepresentationItem& volume);

/// False for a missing parameter.
bool hasSeveralTexels(const container::ZelRepresentationNode& model, RepresentationParameter parameter);
bool hasSeveralTexels(ZelRepresentationItem& model, RepresentationParameter parameter);
/// Whether an energy compensation scales the specular model by another amount than that model's own.
bool hasOtherSpecularAmount(const container::ZelRepresentationNode& compensation,
                            const container::ZelRepresentationNode& specularModel);
bool hasOtherSpecularAmount(ZelRepresentationItem& compensation, ZelRepresentationItem& specularModel);

/// The kind of the operator whose operand this is; `Other` when there is none.
RepresentationKind getOperatorKind(const container::ZelRepresentationNode& operand);
RepresentationKind getOperatorKind(ZelRepresentationItem& operand);
/// Of a layering operator. Null for a layer that is missing or no representation.
std::vector<const container::ZelRepresentationNode*>
listLayers(const container::ZelRepresentationNode& layering);
std::vector<ZelRepresentationItem*> listLayers(ZelRepresentationItem& layering);

} // namespace zel::items
