// Sizes that bound one another along a graph.
#include "gradation/gradation.h"

#include "sizing/process.h"
#include "sizing/size_rules.h"

#include <gtest/gtest.h>

#include <random>

namespace
{

// Points without a CAD.
struct point_model {
    veldra_process run;
    dcm model;
    gradation_graph graph;

    explicit point_model(int count, double gradation = 1)
    {
        model.run = &run;
        run.params.max_size = 100;
        run.params.gradation = gradation;
        run.params.gradation_log = std::log(gradation);
        EXPECT_EQ(dcm_points_resize(model, count), 0);
    }

    // The points stand at equal steps along the x axis.
    void line(double step)
    {
        for (int i = 0; i < model.point_count(); i++) {
            model.xyz[i] = {step * i, 0, 0};
            const int status = i > 0 ? graph.edges.append({i - 1, i, false, step}) : 0;
            EXPECT_EQ(status, 0);
        }
    }
    void relax()
    {
        double change = 0;
        EXPECT_EQ(gradation_apply(model, graph, change), 0);
    }
};

aniso_metric sized(float size)
{
    aniso_metric record;
    record.size() = size;
    return record;
}

} // namespace

TEST(relaxation, sizes_grow_with_the_distance)
{
    for (const double gradation : {1.0, 1.3}) {
        point_model at(50, gradation);
        at.line(1);
        at.model.sizes.fill(sized(10));
        at.model.sizes[0] = sized(0.1F);
        at.relax();
        for (int k = 0; k < 50; k++)
            EXPECT_NEAR(at.model.sizes[k].size(), std::min(10.0, 0.1 + std::log(gradation) * k), 1e-5);
    }
}

// One edge of length 1 with a rate of 0.5.
TEST(relaxation, one_edge)
{
    const struct {
        const char *name;
        float before[2], after[2];
        char frozen[2];
        double change;
    } cases[] = {
        {"the larger one comes down", {1, 3}, {1, 1.5}, {0, 0}, 0.5},
        {"near enough", {1, 1.25}, {1, 1.25}, {0, 0}, 0},
        {"zero is ignored", {0, 3}, {0, 3}, {0, 0}, 0},
        {"zero beside unset", {-1, 0}, {-1, 0}, {0, 0}, 0},
        {"both unset", {-1, -1}, {-1, -1}, {0, 0}, 0},
        {"unset", {2, -1}, {2, 2.5}, {0, 0}, 1},
        {"unset, up to the largest size", {99.75, -1}, {99.75, 100}, {0, 0}, 1},
        {"a frozen fine point lowers its neighbour", {1, 3}, {1, 1.5}, {1, 0}, 0.5},
        {"a frozen coarse point raises nobody", {1, 3}, {1, 3}, {0, 1}, 0},
    };
    veldra_params params;
    params.max_size = 100;
    params.gradation_log = 0.5;
    for (const auto &c : cases)
        for (const bool turned : {false, true}) {
            aniso_metric sizes[2] = {sized(c.before[0]), sized(c.before[1])};
            const gradation_graph_edge edge{turned, !turned, false, 1};
            EXPECT_EQ(gradation_relax_edge_iso({params, c.frozen}, edge, sizes), c.change) << c.name;
            EXPECT_EQ(sizes[0].size(), c.after[0]) << c.name;
            EXPECT_EQ(sizes[1].size(), c.after[1]) << c.name;
        }
}

TEST(relaxation, metrics_pass_through_unset_points)
{
    point_model at(3, 1.3);
    at.run.params.flags |= params_anisotropic;
    at.line(0.01);
    aniso_metric flat = size_isotropic_metric(1, 0);
    flat.sizes[0] = 0.1F;
    at.model.sizes[0] = at.model.sizes[2] = flat;
    at.model.sizes[1] = size_isotropic_metric(-1, 0);
    at.relax();
    for (const aniso_metric &metric : at.model.sizes) {
        EXPECT_NEAR(metric.sizes[0], 0.1, 0.003);
        EXPECT_NEAR(metric.sizes[1], 1, 0.003);
        EXPECT_NEAR(metric.sizes[2], 1, 0.003);
    }
}

// A small size runs along a bent wire into a fixed triangle at its end, unless its corners keep theirs.
TEST(relaxation, wires_and_fixed_elements_pass_sizes_on)
{
    for (const bool frozen : {false, true}) {
        point_model at(6, 1.3);
        const vec3 places[6] = {{1, 2, 0}, {1, 0, 0}, {2, 1, 0}, {1, 1, 0}, {0, 0, 0}, {9, 9, 9}};
        std::copy_n(places, 6, at.model.xyz.begin());
        ASSERT_EQ(at.model.wires.make(1), 0);
        for (const int point : {4, 1, 3})
            ASSERT_EQ(at.model.wires[0].points.append(point), 0);
        dcm_polygonal_face triangle;
        triangle.side_count = 3;
        std::copy_n(std::data({2, 3, 0}), 3, triangle.points);
        ASSERT_EQ(at.model.polygonal_faces.append(triangle), 0);
        at.model.sizes.fill(sized(10));
        at.model.sizes[4] = sized(0.1F);
        ASSERT_EQ(gradation_graph_add_wire_edges(at.graph, at.model), 0);
        ASSERT_EQ(gradation_graph_add_polygon_edges(at.graph, at.model), 0);
        if (frozen) {
            ASSERT_EQ(gradation_freeze_discrete_points(at.model, {}, at.graph), 0);
        }
        at.relax();
        const double steps[6] = {3, 1, 3, 2, 0, INFINITY}; // along the graph, from the small size
        for (int i = 0; i < 6; i++)
            EXPECT_NEAR(at.model.sizes[i].size(),
                        std::min(10.0, 0.1 + std::log(1.3) * (frozen && i != 1 && i != 4 ? INFINITY : steps[i])), 1e-5)
                << i;
    }
}

// A fine metric keeps its shape where it is frozen and bounds those around it along its own axes.
TEST(relaxation, metrics_grow_with_the_distance)
{
    for (const char frozen : {0, 1}) {
        point_model at(20, 1.3);
        at.run.params.flags |= params_anisotropic;
        at.line(1);
        at.model.sizes.fill(size_isotropic_metric(20, 0));
        at.model.sizes[10].sizes[1] = 0.5F;
        at.model.sizes[10].weight = 1;
        ASSERT_EQ(at.graph.frozen.resize(20), 0);
        at.graph.frozen[10] = frozen;
        at.relax();
        for (int i = 0; i < 20; i++) {
            EXPECT_NEAR(at.model.sizes[i].sizes[1], 0.5 + std::log(1.3) * std::abs(i - 10), 0.01);
            EXPECT_NEAR(at.model.sizes[i].sizes[0], 20, 0.01);
        }
    }
}

// ---- Neighbours by octants ----

static std::vector<int_pair> octant_pairs(const dcm &model)
{
    buffer<int_pair> pairs;
    EXPECT_EQ(gradation_volume_pairs_octant(model, pairs), 0);
    return {pairs.begin(), pairs.end()};
}

TEST(octants, corners_of_a_cube)
{
    point_model at(8);
    for (int i = 0; i < 8; i++)
        at.model.xyz[i] = {double(i & 1), double(i >> 1 & 1), double(i >> 2)};
    at.model.sizes.fill(sized(1.5));
    EXPECT_EQ(octant_pairs(at.model).size(), 25u);
}

TEST(octants, random_points_against_brute_force)
{
    constexpr int n = 400;
    point_model at(n);
    std::mt19937 random(5);
    std::uniform_real_distribution<double> inside(0, 1);
    for (vec3 &p : at.model.xyz) // in five layers: before each of them octants are empty
        p = {inside(random), inside(random), std::round(4 * inside(random)) / 4};
    at.model.xyz[7] = at.model.xyz[8];
    for (int i = 0; i < n; i++)
        at.model.sizes[i] = sized(i % 10 ? 0.2F : 0); // without a size there is no limit

    std::vector<int_pair> expected; // both ways round where two points find each other
    for (int p = 0; p < n; p++) {
        int nearest[8] = {0};
        double best[8];
        std::fill_n(best, 8, p % 10 ? static_cast<double>(0.2F) : INFINITY);
        for (int c = 0; c < n; c++) {
            const vec3 d = at.model.xyz[c] - at.model.xyz[p];
            const int octant = 4 * !(d.x > 0) + 2 * !(d.y > 0) + !(d.z > 0);
            if (c != p && length(d) < best[octant]) {
                best[octant] = length(d);
                nearest[octant] = c + 1;
            }
        }
        for (const int c : nearest)
            if (c)
                expected.push_back({p + 1, c});
    }
    for (const int threads : {1, 4}) {
        at.run.max_number_of_threads = threads;
        EXPECT_TRUE(octant_pairs(at.model) == expected) << threads;
    }
}
