// Groups of CAD faces that are meshed as one patch (hyperpatches). A run first meshes every face for itself. Then the
// elements of each group are cut out of its result as a mesh of their own, a session of its own meshes that anew, and
// what comes of it is glued into a new result with everything that lies outside the groups.
//
// A vertex has four numbers here, all from 1:
//   output vertex   in the mesh that the first run handed out
//   parent vertex   in the result mesh behind it
//   patch vertex    in the mesh that was cut out. It is the tag of that vertex too, by which the new mesh knows it
//   merged vertex   in the new result
#pragma once

#include "foundation/hash.h"
#include "mesh2cad/parent.h"
#include "run/smesh.h"

struct dcm;
struct veldra_session;

struct hyperpatch_edge_entry {
    int parent = 0;       // output edge
    bool is_free = false; // neither another face nor the caller asks for its points
};

struct hyperpatch_vertex_info {
    int parent = 0; // output vertex
    int tag = 0;    // there
    bool required = false, ghost = false;
};

struct hyperpatch_record {
    veldra_session *parent_session = nullptr;
    smesh *parent = nullptr; // its result, from which the patch was cut
    int tag = 0;             // of its faces

    // Owns the mesh, the size map and the session that were made for the patch.
    orvel_context *context = nullptr;
    orvel_mesh *mesh = nullptr;
    veldra_session *session = nullptr;

    // What the entities of its mesh were in the one handed out: entry i - 1 of triangle, quadrangle and edge i, entry i
    // of vertex i. Vertex 0 stands for any other.
    buffer<int> triangles, quadrangles;
    buffer<hyperpatch_edge_entry> edges;
    buffer<hyperpatch_vertex_info> vertices;

    mesh2cad_parent origins; // for the CAD that is made from its mesh

    ~hyperpatch_record() { orvel_context_delete(context); }
    const hyperpatch_vertex_info &vertex_tagged(int tag_of_vertex) const
    {
        return vertices[tag_of_vertex > 0 && tag_of_vertex < vertices.count ? tag_of_vertex : 0];
    }
};

struct hyperpatch_context {
    veldra_session *session = nullptr; // of the first run
    smesh *parent = nullptr;           // its result
    orvel_mesh *parent_mesh = nullptr; // that it handed out
    const char *debug_directory = nullptr;

    records<hyperpatch_record> patches;

    buffer<int> vertex_map; // output vertex -> merged vertex, 0 for none
    pair_map edge_map;      // two merged vertices, in any order -> the merged edge between them
};

// Cuts the mesh of every group out of the parent's (detect.cpp).
[[nodiscard]] int hyperpatch_detect(hyperpatch_context &context);

// Where the CAD made from the mesh of a patch lies on the caller's (origins.cpp).
mesh2cad_parent hyperpatch_origins(hyperpatch_record &patch);

// Gives the new result, whose options are set, everything outside of the groups (merged_mesh.cpp). The parent loses
// what lies inside.
[[nodiscard]] int hyperpatch_merged_mesh_setup(hyperpatch_context &context, smesh &merged);

// Adds the mesh of a patch, from the model of the run that made it (glue.cpp).
[[nodiscard]] int hyperpatch_glue_back(hyperpatch_context &context, const hyperpatch_record &patch, dcm &model,
                                       smesh &merged);

// Sets aside places of vertices on the caller's CAD that are there twice, or where the vertex isn't (places.cpp).
void hyperpatch_clean_places(smesh &merged);
