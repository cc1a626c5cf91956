// Car paints of the first generation. Goes after coats.glsl, directions.glsl and paint.glsl.
//
// #define COAT before it, like for material.glsl. Uniforms are textures and properties of the decoder. Where
// the specular variant is "CpaTarvik", HIGHLIGHT is CookTorrance, and brdf_scale has to be 0.
//
// Somebody may have edited the paint: then hue_rot isn't 0 or btf_rough_scale isn't 1, which this code leaves
// out.

#ifndef COAT
#define COAT RefractiveDiracNoSolidAngleCompression
#endif

uniform sampler3D BRDFcolors;
uniform sampler2D BTFpatches, BTFsynth, BTFLightIndicesAndWeights;
uniform ivec2 btf_patch_size, btf_synth_size;
uniform int btf_num_light_dirs, btf_num_view_dirs;
uniform float brdf_scale, flake_scale, btf_spatial_scale, btf_view_parab_dist;

// Goes by the half vector, and by where the light is around that.
vec3 readColor(vec3 l, vec3 v)
{
    vec3 h = normalize(l + v), x = abs(h.x) > abs(h.y) ? vec3(-h.z, 0.0, h.x) : vec3(0.0, h.z, -h.y);
    if (h.z <= 0.99999)
        x = normalize(h.z * h - vec3(0.0, 0.0, 1.0));
    float thetaH = acos(min(h.z, 1.0)), thetaD = acos(min(dot(l, h), 1.0));
    float phiD = atan(dot(l, cross(h, x)), dot(l, x) + 1e-20); // atan(0, 0) could be anything
    vec3 size = vec3(textureSize(BRDFcolors, 0));
    vec3 texel = vec3(2.0 * thetaH, 2.0 * thetaD, 0.5 * phiD) / pi * (size - vec3(1.0, 1.0, 0.0));
    return vec3(texture(BRDFcolors, (texel + 0.5) / size));
}

// The surface is made of tiles, which show patches of flakes. Some have rows and columns swapped, and most
// are upside down. Answers the texel of the patch, and as z the number of the tile.
ivec3 findFlake(vec2 uv)
{
    ivec2 texel = ivec2(fract(btf_spatial_scale * fromTop(uv)) * vec2(btf_synth_size * btf_patch_size));
    int tile = texel.y / btf_patch_size.y * btf_synth_size.x + texel.x / btf_patch_size.x;
    texel = (tile % 3 == 0 ? ivec2(texel.y, texel.x) : texel) % btf_patch_size;
    return ivec3(texel.x, tile % 4 == 1 ? texel.y : btf_patch_size.y - 1 - texel.y, tile);
}

// What a measured view shows, blended from the three measured lights around another one.
vec3 readFlakes(int view, vec2 light, ivec3 texel)
{
    vec2 place = vec2(0.5, 0.25) * (1.0 + light);
    vec3 lights = vec3(texture(BTFLightIndicesAndWeights, place));
    vec3 weights = vec3(texture(BTFLightIndicesAndWeights, place + vec2(0.0, 0.5))), sum = vec3(0.0);
    int width = textureSize(BTFsynth, 0).x;
    for (int i = 0; i < 3; ++i) {
        int pair = view * btf_num_light_dirs + int(lights[i]);
        int row = pair / width * btf_synth_size.x * btf_synth_size.y + texel.z;
        ivec2 cell = ivec2(255.0 * vec2(texelFetch(BTFsynth, ivec2(pair % width, row), 0)) + 0.5);
        sum += weights[i] * vec3(texelFetch(BTFpatches, cell * btf_patch_size + ivec2(texel), 0));
    }
    return sum;
}

// Measured views lean further in equal steps on the disk. After the last one comes the horizon.
float viewAngle(int view)
{
    return view < btf_num_view_dirs ? 2.0 * atan(2.0 * btf_view_parab_dist * float(view)) : pi / 2.0;
}

float viewWeight(float x)
{
    return 1.0 - pow((exp(-0.5 * x * x) - 0.60653) / 0.39347, 4.0);
}

vec3 reflectFlakes(vec3 l, vec3 v, vec2 uv)
{
    float theta = acos(min(v.z, 1.0));
    int view = btf_num_view_dirs - 1;
    while (view > 0 && viewAngle(view) > theta)
        --view;
    float t = (theta - viewAngle(view)) / (viewAngle(view + 1) - viewAngle(view));

    // Flakes were measured with the view along x.
    vec2 x = length(vec2(v)) > 0.0 ? normalize(vec2(v)) : vec2(1.0, 0.0), light = projectToDisk(l);
    light = vec2(dot(x, light), x.x * light.y - x.y * light.x);
    ivec3 texel = findFlake(uv);
    vec3 sum = viewWeight(1.0 - t) * readFlakes(view, view == 0 ? vec2(length(light), 0.0) : light, texel);
    return view + 1 < btf_num_view_dirs ? sum + viewWeight(t) * readFlakes(view + 1, light, texel) : sum;
}

// uv is 1 after the whole material.
vec3 reflectFirstCarPaint(vec3 l, vec3 v, vec2 uv)
{
    Coat coat = COAT(l, v, vec3(0.0, 0.0, 1.0), IOR);
    vec3 color = brdf_scale * coat.share * reflectLobes(coat.l, coat.v) * readColor(l, v);
    return btf_synth_size.x > 0 ? color + flake_scale * reflectFlakes(l, v, uv) : color;
}
