// Keeps a growing patch from covering itself. Its vertices and sides are entered in a constrained triangulation of the
// plane around it: a side that would cross another one can't be had there.
#include "mesh2cad/flattening/flattening.h"

#include "foundation/geometry.h"

constexpr double fine_box = 1000; // half its width, in sides of a square as large as the first triangle,
constexpr double least_box = 30;  // or in longest sides of that triangle, where that is more
constexpr int max_shifts = 60;    // of the corners of a first triangle that is too thin, each twice the one before

static int constrain(d2d &d, int_pair side)
{
    return hash_stored(hash_insert(d.edges, side, {d2d_edge_soft, {0, 0, 0}}));
}

// ---- The first triangle ----

static int enter_first_triangle(mesh2cad_planar_mesh &patch, double half_box)
{
    constexpr int expected = 11; // of everything; most patches are small
    const buffer<mesh2cad_discrete_vertex> &vertices = patch.face->mesh.vertices;
    patch.overlap = d2d_new(expected, expected, expected, nullptr, nullptr);
    if (!patch.overlap)
        return status_no_memory;
    d2d &d = *patch.overlap;
    TRY(d2d_set_box(d, {-half_box, -half_box}, {half_box, half_box}));
    patch.overlap_vertices.clear();
    for (int k = 0; k < 3; k++) {
        const int v = d.vertex_count() + 1;
        TRY(d2d_set_vertex(d, v, vertices[k].uv, &vertices[k].xyz));
        TRY(patch.overlap_vertices.append(v));
    }
    for (int k = 0; k < 3; k++)
        TRY(constrain(d, {patch.overlap_vertices[k], patch.overlap_vertices[(k + 1) % 3]}));
    TRY(d2d_insert_vertices(d));
    return d2d_recover_edges(d);
}

// How two corners, counted from 0, move apart in a triangle that is too thin for the triangulation.
struct corner_shift {
    int p = 0, q = 0;
    vec2 of_p, of_q;
};

// For the corner that was rejected and the one nearer to it.
static corner_shift shift_apart(const buffer<mesh2cad_discrete_vertex> &vertices, int p)
{
    const int next = (p + 1) % 3, other = (p + 2) % 3;
    const auto distance = [&](int k) { return length(vertices[k].uv - vertices[p].uv); };
    const int q = distance(other) <= distance(next) ? other : next;
    const vec2 between = vertices[p].uv - vertices[q].uv;
    const double du = std::abs(between.x), dv = std::abs(between.y);
    return {p, q, {du + dv, du + dv}, {-2 * du - dv, -2 * dv - du}};
}

static void make_equilateral(buffer<mesh2cad_discrete_vertex> &vertices)
{
    double side = 0;
    for (int k = 0; k < 3; k++)
        side += length(vertices[(k + 1) % 3].xyz - vertices[k].xyz) / 3;
    vertices[0].uv = {0, 0};
    vertices[1].uv = {side, 0};
    vertices[2].uv = {0.5 * side, 0.5 * std::sqrt(3.0) * side};
}

int mesh2cad_overlap_begin(mesh2cad_planar_mesh &patch, bool &fits)
{
    buffer<mesh2cad_discrete_vertex> &vertices = patch.face->mesh.vertices;
    double longest = 0;
    for (int k = 0; k < 3; k++)
        longest = std::max(longest, length(vertices[(k + 1) % 3].xyz - vertices[k].xyz));
    const double area2 = length(cross(vertices[1].xyz - vertices[0].xyz, vertices[2].xyz - vertices[0].xyz));
    const double half_box = std::max(fine_box * std::sqrt(area2), least_box * longest);

    corner_shift shift;
    for (int tries = 0; tries <= max_shifts; tries++) {
        TRY(enter_first_triangle(patch, half_box));
        const d2d &d = *patch.overlap;
        fits = d.rejected_vertices.empty() && d.rejected_edges.empty() &&
               orient2d(vertices[0].uv, vertices[1].uv, vertices[2].uv) > 0; // shifts may turn it over
        if (fits)
            break;
        if (d.rejected_vertices.empty()) {
            make_equilateral(vertices);
            continue;
        }
        if (tries == 0)
            shift = shift_apart(vertices, d.rejected_vertices[0].vertex - patch.overlap_vertices[0]);
        vertices[shift.p].uv += shift.of_p;
        vertices[shift.q].uv += shift.of_q;
        shift.of_p *= 2;
        shift.of_q *= 2;
    }
    return status_ok;
}

// ---- Further triangles ----

// Enters a vertex; `entered` is its number, or 0 when there is no room for it.
static int enter_vertex(d2d &d, const vec2 &uv, const vec3 &xyz, int &entered)
{
    const int v = d.vertex_count() + 1;
    entered = 0;
    TRY(d2d_set_vertex(d, v, uv, &xyz));
    TRY(d2d_insert_vertices(d));
    if (d.rejected_vertices.empty()) {
        entered = v;
        return status_ok;
    }
    bool removed;
    return d2d_b_remove_vertex(d, v, removed);
}

int mesh2cad_overlap_try(mesh2cad_planar_mesh &patch, const mesh2cad_front_candidate &candidate, const vec3 &xyz,
                         bool &fits)
{
    d2d &d = *patch.overlap;
    fits = false;
    int corners[3];
    for (int k = 0; k < 3; k++)
        corners[k] = candidate.vertices[k] ? patch.overlap_vertices[candidate.vertices[k] - 1] : 0;
    if (!candidate.vertices[2]) {
        TRY(enter_vertex(d, candidate.uv, xyz, corners[2]));
        if (!corners[2])
            return status_ok;
    }
    int_pair added[2];
    int count = 0;
    for (const int_pair side : {int_pair{corners[1], corners[2]}, int_pair{corners[2], corners[0]}}) {
        if (hash_find(d.edges, side))
            continue;
        TRY(constrain(d, side));
        added[count++] = side;
    }
    TRY(d2d_recover_edges(d));
    fits = d.rejected_edges.empty();
    if (fits)
        return candidate.vertices[2] ? status_ok : patch.overlap_vertices.append(corners[2]);
    while (count > 0)
        TRY(d2d_b_unconstrain_edge(d, added[--count]));
    bool removed;
    return candidate.vertices[2] ? status_ok : d2d_b_remove_vertex(d, corners[2], removed);
}

// ---- Back again ----

int mesh2cad_overlap_remove_vertex(mesh2cad_planar_mesh &patch)
{
    const int v = patch.overlap_vertices.back();
    patch.overlap_vertices.count--;
    bool removed;
    return d2d_b_remove_vertex(*patch.overlap, v, removed);
}

int mesh2cad_overlap_remove_side(mesh2cad_planar_mesh &patch, int_pair side)
{
    const int_vector &at = patch.overlap_vertices;
    return d2d_b_unconstrain_edge(*patch.overlap, {at[side.a - 1], at[side.b - 1]});
}
