/*
 * Decides which class a representation belongs to and which texts describe it. A name stored on
 * the node comes first, then the class of the representation around it if ancestors are searched,
 * then the class its type key implies, and last the end of that key. The display name is built on
 * this lookup, except for chunked data, and the description falls back to the display name.
 */
#include "nodes/representation_class.h"

#include <optional>

#include "base/text.h"
#include "container/node_paths.h"
#include "container/node_walk.h"
#include "nodes/representation_nodes.h"

namespace zel::nodes {
namespace {

using Class = RepresentationClass;

constexpr struct
{
    std::string_view typeKey;
    Class::Value implied;
} kImpliedClasses[] = {
    {container::ZelSvbrdfNode::key, Class::Svbrdf},
    {container::ZelCarpaintNode::key, Class::CarPaint},
    {container::ZelDfmfNode::key, Class::FactorizedBtf},
    {container::ZelDpvfNode::key, Class::FactorizedBtf},
    {container::ZelLayeredNode::key, Class::Layered},
    {container::ZelVolumetricRepresentationNode::key, Class::Volumetric},
};

/// The class that a representation names itself.
struct NamedClass
{
    // Without a value when the dataset could not be read, which sends the lookup on to the
    // ancestors and the type.
    std::optional<Class> value;
};

NamedClass readNamedClass(const ZelRepresentationNode& representation)
{
    std::wstring word;
    if (!representation.readWideStringDataset("RepresentationClass", word))
        return {};
    // The enumeration spells this class "CarPaint2", so the stored word has to be mapped by hand.
    // Comparisons with CarPaint2, such as the one that finds the size of a paint, depend on it.
    return {word == L"CPA2" ? Class::CarPaint2 : Class(word)}; // its first name
}

} // namespace

Class getImpliedRepresentationClass(const ZelRepresentationNode& representation)
{
    for (const auto& [typeKey, implied] : kImpliedClasses)
        if (representation.typeKey() == typeKey)
            return implied;
    return {};
}

Class getRepresentationClass(const ZelRepresentationNode& representation, bool searchAncestors)
{
    const auto readClass = [&] { return readNamedClass(representation); };
    if (const auto& named = representation.remember<NamedClass>(readClass).value)
        return *named;
    // The outer call also uses implied classes and type keys, so what is around a node outranks
    // the node's own type. A specular model that names nothing, inside an outermost SVBRDF node
    // that names nothing, comes out as Svbrdf.
    if (const auto* outer = searchAncestors ? representation.findAncestor<ZelRepresentationNode>() : nullptr)
        if (const Class around = getRepresentationClass(*outer, true); !around.empty())
            return around;
    if (const Class implied = getImpliedRepresentationClass(representation); !implied.empty())
        return implied;
    const std::string_view typeKey = representation.typeKey();
    // Keeps what follows the last dot, so "a.b.Foo" gives "Foo". Without a dot, rfind returns
    // npos, npos + 1 wraps to 0 and the whole key is used.
    return Class(base::narrowToWide(typeKey.substr(typeKey.rfind('.') + 1)));
}

Class collectLayerRepresentationClasses(const ZelRepresentationNode& representation)
{
    const ZelRepresentationNode& whole = *container::getTopRepresentation(representation);
    const auto* layering = container::findDescendant<container::ZelLayeringOperatorNode>(whole);
    const auto* layers = layering ? getOperandsEnumeration(*layering) : nullptr;
    // The base layer is the last operand, element 2 of three. A count of 0 skips the block, so
    // count - 1 cannot wrap around.
    if (const size_t count = layers ? layers->getNumChildren() : 0)
        if (const auto* base = layers->getElement(count - 1))
            if (const Class ofBase = getRepresentationClass(*base, false); !ofBase.empty())
                return ofBase;
    return getRepresentationClass(whole, false);
}

std::wstring getDisplayName(const ZelRepresentationNode& representation)
{
    if (dynamic_cast<const container::ZelChunkedDataNode*>(&representation)) {
        const RepresentationKind kind = getNodeKind(representation);
        return kind == RepresentationKind::FullMatrixFactorization ? L"BTF [Full Matrix Factorization]"
               : kind == RepresentationKind::PerViewFactorization  ? L"BTF [Per View Factorization]"
                                                                   : L"BTF";
    }
    const std::wstring& name = getRepresentationClass(representation, true).orEmptyWideString();
    // Only an SVBRDF node with a specular operand gets the bracketed model type, taken from the
    // first such operand.
    const auto* svbrdf = dynamic_cast<const container::ZelSvbrdfNode*>(&representation);
    const auto* specular = svbrdf ? findOperand<container::ZelSpecularModelNode>(*svbrdf) : nullptr;
    return specular ? name + L" [" + getModelType(*specular).orEmptyWideString() + L"]" : name;
}

std::wstring getRepresentationDescription(const ZelRepresentationNode& representation)
{
    std::wstring description;
    return representation.readWideStringDataset("RepresentationDescription", description)
               ? description
               : getDisplayName(representation);
}

} // namespace zel::nodes
