// The surface stage of a pass: every face that is marked gets a new mesh. With worker threads the costliest faces start
// first, and the calling thread imports each mesh as it is ready. Faces that depend on others, the members of periodic
// classes, and those that are one given element are meshed on the calling thread afterwards. A face that cannot be
// meshed is reported, and the others go on.

#include "run/run.h"

#include "facemesh/patch_mesher.h"
#include "foundation/heap_sort.h"
#include "foundation/held_messages.h"
#include "foundation/interrupt.h"
#include "foundation/text.h"
#include "foundation/thread_pool.h"
#include "run/periodic_mesh.h"
#include "run/shared_sides.h"
#include "sizing/cad_properties.h"
#include "sizing/line_maps.h"
#include "sizing/process.h"
#include "sizing/size_background.h"

#include <algorithm>

// ---- On any thread ----

static bool is_to_mesh(const dcm_face &face)
{
    return (face.flags & (dcm_face_to_mesh | dcm_face_not_meshed)) == dcm_face_to_mesh;
}

static const int *class_of(const dcm &model, const dcm_face &face)
{
    return (model.flags & dcm_periodic) && model.periodicity ? hash_value(model.periodicity->face_class_of, face.id)
                                                             : nullptr;
}

static void advance_progress(veldra_process &run)
{
    if (run.progress_done >= run.progress_total)
        return; // the total leaves out that faces around a missing one are meshed twice
    const double before = std::floor(run.progress_span * run.progress_done / run.progress_total);
    run.progress_done++;
    const double after = std::floor(run.progress_span * run.progress_done / run.progress_total);
    if (before != after)
        pass_report_progress(run, run.progress_start + after);
}

void surface_mesher_report(dcm_face &face, int code, const char *text, int status)
{
    int32_t count = 0;
    if (orvel_cad_face_get_original_id_count(face.cad, &count) != status_ok)
        return;
    for (int i = 1; i <= count; i++) {
        int32_t id = 0;
        if (orvel_cad_face_get_original_id(face.cad, i, &id) != status_ok)
            continue;
        char line[257];
        format_text(line, text, id, status);
        veldra_message_emit_data(*face.model->run, code, &id, 1, nullptr, 0, line);
    }
}

// Takes everything out of a face but the points of its boundary and its embedded points.
static void leave_unmeshed(dcm_face &face)
{
    face.flags |= dcm_face_not_meshed;
    face.model->flags |= dcm_missing_patch;
    face.background.reset();
    if (!face.mesh)
        return;
    dcm_face_mesh &mesh = *face.mesh;
    mesh.vertex_count = mesh.boundary_point_count + mesh.embedded_point_count;
    mesh.uv.count = std::min(mesh.uv.count, mesh.vertex_count);
    face.points.count = std::min(face.points.count, mesh.vertex_count);
    mesh.elements.clear();
    mesh.face_element_count = 0;
}

// The run goes on without a face that cannot be meshed, unless memory is exhausted: then no other one can be, either.
static int give_up(dcm_face &face, int status)
{
    if (status == status_no_memory)
        return status;
    surface_mesher_report(face, 8001, " The CAD face with id %ld cannot be meshed (error %ld)\n", status);
    veldra_message_format(*face.model->run, "Cannot generate mesh for patch %ld (id : %ld | error %ld)\n",
                          face.index + 1, cad_known_id(face.cad), status);
    surface_mesher_report_faults(face);
    leave_unmeshed(face);
    return status_ok;
}

// Writes a dump of a face in debug mode; its name tells the first three passes apart.
static int dump(dcm_face &face, const char *name, int (*write)(dcm_face &, const char *))
{
    const veldra_process &run = *face.model->run;
    if (!run.debug)
        return status_ok;
    text_buffer prefix;
    TRY(prefix.append_format("%s/%s", run.debug_path(), name));
    if (run.pass <= 3)
        TRY(prefix.append_format(".%d", run.pass));
    return write(face, prefix.c_str());
}

// Gathers the boundary of a face; the mesh that it had stays behind as its size field.
static int gather_boundary(dcm_face &face)
{
    if (face.model->run->sizes_come_from_points() && face.mesh)
        TRY(size_background_mesh_build(face));
    TRY(surface_mesher_prepare_face(face));
    return dump(face, "bdr", surface_mesher_dump_face_boundary);
}

// Whether the sizes at the points of a fresh face mesh are those that the rules give: its mesher asked them there.
static bool has_sizes(const veldra_process &run)
{
    return !run.sizes_come_from_points() && run.destructuring_coefficient == 0;
}

// Gives a face mesh its sizes. In an update the size maps give them, after the stage.
static int size_vertices(dcm_face &face)
{
    veldra_process &run = *face.model->run;
    const int status = run.flags & run_update ? status_ok : dcm_compute_face_maps(face);
    return veldra_checked(run, status, "Failure in computing face maps (%ld)\n");
}

static int take_mesh(dcm_face &face)
{
    if (!has_sizes(*face.model->run))
        TRY(size_vertices(face));
    return dump(face, "fmsh", surface_mesher_dump_face_mesh);
}

static bool is_for_workers(const dcm &model, const dcm_face &face)
{
    int32_t imposed = 0;
    return !class_of(model, face) && orvel_cad_face_geometry_is_imposed(face.cad, &imposed) == status_ok && !imposed;
}

// ---- Worker threads ----

void surface_mesher_job::release()
{
    orvel_context *context = mesher.context;
    mesher.release();
    mesher.context = nullptr;
    orvel_context_delete(context);
}

int surface_mesher_job_run(void *argument)
{
    surface_mesher_job &job = *static_cast<surface_mesher_job *>(argument);
    job.status = patch_mesher_compute(job.mesher.mesher);
    if (job.status == status_ok && !(job.face->flags & dcm_face_partial)) // nobody else touches that face meanwhile
        job.status = surface_mesher_list_elements(*job.face, *job.mesher.mesher);
    return job.status;
}

// What meshing a face costs, from its boundary; surfaces that close or collapse take longer.
static double cost_of(const dcm_face &face)
{
    double cost = face.embedded_points.count;
    for (const dcm_edge &edge : face.edges)
        cost += edge.discretization.points.count - 1;
    for (const dcm_edge &edge : face.edges)
        if (edge.flags & dcm_edge_degenerated)
            return 4 * cost;
    int32_t periodic[2] = {0, 0};
    double period[2] = {0, 0};
    (void)orvel_cad_face_get_surface_periodicity(face.cad, &periodic[0], &periodic[1], &period[0], &period[1]);
    return cost * (period[0] != 0 ? 2 : 1) * (period[1] != 0 ? 2 : 1);
}

static int list_faces(const dcm &model, buffer<weighted_id> &list)
{
    for (const dcm_face &face : model.faces)
        if (is_to_mesh(face) && is_for_workers(model, face))
            TRY(list.append({face.index, cost_of(face)}));
    surface_mesher_sort_jobs(list.count, list.data);
    return status_ok;
}

static int configure(dcm_face &face, surface_mesher_job &job)
{
    const veldra_process &run = *face.model->run;
    orvel_context *context = orvel_context_new();
    if (!context)
        return status_no_memory;
    job.face = &face;
    job.mesher.context = context;
    TRY(orvel_context_set_message_callback(context, run.message, run.message_data));
    TRY(orvel_context_set_interrupt_callback(context, run.interrupt, run.interrupt_data));
    TRY(job.mesher.make(context));
    return surface_mesher_set_face_params(face, *job.mesher.mesher);
}

static int collect(surface_mesher_job &job)
{
    dcm_face &face = *job.face;
    int status = surface_mesher_second_try(face, job.mesher, job.status);
    if (status == status_ok)
        status = surface_mesher_take_result(face, *job.mesher.mesher);
    job.release();
    return status == status_ok ? take_mesh(face) : give_up(face, status);
}

// Makes room for the points of the faces still to come, as many as those before them brought: growing face by face
// would copy all points again and again.
static void reserve_points(dcm &model, int first_point, int done, int left)
{
    constexpr int64_t most_growth = 3, most_points = INT32_MAX; // the first faces are the largest
    const int64_t count = model.point_count(), of_face = (count - first_point) / done;
    if (count + of_face > model.sizes.capacity)
        (void)dcm_points_reserve(model, static_cast<int>(std::min({of_face * left, most_growth * count, most_points})));
}

// Takes the faces as the workers end them.
static int collect_jobs(dcm &model, thread_pool &pool, int count, records<held_messages> &said)
{
    const veldra_process &run = *model.run;
    const int first_point = model.point_count();
    for (int done = 1; done <= count; done++) {
        surface_mesher_job &job = *static_cast<surface_mesher_job *>(thread_pool_take(pool));
        if (run.verbose)
            advance_progress(*model.run);
        TRY(check_interrupt(run.interrupt, run.interrupt_data));
        const message_hold hold(&said[job.face->index]);
        TRY(collect(job));
        reserve_points(model, first_point, done, count - done);
    }
    return status_ok;
}

int surface_mesher_run_threaded(dcm &model)
{
    veldra_process &run = *model.run;
    buffer<weighted_id> list;
    TRY(list_faces(model, list));
    if (list.empty())
        return status_ok;

    records<surface_mesher_job> jobs; // however the stage ends, the workers are done before these go
    TRY(jobs.make(list.count));
    const step_workers workers(run.on_thread);
    if (!workers.pool)
        return status_no_memory;
    const auto &threads = workers.pool->threads;
    int running = 0;
    for (int i = 0; i < list.count; i++) {
        // One more worker for each face that finds none. When no more can be had those that there are do all the work.
        if (running == threads.count() && running < run.max_number_of_threads)
            if (const int status = thread_pool_grow(*workers.pool, running + 1); threads.count() == 0)
                return status;
        dcm_face &face = model.faces[list[i].id];
        surface_mesher_job &job = jobs[i];
        TRY(check_interrupt(run.interrupt, run.interrupt_data));
        TRY(gather_boundary(face));
        if (const int status = configure(face, job); status != status_ok) {
            job.release();
            TRY(give_up(face, status));
            if (run.verbose)
                advance_progress(run);
            continue;
        }
        TRY(thread_pool_submit(
            *workers.pool, [](void *argument) { (void)surface_mesher_job_run(argument); }, &job));
        running++;
    }
    records<held_messages> said; // heard in the order of the model, whichever worker ends first
    TRY(said.make(model.faces.count));
    const int status = collect_jobs(model, *workers.pool, running, said);
    for (const held_messages &of_face : said)
        message_send_held(of_face);
    return status;
}

// ---- The calling thread ----

// Of the faces meshed in this stage, one that the CAD declares periodic with the given one; the face that was meshed
// for their class when possible. -1 when there is none.
static int copy_source(const dcm &model, const dcm_face &face, int class_face, const buffer<char> &meshed)
{
    int32_t count = 0;
    if (orvel_cad_get_face_id_periodicity_count(model.cad, face.id, &count) != status_ok)
        return -1;
    int source = -1;
    for (int i = 1; i <= count; i++) {
        int32_t id = 0;
        if (orvel_cad_get_face_id_periodicity(model.cad, face.id, i, &id) != status_ok)
            continue;
        const int *index = hash_value(model.periodicity->face_index_of, id);
        if (!index || !meshed[*index])
            continue;
        if (*index == class_face)
            return class_face;
        if (source < 0)
            source = *index;
    }
    return source;
}

// Meshes a face that has its boundary.
static int mesh_face(dcm_face &face, buffer<char> &meshed, int &status)
{
    const veldra_process &run = *face.model->run;
    status = surface_mesher_mesh_face(face);
    if (status != status_ok) {
        TRY(check_interrupt(run.interrupt, run.interrupt_data)); // a stop ends the mesher as a fault does
        return give_up(face, status);
    }
    meshed[face.index] = 1;
    return take_mesh(face);
}

// A face on which no mesh of its class fits, for example because its inside is another one, leaves the class.
static int mesh_for_itself(dcm_face &face, buffer<char> &meshed)
{
    constexpr int not_respected = 8005;
    veldra_process &run = *face.model->run;
    TRY(check_interrupt(run.interrupt, run.interrupt_data)); // a stop ends the mesher as a fault does
    const int id = cad_known_id(face.cad);
    const int32_t data[] = {0, 0, 1, id}; // as for a declaration: its number and the ids on both sides, where known
    char text[257];
    int status = status_ok;
    format_text(text, "The CAD face with id %ld is not like its periodic partners, and is meshed for itself\n", id);
    veldra_message_emit_data(run, not_respected, data, 4, nullptr, 0, text);
    face.model->flags |= dcm_lost_periodicity;
    periodic_mesh_leave_class(face);
    return mesh_face(face, meshed, status);
}

// A copied point has at most the sizes of its source, which hold for the whole class.
static void limit_sizes(const dcm &model, const aniso_metric &source, aniso_metric &copy)
{
    if (!model.run->params.anisotropic())
        copy.size() = std::min(copy.size(), source.size());
    else
        for (int i = 0; i < 3; i++)
            copy.sizes[i] = std::min(copy.sizes[i], source.sizes[i]);
}

static int copy_face(dcm_face &face, dcm_face &source, buffer<char> &meshed)
{
    dcm &model = *face.model;
    const int first = face.points.count; // new point
    const int status = periodic_mesh_copy_face(face, source);
    if (status != status_ok)
        return status == status_no_memory ? status : mesh_for_itself(face, meshed);
    face.background.reset();
    meshed[face.index] = 1;
    for (int k = first; k < face.points.count; k++) // for an update, which has no maps
        model.sizes[face.points[k]] = model.sizes[source.points[k]];
    TRY(size_vertices(face));
    for (int k = first; k < face.points.count; k++)
        limit_sizes(model, model.sizes[source.points[k]], model.sizes[face.points[k]]);
    TRY(dump(face, "fmsh", surface_mesher_dump_face_mesh));
    buffer<aniso_metric> &wanted = face.mesh->wanted;
    TRY(wanted.resize(face.points.count));
    for (int k = 0; k < wanted.count; k++)
        wanted[k] = model.sizes[face.points[k]];
    return status_ok;
}

// The faces whose partners came later than they did.
static int copy_late_faces(dcm &model, buffer<int> &late, buffer<char> &meshed)
{
    for (bool progress = true; progress;) {
        progress = false;
        int kept = 0;
        for (const int index : late) {
            const int source = copy_source(model, model.faces[index], -1, meshed);
            if (source < 0) {
                late[kept++] = index;
                continue;
            }
            TRY(copy_face(model.faces[index], model.faces[source], meshed));
            progress = true;
        }
        late.count = kept;
    }
    for (const int index : late)
        TRY(mesh_for_itself(model.faces[index], meshed));
    return status_ok;
}

// A face of a class for which another face, or none when that failed, was meshed.
static int mesh_like_class(dcm_face &face, int class_face, buffer<int> &late, buffer<char> &meshed)
{
    dcm &model = *face.model;
    if (class_face < 0) {
        veldra_message_format(*model.run, "Periodic patch %ld not meshed\n", cad_known_id(face.cad));
        leave_unmeshed(face);
        return status_ok;
    }
    const int source = copy_source(model, face, class_face, meshed);
    return source < 0 ? late.append(face.index) : copy_face(face, model.faces[source], meshed);
}

int surface_mesher_run_sequential(dcm &model)
{
    veldra_process &run = *model.run;
    buffer<char> meshed; // faces of periodic classes meshed in this stage
    buffer<int> late;
    TRY(meshed.resize(model.faces.count));
    if (model.periodicity)
        hash_clear(model.periodicity->class_meshed_face);
    const int first_point = model.point_count();
    int done = 0;
    for (dcm_face &face : model.faces) {
        if (!is_to_mesh(face) || ((model.flags & dcm_threaded) && is_for_workers(model, face)))
            continue;
        if ((run.flags & run_sequential_progress) && run.verbose)
            advance_progress(run);
        TRY(check_interrupt(run.interrupt, run.interrupt_data));
        TRY(gather_boundary(face));

        const int *face_class = class_of(model, face);
        int_map *meshed_for = face_class ? &model.periodicity->class_meshed_face : nullptr;
        int class_face = -1;
        if (meshed_for && int_map_get(*meshed_for, *face_class, class_face)) {
            TRY(mesh_like_class(face, class_face, late, meshed));
            continue;
        }
        if (meshed_for && run.pass == 1)
            TRY(periodic_mesh_gather_requests(face));
        int status = status_ok;
        TRY(mesh_face(face, meshed, status));
        if (meshed_for)
            TRY(hash_stored(hash_set(*meshed_for, *face_class, status == status_ok ? face.index : -1)));
        if (status != status_ok)
            continue;
        reserve_points(model, first_point, ++done, model.faces.count - face.index - 1);
    }
    return copy_late_faces(model, late, meshed);
}

// ---- The stage ----

// A point on several faces keeps the size that the last of them gave, whatever the order in which they were meshed, or
// that of its curve where it is smaller.
static void keep_boundary_sizes(dcm &model)
{
    const bool anisotropic = model.run->params.anisotropic();
    for (dcm_face &face : model.faces) {
        if (!face.mesh)
            continue;
        buffer<aniso_metric> &wanted = face.mesh->wanted;
        for (int i = 0; i < wanted.count; i++) {
            const int point = face.points[i];
            const float on_curve = model.sizes[point].size();
            model.boundary_sizes[point] = wanted[i];
            if (!anisotropic && on_curve > 0 && on_curve < wanted[i].size())
                model.boundary_sizes[point].size() = on_curve;
        }
        wanted.release();
    }
}

int surface_mesher_run(dcm &model)
{
    veldra_process &run = *model.run;
    if (run.params.thread_safe && run.max_number_of_threads >= 2) {
        model.flags |= dcm_threaded;
        TRY(veldra_checked(run, surface_mesher_run_threaded(model),
                           "Failure in the multithread surface mesh generation\n"));
    }
    const int status = veldra_checked(run, surface_mesher_run_sequential(model),
                                      "Failure in the sequential surface mesh generation\n");
    keep_boundary_sizes(model);
    return status == status_ok ? surface_mesher_part_shared_sides(model) : status;
}
