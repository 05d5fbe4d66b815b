// Faces with one tag, meshed across their common edges.
#include "function_edges.h"
#include "location_check.h"
#include "support/allocation.h"

#include <cstdlib>
#include <functional>

using group_of = std::function<int(int face)>; // the tag of a face; 0 for none

// Tags the faces of a model and takes the tags of its edges away.
static void retag(cad_model &model, const group_of &group)
{
    int32_t faces = 0;
    orvel_cad_get_face_count(model.cad, &faces);
    for (int32_t f = 1; f <= faces; f++) {
        orvel_cad_face *face = nullptr;
        int32_t edges = 0;
        orvel_cad_get_face(model.cad, f, &face);
        // The group is asked with the number of the face, which counts from 1.
        orvel_cad_face_set_tag(face, group(f));
        // Each face gets subdomain 5, which the first test looks for in the mesh; a test that
        // needs others sets them after the session is made.
        orvel_cad_face_set_sd_info(face, 5, 0);
        orvel_cad_face_get_edge_count(face, &edges);
        for (int32_t e = 1; e <= edges; e++) {
            orvel_cad_edge *edge = nullptr;
            orvel_cad_face_get_edge(face, e, &edge);
            orvel_cad_edge_set_tag(edge, 0);
        }
    }
}

// Tags the model as soon as the base has made it, so the groups are in place before anything is
// computed. The options set here are defaults: a test may set them again before run.
struct session_on_groups : session_on_model {
    session_on_groups(const session_on_model::maker &make, const group_of &group, const char *size)
        : session_on_model(make)
    {
        retag(*model, group);
        set("allow_patch_independent", "yes");
        set("physical_size_mode", "global");
        set("global_physical_size", size);
    }
    // Failures are reported but do not end the test, so the caller still gets the facts and goes
    // on with its own checks.
    mesh_facts run()
    {
        std::string faults;
        EXPECT_EQ(compute(), 0) << said;
        const mesh_facts facts = measure_mesh(mesh(), nullptr, faults);
        EXPECT_EQ(faults, "");
        // For looking at the meshes by eye. The file is named after the model, so later runs on
        // the same model take the same name.
        if (const char *folder = std::getenv("MESH_FOLDER"))
            orvel_mesh_write_mesh(mesh(), (std::string(folder) + "/" + model->name + ".mesh").c_str());
        return facts;
    }
};

// How many triangles have corners on both sides of a plane.
static int triangles_across(orvel_mesh *mesh, int axis, double place)
{
    int32_t count = 0;
    int across = 0;
    orvel_mesh_get_triangle_count(mesh, &count);
    for (int32_t i = 1; i <= count; i++) {
        int32_t v[3];
        // A corner within 1e-9 of the plane is on neither side, so a triangle that merely touches
        // the plane with a corner or a side does not count.
        bool below = false, above = false;
        orvel_mesh_get_triangle_vertices(mesh, i, v);
        for (const int32_t corner : v) {
            vec3 p;
            orvel_mesh_get_vertex_coordinates(mesh, corner, p.data());
            below = below || p[axis] < place - 1e-9;
            above = above || p[axis] > place + 1e-9;
        }
        across += below && above;
    }
    return across;
}

// Gives model_tiles the signature of a maker. The tests count on four unit squares that fill the
// square from 0 to 2, with inner edges on x = 1 and y = 1.
static cad_model_ptr two_tiles(orvel_context *context, const model_options &options)
{
    return model_tiles(context, 2, options);
}

// The same model is meshed with the option off and on. The area of 4 and the Euler number of 1,
// that of a disc, must hold both times; only the triangles across x = 1 tell the two apart.
TEST(patches, triangles_cross_the_edges_between_faces_of_one_tag)
{
    for (const bool together : {false, true}) {
        session_on_groups s(
            two_tiles, [](int) { return 3; }, "0.3");
        if (!together)
            s.set("allow_patch_independent", "no");
        const mesh_facts facts = s.run();
        EXPECT_NEAR(facts.area, 4, 1e-9);
        EXPECT_EQ(facts.euler(), 1);
        EXPECT_EQ(triangles_across(s.mesh(), 0, 1) > 0, together);
        int32_t subdomain = 0, type = 0, element = 0, side = 0;
        EXPECT_EQ(orvel_mesh_get_subdomain_description(s.mesh(), 1, &subdomain, &type, &element, &side), 0);
        EXPECT_EQ(subdomain, 5);
        EXPECT_EQ(side, 1);
        EXPECT_EQ(location_check(s, 0, true).run(), "");
    }
}

// Goes through the edges face by face, so an edge that two faces share comes up for both of them.
// What visit does must bear being done twice.
template <class function> static void for_each_edge(const cad_model &model, function &&visit)
{
    int32_t faces = 0;
    orvel_cad_get_face_count(model.cad, &faces);
    for (int32_t f = 1; f <= faces; f++) {
        orvel_cad_face *face = nullptr;
        int32_t edges = 0;
        orvel_cad_get_face(model.cad, f, &face);
        orvel_cad_face_get_edge_count(face, &edges);
        for (int32_t e = 1; e <= edges; e++) {
            orvel_cad_edge *edge = nullptr;
            orvel_cad_face_get_edge(face, e, &edge);
            visit(edge);
        }
    }
}

TEST(patches, the_caller_finds_his_points_and_subdomains)
{
    session_on_groups s(
        two_tiles, [](int) { return 3; }, "0.3");
    // Replaces the common subdomain from retag by the number of the face, so that the descriptions
    // can be told apart although the four faces form one group.
    for (int32_t f = 1; f <= 4; f++) {
        orvel_cad_face *face = nullptr;
        orvel_cad_get_face(s.model->cad, f, &face);
        orvel_cad_face_set_sd_info(face, f, 0);
    }
    for_each_edge(*s.model, [](orvel_cad_edge *edge) {
        int32_t first = 0, last = 0;
        orvel_cad_edge_get_extremities(edge, &first, &last);
        // The tag is made from the number of the point, so the same point gets the same tag from
        // whichever edge sets it.
        orvel_cad_edge_set_extremities_tag(edge, 100 + first, 100 + last);
    });
    const mesh_facts facts = s.run();

    int points = 0;
    for (int32_t i = 1; i <= facts.vertices; i++) {
        int32_t tag = 0;
        vec3 p;
        orvel_mesh_get_vertex_tag(s.mesh(), i, &tag);
        orvel_mesh_get_vertex_coordinates(s.mesh(), i, p.data());
        // The nine corners of the tiles are numbered row by row from 1: the one at (2, 1) is
        // number 6 and has tag 101 + 2 + 3 = 106. Other vertices drop out because their
        // coordinates are not whole. The point in the middle, which no border holds, must be found
        // too.
        points +=
            tag == 101 + std::lround(p.x) + 3 * std::lround(p.y) && p.x == std::round(p.x) && p.y == std::round(p.y);
    }
    EXPECT_EQ(points, 9);

    int32_t descriptions = 0;
    orvel_mesh_get_subdomain_count(s.mesh(), &descriptions);
    EXPECT_EQ(descriptions, 4);
    for (int32_t i = 1; i <= descriptions; i++) {
        int32_t subdomain = 0, type = 0, element = 0, side = 0, v[3];
        vec3 middle;
        orvel_mesh_get_subdomain_description(s.mesh(), i, &subdomain, &type, &element, &side);
        orvel_mesh_get_triangle_vertices(s.mesh(), element, v);
        for (const int32_t corner : v) {
            vec3 p;
            orvel_mesh_get_vertex_coordinates(s.mesh(), corner, p.data());
            middle += p / 3;
        }
        // The middle of the described triangle tells its tile: (1.5, 0.5) gives 1 + 1 + 0 = 2. So
        // the description must name an element whose middle lies in the face that the subdomain
        // belongs to.
        EXPECT_EQ(subdomain, 1 + (middle.x > 1) + 2 * (middle.y > 1));
    }
}

TEST(patches, the_caller_can_stop_them)
{
    session_on_groups s(
        two_tiles, [](int) { return 3; }, "0.1");
    // Asks for the stop once the session has said that it starts on the first group, so the stop
    // falls into the work on patches and not before it.
    const auto stop_at_groups = [](int32_t *stop, void *said) {
        *stop = static_cast<const std::string *>(said)->find("Generating 1-th hyperpatch mesh") != std::string::npos;
        return 0;
    };
    s.set("max_number_of_threads", "1"); // the text is read meanwhile
    orvel_veldra_set_interrupt_callback(s.session, stop_at_groups, &s.said);
    EXPECT_EQ(s.compute(), -1);
    // The stop must take hold before the final mesh is announced, not just change the result of
    // compute.
    EXPECT_EQ(s.said.find("Final mesh"), std::string::npos);
}

TEST(patches, messages_name_the_callers_faces)
{
    // Faces 1 and 2 have no tag and are meshed alone; 3 and 4 form the group whose messages are
    // read.
    session_on_groups s(
        two_tiles, [](int f) { return f > 2 ? 3 : 0; }, "0.3");
    s.set("element_generation", "full_quad");
    s.set("physical_size_mode", "local");
    s.set_sizes(sizemap::point_counts, [](int32_t, int32_t *count, void *) { return *count = 4, 0; });
    // Required edges with a fixed number of points leave the mesher no freedom on the borders,
    // which is what it is to complain of.
    for_each_edge(*s.model, [](orvel_cad_edge *edge) { orvel_cad_edge_set_property(edge, 2); });
    // The result is not checked, because only the messages matter here.
    s.compute();
    // Keeps just the text from the first group on, so that a message about single faces before it
    // cannot satisfy the test. If there is no such text, find gives npos, and the smaller size
    // makes an empty string where substr would throw.
    const std::string of_groups = s.said.substr(std::min(s.said.find("hyperpatch mesh"), s.said.size()));
    for (const char *text : {"face with id 3 cannot", "face with id 4 cannot"})
        EXPECT_NE(of_groups.find(text), std::string::npos) << s.said;
}

// A cube whose top is cut into slivers.
static cad_model_ptr slivers(orvel_context *context, const model_options &options)
{
    std::vector<double> cuts[3] = {{}, {0, 1}, {0, 1}};
    // Each cut is computed from its own index and not by adding up, so the last is exactly 1.
    for (int i = 0; i <= 40; i++)
        cuts[0].push_back(i / 40.);
    return model_cut_box(context, cuts, options);
}

TEST(patches, slivers_leave_no_trace)
{
    // The whole division makes one tag for each run of forty: faces 3 to 42 get 2, like face 2
    // itself, faces 43 to 82 get 3, and so on. A sliver is 1/40 = 0.025 wide, a quarter of the
    // size asked for, so elements of that size must reach across several.
    session_on_groups s(
        slivers, [](int f) { return f <= 2 ? f : 2 + (f - 3) / 40; }, "0.1");
    const mesh_facts facts = s.run();
    EXPECT_NEAR(facts.area, 6, 1e-9);
    EXPECT_EQ(facts.euler(), 2);
    // None of the counts can be negative, so a sum of 0 means that each is 0: the surface is
    // closed and turned one way.
    EXPECT_EQ(facts.free_edges + facts.multiple_edges + facts.badly_oriented, 0);
    EXPECT_EQ(location_check(s, 0, true).run(), "");
}

static cad_model_ptr cylinder(orvel_context *context, const model_options &options)
{
    return model_cylinders(context, 1, options);
}

static cad_model_ptr staves(orvel_context *context, const model_options &options)
{
    return model_staves(context, 8, options);
}

// Flat elements cut the corners of a round face, hence the 2 percent for the area and a tolerance
// for the locations where the flat models have 0.
TEST(patches, round_faces)
{
    for (const session_on_model::maker make : {&cylinder, &staves, &model_drilled_box}) {
        session_on_groups s(
            make, [](int) { return 1; }, "0.2");
        const mesh_facts facts = s.run();
        EXPECT_EQ(facts.euler(), s.model->euler) << s.model->name;
        EXPECT_NEAR(facts.area, s.model->area, 0.02 * s.model->area) << s.model->name;
        EXPECT_EQ(location_check(s, 1e-4, true).run(), "") << s.model->name;
    }
}

// A quadrangle and what the session answers for it.
struct placed_quadrangle {
    uint32_t found = 0, uid = 0;
    vec2 uv[4];
    vec3 corners[4];
    orvel_cad_face *face = nullptr;

    placed_quadrangle(session_on_groups &s, int32_t number)
    {
        int32_t v[4];
        orvel_mesh_get_quadrangle_vertices(s.mesh(), number, v);
        orvel_veldra_get_quadrilateral_location_on_face(s.session, number, &found, &uid, uv[0].data(), uv[1].data(),
                                                        uv[2].data(), uv[3].data());
        // The uid serves as the number of the face, so the model must give its faces uids equal to
        // their numbers, as belted_dome and capped_pipe do.
        orvel_cad_get_face(s.model->cad, static_cast<int32_t>(uid), &face);
        for (int k = 0; k < 4; k++)
            orvel_mesh_get_vertex_coordinates(s.mesh(), v[k], corners[k].data());
    }
    // Whether it turns its back to the outside at each of its corners.
    bool is_folded() const
    {
        int32_t orientation = 0;
        orvel_cad_face_get_orientation(face, &orientation);
        // The cross product of the diagonals is one normal for the whole quadrangle, even when its
        // corners are not in one plane.
        const vec3 normal = cross(corners[2] - corners[0], corners[3] - corners[1]);
        // All four corners must disagree with the surface for the element to count as folded; one
        // that is not found never does.
        return found && std::all_of(uv, uv + 4, [&](const vec2 &at) {
                   vec3 xyz, su, sv;
                   orvel_cad_face_surface(face, at.data(), xyz.data(), su.data(), sv.data(), nullptr, nullptr, nullptr);
                   // The cross product of the derivatives is the normal of the parametrization,
                   // and a face of negative orientation has its outside on the other side.
                   return (orientation < 0 ? -1 : 1) * dot(normal, cross(su, sv)) < 0;
               });
    }
    // How far the farthest corner is from its place.
    double error() const
    {
        // Stays 0 for a quadrangle that was not found, so a small error proves nothing unless
        // found is checked as well.
        double most = 0;
        for (int k = 0; k < 4 && found; k++) {
            vec3 xyz;
            orvel_cad_face_surface(face, uv[k].data(), xyz.data(), nullptr, nullptr, nullptr, nullptr, nullptr);
            most = std::max(most, length(xyz - corners[k]));
        }
        return most;
    }
};

// A sphere less a cap below: one face around the upper pole, and a belt.
static cad_model_ptr belted_dome(orvel_context *context, const model_options &options)
{
    constexpr double turn = 6.283185307179586, belt = -0.5;
    static function_edge circles[] = {{{0, 0}, {turn, 0}}, {{0, belt}, {turn, belt}}};
    // From pole to pole in latitude, while the edges bound the part that belongs to each face.
    const double u[2] = {0, turn}, v[2] = {-turn / 4, turn / 4};
    cad_model_ptr model = empty_model(context, options);
    for (int i = 0; i < 2; i++) {
        model->surfaces.push_back({model_surface::sphere});
        orvel_cad_face *face = orvel_cad_face_new(model->cad, i + 1, evaluate_model_surface, &model->surfaces.back());
        orvel_cad_face_set_uid(face, i + 1);
        orvel_cad_face_set_surface_parametric_range(face, u, v);
        orvel_cad_face_set_surface_periodicity(face, 1, 0, turn, 0);
        // The first face has the circle at latitude 0 alone. The second has it again with
        // orientation -1, and the one at the belt with 1: neighbours run along their common circle
        // in opposite directions.
        for (int k = 0; k <= i; k++)
            orvel_cad_edge_set_orientation(circles[k].add_to(face, k + 1, k + 1, k + 1), i == k ? 1 : -1);
    }
    return model;
}

TEST(patches, no_element_lies_on_its_back_beside_a_pole)
{
    session_on_groups s(
        belted_dome, [](int) { return 1; }, "0.5");
    s.set("element_generation", "full_quad");
    const mesh_facts facts = s.run();
    // Without this the loop below could pass by having nothing to check.
    EXPECT_GT(facts.quadrangles, 0);
    for (int32_t i = 1; i <= facts.quadrangles; i++)
        EXPECT_FALSE(placed_quadrangle(s, i).is_folded()) << i;
}

// A cap of a sphere, from a latitude on, that sits on a cylinder. The circle between them is of two edges.
static cad_model_ptr capped_pipe(orvel_context *context, double latitude)
{
    constexpr double turn = 6.283185307179586, cut = 0.4 * turn;
    // Each call writes this one array anew, so use the models of two calls one after the other, as
    // the loop of the test does.
    static function_edge edges[5];
    const double u[2] = {0, turn}, v[2] = {-turn / 4, turn / 4};
    cad_model_ptr model = empty_model(context, {});
    // The cylinder begins where the cap ends: at latitude 0.6 its origin is at height sin 0.6 =
    // 0.565, and its radius is cos 0.6 = 0.825. So v = 0 on the cylinder is the circle at that
    // latitude on the sphere.
    model->surfaces = {{model_surface::sphere}, {model_surface::cylinder, {0, 0, std::sin(latitude)}}};
    model->surfaces[1].r = std::cos(latitude);
    for (int i = 0; i < 2; i++) {
        orvel_cad_face *face = orvel_cad_face_new(model->cad, i + 1, evaluate_model_surface, &model->surfaces[i]);
        orvel_cad_face_set_uid(face, i + 1);
        orvel_cad_face_set_surface_parametric_range(face, u, v);
        orvel_cad_face_set_surface_periodicity(face, 1, 0, turn, 0);
        const double circle = i == 0 ? latitude : 0;
        edges[2 * i] = {{0, circle}, {cut, circle}};
        edges[2 * i + 1] = {{cut, circle}, {turn, circle}};
        // The arguments are 1, 1, 2 for the first edge and 2, 2, 1 for the second, so the two arcs
        // close the circle. Both faces use the same numbers, which joins them there, and run along
        // it in opposite directions.
        for (int k = 0; k < 2; k++)
            orvel_cad_edge_set_orientation(edges[2 * i + k].add_to(face, k + 1, k + 1, 2 - k), i == 0 ? 1 : -1);
        if (i == 1) {
            // The lower end of the pipe, a circle of one edge that starts and ends in point 3.
            edges[4] = {{0, -1}, {turn, -1}};
            edges[4].add_to(face, 3, 3, 3);
        }
    }
    return model;
}

// The normals of cap and pipe differ by the latitude: 0.6 is about 34 degrees and 1.1 about 63,
// and only the second is held to be a ridge.
TEST(patches, elements_answer_places_that_are_theirs)
{
    const struct {
        session_on_model::maker make;
        bool has_ridge; // along which elements end
    } cases[] = {
        {[](orvel_context *context, const model_options &) { return capped_pipe(context, 0.6); }, false},
        {[](orvel_context *context, const model_options &) { return capped_pipe(context, 1.1); }, true},
    };
    for (const auto &[make, has_ridge] : cases) {
        session_on_groups s(
            make, [](int) { return 1; }, "0.5");
        s.set("element_generation", "full_quad");
        const mesh_facts facts = s.run();
        EXPECT_GT(facts.quadrangles, 0);
        for (int32_t i = 1; i <= facts.quadrangles; i++) {
            const placed_quadrangle quadrangle(s, i);
            // Where there is a ridge, each quadrangle must have its place on one face. Without
            // one, a quadrangle may lie across the circle and have no answer; its error is then 0,
            // and the next check passes.
            EXPECT_TRUE(quadrangle.found || !has_ridge) << i;
            EXPECT_LT(quadrangle.error(), 1e-5) << i;
        }
    }
}

TEST(patches, elements_across_a_seam_answer_places_side_by_side)
{
    session_on_groups s(
        cylinder, [](int) { return 1; }, "0.2");
    constexpr double turn = 6.283185307179586;
    // Faces count from 1, the surfaces from 0.
    const auto is_round = [&](int face) { return s.model->surfaces[face - 1].kind == model_surface::cylinder; };
    for (int32_t f = 1; f <= 3; f++) {
        orvel_cad_face *face = nullptr;
        orvel_cad_get_face(s.model->cad, f, &face);
        // Only the round face is periodic, and only in its first parameter.
        orvel_cad_face_set_surface_periodicity(face, is_round(f), 0, is_round(f) ? turn : 0, 0);
    }
    const mesh_facts facts = s.run();
    int across = 0;
    for (int32_t i = 1; i <= facts.triangles; i++) {
        uint32_t found = 0, uid = 0;
        vec2 uv[3];
        orvel_veldra_get_triangle_location_on_face(s.session, i, &found, &uid, uv[0].data(), uv[1].data(),
                                                   uv[2].data());
        if (!found || !is_round(uid))
            continue;
        const auto [low, high] = std::minmax({uv[0].x, uv[1].x, uv[2].x});
        // An element that jumped back to 0 at the seam would span almost a whole turn, far more
        // than an eighth.
        EXPECT_LT(high - low, turn / 8);
        // The seams lie at whole multiples of a turn. A triangle from 6.2 to 6.4 has the floors 0
        // and 1 and so lies across one; this also means that the answers may leave the range from
        // 0 to a turn.
        across += std::floor(low / turn) != std::floor(high / turn);
    }
    // Shows that triangles do cross the seam, without which the check of their width would say
    // little.
    EXPECT_GT(across, 0);
}

// A box of 3 x 3 x 3 faces a side that are of very different widths.
static cad_model_ptr uneven_box(orvel_context *context, const model_options &options)
{
    // The widths go from 0.01 to 0.73, so at a size of 0.15 some faces are far narrower than an
    // element and others several elements wide.
    return model_cut_box(context, {{0, 0.07, 0.8, 1}, {0, 0.45, 0.5, 1}, {0, 0.3, 0.31, 1}}, options);
}

TEST(patches, groups_meet_each_other_and_single_faces)
{
    // Tags that are strewn over the faces leave groups of all forms, across the edges of the box too.
    for (int seed = 1; seed <= 12; seed++) {
        // Worked from left to right: face 5 with seed 3 gives 75 / 7 = 10 and 10 % 4 = 2. A result
        // of 0 leaves the face out of the groups, so single faces and groups come to lie side by
        // side.
        session_on_groups s(
            uneven_box, [seed](int f) { return f * f * seed / 7 % 4; }, "0.15");
        const mesh_facts facts = s.run();
        EXPECT_EQ(facts.euler(), 2) << seed;
        EXPECT_NEAR(facts.area, 6, 1e-9) << seed;
        EXPECT_EQ(facts.free_edges + facts.multiple_edges + facts.badly_oriented, 0) << seed;
        EXPECT_EQ(location_check(s, 0, true).run(), "") << seed;
    }
}

// The points on the border of a group are given: quadrangles alone take them in pairs, and none may go.
TEST(patches, quadrangles_alone_fill_groups)
{
    for (const auto make : {two_tiles, model_drilled_box, model_capped_cylinder}) {
        // Pairs the faces: 1 and 2 get tag 1, 3 and 4 get tag 2. With an odd number of faces the
        // last one is alone under its tag.
        session_on_groups s(
            make, [](int f) { return (f + 1) / 2; }, "0.15");
        s.set("element_generation", "full_quad");
        const mesh_facts facts = s.run();
        EXPECT_EQ(facts.triangles, 0) << s.model->name;
        EXPECT_GT(facts.min_angle, 20) << s.model->name;
    }
}

TEST(patches, any_number_of_threads_gives_the_same_mesh)
{
    mesh_facts facts[2];
    for (const int run : {0, 1}) {
        session_on_groups s(
            slivers, [](int f) { return f <= 2 ? f : 2 + (f - 3) / 40; }, "0.2");
        s.set("max_number_of_threads", run ? "4" : "1");
        s.set("element_order", "quadratic");
        facts[run] = s.run();
        EXPECT_EQ(facts[run].nodes, facts[run].edges); // each side has its own
    }
    EXPECT_EQ(facts[0].triangles, facts[1].triangles);
    // Compared without a tolerance: the mean is a floating-point value over the mesh, so it
    // catches differences that an equal number of triangles would hide.
    EXPECT_EQ(facts[0].mean_deviation, facts[1].mean_deviation);
}

TEST(patches, memory_may_end_anywhere)
{
    // Three faces form a group and the fourth stays single, so that both ways of meshing and the
    // border between them are gone through.
    session_on_groups s(
        two_tiles, [](int f) { return f == 4 ? 0 : 3; }, "0.7");
    // With one thread the allocations come in the same order from one run to the next.
    s.set("max_number_of_threads", "1");
    testing::internal::CaptureStdout(); // every failure is told there
    every_allocation_fails_in_turn([&] { return s.compute(); });
    testing::internal::GetCapturedStdout();
}

// How many edges of the mesh lie on a line across an axis.
static int edges_on(orvel_mesh *mesh, int axis, double place)
{
    int found = 0;
    // The two distances are added, so both ends must be on the line; an edge that just ends there
    // does not count.
    for (const auto &[from, to] : mesh_edge_ends(mesh))
        found += std::abs(from[axis] - place) + std::abs(to[axis] - place) < 1e-9;
    return found;
}

TEST(patches, the_border_keeps_the_number_of_points_that_the_caller_asks_for)
{
    int edges[2][4];
    for (const bool together : {false, true}) {
        session_on_groups s(
            two_tiles, [](int) { return 3; }, "0.3");
        // The number of the edge modulo 3 decides: remainder 0 gives 2, 1 gives 11, and 2 gives
        // 20. Such unequal counts show whether a side has kept its own. The comma makes the
        // callback return 0.
        s.set_sizes(sizemap::point_counts,
                    [](int32_t edge, int32_t *count, void *) { return *count = 2 + edge % 3 * 9, 0; });
        // Replaces the global mode from the constructor, so that the counts of the callback are
        // used.
        s.set("physical_size_mode", "local");
        s.set("allow_patch_independent", together ? "yes" : "no");
        s.run();
        // Sides 0 and 1 are x = 0 and x = 2, sides 2 and 3 are y = 0 and y = 2: the outer border,
        // where both runs must agree. The inner edges are left out, since triangles may cross them
        // in a group.
        for (int side = 0; side < 4; side++)
            edges[together][side] = edges_on(s.mesh(), side / 2, side % 2 * 2);
    }
    for (int side = 0; side < 4; side++)
        EXPECT_EQ(edges[0][side], edges[1][side]) << side;
}

TEST(patches, a_cad_for_one_thread_is_asked_by_one_at_a_time)
{
    session_on_groups s(
        uneven_box, [](int f) { return 1 + f % 3; }, "0.5");
    int started = 0;
    orvel_cad_set_thread_safety(s.model->cad, 0);
    // Counts the threads that the session starts, through the pointer it hands back.
    orvel_veldra_set_start_thread_callback(
        s.session, [](void *count) { return ++*static_cast<int *>(count), 0; }, &started);
    s.set("max_number_of_threads", "4");
    s.run();
    // Four threads are allowed, but with a CAD that is not safe for several, just one may start.
    EXPECT_EQ(started, 1);
}

// A curve of the caller that answers 1 for its failure, once the patches are sewn.
struct failing_curve {
    orvel_cad_curve3d_fn curve = nullptr;
    void *data = nullptr;
    const std::string *said = nullptr;

    // Passes the call on to the real curve until the session has announced the post processing, so
    // the groups are meshed with good curves and the failure comes only afterwards.
    static int at(double t, double *xyz, void *data)
    {
        const failing_curve &c = *static_cast<failing_curve *>(data);
        return c.said->find("Final mesh post processing") != std::string::npos ? 1 : c.curve(t, xyz, c.data);
    }
};

TEST(patches, a_failed_sewing_is_no_mesh_with_warnings)
{
    // A deque, because the edges keep the address of each element while more are added; a vector
    // would move them. It stands before the session so that it is destroyed after it.
    std::deque<failing_curve> curves;
    session_on_groups s(
        two_tiles, [](int f) { return f == 4 ? 0 : 3; }, "0.3");
    s.set("max_number_of_threads", "1");
    s.set("use_kordo", "no");
    for (int32_t f = 1; f <= 4; f++)
        for (int32_t e = 1; e <= 4; e++) {
            orvel_cad_face *face = nullptr;
            orvel_cad_edge *edge = nullptr;
            failing_curve &c = curves.emplace_back();
            c.said = &s.said;
            orvel_cad_get_face(s.model->cad, f, &face);
            orvel_cad_face_get_edge(face, e, &edge);
            // The real curve must be fetched before it is replaced, or the new one would have
            // nothing to pass calls on to.
            orvel_cad_edge_get_curve3d(edge, &c.curve, &c.data);
            ASSERT_TRUE(c.curve);
            orvel_cad_edge_set_curve3d(edge, failing_curve::at, &c);
        }
    EXPECT_EQ(s.compute(), -1);
    // Not even a partial mesh may be handed out after the failure.
    EXPECT_EQ(s.mesh(), nullptr);
}

TEST(patches, an_update_meshes_the_groups_anew)
{
    session_on_groups s(
        two_tiles, [](int f) { return f == 4 ? 0 : 3; }, "0.3");
    // Has to be set before the first run for the session to be updated later.
    s.set("updatable_meshing_mode", "yes");
    const mesh_facts coarse = s.run();
    orvel_sizemap *finer =
        s.new_sizemap(sizemap::in_space, [](const double *, double *size, void *) { return *size = 0.1, 0; });
    // The second round starts from a mesh that is itself the result of an update, and must meet
    // the same demands.
    for (int update = 0; update < 2; update++) {
        ASSERT_EQ(orvel_veldra_update_sizemap(s.session, finer), 0);
        ASSERT_EQ(orvel_veldra_update_mesh(s.session, 0), 0) << s.said;
        std::string faults;
        const mesh_facts fine = measure_mesh(s.mesh(), nullptr, faults);
        EXPECT_EQ(faults, "");
        // A third of the size means about nine times as many triangles; 5 leaves room for the
        // border and for rounding.
        EXPECT_GT(fine.triangles, 5 * coarse.triangles);
        EXPECT_NEAR(fine.area, 4, 1e-9);
        EXPECT_EQ(fine.euler(), 1);
        EXPECT_GT(triangles_across(s.mesh(), 0, 1), 0);
        EXPECT_EQ(location_check(s, 0, true).run(), "");
    }
}

TEST(patches, follow_the_sizes_at_their_vertices)
{
    session_on_groups s(
        two_tiles, [](int) { return 3; }, "0.3");
    // The count for a uniform size of 0.3, which the update from a mesh of size 0.1 has to reach
    // again in the end.
    const int wanted = s.run().triangles;
    s.set("global_physical_size", "0.1");
    s.set("updatable_meshing_mode", "yes");
    const int before = s.run().triangles;
    // The unchanged sizes come first, while the mesh is still the one that was counted: giving
    // them back must not alter the number of triangles.
    for (const bool same : {true, false}) {
        orvel_sizemap *sizes = nullptr;
        // Fetched anew in each round, since the sizes belong to the vertices of the mesh at hand.
        ASSERT_EQ(orvel_veldra_get_sizemap(s.session, &sizes), 0);
        const double size = 0.3;
        // When the sizes shall stay the same, the condition fails at once and none is set.
        for (int32_t v = 1; v <= s.vertex_count() && !same; v++)
            orvel_sizemap_iso_mesh_vertex_set_size(sizes, v, &size);
        ASSERT_EQ(orvel_veldra_update_sizemap(s.session, sizes), 0);
        ASSERT_EQ(orvel_veldra_update_mesh(s.session, 0), 0) << s.said;
        std::string faults;
        EXPECT_EQ(measure_mesh(s.mesh(), nullptr, faults).triangles, same ? before : wanted);
    }
}
