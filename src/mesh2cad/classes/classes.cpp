#include "mesh2cad/classes/classes.h"

#include "foundation/geometry.h"

// ---- Planes ----

mesh2cad_plane mesh2cad_plane_through(const vec3 &normal, const vec3 &point)
{
    mesh2cad_plane plane;
    const vec3 n = plane.n = normal / length(normal);
    plane.d = dot(n, point);
    const double across2 = n.x * n.x + n.y * n.y;
    if (across2 < 1e-30) {
        plane.e1 = {1, 0, 0};
        plane.e2 = {0, 1, 0};
        return plane;
    }
    const vec3 e1{n.y, -n.x, 0}, e2{n.x * n.z, n.y * n.z, -across2};
    plane.e1 = e1 / length(e1);
    plane.e2 = e2 / length(e2);
    return plane;
}

int mesh2cad_fit_plane(const vec3 &a, const vec3 &b, const vec3 &c, mesh2cad_plane &plane)
{
    constexpr double flat = 1e-12; // area against the square of the longest side
    const vec3 n = cross(c - a, b - a);
    const double longest2 = std::max({length2(b - a), length2(c - b), length2(a - c)});
    if (!(length(n) > flat * longest2))
        return status_error;
    plane = mesh2cad_plane_through(n, a);
    return status_ok;
}

int mesh2cad_turn_in_plane(const mesh2cad_context &context, const mesh2cad_working_face &face,
                           const mesh2cad_plane &plane)
{
    vec2 uv[3];
    for (int k = 0; k < 3; k++)
        uv[k] = plane.uv(context.corner(face, k));
    return orient2d(uv[0], uv[1], uv[2]) < 0 ? -1 : 1;
}

// ---- Classes ----

int mesh2cad_class_take(mesh2cad_context &context, mesh2cad_class &c, int face)
{
    TRY(c.faces.append(face));
    mesh2cad_working_face &f = context.face(face);
    f.in_class = &c;
    if (c.faces.count == 1)
        f.flags |= mesh2cad_face_owns_class;
    return status_ok;
}

mesh2cad_class *mesh2cad_class_new(mesh2cad_context &context, int face)
{
    mesh2cad_class *c = mesh2cad_class_add(context, mesh2cad_class_plane);
    if (!c)
        return nullptr;
    if (mesh2cad_class_take(context, *c, face) != status_ok) {
        mesh2cad_class_delete(context, c);
        return nullptr;
    }
    const mesh2cad_working_face &f = context.face(face);
    if (mesh2cad_fit_plane(context.corner(f, 0), context.corner(f, 1), context.corner(f, 2), c->plane) == status_ok)
        c->orientation = mesh2cad_turn_in_plane(context, f, c->plane);
    else
        c->type = mesh2cad_class_unfitted;
    return c;
}

// ---- Required elements ----

// Fixes the corners and sides of a face.
static int hold(mesh2cad_context &context, int face)
{
    const mesh2cad_working_face &f = context.face(face);
    for (int k = 0; k < 3; k++) {
        context.vertex(f.vertices[k]).flags |= mesh2cad_vertex_corner;
        TRY(hash_stored(hash_insert(context.required_face_sides, f.side(k))));
    }
    return status_ok;
}

int mesh2cad_required_classes(mesh2cad_context &context)
{
    if (context.required_face_count == 0)
        return status_ok;
    TRY(hash_resize(context.required_face_sides, context.required_face_count + 1, 0));
    for (int f = 1; f <= context.faces.count; f++) {
        if (!(context.face(f).flags & mesh2cad_face_required) || context.face(f).in_class)
            continue;
        mesh2cad_class *c = mesh2cad_class_new(context, f);
        if (!c)
            return status_no_memory;
        TRY(hold(context, f));
        if (const int partner = mesh2cad_other_half(context, f)) {
            TRY(mesh2cad_class_take(context, *c, partner));
            TRY(hold(context, partner));
        }
    }
    return status_ok;
}
