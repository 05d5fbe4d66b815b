// Faces whose boundary is not as it should be, through the exported functions: what is mended, what is discarded, and
// what the caller is told.
#include "function_edges.h"

#include <deque>

constexpr double pi = 3.141592653589793, turn = 2 * pi;

// A model made face by face, of edges without any topology.
struct loose_model : session_on_model {
    std::deque<function_edge> edges;

    loose_model() : session_on_model(empty_model) {}

    orvel_cad_face *add(const model_surface &surface, const std::vector<function_edge> &boundary)
    {
        model->surfaces.push_back(surface);
        const int id = static_cast<int>(model->surfaces.size());
        orvel_cad_face *face = orvel_cad_face_new(model->cad, id, evaluate_model_surface, &model->surfaces.back());
        orvel_cad_face_set_uid(face, static_cast<uint32_t>(id));
        orvel_cad_face_set_tag(face, id);
        if (surface.kind != model_surface::plane)
            orvel_cad_face_set_surface_periodicity(face, 1, 0, turn, 0);
        for (const function_edge &edge : boundary) {
            edges.push_back(edge);
            edges.back().add_to(face, static_cast<int>(edges.size()), 0, 0);
        }
        return face;
    }
    mesh_facts measure()
    {
        std::string faults;
        const mesh_facts facts = measure_mesh(mesh(), model.get(), faults);
        EXPECT_EQ(faults, "");
        return facts;
    }
    int said_times(const std::string &text) const
    {
        int times = 0;
        for (size_t at = said.find(text); at != std::string::npos; at = said.find(text, at + 1))
            times++;
        return times;
    }
};

TEST(face_repair, closes_a_cylinder_wherever_its_circles_start)
{
    for (const double start : {0.0, 1.0, 3.5}) {
        loose_model on;
        on.add({model_surface::cylinder}, {{{0, 0}, {turn, 0}}, {{start + turn, 1}, {start, 1}}});
        on.set("global_physical_size", "0.1");
        ASSERT_EQ(on.compute(), 0) << on.said;
        const mesh_facts facts = on.measure();
        EXPECT_NEAR(facts.area, turn, 0.01 * turn) << start;
        EXPECT_EQ(facts.euler(), 0) << start;
        EXPECT_EQ(facts.multiple_edges + facts.badly_oriented + facts.inverted, 0) << start;
    }
}

// The unit cylinder, whose angle is u less so many times the height.
static int leaning_cylinder(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                            double dvv[3], void *data)
{
    const double lean = *static_cast<double *>(data), angle = uv[0] - lean * uv[1];
    const vec3 out = {std::cos(angle), std::sin(angle), 0}, along = {-out.y, out.x, 0};
    const auto put = [](double *to, const vec3 &v) {
        if (to)
            std::copy_n(v.data(), 3, to);
    };
    put(xyz, {out.x, out.y, uv[1]}), put(du, along), put(dv, {-lean * along.x, -lean * along.y, 1});
    put(duu, -out), put(duv, lean * out), put(dvv, -lean * lean * out);
    return 0;
}

TEST(face_repair, keeps_a_seam_across_several_periods)
{
    constexpr int ids[] = {1, 2, 3, 2};
    for (double lean : {0.5, 10.0, -70.0}) {
        const vec2 around = {turn, 0}, up = {lean, 1};
        function_edge sides[] = {{{}, around}, {around, around + up}, {around + up, up}, {up, {}}};
        session_on_model on(empty_model);
        orvel_cad_face *face = orvel_cad_face_new(on.model->cad, 1, leaning_cylinder, &lean);
        orvel_cad_face_set_surface_periodicity(face, 1, 0, turn, 0);
        for (int i = 0; i < 4; i++)
            sides[i].add_to(face, ids[i], 0, 0);
        on.set("global_physical_size", "0.1");
        ASSERT_EQ(on.compute(), 0) << on.said;
        std::string faults;
        const mesh_facts facts = measure_mesh(on.mesh(), nullptr, faults);
        EXPECT_NEAR(facts.area, turn, 0.01 * turn) << lean;
        EXPECT_EQ(facts.euler(), 0) << lean;
        EXPECT_EQ(facts.multiple_edges + facts.badly_oriented, 0) << lean;
    }
}

// Each adds a face, and answers its area.
using careless_face = double (*)(loose_model &);

static const std::vector<function_edge> plate = {
    {{0, 0}, {4, 0}}, {{4, 0}, {4, 4}}, {{4, 4}, {0, 4}}, {{0, 4}, {0, 0}}};

static double add_plate_with_points(loose_model &on, const std::vector<vec2> &points)
{
    orvel_cad_face *face = on.add({}, plate);
    int id = 50;
    for (const vec2 &uv : points)
        orvel_cad_point_new(face, id++, uv.data());
    return 16;
}

// The circles of a pipe from its angles in [low, low + turn), as atan2 gives them.
template <model_surface::kind_t kind> static double add_angles_that_start_again(loose_model &on)
{
    constexpr int n = 60, along = kind == model_surface::torus, around = 1 - along;
    orvel_cad_face *face = on.add({.kind = kind}, {});
    if (along)
        orvel_cad_face_set_surface_periodicity(face, 1, 1, turn, turn);
    for (const int end : {0, 1}) {
        std::vector<double> uv, xyz;
        for (int i = 0; i <= n; i++) {
            const double angle = std::remainder(1 + turn * i / n, turn);
            const vec2 at = along ? vec2{2.0 * end, angle} : vec2{angle, 2.0 * end};
            vec3 p;
            evaluate_model_surface(at.data(), p.data(), nullptr, nullptr, nullptr, nullptr, nullptr,
                                   &on.model->surfaces.back());
            uv.insert(uv.end(), {at.x, at.y});
            xyz.insert(xyz.end(), {p.x, p.y, p.z});
        }
        orvel_cad_edge_set_orientation(orvel_cad_edge_new_newton1(face, 10 + end, n + 1, uv.data(), xyz.data()),
                                       end == around ? -1 : 1);
    }
    return along ? 2 * turn * 3 : 2 * turn;
}

template <int way> static int evaluate_circle(double t, double *uv, double *duv, double *, void *)
{
    uv[0] = 2 + std::cos(t), uv[1] = 2 + way * std::sin(t);
    if (duv)
        duv[0] = -std::sin(t), duv[1] = way * std::cos(t);
    return 0;
}

// An edge inside the face, given once for each side.
static double add_inner_circle_twice(loose_model &on)
{
    orvel_cad_face *face = on.add({}, plate);
    orvel_cad_edge_set_property(orvel_cad_edge_new(face, 21, 0, turn, evaluate_circle<1>, nullptr), 1);
    orvel_cad_edge_set_property(orvel_cad_edge_new(face, 22, 0, turn, evaluate_circle<-1>, nullptr), 1);
    return 16;
}

// A narrow strip whose ends lie 1e-12 apart, with an edge across.
static double add_strip(loose_model &on)
{
    constexpr double h = 2, slip = 1e-12;
    on.add({}, {{{0, 0}, {400, slip}},
                {{400, 0}, {1000, 0}},
                {{1000, slip}, {1000, h}},
                {{1000, h}, {400 + slip, h}},
                {{400, h}, {0, h}},
                {{slip, h}, {0, slip}},
                {{400, 0}, {400, h - slip}},
                {{400, h}, {400 - slip, 0}}});
    return 1000 * h;
}

// A seam cylinder of which the caller names the ends of one circle only.
static double add_cylinder_with_some_points(loose_model &on)
{
    orvel_cad_face *face = on.add({model_surface::cylinder},
                                  {{{0, 0}, {turn, 0}}, {{turn, 0}, {turn, 2}}, {{turn, 2}, {0, 2}}, {{0, 2}, {0, 0}}});
    orvel_cad_edge *circle = nullptr;
    orvel_cad_face_get_edge(face, 1, &circle);
    orvel_cad_edge_set_extremities(circle, 1, 1);
    return 2 * turn;
}

// A square on a cylinder that is almost flat, where it takes next to nothing of the period.
static double add_square_on_a_large_cylinder(loose_model &on)
{
    constexpr double r = 1e7, w = 4 / r;
    on.add({.kind = model_surface::cylinder, .o = {-r, 0, 0}, .r = r},
           {{{0, 0}, {w, 0}}, {{w, 0}, {w, 4}}, {{w, 4}, {0, 4}}, {{0, 4}, {0, 0}}});
    return 16;
}

// A splinter of which one edge lies a period away.
static double add_splinter_in_two_periods(loose_model &on)
{
    on.add({model_surface::cylinder},
           {{{0, 0}, {0.026, 0.11}}, {{0.026, 0.11}, {0.005, 0}}, {{turn + 0.005, 0}, {turn, 0}}});
    return 0.5 * 0.005 * 0.11;
}

// A whole sphere whose seam is drawn twice, the second time a hair beside the first.
static double add_sphere_between_banks(loose_model &on)
{
    constexpr double hair = 1.2e-5;
    orvel_cad_face *face =
        on.add({model_surface::sphere}, {{{0, -pi / 2}, {0, pi / 2}}, {{hair, pi / 2}, {hair, -pi / 2}}});
    const double u[] = {0, turn}, v[] = {-pi / 2, pi / 2};
    orvel_cad_face_set_surface_parametric_range(face, u, v);
    return 2 * turn;
}

// A pipe cut along a helix that goes round once; its step lies where the other circle closes.
static double add_pipe_with_a_step(loose_model &on)
{
    on.add({model_surface::cylinder}, {{{turn, 0}, {2 * turn, 0}},
                                       {{2 * turn, 3}, {turn, 2}},
                                       {{turn, 2}, {turn, 2.7}},
                                       {{2 * turn, 2.7}, {2 * turn, 3}}});
    return 2.5 * turn;
}

// A cone with a hole, and an edge inside that ends beside the apex.
static double add_cone_with_inner_edge(loose_model &on)
{
    static const auto hole = [](double t, double *uv, double *duv, double *, void *) {
        uv[0] = 3.2 + 0.6 * std::cos(t), uv[1] = 0.4 + 0.2 * std::sin(t);
        if (duv)
            duv[0] = -0.6 * std::sin(t), duv[1] = 0.2 * std::cos(t);
        return 0;
    };
    orvel_cad_face *face =
        on.add({.kind = model_surface::cone, .height = 2}, {{{0, 0}, {turn, 0}}, {{0, 1.9985}, {2.6, 1.9985}}});
    orvel_cad_edge *inside = nullptr;
    orvel_cad_face_get_edge(face, 2, &inside);
    orvel_cad_edge_set_property(inside, 1);
    orvel_cad_edge_new(face, 20, 0, turn, +hole, nullptr);
    return 6.68;
}

static double add_ball_with_a_line(loose_model &on, double latitude)
{
    orvel_cad_face *face = on.add({.kind = model_surface::sphere}, {{{1, -0.5}, {1, latitude}}});
    const double u[2] = {0, turn}, v[2] = {-pi / 2, pi / 2};
    orvel_cad_face_set_surface_parametric_range(face, u, v);
    orvel_cad_edge *inside = nullptr;
    orvel_cad_face_get_edge(face, 1, &inside);
    orvel_cad_edge_set_property(inside, 1);
    return 4 * pi;
}

static double add_cone_with_a_line_to_its_tip(loose_model &on)
{
    orvel_cad_face *face =
        on.add({.kind = model_surface::cone, .height = 2}, {{{0, 0}, {turn, 0}}, {{2, 0.5}, {2, 2}}});
    orvel_cad_edge *inside = nullptr;
    orvel_cad_face_get_edge(face, 2, &inside);
    orvel_cad_edge_set_property(inside, 1);
    return pi * std::sqrt(5);
}

TEST(face_repair, meshes_what_is_drawn_carelessly)
{
    const struct {
        const char *what;
        careless_face add;
        const char *size = "0.25";
    } cases[] = {
        {"a point at a corner",
         [](loose_model &on) {
             return add_plate_with_points(on, {{4, 4}});
         }},
        {"a point on an edge",
         [](loose_model &on) {
             return add_plate_with_points(on, {{4, 2.2}});
         }},
        {"a point given twice",
         [](loose_model &on) {
             return add_plate_with_points(on, {{1, 2.2}, {1, 2.2}});
         }},
        {"an inner circle given twice", add_inner_circle_twice},
        {"a cylinder whose angles start again", add_angles_that_start_again<model_surface::cylinder>},
        {"a bend whose angles start again", add_angles_that_start_again<model_surface::torus>},
        {"a cylinder with some points", add_cylinder_with_some_points},
        {"a pipe with a step", add_pipe_with_a_step},
        {"a strip with an edge across", add_strip, "2"},
        {"a square on an almost flat cylinder", add_square_on_a_large_cylinder},
        {"a splinter in two periods", add_splinter_in_two_periods, "0.05"},
        {"a sphere between the banks of its seam", add_sphere_between_banks},
        {"a cone with an inner edge at its apex", add_cone_with_inner_edge, "0.1"},
        {"a ball with nothing but a line inside", [](loose_model &on) { return add_ball_with_a_line(on, 0.5); }, "0.2"},
        {"a ball with a line to its pole", [](loose_model &on) { return add_ball_with_a_line(on, pi / 2); }, "0.2"},
        {"a cone with a line to its tip", add_cone_with_a_line_to_its_tip, "0.2"},
    };
    for (const auto &[what, add, size] : cases) {
        SCOPED_TRACE(what);
        loose_model on;
        const double area = add(on);
        on.set("global_physical_size", size);
        EXPECT_EQ(on.compute(), 0) << on.said;
        EXPECT_NEAR(on.measure().area / area, 1, 0.015);
    }
}

static bool has_vertex_at(session_on_model &on, const vec3 &place)
{
    for (int32_t i = 1; i <= on.vertex_count(); i++) {
        vec3 p;
        orvel_mesh_get_vertex_coordinates(on.mesh(), i, p.data());
        if (length(p - place) < 1e-9)
            return true;
    }
    return false;
}

// Readers of CAD files close gaps between edges by short ones that they call degenerated.
TEST(face_repair, takes_a_hair_at_a_corner_for_a_point)
{
    const vec2 corners[] = {{0, 0}, {10, 0}, {10, 10}, {0.02, 10}, {0, 9.995}, {0, 0}};
    function_edge sides[5];
    session_on_model on(empty_model);
    model_surface plane;
    orvel_cad_face *face = orvel_cad_face_new(on.model->cad, 1, evaluate_model_surface, &plane);
    for (int k = 0; k < 5; k++) {
        sides[k] = {corners[k], corners[k + 1]};
        orvel_cad_edge *edge = sides[k].add_to(face, k + 1, std::min(k + 1, 4), k == 4 ? 1 : std::min(k + 2, 4));
        orvel_cad_edge_set_degenerated(edge, k == 3);
    }
    on.set("global_physical_size", "1");
    EXPECT_EQ(on.compute(), 0) << on.said;
    std::string faults;
    EXPECT_NEAR(measure_mesh(on.mesh(), nullptr, faults).area, 100, 0.2);
}

// An edge between one point goes as well, but not without a word, also where tiny edges are to stay.
TEST(face_repair, tells_of_a_short_edge_between_one_point)
{
    const int points[] = {1, 2, 3, 4, 4};
    for (const double length : {1e-5, 0.05})
        for (const char *remove_tiny : {"yes", "no"}) {
            const vec2 corners[] = {{0, 0}, {10, 0}, {10, 10}, {0, 10}, {0, 10 - length}};
            function_edge sides[5];
            session_on_model on(empty_model);
            model_surface plane;
            orvel_cad_face *face = orvel_cad_face_new(on.model->cad, 1, evaluate_model_surface, &plane);
            for (int k = 0; k < 5; k++) {
                sides[k] = {corners[k], corners[(k + 1) % 5]};
                sides[k].add_to(face, k + 1, points[k], points[(k + 1) % 5]);
            }
            on.set("global_physical_size", "1");
            on.set("remove_tiny_uv_edges", remove_tiny);
            EXPECT_EQ(on.compute(), 0);
            EXPECT_NE(on.said.find("A tiny CAD edge on face with id 1 has been removed"), std::string::npos)
                << length << on.said;
        }
}

// The rims of a pipe end a period away in its parameter plane, whether it is cut straight or askew.
TEST(face_repair, keeps_rims_whose_ends_are_called_one_point)
{
    constexpr int ends_are_one = 16;
    constexpr double radius = 10, height = 60;
    const auto rim = [](double t, double *uv, double *duv, double *dduv, void *data) {
        const auto &[middle, rise] = *static_cast<const vec2 *>(data);
        if (uv)
            uv[0] = t, uv[1] = middle + rise * std::cos(t);
        if (duv)
            duv[0] = 1, duv[1] = -rise * std::sin(t);
        if (dduv)
            dduv[0] = 0, dduv[1] = -rise * std::cos(t);
        return 0;
    };
    for (const double rise : {0.0, 5.0, 20.0}) {
        vec2 rims[] = {{0, 0}, {height, rise}};
        session_on_model on(empty_model);
        model_surface pipe{.kind = model_surface::cylinder, .r = radius};
        orvel_cad_face *face = orvel_cad_face_new(on.model->cad, 1, evaluate_model_surface, &pipe);
        orvel_cad_face_set_surface_periodicity(face, 1, 0, turn, 0);
        for (const int i : {1, 2}) {
            orvel_cad_edge *edge = orvel_cad_edge_new(face, i, 0, turn, rim, &rims[i - 1]);
            orvel_cad_edge_set_extremities(edge, i, i);
            orvel_cad_edge_set_property(edge, ends_are_one);
        }
        on.set("global_physical_size", "2");
        EXPECT_EQ(on.compute(), 0) << on.said;
        std::string faults;
        EXPECT_NEAR(measure_mesh(on.mesh(), nullptr, faults).area / (turn * radius * height), 1, 0.01) << rise;
    }
}

TEST(face_repair, makes_a_vertex_of_a_point_on_an_edge)
{
    loose_model on;
    add_plate_with_points(on, {{4, 2.2}});
    orvel_cad_face *pipe =
        on.add({.kind = model_surface::cylinder, .o = {9, 0, 0}}, {{{0, 0}, {turn, 0}}, {{turn, 2}, {0, 2}}});
    for (const double u : {0.0, 2.5}) { // where a circle closes, and elsewhere on it
        const vec2 uv{u, 0};
        orvel_cad_point_new(pipe, 60 + static_cast<int>(u), uv.data());
    }
    on.set("global_physical_size", "1");
    ASSERT_EQ(on.compute(), 0) << on.said;
    for (const vec3 &p : {vec3{4, 2.2, 0}, vec3{10, 0, 0}, vec3{9 + std::cos(2.5), std::sin(2.5), 0}})
        EXPECT_TRUE(has_vertex_at(on, p)) << p.x;
}

// The vertices at a height, which have to stand at n even steps around the axis.
static int count_even_steps(session_on_model &on, int n, double height, double start = 0)
{
    int count = 0;
    for (int32_t i = 1; i <= on.vertex_count(); i++) {
        vec3 p;
        orvel_mesh_get_vertex_coordinates(on.mesh(), i, p.data());
        if (std::fabs(p.z - height) > 1e-9)
            continue;
        const double step = n * (std::atan2(p.y, p.x) - start) / turn;
        EXPECT_NEAR(step, std::round(step), 1e-6);
        count++;
    }
    return count;
}

// The seam that the mesher draws stands where the circles close, so that their steps stay even.
TEST(face_repair, cuts_a_cylinder_where_its_circles_close)
{
    for (const int n : {7, 8}) {
        loose_model on;
        on.add({.kind = model_surface::cylinder, .r = 5}, {{{0, 0}, {turn, 0}}, {{turn, 20}, {0, 20}}});
        on.set("global_physical_size", std::to_string(5 * turn / n).c_str());
        ASSERT_EQ(on.compute(), 0) << on.said;
        for (const double height : {0.0, 20.0})
            EXPECT_EQ(count_even_steps(on, n, height), n);
    }
}

TEST(face_repair, keeps_the_points_imposed_on_a_circle_that_it_cuts)
{
    loose_model on;
    orvel_cad_face *face =
        on.add({.kind = model_surface::cylinder}, {{{0.7, 0}, {0.7 + turn, 0}}, {{2.7 + turn, 2}, {2.7, 2}}});
    orvel_cad_edge *circle = nullptr;
    orvel_cad_face_get_edge(face, 1, &circle);
    orvel_dcad *dcad = orvel_dcad_new(on.model->cad);
    orvel_dcad_edge_discretization *points = nullptr;
    ASSERT_EQ(orvel_dcad_get_edge_discretization(dcad, circle, &points), 0);
    constexpr int n = 22;
    orvel_dcad_edge_discretization_set_vertex_count(points, n + 1);
    for (int i = 0; i <= n; i++)
        orvel_dcad_edge_discretization_set_vertex_coordinates(points, i + 1, function_edge::range * i / n, nullptr,
                                                              nullptr);
    orvel_dcad_edge_discretization_set_property(points, 1);
    orvel_veldra_session_delete(on.session); // it has its model already
    on.session = orvel_veldra_session_new(on.context);
    ASSERT_EQ(orvel_veldra_set_dcad(on.session, dcad), 0);
    on.set("global_physical_size", "0.3");
    ASSERT_EQ(on.compute(), 0) << on.said;
    EXPECT_EQ(count_even_steps(on, n, 0, 0.7), n);
    orvel_dcad_delete(dcad);
}

TEST(face_repair, knows_the_callers_parameters_on_a_rescaled_surface)
{
    loose_model on;
    on.add({.kind = model_surface::cylinder, .r = 1000}, {{{0, 0}, {turn, 0}}, {{turn, 1000}, {0, 1000}}});
    on.set("global_physical_size", "100");
    ASSERT_EQ(on.compute(), 0) << on.said;
    const int count = on.vertex_count();
    ASSERT_GT(count, 500);
    for (int32_t i = 1; i <= count; i++) {
        uint32_t uid = 0, on_edge = 0;
        vec2 uv;
        vec3 p, q;
        orvel_mesh_get_vertex_coordinates(on.mesh(), i, p.data());
        ASSERT_EQ(orvel_veldra_get_vertex_location_on_face(on.session, i, 1, &uid, uv.data(), &on_edge), 0);
        evaluate_model_surface(uv.data(), q.data(), nullptr, nullptr, nullptr, nullptr, nullptr,
                               &on.model->surfaces[0]);
        EXPECT_LT(length(p - q), 0.03) << i; // 1e-5 of the diagonal
    }
}

TEST(face_repair, meshes_a_half_pipe_that_is_much_longer_than_a_period_of_its_angle)
{
    loose_model on;
    const double r = 1000, l = 200000;
    orvel_cad_face *pipe = on.add({.kind = model_surface::cylinder, .r = r}, {{{0, 0}, {pi, 0}}, {{pi, l}, {0, l}}});
    for (const double u : {0.0, pi}) {
        const double uv[] = {u, 0, u, l}, x = r * std::cos(u), xyz[] = {x, 0, 0, x, 0, l};
        orvel_cad_edge_new_newton1(pipe, 10, 2, uv, xyz);
    }
    on.set("global_physical_size", "1000");
    ASSERT_EQ(on.compute(), 0) << on.said;
    const mesh_facts facts = on.measure();
    EXPECT_NEAR(facts.area / (pi * r * l), 1, 0.05);
    EXPECT_EQ(facts.euler(), 1);
}

TEST(face_repair, discards_a_face_that_lacks_a_side_and_meshes_the_others)
{
    const vec2 corners[] = {{0, 0}, {2, 0}, {2, 1}, {0, 1}};
    for (int missing = 0; missing < 4; missing++) {
        loose_model on;
        std::vector<function_edge> open;
        for (int i = 0; i < 4; i++) {
            if (i != missing)
                open.push_back({corners[i], corners[(i + 1) % 4]});
        }
        on.add({}, open);
        on.add({.o = {5, 0, 0}}, {{{0, 0}, {1, 0}}, {{1, 0}, {1, 1}}, {{1, 1}, {0, 1}}, {{0, 1}, {0, 0}}});
        on.set("global_physical_size", "0.1");
        EXPECT_GE(on.compute(), 0) << on.said;
        EXPECT_NEAR(on.measure().area, 1, 1e-9);
        EXPECT_EQ(on.said_times("The CAD face with id 1 was discarded because of its unrecoverable definition"), 1);
    }
}

TEST(face_repair, tells_of_edges_that_bound_nothing)
{
    loose_model on;
    std::vector<function_edge> edges = plate;
    edges.insert(edges.end(), {{{1, 1}, {1, 2}}, {{1, 2}, {2, 2}}}); // of a hole that lacks its longest side
    on.add({}, edges);
    on.set("global_physical_size", "0.5");
    EXPECT_EQ(on.compute(), 1);
    EXPECT_NEAR(on.measure().area, 16, 1e-9);
    EXPECT_EQ(on.said_times("meets no other edge: the mesh lacks it"), 2);
}

// Else the border of the wall would spoil the disc that shares it.
TEST(face_repair, discards_a_wall_that_lacks_a_circle_and_meshes_the_disc_at_the_other)
{
    loose_model on;
    on.add({.kind = model_surface::cylinder}, {{{0, 0}, {turn, 0}}}); // its edge has the id 1
    orvel_cad_edge_new(on.add({}, {}), 1, 0, turn, evaluate_circle<1>, nullptr);
    on.model->surfaces.back().o = {-2, -2, 0};
    on.set("global_physical_size", "0.2");
    EXPECT_GE(on.compute(), 0) << on.said;
    const mesh_facts facts = on.measure();
    EXPECT_NEAR(facts.area, pi, 0.05);
    EXPECT_GT(facts.min_angle, 20);
    EXPECT_EQ(on.said_times("nothing bounds the other side"), 1);
}

TEST(face_repair, tells_of_edges_that_cross)
{
    loose_model on;
    on.add({}, {{{0, 0}, {1, 0}},
                {{1, 0}, {1, 1}},
                {{1, 1}, {0, 1}},
                {{0, 1}, {0, 0}},
                {{0.2, 0.5}, {0.8, 0.5}},
                {{0.8, 0.5}, {0.5, -0.2}},
                {{0.5, -0.2}, {0.2, 0.5}}}); // a hole beyond a side
    on.set("global_physical_size", "0.1");
    (void)on.compute();
    EXPECT_EQ(on.said_times("The CAD edges with ids 1 and 6 on"), 1);
    EXPECT_EQ(on.said_times("The CAD edges with ids 1 and 7 on"), 1);
    EXPECT_EQ(on.said_times("are adjacent and very close around"), 2);
    EXPECT_EQ(on.said_times("contains some adjacent and very close CAD edges"), 1);
}
