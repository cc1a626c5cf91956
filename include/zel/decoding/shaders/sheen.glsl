// Fibres on top of a surface. Goes after surface.glsl.

// Define this as what begins a list in your language, if that isn't GLSL.
#ifndef LIST
#define LIST int[]
#endif

// What white fibres reflect in all, in 1 / 10000: rows for their roughness, columns for the cosine.
const int sheenAlbedos[256] = LIST(
    6127, 3620, 2216, 1386, 861, 525, 312, 179, 98, 51, 24, 11, 4, 1, 0, 0,
    7486, 5325, 3970, 3011, 2297, 1751, 1328, 997, 739, 537, 380, 260, 169, 102, 54, 22,
    7919, 5976, 4710, 3779, 3056, 2479, 2008, 1620, 1297, 1027, 801, 611, 452, 320, 211, 122,
    8142, 6336, 5139, 4243, 3535, 2957, 2476, 2070, 1722, 1422, 1162, 935, 736, 562, 409, 275,
    8281, 6569, 5423, 4557, 3866, 3297, 2816, 2405, 2047, 1734, 1457, 1210, 989, 790, 610, 447,
    8377, 6732, 5626, 4785, 4110, 3550, 3074, 2663, 2303, 1984, 1699, 1442, 1209, 995, 799, 618,
    8447, 6854, 5779, 4959, 4298, 3747, 3277, 2869, 2509, 2188, 1900, 1637, 1397, 1176, 970, 778,
    8500, 6949, 5898, 5095, 4446, 3904, 3440, 3035, 2678, 2357, 2068, 1803, 1560, 1334, 1124, 925,
    8411, 6976, 5994, 5205, 4567, 4032, 3574, 3173, 2816, 2500, 2211, 1946, 1701, 1474, 1260, 1059,
    8577, 7085, 6073, 5296, 4667, 4139, 3686, 3290, 2938, 2621, 2333, 2069, 1825, 1597, 1383, 1180,
    8605, 7137, 6138, 5372, 4751, 4230, 3781, 3389, 3040, 2726, 2440, 2177, 1933, 1706, 1492, 1289,
    8629, 7180, 6194, 5437, 4823, 4307, 3863, 3474, 3128, 2817, 2533, 2272, 2029, 1803, 1590, 1388,
    8650, 7217, 6242, 5493, 4885, 4374, 3935, 3549, 3206, 2897, 2615, 2356, 2115, 1890, 1679, 1478,
    8667, 7249, 6284, 5542, 4939, 4433, 3997, 3615, 3274, 2968, 2688, 2431, 2192, 1969, 1758, 1559,
    8682, 7277, 6320, 5584, 4987, 4485, 4052, 3673, 3335, 3031, 2753, 2498, 2261, 2039, 1831, 1633,
    8728, 7256, 6352, 5622, 5029, 4531, 4101, 3725, 3391, 3087, 2812, 2559, 2324, 2104, 1897, 1701
);
float sheenAlbedo(float cosine, float roughness)
{
    float x = 15.0 * cosine, y = 15.0 * roughness;
    int column = int(min(x, 14.0)), row = int(min(y, 14.0)), i = 16 * row + column;
    x -= float(column);
    float lower = mix(float(sheenAlbedos[i]), float(sheenAlbedos[i + 1]), x);
    float upper = mix(float(sheenAlbedos[i + 16]), float(sheenAlbedos[i + 17]), x);
    return mix(lower, upper, y - float(row)) / 10000.0;
}

float sheenCurve(float x, float roughness)
{
    float t = (1.0 - roughness) * (1.0 - roughness);
    float bend = 1.0 + mix(3.82987, 3.32435, t) * pow(x, mix(0.19823, 0.16801, t));
    return mix(21.5473, 25.3245, t) / bend - mix(1.97760, 1.27393, t) * x - mix(4.32054, 4.85967, t);
}
float sheenShadow(float cosine, float r)
{
    float mirrored = 2.0 * sheenCurve(0.5, r) - sheenCurve(1.0 - cosine, r);
    return exp(cosine < 0.5 ? sheenCurve(cosine, r) : mirrored);
}

// What a surface reflects with fibres on it, and `below` without them. GGXRoss2005 has none in CPUDecoder,
// unless it preserves energy.
vec3 addSheen(vec3 below, Surface s, vec3 l, vec3 v)
{
    vec3 n = normalize(s.Normal);
    float nl = min(max(dot(n, l), 0.0), 1.0), nv = min(max(dot(n, v), 0.0), 1.0);
    float nh = min(dot(n, normalize(l + v)), 1.0), r = s.SheenLobe;
    if (r <= 0.0)
        return below;
    below *= 1.0 - max(sheenAlbedo(nl, r), sheenAlbedo(nv, r)) * min(strongest(s.SheenColor), 1.0);
    float fibres = (2.0 + 1.0 / r) * pow(1.0 - nh * nh, 0.5 / r) / (2.0 * pi);
    float hidden = 4.0 * nv * (1.0 + sheenShadow(nl, r) + sheenShadow(nv, r));
    return min(nl, nv) < 0.000175 ? below : below + fibres / hidden * s.SheenColor;
}
