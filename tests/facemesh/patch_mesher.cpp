// The mesher of one face: text parameters and a boundary in, a mesh out.
#include "facemesh/patch_mesher.h"

#include "patch_face.h"
#include "support/allocation.h"

#include <gtest/gtest.h>

#include <dlfcn.h>
#include <random>

// Meshes of the core library that the mesher made and has not deleted.
static int live_meshes = 0;

// RTLD_NEXT looks for the symbol in the objects after this one, which finds the library's function
// behind the wrapper of the same name below. Without it a wrapper would call itself.
template <class function> static function *original(const char *name)
{
    return reinterpret_cast<function *>(dlsym(RTLD_NEXT, name));
}

// Stands in for the library's function of the same name, and counts what that one returns; a null
// from a failed allocation is not counted.
orvel_mesh *orvel_mesh_new_in_memory(orvel_context *context)
{
    orvel_mesh *mesh = original<decltype(orvel_mesh_new_in_memory)>("orvel_mesh_new_in_memory")(context);
    live_meshes += mesh != nullptr;
    return mesh;
}

// Deleting null leaves the count alone, which mirrors how the wrapper above treats a null mesh.
void orvel_mesh_delete(orvel_mesh *mesh)
{
    live_meshes -= mesh != nullptr;
    original<decltype(orvel_mesh_delete)>("orvel_mesh_delete")(mesh);
}

static test_face disc_face(double size, int count)
{
    // The size is captured by value because the lambda lives on in the returned face after the
    // parameter is gone.
    return {plane_surface, [size](const vec2 &) { return size; }, {}, {ring({0, 0}, 1, count)}};
}

// The cases share one mesher and build on each other: a refused value has to leave the field as
// the case before set it. So "yes " is expected to return -1 and still read 1, and reordering the
// rows would break the expectations.
TEST(patch_mesher, reads_text_parameters)
{
    const struct parameter_case {
        const char *key, *value;
        int status;
        // Turns whatever the field is into a double, so that flags, numbers and the first letter
        // of a name are compared in the same way.
        std::function<double(const patch_mesher &)> field;
        double expected;
    } cases[] = {
        {"discrete", "yes", 0, [](auto &m) { return m.discrete; }, 1},
        {"discrete", "yes ", -1, [](auto &m) { return m.discrete; }, 1},
        {"discrete", "false", 0, [](auto &m) { return m.discrete; }, 0},
        {"optimise", "no", 0, [](auto &m) { return m.optimise; }, 0},
        {"optimise", "", -1, [](auto &m) { return m.optimise; }, 0},
        {"optimise", "true", 0, [](auto &m) { return m.optimise; }, 1},
        {"tight_uv_mode", "5", 0, [](auto &m) { return m.tight_uv_mode; }, 1},
        {"tight_uv_mode", "x", -1, [](auto &m) { return m.tight_uv_mode; }, 1},
        {"tight_uv_mode", "0", 0, [](auto &m) { return m.tight_uv_mode; }, 0},
        {"resilient_mode", "1", 0, [](auto &m) { return m.resilient_mode; }, 1},
        {"max_size", "2.5e-1", 0, [](auto &m) { return m.max_size; }, 0.25},
        {"max_size", "big", -1, [](auto &m) { return m.max_size; }, 0.25},
        {"optimisation_level", "3", 0, [](auto &m) { return m.optimisation_level; }, 3},
        {"element_generation", "quad_dominant", 0, [](auto &m) { return m.element_generation[0]; }, 'q'},
        {"element_generation", "quads", -1, [](auto &m) { return m.element_generation[0]; }, 'q'},
        {"colour", "blue", -1, [](auto &m) { return m.flags; }, 0},
    };
    patch_run run;
    for (const parameter_case &c : cases) {
        EXPECT_EQ(run.set(c.key, c.value), c.status) << c.key << " " << c.value;
        EXPECT_EQ(c.field(*run.mesher), c.expected) << c.key << " " << c.value;
    }
}

TEST(patch_mesher, refuses_what_cannot_be)
{
    EXPECT_EQ(patch_mesher_new(nullptr), nullptr);
    patch_run run;
    // The sevens are markers that show later whether a refused call wrote to its outputs.
    int count = 7, kind = 7, vertices[4] = {7, 7, 7, 7};
    EXPECT_EQ(patch_mesher_compute(run.mesher), -1);
    EXPECT_EQ(patch_mesher_get_element(run.mesher, 1, count, vertices, kind), -1);
    // The two refused counts also print a message each; capturing them keeps the output quiet and
    // lets the text be compared.
    testing::internal::CaptureStdout();
    EXPECT_EQ(patch_mesher_set_vertex_count(run.mesher, 0), -1);
    EXPECT_EQ(patch_mesher_set_edge_count(run.mesher, -2), -1);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Invalid input boundary mesh\nInvalid input boundary mesh\n");
    ASSERT_EQ(patch_mesher_set_vertex_count(run.mesher, 2), 0);
    // The count can be set once; a second call is refused even though 3 would be valid by itself.
    EXPECT_EQ(patch_mesher_set_vertex_count(run.mesher, 3), -1);
    ASSERT_EQ(patch_mesher_set_edge_count(run.mesher, 1), 0);
    const double size[10] = {1};
    // Vertices are numbered from 1, so with two of them 2 is the last valid number and 3 is
    // refused.
    EXPECT_EQ(patch_mesher_set_vertex_metric(run.mesher, 2, size), 0);
    EXPECT_EQ(patch_mesher_set_vertex_metric(run.mesher, 3, size), -1);
    // The counts are set, but no surface and no ends of the edge, and the failure must leave no
    // result behind.
    EXPECT_EQ(patch_mesher_compute(run.mesher), -1);
    EXPECT_FALSE(run.mesher->result);

    patch_run meshed;
    test_face face = square_face(2);
    ASSERT_EQ(set_face(meshed.mesher, face), 0);
    ASSERT_EQ(patch_mesher_compute(meshed.mesher), 0);
    // Elements run from 1 to element_count. The numbers just outside that range are refused, and
    // count still holds its 7 afterwards.
    EXPECT_EQ(patch_mesher_get_element(meshed.mesher, 0, count, vertices, kind), -1);
    EXPECT_EQ(patch_mesher_get_element(meshed.mesher, meshed.mesher->result->element_count + 1, count, vertices, kind),
              -1);
    EXPECT_EQ(count, 7);
    EXPECT_EQ(patch_mesher_get_element(meshed.mesher, 1, count, vertices, kind), 0);
    EXPECT_EQ(count, 3);
}

// Every kind of face in every kind of element covers the domain, keeps the boundary and knows the size at every vertex.
TEST(patch_mesher, meshes_faces)
{
    // The rectangle of 3 by 2 has 30 and 20 edges along its sides, so their length of 0.1 equals
    // the wanted size.
    test_face holes = square_face(24), cylinder = {revolved_surface<cylinder_profile>,
                                                   [](const vec2 &) { return 0.1; },
                                                   {},
                                                   {rectangle({0, 0}, {3, 2}, 30, 20, 30, 20)}};
    holes.loops.push_back(ring({0.35, 0.4}, 0.2, 30));
    holes.loops.push_back(ring({0.35, 0.4}, 0.1, 16));                         // an island in the hole
    holes.loops.push_back(ring({0.75, 0.75}, 0.12, 18, mesh2d_kind_internal)); // a line in the face
    holes.loops.push_back({{{0.8, 0.15}}, mesh2d_kind_internal, false});       // and a point
    // The hole is taken from the unit square and the island is put back; the internal line and the
    // point take no area.
    const double drilled = 1 - ring_area(0.2, 30) + ring_area(0.1, 16);
    test_face washer = disc_face(0.1, 62);
    // A second ring inside the first cuts a hole, which brings the Euler number from 1 down to 0.
    washer.loops.push_back(ring({0, 0}, 0.5, 32));
    const struct face_case {
        const char *name;
        test_face face;
        // Vertices minus edges plus elements: 1 for a piece without holes, 0 with one hole. The
        // face with holes has a pierced square and an island, hence 0 + 1 = 1.
        int euler;
        // The tolerance is relative to the area. The curved faces get a wider one, because flat
        // elements cut short the arcs between their vertices.
        double area, tolerance;
        int triangles, quadrangles; // roughly, in either mode
    } cases[] = {
        {"square", square_face(20), 1, 1, 1e-12, 924, 400},
        {"disc", disc_face(0.1, 62), 1, ring_area(1, 62), 1e-12, 850, 488},
        {"washer", washer, 0, ring_area(1, 62) - ring_area(0.5, 32), 1e-12, 640, 240},
        {"holes", holes, 1, drilled, 1e-12, 1198, 519},
        {"cylinder", cylinder, 1, 6, 1e-3, 1386, 600},
        {"sphere", sphere_face(0.1, 1.5, 0, 1.1), 1, 1.5 * std::sin(1.1), 2e-3, 309, 134},
    };
    for (const std::string elements : {"triangle", "quad_dominant"})
        for (const face_case &c : cases) {
            SCOPED_TRACE(c.name + (" " + elements));
            const bool triangles = elements == "triangle";
            // The mesher keeps the address of the face, so this copy is declared ahead of the run
            // and lives as long.
            test_face face = c.face;
            patch_run run;
            ASSERT_EQ(run.set("element_generation", elements), 0);
            ASSERT_EQ(run.set("quadrilateral_planarity_threshold_value", "1.2"), 0);
            // Triangles get their sizes at the boundary vertices, quadrangles leave the mesher to
            // ask the callback, so both ways of set_face are covered.
            ASSERT_EQ(set_face(run.mesher, face, triangles), 0);
            ASSERT_EQ(patch_mesher_compute(run.mesher), 0);

            const mesh_facts facts = measure_result(run.context, *run.mesher);
            EXPECT_EQ(facts.euler(), c.euler);
            // Neither count can be negative, so a sum of zero means that both are zero.
            EXPECT_EQ(facts.multiple_edges + facts.badly_oriented, 0);
            EXPECT_NEAR(facts.area, c.area, c.tolerance * c.area);
            const double wanted = triangles ? c.triangles : c.quadrangles;
            // A sixth either way: for 924 triangles anything within 154 of that passes, which
            // leaves room for changes in the order of insertion.
            EXPECT_NEAR(facts.triangles + facts.quadrangles, wanted, wanted / 6);
            EXPECT_TRUE(triangles || facts.triangles < 0.06 * facts.quadrangles);

            const patch_mesher_result &result = *run.mesher->result;
            // Vertices of the elements inside the domain, to tell whether a boundary point was
            // really meshed or merely stored.
            std::set<int> used;
            for (const mesh2d_quad_entry &e : result.elements)
                if (e.kind == patch_region_inside)
                    used.insert(e.vertices, e.vertices + e.count);
            // Four vertices come before those of the boundary in the result, so the first boundary
            // point is number 5. The points follow in the order in which set_face numbered them.
            int vertex = 4;
            for (const test_loop &loop : face.loops)
                for (const vec2 &uv : loop.points) {
                    EXPECT_NEAR(length(result.vertices[++vertex].uv - uv), 0, 1e-12);
                    EXPECT_TRUE(used.count(vertex));
                }
            for (int i = 5; i <= result.vertex_count; i++) {
                vec3 xyz;
                const vec2 uv = result.vertices[i].uv;
                // Evaluates the surface anew at the final uv, so a vertex that moved in uv without
                // its xyz being updated would show up.
                ASSERT_EQ(face.surface(uv.data(), xyz.data(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr), 0);
                EXPECT_NEAR(length(result.vertices[i].xyz - xyz), 0, 1e-9);
                // The stored size is compared as a float, since the double 0.1 would differ from
                // its rounded value.
                EXPECT_EQ(result.sizes[i].size(), static_cast<float>(face.size(uv)));
            }
        }
}

// A pipe of radius 5, rolled out: u is its angle.
static int rolled_out_pipe(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                           double dvv[3], void *data)
{
    // An angle times the radius is a length, so the pipe becomes a plane strip with true
    // distances.
    const double at[2] = {5 * uv[0], uv[1]};
    TRY(plane_surface(at, xyz, du, dv, duu, duv, dvv, data));
    // The inner factor 5 of the chain rule. The map is linear, so the second derivatives of the
    // plane need no change.
    if (du)
        du[0] = 5;
    return 0;
}

// A structured grid is kept when its edges fit the sizes; whatever comes of it, nothing of it is left over.
TEST(patch_mesher, tries_a_structured_grid_first)
{
    // The chords of the octagon are 2 sin(pi/8) = 0.765 long, close to the wanted 0.75.
    test_face square = square_face(10), octagon = disc_face(0.75, 8);
    test_face fine = square, graded = square, askew = square; // cells of a fifth of the area wanted
    // A side of 0.1 has a component of 0.0707 along each diagonal, which is about 1 against the
    // size 0.071 and 0.1 against 0.71. The sides fit, then, although the cells do not: 0.01 of
    // area stands against 0.71 * 0.071 = 0.05.
    askew.metric = [](const vec2 &) {
        aniso_metric m;
        metric_set_directions(m, {1, 1, 0}, {-1, 1, 0});
        m.sizes[0] = m.sizes[2] = 0.71;
        m.sizes[1] = 0.071;
        return m;
    };
    // Edges of 0.1 are more than three times too long for this size everywhere.
    fine.size = [](const vec2 &) { return 0.03; };
    // Only the band between 0.3 and 0.7 asks for finer elements; at the sides x = 0 and x = 1 the
    // grid would fit.
    graded.size = [](const vec2 &uv) { return uv.x > 0.3 && uv.x < 0.7 ? 0.04 : 0.1; };
    test_face dart = {plane_surface, [](const vec2 &) { return 2.0; }, {}, {{}}};
    // Its ends go up and down, more sharply than its corners if angles count like lengths.
    const vec2 rims[] = {{0, 2},  {1.5, 0},  {3, 2},  {4.5, 0},  {6, 2},  {6, 8},  {6, 16},
                         {6, 22}, {4.5, 24}, {3, 22}, {1.5, 24}, {0, 22}, {0, 16}, {0, 8}};
    // In uv the rims lie at 1 and 23 on average, which makes 6 * 22 = 132, and the factor 5 gives
    // the expected area of 660. A step along a rim is 7.5 by 2, or 7.76 long, just under the size
    // of 8.
    test_face pipe = {rolled_out_pipe, [](const vec2 &) { return 8.0; }, {}, {{{std::begin(rims), std::end(rims)}}}};
    // The third corner lies on the near side of the line from the second to the fourth, so the
    // outline turns inwards there. The area by the shoelace formula is (16 + 8) / 2 = 12.
    const vec2 corners[] = {{0, 0}, {8, 0}, {1, 2}, {0, 8}};
    for (int i = 0; i < 4; i++)
        add_side(dart.loops[0], corners[i], corners[(i + 1) % 4], 4);
    const struct grid_case {
        const char *name;
        test_face *face;
        int kept;
        double area;
    } cases[] = {
        {"square", &square, 1, 1},        {"octagon", &octagon, 1, ring_area(1, 8)},
        {"too coarse", &fine, 0, 1},      {"too coarse inside", &graded, 0, 1},
        {"parallel lines", &dart, 0, 12}, {"stretched askew", &askew, 0, 1},
        {"pipe", &pipe, 1, 660},
    };
    for (const grid_case &c : cases) {
        SCOPED_TRACE(c.name);
        // Compared with its value before the case rather than with zero, because measure_result
        // makes meshes through the same wrapper. For that reason the check below also comes before
        // the measuring.
        const int live = live_meshes;
        patch_run run;
        ASSERT_EQ(run.set("element_generation", "quad_dominant"), 0);
        ASSERT_EQ(set_face(run.mesher, *c.face), 0);
        ASSERT_EQ(patch_mesher_compute(run.mesher), 0);
        EXPECT_EQ(live_meshes, live);
        EXPECT_EQ(run.mesher->structured_kept, c.kept);
        // Measured for refused grids too: the mesh made instead must cover the same area without
        // folds.
        const mesh_facts facts = measure_result(run.context, *run.mesher);
        EXPECT_EQ(facts.euler(), 1);
        EXPECT_EQ(facts.badly_oriented, 0);
        EXPECT_NEAR(facts.area, c.area, 1e-12 * c.area);
    }
}

// A vault 2 wide and a little higher than half of that; u runs across.
static int vault(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                 double dvv[3], void *data)
{
    constexpr double height = 1.2;
    TRY(plane_surface(uv, xyz, du, dv, duu, duv, dvv, data));
    // The caller may pass null for what it does not want, so the outputs are tested one by one.
    // The height is 0 at u = -1 and 1, and 1.2 in the middle.
    if (xyz)
        xyz[2] = height * (1 - uv[0] * uv[0]);
    // The height depends on u alone, so dv, duv and dvv stay as the plane gave them.
    if (du)
        du[2] = -2 * height * uv[0];
    if (duu)
        duu[2] = -2 * height;
    return 0;
}

// Quadrangles across a short rim would hide what rises above it, as they do with a small ball. Strips and tubes keep
// their rows.
TEST(patch_mesher, closes_no_short_rim_flat)
{
    // Three rows are refused without a seam but kept with one, and four are kept without: these
    // cases pin both sides of the limit.
    const struct {
        int rows;
        const char *has_seam;
        int kept;
    } cases[] = {{1, "no", 0}, {3, "no", 0}, {4, "no", 1}, {3, "yes", 1}};
    for (const auto &[rows, has_seam, kept] : cases) {
        // One edge of length 2 spans the vault at either end, and it lies flat at height 0 while
        // the surface rises to 1.2 between its ends. Along the vault the edges are 2 long as well.
        test_face face = {
            vault, [](const vec2 &) { return 2.5; }, {}, {rectangle({-1, 0}, {1, 2.0 * rows}, 1, rows, 1, rows)}};
        patch_run run;
        ASSERT_EQ(run.set("element_generation", "quad_dominant"), 0);
        ASSERT_EQ(run.set("has_periodicity", has_seam), 0);
        ASSERT_EQ(set_face(run.mesher, face), 0);
        ASSERT_EQ(patch_mesher_compute(run.mesher), 0);
        EXPECT_EQ(run.mesher->structured_kept, kept) << rows;
    }
}

// Vertices of curves that are given as points lie beside the surface, and bend the cells around them.
TEST(patch_mesher, cuts_those_cells_of_a_grid_that_are_not_plane)
{
    test_face face = square_face(10);
    patch_run run;
    ASSERT_EQ(run.set("element_generation", "quad_dominant"), 0);
    ASSERT_EQ(set_face(run.mesher, face), 0);
    // Has to follow set_face, which would overwrite the point with the surface's own, and to
    // precede compute.
    run.mesher->boundary->vertices[6].xyz.z = 0.001;
    ASSERT_EQ(patch_mesher_compute(run.mesher), 0);
    EXPECT_EQ(run.mesher->structured_kept, 1);
    const mesh_facts facts = measure_result(run.context, *run.mesher);
    // The grid has 100 cells. The raised vertex touches two of them, and each is cut into two
    // triangles, which leaves 98 and 4.
    EXPECT_EQ(facts.quadrangles, 98);
    EXPECT_EQ(facts.triangles, 4);
}

// Whether a grid is tried or the front makes them, and whether they are optimised or not.
TEST(patch_mesher, makes_quadrangles_as_plane_and_square_as_asked)
{
    // Both are angles in radians: how far the two halves of a quadrangle may be folded, and how
    // far a corner may be from a right angle.
    constexpr double limit = 0.05, skew = 0.5;
    test_face faces[] = {sphere_face(0.2, 1.5, 0, 1),
                         {revolved_surface<sphere_profile>, [](const vec2 &) { return 0.2; }}};
    faces[1].loops = {ring({0.7, 0}, 0.6, 18)};
    for (test_face &face : faces)
        for (const char *optimise : {"no", "yes"}) {
            patch_run run;
            ASSERT_EQ(run.set("element_generation", "quad_dominant"), 0);
            ASSERT_EQ(run.set("optimise", optimise), 0);
            ASSERT_EQ(run.set("quadrilateral_planarity_threshold_value", std::to_string(limit)), 0);
            ASSERT_EQ(run.set("quadrilateral_equiangle_skew", std::to_string(skew)), 0);
            ASSERT_EQ(set_face(run.mesher, face), 0);
            ASSERT_EQ(patch_mesher_compute(run.mesher), 0);
            for (int i = 1; i <= run.mesher->result->element_count; i++) {
                int count, v[4], kind;
                ASSERT_EQ(patch_mesher_get_element(run.mesher, i, count, v, kind), 0);
                // The vector from corner k to the next. The modulus lets k run past 3, as side(k +
                // 3) below needs.
                const auto side = [&](int k) {
                    const auto &at = run.mesher->result->vertices;
                    return at[v[(k + 1) % 4]].xyz - at[v[k % 4]].xyz;
                };
                for (int k = 0; k < 4 && count == 4; k++) {
                    // Normals of the two triangles on either side of the diagonal from corner k to
                    // k + 2. As k goes round, both diagonals are tried.
                    const vec3 a = cross(side(k), side(k + 1)), b = cross(side(k + 2), side(k + 3));
                    // Multiplying by the lengths instead of dividing avoids trouble with a side of
                    // length zero; the 1e-3 allows for rounding at the limit.
                    EXPECT_GE(dot(a, b), std::cos(limit + 1e-3) * length(a) * length(b));
                    // The cosine of a corner that is off a right angle by s is sin(s) in size, so
                    // this holds the corners to about 90 degrees give or take 28.7.
                    EXPECT_LE(std::fabs(dot(side(k), side(k + 1))),
                              std::sin(skew + 1e-3) * length(side(k)) * length(side(k + 1)));
                }
            }
        }
}

// Near coarse holes the last steps of the optimisation can bend quadrangles that were sound when they were made.
TEST(patch_mesher, leaves_no_quadrangle_with_a_straight_corner)
{
    // The fixed seed gives the same hundred faces on each run, so a failing index can be repeated.
    std::mt19937 random(1);
    // The generator yields 32 bits, and dividing by 2 to the 32nd keeps the result below high.
    const auto between = [&](double low, double high) { return low + (high - low) * random() / 4294967296.0; };
    for (int i = 0; i < 100; i++) {
        // Truncation gives 3 to 6, and doubling makes the count 6, 8, 10 or 12, so it is even.
        test_face face = square_face(2 * static_cast<int>(between(3, 7)));
        // The centre stays 0.3 from the sides and the radius below 0.2, so at least 0.1 is left
        // between the coarse hole and the outer boundary.
        face.loops.push_back(ring({between(0.3, 0.7), between(0.3, 0.7)}, between(0.1, 0.2), 6));
        patch_run run;
        ASSERT_EQ(run.set("element_generation", "quad_dominant"), 0);
        ASSERT_EQ(run.set("avoid_triangles_near_boundary", "1"), 0);
        ASSERT_EQ(run.set("quadrilateral_equiangle_skew", "1"), 0);
        ASSERT_EQ(set_face(run.mesher, face), 0);
        ASSERT_EQ(patch_mesher_compute(run.mesher), 0);
        EXPECT_LT(measure_result(run.context, *run.mesher).max_angle, 170.5) << i;
    }
}

// The first two steps alone tell whether two segments cross.
TEST(patch_mesher, tells_crossing_segments)
{
    // The first pair crosses at (0.5, 0.5), the second is parallel, and the third comes within
    // 0.01 of the first segment without touching it.
    const struct segments_case {
        vec2 ends[4];
        int status;
    } cases[] = {
        {{{0, 0}, {1, 1}, {0, 1}, {1, 0}}, -1},
        {{{0, 0}, {1, 0}, {0, 1}, {1, 1}}, 0},
        {{{0, 0}, {1, 0}, {0.5, 0.01}, {0.6, 2}}, 0},
    };
    for (const segments_case &c : cases) {
        patch_run run;
        run.mesher->surface = plane_surface;
        run.mesher->flags |= patch_isotropic_insertion;
        ASSERT_EQ(patch_mesher_set_vertex_count(run.mesher, 4), 0);
        ASSERT_EQ(patch_mesher_set_edge_count(run.mesher, 2), 0);
        // Entries start at 1, so the ends go to vertices 1 to 4, and the edges below join 1-2 and
        // 3-4.
        for (int i = 0; i < 4; i++)
            run.mesher->boundary->vertices[i + 1] = {c.ends[i], {c.ends[i].x, c.ends[i].y, 0}, i + 1, 0};
        for (int i = 0; i < 2; i++)
            run.mesher->boundary->edges[i + 1] = {{2 * i + 1, 2 * i + 2}, patch_edge_internal, 0, i + 1, 0};
        // The domain must be built before the boundary is put into it. Compute is left out, so the
        // status comes from the boundary step itself.
        ASSERT_EQ(patch_mesher_build_domain(run.mesher), 0);
        EXPECT_EQ(patch_mesher_boundary_mesh(run.mesher, 0), c.status);
    }
}

// Two close boundary vertices in the wrong order exchange their places, in resilient mode and whatever the unit.
TEST(patch_mesher, exchanges_vertices_in_resilient_mode)
{
    // Ten orders of magnitude apart, which a tolerance given as a fixed length would not survive.
    for (const double scale : {1e-5, 1.0, 1e5}) {
        test_face face = {plane_surface, [=](const vec2 &) { return 0.2 * scale; }, {}, {ring({0, 0}, scale, 31)}};
        // The ring now runs through its former points 12, 14, 13, 15 and doubles back on itself.
        std::swap(face.loops[0].points[13], face.loops[0].points[14]);
        for (const bool resilient : {false, true}) {
            patch_run run;
            ASSERT_EQ(run.set("resilient_mode", resilient ? "yes" : "no"), 0);
            ASSERT_EQ(set_face(run.mesher, face), 0);
            // Follows set_face, which does not touch the flags, and allows the vertices to be
            // moved.
            for (patch_mesher_vertex &v : run.mesher->boundary->vertices)
                v.flags = patch_vertex_movable;
            // Without the resilient mode the same boundary has to be refused, which shows that the
            // exchange is what saves it.
            ASSERT_EQ(patch_mesher_compute(run.mesher), resilient ? 0 : -1) << scale;
            if (!resilient)
                continue;
            const int_set &exchanged = run.mesher->exchanged_vertices;
            ASSERT_EQ(exchanged.count(), 2);
            // Points 13 and 14 are boundary vertices 14 and 15, and 18 and 19 in the result after
            // its four leading vertices. The sum is compared because the order of the keys does
            // not matter.
            EXPECT_EQ(exchanged.key(1) + exchanged.key(2), 18 + 19);
            // Vertex 18 was handed over at points[13] and must now lie where 19 was.
            EXPECT_NEAR(length(run.mesher->result->vertices[18].uv - face.loops[0].points[14]), 0, 1e-12 * scale);
        }
    }
}

// Elements say on which side of the boundaries they lie.
TEST(patch_mesher, tells_regions)
{
    test_face face = square_face(12);
    // The kind of the ring makes what it encloses a region of its own instead of a hole.
    face.loops.push_back(ring({0.5, 0.5}, 0.25, 19, mesh2d_kind_inside_second));
    patch_run run;
    ASSERT_EQ(set_face(run.mesher, face), 0);
    ASSERT_EQ(patch_mesher_compute(run.mesher), 0);
    const patch_mesher_result &result = *run.mesher->result;
    double areas[4] = {};
    for (int i = 1; i <= result.element_count; i++) {
        const mesh2d_quad_entry &e = result.elements[i];
        // The default elements are triangles, so the first three vertices give the whole area. It
        // is added up by region, with the kind as the index.
        areas[e.kind] += signed_area(result.vertices[e.vertices[0]].uv, result.vertices[e.vertices[1]].uv,
                                     result.vertices[e.vertices[2]].uv);
    }
    const double disc = ring_area(0.25, 19);
    EXPECT_NEAR(areas[patch_region_second], disc, 1e-12);
    EXPECT_NEAR(areas[patch_region_inside], 1 - disc, 1e-12);
    // The mesh also fills a square of side 2.22 around the face. Without the unit square, 4.9284 -
    // 1 = 3.9284 is left outside.
    EXPECT_NEAR(areas[patch_region_outside], 2.22 * 2.22 - 1, 1e-9);
}

// Covers both kinds of element on a face with four sides and on a round one, so that different
// paths through the mesher meet a failing allocation.
TEST(patch_mesher, reports_exhausted_memory)
{
    for (const char *elements : {"triangle", "quad_dominant"})
        for (test_face face : {square_face(4), disc_face(0.5, 13)})
            every_allocation_fails_in_turn([&] {
                // Made inside the lambda, so each call starts from a new context and the
                // destructor runs on every way out.
                patch_run run;
                // The constructor of the run cannot report a failure, so a missing mesher is
                // turned into a status here, before set would use it.
                if (!run.mesher)
                    return -5;
                TRY(run.set("element_generation", elements));
                TRY(set_face(run.mesher, face));
                return patch_mesher_compute(run.mesher);
            });
}
