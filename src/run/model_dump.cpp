// All face meshes, wires and curves of a model in one file, for the eye. Its elements and edges are told apart by tags:
// by the ids of their faces and curves, or by the groups of faces that are meshed as one patch.

#include "run/run.h"

#include "foundation/mesh_dump.h"
#include "run/smesh_build.h"
#include "sizing/process.h"

namespace
{

struct dump_element {
    int count = 0; // 3 or 4
    int32_t points[4] = {0};
    int tag = 0;
};

struct dump_edge {
    int32_t points[2] = {0, 0};
    int tag = 0;
};

enum class tags { ids, groups };

} // namespace

static int face_tag(const dcm_face &face, tags shown, int32_t &tag)
{
    tag = shown == tags::ids ? face.id : 0;
    const bool in_group = shown == tags::groups && face.flags & dcm_face_hyperpatch;
    return in_group ? orvel_cad_face_get_tag(face.cad, &tag) : status_ok;
}

// Quadrangles that repeat a vertex become triangles, or nothing.
static int collect_elements(const dcm &model, tags shown, buffer<dump_element> &elements)
{
    for (const dcm_face &face : model.faces) {
        int32_t tag = 0;
        TRY(face_tag(face, shown, tag));
        for (int i = 0; face.mesh && i < face.mesh->face_element_count; i++) {
            const dcm_element &from = face.mesh->elements[i];
            int points[4] = {0}, kept[4] = {0, 1, 2, 3};
            for (int k = 0; k < from.kind; k++)
                points[k] = face.point_of(from.vertices[k]) + 1;
            dump_element element{from.kind == 4 ? smesh_proper_corners(points, 4, kept) : 3, {0}, tag};
            for (int k = 0; k < element.count; k++)
                element.points[k] = points[kept[k]];
            if (element.count)
                TRY(elements.append(element));
        }
    }
    for (const dcm_polygonal_face &face : model.polygonal_faces) {
        dump_element element{face.side_count, {0}, shown == tags::ids ? face.id : 0};
        for (int k = 0; k < face.side_count; k++)
            element.points[k] = face.points[k] + 1;
        TRY(elements.append(element));
    }
    return status_ok;
}

static int add_segments(buffer<dump_edge> &edges, const buffer<int> &points, int tag)
{
    for (int i = 1; i < points.count; i++)
        TRY(edges.append({{points[i - 1] + 1, points[i] + 1}, tag}));
    return status_ok;
}

// Of the curves, all or only the borders of the groups.
static int collect_edges(const dcm &model, tags shown, buffer<dump_edge> &edges)
{
    for (const dcm_wire &wire : model.wires)
        TRY(add_segments(edges, wire.points, 0));
    for (int id = 1; id <= model.curve_count(); id++) {
        const dcm_edge *edge = nullptr;
        bool is_border = false;
        for (const int_pair &use : multimap_items_of_id(model.curves, id)) {
            edge = &dcm_edge_of(model, use);
            is_border = is_border || edge->flags & dcm_edge_hyperpatch_border;
        }
        if (edge && (shown == tags::ids || is_border))
            TRY(add_segments(edges, edge->points, edge->id));
    }
    return status_ok;
}

static int fill(const dcm &model, tags shown, mesh_dump &dump)
{
    buffer<dump_element> elements;
    buffer<dump_edge> edges;
    TRY(collect_elements(model, shown, elements));
    TRY(collect_edges(model, shown, edges));
    int triangles = 0;
    for (const dump_element &element : elements)
        triangles += element.count == 3;

    TRY(dump.begin(model.run->context, model.point_count(), edges.count, triangles, elements.count - triangles));
    for (int i = 0; i < model.point_count(); i++)
        TRY(orvel_mesh_set_vertex_coordinates(dump.mesh, i + 1, model.xyz[i].data()));
    int triangle = 0, quadrangle = 0;
    for (const dump_element &element : elements) {
        if (element.count == 3) {
            TRY(orvel_mesh_set_triangle_vertices(dump.mesh, ++triangle, element.points));
            TRY(orvel_mesh_set_triangle_tag(dump.mesh, triangle, element.tag));
        } else {
            TRY(orvel_mesh_set_quadrangle_vertices(dump.mesh, ++quadrangle, element.points));
            TRY(orvel_mesh_set_quadrangle_tag(dump.mesh, quadrangle, element.tag));
        }
    }
    for (int i = 0; i < edges.count; i++) {
        TRY(orvel_mesh_set_edge_vertices(dump.mesh, i + 1, edges[i].points));
        TRY(orvel_mesh_set_edge_tag(dump.mesh, i + 1, edges[i].tag));
    }
    return status_ok;
}

int pass_fill_mesh_dump(const dcm &model, mesh_dump &dump)
{
    return fill(model, tags::ids, dump);
}

int pass_write_face_meshes(dcm &model, const char *name)
{
    if (!name)
        return status_error;
    mesh_dump dump;
    TRY(pass_fill_mesh_dump(model, dump));
    return dump.try_write("%s.mesh", name);
}

int pass_write_hyperpatch_mesh(dcm &model, const char *name)
{
    mesh_dump dump;
    TRY(fill(model, tags::groups, dump));
    return dump.write("%s/%s.mesh", model.run->debug_path(), name);
}
