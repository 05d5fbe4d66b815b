// Collapses that keep periodic images alike: the images of an edge are all planned on the mesh as it is, and carried
// out when every plan is possible. None may touch another one, or the plans would not hold.

#include "postprocess/operators/collapse.h"

// ---- An edge with its images ----

// The live edge between two vertices that has images; 0 when there is none, or when a third one meets there.
static int find_periodic_edge(const smesh &mesh, int removed, int kept)
{
    int count = 0, found = 0;
    for (const int e : multimap_items(mesh.vertex_edges, removed)) {
        const smesh_edge &edge = mesh.edge(e);
        if (!is_live(edge) || edge.periodic_id == 0)
            continue;
        count++;
        if (joins(edge, removed, kept))
            found = e;
    }
    return count <= 2 ? found : 0;
}

// Whether a vertex has no other image of the collapsed edge around it.
static bool is_apart(const smesh &mesh, int v, const smesh_edge &image, const int (&ids)[2])
{
    for (const int e : multimap_items(mesh.vertex_edges, v)) {
        const smesh_edge &edge = mesh.edge(e);
        if (is_live(edge) && edge.periodic_id == image.periodic_id &&
            !joins(edge, image.vertices[0], image.vertices[1]))
            return false;
    }
    for (const int i : multimap_items(mesh.vertex_elements, v)) {
        const smesh_element &element = mesh.element(i);
        for (int k = 0; is_live(element) && k < element.corner_count; k++) {
            const int corner = element.corners[k], id = mesh.vertex(corner).periodic_id;
            if ((id == ids[0] || id == ids[1]) && corner != image.vertices[0] && corner != image.vertices[1])
                return false;
        }
    }
    return true;
}

static int plan_image(const smesh &mesh, int e, const int (&ids)[2], const smesh_collapse_options &options,
                      smesh_collapse_plan &plan, bool &possible)
{
    const smesh_edge &image = mesh.edge(e);
    const int first = mesh.vertex(image.vertices[1]).periodic_id == ids[0] ? 1 : 0;
    const int removed = image.vertices[first], kept = image.vertices[1 - first];
    possible = mesh.vertex(removed).periodic_id == ids[0] && mesh.vertex(kept).periodic_id == ids[1] &&
               is_apart(mesh, removed, image, ids) && is_apart(mesh, kept, image, ids);
    return possible ? smesh_plan_collapse(mesh, removed, kept, false, options, plan, possible) : status_ok;
}

// Merges one end into the other wherever the edge has an image, or nowhere.
static int collapse_images(smesh &mesh, int removed, int kept, const smesh_collapse_options &options, bool &collapsed)
{
    const int ids[2] = {mesh.vertex(removed).periodic_id, mesh.vertex(kept).periodic_id};
    const int edge = find_periodic_edge(mesh, removed, kept);
    buffer<int> images;
    if (!edge || ids[0] == ids[1])
        return status_ok;
    for (const int image : multimap_items(mesh.edge_images, mesh.edge(edge).periodic_id))
        if (is_live(mesh.edge(image)))
            TRY(images.append(image));
    records<smesh_collapse_plan> plans;
    TRY(plans.make(images.count));
    for (int i = 0; i < images.count; i++) {
        bool possible = false;
        TRY(plan_image(mesh, images[i], ids, options, plans[i], possible));
        if (!possible)
            return status_ok;
    }
    for (const smesh_collapse_plan &plan : plans)
        TRY(smesh_carry_out(mesh, plan));
    collapsed = !images.empty();
    return status_ok;
}

int smesh_collapse_edge_periodic(smesh &mesh, int a, int b, const smesh_collapse_options &options, bool &collapsed)
{
    const bool is_periodic = mesh.vertex(a).periodic_id != 0;
    collapsed = false;
    if (is_periodic != (mesh.vertex(b).periodic_id != 0))
        return status_ok;
    if (!is_periodic)
        return smesh_collapse_edge(mesh, a, b, smesh_collapse_mode::collapse, options, collapsed);
    smesh_collapse_options one_way = options;
    one_way.either_end = false;
    TRY(collapse_images(mesh, a, b, one_way, collapsed));
    return collapsed || !options.either_end ? status_ok : collapse_images(mesh, b, a, one_way, collapsed);
}

// ---- A vertex into one of its neighbours ----

int smesh_collapse_vertex_to_neighbour(smesh &mesh, int vertex, int skip, bool constrained, double quality_factor,
                                       bool &collapsed)
{
    smesh_collapse_options options;
    options.constrained = constrained;
    options.quality_factor = quality_factor;
    options.allow_special_ends = options.check_intersections = true;
    options.keeps_facing = options.keeps_sizes = quality_factor > 1; // a vertex that need not go
    collapsed = false;
    for (const int i : multimap_items(mesh.vertex_elements, vertex)) {
        const smesh_element &element = mesh.element(i);
        const int at = corner_of(element, vertex);
        if (i == skip || !is_live(element))
            continue;
        for (const int neighbour : {element.corners[element.next(at)], element.corners[element.previous(at)]}) {
            bool possible = true;
            if (mesh.has_option(smesh_option_tiny_edge_respect_geometry))
                TRY(smesh_can_collapse_edge(mesh, vertex, neighbour, possible));
            if (possible)
                TRY(smesh_collapse_edge_periodic(mesh, vertex, neighbour, options, collapsed));
            if (collapsed || !possible)
                return status_ok;
        }
    }
    return status_ok;
}
