#include "support/smesh_check.h"

#include "run/smesh_setup.h"

#include <algorithm>
#include <sstream>

namespace
{

struct checker {
    const smesh &mesh;
    double tolerance;
    std::ostringstream faults;
    int count = 0;

    template <class... parts> void expect(bool right, const parts &...text)
    {
        if (!right && count++ < 20)
            ((faults << text), ...) << "\n";
    }

    bool is_vertex(int v) const { return v >= 1 && v <= mesh.vertices.count && is_live(mesh.vertex(v)); }

    template <class record> void check_list(const char *name, int i, const record &r, int supports)
    {
        const smesh_list &list = r.supports;
        const bool inside = list.count >= 0 && list.count <= list.capacity && list.first >= 0 &&
                            list.first + list.capacity <= mesh.lists.count;
        expect(inside, name, " ", i, ": list out of the pool");
        for (int k = 0; inside && k < list.count; k++) {
            const int place = mesh.entries(list)[k];
            expect(place >= 0 && place < supports, name, " ", i, ": support ", place, " does not exist");
        }
    }

    // Where a vertex support lies in space; false when it says nothing of it.
    bool locate(const smesh_vertex_support &support, vec3 &point) const
    {
        int32_t has_curve = 0;
        switch (support.kind) {
        case smesh_support_face:
            return orvel_cad_face_surface(support.face(), support.uv.data(), point.data(), nullptr, nullptr, nullptr,
                                          nullptr, nullptr) == 0;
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
        for (int k = 0; count == 0 && k < vertex.supports.count; k++) {
            const smesh_vertex_support &support = mesh.support(vertex, k);
            expect(support.vertex == i, "vertex ", i, ": support of vertex ", support.vertex);
            vec3 point;
            if (!(vertex.flags & smesh_vertex_moved) && !(support.flags & smesh_support_set_aside) &&
                locate(support, point))
                expect(length(point - vertex.xyz) <= tolerance, "vertex ", i, ": ", length(point - vertex.xyz),
                       " from its support of kind ", support.kind);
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
               "edge ", i, ": ends ", edge.vertices[0], " ", edge.vertices[1]);
        check_list("edge", i, edge, mesh.edge_supports.count);
        for (int k = 0; count == 0 && k < edge.supports.count; k++) {
            const smesh_edge_support &support = mesh.support(edge, k);
            for (int end = 0; end < 2; end++)
                expect(support.ends[end] == smesh_no_support || supports_vertex(support.ends[end], edge.vertices[end]),
                       "edge ", i, ": support ", k, " belongs to another vertex at end ", end);
        }
    }

    void check_element(int i)
    {
        const smesh_element &element = mesh.element(i);
        const int n = element.corner_count;
        expect(n == 3 || n == 4, "element ", i, ": ", n, " corners");
        for (int k = 0; k < n; k++) {
            expect(is_vertex(element.corners[k]), "element ", i, ": corner ", element.corners[k]);
            expect(std::count(element.corners, element.corners + n, element.corners[k]) == 1, "element ", i,
                   ": repeats corner ", element.corners[k]);
        }
        check_list("element", i, element, mesh.element_supports.count);
        expect(element.supports.count >= 1, "element ", i, ": no support");
        for (int k = 0; count == 0 && k < element.supports.count; k++) {
            const smesh_element_support &support = mesh.support(element, k);
            if (support.kind != smesh_element_on_face)
                continue;
            expect(support.face != nullptr, "element ", i, ": support without a face");
            for (int c = 0; c < 3 && k < 2; c++) {
                const int corner = element.corners[k == 0 || c == 0 ? c : c + 1];
                expect(support.corners[c] == smesh_no_support || supports_vertex(support.corners[c], corner),
                       "element ", i, ": support ", k, " belongs to another vertex at corner ", c);
            }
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
                expect(multimap_find(incident, first[k], i) != 0, name, " ", i, ": not listed at vertex ", first[k]);
        }
        for (int id = 1; id <= incident.keys.count(); id++)
            for (const int i : multimap_items_of_id(incident, id)) {
                const auto [first, n] = ends(all[i - 1]);
                expect(!is_live(all[i - 1]) || std::count(first, first + n, incident.keys.key(id)) == 1, name, " ", i,
                       ": listed at vertex ", incident.keys.key(id));
            }
    }

    void check_qualities()
    {
        for (int i = 1; i <= mesh.elements.count; i++) {
            const smesh_element &element = mesh.element(i);
            if (!is_live(element) || element.corner_count != 3)
                continue;
            const double quality =
                smesh_triangle_quality(mesh.vertex(element.corners[0]).xyz, mesh.vertex(element.corners[1]).xyz,
                                       mesh.vertex(element.corners[2]).xyz);
            expect(std::fabs(quality - element.quality) < 1e-5, "element ", i, ": quality ", element.quality, " is ",
                   quality);
        }
    }
};

} // namespace

std::string check_smesh(const smesh &mesh, double tolerance)
{
    checker check{mesh, tolerance, {}};
    check.expect(mesh.sizes.count == mesh.vertices.count, "sizes out of step with the vertices");
    for (int i = 1; i <= mesh.vertices.count; i++)
        if (is_live(mesh.vertex(i)))
            check.check_vertex(i);
    for (int i = 1; i <= mesh.edges.count; i++)
        if (is_live(mesh.edge(i)))
            check.check_edge(i);
    for (int i = 1; i <= mesh.elements.count; i++)
        if (is_live(mesh.element(i)))
            check.check_element(i);
    if (check.count == 0 && mesh.option_flags & smesh_built_incidence) {
        check.check_incidence("edge", mesh.edges, mesh.vertex_edges);
        check.check_incidence("element", mesh.elements, mesh.vertex_elements);
    }
    if (check.count == 0 && mesh.option_flags & smesh_built_qualities)
        check.check_qualities();
    return check.faults.str();
}

double smesh_volume(const smesh &mesh)
{
    double volume = 0;
    for (const smesh_element &element : mesh.elements)
        for (int k = 2; is_live(element) && k < element.corner_count; k++)
            volume += dot(mesh.vertex(element.corners[0]).xyz,
                          cross(mesh.vertex(element.corners[k - 1]).xyz, mesh.vertex(element.corners[k]).xyz)) /
                      6;
    return volume;
}
