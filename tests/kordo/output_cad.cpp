// The CAD that is built from a repaired model: what stands for what, and that nothing of the caller's gets lost.
#include "sizing/cad_properties.h"
#include "support/allocation.h"
#include "support/kordo_output.h"

#include <map>
#include <set>

namespace
{

struct output_cad : testing::Test {
    kordo_fixture fixture;
    kordo_model &model = fixture.model;
    built_output out;

    // The unit cube, its faces seen from outside.
    void add_cube()
    {
        const vec3 x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1}, o{0, 0, 0};
        // Each row is an origin and the directions of u and v, whose cross product points out of
        // the cube. In the first row y cross x gives -z, which is outwards at the bottom. Opposite
        // faces follow each other: bottom and top, front and back, left and right.
        const vec3 frames[6][3] = {{o, y, x}, {z, x, y}, {o, x, z}, {y, z, x}, {o, z, y}, {x, y, z}};
        for (const auto &[origin, u, v] : frames)
            add_face(origin, u, v);
    }
    kordo_face *add_face(const vec3 &origin, const vec3 &u, const vec3 &v, const vec2 &size = {1, 1})
    {
        // A point (u, v) lies at origin + u * x + v * y, so the rectangle starts at the origin
        // given.
        model_surface plane;
        plane.o = origin;
        plane.x = u;
        plane.y = v;
        return add_kordo_face(fixture, plane, kordo_rectangle({0, 0}, size));
    }
    // Two unit squares side by side; the last edge of the second one lies on the second edge of the first one.
    void add_squares()
    {
        add_face({0, 0, 0}, {1, 0, 0}, {0, 1, 0});
        // The common edge runs up in the first square and down in the second, as both go round the
        // same way.
        add_face({1, 0, 0}, {1, 0, 0}, {0, 1, 0});
    }
    void sew()
    {
        // Sewing joins edges and vertices by their ids, so these have to be given out first.
        number_kordo_model(fixture);
        sew_kordo_model(model);
        // A failed assertion leaves only this helper; the test that called it goes on.
        ASSERT_EQ(check_kordo_model(model), "");
    }
    // Says something about an edge of the caller's, and so about the clones that the model has of it.
    template <class function> void say(int face, int i, function &&about) const
    {
        orvel_cad_face *given = nullptr;
        orvel_cad_edge *edge = nullptr;
        const kordo_curve &curve = *model.faces[face]->curves[i];
        // The CAD counts faces and edges from 1, the model from 0. Curve i has to stem from edge i
        // + 1 of the same face.
        ASSERT_EQ(orvel_cad_get_face(fixture.cad, face + 1, &given), 0);
        ASSERT_EQ(orvel_cad_face_get_edge(given, i + 1, &edge), 0);
        // Clones do not follow later changes of the edge they were taken from, so the edge, the
        // curve's clone and that of its source are each told.
        for (orvel_cad_edge *of : {edge, curve.cad_edge, curve.sources[0].cad_edge})
            about(of);
    }
};

} // namespace

TEST_F(output_cad, gives_the_edges_of_a_sewn_cube_twelve_ids)
{
    add_cube();
    sew();
    ASSERT_EQ(out.build(model), 0);
    std::map<int, std::vector<int>> directions;
    std::map<int, int> leaders;
    std::set<int> vertices;
    // Each face has its own edge objects, 24 in all; only equal ids show that two of them are the
    // same edge.
    for (orvel_cad_edge *edge : out.edges()) {
        const int id = read(orvel_cad_edge_get_id, edge);
        directions[id].push_back(read(orvel_cad_edge_get_coorientation, edge));
        // Counts the preferred edges of each id. Of the two sides of an edge exactly one may lead.
        leaders[id] += has_property(edge, cad_edge_preferred);
        const auto ends = read(orvel_cad_edge_get_extremities, edge);
        vertices.insert({ends.first, ends.second});
    }
    EXPECT_EQ(directions.size(), 12U);
    for (auto &[id, of_edge] : directions) {
        std::sort(of_edge.begin(), of_edge.end());
        // The two faces run along their common edge in opposite directions, which holds because
        // all faces are seen from outside.
        EXPECT_EQ(of_edge, (std::vector{-1, 1}));
        EXPECT_EQ(leaders[id], 1);
    }
    EXPECT_EQ(vertices.size(), 8U);

    // The ids of the other faces must not move up: without the third face the 3 is simply missing.
    // It also shows that the same output can be built again.
    model.faces[2]->flags |= kordo_face_removed;
    ASSERT_EQ(out.build(model), 0);
    std::vector<int> ids;
    for (orvel_cad_face *face : out.faces())
        ids.push_back(read(orvel_cad_face_get_id, face));
    EXPECT_EQ(ids, (std::vector{1, 2, 4, 5, 6}));
}

TEST_F(output_cad, merges_tags_as_the_options_say)
{
    add_squares();
    // These two squares lie in the same place, so they can pass for duplicates of one face.
    add_face({5, 0, 0}, {1, 0, 0}, {0, 1, 0});
    add_face({5, 0, 0}, {1, 0, 0}, {0, 1, 0});
    const int tags[] = {3, 4, 5, 7};
    for (int i = 0; i < 4; i++)
        orvel_cad_face_set_tag(model.faces[i]->cad_face, tags[i]);
    say(0, 1, [](orvel_cad_edge *edge) { orvel_cad_edge_set_tag(edge, 11); });
    say(1, 3, [](orvel_cad_edge *edge) { orvel_cad_edge_set_tag(edge, 12); });
    sew();
    // The first face now also stands for the second, and the third for the fourth, so each has two
    // tags to merge: 3 with 4 and 5 with 7.
    for (const int i : {0, 2}) { // as if the next face were the same one
        ASSERT_EQ(model.faces[i]->original_ids.append(i + 2), 0);
        model.faces[i + 1]->flags |= kordo_face_removed;
    }
    // Needed for the common edge to keep both its sides with the tags 11 and 12. It also makes the
    // third face number 2 in the output.
    model.faces[1]->flags &= ~kordo_face_removed; // but its edges stay
    // Looks into the output at each call, so it follows every new build.
    const auto face_tag = [&](int i) { return read(orvel_cad_face_get_tag, out.faces()[static_cast<size_t>(i)]); };
    const auto edge_tag = [&] { return read(orvel_cad_edge_get_tag, out.edges()[1]); };

    ASSERT_EQ(out.build(model), 0);
    const int composite = face_tag(0);
    EXPECT_GT(composite, 12); // no tag of the caller's
    orvel_tag_system *system = nullptr;
    ASSERT_EQ(orvel_cad_get_tag_system(out.cad, &system), 0);
    int32_t parts = 0;
    // The new tag remembers the two it was made of.
    EXPECT_EQ(orvel_tag_system_get_base_tag_count(system, composite, &parts), 0);
    EXPECT_EQ(parts, 2);
    // Edge 7 is the last one of the second face, 4 + 3, and so the other side of edge 1. Both
    // sides have to carry the same merged tag.
    EXPECT_EQ(edge_tag(), read(orvel_cad_edge_get_tag, out.edges()[7]));

    // Without new tags, one of the given ones has to win. Of 3 and 4 it is 4, of 11 and 12 it is
    // 12, although it is the larger one; where both are odd, 5 goes before 7.
    ASSERT_EQ(kordo_set_param(fixture.process, "create_tag_on_collision", "no"), 0);
    ASSERT_EQ(out.build(model), 0);
    EXPECT_EQ(face_tag(0), 4); // even tags come first
    EXPECT_EQ(face_tag(2), 5);
    EXPECT_EQ(edge_tag(), 12);

    ASSERT_EQ(kordo_set_param(fixture.process, "tags", "clear"), 0);
    ASSERT_EQ(out.build(model), 0);
    EXPECT_EQ(face_tag(0), 0);
    EXPECT_EQ(edge_tag(), 0);
}

// Everything that a caller can say about an edge, its ends and the points of the CAD.
TEST_F(output_cad, keeps_what_the_caller_said)
{
    add_squares();
    // A little off the corner of the square at (1, 0, 0), so the output shows whether the position
    // came from the caller's vertex or from the curve.
    const vec3 corner{1, 0.001, 0};
    say(0, 1, [](orvel_cad_edge *edge) {
        // Vertex 21 is where this edge starts, and it gets a position and a uid of its own below.
        orvel_cad_edge_set_extremities(edge, 21, 22);
        orvel_cad_edge_set_extremities_tag(edge, 31, 0);
        orvel_cad_edge_set_property(edge, cad_edge_ridge);
        orvel_cad_edge_set_property(edge, cad_edge_preferred);
        orvel_cad_edge_add_original_id(edge, 99);
        orvel_cad_edge_set_uid(edge, 77);
    });
    orvel_cad_vertex_set_uid(orvel_cad_vertex_new(fixture.cad, 21, corner.data()), 55);
    sew();
    // The start is required and the end is a corner. The different marks at the two ends would
    // show up an exchange of them.
    model.faces[0]->curves[1]->flags |= kordo_curve_end_required[0] | kordo_curve_end_corner[1];
    ASSERT_EQ(out.build(model), 0);

    // Edge 7 is the fourth of the second square and lies on the same line as edge 1.
    orvel_cad_edge *edge = out.edges()[1], *twin = out.edges()[7];
    EXPECT_EQ(read(orvel_cad_edge_get_id, edge), read(orvel_cad_edge_get_id, twin));
    EXPECT_TRUE(has_property(edge, cad_edge_ridge) && has_property(edge, cad_edge_required));
    // The side that the caller preferred has to lead, and only that one.
    EXPECT_TRUE(has_property(edge, cad_edge_preferred) && !has_property(twin, cad_edge_preferred));
    EXPECT_EQ(read(orvel_cad_edge_get_original_id_count, edge), 2);
    EXPECT_EQ(read(orvel_cad_edge_get_extremities_required_property, edge), std::pair(1, 0));
    EXPECT_EQ(read(orvel_cad_edge_get_extremities_corner_property, edge), std::pair(0, 1));
    EXPECT_EQ(read(orvel_cad_edge_get_extremities_tag, edge), std::pair(31, 0));
    EXPECT_EQ(read(orvel_cad_edge_get_extremities_tag, twin), std::pair(0, 31)); // runs the other way

    orvel_cad_edge *original = nullptr;
    double t = 0;
    // The edge was neither cut nor turned, so its parameter is also that of the original edge.
    ASSERT_EQ(orvel_cad_edge_get_original_geometry(edge, 0.25, &original, &t, nullptr, nullptr), 0);
    EXPECT_EQ(read(orvel_cad_edge_get_uid, original), 77U);
    EXPECT_EQ(t, 0.25);

    orvel_cad_vertex *vertex = nullptr;
    // The end of the edge has an id of the output, not necessarily 21, so the vertex is looked up
    // through the edge.
    ASSERT_EQ(orvel_cad_get_vertex(out.cad, read(orvel_cad_edge_get_extremities, edge).first, &vertex), 0);
    ASSERT_TRUE(vertex);
    vec3 xyz;
    EXPECT_EQ(orvel_cad_vertex_get_coordinates(vertex, xyz.data()), 0);
    EXPECT_EQ(xyz.y, corner.y);
    EXPECT_EQ(read(orvel_cad_vertex_get_uid, vertex), 55U);

    // Takes the ridge away together with the required property, although the caller had set it.
    ASSERT_EQ(kordo_set_param(fixture.process, "required_entities", "clear"), 0);
    ASSERT_EQ(out.build(model), 0);
    EXPECT_FALSE(has_property(out.edges()[1], cad_edge_ridge) || has_property(out.edges()[1], cad_edge_required));
}

// A fixed element beside the first square, one beside nothing, and one on an edge that was given in pieces.
TEST_F(output_cad, joins_fixed_elements_to_the_faces)
{
    add_squares();
    say(0, 2, [](orvel_cad_edge *edge) { orvel_cad_edge_set_lsid(edge, 4); });
    // Names the corners 11 to 14 going round; the remainder closes the ring, so the last edge runs
    // from 14 to 11.
    for (int i = 0; i < 4; i++)
        say(0, i, [i](orvel_cad_edge *edge) { orvel_cad_edge_set_extremities(edge, 11 + i, 11 + (i + 1) % 4); });
    const double xyz[] = {0, 0, 0, 1, 0, 0, 0, 0, 1};
    const struct {
        int32_t points[3], edges[3];
    } elements[] = {{{11, 12, 20}, {1, 101, 102}}, {{14, 13, 20}, {3, 101, 103}}};
    for (const auto &element : elements) {
        orvel_cad_polygonal_face *face = orvel_cad_polygonal_face_new(fixture.cad, 7, 3, xyz);
        orvel_cad_polygonal_face_set_points_ids(face, element.points);
        orvel_cad_polygonal_face_set_edges_ids(face, element.edges);
        orvel_cad_polygonal_face_set_tag(face, 6);
    }
    sew();
    ASSERT_EQ(out.build(model), 0);
    int32_t points[2][4], edges[2][4];
    for (int i = 0; i < 2; i++) {
        orvel_cad_polygonal_face *face = nullptr;
        ASSERT_EQ(orvel_cad_get_polygonal_face(out.cad, i + 1, &face), 0);
        EXPECT_EQ(read(orvel_cad_polygonal_face_get_tag, face), 6);
        ASSERT_EQ(orvel_cad_polygonal_face_get_points_ids(face, points[i]), 0);
        ASSERT_EQ(orvel_cad_polygonal_face_get_edges_ids(face, edges[i]), 0);
    }
    // Where an element touches a face, the caller's id has to be replaced by that of the edge in
    // the output, or the meshes would not meet.
    EXPECT_EQ(edges[0][0], read(orvel_cad_edge_get_id, out.edges()[0]));
    EXPECT_EQ(edges[1][0], read(orvel_cad_edge_get_id, out.edges()[2]));
    // One unknown id has to become the same new id in both elements, and two different ones have
    // to stay apart.
    EXPECT_EQ(edges[0][1], edges[1][1]);
    EXPECT_NE(edges[0][2], edges[1][2]);
    // New ids start above those of the model's edges, so they cannot coincide with one.
    EXPECT_GT(edges[0][1], model.xyz_edges.count());
    // Point 11 and point 12 have to become the very ends of the first edge, in this order.
    EXPECT_EQ(std::pair(points[0][0], points[0][1]), read(orvel_cad_edge_get_extremities, out.edges()[0]));
    EXPECT_EQ(points[0][2], points[1][2]);
}

// Two squares that the caller paired by ids, with the lower side of each cut in two. The second one runs the other way
// round, so its pieces correspond in the opposite order.
TEST_F(output_cad, keeps_faces_alike_that_were_declared_so)
{
    const vec2 a{0, 0}, b{1, 0}, c{1, 1}, d{0, 1}, cut{0.25, 0};
    const std::vector<vec2> rounds[2] = {{a, cut, b, c, d, a}, {a, d, c, b, cut, a}};
    // A 0 stands for the cut, which is no point of the caller's. In both rows the other numbers
    // belong to the corners in the order of the round: b is 12 in the first square and 22 in the
    // second.
    const int points[2][5] = {{11, 0, 12, 13, 14}, {21, 24, 23, 22, 0}};
    // Both pieces of the lower side carry the id of the whole edge, 1 or 11. Edge k of the first
    // square corresponds to edge 10 + k of the second.
    const int edges[2][5] = {{1, 1, 2, 3, 4}, {14, 13, 12, 11, 11}};
    for (int f = 0; f < 2; f++) {
        std::vector<kordo_polyline> sides;
        for (size_t i = 0; i < 5; i++)
            sides.push_back(kordo_segment(rounds[f][i], rounds[f][i + 1]));
        model_surface plane;
        // Moves the second square away by 5, so that sewing does not join the two.
        plane.o.x = 5 * f;
        add_kordo_face(fixture, plane, sides);
        for (int i = 0; i < 5; i++)
            say(f, i, [&](orvel_cad_edge *edge) {
                orvel_cad_edge_set_id(edge, edges[f][i]);
                orvel_cad_edge_set_extremities(edge, points[f][i], points[f][(i + 1) % 5]);
            });
    }
    // Tells where a piece starts on the whole edge. The cut is at a quarter of the way from a to
    // b, and so at three quarters when coming from b.
    model.faces[0]->curves[1]->lt0 = 0.25;
    model.faces[1]->curves[4]->lt0 = 0.75;
    orvel_cad_add_face_periodicity(fixture.cad, 1, 2);
    for (int i = 0; i < 4; i++) {
        // The final 0 says that the two edges run against each other.
        orvel_cad_add_edge_periodicity(fixture.cad, 1, 1 + i, 2, 11 + i, 0);
        // Pairs both ends of the edge. For the last edge these are points 14 and 11, with 24 and
        // 21 as their partners.
        for (const int k : {i, (i + 1) % 4})
            orvel_cad_add_point_periodicity(fixture.cad, 1 + i, 11 + k, 11 + i, 21 + k);
    }
    sew();
    ASSERT_EQ(out.build(model), 0);
    int32_t partner = 0;
    ASSERT_EQ(orvel_cad_get_face_id_periodicity(out.cad, 2, 1, &partner), 0);
    EXPECT_EQ(partner, 1);
    const std::vector<orvel_cad_edge *> all = out.edges();
    for (size_t i = 0; i < 5; i++) {
        // Ten edges, five for each face. Because of the opposite rounds edge i corresponds to edge
        // 9 - i: the first piece, from a to the cut, to the last one, from the cut to a.
        orvel_cad_edge *edge = all[i], *image = all[9 - i];
        const int id = read(orvel_cad_edge_get_id, edge), image_id = read(orvel_cad_edge_get_id, image);
        int32_t faces[2], other = 0, orientation = 1;
        ASSERT_EQ(orvel_cad_get_edge_id_periodicity(out.cad, id, 1, &faces[0], &faces[1], &other, &orientation), 0);
        EXPECT_EQ(other, image_id);
        EXPECT_EQ(orientation, 0);
        const int start = read(orvel_cad_edge_get_extremities, edge).first;
        int32_t count = 0, from = 0, to = 0;
        bool found = false;
        ASSERT_EQ(orvel_cad_get_point_id_periodicity_count(out.cad, start, &count), 0);
        // A point belongs to several edges and has an entry for each, so the right one has to be
        // searched for. As the edges run against each other, the start of one goes with the second
        // end of its image.
        for (int k = 1; k <= count; k++) {
            ASSERT_EQ(orvel_cad_get_point_id_periodicity(out.cad, start, k, &from, &to, &partner), 0);
            found |= from == id && to == image_id && partner == read(orvel_cad_edge_get_extremities, image).second;
        }
        EXPECT_TRUE(found) << i;
    }

    kordo_curve_remove(*model.faces[1]->curves[4]); // one piece has no partner any more
    ASSERT_EQ(out.build(model), 0);
    int32_t count = 0;
    // A pairing with a gap is of no use for the faces, so it is dropped as a whole and not kept
    // for the remaining edges.
    EXPECT_EQ(orvel_cad_get_face_id_periodicity_count(out.cad, 1, &count), 0);
    EXPECT_EQ(count, 0);
}

TEST_F(output_cad, leaves_nothing_behind_when_memory_runs_out)
{
    add_cube();
    // A tag and a pair of opposite faces, so that the failures also reach the parts that deal with
    // tags and with periodicity.
    orvel_cad_face_set_tag(model.faces[0]->cad_face, 3);
    orvel_cad_add_face_periodicity(fixture.cad, 1, 6);
    sew();
    // Only the build is repeated, always on the same model, so a failed attempt has to leave the
    // model fit for the next one.
    every_allocation_fails_in_turn([&] {
        const int status = out.build(model);
        // After a failure the output must hold neither of the two objects; a half-built one would
        // be left to the caller.
        EXPECT_TRUE(status == 0 || (!out.cad && !out.dcad));
        return status;
    });
}
