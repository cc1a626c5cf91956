#include "studio.h"

#include <algorithm>
#include <cmath>
#include <thread>

namespace {

constexpr int kSize = 640;             // of the picture, in pixels
constexpr int kRaysPerSide = 3;        // of each pixel
constexpr float kRadius = 0.84f;       // of the sphere, in a picture from -1 to 1
constexpr float kTextureRepeat = 2.4f; // across the sphere

float dot(const Vector& a, const Vector& b)
{
    return a.xyz[0] * b.xyz[0] + a.xyz[1] * b.xyz[1] + a.xyz[2] * b.xyz[2];
}

Vector combine(float s, const Vector& a, float t, const Vector& b)
{
    return {{s * a.xyz[0] + t * b.xyz[0], s * a.xyz[1] + t * b.xyz[1], s * a.xyz[2] + t * b.xyz[2]}};
}

Vector cross(const Vector& a, const Vector& b)
{
    return {{a.xyz[1] * b.xyz[2] - a.xyz[2] * b.xyz[1], a.xyz[2] * b.xyz[0] - a.xyz[0] * b.xyz[2],
             a.xyz[0] * b.xyz[1] - a.xyz[1] * b.xyz[0]}};
}

Vector normalize(const Vector& v)
{
    return combine(1.0f / std::sqrt(dot(v, v)), v, 0.0f, v);
}

/// A rectangle that shines towards the sphere.
struct Softbox
{
    Softbox(const Vector& place, float halfWidth, float halfHeight, float light)
        : middle(place), radiance(light)
    {
        const Vector across = normalize(cross({{0, 1, 0}}, middle));
        right = combine(halfWidth, across, 0.0f, across);
        up = combine(halfHeight, normalize(cross(middle, across)), 0.0f, across);
    }

    Vector middle, right, up; // from the sphere's centre, and from the middle to the edges
    float radiance;
};

const Softbox kSoftboxes[] = {
    {{{-2.2f, 2.4f, 2.4f}}, 1.2f, 1.2f, 7.0f},
    {{{3.0f, 0.6f, 0.3f}}, 0.35f, 1.8f, 9.0f},
    {{{0.3f, -3.0f, 1.5f}}, 2.0f, 0.8f, 0.6f},
};
constexpr float kWalls = 0.12f;

float radianceFrom(const Vector& direction)
{
    float radiance = kWalls * (1.0f + 0.6f * direction.xyz[1]);
    for (const Softbox& box : kSoftboxes) {
        const Vector normal = cross(box.right, box.up);
        const float distance = dot(box.middle, normal) / dot(direction, normal);
        const Vector across = combine(distance, direction, -1.0f, box.middle);
        const float x = std::abs(dot(across, box.right)) / dot(box.right, box.right);
        const float y = std::abs(dot(across, box.up)) / dot(box.up, box.up);
        if (distance > 0.0f)
            radiance += box.radiance * std::clamp((1.0f - std::max(x, y)) / 0.06f, 0.0f, 1.0f);
    }
    return radiance;
}

/// Points that stand for the softboxes and the walls. Each ray takes other ones.
std::vector<Light> lightsFor(int ray)
{
    constexpr int kPerSide = 4, kWallLights = 16;
    constexpr int kNumRays = kRaysPerSide * kRaysPerSide;
    std::vector<Light> lights;
    const auto fraction = [](float value) { return value - std::floor(value); };
    const float shiftX = fraction(0.5f + 0.7548777f * ray);
    const float shiftY = fraction(0.5f + 0.5698403f * ray);
    for (const Softbox& box : kSoftboxes) {
        const Vector normal = cross(box.right, box.up);
        for (int i = 0; i < kPerSide * kPerSide; ++i) {
            const float x = 2.0f * (i % kPerSide + shiftX) / kPerSide - 1.0f;
            const float y = 2.0f * (i / kPerSide + shiftY) / kPerSide - 1.0f;
            const Vector place = combine(1.0f, box.middle, 1.0f, combine(x, box.right, y, box.up));
            const float distance2 = dot(place, place);
            const float solidAngle = 4.0f * std::abs(dot(place, normal)) / (distance2 * std::sqrt(distance2));
            lights.push_back({normalize(place), box.radiance * solidAngle / (kPerSide * kPerSide)});
        }
    }
    for (int i = 0; i < kWallLights; ++i) {
        const float index = i + (ray + 0.5f) / kNumRays;
        const float y = 1.0f - 2.0f * index / kWallLights;
        const float angle = 2.3999632f * (i * kNumRays + ray);
        const float r = std::sqrt(std::max(0.0f, 1.0f - y * y));
        lights.push_back({{{r * std::cos(angle), y, r * std::sin(angle)}},
                          kWalls * (1.0f + 0.6f * y) * 12.566371f / kWallLights});
    }
    return lights;
}

/// The texture lies on the front like a cloth, with no seam and all of its area kept.
SurfacePoint placeOnSphere(const Vector& normal, float aspect, const std::vector<Light>& lights)
{
    const Vector x = normalize(combine(1.0f, {{1, 0, 0}}, -normal.xyz[0], normal));
    const Vector y = cross(normal, x);
    const auto toSurface = [=](const Vector& v) { return Vector{{dot(v, x), dot(v, y), dot(v, normal)}}; };
    const float stretch = kTextureRepeat / std::sqrt(2.0f * (1.0f + normal.xyz[2]));
    SurfacePoint point{
        {stretch * normal.xyz[0], -stretch * aspect * normal.xyz[1]}, toSurface({{0, 0, 1}}), {}, {}};
    for (const Light& light : lights)
        if (dot(light.direction, normal) > 0.0f)
            point.lights.push_back({toSurface(light.direction), light.irradiance});
    point.lightFrom = [=](const Vector& v) {
        return radianceFrom(combine(1.0f, combine(v.xyz[0], x, v.xyz[1], y), v.xyz[2], normal));
    };
    return point;
}

/// Behind the sphere: a wall that is lit from above, and the sphere's soft shadow on it.
Color backdrop(float x, float y)
{
    const float glow = 0.10f + 0.55f * std::exp(-0.8f * ((x + 0.5f) * (x + 0.5f) + (y - 0.6f) * (y - 0.6f)));
    const float distance = std::hypot(x - 0.12f, y + 0.14f) - 0.8f * kRadius;
    const float light = glow * (1.0f - 0.7f * std::exp(-std::max(0.0f, distance) * 6.0f));
    return {{light, 0.97f * light, 0.92f * light}};
}

uint8_t toDisplay(float light)
{
    const float exposed = 1.0f - std::exp(-1.1f * light); // film, too, never burns out at once
    const float encoded =
        exposed < 0.0031308f ? 12.92f * exposed : 1.055f * std::pow(exposed, 1.0f / 2.4f) - 0.055f;
    return static_cast<uint8_t>(std::lround(255.0f * std::clamp(encoded, 0.0f, 1.0f)));
}

} // namespace

Picture photographSphere(float aspect, const std::function<Color(const SurfacePoint&)>& shade)
{
    constexpr int kNumRays = kRaysPerSide * kRaysPerSide;
    std::vector<std::vector<Light>> lights;
    for (int ray = 0; ray < kNumRays; ++ray)
        lights.push_back(lightsFor(ray));

    Picture picture{kSize, kSize, std::vector<uint8_t>(3 * kSize * kSize)};
    const auto exposePixel = [&](int column, int row) {
        Color sum;
        for (int ray = 0; ray < kNumRays; ++ray) {
            const float x = 2.0f * (column + (ray % kRaysPerSide + 0.5f) / kRaysPerSide) / kSize - 1.0f;
            const float y = 1.0f - 2.0f * (row + (ray / kRaysPerSide + 0.5f) / kRaysPerSide) / kSize;
            const float z2 = kRadius * kRadius - x * x - y * y;
            const Vector normal{{x / kRadius, y / kRadius, std::sqrt(std::max(0.0f, z2)) / kRadius}};
            sum += z2 > 0.0f ? shade(placeOnSphere(normal, aspect, lights[ray])) : backdrop(x, y);
        }
        for (int c = 0; c < 3; ++c)
            picture.pixels[3 * (row * kSize + column) + c] = toDisplay(sum.rgb[c] / kNumRays);
    };

    const int numThreads = std::max(1u, std::thread::hardware_concurrency());
    std::vector<std::thread> threads;
    for (int thread = 0; thread < numThreads; ++thread)
        threads.emplace_back([&, thread] {
            for (int row = thread; row < kSize; row += numThreads)
                for (int column = 0; column < kSize; ++column)
                    exposePixel(column, row);
        });
    for (std::thread& thread : threads)
        thread.join();
    return picture;
}
