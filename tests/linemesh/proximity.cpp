// Boundaries of different faces that touch in space are refined.
#include "linemesh/proximity.h"
#include "linemesh/crossing_repair.h"
#include "linemesh/fixture.h"
#include "support/flat_face.h"

// The cases fix the tolerance between 5e-7 and 3e-6 of the length. Segments on one line meet when
// they overlap, not when they merely touch end to end, and a segment without length meets nothing.
TEST(proximity, segments_meet_within_a_share_of_their_length)
{
    const vec3 o{0, 0, 0}, x{1, 0, 0};
    const struct {
        vec3 a[2], b[2];
        bool meet;
    } cases[] = {
        {{o, x}, {{0.5, -1, 0}, {0.5, 1, 0}}, true},        {{o, x}, {{0.5, -1, 5e-7}, {0.5, 1, 5e-7}}, true},
        {{o, x}, {{0.5, -1, 3e-6}, {0.5, 1, 3e-6}}, false}, {{o, x}, {{0.5, 0.001, 0}, {0.5, 1, 0}}, false},
        {{o, x}, {{0.5, 0, 0}, {0.7, 0.3, 0.9}}, true},                                      // an end on it
        {{o, x}, {{0.5, 0, 0}, {1.5, 0, 0}}, true},                                          // side by side on one line
        {{o, x}, {{0.9, 0, 0}, {0.2, 0, 0}}, true},         {{o, x}, {x, {2, 0, 0}}, false}, // one after the other
        {{o, x}, {{1.1, 0, 0}, {2, 0, 0}}, false},          {{o, x}, {{0, 0.01, 0}, {1, 0.01, 0}}, false},
        {{o, {1, 1, 1}}, {{1, 0, 0.5}, {0, 1, 0.5}}, true}, {{o, x}, {o, o}, false},
    };
    // Two opposite sides serve as carriers for the coordinates. They have no corner in common, so
    // writing the ends of one leaves the other as it is.
    line_fixture f(model_square);
    f.build();
    line_mesh_segment &a = *f.mesher.faces[0].segments[0], &b = *f.mesher.faces[0].segments[2];
    // The answers may not depend on the scale. At 1e4 the gap of 5e-7 has grown to 5e-3 and must
    // still count as a meeting.
    for (const double scale : {1e-3, 1.0, 1e4}) {
        for (const auto &c : cases) {
            for (int end = 0; end < 2; end++) {
                line_segment_vertex(a, end).xyz = scale * c.a[end];
                line_segment_vertex(b, end).xyz = scale * c.b[end];
            }
            // Asked in both orders, since the answer must be symmetric. The pointer difference
            // prints the index of the case.
            EXPECT_EQ(line_segments_intersect_3d(a, b), c.meet) << &c - cases << ' ' << scale;
            EXPECT_EQ(line_segments_intersect_3d(b, a), c.meet) << &c - cases << ' ' << scale;
        }
    }
}

// An upright sheet on curves 1 to 4 whose side stands at (0.5, 0.5), and a disc of radius 1 with boundary 5.
static cad_model_ptr sheet_and_disc_from(orvel_context *context, double start)
{
    auto model = std::make_unique<cad_model>();
    model->name = "disc and sheet";
    model->cad = orvel_cad_new(context);
    model_surface upright;
    // The second parameter runs along z from -1 to 1, so curve 4 passes through the plane of the
    // disc halfway, at (0.5, 0.5, 0).
    upright.o = {0.5, 0.5, -1};
    upright.y = {0, 0, 1};
    add_flat_face(*model,
                  {flat_line(1, 1, 2, {0, 0}, {0.1, 0}), flat_line(2, 2, 3, {0.1, 0}, {0.1, 2}),
                   flat_line(3, 3, 4, {0.1, 2}, {0, 2}), flat_line(4, 4, 1, {0, 2}, {0, 0})},
                  upright);
    // A full turn that begins and ends in point 5. The angle where it starts decides which chord
    // comes near the sheet.
    add_flat_face(*model, {flat_arc(5, 5, 5, 1, start, start + 2 * 3.141592653589793)});
    return model;
}

static cad_model_ptr disc_and_sheet(orvel_context *context)
{
    return sheet_and_disc_from(context, 0);
}

TEST(proximity, a_chord_gives_way_to_another_face)
{
    line_fixture f(disc_and_sheet);
    for (const bool correct : {false, true}) {
        f.reset();
        // The flag is only added here, never removed, so the round without it comes first.
        f.mesher.flags |= correct ? line_mesher_correct_intersections : 0;
        f.mesher.verbose = 20;
        f.messages.clear();
        f.build();
        // Quarter chords: the one from (1, 0) to (0, 1) runs exactly through (0.5, 0.5), where the
        // sheet stands. A size of 10 leaves the other curves in one piece.
        f.discretise([](const line_mesh_edge &edge, double) { return edge.source->id == 5 ? edge.length() / 4 : 10; });
        ASSERT_EQ(line_mesh_fix_crossings(f.mesher), 0);
        f.expect_consistent();
        // One split is enough, because the arc itself passes at distance 1 from the centre while
        // the side stands at 0.71.
        EXPECT_EQ(segment_count(f.edge(5)), correct ? 5 : 4);
        EXPECT_EQ(segment_count(f.edge(4)), 1); // straight: it stays
        // The two lines are 18 characters long. A second round has to follow the one that made a
        // split, to see that nothing meets any more.
        EXPECT_EQ(f.messages.substr(0, 18), correct ? "iter : 1\niter : 2\n" : "");
    }
}

// They look at the segments in stretches: the two that meet come late.
TEST(proximity, several_threads_see_all_segments)
{
    for (const int threads : {1, 4}) {
        // Starting a quarter turn earlier makes the chord through (0.5, 0.5) the second one of the
        // disc instead of the first.
        line_fixture f([](orvel_context *context) { return sheet_and_disc_from(context, -0.5 * 3.141592653589793); });
        f.mesher.threads = threads;
        f.build();
        // Side 4 is 2 long and gets 601 segments. As the number is odd, the plane of the disc cuts
        // the middle of segment 301 and not a point between two segments.
        f.discretise([](const line_mesh_edge &edge, double) {
            return edge.source->id == 5 ? edge.length() / 4 : edge.source->id == 4 ? 2.0 / 601 : 10;
        });
        ASSERT_EQ(line_mesh_fix_3d_proximity(f.mesher), 0);
        f.expect_consistent();
        EXPECT_EQ(segment_count(f.edge(5)), 5) << threads;
    }
}

// Half a disc in half a ring: the arc where they touch belongs to either of them under a number of its own.
TEST(proximity, curves_that_lie_on_each_other_are_left_alone)
{
    constexpr double pi = 3.141592653589793;
    // Curves 1 and 3 are the same half circle of radius 1. They share neither number nor end
    // points, so nothing but their place tells that they belong together.
    line_fixture f([](orvel_context *context) {
        auto model = flat_model(context, {flat_arc(1, 1, 2, 1, 0, pi), flat_line(2, 2, 1, {-1, 0}, {1, 0})});
        add_flat_face(*model, {flat_arc(3, 3, 4, 1, 0, pi), flat_line(4, 4, 5, {-1, 0}, {-2, 0}),
                               flat_arc(5, 5, 6, 2, pi, 0), flat_line(6, 6, 3, {2, 0}, {1, 0})});
        return model;
    });
    f.mesher.flags |= line_mesher_correct_intersections;
    f.build();
    // 13 and 9 have no common factor, so the inner points of the two arcs never coincide and their
    // chords cross. Splitting would not end this, hence both counts must stay.
    f.discretise([](const line_mesh_edge &edge, double) { return edge.length() / (edge.source->id == 1 ? 13 : 9); });
    ASSERT_EQ(line_mesh_fix_crossings(f.mesher), 0);
    EXPECT_EQ(segment_count(f.edge(1)), 13);
    EXPECT_EQ(segment_count(f.edge(3)), 9);
}

// Two squares whose sides cross. Scanned curves have too many points to hold each against each.
TEST(proximity, curves_that_cross_are_told_soon)
{
    line_fixture f([](orvel_context *context) {
        auto model = std::make_unique<cad_model>();
        model->name = "crossing sheets";
        model->cad = orvel_cad_new(context);
        // Numbers 1 to 4 make the first square, 5 to 8 the second. The second one gets another x
        // axis below and stands upright on the first.
        for (const int first : {1, 5}) {
            const vec2 corners[4] = {{-1, -1}, {1.1, -1}, {1.1, 1}, {-1, 1}};
            std::vector<flat_curve> sides;
            for (int k = 0; k < 4; k++) {
                // The remainder closes the ring: for the last side of the second square it leads
                // from point 8 back to point 5.
                sides.push_back(flat_line(first + k, first + k, first + (k + 1) % 4, corners[k], corners[(k + 1) % 4]));
                // Holding two such curves against each other point by point would take 50000 *
                // 50000 = 2.5e9 comparisons, which the time limit below rules out.
                sides.back().samples = 50000;
            }
            model_surface plane;
            if (first == 5)
                plane.x = {0, 0, 1};
            add_flat_face(*model, sides, plane);
        }
        return model;
    });
    f.build();
    f.discretise([](const line_mesh_edge &, double) { return 10; });
    const double start = veldra_work_seconds();
    ASSERT_EQ(line_mesh_fix_3d_proximity(f.mesher), 0);
    EXPECT_LT(veldra_work_seconds() - start, 5);
    // Both sides are straight, so a split could not part them and none may be made.
    EXPECT_EQ(segment_count(f.edge(1)), 1);
}

// Maps (angle, radius) to the plane z = 0. The second derivative by the radius is zero because the
// place is linear in it.
static int evaluate_polar(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                          double dvv[3], void *)
{
    const double c = std::cos(uv[0]), s = std::sin(uv[0]), r = uv[1];
    const struct {
        double *to;
        vec3 value;
    } answers[] = {{xyz, {r * c, r * s, 0}},   {du, {-r * s, r * c, 0}}, {dv, {c, s, 0}},
                   {duu, {-r * c, -r * s, 0}}, {duv, {-s, c, 0}},        {dvv, {}}};
    // Each output may be null, and is then skipped; bent_strip below asks for the place alone.
    for (const auto &answer : answers)
        for (int k = 0; answer.to && k < 3; k++)
            answer.to[k] = answer.value[k];
    return 0;
}

// Narrow against the bend: a chord of the outer side over an angle of 0.5 has its middle at 1.01 *
// cos(0.25) = 0.979 from the centre, already inside the inner side of radius 1.
constexpr double strip_width = 0.01;

// A strip along a circle, straight in its parameter plane: the inner side is edge 1, the outer one the last but one.
// It may run to a point.
static cad_model_ptr bent_strip(orvel_context *context, bool pointed)
{
    auto model = std::make_unique<cad_model>();
    model->name = "bent strip";
    model->cad = orvel_cad_new(context);
    orvel_cad_face *face = orvel_cad_face_new(model->cad, 1, evaluate_polar, nullptr);
    std::vector<vec2> corners = {{2, 1}, {0, 1}, {0, 1 + strip_width}, {2, 1 + strip_width}};
    // Without the corner (0, 1.01) the outer side starts at (0, 1), where the inner one ends.
    // Three edges remain and the outer side becomes edge 2 instead of 3.
    if (pointed)
        corners.erase(corners.begin() + 2);
    const int count = static_cast<int>(corners.size());
    for (int id = 1; id <= count; id++) {
        // Wraps around, so that the last edge returns to corner 1.
        const int next = id % count + 1, samples = 200;
        const vec2 &from = corners[static_cast<size_t>(id - 1)], &to = corners[static_cast<size_t>(next - 1)];
        std::vector<vec2> uv;
        std::vector<vec3> xyz(samples + 1);
        for (int i = 0; i <= samples; i++) {
            uv.push_back(from + i / double{samples} * (to - from));
            evaluate_polar(uv.back().data(), xyz[static_cast<size_t>(i)].data(), nullptr, nullptr, nullptr, nullptr,
                           nullptr, nullptr);
        }
        orvel_cad_edge *edge = orvel_cad_edge_new_newton1(face, id, samples + 1, uv[0].data(), xyz[0].data());
        orvel_cad_edge_set_extremities(edge, id, next);
        orvel_cad_edge_set_uv_extremities(edge, id, next);
        orvel_cad_edge_set_coorientation(edge, 1);
    }
    return model;
}

// In the plane nothing is wrong; in space the chords of the outer side would run inside the inner one, or leave no room
// for elements between them.
TEST(proximity, narrow_strips_keep_their_sides_in_order)
{
    for (const bool pointed : {false, true}) {
        SCOPED_TRACE(pointed);
        line_fixture f([pointed](orvel_context *context) { return bent_strip(context, pointed); });
        f.build();
        const int outer_side = pointed ? 2 : 3;
        f.discretise([&](const line_mesh_edge &edge, double) { return edge.source->id == outer_side ? 0.5 : 0.23; });
        const int coarse = segment_count(f.edge(outer_side));
        ASSERT_EQ(line_mesh_fix_3d_proximity(f.mesher), 0);
        f.expect_consistent();
        EXPECT_GT(segment_count(f.edge(outer_side)), coarse);
        // The upper bound catches repairs that keep splitting far beyond what the width of the
        // strip asks for.
        EXPECT_LT(segment_count(f.edge(outer_side)), 6 * coarse);
        for (const line_mesh_segment *outer = f.edge(outer_side).first; outer; outer = outer->next)
            for (const line_mesh_segment *inner = f.edge(1).first; inner; inner = inner->next) {
                const vec3 &a = line_segment_vertex(*outer, 0).xyz, &b = line_segment_vertex(*outer, 1).xyz;
                const vec3 &p = line_segment_vertex(*inner, 0).xyz;
                // Only inner points whose foot falls strictly between the ends of the outer chord
                // are compared with it.
                const bool beside = dot(p - a, b - a) > 1e-9 && dot(p - b, a - b) > 1e-9;
                // The circle is centred at the origin, so -(a + b) points from the chord to the
                // centre and room is how far p lies on that side. cut_off is the height of the arc
                // over its chord. For an angle of 0.25 that height is 0.0079, and a point under
                // the middle has room 0.0021, less than the required 0.0024.
                const double room = dot(p - a, unit(-(a + b))), cut_off = 0.5 * (length(a) + length(b) - length(a + b));
                EXPECT_TRUE(!beside || room > 0.3 * cut_off);
            }
    }
}

// Full quadrangles start from the chords across two segments each.
TEST(proximity, narrow_strips_of_full_quadrangles_keep_their_pairs_in_order)
{
    line_fixture f([](orvel_context *context) { return bent_strip(context, false); });
    f.mesher.element_code = "q1.1";
    f.mesher.flags |= line_mesher_correct_intersections;
    f.build();
    // A pair of outer segments spans 0.5, and the chord across it would pass inside the inner
    // side, although single segments of 0.25 stay outside.
    f.discretise([](const line_mesh_edge &edge, double) { return edge.source->id == 3 ? 0.25 : 0.12; });
    ASSERT_EQ(line_mesh_fix_crossings(f.mesher), 0);
    f.expect_consistent();
    EXPECT_EQ(segment_count(f.edge(1)) % 2, 0);
    EXPECT_EQ(segment_count(f.edge(3)) % 2, 0);
    // Walks pair by pair. Reading outer->next is valid because the count was found to be even.
    for (const line_mesh_segment *outer = f.edge(3).first; outer; outer = outer->next->next) {
        const vec3 &a = line_segment_vertex(*outer, 0).xyz, &b = line_segment_vertex(*outer->next, 1).xyz;
        EXPECT_GT(0.5 * length(a + b), 1); // the radius of the inner side
    }
}

// The middle of a pair may lie beyond the chord across the other side only where it comes back face to face with the
// middle there.
TEST(proximity, pairs_give_way_to_middles_that_theirs_do_not_face)
{
    constexpr double pair = 0.5;
    for (const double first : {0.5, 0.4, 0.2}) { // of the length of a pair on the inner side
        SCOPED_TRACE(first);
        line_fixture f([](orvel_context *context) { return bent_strip(context, false); });
        f.mesher.element_code = "q1.1";
        f.mesher.flags |= line_mesher_correct_intersections;
        f.build();
        f.discretise([&](const line_mesh_edge &edge, double share) { // of the side, which is 2 long
            // Position within the current pair, from 0 to 1: at share 0.3 it is fmod(0.6, 0.5) /
            // 0.5 = 0.2.
            const double part = std::fmod(2 * share, pair) / pair;
            // Outer segments are half a pair long. On the inner side the pair is cut at the given
            // share: 0.4 gives segments of 0.2 and 0.3.
            return pair * (edge.source->id != 1 ? 0.5 : part < first ? first : 1 - first);
        });
        const int before = segment_count(f.edge(3));
        ASSERT_EQ(line_mesh_fix_crossings(f.mesher), 0);
        f.expect_consistent();
        // Only with middles face to face may the outer side stay as it was; at 0.4 they are a
        // tenth of a pair apart and it has to change.
        EXPECT_EQ(segment_count(f.edge(3)) == before, first == 0.5);
        for (const line_mesh_segment *outer = f.edge(3).first; outer; outer = outer->next->next)
            for (const line_mesh_segment *inner = f.edge(1).first; inner; inner = inner->next->next) {
                const vec3 &a = line_segment_vertex(*outer, 0).xyz, &b = line_segment_vertex(*outer->next, 1).xyz;
                const vec3 &middle = line_segment_vertex(*inner, 1).xyz;
                // Where the inner middle falls along the outer chord: 0 at a, 1 at b, and 0.5 when
                // the middles face each other.
                const double place = dot(middle - a, b - a) / length2(b - a);
                const bool faces_another = place > 0 && place < 1 && std::abs(place - 0.5) > 0.2;
                // a + b points outwards from the centre, so a negative product puts the inner
                // middle on the inner side of the chord.
                EXPECT_TRUE(!faces_another || dot(middle - a, a + b) < 0) << place;
            }
    }
}

TEST(proximity, a_later_look_finds_what_changed_since)
{
    line_fixture f(disc_and_sheet);
    f.build();
    // Chords over an eighth of the turn stay at least cos(22.5°) = 0.92 from the centre, clear of
    // the sheet at 0.71.
    f.discretise([](const line_mesh_edge &edge, double) { return edge.source->id == 5 ? edge.length() / 8 : 10; });
    ASSERT_EQ(line_mesh_fix_3d_proximity(f.mesher), 0);
    EXPECT_EQ(segment_count(f.edge(5)), 8);
    line_mesh_segment &first = *f.edge(5).first;
    int changes = 0;
    // Joins the first two eighths into one quarter chord, which runs through the side of the sheet
    // again.
    ASSERT_EQ(line_mesh_remove_edge_vertex(f.edge(5), first.vertices[1], changes), 0);
    // The first look has already filled the grid, so the longer segment is entered by hand for the
    // second look to find it.
    ASSERT_EQ(line_mesh_grid3d_add_segment(first), 0);
    EXPECT_EQ(segment_count(f.edge(5)), 7);
    ASSERT_EQ(line_mesh_fix_3d_proximity(f.mesher), 0);
    f.expect_consistent();
    EXPECT_EQ(segment_count(f.edge(5)), 8);
}

TEST(proximity, free_wires_have_no_faces_to_keep_apart)
{
    line_fixture f(model_wire);
    f.mesher.flags |= line_mesher_correct_intersections;
    f.build();
    f.discretise(0.3);
    EXPECT_EQ(line_mesh_fix_crossings(f.mesher), 0);
}
