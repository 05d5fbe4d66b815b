// The part of a face that a pass remeshes after a gradation changed few of its sizes: the triangles of the previous
// mesh around the changed vertices. Its boundary joins the new discretisation of the face's edges with edges of the
// previous mesh, which border what is kept. Boundary vertex i is vertex i of the face's new mesh; those of the previous
// mesh alone follow.
#include "sizing/size_background.h"

#include "sizing/cad_properties.h"
#include "sizing/process.h"

// Marks the triangles to remesh, and counts how many of them are on each of their edges.
static int select_triangles(size_background_mesh &background, pair_map &sides)
{
    const buffer<dcm_element> &triangles = background.mesh->elements;
    size_background_boundary &region = background.boundary;
    region.selected.clear();
    TRY(region.selected.resize(triangles.count));
    for (int t = 0; t < triangles.count; t++) {
        const int *v = triangles[t].vertices;
        if (triangles[t].region == dcm_region_support ||
            !(region.changed[v[0]] || region.changed[v[1]] || region.changed[v[2]]))
            continue;
        region.selected[t] = 1;
        for (int k = 0; k < 3; k++) {
            const int known = sides.count();
            const int id = hash_insert(sides, {v[k], v[(k + 1) % 3]}, 1);
            TRY(hash_stored(id));
            sides.value(id) += id <= known;
        }
    }
    return status_ok;
}

// The vertex of the new mesh at a point of a face edge.
static int local_vertex(const dcm_face &face, const dcm_edge &edge, int position)
{
    const int last = edge.discretization.points.count;
    if (position > 1 && position < last)
        return edge.discretization.local_vertices[position];
    return face.vertex_at(edge, position == 1 ? 0 : 1);
}

// The vertex of the new mesh that a boundary vertex of the previous one still is: the ends of edges stay, and the inner
// points of those that were not cut anew.
static int same_vertex(const dcm_face &face, const dcm_vertex_trace &trace)
{
    if (trace.uv_extremity) {
        const int *known = hash_value(face.uv_extremity_map, trace.uv_extremity);
        return known ? *known : 0;
    }
    const dcm_edge &edge = face.edges[trace.edge - 1];
    const bool kept = !(edge.flags & dcm_edge_remesh) && trace.position < edge.discretization.points.count;
    return kept ? local_vertex(face, edge, trace.position) : 0;
}

static int size_background_match_boundary(dcm_face &face)
{
    const dcm_face_mesh &now = *face.mesh, &previous = *face.background->mesh;
    size_background_boundary &region = face.background->boundary;
    region.previous_of_current.clear();
    region.current_of_previous.clear();
    TRY(region.previous_of_current.resize(now.vertex_count + 1));
    TRY(region.current_of_previous.resize(previous.vertex_count + 1));
    const auto match = [&](int before, int current) {
        if (current) {
            region.previous_of_current[current] = before;
            region.current_of_previous[before] = current;
        }
    };
    for (int v = 1; v <= previous.trace.count; v++)
        match(v, same_vertex(face, previous.trace[v - 1]));
    for (int i = 1; i <= std::min(now.embedded_point_count, previous.embedded_point_count); i++)
        match(previous.boundary_point_count + i, now.boundary_point_count + i);
    return status_ok;
}

// The vertices of the new mesh, all of them on its boundary or embedded.
static int add_vertices(const dcm_face &face, size_background_boundary &region)
{
    region.vertices.clear();
    region.boundary_of_previous.clear();
    TRY(region.boundary_of_previous.resize(region.current_of_previous.count));
    for (int v = 1; v <= face.mesh->vertex_count; v++) {
        const int previous = region.previous_of_current[v];
        const int flags = v > face.mesh->boundary_point_count ? background_vertex_embedded : 0;
        TRY(region.vertices.append({v, v, previous, flags}));
        if (previous)
            region.boundary_of_previous[previous] = v;
    }
    return status_ok;
}

// The segments of the face's edges; `segments` gives their numbers, from 1.
static int add_segments(const dcm_face &face, size_background_boundary &region, pair_map &segments)
{
    region.edges.clear();
    for (int e = 0; e < face.edges.count; e++) {
        const dcm_edge &edge = face.edges[e];
        const int flags = background_edge_segment | (edge.flags & dcm_edge_both_sides ? background_edge_property : 0) |
                          (edge.flags & dcm_edge_remesh ? background_edge_border : 0) |
                          (edge.flags & dcm_edge_degenerated ? background_edge_degenerate : 0);
        int start = local_vertex(face, edge, 1);
        for (int position = 2; position <= edge.discretization.points.count; position++) {
            const int end = local_vertex(face, edge, position);
            if (start == end) {
                veldra_message_format(*face.model->run, "Wrong CAD specifications for face %ld\n",
                                      cad_known_id(face.cad));
                return status_error;
            }
            TRY(region.edges.append({{0, 0}, {start, end}, edge.id, e + 1, flags}));
            TRY(hash_stored(hash_set(segments, {start, end}, region.edges.count)));
            start = end;
        }
    }
    return status_ok;
}

// The boundary vertex that a vertex of the previous mesh is or becomes.
static int border_vertex(size_background_boundary &region, int previous, int &number)
{
    number = region.boundary_of_previous[previous];
    if (number)
        return status_ok;
    number = region.vertices.count + 1;
    TRY(region.vertices.append({number, 0, previous, 0}));
    region.boundary_of_previous[previous] = number;
    return status_ok;
}

// The edges between the region and what is kept, and those where the region meets the boundary of the face.
static int add_border(const dcm_face &face, const pair_map &sides, const pair_map &segments)
{
    size_background_mesh &background = *face.background;
    size_background_boundary &region = background.boundary;
    for (int id = 1; id <= sides.count(); id++) {
        if (sides.value(id) != 1)
            continue;
        const int_pair &side = sides.key(id);
        if (const int *edge = hash_value(background.mesh->segment_edge, side)) {
            if (face.edges[*edge - 1].flags & dcm_edge_remesh)
                continue;
            const int_pair now{region.current_of_previous[side.a], region.current_of_previous[side.b]};
            if (const int *segment = hash_value(segments, now))
                region.edges[*segment - 1].flags |= background_edge_border;
            continue;
        }
        size_background_edge edge{{side.a, side.b}, {0, 0}, 0, 0, background_edge_border};
        for (int end = 0; end < 2; end++)
            TRY(border_vertex(region, edge.previous[end], edge.vertices[end]));
        TRY(region.edges.append(edge));
    }
    return status_ok;
}

int size_background_mesh_boundary(dcm_face &face)
{
    size_background_boundary &region = face.background->boundary;
    const int capacity = std::max(11, face.background->mesh->vertex_count);
    pair_map sides, segments;
    TRY(hash_resize(sides, capacity, capacity));
    TRY(hash_resize(segments, capacity, face.mesh->vertex_count));
    TRY(select_triangles(*face.background, sides));
    TRY(size_background_match_boundary(face));
    TRY(add_vertices(face, region));
    TRY(add_segments(face, region, segments));
    return add_border(face, sides, segments);
}
