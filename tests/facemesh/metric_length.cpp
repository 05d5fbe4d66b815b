// Lengths of segments in the size metric, in space and in the parameter plane.
#include "facemesh/metric_length.h"

#include "support/mesh2d_check.h"

#include <gtest/gtest.h>

#include <cmath>

// Compares lengths measured in units of the wanted size with values known in closed form, on a
// plane and on a cylinder. unit_mesh builds a mesh around a surface and a size function, end_at
// evaluates both at a place to get the end of a segment, and the tests pass such ends to the
// length functions. Integration leaves its samples in the polyline given to it, where the tests
// read the length reached so far. This size function also counts its calls through the data
// pointer, so that has to point to an int.
static int graded_size(mesh2d_surface_eval &at, double *size, void *data)
{
    ++*static_cast<int *>(data);
    *size = 0.1 + 0.1 * at.uv.x;
    return 0;
}

// Two directions, x and y, come first, then the sizes, 1 along x and 0.1 along y. A step of 1
// along y therefore measures 1 / 0.1 = 10.
static int stretched_metric(mesh2d_surface_eval &, double *metric, void *)
{
    const double values[10] = {1, 0, 0, 0, 1, 0, 1, 0.1, 1, 1};
    std::copy(values, values + 10, metric);
    return 0;
}

// u is an angle on a cylinder of radius 3, v its height.
static int cylinder(const double uv[2], double xyz[3], double du[3], double dv[3], double *, double *, double *, void *)
{
    const double c = std::cos(uv[0]), s = std::sin(uv[0]);
    xyz[0] = 3 * c, xyz[1] = 3 * s, xyz[2] = uv[1];
    // Derivatives are filled in where they are asked for; a null pointer means that the caller
    // does without. Their lengths are 3 and 1, which the last test relies on.
    if (du)
        du[0] = -3 * s, du[1] = 3 * c, du[2] = 0;
    if (dv)
        dv[0] = dv[1] = 0, dv[2] = 1;
    return 0;
}

static owned<mesh2d> unit_mesh(orvel_cad_surface_fn surface, mesh2d_size_fn size, void *data)
{
    owned<mesh2d> mesh = mesh2d_new(nullptr, 10, 1, 10, surface, nullptr, {0, 0}, {1, 1}, 0, 0);
    mesh->size = size;
    mesh->size_data = data;
    mesh->integration_threshold = 0.6;
    mesh->minimum_step = 0.0005;
    // The polyline evaluates the surface through the mesh's own evaluator. The pointer outlasts
    // the return, since the owner is handed on while the mesh stays where it is.
    mesh->polylines[0].eval = &mesh->eval;
    return mesh;
}

static mesh2d_length_end end_at(mesh2d &mesh, const vec2 &uv)
{
    mesh2d_length_end end;
    end.uv = to_normalised(mesh, uv);
    EXPECT_EQ(mesh2d_metric_at_uv(mesh, mesh.eval, end.uv, &end.metric, end.size), 0);
    // No place is given here: the point is taken where the metric call before has left the
    // evaluator, so the two can't change places.
    EXPECT_EQ(mesh2d_surface_point(mesh.eval, end.xyz), 0);
    return end;
}

// The length from x = 0 in the size 0.1 + 0.1 x is 10 ln(1 + x): 1 at e^0.1 - 1.
TEST(metric_length, integration_finds_the_unit_point)
{
    int calls = 0;
    const owned<mesh2d> mesh = unit_mesh(plane_surface, graded_size, &calls);
    const mesh2d_length_polyline &line = mesh->polylines[0];
    // Even the shortest segment passes length 1: 10 ln 1.11 = 1.04. The search below has no other
    // end, so an x under 0.1052 would run it past the samples.
    for (double x : {0.11, 0.3, 0.5, 1.0}) {
        ASSERT_EQ(mesh2d_integrate_length(*mesh, end_at(*mesh, {0, 0}), end_at(*mesh, {x, 0}), mesh->polylines[0]), 0);
        int i = 1;
        while (line.samples[i].length_3d < 1)
            i++;
        const mesh2d_length_sample &s0 = line.samples[i - 1], &s1 = line.samples[i];
        // Linear interpolation between the samples on either side of length 1. Sample 0 has length
        // 0, so there is one before i.
        const double f = (1 - s0.length_3d) / (s1.length_3d - s0.length_3d);
        const double unit = to_real(*mesh, s0.uv + f * (s1.uv - s0.uv)).x;
        EXPECT_NEAR(unit, std::exp(0.1) - 1, 0.01 * 0.1052) << x;
        // On a plane the way through the parameters is the way through space.
        EXPECT_NEAR(s1.length_2d, s1.length_3d, 1e-4);
        EXPECT_LT(line.samples.count, 20) << "fine beyond length 1";
    }
    mesh->minimum_step = 0.55; // a single split
    // Both halves are left whole, so the samples are the two ends and the middle.
    ASSERT_EQ(mesh2d_integrate_length(*mesh, end_at(*mesh, {0, 0}), end_at(*mesh, {1, 0}), mesh->polylines[0]), 0);
    EXPECT_EQ(line.samples.count, 3);
}

TEST(metric_length, a_closed_segment_is_split_and_a_bad_size_refused)
{
    double size = 1;
    const owned<mesh2d> mesh = unit_mesh(cylinder, constant_size, &size);
    // Both ends are the same place in space, so the chord between them has no length. A split at
    // the opposite side gives two chords of 6 each, 12 in all, while the full circle has 6π =
    // 18.85.
    const mesh2d_length_end start = end_at(*mesh, {0, 0}), end = end_at(*mesh, {2 * M_PI, 0});
    ASSERT_EQ(mesh2d_integrate_length(*mesh, start, end, mesh->polylines[0]), 0);
    EXPECT_GT(mesh->polylines[0].samples.back().length_3d, 11.9); // twice the diameter at least
    mesh->polylines[0].flags = mesh2d_polyline_refine;            // though the ends are one place but for rounding
    ASSERT_EQ(mesh2d_integrate_length(*mesh, start, end, mesh->polylines[0]), 0);
    EXPECT_GT(mesh->polylines[0].samples.back().length_3d, 11.9);
    mesh2d_length_end bad = end;
    // NAN is tried as well because it compares false with everything, so a plain test for h <= 0
    // would let it through.
    for (float h : {0.0f, -1.0f, NAN}) {
        bad.size.metric.size() = h;
        EXPECT_EQ(mesh2d_integrate_length(*mesh, start, bad, mesh->polylines[0]), -1);
    }
    mesh->minimum_step = mesh->integration_threshold = 0; // still an end to the splitting
    ASSERT_EQ(mesh2d_integrate_length(*mesh, start, end_at(*mesh, {0.3, 0}), mesh->polylines[0]), 0);
    // 2048 pieces, or eleven halvings, have 2049 ends.
    EXPECT_LE(mesh->polylines[0].samples.count, 2049);
}

TEST(metric_length, metrics_measure_along_their_axes)
{
    const owned<mesh2d> mesh = unit_mesh(plane_surface, stretched_metric, nullptr);
    mesh->flags |= mesh2d_anisotropic;
    // As the flag is set after the mesh was made, the reserve lets the arrays catch up with it.
    ASSERT_EQ(mesh2d_reserve(*mesh, 0, 0), 0);
    const mesh2d_length_end origin = end_at(*mesh, {0, 0});
    const struct {
        vec2 to;
        double length;
    } cases[] = {{{1, 0}, 1}, {{0, 1}, 10}};
    for (const auto &c : cases) {
        const mesh2d_length_end end = end_at(*mesh, c.to);
        double length = 0;
        ASSERT_EQ(mesh2d_length_3d(*mesh, origin.xyz, origin.size, end.xyz, end.size, length), 0);
        EXPECT_NEAR(length, c.length, 1e-5);
        EXPECT_NEAR(mesh2d_length_2d(origin.uv, origin.metric, end.uv, end.metric), c.length, 1e-5);
    }
}

TEST(metric_length, sizes_are_asked_for_once_and_seen_through_the_surface)
{
    int calls = 0;
    const owned<mesh2d> mesh = unit_mesh(cylinder, graded_size, &calls);
    mesh2d_size size;
    mesh2d_metric2d metric;
    // Asked three times for metric and size, the vertex must call the size function once in all:
    // the first answer is kept and serves both.
    for (int i = 0; i < 3; i++) {
        ASSERT_EQ(mesh2d_vertex_metric2d(*mesh, 3, metric), 0);
        ASSERT_EQ(mesh2d_vertex_size(*mesh, 3, size), 0);
    }
    EXPECT_EQ(calls, 1);
    const double h = isotropic_size(size), scale2 = mesh->scale * mesh->scale;
    // The metric refers to normalised coordinates, which are the real ones times scale, so
    // multiplying by its square leads back to real ones. There a step in u is 3 long, or 3 / h
    // sizes, and the metric holds the square, 9 / h².
    EXPECT_NEAR(metric.m11 * scale2, 9 / (h * h), 1e-5 * 9 / (h * h)); // |du| is the radius
    EXPECT_NEAR(metric.m22 * scale2, 1 / (h * h), 1e-5 / (h * h));
}
