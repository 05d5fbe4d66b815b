/*
 * Builds a discrete model straight from a CAD, without a mesher, and turns it into a result mesh.
 * fill_dcm runs through the faces and then the wires; a callback meshes each face, either as a
 * regular grid or from given elements. One point table serves the whole model, which is how faces
 * and wires that meet come to share model points. Edges come before the inside of a face, because
 * the local numbers have to start with the boundary. make_smesh then assembles, sets up and
 * prepares the result.
 */
#include "support/smesh_model.h"

#include "run/smesh_build.h"
#include "run/smesh_setup.h"

#include <array>
#include <map>

namespace
{

[[noreturn]] void give_up()
{
    std::abort(); // a fixture out of memory, or a model that is no grid
}

// The helpers below return no status, so a failed call ends the program here.
void must(int status)
{
    if (status != 0)
        give_up();
}

// Model points by position: points closer than 1e-9 are one.
struct point_table {
    dcm &model;
    std::map<std::array<long long, 3>, int> places;

    int at(const vec3 &xyz)
    {
        // Rounding to whole steps of 1e-7 absorbs the noise between evaluations on different
        // faces: 0.4999999999 and 0.5 both give 5000000.
        const auto cell = [](double x) { return std::llround(x * 1e7); };
        // The count before the append is the index that a new point will have. The arrays resized
        // below run parallel to xyz and have to grow with it.
        const auto [place, is_new] = places.try_emplace({cell(xyz.x), cell(xyz.y), cell(xyz.z)}, model.xyz.count);
        if (is_new) {
            must(model.xyz.append(xyz));
            must(model.boundary_sizes.resize(model.xyz.count));
            must(model.sizes.resize(model.xyz.count));
            must(model.point_flags.resize(model.xyz.count));
            model.boundary_sizes.back().size() = 0.5f;
        }
        return place->second;
    }
};

vec3 surface(orvel_cad_face *face, const vec2 &uv)
{
    vec3 xyz;
    must(orvel_cad_face_surface(face, uv.data(), xyz.data(), nullptr, nullptr, nullptr, nullptr, nullptr));
    return xyz;
}

// Makes an edge of a face; add_points fills its polyline.
template <class function> void fill_edge(dcm_edge &edge, dcm_face &face, int number, function add_points)
{
    edge.face = &face;
    must(orvel_cad_face_get_edge(face.cad, number, &edge.cad));
    must(orvel_cad_edge_get_id(edge.cad, &edge.id));
    must(orvel_cad_edge_get_extremities(edge.cad, &edge.vertex_ids[0], &edge.vertex_ids[1]));
    must(orvel_cad_edge_get_uv_extremities(edge.cad, &edge.uv_extremities[0], &edge.uv_extremities[1]));
    int32_t degenerated = 0;
    must(orvel_cad_edge_get_degenerated(edge.cad, &degenerated));
    edge.flags = degenerated ? dcm_edge_degenerated : 0;
    // Comes last, since add_edge_point evaluates through edge.face and edge.cad.
    add_points();
}

vec2 curve_point(const dcm_edge &edge, double t)
{
    vec2 uv;
    must(orvel_cad_edge_curve(edge.cad, t, uv.data(), nullptr, nullptr));
    return uv;
}

void add_edge_point(dcm_edge &edge, double t, point_table &points)
{
    dcm_edge_point point;
    point.t = t;
    point.uv = curve_point(edge, t);
    // Both arrays grow together, so one index means the same point in each.
    must(edge.discretization.points.append(point));
    must(edge.points.append(points.at(surface(edge.face->cad, point.uv))));
}

void start_face(dcm &model, int index)
{
    dcm_face &face = model.faces[index];
    face.model = &model;
    face.index = index;
    // The CAD counts its faces from 1, the model from 0.
    must(orvel_cad_get_face(model.cad, index + 1, &face.cad));
    must(orvel_cad_face_get_id(face.cad, &face.id));
    must(orvel_cad_face_get_orientation(face.cad, &face.orientation));
    int32_t edge_count = 0;
    must(orvel_cad_face_get_edge_count(face.cad, &edge_count));
    must(face.edges.make(edge_count));
    face.mesh = owned<dcm_face_mesh>::make();
}

void fill_face(dcm &model, int index, int n, bool quadrangles, point_table &points)
{
    start_face(model, index);
    dcm_face &face = model.faces[index];
    // The box of the domain is not asked from the CAD but gathered from the edge points, so it is
    // known only after this loop.
    vec2 min{INFINITY, INFINITY}, max{-INFINITY, -INFINITY};
    for (int k = 0; k < face.edges.count; k++) {
        fill_edge(face.edges[k], face, k + 1, [&] {
            double from = 0, to = 0;
            must(orvel_cad_edge_get_range(face.edges[k].cad, &from, &to));
            for (int i = 0; i <= n; i++)
                add_edge_point(face.edges[k], from + (to - from) * i / n, points);
        });
        for (const dcm_edge_point &point : face.edges[k].discretization.points) {
            min = {std::min(min.x, point.uv.x), std::min(min.y, point.uv.y)};
            max = {std::max(max.x, point.uv.x), std::max(max.y, point.uv.y)};
        }
    }

    // Local numbers: the boundary edge by edge, then the inside.
    std::map<std::array<int, 2>, int> local_of; // grid point -> local number
    const auto add_local = [&](const vec2 &uv) {
        // Nearest grid line in each direction: with n = 4 and a box from 0 to 2, u = 0.5 falls in
        // column 1.
        const std::array<int, 2> cell = {static_cast<int>(std::lround((uv.x - min.x) / (max.x - min.x) * n)),
                                         static_cast<int>(std::lround((uv.y - min.y) / (max.y - min.y) * n))};
        // Corners arrive from two edges and are kept once. The two sides of a seam are different
        // cells and get two local numbers, though points.at gives both the same model point; so do
        // the points along a pole.
        if (!local_of.try_emplace(cell, face.mesh->vertex_count + 1).second)
            return;
        // Local numbers start at 1, so number m stands at index m - 1 of uv and of face.points.
        face.mesh->vertex_count++;
        must(face.mesh->uv.append(uv));
        must(face.points.append(points.at(surface(face.cad, uv))));
    };
    for (const dcm_edge &edge : face.edges)
        for (const dcm_edge_point &point : edge.discretization.points)
            add_local(point.uv);
    face.mesh->boundary_point_count = face.mesh->vertex_count;
    // The border of a grid of n x n cells has 4n points, 12 for n = 3. Another count means that
    // the domain is not a whole box.
    if (face.mesh->vertex_count != 4 * n)
        give_up();
    for (int i = 1; i < n; i++)
        for (int j = 1; j < n; j++)
            add_local({min.x + (max.x - min.x) * i / n, min.y + (max.y - min.y) * j / n});

    for (int i = 0; i < n; i++)
        for (int j = 0; j < n; j++) {
            // The corners go around the cell counterclockwise in the parameter plane. The border
            // and the inside make 4n + (n - 1)(n - 1) = (n + 1)(n + 1) points, one for each grid
            // place looked up here.
            const int a = local_of[{i, j}], b = local_of[{i + 1, j}], c = local_of[{i + 1, j + 1}],
                      d = local_of[{i, j + 1}];
            if (quadrangles)
                must(face.mesh->elements.append({4, {a, b, c, d}, dcm_region_inside}));
            else {
                // Both triangles keep the turn of the cell and share the diagonal from a to c.
                must(face.mesh->elements.append({3, {a, b, c}, dcm_region_inside}));
                must(face.mesh->elements.append({3, {a, c, d}, dcm_region_inside}));
            }
        }
    face.mesh->face_element_count = face.mesh->elements.count;
}

static void fill_wire(dcm_wire &wire, orvel_cad *cad, int number, int n, point_table &points)
{
    must(orvel_cad_get_wire(cad, number, &wire.cad));
    must(orvel_cad_wire_get_id(wire.cad, &wire.id));
    must(orvel_cad_wire_get_extremities(wire.cad, &wire.vertex_ids[0], &wire.vertex_ids[1]));
    int32_t count = 0;
    const double *support_t = nullptr;
    must(orvel_cad_wire_get_support_vertices(wire.cad, &count, &support_t, nullptr));
    for (int k = 0; k <= n; k++) {
        // Even steps in t from the first support vertex to the last; those in between get no point
        // of their own.
        const double t = support_t[0] + (support_t[count - 1] - support_t[0]) * k / n;
        vec3 xyz;
        must(orvel_cad_wire_curve(wire.cad, t, xyz.data(), nullptr, nullptr));
        must(wire.t.append(t));
        must(wire.points.append(points.at(xyz)));
    }
}

} // namespace

// Fills a discrete model whose faces fill_one(index, points) meshes, with n segments a wire.
template <class function> static void fill_dcm(dcm &model, orvel_cad *cad, int n, function fill_one)
{
    int32_t face_count = 0, wire_count = 0;
    model.cad = cad;
    must(orvel_cad_get_face_count(cad, &face_count));
    must(orvel_cad_get_wire_count(cad, &wire_count));
    must(model.faces.make(face_count));
    must(model.wires.make(wire_count));
    must(multimap_init(model.curves, 61, 61, 2, 2));
    point_table points{model, {}};
    std::map<int, dcm_edge *> references;
    std::map<int, int> sides;
    for (int i = 0; i < face_count; i++) {
        fill_one(i, points);
        for (int k = 0; k < model.faces[i].edges.count; k++) {
            dcm_edge &edge = model.faces[i].edges[k];
            must(hash_stored(multimap_insert(model.curves, edge.id, {i, k})));
            // The first edge met with an id becomes the reference of its curve. The stored pointer
            // stays good because the faces and their edges were allocated at full size before.
            dcm_edge &reference = *references.try_emplace(edge.id, &edge).first->second;
            sides[edge.id]++;
            // Compares second points, since on a closed curve the first ones agree in both
            // directions. For a reference 4, 7, 8, 9 and an edge 9, 8, 7, 4 this is 8 against 7,
            // so -1. Each edge needs at least two points.
            edge.direction = edge.points[1] == reference.points[1] ? 1 : -1;
        }
    }
    // A pass of its own, as the counts are complete only after the last face.
    for (dcm_face &face : model.faces)
        for (dcm_edge &edge : face.edges)
            edge.curve_sides = sides[edge.id];
    for (int i = 0; i < wire_count; i++)
        fill_wire(model.wires[i], cad, i + 1, n, points);
}

void fill_grid_dcm(dcm &model, orvel_cad *cad, int n, bool quadrangles)
{
    fill_dcm(model, cad, n, [&](int face, point_table &points) { fill_face(model, face, n, quadrangles, points); });
}

// ---- Given elements ----

// The parameter at which a curve passes through uv; false when it passes elsewhere.
static bool find_on_curve(const dcm_edge &edge, const vec2 &uv, double &t)
{
    constexpr int samples = 64;
    double from = 0, to = 0;
    must(orvel_cad_edge_get_range(edge.cad, &from, &to));
    const double step = (to - from) / samples;
    const auto distance = [&](double at) { return length(curve_point(edge, std::clamp(at, from, to)) - uv); };
    int nearest = 0;
    for (int i = 1; i <= samples; i++)
        if (distance(from + i * step) < distance(from + nearest * step))
            nearest = i;
    // One step to either side of the nearest sample. At the ends this reaches out of the range,
    // which distance clamps.
    double low = from + (nearest - 1) * step, high = from + (nearest + 1) * step;
    while (high - low > 1e-12 * (to - from)) {
        // Cuts off the third beyond the farther inner point: with low 0 and high 3, a = 1 nearer
        // than b = 2 moves high to 2. This relies on a single minimum between the two; some 60
        // rounds reach the limit.
        const double a = low + (high - low) / 3, b = high - (high - low) / 3;
        (distance(a) < distance(b) ? high : low) = distance(a) < distance(b) ? b : a;
    }
    // t is written even when the answer is false.
    t = std::clamp(0.5 * (low + high), from, to);
    return distance(t) < 1e-6;
}

static void fill_given_face(dcm &model, int index, const face_elements &given, point_table &points)
{
    start_face(model, index);
    dcm_face &face = model.faces[index];
    // Local number of each given point, 0 while it has none. A corner lies on several curves and
    // joins each of those edges, but is numbered once.
    std::vector<int> local(given.uv.size(), 0);
    const auto add_local = [&](size_t i) {
        if (local[i] > 0)
            return;
        local[i] = ++face.mesh->vertex_count;
        must(face.mesh->uv.append(given.uv[i]));
        must(face.points.append(points.at(surface(face.cad, given.uv[i]))));
    };
    for (int k = 0; k < face.edges.count; k++)
        fill_edge(face.edges[k], face, k + 1, [&] {
            std::vector<std::pair<double, size_t>> on_edge;
            double t = 0;
            for (size_t i = 0; i < given.uv.size(); i++)
                if (find_on_curve(face.edges[k], given.uv[i], t))
                    on_edge.push_back({t, i});
            // The given points come in no special order; sorting by t makes the polyline follow
            // the curve.
            std::sort(on_edge.begin(), on_edge.end());
            for (const auto &[at, i] : on_edge) {
                add_edge_point(face.edges[k], at, points);
                add_local(i);
            }
        });
    // To be read before the loop below numbers the points that lie on no edge.
    face.mesh->boundary_point_count = face.mesh->vertex_count;
    for (size_t i = 0; i < given.uv.size(); i++)
        add_local(i);
    for (const std::vector<int> &corners : given.elements) {
        dcm_element element{static_cast<int>(corners.size()), {}, dcm_region_inside};
        // Given corners count from 0 and local numbers from 1, so the table translates them.
        for (size_t k = 0; k < corners.size(); k++)
            element.vertices[k] = local[static_cast<size_t>(corners[k])];
        must(face.mesh->elements.append(element));
    }
    face.mesh->face_element_count = face.mesh->elements.count;
}

static int make_smesh(smesh &mesh, orvel_context *context, dcm &model)
{
    mesh.context = context;
    // An order that the caller has set is kept; one below 1 becomes 1.
    mesh.element_order = std::max(mesh.element_order, 1);
    TRY(smesh_build(model, mesh));
    TRY(smesh_setup(mesh, true));
    return smesh_prepare(mesh);
}

int make_given_smesh(smesh &mesh, orvel_context *context, orvel_cad *cad, const std::vector<face_elements> &faces)
{
    dcm model;
    // faces is indexed without a check, so it needs an entry for each face of the CAD, in the
    // order of the CAD. The 1 gives each wire a single segment.
    fill_dcm(model, cad, 1, [&](int face, point_table &points) {
        fill_given_face(model, face, faces[static_cast<size_t>(face)], points);
    });
    return make_smesh(mesh, context, model);
}

int make_grid_smesh(smesh &mesh, orvel_context *context, orvel_cad *cad, int n, bool quadrangles)
{
    dcm model;
    fill_grid_dcm(model, cad, n, quadrangles);
    return make_smesh(mesh, context, model);
}
