// How much light a smooth surface reflects. Needs no other file.

const float pi = 3.14159265;

// What a smooth surface with the refractive index `ior` reflects of light that comes with that cosine.
float reflectGlass(float cosine, float ior)
{
    float below = sqrt(max(0.0, 1.0 - (1.0 - cosine * cosine) / (ior * ior)));
    float s = (cosine - ior * below) / (cosine + ior * below);
    float p = (ior * cosine - below) / (ior * cosine + below);
    return 0.5 * (s * s + p * p);
}

float schlick(float f0, float cosine)
{
    return mix(f0, 1.0, pow(1.0 - min(cosine, 1.0), 5.0));
}

// What a highlight reflects, for the cosine between the light and the facets that mirror it: functions for
// FRESNEL.

vec3 NoFresnel(vec3 color, float f0, float cosine)
{
    return color;
}
vec3 Schlick1994(vec3 color, float f0, float cosine)
{
    return color * schlick(f0, cosine);
}
vec3 Schlick1994Normalized(vec3 color, float f0, float cosine)
{
    return f0 > 0.0 ? color * schlick(f0, cosine) / f0 : color;
}
vec3 Schlick1994Colored(vec3 color, float f0, float cosine)
{
    return mix(color * f0, vec3(1.0), schlick(0.0, cosine));
}
vec3 Schlick1994ColoredNoSeparateF0(vec3 color, float f0, float cosine)
{
    return mix(color, vec3(1.0), schlick(0.0, cosine));
}
vec3 Fresnel1818(vec3 color, float ior, float cosine)
{
    return color * reflectGlass(cosine, ior);
}
