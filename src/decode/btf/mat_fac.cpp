/*
 * Fills a MatFac from a stored representation: the matrix to the target's colours, the flip, the
 * variant, the direction counts and a look-up table each for views and lights. The colours are
 * settled first, so that a refusal comes before the direction tables are loaded or stored. The
 * loaders of the factors rely on the counts set here.
 */
#include "decode/btf/mat_fac.h"

#include <algorithm>

#include "base/logging.h"
#include "base/task_progress.h"
#include "color/color_spec_nodes.h"
#include "decode/directions/stored_tables.h"
#include "decode/target/decoder_base.h"
#include "nodes/chunk_table.h"
#include "nodes/legacy_layouts.h"
#include "nodes/representation_class.h"
#include "nodes/representation_nodes.h"
#include "nodes/resource_nodes.h"

namespace zel::decode {
namespace {

using nodes::ZelChunkedDataNode;

/// The channels of files that don't say what theirs are, in linear sRGB.
constexpr base::Matrix3 kYuvToRgb = {1, 1, 1, 0, -0.21482f, 2.12798f, 1.28033f, -0.38059f, 0};

// Keeps the order of the records, so that a sample has the same index as its view or light.
template <class Record>
std::vector<DiskPoint> projectDirections(const std::vector<Record>& records)
{
    std::vector<DiskPoint> points(records.size());
    std::ranges::transform(records, points.begin(),
                           [](const Record& record) { return projectToUnitDisk(record.theta, record.phi); });
    return points;
}

// Each table gets half of the progress: a start of 0.0 reports from 0 to 0.5, and one of 0.5 from
// there to 1.
HemisphereLUTPointer loadTable(HemisphereLerpLUT table, ZelChunkedDataNode& representation, const char* name,
                               base::ProgressListener* listener, double start)
{
    return loadHemisphereLerpLUT(std::move(table), nodes::getOrCreateHemisphereLUTCollection(representation),
                                 name, base::SubProgress(listener, start, start + 0.5).listener());
}

/// Nothing when the file doesn't say what the colours are.
std::optional<base::Matrix3> findDecorrelatingTransform(const ZelChunkedDataNode& representation,
                                                        const container::ZelResourceNode& data,
                                                        const color::ColorSpec& target)
{
    // A spec named YUV settles the matrix by itself; the stored transform isn't consulted then.
    const auto* spec = nodes::findColorSpecNode(data);
    if (spec && base::equalsIgnoringCase(spec->name(), "YUV"))
        return color::getColorSpecMatrixOfNode(spec, target);
    base::Matrix3 toXyz;
    // Otherwise a stored transform comes first. Without one, a spec of any other name leads to the
    // fixed matrix, and no spec at all to no result.
    if (!representation.readFloatDataset("DecorrelatingTransform", toXyz.data(), toXyz.size())) {
        if (!spec)
            return std::nullopt;
        // The factors stand in the order in which they apply: from the channels to linear sRGB,
        // and from there to XYZ.
        toXyz = base::multiplyMatrix3(kYuvToRgb, color::defaultSrgbProjection().matrix);
    }
    return base::multiplyMatrix3(
        toXyz, color::getTrichromaticConversionMatrix(*color::defaultXyzColorSpec(), target));
}

} // namespace

void logMissingTypeKey(std::string_view typeKey)
{
    ZEL_LOG(base::decodeLogger, Error, "Corrupt Zel structure: expected TypeKey " << typeKey << " not found");
}

bool loadHemisphereLerpLUTs(MatFac& btf, ZelChunkedDataNode& representation, const color::ColorSpec& target,
                            base::TextureOrigin origin, base::ProgressListener* listener)
{
    ZEL_LOG(base::decodeLogger, Info,
            "Loading data for Zel representation "
                << representation.name() << ": "
                << nodes::getRepresentationClass(representation, true).orEmptyWideString() << " ("
                << representation.typeKey() << ")");
    if (!checkTrichromaticTarget(target))
        return false;
    const auto* chunks = nodes::findChunks(representation);
    if (!chunks)
        return refuse(base::engineLogger, "Incompatible ZelChunkLookupOperatorNode");
    const auto* data = nodes::getFirstResource(*chunks);
    const auto transform =
        data ? findDecorrelatingTransform(representation, *data, target) : std::optional<base::Matrix3>();
    // Also catches a missing resource, for which no transform was sought; data can be dereferenced
    // after this.
    if (!transform)
        return refuse(base::engineLogger, "Representation has no color spec");
    btf.decorrelatingTransform = *transform;
    btf.flipV = nodes::getTextureOrigin(*data) != origin;
    // For any other variant the field keeps what the caller had in it.
    if (nodes::readRepresentationVariant(representation) == base::BtfRepresentationVariant::SqrtY)
        btf.variant = base::BtfRepresentationVariant::SqrtY;

    // Views count to the horizon, and lights fade on the way there.
    HemisphereLerpLUT views{.interpolationToZero = false,
                            .samples = projectDirections(nodes::readBtfViewTable(representation))};
    HemisphereLerpLUT lights{.samples = projectDirections(nodes::readBtfLightTable(representation))};
    // A file without directions counts as having one, so that products of the counts don't vanish:
    // 81 views and no lights still make 81 rows. Both counts have to be taken before the samples
    // are moved into the tables below.
    btf.numViews = std::max<uint64_t>(1, views.samples.size());
    btf.numLights = std::max<uint64_t>(1, lights.samples.size());
    ZEL_LOG(base::engineLogger, Info, "load HemisphereLerpLUT view");
    btf.viewLUT = loadTable(std::move(views), representation, "ViewHemisphere", listener, 0.0);
    ZEL_LOG(base::engineLogger, Info, "load HemisphereLerpLUT light");
    btf.lightLUT = loadTable(std::move(lights), representation, "LightHemisphere", listener, 0.5);
    return true;
}

} // namespace zel::decode
