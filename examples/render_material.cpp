// Opens a material and takes a picture of a sphere that is made of it.

#include <clocale>
#include <cstdio>

#include <zel/decoding/decoding.h>

#include "png.h"
#include "studio.h"

using namespace zel::decoding::v1_9;

static void print(int32_t, int32_t, const wchar_t* text)
{
    std::fprintf(stderr, "%ls\n", text);
}

/// The light that the material sends to the camera from one point.
static Color shade(const CPUDecoder& material, const SurfacePoint& point)
{
    std::vector<float> texel(material.getTexelPrefetchBufferSize() / sizeof(float));
    const int texelSize = material.getTexelPrefetchBufferSize();
    material.prefetchTexelForEval(point.texture, texel.data(), texelSize);

    Color seen, reflectance;
    for (const Light& light : point.lights) {
        material.eval(reflectance.rgb, nullptr, light.direction.xyz, point.view.xyz, point.texture,
                      texel.data(), texelSize);
        seen += light.irradiance * reflectance;
    }
    Vector mirrored;
    material.evalDiracReflection(reflectance.rgb, point.view.xyz, mirrored.xyz, point.texture, texel.data(),
                                 texelSize);
    return seen += point.lightFrom(mirrored) * reflectance;
}

int main(int argc, char** argv)
{
    if (argc != 3) {
        std::fprintf(stderr, "usage: %s MATERIAL.zel PICTURE.png\n", argv[0]);
        return 2;
    }
    std::setlocale(LC_CTYPE, "C.UTF-8"); // for file names in messages
    zelEnableLogging(print, LOGLEVEL_WARNING);

    ZelFileHandle* file = zelOpenFile(argv[1], true, true);
    CPUDecoder* material = CPUDecoder::create(zelGetPreferredRepresentation(file), "sRGB,E", 0);
    zelCloseFile(&file);
    if (!material)
        return 1;

    const Picture picture =
        photographSphere([material](const SurfacePoint& point) { return shade(*material, point); });
    material->destroy();
    return writePng(argv[2], picture) ? 0 : 1;
}
