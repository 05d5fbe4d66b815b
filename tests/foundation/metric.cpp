// Metrics against sizes known along their axes.
#include "foundation/metric.h"

#include <gtest/gtest.h>

#include <random>

// Builds metrics, three perpendicular directions with a size along each, from known axes and
// compares what the functions make of them. Random frames go through a tensor and back; the other
// tests use aligned or slightly turned frames whose results can be worked out by hand, and the
// last one checks the roots of cubics. Only two directions are handed over: the third axis is
// their cross product, and the third size belongs to it.
static aniso_metric make_metric(const vec3 &e1, const vec3 &e2, const vec3 &sizes, double weight = 0)
{
    aniso_metric m;
    metric_set_directions(m, e1, e2);
    for (int i = 0; i < 3; i++)
        m.sizes[i] = static_cast<float>(sizes[i]);
    m.weight = static_cast<float>(weight);
    return m;
}

static void expect_sizes(const aniso_metric &m, const vec3 &wanted)
{
    for (int i = 0; i < 3; i++)
        EXPECT_NEAR(m.sizes[i], wanted[i], 1e-6 * wanted[i]) << "size " << i;
}

struct random_frame {
    vec3 e[3];
};

// Takes the part along a out of b before scaling b, which makes the two perpendicular; their cross
// product completes a right-handed frame.
static random_frame make_frame(std::mt19937 &random)
{
    std::normal_distribution<double> normal;
    const auto any = [&] { return vec3{normal(random), normal(random), normal(random)}; };
    vec3 a = any(), b = any();
    a = a / length(a);
    b = b - dot(a, b) * a;
    b = b / length(b);
    return {{a, b, cross(a, b)}};
}

// Sums the products of each axis with itself, divided by the squared size, so each axis is an
// eigenvector with eigenvalue 1 / size²: a size of 0.1 gives 100, one of 10 gives 0.01.
static map_tensor make_tensor(const random_frame &frame, const vec3 &sizes)
{
    symmetric3 m;
    for (int i = 0; i < 3; i++) {
        const vec3 &e = frame.e[i], scaled = e / (sizes[i] * sizes[i]);
        m = {m.xx + scaled.x * e.x, m.xy + scaled.x * e.y, m.xz + scaled.x * e.z,
             m.yy + scaled.y * e.y, m.yz + scaled.y * e.z, m.zz + scaled.z * e.z};
    }
    return map_tensor(m);
}

// The sizes along the axes of a frame come back, whatever the order of the eigenvalues.
TEST(metric, survives_the_way_through_a_tensor)
{
    const struct {
        vec3 sizes;
        // Sizes of 1 and 1e-4 mean eigenvalues of 1 and 1e8. A direction that is off by 1e-7 then
        // adds about 1e-14 * 1e8 = 1e-6 to the 1, hence the looser bound for these.
        double error; // the directions are in single precision
    } cases[] = {
        {{500, 1000, 5000}, 1e-6}, {{0.1, 5, 10}, 1e-6},   {{1, 1, 10}, 1e-6},         {{1, 1, 3}, 1e-6},
        {{3, 3, 3}, 1e-6},         {{0.01, 5, 10}, 1e-6},  {{1e-6, 2e-6, 3e-6}, 1e-6}, {{1, 1.00001, 1.0001}, 1e-6},
        {{1, 10, 10}, 1e-6},       {{1, 0.3, 1e-4}, 1e-5}, {{1, 1, 1e-4}, 1e-5},       {{1, 1e-4, 1e-4}, 1e-5},
    };
    std::mt19937 random(5);
    for (const auto &c : cases) {
        for (int n = 0; n < 2000; n++) {
            const random_frame frame = make_frame(random);
            aniso_metric back;
            ASSERT_EQ(metric_from_tensor(make_tensor(frame, c.sizes), back), 0);
            const vec3 e1 = metric_direction1(back), e2 = metric_direction2(back);
            ASSERT_NEAR(dot(e1, e2), 0, 1e-6);
            ASSERT_NEAR(length(e1), 1, 1e-6);
            ASSERT_NEAR(length(e2), 1, 1e-6);
            // Measures along the original axes, because the returned ones may differ in order and
            // sign, and where sizes are equal any directions in their plane will do.
            for (int i = 0; i < 3; i++)
                ASSERT_NEAR(metric_size_along(back, frame.e[i]) / c.sizes[i], 1, c.error)
                    << c.sizes.x << " " << c.sizes.y << " " << c.sizes.z << ", axis " << i;
        }
    }
}

TEST(metric, reads_and_writes_tensors_in_their_orders)
{
    symmetric3 rows;
    ASSERT_EQ(metric_to_tensor(make_metric({1, 0, 0}, {0, 1, 0}, {1, 2, 4}), rows), 0);
    map_tensor columns(rows);
    // The upper triangle by columns: xx, xy, yy, xz, yz, zz, whereas symmetric3 goes by rows.
    // Sizes 1, 2 and 4 put 1, 1/4 and 1/16 on the diagonal.
    const double written[6] = {1, 0, 0.25, 0, 0, 0.0625};
    EXPECT_TRUE(std::equal(written, written + 6, columns.data()));
    aniso_metric m;
    ASSERT_EQ(metric_from_tensor(columns, m), 0);
    expect_sizes(m, {1, 2, 4});

    // A size is 1 / sqrt(eigenvalue), so a zero, negative or NaN value has none.
    for (const symmetric3 &bad : {symmetric3{}, {1, 0, 0, -1, 0, 1}, {1, NAN, 0, 1, 0, 1}})
        EXPECT_EQ(metric_from_tensor(map_tensor(bad), m), -1);
    EXPECT_EQ(metric_to_tensor(make_metric({1, 0, 0}, {0, 1, 0}, {1, 0, 4}), rows), -1);
}

TEST(metric, size_along_a_direction)
{
    const aniso_metric m = make_metric({1, 0, 0}, {0, 1, 0}, {1, 2, 4});
    EXPECT_DOUBLE_EQ(metric_size_along(m, {0, 1, 0}), 2);
    // Along this diagonal the tensor gives 0.5 / 1 + 0.5 / 4 = 0.625, and 1 / sqrt(0.625) is
    // sqrt(1.6).
    EXPECT_DOUBLE_EQ(metric_size_along(m, {std::sqrt(0.5), std::sqrt(0.5), 0}), std::sqrt(2 / 1.25));
    // Both directions are zero here: with three equal sizes the answer must not depend on them.
    EXPECT_EQ(metric_size_along(make_metric({}, {}, {2, 2, 2}), {0, 0.6, 0.8}), 2);
    testing::internal::CaptureStdout();
    EXPECT_EQ(metric_size_along(make_metric({1, 0, 0}, {0, 1, 0}, {1, 0, 4}), {0, 1, 0}), 0);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Warning, wrong anisotropic definition\n");
}

TEST(metric, combination)
{
    aniso_metric iso = make_metric({0, 0, 1}, {1, 0, 0}, {1, 1, 1});
    aniso_metric m = make_metric({0, 1, 0}, {1, 0, 0}, {2, 0.5, 3});
    aniso_metric out;
    // The result has the axes of m and the smaller size along each. The call also writes to its
    // input: iso takes over the first direction of m, as the check on iso shows.
    metric_combine(0, iso, m, out);
    expect_sizes(out, {1, 0.5, 1});
    EXPECT_EQ(metric_direction1(iso).y, 1);
    EXPECT_EQ(metric_direction1(out).y, 1);

    // Of two isotropic ones, the heavier one or else the first keeps its directions.
    for (const float weight : {0.0F, 2.0F}) {
        aniso_metric a = make_metric({1, 0, 0}, {0, 1, 0}, {1, 1, 1}, 1);
        aniso_metric b = make_metric({0, 0, 1}, {1, 0, 0}, {2, 2, 2}, weight);
        metric_combine(0, a, b, out);
        EXPECT_EQ(metric_direction1(out).x, weight > 1 ? 0 : 1);
        expect_sizes(out, {1, 1, 1});
    }

    // The heavier one gives the directions, the first when they are alike.
    for (const double weight : {0.0, 1.0, 2.0}) {
        aniso_metric a = make_metric({1, 0, 0}, {0, 1, 0}, {1, 10, 10}, 1);
        // The axes are z, x and y, with sizes 4, 2 and 20. The smaller sizes are thus 1 along x,
        // 10 along y and 4 along z, which reads 1, 10, 4 in the frame of a and 4, 1, 10 in this
        // one.
        aniso_metric b = make_metric({0, 0, 1}, {1, 0, 0}, {4, 2, 20}, weight);
        metric_combine(0, a, b, a); // in place
        EXPECT_EQ(metric_direction1(a).x, weight > 1 ? 0 : 1);
        expect_sizes(a, weight > 1 ? vec3{4, 1, 10} : vec3{1, 10, 4});
    }

    aniso_metric wide = make_metric({1, 0, 0}, {0, 1, 0}, {1, 50, 5});
    // No size may exceed the smallest divided by the ratio, 1 / 0.1 = 10, so 50 is cut to 10.
    metric_clamp_ratio(0.1, wide);
    expect_sizes(wide, {1, 10, 5});
    metric_clamp_sizes(2, 8, 0, wide);
    expect_sizes(wide, {2, 8, 5});
    // The union keeps the larger size along the axes of the first metric. The second has 4 along
    // x, 1 along y and 6 along z, against 2, 8 and 5.
    metric_union_in_frame(0, wide, make_metric({0, 1, 0}, {1, 0, 0}, {1, 4, 6}), out);
    expect_sizes(out, {4, 8, 6});
}

TEST(metric, frames_compare_whatever_the_order_of_their_axes)
{
    const aniso_metric a = make_metric({1, 0, 0}, {0, 1, 0}, {1, 2, 3});
    // These axes are -z, x and -y, the same three lines as those of a.
    EXPECT_FALSE(metric_frames_misaligned(a, make_metric({0, 0, -1}, {1, 0, 0}, {1, 1, 2}), 0.01));
    const double s = std::sin(0.2), c = std::cos(0.2);
    // The frame of a turned by 0.2 about z, with the axes listed in another order: the one near x
    // comes third, as the cross product. They must be matched with those of a before averaging.
    const aniso_metric turned = make_metric({-s, c, 0}, {0, 0, 1}, {5, 6, 7});
    EXPECT_TRUE(metric_frames_misaligned(a, turned, 0.01));
    aniso_metric out;
    metric_frame_average(a, turned, out);
    EXPECT_NEAR(out.direction1[0], std::cos(0.1), 1e-6); // half way
    EXPECT_NEAR(out.direction1[1], std::sin(0.1), 1e-6);
    EXPECT_NEAR(out.direction2[0], -std::sin(0.1), 1e-6);
    expect_sizes(out, {1, 2, 3});
}

TEST(metric, roots_of_cubics)
{
    const struct {
        // Coefficients from the constant term up, without the leading 1: -3, 7, -5 stands for x³ -
        // 5x² + 7x - 3 = (x - 1)²(x - 3). The code is 1 for three distinct roots, 2 for a double
        // root, which is listed first, 3 for a triple one, and 0 when only one root is real, as
        // for x³ + x + 1.
        double c[3];
        int code;
        double roots[3];
    } cases[] = {
        {{-6, 11, -6}, 1, {2, 3, 1}}, {{-3, 7, -5}, 2, {1, 1, 3}}, {{-8, 12, -6}, 3, {2, 2, 2}},
        {{1, 1, 0}, 0, {}},           {{-10, 1, 0}, 0, {}},
    };
    for (const auto &c : cases) {
        double roots[3] = {};
        ASSERT_EQ(cubic_real_roots(c.c, roots), c.code);
        for (int i = 0; c.code && i < 3; i++)
            EXPECT_NEAR(roots[i], c.roots[i], 1e-7);
    }
}
