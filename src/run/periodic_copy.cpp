// Copies the mesh of a face to one that corresponds to it. The points of their boundaries are paired first; three
// directions between such points give the affine map from one face to the other. The elements are copied as they are,
// and the points inside are mapped and moved onto the surface, from the boundary inwards, so that each has a neighbour
// whose parameters are known.

#include "run/periodic_mesh.h"

#include "foundation/geometry.h"
#include "sizing/process.h"

constexpr double box_margin = 1.11; // half side of the box around a face mesh over the larger extent of the boundary

// ---- Parameters ----

parameter_map periodic_mesh_fit_parameters(const dcm_face_mesh &target, const dcm_face_mesh &source,
                                           const int_map &point_link)
{
    parameter_map map;
    for (int i = 1; i <= point_link.count(); i++) {
        map.from += source.uv[point_link.key(i)] / point_link.count();
        map.to += target.uv[point_link.value(i)] / point_link.count();
    }
    double uu = 0, uv = 0, vv = 0;
    vec2 u, v;
    for (int i = 1; i <= point_link.count(); i++) {
        const vec2 s = source.uv[point_link.key(i)] - map.from, t = target.uv[point_link.value(i)] - map.to;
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

vec3 periodic_mesh_image_of(const periodic_transform &transform, const vec3 &point)
{
    const vec3 d = point - transform.source;
    vec3 image = transform.target;
    for (int i = 0; i < 3; i++)
        image[i] += transform.matrix[i][0] * d.x + transform.matrix[i][1] * d.y + transform.matrix[i][2] * d.z;
    return image;
}

// Whether the map brings every point near its partner. Where it does not, the CAD gave an edge a wrong partner or
// direction, and the copied elements would fold there.
static bool fits(const dcm &model, const buffer<point_pair> &pairs, periodic_transform &transform)
{
    double spacing = 0;
    for (int i = 1; i < pairs.count; i++)
        spacing += length(pairs[i].source - pairs[i - 1].source) / (pairs.count - 1);
    const double limit = std::max(model.run->params.periodic_tolerance, 0.5 * spacing);
    for (const point_pair &pair : pairs) {
        const vec3 image = periodic_mesh_image_of(transform, transform.source + pair.source);
        const double misfit = length(image - transform.target - pair.target);
        if (!(misfit <= limit))
            return false;
        transform.misfit = std::max(transform.misfit, misfit);
    }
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
    vec2 uv = periodic_mesh_fit_parameters(*target.mesh, mesh, point_link)(mesh.uv[top]);
    vec3 image;
    return evaluate(target.cad, uv, image) == status_ok &&
           height(top) * dot(target_normal, image - target_boundary) < 0;
}

// Three directions on the source and their images on the target. They lead to the points that lie farthest out: the
// farther, the less their errors turn the map.
static int find_directions(const dcm_face &target, const dcm_face &source, const int_map &point_link,
                           const buffer<point_pair> &pairs, vec3 (&from)[3], vec3 (&to)[3])
{
    constexpr double flat = 0.1; // a third direction nearer to the plane of the others is replaced by their normal
    veldra_process &run = *target.model->run;
    const double tiny = 1e-8 * target.model->size, tolerance = run.params.periodic_tolerance;

    const point_pair &first = largest(pairs, [](const vec3 &p) { return length2(p); });
    if (!(length(first.source) > tiny && length(first.target) > tiny))
        return veldra_checked(run, status_error, "ERROR : two duplicate point - periodic meshing\n");
    from[0] = unit(first.source);
    to[0] = unit(first.target);

    const point_pair &second = largest(pairs, [&](const vec3 &p) { return length2(cross(from[0], p)); });
    if (!(length(cross(from[0], second.source)) > tiny && length(cross(to[0], second.target)) > tiny))
        return veldra_checked(run, status_error, "ERROR : internal periodic meshing error\n");
    from[1] = unit(second.source);
    to[1] = unit(second.target);

    const vec3 normal = unit(cross(from[0], from[1])), image_normal = unit(cross(to[0], to[1]));
    const point_pair &third = largest(pairs, [&](const vec3 &p) { return std::abs(dot(normal, p)); });
    const double height = dot(normal, third.source), image_height = dot(image_normal, third.target);
    if (std::abs(height) > flat * length(third.source)) {
        if (!(length(third.target) > tiny))
            return veldra_checked(run, status_error, "ERROR : periodicity null vector...");
        from[2] = unit(third.source);
        to[2] = unit(third.target);
        return status_ok;
    }
    const bool mirrored = std::abs(height) > tolerance ? height * image_height < 0
                                                       : bulge_apart(target, source, point_link, image_normal, normal);
    from[2] = normal;
    to[2] = mirrored ? -image_normal : image_normal;
    return status_ok;
}

int periodic_mesh_compute_transform(const dcm_face &target, const dcm_face &source, const int_map &point_link,
                                    periodic_transform &transform)
{
    if (point_link.count() == 0)
        return status_error;
    buffer<point_pair> pairs;
    TRY(pairs.reserve_exact(point_link.count()));
    transform.source = place_of(source, point_link.key(1));
    transform.target = place_of(target, point_link.value(1));
    for (int i = 1; i <= point_link.count(); i++)
        TRY(pairs.append({place_of(source, point_link.key(i)) - transform.source,
                          place_of(target, point_link.value(i)) - transform.target}));
    vec3 from[3], to[3];
    TRY(find_directions(target, source, point_link, pairs, from, to));

    const double rows[9] = {from[0].x, from[1].x, from[2].x, from[0].y, from[1].y,
                            from[2].y, from[0].z, from[1].z, from[2].z};
    for (int j = 0; j < 3; j++) {
        vec3 axis, parts; // the axis is the sum of these parts of the directions
        axis[j] = 1;
        if (solve3x3(rows, axis, parts) == 0)
            return veldra_checked(*target.model->run, status_error, "ERROR : periodic : non inversible matrix\n");
        const vec3 image = parts.x * to[0] + parts.y * to[1] + parts.z * to[2];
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
static int periodic_mesh_match_face_points(dcm_face &target, dcm_face &source, const periodic_transform &transform,
                                           int_map &point_link)
{
    const int count = source.mesh->embedded_point_count, first = source.mesh->boundary_point_count;
    if (target.mesh->embedded_point_count != count || target.mesh->boundary_point_count != first)
        return status_error;
    for (int k = 0; k < count; k++) {
        const vec3 image = periodic_mesh_image_of(transform, place_of(source, first + k));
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
        TRY(hash_stored(hash_set(point_link, first + k, first + k)));
    }
    return status_ok;
}

// ---- Points inside ----

constexpr int search_budget = 1000; // evaluations of the surface for one point
constexpr int search_patience = 50; // evaluations without coming nearer

// Broyden's method. A search that does not converge answers the nearest place that it met, and `search_budget`
// evaluations.
static int periodic_mesh_invert_point(vec2 &uv, orvel_cad_face *face, const vec3 &xyz, double jacobian[3][2],
                                      double tolerance, int &evaluations)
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
// nearer. It may end as far from its image as `reach`.
static int place_point(const dcm_face &face, const vec3 &image, double reach, const vec2 &guess, const vec2 &neighbour,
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
    const bool found = evaluations < search_budget || length(place.xyz - image) <= reach;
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

namespace
{

// The vertices of the copy on their way onto the target, from the boundary inwards.
struct point_placement {
    const dcm_face &target, &source;
    const periodic_transform &transform;
    double reach; // the map is no better inside than on the boundary
    parameter_map guess;
    vertex_elements around;
    buffer<surface_place> places;
    buffer<char> placed;
    buffer<int> front;          // those placed, in their order
    int failure = status_error; // of the last one that could not be placed
};

} // namespace

static int start_placement(point_placement &p, int known)
{
    const dcm_face_mesh &mesh = *p.target.mesh;
    const int count = p.source.mesh->vertex_count;
    TRY(read_vertex_elements(mesh.elements, count, p.around));
    TRY(p.places.resize(count));
    TRY(p.placed.resize(count));
    TRY(p.front.reserve_exact(count));
    for (int v = 0; v < known; v++) {
        p.places[v].uv = mesh.uv[v];
        p.placed[v] = 1;
        TRY(p.front.append(v));
    }
    return status_ok;
}

// Places the vertices around one that has its place. Where that fails, another neighbour may do.
static int place_neighbours(point_placement &p, int v)
{
    for (int i = p.around.starts[v]; i < p.around.starts[v + 1]; i++) {
        const dcm_element &element = p.target.mesh->elements[p.around.elements[i]];
        for (int k = 0; k < element.kind; k++) {
            const int corner = element.vertices[k] - 1;
            if (p.placed[corner])
                continue;
            const vec3 image = periodic_mesh_image_of(p.transform, place_of(p.source, corner));
            const vec2 guess = p.guess(p.source.mesh->uv[corner]);
            const int status = place_point(p.target, image, p.reach, guess, p.places[v].uv, p.places[corner]);
            if (status != status_ok) {
                p.failure = status;
                continue;
            }
            p.placed[corner] = 1;
            TRY(p.front.append(corner));
        }
    }
    return status_ok;
}

static int periodic_mesh_project_points(dcm_face &target, const dcm_face &source, const int_map &point_link,
                                        const periodic_transform &transform)
{
    dcm &model = *target.model;
    veldra_process &run = *model.run;
    dcm_face_mesh &mesh = *target.mesh;
    const int known = point_link.count(), count = source.mesh->vertex_count;
    point_placement p{target,
                      source,
                      transform,
                      std::max(run.params.periodic_tolerance, 2 * transform.misfit),
                      periodic_mesh_fit_parameters(mesh, *source.mesh, point_link),
                      {},
                      {},
                      {},
                      {}};
    TRY(start_placement(p, known));
    for (int layer = 1, done = 0; done < p.front.count && p.front.count < count; layer++) {
        if (run.verbose >= 100)
            veldra_message_format(run, "nb_couche : %ld\n", layer);
        for (const int end = p.front.count; done < end; done++)
            TRY(place_neighbours(p, p.front[done]));
    }
    if (p.front.count < count)
        return veldra_checked(run, p.failure, "ERROR : periodicity : broyden did not converged\n");

    const int first = model.point_count() - known; // model point of local point 0, if it were a new one
    TRY(target.points.reserve(count));
    TRY(mesh.uv.reserve(count + 4));
    TRY(dcm_points_resize(model, first + count));
    for (int v = known; v < count; v++) {
        model.xyz[first + v] = p.places[v].xyz;
        TRY(target.points.append(first + v));
        TRY(mesh.uv.append(p.places[v].uv));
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

// Turns the elements over where the parameters of one face run the other way round.
static void turn_elements(dcm_face_mesh &mesh)
{
    double area = 0;
    for (const dcm_element &e : mesh.elements)
        for (int k = 2; k < e.kind; k++)
            area += orient2d(mesh.uv_of(e.vertices[0]), mesh.uv_of(e.vertices[k - 1]), mesh.uv_of(e.vertices[k]));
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
    TRY(hash_resize(point_link, std::max(1, known), known));
    const int linked = periodic_mesh_link_boundary_points(target, source, point_link);
    TRY(veldra_checked(run, veldra_checked(run, linked, "Error : periodicity error...\n"), no_link));
    TRY(veldra_checked(run, periodic_mesh_compute_transform(target, source, point_link, transform),
                       "ERROR : failure in computing the matrix and vector for periodic meshing\n"));
    TRY(veldra_checked(run, periodic_mesh_match_face_points(target, source, transform, point_link), no_link));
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
