// Edges that continue each other become one, unless something holds their common end.
#include "kordo/xyztopo/edge_chains.h"
#include "kordo/xyztopo/coherence.h"
#include "support/kordo_output.h"

#include <functional>
#include <numbers>
#include <set>

namespace
{

// Cuts sides of a square, a cube, a cylinder and a sphere into pieces, and checks which pieces are
// joined again. The chain tests add faces, number the model, sew it, set marks where a case needs
// them, and merge last, since some marks refer to ids that exist only by then. Results are read as
// numbers of distinct edges and vertices, or of curves in a face, and the model check has to come
// back empty. The last test has no chains: it joins corners in uv alone and carries that over to
// space.
struct counts {
    size_t edges, vertices;
    bool operator==(const counts &) const = default;
};

counts count(const kordo_model &model)
{
    // Sets, because a curve is one face's use of an edge: two faces that share an edge bring the
    // same id twice, and it counts once.
    std::set<int> edges, vertices;
    for (const kordo_face *face : model.faces)
        for (const kordo_curve *curve : face->curves) {
            edges.insert(kordo_curve_xyz_edge(*curve).id);
            for (const int end : {kordo_first_end, kordo_last_end})
                vertices.insert(kordo_curve_vertex(*curve, end).id);
        }
    return {edges.size(), vertices.size()};
}

// The unit square, whose first side has a point in its middle, `height` away from the straight line.
std::vector<kordo_polyline> square_with_a_middle(double height)
{
    std::vector<kordo_polyline> sides = kordo_rectangle({0, 0}, {1, 1});
    // The first half takes the place of side 0 and the second half goes to the end, so the two
    // pieces are curves 0 and 4 of the face. The cases below rely on these indices.
    sides[0] = kordo_segment({0, 0}, {0.5, height});
    sides.push_back(kordo_segment({0.5, height}, {1, 0}));
    return sides;
}

// A cube with a point in the middle of every edge.
void add_cut_cube(kordo_fixture &f)
{
    const vec3 x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1};
    std::vector<kordo_polyline> sides;
    // With two segments a side has three points, and each half becomes a side of its own. Every
    // face so gets eight curves, and those at 2k and 2k + 1 are the halves of side k.
    for (const kordo_polyline &side : kordo_rectangle({0, 0}, {1, 1}, 2)) {
        sides.push_back({side[0], side[1]});
        sides.push_back({side[1], side[2]});
    }
    // Three faces through the origin and the three opposite to them, at distance 1.
    const struct {
        vec3 o, u, v;
    } frames[] = {{{}, x, y}, {{}, y, z}, {{}, z, x}, {z, x, y}, {x, y, z}, {y, z, x}};
    for (const auto &[o, u, v] : frames)
        add_kordo_face(f, {.o = o, .x = u, .y = v, .z = cross(u, v)}, sides);
    number_kordo_model(f);
    sew_kordo_model(f.model);
}

} // namespace

TEST(edge_chains, a_cube_gets_its_twelve_edges)
{
    kordo_fixture f;
    add_cut_cube(f);
    // Twelve edges in two halves make 24, and eight corners with twelve middles make 20. The 48
    // curves of the six faces have to be paired by the sewing first, or the counts would be
    // higher.
    ASSERT_EQ(count(f.model), (counts{24, 20}));
    ASSERT_EQ(kordo_merge_edge_chains(f.model), 0);
    EXPECT_EQ(count(f.model), (counts{12, 8}));
    EXPECT_EQ(check_kordo_model(f.model), "");
    for (const kordo_face *face : f.model.faces) {
        EXPECT_EQ(face->curves.count(), 4);
        for (const kordo_curve *curve : face->curves) {
            EXPECT_EQ(kordo_curve_xyz_edge(*curve).use_count, 2);
            // Two halves of 0.5 add up, so the length has to be renewed with the merge.
            EXPECT_DOUBLE_EQ(curve->xyz_length, 1);
        }
    }
}

// One face holds the point, and so it stays in the other one too.
TEST(edge_chains, a_required_end_stays_in_all_faces)
{
    kordo_fixture f;
    add_cut_cube(f);
    // Curve 4 is the first half of the third side, so its last end is the middle of that side.
    // Only this face carries the mark. One middle stays, which leaves 12 + 1 edges and 8 + 1
    // vertices; if the other face merged its halves all the same, the two would no longer share
    // their edges.
    f.model.faces[2]->curves[4]->flags |= kordo_curve_end_required[kordo_last_end];
    ASSERT_EQ(kordo_merge_edge_chains(f.model), 0);
    EXPECT_EQ(count(f.model), (counts{13, 9}));
    EXPECT_EQ(check_kordo_model(f.model), "");
}

TEST(edge_chains, a_point_goes_or_stays)
{
    // Marks the first piece only. Its last end is the middle point, its first end a corner of the
    // square, which is why the same kind of mark holds the point at one end and not at the other.
    const auto flag = [](uint32_t mark) {
        return [mark](kordo_fixture &, kordo_curve &first, kordo_curve &) { first.flags |= mark; };
    };
    // Each half leaves the straight line by the same angle, so the bend in the middle is twice
    // that angle: a height of 0.5 tan(2.5°) bends by 5°. A factor of 3.02 gives 2 atan(0.1319),
    // about 15.02°, just over 15.
    const double bend_5 = 0.5 * std::tan(2.5 * std::numbers::pi / 180), bend_15 = 3.02 * bend_5;
    const struct {
        const char *name;
        bool stays;
        std::function<void(kordo_fixture &, kordo_curve &first, kordo_curve &second)> mark;
        double height = 0;
    } cases[] = {
        {"nothing", false, [](auto &...) {}},
        {"a bend of 5 degrees", false, [](auto &...) {}, bend_5},
        {"a bend of 15 degrees", true, [](auto &...) {}, bend_15},
        {"a corner", true, flag(kordo_curve_end_corner[kordo_last_end])},
        {"a corner elsewhere", false, flag(kordo_curve_end_corner[kordo_first_end])},
        {"imposed points", true, flag(kordo_curve_required_discretization)},
        {"a required edge", true, flag(kordo_curve_required)},
        {"a ridge", true, flag(kordo_curve_ridge)},
        {"a required edge, ignored", false,
         [](kordo_fixture &f, kordo_curve &first, kordo_curve &) {
             // The flag alone holds the point, as the case of the required edge shows; here the
             // option takes its effect away.
             first.flags |= kordo_curve_required;
             f.process->options.respect_required_entities = 0;
         }},
        {"an inner edge", true,
         [](kordo_fixture &, kordo_curve &first, kordo_curve &) { first.flags &= ~kordo_curve_boundary; }},
        {"a tagged end", true, [](kordo_fixture &, kordo_curve &first, kordo_curve &) { first.end_tags[1] = true; }},
        {"one tag", true,
         [](kordo_fixture &, kordo_curve &first, kordo_curve &) {
             // The second piece has no tag, so the two differ, and one edge could not carry both.
             // Equal tags, as in the next case, are no obstacle.
             orvel_cad_edge_set_tag(first.sources[0].cad_edge, 3);
         }},
        {"the same tag twice", false,
         [](kordo_fixture &, kordo_curve &first, kordo_curve &second) {
             orvel_cad_edge_set_tag(first.sources[0].cad_edge, 3);
             orvel_cad_edge_set_tag(second.sources[0].cad_edge, 3);
         }},
        {"a periodic edge", true,
         [](kordo_fixture &f, kordo_curve &, kordo_curve &) { orvel_cad_add_edge_periodicity(f.cad, 1, 1, 2, 7, 1); }},
        {"a point with a size", true,
         [](kordo_fixture &f, kordo_curve &first, kordo_curve &) {
             ASSERT_EQ(hash_resize(f.model.vertex_input_point_map, 3, 3), 0);
             // Nothing on the curve tells of the size. It is found in two steps, from the vertex
             // to the input point 77 and from there to the set of sized points, so both tables
             // have to be filled.
             ASSERT_NE(hash_set(f.model.vertex_input_point_map, kordo_curve_vertex(first, kordo_last_end).id, 77), 0);
             ASSERT_EQ(hash_resize(f.process->sized_points, 3, 3), 0);
             ASSERT_NE(hash_insert(f.process->sized_points, 77), 0);
         }},
        {"an edge with a number of points", true,
         [](kordo_fixture &f, kordo_curve &, kordo_curve &) {
             ASSERT_EQ(hash_resize(f.process->counted_edges, 3, 3), 0);
             ASSERT_NE(hash_insert(f.process->counted_edges, 5), 0); // the second piece
         }},
        {"a polygonal face", true,
         [](kordo_fixture &f, kordo_curve &first, kordo_curve &) {
             // The first corner of the triangle is the middle of the side, (0.5, 0, 0). Its point
             // 77 leads to the vertex there, so merging would take away a vertex that the
             // polygonal face uses.
             const double corners[] = {0.5, 0, 0, 0, 0, 1, 1, 0, 1};
             const int32_t points[] = {77, 78, 79};
             orvel_cad_polygonal_face *face = orvel_cad_polygonal_face_new(f.cad, 5, 3, corners);
             orvel_cad_polygonal_face_set_points_ids(face, points);
             int_map &vertices = f.model.input_point_vertex_map;
             ASSERT_EQ(hash_resize(vertices, 3, 3), 0);
             ASSERT_NE(hash_set(vertices, 77, first.xyz_vertex_ids[kordo_last_end]), 0);
         }},
    };
    for (const auto &c : cases) {
        kordo_fixture f;
        kordo_face *face = add_kordo_face(f, {}, square_with_a_middle(c.height));
        number_kordo_model(f);
        sew_kordo_model(f.model);
        // On for all cases, so that the tags count. Pieces without tags still merge, as the first
        // case shows.
        f.process->options.respect_tags = 1;
        c.mark(f, *face->curves[0], *face->curves[4]);
        ASSERT_EQ(kordo_merge_edge_chains(f.model), 0) << c.name;
        // The face starts with five curves, and joining the two pieces leaves four.
        EXPECT_EQ(face->curves.count(), c.stays ? 5 : 4) << c.name;
        EXPECT_EQ(check_kordo_model(f.model), "") << c.name;
    }
}

// Each bank of the seam has points of its own, which the sewing puts on both.
TEST(edge_chains, the_pieces_of_a_seam_become_one)
{
    constexpr double turn = 2 * std::numbers::pi;
    kordo_fixture f;
    std::vector<kordo_polyline> sides = {kordo_segment({0, 0}, {turn, 0}, 20), kordo_segment({turn, 1}, {0, 1}, 20)};
    for (const double u : {0.0, turn})
        for (const auto &[from, to] : {std::pair{0.0, 0.3}, {0.3, 0.8}, {0.8, 1.0}})
            sides.push_back(kordo_segment({u, from}, {u, to}));
    kordo_face *face = add_kordo_face(f, {.kind = model_surface::cylinder}, sides);
    number_kordo_model(f);
    sew_kordo_model(f.model);
    // Two circles and three pieces of the seam are five edges, with vertices at the heights 0,
    // 0.3, 0.8 and 1. The two banks are the same line in space and count once.
    ASSERT_EQ(count(f.model), (counts{5, 4}));
    ASSERT_EQ(kordo_merge_edge_chains(f.model), 0);
    EXPECT_EQ(count(f.model), (counts{3, 2}));
    // The two circles and one curve for each bank: the seam is one edge in space but stays two
    // curves in uv.
    EXPECT_EQ(face->curves.count(), 4);
    EXPECT_EQ(check_kordo_model(f.model), "");
}

// The side of a pole may come in pieces, each of them a point in space.
TEST(edge_chains, the_pieces_of_a_pole_become_one)
{
    const double top = std::numbers::pi / 2;
    for (const bool another_edge : {false, true}) {
        kordo_fixture f;
        std::vector<kordo_polyline> sides = kordo_rectangle({0, 0}, {1, top}, 8);
        // The top side goes from u = 1 to 0 in three pieces, cut at 0.7 and 0.2, which makes six
        // curves in all.
        sides[2] = kordo_segment({1, top}, {0.7, top});
        sides.push_back(kordo_segment({0.7, top}, {0.2, top}));
        sides.push_back(kordo_segment({0.2, top}, {0, top}));
        if (another_edge)
            sides.push_back(kordo_segment({0.7, top}, {0.6, 1}));
        kordo_face *face = add_kordo_face(f, {.kind = model_surface::sphere}, sides);
        number_kordo_model(f);
        sew_kordo_model(f.model);
        // The pieces at the pole differ in uv but have no length in space, and that tells them
        // from the other sides.
        for (kordo_curve *curve : face->curves)
            if (curve->xyz_length < 1e-9)
                curve->flags |= kordo_curve_degenerated;
        ASSERT_EQ(kordo_merge_degenerated_curves(f.model), 0);
        // Without another edge the three pieces become one, 6 - 2 = 4. An edge that leaves the
        // pole at u = 0.7 holds that point, so only the two pieces that meet at 0.2 are joined, 7
        // - 1 = 6.
        EXPECT_EQ(face->curves.count(), another_edge ? 6 : 4);
        EXPECT_EQ(check_kordo_model(f.model), "");
    }
}

TEST(edge_chains, what_meets_in_uv_meets_in_space)
{
    kordo_fixture f;
    kordo_face *face = add_kordo_face(f, {}, kordo_rectangle({0, 0}, {1, 1}));
    number_kordo_model(f);
    // Joins the end of each side to the start of the next in uv only. In space the four sides keep
    // two vertices each, hence the eight below.
    for (int i = 0; i < 4; i++)
        kordo_face_merge_uv_points(*face, face->curves[i]->uv_point_ids[1], face->curves[(i + 1) % 4]->uv_point_ids[0]);
    ASSERT_EQ(count(f.model), (counts{4, 8}));
    ASSERT_EQ(kordo_verify_topology_coherence(f.model), 0);
    // The check returns 0 even when it finds something, so its findings show in the texts alone,
    // one for each corner.
    EXPECT_EQ(f.texts.size(), 4u);
    ASSERT_EQ(kordo_report_uv_topology_to_xyz(f.model), 0);
    EXPECT_EQ(count(f.model), (counts{4, 4}));
    // Emptied so that only what the second check says is counted.
    f.texts.clear();
    ASSERT_EQ(kordo_verify_topology_coherence(f.model), 0);
    EXPECT_EQ(f.texts.size(), 0u);
}
