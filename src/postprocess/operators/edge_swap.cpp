// Two triangles abc and bad with the common side ab become adc and bcd. What forbids it is asked in the order of its
// cost: nearly all sides are refused for the shape of their triangles.

#include "postprocess/operators/edge_swap.h"

#include "foundation/geometry.h"
#include "postprocess/crossings/intersection.h"
#include "postprocess/operators/swap_rules.h"
#include "postprocess/surface/facing.h"
#include "postprocess/surface/normals.h"
#include "postprocess/surface/poles.h"
#include "run/smesh_shape.h"
#include "sizing/cad_properties.h"

constexpr double least_turn_cosine = -0.3; // of any normal, for a swap across two faces
constexpr double same_distance = 1e-6;     // of the diagonal of the mesh
constexpr double parallel = 1;

// ---- The place ----

namespace
{

struct normal_or_none {
    vec3 n;
    bool is_valid = false;
};

// The cosine between two normals; 1, which forbids nothing, when one is missing.
double cosine(const normal_or_none &p, const normal_or_none &q)
{
    return p.is_valid && q.is_valid ? dot(p.n, q.n) : 1;
}

struct swap_place {
    smesh &mesh;
    const smesh_swap_options &options;
    int t = 0, u = 0;                   // elements
    int a = 0, b = 0, c = 0, d = 0;     // corners
    int va = 0, vb = 0, vc = 0, vd = 0; // vertex supports of the corners
    normal_or_none old_t{}, old_u{}, new_t{}, new_u{};
    swap_turns turns{};
    double new_quality_t = 0, new_quality_u = 0;

    smesh_element &first() const { return mesh.element(t); }
    smesh_element &second() const { return mesh.element(u); }
    const vec3 &at(int vertex) const { return mesh.vertex(vertex).xyz; }
    double old_quality() const { return std::min(first().quality, second().quality); }
    double new_quality() const { return std::min(new_quality_t, new_quality_u); }
};

bool may_change(const smesh_element &element)
{
    return is_live(element) && element.corner_count == 3 && kind(element) != smesh_kind_boundary_layer &&
           kind(element) != smesh_kind_required && element.periodic_id == 0;
}

// Whether both triangles lie on one face and nowhere else.
bool are_on_one_face(const swap_place &p)
{
    const smesh_face_info *face = face_of(p.mesh, p.first());
    return face && face == face_of(p.mesh, p.second()) && p.first().supports.count == 1 &&
           p.second().supports.count == 1;
}

// Whether they also have the side in common in the parameter plane, which they do not across a seam.
bool are_in_one_chart(const swap_place &p)
{
    if (!are_on_one_face(p))
        return false;
    const smesh_element &u = p.second();
    const int *corners = p.mesh.support(u, 0).corners;
    return corners[corner_of(u, p.a)] == p.va && corners[corner_of(u, p.b)] == p.vb;
}

normal_or_none normal_of(const smesh &mesh, const smesh_element &element)
{
    if (element.flags & smesh_element_normal_valid)
        return {mesh.normal(element), true};
    normal_or_none normal;
    normal.is_valid = smesh_triangle_normal(mesh.vertex(element.corners[0]).xyz, mesh.vertex(element.corners[1]).xyz,
                                            mesh.vertex(element.corners[2]).xyz, normal.n);
    return normal;
}

normal_or_none normal_of(const vec3 &p, const vec3 &q, const vec3 &r)
{
    normal_or_none normal;
    normal.is_valid = smesh_triangle_normal(p, q, r, normal.n);
    return normal;
}

} // namespace

int smesh_element_neighbour(const smesh &mesh, int i, int side)
{
    const smesh_element &element = mesh.element(i);
    const int a = element.corners[side], b = element.corners[element.next(side)];
    for (const int other : multimap_items(mesh.vertex_elements, a)) {
        const smesh_element &neighbour = mesh.element(other);
        if (other != i && is_live(neighbour) && neighbour.corner_count == 3 && corner_of(neighbour, b) >= 0)
            return other;
    }
    return 0;
}

// Whether an element other than the two has both vertices.
static bool another_has_both(const swap_place &p, int v, int w)
{
    for (const int i : multimap_items(p.mesh.vertex_elements, v))
        if (i != p.t && i != p.u && is_live(p.mesh.element(i)) && corner_of(p.mesh.element(i), w) >= 0)
            return true;
    return false;
}

// ---- What forbids a swap ----

static bool is_too_long(const swap_place &p)
{
    const double length = length2(p.at(p.d) - p.at(p.c));
    return p.mesh.forced_max_size > 0 && length > p.mesh.forced_max_size2 && length > length2(p.at(p.b) - p.at(p.a));
}

// A pair that is good enough as it is.
static bool is_left_alone(const swap_place &p)
{
    if (!p.old_t.is_valid || !p.old_u.is_valid)
        return false;
    const double flat = dot(p.old_t.n, p.old_u.n);
    return (flat > p.options.coplanar_cos && p.first().quality > p.options.good_quality) ||
           (p.options.refuse_parallel && flat == parallel);
}

// Whether the faces, curves and tags of the CAD hold the side ab.
static int is_held(const swap_place &p, bool &held)
{
    const smesh &mesh = p.mesh;
    const unsigned respected = mesh.option_flags;
    held = true;
    if (hash_find(mesh.protected_edges, {p.a, p.b}) ||
        (respected & smesh_option_respect_tags && p.first().tag != p.second().tag))
        return status_ok;
    const int curve = smesh_find_curve_edge(mesh, p.a, p.b);
    if (curve && !p.options.cross_face)
        return status_ok;
    if (curve && respected & smesh_option_respect_geometry) {
        int32_t is_free = 0;
        TRY(orvel_cad_edge_query_property(mesh.support(mesh.edge(curve), 0).cad_edge(), cad_edge_free, &is_free));
        if (!is_free)
            return status_ok;
    }
    if (respected & smesh_option_respect_required && smesh_has_edge(mesh, p.a, p.b, smesh_kind_required_curve))
        return status_ok;
    held = mesh.state_flags & smesh_state_imposed && smesh_has_edge(mesh, p.a, p.b, smesh_kind_imposed_count);
    return status_ok;
}

// Whether the new triangles lie in the parameter plane as the old ones do.
static bool keeps_orientation(const swap_place &p)
{
    const auto uv = [&](int support) -> const vec2 & { return p.mesh.vertex_supports[support].uv; };
    const double areas[4] = {orient2d(uv(p.va), uv(p.vb), uv(p.vc)), orient2d(uv(p.va), uv(p.vd), uv(p.vb)),
                             orient2d(uv(p.vb), uv(p.vc), uv(p.vd)), orient2d(uv(p.va), uv(p.vd), uv(p.vc))};
    return (areas[0] > 0 && areas[1] > 0 && areas[2] > 0 && areas[3] > 0) ||
           (areas[0] < 0 && areas[1] < 0 && areas[2] < 0 && areas[3] < 0);
}

// Whether the triangles lie on one face and meet at a pole alone in different places of the parameter plane.
static bool meet_at_pole(const swap_place &p)
{
    return are_on_one_face(p) && !smesh_find_curve_edge(p.mesh, p.a, p.b);
}

// Finds the new normals and how far they turn; false when a triangle loses its area.
static bool find_turns(swap_place &p)
{
    p.new_t = normal_of(p.at(p.a), p.at(p.d), p.at(p.c));
    p.new_u = normal_of(p.at(p.b), p.at(p.c), p.at(p.d));
    if (p.old_t.is_valid + p.old_u.is_valid > p.new_t.is_valid + p.new_u.is_valid)
        return false;
    p.turns = {cosine(p.old_t, p.new_t), cosine(p.old_t, p.new_u), cosine(p.old_u, p.new_t),
               cosine(p.old_u, p.new_u), cosine(p.old_t, p.old_u), cosine(p.new_t, p.new_u)};
    return true;
}

// Whether no triangle turns over, and the options allow a swap there.
static bool keeps_sides(const swap_place &p)
{
    if (are_in_one_chart(p))
        return keeps_orientation(p);
    return p.options.cross_face && p.turns.keep_above(least_turn_cosine) && (!meet_at_pole(p) || keeps_orientation(p));
}

// ---- The surface ----

struct surface_place {
    vec3 point;
    normal_or_none normal;
};

static bool evaluate(orvel_cad_face *face, const vec2 &uv, bool with_normal, surface_place &at)
{
    vec3 su, sv;
    if (orvel_cad_face_surface(face, uv.data(), at.point.data(), with_normal ? su.data() : nullptr,
                               with_normal ? sv.data() : nullptr, nullptr, nullptr, nullptr) != status_ok)
        return false;
    if (with_normal) {
        at.normal.n = cross(su, sv);
        const double norm = length(at.normal.n);
        at.normal.is_valid = norm > 0;
        if (norm > 0)
            at.normal.n = at.normal.n / norm;
    }
    return true;
}

// Measures both diagonals against the surface; false when that cannot be done.
static bool measure(const swap_place &p, swap_measures &m)
{
    if (!are_on_one_face(p))
        return false;
    const int old_side[2] = {p.va, p.vb}, new_side[2] = {p.vc, p.vd};
    vec2 old_uv[2], new_uv[2];
    smesh_get_side_uv(p.mesh, old_side, old_uv);
    smesh_get_side_uv(p.mesh, new_side, new_uv);
    orvel_cad_face *face = face_of(p.mesh, p.first())->cad;
    // At a fold whose old triangles are flatter than the new ones the surface tells whether it is flat.
    const bool with_normal = p.turns.has_fold() && p.turns.c12 > p.turns.c34;
    surface_place old_place, new_place;
    if (!evaluate(face, 0.5 * (old_uv[0] + old_uv[1]), with_normal, old_place) ||
        !evaluate(face, 0.5 * (new_uv[0] + new_uv[1]), with_normal, new_place))
        return false;
    m.old_distance2 = length2(old_place.point - 0.5 * (p.at(p.a) + p.at(p.b)));
    m.new_distance2 = length2(new_place.point - 0.5 * (p.at(p.c) + p.at(p.d)));
    m.old_length2 = length2(p.at(p.b) - p.at(p.a));
    m.new_length2 = length2(p.at(p.d) - p.at(p.c));
    m.s1 = cosine(p.old_t, old_place.normal);
    m.s2 = cosine(p.old_u, old_place.normal);
    m.s3 = cosine(p.new_t, new_place.normal);
    m.s4 = cosine(p.new_u, new_place.normal);
    m.epsilon = same_distance * p.mesh.diagonal * same_distance * p.mesh.diagonal;
    return true;
}

static swap_rule rule_of(const swap_place &p)
{
    return {p.options.quality_factor, p.options.deviation_factor, p.mesh.inverse_anisotropic_ratio,
            p.mesh.has_option(smesh_option_anisotropic)};
}

// Whether the new qualities leave a chance, which most sides don't have.
static bool may_improve(swap_place &p)
{
    p.new_quality_t = smesh_triangle_quality(p.at(p.a), p.at(p.d), p.at(p.c));
    p.new_quality_u = smesh_triangle_quality(p.at(p.b), p.at(p.c), p.at(p.d));
    return p.new_quality() >= swap_least_gain(rule_of(p), p.turns) * p.old_quality();
}

static bool is_improved(const swap_place &p)
{
    const swap_rule rule = rule_of(p);
    swap_measures measures;
    const bool wanted = rule.deviation_factor > 0 && p.old_t.is_valid && p.old_u.is_valid;
    const bool known = wanted && measure(p, measures);
    if (wanted && !known && p.mesh.has_option(smesh_option_respect_geometry))
        return false;
    return swap_is_accepted(rule, p.old_quality(), p.new_quality(), p.turns, known ? &measures : nullptr);
}

// Whether a triangle comes to lie on its back, where both lay as they should. That takes a surface that bends much from
// one to the next.
static bool turns_over(const swap_place &p)
{
    constexpr double little = 0.9; // a cosine
    if (p.turns.keep_above(little) || !are_in_one_chart(p))
        return false;
    const auto lies_well = [&p](int v, int w, int x) { return smesh_facing(p.mesh, {v, w, x}) > 0; };
    return !(lies_well(p.va, p.vd, p.vc) && lies_well(p.vb, p.vc, p.vd)) && lies_well(p.va, p.vb, p.vc) &&
           lies_well(p.va, p.vd, p.vb);
}

// ---- Neighbours, intersections ----

// Whether a new triangle folds back on an element around, and more than the old ones do.
static bool folds_back(const swap_place &p)
{
    if (p.options.fold_tolerance == 0 || !p.old_t.is_valid || !p.old_u.is_valid || !p.new_t.is_valid ||
        !p.new_u.is_valid)
        return false;
    const struct {
        int from, to;
        const vec3 &old_normal, &new_normal;
    } sides[4] = {{p.c, p.a, p.old_t.n, p.new_t.n},
                  {p.b, p.c, p.old_t.n, p.new_u.n},
                  {p.d, p.b, p.old_u.n, p.new_u.n},
                  {p.a, p.d, p.old_u.n, p.new_t.n}};
    double least_old = INFINITY, least_new = INFINITY;
    for (const auto &side : sides)
        for (const int i : multimap_items(p.mesh.vertex_elements, side.from)) {
            const smesh_element &element = p.mesh.element(i);
            const int k = corner_of(element, side.to);
            vec3 normal;
            if (i == p.t || i == p.u || !is_live(element) || k < 0 || !smesh_element_normal(p.mesh, element, normal))
                continue;
            const double sign = element.corners[element.next(k)] == side.from ? 1 : -1; // oriented alike or not
            least_old = std::min(least_old, sign * dot(normal, side.old_normal));
            least_new = std::min(least_new, sign * dot(normal, side.new_normal));
        }
    return least_new < p.options.fold_tolerance - 1 && least_new <= least_old;
}

// Few swaps come so far, and in most meshes none: the grid is made for the first one.
static int makes_intersection(const swap_place &p, bool &does)
{
    does = false;
    if (p.options.check_intersections)
        TRY(smesh_make_grid_when_wanted(p.mesh));
    if (!p.options.check_intersections || !p.mesh.element_grid ||
        !p.mesh.has_option(smesh_option_tiny_edge_avoid_intersections))
        return status_ok;
    const auto is_old = [&](int item) { return item == p.t || item == p.u; };
    does = smesh_trial_intersects(p.mesh, smesh_trial_triangle(p.mesh, p.first(), p.a, p.d, p.c), is_old) ||
           smesh_trial_intersects(p.mesh, smesh_trial_triangle(p.mesh, p.second(), p.b, p.c, p.d), is_old);
    return status_ok;
}

// ---- Supports ----

// Adds supports behind those of the set-up that say the same, so that other faces can join them.
static int double_supports(smesh &mesh, int i)
{
    if (!has_setup_supports(mesh.element(i)))
        return status_ok;
    for (int k = 0; k < mesh.element(i).setup_support_count; k++) {
        TRY(mesh.element_supports.reserve(mesh.element_supports.count + 1));
        TRY(smesh_list_append(mesh, mesh.element(i).supports, mesh.element_supports.count));
        mesh.element_supports.data[mesh.element_supports.count++] = mesh.support(mesh.element(i), k);
    }
    return status_ok;
}

// Adds the extra supports of `from` on faces that `to` has not.
static int add_missing_supports(smesh &mesh, int to, int from)
{
    for (int k = mesh.element(from).setup_support_count; k < mesh.element(from).supports.count; k++) {
        const smesh_face_info *face = mesh.support(mesh.element(from), k).face;
        bool is_known = false;
        for (int j = mesh.element(to).setup_support_count; j < mesh.element(to).supports.count && !is_known; j++)
            is_known = mesh.support(mesh.element(to), j).face == face;
        if (!is_known)
            TRY(smesh_list_append(mesh, mesh.element(to).supports, mesh.entries(mesh.element(from).supports)[k]));
    }
    return status_ok;
}

int smesh_swap_merge_supports(smesh &mesh, int a, int b)
{
    TRY(double_supports(mesh, a));
    TRY(double_supports(mesh, b));
    TRY(add_missing_supports(mesh, a, b));
    return add_missing_supports(mesh, b, a);
}

// ---- The swap ----

// The tag of both new triangles, where the old ones differ; else they keep theirs.
static int merge_tags(const swap_place &p, int (&tags)[2])
{
    tags[0] = p.first().tag;
    tags[1] = p.second().tag;
    if (tags[0] == tags[1])
        return status_ok;
    if (tags[0] == 0 || tags[1] == 0)
        tags[0] = tags[1] = tags[0] + tags[1];
    else if (p.mesh.tags && p.mesh.has_option(smesh_option_create_tag_on_collision)) {
        int32_t composite = 0;
        TRY(orvel_tag_system_get_composite_tag(p.mesh.tags, tags, 2, &composite));
        tags[0] = tags[1] = composite;
    }
    return status_ok;
}

static void rewrite(smesh &mesh, int i, const int (&corners)[3], const int (&supports)[3], double quality, int tag)
{
    smesh_element &element = mesh.element(i);
    std::copy_n(corners, 3, element.corners);
    std::copy_n(supports, 3, mesh.support(element, 0).corners);
    element.quality = static_cast<float>(quality);
    element.tag = tag;
    element.pass_stamp = mesh.pass_stamp;
}

// Lists the elements at their new corners and no longer at the old ones.
static int update_incidence(const swap_place &p)
{
    multimap &around = p.mesh.vertex_elements;
    TRY(hash_stored(multimap_insert(around, p.c, p.u)));
    if (!multimap_insert(around, p.d, p.t)) {
        multimap_remove(around, p.c, p.u);
        return status_no_memory;
    }
    multimap_remove(around, p.a, p.u);
    multimap_remove(around, p.b, p.t);
    return status_ok;
}

static int swap_diagonal(const swap_place &p)
{
    smesh &mesh = p.mesh;
    const int curve = smesh_find_curve_edge(mesh, p.a, p.b);
    const bool keeps_supports = has_setup_supports(p.first()) && has_setup_supports(p.second()) &&
                                face_of(mesh, p.first()) && face_of(mesh, p.first()) == face_of(mesh, p.second());
    int tags[2];
    TRY(merge_tags(p, tags));
    if (!keeps_supports || curve)
        TRY(smesh_swap_merge_supports(mesh, p.t, p.u));
    TRY(update_incidence(p));
    rewrite(mesh, p.t, {p.a, p.d, p.c}, {p.va, p.vd, p.vc}, p.new_quality_t, tags[0]);
    rewrite(mesh, p.u, {p.b, p.c, p.d}, {p.vb, p.vc, p.vd}, p.new_quality_u, tags[1]);
    if (curve)
        mesh.edge(curve).flags |= smesh_edge_deleted;
    mesh.swapped_edges++;
    TRY(smesh_grid_update_element(mesh, p.t));
    return smesh_grid_update_element(mesh, p.u);
}

// Fills the place around a side; false when there are no two triangles that may change.
static bool find_place(swap_place &p, int side)
{
    const smesh_element &t = p.first();
    if (!may_change(t))
        return false;
    if (!p.u)
        p.u = smesh_element_neighbour(p.mesh, p.t, side);
    if (!p.u || !may_change(p.second()))
        return false;
    const smesh_element &u = p.second();
    const int next = t.next(side), last = t.next(next);
    p.a = t.corners[side];
    p.b = t.corners[next];
    p.c = t.corners[last];
    int k = 0;
    while (u.corners[k] == p.a || u.corners[k] == p.b)
        k++;
    p.d = u.corners[k];
    p.old_t = normal_of(p.mesh, t);
    p.old_u = normal_of(p.mesh, u);
    return p.c != p.d;
}

static void find_supports(swap_place &p)
{
    const smesh_element &t = p.first(), &u = p.second();
    const int *of_t = p.mesh.support(t, 0).corners, *of_u = p.mesh.support(u, 0).corners;
    p.va = of_t[corner_of(t, p.a)];
    p.vb = of_t[corner_of(t, p.b)];
    p.vc = of_t[corner_of(t, p.c)];
    p.vd = of_u[corner_of(u, p.d)];
}

// Whether the shape of two triangles alone forbids to swap their common side, as it does nearly everywhere.
static bool is_refused_for_shape(swap_place &p)
{
    return is_too_long(p) || is_left_alone(p) || !find_turns(p) || !may_improve(p) ||
           (p.options.keeps_sizes && smesh_breaks_sizes(p.mesh, {p.c, p.d}, {p.a, p.b}));
}

// Whether the surfaces, the elements around and the CAD forbid it.
static int is_refused_for_place(swap_place &p, bool &refused)
{
    refused = true;
    find_supports(p);
    if (!keeps_sides(p) || !is_improved(p) || turns_over(p) || folds_back(p) || another_has_both(p, p.a, p.b) ||
        another_has_both(p, p.c, p.d))
        return status_ok;
    return is_held(p, refused);
}

smesh_hold smesh_find_hold(smesh &mesh, int element, int side, int neighbour, const smesh_swap_options &options,
                           bool asks_cad)
{
    smesh_swap_options anywhere = options;
    anywhere.cross_face = true;
    swap_place p{mesh, anywhere, element, neighbour};
    bool refused = false;
    if (!find_place(p, side) || is_refused_for_shape(p))
        return smesh_hold::shape;
    if (!asks_cad || is_refused_for_place(p, refused) != status_ok)
        return smesh_hold::none; // the swap will tell what failed
    if (refused)
        return smesh_hold::place;
    const bool is_at_border = !are_in_one_chart(p) || smesh_find_curve_edge(mesh, p.a, p.b);
    return is_at_border && !options.cross_face ? smesh_hold::border : smesh_hold::none;
}

int smesh_swap_edge(smesh &mesh, int element, int side, int neighbour, const smesh_swap_options &options, bool &swapped,
                    int *found)
{
    swapped = false;
    swap_place p{mesh, options, element, neighbour};
    const bool has_place = find_place(p, side);
    if (found)
        *found = p.u;
    if (!has_place || is_refused_for_shape(p))
        return status_ok;
    bool refused = false, crosses = false;
    TRY(is_refused_for_place(p, refused));
    if (refused)
        return status_ok;
    TRY(makes_intersection(p, crosses));
    if (crosses)
        return status_ok;
    TRY(swap_diagonal(p));
    swapped = true;
    return status_ok;
}
