// The advancing front fills a face with triangles. It runs between what is final and what is still free; every pass
// places a point over each of its edges, keeps those that have room, inserts them by the Delaunay kernel into the free
// region and freezes the triangles that close edges.
#include "facemesh/triangles/front.h"

#include "facemesh/in_space/poles.h"
#include "facemesh/in_space/seams.h"
#include "facemesh/layers/layers.h"
#include "facemesh/mesh2d_check.h"
#include "foundation/geometry.h"

#include <algorithm>
#include <cmath>

constexpr double integration_threshold = 0.6;
constexpr double placement_step = 0.0005;
constexpr double too_close_distance = 0.6;
constexpr int first_widening_pass = 3; // with meshflow the too-close distance grows from this pass on
constexpr double widening = 0.02;
constexpr double widest_distance = 0.8;
constexpr double distorted_shape = 20.0; // ratio of shape qualities between space and plane
constexpr int first_capacity = 11;

// ---- Fronts ----

static void prepare_placement(mesh2d &mesh)
{
    for (mesh2d_length_polyline &polyline : mesh.polylines)
        polyline.flags = mesh2d_polyline_refine | mesh2d_polyline_length_2d;
    mesh.minimum_step = placement_step;
}

// Places the points of edge k of a free triangle; the edge joins the front when that succeeds. outer is the final
// triangle on its other side, 0 without one; first is 1 in the first front.
static int add_candidate(mesh2d_frontal_context &context, int t, int k, int outer, int first)
{
    mesh2d &mesh = *context.mesh;
    const mesh2d_triangle &triangle = mesh.triangles[t];
    mesh2d_front_candidate candidate;
    candidate.a = triangle.vertices[next_corner(k)];
    candidate.b = triangle.vertices[previous_corner(k)];
    candidate.inner_triangle = t;
    candidate.outer_triangle = outer;
    candidate.outer_edge = outer ? edge_towards(mesh.triangles[outer], t) : -1;
    int accepted = 0;
    TRY(mesh2d_check_interrupt_in_loop(mesh));
    if (is_triangle_mode(mesh)) {
        TRY(mesh2d_frontal_ideal_point(mesh, candidate, accepted));
    } else {
        candidate.point_count = 2;
        TRY(mesh.meshflow ? mesh2d_quad_ideal_points_meshflow(mesh, candidate, first, accepted)
                          : mesh2d_quad_ideal_points(mesh, candidate, first, accepted));
    }
    return accepted ? context.candidates.append(candidate) : status_ok;
}

static int finish_front(mesh2d_frontal_context &context)
{
    return is_triangle_mode(*context.mesh) ? status_ok : mesh2d_quad_chain_candidates(context);
}

// Whether a triangle is so much worse in the plane than in space, or the reverse, that circles of the plane mislead.
static bool is_distorted(const mesh2d &mesh, const mesh2d_triangle &t)
{
    const mesh2d_point &a = mesh.points[t.vertices[0]], &b = mesh.points[t.vertices[1]],
                       &c = mesh.points[t.vertices[2]];
    const auto flat = [](const vec2 &uv) { return vec3{uv.x, uv.y, 0}; };
    const double space = triangle_shape_quality(a.xyz, b.xyz, c.xyz);
    const double plane = triangle_shape_quality(flat(a.uv), flat(b.uv), flat(c.uv));
    return std::max(space, plane) / std::min(space, plane) > distorted_shape;
}

// The first front, along the boundary.
static int mesh2d_frontal_initial_candidates(mesh2d_frontal_context &context)
{
    mesh2d &mesh = *context.mesh;
    prepare_placement(mesh);
    for (int t = 1; t <= mesh.triangle_count; t++) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        if (!in_domain(mesh, triangle))
            continue;
        if (!(context.flags & mesh2d_frontal_metric_criterion) && is_distorted(mesh, triangle))
            context.flags |= mesh2d_frontal_metric_criterion;
        for (int k = 0; k < 3; k++) {
            const int n = triangle.neighbours[k];
            if (triangle.kinds[k])
                TRY(add_candidate(context, t, k, n && !in_domain(mesh, mesh.triangles[n]) ? n : 0, 1));
        }
    }
    return finish_front(context);
}

// In the point grid the outermost point of a layer row stands for the vertex from which the row grows.
static int show_layers(mesh2d_frontal_context &context)
{
    mesh2d &mesh = *context.mesh;
    const mesh2d_layer_rows &layers = *mesh.layers;
    int_set hidden;
    TRY(hash_resize(hidden, 2 * mesh.edges.count(), mesh.edges.count()));
    for (int r = 1; r < layers.rows.count; r++) {
        const mesh2d_layer_row &row = layers.rows[r];
        if ((row.flags & mesh2d_row_no_layers) || row.layer_count < 1)
            continue;
        const int last = mesh2d_layers_row_point(layers, row, row.layer_count);
        if ((mesh.points[row.vertex].flags | mesh.points[last].flags) & mesh2d_point_removed)
            continue;
        if (!hash_find(hidden, row.vertex)) {
            TRY(hash_stored(hash_insert(hidden, row.vertex)));
            mesh2d_point_grid_remove(context.point_grid, row.vertex);
        }
        TRY(mesh2d_point_grid_insert(context.point_grid, mesh.points[last].uv, last));
    }
    return status_ok;
}

// The first front when there are structured boundary layers, around those.
static int mesh2d_frontal_layer_candidates(mesh2d_frontal_context &context)
{
    mesh2d &mesh = *context.mesh;
    if (mesh.edges.count() == 0)
        return status_error;
    prepare_placement(mesh);
    for (int t = 1; t <= mesh.triangle_count; t++)
        if (mesh.triangles[t].mark == mesh2d_mark_layer)
            mesh.colours[t] = static_cast<uint16_t>(context.frozen_colour);
    TRY(show_layers(context));
    for (int t = 1; t <= mesh.triangle_count; t++) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        if (!in_domain(mesh, triangle) || triangle.mark == mesh2d_mark_layer)
            continue;
        for (int k = 0; k < 3; k++) {
            const int n = triangle.neighbours[k];
            const bool layer = n && mesh.triangles[n].mark == mesh2d_mark_layer;
            if (triangle.kinds[k] || layer)
                TRY(add_candidate(context, t, k, n && (layer || !in_domain(mesh, mesh.triangles[n])) ? n : 0, 1));
        }
    }
    return finish_front(context);
}

// The front that a pass leaves for the next one.
static int mesh2d_frontal_next_candidates(mesh2d_frontal_context &context)
{
    mesh2d &mesh = *context.mesh;
    prepare_placement(mesh);
    while (context.accepted.count > 0) {
        const int t = context.accepted.back();
        context.accepted.count--;
        for (int n : mesh.triangles[t].neighbours) {
            if (!n || mesh.colours[n] == context.frozen_colour)
                continue;
            context.flags |= mesh2d_frontal_changed;
            TRY(add_candidate(context, n, edge_towards(mesh.triangles[n], t), t, 0));
        }
    }
    return finish_front(context);
}

// ---- Run ----

static int colour_regions(mesh2d_frontal_context &context)
{
    mesh2d &mesh = *context.mesh;
    TRY(mesh2d_next_colour(mesh));
    context.free_colour = mesh2d_colour_counter(mesh);
    context.frozen_colour = mesh2d_colour_counter(mesh);
    for (int t = 1; t <= mesh.triangle_count; t++)
        mesh.colours[t] =
            static_cast<uint16_t>(in_domain(mesh, mesh.triangles[t]) ? context.free_colour : context.frozen_colour);
    context.workspace.colour = context.free_colour;
    return status_ok;
}

static int run_pass(mesh2d_frontal_context &context)
{
    const mesh2d &mesh = *context.mesh;
    int inserted, retries, open;
    TRY_STEP(mesh, mesh2d_frontal_create_points(context));
    TRY_STEP(mesh, mesh2d_frontal_insert_points(context, inserted, retries));
    TRY_STEP(mesh, mesh2d_frontal_accept_triangles(context, open));
    if (open)
        TRY_STEP(mesh, mesh2d_frontal_force_triangles(context));
    TRY(mesh2d_frontal_sort_candidates(context));
    TRY(mesh2d_frontal_accept_neighbours(context));
    return mesh2d_frontal_next_candidates(context);
}

static int fill_domain(mesh2d_frontal_context &context)
{
    mesh2d &mesh = *context.mesh;
    TRY(context.candidates.reserve(first_capacity));
    TRY(context.accepted.reserve(first_capacity));
    TRY(mesh2d_insert_workspace_init(context.workspace));
    const bool layered = mesh.layer_spec_count > 0 && (is_triangle_mode(mesh) || mesh2d_makes(mesh, "quad_dominant"));
    if (layered)
        TRY(mesh2d_layers_add_points_ahead(mesh, context.workspace));
    TRY(mesh2d_frontal_build_point_grid(context));
    TRY(colour_regions(context));
    if (mesh.has_periodicity)
        TRY(mesh2d_periodic_seams(context));
    mesh.base_point_count = mesh.point_count;
    if (layered) {
        TRY_STEP(mesh, mesh2d_layers_build(mesh, 0));
        mesh.base_point_count = mesh.point_count; // from here on the points of the layers stay as well
    }
    context.start_count = mesh.point_count;

    TRY(mesh.layers ? mesh2d_frontal_layer_candidates(context) : mesh2d_frontal_initial_candidates(context));
    for (int pass = 0; context.candidates.count > 0; pass++) {
        if (mesh.meshflow && pass >= first_widening_pass)
            mesh.too_close_distance = std::min(mesh.too_close_distance + widening, widest_distance);
        context.flags &= ~mesh2d_frontal_changed;
        TRY(mesh2d_check_interrupt(mesh));
        TRY(run_pass(context));
        if (!(context.flags & mesh2d_frontal_changed))
            break;
    }
    if (is_triangle_mode(mesh)) // or flat triangles would get a point on their long side
        TRY(mesh2d_swap_pass(mesh, 1));
    int stamp = 0, halved;
    TRY(mesh2d_halve_long_edges(mesh, 0, stamp, halved));
    TRY(mesh2d_unfold_poles(mesh));
    return mesh2d_compact(mesh);
}

int mesh2d_generate_frontal(mesh2d &mesh)
{
    mesh.integration_threshold = integration_threshold;
    mesh.minimum_step = placement_step;
    mesh.too_close_distance = too_close_distance;
    mesh.base_point_count = mesh.point_count;

    mesh2d_frontal_context context;
    context.mesh = &mesh;
    context.start_count = mesh.point_count;
    context.eval = mesh.eval;
    for (mesh2d_length_polyline &polyline : mesh.polylines)
        polyline.eval = &context.eval;
    int status = status_ok;
    if (!mesh.optimise || !is_triangle_mode(mesh))
        status = mesh2d_swap_pass(mesh, 1);
    if (status == status_ok)
        status = fill_domain(context);
    for (mesh2d_length_polyline &polyline : mesh.polylines) // the optimisation goes on measuring with them
        polyline.eval = &mesh.eval;
    mesh.sampling_grid.reset();
    mesh.colours.release();
    return status;
}
