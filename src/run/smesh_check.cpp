// The checks read the mesh as its users do, record by record; none changes it.

#include "run/smesh_check.h"

#include "foundation/geometry.h"
#include "foundation/surface_inverse.h"
#include "run/smesh_export.h"
#include "run/smesh_setup.h"
#include "run/smesh_shape.h"

#include <algorithm>

constexpr int most_faults = 20;
constexpr double quality_tolerance = 1e-5; // of single precision
constexpr double normal_tolerance = 1e-9;
constexpr double area_tolerance = 1e-9; // of the area of the face

// ---- Before and after ----

static double uv_area(const smesh &mesh, const smesh_element_support &support)
{
    vec2 uv[3];
    for (int k = 0; k < 3; k++)
        if (support.corners[k] != smesh_no_support)
            uv[k] = mesh.vertex_supports[support.corners[k]].uv;
    return triangle_signed_area_2d(uv[0], uv[1], uv[2]);
}

int smesh_measure(const smesh &mesh, smesh_baseline &baseline)
{
    buffer<int_pair> crowded;
    TRY(smesh_find_crowded_sides(mesh, crowded));
    baseline.crowded_sides = crowded.count;
    baseline.uv_areas.clear();
    TRY(baseline.uv_areas.resize(mesh.faces.count));
    const auto for_each_support = [&](auto visit) {
        for (const smesh_element &element : mesh.elements)
            for (int k = 0; is_live(element) && k < element.supports.count; k++)
                if (mesh.support(element, k).face) {
                    const auto *place = hash_value(mesh.face_index, mesh.support(element, k).face->cad);
                    visit(element, mesh.support(element, k), baseline.uv_areas[*place]);
                }
    };
    for_each_support([&](const smesh_element &element, const smesh_element_support &support, double &area) {
        area += has_setup_supports(element) ? uv_area(mesh, support) : NAN;
    });
    baseline.turned_elements = 0;
    for_each_support([&](const smesh_element &element, const smesh_element_support &support, const double &area) {
        baseline.turned_elements += has_setup_supports(element) && uv_area(mesh, support) * area < 0;
    });
    return status_ok;
}

// ---- The checks ----

namespace
{

struct checker {
    const smesh &mesh;
    double tolerance;
    text_buffer &faults;
    int count = 0;
    int status = status_ok;

    template <class... values> void expect(bool right, const char *format, const values &...v)
    {
        if (!right && count++ < most_faults && status == status_ok)
            status = faults.append_format(format, v...);
    }

    bool is_vertex(int v) const { return v >= 1 && v <= mesh.vertices.count && is_live(mesh.vertex(v)); }

    template <class record> void check_list(const char *name, int i, const record &r, int supports)
    {
        const smesh_list &list = r.supports;
        const bool inside = list.count >= 0 && list.count <= list.capacity && list.first >= 0 &&
                            list.first + list.capacity <= mesh.lists.count;
        expect(inside, "%s %d: list out of the pool\n", name, i);
        for (int k = 0; inside && k < list.count; k++) {
            const int place = mesh.entries(list)[k];
            expect(place >= 0 && place < supports, "%s %d: support %d does not exist\n", name, i, place);
        }
    }

    // Where a vertex support lies in space; false when it says nothing of it.
    bool locate(const smesh_vertex_support &support, vec3 &point) const
    {
        int32_t has_curve = 0;
        switch (support.kind) {
        case smesh_support_face: return surface_point(support.face(), support.uv, point) == 0;
        case smesh_support_edge:
            return orvel_cad_edge_has_curve3d(support.edge(), &has_curve) == 0 && has_curve &&
                   orvel_cad_edge_curve3d(support.edge(), support.uv.x, point.data()) == 0;
        case smesh_support_wire:
            return orvel_cad_wire_curve(support.wire(), support.uv.x, point.data(), nullptr, nullptr) == 0;
        case smesh_support_vertex: return orvel_cad_vertex_get_coordinates(support.cad_vertex(), point.data()) == 0;
        default: return false;
        }
    }

    void check_vertex(int i)
    {
        const smesh_vertex &vertex = mesh.vertex(i);
        check_list("vertex", i, vertex, mesh.vertex_supports.count);
        const bool is_off = vertex.flags & smesh_vertex_moved || hash_find(mesh.off_geometry, i);
        for (int k = 0; count == 0 && k < vertex.supports.count; k++) {
            const smesh_vertex_support &support = mesh.support(vertex, k);
            expect(support.vertex == i, "vertex %d: support of vertex %d\n", i, support.vertex);
            vec3 point;
            if (!is_off && !(support.flags & smesh_support_set_aside) && locate(support, point))
                expect(length(point - vertex.xyz) <= tolerance, "vertex %d: %g from its support of kind %d\n", i,
                       length(point - vertex.xyz), support.kind);
        }
    }

    bool supports_vertex(int support, int vertex) const
    {
        return support >= 0 && support < mesh.vertex_supports.count && mesh.vertex_supports[support].vertex == vertex;
    }

    void check_edge(int i)
    {
        const smesh_edge &edge = mesh.edge(i);
        expect(is_vertex(edge.vertices[0]) && is_vertex(edge.vertices[1]) && edge.vertices[0] != edge.vertices[1],
               "edge %d: ends %d %d\n", i, edge.vertices[0], edge.vertices[1]);
        check_list("edge", i, edge, mesh.edge_supports.count);
        if (edge.supports.count != edge.setup_support_count)
            return;
        for (int k = 0; count == 0 && k < edge.supports.count; k++) {
            const smesh_edge_support &support = mesh.support(edge, k);
            for (int end = 0; end < 2; end++)
                expect(support.ends[end] == smesh_no_support || supports_vertex(support.ends[end], edge.vertices[end]),
                       "edge %d: support %d belongs to another vertex at end %d\n", i, k, end);
        }
    }

    void check_element(int i)
    {
        const smesh_element &element = mesh.element(i);
        const int n = element.corner_count;
        expect(n == 3 || n == 4, "element %d: %d corners\n", i, n);
        for (int k = 0; k < n; k++) {
            expect(is_vertex(element.corners[k]), "element %d: corner %d\n", i, element.corners[k]);
            expect(std::count(element.corners, element.corners + n, element.corners[k]) == 1,
                   "element %d: repeats corner %d\n", i, element.corners[k]);
        }
        check_list("element", i, element, mesh.element_supports.count);
        expect(element.supports.count >= 1, "element %d: no support\n", i);
        for (int k = 0; count == 0 && k < element.supports.count; k++)
            if (mesh.support(element, k).face)
                check_element_support(i, element, k);
    }

    void check_element_support(int i, const smesh_element &element, int k)
    {
        const smesh_element_support &support = mesh.support(element, k);
        expect(support.face != nullptr, "element %d: support without a face\n", i);
        if (!support.face || !has_setup_supports(element) || (k > 0 && element.corner_count == 3))
            return;
        for (int c = 0; c < 3; c++) {
            const int corner = element.corners[k == 0 || c == 0 ? c : c + 1];
            expect(support.corners[c] == smesh_no_support ||
                       (supports_vertex(support.corners[c], corner) &&
                        mesh.vertex_supports[support.corners[c]].object == support.face->cad),
                   "element %d: support %d belongs to another vertex or face at corner %d\n", i, k, c);
        }
    }

    template <class records> void check_incidence(const char *name, const records &all, const multimap &incident)
    {
        const auto ends = [](const auto &r) {
            if constexpr (requires { r.corners; })
                return std::pair(r.corners, r.corner_count);
            else
                return std::pair(r.vertices, 2);
        };
        for (int i = 1; i <= all.count; i++) {
            const auto [first, n] = ends(all[i - 1]);
            for (int k = 0; is_live(all[i - 1]) && k < n; k++)
                expect(multimap_find(incident, first[k], i) != 0, "%s %d: not listed at vertex %d\n", name, i,
                       first[k]);
        }
        for (int id = 1; id <= incident.keys.count(); id++) {
            const int vertex = incident.keys.key(id);
            if (!is_vertex(vertex))
                continue; // its row may stay
            for (const int i : multimap_items_of_id(incident, id)) {
                const auto [first, n] = ends(all[i - 1]);
                expect(!is_live(all[i - 1]) || std::count(first, first + n, vertex) == 1,
                       "%s %d: listed at vertex %d\n", name, i, vertex);
            }
        }
    }

    // Elements that share a side share its node.
    void check_nodes(int i)
    {
        const smesh_element &element = mesh.element(i);
        const int n = element.corner_count;
        for (int k = 0; k < (n == 3 ? 3 : 5); k++) {
            expect(is_vertex(mesh.nodes(element)[k]), "element %d: node %d\n", i, mesh.nodes(element)[k]);
            if (k < n)
                expect(smesh_find_edge_mid_node(mesh, element.corners[k], element.corners[element.next(k)]) ==
                           mesh.nodes(element)[k],
                       "element %d: side %d has another node\n", i, k);
        }
    }

    const vec3 &corner(const smesh_element &element, int k) const { return mesh.vertex(element.corners[k]).xyz; }

    void check_shape(int i)
    {
        const smesh_element &element = mesh.element(i);
        const double quality = smesh_element_quality(mesh, element);
        expect(!(mesh.state_flags & smesh_state_qualities) || std::fabs(quality - element.quality) < quality_tolerance,
               "element %d: quality %g is %g\n", i, element.quality, quality);
        if (!(element.flags & smesh_element_normal_valid) || element.corner_count != 3)
            return;
        vec3 normal;
        triangle_unit_normal(corner(element, 0), corner(element, 1), corner(element, 2), normal);
        expect(length(normal - mesh.normal(element)) < normal_tolerance, "element %d: old normal\n", i);
    }

    // Whether a triangle is registered in every cell that its box touches.
    void check_grid(int i)
    {
        const smesh_grid &grid = *mesh.element_grid;
        const grid3d &cells = *grid.cells;
        const auto index = [&](int axis, double x) {
            return static_cast<int>(std::clamp<double>(grid.place(axis, x), 0, cells.cells[axis] - 1));
        };
        const smesh_element &element = mesh.element(i);
        int first[3], last[3];
        for (int axis = 0; axis < 3; axis++) {
            const double x[3] = {corner(element, 0)[axis], corner(element, 1)[axis], corner(element, 2)[axis]};
            first[axis] = index(axis, std::min({x[0], x[1], x[2]}));
            last[axis] = index(axis, std::max({x[0], x[1], x[2]}));
        }
        int cell[3];
        for (cell[0] = first[0]; cell[0] <= last[0]; cell[0]++)
            for (cell[1] = first[1]; cell[1] <= last[1]; cell[1]++)
                for (cell[2] = first[2]; cell[2] <= last[2]; cell[2]++) {
                    const int number = cells.cell_number(cell);
                    int entry = cells.next_in_cell(number, 0);
                    while (entry && cells.item(entry) != i)
                        entry = cells.next_in_cell(number, entry);
                    expect(entry != 0, "element %d: not in cell %d %d %d of the grid\n", i, cell[0], cell[1], cell[2]);
                }
    }

    void check_records()
    {
        expect(mesh.sizes.count == mesh.vertices.count, "sizes out of step with the vertices\n");
        for (int i = 1; i <= mesh.vertices.count; i++)
            if (is_live(mesh.vertex(i)))
                check_vertex(i);
        for (int i = 1; i <= mesh.edges.count; i++)
            if (is_live(mesh.edge(i)))
                check_edge(i);
        for (int i = 1; i <= mesh.elements.count; i++)
            if (is_live(mesh.element(i)))
                check_element(i);
    }

    void check_structures()
    {
        if (mesh.state_flags & smesh_state_incidence) {
            check_incidence("edge", mesh.edges, mesh.vertex_edges);
            check_incidence("element", mesh.elements, mesh.vertex_elements);
        }
        for (int i = 1; i <= mesh.elements.count; i++) {
            if (!is_live(mesh.element(i)))
                continue;
            check_shape(i);
            if (mesh.element(i).flags & smesh_element_second_order)
                check_nodes(i);
            if (mesh.element_grid && mesh.element(i).corner_count == 3)
                check_grid(i);
        }
    }

    void compare(const smesh_baseline &before, const smesh_baseline &now)
    {
        expect(now.crowded_sides <= before.crowded_sides, "%d sides have three elements, not %d\n", now.crowded_sides,
               before.crowded_sides);
        expect(now.turned_elements <= before.turned_elements, "%d elements are turned over in their face, not %d\n",
               now.turned_elements, before.turned_elements);
        for (int i = 0; i < std::min(now.uv_areas.count, before.uv_areas.count); i++) {
            const double change = std::fabs(now.uv_areas[i] - before.uv_areas[i]);
            expect(!(change > area_tolerance * std::fabs(before.uv_areas[i])), "face %d: uv area %g, not %g\n", i,
                   now.uv_areas[i], before.uv_areas[i]);
        }
    }
};

} // namespace

int smesh_check(const smesh &mesh, double tolerance, const smesh_baseline *before, text_buffer &faults)
{
    checker check{mesh, tolerance, faults};
    check.check_records();
    if (check.count == 0) // else the rest may read what does not exist
        check.check_structures();
    if (check.count == 0 && before) {
        smesh_baseline now;
        TRY(smesh_measure(mesh, now));
        check.compare(*before, now);
    }
    return check.status;
}
