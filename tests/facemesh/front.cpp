// The frontal generation and the triangle optimisation on whole faces.
#include "facemesh/triangles/front.h"

#include "front_face.h"
#include "support/allocation.h"

#include <gtest/gtest.h>

static void mesh_face(test_face &face, owned<mesh2d> &mesh, int tight_uv_mode = 0, float size_everywhere = 0)
{
    ASSERT_EQ(start_face(face, mesh), 0);
    mesh->tight_uv_mode = tight_uv_mode;
    mesh->size_everywhere = size_everywhere;
    mesh->optimisation_level = 1;
    ASSERT_EQ(mesh2d_generate_frontal(*mesh), 0);
    ASSERT_EQ(check_mesh2d(*mesh), "");
}

static void mesh_and_optimise(test_face &face, owned<mesh2d> &mesh, float size_everywhere = 0)
{
    mesh_face(face, mesh, 0, size_everywhere);
    ASSERT_EQ(mesh2d_optimise_triangles(*mesh), 0);
    ASSERT_EQ(mesh2d_compact(*mesh), 0);
    ASSERT_EQ(check_mesh2d(*mesh), "");
}

TEST(front, fills_a_square_with_the_expected_triangles)
{
    for (const auto &[n, low, high] : {std::array{10, 170, 290}, std::array{20, 800, 1050}}) {
        test_face face = square_face(n);
        owned<mesh2d> mesh;
        mesh_face(face, mesh);
        const mesh_facts facts = measure_face(*mesh);
        EXPECT_EQ(facts.euler(), 1);
        EXPECT_NEAR(domain_area(*mesh), 1, 1e-12);
        EXPECT_GE(facts.triangles, low);
        EXPECT_LE(facts.triangles, high);
        EXPECT_EQ(facts.free_edges, 4 * n);
        for (int i = 0; i < 4 * n; i++)
            EXPECT_NEAR(length(to_real(*mesh, mesh->points[i + 5].uv) - face.loops[0].points[static_cast<size_t>(i)]),
                        0, 1e-12);
        EXPECT_GE(part_within(measure_edges(*mesh), 0.6, 1.45), 0.9);
    }
}

TEST(front, keeps_a_hole)
{
    test_face face = square_face(20);
    face.loops.push_back(ring({0.5, 0.5}, 0.2, 25));
    owned<mesh2d> mesh;
    mesh_and_optimise(face, mesh);
    const mesh_facts facts = measure_face(*mesh);
    EXPECT_EQ(facts.euler(), 0);
    EXPECT_NEAR(facts.area, 1 - ring_area(0.2, 25), 1e-12);
    EXPECT_EQ(facts.free_edges, 105);
}

// Rows of regular triangles from the boundary inwards, with few defects.
TEST(front, makes_regular_triangles)
{
    struct quality_case {
        const char *name;
        test_face face;
        double deviation, in_range;
    };
    const double size = 0.1;
    const auto around = [size](double radius) { return static_cast<int>(2 * M_PI * radius / size + 0.5); };
    const test_face torus = {revolved_surface<torus_profile>,
                             [size](const vec2 &) { return size; },
                             {},
                             {rectangle({0, 0}, {2 * M_PI, 2 * M_PI}, around(4), around(1), around(4), around(1))}};
    // On the torus the rows have half the circumference at the inside, and keep their vertices until these are 0.6
    // sizes apart: triangles with two sides of unit length over such edges are 5.4 degrees off on average.
    for (quality_case c : {quality_case{"square", square_face(50), 2, 0.99},
                           {"sphere", sphere_face(0.02, 1.2, -0.5, 0.9), 3, 0.99},
                           {"torus", torus, 6, 0.95}}) {
        SCOPED_TRACE(c.name);
        owned<mesh2d> mesh;
        mesh_and_optimise(c.face, mesh);
        const mesh_facts facts = measure_face(*mesh);
        const std::vector<measured_edge> edges = measure_edges(*mesh);
        EXPECT_LE(facts.mean_deviation, c.deviation);
        EXPECT_GE(facts.min_angle, 25);
        EXPECT_GE(regular_part(edges), 0.9);
        EXPECT_GE(part_within(edges, 0.7, 1.4), c.in_range);
    }
}

TEST(front, follows_a_graded_size)
{
    // From 0.005 on the left to 0.05 on the right.
    test_face face = square_face(1);
    face.size = [](const vec2 &uv) { return 0.005 + 0.045 * uv.x; };
    std::vector<double> places = {0};
    while (places.back() < 1)
        places.push_back(places.back() + face.size({places.back(), 0}) * (1 + 0.0225));
    test_loop &loop = face.loops[0];
    loop.points.clear();
    const auto count = places.size() - 1;
    for (size_t i = 0; i < count; i++)
        loop.points.push_back({places[i] / places.back(), 0});
    add_side(loop, {1, 0}, {1, 1}, 20);
    for (size_t i = count; i > 0; i--)
        loop.points.push_back({places[i] / places.back(), 1});
    add_side(loop, {0, 1}, {0, 0}, 200);

    owned<mesh2d> mesh;
    mesh_and_optimise(face, mesh);
    const double expected = 4 / std::sqrt(3.0) * (1 / 0.005 - 1 / 0.05) / 0.045;
    EXPECT_NEAR(measure_face(*mesh).triangles, expected, 0.25 * expected);
    EXPECT_GE(part_within(measure_edges(*mesh), 0.6, 1.45), 0.99);
}

TEST(front, follows_an_anisotropic_metric)
{
    test_face face = square_face(1);
    face.metric = [](const vec2 &) {
        aniso_metric m;
        metric_set_directions(m, {1, 0, 0}, {0, 1, 0});
        m.sizes[0] = 0.2f;
        m.sizes[1] = m.sizes[2] = 0.02f;
        return m;
    };
    face.loops = {rectangle({0, 0}, {1, 1}, 5, 50, 5, 50)};
    owned<mesh2d> mesh;
    mesh_face(face, mesh);
    const std::vector<measured_edge> edges = measure_edges(*mesh);
    EXPECT_GE(part_within(edges, 0.6, 1.45), 0.9);
    vec2 extent;
    for (const measured_edge &e : edges) {
        const vec3 d = mesh->points[e.b].xyz - mesh->points[e.a].xyz;
        extent += {std::fabs(d.x), std::fabs(d.y)};
    }
    EXPECT_NEAR(extent.x / extent.y, 9, 1.5); // rows that follow the long sides have the ratio 8.7
}

TEST(front, tells_a_distorted_parameterisation)
{
    for (uint32_t mode : {0, 1, 2}) {
        test_face face = sphere_face(0.05, 2, 0.3, 1.5707);
        owned<mesh2d> mesh;
        mesh_face(face, mesh, mode);
        EXPECT_EQ((mesh->flags & mesh2d_tight_suspected) != 0, mode == 0);
        EXPECT_GE(part_within(measure_edges(*mesh), 1 / 1.5, 1.5), 0.9);
    }
}

// Over edges three sizes long no place is one size from both ends, however far one looks.
TEST(front, looks_for_no_place_that_cannot_be)
{
    static int evaluations = 0;
    test_face face = sphere_face(0.05, 2, 0.3, 1.5707);
    face.surface = [](const double *uv, double *xyz, double *du, double *dv, double *duu, double *duv, double *dvv,
                      void *data) {
        evaluations++;
        return revolved_surface<sphere_profile>(uv, xyz, du, dv, duu, duv, dvv, data);
    };
    face.loops = {rectangle({0, 0.3}, {2, 1.5707}, 13, 8, 1, 8)};
    owned<mesh2d> mesh;
    mesh_face(face, mesh, 2);
    EXPECT_LT(evaluations, 200000);
    EXPECT_GT(measure_face(*mesh).triangles, 1000);
}

// x = u^5 stalls in the middle of the face, where the plane's metric says nothing.
TEST(front, crosses_a_stalled_parameter)
{
    const auto stalled = [](const double uv[2], double xyz[3], double du[3], double dv[3], double *, double *, double *,
                            void *) {
        const double u4 = std::pow(uv[0], 4);
        xyz[0] = u4 * uv[0], xyz[1] = uv[1], xyz[2] = 0;
        if (du)
            du[0] = 5 * u4, du[1] = du[2] = 0;
        if (dv)
            dv[0] = dv[2] = 0, dv[1] = 1;
        return 0;
    };
    test_face face = square_face(8);
    face.surface = stalled;
    test_loop loop = rectangle({-1, 0}, {1, 1}, 16, 8, 16, 8);
    for (vec2 &p : loop.points)
        p.x = p.x < 0 ? -std::pow(-p.x, 0.2) : std::pow(p.x, 0.2);
    face.loops = {loop};
    for (uint32_t mode : {1, 2}) { // the second also looks for places all over the face
        owned<mesh2d> mesh;
        mesh_face(face, mesh, mode);
        EXPECT_NEAR(measure_face(*mesh).area, 2, 1e-9);
        EXPECT_GE(part_within(measure_edges(*mesh), 0.6, 1.5), 0.95);
    }
}

// Where the front meets itself, a triangle may be flat: a point on its long side would be another needle.
TEST(front, closes_without_needles)
{
    for (const auto &[corners, radius] : {std::pair{7, 0.1}, {9, 0.35}}) {
        test_face face = square_face(8);
        face.size = [](const vec2 &) { return 0.1; };
        face.loops.push_back(ring({0.5, 0.5}, radius, corners));
        owned<mesh2d> mesh;
        ASSERT_EQ(start_face(face, mesh), 0);
        ASSERT_EQ(mesh2d_generate_frontal(*mesh), 0);
        EXPECT_GT(measure_face(*mesh).min_angle, 5) << corners;
    }
}

// Edges that the caller prescribes may be far longer than the size: what grows beside them doesn't lie on them.
TEST(front, keeps_off_long_edges)
{
    for (int lower : {1, 2, 3, 4, 5}) {
        test_face face = square_face(12);
        face.loops = {rectangle({0, 0}, {1, 1}, lower, 12, 12, 12)};
        owned<mesh2d> mesh;
        ASSERT_EQ(start_face(face, mesh), 0);
        ASSERT_EQ(mesh2d_generate_frontal(*mesh), 0);
        ASSERT_EQ(mesh2d_optimise_triangles(*mesh), 0);
        EXPECT_GT(measure_face(*mesh).min_angle, 5) << lower;
    }
}

// Whatever the border's edges, two or more sizes long, the sizes inside are those wanted.
TEST(front, fills_the_face_behind_long_edges)
{
    const int n = 40;
    for (int level : {0, 1})
        for (int border : {20, 19, 18, 17, 16, 10, 5}) {
            SCOPED_TRACE(std::to_string(border) + ", " + std::to_string(level));
            test_face face = square_face(n);
            face.loops = {rectangle({0, 0}, {1, 1}, border, border, border, border)};
            owned<mesh2d> mesh;
            ASSERT_EQ(start_face(face, mesh), 0);
            mesh->optimisation_level = level;
            ASSERT_EQ(mesh2d_generate_frontal(*mesh), 0);
            ASSERT_EQ(mesh2d_optimise_triangles(*mesh), 0);
            const double expected = 4 / std::sqrt(3.0) * n * n;
            EXPECT_NEAR(measure_face(*mesh).triangles, expected, 0.25 * expected);
            EXPECT_GE(part_within(measure_edges(*mesh), 0.6, 1.5), 0.9);
        }

    // Nor does it matter that the surface stands high over such an edge.
    for (uint32_t mode : {0, 1}) {
        test_face face = sphere_face(0.03, 1.2, -0.5, 0.9);
        face.loops = {rectangle({0, -0.5}, {1.2, 0.9}, 2, 2, 2, 2)};
        owned<mesh2d> mesh;
        mesh_face(face, mesh, mode);
        EXPECT_GE(part_within(measure_edges(*mesh), 0.6, 1.5), 0.9) << mode;
    }
}

// Whatever the metric's directions and those of the parameter lines, also behind edges three sizes long.
TEST(front, follows_slanted_metrics)
{
    constexpr double area = 0.03 * 0.03; // of a square with sides of length 1
    for (const double ratio : {1.0, 10.0})
        for (const double angle : {0.0, 0.5})
            for (const orvel_cad_surface_fn surface : {plane_surface, skewed_plane})
                for (const int border : {1, 3}) {
                    SCOPED_TRACE(std::to_string(ratio) + ", " + std::to_string(angle) + ", " + std::to_string(border));
                    const vec3 x{std::cos(angle), std::sin(angle), 0}, y{-x.y, x.x, 0};
                    const double longer = std::sqrt(area * ratio), shorter = longer / ratio;
                    test_face face = {surface, {}, [=](const vec2 &) {
                                          aniso_metric m;
                                          metric_set_directions(m, x, y);
                                          m.sizes[0] = static_cast<float>(longer);
                                          m.sizes[1] = m.sizes[2] = static_cast<float>(shorter);
                                          return m;
                                      }};
                    const auto edges = [&](const vec2 &direction) {
                        vec3 d;
                        surface(direction.data(), d.data(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
                        return static_cast<int>(std::hypot(dot(d, x) / longer, dot(d, y) / shorter) / border + 0.5);
                    };
                    const int along = edges({1, 0}), up = edges({0, 1});
                    face.loops = {rectangle({0, 0}, {1, 1}, along, up, along, up)};
                    owned<mesh2d> mesh;
                    ASSERT_EQ(start_face(face, mesh), 0);
                    mesh->anisotropic_ratio = ratio;
                    ASSERT_EQ(mesh2d_generate_frontal(*mesh), 0);
                    ASSERT_EQ(mesh2d_optimise_triangles(*mesh), 0);
                    const double expected = 4 / std::sqrt(3.0) / area;
                    EXPECT_GT(measure_face(*mesh).triangles, (border == 1 ? 0.9 : 0.7) * expected);
                    EXPECT_GT(part_within(measure_edges(*mesh), 0.6, 1.45), border == 1 ? 0.98 : 0.8);
                }
}

// Metrics that say nothing of lengths through the body: the opposite side of a thin tube seems near.
TEST(front, goes_round_thin_tubes)
{
    constexpr double height = 20, size = 1;
    test_face tube = {revolved_surface<cylinder_profile>, {}, [](const vec2 &uv) {
                          aniso_metric m;
                          metric_set_directions(m, {-std::sin(uv.x), std::cos(uv.x), 0}, {0, 0, 1});
                          m.sizes[0] = m.sizes[1] = size;
                          m.sizes[2] = 1e6f;
                          return m;
                      }};
    tube.loops = {rectangle({0, 0}, {2 * M_PI, height}, 6, 20, 6, 20)};
    owned<mesh2d> mesh;
    mesh_face(tube, mesh);
    const double expected = 4 / std::sqrt(3.0) * 2 * M_PI * height / (size * size);
    EXPECT_NEAR(measure_face(*mesh).triangles, expected, 0.2 * expected);
}

static test_profile flat_profile(double v)
{
    return {v, 0, 1, 0, 0, 0};
}
static test_profile cone_profile(double v)
{
    return {0.6 * v, 0.8 * v, 0.6, 0.8, 0, 0};
}

// The straight edges along the outer side of a ring cut off much more than an element is high: what stands between such
// an edge and its arc would be joined to it by a triangle that is folded over.
TEST(front, keeps_inside_the_chords_of_the_boundary)
{
    test_face ring = {revolved_surface<flat_profile>,
                      [](const vec2 &) { return 0.02; },
                      {},
                      {rectangle({0, 0.8}, {1, 1}, 40, 10, 2, 10)}};
    owned<mesh2d> mesh;
    ASSERT_EQ(start_face(ring, mesh), 0);
    ASSERT_EQ(mesh2d_generate_frontal(*mesh), 0);
    EXPECT_GT(measure_face(*mesh).triangles, 500);
    for (int t = 1; t <= mesh->triangle_count; t++)
        if (const int *v = mesh->triangles[t].vertices; in_domain(*mesh, mesh->triangles[t])) {
            const vec3 &a = mesh->points[v[0]].xyz;
            EXPECT_LT(cross(mesh->points[v[1]].xyz - a, mesh->points[v[2]].xyz - a).z, 0); // as Su x Sv
        }
}

// Sizes round a cone shrink with it, those along it don't: near the tip no place has the right length from both ends of
// an edge, and yet many elements go round there.
TEST(front, goes_round_the_tip_of_a_cone)
{
    test_face face = {revolved_surface<cone_profile>, {}, [](const vec2 &uv) {
                          aniso_metric m;
                          const double c = std::cos(uv.x), s = std::sin(uv.x);
                          metric_set_directions(m, {-s, c, 0}, {0.6 * c, 0.6 * s, 0.8});
                          m.sizes[0] = static_cast<float>(0.15 * uv.y);
                          m.sizes[1] = m.sizes[2] = 1;
                          return m;
                      }};
    test_loop &loop = face.loops.emplace_back();
    loop.points = {{1.27, 1.12}, {1.26, 0.46}, {1.03, 0.016}, {0.5, 0.005}, {0, 0.003},
                   {6, 0.003},   {4.8, 0.005}, {4.3, 0.016},  {4.1, 0.46},  {4.1, 1.47}};
    std::reverse(loop.points.begin(), loop.points.end());
    add_side(loop, {1.27, 1.47}, {4.1, 1.47}, 11);
    owned<mesh2d> mesh;
    ASSERT_EQ(start_face(face, mesh), 0);
    ASSERT_EQ(mesh2d_generate_frontal(*mesh), 0);
    double widest = 0; // angle of an inner edge
    for (const measured_edge &e : measure_edges(*mesh))
        if (e.triangles == 2 && length(mesh->points[e.a].xyz) > 0.01 && length(mesh->points[e.b].xyz) > 0.01)
            widest = std::max(widest, std::fabs(mesh->points[e.a].uv.x - mesh->points[e.b].uv.x) / mesh->scale);
    EXPECT_LT(widest, 1);
}

// Again, and when it is known beforehand that the size is the same everywhere.
TEST(front, is_repeatable)
{
    test_face face = square_face(20);
    face.loops.push_back(ring({0.5, 0.5}, 0.2, 25));
    owned<mesh2d> first, second;
    mesh_and_optimise(face, first);
    mesh_and_optimise(face, second, 1.0F / 20);
    ASSERT_EQ(first->point_count, second->point_count);
    ASSERT_EQ(first->triangle_count, second->triangle_count);
    for (int p = 1; p <= first->point_count; p++)
        ASSERT_EQ(std::memcmp(&first->points[p].uv, &second->points[p].uv, sizeof(vec2)), 0);
    for (int t = 1; t <= first->triangle_count; t++)
        ASSERT_EQ(std::memcmp(first->triangles[t].vertices, second->triangles[t].vertices, 3 * sizeof(int)), 0);
}

TEST(front, survives_failures)
{
    for (int n : {6, 2}) {
        test_face face = square_face(n);
        every_allocation_fails_in_turn([&] {
            owned<mesh2d> mesh;
            TRY(start_face(face, mesh));
            if (n == 2) { // the middles of the left and the right side are one vertex: a seam
                mesh->has_periodicity = 1;
                mesh->points[8].reference = mesh->points[12].reference = 1;
            }
            TRY(mesh2d_generate_frontal(*mesh));
            EXPECT_EQ((mesh->flags & mesh2d_seams_treated) != 0, n == 2);
            TRY(mesh2d_optimise_triangles(*mesh));
            return mesh2d_compact(*mesh);
        });
    }

    // What a size function answers is passed on, or its places stay without points.
    test_face face = square_face(6);
    owned<mesh2d> mesh;
    ASSERT_EQ(start_face(face, mesh), 0);
    mesh->size = [](mesh2d_surface_eval &, double *, void *) { return 17; };
    const int status = mesh2d_generate_frontal(*mesh);
    EXPECT_TRUE(status == 0 || status == 17) << status;
    EXPECT_EQ(check_mesh2d(*mesh), "");
}
