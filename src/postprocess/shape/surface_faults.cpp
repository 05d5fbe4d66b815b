// Coarsens the mesh over faults of the CAD. Where a surface folds back on itself within less than an element, or an
// edge lies off its surface, some triangles are inverted, and neither an edge flip nor a split helps: finer meshes have
// only more of them. Edge collapses remove the vertices around, one by one, until the elements are larger than the
// fault.

#include "postprocess/element_grid.h"
#include "postprocess/operators/collapse.h"
#include "postprocess/passes.h"
#include "postprocess/surface/facing.h"
#include "postprocess/surface/normals.h"

// ---- Folded elements ----

static vec3 normal_of(const smesh &mesh, const smesh_element &element)
{
    vec3 normal = mesh.normal(element);
    return element.corner_count == 3 || smesh_element_normal(mesh, element, normal) ? normal : vec3{};
}

// Few elements are held against the surface: those that lean away from their neighbours, and those at the curves,
// since a mesh may pass smoothly over the border of a surface that turns over there.
static int find_folded(smesh &mesh, buffer<int> &folded)
{
    buffer<smesh_normal_fan> around;
    buffer<char> suspects; // vertex v at v
    TRY(smesh_make_normals(mesh));
    TRY(smesh_make_normal_fans(mesh, around));
    for (smesh_element &element : mesh.elements) {
        if (!is_live(element))
            continue;
        smesh_triangle_complete_normal(mesh, element);
        const vec3 normal = normal_of(mesh, element);
        for (int k = 0; k < element.corner_count; k++)
            around[element.corners[k]].add(normal);
    }
    TRY(suspects.resize_for_overwrite(around.count));
    for (int v = 0; v < around.count; v++)
        suspects[v] = around[v].is_suspect();
    const auto is_suspect = [&](int corner) { return suspects[corner]; };
    for (int i = 1; i <= mesh.elements.count; i++) {
        const int *corners = mesh.element(i).corners;
        if (is_live(mesh.element(i)) && std::any_of(corners, corners + mesh.element(i).corner_count, is_suspect))
            TRY(folded.append(i));
    }
    return smesh_keep_folded(mesh, folded);
}

// ---- Merges ----

// How much less the triangles around a vertex are folded over once it is merged into another one.
static double find_gain(const smesh &mesh, const smesh_collapse_plan &plan)
{
    double gain = 0;
    for (const smesh_collapsed_element &made : plan.elements) {
        const smesh_face_info *face = face_of(mesh, mesh.element(made.element));
        if (!face || face->flags & smesh_face_full_quads || mesh.has_option(smesh_option_full_quadrangles))
            return 0;
        gain += smesh_fold_of(mesh, made.element) - smesh_fold_of(mesh, made.supports, made.corner_count);
    }
    return gain;
}

// Whether a merge makes sides that are far longer than wanted. A fault that is that wide is a part of the shape.
static bool makes_long_sides(const smesh &mesh, const smesh_collapse_plan &plan)
{
    constexpr double far_longer = 4;
    const int lengths = mesh.has_option(smesh_option_anisotropic) ? 3 : 1;
    const auto largest_size = [&](int vertex) {
        const aniso_metric &size = mesh.sizes[vertex - 1];
        return *std::max_element(size.sizes, size.sizes + lengths);
    };
    for (const smesh_collapsed_element &made : plan.elements)
        for (int k = 0; k < made.corner_count; k++) {
            const int corner = made.corners[k];
            const double most = far_longer * std::max(largest_size(plan.kept), largest_size(corner));
            if (length2(mesh.vertex(corner).xyz - mesh.vertex(plan.kept).xyz) > most * most)
                return true;
        }
    return false;
}

static int plan_merge(const smesh &mesh, int removed, int kept, bool may_cross, smesh_collapse_plan &plan,
                      bool &possible)
{
    const int ends[2] = {removed, kept};
    const smesh_vertex &vertex = mesh.vertex(removed);
    const bool is_held = vertex.periodic_id || // its images would stay behind
                         (vertex.tag && mesh.has_option(smesh_option_respect_tags));
    bool may_go[2] = {!is_held, false};
    smesh_collapse_options options;
    options.constrained = options.may_turn_in_plane = true;
    options.check_intersections = !may_cross;
    possible = false;
    if (may_go[0])
        smesh_collapse_restrict_ends(mesh, ends, options, may_go);
    if (may_go[0])
        TRY(smesh_plan_collapse(mesh, removed, kept, true, options, plan, possible));
    possible = possible && !makes_long_sides(mesh, plan);
    return status_ok;
}

static int find_neighbours(const smesh &mesh, int vertex, buffer<int> &neighbours)
{
    neighbours.clear();
    for (const int i : multimap_items(mesh.vertex_elements, vertex))
        for (int k = 0; is_live(mesh.element(i)) && k < mesh.element(i).corner_count; k++) {
            const int v = mesh.element(i).corners[k];
            if (v != vertex && std::find(neighbours.begin(), neighbours.end(), v) == neighbours.end())
                TRY(neighbours.append(v));
        }
    return status_ok;
}

// Finds the neighbour into which a corner of a triangle should merge, if any helps. The elements beside a fault cross
// each other anyway, so a merge after which some do is taken where there is no other.
static int find_best_merge(const smesh &mesh, int i, const buffer<bool> &stays, smesh_collapse_plan &best)
{
    constexpr double least_gain = 0.01;
    double most = least_gain, most_crossing = least_gain;
    smesh_collapse_plan best_crossing;
    buffer<int> neighbours;
    for (int k = 0; k < mesh.element(i).corner_count; k++) {
        const int removed = mesh.element(i).corners[k];
        if (stays[removed])
            continue;
        TRY(find_neighbours(mesh, removed, neighbours));
        for (const int kept : neighbours) {
            smesh_collapse_plan plan, careful;
            bool possible = false, crosses_nothing = false;
            TRY(plan_merge(mesh, removed, kept, true, plan, possible));
            const double gain = possible ? find_gain(mesh, plan) : 0;
            if (gain > most) // crossings take the longest to find
                TRY(plan_merge(mesh, removed, kept, false, careful, crosses_nothing));
            if (crosses_nothing) {
                most = gain;
                best = std::move(careful);
            } else if (gain > most_crossing) {
                most_crossing = gain;
                best_crossing = std::move(plan);
            }
        }
    }
    if (!best.kept)
        best = std::move(best_crossing);
    return status_ok;
}

// Coarsens the mesh around a folded triangle. Those that get folded by it are added. A vertex that no merge helps stays
// until the mesh changes around it.
static int coarsen(smesh &mesh, int i, buffer<int> &folded, buffer<bool> &stays, bool &changed)
{
    smesh_collapse_plan best;
    TRY(find_best_merge(mesh, i, stays, best));
    if (!best.kept) {
        for (int k = 0; k < mesh.element(i).corner_count; k++)
            stays[mesh.element(i).corners[k]] = true;
        return status_ok;
    }
    for (const smesh_collapsed_element &made : best.elements)
        if (smesh_fold_of(mesh, made.supports, made.corner_count) > 0 && !(smesh_fold_of(mesh, made.element) > 0))
            TRY(folded.append(made.element));
    changed = true;
    TRY(smesh_carry_out(mesh, best));
    buffer<int> around, beyond;
    TRY(find_neighbours(mesh, best.kept, around));
    stays[best.kept] = false;
    for (const int near : around) {
        TRY(find_neighbours(mesh, near, beyond));
        for (const int v : beyond)
            stays[v] = false;
    }
    return status_ok;
}

int mpp_coarsen_around_folds(smesh &mesh)
{
    buffer<int> folded;
    buffer<bool> stays; // by vertex
    TRY(find_folded(mesh, folded));
    if (folded.empty())
        return status_ok;
    TRY(smesh_make_grid_when_wanted(mesh));
    TRY(stays.resize(mesh.vertices.count + 1));
    for (bool changed = true; changed;) {
        changed = false;
        for (int k = 0; k < folded.count; k++) {
            TRY(smesh_check_interrupt_in_loop(mesh));
            if (smesh_fold_of(mesh, folded[k]) > 0)
                TRY(coarsen(mesh, folded[k], folded, stays, changed));
        }
    }
    return status_ok;
}
