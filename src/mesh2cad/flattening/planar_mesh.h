// A patch of the working mesh that is laid flat.
#pragma once

#include "foundation/d2d.h"
#include "foundation/multimap.h"
#include "mesh2cad/flattening/discrete_face.h"

// A place for the next triangle of a growing patch.
struct mesh2cad_front_candidate {
    int vertices[3] = {0, 0, 0}; // flattened; the third is 0 when it has to be made
    vec2 uv;                     // of the third
    double weight = 0;           // the candidates are tried in this order
};

// The state of a flattening: the surface that comes of it, and what only the growth and the seams ask for.
struct mesh2cad_planar_mesh {
    multimap vertex_images;        // from a vertex of the working mesh to its flattened vertices
    pair_pair_multimap edge_sides; // from an edge of the working mesh to its flattened sides: one, or two along a seam
    owned<mesh2cad_discrete_face> face;
    bool face_is_lent = false; // a CAD face owns it from now on

    // While the patch grows:
    double perimeter = 0;                   // in the plane
    buffer<mesh2cad_front_candidate> front; // for the triangle that is being placed
    owned<d2d> overlap;                     // a triangulation of the plane that has every side of the patch for an edge
    int_vector overlap_vertices;            // its vertex for every flattened one

    mesh2cad_planar_mesh() = default;
    ~mesh2cad_planar_mesh()
    {
        if (face_is_lent)
            (void)face.release();
    }
};
