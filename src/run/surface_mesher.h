// One face of the surface stage: from its boundary points to a patch mesher, and from there back into the model. Only
// the calling thread may use these.
#pragma once

#include "orvel_core.h"

struct dcm_face;
struct patch_mesher;

// A patch mesher with its attachment to a context, which must outlive it.
struct face_mesher {
    orvel_context *context = nullptr;
    patch_mesher *mesher = nullptr;

    face_mesher() = default;
    face_mesher(const face_mesher &) = delete;
    face_mesher &operator=(const face_mesher &) = delete;
    ~face_mesher() { release(); }

    [[nodiscard]] int make(orvel_context *on); // a new one
    void release();
};

// Gives the face a new face mesh that holds its boundary and embedded points.
[[nodiscard]] int surface_mesher_prepare_face(dcm_face &face);

// Configures a mesher for a prepared face and gives it the boundary.
[[nodiscard]] int surface_mesher_set_face_params(dcm_face &face, patch_mesher &mesher);
[[nodiscard]] int surface_mesher_export_boundary(dcm_face &face, patch_mesher &mesher);
[[nodiscard]] int surface_mesher_export_boundary_alt(dcm_face &face, patch_mesher &mesher); // of the region to remesh

// Meshes a prepared face from start to end.
[[nodiscard]] int surface_mesher_mesh_face(dcm_face &face);

// Its steps, for a mesher that worked elsewhere and ended with a status: a second try with the whole boundary, after
// one with a part of it failed, or with some triangles, where quadrangles alone folded; and the import with what goes
// with it.
[[nodiscard]] int surface_mesher_second_try(dcm_face &face, face_mesher &mesher, int status);
[[nodiscard]] int surface_mesher_list_elements(dcm_face &face, const patch_mesher &mesher); // on any thread
[[nodiscard]] int surface_mesher_take_result(dcm_face &face, patch_mesher &mesher);

// Sends a text once for every face of the caller that the face stands for: it names that face's id, then a status.
void surface_mesher_report(dcm_face &face, int code, const char *text, int status = 0);

// -1 when a part of the boundary of a meshed face bounds no element: it is open, and the mesh fills a hole of the face.
[[nodiscard]] int surface_mesher_check_boundary(const dcm_face &face);

// Tells why no mesh can fill a prepared face, as far as its boundary and its embedded points show it.
void surface_mesher_report_faults(const dcm_face &face);

// Write mesh files for the eye, named after the prefix and the face.
[[nodiscard]] int surface_mesher_dump_face_boundary(dcm_face &face, const char *prefix);
[[nodiscard]] int surface_mesher_dump_face_mesh(dcm_face &face, const char *prefix);
