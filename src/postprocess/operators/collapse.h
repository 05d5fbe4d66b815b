// What the files of the edge collapse share. A collapse is planned as a whole before anything changes: which end goes,
// and what every element around it becomes. Then nothing but a lack of memory can stop it half way.
#pragma once

#include "postprocess/operators/edge_collapse.h"

inline bool is_on_wire(const smesh &mesh, const smesh_edge &edge)
{
    return edge.supports.count > 0 && mesh.support(edge, 0).kind == smesh_edge_on_wire;
}

// Whether a live edge of a wire joins two vertices.
inline bool are_on_one_wire(const smesh &mesh, int a, int b)
{
    for (const int e : multimap_items(mesh.vertex_edges, a))
        if (is_live(mesh.edge(e)) && is_on_wire(mesh, mesh.edge(e)) && joins(mesh.edge(e), a, b))
            return true;
    return false;
}

// Whether the curve of an edge has a property of cad_properties.h; wires have none.
bool smesh_edge_has_property(const smesh &mesh, const smesh_edge &edge, int property);

// ---- Which end may go ----

// The live edges around an end that may not simply disappear.
struct smesh_held_edges {
    int count = 0;
    int tagged = 0;
    int classified = 0;           // of a kind other than free
    int side = 0;                 // the edge to the other end
    bool same_tags = true;        // of all
    bool several_objects = false; // the classified ones lie on more than one curve, or wire
};
smesh_held_edges smesh_find_held_edges(const smesh &mesh, int vertex, int other, int support_kind);

// Strikes out the ends that the CAD, tags, required entities and protection hold.
void smesh_collapse_restrict_ends(const smesh &mesh, const int (&ends)[2], const smesh_collapse_options &options,
                                  bool (&may_go)[2]);

// Whether a vertex of this kind, protected or not, may be removed at all.
bool smesh_is_removable(const smesh &mesh, int vertex);

struct smesh_end_class {
    bool is_corner = false; // curves end or meet there
    bool is_pinned = false; // elements around it would leave their faces
};
smesh_end_class smesh_collapse_classify_end(const smesh &mesh, int removed, int kept);

// Whether the surface keeps its topology, with two elements or one on every side as before.
[[nodiscard]] int smesh_collapse_link_ok(const smesh &mesh, int removed, int kept, bool &ok);

// ---- The plan ----

// An element around the removed vertex, as it will be.
struct smesh_collapsed_element {
    int element = 0;
    int corner_count = 0; // 0 when it vanishes
    int corners[4] = {0};
    int supports[4] = {0}; // vertex supports of the corners
};

struct smesh_collapse_plan {
    int removed = 0, kept = 0;
    smesh_end_class end; // of the removed vertex
    buffer<smesh_collapsed_element> elements;
};

// The corners of an element that will stay, from 0: the removed vertex stands for the kept one unless the element has
// both. -1 when it has both without a side between them, 0 when nothing is left.
int smesh_collapsed_corners(const smesh_element &element, int removed, int kept, int (&corners)[4]);

// Fills the elements of a plan; `possible` says whether all can follow. `end` may become pinned.
[[nodiscard]] int smesh_plan_elements(const smesh &mesh, const smesh_collapse_options &options,
                                      smesh_collapse_plan &plan, bool &possible);

// Plans a collapse with all tests, or with those alone that the topology demands.
[[nodiscard]] int smesh_plan_collapse(const smesh &mesh, int a, int b, bool reduced,
                                      const smesh_collapse_options &options, smesh_collapse_plan &plan, bool &possible);

[[nodiscard]] int smesh_carry_out(smesh &mesh, const smesh_collapse_plan &plan);
