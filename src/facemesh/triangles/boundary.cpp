// The boundary mesh: insertion of the boundary points, and the regions told apart by the kinds of the edges between
// them.
#include "facemesh/triangles/boundary.h"

#include "facemesh/metric_length.h"
#include "foundation/halving_order.h"

#include <algorithm>

// ---- Insertion ----

// Tries every point that isn't in the mesh yet once, and counts those that still aren't.
static int insert_missing_points(mesh2d &mesh, mesh2d_insert_workspace &workspace, double area_tolerance, int &missing)
{
    missing = 0;
    return for_each_by_halves(mesh.point_count, [&](int i) -> int {
        const int p = i + 1;
        if (mesh.points[p].flags & (mesh2d_point_inserted | mesh2d_point_set_aside))
            return status_ok;
        if (workspace.criterion == mesh2d_criterion::metric)
            TRY(mesh2d_vertex_metric2d(mesh, p, workspace.metric));
        workspace.point = p;
        int ok = 0;
        TRY(mesh2d_insert_point(mesh, workspace, static_cast<float>(area_tolerance), 1, ok));
        missing += !ok;
        return status_ok;
    });
}

// The corners of the box lie far outside the face, where the caller may know no size and no surface. They get the
// metric of the nearest boundary vertex.
static int lend_metrics_to_box(mesh2d &mesh)
{
    for (int corner = 1; corner <= mesh2d_box_corners; corner++) {
        const auto distance2 = [&](int p) { return length2(mesh.points[p].uv - mesh.points[corner].uv); };
        int nearest = mesh2d_box_corners + 1;
        for (int p = nearest + 1; p <= mesh.point_count; p++)
            if (distance2(p) < distance2(nearest))
                nearest = p;
        if (nearest <= mesh.point_count)
            TRY(mesh2d_vertex_metric2d(mesh, nearest, mesh.metrics[corner]));
    }
    return status_ok;
}

// Points that would make too small triangles are tried again with a smaller tolerance, in the end among others.
static int insert_points(mesh2d &mesh)
{
    constexpr int cycles = 16, shrinking_cycles = 11;
    constexpr double first_tolerance = 1e-5, last_tolerance = 1e-12, shrinking = 0.01;
    mesh2d_insert_workspace workspace;
    TRY(mesh2d_insert_workspace_init(workspace));
    workspace.criterion =
        mesh.flags & mesh2d_isotropic_insertion ? mesh2d_criterion::isotropic : mesh2d_criterion::metric;
    if (workspace.criterion == mesh2d_criterion::metric)
        TRY(lend_metrics_to_box(mesh));
    TRY(mesh2d_build_neighbours(mesh));
    double tolerance = first_tolerance;
    for (int cycle = 1; cycle <= cycles; cycle++) {
        int missing;
        TRY(insert_missing_points(mesh, workspace, tolerance, missing));
        if (!missing)
            return status_ok;
        if (cycle <= shrinking_cycles)
            tolerance = std::max(shrinking * tolerance, last_tolerance);
        else if (cycle < cycles)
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

// The region of the triangle beyond an edge of a kind, seen from one region. The triangle keeps what it has when such
// an edge doesn't bound that region.
static int region_beyond(int kind, int region, int has)
{
    const bool second = region >= mesh2d_region_second;
    switch (kind) {
    case mesh2d_kind_boundary:
    case mesh2d_kind_degenerate:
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
    return kind == mesh2d_kind_boundary ||
           (kind >= mesh2d_kind_degenerate && kind <= mesh2d_kind_outside_second_degenerate);
}

// Fills one region after the other from a triangle outside. The triangles beyond the edges of a region are the seeds
// of the next ones.
static int fill_regions(mesh2d &mesh, int seed)
{
    const int stamp = mesh2d_next_visit_stamp(mesh);
    mesh.triangles[0].stamp = stamp; // no neighbour counts as visited
    mesh.triangles[seed].region = mesh2d_region_outside;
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
    return status_ok;
}

int mesh2d_classify_domain(mesh2d &mesh)
{
    TRY(mesh2d_build_neighbours(mesh));
    mesh.flags &= ~mesh2d_second_region;
    int seed = 0;
    for (int p = 1; p <= mesh.point_count && !seed; p++)
        if (mesh.points[p].flags & mesh2d_point_box)
            seed = mesh.points[p].triangle;
    if (!seed)
        return status_error;
    TRY(fill_regions(mesh, seed));

    // Where the boundary doesn't close, the inside reaches the box.
    for (int t = 1; t <= mesh.triangle_count; t++) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        if (is_live(triangle) && triangle.region != mesh2d_region_outside)
            for (int v : triangle.vertices)
                if (mesh.points[v].flags & mesh2d_point_box)
                    return status_error;
    }
    return status_ok;
}
