// New vertices between two others: where they lie, and on what.
#include "postprocess/operators/placement.h"

#include "postprocess/surface/surface_deviation.h"
#include "postprocess/surface/surface_path.h"
#include "support/context_owner.h"
#include "support/models.h"
#include "support/octahedron.h"
#include "support/smesh_check.h"

#include <gtest/gtest.h>

namespace
{

constexpr double pi = 3.14159265358979323846;

// The octahedron on the sphere, and its vertex supports by uv.
struct sphere_mesh : context_owner {
    // The base class holds the context, so it exists before the model, and the model before the
    // mesh. Destruction goes the other way round: the mesh first, the context last.
    cad_model_ptr model = model_sphere(context);
    smesh mesh;

    sphere_mesh()
    {
        // The order is set before the mesh is made. An ASSERT returns from its function and cannot
        // stand in a constructor, so a failure here is noted and the test runs on.
        mesh.element_order = 2;
        EXPECT_EQ(make_given_smesh(mesh, context, model->cad, {octahedron()}), 0);
    }
    // Gives the index of a support in mesh.vertex_supports, not that of a vertex, as this is what
    // the placement functions take. Supports of another kind are passed over even when their uv
    // match. Without a match within 1e-9 the test is marked as failed, and 0 lets the caller go
    // on.
    int support(const vec2 &uv) const
    {
        for (int k = 0; k < mesh.vertex_supports.count; k++)
            if (mesh.vertex_supports[k].kind == smesh_support_face && length(mesh.vertex_supports[k].uv - uv) < 1e-9)
                return k;
        ADD_FAILURE() << "no vertex at " << uv.x << " " << uv.y;
        return 0;
    }
    // The last support is that of the newest vertex, so this tells something about a placement
    // only after it has succeeded.
    const vec2 &new_uv() const { return mesh.vertex_supports.back().uv; }
};

} // namespace

TEST(placement, finds_the_ratio_on_a_face)
{
    const struct {
        // The ratio is that of the first chord to the sum of both, not a share of the longitude.
        // For 0.25 between longitudes 0 and pi / 2 the chords at 0.3770 are 0.3748 and 1.1242, and
        // 0.3748 / 1.4990 is 0.25, whereas a quarter of the arc would end at 0.3927.
        double ratio, tolerance, longitude; // 0 when it isn't found
    } cases[] = {{0.5, 1e-4, pi / 4}, {0.25, 1e-4, 0.3770}, {0.25, 1e-5, 0}};
    for (const auto &c : cases) {
        sphere_mesh s;
        const int supports[2] = {s.support({0, 0}), s.support({pi / 2, 0})}, before = s.mesh.vertices.count;
        bool placed = false;
        ASSERT_EQ(smesh_place_on_face(s.mesh, supports, {c.ratio, c.tolerance}, placed), 0);
        // Not finding a point within the tolerance is no error: the status stays 0, placed stays
        // false and no vertex may be left behind. The bool counts as 0 or 1 in the sum below.
        ASSERT_EQ(placed, c.longitude != 0);
        EXPECT_EQ(s.mesh.vertices.count, before + placed);
        if (!placed)
            continue;
        EXPECT_NEAR(s.new_uv().x, c.longitude, 1e-4);
        EXPECT_NEAR(length(s.mesh.vertices.back().xyz), 1, 1e-12);
        EXPECT_EQ(check_smesh(s.mesh), "");
    }
}

TEST(placement, cuts_wires)
{
    const context_owner owner;
    const cad_model_ptr model = model_wire(owner.context);
    smesh mesh;
    ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 8), 0);
    set_kind(mesh.edge(3), smesh_kind_required);
    const int edges = mesh.edges.count, vertices = mesh.vertices.count;
    // Both rounds work on the same mesh. The first gives edge 3 a vertex in its middle and leaves
    // it whole, the second cuts it there. The counts were read before the loop, so edge 3 must
    // name the same new vertex after both rounds.
    for (const bool cuts : {false, true}) {
        bool placed = false;
        ASSERT_EQ(smesh_place_on_wire(mesh, 3, {0.5, 1e-3}, cuts, placed), 0);
        ASSERT_TRUE(placed);
        // Each edge covers pi / 2 of the curve, which rises by 0.1 per unit. The third one runs
        // from 2 to 3 quarter turns, so its middle is at 2.5 of them, or z = 0.3927.
        EXPECT_NEAR(mesh.vertices.back().xyz.z, 0.1 * 2.5 * pi / 2, 0.01); // half way along the third of 8 edges
        EXPECT_EQ(mesh.edge(3).node, vertices + 1);
        EXPECT_EQ(mesh.edges.count, edges + cuts);
        EXPECT_EQ(check_smesh(mesh, 1e-3), "");
    }
    // The piece that the cut added must have taken over the kind set on edge 3 before the loop.
    EXPECT_EQ(kind(mesh.edges.back()), smesh_kind_required);
}

// An edge that a collapse made of two lies on both, one after the other.
TEST(placement, finds_its_part_of_a_merged_edge)
{
    const context_owner owner;
    const cad_model_ptr model = model_box(owner.context);
    smesh mesh;
    ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 4), 0);
    const int first = 1, second = 2; // on one curve
    const int a = mesh.edge(first).vertices[0], b = mesh.edge(second).vertices[1];
    ASSERT_EQ(mesh.edge(first).vertices[1], mesh.edge(second).vertices[0]);
    // Edge 1 is made to look merged by hand: it gets both supports of edge 2 after its own, and
    // one entry in groups for each of them, so that the two lists grow by the same number.
    ASSERT_EQ(smesh_list_append(mesh, mesh.edge(first).groups, 2), 0);
    ASSERT_EQ(smesh_list_append(mesh, mesh.edge(first).groups, 2), 0);
    for (int k = 0; k < 2; k++)
        ASSERT_EQ(smesh_list_append(mesh, mesh.edge(first).supports, mesh.entries(mesh.edge(second).supports)[k]), 0);
    // The curve is straight, so the right point follows from the two ends alone. If both parts are
    // equally long they meet at 0.5: then 0.1 and 0.4 fall on the first, and 0.8 lies at 0.6 of
    // the second.
    for (const double ratio : {0.1, 0.4, 0.8}) {
        bool placed = false;
        ASSERT_EQ(smesh_place_on_edge_curve(mesh, first, a, b, {ratio, 1e-6}, placed), 0);
        ASSERT_TRUE(placed);
        const vec3 expected = mesh.vertex(a).xyz + ratio * (mesh.vertex(b).xyz - mesh.vertex(a).xyz);
        EXPECT_LT(length(mesh.vertices.back().xyz - expected), 1e-9);
        // The new vertex carries four supports whichever part it lies on.
        EXPECT_EQ(mesh.vertices.back().supports.count, 4);
    }
}

// From the equator to the pole, whose longitude means nothing.
TEST(placement, goes_straight_to_a_pole)
{
    for (const auto place : {smesh_face_split_point, smesh_face_split_point_new})
        for (const bool full : {true, false})
            for (const double off : {0.0, 0.5, 2.0}) {
                sphere_mesh s;
                const int supports[2] = {s.support({pi / 2, pi / 2}), s.support({pi / 2, 0})};
                // Only the longitude stored for the pole changes. The point in space stays where
                // it is, so the result must stay on the meridian of the other end, where x is 0.
                s.mesh.vertex_supports[supports[0]].uv.x += off;
                if (!full)
                    s.model->surfaces[0].is_missing = [](const vec2 &uv) {
                        // What is left of the sphere between latitudes 0.1 and 1.5 is a strip of
                        // 0.06 to each side of the meridian. With an offset of 0.5 a straight line
                        // in uv is 0.25 away from it at half height, well inside the hole.
                        return std::abs(uv.x - pi / 2) > 0.06 && uv.y > 0.1 && uv.y < 1.5;
                    };
                bool placed = false;
                const int status = place(s.mesh, supports, {0.5, 0.02}, placed);
                if (!full && off != 0)
                    continue; // the line runs into the hole
                ASSERT_EQ(status, 0);
                ASSERT_TRUE(placed);
                const vec3 &at = s.mesh.vertices.back().xyz;
                EXPECT_NEAR(std::asin(at.z) * 180 / pi, 45, off == 0 ? 1e-6 : 1);
                EXPECT_NEAR(at.x, 0, 0.01);
                EXPECT_EQ(check_smesh(s.mesh), "");
            }
}

// Two points near a pole may be joined on both sides of it.
TEST(placement, stays_on_its_side_of_a_pole)
{
    sphere_mesh s;
    const int supports[2] = {s.support({0, 0}), s.support({pi / 2, 0})};
    const vec2 uv[2] = {{2 * pi, 0.82}, {2.16, 1.21}};
    for (int k = 0; k < 2; k++) {
        smesh_vertex_support &support = s.mesh.vertex_supports[supports[k]];
        // The uv of the support and the point of its vertex must change together, or the placement
        // would start from ends that contradict each other.
        support.uv = uv[k];
        orvel_cad_face_surface(support.face(), uv[k].data(), s.mesh.vertex(support.vertex).xyz.data(), nullptr, nullptr,
                               nullptr, nullptr, nullptr);
    }
    bool placed = false;
    ASSERT_EQ(smesh_place_on_face(s.mesh, supports, {}, placed), 0);
    ASSERT_TRUE(placed);
    // The longitudes differ by 4.12, more than pi, so the shorter way round would leave the range
    // between them. The new point must stay within that range and below the pole.
    EXPECT_GT(s.new_uv().x, uv[1].x);
    EXPECT_LT(s.new_uv().x, uv[0].x);
    EXPECT_LT(s.new_uv().y, pi / 2);
}

// Along a parallel, which is longer than the arc of the great circle that passes nearer to the pole.
TEST(surface_path, is_shorter_than_the_line)
{
    const sphere_mesh s;
    const smesh_face_info &face = *s.mesh.faces[0];
    smesh_surface_ends ends;
    for (int k = 0; k < 2; k++) {
        ends.uv[k] = {1 + 2.2 * k, 1};
        orvel_cad_face_surface(face.cad, ends.uv[k].data(), ends.xyz[k].data(), nullptr, nullptr, nullptr, nullptr,
                               nullptr);
    }
    // The chord is 0.963, which gives an arc of 1.005 on the unit sphere, while the parallel at
    // latitude 1 measures 2.2 * 0.5403 = 1.189. A path must therefore come out between 1.004 and
    // 1.129, and its middle must rise above latitude 1.1.
    const double arc = 2 * std::asin(length(ends.xyz[1] - ends.xyz[0]) / 2), parallel = 2.2 * std::cos(1);
    smesh_surface_path square, strip;
    ASSERT_TRUE(smesh_face_path_point(face, ends, 30, square));
    ASSERT_TRUE(smesh_lattice_path_point(face, ends, strip));
    for (const smesh_surface_path &path : {square, strip}) {
        EXPECT_GT(path.length, 0.999 * arc);
        EXPECT_LT(path.length, 0.95 * parallel);
        EXPECT_NEAR(path.uv.x, 2.1, 0.1);
        EXPECT_GT(path.uv.y, 1.1);
    }
    // The band from 1.8 to 2.2 is missing at every latitude and parts the ends at 1 and 3.2. Both
    // searches must then give up and not answer with a path through the hole.
    s.model->surfaces[0].is_missing = [](const vec2 &uv) { return std::abs(uv.x - 2) < 0.2; };
    EXPECT_FALSE(smesh_face_path_point(face, ends, 30, square));
    EXPECT_FALSE(smesh_lattice_path_point(face, ends, strip));
}

TEST(placement, measures_the_distance_from_a_surface)
{
    const sphere_mesh s;
    const vec2 corners[3] = {{0, 0}, {pi / 2, 0}, {pi / 4, pi / 2}};
    const vec3 middle{1.0 / 3, 1.0 / 3, 1.0 / 3};
    smesh_surface_point nearest;
    // The uv passed in is where the search starts. The mean of the corners is at latitude pi / 6 =
    // 0.524, but the nearest point is at 0.615, so the search has to move to pass.
    nearest.uv = (corners[0] + corners[1] + corners[2]) / 3;
    orvel_cad_face *face = s.mesh.faces[0]->cad;
    ASSERT_EQ(smesh_surface_deviation(face, corners, middle, 0, nearest), 0);
    // The middle is 1 / sqrt(3) = 0.57735 from the centre, hence 0.42265 from the sphere, and the
    // square of that is 0.17863.
    EXPECT_NEAR(nearest.distance2, 0.17863, 1e-5);
    EXPECT_NEAR(length(nearest.xyz - std::sqrt(3.0) * middle), 0, 1e-5);
}
