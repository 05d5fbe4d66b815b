// Surfaces of revolution whose boundary has gaps along the sides of the parameter plane, or nothing but gaps. However
// the CAD describes them, closing them gives the same domain and the same edges in space.
#include "kordo/uvtopo/closure.h"

#include "kordo/core/identities.h"
#include "kordo/uvtopo/curves_at_point.h"
#include "kordo/uvtopo/sides.h"
#include "kordo/uvtopo/uv_cleaning.h"
#include "kordo/uvtopo/uv_range.h"
#include "sizing/cad_properties.h"
#include "support/kordo_models.h"

#include <algorithm>
#include <numeric>

// Draws faces, describes them in up to sixteen equivalent ways, closes them and compares the
// outcome with numbers that must not depend on the way. A drawn polyline goes through add_face,
// which shifts, mirrors or reverses it and puts it into a fixture, and then through close_face, or
// through close_sides where a test joins the points by hand. The outcome is judged in the
// parameter plane by is_closed and the enclosed area, and in space by euler. Tests that want a
// line inside clear its boundary flag between add_face and the closing.
constexpr double turn = 2 * M_PI;

// Ways to describe one face.
struct description {
    bool oriented, exchanged, reversed;
    double moved; // by so much along its period
};

// Reads the four choices from the binary digits of i, so that each combination comes once. For i =
// 13 the face is not oriented (13 is odd), not exchanged (13 / 2 = 6 is even), reversed (13 / 4 =
// 3 is odd) and moved by three periods (13 / 8 = 1).
static std::vector<description> all_descriptions()
{
    std::vector<description> all;
    for (int i = 0; i < 16; i++)
        all.push_back({i % 2 == 0, i / 2 % 2 == 1, i / 4 % 2 == 1, i / 8 * 3 * turn});
    return all;
}

static kordo_face &add_face(kordo_fixture &fixture, model_surface surface, std::vector<kordo_polyline> curves,
                            const description &d)
{
    surface.exchanged = d.exchanged;
    for (kordo_polyline &curve : curves) {
        // The shift comes before the swap, as it belongs to the periodic direction: x in the
        // drawing, y once the two are exchanged.
        for (vec2 &uv : curve) {
            uv.x += d.moved;
            if (d.exchanged)
                std::swap(uv.x, uv.y);
        }
        // Swapping u and v is a mirroring, which by itself turns the sense of a loop round. So the
        // points are reversed when just one of the two is wanted; with both, the mirroring has
        // done it already.
        if (d.reversed != d.exchanged)
            std::reverse(curve.begin(), curve.end());
    }
    kordo_face &face = *add_kordo_face(fixture, surface, curves);
    // The mark 1 or -1 makes up for the direction of the points, so that the face keeps its inner
    // side when its loops run the other way; 0 gives no direction.
    for (const kordo_curve *curve : face.curves)
        orvel_cad_edge_set_orientation(curve->cad_edge, !d.oriented ? 0 : d.reversed ? -1 : 1);
    if (curves.empty())
        face.size = fixture.model.diagonal = 1;
    number_kordo_model(fixture);
    return face;
}

// The order matters: the surface range is fitted before curves are held against its sides, and
// degenerate sides are found before curves are cut at them. The sides are classified on the fitted
// range and again after the trim, and the flags as they stand after the second call decide which
// directions get closed. The cleanup works on what the closing has left.
static int close_sides(kordo_face &face)
{
    int close_u = 0, close_v = 0;
    TRY(kordo_face_fit_surface_range(face));
    TRY(kordo_face_find_degenerate_sides(face));
    TRY(kordo_face_cut_at_degenerate_sides(face));
    kordo_face_set_orientation_flag(face);
    TRY(kordo_face_size_from_surface(face));
    TRY(kordo_face_classify_sides(face, false, &close_u, &close_v));
    TRY(kordo_face_trim_surface_range(face));
    TRY(kordo_face_classify_sides(face, true, &close_u, &close_v));
    TRY(kordo_face_close_uv_domain(face, close_u, close_v));
    return kordo_face_cleanup_closure(face);
}

static int close_face(kordo_face &face)
{
    TRY(kordo_face_merge_close_points(face));
    return close_sides(face);
}

// Vertices - edges + 1 of a face in space: ends are one vertex when they are one point of the parameter plane or one
// vertex of the model, or when a curve without length joins them.
static int euler(const kordo_face &face)
{
    // Ids count from 1, hence one entry more than there are points. Entry i is a uv point and
    // entry points + id a vertex of the model, so that both kinds share one union-find forest.
    const int points = face.uv_points.count() + 1;
    std::vector<int> parent(points + face.model->xyz_vertices.count() + 1), vertices, edges;
    std::iota(parent.begin(), parent.end(), 0);
    const auto root = [&](int i) {
        while (parent[i] != i)
            i = parent[i];
        return i;
    };
    // All joins have to be done before the next loop writes down roots, as a later join would
    // leave one vertex with two numbers. A curve without length, as at a pole, makes its ends one
    // vertex though they lie apart in the parameter plane.
    for (const kordo_curve *curve : face.curves)
        for (int end = 0; end < 2 && kordo_curve_is_boundary(curve); end++) {
            const int point = root(kordo_curve_uv_point(*curve, end).id);
            parent[point] = root(points + kordo_curve_vertex(*curve, end).id);
            if (curve->xyz_length < 1e-9)
                parent[root(kordo_curve_uv_point(*curve, 0).id)] = root(kordo_curve_uv_point(*curve, 1).id);
        }
    // Both sides of a seam name one edge in space, which counts once. A cylinder between two
    // circles has 2 vertices and 3 edges, the circles and the seam: 2 - 3 + 1 = 0. A sphere has
    // two poles and the seam: 2 - 1 + 1 = 2.
    for (const kordo_curve *curve : face.curves) {
        if (!kordo_curve_is_boundary(curve))
            continue;
        vertices.push_back(root(kordo_curve_uv_point(*curve, 0).id));
        vertices.push_back(root(kordo_curve_uv_point(*curve, 1).id));
        if (curve->xyz_length >= 1e-9)
            edges.push_back(kordo_curve_xyz_edge(*curve).id);
    }
    const auto count = [](std::vector<int> &ids) {
        std::sort(ids.begin(), ids.end());
        return static_cast<int>(std::unique(ids.begin(), ids.end()) - ids.begin());
    };
    return count(vertices) - count(edges) + 1;
}

// Two oriented curves have to meet at either end of a boundary curve: one alone means a gap, three
// a branching. A face without any boundary passes too, so the table of cases also checks the
// number of curves.
static bool is_closed(const kordo_face &face)
{
    return std::all_of(face.curves.begin(), face.curves.end(), [&](const kordo_curve *curve) {
        return !kordo_curve_is_boundary(curve) ||
               (kordo_face_count_oriented_at_point(face, curve->uv_point_ids[0]) == 2 &&
                kordo_face_count_oriented_at_point(face, curve->uv_point_ids[1]) == 2);
    });
}

static const std::vector<kordo_polyline> circles = {kordo_segment({0, 0}, {turn, 0}, 40),
                                                    kordo_segment({turn, 2}, {0, 2}, 40)};

TEST(closure, does_not_depend_on_the_description)
{
    const struct {
        const char *what;
        model_surface surface;
        std::vector<kordo_polyline> curves;
        int live_curves;
        // In the parameter plane, not in space: the sphere counts 2 pi times pi, about 19.7, while
        // its surface is 4 pi, about 12.6.
        double area;
        int euler;
    } cases[] = {
        {"cylinder between two circles", {.kind = model_surface::cylinder}, circles, 4, 2 * turn, 0},
        {"half a cylinder with a side a period away",
         {.kind = model_surface::cylinder},
         {kordo_segment({turn / 2, 0}, {turn, 0}, 20), kordo_segment({0, 0}, {0, 2}),
          kordo_segment({turn, 2}, {turn / 2, 2}, 20), kordo_segment({turn / 2, 2}, {turn / 2, 0})},
         4,
         turn,
         1},
        {"cone over its circle", {.kind = model_surface::cone, .height = 2}, {circles[0]}, 4, 2 * turn, 1},
        {"sphere", {.kind = model_surface::sphere}, {}, 4, turn * M_PI, 2},
        {"torus", {.kind = model_surface::torus}, {}, 4, turn * turn, 0},
        {"slice of a sphere",
         {.kind = model_surface::sphere},
         {kordo_segment({1, M_PI / 2}, {1, -M_PI / 2}, 20), kordo_segment({1.5, -M_PI / 2}, {1.5, M_PI / 2}, 20)},
         4,
         M_PI / 2,
         1},
        {"thin slice of a sphere",
         {.kind = model_surface::sphere},
         {kordo_segment({1, M_PI / 2}, {1, -M_PI / 2}, 20), kordo_segment({1.02, -M_PI / 2}, {1.02, M_PI / 2}, 20)},
         4,
         0.02 * M_PI,
         1},
        {"eighth of a sphere",
         {.kind = model_surface::sphere},
         {kordo_segment({1, 0}, {2, 0}, 20), kordo_segment({2, 0}, {2, M_PI / 2}, 20),
          kordo_segment({1, M_PI / 2}, {1, 0}, 20)},
         4,
         M_PI / 2,
         1},
    };
    for (const auto &c : cases)
        for (const description &d : all_descriptions()) {
            SCOPED_TRACE(testing::Message()
                         << c.what << (d.oriented ? ", oriented" : "") << (d.exchanged ? ", exchanged" : "")
                         << (d.reversed ? ", reversed" : "") << (d.moved > 0 ? ", moved" : ""));
            kordo_fixture fixture;
            kordo_face &face = add_face(fixture, c.surface, c.curves, d);
            ASSERT_EQ(close_face(face), 0);
            EXPECT_EQ(check_kordo_model(fixture.model), "");
            EXPECT_TRUE(is_closed(face));
            EXPECT_EQ(std::count_if(face.curves.begin(), face.curves.end(), kordo_curve_is_boundary), c.live_curves);
            // The tolerance stays well below the smallest area of the table, 0.0628 for the thin
            // slice, so a slice that got lost still shows.
            EXPECT_NEAR(kordo_enclosed_area(face), c.area, 0.01);
            EXPECT_EQ(euler(face), c.euler);
        }
}

// Only the direction of its edge tells that it is a hole, and not the face.
TEST(closure, surrounds_a_hole_beside_the_seams_of_a_torus)
{
    for (const auto &[middle, radius] : {vec2{0.05, 0.02}, vec2{0.9, 0.02}, vec2{0.5, 0.45}})
        for (const description &d : all_descriptions()) {
            if (d.moved > 0) // the hole would touch the seam
                continue;
            SCOPED_TRACE(testing::Message() << middle << d.oriented << d.exchanged << d.reversed);
            kordo_polyline hole;
            // Minus the sine makes the loop run clockwise, with the face outside of it. The last
            // of the 201 points comes back to the first.
            for (int i = 0; i <= 200; i++)
                hole.push_back({turn * (middle + radius * std::cos(i * turn / 200)),
                                turn * (middle - radius * std::sin(i * turn / 200))});
            kordo_fixture fixture;
            kordo_face &face = add_face(fixture, {.kind = model_surface::torus}, {hole}, d);
            ASSERT_EQ(close_face(face), 0);
            EXPECT_EQ(check_kordo_model(fixture.model), "");
            EXPECT_TRUE(is_closed(face));
            // With a direction the face is the torus without the hole, without one it is the disc:
            // 0.364 against 0.636 for the radius 0.45. A hole of radius 0.02 takes 0.00126, just
            // more than the tolerance, so a closing that loses it is noticed.
            const double hole_area = M_PI * radius * radius;
            EXPECT_NEAR(kordo_enclosed_area(face) / (turn * turn), d.oriented ? 1 - hole_area : hole_area, 0.001);
        }
}

// What is left of a seam that the CAD draws twice, and that leans: it comes to both sides, and bounds nothing there.
TEST(closure, reaches_a_pole_beyond_a_line_inside)
{
    for (const description &d : all_descriptions()) {
        SCOPED_TRACE(testing::Message() << d.oriented << d.exchanged << d.reversed << d.moved);
        kordo_fixture fixture;
        kordo_face &face =
            add_face(fixture, {.kind = model_surface::cone, .height = 2},
                     {circles[0], kordo_segment({0, 0.5}, {1, 1}, 20), kordo_segment({5, 0.2}, {turn, 0.5}, 20)}, d);
        // Without the flag both are lines inside: they must neither change the area nor stand in
        // for the sides that lead up to the pole.
        for (const int line : {1, 2})
            face.curves[line]->flags &= ~kordo_curve_boundary;
        ASSERT_EQ(close_face(face), 0);
        EXPECT_TRUE(is_closed(face));
        EXPECT_NEAR(kordo_enclosed_area(face), 2 * turn, 0.01);
    }
}

// Ends that the cleaning left apart, since the CAD has two points there, lie at one place of a pole.
TEST(closure, joins_ends_without_a_gap_between_them)
{
    for (const description &d : all_descriptions()) {
        SCOPED_TRACE(testing::Message() << d.oriented << d.exchanged << d.reversed << d.moved);
        kordo_fixture fixture;
        kordo_face &face =
            add_face(fixture, {.kind = model_surface::sphere},
                     {kordo_segment({1, 0}, {2, 0}, 20), kordo_segment({2, 0}, {1.5 + 1e-9, M_PI / 2}, 20),
                      kordo_segment({1.5, M_PI / 2}, {1, 0}, 20)},
                     d);
        // Where add_face has reversed the points, the end that was drawn last is stored first.
        // With this index join can follow the drawing in all descriptions.
        const int end = d.reversed != d.exchanged ? kordo_first_end : kordo_last_end;
        const auto join = [&](int before, int after) {
            kordo_face_merge_uv_points(face, face.curves[before]->uv_point_ids[end],
                                       face.curves[after]->uv_point_ids[1 - end]);
        };
        // Joins the two corners at v = 0 and leaves the one at the pole open, where the ends lie
        // 1e-9 apart. These joins replace the merging of close points, hence close_sides and not
        // close_face below.
        join(0, 1);
        join(2, 0);
        ASSERT_EQ(close_sides(face), 0);
        EXPECT_TRUE(is_closed(face));
        EXPECT_EQ(kordo_curve_uv_point(*face.curves[1], end).id, kordo_curve_uv_point(*face.curves[2], 1 - end).id);
        EXPECT_EQ(check_kordo_model(fixture.model), "");
    }
}

// A curve along a side that closes without going round anything: what the ends of a short one became in the cleaning.
TEST(closure, takes_out_loops_that_are_none)
{
    const struct {
        double turns; // of a curve on a cylinder, with one point at both ends
        bool stays;
    } cases[] = {{0.1, false}, {0.25, false}, {0.95, true}};
    for (const auto &c : cases) {
        kordo_fixture fixture;
        kordo_face &face = *add_kordo_face(fixture, {.kind = model_surface::cylinder},
                                           {kordo_segment({0, 0}, {c.turns * turn, 0}, 40)});
        number_kordo_model(fixture);
        kordo_curve &curve = *face.curves[0];
        kordo_face_merge_uv_points(face, curve.uv_point_ids[0], curve.uv_point_ids[1]);
        ASSERT_EQ(kordo_face_cleanup_closure(face), 0);
        EXPECT_TRUE(kordo_curve_is_present(&curve)); // away from the sides
        // Side 2 is the low one in v, where the curve lies with v = 0. Once it is marked, its
        // length decides: a tenth or a quarter of a turn does not go round the cylinder and is
        // taken out, 0.95 of a turn counts as going round.
        curve.side_class[2] = kordo_side_along;
        ASSERT_EQ(kordo_face_cleanup_closure(face), 0);
        EXPECT_EQ(kordo_curve_is_present(&curve), c.stays) << c.turns;
    }
}

// A line inside a cylinder, near the place where it closes, is neither the seam nor a side.
TEST(closure, keeps_lines_beside_the_seam)
{
    for (const double way : {0.01, 0.05, 0.95, 0.99})
        for (const description &d : all_descriptions()) {
            SCOPED_TRACE(testing::Message() << way << (d.oriented ? ", oriented" : "")
                                            << (d.exchanged ? ", exchanged" : "") << (d.reversed ? ", reversed" : ""));
            kordo_fixture fixture;
            std::vector<kordo_polyline> curves = circles;
            curves.push_back(kordo_segment({way * turn, 0.5}, {way * turn, 1.5}, 10));
            kordo_face &face = add_face(fixture, {.kind = model_surface::cylinder}, curves, d);
            kordo_curve &line = *face.curves[2];
            line.flags &= ~kordo_curve_boundary;
            // A copy in the coordinates of the description, taken before the closing can touch the
            // curve. The line has to start there afterwards too, even in a face moved by three
            // periods.
            const vec2 start = kordo_curve_end(line, kordo_first_end).uv;
            ASSERT_EQ(close_face(face), 0);
            EXPECT_EQ(check_kordo_model(fixture.model), "");
            EXPECT_TRUE(is_closed(face));
            EXPECT_NEAR(kordo_enclosed_area(face), 2 * turn, 0.01);
            EXPECT_TRUE(kordo_curve_is_present(face.curves[2]));
            EXPECT_LT(length(kordo_curve_end(*face.curves[2], kordo_first_end).uv - start), 1e-9);
            EXPECT_NEAR(face.curves[2]->xyz_length, 1, 1e-9);
        }
}

TEST(closure, cuts_the_seam_where_a_circle_inside_crosses_it)
{
    for (const description &d : all_descriptions()) {
        SCOPED_TRACE(testing::Message() << d.oriented << d.exchanged << d.reversed << d.moved);
        kordo_fixture fixture;
        std::vector<kordo_polyline> curves = circles;
        curves.push_back(kordo_segment({0, 1}, {turn, 1}, 40));
        kordo_face &face = add_face(fixture, {.kind = model_surface::cylinder}, curves, d);
        const kordo_curve &circle = *face.curves[2];
        face.curves[2]->flags &= ~kordo_curve_boundary;
        ASSERT_EQ(orvel_cad_edge_set_property(circle.cad_edge, cad_edge_internal), 0);
        ASSERT_EQ(close_face(face), 0);
        EXPECT_EQ(check_kordo_model(fixture.model), "");
        EXPECT_TRUE(is_closed(face));
        EXPECT_NEAR(kordo_enclosed_area(face), 2 * turn, 0.01);
        // The circle is no boundary and does not count itself. Two at its end thus means that a
        // side of the seam was cut there into two pieces; left whole, it would have no end at this
        // point.
        for (const int point : circle.uv_point_ids)
            EXPECT_EQ(kordo_face_count_oriented_at_point(face, point), 2);
    }
}
