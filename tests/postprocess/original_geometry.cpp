// A CAD made of facets, with the exact one behind it: its mesh goes onto the exact one.
#include "postprocess/surface/original_geometry.h"

#include "postprocess/passes.h"
#include "run/smesh_setup.h"
#include "support/context_owner.h"
#include "support/messages.h"
#include "support/smesh_check.h"
#include "support/smesh_model.h"

#include <gtest/gtest.h>

#include <cmath>

namespace
{

constexpr double step = 3.14159265358979323846 / 60;

// The unit sphere as flat facets between points at every step of longitude and latitude. Knows its exact twin.
struct faceted_sphere : context_owner {
    cad_model_ptr exact = model_sphere(context, {.callbacks = true});
    orvel_cad *cad = orvel_cad_new(context);
    orvel_cad_face *exact_face = nullptr;

    static vec3 on_sphere(const vec2 &uv)
    {
        return {std::cos(uv.x) * std::cos(uv.y), std::sin(uv.x) * std::cos(uv.y), std::sin(uv.y)};
    }
    static int facets(const double uv[2], double xyz[3], double du[3], double dv[3], double[3], double[3], double[3],
                      void *)
    {
        const vec2 cell{std::floor(uv[0] / step), std::floor(uv[1] / step)};
        const double a = uv[0] / step - cell.x, b = uv[1] / step - cell.y;
        const auto corner = [&](int i, int j) { return on_sphere({(cell.x + i) * step, (cell.y + j) * step}); };
        const bool lower = a + b <= 1;
        const vec3 origin = lower ? corner(0, 0) : corner(1, 1);
        const vec3 along_u = lower ? corner(1, 0) - origin : origin - corner(0, 1);
        const vec3 along_v = lower ? corner(0, 1) - origin : origin - corner(1, 0);
        const vec3 p = origin + (lower ? a : a - 1) * along_u + (lower ? b : b - 1) * along_v;
        const vec3 values[3] = {p, along_u / step, along_v / step};
        double *const out[3] = {xyz, du, dv};
        for (int k = 0; k < 3; k++)
            if (out[k])
                std::copy_n(values[k].data(), 3, out[k]);
        return 0;
    }
    static int translate(const double uv[2], orvel_cad_face **face, double exact_uv[2], void *data)
    {
        *face = static_cast<faceted_sphere *>(data)->exact_face;
        std::copy_n(uv, 2, exact_uv);
        return 0;
    }

    faceted_sphere()
    {
        orvel_cad_get_face(exact->cad, 1, &exact_face);
        orvel_cad_face *face = orvel_cad_face_new(cad, 1, facets, this);
        orvel_cad_face_set_original_geometry_translator(face, translate);
        for (int i = 1; i <= 4; i++)
            add_edge(face, i);
    }
    ~faceted_sphere() { orvel_cad_delete(cad); }

    // An edge through some points of the exact one.
    void add_edge(orvel_cad_face *face, int number)
    {
        constexpr int segments = 40;
        orvel_cad_edge *from = nullptr;
        int32_t id = 0, degenerated = 0, direction = 0, ends[2], corners[2];
        double range[2];
        orvel_cad_face_get_edge(exact_face, number, &from);
        orvel_cad_edge_get_id(from, &id);
        orvel_cad_edge_get_degenerated(from, &degenerated);
        orvel_cad_edge_get_coorientation(from, &direction);
        orvel_cad_edge_get_extremities(from, &ends[0], &ends[1]);
        orvel_cad_edge_get_uv_extremities(from, &corners[0], &corners[1]);
        orvel_cad_edge_get_range(from, &range[0], &range[1]);
        vec2 uv[segments + 1];
        vec3 xyz[segments + 1];
        double t[segments + 1];
        orvel_cad_edge *edges[segments + 1];
        for (int k = 0; k <= segments; k++) {
            t[k] = range[0] + (range[1] - range[0]) * k / segments;
            orvel_cad_edge_curve(from, t[k], uv[k].data(), nullptr, nullptr);
            xyz[k] = on_sphere(uv[k]);
            edges[k] = from;
        }
        orvel_cad_edge *edge =
            orvel_cad_edge_new_newton1_with_ea(face, id, segments + 1, uv[0].data(), xyz[0].data(), edges, t);
        orvel_cad_edge_set_extremities(edge, ends[0], ends[1]);
        orvel_cad_edge_set_uv_extremities(edge, corners[0], corners[1]);
        orvel_cad_edge_set_degenerated(edge, degenerated);
        orvel_cad_edge_set_coorientation(edge, direction);
    }
};

double farthest_from_sphere(const smesh &mesh)
{
    double farthest = 0;
    for (const smesh_vertex &vertex : mesh.vertices)
        if (is_live(vertex))
            farthest = std::max(farthest, std::abs(length(vertex.xyz) - 1));
    return farthest;
}

} // namespace

TEST(original_geometry, takes_every_vertex_and_takes_it_back)
{
    for (const int order : {1, 2}) {
        const faceted_sphere sphere;
        message_texts texts;
        smesh mesh;
        mesh.message = keep_text;
        mesh.message_data = &texts;
        mesh.element_order = order;
        mesh.state_flags = smesh_state_counters | smesh_state_intersections_done;
        mesh.option_flags = smesh_option_correct_intersections;
        ASSERT_EQ(make_grid_smesh(mesh, sphere.context, sphere.cad, 24), 0);
        ASSERT_EQ(order == 2 ? mpp_quadratic_create_nodes(mesh) : 0, 0);
        EXPECT_GT(farthest_from_sphere(mesh), 1e-4);
        smesh_watch watch(mesh);
        const auto expect_exact = [&] {
            texts.clear();
            ASSERT_EQ(mpp_project_on_original_geometry(mesh), 0);
            EXPECT_LT(farthest_from_sphere(mesh), 1e-10);
            EXPECT_EQ(watch.check(1e-2), "");
            ASSERT_EQ(texts.size(), 9u);
            EXPECT_EQ(texts[7], "VALID.Veldra.mpp.original_geometry.missing_exact.count = 0\n");
            EXPECT_FALSE(mesh.element_grid);
        };
        expect_exact();
        smesh_vertex &moved = mesh.vertices[mesh.vertices.count / 2];
        moved.xyz = 0.99 * moved.xyz;
        moved.flags &= ~smesh_vertex_on_original; // as smesh_move_vertex leaves it
        ASSERT_EQ(smesh_prepare(mesh), 0);
        expect_exact();
    }
}

// A CAD kernel may take long to tell where vertices are, also when none has to move.
TEST(original_geometry, can_be_stopped_where_nothing_moves)
{
    const faceted_sphere sphere;
    smesh mesh;
    ASSERT_EQ(make_grid_smesh(mesh, sphere.context, sphere.cad, 24), 0);
    ASSERT_EQ(mpp_project_on_original_geometry(mesh), 0);
    for (smesh_vertex &vertex : mesh.vertices)
        vertex.flags &= ~smesh_vertex_on_original;
    mesh.interrupt = [](int32_t *stop, void *) { return *stop = 1, 0; };
    EXPECT_EQ(mpp_project_on_original_geometry(mesh), status_error);
}

TEST(original_geometry, a_vertex_beside_a_pole_lies_where_its_curve_passes)
{
    const context_owner owner;
    orvel_cad *cad = orvel_cad_new(owner.context);
    model_surface sphere{.kind = model_surface::sphere};
    orvel_cad_face *face = orvel_cad_face_new(cad, 1, evaluate_model_surface, &sphere);
    const auto past_the_pole = [](double t, double uv[2], double *, double *, void *) {
        constexpr double distance = 0.0007;
        uv[0] = std::atan2(distance, t);
        uv[1] = std::atan(1 / std::hypot(distance, t));
        return 0;
    };
    orvel_cad_edge *edge = orvel_cad_edge_new(face, 1, -0.5, 0.5, past_the_pole, nullptr);
    orvel_cad_face_set_surface_periodicity(face, 1, 0, 2 * M_PI, 0);

    constexpr double t = 0.001;
    vec2 uv;
    vec3 place;
    ASSERT_EQ(orvel_cad_edge_curve(edge, t, uv.data(), nullptr, nullptr), 0);
    // One that leads away from the pole, which a projection finds first.
    const auto from_the_pole = [](double way, double at[2], double *, double *, void *) {
        at[0] = 0.13, at[1] = std::atan(1 / way);
        return 0;
    };
    orvel_cad_edge *ray = orvel_cad_edge_new(face, 2, 0.0001, 0.5, from_the_pole, nullptr);
    smesh mesh;
    mesh.diagonal = 2;
    ASSERT_EQ(smesh_reserve(mesh, 1, 0, 0), 0);
    ASSERT_EQ(smesh_reserve_supports(mesh, 3, 0, 0), 0);
    const int vertex = smesh_new_vertex(mesh);
    evaluate_model_surface(uv.data(), mesh.vertex(vertex).xyz.data(), nullptr, nullptr, nullptr, nullptr, nullptr,
                           &sphere);
    ASSERT_EQ(smesh_vertex_add_edge_support(mesh, vertex, edge, t), 0);
    ASSERT_EQ(smesh_vertex_add_face_support(mesh, vertex, face, {2.55, uv.y}), 0); // from a chord past the pole
    ASSERT_EQ(smesh_vertex_add_edge_support(mesh, vertex, ray, 0.0012), 0);
    ASSERT_EQ(mpp_project_on_original_geometry(mesh), 0);
    const smesh_vertex_support &on_face = mesh.support(mesh.vertex(vertex), 1);
    ASSERT_EQ(on_face.original, face);
    evaluate_model_surface(on_face.original_uv.data(), place.data(), nullptr, nullptr, nullptr, nullptr, nullptr,
                           &sphere);
    EXPECT_LT(length(place - mesh.vertex(vertex).xyz), 1e-9);
    orvel_cad_delete(cad);
}

// A first pass that moves vertices but little leaves it on the chord, where it lies on the plane of the face as well.
TEST(original_geometry, a_vertex_that_comes_late_to_its_curve_lies_there_on_the_face_too)
{
    const context_owner owner;
    orvel_cad *exact = orvel_cad_new(owner.context), *cad = orvel_cad_new(owner.context);
    static orvel_cad_face *exact_face;
    model_surface plane;
    exact_face = orvel_cad_face_new(exact, 1, evaluate_model_surface, &plane);
    const auto arc = [](double t, double uv[2], double *, double *, void *) {
        uv[0] = t, uv[1] = 0.2 * t * (1 - t);
        return 0;
    };
    orvel_cad_edge *below = orvel_cad_edge_new(exact_face, 1, 0, 1, arc, nullptr);
    orvel_cad_face *face = orvel_cad_face_new(cad, 1, evaluate_model_surface, &plane);
    const auto translate = [](const double uv[2], orvel_cad_face **original, double original_uv[2], void *) {
        *original = exact_face;
        std::copy_n(uv, 2, original_uv);
        return 0;
    };
    orvel_cad_face_set_original_geometry_translator(face, translate);
    const vec2 corners[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}};
    for (int k = 0; k < 4; k++) {
        orvel_cad_edge *const edges[2] = {k == 0 ? below : nullptr, k == 0 ? below : nullptr};
        const vec3 ends[2] = {{corners[k].x, corners[k].y, 0}, {corners[k + 1].x, corners[k + 1].y, 0}};
        const double t[2] = {0, 1};
        orvel_cad_edge_new_newton1_with_ea(face, k + 1, 2, corners[k].data(), ends[0].data(), edges, t);
    }
    smesh mesh;
    const face_elements elements{{{0, 0}, {0.5, 0}, {1, 0}, {1, 1}, {0, 1}}, {{0, 1, 4}, {1, 3, 4}, {1, 2, 3}}};
    ASSERT_EQ(make_given_smesh(mesh, owner.context, cad, {elements}), 0);
    ASSERT_EQ(mpp_project_on_original_geometry(mesh), 0);
    const smesh_vertex &vertex = mesh.vertex(2);
    EXPECT_NEAR(vertex.xyz.y, 0.05, 1e-12);
    for (int k = 0; k < vertex.supports.count; k++) {
        const smesh_vertex_support &support = mesh.support(vertex, k);
        EXPECT_NEAR(support.kind == smesh_support_face ? support.original_uv.y : 0.05, 0.05, 1e-12);
    }
    orvel_cad_delete(cad);
    orvel_cad_delete(exact);
}

// The line mesher leaves them on chords, where the wire passes at another parameter when its function runs unevenly.
TEST(original_geometry, finds_where_vertices_stand_on_a_wire)
{
    constexpr int segments = 40;
    const context_owner owner;
    orvel_cad *cad = orvel_cad_new(owner.context);
    const auto curve = [](double t, double *xyz, double *, double *, void *) {
        xyz[0] = t * t, xyz[1] = xyz[2] = 0;
        return 0;
    };
    orvel_cad_wire *wire = orvel_cad_wire_new(cad, 1, 0, 2, curve, nullptr);
    int32_t count = 0;
    const double *at = nullptr;
    ASSERT_EQ(orvel_cad_wire_get_support_vertices(wire, &count, &at, nullptr), 0);
    {
        smesh mesh;
        ASSERT_EQ(make_grid_smesh(mesh, owner.context, cad, segments), 0);
        ASSERT_EQ(mesh.vertices.count, segments + 1);
        std::vector<double> places;
        for (smesh_vertex &vertex : mesh.vertices) {
            const double t = mesh.support(vertex, 0).uv.x;
            const double *to = std::lower_bound(at + 1, at + count - 1, t), *from = to - 1;
            vertex.xyz.x = *from * *from + (t - *from) * (*from + *to);
            places.push_back(vertex.xyz.x);
        }
        ASSERT_EQ(mpp_project_on_original_geometry(mesh), 0);
        for (int i = 0; i <= segments; i++) {
            const smesh_vertex &vertex = mesh.vertices[i];
            const double t = mesh.support(vertex, 0).original_uv.x;
            EXPECT_TRUE(vertex.flags & smesh_vertex_on_original);
            EXPECT_NEAR(vertex.xyz.x, t * t, 1e-12);
            EXPECT_NEAR(vertex.xyz.x, places[static_cast<size_t>(i)], 0.002); // a hundredth of the longest edge
        }
    }
    orvel_cad_delete(cad);
}

// Unfolds a mesh of the plane: the corners of a face in order, which stay, then points inside.
static void unfold(smesh &mesh, const std::vector<vec2> &points, int corners,
                   const std::vector<std::vector<int>> &elements)
{
    const context_owner owner;
    model_surface plane;
    orvel_cad *cad = orvel_cad_new(owner.context);
    orvel_cad_face *face = orvel_cad_face_new(cad, 1, evaluate_model_surface, &plane);
    for (int k = 0; k < corners; k++) {
        const vec2 ends[2] = {points[k], points[(k + 1) % corners]};
        orvel_cad_edge_new_newton1(face, k + 1, 2, ends[0].data(), nullptr);
    }
    ASSERT_EQ(make_given_smesh(mesh, owner.context, cad, {{points, elements}}), 0);
    for (int v = 1; v <= corners; v++)
        set_kind(mesh.vertex(v), smesh_kind_required);
    ASSERT_EQ(mpp_unfold_sewn_elements(mesh), 0);
    orvel_cad_delete(cad);
}

TEST(sewn_folds, elements_are_turned_over)
{
    const struct {
        const char *name;
        std::vector<vec2> points;
        int corners;
        std::vector<std::vector<int>> elements;
    } cases[] = {
        {"beside a triangle", {{0, 0}, {1, -0.3}, {0, 2}, {-1, -0.3}}, 4, {{0, 1, 3}, {1, 2, 3}}},
        {"beside a quadrangle", {{0, 0}, {1, -0.3}, {1, 2}, {-1, 2}, {-1, -0.3}}, 5, {{0, 1, 4}, {1, 2, 3, 4}}},
        {"beside another one",
         {{0, 0}, {1, -0.3}, {0, 2}, {-2, -1.2}, {-1, -0.3}},
         5,
         {{0, 1, 4}, {1, 3, 4}, {1, 2, 3}}},
        {"in a narrow face",
         {{0, 0}, {0.35, -0.07}, {1, -0.09}, {0.32, 0.03}, {0.84, 0.07}},
         4,
         {{0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {3, 0, 4}}},
    };
    for (const auto &[name, points, corners, elements] : cases) {
        smesh mesh;
        unfold(mesh, points, corners, elements);
        for (const smesh_element &element : mesh.elements) {
            double area = 0;
            for (int k = 0; k < element.corner_count; k++)
                area += cross(mesh.vertex(element.corners[k]).xyz, mesh.vertex(element.corners[element.next(k)]).xyz).z;
            EXPECT_GT(area, 0) << name;
        }
    }
}

// No place is good in a face whose boundary crosses itself.
TEST(sewn_folds, vertices_stay_among_their_neighbours)
{
    const std::vector<vec2> faces[] = {{{0, 0}, {0.25, 0.32}, {1, 0.21}, {0.75, 0.52}, {0.09, -0.05}},
                                       {{0, 0}, {0.39, 0.4}, {1, -0.13}, {0.66, 0.48}, {0.76, 0.04}}};
    for (const std::vector<vec2> &points : faces) {
        smesh mesh;
        unfold(mesh, points, 4, {{0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {3, 0, 4}});
        for (int v = 1; v <= 4; v++) {
            const double side = length(mesh.vertex(5).xyz - mesh.vertex(v).xyz);
            EXPECT_GT(side, 0.01);
            EXPECT_LT(side, 2);
        }
    }
}
