// Edges of the output CAD. Each repaired curve becomes an edge through its samples, and every sample names the caller's
// edge and parameter that it came from: the core library follows the caller's curve between them.
#include "kordo/core/output_build.h"
#include "kordo/core/output_cad.h"
#include "sizing/cad_properties.h"

bool output_has_edge(const kordo_curve *curve)
{
    return kordo_curve_is_edge(curve) && curve->first_sample < curve->last_sample &&
           !(curve->face->flags & kordo_face_removed);
}

// ---- Who leads ----

namespace
{

enum claim { claim_none, claim_present, claim_own, claim_preferred, claim_imposed };

} // namespace

// How good a reason a curve has to lead the discretisation of the edge with an id.
static claim claim_of(const kordo_curve &curve, int edge_id)
{
    int first = 0, last = 0;
    output_imposed_window(curve, first, last);
    if (first <= last)
        return claim_imposed;
    int32_t preferred = 0;
    if (curve.cad_edge && orvel_cad_edge_query_property(curve.cad_edge, cad_edge_preferred, &preferred) == status_ok &&
        preferred)
        return claim_preferred;
    return curve.xyz_edge_id == edge_id ? claim_own : claim_present;
}

kordo_curve *kordo_leading_curve(const kordo_model &model, int edge_id)
{
    const kordo_xyz_edge *edge = model.xyz_edges[edge_id];
    kordo_curve *leader = nullptr;
    claim best = claim_none;
    if (!edge)
        return nullptr;
    for (const int id : edge->aliases) {
        kordo_curve *curve = model.edge_curve_refs[id].curve;
        if (!output_has_edge(curve))
            continue;
        if (const claim own = claim_of(*curve, edge->id); own > best) {
            best = own;
            leader = curve;
        }
    }
    return leader;
}

// ---- Geometry ----

namespace
{

// What an edge is made of; kept for the next one for its memory.
struct edge_points {
    buffer<vec2> uv;
    buffer<vec3> xyz;
    buffer<orvel_cad_edge *> edges;
    buffer<double> parameters;
};

} // namespace

static int draw_edge(const kordo_curve &curve, orvel_cad_face *face, edge_points &points, orvel_cad_edge *&edge)
{
    const int count = curve.last_sample - curve.first_sample + 1;
    TRY(points.uv.resize(count));
    TRY(points.xyz.resize(count));
    TRY(points.edges.resize(count));
    TRY(points.parameters.resize(count));
    int source = 0;
    for (int i = 0; i < count; i++) {
        const curve_sample &sample = curve.samples[curve.first_sample + i];
        source = output_source_of_sample(curve, curve.first_sample + i, source);
        points.uv[i] = sample.uv;
        points.xyz[i] = sample.xyz;
        points.edges[i] = curve.sources.empty() ? nullptr : curve.sources[source].cad_edge;
        points.parameters[i] = sample.t;
    }
    edge = orvel_cad_edge_new_newton1_with_ea(face, curve.xyz_edge_id, count, points.uv[0].data(), points.xyz[0].data(),
                                              points.edges.data, points.parameters.data);
    if (!edge)
        return status_no_memory;
    // Edges of a curved input mesh follow its surface, not the chords between its vertices.
    const bool curved = curve.face->model->process->input_mesh_quadratic;
    return curved ? orvel_cad_edge_set_curve3d(edge, nullptr, nullptr) : status_ok;
}

// ---- Attributes ----

static int set_property(orvel_cad_edge *edge, int property, bool wanted)
{
    return wanted ? orvel_cad_edge_set_property(edge, property) : orvel_cad_edge_unset_property(edge, property);
}

static int copy_properties(const kordo_curve &curve, orvel_cad_edge *edge)
{
    TRY(set_property(edge, cad_edge_internal, !(curve.flags & kordo_curve_boundary)));
    TRY(orvel_cad_edge_set_degenerated(edge, (curve.flags & kordo_curve_degenerated) != 0));
    if (!curve.cad_edge)
        return status_ok;
    int32_t is_free = 0, required = 0, required_too = 0, ridge = 0;
    TRY(orvel_cad_edge_query_property(curve.cad_edge, cad_edge_free, &is_free));
    TRY(set_property(edge, cad_edge_free, is_free));
    if (curve.face->model->process->options.clear_required_entities)
        return status_ok;
    TRY(orvel_cad_edge_query_property(curve.cad_edge, cad_edge_required, &required));
    TRY(orvel_cad_edge_query_property(curve.cad_edge, cad_edge_required_too, &required_too));
    TRY(orvel_cad_edge_query_property(curve.cad_edge, cad_edge_ridge, &ridge));
    TRY(set_property(edge, cad_edge_required, required || ridge));
    TRY(set_property(edge, cad_edge_required_too, required_too));
    return set_property(edge, cad_edge_ridge, ridge);
}

static int copy_original_ids(const kordo_curve &curve, orvel_cad_edge *edge)
{
    TRY(orvel_cad_edge_reset_original_id(edge));
    for (const kordo_curve_source &source : curve.sources) {
        int32_t count = 0;
        TRY(orvel_cad_edge_get_original_id_count(source.cad_edge, &count));
        for (int i = 1; i <= count; i++) {
            int32_t id = 0;
            TRY(orvel_cad_edge_get_original_id(source.cad_edge, i, &id));
            TRY(orvel_cad_edge_add_original_id(edge, id));
        }
    }
    return status_ok;
}

static int copy_end_properties(const kordo_curve &curve, orvel_cad_edge *edge)
{
    const auto flags = [&curve](const uint32_t(&of)[2], int end) { return (curve.flags & of[end]) != 0; };
    TRY(orvel_cad_edge_set_extremities_required_property(edge, flags(kordo_curve_end_required, 0),
                                                         flags(kordo_curve_end_required, 1)));
    TRY(orvel_cad_edge_set_extremities_corner_property(edge, flags(kordo_curve_end_corner, 0),
                                                       flags(kordo_curve_end_corner, 1)));
    return orvel_cad_edge_set_uv_extremities(edge, kordo_curve_uv_point(curve, kordo_first_end).id,
                                             kordo_curve_uv_point(curve, kordo_last_end).id);
}

int output_draw_edges(const kordo_face &from, orvel_cad_face *face)
{
    edge_points points;
    for (const kordo_curve *curve : from.curves) {
        if (!output_has_edge(curve))
            continue;
        orvel_cad_edge *edge = nullptr;
        TRY(draw_edge(*curve, face, points, edge));
        TRY(copy_properties(*curve, edge));
        TRY(copy_original_ids(*curve, edge));
        TRY(copy_end_properties(*curve, edge));
    }
    return status_ok;
}

// ---- Among the others ----

// Of the edges with one id a single one leads: else the mesh would depend on the order of the loops.
static bool leads(output_build &build, const kordo_curve &curve, int id)
{
    const kordo_curve *&leader = build.leaders[id];
    if (!leader)
        leader = kordo_leading_curve(build.model, id);
    return leader == &curve;
}

static int set_ends(output_build &build, const kordo_curve &curve, orvel_cad_edge *edge)
{
    int ends[2], end_tags[2];
    for (int end = 0; end < 2; end++) {
        ends[end] = output_vertex_id(build.model, curve.xyz_vertex_ids[end]);
        TRY(output_copy_vertex(build, ends[end]));
        TRY(output_tag(build.tags, build.tags.vertices, ends[end], end_tags[end]));
    }
    TRY(orvel_cad_edge_set_extremities(edge, ends[0], ends[1]));
    return orvel_cad_edge_set_extremities_tag(edge, end_tags[0], end_tags[1]);
}

int output_coorientation(const kordo_model &model, const kordo_curve &curve)
{
    const int id = output_edge_id(model, curve.xyz_edge_id);
    const kordo_curve *reference = model.edge_curve_refs[id].curve;
    return id == curve.xyz_edge_id ? 1 : reference ? kordo_curve_compare_orientation(curve, *reference) : 0;
}

int output_finish_edge(output_build &build, orvel_cad_edge *edge, const kordo_curve &curve)
{
    const int id = output_edge_id(build.model, curve.xyz_edge_id);
    int tag = 0;
    TRY(orvel_cad_edge_set_id(edge, id));
    TRY(set_property(edge, cad_edge_preferred, leads(build, curve, id)));
    TRY(output_tag(build.tags, build.tags.edges, id, tag));
    TRY(orvel_cad_edge_set_tag(edge, tag));
    TRY(set_ends(build, curve, edge));
    TRY(orvel_cad_edge_set_coorientation(edge, output_coorientation(build.model, curve)));
    return output_impose_edge(build, edge, curve);
}
