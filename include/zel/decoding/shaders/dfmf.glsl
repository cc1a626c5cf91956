// BTFs of the type "org.zelmd.Dfmf", which blend three measured lights and views. Goes after btf.glsl.
//
// CPUDecoder also counts components after the 36th, and up to three that don't fill a layer: textures lack
// them.

uniform sampler2DArray AngularIplIndicesWeightsLightView;
uniform sampler2DArray AngularComponentsBdiY, AngularComponentsBdiU, AngularComponentsBdiV;
uniform int i_num_components;

vec3 reflectDfmf(vec3 l, vec3 v, vec2 uv)
{
    vec2 light = 0.5 + 0.5 * projectToDisk(l), view = 0.5 + 0.5 * projectToDisk(v);
    vec3 lights = vec3(texture(AngularIplIndicesWeightsLightView, vec3(light, 0.0)));
    vec3 lightWeights = vec3(texture(AngularIplIndicesWeightsLightView, vec3(light, 1.0)));
    vec3 views = vec3(texture(AngularIplIndicesWeightsLightView, vec3(view, 2.0)));
    vec3 viewWeights = vec3(texture(AngularIplIndicesWeightsLightView, vec3(view, 3.0)));

    ivec3 texel = findTexel(uv), texelY = texel * ivec3(1, 1, i_num_components / 4);
    int numLayers = textureSize(AngularComponentsBdiY, 0).z;
    vec3 sum = vec3(0.0);
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j) {
            vec3 pair = vec3(lights[i], views[j], 0.0);
            vec3 yuv = vec3(multiply(AngularComponentsBdiY, pair, SpatialComponentsY, texelY, numLayers),
                            multiply(AngularComponentsBdiU, pair, SpatialComponentsU, texel, 1),
                            multiply(AngularComponentsBdiV, pair, SpatialComponentsV, texel, 1));
            sum += lightWeights[i] * viewWeights[j] * toColor(yuv);
        }
    return sum;
}
