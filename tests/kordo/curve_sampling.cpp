// Curves of a CAD as samples: they follow the curve, on the face and in space, whatever the CAD is like.
#include "kordo/core/curve_sampling.h"

#include "support/allocation.h"
#include "support/sampled_curve.h"

#include <random>

namespace
{

constexpr double turn = 2 * M_PI;

bool plane(const vec2 &uv, vec3 &p)
{
    p = {uv.x, uv.y, 0};
    return true;
}

// The radius is 1, so lengths in the parameters equal lengths on the surface.
bool cylinder(const vec2 &uv, vec3 &p)
{
    p = {std::cos(uv.x), std::sin(uv.x), uv.y};
    return true;
}

// The parameters are longitude and latitude; at a latitude of a quarter turn the cosine vanishes
// and all longitudes meet in one point.
bool sphere(const vec2 &uv, vec3 &p)
{
    p = {std::cos(uv.x) * std::cos(uv.y), std::sin(uv.x) * std::cos(uv.y), std::sin(uv.y)};
    return true;
}

bool unit_circle(double t, vec2 &uv)
{
    uv = {std::cos(t), std::sin(t)};
    return true;
}

// Its 3D curve, at a height above the plane.
auto circle_at(const std::function<double(double)> &height)
{
    // The height is copied into the closure, because the argument is often a temporary that is
    // gone by the time the curve is sampled.
    return [height](double t, vec3 &p) {
        p = {std::cos(t), std::sin(t), height(t)};
        return true;
    };
}

bool along_x(double t, vec2 &uv)
{
    uv = {t, 0};
    return true;
}

bool along_x_in_space(double t, vec3 &p)
{
    p = {t, 0, 0};
    return true;
}

curve_definition on_plane(bool (*uv_curve)(double, vec2 &), double tmax)
{
    return {.surface = plane, .uv_curve = uv_curve, .tmax = tmax};
}

// The surface repeats in x after one turn; the 0 says that it does not repeat in y.
curve_definition on_cylinder(const std::function<bool(double, vec2 &)> &uv_curve)
{
    return {.surface = cylinder, .uv_curve = uv_curve, .tmax = turn, .period = {turn, 0}};
}

// Equal neighbours fail, too. The assertion leaves only this helper, so the calling test goes on
// after a failure.
void expect_increasing(const sampled_curve &s)
{
    for (int k = 0; k + 1 < s.count(); k++)
        ASSERT_LT(s[k].t, s[k + 1].t);
}

} // namespace

TEST(curve_sampling, a_circle_and_a_line_cost_what_they_need)
{
    for (const int kind : {0, 1, 2}) { // by the uv curve, by the 3D curve, by both
        curve_definition d = on_plane(unit_circle, turn);
        if (kind > 0)
            d.curve3d = circle_at([](double) { return 0.0; });
        // The second and third rounds have the same functions and differ in this flag alone.
        d.well_defined = kind == 2;
        sampled_curve s(d);
        s.sample();
        ASSERT_EQ(s.done, 1);
        expect_increasing(s);
        EXPECT_EQ(s[0].t, 0);
        EXPECT_EQ(s[s.count() - 1].t, turn);
        for (int k = 0; k < s.count(); k++)
            ASSERT_NEAR(length(s[k].xyz), 1, 1e-10);
        EXPECT_NEAR(s.curve->xyz_length, turn, 1e-4);
        EXPECT_LT(s.definition.calls, 13000);

        // The line reuses the range and the flag of the circle, so its length over the same
        // parameters is one turn as well.
        d.uv_curve = along_x;
        // Without a 3D curve in the first round there is nothing to replace, and setting one would
        // turn that round into another kind.
        if (d.curve3d)
            d.curve3d = along_x_in_space;
        sampled_curve line(d);
        line.sample();
        EXPECT_NEAR(line.curve->xyz_length, turn, 1e-12);
        // A straight, even line has to stop early: its budget is a small part of that of the
        // circle.
        EXPECT_LT(line.definition.calls, 350);
        EXPECT_LT(line.count(), 15);
    }
    // Straight in the parameters but round in space, so a look at the uv curve alone would take
    // two samples for enough.
    sampled_curve ring(on_cylinder([](double t, vec2 &uv) {
        uv = {t, 1};
        return true;
    }));
    ring.sample();
    EXPECT_LT(ring.deviation(), 1e-5);
    EXPECT_LT(ring.definition.calls, 4400);
}

// A curve that crosses its chord wherever a halving looks is not straight, and one that hurries and dawdles along a
// straight line is not even.
TEST(curve_sampling, sees_waves_of_every_number)
{
    // With 4 waves the sine is zero at every eighth of the range, with 128 at every 256th, so
    // repeated halving meets only points on the chord for a long time. 96 is no power of two, yet
    // its zeros still include every 64th.
    for (const int waves : {4, 16, 32, 64, 96, 128}) {
        const auto across = [=](double t, vec2 &uv) {
            uv = {t, 0.01 * std::sin(waves * t)};
            return true;
        };
        // The speed is 1 + 0.5 * cos(waves * t), between 0.5 and 1.5, so the point never turns
        // back.
        const auto along = [=](double t, vec2 &uv) {
            uv = {t + 0.5 / waves * std::sin(waves * t), 0};
            return true;
        };
        for (const std::function<bool(double, vec2 &)> &uv_curve :
             {std::function<bool(double, vec2 &)>(across), {along}})
            for (const bool periodic : {false, true}) {
                curve_definition d = on_cylinder(uv_curve);
                // Points one turn apart are different points of a plane, so the period has to go
                // together with the cylinder.
                if (!periodic) {
                    d.surface = plane;
                    d.period = {0, 0};
                }
                sampled_curve s(d);
                s.sample();
                EXPECT_EQ(s.done, 1);
                // Waves that were overlooked would leave a deviation near their height of 0.01, a
                // hundred times this bound.
                EXPECT_LT(s.deviation(), 1e-4) << waves << " waves, periodic " << periodic;
            }
    }
}

// Curves of all shapes on five surfaces of any unit, with parameter planes that are stretched and slanted; two thirds
// have a 3D curve, and half of these a uv curve that runs at another speed.
TEST(curve_sampling, follows_random_curves)
{
    // The fixed seed makes a failing curve number repeatable. Some draws below depend on i, so
    // adding or removing one changes all curves after it.
    std::mt19937 random(5);
    const auto between = [&](double a, double b) { return std::uniform_real_distribution<double>(a, b)(random); };
    int64_t calls = 0;
    for (int i = 0; i < 1500; i++) {
        // The three count like digits: 75 curves go through every combination once, and 1500 make
        // 20 rounds. As 75 is odd, each combination comes both with and without a slant.
        const int kind = i % 5, shape = i / 5 % 5, by = i / 25 % 3;
        const double unit = std::pow(10, between(-3, 3)), slant = i % 2 ? between(-2, 2) : 0;
        const vec2 stretch{std::pow(10, between(-2, 2)), std::pow(10, between(-2, 2))};
        // With a slant, a step in y alone also shifts u, so the torus would not close along the
        // parameter axes. Slanted surfaces are therefore given no period.
        const bool periodic = kind > 0 && kind < 4 && slant == 0;
        curve_definition d;
        d.surface = [=](const vec2 &uv, vec3 &p) {
            // Undoes the stretch and slant that uv_at applies: there x becomes stretch.x * (p.x -
            // slant * p.y), here the slant is added back and u is p.x again. The shape in space
            // thus depends on neither.
            const double v = uv.y / stretch.y, u = uv.x / stretch.x + slant * v;
            switch (kind) {
            case 0: p = {u, v, 0}; break;
            case 1: cylinder({u, v}, p); break;
            case 2: sphere({u, v}, p); break;
            case 3: p = {(3 + std::cos(v)) * std::cos(u), (3 + std::cos(v)) * std::sin(u), std::sin(v)}; break;
            default: p = {u, v, 0.3 * std::sin(u) * std::cos(2 * v)};
            }
            p *= unit;
            return true;
        };
        // The torus closes in both directions, the cylinder and the sphere only in the first.
        if (periodic)
            d.period = {turn * stretch.x, kind == 3 ? turn * stretch.y : 0};
        // Latitudes stay within 0.5 + 0.6 = 1.1, short of the poles at 1.57, where the sphere's
        // parameters collapse.
        const vec2 o{between(0, 6), between(-0.5, 0.5)}, r{between(0.1, 2), between(0.1, 0.6)};
        const double phase = between(0, 6), bend = between(-0.3, 0.3), start = between(-5, 5),
                     range = std::pow(10, between(-2, 2)), warp = by == 2 ? between(-0.4, 0.4) : 0;
        const auto uv_at = [=](double s) {
            vec2 p;
            switch (shape) {
            case 0: p = {o.x + r.x * s, o.y + 0.7 * r.y * s}; break;
            case 1: p = {o.x + r.x * std::cos(turn * s + phase), o.y + r.y * std::sin(turn * s + phase)}; break;
            // The speed in x is proportional to 1 + 5 * bend * cos(5 * s), which can fall to -0.5,
            // so this shape may run backwards in x for a while.
            case 2: p = {o.x + r.x * (s + bend * std::sin(5 * s)), o.y + r.y * s * s}; break;
            case 3: p = {o.x + r.x * std::sin(3 * s + phase), o.y + r.y * std::sin(5 * s)}; break;
            default: p = {o.x + turn * s, o.y};
            }
            return vec2{stretch.x * (p.x - slant * p.y), stretch.y * p.y};
        };
        d.tmin = start;
        d.tmax = start + range;
        d.uv_curve = [=](double t, vec2 &uv) {
            const double s = (t - start) / range;
            // The warp keeps both ends in place and the direction forward, as its slope stays
            // within 0.6 and 1.4. With a warp of 0.4, the uv curve is at 0.6 of the outline when
            // the 3D curve is at 0.5.
            uv = uv_at(s + warp * s * (1 - s));
            return true;
        };
        if (by > 0)
            d.curve3d = [=, surface = d.surface](double t, vec3 &p) { return surface(uv_at((t - start) / range), p); };
        sampled_curve s(d);
        s.sample();
        ASSERT_EQ(s.status, 0);
        ASSERT_EQ(s.done, 1) << "curve " << i;
        expect_increasing(s);
        // Units run from a thousandth to a thousand, so only bounds relative to the diagonal mean
        // the same for all curves.
        EXPECT_LT(s.distance_from_face(), 3e-5 * s.model.diagonal) << "curve " << i;
        EXPECT_LT(s.deviation(), 4e-4 * s.model.diagonal) << "curve " << i;
        ASSERT_LT(s.definition.calls, 25000) << "curve " << i;
        calls += s.definition.calls;
    }
    // The mean is held tighter than a single curve, which may cost five times as much.
    EXPECT_LT(calls / 1500, 5000);
}

// A spiral, a ribbon around a screw and a comb as one edge each, whose functions run at different speeds.
TEST(curve_sampling, follows_many_windings_and_teeth)
{
    constexpr int many = 60;
    // The radius grows from 1 to 61 in 60 turns, so windings lie 1 apart, ten times the deviation
    // allowed below.
    const auto spiral = [](double s) {
        const double angle = turn * many * s, r = 1 + many * s;
        return vec2{r * std::cos(angle), r * std::sin(angle)};
    };
    const auto ribbon = [](double s) { return vec2{turn * many * (1 - std::fabs(1 - 2 * s)), s}; }; // there and back
    // There are 120 places. Each moves up or down in its first quarter, rests for two quarters and
    // steps aside in the last: place 0.125 gives (0, 5), 0.25 to 0.75 stay at (0, 10), 0.875 gives
    // (0.5, 10). Odd places come down.
    const auto comb = [](double s) {
        const double place = 2 * many * s, part = place - std::floor(place), up = std::min(1.0, 4 * part);
        return vec2{std::floor(place) + std::max(0.0, 4 * part - 3), 10 * (std::fmod(place, 2) < 1 ? up : 1 - up)};
    };
    const auto screw = [](const vec2 &uv, vec3 &p) {
        p = {(10 + uv.y) * std::cos(uv.x), (10 + uv.y) * std::sin(uv.x), uv.x / turn};
        return true;
    };
    const struct {
        const char *name;
        std::function<vec2(double)> outline;
        std::function<bool(const vec2 &, vec3 &)> surface;
    } cases[] = {{"spiral", spiral, plane}, {"ribbon", ribbon, screw}, {"comb", comb, plane}};
    // With a warp of 0.6 the uv curve is at 0.65 of the outline when the 3D curve is at 0.5, so
    // equal parameters may belong to different windings or teeth.
    for (const auto &c : cases)
        for (const double warp : {0.0, 0.6}) {
            SCOPED_TRACE(std::string(c.name) + (warp > 0 ? ", in space, too" : ""));
            curve_definition d;
            d.surface = c.surface;
            d.uv_curve = [&](double t, vec2 &uv) {
                uv = c.outline(t + warp * t * (1 - t));
                return true;
            };
            if (warp > 0)
                d.curve3d = [&](double t, vec3 &p) { return c.surface(c.outline(t), p); };
            sampled_curve s(d);
            s.sample();
            EXPECT_EQ(s.done, 1);
            EXPECT_LT(s.deviation(), 0.1);
        }
}

// ---- Inconsistent CADs ----

// A 3D curve above its face, by parts of the model's diagonal.
TEST(curve_sampling, takes_a_curve_that_leaves_its_face)
{
    // The box around the unit circle is 2 by 2. Heights below are parts of this: 0.02 is 0.0566 in
    // space, the 0.056 looked for in the message.
    const double diagonal = std::sqrt(8);
    const struct {
        const char *name;
        // A constant height lifts the ends as well, while sin(t / 2) is zero at both ends and
        // largest halfway. The exponentials lift only the start.
        std::function<double(double)> height;
        int done;
    } cases[] = {
        {"a little, everywhere", [](double) { return 0.0001; }, 1},
        {"everywhere within reach of the ends", [](double) { return 0.0015; }, 1},
        {"everywhere", [](double) { return 0.02; }, 1},
        {"far everywhere", [](double) { return 0.05; }, 0},
        {"in the middle", [](double t) { return 0.02 * std::sin(t / 2); }, 1},
        {"far in the middle", [](double t) { return 0.05 * std::sin(t / 2); }, 0},
        {"near its start", [](double t) { return 0.00015 * std::exp(-t / 0.01); }, 1},
        {"far near its start", [](double t) { return 0.01 * std::exp(-t / 0.1); }, 1},
    };
    for (const auto &c : cases) {
        curve_definition d = on_plane(unit_circle, turn);
        d.curve3d = circle_at([&](double t) { return diagonal * c.height(t); });
        sampled_curve s(d);
        s.sample();
        EXPECT_EQ(s.status, 0) << c.name;
        EXPECT_EQ(s.done, c.done) << c.name;
        EXPECT_EQ(!(s.curve->flags & kordo_curve_not_discretized), c.done) << c.name;
        EXPECT_LT(s.definition.calls, 60000) << c.name;
        const bool is_told = std::any_of(s.texts.begin(), s.texts.end(), [](const std::string &text) {
            return text.find("edge with id 5 runs up to 0.056") != std::string::npos;
        });
        EXPECT_EQ(is_told, c.name == std::string("in the middle") || c.name == std::string("everywhere"));
        if (c.done) {
            EXPECT_LT(s.deviation(), 1e-5) << c.name;
            // The first sample may leave the face by no more than the 3D curve does there; the
            // tiny constant serves the heights that start at zero.
            EXPECT_LT(length(s[0].xyz - vec3{1, 0, 0}), 1.01 * diagonal * c.height(0) + 1e-12) << c.name;
        }
    }
}

// What fails at some place costs that place or the curve; only a 3D curve that fails at an end for good has a status.
TEST(curve_sampling, survives_functions_that_fail)
{
    const auto uv_curve = [](const std::function<double(double)> &v) {
        curve_definition d = on_plane(along_x, 2);
        d.uv_curve = [v](double t, vec2 &uv) {
            uv = {t, v(t)};
            // NaN stands for a failing call. Infinity is not NaN, so the call succeeds with a
            // useless value.
            return !std::isnan(uv.y);
        };
        return d;
    };
    const auto curve3d = [](const std::function<double(double)> &z) {
        curve_definition d = on_plane(along_x, 2);
        d.curve3d = [z](double t, vec3 &p) {
            p = {t, 0, z(t)};
            return !std::isnan(p.z);
        };
        return d;
    };
    curve_definition half_surface = on_plane(along_x, 2);
    // Answers for only half of the curve, whose parameters run from 0 to 2.
    half_surface.surface = [](const vec2 &uv, vec3 &p) { return plane(uv, p) && uv.x < 1; };
    // The single bad points sit where halving the range 0 to 2 arrives: 1 at once, 0.75 after 1
    // and 0.5.
    const struct {
        const char *name;
        curve_definition d;
        int status, done;
        // A start that cannot be used moves inwards by a ten-thousandth of the range: 2 * 1e-4 =
        // 2e-4.
        double first; // parameter
    } cases[] = {
        {"uv curve fails at tmin", uv_curve([](double t) { return t > 0 ? 0 : NAN; }), 0, 1, 2e-4},
        {"uv curve fails at a point", uv_curve([](double t) { return t == 1 ? NAN : 0; }), 0, 1, 0},
        {"uv curve fails in a stretch", uv_curve([](double t) { return t > 0.7 && t < 0.9 ? NAN : 0; }), 0, 0, 0},
        {"uv curve fails", uv_curve([](double) { return NAN; }), 0, 0, 0},
        {"uv curve jumps", uv_curve([](double t) { return t > 0.7 ? 0.5 : 0; }), 0, 0, 0},
        {"uv curve has a stray point", uv_curve([](double t) { return t == 0.75 ? 1e9 : 0; }), 0, 0, 0},
        {"uv curve answers infinity", uv_curve([](double t) { return t > 0.7 && t < 0.9 ? INFINITY : 0; }), 0, 0, 0},
        {"3D curve off at tmin", curve3d([](double t) { return t > 0 ? 0.0 : 1.0; }), 0, 1, 2e-4},
        {"3D curve infinite at tmin", curve3d([](double t) { return t > 0 ? 0 : INFINITY; }), 0, 1, 2e-4},
        {"3D curve fails in a stretch", curve3d([](double t) { return t > 0.7 && t < 0.9 ? NAN : 0; }), 0, 0, 0},
        {"3D curve fails at the end", curve3d([](double t) { return t > 1 ? NAN : 0; }), -3, 0, 0},
        {"surface fails", half_surface, 0, 0, 0},
    };
    for (const auto &c : cases) {
        sampled_curve s(c.d);
        s.sample();
        EXPECT_EQ(s.status, c.status) << c.name;
        ASSERT_EQ(s.done, c.done) << c.name;
        EXPECT_NEAR(s[0].t, c.first, 1e-12) << c.name;
        EXPECT_EQ(!(s.curve->flags & kordo_curve_not_discretized), c.done) << c.name;
        EXPECT_EQ(s.texts.empty(), c.done) << c.name; // the face is named
        // The same curve is sampled again with the option set; only the status has to clear, and
        // whether the curve is done is left open.
        if (c.status != 0) {
            s.process->options.ignore_3d_curve_issue = 1;
            s.sample();
            EXPECT_EQ(s.status, 0) << c.name;
        }
    }
}

// The 3D curve, an arc, is projected from the middle of the face, as far as that can be told.
TEST(curve_sampling, finds_a_curve_whose_uv_curve_always_fails)
{
    curve_definition cases[3];
    cases[0].surface = cases[1].surface = plane;
    // The middle of this box is (0, 1), a point of the arc itself, at t = 1.57.
    cases[1].low = {-3, -3};
    cases[1].high = {3, 5};
    cases[2].surface = cylinder;
    cases[2].period = {turn, 0};
    for (curve_definition &d : cases) {
        d.uv_curve = [](double, vec2 &) { return false; };
        d.curve3d = circle_at([](double) { return 0.0; });
        d.tmin = 0.5;
        d.tmax = 2.5;
        d.model_size = 2;
        sampled_curve s(d);
        s.sample();
        ASSERT_EQ(s.status, 0);
        ASSERT_EQ(s.done, 1);
        expect_increasing(s);
        // An angle from 0.5 to 2.5 on a unit circle makes an arc of length 2.
        EXPECT_NEAR(s.curve->xyz_length, 2, 1e-4);
        EXPECT_LT(s.distance_from_face(), 1e-4);
    }
}

TEST(curve_sampling, finds_the_far_side_of_a_hole_in_a_large_plate)
{
    for (const double size : {990.0, 1010.0, 1e5}) { // parameters from 0 to 1
        // Only the surface grows; the hole keeps its radius of 0.1 in the parameters, which is 1e4
        // in space for the largest plate.
        const auto scaled = [=](const vec2 &uv, vec3 &p) { return plane(size * uv, p); };
        const auto hole = [](double t, vec2 &uv) {
            uv = {0.5 + 0.1 * std::cos(t), 0.5 + 0.1 * std::sin(t)};
            return true;
        };
        sampled_curve s({.surface = scaled,
                         .uv_curve = hole,
                         .curve3d =
                             [=](double t, vec3 &p) {
                                 vec2 uv;
                                 return hole(t, uv) && scaled(uv, p);
                             },
                         .tmax = turn,
                         .low = {0, 0},
                         .high = {1, 1}});
        s.sample();
        // Divided by the size, one tolerance serves all plates.
        EXPECT_NEAR(s.curve->xyz_length / size, 0.1 * turn, 1e-5);
    }
}

TEST(curve_sampling, gives_all_memory_back)
{
    curve_definition d = on_plane(unit_circle, turn);
    sampled_curve s(d);
    // The same object is sampled time after time, so each run has to cope with whatever a failed
    // one left behind.
    every_allocation_fails_in_turn([&] {
        s.sample();
        return s.status;
    });
    EXPECT_EQ(s.done, 1);
}

// ---- Changed curves ----

TEST(curve_sampling, refines_anew_where_an_end_moved)
{
    for (const int end : {kordo_first_end, kordo_last_end}) {
        for (const bool shifted : {false, true}) {
            sampled_curve s(on_plane(unit_circle, turn));
            s.sample();
            // Cut at t = 2, with a gap of a tenth of the circle beside the cut.
            kordo_curve &c = *s.curve;
            if (shifted)
                c.flags |= kordo_curve_shifted;
            const double t = 2, gap = end == kordo_first_end ? 0.6 : -0.6;
            // For the first end this finds the first sample from 2.6 on, for the last end from 1.4
            // on. The sample found becomes the new end and is moved to 2, which leaves about 0.6
            // without samples. The search needs no limit, as the last sample is at a full turn.
            int k = c.first_sample;
            while (c.samples[k].t < t + gap)
                k++;
            (end == kordo_first_end ? c.first_sample : c.last_sample) = k;
            curve_sample &cut = kordo_curve_end(c, end);
            // Parameter, uv and xyz are set together, so that the moved end is a true point of the
            // curve.
            cut.t = t;
            unit_circle(t, cut.uv);
            plane(cut.uv, cut.xyz);
            ASSERT_EQ(kordo_curve_rediscretize(c, end), 0);
            expect_increasing(s);
            EXPECT_EQ(kordo_curve_end(c, end).t, t);
            // New samples shift the indices, and the source has to follow.
            EXPECT_EQ(c.sources[0].last, c.last_sample);
            // A chord across an angle of 0.6 misses the circle by 1 - cos(0.3) = 0.045. A shifted
            // curve may thus keep its gap, while any other has to fill it.
            EXPECT_LT(s.deviation(), shifted ? 0.05 : 1e-4);
        }
    }
}

TEST(curve_sampling, a_piece_that_cannot_be_sampled_anew_keeps_its_samples)
{
    sampled_curve s(on_plane(along_x, 1));
    s.sample();
    kordo_curve &c = *s.curve;
    // Copying the end to index 1 leaves a curve of two samples that still spans the whole line.
    c.samples[1] = c.samples[c.last_sample];
    c.last_sample = 1;
    // From here no new point can be had. That is no error: the call returns 0 and the old samples
    // stand.
    s.definition.uv_curve = [](double, vec2 &) { return false; };
    ASSERT_EQ(kordo_curve_rediscretize(c, kordo_last_end), 0);
    EXPECT_EQ(c.last_sample, 1);
    EXPECT_EQ(c.samples[1].uv.x, 1);
    EXPECT_FALSE(c.flags & kordo_curve_not_discretized);
}

// A short sharp excursion from a line of length 1, at the sample in the middle.
TEST(curve_sampling, smoothing_removes_spikes_but_not_where_two_edges_meet)
{
    // The spike rises 1e-4 within 2e-5 on either side, a slope of 5. The long excursion is steeper
    // still but stays, as its height is a hundredth of the line.
    const struct {
        const char *name;
        double height;
        bool at_joint;
        int left;
    } cases[] = {{"spike", 1e-4, false, 10}, {"joint", 1e-4, true, 11}, {"long excursion", 0.01, false, 11}};
    for (const auto &c : cases) {
        kordo_fixture f;
        kordo_polyline line;
        for (int k = 0; k < 11; k++)
            line.push_back({0.1 * k, 0});
        line[4] = {0.49998, 0};
        line[5] = {0.5, c.height};
        line[6] = {0.50002, 0};
        kordo_curve &curve = *add_kordo_face(f, {}, {line})->curves[0];
        if (c.at_joint) {
            // Sample 5 ends one source and begins the next, which makes it the meeting point of
            // two edges that has to stay.
            ASSERT_EQ(curve.sources.append({nullptr, 5, 10}), 0);
            curve.sources[0].last = 5;
        }
        ASSERT_EQ(kordo_curve_smooth_support(curve), 0);
        // The curve starts at index 0, so the last index plus one is the number of samples: 10 of
        // 11 once the tip is gone.
        EXPECT_EQ(curve.last_sample + 1, c.left) << c.name;
    }
}
