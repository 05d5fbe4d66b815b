// The build reads every face twice: a few points of each edge first, since how finely curves are sampled depends on the
// size of face and model, then the samples themselves, from which the exact sizes come.
#include "kordo/core/model_build.h"

#include "kordo/core/face_discard.h"
#include "kordo/core/face_threads.h"
#include "kordo/core/identities.h"
#include "kordo/core/torn_points.h"

constexpr int message_lost_wire = 8002; // that of a face

// ---- Build ----

// Sets the diagonal of the model, on which the sizes of faces without a box depend.
static void size_model(kordo_model &model)
{
    model.diagonal = length(model.box.extents());
    for (kordo_face *face : model.faces)
        kordo_face_update_extents(*face);
}

template <class point> static void add_box(kordo_box<point> &box, const kordo_box<point> &part)
{
    if (!part.empty()) {
        box.add(part.low);
        box.add(part.high);
    }
}

// Grows the boxes of a face by a few points of its edges.
static int scan_edges(kordo_face &face)
{
    constexpr int points = 5; // of an edge
    int32_t edges = 0;
    int found = 0, failed = 0;
    TRY(orvel_cad_face_get_edge_count(face.cad_face, &edges));
    for (int32_t i = 1; i <= edges; i++) {
        orvel_cad_edge *edge = nullptr;
        double tmin = 0, tmax = 0;
        TRY(orvel_cad_face_get_edge(face.cad_face, i, &edge));
        TRY(orvel_cad_edge_get_range(edge, &tmin, &tmax));
        for (int k = 0; k < points; k++) {
            vec2 uv;
            vec3 xyz;
            const double t = tmin + (tmax - tmin) * k / (points - 1);
            if (orvel_cad_edge_curve(edge, t, uv.data(), nullptr, nullptr) != status_ok ||
                surface_point(face.cad_face, uv, xyz) != status_ok || !std::isfinite(length2(uv)) ||
                !std::isfinite(length2(xyz))) {
                failed++;
                continue;
            }
            face.uv_box.add(uv);
            face.xyz_box.add(xyz);
            found++;
        }
    }
    if (failed > 0)
        kordo_trace(*face.model, 100, "face @%ld : %ld points of its edges can't be evaluated, %ld can\n", face.face_id,
                    failed, found);
    return status_ok;
}

static int add_face(kordo_model &model, orvel_cad_face *cad_face)
{
    auto made = owned<kordo_face>::make();
    if (!made)
        return status_no_memory;
    kordo_face &face = *made;
    face.model = &model;
    face.face_id = model.faces.count() + 1;
    face.cad_face = orvel_cad_face_clone(cad_face);
    if (!face.cad_face)
        return status_no_memory;
    TRY(scan_edges(face));
    face.given_uv_box = face.uv_box;
    TRY(kordo_face_find_periods(face));
    add_box(model.box, face.xyz_box);
    return model.faces.append(std::move(made));
}

static int add_faces(kordo_model &model)
{
    int32_t count = 0;
    TRY(orvel_cad_get_face_count(model.cad, &count));
    TRY(model.faces.reserve(count));
    for (int32_t i = 1; i <= count; i++) {
        orvel_cad_face *cad_face = nullptr;
        TRY(kordo_check_interrupt_in_loop(*model.process));
        TRY(orvel_cad_get_face(model.cad, i, &cad_face));
        TRY(add_face(model, cad_face));
    }
    return status_ok;
}

// The curve of an edge, and the boxes of its samples.
struct sampled_edge {
    owned<kordo_curve> curve;
    kordo_box<vec2> uv;
    kordo_box<vec3> xyz;
};

static void measure_curve(const kordo_curve &curve, kordo_box<vec2> &uv, kordo_box<vec3> &xyz)
{
    if (curve.flags & kordo_curve_not_discretized)
        return;
    for (int k = curve.first_sample; k <= curve.last_sample; k++) {
        uv.add(curve.samples[k].uv);
        xyz.add(curve.samples[k].xyz);
    }
}

// One face may have most of the edges, so they are shared out one by one. The boxes of the faces become those of their
// samples, whose number is added to `count`.
static int sample_edges(kordo_model &model, int64_t &count)
{
    struct edge_of_face {
        kordo_face *face;
        int number;
    };
    constexpr int a_thread = 4; // fewer are not worth one
    buffer<edge_of_face> edges;
    records<sampled_edge> sampled;
    for (kordo_face *face : model.faces) {
        int32_t edge_count = 0;
        TRY(orvel_cad_face_get_edge_count(face->cad_face, &edge_count));
        for (int number = 1; number <= edge_count; number++)
            TRY(edges.append({face, number}));
    }
    TRY(sampled.make(edges.count));
    const auto sample = [&](int i) {
        auto &[curve, uv, xyz] = sampled[i];
        TRY(kordo_edge_make_curve(*edges[i].face, edges[i].number, curve));
        measure_curve(*curve, uv, xyz);
        return status_ok;
    };
    TRY(kordo_in_parallel(model, edges.count, a_thread, sample));
    for (kordo_face *face : model.faces) {
        face->uv_box.clear();
        face->xyz_box.clear();
    }
    for (int i = 0; i < edges.count; i++) {
        auto &[curve, uv, xyz] = sampled[i];
        kordo_face &face = *edges[i].face;
        add_box(face.uv_box, uv);
        add_box(face.xyz_box, xyz);
        if (!(curve->flags & kordo_curve_not_discretized))
            count += curve->last_sample - curve->first_sample + 1;
        TRY(face.curves.append(std::move(curve)));
    }
    return status_ok;
}

static int sample_faces(kordo_model &model, int64_t &count)
{
    TRY(sample_edges(model, count));
    model.box.clear();
    for (kordo_face *face : model.faces) {
        const int edges = face->curves.count();
        TRY(kordo_face_finish_curves(*face));
        for (int i = edges; i < face->curves.count(); i++) // CAD points
            measure_curve(*face->curves[i], face->uv_box, face->xyz_box);
        add_box(model.box, face->xyz_box);
    }
    size_model(model);
    return status_ok;
}

// A single stray point of an edge makes the first sizes, and with them all samples, far too coarse. Its curve is found
// out while it is sampled, so the sizes that follow are sound.
static int sample_faces_again(kordo_model &model, int64_t &count)
{
    for (kordo_face *face : model.faces)
        face->curves = {};
    model.input_required_point_count = 0;
    count = 0;
    return sample_faces(model, count);
}

static owned<kordo_wire> make_wire(kordo_model &model, orvel_cad_wire *cad_wire)
{
    auto wire = owned<kordo_wire>::make();
    if (!wire || wire->sources.resize(1) != status_ok)
        return nullptr;
    wire->model = &model;
    wire->cad_wire = orvel_cad_wire_clone(cad_wire);
    wire->sources[0].cad_wire = orvel_cad_wire_clone(cad_wire);
    return wire->cad_wire && wire->sources[0].cad_wire ? std::move(wire) : nullptr;
}

static int report_lost_wire(kordo_model &model, orvel_cad_wire *cad_wire)
{
    int32_t id = 0;
    char text[128];
    TRY(orvel_cad_wire_get_id(cad_wire, &id));
    format_text(text, "The function of the CAD wire with id %ld fails: the mesh lacks the wire\n", id);
    kordo_message_emit_data(model.process, message_lost_wire, &id, 1, nullptr, 0, text);
    model.lost_count++;
    return status_ok;
}

static int add_wires(kordo_model &model, int64_t &count)
{
    int32_t wires = 0;
    TRY(orvel_cad_get_wire_count(model.cad, &wires));
    TRY(model.wires.reserve(wires));
    for (int32_t i = 1; i <= wires; i++) {
        orvel_cad_wire *cad_wire = nullptr;
        TRY(orvel_cad_get_wire(model.cad, i, &cad_wire));
        auto wire = make_wire(model, cad_wire);
        if (!wire)
            return status_no_memory;
        const int status = kordo_wire_discretize(*wire);
        if (status == status_no_memory)
            return status;
        if (status != status_ok) {
            TRY(report_lost_wire(model, cad_wire));
            continue;
        }
        for (int k = wire->first_sample; k <= wire->last_sample; k++, count++)
            model.box.add(wire->samples[k].xyz);
        TRY(model.wires.append(std::move(wire)));
    }
    return status_ok;
}

int kordo_model_build(kordo_model &model)
{
    if (!model.cad)
        return status_error;
    TRY(add_faces(model));
    size_model(model);
    int64_t samples = 0;
    const double first_diagonal = model.diagonal;
    TRY(sample_faces(model, samples));
    if (samples > 1 && model.diagonal < 0.1 * first_diagonal)
        TRY(sample_faces_again(model, samples));
    TRY(add_wires(model, samples));
    if (model.faces.empty() && model.wires.empty()) { // a mesh of required elements alone, for example
        kordo_message_emit(model.process, -1, "Nothing is left to mesh\n");
        return status_error;
    }
    size_model(model);
    if (samples <= 1)
        TRY(kordo_model_box_from_surfaces(model));
    const int buckets = std::max(11, model.faces.count() / 100);
    return hash_resize(model.duplicate_face_pairs, buckets, buckets);
}

// ---- Initial topology ----

int kordo_initialise_topology(kordo_model &model)
{
    for (int f = 0; f < model.faces.count(); f++)
        model.faces[f]->face_id = f + 1;
    TRY(kordo_model_number_xyz_edges(model));
    TRY(kordo_find_torn_points(model));
    TRY(kordo_model_number_xyz_vertices(model));
    constexpr int a_thread = 20; // faces; fewer are not worth one
    TRY(kordo_visit_faces(model, a_thread, kordo_face_build_uv_points));
    model.initial_xyz_edge_count = model.xyz_edges.count();
    for (kordo_face *face : model.faces) {
        if ((face->flags & (kordo_face_to_discard | kordo_face_removed)) != kordo_face_to_discard)
            continue;
        TRY(kordo_face_discard(*face, kordo_discard_undefined_curves));
        model.removed_face_collapsed_count++;
    }
    return status_ok;
}

// ---- Analysis ----

static void count_kinds(const kordo_curve &curve, kordo_topology_counts &counts)
{
    const bool degenerated = curve.flags & kordo_curve_degenerated;
    counts.micro_curves += (curve.flags & kordo_curve_tiny_uv) != 0;
    if (!(curve.flags & kordo_curve_boundary)) {
        counts.internal_curves++;
        return;
    }
    counts.degenerated_curves += degenerated;
    counts.small_curves += (curve.flags & kordo_curve_small) != 0;
    const int start = kordo_curve_vertex(curve, kordo_first_end).id;
    if (!degenerated && start == kordo_curve_vertex(curve, kordo_last_end).id) {
        kordo_trace(*curve.face->model, 100, "closed curve of face @%ld at vertex %ld\n", curve.face->face_id, start);
        counts.closed_curves++;
    }
}

static void count_uses(const kordo_curve &curve, kordo_topology_counts &counts)
{
    if (curve.flags & kordo_curve_degenerated)
        return;
    const int uses = kordo_curve_xyz_edge(curve).use_count;
    if (uses == 1 && (curve.flags & kordo_curve_boundary))
        counts.free_curves++;
    if (uses >= 3) {
        counts.high_order_curves++;
        counts.high_order_edges += 1.0 / uses;
    }
}

static void count_face(const kordo_face &face, kordo_topology_counts &counts)
{
    counts.uv_wrong_faces += !(face.flags & kordo_face_uv_ok);
    counts.tight_faces += (face.flags & kordo_face_rescaled) != 0;
    counts.removed_faces += (face.flags & kordo_face_removed) != 0;
    for (const kordo_curve *curve : face.curves) {
        if (curve->flags & kordo_curve_point_curve)
            counts.internal_points++;
        else if (curve->flags & kordo_curve_removed)
            counts.collapsed_curves++;
        else
            count_kinds(*curve, counts);
        if (kordo_curve_is_present(curve))
            count_uses(*curve, counts);
    }
}

int kordo_model_analyse_topology(kordo_model &model)
{
    model.counts = {};
    for (const kordo_face *face : model.faces)
        count_face(*face, model.counts);

    const kordo_topology_counts &c = model.counts;
    constexpr int reports = 20;
    kordo_trace(model, reports, "degen : %ld\n", c.degenerated_curves);
    kordo_trace(model, reports, "internal : %ld\n", c.internal_curves);
    kordo_trace(model, reports, "uv wrong : %ld\n", c.uv_wrong_faces);
    kordo_trace(model, reports, "collapsed curves : %ld\n", c.collapsed_curves);
    kordo_trace(model, reports, "free curves : %ld\n", c.free_curves);
    kordo_trace(model, reports, "high order (>2) curves : %ld (%ld edges)\n", c.high_order_curves,
                c.whole_high_order_edges());
    kordo_trace(model, reports, "closed curves : %ld\n", c.closed_curves);
    kordo_trace(model, reports, "micro curves : %ld\n", c.micro_curves);
    kordo_trace(model, reports, "small curves : %ld\n", c.small_curves);
    kordo_trace(model, reports, "micro faces : %ld\n", 0);
    kordo_trace(model, reports, "uv tight faces : %ld\n", c.tight_faces);
    kordo_trace(model, reports, "REMOVED faces : %ld\n", c.removed_faces);
    return status_ok;
}
