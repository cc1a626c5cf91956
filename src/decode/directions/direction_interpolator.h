#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "decode/directions/disk_point.h"
#include "decode/directions/plane_point.h"

namespace zel::decode {

/// What a direction takes from the measured ones around it: a part of each of three.
struct LerpRecord
{
    std::array<int32_t, 3> indices{};
    std::array<float, 3> weights{};
    bool operator==(const LerpRecord&) const = default;
};

struct DirectionTriangle
{
    std::array<int32_t, 3> indices;
    std::array<PlanePoint, 3> corners;

    /// Twice its area, below zero when the corners go clockwise.
    double area() const { return crossProduct(corners[1] - corners[0], corners[2] - corners[0]); }
    /// The parts of the corners at a point within.
    LerpRecord interpolate(const PlanePoint& point) const
    {
        const PlanePoint q = point - corners[0];
        const double weight1 = crossProduct(q, corners[2] - corners[0]) / area();
        const double weight2 = crossProduct(corners[1] - corners[0], q) / area();
        return {indices,
                {static_cast<float>(1.0 - weight1 - weight2), static_cast<float>(weight1),
                 static_cast<float>(weight2)}};
    }
};

/// Blends measured directions that lie anywhere on the disk. A point among them belongs to a triangle. One
/// further out gets the two ends of the hull's edge that lies between it and the centre.
class DirectionInterpolator
{
public:
    /// With `fadesToHorizon`, weights outside the hull shrink to zero on the rim. Throws
    /// std::invalid_argument for fewer than four points and for points that aren't finite.
    DirectionInterpolator(std::span<const DiskPoint> points, bool fadesToHorizon);

    const std::vector<DirectionTriangle>& triangles() const { return triangles_; }

    /// For a point in no triangle. Throws std::runtime_error when there is no edge for it, since all
    /// directions lie on the other side.
    LerpRecord interpolateOutsideHull(const PlanePoint& point) const;

private:
    /// An edge of the hull as the centre sees it.
    struct HullLine
    {
        float phiStart, phiEnd; ///< from 0 on, the end maybe beyond a full turn
        int32_t indexStart, indexEnd;
    };
    float getFade(const HullLine& line, const PlanePoint& point) const;

    std::vector<PlanePoint> points_;
    bool fadesToHorizon_;
    std::vector<DirectionTriangle> triangles_;
    std::vector<HullLine> hullLines_; ///< by their starts
};

} // namespace zel::decode
