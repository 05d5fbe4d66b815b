// The distance from the vertices of a surface to the wall that faces them.
#include "proximity/proximity.h"
#include "support/allocation.h"
#include "support/context_owner.h"
#include "support/messages.h"
#include "support/triangle_surface.h"

#include <random>
#include <set>

namespace
{

// Owns a context with a session in it. The base class is built first, so the context is there when
// the session asks for it.
struct searched : context_owner {
    prox_session *session = prox_session_new(context);

    // Writes the surface into a mesh of the same context and gives it to the session before any
    // parameter is set. The number of layers is the one setting that tests vary here.
    explicit searched(const triangle_surface &surface, int layers = 1)
    {
        orvel_mesh *mesh = orvel_mesh_new_in_memory(context);
        EXPECT_EQ(surface.write(mesh), 0);
        prox_session_set_mesh(*session, mesh);
        EXPECT_EQ(prox_session_set_param(*session, "accelerator", "octree"), 0);
        EXPECT_EQ(prox_session_set_param(*session, "gradation", "1.2"), 0);
        EXPECT_EQ(prox_session_set_param(*session, "nb_layer", std::to_string(layers).c_str()), 0);
    }
    std::vector<double> sizes()
    {
        EXPECT_EQ(orvel_proximity_compute(*session), 0);
        std::vector<double> all(static_cast<size_t>(session->params.vertex_count));
        // The session numbers vertices from 1, the vector from 0.
        for (size_t i = 0; i < all.size(); i++)
            EXPECT_EQ(prox_session_get_vertex_size(*session, static_cast<int>(i) + 1, all[i]), 0);
        return all;
    }
};

std::vector<double> sizes_of(const triangle_surface &surface)
{
    // The session lasts until the end of this statement. The sizes are returned by value and
    // outlive it.
    return searched(surface).sizes();
}

void expect_all(const std::vector<double> &sizes, size_t first, size_t last, double expected)
{
    // The range leaves out last and counts from 0, while the message gives the number of the
    // vertex, from 1.
    for (size_t i = first; i < last; i++)
        EXPECT_NEAR(sizes[i], expected, 1e-9) << "vertex " << i + 1;
}

constexpr vec3 x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1};

TEST(proximity, sheets_see_both_ways)
{
    triangle_surface facing, both_up, side_by_side;
    facing.add_sheet({0, 0, 0}, x, y, 5);
    // Swapping the two directions turns the sheet over, so that it looks down at the first one.
    // Five divisions make 6 * 6 = 36 points, or 72 for both sheets.
    facing.add_sheet({0, 0, 0.1}, y, x, 5);
    expect_all(sizes_of(facing), 0, 72, 0.1);
    both_up.add_sheet({0, 0, 0}, x, y, 5);
    // With the same order of directions both sheets look up, so one has its back to the other. The
    // distance must be found all the same.
    both_up.add_sheet({0, 0, 0.1}, x, y, 5);
    expect_all(sizes_of(both_up), 0, 72, 0.1);
    side_by_side.add_sheet({0, 0, 0}, x, y, 5);
    // The sheets lie in one plane with 0.1 between their rims. That gap is no wall.
    side_by_side.add_sheet({1.1, 0, 0}, x, y, 5);
    expect_all(sizes_of(side_by_side), 0, 72, prox_none);
}

TEST(proximity, walls_of_solids)
{
    triangle_surface plate, hollow;
    plate.add_box({0, 0, 0}, {10, 10, 1}, 10, 10, 2);
    const std::vector<double> across = sizes_of(plate);
    // Two divisions over the height put a row of points at 0.5, on the side walls alone. These
    // look across the whole plate, 10, and all others through its thickness.
    for (size_t i = 0; i < across.size(); i++)
        EXPECT_NEAR(across[i], plate.points[i].z == 0.5 ? 10 : 1, 1e-9);

    // A wall of 0.5 round a cavity, seen from both sides.
    hollow.add_box({0, 0, 0}, {10, 10, 10}, 20, 20, 20);
    // Points before this index are on the outside, those after it on the cavity.
    const size_t outer = hollow.points.size();
    hollow.add_box({0.5, 0.5, 0.5}, {9.5, 9.5, 9.5}, 18, 18, 18);
    const std::vector<double> walls = sizes_of(hollow);
    for (size_t i = 0; i < walls.size(); i++) {
        const vec3 from_middle = hollow.points[i] - vec3{5, 5, 5};
        double farthest[3] = {std::abs(from_middle.x), std::abs(from_middle.y), std::abs(from_middle.z)};
        std::sort(farthest, farthest + 3);
        // The middle one of the three distances tells how near a second side is. The point (10,
        // 10, 5) gives 0, 5, 5 and lies on an edge, where no wall of the cavity is straight
        // opposite. For (10, 9.5, 5) it is 4.5, and the exact thickness is expected.
        const bool beside_edge = i < outer && farthest[1] > 4.5;
        EXPECT_NEAR(walls[i], 0.5, beside_edge ? 0.4 : 1e-9) << i;
    }
}

// What lies across the air is no wall of a solid, nor is what lies behind that.
TEST(proximity, solids_beside_each_other)
{
    triangle_surface both;
    both.add_box({0, 0, 0}, {4, 4, 4}, 4, 4, 4);
    const size_t block = both.points.size();
    both.add_box({0, 0, 4.5}, {4, 4, 5}, 4, 4, 1);
    const std::vector<double> sizes = sizes_of(both);
    // The block measures itself, 4. The slab is 0.5 away through the air, and its far side 5, and
    // neither may be the answer.
    expect_all(sizes, 0, block, 4);
    expect_all(sizes, block, sizes.size(), 0.5);

    searched anywhere(both);
    // With this off the air counts as well, so the gap of 0.5 shows up on the block.
    EXPECT_EQ(prox_session_set_param(*anywhere.session, "inside", "0"), 0);
    const std::vector<double> near = anywhere.sizes();
    EXPECT_NEAR(*std::min_element(near.begin(), near.begin() + static_cast<long>(block)), 0.5, 1e-9);
}

// Square sheets that lead away from the y axis, where they share their first six points.
triangle_surface fan(const std::vector<vec3> &ways)
{
    triangle_surface joined;
    for (const vec3 &away : ways) {
        triangle_surface sheet;
        sheet.add_sheet({0, 0, 0}, y, away, 5);
        const int32_t shared = joined.points.empty() ? 0 : 6;
        // Later sheets leave out their first six points, so their numbers move by six less than
        // the points already there. For the second sheet that is 36 - 6 = 30, and its point 7
        // becomes 37. This has to be computed before the points are added.
        const int32_t shift = static_cast<int32_t>(joined.points.size()) - shared;
        joined.points.insert(joined.points.end(), sheet.points.begin() + shared, sheet.points.end());
        for (std::array<int32_t, 3> t : sheet.triangles) {
            // Corners are numbered from 1, so those up to 6 are on the shared axis and stay as
            // they are.
            for (int32_t &corner : t)
                corner += corner > shared ? shift : 0;
            joined.triangles.push_back(t);
        }
    }
    return joined;
}

// Neither the right angles of three sheets nor 60 degrees between two make walls that face each other.
TEST(proximity, corners_are_no_gaps)
{
    const triangle_surface tee = fan({x, -x, z});
    expect_all(sizes_of(tee), 0, tee.points.size(), prox_none);
    // The wedge is turned in steps of 7 degrees, so that the answer does not depend on how it lies
    // to the axes.
    for (int degrees = 0; degrees < 30; degrees += 7) {
        const auto way = [](double angle) {
            return vec3{std::cos(angle / 180 * M_PI), 0, std::sin(angle / 180 * M_PI)};
        };
        const triangle_surface wedge = fan({way(degrees), way(degrees + 60)});
        expect_all(sizes_of(wedge), 0, wedge.points.size(), prox_none);
    }
}

triangle_surface ball_of(double radius, int n)
{
    triangle_surface ball;
    ball.add_box({-1, -1, -1}, {1, 1, 1}, n, n, n);
    // Each point of the cube's surface is drawn along its ray to the sphere. None is at the
    // origin, so the length is at least 1 and the division is sound. The flat triangles between
    // the points lie slightly inside the sphere.
    for (vec3 &p : ball.points)
        p = radius / length(p) * p;
    return ball;
}

// Gives points at one place one number, and leaves out triangles that come again: bodies share the wall between them.
triangle_surface join(const triangle_surface &loose)
{
    triangle_surface joined;
    // Points are one when their coordinates are equal, without a tolerance. Whole numbers from
    // add_box meet this, rounded ones may not.
    std::map<std::array<double, 3>, int32_t> numbers;
    // As a set of corners a triangle is the same in either sense. The two copies of a shared wall
    // look in opposite directions and are still recognised.
    std::set<std::set<int32_t>> known;
    for (std::array<int32_t, 3> t : loose.triangles) {
        for (int32_t &corner : t) {
            const vec3 &p = loose.points[static_cast<size_t>(corner) - 1];
            // The number offered is the next free one, from 1. If the place is known, insert keeps
            // the old entry and found gives its number.
            const auto [found, added] =
                numbers.insert({{p.x, p.y, p.z}, static_cast<int32_t>(joined.points.size()) + 1});
            if (added)
                joined.points.push_back(p);
            corner = found->second;
        }
        if (known.insert({t.begin(), t.end()}).second)
            joined.triangles.push_back(t);
    }
    return joined;
}

// Contacts and the air between bodies are no thin walls, whatever the bodies are like.
TEST(proximity, bodies_that_touch)
{
    const auto add = [](triangle_surface &all, const triangle_surface &other) {
        // Taken before the points are added, since it is what the corners of the other surface
        // must be moved by. Points at one place stay apart here, unlike in join().
        const int32_t first = static_cast<int32_t>(all.points.size());
        all.points.insert(all.points.end(), other.points.begin(), other.points.end());
        for (const auto &[a, b, c] : other.triangles)
            all.triangles.push_back({a + first, b + first, c + first});
    };
    triangle_surface turned, beside_joined, in_a_hole, in_a_cavity;
    turned.add_box({0, 0, 0}, {4, 4, 4}, 4, 4, 4);
    // The small box stands on the large one, but three divisions against four give their meshes
    // different points in the contact.
    turned.add_box({1, 1, 4}, {3, 3, 6}, 3, 3, 3);
    // Turns both boxes by 0.3 radians about the y axis, so that no wall but those across y lies
    // along the axes.
    for (vec3 &p : turned.points)
        p = {std::cos(0.3) * p.x - std::sin(0.3) * p.z, p.y, std::sin(0.3) * p.x + std::cos(0.3) * p.z};

    beside_joined.add_box({0, 0, 0}, {2, 2, 2}, 2, 2, 2);
    beside_joined.add_box({2, 0, 0}, {4, 2, 2}, 2, 2, 2);
    beside_joined = join(beside_joined);
    // Stands 0.05 above the joined boxes and is 1.95 high. The answer must be that height and not
    // the gap.
    beside_joined.add_box({0, 0, 2.05}, {4, 2, 4}, 4, 2, 2);

    in_a_cavity = ball_of(5, 20); // whose facets and those of the ball inside reach into each other
    add(in_a_cavity, ball_of(2, 10));
    // Copied before the inner ball is added, so both cases start from the same shell.
    in_a_hole = in_a_cavity;
    add(in_a_cavity, ball_of(2, 7));
    add(in_a_hole, ball_of(1.95, 7));

    // The shell is 5 - 2 = 3 thick at its points and a little less between them, as the facets of
    // the outer ball are flat. Gaps and contacts would give 0.05 or less, far outside the
    // tolerance.
    const struct {
        const char *what;
        const triangle_surface &surface;
        double thinnest;
    } cases[] = {{"turned", turned, 2},
                 {"beside joined bodies", beside_joined, 1.95},
                 {"in a cavity that fits", in_a_cavity, 2.9},
                 {"in a larger one", in_a_hole, 2.9}};
    for (const auto &c : cases) {
        const std::vector<double> sizes = sizes_of(c.surface);
        EXPECT_NEAR(*std::min_element(sizes.begin(), sizes.end()), c.thinnest, 0.1) << c.what;
    }
}

TEST(proximity, layers_grow_towards_the_middle)
{
    triangle_surface plate;
    plate.add_box({0, 0, 0}, {10, 10, 1}, 4, 4, 1);
    // Thickness over size, for a gradation of 1.2. Layers grow from both walls: 1 + 1.2 + 1 = 3.2
    // for three, 1 + 1.2 + 1.44 + 1.2 + 1 = 5.84 for five. With no layer the size is 1.2 times the
    // thickness.
    const double factors[] = {1 / 1.2, 1, 2, 3.2, 4.4, 5.84};
    for (int layers = 0; layers <= 5; layers++)
        expect_all(searched(plate, layers).sizes(), 0, 50, 1 / factors[layers]);
}

// A ball with random bumps: what looks back at a vertex lies beyond 120 degrees. Neither threads nor a bound on the
// sizes that are of use change anything below it.
TEST(proximity, finds_the_other_side_of_a_ball)
{
    triangle_surface ball = ball_of(1, 12);
    std::mt19937 random(5);
    for (vec3 &p : ball.points)
        p = (1 + 0.01 * std::uniform_real_distribution<>()(random)) * p;
    searched one(ball), several(ball), bounded(ball);
    several.session->params.thread_count = 8;
    const std::vector<double> found = one.sizes();
    // Equal to the last bit, not just close: the number of threads may not show in the result.
    EXPECT_EQ(several.sizes(), found);
    // Just below the square root of 3, about 1.732, so that the bumps can put sizes on either side
    // of it.
    constexpr double bound = 1.7;
    // One more than there are vertices, because these are numbered from 1.
    ASSERT_EQ(bounded.session->params.largest_sizes.resize(static_cast<int>(found.size()) + 1), 0);
    bounded.session->params.largest_sizes.fill(bound);
    const std::vector<double> near = bounded.sizes();
    for (size_t i = 0; i < found.size(); i++) {
        // A point 120 degrees round a ball of radius 1 is 2 * sin(60 degrees) = 1.732 away in a
        // straight line.
        EXPECT_NEAR(found[i], std::sqrt(3), 0.15) << i;
        // Below the bound nothing may change. Above it the search need not find the same wall, but
        // it may not report a nearer one either.
        EXPECT_TRUE(found[i] < bound ? near[i] == found[i] : near[i] >= 2) << i;
    }
}

TEST(proximity, parameters)
{
    context_owner owner;
    message_texts texts;
    orvel_context_set_message_callback(owner.context, keep_text, &texts);
    prox_session &session = *prox_session_new(owner.context);
    const struct {
        const char *key, *value;
        int answer;
        const char *text; // the last one sent
    } cases[] = {
        {"nb_layers", "3", 0, ""},
        {"verbosity", "2", 0, ""},
        {"holes", "-1", -1, "OV-PROX3D: holes ('holes') '-1' out of range (holes must be 0 or 1)\n"},
        {"holes", "x", -1, "OV-PROX3D: holes ('holes') invalid value 'x' (errno=22: Invalid argument)\n"},
        {"zones", "1", -1, "OV-PROX3D: unknown parameter 'zones'\n"},
        {"gradation", "3.0", 0,
         "OV-PROX3D: gradation ('gradation') '3.0' out of range ([1/e;e] is the valid range, with e=2.71828)\n"},
        {"debug", "3", 0, "OV-PROX3D: [debug3] debug ('debug') := 3\n"},
    };
    for (const auto &c : cases) {
        // An empty text goes in first, so that back() has something to return when no message
        // comes, and silence compares equal to "".
        texts = {""};
        EXPECT_EQ(prox_session_set_param(session, c.key, c.value), c.answer) << c.key;
        EXPECT_EQ(texts.back(), c.text);
    }
    EXPECT_EQ(session.params.layers, 3);
    EXPECT_EQ(session.params.verbose, 2);
    // Both attempts to set holes were refused and left the value at 1.
    EXPECT_EQ(session.params.holes, 1);
    // A gradation outside the range named in the message is reported but still taken.
    EXPECT_EQ(session.params.gradation, 3);
    double size = 0;
    // Nothing was computed in this session, so asking for a size must fail with a message.
    EXPECT_EQ(prox_session_get_vertex_size(session, 1, size), -1);
    EXPECT_EQ(texts.back(), "OV-PROX3D: proximity not computed yet\n");
}

TEST(proximity, survives_exhausted_memory)
{
    triangle_surface plate;
    plate.add_box({0, 0, 0}, {1, 1, 0.1}, 3, 3, 1);
    searched at(plate);
    testing::internal::CaptureStdout(); // some failures are told there, others on the error stream
    testing::internal::CaptureStderr();
    // The same session is used for every attempt, so a failed one must leave it fit to be computed
    // again.
    every_allocation_fails_in_turn([&] { return orvel_proximity_compute(*at.session); });
    // Fetching the text also ends the capture. The text itself is dropped.
    testing::internal::GetCapturedStdout();
    testing::internal::GetCapturedStderr();
}

} // namespace
