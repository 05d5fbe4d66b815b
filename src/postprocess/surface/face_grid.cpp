#include "postprocess/surface/face_grid.h"

#include "foundation/geometry.h"

// The box of an element in the parameter plane of its face.
static void uv_bbox(const smesh &mesh, const smesh_element_support &support, vec2 &min, vec2 &max)
{
    min = max = mesh.vertex_supports[support.corners[0]].uv;
    for (int k = 1; k < 3; k++) {
        const vec2 &uv = mesh.vertex_supports[support.corners[k]].uv;
        min = {std::min(min.x, uv.x), std::min(min.y, uv.y)};
        max = {std::max(max.x, uv.x), std::max(max.y, uv.y)};
    }
}

int smesh_face_grid_insert(const smesh &mesh, const smesh_element_support &support, int element)
{
    vec2 min, max;
    uv_bbox(mesh, support, min, max);
    return grid2d_insert_box(*support.face->grid, min, max, element);
}

int smesh_face_grid_insert_elements(smesh &mesh, smesh_face_info &face)
{
    for (int i = 1; i <= mesh.elements.count; i++) {
        const smesh_element &element = mesh.element(i);
        if (!is_live(element) || element.supports.count == 0)
            continue;
        const smesh_element_support &support = mesh.support(element, 0);
        if (support.face == &face)
            TRY(smesh_face_grid_insert(mesh, support, i));
    }
    return status_ok;
}

bool smesh_element_contains_uv(const smesh &mesh, const vec2 &uv, int element)
{
    const smesh_element_support &support = mesh.support(mesh.element(element), 0);
    vec2 min, max;
    uv_bbox(mesh, support, min, max);
    if (uv.x < min.x || uv.x > max.x || uv.y < min.y || uv.y > max.y)
        return false;
    double areas[3];
    for (int k = 0; k < 3; k++)
        areas[k] = orient2d(uv, mesh.vertex_supports[support.corners[k]].uv,
                            mesh.vertex_supports[support.corners[(k + 1) % 3]].uv);
    return (areas[0] >= 0 && areas[1] >= 0 && areas[2] >= 0) || (areas[0] <= 0 && areas[1] <= 0 && areas[2] <= 0);
}

int smesh_face_grid_locate(const smesh &mesh, const smesh_face_info &face, const vec2 &uv)
{
    const grid2d &grid = *face.grid;
    const int at[2] = {grid.index(0, uv.x), grid.index(1, uv.y)};
    const int cell = grid.cell_number(at);
    for (int entry = grid.next_in_cell(cell, 0); entry; entry = grid.next_in_cell(cell, entry)) {
        const int element = grid.item(entry);
        if (is_live(mesh.element(element)) && smesh_element_contains_uv(mesh, uv, element))
            return element;
    }
    return 0;
}
