// The session whose result is the input mesh, when a piece of it is meshed anew: it knows where that lies on its CAD.
// The functions stand in patchindep/origins.cpp.
#pragma once

#include "mesh2cad/mesh2cad.h"

// A stretch of a segment with the edge under it.
struct mesh2cad_segment_origin {
    orvel_cad_edge *edge = nullptr; // null when it is not known
    double t[2] = {0, 0};           // there, at the two ends of the stretch
    double end = 1;                 // where it ends, in parts of the segment; it begins where the one before ends
};

struct mesh2cad_parent {
    // Adds the stretches of a segment of the border of a class, at least one, to an empty list.
    int (*locate_segment)(const mesh2cad_context &context, const mesh2cad_class &c, int_pair segment,
                          buffer<mesh2cad_segment_origin> &origins) = nullptr;
    // Fills `origins` of a flattened face, and gives the CAD's face on it the ids by which the caller knows it.
    int (*locate_triangles)(const mesh2cad_context &context, mesh2cad_discrete_face &face,
                            orvel_cad_face *made) = nullptr;
    orvel_cad_face_translator_fn translate = nullptr; // of a face that has origins
    void *data = nullptr;                             // theirs
};
