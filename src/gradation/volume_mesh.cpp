// Neighbours through the volume by a tetrahedral mesh of it: the surface points are meshed as they are, and every edge
// of a tetrahedron that is no edge of the surface joins two points that face each other.
#include "gradation/gradation.h"

#include "orvel_ralm.h"
#include "sizing/process.h"

#include <algorithm>

// The volume mesher; deleted before its input, which it doesn't read then.
struct volume_mesher {
    surface_input input;
    orvel_ralm_session *session = nullptr;

    volume_mesher() = default;
    volume_mesher(const volume_mesher &) = delete;
    volume_mesher &operator=(const volume_mesher &) = delete;
    ~volume_mesher() { orvel_ralm_session_delete(session); }

    [[nodiscard]] int begin(const dcm &model)
    {
        TRY(gradation_surface_input(model, input));
        TRY(orvel_context_set_interrupt_callback(input.context, model.run->interrupt, model.run->interrupt_data));
        for (int i = 1; i <= model.point_count(); i++)
            TRY(orvel_mesh_set_vertex_tag(input.mesh, i, i));
        session = orvel_ralm_session_new(input.context);
        return session ? orvel_ralm_session_set_input_mesh(session, input.mesh) : status_no_memory;
    }
};

// ---- Pairs ----

static int collect_surface_edges(const dcm &model, pair_hash &edges)
{
    const auto add = [&](int a, int b) { return hash_stored(hash_insert(edges, {a + 1, b + 1})); };
    TRY(hash_resize(edges, 3 * model.point_count() + 1, 3 * model.point_count()));
    for (const dcm_face &face : model.faces)
        for (int i = 0; face.mesh && i < face.mesh->face_element_count; i++) {
            const dcm_element &element = face.mesh->elements[i];
            for (int k = 0; k < element.kind; k++)
                TRY(add(face.point_of(element.vertices[k]), face.point_of(element.vertices[(k + 1) % element.kind])));
        }
    for (const dcm_polygonal_face &face : model.polygonal_faces)
        for (int k = 0; k < face.side_count; k++)
            TRY(add(face.points[k], face.points[(k + 1) % face.side_count]));
    for (const dcm_wire &wire : model.wires)
        for (int k = 1; k < wire.points.count; k++)
            TRY(add(wire.points[k - 1], wire.points[k]));
    return status_ok;
}

int gradation_volume_pairs_from_tetra(const dcm &model, orvel_mesh *tetrahedra, buffer<int_pair> &pairs)
{
    pair_hash known;
    int32_t count = 0;
    TRY(collect_surface_edges(model, known));
    TRY(orvel_mesh_get_tetrahedron_count(tetrahedra, &count));
    for (int32_t t = 1; t <= count; t++) {
        int32_t v[4], tags[4];
        TRY(veldra_check_interrupt(*model.run));
        TRY(orvel_mesh_get_tetrahedron_vertices(tetrahedra, t, v));
        for (int k = 0; k < 4; k++)
            TRY(orvel_mesh_get_vertex_tag(tetrahedra, v[k], &tags[k]));
        for (int k = 0; k < 4; k++) { // a round through the corners; the other two edges belong to neighbours too
            const int_pair edge{tags[k], tags[(k + 1) % 4]};
            if (!edge.a || !edge.b || hash_find(known, edge)) // the mesher's own vertices have tag 0
                continue;
            TRY(hash_stored(hash_insert(known, edge)));
            TRY(pairs.append(edge));
        }
    }
    return status_ok;
}

int gradation_volume_pairs_ralm(const dcm &model, buffer<int_pair> &pairs)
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
    TRY(mesher.begin(model));
    for (const auto &option : options)
        TRY(orvel_ralm_session_set_param(mesher.session, option[0], option[1]));
    if (run.debug)
        TRY(orvel_ralm_session_set_param(mesher.session, "debug", "1"));
    TRY(veldra_checked(run, orvel_ralm_session_compute_mesh(mesher.session), "UNABLE TO PROCESS VOLUMIC GRADATION\n"));
    orvel_mesh *tetrahedra = nullptr;
    TRY(orvel_ralm_session_get_mesh(mesher.session, &tetrahedra));
    return gradation_volume_pairs_from_tetra(model, tetrahedra, pairs);
}

int gradation_volume_pairs(const dcm &model, buffer<int_pair> &pairs)
{
    return model.run->volume_gradation_algorithm == volume_algorithm_octree
               ? gradation_volume_pairs_octant(model, pairs)
               : gradation_volume_pairs_ralm(model, pairs);
}
