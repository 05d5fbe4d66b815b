// Reports of the line stage. They only read the line meshes, but for the two ratios kept with every face.
#include "linemesh/statistics.h"

#include "foundation/mesh_dump.h"

// The key goes in as an argument and not as part of the format, so a "%s" inside it comes through
// unexpanded. Pass 2 with key "max_split.count" and value 7 gives "VALID.dcm.2.max_split.count =
// 7".
void line_mesh_send_counter(line_mesher &mesher, const char *key, long value)
{
    char text[257];
    format_text(text, "VALID.dcm.%d.%s = %ld\n", mesher.pass, key, value);
    line_mesh_send(mesher, 0, text);
}

static void send_ratio(line_mesher &mesher, const char *key, double value)
{
    char text[257];
    format_text(text, "VALID.dcm.%d.%s = %e\n", mesher.pass, key, value);
    line_mesh_send(mesher, 0, text);
}

// Compares the squared chord in space of each remaining segment with its stored xyz_length2.
// Removed segments are left out, and a stored length of zero is skipped because it would be the
// divisor.
static void line_mesh_print_face_statistics(line_mesh_face &face)
{
    line_mesher &mesher = *face.mesher;
    // A face without a usable segment keeps these start values: its minimum is INFINITY and its
    // maximum 0.
    double sum = 0, smallest = INFINITY, largest = 0;
    int count = 0;
    for (const line_mesh_segment *segment : face.segments) {
        if ((segment->flags & line_segment_removed) || segment->xyz_length2 == 0)
            continue;
        const vec3 chord = line_segment_vertex(*segment, 1).xyz - line_segment_vertex(*segment, 0).xyz;
        // Both lengths are squared, so a chord of 3 against an xyz_length2 of 4 gives 9 / 4 =
        // 2.25, not 1.5.
        const double ratio = length2(chord) / segment->xyz_length2;
        smallest = std::min(smallest, ratio);
        largest = std::max(largest, ratio);
        sum += ratio;
        count++;
    }
    // Stored before the early return, since line_mesh_print_statistics reads both fields even when
    // the lines of the single face are not sent.
    face.max_length_change = largest;
    face.min_length_change = smallest;
    if (!mesher.valid || mesher.verbose < 100)
        return;
    // The keys begin with a literal "%s", by which readers of the counters find them.
    line_mesh_send_counter(mesher, "%s.face.id", face.source->id);
    line_mesh_send_counter(mesher, "%s.bc_point.count", 0); // nothing counts here, but readers expect the line
    line_mesh_send_counter(mesher, "%s.thin_strip.split_point.count", face.strip_points);
    line_mesh_send_counter(mesher, "%s.split_point.count", face.split_points);
    line_mesh_send_counter(mesher, "%s.decim_point.count", face.decimated_points);
    line_mesh_send_counter(mesher, "%s.ac_point.count", face.point_counter - face.decimated_points);
    send_ratio(mesher, "%s.max_diff_to_backmap", largest);
    send_ratio(mesher, "%s.min_diff_to_backmap", smallest);
    send_ratio(mesher, "%s.average_diff_to_backmap", count ? sum / count : 0);
}

// The largest value met and the number of the first face that has it.
template <class number> struct face_record {
    number value;
    int face = 1;

    // Only a strictly larger value replaces the record, so the first face wins a tie: counts 0, 3,
    // 3 leave value 3 and face 2. When nothing exceeds the start value, the face stays 1.
    void take(number v, int number_of_face)
    {
        if (v > value) {
            value = v;
            face = number_of_face;
        }
    }
};

void line_mesh_print_statistics(line_mesher &mesher)
{
    face_record<int> strip{0}, split{0}, decimated{0};
    // Negation lets the same maximum search find a minimum: 0.5 and then 0.25 come in as -0.5 and
    // -0.25, and the second is larger. The sign is turned back when the value is sent.
    face_record<double> smallest{-INFINITY}, largest{0}; // the smallest one by its negative
    // Runs even when no validation lines are wanted, because the call for each face also fills in
    // its two ratios.
    for (int i = 0; i < mesher.faces.count; i++) {
        line_mesh_face &face = mesher.faces[i];
        line_mesh_print_face_statistics(face);
        strip.take(face.strip_points, i + 1);
        split.take(face.split_points, i + 1);
        decimated.take(face.decimated_points, i + 1);
        smallest.take(-face.min_length_change, i + 1);
        largest.take(face.max_length_change, i + 1);
    }
    if (!mesher.valid)
        return;
    line_mesh_send_counter(mesher, "max_strip_split.count", strip.value);
    line_mesh_send_counter(mesher, "max_strip_split.face.number", strip.face);
    line_mesh_send_counter(mesher, "max_split.count", split.value);
    line_mesh_send_counter(mesher, "max_split.face.number", split.face);
    line_mesh_send_counter(mesher, "max_decim.count", decimated.value);
    line_mesh_send_counter(mesher, "max_decim.face.number", decimated.face);
    send_ratio(mesher, "min_diff_to_backmap", -smallest.value);
    line_mesh_send_counter(mesher, "min_diff_to_backmap.face.number", smallest.face);
    send_ratio(mesher, "max_diff_to_backmap", largest.value);
    line_mesh_send_counter(mesher, "max_diff_to_backmap.face.number", largest.face);
}

// ---- Files ----

// The polylines of some edges as a mesh, in the parameter plane or in space.
static int fill_dump(line_mesher &mesher, const line_mesh_edge *edges, int count, bool plane, mesh_dump &dump)
{
    int vertex_count = 0;
    for (int i = 0; i < count; i++)
        vertex_count += edges[i].point_count;
    // A polyline of n points has n - 1 lines, so one line per edge is taken off: edges with 5 and
    // 3 points give 8 vertices and 6 lines. Points where edges meet are written once for each
    // edge. The point counts must agree with the segment chains walked below.
    TRY(dump.begin(mesher.context, vertex_count, vertex_count - count, 0, 0));
    int vertex = 0, line = 0;
    const auto add_vertex = [&](const line_mesh_vertex &at) {
        const vec2 &uv = line_vertex_uv(at);
        const vec3 place = plane ? vec3{uv.x, uv.y, 0} : at.xyz;
        // The increment comes first, so mesh vertices are numbered from 1.
        return orvel_mesh_set_vertex_coordinates(dump.mesh, ++vertex, place.data());
    };
    for (int i = 0; i < count; i++) {
        // The start of the chain is added once; after that each segment adds only its end, and its
        // line joins the two latest vertices.
        TRY(add_vertex(line_segment_vertex(*edges[i].first, 0)));
        for (const line_mesh_segment *segment = edges[i].first; segment; segment = segment->next) {
            TRY(add_vertex(line_segment_vertex(*segment, 1)));
            const int32_t ends[2] = {vertex - 1, vertex};
            TRY(orvel_mesh_set_edge_vertices(dump.mesh, ++line, ends));
            // The tag is the id of the source edge, by which the lines of one edge can be told
            // apart in the mesh.
            TRY(orvel_mesh_set_edge_tag(dump.mesh, line, edges[i].source->id));
        }
    }
    return status_ok;
}

// Files are numbered by position from 1, and a face without edges is skipped without shifting the
// later numbers. Wires are written in space only, one edge per file.
int line_mesh_dump(line_mesher &mesher, const char *prefix)
{
    for (int i = 0; i < mesher.faces.count; i++) {
        const records<line_mesh_edge> &edges = mesher.faces[i].edges;
        for (const bool plane : {false, true}) {
            if (edges.empty())
                continue;
            mesh_dump dump;
            TRY(fill_dump(mesher, edges.data, edges.count, plane, dump));
            TRY(dump.try_write(plane ? "%s.uv.%05ld.mesh" : "%s.xyz.%05ld.mesh", prefix, i + 1));
        }
    }
    for (int i = 0; i < mesher.wires.count; i++) {
        mesh_dump dump;
        TRY(fill_dump(mesher, &mesher.wires[i], 1, false, dump));
        TRY(dump.try_write("%s.wire.xyz.%05ld.mesh", prefix, i + 1));
    }
    return status_ok;
}
