// Boundary layers in a face: rows of thin elements on the curves that ask for them, at the heights asked for.
#include "facemesh/layers/layers.h"

#include "face_curves.h"
#include "support/allocation.h"

static mesh2d_layer_spec layers_on(int curve, int count, double first_height, double growth)
{
    mesh2d_layer_spec spec;
    spec.edge_id = curve;
    spec.layer_count = count;
    spec.first_height = first_height;
    spec.growth = growth;
    for (double height = first_height; count-- > 0; height *= growth)
        spec.thickness += height;
    return spec;
}

struct layered_run : patch_run {
    std::vector<mesh2d_layer_spec> specs{{}};

    // Meshes a face with layers on some of its curves.
    int compute(const std::string &elements, test_face &face, const std::vector<mesh2d_layer_spec> &layers)
    {
        specs.insert(specs.end(), layers.begin(), layers.end());
        TRY(set("element_generation", elements));
        TRY(set("quadrilateral_planarity_threshold_value", "1.2"));
        TRY(set_face_of_curves(mesher, face));
        mesher->layer_spec_count = static_cast<int>(layers.size());
        mesher->layer_specs = specs.data();
        return patch_mesher_compute(mesher);
    }
    int count(int corners, int kind) const
    {
        int n = 0;
        for (const result_element &e : face_elements(*mesher))
            n += e.count == corners && e.kind == kind;
        return n;
    }
};

constexpr int layer_kind = static_cast<int>(patch_region_layer);
static const std::string all_elements[] = {"triangle", "quad_dominant", "full_quad"};

// Three layers along the lower side of a face: above every vertex in its middle part a point stands at each height.
TEST(layers, have_the_heights_asked_for)
{
    test_face square = square_face(10), sphere = sphere_face(0.1, 1.5, 0, 0.8);
    for (test_face *face : {&square, &sphere})
        for (const std::string &elements : all_elements) {
            SCOPED_TRACE(elements + (face == &square ? " square" : " sphere"));
            test_face sized = *face;
            const double size = elements == "full_quad" ? 0.2 : 0.1;
            sized.size = [size](const vec2 &) { return size; };
            if (face == &sphere)
                sized.loops = {rectangle({0, 0}, {1.5, 0.8}, 16, 8, 12, 8)};
            layered_run run;
            ASSERT_EQ(run.compute(elements, sized, {layers_on(1, 3, 0.01, 2)}), 0);

            const int segments = face == &square ? 10 : 16;
            const bool triangles = elements == "triangle";
            EXPECT_EQ(run.count(4, layer_kind), triangles ? 0 : 3 * segments);
            EXPECT_EQ(run.count(3, layer_kind),
                      (triangles ? 6 * segments : 0) + 2 * 3); // with the ends, where one row stands alone
            const auto &points = run.mesher->result->vertices;
            for (int foot = 5 + 3; foot <= 5 + segments - 3; foot++) {
                std::set<double> heights;
                for (const result_element &e : face_elements(*run.mesher))
                    for (int i = 0; i < e.count; i++)
                        if (const auto &p = points[e.vertices[i]];
                            e.kind == layer_kind && std::fabs(p.uv.x - points[foot].uv.x) < 1e-3)
                            heights.insert(std::round(1e6 * length(p.xyz - points[foot].xyz)) * 1e-6);
                ASSERT_EQ(heights.size(), 4u);
                auto height = heights.begin();
                for (double wanted : {0.0, 0.01, 0.03, 0.07})
                    EXPECT_NEAR(*height++, wanted, 0.005 * wanted);
            }
        }
}

// A tenth as fast along v as the skewed plane.
static int slow_plane(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                      double dvv[3], void *)
{
    set_vector(xyz, {uv[0] + 0.05 * uv[1], 0.1 * uv[1], 0});
    set_vector(du, {1, 0, 0});
    set_vector(dv, {0.05, 0.1, 0});
    set_vector(duu, {});
    set_vector(duv, {});
    set_vector(dvv, {});
    return 0;
}

// The heights are those in space: along the sides and in the corners, how ever the parameter lines run.
TEST(layers, stand_upright_in_space)
{
    const struct {
        orvel_cad_surface_fn surface;
        vec2 dv;
    } planes[] = {{skewed_plane, {0.5, 1}}, {slow_plane, {0.05, 0.1}}};
    for (const auto &[surface, dv] : planes)
        for (const std::string &elements : all_elements) {
            SCOPED_TRACE(elements + " " + std::to_string(dv.y));
            const bool triangles = elements == "triangle";
            test_face face = square_face(10);
            face.surface = surface;
            face.loops = {rectangle({0, 0}, {1, 1 / dv.y}, 10, 10, 10, 10)};
            if (elements == "full_quad")
                face.size = [](const vec2 &) { return 0.2; };
            layered_run run;
            std::vector<mesh2d_layer_spec> sides;
            for (int curve = 1; curve <= 4; curve++)
                sides.push_back(layers_on(curve, 3, 0.005, 2));
            ASSERT_EQ(run.compute(elements, face, sides), 0);
            EXPECT_EQ(run.count(triangles ? 3 : 4, layer_kind), (triangles ? 2 : 1) * 40 * 3);
            for (const result_element &e : face_elements(*run.mesher))
                for (int i = 0; i < e.count && e.kind == layer_kind; i++) {
                    const vec2 &uv = run.mesher->result->vertices[e.vertices[i]].uv;
                    const double y = dv.y * uv.y;
                    const double across = dv.y / length(dv); // between the slanted sides, for every unit of u
                    const double height = std::min({y, 1 - y, across * uv.x, across * (1 - uv.x)});
                    double error = 1;
                    for (double wanted : {0.0, 0.005, 0.015, 0.035})
                        error = std::min(error, std::fabs(height - wanted) - 0.01 * wanted);
                    EXPECT_LT(error, 1e-12) << height;
                }
        }
}

// Whatever the boundary is like, the face stays covered once and no element is turned over.
TEST(layers, keep_faces_valid)
{
    test_face l = square_face(20), hole = l, cracks = l, branches = l, strip = l;
    l.loops = {l_shape(20)};
    hole.loops.push_back(ring({0.4, 0.5}, 0.2, 24));
    cracks.loops.push_back(inner_line({0.1, 0.5}, {0.4, 0.5}, 6)); // their free ends face each other
    cracks.loops.push_back(inner_line({0.9, 0.5}, {0.6, 0.5}, 6));
    cracks.loops.push_back(inner_line({0.3, 0.2}, {0.7, 0.25}, 8));
    strip.loops = {rectangle({0, 0}, {1, 0.1}, 20, 2, 20, 2)};
    const struct {
        const char *name;
        test_face face;
        std::vector<mesh2d_layer_spec> layers;
        int euler;
        double area;
    } cases[] = {
        {"L", l, {layers_on(1, 4, 0.005, 1.3), layers_on(3, 4, 0.005, 1.3), layers_on(4, 4, 0.005, 1.3)}, 1, 0.75},
        {"hole", hole, {layers_on(5, 5, 0.003, 1.4)}, 0, 1 - ring_area(0.2, 24)},
        {"cracks", cracks, {layers_on(5, 3, 0.005, 1.5), layers_on(6, 3, 0.005, 1.5), layers_on(7, 2, 0.01, 1)}, 1, 1},
        {"strip", strip, {layers_on(1, 4, 0.02, 1.2), layers_on(3, 4, 0.02, 1.2)}, 1, 0.1}, // thicker than half of it
        {"level", square_face(20), {layers_on(1, 3, 0.1, 1)}, 1, 1}, // the steps stop level with vertices of the sides
    };
    for (const auto &c : cases)
        for (const std::string &elements : all_elements) {
            SCOPED_TRACE(c.name + (" " + elements));
            test_face face = c.face;
            const double size = elements == "full_quad" ? 0.1 : 0.05;
            face.size = [size](const vec2 &) { return size; };
            layered_run run;
            ASSERT_EQ(run.compute(elements, face, c.layers), 0);
            const mesh_facts facts = measure_result(run.context, *run.mesher);
            EXPECT_EQ(facts.euler(), c.euler);
            EXPECT_EQ(facts.multiple_edges + facts.badly_oriented, 0);
            EXPECT_NEAR(facts.area, c.area, 1e-9);
            EXPECT_EQ(count_concave(*run.mesher), 0);
            EXPECT_GT(run.count(elements == "triangle" ? 3 : 4, layer_kind), 20);
        }
}

// Where rows of five and of three layers stand at the ends of an edge, triangles close the difference.
TEST(layers, change_their_number_at_corners)
{
    test_face face = square_face(10);
    layered_run run;
    ASSERT_EQ(run.compute("quad_dominant", face, {layers_on(1, 5, 0.003, 1.2), layers_on(2, 3, 0.005, 1.2)}), 0);
    EXPECT_EQ(run.count(4, layer_kind), 10 * 5 + 10 * 3);
    EXPECT_EQ(run.count(3, layer_kind), 2 + 5 + 3); // at the corner between them, and at their other ends
}

// Where the free ends of a line point straight at vertices of the boundary, rows grow there too.
TEST(layers, grow_towards_free_ends)
{
    test_face face = square_face(10);
    face.loops.push_back(inner_line({0.3, 0.5}, {0.7, 0.5}, 4));
    std::vector<mesh2d_layer_spec> layers;
    for (int curve = 1; curve <= 5; curve++)
        layers.push_back(layers_on(curve, 3, 0.01, 1));
    layered_run run;
    ASSERT_EQ(run.compute("quad_dominant", face, layers), 0);
    EXPECT_EQ(run.count(4, layer_kind), (4 * 10 + 2 * 4) * 3);
    EXPECT_EQ(run.count(3, layer_kind), 2 * 2 * 3);
}

// The shortest and the longest side of a face's elements.
static std::pair<double, double> side_lengths(const patch_mesher &mesher)
{
    double shortest = INFINITY, longest = 0;
    for (const result_element &e : face_elements(mesher))
        for (int i = 0; i < e.count; i++) {
            const auto &points = mesher.result->vertices;
            const double side = length(points[e.vertices[i]].xyz - points[e.vertices[(i + 1) % e.count]].xyz);
            shortest = std::min(shortest, side);
            longest = std::max(longest, side);
        }
    return {shortest, longest};
}

// Rows of neighbouring sides that are as thick as an element is long would end in the same place.
TEST(layers, stop_where_rows_would_meet)
{
    for (const std::string &elements : all_elements)
        for (const double thickness : {0.1, 0.11}) {
            SCOPED_TRACE(elements);
            test_face face = square_face(10);
            face.size = [&](const vec2 &) { return elements == "full_quad" ? 0.2 : 0.1; };
            std::vector<mesh2d_layer_spec> sides;
            for (int curve = 1; curve <= 4; curve++)
                sides.push_back(layers_on(curve, 3, thickness / 3, 1));
            layered_run run;
            ASSERT_EQ(run.compute(elements, face, sides), 0);
            EXPECT_GT(run.mesher->stopped_rows, 0);
            EXPECT_GT(side_lengths(*run.mesher).first, 0.015);
            EXPECT_GT(measure_result(run.context, *run.mesher).min_angle, 5);
        }
}

// Layers that are thicker than the first elements of a finished mesh push several of them ahead and stay even.
TEST(layers, push_full_quadrangles_ahead)
{
    for (const double elements_thick : {2.0, 2.5, 3.0}) {
        test_face face = square_face(20);
        face.size = [](const vec2 &) { return 0.1; };
        layered_run run;
        ASSERT_EQ(run.compute("full_quad", face, {layers_on(1, 4, elements_thick * 0.05 / 4, 1)}), 0);
        EXPECT_LT(run.mesher->stopped_rows, 6); // of 21, in the corners
    }
}

// Where thick layers of neighbouring sides come together, no element between them is squeezed flat.
TEST(layers, leave_no_flat_elements_between_them)
{
    for (const std::string &elements : all_elements)
        for (const double thickness : {0.1, 0.125, 0.15}) {
            test_face face = square_face(20);
            face.size = [&](const vec2 &) { return elements == "full_quad" ? 0.1 : 0.05; };
            std::vector<mesh2d_layer_spec> sides;
            for (int curve = 1; curve <= 4; curve++)
                sides.push_back(layers_on(curve, 4, thickness / 4, 1));
            layered_run run;
            ASSERT_EQ(run.compute(elements, face, sides), 0);
            EXPECT_LT(measure_result(run.context, *run.mesher).max_angle, 172) << elements << thickness;
        }
}

// Nor are two of their vertices brought together where thick layers leave corners of nearly a half turn to open.
TEST(layers, leave_no_tiny_sides_between_them)
{
    constexpr vec2 corners[] = {{0, 0}, {1, 0}, {0.9, 0.9}, {0.2, 0.5}};
    test_face face = square_face(10);
    face.size = [](const vec2 &) { return 0.2; };
    test_loop loop;
    for (int i = 0; i < 4; i++) {
        const vec2 &from = corners[i], &to = corners[(i + 1) % 4];
        add_side(loop, from, to, 2 * static_cast<int>(length(to - from) / 0.2 + 0.5));
    }
    face.loops = {loop};
    layered_run run;
    ASSERT_EQ(
        run.compute("full_quad", face, {layers_on(1, 1, 0.12, 1), layers_on(2, 1, 0.12, 1), layers_on(3, 1, 0.12, 1)}),
        0);
    EXPECT_GT(side_lengths(*run.mesher).first, 0.002);
}

// Far from any wall the rows at a free end close with a point put there for them.
TEST(layers, close_near_free_ends)
{
    for (const std::string elements : {"triangle", "quad_dominant"}) {
        SCOPED_TRACE(elements);
        test_face face = square_face(10);
        face.loops.push_back(inner_line({0.4, 0.5}, {0.6, 0.5}, 2));
        layered_run run;
        ASSERT_EQ(run.compute(elements, face, {layers_on(5, 3, 0.01, 1)}), 0);
        EXPECT_LT(side_lengths(*run.mesher).second, 0.16);
    }
}

// Slender elements at the sharp corners of a curved face, and between the layers and the coarse sides that they grow
// towards, can be sound in the plane and turned over in space.
TEST(layers, lie_on_curved_faces)
{
    const struct {
        double size, thickness;
        vec2 corners[3]; // longitude and latitude
        std::vector<int> curves;
    } cases[] = {{0.39, 0.16, {{1.112, 0.631}, {-0.261, 0.398}, {0.615, 0.281}}, {1, 2, 3}},
                 {0.41, 0.10, {{0.282, 0.555}, {-1.034, 0.394}, {-0.107, 0.237}}, {1, 2, 3}},
                 {0.31, 0.21, {{0.659, -0.013}, {-0.791, -0.129}, {1.533, -0.212}}, {1, 2, 3}},
                 {0.372, 0.228, {{1.3602, 0.6441}, {0.4917, 0.615}, {-0.1513, 0.3917}}, {1, 2, 3}},
                 {0.323, 0.302, {{0.516, 0.131}, {-0.435, 0.465}, {-0.193, 0.143}}, {1}},
                 {0.461, 0.111, {{-0.368, 0.794}, {0.626, 0.005}, {0.453, 0.393}}, {2}},
                 {0.582, 0.229, {{-0.655, 0.044}, {0.635, 0.778}, {-0.571, 0.457}}, {1}}};
    for (const std::string &elements : all_elements)
        for (const auto &c : cases) {
            SCOPED_TRACE(elements);
            test_face face = sphere_face(elements == "full_quad" ? 2 * c.size : c.size, 1, 0, 1);
            test_loop loop;
            for (int i = 0; i < 3; i++) {
                const vec2 &from = c.corners[i], &to = c.corners[(i + 1) % 3];
                add_side(loop, from, to, std::max(2, 2 * static_cast<int>(length(to - from) / c.size / 2 + 0.5)));
            }
            face.loops = {loop};
            std::vector<mesh2d_layer_spec> sides;
            for (int curve : c.curves)
                sides.push_back(layers_on(curve, 2, c.thickness / 2, 1));
            layered_run run;
            ASSERT_EQ(run.compute(elements, face, sides), 0);
            const auto &points = run.mesher->result->vertices;
            EXPECT_GT(run.count(3, layer_kind) + run.count(4, layer_kind), 3 * static_cast<int>(sides.size()));
            for (const result_element &e : face_elements(*run.mesher))
                for (int i = 0; i < e.count && (e.kind == layer_kind || elements != "full_quad"); i++) {
                    const auto at = [&](int k) { return points[e.vertices[k % e.count]].xyz; };
                    const vec3 corner = cross(at(i + 1) - at(i), at(i + e.count - 1) - at(i));
                    EXPECT_GT(dot(corner, at(i)), 0); // the sphere's normal is the place itself
                }
        }
}

// Rows as long as many of the edges that they stand on lean against each other, and are not bent into each other.
TEST(layers, stay_apart_at_tiny_edges)
{
    constexpr struct {
        double thickness;
        vec2 corners[3];
    } holes[] = {{0.19, {{1.2, 0.32}, {1.2, 0.323}, {1.214, 0.32}}},
                 {0.36, {{1.08, 0.92}, {1.08, 0.928}, {1.093, 0.92}}},
                 {0.39, {{1.02, 0.45}, {1.02, 0.452}, {1.091, 0.45}}}};
    for (const std::string elements : {"triangle", "quad_dominant"})
        for (const auto &[thickness, corners] : holes) {
            SCOPED_TRACE(elements);
            test_face face = sphere_face(0.3, 1.5, 0, 1.2);
            test_loop hole;
            for (int i = 0; i < 3; i++)
                add_side(hole, corners[i], corners[(i + 1) % 3], 1);
            face.loops.push_back(hole);
            layered_run run;
            ASSERT_EQ(run.compute(elements, face, {layers_on(5, 3, thickness / 3, 1)}), 0);
            EXPECT_EQ(count_concave(*run.mesher), 0);
        }
}

static int until_failure = 0; // evaluations of the surface between the lower side and the first row of its grid

static int plane_that_fails_once(const double uv[2], double *xyz, double *du, double *dv, double *duu, double *duv,
                                 double *dvv, void *data)
{
    const bool in_layers = uv[1] > 0.001 && uv[1] < 0.09;
    return in_layers && --until_failure == 0 ? -1 : plane_surface(uv, xyz, du, dv, duu, duv, dvv, data);
}

// A full-quadrangle face is a grid until its layers are built. When these fail on it, it is meshed without one. Other
// faces do without the place.
TEST(layers, outlive_a_surface_that_fails_once)
{
    for (const std::string &elements : all_elements) {
        SCOPED_TRACE(elements);
        int grids = 0;
        for (int evaluation = 1; evaluation <= 300; evaluation += 7) {
            test_face face = square_face(10);
            face.surface = plane_that_fails_once;
            face.size = [&](const vec2 &) { return elements == "full_quad" ? 0.2 : 0.1; };
            until_failure = evaluation;
            layered_run run;
            ASSERT_EQ(run.compute(elements, face, {layers_on(1, 2, 0.02, 1)}), 0) << evaluation;
            grids += run.mesher->structured_kept;
            const mesh_facts facts = measure_result(run.context, *run.mesher);
            EXPECT_EQ(facts.euler(), 1);
            EXPECT_NEAR(facts.area, 1, 1e-9);
            EXPECT_GT(run.count(3, layer_kind) + run.count(4, layer_kind), 10);
        }
        EXPECT_LT(grids, 43);
    }
}

TEST(layers, can_be_many)
{
    test_face face = square_face(6);
    layered_run run;
    ASSERT_EQ(run.compute("quad_dominant", face, {layers_on(1, 300, 1e-4, 1)}), 0);
    EXPECT_EQ(run.count(4, layer_kind), 6 * 300);
    EXPECT_EQ(measure_result(run.context, *run.mesher).multiple_edges, 0);
}

// The elements made before the rows grow: without area, but joined as they must be at a corner of a quarter turn, at
// one of three quarters and at a free end.
TEST(layers, are_assembled_by_the_order_of_the_triangles)
{
    test_face face = square_face(4);
    face.loops = {l_shape(4), inner_line({0.2, 0.2}, {0.35, 0.25}, 2)};
    owned<mesh2d> mesh;
    ASSERT_EQ(start_face(face, mesh), 0);
    for (int i = 1; i <= mesh->edges.count(); i++)
        mesh->edges[i].reference = 1;
    const mesh2d_layer_spec specs[] = {{}, layers_on(1, 2, 1e-6, 1)};
    mesh->layer_specs = specs;
    mesh->layer_spec_count = 1;
    mesh->base_point_count = mesh->point_count;
    const int points = mesh->point_count, triangles = mesh->triangle_count;
    ASSERT_EQ(mesh2d_layers_build(*mesh, 0), 0);

    EXPECT_EQ(check_mesh2d(*mesh), "");
    const int edges = 16, vertices = 16, ends = 2, sides = edges + 2 * 2;
    EXPECT_EQ(mesh->point_count - points, 2 * (vertices + 2 * 1 + 2 * ends)); // two layers in every sector
    EXPECT_EQ(mesh->triangle_count - triangles, 2 * (2 * sides + 2 * ends));
    for (int t = triangles + 1; t <= mesh->triangle_count; t++)
        EXPECT_EQ(mesh->triangles[t].mark, mesh2d_mark_layer);
    EXPECT_NEAR(domain_area(*mesh), 0.75, 1e-12);
}

TEST(layers, report_exhausted_memory)
{
    for (const std::string &elements : all_elements) {
        SCOPED_TRACE(elements);
        every_allocation_fails_in_turn([&] {
            test_face face = square_face(4);
            face.loops.push_back(ring({0.5, 0.5}, 0.2, 6));
            layered_run run;
            return run.mesher ? run.compute(elements, face, {layers_on(1, 2, 0.02, 1.5), layers_on(5, 2, 0.01, 1)})
                              : -5;
        });
    }
}
