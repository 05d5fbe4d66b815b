// The sizes along curves and at their points.
#include "sizing/line_maps.h"
#include "support/sizing_run.h"

// Checks two results on small models: the samples that dcm_compute_line_backmaps keeps along
// curves, and the sizes that dcm_compute_line_maps then puts at the points. A typical test sets
// its parameters, imports the model, computes the backmaps, cuts the curves with cut_all and
// computes the maps. That order matters, because the maps fill points that exist only once the
// curves are cut. cut_all gives each curve n segments, so n + 1 points with its ends, and stops at
// the first curve that fails.
static int cut_all(dcm &model, int n)
{
    for (const dcm_curve_spec &spec : model.curve_specs)
        TRY(cut_curve(model, spec, n));
    return status_ok;
}

// An anisotropic metric is judged by the least of its three principal sizes, so one comparison
// serves both kinds of run.
static double smallest(const aniso_metric &size, bool anisotropic)
{
    return static_cast<double>(anisotropic ? std::min({size.sizes[0], size.sizes[1], size.sizes[2]}) : size.size());
}

// Faces that ask for different sizes meet on a curve: the smaller one holds along it, before the curve is cut, at its
// points, and in the next pass.
TEST(line_maps, the_smaller_size_around_a_curve)
{
    for (const bool anisotropic : {false, true}) {
        sizing_run r(model_capped_cylinder);
        // With the curvature off, only the callbacks below and the bounds decide the sizes.
        r.params().geometric_mode = size_mode_none;
        r.params().physical_mode = size_mode_local;
        r.params().min_size = 0.1;
        r.params().max_size = 10;
        r.params().flags = anisotropic ? params_anisotropic : 0;
        // Isotropic runs take their sizes from this function and anisotropic ones from the metric
        // below. Both want 1 + id, so the expected values are the same.
        r.params().sizes.face_size = {[](int32_t id, const double *, double *size, void *) {
                                          *size = 1 + id;
                                          return 0;
                                      },
                                      nullptr};
        // Entries 0, 2 and 5 are the diagonal, each one over the square of the size: a face with
        // id 2 writes 1/9 for a size of 3.
        r.params().sizes.face_metric = {[](int32_t id, const double *, double *metric, void *) {
                                            metric[0] = metric[2] = metric[5] = 1.0 / ((1 + id) * (1 + id));
                                            return 0;
                                        },
                                        nullptr};
        ASSERT_EQ(r.import(), 0);
        dcm &model = r.model();
        ASSERT_EQ(dcm_compute_line_backmaps(model), 0);
        ASSERT_EQ(cut_all(model, 9), 0);
        for (const int pass : {1, 2}) {
            r.run.pass = pass;
            // Cleared for each pass, so that sizes left by the first can't make the second look
            // right.
            model.sizes.fill({});
            ASSERT_EQ(dcm_compute_line_maps(model), 0);
            for (const dcm_curve_spec &spec : model.curve_specs) {
                // Starts above the sizes asked for here. A seam lists its one face twice, which
                // doesn't change the minimum.
                int least = 100;
                for (const int_pair &use : multimap_items(model.curves, spec.id))
                    least = std::min(least, 1 + model.faces[use.a].id);
                // The ends are left out: a vertex also belongs to other curves, whose faces may
                // want something smaller.
                for (int k = 1; k < spec.backmap_sizes.count - 1; k++)
                    EXPECT_NEAR(smallest(spec.backmap_sizes[k], anisotropic), least, 1e-5);
                // Nine segments have points 0 to 9, so 1 to 8 are the inner ones.
                for (int k = 1; k < 9; k++)
                    EXPECT_NEAR(smallest(model.sizes[spec.reference->points[k]], anisotropic), least, 1e-5);
            }
        }
    }
}

// The side of the parameter plane at a pole is one place, whatever length rounding gives it.
TEST(line_maps, poles_are_not_sampled)
{
    // The tiny offset keeps coordinates near the axis at about 1e-16 instead of zero, so the side
    // at the pole has a length that is nothing but rounding.
    sizing_run r(model_sphere, {.scale = 3, .offset = {1e-16, 1e-16, -3}});
    r.params().flags = params_anisotropic;
    ASSERT_EQ(r.import(), 0);
    // Starts after the import, so only what the backmaps print is compared.
    testing::internal::CaptureStdout();
    EXPECT_EQ(dcm_compute_line_backmaps(r.model()), 0);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), ""); // complaints of directions without length
}

// One corner of a unit square wants 1, the others 4, and sizes grow by 0.5 a unit of length.
TEST(line_maps, sizes_grow_along_curves)
{
    // The lambda fixes the second argument of model_tiles at 1, which gives it the signature that
    // sizing_run takes.
    sizing_run r([](orvel_context *context, const model_options &options) { return model_tiles(context, 1, options); });
    veldra_params &params = r.params();
    params.geometric_mode = size_mode_none;
    params.physical_mode = size_mode_local;
    params.max_size = 4;
    // The growth is held twice, as a ratio and as its logarithm. A test that sets one must set the
    // other to match.
    params.gradation = std::exp(0.5);
    params.gradation_log = 0.5;
    // The callback reads this through its pointer at each call, so the id stored after the import
    // is the one that later calls compare with.
    int corner = 0;
    params.sizes.point_size = {[](int32_t id, double *size, void *data) {
                                   *size = id == *static_cast<int *>(data) ? 1 : -1;
                                   return 0;
                               },
                               &corner};
    ASSERT_EQ(r.import(), 0);
    dcm &model = r.model();
    corner = model.vertex_points[0].id;
    ASSERT_EQ(dcm_compute_line_backmaps(model), 0);
    ASSERT_EQ(cut_all(model, 4), 0);
    r.run.pass = 2;
    ASSERT_EQ(dcm_compute_line_maps(model), 0);
    const vec3 at = model.xyz[0];
    for (int i = 0; i < model.point_count(); i++) {
        const vec3 way = model.xyz[i] - at;
        // The sum is the way along the sides, not the straight distance: the opposite corner is 2
        // away and gets 1 + 0.5 * 2 = 2, still below max_size.
        EXPECT_NEAR(model.sizes[i].size(), 1 + 0.5 * (std::abs(way.x) + std::abs(way.y)), 1e-5);
    }
}

// The curve has no points of its own between its ends. Its sizes are sampled where they leave the line between others:
// at the lowest place of a wedge, and closely at the edges of a narrow band, but nowhere along a line.
TEST(line_maps, sizes_change_along_a_straight_curve)
{
    // Half the width of the band, and how far around its two edges no values are compared.
    constexpr double narrow = 0.1, edge = 0.03;
    // The wedge needs its two ends and x = 5, the straight line just its ends. The band needs at
    // least six: the ends and a close pair at each of the two jumps.
    struct {
        double (*size)(double x);
        int least_samples, most_samples;
    } cases[] = {
        {[](double x) { return 0.5 + std::abs(x - 5); }, 3, 3},
        {[](double x) { return 0.5 + 0.3 * x; }, 2, 2},
        {[](double x) { return std::abs(x - 3.3) < narrow ? 0.1 : 2; }, 6, 40},
    };
    // Not const, since the address of the case goes to the callback as a plain void pointer.
    for (auto &c : cases) {
        sizing_run r(model_square);
        r.params().geometric_mode = size_mode_none;
        r.params().physical_mode = size_mode_local;
        r.params().max_size = 100;
        // On this square the first parameter is x, so the size varies along the curve at y = 0.
        r.params().sizes.face_size = {[](int32_t, const double *uv, double *size, void *data) {
                                          *size = static_cast<decltype(&cases[0])>(data)->size(uv[0]);
                                          return 0;
                                      },
                                      &c};
        ASSERT_EQ(r.import(), 0);
        ASSERT_EQ(dcm_compute_line_backmaps(r.model()), 0);
        const dcm_curve_spec &spec = r.model().curve_specs[0]; // along y = 0
        ASSERT_GE(spec.backmap_sizes.count, c.least_samples);
        ASSERT_LE(spec.backmap_sizes.count, c.most_samples);
        // Kept from one x to the next: x only grows, so the search never has to go back. The last
        // x is 9.98, short of the curve's end at 10.
        int k = 1;
        for (double x = 0.02; x < 10; x += 0.04) {
            // Leaves out x within 0.03 of 3.2 and 3.4, where a line between two samples can't
            // follow a jump from 2 to 0.1.
            if (std::abs(std::abs(x - 3.3) - narrow) < edge)
                continue;
            while (spec.backmap_abscissae[k] < x)
                k++;
            const double from = spec.backmap_abscissae[k - 1], to = spec.backmap_abscissae[k];
            const double low = spec.backmap_sizes[k - 1].size(), high = spec.backmap_sizes[k].size();
            // Reads the samples as straight lines between neighbours. In the wedge, x = 2.5 lies
            // halfway from 5.5 to 0.5 and gives 3, which is 0.5 + 2.5.
            EXPECT_NEAR(low + (x - from) / (to - from) * (high - low), c.size(x), 0.05 * c.size(x)) << x;
        }
    }
}

// What one corner wants fades along the whole curve, whether or not functions might change the sizes between.
TEST(line_maps, sizes_of_corners_reach_as_far_as_the_curve)
{
    // Turning the curvature on adds a size function that could vary along a curve, though a flat
    // square gives it nothing to find.
    for (const bool curvature : {false, true}) {
        sizing_run r(model_square);
        r.params().geometric_mode = curvature ? size_mode_global : size_mode_none;
        r.params().physical_mode = size_mode_local;
        r.params().max_size = 2;
        r.params().sizes.point_size = {[](int32_t, double *size, void *) {
                                           *size = 0.01;
                                           return 0;
                                       },
                                       nullptr};
        ASSERT_EQ(r.import(), 0);
        ASSERT_EQ(dcm_compute_line_backmaps(r.model()), 0);
        for (const dcm_curve_spec &spec : r.model().curve_specs) {
            // Just the two ends: no sample between them brings in the max_size of 2.
            EXPECT_EQ(spec.backmap_sizes.count, 2);
            // Sizes are floats, so an exact comparison needs 0.01f; the double 0.01 is a different
            // number.
            EXPECT_EQ(spec.backmap_sizes[0].size(), 0.01f);
        }
    }
}

// A point takes the longer of the segments beside it, held between min_size and max_size and
// lowered to the wanted size if that is smaller. With abscissae 0, 1, 3, 6, 10 the segments are 1,
// 2, 3 and 4, so the points get 1, 2, 3, 4 and 4.
TEST(line_maps, imposed_points_have_the_size_of_their_segments_or_a_smaller_one_wanted)
{
    // An end set apart takes the length of the next segment inwards: the first point gets 2
    // instead of 1, or the last 3 instead of 4. If both ends are apart and there are only two
    // segments, each end keeps its own: 4, and 6 held to 5.
    constexpr int first_apart = 2, last_apart = 4;
    const struct {
        std::vector<double> abscissae;
        int properties;
        std::vector<double> sizes;
        double wanted = 5;
    } cases[] = {
        {{0, 1, 3, 6, 10}, 0, {1, 2, 3, 4, 4}},
        {{0, 1, 3, 6, 10}, 0, {1, 2, 2.5, 2.5, 2.5}, 2.5},
        {{0, 1, 3, 6, 10}, first_apart, {2, 2, 3, 4, 4}},
        {{0, 1, 3, 6, 10}, last_apart, {1, 2, 3, 4, 3}},
        {{0, 4, 10}, first_apart, {5, 5, 5}},
        {{0, 4, 10}, first_apart | last_apart, {4, 5, 5}},
        {{0, 0.1, 10}, 0, {0.5, 5, 5}},
        {{0, 10}, first_apart | last_apart, {5, 5}},
    };
    for (const auto &c : cases) {
        sizing_run r(model_square);
        r.params().min_size = 0.5;
        r.params().max_size = 5;
        r.params().physical_mode = size_mode_global;
        r.params().physical_size = c.wanted;
        ASSERT_EQ(r.import(), 0);
        dcm &model = r.model();
        dcm_edge &edge = model.faces[0].edges[0];
        ASSERT_EQ(dcm_compute_line_backmaps(model), 0);
        // One segment fewer than abscissae, so the copy below fills the edge's array exactly and
        // doesn't run past it.
        ASSERT_EQ(cut_all(model, static_cast<int>(c.abscissae.size()) - 1), 0);
        // Only the abscissae change and the points stay where the even cut put them, so the
        // expected sizes show that lengths are taken from the abscissae.
        std::copy(c.abscissae.begin(), c.abscissae.end(), edge.discretization.abscissae.begin());
        edge.flags |= dcm_edge_imposed;
        model.flags |= dcm_imposed;
        // Holds the properties of the imposed edge. The test owns it and deletes it once the sizes
        // are checked.
        model.dcad = orvel_dcad_new(r.cad->cad);
        orvel_dcad_edge_discretization *imposed = nullptr;
        ASSERT_EQ(orvel_dcad_get_edge_discretization(model.dcad, edge.cad, &imposed), 0);
        for (const int property : {first_apart, last_apart})
            if (c.properties & property) {
                ASSERT_EQ(orvel_dcad_edge_discretization_set_property(imposed, property), 0);
            }
        ASSERT_EQ(dcm_compute_line_maps(model), 0);
        for (size_t k = 0; k < c.sizes.size(); k++) {
            EXPECT_NEAR(model.sizes[edge.points[static_cast<int>(k)]].size(), c.sizes[k], 1e-6);
            EXPECT_TRUE(model.point_flags[edge.points[static_cast<int>(k)]] & dcm_point_imposed_size);
        }
        orvel_dcad_delete(model.dcad);
    }
}

// An update may have made it larger than the first pass did.
TEST(line_maps, later_passes_take_embedded_points_as_they_are)
{
    sizing_run r(model_embedded_point);
    ASSERT_EQ(r.import(), 0);
    dcm &model = r.model();
    const int point = model.faces[0].embedded_points[0].point;
    // Set for both passes, so the pass number alone tells whether the size is computed or kept.
    r.run.flags |= run_update;
    for (const int pass : {1, 2}) {
        r.run.pass = pass;
        ASSERT_EQ(dcm_compute_line_backmaps(model), 0);
        ASSERT_EQ(cut_all(model, 4), 0);
        ASSERT_EQ(dcm_compute_line_maps(model), 0);
        // The first pass gives max_size. The test then doubles it, and the second pass must leave
        // 2 * max_size alone.
        EXPECT_FLOAT_EQ(model.sizes[point].size(), static_cast<float>(pass * r.params().max_size));
        model.sizes[point].size() *= 2;
    }
}

// Each corner gets the shorter of its two sides. The sides are 3, 5 and 4, so the corners get
// min(3, 4) = 3, min(3, 5) = 3 and min(5, 4) = 4.
TEST(line_maps, corners_of_a_fixed_triangle)
{
    sizing_run r(model_square);
    const double xyz[9] = {0, 0, 1, 3, 0, 1, 0, 4, 1};
    const int32_t ids[3] = {101, 102, 103};
    // Added before the import, which is what carries it over into the model's polygonal_faces.
    orvel_cad_polygonal_face *triangle = orvel_cad_polygonal_face_new(r.cad->cad, 9, 3, xyz);
    ASSERT_EQ(orvel_cad_polygonal_face_set_points_ids(triangle, ids), 0);
    ASSERT_EQ(r.import(), 0);
    ASSERT_EQ(dcm_compute_line_backmaps(r.model()), 0);
    ASSERT_EQ(cut_all(r.model(), 2), 0);
    ASSERT_EQ(dcm_compute_line_maps(r.model()), 0);
    const double expected[3] = {3, 3, 4};
    for (int k = 0; k < 3; k++)
        EXPECT_NEAR(r.model().sizes[r.model().polygonal_faces[0].points[k]].size(), expected[k], 1e-6);
}

// Every point of every model gets a size within the bounds, in every pass.
TEST(line_maps, all_models)
{
    for (const model_case &c : all_models())
        for (const bool anisotropic : {false, true}) {
            sizing_run r(c.make);
            r.params().flags = anisotropic ? params_anisotropic : 0;
            r.params().physical_mode = size_mode_global;
            r.params().physical_size_relative = 0.1;
            r.params().min_size_relative = 0.001;
            r.params().gradation = 1.5;
            r.params().gradation_log = std::log(1.5);
            r.run.size_computation = 1;
            ASSERT_EQ(r.import(), 0) << c.name;
            dcm &model = r.model();
            ASSERT_EQ(dcm_compute_line_backmaps(model), 0) << c.name;
            // Models without faces are only tested up to the backmaps.
            if (model.faces.empty())
                continue;
            ASSERT_EQ(cut_all(model, 8), 0) << c.name;
            for (const int pass : {1, 2}) {
                r.run.pass = pass;
                for (const bool done : {false, true}) {
                    // Each pass runs with the flag cleared and then set, and both must keep the
                    // bounds.
                    model.flags = done ? model.flags | dcm_surface_done : model.flags & ~dcm_surface_done;
                    ASSERT_EQ(dcm_compute_line_maps(model), 0) << c.name;
                    for (const aniso_metric &size : model.sizes) {
                        EXPECT_GE(smallest(size, anisotropic), 0.999 * r.params().min_size) << c.name;
                        // Only the smallest size has this upper bound, as an anisotropic metric
                        // may be longer in its other directions. The factors leave room for
                        // rounding.
                        EXPECT_LE(smallest(size, anisotropic), 1.001 * r.params().physical_size) << c.name;
                    }
                }
            }
        }
}
