// The size field that a pass leaves on a face: found again at any place, interpolated, and parted where sizes changed.
#include "foundation/geometry.h"
#include "sizing/process.h"
#include "support/allocation.h"
#include "support/meshed_square.h"

#include <map>

// Compares the background mesh of a square with answers worked out directly: places by the signs
// of areas, sizes by fields known in advance, and the region to remesh by going over its triangles
// again. Each test imports the square, meshes it, changes places or sizes, and only then turns the
// mesh into the background, which is what the searches and interpolations read. Triangles and mesh
// vertices are numbered from 1, with 0 for none, so array accesses subtract 1. `holds` accepts one
// orientation only, so a triangle that lies on its back fails even for a place inside it.
static bool holds(const dcm_face_mesh &mesh, int triangle, const vec2 &uv, double tolerance)
{
    const int *v = mesh.elements[triangle - 1].vertices;
    for (int k = 0; k < 3; k++)
        if (orient2d(mesh.uv[v[k] - 1], mesh.uv[v[(k + 1) % 3] - 1], uv) < -tolerance)
            return false;
    return true;
}

// The triangle at a place, 0 when there is none.
static int find(const size_background_mesh &background, const vec2 &uv)
{
    int found = 0, visited = 0;
    size_background_locate(background, uv, 0, found, visited);
    return found;
}

// Whatever the scale of the parameters, and also when a periodic copy mirrored them.
TEST(background, every_place_is_found)
{
    for (const vec2 scale : {vec2{1, 1}, vec2{1e-7, 1e-7}, vec2{1e6, 1e6}, vec2{-1, 1}, vec2{1, 300}}) {
        meshed_square s;
        ASSERT_EQ(s.import(), 0);
        // Elements with i from 6 to 11 and j from 9 to 14 are marked as support. Places among them
        // must still be found.
        const auto hole = [](int i, int j) {
            return i > 5 && i < 12 && j > 8 && j < 15 ? dcm_region_support : dcm_region_inside;
        };
        s.mesh(20, true, 0.3, hole);
        // The scaling comes before the background is made, so that the search is built on the
        // scaled places.
        for (vec2 &uv : s.face().mesh->uv)
            uv = {uv.x * scale.x, uv.y * scale.y};
        size_background_mesh &background = s.make_background();
        const dcm_face_mesh &mesh = *background.mesh;
        // The square spans 0 to 10, so many places lie outside it; the background has to cover a
        // box around the face as well.
        std::uniform_real_distribution<double> in_box(-5, 15);
        int hint = 0, walked = 0;
        for (int i = 0; i < 10000; i++) {
            const vec2 uv{scale.x * in_box(s.random), scale.y * in_box(s.random)};
            int found = 0, visited = 0;
            // Each third search starts from the triangle found before, the others from nothing.
            // Only the latter are counted in `walked`.
            size_background_locate(background, uv, i % 3 ? 0 : hint, found, visited);
            ASSERT_GT(found, 0);
            // The test is on areas, so the tolerance grows with the product of both scales: 1e-21
            // for scales of 1e-7, and 3e-5 for 1 and 300.
            ASSERT_TRUE(holds(mesh, found, uv, 1e-7 * std::abs(scale.x * scale.y)));
            walked += i % 3 ? visited : 0;
            hint = found;
        }
        // 6666 of the 10000 searches are counted, so this allows about three visited triangles for
        // each.
        EXPECT_LT(walked, 10000 * 2);
        // 16 is beyond the box, where the answer is no triangle.
        EXPECT_EQ(find(background, {16 * scale.x, 3 * scale.y}), 0);
    }
}

// Two quadrangles that have two sides in common, and one of them on its back, as around a pole.
TEST(background, every_place_is_found_around_folded_elements)
{
    meshed_square s;
    ASSERT_EQ(s.import(), 0);
    s.mesh(10, true, 0);
    dcm_face_mesh &mesh = *s.face().mesh;
    // Gives the vertex number at a place, counted from 1. The places must still be those of the
    // regular mesh, so all lookups come before `m` is moved.
    const auto at = [&](double u, double v) {
        const auto is_there = [&](const vec2 &uv) { return length(uv - vec2{u, v}) < 1e-9; };
        return static_cast<int>(std::find_if(mesh.uv.begin(), mesh.uv.end(), is_there) - mesh.uv.begin()) + 1;
    };
    const int a = at(4, 4), b = at(6, 5), c = at(6, 6), d = at(4, 5), m = at(5, 5);
    // New corners for the four quadrangles around (5, 5). The last two rows share the sides a-m
    // and m-c.
    const int made[4][4] = {{a, at(5, 4), at(6, 4), b}, {c, at(5, 6), at(4, 6), d}, {a, b, c, m}, {a, m, c, d}};
    int count = 0;
    for (dcm_element &element : mesh.elements)
        if (element.kind == 4 && std::find(element.vertices, element.vertices + 4, m) != element.vertices + 4)
            std::copy_n(made[count++], 4, element.vertices);
    // Moving `m` from (5, 5) to (2, 5) turns the last quadrangle over: its signed area goes from 1
    // to -2, while that of its partner goes from 1 to 4. The sum stays 2, so the rest of the mesh
    // still fits around them.
    mesh.uv[m - 1] = {2, 5};
    size_background_mesh &background = s.make_background();
    std::uniform_real_distribution<double> in_box(-5, 15);
    for (int i = 0; i < 1000; i++) {
        const vec2 uv{in_box(s.random), in_box(s.random)};
        const int found = find(background, uv);
        ASSERT_GT(found, 0);
        EXPECT_TRUE(holds(*background.mesh, found, uv, 1e-7));
    }
}

TEST(background, sizes_between_the_vertices)
{
    meshed_square s;
    ASSERT_EQ(s.import(), 0);
    s.mesh(8);
    // The field is linear, so linear interpolation inside a triangle must give it back, up to
    // rounding to float.
    const auto field = [](const vec3 &p) { return 1 + 0.3 * p.x + 0.1 * p.y; };
    for (int i = 0; i < s.model().point_count(); i++)
        s.model().sizes[i].size() = static_cast<float>(field(s.model().xyz[i]));
    size_background_mesh &background = s.make_background();
    std::uniform_real_distribution<double> inside(0, 10);
    for (int i = 0; i < 100; i++) {
        const vec3 xyz{inside(s.random), inside(s.random), 0};
        const vec2 uv{xyz.x, xyz.y};
        const int t = find(background, uv);
        ASSERT_GT(t, 0);
        EXPECT_NEAR(size_background_interp_iso(background, s.params(), uv, t), field(xyz), 1e-5);
        // Each corner allows its own size plus the rate times its distance, and the smallest of
        // these counts. Sizes 2, 2.3 and 2.5, each at distance 1, allow 2.2, 2.5 and 2.7 at a rate
        // of 0.2, so 2.2; at a rate of 0 the smallest corner size is left.
        for (const double rate : {0.0, 0.2}) {
            double bound = s.params().max_size, largest = 0;
            for (int k = 0; k < 3; k++) {
                const vec3 &corner = background.xyz[background.mesh->elements[t - 1].vertices[k] - 1];
                bound = std::min(bound, field(corner) + rate * length(corner - xyz));
                largest = std::max(largest, field(corner));
            }
            // Growth never goes past the largest corner: three corners of size 2 give 2, not 2.2.
            bound = std::min(bound, largest);
            s.params().gradation_log = rate;
            EXPECT_NEAR(size_background_interp_iso_graded(background, s.params(), xyz, t), bound, 1e-5);
        }
    }
}

// The corners of the box around a face have no size, and take none away where a curved boundary leaves the mesh.
TEST(background, sizes_hold_beside_the_face)
{
    meshed_square s;
    ASSERT_EQ(s.import(), 0);
    s.mesh(8);
    const float size = 0.4F;
    for (aniso_metric &metric : s.model().sizes) {
        metric_set_directions(metric, {1, 0, 0}, {0, 1, 0});
        std::fill_n(metric.sizes, 3, size);
    }
    size_background_mesh &background = s.make_background();
    std::uniform_real_distribution<double> in_box(-5, 15);
    for (int i = 0; i < 1000; i++) {
        const vec2 uv{in_box(s.random), in_box(s.random)};
        const int t = find(background, uv);
        ASSERT_GT(t, 0);
        // Made anew for each place, so nothing of an earlier answer can remain in it.
        aniso_metric metric;
        size_background_interp_metric_update(background, uv, t, metric);
        EXPECT_FLOAT_EQ(metric.size(), size);
        EXPECT_FLOAT_EQ(size_background_interp_iso(background, s.params(), uv, t), size);
    }
}

// The boundary of the region to remesh closes around exactly the triangles that have a changed vertex.
TEST(background, region_to_remesh)
{
    struct change {
        vec2 at;       // the vertices within 1.5 of it changed
        int recut = 0; // this edge has other points now
    };
    // A change in the middle, one near a side and one at a corner. The last two also cut edge 1
    // again; a `recut` of 0 matches no edge.
    for (const change &c : {change{{5, 5}}, change{{5, 0.5}, 1}, change{{0, 0}, 1}}) {
        meshed_square s;
        ASSERT_EQ(s.import(), 0);
        s.mesh(10);
        dcm_face &face = s.face();
        ASSERT_EQ(s.model().size_changed.resize(s.model().point_count()), 0);
        for (int i = 0; i < s.model().point_count(); i++)
            s.model().size_changed[i] = length(s.model().xyz[i] - vec3{c.at.x, c.at.y, 0}) < 1.5;
        for (dcm_edge &edge : face.edges) {
            edge.flags &= ~dcm_edge_remesh;
            if (edge.id == c.recut) {
                edge.flags |= dcm_edge_remesh;
                for (const int point : edge.points) // as the import of the new points does
                    s.model().size_changed[point] = 1;
            }
        }
        // The background has to take the old mesh before the curve is cut again, as the region's
        // boundary joins old vertices to new points.
        const size_background_mesh &background = s.make_background();
        for (const dcm_curve_spec &curve : s.model().curve_specs)
            if (curve.id == c.recut) {
                ASSERT_EQ(cut_curve(s.model(), curve, 17), 0);
            }
        s.gather();
        const dcm_face_mesh &mesh = *background.mesh;
        const size_background_boundary &region = background.boundary;
        // The second call must give the same region, so nothing of the first may be left in it.
        for (int again = 0; again < 2; again++) {
            ASSERT_EQ(size_background_mesh_boundary(face), 0);
            double selected = 0;
            for (int t = 0; t < mesh.elements.count; t++) {
                const int *v = mesh.elements[t].vertices;
                const bool changed = mesh.elements[t].region != dcm_region_support &&
                                     (region.changed[v[0]] || region.changed[v[1]] || region.changed[v[2]]);
                ASSERT_EQ(region.selected[t], changed);
                if (changed)
                    selected += orient2d(mesh.uv[v[0] - 1], mesh.uv[v[1] - 1], mesh.uv[v[2] - 1]);
            }
            // Keeps an empty region from passing unnoticed.
            EXPECT_GT(selected, 1);

            const auto uv_of = [&](int vertex) {
                const size_background_vertex &v = region.vertices[vertex - 1];
                EXPECT_EQ(v.number, vertex);
                // A vertex that has a current number is looked up in the face's mesh, any other in
                // the old mesh of the background.
                return v.current ? face.mesh->uv[v.current - 1] : mesh.uv[v.previous - 1];
            };
            std::map<int, std::vector<int>> around;
            for (const size_background_edge &edge : region.edges) {
                if (!(edge.flags & background_edge_border))
                    continue;
                around[edge.vertices[0]].push_back(edge.vertices[1]);
                around[edge.vertices[1]].push_back(edge.vertices[0]);
            }
            double enclosed = 0;
            int start = around.begin()->first, at = start, before = 0, steps = 0;
            do {
                // Two neighbours at each border vertex make the border a closed line without
                // branches.
                ASSERT_EQ(around[at].size(), 2u);
                // Goes on to the neighbour it did not come from. At the start `before` is 0, which
                // is no vertex, so the first neighbour is taken.
                const int next = around[at][0] == before ? around[at][1] : around[at][0];
                enclosed += cross(uv_of(at), uv_of(next));
                before = at;
                at = next;
                steps++;
            } while (at != start);
            // If the border had more than one loop, the walk would return to its start before it
            // had met all the vertices.
            EXPECT_EQ(steps, static_cast<int>(around.size()));
            // Both sums are twice an area. The direction of the walk depends on the order of the
            // edges, hence the absolute value.
            EXPECT_NEAR(std::abs(enclosed), selected, 1e-9);
        }
    }
}

// A face whose mesh could not become its background keeps it.
TEST(background, exhausted_memory)
{
    meshed_square s;
    ASSERT_EQ(s.import(), 0);
    s.mesh(6, true);
    every_allocation_fails_in_turn([&] {
        // Once a build has succeeded, later rounds skip it and go on to the locator and the
        // propagation.
        if (s.face().mesh)
            if (const int status = size_background_mesh_build(s.face()); status != 0) {
                EXPECT_TRUE(s.face().mesh);
                EXPECT_FALSE(s.face().background);
                return status;
            }
        vec2 min, max;
        TRY(size_background_locator_build(*s.face().background, min, max));
        return size_meshflow_field_propagate(*s.face().background);
    });
    int found = 0, visited = 0;
    // The failures before must not have spoilt the background: it still answers.
    size_background_locate(*s.face().background, {5, 5}, 0, found, visited);
    EXPECT_GT(found, 0);
}

// Frames given along the sides of a square reach every vertex inside it, whatever stood there.
TEST(meshflow, follows_the_sides)
{
    meshed_square s;
    ASSERT_EQ(s.import(), 0);
    s.mesh(15, true);
    dcm_face_mesh &mesh = *s.face().mesh;
    for (int v = 1; v <= mesh.vertex_count; v++) {
        const bool boundary = v <= mesh.boundary_point_count;
        // Vertices on the boundary come first in the numbering. They get the straight frame and a
        // weight of 2, those inside a different angle each and a weight of 0, which the
        // propagation has to replace.
        const double angle = boundary ? 0 : 0.1 * v;
        aniso_metric &size = s.model().sizes[s.face().points[v - 1]];
        metric_set_directions(size, {std::cos(angle), std::sin(angle), 0}, {-std::sin(angle), std::cos(angle), 0});
        size.sizes[0] = 1, size.sizes[1] = 2, size.sizes[2] = 3;
        size.weight = boundary ? 2.0F : 0.0F;
    }
    size_background_mesh &background = s.make_background();
    ASSERT_EQ(size_meshflow_field_propagate(background), 0);
    for (const aniso_metric &size : background.sizes) {
        const vec3 e = metric_direction1(size);
        // A frame along the sides may have its first direction along x or y, so only the smaller
        // component has to be near 0.
        EXPECT_LT(std::min(std::abs(e.x), std::abs(e.y)), 0.02);
        EXPECT_GT(size.weight, 0);
    }
}
