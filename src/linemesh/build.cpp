// The line meshes at the start of a pass. In the first one every edge of the model becomes one segment, and those of
// the edges on one curve become twins. Later ones keep what did not change and reset the rest to one segment again.
#include "linemesh/build.h"

#include "sizing/cad_properties.h"

// ---- One edge or wire ----

// The number of a key, which is the next one when it is new.
static int number_of(int_map &map, int key, int &counter, int &number)
{
    // A known key leaves the counter alone. A new one raises it first, so from a counter of 0 the
    // keys 7, 9, 7 get the numbers 1, 2, 1, and 0 is never handed out.
    if (int_map_get(map, key, number))
        return status_ok;
    number = ++counter;
    return hash_stored(hash_set(map, key, number));
}

// Sums the chords between support points in the parameter plane, so entry i is the length of the
// polyline up to point i. Points (0,0), (3,4), (3,6) add 5 and then 2.
static int measure_in_plane(line_mesh_edge &edge)
{
    const dcm_line &source = *edge.source;
    buffer<double> &lengths = edge.support_uv_length;
    TRY(lengths.resize(source.support_count));
    for (int i = 1; i < lengths.count; i++)
        lengths[i] = lengths[i - 1] + length(source.support_uv[i] - source.support_uv[i - 1]);
    return status_ok;
}

// Makes the one segment of an edge or wire whose source is set. Vertices and segment are reserved.
static int add_whole_segment(line_mesh_edge &edge, line_mesh_segment *&segment)
{
    line_mesher &mesher = *edge.mesher;
    const dcm_line &source = *edge.source;
    const int last = source.support_count - 1;
    // The edge gets its own copy because line_mesh_equalise_abscissae stretches it later, while
    // the model's lengths must stay as they are.
    TRY(edge.support_length.copy_from(source.support_length));
    // Wires lie on no face and have no parameter plane to measure in.
    if (edge.face)
        TRY(measure_in_plane(edge));

    segment = line_mesh_take_segment(mesher);
    segment->edge = &edge;
    segment->length = edge.length();
    segment->last_support = last;
    for (int end = 0; end < 2; end++) {
        line_mesh_vertex vertex;
        const int i = end == 0 ? 0 : last;
        vertex.t = source.support_t[i];
        vertex.xyz = source.support_xyz[i];
        vertex.abscissa = edge.support_length[i];
        if (edge.face) {
            vertex.uv = source.support_uv[i];
            vertex.uv_abscissa = edge.support_uv_length[i];
        }
        // Shifted by one, so that index 0 becomes point 1. line_mesh_build starts the point
        // counter at the count of the model's vertex points.
        vertex.point = source.vertex_points[end] + 1;
        segment->vertices[end] = mesher.vertices.count;
        // Written straight into the storage without growing it: the caller must have reserved two
        // vertices for this edge. The index is stored in the segment just before the count moves
        // on.
        mesher.vertices.data[mesher.vertices.count++] = vertex;
    }
    edge.first = segment;
    edge.point_count = 2;
    return status_ok;
}

// ---- Faces ----

// Ends of edges that are one point of the face may lie apart in the parameter plane, on the two sides of a seam. Those
// met later, from the last edge backwards, learn where the first one lies.
static int find_seam_sides(line_mesh_face &face)
{
    // Face points are numbered from 1, hence the extra entry. A null entry means that no end has
    // been met at that point yet.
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
            // If the first end met lies at uv (1,0) and this one at (0,0), this one gets seam_uv
            // (1,0) and a gap of 1. The flag is set for any repeated corner, even when both ends
            // lie at the same place and the gap is 0.
            vertex.seam_uv = corner->uv;
            vertex.seam_gap = length(vertex.uv - corner->uv);
            vertex.flags |= line_vertex_on_seam;
        }
    }
    return status_ok;
}

static int find_element_type(line_mesh_face &face)
{
    line_mesher &mesher = *face.mesher;
    // The setting for the whole mesh is the starting value; where element generation is given, the
    // CAD is asked about this face.
    bool full_quads = line_mesh_full_quads_everywhere(mesher);
    if (mesher.element_generation)
        TRY(cad_wants_full_quads(mesher.element_generation, face.source->id, full_quads));
    if (full_quads) {
        face.flags |= line_face_full_quads;
        // One such face is enough to mark the whole mesher.
        mesher.flags |= line_mesher_full_quads;
    }
    return status_ok;
}

// `corners` maps the uv extremities of the face to its point numbers.
static int edge_init(line_mesh_face &face, int i, int_map &corners)
{
    line_mesh_edge &edge = face.edges[i];
    const dcm_edge &source = face.source->edges[i];
    edge.mesher = face.mesher;
    edge.face = &face;
    edge.source = &source;
    line_mesh_segment *segment = nullptr;
    TRY(add_whole_segment(edge, segment));
    // Edges are initialised in order and append one segment each, so the segment of edge i is also
    // entry i of the face's segments.
    segment->index = i;
    segment->orientation = source.coorientation;
    // An edge without length in space or in the plane can't be cut, so its segment is fixed, which
    // also keeps the face from being marked valid. Degenerated edges are exempt, as they are
    // expected to have no length in space.
    if (!edge.is_degenerated() && (edge.length() == 0 || edge.support_uv_length.back() == 0))
        segment->flags |= line_segment_fixed;
    // Edges that share an extremity get the same point number. With the counter at 0, extremities
    // (4,8), (8,5), (5,4) become points (1,2), (2,3), (3,1).
    for (int end = 0; end < 2; end++)
        TRY(number_of(corners, source.uv_extremities[end], face.point_counter,
                      line_segment_vertex(*segment, end).face_point));
    return face.segments.append(segment);
}

static int line_mesh_face_init(line_mesh_face &face)
{
    line_mesher &mesher = *face.mesher;
    const int edge_count = face.source->edges.count;
    // The edges are made in one go, since segments keep pointers to them and they must not move
    // afterwards.
    TRY(face.edges.make(edge_count));
    TRY(face.segments.reserve_exact(edge_count));
    TRY(mesher.vertices.reserve(mesher.vertices.count + 2 * edge_count));
    TRY(line_mesh_reserve_segments(mesher, edge_count));
    int_map corners;
    // Two extremities per edge are the most that can differ.
    TRY(hash_resize(corners, 2 * edge_count, 2 * edge_count));
    for (int i = 0; i < edge_count; i++)
        TRY(edge_init(face, i, corners));
    // Has to wait for the loop above: it compares the ends of all edges by their point numbers.
    TRY(find_seam_sides(face));
    if (std::none_of(face.segments.begin(), face.segments.end(),
                     [](const line_mesh_segment *segment) { return segment->flags & line_segment_fixed; }))
        face.flags |= line_face_valid;
    return find_element_type(face);
}

// ---- Wires ----

static int line_mesh_wire_init(line_mesh_wire &wire)
{
    line_mesher &mesher = *wire.mesher;
    TRY(mesher.vertices.reserve(mesher.vertices.count + 2));
    TRY(line_mesh_reserve_segments(mesher, 1));
    line_mesh_segment *segment = nullptr;
    TRY(add_whole_segment(wire, segment));
    segment->orientation = 1;
    if (wire.length() == 0)
        segment->flags |= line_segment_fixed;
    // A wire is its own only twin, so loops that start at first_twin work for it too.
    line_mesh_link_twins(&segment, 1);
    return status_ok;
}

// ---- Twins ----

// The edge that stands for its curve leads the twins.
static int link_curves(line_mesher &mesher)
{
    buffer<line_mesh_segment *> twins;
    for (int curve = 1; curve <= mesher.model->curve_count(); curve++) {
        twins.clear();
        for (const int_pair &item : multimap_items_of_id(mesher.model->curves, curve)) {
            const line_mesh_edge &edge = mesher.faces[item.a].edges[item.b];
            TRY(twins.append(edge.first));
            // Moves the edge just appended to the front. With uses A, B, C and C as the reference,
            // the order becomes C, B, A.
            if (edge.source_edge().flags & dcm_edge_reference)
                std::swap(twins[0], twins.back());
        }
        line_mesh_link_twins(twins.data, twins.count);
        // Counts the uses of the curve, so a face that has it on two edges counts twice.
        for (line_mesh_segment *segment : twins)
            segment->curve_faces = twins.count;
    }
    return status_ok;
}

int line_mesh_build_segment_table(line_mesher &mesher)
{
    mesher.groups.clear();
    // Group 0 means not yet numbered. Old numbers have to go first, or the loop below would skip
    // their segments.
    for (line_mesh_face &face : mesher.faces)
        for (line_mesh_segment *segment : face.segments)
            segment->group = 0;
    for (line_mesh_face &face : mesher.faces) {
        for (line_mesh_segment *segment : face.segments) {
            if (segment->group)
                continue;
            // The first twin met in face order represents the group. Numbers are taken after the
            // append, so group g is entry g - 1 of the table. Wires aren't in the lists of the
            // faces and get no group here.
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
    const dcm &model = *mesher.model;
    mesher.pass++;
    mesher.point_counter = model.vertex_points.count;
    TRY(mesher.faces.make(model.faces.count));
    TRY(mesher.wires.make(model.wires.count));
    for (int i = 0; i < model.faces.count; i++) {
        TRY(line_mesh_check_interrupt(mesher));
        mesher.faces[i].mesher = &mesher;
        mesher.faces[i].source = &model.faces[i];
        TRY(line_mesh_face_init(mesher.faces[i]));
    }
    // Twins must be linked before the table is built, because a group is numbered by walking its
    // twins.
    TRY(link_curves(mesher));
    TRY(line_mesh_build_segment_table(mesher));
    for (int i = 0; i < model.wires.count; i++) {
        mesher.wires[i].mesher = &mesher;
        mesher.wires[i].source = &model.wires[i];
        TRY(line_mesh_wire_init(mesher.wires[i]));
    }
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
            // Edges without length are left out, as the factor below divides by their length.
            if (own == 0 || own == longest || edge.is_degenerated())
                continue;
            // For twins of lengths 2 and 2.5, the shorter one gets scale 0.8, and its abscissae
            // are multiplied by 1.25.
            edge.scale = own / longest;
            for (double &support : edge.support_length)
                support *= longest / own;
            // Set outright, so that rounding in the product can't leave the twins with slightly
            // different ends.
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
    // The kept segment may be the last of its edge, as happens on twins that run the other way, so
    // the outer vertices are taken from both ends of the chain.
    kept.vertices[0] = edge.first->vertices[0];
    kept.vertices[1] = last->vertices[1];
    for (line_mesh_segment *segment = edge.first; segment;) {
        line_mesh_segment *next = segment->next;
        if (segment != &kept) {
            segment->flags |= line_segment_removed;
            // Segments of a face are still in its list and are returned from there by
            // line_mesh_recompute. Wires have no such list, so theirs go back at once, which is
            // why `next` is read beforehand.
            if (!edge.face)
                line_mesh_return_segment(*edge.mesher, segment);
        }
        segment = next;
    }
    kept.next = kept.previous = nullptr;
    kept.first_support = 0;
    kept.last_support = edge.source->support_count - 1;
    kept.length = edge.length();
    // Only the fixed flag survives: a segment frozen by a repair may be split again in the new
    // pass.
    kept.flags &= line_segment_fixed;
    edge.first = &kept;
    edge.point_count = 2;
    edge.flags |= line_edge_rediscretise;
}

// Moves the vertices of an edge into the new array, and its segments to the places from `index` on.
static void pack_edge(line_mesh_edge &edge, buffer<line_mesh_vertex> &packed, line_mesh_segment **segments)
{
    const buffer<line_mesh_vertex> &old = edge.mesher->vertices;
    // The start is copied once and each segment adds its end, so neighbours share a vertex. Three
    // segments packed from position 10 on become (10,11), (11,12), (12,13).
    packed.data[packed.count++] = old[edge.first->vertices[0]];
    for (line_mesh_segment *segment = edge.first; segment; segment = segment->next) {
        packed.data[packed.count++] = old[segment->vertices[1]];
        segment->vertices[0] = packed.count - 2;
        segment->vertices[1] = packed.count - 1;
        // The pairs of the faces are cleared in the same pass, so an old pair number would point
        // nowhere.
        segment->pair = 0;
        if (segments)
            *segments++ = segment;
    }
}

int line_mesh_recompute(line_mesher &mesher)
{
    buffer<line_mesh_vertex> packed;
    // Packing only leaves vertices out, so the old count is room enough for pack_edge, which
    // doesn't grow the array.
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
        // Removed segments are returned before the list is cleared, as it is what still leads to
        // them.
        for (line_mesh_segment *segment : face.segments)
            if (segment->flags & line_segment_removed)
                line_mesh_return_segment(mesher, segment);
        face.segments.clear();
        face.most_segments = 0;
        face.grid.reset();
        face.walls.reset();
        face.pairs.clear();
        face.flags &= ~line_face_rebuilt;
        for (line_mesh_edge &edge : face.edges) {
            // pack_edge writes behind the current count without raising it; the loop below does
            // that while it numbers the segments.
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
    // Swapped only once faces and wires are packed, since pack_edge reads the old vertices from
    // the mesher.
    mesher.vertices.swap(packed);
    return line_mesh_build_segment_table(mesher);
}
