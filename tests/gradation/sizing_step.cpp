// Whole runs with a graded size field.
#include "gradation/gradation.h"

#include "run/run.h"
#include "sizing/cad_properties.h"
#include "support/allocation.h"
#include "support/model_run.h"

#include <filesystem>
#include <map>

namespace
{

struct sizing_step : testing::Test {
    orvel_context *context = orvel_context_new();
    ~sizing_step() override { orvel_context_delete(context); }
};

// Fine elements on the first face alone.
int fine_first_face(int32_t id, const double *, double *size, void *)
{
    *size = id == 1 ? 0.02 : 0.4;
    return 0;
}

void grade(model_run &at)
{
    at.run.params.physical_mode = size_mode_local;
    at.run.params.sizes.face_size.call = fine_first_face;
    at.run.grade_sizes = gradation_compute_sizes;
}

// The largest ratio between the mean side lengths of two elements that share a side.
double largest_step(const dcm &model)
{
    std::map<std::pair<int, int>, double> sides;
    double largest = 1;
    for (const dcm_face &face : model.faces)
        for (int i = 0; i < face.mesh->face_element_count; i++) {
            const dcm_element &e = face.mesh->elements[i];
            const auto point = [&](int k) { return face.points[e.vertices[k % e.kind] - 1]; };
            double size = 0;
            for (int k = 0; k < e.kind; k++)
                size += length(model.xyz[point(k)] - model.xyz[point(k + 1)]) / e.kind;
            for (int k = 0; k < e.kind; k++) {
                const auto [at, added] = sides.insert({std::minmax(point(k), point(k + 1)), size});
                if (!added)
                    largest = std::max({largest, size / at->second, at->second / size});
            }
        }
    return largest;
}

// Points at some places of the lower side of the square. Its ends are imposed only where a point stands on them.
struct imposed_side {
    orvel_dcad *dcad;

    imposed_side(const cad_model &square, const std::vector<double> &places) : dcad(orvel_dcad_new(square.cad))
    {
        orvel_cad_face *face = nullptr;
        orvel_cad_edge *side = nullptr;
        orvel_dcad_edge_discretization *points = nullptr;
        EXPECT_EQ(orvel_cad_get_face(square.cad, 1, &face), 0);
        EXPECT_EQ(orvel_cad_face_get_edge(face, 1, &side), 0);
        EXPECT_EQ(orvel_dcad_get_edge_discretization(dcad, side, &points), 0);
        EXPECT_EQ(orvel_dcad_edge_discretization_set_vertex_count(points, static_cast<int32_t>(places.size())), 0);
        int32_t i = 0;
        for (const double x : places) {
            const vec3 at{x, 0, 0};
            EXPECT_EQ(orvel_dcad_edge_discretization_set_vertex_coordinates(points, ++i, x, at.data(), at.data()), 0);
        }
        if (places.front() > 0) {
            EXPECT_EQ(orvel_dcad_edge_discretization_set_property(points, dcad_first_is_inside), 0);
        }
        if (places.back() < 10) {
            EXPECT_EQ(orvel_dcad_edge_discretization_set_property(points, dcad_last_is_inside), 0);
        }
    }
    imposed_side(const imposed_side &) = delete;
    imposed_side &operator=(const imposed_side &) = delete;
    ~imposed_side() { orvel_dcad_delete(dcad); }
};

} // namespace

TEST_F(sizing_step, neighbouring_elements_differ_little)
{
    const cad_model_ptr cad = model_box(context);
    for (const char *code : {"p1", "q1.0"})
        for (const double gradation : {1.2, 1.5}) {
            model_run at(context, *cad, {.code = code, .gradation = gradation, .gradation_iterations = 2});
            grade(at);
            ASSERT_EQ(at.set_up(), 0);
            ASSERT_EQ(pass_loop_run(at.run), 0);
            EXPECT_EQ(at.check(0.05, 0.01 * cad->diagonal), "");
            EXPECT_LT(largest_step(*at.run.model), 2.2) << code << " " << gradation;
        }
}

// Between two plates only the volume carries the sizes across.
TEST_F(sizing_step, sizes_cross_the_volume)
{
    const cad_model_ptr cad = model_divided_box(context, 1, 1, 1);
    int counts[3] = {0, 0, 0};
    for (const int algorithm : {0, 1, 2}) { // none, by tetrahedra, by octants
        model_run at(context, *cad, {.gradation = 20, .gradation_iterations = 2});
        grade(at);
        at.run.params.volume_gradation = algorithm ? 1.1 : 0;
        at.run.params.volume_gradation_log = std::log(1.1);
        at.run.volume_gradation_algorithm = algorithm;
        ASSERT_EQ(at.set_up(), 0);
        ASSERT_EQ(pass_loop_run(at.run), 0);
        EXPECT_EQ(at.check(0.05, 0.01 * cad->diagonal), "");
        counts[algorithm] = at.run.model->point_count();
    }
    EXPECT_GT(counts[1], counts[0]);
    EXPECT_GT(counts[2], counts[0]);
}

// Closed, open, with poles, seams, free edges, wires and embedded points: whatever the volume mesher makes of them.
TEST_F(sizing_step, every_kind_of_model_stays_valid)
{
    cad_model_ptr (*const makers[])(orvel_context *, const model_options &) = {
        model_sphere, model_cone, model_torus,          model_cylinder,     model_drilled_box,
        model_tee,    model_wire, model_embedded_point, model_periodic_box, model_sector};
    for (const auto make : makers)
        for (const int algorithm : {1, 2}) {
            const cad_model_ptr cad = make(context, {});
            SCOPED_TRACE(cad->name);
            model_run at(context, *cad, {.size = 0.06, .threads = 2, .gradation = 1.3, .gradation_iterations = 2});
            at.run.grade_sizes = gradation_compute_sizes;
            at.run.params.volume_gradation = 1.2;
            at.run.params.volume_gradation_log = std::log(1.2);
            at.run.volume_gradation_algorithm = algorithm;
            ASSERT_EQ(at.set_up(), 0);
            ASSERT_EQ(pass_loop_run(at.run), 0);
            EXPECT_EQ(at.check(0.05, 0.01 * cad->diagonal), "");
        }
}

// Points inside a side say how fine the mesh is there, and nothing of its ends.
TEST_F(sizing_step, ends_beyond_imposed_points_follow_their_surroundings)
{
    const cad_model_ptr cad = model_square(context);
    for (const std::vector<double> &places : {std::vector<double>{4.9, 5, 5.1}, {5}}) {
        const imposed_side imposed(*cad, places);
        model_run at(context, *cad, {.size = 0.05, .gradation = 1.3});
        at.dcad = imposed.dcad;
        ASSERT_EQ(at.set_up(), 0);
        ASSERT_EQ(pass_loop_run(at.run), 0);
        EXPECT_EQ(at.check(1e-9), "");
        ASSERT_EQ(gradation_compute_sizes(*at.run.model), 0);
        const buffer<int> &points = at.run.model->faces[0].edges[0].points;
        const double wanted = 0.05 * cad->diagonal;
        for (const int end : {points[0], points.back()})
            EXPECT_NEAR(at.run.model->sizes[end].size(), wanted, 0.3 * wanted) << places.size();
    }
}

// They reach 0.8 from the right side, where the lower side ends, which is divided finely.
TEST_F(sizing_step, boundary_layers_keep_their_sizes)
{
    const cad_model_ptr cad = model_square(context);
    std::vector<double> places;
    for (int i = 0; i <= 40; i++)
        places.push_back(0.25 * i);
    const imposed_side imposed(*cad, places);
    model_run at(context, *cad, {.size = 0.1, .gradation = 1.1});
    at.dcad = imposed.dcad;
    at.run.params.flags |= params_anisotropic;
    at.run.params.physical_mode = size_mode_local;
    at.run.params.sizes.boundary_layer = {
        [](int32_t id, int32_t *count, double *along, double *height, double *growth, void *) {
            *count = id == 2 ? 3 : 0;
            *along = 2;
            *height = 0.2;
            *growth = 1;
            return 0;
        },
        nullptr};
    ASSERT_EQ(at.set_up(), 0);
    ASSERT_EQ(pass_loop_run(at.run), 0);
    EXPECT_EQ(at.check(1e-9), "");
    ASSERT_EQ(gradation_compute_sizes(*at.run.model), 0);
    const dcm &model = *at.run.model;
    for (int i = 0; i < model.point_count(); i++) {
        if (model.xyz[i].x <= 9.2 || model.xyz[i].y == 0)
            continue;
        EXPECT_NEAR(metric_size_along(model.sizes[i], {0, 1, 0}), 2, 1e-4);
        EXPECT_NEAR(metric_size_along(model.sizes[i], {1, 0, 0}), 0.2, 1e-4);
    }
}

TEST_F(sizing_step, debug_mode_writes_the_sizes)
{
    const cad_model_ptr cad = model_box(context);
    const std::filesystem::path folder = testing::TempDir() + "/gradation_dumps";
    std::filesystem::remove_all(folder);
    std::filesystem::create_directory(folder);
    model_run at(context, *cad, {.gradation = 1.3, .gradation_iterations = 1});
    grade(at);
    at.run.debug = 1;
    ASSERT_EQ(at.run.debug_directory.append(folder.string()), 0);
    ASSERT_EQ(at.set_up(), 0);
    ASSERT_EQ(pass_loop_run(at.run), 0);
    for (const char *name : {"gradation00", "gradation0", "prox", "prox-2d", "gradation"})
        for (const char *suffix : {".mesh", ".sol"})
            EXPECT_TRUE(std::filesystem::exists(folder / (std::string(name) + suffix))) << name << suffix;
    std::filesystem::remove_all(folder);
}

TEST_F(sizing_step, exhausted_memory)
{
    const cad_model_ptr cad = model_periodic_box(context);
    model_run at(context, *cad, {.size = 0.1, .gradation = 1.3, .gradation_iterations = 0});
    ASSERT_EQ(at.set_up(), 0);
    ASSERT_EQ(pass_loop_run(at.run), 0);
    at.run.params.volume_gradation = 1.3;
    for (const int algorithm : {1, 2}) {
        at.run.volume_gradation_algorithm = algorithm;
        every_allocation_fails_in_turn([&] { return gradation_compute_sizes(*at.run.model); });
    }
    at.run.params.volume_gradation = 0;
    at.run.use_volume_proximity = at.run.use_surface_proximity = 1;
    testing::internal::CaptureStdout(); // some failures are told there
    every_allocation_fails_in_turn([&] { return gradation_compute_sizes(*at.run.model); });
    testing::internal::GetCapturedStdout();
}
