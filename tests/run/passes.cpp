// The loops over passes: how many there are, what they report, and what an update remeshes.

#include "run/run.h"

#include "support/model_run.h"

#include <gtest/gtest.h>

namespace
{

struct passes : testing::Test {
    orvel_context *context = orvel_context_new();
    ~passes() override { orvel_context_delete(context); }
};

constexpr int progress = 3009001;

int gradations = 0;

// A gradation that halves the sizes on one side of the model in its first step.
int halve_sizes(dcm &model, bool)
{
    if (++gradations > 1)
        return status_ok;
    buffer<aniso_metric> reference;
    TRY(reference.copy_from(model.sizes));
    const double middle = 0.5 * (model.min.x + model.max.x);
    for (int p = 0; p < model.point_count(); p++)
        if (model.xyz[p].x < middle)
            model.sizes[p].size() *= 0.5f;
    return gradation_mark_changed_sizes(model, reference);
}

// The same in a disc in the middle of the model, from the second step on.
int halve_sizes_inside(dcm &model, bool)
{
    if (++gradations == 1)
        return status_ok;
    buffer<aniso_metric> reference;
    TRY(reference.copy_from(model.sizes));
    const vec3 middle = 0.5 * (model.min + model.max);
    for (int p = 0; p < model.point_count(); p++)
        if (length(model.xyz[p] - middle) < 0.15 * model.size)
            model.sizes[p].size() *= 0.5f;
    return gradation_mark_changed_sizes(model, reference);
}

vec3 growth_centre;

// Larger sizes in a ball, from the second step on.
int grow_sizes(dcm &model, bool)
{
    if (++gradations == 1)
        return status_ok;
    buffer<aniso_metric> reference;
    TRY(reference.copy_from(model.sizes));
    for (int p = 0; p < model.point_count(); p++)
        if (length(model.xyz[p] - growth_centre) < 3)
            model.sizes[p].size() *= 1.2f;
    return gradation_mark_changed_sizes(model, reference);
}

int element_count(const dcm &model)
{
    int count = 0;
    for (const dcm_face &face : model.faces)
        count += face.mesh ? face.mesh->face_element_count : 0;
    return count;
}

} // namespace

TEST_F(passes, gradation_iterations_make_one_pass_more)
{
    const cad_model_ptr cad = model_box(context);
    const struct {
        double gradation;
        int iterations, gradations, last_pass;
    } cases[] = {{0, 2, 0, 2}, {1.2, 2, 2, 3}, {1.2, 0, 0, 2}, {1.2, -1, 0, 2}};
    for (const auto &c : cases) {
        model_run at(context, *cad,
                     {.size = 0.1, .gradation = c.gradation, .gradation_iterations = c.iterations, .verbose = 1});
        gradations = 0;
        at.run.grade_sizes = halve_sizes;
        ASSERT_EQ(at.set_up(), 0);
        EXPECT_EQ(pass_loop_run(at.run), 0);
        EXPECT_EQ(gradations, c.gradations);
        EXPECT_EQ(at.run.pass, c.last_pass);
        EXPECT_EQ(at.check(0.05, 0.01 * cad->diagonal), "");

        double last = -1; // progress rises by whole percents
        for (const run_message &message : at.messages) {
            if (message.number != progress)
                continue;
            EXPECT_GE(message.value, last + 1);
            last = message.value;
        }
        EXPECT_LE(last, 95);
        EXPECT_GE(last, 0);
    }
}

TEST_F(passes, a_gradation_remeshes_where_sizes_changed)
{
    const cad_model_ptr cad = model_tiles(context, 4);
    for (const int threads : {1, 4}) {
        model_run at(context, *cad, {.size = 0.05, .threads = threads, .gradation = 1.3, .gradation_iterations = 2});
        gradations = 0;
        at.run.grade_sizes = halve_sizes;
        ASSERT_EQ(at.set_up(), 0);
        ASSERT_EQ(pass_loop_run(at.run), 0);
        EXPECT_EQ(at.check(0.05, 0.01 * cad->diagonal), "");
        const dcm &model = *at.run.model;
        EXPECT_GT(model.faces[0].mesh->face_element_count, 2.5 * model.faces[3].mesh->face_element_count);
    }
}

// From the third pass on only the region around the changed sizes gets new elements.
TEST_F(passes, later_passes_remesh_a_part_of_a_face)
{
    const cad_model_ptr cad = model_square(context);
    model_run at(context, *cad, {.size = 0.04, .gradation = 1.3, .gradation_iterations = 2});
    gradations = 0;
    at.run.grade_sizes = halve_sizes_inside;
    ASSERT_EQ(at.set_up(), 0);
    ASSERT_EQ(pass_loop_run(at.run), 0);
    EXPECT_TRUE(at.run.model->faces[0].flags & dcm_face_partial);
    EXPECT_EQ(at.check(0.05, 0.01 * cad->diagonal), "");
}

// Few elements go round a coarse torus: a region of it must not join vertices that its rest joins already.
TEST_F(passes, a_remeshed_region_knows_where_its_face_meets_itself)
{
    const cad_model_ptr cad = model_torus(context);
    const struct {
        double size;
        vec3 centre;
    } cases[] = {{0.1403, {2, 0, 0}}, {0.1589, {0, 3, 1}}};
    for (const auto &c : cases) {
        model_run at(context, *cad, {.size = c.size, .gradation = 1.2, .gradation_iterations = 2});
        gradations = 0;
        growth_centre = c.centre;
        at.run.grade_sizes = grow_sizes;
        ASSERT_EQ(at.set_up(), 0);
        ASSERT_EQ(pass_loop_run(at.run), 0);
        EXPECT_EQ(at.check(0.5, 0.01 * cad->diagonal), "");
    }
}

TEST_F(passes, an_update_follows_the_new_sizes)
{
    const cad_model_ptr cad = model_box(context);
    std::vector<double> first;
    for (const int threads : {1, 4}) {
        model_run at(context, *cad, {.size = 0.1, .threads = threads});
        ASSERT_EQ(at.set_up(), 0);
        ASSERT_EQ(pass_loop_run(at.run), 0);
        const int before = element_count(*at.run.model);

        // No size anywhere: nothing to do.
        at.run.params.sizes.xyz_size.call = [](const double *, double *size, void *) { return *size = 0, 0; };
        EXPECT_EQ(pass_loop_update(at.run), 0);
        EXPECT_EQ(element_count(*at.run.model), before);

        at.run.params.sizes.xyz_size.call = [](const double *, double *size, void *) { return *size = 0.08, 0; };
        EXPECT_EQ(pass_loop_update(at.run), 0);
        EXPECT_GT(element_count(*at.run.model), 3 * before);
        EXPECT_EQ(at.check(0.05, 0.01 * cad->diagonal), "");
        std::vector<double> places;
        for (const vec3 &p : at.run.model->xyz)
            places.insert(places.end(), {p.x, p.y, p.z});
        if (first.empty())
            first = places;
        EXPECT_TRUE(first == places);
    }
}

// The neighbours of a face that failed get new meshes, which still fit together; the face stays out.
TEST_F(passes, a_missing_face_has_its_neighbours_remeshed)
{
    const cad_model_ptr cad = model_crossed(context);
    for (const int threads : {1, 4}) {
        model_run at(context, *cad, {.size = 0.05, .threads = threads, .verbose = 1});
        ASSERT_EQ(at.set_up(), 0);
        EXPECT_EQ(pass_loop_run(at.run), 1);
        EXPECT_EQ(at.check(0.05, 0.01 * cad->diagonal), "");
        EXPECT_TRUE(at.run.flags & run_sequential_progress);
        for (const run_message &message : at.messages)
            EXPECT_TRUE(message.number != progress || message.value <= at.run.progress_end) << message.value;
    }
}
