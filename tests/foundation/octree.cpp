// Nearest entities against a search of all of them.
#include "foundation/octree.h"
#include "foundation/geometry.h"
#include "foundation/hash.h"
#include "support/allocation.h"

#include <random>
#include <thread>
#include <vector>

// Builds octrees over points, edges, triangles, quadrangles and tetrahedra and compares the
// nearest entity they report with a plain search or with distances worked out by hand. The input
// goes in as arrays of count, address and stride that point into the test's own vectors, so these
// must stay in place while the arrays are used. A query takes a kind, a point, a distance limit
// where 0 means none, an optional filter with its data, and the number of the calling thread.
// Entities are numbered from the base given with the mesh, 0 or 1.
template <class record> static octree_array array_of(const std::vector<record> &all)
{
    // The stride is what lets bare vec3 points and point_record, whose coordinates come first, be
    // read in the same way.
    return {static_cast<int>(all.size()), all.data(), sizeof(record)};
}

struct point_record { // with something behind the coordinates
    vec3 xyz;
    int other;
};

// Entities of every kind between random points: small ones, and some that reach far or have hardly any area.
struct random_mesh {
    std::mt19937 random{5};
    std::vector<point_record> points;
    std::vector<int_pair> edges;
    std::vector<int_triple> triangles;
    std::vector<int_quad> quadrangles, tetrahedra;

    // Each group of four points gives one edge, triangle, quadrangle and tetrahedron, so n = 10000
    // makes 2500 of each.
    explicit random_mesh(int n)
    {
        std::uniform_real_distribution<double> at(0, 1);
        for (int i = 0; i < n; i += 4) {
            const vec3 p{at(random), at(random), at(random)};
            // Since i goes in steps of 4, one group in 25 is large, and one in four has its third
            // point almost on top of the first.
            const double size = i % 100 ? 0.03 : 0.5, width = i % 16 ? size : 1e-5 * size;
            points.push_back({p, 0});
            points.push_back({p + vec3{size * at(random), size * at(random), 0}, 0});
            points.push_back({p + vec3{0, width * at(random), width * at(random)}, 0});
            points.push_back({p + vec3{-size * at(random), 0, size * at(random)}, 0});
            edges.push_back({i, i + 1});
            triangles.push_back({i, i + 1, i + 2});
            quadrangles.push_back({i, i + 1, i + 2, i + 3});
            tetrahedra.push_back({i, i + 1, i + 2, i + 3});
        }
    }

    // The arrays point into the members, so the result must not be used after this object is gone.
    octree_mesh mesh() const
    {
        return {array_of(points), array_of(edges), array_of(triangles), array_of(quadrangles), array_of(tetrahedra), 0};
    }

    vec3 point() { return {coordinate(random), coordinate(random), coordinate(random)}; }
    std::uniform_real_distribution<double> coordinate{-0.3, 1.3}; // also outside
};

// From the foot of the perpendicular when that lies in the triangle, else from the sides.
static double triangle_distance(const vec3 &p, const vec3 &a, const vec3 &b, const vec3 &c)
{
    // Writes the foot as a + s * ab + t * ac and solves the two equations that make its offset
    // from p perpendicular to ab and ac. Without area the determinant is 0, and the infinite or
    // NaN values that follow fail the test below, which leaves the sides.
    const vec3 ab = b - a, ac = c - a;
    const double g11 = dot(ab, ab), g12 = dot(ab, ac), g22 = dot(ac, ac), h1 = dot(ab, p - a), h2 = dot(ac, p - a);
    const double determinant = g11 * g22 - g12 * g12;
    const double s = (h1 * g22 - h2 * g12) / determinant, t = (h2 * g11 - h1 * g12) / determinant;
    if (s >= 0 && t >= 0 && s + t <= 1)
        return length(a + s * ab + t * ac - p);
    double where;
    return std::sqrt(std::min({point_segment_dist2(p, a, b, where), point_segment_dist2(p, b, c, where),
                               point_segment_dist2(p, c, a, where)}));
}

TEST(octree, agrees_with_a_search_of_all_entities_from_many_threads)
{
    random_mesh all(10000);
    constexpr int threads = 8, queries = 200;
    const owned<octree> tree = octree_new(all.mesh(), threads);
    ASSERT_TRUE(tree);
    EXPECT_EQ(tree->cells_a_side, 4);

    std::vector<vec3> points;
    for (int i = 0; i < queries; i++)
        points.push_back(all.point());
    struct answer {
        int number;
        double distance;
    };
    // One slot for each of the five kinds at each point. Thread t writes only slots t, t + 8, t +
    // 16 and so on, so no lock is needed: slot 13 belongs to thread 5 and asks for kind 4 at point
    // 2.
    std::vector<answer> answers(queries * 5);
    std::vector<std::thread> workers;
    for (int t = 0; t < threads; t++)
        workers.emplace_back([&, t] {
            for (int i = t; i < queries * 5; i += threads) {
                const octree_kind kind = static_cast<octree_kind>(i % 5 + 1);
                answers[i].number =
                    octree_get_nearest(*tree, kind, points[i / 5], answers[i].distance, 0, nullptr, nullptr, t);
            }
        });
    // The answers may be read only once all threads have ended.
    for (std::thread &worker : workers)
        worker.join();

    const auto p = [&all](int i) { return all.points[i].xyz; };
    for (int i = 0; i < queries; i++) {
        const vec3 &q = points[i];
        const answer *found = &answers[i * 5];
        double nearest[5];
        std::fill(nearest, nearest + 5, 1e9);
        double t;
        for (const point_record &v : all.points)
            nearest[0] = std::min(nearest[0], length(v.xyz - q));
        for (const int_pair &e : all.edges)
            nearest[1] = std::min(nearest[1], std::sqrt(point_segment_dist2(q, p(e.a), p(e.b), t)));
        EXPECT_NEAR(found[0].distance, nearest[0], 1e-12);
        // The number is checked through its distance and not compared directly, so that either of
        // two equally near points will do.
        EXPECT_NEAR(found[0].distance, length(p(found[0].number) - q), 1e-12);
        EXPECT_NEAR(found[1].distance, nearest[1], 1e-12);
        // A quadrangle is measured as two triangles that share the side from a to c. The first has
        // the same corners as the triangle made from that group, so nearest[2] serves both kinds.
        for (const int_quad &f : all.quadrangles) {
            nearest[2] = std::min(nearest[2], triangle_distance(q, p(f.a), p(f.b), p(f.c)));
            nearest[3] = std::min(nearest[3], triangle_distance(q, p(f.a), p(f.c), p(f.d)));
        }
        nearest[3] = std::min(nearest[3], nearest[2]);
        EXPECT_NEAR(found[2].distance, nearest[2], 1e-9);
        EXPECT_NEAR(found[3].distance, nearest[3], 1e-9);
        // Every point is a corner of some tetrahedron, so the nearest point is an upper bound for
        // the distance.
        EXPECT_LE(found[4].distance, found[0].distance); // a corner, or inside
    }
}

TEST(octree, measures_to_the_nearest_point_of_a_triangle)
{
    const std::vector<vec3> points{{0, 0, 0}, {100, 0, 0}, {0, 0.01, 0}, {0, 0, 9}};
    const std::vector<int_triple> needle{{1, 2, 3}}, flat{{1, 2, 2}};
    const std::vector<int_quad> tetrahedron{{1, 2, 3, 4}};
    const owned<octree> tree = octree_new({array_of(points), {}, array_of(needle), {}, array_of(tetrahedron), 1}, 1);
    ASSERT_TRUE(tree);
    double d;
    EXPECT_EQ(octree_get_nearest(*tree, octree_triangle, {50, 1, 0}, d, 0, nullptr, nullptr, 0), 1);
    // At x = 50 the long side has y = 0.005, which leaves 1 - 0.005. The nearest corner is about
    // 50 away, so measuring to corners alone would fail here.
    EXPECT_NEAR(d, 0.995, 1e-6);
    EXPECT_EQ(octree_get_nearest(*tree, octree_triangle, {200, 0, 0}, d, 0, nullptr, nullptr, 0), 1);
    EXPECT_EQ(d, 100);
    // Inside the tetrahedron, as 1 / 100 + 0.001 / 0.01 + 1 / 9 is about 0.22 and thus below 1, so
    // the distance is 0.
    EXPECT_EQ(octree_get_nearest(*tree, octree_tetrahedron, {1, 0.001, 1}, d, 0, nullptr, nullptr, 0), 1);
    EXPECT_EQ(d, 0);
    // Two corners coincide, so the triangle is never an answer, even for a point at its corner.
    // With a base of 1, the result 0 can only mean none.
    const owned<octree> no_area = octree_new({array_of(points), {}, array_of(flat), {}, {}, 1}, 1);
    EXPECT_EQ(octree_get_nearest(*no_area, octree_triangle, {0, 0, 0}, d, 0, nullptr, nullptr, 0), 0);
}

TEST(octree, respects_limit_filter_and_thread)
{
    random_mesh all(3000);
    const owned<octree> tree = octree_new(all.mesh(), 2);
    ASSERT_TRUE(tree);
    // A result other than zero lets the entity through; the pointer handed to the query arrives as
    // the first argument.
    const octree_filter above = [](void *number, int i) { return static_cast<int>(i > *static_cast<int *>(number)); };
    int limit = 2000;
    double d, expected = 1e9;
    int nearest = 0;
    const vec3 p{0.5, 0.5, 0.5};
    for (int i = limit + 1; i < 3000; i++) {
        if (length(all.points[i].xyz - p) < expected) {
            expected = length(all.points[i].xyz - p);
            nearest = i;
        }
    }
    EXPECT_EQ(octree_get_nearest(*tree, octree_vertex, p, d, 0, above, &limit, 1), nearest);
    EXPECT_EQ(d, expected);
    // A limit just above the true distance must not hide the answer.
    EXPECT_EQ(octree_get_nearest(*tree, octree_vertex, p, d, 1.001 * expected, above, &limit, 1), nearest);
    // The assignment takes effect before the call, and no point has a number above 5000. With
    // nothing found, the distance comes back as the limit; with a base of 0 this matters, since 0
    // is also the number of the first entity.
    EXPECT_EQ(octree_get_nearest(*tree, octree_vertex, p, d, 0.1, above, &(limit = 5000), 1), 0);
    EXPECT_EQ(d, 0.1);
    EXPECT_EQ(octree_get_nearest(*tree, octree_triangle, {9, 9, 9}, d, 0.7, nullptr, nullptr, 1), 0);
    EXPECT_EQ(d, 0.7);
    // The tree was made for 2 threads, numbered 0 and 1, so number 2 gets no answer.
    EXPECT_EQ(octree_get_nearest(*tree, octree_vertex, p, d, 0.9, nullptr, nullptr, 2), 0);
    EXPECT_EQ(d, 0.9);
    EXPECT_EQ(octree_get_nearest(*tree, octree_vertex, {NAN, 0, 0}, d, 0, nullptr, nullptr, 0), 0);
}

TEST(octree, stays_small_when_entities_lie_on_one_another)
{
    // All at one point, alone and beside others; then a stack of sheets that no octant can part.
    for (const double side : {0.0, 1.0}) {
        // With side 0 the points span no volume at all; with side 1 a single one lies apart. The
        // query is at distance 1 from the nearest point in both cases.
        std::vector<vec3> points(10000, {1, 1, 1});
        points.back().x += side;
        const owned<octree> tree = octree_new({array_of(points), {}, {}, {}, {}, 0}, 1);
        ASSERT_TRUE(tree);
        double d;
        EXPECT_GT(octree_get_nearest(*tree, octree_vertex, {2 + side, 1, 1}, d, 0, nullptr, nullptr, 0), -1);
        EXPECT_DOUBLE_EQ(d, 1);
        // Far fewer octants than the 10000 points: splitting has to end although the points at one
        // place can never be parted.
        EXPECT_LT(tree->octants.count, 1000);
    }
    const std::vector<vec3> corners{{0, 0, 0}, {1, 0, 0}, {0, 1, 0.1}};
    const std::vector<int_triple> sheets(200, {0, 1, 2});
    const owned<octree> tree = octree_new({array_of(corners), {}, array_of(sheets), {}, {}, 0}, 1);
    ASSERT_TRUE(tree);
    double d;
    // The sheets lie in the plane z = 0.1 y, and the query is 1.03 - 0.03 = 1 above it along z,
    // which makes 1 / sqrt(1.01) at right angles. All 200 are equally near, and the first is
    // expected.
    EXPECT_EQ(octree_get_nearest(*tree, octree_triangle, {0.3, 0.3, 1.03}, d, 0, nullptr, nullptr, 0), 0);
    EXPECT_NEAR(d, 1 / std::sqrt(1.01), 1e-12);
    EXPECT_LT(tree->items.count, 200 * 600);
}

TEST(octree, is_none_when_it_cannot_be_built)
{
    const std::vector<vec3> points{{0, 0, 0}};
    // A mesh without points gives no tree, and neither does a base of 2.
    EXPECT_FALSE(octree_new({}, 1));
    EXPECT_FALSE(octree_new({array_of(points), {}, {}, {}, {}, 2}, 1));
    // Made outside the lambda, so that the allocations inside it are those of the tree and not of
    // the mesh.
    const random_mesh all(4000);
    every_allocation_fails_in_turn([&all] {
        owned<octree> tree = octree_new(all.mesh(), 3);
        if (!tree)
            return status_no_memory;
        // Freeing takes the tree over and returns a size, here more than one int for each of the
        // 4000 points.
        EXPECT_GT(octree_free(std::move(tree)), 4000 * sizeof(int));
        return status_ok;
    });
}
