// The surface of an ordinary material, without coats and fibres. Goes after highlights.glsl.
//
// #define before it, with words that TextureDecoder answers:
//     HIGHLIGHT  "GGX" for "org.zelmd.GGXSpecularModel" of getBrdfSpecularModelType, and right after it what
//                getBrdfSpecularModelVariant answers: GGXWalter2007
//     FRESNEL    what getBrdfSpecularFresnelVariant answers, or NoFresnel where getBrdfSpecularModelVariant
//                says that there is no Fresnel term
//     SURFACE    only for the two kinds of highlights of which the end of this file tells

// What the textures hold at one point. Where a material has no such texture, take the value in brackets.
struct Surface
{
    vec3 DiffuseColor;      // what the matte part reflects of the light: 0 to 1, linear
    vec3 Normal;            // of any length
    vec3 SpecularColor;     // what the highlight reflects
    vec2 SpecularLobe;      // how wide the highlight is along two axes. A single channel is for both
    float AnisoRotation;    // how far these are turned, clockwise from above, in radians (0)
    float Fresnel;          // the share that the highlight reflects along the normal (1)
    float SpecularAmount;   // how much of the surface has a highlight (1)
    vec3 SheenColor;        // what fibres on top reflect (0)
    float SheenLobe;        // their roughness (0)
    vec3 TransmissionColor; // the share of light that passes straight through (0)
    vec3 ClearcoatNormal;   // like Normal, but of a clear coat above all this
    float ClearcoatIOR;     // its refractive index. 0 and 1 mean that there is no coat (1)
};

// A direction by the axes of the highlight.
vec3 turnToHighlight(vec3 w, vec3 n, float rotation)
{
    vec3 t = normalize(vec3(n.z, 0.0, -n.x));
    vec3 x = cos(rotation) * t - sin(rotation) * cross(n, t);
    return vec3(dot(w, x), dot(w, cross(n, x)), dot(w, n));
}

float strongest(vec3 color)
{
    return max(max(color.x, color.y), color.z);
}
// Whether each channel has its own Fresnel term: then black reflects grazing light, too.
bool isColored()
{
    return FRESNEL(vec3(0.0), 0.0, 0.0).x > 0.0;
}

vec3 reflectSurface(Surface s, vec3 l, vec3 v)
{
    l = turnToHighlight(l, normalize(s.Normal), s.AnisoRotation);
    v = turnToHighlight(v, normalize(s.Normal), s.AnisoRotation);
    vec3 h = normalize(l + v);
    vec3 highlight = HIGHLIGHT(l, v, h, s.SpecularLobe) * FRESNEL(s.SpecularColor, s.Fresnel, dot(v, h));
    return l.z <= 0.0 ? vec3(0.0) : l.z / pi * s.DiffuseColor + s.SpecularAmount * highlight;
}

// The SURFACE for BlinnPhongAshikhmin2000 with two widths: their axes are x and y of the textures.
vec3 reflectAshikhmin(Surface s, vec3 l, vec3 v)
{
    vec3 h = normalize(l + v);
    float x = exp2(s.SpecularLobe.x), y = exp2(s.SpecularLobe.y);
    float e = max(x * h.x * h.x + y * h.y * h.y, 1e-14) / max(h.x * h.x + h.y * h.y, 1e-8);
    s.SpecularLobe = vec2(log2(e));
    s.SpecularColor *= sqrt((x + 1.0) * (y + 1.0)) / (e + 1.0);
    return reflectSurface(s, l, v);
}

// GGX has up to four lobes where SpecularLobe has more than two channels: the width of the first one, or two
// for an anisotropic model, its weight, the width of the second one ... These may be too many for a texel of
// OpenGL, but fit into the layers of an array. Behind this file, write a SURFACE that adds up reflectSurface
// for each lobe, times its weight.
