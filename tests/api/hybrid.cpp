// CADs of which some faces are given as meshes.
#include "session_on_model.h"
#include "support/allocation.h"
#include "support/hybrid_cad.h"

#include <array>
#include <cmath>
#include <set>

// A model is meshed; then a CAD of which some faces are parts of that mesh.
struct session_on_hybrid {
    // Declared first and so destroyed last: the hybrid CAD and its session use the context, the
    // CAD and the mesh of this one.
    session_on_model exact;
    hybrid_cad_maker hybrid{};
    orvel_veldra_session *session = nullptr;

    // Meshes the exact model, lets hybrid make a second CAD from it, and starts a session on that.
    // is_mesh gets the id of a face and tells whether the face is to be given as a mesh.
    session_on_hybrid(session_on_model::maker make, const char *size, const std::function<bool(int)> &is_mesh)
        : exact(make)
    {
        exact.set("physical_size_mode", "global");
        exact.set("global_physical_size", size);
        // The mesh has to be there before hybrid.make, which takes the given faces from it.
        EXPECT_EQ(exact.compute(), 0) << exact.said;
        hybrid.context = exact.context;
        hybrid.exact = exact.model->cad;
        hybrid.mesh = exact.mesh();
        hybrid.make(is_mesh);
        // Both sessions report through the same context, so from here on the text holds only what
        // the second one says.
        exact.said.clear();
        start(size);
    }
    // A new session, with a discrete CAD when there is one.
    void start(const char *size, orvel_dcad *dcad = nullptr)
    {
        // The earlier session goes with all its options, callbacks and its mesh. Tests that add
        // something to the CAD call start afterwards, and set their own options after that.
        orvel_veldra_session_delete(session);
        session = orvel_veldra_session_new(exact.context);
        EXPECT_EQ(dcad ? orvel_veldra_set_dcad(session, dcad) : orvel_veldra_set_cad(session, hybrid.made), 0);
        set("physical_size_mode", "global");
        set("global_physical_size", size);
    }
    // The session goes before the CAD that it was set up on; the exact model follows as a member,
    // after this body.
    ~session_on_hybrid()
    {
        orvel_veldra_session_delete(session);
        orvel_cad_delete(hybrid.made);
    }
    void set(const char *option, const char *value)
    {
        EXPECT_EQ(orvel_veldra_set_param(session, option, value), 0) << option;
    }
    int compute() { return orvel_veldra_compute_mesh(session); }
    orvel_mesh *mesh()
    {
        orvel_mesh *mesh = nullptr;
        orvel_veldra_get_mesh(session, &mesh);
        return mesh;
    }
};

TEST(hybrid, models_with_some_faces_as_meshes)
{
    // The box is flat, so its mesh has the area of the model but for rounding. The round models
    // lose some area to their chords and get 2 or 3 percent.
    const struct {
        session_on_model::maker make;
        const char *name;
        double area, tolerance;
    } models[] = {{model_box, "box", 1e-9, 1e-9},
                  {model_drilled_box, "drilled box", 0.02, 0.02},
                  {model_capped_cylinder, "cylinder", 0.03, 0.02}};
    for (const auto &model : models)
        for (int kind = 0; kind < 4; kind++) {
            // Kind 0 gives face 1 as a mesh, kind 1 the faces with even ids, kind 2 those with odd
            // ids, and kind 3 all of them.
            const auto is_mesh = [kind](int id) { return kind == 0 ? id == 1 : kind == 3 || id % 2 == kind - 1; };
            session_on_hybrid s(model.make, "0.2", is_mesh);
            ASSERT_EQ(s.compute(), 0) << model.name << kind << s.exact.said;
            EXPECT_EQ(check_mesh(s.mesh(), *s.exact.model, model.area, model.tolerance), "") << model.name << kind;
        }
}

// Leaves all faces exact but the one with id 1.
static const auto first_only = [](int id) { return id == 1; };

TEST(hybrid, caller_is_asked_under_his_own_ids)
{
    // The size is a tenth of the id: on face 1, which is a mesh, the smallest.
    session_on_hybrid s(model_box, "0.2", first_only);
    std::set<int> asked, asked_edges;
    // The answer is as large as max_size, so the edges ask for nothing finer than their faces do.
    const auto edge_size = [](int32_t id, double, double *answer, void *data) {
        static_cast<std::set<int> *>(data)->insert(id);
        *answer = 1;
        return 0;
    };
    const auto size = [](int32_t id, const double *, double *answer, void *data) {
        static_cast<std::set<int> *>(data)->insert(id);
        *answer = 0.1 * id;
        return 0;
    };
    // The answer 2 asks for quadrangles, on face 1 alone; the count and the tags below show
    // whether it reached the right face.
    const auto elements = [](int32_t id, int32_t *answer, void *) {
        *answer = id == 1 ? 2 : 0;
        return 0;
    };
    s.set("physical_size_mode", "local");
    s.set("max_size", "1");
    s.set("element_generation", "local");
    orvel_element_generation_map *map = orvel_element_generation_map_new(s.hybrid.made, 2, elements, nullptr);
    ASSERT_EQ(orvel_veldra_set_sizemap_iso_cad_face(s.session, size, &asked), 0);
    ASSERT_EQ(orvel_veldra_set_sizemap_iso_cad_edge(s.session, edge_size, &asked_edges), 0);
    ASSERT_EQ(orvel_veldra_set_element_generation_map(s.session, map), 0);
    ASSERT_EQ(s.compute(), 0) << s.exact.said;
    // The sets hold the ids that the callbacks were asked for, once each. An id of the session's
    // own, or a face or edge left out, would make them differ.
    EXPECT_EQ(asked, (std::set{1, 2, 3, 4, 5, 6}));
    EXPECT_EQ(asked_edges, (std::set{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}));
    int32_t triangles = 0, quadrangles = 0;
    orvel_mesh_get_triangle_count(s.mesh(), &triangles);
    orvel_mesh_get_quadrangle_count(s.mesh(), &quadrangles);
    // The size on face 1 is 0.1 and its sides are 1 long, which makes about 10 by 10 quadrangles,
    // although the mesh it was given as had a size of 0.2.
    EXPECT_NEAR(quadrangles, 100, 20);
    for (int32_t q = 1; q <= quadrangles; q++) {
        int32_t tag = 0;
        orvel_mesh_get_quadrangle_tag(s.mesh(), q, &tag);
        EXPECT_EQ(tag, 1);
    }
    EXPECT_GT(triangles, 20);
}

// The mean of a few vertices of a mesh.
template <size_t n> static vec3 middle(orvel_mesh *mesh, const std::array<int32_t, n> &vertices)
{
    // n follows from the array: 3 for the corners of a triangle, 2 for the ends of an edge.
    vec3 sum;
    for (const int v : vertices) {
        vec3 xyz;
        orvel_mesh_get_vertex_coordinates(mesh, v, xyz.data());
        sum += xyz / static_cast<double>(n);
    }
    return sum;
}

TEST(hybrid, vertices_know_their_place_on_the_given_mesh)
{
    session_on_hybrid s(model_drilled_box, "0.2", first_only);
    // A size other than the 0.2 of the given mesh puts the new vertices at places between the old
    // ones.
    s.set("global_physical_size", "0.13");
    ASSERT_EQ(s.compute(), 0) << s.exact.said;
    // The answers about places count triangles and vertices as this mesh does, not as the new one.
    orvel_mesh *given = s.hybrid.face_meshes[1];
    int32_t vertices = 0;
    int on_face = 0, on_edge = 0;
    orvel_mesh_get_vertex_count(s.mesh(), &vertices);
    for (int32_t v = 1; v <= vertices; v++) {
        vec3 at;
        uint32_t count = 0, uid = 0, first = 0, second = 0;
        orvel_mesh_get_vertex_coordinates(s.mesh(), v, at.data());
        ASSERT_EQ(orvel_veldra_get_vertex_location_on_discrete_face_count(s.session, v, &count), 0);
        // The count is 0 for vertices that have no place on a face given as a mesh, such as those
        // inside the exact faces.
        if (count) {
            on_face++;
            std::array<int32_t, 3> corners{};
            // On a face, first is the number of a triangle and second stays 0. On an edge, further
            // below, both are vertices of the given mesh.
            ASSERT_EQ(orvel_veldra_get_vertex_location_on_discrete_face(s.session, v, 1, &uid, &first, &second), 0);
            EXPECT_EQ(uid, 1u);
            EXPECT_EQ(second, 0u);
            ASSERT_EQ(orvel_mesh_get_triangle_vertices(given, static_cast<int32_t>(first), corners.data()), 0);
            // A point in a triangle with sides of about 0.2 is nearer than that to its middle.
            // This shows that the right triangle was named.
            EXPECT_LT(length(middle(given, corners) - at), 0.2);
        }
        ASSERT_EQ(orvel_veldra_get_vertex_location_on_discrete_edge_count(s.session, v, &count), 0);
        // A vertex may have more than one place on the edges, as a corner where two of them meet.
        for (uint32_t i = 1; i <= count; i++) {
            on_edge++;
            ASSERT_EQ(orvel_veldra_get_vertex_location_on_discrete_edge(s.session, v, static_cast<int32_t>(i), &uid,
                                                                        &first, &second),
                      0);
            const std::array<int32_t, 2> ends{static_cast<int32_t>(first), static_cast<int32_t>(second)};
            // A point on a segment is at most half its length from the middle, so about 0.1 here,
            // with a little room.
            EXPECT_LT(length(middle(given, ends) - at), 0.11);
        }
    }
    // Without these counts the test would also pass if no vertex had a place at all.
    EXPECT_GT(on_face, 200);
    EXPECT_GT(on_edge, 70);
}

// A point of the CAD in the middle of a given edge: the exact face beside it knows nothing of it.
TEST(hybrid, point_on_the_border_of_a_mesh_leaves_no_gap)
{
    session_on_hybrid s(model_box, "0.25", first_only);
    orvel_cad_face *face = nullptr;
    orvel_cad_edge *edge = nullptr;
    int32_t count = 0;
    const int32_t *points = nullptr;
    const double uv[2] = {0, 0};
    orvel_cad_get_face(s.hybrid.made, 1, &face);
    orvel_cad_face_get_edge(face, 1, &edge);
    ASSERT_EQ(orvel_cad_edge_get_discrete_definition(edge, &count, &points), 0);
    // With more than three vertices, the one at count / 2 is neither end of the edge: of five it
    // is the third.
    ASSERT_GT(count, 3);
    // The point gets its place from the vertex of the mesh, and has an id of its own, which the
    // exact face on the other side of the edge doesn't have.
    ASSERT_EQ(orvel_cad_point_set_discrete_definition(orvel_cad_point_new(face, 777, uv), points[count / 2]), 0);
    ASSERT_EQ(s.compute(), 0) << s.exact.said;
    // If only one side were cut at the point, the two faces would no longer share their border
    // here.
    EXPECT_EQ(check_mesh(s.mesh(), *s.exact.model, 1e-9, 1e-9), "");
}

TEST(hybrid, edge_with_an_unknown_point_is_refused)
{
    session_on_hybrid s(model_box, "0.5", first_only);
    orvel_cad_face *face = nullptr;
    orvel_cad_edge *edge = nullptr;
    // A face of the box has far fewer than 1000 vertices at a size of 0.5.
    const int32_t points[2] = {1, 1000};
    orvel_cad_get_face(s.hybrid.made, 1, &face);
    orvel_cad_face_get_edge(face, 1, &edge);
    orvel_cad_edge_set_discrete_definition(edge, 2, points);
    // The whole CAD is refused with -1, unlike status 1, with which the rest of a model is still
    // meshed.
    EXPECT_EQ(s.compute(), -1);
    EXPECT_NE(s.exact.said.find("names a vertex that is not there"), std::string::npos);
}

// Whatever else is asked for, the box stays a closed one.
TEST(hybrid, options_that_change_the_way_of_the_cad)
{
    const std::pair<const char *, const char *> options[] = {{"process_topology", "0"},
                                                             {"use_deprecated_memory_management", "1"},
                                                             {"tags", "ignore"},
                                                             {"tags", "clear"},
                                                             {"element_order", "quadratic"},
                                                             {"element_generation", "full_quad"},
                                                             {"process_3d_topology", "yes"},
                                                             {"required_entities", "ignore"},
                                                             {"geometric_size_mode", "global"}};
    for (const auto &[option, value] : options) {
        session_on_hybrid s(model_box, "0.2", first_only);
        s.set(option, value);
        // The second run shows that the session can compute again once the mesh of the first was
        // given back.
        for (int run = 0; run < 2; run++) {
            std::string faults;
            ASSERT_EQ(s.compute(), 0) << option << s.exact.said;
            const mesh_facts facts = measure_mesh(s.mesh(), nullptr, faults);
            EXPECT_EQ(faults, "") << option << value;
            // A closed surface without handles has the Euler number 2, and the six faces of the
            // box have an area of 1 each.
            EXPECT_EQ(facts.euler(), 2) << option << value;
            EXPECT_EQ(facts.free_edges + facts.multiple_edges + facts.badly_oriented, 0) << option << value;
            EXPECT_NEAR(facts.area, 6, 1e-9) << option << value;
            orvel_veldra_regain_mesh(s.session);
        }
    }
}

// Gives the middles of the triangles with a tag in whole millionths, so that two meshes can be
// compared whatever the numbers and the order of their elements.
static std::set<std::array<double, 3>> centres(orvel_mesh *mesh, int tag)
{
    std::set<std::array<double, 3>> found;
    int32_t triangles = 0;
    orvel_mesh_get_triangle_count(mesh, &triangles);
    for (int32_t t = 1; t <= triangles; t++) {
        std::array<int32_t, 3> corners{};
        int32_t of_triangle = 0;
        orvel_mesh_get_triangle_tag(mesh, t, &of_triangle);
        orvel_mesh_get_triangle_vertices(mesh, t, corners.data());
        // Sorted corners are added in the same order whichever of them a triangle begins with.
        std::sort(corners.begin(), corners.end());
        const vec3 at = middle(mesh, corners);
        if (of_triangle == tag)
            found.insert({std::round(1e6 * at.x), std::round(1e6 * at.y), std::round(1e6 * at.z)});
    }
    return found;
}

TEST(hybrid, mesh_has_the_orientation_and_the_subdomains_of_its_face)
{
    // The cross product follows the order of the corners; its length is twice the area, but only
    // its direction is used.
    const auto normal = [](orvel_mesh *mesh, int triangle) {
        int32_t corners[3];
        vec3 p[3];
        orvel_mesh_get_triangle_vertices(mesh, triangle, corners);
        for (int k = 0; k < 3; k++)
            orvel_mesh_get_vertex_coordinates(mesh, corners[k], p[k].data());
        return cross(p[1] - p[0], p[2] - p[0]);
    };
    for (const int orientation : {1, -1}) {
        session_on_hybrid s(model_box, "0.3", first_only);
        orvel_cad_face *face = nullptr;
        orvel_cad_get_face(s.hybrid.made, 1, &face);
        orvel_cad_face_set_orientation(face, orientation);
        orvel_cad_face_set_sd_info(face, 8, 9);
        ASSERT_EQ(s.compute(), 0) << s.exact.said;
        int32_t descriptions = 0, triangles = 0, tag = 0;
        orvel_mesh_get_triangle_count(s.mesh(), &triangles);
        for (int32_t t = 1; t <= triangles; t++) {
            orvel_mesh_get_triangle_tag(s.mesh(), t, &tag);
            // Triangles of other faces pass. The face is flat, so the first triangle of the given
            // mesh has the normal of them all; with orientation -1 the new ones must point the
            // other way.
            EXPECT_TRUE(tag != 1 || orientation * dot(normal(s.mesh(), t), normal(s.hybrid.face_meshes[1], 1)) > 0);
        }
        std::set<std::array<int32_t, 3>> found; // subdomain, side, face
        orvel_mesh_get_subdomain_count(s.mesh(), &descriptions);
        for (int32_t i = 1; i <= descriptions; i++) {
            int32_t subdomain = 0, type = 0, element = 0, side = 0;
            orvel_mesh_get_subdomain_description(s.mesh(), i, &subdomain, &type, &element, &side);
            // A description names an element, and the tag of this element tells which face it
            // belongs to.
            orvel_mesh_get_triangle_tag(s.mesh(), element, &tag);
            found.insert({subdomain, side, tag});
        }
        // Subdomain 8 is on side 1 and 9 on side -1 for both orientations, as the sides go with
        // the triangles, which turn with the face. The set folds descriptions that repeat.
        EXPECT_EQ(found, (std::set<std::array<int32_t, 3>>{{8, 1, 1}, {9, -1, 1}}));
    }
}

TEST(hybrid, imposed_mesh_is_kept)
{
    session_on_hybrid s(model_box, "0.3", first_only);
    orvel_cad_face *face = nullptr;
    orvel_cad_get_face(s.hybrid.made, 1, &face);
    orvel_cad_face_impose_discrete_geometry(face);
    orvel_mesh *given = s.hybrid.face_meshes[1];
    int32_t triangles = 0;
    orvel_mesh_get_triangle_count(given, &triangles);
    // The new tag marks the triangles of the given mesh, so that they can be found in the result.
    for (int32_t t = 1; t <= triangles; t++)
        orvel_mesh_set_triangle_tag(given, t, 77);
    // The given mesh was made with 0.3. At this finer size the face would be cut anew if it
    // weren't imposed.
    s.set("global_physical_size", "0.12");
    ASSERT_EQ(s.compute(), 0) << s.exact.said;
    EXPECT_EQ(centres(s.mesh(), 77), centres(given, 77));
    std::string faults;
    const mesh_facts facts = measure_mesh(s.mesh(), nullptr, faults);
    // The finer faces around the imposed one have to keep to its border, or the box would be open
    // there.
    EXPECT_EQ(facts.euler(), 2);
    EXPECT_EQ(facts.free_edges + facts.multiple_edges, 0);
}

TEST(hybrid, given_element_beside_a_mesh)
{
    session_on_hybrid s(model_box, "0.3", first_only);
    const double corners[9] = {-1, 0, 0, -0.5, 0, 0, -1, 0.5, 0};
    // Points and edges are numbered apart from each other, so the same ids serve for both.
    const int32_t ids[3] = {901, 902, 903};
    orvel_cad_polygonal_face *element = orvel_cad_polygonal_face_new(s.hybrid.made, 900, 3, corners);
    EXPECT_EQ(orvel_cad_polygonal_face_set_points_ids(element, ids), 0);
    EXPECT_EQ(orvel_cad_polygonal_face_set_edges_ids(element, ids), 0);
    EXPECT_EQ(orvel_cad_polygonal_face_set_tag(element, 900), 0);
    // The element was added after the first session had started, so a new one is begun on the CAD
    // as it is now.
    s.start("0.3");
    ASSERT_EQ(s.compute(), 0) << s.exact.said;
    // The single triangle comes back uncut, although its sides are longer than 0.3. Its corners
    // have the mean (-2.5 / 3, 0.5 / 3, 0), which is this in millionths.
    EXPECT_EQ(centres(s.mesh(), 900), (std::set<std::array<double, 3>>{{-833333, 166667, 0}}));
}

TEST(hybrid, wire_of_a_mesh)
{
    // A free line of 6 edges on the box's corner at the origin, whose point has an id there.
    session_on_hybrid s(model_box, "0.3", [](int) { return false; });
    orvel_mesh *line = orvel_mesh_new_in_memory(s.exact.context);
    for (int32_t i = 1; i <= 7; i++) {
        // The line goes from the origin to (-1.2, -1.2, 0), away from the box, in steps of about
        // 0.28.
        const vec3 at = -0.2 * (i - 1) * vec3{1, 1, 0};
        const int32_t ends[2] = {i - 1, i};
        orvel_mesh_set_vertex_coordinates(line, i, at.data());
        if (i > 1)
            orvel_mesh_set_edge_vertices(line, i - 1, ends);
    }
    // The wire has no function for its curve; the mesh set below defines it.
    orvel_cad_wire *wire = orvel_cad_wire_new(s.hybrid.made, 900, 0, 1, nullptr, nullptr);
    orvel_cad_wire_set_uid(wire, 900);
    orvel_cad_wire_set_tag(wire, 900);
    // Point 1 is the corner of the box at the origin, which ties the line to the box, and 901 is
    // the free end.
    orvel_cad_wire_set_extremities(wire, 1, 901);
    orvel_cad_wire_set_discrete_definition(wire, line);
    s.start("0.3");
    ASSERT_EQ(s.compute(), 0) << s.exact.said;
    int32_t edges = 0, vertices = 0;
    int on_wire = 0, located = 0;
    orvel_mesh_get_edge_count(s.mesh(), &edges);
    orvel_mesh_get_vertex_count(s.mesh(), &vertices);
    for (int32_t e = 1; e <= edges; e++) {
        int32_t tag = 0;
        orvel_mesh_get_edge_tag(s.mesh(), e, &tag);
        on_wire += tag == 900;
    }
    EXPECT_NEAR(on_wire, 6, 2); // 1.7 long
    for (int32_t v = 1; v <= vertices; v++) {
        uint32_t count = 0, uid = 0, first = 0, second = 0;
        ASSERT_EQ(orvel_veldra_get_vertex_location_on_discrete_wire_count(s.session, v, &count), 0);
        if (!count)
            continue;
        located++;
        ASSERT_EQ(orvel_veldra_get_vertex_location_on_discrete_wire(s.session, v, 1, &uid, &first, &second), 0);
        EXPECT_EQ(uid, 900u);
        // The vertices of the line are numbered along it, so the ends of a segment follow each
        // other, such as 3 and 4.
        EXPECT_EQ(second, first + 1);
    }
    // An open line of 6 edges has 7 vertices. The one that it shares with the box must have a
    // place on the wire too.
    EXPECT_EQ(located, on_wire + 1);
}

TEST(hybrid, points_given_on_an_exact_edge)
{
    session_on_hybrid s(model_box, "0.3", first_only);
    orvel_dcad *dcad = orvel_dcad_new(s.hybrid.made);
    orvel_dcad_edge_discretization *given = nullptr;
    orvel_cad_face *face = nullptr;
    orvel_cad_edge *edge = nullptr; // from (0, 0, 1) to (1, 0, 1)
    orvel_cad_get_face(s.hybrid.made, 2, &face);
    orvel_cad_face_get_edge(face, 1, &edge);
    orvel_dcad_get_edge_discretization(dcad, edge, &given);
    orvel_dcad_edge_discretization_set_vertex_count(given, 4);
    // A set keeps the parameters in rising order, as they are given below, and can be compared
    // with the places found.
    const std::set<double> places = {0, 0.2, 0.9, 1};
    int32_t i = 0;
    for (const double t : places)
        orvel_dcad_edge_discretization_set_vertex_coordinates(given, ++i, t, nullptr, nullptr);
    orvel_dcad_edge_discretization_set_property(given, 1);
    // The session is set up on the discrete CAD in place of the plain one, so that it gets the
    // given points.
    s.start("0.3", dcad);
    ASSERT_EQ(s.compute(), 0) << s.exact.said;
    std::set<double> found;
    int32_t vertices = 0;
    orvel_mesh_get_vertex_count(s.mesh(), &vertices);
    for (int32_t v = 1; v <= vertices; v++) {
        vec3 at;
        orvel_mesh_get_vertex_coordinates(s.mesh(), v, at.data());
        if (at.y == 0 && at.z == 1)
            found.insert(std::round(1e9 * at.x) / 1e9);
    }
    // Between 0.2 and 0.9 there is room for more vertices at a size of 0.3, but none may be added
    // and none of the four may be lost.
    EXPECT_EQ(found, places);
    orvel_dcad_delete(dcad);
}

TEST(hybrid, periodic_faces_given_as_meshes)
{
    session_on_hybrid s(model_twins<model_surface::plane>, "1", [](int) { return true; });
    const int32_t one = 1, two = 2;
    // No transformation is given for the pair of faces, so the session has to find the shift
    // between them by itself.
    orvel_cad_add_face_multiple_periodicity_with_transformation_function(s.hybrid.made, &one, 1, &two, 1, nullptr,
                                                                         nullptr);
    s.set("physical_size_mode", "local");
    // The two faces ask for different sizes, so their meshes are alike only if the periodicity is
    // kept.
    const auto size = [](int32_t id, const double *, double *answer, void *) {
        *answer = id == 1 ? 0.3 : 1;
        return 0;
    };
    ASSERT_EQ(orvel_veldra_set_sizemap_iso_cad_face(s.session, size, nullptr), 0);
    ASSERT_EQ(s.compute(), 0) << s.exact.said;
    std::set<std::array<double, 3>> shifted;
    // The centres are in millionths, so the shift along x is scaled in the same way.
    for (const auto &at : centres(s.mesh(), 1))
        shifted.insert({at[0] + std::round(1e6 * twin_distance), at[1], at[2]});
    // More than 10 triangles show that the finer size of face 1 was used, and that two empty sets
    // weren't compared.
    EXPECT_GT(shifted.size(), 10u);
    EXPECT_EQ(shifted, centres(s.mesh(), 2));
}

TEST(hybrid, every_allocation_may_fail)
{
    // The coarsest size keeps a run short, as compute is called again and again.
    session_on_hybrid s(model_box, "1", first_only);
    testing::internal::CaptureStdout(); // every failure is told there
    every_allocation_fails_in_turn([&] { return s.compute(); });
    testing::internal::GetCapturedStdout();
}

// A globe as the grid of its parameter plane: each pole is there for every corner, and the seam on both sides.
TEST(hybrid, tessellation_may_repeat_its_poles_and_its_seam)
{
    constexpr int m = 24, n = 12;
    const double pi = std::acos(-1);
    session_on_model s(model_box); // for its context
    orvel_mesh *globe = orvel_mesh_new_in_memory(s.context);
    // Numbers the grid row by row from 1, with 25 points in a row: at(0, 0) is 1, at(24, 0) is 25
    // and at(0, 1) is 26.
    const auto at = [](int i, int j) { return j * (m + 1) + i + 1; };
    int triangles = 0;
    for (int j = 0; j <= n; j++)
        for (int i = 0; i <= m; i++) {
            // The last column takes the angle 0 and not 2 * pi, and the poles take the radius 0
            // and not sin(pi), which isn't quite 0 in floating point. Repeated points so have
            // exactly the same coordinates.
            const double u = i == m ? 0 : 2 * pi * i / m, v = pi * j / n, r = j % n ? std::sin(v) : 0;
            const vec3 xyz{r * std::cos(u), r * std::sin(u), -std::cos(v)};
            ASSERT_EQ(orvel_mesh_set_vertex_coordinates(globe, at(i, j), xyz.data()), 0);
        }
    for (int j = 0; j < n; j++)
        for (int i = 0; i < m; i++) {
            // Two triangles make a cell. In the rows at the poles one of the two has two corners
            // at the same place, and so no area.
            const int32_t one[3] = {at(i, j), at(i + 1, j), at(i + 1, j + 1)};
            const int32_t other[3] = {at(i, j), at(i + 1, j + 1), at(i, j + 1)};
            ASSERT_EQ(orvel_mesh_set_triangle_vertices(globe, ++triangles, one), 0);
            ASSERT_EQ(orvel_mesh_set_triangle_vertices(globe, ++triangles, other), 0);
        }
    orvel_cad *cad = orvel_cad_new(s.context);
    orvel_cad_face *face = orvel_cad_face_new(cad, 1, nullptr, nullptr);
    ASSERT_EQ(orvel_cad_face_set_discrete_definition(face, nullptr, globe), 0);
    // The seam is given twice, as column 0 and as column 24, by two edges with the same id and the
    // same end points. This tells that the sides belong together.
    for (const int side : {0, m}) {
        std::vector<int32_t> seam;
        for (int j = 0; j <= n; j++)
            seam.push_back(at(side, j));
        orvel_cad_edge *edge = orvel_cad_edge_new(face, 1, 0, 1, nullptr, nullptr);
        ASSERT_EQ(orvel_cad_edge_set_extremities(edge, 1, 2), 0);
        ASSERT_EQ(orvel_cad_edge_set_discrete_definition(edge, n + 1, seam.data()), 0);
    }
    orvel_veldra_session *session = orvel_veldra_session_new(s.context);
    orvel_mesh *mesh = nullptr;
    std::string faults;
    ASSERT_EQ(orvel_veldra_set_cad(session, cad), 0);
    ASSERT_EQ(orvel_veldra_set_param(session, "global_physical_size", "0.2"), 0);
    EXPECT_EQ(orvel_veldra_compute_mesh(session), 0) << s.said;
    ASSERT_EQ(orvel_veldra_get_mesh(session, &mesh), 0) << s.said;
    const mesh_facts facts = measure_mesh(mesh, nullptr, faults);
    EXPECT_EQ(faults, "");
    EXPECT_EQ(facts.euler(), 2);
    // The given mesh is open along its seam by its vertex numbers; the result has to be closed
    // there.
    EXPECT_EQ(facts.free_edges + facts.multiple_edges + facts.badly_oriented, 0);
    // Flat triangles inside the sphere have less area than its 4 * pi, hence the 4 percent.
    EXPECT_NEAR(facts.area, 4 * pi, 0.04 * 4 * pi);
    // The session goes first, as it was set up on this CAD.
    orvel_veldra_session_delete(session);
    orvel_cad_delete(cad);
}
