// What clear coats reflect and let through: functions for COAT. Goes after fresnel.glsl.
//
// m is the normal of the coat, with the length 1.

// The share of light from w that a coat reflects like a mirror, towards reflect(-w, m).
float reflectCoat(vec3 w, vec3 m, float ior)
{
    return dot(m, w) < 0.008 ? 1.0 : reflectGlass(dot(m, w), ior);
}

struct Coat
{
    vec3 l, v;      // the directions below it
    float entering; // the share of light that it lets in
    float share;    // the share that it lets in and out again
};
Coat NonRefractiveDirac(vec3 l, vec3 v, vec3 m, float ior)
{
    float entering = 1.0 - reflectCoat(l, m, ior);
    return Coat(l, v, entering, entering * (1.0 - reflectCoat(v, m, ior)));
}
Coat NonRefractiveDiracDSPBR2020x(vec3 l, vec3 v, vec3 m, float ior)
{
    float entering = 1.0 - schlick(0.04, max(dot(m, l), 0.0));
    return Coat(l, v, entering, min(entering, 1.0 - schlick(0.04, max(dot(m, v), 0.0))));
}
Coat RefractiveDiracNoSolidAngleCompression(vec3 l, vec3 v, vec3 m, float ior)
{
    vec3 below = -refract(-l, m, 1.0 / ior);
    float outside = dot(m, l), inside = dot(m, below);
    float share = (1.0 - reflectGlass(outside, ior)) * (1.0 - reflectGlass(dot(m, v), ior));
    share *= min(min(outside, inside), dot(m, v)) <= 0.0 ? 0.0 : outside / inside;
    return Coat(below, -refract(-v, m, 1.0 / ior), 1.0 - reflectCoat(l, m, ior), share);
}
Coat RefractiveDirac(vec3 l, vec3 v, vec3 m, float ior)
{
    Coat coat = RefractiveDiracNoSolidAngleCompression(l, v, m, ior);
    coat.share /= ior * ior;
    return coat;
}
