// The boundary mesh: insertion of the boundary points, the regions told apart by the kinds of the edges between them,
// and the swap passes that later stages use too.
#include "facemesh/boundary.h"

#include "facemesh/metric_length.h"

#include <algorithm>
#include <cmath>

// ---- Insertion ----

static int insert_points(mesh2d &mesh)
{
    mesh2d_insert_workspace workspace;
    TRY(mesh2d_insert_workspace_init(workspace));
    const bool isotropic = mesh.flags & mesh2d_isotropic_insertion;
    workspace.criterion = isotropic ? mesh2d_criterion::isotropic : mesh2d_criterion::metric;
    TRY(mesh2d_build_neighbours(mesh));

    // Every second point of those left, so to say: point after point along a loop, each would see the whole other side.
    int first_stride = 1;
    while (first_stride <= mesh.point_count / 2)
        first_stride *= 2;
    double tolerance = 1e-5;
    for (int cycle = 1; cycle <= 16; cycle++) {
        int failures = 0;
        for (int stride = first_stride; stride > 0; stride /= 2)
            for (int p = stride; p <= mesh.point_count; p += 2 * stride) {
                if (mesh.points[p].flags & (mesh2d_point_inserted | mesh2d_point_set_aside))
                    continue;
                if (!isotropic)
                    TRY(mesh2d_vertex_metric2d(mesh, p, workspace.metric));
                workspace.point = p;
                int ok = 0;
                TRY(mesh2d_insert_point(mesh, workspace, static_cast<float>(tolerance), 1, ok));
                failures += !ok;
            }
        if (!failures)
            return status_ok;
        if (cycle <= 11)
            tolerance = std::max(0.01 * tolerance, 1e-12);
        else if (cycle <= 15)
            TRY(mesh2d_swap_pass(mesh, 0));
    }
    return status_error;
}

int mesh2d_insert_boundary_points(mesh2d &mesh)
{
    const int status = insert_points(mesh);
    mesh2d_free_location_grid(mesh);
    return status;
}

// ---- Classification ----

// The region beyond an edge of a kind, seen from one region; the one that the triangle has when the kind says nothing.
static int region_beyond(int kind, int region, int has)
{
    const bool second = region >= mesh2d_region_second;
    switch (kind) {
    case mesh2d_kind_boundary:
    case mesh2d_kind_boundary3:
        return region == mesh2d_region_outside  ? mesh2d_region_inside
               : region == mesh2d_region_inside ? mesh2d_region_outside
                                                : has;
    case mesh2d_kind_inside_second:
        return region == mesh2d_region_inside ? mesh2d_region_second : second ? mesh2d_region_inside : has;
    default: // outside and second
        return region == mesh2d_region_outside ? mesh2d_region_second : second ? mesh2d_region_outside : has;
    }
}

static bool separates(int kind)
{
    return kind == mesh2d_kind_boundary || (kind >= mesh2d_kind_boundary3 && kind <= mesh2d_kind_outside_second6);
}

int mesh2d_classify_domain(mesh2d &mesh)
{
    TRY(mesh2d_build_neighbours(mesh));
    const int stamp = mesh2d_next_visit_stamp(mesh);
    mesh.triangles[0].stamp = stamp;
    mesh.flags &= ~mesh2d_second_region;
    int seed = 0;
    for (int p = 1; p <= mesh.point_count && !seed; p++)
        if (mesh.points[p].flags & mesh2d_point_box)
            seed = mesh.points[p].triangle;
    if (!seed)
        return status_error;
    mesh.triangles[seed].region = mesh2d_region_outside;

    // Seeds come in waves, each beyond the regions of the one before; a region is complete before its seeds' turn.
    buffer<int> seeds, region;
    TRY(seeds.append(seed));
    for (int i = 0; i < seeds.count; i++) {
        if (mesh.triangles[seeds[i]].stamp == stamp)
            continue;
        const int state = mesh.triangles[seeds[i]].region;
        region.clear();
        TRY(region.append(seeds[i]));
        mesh.triangles[seeds[i]].stamp = stamp;
        for (int j = 0; j < region.count; j++) {
            const mesh2d_triangle &t = mesh.triangles[region[j]];
            for (int k = 0; k < 3; k++) {
                const int n = t.neighbours[k];
                mesh2d_triangle &neighbour = mesh.triangles[n];
                if (neighbour.stamp == stamp)
                    continue;
                if (!separates(t.kinds[k])) {
                    neighbour.stamp = stamp;
                    TRY(region.append(n));
                    continue;
                }
                neighbour.region = region_beyond(t.kinds[k], state, neighbour.region) & 3;
                if (neighbour.region == mesh2d_region_second)
                    mesh.flags |= mesh2d_second_region;
                TRY(seeds.append(n));
            }
        }
        for (int t : region)
            mesh.triangles[t].region = state & 3;
    }

    for (int t = 1; t <= mesh.triangle_count; t++) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        if (is_live(triangle) && triangle.region != mesh2d_region_outside)
            for (int v : triangle.vertices)
                if (mesh.points[v].flags & mesh2d_point_box)
                    return status_error;
    }
    return status_ok;
}

// ---- Swap passes ----

// Tries every edge of the marked triangles, those that carry the stamp, in cycles. A swap marks both triangles, a cycle
// without any takes a triangle's mark away.
template <class skip_fn, class swap_fn>
static int swap_marked(mesh2d &mesh, int limit, bool stop_when_level, skip_fn skip, swap_fn swap)
{
    const int stamp = mesh2d_next_visit_stamp(mesh);
    for (int t = 1; t <= mesh.triangle_count; t++)
        mesh.triangles[t].stamp = stamp;
    int status = status_ok, previous_swaps = -1;
    for (int cycle = 0; cycle < limit; cycle++) {
        int swaps = 0, marked_again = 0;
        for (int t = 1; t <= mesh.triangle_count; t++) {
            mesh2d_triangle &triangle = mesh.triangles[t];
            if (triangle.stamp != stamp || !is_live(triangle) || skip(triangle))
                continue;
            bool changed = false;
            for (int k = 0; k < 3; k++) {
                const int n = triangle.neighbours[k];
                if (!n)
                    continue;
                int swapped = 0;
                status = swap(t, k, swapped);
                if (!swapped)
                    continue;
                swaps++;
                changed = true;
                marked_again += mesh.triangles[n].stamp != stamp;
                mesh.triangles[n].stamp = stamp;
            }
            if (!changed)
                triangle.stamp = 0;
        }
        if (!swaps || (stop_when_level && swaps == previous_swaps && !marked_again))
            break;
        previous_swaps = swaps;
    }
    return status;
}

int mesh2d_swap_pass(mesh2d &mesh, int metric)
{
    mesh2d_swap_criteria criteria;
    criteria.area_tolerance = 1e-8;
    if (!metric)
        criteria.plane_gain_factor = 1.001;
    return swap_marked(
        mesh, 500, true, [&](const mesh2d_triangle &t) { return !in_domain(mesh, t) || t.mark == mesh2d_mark_layer; },
        [&](int t, int k, int &swapped) {
            return metric ? mesh2d_swap_metric_delaunay(mesh, t, k, criteria, swapped)
                          : mesh2d_swap_edge(mesh, t, k, criteria, swapped);
        });
}

int mesh2d_swap_pass_circumcircle(mesh2d &mesh)
{
    mesh2d_swap_criteria criteria;
    criteria.area_tolerance = 1e-12;
    criteria.circumcircle = 1;
    criteria.plane_gain_factor = INFINITY; // nothing but the circles asks for a swap
    return swap_marked(
        mesh, 70, false, [](const mesh2d_triangle &) { return false; },
        [&](int t, int k, int &swapped) { return mesh2d_swap_edge(mesh, t, k, criteria, swapped); });
}
