/*
 * Folds a constant tint into the matrix that takes stored texels to the target's colours, so that
 * one transform does both. Where colour and tint share a colour spec, the tint scales the stored
 * channels before the conversion. Otherwise it is sampled in the target's colours and scales the
 * result. A tint that can't be sampled leaves no route.
 */
#include "decode/svbrdf/tinted_color.h"

namespace zel::decode {

using color::FloatMatrix;
using items::Resource;

namespace {

bool shareColorSpec(const Resource& a, const Resource& b)
{
    return a.colorSpec() && b.colorSpec() && a.getNumChannels() == b.getNumChannels() &&
           a.colorSpec()->equals(*b.colorSpec());
}

Resource::Route makeRoute(const FloatMatrix& matrix)
{
    // An identity becomes a null transform on an existing route: texels can be used as they are.
    const auto transform = color::makeMatrixColorTransform(matrix);
    return {true, isIdentityColorTransform(transform) ? nullptr : transform};
}

} // namespace

Resource::Route getTintedColorTransform(const Resource& color, const Resource* tint,
                                        const color::ColorSpecPointer& target)
{
    const Resource::Route route = color.getColorTransformTo(target);
    if (!tint || !route.exists)
        return route;

    if (route.transform && shareColorSpec(color, *tint)) {
        // Red times red is red only where both are colours of the same channels.
        const uint64_t numChannels = route.transform->getNumInputChannels();
        Eigen::VectorXf factor(numChannels);
        if (!tint->sampleAt({factor.data(), numChannels}, {}, {}, false))
            return {false, nullptr};
        return makeRoute(factor.asDiagonal() * computeTransformMatrix(*route.transform));
    }
    const uint64_t numChannels = target->getNumChannels();
    Eigen::VectorXf factor(numChannels);
    if (!tint->sampleColorAt({factor.data(), numChannels}, {}, {}, target))
        return {false, nullptr};
    FloatMatrix matrix = FloatMatrix::Identity(numChannels, numChannels);
    if (route.transform)
        matrix = computeTransformMatrix(*route.transform);
    else if (color.getNumChannels() == 1)
        matrix = FloatMatrix::Ones(1, numChannels);
    return makeRoute(matrix * factor.asDiagonal());
}

} // namespace zel::decode
