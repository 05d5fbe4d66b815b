// Whole faces in quadrangles: what the front and the optimisation make of them, and the judgement of finished grids.
#include "facemesh/quadrangles/quad_optimise.h"

#include "front_face.h"
#include "support/allocation.h"

#include <array>

// The sizes stay those of the square for the same n; only the outline is replaced. The other faces
// below are made in the same way.
static test_face l_face(int n)
{
    test_face face = square_face(n);
    face.loops = {l_shape(n)};
    return face;
}

// The number of edges is the circumference times n, rounded to the nearest by adding 0.5 before
// the cast. For n = 20 that is 125.66, so 126 edges of about 0.05, which is 1 / n.
static test_face disc(int n)
{
    test_face face = square_face(n);
    face.loops = {ring({0, 0}, 1, static_cast<int>(2 * M_PI * n + 0.5))};
    return face;
}

// The ring is added to the square's own outline instead of replacing it, and so becomes a hole.
// Its circumference is 0.4 pi, which for n = 20 gives 25 edges of about 0.05.
static test_face holed_square(int n)
{
    test_face face = square_face(n);
    face.loops.push_back(ring({0.5, 0.5}, 0.2, static_cast<int>(0.4 * M_PI * n + 0.5)));
    return face;
}

// A triangle, whose corners leave no room for quadrangles.
static test_face corner_face(int n)
{
    // The counts follow the lengths of the sides, about 1.3, 1.28 and 1.12, so that edges are near
    // 1 / n all round: n = 20 gives 26, 26 and 22. The division is one of integers, so a multiple
    // of ten for n loses nothing. The angles are about 63, 51 and 65 degrees, all well below a
    // right angle.
    test_face face = square_face(n);
    test_loop loop;
    add_side(loop, {0, 0}, {1.3, 0}, 13 * n / 10);
    add_side(loop, {1.3, 0}, {0.5, 1}, 13 * n / 10);
    add_side(loop, {0.5, 1}, {0, 0}, 11 * n / 10);
    face.loops = {loop};
    return face;
}

// Runs the front alone, without the optimisation. The mode and the planarity limit are set once
// start_face has made the mesh and before the front starts. What a test changes on the mesh
// afterwards bears on the optimisation only.
static int start_quads(test_face &face, owned<mesh2d> &mesh)
{
    TRY(start_face(face, mesh));
    std::strcpy(mesh->element_generation, "quad_dominant");
    mesh->quadrilateral_planarity_threshold_value = 1.25;
    return mesh2d_generate_frontal(*mesh);
}

struct quad_facts {
    int triangles = 0, quads = 0, reflex = 0;
    int boundary_triangles = 0;                     // with a vertex on the boundary
    double mean_deviation = 0, worst_deviation = 0; // of the corners from 90 degrees

    // The share by number of elements, not by area. Without any elements it's 0 / 0, not a number,
    // and the comparisons in the tests then fail as they should.
    double part() const { return quads / static_cast<double>(quads + triangles); }
};

// Of a plane face.
static quad_facts measure_quads(const mesh2d &mesh)
{
    quad_facts facts;
    for (int t = 1; t <= mesh.triangle_count; t++) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        // A quadrangle is two paired triangles and must count once, so it's taken at the half with
        // the higher number. A free triangle has partner 0 and always gets through.
        if (!in_domain(mesh, triangle) || partner(triangle) > t)
            continue;
        if (!triangle.pair) {
            const int *v = triangle.vertices;
            facts.triangles++;
            // The vertices up to base_point_count are those of the boundary, so the smallest of
            // the three numbers tells whether the triangle touches it.
            facts.boundary_triangles += std::min({v[0], v[1], v[2]}) <= mesh.base_point_count;
            continue;
        }
        facts.quads++;
        int c[4];
        mesh2d_pair_corners(mesh, t, partner_edge(triangle), c);
        for (int i = 0; i < 4; i++) {
            const vec3 &p = mesh.points[c[i]].xyz;
            // The sides from corner i to the next corner and to the one before; adding 3 modulo 4
            // steps back without a negative index.
            const vec3 a = mesh.points[c[(i + 1) % 4]].xyz - p, b = mesh.points[c[(i + 3) % 4]].xyz - p;
            // The arc tangent of the cross product's length gives angles from 0 to 180 degrees
            // only. A reflex corner of 270 degrees reads as 90 and seems perfect, with deviation
            // 0, which is why the sign of the cross product is looked at separately below.
            const double deviation = std::fabs(std::atan2(length(cross(a, b)), dot(a, b)) * 180 / M_PI - 90);
            facts.mean_deviation += deviation;
            facts.worst_deviation = std::max(facts.worst_deviation, deviation);
            facts.reflex += cross(a, b).z <= 0;
        }
    }
    // Four corners for each quadrangle. A mesh without quadrangles gives 0 / 0 here, so a test
    // with an upper limit for the mean fails on it.
    facts.mean_deviation /= 4 * facts.quads;
    return facts;
}

TEST(quad_optimise, fills_faces_with_quadrangles)
{
    // The Euler number tells whether the face is still covered in one piece: 1 for a face without
    // holes, 0 for one with a single hole.
    struct {
        const char *name;
        test_face face;
        double euler;
    } cases[] = {
        {"L", l_face(40), 1}, {"disc", disc(20), 1}, {"hole", holed_square(20), 0}, {"corner", corner_face(20), 1}};
    for (auto &c : cases)
        for (double skew : {0.0, 0.5})
            for (int avoid : {0, 1}) {
                SCOPED_TRACE(std::string(c.name) + ", skew " + std::to_string(skew) + ", avoid " +
                             std::to_string(avoid));
                owned<mesh2d> mesh;
                ASSERT_EQ(start_quads(c.face, mesh), 0);
                EXPECT_EQ(check_mesh2d(*mesh), "");
                // Set after the front has run, so both limits act on the optimisation alone. A
                // skew of 0 lets quadrangles stand whatever their angles; 0.5 has the worst of
                // them split again.
                mesh->quadrilateral_equiangle_skew = mesh->quadrilateral_near_boundary_equiangle_skew = skew;
                mesh->avoid_triangles_near_boundary = avoid;
                ASSERT_EQ(mesh2d_optimise_quads(*mesh), 0);
                ASSERT_EQ(mesh2d_compact(*mesh), 0);
                ASSERT_EQ(check_mesh2d(*mesh), "");
                EXPECT_EQ(measure_face(*mesh).euler(), c.euler);
                EXPECT_TRUE(mesh->shapes.empty());
                const quad_facts facts = measure_quads(*mesh);
                EXPECT_EQ(facts.reflex, 0);
                EXPECT_LT(facts.mean_deviation, 10);
                // The limit on the skew costs quadrangles, so fewer are asked for with it, while
                // the worst corner must be much closer to a right angle. Without it a deviation
                // below 90 degrees only says that no corner is flat or folded.
                EXPECT_GT(facts.part(), skew == 0 ? 0.95 : 0.75);
                EXPECT_LT(facts.worst_deviation, skew == 0 ? 90 : 28.7);
                // Checked without the skew limit only, since splitting bad quadrangles may leave
                // triangles at the boundary again.
                if (avoid && skew == 0) {
                    EXPECT_LE(facts.boundary_triangles, 3); // in the sharp corners themselves
                }
            }
}

// Sides twice as long as the others, along the metric.
TEST(quad_optimise, follows_an_anisotropic_metric)
{
    test_face face = square_face(1);
    // The outline already has the spacing of the metric below: 10 edges of 0.1 along x and 40 of
    // 0.025 along y. A regular grid fits exactly, 10 x 40 = 400 quadrangles and no triangle, which
    // is what the test asks for.
    face.loops = {rectangle({0, 0}, {1, 1}, 10, 40, 10, 40)};
    face.metric = [](const vec2 &) {
        aniso_metric m;
        metric_set_directions(m, {1, 0, 0}, {0, 1, 0});
        m.sizes[0] = m.sizes[2] = 0.1f;
        m.sizes[1] = 0.025f;
        return m;
    };
    owned<mesh2d> mesh;
    ASSERT_EQ(start_quads(face, mesh), 0);
    ASSERT_EQ(mesh2d_optimise_quads(*mesh), 0);
    ASSERT_EQ(mesh2d_compact(*mesh), 0);
    EXPECT_EQ(check_mesh2d(*mesh), "");
    const quad_facts facts = measure_quads(*mesh);
    EXPECT_EQ(facts.quads, 400);
    EXPECT_EQ(facts.triangles, 0);
}

// Quadrangles whose corners all have sizes of a boundary layer stay as they are, and so do layers.
TEST(quad_optimise, keeps_marked_elements)
{
    test_face face = disc(15);
    owned<mesh2d> mesh;
    ASSERT_EQ(start_quads(face, mesh), 0);
    // One set for each value of a triangle's mark. A triangle is stored as its sorted vertex
    // numbers, so its own number and its first corner don't matter.
    std::set<std::array<int, 3>> kept[4];
    const auto collect = [&](std::set<std::array<int, 3>>(&marked)[4]) {
        for (int t = 1; t <= mesh->triangle_count; t++)
            if (const mesh2d_triangle &x = mesh->triangles[t]; is_live(x)) {
                std::array<int, 3> v = {x.vertices[0], x.vertices[1], x.vertices[2]};
                std::sort(v.begin(), v.end());
                marked[x.mark].insert(v);
            }
    };
    // Among those in the middle, where everything changes.
    for (int t = 1, count = 0; t <= mesh->triangle_count; t++) {
        const mesh2d_triangle &triangle = mesh->triangles[t];
        int c[4];
        // Visits a pair once, here at the half with the lower number; free triangles, with partner
        // 0, drop out as well.
        if (partner(triangle) <= t || !in_domain(*mesh, triangle) ||
            length(mesh->points[triangle.vertices[0]].xyz) > 0.7)
            continue;
        count++;
        mesh2d_pair_corners(*mesh, t, partner_edge(triangle), c);
        // Two groups are picked by the count. The 7th, 14th and so on get sizes of a layer at all
        // four corners, if they are convex, and are left for mesh2d_quad_lock_fixed to find; the
        // 3rd, 10th and so on are marked as layers directly.
        if (count % 7 == 0 && mesh2d_pair_convex_uv(*mesh, t, partner_edge(triangle)))
            for (int p : c) {
                mesh2d_size size;
                ASSERT_EQ(mesh2d_vertex_size(*mesh, p, size), 0);
                mesh->points[p].size.flags |= mesh2d_size_in_layer;
            }
        // Both halves need the mark, as it belongs to the triangle and not to the pair.
        if (count % 7 == 3)
            mesh->triangles[t].mark = mesh->triangles[partner(triangle)].mark = mesh2d_mark_layer;
    }
    // Has to come before the marks are collected, since this call turns the sizes set above into
    // locked quadrangles.
    ASSERT_EQ(mesh2d_quad_lock_fixed(*mesh), 0);
    collect(kept);
    // Makes sure that there is something to keep; otherwise the comparison at the end would hold
    // for two empty sets.
    ASSERT_GT(kept[mesh2d_mark_locked].size(), 20u);
    ASSERT_GT(kept[mesh2d_mark_layer].size(), 20u);
    // A copy from before the optimisation, because the vertex numbers in kept are valid for these
    // points only.
    const std::vector<mesh2d_point> places(mesh->points.begin(), mesh->points.end());
    ASSERT_EQ(mesh2d_optimise_quads(*mesh), 0);
    EXPECT_EQ(check_mesh2d(*mesh), "");

    // The optimisation renumbers the points: compare places.
    const auto places_of = [](const std::set<std::array<int, 3>> &triangles, const auto &points) {
        std::set<std::array<double, 3>> sums;
        for (const auto &t : triangles) {
            // Three sorted u coordinates stand for the triangle. They are compared exactly, with
            // no tolerance, so even a slight move of a corner along u shows as a difference.
            std::array<double, 3> x = {points[static_cast<size_t>(t[0])].uv.x, points[static_cast<size_t>(t[1])].uv.x,
                                       points[static_cast<size_t>(t[2])].uv.x};
            std::sort(x.begin(), x.end());
            sums.insert(x);
        }
        return sums;
    };
    std::set<std::array<int, 3>> after[4];
    collect(after);
    const std::vector<mesh2d_point> points(mesh->points.begin(), mesh->points.end());
    for (int mark : {mesh2d_mark_locked, mesh2d_mark_layer})
        EXPECT_EQ(places_of(after[mark], points), places_of(kept[mark], places)) << mark;
}

// Every other call the surface gives no answer: that vertex stays, and the others go on.
static int calls_of_surface;
static int moody_plane(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                       double dvv[3], void *data)
{
    // The count goes up before the test, so the first call is answered and the second fails. A
    // failed call writes nothing to the output arrays.
    return ++calls_of_surface % 2 == 0 ? -1 : plane_surface(uv, xyz, du, dv, duu, duv, dvv, data);
}

TEST(quad_optimise, goes_on_where_the_surface_fails)
{
    test_face face = corner_face(20);
    owned<mesh2d> mesh;
    ASSERT_EQ(start_quads(face, mesh), 0);
    mesh->avoid_triangles_near_boundary = 1;
    // Put in after the front is done, so the front had a surface that always answers and only the
    // optimisation meets the failures.
    mesh->eval.surface = moody_plane;
    calls_of_surface = 0;
    ASSERT_EQ(mesh2d_optimise_quads(*mesh), 0);
    // Shows that the failures really took place: more than 1000 calls include at least 500 without
    // an answer.
    EXPECT_GT(calls_of_surface, 1000);
    ASSERT_EQ(mesh2d_compact(*mesh), 0);
    EXPECT_EQ(check_mesh2d(*mesh), "");
    EXPECT_GT(measure_quads(*mesh).part(), 0.95);
}

TEST(quad_optimise, survives_exhausted_memory)
{
    // A coarse face, since the whole run is repeated for the allocations in turn.
    test_face face = holed_square(8);
    every_allocation_fails_in_turn([&] {
        owned<mesh2d> mesh;
        TRY(start_quads(face, mesh));
        mesh->avoid_triangles_near_boundary = 1;
        // The optimisation returns 0 even when it gets no memory, and the mesh stays valid. The
        // steps before and after it may hand their failure on to the caller.
        EXPECT_EQ(mesh2d_optimise_quads(*mesh), 0);
        EXPECT_EQ(check_mesh2d(*mesh), "");
        return mesh2d_compact(*mesh);
    });
}

// ---- Finished meshes ----

// An imported grid of 6 x 4 unit cells with the size that a function gives; the middle row is moved sideways.
static owned<mesh2d> import_grid(orvel_context *context, test_face &face, double shift)
{
    constexpr int nx = 6, ny = 4;
    face.loops = {rectangle({0, 0}, {nx, ny}, nx, ny, nx, ny)};
    owned<mesh2d> mesh;
    EXPECT_EQ(start_face(face, mesh), 0);
    std::strcpy(mesh->element_generation, "quad_dominant");
    std::map<std::pair<int, int>, int> ids;
    // The outline's 2 * (6 + 4) = 20 points take the numbers 1 to 20 in the order of the loop, so
    // the grid's boundary vertices are numbered like those of the face. Coordinates are rounded to
    // integers to serve as keys.
    for (const vec2 &p : face.loops[0].points)
        ids.emplace(std::pair(static_cast<int>(std::lround(p.x)), static_cast<int>(std::lround(p.y))),
                    static_cast<int>(ids.size()) + 1);
    orvel_mesh *grid = orvel_mesh_new_in_memory(context);
    EXPECT_EQ(orvel_mesh_set_vertex_count(grid, (nx + 1) * (ny + 1)), 0);
    EXPECT_EQ(orvel_mesh_set_quadrangle_count(grid, nx * ny), 0);
    for (int i = 0; i <= nx; i++)
        for (int j = 0; j <= ny; j++) {
            // For a point of the outline emplace finds the entry and gives back its old number; an
            // inner point gets the next free one, from 21 up to 35.
            const int id = ids.emplace(std::pair(i, j), static_cast<int>(ids.size()) + 1).first->second;
            // The ends of the middle row lie on the boundary and stay, so five vertices move.
            const bool moves = i > 0 && i < nx && j == 2;
            const double place[3] = {i + (moves ? shift : 0), double(j), 0};
            EXPECT_EQ(orvel_mesh_set_vertex_coordinates(grid, id, place), 0);
        }
    for (int i = 0; i < nx; i++)
        for (int j = 0; j < ny; j++) {
            // The corners run counter-clockwise from the lower left. The numbers of the cells go
            // from 1 to 5 * 4 + 3 + 1 = 24.
            const int32_t quad[4] = {ids[{i, j}], ids[{i + 1, j}], ids[{i + 1, j + 1}], ids[{i, j + 1}]};
            EXPECT_EQ(orvel_mesh_set_quadrangle_vertices(grid, i * ny + j + 1, quad), 0);
        }
    // The grid is lent to the mesh for the import only. The pointer is cleared before the grid is
    // deleted, so that the mesh doesn't keep one to freed memory.
    mesh->imported_mesh = grid;
    EXPECT_EQ(mesh2d_import_mesh(*mesh), 0);
    mesh->imported_mesh = nullptr;
    orvel_mesh_delete(grid);
    mesh->flags |= mesh2d_imported;
    return mesh;
}

TEST(quad_optimise, judges_imported_grids)
{
    // The grid's sides are 1 long, so the ratio to the wanted size is 1 / size: 1.43 for a size of
    // 0.7 passes, 1.61 doesn't unless the mesh is flagged as balanced, and 0.33 for a size of 3 is
    // too short.
    const struct {
        const char *what;
        double size, shift;
        uint32_t flags;
        bool rejected;
    } cases[] = {{"right sizes", 1, 0, 0, false},
                 {"sides a little long", 0.7, 0, 0, false},
                 {"sides of 1.61", 1 / 1.61, 0, 0, true},
                 {"a regular polygon may have them", 1 / 1.61, 0, mesh2d_balanced, false},
                 {"sides too short", 3, 0, 0, true},
                 {"the smoothing brings it in order", 1, 0.3, 0, false},
                 {"no sizes", -1, 0, 0, true}};
    orvel_context *context = orvel_context_new();
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        test_face face = square_face(1);
        face.size = [&](const vec2 &) { return c.size; };
        const owned<mesh2d> mesh = import_grid(context, face, c.shift);
        mesh->flags |= c.flags;
        // A rejected grid is no error: the call returns 0 and the verdict is in the flags.
        ASSERT_EQ(mesh2d_quad_postprocess(*mesh), 0);
        EXPECT_EQ((mesh->flags & mesh2d_rejected) != 0, c.rejected);
        EXPECT_EQ(check_mesh2d(*mesh), "");
        EXPECT_TRUE(mesh->shapes.empty());
    }
    orvel_context_delete(context);
}
