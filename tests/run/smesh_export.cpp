// The caller's mesh holds the live records, numbered without gaps, and the tables lead back to them.
#include "run/smesh_export.h"

#include "run/smesh_locations.h"
#include "support/allocation.h"
#include "support/mesh_check.h"
#include "support/smesh_model.h"

#include <map>

namespace
{

// The context is declared before the model because members are initialised in that order and the
// model is made from it.
struct exported : testing::Test {
    orvel_context *context = orvel_context_new();
    cad_model_ptr model = model_box(context);
    smesh mesh;
    orvel_mesh *out = nullptr;
    std::vector<std::string> messages;

    ~exported() override { orvel_context_delete(context); }

    // Has to be called before the export whose messages are wanted. The callback is a plain
    // function and finds the fixture through message_data.
    void listen()
    {
        mesh.message_data = this;
        mesh.message = [](orvel_message *message, void *data) {
            int32_t number = 0, count = 0;
            const int32_t *values = nullptr;
            orvel_message_get_number(message, &number);
            orvel_message_get_integer_data(message, &values, &count);
            // The number is stored without its base of 3000000, followed by the value if there is
            // exactly one: message 3008111 about vertex 3 becomes "8111:3". With no value or
            // several, nothing follows the colon.
            static_cast<exported *>(data)->messages.push_back(std::to_string(number - 3000000) + ":" +
                                                              (count == 1 ? std::to_string(values[0]) : ""));
            return 0;
        };
    }

    // Every output id leads to one record and back, and no other record has one.
    template <class function>
    void check_numbering(const buffer<int> &records, int record_count, function id_of, int32_t written)
    {
        // Ids begin at 1 and entry 0 is unused, so three written records need a table of four.
        ASSERT_EQ(records.count, written + 1);
        for (int id = 1; id <= written; id++)
            EXPECT_EQ(id_of(records[id]), id);
        // The loop above cannot see a record that holds an id it should not have, such as a
        // deleted one. Counting all records with an id finds it.
        int with_id = 0;
        for (int i = 1; i <= record_count; i++)
            with_id += id_of(i) != 0;
        EXPECT_EQ(with_id, written);
    }

    // Compares the tables in mesh.output with the counts read from the written mesh, so it needs a
    // finished export.
    void check_output()
    {
        int32_t vertices = 0, edges = 0, triangles = 0, quadrangles = 0;
        orvel_mesh_get_vertex_count(out, &vertices);
        orvel_mesh_get_edge_count(out, &edges);
        orvel_mesh_get_triangle_count(out, &triangles);
        orvel_mesh_get_quadrangle_count(out, &quadrangles);
        const smesh_output &ids = mesh.output;
        const int elements = mesh.elements.count;
        check_numbering(
            ids.vertices, mesh.vertices.count, [&](int i) { return ids.vertex_ids[i]; }, vertices);
        check_numbering(
            ids.edges, mesh.edges.count, [&](int i) { return ids.edge_ids[i]; }, edges);
        // Triangles and quadrangles have separate ids but share the element records, so both
        // checks go through all the elements.
        check_numbering(
            ids.triangles, elements, [&](int i) { return ids.triangle_id(i); }, triangles);
        check_numbering(
            ids.quadrangles, elements, [&](int i) { return ids.quadrangle_id(i); }, quadrangles);
        // The ends come back as output ids and are led back to records through the vertex table.
        // They must match in order too, as a swapped edge would have lost its direction.
        for (int id = 1; id <= edges; id++) {
            int32_t ends[2] = {0, 0};
            orvel_mesh_get_edge_vertices(out, id, ends);
            for (int k = 0; k < 2; k++)
                EXPECT_EQ(mesh.output.vertices[ends[k]], mesh.edge(mesh.output.edges[id]).vertices[k]);
        }
    }
};

} // namespace

TEST_F(exported, a_box_arrives_whole)
{
    for (const bool quadrangles : {false, true}) {
        smesh made;
        ASSERT_EQ(make_grid_smesh(made, context, model->cad, 5, quadrangles), 0);
        ASSERT_EQ(smesh_export(made, &out), 0);
        EXPECT_EQ(check_mesh(out, *model, 1e-12), "");
        // The next round overwrites the pointer, so the mesh goes first.
        orvel_mesh_delete(out);
    }
}

// A corner of the box lies on three faces.
TEST_F(exported, vertices_tell_their_places_on_the_cad)
{
    ASSERT_EQ(make_grid_smesh(mesh, context, model->cad, 4), 0);
    // Each support becomes its own original, so a place on the original CAD is the same point as
    // the place on the present one.
    for (smesh_vertex_support &support : mesh.vertex_supports) {
        support.original = support.object;
        support.original_uv = support.uv;
    }
    ASSERT_EQ(smesh_export(mesh, &out), 0);
    int32_t vertices = 0;
    int corners = 0;
    orvel_mesh_get_vertex_count(out, &vertices);
    for (int32_t v = 1; v <= vertices; v++) {
        vec3 xyz, place;
        vec2 uv;
        double t = 0;
        uint32_t exact = 0, faces = 0, edges = 0;
        orvel_mesh_get_vertex_coordinates(out, v, xyz.data());
        ASSERT_EQ(smesh_vertex_location_count(mesh, v, smesh_support_face, false, faces), 0);
        ASSERT_EQ(smesh_vertex_location_count(mesh, v, smesh_support_edge, false, edges), 0);
        // Only a corner of the box lies on three faces, so this counts the corners for the check
        // at the end.
        corners += faces == 3;
        // Locations are numbered from 1 like the entities.
        for (uint32_t i = 1; i <= faces; i++) {
            orvel_cad_face *face = nullptr;
            ASSERT_EQ(smesh_vertex_location_on_face(mesh, v, static_cast<int>(i), face, uv, exact), 0);
            ASSERT_EQ(
                orvel_cad_face_surface(face, uv.data(), place.data(), nullptr, nullptr, nullptr, nullptr, nullptr), 0);
            // Evaluating the face at the given uv must lead back to the vertex. A uv paired with
            // the wrong face would land elsewhere.
            EXPECT_LT(length(place - xyz), 1e-12);
        }
        for (uint32_t i = 1; i <= edges; i++) {
            orvel_cad_edge *edge = nullptr;
            ASSERT_EQ(smesh_vertex_location_on_edge(mesh, v, static_cast<int>(i), edge, t, exact), 0);
            EXPECT_NE(edge, nullptr);
        }
    }
    EXPECT_EQ(corners, 8);
}

TEST_F(exported, deleted_records_leave_no_gap)
{
    ASSERT_EQ(make_grid_smesh(mesh, context, model->cad, 4), 0);
    // All elements and edges around two corners of the box, and these corners.
    int deleted = 0;
    for (const int vertex : {mesh.edge(1).vertices[0], mesh.edge(30).vertices[1]}) {
        mesh.vertex(vertex).flags |= smesh_vertex_deleted;
        // An element at both vertices would be counted twice, so the sum checked below relies on
        // the two being apart.
        for (const int i : multimap_items(mesh.vertex_elements, vertex)) {
            mesh.element(i).flags |= smesh_element_deleted;
            deleted++;
        }
        // The edges have to go along with the vertex, or a live edge would end at a record that
        // gets no output id.
        for (const int i : multimap_items(mesh.vertex_edges, vertex))
            mesh.edge(i).flags |= smesh_edge_deleted;
    }
    // Edges without tag or kind may be left out of the output. With a tag on all of them, only
    // deletion can explain a missing one.
    for (smesh_edge &edge : mesh.edges)
        edge.tag = 9;
    ASSERT_EQ(smesh_export(mesh, &out), 0);
    check_output();
    // Entry 0 of the table is no triangle, hence the 1 taken off. Of 192 triangles those around
    // the two vertices are missing.
    EXPECT_EQ(mesh.output.triangles.count - 1, mesh.elements.count - deleted);
    EXPECT_LT(mesh.output.edges.count - 1, mesh.edges.count);
}

// Edges with a kind but no tag are written too, so they must be counted.
TEST_F(exported, declared_edges_are_those_written)
{
    mesh.option_flags = smesh_option_patch_independent | smesh_option_respect_required;
    ASSERT_EQ(make_grid_smesh(mesh, context, model->cad, 2), 0);
    // Without tags an edge needs another reason to be written, and the next lines give one to
    // edges 1 and 3.
    for (smesh_edge &edge : mesh.edges)
        edge.tag = 0;
    set_kind(mesh.edge(1), smesh_kind_required);
    // The supports are looked at in order: on edge 2 the first one settles the matter before the
    // tag of the second is reached. On edge 3 nothing stands before the tag.
    mesh.support(mesh.edge(2), 0).flags |= smesh_edge_support_inside_hyperpatch;
    mesh.support(mesh.edge(2), 1).hyperpatch_tag = 5; // comes too late
    mesh.support(mesh.edge(3), 1).hyperpatch_tag = 5;
    ASSERT_EQ(smesh_export(mesh, &out), 0);
    check_output();
    EXPECT_EQ(mesh.output.edges.count - 1, 2);
    int32_t tag = 0;
    // Edge 2 is passed over, so output id 2 is edge 3. It is written with tag -1 and not with the
    // 5 of its hyperpatch.
    orvel_mesh_get_edge_tag(out, 2, &tag);
    EXPECT_EQ(tag, -1);
}

TEST_F(exported, tags_and_required_entities_can_be_cleared)
{
    for (const bool clear : {false, true}) {
        smesh made;
        made.option_flags = clear ? smesh_option_clear_tags | smesh_option_clear_required : 0u;
        ASSERT_EQ(make_grid_smesh(made, context, model->cad, 2), 0);
        for (smesh_edge &edge : made.edges) {
            // The kind is kept in the same flags as the single bits, so both can be set at once.
            edge.flags |= smesh_edge_ridge | smesh_kind_required;
            edge.tag = 4;
        }
        for (smesh_vertex &vertex : made.vertices) {
            vertex.flags |= smesh_vertex_corner | smesh_kind_required;
            vertex.tag = 3;
        }
        ASSERT_EQ(smesh_export(made, &out), 0);
        int32_t values[7] = {};
        orvel_mesh_get_vertex_tag(out, 1, &values[0]);
        orvel_mesh_get_vertex_required_property(out, 1, &values[1]);
        orvel_mesh_get_vertex_corner_property(out, 1, &values[2]);
        orvel_mesh_get_edge_tag(out, 1, &values[3]);
        orvel_mesh_get_edge_required_property(out, 1, &values[4]);
        orvel_mesh_get_edge_ridge_property(out, 1, &values[5]);
        orvel_mesh_get_triangle_tag(out, 1, &values[6]);
        // In the order read above: tag, required and corner of the vertex, tag, required and ridge
        // of the edge, tag of the triangle. The last was not set here and comes from the face.
        // Clearing brings all seven to zero, corner and ridge included.
        const std::vector<int32_t> expected =
            clear ? std::vector<int32_t>(7) : std::vector<int32_t>{3, 1, 1, 4, 1, 1, 1};
        EXPECT_EQ(std::vector<int32_t>(values, values + 7), expected);
        orvel_mesh_delete(out);
    }
}

TEST_F(exported, second_order_nodes_follow_their_sides)
{
    ASSERT_EQ(make_grid_smesh(mesh, context, model->cad, 2, true), 0);
    mesh.element_order = 2;
    smesh_element &element = mesh.element(1);
    // A quadrangle of second order has five nodes besides its corners. Their room is reserved
    // first, since smesh_new_vertex below is used without a check for failure.
    ASSERT_EQ(smesh_reserve(mesh, 5, 0, 0), 0);
    // The element has no place for its nodes until this call, so it must come before they are
    // filled in.
    ASSERT_EQ(smesh_make_nodes(mesh), 0);
    for (int &node : mesh.nodes(element))
        node = smesh_new_vertex(mesh);
    mesh.vertex(3).flags |= smesh_vertex_deleted; // so that ids and numbers differ
    // Side j runs from corner j to the next one, but is asked for from its far end, as a neighbour
    // would see it. Node j must be found all the same.
    for (int j = 0; j < 4; j++)
        EXPECT_EQ(smesh_find_edge_mid_node(mesh, element.corners[element.next(j)], element.corners[j]),
                  mesh.nodes(element)[j]);
    ASSERT_EQ(smesh_export(mesh, &out), 0);
    int32_t type = 0, nodes[5] = {};
    ASSERT_EQ(orvel_mesh_get_quadrangle_extra_vertices(out, 1, &type, nodes), 0);
    EXPECT_EQ(type, 3005);
    // The nodes are written as output ids. From record 4 on these are smaller than the record
    // numbers, so writing the numbers unchanged would fail here.
    for (int k = 0; k < 5; k++)
        EXPECT_EQ(mesh.output.vertices[nodes[k]], mesh.nodes(element)[k]);
}

TEST_F(exported, findings_are_reported_with_output_ids)
{
    ASSERT_EQ(make_grid_smesh(mesh, context, model->cad, 2), 0);
    listen();
    mesh.vertex(1).flags |= smesh_vertex_deleted;
    mesh.element(1).flags |= smesh_element_deleted;
    ASSERT_EQ(hash_resize(mesh.off_geometry, 3, 3), 0);
    for (const int vertex : {1, 4}) // the first one is gone, and so is element 1
        ASSERT_GT(hash_insert(mesh.off_geometry, vertex), 0);
    // The flag on the vertex and the state of the mesh are set together, as they would be after a
    // real move.
    mesh.vertex(6).flags |= smesh_vertex_moved;
    mesh.state_flags |= smesh_state_moved;
    // Element 1 is deleted and must not be reported, which leaves element 8.
    for (const int element : {1, 8})
        ASSERT_EQ(mesh.invalid_jacobians.append(element), 0);
    ASSERT_EQ(smesh_export(mesh, &out), 0);
    // Record 1 of both kinds is gone, so later ids are one lower: vertex 4 is reported as 3,
    // vertex 6 as 5 and element 8 as 7.
    EXPECT_EQ(messages, (std::vector<std::string>{"8111:3", "8111:5", "8425:7"}));
    // The export empties the list once it has reported it.
    EXPECT_TRUE(mesh.invalid_jacobians.empty());
}

TEST_F(exported, a_face_describes_its_subdomains_once)
{
    orvel_cad_face *face = nullptr;
    ASSERT_EQ(orvel_cad_get_face(model->cad, 2, &face), 0);
    ASSERT_EQ(orvel_cad_face_set_sd_info(face, 6, 7), 0);
    ASSERT_EQ(make_grid_smesh(mesh, context, model->cad, 2), 0);
    // A face has 2 by 2 cells and so 8 triangles, which makes 9 the first of face 2. With it
    // deleted, element 10 has to stand for the face.
    mesh.element(9).flags |= smesh_element_deleted; // the first of that face
    ASSERT_EQ(smesh_export(mesh, &out), 0);
    int32_t count = 0;
    orvel_mesh_get_subdomain_count(out, &count);
    ASSERT_EQ(count, 2);
    // The two subdomains 6 and 7 share one element, the first on side 1 and the second on side -1.
    // The element is given by its output id, which the table leads back to record 10.
    for (int k = 1; k <= 2; k++) {
        int32_t subdomain = 0, type = 0, element = 0, side = 0;
        orvel_mesh_get_subdomain_description(out, k, &subdomain, &type, &element, &side);
        EXPECT_EQ(subdomain, 5 + k);
        EXPECT_EQ(type, 2000);
        EXPECT_EQ(mesh.output.triangles[element], 10);
        EXPECT_EQ(side, k == 1 ? 1 : -1);
    }
}

// Far from the origin a mean that is a little short falls out of the element.
TEST_F(exported, original_faces_give_the_tags)
{
    ASSERT_EQ(make_grid_smesh(mesh, context, model->cad, 2), 0);
    for (smesh_vertex_support &support : mesh.vertex_supports)
        if (support.kind == smesh_support_face) {
            support.original = support.object;
            // Moving u by a million leaves few digits for its fraction, so a small error in the
            // weights of a mean becomes a large one in u.
            support.original_uv = support.uv + vec2{1e6, 0};
        }
    // The tag tells the face and the half of it: 30 and 31 for face 3. A u on or beyond the border
    // of the face returns -1, so a mean outside the element shows as an error.
    mesh.face_tag = [](int face, const double *uv, int *tag, void *) {
        *tag = 10 * face + (uv[0] > 1e6 + 0.5 ? 1 : 0);
        return uv[0] > 1e6 && uv[0] < 1e6 + 1 ? 0 : -1;
    };
    ASSERT_EQ(smesh_export(mesh, &out), 0);
    std::map<int, int> tags;
    for (int id = 1; id < mesh.output.triangles.count; id++) {
        int32_t tag = 0;
        orvel_mesh_get_triangle_tag(out, id, &tag);
        tags[tag]++;
    }
    // Each face has 8 triangles, four on either side of the middle of u.
    for (int face = 1; face <= 6; face++) {
        EXPECT_EQ(tags[10 * face], 4);
        EXPECT_EQ(tags[10 * face + 1], 4);
    }
    // A changed element asks around its corners.
    orvel_mesh_delete(out);
    // Without supports from the setup the element no longer knows its original face directly.
    mesh.element(9).setup_support_count = 0;
    // The tag is now simply the face. The comma sets it first and then returns 0 for success.
    mesh.face_tag = [](int face, const double *, int *tag, void *) { return *tag = face, 0; };
    ASSERT_EQ(smesh_export(mesh, &out), 0);
    int32_t tag = 0;
    orvel_mesh_get_triangle_tag(out, 9, &tag);
    EXPECT_EQ(tag, 2);
    // Unless no tags are wanted.
    orvel_mesh_delete(out);
    // Clearing wins over face_tag, which is still set and would give 2.
    mesh.option_flags |= smesh_option_clear_tags;
    ASSERT_EQ(smesh_export(mesh, &out), 0);
    orvel_mesh_get_triangle_tag(out, 9, &tag);
    EXPECT_EQ(tag, 0);
}

TEST_F(exported, running_out_of_memory_leaves_nothing_behind)
{
    ASSERT_EQ(make_grid_smesh(mesh, context, model->cad, 2), 0);
    // The mesh is made once outside, so only allocations of the export fail. The same mesh is
    // exported again and again, so a failed attempt must leave it fit for the next.
    every_allocation_fails_in_turn([&] {
        orvel_mesh *made = nullptr;
        const int status = smesh_export(mesh, &made);
        // The caller gets a mesh exactly when the status is 0: none after a failure, and never
        // success without one.
        EXPECT_EQ(made != nullptr, status == 0);
        orvel_mesh_delete(made);
        return status;
    });
}
