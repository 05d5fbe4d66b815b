// What the mesh that a program gets keeps of its CAD and of what was asked, and what it leaves out.
#include "function_edges.h"

namespace
{

// A function that returns a value cannot use ASSERT, so a failed lookup is recorded here and the
// caller goes on with what it got.
orvel_cad_face *face_of(const cad_model &model, int32_t id)
{
    orvel_cad_face *face = nullptr;
    EXPECT_EQ(orvel_cad_get_face(model.cad, id, &face), 0);
    return face;
}

cad_model_ptr square_with_a_loose_element(orvel_context *context, const model_options &options)
{
    cad_model_ptr model = model_square(context, options);
    // A triangle with two sides of 0.5, the same length as the size that the test of wanted sizes
    // asks for. Other sides would change the sizes expected at its corners.
    const double corners[9] = {20, 0, 0, 20.5, 0, 0, 20, 0.5, 0};
    const int32_t ids[3] = {11, 12, 13};
    orvel_cad_polygonal_face *element = orvel_cad_polygonal_face_new(model->cad, 2, 3, corners);
    EXPECT_EQ(orvel_cad_polygonal_face_set_points_ids(element, ids), 0);
    EXPECT_EQ(orvel_cad_polygonal_face_set_edges_ids(element, ids), 0);
    return model;
}

// Of four tiles one is a given element.
cad_model_ptr tiles_with_a_given_one(orvel_context *context, const model_options &options)
{
    cad_model_ptr model = model_tiles(context, 2, options);
    EXPECT_EQ(orvel_cad_face_impose_discrete_geometry(face_of(*model, 2)), 0);
    return model;
}

} // namespace

TEST(result, has_no_vertex_that_nothing_uses)
{
    for (const char *repair : {"yes", "no"}) {
        session_on_model on(model_crossed); // one of its faces cannot be meshed
        on.set("use_kordo", repair);
        // The failure of one face makes the whole call return 1, but the mesh of the others must
        // still be there, with no vertex left behind by the face that failed.
        EXPECT_EQ(on.compute(), 1);
        std::string faults;
        EXPECT_GT(measure_mesh(on.mesh(), nullptr, faults).triangles, 0);
        EXPECT_EQ(faults, "");
    }

    orvel_context *context = orvel_context_new();
    orvel_mesh *mesh = orvel_mesh_new_in_memory(context); // the check itself finds one
    // Of the four vertices the triangle leaves out number 3, so the check has exactly one to name.
    // Without this part, a check that never finds such a vertex would let the loop above pass.
    const int32_t corners[3] = {1, 2, 4};
    ASSERT_EQ(orvel_mesh_set_vertex_count(mesh, 4), 0);
    ASSERT_EQ(orvel_mesh_set_triangle_count(mesh, 1), 0);
    ASSERT_EQ(orvel_mesh_set_triangle_vertices(mesh, 1, corners), 0);
    std::string faults;
    measure_mesh(mesh, nullptr, faults);
    EXPECT_EQ(faults, "vertex 3 is used by nothing\n");
    orvel_context_delete(context);
}

// Also where no face mesher saw the vertex, and where elements were made at twice their size.
TEST(result, knows_the_size_wanted_at_every_vertex)
{
    const struct {
        session_on_model::maker make;
        const char *elements;
    } cases[] = {{model_wire, "triangle"},
                 {square_with_a_loose_element, "triangle"},
                 {tiles_with_a_given_one, "triangle"},
                 {model_square, "full_quad"}};
    for (const auto &c : cases) {
        session_on_model on(c.make);
        SCOPED_TRACE(on.model->name + " " + c.elements);
        on.set("physical_size_mode", "global");
        on.set("global_physical_size", "0.5");
        on.set("max_size", "0.5"); // also around the given elements, whose sides count there
        on.set("element_generation", c.elements);
        ASSERT_EQ(on.compute(), 0) << on.said;
        // This guards the loop below, which would pass without a single comparison if the mesh
        // were empty; vertex_count() gives -1 if there is none.
        ASSERT_GT(on.vertex_count(), 3);
        for (int32_t i = 1; i <= on.vertex_count(); i++) {
            double size = 0;
            ASSERT_EQ(orvel_veldra_get_vertex_size_iso(on.session, i, &size), 0);
            ASSERT_NEAR(size, 0.5, 1e-6) << i;
        }
    }
}

// One edge of the box is marked before meshing, and its id is then looked for among the tags of
// the mesh edges. Those that carry it must be required, and the others must not.
TEST(result, has_required_edges_where_the_cad_does)
{
    session_on_model on(model_box);
    orvel_cad_edge *edge = nullptr;
    int32_t id = 0, tag = 0, required = 0, count = 0, found = 0;
    ASSERT_EQ(orvel_cad_face_get_edge(face_of(*on.model, 1), 2, &edge), 0);
    ASSERT_EQ(orvel_cad_edge_get_id(edge, &id), 0);
    ASSERT_EQ(orvel_cad_edge_set_property(edge, 2), 0);
    on.set("global_physical_size", "0.2");
    ASSERT_EQ(on.compute(), 0) << on.said;
    orvel_mesh_get_edge_count(on.mesh(), &count);
    for (int32_t i = 1; i <= count; i++) {
        orvel_mesh_get_edge_tag(on.mesh(), i, &tag);
        orvel_mesh_get_edge_required_property(on.mesh(), i, &required);
        // The comparison is between an int and a bool, so the property has to be exactly 1 or 0.
        // That also makes the sum below a count of the required edges.
        EXPECT_EQ(required, tag == id);
        found += required;
    }
    // Without a lower limit the test would pass if no mesh edge had the tag and none were
    // required.
    EXPECT_GE(found, 4);
}

TEST(result, has_a_vertex_where_the_cad_puts_a_point)
{
    session_on_model on(model_embedded_point);
    // The given place is (0.01, 0.02, 0.05) away from the point of the surface, about 0.055. The
    // limit of 1e-12 below can thus tell a vertex at the given place from one put on the surface.
    const vec3 place{3.31, 6.12, 0.05}; // the point of the surface is (3.3, 6.1, 0)
    ASSERT_TRUE(orvel_cad_vertex_new(on.model->cad, 5, place.data()));
    on.set("global_physical_size", "1");
    ASSERT_EQ(on.compute(), 0) << on.said;
    // Starting from infinity makes a mesh without vertices fail.
    double nearest = INFINITY;
    for (int32_t i = 1; i <= on.vertex_count(); i++) {
        vec3 vertex;
        orvel_mesh_get_vertex_coordinates(on.mesh(), i, vertex.data());
        nearest = std::min(nearest, length(vertex - place));
    }
    EXPECT_LT(nearest, 1e-12);
}

// A torus less a square: the preprocessing cuts it open along edges that the caller never gave.
TEST(result, lies_on_no_edge_that_the_caller_does_not_know)
{
    // The corners go round the square clockwise in u and v, which puts the inside of the square to
    // the right and so leaves it out of the face. The first corner is repeated so that edge k can
    // run from corner k to k + 1.
    const vec2 corners[5] = {{3, 3}, {3, 4}, {4, 4}, {4, 3}, {3, 3}}; // with the face to the left
    session_on_model on(empty_model);
    on.model->surfaces.push_back({.kind = model_surface::torus, .r = 1, .R = 3});
    orvel_cad_face *face = orvel_cad_face_new(on.model->cad, 1, evaluate_model_surface, &on.model->surfaces[0]);
    const double turn = 6.283185307179586;
    // Both parameters of the torus repeat after a full turn, so the face has no border but the
    // square until it is cut open.
    orvel_cad_face_set_surface_periodicity(face, 1, 1, turn, turn);
    function_edge edges[4];
    for (int k = 0; k < 4; k++) {
        edges[k] = {corners[k], corners[k + 1]};
        orvel_cad_edge *edge = nullptr;
        // The last edge goes from point 4 back to point 1, as (3 + 1) % 4 + 1 is 1, which closes
        // the loop.
        edges[k].add_to(face, k + 1, k + 1, (k + 1) % 4 + 1);
        orvel_cad_face_get_edge(face, k + 1, &edge);
        orvel_cad_edge_set_orientation(edge, 1);
        // All four edges share the uid 7, so one comparison below is enough to tell them from
        // edges that the cutting adds.
        orvel_cad_edge_set_uid(edge, 7);
    }
    on.set("global_physical_size", "0.5");
    ASSERT_EQ(on.compute(), 0) << on.said;
    uint32_t locations = 0;
    for (int32_t v = 1; v <= on.vertex_count(); v++) {
        uint32_t count = 0, uid = 0, exact = 0;
        double t = 0;
        ASSERT_EQ(orvel_veldra_get_vertex_location_on_edge_count(on.session, v, &count), 0);
        locations += count;
        // A call that fails counts as uid 0, which differs from 7, so a location that cannot be
        // read fails the test as well as one on an unknown edge.
        for (int32_t i = 1; i <= static_cast<int32_t>(count); i++)
            EXPECT_EQ(orvel_veldra_get_vertex_location_on_edge(on.session, v, i, &uid, &t, &exact) == 0 ? uid : 0, 7U);
    }
    // Each of the four corners lies on two edges, which makes 4 * 2 = 8 locations even if no edge
    // is divided.
    EXPECT_GE(locations, 8U);
}

// A tube of height 1 whose surface closes without a period, and not quite: u and v go from 0 to 1.
static int nearly_closed_tube(const double uv[2], double *xyz, double *du, double *dv, double *duu, double *duv,
                              double *dvv, void *)
{
    // Between u = 0 and u = 1 the x coordinate shifts by 1e-7, so the two ends nearly meet. The
    // same gap has to appear in the first derivative by u; it drops out of the second.
    constexpr double turn = 6.283185307179586, gap = 1e-7;
    const double x = std::cos(turn * uv[0]), y = std::sin(turn * uv[0]);
    const vec3 answers[] = {{x + gap * uv[0], y, uv[1]},
                            {gap - turn * y, turn * x, 0},
                            {0, 0, 1},
                            {-turn * turn * x, -turn * turn * y, 0},
                            {},
                            {}};
    double *const outs[] = {xyz, du, dv, duu, duv, dvv};
    // The caller may pass null for results that it doesn't want.
    for (int i = 0; i < 6; i++)
        if (outs[i])
            std::copy_n(answers[i].data(), 3, outs[i]);
    return 0;
}

TEST(result, keeps_to_its_side_where_a_surface_closes_without_a_period)
{
    session_on_model on(empty_model);
    orvel_cad_face *face = orvel_cad_face_new(on.model->cad, 1, nearly_closed_tube, nullptr);
    const double range[2] = {0, 1};
    orvel_cad_face_set_surface_parametric_range(face, range, range);
    function_edge edges[] = {{{0, 0}, {1, 0}}, {{1, 0}, {1, 1}}, {{0, 1}, {1, 1}}, {{0, 0}, {0, 1}}};
    // Each row holds the id of an edge and of its two end points. The second and the fourth row
    // are equal, which makes the upright sides at u = 1 and u = 0 one edge, while edges 1 and 3
    // are circles that end where they begin.
    const int ids[4][3] = {{1, 1, 1}, {2, 1, 2}, {3, 2, 2}, {2, 1, 2}};
    for (int k = 0; k < 4; k++)
        edges[k].add_to(face, ids[k][0], ids[k][1], ids[k][2]);
    on.set("global_physical_size", "0.2");
    ASSERT_EQ(on.compute(), 0) << on.said;
    int32_t triangles = 0;
    orvel_mesh_get_triangle_count(on.mesh(), &triangles);
    EXPECT_GT(triangles, 100);
    for (int32_t i = 1; i <= triangles; i++) {
        uint32_t found = 0, uid = 0;
        vec2 uv[3];
        orvel_veldra_get_triangle_location_on_face(on.session, i, &found, &uid, uv[0].data(), uv[1].data(),
                                                   uv[2].data());
        // An element of size 0.2 on a circumference of 6.28 spans about 0.03 in u. If a corner on
        // the seam were given the u of the other side, the span would be close to 1, so 0.5
        // separates the two cases clearly.
        const auto [least, most] = std::minmax({uv[0].x, uv[1].x, uv[2].x});
        EXPECT_TRUE(found && most - least < 0.5) << i;
    }
}

// Two squares pass through each other: all elements of the first that have corners on both sides of the second.
TEST(result, tells_which_elements_cross)
{
    // As a constant it can be used in `make` without a capture, and only a lambda without captures
    // converts to the plain function pointer that a session takes.
    constexpr double place = 3.17;
    const auto make = [](orvel_context *context, const model_options &options) {
        // The second square stands at x = 3.17 and goes from -1 to 11 in y and from -5 to 5 in z.
        // It reaches past the first one on both sides, so the cut runs right across.
        const model_surface across{model_surface::plane, {place, -1, -5}, {0, 1, 0}, {0, 0, 1}, {1, 0, 0}};
        return model_patches(context, {{{}, {0, 0}, {10, 10}}, {across, {0, 0}, {12, 10}}}, options);
    };
    for (const char *elements : {"triangle", "quad_dominant", "full_quad"}) {
        SCOPED_TRACE(elements);
        session_on_model on(make);
        on.set("element_generation", elements);
        on.set("global_physical_size", "0.7");
        // Crossing faces are no failure: the call returns 0 and a message tells of them.
        ASSERT_EQ(on.compute(), 0);
        EXPECT_NE(on.said.find("intersection(s) may be still present"), std::string::npos) << on.said;

        std::set<uint32_t> told;
        uint32_t count = 0, element = 0;
        ASSERT_EQ(orvel_veldra_get_intersecting_face_count(on.session, &count), 0);
        for (uint32_t i = 1; i <= count; i++) {
            ASSERT_EQ(orvel_veldra_get_intersecting_face(on.session, static_cast<int32_t>(i), &element), 0);
            // A set, so that an element told more than once counts once.
            told.insert(element);
        }
        int32_t triangles = 0, quadrangles = 0;
        orvel_mesh_get_triangle_count(on.mesh(), &triangles);
        orvel_mesh_get_quadrangle_count(on.mesh(), &quadrangles);
        // The elements told are numbered in one series, triangles first. With 10 triangles, number
        // 13 is quadrangle 3, hence the subtraction below.
        for (int32_t i = 1; i <= triangles + quadrangles; i++) {
            int32_t corners[4] = {0};
            const bool is_triangle = i <= triangles;
            (is_triangle ? orvel_mesh_get_triangle_vertices
                         : orvel_mesh_get_quadrangle_vertices)(on.mesh(), is_triangle ? i : i - triangles, corners);
            bool is_flat = true, sides[2] = {false, false};
            for (int k = 0; k < (is_triangle ? 3 : 4); k++) {
                double xyz[3];
                orvel_mesh_get_vertex_coordinates(on.mesh(), corners[k], xyz);
                is_flat = is_flat && std::abs(xyz[2]) < 1e-9;
                // A corner exactly in the plane counts as lying on the lower side.
                sides[xyz[0] > place] = true;
            }
            if (is_flat) {
                // This checks both directions: an element that crosses must be told, and one that
                // stays on one side must not. Elements of the second square are passed over.
                EXPECT_EQ(told.count(static_cast<uint32_t>(i)) > 0, sides[0] && sides[1]) << i;
            }
        }
    }
}
