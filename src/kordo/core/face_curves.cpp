// The curves of a face, its CAD points and the wires, sampled when the model is built. Properties of the CAD go into
// the flags, and points that the caller imposes on an edge are found again along its samples.
#include "foundation/geometry.h"
#include "kordo/core/curve_sampling.h"
#include "kordo/core/model_build.h"
#include "kordo/uvtopo/uv_range.h"
#include "kordo/xyztopo/curve_measure.h"
#include "sizing/cad_properties.h"

constexpr int message_unrespected_point = 5109;
constexpr double rounding_of_t = 1e-9; // of a curve's parameter range
constexpr double unbounded = 1000;     // stands for an infinite parameter

// ---- Properties ----

static int read_edge_properties(kordo_curve &curve, orvel_cad_edge *edge)
{
    const struct {
        int property;
        uint32_t flag;
    } properties[] = {{cad_edge_required, kordo_curve_required},
                      {cad_edge_ridge, kordo_curve_ridge},
                      {cad_edge_closed, kordo_curve_closed_ends_identified}};
    int32_t present = 0;
    for (const auto &p : properties) {
        TRY(orvel_cad_edge_query_property(edge, p.property, &present));
        if (present)
            curve.flags |= p.flag;
    }
    TRY(orvel_cad_edge_query_property(edge, cad_edge_internal, &present));
    if (!present)
        curve.flags |= kordo_curve_boundary;
    TRY(orvel_cad_edge_get_degenerated(edge, &present));
    if (present)
        curve.flags |= kordo_curve_degenerated_candidate;
    return status_ok;
}

static int read_end_properties(kordo_curve &curve, orvel_cad_edge *edge)
{
    const struct {
        int (*read)(orvel_cad_edge *, int32_t *, int32_t *);
        const uint32_t *flags;
    } properties[] = {{orvel_cad_edge_get_extremities_required_property, kordo_curve_end_required},
                      {orvel_cad_edge_get_extremities_corner_property, kordo_curve_end_corner},
                      {orvel_cad_edge_get_extremities_artificial_property, kordo_curve_end_artificial}};
    int32_t ends[2] = {0, 0};
    for (const auto &p : properties) {
        TRY(p.read(edge, &ends[0], &ends[1]));
        for (int end = 0; end < 2; end++)
            if (ends[end] & 1)
                curve.flags |= p.flags[end];
    }
    TRY(orvel_cad_edge_get_extremities_tag(edge, &ends[0], &ends[1]));
    for (int end = 0; end < 2; end++)
        curve.end_tags[end] = curve.face->model->process->options.respect_tags && ends[end] != 0;
    return status_ok;
}

// ---- Samples ----

// Whether the surface halfway between two points in the parameter plane lies between them in space, too.
static bool follows_surface(const kordo_face &face, const curve_sample &a, const curve_sample &b)
{
    constexpr double same_place = 1e-6; // of the face
    vec3 middle;
    return surface_point(face.cad_face, 0.5 * (a.uv + b.uv), middle) == status_ok &&
           length(middle - 0.5 * (a.xyz + b.xyz)) <= 0.5 * length(b.xyz - a.xyz) + same_place * face.size;
}

// How many steps lead from one point of an edge to the next: on a periodic surface a step of half a period could as
// well go the other way round. Longer ones lead along a pole, when the edge has no other points; else u or v only
// starts again.
static int steps_between(const kordo_face &face, const curve_sample &a, const curve_sample &b, int points)
{
    constexpr double longest_step = 0.1, half = 0.5 + 1e-6; // in periods
    const vec2 period = kordo_face_periods(face);
    double step = 0;
    for (int axis = 0; axis < 2; axis++)
        if (period[axis] > 0)
            step = std::max(step, std::fabs(b.uv[axis] - a.uv[axis]) / period[axis]);
    if (step > half && (points > 2 || !follows_surface(face, a, b)))
        return 1;
    return static_cast<int>(std::clamp(std::ceil(step / longest_step - 1e-6), 1.0, 1000.0));
}

// The edge's own polyline, when it has one.
static int take_support_vertices(kordo_curve &curve, orvel_cad_edge *edge, int &count)
{
    const double *t = nullptr, *uv = nullptr, *xyz = nullptr;
    count = 0;
    if (orvel_cad_edge_get_support_vertices(edge, &count, nullptr, nullptr, nullptr) != status_ok || count == 0)
        return status_ok;
    TRY(orvel_cad_edge_get_support_vertices(edge, &count, &t, &uv, &xyz));
    TRY(curve.samples.reserve_exact(count));
    for (int k = 0; k < count; k++) {
        const curve_sample next{t[k], {uv[2 * k], uv[2 * k + 1]}, {xyz[3 * k], xyz[3 * k + 1], xyz[3 * k + 2]}};
        const curve_sample last = k > 0 ? curve.samples.back() : next;
        const int steps = steps_between(*curve.face, last, next, count);
        for (int i = 1; i < steps; i++) {
            const double part = static_cast<double>(i) / steps;
            TRY(curve.samples.append({last.t + part * (next.t - last.t), last.uv + part * (next.uv - last.uv),
                                      last.xyz + part * (next.xyz - last.xyz)}));
        }
        TRY(curve.samples.append(next));
    }
    curve.last_sample = curve.sources[0].last = curve.samples.count - 1;
    kordo_curve_update_lengths(curve);
    return status_ok;
}

int kordo_edge_make_curve(kordo_face &face, int number, owned<kordo_curve> &made)
{
    orvel_cad_edge *edge = nullptr;
    int32_t well_defined = 0;
    double tmin = 0, tmax = 0;
    TRY(orvel_cad_face_get_edge(face.cad_face, number, &edge));
    made = kordo_curve_new(face, edge);
    if (!made)
        return status_no_memory;
    kordo_curve &curve = *made;
    curve.index_in_face = number - 1;
    TRY(orvel_cad_edge_get_wdef(edge, &well_defined));
    TRY(orvel_cad_edge_get_range(edge, &tmin, &tmax));
    int count = 0;
    TRY(take_support_vertices(curve, edge, count));
    const char *how = count != 0 ? "imp - disc4" : well_defined ? "disc34" : "disc4";
    kordo_trace(*face.model, 100, "%s @%ld : %ld\n", how, face.face_id, number);
    if (count != 0)
        return status_ok;
    int done = 0; // or else the curve is marked
    return kordo_curve_discretize(curve, tmin, tmax, done);
}

// ---- Imposed points ----

// Walks along the samples of a curve and tells how far along it points lie that come in order.
struct abscissa_walk {
    const kordo_curve &curve;
    int segment = curve.first_sample;
    double passed = 0; // length up to the segment

    double place(double t, const vec3 &p)
    {
        const buffer<curve_sample> &s = curve.samples;
        for (; segment < curve.last_sample && t > s[segment + 1].t; segment++)
            passed += length(s[segment + 1].xyz - s[segment].xyz);
        double along = passed;
        if (segment == curve.last_sample) {
            if (t >= s[segment].t)
                along += length(p - s[segment].xyz);
        } else if (t >= s[segment].t) {
            double part = 0;
            point_segment_dist2(p, s[segment].xyz, s[segment + 1].xyz, part);
            along += part * length(s[segment + 1].xyz - s[segment].xyz);
        }
        return std::min(std::max(along, curve.lt0), curve.lt1);
    }
};

static void report_unrespected_point(const kordo_model &model, orvel_cad_edge *edge, const vec3 &p)
{
    int32_t id = 0;
    if (orvel_cad_edge_get_id(edge, &id) != status_ok)
        id = 0;
    char text[513];
    format_text(text,
                "Warning : A required discretization vertex with the given position (%e, %e, %e) on the CAD edge of id "
                "%i cannot be respected \n",
                p.x, p.y, p.z, id);
    kordo_message_emit_data(model.process, message_unrespected_point, nullptr, 0, p.data(), 3, text);
}

static int read_imposed_points(kordo_curve &curve, orvel_cad_edge *edge, orvel_dcad_edge_discretization *imposed,
                               kordo_required_discretization &record)
{
    const kordo_face &face = *curve.face;
    const kordo_model &model = *face.model;
    const double t_first = kordo_curve_end(curve, kordo_first_end).t, t_last = kordo_curve_end(curve, kordo_last_end).t;
    const double rounding = rounding_of_t * (t_last - t_first);
    abscissa_walk walk{curve};
    vec3 before;
    for (int k = 0; k < record.abscissas.count; k++) {
        double t = 0;
        vec2 uv;
        vec3 xyz;
        TRY(orvel_dcad_edge_discretization_get_vertex_tag(imposed, k + 1, &record.tags[k]));
        TRY(orvel_dcad_edge_discretization_get_vertex_coordinates(imposed, k + 1, &t, uv.data(), xyz.data()));
        if (t < t_first - rounding || t > t_last + rounding)
            report_unrespected_point(model, edge, xyz);
        if (model.process->options.debug)
            kordo_trace(model, 0, "d_dedp %lf %lf %lf %lf %lf %lf\n", t, uv.x, uv.y, xyz.x, xyz.y, xyz.z);
        double &abscissa = record.abscissas[k];
        abscissa = walk.place(t, xyz);
        if (k > 0 && abscissa <= record.abscissas[k - 1]) {
            if (t >= t_first)
                kordo_trace(model, 5, "Warning : required discretization with close points @%ld (%e / %e)\n",
                            face.face_id, length(xyz - before), curve.xyz_length);
            abscissa = record.abscissas[k - 1];
        }
        before = record.points[k] = xyz;
    }
    return status_ok;
}

// What the caller's discrete CAD imposes on an edge. No points at all is an answer too: such an edge stays undivided.
static int read_required_discretization(kordo_curve &curve, orvel_cad_edge *edge, int number)
{
    kordo_model &model = *curve.face->model;
    if (!model.dcad)
        return status_ok;
    orvel_dcad_edge_discretization *imposed = nullptr;
    TRY(orvel_dcad_query_edge_discretization(model.dcad, edge, &imposed));
    if (!imposed)
        return status_ok;
    int32_t required = 0, count = 0;
    TRY(orvel_dcad_edge_discretization_query_property(imposed, dcad_required, &required));
    if (!required)
        return status_ok;
    TRY(orvel_dcad_edge_discretization_get_vertex_count(imposed, &count));
    if (model.process->options.debug) {
        int32_t first_inside = 0, last_inside = 0;
        TRY(orvel_dcad_edge_discretization_query_property(imposed, dcad_first_is_inside, &first_inside));
        TRY(orvel_dcad_edge_discretization_query_property(imposed, dcad_last_is_inside, &last_inside));
        kordo_trace(model, 0, "d_dedc %ld %ld %ld %d %d\n", curve.face->face_id, number, count, first_inside,
                    last_inside);
    }
    owned<kordo_required_discretization> record = owned<kordo_required_discretization>::make();
    if (!record)
        return status_no_memory;
    TRY(record->abscissas.resize(count));
    TRY(record->points.resize(count));
    TRY(record->tags.resize(count));
    TRY(read_imposed_points(curve, edge, imposed, *record));
    curve.flags |= kordo_curve_required_discretization;
    curve.shared = record.release();
    model.input_required_point_count += count;
    return status_ok;
}

// ---- Faces ----

// Calls work(edge, number) for the edges of a face.
template <class function> static int for_every_edge(const kordo_face &face, const function &work)
{
    int32_t count = 0;
    TRY(orvel_cad_face_get_edge_count(face.cad_face, &count));
    for (int number = 1; number <= count; number++) {
        orvel_cad_edge *edge = nullptr;
        TRY(orvel_cad_face_get_edge(face.cad_face, number, &edge));
        TRY(work(edge, number));
    }
    return status_ok;
}

static int add_point_curve(kordo_face &face, orvel_cad_point *point)
{
    owned<kordo_curve> curve = kordo_curve_new(face, nullptr);
    if (!curve)
        return status_no_memory;
    curve_sample sample;
    TRY(orvel_cad_point_get_uv(point, sample.uv.data()));
    const int status = surface_point(face.cad_face, sample.uv, sample.xyz);
    if (status != status_ok || !std::isfinite(length2(sample.xyz))) {
        int32_t id = 0;
        TRY(orvel_cad_point_get_id(point, &id));
        kordo_trace(*face.model, 0, "Surface evaluation failed at the point %ld @%ld\n", id, face.face_id);
        face.flags |= kordo_face_to_discard;
        curve->flags |= kordo_curve_not_discretized;
        sample = {};
    }
    TRY(curve->samples.append(sample));
    if (face.model->process->options.debug)
        kordo_trace(*face.model, 0, "d_ipt %ld %lf %lf\n", face.face_id, sample.uv.x, sample.uv.y);
    curve->flags |= kordo_curve_point_curve;
    curve->cad_point = point;
    curve->index_in_face = face.curves.count();
    return face.curves.append(std::move(curve));
}

int kordo_face_finish_curves(kordo_face &face)
{
    const auto finish = [&](orvel_cad_edge *edge, int number) {
        kordo_curve &curve = *face.curves[number - 1];
        if (curve.flags & kordo_curve_not_discretized)
            face.flags |= kordo_face_to_discard;
        TRY(read_edge_properties(curve, edge));
        TRY(read_end_properties(curve, edge));
        curve.lt1 = curve.xyz_length;
        return read_required_discretization(curve, edge, number);
    };
    TRY(for_every_edge(face, finish));
    int32_t point_count = 0;
    TRY(orvel_cad_face_get_point_count(face.cad_face, &point_count));
    for (int number = 1; number <= point_count; number++) {
        orvel_cad_point *point = nullptr;
        TRY(orvel_cad_face_get_point(face.cad_face, number, &point));
        TRY(add_point_curve(face, point));
    }
    return status_ok;
}

// ---- Wires ----

static int read_wire_properties(kordo_wire &wire)
{
    int32_t artificial[2] = {0, 0};
    TRY(orvel_cad_wire_get_extremities_artificial_property(wire.cad_wire, &artificial[0], &artificial[1]));
    for (int end = 0; end < 2; end++)
        if (artificial[end] & 1)
            wire.flags |= kordo_wire_end_artificial[end];
    return status_ok;
}

int kordo_wire_discretize(kordo_wire &wire)
{
    int32_t count = 0;
    const double *t = nullptr, *xyz = nullptr;
    TRY(orvel_cad_wire_get_support_vertices(wire.cad_wire, &count, &t, &xyz));
    TRY(wire.samples.reserve_exact(count));
    for (int k = 0; k < count; k++) {
        TRY(wire.samples.append({t[k], {xyz[3 * k], xyz[3 * k + 1], xyz[3 * k + 2]}}));
        if (k > 0)
            wire.xyz_length += length(wire.samples[k].xyz - wire.samples[k - 1].xyz);
    }
    wire.last_sample = wire.sources[0].last = count - 1;
    return read_wire_properties(wire);
}

// ---- Models without curves ----

static void add_surface_points(kordo_face &face, const vec2 &low, const vec2 &high)
{
    for (int i = 1; i <= 3; i++) {
        for (int j = 1; j <= 3; j++) {
            const vec2 uv = {low.x + 0.25 * i * (high.x - low.x), low.y + 0.25 * j * (high.y - low.y)};
            vec3 xyz;
            if (surface_point(face.cad_face, uv, xyz) == status_ok && std::isfinite(length2(xyz)))
                face.xyz_box.add(xyz);
        }
    }
}

int kordo_model_box_from_surfaces(kordo_model &model)
{
    if (model.faces.empty())
        return status_error;
    for (kordo_face *face : model.faces) {
        double u[2], v[2];
        TRY(orvel_cad_face_get_surface_parametric_range(face->cad_face, u, v));
        for (double *range : {u, v}) {
            if (std::isinf(range[0]))
                range[0] = -unbounded;
            if (std::isinf(range[1]))
                range[1] = unbounded;
        }
        add_surface_points(*face, {u[0], v[0]}, {u[1], v[1]});
        face->size = length(face->xyz_box.extents());
        if (!face->xyz_box.empty()) {
            model.box.add(face->xyz_box.low);
            model.box.add(face->xyz_box.high);
        }
    }
    model.diagonal = length(model.box.extents());
    return status_ok;
}
