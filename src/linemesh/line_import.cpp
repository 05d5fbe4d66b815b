// Hands the line meshes over to the model. The inner points of a curve are made once, for its first edge; the others
// take them in their own direction, so that all faces around the curve have the same points.
#include "linemesh/line_stage.h"
#include "sizing/cad_properties.h"
#include "sizing/process.h"

// After a gradation: points that are given up count as changed.
static void drop_points(dcm &model, const buffer<int> &points)
{
    for (const int point : points)
        if (point < model.size_changed.count)
            model.size_changed[point] = 1;
}

// Calls `point` with the position and the vertex of each point of an edge or wire.
template <class function> static void visit_points(const line_mesh_edge &edge, const function &point)
{
    int k = 0;
    point(k++, line_segment_vertex(*edge.first, 0));
    for (const line_mesh_segment *segment = edge.first; segment; segment = segment->next)
        point(k++, line_segment_vertex(*segment, 1));
}

// Numbers the points of a curve: those inside it are new points of the model.
static int make_points(dcm &model, const int (&ends)[2], buffer<int> &points)
{
    const int last = points.count - 1, first_new = model.point_count();
    TRY(dcm_points_resize(model, first_new + last - 1));
    points[0] = ends[0];
    for (int k = 1; k < last; k++)
        points[k] = first_new + k - 1;
    points[last] = ends[1];
    return status_ok;
}

// Gives an edge the points of another one on the same curve.
static void take_points(const dcm_edge &leader, dcm_edge &edge)
{
    const int last = edge.points.count - 1;
    const bool same_way = edge.direction == leader.direction;
    for (int k = 0; k <= last; k++)
        edge.points[k] = leader.points[same_way ? k : last - k];
}

static int import_edge(const line_mesh_edge &line, dcm_edge &edge)
{
    const int n = line.point_count;
    dcm_edge_discretization made;
    TRY(made.points.resize(n));
    TRY(made.abscissae.resize(n));
    TRY(edge.points.resize(n));
    visit_points(line, [&](int k, const line_mesh_vertex &vertex) {
        made.points[k] = {vertex.t, line_vertex_uv(vertex)};
        made.abscissae[k] = vertex.abscissa * line.scale;
    });
    made.abscissae[n - 1] = edge.length();
    edge.discretization = std::move(made);
    edge.direction = line.first->orientation;
    edge.start_moved = edge.end_moved = 0;
    return status_ok;
}

static int import_curve(dcm &model, int curve)
{
    line_mesher &mesher = *model.run->lines;
    const dcm_edge *leader = nullptr;
    bool announced = false;
    for (const int_pair &item : multimap_items_of_id(model.curves, curve)) {
        const line_mesh_edge &line = mesher.faces[item.a].edges[item.b];
        dcm_edge &edge = model.faces[item.a].edges[item.b];
        const bool leads = !leader;
        if (leads)
            leader = &edge;
        const bool cut = line.flags & (line_edge_rediscretise | line_edge_changed),
                   wanted = edge.flags & dcm_edge_remesh;
        if (!cut && !wanted)
            continue;
        if (!wanted && !announced) {
            veldra_message_format(
                *model.run, "The edge of id %ld has been rediscretized for correction or intersection purpose | %ld\n",
                cad_known_id(edge.cad), model.run->pass);
            announced = true;
        }
        edge.flags |= dcm_edge_remesh;
        drop_points(model, edge.points);
        TRY(import_edge(line, edge));
        if (leads)
            TRY(make_points(model, edge.vertex_points, edge.points));
        else
            take_points(*leader, edge);
        if (leads || (line.flags & line_edge_import))
            visit_points(line, [&](int k, const line_mesh_vertex &vertex) { model.xyz[edge.points[k]] = vertex.xyz; });
    }
    return status_ok;
}

static int import_wire(dcm &model, const line_mesh_wire &line, dcm_wire &wire)
{
    const int n = line.point_count;
    TRY(wire.t.resize(n));
    TRY(wire.abscissae.resize(n));
    TRY(wire.points.resize(n));
    TRY(make_points(model, wire.vertex_points, wire.points));
    visit_points(line, [&](int k, const line_mesh_vertex &vertex) {
        wire.t[k] = vertex.t;
        wire.abscissae[k] = vertex.abscissa;
        model.xyz[wire.points[k]] = vertex.xyz;
    });
    wire.abscissae[n - 1] = wire.length();
    return status_ok;
}

int dcm_import_lineic_mesh(dcm &model)
{
    (void)dcm_points_reserve(model, model.run->lines->groups.count); // at once, where they come curve by curve
    for (int curve = 1; curve <= model.curves.keys.count(); curve++) {
        TRY(veldra_check_interrupt(*model.run));
        TRY(import_curve(model, curve));
    }
    for (int i = 0; i < model.wires.count; i++)
        if (model.wires[i].flags & dcm_wire_remesh)
            TRY(import_wire(model, model.run->lines->wires[i], model.wires[i]));
    return status_ok;
}
