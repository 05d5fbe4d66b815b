// The meshing run: the loops over its passes, the surface stage of a pass, and the bookkeeping that other stages ask
// for.
#pragma once

#include "foundation/memory.h"
#include "foundation/metric.h"
#include "orvel_core.h"
#include "run/surface_mesher.h"

struct dcm;
struct dcm_curve_spec;
struct mesh_dump;
struct veldra_process;

// ---- Passes ----

// Meshes the model of a run: one pass, or one more than the gradation iterations while a gradation is active.
// 1 when a face stays unmeshed.
[[nodiscard]] int pass_loop_run(veldra_process &run);

// Meshes the model again after a size map was replaced. 1 when a face stays unmeshed.
[[nodiscard]] int pass_loop_update(veldra_process &run);

// Takes the sizes of all model points from the size maps of an update, and marks what has to be meshed anew; tells
// whether any size changed. Sizes at vertices that are to be graded are kept along the curves.
[[nodiscard]] int pass_begin_update(dcm &model, bool &changed, records<dcm_curve_spec> &on_curves);

// The same sizes for the points of new meshes. `first` says that the meshes are still those that the caller has.
[[nodiscard]] int pass_update_point_sizes(dcm &model, bool first);

void pass_report_progress(veldra_process &run, double percent);

int pass_thread_count(const dcm &model); // that may work on the faces of a model at once

void pass_clear_flags(dcm &model);               // the remesh marks of faces, edges and wires
void pass_mark_around_missing_faces(dcm &model); // the curves of the faces that could not be meshed
void pass_try_missing_faces_again(dcm &model);   // marks those faces for the next pass

// Marks what has to be meshed anew because the sizes of points differ from the reference.
[[nodiscard]] int gradation_mark_changed_sizes(dcm &model, const buffer<aniso_metric> &reference);

// Drops the points that nothing uses, and numbers the others for locality.
[[nodiscard]] int pass_renumber_points(dcm &model);

// Write the meshes of all faces, wires and curves into a file NAME.mesh for the eye. The first one tells faces and
// curves apart by their ids; the second one, in the debug directory, shows only what belongs to groups of faces.
[[nodiscard]] int pass_write_face_meshes(dcm &model, const char *name);
[[nodiscard]] int pass_write_hyperpatch_mesh(dcm &model, const char *name);

// Makes the mesh of the first one, whose vertices are the model points.
[[nodiscard]] int pass_fill_mesh_dump(const dcm &model, mesh_dump &dump);

// ---- Surface stage ----

// One face given to a worker thread. The calling thread fills it, and imports and releases it once it is done.
struct surface_mesher_job {
    dcm_face *face = nullptr;
    face_mesher mesher; // on a context of its own, with the boundary of the face
    int status = 0;     // of the mesher

    ~surface_mesher_job() { release(); }
    void release(); // the mesher and its context
};

// Meshes every face that is marked to be meshed.
[[nodiscard]] int surface_mesher_run(dcm &model);
[[nodiscard]] int surface_mesher_run_threaded(dcm &model);
[[nodiscard]] int surface_mesher_run_sequential(dcm &model);
int surface_mesher_job_run(void *job); // what a worker does
