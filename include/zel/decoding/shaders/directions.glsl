// How the textures of car paints and BTFs count places and directions. Needs no other file.

// That of the decoder: 0 or 1. Take the other number for the rare file that has its textures' bottom rows
// first, which no function tells: flakes and tiles that don't match CPUDecoder give it away.
uniform int textureOrigin;

// Counts a place from the top left corner, or one from there as the textures do.
vec2 fromTop(vec2 place)
{
    return textureOrigin == 0 ? place : vec2(place.x, -place.y);
}

// Tables of directions are disks: straight up is their centre, the horizon a circle with the radius 1.
vec2 projectToDisk(vec3 w)
{
    return vec2(w) / (1.0 + w.z);
}
