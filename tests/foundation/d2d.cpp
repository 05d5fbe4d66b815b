// The plane triangulation: points inserted whatever their places, edges that must be there, random edits.
#include "foundation/d2d.h"
#include "foundation/geometry.h"
#include "support/allocation.h"

#include <functional>
#include <random>
#include <vector>

using points = std::vector<vec2>;
// The caller's box is scaled into a square of 10000 by 10000, and the coordinates in `vertices`
// are in that square.
constexpr double box_area = 1e8;

// Triangles that are not deleted.
static int live_count(const d2d &d)
{
    // A deleted triangle stays in the array with 0 as its first vertex until the triangles are
    // compacted.
    int count = 0;
    for (const d2d_triangle &t : d.triangles)
        count += t.vertices[0] != 0;
    return count;
}

// The triangles cover the box without a gap or an overlap, neighbours agree, and what the table calls recovered is
// there.
static void expect_valid(const d2d &d)
{
    // Counts the four corners of the box too, as they have numbers 1 to 4. A rejected vertex has
    // triangle 0 and is left out.
    int inserted = 0;
    for (int v = 1; v < d.vertices.count; v++) {
        const int t = d.vertices[v].triangle;
        inserted += t != 0;
        if (t) {
            const int *corners = d.triangles[t].vertices;
            ASSERT_TRUE(corners[0] == v || corners[1] == v || corners[2] == v) << "vertex " << v;
        }
    }
    // A square with k vertices inside has 2k + 2 triangles. With the corners counted, k = inserted
    // - 4, which gives 2 * inserted - 6: 2 for the empty box, 4002 for 2000 points.
    ASSERT_EQ(live_count(d), 2 * inserted - 6);
    double area = 0;
    // Entry 0 means no triangle, so the real ones begin at 1.
    for (int i = 1; i < d.triangles.count; i++) {
        const d2d_triangle &t = d.triangles[i];
        if (!t.vertices[0])
            continue;
        const auto at = [&](int k) { return d.vertices[t.vertices[k % 3]].uv; };
        const double own = triangle_signed_area_2d(at(0), at(1), at(2));
        // Corners run counterclockwise. As no area is negative, a sum equal to the box also rules
        // out overlaps.
        ASSERT_GT(own, 0) << "triangle " << i;
        area += own;
        for (int k = 0; k < 3; k++) {
            const d2d_triangle &n = d.triangles[t.neighbours[k]];
            // A side on the border of the box has neighbour 0 and starts with its one match; any
            // other side has to find it in the loop.
            int matches = t.neighbours[k] == 0;
            // Side k lies opposite corner k. The neighbour must point back, run along the side in
            // the opposite direction and carry the same mark.
            for (int j = 0; j < 3; j++)
                matches += n.neighbours[j] == i && n.vertices[(j + 1) % 3] == t.vertices[(k + 2) % 3] &&
                           n.vertices[(j + 2) % 3] == t.vertices[(k + 1) % 3] && n.marks[j] == t.marks[k];
            ASSERT_EQ(matches, 1) << "triangle " << i;
        }
    }
    ASSERT_NEAR(area, box_area, 1e-2);
    // A balance: each recovered edge takes off 2, and each marked side of a triangle adds 1. It
    // ends at zero only if both triangles beside every recovered edge are marked.
    int sides = 0;
    for (int id = 1; id <= d.edges.count(); id++)
        sides -= d.edges.value(id).flags & d2d_edge_recovered ? 2 : 0;
    for (const d2d_triangle &t : d.triangles) {
        for (int k = 0; k < 3; k++) {
            if (!t.vertices[0] || t.marks[k] == d2d_mark_free)
                continue;
            const int_pair ends{t.vertices[(k + 1) % 3], t.vertices[(k + 2) % 3]};
            // The two triangles at an edge see its ends in opposite order, and the lookup has to
            // find the one entry for both.
            const int id = hash_find(d.edges, ends);
            ASSERT_GT(id, 0) << "edge " << ends.a << " " << ends.b;
            // The flags must be exactly these, so a soft mark without the soft flag fails, and so
            // does the reverse.
            ASSERT_EQ(d.edges.value(id).flags, d2d_edge_recovered | (t.marks[k] == d2d_mark_soft ? d2d_edge_soft : 0));
            sides++;
        }
    }
    ASSERT_EQ(sides, 0);
}

// Point i of the list becomes vertex i + 5, after the corners of the box. The box has to be set
// before the vertices, as it decides their scale. A failure of any step gives null, which callers
// check; rejected vertices are no failure.
static owned<d2d> triangulation(const points &all, const vec2 &low = {0, 0}, const vec2 &high = {1, 1})
{
    owned<d2d> d = d2d_new(static_cast<int>(all.size()), 10, 10, nullptr, nullptr);
    if (!d || d2d_set_box(*d, low, high) != 0)
        return nullptr;
    for (size_t i = 0; i < all.size(); i++)
        if (d2d_set_vertex(*d, static_cast<int>(i) + 5, all[i], nullptr) != 0)
            return nullptr;
    return d2d_insert_vertices(*d) == 0 ? std::move(d) : nullptr;
}

// The same seed repeats the same points. The braces fix the order of the two draws, x before y.
static points random_points(int n, int seed)
{
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> at(0, 1);
    points all;
    for (int i = 0; i < n; i++)
        all.push_back({at(random), at(random)});
    return all;
}

// Only enters the edge in the table; `d2d_recover_edges` has to bring it into the triangulation.
static void add_edge(d2d &d, int a, int b, int flags = 0)
{
    ASSERT_GT(hash_insert(d.edges, {a, b}, {flags, {}}), 0);
}

// Vertices first, first + 1 ... last and back to the first.
static void add_ring(d2d &d, int first, int last)
{
    for (int v = first; v <= last; v++)
        add_edge(d, v, v == last ? first : v + 1);
}

// Takes the point in the caller's units. If the search fails, the test fails and the answer stays
// false.
static bool is_inside(d2d &d, const vec2 &uv)
{
    bool inside = false;
    EXPECT_EQ(tri_locate(d, uv, inside), 0);
    return inside;
}

// Of the triangles that are not exterior, in the caller's units.
static double interior_area(const d2d &d, int &count)
{
    double area = 0;
    count = 0;
    for (const d2d_triangle &t : d.triangles) {
        // Exterior triangles are flagged, not deleted, so they still belong to the cover of the
        // box that `expect_valid` checks.
        if (!t.vertices[0] || t.exterior)
            continue;
        area += triangle_signed_area_2d(d.vertices[t.vertices[0]].uv, d.vertices[t.vertices[1]].uv,
                                        d.vertices[t.vertices[2]].uv);
        count++;
    }
    // The two axes have scales of their own, so the area is divided by both.
    return area / (d.scale.x * d.scale.y);
}

// `turn` is a part of the full circle: 0.25 is the point straight above the centre.
static vec2 on_circle(const vec2 &centre, double radius, double turn)
{
    return centre + radius * vec2{std::cos(2 * M_PI * turn), std::sin(2 * M_PI * turn)};
}

// ---- Insertion ----

TEST(d2d, triangulates_random_points_by_delaunay)
{
    const owned<d2d> d = triangulation(random_points(2000, 1));
    ASSERT_TRUE(d);
    EXPECT_EQ(d->rejected_vertices.count, 0);
    // 2 * 2000 + 2.
    EXPECT_EQ(d->triangle_count(), 4002);
    expect_valid(*d);
    int inner = 0, empty = 0;
    for (int i = 1; i < d->triangles.count; i++) {
        const int *v = d->triangles[i].vertices;
        // Triangles at a corner of the box are not judged, nor do the corners count as points
        // below.
        if (std::min({v[0], v[1], v[2]}) < 5)
            continue;
        const vec2 a = d->vertices[v[0]].uv, b = d->vertices[v[1]].uv - a, c = d->vertices[v[2]].uv - a;
        // The centre of the circle through the corners, relative to a. For b = (2, 0) and c = (0,
        // 2) it is (8, 8) / 8 = (1, 1).
        const vec2 centre =
            vec2{c.y * length2(b) - b.y * length2(c), b.x * length2(c) - c.x * length2(b)} / (2 * cross(b, c));
        bool is_empty = true;
        // The triangle's own corners lie on the circle, so without the small slack rounding would
        // make them count as inside.
        for (int p = 5; p < d->vertices.count; p++)
            is_empty &= length2(d->vertices[p].uv - a - centre) > (1 - 1e-9) * length2(centre);
        inner++;
        empty += is_empty;
    }
    // A small part may fail the test of the empty circle, but not more than one in a hundred.
    EXPECT_GT(empty, 0.99 * inner);
}

TEST(d2d, copes_with_points_in_every_bad_position)
{
    struct {
        const char *name;
        int rejected; // -1: any number
        std::function<vec2(int i, const points &random)> at;
    } const cases[] = {
        {"grid", 0,
         [](int i, const points &) {
             // The first division is between integers: i = 123 gives column 2 and row 23, the
             // point (2/49, 23/49).
             return vec2{i / 50 / 49.0, i % 50 / 49.0};
         }},
        {"circle", 0,
         [](int i, const points &) {
             return on_circle({0.5, 0.5}, 0.5, i / 2500.0);
         }},
        {"circles", 0,
         [](int i, const points &) {
             // Fifty circles about one centre with fifty points each: i = 123 lies on radius 0.24,
             // 2/50 of a turn round.
             return on_circle({0.5, 0.5}, 0.01 * (1 + i % 50), i / 50 / 50.0);
         }},
        {"line", 0,
         [](int i, const points &) {
             return vec2{i / 2500.0, i / 7500.0};
         }},
        {"all twice", 1250, [](int i, const points &random) { return random[i / 2]; }},
        {"all nearly twice", -1, [](int i, const points &random) { return random[i / 2] + 1e-9 * random[i]; }},
        {"one point", 2499,
         [](int, const points &) {
             // The first is inserted, and the other 2499 are rejected as its doubles.
             return vec2{0.3, 0.3};
         }},
        {"flat strip", -1,
         [](int i, const points &random) {
             // The box is still the unit square, so the scaling doesn't widen the strip.
             return vec2{random[i].x, 1e-7 * random[i].y};
         }},
        {"far outside the box", -1, [](int i, const points &random) { return 3 * random[i]; }},
        {"not a number", 2500,
         [](int, const points &) {
             // A coordinate that is not a number leads to a rejected vertex, not to a failed call.
             return vec2{NAN, 0};
         }},
    };
    const points random = random_points(2500, 2);
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        points all;
        for (int i = 0; i < 2500; i++)
            all.push_back(c.at(i, random));
        const owned<d2d> d = triangulation(all);
        // Even where all points are rejected there must be a triangulation, that of the empty box.
        ASSERT_TRUE(d);
        if (c.rejected >= 0) {
            EXPECT_EQ(d->rejected_vertices.count, c.rejected);
        }
        expect_valid(*d);
        // The search below goes through all vertices, so only every fiftieth rejection is checked.
        for (int i = 0; i < d->rejected_vertices.count; i += 50) {
            const auto [v, nearest] = d->rejected_vertices[i];
            const vec2 p = d->vertices[v].uv;
            int expected = 0;
            // For a NaN p.x == p.x is false, the loop doesn't run and 0 is expected, meaning no
            // nearest vertex.
            for (int w = 1; w < d->vertices.count && p.x == p.x; w++)
                if (d->vertices[w].triangle &&
                    (!expected || length2(d->vertices[w].uv - p) < length2(d->vertices[expected].uv - p)))
                    expected = w;
            // The strict comparison above keeps the lowest number if two vertices are equally
            // near.
            EXPECT_EQ(nearest, expected);
        }
    }
}

TEST(d2d, maps_the_box_and_asks_for_xyz)
{
    // Fails with 7 beyond the u that `data` points to, so the test can tell whether the callback's
    // own status comes back.
    const orvel_cad_surface_fn saddle = [](const double uv[2], double xyz[3], double *, double *, double *, double *,
                                           double *, void *data) {
        xyz[0] = uv[0];
        xyz[1] = uv[1];
        xyz[2] = uv[0] * uv[1];
        return uv[0] > *static_cast<double *>(data) ? 7 : 0;
    };
    double end = 5;
    const owned<d2d> d = d2d_new(3, 0, 0, saddle, &end);
    ASSERT_TRUE(d);
    ASSERT_EQ(d2d_set_box(*d, {2, 3}, {4, 3.5}), 0);
    ASSERT_EQ(d2d_insert_vertices(*d), 0); // nothing
    EXPECT_EQ(d->triangle_count(), 2);
    ASSERT_EQ(d2d_set_vertex(*d, 5, {3, 3.25}, nullptr), 0);
    // The middle of the box from (2, 3) to (4, 3.5) lands in the middle of the square, though the
    // sides differ in length.
    EXPECT_NEAR(d->vertices[5].uv.x, 5000, 1e-9);
    EXPECT_NEAR(d->vertices[5].uv.y, 5000, 1e-9);
    // 3 * 3.25: the surface is asked in the caller's units, not in the scaled ones.
    EXPECT_EQ(d->vertices[5].xyz.z, 9.75);
    const vec3 own{1, 2, 3};
    // A point given by the caller goes before the surface, which would give z = 6.
    ASSERT_EQ(d2d_set_vertex(*d, 6, {2, 3}, &own), 0);
    EXPECT_EQ(d->vertices[6].xyz.z, 3);
    // The given box takes up 1 / 2.22 of the square on either side of its middle, scaled to half
    // the width: u = 2 lands near 2747.7, well away from the border.
    EXPECT_NEAR(d->vertices[6].uv.x, 5000 - 5000 / 2.22, 1e-9);
    EXPECT_EQ(d2d_set_vertex(*d, 7, {6, 3}, nullptr), 7);
    ASSERT_EQ(d2d_insert_vertices(*d), 0);
    EXPECT_EQ(d2d_set_vertex(*d, 5, {2.5, 3}, nullptr), -1); // in the triangulation already
    // Number 2 is a corner of the box and can't be set.
    EXPECT_EQ(d2d_set_vertex(*d, 2, {2.5, 3}, nullptr), -1);
    expect_valid(*d);
}

// ---- Constrained edges ----

TEST(d2d, tells_the_inside_from_holes_and_the_outside)
{
    points all;
    // n points on each side, counterclockwise, and no corner twice. For the first square i = 13
    // lies on the second side, 3/10 along it: (1, 0.3).
    const auto add_square = [&all](double low, double side, int n) {
        const vec2 corners[5] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}};
        for (int i = 0; i < 4 * n; i++)
            all.push_back(vec2{low, low} +
                          side * (corners[i / n] + (i % n / double(n)) * (corners[i / n + 1] - corners[i / n])));
    };
    add_square(0, 1, 10);
    add_square(0.25, 0.5, 5);
    all.push_back({1.2, 0.5}); // end of an edge that dangles outside
    const owned<d2d> d = triangulation(all);
    ASSERT_TRUE(d);
    // Vertices 5 to 44 are the outer square and 45 to 64 the hole. Vertex 20 is (1, 0.5), where
    // the dangling edge begins.
    add_ring(*d, 5, 44);
    add_ring(*d, 45, 64);
    add_edge(*d, 20, 65);
    // Has to come before the exterior is removed, since the recovered edges are what separates
    // inside from outside.
    ASSERT_EQ(d2d_recover_edges(*d), 0);
    EXPECT_EQ(d->rejected_edges.count, 0);
    ASSERT_EQ(d2d_remove_exterior(*d), 0);
    ASSERT_EQ(d2d_compact_triangles(*d), 0);
    expect_valid(*d);
    int count;
    EXPECT_NEAR(interior_area(*d, count), 0.75, 1e-12);
    // A polygon with 60 vertices on its border and one hole has 60 + 2 - 2 triangles. The dangling
    // edge adds none.
    EXPECT_EQ(count, 60);
    const struct {
        vec2 uv;
        bool inside;
    } queries[] = {{{0.1, 0.1}, true},  {{0.5, 0.5}, false}, {{0.5, 0.9}, true},
                   {{1.1, 0.5}, false}, {{0.5, 0}, true},    {{0.5, 0.25}, true}, // on edges of the boundary
                   {{-5, 0.5}, false},  {{1e9, 1e9}, false}, {{NAN, 0.5}, false}};
    for (const auto &q : queries)
        EXPECT_EQ(is_inside(*d, q.uv), q.inside) << q.uv.x << " " << q.uv.y;
}

// An ellipse, a million times as long as it is high.
TEST(d2d, keeps_the_edges_of_a_very_flat_domain)
{
    constexpr int n = 300;
    const vec2 size{1e6, 1};
    points all;
    for (int i = 0; i < n; i++) {
        const vec2 p = on_circle({0.5, 0.5}, 0.4, i / double(n));
        all.push_back({size.x * p.x, size.y * p.y});
    }
    // With the box as flat as the ellipse, the scaling of the two axes makes it round again.
    const owned<d2d> d = triangulation(all, {0, 0}, size);
    ASSERT_TRUE(d);
    add_ring(*d, 5, 4 + n);
    ASSERT_EQ(d2d_recover_edges(*d), 0);
    EXPECT_EQ(d->rejected_vertices.count + d->rejected_edges.count, 0);
    ASSERT_EQ(d2d_remove_exterior(*d), 0);
    for (const vec2 &p : random_points(1000, 9)) {
        const double radius = length(p - vec2{0.5, 0.5});
        // The polygon lies within the circle by up to 0.4 * (1 - cos(pi / 300)), about 2e-5, so
        // points near the radius could go either way and are left out.
        if (std::abs(radius - 0.4) > 1e-3) {
            ASSERT_EQ(is_inside(*d, {size.x * p.x, size.y * p.y}), radius < 0.4) << p.x << " " << p.y;
        }
    }
}

// A constraint that was never recovered goes with its vertex, and the next one with the same number is free of it.
TEST(d2d, leaves_no_constraint_to_a_number)
{
    const owned<d2d> d = triangulation({{0, 0}, {1, 0}, {0.5, 0.5}});
    ASSERT_TRUE(d);
    // The edge is in the table but not recovered, as `d2d_recover_edges` hasn't been called.
    add_edge(*d, 5, 7);
    bool removed = false;
    ASSERT_EQ(d2d_b_remove_vertex(*d, 7, removed), 0);
    ASSERT_TRUE(removed);
    EXPECT_EQ(d->edges.count(), 0);
    // The number is used again at another place. Had the old constraint stayed in the table, the
    // call below would recover an edge that nobody asked for.
    ASSERT_EQ(d2d_set_vertex(*d, 7, {0.5, 0.7}, nullptr), 0);
    ASSERT_EQ(d2d_insert_vertices(*d), 0);
    ASSERT_EQ(d2d_recover_edges(*d), 0);
    expect_valid(*d);
}

TEST(d2d, recovers_long_edges_beside_a_round_hole)
{
    // Nothing but its corners holds a side of the plate, and the hole comes close to all four.
    points all{{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    // Radius 0.49 leaves a gap of 0.01 to the middle of all four sides.
    for (int i = 0; i < 200; i++)
        all.push_back(on_circle({0.5, 0.5}, 0.49, i / 200.0));
    const owned<d2d> d = triangulation(all);
    ASSERT_TRUE(d);
    add_ring(*d, 9, 208);
    add_ring(*d, 5, 8);
    ASSERT_EQ(d2d_recover_edges(*d), 0);
    EXPECT_EQ(d->rejected_edges.count, 0);
    expect_valid(*d);
    ASSERT_EQ(d2d_remove_exterior(*d), 0);
    int count;
    // Half of 200 times the square of the radius times the sine of the angle between neighbours.
    const double hole = 100 * 0.49 * 0.49 * std::sin(2 * M_PI / 200); // a polygon of 200 sides
    EXPECT_NEAR(interior_area(*d, count), 1 - hole, 1e-9);
    // 204 vertices on the border and one hole: 204 + 2 - 2.
    EXPECT_EQ(count, 204);
}

TEST(d2d, names_what_stands_in_the_way_of_an_edge)
{
    points all = random_points(1000, 3);
    // The list begins at vertex 5, so these are vertices 5 to 11. Vertices 5 to 8 span two
    // diagonals that cross, and 10 is the middle between 9 and 11.
    all[0] = {0.1, 0.1};
    all[1] = {0.9, 0.9};
    all[2] = {0.1, 0.9};
    all[3] = {0.9, 0.1};
    all[4] = {0.3, 0.52};
    all[5] = {0.5, 0.62};
    all[6] = {0.7, 0.72};
    const owned<d2d> d = triangulation(all);
    ASSERT_TRUE(d);
    add_edge(*d, 5, 6);
    add_edge(*d, 7, 8);                 // crosses the first
    add_edge(*d, 9, 11, d2d_edge_soft); // through vertex 10
    add_edge(*d, 12, 12);
    // The vertices end at 1004, so this end doesn't exist. Such an edge is reported and doesn't
    // make the call fail.
    add_edge(*d, 13, 4000);
    ASSERT_EQ(d2d_recover_edges(*d), 0);
    expect_valid(*d);
    // The ends, then the obstacle: the two ends of the edge in the way, one vertex and 0, or twice
    // 0 if the edge itself is impossible.
    const int expected[][4] = {{7, 8, 5, 6}, {9, 11, 10, 0}, {12, 12, 0, 0}, {13, 4000, 0, 0}};
    ASSERT_EQ(d->rejected_edges.count, 4);
    for (const auto &e : expected) {
        int found = 0;
        for (const d2d_rejected_edge &r : d->rejected_edges)
            found += r.vertices[0] == e[0] && r.vertices[1] == e[1] &&
                     std::min(r.obstacle[0], r.obstacle[1]) == std::min(e[2], e[3]) &&
                     std::max(r.obstacle[0], r.obstacle[1]) == std::max(e[2], e[3]);
        // The ends must come back in the order they were given, while those of the obstacle may be
        // in either order.
        EXPECT_EQ(found, 1) << e[0];
    }
    // Once the first is free again the second has its way.
    ASSERT_EQ(d2d_b_unconstrain_edge(*d, {6, 5}), 0);
    ASSERT_EQ(d2d_recover_edges(*d), 0);
    // The list is made anew by the call: the edge from 7 to 8 is gone from it and the other three
    // are back.
    EXPECT_EQ(d->rejected_edges.count, 3);
    expect_valid(*d);
}

// ---- Editing ----

TEST(d2d, takes_vertices_away_one_by_one)
{
    const owned<d2d> d = triangulation(random_points(500, 4));
    ASSERT_TRUE(d);
    // From the highest number down, so that the count of vertices falls by one each time.
    for (int v = 504; v > 4; v--) {
        bool removed = false;
        ASSERT_EQ(d2d_b_remove_vertex(*d, v, removed), 0);
        ASSERT_TRUE(removed) << v;
        // Without v there are v - 5 points left in the box: after the first step 499, with 1000
        // triangles.
        ASSERT_EQ(live_count(*d), 2 * (v - 5) + 2);
        ASSERT_EQ(d->vertex_count(), v - 1);
        if (v % 50 == 0)
            expect_valid(*d);
    }
    ASSERT_EQ(d2d_compact_triangles(*d), 0);
    EXPECT_EQ(d->triangle_count(), 2);
    bool removed = false;
    ASSERT_EQ(d2d_b_remove_vertex(*d, 1, removed), 0); // a corner stays
    EXPECT_FALSE(removed);
}

// Random edits of points of a small lattice, in a square of this size.
static void edit_at_random(double size, int &stubborn)
{
    // Starts from the empty box; all vertices come from the steps below.
    const owned<d2d> d = triangulation({});
    ASSERT_TRUE(d);
    std::mt19937 random(6);
    std::uniform_int_distribution<int> cell(0, 20); // many on a line, and many twice
    for (int step = 0; step < 3000; step++) {
        // With nothing but the corners this gives 5, a vertex that doesn't exist, so the calls
        // below meet that case as well.
        const auto any_vertex = [&] { return 5 + static_cast<int>(random() % std::max(d->vertex_count() - 4, 1)); };
        const int a = any_vertex(), b = any_vertex();
        bool removed = false;
        switch (random() % 8) {
        case 0:
        case 1:
        case 2: {
            const int id = d->vertex_count() + 1;
            ASSERT_EQ(d2d_set_vertex(*d, id, {size * cell(random), size * cell(random)}, nullptr), 0);
            ASSERT_EQ(d2d_insert_vertices(*d), 0);
            // The place was taken already. The rejected vertex is removed again, which has to work
            // although it has no triangle.
            if (d->rejected_vertices.count > 0) {
                ASSERT_EQ(d2d_b_remove_vertex(*d, id, removed), 0);
                ASSERT_TRUE(removed);
            }
            break;
        }
        case 3:
        case 4:
        case 5:
            // The ends may be equal, missing or joined already, and the edge may cross others.
            add_edge(*d, a, b, step % 2 ? d2d_edge_soft : 0);
            ASSERT_EQ(d2d_recover_edges(*d), 0);
            // What can't be had leaves the table again. So between steps the table holds only
            // edges that can be recovered, which the last case relies on.
            for (int i = 0; i < d->rejected_edges.count; i++)
                ASSERT_EQ(
                    d2d_b_unconstrain_edge(*d, {d->rejected_edges[i].vertices[0], d->rejected_edges[i].vertices[1]}),
                    0);
            break;
        case 6:
            // An empty table has no key to draw, and the remainder would divide by zero. Keys
            // count from 1.
            if (d->edges.count() > 0) {
                ASSERT_EQ(d2d_b_unconstrain_edge(*d, d->edges.key(1 + static_cast<int>(random() % d->edges.count()))),
                          0);
            }
            break;
        default: {
            const bool exists = a <= d->vertex_count();
            ASSERT_EQ(d2d_b_remove_vertex(*d, a, removed), exists ? 0 : -1);
            if (exists && !removed) { // its constraints hold
                stubborn++;
                // A refused removal must leave the constraints of the vertex as they were, so
                // recovering finds nothing in the way.
                ASSERT_EQ(d2d_recover_edges(*d), 0);
                ASSERT_EQ(d->rejected_edges.count, 0);
            }
        }
        }
        expect_valid(*d);
        // A failed ASSERT in a helper returns from that helper only; without this check the steps
        // would go on with a broken triangulation.
        if (testing::Test::HasFatalFailure())
            FAIL() << "step " << step;
    }
    // Makes sure that the steps have built something and not just undone each other.
    EXPECT_GT(d->vertex_count(), 100);
    EXPECT_GT(d->edges.count(), 20);
    EXPECT_EQ(d2d_report_small_triangles(*d), 0);
}

TEST(d2d, stays_valid_through_any_edits)
{
    int stubborn = 0; // vertices that could not be removed
    // The lattice has 21 points each way, so it spans 20 * 0.05 = 1, the whole box.
    edit_at_random(0.05, stubborn);
    EXPECT_EQ(stubborn, 0);
    // Here it spans 6e-6. The counter goes on from the zero checked above, so what it shows comes
    // from this run.
    edit_at_random(3e-7, stubborn); // near the least size of triangles
    EXPECT_GT(stubborn, 0);
}

TEST(d2d, writes_the_vertices_that_are_left)
{
    const owned<d2d> d = triangulation({{0, 0}, {0.5, 0.2}, {1, 1}});
    ASSERT_TRUE(d);
    add_edge(*d, 5, 7);
    // This edge is to vanish with vertex 6, while the other one stays.
    add_edge(*d, 5, 6);
    bool removed = false;
    ASSERT_EQ(d2d_b_remove_vertex(*d, 6, removed), 0);
    ASSERT_TRUE(removed);
    const std::string file = testing::TempDir() + "d2d.uv.mesh", other = testing::TempDir() + "d2d.xyz.mesh";
    ASSERT_EQ(tri_debug_write(*d, file.c_str(), other.c_str()), 0);
    orvel_context *context = orvel_context_new();
    orvel_mesh *mesh = orvel_mesh_new_in_memory(context);
    ASSERT_EQ(orvel_mesh_read_mesh(mesh, file.c_str()), 0);
    int32_t vertices, edges, triangles, ends[2];
    double xyz[3];
    orvel_mesh_get_vertex_count(mesh, &vertices);
    orvel_mesh_get_edge_count(mesh, &edges);
    orvel_mesh_get_triangle_count(mesh, &triangles);
    orvel_mesh_get_edge_vertices(mesh, 1, ends);
    orvel_mesh_get_vertex_coordinates(mesh, 6, xyz);
    // Four corners and the two points that are left, hence 2 * 2 + 2 = 6 triangles.
    EXPECT_EQ(vertices, 6);
    EXPECT_EQ(edges, 1);
    EXPECT_EQ(triangles, 6);
    // The file has no gap in its numbers: what was vertex 7 is written as 6, and the edge has to
    // follow.
    EXPECT_EQ(ends[1], 6);
    // Written in the caller's units, not in those of the square.
    EXPECT_NEAR(xyz[0], 1, 1e-9);
    orvel_mesh_delete(mesh);
    orvel_context_delete(context);
    EXPECT_NE(tri_debug_write(*d, "/no/such/folder/a.mesh", other.c_str()), 0);
}

TEST(d2d, survives_exhausted_memory)
{
    points all = random_points(60, 7);
    every_allocation_fails_in_turn([&all] {
        // Made within the function, so each call begins from nothing.
        owned<d2d> d = d2d_new(0, 0, 0, nullptr, nullptr);
        if (!d)
            return status_no_memory;
        TRY(d2d_set_box(*d, {0, 0}, {1, 1}));
        for (int i = 0; i < 60; i++)
            TRY(d2d_set_vertex(*d, 5 + i, all[i], nullptr));
        // A lambda of its own, so that a TRY that fails leaves only the edit and the check below
        // still runs.
        const auto edit = [&d] {
            TRY(d2d_insert_vertices(*d));
            for (int i = 0; i < 5; i++)
                TRY(hash_stored(hash_insert(d->edges, {5 + i, 50 + i}, {})));
            TRY(d2d_recover_edges(*d));
            bool removed;
            TRY(d2d_b_remove_vertex(*d, 20, removed));
            TRY(d2d_remove_exterior(*d));
            return d2d_compact_triangles(*d);
        };
        const int status = edit();
        // Whatever step ran out of memory, the triangulation must be whole and not half changed.
        expect_valid(*d);
        return status;
    });
}
