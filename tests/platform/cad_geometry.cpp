// Evaluation of CAD entities against curves and surfaces known in closed form, and the way back to the original ones.
#include "orvel_core.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

static constexpr double pi = 3.141592653589793;
using point2 = std::array<double, 2>;
using point3 = std::array<double, 3>;

// The plane (u x scale, v, 0), or, with data[1] set, a paraboloid over it: z = x^2 + y^2.
static int surface(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                   double dvv[3], void *data)
{
    // x is k times u, so each derivative in u brings a factor k: for the bowl z has 2 k x as its
    // first and 2 k k as its second. Leaving it out would not show on faces with k = 1.
    const double k = static_cast<double *>(data)[0], bent = static_cast<double *>(data)[1];
    const double x = k * uv[0], y = uv[1];
    // Writes only where the caller gave a place, so any of the six results may be null.
    const auto set = [](double *to, double a, double b, double c) {
        if (to)
            to[0] = a, to[1] = b, to[2] = c;
    };
    set(xyz, x, y, bent * (x * x + y * y));
    set(du, k, 0, bent * 2 * k * x);
    set(dv, 0, 1, bent * 2 * y);
    set(duu, 0, 0, bent * 2 * k * k);
    set(duv, 0, 0, 0);
    set(dvv, 0, 0, bent * 2);
    return 0;
}

// The unit circle with both derivatives by hand. Each result is looked at for null, since some
// calls want a derivative without the point.
static int circle(double t, double uv[2], double duv[2], double dduv[2], void *)
{
    if (uv)
        uv[0] = std::cos(t), uv[1] = std::sin(t);
    if (duv)
        duv[0] = -std::sin(t), duv[1] = std::cos(t);
    if (dduv)
        dduv[0] = -std::cos(t), dduv[1] = -std::sin(t);
    return 0;
}

static int circle3d(double t, double xyz[3], void *)
{
    xyz[0] = std::cos(t), xyz[1] = std::sin(t), xyz[2] = 0;
    return 0;
}

struct cad_geometry : testing::Test {
    orvel_context *context = orvel_context_new();
    orvel_cad *cad = orvel_cad_new(context);
    // Pairs of k and bent for the surface function. The faces get their address and not a copy, so
    // they are members and live as long as the cad does.
    double flat[2] = {1, 0}, stretched[2] = {20, 0}, bowl[2] = {1, 1};

    ~cad_geometry() override
    {
        orvel_cad_delete(cad);
        orvel_context_delete(context);
    }

    // Each call makes a new face in the cad, with the same id 1. What differs is the data, which
    // must stay where it is while the face is evaluated.
    orvel_cad_face *plane(double *data) { return orvel_cad_face_new(cad, 1, surface, data); }

    // Makes a sampled edge through uv points, which must not be empty. The points in space come
    // from the face itself, so both rows of points agree. With a list of edges, from and t need
    // one entry for each point and record where on which older edge it lies.
    static orvel_cad_edge *through(orvel_cad_face *face, const std::vector<point2> &uv,
                                   const std::vector<orvel_cad_edge *> &from = {}, const std::vector<double> &t = {})
    {
        std::vector<point3> xyz(uv.size());
        for (size_t i = 0; i < uv.size(); i++)
            orvel_cad_face_surface(face, uv[i].data(), xyz[i].data(), nullptr, nullptr, nullptr, nullptr, nullptr);
        const int32_t n = static_cast<int32_t>(uv.size());
        // The arrays lie one after the other in the vector, so the address of the first number
        // serves as a plain row of 2n or 3n doubles.
        return from.empty()
                   ? orvel_cad_edge_new_newton1(face, 7, n, uv[0].data(), xyz[0].data())
                   : orvel_cad_edge_new_newton1_with_ea(face, 7, n, uv[0].data(), xyz[0].data(), from.data(), t.data());
    }
};

// Curvature in space of an edge on a plane whose u is stretched by k.
static double curvature(orvel_cad_edge *edge, double t, double k)
{
    double d[2], dd[2];
    EXPECT_EQ(orvel_cad_edge_curve(edge, t, nullptr, d, dd), 0);
    // The usual formula for a plane curve, with u and its derivatives multiplied by k to measure
    // in space. It does not depend on the speed along the edge. For the unit circle at angle 0 it
    // gives |0 * 0 - 1 * (-1)| / 1 = 1.
    return std::fabs(k * d[0] * dd[1] - d[1] * k * dd[0]) / std::pow(std::hypot(k * d[0], d[1]), 3);
}

TEST_F(cad_geometry, sampled_edges_have_the_curvature_of_their_curve)
{
    struct arc {
        double *data;
        double joint; // of two quarters, or 0
    };
    // A half circle on a plain and on a stretched plane, first in one piece and then with a tiny
    // step in the middle, as left by two curves that do not quite meet.
    for (const arc &a : {arc{flat, 0}, arc{stretched, 0}, arc{flat, 1e-9}, arc{stretched, 1e-9}}) {
        std::vector<point2> uv;
        for (int i = 0; i <= 64; i++) {
            const double angle = pi * i / 64;
            // Dividing u by k makes the curve a unit circle in space, though on the stretched
            // plane it is a narrow ellipse in uv. A curvature taken from uv alone would be wrong
            // there.
            uv.push_back({std::cos(angle) / a.data[0], std::sin(angle)});
            // Point 32 of 64 is the top of the arc. A second point 1e-9 away in both directions
            // makes a chord so short that its direction says nothing about the curve, and the
            // curvature must not jump because of it.
            if (a.joint > 0 && i == 32)
                uv.push_back({uv.back()[0] + a.joint, uv.back()[1] + a.joint});
        }
        orvel_cad_edge *edge = through(plane(a.data), uv);
        double first = 0, last = 0;
        EXPECT_EQ(orvel_cad_edge_get_range(edge, &first, &last), 0);
        // The two ends are left out; the 999 places between fall on the points as well as between
        // them.
        for (int i = 1; i < 1000; i++)
            EXPECT_NEAR(curvature(edge, first + (last - first) * i / 1000, a.data[0]), 1, 0.01) << i;
    }
    // Points in one line have no curvature even with unequal steps of 1 and 2, and the result must
    // be exactly 0.
    EXPECT_EQ(curvature(through(plane(flat), {{0, 0}, {1, 0}, {3, 0}}), 0.7, 1), 0);
    // A right angle is a corner, not a bend.
    EXPECT_EQ(curvature(through(plane(flat), {{0, 0}, {1, 0}, {1, 1}, {0, 1}}), 1.2, 1), 0);
}

// The first derivative must be the slope between any two points: here against the polyline itself.
TEST_F(cad_geometry, sampled_edges_pass_through_their_points)
{
    std::vector<point2> uv;
    // The steps in u grow from 0.05 to about 100000, so a method that counts on even spacing fails
    // here.
    for (int i = 0; i < 300; i++) // very uneven steps
        uv.push_back({std::pow(1.05, i), std::sin(0.3 * i)});
    orvel_cad_edge *edge = through(plane(bowl), uv);
    int32_t count = 0;
    const double *t = nullptr, *read = nullptr, *xyz = nullptr;
    EXPECT_EQ(orvel_cad_edge_get_support_vertices(edge, &count, &t, &read, &xyz), 0);
    ASSERT_EQ(count, 300);
    double at[2], length = 0;
    for (int i = 0; i < count; i++) {
        EXPECT_EQ(orvel_cad_edge_curve(edge, t[i], at, nullptr, nullptr), 0);
        // At a support point the stored point itself must come back, equal to the last bit, not
        // one put together from its neighbours.
        EXPECT_EQ(point2({at[0], at[1]}), uv[static_cast<size_t>(i)]);
        if (i == 0)
            continue;
        // The parameter is the length of the chords added up in the uv plane, not in space, where
        // the bowl would make it longer. The tolerance grows with the length, as the rounding
        // does.
        length += std::hypot(read[2 * i] - read[2 * i - 2], read[2 * i + 1] - read[2 * i - 1]);
        EXPECT_NEAR(t[i], length, 1e-12 * length);
        EXPECT_EQ(orvel_cad_edge_curve(edge, (t[i - 1] + t[i]) / 2, at, nullptr, nullptr), 0);
        // Halfway between two parameters lies the middle of the chord: places follow the polyline
        // although the derivatives describe a smooth curve.
        EXPECT_NEAR(at[0], (read[2 * i] + read[2 * i - 2]) / 2, 1e-12 * t[i]);
    }
    // Parameters outside the range are taken to the nearest end and give no error: 1e300 yields
    // the last point and -1 the first.
    EXPECT_EQ(orvel_cad_edge_curve(edge, 1e300, at, nullptr, nullptr), 0);
    EXPECT_EQ(at[0], uv.back()[0]);
    EXPECT_EQ(orvel_cad_edge_curve(edge, -1, at, nullptr, nullptr), 0);
    EXPECT_EQ(at[0], uv[0][0]);
}

TEST_F(cad_geometry, a_degenerated_edge_follows_its_chords)
{
    // The edge moves in uv from 0 over 1 to 4 while its place in space stays (1, 2, 3). Lengths in
    // space are all 0, so anything divided by them would be lost.
    const double uv[6] = {0, 0, 1, 0, 4, 0}, pole[9] = {1, 2, 3, 1, 2, 3, 1, 2, 3};
    orvel_cad_edge *edge = orvel_cad_edge_new_newton1(plane(flat), 1, 3, uv, pole);
    double d[2], dd[2];
    EXPECT_EQ(orvel_cad_edge_curve(edge, 2, nullptr, d, dd), 0);
    // The parameter 2 lies on the second chord. Along the chords the speed in uv is 1 and does not
    // change, hence a derivative of 1 and a second one of 0.
    EXPECT_EQ(point2({d[0], dd[0]}), point2({1, 0}));
}

TEST_F(cad_geometry, affine_copies_keep_the_points_in_space)
{
    const double range_u[2] = {-1, 1}, range_v[2] = {0, INFINITY};
    const double scale1[2] = {2, 10}, offset1[2] = {5, -3}, scale2[2] = {-0.5, 4}, offset2[2] = {1, 2};
    orvel_cad_face *face = plane(bowl);
    orvel_cad_face_set_surface_parametric_range(face, range_u, range_v);
    // Periodic in u with 2, the width of the range set above; the checks at the end follow both
    // through the two moves.
    orvel_cad_face_set_surface_periodicity(face, 1, 0, 2, 0);
    orvel_cad_edge *arc = orvel_cad_edge_new(face, 3, 0, 2, circle, nullptr);
    orvel_cad_face *once = orvel_cad_face_new_pafftrans(nullptr, face, 2, scale1, offset1);
    orvel_cad_face *clone = orvel_cad_face_clone(once);
    // The second move is built on a clone of the first result and not on the original, so the
    // chain has to reach through both a copy and a clone.
    orvel_cad_face *twice = orvel_cad_face_new_pafftrans(context, clone, 3, scale2, offset2);
    orvel_cad_edge *arc1 = orvel_cad_edge_new_afftrans(once, arc, 3, scale1, offset1);
    orvel_cad_edge *arc2 = orvel_cad_edge_new_afftrans(twice, arc1, 3, scale2, offset2);

    const auto evaluate = [](orvel_cad_face *f, const double *uv, double(&out)[6][3]) {
        EXPECT_EQ(orvel_cad_face_surface(f, uv, out[0], out[1], out[2], out[3], out[4], out[5]), 0);
    };
    for (const double t : {0.0, 0.7, 2.0}) {
        double uv[2], mapped[2], d[2], want[6][3], got[6][3], ahead[6][3], back[2];
        EXPECT_EQ(orvel_cad_edge_curve(arc, t, uv, nullptr, nullptr), 0);
        EXPECT_EQ(orvel_cad_edge_curve(arc2, t, mapped, d, nullptr), 0);
        // The first move is applied before the second. For t = 0 the point (1, 0) goes to (7, -3)
        // and then to (-0.5 * 7 + 1, 4 * -3 + 2) = (-2.5, -10).
        for (int k = 0; k < 2; k++)
            EXPECT_NEAR(mapped[k], scale2[k] * (scale1[k] * uv[k] + offset1[k]) + offset2[k], 1e-12);
        evaluate(face, uv, want);
        evaluate(twice, mapped, got);
        for (int k = 0; k < 3; k++) {
            EXPECT_NEAR(got[0][k], want[0][k], 1e-12);
            // The point in space stays while u is multiplied by 2 * -0.5 = -1 and v by 10 * 4 =
            // 40, so first derivatives are divided by these factors and second ones by their
            // squares.
            EXPECT_NEAR(got[1][k], want[1][k] / (scale1[0] * scale2[0]), 1e-12);
            EXPECT_NEAR(got[2][k], want[2][k] / (scale1[1] * scale2[1]), 1e-12);
            EXPECT_NEAR(got[3][k], want[3][k] / std::pow(scale1[0] * scale2[0], 2), 1e-12);
        }
        // The edge's derivative in the moved plane, against a difference.
        double next[2];
        orvel_cad_edge_curve(arc2, t + 1e-6, next, nullptr, nullptr);
        EXPECT_NEAR(d[1], (next[1] - mapped[1]) / 1e-6, 1e-3);

        orvel_cad_surface_fn fn = nullptr;
        void *data = nullptr;
        orvel_cad_face *original = nullptr;
        // The function and data handed out must work without the face, with unwanted derivatives
        // left null, and give the same bits as the face does.
        EXPECT_EQ(orvel_cad_face_get_surf(twice, &fn, &data), 0);
        EXPECT_EQ(fn(mapped, ahead[0], nullptr, nullptr, nullptr, nullptr, nullptr, data), 0);
        EXPECT_TRUE(std::equal(ahead[0], ahead[0] + 3, got[0]));
        // The way back undoes both moves and ends at the face that was made from a function, not
        // at the copy or clone between.
        EXPECT_EQ(orvel_cad_face_get_original_geometry(twice, mapped, &original, back), 0);
        EXPECT_EQ(original, face);
        EXPECT_NEAR(back[0], uv[0], 1e-12);
        EXPECT_NEAR(back[1], uv[1], 1e-12);
    }
    double u[2], v[2], period = 0;
    EXPECT_EQ(orvel_cad_face_get_surface_parametric_range(twice, u, v), 0);
    // In u the two moves together are -u - 1.5, so -1 goes to -0.5 and 1 to -2.5. The factor is
    // negative, and the ends have to be exchanged to keep the lower one first. An infinite end
    // stays infinite.
    EXPECT_EQ(point2({u[0], u[1]}), point2({-2.5, -0.5}));
    EXPECT_EQ(point2({v[0], v[1]}), point2({-10, INFINITY}));
    EXPECT_EQ(orvel_cad_face_get_surface_periodicity(twice, nullptr, nullptr, &period, nullptr), 0);
    // A period takes the size of the factor and not its sign: 2 * |-1| = 2.
    EXPECT_EQ(period, 2);
    // A factor of 0 would press the plane into a line, and there would be no way back, so no face
    // is made.
    const double nothing[2] = {1, 0};
    EXPECT_EQ(orvel_cad_face_new_pafftrans(nullptr, face, 2, nothing, offset1), nullptr);

    orvel_cad_edge_delete(arc1);
    orvel_cad_edge_delete(arc2);
    orvel_cad_face_delete(once);
    orvel_cad_face_delete(clone);
    orvel_cad_face_delete(twice);
}

// Plays the caller's translator. Below 0 it fails with 17; from 0 up to 1 it names the face stored
// in data; from 1 on it names none, which is not an error. It sets only the first coordinate, to
// twice u.
static int translate(const double uv[2], orvel_cad_face **original, double original_uv[2], void *data)
{
    // The translator may leave the face unset, so whoever calls it has to clear the result first.
    // Otherwise an older answer would pass for a new one.
    EXPECT_EQ(*original, nullptr);
    if (uv[0] < 0)
        return 17;
    if (uv[0] < 1)
        *original = static_cast<orvel_cad_face **>(data)[0];
    original_uv[0] = 2 * uv[0];
    return 0;
}

// Only derivatives may be unwanted: functions write the point without a look.
TEST_F(cad_geometry, a_surface_is_always_asked_for_its_point)
{
    const orvel_cad_surface_fn writes = [](const double uv[2], double xyz[3], double du[3], double *, double *,
                                           double *, double *, void *) {
        xyz[0] = uv[0], xyz[1] = uv[1], xyz[2] = 0;
        du[0] = 1, du[1] = du[2] = 0;
        return 0;
    };
    orvel_cad_face *face = orvel_cad_face_new(cad, 2, writes, nullptr);
    const double uv[2] = {1, 2};
    double du[3];
    // The caller wants du alone, yet the function writes the point without looking, so the face
    // has to give it room of its own when the caller gives null.
    EXPECT_EQ(orvel_cad_face_surface(face, uv, nullptr, du, nullptr, nullptr, nullptr, nullptr), 0);
    EXPECT_EQ(du[0], 1);
}

TEST_F(cad_geometry, a_translator_has_the_last_word)
{
    void *first = plane(flat);
    // The data is the address of a face pointer, which translate reads. The surface function would
    // take it for two doubles, so this face must not be evaluated; the test just asks for its
    // original.
    orvel_cad_face *rebuilt = orvel_cad_face_new(cad, 2, surface, &first), *original = nullptr;
    orvel_cad_face_set_original_geometry_translator(rebuilt, translate);
    const double scale[2] = {10, 1}, offset[2] = {0, 0};
    orvel_cad_face *copy = orvel_cad_face_new_pafftrans(nullptr, rebuilt, 3, scale, offset);
    // The copy is stretched by 10, and the translator sees the value divided by it: 5 becomes 0.5,
    // which is known and doubled to 1; 20 becomes 2, without an original; -1 becomes -0.1 and
    // fails.
    const double inside[2] = {5, 0}, unknown[2] = {20, 0}, bad[2] = {-1, 0};
    double uv[2];
    EXPECT_EQ(orvel_cad_face_get_original_geometry(copy, inside, &original, uv), 0);
    EXPECT_EQ(original, first);
    EXPECT_EQ(uv[0], 1);
    EXPECT_EQ(orvel_cad_face_get_original_geometry(copy, unknown, &original, uv), 0);
    EXPECT_EQ(original, nullptr);
    // The translator's own code is handed through unchanged, not turned into -1.
    EXPECT_EQ(orvel_cad_face_get_original_geometry(copy, bad, &original, uv), 17);
    orvel_cad_face_delete(copy);
}

// The answer to "where does this come from": the older edge, the parameter on it and the two
// parameters that enclose it there. The defaults stand for no original.
struct original_edge {
    orvel_cad_edge *edge = nullptr;
    double t = 0, start = 0, end = 0;
};

static original_edge original_of(orvel_cad_edge *edge, double t)
{
    original_edge o;
    EXPECT_EQ(orvel_cad_edge_get_original_geometry(edge, t, &o.edge, &o.t, &o.start, &o.end), 0);
    return o;
}

TEST_F(cad_geometry, associated_edges_lead_to_the_edges_under_them)
{
    orvel_cad *old = orvel_cad_new(context);
    orvel_cad_face *old_face = orvel_cad_face_new(old, 1, surface, flat);
    orvel_cad_edge *left = through(old_face, {{0, 0}, {1, 0}}), *right = through(old_face, {{1, 0}, {3, 0}});
    // Runs over both, the right one backwards from its point of view: its parameters fall.
    orvel_cad_edge *edge = through(plane(flat), {{0, 0}, {0.5, 0}, {1, 0}, {1, 0}, {2, 0}, {3, 0}, {4, 0}},
                                   {left, left, left, right, right, right, nullptr}, {0, 0.5, 1, 0, 1, 2, 0});
    orvel_cad_edge *clone = orvel_cad_edge_clone(edge);
    // The older edge and its whole cad are deleted before the first question. The clone must hold
    // on to what it refers to, for left and right are still compared and evaluated below.
    orvel_cad_edge_delete(left);
    orvel_cad_delete(old);

    int32_t count = 0;
    EXPECT_EQ(orvel_cad_edge_get_support_vertices(clone, &count, nullptr, nullptr, nullptr), 0);
    // The two equal points become one, so six of the seven remain, though both associations at
    // that place have to survive.
    EXPECT_EQ(count, 6);
    original_edge o = original_of(clone, 0.75);
    EXPECT_EQ(o.edge, left);
    // 0.75 is halfway between the points at 0.5 and 1, which lie on left at the same parameters,
    // so the answer is halfway too.
    EXPECT_DOUBLE_EQ(o.t, 0.75);
    EXPECT_EQ(point2({o.start, o.end}), point2({0.5, 1}));
    o = original_of(clone, 1); // where two intervals meet, the earlier one counts
    EXPECT_EQ(o.edge, left);
    o = original_of(clone, 2.25);
    EXPECT_EQ(o.edge, right);
    // 2.25 is a quarter of the way from point 2 to point 3. On right these have the parameters 1
    // and 2, which gives 1.25.
    EXPECT_DOUBLE_EQ(o.t, 1.25);
    o = original_of(clone, 3.5);
    EXPECT_EQ(o.edge, nullptr);
    EXPECT_EQ(o.end, 0);

    orvel_cad_face *face = nullptr;
    double uv[2], xyz[3];
    EXPECT_EQ(orvel_cad_edge_curve(right, 1, uv, nullptr, nullptr), 0);
    EXPECT_EQ(orvel_cad_edge_get_face(right, &face), 0);
    EXPECT_EQ(orvel_cad_face_surface(face, uv, xyz, nullptr, nullptr, nullptr, nullptr, nullptr), 0);
    // Right runs from u = 1 to 3, so at parameter 1 it stands at 2. It can be evaluated through
    // its face although their cad is gone.
    EXPECT_EQ(xyz[0], 2);
    orvel_cad_edge_delete(clone);
}

// The edge starts at angle 3 pi / 2 of a circle, passes its joint and ends at pi / 2.
TEST_F(cad_geometry, a_closed_edge_is_met_on_both_sides_of_its_joint)
{
    orvel_cad_face *face = plane(flat);
    orvel_cad_edge *whole = orvel_cad_edge_new(face, 1, 0, 2 * pi, circle, nullptr);
    orvel_cad_edge_set_curve3d(whole, circle3d, nullptr);
    // Two clones of the same circle, one for the part before the joint and one for the part after.
    // Both have whole as their original, so the answers below name that and not a clone.
    orvel_cad_edge *end = orvel_cad_edge_clone(whole), *start = orvel_cad_edge_clone(whole);
    std::vector<point2> uv;
    std::vector<orvel_cad_edge *> from;
    std::vector<double> t;
    for (int i = -8; i <= 8; i++) {
        const double angle = i * pi / 16;
        for (const int side : {-1, 1}) {
            // Negative steps belong to the end of the circle and positive ones to its start. Step
            // 0 passes on both sides and yields two points, 18 in all.
            if (i != 0 && (i > 0) != (side > 0))
                continue;
            // The second half is moved by 1e-9, so the two points at the joint are close but not
            // equal and a very short chord lies between them.
            const double off = side > 0 ? 1e-9 : 0;
            uv.push_back({std::cos(angle) + off, std::sin(angle) + off});
            from.push_back(side > 0 ? start : end);
            // The same place has two parameters: just before the joint it is near 2 pi, just after
            // it near 0. Here angle is negative on the first side, so adding 2 pi puts it in the
            // circle's range.
            t.push_back(side > 0 ? angle : 2 * pi + angle);
        }
    }
    orvel_cad_edge *edge = through(face, uv, from, t);
    orvel_cad_edge_delete(start);
    orvel_cad_edge_delete(end);
    double first = 0, last = 0, xyz[3];
    orvel_cad_edge_get_range(edge, &first, &last);
    for (int i = 0; i <= 1002; i++) { // 501 and 502 are in and after the joint
        const double at = i == 501 ? last / 2 : i == 502 ? last / 2 + 1e-10 : last * i / 1002;
        const original_edge o = original_of(edge, at);
        EXPECT_EQ(o.edge, whole);
        const double angle = (at / last - 0.5) * pi; // the chords are equal but for 1e-9
        // Takes whole turns out of the difference, since near the joint 0 and 2 pi are equally
        // right. The two checks after it still demand a value within the circle's range.
        const double found = std::remainder(o.t - angle, 2 * pi);
        EXPECT_NEAR(found, 0, 1e-8) << i;
        EXPECT_GE(o.t, 0);
        EXPECT_LE(o.t, 2 * pi);
        // Neighbouring points are pi / 16, about 0.196, apart. On the short chord, going from 2 pi
        // to 0 directly would give an interval of 6.28 and a value from the far side of the
        // circle.
        EXPECT_LT(std::fabs(o.end - o.start), 0.2) << i;
        EXPECT_EQ(orvel_cad_edge_curve3d(edge, at, xyz), 0);
        EXPECT_NEAR(xyz[0], std::cos(angle), 1e-8) << i;
        EXPECT_NEAR(xyz[1], std::sin(angle), 1e-8) << i;
    }
}

TEST_F(cad_geometry, the_3d_curve_of_a_sampled_edge)
{
    orvel_cad_face *face = plane(bowl);
    const std::vector<point2> uv{{0, 0}, {1, 0}, {2, 0}};
    orvel_cad_edge *bare = through(face, uv);
    // No point has an older edge, yet giving the lists at all changes how the curve in space is
    // found.
    orvel_cad_edge *associated = through(face, uv, {nullptr, nullptr, nullptr}, {0, 0, 0});
    double xyz[3];
    EXPECT_EQ(orvel_cad_edge_curve3d(bare, 0.5, xyz), 0);
    // On the bowl z is the square of u. The bare edge takes the middle of the chord from z = 0 to
    // z = 1, which is 0.5; the associated one evaluates the face at u = 0.5.
    EXPECT_EQ(xyz[2], 0.5);
    EXPECT_EQ(orvel_cad_edge_curve3d(associated, 0.5, xyz), 0);
    EXPECT_EQ(xyz[2], 0.25); // on the surface

    orvel_cad_curve3d_fn fn = nullptr;
    void *data = nullptr;
    int32_t flag = 7;
    EXPECT_EQ(orvel_cad_edge_get_curve3d(associated, &fn, &data), 0);
    orvel_cad_edge *copy = orvel_cad_edge_new_copy(bare);
    // The function taken from one edge is given to a copy of the other, together with its data,
    // and replaces the chord: the copy now gives 0.25 as well.
    EXPECT_EQ(orvel_cad_edge_set_curve3d(copy, fn, data), 0);
    EXPECT_EQ(orvel_cad_edge_curve3d(copy, 0.5, xyz), 0);
    EXPECT_EQ(xyz[2], 0.25);
    EXPECT_EQ(orvel_cad_edge_set_curve3d(copy, nullptr, nullptr), 0);
    EXPECT_EQ(orvel_cad_edge_has_curve3d(copy, &flag), 0);
    EXPECT_EQ(flag, 0);
    // Setting null takes the function away for good. The copy does not go back to its chords but
    // fails, while asking for the function still succeeds and gives null.
    EXPECT_EQ(orvel_cad_edge_curve3d(copy, 0.5, xyz), -1);
    EXPECT_EQ(orvel_cad_edge_get_curve3d(copy, &fn, &data), 0);
    EXPECT_EQ(fn, nullptr);
    orvel_cad_edge_delete(copy);
}

TEST_F(cad_geometry, a_segment_is_its_own_original)
{
    const double a[2] = {1, 2}, b[2] = {4, 6};
    // Made without a context and without a face, so no teardown of the fixture would reach it; the
    // test deletes it itself.
    orvel_cad_edge *segment = orvel_cad_edge_new_segment(nullptr, nullptr, a, b);
    double uv[2], d[2];
    int32_t count = 7;
    EXPECT_EQ(orvel_cad_edge_curve(segment, 1, uv, d, nullptr), 0);
    EXPECT_EQ(point2({uv[0], uv[1]}), point2({4, 6}));
    // The parameter runs from 0 to 1 and not by length, so the derivative is b - a = (3, 4), with
    // size 5.
    EXPECT_EQ(point2({d[0], d[1]}), point2({3, 4}));
    EXPECT_EQ(original_of(segment, 0.5).edge, segment);
    EXPECT_EQ(orvel_cad_edge_get_support_vertices(segment, &count, nullptr, nullptr, nullptr), 0);
    // A segment is known in closed form and has no samples. The count is set to 0 with success, so
    // a caller can loop over it without a special case.
    EXPECT_EQ(count, 0);
    EXPECT_EQ(orvel_cad_edge_get_original_id_count(segment, &count), 0);
    EXPECT_EQ(count, 0);
    orvel_cad_edge_delete(segment);
}

// With data it fails and returns the number stored there; without data it is a helix that climbs
// 0.1 for each unit of t. The derivatives are never written.
static int helix(double t, double xyz[3], double *, double *, void *data)
{
    if (data)
        return *static_cast<int *>(data);
    xyz[0] = std::cos(t), xyz[1] = std::sin(t), xyz[2] = t / 10;
    return 0;
}

TEST_F(cad_geometry, a_callback_wire_is_sampled_to_its_curve)
{
    orvel_cad_wire *wire = orvel_cad_wire_new(cad, 1, 0, 20, helix, nullptr);
    orvel_cad_wire *clone = orvel_cad_wire_clone(wire), *original = nullptr;
    int32_t count = 0, other_count = 0;
    const double *t = nullptr, *xyz = nullptr, *other = nullptr;
    EXPECT_EQ(orvel_cad_wire_get_support_vertices(clone, &count, &t, &xyz), 0);
    EXPECT_EQ(orvel_cad_wire_get_support_vertices(wire, &other_count, &other, nullptr), 0);
    // The same address, not just equal values: clone and wire share one set of samples, and asking
    // the second does not sample again.
    EXPECT_EQ(other, t);
    EXPECT_EQ(t[0], 0);
    EXPECT_EQ(t[count - 1], 20);
    for (int i = 1; i < count; i++) {
        double middle[3], chord = 0, off = 0;
        helix((t[i - 1] + t[i]) / 2, middle, nullptr, nullptr, nullptr);
        for (int k = 0; k < 3; k++) {
            chord += std::pow(xyz[3 * i + k] - xyz[3 * i + k - 3], 2);
            off += std::pow((xyz[3 * i + k] + xyz[3 * i + k - 3]) / 2 - middle[k], 2);
        }
        // Both sides are squared. The curve may leave the middle of a chord by at most 0.002 of
        // that chord's length; the 1.01 leaves room for rounding.
        EXPECT_LE(off, 0.002 * 0.002 * chord * 1.01);
    }
    double at = 0, start = 0, end = 0;
    EXPECT_EQ(orvel_cad_wire_get_original_geometry(clone, t[3], &original, &at, &start, &end), 0);
    EXPECT_EQ(original, wire);
    // The parameter t[3] belongs to two intervals, and the earlier one, from t[2] to t[3], is the
    // answer, as with edges.
    EXPECT_EQ(point3({at, start, end}), point3({t[3], t[2], t[3]}));
    orvel_cad_wire_delete(clone);

    int status = 12;
    // A failure inside the callback comes out of the sampling unchanged, as 12.
    EXPECT_EQ(orvel_cad_wire_get_support_vertices(orvel_cad_wire_new(cad, 1, 0, 1, helix, &status), &count, &t, &xyz),
              12);
}

// Its legs cross the chords of the first steps in the middle.
TEST_F(cad_geometry, a_callback_wire_follows_a_zigzag)
{
    constexpr int legs = 60;
    const auto zigzag = [](double t, double xyz[3], double *, double *, void *) {
        // The height is 1 at t = 0, 0 at 1 and 1 again at 2. Samples at even t would see a flat
        // line of length 60, and the middle of a long chord can lie on a leg by accident, so one
        // look at the middle is not enough.
        xyz[0] = t, xyz[1] = std::fabs(std::fmod(t, 2) - 1), xyz[2] = 0;
        return 0;
    };
    orvel_cad_wire *wire = orvel_cad_wire_new(cad, 1, 0, legs, zigzag, nullptr);
    int32_t count = 0;
    const double *xyz = nullptr;
    ASSERT_EQ(orvel_cad_wire_get_support_vertices(wire, &count, nullptr, &xyz), 0);
    double length = 0;
    for (int i = 1; i < count; i++)
        length += std::hypot(xyz[3 * i] - xyz[3 * i - 3], xyz[3 * i + 1] - xyz[3 * i - 2]);
    // Each leg covers 1 in x and 1 in y, so 60 legs are about 84.85 long. The tolerance is 0.6 in
    // all, and cutting the corners by much would exceed it.
    EXPECT_NEAR(length, legs * std::sqrt(2.0), 0.01 * legs);
}

TEST_F(cad_geometry, a_sampled_wire_has_curvature)
{
    std::vector<point3> points;
    // 41 points on a circle of radius 2 over an angle of 2. The parameter is close to the length
    // of the arc, so the speed is about 1 and the second derivative about 1 / 2.
    for (int i = 0; i <= 40; i++)
        points.push_back({2 * std::cos(i * 0.05), 0, 2 * std::sin(i * 0.05)});
    orvel_cad_wire *wire = orvel_cad_wire_new_newton1(cad, 1, 41, points[0].data());
    double d[3], dd[3];
    EXPECT_EQ(orvel_cad_wire_curve(wire, 1.1, nullptr, d, dd), 0);
    EXPECT_NEAR(std::hypot(d[0], d[2]), 1, 1e-3);
    EXPECT_NEAR(std::hypot(dd[0], dd[2]), 0.5, 1e-3);
}

// ---- The domain of a face ----

static int inside(orvel_cad_face *face, double u, double v, double tolerance = 0)
{
    // Returns the answer for a point, after checking that the question itself succeeded. The 7 is
    // no valid answer and shows up if nothing was written.
    const double uv[2] = {u, v};
    int32_t answer = 7;
    EXPECT_EQ(orvel_cad_face_check_uv(face, uv, tolerance, &answer), 0);
    return answer;
}

TEST_F(cad_geometry, domain_of_a_square_with_a_hole_and_an_internal_edge)
{
    orvel_cad_face *face = plane(flat);
    // While the face has no edges its range is its domain. Once edges are there they decide alone:
    // (2, 0.5) is outside now and inside after the loops are made.
    const double range[2] = {0, 1};
    orvel_cad_face_set_surface_parametric_range(face, range, range);
    EXPECT_EQ(inside(face, 2, 0.5), 0);
    EXPECT_EQ(inside(face, 0.5, 0.5), 1);

    // Makes a square from four separate edges, with the first corner repeated to close it. The end
    // of each is moved by off, so with 1e-13 the edges do not quite meet, and the border must not
    // leak through such gaps.
    const auto loop = [&](double a, double b, double off) {
        const point2 corners[5] = {{a, a}, {b, a}, {b, b}, {a, b}, {a, a}};
        for (int i = 0; i < 4; i++)
            through(face, {corners[i], {corners[i + 1][0] + off, corners[i + 1][1] - off}});
    };
    loop(0, 10, 1e-13);
    // Runs the same way round as the outer square and still has to make a hole, so the direction
    // of a loop does not matter.
    loop(4, 6, 0);
    EXPECT_EQ(inside(face, 2, 0.5), 1);
    // Together the two edges close a triangle with corners (1, 5), (3, 5) and (2, 8). Property 1
    // marks them as internal, so they must not change what is inside.
    orvel_cad_edge *internal[2] = {through(face, {{1, 5}, {3, 5}}), through(face, {{3, 5}, {2, 8}, {1, 5}})};
    for (orvel_cad_edge *edge : internal)
        orvel_cad_edge_set_property(edge, 1);
    orvel_cad_face *clone = orvel_cad_face_clone(face);
    for (orvel_cad_face *f : {face, clone}) {
        EXPECT_EQ(inside(f, 5, 5), 0);
        EXPECT_EQ(inside(f, 11, 5), 0);
        // The point is 0.5 outside the border, which is within the tolerance of 0.6.
        EXPECT_EQ(inside(f, 10.5, 5, 0.6), 1);
        EXPECT_EQ(inside(f, 2, 5.0001), 1);
        EXPECT_EQ(inside(f, 2, 4.9999), 1);
        EXPECT_EQ(inside(f, 10, 7), 1); // on the border
        // At v = 4 the line through the point passes exactly through two corners of the hole.
        // Counting a corner twice or not at all would turn the answer around; the places from u =
        // 4 to 6 lie on the hole's border and count as inside.
        for (int i = 0; i <= 40; i++)   // in line with corners
            EXPECT_EQ(inside(f, i * 0.25, 4), 1) << i;
    }
    for (orvel_cad_edge *edge : internal) // now they bound a hole
        orvel_cad_edge_unset_property(edge, 1);
    EXPECT_EQ(inside(face, 2, 6), 0);
    // The property was changed on the edges of the first face, after both faces had answered
    // questions. The clone must see it too, so an answer prepared earlier may not be reused.
    EXPECT_EQ(inside(clone, 2, 6), 0);
    orvel_cad_face_delete(clone);
}

// A wavy star with many points, against the winding of the same polygon counted directly.
TEST_F(cad_geometry, domain_against_a_count_of_all_segments)
{
    orvel_cad_face *face = plane(flat);
    std::vector<point2> star;
    for (int i = 0; i <= 1000; i++) {
        // The remainder makes point 1000 the same as point 0 to the last bit, so the star is
        // closed. The v direction is stretched by 100 to make a method that treats both alike
        // fail.
        const double angle = 2 * pi * (i % 1000) / 1000, r = 1 + 0.5 * std::sin(17 * angle);
        star.push_back({r * std::cos(angle), 100 * r * std::sin(angle)});
    }
    // Both parts contain point 300, so they meet exactly: 301 points in the first and 701 in the
    // second.
    through(face, {star.begin(), star.begin() + 301});
    through(face, {star.begin() + 300, star.end()});
    orvel_cad_edge_new(
        face, 1, 0, 2 * pi, // a round hole by callback
        [](double t, double uv[2], double *, double *, void *) {
            uv[0] = 0.2 * std::cos(t), uv[1] = 20 * std::sin(t);
            return 0;
        },
        nullptr);
    for (int i = 0; i < 100; i++)
        for (int j = 0; j < 100; j++) {
            const double u = -1.6 + 3.2 * i / 99, v = -160 + 320.0 * j / 99;
            const double hole = std::hypot(u, v / 100);
            // The hole is a true circle in this reference, but the face has only its callback to
            // go by. Points this close to the rim could fall either way and are left out.
            if (std::fabs(hole - 0.2) < 0.001)
                continue;
            // Starts as inside when the point is in the hole, which stands for one crossing
            // already made. Each crossing of the star turns it around, so a point in both ends as
            // outside.
            bool want = hole < 0.2;
            for (size_t k = 0; k < 1000; k++) {
                const point2 &a = star[k], &b = star[k + 1];
                // Compares on which side of v each end lies, so a corner at exactly that height is
                // counted once. It also makes the two heights differ, and the division cannot be
                // by 0.
                if ((a[1] > v) != (b[1] > v) && u < a[0] + (v - a[1]) / (b[1] - a[1]) * (b[0] - a[0]))
                    want = !want;
            }
            EXPECT_EQ(inside(face, u, v), want) << u << " " << v;
        }
}
