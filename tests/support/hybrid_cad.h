// A CAD like another one, of which some faces are given by a mesh.
#pragma once

#include "foundation/vec.h"
#include "orvel_core.h"

#include <functional>
#include <map>
#include <vector>

// Copies `exact`, and replaces each face whose id `is_mesh` picks by its part of `mesh`. The mesh is one of `exact`,
// and carries the ids of its faces and edges as tags. The new faces and edges have their ids, uids and tags; the meshes
// belong to the context.
struct hybrid_cad_maker {
    orvel_context *context;
    orvel_cad *exact;
    orvel_mesh *mesh;
    orvel_cad *made = nullptr;
    std::map<int, orvel_mesh *> face_meshes; // by id

    void make(const std::function<bool(int)> &is_mesh);

  private:
    void copy_face(orvel_cad_face *face);
    void mesh_face(orvel_cad_face *face, int id);
    void mesh_edge(orvel_cad_face *face, orvel_cad_edge *given, const std::map<int, int> &numbers);
    std::vector<int> line_of(orvel_cad_edge *edge, int tag);
};
