// Parts what crosses, cycle by cycle. A cycle looks at the triangles and wire edges that have changed since the last
// one began, and repairs each crossing with one small step; the later the cycle, the more a step may cost. What is
// given up gets its former stamp back, so that the work ends.

#include "postprocess/crossings/intersection_repair.h"
#include "postprocess/element_grid.h"
#include "postprocess/operators/edge_collapse.h"
#include "postprocess/operators/edge_swap.h"
#include "postprocess/operators/point_insertion.h"
#include "postprocess/passes.h"
#include "run/smesh_setup.h"
#include "run/smesh_shape.h"
#include "sizing/process.h"

#include <algorithm>

constexpr int last_cycle = 26;
constexpr int steps_of_progress = 28;
constexpr int items_between_checks = 2000;
constexpr int tests_between_checks = 500;
constexpr int kept_feet = 4096;
constexpr double least_geometric_factor = 1e-11;

namespace
{

struct correction {
    smesh &mesh;
    mpp_intersection_params params;
    double start_time = veldra_work_seconds();
    int vertex_count;   // before anything was repaired
    int last_stamp = 0; // what carries it or a later one is looked at
    int last_percentage;
    int crossing_count = 0; // of triangles and wire edges, at first
    int first_repairs = 0;  // of elements that the first cycle changed
    bool found_any = false; // crossing, in any cycle
    buffer<mpp_known_foot> feet{};
    bool interrupted = false; // by the user
    bool late = false;        // out of time

    explicit correction(smesh &of)
        : mesh(of), vertex_count(of.vertices.count), last_percentage(static_cast<int>(of.progress_start))
    {
    }
    bool must_end()
    {
        interrupted = interrupted || mpp_is_interrupted(mesh);
        late = late || veldra_work_seconds() - start_time > mesh.intersection_seconds;
        return interrupted || late;
    }
    bool has_ended() const { return interrupted || late; }
};

} // namespace

// ---- Messages ----

static void report_progress(correction &c, int cycle)
{
    const smesh &mesh = c.mesh;
    const double step = (mesh.progress_end - mesh.progress_start) / steps_of_progress;
    const int percentage = static_cast<int>(cycle * step + std::trunc(mesh.progress_start));
    if (mesh.verbosity < 1 || percentage == c.last_percentage)
        return;
    c.last_percentage = percentage;
    const double value = percentage, of_pass = (100 * cycle - 100) / last_cycle;
    smesh_message(mesh, message_progress, {nullptr, 0, &value, 1},
                  "Progress : %.2lf%%  (post processing progress : %.2lf%%)\n", value, of_pass);
}

// ---- The schedule ----

static void set_up_cycle(mpp_intersection_params &params, int cycle)
{
    params.cycle = cycle;
    params.keep_swapping = cycle == 20;
    params.periodic_insertion = cycle == 6;
    params.move_reach = cycle % 3 == 0 ? std::pow(0.1, cycle / 3) : 0.07;
    if (cycle > 1)
        params.swap_geometric_factor = std::max(params.swap_geometric_factor - 0.2, least_geometric_factor);
    switch (cycle) {
    case 4: params.swap_quality_factor = 0.3; break;
    case 6: params.swap_quality_factor = 0.2; break;
    case 8: params.swap_quality_factor = 0.1; break;
    case 10:
        params.late_cycles = true;
        params.swap_quality_factor = 0.05;
        break;
    case 15:
        params.all_curve_sides = true;
        params.swap_quality_factor = 0.001;
        params.swap_fold_tolerance = 1e-6;
        break;
    case 20: params.swap_fold_tolerance = 1e-9; break;
    default: break;
    }
}

// Mends the shape of what the last cycles changed.
static int sweep_swaps(smesh &mesh, int last_stamp)
{
    constexpr int cycles = 3;
    smesh_swap_options options;
    options.quality_factor = options.deviation_factor = 1.01;
    options.keeps_sizes = true;
    options.fold_tolerance = 0.00015;
    for (int e = 1; e <= mesh.elements.count; e++)
        for (int side = 0; side < 3; side++) {
            const smesh_element &element = mesh.element(e);
            bool swapped = false;
            if (is_live(element) && element.corner_count == 3 && element.pass_stamp >= last_stamp - cycles)
                TRY(carry_on(smesh_swap_edge(mesh, e, side, 0, options, swapped)));
        }
    return status_ok;
}

// ---- Pairs ----

static int prepare_repairs(correction &c)
{
    smesh &mesh = c.mesh;
    if (!c.feet.empty())
        return status_ok;
    for (int v = 1; v <= mesh.vertices.count; v++)
        if (is_live(mesh.vertex(v)))
            mesh.vertex(v).worst_quality = static_cast<float>(smesh_vertex_ball_min_quality(mesh, v));
    TRY(c.feet.resize(kept_feet));
    c.params.feet = &c.feet;
    return status_ok;
}

// Each repair may delete what the next one needs.
static int repair_crossing(correction &c, int e, int f, const smesh_shared_corners &shared, bool &unrepairable)
{
    smesh &mesh = c.mesh;
    const auto are_live = [&] { return is_live(mesh.element(e)) && is_live(mesh.element(f)); };
    TRY(mpp_intersection_insert_corners(mesh, e, f, shared, c.params, unrepairable));
    if (unrepairable)
        return status_ok;
    if (c.params.late_cycles && are_live())
        TRY(mpp_intersection_split_curve_side(mesh, e, f, c.params));
    return are_live() ? mpp_intersection_swap_crossing_side(mesh, e, f, c.params) : status_ok;
}

static int repair_triangles(correction &c, int e, int f, int crossing, const smesh_shared_corners &shared)
{
    smesh &mesh = c.mesh;
    TRY(prepare_repairs(c));
    const int stamps[2] = {mesh.element(e).pass_stamp, mesh.element(f).pass_stamp};
    mesh.element(e).pass_stamp = mesh.element(f).pass_stamp = mesh.pass_stamp;
    if (c.params.cycle == last_cycle - 1) {
        TRY(mpp_intersection_collapse_folded_slivers(mesh, e));
        return is_live(mesh.element(f)) ? mpp_intersection_collapse_folded_slivers(mesh, f) : status_ok;
    }
    const unsigned flags = mesh.element(e).flags | mesh.element(f).flags;
    bool given_up = false;
    if (crossing != smesh_folded || flags & smesh_element_was_fold)
        TRY(repair_crossing(c, e, f, shared, given_up));
    else
        TRY(mpp_intersection_split_fold(mesh, e, f));
    if (given_up) {
        mesh.element(e).pass_stamp = stamps[0];
        mesh.element(f).pass_stamp = stamps[1];
    }
    return status_ok;
}

static int test_triangles(correction &c, int e, int f)
{
    smesh_shared_corners shared;
    const int crossing = smesh_triangles_intersect(c.mesh, c.mesh.element(e), c.mesh.element(f), &shared);
    if (!crossing)
        return status_ok;
    c.found_any = true;
    return carry_on(repair_triangles(c, e, f, crossing, shared));
}

static int test_wire(correction &c, int f, int w, bool may_split_side)
{
    smesh &mesh = c.mesh;
    const int crossing = smesh_triangle_edge_intersect(mesh, mesh.element(f), mesh.edge(w));
    if (!crossing)
        return status_ok;
    c.found_any = true;
    TRY(prepare_repairs(c));
    mesh.edge(w).pass_stamp = mesh.element(f).pass_stamp = mesh.pass_stamp;
    if (crossing != smesh_edge_is_side)
        return carry_on(mpp_intersection_repair_wire_pair(mesh, f, w, c.params));
    return may_split_side ? carry_on(mpp_intersection_split_wire_side(mesh, f, w)) : status_ok;
}

// ---- Scans ----
// Whatever crossed nothing at first is looked at again only where something changes.

static int look_first(correction &c)
{
    mpp_crossings found;
    TRY(mpp_find_intersections(c.mesh, found, c.interrupted));
    c.crossing_count = found.count();
    smesh_report_counter(c.mesh, "intersection_first.count", c.crossing_count);
    return status_ok;
}

// What a repair appends is looked at in the next cycle.

static bool is_checked(correction &c)
{
    return ++c.mesh.tested_intersections % tests_between_checks != 0 || !c.must_end();
}

static int scan_element(correction &c, int e, int count)
{
    smesh &mesh = c.mesh;
    vec3 min, max;
    smesh_element_bbox(mesh, mesh.element(e), min, max);
    smesh_grid_walk walk(mesh, min, max, c.params.cycle == 1 ? e : 0);
    while (is_live(mesh.element(e)) && walk.next()) {
        if (walk.item == e || walk.item > count)
            continue;
        if (!is_checked(c))
            return status_ok;
        TRY(walk.item > 0 ? test_triangles(c, e, walk.item) : test_wire(c, e, -walk.item, true));
    }
    return status_ok;
}

static int scan_elements(correction &c, bool &any)
{
    const int count = c.mesh.elements.count;
    for (int e = 1; e <= count && !c.has_ended(); e++) {
        if (e % items_between_checks == 0 && c.must_end())
            return status_ok;
        const smesh_element &element = c.mesh.element(e);
        if (!is_live(element) || element.corner_count != 3 || element.pass_stamp < c.last_stamp)
            continue;
        any = true;
        if (c.params.cycle == 1 && c.crossing_count == 0) // the first look has seen them all
            return status_ok;
        if (c.params.cycle > 1 || smesh_grid_is_suspect_near(c.mesh, e))
            TRY(scan_element(c, e, count));
    }
    return status_ok;
}

static int scan_wires(correction &c, bool &any)
{
    smesh &mesh = c.mesh;
    const int count = mesh.edges.count;
    for (int w = 1; w <= count && !c.has_ended(); w++) {
        if (w % items_between_checks == 0 && c.must_end())
            return status_ok;
        const smesh_edge &edge = mesh.edge(w);
        if (!is_live(edge) || edge.pass_stamp < c.last_stamp || edge.supports.count == 0 ||
            mesh.support(edge, 0).kind != smesh_edge_on_wire)
            continue;
        any = true;
        vec3 min, max;
        smesh_edge_bbox(mesh, edge, min, max);
        smesh_grid_walk walk(mesh, min, max);
        while (is_live(mesh.edge(w)) && walk.next())
            if (walk.item > 0) {
                if (!is_checked(c))
                    return status_ok;
                TRY(test_wire(c, walk.item, w, false));
            }
    }
    return status_ok;
}

// ---- The pass ----

static int run_cycle(correction &c, int cycle, bool &any)
{
    smesh &mesh = c.mesh;
    any = false;
    report_progress(c, cycle);
    if (c.must_end())
        return status_ok;
    c.last_stamp = mesh.pass_stamp++;
    if (cycle > 1 && !c.found_any) // nothing has changed since
        return status_ok;
    set_up_cycle(c.params, cycle);
    TRY(smesh_refill_element_grid(mesh));
    if (cycle == 6 || cycle == 9 || cycle == 12)
        TRY(sweep_swaps(mesh, c.last_stamp));
    if (cycle == 21)
        multimap_clear(mesh.vertex_links);
    if (cycle == 1)
        TRY(look_first(c));
    TRY(scan_elements(c, any));
    TRY(scan_wires(c, any));
    return status_ok;
}

// Where two sheets lie on each other, repairs leave ever more to repair.
static bool is_in_vain(correction &c, int cycle)
{
    constexpr int most_growth = 4; // well above what ends well
    int repairs = 0;
    if (!c.found_any)
        return false;
    for (const smesh_element &element : c.mesh.elements)
        repairs += is_live(element) && element.pass_stamp == c.mesh.pass_stamp;
    if (cycle == 1)
        c.first_repairs = repairs;
    return repairs > most_growth * c.first_repairs;
}

static int set_up(smesh &mesh)
{
    constexpr int keys = 10;
    smesh_reset_stamps(mesh);
    return multimap_init(mesh.vertex_links, std::max(mesh.vertices.count, 1), keys, 2, 1);
}

// Whether another vertex stands closer than half the size wanted.
static bool is_crowded(const smesh &mesh, int v)
{
    const double size = mesh.sizes[v - 1].size() / 2;
    for (const int i : multimap_items(mesh.vertex_elements, v)) {
        const smesh_element &element = mesh.element(i);
        if (is_live(element) && std::any_of(element.corners, element.corners + element.corner_count, [&](int other) {
                return other != v && length2(mesh.vertex(other).xyz - mesh.vertex(v).xyz) < size * size;
            }))
            return true;
    }
    return false;
}

static bool is_on_edge(const smesh &mesh, int v)
{
    for (const int e : multimap_items(mesh.vertex_edges, v))
        if (is_live(mesh.edge(e)))
            return true;
    return false;
}

// Takes out crowded points that the repairs have made and that nothing needs any more.
static int remove_crowded_points(correction &c)
{
    constexpr double gain = 1.01; // of quality
    smesh &mesh = c.mesh;
    TRY(smesh_refill_element_grid(mesh));
    for (int v = c.vertex_count + 1; v <= mesh.vertices.count; v++) {
        bool gone = false;
        if (is_live(mesh.vertex(v)) && !is_on_edge(mesh, v) && is_crowded(mesh, v))
            TRY(smesh_collapse_vertex_to_neighbour(mesh, v, 0, false, gain, gone));
    }
    return status_ok;
}

// Where elements were cut again and again needles are left. What was parted stays so, whatever the options say.
static int thin_out(correction &c)
{
    smesh &mesh = c.mesh;
    const unsigned options = mesh.option_flags;
    mesh.option_flags |= smesh_option_tiny_edge_avoid_intersections;
    const int status = remove_crowded_points(c);
    mesh.option_flags = options;
    return status;
}

static int correct(correction &c)
{
    smesh &mesh = c.mesh;
    TRY(set_up(mesh));
    bool any = true, in_vain = false;
    for (int cycle = 1; cycle < last_cycle && any && !in_vain && !c.has_ended(); cycle++) {
        TRY(run_cycle(c, cycle, any));
        in_vain = is_in_vain(c, cycle);
    }
    report_progress(c, last_cycle);
    return !c.interrupted && mesh.vertices.count > c.vertex_count ? thin_out(c) : status_ok;
}

int mpp_correct_intersections(smesh &mesh)
{
    if (!mesh.element_grid)
        return status_error;
    correction c(mesh);
    const int status = correct(c);
    if (c.interrupted)
        mesh.ignores_interrupt = true; // also to whoever stops the repairs
    mesh.vertex_links = {};
    for (smesh_face_info *face : mesh.faces)
        face->grid.reset();
    return status;
}
