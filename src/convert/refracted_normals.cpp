/*
 * Bends the normals of a base layer as light bends on leaving the coat above it. Base normals,
 * coat normals and refractive indices are loaded with one common placement, so a texel index means
 * the same spot in all three. The texels are computed in separate ranges, and the diffuse,
 * specular and transmission models then share the result. A flat coat ends the work before
 * anything changes.
 */
#include "convert/refracted_normals.h"

#include "brdf/fresnel.h"
#include "convert/parameter_limits.h"
#include "convert/texel_tasks.h"
#include "items/parameter_resources.h"

namespace zel::convert {

using brdf::Vector3;
using items::ResourceCopies;
using items::ResourcePointer;
using items::TexelWalk;
using P = items::RepresentationParameter;

namespace {

bool isFlat(const items::Resource& normals)
{
    const items::TexturePointer texture = normals.loadTexture({});
    // Testing the first texel is enough, because the constant check below extends the result to
    // the others.
    const bool isUpright = texture && texture->channels() == 3 && texture->data()[0] == 0.0f &&
                           texture->data()[1] == 0.0f && texture->data()[2] == 1.0f;
    return !texture || (isUpright && items::isConstantImage(*texture, 0.0f));
}

/// Evaluation prefers the diffuse model's normals.
ResourcePointer getBaseNormals(const CoatedItem& item)
{
    const items::ZelResourceItem* ofDiffuse = item.diffuse->getKeyedChild(P::DiffuseNormal);
    const ResourcePointer found = ofDiffuse ? ofDiffuse->getResource(ResourceCopies::Own) : nullptr;
    return found ? found : getParameterResource(item.specular, P::SpecularNormal, ResourceCopies::Own);
}

Vector3 readNormal(const TexelWalk& normals, uint64_t texel)
{
    const float* values = normals.texels() + texel * normals.stride;
    return {values[0], values[1], values[2]};
}

/// The normal as it leaves the coat. What would never leave it lies along the surface of the coat.
Vector3 refractNormal(const Vector3& normal, const Vector3& ofCoat, float ior)
{
    // The base normal is treated as a ray passing from index ior into 1. With ior 1.5, a normal
    // tilted 30° from the coat's leaves at 48.6°, as 1.5 · sin 30° = 0.75. Beyond 41.8° it is
    // totally reflected.
    const brdf::Refraction refraction = brdf::refractDirection(-ofCoat, normal, ior, 1.0f);
    Vector3 seen = refraction.isTotalReflection
                       ? brdf::normalizeVector3(normal - brdf::dotVector3(ofCoat, normal) * ofCoat)
                       : refraction.direction;
    // Both cases can yield a z of 0 or less; the floor keeps the normal pointing outwards.
    seen.z = std::max(seen.z, 0.008f);
    return brdf::normalizeVector3(seen);
}

} // namespace

void refractNormals(const CoatedItem& item, const base::TaskProgress& progress)
{
    if (isFlat(*item.normals))
        return;
    const ResourcePointer normals = getBaseNormals(item);
    const items::CommonPlacement placement =
        items::findCommonPlacement(std::array{normals, item.normals, item.iors});
    const TexelWalk stored = getTextureFromResourceItem(normals.get(), placement, 3);
    const TexelWalk ofCoat = getTextureFromResourceItem(item.normals.get(), placement, 3);
    const TexelWalk iors = getTextureFromResourceItem(item.iors.get(), placement, 1);

    base::Texture<float> seen(placement.size.width, placement.size.height, 1, 3);
    splitTexels(seen.numPixels(), progress.getConcurrency().numThreads, [&](uint64_t first, uint64_t end) {
        for (uint64_t i = first; i < end; ++i) {
            const float ior = limitIor(iors.texels()[i * iors.stride]);
            const Vector3 normal = readNormal(stored, i);
            // limitIor returns at least 1, so the exact comparison also catches indices that it
            // raised. These texels keep their stored normal, without normalization.
            const Vector3 changed = ior == 1.0f ? normal
                                                : refractNormal(normalizeVector3(normal),
                                                                normalizeVector3(readNormal(ofCoat, i)), ior);
            std::copy_n(&changed.x, 3, seen.data() + 3 * i);
        }
    });

    // The specular model loses normals of its own here if the diffuse model had some.
    storeTextureInResource(*normals, std::move(seen), placement.sizeMM, placement.origin, false);
    item.diffuse->setKeyedResource(P::DiffuseNormal, normals);
    item.specular->setKeyedResource(P::SpecularNormal, normals);
    if (item.transmission)
        item.transmission->setKeyedResource(P::TransmissionNormal, normals);
}

} // namespace zel::convert
