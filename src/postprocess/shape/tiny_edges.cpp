// Collapses sides and wire edges below the tiny length, the shortest first, and elements without a height, the flattest
// first. From one major round to the next shape counts for less; the last one doesn't ask for tags and geometry either.

#include "foundation/heap_sort.h"
#include "postprocess/element_grid.h"
#include "postprocess/operators/collapse.h"
#include "postprocess/passes.h"
#include "postprocess/shape/quad_strips.h"
#include "run/smesh_parallel.h"
#include "run/smesh_shape.h"

constexpr double factor_step = 0.3;
constexpr double least_gain = 1.01;

namespace
{

struct tiny_edge {
    int a = 0, b = 0;
    double weight = 0; // squared length
};

struct major_round {
    bool is_first = true;
    bool is_constrained = true; // but for the last one
    double quality_factor = 1;
};

struct tiny_lengths {
    double removed2; // below it an edge is removed in any case
    double tried2;   // up to it an edge is looked at
};

} // namespace

static double length2_between(const smesh &mesh, int a, int b)
{
    return length2(mesh.vertex(b).xyz - mesh.vertex(a).xyz);
}

// ---- Collapses ----

static smesh_collapse_options options_of(const major_round &round, double quality_factor)
{
    smesh_collapse_options options;
    options.either_end = options.allow_special_ends = options.check_intersections = true;
    options.constrained = round.is_constrained;
    options.quality_factor = quality_factor;
    options.keeps_facing = quality_factor >= least_gain; // an edge that need not go
    return options;
}

static int collapse(smesh &mesh, int a, int b, const major_round &round, double quality_factor, bool &collapsed)
{
    return smesh_collapse_edge_periodic(mesh, a, b, options_of(round, quality_factor), collapsed);
}

// Whether the options allow an edge to go, as far as no two triangles become one.
static int is_allowed(const smesh &mesh, int a, int b, bool &allowed)
{
    allowed = true;
    return mesh.has_option(smesh_option_tiny_edge_respect_geometry) ? smesh_can_collapse_edge(mesh, a, b, allowed)
                                                                    : status_ok;
}

// ---- Tiny edges ----

static bool has_side_up_to(const smesh &mesh, const smesh_element &element, double longest2)
{
    for (int k = 0; is_live(element) && k < element.corner_count; k++)
        if (!(length2_between(mesh, element.corners[k], element.corners[element.next(k)]) > longest2))
            return true;
    return false;
}

static int collect_edges(const smesh &mesh, double longest2, buffer<tiny_edge> &edges)
{
    pair_hash known; // in step with the edges
    const auto add = [&](int a, int b) {
        const double l2 = length2_between(mesh, a, b);
        if (l2 > longest2)
            return status_ok;
        const int id = hash_insert(known, {a, b});
        TRY(hash_stored(id));
        return id > edges.count ? edges.append({a, b, l2}) : status_ok;
    };
    edges.clear();
    buffer<char> counts; // by element: hardly any has a short side, and threads can find out
    TRY(counts.resize_for_overwrite(mesh.elements.count));
    smesh_in_parallel(mesh, mesh.elements.count,
                      [&](int i) { counts[i] = has_side_up_to(mesh, mesh.elements[i], longest2); });
    for (int i = 0; i < mesh.elements.count; i++) {
        const smesh_element &element = mesh.elements[i];
        for (int k = 0; counts[i] && k < element.corner_count; k++)
            TRY(add(element.corners[k], element.corners[element.next(k)]));
    }
    for (const smesh_edge &edge : mesh.edges)
        if (is_live(edge) && is_on_wire(mesh, edge))
            TRY(add(edge.vertices[0], edge.vertices[1]));
    return status_ok;
}

static void refresh_edges(const smesh &mesh, double longest2, buffer<tiny_edge> &edges)
{
    int kept = 0;
    for (tiny_edge edge : edges) {
        edge.weight = length2_between(mesh, edge.a, edge.b);
        if (is_live(mesh.vertex(edge.a)) && is_live(mesh.vertex(edge.b)) && edge.weight <= longest2)
            edges[kept++] = edge;
    }
    edges.count = kept;
}

// Tries one edge. `counts` says whether it still is one.
static int try_edge(smesh &mesh, const tiny_edge &edge, const tiny_lengths &lengths, const major_round &round,
                    bool &counts, bool &collapsed)
{
    const int a = edge.a, b = edge.b;
    counts = collapsed = false;
    if (!is_live(mesh.vertex(a)) || !is_live(mesh.vertex(b)))
        return status_ok;
    const double l2 = length2_between(mesh, a, b);
    const bool on_surface = smesh_vertices_share_element(mesh, a, b);
    if (l2 > lengths.tried2 || !(on_surface || are_on_one_wire(mesh, a, b)))
        return status_ok;
    counts = true;
    bool allowed = false;
    TRY(is_allowed(mesh, a, b, allowed));
    const bool is_tiny = l2 < lengths.removed2;
    if (!allowed || (on_surface && mpp_is_held_by_quadrangle(mesh, a, b)) ||
        !(is_tiny || (mesh.has_option(smesh_option_optimise_tiny_edges) && (round.is_first || !round.is_constrained))))
        return status_ok;
    return on_surface ? collapse(mesh, a, b, round, is_tiny ? round.quality_factor : least_gain, collapsed)
                      : smesh_collapse_tiny_edge(mesh, a, b, round.is_constrained, collapsed);
}

// Repeats until no edge collapses; `left` counts those that stay. A collapse can make new tiny edges, so that the last
// word belongs to a new collection.
static int remove_edges(smesh &mesh, const tiny_lengths &lengths, const major_round &round, int &left)
{
    buffer<tiny_edge> edges;
    TRY(collect_edges(mesh, lengths.tried2, edges));
    if (!edges.empty())
        TRY(smesh_make_grid_when_wanted(mesh));
    for (bool is_complete = true;;) {
        smesh_report_counter(mesh, "small_edges.candidat.count", edges.count);
        smesh_report_counter(mesh, "face.count", mesh.elements.count);
        heap_sort_by_weight(edges.count, edges.data);
        int collapses = left = 0;
        for (const tiny_edge &edge : edges) {
            bool counts = false, collapsed = false;
            TRY(try_edge(mesh, edge, lengths, round, counts, collapsed));
            collapses += collapsed;
            left += counts && !collapsed;
        }
        if (collapses == 0 && is_complete)
            return status_ok;
        is_complete = collapses == 0;
        if (is_complete)
            TRY(collect_edges(mesh, lengths.tried2, edges));
        else
            refresh_edges(mesh, lengths.tried2, edges);
    }
}

// ---- Flat elements ----

// How many times as long as wide the sizes at its corners want an element to be, along its longest side.
static double wanted_stretching(const smesh &mesh, const smesh_element &element)
{
    if (!mesh.has_option(smesh_option_anisotropic))
        return 1;
    const int side = smesh_longest_side(mesh, element);
    const vec3 &a = mesh.vertex(element.corners[side]).xyz, &b = mesh.vertex(element.corners[element.next(side)]).xyz,
               &c = mesh.vertex(element.corners[element.previous(side)]).xyz;
    const vec3 along = unit(b - a), across = unit(c - a - dot(c - a, along) * along);
    double most = 1;
    for (int k = 0; k < element.corner_count && length2(across) > 0; k++) {
        const aniso_metric &metric = mesh.sizes[element.corners[k] - 1];
        most = std::max(most, metric_size_along(metric, along) / metric_size_along(metric, across));
    }
    return most;
}

static bool is_flat(const smesh &mesh, const smesh_element &element)
{
    return is_live(element) && element.quality <= mesh.inverse_aspect_ratio &&
           element.quality * wanted_stretching(mesh, element) <= mesh.inverse_aspect_ratio;
}

static int collect_flat_elements(const smesh &mesh, buffer<weighted_id> &elements)
{
    elements.clear();
    for (int i = 1; i <= mesh.elements.count; i++) {
        const smesh_element &element = mesh.element(i);
        const smesh_face_info *face = face_of(mesh, element);
        if (is_flat(mesh, element) && !(face && face->flags & smesh_face_full_quads))
            TRY(elements.append({i, element.quality}));
    }
    heap_sort_by_weight(elements.count, elements.data);
    return status_ok;
}

// The corner that the longest side of a triangle faces. For a quadrangle it is the one behind that side.
static int corner_off_longest_side(const smesh &mesh, const smesh_element &element)
{
    return element.corners[element.next(element.next(smesh_longest_side(mesh, element)))];
}

static int try_element(smesh &mesh, int i, const major_round &round, bool first_pass, bool &collapsed)
{
    const smesh_element element = mesh.element(i);
    const int side = smesh_shortest_side(mesh, element), next = element.next(side);
    const int a = element.corners[side], b = element.corners[next];
    bool allowed = false;
    collapsed = false;
    TRY(is_allowed(mesh, a, b, allowed));
    if (allowed)
        TRY(collapse(mesh, a, b, round, round.quality_factor, collapsed));
    if (allowed && !collapsed && !first_pass && element.corner_count == 3 &&
        mesh.has_option(smesh_option_remove_slivers)) {
        const int opposite = element.corners[element.next(next)];
        TRY(is_allowed(mesh, a, opposite, allowed));
        if (allowed)
            TRY(collapse(mesh, a, opposite, round, round.quality_factor, collapsed));
    }
    if (!collapsed && !first_pass && !round.is_constrained)
        TRY(smesh_collapse_vertex_to_neighbour(mesh, corner_off_longest_side(mesh, element), i, false,
                                               round.quality_factor, collapsed));
    return status_ok;
}

// Repeats until no element goes; `left` counts those that stay.
static int remove_flat_elements(smesh &mesh, const major_round &round, bool first_pass, int &left)
{
    buffer<weighted_id> elements;
    for (int collapses = 1; collapses > 0;) {
        TRY(collect_flat_elements(mesh, elements));
        if (!elements.empty())
            TRY(smesh_make_grid_when_wanted(mesh));
        collapses = left = 0;
        for (const weighted_id &flat : elements) {
            bool collapsed = false;
            if (!is_flat(mesh, mesh.element(flat.id)))
                continue;
            TRY(try_element(mesh, flat.id, round, first_pass, collapsed));
            collapses += collapsed;
            left += !collapsed;
        }
    }
    return status_ok;
}

// ---- The pass ----

int mpp_remove_tiny_edges(smesh &mesh, bool first, int &left)
{
    const double removed = mesh.tiny_edge_length, tried = std::max(removed, mesh.tiny_edge_optimisation_length);
    const tiny_lengths lengths{removed * removed, tried * tried};
    const bool full_quadrangles = mesh.has_option(smesh_option_full_quadrangles);
    left = 0;
    for (major_round round;; round.is_first = false) {
        int edges_left = 0;
        if (round.is_constrained ||
            mesh.has_option(smesh_option_remove_tiny_edges | smesh_option_optimise_tiny_edges)) {
            if (mesh.state_flags & smesh_state_quadrangles)
                TRY(mpp_remove_tiny_strips(mesh, lengths.removed2, options_of(round, round.quality_factor)));
            TRY(remove_edges(mesh, lengths, round, edges_left));
        }
        if (!full_quadrangles && (round.is_constrained || mesh.has_option(smesh_option_remove_slivers)))
            TRY(remove_flat_elements(mesh, round, first, left));
        if (!round.is_constrained || (edges_left == 0 && left == 0))
            return status_ok;
        round.quality_factor -= factor_step;
        if (!(round.quality_factor > 0)) {
            round.is_constrained = false;
            round.quality_factor = 0;
        }
    }
}
