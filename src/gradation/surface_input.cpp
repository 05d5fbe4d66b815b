// The current surface mesh, as input of the volume mesher and of the search for facing walls.
#include "gradation/gradation.h"

#include "foundation/message.h"
#include "sizing/dcm.h"

surface_input::~surface_input()
{
    orvel_mesh_delete(mesh);
    orvel_context_delete(context);
}

// Quadrangles become two triangles; what repeats a point is left out.
static int add_triangles(const int points[4], int count, bool reversed, int tag, orvel_mesh *mesh)
{
    int32_t triangle = 0;
    TRY(orvel_mesh_get_triangle_count(mesh, &triangle));
    for (int k = 2; k < count; k++) {
        int32_t v[3] = {points[0] + 1, points[k - 1] + 1, points[k] + 1};
        if (v[0] == v[1] || v[1] == v[2] || v[2] == v[0])
            continue;
        if (reversed)
            std::swap(v[0], v[2]);
        TRY(orvel_mesh_set_triangle_vertices(mesh, ++triangle, v));
        TRY(orvel_mesh_set_triangle_tag(mesh, triangle, tag));
    }
    return status_ok;
}

int gradation_add_segments(const buffer<int> &points, int tag, orvel_mesh *mesh)
{
    int32_t edge = 0;
    TRY(orvel_mesh_get_edge_count(mesh, &edge));
    for (int k = 1; k < points.count; k++) {
        const int32_t ends[2] = {points[k - 1] + 1, points[k] + 1};
        TRY(orvel_mesh_set_edge_vertices(mesh, ++edge, ends));
        TRY(orvel_mesh_set_edge_tag(mesh, edge, tag));
    }
    return status_ok;
}

static int fill(const dcm &model, orvel_mesh *mesh)
{
    TRY(orvel_mesh_set_vertex_count(mesh, model.point_count()));
    for (int i = 0; i < model.point_count(); i++)
        TRY(orvel_mesh_set_vertex_coordinates(mesh, i + 1, model.xyz[i].data()));
    for (const dcm_face &face : model.faces) {
        int32_t tag = 0;
        TRY(orvel_cad_face_get_tag(face.cad, &tag));
        for (int i = 0; face.mesh && i < face.mesh->face_element_count; i++) {
            const dcm_element &element = face.mesh->elements[i];
            int points[4] = {0};
            for (int k = 0; k < element.kind; k++)
                points[k] = face.point_of(element.vertices[k]);
            TRY(add_triangles(points, element.kind, face.orientation < 0, tag, mesh));
        }
    }
    for (const dcm_polygonal_face &face : model.polygonal_faces)
        TRY(add_triangles(face.points, face.side_count, false, face.id, mesh));
    for (const dcm_wire &wire : model.wires)
        TRY(gradation_add_segments(wire.points, 0, mesh));
    return status_ok;
}

int gradation_surface_input(const dcm &model, surface_input &input)
{
    input.context = orvel_context_new();
    if (!input.context)
        return status_no_memory;
    TRY(orvel_context_set_banner(input.context, 0));
    TRY(orvel_context_set_message_callback(input.context, veldra_message_silent_callback, nullptr));
    input.mesh = orvel_mesh_new_in_memory(input.context);
    return input.mesh ? fill(model, input.mesh) : status_no_memory;
}
