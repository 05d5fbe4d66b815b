// The last look at a mesh whose intersections were corrected: it tests every pair of neighbours in the element grid
// that may cross, repairs nothing and lists what still crosses.

#include "foundation/interrupt.h"
#include "postprocess/crossings/intersection.h"
#include "postprocess/crossings/intersection_repair.h"

constexpr int elements_between_interrupts = 2000;

bool mpp_is_interrupted(const smesh &mesh)
{
    return check_interrupt(mesh.interrupt, mesh.interrupt_data) != status_ok;
}

// ---- Marks ----

static void mark_pair(smesh &mesh, int e, int item)
{
    smesh_element &element = mesh.element(e);
    mesh.tested_intersections++;
    if (item < 0) {
        if (smesh_triangle_edge_intersect(mesh, element, mesh.edge(-item))) {
            element.flags |= smesh_element_intersecting;
            mesh.edge(-item).flags |= smesh_edge_intersecting;
        }
        return;
    }
    smesh_element &other = mesh.element(item);
    if (!smesh_triangles_intersect(mesh, element, other))
        return;
    element.flags |= smesh_element_intersecting;
    other.flags |= smesh_element_intersecting;
}

static void clear_marks(smesh &mesh)
{
    for (smesh_element &element : mesh.elements)
        element.flags &= ~smesh_element_intersecting;
    for (smesh_edge &edge : mesh.edges)
        edge.flags &= ~smesh_edge_intersecting;
}

static void mark_all(smesh &mesh, const mpp_first_crossings &before, bool &interrupted)
{
    for (int e = 1; e <= mesh.elements.count; e++) {
        interrupted = e % elements_between_interrupts == 0 && mpp_is_interrupted(mesh);
        if (interrupted)
            return;
        const smesh_element &element = mesh.element(e);
        if (!is_live(element) || element.corner_count != 3 || !before.may_cross(mesh, e))
            continue;
        vec3 min, max;
        smesh_element_bbox(mesh, element, min, max);
        smesh_grid_walk walk(mesh, min, max, e);
        while (walk.next())
            mark_pair(mesh, e, walk.item);
    }
}

// ---- The report ----

template <class record> static int list_marked(const buffer<record> &records, unsigned mark, buffer<int> &list)
{
    list.clear();
    for (int i = 0; i < records.count; i++)
        if (is_live(records[i]) && records[i].flags & mark)
            TRY(list.append(i + 1));
    return status_ok;
}

int mpp_list_intersections(smesh &mesh, const mpp_first_crossings &before, bool &interrupted)
{
    clear_marks(mesh);
    mark_all(mesh, before, interrupted);
    if (interrupted)
        return status_ok;
    TRY(list_marked(mesh.elements, smesh_element_intersecting, mesh.intersecting_elements));
    TRY(list_marked(mesh.edges, smesh_edge_intersecting, mesh.intersecting_edges));
    mesh.intersection_count = mesh.intersecting_elements.count;
    return status_ok;
}
