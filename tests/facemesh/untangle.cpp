// Elements that are sound in the plane and not in space.
#include "facemesh/in_space/untangle.h"

#include "facemesh/in_space/unfold.h"
#include "facemesh/quadrangles/quads.h"
#include "facemesh/triangles/delaunay.h"
#include "patch_face.h"

static vec3 corner_of_element(const mesh2d &mesh, const int *corners, int count, int k)
{
    const vec3 &at = mesh.points[corners[k]].xyz;
    return cross(mesh.points[corners[(k + 1) % count]].xyz - at,
                 mesh.points[corners[(k + count - 1) % count]].xyz - at);
}

// On a sphere the middle corner of a flat triangle along a circle of latitude falls behind the chord of the others.
TEST(untangle, unfolds_triangles_in_space)
{
    test_face face = sphere_face(0.4, 1.6, 0.6, 1.3);
    owned<mesh2d> mesh;
    ASSERT_EQ(start_face(face, mesh), 0);
    ASSERT_EQ(mesh2d_generate_frontal(*mesh), 0);
    const auto count_folded = [&] {
        int folded = 0;
        for (int t = 1; t <= mesh->triangle_count; t++)
            if (const int *v = mesh->triangles[t].vertices; in_domain(*mesh, mesh->triangles[t]))
                folded += dot(corner_of_element(*mesh, v, 3, 0), mesh->points[v[0]].xyz) <= 0;
        return folded;
    };
    int tried = 0;
    for (int t = 1; t <= mesh->triangle_count; t++)
        for (int k = 0; k < 3; k++) {
            const mesh2d_triangle triangle = mesh->triangles[t];
            const int apex = triangle.vertices[k];
            const vec2 a = mesh->points[triangle.vertices[next_corner(k)]].uv,
                       b = mesh->points[triangle.vertices[previous_corner(k)]].uv;
            if (!in_domain(*mesh, triangle) || !triangle.kinds[k] || apex <= mesh->base_point_count ||
                std::fabs(a.y - b.y) > 1e-6 || a.y > mesh->box_min.y + 1)
                continue;
            const vec2 flat = 0.5 * (a + b) + vec2{0, 1e-3 * std::fabs(b.x - a.x)};
            buffer<int> ball;
            int ok;
            ASSERT_EQ(mesh2d_vertex_ball(*mesh, apex, ball), 0);
            ASSERT_EQ(mesh2d_check_vertex_move(*mesh, apex, flat, ball, ok), 0);
            if (!ok)
                continue;
            ASSERT_EQ(mesh2d_place_vertex(*mesh, apex, flat), 0);
            ASSERT_GT(count_folded(), 0);
            ASSERT_EQ(mesh2d_untangle(*mesh), 0);
            EXPECT_EQ(count_folded(), 0);
            EXPECT_EQ(check_mesh2d(*mesh), "");
            tried++;
        }
    EXPECT_GT(tried, 0);
}

// Four corners on a sphere, the upper one nearly between its neighbours: in space it falls behind their chord, and the
// triangle over it lies folded until the edge joins the upper and the lower corner.
TEST(unfold, swaps_an_edge_that_folds_a_triangle)
{
    for (const double height : {0.01, 0.3}) {
        test_face face = sphere_face(10, 1, 0, 1);
        face.loops = {{{{0, 0.3}, {0.5, 0.8}, {0, 0.8 + height}, {-0.5, 0.8}}}};
        owned<mesh2d> mesh;
        ASSERT_EQ(start_face(face, mesh), 0);
        ASSERT_EQ(mesh2d_generate_frontal(*mesh), 0);
        ASSERT_EQ(mesh2d_build_neighbours(*mesh), 0);
        const auto inner_edge = [&](int &t, int &k) {
            for (t = 1; t <= mesh->triangle_count; t++)
                for (k = 0; k < 3; k++)
                    if (in_domain(*mesh, mesh->triangles[t]) && !mesh->triangles[t].kinds[k])
                        return std::fabs(mesh->points[mesh->triangles[t].vertices[next_corner(k)]].uv.y -
                                         mesh->points[mesh->triangles[t].vertices[previous_corner(k)]].uv.y) < 1e-6;
            return false;
        };
        int t, k;
        if (!inner_edge(t, k)) {
            ASSERT_EQ(mesh2d_flip_edge(*mesh, t, k), 0);
        }
        ASSERT_TRUE(inner_edge(t, k));
        ASSERT_EQ(mesh2d_unfold_triangles(*mesh), 0);
        EXPECT_EQ(inner_edge(t, k), height > 0.1) << height;
    }
}

// Whether each triangle faces as Su x Sv does at its first corner.
static int count_backs(mesh2d &mesh)
{
    int backs = 0;
    for (int t = 1; t <= mesh.triangle_count; t++)
        if (const int *v = mesh.triangles[t].vertices; in_domain(mesh, mesh.triangles[t])) {
            vec3 su, sv;
            surface_eval_move(mesh.eval, to_real(mesh, mesh.points[v[0]].uv));
            EXPECT_EQ(cad_eval_get_derivatives(mesh.eval, su, sv), 0);
            backs += dot(corner_of_element(mesh, v, 3, 0), cross(su, sv)) <= 0;
        }
    return backs;
}

static test_profile disc_profile(double v)
{
    return {v, 0, 1, 0, 0, 0};
}

// The inner side of a ring bulges into the face, though less than it seems to do in the plane: triangles that have all
// corners on it lie folded over, one upon the other, and only the outermost has a sound neighbour.
TEST(untangle, unfolds_one_triangle_after_the_other)
{
    test_face ring = {revolved_surface<disc_profile>, [](const vec2 &) { return 10; }};
    test_loop &loop = ring.loops.emplace_back();
    constexpr int n = 24;
    for (int i = 0; i < n; i++) {
        const double u = static_cast<double>(i) / n;
        loop.points.push_back({u, 1 - 0.2 * u * (1 - u)});
    }
    loop.points.insert(loop.points.end(), {{1, 1}, {1, 2}, {0, 2}});
    owned<mesh2d> mesh;
    ASSERT_EQ(start_face(ring, mesh), 0);
    const int last = mesh2d_box_corners + n + 1; // vertex on the inner side
    for (int t = 1; t <= mesh->triangle_count; t++)
        for (int k = 0; k < 3; k++) {
            const mesh2d_triangle &triangle = mesh->triangles[t];
            int c[4]; // the edge runs from c[1] to c[3]
            if (triangle.kinds[k] || !triangle.neighbours[k])
                continue;
            mesh2d_pair_corners(*mesh, t, k, c);
            const bool leaves = (c[1] > last) != (c[3] > last);
            if (leaves && signed_area(*mesh, c[0], c[1], c[2]) > 0 && signed_area(*mesh, c[0], c[2], c[3]) > 0) {
                ASSERT_EQ(mesh2d_flip_edge(*mesh, t, k), 0);
            }
        }
    ASSERT_GT(count_backs(*mesh), n / 2);
    ASSERT_EQ(mesh2d_untangle(*mesh), 0);
    EXPECT_EQ(count_backs(*mesh), 0);
    EXPECT_EQ(check_mesh2d(*mesh), "");
}

// A quadrangle with two sides on one line, or on a curve that bends a little into it, is flat there and not folded.
TEST(untangle, counts_no_flat_corner_as_a_fold)
{
    for (const auto &[height, folded] : {std::pair{0.01, 0}, {0.3, 1}}) {
        test_face face;
        face.loops.emplace_back().points = {{0, 0}, {1, height}, {2, 0}, {1, 1}};
        owned<mesh2d> mesh;
        ASSERT_EQ(start_face(face, mesh), 0);
        for (int t = 1; t <= mesh->triangle_count; t++)
            for (int k = 0; k < 3 && in_domain(*mesh, mesh->triangles[t]) && !mesh->triangles[t].pair; k++)
                if (!mesh->triangles[t].kinds[k])
                    mesh2d_pair(*mesh, t, k);
        int count = -1;
        ASSERT_EQ(mesh2d_count_folded(*mesh, count), 0);
        EXPECT_EQ(count > 0, folded) << height;
    }
}

// Where a face goes more than half round a pole in one step, there is no vertex to which its triangles could turn.
TEST(untangle, puts_a_vertex_behind_a_pole)
{
    constexpr double pole = M_PI / 2;
    test_face face = {revolved_surface<sphere_profile>, [](const vec2 &) { return 1; }};
    test_loop &loop = face.loops.emplace_back();
    loop.points = {{0, pole}, {0.1, pole - 0.01}, {0.4, pole - 0.1}, {3.4, pole - 0.1}, {3.7, pole - 0.003}};
    owned<mesh2d> mesh;
    ASSERT_EQ(start_face(face, mesh), 0);
    ASSERT_GT(count_backs(*mesh), 0);
    const int before = mesh->point_count;
    ASSERT_EQ(mesh2d_untangle(*mesh), 0);
    EXPECT_EQ(count_backs(*mesh), 0);
    EXPECT_EQ(mesh->point_count, before + 1);
    EXPECT_EQ(check_mesh2d(*mesh), "");
}

// A strip along a pipe, one element wide, whose ends have a vertex in the middle. They must not hold a triangle, whose
// corners are all but one line in the plane.
TEST(untangle, leaves_no_triangle_upright_on_the_border)
{
    test_face face = {revolved_surface<cylinder_profile>,
                      [](const vec2 &) { return 1.5; },
                      {},
                      {rectangle({0, 0}, {1.5, 6}, 2, 2, 2, 2)}};
    face.loops[0].points[1].y = -1e-5;
    patch_run run;
    ASSERT_EQ(run.set("element_generation", "quad_dominant"), 0);
    ASSERT_EQ(run.set("quadrilateral_planarity_threshold_value", "1.25"), 0);
    ASSERT_EQ(run.set("optimise", "yes"), 0);
    ASSERT_EQ(set_face(run.mesher, face), 0);
    ASSERT_EQ(patch_mesher_compute(run.mesher), 0);
    const auto &at = run.mesher->result->vertices;
    for (int i = 1; i <= run.mesher->result->element_count; i++) {
        int count, v[4], kind;
        ASSERT_EQ(patch_mesher_get_element(run.mesher, i, count, v, kind), 0);
        EXPECT_TRUE(count == 4 || kind == static_cast<int>(patch_region_outside) ||
                    signed_area(at[v[0]].uv, at[v[1]].uv, at[v[2]].uv) > 0.1);
    }
}

// A vertex of a grid that is drawn almost onto the diagonal of a cell leaves a corner of nearly a half turn there.
TEST(untangle, opens_straight_corners_of_quadrangles)
{
    test_face face = square_face(6);
    owned<mesh2d> mesh;
    ASSERT_EQ(start_face(face, mesh), 0);
    std::strcpy(mesh->element_generation, "quad_dominant");
    ASSERT_EQ(mesh2d_generate_frontal(*mesh), 0);
    const auto worst_sine = [&] {
        double worst = 1;
        for (int t = 1; t <= mesh->triangle_count; t++) {
            if (!mesh->triangles[t].pair || !in_domain(*mesh, mesh->triangles[t]))
                continue;
            int c[4];
            mesh2d_pair_corners(*mesh, t, partner_edge(mesh->triangles[t]), c);
            for (int k = 0; k < 4; k++) {
                const vec3 &at = mesh->points[c[k]].xyz;
                const double sides =
                    length(mesh->points[c[(k + 1) % 4]].xyz - at) * length(mesh->points[c[(k + 3) % 4]].xyz - at);
                worst = std::min(worst, corner_of_element(*mesh, c, 4, k).z / sides);
            }
        }
        return worst;
    };
    ASSERT_GT(worst_sine(), 0.9);
    const int vertex = mesh->base_point_count + 7;
    const vec2 at = mesh->points[vertex].uv;
    for (const vec2 &step : {vec2{0.49, 0.49}, vec2{-0.49, 0.49}}) {
        ASSERT_EQ(mesh2d_place_vertex(*mesh, vertex, at + mesh->scale / 6 * step), 0);
        ASSERT_LT(worst_sine(), 0.1);
        ASSERT_EQ(mesh2d_untangle(*mesh), 0);
        EXPECT_GT(worst_sine(), mesh2d_least_quad_sine);
    }
}

// A vertex that is drawn aside in a grid of stretched quadrangles gets the place where these are squares for the
// metric.
TEST(untangle, opens_blunt_corners_as_the_metric_sees_them)
{
    constexpr double stretch = 5;
    test_face face = square_face(1);
    face.loops = {rectangle({0, 0}, {1, 1}, 6, 30, 6, 30)};
    face.metric = [](const vec2 &) {
        aniso_metric m;
        metric_set_directions(m, {1, 0, 0}, {0, 1, 0});
        m.sizes[0] = m.sizes[2] = 1 / 6.0f;
        m.sizes[1] = 1 / 30.0f;
        return m;
    };
    owned<mesh2d> mesh;
    ASSERT_EQ(start_face(face, mesh), 0);
    std::strcpy(mesh->element_generation, "quad_dominant");
    ASSERT_EQ(mesh2d_generate_frontal(*mesh), 0);
    const int vertex = mesh->base_point_count + 7;
    const vec2 at = mesh->points[vertex].uv;
    for (const vec2 &step : {vec2{0.4, 0.4 / stretch}, vec2{-0.4, 0.4 / stretch}}) {
        ASSERT_EQ(mesh2d_place_vertex(*mesh, vertex, at + mesh->scale / 6 * step), 0);
        ASSERT_EQ(mesh2d_open_blunt_corners(*mesh), 0);
        const vec2 left = 6 / mesh->scale * (mesh->points[vertex].uv - at);
        EXPECT_LT(length(vec2{left.x, stretch * left.y}), 0.1) << step.x << " " << step.y;
    }
}

// The side from (0, 0) to (1, 0) is one point in space, from which corners are seen straight above their places.
TEST(untangle, triangles_at_a_pole_have_a_front)
{
    const struct {
        vec2 first, second; // corners, counter-clockwise for the end of the pole at (1, 0)
        bool turned;
    } cases[] = {{{0.3, 0.2}, {0.1, 0.2}, false}, {{0.1, 0.3}, {0.2, 0.1}, true}, {{0, 0.2}, {0, 0.1}, true}};
    mesh2d mesh;
    ASSERT_EQ(mesh.poles.append({{0, 0}, {1, 0}}), 0);
    for (const auto &c : cases) {
        EXPECT_GT(signed_area({1, 0}, c.first, c.second), 0) << "not sound in the plane";
        EXPECT_EQ(mesh2d_turned_at_pole(mesh, {1, 0, 0}, {{1, 0}, c.first, c.second}), c.turned);
    }
}
