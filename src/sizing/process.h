// One meshing run: its parameters, its model and how it speaks to the caller. A compute call makes it from the
// session's options; every pass works on it.
#pragma once

#include "foundation/interrupt.h"
#include "foundation/memory.h"
#include "foundation/message.h"
#include "foundation/text.h"
#include "foundation/thread_pool.h"
#include "orvel_core.h"
#include "sizing/boundary_layer.h"
#include "sizing/dcm.h"
#include "sizing/options.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <mutex>

struct line_mesher;

// ---- Parameters ----

// A function of the caller's with its user data.
template <class function> struct size_function {
    function call = nullptr;
    void *data = nullptr;

    explicit operator bool() const { return call != nullptr; }

    // Takes the function of a size map, whose type vouches for its form.
    void take(orvel_any_fn any, void *user_data)
    {
        call = reinterpret_cast<function>(any);
        data = user_data;
    }
};

// The caller's sizes; those not set are null. Metrics are six reals: xx, xy, yy, xz, yz, zz.
struct size_functions {
    size_function<orvel_size_face_fn> face_size;           // CAD face at uv
    size_function<orvel_size_face_fn> tag_size;            // likewise, translated from sizes given on face tags
    size_function<orvel_size_face_fn> face_metric;         // CAD face at uv
    size_function<orvel_size_edge_fn> edge_size;           // CAD edge or wire at t
    size_function<orvel_size_point_fn> point_size;         // CAD vertex
    size_function<orvel_size_geometric_fn> face_geometric; // CAD face
    size_function<orvel_size_geometric_fn> edge_geometric; // CAD edge or wire
    size_function<orvel_size_pair_fn> point_geometric;     // CAD vertex, the second value counts
    size_function<orvel_size_pair_fn> edge_aniso;          // CAD edge or wire: along and across
    size_function<orvel_size_layer_fn> boundary_layer;     // CAD edge
    size_function<orvel_size_count_fn> edge_count;         // CAD edge or wire: required number of points
    size_function<orvel_size_space_fn> xyz_size;           // point in space
    size_function<orvel_size_space_fn> xyz_metric;         // point in space
    size_function<orvel_size_point_fn> vertex_size;        // vertex of the mesh that an update changes
    size_function<orvel_size_point_fn> vertex_metric;      // likewise
};

constexpr unsigned params_anisotropic = 0x1;

// The sizes wanted, as the set-up makes them of the options and an update changes them: where an option has the same
// name, this one counts. Lengths come in two forms, relative to the model size and absolute; size_resolve_params makes
// all of them absolute.
struct veldra_params {
    int geometric_mode = 0; // size_mode_
    int physical_mode = 0;
    double min_size = 0, min_size_relative = 0;
    double max_size = 0, max_size_relative = 0;
    double forced_max_size = 0, forced_max_size_relative = 0; // no element may be larger; 0 is none
    double size_on_ridges = 0;                                // 0 is none
    int thread_safe = 0;                                      // the CAD may be evaluated on several threads
    double physical_size = 0, physical_size_relative = 0;
    double anisotropy = 0;                     // smallest size over the largest one of a metric, 0 is no limit
    double surface_angle = 0, curve_angle = 0; // degrees, 0 is no angle rule
    double chordal_error = 0, chordal_error_relative = 0;
    int force_chordal_error = 0;
    double gradation = 0, gradation_log = 0; // on the surface, 0 is none
    double volume_gradation = 0, volume_gradation_log = 0;
    double periodic_tolerance = 0, periodic_tolerance_relative = 0;

    size_functions sizes;
    mutable std::atomic<bool> has_raised_sizes = false; // some that they gave were below min_size
    mutable std::atomic<bool> has_wrong_metric = false; // one that they gave has no size in some direction
    mutable std::atomic<int> size_refusal = 0;          // what one of them answered in place of a size
    mutable std::atomic<bool> has_missing_sizes = false; // some of their answers were no numbers

    // Derived from the angles by size_resolve_params.
    double surface_chord_factor = 0, surface_one_minus_cos = 0;
    double curve_chord_factor = 0;
    double fallback_curvature = 0; // where a surface or curve gives none

    owned<boundary_layer_set> boundary_layers; // built once in the set-up

    // Kept for updates.
    buffer<int> output_vertices; // per model point its vertex of the output mesh, 0 is none
    buffer<aniso_metric> told;   // the sizes of these vertices, where they may be other ones than those of the points

    unsigned flags = 0; // params_

    bool anisotropic() const { return flags & params_anisotropic; }
    bool graded() const { return gradation != 0 || volume_gradation != 0; }

    // Asks for a size that the run cannot do without. A refusal is kept, to be told: the status alone doesn't say whose
    // it is.
    template <class function, class... values> int ask(const size_function<function> &size, values... v) const
    {
        const int status = size.call(v..., size.data);
        if (status != status_ok)
            size_refusal = status;
        return status == status_warning ? status_error : status;
    }

    // Asks for sizes that the run can do without. That some are missing is kept, to be told.
    template <class function, class... values>
    bool has_answer(const size_function<function> &size, int id, values *...v) const
    {
        const bool has = size.call(id, v..., size.data) == status_ok;
        if (!has || (std::isnan(*v) || ...))
            has_missing_sizes = true;
        return has;
    }

    // Lowers a size to the one that a function of the caller's wants, if there is one and it wants any.
    template <class function, class... values>
    int lower(double &h, const size_function<function> &size, values... v) const
    {
        double wanted = -1;
        if (size)
            TRY(ask(size, v..., &wanted));
        if (wanted > 0)
            h = std::min(h, wanted);
        else if (std::isnan(wanted))
            has_missing_sizes = true;
        return status_ok;
    }
};

// ---- Run ----

constexpr unsigned run_update = 0x1;       // remeshes after a change of sizes
constexpr unsigned run_second_order = 0x2; // second-order input: new points of lines are evaluated on surfaces
constexpr unsigned run_sequential_progress = 0x4;
constexpr unsigned run_graded = 0x8; // a gradation went over the sizes at the points since the caller gave them

// Its options are those that were settled for it.
struct veldra_process : veldra_options, listener {
    orvel_context *context = nullptr;

    veldra_params params;
    owned<dcm> model;
    line_mesher *lines = nullptr; // owned; veldra_process_delete frees it, since only upper floors know it

    int pass = 1;
    orvel_element_generation_map *element_generation = nullptr; // borrowed, null without

    // Progress, in percent: `done` of `total` units move it from start to end.
    double progress_start = 0, progress_end = 0, progress_span = 0;
    double progress_total = 0, progress_done = 0;

    std::FILE *debug_file = nullptr; // the session's
    std::mutex message_lock;         // workers speak too

    // The gradation of the size field between two passes, with the proximity of `walls`; null while there is none.
    int (*grade_sizes)(dcm &model, bool walls) = nullptr;

    unsigned flags = 0; // run_

    // Whether the sizes are those at the points of the last meshes, where a gradation or an update left them. Otherwise
    // the rules give them anywhere: the options, the caller's functions and the geometry.
    bool sizes_come_from_points() const { return pass > 1 && (params.graded() || (flags & run_update)); }
};

// ---- Messages ----

constexpr int message_progress = 9001;

// Sends a text to the caller, under the number as given (0 for plain information), and writes it to the debug file. All
// senders may be called from any thread. They answer the callback's status, -1 when the message cannot be made.
int veldra_message_emit(veldra_process &run, int number, const char *text);

// Sends a text with data, under the number message_base + code.
int veldra_message_emit_data(veldra_process &run, int code, const int *integers, int integer_count, const double *reals,
                             int real_count, const char *text);

// Sends a formatted sentence with number 0.
template <class... values> int veldra_message_format(veldra_process &run, const char *format, const values &...v)
{
    char text[512];
    format_text(text, format, v...);
    return veldra_message_emit(run, 0, text);
}

// The status of a step, after which the caller may stop the run. When it failed for another reason, a sentence that may
// hold the number of the pass is sent.
inline int veldra_checked(veldra_process &run, int status, const char *format)
{
    const int wish = check_interrupt(run.interrupt, run.interrupt_data);
    if (status != status_ok && wish == status_ok)
        veldra_message_format(run, format, run.pass);
    return status == status_ok ? wish : status;
}

// For loops over points, curves or faces.
[[nodiscard]] inline int veldra_check_interrupt(const veldra_process &run)
{
    return check_interrupt_in_loop(run.interrupt, run.interrupt_data);
}

// Seconds that this thread has worked. What else the machine does then makes no other mesh.
double veldra_work_seconds();
