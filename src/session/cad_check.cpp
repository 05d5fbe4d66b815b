// Looks over the caller's CAD for what people get wrong when they describe one: ids that join what lies apart or part
// what lies together, functions that fail or whose derivatives are those of another surface, points beside their
// surface. It only tells, in the ids that the caller gave. A sound CAD may be imprecise, so whatever lies as close as
// that stays unsaid.
#include "session/cad_check.h"

#include "foundation/geometry.h"
#include "foundation/surface_inverse.h"
#include "sizing/cad_entities.h"
#include "sizing/cad_properties.h"

#include <algorithm>

// What lies together: closer than this part of the edge's length.
static constexpr double together_on_edge = 1e-3;

// ---- Edges ----

bool cad_look_at(const edge_use &use, double part, vec2 &uv, vec3 &xyz)
{
    const double t = use.t[0] + part * (use.t[1] - use.t[0]);
    return orvel_cad_edge_curve(use.edge, t, uv.data(), nullptr, nullptr) == status_ok &&
           surface_point(use.face, uv, xyz) == status_ok && std::isfinite(length2(xyz)) && std::isfinite(length2(uv));
}

static double measure_way(const edge_use &use)
{
    constexpr double places[] = {0.3, 0.7}, step = 1e-4;
    double speed = 0;
    for (const double place : places) {
        vec2 uv;
        vec3 p, q;
        if (cad_look_at(use, place - step, uv, p) && cad_look_at(use, place + step, uv, q))
            speed += length(q - p) / (2 * step);
    }
    return speed / std::size(places);
}

// Says which function is to blame, when one answers something else than 0.
static void tell_of_failure(cad_check &check, const edge_use &use, double part)
{
    const double t = use.t[0] + part * (use.t[1] - use.t[0]);
    vec2 uv;
    vec3 xyz;
    const int of_edge = orvel_cad_edge_curve(use.edge, t, uv.data(), nullptr, nullptr);
    const int of_face = surface_point(use.face, uv, xyz);
    const bool are_numbers = std::isfinite(length2(uv) + length2(xyz));
    if (are_numbers && of_edge != status_ok)
        check.tell(of_functions, {use.id, use.face_id},
                   "The function of the CAD edge with id %ld on the CAD face with id %ld answers %ld at t = %g\n",
                   use.id, use.face_id, of_edge, t);
    else if (are_numbers && of_face != status_ok)
        check.tell(of_functions, {use.id, use.face_id},
                   "On the CAD edge with id %ld, the surface function of the CAD face with id %ld answers %ld at "
                   "u = %g and v = %g\n",
                   use.id, use.face_id, of_face, uv.x, uv.y);
    else
        check.tell(of_functions, {use.id, use.face_id},
                   "The CAD edge with id %ld has no place on the CAD face with id %ld at t = %g, where u = %g and "
                   "v = %g\n",
                   use.id, use.face_id, t, uv.x, uv.y);
}

static int read_use(cad_check &check, orvel_cad_face *face, orvel_cad_edge *edge)
{
    edge_use use{};
    int32_t degenerated = 0, inner = 0;
    use.face = face;
    use.edge = edge;
    TRY(orvel_cad_face_get_id(face, &use.face_id));
    TRY(orvel_cad_edge_get_id(edge, &use.id));
    TRY(orvel_cad_edge_get_extremities(edge, &use.points[0], &use.points[1]));
    TRY(orvel_cad_edge_get_uv_extremities(edge, &use.corners[0], &use.corners[1]));
    TRY(orvel_cad_edge_get_range(edge, &use.t[0], &use.t[1]));
    TRY(orvel_cad_edge_get_degenerated(edge, &degenerated));
    TRY(orvel_cad_edge_query_property(edge, cad_edge_internal, &inner));
    use.is_degenerated = degenerated != 0;
    use.is_inner = inner != 0;
    use.is_known = true;
    for (int k = 0; k < look_count && use.is_known; k++) {
        const double part = static_cast<double>(k) / (look_count - 1);
        use.is_known = cad_look_at(use, part, use.uv[k], use.at[k]);
        if (!use.is_known)
            tell_of_failure(check, use, part);
        if (k > 0) {
            use.length += length(use.at[k] - use.at[k - 1]);
            use.uv_length += length(use.uv[k] - use.uv[k - 1]);
        }
    }
    use.way = use.is_known ? measure_way(use) : 0;
    return check.uses.append(use);
}

// Room for all at once, since they take some pages.
static int reserve_uses(cad_check &check)
{
    int count = 0;
    TRY(cad_visit_faces(check.session.used.cad, [&count](orvel_cad_face *face) {
        int32_t edges = 0;
        const int status = orvel_cad_face_get_edge_count(face, &edges);
        count += edges;
        return status;
    }));
    return check.uses.reserve_exact(count);
}

static int read_uses(cad_check &check)
{
    const auto read_face = [&](orvel_cad_face *face) {
        orvel_cad_surface_fn surface = nullptr;
        void *data = nullptr;
        TRY(check_interrupt_in_loop(veldra_session_ask_to_stop, &check.session));
        if (orvel_cad_face_get_surf(face, &surface, &data) != status_ok || !surface)
            return status_ok; // given by a mesh
        return cad_visit_edges(face, [&](orvel_cad_edge *edge) { return read_use(check, face, edge); });
    };
    TRY(reserve_uses(check));
    TRY(cad_visit_faces(check.session.used.cad, read_face));
    vec3 low{INFINITY, INFINITY, INFINITY}, high = -low;
    for (const edge_use &use : check.uses)
        for (const vec3 &p : use.at)
            for (int i = 0; i < 3 && use.is_known; i++) {
                low[i] = std::min(low[i], p[i]);
                high[i] = std::max(high[i], p[i]);
            }
    check.size = low.x <= high.x ? length(high - low) : 0;
    return status_ok;
}

// ---- Edges given by points ----

// How far the surface lies from the straight way between two points that follow each other. Pieces shorter than the
// tolerance don't leave it.
static double measure_gap(const edge_use &use, int count, const double *uv, const double *xyz, double tolerance)
{
    double worst2 = 0;
    for (int i = 0; i + 1 < count; i++, uv += 2, xyz += 3) {
        const vec2 a{uv[0], uv[1]}, b{uv[2], uv[3]};
        vec3 on_surface;
        double t = 0;
        if (length(b - a) * use.length > tolerance * use.uv_length &&
            surface_point(use.face, 0.5 * (a + b), on_surface) == status_ok)
            worst2 = std::max(worst2,
                              point_segment_dist2(on_surface, {xyz[0], xyz[1], xyz[2]}, {xyz[3], xyz[4], xyz[5]}, t));
    }
    return std::sqrt(worst2);
}

// Whether the mesh of a lone face keeps just the points that an edge was given: nothing is lost then.
static bool keeps_points(const veldra_session &session, const edge_use &use, int count, const double *xyz,
                         double tolerance)
{
    orvel_dcad_edge_discretization *imposed = nullptr;
    int32_t faces = 0, kept = 0, required = 0;
    bool keeps = orvel_cad_get_face_count(session.used.cad, &faces) == status_ok && faces == 1 &&
                 orvel_dcad_query_edge_discretization(session.used.dcad, use.edge, &imposed) == status_ok &&
                 orvel_dcad_edge_discretization_get_vertex_count(imposed, &kept) == status_ok && kept == count &&
                 orvel_dcad_edge_discretization_query_property(imposed, dcad_required, &required) == status_ok &&
                 required;
    for (int i = 0; i < count && keeps; i++, xyz += 3) {
        vec3 at;
        keeps = orvel_dcad_edge_discretization_get_vertex_coordinates(imposed, i + 1, nullptr, nullptr, at.data()) ==
                    status_ok &&
                length(at - vec3{xyz[0], xyz[1], xyz[2]}) <= tolerance;
    }
    return keeps;
}

// They have each point twice: in the parameter plane and in space.
static int check_given_points(cad_check &check, edge_use &use, double tolerance)
{
    int32_t count = 0;
    const double *uv = nullptr, *xyz = nullptr;
    TRY(orvel_cad_edge_get_support_vertices(use.edge, &count, nullptr, &uv, &xyz));
    double worst = 0;
    for (int i = 0; i < look_count && count > 0 && use.is_known; i++) {
        const int k = (count - 1) * i / (look_count - 1);
        vec3 on_surface;
        if (surface_point(use.face, {uv[2 * k], uv[2 * k + 1]}, on_surface) == status_ok)
            worst = std::max(worst, length(on_surface - vec3{xyz[3 * k], xyz[3 * k + 1], xyz[3 * k + 2]}));
    }
    if (worst > check.reach(use)) {
        check.tell(
            of_offsets, {use.id, use.face_id},
            "The points of the CAD edge with id %ld lie up to %g from where the CAD face with id %ld has their u "
            "and v\n",
            use.id, worst, use.face_id);
    } else if (use.is_known && !use.is_degenerated && !check.is_told(of_pieces) &&
               !keeps_points(check.session, use, count, xyz, tolerance)) {
        const double gap = measure_gap(use, count, uv, xyz, tolerance);
        use.is_cut_short = gap > tolerance + worst;
        if (use.is_cut_short)
            check.tell(of_pieces, {use.id, use.face_id},
                       "The CAD edge with id %ld on the CAD face with id %ld leaves the surface by %g between its "
                       "points: give it more\n",
                       use.id, use.face_id, gap);
    }
    return status_ok;
}

// ---- Edges given by functions ----

// The derivative is wrong when it is so at all of some places: one place may be a corner of the curve.
static void check_edge_function(cad_check &check, const edge_use &use)
{
    constexpr double places[] = {0.31, 0.5, 0.68}, step = 1e-4, most = 0.3; // of the derivative's length
    int32_t count = 0;
    if (!use.is_known ||
        orvel_cad_edge_get_support_vertices(use.edge, &count, nullptr, nullptr, nullptr) != status_ok || count > 0)
        return;
    vec2 uv, given, found;
    double t = 0;
    for (const double place : places) {
        const double range = use.t[1] - use.t[0];
        vec2 before, after;
        t = use.t[0] + place * range;
        if (orvel_cad_edge_curve(use.edge, t, uv.data(), given.data(), nullptr) != status_ok ||
            orvel_cad_edge_curve(use.edge, t - step * range, before.data(), nullptr, nullptr) != status_ok ||
            orvel_cad_edge_curve(use.edge, t + step * range, after.data(), nullptr, nullptr) != status_ok)
            return;
        found = (after - before) / (2 * step * range);
        if (!(length(given - found) > most * std::max(length(given), length(found))))
            return;
    }
    check.tell(
        of_functions, {use.id, use.face_id},
        "The function of the CAD edge with id %ld on the CAD face with id %ld gives a wrong derivative: at t = %g "
        "it is (%g, %g), but its points have (%g, %g)\n",
        use.id, use.face_id, t, given.x, given.y, found.x, found.y);
}

// ---- Edges with one id ----

namespace
{

constexpr int line_count = 257; // enough to follow an edge around its surface when its angles are in degrees

struct edge_line {
    vec3 at[line_count];
    double length = 0;

    bool draw(const edge_use &use)
    {
        vec2 uv;
        length = 0;
        for (int k = 0; k < line_count; k++) {
            if (!cad_look_at(use, static_cast<double>(k) / (line_count - 1), uv, at[k]))
                return false;
            length += k > 0 ? ::length(at[k] - at[k - 1]) : 0;
        }
        return true;
    }
    double distance_to(const vec3 &p) const
    {
        double nearest2 = INFINITY, t = 0;
        for (int k = 1; k < line_count; k++)
            nearest2 = std::min(nearest2, point_segment_dist2(p, at[k - 1], at[k], t));
        return std::sqrt(nearest2);
    }
};

} // namespace

// Most edges of a curve have the same parameter, or run the other way.
static double distance_by_parameter(const edge_use &a, const edge_use &b)
{
    double along = 0, against = 0;
    for (int k = 0; k < look_count; k++) {
        along = std::max(along, length(a.at[k] - b.at[k]));
        against = std::max(against, length(a.at[k] - b.at[look_count - 1 - k]));
    }
    return std::min(along, against);
}

// How far one edge lies from another at most.
static double distance_of_lines(const edge_line &from, const edge_line &to)
{
    constexpr int step = 8;
    double farthest = 0;
    for (int k = 0; k < line_count; k += step)
        farthest = std::max(farthest, to.distance_to(from.at[k]));
    return farthest;
}

// Whether one edge ends on another and runs its way there: they are parts of one curve, which may overlap.
static bool are_parts_of_one_curve(const edge_line &a, const edge_line &b)
{
    constexpr int last = line_count - 1;
    constexpr double least_cosine = 0.98;
    const double reach = together_on_edge * std::min(a.length, b.length);
    for (const auto &[end, before] : {std::pair(0, 1), std::pair(last, last - 1)})
        for (int k = 1; k < line_count; k++) {
            const vec3 way = a.at[end] - a.at[before], other = b.at[k] - b.at[k - 1];
            double t = 0;
            if (point_segment_dist2(a.at[end], b.at[k - 1], b.at[k], t) <= reach * reach &&
                std::fabs(dot(way, other)) >= least_cosine * length(way) * length(other))
                return true;
        }
    return false;
}

static int sort_by_id(const cad_check &check, buffer<int> &order)
{
    TRY(order.reserve_exact(check.uses.count));
    for (int i = 0; i < check.uses.count; i++)
        if (check.uses[i].is_known && !check.uses[i].is_degenerated)
            TRY(order.append(i));
    std::sort(order.begin(), order.end(),
              [&](int i, int j) { return std::pair(check.uses[i].id, i) < std::pair(check.uses[j].id, j); });
    return status_ok;
}

// How far two edges with one id lie apart; 0 for one curve, or parts of it that follow each other.
static double measure_apart(cad_check &check, const edge_use &a, const edge_use &b)
{
    constexpr double longer = 2; // as two parameters of one curve hardly make it
    const double reach = std::min(check.reach(a), check.reach(b));
    if (distance_by_parameter(a, b) <= reach && std::max(a.way, b.way) <= longer * std::min(a.way, b.way))
        return 0;
    const double between = length(a.at[look_count / 2] - b.at[look_count / 2]);
    if (between > a.length + b.length + reach)
        return between;
    edge_line line_a, line_b;
    if (!line_a.draw(a) || !line_b.draw(b))
        return 0;
    const double from_a = distance_of_lines(line_a, line_b), from_b = distance_of_lines(line_b, line_a);
    if (std::min(from_a, from_b) > reach) // else one of them may be a part of the other
        return are_parts_of_one_curve(line_a, line_b) ? 0 : std::min(from_a, from_b);
    const bool a_is_longer = line_a.length > line_b.length;
    const edge_use &far = a_is_longer ? a : b, &near = a_is_longer ? b : a;
    const double shorter = std::min(line_a.length, line_b.length);
    const double ratio = std::max(line_a.length, line_b.length) / shorter;
    if (std::max(from_a, from_b) <= std::min(reach, apart_on_edge * shorter) && ratio > longer)
        check.tell(
            of_curves, {a.id, far.face_id, near.face_id},
            "The CAD edge with id %ld runs around the CAD face with id %ld: it is %g times as long there as on the "
            "CAD face with id %ld\n",
            a.id, far.face_id, ratio, near.face_id);
    return 0;
}

// Each face may have a curve in parts of its own: what lies on the curve leads to the rest.
static int check_curve(cad_check &check, int *first, int *last)
{
    const edge_use &a = check.uses[*first];
    int *apart = first + 1;
    for (const int *on = first; on != apart; on++)
        apart = std::stable_partition(apart, last, [&](int i) {
            return check.is_told(of_curves) || measure_apart(check, check.uses[*on], check.uses[i]) == 0;
        });
    bool joins_faces = false, is_torn = apart != last;
    for (const int *i = first; i != last; i++) {
        const edge_use &b = check.uses[*i];
        joins_faces |= b.face != a.face;
        is_torn |= b.is_cut_short;
        if (i >= apart && !check.is_told(of_curves))
            check.tell(
                of_curves, {a.id, a.face_id, b.face_id},
                "The CAD edges with id %ld on the CAD faces with ids %ld and %ld lie %g apart: edges with one id must "
                "lie on one curve\n",
                a.id, a.face_id, b.face_id, measure_apart(check, a, b));
    }
    return joins_faces && is_torn ? check.session.torn_edges.append(cad_known_id(a.edge)) : status_ok;
}

static int check_curves(cad_check &check, buffer<int> &order)
{
    for (int *first = order.begin(), *last = first; first != order.end(); first = last) {
        for (last = first + 1; last != order.end() && check.have_one_id(check.uses[*first], check.uses[*last]);)
            last++;
        TRY(check_curve(check, first, last));
    }
    return status_ok;
}

// ---- Edges that lie on each other without one id ----

namespace
{

struct free_edge {
    int use;
    double place; // of its nearer end along a direction in which few points of a CAD lie side by side
};

} // namespace

static double place_along(const vec3 &p)
{
    return dot(p, {0.5139, 0.6317, 0.5804});
}

static int list_free_edges(const cad_check &check, const buffer<int> &order, bool ids_count, buffer<free_edge> &edges)
{
    for (int i = 0; i < order.count; i++) {
        const edge_use &use = check.uses[order[i]];
        const auto has_its_id = [&](int k) {
            return ids_count && k >= 0 && k < order.count && check.have_one_id(use, check.uses[order[k]]);
        };
        if (!has_its_id(i - 1) && !has_its_id(i + 1) && use.length > 0)
            TRY(edges.append({order[i], std::min(place_along(use.at[0]), place_along(use.at[look_count - 1]))}));
    }
    std::sort(edges.begin(), edges.end(), [](const free_edge &a, const free_edge &b) { return a.place < b.place; });
    return status_ok;
}

static bool is_required(const edge_use &use)
{
    int32_t required = 0;
    return orvel_cad_edge_query_property(use.edge, cad_edge_required, &required) == status_ok && required;
}

// Faces are connected by the ids of their edges alone, unless they are sewn, and then along edges that may change.
static int check_neighbours(cad_check &check, const buffer<int> &order, const kordo_options &repair)
{
    const bool is_sewn = check.is_repaired && repair.process_3d_topology;
    const bool ids_count = !check.is_repaired || !repair.discard_input_topology;
    if (is_sewn && !repair.respect_required_entities)
        return status_ok;
    const char *remedy = is_sewn     ? "process_3d_topology joins no required edges, unless the option "
                                       "required_entities is at \"ignore\""
                         : ids_count ? "that takes one id, or the option process_3d_topology"
                                     : "discard_input_topology takes the option process_3d_topology, too";
    buffer<free_edge> edges;
    TRY(list_free_edges(check, order, ids_count, edges));
    for (const free_edge *a = edges.begin(); a != edges.end() && !check.is_told(of_neighbours); a++) {
        const edge_use &use = check.uses[a->use];
        const double reach = together_on_edge * use.length;
        for (const free_edge *b = a + 1; b != edges.end() && b->place - a->place <= reach; b++) {
            const edge_use &other = check.uses[b->use];
            const bool lacks_id = !is_sewn && ids_count && (use.id == 0 || other.id == 0);
            if ((!is_sewn || is_required(use) || is_required(other)) && distance_by_parameter(use, other) <= reach)
                check.tell(
                    of_neighbours, {use.id, other.id, use.face_id, other.face_id},
                    "The CAD edges with ids %ld and %ld on the CAD faces with ids %ld and %ld lie on each other, "
                    "but do not connect the faces: %s\n",
                    use.id, other.id, use.face_id, other.face_id,
                    lacks_id ? "the id 0 is none, and connects nothing" : remedy);
        }
    }
    return status_ok;
}

// ---- Ends with one id ----

namespace
{

struct edge_end {
    int face; // the first use of the face; 0 where ids count in the whole model
    int id;
    int use, end;
};

// The ends that have one id must lie together: those of points in space, those of corners in the parameter plane.
struct end_check {
    cad_check &check;
    bool of_corners;

    vec3 place(const edge_end &e) const
    {
        const edge_use &use = check.uses[e.use];
        const int k = e.end == 0 ? 0 : look_count - 1;
        return of_corners ? vec3{use.uv[k].x, use.uv[k].y, 0} : use.at[k];
    }
    double reach(const edge_end &e) const
    {
        const edge_use &use = check.uses[e.use];
        return of_corners ? apart_on_edge * use.uv_length : check.reach(use);
    }
};

} // namespace

// Where most of the ends [first, last) lie, as far as one of the first few is there.
static vec3 common_place(const end_check &ends, const edge_end *first, const edge_end *last)
{
    constexpr int tries = 20;
    const edge_end *const last_tried = first + std::min<ptrdiff_t>(tries, last - first);
    vec3 best;
    for (ptrdiff_t most = 0; first < last_tried && first + most < last; first++) {
        const vec3 place = ends.place(*first);
        const ptrdiff_t together = std::count_if(
            first, last, [&](const edge_end &e) { return length(ends.place(e) - place) <= ends.reach(e); });
        if (together > most) {
            most = together;
            best = place;
        }
    }
    return best;
}

static void tell_end(const end_check &ends, const edge_end &e, double distance)
{
    const edge_use &use = ends.check.uses[e.use];
    const char *begins = e.end == 0 ? "begins" : "ends", *first = e.end == 0 ? "first" : "last";
    if (ends.of_corners)
        ends.check.tell(of_ends, {use.id, use.face_id, e.id},
                        "In the parameter plane of the CAD face with id %ld the CAD edge with id %ld %s %g from the "
                        "other edges at uv extremity %ld, which is said to be its %s one\n",
                        use.face_id, use.id, begins, distance, e.id, first);
    else
        ends.check.tell(
            of_ends, {use.id, use.face_id, e.id},
            "The CAD edge with id %ld on the CAD face with id %ld %s %g from the point with id %ld, which is "
            "said to be its %s end\n",
            use.id, use.face_id, begins, distance, e.id, first);
}

static int check_ends(cad_check &check, bool of_corners)
{
    const end_check ends{check, of_corners};
    buffer<edge_end> sorted;
    TRY(sorted.reserve_exact(2 * check.uses.count));
    for (int i = 0, face = 0; i < check.uses.count; i++) {
        const edge_use &use = check.uses[i];
        if (use.face != check.uses[face].face)
            face = i;
        for (int end = 0; end < 2; end++) {
            const int id = of_corners ? use.corners[end] : use.points[end];
            if (use.is_known && id != 0)
                TRY(sorted.append({of_corners ? face : 0, id, i, end}));
        }
    }
    std::sort(sorted.begin(), sorted.end(), [](const edge_end &a, const edge_end &b) {
        return std::tuple(a.face, a.id, a.use, a.end) < std::tuple(b.face, b.id, b.use, b.end);
    });
    for (const edge_end *first = sorted.begin(), *last = first; first != sorted.end(); first = last) {
        while (last != sorted.end() && last->face == first->face && last->id == first->id)
            last++;
        const vec3 place = common_place(ends, first, last);
        for (const edge_end *e = first; e != last; e++)
            if (const double distance = length(ends.place(*e) - place); distance > ends.reach(*e))
                tell_end(ends, *e, distance);
    }
    return status_ok;
}

// ---- The whole ----

static int check_extent(veldra_session &session)
{
    int32_t faces = 0, wires = 0, elements = 0;
    TRY(orvel_cad_get_face_count(session.used.cad, &faces));
    TRY(orvel_cad_get_wire_count(session.used.cad, &wires));
    TRY(orvel_cad_get_polygonal_face_count(session.used.cad, &elements));
    if (faces == 0 && wires == 0 && elements == 0)
        veldra_session_message_text(&session, "The CAD has neither faces nor wires\n");
    return status_ok;
}

// Nothing repairs the model: it must tell more.
static int check_unrepaired(cad_check &check)
{
    for (const edge_use &use : check.uses)
        if (use.is_known && !use.is_degenerated && use.length <= 1e-9 * check.size)
            check.tell(
                of_curves, {use.id, use.face_id},
                "The CAD edge with id %ld on the CAD face with id %ld is a single point in space, and not said to "
                "be degenerated\n",
                use.id, use.face_id);
    return check_ends(check, true);
}

int veldra_session_check_cad(veldra_session &session)
{
    if (!session.kordo)
        return status_error;
    const kordo_options &repair = session.kordo->options;
    const bool is_repaired = session.settled.use_kordo && repair.process_topology;
    cad_check check{session, is_repaired, {}};
    buffer<int> order;
    TRY(check_extent(session));
    TRY(read_uses(check));
    const length_option &sewing = repair.sewing_tolerance;
    const double tolerance = sewing.absolute > 0 ? sewing.absolute : sewing.relative * check.size;
    for (edge_use &use : check.uses) {
        TRY(check_interrupt_in_loop(veldra_session_ask_to_stop, &session));
        TRY(check_given_points(check, use, tolerance));
        check_edge_function(check, use);
    }
    TRY(cad_check_faces(check));
    if (!is_repaired)
        TRY(check_unrepaired(check));
    TRY(sort_by_id(check, order));
    TRY(check_neighbours(check, order, repair));
    if (is_repaired && repair.discard_input_topology)
        return status_ok; // its ids count for nothing
    TRY(check_curves(check, order));
    return check_ends(check, false);
}
