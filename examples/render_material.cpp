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

/// The light that the material sends to the camera from one point. Behind its holes it is dark.
static Color shade(const CPUDecoder& material, const SurfacePoint& point)
{
    Color seen, reflectance;
    float alpha = 1;
    for (const Light& light : point.lights) {
        material.eval(reflectance.rgb, &alpha, light.direction.xyz, point.view.xyz, point.texture);
        seen += light.irradiance * reflectance;
    }
    if (material.hasCoatingWithDiracReflection()) {
        Vector mirrored;
        material.evalDiracReflection(reflectance.rgb, point.view.xyz, mirrored.xyz, point.texture);
        seen += point.lightFrom(mirrored) * reflectance;
    }
    return alpha * seen;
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
    if (!material) {
        std::fprintf(stderr, "There is no material to draw in %s\n", argv[1]);
        return 1;
    }

    const float width = material->getWidthMM(), height = material->getHeightMM(); // 0 when unknown
    const Picture picture =
        photographSphere(width > 0 && height > 0 ? width / height : 1,
                         [material](const SurfacePoint& point) { return shade(*material, point); });
    material->destroy();
    if (!writePng(argv[2], picture)) {
        std::fprintf(stderr, "The picture can't be written to %s\n", argv[2]);
        return 1;
    }
    return 0;
}
