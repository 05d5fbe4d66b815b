// Evens out the edge lengths along the borders of hyperpatches, whose vertices come from meshes that didn't know each
// other: a vertex between a short and a long edge slides along the border, or is collapsed where that is better.

#include "foundation/geometry.h"
#include "postprocess/operators/collapse.h"
#include "postprocess/operators/edge_split.h"
#include "postprocess/passes.h"
#include "run/smesh_shape.h"

constexpr int most_rounds = 2;
constexpr double longest_merged = 1.3; // size length of an edge that takes the place of two
constexpr double straightness_to_compare =
    0.1; // of the limit: a vertex that turns more may be better than its neighbour
constexpr double split_tolerance = 0.01;

// ---- Measures ----

// The distance of two vertices in units of the size wanted there; 0 when there is none.
static double mpp_edge_size_length(const smesh &mesh, int a, int b)
{
    const vec3 way = mesh.vertex(b).xyz - mesh.vertex(a).xyz;
    const double norm = length(way);
    if (!(norm > 0))
        return 0;
    const double at_a = smesh_size_along(mesh, a, way / norm), at_b = smesh_size_along(mesh, b, way / norm);
    return at_a > 0 && at_b > 0 ? norm / 2 * (1 / at_a + 1 / at_b) : 0;
}

namespace
{

// The two edges by which a border passes through a vertex, and their other ends.
struct border_passage {
    int edges[2] = {0, 0};
    int ends[2] = {0, 0};
};

} // namespace

// Whether an edge separates hyperpatches. `is_inner` says that it lies inside one.
static bool is_border(const smesh &mesh, const smesh_edge &edge, bool &is_inner)
{
    is_inner = false;
    for (int k = 0; k < edge.supports.count && !is_inner; k++) {
        if (mesh.support(edge, k).hyperpatch_tag != 0)
            return true;
        is_inner = (mesh.support(edge, k).flags & smesh_edge_support_inside_hyperpatch) != 0;
    }
    return false;
}

static bool mpp_vertex_boundary_edges(const smesh &mesh, int v, border_passage &passage)
{
    int count = 0;
    if (mesh.vertex(v).tag || !smesh_is_removable(mesh, v)) // it stays where it is
        return false;
    for (const int e : multimap_items(mesh.vertex_edges, v)) {
        const smesh_edge &edge = mesh.edge(e);
        if (!is_live(edge) || edge.supports.count == 0 || mesh.support(edge, 0).kind != smesh_edge_on_curve)
            continue;
        bool is_inner = false;
        const bool counts = is_border(mesh, edge, is_inner);
        if (edge.supports.count == 1 || !(counts || is_inner) || (counts && count == 2))
            return false;
        if (!counts)
            continue;
        passage.edges[count] = e;
        passage.ends[count++] = edge.vertices[edge.vertices[0] == v ? 1 : 0];
    }
    return count == 2;
}

// 0 on a straight border, 2 where it turns back.
static double turn_at(const smesh &mesh, int v, const border_passage &passage)
{
    return std::abs(
        1 + angle_cosine_3d(mesh.vertex(passage.ends[0]).xyz, mesh.vertex(v).xyz, mesh.vertex(passage.ends[1]).xyz));
}

// ---- Operations ----

static int collapse(smesh &mesh, int removed, int kept, bool &collapsed)
{
    smesh_collapse_options options;
    options.constrained = options.allow_special_ends = options.check_intersections = options.relaxed = true;
    return smesh_collapse_edge(mesh, removed, kept, smesh_collapse_mode::collapse, options, collapsed);
}

// Merges a vertex into its nearer neighbour on the border, or the neighbour into it when the border turns less there.
static int remove(smesh &mesh, int v, int neighbour, double turn, double straightness)
{
    border_passage beyond;
    bool collapsed = false;
    if (turn > straightness_to_compare * straightness && mpp_vertex_boundary_edges(mesh, neighbour, beyond)) {
        const double other_turn = turn_at(mesh, neighbour, beyond);
        if (other_turn <= straightness && turn > other_turn)
            TRY(collapse(mesh, neighbour, v, collapsed));
    }
    return collapsed ? status_ok : collapse(mesh, v, neighbour, collapsed);
}

static int find_element(const smesh &mesh, const smesh_edge &edge)
{
    for (const int i : multimap_items(mesh.vertex_elements, edge.vertices[0]))
        if (is_live(mesh.element(i)) && corner_of(mesh.element(i), edge.vertices[1]) >= 0)
            return i;
    return 0;
}

// Puts a vertex where both edges come nearest to one unit: splits the longer one there, and merges the vertex into the
// new one.
static int slide(smesh &mesh, int v, const border_passage &passage, const double (&lengths)[2])
{
    const auto at = [&](int i) -> const vec3 & { return mesh.vertex(i).xyz; };
    const auto unit_from = [&](int k) { return at(passage.ends[k]) + (at(v) - at(passage.ends[k])) / lengths[k]; };
    const int longer = lengths[0] > lengths[1] ? 0 : 1;
    const smesh_edge edge = mesh.edge(passage.edges[longer]);
    if (edge.flags & smesh_edge_open) // no vertex leaves it: both would stay
        return status_ok;
    const int a = edge.vertices[0], b = edge.vertices[1], element = find_element(mesh, edge);
    smesh_split_options options;
    options.ratio_tolerance = split_tolerance;
    (void)point_segment_dist2(0.5 * (unit_from(0) + unit_from(1)), at(a), at(b), options.ratio);
    if ((options.ratio <= 0 || options.ratio >= 1) && lengths[longer] > 1)
        (void)point_segment_dist2(unit_from(longer), at(a), at(b), options.ratio);
    if (!element || options.ratio <= 0 || options.ratio >= 1)
        return status_ok;
    bool split = false, collapsed = false;
    int flipped = 0;
    TRY(smesh_split_edge(mesh, element, a, b, options, split, flipped));
    if (!split)
        return status_ok;
    mesh.sizes.back() = mesh.sizes[v - 1];
    return collapse(mesh, v, mesh.vertices.count, collapsed);
}

// ---- The pass ----

static int regularise_vertex(smesh &mesh, int v, double length_tolerance, double straightness, bool &changed)
{
    border_passage passage;
    if (!mpp_vertex_boundary_edges(mesh, v, passage))
        return status_ok;
    const double turn = turn_at(mesh, v, passage);
    const double lengths[2] = {mpp_edge_size_length(mesh, v, passage.ends[0]),
                               mpp_edge_size_length(mesh, v, passage.ends[1])};
    const double merged = mpp_edge_size_length(mesh, passage.ends[0], passage.ends[1]);
    const double off = std::max(std::abs(1 - lengths[0]), std::abs(1 - lengths[1]));
    if (turn > straightness || lengths[0] == 0 || lengths[1] == 0 || merged == 0 || off < length_tolerance)
        return status_ok;
    changed = true;
    if (off > std::abs(1 - merged) && merged <= longest_merged)
        return remove(mesh, v, passage.ends[lengths[0] < lengths[1] ? 0 : 1], turn, straightness);
    if (std::abs(lengths[0] - lengths[1]) > length_tolerance)
        return slide(mesh, v, passage, lengths);
    changed = false;
    return status_ok;
}

int mpp_regularise_boundary_edges(smesh &mesh, double length_tolerance, double straightness)
{
    if (!(mesh.state_flags & smesh_state_regularise_boundary) || length_tolerance == 0 || straightness == 0)
        return status_error;
    bool changed = true;
    for (int round = 1; changed && round <= most_rounds; round++) {
        const int count = mesh.vertices.count;
        changed = false;
        for (int v = 1; v <= count; v++) {
            bool vertex_changed = false;
            if (is_live(mesh.vertex(v)))
                TRY(regularise_vertex(mesh, v, length_tolerance, straightness, vertex_changed));
            changed = changed || vertex_changed;
        }
    }
    return status_ok;
}
