// An ordinary material with all that belongs to it. Goes after coats.glsl and sheen.glsl.
//
// #define COAT before it if there is a clear coat: "RefractiveDirac" for the answer of
// getClearCoatTransmissionModelType, "org.zelmd.RefractiveDiracTransmissionModel", and right after it what
// getClearCoatTransmissionModelVariant answers.

#ifndef COAT
#define COAT NonRefractiveDirac
#endif
#ifndef SURFACE
#define SURFACE reflectSurface
#endif

Coat enterCoat(vec3 l, vec3 v, Surface s)
{
    if (s.ClearcoatIOR == 0.0 || s.ClearcoatIOR == 1.0)
        return Coat(l, v, 1.0, 1.0);
    return COAT(l, v, normalize(s.ClearcoatNormal), s.ClearcoatIOR);
}

// All that the material reflects, times the cosine of the light.
vec3 reflectLight(Surface s, vec3 l, vec3 v)
{
    Coat coat = enterCoat(l, v, s);
    vec3 below = addSheen(SURFACE(s, coat.l, coat.v), s, coat.l, coat.v);
    return coat.share <= 0.0 ? vec3(0.0) : coat.share * below;
}

// What passes straight through it. With Fresnel1818, CPUDecoder lets too much through.
vec3 transmitLight(Surface s, vec3 l)
{
    float cosine = abs(dot(normalize(s.Normal), l)), f0 = max(s.Fresnel, 1e-6);
    float mirrored = min(f0, strongest(FRESNEL(s.SpecularColor, f0, 1.0)));
    mirrored = min(mirrored, max(1.0 - strongest(s.TransmissionColor), 0.0));
    float growth = FRESNEL(vec3(1.0), f0, cosine).x / FRESNEL(vec3(1.0), f0, 1.0).x;
    vec3 passing = vec3((1.0 - mirrored * growth) / max(1.0 - mirrored, 1e-6));
    if (isColored())
        passing = max(1.0 - s.SpecularAmount * FRESNEL(s.SpecularColor, s.Fresnel, cosine), 0.0);
    return enterCoat(l, l, s).entering * passing * s.TransmissionColor;
}
