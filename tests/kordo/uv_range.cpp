// The range of parameters in which a face lives, its degenerate sides, and where surfaces close on themselves unsaid.
#include "kordo/uvtopo/uv_range.h"

#include "kordo/uvtopo/sides.h"
#include "support/kordo_models.h"

#include <algorithm>

constexpr double turn = 2 * M_PI, pole = M_PI / 2, inf = INFINITY;

static kordo_polyline circle(double from, double v)
{
    return kordo_segment({from, v}, {from + turn, v}, 20);
}

TEST(uv_range, is_one_period_and_ends_at_poles)
{
    const model_surface plane, cylinder{.kind = model_surface::cylinder},
        cone{.kind = model_surface::cone, .height = 3}, sphere{.kind = model_surface::sphere},
        torus{.kind = model_surface::torus};
    const struct {
        const char *what;
        const model_surface &surface;
        double range[2][2]; // as the CAD gives it
        std::vector<kordo_polyline> curves;
        vec2 low, high;
        const char *poles; // range sides that are one point
    } cases[] = {
        {"plane", plane, {{-inf, inf}, {-inf, inf}}, kordo_rectangle({1, 2}, {3, 4}), {1, 2}, {3, 4}, ""},
        {"cylinder", cylinder, {{0, turn}, {-inf, inf}}, {circle(0, 1), circle(0, 2)}, {0, 1}, {turn, 2}, ""},
        {"cylinder, further on", cylinder, {{0, turn}, {0, 5}}, {circle(1, 1)}, {1, 0}, {turn + 1, 5}, ""},
        {"cylinder, further back", cylinder, {{0, turn}, {0, 5}}, {circle(-1, 1)}, {-1, 0}, {turn - 1, 5}, ""},
        {"cone without end", cone, {{0, turn}, {-inf, inf}}, {circle(0, 1)}, {0, 1}, {turn, 3}, "vmax"},
        {"cone beyond its apex", cone, {{0, turn}, {-9, 9}}, {circle(0, 1)}, {0, -9}, {turn, 3}, "vmax"},
        {"other half of it", cone, {{0, turn}, {-inf, inf}}, {circle(0, 5)}, {0, 3}, {turn, 5}, "vmin"},
        {"sphere", sphere, {{0, turn}, {-pole, pole}}, {}, {0, -pole}, {turn, pole}, "vmin vmax"},
        {"torus without range", torus, {{-inf, inf}, {-inf, inf}}, {}, {0, 0}, {turn, turn}, ""},
    };
    const char *const names[4] = {"umin", "umax", "vmin", "vmax"};
    for (const auto &c : cases)
        for (const bool exchanged : {false, true}) {
            SCOPED_TRACE(c.what);
            kordo_fixture fixture;
            model_surface surface = c.surface;
            surface.exchanged = exchanged;
            std::vector<kordo_polyline> curves = c.curves;
            for (kordo_polyline &curve : curves)
                for (vec2 &uv : curve)
                    uv = exchanged ? vec2{uv.y, uv.x} : uv;
            kordo_face &face = *add_kordo_face(fixture, surface, curves);
            orvel_cad_face_set_surface_parametric_range(face.cad_face, c.range[exchanged], c.range[!exchanged]);
            number_kordo_model(fixture);
            face.size = curves.empty() ? 1 : face.size;
            ASSERT_EQ(kordo_face_fit_surface_range(face), 0);
            ASSERT_EQ(kordo_face_find_degenerate_sides(face), 0);
            ASSERT_EQ(kordo_face_cut_at_degenerate_sides(face), 0);
            std::string poles;
            for (int side = 0; side < 4; side++)
                if (face.range_side[exchanged ? side ^ 2 : side])
                    poles += std::string(poles.empty() ? "" : " ") + names[side];
            EXPECT_EQ(poles, c.poles);
            for (int k = 0; k < 2; k++) {
                EXPECT_NEAR(face.working_range.low[exchanged ? 1 - k : k], c.low[k], 1e-9);
                EXPECT_NEAR(face.working_range.high[exchanged ? 1 - k : k], c.high[k], 1e-9);
            }
        }
}

// Curves of a sphere that run along its pole keep only what leads there and away.
TEST(uv_range, curves_along_a_pole_are_cut)
{
    const vec2 a{0, 0}, b{0, pole}, c{1, pole}, d{1, 0};
    const auto path = [](const std::vector<vec2> &corners, int last_steps = 5) {
        kordo_polyline points{corners[0]};
        for (size_t i = 1; i < corners.size(); i++) {
            const kordo_polyline part =
                kordo_segment(corners[i - 1], corners[i], i + 1 < corners.size() ? 5 : last_steps);
            points.insert(points.end(), part.begin() + 1, part.end());
        }
        return points;
    };
    const struct {
        const char *what;
        kordo_polyline curve;
        std::vector<std::pair<vec2, vec2>> left; // ends
    } cases[] = {
        {"all of it", path({b, c}), {}},
        {"its start", path({b, c, d}), {{c, d}}},
        {"its end", path({a, b, c}), {{a, b}}},
        {"its middle", path({a, b, c, d}), {{a, b}, {c, d}}},
        {"all but one step at the end", path({a, b, c, d}, 1), {{a, b}, {c, d}}},
        {"nothing", path({a, d}), {{a, d}}},
    };
    for (const auto &[what, curve, left] : cases) {
        SCOPED_TRACE(what);
        kordo_fixture fixture;
        kordo_face &face =
            *add_kordo_face(fixture, {.kind = model_surface::sphere}, {curve, kordo_segment({0, -1}, {1, -1}, 5)});
        number_kordo_model(fixture);
        ASSERT_EQ(kordo_face_fit_surface_range(face), 0);
        ASSERT_EQ(kordo_face_find_degenerate_sides(face), 0);
        ASSERT_EQ(kordo_face_cut_at_degenerate_sides(face), 0);
        EXPECT_EQ(check_kordo_model(fixture.model), "");
        size_t found = 0;
        for (const kordo_curve *piece : face.curves) {
            if (!kordo_curve_is_present(piece) || piece == face.curves[1])
                continue;
            ASSERT_LT(found, left.size());
            EXPECT_NEAR(length(kordo_curve_end(*piece, kordo_first_end).uv - left[found].first), 0, 1e-9);
            EXPECT_NEAR(length(kordo_curve_end(*piece, kordo_last_end).uv - left[found].second), 0, 1e-9);
            found++;
        }
        EXPECT_EQ(found, left.size());
    }
}

// A torus that tells of one period only. The last step of the curve jumps across the other one.
TEST(uv_range, jumps_of_hidden_periods_are_taken_off_ends)
{
    for (const bool declared : {true, false}) {
        kordo_fixture fixture;
        kordo_polyline curve = kordo_segment({1, 0}, {1, turn - 0.05}, 20);
        curve.push_back({1, 0});
        curve[curve.size() - 2].y = turn - 1e-5;
        kordo_face &face = *add_kordo_face(fixture, {.kind = model_surface::torus}, {curve, circle(0, 1)});
        orvel_cad_face_set_surface_periodicity(face.cad_face, declared, 0, turn, 0);
        number_kordo_model(fixture);
        const int last = face.curves[0]->last_sample;
        ASSERT_EQ(kordo_face_fix_hidden_periodicity_ends(face), 0);
        EXPECT_EQ(face.curves[0]->last_sample, declared ? last - 1 : last);
        EXPECT_EQ((face.flags & kordo_face_hidden_v_periodicity) != 0, declared);
        EXPECT_EQ(kordo_curve_uv_point(*face.curves[0], kordo_last_end).side_class[kordo_vmax],
                  declared ? kordo_side_fixed : 0);
        ASSERT_EQ(kordo_face_fix_hidden_periodicity_inside(face), 0);
        EXPECT_EQ(face.curves[0]->last_sample, last - 1);
        EXPECT_EQ(check_kordo_model(fixture.model), "");
    }
}
