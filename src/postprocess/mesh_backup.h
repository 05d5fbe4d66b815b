// The records of a result mesh at some moment, to go back to when repairs have spoilt more than they mended.
#pragma once

#include "run/smesh.h"

struct smesh_backup {
    buffer<smesh_vertex> vertices;
    buffer<aniso_metric> sizes;
    buffer<smesh_edge> edges;
    buffer<smesh_element> elements;
    buffer<smesh_nodes> element_nodes;
    buffer<vec3> element_normals;
    buffer<smesh_vertex_support> vertex_supports;
    buffer<smesh_edge_support> edge_supports;
    buffer<smesh_element_support> element_supports;
    buffer<int> lists;

    bool empty() const { return vertices.empty(); }
};

[[nodiscard]] int smesh_keep(const smesh &mesh, smesh_backup &backup);

// Exchanges the records of a mesh with those kept, and builds anew what stands over them. A second call goes back.
[[nodiscard]] int smesh_exchange(smesh &mesh, smesh_backup &backup);
