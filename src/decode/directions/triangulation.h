#pragma once

#include <cstdint>
#include <vector>

#include "decode/directions/plane_point.h"

namespace zel::decode {

// Both answer indices of points, and throw std::invalid_argument for too few points to have any, and
// std::runtime_error when no triangulation or hull can be found. All coordinates are finite.

std::vector<std::array<int32_t, 3>> delaunayTriangles(const std::vector<PlanePoint>& points);
std::vector<std::array<int32_t, 2>> convexHullEdges(const std::vector<PlanePoint>& points);

} // namespace zel::decode
