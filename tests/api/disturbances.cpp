// Runs that are disturbed: by callbacks that fail now and then, by the wish to stop, by another session at work. What
// is left of them is sound, and the session goes on like any other.
#include "function_edges.h"

#include <atomic>
#include <random>
#include <set>
#include <thread>

namespace
{

// ---- Failing callbacks ----

struct {
    std::mt19937 dice;
    double share = 0;
    bool without_numbers = false;

    bool fails() { return share > 0 && std::uniform_real_distribution<>()(dice) < share; }
    void start(double of_calls, bool numbers)
    {
        dice.seed(1);
        share = of_calls;
        without_numbers = numbers;
    }
} luck;

bool is_missing_by_chance(const vec2 &)
{
    return luck.fails();
}

// An edge's curve in space, from its surface.
int curve_in_space(double t, double *xyz, void *data)
{
    orvel_cad_edge *edge = static_cast<orvel_cad_edge *>(data);
    orvel_cad_face *face = nullptr;
    vec2 uv;
    if (luck.fails()) {
        std::fill_n(xyz, 3, NAN);
        return luck.without_numbers ? 0 : 7;
    }
    orvel_cad_edge_get_face(edge, &face);
    orvel_cad_edge_curve(edge, t, uv.data(), nullptr, nullptr);
    return orvel_cad_face_surface(face, uv.data(), xyz, nullptr, nullptr, nullptr, nullptr, nullptr);
}

void let_callbacks_fail(cad_model &model)
{
    int32_t faces = 0;
    orvel_cad_get_face_count(model.cad, &faces);
    for (model_surface &surface : model.surfaces)
        surface.is_missing = is_missing_by_chance;
    for (int32_t f = 1; f <= faces; f++) {
        orvel_cad_face *face = nullptr;
        int32_t edges = 0;
        orvel_cad_get_face(model.cad, f, &face);
        orvel_cad_face_get_edge_count(face, &edges);
        for (int32_t e = 1; e <= edges; e++) {
            orvel_cad_edge *edge = nullptr;
            orvel_cad_face_get_edge(face, e, &edge);
            orvel_cad_edge_set_curve3d(edge, curve_in_space, edge);
        }
    }
}

std::set<int> tags_of(orvel_mesh *mesh)
{
    std::set<int> tags;
    int32_t count = 0, tag = 0;
    orvel_mesh_get_triangle_count(mesh, &count);
    for (int32_t i = 1; i <= count && orvel_mesh_get_triangle_tag(mesh, i, &tag) == 0; i++)
        tags.insert(tag);
    orvel_mesh_get_quadrangle_count(mesh, &count);
    for (int32_t i = 1; i <= count && orvel_mesh_get_quadrangle_tag(mesh, i, &tag) == 0; i++)
        tags.insert(tag);
    return tags;
}

// Every face is there or was named, and the mesh of those that are is sound.
void check_what_is_left(session_on_model &on)
{
    const std::set<int> tags = tags_of(on.mesh());
    const int faces = static_cast<int>(on.model->surfaces.size());
    for (int id = 1; id <= faces; id++)
        EXPECT_TRUE(tags.count(id) || on.said.find("face with id " + std::to_string(id)) != std::string::npos) << id;
    std::string faults;
    const mesh_facts facts = measure_mesh(on.mesh(), nullptr, faults);
    EXPECT_EQ(faults, "");
    EXPECT_EQ(facts.multiple_edges + facts.badly_oriented, 0);
    if (static_cast<int>(tags.size()) < faces)
        return;
    EXPECT_EQ(facts.euler(), on.model->euler);
    EXPECT_NEAR(facts.area, on.model->area, 0.1 * on.model->area);
}

} // namespace

// In one call of a thousand and in one of ten, by their status or by numbers that are none.
TEST(failing_callbacks, cost_their_vertex_or_their_face)
{
    const std::vector<std::pair<const char *, const char *>> runs[] = {
        {{"element_generation", "triangle"}},
        {{"element_generation", "full_quad"}},
        {{"element_order", "quadratic"}, {"element_generation", "quad_dominant"}},
        {{"metric", "anisotropic"}, {"geometric_size_mode", "global"}}};
    for (const session_on_model::maker make : {model_drilled_box, model_capped_cylinder})
        for (const auto &options : runs) {
            session_on_model on(make, {.callbacks = true});
            let_callbacks_fail(*on.model);
            on.set("max_number_of_threads", "1");
            on.set("global_physical_size", "0.08r");
            for (const auto &[option, value] : options)
                on.set(option, value);
            luck.start(0, false);
            ASSERT_EQ(on.compute(), 0) << on.said;
            const std::vector<double> sound = mesh_numbers(on.mesh());
            for (const double share : {0.001, 0.1})
                for (const bool without_numbers : {false, true}) {
                    SCOPED_TRACE(on.model->name + ", " + options[0].second + ", " + std::to_string(share));
                    on.said.clear();
                    luck.start(share, without_numbers);
                    const int status = on.compute();
                    EXPECT_TRUE(status == 0 || status == 1) << status << on.said;
                    if (on.mesh())
                        check_what_is_left(on);
                    luck.start(0, false);
                    ASSERT_EQ(on.compute(), 0) << on.said;
                    EXPECT_EQ(mesh_numbers(on.mesh()) == sound, true);
                }
        }
}

// A torus less a square hole: its boundary is the hole alone, and the seams that the preprocessing adds. Without them
// the loop bounds the square.
TEST(failing_callbacks, on_a_seam_do_not_turn_a_face_inside_out)
{
    const vec2 corners[4] = {{3, 3}, {4, 3}, {4, 4}, {3, 4}};
    for (const bool fails : {false, true}) {
        session_on_model on(empty_model);
        model_surface torus{.kind = model_surface::torus, .r = 1, .R = 3};
        if (fails)
            torus.is_missing = [](const vec2 &uv) { return std::cos(uv.x) > 0.9; };
        on.model->surfaces.push_back(torus);
        orvel_cad_face *face = orvel_cad_face_new(on.model->cad, 1, evaluate_model_surface, &on.model->surfaces[0]);
        const double turn = 6.283185307179586;
        orvel_cad_face_set_surface_periodicity(face, 1, 1, turn, turn);
        function_edge edges[4];
        for (int k = 0; k < 4; k++) { // with the face to the left
            edges[k] = {corners[(4 - k) % 4], corners[3 - k]};
            orvel_cad_edge *edge = nullptr;
            edges[k].add_to(face, k + 1, k + 1, (k + 1) % 4 + 1);
            orvel_cad_face_get_edge(face, k + 1, &edge);
            orvel_cad_edge_set_orientation(edge, 1);
        }
        on.set("global_physical_size", "0.5");
        const int status = on.compute();
        if (fails) {
            EXPECT_EQ(on.mesh(), nullptr) << status << on.said;
            continue;
        }
        std::string faults;
        ASSERT_EQ(status, 0) << on.said;
        EXPECT_GT(measure_mesh(on.mesh(), nullptr, faults).area, 100);
    }
}

// A shift by 1 along z that fails once.
struct unreliable_shift {
    int calls_left = 0;

    static int apply(const double in[3], double out[3], void *data)
    {
        std::copy_n(in, 3, out);
        out[2] += 1;
        return static_cast<unreliable_shift *>(data)->calls_left-- == 0 ? 7 : 0;
    }
};

TEST(failing_callbacks, cost_a_periodicity_at_most)
{
    const int32_t below = 1, above = 2;
    unreliable_shift shift;
    session_on_model on(model_box, {.callbacks = true});
    orvel_cad_add_face_multiple_periodicity_with_transformation_function(on.model->cad, &below, 1, &above, 1,
                                                                         unreliable_shift::apply, &shift);
    on.set("global_physical_size", "0.2r");
    int lost = 0;
    for (int n = 0; n < 30; n++) {
        shift.calls_left = n;
        on.said.clear();
        const int status = on.compute();
        EXPECT_EQ(status, on.said.find("Face periodicity #1 cannot be respected") != std::string::npos) << n;
        EXPECT_EQ(check_mesh(on.mesh(), *on.model, 1e-9), "") << n;
        lost += status;
    }
    EXPECT_GT(lost, 0);
}

// ---- Interruptions ----

struct interruption {
    int polls = 0, stop_at = 0; // 0 for never; the wish is told once

    static int poll(int32_t *stop, void *data)
    {
        interruption &self = *static_cast<interruption *>(data);
        return *stop = ++self.polls == self.stop_at, 0;
    }
};

TEST(interruption, ends_a_call_at_any_moment)
{
    interruption wish;
    session_on_model on(model_drilled_box, {.callbacks = true});
    orvel_veldra_set_interrupt_callback(on.session, interruption::poll, &wish);
    on.set("max_number_of_threads", "1");
    on.set("global_physical_size", "0.15r");
    on.set("volume_gradation", "1.5");
    ASSERT_EQ(on.compute(), 0) << on.said;
    const std::vector<double> whole = mesh_numbers(on.mesh());
    const int polls = wish.polls;
    int stopped = 0;
    for (int n = 1; n <= polls; n++) {
        wish = {0, n};
        on.said = "";
        const int status = on.compute();
        EXPECT_EQ(on.said, "") << "he knows that he stopped it";
        stopped += status == -1;
        EXPECT_TRUE(status == -1 || status == 0) << status; // 0: only crossing elements were left to be corrected
        EXPECT_EQ(on.mesh() != nullptr, status == 0);
        EXPECT_LE(wish.polls, n + (status == 0 ? polls : 3)) << "went on";
    }
    EXPECT_GT(stopped, 0.8 * polls);
    wish = {};
    ASSERT_EQ(on.compute(), 0) << on.said;
    EXPECT_EQ(mesh_numbers(on.mesh()) == whole, true);
}

// A single large face asks as well.
TEST(interruption, reaches_into_a_face)
{
    interruption wish;
    session_on_model on(model_square, {.callbacks = true});
    orvel_veldra_set_interrupt_callback(on.session, interruption::poll, &wish);
    on.set("global_physical_size", "0.006r");
    ASSERT_EQ(on.compute(), 0) << on.said;
    EXPECT_GT(wish.polls, 100);
    wish = {0, 60};
    EXPECT_EQ(on.compute(), -1);
    EXPECT_EQ(on.mesh(), nullptr);
}

// ---- Threads ----

static thread_local bool is_set_up = false; // as some CAD kernels want to be on each thread

TEST(threads, are_set_up_before_they_ask_the_cad)
{
    static std::atomic<int> unprepared;
    const session_on_model::maker many_faces = [](orvel_context *context, const model_options &options) {
        return model_divided_box(context, 4, 4, 2, options);
    };
    for (const auto &[make, size] : // each stage has work for several threads, by its elements or by its faces
         {std::pair{session_on_model::maker(model_drilled_box), "0.008r"},
          {model_periodic_box, "0.008r"},
          {many_faces, "0.05r"}}) {
        session_on_model on(make, {.callbacks = true});
        for (model_surface &surface : on.model->surfaces)
            surface.is_missing = [](const vec2 &) { return unprepared += !is_set_up, false; };
        orvel_cad_set_thread_safety(on.model->cad, 1);
        orvel_veldra_set_start_thread_callback(
            on.session, [](void *) { return is_set_up = true, 0; }, nullptr);
        on.set("max_number_of_threads", "4");
        on.set("global_physical_size", size);
        on.set("geometric_size_mode", "global"); // by the surfaces, which are looked at for it
        is_set_up = true;
        EXPECT_EQ(on.compute(), 0) << on.said;
        EXPECT_EQ(unprepared, 0) << on.model->name;
    }
}

// Setting up a thread may take a CAD kernel longer than a small mesh takes.
TEST(threads, are_no_more_than_there_is_work_for)
{
    static std::atomic<int> started;
    session_on_model on(model_sheets);
    orvel_cad_set_thread_safety(on.model->cad, 1);
    orvel_veldra_set_start_thread_callback(
        on.session, [](void *) { return started++, 0; }, nullptr);
    on.set("max_number_of_threads", "64");
    on.set("global_physical_size", "0.05r");
    EXPECT_EQ(on.compute(), 0) << on.said;
    EXPECT_LE(started, 2);
}

TEST(threads, may_be_any_number)
{
    std::vector<double> alone;
    for (const char *threads : {"1", "0", "-1", "64", "1073741824", "-2147483648"}) {
        session_on_model on(model_drilled_box);
        orvel_cad_set_thread_safety(on.model->cad, 1);
        on.set("max_number_of_threads", threads);
        on.set("global_physical_size", "0.1r");
        on.set("use_volume_proximity", "yes");
        ASSERT_EQ(on.compute(), 0) << on.said;
        const std::vector<double> numbers = mesh_numbers(on.mesh());
        EXPECT_EQ(alone.empty() || numbers == alone, true) << threads;
        alone = numbers;
    }
}

// The function in space of an edge that runs beside its face, which there is much to say about.
struct curve_beside_face {
    orvel_cad_face *face;
    orvel_cad_edge *edge;

    static int at(double t, double *xyz, void *data)
    {
        const auto &c = *static_cast<curve_beside_face *>(data);
        double uv[2];
        orvel_cad_edge_curve(c.edge, t, uv, nullptr, nullptr);
        orvel_cad_face_surface(c.face, uv, xyz, nullptr, nullptr, nullptr, nullptr, nullptr);
        for (int k = 0; k < 3; k++)
            xyz[k] += 0.02;
        return 0;
    }
};

TEST(threads, do_not_change_the_order_of_messages)
{
    std::string said[2];
    for (const bool alone : {true, false}) {
        std::deque<curve_beside_face> curves;
        session_on_model on([](orvel_context *c, const model_options &o) { return model_divided_box(c, 4, 4, 2, o); },
                            {.callbacks = true});
        for (int32_t f = 1; f <= 64; f++)
            for (int32_t e = 1; e <= 4; e++) {
                curve_beside_face &c = curves.emplace_back();
                ASSERT_EQ(orvel_cad_get_face(on.model->cad, f, &c.face), 0);
                ASSERT_EQ(orvel_cad_face_get_edge(c.face, e, &c.edge), 0);
                orvel_cad_edge_set_curve3d(c.edge, curve_beside_face::at, &c);
            }
        orvel_cad_set_thread_safety(on.model->cad, 1);
        on.set("max_number_of_threads", alone ? "1" : "8");
        (void)on.compute();
        said[alone] = on.said;
    }
    EXPECT_NE(said[1], "");
    EXPECT_EQ(said[0] == said[1], true);
}

// ---- Sessions side by side ----

TEST(sessions, within_a_callback_are_heard_at_once)
{
    static std::thread::id caller;
    static std::atomic<int> calls, heard;
    caller = std::this_thread::get_id();
    session_on_model on(model_box);
    orvel_cad_set_thread_safety(on.model->cad, 1);
    on.set("physical_size_mode", "local");
    on.set_sizes(sizemap::in_space, [](const double *, double *size, void *) {
        *size = 0.1;
        if (std::this_thread::get_id() == caller || calls++ > 0)
            return 0;
        session_on_model inner(model_box);
        inner.set("global_physical_size", "10"); // more than max_size, as a message says
        heard += inner.compute() == 0 && inner.said != "";
        return 0;
    });
    EXPECT_EQ(on.compute(), 0);
    EXPECT_GT(calls, 0);
    EXPECT_EQ(heard, 1);
}

TEST(sessions, on_two_threads_give_the_meshes_that_they_give_alone)
{
    session_on_model on(model_drilled_box, {.callbacks = true}); // both on its CAD and context
    orvel_cad_set_thread_safety(on.model->cad, 1);
    const auto mesh_with = [&](const char *elements, std::vector<double> &numbers) {
        orvel_veldra_session *session = orvel_veldra_session_new(on.context);
        orvel_veldra_set_message_callback(
            session, [](orvel_message *, void *) { return 0; }, nullptr);
        orvel_veldra_set_cad(session, on.model->cad);
        orvel_veldra_set_param(session, "global_physical_size", "0.1r");
        orvel_veldra_set_param(session, "element_generation", elements);
        orvel_mesh *mesh = nullptr;
        if (orvel_veldra_compute_mesh(session) == 0 && orvel_veldra_get_mesh(session, &mesh) == 0)
            numbers = mesh_numbers(mesh);
        orvel_veldra_session_delete(session);
    };
    std::vector<double> alone[2], together[2];
    mesh_with("triangle", alone[0]);
    mesh_with("full_quad", alone[1]);
    std::thread other(mesh_with, "full_quad", std::ref(together[1]));
    mesh_with("triangle", together[0]);
    other.join();
    for (int k = 0; k < 2; k++) {
        EXPECT_FALSE(alone[k].empty());
        EXPECT_EQ(together[k] == alone[k], true);
    }
}

TEST(disturbances, callbacks_cannot_pull_the_session_from_under_its_run)
{
    session_on_model on(model_box);
    on.set("global_physical_size", "0.1r");
    on.set("updatable_meshing_mode", "yes");
    const auto meddle = [](int32_t *stop, void *data) {
        auto *session = static_cast<orvel_veldra_session *>(data);
        *stop = orvel_veldra_compute_mesh(session) != -1 || orvel_veldra_update_mesh(session, 0) != -1;
        orvel_veldra_session_delete(session);
        return 0;
    };
    ASSERT_EQ(orvel_veldra_set_interrupt_callback(on.session, meddle, on.session), 0);
    ASSERT_EQ(on.compute(), 0);
    std::string faults;
    EXPECT_NEAR(measure_mesh(on.mesh(), on.model.get(), faults).area, 6, 1e-6);
    EXPECT_EQ(faults, "");
    EXPECT_NE(on.said.find("The session is meshing"), std::string::npos);

    // Also whoever hears that.
    const auto call_again = [](orvel_message *, void *data) {
        return orvel_veldra_compute_mesh(static_cast<orvel_veldra_session *>(data));
    };
    ASSERT_EQ(orvel_veldra_set_message_callback(on.session, call_again, on.session), 0);
    on.set("verbose", "1");
    ASSERT_EQ(on.compute(), 0);
    EXPECT_GT(on.vertex_count(), 100);

    // Also a worker that ends.
    static std::atomic<int> calls, accepted;
    const auto update_once = [](void *data) {
        if (calls++ == 0)
            accepted += orvel_veldra_update_mesh(static_cast<orvel_veldra_session *>(data), 0) != -1;
        return 0;
    };
    orvel_cad_set_thread_safety(on.model->cad, 1);
    orvel_veldra_set_stop_thread_callback(on.session, update_once, on.session);
    ASSERT_EQ(on.compute(), 0);
    EXPECT_GT(calls, 0);
    EXPECT_EQ(accepted, 0);
}
