// Cuts curves by their backmap, which tells how many segments the size field wants from the start of a curve up to each
// abscissa: n segments of equal share end where that count passes 1/n, 2/n ... of the whole.
#include "linemesh/discretise.h"

#include "foundation/text.h"
#include "linemesh/segment.h"
#include "sizing/cad_properties.h"

// ---- Edges that need a point in between ----

static void mark_double(line_mesh_edge &edge)
{
    for (line_mesh_segment *twin = edge.first->first_twin; twin; twin = twin->next_twin)
        twin->edge->flags |= line_edge_double;
}

// The corners of a face that are one place in space, since edges without length join them: by corner, another one of
// its place. A seam from pole to pole has other corners on either side, and the same two places.
struct corner_places {
    int_map next;

    int place(int corner) const
    {
        while (int_map_get(next, corner, corner))
            continue;
        return corner;
    }
};

static int find_corner_places(const line_mesh_face &face, corner_places &corners)
{
    for (const line_mesh_edge &edge : face.edges) {
        if (!edge.is_degenerated())
            continue;
        const int a = corners.place(edge.source->uv_extremities[0]), b = corners.place(edge.source->uv_extremities[1]);
        if (a != b)
            TRY(hash_stored(hash_set(corners.next, a, b)));
    }
    return status_ok;
}

// Two edges of a face that join the same two places would fall together as single segments.
static int line_mesh_mark_double_edges(line_mesher &mesher)
{
    for (line_mesh_face &face : mesher.faces) {
        if (face.edges.count < 2)
            continue;
        corner_places corners;
        pair_map edge_of; // ends -> index of the first edge that has them
        TRY(find_corner_places(face, corners));
        TRY(hash_resize(edge_of, face.edges.count, face.edges.count));
        for (int i = 0; i < face.edges.count; i++) {
            const line_mesh_edge &edge = face.edges[i];
            if (edge.is_degenerated())
                continue;
            const int_pair ends{corners.place(edge.source->uv_extremities[0]),
                                corners.place(edge.source->uv_extremities[1])};
            if (const int *other = hash_value(edge_of, ends)) {
                mark_double(face.edges[i]);
                mark_double(face.edges[*other]);
            } else {
                TRY(hash_stored(hash_set(edge_of, ends, i)));
            }
        }
    }
    return status_ok;
}

// So would two curves that join the same two points in space. They may lie a period apart in the plane, as the halves
// of a circle around a cylinder do, or share no face, where half cylinders meet the opposite half cones.
static int line_mesh_mark_double_curves(line_mesher &mesher)
{
    const int curves = std::max(11, mesher.model->curve_count());
    pair_map curve_of; // ends -> the first curve that has them
    int_set doubled;
    TRY(hash_resize(curve_of, curves, curves));
    TRY(hash_resize(doubled, curves, 0));
    for (const line_mesh_face &face : mesher.faces) {
        for (const line_mesh_edge &edge : face.edges) {
            const int_pair ends{edge.source->vertex_ids[0], edge.source->vertex_ids[1]};
            const int *other = hash_value(curve_of, ends);
            if (!other) {
                TRY(hash_stored(hash_set(curve_of, ends, edge.source->id)));
            } else if (*other != edge.source->id) {
                TRY(hash_stored(hash_insert(doubled, *other)));
                TRY(hash_stored(hash_insert(doubled, edge.source->id)));
            }
        }
    }
    for (line_mesh_face &face : mesher.faces)
        for (line_mesh_edge &edge : face.edges)
            if (hash_find(doubled, edge.source->id))
                mark_double(edge);
    return status_ok;
}

// ---- Points given by the discrete CAD ----

struct imposed_vertex {
    double t = 0;
    vec3 xyz;
};

// The vertices that the caller gives inside an edge or wire: the first and last ones stand on its ends, unless a
// property tells otherwise.
static int read_imposed_vertices(const line_mesh_edge &edge, buffer<imposed_vertex> &inside)
{
    orvel_dcad *dcad = edge.mesher->model->dcad;
    orvel_dcad_edge_discretization *on_edge = nullptr;
    orvel_dcad_wire_discretization *on_wire = nullptr;
    int32_t count = 0, first_inside = 0, last_inside = 0;
    if (edge.face) {
        TRY(orvel_dcad_query_edge_discretization(dcad, edge.source_edge().cad, &on_edge));
        TRY(orvel_dcad_edge_discretization_get_vertex_count(on_edge, &count));
        TRY(orvel_dcad_edge_discretization_query_property(on_edge, dcad_first_is_inside, &first_inside));
        TRY(orvel_dcad_edge_discretization_query_property(on_edge, dcad_last_is_inside, &last_inside));
    } else {
        TRY(orvel_dcad_query_wire_discretization(dcad, edge.source_wire().cad, &on_wire));
        TRY(orvel_dcad_wire_discretization_get_vertex_count(on_wire, &count));
        TRY(orvel_dcad_wire_discretization_query_property(on_wire, dcad_first_is_inside, &first_inside));
        TRY(orvel_dcad_wire_discretization_query_property(on_wire, dcad_last_is_inside, &last_inside));
    }
    for (int i = first_inside ? 1 : 2; i <= (last_inside ? count : count - 1); i++) {
        imposed_vertex vertex;
        double uv[2], *xyz = vertex.xyz.data();
        TRY(on_edge ? orvel_dcad_edge_discretization_get_vertex_coordinates(on_edge, i, &vertex.t, uv, xyz)
                    : orvel_dcad_wire_discretization_get_vertex_coordinates(on_wire, i, &vertex.t, xyz));
        TRY(inside.append(vertex));
    }
    return status_ok;
}

// Splits an edge or wire at the vertices of its imposed discretisation, and puts the points where the caller has them.
static int line_mesh_edge_impose_dcad(line_mesh_edge &edge)
{
    buffer<imposed_vertex> vertices;
    TRY(read_imposed_vertices(edge, vertices));
    line_mesh_segment *segment = edge.first;
    double previous = 0;
    int support = 1;
    for (const imposed_vertex &vertex : vertices) {
        while (support < edge.source->support_count - 1 && vertex.t > edge.source->support_t[support])
            support++;
        const double abscissa =
            edge.support_length[support - 1] + length(vertex.xyz - edge.source->support_xyz[support - 1]) / edge.scale;
        if (!(abscissa > previous && abscissa < edge.length()))
            continue; // it falls on the vertex before it or on an end of the edge
        line_mesh_segment *rest = nullptr;
        TRY(line_mesh_check_interrupt(*edge.mesher));
        TRY(line_mesh_segment_split(*segment, abscissa - previous, rest));
        if (!rest)
            return status_ok;
        for (line_mesh_segment *twin = rest->first_twin; twin; twin = twin->next_twin)
            if (twin->edge->source->id == edge.source->id) // a corresponding curve has the point somewhere else
                line_segment_vertex(*twin, twin->orientation == rest->orientation ? 0 : 1).xyz = vertex.xyz;
        if (!edge.face) // between the points of a wire its function may not run evenly
            line_segment_vertex(*rest, 0).t = vertex.t;
        segment = rest;
        previous = abscissa;
    }
    return status_ok;
}

// ---- Points from the size field ----

constexpr double most_segments = INT32_MAX - 3; // leaves room for the next even count

static double ideal_count(const line_mesh_edge &edge)
{
    return edge.backmap_counts.empty() ? 0 : edge.backmap_counts.back();
}

static int round_down_halves(double count)
{
    const int whole = static_cast<int>(count);
    return count - whole > 0.5 ? whole + 1 : whole;
}

static bool is_closed_curve(const line_mesh_edge &edge)
{
    return edge.is_closed() && !edge.is_degenerated();
}

// How far a curve turns on its way, in quarters of a circle: told by four chords for every segment that its size wants,
// so that neither the noise of its points counts nor what is small beside the segments.
static double quarter_turns(const line_mesh_edge &edge, int segments)
{
    if (segments / 4 >= edge.source->support_count) // so few points turn too little to matter: half a circle each
        return 0;
    const int chords = 4 * std::max(segments, 1);
    const vec3 *support = edge.source->support_xyz;
    double turned = 0;
    vec3 previous, along, start = support[0];
    for (int k = 1, j = 1; k <= chords; k++) {
        const double abscissa = edge.length() * k / chords;
        while (j < edge.source->support_count - 1 && edge.support_length[j] < abscissa)
            j++;
        const double step = edge.support_length[j] - edge.support_length[j - 1];
        const double back = step > 0 ? std::clamp((edge.support_length[j] - abscissa) / step, 0.0, 1.0) : 0;
        const vec3 end = support[j] - back * (support[j] - support[j - 1]);
        along = end - start;
        if (k > 1)
            turned += std::atan2(length(cross(previous, along)), dot(previous, along));
        previous = along;
        start = end;
    }
    return turned / (M_PI / 2) * chords / (chords - 1); // the ends turn half a chord more each
}

constexpr double more_than_a_quarter = 0.2;

// The number of segments that the size asks for, or more where these would not show the shape of the curve: none takes
// much more than a quarter of a circle. A third would leave a pipe as a prism on three sides.
static int count_to_show_shape(const line_mesh_edge &edge, int segments)
{
    return std::max(segments, static_cast<int>(std::ceil(quarter_turns(edge, segments) - more_than_a_quarter)));
}

// The same for full quadrangles. They begin on every other point: there two sides may take a third of a circle, and
// nearly half of it where there are no others.
static int count_to_show_shape_twice(const line_mesh_edge &edge, int segments)
{
    constexpr double third = 4. / 3, more_than_a_third = 0.5; // quarters
    return std::max(segments,
                    2 * static_cast<int>(std::ceil((quarter_turns(edge, segments) - more_than_a_third) / third)));
}

static int choose_segment_count(const line_mesh_edge &edge)
{
    for (const line_mesh_segment *twin = edge.first->first_twin; twin; twin = twin->next_twin)
        if (const int points = twin->edge->required_points; points > 0)
            return is_closed_curve(edge) ? points : points - 1;
    int n = edge.final_segments;
    if (is_closed_curve(edge))
        n = std::max(n, 3);
    if (edge.flags & line_edge_double)
        n = std::max(n, 2);
    if (line_segment_bounds_full_quads(*edge.first)) {
        if (is_closed_curve(edge)) // six points would be drawn as a triangle, whose sides run far from the curve
            n = std::max(n, 8);
        n = count_to_show_shape_twice(edge, n);
        if (n == 1)
            return 2;
        if (n % 2) { // on purpose the even neighbour whose ratio to the ideal count is worse, mostly n - 1
            const double ideal = ideal_count(edge);
            return std::abs(1 - ideal / (n + 1)) > std::abs(1 - ideal / (n - 1)) ? n + 1 : n - 1;
        }
    }
    return n;
}

static int line_mesh_discretise(line_mesh_edge &edge)
{
    const int n = choose_segment_count(edge);
    const buffer<double> &counts = edge.backmap_counts, &abscissae = edge.backmap_abscissae;
    const double ideal = ideal_count(edge);
    line_mesh_segment *segment = edge.first;
    double previous = 0;
    int j = 1;
    for (int k = 1; k < n; k++) {
        double abscissa = edge.length() * k / n; // without a size field, equal lengths
        if (ideal > 0) {
            const double wanted = k * (ideal / n);
            while (j < counts.count - 1 && counts[j] < wanted)
                j++;
            const double back = std::clamp((counts[j] - wanted) / (counts[j] - counts[j - 1]), 0.0, 1.0);
            abscissa = (abscissae[j] - back * (abscissae[j] - abscissae[j - 1])) / edge.scale;
        }
        if (!(abscissa <= edge.length()))
            return status_ok;
        line_mesh_segment *rest = nullptr;
        TRY(line_mesh_check_interrupt(*edge.mesher));
        TRY(line_mesh_segment_split(*segment, abscissa - previous, rest));
        if (!rest)
            return status_ok;
        segment = rest;
        previous = abscissa;
    }
    return status_ok;
}

// ---- All edges and wires ----

struct counted_edge {
    line_mesh_edge *edge;
    int order; // in which it was counted: decides between equal lengths
};

static void line_mesh_sort_edges_by_length(buffer<counted_edge> &edges)
{
    std::sort(edges.begin(), edges.end(), [](const counted_edge &a, const counted_edge &b) {
        const double la = a.edge->length(), lb = b.edge->length();
        return la < lb || (la == lb && a.order < b.order);
    });
}

// More segments than there are numbers, or a count that is none.
static int refuse_count(const line_mesh_edge &edge)
{
    char text[257];
    format_text(text, "The sizes on the CAD %s with id %ld ask for %.3g segments\n", edge.face ? "edge" : "wire",
                edge.face ? cad_known_id(edge.source_edge().cad) : cad_known_id(edge.source_wire().cad),
                ideal_count(edge));
    line_mesh_send(*edge.mesher, 4202, text);
    return status_error;
}

static int insert_twin_ids(const line_mesh_edge &edge, int_set &ids)
{
    for (const line_mesh_segment *twin = edge.first->first_twin; twin; twin = twin->next_twin)
        TRY(hash_stored(hash_insert(ids, twin->edge->source->id)));
    return status_ok;
}

// Whether the vertices given for an edge are those that its curve has.
static int has_imposed_vertices(const line_mesh_edge &edge, bool &has)
{
    constexpr double tolerance = 1e-6; // of the length
    buffer<imposed_vertex> given;
    TRY(read_imposed_vertices(edge, given));
    const double margin = tolerance * edge.length() * edge.scale;
    int inside = 0;
    has = true;
    for (const line_mesh_segment *segment = edge.first->next; segment; segment = segment->next, inside++)
        has = has && inside < given.count && length(line_segment_vertex(*segment, 0).xyz - given[inside].xyz) <= margin;
    has = has && inside == given.count;
    return status_ok;
}

// Cuts the edges that the discrete CAD prescribes; `done` collects their curves.
static int impose_edges(line_mesher &mesher, int_set &done)
{
    for (line_mesh_face &face : mesher.faces) {
        for (line_mesh_edge &edge : face.edges) {
            if (!(edge.flags & line_edge_rediscretise) || edge.is_degenerated() || !edge.has_given_points())
                continue;
            if (hash_find(done, edge.source->id)) {
                int32_t imposed = 0;
                bool agrees = false;
                TRY(orvel_cad_face_geometry_is_imposed(face.source->cad, &imposed));
                TRY(has_imposed_vertices(edge, agrees));
                if (!imposed && !agrees)
                    line_mesh_send(mesher, 0, "Warning : two discretized edge for the same curve\n");
                continue;
            }
            TRY(insert_twin_ids(edge, done));
            TRY(line_mesh_edge_impose_dcad(edge));
        }
    }
    return status_ok;
}

// Counts the segments of all other curves, each on the edge that has the curve's backmap.
static int count_edges(line_mesher &mesher, int_set &done, buffer<counted_edge> &counted)
{
    const bool respect_sizes = mesher.respect_chordal_error || mesher.forced_max_size != 0;
    for (line_mesh_face &face : mesher.faces) {
        for (line_mesh_edge &edge : face.edges) {
            if (!(edge.flags & line_edge_rediscretise) || edge.is_degenerated() || edge.has_given_points() ||
                edge.backmap_counts.empty() || (edge.first->flags & line_segment_fixed) ||
                hash_find(done, edge.source->id))
                continue;
            TRY(insert_twin_ids(edge, done));
            const double ideal = ideal_count(edge);
            if (!(ideal <= most_segments))
                return refuse_count(edge);
            int n = respect_sizes ? static_cast<int>(ideal) + 1 : round_down_halves(ideal);
            if (edge.is_closed())
                n = std::max(n, 3);
            if (edge.flags & line_edge_double)
                n = std::max(n, 2);
            edge.final_segments = count_to_show_shape(edge, n);
            TRY(counted.append({&edge, counted.count}));
        }
    }
    return status_ok;
}

// Makes room for the points of all edges at once: growing edge by edge would copy them again and again.
static void reserve_vertices(line_mesher &mesher, const buffer<counted_edge> &counted)
{
    constexpr int64_t most = 1 << 24; // a run that asks for more may still be stopped before it gets them
    int64_t count = mesher.vertices.count;
    for (const counted_edge &entry : counted)
        count += int64_t{entry.edge->final_segments} * entry.edge->first->twin_count;
    (void)mesher.vertices.reserve(static_cast<int>(std::min(count, most)));
}

int line_mesh_discretise_edges(line_mesher &mesher)
{
    int_set done; // curves
    TRY(hash_resize(done, std::max(2, mesher.model->curve_count()), mesher.model->curve_count()));
    if (mesher.pass == 1) {
        TRY(line_mesh_mark_double_edges(mesher));
        TRY(line_mesh_mark_double_curves(mesher));
    }
    TRY(impose_edges(mesher, done));
    buffer<counted_edge> counted;
    TRY(count_edges(mesher, done, counted));
    if (mesher.flags & line_mesher_correct_intersections)
        line_mesh_sort_edges_by_length(counted);
    reserve_vertices(mesher, counted);
    for (const counted_edge &entry : counted)
        TRY(line_mesh_discretise(*entry.edge));

    for (line_mesh_wire &wire : mesher.wires) {
        if (!(wire.flags & line_edge_rediscretise))
            continue;
        if (wire.has_given_points()) {
            TRY(line_mesh_edge_impose_dcad(wire));
            continue;
        }
        if (!(ideal_count(wire) <= most_segments))
            return refuse_count(wire);
        wire.final_segments = count_to_show_shape(wire, round_down_halves(ideal_count(wire)));
        TRY(line_mesh_discretise(wire));
    }
    return status_ok;
}
