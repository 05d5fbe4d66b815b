// Writes the result surface mesh for the caller: the live records get consecutive output ids, and the tables between
// the two numberings stay with the mesh for the location queries.

#include "run/smesh_export.h"

namespace
{

constexpr int edge_with_node = 1001; // element types of the output mesh
constexpr int triangle_type = 2000;
constexpr int triangle_with_nodes = 2003;
constexpr int quadrangle_type = 3000;
constexpr int quadrangle_with_nodes = 3005;

// These two codes go with the messages about records, whose number in the text is an output id.
constexpr int off_geometry_message = 8111;
constexpr int quadrangle_jacobian_message = 8424;
constexpr int triangle_jacobian_message = 8425;

// Nonzero on purpose: is_exported lets a live edge through when its tag is not 0. Unless tags are
// cleared, write_edges hands the -1 on to the output.
constexpr int hyperpatch_border_tag = -1;

// The edges that somebody marked, and those of wires: a mesh has nothing else of a wire.
bool is_exported(const smesh &mesh, const smesh_edge &edge)
{
    // Both answers come out of one return: a dead edge gives false, a live one with a nonzero kind
    // or tag gives true. What passes on to the loop is live, plain and untagged.
    if (!is_live(edge) || kind(edge) != 0 || edge.tag != 0)
        return is_live(edge);
    for (int k = 0; k < edge.supports.count; k++)
        if (mesh.support(edge, k).kind == smesh_edge_on_wire)
            return true;
    return false;
}

} // namespace

// Sends a message with the output number of what it is about.
static void report_record(const smesh &mesh, int code, const char *format, int id)
{
    smesh_message(mesh, code, {&id, 1}, format, id);
}

// ---- Numbering ----

// Numbers the records that pass a test, and the other way round.
template <class record, class test>
static int number_records(const buffer<record> &records, buffer<int> &ids, buffer<int> &back, test is_numbered)
{
    // Both tables start at index 1 and keep slot 0 for "none". With records live, dead, live, ids
    // becomes 0, 1, 0, 2 and back becomes 0, 1, 3.
    ids.clear();
    back.clear();
    // The loop starts at 1 and never writes slot 0, so it gets its value here, before the resize
    // that leaves new slots unset. write_elements reads that slot for a node that is 0.
    TRY(ids.resize(1));
    TRY(ids.resize_for_overwrite(records.count + 1));
    TRY(back.reserve_exact(records.count + 1));
    // This placeholder makes back.count the next free id, so the first record that passes gets 1
    // and not 0.
    TRY(back.append(0));
    for (int i = 1; i <= records.count; i++) {
        const bool has_id = is_numbered(records[i - 1]);
        // The id has to be read before the append below, which moves back.count on to the next
        // one.
        ids[i] = has_id ? back.count : 0;
        if (has_id)
            TRY(back.append(i));
    }
    return status_ok;
}

static int number_vertices(smesh &mesh)
{
    smesh_output &output = mesh.output;
    TRY(number_records(mesh.vertices, output.vertex_ids, output.vertices,
                       [](const smesh_vertex &vertex) { return is_live(vertex); }));
    // Slot 0 is not a vertex, hence the minus one.
    output.vertex_count = output.vertices.count - 1;
    return status_ok;
}

// The test looks at the tags, so tag_hyperpatch_borders must have run before this when borders are
// wanted.
static int number_edges(smesh &mesh)
{
    return number_records(mesh.edges, mesh.output.edge_ids, mesh.output.edges,
                          [&mesh](const smesh_edge &edge) { return is_exported(mesh, edge); });
}

// Triangles and quadrangles are numbered apart, each from 1 and in mesh order. Elements that are
// triangle, quadrangle, triangle give triangles 0, 1, 3 and quadrangles 0, 2.
static int number_elements(smesh &mesh)
{
    buffer<int> &triangles = mesh.output.triangles, &quadrangles = mesh.output.quadrangles;
    triangles.clear();
    quadrangles.clear();
    TRY(triangles.reserve_exact(mesh.elements.count + 1)); // most meshes have nothing else
    TRY(triangles.append(0));
    TRY(quadrangles.append(0));
    for (int i = 1; i <= mesh.elements.count; i++)
        if (is_live(mesh.element(i)))
            TRY((mesh.element(i).corner_count == 3 ? triangles : quadrangles).append(i));
    return status_ok;
}

// The vertices are left out, as fill_output has numbered them earlier for its messages.
static int smesh_number_output(smesh &mesh)
{
    TRY(number_elements(mesh));
    return number_edges(mesh);
}

// Marks the edges that separate hyperpatches, so that they are exported although they have no tag.
static void tag_hyperpatch_borders(smesh &mesh)
{
    for (smesh_edge &edge : mesh.edges) {
        // A tag that is already there wins over the border tag. It also means that a second run
        // leaves the edges marked by the first as they are, since the tag is stored in the mesh
        // itself.
        if (!is_live(edge) || edge.tag != 0)
            continue;
        for (int k = 0; k < edge.supports.count; k++) {
            const smesh_edge_support &support = mesh.support(edge, k);
            if (support.hyperpatch_tag != 0)
                edge.tag = hyperpatch_border_tag;
            // The first support that says something decides. One with a hyperpatch tag has marked
            // the edge just above; one that is merely flagged as inside ends the search with the
            // edge unmarked, even if a later support has a tag.
            if (support.hyperpatch_tag != 0 || support.flags & smesh_edge_support_inside_hyperpatch)
                break;
        }
    }
}

// ---- Tags of the original faces ----

struct tag_vote {
    int tag;
    // Counts votes, not corners: a corner on two faces with the same tag adds two.
    int count;
};

// Calls the caller's function, so mesh.face_tag must not be null; output_tag sees to that. The
// answer goes straight into tag, and the status of the call is passed up and ends the export when
// it is an error.
static int tag_at(const smesh &mesh, orvel_cad_face *face, const vec2 &uv, int &tag)
{
    int32_t id = 0;
    TRY(orvel_cad_face_get_id(face, &id));
    return mesh.face_tag(id, uv.data(), &tag, mesh.face_tag_data);
}

// The tag in the middle of an element that is as it was assembled.
static int tag_of_kept_element(const smesh &mesh, const smesh_element &element, int &tag)
{
    // The first support holds three corners, which is all of a triangle. Its corners are indices
    // into mesh.vertex_supports, not vertex numbers.
    const smesh_element_support &first = mesh.support(element, 0);
    const auto corner = [&](int k) -> const smesh_vertex_support & { return mesh.vertex_supports[first.corners[k]]; };
    vec2 sum = corner(0).original_uv + corner(1).original_uv + corner(2).original_uv;
    int count = 3;
    // A quadrangle takes its fourth corner from the second support. Corners (0,0), (2,0), (2,2),
    // (0,2) sum to (4,4) and give the middle (1,1). Without a fourth corner, the mean of the first
    // three is used.
    if (element.corner_count == 4 && element.supports.count > 1) {
        const int fourth = smesh_fourth_corner(first, mesh.support(element, 1));
        if (fourth != smesh_no_support) {
            sum += mesh.vertex_supports[fourth].original_uv;
            count = 4;
        }
    }
    // With no original entity the tag stays as output_tag set it, which is the element's own.
    auto *face = static_cast<orvel_cad_face *>(corner(0).original);
    return face ? tag_at(mesh, face, sum / count, tag) : status_ok;
}

// The tag on which most corners agree; a corner inside a face counts twice, and the last one decides when it is inside.
static int tag_of_changed_element(const smesh &mesh, const smesh_element &element, buffer<tag_vote> &votes, int &tag)
{
    // The buffer is shared by successive elements to reuse its memory, so the votes of the
    // previous one must go first.
    votes.clear();
    for (int j = 0; j < element.corner_count; j++) {
        const smesh_vertex &vertex = mesh.vertex(element.corners[j]);
        // After the inner loop, vote is the index for the last face met. It is used further down
        // just when faces is 1, so it then belongs to that one face.
        int faces = 0, vote = -1;
        for (int k = 0; k < vertex.supports.count; k++) {
            const smesh_vertex_support &support = mesh.support(vertex, k);
            if (support.kind != smesh_support_face || !support.original)
                continue;
            int found = 0;
            TRY(tag_at(mesh, static_cast<orvel_cad_face *>(support.original), support.original_uv, found));
            // Stops at the entry with this tag, or at votes.count when there is none; the append
            // then makes that index valid.
            for (vote = 0; vote < votes.count && votes[vote].tag != found;)
                vote++;
            if (vote == votes.count)
                TRY(votes.append({found, 0}));
            votes[vote].count++;
            faces++;
        }
        // A corner on one face lies inside it and gets its second vote below. Say the first corner
        // lies between faces tagged 5 and 7 and the second inside 7: the votes are 1 for 5 and 3
        // for 7. A last corner inside 5 returns 5 at once, without a count; one between both faces
        // leaves 2 against 4, and 7 wins.
        if (faces != 1)
            continue;
        votes[vote].count++;
        if (j == element.corner_count - 1) {
            tag = votes[vote].tag;
            return status_ok;
        }
    }
    int most = 0;
    // The strict comparison gives a tie to the tag that was met first. Without votes the tag is
    // left as it came in.
    for (const tag_vote &vote : votes)
        if (vote.count > most) {
            most = vote.count;
            tag = vote.tag;
        }
    return status_ok;
}

// The tag to write for an element. One that lies on no face, or on none of the original geometry, keeps its own.
static int output_tag(const smesh &mesh, const smesh_element &element, buffer<tag_vote> &votes, int &tag)
{
    const bool cleared = mesh.has_option(smesh_option_clear_tags);
    // Set before the early return, so that the fallback is in place on the paths below that find
    // nothing better.
    tag = cleared ? 0 : element.tag;
    if (cleared || !mesh.face_tag || element.supports.count == 0 || !mesh.support(element, 0).face)
        return status_ok;
    // The parameters in the supports give a true middle just while the element is as assembled;
    // after a change, the corners' own supports have to vote.
    if (has_setup_supports(element))
        return tag_of_kept_element(mesh, element, tag);
    return tag_of_changed_element(mesh, element, votes, tag);
}

// ---- Writing ----

// A new mesh has no attributes: only those that say something are written.

static int write_vertices(const smesh &mesh, orvel_mesh *out)
{
    const bool clear_tags = mesh.has_option(smesh_option_clear_tags);
    const bool clear_required = mesh.has_option(smesh_option_clear_required);
    for (int id = 1; id <= mesh.output.vertex_count; id++) {
        const smesh_vertex &vertex = mesh.vertex(mesh.output.vertices[id]);
        TRY(orvel_mesh_set_vertex_coordinates(out, id, vertex.xyz.data()));
        // The message does not stop the export: the vertex is written with its moved coordinates
        // all the same.
        if (mesh.state_flags & smesh_state_moved && vertex.flags & smesh_vertex_moved)
            report_record(mesh, off_geometry_message,
                          " The vertex %ld have been modified by the resilient mode, CAD-mesh associativity lost for "
                          "it. \n",
                          id);
        if (vertex.tag && !clear_tags)
            TRY(orvel_mesh_set_vertex_tag(out, id, vertex.tag));
        if (vertex.periodic_id && mesh.state_flags & smesh_state_periodic)
            TRY(orvel_mesh_set_vertex_periodic_id(out, id, vertex.periodic_id));
        if (kind(vertex) == smesh_kind_required && !clear_required)
            TRY(orvel_mesh_set_vertex_required_property(out, id, 1));
        // The option that clears required properties takes the corner property with it.
        if (vertex.flags & smesh_vertex_corner && !clear_required)
            TRY(orvel_mesh_set_vertex_corner_property(out, id, 1));
    }
    return status_ok;
}

static int write_edges(const smesh &mesh, orvel_mesh *out)
{
    const smesh_output &output = mesh.output;
    const bool clear_tags = mesh.has_option(smesh_option_clear_tags);
    const bool clear_required = mesh.has_option(smesh_option_clear_required);
    const bool periodic = mesh.state_flags & smesh_state_periodic;
    for (int id = 1; id < output.edges.count; id++) {
        const smesh_edge &edge = mesh.edge(output.edges[id]);
        // The edge names mesh vertices, the output wants its own ids. Both ends have to be live,
        // as a dead vertex has id 0 in this table.
        const int32_t ends[2] = {output.vertex_ids[edge.vertices[0]], output.vertex_ids[edge.vertices[1]]};
        TRY(orvel_mesh_set_edge_vertices(out, id, ends));
        if (mesh.element_order == 2) {
            // The node stored on the edge comes first; otherwise a neighbouring element is
            // searched for one. If neither has it, the edge is written with its two ends alone.
            const int node = edge.node ? edge.node : smesh_find_edge_mid_node(mesh, edge.vertices[0], edge.vertices[1]);
            if (node)
                TRY(orvel_mesh_set_edge_extra_vertices(out, id, edge_with_node, &output.vertex_ids[node]));
        }
        // Unlike for vertices, the tag and the required and ridge properties are set here even
        // when they are 0.
        TRY(orvel_mesh_set_edge_tag(out, id, clear_tags ? 0 : edge.tag));
        if (periodic)
            TRY(orvel_mesh_set_edge_periodic_id(out, id, edge.periodic_id));
        const bool required = kind(edge) == smesh_kind_required || kind(edge) == smesh_kind_required_curve;
        TRY(orvel_mesh_set_edge_required_property(out, id, !clear_required && required));
        // The ridge property is dropped by the same option as the required one.
        TRY(orvel_mesh_set_edge_ridge_property(out, id, !clear_required && edge.flags & smesh_edge_ridge));
    }
    return status_ok;
}

namespace
{

// The functions that write one kind of element.
struct element_writer {
    int type_with_nodes;
    int (*set_vertices)(orvel_mesh *, int32_t, const int32_t *);
    int (*set_nodes)(orvel_mesh *, int32_t, int32_t, const int32_t *);
    // This and the next two members have the same type, so the compiler would accept the
    // initializers below in a wrong order. They must follow the order of the members.
    int (*set_tag)(orvel_mesh *, int32_t, int32_t);
    int (*set_periodic_id)(orvel_mesh *, int32_t, int32_t);
    int (*set_required)(orvel_mesh *, int32_t, int32_t);
};

constexpr element_writer triangle_writer = {
    triangle_with_nodes,         orvel_mesh_set_triangle_vertices,    orvel_mesh_set_triangle_extra_vertices,
    orvel_mesh_set_triangle_tag, orvel_mesh_set_triangle_periodic_id, orvel_mesh_set_triangle_required_property};
constexpr element_writer quadrangle_writer = {
    quadrangle_with_nodes,         orvel_mesh_set_quadrangle_vertices,    orvel_mesh_set_quadrangle_extra_vertices,
    orvel_mesh_set_quadrangle_tag, orvel_mesh_set_quadrangle_periodic_id, orvel_mesh_set_quadrangle_required_property};

} // namespace

// Serves both kinds: the list and the writer passed in must be of the same kind, since the id is
// the position in that list.
static int write_elements(const smesh &mesh, const buffer<int> &elements, const element_writer &writer, orvel_mesh *out)
{
    const buffer<int> &vertex_ids = mesh.output.vertex_ids;
    const bool clear_required = mesh.has_option(smesh_option_clear_required);
    // Declared outside the loop so that output_tag can reuse its memory from one element to the
    // next.
    buffer<tag_vote> votes;
    for (int id = 1; id < elements.count; id++) {
        const smesh_element &element = mesh.element(elements[id]);
        int32_t corners[4], nodes[5];
        // Four corners are looked up for a triangle too, so its unused fourth must still be a
        // valid index into vertex_ids. The same holds for the five nodes below.
        for (int k = 0; k < 4; k++)
            corners[k] = vertex_ids[element.corners[k]];
        TRY(writer.set_vertices(out, id, corners));
        if (mesh.element_order == 2) {
            for (int k = 0; k < 5; k++)
                nodes[k] = vertex_ids[mesh.nodes(element)[k]];
            TRY(writer.set_nodes(out, id, writer.type_with_nodes, nodes));
        }
        int tag = 0;
        TRY(output_tag(mesh, element, votes, tag));
        if (tag)
            TRY(writer.set_tag(out, id, tag));
        if (element.periodic_id && mesh.state_flags & smesh_state_periodic)
            TRY(writer.set_periodic_id(out, id, element.periodic_id));
        if (kind(element) == smesh_kind_required && !clear_required)
            TRY(writer.set_required(out, id, 1));
    }
    return status_ok;
}

// The face that tells the subdomains beside an element; null when it is not known. A group of faces that was meshed as
// one has several: the caller's, of which that under the middle counts.
static orvel_cad_face *find_described_face(const smesh &mesh, const smesh_element &element)
{
    // A dead element is treated like one without a face, so the caller need not test for it.
    const smesh_face_info *face = is_live(element) ? face_of(mesh, element) : nullptr;
    if (!face || !(face->flags & smesh_face_of_group))
        return face ? face->cad : nullptr;
    vec2 middle, at;
    // Averages the three corners of the first support in the parameters of the group's own face,
    // uv and not original_uv, because the query below is put to that face.
    for (const int corner : mesh.support(element, 0).corners) {
        if (corner == smesh_no_support || !has_setup_supports(element))
            return nullptr;
        middle += mesh.vertex_supports[corner].uv / 3;
    }
    orvel_cad_face *original = nullptr;
    // A failed query counts as "not known" and is no error; another element of the group may still
    // lead to the original face.
    const int status = orvel_cad_face_get_original_geometry(face->cad, middle.data(), &original, at.data());
    return status == status_ok ? original : nullptr;
}

// Describes the subdomains beside each CAD face on one of its elements.
static int smesh_export_subdomains(const smesh &mesh, orvel_mesh *out)
{
    struct subdomain_side {
        // The element is a mesh index until it is written; side is 1 for the front and -1 for the
        // back.
        int element, subdomain, side;
    };
    if (!out)
        return status_error;
    buffer<subdomain_side> sides;
    ptr_hash described;
    const orvel_cad_face *last = nullptr; // elements of a face mostly stand in a row
    TRY(hash_resize(described, mesh.faces.count + 1, mesh.faces.count + 1));
    for (int i = 1; i <= mesh.elements.count; i++) {
        orvel_cad_face *face = find_described_face(mesh, mesh.element(i));
        const int known = described.count();
        // The exchange stores this face in last and compares with the one before. A null face
        // stops the test earlier, so last survives it. This merely saves hash lookups; the hash is
        // what rules out duplicates.
        if (!face || face == std::exchange(last, face))
            continue;
        TRY(hash_stored(hash_insert(described, static_cast<const void *>(face))));
        // A count that did not grow means that the face was in the hash already and has been dealt
        // with.
        if (described.count() == known)
            continue;
        int32_t front = 0, back = 0;
        TRY(orvel_cad_face_get_sd_info(face, &front, &back));
        // A number that is not positive gives no entry. Front 2 and back 0 make one description,
        // front 1 and back 2 make two on the same element.
        if (front > 0)
            TRY(sides.append({i, front, 1}));
        if (back > 0)
            TRY(sides.append({i, back, -1}));
    }
    if (sides.empty())
        return status_ok;
    // The sides are collected first because this count has to be known before the descriptions are
    // set.
    TRY(orvel_mesh_set_subdomain_count(out, sides.count));
    for (int k = 0; k < sides.count; k++) {
        // A result of 0 means that the element is not a triangle, and it is then looked up among
        // the quadrangles.
        const int triangle = mesh.output.triangle_id(sides[k].element);
        TRY(orvel_mesh_set_subdomain_description(
            out, k + 1, sides[k].subdomain, triangle ? triangle_type : quadrangle_type,
            triangle ? triangle : mesh.output.quadrangle_id(sides[k].element), sides[k].side));
    }
    return status_ok;
}

// Names the elements that post-processing left with an invalid jacobian, and forgets them.
static int smesh_report_invalid_jacobians(smesh &mesh)
{
    buffer<int> elements;
    // The swap empties the list in the mesh, also when the function returns early below.
    elements.swap(mesh.invalid_jacobians);
    // After numbering, the list holds at least its placeholder, so an empty one means that there
    // are no output ids to report.
    if (mesh.output.triangles.empty())
        return status_error;
    for (const int element : elements) {
        if (const int triangle = mesh.output.triangle_id(element))
            report_record(mesh, triangle_jacobian_message, "Triangle with id %ld has an invalid jacobian\n", triangle);
        else if (const int quadrangle = mesh.output.quadrangle_id(element))
            report_record(mesh, quadrangle_jacobian_message, "Quad with id %ld has an invalid jacobian\n", quadrangle);
    }
    return status_ok;
}

int smesh_find_edge_mid_node(const smesh &mesh, int a, int b)
{
    // An element with this side has a as a corner, so those around a are enough.
    for (const int i : multimap_items(mesh.vertex_elements, a)) {
        const smesh_element &element = mesh.element(i);
        if (!is_live(element))
            continue;
        for (int j = 0; j < element.corner_count; j++) {
            const int from = element.corners[j], to = element.corners[element.next(j)];
            // Node j lies on the side from corner j to the next. For corners 4, 7, 9 with a = 9
            // and b = 7, j = 1 matches in reverse. A node of 0 does not end the search, as the
            // element across the side may have one.
            if (((from == a && to == b) || (from == b && to == a)) && mesh.nodes(element)[j] != 0)
                return mesh.nodes(element)[j];
        }
    }
    return 0;
}

// The order matters: vertices are numbered before the messages that quote their ids, borders are
// tagged before edges are numbered, and numbering precedes the counts, the writing and the
// reports.
static int fill_output(smesh &mesh, orvel_mesh *out)
{
    TRY(number_vertices(mesh));
    for (int id = 1; id <= mesh.off_geometry.count(); id++)
        if (const int vertex = mesh.output.vertex_ids[mesh.off_geometry.key(id)])
            report_record(mesh, off_geometry_message, "Node with id %ld is not exactly on the geometry\n", vertex);
    mesh.off_geometry = {};
    if (mesh.has_option(smesh_option_patch_independent))
        tag_hyperpatch_borders(mesh);
    TRY(smesh_number_output(mesh));
    TRY(orvel_mesh_set_vertex_count(out, mesh.output.vertex_count));
    // The lists include slot 0, which the output does not count.
    TRY(orvel_mesh_set_edge_count(out, mesh.output.edges.count - 1));
    TRY(orvel_mesh_set_triangle_count(out, mesh.output.triangles.count - 1));
    TRY(orvel_mesh_set_quadrangle_count(out, mesh.output.quadrangles.count - 1));
    TRY(write_vertices(mesh, out));
    TRY(write_edges(mesh, out));
    TRY(write_elements(mesh, mesh.output.triangles, triangle_writer, out));
    TRY(write_elements(mesh, mesh.output.quadrangles, quadrangle_writer, out));
    TRY(smesh_report_invalid_jacobians(mesh));
    return smesh_export_subdomains(mesh, out);
}

int smesh_export(smesh &mesh, orvel_mesh **out)
{
    *out = nullptr;
    orvel_mesh *made = orvel_mesh_new_in_memory(mesh.context);
    if (!made)
        return status_no_memory;
    // A failure on the way deletes the half-filled mesh and leaves the caller's pointer null. What
    // was done to the source mesh by then, such as border tags and emptied report lists, stays.
    const int status = fill_output(mesh, made);
    if (status != 0)
        orvel_mesh_delete(made);
    else
        *out = made;
    return status;
}
