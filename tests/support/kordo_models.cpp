/*
 * Builds models in memory, with a CAD behind them, and measures or checks them for tests. A
 * fixture sets up the context, process, model and CAD, and add_kordo_face() then adds faces whose
 * curves are polylines in the parameters of the surface. number_kordo_model() comes after the last
 * face, since it numbers the edges and vertices of the faces it finds. A step that fails while
 * building ends the program through must().
 */
#include "support/kordo_models.h"

#include "kordo/core/identities.h"
#include "kordo/core/model_check.h"

#include <algorithm>
#include <cstdlib>

// What a fixture needs can't fail, unless the fixture is wrong.
static void must(bool done)
{
    // Unlike an assert, this stays in every build, so calls whose effects are needed can stand
    // inside must().
    if (!done)
        std::abort();
}

static kordo_model &new_model(kordo_process &process)
{
    // The process holds the model by a plain pointer from here on, and the destructor of the
    // fixture has it dropped through the process.
    process.model = owned<kordo_model>::make().release();
    must(process.model != nullptr);
    process.model->process = &process;
    return *process.model;
}

// The header must declare the context before the process and the CAD, and the process before the
// model: the order of declaration, not of this list, decides what is made first.
kordo_fixture::kordo_fixture()
    : context(orvel_context_new()), process(kordo_process_new(context)), model(new_model(*process)),
      cad(orvel_cad_new(context))
{
    process->cad = model.cad = cad;
    process->message = keep_text;
    process->message_data = &texts;
    process->options.sewing_tolerance.absolute = 5e-4;
    process->options.sewing_tolerance_discrete.absolute = 2e-3;
    process->options.sliver_patches_tolerance.absolute = 5e-4;
    process->options.eps_nano.absolute = 1e-5;
}

kordo_fixture::~kordo_fixture()
{
    kordo_process_drop_input(*process); // with the model, whose clones are of this CAD
    orvel_cad_delete(cad);
    orvel_context_delete(context);
}

static void describe_range(orvel_cad_face *face, const model_surface &surface)
{
    constexpr double turn = 2 * 3.141592653589793, inf = INFINITY;
    const double whole[2] = {0, turn}, half[2] = {-turn / 4, turn / 4}, all[2] = {-inf, inf},
                 below[2] = {-inf, surface.height};
    // The range along v for a surface that turns along u. A cylinder keeps the unbounded one, and
    // planes and waves return without any range or period.
    const double *v = all;
    switch (surface.kind) {
    case model_surface::plane:
    case model_surface::wave: return;
    case model_surface::cylinder: break;
    case model_surface::cone: v = below; break;
    case model_surface::sphere: v = half; break;
    case model_surface::torus: v = whole; break;
    }
    // Only a torus closes both ways. Exchanged parameters swap ranges and periods, so an exchanged
    // cylinder runs from 0 to a full turn in v and is periodic in v alone.
    const bool twice = surface.kind == model_surface::torus, exchanged = surface.exchanged;
    orvel_cad_face_set_surface_parametric_range(face, exchanged ? v : whole, exchanged ? whole : v);
    orvel_cad_face_set_surface_periodicity(face, twice || !exchanged, twice || exchanged, turn, turn);
}

static void add_curve(kordo_face &face, orvel_cad_face *cad_face, int edge_id, const kordo_polyline &polyline)
{
    // The points come from the surface itself, so both sets of coordinates agree. The polyline
    // must have at least one point, as its first is addressed below.
    std::vector<vec3> xyz(polyline.size());
    for (size_t i = 0; i < polyline.size(); i++)
        orvel_cad_face_surface(cad_face, polyline[i].data(), xyz[i].data(), nullptr, nullptr, nullptr, nullptr,
                               nullptr);
    const int n = static_cast<int>(polyline.size());
    orvel_cad_edge *edge = orvel_cad_edge_new_newton1(cad_face, edge_id, n, polyline[0].data(), xyz[0].data());
    must(edge != nullptr);
    orvel_cad_edge_set_orientation(edge, 1);

    auto curve = kordo_curve_new(face, edge);
    int32_t count = 0;
    const double *t = nullptr;
    // The edge decides the parameter of each point, and the count must match because the loop
    // below reads t by the index in the polyline.
    must(curve && curve->samples.resize(n) == 0 &&
         orvel_cad_edge_get_support_vertices(edge, &count, &t, nullptr, nullptr) == 0 && count == n);
    for (int i = 0; i < n; i++) {
        curve->samples[i] = {t[i], polyline[i], xyz[i]};
        face.uv_box.add(polyline[i]);
        face.xyz_box.add(xyz[i]);
        if (i > 0) {
            curve->uv_length += length(polyline[i] - polyline[i - 1]);
            curve->xyz_length += length(xyz[i] - xyz[i - 1]);
        }
    }
    // The last sample is inclusive, hence n - 1.
    curve->sources[0].last = curve->last_sample = n - 1;
    curve->lt1 = curve->xyz_length;
    curve->flags = kordo_curve_boundary;
    // Read before the append, so it is the place that the curve is about to take.
    curve->index_in_face = face.curves.count();
    must(face.curves.append(std::move(curve)) == 0);
}

kordo_face *add_kordo_face(kordo_fixture &fixture, const model_surface &surface,
                           const std::vector<kordo_polyline> &polylines)
{
    kordo_model &model = fixture.model;
    const int id = model.faces.count() + 1;
    // The CAD face is given the address of this copy, so the container must not move its elements
    // when it grows.
    fixture.surfaces.push_back(surface);
    orvel_cad_face *cad_face = orvel_cad_face_new(fixture.cad, id, evaluate_model_surface, &fixture.surfaces.back());
    describe_range(cad_face, surface);

    auto made = owned<kordo_face>::make();
    must(static_cast<bool>(made));
    kordo_face *face = made.get();
    face->model = &model;
    face->face_id = id;
    face->cad_face = orvel_cad_face_clone(cad_face);
    // Edge ids run on from face to face, so no two faces of a fixture share one.
    for (const kordo_polyline &polyline : polylines)
        add_curve(*face, cad_face, ++fixture.edge_count, polyline);
    must(model.faces.append(std::move(made)) == 0);

    if (!face->xyz_box.empty()) {
        model.box.add(face->xyz_box.low);
        model.box.add(face->xyz_box.high);
    }
    model.diagonal = length(model.box.extents());
    kordo_face_update_extents(*face);
    return face;
}

int evaluate_or_fail(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                     double dvv[3], void *data)
{
    failing_surface &s = *static_cast<failing_surface *>(data);
    // With calls_left at 2, two calls evaluate the surface and every later one answers -7.
    return s.calls_left-- > 0 ? evaluate_model_surface(uv, xyz, du, dv, duu, duv, dvv, &s.surface) : -7;
}

kordo_polyline kordo_segment(const vec2 &a, const vec2 &b, int n)
{
    // Gives n + 1 points. The end is stored as given rather than computed, so that sides which
    // share a corner meet there exactly.
    kordo_polyline points(1, a);
    for (int i = 1; i < n; i++)
        points.push_back(a + static_cast<double>(i) / n * (b - a));
    points.push_back(b);
    return points;
}

std::vector<kordo_polyline> kordo_rectangle(const vec2 &low, const vec2 &high, int n)
{
    // Counter-clockwise, with the first corner repeated to close the loop.
    const vec2 corners[5] = {low, {high.x, low.y}, high, {low.x, high.y}, low};
    std::vector<kordo_polyline> sides;
    for (int i = 0; i < 4; i++)
        sides.push_back(kordo_segment(corners[i], corners[i + 1], n));
    return sides;
}

void number_kordo_model(kordo_fixture &fixture)
{
    kordo_model &model = fixture.model;
    must(kordo_model_number_xyz_edges(model) == 0 && kordo_model_number_xyz_vertices(model) == 0);
    for (kordo_face *face : model.faces)
        must(kordo_face_build_uv_points(*face) == 0);
    model.initial_xyz_edge_count = model.xyz_edges.count();
}

std::string check_kordo_model(const kordo_model &model)
{
    text_buffer faults;
    // The text is copied into the returned string before the buffer is destroyed.
    return kordo_model_check(model, faults) == status_ok ? faults.c_str() : "out of memory";
}

// Adds up strips along lines of constant u, each as wide as the distance between lines. The
// direction of the curves doesn't matter, as only their crossings with the lines count.
double kordo_enclosed_area(const kordo_face &face)
{
    constexpr int lines = 1000;
    const double low = face.uv_box.low.x, step = face.uv_box.extents().x / lines;
    const auto line_after = [&](double u) {
        return std::clamp(static_cast<int>(std::ceil((u - low) / step - 0.5)), 0, lines);
    };
    std::vector<std::vector<double>> crossings(lines); // by line, u = low + (line + 1/2) step
    for (const kordo_curve *curve : face.curves)
        for (int i = curve->first_sample; step > 0 && kordo_curve_is_boundary(curve) && i < curve->last_sample; i++) {
            const vec2 p = curve->samples[i].uv, q = curve->samples[i + 1].uv;
            // The half-open range counts a point shared by two segments once where the curve
            // passes through a line. A segment of constant u meets no line, so q.x - p.x is never
            // 0 in the division.
            for (int line = line_after(std::min(p.x, q.x)); line < line_after(std::max(p.x, q.x)); line++)
                crossings[line].push_back(p.y + (low + (line + 0.5) * step - p.x) / (q.x - p.x) * (q.y - p.y));
        }
    double area = 0;
    for (std::vector<double> &line : crossings) {
        std::sort(line.begin(), line.end());
        // Sorted crossings pair up as entry and exit: 0, 1, 2, 3 counts 0 to 1 and 2 to 3, and
        // leaves out the hole between.
        for (size_t i = 0; i + 1 < line.size(); i += 2)
            area += step * (line[i + 1] - line[i]);
    }
    // Takes the scale of the face out again: 6 measured under scales 2 and 3 answers 1.
    return area / (face.rescale.x * face.rescale.y);
}
