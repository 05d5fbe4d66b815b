// The summary has lines for people, by verbosity, and lines with a key for programs that watch over the quality of the
// preprocessing.
#include "kordo/core/summary.h"

#include "foundation/mesh_dump.h"
#include "sizing/cad_properties.h"

// ---- Summary ----

namespace
{

struct summary {
    const kordo_model &model;

    void line(int verbosity, const char *format, int value) const { kordo_trace(model, verbosity, format, value); }

    // Marks the line when there is something to look at.
    void warning(const char *format, int value) const
    {
        kordo_trace(model, 5, format, value != 0 ? "**" : "  ", value);
    }

    void counter(const char *key, int value) const { kordo_print_value(model, key, value); }
    void measure(const char *key, double value) const { kordo_print_value(model, key, value); }
};

} // namespace

void kordo_print_value(const kordo_model &model, const char *key, int value)
{
    if (model.process->options.valid)
        kordo_trace(model, 0, "VALID.Kordo.%s = %ld\n", key, value);
}

void kordo_print_value(const kordo_model &model, const char *key, double value)
{
    if (model.process->options.valid)
        kordo_trace(model, 0, "VALID.Kordo.%s = %e\n", key, value);
}

void kordo_print_summary(const kordo_model &model)
{
    const kordo_topology_counts &c = model.counts;
    const summary out{model};
    const int high_order_edges = c.whole_high_order_edges();

    kordo_trace(model, 5, "Summary : \n");
    out.warning("%s Free curves : %ld\n", c.free_curves);
    out.counter("free_curve.count", c.free_curves);
    kordo_trace(model, 5, "%s High order (>2) curves : %ld (%ld edges)\n", c.high_order_curves != 0 ? "**" : "  ",
                c.high_order_curves, high_order_edges);
    out.counter("high_order_curve.count", c.high_order_curves);
    out.counter("high_order_edge.count", high_order_edges);
    out.warning("%s Removed faces : %ld\n", c.removed_faces);
    out.counter("removed_face.count", c.removed_faces);
    out.counter("removed_face_duplicate.count", model.removed_duplicate_count);
    out.counter("removed_face_collapsed.count", model.removed_face_collapsed_count);
    out.counter("removed_face_undefined.count", model.removed_undefined_count);
    out.counter("suspect_face_definition.count", model.suspect_face_definition_count);
    out.counter("support.removed_self_intersection.count", model.removed_self_intersection_count);
    out.counter("support.remaining_self_intersection.count", model.remaining_self_intersection_count);
    // Curves are not filtered; the lines are there for those who read them.
    out.counter("support.filtered_vertex.count", 0);
    out.measure("support.filtering_eps", 0);
    out.measure("support.filtering_eps.relative", 0);

    out.line(5, "   Corrected tight faces : %ld\n", c.tight_faces);
    out.line(10, "   Collapsed curves : %ld\n", c.collapsed_curves);
    out.counter("collapsed_curve.count", c.collapsed_curves);
    out.line(10, "   Closed curves : %ld\n", c.closed_curves);
    out.counter("closed_curve.count", c.closed_curves);
    out.line(10, "   Internal curves : %ld\n", c.internal_curves);
    out.counter("internal_curve.count", c.internal_curves);
    out.line(10, "   Degenerated curves : %ld\n", c.degenerated_curves);
    out.line(10, "   Micro curves : %ld\n", c.micro_curves);
    out.counter("micro_curve.count", c.micro_curves);
    out.line(10, "   Small curves : %ld\n", c.small_curves);
    out.line(10, "   Internal points : %ld\n", c.internal_points);
    out.counter("internal_point.count", c.internal_points);
    out.line(10, "   Micro faces : %ld\n", 0);
    out.line(10, "   UV wrong faces : %ld\n", c.uv_wrong_faces);
    const int conflicts = model.required_discretization_conflicts;
    if (conflicts != 0)
        out.line(0, "   Required discretization conflicts : %ld\n", conflicts);
    out.counter("required_discretization_conflict.count", conflicts);
}

// ---- Curves as text ----

static int print_ends(const kordo_model &model, int face, int32_t face_tag, const kordo_curve &curve, int number)
{
    int32_t tag = 0, id = 0, required = 0, required_too = 0, points[2], uv_points[2], end_tags[2];
    TRY(orvel_cad_edge_get_tag(curve.cad_edge, &tag));
    TRY(orvel_cad_edge_get_id(curve.cad_edge, &id));
    TRY(orvel_cad_edge_get_extremities(curve.cad_edge, &points[0], &points[1]));
    TRY(orvel_cad_edge_get_uv_extremities(curve.cad_edge, &uv_points[0], &uv_points[1]));
    TRY(orvel_cad_edge_get_extremities_tag(curve.cad_edge, &end_tags[0], &end_tags[1]));
    TRY(orvel_cad_edge_query_property(curve.cad_edge, cad_edge_required, &required));
    TRY(orvel_cad_edge_query_property(curve.cad_edge, cad_edge_required_too, &required_too));
    for (const int end : {kordo_first_end, kordo_last_end}) {
        const vec3 &xyz = kordo_curve_end(curve, end).xyz;
        kordo_trace(model, 100,
                    " face %ld (tag %ld) / edge %ld (id %ld tag %ld req (%ld,%ld) ) / ext %ld (id %ld - tag %ld) - "
                    "%ld : (%e, %e, %e) \n",
                    face, face_tag, number, id, tag, required, required_too, end + 1, points[end], end_tags[end],
                    uv_points[end], xyz.x, xyz.y, xyz.z);
    }
    return status_ok;
}

int kordo_dump_dcad(const kordo_model &model)
{
    constexpr int everything = 100;
    if (model.process->options.verbose_level < everything)
        return status_ok;
    kordo_trace(model, everything, "DCAD dump : \n");
    for (int i = 0; i < model.faces.count(); i++) {
        const kordo_face &face = *model.faces[i];
        int32_t tag = 0;
        TRY(orvel_cad_face_get_tag(face.cad_face, &tag));
        for (int j = 0; j < face.curves.count(); j++) {
            const kordo_curve &curve = *face.curves[j];
            if (curve.cad_edge)
                TRY(print_ends(model, i + 1, tag, curve, j + 1));
            else
                kordo_trace(model, everything, "face %ld (tag %ld) / edge %ld : fictive edge \n", i + 1, tag, j + 1);
        }
    }
    return status_ok;
}

// ---- Curves as meshes ----

namespace
{

// Writes polylines into a mesh that was begun with room for them.
struct polyline_mesh {
    mesh_dump dump;
    int vertices = 0, edges = 0;

    // A negative tag is one, too; 0 stands for none.
    template <class sample, class position>
    int add(const buffer<sample> &samples, int first, int last, position at, int tag)
    {
        for (int k = first; k <= last; k++) {
            TRY(orvel_mesh_set_vertex_coordinates(dump.mesh, ++vertices, at(samples[k]).data()));
            if (k == first)
                continue;
            const int32_t ends[2] = {vertices - 1, vertices};
            TRY(orvel_mesh_set_edge_vertices(dump.mesh, ++edges, ends));
            TRY(orvel_mesh_set_edge_tag(dump.mesh, edges, tag));
        }
        return status_ok;
    }

    // Tags the ends of the polyline of n vertices that was added last.
    int tag_ends(int n, const int (&ids)[2])
    {
        TRY(orvel_mesh_set_vertex_tag(dump.mesh, vertices - n + 1, ids[0]));
        return orvel_mesh_set_vertex_tag(dump.mesh, vertices, ids[1]);
    }
};

struct polyline_counts {
    int vertices = 0, edges = 0;

    template <class polyline> void add(const polyline &p)
    {
        vertices += p.last_sample - p.first_sample + 1;
        edges += p.last_sample - p.first_sample;
    }
};

} // namespace

static vec3 place(const curve_sample &s)
{
    return s.xyz;
}

static vec3 parameters(const curve_sample &s)
{
    return {s.uv.x, s.uv.y, 0};
}

static vec3 place_on_wire(const kordo_wire_sample &s)
{
    return s.xyz;
}

// The number of a curve with the sign that its edge has in the face; 0 for a removed one.
static int edge_tag(const kordo_curve &curve, int number)
{
    int32_t orientation = 0;
    if (!kordo_curve_is_present(&curve))
        return 0;
    if (curve.cad_edge)
        (void)orvel_cad_edge_get_orientation(curve.cad_edge, &orientation);
    return orientation == -1 ? -number : number;
}

static int dump_face(const kordo_face &face, const char *base, int number)
{
    const auto is_shown = [&](const kordo_curve &curve) {
        return (face.flags & kordo_face_removed) || kordo_curve_is_present(&curve);
    };
    polyline_counts counts;
    for (const kordo_curve *curve : face.curves)
        if (is_shown(*curve))
            counts.add(*curve);
    orvel_context *context = face.model->process->context;
    polyline_mesh xyz, uv;
    TRY(xyz.dump.begin(context, counts.vertices, counts.edges, 0, 0));
    TRY(uv.dump.begin(context, counts.vertices, counts.edges, 0, 0));
    for (int j = 0; j < face.curves.count(); j++) {
        const kordo_curve &curve = *face.curves[j];
        if (!is_shown(curve))
            continue;
        const int tag = edge_tag(curve, j + 1), n = curve.last_sample - curve.first_sample + 1;
        TRY(xyz.add(curve.samples, curve.first_sample, curve.last_sample, place, tag));
        TRY(uv.add(curve.samples, curve.first_sample, curve.last_sample, parameters, tag));
        TRY(xyz.tag_ends(n, curve.xyz_vertex_ids));
        TRY(uv.tag_ends(n, curve.uv_point_ids));
    }
    TRY(xyz.dump.try_write("%s.xyz.%05ld.mesh", base, number));
    return uv.dump.try_write("%s.uv.%05ld.mesh", base, number);
}

static int add_wire(const kordo_wire &wire, int number, polyline_mesh &mesh)
{
    TRY(mesh.add(wire.samples, wire.first_sample, wire.last_sample, place_on_wire, number));
    return mesh.tag_ends(wire.last_sample - wire.first_sample + 1, wire.xyz_vertex_ids);
}

static int dump_wire(const kordo_wire &wire, const char *base, int number)
{
    polyline_counts counts;
    counts.add(wire);
    polyline_mesh mesh;
    TRY(mesh.dump.begin(wire.model->process->context, counts.vertices, counts.edges, 0, 0));
    TRY(add_wire(wire, number, mesh));
    return mesh.dump.try_write("%s.w.%05ld.mesh", base, number);
}

static int dump_model(const kordo_model &model, const char *base)
{
    polyline_counts counts;
    for (const kordo_face *face : model.faces)
        for (const kordo_curve *curve : face->curves)
            if (kordo_curve_has_length(curve))
                counts.add(*curve);
    for (const kordo_wire *wire : model.wires)
        counts.add(*wire);
    polyline_mesh mesh;
    TRY(mesh.dump.begin(model.process->context, counts.vertices, counts.edges, 0, 0));
    for (int i = 0; i < model.faces.count(); i++)
        for (const kordo_curve *curve : model.faces[i]->curves)
            if (kordo_curve_has_length(curve))
                TRY(mesh.add(curve->samples, curve->first_sample, curve->last_sample, place, i + 1));
    for (int w = 0; w < model.wires.count(); w++)
        TRY(add_wire(*model.wires[w], w + 1, mesh));
    return mesh.dump.try_write("%s.mesh", base);
}

int kordo_dump_meshes(const kordo_model &model, const char *base)
{
    for (int i = 0; i < model.faces.count(); i++)
        TRY(dump_face(*model.faces[i], base, i + 1));
    for (int w = 0; w < model.wires.count(); w++)
        TRY(dump_wire(*model.wires[w], base, w + 1));
    return dump_model(model, base);
}
