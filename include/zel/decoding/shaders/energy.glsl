// Surfaces that preserve energy. Goes after surface.glsl.
//
// #define COMPENSATION before it: what getBrdfEnergyCompensationVariant answers.

#ifndef SURFACE
#define SURFACE reflectEnergyPreserving
#endif

// Highlights lack the light that facets pass on to one another: these shares of what comes or goes with
// the cosines l and v, and on average.

vec3 Dassault2019(float l, float v, float a)
{
    vec2 c = vec2(l, v);
    vec2 q = (((4.51786 * c - 13.70343) * c + 15.8884) * c - 9.11369) * c + 3.09507;
    vec2 lost = 1.4594 * a * (((0.73343 * a - 2.6175) * a + 2.772) * a - 0.20277) * c * q;
    return vec3(lost.x, lost.y, a * (0.113 + a * (1.8695 - a * (2.2268 - 0.83397 * a))));
}
float kullaConty(float c, float a)
{
    float r = sqrt(a);
    float x = 4.07985 * r - 0.170718 * sqrt(c) - 11.5295 * a + 18.4967 * a * r - 9.23618 * a * a;
    float y = 3.1434 * r + 0.0632331 * c - 7.47567 * a + 13.0482 * a * r - 7.0401 * a * a;
    return x * x * x * x * x * x * pow(c, 0.75) / (y * y * y * y * y * y + c * c);
}
vec3 KullaConty2017(float l, float v, float a)
{
    float average = 0.592665 * a * sqrt(a) / (1.0 - 1.47034 * sqrt(a) + 1.47196 * a);
    return vec3(kullaConty(l, a), kullaConty(v, a), average);
}

vec3 reflectAgain(float nl, float nv, vec3 f0, float amount, float a)
{
    vec3 lost = min(max(COMPENSATION(nl, nv, a), 0.0), 1.0);
    vec3 color = min((0.952381 * f0 + 0.047619) * amount, 1.0);
    color *= color * (1.0 - lost.z) / (1.0 - color * lost.z);
    return min(lost.x * lost.y, lost.z) < 1e-5 ? vec3(0.0) : nl * lost.x * lost.y / (pi * lost.z) * color;
}
// What the highlight leaves to the matte part.
float passHighlight(float nl, float nv, float f0, float a)
{
    float even = pow(1.0 - a, 5.0), rough = 0.95238 * f0 + 0.04762;
    float left = (1.0 - mix(rough, schlick(f0, nl), even)) * (1.0 - mix(rough, schlick(f0, nv), even));
    return f0 > 0.9999 ? 0.0 : left / ((1.0 - f0) * (1.0 + (0.33263 * a + 0.072359) * f0));
}
vec3 reflectEnergyPreserving(Surface s, vec3 l, vec3 v)
{
    float nl = max(dot(normalize(s.Normal), l), 0.0), nv = max(dot(normalize(s.Normal), v), 0.0);
    float a = sqrt(s.SpecularLobe.x * s.SpecularLobe.y);
    vec3 f0 = isColored() ? s.Fresnel * s.SpecularColor : vec3(s.Fresnel);
    s.DiffuseColor *= mix(1.0, passHighlight(nl, nv, strongest(f0), a), s.SpecularAmount);
    return reflectSurface(s, l, v) + reflectAgain(nl, nv, f0, s.SpecularAmount, a);
}
