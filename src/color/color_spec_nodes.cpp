/*
 * Turns Zel file nodes into color specifications and back, with the file's color spec cache, keyed
 * by node path, shared by both directions. Reading takes the cached object if there is one, or
 * else parses the node as spectral or as channels with a projection, spectra and matrices. Writing
 * looks for a node in the cache, then for one under the color spec group that says the same, and
 * creates one only when both fail. A write that fails midway is undone, and the cache learns of a
 * node only after it is complete.
 */
#include "color/color_spec_nodes.h"

#include "base/logging.h"
#include "color/named_color_matrices.h"
#include "color/projection_nodes.h"
#include "color/spectrum_nodes.h"
#include "container/material_node.h"
#include "container/zel_file.h"
#include "nodes/color_spec_datasets.h"
#include "nodes/resource_nodes.h"

namespace zel::color {

namespace {

using base::ColorSpecType;
using container::Version;
using container::ZelColorSpecNode;
using container::ZelFile;

constexpr char kType[] = "Type";
constexpr char kWavelengths[] = "Wavelengths";

/// The name before the number that kept it apart from others.
std::string specNameOf(const ZelColorSpecNode& node)
{
    // Cuts at the first underscore, so "custom_2" gives "custom". Without an underscore, find
    // returns npos and the whole name stays.
    return node.name().substr(0, node.name().find('_'));
}

ColorSpecPointer readSpectral(const ZelColorSpecNode& node)
{
    const std::vector<float> wavelengths = nodes::readFloatList(node, kWavelengths);
    // Only a warning: the specification is still made, with no wavelengths.
    if (wavelengths.empty())
        ZEL_LOG(base::zelLogger, Warning,
                "Invalid spectral color spec '"
                    << node.name() << "' encountered in Zel file: Missing wavelengths specification.");
    return makeSpectralColorSpec(wavelengths, specNameOf(node));
}

/// `toXyz` leads from the projection's channels; what is kept leads from the canonical ones.
void insertXyzMatrix(SpectralReconstructionSpec& reconstruction, const SpectralProjectionSpec& projection,
                     const std::optional<base::Matrix3>& toXyz)
{
    // Only an invertible three-channel projection qualifies, and only if its canonical form isn't
    // already the default one, since the matrix would then lead from that projection to itself.
    // The inverse goes first in the chain: canonical channels to the projection's own, then those
    // to XYZ.
    if (toXyz && projection.getNumChannels() == 3 && projection.inverseMatrix() &&
        !projection.canonical()->isApprox(*defaultCanonicalProjection()))
        reconstruction.insertColorMatrix(defaultCanonicalProjection(),
                                         projection.inverseMatrix()->matrixConcatenate(
                                             std::make_shared<TrichromaticColorTransform>(*toXyz)),
                                         true);
}

ColorSpecPointer readNonSpectral(const ZelColorSpecNode& node)
{
    const std::string prefix = "Zel color spec '" + node.name() + "': ";
    // The matrices come before the projection because reading the projection takes the matrix to
    // XYZ.
    const NamedColorMatrices matrices = processColorMatrices(nodes::readColorMatrices(node), prefix);
    const ProjectionPointer projection = readProjectionFromNode(node, matrices.toXyz);

    SpectrumArray spectra = readSpectrumArray(node.find(nodes::kToSpectralMatrix));
    // One spectrum per channel is required: four spectra for a three-channel projection are
    // dropped with a warning, and reading goes on as if the node had none. An empty array isn't a
    // mismatch.
    if (!spectra.empty() && spectra.numSpectra() != projection->getNumChannels()) {
        ZEL_LOG(base::zelLogger, Warning,
                "Invalid color spec '"
                    << node.name()
                    << "' encountered in Zel file: Mismatch between number of primaries and size of "
                       "to-spectral matrix.");
        spectra = {};
    }
    SpectralReconstructionSpec reconstruction(std::move(spectra));
    insertXyzMatrix(reconstruction, *projection, matrices.toXyz);
    // An identity here changes nothing and passes silently. Any other matrix is reported, but
    // doesn't reach the result either.
    if (matrices.toSystem && *matrices.toSystem != base::kIdentityMatrix3)
        ZEL_LOG(
            base::zelLogger, Warning,
            prefix << "Unexpected system color matrix encountered (target color space unknown). Ignored.");
    return std::make_shared<NonSpectralColorSpec>(
        specNameOf(node), projection,
        std::make_shared<SpectralReconstructionSpec>(std::move(reconstruction)));
}

bool writeToNode(const SpectralColorSpec& spec, ZelColorSpecNode& node)
{
    const std::vector<float>& wavelengths = spec.wavelengths();
    // With no wavelengths the dataset is removed, so that a rewritten node doesn't keep its old
    // list. A failure in either step leaves the node half done, which writeOrUndo handles.
    return node.writeStringDataset(kType, {"Spectral"}) &&
           (wavelengths.empty()
                ? node.removeDataset(kWavelengths)
                : nodes::writeUntaggedDataset(node, kWavelengths, wavelengths.data(), {wavelengths.size()}));
}

bool writeToNode(const NonSpectralColorSpec& spec, ZelColorSpecNode& node)
{
    if (!node.removeDataset(kType) || !writeProjectionToNode(*spec.projection(), node))
        return false;
    const SpectralReconstructionSpec& reconstruction = *spec.reconstruction();
    // Default spectra aren't stored.
    if (!reconstruction.toSpectralMatrix().empty() && !reconstruction.isDefault()) {
        auto* spectra = node.findOrCreate(nodes::kToSpectralMatrix);
        if (!spectra || !writeSpectrumArray(*spectra, reconstruction.toSpectralMatrix()))
            return false;
    }
    // This matrix may be derived from the spectra instead of given, yet it is stored either way.
    // makeStoredForm accounts for that.
    if (const auto toXyz = spec.getMatrixToXyz()) {
        auto* matrices = node.findOrCreate(nodes::kColorMatrices);
        return matrices && nodes::writeUntaggedDataset(*matrices, "XYZ", toXyz->data(), {3, 3});
    }
    return true;
}

bool writeToNode(const ColorSpec& spec, ZelColorSpecNode& node)
{
    // The pointer cast asks, the reference cast insists: a specification of a third kind would
    // throw std::bad_cast.
    const auto* spectral = dynamic_cast<const SpectralColorSpec*>(&spec);
    const bool isWritten = spectral ? writeToNode(*spectral, node)
                                    : writeToNode(dynamic_cast<const NonSpectralColorSpec&>(spec), node);
    // The version is set only after a full write. Later searches compare it with the version they
    // are asked for and pass over newer nodes.
    if (isWritten)
        node.setVersion(spectral ? Version{1, 6, 1} : Version{1, 0, 0});
    return isWritten;
}

/// The specification as it will be read: a node also holds a matrix to XYZ that only followed from spectra.
ColorSpecPointer makeStoredForm(const ColorSpecPointer& spec)
{
    const auto* channels = dynamic_cast<const NonSpectralColorSpec*>(spec.get());
    if (!channels)
        return spec;
    // Works on a copy, as the reconstruction is shared with the caller's specification. Without
    // the added matrix, a specification could differ from its own node when read back, and each
    // write could add another node.
    SpectralReconstructionSpec reconstruction = *channels->reconstruction();
    insertXyzMatrix(reconstruction, *channels->projection(), channels->getMatrixToXyz());
    return std::make_shared<NonSpectralColorSpec>(
        spec->name(), channels->projection(),
        std::make_shared<SpectralReconstructionSpec>(std::move(reconstruction)));
}

/// Where a specification belongs: in a node that means the same, or else under a free name.
struct Place
{
    std::string name;
    ZelColorSpecNode* node = nullptr;
    // On a free name this may still hold the last one that didn't match, so it counts only when
    // `node` is set.
    ColorSpecPointer stored = nullptr; ///< what the node says so far
};

Place findPlace(const ColorSpec& spec, const container::ZelBaseNode& specs, const Version& version)
{
    const std::string name = spec.name().empty() ? "custom" : container::toChildName(spec.name());
    Place place{name};
    // Ends at a match or at the first name without a node, trying "custom", "custom_1", "custom_2"
    // and so on.
    for (int number = 1; (place.node = specs.getChild<ZelColorSpecNode>(place.name)); ++number) {
        // Spectra aren't fitted here, so that the search itself adds none to the comparison.
        place.stored = place.node->getVersion() <= version ? readColorSpec(place.node, false) : nullptr;
        if (place.stored && spec.equals(*place.stored))
            break;
        place.name = name + "_" + std::to_string(number);
    }
    return place;
}

/// Writes, or else calls `undo`.
template <class Undo>
bool writeOrUndo(const ColorSpec& spec, ZelColorSpecNode& node, Undo undo)
{
    try {
        if (writeToNode(spec, node))
            return true;
    } catch (...) {
        // The exception goes on to the caller, but only after the node is restored or removed.
        undo();
        throw;
    }
    undo();
    return false;
}

} // namespace

ColorSpecPointer readColorSpec(const ZelColorSpecNode* node, bool fitSpectra)
{
    if (!node || !node->parent())
        return nullptr;
    const std::string path = node->getPath();
    const auto known =
        std::dynamic_pointer_cast<const ColorSpec>(node->file()->findColorSpecCacheEntry(path));
    // Spectral specifications are parsed anew and returned without entering the cache. A cached
    // entry skips this test.
    if (!known && nodes::readColorSpecNodeType(*node) == ColorSpecType::Spectral)
        return readSpectral(*node);
    ColorSpecPointer spec = known ? known : readNonSpectral(*node);
    if (fitSpectra && !spec->canReconstructSpectra(false))
        spec = spec->withSpectralReconstruction({});
    // True after a first read and also after fitting, when the fitted specification replaces the
    // cached one.
    if (spec != known)
        node->file()->setColorSpecCacheEntry(path, spec);
    return spec;
}

ZelColorSpecNode* writeColorSpec(const ColorSpecPointer& spec, ZelFile& file, const Version& version)
{
    // A cached path alone isn't enough: it must still resolve to a color spec node, and one that
    // isn't too new for the requested version.
    if (const std::string path = file.findColorSpecCachePath(*spec); !path.empty())
        if (auto* node = dynamic_cast<ZelColorSpecNode*>(file.root()->resolveRelativePath(path));
            node && node->getVersion() <= version)
            return node;

    std::wstring reason;
    // Comes before the group is created, so a refused specification adds nothing to the file.
    if (!spec->isSupportedByFormatVersion(version, &reason)) {
        ZEL_LOG(base::zelLogger, Warning,
                "Color spec '" << spec->name() << "' not written to Zel file: " << reason);
        return nullptr;
    }
    auto* specs = file.root()->findOrCreate(container::kColorSpecs);
    if (!specs)
        return nullptr;

    const ColorSpecPointer storedForm = makeStoredForm(spec);
    auto [name, node, stored] = findPlace(*storedForm, *specs, version);
    bool isWritten;
    if (node) {
        // Equal but not identical means the node is rewritten with the new details, and `stored`
        // is what puts the old ones back on failure. The stored form serves for comparing only;
        // what gets written is `spec`.
        isWritten = storedForm->isIdentical(*stored) ||
                    writeOrUndo(*spec, *node, [&] { writeToNode(*stored, *node); });
    } else {
        node = dynamic_cast<ZelColorSpecNode*>(
            specs->createChild(name, ZelColorSpecNode::staticTypeKey(), false));
        isWritten = node && writeOrUndo(*spec, *node, [&] { specs->removeChild(name); });
    }
    if (!isWritten)
        return nullptr;
    // Caches the caller's own object, so that reading this node can give it back.
    file.setColorSpecCacheEntry(node->getPath(), spec);
    return node;
}

base::Matrix3 getColorSpecMatrixOfNode(const ZelColorSpecNode* node, const ColorSpec& target)
{
    const ColorSpecPointer spec = readColorSpec(node);
    return spec ? getTrichromaticConversionMatrix(*spec, target) : base::kIdentityMatrix3;
}

} // namespace zel::color
