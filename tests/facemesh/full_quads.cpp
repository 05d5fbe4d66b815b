// Faces meshed with quadrangles alone: the boundary in half as many edges, then every element cut into quadrangles.
#include "facemesh/quadrangles/full_quads.h"

#include "face_curves.h"

// The sides of elements that lie on the border of the face, by their result vertices.
static std::set<std::pair<int, int>> border_of(const patch_mesher &mesher)
{
    std::set<std::pair<int, int>> border;
    for (const result_element &e : face_elements(mesher))
        for (int i = 0; i < e.count; i++) {
            const std::pair<int, int> side = std::minmax(e.vertices[i], e.vertices[(i + 1) % e.count]);
            if (!border.insert(side).second)
                border.erase(side);
        }
    return border;
}

static std::set<std::pair<int, int>> boundary_of(const patch_mesher &mesher)
{
    std::set<std::pair<int, int>> edges;
    for (int i = 1; i <= mesher.boundary->edge_count; i++)
        if (const patch_mesher_edge &e = mesher.boundary->edges[i]; e.kind != mesh2d_kind_internal)
            edges.insert(std::minmax(e.vertices[0] + 4, e.vertices[1] + 4));
    return edges;
}

static test_face doubled(test_face face)
{
    face.size = [size = face.size](const vec2 &uv) { return 2 * size(uv); };
    return face;
}

TEST(full_quads, leave_no_triangle_and_keep_the_boundary)
{
    test_face l = square_face(20), holes = l, coarse = l, line = l, washer = l;
    l.loops = {l_shape(20)};
    washer.loops = {ring({0, 0}, 0.5, 62), ring({0, 0}, 0.25, 32)};
    holes.loops.push_back(ring({0.3, 0.35}, 0.15, 20));
    holes.loops.push_back(ring({0.72, 0.7}, 0.05, 6));  // its coarse boundary is a triangle
    coarse.loops.push_back(ring({0.5, 0.5}, 0.16, 10)); // of edges twice as long as the size asks for
    line.loops.push_back(inner_line({0.25, 0.4}, {0.75, 0.6}, 10));
    const double drilled = 1 - ring_area(0.15, 20) - ring_area(0.05, 6);
    const struct {
        const char *name;
        test_face face;
        int euler;
        double area, tolerance;
        int quadrangles; // roughly
    } cases[] = {
        {"L", l, 1, 0.75, 1e-12, 300},
        {"holes", holes, -1, drilled, 1e-12, 370},
        {"washer", washer, 0, ring_area(0.5, 62) - ring_area(0.25, 32), 1e-12, 240},
        {"coarse hole", coarse, 0, 1 - ring_area(0.16, 10), 1e-12, 350},
        {"line", line, 1, 1, 1e-12, 400},
        {"sphere", sphere_face(0.05, 1.5, 0, 1), 1, 1.5 * std::sin(1.0), 2e-3, 505},
    };
    for (const auto &c : cases)
        for (const std::string optimise : {"yes", "no"}) {
            SCOPED_TRACE(c.name + (" " + optimise));
            test_face face = doubled(c.face);
            patch_run run;
            ASSERT_EQ(run.set("element_generation", "full_quad"), 0);
            ASSERT_EQ(run.set("quadrilateral_planarity_threshold_value", "1.2"), 0);
            ASSERT_EQ(run.set("optimise", optimise), 0);
            ASSERT_EQ(set_face_of_curves(run.mesher, face), 0);
            const auto boundary = boundary_of(*run.mesher);
            ASSERT_EQ(patch_mesher_compute(run.mesher), 0);

            const mesh_facts facts = measure_result(run.context, *run.mesher);
            EXPECT_EQ(facts.triangles, 0);
            EXPECT_EQ(facts.euler(), c.euler);
            EXPECT_EQ(facts.multiple_edges + facts.badly_oriented, 0);
            EXPECT_NEAR(facts.area, c.area, c.tolerance * c.area);
            EXPECT_EQ(border_of(*run.mesher), boundary);
            if (optimise == "yes") {
                EXPECT_NEAR(facts.quadrangles, c.quadrangles, c.quadrangles / 5);
                EXPECT_EQ(count_concave(*run.mesher), 0);
                EXPECT_LT(facts.max_angle, 170.5);
            }
        }
}

static void make_optimised(patch_run &run, test_face &face)
{
    ASSERT_EQ(run.set("element_generation", "full_quad"), 0);
    ASSERT_EQ(run.set("optimise", "yes"), 0);
    ASSERT_EQ(set_face_of_curves(run.mesher, face), 0);
    ASSERT_EQ(patch_mesher_compute(run.mesher), 0);
}

// On a ring that is two elements wide smoothing towards equal lengths alone makes corners of more than 150 degrees. On
// a narrower one opening corners that free sides can still turn makes needles.
TEST(full_quads, have_no_blunt_corners_in_narrow_places)
{
    const struct {
        double radius; // of the hole
        int outer, inner;
        double size, bluntest, sharpest;
    } cases[] = {{0.625, 28, 20, 0.5, 135, 30},
                 {0.625, 28, 22, 0.5, 135, 30},
                 {0.625, 28, 24, 0.5, 135, 30},
                 {0.75, 32, 10, 0.3925, 150, 15}};
    for (const auto &c : cases) {
        test_face face = {plane_surface, [&](const vec2 &) { return c.size; }, {}, {}};
        face.loops = {ring({0, 0}, 1, c.outer), ring({0, 0}, c.radius, c.inner)};
        patch_run run;
        ASSERT_NO_FATAL_FAILURE(make_optimised(run, face));
        const mesh_facts facts = measure_result(run.context, *run.mesher);
        EXPECT_LT(facts.max_angle, c.bluntest) << c.inner;
        EXPECT_GT(facts.min_angle, c.sharpest) << c.inner;
    }
}

// Elements reach from small sizes to far larger ones, and are right so: a metric in which they looked too long for
// quadrangles would leave needles there.
TEST(full_quads, are_sound_around_small_sizes_in_a_metric)
{
    for (const double radius : {0.13, 0.17}) {
        test_face face = square_face(20);
        face.metric = [=](const vec2 &uv) {
            aniso_metric m;
            metric_set_directions(m, {1, 0, 0}, {0, 1, 0});
            std::fill_n(m.sizes, 3, length(uv - vec2{0.52, 0.47}) < radius ? 0.005f : 0.1f);
            return m;
        };
        patch_run run;
        ASSERT_NO_FATAL_FAILURE(make_optimised(run, face));
        EXPECT_GT(measure_result(run.context, *run.mesher).min_angle, 5) << radius;
    }
}

// Elements beside a tiny edge can't be even, and aren't drawn into the corner there for it.
TEST(full_quads, stay_apart_beside_tiny_edges)
{
    constexpr vec2 corners[] = {{0.879, 7.132}, {1.238, 5.967}, {1.596, 4.802}, {1.592, 5.424},
                                {1.457, 6.031}, {1.212, 6.602}, {0.885, 7.132}, {0.882, 7.132}};
    test_face face = {plane_surface, [](const vec2 &) { return 1.2; }, {}, {}};
    face.loops = {{{std::begin(corners), std::end(corners)}}};
    patch_run run;
    ASSERT_NO_FATAL_FAILURE(make_optimised(run, face));
    const mesh_facts facts = measure_result(run.context, *run.mesher);
    EXPECT_EQ(facts.quadrangles, 6);
    EXPECT_LT(facts.max_angle, 170);
}

// Edges that stay may be far longer than the sizes beside them. What is divided there comes to an end, and not ever
// closer to them.
TEST(full_quads, keep_off_long_edges_where_sizes_differ)
{
    for (const int border : {10, 16, 20}) {
        test_face face = {plane_surface, [](const vec2 &uv) { return uv.y <= 0 ? 0.3 : 0.04 + 0.2 * uv.y; }, {}, {}};
        face.loops = {rectangle({0, 0}, {1, 1}, border, 10, 10, 10)};
        patch_run run;
        ASSERT_NO_FATAL_FAILURE(make_optimised(run, face));
        EXPECT_GT(measure_result(run.context, *run.mesher).min_angle, 5) << border;
    }
}

// On coarse balls many corners are blunt, and open at the cost of sides around them.
TEST(full_quads, open_corners_without_long_sides)
{
    const std::vector<vec2> twelve = {{1.33, 0},      {1.37, 0.43},   {0.71, 1.39}, {0.17, 1.52},
                                      {-0.29, 0.96},  {-0.89, 0.45},  {-1.3, -0.1}, {-0.96, -0.37},
                                      {-0.48, -0.73}, {-0.13, -1.35}, {0.9, -1.26}, {1.27, -0.55}};
    const std::vector<vec2> fourteen = {{1.18, 0},     {0.79, 0.35},  {0.79, 1.03},  {0.38, 1.01},  {0.02, 1.43},
                                        {-0.52, 0.78}, {-1.03, 0.54}, {-1.08, 0.06}, {-1.32, -0.7}, {-0.87, -1.07},
                                        {-0.5, -1.17}, {0.02, -1.32}, {0.48, -0.72}, {0.97, -0.42}};
    const struct {
        double size; // wanted in the middle
        vec2 slope;  // of the sizes
        const std::vector<vec2> &outline;
    } cases[] = {{0.72, {}, twelve}, {0.452, {-0.094, -0.002}, fourteen}};
    for (const auto &c : cases) {
        const auto wanted = [&](const vec2 &uv) { return c.size + dot(c.slope, uv); };
        test_face face = doubled({revolved_surface<sphere_profile>, wanted, {}, {{c.outline}}});
        patch_run run;
        ASSERT_NO_FATAL_FAILURE(make_optimised(run, face));
        const auto &at = run.mesher->result->vertices;
        double longest = 0;
        for (const result_element &e : face_elements(*run.mesher))
            for (int i = 0; i < e.count; i++) {
                const auto &a = at[e.vertices[i]], &b = at[e.vertices[(i + 1) % e.count]];
                longest = std::max(longest, length(b.xyz - a.xyz) / wanted(0.5 * (a.uv + b.uv)));
            }
        EXPECT_LT(longest, 2) << c.size;
    }
}

// Long flat elements lie side by side in such a band, and what divides one of them makes the next one long.
TEST(full_quads, fill_a_narrow_band_no_finer_than_asked)
{
    constexpr double fine = 0.004, half_width = 0.008, asked = 4 * 2 * half_width / (fine * fine);
    for (const double slope : {0.1, 0.34}) {
        const auto size = [=](const vec2 &uv) {
            return std::abs(uv.y - 0.48 - slope * (uv.x - 0.5)) < half_width ? fine : 0.2;
        };
        test_face face = {plane_surface, size, {}, {rectangle({0, 0}, {1, 1}, 10, 10, 10, 10)}};
        patch_run run;
        ASSERT_NO_FATAL_FAILURE(make_optimised(run, face));
        EXPECT_LT(measure_result(run.context, *run.mesher).quadrangles, 4 * asked) << slope;
    }
}

static test_profile flat_profile(double v)
{
    return {v, 0, 1, 0, 0, 0};
}

// Flat faces where the boundary, drawn by every other point, comes near the opposite wall or cuts it off.
TEST(full_quads, are_sound_in_narrow_places)
{
    const test_loop notch{{{-45, 0},   {115, 0},   {276, 0},   {437, 0},   {597, 0},   {757, 0},  {917, 0},
                           {917, 155}, {917, 310}, {742, 310}, {565, 310}, {565, 188}, {510, 70}, {410, 10},
                           {318, 70},  {337, 205}, {398, 310}, {176, 310}, {-45, 310}, {-45, 155}}};
    const test_loop bay{{{322, -386},
                         {460, -400},
                         {540, -512},
                         {545, -540},
                         {548, -552},
                         {563, -538},
                         {580, -515},
                         {602, -515},
                         {625, -516},
                         {525, -345},
                         {317, -330},
                         {319.5 - 1e-9, -358}}}; // on the straight line but for a rounding error
    const struct {
        const char *name;
        orvel_cad_surface_fn surface;
        double size;
        test_loop loop;
    } cases[] = {
        {"notch", plane_surface, 320, notch},
        {"bay", plane_surface, 250, bay},
        {"band", revolved_surface<flat_profile>, 0.4, rectangle({0, 1}, {2.5, 1.05}, 12, 2, 14, 2)},
        {"thin band", revolved_surface<flat_profile>, 0.4, rectangle({0, 1}, {2.5, 1.02}, 14, 2, 14, 2)},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        test_face face = {c.surface, [&](const vec2 &) { return c.size; }, {}, {c.loop}};
        patch_run run;
        ASSERT_EQ(run.set("element_generation", "full_quad"), 0);
        ASSERT_EQ(run.set("quadrilateral_planarity_threshold_value", "1.2"), 0);
        ASSERT_EQ(run.set("optimise", "yes"), 0);
        ASSERT_EQ(set_face_of_curves(run.mesher, face), 0);
        ASSERT_EQ(patch_mesher_compute(run.mesher), 0);
        const auto &points = run.mesher->result->vertices;
        int up = 0, down = 0;
        for (const result_element &e : face_elements(*run.mesher)) {
            EXPECT_EQ(e.count, 4);
            const vec3 across = points[e.vertices[2]].xyz - points[e.vertices[0]].xyz;
            (cross(across, points[e.vertices[3]].xyz - points[e.vertices[1]].xyz).z > 0 ? up : down)++;
        }
        EXPECT_EQ(std::min(up, down), 0) << up << " " << down;
    }
}

// Through a door in a corner an element could reach from one room far into the other, flat along both their walls.
TEST(full_quads, keep_corners_open_beside_a_door)
{
    for (const double door : {0.005, 0.05}) {
        const vec2 corners[] = {{0, -1}, {0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, door}, {-1, door}, {-1, -1}};
        test_face face = {plane_surface, [](const vec2 &) { return 1; }, {}, {{}}};
        for (int i = 0; i < 8; i++)
            add_side(face.loops[0], corners[i], corners[(i + 1) % 8], 2);
        patch_run run;
        ASSERT_NO_FATAL_FAILURE(make_optimised(run, face));
        EXPECT_LT(measure_result(run.context, *run.mesher).max_angle, 170) << door;
    }
}

// On a sphere the chord of a wall can lie beyond the elements between it and a hole. They get back over it side by
// side.
TEST(full_quads, are_sound_between_a_hole_and_a_wall)
{
    constexpr struct {
        double size, top, gap, half_width, half_height;
        int side, hole; // edges
    } cases[] = {{0.3881, 1.2851, 0.03, 1.1914, 0.1746, 4, 6}, {0.4268, 1.1414, 0.0466, 1.1904, 0.193, 2, 6}};
    for (const auto &c : cases) {
        test_face face = sphere_face(2 * c.size, 3, 0, c.top);
        test_loop hole;
        for (int i = 0; i < c.hole; i++) {
            const double a = M_PI * (0.5 + (1.0 - 2 * i) / c.hole);
            hole.points.push_back(
                {1.5 + c.half_width * std::cos(a), c.top - c.gap + c.half_height * (std::sin(a) - 1)});
        }
        face.loops = {rectangle({0, 0}, {3, c.top}, 8, c.side, 2, c.side), hole};
        patch_run run;
        ASSERT_EQ(run.set("element_generation", "full_quad"), 0);
        ASSERT_EQ(run.set("quadrilateral_planarity_threshold_value", "1.2"), 0);
        ASSERT_EQ(run.set("optimise", "yes"), 0);
        ASSERT_EQ(set_face_of_curves(run.mesher, face), 0);
        for (int i = run.mesher->boundary->edge_count - c.hole + 1; i <= run.mesher->boundary->edge_count; i++)
            run.mesher->boundary->edges[i].second_reference = 5; // the hole is one curve, for all its corners
        ASSERT_EQ(patch_mesher_compute(run.mesher), 0);
        const auto &points = run.mesher->result->vertices;
        for (const result_element &e : face_elements(*run.mesher)) {
            const auto at = [&](int k) { return points[e.vertices[k]].xyz; };
            EXPECT_GT(dot(cross(at(2) - at(0), at(3) - at(1)), at(0)), 0);
        }
    }
}

// Boundary edges of the second sort are never cut. The elements beside them end in one triangle each.
TEST(full_quads, keep_edges_of_the_second_sort_whole)
{
    const struct {
        const char *name;
        int sides[4];
        std::vector<int> whole; // an even number of edges stands between them and the corners
        int triangles;
    } cases[] = {{"one", {11, 10, 10, 10}, {5}, 1},
                 {"two apart", {11, 10, 11, 10}, {5, 26}, 2},
                 {"two at a corner", {11, 11, 10, 10}, {11, 12}, 2}};
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        test_face face = square_face(5);
        face.loops = {rectangle({0, 0}, {1, 1}, c.sides[0], c.sides[1], c.sides[2], c.sides[3]),
                      ring({0.5, 0.5}, 0.15, 10)};
        patch_run run;
        ASSERT_EQ(run.set("element_generation", "full_quad"), 0);
        ASSERT_EQ(run.set("quadrilateral_planarity_threshold_value", "1.2"), 0);
        ASSERT_EQ(set_face_of_curves(run.mesher, face), 0);
        int cuts = 0;
        for (int i = 1; i <= run.mesher->boundary->edge_count; i++) {
            patch_mesher_edge &e = run.mesher->boundary->edges[i];
            const bool whole = std::find(c.whole.begin(), c.whole.end(), i) != c.whole.end();
            cuts += whole;
            e.second_reference = whole ? 1000 + i : 100 * cuts + e.second_reference;
            if (whole)
                e.kind = mesh2d_kind_degenerate;
        }
        const auto boundary = boundary_of(*run.mesher);
        ASSERT_EQ(patch_mesher_compute(run.mesher), 0);
        const mesh_facts facts = measure_result(run.context, *run.mesher);
        EXPECT_EQ(facts.triangles, c.triangles);
        EXPECT_EQ(border_of(*run.mesher), boundary);
        EXPECT_NEAR(facts.area, 1 - ring_area(0.15, 10), 1e-12);
    }
}

static vec2 gap; // around which the surface gives no answer

static int plane_with_a_gap(const double uv[2], double *xyz, double *du, double *dv, double *duu, double *duv,
                            double *dvv, void *data)
{
    return length(vec2{uv[0], uv[1]} - gap) < 0.05 ? -1 : plane_surface(uv, xyz, du, dv, duu, duv, dvv, data);
}

// The elements there are cut all the same: the face is whole, and the caller hears of it.
TEST(full_quads, lie_over_gaps_of_the_surface)
{
    int gaps = 0;
    for (gap.x = -0.5; gap.x < 0.6; gap.x += 0.13) {
        gap.y = 0.3 * gap.x;
        test_face face = {plane_with_a_gap, [](const vec2 &) { return 0.3; }, {}, {ring({0, 0}, 1, 40)}};
        patch_run run;
        ASSERT_EQ(run.set("element_generation", "full_quad"), 0);
        ASSERT_EQ(set_face_of_curves(run.mesher, face), 0);
        ASSERT_EQ(patch_mesher_compute(run.mesher), 0) << gap.x;
        gaps += (run.mesher->flags & patch_surface_failed) != 0;
        const mesh_facts facts = measure_result(run.context, *run.mesher);
        EXPECT_EQ(facts.triangles, 0);
        EXPECT_NEAR(facts.area, ring_area(1, 40), 1e-9);
    }
    EXPECT_GT(gaps, 0);
}

TEST(full_quads, refuse_curves_that_cannot_be_coarsened)
{
    const struct {
        const char *name;
        int hole;              // edges of a round hole
        std::vector<int> ends; // edges of it that end a curve
        int status;
    } cases[] = {
        {"odd", 7, {7}, -1},
        {"odd halves", 10, {5, 10}, -1},
        {"closed curve of four", 4, {4}, -1}, // the coarse hole would have no inside
        {"halves of two", 4, {2, 4}, -1},
        {"closed curve of six", 6, {6}, 0},
        {"halves of four and two", 6, {4, 6}, 0},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        double size = 0.1;
        const owned<mesh2d> mesh =
            make_domain({rectangle({0, 0}, {1, 1}, 2, 2, 2, 2), ring({0.5, 0.5}, 0.2, c.hole)}, &size);
        int curve = 1;
        for (int i = 1; i <= c.hole; i++) {
            mesh->edges[8 + i].second_reference = curve;
            curve += std::find(c.ends.begin(), c.ends.end(), i) != c.ends.end();
        }
        const int before = mesh->edges.count();
        EXPECT_EQ(mesh2d_fullquad_prepare_boundary(*mesh), c.status);
        EXPECT_EQ(mesh->edges.count(), c.status == 0 ? before / 2 : before);
        EXPECT_TRUE(c.status != 0 || boundary_mesh(*mesh) == 0);
    }
}
