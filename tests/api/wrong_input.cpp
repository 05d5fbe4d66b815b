// Models and sizes that are wrong: every one is told, the faces that can be meshed are, and no number is made up.
#include "function_edges.h"

#include <cmath>
#include <deque>
#include <numbers>

namespace
{

constexpr double no_number = std::numeric_limits<double>::quiet_NaN(), infinite = INFINITY;

// ---- Surfaces ----

enum class answer { all, none, some, no_numbers, some_numbers };

// The plane z = 0, as far as its callback answers.
template <answer answers> int plane(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3],
                                    double duv[3], double dvv[3], void *)
{
    const bool inside = uv[0] > 4 && uv[0] < 5;
    if (answers == answer::none || (answers == answer::some && inside))
        return 3;
    const bool known = answers != answer::no_numbers && !(answers == answer::some_numbers && inside);
    const auto set = [](double *to, double x, double y) {
        if (to)
            to[0] = x, to[1] = y, to[2] = 0;
    };
    set(xyz, known ? uv[0] : no_number, uv[1]);
    set(du, 1, 0), set(dv, 0, 1), set(duu, 0, 0), set(duv, 0, 0), set(dvv, 0, 0);
    return 0;
}

// A square of 10 x 10 as face `id`, which shares nothing with another one. `corner` takes the place of its third one.
void add_square(orvel_cad *cad, int id, orvel_cad_surface_fn surface, const vec2 &corner = {10, 10}, int edges = 4)
{
    orvel_cad_face *face = orvel_cad_face_new(cad, id, surface, nullptr);
    orvel_cad_face_set_tag(face, id);
    const vec2 corners[4] = {{0, 0}, {10, 0}, corner, {0, 10}};
    for (int k = 0; k < edges; k++) {
        const int next = (k + 1) % 4, first = 4 * id + k, last = 4 * id + next;
        const vec2 a = corners[k], b = corners[next];
        const double uv[4] = {a.x, a.y, b.x, b.y}, xyz[6] = {a.x, a.y, 0, b.x, b.y, 0};
        orvel_cad_edge *edge = orvel_cad_edge_new_newton1(face, first, 2, uv, xyz);
        orvel_cad_edge_set_extremities(edge, first, last);
        orvel_cad_edge_set_uv_extremities(edge, first, last);
    }
}

using second_face = void (*)(orvel_cad *);

// A good face and another one.
template <second_face add> cad_model_ptr two_faces(orvel_context *context, const model_options &)
{
    cad_model_ptr model = std::make_unique<cad_model>();
    model->cad = orvel_cad_new(context);
    add_square(model->cad, 1, plane<answer::all>);
    add(model->cad);
    return model;
}

template <answer answers> void add_plane(orvel_cad *cad)
{
    add_square(cad, 2, plane<answers>);
}

void add_open(orvel_cad *cad)
{
    add_square(cad, 2, plane<answer::all>, {10, 10}, 3);
}

// A square whose third side is a function.
void add_square_with(orvel_cad *cad, orvel_cad_surface_fn surface, orvel_cad_curve_fn side)
{
    add_square(cad, 2, surface, {10, 10}, 2);
    orvel_cad_face *face = nullptr;
    orvel_cad_get_face(cad, 2, &face);
    orvel_cad_edge_new(face, 10, 0, 1, side, nullptr);
    const double uv[4] = {0, 10, 0, 0}, xyz[6] = {0, 10, 0, 0, 0, 0};
    orvel_cad_edge_new_newton1(face, 11, 2, uv, xyz);
}

void add_torn_side(orvel_cad *cad)
{
    add_square_with(cad, plane<answer::all>, [](double t, double *uv, double *, double *, void *) {
        uv[0] = 10 * (1 - t), uv[1] = t < 0.3 ? 10 : 8;
        return 0;
    });
}

// The side fails in a place, and so does the surface. A line lies inside.
void add_failing_side(orvel_cad *cad)
{
    const auto surface = [](const double uv[2], double *xyz, double *du, double *dv, double *duu, double *duv,
                            double *dvv, void *data) {
        const bool fails = length(vec2{uv[0], uv[1]} - vec2{5, 5}) < 0.01;
        return fails ? 3 : plane<answer::all>(uv, xyz, du, dv, duu, duv, dvv, data);
    };
    add_square_with(cad, surface, [](double t, double *uv, double *, double *, void *) {
        uv[0] = 10 * (1 - t), uv[1] = 10;
        return t > 0.26 && t < 0.32 ? 3 : 0;
    });
    orvel_cad_face *face = nullptr;
    orvel_cad_get_face(cad, 2, &face);
    const double uv[4] = {2, 2, 3, 3}, xyz[6] = {2, 2, 0, 3, 3, 0};
    orvel_cad_edge_set_property(orvel_cad_edge_new_newton1(face, 12, 2, uv, xyz), 1);
}

void add_without_edges(orvel_cad *cad)
{
    orvel_cad_face_new(cad, 2, plane<answer::all>, nullptr);
}

// A wire beside the face, whose function answers something else than 0, or no numbers, from its middle on.
template <int answer> void add_wire(orvel_cad *cad)
{
    const auto curve = [](double t, double *xyz, double *, double *, void *) {
        xyz[0] = t, xyz[1] = t > 0.5 ? no_number : 0, xyz[2] = 1;
        return t > 0.5 ? answer : 0;
    };
    orvel_cad_wire_new(cad, 2, 0, 1, curve, nullptr);
}

// A fixed triangle of which two corners are one point.
void add_folded_element(orvel_cad *cad)
{
    const double corners[9] = {20, 0, 0, 21, 0, 0, 20, 1, 0};
    const int32_t points[3] = {91, 92, 91};
    orvel_cad_polygonal_face_set_points_ids(orvel_cad_polygonal_face_new(cad, 2, 3, corners), points);
}

void add_nameless_elements(orvel_cad *cad)
{
    for (const double z : {1.0, 2.0}) {
        const double corners[9] = {0, 0, z, 1, 0, z, 0, 1, z};
        orvel_cad_polygonal_face_new(cad, 3, 3, corners);
    }
}

void add_lost_corner(orvel_cad *cad)
{
    add_square(cad, 2, plane<answer::all>, {no_number, 10});
}

void add_crossed(orvel_cad *cad)
{
    add_square(cad, 2, plane<answer::all>, {-10, 5});
}

// ---- Sizes ----

template <class... arguments> int answer_size(arguments..., double *size, void *data)
{
    *size = *static_cast<double *>(data);
    return 0;
}

int answer_metric(const double *, double *metric, void *data)
{
    std::fill(metric, metric + 6, *static_cast<double *>(data));
    return 0;
}

int refuse(const double *, double *, void *data)
{
    return *static_cast<int *>(data);
}

} // namespace

TEST(wrong_input, a_bad_face_is_told_and_the_other_one_meshed)
{
    const char *const discarded = "The CAD face with id 2 was discarded because of its unrecoverable definition\n";
    const char *const not_meshed = "The CAD face with id 2 cannot be meshed";
    const struct {
        const char *name;
        session_on_model::maker make;
        const char *said;
    } cases[] = {
        {"open", two_faces<add_open>, discarded},
        {"crossed", two_faces<add_crossed>, not_meshed},
        {"lost corner", two_faces<add_lost_corner>, discarded},
        {"no answer", two_faces<add_plane<answer::none>>,
         "On the CAD edge with id 8, the surface function of the CAD face with id 2 answers 3 at u = 0 and v = 0"},
        {"no numbers", two_faces<add_plane<answer::no_numbers>>, not_meshed},
        {"torn side", two_faces<add_torn_side>, "with id 2 was discarded because of its unrecoverable definition on"},
        {"failing side", two_faces<add_failing_side>,
         "with id 2 was discarded because of its unrecoverable definition on"},
        {"no edges", two_faces<add_without_edges>, "The CAD face with id 2 has no edges"},
        {"wire with a warning", two_faces<add_wire<1>>, "The function of the CAD wire with id 2 fails"},
        {"wire without numbers", two_faces<add_wire<0>>, "The function of the CAD wire with id 2 fails"},
        {"folded element", two_faces<add_folded_element>, "The polygonal face with id 2 has one point at two corners"},
    };
    const char *const options[][3] = {{"triangle", nullptr, "0"},
                                      {"full_quad", "0", "0"},
                                      {"triangle", "0", "1"},
                                      {"triangle", "1", "0"},
                                      {"triangle", "1", "1"}};
    for (const auto &c : cases)
        for (const auto &[elements, verbose, valid] : options) {
            SCOPED_TRACE(std::string(c.name) + ", " + elements + ", verbose " + (verbose ? verbose : "unset"));
            session_on_model on(c.make);
            on.set("element_generation", elements);
            on.set("global_physical_size", "1");
            on.set("valid", valid);
            if (verbose)
                on.set("verbose", verbose);
            EXPECT_EQ(on.compute(), 1);
            EXPECT_NE(on.said.find(c.said), std::string::npos) << on.said;
            std::string faults;
            const mesh_facts facts = measure_mesh(on.mesh(), nullptr, faults);
            EXPECT_EQ(faults, "");
            EXPECT_NEAR(facts.area, 100, 1e-9);
        }
}

// An adapter may answer 1 where it has no curve in space.
TEST(wrong_input, a_curve_in_space_that_fails_ends_the_run)
{
    session_on_model on(model_box, {.callbacks = true});
    orvel_cad_face *face = nullptr;
    orvel_cad_edge *edge = nullptr;
    orvel_cad_get_face(on.model->cad, 2, &face);
    orvel_cad_face_get_edge(face, 1, &edge);
    orvel_cad_edge_set_curve3d(
        edge, [](double, double *, void *) { return 1; }, nullptr);
    EXPECT_EQ(on.compute(), -1);
    EXPECT_NE(on.said.find("The function in space of the CAD edge with id 5 fails"), std::string::npos) << on.said;
    on.set("ignore_3d_curve_issue", "yes");
    EXPECT_EQ(on.compute(), 1);
    EXPECT_NE(on.said.find("The CAD face with id 2 was discarded"), std::string::npos) << on.said;
}

// Edges with one id join their faces. Where they lie apart the mesh stays open, unless the repair finds the true ones.
TEST(wrong_input, faces_that_one_id_cannot_join_are_no_success)
{
    constexpr int required = 2;
    for (const auto &[torn, property] : {std::pair{false, 0}, {true, 0}, {true, required}}) {
        session_on_model on([](orvel_context *context, const model_options &options) {
            return model_patches(context, {{{}, {0, 0}, {1, 1}}, {{}, {3, 0}, {4, 1}}}, options);
        });
        for (int32_t f = 1; torn && f <= 2; f++) {
            orvel_cad_face *face = nullptr;
            orvel_cad_edge *edge = nullptr;
            orvel_cad_get_face(on.model->cad, f, &face);
            orvel_cad_face_get_edge(face, f == 1 ? 2 : 4, &edge);
            orvel_cad_edge_set_id(edge, 99);
            if (property)
                orvel_cad_edge_set_property(edge, property);
        }
        on.set("global_physical_size", "0.3");
        EXPECT_EQ(on.compute(), torn) << on.said;
        EXPECT_EQ(on.said.find("The CAD edges with id 99 on the CAD faces with ids 1 and 2 lie 2 apart") !=
                      on.said.npos,
                  torn);
    }
}

// A rib over a line inside its plate, or over the side that two plates share.
TEST(wrong_input, a_rib_that_stands_off_is_told)
{
    constexpr int inside = 1;
    for (const bool on_line : {true, false}) {
        model_surface plate, rib{.o = {1, 0, 0.01}, .x = {0, 0, 1}};
        function_edge sides[3][5];
        session_on_model on(empty_model);
        for (int i = on_line ? 1 : 0; i < 3; i++) {
            const double low = i == 0 ? 1 : 0, high = i == 0 || (on_line && i == 1) ? 2 : 1, common = i == 2 ? 0 : 1;
            const vec2 corners[] = {{low, 0}, {high, 0}, {high, 1}, {low, 1}, {low, 0}};
            orvel_cad_face *face =
                orvel_cad_face_new(on.model->cad, i + 1, evaluate_model_surface, i == 2 ? &rib : &plate);
            for (int k = 0; k < 4; k++) {
                const bool is_common = corners[k].x == common && corners[k + 1].x == common;
                sides[i][k] = {corners[k], corners[k + 1]};
                sides[i][k].add_to(face, is_common ? 99 : 10 * i + k + 1, 0, 0);
            }
            sides[i][4] = {{1, 0}, {1, 1}};
            if (on_line && i == 1)
                orvel_cad_edge_set_property(sides[i][4].add_to(face, 99, 0, 0), inside);
        }
        on.set("global_physical_size", "0.3");
        EXPECT_EQ(on.compute(), 1) << on.said;
        EXPECT_NE(on.said.find("The CAD edges with id 99"), std::string::npos) << on.said;
    }
}

// A plate whose long sides have one id and meet in a tip, and a wall that stands on one of them.
TEST(wrong_input, a_wall_on_one_of_two_sides_with_one_id_is_a_success)
{
    model_surface plate, wall{.y = {0, 0, 1}};
    const vec2 corners[][5] = {{{0, 0}, {1, 0}, {1, 0.04}, {0, 0}}, {{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}}};
    function_edge sides[2][4];
    session_on_model on(empty_model);
    for (const int i : {0, 1}) {
        orvel_cad_face *face = orvel_cad_face_new(on.model->cad, i + 1, evaluate_model_surface, i ? &wall : &plate);
        for (int k = 0; k < 3 + i; k++) {
            sides[i][k] = {corners[i][k], corners[i][k + 1]};
            sides[i][k].add_to(face, k == 0 || (i == 0 && k == 2) ? 99 : 10 * i + k, 0, 0);
        }
    }
    on.set("global_physical_size", "0.1");
    EXPECT_EQ(on.compute(), 0) << on.said;
}

// Two pipes of two halves each, hardly thicker than the tolerance. All halves of the rim between them have one id.
TEST(wrong_input, halves_of_a_small_rim_stay_apart)
{
    constexpr double half = std::numbers::pi;
    model_surface pipe{.kind = model_surface::cylinder};
    function_edge sides[4][4];
    session_on_model on(empty_model);
    for (int i = 0; i < 4; i++) {
        const double u = i % 2 * half, v = i < 2 ? 0 : 10, far = i < 2 ? 10 : 20;
        const vec2 corners[] = {{u, v}, {u + half, v}, {u + half, far}, {u, far}, {u, v}};
        orvel_cad_face *face = orvel_cad_face_new(on.model->cad, i + 1, evaluate_model_surface, &pipe);
        for (int k = 0; k < 4; k++) {
            const int along = 10 + i / 2 * 2 + (k == 1 ? 1 - i % 2 : i % 2), rim = k == (i < 2 ? 2 : 0) ? 99 : 20 + i;
            sides[i][k] = {corners[k], corners[k + 1]};
            sides[i][k].add_to(face, k % 2 ? along : rim, 0, 0);
        }
    }
    on.set("sewing_tolerance", "1.5");
    on.set("global_physical_size", "1");
    EXPECT_EQ(on.compute(), 0) << on.said;
    std::string faults;
    EXPECT_EQ(measure_mesh(on.mesh(), nullptr, faults).multiple_edges, 0);
}

// Two sheets, each with the common side in halves of one id, drawn from the same end.
TEST(wrong_input, a_joint_that_stays_open_is_told_once_however_it_is_divided)
{
    model_surface sheets[] = {{}, {.o = {1.01, 0, 0}}};
    function_edge sides[2][5];
    session_on_model on(empty_model);
    for (const int i : {0, 1}) {
        const double x = 1 - i, far = i;
        const vec2 corners[] = {{x, 0}, {x, 0.5}, {x, 1}, {far, 1}, {far, 0}, {x, 0}};
        orvel_cad_face *face = orvel_cad_face_new(on.model->cad, i + 1, evaluate_model_surface, &sheets[i]);
        for (int k = 0; k < 5; k++) {
            sides[i][k] = {corners[k], corners[k + 1]};
            sides[i][k].add_to(face, k < 2 ? 99 : 10 * i + k, 0, 0);
        }
    }
    on.set("global_physical_size", "0.3");
    EXPECT_EQ(on.compute(), 1) << on.said;
    const std::string told = "The CAD edges with id 99 on the CAD faces with ids 1 and 2 lie 0.01 apart";
    EXPECT_NE(on.said.find(told), std::string::npos) << on.said;
    EXPECT_EQ(on.said.find(told), on.said.rfind(told)) << on.said;
}

// Two sheets that touch in a short side, with a gap between them or moved along it, within the tolerance. Where it is
// much shorter than the gap, or moved by its own length, they touch in a point.
TEST(wrong_input, a_short_joint_is_closed_across_a_gap)
{
    const struct {
        double length, gap, shift;
        int joints;
    } cases[] = {{5e-3, 1.25e-3, 0, 1}, {1e-3, 5e-4, 0, 1}, {1e-4, 5e-4, 0, 0}, {1e-3, 0, 1e-3, 0}};
    for (const auto &[length, gap, shift, expected] : cases) {
        model_surface plane;
        function_edge sides[2][4];
        session_on_model on(empty_model);
        for (const int i : {0, 1}) {
            const double x = 1 + i * gap, far = 2 * i, low = i * shift - length / 2, high = low + length;
            const vec2 corners[] = {{x, low}, {x, high}, {far, 1}, {far, -1}, {x, low}};
            orvel_cad_face *face = orvel_cad_face_new(on.model->cad, i + 1, evaluate_model_surface, &plane);
            for (int k = 0; k < 4; k++) {
                sides[i][k] = {corners[k], corners[k + 1]};
                const int first = k < 2 ? k + 1 : 10 * i + k + 10, last = k == 0 ? 2 : k == 3 ? 1 : 10 * i + k + 11;
                orvel_cad_edge_set_tag(sides[i][k].add_to(face, k ? 10 * i + k + 10 : 99, first, last), k ? 1 : 99);
            }
        }
        on.set("global_physical_size", "0.2");
        EXPECT_EQ(on.compute(), 0);
        EXPECT_EQ(on.said, "");
        int32_t edges = 0, tag = 0, joints = 0;
        orvel_mesh_get_edge_count(on.mesh(), &edges);
        for (int32_t e = 1; e <= edges; e++) {
            orvel_mesh_get_edge_tag(on.mesh(), e, &tag);
            joints += tag == 99;
        }
        EXPECT_EQ(joints, expected) << length << " " << gap;
    }
}

// Two pipes in a row with a gap between them that is wider than they are, but within the tolerance. The second one may
// come in halves, of which each has half the rim.
TEST(wrong_input, a_small_rim_is_closed_across_a_gap)
{
    for (const int halves : {1, 2}) {
        model_surface pipes[] = {{.kind = model_surface::cylinder},
                                 {.kind = model_surface::cylinder, .o = {0, 0, 2.5}}};
        std::deque<function_edge> edges;
        session_on_model on(empty_model);
        const auto add_part = [&](int pipe, int part, int parts) {
            const double turn = 2 * std::numbers::pi / parts, u = part * turn, v = 10 * pipe;
            const vec2 corners[] = {{u, v}, {u + turn, v}, {u + turn, v + 10}, {u, v + 10}, {u, v}};
            const int next = (part + 1) % parts, low = 10 * pipe, high = low + 10;
            const int ids[] = {low, low + next + 1, high, low + part + 1},
                      ends[] = {low + part, low + next, high + next, high + part, low + part};
            orvel_cad_face *face =
                orvel_cad_face_new(on.model->cad, low + part + 1, evaluate_model_surface, &pipes[pipe]);
            for (int k = 0; k < 4; k++) {
                edges.push_back({corners[k], corners[k + 1]});
                edges.back().add_to(face, 1 + ids[k], 1 + ends[k], 1 + ends[k + 1]);
            }
        };
        add_part(0, 0, 1);
        for (int half = 0; half < halves; half++)
            add_part(1, half, halves);
        on.set("sewing_tolerance", "3");
        on.set("global_physical_size", "1");
        EXPECT_EQ(on.compute(), 0) << on.said;
    }
}

// A pipe in two pieces with a skirt at their joint, whose arc is given by few points on each.
TEST(wrong_input, three_faces_that_one_id_joins_are_a_success)
{
    session_on_model on(
        [](orvel_context *context, const model_options &options) {
            const model_surface pipe{.kind = model_surface::cylinder},
                skirt{.kind = model_surface::cone, .o = {0, 0, 1}};
            return model_patches(context, {{pipe, {0, 0}, {3, 1}}, {pipe, {0, 1}, {3, 2}}, {skirt, {0, -1}, {3, 0}}},
                                 options);
        },
        {.samples = 16});
    for (int32_t f = 1; f <= 3; f++) {
        orvel_cad_face *face = nullptr;
        orvel_cad_edge *edge = nullptr;
        orvel_cad_get_face(on.model->cad, f, &face);
        for (int32_t e = 1; e <= 4; e++) {
            orvel_cad_face_get_edge(face, e, &edge);
            orvel_cad_edge_set_extremities(edge, 0, 0);
            if (e == (f == 2 ? 1 : 3))
                orvel_cad_edge_set_id(edge, 99);
        }
    }
    on.set("global_physical_size", "0.3");
    EXPECT_EQ(on.compute(), 0) << on.said;
}

TEST(wrong_input, fixed_elements_without_ids_touch_nothing)
{
    session_on_model on(two_faces<add_nameless_elements>);
    on.set("global_physical_size", "1");
    EXPECT_EQ(on.compute(), 0) << on.said;
    std::string faults;
    EXPECT_NEAR(measure_mesh(on.mesh(), nullptr, faults).area, 101, 1e-9);
    EXPECT_EQ(faults, "");
    on.set("use_kordo", "no");
    EXPECT_EQ(on.compute(), -1);
    EXPECT_NE(on.said.find("The polygonal face with id 3 needs an id for each of its corners"), std::string::npos);
}

// Where a surface fails no vertex can stand: the face gets larger elements there, or none, but never in silence.
TEST(wrong_input, a_surface_that_fails_in_places_is_told)
{
    for (const session_on_model::maker make :
         {two_faces<add_plane<answer::some>>, two_faces<add_plane<answer::some_numbers>>})
        for (const char *elements : {"triangle", "quad_dominant", "full_quad"}) {
            SCOPED_TRACE(elements);
            session_on_model on(make);
            on.set("element_generation", elements);
            on.set("global_physical_size", "1");
            const int status = on.compute();
            const char *said = status == 0 ? "The surface of the face with Id 2 fails at some places"
                                           : "The CAD face with id 2 cannot be meshed";
            EXPECT_NE(on.said.find(said), std::string::npos) << status << on.said;
            std::string faults;
            const mesh_facts facts = measure_mesh(on.mesh(), nullptr, faults);
            EXPECT_EQ(faults, "");
            EXPECT_NEAR(facts.area, status == 0 ? 200 : 100, 1e-9);
        }
}

TEST(wrong_input, a_model_without_extent_or_faces_is_refused)
{
    session_on_model point([](orvel_context *context, const model_options &options) {
        return model_plane(context, {polygon({{1, 1}, {1, 1}, {1, 1}})}, options);
    });
    EXPECT_EQ(point.compute(), -1);
    EXPECT_EQ(point.said, "The model has no extent\n");
    session_on_model empty([](orvel_context *context, const model_options &) {
        cad_model_ptr model = std::make_unique<cad_model>();
        model->cad = orvel_cad_new(context);
        return model;
    });
    EXPECT_EQ(empty.compute(), -1);
}

TEST(wrong_input, a_face_without_edges_is_named_when_the_cad_is_meshed_as_it_is)
{
    session_on_model on([](orvel_context *context, const model_options &options) {
        cad_model_ptr model = model_square(context, options);
        orvel_cad_face_new(model->cad, 5, plane<answer::all>, nullptr);
        return model;
    });
    on.set("use_kordo", "no");
    EXPECT_EQ(on.compute(), -1);
    EXPECT_NE(on.said.find("The CAD face with id 5 has no edges"), std::string::npos) << on.said;
}

// A size that is none leaves the place to the other sizes.
TEST(wrong_input, sizes_that_are_none_do_not_count)
{
    using set_sizes = void (*)(session_on_model &, double *);
    const set_sizes setters[] = {
        [](session_on_model &on, double *size) {
            orvel_veldra_set_sizemap_iso_cad_face(on.session, answer_size<int32_t, const double *>, size);
        },
        [](session_on_model &on, double *size) {
            orvel_veldra_set_sizemap_iso_cad_edge(on.session, answer_size<int32_t, double>, size);
        },
        [](session_on_model &on, double *size) {
            orvel_veldra_set_sizemap_iso_cad_point(on.session, answer_size<int32_t>, size);
        },
        [](session_on_model &on, double *size) { on.set_sizes(sizemap::in_space, answer_size<const double *>, size); },
    };
    for (double size : {0.0, -1.0, no_number, infinite})
        for (const set_sizes &set : setters) {
            session_on_model on(model_box);
            set(on, &size);
            on.set("physical_size_mode", "local");
            on.set("max_size", "0.2");
            EXPECT_EQ(on.compute(), 0) << on.said;
            EXPECT_EQ(check_mesh(on.mesh(), *on.model, 1e-12), "") << size;
        }
}

TEST(wrong_input, sizes_that_cannot_be_had_end_the_run)
{
    for (double value : {no_number, 1.0}) { // six equal numbers: a size in one direction only
        session_on_model metric(model_box);
        metric.set("physical_size_mode", "local");
        metric.set("metric", "anisotropic");
        metric.set_sizes(sizemap::metric_in_space, answer_metric, &value);
        EXPECT_EQ(metric.compute(), -1);
        EXPECT_NE(metric.said.find("one needs a size in each direction"), std::string::npos) << metric.said;
    }
    for (int answer : {7, -1, 1}) {
        session_on_model on(model_box);
        on.set("physical_size_mode", "local");
        on.set_sizes(sizemap::in_space, refuse, &answer);
        EXPECT_EQ(on.compute(), answer == 7 ? 7 : -1); // 1 would stand for a mesh with warnings
        EXPECT_NE(on.said.find("a size function answered " + std::to_string(answer)), std::string::npos) << on.said;
        EXPECT_EQ(on.mesh(), nullptr);
    }
}

TEST(wrong_input, a_global_size_is_brought_within_its_bounds)
{
    for (const char *size : {"0", "-1", "nan", "inf"}) {
        session_on_model on(model_box);
        on.set("min_size", "0.1");
        on.set("max_size", "0.5");
        on.set("global_physical_size", size);
        EXPECT_EQ(on.compute(), 0);
        EXPECT_NE(on.said.find("correcting the size accordingly"), std::string::npos) << size;
        EXPECT_EQ(check_mesh(on.mesh(), *on.model, 1e-12), "") << size;
    }
}
