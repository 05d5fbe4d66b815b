// How far a face is from being plane, and the triangulation of its domain.
#include "foundation/geometry.h"
#include "kordo/core/face_geometry.h"
#include "support/kordo_output.h"

#include <set>

namespace
{

constexpr double pi = 3.141592653589793;

// Reaches cap() through the untyped data pointer. With hole 0 the surface fails nowhere, because a
// squared radius is not below 0.
struct cap_data {
    double hole; // radius within which the surface fails
};

// The unit sphere as a graph over the plane.
int cap(const double uv[2], double xyz[3], double *, double *, double *, double *, double *, void *data)
{
    const double r2 = uv[0] * uv[0] + uv[1] * uv[1], hole = static_cast<cap_data *>(data)->hole;
    xyz[0] = uv[0];
    xyz[1] = uv[1];
    // Outside the unit circle the root would be of a negative number, so such points get height 0.
    xyz[2] = std::sqrt(std::max(1 - r2, 0.0));
    return r2 < hole * hole;
}

// Gives n + 1 points, n being positive. The remainder makes the last point equal the first
// exactly, where cos and sin of a full turn would differ from it by rounding.
kordo_polyline circle(double radius, int n)
{
    kordo_polyline points;
    for (int i = 0; i <= n; i++)
        points.push_back({radius * std::cos(2 * pi * (i % n) / n), radius * std::sin(2 * pi * (i % n) / n)});
    return points;
}

} // namespace

TEST(plane_analysis, measures_the_deviation_from_a_plane)
{
    kordo_fixture fixture;
    model_surface cylinder;
    cylinder.kind = model_surface::cylinder;
    const kordo_face *square = add_kordo_face(fixture, {}, kordo_rectangle({0, 0}, {3, 1}, 4));
    const kordo_face *half = add_kordo_face(fixture, cylinder, kordo_rectangle({0, 0}, {pi, 1}, 32));
    // No boundary leaves nothing to measure: the analysis still returns 0, and -1 marks the
    // deviation as unknown.
    const kordo_face *bare = add_kordo_face(fixture, {}, {});
    for (kordo_face *face : fixture.model.faces)
        ASSERT_EQ(kordo_face_analyse_plane(*face), 0);
    EXPECT_NEAR(square->surface_analysis.deviation, 0, 1e-15);
    EXPECT_GT(half->surface_analysis.deviation, 0.5); // its boundary is bent, on whichever side the plane lies
    EXPECT_EQ(bare->surface_analysis.deviation, -1);
}

TEST(plane_analysis, sees_the_surface_between_the_edges)
{
    kordo_fixture fixture;
    cap_data data{0};
    // The boundary lies at height sqrt(1 - 0.25) = 0.866, all in one plane, while the top of the
    // cap is at 1. Samples of the edges alone would give 0; the true deviation is about 0.134.
    const double radius = 0.5, height = std::sqrt(0.75);
    kordo_face &face = *add_kordo_face(fixture, {}, {circle(radius, 64)});
    orvel_cad_face_delete(face.cad_face);
    face.cad_face = orvel_cad_face_new(fixture.cad, 9, cap, &data);
    // The samples were taken from the surface just replaced, so they have to be lifted onto the
    // cap by hand.
    for (curve_sample &sample : face.curves[0]->samples)
        sample.xyz.z = height;
    ASSERT_EQ(kordo_face_analyse_plane(face), 0);
    EXPECT_NEAR(face.surface_analysis.deviation, 1 - height, 1e-12);

    // The surface keeps a pointer to data, so this takes effect at once. The boundary at radius
    // 0.5 stays clear of the hole.
    data.hole = 0.1; // a surface that fails somewhere is not plane, and ends nothing
    ASSERT_EQ(kordo_face_analyse_plane(face), 0);
    EXPECT_EQ(face.surface_analysis.deviation, INFINITY);
    face.cad_face = nullptr; // the CAD's
}

TEST(plane_analysis, triangulates_a_square_with_a_hole)
{
    kordo_fixture fixture;
    std::vector<kordo_polyline> sides = kordo_rectangle({0, 0}, {1, 1}, 3);
    // Reversing the points of each side makes the hole run the other way round than the outline.
    for (kordo_polyline &side : kordo_rectangle({0.25, 0.25}, {0.75, 0.75}, 2))
        sides.push_back({side.rbegin(), side.rend()});
    kordo_face &face = *add_kordo_face(fixture, {}, sides);
    number_kordo_model(fixture);
    sew_kordo_model(fixture.model);
    ASSERT_EQ(kordo_face_triangulate_uv(face), 0);
    const d2d &mesh = *face.surface_analysis.triangulation;
    EXPECT_TRUE(mesh.rejected_vertices.empty() && mesh.rejected_edges.empty());
    double area = 0;
    int triangles = 0, sides_of_triangles = 0;
    std::set<int> vertices;
    // Triangles count from 1, since neighbour 0 means that there is none.
    for (int i = 1; i <= mesh.triangle_count(); i++) {
        const d2d_triangle &t = mesh.triangles[i];
        if (t.exterior)
            continue;
        const auto uv = [&](int k) { return mesh.vertices[t.vertices[k]].uv; };
        // The mesh holds scaled uv, so the area is divided by both scales. It is signed: a
        // triangle turned over would make the sum fall short of 1 - 0.25.
        area += triangle_signed_area_2d(uv(0), uv(1), uv(2)) / (mesh.scale.x * mesh.scale.y);
        triangles++;
        for (int k = 0; k < 3; k++) {
            vertices.insert(t.vertices[k]);
            const int beyond = t.neighbours[k];
            // A side between two inner triangles is met twice and adds 1 each time; one on the
            // border is met once and adds 2. The sum is twice the number of edges.
            sides_of_triangles += !beyond || mesh.triangles[beyond].exterior ? 2 : 1; // halves
        }
    }
    EXPECT_NEAR(area, 0.75, 1e-12);
    // The boundary points alone, with none added inside: 12 on the outline and 8 on the hole.
    EXPECT_EQ(static_cast<int>(vertices.size()), 4 * 3 + 4 * 2);
    // Vertices less edges plus triangles is 0 for a ring; here 20 - 40 + 20.
    EXPECT_EQ(static_cast<int>(vertices.size()) - sides_of_triangles / 2 + triangles, 0);
}
