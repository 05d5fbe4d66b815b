// Meshes a test face through the patch mesher alone.
#pragma once

#include "facemesh/patch_mesher.h"
#include "front_face.h"

#include <memory>

// Runs the mesher of a single face by itself, from loops of uv points to measured facts. The
// struct makes a context and a mesher in it; set_face numbers the points of the loops and joins
// them by edges in the mesher's boundary. After the caller has run patch_mesher_compute,
// export_result copies the elements into a core mesh, which measure_result measures. The result is
// dereferenced without a check, so a failed compute has to end the test first.
struct patch_run {
    // Stays ahead of the mesher, since members are initialised in the order of declaration and the
    // next one uses it.
    orvel_context *context = orvel_context_new();
    patch_mesher *mesher = patch_mesher_new(context);

    patch_run() = default;
    // A copy would hold the same context and delete it a second time.
    patch_run(const patch_run &) = delete;
    patch_run &operator=(const patch_run &) = delete;
    ~patch_run() { orvel_context_delete(context); } // and the mesher with it

    int set(const char *key, const std::string &value) { return patch_mesher_set_param(mesher, key, value.c_str()); }
};

// Hands the face over; it must stay. Sizes are given at the boundary unless they are to be asked for.
inline int set_face(patch_mesher *mesher, test_face &face, bool sizes = true)
{
    int vertices = 0, edges = 0;
    for (const test_loop &loop : face.loops) {
        vertices += static_cast<int>(loop.points.size());
        // An open loop has one edge less than points, so a lone point adds a vertex and no edge.
        edges += static_cast<int>(loop.points.size()) - !loop.closed;
    }
    if (!mesher)
        return status_no_memory;
    mesher->surface = face.surface;
    mesher->size = test_face_size;
    mesher->size_data = &face;
    if (face.metric)
        mesher->flags |= patch_anisotropic;
    TRY(patch_mesher_set_vertex_count(mesher, vertices));
    TRY(patch_mesher_set_edge_count(mesher, edges));
    int vertex = 0, edge = 0;
    for (const test_loop &loop : face.loops) {
        // Numbers start at 1 and run on through the loops.
        const int first = vertex + 1, n = static_cast<int>(loop.points.size());
        for (const vec2 &uv : loop.points) {
            patch_mesher_vertex &v = mesher->boundary->vertices[++vertex];
            v.uv = uv;
            v.reference = vertex;
            TRY(face.surface(uv.data(), v.xyz.data(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr));
            if (!sizes)
                continue;
            mesh2d_surface_eval at;
            at.uv = uv;
            double size[10] = {};
            TRY(test_face_size(at, size, &face));
            TRY(patch_mesher_set_vertex_metric(mesher, vertex, size));
        }
        // With first = 5 and n = 4, a closed loop gives 5-6, 6-7, 7-8, 8-5; an open one stops
        // before the modulus wraps.
        for (int i = 0; i < n - !loop.closed; i++) {
            patch_mesher_edge &e = mesher->boundary->edges[++edge];
            e.vertices[0] = first + i;
            e.vertices[1] = first + (i + 1) % n;
            e.kind = static_cast<uint32_t>(loop.kind);
        }
    }
    return status_ok;
}

// The elements of the face as a mesh of the core library, to measure or to draw.
inline orvel_mesh *export_result(orvel_context *context, const patch_mesher &mesher)
{
    const patch_mesher_result &result = *mesher.result;
    orvel_mesh *out = orvel_mesh_new_in_memory(context);
    // Maps the mesher's vertex numbers to those of the exported mesh; 0 means not exported yet.
    std::vector<int> numbers(static_cast<size_t>(result.vertex_count) + 1);
    int points = 0, triangles = 0, quadrangles = 0, failed = 0;
    for (int i = 1; i <= result.element_count; i++) {
        int count = 0, kind = 0, v[4] = {};
        failed |= patch_mesher_get_element(&mesher, i, count, v, kind);
        if (kind == static_cast<int>(patch_region_outside))
            continue;
        for (int k = 0; k < count; k++) {
            int &number = numbers[static_cast<size_t>(v[k])];
            // Numbering at first use leaves out vertices that belong to outside elements alone.
            if (number == 0) {
                number = ++points;
                failed |= orvel_mesh_set_vertex_coordinates(out, number, result.vertices[v[k]].xyz.data());
            }
            v[k] = number;
        }
        failed |= count == 4 ? orvel_mesh_set_quadrangle_vertices(out, ++quadrangles, v)
                             : orvel_mesh_set_triangle_vertices(out, ++triangles, v);
    }
    return failed ? nullptr : out;
}

inline mesh_facts measure_result(orvel_context *context, const patch_mesher &mesher)
{
    std::string faults;
    const mesh_facts facts = measure_mesh(export_result(context, mesher), nullptr, faults);
    EXPECT_EQ(faults, "");
    return facts;
}
