// What the files of the volume mesher share. Coordinates are whole numbers, so that the signs on which everything rests
// can be computed exactly. Internal to platform/.
#pragma once

#include "core.h"

struct ralm_point {
    double x = 0, y = 0, z = 0; // whole, within 2^39
    bool operator==(const ralm_point &) const = default;
};

// The sign of (b - a) x (c - a) . (d - a).
int ralm_orientation(const ralm_point &a, const ralm_point &b, const ralm_point &c, const ralm_point &d);

// 1 when e lies inside the sphere through the corners of a positive tetrahedron, 0 on it, -1 outside.
int ralm_in_sphere(const ralm_point &a, const ralm_point &b, const ralm_point &c, const ralm_point &d,
                   const ralm_point &e);

struct ralm_tetrahedron {
    int32_t v[4];    // positive; the first is -1 in a free record
    int32_t next[4]; // the neighbour opposite each corner, -1 at the border
};

constexpr int ralm_corners = 8; // of the cube around everything: the first points

// Asks the caller now and then whether to stop.
struct ralm_interrupt {
    orvel_interrupt_fn function = nullptr;
    void *data = nullptr;
    uint32_t steps = 0;

    [[nodiscard]] int poll()
    {
        int32_t stop = 0;
        if (!function || ++steps % 8192 != 0)
            return core_ok;
        return function(&stop, data) == 0 && stop ? core_bad : core_ok;
    }
};

// The Delaunay tetrahedra of the points, of which the first eight are the corners of a cube around the others. Of equal
// points the first one carries the tetrahedra.
[[nodiscard]] int ralm_tetrahedralise(const core_array<ralm_point> &points, ralm_interrupt &interrupt,
                                      core_array<ralm_tetrahedron> &tetrahedra);

// How many times the surface has to be crossed to reach each tetrahedron from the outside; 2 stands for more too.
[[nodiscard]] int ralm_find_depths(const core_array<ralm_point> &points, const core_array<mesh_numbers<3>> &surface,
                                   const core_array<ralm_tetrahedron> &tetrahedra, ralm_interrupt &interrupt,
                                   core_array<int8_t> &depths);
