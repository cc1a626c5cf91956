/*
 * Runs qhull on points of the plane and answers its facets as indices into the caller's list. Both
 * functions check the number of points first, because the Qhull constructor does the whole
 * computation and takes the address of the first point. The facets are then copied out before the
 * temporary object frees qhull's memory.
 */
#include "decode/directions/triangulation.h"

#include <cstdio>
#include <stdexcept>
#include <string>

extern "C" {
#include <libqhull_r/qhull_ra.h>
}

namespace zel::decode {
namespace {

/// One run of qhull, and the memory that it holds.
class Qhull
{
public:
    // The object keeps the points, as qhull refers to their coordinates and qh_pointid derives an
    // index from a vertex's address. They must not move or change while it lives.
    Qhull(std::vector<PlanePoint> points, const char* options) : points_(std::move(points))
    {
        qh_zero(&state_, stderr);
        // It takes options as a command line that it may write to.
        std::string command(options);
        if (qh_new_qhull(&state_, 2, static_cast<int>(points_.size()), points_.front().data(), false,
                         command.data(), nullptr, stderr) != 0) {
            // A constructor that throws gets no destructor call, so the memory is freed here.
            release();
            throw std::runtime_error("qhull failed");
        }
    }
    ~Qhull() { release(); }
    Qhull(const Qhull&) = delete;
    Qhull& operator=(const Qhull&) = delete;

    /// The corners of every facet that `isWanted`.
    template <size_t numCorners, class Wanted>
    std::vector<std::array<int32_t, numCorners>> listFacets(Wanted&& isWanted)
    {
        qhT* const qh = &state_; // the name that qhull's macros expect
        std::vector<std::array<int32_t, numCorners>> facets;
        facetT* facet;
        FORALLfacets
        {
            if (!isWanted(*facet))
                continue;
            if (!facet->simplicial || qh_setsize(qh, facet->vertices) != numCorners)
                throw std::runtime_error("non-simplicial facet");
            auto corner = facets.emplace_back().begin();
            vertexT *vertex, **vertexp;
            FOREACHvertex_(facet->vertices)* corner++ = qh_pointid(qh, vertex->point);
        }
        return facets;
    }

private:
    void release()
    {
        int numLeft, bytesLeft;
        // qhull keeps long and short blocks apart: this frees the long ones, and the next call the
        // short ones.
        qh_freeqhull(&state_, !qh_ALL);
        qh_memfreeshort(&state_, &numLeft, &bytesLeft);
    }

    std::vector<PlanePoint> points_;
    qhT state_;
};

void requirePoints(const std::vector<PlanePoint>& points, size_t count)
{
    if (points.size() < count)
        throw std::invalid_argument("invalid point set");
}

} // namespace

std::vector<std::array<int32_t, 3>> delaunayTriangles(const std::vector<PlanePoint>& points)
{
    requirePoints(points, 4);
    // Qz: points may all lie on one circle.
    return Qhull(points, "qhull d Qt Qbb Qc Qz Pp").listFacets<3>([](const facetT& facet) {
        // The triangulation is the lower side of a hull in three dimensions, so facets of the
        // upper side aren't triangles of it.
        return !facet.upperdelaunay;
    });
}

std::vector<std::array<int32_t, 2>> convexHullEdges(const std::vector<PlanePoint>& points)
{
    requirePoints(points, 3);
    // QJ joggles the input, so that each facet is simplicial: an edge with two ends.
    return Qhull(points, "qhull QJ Qci Tc").listFacets<2>([](const facetT&) { return true; });
}

} // namespace zel::decode
