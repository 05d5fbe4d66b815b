// A CAD of which some faces, edges and wires are given as meshes. These meshes are gathered into one, which becomes
// faces like any other; what stands here leads from the new entities back to the given ones, and gives them ids that
// agree with the rest of the CAD.
#pragma once

#include "mesh2cad/mesh2cad.h"

// A curve made over an edge or a wire that is given as a mesh.
struct hybrid_cad_curve_record {
    int id = 0;                 // of the curve
    buffer<double> parameters;  // of its points, increasing
    int_vector source_vertices; // of each point, in the mesh of the given entity
    orvel_cad_edge *edge = nullptr;
    orvel_cad_wire *wire = nullptr; // one of the two
};

// A face made over a part of one that is given as a mesh.
struct hybrid_cad_face_record {
    mesh2cad_uv_mesh mesh;
    int_vector
        source_elements; // of each triangle, in the mesh of the given face: a triangle, or less than 0 a quadrangle
    orvel_cad_face *source_face = nullptr;
};

// The id of a new entity beyond the largest one of the CAD. After the last of all ids come the negative ones.
constexpr int id_beyond(int largest, int number)
{
    return static_cast<int>(int64_t{largest} + number);
}

struct hybrid_cad_translation {
    // The largest ids of the CAD: new entities get ids beyond them.
    int point_id_offset = 0, edge_id_offset = 0, face_id_offset = 0;

    // By vertex of the gathered mesh, from 0.
    int_vector source_vertices; // its number in the mesh that it comes from
    int_vector point_ids;       // of the CAD point that it is, 0 for none

    // By triangle of the gathered mesh, from 0.
    int_vector source_elements;  // a triangle, or less than 0 a quadrangle, of the mesh that it comes from
    int_vector imposed_elements; // the same where the face must keep its elements, else 0
    buffer<orvel_cad_face *> source_faces;

    // Given edges and wires, from 0, and where each of them lies in the gathered mesh.
    buffer<orvel_cad_edge *> discrete_edges;
    buffer<orvel_cad_wire *> discrete_wires;
    pair_map edge_segments, wire_segments;
    int_set pieces; // ids of the new edges that are parts of given ones

    owned_row<hybrid_cad_face_record> face_records;                // by CAD face number, from 0; some are empty
    owned_row<hybrid_cad_curve_record> edge_records, wire_records; // by uid, from 0
};

// The id of a CAD point at a vertex.
int hybrid_cad_point_id(const mesh2cad_context &context, int vertex);

// The id of the edge along a chain of vertices, which has the id `id` among the edges made from the mesh.
[[nodiscard]] int hybrid_cad_edge_id(const mesh2cad_context &context, int id, std::span<const int> vertices,
                                     int &named);

// Give a new face, edge or wire, complete otherwise, its place in the CAD. Without a hybrid CAD they do nothing.
[[nodiscard]] int hybrid_cad_name_face(const mesh2cad_context &context, orvel_cad_face *face, const mesh2cad_class &c);
[[nodiscard]] int hybrid_cad_name_edge(const mesh2cad_context &context, orvel_cad_edge *edge, int id,
                                       std::span<const int> vertices);
[[nodiscard]] int hybrid_cad_name_wire(const mesh2cad_context &context, orvel_cad_wire *wire, int id,
                                       std::span<const int> vertices);

// From a place on a new entity to the given one: its uid, and the triangle or the quadrangle of its mesh there, or the
// two vertices around the place. The last argument is the translation. -1 for an entity that was made from no mesh.
int hybrid_cad_face_translate(orvel_cad_face *face, const double uv[2], uint32_t *uid, int *triangle, int *quadrangle,
                              void *translation);
int hybrid_cad_edge_translate(orvel_cad_edge *edge, double t, uint32_t *uid, int *first, int *second,
                              void *translation);
int hybrid_cad_wire_translate(orvel_cad_wire *wire, double t, uint32_t *uid, int *first, int *second,
                              void *translation);
void hybrid_cad_translation_delete(void *translation);

// Make maps that ask the caller's under the ids of his own CAD, of which `cad` stands for one that is given as meshes
// in part. -1 for a map that speaks of other things than the faces, edges and points of a CAD.
[[nodiscard]] int tessellation_translate_sizemap(const hybrid_cad_translation &hybrid, orvel_sizemap *map,
                                                 orvel_cad *cad, orvel_sizemap *&made);
[[nodiscard]] int tessellation_translate_element_generation_map(const hybrid_cad_translation &hybrid,
                                                                orvel_element_generation_map *map, orvel_cad *cad,
                                                                orvel_element_generation_map *&made);
