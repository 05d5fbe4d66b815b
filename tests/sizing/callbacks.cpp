// The sizes that the face mesher is given at its points, in the first pass and in later ones.
#include "sizing/size_callbacks.h"
#include "support/meshed_square.h"

static int counted_surface(const double uv[2], double p[3], double u[3], double v[3], double uu[3], double w[3],
                           double vv[3], void *data);

// A face as the face mesher asks about it.
struct asked_face {
    dcm_face &face;
    mesh2d_surface_eval at;
    int evaluations = 0;

    explicit asked_face(dcm_face &f) : face(f)
    {
        at.surface = counted_surface;
        at.surface_data = this;
        at.umin = f.uv_min.x, at.umax = f.uv_max.x, at.du = f.uv_extent.x;
        at.vmin = f.uv_min.y, at.vmax = f.uv_max.y, at.dv = f.uv_extent.y;
    }
    double size(const vec2 &uv)
    {
        double size = 0;
        surface_eval_move(at, uv);
        EXPECT_EQ(size_iso_at_point(at, &size, &face), 0);
        const double everywhere = size_iso_everywhere(face);
        EXPECT_EQ(everywhere != 0 ? everywhere : size, size);
        return size;
    }
    aniso_metric metric(const vec2 &uv)
    {
        double values[10] = {0};
        aniso_metric metric;
        surface_eval_move(at, uv);
        EXPECT_EQ(size_aniso_at_point(at, values, &face), 0);
        for (int i = 0; i < 10; i++)
            metric.data()[i] = static_cast<float>(values[i]);
        return metric;
    }
};

static int counted_surface(const double uv[2], double p[3], double u[3], double v[3], double uu[3], double w[3],
                           double vv[3], void *data)
{
    asked_face &asked = *static_cast<asked_face *>(data);
    asked.evaluations++;
    return orvel_cad_face_surface(asked.face.cad, uv, p, u, v, uu, w, vv);
}

// A function of space that answers 0 or less changes nothing, inside the face as on its boundary; one evaluation of the
// surface serves curvature and place.
TEST(size_callbacks, first_pass)
{
    const double curved = 5 * 2 * std::sin(8 * 3.141592653589793 / 180); // what the cylinder asks for around it
    for (const double answer : {-1.0, 0.0, 0.5}) {
        sizing_run r(model_cylinder);
        double wanted = answer;
        r.params().physical_mode = size_mode_local;
        r.params().max_size = 2;
        r.params().sizes.xyz_size = {
            [](const double *, double *size, void *data) { return *size = *static_cast<double *>(data), 0; }, &wanted};
        r.cad->surfaces[0].r = 5;
        ASSERT_EQ(r.import(), 0);
        dcm_face &face = r.model().faces[0];
        asked_face asked(face);
        const double expected = answer > 0 ? answer : curved;
        EXPECT_NEAR(asked.size({1, 1}), expected, 1e-5);
        EXPECT_EQ(asked.evaluations, 1);
        face.elements = wanted_elements::quadrangles;
        EXPECT_NEAR(asked.size({1, 1}), 2 * expected, 1e-5);

        r.params().flags |= params_anisotropic; // the other function of space is not set
        const aniso_metric metric = asked.metric({0, 1});
        EXPECT_NEAR(metric_size_along(metric, {0, 1, 0}), 2 * curved, 1e-5);
        EXPECT_NEAR(metric_size_along(metric, {0, 0, 1}), 4, 1e-5);
    }
}

TEST(size_callbacks, scattered_sizes)
{
    sizing_run r(model_square);
    r.params().geometric_mode = size_mode_none;
    r.params().physical_mode = size_mode_global;
    r.params().physical_size = 1;
    ASSERT_EQ(r.import(), 0);
    asked_face asked(r.model().faces[0]);
    EXPECT_EQ(size_iso_everywhere(asked.face), 1);
    EXPECT_EQ(asked.size({5, 5}), 1);
    r.run.destructuring_coefficient = 0.1;
    int same = 0, larger = 0;
    constexpr int count = 20000;
    for (int i = 0; i < count; i++) {
        const double size = asked.size({5, 5});
        EXPECT_NEAR(std::abs(size - 1), size == 1 ? 0 : 0.1, 1e-6);
        same += size == 1;
        larger += size > 1;
    }
    EXPECT_NEAR(same, 0.30 * count, 0.02 * count);
    EXPECT_NEAR(larger, 0.42 * count, 0.02 * count);
    r.params().min_size = 1.05;
    EXPECT_GE(asked.size({5, 5}), 1.05F);
}

// Later passes follow the field that is left on the face, and take the largest size outside its mesh.
TEST(size_callbacks, later_passes)
{
    meshed_square s;
    s.params().max_size = 7;
    ASSERT_EQ(s.import(), 0);
    s.mesh(8);
    for (int i = 0; i < s.model().point_count(); i++) {
        const float h = static_cast<float>(1 + 0.1 * s.model().xyz[i].x);
        s.model().sizes[i] = size_isotropic_metric(static_cast<double>(h), 1);
        s.model().sizes[i].size() = h;
    }
    s.make_background();
    s.run.pass = 2;
    s.run.flags |= run_update;
    asked_face asked(s.face());
    EXPECT_NEAR(asked.size({3.3, 6.1}), 1.33, 1e-5);
    EXPECT_NEAR(asked.size({30, 6.1}), 7, 1e-5);
    s.run.flags &= ~run_update;
    EXPECT_NEAR(asked.size({3.3, 6.1}), 7, 1e-5); // nothing but a gradation changes the sizes within a run
    s.params().gradation = std::exp(0.1);
    s.params().gradation_log = 0.1;
    EXPECT_NEAR(asked.size({3.3, 6.1}), 1.33, 0.2);

    // The point's own metric is bounded by that of the field; nothing is known outside.
    s.params().flags |= params_anisotropic;
    for (int i = 0; i < s.model().point_count(); i++)
        s.model().sizes[i] = size_isotropic_metric(2, 1);
    for (aniso_metric &size : s.face().background->sizes)
        size = size_isotropic_metric(2, 1);
    s.face().elements = wanted_elements::quadrangles;
    s.params().gradation_log = 0;
    for (const unsigned update : {0U, run_update}) {
        s.run.flags = update;
        EXPECT_NEAR(asked.metric({3.3, 6.1}).sizes[0], 4, 1e-5);
        EXPECT_NEAR(asked.metric({30, 6.1}).sizes[0], 7, 1e-5);
    }
    s.face().background.reset(); // of a face that could not be meshed: the rules know more than nothing
    s.params().physical_mode = size_mode_global;
    s.params().physical_size = 3;
    EXPECT_NEAR(asked.metric({3.3, 6.1}).sizes[0], 6, 1e-5);
}
