// Faces that the CAD has twice. Two faces can be the same only when they share nearly all of their edges; then points
// of one are projected onto the other. The face that stays takes over the ids of the one that goes.
#include "kordo/core/face_discard.h"
#include "kordo/core/face_geometry.h"
#include "kordo/core/identities.h"
#include "kordo/uvtopo/uv_range.h"
#include "kordo/xyztopo/curve_measure.h"

// ---- Geometry ----

constexpr int grid_steps = 8; // over the parameters of a face; the points lie in the middle of its cells

static bool is_flat(const kordo_face &face, double tolerance)
{
    const double deviation = face.surface_analysis.deviation;
    kordo_trace(*face.model, 100, "face @%ld : distance from a plane %e (%e) : %ld\n", face.face_id, deviation,
                tolerance, deviation >= 0 && deviation < tolerance ? 1 : 0);
    return deviation >= 0 && deviation < tolerance;
}

// Finds the point (i, j) of the grid of a face: its place when that lies in the domain of the face.
static int find_grid_point(const kordo_face &face, int i, int j, curve_sample &point, bool &inside)
{
    const vec2 extent = face.uv_box.extents();
    point.uv = face.uv_box.low + vec2{(i + 0.5) * extent.x / grid_steps, (j + 0.5) * extent.y / grid_steps};
    TRY(tri_locate(*face.surface_analysis.triangulation, point.uv, inside));
    if (!inside)
        return status_ok;
    return surface_point(face.cad_face, point.uv, point.xyz);
}

struct face_points {
    curve_sample points[grid_steps * grid_steps];
    int_pair places[grid_steps * grid_steps]; // in the grid
    int count = 0;
};

static int find_grid_points(const kordo_face &face, face_points &found)
{
    for (int i = 0; i < grid_steps; i++)
        for (int j = 0; j < grid_steps; j++) {
            bool inside = false;
            TRY(find_grid_point(face, i, j, found.points[found.count], inside));
            found.places[found.count] = {i, j};
            found.count += inside;
        }
    return status_ok;
}

static const curve_sample &nearest(const face_points &among, const vec3 &p)
{
    const curve_sample *found = &among.points[0];
    for (int k = 1; k < among.count; k++)
        if (length2(among.points[k].xyz - p) < length2(found->xyz - p))
            found = &among.points[k];
    return *found;
}

// Whether the points of a lie on b, and not on the rest of its surface: the halves of a ring have one surface and the
// same rims. A point whose projection fails tells nothing; without any that does, the faces are not the same.
static int lies_on(const face_points &of_a, const face_points &of_b, const kordo_face &b, double tolerance2,
                   bool &equal)
{
    constexpr int most_steps = 111;
    const vec2 periods = kordo_face_periods(b); // the faces may close at different places
    const vec2 window[2] = {b.uv_box.low - periods, b.uv_box.high + periods};
    int compared = 0, inside = 0;
    equal = false;
    for (int k = 0; k < of_a.count && of_b.count > 0; k++) {
        const vec3 &p = of_a.points[k].xyz;
        vec2 uv = nearest(of_b, p).uv;
        vec3 xyz;
        surface_projection how;
        how.window = window;
        how.max_steps = most_steps;
        if (surface_newton_project(b.cad_face, p, uv, xyz, tolerance2, &how) != status_ok) {
            kordo_trace(*b.model, 20, " Broyden failed\n");
            continue;
        }
        if (!(how.residual < tolerance2)) {
            kordo_trace(*b.model, 20, " No equality for point %ld - %ld | %e (%e)\n", of_a.places[k].a,
                        of_a.places[k].b, how.residual, tolerance2);
            return status_ok;
        }
        for (const int axis : {0, 1})
            if (periods[axis] > 0)
                uv[axis] -= periods[axis] * std::floor((uv[axis] - b.uv_box.low[axis]) / periods[axis]);
        bool is_inside = false;
        TRY(tri_locate(*b.surface_analysis.triangulation, uv, is_inside));
        inside += is_inside;
        compared++;
    }
    equal = 2 * inside > compared;
    return status_ok;
}

static int compare_in_space(kordo_face &a, kordo_face &b, double tolerance2, bool &equal)
{
    for (kordo_face *face : {&a, &b}) {
        owned<d2d> &triangulation = face->surface_analysis.triangulation;
        if (triangulation)
            continue;
        if (const int status = kordo_face_triangulate_uv(*face); status != status_ok) {
            triangulation.reset();
            return status;
        }
    }
    face_points of_a, of_b;
    TRY(find_grid_points(a, of_a));
    TRY(find_grid_points(b, of_b));
    return lies_on(of_a, of_b, b, tolerance2, equal);
}

// How far two faces are apart at the edges that they share: nothing where these came with one id, else what was sewn.
static double gap_at_rims(const kordo_face &a, const kordo_face &b)
{
    double widest2 = 0;
    for (const kordo_curve *curve : a.curves)
        if (kordo_curve_is_boundary(curve) && kordo_curve_has_length(curve))
            kordo_all_curves_of_edge(*a.model, kordo_curve_xyz_edge(*curve), [&](const kordo_curve &other) {
                double gap2 = 0, mean2 = 0;
                if (other.face == &b &&
                    kordo_curves_xyz_distance(*curve, other, INFINITY, kordo_curve_compare_orientation(*curve, other),
                                              gap2, mean2))
                    widest2 = std::max(widest2, gap2);
                return true;
            });
    return std::sqrt(widest2);
}

// Faces that can't be compared are different; only exhausted memory is an error.
static int compare_geometry(kordo_face &a, kordo_face &b, bool &equal)
{
    const kordo_options &options = a.model->process->options;
    const double plane = 0.001 * options.sewing_tolerance.absolute; // the unit of the model must not decide
    const bool flat_a = is_flat(a, plane), flat_b = is_flat(b, plane);
    equal = flat_a && flat_b;
    if (equal)
        return status_ok;
    // Both sides of a thin solid have the same edges, too: two faces are one when they lie no farther apart than these.
    const double nearby = std::min(0.001 * a.size, options.eps_nano.absolute + 2 * gap_at_rims(a, b));
    return carry_on(compare_in_space(a, b, nearby * nearby, equal));
}

// ---- Search ----

// The boundary curves of a face by what another face has to do with them.
struct shared_curves {
    int all = 0, shared = 0, degenerated = 0, small = 0;

    bool nearly_all() const { return small <= all / 4; }
};

// False when a curve of some length is not shared. Seams don't count: the other face may have its own elsewhere.
static bool count_shared(const kordo_face &face, const kordo_face &other, shared_curves &found)
{
    const double sewing = face.model->process->options.sewing_tolerance.absolute;
    for (const kordo_curve *curve : face.curves) {
        if (!kordo_curve_is_boundary(curve) || kordo_curve_closes_face(*curve))
            continue;
        found.all++;
        if (hash_find(kordo_curve_xyz_edge(*curve).face_ids, other.face_id))
            found.shared++;
        else if (curve->flags & kordo_curve_degenerated)
            found.degenerated++;
        else if (curve->xyz_length < sewing)
            found.small++;
        else
            return false;
    }
    return true;
}

static void trace_shared(const kordo_face &a, const kordo_face &b, int verbosity, const char *format,
                         const shared_curves &of_a, const shared_curves &of_b)
{
    kordo_trace(*a.model, verbosity, format, a.face_id, b.face_id, of_a.shared, of_a.small, of_a.degenerated, of_a.all,
                of_b.shared, of_b.small, of_b.degenerated, of_b.all);
}

static bool has_point(const kordo_face &face, const vec3 &place)
{
    const double sewing = face.model->process->options.sewing_tolerance.absolute;
    return std::any_of(face.curves.begin(), face.curves.end(), [&](const kordo_curve *curve) {
        return kordo_curve_is_present(curve) && (curve->flags & kordo_curve_point_curve) &&
               length(kordo_curve_end(*curve, kordo_first_end).xyz - place) <= sewing;
    });
}

// Whether the mesh would lose something with a face: points that the caller imposes on an edge, or a point or a line
// inside that an equal face does not have.
static bool is_needed(const kordo_face &face, const kordo_face &equal)
{
    return std::any_of(face.curves.begin(), face.curves.end(), [&](const kordo_curve *curve) {
        if (!kordo_curve_is_present(curve))
            return false;
        if (curve->flags & kordo_curve_point_curve)
            return !has_point(equal, kordo_curve_end(*curve, kordo_first_end).xyz);
        return (curve->flags & kordo_curve_required_discretization) ||
               (!(curve->flags & kordo_curve_boundary) &&
                !hash_find(kordo_curve_xyz_edge(*curve).face_ids, equal.face_id));
    });
}

// Which of two equal faces goes: the one that fewer declarations of the caller hold on to; null when both are held.
static kordo_face *choose_superfluous(kordo_face &a, kordo_face &b)
{
    const bool periodic_a = kordo_face_in_periodicity(a), periodic_b = kordo_face_in_periodicity(b);
    if (periodic_a || periodic_b)
        return periodic_a && periodic_b ? nullptr : periodic_a ? &b : &a;
    if (!is_needed(a, b))
        return &a;
    return is_needed(b, a) ? nullptr : &b;
}

// The kept face stands for the other one from now on.
static int hand_over_ids(const kordo_face &from, kordo_face &to)
{
    TRY(to.original_ids.reserve(to.original_ids.count + from.original_ids.count + 1));
    TRY(to.original_ids.append(from.face_id));
    for (const int id : from.original_ids)
        TRY(to.original_ids.append(id));
    return status_ok;
}

static int remove_one(kordo_face &a, kordo_face &b, int &removed)
{
    kordo_face *superfluous = choose_superfluous(a, b);
    if (!superfluous)
        return status_ok;
    kordo_face &kept = superfluous == &a ? b : a;
    kordo_trace(*a.model, 20, superfluous == &a ? " removing double face %ld \n" : " removing double face bis %ld \n",
                superfluous->face_id);
    TRY(hand_over_ids(*superfluous, kept));
    TRY(kordo_face_discard(*superfluous, kordo_discard_optimised, &kept));
    removed++;
    return status_ok;
}

static int compare_faces(kordo_face &a, kordo_face &b, int &removed)
{
    shared_curves of_a, of_b;
    if (!count_shared(a, b, of_a) || !count_shared(b, a, of_b))
        return status_ok;
    if (!of_a.nearly_all() || !of_b.nearly_all()) {
        trace_shared(a, b, 100, " face %ld-%ld not duplicate : (%ld %ld %ld %ld|| %ld %ld %ld %ld) \n", of_a, of_b);
        return status_ok;
    }
    trace_shared(a, b, 20, " face %ld-%ld may be duplicate (%ld %ld %ld %ld|| %ld %ld %ld %ld) \n", of_a, of_b);
    bool equal = false;
    TRY(compare_geometry(a, b, equal));
    if (equal)
        return remove_one(a, b, removed);
    return hash_stored(hash_insert(a.model->duplicate_face_pairs, {a.face_id, b.face_id}));
}

// A pair is met at every edge that it shares, and nothing changes its curves meanwhile: once is enough.
static int compare_once(kordo_face &a, kordo_face &b, pair_hash &seen, int &removed)
{
    if ((a.flags | b.flags) & kordo_face_removed)
        return status_ok;
    const int_pair pair{a.face_id, b.face_id};
    if (hash_find(a.model->duplicate_face_pairs, pair)) {
        kordo_trace(*a.model, 100, " face %ld-%ld not duplicate (seen)\n", a.face_id, b.face_id);
        return status_ok;
    }
    const int known = seen.count();
    TRY(hash_stored(hash_insert(seen, pair)));
    return seen.count() > known ? compare_faces(a, b, removed) : status_ok;
}

int kordo_remove_duplicate_faces(kordo_model &model)
{
    pair_hash seen;
    TRY(hash_resize(seen, std::max(11, model.xyz_edges.count()), model.xyz_edges.count()));
    int removed = 0;
    for (int id = 1; id <= model.xyz_edges.count(); id++) {
        const kordo_xyz_edge &edge = *model.xyz_edges[id];
        for (int i = 1; edge.id == id && i < edge.face_ids.count(); i++)
            for (int j = i + 1; j <= edge.face_ids.count(); j++)
                TRY(compare_once(*model.faces[edge.face_ids.key(i) - 1], *model.faces[edge.face_ids.key(j) - 1], seen,
                                 removed));
    }
    model.removed_duplicate_count += removed;
    if (removed > 0)
        kordo_trace(model, 20, "Removed %ld duplicate faces \n", removed);
    return status_ok;
}
