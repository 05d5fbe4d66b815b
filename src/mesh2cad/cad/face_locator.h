// What the caller's mesh says at a place of a CAD face that was made from it: the tag of the triangle there, or the
// size or metric between its corners.
#pragma once

#include "foundation/metric.h"
#include "mesh2cad/mesh2cad.h"

struct mesh2cad_face_locator {
    mesh2cad_uv_mesh mesh; // in the parameters of the CAD face; empty for a triangle that became none
    // One of these:
    int_vector tags;              // by triangle
    buffer<double> sizes;         // by vertex
    buffer<aniso_metric> metrics; // by vertex; the sizes are 0 where the caller wants nothing
};

struct mesh2cad_face_locator_table {
    owned_row<mesh2cad_face_locator> locators; // by number of the CAD face, from 0; some are empty

    // That of a face by its id, null when there is none. The id of a plane face is its number with a minus.
    const mesh2cad_face_locator *find(int face_id) const;
};

// The triangles of a class in the parameters of its CAD face, with their grid, and the working face of each; no mesh
// for a class without a CAD face. `numbers` has an entry for every working vertex, 0 before and after.
[[nodiscard]] int mesh2cad_class_mesh(const mesh2cad_context &context, const mesh2cad_class &c, int_vector &numbers,
                                      mesh2cad_uv_mesh &mesh, int_vector &faces);

// Tables for the CAD made from the mesh: of tags, and of what a size map of mesh vertices says (metrics when its type
// says so). 0, -5, or what the map answered for a vertex.
[[nodiscard]] int mesh2cad_face_locators_new(const mesh2cad_context &context,
                                             owned<mesh2cad_face_locator_table> &table);
[[nodiscard]] int mesh2cad_size_locators_new(const mesh2cad_context &context, orvel_sizemap *map, bool metrics,
                                             owned<mesh2cad_face_locator_table> &table);

// The tag at a place of a CAD face; -1 for an unknown face. Its data is the table, which the second function frees.
int mesh2cad_face_locator_eval(int face_id, const double uv[2], int *tag, void *table);
void mesh2cad_face_locator_delete(void *table);
