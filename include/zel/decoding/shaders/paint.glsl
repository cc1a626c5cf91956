// What car paints reflect, but for flakes and colours. Goes after highlights.glsl.
//
// #define HIGHLIGHT and FRESNEL before it, like for surface.glsl. Uniforms are properties of the decoder.

uniform float IOR, CT_diffuse, CT_coeffs[5], CT_spreads[5], CT_F0s[5];

// What the paint reflects below its coat, without colours. Its highlights end half a degree above the
// horizon, and those of CPUDecoder don't.
float reflectLobes(vec3 l, vec3 v)
{
    vec3 h = normalize(l + v);
    float sum = CT_diffuse / pi * l.z;
    for (int i = 0; i < 5; ++i) {
        vec3 reflected = FRESNEL(vec3(CT_coeffs[i]), CT_F0s[i], dot(v, h));
        sum += reflected.x * HIGHLIGHT(l, v, h, vec2(CT_spreads[i]));
    }
    return min(l.z, v.z) <= 0.0 ? 0.0 : sum;
}
