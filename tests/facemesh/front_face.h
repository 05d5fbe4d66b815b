// Faces to mesh: an analytic surface, a size or a metric over it, and a boundary divided as the size asks.
#pragma once

#include "facemesh/triangles/boundary.h"
#include "facemesh/triangles/front.h"
#include "facemesh/triangles/optimise.h"
#include "support/mesh2d_check.h"
#include "support/mesh_check.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <map>
#include <set>

inline void set_vector(double *out, const vec3 &value)
{
    for (int i = 0; out && i < 3; i++)
        out[i] = value[i];
}

// A plane whose parameter lines cross at an angle of 63 degrees.
inline int skewed_plane(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                        double dvv[3], void *)
{
    set_vector(xyz, {uv[0] + 0.5 * uv[1], uv[1], 0});
    set_vector(du, {1, 0, 0});
    set_vector(dv, {0.5, 1, 0});
    set_vector(duu, {});
    set_vector(duv, {});
    set_vector(dvv, {});
    return 0;
}

// A surface of revolution: radius and height as functions of v, with their first and second derivatives.
struct test_profile {
    double r, z, dr, dz, ddr, ddz;
};

template <test_profile (*profile)(double v)> int revolved_surface(const double uv[2], double xyz[3], double du[3],
                                                                  double dv[3], double duu[3], double duv[3],
                                                                  double dvv[3], void *)
{
    const double c = std::cos(uv[0]), s = std::sin(uv[0]);
    const test_profile p = profile(uv[1]);
    set_vector(xyz, {p.r * c, p.r * s, p.z});
    set_vector(du, {-p.r * s, p.r * c, 0});
    set_vector(dv, {p.dr * c, p.dr * s, p.dz});
    set_vector(duu, {-p.r * c, -p.r * s, 0});
    set_vector(duv, {-p.dr * s, p.dr * c, 0});
    set_vector(dvv, {p.ddr * c, p.ddr * s, p.ddz});
    return 0;
}

// Radius 1; longitude and latitude, or angle and height.
inline test_profile sphere_profile(double v)
{
    const double c = std::cos(v), s = std::sin(v);
    return {c, s, -s, c, -c, -s};
}
inline test_profile cylinder_profile(double v)
{
    return {1, v, 0, 1, 0, 0};
}
inline test_profile torus_profile(double v) // radii 3 and 1
{
    const double c = std::cos(v), s = std::sin(v);
    return {3 + c, s, -s, c, -c, -s};
}

struct test_face {
    orvel_cad_surface_fn surface = plane_surface;
    std::function<double(const vec2 &uv)> size = [](const vec2 &) { return 0.1; };
    std::function<aniso_metric(const vec2 &uv)> metric{}; // instead of the size when there is one
    std::vector<test_loop> loops{};
};

inline void add_side(test_loop &loop, const vec2 &from, const vec2 &to, int count)
{
    for (int i = 0; i < count; i++)
        loop.points.push_back(from + (to - from) * (static_cast<double>(i) / count));
}

// A rectangle with that many edges along its lower, right, upper and left side.
inline test_loop rectangle(const vec2 &low, const vec2 &high, int lower, int right, int upper, int left)
{
    test_loop loop;
    add_side(loop, low, {high.x, low.y}, lower);
    add_side(loop, {high.x, low.y}, high, right);
    add_side(loop, high, {low.x, high.y}, upper);
    add_side(loop, {low.x, high.y}, low, left);
    return loop;
}

// The unit square without its upper right quarter, with n edges along its long sides.
inline test_loop l_shape(int n)
{
    const vec2 corners[] = {{0, 0}, {1, 0}, {1, 0.5}, {0.5, 0.5}, {0.5, 1}, {0, 1}};
    test_loop loop;
    for (int i = 0; i < 6; i++)
        add_side(loop, corners[i], corners[(i + 1) % 6], i == 0 || i == 5 ? n : n / 2);
    return loop;
}

// The unit square with n edges a side, and the size to match.
inline test_face square_face(int n)
{
    return {plane_surface, [n](const vec2 &) { return 1.0 / n; }, {}, {rectangle({0, 0}, {1, 1}, n, n, n, n)}};
}

// A piece of a sphere, up to a latitude.
inline test_face sphere_face(double size, double width, double low, double high)
{
    const auto count = [size](double length) { return std::max(1, static_cast<int>(length / size + 0.5)); };
    const int side = count(high - low);
    return {
        revolved_surface<sphere_profile>,
        [size](const vec2 &) { return size; },
        {},
        {rectangle({0, low}, {width, high}, count(width * std::cos(low)), side, count(width * std::cos(high)), side)}};
}

inline int test_face_size(mesh2d_surface_eval &at, double *size, void *data)
{
    const test_face &face = *static_cast<const test_face *>(data);
    if (!face.metric) {
        *size = face.size(at.uv);
        return 0;
    }
    const aniso_metric metric = face.metric(at.uv);
    std::copy(metric.data(), metric.data() + 10, size);
    return 0;
}

// The face with its boundary triangulated and classified, ready for the frontal generation. The face must stay.
inline int start_face(test_face &face, owned<mesh2d> &mesh)
{
    mesh = make_domain(face.loops, nullptr);
    if (!mesh)
        return status_no_memory;
    mesh->eval.surface = face.surface;
    mesh->size = test_face_size;
    mesh->size_data = &face;
    mesh->flags |= face.metric ? mesh2d_anisotropic : 0;
    TRY(mesh2d_reserve(*mesh, 0, 0));
    for (int p = 5; p <= mesh->point_count; p++) {
        const vec2 uv = to_real(*mesh, mesh->points[p].uv);
        TRY(face.surface(uv.data(), mesh->points[p].xyz.data(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr));
    }
    TRY(mesh2d_insert_boundary_points(*mesh));
    TRY(mesh2d_recover_boundary_edges(*mesh, nullptr));
    return mesh2d_classify_domain(*mesh);
}

inline mesh_facts measure_face(const mesh2d &mesh)
{
    orvel_context *context = orvel_context_new();
    std::string faults;
    const mesh_facts facts = measure_mesh(export_mesh2d(context, mesh), nullptr, faults);
    EXPECT_EQ(faults, "");
    orvel_context_delete(context);
    return facts;
}

// The metric lengths of the edges inside the domain and on its border, with their ends.
struct measured_edge {
    int a, b;
    double length;
    int triangles;
};
inline std::vector<measured_edge> measure_edges(mesh2d &mesh)
{
    std::map<std::pair<int, int>, int> uses;
    for (int t = 1; t <= mesh.triangle_count; t++)
        if (const int *v = mesh.triangles[t].vertices; in_domain(mesh, mesh.triangles[t]))
            for (int k = 0; k < 3; k++)
                uses[std::minmax(v[k], v[next_corner(k)])]++;
    std::vector<measured_edge> edges;
    for (const auto &[ends, count] : uses) {
        const auto [a, b] = ends;
        mesh2d_size size_a, size_b;
        double length = 0;
        EXPECT_EQ(mesh2d_vertex_size(mesh, a, size_a), 0);
        EXPECT_EQ(mesh2d_vertex_size(mesh, b, size_b), 0);
        EXPECT_EQ(mesh2d_length_3d(mesh, mesh.points[a].xyz, size_a, mesh.points[b].xyz, size_b, length), 0);
        edges.push_back({a, b, length, count});
    }
    return edges;
}

inline double part_within(const std::vector<measured_edge> &edges, double low, double high)
{
    double count = 0;
    for (const measured_edge &e : edges)
        count += e.length >= low && e.length <= high;
    return count / static_cast<double>(edges.size());
}

// The part of the vertices off the border that have six neighbours.
inline double regular_part(const std::vector<measured_edge> &edges)
{
    std::map<int, int> neighbours;
    std::set<int> border;
    for (const measured_edge &e : edges)
        for (int v : {e.a, e.b}) {
            neighbours[v]++;
            if (e.triangles == 1)
                border.insert(v);
        }
    double regular = 0, inner = 0;
    for (const auto &[v, count] : neighbours)
        if (!border.count(v)) {
            inner++;
            regular += count == 6;
        }
    return regular / inner;
}
