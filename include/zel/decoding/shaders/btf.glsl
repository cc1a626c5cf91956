// What factorized BTFs have in common: they are sums of products. Goes after directions.glsl.
//
// Uniforms are textures and properties of the decoder, but for those with a comment.

uniform sampler2DArray SpatialComponentsY, SpatialComponentsU, SpatialComponentsV, SynthMap;
uniform mat3 m33_yuv2rgb; // the property has it column by column
uniform ivec2 sizePixel;  // getWidthPixel() and getHeightPixel()
uniform bool isSqrtY;     // the variant is "SqrtY"

// The texel that shows at a place, and as z the number of its tile. uv is 1 after the whole material.
ivec3 findTexel(vec2 uv)
{
    ivec2 texel = ivec2(fract(fromTop(uv)) * vec2(sizePixel) + 0.5) % sizePixel;
    ivec2 tile = ivec2(textureSize(SpatialComponentsY, 0)), place = texel % tile;
    return ivec3(place.x, textureOrigin == 0 ? place.y : tile.y - 1 - place.y,
                 int(texelFetch(SynthMap, ivec3(texel / tile, 0), 0).x));
}

// Each layer has four components.
float multiply(sampler2DArray angular, vec3 place, sampler2DArray spatial, ivec3 texel, int numLayers)
{
    float sum = 0.0;
    for (int i = 0; i < numLayers; ++i)
        sum += dot(texture(angular, place + vec3(0.0, 0.0, float(i))),
                   texelFetch(spatial, texel + ivec3(0, 0, i), 0));
    return sum;
}

vec3 toColor(vec3 yuv)
{
    return m33_yuv2rgb * (isSqrtY ? yuv.x * yuv.x * vec3(1.0, yuv.y, yuv.z) : yuv);
}
