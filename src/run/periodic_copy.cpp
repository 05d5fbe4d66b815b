// Copies the mesh of a face to one that corresponds to it. The edges of the two faces are paired first, which pairs the
// points of their boundaries; three directions between such points give the affine map from one face to the other. The
// elements are copied as they are, and the points inside are mapped and moved onto the surface, from the
// boundary inwards, so that each has a neighbour whose parameters are known.

#include "run/periodic_mesh.h"

#include "foundation/geometry.h"
#include "sizing/process.h"

constexpr double box_margin = 1.11; // half side of the box around a face mesh over the larger extent of the boundary

static int report(dcm_face &face, int status, const char *text)
{
    if (status != status_ok)
        veldra_message_emit(*face.model->run, 0, text);
    return status;
}

// ---- Boundary ----

namespace
{

// The local points of a face along each of its edges, from 0.
struct edge_chains {
    buffer<int> starts; // of the edges, then the end of the last one
    buffer<int> points;

    int length(int edge) const { return starts[edge + 1] - starts[edge]; }
    int point(int edge, int position) const { return points[starts[edge] + position]; }
};

// The pairing of two boundaries as far as it got. A curve that bounds a face on two sides, such as the seam of a
// cylinder, leaves a choice, which may turn out wrong at a later edge.
struct boundary_pairing {
    const dcm_face &target, &source;
    edge_chains target_chains, source_chains;
    buffer<int> candidates; // edges of the source for every edge of the target in turn
    buffer<int> starts;     // of the candidates of every edge
    buffer<int> order;      // in which the edges of the target are paired
    buffer<char> taken;     // edges of the source
    buffer<int> source_of;  // per point of the target its point of the source + 1, 0 is none
    buffer<int> target_of;  // and the other way
    buffer<int> paired;     // points of the target, in the order of their pairing

    int candidate_count(int edge) const { return starts[edge + 1] - starts[edge]; }
};

// An edge of the target with the candidate that it has, and the points paired before.
struct pairing_step {
    int candidate = 0;
    int paired = 0;
};

} // namespace

static int read_chains(const dcm_face &face, edge_chains &chains)
{
    int next = 0; // the point that was numbered next
    for (const dcm_edge &edge : face.edges) {
        TRY(chains.starts.append(chains.points.count));
        const int last = edge.discretization.points.count - 1;
        for (int j = 0; j <= last; j++) {
            int point = next;
            if (j == 0 || j == last) {
                const int *known = id_map_find(face.uv_extremity_map, edge.uv_extremities[j == 0 ? 0 : 1]);
                if (!known)
                    return status_error;
                point = *known;
            }
            next += point == next;
            TRY(chains.points.append(point));
        }
    }
    TRY(chains.starts.append(chains.points.count));
    return next == face.mesh->boundary_point_count ? status_ok : status_error;
}

// The curve of the source that corresponds to one of the target, 0 when there is none.
static int partner_curve(const dcm_face &target, const dcm_face &source, int curve)
{
    orvel_cad *cad = target.model->cad;
    int32_t count = 0;
    if (orvel_cad_get_edge_id_periodicity_count(cad, curve, &count) != status_ok)
        return 0;
    for (int i = 1; i <= count; i++) {
        int32_t face = 0, partner_face = 0, partner = 0, orientation = 0;
        if (orvel_cad_get_edge_id_periodicity(cad, curve, i, &face, &partner_face, &partner, &orientation) ==
                status_ok &&
            face == target.id && partner_face == source.id)
            return partner;
    }
    return 0;
}

static int find_candidates(boundary_pairing &p)
{
    const dcm &model = *p.target.model;
    for (const dcm_edge &edge : p.target.edges) {
        TRY(p.starts.append(p.candidates.count));
        for (const int_pair &use : multimap_items(model.curves, partner_curve(p.target, p.source, edge.id)))
            if (use.a == p.source.index)
                TRY(p.candidates.append(use.b));
        if (p.starts.back() == p.candidates.count)
            return status_error;
    }
    return p.starts.append(p.candidates.count);
}

// Edges without a choice come first, then those that hang on edges before them, so that a wrong choice shows at once.
static int order_edges(boundary_pairing &p)
{
    buffer<char> reached; // points of the target
    buffer<int> waiting;
    TRY(reached.resize(p.target.mesh->boundary_point_count));
    const auto ends = [&](int edge) {
        const edge_chains &chains = p.target_chains;
        return int_pair{chains.point(edge, 0), chains.point(edge, chains.length(edge) - 1)};
    };
    const auto take = [&](int edge) {
        reached[ends(edge).a] = reached[ends(edge).b] = 1;
        return p.order.append(edge);
    };
    for (int edge = 0; edge < p.target.edges.count; edge++)
        TRY(p.candidate_count(edge) == 1 ? take(edge) : waiting.append(edge));
    while (!waiting.empty()) {
        int kept = 0;
        for (const int edge : waiting)
            if (reached[ends(edge).a] || reached[ends(edge).b])
                TRY(take(edge));
            else
                waiting[kept++] = edge;
        if (kept == waiting.count)
            TRY(take(waiting[--kept]));
        waiting.count = kept;
    }
    return status_ok;
}

static void unpair(boundary_pairing &p, int count)
{
    for (; p.paired.count > count; p.paired.count--) {
        int &source = p.source_of[p.paired.back()];
        p.target_of[source - 1] = 0;
        source = 0;
    }
}

// Pairs the points of two edges; false, and nothing changes, when one of them has another partner already.
static bool pair_edges(boundary_pairing &p, int target, int source)
{
    const int count = p.target_chains.length(target), before = p.paired.count;
    if (p.source_chains.length(source) != count)
        return false;
    const bool same_way = p.target.edges[target].orientation == p.source.edges[source].orientation;
    for (int j = 0; j < count; j++) {
        const int a = p.target_chains.point(target, j);
        const int b = p.source_chains.point(source, same_way ? j : count - 1 - j);
        if (p.source_of[a] == b + 1)
            continue;
        if (p.source_of[a] || p.target_of[b]) {
            unpair(p, before);
            return false;
        }
        p.source_of[a] = b + 1;
        p.target_of[b] = a + 1;
        p.paired.data[p.paired.count++] = a; // there is room for all of them
    }
    return true;
}

static int pair_boundaries(boundary_pairing &p)
{
    buffer<pairing_step> steps;
    TRY(steps.resize(p.order.count));
    int candidate = 0;
    for (int k = 0; k < p.order.count;) {
        const int edge = p.order[k], count = p.candidate_count(edge), before = p.paired.count;
        const int *candidates = p.candidates.data + p.starts[edge];
        while (candidate < count && (p.taken[candidates[candidate]] || !pair_edges(p, edge, candidates[candidate])))
            candidate++;
        if (candidate < count) {
            p.taken[candidates[candidate]] = 1;
            steps[k++] = {candidate, before};
            candidate = 0;
            continue;
        }
        if (k == 0)
            return status_error;
        const pairing_step &last = steps[--k];
        unpair(p, last.paired);
        p.taken[p.candidates[p.starts[p.order[k]] + last.candidate]] = 0;
        candidate = last.candidate + 1;
    }
    return status_ok;
}

int periodic_mesh_link_boundary_points(dcm_face &target, dcm_face &source, int_map &point_link)
{
    constexpr char text[] = "Error : periodicity error...\n";
    const int count = target.mesh->boundary_point_count;
    if (source.mesh->boundary_point_count != count || source.edges.count != target.edges.count)
        return report(target, status_error, text);
    boundary_pairing p{target, source, {}, {}, {}, {}, {}, {}, {}, {}, {}};
    TRY(read_chains(target, p.target_chains));
    TRY(read_chains(source, p.source_chains));
    TRY(report(target, find_candidates(p), text));
    TRY(order_edges(p));
    TRY(p.taken.resize(source.edges.count));
    TRY(p.source_of.resize(count));
    TRY(p.target_of.resize(count));
    TRY(p.paired.reserve_exact(count));
    TRY(report(target, pair_boundaries(p), text));
    for (int k = 0; k < count; k++) {
        if (!p.target_of[k])
            return report(target, status_error, text);
        TRY(hash_stored(int_map_set(point_link, k, p.target_of[k] - 1)));
    }
    return status_ok;
}

// ---- Parameters ----

namespace
{

// An affine map between the parameter planes of two faces, fitted to their boundaries. Surfaces that correspond mostly
// have the same parameters up to such a map, and then it is exact.
struct parameter_map {
    vec2 source, target; // means
    vec2 u, v;           // images of the directions

    vec2 operator()(const vec2 &uv) const
    {
        const vec2 d = uv - source;
        return target + d.x * u + d.y * v;
    }
};

} // namespace

static parameter_map fit_parameters(const dcm_face_mesh &target, const dcm_face_mesh &source, const int_map &point_link)
{
    parameter_map map;
    for (int i = 1; i <= point_link.count(); i++) {
        map.source += source.uv[point_link.key(i)] / point_link.count();
        map.target += target.uv[point_link.value(i)] / point_link.count();
    }
    double uu = 0, uv = 0, vv = 0;
    vec2 u, v;
    for (int i = 1; i <= point_link.count(); i++) {
        const vec2 s = source.uv[point_link.key(i)] - map.source, t = target.uv[point_link.value(i)] - map.target;
        uu += s.x * s.x;
        uv += s.x * s.y;
        vv += s.y * s.y;
        u += s.x * t;
        v += s.y * t;
    }
    const double determinant = uu * vv - uv * uv;
    map.u = (vv * u - uv * v) / determinant;
    map.v = (uu * v - uv * u) / determinant;
    return map;
}

static int evaluate(orvel_cad_face *face, vec2 &uv, vec3 &xyz, double (*jacobian)[2] = nullptr)
{
    vec3 su, sv;
    if (!std::isfinite(uv.x) || !std::isfinite(uv.y))
        return status_error;
    (void)orvel_cad_face_check_point_parametric_range(face, uv.data(), 0);
    TRY(orvel_cad_face_surface(face, uv.data(), xyz.data(), jacobian ? su.data() : nullptr,
                               jacobian ? sv.data() : nullptr, nullptr, nullptr, nullptr));
    for (int i = 0; jacobian && i < 3; i++) {
        jacobian[i][0] = su[i];
        jacobian[i][1] = sv[i];
    }
    return status_ok;
}

// ---- Transformation ----

namespace
{

// Two points that correspond, seen from the first two that do.
struct point_pair {
    vec3 source, target;
};

} // namespace

static const vec3 &place_of(const dcm_face &face, int point)
{
    return face.model->xyz[face.points[point]];
}

static vec3 unit(const vec3 &v)
{
    return v / length(v);
}

// The pair with the largest measure of its source; the first of equal ones.
template <class function> static const point_pair &largest(const buffer<point_pair> &pairs, function measure)
{
    int best = 0;
    double most = -1;
    for (int i = 0; i < pairs.count; i++)
        if (const double m = measure(pairs[i].source); m > most) {
            most = m;
            best = i;
        }
    return pairs[best];
}

static vec3 image_of(const periodic_transform &transform, const vec3 &point)
{
    const vec3 d = point - transform.source;
    vec3 image = transform.target;
    for (int i = 0; i < 3; i++)
        image[i] += transform.matrix[i][0] * d.x + transform.matrix[i][1] * d.y + transform.matrix[i][2] * d.z;
    return image;
}

// Whether the map brings every point near its partner. Where it does not, the CAD gave an edge a wrong partner or
// direction, and the copied elements would fold there.
static bool fits(const dcm &model, const buffer<point_pair> &pairs, const periodic_transform &transform)
{
    double spacing = 0;
    for (int i = 1; i < pairs.count; i++)
        spacing += length(pairs[i].source - pairs[i - 1].source) / (pairs.count - 1);
    const double limit = std::max(model.run->params.periodic_tolerance, 0.5 * spacing);
    for (const point_pair &pair : pairs)
        if (!(length(image_of(transform, transform.source + pair.source) - transform.target - pair.target) <= limit))
            return false;
    return true;
}

// Whether the faces bulge to different sides of their boundaries, which lie in planes with these normals.
static bool bulge_apart(const dcm_face &target, const dcm_face &source, const int_map &point_link,
                        const vec3 &target_normal, const vec3 &source_normal)
{
    const dcm_face_mesh &mesh = *source.mesh;
    const vec3 &source_boundary = place_of(source, point_link.key(1));
    const vec3 &target_boundary = place_of(target, point_link.value(1));
    const auto height = [&](int v) { return dot(source_normal, place_of(source, v) - source_boundary); };
    int top = mesh.boundary_point_count;
    for (int v = top; v < mesh.vertex_count; v++)
        if (std::abs(height(v)) > std::abs(height(top)))
            top = v;
    if (top >= mesh.vertex_count || std::abs(height(top)) <= source.model->run->params.periodic_tolerance)
        return false;
    vec2 uv = fit_parameters(*target.mesh, mesh, point_link)(mesh.uv[top]);
    vec3 image;
    return evaluate(target.cad, uv, image) == status_ok &&
           height(top) * dot(target_normal, image - target_boundary) < 0;
}

// The directions are those to the points that lie farthest out: the farther, the less their errors turn the map.
int periodic_mesh_compute_transform(dcm_face &target, dcm_face &source, const int_map &point_link,
                                    periodic_transform &transform)
{
    constexpr double flat = 0.1; // a third direction nearer to the plane of the others is replaced by their normal
    const double tiny = 1e-8 * target.model->size;
    if (point_link.count() == 0)
        return status_error;
    buffer<point_pair> pairs;
    TRY(pairs.reserve_exact(point_link.count()));
    transform.source = place_of(source, point_link.key(1));
    transform.target = place_of(target, point_link.value(1));
    for (int i = 1; i <= point_link.count(); i++)
        TRY(pairs.append({place_of(source, point_link.key(i)) - transform.source,
                          place_of(target, point_link.value(i)) - transform.target}));

    const point_pair &first = largest(pairs, [](const vec3 &d) { return length2(d); });
    if (!(length(first.source) > tiny && length(first.target) > tiny))
        return report(target, status_error, "ERROR : two duplicate point - periodic meshing\n");
    const vec3 u = unit(first.source), v = unit(first.target);
    const point_pair &second = largest(pairs, [&](const vec3 &d) { return length2(cross(u, d)); });
    if (!(length(cross(u, second.source)) > tiny && length(cross(v, second.target)) > tiny))
        return report(target, status_error, "ERROR : internal periodic meshing error\n");
    const vec3 w = unit(second.source), z = unit(second.target);
    vec3 d = unit(cross(u, w)), e = unit(cross(v, z));
    const point_pair &third = largest(pairs, [&](const vec3 &p) { return std::abs(dot(d, p)); });
    const double height = dot(d, third.source), image_height = dot(e, third.target);
    if (std::abs(height) > flat * length(third.source)) {
        if (!(length(third.target) > tiny))
            return report(target, status_error, "ERROR : periodicity null vector...");
        d = unit(third.source);
        e = unit(third.target);
    } else if (std::abs(height) > target.model->run->params.periodic_tolerance
                   ? height * image_height < 0
                   : bulge_apart(target, source, point_link, e, d)) {
        e = -e; // a mirrored face
    }

    const double rows[9] = {u.x, w.x, d.x, u.y, w.y, d.y, u.z, w.z, d.z};
    for (int j = 0; j < 3; j++) {
        vec3 axis, parts;
        axis[j] = 1;
        if (solve3x3(rows, axis, parts) == 0)
            return report(target, status_error, "ERROR : periodic : non inversible matrix\n");
        const vec3 image = parts.x * v + parts.y * z + parts.z * e;
        for (int i = 0; i < 3; i++)
            transform.matrix[i][j] = image[i];
    }
    return fits(*target.model, pairs, transform) ? status_ok : status_error;
}

// ---- Embedded points ----

static double shortest_side_at(const dcm_face &face, int point)
{
    double shortest = INFINITY;
    for (int i = 0; i < face.mesh->face_element_count; i++) {
        const dcm_element &element = face.mesh->elements[i];
        for (int k = 0; k < element.kind; k++) {
            const int a = element.vertices[k] - 1, b = element.vertices[(k + 1) % element.kind] - 1;
            if (a == point || b == point)
                shortest = std::min(shortest, length(place_of(face, a) - place_of(face, b)));
        }
    }
    return shortest;
}

static void swap_embedded_points(dcm_face &face, int a, int b)
{
    const int first = face.mesh->boundary_point_count;
    std::swap(face.embedded_points[a], face.embedded_points[b]);
    std::swap(face.points[first + a], face.points[first + b]);
    std::swap(face.mesh->uv[first + a], face.mesh->uv[first + b]);
}

// The embedded points of the target take the order of those of the source, so that whoever compares the faces later
// finds corresponding points under one number.
int periodic_mesh_match_face_points(dcm_face &target, dcm_face &source, const periodic_transform &transform,
                                    int_map &point_link)
{
    const int count = source.mesh->embedded_point_count, first = source.mesh->boundary_point_count;
    if (target.mesh->embedded_point_count != count || target.mesh->boundary_point_count != first)
        return status_error;
    for (int k = 0; k < count; k++) {
        const vec3 image = image_of(transform, place_of(source, first + k));
        int nearest = k;
        double least = INFINITY;
        for (int i = k; i < count; i++)
            if (const double distance = length(place_of(target, first + i) - image); distance < least) {
                least = distance;
                nearest = i;
            }
        // A point that lies elsewhere would fold the elements around it.
        if (least > target.model->run->params.periodic_tolerance && least > 0.5 * shortest_side_at(source, first + k))
            return status_error;
        swap_embedded_points(target, k, nearest);
        TRY(hash_stored(int_map_set(point_link, first + k, first + k)));
    }
    return status_ok;
}

// ---- Points inside ----

constexpr int search_budget = 1000; // evaluations of the surface for one point
constexpr int search_patience = 50; // evaluations without coming nearer

// Broyden's method. A search that does not converge answers the nearest place that it met, and its whole budget.
int periodic_mesh_invert_point(vec2 &uv, orvel_cad_face *face, const vec3 &xyz, double jacobian[3][2], double tolerance,
                               int &evaluations)
{
    vec3 place;
    evaluations = 0;
    TRY(evaluate(face, uv, place));
    evaluations = 1;
    vec3 rest = place - xyz;
    vec2 nearest = uv;
    double least = length2(rest);
    for (int last_gain = 1; !(least <= tolerance * tolerance);) {
        if (evaluations - last_gain > search_patience || evaluations >= search_budget) {
            uv = nearest;
            evaluations = search_budget;
            return status_ok;
        }
        vec2 step;
        if (!smesh_solve_3x2_lsq(&jacobian[0][0], step, -rest))
            return status_error;
        if (std::abs(step.x) < 1e-15 && std::abs(step.y) < 1e-15)
            step += {0.01, 0.01};
        uv += step;
        TRY(evaluate(face, uv, place));
        evaluations++;
        const vec3 next = place - xyz;
        if (length2(next) < 0.99 * least)
            last_gain = evaluations;
        if (length2(next) < least) {
            least = length2(next);
            nearest = uv;
        }
        const double scale = length2(step) > 0 ? 1 / length2(step) : 1;
        for (int i = 0; i < 3; i++) {
            const double error = next[i] - rest[i] - (jacobian[i][0] * step.x + jacobian[i][1] * step.y);
            jacobian[i][0] += error * step.x * scale;
            jacobian[i][1] += error * step.y * scale;
        }
        rest = next;
    }
    return status_ok;
}

namespace
{

struct surface_place {
    vec2 uv;
    vec3 xyz;
};

// The elements around each vertex, both from 0.
struct vertex_elements {
    buffer<int> starts;
    buffer<int> elements;
};

} // namespace

static int read_vertex_elements(const buffer<dcm_element> &elements, int vertex_count, vertex_elements &around)
{
    TRY(around.starts.resize(vertex_count + 2));
    int *starts = around.starts.data;
    for (const dcm_element &element : elements)
        for (int k = 0; k < element.kind; k++)
            starts[element.vertices[k] + 1]++;
    for (int v = 1; v <= vertex_count + 1; v++)
        starts[v] += starts[v - 1];
    TRY(around.elements.resize(starts[vertex_count + 1]));
    for (int e = 0; e < elements.count; e++) // vertex v, from 1, moves its start on to that of the next one
        for (int k = 0; k < elements[e].kind; k++)
            around.elements[starts[elements[e].vertices[k]]++] = e;
    return status_ok;
}

// Moves a point onto the surface of the face: from its guessed parameters or from those of a neighbour, whichever lie
// nearer.
static int place_point(const dcm_face &face, const vec3 &image, const vec2 &guess, const vec2 &neighbour,
                       surface_place &place)
{
    const double tolerance = 1e-5 * face.model->size;
    double distance = INFINITY;
    place.uv = guess;
    if (evaluate(face.cad, place.uv, place.xyz) == status_ok)
        distance = length(place.xyz - image);
    if (distance <= tolerance)
        return status_ok;

    vec2 start = neighbour;
    TRY(evaluate(face.cad, start, place.xyz));
    if (!(distance < length(place.xyz - image)))
        place.uv = start;
    double jacobian[3][2];
    int evaluations = 0;
    TRY(evaluate(face.cad, place.uv, place.xyz, jacobian));
    TRY(periodic_mesh_invert_point(place.uv, face.cad, image, jacobian, tolerance, evaluations));
    TRY(evaluate(face.cad, place.uv, place.xyz));
    // Beyond the face lie further parameters of the same place, after a whole turn or behind a pole.
    const vec2 beyond = place.uv - face.uv_min, slack = 0.05 * face.uv_extent;
    const bool inside = beyond.x >= -slack.x && beyond.y >= -slack.y && beyond.x <= face.uv_extent.x + slack.x &&
                        beyond.y <= face.uv_extent.y + slack.y;
    const bool found =
        evaluations < search_budget || length(place.xyz - image) <= face.model->run->params.periodic_tolerance;
    return inside && found ? status_ok : status_error;
}

// The corners of the enclosing box follow the last vertex.
static int add_box_corners(dcm_face_mesh &mesh)
{
    vec2 low{INFINITY, INFINITY}, high = -low;
    for (int k = 0; k < mesh.boundary_point_count; k++) {
        low = {std::min(low.x, mesh.uv[k].x), std::min(low.y, mesh.uv[k].y)};
        high = {std::max(high.x, mesh.uv[k].x), std::max(high.y, mesh.uv[k].y)};
    }
    const vec2 centre = 0.5 * (low + high);
    const double half = box_margin * std::max(high.x - low.x, high.y - low.y);
    for (const vec2 corner : {vec2{-half, -half}, vec2{half, -half}, vec2{half, half}, vec2{-half, half}})
        TRY(mesh.uv.append(centre + corner));
    return status_ok;
}

int periodic_mesh_project_points(dcm_face &target, dcm_face &source, int_map &point_link,
                                 const periodic_transform &transform)
{
    dcm &model = *target.model;
    veldra_process &run = *model.run;
    dcm_face_mesh &mesh = *target.mesh;
    const int known = point_link.count(), count = source.mesh->vertex_count;
    vertex_elements around;
    buffer<surface_place> places;
    buffer<char> placed;
    buffer<int> front; // vertices in the order of their placing
    TRY(read_vertex_elements(mesh.elements, count, around));
    TRY(places.resize(count));
    TRY(placed.resize(count));
    TRY(front.reserve_exact(count));
    for (int v = 0; v < known; v++) {
        places[v].uv = mesh.uv[v];
        placed[v] = 1;
        TRY(front.append(v));
    }
    const parameter_map guess = fit_parameters(mesh, *source.mesh, point_link);
    int status = status_error; // of the last point that could not be placed
    int done = 0;
    for (int layer = 1; done < front.count && front.count < count; layer++) {
        if (run.verbose >= 100)
            veldra_message_format(run, "nb_couche : %ld\n", layer);
        for (const int end = front.count; done < end; done++) {
            const int v = front[done];
            for (int i = around.starts[v]; i < around.starts[v + 1]; i++) {
                const dcm_element &element = mesh.elements[around.elements[i]];
                for (int k = 0; k < element.kind; k++) {
                    const int corner = element.vertices[k] - 1;
                    if (placed[corner])
                        continue;
                    const vec3 image = image_of(transform, place_of(source, corner));
                    if (const int failure =
                            place_point(target, image, guess(source.mesh->uv[corner]), places[v].uv, places[corner])) {
                        status = failure; // another neighbour may do
                        continue;
                    }
                    placed[corner] = 1;
                    TRY(front.append(corner));
                }
            }
        }
    }
    if (front.count < count)
        return report(target, status, "ERROR : periodicity : broyden did not converged\n");

    const int first = model.point_count() - known; // model point of local point 0, if it were a new one
    TRY(target.points.reserve(count));
    TRY(mesh.uv.reserve(count + 4));
    TRY(dcm_points_resize(model, first + count));
    for (int v = known; v < count; v++) {
        model.xyz[first + v] = places[v].xyz;
        TRY(target.points.append(first + v));
        TRY(mesh.uv.append(places[v].uv));
    }
    mesh.vertex_count = count;
    return add_box_corners(mesh);
}

// ---- The copy ----

static void write_transform(veldra_process &run, const periodic_transform &transform)
{
    for (const double *row : transform.matrix)
        veldra_message_format(run, "%e   %e   %e\n", row[0], row[1], row[2]);
    for (const vec3 &origin : {transform.source, transform.target}) {
        veldra_message_emit(run, 0, "\n");
        veldra_message_format(run, "(%e,%e,%e)\n", origin.x, origin.y, origin.z);
    }
    veldra_message_emit(run, 0, "\n");
}

static int copy_elements(dcm_face_mesh &target, const dcm_face_mesh &source, const int_map &point_link)
{
    TRY(target.elements.reserve(source.face_element_count));
    for (int i = 0; i < source.face_element_count; i++) {
        dcm_element element = source.elements[i];
        for (int k = 0; k < element.kind; k++)
            if (const int *linked = hash_value(point_link, element.vertices[k] - 1))
                element.vertices[k] = *linked + 1;
        TRY(target.elements.append(element));
    }
    target.face_element_count = target.elements.count;
    return status_ok;
}

// Where the parameters of one face run the other way round, the elements would show their backs.
static void turn_elements(dcm_face_mesh &mesh)
{
    double area = 0;
    for (const dcm_element &e : mesh.elements)
        for (int k = 2; k < e.kind; k++)
            area += orient2d(mesh.uv[e.vertices[0] - 1], mesh.uv[e.vertices[k - 1] - 1], mesh.uv[e.vertices[k] - 1]);
    if (area < 0)
        for (dcm_element &e : mesh.elements)
            std::reverse(e.vertices + 1, e.vertices + e.kind);
}

int periodic_mesh_copy_face(dcm_face &target, dcm_face &source)
{
    constexpr char no_link[] = "ERROR : failure in computing link for periodic meshing\n";
    veldra_process &run = *target.model->run;
    if (!target.mesh || !source.mesh || source.mesh->face_element_count == 0)
        return status_error;
    int_map point_link;
    periodic_transform transform;
    const int known = target.mesh->boundary_point_count + target.mesh->embedded_point_count;
    TRY(int_map_resize(point_link, std::max(1, known), known));
    TRY(report(target, periodic_mesh_link_boundary_points(target, source, point_link), no_link));
    TRY(report(target, periodic_mesh_compute_transform(target, source, point_link, transform),
               "ERROR : failure in computing the matrix and vector for periodic meshing\n"));
    TRY(report(target, periodic_mesh_match_face_points(target, source, transform, point_link), no_link));
    if (run.debug)
        write_transform(run, transform);
    TRY(copy_elements(*target.mesh, *source.mesh, point_link));
    if (const int status = periodic_mesh_project_points(target, source, point_link, transform)) {
        target.mesh->elements.clear();
        target.mesh->face_element_count = 0;
        return status;
    }
    turn_elements(*target.mesh);
    return status_ok;
}
