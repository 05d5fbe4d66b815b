// The face meshes of a model in one file, for the eye, with the groups of faces that are meshed as one patch told apart
// by their tags.

#include "run/run.h"

#include "run/mesh_dump.h"
#include "sizing/process.h"

namespace
{

struct dump_element {
    int count = 0; // 3 or 4, 0 when it is flat
    int32_t points[4] = {0};
    int tag = 0;
};

struct dump_edge {
    int32_t points[2] = {0, 0};
    int tag = 0;
};

} // namespace

// Quadrangles that repeat a vertex are triangles, or nothing.
static dump_element without_repeated_vertex(const dump_element &q)
{
    if (q.count != 4)
        return q;
    const int32_t a = q.points[0], b = q.points[1], c = q.points[2], d = q.points[3];
    dump_element t = q;
    t.count = 3;
    if (a == b)
        std::copy_n(std::initializer_list<int32_t>{a, c, d}.begin(), 3, t.points);
    else if (b == c || a == c)
        t.points[2] = d;
    else if (!(c == d || b == d || a == d))
        return q;
    if (t.points[0] == t.points[1] || t.points[1] == t.points[2] || t.points[2] == t.points[0])
        t.count = 0;
    return t;
}

static int collect_elements(const dcm &model, buffer<dump_element> &elements)
{
    for (const dcm_face &face : model.faces) {
        if (!face.mesh)
            continue;
        int32_t tag = 0;
        if (face.flags & dcm_face_hyperpatch)
            TRY(orvel_cad_face_get_tag(face.cad, &tag));
        for (int i = 0; i < face.mesh->face_element_count; i++) {
            const dcm_element &from = face.mesh->elements[i];
            dump_element element{from.kind, {0}, tag};
            for (int k = 0; k < from.kind; k++)
                element.points[k] = face.points[from.vertices[k] - 1] + 1;
            element = without_repeated_vertex(element);
            if (element.count)
                TRY(elements.append(element));
        }
    }
    for (const dcm_polygonal_face &face : model.polygonal_faces) {
        dump_element element{face.side_count, {0}, 0};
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

// The wires, and the borders of the groups.
static int collect_edges(const dcm &model, buffer<dump_edge> &edges)
{
    for (const dcm_wire &wire : model.wires)
        TRY(add_segments(edges, wire.points, 0));
    for (int id = 1; id <= model.curve_count(); id++) {
        const dcm_edge *last = nullptr;
        bool border = false;
        for (const int_pair &use : multimap_items_of_id(model.curves, id)) {
            last = &dcm_edge_of(model, use);
            border = border || (last->flags & dcm_edge_hyperpatch_border);
        }
        if (border)
            TRY(add_segments(edges, last->points, last->id));
    }
    return status_ok;
}

int pass_write_hyperpatch_mesh(dcm &model, const char *name)
{
    buffer<dump_element> elements;
    buffer<dump_edge> edges;
    TRY(collect_elements(model, elements));
    TRY(collect_edges(model, edges));
    int triangles = 0;
    for (const dump_element &element : elements)
        triangles += element.count == 3;

    mesh_dump dump;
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
    return dump.write("%s/%s.mesh", model.run->debug_directory.c_str(), name);
}
