// The surface that a flattened patch spans between its vertices, and copies of it.
#include "mesh2cad/flattening/discrete_face.h"

#include "mesh2cad/mesh2cad.h"

// ---- Evaluation ----

struct triangle_corners {
    vec2 uv[3];
    vec3 xyz[3];
};

static triangle_corners corners_of(const mesh2cad_uv_mesh &mesh, int t)
{
    const int_triple &triangle = mesh.triangle(t);
    const mesh2cad_discrete_vertex &a = mesh.vertex(triangle.a), &b = mesh.vertex(triangle.b),
                                   &c = mesh.vertex(triangle.c);
    return {{a.uv, b.uv, c.uv}, {a.xyz, b.xyz, c.xyz}};
}

// The weights of the corners at a point; the first has all in a triangle without area.
static vec3 barycentric(const vec2 uv[3], const vec2 &p)
{
    const vec2 to_b = uv[1] - uv[0], to_c = uv[2] - uv[0], to_p = p - uv[0];
    const double area = cross(to_b, to_c);
    if (area == 0)
        return {1, 0, 0};
    // Each weight is a ratio of areas. For corners (0,0), (1,0), (0,1) and the point (0.25, 0.5)
    // the weights are 0.25, 0.25 and 0.5. Outside the triangle some turn negative, which continues
    // its plane beyond the border.
    const double b = cross(to_p, to_c) / area, c = cross(to_b, to_p) / area;
    return {1 - b - c, b, c};
}

// On the flat triangle, or on the curved one that goes through the middles of its sides when it has them all.
static vec3 place_at(const mesh2cad_discrete_face &face, int t, const vec2 &p)
{
    const auto [uv, xyz] = corners_of(face.mesh, t);
    const vec3 w = barycentric(uv, p);
    const int *middles = face.triangles[t - 1].midpoints;
    // One side without a midpoint makes the whole triangle flat.
    if (!middles[0] || !middles[1] || !middles[2])
        return xyz[0] + w.y * (xyz[1] - xyz[0]) + w.z * (xyz[2] - xyz[0]);
    vec3 place;
    for (int k = 0; k < 3; k++) {
        const int next = (k + 1) % 3;
        // The control point is chosen so that the curve passes through the midpoint, not just near
        // it. For ends 0 and 2 and midpoint 1.5 it is 2, and halfway the curve gives 0.25 * 0 +
        // 0.25 * 2 + 0.5 * 2 = 1.5.
        const vec3 control = 2 * face.midpoints[middles[k] - 1] - 0.5 * (xyz[k] + xyz[next]);
        // Over the three rounds the factors add up to the square of w.x + w.y + w.z, which is 1,
        // so the place moves along with the corners and midpoints.
        place += w[k] * w[k] * xyz[k] + 2 * w[k] * w[next] * control;
    }
    return place;
}

static void write(const vec3 &value, double *out)
{
    // Callers pass null for the derivatives that they don't want.
    if (out)
        std::copy_n(value.data(), 3, out);
}

int mesh2cad_flat_face_eval(const double uv[2], double *xyz, double *du, double *dv, double *duu, double *duv,
                            double *dvv, void *data)
{
    const mesh2cad_discrete_face &face = *static_cast<const mesh2cad_discrete_face *>(data);
    const vec2 p{uv[0], uv[1]};
    const int t = mesh2cad_uv_mesh_locate(face.mesh, p);
    if (!t)
        return status_error;
    if (xyz)
        write(place_at(face, t, p), xyz);
    // Derivatives are stored per triangle and constant over it, also where midpoints bend the
    // place. They jump from one triangle to the next.
    const mesh2cad_discrete_triangle &triangle = face.triangles[t - 1];
    write(triangle.du, du);
    write(triangle.dv, dv);
    write(triangle.duu, duu);
    write(triangle.duv, duv);
    write(triangle.dvv, dvv);
    return status_ok;
}

// ---- Quadratic inputs ----

int mesh2cad_discrete_face_midpoints(mesh2cad_discrete_face &face, const mesh2cad_context &context)
{
    int_map slots; // midpoints by the vertex of the input that they are
    TRY(hash_resize(slots, std::max(face.triangles.count, 1), face.triangles.count));
    // Slots of the new map must match places in this buffer, so both start empty.
    face.midpoints.clear();
    for (int t = 1; t <= face.triangles.count; t++) {
        const int_triple &triangle = face.mesh.triangle(t);
        // The map of midpoints is keyed by vertices of the working mesh, not of the patch. Patch
        // vertices on two banks of a cut that stand for the same vertex thus find the same
        // midpoint.
        const int corners[3] = {face.mesh.vertex(triangle.a).vertex, face.mesh.vertex(triangle.b).vertex,
                                face.mesh.vertex(triangle.c).vertex};
        for (int k = 0; k < 3; k++) {
            const int *middle = hash_value(context.mid_edge_vertices, {corners[k], corners[(k + 1) % 3]});
            if (!middle)
                continue;
            const int slot = hash_set(slots, *middle, 0);
            TRY(hash_stored(slot));
            face.triangles[t - 1].midpoints[k] = slot;
            // A midpoint seen before returns its old slot. The first side stores slot 1 while the
            // buffer is empty and appends; a neighbour sharing that side gets 1 again and appends
            // nothing.
            if (slot <= face.midpoints.count)
                continue;
            vec3 xyz;
            TRY(orvel_mesh_get_vertex_coordinates(context.mesh, *middle, xyz.data()));
            TRY(face.midpoints.append(xyz));
        }
    }
    return status_ok;
}

// ---- Copies ----

static int copy_face(mesh2cad_discrete_face &copy, const mesh2cad_discrete_face &face)
{
    // A failure leaves the copy half filled; the clone function then discards it.
    TRY(copy.mesh.copy_from(face.mesh));
    TRY(copy.triangles.copy_from(face.triangles));
    TRY(copy.midpoints.copy_from(face.midpoints));
    return copy.origins.copy_from(face.origins);
}

void *mesh2cad_discrete_face_clone(void *face)
{
    owned<mesh2cad_discrete_face> copy = face ? owned<mesh2cad_discrete_face>::make() : nullptr;
    if (copy && copy_face(*copy, *static_cast<const mesh2cad_discrete_face *>(face)) != status_ok)
        copy.reset();
    // The caller now owns the copy and gives it back through mesh2cad_discrete_face_delete. A null
    // face gives null as well, not only a lack of memory.
    return copy.release();
}

void mesh2cad_discrete_face_delete(void *face)
{
    // The temporary owner takes over the raw pointer and frees the face with all its buffers.
    owned<mesh2cad_discrete_face>(static_cast<mesh2cad_discrete_face *>(face)).reset();
}
