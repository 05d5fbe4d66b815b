// Decides whether an edge may collapse, and which of its ends goes. Shapes are looked at first, since nearly all edges
// are refused for them; only then is the collapse planned in full, and tried against what lies around.

#include "postprocess/crossings/intersection.h"
#include "postprocess/operators/collapse.h"
#include "postprocess/surface/facing.h"
#include "postprocess/surface/normals.h"
#include "run/smesh_shape.h"

constexpr double least_cosine = 0.3;        // between the old and the new normal of an element
constexpr double least_shape_cosine = 0.99; // where the geometry is respected
constexpr double lost_normal = -1.01;       // counts as the cosine of an element that loses its area

// ---- Shapes ----

namespace
{

// What the elements around would be like after one end has gone.
struct end_shape {
    double quality = 1; // the worst
    double cosine = 1;  // the least between old and new normals
};

struct collapse_shapes {
    end_shape ends[2];
    double worst = 1, best = 0; // of the elements now there
    bool has_shell = false;     // some element has both ends
};

} // namespace

// The least cosine between the halves of a quadrangle on either side of a diagonal: below 0 they lie on each other.
static double planarity_of(const smesh &mesh, const smesh_element &quadrangle)
{
    const auto normal = [&](int a, int b, int c) {
        const int *v = quadrangle.corners;
        vec3 n;
        return smesh_triangle_normal(mesh.vertex(v[a]).xyz, mesh.vertex(v[b]).xyz, mesh.vertex(v[c]).xyz, n) ? n
                                                                                                             : vec3{};
    };
    return std::min(dot(normal(0, 1, 2), normal(0, 2, 3)), dot(normal(0, 1, 3), normal(1, 2, 3)));
}

// The greatest cosine of a quadrangle's corners, without its sign.
static double skew_of(const smesh &mesh, const smesh_element &quadrangle)
{
    double greatest = 0;
    for (int k = 0; k < 4; k++) {
        const vec3 &at = mesh.vertex(quadrangle.corners[k]).xyz;
        const vec3 next = mesh.vertex(quadrangle.corners[quadrangle.next(k)]).xyz - at;
        const vec3 previous = mesh.vertex(quadrangle.corners[quadrangle.previous(k)]).xyz - at;
        greatest = std::max(greatest, std::fabs(dot(next, previous)) / std::sqrt(length2(next) * length2(previous)));
    }
    return greatest;
}

static double turn_of(const smesh &mesh, const smesh_element &before, const smesh_element &after)
{
    vec3 old_normal, new_normal;
    if (before.corner_count == 3 && before.flags & smesh_element_normal_valid)
        old_normal = mesh.normal(before);
    else if (!smesh_element_normal(mesh, before, old_normal))
        return 1;
    return smesh_element_normal(mesh, after, new_normal) ? dot(old_normal, new_normal) : lost_normal;
}

// Takes one element around the removed vertex into account; false when it cannot follow.
static bool add_new_shape(const smesh &mesh, const smesh_element &element, int removed, int kept, end_shape &shape)
{
    int from[4];
    smesh_element made;
    made.corner_count = smesh_collapsed_corners(element, removed, kept, from);
    if (made.corner_count < 3)
        return made.corner_count == 0;
    for (int k = 0; k < made.corner_count; k++)
        made.corners[k] = element.corners[from[k]] == removed ? kept : element.corners[from[k]];
    shape.quality = std::min(shape.quality, smesh_element_quality(mesh, made));
    shape.cosine = std::min(shape.cosine, turn_of(mesh, element, made));
    if (made.corner_count == 3)
        return true;
    constexpr double rounding = 1e-9;
    const double least = std::min(mesh.quadrangle_planarity, planarity_of(mesh, element)) - rounding;
    return planarity_of(mesh, made) >= std::max(0.0, least) &&
           skew_of(mesh, made) <= std::max(mesh.quadrangle_skew, skew_of(mesh, element));
}

// Looks at the elements around both ends, and strikes out an end that they cannot follow.
static void find_shapes(const smesh &mesh, const int (&ends)[2], bool (&may_go)[2], collapse_shapes &shapes)
{
    for (int i = 0; i < 2; i++)
        for (const int e : multimap_items(mesh.vertex_elements, ends[i])) {
            const smesh_element &element = mesh.element(e);
            if (!is_live(element))
                continue;
            const double quality = element.quality;
            const bool has_both = corner_of(element, ends[1 - i]) >= 0;
            shapes.worst = std::min(shapes.worst, quality);
            shapes.best = std::max(shapes.best, quality);
            shapes.has_shell = shapes.has_shell || has_both;
            if (!has_both)
                shapes.ends[1 - i].quality = std::min(shapes.ends[1 - i].quality, quality);
            may_go[i] = may_go[i] && add_new_shape(mesh, element, ends[i], ends[1 - i], shapes.ends[i]);
        }
}

// The end that goes: the one whose removal leaves the better elements, unless it folds some. -1 when none may.
static int choose_end(const smesh &mesh, const collapse_shapes &shapes, const smesh_collapse_options &options,
                      const bool (&may_go)[2])
{
    const bool keeps_shape = options.constrained && !options.relaxed && mesh.has_option(smesh_option_respect_geometry);
    const double least = keeps_shape ? least_shape_cosine : least_cosine;
    const int first = may_go[1] && (!may_go[0] || shapes.ends[0].quality <= shapes.ends[1].quality) ? 1 : 0;
    for (const int i : {first, 1 - first})
        if (may_go[i] && shapes.ends[i].cosine > least)
            return i;
    return -1;
}

static bool is_good_enough(const collapse_shapes &shapes, double quality, double factor)
{
    return quality >= factor * shapes.worst ||
           (quality >= shapes.worst && !shapes.has_shell && shapes.best >= factor * shapes.worst);
}

// ---- What lies around ----

static bool makes_long_edge(const smesh &mesh, const smesh_collapse_plan &plan)
{
    if (!(mesh.forced_max_size > 0))
        return false;
    for (const smesh_collapsed_element &made : plan.elements)
        for (int k = 0; k < made.corner_count; k++)
            if (length2(mesh.vertex(made.corners[k]).xyz - mesh.vertex(plan.kept).xyz) > mesh.forced_max_size2)
                return true;
    return false;
}

// Whether a side gets far too long for the sizes wanted. Where a flat element goes by it, it may.
static bool breaks_sizes(const smesh &mesh, const smesh_collapse_plan &plan)
{
    constexpr double flat = 0.01; // quality with a corner of less than half a degree
    if (std::any_of(plan.elements.begin(), plan.elements.end(),
                    [&](const smesh_collapsed_element &made) { return mesh.element(made.element).quality < flat; }))
        return false;
    for (const smesh_collapsed_element &made : plan.elements)
        for (int k = 0, n = made.corner_count; k < n; k++)
            for (const int other : {made.corners[(k + 1) % n], made.corners[(k + n - 1) % n]})
                if (made.corners[k] == plan.kept && smesh_breaks_sizes(mesh, {other, plan.kept}, {other, plan.removed}))
                    return true;
    return false;
}

// Whether a new triangle crosses anything but the old ones, where the one that it replaces did not.
static bool smesh_collapse_check_intersections(const smesh &mesh, const smesh_collapse_plan &plan)
{
    const auto is_old = [&](int item) {
        return item > 0 ? corner_of(mesh.element(item), plan.removed) >= 0
                        : mesh.edge(-item).vertices[0] == plan.removed || mesh.edge(-item).vertices[1] == plan.removed;
    };
    const auto crosses = [&](const smesh_element &element, const int *v) {
        return smesh_trial_intersects(mesh, smesh_trial_triangle(mesh, element, v[0], v[1], v[2]), is_old);
    };
    return std::any_of(plan.elements.begin(), plan.elements.end(), [&](const smesh_collapsed_element &made) {
        const smesh_element &replaced = mesh.element(made.element);
        return made.corner_count > 0 && crosses(replaced, made.corners) && !crosses(replaced, replaced.corners);
    });
}

// Whether an element comes to lie on its back, or more so than before. Where faces merge nobody can tell.
static bool folds_over(const smesh &mesh, const smesh_collapse_plan &plan)
{
    return !plan.end.is_pinned &&
           std::any_of(plan.elements.begin(), plan.elements.end(), [&](const smesh_collapsed_element &made) {
               return face_of(mesh, mesh.element(made.element)) &&
                      smesh_fold_of(mesh, made.supports, made.corner_count) > smesh_fold_of(mesh, made.element);
           });
}

// ---- The decision ----

// Plans the removal of one end, and tries it against its surroundings.
static int plan_removal(const smesh &mesh, int removed, int kept, const smesh_collapse_options &options,
                        smesh_collapse_plan &plan, bool &possible)
{
    possible = false;
    plan.removed = removed;
    plan.kept = kept;
    plan.end = smesh_collapse_classify_end(mesh, removed, kept);
    if ((plan.end.is_corner || plan.end.is_pinned) && !options.allow_special_ends)
        return status_ok;
    bool ok = false;
    TRY(smesh_collapse_link_ok(mesh, removed, kept, ok));
    if (!ok)
        return status_ok;
    TRY(smesh_plan_elements(mesh, options, plan, ok));
    if (!ok || makes_long_edge(mesh, plan) || (options.keeps_sizes && breaks_sizes(mesh, plan)) ||
        (options.keeps_facing && folds_over(mesh, plan)))
        return status_ok;
    const bool looks_around =
        options.check_intersections && mesh.element_grid && mesh.has_option(smesh_option_tiny_edge_avoid_intersections);
    possible = !looks_around || !smesh_collapse_check_intersections(mesh, plan);
    return status_ok;
}

int smesh_plan_collapse(const smesh &mesh, int a, int b, bool reduced, const smesh_collapse_options &options,
                        smesh_collapse_plan &plan, bool &possible)
{
    possible = false;
    if (a == b || !is_live(mesh.vertex(a)) || !is_live(mesh.vertex(b)))
        return status_ok;
    if (reduced)
        return smesh_is_removable(mesh, a) ? plan_removal(mesh, a, b, options, plan, possible) : status_ok;

    const int ends[2] = {a, b};
    bool may_go[2] = {true, options.either_end};
    smesh_collapse_restrict_ends(mesh, ends, options, may_go);
    if (!may_go[0] && !may_go[1])
        return status_ok;
    collapse_shapes shapes;
    find_shapes(mesh, ends, may_go, shapes);
    while (!possible) {
        const int i = choose_end(mesh, shapes, options, may_go);
        if (i < 0 || !is_good_enough(shapes, shapes.ends[i].quality, options.quality_factor))
            return status_ok;
        TRY(plan_removal(mesh, ends[i], ends[1 - i], options, plan, possible));
        may_go[i] = false;
    }
    return status_ok;
}

int smesh_collapse_edge(smesh &mesh, int a, int b, smesh_collapse_mode mode, const smesh_collapse_options &options,
                        bool &collapsed)
{
    smesh_collapse_plan plan;
    collapsed = false;
    TRY(smesh_plan_collapse(mesh, a, b, mode == smesh_collapse_mode::reduced, options, plan, collapsed));
    collapsed = collapsed && !mesh.vertex(plan.removed).periodic_id; // its images would stay behind
    if (!collapsed || mode == smesh_collapse_mode::test)
        return status_ok;
    return smesh_carry_out(mesh, plan);
}
