// The surface stage on whole models: the same mesh whatever the number of threads, faces that fail alone,
// interruptions.

#include "run/run.h"

#include "facemesh/patch_mesher.h"
#include "run/segment_trial.h"
#include "support/allocation.h"
#include "support/flat_face.h"
#include "support/model_run.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <thread>

namespace
{

// The tests recognise messages by number, because the texts may name faces.
constexpr int face_not_meshed = 3008001;
constexpr int no_full_quads = 3005322;

// Each test gets a context of its own. Models and runs are locals of the test body, so they are
// gone before the destructor deletes the context they were made with.
struct surface_stage : testing::Test {
    orvel_context *context = orvel_context_new();
    ~surface_stage() override { orvel_context_delete(context); }
};

// What a run left: coordinates, then the points of all elements.
std::vector<double> result(const dcm &model)
{
    std::vector<double> values;
    for (int i = 0; i < model.point_count(); i++) {
        const vec3 &p = model.xyz[i];
        // The size is part of the result, so two runs that agree in place but differ in the metric
        // of a point count as different.
        values.insert(values.end(), {p.x, p.y, p.z, static_cast<double>(model.boundary_sizes[i].size())});
    }
    // Element corners are numbered from 1 within their face, and face.points translates them to
    // points of the model. Comparing model points also reveals a different numbering between runs.
    // The kind of an element is its number of corners.
    for (const dcm_face &face : model.faces)
        for (int i = 0; i < face.mesh->face_element_count; i++)
            for (int k = 0; k < face.mesh->elements[i].kind; k++)
                values.push_back(face.points[face.mesh->elements[i].vertices[k] - 1]);
    return values;
}

// The upper half of a disc of radius 1: its arc is edge 1, its straight side edge 2.
cad_model_ptr model_half_disc(orvel_context *context, const model_options &)
{
    // The arc goes from point 1 at (1, 0) to point 2 at (-1, 0), and the line leads back, so both
    // edges have the same two ends.
    return flat_model(context, {flat_arc(1, 1, 2, 1, 0, M_PI), flat_line(2, 2, 1, {-1, 0}, {1, 0})});
}

} // namespace

TEST_F(surface_stage, any_number_of_threads_gives_the_same_mesh)
{
    for (const auto make : {model_drilled_box, model_sphere, model_periodic_box}) {
        const cad_model_ptr cad = make(context, {});
        std::vector<double> first;
        // The run with one thread supplies the reference. Four threads run twice, because the
        // order in which workers finish may change from one run to the next.
        for (const int threads : {1, 4, 4}) {
            model_run at(context, *cad, {.size = 0.06, .threads = threads});
            ASSERT_EQ(at.set_up(), 0);
            ASSERT_EQ(pass_loop_run(at.run), 0);
            EXPECT_EQ(at.stopped, at.started);
            if (first.empty())
                first = result(*at.run.model);
            // The comparison is exact, without a tolerance: even a different order of additions
            // would show. Comparing inside EXPECT_TRUE keeps whole coordinate lists out of a
            // failure message.
            EXPECT_TRUE(first == result(*at.run.model)) << threads;
            for (const aniso_metric &size : at.run.model->boundary_sizes)
                EXPECT_GT(size.size(), 0);
            EXPECT_EQ(at.check(0.05, 0.01 * cad->diagonal), "");
        }
    }
}

// The line mesher asks where rounding leaves open whether two segments cross.
TEST_F(surface_stage, two_segments_fit_into_one_mesh_unless_they_cross)
{
    const cad_model_ptr cad = model_square(context, {});
    line_mesher mesher;
    mesher.context = context;
    // The first two ends belong to one segment, the last two to the other. In the last two cases
    // the second segment starts 1e-13 above or below the first, and that sign alone decides.
    const struct {
        vec2 ends[4];
        bool fit;
    } cases[] = {{{{0, 0}, {1, 0}, {0, 1}, {1, 1}}, true},
                 {{{0, 0}, {1, 1}, {0, 1}, {1, 0}}, false},
                 {{{0, 0}, {1, 0}, {0.5, 1e-13}, {0.5, 1}}, true},
                 {{{0, 0}, {1, 0}, {0.5, -1e-13}, {0.5, 1}}, false}};
    for (const auto &c : cases) {
        line_mesh_trial trial;
        trial.vertex_count = 4;
        // Segment 0 gets the vertices 0 and 1, segment 1 gets 2 and 3, in the order of the ends in
        // the table.
        for (int k = 0; k < 4; k++)
            trial.segments[k / 2][k % 2] = k;
        ASSERT_EQ(orvel_cad_get_face(cad->cad, 1, &trial.face), 0);
        for (int i = 0; i < 4; i++) {
            trial.uv[i] = c.ends[i];
            trial.xyz[i] = {c.ends[i].x, c.ends[i].y, 0};
        }
        // Starting from the wrong answer makes the test fail if the call returns 0 without setting
        // the result.
        bool fit = !c.fit;
        ASSERT_EQ(line_mesh_segments_separable(mesher, trial, fit), 0);
        EXPECT_EQ(fit, c.fit) << &c - cases;
    }
}

TEST_F(surface_stage, a_face_that_cannot_be_meshed_costs_no_other)
{
    const cad_model_ptr cad = model_crossed(context);
    orvel_cad_face *crossed = nullptr;
    ASSERT_EQ(orvel_cad_get_face(cad->cad, 6, &crossed), 0);
    // The face gets two original ids in place of those it had, so a single failure must be
    // reported once for each of them, in the order they were added.
    ASSERT_EQ(orvel_cad_face_reset_original_id(crossed), 0);
    ASSERT_EQ(orvel_cad_face_add_original_id(crossed, 71), 0);
    ASSERT_EQ(orvel_cad_face_add_original_id(crossed, 72), 0);
    for (const int threads : {1, 4}) {
        model_run at(context, *cad, {.size = 0.05, .threads = threads});
        ASSERT_EQ(at.set_up(), 0);
        // 1 means that the run went to its end with faces missing. An interruption gives -1
        // instead, and a complete mesh gives 0.
        EXPECT_EQ(pass_loop_run(at.run), 1);
        std::vector<int> ids;
        for (const run_message &message : at.messages)
            if (message.number == face_not_meshed)
                ids.push_back(message.id);
        EXPECT_EQ(ids, (std::vector<int>{71, 72}));
        // Both directions are checked: face 6 must be empty, and each other face must have
        // elements.
        for (const dcm_face &face : at.run.model->faces)
            EXPECT_EQ(face.mesh->face_element_count > 0, face.id != 6) << face.id;
    }
}

TEST_F(surface_stage, every_face_takes_its_step_of_the_progress)
{
    const cad_model_ptr cad = model_tiles(context, 3);
    for (const int threads : {1, 4}) {
        model_run at(context, *cad, {.size = 1, .threads = threads, .gradation = 1.3, .verbose = 1});
        ASSERT_EQ(at.set_up(), 0);
        dcm_edge &edge = at.run.model->faces[4].edges[0]; // its ends are one place: no mesher gets that face
        edge.uv_extremities[1] = edge.uv_extremities[0];
        EXPECT_EQ(pass_loop_run(at.run), 1);
        EXPECT_EQ(at.count(face_not_meshed), 1);
        // Three by three tiles make nine steps. The face that never reaches a mesher must still
        // take its own, or the progress would end at 8.
        EXPECT_EQ(at.run.progress_done, 9);
    }
}

// Face 2 corresponds to face 1 only through face 3, which comes later.
TEST_F(surface_stage, periodic_faces_are_copied_from_a_declared_partner)
{
    const cad_model_ptr cad = model_tiles(context, 3);
    struct side {
        int curve, ends[2];
    };
    // Of face c in the first row: below, above, left, right. Below it lie the points 1 to 4, above it 5 to 8.
    const auto sides = [](int c) {
        // For c = 1 this gives curve 1 from point 1 to 2, curve 4 from 5 to 6, curve 13 from 1 to
        // 5 and curve 14 from 2 to 6. Sides with the same index correspond, and both run the same
        // way, hence the orientation 1 below.
        return std::vector<side>{
            {c, {c, c + 1}}, {c + 3, {c + 4, c + 5}}, {c + 12, {c, c + 4}}, {c + 13, {c + 1, c + 5}}};
    };
    // The chain is 1 to 3, then 3 to 2. Going through the faces by number, face 2 comes up before
    // the face that links it to face 1.
    for (const auto &[a, b] : {std::pair{1, 3}, {3, 2}}) {
        ASSERT_EQ(orvel_cad_add_face_periodicity(cad->cad, a, b), 0);
        for (size_t k = 0; k < 4; k++) {
            const side from = sides(a)[k], to = sides(b)[k];
            ASSERT_EQ(orvel_cad_add_edge_periodicity(cad->cad, a, from.curve, b, to.curve, 1), 0);
            for (int end = 0; end < 2; end++)
                ASSERT_EQ(orvel_cad_add_point_periodicity(cad->cad, from.curve, from.ends[end], to.curve, to.ends[end]),
                          0);
        }
    }
    model_run at(context, *cad, {.size = 0.05, .threads = 4});
    ASSERT_EQ(at.set_up(), 0);
    ASSERT_EQ(pass_loop_run(at.run), 0);
    const dcm &model = *at.run.model;
    const auto place = [&](int face, int element, int corner) {
        const dcm_face &f = model.faces[face];
        return model.xyz[f.points[f.mesh->elements[element].vertices[corner] - 1]];
    };
    for (const int face : {1, 2}) {
        ASSERT_EQ(model.faces[face].mesh->face_element_count, model.faces[0].mesh->face_element_count);
        // Elements and corners are compared index by index, so the copy must keep their order too.
        // The tiles are 1 wide, so the face at index 2 lies 2 further along x.
        for (int i = 0; i < model.faces[0].mesh->face_element_count; i++)
            for (int k = 0; k < 3; k++)
                EXPECT_LT(length(place(face, i, k) - place(0, i, k) - vec3{1.0 * face, 0, 0}), 1e-5);
    }
}

TEST_F(surface_stage, a_failed_face_fails_its_periodic_partners)
{
    const cad_model_ptr cad = model_crossed(context);
    orvel_cad_face *crossed = nullptr;
    ASSERT_EQ(orvel_cad_get_face(cad->cad, 6, &crossed), 0);
    orvel_cad_face *twin = orvel_cad_face_clone(crossed);
    // Face 6 is already in the model, so the clone needs another id before it is attached.
    ASSERT_EQ(orvel_cad_face_set_id(twin, 7), 0);
    ASSERT_EQ(orvel_cad_face_attach(twin, cad->cad), 0);
    ASSERT_EQ(orvel_cad_add_face_periodicity(cad->cad, 6, 7), 0);
    model_run at(context, *cad, {.size = 0.05});
    ASSERT_EQ(at.set_up(), 0);
    EXPECT_EQ(pass_loop_run(at.run), 1);
    // The pair yields this message once, not once for each face.
    EXPECT_EQ(at.count(face_not_meshed), 1);
    const auto told = [&](const char *text) {
        return std::count_if(at.messages.begin(), at.messages.end(), [&](auto &m) { return m.text == text; });
    };
    EXPECT_EQ(told("Periodic patch 6 not meshed\n"), 1); // a clone keeps the id that the caller knows
}

// How often the sizes of a run were asked for. The wish to stop comes some polls after the workers began: how many
// there are before depends on the time that the lines take. From a number on the workers wait for it, however slow the
// thread is that polls.
struct counted_questions {
    model_run &at;
    int stop_after, patience; // 0 for no wish
    // Several workers may ask at the same moment. The exchange returns the old value, so exactly
    // one of them sees false and sets the poll at which to stop.
    std::atomic<bool> begun = false;
    std::atomic<int> asked = 0;
    // Initialised where the struct is made, hence on the thread that starts the run and polls.
    const std::thread::id polling = std::this_thread::get_id(); // must not wait for itself

    static int answer(const double *, double *size, void *data)
    {
        counted_questions &self = *static_cast<counted_questions *>(data);
        const bool is_worker = std::this_thread::get_id() != self.polling;
        // The order of the conditions matters: a question from the polling thread must not use up
        // the flag, or the countdown would start before any worker is busy.
        if (is_worker && self.stop_after > 0 && !self.begun.exchange(true))
            self.at.stop_at_poll = self.at.polls + self.stop_after;
        // The increment comes first, so questions of the polling thread are counted as well,
        // though it never waits. A worker beyond its patience yields until the stop poll is
        // reached; with no such poll ahead it goes straight on.
        if (++self.asked > self.patience && is_worker)
            while (self.at.polls < self.at.stop_at_poll)
                std::this_thread::yield();
        *size = 0.1;
        return 0;
    }
};

TEST_F(surface_stage, an_interruption_drops_the_queued_faces)
{
    constexpr int n = 14;
    const cad_model_ptr cad = model_tiles(context, n);
    const auto run = [&](int stop_after, int patience, int &status) {
        model_run at(context, *cad, {.size = 0.01, .threads = 4});
        // The struct refers to the run and the run holds a pointer to the struct, so both have to
        // live until the workers are done.
        counted_questions questions{at, stop_after, patience};
        at.run.params.physical_mode = size_mode_local;
        at.run.params.sizes.xyz_size.call = counted_questions::answer;
        at.run.params.sizes.xyz_size.data = &questions;
        {
            // The inner block ends the workers before the counters are read. Otherwise they could
            // still be waiting, and the number stopped would fall short of the number started.
            const kept_workers workers; // for all stages, as in a compute call
            EXPECT_EQ(at.set_up(), 0);
            status = pass_loop_run(at.run);
        }
        // Four for the set-up and the pass together: the stages share the workers rather than
        // starting four each.
        EXPECT_EQ(at.started, 4);
        EXPECT_EQ(at.stopped, 4);
        return questions.asked.load();
    };
    int status = 0;
    const int whole = run(0, 0, status);
    EXPECT_EQ(status, 0);
    // The workers may ask a third of the questions of a full run, then they wait for the stop.
    // What comes on top belongs to faces already begun, so the total has to stay below half.
    const int part = run(3, whole / 3, status); // three faces came back
    EXPECT_EQ(status, -1);
    EXPECT_LT(part, 0.5 * whole);
}

// The system may have no more threads to give than there are already.
TEST_F(surface_stage, does_with_the_workers_that_can_be_had)
{
    const cad_model_ptr cad = model_tiles(context, 5);
    model_run at(context, *cad, {.size = 0.05, .threads = 4});
    ASSERT_EQ(at.set_up(), 0);
    const kept_workers workers;
    {
        // One worker is started while the system still grants threads. The kept workers hold the
        // pool beyond this block, so the run finds it there.
        const step_workers one(at.run.on_thread);
        ASSERT_TRUE(one.pool);
        ASSERT_EQ(thread_pool_grow(*one.pool, 1), 0);
    }
    pthread_attr_t usual, endless_stack;
    ASSERT_EQ(pthread_getattr_default_np(&usual), 0);
    ASSERT_EQ(pthread_getattr_default_np(&endless_stack), 0);
    // A stack of 2 to the power of 50 bytes cannot be mapped, so creating a thread with the
    // default attributes fails from here on.
    ASSERT_EQ(pthread_attr_setstacksize(&endless_stack, size_t{1} << 50), 0);
    ASSERT_EQ(pthread_setattr_default_np(&endless_stack), 0);
    // The status is only stored here. An assertion that returned now would leave the huge default
    // stack in force for the tests that follow.
    const int status = pass_loop_run(at.run);
    ASSERT_EQ(pthread_setattr_default_np(&usual), 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(at.started, 1);
    EXPECT_EQ(at.check(0.05, 0.01 * cad->diagonal), "");
}

TEST_F(surface_stage, interruptions_at_any_poll_end_cleanly)
{
    const cad_model_ptr cad = model_tiles(context, 5);
    uint32_t state = 1;
    for (int i = 0; i < 30; i++) {
        // The unsigned state wraps by definition, and the fixed seed repeats the same 30 stops.
        // The first state is 1015568748, which gives 15496 after the shift, and so poll 47.
        state = state * 1664525 + 1013904223;
        model_run at(context, *cad, {.size = 0.05, .threads = 4});
        ASSERT_EQ(at.set_up(), 0);
        // Set only after the set-up has succeeded, so that the wish falls into the pass. The range
        // is 1 to 50.
        at.stop_at_poll = 1 + static_cast<int>(state >> 16) % 50;
        EXPECT_EQ(pass_loop_run(at.run), -1);
        EXPECT_EQ(at.started, at.stopped);
    }
}

TEST_F(surface_stage, an_imposed_face_is_one_element)
{
    const double coarse = 1, fine = 0.1; // the sides of the element stay whole all the same
    for (const bool reversed : {false, true})
        for (const auto &[threads, size] : {std::pair{1, coarse}, {1, fine}, {4, fine}}) {
            const cad_model_ptr cad = model_tiles(context, 2, {.reversed = reversed});
            orvel_cad_face *imposed = nullptr;
            ASSERT_EQ(orvel_cad_get_face(cad->cad, 2, &imposed), 0);
            ASSERT_EQ(orvel_cad_face_impose_discrete_geometry(imposed), 0);
            model_run at(context, *cad, {.size = size, .threads = threads});
            ASSERT_EQ(at.set_up(), 0);
            ASSERT_EQ(pass_loop_run(at.run), 0);
            // Even size 0.1, a tenth of a side, must not divide the imposed face, which is face 2
            // at index 1.
            ASSERT_EQ(at.run.model->faces[1].mesh->face_element_count, 1);
            EXPECT_EQ(at.check(1e-12), "");
        }
}

// Of two faces that ask for full quadrangles, the one with an odd side gets triangles too, and sizes for single
// quadrangles.
TEST_F(surface_stage, an_odd_edge_forbids_full_quadrangles)
{
    const cad_model_ptr cad = model_square(context);
    for (const int segments : {4, 3}) {
        model_run at(context, *cad, {.size = 1 / std::sqrt(2.0) / segments});
        ASSERT_EQ(at.set_up(), 0);
        at.run.params.max_size = 100;
        dcm &model = *at.run.model;
        dcm_face &face = model.faces[0];
        at.run.resilient_mode = 1;
        ASSERT_EQ(pass_loop_run(at.run), 0);
        ASSERT_EQ(face.edges[0].discretization.points.count, segments + 1);

        // The lines were meshed with the earlier code. Full quadrangles are asked for only now, so
        // the segment count stays 4 or 3 as the loop chose it, and the steps of the surface mesher
        // are called by hand.
        format_text(at.run.element_code, "q1.1");
        // The starting value is the opposite of the expected outcome in both cases, so the
        // parameters must really be decided anew.
        face.elements = segments == 4 ? wanted_elements::mostly_quadrangles // left by a run before
                                      : wanted_elements::quadrangles;
        at.run.pass = 1;
        // Drops what the complete run reported, so that the count below covers only the direct
        // calls.
        at.messages.clear();
        face_mesher mesher;
        ASSERT_EQ(mesher.make(context), 0);
        ASSERT_EQ(surface_mesher_prepare_face(face), 0);
        // The four edges form a ring in which each corner is counted once: 16 vertices for 4
        // segments, 12 for 3.
        EXPECT_EQ(face.mesh->vertex_count, 4 * segments);
        ASSERT_EQ(surface_mesher_set_face_params(face, *mesher.mesher), 0);
        const bool full = segments == 4;
        EXPECT_EQ(at.count(no_full_quads), full ? 0 : 1);
        EXPECT_STREQ(mesher.mesher->element_generation, full ? "full_quad" : "quad_dominant");
        const double size = at.run.params.physical_size;
        const patch_mesher_boundary &boundary = *mesher.mesher->boundary;
        for (int i = 1; i <= boundary.vertex_count; i++) {
            // With 4 segments the size is about 0.177 and the mesher is given 0.354, because full
            // quadrangles start from a coarser boundary. The wanted sizes of the face keep the
            // single value. Boundary arrays start at 1, the wanted sizes at 0.
            EXPECT_FLOAT_EQ(boundary.sizes[i].size(), static_cast<float>(full ? 2 * size : size));
            EXPECT_FLOAT_EQ(face.mesh->wanted[i - 1].size(), static_cast<float>(size));
        }
        // Every segment once, head to tail round the face.
        std::vector<int> uses(static_cast<size_t>(boundary.vertex_count) + 1);
        // In a closed ring each vertex ends one segment and begins another, which makes two uses.
        // A gap would leave 1, a segment entered twice would give 3.
        for (int i = 1; i <= boundary.edge_count; i++)
            for (const int v : boundary.edges[i].vertices)
                uses[static_cast<size_t>(v)]++;
        for (int v = 1; v <= boundary.vertex_count; v++)
            EXPECT_EQ(uses[static_cast<size_t>(v)], 2);
    }
}

// Halving the boundary must leave something to mesh: the disc has one closed edge, the half disc two edges between the
// same points.
TEST_F(surface_stage, too_few_segments_forbid_full_quadrangles)
{
    // Halved, the disc keeps 2 of 4 or 3 of 6 segments, and the half disc 1 + 1 or 2 + 1. Three is
    // the least that encloses an area.
    const struct {
        cad_model_ptr (*make)(orvel_context *, const model_options &);
        int segments[2]; // of the edges
        bool full;
    } cases[] = {{model_disc, {4}, false},
                 {model_disc, {6}, true},
                 {model_half_disc, {2, 2}, false},
                 {model_half_disc, {4, 2}, true}};
    // Static, because a lambda that becomes a plain function pointer cannot capture a local array.
    static int points[2]; // to require; those of a closed edge are as many as its segments
    for (const auto &c : cases) {
        const cad_model_ptr cad = c.make(context, {});
        // An open edge of 4 segments needs 5 points, while a closed one of 4 needs 4. The
        // comparison adds the 1 for the half disc.
        for (int k = 0; k < 2; k++)
            points[k] = c.segments[k] + (c.make == model_half_disc);
        model_run at(context, *cad, {.size = 0.5, .code = "q1.1"});
        at.run.params.physical_mode = size_mode_local;
        at.run.params.sizes.edge_count.call = [](int32_t id, int32_t *count, void *) {
            *count = points[id - 1];
            return 0;
        };
        ASSERT_EQ(at.set_up(), 0);
        EXPECT_EQ(pass_loop_run(at.run), 0);
        const dcm_face &face = at.run.model->faces[0];
        // The stored points number one more than the segments on the closed edge as well, unlike
        // the number requested.
        for (int k = 0; k < face.edges.count; k++)
            ASSERT_EQ(face.edges[k].discretization.points.count, c.segments[k] + 1);
        EXPECT_EQ(at.count(no_full_quads), !c.full);
        EXPECT_GT(face.mesh->face_element_count, 0);
        // The condition on the case skips the loop where triangles are allowed.
        for (int i = 0; c.full && i < face.mesh->face_element_count; i++)
            EXPECT_EQ(face.mesh->elements[i].kind, 4);
    }
}

TEST_F(surface_stage, a_face_with_an_odd_edge_is_as_dense_as_with_single_quadrangles)
{
    const cad_model_ptr cad = model_square(context);
    int elements[2];
    for (const char *code : {"q1.0", "q1.1"}) {
        const bool full = std::strcmp(code, "q1.1") == 0;
        model_run at(context, *cad, {.size = 0.05, .code = code});
        at.run.params.physical_mode = size_mode_local;
        at.run.params.sizes.face_size.call = [](int32_t, const double *, double *size, void *) {
            *size = 0.7;
            return 0;
        };
        // Edge 1 asks for 14 points, hence 13 segments, an odd number that cannot be halved. The
        // other edges return 0 and make no such request.
        at.run.params.sizes.edge_count.call = [](int32_t id, int32_t *count, void *) {
            *count = id == 1 ? 14 : 0;
            return 0;
        };
        ASSERT_EQ(at.set_up(), 0);
        ASSERT_EQ(pass_loop_run(at.run), 0);
        const dcm_face &face = at.run.model->faces[0];
        // Makes sure that the case is the intended one: an even number of points means an odd
        // number of segments.
        ASSERT_EQ(face.edges[0].discretization.points.count % 2, 0);
        EXPECT_EQ(at.count(no_full_quads), full);
        elements[full] = face.mesh->face_element_count;
    }
    // Index 1 holds the count for the code that asks for full quadrangles. If the doubled sizes
    // stayed in force after the fallback, it would drop far below the 20 percent allowed here.
    EXPECT_NEAR(elements[1], elements[0], 0.2 * elements[0]);
}

TEST_F(surface_stage, survives_any_failed_allocation)
{
    // The model is built outside the repeated part, so its own allocations are not made to fail.
    // One tile with a coarse size keeps the number of repetitions small.
    const cad_model_ptr cad = model_tiles(context, 1);
    // The second round has two threads, so that failures also strike while workers are in use.
    for (const int threads : {1, 2})
        every_allocation_fails_in_turn([&] {
            // Each attempt builds a new run, so nothing left by the previous failure can influence
            // it.
            model_run at(context, *cad, {.size = 0.5, .threads = threads});
            TRY(at.set_up());
            return pass_loop_run(at.run);
        });
}
