// BTFs of the type "org.zelmd.Dpvf", where each view has components of its own. Goes after btf.glsl.
//
// The colours are only close to those of CPUDecoder, since the textures have the lights in a coarse grid.
// With the variant "SqrtY", they get too dark once the light is about as low as the lowest measured one.

uniform sampler2D AngularIplLookupWeights;
uniform sampler2DArray AngularComponentsY, AngularComponentsU, AngularComponentsV;
uniform int i_num_view_factors;

vec3 reflectDpvf(vec3 l, vec3 v, vec2 uv)
{
    vec2 light = 0.5 + 0.5 * projectToDisk(l), view = vec2(0.5, 0.25) * (1.0 + projectToDisk(v));
    vec3 views = float(i_num_view_factors) * vec3(texture(AngularIplLookupWeights, view));
    vec3 viewWeights = vec3(texture(AngularIplLookupWeights, view + vec2(0.0, 0.5)));

    int numLayers = textureSize(AngularComponentsY, 0).z / i_num_view_factors;
    vec3 sum = vec3(0.0);
    for (int i = 0; i < 3; ++i) {
        int layer = int(views[i]), layerY = layer * numLayers;
        ivec3 texel = findTexel(uv) + ivec3(0, 0, layer), texelY = ivec3(ivec2(texel), layerY);
        vec3 place = vec3(light, float(layer)), placeY = vec3(light, float(layerY));
        vec3 yuv = vec3(multiply(AngularComponentsY, placeY, SpatialComponentsY, texelY, numLayers),
                        multiply(AngularComponentsU, place, SpatialComponentsU, texel, 1),
                        multiply(AngularComponentsV, place, SpatialComponentsV, texel, 1));
        sum += viewWeights[i] * toColor(yuv);
    }
    return sum;
}
