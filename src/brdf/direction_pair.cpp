/*
 * Projects light, view and half vector onto the rotated axes of an anisotropic lobe.
 */
#include "brdf/direction_pair.h"

namespace zel::brdf {

TangentCoordinates projectOntoTangents(const Vector3& normal, float rotation, const Vector3& light,
                                       const Vector3& view, const Vector3& half)
{
    const TangentFrame frame = buildRotatedTangentFrame(normal, rotation);
    const Vector3& x = frame.tangent;
    // The sign must match DirectionPair::rotation, where positive angles turn x towards -y.
    const Vector3 y = -frame.bitangent;
    return {dotVector3(light, x), dotVector3(light, y), dotVector3(view, x),
            dotVector3(view, y),  dotVector3(half, x),  dotVector3(half, y)};
}

} // namespace zel::brdf
