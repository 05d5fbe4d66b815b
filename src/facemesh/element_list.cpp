// Elements out of and into the working mesh: the output list, in which quadrangles appear as such, and the import of a
// structured grid into the boundary mesh.
#include "facemesh/mesh2d.h"

#include "facemesh/metric_length.h"

#include <utility>

// ---- Output ----

// The patch_region_ of an element, from the regions and marks of its triangles.
static uint32_t element_kind(const mesh2d &mesh, const mesh2d_triangle &t, const mesh2d_triangle &s)
{
    // One half outside is enough to put the whole element outside, and the layer mark in turn goes
    // before the region. A lone triangle is passed as both arguments.
    if (!in_domain(mesh, t) || !in_domain(mesh, s))
        return patch_region_outside;
    if (t.mark == mesh2d_mark_layer || s.mark == mesh2d_mark_layer)
        return patch_region_layer;
    // Only the first triangle's region counts. For a quadrangle that is the half with the lower
    // number.
    return t.region == mesh2d_region_second ? patch_region_second : patch_region_inside;
}

// Fills a new list and hands it to the mesh only at the end, so a failure on the way leaves the
// mesh with the list it had.
int mesh2d_build_quad_list(mesh2d &mesh)
{
    owned<mesh2d_quad_list> list = owned<mesh2d_quad_list>::make();
    if (!list)
        return status_no_memory;
    // One entry per triangle is the upper bound, as a pair takes one entry for two.
    TRY(list->entries.reserve_exact(mesh.triangle_count));
    const bool pairs = !mesh.generate_rectangle_triangles;
    for (int i = 1; i <= mesh.triangle_count; i++) {
        const mesh2d_triangle &t = mesh.triangles[i];
        if (!is_live(t))
            continue;
        mesh2d_quad_entry entry;
        const int s = pairs ? partner(t) : 0;
        // The pairing must be mutual. A triangle whose partner does not point back is listed as a
        // triangle.
        if (s && partner(mesh.triangles[s]) == i) {
            const mesh2d_triangle &other = mesh.triangles[s];
            if (s < i)
                continue; // listed with the other half
            // The corner k lies opposite the shared edge, so the other half's far corner goes
            // between the two ends of that edge. An imported quadrangle v0 v1 v2 v3 comes out as
            // v1 v2 v3 v0, the same cycle.
            const int k = partner_edge(t);
            entry = {4,
                     {t.vertices[k], t.vertices[next_corner(k)], other.vertices[partner_edge(other)],
                      t.vertices[previous_corner(k)]},
                     element_kind(mesh, t, other)};
            list->quadrangle_count++;
        } else {
            entry = {3, {t.vertices[0], t.vertices[1], t.vertices[2], 0}, element_kind(mesh, t, t)};
            list->triangle_count++;
        }
        TRY(list->entries.append(entry));
    }
    mesh.quads = std::move(list);
    return status_ok;
}

// ---- Import ----

struct grid_element {
    int count; // 3 or 4
    int vertices[4];
};

// Reads the elements with their vertices as points of the mesh, all turned when the grid runs clockwise.
static int read_elements(const mesh2d &mesh, int triangles, int quadrangles, buffer<grid_element> &elements)
{
    orvel_mesh *grid = mesh.imported_mesh;
    TRY(elements.reserve_exact(triangles + quadrangles));
    // The sign of the sum decides for the grid as a whole; single elements are not turned on their
    // own.
    double area = 0;
    for (int i = 0; i < triangles + quadrangles; i++) {
        grid_element element = {i < triangles ? 3 : 4, {0, 0, 0, 0}};
        int *v = element.vertices;
        if (i < triangles)
            TRY(orvel_mesh_get_triangle_vertices(grid, i + 1, v));
        else
            TRY(orvel_mesh_get_quadrangle_vertices(grid, i + 1 - triangles, v));
        for (int k = 0; k < element.count; k++) {
            // Grid vertex n is point n + mesh2d_box_corners. The check refuses numbers below 1 and
            // points not yet added, so import_points has to run first.
            v[k] += mesh2d_box_corners;
            if (v[k] <= mesh2d_box_corners || v[k] > mesh.point_count)
                return status_error;
        }
        area += signed_area(mesh, v[0], v[1], v[2]);
        if (element.count == 4)
            area += signed_area(mesh, v[0], v[2], v[3]);
        TRY(elements.append(element));
    }
    if (area < 0)
        for (grid_element &element : elements)
            std::swap(element.vertices[1], element.vertices[element.count - 1]);
    return status_ok;
}

// Takes the triangles of the domain away, and keeps the kinds of their constrained edges.
static int clear_domain(mesh2d &mesh, pair_map &kinds)
{
    for (int i = 1; i <= mesh.triangle_count; i++) {
        mesh2d_triangle &t = mesh.triangles[i];
        if (!in_domain(mesh, t))
            continue;
        for (int k = 0; k < 3; k++)
            if (t.kinds[k])
                TRY(hash_stored(
                    hash_set(kinds, {t.vertices[next_corner(k)], t.vertices[previous_corner(k)]}, t.kinds[k])));
        // Comes after the edges are stored, since corner 0 is an end of two of them.
        t.vertices[0] = 0;
    }
    return status_ok;
}

// Adds the grid's points after the boundary's, which the mesh has already.
static int import_points(mesh2d &mesh, int count)
{
    mesh.base_point_count = mesh.point_count;
    // Takes the grid's first vertices to be the boundary's, in the same order. With 10 boundary
    // points the loop starts at vertex 11, which becomes point 11 + mesh2d_box_corners.
    for (int i = mesh.point_count - mesh2d_box_corners + 1; i <= count; i++) {
        double uvw[3];
        vec3 xyz;
        mesh2d_size size;
        TRY(orvel_mesh_get_vertex_coordinates(mesh.imported_mesh, i, uvw));
        const vec2 uv = to_normalised(mesh, {uvw[0], uvw[1]});
        // Must precede mesh2d_surface_point, which gets no place of its own and works from what is
        // left in mesh.eval.
        TRY(mesh2d_metric_at_uv(mesh, mesh.eval, uv, nullptr, size));
        TRY(mesh2d_surface_point(mesh.eval, xyz));
        int id = 0;
        TRY(mesh2d_add_point(mesh, uv, xyz, id));
        mesh.points[id].flags = mesh2d_point_inserted;
        mesh2d_set_size(mesh, id, size);
    }
    return status_ok;
}

// Adds the elements, for which there is room, with the kinds of the edges that were there before.
static void add_elements(mesh2d &mesh, const buffer<grid_element> &elements, const pair_map &kinds)
{
    const int region = mesh.flags & mesh2d_second_region ? mesh2d_region_second : mesh2d_region_inside;
    const auto add = [&](int a, int b, int c) -> mesh2d_triangle & {
        const int id = mesh2d_add_triangle(mesh, a, b, c);
        mesh2d_triangle &t = mesh.triangles[id];
        t.region = region & 3;
        for (int k = 0; k < 3; k++) {
            mesh.points[t.vertices[k]].triangle = id;
            const int *kind = hash_value(kinds, {t.vertices[next_corner(k)], t.vertices[previous_corner(k)]});
            t.kinds[k] = kind ? static_cast<uint8_t>(*kind) : mesh2d_kind_none;
        }
        return t;
    };
    for (const grid_element &element : elements) {
        const int *v = element.vertices;
        // This reference is still used after the second add, so the triangle array must not move
        // in between; mesh2d_import_mesh reserves the room beforehand.
        mesh2d_triangle &first = add(v[0], v[1], v[2]);
        if (element.count == 3)
            continue;
        mesh2d_triangle &second = add(v[0], v[2], v[3]);
        constexpr int across_first = 1, across_second = 2; // the diagonal v0-v2 lies opposite the corners v1 and v3
        // The pair field holds the number of the shared edge plus one, not the other triangle.
        first.pair = across_first + 1;
        second.pair = across_second + 1;
        // The map may hold a kind for an old edge between v0 and v2; inside a quadrangle it must
        // not constrain the diagonal.
        first.kinds[across_first] = second.kinds[across_second] = mesh2d_kind_none;
    }
}

// The order matters: points before the elements that refer to them, and elements read before the
// domain is cleared, so that a bad vertex number is found while the old triangles still stand.
int mesh2d_import_mesh(mesh2d &mesh)
{
    orvel_mesh *grid = mesh.imported_mesh;
    if (!grid)
        return status_error;
    int points = 0, triangles = 0, quadrangles = 0;
    TRY(orvel_mesh_get_vertex_count(grid, &points));
    TRY(orvel_mesh_get_triangle_count(grid, &triangles));
    TRY(orvel_mesh_get_quadrangle_count(grid, &quadrangles));
    // Each quadrangle becomes two triangles: 10 triangles and 20 quadrangles need 50.
    TRY(mesh2d_reserve(mesh, points + mesh2d_box_corners, triangles + 2 * quadrangles));

    const owned<pair_map> kinds = hash_new<pair_map>(mesh.edges.count(), mesh.edges.count());
    buffer<grid_element> elements;
    if (!kinds)
        return status_no_memory;
    TRY(import_points(mesh, points));
    TRY(read_elements(mesh, triangles, quadrangles, elements));
    TRY(clear_domain(mesh, *kinds));
    add_elements(mesh, elements, *kinds);
    // The neighbour links date from before the domain's triangles were replaced.
    mesh.flags &= ~mesh2d_neighbours_valid;
    TRY(mesh2d_build_neighbours(mesh));
    return mesh2d_compact(mesh);
}
