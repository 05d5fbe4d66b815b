// The points of a model after a pass: dense, in the order of their use, and every mesh still in its place.

#include "run/run.h"
#include "sizing/dcm.h"
#include "support/smesh_model.h"

#include <gtest/gtest.h>

namespace
{

template <class visitor> void for_each_use(dcm &model, visitor visit)
{
    for (dcm_face &face : model.faces) {
        for (int &p : face.points)
            visit(p);
        for (dcm_edge &edge : face.edges)
            for (int &p : edge.points)
                visit(p);
    }
    for (dcm_wire &wire : model.wires)
        for (int &p : wire.points)
            visit(p);
}

std::vector<vec3> seen(dcm &model)
{
    std::vector<vec3> places;
    for_each_use(model, [&](int &p) { places.push_back(model.xyz[p]); });
    return places;
}

// Reverses the numbers of all points but the first ones and puts an unused point between any two.
void scatter(dcm &model, int fixed)
{
    const int count = model.point_count(), total = 2 * count;
    const auto place = [&](int p) { return p < fixed ? p : total - 1 - 2 * (p - fixed); };
    buffer<vec3> xyz;
    buffer<aniso_metric> sizes;
    ASSERT_EQ(xyz.resize(total), 0);
    ASSERT_EQ(sizes.resize(total), 0);
    for (int p = 0; p < count; p++) {
        xyz[place(p)] = model.xyz[p];
        sizes[place(p)].size() = static_cast<float>(length(model.xyz[p]));
    }
    model.xyz.swap(xyz);
    model.sizes.swap(sizes);
    ASSERT_EQ(model.boundary_sizes.resize(total), 0);
    ASSERT_EQ(model.point_flags.resize(total), 0);
    for_each_use(model, [&](int &p) { p = place(p); });
}

} // namespace

TEST(pass_points, meshes_stay_in_place_and_every_point_is_used)
{
    orvel_context *context = orvel_context_new();
    for (const auto make : {model_box, model_wire}) {
        const cad_model_ptr cad = make(context, {});
        dcm model;
        fill_grid_dcm(model, cad->cad, 4);
        constexpr int fixed = 2;
        ASSERT_EQ(model.vertex_points.resize(fixed), 0);
        const int count = model.point_count();
        scatter(model, fixed);
        // A face that could not be meshed still has its edges, which nobody else may use.
        if (model.faces.count)
            model.faces[0].points.clear();
        const std::vector<vec3> scattered = seen(model);

        ASSERT_EQ(pass_renumber_points(model), 0);
        EXPECT_EQ(model.point_count(), model.faces.count ? count - 9 : count); // its inner points are gone
        EXPECT_EQ(model.sizes.count, model.point_count());
        int next = fixed; // in the order of first use by faces, then by wires
        for (const dcm_face &face : model.faces)
            for (const int p : face.points) {
                EXPECT_LE(p, next);
                next = std::max(next, p + 1);
            }
        const std::vector<vec3> after = seen(model);
        ASSERT_EQ(after.size(), scattered.size());
        for (size_t i = 0; i < after.size(); i++)
            EXPECT_EQ(length(after[i] - scattered[i]), 0);
        for (int p = fixed; p < model.point_count(); p++)
            EXPECT_EQ(model.sizes[p].size(), static_cast<float>(length(model.xyz[p])));
    }
    orvel_context_delete(context);
}
