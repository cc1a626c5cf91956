#pragma once

#include <functional>
#include <vector>

#include "png.h"

/// A direction, or a place in the studio: x to the right, y up, z towards the camera.
struct Vector
{
    float xyz[3];
};

struct Color
{
    float rgb[3] = {0, 0, 0};

    Color& operator+=(const Color& other)
    {
        for (int c = 0; c < 3; ++c)
            rgb[c] += other.rgb[c];
        return *this;
    }
    friend Color operator*(float factor, const Color& color)
    {
        return {{factor * color.rgb[0], factor * color.rgb[1], factor * color.rgb[2]}};
    }
};

struct Light
{
    Vector direction;
    float irradiance; ///< on a surface that faces it
};

/// A point of the sphere. Directions are in the frame of its surface: x along the rows of the texture, y
/// towards the texture's top, z along the normal.
struct SurfacePoint
{
    float texture[2];
    Vector view;
    std::vector<Light> lights;
    std::function<float(const Vector& direction)> lightFrom; ///< what a mirror would show
};

/// Calls `shade` from several threads, for the light that each point of the sphere sends to the camera. The
/// texture is `aspect` times as wide as high.
Picture photographSphere(float aspect, const std::function<Color(const SurfacePoint&)>& shade);
