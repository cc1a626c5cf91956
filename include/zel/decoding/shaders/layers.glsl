// An ordinary material below a coat with textures of its own. Goes after material.glsl.
//
// createLayerDecoder(0) has the textures of the coat, and the name for COAT in getTransmissionModelType and
// getTransmissionModelVariant. createLayerDecoder(1) has the material. Its own clear coat doesn't count.

struct CoatLayer
{
    vec3 Normal;
    float IOR;
    float SpecularRoughness;        // 0: it reflects like a clear coat (0)
    vec3 TransmissionColor;         // (1)
    float InternalReflectionAmount; // (0)
};

float reflectRoughCoat(CoatLayer top, vec3 l, vec3 v)
{
    l = turnToHighlight(l, normalize(top.Normal), 0.0);
    v = turnToHighlight(v, normalize(top.Normal), 0.0);
    vec3 h = normalize(l + v);
    float highlight = ggxRoss2005(l, v, h, vec2(top.SpecularRoughness));
    bool isThere = top.IOR != 0.0 && top.IOR != 1.0 && min(l.z, v.z) > 1e-5;
    return isThere ? highlight * schlick(reflectGlass(1.0, top.IOR), dot(v, h)) : 0.0;
}
vec3 reflectLayers(CoatLayer top, Surface s, vec3 l, vec3 v)
{
    s.ClearcoatNormal = top.Normal;
    s.ClearcoatIOR = top.IOR;
    vec3 passing = (1.0 + top.InternalReflectionAmount) * top.TransmissionColor * top.TransmissionColor;
    return passing * reflectLight(s, l, v) + reflectRoughCoat(top, l, v);
}
vec3 transmitLayers(CoatLayer top, Surface s, vec3 l)
{
    s.ClearcoatNormal = top.Normal;
    s.ClearcoatIOR = top.IOR;
    return top.TransmissionColor * transmitLight(s, l);
}
