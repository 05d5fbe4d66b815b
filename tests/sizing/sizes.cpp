// The size wanted at a place: by curvatures known in closed form, by the caller's functions, by boundary layers.
#include "sizing/boundary_layer.h"
#include "sizing/cad_eval.h"
#include "sizing/line_maps.h"
#include "sizing/size_edge.h"
#include "sizing/size_face.h"
#include "support/sizing_run.h"

#include <random>

// Compares the sizes wanted on faces, edges, wires and in boundary layers with values known
// beforehand. Most tests set parameters, import a model and query one place directly, without
// cutting curves or meshing. The import turns relative lengths into absolute ones, so relative
// parameters have to be set before it, while several tests change absolute ones afterwards and
// expect the next query to use them. Callbacks get their data by pointer, and that data must live
// as long as the queries.
static constexpr double pi = 3.141592653589793;
// About 0.2783: the chord leaves the tangent at its end by 8 degrees, so its arc spans 16. A
// sphere of radius 10 therefore wants about 2.783.
static const double factor8 = 2 * std::sin(8 * pi / 180); // a chord that turns by 8 degrees, by its radius

// The smaller of what the shape and the caller want. Both start at infinity, so one that is left
// unset doesn't count. Failures are reported with EXPECT, since ASSERT can't be used in a function
// that returns a value.
static double face_size(const dcm_face &face, const vec2 &uv)
{
    float geometric = INFINITY, physical = INFINITY;
    EXPECT_EQ(size_face_geometric_iso(face, uv, geometric), 0);
    EXPECT_EQ(size_face_physical_iso(face, uv, nullptr, physical), 0);
    return std::min(geometric, physical);
}

// The fraction is of the parameter range between the first and last support points, not of the
// length.
static double edge_size(const dcm_edge &edge, double fraction)
{
    const double start = edge.support_t[0], end = edge.support_t[edge.support_count - 1];
    float size = 0;
    EXPECT_EQ(size_edge_iso(edge, start + fraction * (end - start), nullptr, size), 0);
    return size;
}

// ---- Parameters and rules ----

TEST(size_rules, relative_lengths)
{
    sizing_run r(model_square); // diagonal 10 sqrt 2
    // Half of the diagonal 14.142 is 7.071. The physical size of 2 lies below that, so the import
    // raises it to the minimum and says so once.
    r.params().min_size_relative = 0.5;
    r.params().physical_mode = size_mode_global;
    r.params().physical_size = 2;
    r.params().surface_angle = 0;
    ASSERT_EQ(r.import(), 0);
    const double size = 10 * std::sqrt(2.0);
    EXPECT_NEAR(r.params().min_size, 0.5 * size, 1e-12);
    EXPECT_EQ(r.params().physical_size, r.params().min_size);
    ASSERT_EQ(r.messages.size(), 1u);
    EXPECT_NE(r.messages[0].find("less than minimum size"), std::string::npos);
    EXPECT_NE(r.messages[0].find("(global_physical_size 2, min_size 7.07107)"), std::string::npos);
    // Holds although surface_angle is 0, so the 8 degrees don't come from that parameter. A circle
    // of this curvature would want a chord of ten diagonals.
    EXPECT_NEAR(r.params().fallback_curvature, 0.1 * factor8 / size, 1e-15);
}

TEST(size_rules, chord_and_ratio)
{
    veldra_params p;
    p.max_size = 50;
    // A chord at height h over its arc in a circle of radius r is 2 sqrt(h (2r - h)) long: for r =
    // 1 and h = 0.5 that is 2 sqrt(0.75), about 1.73.
    EXPECT_DOUBLE_EQ(size_chordal(p, 1, 0.5), 2 * std::sqrt(0.75));
    EXPECT_DOUBLE_EQ(size_chordal(p, 1, 2), 4);
    // An error of zero sets no limit, so the answer is max_size and not a chord of length zero.
    EXPECT_DOUBLE_EQ(size_chordal(p, 1, 0), 50);
    p.force_chordal_error = 1;
    EXPECT_DOUBLE_EQ(size_chordal(p, 1, 2), 3);
    // The values follow ln(b / a) / (b - a), which tends to 1 / a when both are equal. The last
    // case is close enough to equal for plain division to lose its digits to rounding.
    EXPECT_DOUBLE_EQ(size_log_ratio(1, 1), 1);
    EXPECT_NEAR(size_log_ratio(1, 2), std::log(2.0), 1e-7);
    EXPECT_NEAR(size_log_ratio(3, 3.000001F), 1 / 3.0, 1e-6);
}

// ---- Curvature ----

// A sphere wants the same size everywhere: at its poles, where its parameters collapse, on its seam and on its patches.
TEST(face_size, sphere)
{
    for (const bool tight : {false, true})
        for (const auto make : {model_sphere, model_sphere_patch}) {
            model_options options;
            options.scale = 10;
            sizing_run r(make, options);
            r.run.tight_uv_mode = tight;
            ASSERT_EQ(r.import(), 0);
            const dcm_face &face = r.model().faces[0];
            for (int i = 0; i <= 8; i++)
                for (int j = 0; j <= 8; j++) {
                    // Steps 0 and 8 lie on the border of the parameter plane, so on the whole
                    // sphere the grid includes both poles and both sides of the seam.
                    const vec2 uv{face.uv_min.x + i * face.uv_extent.x / 8, face.uv_min.y + j * face.uv_extent.y / 8};
                    EXPECT_NEAR(face_size(face, uv), 10 * factor8, 1e-4);
                }
            // Only one edge of the whole sphere has its size compared; those of the patch are
            // skipped.
            for (const dcm_edge &edge : face.edges)
                for (const double t : {0.0, 0.3, 1.0})
                    if (edge.id == 3 && make == model_sphere) { // a great circle
                        EXPECT_NEAR(edge_size(edge, t), 10 * factor8, 1e-2);
                    }
            // Collapsed parameters at the poles must not lead to complaints either.
            EXPECT_TRUE(r.messages.empty());
        }
}

// Sizes shrink towards the tip of a cone and stay positive there.
TEST(face_size, cone)
{
    sizing_run r(model_cone);
    // Keeps the minimum size far below the sizes near the tip. Otherwise neighbouring places could
    // be held to the same value and no longer shrink.
    r.params().min_size_relative = 1e-9;
    ASSERT_EQ(r.import(), 0);
    const dcm_face &face = r.model().faces[0];
    double last = INFINITY;
    // The places close in on the tip at v = 2, and each must want strictly less than the one
    // before.
    for (const double v : {0.0, 1.0, 1.9, 1.99, 2.0}) {
        const double size = face_size(face, {1, v});
        EXPECT_LT(size, last);
        EXPECT_GT(size, 1e-4);
        last = size;
    }
}

TEST(face_size, a_plane_gets_the_largest_size)
{
    // With an angle of 0 and of 8 degrees, a curvature of zero has to end at max_size.
    for (const double angle : {0.0, 8.0}) {
        sizing_run r(model_square);
        r.params().surface_angle = r.params().curve_angle = angle;
        r.params().flags |= params_anisotropic;
        ASSERT_EQ(r.import(), 0);
        EXPECT_NEAR(face_size(r.model().faces[0], {5, 5}), r.params().max_size, 1e-5);
        aniso_metric metric;
        int in_layer = 0;
        ASSERT_EQ(size_face_metric(r.model().faces[0], {5, 5}, nullptr, in_layer, metric), 0);
        for (const float size : metric.sizes)
            EXPECT_NEAR(size, r.params().max_size, 1e-5);
    }
}

// Quadrangles that follow the boundary take no directions from parameter lines, in any unit.
TEST(face_size, only_what_bends_one_way_has_a_frame_with_meshflow)
{
    // The weight is 1 where the two principal curvatures differ and so give a direction, as on the
    // cylinder and the torus. A plane and a sphere bend alike in all directions and get 0.
    const struct {
        cad_model_ptr (*make)(orvel_context *, const model_options &);
        float weight;
    } cases[] = {{model_square, 0}, {model_sphere, 0}, {model_cylinder, 1}, {model_torus, 1}};
    for (const auto &c : cases)
        for (const double scale : {1e-4, 1.0, 1e4}) {
            sizing_run r(c.make, {.scale = scale});
            r.run.optimise_meshflow = 1;
            r.params().flags |= params_anisotropic;
            ASSERT_EQ(r.import(), 0);
            const dcm_face &face = r.model().faces[0];
            aniso_metric metric;
            int in_layer = 0;
            // A place inside the face and off its middle.
            ASSERT_EQ(size_face_metric(face, 0.4 * face.uv_min + 0.6 * face.uv_max, nullptr, in_layer, metric), 0);
            EXPECT_EQ(metric.weight, c.weight) << r.cad->diagonal;
        }
}

TEST(curvature, cylinder)
{
    for (const bool inwards : {false, true}) {
        sizing_run r(model_cylinder);
        r.params().flags |= params_anisotropic;
        // Changed before the import. A radius of 5 gives a curvature of 0.2 round the cylinder and
        // 0 along it.
        r.cad->surfaces[0].r = 5;
        if (inwards) // u runs the other way round
            r.cad->surfaces[0].y = -r.cad->surfaces[0].y;
        ASSERT_EQ(r.import(), 0);
        surface_curvatures at;
        ASSERT_EQ(cad_eval_face_curvatures(r.model().faces[0], {1, 1}, at), 0);
        // The curvatures come in rising order. Turning the surface over changes the sign of the
        // round one, so the pair goes from (-0.2, 0) to (0, 0.2) and the straight direction moves
        // from index 1 to index 0.
        EXPECT_NEAR(at.curvature[0], inwards ? 0 : -0.2, 1e-12);
        EXPECT_NEAR(at.curvature[1], inwards ? 0.2 : 0, 1e-12);
        const vec2 &axis = at.direction[inwards ? 0 : 1];
        // Directions are given in the parameter plane: along the axis only v changes.
        EXPECT_NEAR(axis.x, 0, 1e-12);
        EXPECT_GT(std::abs(axis.y), 0.5);

        // Round the cylinder by the angle, far along it.
        aniso_metric metric;
        int in_layer = 0;
        // At u = 0 the direction round the cylinder is y and its axis is z, which the two checks
        // below rely on.
        ASSERT_EQ(size_face_metric(r.model().faces[0], {0, 1}, nullptr, in_layer, metric), 0);
        EXPECT_NEAR(metric_size_along(metric, {0, 1, 0}), 5 * factor8, 1e-5);
        EXPECT_NEAR(metric_size_along(metric, {0, 0, 1}), r.params().max_size, 1e-4);
    }
}

// The principal curvatures of a torus are known everywhere.
TEST(curvature, torus)
{
    sizing_run r(model_torus);
    ASSERT_EQ(r.import(), 0);
    // A fixed seed, so each run tests the same hundred places.
    std::mt19937 random(1);
    std::uniform_real_distribution<double> angle(0, 2 * pi);
    for (int i = 0; i < 100; i++) {
        const vec2 uv{angle(random), angle(random)};
        surface_curvatures at;
        ASSERT_EQ(cad_eval_face_curvatures(r.model().faces[0], uv, at), 0);
        // The tube has radius 1 and its centre circle radius 3. Across the tube the curvature is
        // -1 everywhere; round the torus it is -1/4 on the outside at v = 0, zero on top and 1/2
        // on the inside at v = pi.
        const double round = -std::cos(uv.y) / (3 + std::cos(uv.y));
        EXPECT_NEAR(at.curvature[0], std::min(-1.0, round), 1e-9);
        EXPECT_NEAR(at.curvature[1], std::max(-1.0, round), 1e-9);
    }
}

// Stretched elements are straight, and the circles that they follow bend within the surface: on top of a torus, where
// these have no curvature of their own, an element reaches as far as its width allows. Those of a cone are straight.
TEST(face_size, stretches_no_further_than_the_surface_runs_straight)
{
    for (const double scale : {0.01, 1.0, 100.0}) {
        sizing_run torus(model_torus, {.scale = scale}), cone(model_cone, {.scale = scale});
        for (sizing_run *r : {&torus, &cone}) {
            r->params().flags |= params_anisotropic;
            // Keeps the minimum size from taking part at any of the scales.
            r->params().min_size_relative = 1e-9;
            ASSERT_EQ(r->import(), 0);
        }
        aniso_metric metric;
        int in_layer = 0;
        // On top of the torus, at u = 0: x runs across the tube and y along the circle of radius
        // 3.
        ASSERT_EQ(size_face_metric(torus.model().faces[0], {0, pi / 2}, nullptr, in_layer, metric), 0);
        const double across = metric_size_along(metric, {1, 0, 0}), along = metric_size_along(metric, {0, 1, 0});
        EXPECT_NEAR(across, scale * factor8, 1e-4 * scale);
        EXPECT_GT(along, 3 * across);
        // The height of the arc over a chord of this length is its square over 8 times the radius.
        // At scale 1 the width is 0.278, so the length must be over 0.835, and under about 1.83
        // for the height to stay below 0.139.
        const double cut_off = along * along / (8 * 3 * scale); // by a chord of the circle
        EXPECT_LT(cut_off, 0.5 * across);

        const dcm_face &face = cone.model().faces[0];
        ASSERT_EQ(size_face_metric(face, {0, 1}, nullptr, in_layer, metric), 0);
        // The lines to the tip are straight in space and in the surface, so nothing but max_size
        // limits the length there.
        EXPECT_NEAR(metric.sizes[1], cone.params().max_size, 1e-4 * scale);
    }
}

// ---- The face mesher's record ----

struct counted_surface {
    orvel_cad_face *face;
    int calls = 0;
};

// Hands all arguments on unchanged, including outputs that aren't wanted, so a call through it
// gives the same result as a direct one.
static int evaluate(const double uv[2], double p[3], double u[3], double v[3], double uu[3], double w[3], double vv[3],
                    void *data)
{
    counted_surface &surface = *static_cast<counted_surface *>(data);
    surface.calls++;
    return orvel_cad_face_surface(surface.face, uv, p, u, v, uu, w, vv);
}

// At a place the surface is evaluated once for the point and once for all derivatives; at a pole the record takes the
// derivatives of a place nearby and keeps its own point. Sizes are those of the face.
TEST(surface_eval, evaluations_are_kept)
{
    sizing_run r(model_sphere);
    ASSERT_EQ(r.import(), 0);
    const dcm_face &face = r.model().faces[0];
    counted_surface surface{face.cad};
    mesh2d_surface_eval at;
    // The record is filled by hand here: the evaluator with its data, then the bounds and extents
    // of the face, all before the first move.
    at.surface = evaluate;
    at.surface_data = &surface;
    at.umin = face.uv_min.x, at.umax = face.uv_max.x, at.du = face.uv_extent.x;
    at.vmin = face.uv_min.y, at.vmax = face.uv_max.y, at.dv = face.uv_extent.y;
    // An ordinary place, and the pole, where all values of u meet in one point.
    for (const vec2 &uv : {vec2{1, 0.5}, vec2{1, pi / 2}}) {
        surface.calls = 0;
        surface_eval_move(at, uv);
        vec3 point, su, sv;
        ASSERT_EQ(cad_eval_get_derivatives(at, su, sv), 0);
        // At the pole itself the derivative by u has length cos(v) = 0 and the product would
        // vanish. A clear length shows that another place was used.
        EXPECT_GT(length(cross(su, sv)), 1e-6);
        // One call gives both derivatives. The pole may take more, so calls aren't counted there.
        if (uv.y < 1) {
            EXPECT_EQ(surface.calls, 1);
        }
        ASSERT_EQ(cad_eval_get_point(at, point), 0);
        // The point comes from the formula of the unit sphere: at the pole it must still be (0, 0,
        // 1), not the nearby place that gave the derivatives.
        EXPECT_NEAR(
            length(point - vec3{std::cos(uv.y) * std::cos(uv.x), std::cos(uv.y) * std::sin(uv.x), std::sin(uv.y)}), 0,
            1e-12);
        float own = 0, geometric = 0;
        // The last member links the place to the record, so the size is computed from the
        // derivatives kept there.
        size_place place{face, uv, nullptr, &at};
        ASSERT_EQ(size_geometric_iso_at_point(place, geometric), 0);
        // Counted after the first query, which may still evaluate. Asking again at the same place
        // must add nothing.
        const int calls = surface.calls;
        ASSERT_EQ(size_geometric_iso_at_point(place, geometric), 0);
        EXPECT_EQ(surface.calls, calls);
        // The same size without the record, straight from the face.
        ASSERT_EQ(size_face_geometric_iso(face, uv, own), 0);
        EXPECT_NEAR(geometric, own, 1e-5);
    }
}

// ---- The caller's sizes ----

// What rounding leaves of the second derivatives of a huge cylinder makes no singular place of it.
TEST(surface_eval, long_derivatives_may_be_rounded)
{
    constexpr double radius = 1e8;
    dcm_surface_measures measures;
    measures.duu2 = radius * radius;
    // The reference length is squared, so at 1e16 a relative error of 1e-14 already makes a
    // difference of about 200. That is far above this spread and still only rounding, while twice
    // the length is four times the square and a real change.
    measures.duu2_spread = 1;
    const auto is_singular = [&](double length) {
        return cad_eval_derivatives_inconsistent({{}, {}, {length, 0, 0}, {}, {}}, measures);
    };
    EXPECT_FALSE(is_singular(radius * (1 + 1e-14)));
    EXPECT_TRUE(is_singular(radius * 2));
}

TEST(face_size, size_functions)
{
    struct answers {
        double face, space;
    };
    // The smaller positive answer wins, and zero or less is no wish. What remains is held between
    // min_size and max_size: 0.001 becomes 0.1, while 99 and no answer at all become 14.
    const struct {
        answers given;
        double size;
    } cases[] = {{{3, 5}, 3}, {{5, 3}, 3}, {{0, 4}, 4}, {{0, 0}, 14}, {{-1, -1}, 14}, {{0.001, 0}, 0.1}, {{99, 0}, 14}};
    for (const auto &c : cases) {
        sizing_run r(model_square);
        // A copy that isn't const, as the callbacks take their data through a void pointer.
        answers given = c.given;
        r.params().geometric_mode = size_mode_none;
        r.params().physical_mode = size_mode_local;
        r.params().min_size = 0.1;
        r.params().max_size = 14;
        r.params().sizes.face_size = {[](int32_t, const double *, double *size, void *data) {
                                          *size = static_cast<answers *>(data)->face;
                                          return 0;
                                      },
                                      &given};
        r.params().sizes.xyz_size = {[](const double *xyz, double *size, void *data) {
                                         // The function in space must get the point of the
                                         // surface, whose x on this square equals the first
                                         // parameter, 2.
                                         EXPECT_EQ(xyz[0], 2);
                                         *size = static_cast<answers *>(data)->space;
                                         return 0;
                                     },
                                     &given};
        ASSERT_EQ(r.import(), 0);
        EXPECT_FLOAT_EQ(static_cast<float>(face_size(r.model().faces[0], {2, 5})), static_cast<float>(c.size));
    }
}

// As a metric function answers: xx, xy, yy, xz, yz, zz, or six zeros where it wants nothing.
static int write_metric(const vec3 &sizes, double *metric)
{
    std::fill_n(metric, 6, 0);
    // Only x decides whether there is a wish, so a case sets either all three sizes or none. A
    // size of 4 is written as 1/16.
    if (sizes.x > 0)
        metric[0] = 1 / (sizes.x * sizes.x), metric[2] = 1 / (sizes.y * sizes.y), metric[5] = 1 / (sizes.z * sizes.z);
    return 0;
}

TEST(face_size, metric_functions)
{
    struct answers { // sizes along x, y and z
        vec3 face, space;
    };
    // Two metrics combine direction by direction: (3, 1, 4) with (1, 2, 4) gives (1, 1, 4). One
    // made of zeros leaves the other as it is, and two of them leave max_size.
    const struct {
        answers given;
        vec3 sizes;
    } cases[] = {{{{}, {}}, {14, 14, 14}},
                 {{{}, {1, 2, 4}}, {1, 2, 4}},
                 {{{3, 1, 4}, {}}, {3, 1, 4}},
                 {{{3, 1, 4}, {1, 2, 4}}, {1, 1, 4}}};
    for (const auto &c : cases) {
        sizing_run r(model_square);
        answers given = c.given;
        r.params().flags |= params_anisotropic;
        r.params().geometric_mode = size_mode_none;
        r.params().physical_mode = size_mode_local;
        r.params().min_size = 0.01;
        r.params().max_size = 14;
        r.params().sizes.face_metric = {[](int32_t, const double *, double *metric, void *data) {
                                            return write_metric(static_cast<answers *>(data)->face, metric);
                                        },
                                        &given};
        r.params().sizes.xyz_metric = {[](const double *, double *metric, void *data) {
                                           return write_metric(static_cast<answers *>(data)->space, metric);
                                       },
                                       &given};
        ASSERT_EQ(r.import(), 0);
        aniso_metric metric;
        int in_layer = 0;
        ASSERT_EQ(size_face_metric(r.model().faces[0], {2, 5}, nullptr, in_layer, metric), 0);
        EXPECT_NEAR(metric_size_along(metric, {1, 0, 0}), c.sizes.x, 1e-5);
        EXPECT_NEAR(metric_size_along(metric, {0, 1, 0}), c.sizes.y, 1e-5);
        EXPECT_NEAR(metric_size_along(metric, {0, 0, 1}), c.sizes.z, 1e-5);
    }
}

// ---- Curves ----

TEST(edge_size, circles_and_wires)
{
    sizing_run disc(model_disc);
    ASSERT_EQ(disc.import(), 0);
    const dcm_edge &circle = disc.model().faces[0].edges[0];
    EXPECT_NEAR(edge_size(circle, 0.3), factor8, 1e-3);
    aniso_metric metric;
    // A quarter of the way through the support points is the top of the circle, where the curve
    // runs along x.
    ASSERT_EQ(size_edge_metric(circle, circle.support_t[circle.support_count / 4], nullptr, metric), 0);
    EXPECT_NEAR(metric_size_along(metric, {1, 0, 0}), factor8, 1e-2); // along it, at the top of the circle
    // The curve's shape limits the size along it only, so across it the size is much larger.
    EXPECT_GT(metric_size_along(metric, {0, 1, 0}), 1);

    sizing_run wire(model_wire); // a helix of radius 1 and slope 0.1
    ASSERT_EQ(wire.import(), 0);
    const dcm_wire &helix = wire.model().wires[0];
    const int middle = helix.support_count / 2;
    float size = 0;
    // A helix of radius 1 and slope 0.1 bends like a circle of radius 1 + 0.1 * 0.1 = 1.01, which
    // wants about 0.281.
    ASSERT_EQ(size_wire_iso(helix, helix.support_t[middle], helix.support_xyz[middle], size), 0);
    EXPECT_NEAR(size, 1.01 * factor8, 5e-3);
    // A metric function that answers nothing changes nothing.
    wire.params().physical_mode = size_mode_local;
    wire.params().sizes.xyz_metric = {[](const double *, double *, void *) { return 0; }, nullptr};
    ASSERT_EQ(size_wire_metric(helix, helix.support_t[middle], helix.support_xyz[middle], metric), 0);
    vec3 tangent;
    // A direction along the helix is needed to read the metric, since the curvature limits the
    // size only there.
    ASSERT_EQ(dcm_polyline_tangent_at(nullptr, &helix, helix.support_t[middle], tangent), 0);
    EXPECT_NEAR(metric_size_along(metric, tangent), 1.01 * factor8, 5e-3);
    // Now above the 0.281 that the curvature wants, so the minimum takes over along the curve.
    wire.params().min_size = 0.5;
    ASSERT_EQ(size_wire_metric(helix, helix.support_t[middle], helix.support_xyz[middle], metric), 0);
    EXPECT_NEAR(metric_size_along(metric, tangent), 0.5, 1e-6);
}

TEST(edge_size, ridges)
{
    // The box folds at all of its curves; a square is free at all of them; a seam is smooth, and a pole is no curve.
    // Flat sheets don't fold, whatever side they look to, nor does a face at a line inside it.
    const struct {
        cad_model_ptr (*make)(orvel_context *, const model_options &);
        double angle;
        bool restricted;
        int ridges;
    } cases[] = {{model_box, 45, false, 12},
                 {model_box, 91, false, 0},
                 {model_square, 45, false, 4},
                 {model_square, 45, true, 0},
                 {model_box, 45, true, 0},
                 {model_sphere_patch, 45, false, 4},
                 {model_capped_cylinder, 45, false, 2},
                 {model_sphere, 45, false, 0},
                 {model_sheets, 45, false, 8},
                 {model_tee, 45, false, 8},
                 {model_cone, 45, false, 1}};
    for (const auto &c : cases) {
        sizing_run r(c.make);
        r.run.refined_ridges_angle = c.angle;
        r.run.ridges_refinement_ralm_scope = c.restricted;
        r.params().size_on_ridges = 0.05;
        ASSERT_EQ(r.import(), 0);
        // Has to run before the sizes are asked for: it sets the flag that is compared with the
        // size below.
        ASSERT_EQ(pass_mark_ridge_edges(r.model()), 0);
        int ridges = 0;
        for (const dcm_curve_spec &spec : r.model().curve_specs) {
            const bool ridge = spec.reference->flags & dcm_edge_ridge;
            ridges += ridge;
            // Checked both ways: a marked curve wants the ridge size of 0.05, and one that isn't
            // marked must want more.
            EXPECT_EQ(edge_size(*spec.reference, 0.5) < 0.0501, ridge);
        }
        EXPECT_EQ(ridges, c.ridges) << r.cad->name;
    }
}

// ---- Boundary layers ----

// Also when an update is the first to bring in the caller's local sizes.
TEST(boundary_layers, heights)
{
    for (const bool in_update : {false, true}) {
        sizing_run r(model_square);
        r.params().flags |= params_anisotropic;
        // For the update case the import sees no local sizes, so the layers can't have been set up
        // from the callback there.
        r.params().physical_mode = in_update ? size_mode_global : size_mode_local;
        r.params().min_size = 0.01;
        // The first height is 1 and each next one is twice the last. The bands of 1, 2 and 4 end
        // at distances 1, 3 and 7, so a count of 2 is followed by one more band before the layers
        // stop.
        r.params().sizes.boundary_layer = {
            [](int32_t id, int32_t *count, double *size, double *height, double *growth, void *) {
                *count = id == 1 ? 2 : 0; // along y = 0
                *size = 3, *height = 1, *growth = 2;
                return 0;
            },
            nullptr};
        ASSERT_EQ(r.import(), 0);
        r.params().physical_mode = size_mode_local;
        // With the mode now local, this call has to bring in the layers that the import left out.
        ASSERT_EQ(dcm_compute_line_backmaps(r.model()), 0);
        // 0.5 lies in the first band, 2.5 in the second and 6.5 in the third. 7.5 is beyond 7,
        // marked by a height of 0, and gets max_size in both directions.
        const struct {
            double distance, height;
        } cases[] = {{0.5, 1}, {2.5, 2}, {6.5, 4}, {7.5, 0}};
        for (const auto &c : cases) {
            aniso_metric metric;
            int in_layer = 0;
            ASSERT_EQ(size_face_metric(r.model().faces[0], {5, c.distance}, nullptr, in_layer, metric), 0);
            EXPECT_EQ(in_layer, c.height > 0);
            EXPECT_NEAR(metric_size_along(metric, {1, 0, 0}), c.height > 0 ? 3 : r.params().max_size, 1e-4);
            EXPECT_NEAR(metric_size_along(metric, {0, 1, 0}), c.height > 0 ? c.height : r.params().max_size, 1e-4);
        }
    }
}

// Layers without a size along the edge leave that to the other sizes; no layers, and some that can't be, are none.
TEST(boundary_layers, that_ask_for_little)
{
    // The first four are the callback's answer. The size expected across the layers is 0 where
    // there should be none, and the text is empty where nothing should be said.
    struct answer {
        int count;
        double size, height, growth, across;
        const char *said;
    };
    const char *const wrong = "Wrong boundary layers specifications on edge with id 1 \n";
    // A size of 0 or -1 keeps the layers. A negative count means none and is silent, but a height
    // or growth of 0 drops the layers with a message.
    for (const answer &a : {answer{2, 0, 1, 2, 1, ""}, {2, -1, 1, 2, 1, ""}, {-3, 3, 1, 2, 0, ""}, {2, 3, 0, 2, 0, wrong},
                            {2, 3, 1, 0, 0, wrong}}) {
        sizing_run r(model_square);
        r.params().flags |= params_anisotropic;
        r.params().physical_mode = size_mode_local;
        r.params().sizes.boundary_layer = {
            [](int32_t id, int32_t *count, double *size, double *height, double *growth, void *data) {
                const answer &given = *static_cast<const answer *>(data);
                *count = id == 1 ? given.count : 0;
                *size = given.size, *height = given.height, *growth = given.growth;
                return 0;
            },
            const_cast<answer *>(&a)};
        ASSERT_EQ(r.import(), 0);
        r.params().max_size = 7; // lengths are resolved after the import
        int found = 0;
        aniso_metric metric;
        // Half a unit from the edge, within the first layer of height 1.
        ASSERT_EQ(size_boundary_layer_nearest(r.params(), {5, 0.5, 0}, found, metric), 0);
        ASSERT_EQ(found, a.across > 0);
        // The metric is read only if layers were found. Along the edge the answer must then be
        // max_size, as the callback gave no size.
        EXPECT_TRUE(!found || metric_size_along(metric, {1, 0, 0}) == 7);
        EXPECT_TRUE(!found || metric_size_along(metric, {0, 1, 0}) == a.across);
        EXPECT_EQ(r.messages, *a.said ? message_texts{a.said} : message_texts{});
    }
}

// Thin layers along y = 0 hide nothing of the thick ones along x = 0, also near the corner, in any unit.
TEST(boundary_layers, thick_beside_thin_ones)
{
    // The smaller unit shows that no fixed length takes part in the search.
    for (const double unit : {1.0, 1e-3}) {
        model_options options;
        options.scale = unit;
        sizing_run r(model_square, options);
        r.params().flags |= params_anisotropic;
        r.params().physical_mode = size_mode_local;
        r.params().sizes.boundary_layer = {
            [](int32_t id, int32_t *count, double *size, double *height, double *growth, void *data) {
                const double scale = *static_cast<const double *>(data);
                *count = id == 1 || id == 4;
                *size = 3 * scale, *height = (id == 4 ? 1 : 0.01) * scale, *growth = 1;
                return 0;
            },
            const_cast<double *>(&unit)};
        ASSERT_EQ(r.import(), 0);
        ASSERT_EQ(dcm_compute_line_backmaps(r.model()), 0);
        // 0.1 from the thin layers, which are only 0.01 high, and 0.5 from the thick ones, which
        // reach 1. Taking the nearest curve alone would find no layer here.
        const vec3 at = unit * vec3{0.5, 0.1, 0}; // nearer to the thin layers, but beyond them
        int found = 0;
        aniso_metric metric;
        ASSERT_EQ(size_boundary_layer_nearest(r.params(), at, found, metric), 0);
        EXPECT_EQ(found, 1);
        // The height of the thick layers, measured along x, which is across the curve at x = 0.
        EXPECT_NEAR(metric_size_along(metric, {1, 0, 0}), unit, 1e-5 * unit);
    }
}

// However many points a curve has, it takes no more segments than its shape needs.
TEST(boundary_layers, finely_sampled_curves)
{
    model_options options;
    // Far more points than the circle needs, so one segment per point would break the limit of 250
    // below.
    options.samples = 4096;
    sizing_run r(model_disc, options);
    r.params().flags |= params_anisotropic;
    r.params().physical_mode = size_mode_local;
    r.params().sizes.boundary_layer = {
        [](int32_t, int32_t *count, double *size, double *height, double *growth, void *) {
            *count = 1, *size = 0.3, *height = 0.1, *growth = 1;
            return 0;
        },
        nullptr};
    ASSERT_EQ(r.import(), 0);
    EXPECT_LT(r.params().boundary_layers->segments.count, 250);
    int found = 0;
    aniso_metric metric;
    // 0.05 inside the unit circle, so within the layer of height 0.1. It shows that fewer segments
    // still lie close enough to the curve.
    ASSERT_EQ(size_boundary_layer_nearest(r.params(), {0.95, 0, 0}, found, metric), 0);
    EXPECT_EQ(found, 1);
    EXPECT_NEAR(metric_size_along(metric, {1, 0, 0}), 0.1, 1e-3);
}

// No curve has layers: the callback is asked once per curve and never again.
TEST(boundary_layers, none)
{
    sizing_run r(model_square);
    int calls = 0;
    r.params().flags |= params_anisotropic;
    r.params().physical_mode = size_mode_local;
    r.params().sizes.boundary_layer = {[](int32_t, int32_t *count, double *, double *, double *, void *data) {
                                           *count = 0;
                                           ++*static_cast<int *>(data);
                                           return 0;
                                       },
                                       &calls};
    ASSERT_EQ(r.import(), 0);
    aniso_metric metric;
    int in_layer = 0;
    // The first place lies on the curve at y = 0 and the others further in. If an empty answer
    // weren't remembered, each query could ask the callback again.
    for (int i = 0; i < 5; i++)
        ASSERT_EQ(size_face_metric(r.model().faces[0], {5, 1.0 * i}, nullptr, in_layer, metric), 0);
    // One call for each of the square's four curves, and none added by the five queries.
    EXPECT_EQ(calls, 4);
    EXPECT_EQ(in_layer, 0);
}
