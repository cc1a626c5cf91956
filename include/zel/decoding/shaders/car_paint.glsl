// Car paints. Goes after coats.glsl, directions.glsl and paint.glsl.
//
// #define COAT before it, like for material.glsl. Uniforms are textures and properties of the decoder.

#ifndef COAT
#define COAT NonRefractiveDirac
#endif

uniform sampler2D BRDFcolors;
uniform sampler2DArray BTFflakes;
uniform int num_thetaF, num_thetaI, max_thetaI, thetaFI_sliceLUT[64];

// Hides that the flakes repeat: every other row of them is moved, and the others are mirrored.
vec2 arrangeFlakes(vec2 place)
{
    if (mod(floor(-place.y), 2.0) == 0.0)
        return place + vec2(0.5, 0.0);
    bool isFlipped = mod(floor(abs(place.x)), 3.0) == 0.0;
    return isFlipped ? vec2(place.x, -place.y) : vec2(-place.x, place.y);
}

// Angles that share their flakes show other parts of them.
vec2 shiftFlakes(int row)
{
    float i = float(row % 45);
    return vec2(0.2337 + 0.28125 * i - 0.03045 * i * i, 0.8823 + 0.2946 * i - 0.0975 * i * i);
}

// Blends the flakes that were measured at the nearest angles.
vec3 reflectFlakes(vec2 angles, vec2 place, float level)
{
    vec2 position = float(num_thetaF) * angles, arranged = arrangeFlakes(fromTop(place));
    bool areShared = num_thetaI < num_thetaF;
    vec3 sum = vec3(0.0);
    for (int i = int(position.y); i <= int(position.y) + 1; ++i) {
        int row = areShared ? i * num_thetaI / num_thetaF : i;
        vec2 shown = fromTop(areShared ? arranged + shiftFlakes(i) : arranged);
        for (int j = int(position.x); j <= int(position.x) + 1 && row < max_thetaI; ++j) {
            int layer = thetaFI_sliceLUT[row] + j;
            float share = (1.0 - abs(position.x - float(j))) * (1.0 - abs(position.y - float(i)));
            if (layer < thetaFI_sliceLUT[row + 1])
                sum += share * vec3(textureLod(BTFflakes, vec3(shown, float(layer)), level));
        }
    }
    return sum;
}

// Textures go by two angles in quarter turns: from the normal to the half vector, and from there to l.
vec3 reflectPaint(vec3 l, vec3 v, vec2 place, float level)
{
    vec3 h = normalize(l + v);
    vec2 angles = vec2(acos(min(h.z, 1.0)), acos(min(dot(l, h), 1.0))) / (pi / 2.0);
    return reflectLobes(l, v) * vec3(texture(BRDFcolors, angles)) + reflectFlakes(angles, place, level);
}

// m is ClearcoatNormal there, with the length 1. The place is 1 after one size of BTFflakes, and the level is
// the mip level there: 0 shows every flake.
vec3 reflectCarPaint(vec3 l, vec3 v, vec3 m, vec2 place, float level)
{
    if (IOR <= 1.0)
        return reflectPaint(l, v, place, level);
    Coat coat = COAT(l, v, m, IOR);
    return coat.share <= 0.0 ? vec3(0.0) : coat.share * reflectPaint(coat.l, coat.v, place, level);
}
