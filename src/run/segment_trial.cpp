// Tries to mesh a boundary that consists of two segments only. They cross when both cannot be edges of one
// triangulation.

#include "run/segment_trial.h"

#include "facemesh/patch_mesher.h"
#include "run/surface_mesher.h"

int line_mesh_segments_separable(line_mesher &mesher, const line_mesh_trial &trial, bool &separable)
{
    separable = false;
    face_mesher made;
    TRY(made.make(mesher.context));
    patch_mesher &patch = *made.mesher;
    patch.set_listener(mesher);
    TRY(orvel_cad_face_get_surf(trial.face, &patch.surface, &patch.surface_data));
    TRY(patch_mesher_set_vertex_count(&patch, trial.vertex_count));
    TRY(patch_mesher_set_edge_count(&patch, 2));
    for (int i = 0; i < trial.vertex_count; i++)
        patch.boundary->vertices[i + 1] = {trial.uv[i], trial.xyz[i], i + 1, 0};
    for (int k = 0; k < 2; k++) {
        const int(&ends)[2] = trial.segments[k];
        patch.boundary->edges[k + 1] = {{ends[0] + 1, ends[1] + 1}, patch_edge_internal, 0, k + 1, k + 1};
    }
    patch.flags = (patch.flags | patch_isotropic_insertion) & ~patch_anisotropic;
    TRY(patch_mesher_build_domain(&patch));
    separable = patch_mesher_boundary_mesh(&patch, 0) == status_ok;
    return status_ok;
}
