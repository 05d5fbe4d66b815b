// How the two sides of a periodicity are matched: combinations of images, pieces of curves, cuts and classes.
#include "kordo/core/driver.h"
#include "kordo/core/output_cad.h"
#include "kordo/periodicity/periodicity.h"
#include "kordo/periodicity/recovery.h"
#include "support/allocation.h"
#include "support/kordo_models.h"

#include <numeric>
#include <set>

namespace
{

// Polygons of the plane in a CAD, the way from one to the next being (0, 0, 1).
struct declared_polygons : testing::Test {
    kordo_fixture fixture;

    // The first side may have a corner in its middle, that far inwards.
    void add(const std::vector<vec2> &corners, double peak = 0)
    {
        const int id = static_cast<int>(fixture.surfaces.size()) + 1, n = static_cast<int>(corners.size());
        fixture.surfaces.push_back({.o = {0, 0, 1.0 * id}});
        orvel_cad_face *face =
            orvel_cad_face_new(fixture.cad, 10 * id, evaluate_model_surface, &fixture.surfaces.back());
        for (int i = 0; i < n; i++) {
            const vec2 uv[2] = {corners[static_cast<size_t>(i)], corners[static_cast<size_t>((i + 1) % n)]};
            std::vector<vec2> side = {uv[0], uv[1]};
            if (i == 0 && peak > 0)
                side.insert(side.begin() + 1, 0.5 * (uv[0] + uv[1]) + vec2{0, peak});
            std::vector<vec3> xyz;
            for (const vec2 &p : side)
                xyz.push_back({p.x, p.y, 1.0 * id});
            const int first = 100 * id;
            orvel_cad_edge_set_extremities(orvel_cad_edge_new_newton1(face, first + i, static_cast<int>(side.size()),
                                                                      side[0].data(), xyz[0].data()),
                                           first + i, first + (i + 1) % n);
        }
    }
    void declare(int32_t from, int32_t to)
    {
        ASSERT_EQ(orvel_cad_add_face_multiple_periodicity_with_transformation_function(fixture.cad, &from, 1, &to, 1,
                                                                                       nullptr, nullptr),
                  0);
    }
    int run()
    {
        orvel_cad *cad = nullptr;
        const int status = kordo_process_cad(*fixture.process);
        const int built = status >= 0 ? kordo_build_output_cad(*fixture.process->model, &cad, nullptr) : status;
        orvel_cad_delete(cad);
        return built ? built : status;
    }
    const kordo_periodicity_state &state() const { return *fixture.process->model->periodicity; }
    int edge_class_count() const
    {
        int count = 0;
        for (int c = 1; c <= state().edge_class_members.keys.count(); c++)
            count += multimap_count(state().edge_class_members, c) > 0;
        return count;
    }
};

} // namespace

// Three squares on top of each other, of which two have an edge in two pieces. Cuts follow the classes from face to
// face.
TEST_F(declared_polygons, are_cut_alike)
{
    add({{0, 0}, {1, 0}, {1, 0.3}, {1, 1}, {0, 1}});
    add({{0, 0}, {1, 0}, {1, 1}, {0, 1}});
    add({{0, 0}, {1, 0}, {1, 0.6}, {1, 1}, {0, 1}});
    declare(10, 20);
    ASSERT_EQ(run(), 0);
    EXPECT_EQ(state().split_count, 1);
    EXPECT_EQ(edge_class_count(), 5);
    EXPECT_EQ(state().distances.count, 1);
    EXPECT_EQ(check_kordo_model(*fixture.process->model), "");

    declare(20, 30);
    ASSERT_EQ(run(), 0);
    EXPECT_EQ(state().split_count,
              4); // one for the first pair; then two on the second face and the first, one on the last
    EXPECT_EQ(edge_class_count(), 6);
    EXPECT_EQ(state().failed_spec_count, 0);
    EXPECT_EQ(check_kordo_model(*fixture.process->model), "");
    every_allocation_fails_in_turn([this] { return run(); });
}

TEST_F(declared_polygons, have_equal_corners)
{
    const std::vector<vec2> square = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    const double peaks[] = {0.2, 0.2, 0.201, 0.25};
    for (const double peak : peaks)
        add(square, peak);
    for (const int other : {20, 30, 40})
        declare(10, other);
    ASSERT_GE(run(), 0);
    EXPECT_EQ(state().failed_spec_count, 2);
}

// However far the images may lie from each other, edges are cut where the other side has a corner.
TEST_F(declared_polygons, are_cut_alike_at_any_tolerance)
{
    add({{0, 0}, {1, 0}, {1, 0.02}, {1, 1}, {0, 1}});
    add({{0, 0}, {1, 0}, {1, 1}, {0, 1}});
    declare(10, 20);
    for (const double tolerance : {1e-5, 3e-3, 3e-2}) {
        fixture.process->options.periodic_tolerance.absolute = tolerance;
        ASSERT_EQ(run(), 0);
        EXPECT_EQ(state().failed_spec_count, 0) << tolerance;
    }
}

// The first square has its lower and its upper side cut alike, the second one a bit more than the tolerance apart.
TEST_F(declared_polygons, are_cut_once_where_two_places_are_near)
{
    add({{0, 0}, {1, 0}, {1, 1}, {0, 1}});
    add({{0, 0}, {0.5, 0}, {1, 0}, {1, 1}, {0.50005, 1}, {0, 1}});
    const int32_t lower = 100, upper = 102;
    ASSERT_EQ(orvel_cad_add_edge_multiple_periodicity_with_transformation_function(fixture.cad, &lower, 1, &upper, 1,
                                                                                   nullptr, nullptr),
              0);
    declare(10, 20);
    ASSERT_EQ(run(), 0);
    EXPECT_EQ(state().failed_spec_count, 0);
}

TEST_F(declared_polygons, without_curves_are_reported)
{
    add({{0, 0}, {1, 0}, {1, 1}, {0, 1}});
    add({{0, 0}, {1, 0}, {1, 1}, {0, 1}});
    declare(10, 20);
    ASSERT_EQ(run(), 0);
    kordo_model &model = *fixture.process->model;
    for (kordo_curve *curve : model.faces[1]->curves)
        curve->flags |= kordo_curve_removed;
    fixture.texts.clear();
    EXPECT_EQ(kordo_enforce_face_periodicities(model), 0);
    EXPECT_EQ(model.periodicity->failed_spec_count, 1);
    EXPECT_EQ(fixture.texts, message_texts{"Face periodicity #1 cannot be respected\n"});

    // Without the faces there is nothing to respect, and nothing to measure.
    const int measured = model.periodicity->distances.count;
    for (kordo_face *face : model.faces)
        face->flags |= kordo_face_removed;
    EXPECT_EQ(kordo_enforce_face_periodicities(model), 0);
    EXPECT_EQ(model.periodicity->failed_spec_count, 1);
    EXPECT_EQ(model.periodicity->distances.count, measured);
}

// Ends 1 and 2 of one side, 3 and 4 of the other; each may have an end or a point inside a curve for its image.
TEST(combinations, are_all_that_do_not_contradict_themselves)
{
    const int images[][4][2] = {
        {{3, 5}, {4, 6}, {1, 7}, {2, 8}}, {{3, 5}, {3, 6}, {1, 7}, {2, 8}}, {{4, 5}, {3, 6}, {2, 7}, {1, 8}}};
    for (const auto &of : images) {
        kordo_fixture fixture;
        fixture.model.periodicity = owned<kordo_periodicity_state>::make();
        kordo_periodicity_recovery &recovery = fixture.model.periodicity->recovery;
        recovery.first_side_end_count = 2;
        recovery.end_count = 4;
        for (int i = 0; i < 8; i++) {
            kordo_trial_point point;
            point.image_count = i < 4 ? 2 : 1;
            point.images[0] = i < 4 ? of[i][0] : i - 3;
            point.images[1] = i < 4 ? of[i][1] : 0;
            ASSERT_EQ(recovery.trial_points.append(point), 0);
        }
        ASSERT_EQ(kordo_combination_init(fixture.model), 0);

        // A combination is coherent when every end that is an image has the other one for its own.
        std::set<int> expected, found;
        for (int choices = 0; choices < 16; choices++) {
            bool coherent = true;
            for (int i = 0; i < 4; i++)
                if (const int image = of[i][choices >> i & 1]; image <= 4)
                    coherent &= of[image - 1][choices >> (image - 1) & 1] == i + 1;
            if (coherent)
                expected.insert(choices);
        }
        using start = kordo_combination_start;
        int count = 0;
        for (start at = start::at; kordo_combination_next(recovery, at); count++) {
            int choices = 0;
            for (int i = 0; i < 4; i++)
                choices |= recovery.choice[i] << i;
            found.insert(choices);
            at = at == start::at ? start::linked : at == start::linked ? start::after_first : start::after;
        }
        EXPECT_EQ(found, expected);
        EXPECT_LE(count, static_cast<int>(expected.size()) + 1);
    }
}

TEST(pieces, are_paired_at_the_least_cost)
{
    const struct {
        int rows, columns;
        std::vector<double> costs;
        double total;
    } cases[] = {
        {3, 3, {4, 1, 3, 2, 0, 5, 3, 2, 2}, 5}, {1, 3, {4, 1, 3}, 1}, {2, 2, {INFINITY, 1, INFINITY, 1}, INFINITY}};
    for (const auto &c : cases) {
        buffer<double> costs;
        buffer<int> column_of;
        double total = 0;
        for (const double cost : c.costs)
            ASSERT_EQ(costs.append(cost), 0);
        ASSERT_EQ(kordo_best_assignment(costs, c.rows, c.columns, column_of, total), 0);
        EXPECT_EQ(total, c.total);
    }
}
