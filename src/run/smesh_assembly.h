// What the steps of the assembly of a result mesh share. Vertices come first, then the edges along curves and wires,
// then the elements; every step finds the records of the one before at places that the model tells: model point p is
// vertex p + 1, and the location of a face's local vertex on it is known from the number of those before.
#pragma once

#include "run/smesh.h"
#include "sizing/dcm.h"

// The periodic ids of the edges along the curves of a class.
struct periodic_curve_ids {
    int first = 0;     // 0 before the first curve
    int direction = 0; // of that curve: the others with another one count backwards
};

// What the elements of a face take.
struct element_count {
    int elements = 0, supports = 0; // a quadrangle has two
    bool broken = false;            // one is neither a triangle nor a quadrangle
};

struct assembly {
    dcm &model;
    smesh &mesh;
    int threads = 1;                      // that may fill records
    bool is_last_use = false;             // of the model's points and face meshes
    int_set tags;                         // every tag met
    buffer<int> first_support;            // per face: the vertex support of its first local vertex
    buffer<element_count> element_counts; // per face, once the vertices are made
    buffer<periodic_curve_ids> curve_ids; // per periodic edge class

    assembly(dcm &from, smesh &to) : model(from), mesh(to) {}
};

inline bool is_meshed(const dcm_face &face)
{
    return face.mesh && !(face.flags & dcm_face_not_meshed);
}

inline int vertex_of(int point)
{
    return point + 1;
}

// Notes a tag of the model.
inline int add_tag(assembly &a, int tag)
{
    return hash_stored(hash_insert(a.tags, tag));
}

inline int set_tag(assembly &a, smesh_vertex &vertex, int tag)
{
    vertex.tag = tag;
    return add_tag(a, tag);
}

// Where the CAD has a vertex with that id, the mesh vertex will be put there.
[[nodiscard]] int smesh_assemble_cad_vertex(assembly &a, int vertex, int point_id);

// Counts the elements of a meshed face that have an area.
element_count smesh_count_elements(const dcm_face &face);

// The steps, in their order.
[[nodiscard]] int smesh_assemble_vertices(assembly &a);
[[nodiscard]] int smesh_assemble_edges(assembly &a);
[[nodiscard]] int smesh_assemble_elements(assembly &a);
