/*
 * Builds the matrix that takes the channels of a representation to a target color specification by
 * way of spectra. The source first takes on spectra that the file stores for the same channels. If
 * it still can't reconstruct any, example spectra come from the material or, where those are too
 * few, from a simulation with the CPU decoder. Examples whose colours span fewer than three
 * dimensions are topped up with reference spectra before they are used.
 */
#include "measurement/spectralization.h"

#include <Eigen/LU>

#include "base/logging.h"
#include "color/color_spec_nodes.h"
#include "color/spectral_reconstruction.h"
#include "color/spectral_resampling.h"
#include "color/spectrum_nodes.h"
#include "container/material_node.h"
#include "decode/cpu/decoder_registry.h"
#include "items/format_version_rules.h"
#include "measurement/example_spectra.h"
#include "nodes/resource_listing.h"
#include "nodes/resource_nodes.h"
#include "nodes/spectral_range.h"

namespace zel::measurement {

using color::DoubleMatrix;
using color::NonSpectralColorSpec;
using color::SpectrumArray;
using container::ZelRepresentationNode;

namespace {

using SourcePointer = std::shared_ptr<const NonSpectralColorSpec>;

/// Null unless all colour textures of the representation have the same one.
const container::ZelColorSpecNode* findSharedColorSpec(const ZelRepresentationNode& representation)
{
    const container::ZelColorSpecNode* shared = nullptr;
    for (const auto* resource : nodes::resolveResourceLookup(representation)) {
        const auto* own = nodes::findColorSpecOfColors(*resource);
        // Nodes are compared by address, so two nodes with equal content count as different.
        // Resources without a specification of their own have no say.
        if (own && shared && own != shared)
            return nullptr;
        if (own)
            shared = own;
    }
    return shared;
}

/// The source with the spectra that the file knows for the same channels, if there are any.
SourcePointer adoptStoredSpectra(const SourcePointer& source, const ZelRepresentationNode& representation)
{
    const auto stored = std::dynamic_pointer_cast<const NonSpectralColorSpec>(
        color::readColorSpec(findSharedColorSpec(representation), false));
    if (!stored || !stored->canReconstructSpectra(true))
        return source;
    // With equal projections the stored specification can take the place of the source as a whole.
    if (stored->projection()->equals(*source->projection()))
        return stored;
    // Only the canonical projections agree here, so the source keeps its name and projection and
    // borrows just the reconstruction.
    if (stored->projection()->canonical()->equals(*source->projection()->canonical()))
        return std::make_shared<NonSpectralColorSpec>(source->name(), source->projection(),
                                                      stored->reconstruction());
    return source;
}

SpectrumArray onlyUsable(SpectrumArray spectra)
{
    spectra.values = color::usableSpectra(spectra.values.cast<double>()).cast<float>();
    return spectra;
}

/// Nothing where the representation has no spectral data or can't be evaluated.
std::optional<SpectrumArray> simulateSpectra(ZelRepresentationNode& representation)
{
    const auto range = nodes::readRepresentationSpectralData(representation, false);
    if (!range || !decode::isRepresentationSupportedByCPUDecoder(&representation))
        return {};
    ZEL_LOG(base::engineLogger, Info,
            "Computing example spectra for spectralization transform using CPU decoder");
    constexpr uint32_t kMaxWavelengths = 1024; // files name any number
    // There is one step less than there are wavelengths: 31 of them from 400 to 700 make 30 steps
    // of 10, and a count of 5000 is cut down to 1023 steps.
    const float numSteps = static_cast<float>(std::min(range->count, kMaxWavelengths) - 1);
    auto spectra = computeExampleSpectra(
        representation, color::makeWavelengthGrid(range->minimum, range->maximum,
                                                  (range->maximum - range->minimum) / numSteps));
    // A failure is only logged. The empty result lets findExampleSpectra go on with the spectra it
    // has.
    if (!spectra)
        ZEL_LOG(base::engineLogger, Error, "Computation of example spectra failed!");
    return spectra;
}

SpectrumArray findExampleSpectra(ZelRepresentationNode& representation)
{
    const auto* material = representation.findAncestor<container::ZelMaterialNode>();
    SpectrumArray spectra = onlyUsable(
        color::readSpectrumArray(material ? material->find(container::kExampleReflectanceSpectra) : nullptr));
    // Fewer than three spectra can't span the three dimensions of colour. Simulated spectra
    // replace the stored ones and don't join them; when there are none, the stored ones stay.
    if (spectra.numSpectra() < 3)
        if (auto simulated = simulateSpectra(representation))
            spectra = onlyUsable(std::move(*simulated));
    completeExampleSpectraRank(spectra);
    return spectra;
}

} // namespace

// Appends reference spectra until the colours of the examples span all three dimensions of XYZ.
// Greys alone, for instance, have proportional colours and so rank 1, which calls for two
// references. Nothing changes when the rank is 0 or already 3.
void completeExampleSpectraRank(SpectrumArray& spectra)
{
    const auto toXyz = color::defaultXyzColorSpec()->createTransformFromSpectra(
        spectra.wavelengths, color::SpectralResampling::CommonGrid);
    if (!toXyz || spectra.empty())
        return;
    const color::FloatMatrix projection = color::computeTransformMatrix(*toXyz);
    // Returns a matrix of its own. An Eigen product expression would still refer to its operands,
    // and the cast passed in further down is a temporary.
    const auto getColors = [&](const color::FloatMatrix& values) {
        return Eigen::Matrix<float, Eigen::Dynamic, 3>(values * projection);
    };
    using Solver = Eigen::FullPivLU<Eigen::Matrix3f>;

    const auto colors = getColors(spectra.values);
    // Has the same rank as the colours in exact arithmetic, but stays 3 x 3 however many spectra
    // there are.
    Eigen::Matrix3f moments = colors.transpose() * colors;
    Eigen::Index rank = Solver(moments).rank();
    if (rank == 0 || rank == 3)
        return;
    const DoubleMatrix references =
        color::makeExampleSpectraSet(spectra.wavelengths, color::ExampleSpectra::Reflectances);
    const auto referenceColors = getColors(references.cast<float>());
    // The moments as they would be with reference i among the colours. One more row raises the
    // rank by one at most, hence a round of the loop below for each missing dimension.
    const auto momentsWith = [&](Eigen::Index i) -> Eigen::Matrix3f {
        return moments + referenceColors.row(i).transpose() * referenceColors.row(i);
    };
    std::vector<Eigen::Index> chosen;
    for (; rank < 3; ++rank) {
        // The one that makes the matrix easiest to invert, as far as its rank allows that.
        std::optional<Eigen::Index> best;
        float bestCondition = 0;
        for (Eigen::Index i = 0; i < references.rows(); ++i) {
            const Solver solver(momentsWith(i));
            // A reference whose colour lies within the span reached so far doesn't raise the rank
            // and is passed over.
            if (solver.rank() > rank && solver.rcond() > bestCondition) {
                best = i;
                bestCondition = solver.rcond();
            }
        }
        // Leaves the spectra untouched, even if an earlier round has chosen a reference.
        if (!best)
            return;
        // The next round builds on this choice and looks for the dimension that is still missing.
        moments = momentsWith(*best);
        chosen.push_back(*best);
    }
    constexpr double kWeight = 0.25;
    // The references were made for the same wavelengths, so their columns line up with those of
    // the examples. kWeight has no part in the choice above.
    spectra.values =
        color::appendScaledSpectra(spectra.values.cast<double>(), references(chosen, Eigen::all), kWeight)
            .cast<float>();
}

color::MatrixColorTransformPointer makeSpectralizationTransform(ZelRepresentationNode& representation,
                                                                const SourcePointer& source,
                                                                const color::ColorSpec& target)
{
    if (!items::isRepresentationVersionSupported(representation))
        return nullptr;
    color::ColorSpecPointer known = adoptStoredSpectra(source, representation);
    // Examples are looked for only when they are needed, since finding them can mean a whole
    // simulation.
    if (!known->canReconstructSpectra(true))
        known = known->withSpectralReconstruction(findExampleSpectra(representation));
    // The result is also null when there is no way to the target or when the transform isn't a
    // matrix.
    return std::dynamic_pointer_cast<const color::MatrixColorTransform>(known->createTransformTo(target));
}

} // namespace zel::measurement
