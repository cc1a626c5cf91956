/*
 * Prepares scattered directions on the disk for blending. The constructor builds triangles between
 * them and a list of hull edges sorted by azimuth around the centre. A caller looks for a triangle
 * first; for a point in none, interpolateOutsideHull searches the edges and getFade dims the
 * result towards the rim.
 */
#include "decode/directions/direction_interpolator.h"

#include <algorithm>
#include <numbers>
#include <stdexcept>
#include <utility>

#include "decode/directions/triangulation.h"

namespace zel::decode {
namespace {

constexpr float kFullTurn = 2.0f * std::numbers::pi_v<float>;
constexpr PlanePoint kCenter = {0.5, 0.5};

/// From 0 to a full turn.
float azimuthOf(const PlanePoint& point)
{
    const auto [x, y] = point - kCenter;
    const float phi = std::atan2(static_cast<float>(y), static_cast<float>(x));
    // atan2 gives -pi to pi, so a quarter turn below zero becomes three quarters of a turn.
    return phi < 0.0f ? phi + kFullTurn : phi;
}

std::vector<PlanePoint> toPlanePoints(std::span<const DiskPoint> points)
{
    std::vector<PlanePoint> result;
    for (const auto& [u, v] : points) {
        // Throwing rather than skipping keeps each index the same as in the caller's list.
        if (!std::isfinite(u) || !std::isfinite(v))
            throw std::invalid_argument("invalid point set");
        result.push_back({u, v});
    }
    return result;
}

} // namespace

DirectionInterpolator::DirectionInterpolator(std::span<const DiskPoint> points, bool fadesToHorizon)
    : points_(toPlanePoints(points)), fadesToHorizon_(fadesToHorizon)
{
    for (const auto& [a, b, c] : delaunayTriangles(points_)) {
        // Added first so that area() can be asked. A triangle with area 0 has to go, since
        // interpolate divides by it.
        triangles_.push_back({{a, b, c}, {points_[a], points_[b], points_[c]}});
        if (triangles_.back().area() == 0.0) // between corners on one line
            triangles_.pop_back();
    }

    for (auto [start, end] : convexHullEdges(points_)) {
        float phiStart = azimuthOf(points_[start]);
        float phiEnd = azimuthOf(points_[end]);
        if (phiStart > phiEnd) {
            std::swap(start, end);
            std::swap(phiStart, phiEnd);
        }
        // The shorter way from one end to the other may lead across azimuth 0.
        if (phiStart + kFullTurn - phiEnd <= phiEnd - phiStart) {
            // Ends at 10 and 350 degrees are 20 apart across zero but 340 the other way, so the
            // edge becomes 350 to 370.
            std::swap(start, end);
            phiStart = std::exchange(phiEnd, phiStart + kFullTurn);
        }
        // Between equal directions there may be an edge without width.
        if (phiStart < phiEnd)
            hullLines_.push_back({phiStart, phiEnd, start, end});
    }
    // The binary search in interpolateOutsideHull relies on this order.
    std::ranges::sort(hullLines_, {}, &HullLine::phiStart);
}

/// 1 on the edge, 0 on the rim.
float DirectionInterpolator::getFade(const HullLine& line, const PlanePoint& point) const
{
    // Where the edge crosses the way from the point to the centre.
    const PlanePoint& start = points_[line.indexStart];
    // Solves for t where start + t * edge meets the line from the point to the centre.
    const PlanePoint edge = points_[line.indexEnd] - start;
    const PlanePoint inwards = kCenter - point;
    const double t = crossProduct(inwards, start - point) / crossProduct(edge, inwards);
    const PlanePoint crossing = {start[0] + t * edge[0], start[1] + t * edge[1]};
    // The rim has radius 0.5. With the crossing 0.3 from the centre and the point 0.4, the fade is
    // 1 - 0.1 / 0.2 = 0.5.
    return static_cast<float>(1.0 - lengthOf(crossing - point) / (0.5 - lengthOf(crossing - kCenter)));
}

LerpRecord DirectionInterpolator::interpolateOutsideHull(const PlanePoint& point) const
{
    const float phi = azimuthOf(point);
    // Edges may end beyond a full turn: azimuth 5 lies in the edge from 350 to 370 only as 365,
    // hence the second try.
    for (const float turned : {phi, phi + kFullTurn}) {
        const auto next = std::ranges::upper_bound(hullLines_, turned, {}, &HullLine::phiStart);
        if (next == hullLines_.begin() || turned > next[-1].phiEnd)
            continue;
        const HullLine& line = next[-1];
        // An azimuth of 35 on an edge from 30 to 50 gives t = 0.25. The width is never 0, as the
        // constructor drops such edges.
        const float t = (turned - line.phiStart) / (line.phiEnd - line.phiStart);
        const float fade = fadesToHorizon_ ? getFade(line, point) : 1.0f;
        // The third index is a mere filler with weight 0. With fading, the weights add up to the
        // fade instead of 1.
        return {{line.indexStart, line.indexEnd, 0}, {(1.0f - t) * fade, t * fade, 0.0f}};
    }
    throw std::runtime_error("Lowinterp not completely filled");
}

} // namespace zel::decode
