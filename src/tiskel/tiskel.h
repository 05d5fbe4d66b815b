// The mesher of one face from its boundary: a session that makes a CAD with a single face of what it is given, and has
// the surface mesher mesh that.
#pragma once

#include "foundation/hash.h"
#include "foundation/vec.h"
#include "orvel_tiskel.h"
#include "orvel_veldra.h"

struct tiskel_boundary_vertex {
    vec2 uv;
    vec3 xyz;
    // While the boundary is cut into curves:
    int chain_tag; // of the tagged edges seen here, 0 for none
    int degree;    // edges that end here
    int visits;    // of those, how many belong to a curve already
    bool corner;
};

struct tiskel_boundary_edge {
    int_pair ends; // numbers of vertices
    int tag;
    bool internal; // it does not bound the face
};

// The caller's boundary; without edges there is none.
struct tiskel_boundary {
    buffer<tiskel_boundary_vertex> vertices; // from 1
    buffer<tiskel_boundary_edge> edges;      // from 0
};

struct tiskel_session {
    orvel_context *context = nullptr;
    orvel_veldra_session *inner = nullptr; // does the meshing
    tiskel_parameterisation_fn parameterisation = nullptr;
    void *parameterisation_data = nullptr;
    bool has_boundary_mesh = false; // also when its copy failed
    tiskel_boundary boundary;
    orvel_cad *cad = nullptr; // the inner session and its result read it as long as they live
    orvel_dcad *dcad = nullptr;
};

// Tells in a message and on the standard output that the boundary cannot be used, and answers -1.
int tiskel_refuse_boundary(const tiskel_session &session);

// Makes the session's CAD: a face on the parameterisation, its boundary cut into edges at the corners, and the
// boundary's vertices imposed on them.
[[nodiscard]] int tiskel_build_cad(tiskel_session &session);
