// The steps of a frontal pass: the proposed points become vertices or merge with near ones, the new vertices are
// inserted, and the triangles that close front edges are frozen, as are their neighbours when those are good already.
#include "facemesh/triangles/boundary.h"
#include "facemesh/triangles/front.h"
#include "foundation/halving_order.h"

#include <algorithm>
#include <cmath>
#include <iterator>

// Compared for each triangle of the ball in pull_vertex: one of area 2 must keep more than 0.02,
// so a move that flattens or turns over a triangle is refused.
constexpr double least_area_left = 0.01; // of the triangles around a vertex that is moved
// Tested before the count goes up: an edge with count 7 is still kept and becomes 8, and with 8 it
// falls out. Candidates that don't have exactly one point are not held to it.
constexpr int last_retry = 7;            // carried over more often, an edge is dropped
constexpr double closing_step = 0.55;    // minimum parameter steps that allow one split
constexpr double neighbour_step = 0.6;
constexpr double neighbour_limit = 1.41421356237;
constexpr double quad_neighbour_limit = 1.2;

// Longest edges of a triangle that was there already and closes a front edge, by the edge's retry count.
constexpr float closing_limits[] = {1.4142135f, 1.4283557f, 2.1213202f, 2.828427f, 4.0f};

// A settled point has its vertex, by merging or by insertion, and is passed over by creation and
// insertion. A point whose vertex was only made is not settled yet, and a rejected one isn't by
// that flag alone.
static bool is_settled(const mesh2d_front_point &point)
{
    return point.flags & (mesh2d_front_existing | mesh2d_front_inserted);
}

// ---- Creation ----

static int find_close_vertex(mesh2d_frontal_context &context, const mesh2d_front_candidate &candidate, int k,
                             int &vertex)
{
    mesh2d &mesh = *context.mesh;
    const mesh2d_front_point &point = candidate.points[k];
    const int mode = mesh.tight_uv_mode;
    // In mode 2 the triangle around the point decides, and the cavity buffer serves as scratch
    // room for finding it, so its contents are lost. In mode 1 the point's own flag decides; any
    // other mode stays with the search in the plane.
    const bool by_cells = mode == 2 ? mesh2d_frontal_needs_cell_search(mesh, candidate, k, context.workspace.cavity)
                                    : mode == 1 && (point.flags & mesh2d_front_tight);
    if (!by_cells)
        return mesh2d_frontal_too_close(context, point.uv, point.xyz, point.metric, point.size, vertex);
    // The search takes its place and size from what is stored here, so this call must come first.
    // It has no box in the plane and prunes the tree by distances in space alone. Like the other
    // search it gives 0 when no vertex is near.
    mesh2d_cell_grid_query_begin(context.cell_grid, point.uv, point.xyz, point.size, mesh.too_close_distance);
    vertex = mesh2d_cell_grid_search(context.cell_grid, mesh);
    return status_ok;
}

// A new vertex that serves an edge although it is further than the largest size from one of its ends moves halfway
// there.
static int pull_vertex(mesh2d_frontal_context &context, const mesh2d_front_candidate &candidate, int vertex)
{
    mesh2d &mesh = *context.mesh;
    const auto is_far = [&](int end) {
        return length2(mesh.points[end].xyz - mesh.points[vertex].xyz) > mesh.max_size2;
    };
    // End a goes first; when both ends are too far, the vertex moves towards a only. 0 means that
    // neither is.
    const int end = is_far(candidate.a) ? candidate.a : is_far(candidate.b) ? candidate.b : 0;
    if (!end)
        return status_ok;
    const vec2 uv = 0.5 * (mesh.points[vertex].uv + mesh.points[end].uv);
    // This borrows the cavity buffer of the workspace, which is free here because no cavity is
    // under construction while points are created.
    buffer<int> &ball = context.workspace.cavity;
    int ok;
    TRY(mesh2d_vertex_ball(mesh, vertex, ball));
    TRY(mesh2d_check_vertex_move(mesh, vertex, uv, ball, ok));
    for (const int t : ball) { // another vertex may have been pulled to the very place
        const mesh2d_triangle &triangle = mesh.triangles[t];
        const int k = corner_of(triangle, vertex);
        const vec2 &b = mesh.points[triangle.vertices[next_corner(k)]].uv;
        const vec2 &c = mesh.points[triangle.vertices[previous_corner(k)]].uv;
        // Both areas are taken over the same opposite edge, before and after the move. The
        // comparison is strict, so a triangle that would shrink to area 0 fails, and one failure
        // settles the answer for the whole ball.
        ok = ok && signed_area(uv, b, c) > least_area_left * signed_area(mesh.points[vertex].uv, b, c);
    }
    // A refused move is no error: the vertex stays where it is, with its metric and size
    // untouched, and the point remains merged with it.
    if (!ok)
        return status_ok;
    mesh2d_size size;
    // This has to come before the surface point is asked for: that call gets no place of its own,
    // only the evaluation state that was used here for uv.
    TRY(mesh2d_metric_at_uv(mesh, mesh.eval, uv, &mesh.metrics[vertex], size));
    mesh2d_set_size(mesh, vertex, size);
    vec3 xyz;
    TRY(mesh2d_surface_point(mesh.eval, xyz));
    // The tree finds a vertex by its stored place, so it must leave before uv changes. It goes
    // back in only after place, position and size are new, because the insertion reads the latter
    // two to widen the nodes on its way down.
    mesh2d_point_grid_remove(context.point_grid, vertex);
    mesh.points[vertex].uv = uv;
    mesh.points[vertex].xyz = xyz;
    return mesh2d_point_grid_insert(context.point_grid, uv, vertex);
}

static int create_point(mesh2d_frontal_context &context, const mesh2d_front_candidate &candidate,
                        mesh2d_front_point &point)
{
    mesh2d &mesh = *context.mesh;
    const bool stays_near = (point.flags & mesh2d_front_near) && mesh.max_size == 0; // else vertices are pulled
    // One entry for each new vertex, even when it has no base to record, since is_made_near finds
    // entries by number: with first_made 101, vertex 103 owns entry 2. Leaving one out would shift
    // all that follow.
    TRY(context.bases.append(stays_near ? mesh2d_front_base{candidate.a, candidate.b} : mesh2d_front_base{}));
    int id;
    TRY(mesh2d_add_point(mesh, point.uv, point.xyz, id));
    // The flag passes from the point to the vertex, where the length tests and the choice of
    // search look for it.
    if (point.flags & mesh2d_front_tight)
        mesh.points[id].flags |= mesh2d_point_tight;
    mesh.metrics[id] = point.metric;
    // The size must be there before the vertex enters the grid. The nodes store its inverse as a
    // bound, and without a size that bound drops to 0, which stops the metric pruning for the
    // nodes above it.
    mesh2d_set_size(mesh, id, point.size);
    point.vertex = id;
    point.flags &= ~mesh2d_front_rejected;
    // The vertex enters the grid at once, although it is not in the triangulation yet, so that
    // later candidates of the same pass can merge with it instead of placing another one beside
    // it.
    return mesh2d_point_grid_insert(context.point_grid, point.uv, id);
}

// Gives each unsettled point a vertex, a near one if there is one and otherwise a new one.
// Candidates are handled in list order, and that matters: an earlier one makes the vertex that a
// later one merges with. Nothing is triangulated here; that is left to
// mesh2d_frontal_insert_points.
int mesh2d_frontal_create_points(mesh2d_frontal_context &context)
{
    mesh2d &mesh = *context.mesh;
    const bool triangles = is_triangle_mode(mesh);
    context.bases.clear();
    // Taken before the first vertex is added, so that the numbers from here on match the entries
    // of bases.
    context.first_made = mesh.point_count + 1;
    TRY(mesh2d_reserve(mesh, context.candidates.count / 2 + 1, 0));
    for (mesh2d_front_candidate &candidate : context.candidates)
        for (int k = 0; k < candidate.point_count; k++) {
            mesh2d_front_point &point = candidate.points[k];
            if (is_settled(point))
                continue;
            // The vertex is already chosen and stored in the point, so there is nothing to search
            // for or to make.
            if (candidate.flags & mesh2d_candidate_existing_apex) {
                point.flags |= mesh2d_front_existing;
                continue;
            }
            int close;
            TRY(find_close_vertex(context, candidate, k, close));
            if (!close) {
                TRY(create_point(context, candidate, point));
                continue;
            }
            point.flags |= mesh2d_front_existing;
            point.vertex = close;
            // Vertices up to start_count are never moved here. The merge is recorded first and
            // holds whether or not the move succeeds.
            if (triangles && mesh.max_size != 0 && close > context.start_count)
                TRY(pull_vertex(context, candidate, close));
        }
    return status_ok;
}

// ---- Insertion ----

int mesh2d_frontal_lies_on_edge(mesh2d &mesh, const mesh2d_insert_workspace &workspace, const mesh2d_front_point &point,
                                bool &flat)
{
    // Looks for a side of the cavity over which the point has almost no height, and stops at the
    // first. Only sides with a kind of their own or with a layer triangle behind them count; the
    // others are passed over without measuring.
    flat = false;
    for (int i = 1; i < workspace.sides.count && !flat; i++) {
        const mesh2d_cavity_side &side = workspace.sides[i];
        const mesh2d_triangle &triangle = mesh.triangles[side.triangle];
        const int n = triangle.neighbours[side.corner];
        if (!triangle.kinds[side.corner] && !(n && mesh.triangles[n].mark == mesh2d_mark_layer))
            continue;
        double height;
        TRY(mesh2d_height_over_edge(mesh, point, side.first, side.last, height));
        flat = height < mesh2d_least_height;
    }
    return status_ok;
}

static int insert_candidate_point(mesh2d_frontal_context &context, const mesh2d_front_candidate &candidate,
                                  mesh2d_front_point &point, double tolerance)
{
    mesh2d &mesh = *context.mesh;
    mesh2d_insert_workspace &workspace = context.workspace;
    // The search for the cavity starts next to the front edge: in the triangle across it from the
    // outer one, or, without an outer triangle, in the one stored with end a.
    workspace.start = candidate.outer_triangle
                          ? mesh.triangles[candidate.outer_triangle].neighbours[candidate.outer_edge]
                          : mesh.points[candidate.a].triangle;
    workspace.point = point.vertex;
    workspace.metric = point.metric;
    workspace.criterion =
        context.flags & mesh2d_frontal_metric_criterion ? mesh2d_criterion::metric : mesh2d_criterion::isotropic;
    int ok;
    TRY(mesh2d_delaunay_cavity(mesh, workspace, static_cast<float>(tolerance), 1, ok));
    if (!ok) {
        // Two failures are told apart. When no cavity was built the point is rejected for good;
        // when one was built but not accepted, the point stays open and a later pass may try it
        // with another tolerance.
        if (workspace.status != mesh2d_cavity_built)
            point.flags |= mesh2d_front_rejected;
        return status_ok;
    }
    bool flat;
    // This must be asked between building and filling: the sides exist by now, and the
    // triangulation is still unchanged, so a flat point can be rejected without undoing anything.
    TRY(mesh2d_frontal_lies_on_edge(mesh, workspace, point, flat));
    if (flat) {
        point.flags |= mesh2d_front_rejected;
        return status_ok;
    }
    TRY(mesh2d_delaunay_fill(mesh, workspace));
    point.flags |= mesh2d_front_inserted;
    // The flag on the vertex is what forget_missing_vertices goes by for the points that merged
    // with it, as they don't carry the inserted flag themselves.
    mesh.points[point.vertex].flags |= mesh2d_point_inserted;
    return status_ok;
}

// Vertices that were made but are not in the triangulation leave the grid, and what merged with them is free again:
// nothing could ever close with them.
static void forget_missing_vertices(mesh2d_frontal_context &context)
{
    mesh2d &mesh = *context.mesh;
    for (mesh2d_front_candidate &candidate : context.candidates)
        for (int k = 0; k < candidate.point_count; k++) {
            mesh2d_front_point &point = candidate.points[k];
            // Rejected points and those still open both end up here, since neither is settled.
            // Their vertices have kept the place under which they were put into the grid, so the
            // removal finds them.
            if (!is_settled(point))
                mesh2d_point_grid_remove(context.point_grid, point.vertex);
            else if (!(mesh.points[point.vertex].flags & mesh2d_point_inserted))
                point.flags &= ~mesh2d_front_existing;
        }
}

int mesh2d_frontal_insert_points(mesh2d_frontal_context &context, int &inserted, int &retries)
{
    // This adds up over all passes, while retries is overwritten by each one and ends as the
    // number of points that the last pass left open.
    inserted = 0;
    buffer<int> open; // candidates with points that are to be inserted: in quadrangle modes every second one has none
    const auto is_open = [](const mesh2d_front_point &point) {
        return !is_settled(point) && !(point.flags & mesh2d_front_rejected);
    };
    const auto insert_all = [&](double tolerance, int &left) -> int {
        // The list is made anew for each pass, because the one before has inserted or rejected
        // some of the points.
        open.clear();
        for (int i = 0; i < context.candidates.count; i++) {
            const mesh2d_front_candidate &candidate = context.candidates[i];
            if (std::any_of(candidate.points, candidate.points + candidate.point_count, is_open))
                TRY(open.append(i));
        }
        const auto insert = [&](int i) -> int {
            TRY(mesh2d_check_interrupt_in_loop(*context.mesh));
            mesh2d_front_candidate &candidate = context.candidates[open[i]];
            for (int k = 0; k < candidate.point_count; k++) {
                mesh2d_front_point &point = candidate.points[k];
                // A candidate is listed as soon as one of its points is open, so the others may be
                // finished already.
                if (!is_open(point))
                    continue;
                TRY(insert_candidate_point(context, candidate, point, tolerance));
                if (point.flags & mesh2d_front_inserted)
                    inserted++;
                else
                    left += !(point.flags & mesh2d_front_rejected);
            }
            return status_ok;
        };
        TRY(for_each_by_halves(open.count, insert));
        retries = left;
        return status_ok;
    };
    TRY(mesh2d_insert_in_passes(insert_all));
    // Only after the last pass is it certain which vertices are missing; earlier, this would take
    // away some that a later tolerance still lets in.
    forget_missing_vertices(context);
    return status_ok;
}

// ---- Closing edges ----

int mesh2d_front_inner_triangle(mesh2d &mesh, const mesh2d_front_candidate &candidate, int &triangle, int &apex)
{
    // An apex of 0 tells the callers that there is no triangle to close the edge with. An edge
    // with an outer triangle is followed across it; any other has to be found by its two ends.
    apex = 0;
    if (candidate.outer_triangle) {
        triangle = mesh.triangles[candidate.outer_triangle].neighbours[candidate.outer_edge];
        if (triangle) {
            const mesh2d_triangle &t = mesh.triangles[triangle];
            // Edge k lies opposite corner k, so the index of the shared edge is also that of the
            // apex. A negative index means that the triangle doesn't name the outer one as its
            // neighbour.
            const int k = edge_towards(t, candidate.outer_triangle);
            apex = k < 0 ? 0 : t.vertices[k];
        }
        return status_ok;
    }
    TRY(mesh2d_find_edge(mesh, candidate.a, candidate.b, triangle));
    if (!triangle)
        return status_ok;
    // The triangle found may lie on either side. On the inner side b follows a: for the edge from
    // 5 to 8, a triangle 8, 5, 3 has 3 after 5, so the step goes across the edge opposite 3.
    if (const mesh2d_triangle &t = mesh.triangles[triangle];
        t.vertices[next_corner(corner_of(t, candidate.a))] != candidate.b) {
        const int k = third_corner(corner_of(t, candidate.a), corner_of(t, candidate.b));
        triangle = t.neighbours[k];
    }
    for (int v : mesh.triangles[triangle].vertices)
        if (v != candidate.a && v != candidate.b)
            apex = v;
    return status_ok;
}

// Freezes the triangles that insertion has already formed as proposed. The count of open
// candidates covers those without exactly one point and those whose edge has another apex;
// rejected ones are not in it. Starts the accepted list afresh, so it has to run before the other
// steps that freeze.
int mesh2d_frontal_accept_triangles(mesh2d_frontal_context &context, int &open)
{
    open = 0;
    context.accepted.clear();
    for (mesh2d_front_candidate &candidate : context.candidates) {
        const mesh2d_front_point &point = candidate.points[0];
        if (candidate.point_count != 1) {
            open++;
            continue;
        }
        if (point.flags & mesh2d_front_rejected)
            continue;
        // The point merged with an end of its own edge, so no triangle can come of it. The edge is
        // finished without freezing anything.
        if (point.vertex == candidate.a || point.vertex == candidate.b) {
            candidate.flags |= mesh2d_candidate_done;
            continue;
        }
        int triangle, apex;
        TRY(mesh2d_front_inner_triangle(*context.mesh, candidate, triangle, apex));
        if (!apex || apex != point.vertex) {
            open++;
            continue;
        }
        candidate.flags |= mesh2d_candidate_done;
        TRY(mesh2d_freeze(context, triangle));
    }
    return status_ok;
}

static int force_triangle(mesh2d_frontal_context &context, mesh2d_front_candidate &candidate)
{
    mesh2d &mesh = *context.mesh;
    const mesh2d_front_point &point = candidate.points[0];
    // Forcing is kept for settled points with a vertex newer than start_count that belongs to a
    // triangle. The other candidates are left as they are for the sorting step.
    if ((candidate.flags & mesh2d_candidate_done) || !is_settled(point) || point.vertex <= context.start_count ||
        !mesh.points[point.vertex].triangle || !is_forcing_due(candidate))
        return status_ok;
    const int to_a[2] = {candidate.a, point.vertex}, to_b[2] = {candidate.b, point.vertex};
    int missing;
    TRY(mesh2d_force_edge(mesh, to_a, to_b, context.frozen_colour, missing));
    if (missing)
        return status_ok;
    // Looked up only now, since forcing changes the triangles. Even with both edges in place the
    // apex can differ, when another vertex lies inside the triangle that they bound with the front
    // edge.
    int triangle, apex;
    TRY(mesh2d_front_inner_triangle(mesh, candidate, triangle, apex));
    if (apex != point.vertex)
        return status_ok;
    candidate.flags |= mesh2d_candidate_done;
    return mesh2d_freeze(context, triangle);
}

int mesh2d_frontal_force_triangles(mesh2d_frontal_context &context)
{
    for (int i = 0; i < context.candidates.count; i++) {
        if (context.candidates[i].point_count == 1)
            TRY(force_triangle(context, context.candidates[i]));
        else
            TRY(mesh2d_quad_accept_candidate(context, i));
    }
    return status_ok;
}

// ---- Triangles that are good already ----

// Whether one of two vertices was made near the other in this pass.
static bool is_made_near(const mesh2d_frontal_context &context, int v, int w)
{
    const auto is_base = [&](int point, int end) {
        // Vertices from before this pass give a negative index and have no base: with first_made
        // 101, vertex 40 gives -61. The caller asks both ways round, as either of the two may be
        // the newer one.
        const int i = point - context.first_made;
        return i >= 0 && i < context.bases.count && (context.bases[i].a == end || context.bases[i].b == end);
    };
    return is_base(v, w) || is_base(w, v);
}

// Polyline A set up for the tests on finished triangles: lengths in space, with one split at most.
struct closing_test {
    const mesh2d_frontal_context &context;
    mesh2d &mesh;
    mesh2d_length_polyline &polyline;
    const bool by_plane; // as for an existing apex

    // The test borrows the first polyline of the mesh and sets the step for the mesh as a whole,
    // so no two tests with different steps may be in use at once.
    closing_test(const mesh2d_frontal_context &run, double step)
        : context(run), mesh(*run.mesh), polyline(mesh.polylines[0]), by_plane(mesh.flags & mesh2d_anisotropic)
    {
        mesh.minimum_step = step;
    }
    // An edge with a tight end leaves the flags at 0; refinement is switched on again here for the
    // next user of the polyline.
    ~closing_test() { polyline.flags |= mesh2d_polyline_refine; }

    // Whether both edges from a corner of a triangle are within a metric length. What can't be measured is not.
    bool are_short(const mesh2d_triangle &t, int corner, double limit)
    {
        mesh2d_length_end apex;
        if (mesh2d_vertex_end(mesh, t.vertices[corner], by_plane, apex) != status_ok)
            return false;
        const uint32_t apex_flags = mesh.points[t.vertices[corner]].flags;
        for (int v : {t.vertices[next_corner(corner)], t.vertices[previous_corner(corner)]}) {
            mesh2d_length_end end;
            const bool tight = (apex_flags | mesh.points[v].flags) & mesh2d_point_tight;
            // Such a vertex was placed to suit this end, so the edge passes unmeasured. A tight
            // end takes that privilege away.
            if (!tight && is_made_near(context, t.vertices[corner], v))
                continue;
            polyline.flags = tight ? 0 : mesh2d_polyline_refine | (by_plane ? mesh2d_polyline_length_2d : 0);
            // The quick test comes before the integration and can spare it. The last comparison is
            // written as a negation so that a length that is not a number fails too.
            if (mesh2d_vertex_end(mesh, v, by_plane, end) != status_ok ||
                mesh2d_surely_farther(mesh, apex, end, limit) ||
                mesh2d_integrate_length(mesh, apex, end, polyline) != status_ok ||
                !(polyline.samples.back().length_3d <= limit))
                return false;
        }
        return true;
    }
};

// Decides on an edge after its pass: kept is true when the next pass tries it again.
static int sort_candidate(mesh2d_frontal_context &context, closing_test &test, mesh2d_front_candidate &candidate,
                          bool &kept)
{
    mesh2d &mesh = *context.mesh;
    const mesh2d_front_point &point = candidate.points[0];
    kept = false;
    // These leave the front: a rejected point is not proposed again for this edge, and a finished
    // edge has its triangle or needs none.
    if ((point.flags & mesh2d_front_rejected) || (candidate.flags & mesh2d_candidate_done))
        return status_ok;
    int triangle, apex;
    TRY(mesh2d_front_inner_triangle(mesh, candidate, triangle, apex));
    // Nothing can be judged without a triangle, so only the retry count decides.
    if (!triangle || !apex) {
        kept = candidate.retry_count <= last_retry;
        return status_ok;
    }
    // Another edge has frozen this triangle already, which closes this one as well.
    if (is_frozen(context, triangle))
        return status_ok;
    if (apex == point.vertex) {
        candidate.flags |= mesh2d_candidate_done;
        return mesh2d_freeze(context, triangle);
    }
    const mesh2d_triangle &t = mesh.triangles[triangle];
    constexpr int last_limit = static_cast<int>(std::size(closing_limits)) - 1;
    // The limit loosens with each retry: 1.41 at first, 2.12 at count 2, and 4 from count 4 on, as
    // higher counts share the last entry. An edge that keeps failing thus accepts a worse
    // triangle.
    if (test.are_short(t, corner_of(t, apex), closing_limits[std::min(candidate.retry_count, last_limit)]))
        return mesh2d_freeze(context, triangle);
    kept = mesh.colours[triangle] == context.free_colour && candidate.retry_count <= last_retry;
    return status_ok;
}

// Thins out the list in place for the next pass. The write position never overtakes the read
// position, so no candidate is lost before it is looked at: if the second and fourth of four are
// kept, they end up first and second.
int mesh2d_frontal_sort_candidates(mesh2d_frontal_context &context)
{
    mesh2d &mesh = *context.mesh;
    closing_test test(context, closing_step);
    int count = 0;
    for (mesh2d_front_candidate &candidate : context.candidates) {
        bool kept;
        if (candidate.point_count == 1) {
            TRY(sort_candidate(context, test, candidate, kept));
            if (kept)
                context.flags |= mesh2d_frontal_changed;
        } else {
            int triangle, apex;
            TRY(mesh2d_front_inner_triangle(mesh, candidate, triangle, apex));
            // These have no limit on retries; they stay until they are done or their inner
            // triangle is frozen. They don't set the changed flag either.
            kept = !(candidate.flags & mesh2d_candidate_done) && (!triangle || !is_frozen(context, triangle));
        }
        if (!kept)
            continue;
        candidate.retry_count++;
        context.candidates[count++] = candidate;
    }
    context.candidates.count = count;
    return status_ok;
}

int mesh2d_frontal_accept_neighbours(mesh2d_frontal_context &context)
{
    mesh2d &mesh = *context.mesh;
    closing_test test(context, neighbour_step);
    const double limit = is_triangle_mode(mesh) ? neighbour_limit : quad_neighbour_limit;
    // The count is read again in each round and entries are reached by index, so triangles that
    // join the list while the loop runs get their neighbours examined too.
    for (int i = 0; i < context.accepted.count; i++) {
        const int t = context.accepted[i];
        // The corner tested is the one opposite the shared edge, so the two edges measured are
        // those that the frozen triangle doesn't have. The shared edge itself is not measured.
        for (int n : mesh.triangles[t].neighbours)
            if (n && !is_frozen(context, n) &&
                test.are_short(mesh.triangles[n], edge_towards(mesh.triangles[n], t), limit))
                TRY(mesh2d_freeze(context, n));
    }
    return status_ok;
}
