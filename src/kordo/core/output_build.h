// One build of the output CAD: its state, and the steps that its files do for one another.
#pragma once

#include "kordo/core/output_tags.h"

struct output_build {
    kordo_model &model;
    output_tags tags;
    orvel_cad *cad = nullptr;            // the build's until it has succeeded
    orvel_dcad *dcad = nullptr;          // likewise; null when none is wanted
    buffer<const kordo_curve *> leaders; // by edge id; null: not asked for yet
    buffer<orvel_cad_face *> faces;      // by place in the model; null for those that are gone

    explicit output_build(kordo_model &of) : model(of), tags(of) {}
    output_build(const output_build &) = delete;
    output_build &operator=(const output_build &) = delete;
    ~output_build()
    {
        orvel_dcad_delete(dcad);
        orvel_cad_delete(cad);
    }
};

// The id that an entity has in the output: that of its representative, 0 when it has none.
inline int output_edge_id(const kordo_model &model, int id)
{
    const kordo_xyz_edge *edge = model.xyz_edges[id];
    return edge ? edge->id : 0;
}

inline int output_vertex_id(const kordo_model &model, int id)
{
    const kordo_xyz_vertex *vertex = model.xyz_vertices[id];
    return vertex ? vertex->id : 0;
}

// Whether the repaired curve becomes an edge of the output.
bool output_has_edge(const kordo_curve *curve);

// The place among its sources of the one that a sample comes from, given that of an earlier sample, 0 for the first.
inline int output_source_of_sample(const kordo_curve &curve, int sample, int source)
{
    while (source + 1 < curve.sources.count && sample > curve.sources[source].last)
        source++;
    return source;
}

// Whether a curve runs as the one whose id its edge has (1) or against it (-1); 0 when that curve is gone: the mesher
// then compares the edges themselves.
int output_coorientation(const kordo_model &model, const kordo_curve &curve);

// Gives a point of the output the exact place and the uid that the caller's CAD has for it.
[[nodiscard]] int output_copy_vertex(output_build &build, int vertex_id);

// Make a face in three steps. The second one takes most of the time, and may run for several at once: its edges, with
// all that they have by themselves. They get their tags and neighbours in the last one.
[[nodiscard]] int output_add_face(output_build &build, const kordo_face &from, orvel_cad_face *&face);
[[nodiscard]] int output_draw_edges(const kordo_face &from, orvel_cad_face *face);
[[nodiscard]] int output_finish_face(output_build &build, const kordo_face &from, orvel_cad_face *face);

[[nodiscard]] int output_finish_edge(output_build &build, orvel_cad_edge *edge, const kordo_curve &curve);
[[nodiscard]] int output_add_wire(output_build &build, const kordo_wire &wire);

// The vertices that the caller imposes.
[[nodiscard]] int output_impose_edge(output_build &build, orvel_cad_edge *edge, const kordo_curve &curve);
[[nodiscard]] int output_impose_wire(output_build &build, orvel_cad_wire *wire, const kordo_wire &from);
void output_report_imposed(output_build &build);

// The first and last imposed vertex that a curve covers, from 0; last < first when there is none.
void output_imposed_window(const kordo_curve &curve, int &first, int &last);

// Adds the caller's fixed elements, with the ids that their corners and sides have in the output.
[[nodiscard]] int kordo_copy_polygonal_faces(kordo_model &model, orvel_cad *cad);

// Adds the faces, edges and points that the caller declared to be meshed alike by their ids.
[[nodiscard]] int output_copy_periodicities(output_build &build);
