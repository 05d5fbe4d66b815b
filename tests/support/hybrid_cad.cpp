/*
 * Builds a second CAD face by face, where a face is either copied with its edges or put together
 * from the mesh triangles that carry its id as tag. For the latter, the vertices of those
 * triangles are first renumbered from 1. Each edge is then traced as a chain of mesh edges, whose
 * vertices are translated to the new numbers. That order is needed, since a chain can only be
 * translated once the numbering of its face is complete.
 */
#include "support/hybrid_cad.h"

#include <algorithm>

void hybrid_cad_maker::make(const std::function<bool(int)> &is_mesh)
{
    int32_t faces = 0;
    made = orvel_cad_new(context);
    orvel_cad_get_face_count(exact, &faces);
    for (int32_t i = 1; i <= faces; i++) {
        orvel_cad_face *face = nullptr;
        int32_t id = 0;
        orvel_cad_get_face(exact, i, &face);
        orvel_cad_face_get_id(face, &id);
        // The choice goes by the id of the face, which needn't be its place i in the CAD.
        if (is_mesh(id))
            mesh_face(face, id);
        else
            copy_face(face);
    }
}

void hybrid_cad_maker::copy_face(orvel_cad_face *given)
{
    orvel_cad_face *face = orvel_cad_face_new_copy(given);
    int32_t edges = 0;
    orvel_cad_face_attach(face, made);
    orvel_cad_face_get_edge_count(given, &edges);
    for (int32_t k = 1; k <= edges; k++) {
        orvel_cad_edge *edge = nullptr;
        orvel_cad_face_get_edge(given, k, &edge);
        orvel_cad_edge_attach(orvel_cad_edge_new_copy(edge), face);
    }
}

void hybrid_cad_maker::mesh_face(orvel_cad_face *given, int id)
{
    orvel_mesh *part = orvel_mesh_new_in_memory(context);
    std::map<int, int> numbers; // of the vertices there
    int32_t triangles = 0, edges = 0, taken = 0;
    orvel_mesh_get_triangle_count(mesh, &triangles);
    for (int32_t t = 1; t <= triangles; t++) {
        int32_t tag = 0, corners[3];
        orvel_mesh_get_triangle_tag(mesh, t, &tag);
        orvel_mesh_get_triangle_vertices(mesh, t, corners);
        if (tag != id)
            continue;
        // A vertex gets the next free number when it is first met, and its coordinates are written
        // only then. Triangles 7 9 4 and 9 7 12 become 1 2 3 and 2 1 4.
        for (int32_t &corner : corners) {
            const auto [at, is_new] = numbers.try_emplace(corner, static_cast<int>(numbers.size()) + 1);
            vec3 xyz;
            orvel_mesh_get_vertex_coordinates(mesh, corner, xyz.data());
            if (is_new)
                orvel_mesh_set_vertex_coordinates(part, at->second, xyz.data());
            corner = at->second;
        }
        orvel_mesh_set_triangle_vertices(part, ++taken, corners);
    }
    orvel_cad_face *face = orvel_cad_face_new(made, id, nullptr, nullptr);
    orvel_cad_face_set_uid(face, static_cast<uint32_t>(id));
    orvel_cad_face_set_tag(face, id);
    orvel_cad_face_set_discrete_definition(face, nullptr, part);
    face_meshes[id] = part;
    orvel_cad_face_get_edge_count(given, &edges);
    for (int32_t k = 1; k <= edges; k++) {
        orvel_cad_edge *edge = nullptr;
        orvel_cad_face_get_edge(given, k, &edge);
        mesh_edge(face, edge, numbers);
    }
}

void hybrid_cad_maker::mesh_edge(orvel_cad_face *face, orvel_cad_edge *given, const std::map<int, int> &numbers)
{
    int32_t id = 0, tag = 0, first = 0, last = 0;
    orvel_cad_edge_get_id(given, &id);
    orvel_cad_edge_get_tag(given, &tag);
    orvel_cad_edge_get_extremities(given, &first, &last);
    std::vector<int> line = line_of(given, tag);
    if (line.size() < 2)
        return; // a pole
    // at() throws for a vertex that no triangle of the face uses, so the mesh edges along a face
    // have to be sides of its own triangles.
    for (int &v : line)
        v = numbers.at(v);
    orvel_cad_edge *edge = orvel_cad_edge_new(face, id, 0, 1, nullptr, nullptr);
    orvel_cad_edge_set_uid(edge, static_cast<uint32_t>(id));
    orvel_cad_edge_set_tag(edge, tag);
    orvel_cad_edge_set_extremities(edge, first, last);
    orvel_cad_edge_set_discrete_definition(edge, static_cast<int32_t>(line.size()), line.data());
}

// The vertices of the mesh along an edge, from its first end to its last.
std::vector<int> hybrid_cad_maker::line_of(orvel_cad_edge *edge, int tag)
{
    // Holds each mesh edge under both of its ends, so that the walk below can pass it in either
    // direction.
    std::multimap<int, int> next;
    std::vector<int> line;
    int32_t edges = 0;
    double from = 0, to = 0;
    vec3 start;
    orvel_cad_edge_get_range(edge, &from, &to);
    orvel_cad_edge_curve3d(edge, from, start.data());
    orvel_mesh_get_edge_count(mesh, &edges);
    for (int32_t e = 1; e <= edges; e++) {
        int32_t of_edge = 0, ends[2];
        orvel_mesh_get_edge_tag(mesh, e, &of_edge);
        orvel_mesh_get_edge_vertices(mesh, e, ends);
        if (of_edge == tag) {
            next.emplace(ends[0], ends[1]);
            next.emplace(ends[1], ends[0]);
        }
    }
    const auto distance = [&](int v) {
        vec3 xyz;
        orvel_mesh_get_vertex_coordinates(mesh, v, xyz.data());
        return length(xyz - start);
    };
    if (next.empty())
        return line;
    // The walk starts at the vertex nearest to the start of the curve, as the coordinates in the
    // mesh needn't match the evaluated point to the last digit.
    int at = std::min_element(next.begin(), next.end(), [&](const auto &a, const auto &b) {
                 return distance(a.first) < distance(b.first);
             })->first;
    line.push_back(at);
    // Each step removes both entries of the edge it passes, so the walk can't turn back and must
    // end. Edges 3-5 and 8-5 walked from 3 give 3 5 8, and a closed chain has its first vertex
    // again at the end. Erasing the reverse entry leaves `step` valid, provided that the two ends
    // of the edge differ.
    while (next.count(at)) {
        const auto step = next.find(at);
        const int there = step->second;
        const auto [low, high] = next.equal_range(there);
        next.erase(std::find_if(low, high, [at](const auto &back) { return back.second == at; }));
        next.erase(step);
        line.push_back(at = there);
    }
    return line;
}
