// What elements look like at awkward places: poles, thin bodies, edges that the caller has given points.
#include "function_edges.h"
#include "support/flat_face.h"

// Towards its apex a cone gets as thin as two elements; they must not fall together.
TEST(elements, goes_round_thin_bodies)
{
    for (const char *elements : {"triangle", "quad_dominant", "full_quad"})
        for (const char *size : {"0.08r", "0.12r", "0.16r"}) {
            session_on_model on(model_cone);
            on.set("element_generation", elements);
            on.set("max_size", "0.3r");
            on.set("global_physical_size", size);
            ASSERT_EQ(on.compute(), 0);
            EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.2, 1e-3), "") << elements << " " << size;
        }
}

// Calls visit(p) with the four corners of each quadrangle.
template <class function> static void visit_quadrangles(orvel_mesh *mesh, function visit)
{
    int32_t quadrangles = 0;
    orvel_mesh_get_quadrangle_count(mesh, &quadrangles);
    for (int32_t i = 1; i <= quadrangles; i++) {
        int32_t v[4];
        vec3 p[4];
        orvel_mesh_get_quadrangle_vertices(mesh, i, v);
        for (int k = 0; k < 4; k++)
            orvel_mesh_get_vertex_coordinates(mesh, v[k], p[k].data());
        visit(p);
    }
}

// The corners of quadrangles that turn the other way than the whole.
static int count_reflex_corners(orvel_mesh *mesh)
{
    int reflex = 0;
    visit_quadrangles(mesh, [&](const vec3 *p) {
        for (int k = 0; k < 4; k++)
            reflex += dot(cross(p[(k + 1) % 4] - p[k], p[(k + 3) % 4] - p[k]), cross(p[2] - p[0], p[3] - p[1])) <= 0;
    });
    return reflex;
}

TEST(elements, makes_convex_quadrangles_around_poles)
{
    for (const auto make : {model_sphere, model_cone}) {
        session_on_model on(make);
        on.set("element_generation", "full_quad");
        on.set("global_physical_size", "0.05r");
        ASSERT_EQ(on.compute(), 0);
        EXPECT_EQ(count_reflex_corners(on.mesh()), 0);
    }
}

// A flat triangle stands on edge over a curved surface; beside quadrangles only another cut takes it away.
TEST(elements, leaves_no_flat_triangle_among_quadrangles)
{
    session_on_model on(model_cone);
    on.set("element_generation", "quad_dominant");
    on.set("global_physical_size", "0.09136r");
    ASSERT_EQ(on.compute(), 0);
    std::string faults;
    EXPECT_GT(measure_mesh(on.mesh(), on.model.get(), faults).min_angle, 15);
}

// The greatest angle between the halves of a quadrangle on either side of a diagonal, in degrees.
static double measure_bend(orvel_mesh *mesh)
{
    double least = 1;
    visit_quadrangles(mesh, [&](const vec3 *p) {
        const auto normal = [p](int k) { return cross(p[(k + 1) % 4] - p[k], p[(k + 3) % 4] - p[k]); };
        for (int k = 0; k < 2; k++)
            least = std::min(least, dot(normal(k), normal(k + 2)) / (length(normal(k)) * length(normal(k + 2))));
    });
    return std::acos(least) * 180 / std::acos(-1);
}

// At the tip of a slender cone the last steps move vertices far.
TEST(elements, bends_no_quadrangle_more_than_asked)
{
    for (const char *size : {"0.032r", "0.036r", "0.04r"}) {
        session_on_model on(model_cone);
        on.model->surfaces[0].r = 0.1;
        on.set("element_generation", "quad_dominant");
        on.set("quadrilateral_planarity_threshold_value", "1");
        on.set("global_physical_size", size);
        ASSERT_EQ(on.compute(), 0);
        EXPECT_LT(measure_bend(on.mesh()), 1.01) << size;
    }
}

// With a largest size vertices may be pulled towards others, where one may stand already.
TEST(elements, keeps_vertices_apart_under_a_forced_size)
{
    session_on_model on(model_drilled_box, {.samples = 99});
    on.set_sizes(sizemap::point_counts, [](int32_t, int32_t *count, void *) { return *count = 24, 0; });
    on.set("physical_size_mode", "local");
    on.set("max_size", "0.1333r");
    on.set("force_max_size", "yes");
    ASSERT_EQ(on.compute(), 0);
    std::string faults;
    EXPECT_GT(measure_mesh(on.mesh(), on.model.get(), faults).min_angle, 1);
}

// Towards its apex a cone wants ever more stretched elements. Their vertices stay apart.
TEST(elements, keep_their_corners_on_stretched_cones)
{
    for (const char *largest : {"0.1r", "0.07r", "0.05r"}) {
        session_on_model on(model_cone);
        on.set("metric", "anisotropic");
        on.set("geometric_size_mode", "global");
        on.set("max_size", largest);
        ASSERT_EQ(on.compute(), 0);
        std::string faults;
        EXPECT_GT(measure_mesh(on.mesh(), on.model.get(), faults).min_angle, 0.4) << largest;
    }
}

// Around the poles of a ball that is stretched sideways, sides are as long as asked, too.
static cad_model_ptr stretched_ball(orvel_context *context, const model_options &options)
{
    model_options by_function = options;
    by_function.callbacks = true;
    cad_model_ptr model = model_sphere(context, by_function);
    model->surfaces[0].x = {3.63, 0, 0};
    model->surfaces[0].y = {0, 0.736, 0};
    return model;
}

TEST(elements, have_their_size_at_the_poles_of_stretched_balls)
{
    for (const double size : {0.1, 0.14, 0.18, 0.22}) {
        session_on_model on(stretched_ball);
        on.set("global_physical_size", std::to_string(size).c_str());
        on.set("optimisation", "no");
        ASSERT_EQ(on.compute(), 0);
        std::string faults;
        EXPECT_LT(measure_mesh(on.mesh(), nullptr, faults).max_length, 2 * size);
    }
}

// The length of the sides at a pole isn't all that counts there.
TEST(elements, have_no_needles_at_the_poles_of_flat_balls)
{
    session_on_model on(stretched_ball);
    on.model->surfaces[0].x = {1.3, 0, 0};
    on.model->surfaces[0].y = {0, 0.34, 0};
    on.set("global_physical_size", "0.2");
    ASSERT_EQ(on.compute(), 0);
    std::string faults;
    EXPECT_GT(measure_mesh(on.mesh(), nullptr, faults).min_angle, 6);
}

// A pole is a side of the parameter plane: what looks right from its ends may be turned over in space.
TEST(elements, keeps_elements_upright_at_poles)
{
    session_on_model on(model_twins<model_surface::sphere>);
    on.set("element_generation", "quad_dominant");
    on.set("global_physical_size", "0.0445r");
    ASSERT_EQ(on.compute(), 0);
    EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.2, 1e-3), "");
}

// Flat triangles and wide ones at poles, which a regular mesh doesn't have.
TEST(elements, keeps_uneven_elements_upright_on_curved_faces)
{
    const struct {
        const char *elements, *size, *option, *value;
    } cases[] = {{"triangle", "0.14741r", "destructuring_coefficient", "0.8"},
                 {"quad_dominant", "0.07754r", "destructuring_coefficient", "0.8"},
                 {"quad_dominant", "0.06658r", "optimisation", "no"}};
    for (const auto &c : cases) {
        session_on_model on(model_sphere);
        on.set("element_generation", c.elements);
        on.set("global_physical_size", c.size);
        on.set(c.option, c.value);
        ASSERT_EQ(on.compute(), 0);
        EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.2, 1e-3), "") << c.elements << " " << c.size;
    }
}

// Halves of squares: a third of their sides is longer than the others by the root of two.
TEST(elements, have_right_angles_on_bent_faces)
{
    session_on_model on(model_sphere);
    on.set("generate_rectangle_triangles", "yes");
    on.set("global_physical_size", "0.1");
    ASSERT_EQ(on.compute(), 0);
    EXPECT_GT(lengths_within(on.mesh(), 0.12, 0.16), 0.3);
}

TEST(elements, obeys_a_forced_largest_size)
{
    for (const auto make : {model_capped_cylinder, model_cone, model_sphere, model_drilled_box}) {
        session_on_model on(make);
        on.set("global_physical_size", "0.2");
        on.set("max_size", "0.2");
        on.set("force_max_size", "yes");
        ASSERT_EQ(on.compute(), 0);
        EXPECT_EQ(on.said, "");
        EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.2, 1e-3), "") << on.model->name;
        std::string faults;
        const mesh_facts facts = measure_mesh(on.mesh(), on.model.get(), faults);
        EXPECT_LE(facts.max_length, 0.2) << on.model->name;
        EXPECT_GT(facts.min_angle, 20) << on.model->name;
    }
}

// Without a limit to their stretching, elements keep what the metric gives them.
TEST(elements, stretches_as_the_metric_says)
{
    constexpr double length = 5, width = 0.5;
    session_on_model on(model_square);
    on.set("metric", "anisotropic");
    on.set("physical_size_mode", "local");
    on.set("max_size", "100");
    on.set_sizes(sizemap::metric_in_space, [](const double *, double *metric, void *) {
        metric[0] = metric[5] = 1 / (width * width);
        metric[2] = 1 / (length * length);
        metric[1] = metric[3] = metric[4] = 0;
        return 0;
    });
    ASSERT_EQ(on.compute(), 0);
    EXPECT_EQ(check_mesh(on.mesh(), *on.model, 1e-9), "");
    const auto measure = [](const vec3 &a, const vec3 &b) {
        return std::hypot((b.x - a.x) / width, (b.y - a.y) / length);
    };
    EXPECT_GT(lengths_within(on.mesh(), measure, 0.7, 1.42), 0.95);
}

// Curved elements have their nodes exactly on the CAD when its edges are functions, and none folds.
TEST(elements, bends_with_the_surface)
{
    for (const model_case &model : all_models())
        for (const char *generation : {"triangle", "quad_dominant", "full_quad"}) {
            session_on_model on(model.make, {.callbacks = true});
            SCOPED_TRACE(on.model->name + " " + generation);
            on.set("element_order", "quadratic");
            on.set("element_generation", generation);
            on.set("global_physical_size", "0.1r");
            ASSERT_EQ(on.compute(), 0) << on.said;
            EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.1, 1e-9), "");
            std::string faults;
            const mesh_facts facts = measure_mesh(on.mesh(), on.model.get(), faults);
            EXPECT_EQ(facts.nodes, facts.edges + facts.quadrangles);
        }
}

// Whatever splits, swaps and collapses sides comes before their nodes.
TEST(elements, has_its_nodes_in_the_middle)
{
    for (const auto &[option, value] : {std::pair{"force_max_size", "yes"}, std::pair{"force_chordal_error", "yes"},
                                        std::pair{"remove_tiny_edges", "yes"}}) {
        SCOPED_TRACE(option);
        session_on_model on(model_torus, {.callbacks = true});
        on.set("element_order", "quadratic");
        on.set("global_physical_size", "0.1r");
        on.set("max_size", "0.1r");
        on.set("chordal_error", "0.002r");
        on.set("tiny_edge_length", "0.09r");
        on.set(option, value);
        ASSERT_EQ(on.compute(), 0) << on.said;
        int32_t count = 0, corners[3], type = 0, nodes[5];
        orvel_mesh_get_triangle_count(on.mesh(), &count);
        double farthest = 0; // along the side, as a part of it
        for (int32_t i = 1; i <= count; i++) {
            orvel_mesh_get_triangle_vertices(on.mesh(), i, corners);
            orvel_mesh_get_triangle_extra_vertices(on.mesh(), i, &type, nodes);
            for (int k = 0; k < 3; k++) {
                vec3 a, b, node;
                orvel_mesh_get_vertex_coordinates(on.mesh(), corners[k], a.data());
                orvel_mesh_get_vertex_coordinates(on.mesh(), corners[(k + 1) % 3], b.data());
                orvel_mesh_get_vertex_coordinates(on.mesh(), nodes[k], node.data());
                farthest = std::max(farthest, std::abs(dot(node - 0.5 * (a + b), b - a)) / length2(b - a));
            }
        }
        EXPECT_LT(farthest, 0.1);
    }
}

// Elements as large as the holes of a plate bend until they fold.
TEST(elements, unfolds_what_bends_too_far)
{
    for (const char *generation : {"triangle", "quad_dominant"}) {
        session_on_model on(
            [](orvel_context *context, const model_options &o) { return model_plate(context, 100, o); });
        on.set("element_order", "quadratic");
        on.set("element_generation", generation);
        on.set("global_physical_size", "0.8");
        ASSERT_EQ(on.compute(), 0);
        EXPECT_EQ(on.said.find("invalid jacobian"), std::string::npos) << on.said;
    }
}

// Points that the caller puts inside a face are in its mesh, also those between a coarse boundary and its curve.
TEST(elements, reach_points_beside_the_boundary)
{
    for (const char *elements : {"triangle", "quad_dominant", "full_quad"})
        for (const double radius : {0.5, 0.8, 0.9, 0.95}) {
            session_on_model on(model_disc);
            orvel_cad_face *face = nullptr;
            orvel_cad_get_face(on.model->cad, 1, &face);
            const vec2 points[] = {{radius, 0.1}, {-0.6 * radius, 0.8 * radius}};
            for (int i = 0; i < 2; i++)
                orvel_cad_point_new(face, 10 + i, points[i].data());
            on.set("element_generation", elements);
            on.set("global_physical_size", "0.4r");
            on.set("max_size", "0.4r");
            ASSERT_EQ(on.compute(), 0);
            EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.4, 1e-3), "") << elements << " " << radius;
        }
}

// Two thirds of a ring's section, all along some quarters of the ring.
template <int quarters> static cad_model_ptr open_ring(orvel_context *context, const model_options &options)
{
    static const model_patch patch{
        {.kind = model_surface::torus, .r = 1, .R = 6}, {0, 0}, {quarters * M_PI / 2, 4 * M_PI / 3}};
    return model_patches(context, {patch}, options);
}

static cad_model_ptr ball_by_functions(orvel_context *context, const model_options &)
{
    return model_sphere(context, {.callbacks = true});
}

// Elements as large as the radius of what they go round, or a few times that.
TEST(elements, show_the_same_shape_as_quadrangles_and_as_triangles)
{
    const std::pair<session_on_model::maker, const char *> cases[] = {
        {model_sphere, "1"}, {ball_by_functions, "0.545"}, {model_torus, "1"}, {model_torus, "2"}, {open_ring<1>, "4"}};
    for (const auto &[make, size] : cases) {
        double area = 0; // in triangles
        for (const char *elements : {"triangle", "quad_dominant", "full_quad"}) {
            session_on_model on(make);
            on.set("element_generation", elements);
            on.set("global_physical_size", size);
            on.set("max_size", size);
            ASSERT_EQ(on.compute(), 0) << on.said;
            std::string faults;
            const mesh_facts facts = measure_mesh(on.mesh(), on.model.get(), faults);
            area = std::max(area, std::string(elements) == "triangle" ? facts.area : 0);
            EXPECT_GT(facts.area, 0.95 * area) << on.model->name << ' ' << size << ' ' << elements;
            EXPECT_EQ(faults, "");
        }
    }
}

// A short edge between a face of triangles and one of quadrangles is not collapsed: a quadrangle would lose a corner.
TEST(elements, stay_quadrangles_beside_short_edges_of_triangles)
{
    const auto quadrangles_on_odd_faces = [](int32_t face, int32_t *elements, void *) {
        *elements = face % 2 ? 2 : 0;
        return 0;
    };
    session_on_model on([](orvel_context *context, const model_options &options) {
        return model_cut_box(context, {{0, 0.92, 1}, {0, 0.92, 1}, {0, 1}}, options);
    });
    orvel_veldra_set_element_generation_map(
        on.session, orvel_element_generation_map_new(on.model->cad, 2, quadrangles_on_odd_faces, nullptr));
    on.set("element_generation", "local");
    on.set("global_physical_size", "0.235");
    ASSERT_EQ(on.compute(), 0) << on.said;
    int32_t triangles = 0, tag = 0;
    orvel_mesh_get_triangle_count(on.mesh(), &triangles);
    for (int32_t i = 1; i <= triangles; i++)
        EXPECT_TRUE(orvel_mesh_get_triangle_tag(on.mesh(), i, &tag) == 0 && tag % 2 == 0) << tag;
}

// A disc in the hole of a plate, far smaller than the elements: if two edges of its rim became one, it would be gone.
TEST(elements, show_small_round_faces)
{
    const auto rim = [](double t, double *uv, double *duv, double *dduv, void *) {
        constexpr double r = 0.01;
        uv[0] = 0.5 + r * std::cos(t), uv[1] = 0.5 + r * std::sin(t);
        if (duv)
            duv[0] = -r * std::sin(t), duv[1] = r * std::cos(t);
        if (dduv)
            dduv[0] = -r * std::cos(t), dduv[1] = -r * std::sin(t);
        return 0;
    };
    session_on_model on(empty_model);
    model_surface plane;
    function_edge sides[4] = {{{0, 0}, {1, 0}}, {{1, 0}, {1, 1}}, {{1, 1}, {0, 1}}, {{0, 1}, {0, 0}}};
    for (int32_t id : {1, 2}) {
        orvel_cad_face *face = orvel_cad_face_new(on.model->cad, id, evaluate_model_surface, &plane);
        orvel_cad_face_set_tag(face, id);
        for (int k = 0; id == 1 && k < 4; k++)
            sides[k].add_to(face, k + 1, k + 1, k == 3 ? 1 : k + 2);
        orvel_cad_edge_set_tag(orvel_cad_edge_new(face, 5, 0.5, 2 * std::numbers::pi + 0.5, rim, nullptr), 5);
    }
    on.set("global_physical_size", "0.3");
    ASSERT_EQ(on.compute(), 0) << on.said;
    int32_t triangles = 0, tag = 0, of_disc = 0;
    orvel_mesh_get_triangle_count(on.mesh(), &triangles);
    for (int32_t i = 1; i <= triangles; i++)
        of_disc += orvel_mesh_get_triangle_tag(on.mesh(), i, &tag) == 0 && tag == 2;
    EXPECT_GT(of_disc, 0);
}

// Those that quadrangles alone come from must be unfolded there.
TEST(elements, have_no_long_sides_around_thin_rings)
{
    for (const char *size : {"1.3", "1.4", "1.5"}) {
        session_on_model on(open_ring<2>);
        on.set("element_generation", "full_quad");
        on.set("global_physical_size", size);
        on.set("max_size", size);
        ASSERT_EQ(on.compute(), 0) << on.said;
        EXPECT_GE(lengths_within(on.mesh(), 0, 2 * std::stod(size)), 0.99) << size;
    }
}

// Quadrangles alone come from elements of twice their size, here nearly as large as the ball's radius.
TEST(elements, keep_the_shape_of_a_ball_whatever_its_size)
{
    for (double size = 0.43; size < 0.45; size += 0.002) {
        session_on_model on(model_sphere);
        on.set("element_generation", "full_quad");
        on.set("physical_size_mode", "local");
        on.set_sizes(
            sizemap::in_space,
            [](const double *xyz, double *wanted, void *data) {
                *wanted = *static_cast<double *>(data) * (1 + 0.01 * xyz[2]);
                return 0;
            },
            &size);
        ASSERT_EQ(on.compute(), 0);
        std::string faults;
        EXPECT_GT(measure_mesh(on.mesh(), on.model.get(), faults).area, 0.9 * 4 * M_PI) << size;
        EXPECT_EQ(faults, "");
    }
}

// A ball below the origin, laid on a plane by rays from there: a face without seam and pole.
static int evaluate_hanging_ball(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3],
                                 double duv[3], double dvv[3], void *data)
{
    vec3 flat, u, v;
    (void)evaluate_flat(uv, flat.data(), u.data(), v.data(), duu, duv, dvv, data);
    const double part = 2 / length2(flat);
    const auto bent = [&](const vec3 &along) { return part * (along - part * dot(flat, along) * flat); };
    for (const auto &[to, value] : {std::pair{xyz, part * flat}, {du, bent(u)}, {dv, bent(v)}})
        for (int k = 0; to && k < 3; k++)
            to[k] = value[k];
    return 0;
}

// No quadrangles go from side to side of its rim.
TEST(elements, reach_the_bottom_of_a_small_ball)
{
    for (const auto &[generation, size] : {std::pair{"quad_dominant", "1"}, {"full_quad", "2"}}) {
        session_on_model on(empty_model);
        add_flat_face(*on.model, {flat_arc(1, 1, 1, 2.5, 0.3, 0.3 + 2 * M_PI, {0.1, 0})},
                      {.o = {0, 0, -1}, .x = {1.1, 0, 0}}, evaluate_hanging_ball);
        on.set("element_generation", generation);
        on.set("global_physical_size", size);
        on.set("max_size", size);
        ASSERT_EQ(on.compute(), 0) << on.said;
        std::string faults;
        EXPECT_GT(measure_mesh(on.mesh(), nullptr, faults).area, 3) << generation; // that of the rim is 1
    }
}

// An edge with an odd number of segments admits mostly quadrangles at best.
TEST(elements, show_the_same_shape_where_quadrangles_alone_cannot_be)
{
    double areas[2];
    for (const bool quadrangles : {false, true}) {
        session_on_model on(model_torus);
        on.set("element_generation", quadrangles ? "full_quad" : "triangle");
        on.set("physical_size_mode", "local");
        on.set("max_size", "2");
        on.set_sizes(sizemap::point_counts, [](int32_t, int32_t *count, void *) { return *count = 7, 0; });
        ASSERT_EQ(on.compute(), 0) << on.said;
        std::string faults;
        areas[quadrangles] = measure_mesh(on.mesh(), on.model.get(), faults).area;
        EXPECT_EQ(faults, "");
    }
    EXPECT_GT(areas[1], 0.95 * areas[0]);
}

static cad_model_ptr whole_pipe(orvel_context *context, const model_options &)
{
    constexpr double turn = 2 * M_PI, length = 80;
    static model_surface pipe{.kind = model_surface::cylinder};
    static function_edge circles[] = {{{0, 0}, {turn, 0}}, {{turn, length}, {0, length}}};
    cad_model_ptr model = empty_model(context, {});
    orvel_cad_face *face = orvel_cad_face_new(model->cad, 1, evaluate_model_surface, &pipe);
    orvel_cad_face_set_surface_periodicity(face, 1, 0, turn, 0);
    for (int i = 0; i < 2; i++)
        circles[i].add_to(face, i + 1, i + 1, i + 1);
    return model;
}

// The height grows ever faster, from 0 to 20.
static int evaluate_uneven_pipe(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3],
                                double duv[3], double dvv[3], void *data)
{
    const double place[2] = {uv[0], uv[1] * (8 + 12 * uv[1])};
    const int status = evaluate_model_surface(place, xyz, du, dv, duu, duv, dvv, data);
    if (dv)
        dv[2] = 8 + 24 * uv[1];
    if (dvv)
        dvv[2] = 24;
    return status;
}

TEST(elements, are_as_large_as_wanted_along_half_pipes_with_uneven_parameters)
{
    const session_on_model::maker half_pipe = [](orvel_context *context, const model_options &) {
        static model_surface pipe{.kind = model_surface::cylinder};
        static function_edge sides[] = {{{0, 0}, {3.4, 0}}, {{3.4, 0}, {3.4, 1}}, {{3.4, 1}, {0, 1}}, {{0, 1}, {0, 0}}};
        cad_model_ptr model = empty_model(context, {});
        orvel_cad_face *face = orvel_cad_face_new(model->cad, 1, evaluate_uneven_pipe, &pipe);
        for (int i = 0; i < 4; i++)
            sides[i].add_to(face, i + 1, i + 1, (i + 1) % 4 + 1);
        return model;
    };
    session_on_model on(half_pipe);
    on.set("element_generation", "quad_dominant");
    on.set("global_physical_size", "4");
    on.set("max_size", "4");
    ASSERT_EQ(on.compute(), 0) << on.said;
    int32_t quadrangles = 0;
    orvel_mesh_get_quadrangle_count(on.mesh(), &quadrangles);
    EXPECT_LE(quadrangles, 20);
}

// A pipe or a bead is bent more sharply than the sizes can follow: a few rows along it show what it is.
TEST(elements, stand_in_rows_along_narrow_bends)
{
    constexpr double half = M_PI / 2, radius = 15;
    constexpr model_surface pipe{.kind = model_surface::cylinder};
    constexpr model_surface bead{.kind = model_surface::torus, .r = 0.05, .R = radius};
    static model_patch bend;
    const struct {
        const char *what;
        model_patch face;
        const char *size;
        session_on_model::maker make = nullptr; // in place of the face
    } cases[] = {{"half pipe", {pipe, {0, 0}, {2 * half, 10}}, "2"},
                 {"three quarters of a pipe", {pipe, {0, 0}, {3 * half, 10}}, "2"},
                 {"bead", {bead, {0, -half}, {6, half}}, "3"},
                 {"wire", {bead, {-half, 0}, {half, 6}}, "3"},
                 {"whole pipe", {}, "7", whole_pipe}};
    for (const auto &c : cases)
        for (const char *elements : {"quad_dominant", "full_quad"}) {
            bend = c.face;
            const session_on_model::maker make_bend = [](orvel_context *context, const model_options &options) {
                return model_patches(context, {bend}, options);
            };
            session_on_model on(c.make ? c.make : make_bend);
            on.set("element_generation", elements);
            on.set("global_physical_size", c.size);
            ASSERT_EQ(on.compute(), 0) << on.said;
            std::string faults;
            const mesh_facts facts = measure_mesh(on.mesh(), on.model.get(), faults);
            EXPECT_EQ(facts.triangles, 0) << c.what << ' ' << elements;
            EXPECT_GT(facts.min_angle, 80) << c.what << ' ' << elements;
            EXPECT_EQ(faults, "");
        }
}

// The smallest corner of all elements but those that stand on curves alone: these are as flat as the face between.
static double smallest_free_corner(orvel_mesh *mesh)
{
    int32_t vertices = 0, edges = 0, counts[2] = {0, 0};
    orvel_mesh_get_vertex_count(mesh, &vertices);
    orvel_mesh_get_edge_count(mesh, &edges);
    orvel_mesh_get_triangle_count(mesh, &counts[0]);
    orvel_mesh_get_quadrangle_count(mesh, &counts[1]);
    std::vector<char> on_curve(static_cast<size_t>(vertices) + 1);
    for (int32_t i = 1; i <= edges; i++) {
        int32_t v[2];
        orvel_mesh_get_edge_vertices(mesh, i, v);
        on_curve[static_cast<size_t>(v[0])] = on_curve[static_cast<size_t>(v[1])] = 1;
    }
    double smallest = 180;
    for (const int corners : {3, 4})
        for (int32_t i = 1; i <= counts[corners - 3]; i++) {
            int32_t v[4];
            (corners == 3 ? orvel_mesh_get_triangle_vertices : orvel_mesh_get_quadrangle_vertices)(mesh, i, v);
            if (std::all_of(v, v + corners, [&](int32_t id) { return on_curve[static_cast<size_t>(id)]; }))
                continue;
            vec3 p[4];
            for (int k = 0; k < corners; k++)
                orvel_mesh_get_vertex_coordinates(mesh, v[k], p[k].data());
            for (int k = 0; k < corners; k++) {
                const vec3 a = p[(k + 1) % corners] - p[k], b = p[(k + corners - 1) % corners] - p[k];
                smallest = std::min(smallest, std::atan2(length(cross(a, b)), dot(a, b)) * 180 / M_PI);
            }
        }
    return smallest;
}

static cad_model_ptr narrow_fillet(orvel_context *context, const model_options &options)
{
    return model_patches(context, {{{.kind = model_surface::cylinder, .r = 0.136}, {0, 0}, {2.2, 10}}}, options);
}

// Half pipes on either side of a plane, in which their ends cross.
static cad_model_ptr crossing_outlines(orvel_context *context, const model_options &options)
{
    return model_patches(context,
                         {{{.kind = model_surface::cylinder}, {0, 0}, {M_PI, 2}},
                          {{.kind = model_surface::cylinder, .o = {0.7, 0.2, 0}}, {0, -2}, {M_PI, 0}}},
                         options);
}

// One face with straight sides in its parameter plane.
template <int count>
static cad_model_ptr polygon_on(model_surface &surface, function_edge (&sides)[count], orvel_context *context)
{
    cad_model_ptr model = empty_model(context, {});
    orvel_cad_face *face = orvel_cad_face_new(model->cad, 1, evaluate_model_surface, &surface);
    for (int i = 0; i < count; i++)
        sides[i].add_to(face, i + 1, i + 1, (i + 1) % count + 1);
    return model;
}

// A strip along the inside of a torus.
static cad_model_ptr bent_strip(orvel_context *context, const model_options &)
{
    static model_surface torus{.kind = model_surface::torus, .r = 0.2, .R = 0.3};
    static function_edge sides[] = {
        {{0, 1.5}, {3.2, 1}}, {{3.2, 1}, {2.9, 3.1}}, {{2.9, 3.1}, {-0.6, 3.1}}, {{-0.6, 3.1}, {0, 1.5}}};
    return polygon_on(torus, sides, context);
}

static cad_model_ptr beside_short_edge(orvel_context *context, const model_options &)
{
    static model_surface cylinder{.kind = model_surface::cylinder};
    static function_edge sides[] = {{{0, 0}, {1.1, 0}},   {{1.1, 0}, {1.15, 0}}, {{1.15, 0}, {2.2, 0}},
                                    {{2.2, 0}, {2.2, 5}}, {{2.2, 5}, {0, 5}},    {{0, 5}, {0, 0}}};
    return polygon_on(cylinder, sides, context);
}

TEST(elements, have_no_bad_corner_that_the_model_does_not_force)
{
    const struct {
        const char *what;
        session_on_model::maker make;
        const char *size, *elements;
    } cases[] = {{"slender cone", model_cone, "0.6", "triangle"},
                 {"fillet 0.3 sizes wide", narrow_fillet, "1", "triangle"},
                 {"outlines that cross", crossing_outlines, "0.3", "triangle"},
                 {"outlines that cross", crossing_outlines, "0.3", "quad_dominant"},
                 {"bent strip", bent_strip, "0.095", "full_quad"},
                 {"cylinder beside a short edge", beside_short_edge, "0.3", "triangle"}};
    for (const auto &c : cases) {
        session_on_model on(c.make);
        on.set("element_generation", c.elements);
        on.set("global_physical_size", c.size);
        ASSERT_EQ(on.compute(), 0) << c.what << on.said;
        EXPECT_GT(smallest_free_corner(on.mesh()), 25) << c.what << ' ' << c.elements;
    }
}

// A skin over the foil below, on whose outline it ends: together they are a blade with a sharp edge all round.
static int evaluate_skin(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                         double dvv[3], void *)
{
    const double u = uv[0], v = uv[1];
    const vec3 values[] = {{u, v, 0.05 * u * (1 - u) * (1 - u) - 5 * v * v},
                           {1, 0, 0.05 * (1 - u) * (1 - 3 * u)},
                           {0, 1, -10 * v},
                           {0, 0, 0.05 * (6 * u - 4)},
                           {},
                           {0, 0, -10}};
    double *const wanted[] = {xyz, du, dv, duu, duv, dvv};
    for (int k = 0; k < 6; k++)
        if (wanted[k])
            std::copy_n(values[k].data(), 3, wanted[k]);
    return 0;
}

// One edge runs round a foil, with no vertex at its nose: the node of the side there is.
template <bool has_skin> static cad_model_ptr foil(orvel_context *context, const model_options &)
{
    auto model = std::make_unique<cad_model>();
    model->cad = orvel_cad_new(context);
    orvel_cad_face *face = orvel_cad_face_new(model->cad, 1, evaluate_model_surface, &model->surfaces.emplace_back());
    const auto outline = [](double t, double *uv, double *du, double *duu, void *) {
        const double values[] = {t * t, 0.1 * t * (1 - t * t), 2 * t, 0.1 - 0.3 * t * t, 2, -0.6 * t};
        for (int k = 0; k < 6; k++)
            if (double *to = std::array{uv, du, duu}[k / 2])
                to[k % 2] = values[k];
        return 0;
    };
    orvel_cad_edge_new(face, 1, -1, 1, outline, nullptr);
    if (has_skin) {
        orvel_cad_face_set_orientation(face, -1);
        orvel_cad_edge_new(orvel_cad_face_new(model->cad, 2, evaluate_skin, nullptr), 1, -1, 1, outline, nullptr);
    }
    return model;
}

TEST(elements, bend_round_the_nose_of_a_foil)
{
    const std::pair<session_on_model::maker, const char *> cases[] = {{foil<false>, "0.05"},  {foil<false>, "0.055"},
                                                                      {foil<false>, "0.075"}, {foil<false>, "0.155"},
                                                                      {foil<true>, "0.075"},  {foil<true>, "0.155"}};
    for (const auto &[make, size] : cases) {
        session_on_model on(make);
        on.set("element_order", "quadratic");
        on.set("global_physical_size", size);
        ASSERT_EQ(on.compute(), 0);
        double nose = 1;
        for (int v = 1; v <= on.vertex_count(); v++) {
            vec3 xyz;
            orvel_mesh_get_vertex_coordinates(on.mesh(), v, xyz.data());
            nose = std::min(nose, xyz.x);
        }
        EXPECT_LT(nose, 1e-6) << size;
    }
}

// The optimisation shortens the long sides of stretched quadrangles: points that halve them before would part these.
TEST(elements, stretched_quadrangles_keep_their_corners)
{
    session_on_model on(model_holes);
    on.set("element_generation", "quad_dominant");
    on.set("metric", "anisotropic");
    on.set("geometric_size_mode", "global");
    ASSERT_EQ(on.compute(), 0);
    std::string faults;
    EXPECT_GT(measure_mesh(on.mesh(), nullptr, faults).min_angle, 35);
}

// There is room for eight equal ones, and nothing to halve.
TEST(elements, of_a_plate_are_rectangles)
{
    session_on_model on([](orvel_context *context, const model_options &) {
        return model_patches(context, {{{}, {0, 0}, {3, 3.5}}});
    });
    on.set("element_generation", "full_quad");
    on.set("global_physical_size", "1");
    ASSERT_EQ(on.compute(), 0) << on.said;
    std::string faults;
    EXPECT_NEAR(measure_mesh(on.mesh(), nullptr, faults).min_angle, 90, 1e-6);
}
