/*
 * Holds the slow path of Sample::getValue, which picks the exception to throw, and the choice of a
 * scale by the kind of sample.
 */
#include "measurement/sample.h"

#include <stdexcept>

namespace zel::measurement {

void Sample::refuseValue(uint64_t row, uint64_t column) const
{
    // The position is tested first, so whatever gets past this failed in getValue for its channel
    // count.
    if (row >= values->height() || column >= values->width())
        throw std::out_of_range("no value for (" + std::to_string(row) + ", " + std::to_string(column) + ")");
    throw std::runtime_error("measurement sample has fewer channels than its color specification");
}

float Sample::getReflectanceFactorScale() const
{
    switch (kind) {
    case Kind::Reflectance:
        return reflectanceFactorScale(geometry->emitter);
    case Kind::Gloss:
        return geometry->getGlossFactor() / 100;
    case Kind::Transmittance:
        break;
    }
    return 1;
}

} // namespace zel::measurement
