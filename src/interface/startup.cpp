#include <hdf5.h>

#include "base/enumerations.h"
#include "base/logging.h"
#include "base/model_enumerations.h"
#include "base/random_engines.h"
#include "container/dataset_types.h"

namespace zel::interface {

namespace {

template <class... Enums>
void buildVocabularies()
{
    (Enums::fromValue(0), ...);
}

// What the whole process shares is built while the library loads: no call pays for it, and no two threads
// meet while building it. All of it is listed here, since objects that register themselves vanish from static
// libraries when nothing refers to them.
[[maybe_unused]] const bool isStarted = [] {
    // Hosts close files from their static destructors. HDF5 shuts down after these only if it was opened
    // before the host made its first static object.
    H5open();

    using namespace base;
    buildVocabularies<LogSeverity, LogChannel>();
    buildVocabularies<TextureOrigin, TextureChannel, RepresentationConversion, CompatibilityProfile,
                      ClearCoatCompatibilityProfile>();
    buildVocabularies<DiffuseModelType, SpecularModelType, SpecularModelVariant, AnisotropyVariant,
                      FresnelVariant, EnergyCompensationVariant, SheenModelType, SheenModelVariant,
                      TransmissionModelType, TransmissionModelVariant, PhaseFunctionType,
                      BtfRepresentationVariant>();
    buildVocabularies<container::DatasetDataType>();

    sampleSourceEngine();
    apertureEngine();
    return true;
}();

} // namespace

} // namespace zel::interface
