// The edges along which sizes are graded: those of the current meshes, and pairs of points that face each other through
// the volume. Edges that two faces share come twice, which changes nothing.
#include "gradation/gradation.h"

#include "sizing/dcm.h"

static int add_edge(gradation_graph &graph, const dcm &model, int i, int j, bool volume = false)
{
    return graph.edges.append({i, j, volume, length(model.xyz[i] - model.xyz[j])});
}

int gradation_graph_add_face_edges(gradation_graph &graph, const dcm_face &face)
{
    if (!face.mesh || face.mesh->face_element_count == 0)
        return status_ok;
    const int count = face.mesh->face_element_count;
    pair_hash known; // of local vertices
    TRY(hash_resize(known, 2 * count, 2 * count));
    TRY(graph.edges.reserve(graph.edges.count + 2 * count));
    for (int e = 0; e < count; e++) {
        const dcm_element &element = face.mesh->elements[e];
        for (int k = 0; k < element.kind; k++) {
            const int_pair side{element.vertices[k], element.vertices[(k + 1) % element.kind]};
            const int i = face.point_of(side.a), j = face.point_of(side.b);
            if (i == j) // at a pole
                continue;
            const int before = known.count(), id = hash_insert(known, side);
            TRY(hash_stored(id));
            if (id > before)
                TRY(add_edge(graph, *face.model, i, j));
        }
    }
    return status_ok;
}

int gradation_graph_add_polygon_edges(gradation_graph &graph, const dcm &model)
{
    for (const dcm_polygonal_face &face : model.polygonal_faces)
        for (int k = 0; k < face.side_count; k++)
            TRY(add_edge(graph, model, face.points[k], face.points[(k + 1) % face.side_count]));
    return status_ok;
}

int gradation_graph_add_wire_edges(gradation_graph &graph, const dcm &model)
{
    for (const dcm_wire &wire : model.wires)
        for (int k = 1; k < wire.points.count; k++)
            TRY(add_edge(graph, model, wire.points[k - 1], wire.points[k]));
    return status_ok;
}

int gradation_graph_add_volume_pairs(gradation_graph &graph, const dcm &model, const buffer<int_pair> &pairs)
{
    TRY(graph.edges.reserve(graph.edges.count + pairs.count));
    for (const int_pair &pair : pairs)
        TRY(add_edge(graph, model, pair.a - 1, pair.b - 1, true));
    return status_ok;
}
