// Triangle optimisation of meshes that were made bad.
#include "front_face.h"

#include "facemesh/in_space/untangle.h"
#include "facemesh/quality.h"
#include "foundation/geometry.h"

#include <random>

// Spoils meshes or sets them hard sizes, runs the optimiser or one of its steps, and measures what
// comes out. The usual path is start_face for the boundary, mesh2d_generate_frontal for the
// inside, in some tests shake to displace free vertices, then mesh2d_optimise_triangles, followed
// by limits on quality, angles, edge lengths or counts. Points up to base_point_count belong to
// box and boundary and have to stay put; those after it are free. A greater quality value means a
// worse triangle, so the worst is the maximum, taken inside the domain.
static double worst_quality(const mesh2d &mesh)
{
    double worst = 0;
    for (int t = 1; t <= mesh.triangle_count; t++)
        if (const int *v = mesh.triangles[t].vertices; in_domain(mesh, mesh.triangles[t])) {
            const vec3 &a = mesh.points[v[0]].xyz, &b = mesh.points[v[1]].xyz, &c = mesh.points[v[2]].xyz;
            worst = std::max(worst, mesh2d_triangle_quality(a, b, c, triangle_area_3d(a, b, c)));
        }
    return worst;
}

// Moves free vertices at random where that turns no triangle over.
static void shake(mesh2d &mesh, double distance)
{
    // A fixed seed, so each run shakes a mesh in the same way.
    std::mt19937 random(1);
    // The generator gives 0 to 2^32 - 1, which the division and the -1 bring to the range from -1
    // up to 1: 3221225472 becomes 1.5 - 1 = 0.5. The scale turns a distance on the face into
    // normalised coordinates.
    const auto either = [&] { return distance * mesh.scale * (random() / 2147483648.0 - 1); };
    buffer<int> ball;
    for (int p = mesh.base_point_count + 1; p <= mesh.point_count; p++) {
        const vec2 uv = mesh.points[p].uv + vec2{either(), either()};
        int ok;
        // The ball is fetched for each vertex, and the check sees the neighbours where earlier
        // moves have put them.
        ASSERT_EQ(mesh2d_vertex_ball(mesh, p, ball), 0);
        ASSERT_EQ(mesh2d_check_vertex_move(mesh, p, uv, ball, ok), 0);
        if (!ok)
            continue;
        mesh.points[p].uv = uv;
        mesh2d_size size;
        // Metric, size and place in space all depend on uv and must follow it, or the optimiser
        // would start from stale values. The metric comes first because it takes the evaluator to
        // uv, where the surface point is then read.
        ASSERT_EQ(mesh2d_metric_at_uv(mesh, mesh.eval, uv, &mesh.metrics[p], size), 0);
        mesh2d_set_size(mesh, p, size);
        ASSERT_EQ(mesh2d_surface_point(mesh.eval, mesh.points[p].xyz), 0);
    }
}

TEST(optimise, mends_a_shaken_mesh)
{
    test_face sphere = sphere_face(0.05, 1.2, -0.5, 0.9), square = square_face(20);
    for (test_face *face : {&square, &sphere}) {
        owned<mesh2d> mesh;
        ASSERT_EQ(start_face(*face, mesh), 0);
        ASSERT_EQ(mesh2d_generate_frontal(*mesh), 0);
        shake(*mesh, 0.05);
        // Both are measured after the shaking, so the gains asked for below refer to the spoilt
        // mesh.
        const double before = worst_quality(*mesh), deviation = measure_face(*mesh).mean_deviation;
        const int base = mesh->base_point_count;
        // More than the four corners of the box, so that the comparison of fixed points covers
        // some of the boundary.
        EXPECT_GT(base, 4);
        std::vector<vec2> fixed;
        for (int p = 1; p <= base; p++)
            fixed.push_back(mesh->points[p].uv);
        ASSERT_EQ(mesh2d_optimise_triangles(*mesh), 0);
        EXPECT_EQ(check_mesh2d(*mesh), "");
        EXPECT_LT(worst_quality(*mesh), 0.5 * before);
        EXPECT_LT(measure_face(*mesh).mean_deviation, 0.7 * deviation);
        // Compared exactly, with no tolerance: a fixed point may not move even by rounding. Points
        // count from 1 and the vector from 0.
        for (int p = 1; p <= base; p++)
            EXPECT_EQ(length(mesh->points[p].uv - fixed[static_cast<size_t>(p - 1)]), 0);
    }
}

// Nothing but the boundary is there at first. What is still too long afterwards lies beside an edge as long, or one of
// the boundary that isn't much shorter.
TEST(long_edges, are_halved_unless_a_longer_one_stays)
{
    constexpr double longest = 1.7;
    // The square has side 1 and the size is 0.05, so 4 edges on a side are 5 sizes long each and a
    // single one is 20. The boundary can't be divided, and near such edges long inner ones may
    // remain.
    const struct long_case {
        int border;     // edges on each side of a square of 20 sizes
        double stretch; // of the metric, along a diagonal
        bool leaves_some;
        double least_angle;
    } cases[] = {{20, 1, false, 25}, {20, 4, false, 5}, {4, 1, true, 25}, {1, 1, true, 40}};
    for (const long_case &c : cases) {
        test_face face = square_face(20);
        face.loops = {rectangle({0, 0}, {1, 1}, c.border, c.border, c.border, c.border)};
        aniso_metric metric;
        metric_set_directions(metric, {M_SQRT1_2, M_SQRT1_2, 0}, {-M_SQRT1_2, M_SQRT1_2, 0});
        // With a stretch of 4 the size is 0.2 along the first diagonal and stays 0.05 along the
        // other.
        metric.sizes[0] = metric.sizes[2] = 0.05F * static_cast<float>(c.stretch);
        metric.sizes[1] = 0.05F;
        face.metric = [&](const vec2 &) { return metric; };
        owned<mesh2d> mesh;
        ASSERT_EQ(start_face(face, mesh), 0);
        // Lengths are integrated through this polyline, which needs an evaluator before the
        // halving is called directly.
        mesh->polylines[0].eval = &mesh->eval;
        int stamp = 0, halved = 0, left = 0;
        ASSERT_EQ(mesh2d_halve_long_edges(*mesh, 0, stamp, halved), 0);
        EXPECT_EQ(check_mesh2d(*mesh), "");
        // Edge k lies opposite corner k. The metric is the same all over the face, so one value
        // serves both ends.
        const auto length_of = [&](const mesh2d_triangle &t, int k) {
            double length = 0;
            EXPECT_EQ(mesh2d_length_aniso(mesh->points[t.vertices[next_corner(k)]].xyz, metric,
                                          mesh->points[t.vertices[previous_corner(k)]].xyz, metric, length),
                      0);
            return length;
        };
        for (int t = 1; t <= mesh->triangle_count; t++) {
            const mesh2d_triangle &triangle = mesh->triangles[t];
            for (int k = 0; k < 3 && in_domain(*mesh, triangle); k++) {
                // Edges with a kind are boundary and have to stay as they are.
                if (triangle.kinds[k] || length_of(triangle, k) <= longest)
                    continue;
                left++;
                int as_long = 0; // itself, from both sides, and others
                // The edge is found once in each of its two triangles, so a count above 2 needs
                // another edge as long. Boundary edges get a bonus of 1.4: beside an inner edge of
                // length 2, a border edge of 1.5 counts as 2.1 and is enough. The factor 0.9999
                // keeps rounding from losing the edge itself.
                for (const int side : {t, triangle.neighbours[k]})
                    for (int l = 0; l < 3; l++)
                        as_long += length_of(mesh->triangles[side], l) * (mesh->triangles[side].kinds[l] ? 1.4 : 1) >
                                   0.9999 * length_of(triangle, k);
                EXPECT_GT(as_long, 2) << c.border << " " << length_of(triangle, k);
            }
        }
        EXPECT_EQ(left > 0, c.leaves_some) << c.border << " " << c.stretch;
        EXPECT_GT(measure_face(*mesh).min_angle, c.least_angle) << c.border << " " << c.stretch;
    }
}

// What is cached of every triangle is what a fresh computation gives.
static void check_caches(mesh2d &mesh)
{
    for (int t = 1; t <= mesh.triangle_count; t++) {
        if (!is_live(mesh.triangles[t]))
            continue;
        const int *v = mesh.triangles[t].vertices;
        const vec3 &a = mesh.points[v[0]].xyz, &b = mesh.points[v[1]].xyz, &c = mesh.points[v[2]].xyz;
        const mesh2d_shape &shape = mesh.shapes[t];
        // A triangle paired into a quadrangle holds the quality of the whole quadrangle; a
        // negative edge means that it has no partner.
        const int edge = partner_edge(mesh.triangles[t]);
        const double quality = edge < 0 ? mesh2d_triangle_quality(a, b, c, triangle_area_3d(a, b, c))
                                        : mesh2d_pair_quad_quality(mesh, t, edge);
        // A cached 0 stands for nothing cached and passes. Other values are compared as a ratio,
        // so the tolerance is relative.
        ASSERT_NEAR(shape.quality != 0 ? shape.quality / quality : 1, 1, 1e-9) << t;
    }
}

// An edge that both its triangles call hopeless lies flat, and a swap would make the worse triangle of the two worse.
static int check_hopeless_edges(const mesh2d &mesh)
{
    int found = 0;
    for (int t = 1; t <= mesh.triangle_count; t++)
        for (int k = 0; k < 3; k++) {
            const int n = mesh.triangles[t].neighbours[k];
            // One bit for each edge: 5 is binary 101 and marks edges 0 and 2.
            const auto says_so = [&](int of, int edge) { return mesh.shapes[of].hopeless >> edge & 1; };
            // A single triangle's word isn't enough. The neighbour must say the same of the edge
            // under its own number, which edge_towards finds.
            if (!n || !says_so(t, k) || !says_so(n, edge_towards(mesh.triangles[n], t)))
                continue;
            int c[4]; // the edge runs from c[1] to c[3]
            mesh2d_pair_corners(mesh, t, k, c);
            const auto quality = [&](int p, int q, int r) { return mesh2d_triangle_quality(mesh, p, q, r); };
            vec3 first, second;
            mesh2d_triangle_normal(mesh, c[0], c[1], c[3], first);
            mesh2d_triangle_normal(mesh, c[1], c[2], c[3], second);
            EXPECT_GT(dot(first, second), 0.95);
            // On the left is the worse of the two triangles as they are, on the right the worse of
            // those that the other diagonal, c[0] to c[2], would make.
            EXPECT_LT(std::max(quality(c[0], c[1], c[3]), quality(c[1], c[2], c[3])),
                      std::max(quality(c[0], c[1], c[2]), quality(c[0], c[2], c[3])));
            // Each edge is met from both of its triangles and so counts twice.
            found++;
        }
    return found;
}

// Pairs free triangles into quadrangles one after the other.
static void pair_triangles(mesh2d &mesh)
{
    // The reference to the triangle sees the pair as soon as it is made, so the remaining edges of
    // the same triangle are passed over. Testing the kind before the neighbour keeps pairs from
    // reaching across the boundary, and a neighbour that already has a partner is left alone.
    for (int t = 1; t <= mesh.triangle_count; t++)
        for (int k = 0; k < 3; k++)
            if (const mesh2d_triangle &triangle = mesh.triangles[t];
                in_domain(mesh, triangle) && !triangle.pair && !triangle.kinds[k] &&
                !mesh.triangles[triangle.neighbours[k]].pair && mesh2d_pair_convex_uv(mesh, t, k))
                mesh2d_pair(mesh, t, k);
}

TEST(optimise, goes_on_where_a_size_is_missing)
{
    test_face square = square_face(20);
    owned<mesh2d> mesh;
    ASSERT_EQ(start_face(square, mesh), 0);
    ASSERT_EQ(mesh2d_generate_frontal(*mesh), 0);
    shake(*mesh, 0.05);
    const double before = worst_quality(*mesh);
    // A lambda that captures nothing can serve as a plain function pointer, and it may still use a
    // static variable. Being static, the count has to be set back in case the test is repeated.
    static int calls;
    calls = 0;
    // Calls 10, 20, 30 and so on fail with 17. The function is replaced after the mesh was
    // generated and shaken, so the failures fall on the optimiser, which must do without those
    // sizes and still return 0.
    mesh->size = [](mesh2d_surface_eval &at, double *size, void *data) {
        return ++calls % 10 == 0 ? 17 : test_face_size(at, size, data);
    };
    EXPECT_EQ(mesh2d_optimise_triangles(*mesh), 0);
    // More than 100 calls mean that at least ten of them have failed.
    EXPECT_GT(calls, 100);
    EXPECT_LT(worst_quality(*mesh), 0.5 * before);
}

// On a tube two sizes high the edges from rim to rim lie in the surface, but are twice as long as wanted.
TEST(optimise, closeness_to_the_surface_makes_no_long_edges)
{
    // The rims are divided in steps of 2π / 10 = 0.628 and the height in steps of 0.625, which is
    // the wanted size.
    test_face tube = {revolved_surface<cylinder_profile>,
                      [](const vec2 &) { return 0.625; },
                      {},
                      {rectangle({0, 0}, {2 * M_PI, 1.25}, 10, 2, 10, 2)}};
    owned<mesh2d> mesh;
    ASSERT_EQ(start_face(tube, mesh), 0);
    ASSERT_EQ(mesh2d_generate_frontal(*mesh), 0);
    ASSERT_EQ(mesh2d_optimise_triangles(*mesh), 0);
    // An edge straight from rim to rim is 1.25 / 0.625 = 2 sizes long and would fail here.
    for (const measured_edge &e : measure_edges(*mesh))
        EXPECT_LT(e.length, 1.5) << e.a << "-" << e.b;
}

// A zone of small sizes at a border that was divided without it. Points beside the border's long edges don't help.
TEST(optimise, leaves_no_needles_at_long_borders)
{
    for (const int n : {3, 4, 5}) {
        test_face face = square_face(n);
        // For n = 4 the size is 0.025 within 0.2 of the middle of the lower side and 0.25
        // elsewhere, a jump by ten with nothing in between.
        face.size = [=](const vec2 &uv) { return (length(uv - vec2{0.5, 0}) < 0.2 ? 0.1 : 1) / n; };
        owned<mesh2d> mesh;
        ASSERT_EQ(start_face(face, mesh), 0);
        ASSERT_EQ(mesh2d_generate_frontal(*mesh), 0);
        ASSERT_EQ(mesh2d_optimise_triangles(*mesh), 0);
        EXPECT_GT(measure_face(*mesh).min_angle, 0.5) << n;
    }
}

// The chords of a coarse rim pass below the surface: triangles from there to points close to the rim lie on their
// backs.
TEST(optimise, folds_nothing_at_long_borders)
{
    // The sizes start at a corner of the parameters and grow with the distance: in the first case
    // from 0.02 to 0.22 at distance 1, beside a rim that is one chord for the whole arc.
    const struct {
        int chords;
        double least, growth; // of the sizes, from a corner
    } cases[] = {{1, 0.02, 0.2}, {1, 0.05, 0.1}, {2, 0.05, 0.1}};
    for (const auto &c : cases) {
        test_face face = {revolved_surface<cylinder_profile>,
                          [&](const vec2 &uv) { return c.least + c.growth * length(uv); },
                          {},
                          {rectangle({0, 0}, {2, 1}, c.chords, 4, c.chords, 4)}};
        owned<mesh2d> mesh;
        int folded = 0;
        ASSERT_EQ(start_face(face, mesh), 0);
        ASSERT_EQ(mesh2d_generate_frontal(*mesh), 0);
        ASSERT_EQ(mesh2d_optimise_triangles(*mesh), 0);
        // Untangling comes after optimising, so what is counted is what both leave together.
        ASSERT_EQ(mesh2d_untangle(*mesh), 0);
        ASSERT_EQ(mesh2d_count_folded(*mesh, folded), 0);
        EXPECT_EQ(folded, 0) << c.chords << " " << c.least;
    }
}

// Swaps around a zone of far smaller sizes make long edges again after these were halved.
TEST(optimise, leaves_no_long_edges_in_a_zone_of_small_sizes)
{
    // Fifty times smaller than the size outside, with no transition between them.
    constexpr double fine = 0.002;
    for (const double radius : {0.06, 0.07, 0.08, 0.09, 0.1}) {
        const vec2 middle = {0.52, 0.47};
        test_face face = square_face(10);
        face.size = [=](const vec2 &uv) { return length(uv - middle) < radius ? fine : 0.1; };
        owned<mesh2d> mesh;
        ASSERT_EQ(start_face(face, mesh), 0);
        ASSERT_EQ(mesh2d_generate_frontal(*mesh), 0);
        ASSERT_EQ(mesh2d_optimise_triangles(*mesh), 0);
        // Points keep normalised coordinates, which have to be turned back before they are
        // compared with the zone.
        const auto is_within = [&](int p) { return length(to_real(*mesh, mesh->points[p].uv) - middle) < radius; };
        // Edges with one end outside are left out, since there the size jumps from 0.002 to 0.1
        // along the edge.
        for (const measured_edge &e : measure_edges(*mesh))
            if (is_within(e.a) && is_within(e.b)) {
                EXPECT_LT(e.length, 2.05) << radius;
            }
    }
}

// Nor where the zone is narrower than the edges, and no vertex beside the one that crosses it knows of it.
TEST(optimise, leaves_no_long_edges_across_a_narrow_zone)
{
    constexpr double usual = 0.25, least = 0.0375, width = 0.04;
    // A unit vector, so the products with it are true distances across the zone.
    const vec2 across{std::cos(2.7), std::sin(2.7)};
    const auto size_across = [=](const vec2 &uv) {
        const double way = (dot(uv - vec2{0.5, 0.5}, across) - 0.18) / width;
        return usual - (usual - least) * std::exp(-way * way);
    };
    test_face face = square_face(4);
    face.metric = [=](const vec2 &uv) {
        aniso_metric m;
        metric_set_directions(m, {across.x, across.y, 0}, {-across.y, across.x, 0});
        // The small size holds across the zone. Along it edges may stay 0.25 long.
        m.sizes[0] = static_cast<float>(size_across(uv));
        m.sizes[1] = m.sizes[2] = usual;
        return m;
    };
    owned<mesh2d> mesh;
    ASSERT_EQ(start_face(face, mesh), 0);
    ASSERT_EQ(mesh2d_generate_frontal(*mesh), 0);
    ASSERT_EQ(mesh2d_optimise_triangles(*mesh), 0);
    for (const measured_edge &e : measure_edges(*mesh)) {
        const vec2 a = to_real(*mesh, mesh->points[e.a].uv), b = to_real(*mesh, mesh->points[e.b].uv);
        // Just the part of the edge that runs across counts, against the size at its middle. An
        // edge centred on the line may reach 0.075 across.
        EXPECT_LT(std::abs(dot(b - a, across)), 2 * size_across(0.5 * (a + b)));
    }
}

// The front finds a narrow band piece by piece, from the elements that it crosses on.
TEST(optimise, fills_a_narrow_band_no_finer_than_asked)
{
    // The area of the band over the size squared: 0.006 / 0.000001 = 6000. Two right triangles
    // fill a square of one size, so about 12000 triangles are the least to expect, and twice that
    // is the upper limit.
    constexpr double fine = 0.001, half_width = 0.003, asked = 2 * half_width / (fine * fine);
    for (const double slope : {0.07, 0.16, 0.21, 0.33}) {
        test_face face = square_face(10);
        // The half width is measured along y and not at right angles to the band, so the area is
        // 0.006 for each of the slopes.
        face.size = [=](const vec2 &uv) {
            return std::abs(uv.y - 0.48 - slope * (uv.x - 0.5)) < half_width ? fine : 0.1;
        };
        owned<mesh2d> mesh;
        ASSERT_EQ(start_face(face, mesh), 0);
        ASSERT_EQ(mesh2d_generate_frontal(*mesh), 0);
        ASSERT_EQ(mesh2d_optimise_triangles(*mesh), 0);
        EXPECT_GT(mesh->triangle_count, 2 * asked) << slope;
        EXPECT_LT(mesh->triangle_count, 4 * asked) << slope;
    }
}

// Under a largest size the front pulls vertices towards the edges that they serve.
TEST(optimise, leaves_no_needles_under_a_largest_size)
{
    for (const int n : {79, 93}) {
        // The length of arc between neighbouring points of the ring, so the boundary edges are
        // just about one size long.
        const double size = 2 * M_PI / n;
        test_face face = {plane_surface, [=](const vec2 &) { return size; }, {}, {ring({0, 0}, 1, n)}};
        owned<mesh2d> mesh;
        ASSERT_EQ(start_face(face, mesh), 0);
        mesh->max_size = size;
        // The square is kept beside the largest size, and both must be set together, before the
        // front runs.
        mesh->max_size2 = size * size;
        ASSERT_EQ(mesh2d_generate_frontal(*mesh), 0);
        ASSERT_EQ(mesh2d_optimise_triangles(*mesh), 0);
        EXPECT_GT(measure_face(*mesh).min_angle, 18) << n;
    }
}

TEST(optimise, keeps_its_caches_right)
{
    for (bool quads : {false, true}) {
        test_face face = sphere_face(0.05, 1.2, -0.5, 0.9);
        owned<mesh2d> mesh;
        ASSERT_EQ(start_face(face, mesh), 0);
        ASSERT_EQ(mesh2d_generate_frontal(*mesh), 0);
        shake(*mesh, 0.02);
        // Pairs are made before the quality arrays are set up, so check_caches meets quadrangles
        // as well as plain triangles.
        if (quads)
            pair_triangles(*mesh);
        ASSERT_EQ(mesh2d_alloc_quality_arrays(*mesh), 0);
        mesh2d_swap_criteria criteria;
        criteria.acceptable_quality = 4;
        criteria.gain_factor = criteria.chordal_factor = 1.001;
        criteria.area_tolerance = 1e-8;
        // The counter is handed to swapping and smoothing in turn and carries on through the
        // rounds. Starting it again would mix up changes of this round with earlier ones.
        int counter = 1, swaps, moved;
        for (int round = 0; round < 3; round++) {
            ASSERT_EQ(mesh2d_quality_swap_loop(*mesh, criteria, counter, 0, 300, swaps), 0);
            check_caches(*mesh);
            // There are three sides to a triangle and shared edges count from both, so at least a
            // third of all sides must be marked. With quadrangles no number is asked for, but the
            // edges that are marked are still checked.
            EXPECT_GE(check_hopeless_edges(*mesh), quads ? 0 : mesh->triangle_count);
            ASSERT_EQ(mesh2d_smooth_vertices(*mesh, counter, 0, 5, 1.1, 1, moved), 0);
            check_caches(*mesh);
            (void)check_hopeless_edges(*mesh);
            ASSERT_EQ(check_mesh2d(*mesh), "");
            // The first round must move more than 20 vertices, or the caches would hardly be put
            // to the test. Later rounds may find little left to do.
            EXPECT_TRUE(round || moved > 20) << moved;
        }
    }
}

// A free vertex that only a fan of three triangles joins to a boundary edge of the second sort disappears.
TEST(optimise, collapses_apexes_of_kind_3)
{
    // Kind 1 is the counterpart: the same mesh, in which the vertex has to stay.
    for (int kind : {1, 3}) {
        test_face face = square_face(1);
        face.size = [](const vec2 &) { return 1.0; };
        face.loops[0].points = {{0, 0}, {1, 0}, {0.5, 1}};
        face.loops[0].kind = kind;
        owned<mesh2d> mesh;
        ASSERT_EQ(start_face(face, mesh), 0);
        // Set before the insertion, so that the corners are fixed and the new point is free.
        mesh->base_point_count = mesh->point_count;
        ASSERT_EQ(insert_point(*mesh, {0.5, 0.4}), 0);
        ASSERT_EQ(mesh2d_collapse_kind3_apexes(*mesh), 0);
        // Compaction clears away what the collapse has left, before the mesh is checked and its
        // triangles are counted.
        ASSERT_EQ(mesh2d_compact(*mesh), 0);
        EXPECT_EQ(check_mesh2d(*mesh), "");
        // The inner point joins the three corners and makes three triangles. Without it the one
        // large triangle is left.
        EXPECT_EQ(measure_face(*mesh).triangles, kind == 3 ? 1 : 3);
    }
}
