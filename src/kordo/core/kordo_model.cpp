// Life of the records of a model, and the small operations on curves.
#include "kordo/core/kordo_model.h"

#include "kordo/periodicity/state.h"

kordo_curve::~kordo_curve()
{
    if (shared && --shared->reference_count == 0)
        owned<kordo_required_discretization>(shared).reset();
    for (const kordo_curve_source &source : sources)
        orvel_cad_edge_delete(source.cad_edge);
    orvel_cad_edge_delete(cad_edge);
}

kordo_wire::~kordo_wire()
{
    for (const kordo_wire_source &source : sources)
        orvel_cad_wire_delete(source.cad_wire);
    orvel_cad_wire_delete(cad_wire);
}

kordo_face::~kordo_face()
{
    curves = {}; // their edges lie on the face
    orvel_cad_face_delete(cad_face);
}

kordo_model::kordo_model() = default;

kordo_model::~kordo_model()
{
    orvel_mesh_delete(fallback_mesh);
}

owned<kordo_curve> kordo_curve_new(kordo_face &face, orvel_cad_edge *cad_edge)
{
    auto curve = owned<kordo_curve>::make();
    if (!curve)
        return nullptr;
    curve->face = &face;
    if (cad_edge) {
        curve->cad_edge = orvel_cad_edge_clone(cad_edge);
        if (!curve->cad_edge || curve->sources.resize(1) != status_ok)
            return nullptr;
        curve->sources[0].cad_edge = orvel_cad_edge_clone(cad_edge);
        if (!curve->sources[0].cad_edge)
            return nullptr;
    }
    return curve;
}

int kordo_curve_remove_sample(kordo_curve &curve, int k)
{
    const int first = curve.first_sample, n = curve.last_sample - first;
    if (n < 2)
        return status_error;
    curve_sample *samples = curve.samples.data;
    std::copy(samples + k + 1, samples + curve.last_sample + 1, samples + k);
    std::copy(samples + first, samples + first + n, samples);
    curve.samples.count = n;
    curve.first_sample = 0;
    curve.last_sample = n - 1;

    if (curve.sources.count == 1) {
        curve.sources[0].first = 0;
        curve.sources[0].last = n - 1;
        return status_ok;
    }
    bool passed = false;
    for (kordo_curve_source &source : curve.sources) {
        if (passed) {
            source.first--;
            source.last--;
        } else if (k < source.last) {
            source.last--;
            passed = true;
        }
        source.first -= first;
        source.last -= first;
    }
    return status_ok;
}

void kordo_face_update_extents(kordo_face &face)
{
    constexpr double nothing = 1e-5, raised = 0.01; // of the other extent
    face.size = face.xyz_box.empty() ? face.model->diagonal : length(face.xyz_box.extents());
    face.uv_extents = face.uv_box.empty() ? vec2{INFINITY, INFINITY} : face.uv_box.extents();
    face.uv_diagonal = length(face.uv_extents);
    double &du = face.uv_extents.x, &dv = face.uv_extents.y;
    if (du < nothing * dv)
        du = raised * dv;
    else if (dv < nothing * du)
        dv = raised * du;
}

int kordo_curve_compare_orientation(const kordo_curve &a, const kordo_curve &b)
{
    const kordo_model *model = a.face->model;
    if (model) {
        const int start = kordo_curve_vertex(b, kordo_first_end).id;
        if (start != kordo_curve_vertex(a, kordo_first_end).id)
            return -1;
        if (start != kordo_curve_vertex(a, kordo_last_end).id)
            return 1;
    }
    // A closed curve: by the directions at its ends.
    if (a.last_sample <= a.first_sample || b.last_sample <= b.first_sample)
        return 1;
    const auto step = [](const kordo_curve &c, int from, int to) { return c.samples[to].xyz - c.samples[from].xyz; };
    const vec3 d1 = step(a, a.first_sample, a.first_sample + 1);
    const vec3 d2 = step(b, b.first_sample, b.first_sample + 1);
    const vec3 d3 = step(b, b.last_sample, b.last_sample - 1);
    const double l1 = length(d1), l2 = length(d2), l3 = length(d3);
    if (l1 > 0 && l2 > 0 && l3 > 0)
        return dot(d1, d2) / l2 >= dot(d1, d3) / l3 ? 1 : -1;
    if (model)
        kordo_trace(*model, 20, "Unable to decide curve orientation (%e, %e, %e) !!\n", l1, l2, l3);
    return 1;
}

bool kordo_curve_is_degenerated(const kordo_curve &curve)
{
    constexpr double much_shorter = 0.001; // in space than in the parameter plane, beside the size of the face
    if (curve.flags & kordo_curve_point_curve)
        return true;
    const kordo_face &face = *curve.face;
    if (!(curve.uv_length > 0) || !(face.uv_diagonal > 0))
        return false;
    const kordo_process &process = *face.model->process;
    const bool in_sliver = process.working_mode == kordo_mode_sliver && (face.flags & kordo_face_sliver);
    const length_option &tolerance =
        in_sliver ? process.options.sliver_patches_tolerance : process.options.sewing_tolerance;
    return curve.xyz_length < tolerance.absolute &&
           curve.xyz_length / curve.uv_length < much_shorter * face.size / face.uv_diagonal;
}

bool kordo_curve_in_periodicity(const kordo_curve &curve)
{
    const kordo_periodicity_state *state = curve.face->model->periodicity.get();
    int32_t id = 0;
    return state && curve.cad_edge && orvel_cad_edge_get_id(curve.cad_edge, &id) == status_ok &&
           hash_find(state->periodic_edge_ids, id);
}

bool kordo_face_in_periodicity(const kordo_face &face)
{
    const kordo_periodicity_state *state = face.model->periodicity.get();
    int32_t id = 0;
    return state && orvel_cad_face_get_id(face.cad_face, &id) == status_ok && hash_find(state->periodic_face_ids, id);
}
