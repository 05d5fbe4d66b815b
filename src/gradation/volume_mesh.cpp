// Neighbours through the volume by a tetrahedral mesh of it: the surface points are meshed as they are, and every edge
// of a tetrahedron that is no edge of the surface joins two points that face each other.
#include "gradation/gradation.h"

#include "orvel_ralm.h"
#include "sizing/process.h"

#include <algorithm>

constexpr int octree_algorithm = 2; // value of the option volume_gradation_algorithm

namespace
{

// The volume mesher with its input, on a context of their own: nobody listens to what it says.
struct volume_mesher {
    orvel_context *context = nullptr;
    orvel_mesh *input = nullptr;
    orvel_ralm_session *session = nullptr;

    volume_mesher() = default;
    volume_mesher(const volume_mesher &) = delete;
    volume_mesher &operator=(const volume_mesher &) = delete;
    ~volume_mesher()
    {
        orvel_ralm_session_delete(session);
        orvel_mesh_delete(input);
        orvel_context_delete(context);
    }

    [[nodiscard]] int begin(const veldra_process &run)
    {
        context = orvel_context_new();
        if (!context)
            return status_no_memory;
        TRY(orvel_context_set_banner(context, 0));
        TRY(orvel_context_set_interrupt_callback(context, run.interrupt, run.interrupt_data));
        input = orvel_mesh_new_in_memory(context);
        session = orvel_ralm_session_new(context);
        return input && session ? status_ok : status_no_memory;
    }
};

struct triangle {
    int32_t points[3]; // from 1
};

} // namespace

// ---- Input ----

// Quadrangles become two triangles; what repeats a point is left out.
static int add_triangles(buffer<triangle> &triangles, const int points[4], int count, bool reversed)
{
    for (int k = 2; k < count; k++) {
        int32_t a = points[0] + 1, b = points[k - 1] + 1, c = points[k] + 1;
        if (a == b || b == c || c == a)
            continue;
        if (reversed)
            std::swap(a, c);
        TRY(triangles.append({{a, b, c}}));
    }
    return status_ok;
}

static int gradation_volume_input_mesh(const dcm &model, orvel_mesh *mesh)
{
    buffer<triangle> triangles;
    for (const dcm_face &face : model.faces)
        for (int i = 0; face.mesh && i < face.mesh->face_element_count; i++) {
            const dcm_element &element = face.mesh->elements[i];
            int points[4] = {0};
            for (int k = 0; k < element.kind; k++)
                points[k] = face.points[element.vertices[k] - 1];
            TRY(add_triangles(triangles, points, element.kind, face.orientation < 0));
        }
    for (const dcm_polygonal_face &face : model.polygonal_faces)
        TRY(add_triangles(triangles, face.points, face.side_count, false));
    TRY(orvel_mesh_set_vertex_count(mesh, model.point_count()));
    TRY(orvel_mesh_set_triangle_count(mesh, triangles.count));
    for (int i = 1; i <= model.point_count(); i++) {
        TRY(orvel_mesh_set_vertex_coordinates(mesh, i, model.xyz[i - 1].data()));
        TRY(orvel_mesh_set_vertex_tag(mesh, i, i));
    }
    for (int i = 0; i < triangles.count; i++)
        TRY(orvel_mesh_set_triangle_vertices(mesh, i + 1, triangles[i].points));
    return status_ok;
}

// ---- Pairs ----

static int collect_surface_edges(const dcm &model, pair_hash &edges)
{
    const auto add = [&](int a, int b) { return hash_stored(pair_hash_insert_unordered(edges, {a + 1, b + 1})); };
    TRY(pair_hash_resize(edges, 3 * model.point_count() + 1, 3 * model.point_count()));
    for (const dcm_face &face : model.faces)
        for (int i = 0; face.mesh && i < face.mesh->face_element_count; i++) {
            const dcm_element &element = face.mesh->elements[i];
            for (int k = 0; k < element.kind; k++)
                TRY(add(face.points[element.vertices[k] - 1],
                        face.points[element.vertices[(k + 1) % element.kind] - 1]));
        }
    for (const dcm_polygonal_face &face : model.polygonal_faces)
        for (int k = 0; k < face.side_count; k++)
            TRY(add(face.points[k], face.points[(k + 1) % face.side_count]));
    for (const dcm_wire &wire : model.wires)
        for (int k = 1; k < wire.points.count; k++)
            TRY(add(wire.points[k - 1], wire.points[k]));
    return status_ok;
}

int gradation_volume_pairs_from_tetra(const dcm &model, orvel_mesh *tetrahedra, pair_hash &pairs)
{
    pair_hash surface;
    int32_t count = 0;
    TRY(collect_surface_edges(model, surface));
    TRY(orvel_mesh_get_tetrahedron_count(tetrahedra, &count));
    TRY(pair_hash_resize(pairs, std::max(count, 1), count));
    for (int32_t t = 1; t <= count; t++) {
        int32_t v[4], tags[4];
        TRY(orvel_mesh_get_tetrahedron_vertices(tetrahedra, t, v));
        for (int k = 0; k < 4; k++)
            TRY(orvel_mesh_get_vertex_tag(tetrahedra, v[k], &tags[k]));
        for (int k = 0; k < 4; k++) { // a round through the corners; the other two edges belong to neighbours too
            const int_pair edge{tags[k], tags[(k + 1) % 4]};
            if (edge.a && edge.b && !hash_find<same_members>(surface, edge)) // the mesher's own vertices have tag 0
                TRY(hash_stored(pair_hash_insert_unordered(pairs, edge)));
        }
    }
    return status_ok;
}

int gradation_volume_pairs_ralm(const dcm &model, pair_hash &pairs)
{
    constexpr const char *options[][2] = {{"verbose", "0"},
                                          {"number_of_subdomains", "1"},
                                          {"max_number_of_threads", "1"},
                                          {"optimisation", "no"},
                                          {"insert_surface", "no"},
                                          {"internal_points", "no"},
                                          {"optimisation_level", "minimal"},
                                          {"internal_points_removal_effort", "minimal"},
                                          {"remove_bounding_box", "no"}};
    veldra_process &run = *model.run;
    volume_mesher mesher;
    TRY(mesher.begin(run));
    for (const auto &option : options)
        TRY(orvel_ralm_session_set_param(mesher.session, option[0], option[1]));
    if (run.debug)
        TRY(orvel_ralm_session_set_param(mesher.session, "debug", "1"));
    TRY(gradation_volume_input_mesh(model, mesher.input));
    TRY(orvel_ralm_session_set_input_mesh(mesher.session, mesher.input));
    TRY(veldra_checked(run, orvel_ralm_session_compute_mesh(mesher.session), "UNABLE TO PROCESS VOLUMIC GRADATION\n"));
    orvel_mesh *tetrahedra = nullptr;
    TRY(orvel_ralm_session_get_mesh(mesher.session, &tetrahedra));
    return gradation_volume_pairs_from_tetra(model, tetrahedra, pairs);
}

int gradation_volume_pairs(const dcm &model, pair_hash &pairs)
{
    return model.run->params.volume_gradation_algorithm == octree_algorithm
               ? gradation_volume_pairs_octant(model, pairs)
               : gradation_volume_pairs_ralm(model, pairs);
}
