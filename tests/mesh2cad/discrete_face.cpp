#include "mesh2cad/flattening/discrete_face.h"

#include "foundation/geometry.h"
#include "mesh2cad/mesh2cad.h"
#include "support/allocation.h"
#include "support/context_owner.h"
#include "support/input_mesh.h"

#include <random>

namespace
{

using face_ptr = owned<mesh2cad_discrete_face>;

void add_triangle(mesh2cad_discrete_face &face, int a, int b, int c)
{
    ASSERT_EQ(face.mesh.triangles.append({a, b, c}), 0);
    ASSERT_EQ(face.triangles.append({}), 0);
}

// n x n squares of side 1/n, each cut in two, lifted by a height over the plane.
template <class function> face_ptr sheet(int n, function &&height, double scale = 1)
{
    face_ptr face = face_ptr::make();
    for (int i = 0; i <= n; i++)
        for (int j = 0; j <= n; j++) {
            const vec2 uv{static_cast<double>(i) / n, static_cast<double>(j) / n};
            EXPECT_EQ(face->mesh.vertices.append({scale * uv, scale * vec3{uv.x, uv.y, height(uv)}, 0}), 0);
        }
    for (int i = 0; i < n; i++)
        for (int j = 0; j < n; j++) {
            const int a = i * (n + 1) + j + 1, b = a + n + 1;
            add_triangle(*face, a, b, b + 1);
            add_triangle(*face, a, b + 1, a + 1);
        }
    return face;
}

double bowl(const vec2 &uv)
{
    return uv.x * uv.x + 3 * uv.x * uv.y;
}

struct evaluation {
    vec3 xyz, du, dv, duu, duv, dvv;
};

evaluation evaluate(mesh2cad_discrete_face &face, const vec2 &uv)
{
    evaluation e;
    EXPECT_EQ(mesh2cad_flat_face_eval(uv.data(), e.xyz.data(), e.du.data(), e.dv.data(), e.duu.data(), e.duv.data(),
                                      e.dvv.data(), &face),
              0);
    return e;
}

vec2 centroid(const mesh2cad_uv_mesh &mesh, int t)
{
    const auto [a, b, c] = mesh.triangle(t);
    return (mesh.vertex(a).uv + mesh.vertex(b).uv + mesh.vertex(c).uv) / 3;
}

TEST(discrete_face, interpolates_its_vertices_and_knows_its_curvature)
{
    for (const double scale : {1e-3, 1.0, 1e3}) {
        const face_ptr face = sheet(10, bowl, scale);
        ASSERT_EQ(mesh2cad_discrete_face_derivatives(*face), 0);
        for (const mesh2cad_discrete_vertex &v : face->mesh.vertices)
            EXPECT_LT(length(evaluate(*face, v.uv).xyz - v.xyz), 1e-12 * scale);
        for (int t = 1; t <= face->triangles.count; t++) {
            const vec2 p = centroid(face->mesh, t);
            EXPECT_EQ(mesh2cad_uv_mesh_locate(face->mesh, p), t);
            const auto [a, b, c] = face->mesh.triangle(t);
            const vec3 mean = (face->mesh.vertex(a).xyz + face->mesh.vertex(b).xyz + face->mesh.vertex(c).xyz) / 3;
            EXPECT_LT(length(evaluate(*face, p).xyz - mean), 1e-12 * scale);
        }
        const evaluation e = evaluate(*face, {0.52 * scale, 0.57 * scale});
        EXPECT_NEAR(e.duu.z * scale, 2, 1e-9);
        EXPECT_NEAR(e.duv.z * scale, 3, 1e-9);
        EXPECT_NEAR(e.dvv.z * scale, 0, 1e-9);
    }
}

// Of thin triangles in all directions, which overlap, the one that is found must hold the point.
TEST(discrete_face, finds_a_triangle_that_holds_the_point)
{
    std::mt19937 random(5);
    std::uniform_real_distribution<double> any(0, 1);
    face_ptr face = face_ptr::make();
    for (int t = 0; t < 300; t++) {
        const vec2 a{any(random), any(random)}, along{any(random) - 0.5, any(random) - 0.5};
        for (const vec2 &uv : {a, a + along, a + 0.6 * along + 0.02 * vec2{along.y, -along.x}})
            ASSERT_EQ(face->mesh.vertices.append({uv, {}, 0}), 0);
        add_triangle(*face, 3 * t + 1, 3 * t + 2, 3 * t + 3);
    }
    ASSERT_EQ(mesh2cad_uv_mesh_build_grid(face->mesh), 0);
    const auto holds = [&](int t, const vec2 &p) {
        const auto [a, b, c] = face->mesh.triangle(t);
        const vec2 q[3] = {face->mesh.vertex(a).uv, face->mesh.vertex(b).uv, face->mesh.vertex(c).uv};
        const double sign = orient2d(q[0], q[1], q[2]);
        return sign * orient2d(p, q[1], q[2]) >= 0 && sign * orient2d(q[0], p, q[2]) >= 0 &&
               sign * orient2d(q[0], q[1], p) >= 0;
    };
    int held = 0;
    for (int i = 0; i < 20000; i++) {
        const vec2 p{any(random), any(random)};
        bool any_holds = false;
        for (int t = 1; t <= 300 && !any_holds; t++)
            any_holds = holds(t, p);
        held += any_holds;
        ASSERT_EQ(holds(mesh2cad_uv_mesh_locate(face->mesh, p), p), any_holds) << p.x << " " << p.y;
    }
    EXPECT_GT(held, 2000);
}

TEST(discrete_face, answers_far_points_and_boxes_without_width)
{
    const auto flat = [](const vec2 &) { return 0.0; };
    for (const vec2 &shape : {vec2{1, 1}, vec2{0, 1}, vec2{1, 0}, vec2{0, 0}, vec2{1e-200, 1}}) {
        const face_ptr face = sheet(3, flat);
        for (mesh2cad_discrete_vertex &v : face->mesh.vertices)
            v.uv = {shape.x * v.uv.x, shape.y * v.uv.y};
        ASSERT_EQ(mesh2cad_discrete_face_derivatives(*face), 0);
        ASSERT_EQ(mesh2cad_discrete_face_damp_curvature(*face), 0);
        for (const vec2 &p : {vec2{1e300, 0}, vec2{-INFINITY, INFINITY}, vec2{NAN, NAN}, vec2{0.5, 0.5}})
            EXPECT_GT(mesh2cad_uv_mesh_locate(face->mesh, p), 0);
        EXPECT_TRUE(std::isfinite(length(evaluate(*face, 0.5 * shape).xyz)));
    }
    mesh2cad_discrete_face empty;
    ASSERT_EQ(mesh2cad_discrete_face_derivatives(empty), 0);
    EXPECT_EQ(mesh2cad_uv_mesh_locate(empty.mesh, {0, 0}), 0);
}

TEST(discrete_face, triangle_without_area_leaves_its_neighbours_alone)
{
    const face_ptr face = sheet(10, bowl);
    const int n = face->triangles.count;
    add_triangle(*face, 49, 60, 71); // on one line
    ASSERT_EQ(mesh2cad_discrete_face_derivatives(*face), 0);
    EXPECT_EQ(length(face->triangles[n].du) + length(face->triangles[n].duu), 0);
    const face_ptr without = sheet(10, bowl);
    ASSERT_EQ(mesh2cad_discrete_face_derivatives(*without), 0);
    for (int t = 0; t < n; t++)
        EXPECT_EQ(length(face->triangles[t].duu - without->triangles[t].duu), 0);
}

TEST(discrete_face, damps_curvature_that_stands_out)
{
    const face_ptr face = sheet(12, bowl);
    for (mesh2cad_discrete_triangle &t : face->triangles)
        t.duu = {0, 0, 2};
    face->triangles[100].duu = {0, -40, 30};
    face->triangles[101].duu = {0, 0, 6}; // three times the median may stay
    face->triangles[200].dvv = {1, 0, 0}; // among zeros
    ASSERT_EQ(mesh2cad_discrete_face_damp_curvature(*face), 0);
    EXPECT_LT(length(face->triangles[100].duu - vec3{0, -1.6, 1.2}), 1e-12);
    EXPECT_EQ(face->triangles[101].duu.z, 6);
    EXPECT_EQ(face->triangles[102].duu.z, 2);
    EXPECT_EQ(length(face->triangles[200].dvv), 0);
}

TEST(discrete_face, passes_through_the_middles_of_quadratic_sides)
{
    // Two triangles with one side in common, whose middles are input vertices 5 to 8; the second one lacks a middle.
    const context_owner owner;
    input_mesh input;
    input.vertices = {{0, 0, 0},     {1, 0, 0},     {1, 1, 0},       {0, 1, 0},
                      {0.5, 0, 0.1}, {1, 0.5, 0.2}, {0.5, 0.5, 0.3}, {0.5, 1, 0.4}};
    input.triangles = {{1, 2, 3}, {1, 3, 4}};
    mesh2cad_context context;
    context.mesh = input.make(owner.context);
    ASSERT_EQ(hash_resize(context.mid_edge_vertices, 11, 0), 0);
    const int_triple sides[4] = {{1, 2, 5}, {3, 2, 6}, {1, 3, 7}, {4, 3, 8}};
    for (const auto &[a, b, middle] : sides)
        ASSERT_GT(hash_set(context.mid_edge_vertices, {a, b}, middle), 0);

    mesh2cad_discrete_face face;
    for (int v = 1; v <= 4; v++) {
        const vec3 &xyz = input.vertices[static_cast<size_t>(v - 1)];
        ASSERT_EQ(face.mesh.vertices.append({{xyz.x, xyz.y}, xyz, v}), 0);
    }
    add_triangle(face, 1, 2, 3);
    add_triangle(face, 1, 3, 4);
    ASSERT_EQ(mesh2cad_discrete_face_derivatives(face), 0);
    ASSERT_EQ(mesh2cad_discrete_face_midpoints(face, context), 0);
    EXPECT_EQ(face.midpoints.count, 4); // the shared one once
    EXPECT_NEAR(evaluate(face, {0.5, 0}).xyz.z, 0.1, 1e-12);
    EXPECT_NEAR(evaluate(face, {1, 0.5}).xyz.z, 0.2, 1e-12);
    EXPECT_NEAR(evaluate(face, {0.75, 0.5}).xyz.z, 0.275, 1e-12);
    EXPECT_NEAR(evaluate(face, {0.2, 0.7}).xyz.z, 0, 1e-12);
}

TEST(discrete_face, survives_exhausted_memory)
{
    every_allocation_fails_in_turn([] {
        const face_ptr face = face_ptr::make();
        if (!face)
            return status_no_memory;
        for (const vec2 &uv : {vec2{0, 0}, vec2{1, 0}, vec2{0, 1}})
            TRY(face->mesh.vertices.append({uv, {uv.x, uv.y, 0}, 0}));
        TRY(face->mesh.triangles.append({1, 2, 3}));
        TRY(face->triangles.append({}));
        TRY(mesh2cad_discrete_face_derivatives(*face));
        TRY(mesh2cad_discrete_face_damp_curvature(*face));
        void *copy = mesh2cad_discrete_face_clone(face.get());
        mesh2cad_discrete_face_delete(copy);
        return copy ? status_ok : status_no_memory;
    });
}

} // namespace
