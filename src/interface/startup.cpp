#include "color/color_spec.h"
#include "color/reconstruction_data.h"
#include "container/file_driver.h"
#include "container/node_registry.h"
#include "decode/cpu/decoder_registry.h"
#include "decode/texture/decoder_registry.h"

namespace zel::interface {

// What the whole process shares is built while the library loads: no call pays for it, no two threads meet
// while building it, and no forked process waits for a thread that it lacks. All of it is listed here, since
// objects that register themselves vanish from static libraries when nothing refers to them. Named
// enumerations see to it themselves.
[[maybe_unused]] static const bool isStarted = [] {
    // Hosts store and close files from their static destructors, which the driver has to outlive.
    container::startFileDriver();

    // To ask a registry fills it.
    container::createRegisteredNode({});
    decode::createCPUDecoderByKey({});
    decode::createTextureDecoderByKey({});

    // Colours of all files refer to these.
    color::defaultSpectralReconstructionSpec();
    color::defaultSrgbColorSpec();
    color::defaultXyzColorSpec();
    return true;
}();

} // namespace zel::interface
