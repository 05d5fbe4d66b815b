// The vertices that the caller imposes on edges and wires, carried over to the output. They are known by their distance
// along the original curve; each piece of a cut curve takes those that it covers. An end of a piece without an imposed
// vertex is a ghost: the mesh gets a vertex there that nobody asked for.
#include "kordo/core/output_build.h"
#include "kordo/core/summary.h"
#include "sizing/cad_properties.h"
#include "sizing/dcad_copy.h"

constexpr int close_points_message = 5108;
constexpr double same_uv = 1e-8; // of the face's uv diagonal

void output_imposed_window(const kordo_curve &curve, int &first, int &last)
{
    first = 0;
    last = -1;
    if (!(curve.flags & kordo_curve_required_discretization) || !curve.shared)
        return;
    const buffer<double> &all = curve.shared->abscissas;
    first = static_cast<int>(std::lower_bound(all.begin(), all.end(), curve.lt0) - all.begin());
    last = static_cast<int>(std::upper_bound(all.begin() + first, all.end(), curve.lt1) - all.begin()) - 1;
}

namespace
{

// Walks along the samples of a curve, forwards only.
struct curve_walk {
    const kordo_curve &curve;
    int sample = curve.first_sample;
    double along = curve.lt0; // up to the sample, in space
    double uv_along = 0;      // the same in the parameter plane, which is the parameter of the new edge

    // The point at a distance; its t is that of the new edge.
    curve_sample at(double abscissa)
    {
        while (sample < curve.last_sample) {
            const curve_sample &a = curve.samples[sample], &b = curve.samples[sample + 1];
            const double step = length(b.xyz - a.xyz), uv_step = length(b.uv - a.uv);
            if (abscissa <= along + step) {
                const double part = step > 0 ? std::clamp((abscissa - along) / step, 0.0, 1.0) : 0;
                return {uv_along + part * uv_step, a.uv + part * (b.uv - a.uv), a.xyz + part * (b.xyz - a.xyz)};
            }
            along += step;
            uv_along += uv_step;
            sample++;
        }
        return {uv_along, curve.samples[sample].uv, curve.samples[sample].xyz};
    }
};

} // namespace

static int warn_of_close_points(const kordo_curve &curve, const vec3 &xyz, double distance)
{
    char text[513];
    format_text(text, "Warning : required discretization with close points around(%e, %e, %e)\n", xyz.x, xyz.y, xyz.z);
    kordo_message_emit_data(curve.face->model->process, close_points_message, nullptr, 0, xyz.data(), 3, text);
    kordo_trace(*curve.face->model, 5, "Warning : required discretization with close points @%ld (%e / %e)\n",
                curve.face->face_id, distance, curve.xyz_length);
    return status_ok;
}

// Whether the first (last) imposed vertex of a curve stands on that end, up to the tolerances; `range` then begins
// (ends) there.
static bool is_at_end(const kordo_curve &curve, int end, double abscissa, const curve_sample &vertex, double &range)
{
    const kordo_model &model = *curve.face->model;
    const double gap = std::abs(abscissa - (end == kordo_first_end ? curve.lt0 : curve.lt1));
    const double near = model.process->options.eps_nano.absolute;
    if (gap == 0)
        return true;
    if (length(kordo_curve_end(curve, end).uv - vertex.uv) > same_uv * curve.face->uv_diagonal && gap > near)
        return false;
    range = vertex.t;
    kordo_trace(model, 20, end == kordo_first_end ? "dedgc0 @%ld : %e - %e\n" : "dedgc1 @%ld : %e - %e\n",
                curve.face->face_id, gap, near);
    return true;
}

int output_impose_edge(output_build &build, orvel_cad_edge *edge, const kordo_curve &curve)
{
    if (!build.dcad || !(curve.flags & kordo_curve_required_discretization) || !curve.shared)
        return status_ok;
    const kordo_model &model = build.model;
    const int face = curve.face->face_id;
    if (curve.flags & kordo_curve_degenerated)
        kordo_trace(model, 5, "Warning : required discretization on a degenerated edge @%ld (%e - %e / %e ) \n", face,
                    curve.uv_length, curve.xyz_length, model.diagonal);
    orvel_dcad_edge_discretization *imposed = nullptr;
    double whole[2], range[2];
    int first = 0, last = 0;
    TRY(orvel_dcad_get_edge_discretization(build.dcad, edge, &imposed));
    TRY(orvel_cad_edge_get_range(edge, &whole[0], &whole[1]));
    std::copy_n(whole, 2, range);
    output_imposed_window(curve, first, last);
    const int count = last - first + 1;
    TRY(orvel_dcad_edge_discretization_set_vertex_count(imposed, count));

    bool at_end[2] = {false, false};
    const buffer<double> &abscissas = curve.shared->abscissas;
    curve_walk walk{curve};
    double previous = 0;
    for (int k = first; k <= last; k++) {
        curve_sample vertex = walk.at(abscissas[k]);
        vertex.xyz = curve.shared->points[k];
        if (k > first && vertex.t <= previous)
            TRY(warn_of_close_points(curve, vertex.xyz, abscissas[k] - abscissas[k - 1]));
        previous = vertex.t = std::clamp(vertex.t, whole[0], whole[1]);
        if (k == first)
            at_end[0] = is_at_end(curve, kordo_first_end, abscissas[k], vertex, range[0]);
        if (k == last)
            at_end[1] = is_at_end(curve, kordo_last_end, abscissas[k], vertex, range[1]);
        TRY(orvel_dcad_edge_discretization_set_vertex_coordinates(imposed, k - first + 1, vertex.t, vertex.uv.data(),
                                                                  vertex.xyz.data()));
        TRY(orvel_dcad_edge_discretization_set_vertex_tag(imposed, k - first + 1, curve.shared->tags[k]));
    }
    // A point on a cut stands on both pieces: the one that ends there counts it.
    const int own =
        curve.lt0 > 0
            ? static_cast<int>(std::upper_bound(abscissas.begin(), abscissas.end(), curve.lt0) - abscissas.begin())
            : first;
    build.model.output_required_point_count += last + 1 - own;
    build.model.inserted_ghost_count += !at_end[0] + !at_end[1];

    kordo_trace(model, 20, "ded @%ld - %ld : %ld (%ld -> %ld) (%ld||%ld)\n", face, curve.edge_key, count, first, last,
                !at_end[0], !at_end[1]);
    if (!std::equal(range, range + 2, whole))
        kordo_trace(model, 20, "dedprc @%ld - %ld : (%e,  %e) ->  (%e, %e)\n", face, curve.edge_key, whole[0], whole[1],
                    range[0], range[1]);
    TRY(orvel_cad_edge_set_range(edge, range[0], range[1]));
    TRY(orvel_dcad_edge_discretization_set_property(imposed, dcad_required));
    if (!at_end[0])
        TRY(orvel_dcad_edge_discretization_set_property(imposed, dcad_first_is_inside));
    return at_end[1] ? status_ok : orvel_dcad_edge_discretization_set_property(imposed, dcad_last_is_inside);
}

// A wire is never cut: it keeps what the caller gave.
int output_impose_wire(output_build &build, orvel_cad_wire *wire, const kordo_wire &from)
{
    return build.dcad ? dcad_copy_wire(build.model.dcad, from.cad_wire, build.dcad, wire) : status_ok;
}

void output_report_imposed(output_build &build)
{
    kordo_model &model = build.model;
    const int given = model.input_required_point_count, folded = model.folded_required_point_count;
    const int kept = model.output_required_point_count, ghosts = model.inserted_ghost_count;
    const struct {
        const char *name;
        int count;
    } lines[] = {{"dcad.inserted_ghost.count", ghosts},
                 {"dcad.input_required_vertices.count", given},
                 {"dcad.duplicate_required_vertices.count", folded},
                 {"dcad.output_required_vertices.count", kept},
                 {"dcad.lost_vertices.count", given - folded - kept}};
    for (const auto &line : lines)
        kordo_print_value(model, line.name, line.count);
    if (ghosts != 0)
        kordo_trace(model, 5, "Warning : %ld ghost extremities have been inserted in required edges discretization \n",
                    ghosts);
    if (kept + folded != given)
        kordo_trace(model, 0,
                    "Warning : %ld points have been removed from required edges discretization (%ld %ld %ld)\n",
                    given - kept - folded, given, kept + folded, ghosts);
}
