// The derivatives of a surface made of triangles. The first ones are constant on a triangle. Their means at the
// vertices, interpolated over the triangle, give the second ones, which are as noisy as the mesh is rough.
#include "foundation/geometry.h"
#include "foundation/int_vector.h"
#include "mesh2cad/flattening/discrete_face.h"

constexpr double outlier = 3;           // times the median around a triangle
constexpr int triangles_a_corner = 100; // that the median looks at: the tip of a cone has thousands

void mesh2cad_triangle_uv_jacobian(const vec2 uv[3], const vec3 xyz[3], vec3 &du, vec3 &dv)
{
    const vec2 b = uv[1] - uv[0], c = uv[2] - uv[0];
    const vec3 to_b = xyz[1] - xyz[0], to_c = xyz[2] - xyz[0];
    const double area = cross(b, c);
    du = (c.y * to_b - b.y * to_c) / area;
    dv = (b.x * to_c - c.x * to_b) / area;
    if (!std::isfinite(length2(du) + length2(dv)))
        du = dv = {};
}

// ---- Second derivatives ----

struct vertex_jacobian {
    double weight = 0;
    vec3 du, dv;
};

static vec2 uv_of(const mesh2cad_discrete_face &face, int v)
{
    return face.mesh.vertex(v).uv;
}

// The means of the triangles around every vertex, by their areas in the plane.
static int vertex_jacobians(const mesh2cad_discrete_face &face, buffer<vertex_jacobian> &at_vertices)
{
    TRY(at_vertices.resize(face.mesh.vertices.count));
    for (int t = 0; t < face.triangles.count; t++) {
        const auto [a, b, c] = face.mesh.triangles[t];
        const double area = std::abs(triangle_signed_area_2d(uv_of(face, a), uv_of(face, b), uv_of(face, c)));
        for (const int v : {a, b, c}) {
            vertex_jacobian &at = at_vertices[v - 1];
            at.weight += area;
            at.du += area * face.triangles[t].du;
            at.dv += area * face.triangles[t].dv;
        }
    }
    for (vertex_jacobian &at : at_vertices) {
        at.du = at.weight > 0 ? at.du / at.weight : vec3();
        at.dv = at.weight > 0 ? at.dv / at.weight : vec3();
    }
    return status_ok;
}

int mesh2cad_discrete_face_derivatives(mesh2cad_discrete_face &face)
{
    TRY(mesh2cad_uv_mesh_build_grid(face.mesh));
    for (int t = 0; t < face.triangles.count; t++) {
        const auto [a, b, c] = face.mesh.triangles[t];
        const vec2 uv[3] = {uv_of(face, a), uv_of(face, b), uv_of(face, c)};
        const vec3 xyz[3] = {face.mesh.vertex(a).xyz, face.mesh.vertex(b).xyz, face.mesh.vertex(c).xyz};
        mesh2cad_triangle_uv_jacobian(uv, xyz, face.triangles[t].du, face.triangles[t].dv);
    }
    buffer<vertex_jacobian> at;
    TRY(vertex_jacobians(face, at));
    for (int t = 0; t < face.triangles.count; t++) {
        const auto [a, b, c] = face.mesh.triangles[t];
        const vec2 uv[3] = {uv_of(face, a), uv_of(face, b), uv_of(face, c)};
        const vec3 du[3] = {at[a - 1].du, at[b - 1].du, at[c - 1].du},
                   dv[3] = {at[a - 1].dv, at[b - 1].dv, at[c - 1].dv};
        vec3 dudv, dvdu;
        mesh2cad_triangle_uv_jacobian(uv, du, face.triangles[t].duu, dudv);
        mesh2cad_triangle_uv_jacobian(uv, dv, dvdu, face.triangles[t].dvv);
        face.triangles[t].duv = 0.5 * (dudv + dvdu);
    }
    return status_ok;
}

// ---- Damping ----

// The triangles at every vertex: those of vertex v stand from starts[v] on, up to starts[v + 1].
struct vertex_triangles {
    int_vector starts, triangles;
};

static int list_vertex_triangles(const mesh2cad_uv_mesh &mesh, vertex_triangles &at)
{
    TRY(at.starts.resize(mesh.vertices.count + 2));
    TRY(at.triangles.resize(3 * mesh.triangles.count));
    for (const auto &[a, b, c] : mesh.triangles)
        for (const int v : {a, b, c})
            at.starts[v]++;
    for (int v = 1; v < at.starts.count; v++)
        at.starts[v] += at.starts[v - 1];
    for (int t = mesh.triangles.count; t >= 1; t--) {
        const auto &[a, b, c] = mesh.triangle(t);
        for (const int v : {a, b, c})
            at.triangles[--at.starts[v]] = t;
    }
    return status_ok;
}

// Walks from a triangle to those around it, and to those around them.
struct two_rings {
    const mesh2cad_uv_mesh &mesh;
    vertex_triangles at;
    int_vector seen_vertices, seen_triangles; // by number: the triangle from which they were seen last
    int_vector found;

    // Adds the triangles at a vertex that were not seen yet.
    int add_around(int v, int from)
    {
        if (seen_vertices[v] == from)
            return status_ok;
        seen_vertices[v] = from;
        const int end = std::min(at.starts[v + 1], at.starts[v] + triangles_a_corner);
        for (int i = at.starts[v]; i < end; i++) {
            const int t = at.triangles[i];
            if (seen_triangles[t] == from)
                continue;
            seen_triangles[t] = from;
            TRY(found.append(t));
        }
        return status_ok;
    }

    // Finds the triangle itself and those around.
    int find(int t)
    {
        found.clear();
        seen_triangles[t] = t;
        TRY(found.append(t));
        for (int ring = 0, next = 0; ring < 2; ring++) {
            for (const int end = found.count; next < end; next++) {
                const auto [a, b, c] = mesh.triangle(found[next]);
                for (const int v : {a, b, c})
                    TRY(add_around(v, t));
            }
        }
        return status_ok;
    }
};

// What a vector is divided by, so that it isn't longer than the median of the lengths around it allows.
static double damping(buffer<double> &lengths, double own)
{
    double *middle = lengths.begin() + lengths.count / 2;
    std::nth_element(lengths.begin(), middle, lengths.end());
    const double ratio = own / *middle;
    return ratio > outlier ? ratio : 1;
}

int mesh2cad_discrete_face_damp_curvature(mesh2cad_discrete_face &face)
{
    constexpr vec3 mesh2cad_discrete_triangle::*quantities[3] = {
        &mesh2cad_discrete_triangle::duu, &mesh2cad_discrete_triangle::duv, &mesh2cad_discrete_triangle::dvv};
    buffer<vec3> before; // the three lengths of each triangle
    TRY(before.reserve_exact(face.triangles.count));
    for (const mesh2cad_discrete_triangle &t : face.triangles)
        TRY(before.append({length(t.duu), length(t.duv), length(t.dvv)}));

    two_rings around{face.mesh, {}, {}, {}, {}};
    TRY(list_vertex_triangles(face.mesh, around.at));
    TRY(around.seen_vertices.resize(face.mesh.vertices.count + 1));
    TRY(around.seen_triangles.resize(face.triangles.count + 1));
    buffer<double> lengths;
    for (int t = 1; t <= face.triangles.count; t++) {
        TRY(around.find(t));
        for (int k = 0; k < 3; k++) {
            lengths.clear();
            for (const int other : around.found)
                TRY(lengths.append(before[other - 1][k]));
            vec3 &own = face.triangles[t - 1].*quantities[k];
            own = own / damping(lengths, before[t - 1][k]);
        }
    }
    return status_ok;
}
