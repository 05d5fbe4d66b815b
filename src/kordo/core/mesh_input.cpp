#include "kordo/core/mesh_input.h"

#include "mesh2cad/cad/build.h"
#include "mesh2cad/cad/face_locator.h"
#include "mesh2cad/classes/classify.h"
#include "mesh2cad/hybrid/hybrid_build.h"
#include "mesh2cad/import/import.h"

#include <algorithm>

static int send(int code, const char *text, const int *data, int data_count, void *sink)
{
    kordo_process *process = static_cast<kordo_process *>(sink);
    return code == 0 ? kordo_message_emit(process, code, text)
                     : kordo_message_emit_data(process, code, data, data_count, nullptr, 0, text);
}

static mesh2cad_settings settings_of(kordo_process &process)
{
    const kordo_options &o = process.options;
    mesh2cad_settings s;
    s.context = process.context;
    s.ridge_angle = o.ridge_angle;
    s.compute_ridges = o.compute_ridges;
    s.deformation_control_level = o.deformation_control_level;
    s.use_legacy_curvature_approximation = o.use_legacy_curvature_approximation;
    s.input_mesh_resolution_length = o.input_mesh_resolution_length;
    s.max_size = o.max_size;
    s.respect_tags = o.respect_tags;
    s.clear_tags = o.clear_tags;
    s.composite_tags = o.create_tag_on_collision || o.propagate_tag_on_collapse;
    s.respect_required_entities = o.respect_required_entities;
    s.debug = o.debug;
    s.verbosity = o.verbose_level;
    s.message = send;
    s.message_sink = &process;
    s.parent = process.parent;
    return s;
}

// In files for printers each triangle has vertices of its own.
static void report_loose_elements(kordo_process &process)
{
    const buffer<mesh2cad_working_face> &faces = process.conversion->faces;
    const bool are_loose =
        faces.count > 1 && std::all_of(faces.begin(), faces.end(), [](const auto &face) {
            return std::all_of(std::begin(face.neighbours), std::end(face.neighbours), [](int f) { return f <= 0; });
        });
    if (are_loose && !process.options.process_3d_topology)
        kordo_message_emit(&process, 0,
                           "Warning : the elements of the input mesh share no vertices: each stays a face by itself, "
                           "unless the option process_3d_topology joins them\n");
}

static int convert(kordo_process &process)
{
    mesh2cad_context &conversion = *process.conversion;
    TRY(mesh2cad_import_mesh(conversion));
    report_loose_elements(process);
    TRY(mesh2cad_classify(conversion));
    TRY(mesh2cad_build_cad(conversion, process.cad, process.dcad));
    process.owns_cad = 1;
    TRY(mesh2cad_required_discretizations(conversion, process.cad, process.dcad));
    if (process.options.ignore_tags) {
        owned<mesh2cad_face_locator_table> tags;
        TRY(mesh2cad_face_locators_new(conversion, tags));
        process.input_tags = tags.release();
    }
    return mesh2cad_import_periodicity(conversion, process.cad);
}

int kordo_make_cad_from_mesh(kordo_process &process)
{
    process.conversion = mesh2cad_new(process.input_mesh, settings_of(process)).release();
    if (!process.conversion)
        return status_no_memory;
    const int status = convert(process);
    process.input_mesh_quadratic = process.conversion->quadratic;
    return status;
}

int kordo_make_cad_from_hybrid(kordo_process &process)
{
    hybrid_cad made;
    const int status = hybrid_cad_build(process.cad, process.dcad, settings_of(process), made);
    process.conversion = made.conversion.release();
    process.translation = made.translation.release();
    TRY(status);
    process.cad = std::exchange(made.cad, nullptr);
    process.dcad = std::exchange(made.dcad, nullptr);
    process.owns_cad = 1;
    return status_ok;
}
