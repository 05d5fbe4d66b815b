// A triangle is laid beside the patch so that its sides keep their lengths. Where it can close a gap between sides that
// are there, it takes their vertices instead, and the plane takes up the difference. Of all places for it, the one
// comes first that keeps the border of the patch short: patches grow round, and gaps close early.
#include "mesh2cad/flattening/flattening.h"

#include "foundation/geometry.h"
#include "foundation/heap_sort.h"
#include "foundation/text.h"
#include "mesh2cad/classes/classes.h"
#include "mesh2cad/flattening/flat.h"
#include "mesh2cad/import/adjacency.h"

constexpr double across_feature = 3; // so much later comes a place beyond a feature edge
constexpr double first_distortion = 0.1;

mesh2cad_class *mesh2cad_flat_class_new(mesh2cad_context &context, int capacity)
{
    constexpr int chains = 3;
    auto patch = owned<mesh2cad_planar_mesh>::make();
    if (!patch || !(patch->face = owned<mesh2cad_discrete_face>::make()) ||
        multimap_init(patch->vertex_images, capacity, capacity, chains, 1) != status_ok ||
        multimap_init(patch->edge_sides, capacity, capacity, chains, 1) != status_ok)
        return nullptr;
    mesh2cad_class *c = mesh2cad_class_add(context, mesh2cad_class_flat);
    if (c) {
        c->flat = std::move(patch);
        c->orientation = 1;
    }
    return c;
}

// ---- Geometry ----

static const vec2 &uv_of(const mesh2cad_planar_mesh &patch, int v)
{
    return patch.face->mesh.vertex(v).uv;
}

static const vec2 &third_uv(const mesh2cad_planar_mesh &patch, const mesh2cad_front_candidate &c)
{
    return c.vertices[2] ? uv_of(patch, c.vertices[2]) : c.uv;
}

static double area_of(const mesh2cad_planar_mesh &patch, const mesh2cad_front_candidate &c)
{
    return triangle_signed_area_2d(uv_of(patch, c.vertices[0]), uv_of(patch, c.vertices[1]), third_uv(patch, c));
}

// The edge of the working mesh that a side is an image of.
static int_pair edge_of(const mesh2cad_planar_mesh &patch, int_pair side)
{
    return {patch.face->mesh.vertex(side.a).vertex, patch.face->mesh.vertex(side.b).vertex};
}

bool mesh2cad_unfold_point(const vec3 corners[3], const vec2 &q0, const vec2 &q1, vec2 &q2)
{
    const vec3 base = corners[1] - corners[0], arm = corners[2] - corners[0];
    const vec2 along = q1 - q0, left{-along.y, along.x};
    const double along2 = length2(along), arm2 = length2(arm), other_arm2 = length2(corners[2] - corners[1]);
    if (!(along2 > 0) || (arm2 == 0 && other_arm2 == 0))
        return false;
    if (arm2 == 0 || other_arm2 == 0) { // anywhere but on the base
        q2 = (arm2 == 0 ? q1 : q0) + 0.5 * left;
        return true;
    }
    const double base2 = length2(base) > 0 ? length2(base) : arm2;
    const double t = dot(arm, base) / base2;
    double height2 = length2(arm - t * base);
    if (height2 == 0)
        height2 = base2 / 3;
    q2 = q0 + t * along + std::sqrt(height2 / along2) * left;
    return true;
}

// How much a triangle is stretched: from the squared lengths, in space, of the longest and the shortest image of a unit
// vector of the plane.
static double distortion_of(const mesh2cad_uv_mesh &mesh, int t)
{
    const auto [a, b, c] = mesh.triangle(t);
    const vec2 uv[3] = {mesh.vertex(a).uv, mesh.vertex(b).uv, mesh.vertex(c).uv};
    const vec3 xyz[3] = {mesh.vertex(a).xyz, mesh.vertex(b).xyz, mesh.vertex(c).xyz};
    vec3 du, dv;
    mesh2cad_triangle_uv_jacobian(uv, xyz, du, dv);
    const double e = length2(du), f = dot(du, dv), g = length2(dv);
    const double longest2 = 0.5 * (e + g + std::hypot(e - g, 2 * f));
    const double shortest2 = length2(cross(du, dv)) / longest2;
    return shortest2 > 0 ? std::max(longest2 - 1, 1 / shortest2 - 1) : INFINITY;
}

double mesh2cad_largest_distortion(const mesh2cad_context &context)
{
    constexpr double by_level[3] = {50, 2.5, 0.2};
    return by_level[std::clamp(context.settings.deformation_control_level, 0, 2)];
}

// ---- Adding to the patch ----

bool mesh2cad_face_nonmanifold_in_class(const mesh2cad_context &context, int face, const mesh2cad_class &c)
{
    for (int k = 0; k < 3; k++) {
        const mesh2cad_side own{face, k};
        int members = 0;
        for (mesh2cad_side at = mesh2cad_next_side(context, own); at.face && at != own;
             at = mesh2cad_next_side(context, at))
            members += context.face(at.face).in_class == &c;
        if (members > 1)
            return true;
    }
    return false;
}

static int add_vertex(mesh2cad_planar_mesh &patch, const vec2 &uv, const vec3 &xyz, int vertex)
{
    buffer<mesh2cad_discrete_vertex> &vertices = patch.face->mesh.vertices;
    TRY(vertices.append({uv, xyz, vertex}));
    return hash_stored(multimap_insert(patch.vertex_images, vertex, vertices.count));
}

// A side that two triangles share is listed once.
static int add_side(mesh2cad_planar_mesh &patch, int_pair side)
{
    const int_pair edge = edge_of(patch, side);
    if (multimap_find(patch.edge_sides, edge, {side.b, side.a}))
        return status_ok;
    return hash_stored(pair_multimap_insert(patch.edge_sides, edge, side));
}

static int add_triangle(mesh2cad_context &context, mesh2cad_class &c, int face, const int_triple &corners)
{
    mesh2cad_discrete_face &flat = *c.flat->face;
    TRY(flat.mesh.triangles.append(corners));
    mesh2cad_discrete_triangle triangle;
    triangle.tag = context.face(face).tag;
    triangle.face = face;
    triangle.distortion =
        flat.triangles.empty() ? first_distortion : distortion_of(flat.mesh, flat.mesh.triangles.count);
    TRY(flat.triangles.append(triangle));
    context.face(face).flat_triangle = flat.triangles.count;
    return mesh2cad_class_take(context, c, face);
}

// ---- The first triangle ----

static int place_first(mesh2cad_context &context, mesh2cad_class &c, int face, bool &placed)
{
    mesh2cad_planar_mesh &patch = *c.flat;
    const mesh2cad_working_face &f = context.face(face);
    const vec3 xyz[3] = {context.corner(f, 0), context.corner(f, 1), context.corner(f, 2)};
    vec2 uv[3];
    uv[1].x = length(xyz[1] - xyz[0]);
    if (uv[1].x == 0)
        uv[1].x = length(xyz[2] - xyz[1]);
    if (!mesh2cad_unfold_point(xyz, uv[0], uv[1], uv[2]))
        return print_text(stdout, " Error : Invalid input mesh ; all three vertices have the same coordinates\n");
    for (int k = 0; k < 3; k++)
        TRY(patch.face->mesh.vertices.append({uv[k], xyz[k], f.vertices[k]}));
    TRY(mesh2cad_overlap_begin(patch, placed));
    if (!placed) {
        patch.face->mesh.vertices.clear();
        return status_ok;
    }
    for (int k = 0; k < 3; k++) {
        patch.perimeter += length(uv_of(patch, k + 1) - uv_of(patch, (k + 1) % 3 + 1));
        TRY(hash_stored(multimap_insert(patch.vertex_images, f.vertices[k], k + 1)));
        TRY(add_side(patch, {k + 1, (k + 1) % 3 + 1}));
    }
    return add_triangle(context, c, face, {1, 2, 3});
}

// ---- Places for a triangle ----

// Notes a place, with the perimeter that the patch would have. Of the sides, the first one is there already, and so is
// the last one in a notch.
static int push(const mesh2cad_context &context, mesh2cad_planar_mesh &patch, mesh2cad_front_candidate candidate,
                bool closes_notch)
{
    const vec2 &a = uv_of(patch, candidate.vertices[0]), &b = uv_of(patch, candidate.vertices[1]),
               &c = third_uv(patch, candidate);
    const double first = length(b - a), second = length(c - b), third = length(a - c);
    candidate.weight = patch.perimeter + second - first + (closes_notch ? -third : third);
    if (!candidate.vertices[2] &&
        hash_find(context.feature_edges, edge_of(patch, {candidate.vertices[0], candidate.vertices[1]})))
        candidate.weight *= across_feature;
    return patch.front.append(candidate);
}

// The triangle in the notch between two sides that meet, which it has to run against; false when they run otherwise.
static bool notch_between(const int_pair &s, const int_pair &t, int corners[3])
{
    if (s.a == t.b && s.b != t.a) {
        corners[0] = s.a;
        corners[1] = t.a;
        corners[2] = s.b;
        return true;
    }
    return false;
}

// Places between two sides of the patch that have a vertex in common.
static int find_notches(const mesh2cad_context &context, mesh2cad_planar_mesh &patch, const mesh2cad_working_face &f)
{
    for (int k = 0; k < 3; k++)
        for (const int_pair &s : multimap_items(patch.edge_sides, f.side(k)))
            for (const int_pair &t : multimap_items(patch.edge_sides, f.side((k + 1) % 3))) {
                mesh2cad_front_candidate notch;
                if ((notch_between(s, t, notch.vertices) || notch_between(t, s, notch.vertices)) &&
                    area_of(patch, notch) > 0)
                    TRY(push(context, patch, notch, true));
            }
    return status_ok;
}

// Places between a side of the patch and a vertex that is there, and beside a side with a new vertex.
static int find_attachments(const mesh2cad_context &context, mesh2cad_planar_mesh &patch,
                            const mesh2cad_working_face &f)
{
    for (int k = 0; k < 3; k++)
        for (const int_pair &s : multimap_items(patch.edge_sides, f.side(k)))
            for (const int image : multimap_items(patch.vertex_images, f.vertices[k]))
                TRY(push(context, patch, {{s.b, s.a, image}, {}, 0}, false));
    for (int k = 0; k < 3; k++)
        for (const int_pair &s : multimap_items(patch.edge_sides, f.side(k))) {
            mesh2cad_front_candidate beside{{s.b, s.a, 0}, {}, 0};
            const mesh2cad_uv_mesh &mesh = patch.face->mesh;
            const vec3 corners[3] = {mesh.vertex(s.b).xyz, mesh.vertex(s.a).xyz, context.corner(f, k)};
            if (mesh2cad_unfold_point(corners, uv_of(patch, s.b), uv_of(patch, s.a), beside.uv))
                TRY(push(context, patch, beside, false));
        }
    return status_ok;
}

// Of two places, closing comes before opening unless it makes the border grow twice as much.
static void prefer_closing(mesh2cad_planar_mesh &patch)
{
    buffer<mesh2cad_front_candidate> &front = patch.front;
    if (front.count != 2 || front[0].vertices[2])
        return;
    const double growth = front[0].weight - patch.perimeter;
    if (growth != 0 && (front[1].weight - patch.perimeter - growth) / growth < 1)
        std::swap(front[0], front[1]);
}

// Whether a new vertex would come first although a gap can be closed: better no triangle than a slit there.
static bool would_open_slit(const mesh2cad_planar_mesh &patch)
{
    const buffer<mesh2cad_front_candidate> &front = patch.front;
    if (front.count < 2 || front[0].vertices[2])
        return false;
    return std::none_of(front.begin() + 1, front.end(), [&patch](const mesh2cad_front_candidate &other) {
        return other.vertices[2] && area_of(patch, other) < 0;
    });
}

// ---- Placing ----

static int add_candidate(mesh2cad_context &context, mesh2cad_class &c, int face,
                         const mesh2cad_front_candidate &candidate, int apex)
{
    mesh2cad_planar_mesh &patch = *c.flat;
    const int a = candidate.vertices[0], b = candidate.vertices[1];
    int third = candidate.vertices[2];
    if (!third) {
        TRY(add_vertex(patch, candidate.uv, context.vertex(apex).xyz, apex));
        third = patch.face->mesh.vertices.count;
    }
    TRY(add_side(patch, {b, third}));
    TRY(add_side(patch, {third, a}));
    patch.perimeter = candidate.weight;
    return add_triangle(context, c, face, {a, b, third});
}

// The corner of a face that isn't on an edge.
static int corner_beside(const mesh2cad_working_face &f, const int_pair &edge)
{
    for (const int v : f.vertices)
        if (v != edge.a && v != edge.b)
            return v;
    return 0;
}

int mesh2cad_face_unfold(mesh2cad_context &context, mesh2cad_class &c, int face, bool &placed)
{
    mesh2cad_planar_mesh &patch = *c.flat;
    const mesh2cad_working_face &f = context.face(face);
    placed = false;
    if (patch.face->triangles.empty())
        return place_first(context, c, face, placed);
    patch.front.clear();
    TRY(find_notches(context, patch, f));
    if (patch.front.empty())
        TRY(find_attachments(context, patch, f));
    heap_sort_by_weight(patch.front.count, patch.front.data);
    prefer_closing(patch);
    if (would_open_slit(patch))
        return status_ok;
    for (const mesh2cad_front_candidate &candidate : patch.front) {
        if (!(area_of(patch, candidate) > 0))
            continue;
        const int apex = corner_beside(f, edge_of(patch, {candidate.vertices[0], candidate.vertices[1]}));
        TRY(mesh2cad_overlap_try(patch, candidate, context.vertex(apex).xyz, placed));
        if (placed)
            return add_candidate(context, c, face, candidate, apex);
    }
    return status_ok;
}

// ---- Going back ----

// Takes the newest item from a key, and the key when that was its only one.
template <class key, class item> static void
take_back(multimap_table<key, item> &map, const std::type_identity_t<key> &k, const std::type_identity_t<item> &i)
{
    multimap_remove(map, k, i);
    const int id = multimap_key_id(map, k);
    if (id == map.keys.count() && multimap_count(map, id) == 0)
        hash_remove(map.keys, k);
}

mesh2cad_flat_snapshot mesh2cad_flat_snapshot_of(const mesh2cad_class &c)
{
    const mesh2cad_planar_mesh &patch = *c.flat;
    return {patch.face->mesh.vertices.count, patch.edge_sides.count(), patch.face->triangles.count, patch.perimeter};
}

int mesh2cad_flat_rollback(mesh2cad_context &context, mesh2cad_class &c, const mesh2cad_flat_snapshot &snapshot)
{
    mesh2cad_planar_mesh &patch = *c.flat;
    mesh2cad_uv_mesh &mesh = patch.face->mesh;
    while (patch.edge_sides.count() > snapshot.sides) {
        const int_pair side = patch.edge_sides.item(patch.edge_sides.count());
        TRY(mesh2cad_overlap_remove_side(patch, side));
        take_back(patch.edge_sides, edge_of(patch, side), side);
    }
    while (mesh.vertices.count > snapshot.vertices) {
        TRY(mesh2cad_overlap_remove_vertex(patch));
        take_back(patch.vertex_images, mesh.vertices.back().vertex, mesh.vertices.count);
        mesh.vertices.count--;
    }
    while (c.faces.count > snapshot.triangles) {
        mesh2cad_working_face &face = context.face(c.faces.back());
        face.in_class = nullptr;
        face.flat_triangle = 0;
        c.faces.count--;
    }
    mesh.triangles.count = patch.face->triangles.count = snapshot.triangles;
    patch.perimeter = snapshot.perimeter;
    return status_ok;
}
