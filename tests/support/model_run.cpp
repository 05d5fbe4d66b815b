/*
 * Prepares a meshing run on a model and turns the face meshes it leaves into one mesh that can be
 * checked. The constructor fills the parameters and points the callbacks at the object, so that
 * messages, polls and thread starts end in its fields; set_up then imports the model and resolves
 * the sizes from those parameters. mesh() reads the face meshes, so it has elements to collect
 * only once faces have been meshed. check() and measure() each build such a mesh, hand it to the
 * checks and delete it again.
 */
#include "support/model_run.h"

#include "linemesh/line_mesher.h"
#include "run/periodic_mesh.h"
#include "sizing/size_rules.h"

#include <gtest/gtest.h>

#include <algorithm>

// Only the first integer and the first real datum are kept. A message without text or data leaves
// the defaults, an empty string and 0.
static int keep_message(orvel_message *message, void *data)
{
    model_run &at = *static_cast<model_run *>(data);
    run_message kept;
    const char *text = nullptr;
    const int32_t *ids = nullptr;
    const double *values = nullptr;
    int32_t count = 0;
    (void)orvel_message_get_number(message, &kept.number);
    if (orvel_message_get_text(message, &text) == 0 && text)
        kept.text = text;
    if (orvel_message_get_integer_data(message, &ids, &count) == 0 && count > 0)
        kept.id = ids[0];
    if (orvel_message_get_real_data(message, &values, &count) == 0 && count > 0)
        kept.value = values[0];
    at.messages.push_back(kept);
    return 0;
}

// The poll is counted before it is compared: with stop_at_poll = 3 the third poll asks to stop,
// and so does each later one.
static int poll(int32_t *stop, void *data)
{
    model_run &at = *static_cast<model_run *>(data);
    *stop = ++at.polls >= at.stop_at_poll && at.stop_at_poll > 0;
    return 0;
}

model_run::model_run(orvel_context *context, const cad_model &cad, const run_options &options) : model(cad)
{
    run.context = context;
    run.message = keep_message;
    run.interrupt = poll;
    // The callbacks keep the address of this object, so it must stay where it is as long as the
    // run can call them.
    run.message_data = run.interrupt_data = this;
    run.on_thread = {[](void *data) { return ++static_cast<model_run *>(data)->started, 0; }, this,
                     [](void *data) { return ++static_cast<model_run *>(data)->stopped, 0; }, this};
    run.verbose = options.verbose;
    run.progress_end = run.progress_span = 95;
    format_text(run.element_code, "%s", options.code);
    run.flags = run_sequential_progress;

    veldra_params &params = run.params;
    params.physical_mode = size_mode_global;
    params.physical_size_relative = options.size;
    params.min_size_relative = 0.001;
    // The upper limit gives way to a larger wanted size: 0.1 leaves it at 0.2, but 0.5 raises it
    // to 0.5.
    params.max_size_relative = std::max(0.2, options.size);
    params.chordal_error_relative = 1;
    params.periodic_tolerance_relative = 1e-5;
    params.surface_angle = params.curve_angle = 8;
    // The factor and its logarithm must change together; a gradation of 0 leaves both at their
    // defaults.
    if (options.gradation > 0) {
        params.gradation = options.gradation;
        params.gradation_log = std::log(options.gradation);
    }
    run.gradation_iterations = options.gradation_iterations;
    params.thread_safe = 1;
    run.max_number_of_threads = options.threads;
}

model_run::~model_run()
{
    owned<line_mesher>(run.lines).reset();
}

// The import reads what is assigned here, so `dcad` has to be set before this call. The periodic
// classes are built from the imported model.
int model_run::set_up()
{
    run.model = owned<dcm>::make();
    if (!run.model)
        return status_no_memory;
    run.model->run = &run;
    run.model->cad = model.cad;
    run.model->dcad = dcad;
    TRY(dcm_import_cad(*run.model));
    TRY(periodic_mesh_build_classes(*run.model));
    return size_resolve_params(run);
}

int model_run::count(int number) const
{
    int n = 0;
    for (const run_message &message : messages)
        n += message.number == number;
    return n;
}

// The element with model points from 1 and no point twice; at a pole a quadrangle is a triangle, and a triangle
// nothing.
static std::vector<int32_t> corners(const dcm_face &face, const dcm_element &element)
{
    std::vector<int32_t> points;
    for (int k = 0; k < element.kind; k++) {
        // Element vertices are numbers in the face from 1, whose entries in `points` count model
        // points from 0. Vertex 3 with points[2] = 7 becomes 8.
        const int32_t point = face.points[element.vertices[k] - 1] + 1;
        if (std::find(points.begin(), points.end(), point) == points.end())
            points.push_back(point);
    }
    if (points.size() < 3)
        points.clear();
    // A reversed face has its elements turned round, so that their normals follow the orientation
    // of the face.
    if (face.orientation < 0)
        std::reverse(points.begin(), points.end());
    return points;
}

orvel_mesh *model_run::mesh()
{
    const dcm &from = *run.model;
    struct tagged_element {
        std::vector<int32_t> points;
        int tag;
    };
    std::vector<tagged_element> elements;
    int quadrangles = 0;
    for (const dcm_face &face : from.faces)
        for (int i = 0; face.mesh && i < face.mesh->face_element_count; i++)
            if (auto points = corners(face, face.mesh->elements[i]); !points.empty()) {
                // Counted by the corners that are left and not by the element's kind, because the
                // counts below must fit the collapsed elements.
                quadrangles += points.size() == 4;
                elements.push_back({std::move(points), face.id});
            }
    // Points are numbered in the order of first use, 0 meaning not yet met. Elements (5, 9, 2) and
    // (9, 5, 7) become (1, 2, 3) and (2, 1, 4). Faces that use the same model point thereby share
    // a vertex.
    std::vector<int32_t> numbers(static_cast<size_t>(from.point_count()) + 1); // of the points that elements use
    std::vector<int> used;
    for (tagged_element &element : elements)
        for (int32_t &point : element.points) {
            int32_t &number = numbers[static_cast<size_t>(point)];
            if (number == 0) {
                used.push_back(point - 1);
                number = static_cast<int32_t>(used.size());
            }
            point = number;
        }
    const int vertices = static_cast<int>(used.size());
    orvel_mesh *made = orvel_mesh_new_in_memory(run.context);
    const int triangles = static_cast<int>(elements.size()) - quadrangles;
    bool fine = made && orvel_mesh_set_vertex_count(made, vertices) == 0 &&
                orvel_mesh_set_triangle_count(made, triangles) == 0 &&
                orvel_mesh_set_quadrangle_count(made, quadrangles) == 0;
    for (int i = 0; fine && i < vertices; i++)
        fine = orvel_mesh_set_vertex_coordinates(made, i + 1, from.xyz[used[static_cast<size_t>(i)]].data()) == 0;
    // Triangles and quadrangles are numbered separately, each from 1; the flag `quadrangle` picks
    // the counter.
    int counts[2] = {0, 0};
    for (const tagged_element &element : elements) {
        const bool quadrangle = element.points.size() == 4;
        const int n = ++counts[quadrangle];
        fine = fine && (quadrangle ? orvel_mesh_set_quadrangle_vertices(made, n, element.points.data()) == 0 &&
                                         orvel_mesh_set_quadrangle_tag(made, n, element.tag) == 0
                                   : orvel_mesh_set_triangle_vertices(made, n, element.points.data()) == 0 &&
                                         orvel_mesh_set_triangle_tag(made, n, element.tag) == 0);
    }
    if (!fine) {
        orvel_mesh_delete(made);
        return nullptr;
    }
    return made;
}

std::string model_run::check(double relative, double tolerance)
{
    orvel_mesh *made = mesh();
    const std::string faults = check_mesh(made, model, relative, tolerance);
    orvel_mesh_delete(made);
    return faults;
}

// The mesh is measured without its model. A fault fails the test, but the facts are returned all
// the same.
mesh_facts model_run::measure()
{
    std::string faults;
    orvel_mesh *made = mesh();
    const mesh_facts facts = measure_mesh(made, nullptr, faults);
    orvel_mesh_delete(made);
    EXPECT_EQ(faults, "");
    return facts;
}
