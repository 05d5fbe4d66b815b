// The line meshes at the start of a pass. The first one reads the CAD: every edge becomes one segment, and the segments
// of the edges on one curve become twins. Later ones keep what did not change and reset the rest to one segment again.
#include "linemesh/build.h"

#include "sizing/cad_properties.h"

// ---- One edge or wire ----

// The number of a key, which is the next one when it is new.
static int number_of(int_map &map, int key, int &counter, int &number)
{
    if (int_map_get(map, key, number))
        return status_ok;
    number = ++counter;
    return hash_stored(int_map_set(map, key, number));
}

template <class point> static int sum_lengths(const point *support, int count, buffer<double> &lengths)
{
    TRY(lengths.resize(count));
    for (int i = 1; i < count; i++)
        lengths[i] = lengths[i - 1] + length(support[i] - support[i - 1]);
    return status_ok;
}

// Makes the one segment of an edge or wire whose support polyline is set. Vertices and segment are reserved.
static int add_whole_segment(line_mesh_edge &edge, int_map &vertex_points, line_mesh_segment *&segment)
{
    line_mesher &mesher = *edge.mesher;
    const int last = edge.support_count - 1;
    TRY(sum_lengths(edge.support_xyz, edge.support_count, edge.support_length));
    if (edge.support_uv)
        TRY(sum_lengths(edge.support_uv, edge.support_count, edge.support_uv_length));

    int points[2];
    for (int end = 0; end < 2; end++)
        TRY(number_of(vertex_points, edge.vertex_ids[end], mesher.point_counter, points[end]));
    segment = line_mesh_take_segment(mesher);
    segment->edge = &edge;
    segment->length = edge.length();
    segment->last_support = last;
    for (int end = 0; end < 2; end++) {
        line_mesh_vertex vertex;
        const int i = end == 0 ? 0 : last;
        vertex.t = edge.support_t[i];
        vertex.xyz = edge.support_xyz[i];
        vertex.abscissa = edge.support_length[i];
        if (edge.support_uv) {
            vertex.uv = edge.support_uv[i];
            vertex.uv_abscissa = edge.support_uv_length[i];
        }
        vertex.point = points[end];
        segment->vertices[end] = mesher.vertices.count;
        mesher.vertices.data[mesher.vertices.count++] = vertex;
    }
    edge.first = segment;
    edge.point_count = 2;
    return status_ok;
}

static void extend_box(vec3 &min, vec3 &max, const vec3 &low, const vec3 &high)
{
    for (int k = 0; k < 3; k++) {
        min[k] = std::min(min[k], low[k]);
        max[k] = std::max(max[k], high[k]);
    }
}

// ---- Faces ----

static int read_edge(line_mesh_edge &edge)
{
    int32_t degenerated = 0;
    const double *uv = nullptr, *xyz = nullptr;
    TRY(orvel_cad_edge_get_id(edge.cad, &edge.id));
    TRY(orvel_cad_edge_get_uv_extremities(edge.cad, &edge.uv_extremities[0], &edge.uv_extremities[1]));
    TRY(orvel_cad_edge_get_extremities(edge.cad, &edge.vertex_ids[0], &edge.vertex_ids[1]));
    TRY(orvel_cad_edge_get_degenerated(edge.cad, &degenerated));
    TRY(orvel_cad_edge_get_support_vertices(edge.cad, &edge.support_count, &edge.support_t, &uv, &xyz));
    if (edge.support_count < 2 || !edge.support_t || !uv || !xyz)
        return status_error;
    edge.support_uv = reinterpret_cast<const vec2 *>(uv);
    edge.support_xyz = reinterpret_cast<const vec3 *>(xyz);
    if (degenerated)
        edge.flags |= line_edge_degenerated;
    if (edge.mesher->dcad) {
        orvel_dcad_edge_discretization *imposed = nullptr;
        TRY(orvel_dcad_query_edge_discretization(edge.mesher->dcad, edge.cad, &imposed));
        if (imposed)
            edge.flags |= line_edge_imposed;
    }
    return status_ok;
}

// Ends of edges that are one point of the face may lie apart in the parameter plane, on the two sides of a seam. Those
// met later, from the last edge backwards, learn where the first one lies.
static int find_seam_sides(line_mesh_face &face)
{
    buffer<const line_mesh_vertex *> first;
    TRY(first.resize(face.point_counter + 1));
    for (int i = face.edges.count; i-- > 0;) {
        for (int end = 1; end >= 0; end--) {
            line_mesh_vertex &vertex = line_segment_vertex(*face.edges[i].first, end);
            const line_mesh_vertex *&corner = first[vertex.face_point];
            if (!corner) {
                corner = &vertex;
                continue;
            }
            vertex.seam_uv = corner->uv;
            vertex.seam_gap = length(vertex.uv - corner->uv);
            vertex.flags |= line_vertex_on_seam;
        }
    }
    return status_ok;
}

static void measure_face(line_mesh_face &face)
{
    face.uv_min = {INFINITY, INFINITY};
    face.min = {INFINITY, INFINITY, INFINITY};
    face.uv_max = -face.uv_min;
    face.max = -face.min;
    for (const line_mesh_edge &edge : face.edges) {
        for (int i = 0; i < edge.support_count; i++) {
            const vec2 &uv = edge.support_uv[i];
            face.uv_min = {std::min(face.uv_min.x, uv.x), std::min(face.uv_min.y, uv.y)};
            face.uv_max = {std::max(face.uv_max.x, uv.x), std::max(face.uv_max.y, uv.y)};
            extend_box(face.min, face.max, edge.support_xyz[i], edge.support_xyz[i]);
        }
    }
    face.uv_diagonal = length(face.uv_max - face.uv_min);
    face.diagonal = length(face.max - face.min);
}

static int find_element_type(line_mesh_face &face)
{
    line_mesher &mesher = *face.mesher;
    bool full_quads = line_mesh_full_quads_everywhere(mesher);
    if (mesher.element_generation)
        TRY(cad_wants_full_quads(mesher.element_generation, face.id, full_quads));
    if (full_quads) {
        face.flags |= line_face_full_quads;
        mesher.flags |= line_mesher_full_quads;
    }
    return status_ok;
}

// `corners` maps the uv extremities of the face to its point numbers.
static int edge_init(line_mesh_face &face, int face_index, int i, int_map &vertex_points, int_map &corners)
{
    line_mesher &mesher = *face.mesher;
    line_mesh_edge &edge = face.edges[i];
    edge.mesher = &mesher;
    edge.face = &face;
    TRY(orvel_cad_face_get_edge(face.cad, i + 1, &edge.cad));
    TRY(read_edge(edge));
    TRY(hash_stored(int_pair_multimap_insert(mesher.curves, edge.id, {face_index, i})));
    line_mesh_segment *segment = nullptr;
    TRY(add_whole_segment(edge, vertex_points, segment));
    segment->index = i;
    TRY(orvel_cad_edge_get_coorientation(edge.cad, &segment->orientation));
    if (!(edge.flags & line_edge_degenerated) && (edge.length() == 0 || edge.support_uv_length.back() == 0))
        segment->flags |= line_segment_fixed;
    for (int end = 0; end < 2; end++)
        TRY(number_of(corners, edge.uv_extremities[end], face.point_counter,
                      line_segment_vertex(*segment, end).face_point));
    return face.segments.append(segment);
}

static int line_mesh_face_init(line_mesh_face &face, int index, int_map &vertex_points)
{
    line_mesher &mesher = *face.mesher;
    int32_t edge_count = 0;
    TRY(orvel_cad_face_get_id(face.cad, &face.id));
    TRY(orvel_cad_face_get_edge_count(face.cad, &edge_count));
    if (edge_count < 1)
        return status_ok;
    TRY(face.edges.make(edge_count));
    TRY(face.segments.reserve_exact(edge_count));
    TRY(mesher.vertices.reserve(mesher.vertices.count + 2 * edge_count));
    TRY(line_mesh_reserve_segments(mesher, edge_count));
    int_map corners;
    TRY(int_map_resize(corners, 2 * edge_count, 2 * edge_count));
    for (int i = 0; i < edge_count; i++)
        TRY(edge_init(face, index, i, vertex_points, corners));
    TRY(find_seam_sides(face));
    measure_face(face);
    if (std::none_of(face.segments.begin(), face.segments.end(),
                     [](const line_mesh_segment *segment) { return segment->flags & line_segment_fixed; }))
        face.flags |= line_face_valid;
    return find_element_type(face);
}

// ---- Wires ----

static int line_mesh_wire_init(line_mesh_wire &wire, int_map &vertex_points)
{
    line_mesher &mesher = *wire.mesher;
    const double *xyz = nullptr;
    TRY(orvel_cad_wire_get_id(wire.cad_wire, &wire.id));
    TRY(orvel_cad_wire_get_extremities(wire.cad_wire, &wire.vertex_ids[0], &wire.vertex_ids[1]));
    TRY(orvel_cad_wire_get_support_vertices(wire.cad_wire, &wire.support_count, &wire.support_t, &xyz));
    if (wire.support_count < 2 || !wire.support_t || !xyz)
        return status_error;
    wire.support_xyz = reinterpret_cast<const vec3 *>(xyz);
    if (mesher.dcad) {
        orvel_dcad_wire_discretization *imposed = nullptr;
        TRY(orvel_dcad_query_wire_discretization(mesher.dcad, wire.cad_wire, &imposed));
        if (imposed)
            wire.flags |= line_edge_imposed;
    }
    TRY(mesher.vertices.reserve(mesher.vertices.count + 2));
    TRY(line_mesh_reserve_segments(mesher, 1));
    line_mesh_segment *segment = nullptr;
    TRY(add_whole_segment(wire, vertex_points, segment));
    segment->orientation = 1;
    if (wire.length() == 0)
        segment->flags |= line_segment_fixed;
    line_mesh_link_twins(&segment, 1);
    for (int i = 0; i < wire.support_count; i++)
        extend_box(mesher.min, mesher.max, wire.support_xyz[i], wire.support_xyz[i]);
    return status_ok;
}

// ---- Twins ----

// The edge with the best claim leads its curve, the last one of those that have any.
static int link_curves(line_mesher &mesher)
{
    buffer<line_mesh_segment *> twins;
    for (int curve = 1; curve <= mesher.curves.keys.count(); curve++) {
        int best = 1;
        twins.clear();
        for (const int_pair &item : multimap_items_of_id(mesher.curves, curve)) {
            const line_mesh_edge &edge = mesher.faces[item.a].edges[item.b];
            int claim = 0;
            TRY(cad_edge_claim(edge.cad, edge.flags & line_edge_imposed, claim));
            TRY(twins.append(edge.first));
            if (claim >= best) {
                best = claim;
                std::swap(twins[0], twins.back());
            }
        }
        line_mesh_link_twins(twins.data, twins.count);
        for (line_mesh_segment *segment : twins)
            segment->curve_faces = twins.count;
    }
    return status_ok;
}

// The point at a share of the length of an edge's support polyline.
static vec3 point_along(const line_mesh_edge &edge, double share)
{
    const buffer<double> &support = edge.support_length;
    const double at = share * edge.length();
    int i = 1;
    while (i < edge.support_count - 1 && support[i] < at)
        i++;
    const double step = support[i] - support[i - 1];
    const double f = step > 0 ? (at - support[i - 1]) / step : 0;
    return edge.support_xyz[i - 1] + (edge.support_xyz[i] - edge.support_xyz[i - 1]) * f;
}

// Finds the directions of the twins of a curve from their geometry, against that of the first one, when the CAD does
// not tell all of them. A closed curve is compared at its quarters, where its two directions lie apart.
static void line_mesh_orient_twins(line_mesh_segment &first)
{
    bool known = true;
    for (const line_mesh_segment *twin = &first; twin; twin = twin->next_twin)
        known &= std::abs(twin->orientation) == 1;
    if (known)
        return;
    const double share = first.edge->is_closed() ? 0.25 : 0;
    const vec3 from = point_along(*first.edge, share), to = point_along(*first.edge, 1 - share);
    for (line_mesh_segment *twin = &first; twin; twin = twin->next_twin) {
        const vec3 start = point_along(*twin->edge, share);
        twin->orientation = twin == &first || length2(to - start) > length2(from - start) ? 1 : -1;
    }
}

int line_mesh_build_segment_table(line_mesher &mesher)
{
    mesher.groups.clear();
    for (line_mesh_face &face : mesher.faces)
        for (line_mesh_segment *segment : face.segments)
            segment->group = 0;
    for (line_mesh_face &face : mesher.faces) {
        for (line_mesh_segment *segment : face.segments) {
            if (segment->group)
                continue;
            TRY(mesher.groups.append(segment));
            for (line_mesh_segment *twin = segment->first_twin; twin; twin = twin->next_twin)
                twin->group = mesher.groups.count;
        }
    }
    return status_ok;
}

// ---- Build ----

int line_mesh_build(line_mesher &mesher)
{
    mesher.pass++;
    if (mesher.dcad && !mesher.cad)
        TRY(orvel_dcad_get_cad(mesher.dcad, &mesher.cad));
    int32_t face_count = 0, wire_count = 0;
    TRY(orvel_cad_get_face_count(mesher.cad, &face_count));
    TRY(orvel_cad_get_wire_count(mesher.cad, &wire_count));
    TRY(mesher.faces.make(face_count));
    TRY(mesher.wires.make(wire_count));
    int edge_count = 0;
    for (int i = 0; i < face_count; i++) {
        int32_t count = 0;
        mesher.faces[i].mesher = &mesher;
        TRY(orvel_cad_get_face(mesher.cad, i + 1, &mesher.faces[i].cad));
        TRY(orvel_cad_face_get_edge_count(mesher.faces[i].cad, &count));
        edge_count += count;
    }

    const int buckets = std::max(edge_count + wire_count, 11);
    int_map vertex_points; // CAD vertex id -> model point number
    TRY(int_map_resize(vertex_points, buckets, buckets));
    TRY(multimap_init(mesher.curves, buckets, buckets, 2, 2));
    mesher.min = {INFINITY, INFINITY, INFINITY};
    mesher.max = -mesher.min;
    for (int i = 0; i < face_count; i++) {
        TRY(line_mesh_check_interrupt(mesher));
        TRY(line_mesh_face_init(mesher.faces[i], i, vertex_points));
        if (!mesher.faces[i].edges.empty())
            extend_box(mesher.min, mesher.max, mesher.faces[i].min, mesher.faces[i].max);
    }
    TRY(link_curves(mesher));
    TRY(line_mesh_build_segment_table(mesher));
    for (line_mesh_segment *group : mesher.groups)
        line_mesh_orient_twins(*group->first_twin);
    for (int i = 0; i < wire_count; i++) {
        mesher.wires[i].mesher = &mesher;
        TRY(orvel_cad_get_wire(mesher.cad, i + 1, &mesher.wires[i].cad_wire));
        TRY(line_mesh_wire_init(mesher.wires[i], vertex_points));
    }
    mesher.diagonal = length(mesher.max - mesher.min);
    return status_ok;
}

// ---- Equal lengths ----

void line_mesh_equalise_abscissae(line_mesher &mesher)
{
    for (line_mesh_segment *group : mesher.groups) {
        double longest = 0;
        for (const line_mesh_segment *twin = group->first_twin; twin; twin = twin->next_twin)
            longest = std::max(longest, twin->edge->length());
        for (line_mesh_segment *twin = group->first_twin; twin; twin = twin->next_twin) {
            line_mesh_edge &edge = *twin->edge;
            const double own = edge.length();
            if (own == 0 || own == longest || (edge.flags & line_edge_degenerated))
                continue;
            edge.scale = own / longest;
            for (double &support : edge.support_length)
                support *= longest / own;
            edge.support_length.back() = longest;
            line_segment_vertex(*twin, 1).abscissa = longest;
            twin->length = longest;
        }
    }
}

// ---- Recompute ----

// Makes a segment all that is left of its edge.
static void reset_edge(line_mesh_segment &kept)
{
    line_mesh_edge &edge = *kept.edge;
    line_mesh_segment *last = edge.first;
    while (last->next)
        last = last->next;
    kept.vertices[0] = edge.first->vertices[0];
    kept.vertices[1] = last->vertices[1];
    for (line_mesh_segment *segment = edge.first; segment;) {
        line_mesh_segment *next = segment->next;
        if (segment != &kept) {
            segment->flags |= line_segment_removed;
            if (!edge.face)
                line_mesh_return_segment(*edge.mesher, segment);
        }
        segment = next;
    }
    kept.next = kept.previous = nullptr;
    kept.first_support = 0;
    kept.last_support = edge.support_count - 1;
    kept.length = edge.length();
    kept.flags &= line_segment_fixed;
    edge.first = &kept;
    edge.point_count = 2;
    edge.flags |= line_edge_rediscretise;
}

// Moves the vertices of an edge into the new array, and its segments to the places from `index` on.
static void pack_edge(line_mesh_edge &edge, buffer<line_mesh_vertex> &packed, line_mesh_segment **segments)
{
    const buffer<line_mesh_vertex> &old = edge.mesher->vertices;
    packed.data[packed.count++] = old[edge.first->vertices[0]];
    for (line_mesh_segment *segment = edge.first; segment; segment = segment->next) {
        packed.data[packed.count++] = old[segment->vertices[1]];
        segment->vertices[0] = packed.count - 2;
        segment->vertices[1] = packed.count - 1;
        segment->pair = 0;
        if (segments)
            *segments++ = segment;
    }
}

int line_mesh_recompute(line_mesher &mesher)
{
    buffer<line_mesh_vertex> packed;
    TRY(packed.reserve_exact(mesher.vertices.count));
    mesher.pass++;
    mesher.grid.reset();
    mesher.shift_count = mesher.thin_count = 0;

    // The twins of an edge's first segment lie at the same end of the curve on all its faces: they stay, and stay
    // twins.
    for (line_mesh_face &face : mesher.faces)
        for (line_mesh_edge &edge : face.edges)
            if (edge.flags & line_edge_rediscretise)
                for (line_mesh_segment *twin = edge.first->first_twin; twin; twin = twin->next_twin)
                    reset_edge(*twin);
    for (line_mesh_face &face : mesher.faces) {
        for (line_mesh_segment *segment : face.segments)
            if (segment->flags & line_segment_removed)
                line_mesh_return_segment(mesher, segment);
        face.segments.clear();
        face.most_segments = 0;
        face.grid.reset();
        face.pairs.clear();
        face.flags &= ~line_face_rebuilt;
        for (line_mesh_edge &edge : face.edges) {
            pack_edge(edge, packed, face.segments.data + face.segments.count);
            for (line_mesh_segment *segment = edge.first; segment; segment = segment->next)
                segment->index = face.segments.count++;
            if (edge.flags & line_edge_rediscretise)
                face.flags |= line_face_rebuilt;
        }
    }
    for (line_mesh_wire &wire : mesher.wires) {
        if (wire.flags & line_edge_rediscretise)
            reset_edge(*wire.first);
        pack_edge(wire, packed, nullptr);
    }
    mesher.vertices.swap(packed);
    return line_mesh_build_segment_table(mesher);
}
