// Compute and update calls: what they refuse, what they keep, and what remains after a failure.
#include "session_on_model.h"
#include "support/flat_face.h"

#include <atomic>
#include <set>

// Meshes small models under chosen options and judges the result by vertex counts, by check_mesh,
// by the messages in `said` or by the exact numbers of the mesh. The first part is about compute
// calls, the second about updates. An update needs a mesh that was computed with
// updatable_meshing_mode on; then orvel_veldra_update_sizemap takes the new sizes and drops the
// mesh, and orvel_veldra_update_mesh makes the next one, which the helper `update` does in this
// order. Several update tests reach the same sizes twice, by a compute call alone and by an
// update, and compare the two meshes.
TEST(compute, needs_a_model)
{
    orvel_context *context = orvel_context_new();
    orvel_context_set_banner(context, 0);
    orvel_veldra_session *session = orvel_veldra_session_new(context);
    EXPECT_EQ(orvel_veldra_compute_mesh(session), -1);
    EXPECT_EQ(orvel_veldra_compute_mesh(nullptr), -1);
    // The session is not deleted by hand, since it goes with its context.
    orvel_context_delete(context);
}

TEST(compute, refuses_a_missing_debug_directory)
{
    session_on_model on(model_square);
    on.set("debug_directory", "/nowhere/at/all");
    on.set("debug", "1");
    // The capture begins just before the call, because the whole output is compared and not
    // searched.
    testing::internal::CaptureStdout();
    EXPECT_EQ(on.compute(), -1);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "ERROR : wrong debug directory\n");
}

TEST(compute, starts_anew_every_time)
{
    session_on_model on(model_box);
    on.set("global_physical_size", "0.1");
    ASSERT_EQ(on.compute(), 0);
    const int fine = on.vertex_count();
    on.set("global_physical_size", "0.5");
    ASSERT_EQ(on.compute(), 0);
    // Sizes five times as large leave about a twenty-fifth of the vertices on a surface, so a
    // tenth is a wide bound.
    EXPECT_LT(on.vertex_count(), fine / 10);
    on.set("global_physical_size", "0.1");
    ASSERT_EQ(on.compute(), 0);
    // The very same count as at first: nothing of the coarse mesh in between has an effect.
    EXPECT_EQ(on.vertex_count(), fine);
    on.set("quadrilateral_equiangle_skew", "95");
    EXPECT_EQ(on.compute(), -1);
    EXPECT_EQ(on.mesh(), nullptr); // no call but the last one counts
}

// The default options are no choice that the next call would have to keep to.
TEST(compute, leaves_the_options_as_they_were)
{
    int counts[2];
    for (const bool used : {false, true}) {
        session_on_model on(model_box);
        if (used) {
            // This call runs while no option is set. Had it stored the defaults as if they were
            // chosen, the second compute call would differ from that of the unused session.
            ASSERT_EQ(on.compute(), 0);
        }
        on.set("geometric_size_mode", "global");
        on.set("metric", "anisotropic");
        ASSERT_EQ(on.compute(), 0);
        counts[used] = on.vertex_count();
    }
    EXPECT_EQ(counts[0], counts[1]);
}

// Elements ten thousand times as long as they are wide are flat only where nobody wants them.
TEST(compute, fills_a_needle_with_needles)
{
    session_on_model on([](orvel_context *context, const model_options &) {
        constexpr double width = 0.001;
        return flat_model(context,
                          {flat_line(1, 1, 2, {0, 0}, {10, 0}), flat_line(2, 2, 3, {10, 0}, {10, width}),
                           flat_line(3, 3, 4, {10, width}, {0, width}), flat_line(4, 4, 1, {0, width}, {0, 0})});
    });
    on.set("metric", "anisotropic");
    on.set("physical_size_mode", "local");
    // Well below the 1e-4 that the metric asks for, so this limit does not change it.
    on.set("min_size", "1e-6");
    on.set_sizes(sizemap::metric_in_space, [](const double *, double *metric, void *) {
        // A metric holds the inverse squares of the sizes, with the diagonal at the places 0, 2
        // and 5. So 1e8 at place 2 is a size of 1e-4 along y, and 1 at place 0 is a size of 1
        // along x.
        std::fill_n(metric, 6, 0);
        metric[0] = metric[5] = 1;
        metric[2] = 1e8;
        return 0;
    });
    ASSERT_EQ(on.compute(), 0);
    // Ten elements of size 1 fit the length of 10, and ten of size 1e-4 the width of 0.001, which
    // makes 11 by 11 vertices.
    EXPECT_NEAR(on.vertex_count(), 11 * 11, 0.2 * 11 * 11);
}

TEST(compute, meshes_around_a_face_that_it_cannot_mesh)
{
    session_on_model on(model_crossed);
    // The answer 1 lies between success and failure: there is a mesh, but a face is missing from
    // it.
    EXPECT_EQ(on.compute(), 1);
    EXPECT_GT(on.vertex_count(), 0);
}

// A sphere has no corners that would hold a coarse mesh: elements larger than its diameter still make a body.
TEST(compute, meshes_a_sphere_however_coarsely)
{
    session_on_model on(model_sphere);
    for (const char *size : {"1", "1.3", "1.7", "2", "5"}) {
        // The limit rises with the size, or it would hold back the coarse sizes that are tested
        // here.
        on.set("max_size", size);
        on.set("global_physical_size", size);
        ASSERT_EQ(on.compute(), 0) << size;
        EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.65, 1e-3), "") << size;
    }
}

TEST(compute, says_that_a_face_vanishes)
{
    session_on_model on(model_sphere);
    on.set("physical_size_mode", "local");
    on.set("max_size", "5");
    // Two points are the ends alone, so the edges get no vertex between them that could hold up
    // the face.
    const auto ends_alone = [](int32_t, int32_t *points, void *) { return *points = 2, 0; };
    on.set_sizes(sizemap::point_counts, ends_alone);
    EXPECT_EQ(on.compute(), 1);
    // The position has to be 0, so this message is the first thing said and not just somewhere in
    // the text.
    EXPECT_EQ(on.said.find("Nothing remains of the face with Id 1: its sizes are too large\n"), 0u) << on.said;
}

// Three elements of that size go round the pipe and would take away a fifth of its surface.
TEST(compute, meshes_a_pipe_as_round)
{
    session_on_model on(model_torus);
    on.set("global_physical_size", "2.1");
    ASSERT_EQ(on.compute(), 0);
    EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.12, 1e-3), "");
}

TEST(compute, meshes_with_the_default_options)
{
    for (const auto make : {model_box, model_capped_cylinder}) {
        session_on_model on(make);
        ASSERT_EQ(on.compute(), 0) << on.said;
        EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.001, 1e-3), "");
        // Nearly all sides measure between half and one and a half hundredths of the diagonal, so
        // the default size is about a hundredth of it.
        EXPECT_GT(lengths_within(on.mesh(), 0.005 * on.model->diagonal, 0.015 * on.model->diagonal), 0.99);
    }
}

// A map comes before a function for the same entities, whichever was given last.
TEST(compute, prefers_a_size_map_to_a_function)
{
    double fine = 0.5, coarse = 2;
    // Reads its answer from the user data, so one function serves for both the fine and the coarse
    // sizes.
    const auto size = [](int32_t, const double *, double *out, void *value) {
        *out = *static_cast<const double *>(value);
        return 0;
    };
    session_on_model on(model_square);
    on.set("physical_size_mode", "local");
    on.set("max_size", "2");
    orvel_veldra_set_sizemap_iso_cad_face(on.session, size, &coarse);
    ASSERT_EQ(on.compute(), 0);
    const int few = on.vertex_count();
    on.set_sizes(sizemap::on_faces, size, &fine);
    // The function is given once more after the map, so that it is the last one given and would
    // win if the order counted.
    orvel_veldra_set_sizemap_iso_cad_face(on.session, size, &coarse);
    ASSERT_EQ(on.compute(), 0);
    // Sizes of 0.5 in place of 2 make many times the vertices; had the function won, the number
    // would have stayed the same.
    EXPECT_GT(on.vertex_count(), 3 * few);
}

TEST(compute, gives_every_face_the_elements_that_its_map_says)
{
    session_on_model on(model_box);
    const auto quadrangles_on_face_1 = [](int32_t face, int32_t *elements, void *) {
        *elements = face == 1 ? 2 : 0;
        return 0;
    };
    orvel_veldra_set_element_generation_map(
        on.session, orvel_element_generation_map_new(on.model->cad, 2, quadrangles_on_face_1, nullptr));
    on.set("element_generation", "local");
    on.set("global_physical_size", "0.25");
    ASSERT_EQ(on.compute(), 0) << on.said;
    EXPECT_EQ(check_mesh(on.mesh(), *on.model, 1e-12), "");
    int32_t triangles = 0, quadrangles = 0, tag = 0;
    orvel_mesh_get_triangle_count(on.mesh(), &triangles);
    orvel_mesh_get_quadrangle_count(on.mesh(), &quadrangles);
    EXPECT_GE(quadrangles, 16);
    // Together the two loops say that face 1 has quadrangles alone and that no other face has any.
    // A tag that cannot be read fails the test as well.
    for (int32_t i = 1; i <= triangles; i++)
        EXPECT_TRUE(orvel_mesh_get_triangle_tag(on.mesh(), i, &tag) == 0 && tag != 1);
    for (int32_t i = 1; i <= quadrangles; i++)
        EXPECT_TRUE(orvel_mesh_get_quadrangle_tag(on.mesh(), i, &tag) == 0 && tag == 1);
}

TEST(compute, keeps_the_points_given_on_an_edge)
{
    session_on_model on(model_square);
    orvel_cad_face *face = nullptr;
    orvel_cad_edge *edge = nullptr; // along y = 0
    orvel_cad_get_face(on.model->cad, 1, &face);
    orvel_cad_face_get_edge(face, 1, &edge);
    orvel_dcad *dcad = orvel_dcad_new(on.model->cad);
    orvel_dcad_edge_discretization *points = nullptr;
    ASSERT_EQ(orvel_dcad_get_edge_discretization(dcad, edge, &points), 0);
    // Parameters along the edge. The uneven steps of 1, 3, 4 and 2 are none that a size of 1 would
    // make by itself.
    const double given[] = {0, 1, 4, 8, 10};
    ASSERT_EQ(orvel_dcad_edge_discretization_set_vertex_count(points, 5), 0);
    // Points are numbered from 1. The two null pointers leave out the coordinates, so the
    // parameter alone places a point.
    for (int i = 0; i < 5; i++)
        ASSERT_EQ(orvel_dcad_edge_discretization_set_vertex_coordinates(points, i + 1, given[i], nullptr, nullptr), 0);
    constexpr int32_t required = 1;
    ASSERT_EQ(orvel_dcad_edge_discretization_set_property(points, required), 0);

    orvel_veldra_session_delete(on.session); // it has its model already
    on.session = orvel_veldra_session_new(on.context);
    ASSERT_EQ(orvel_veldra_set_dcad(on.session, dcad), 0);
    on.set("global_physical_size", "1");
    ASSERT_EQ(on.compute(), 0) << on.said;
    EXPECT_EQ(check_mesh(on.mesh(), *on.model, 1e-12), "");
    std::set<double> places;
    for (int32_t i = 1; i <= on.vertex_count(); i++) {
        vec3 p;
        orvel_mesh_get_vertex_coordinates(on.mesh(), i, p.data());
        // An exact comparison will do, because the edge lies on y = 0.
        if (p.y == 0)
            places.insert(p.x);
    }
    // Equal sets mean that no given point is lost and none is added, though a size of 1 would put
    // further points into the longer steps.
    EXPECT_EQ(places, std::set<double>(given, given + 5));
    orvel_dcad_delete(dcad);
}

// Also where the function of the wire runs ever faster.
TEST(compute, keeps_the_points_given_on_a_wire)
{
    session_on_model on(model_square);
    const auto curve = [](double t, double *xyz, double *, double *, void *) {
        // x grows as the square of t. The height of 1 keeps the wire off the plane of the square,
        // so that z tells its vertices from the others below.
        xyz[0] = t * t, xyz[1] = 0, xyz[2] = 1;
        return 0;
    };
    orvel_cad_wire *wire = orvel_cad_wire_new(on.model->cad, 99, 0, 2, curve, nullptr);
    orvel_dcad *dcad = orvel_dcad_new(on.model->cad);
    orvel_dcad_wire_discretization *points = nullptr;
    ASSERT_EQ(orvel_dcad_get_wire_discretization(dcad, wire, &points), 0);
    const double given[] = {0, 0.3, 0.7, 1.1, 1.55, 2};
    ASSERT_EQ(orvel_dcad_wire_discretization_set_vertex_count(points, 6), 0);
    for (int i = 0; i < 6; i++)
        ASSERT_EQ(orvel_dcad_wire_discretization_set_vertex_coordinates(points, i + 1, given[i], nullptr), 0);
    constexpr int32_t required = 1;
    ASSERT_EQ(orvel_dcad_wire_discretization_set_property(points, required), 0);

    orvel_veldra_session_delete(on.session); // it has its model already
    on.session = orvel_veldra_session_new(on.context);
    ASSERT_EQ(orvel_veldra_set_dcad(on.session, dcad), 0);
    on.set("global_physical_size", "1");
    ASSERT_EQ(on.compute(), 0) << on.said;
    std::set<double> places, expected;
    // The same product as in the curve, so the places can be compared exactly: 0.3 is expected at
    // 0.3 * 0.3.
    for (const double t : given)
        expected.insert(t * t);
    for (int32_t i = 1; i <= on.vertex_count(); i++) {
        vec3 p;
        orvel_mesh_get_vertex_coordinates(on.mesh(), i, p.data());
        if (p.z == 1)
            places.insert(p.x);
    }
    EXPECT_EQ(places, expected);
    orvel_dcad_delete(dcad);
}

// The sanitizers tell what is freed twice or not at all.
TEST(compute, leaves_its_results_to_the_session)
{
    session_on_model on(model_box);
    on.set("global_physical_size", "0.5");
    orvel_sizemap *maps[2] = {};
    for (orvel_sizemap *&map : maps) {
        ASSERT_EQ(on.compute(), 0);
        ASSERT_EQ(orvel_veldra_get_sizemap(on.session, &map), 0);
    }
    double size = 0;
    // The first map was fetched before the second compute call replaced the mesh that it belongs
    // to, and it still has to answer.
    EXPECT_EQ(orvel_sizemap_iso_mesh_vertex_get_size(maps[0], 1, &size), 0); // though its mesh is gone
    EXPECT_GT(size, 0);
    // The exchange leaves null in `on`, so its destructor does not get the context that is deleted
    // here.
    orvel_context_delete(std::exchange(on.context, nullptr));
    on.session = nullptr; // it went with its context
}

// A surface of a real CAD takes its time.
TEST(compute, asks_for_few_points_of_the_surface)
{
    session_on_model on(model_torus, {.callbacks = true});
    // Static, because the function below captures nothing and can reach no local variable.
    static std::atomic<int> evaluations; // threads ask, too
    // Set apart from the declaration, since a static variable keeps its value when the test is
    // repeated in one run.
    evaluations = 0;
    // The count starts at 0 and grows, so the comparison is false: the surface is never missing,
    // and the function does no more than count the questions.
    on.model->surfaces[0].is_missing = [](const vec2 &) { return evaluations++ < 0; };
    on.set("global_physical_size", "0.1");
    ASSERT_EQ(on.compute(), 0);
    EXPECT_LT(evaluations, 13 * on.vertex_count());
}

TEST(compute, takes_the_tessellation_of_a_missing_face)
{
    session_on_model on(model_crossed);
    ASSERT_EQ(on.compute(), 1);
    const int without = on.vertex_count();
    int32_t faces = 0;
    orvel_cad_get_face_count(on.model->cad, &faces);
    // One triangle with three vertices, which is where the 3 in the counts below comes from.
    const auto tessellate = [](double, double, double, void *, orvel_mesh *mesh, void *) {
        const double xyz[3][3] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
        const int32_t corners[3] = {1, 2, 3};
        for (int32_t i = 1; i <= 3; i++)
            orvel_mesh_set_vertex_coordinates(mesh, i, xyz[i - 1]);
        return orvel_mesh_set_triangle_vertices(mesh, 1, corners);
    };
    for (int32_t i = 1; i <= faces; i++) {
        orvel_cad_face *face = nullptr;
        orvel_cad_get_face(on.model->cad, i, &face);
        orvel_cad_face_set_tessellator(face, tessellate, nullptr);
    }
    on.set("use_tessellation_on_missing_patch", "yes");
    ASSERT_EQ(on.compute(), 1);
    // All faces have the tessellator, but just one triangle is added: it is used for the missing
    // face alone.
    EXPECT_EQ(on.vertex_count(), without + 3);
    // Starts at 9, so that the 0 expected below must have been written by the call.
    uint32_t count = 9;
    // The vertices of the tessellation follow the others, so `without + 1` is the first of them.
    // It has no place in the parameters of a face.
    EXPECT_EQ(orvel_veldra_get_vertex_location_on_face_count(on.session, without + 1, &count), 0);
    EXPECT_EQ(count, 0u);

    on.set("updatable_meshing_mode", "yes");
    ASSERT_EQ(on.compute(), 1);
    // No new sizes were given. The update still answers 1 and has to keep the tessellation that
    // stands in for the face.
    EXPECT_EQ(orvel_veldra_update_mesh(on.session, 0), 1);
    EXPECT_EQ(on.vertex_count(), without + 3);
    on.set("use_tessellation_on_missing_patch", "no");
    ASSERT_EQ(on.compute(), 1);
    EXPECT_EQ(orvel_veldra_update_mesh(on.session, 0), 1);
    EXPECT_EQ(on.vertex_count(), without);
    // Switched on again, or the next compute call would not come to the tessellators that fail.
    on.set("use_tessellation_on_missing_patch", "yes");

    const auto fail = [](double, double, double, void *, orvel_mesh *, void *) { return -5; };
    for (int32_t i = 1; i <= faces; i++) {
        orvel_cad_face *face = nullptr;
        orvel_cad_get_face(on.model->cad, i, &face);
        orvel_cad_face_set_tessellator(face, fail, nullptr);
    }
    // A tessellator that fails costs no more than its own face: the answer is 1 and not -1, and
    // the vertices are those of the mesh without any tessellation.
    EXPECT_EQ(on.compute(), 1);
    EXPECT_EQ(on.vertex_count(), without);
    EXPECT_NE(on.said.find("fails, too: the mesh lacks the face"), std::string::npos) << on.said;
}

// ---- Updates ----

static int finer_on_the_left(const double *xyz, double *size, void *)
{
    *size = xyz[0] < 5 ? 0.5 : 2;
    return 0;
}

// Gives the session other sizes and meshes again.
static void update(session_on_model &on, orvel_sizemap *map)
{
    // A failed ASSERT leaves this helper but not the test that called it, so that test goes on,
    // perhaps without a mesh.
    ASSERT_EQ(orvel_veldra_update_sizemap(on.session, map), 0);
    EXPECT_EQ(on.mesh(), nullptr); // the old one has the old sizes
    ASSERT_EQ(orvel_veldra_update_mesh(on.session, 0), 0);
}

TEST(update, follows_a_size_map)
{
    session_on_model on(model_square);
    on.set("updatable_meshing_mode", "yes");
    on.set("global_physical_size", "2");
    ASSERT_EQ(on.compute(), 0);
    const int coarse = on.vertex_count();
    int questions = 0; // to a function that was not there before
    // Set after the compute call, so all questions that are counted come from the update.
    orvel_veldra_set_interrupt_callback(
        on.session,
        [](int32_t *stop, void *data) {
            *stop = 0;
            ++*static_cast<int *>(data);
            return 0;
        },
        &questions);
    update(on, on.new_sizemap(sizemap::in_space, finer_on_the_left));
    EXPECT_GT(questions, 0);
    // Where x is below 5 the size falls from 2 to 0.5, which makes about sixteen times the
    // elements on that half, so a factor of 3 is reached with ease.
    EXPECT_GT(on.vertex_count(), 3 * coarse);
    EXPECT_EQ(check_mesh(on.mesh(), *on.model, 1e-9), "");
}

TEST(update, talks_to_the_last_callback_only)
{
    session_on_model on(model_square);
    on.set("updatable_meshing_mode", "yes");
    on.set("global_physical_size", "2");
    on.set("valid", "1");
    // One function for both callbacks; the user data tells which counter it raises.
    const auto count = [](orvel_message *, void *messages) {
        ++*static_cast<int *>(messages);
        return 0;
    };
    int before = 0, after = 0;
    orvel_veldra_set_message_callback(on.session, count, &before);
    ASSERT_EQ(on.compute(), 0);
    orvel_veldra_set_message_callback(on.session, count, &after);
    const int said = before;
    update(on, on.new_sizemap(sizemap::in_space, finer_on_the_left));
    // A message sent to the callback of the compute call during the update would have raised
    // `before`.
    EXPECT_EQ(before, said);
    EXPECT_GT(after, 0);
}

TEST(update, tells_that_plain_sizes_do_not_count_among_metrics)
{
    session_on_model on(model_square);
    on.set("updatable_meshing_mode", "yes");
    on.set("metric", "anisotropic");
    on.set("geometric_size_mode", "global");
    ASSERT_EQ(on.compute(), 0);
    // Not said in the compute call, so the message found below comes from the map that is given
    // next.
    EXPECT_EQ(on.said.find("do not count"), std::string::npos);
    ASSERT_EQ(orvel_veldra_update_sizemap(on.session, on.new_sizemap(sizemap::in_space, finer_on_the_left)), 0);
    EXPECT_NE(on.said.find("do not count"), std::string::npos);
}

// Where the new map says nothing, the sizes that the mesh has go on.
TEST(update, leaves_the_sizes_that_a_map_does_not_give)
{
    // The map speaks for a small disc round the corner at the origin and answers 0 elsewhere,
    // which means that it gives no size there.
    const auto in_a_corner = [](const double *xyz, double *size, void *wanted) {
        *size = length(vec2{xyz[0], xyz[1]}) < 0.5 ? *static_cast<const double *>(wanted) : 0;
        return 0;
    };
    for (const char *elements : {"triangle", "full_quad"}) {
        session_on_model on(model_square);
        on.set("updatable_meshing_mode", "yes");
        on.set("global_physical_size", "1");
        on.set("element_generation", elements);
        ASSERT_EQ(on.compute(), 0);
        const int before = on.vertex_count();
        // Several updates in a row, so that sizes which drift a little each time would add up and
        // show.
        for (double wanted : {0.8, 1.0, 0.8}) {
            update(on, on.new_sizemap(sizemap::in_space, in_a_corner, &wanted));
            EXPECT_NEAR(on.vertex_count(), before, 0.1 * before) << elements;
        }
    }
}

// Sizes at the vertices of the mesh, as lengths or as metrics.
static orvel_sizemap *sizes_at_vertices(session_on_model &on, bool metrics, double (*wanted)(const vec3 &))
{
    // The kind has to suit the setter used below: 8 goes with metrics and 4 with plain lengths.
    orvel_sizemap *map = orvel_sizemap_new_in_memory(on.mesh(), metrics ? 8 : 4);
    for (int v = 1; v <= on.vertex_count(); v++) {
        vec3 xyz;
        orvel_mesh_get_vertex_coordinates(on.mesh(), v, xyz.data());
        // The same size in all directions: its inverse square stands on the diagonal, at the
        // places 0, 2 and 5. A size of 0.1 gives 100 there.
        const double size = wanted(xyz), metric[6] = {1 / (size * size), 0, 1 / (size * size), 0, 0, 1 / (size * size)};
        EXPECT_EQ(metrics ? orvel_sizemap_aniso_mesh_vertex_set_metric(map, v, metric)
                          : orvel_sizemap_iso_mesh_vertex_set_size(map, v, &size),
                  0);
    }
    return map;
}

// The sizes on the boundary count for the inside of the face, too. Given again, or without new ones, they change
// nothing.
TEST(update, fills_a_face_that_had_no_vertex_inside)
{
    for (const bool metrics : {false, true}) {
        session_on_model on([](orvel_context *context, const model_options &) {
            // A strip 10 long and 0.5 wide. At a size of 1 it gets vertices on its boundary but
            // none inside.
            return model_patches(context, {{{}, {0, 0}, {10, 0.5}}});
        });
        on.set("updatable_meshing_mode", "yes");
        on.set("metric", metrics ? "anisotropic" : "isotropic");
        on.set("physical_size_mode", "global");
        on.set("global_physical_size", "1");
        ASSERT_EQ(on.compute(), 0);
        update(on, sizes_at_vertices(on, metrics, [](const vec3 &) { return 0.1; }));
        // Triangles with sides of 0.1 on an area of 5 are about 1155. Half of them, half of the
        // 210 boundary vertices and one more make about 683 vertices.
        EXPECT_NEAR(on.vertex_count(), 700, 20);
        const std::vector<double> made = mesh_numbers(on.mesh());
        orvel_sizemap *same = nullptr;
        ASSERT_EQ(orvel_veldra_get_sizemap(on.session, &same), 0);
        update(on, same);
        // Compared within EXPECT_TRUE, so that a failure does not print two long lists of numbers.
        EXPECT_TRUE(mesh_numbers(on.mesh()) == made);
        // Here no new map was given: the call succeeds, says so in a message and leaves the
        // numbers as they are.
        ASSERT_EQ(orvel_veldra_update_mesh(on.session, 0), 0);
        EXPECT_TRUE(mesh_numbers(on.mesh()) == made);
        EXPECT_NE(on.said.find("No sizemaps have been updated"), std::string::npos);
    }
}

// Segments that a required number of points makes far too long leave the face beside them its even sizes.
TEST(update, makes_no_needles_beside_required_counts)
{
    session_on_model on(model_square);
    on.set("updatable_meshing_mode", "yes");
    on.set("physical_size_mode", "local");
    on.set("max_size", "2");
    // Edge 1 gets three points, thus two segments on its length of 10. The other edges answer 0
    // and have no required count.
    on.set_sizes(sizemap::point_counts, [](int32_t id, int32_t *count, void *) { return *count = id == 1 ? 3 : 0, 0; });
    ASSERT_EQ(on.compute(), 0) << on.said;
    update(on, on.new_sizemap(sizemap::in_space, [](const double *, double *size, void *) { return *size = 0.25, 0; }));
    std::string faults;
    // The update asks for 0.25 beside segments of length 5. Poor triangles cannot be avoided
    // there, so the bound is low and excludes needles alone.
    EXPECT_GT(measure_mesh(on.mesh(), on.model.get(), faults).min_angle, 2);
}

// The sizes that a mesh was given are those that the caller reads, also where a gradation lowered them or a vertex went
// into another one in the end.
TEST(update, keeps_a_mesh_that_has_its_sizes)
{
    const struct {
        const char *elements, *gradation;
    } cases[] = {{"triangle", "1.3"}, {"quad_dominant", "0"}};
    for (const auto &[elements, gradation] : cases) {
        session_on_model on(model_square);
        on.set("updatable_meshing_mode", "yes");
        on.set("element_generation", elements);
        on.set("physical_size_mode", "local");
        on.set("gradation", gradation);
        on.set_sizes(sizemap::in_space,
                     [](const double *xyz, double *size, void *) { return *size = xyz[0] < 2 ? 0.3 : 3, 0; });
        ASSERT_EQ(on.compute(), 0);
        const std::vector<double> made = mesh_numbers(on.mesh());
        orvel_sizemap *same = nullptr;
        // Reads back the sizes that the mesh has, and the update then gets them unchanged. If they
        // differed from those used for meshing, the next mesh would differ too.
        ASSERT_EQ(orvel_veldra_get_sizemap(on.session, &same), 0);
        update(on, same);
        EXPECT_TRUE(mesh_numbers(on.mesh()) == made) << elements;
    }
}

// Whatever gave the sizes that the mesh has.
TEST(update, coarsens_what_a_function_refined)
{
    session_on_model on(model_square);
    on.set("updatable_meshing_mode", "yes");
    on.set("physical_size_mode", "local");
    on.set_sizes(sizemap::in_space, [](const double *, double *size, void *) { return *size = 0.5, 0; });
    ASSERT_EQ(on.compute(), 0);
    const int fine = on.vertex_count();
    update(on, sizes_at_vertices(on, false, [](const vec3 &) { return 1.0; }));
    const int coarse = on.vertex_count();
    // Sizes twice as large leave about a quarter of the vertices, so less than a third is
    // expected.
    EXPECT_LT(coarse, fine / 3);
    update(on, on.new_sizemap(sizemap::in_space, [](const double *, double *size, void *) { return *size = 0.5, 0; }));
    // Back to the first sizes and then to the second ones: the counts must be met exactly, so they
    // depend on the sizes and not on the meshes in between.
    EXPECT_EQ(on.vertex_count(), fine);
    update(on, sizes_at_vertices(on, false, [](const vec3 &) { return 1.0; }));
    EXPECT_EQ(on.vertex_count(), coarse);
}

// Sizes that would hide what is round are lowered as in a compute call.
TEST(update, shows_the_shape_of_a_ball)
{
    const auto coarse = [](const double *, double *size, void *) { return *size = 1.5, 0; };
    int counts[2];
    for (const bool updated : {false, true}) {
        session_on_model on(model_sphere);
        on.set("element_generation", "quad_dominant");
        on.set("updatable_meshing_mode", "yes");
        on.set("max_size", "5");
        // The updated session starts from a fine mesh and gets 1.5 by its map, while the other one
        // has 1.5 from the beginning.
        on.set("global_physical_size", updated ? "0.3" : "1.5");
        ASSERT_EQ(on.compute(), 0);
        if (updated)
            update(on, on.new_sizemap(sizemap::in_space, coarse));
        counts[updated] = on.vertex_count();
    }
    EXPECT_EQ(counts[1], counts[0]);
}

// Two plates that face each other and come close at one end.
static cad_model_ptr slanted_plates(orvel_context *context, const model_options &options)
{
    // The upper plate starts 0.2 above the lower one and rises by 4 over its length, so the gap
    // widens from 0.2 to 4.2. The axes of the lower plate are swapped, which turns its normal
    // down, away from the gap, as that of the upper plate points up.
    const model_surface below{.x = {0, 10, 0}, .y = {10, 0, 0}},
        above{.o = {0, 0, 0.2}, .x = {10, 0, 4}, .y = {0, 10, 0}};
    return model_patches(context, {{below, {0, 0}, {1, 1}}, {above, {0, 0}, {1, 1}}}, options);
}

// The same sizes give as many elements between walls as in a compute call.
TEST(update, fills_gaps_as_a_compute_call_does)
{
    for (const bool metrics : {false, true}) {
        session_on_model on(slanted_plates);
        on.set("updatable_meshing_mode", "yes");
        on.set("use_volume_proximity", "yes");
        on.set("gradation", "2");
        on.set("max_size", "4");
        on.set("physical_size_mode", "local");
        on.set("metric", metrics ? "anisotropic" : "isotropic");
        ASSERT_EQ(on.compute(), 0);
        const int before = on.vertex_count();
        // The new sizes equal max_size, so whatever is finer in the mesh comes from the gap
        // between the plates and not from the map.
        update(on, sizes_at_vertices(on, metrics, [](const vec3 &) { return 4.0; }));
        EXPECT_NEAR(on.vertex_count(), before, 0.1 * before) << metrics;
    }
}

static cad_model_ptr narrow_arc(orvel_context *context, const model_options &options)
{
    const model_curve outside{{0, 0}, {-2, 2}, 1}, inside{{0, 0}, {2, -2}, 0.95};
    // The straight ends lead from the last point of one arc to the first of the other, so the four
    // curves close a loop.
    const model_curve ends[2] = {{outside.at(1), inside.at(0)}, {inside.at(1), outside.at(0)}};
    return model_plane(context, {{outside, ends[0], inside, ends[1]}}, options);
}

static int triangle_count(session_on_model &on)
{
    int32_t count = 0;
    orvel_mesh_get_triangle_count(on.mesh(), &count);
    return count;
}

// Triangles stand in only as long as quadrangles alone would lie folded over.
TEST(update, makes_quadrangles_alone_as_soon_as_sizes_allow_them)
{
    session_on_model on(narrow_arc);
    on.set("element_generation", "full_quad");
    on.set("updatable_meshing_mode", "yes");
    on.set("max_size", "1");
    on.set("global_physical_size", "0.7");
    ASSERT_EQ(on.compute(), 0);
    // Looks for a size at which triangles stand in, going up from 0.7 in small steps, since a
    // single fixed size might not fold.
    for (double coarse = 0.7; triangle_count(on) == 0 && coarse < 0.9; coarse += 0.005) { // some fold, some don't
        on.set("global_physical_size", std::to_string(coarse).c_str());
        ASSERT_EQ(on.compute(), 0);
    }
    // Without a mesh that has triangles, the update would have nothing to get rid of and the last
    // check would prove nothing.
    ASSERT_GT(triangle_count(on), 0);
    update(on, on.new_sizemap(sizemap::in_space, [](const double *, double *size, void *) { return *size = 0.1, 0; }));
    EXPECT_EQ(triangle_count(on), 0);
}

// A CAD kernel may answer again, or a boundary not cross itself any more.
TEST(update, tries_again_what_could_not_be_meshed)
{
    // Static, so that functions without captures can read it: the test of the surface, and the
    // size function below.
    static bool answers;
    const auto make = [](orvel_context *context, const model_options &options) {
        model_surface wave = {model_surface::wave};
        wave.r = 0.1;
        wave.is_missing = [](const vec2 &) { return !answers; };
        return model_patches(context, {{wave, {0, 0}, {1, 1}}, {{model_surface::plane, {3, 0, 0}}, {0, 0}, {1, 1}}},
                             options);
    };
    // The surface answers while the session and its model are made, and stops just before the
    // compute call.
    answers = true;
    session_on_model on(make);
    on.set("global_physical_size", "0.2");
    on.set("updatable_meshing_mode", "yes");
    answers = false;
    ASSERT_EQ(on.compute(), 1);
    const auto finer = [](const double *, double *size, void *) { return *size = answers ? 0.1 : 0.11, 0; };
    for (const bool now : {false, true}) {
        answers = now;
        ASSERT_EQ(orvel_veldra_update_sizemap(on.session, on.new_sizemap(sizemap::in_space, finer)), 0);
        EXPECT_EQ(orvel_veldra_update_mesh(on.session, 0), now ? 0 : 1);
        // One face has about 130 vertices and both have about 260, so 200 tells whether the wave
        // was meshed. It must be missing after the first update and present after the second.
        EXPECT_EQ(on.vertex_count() > 200, now) << on.vertex_count(); // about 130 each
    }
}

// A function in space is followed as in a compute call, also where no vertex lies near its small sizes, or where a
// periodic face has them whose mesh is a copy.
TEST(update, finds_small_sizes_between_the_vertices)
{
    // A size of 0.2 within 0.6 of the place and of 2 elsewhere. Vertices that are 2 apart can all
    // lie outside that disc, so sizes looked up at the vertices alone would miss it.
    const auto around_a_point = [](const double *xyz, double *size, void *place) {
        const vec2 &p = *static_cast<const vec2 *>(place);
        return *size = length(vec2{xyz[0], xyz[1]} - p) < 0.6 ? 0.2 : 2, 0;
    };
    const auto twins = model_twins<model_surface::wave>;
    const struct {
        session_on_model::maker make;
        vec2 place;
        double scale = 1;
    } cases[] = {{model_square, {5, 0}}, {model_square, {4.2, 5.1}}, {twins, {4.2, 5.1}, 10}, {twins, {105, 5}, 10}};
    for (auto [make, place, scale] : cases) {
        int counts[2];
        for (const bool updated : {false, true}) {
            session_on_model on(make, {.scale = scale});
            on.set("updatable_meshing_mode", "yes");
            on.set("max_size", "2");
            on.set("global_physical_size", "2");
            // The updated session computes with the plain size of 2 and learns of the function
            // through the update; the other has it from the start.
            on.set("physical_size_mode", updated ? "global" : "local");
            if (!updated)
                on.set_sizes(sizemap::in_space, around_a_point, &place);
            ASSERT_EQ(on.compute(), 0);
            if (updated)
                update(on, on.new_sizemap(sizemap::in_space, around_a_point, &place));
            counts[updated] = on.vertex_count();
        }
        // Makes sure that the small sizes show in the compute call at all, or two meshes that both
        // missed them would agree.
        EXPECT_GT(counts[0], 50);
        EXPECT_NEAR(counts[1], counts[0], 0.1 * counts[0]) << place.x;
    }
}

static double size_around_a_point(const double *xyz)
{
    const vec3 way = vec3{xyz[0], xyz[1], xyz[2]} - vec3{3, 0, 1};
    // The size is 1.2 - 1 = 0.2 at the point (3, 0, 1) and grows to 1.2 far from it; at a distance
    // of 1 it is about 1.06.
    return 1.2 - std::exp(-2 * dot(way, way));
}

static int flat_around_a_point(const double *xyz, double *metric, void *)
{
    const double size = size_around_a_point(xyz);
    std::fill_n(metric, 6, 0);
    metric[0] = metric[2] = 1 / (size * size);
    // Nine times the other entries, so elements are a third as long along z as along x and y.
    metric[5] = 9 / (size * size);
    return 0;
}

// A function in space gives the very mesh of a compute call, whatever there was before, and gives it again.
TEST(update, ends_at_the_mesh_of_a_compute_call)
{
    const auto sizes = [](const double *xyz, double *size, void *) { return *size = size_around_a_point(xyz), 0; };
    const struct {
        session_on_model::maker make;
        const char *gradation;
        double scale = 1;
    } cases[] = {{model_torus, "0"}, {model_sphere, "0"}, {model_sphere, "1.5"}, {model_periodic_box, "0", 5}};
    for (const auto &c : cases)
        for (const bool anisotropic : {false, true}) {
            std::vector<double> places[3]; // after so many updates
            for (const int updates : {0, 1, 2}) {
                session_on_model on(c.make, {.scale = c.scale});
                orvel_sizemap *map = anisotropic ? on.new_sizemap(sizemap::metric_in_space, flat_around_a_point)
                                                 : on.new_sizemap(sizemap::in_space, sizes);
                on.set("updatable_meshing_mode", "yes");
                on.set("metric", anisotropic ? "anisotropic" : "isotropic");
                on.set("gradation", c.gradation);
                on.set("max_size", "2");
                on.set("global_physical_size", "2");
                on.set("physical_size_mode", updates ? "global" : "local");
                // Without updates the map goes into the compute call. Otherwise the compute call
                // makes a mesh of size 2, and the same map is given once or twice afterwards.
                if (!updates)
                    orvel_veldra_set_sizemap(on.session, map);
                ASSERT_EQ(on.compute(), 0);
                for (int i = 0; i < updates; i++)
                    update(on, map);
                // Three numbers for a vertex, and vertices count from 1: vertex 2 starts at place
                // 3.
                places[updates].resize(3 * static_cast<size_t>(on.vertex_count()));
                for (int v = 1; v <= on.vertex_count(); v++)
                    orvel_mesh_get_vertex_coordinates(on.mesh(), v, &places[updates][3 * static_cast<size_t>(v - 1)]);
            }
            // Exact equality of all coordinates in their order, so the vertices must also have the
            // same numbers as in the compute call.
            for (const int updates : {1, 2})
                EXPECT_EQ(places[updates], places[0]) << updates << ' ' << anisotropic << ' ' << c.gradation;
        }
}

static int stretched_metric(const double *, double *metric, void *)
{
    const double sizes[3] = {0.14, 0.35, 0.21};
    std::fill_n(metric, 6, 0);
    // Inverse squares again: a size of 0.14 along x gives about 51.
    metric[0] = 1 / (sizes[0] * sizes[0]);
    metric[2] = 1 / (sizes[1] * sizes[1]);
    metric[5] = 1 / (sizes[2] * sizes[2]);
    return 0;
}

// The sizes at its vertices, halved where the error was too large, make the next mesh.
TEST(update, follows_sizes_at_the_vertices_of_the_mesh)
{
    for (const char *metric : {"isotropic", "anisotropic"}) {
        session_on_model on(model_square);
        on.set("updatable_meshing_mode", "yes");
        on.set("metric", metric);
        on.set("physical_size_mode", "global");
        on.set("global_physical_size", "1");
        ASSERT_EQ(on.compute(), 0);
        const int before = on.vertex_count();
        for (int round = 1; round <= 2; round++) {
            orvel_sizemap *map = nullptr;
            ASSERT_EQ(orvel_veldra_get_sizemap(on.session, &map), 0);
            for (int v = 1; v <= on.vertex_count(); v++) {
                // The first round asks for half the size of 1 and the second for half of that
                // again.
                double xyz[3], m[6], size = round == 1 ? 0.5 : 0.25;
                orvel_mesh_get_vertex_coordinates(on.mesh(), v, xyz);
                // Vertices on the right keep the sizes read from the session, so the map changes
                // the left half alone.
                if (xyz[0] > 5)
                    continue;
                std::fill_n(m, 6, 0);
                m[0] = m[2] = m[5] = 1 / (size * size);
                // The first letter tells "isotropic" from "anisotropic", and so which setter suits
                // the map that the session gave.
                ASSERT_EQ(*metric == 'i' ? orvel_sizemap_iso_mesh_vertex_set_size(map, v, &size)
                                         : orvel_sizemap_aniso_mesh_vertex_set_metric(map, v, m),
                          0);
            }
            update(on, map);
            // Half the face with a size of 0.5 gives 0.5 * 4 + 0.5 = 2.5 times the vertices, and
            // with 0.25 it gives 0.5 * 16 + 0.5 = 8.5 times. The bounds lie on both sides of
            // these.
            EXPECT_GT(on.vertex_count(), (round == 1 ? 2 : 6) * before) << metric;
            EXPECT_LT(on.vertex_count(), (round == 1 ? 4 : 13) * before) << metric;
            EXPECT_EQ(check_mesh(on.mesh(), *on.model, 1e-9), "");
        }
    }
}

// Elements that lie slanted to the axes are no more than those of a compute call.
TEST(update, follows_slanted_metrics_at_the_vertices)
{
    const auto slanted = [](const double *, double *metric, void *) {
        const double along = 1, across = 100; // squares of the inverse sizes
        // The metric turned by 45 degrees: 50.5 on the diagonal and -49.5 beside it. Along (1, 1)
        // this gives 50.5 - 49.5 = 1, thus a size of 1, and along (1, -1) it gives 100, thus a
        // size of 0.1.
        metric[0] = metric[2] = (along + across) / 2;
        metric[1] = (along - across) / 2;
        metric[3] = metric[4] = 0;
        metric[5] = across;
        return 0;
    };
    int counts[2];
    for (const bool updated : {false, true}) {
        session_on_model on(model_square);
        on.set("updatable_meshing_mode", "yes");
        on.set("metric", "anisotropic");
        on.set("global_physical_size", "0.5");
        on.set("physical_size_mode", updated ? "global" : "local");
        if (!updated)
            on.set_sizes(sizemap::metric_in_space, slanted);
        ASSERT_EQ(on.compute(), 0);
        if (updated) {
            orvel_sizemap *map = orvel_sizemap_new_in_memory(on.mesh(), 8);
            double metric[6];
            // The function reads neither its point nor its data, so null will do, and one metric
            // serves for all vertices.
            slanted(nullptr, metric, nullptr);
            for (int v = 1; v <= on.vertex_count(); v++)
                orvel_sizemap_aniso_mesh_vertex_set_metric(map, v, metric);
            update(on, map);
        }
        counts[updated] = on.vertex_count();
    }
    EXPECT_NEAR(counts[1], counts[0], 0.1 * counts[0]);
}

// Along a line that the next mesh may step over.
static int small_along_a_line(const double *xyz, double *size, void *)
{
    // The size is 2 - 1.8 = 0.2 on the line x = 5 and returns to 2 quickly: half a unit away it is
    // already about 1.34.
    const double way = (xyz[0] - 5) / 0.5;
    *size = 2 - 1.8 * std::exp(-way * way);
    return 0;
}

// The same in one direction only, across a ball.
static int flat_along_a_line(const double *xyz, double *metric, void *)
{
    const double way = (xyz[0] - 0.5) / 0.8, size = 2 - 1.8 * std::exp(-way * way);
    std::fill_n(metric, 6, 0);
    metric[0] = 1 / (size * size);
    // A size of 2 along y and z everywhere, so elements are short across the line but not along
    // it.
    metric[2] = metric[5] = 1.0 / 4;
    return 0;
}

// With a gradation sizes at the vertices make the mesh that they make in a compute call, also where walls come close,
// and where the first of the meshes that follow each other passes over a line.
TEST(update, grades_the_sizes_at_the_vertices)
{
    const struct {
        session_on_model::maker make;
        const char *gradation, *proximity;
        double scale = 1;
        bool by_metrics = false;
    } cases[] = {
        {model_square, "1.2", "no"}, {model_drilled_box, "1.4", "yes", 2}, {model_sphere, "1.4", "no", 5, true}};
    for (const auto &c : cases) {
        int counts[2];
        for (const bool updated : {false, true}) {
            session_on_model on(c.make, {.scale = c.scale});
            on.set("updatable_meshing_mode", "yes");
            on.set("gradation", c.gradation);
            on.set("use_volume_proximity", c.proximity);
            on.set("metric", c.by_metrics ? "anisotropic" : "isotropic");
            on.set("max_size", "2");
            // In the updated session this makes the first mesh, with sizes above the smallest of
            // 0.2, so the small ones have to be found over more than one pass.
            on.set("global_physical_size", "0.3");
            on.set("physical_size_mode", updated ? "global" : "local");
            if (!updated && c.by_metrics)
                on.set_sizes(sizemap::metric_in_space, flat_along_a_line);
            else if (!updated)
                on.set_sizes(sizemap::in_space, small_along_a_line);
            ASSERT_EQ(on.compute(), 0);
            if (updated) {
                orvel_sizemap *map = orvel_sizemap_new_in_memory(on.mesh(), c.by_metrics ? 8 : 4);
                for (int v = 1; v <= on.vertex_count(); v++) {
                    // Room for a metric. A plain size uses the first number alone, which lets both
                    // functions be called in the same way.
                    double xyz[3], size[6];
                    orvel_mesh_get_vertex_coordinates(on.mesh(), v, xyz);
                    (c.by_metrics ? flat_along_a_line : small_along_a_line)(xyz, size, nullptr);
                    if (c.by_metrics)
                        orvel_sizemap_aniso_mesh_vertex_set_metric(map, v, size);
                    else
                        orvel_sizemap_iso_mesh_vertex_set_size(map, v, size);
                }
                update(on, map);
            }
            counts[updated] = on.vertex_count();
        }
        EXPECT_NEAR(counts[1], counts[0], 0.05 * counts[0]) << c.gradation << ' ' << c.proximity;
    }
}

// After some passes only the part of a face is meshed anew where the sizes changed.
TEST(update, keeps_the_rest_of_a_face)
{
    for (const char *halves : {"no", "yes"}) {
        session_on_model on(model_square);
        on.set("updatable_meshing_mode", "yes");
        on.set("gradation", "1.5");
        on.set("global_physical_size", "0.5");
        on.set("generate_rectangle_triangles", halves);
        ASSERT_EQ(on.compute(), 0);
        update(on, on.new_sizemap(sizemap::in_space, finer_on_the_left));
        // The new part and the one that was kept have to fit together, which a count of vertices
        // would not tell.
        EXPECT_EQ(check_mesh(on.mesh(), *on.model, 1e-9), "") << halves;
    }
}

// Near the apex the cone is so thin that two elements would fit around it.
TEST(update, keeps_the_body_of_a_cone_below_its_apex)
{
    session_on_model on(model_cone);
    on.set("updatable_meshing_mode", "yes");
    on.set("metric", "anisotropic");
    on.set("physical_size_mode", "global");
    on.set("global_physical_size", "0.15r");
    ASSERT_EQ(on.compute(), 0);
    update(on, on.new_sizemap(sizemap::metric_in_space, stretched_metric));
    EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.05, 1e-3), "");
}

TEST(update, leaves_the_mesh_when_a_map_is_refused)
{
    session_on_model on(model_square);
    // A map on faces is of a kind that updates do not take. Its refusal comes last, after those
    // for the missing mode and for the missing mesh.
    orvel_sizemap *map =
        on.new_sizemap(sizemap::on_faces, [](int32_t, const double *, double *size, void *) { return *size = 1, 0; });
    ASSERT_EQ(on.compute(), 0);
    EXPECT_EQ(orvel_veldra_update_sizemap(on.session, map), -1);
    EXPECT_EQ(on.said, "Cannot update sizemap - updatable meshing mode required\n");
    // To switch the mode on is not enough, because the mesh at hand was still made without it.
    on.set("updatable_meshing_mode", "yes");
    // Cleared, since the whole text is compared and the earlier refusal would stand before the new
    // one.
    on.said.clear();
    EXPECT_EQ(orvel_veldra_update_sizemap(on.session, map), -1);
    EXPECT_EQ(on.said, "Cannot update sizemap - no mesh was made in updatable meshing mode\n");
    ASSERT_EQ(on.compute(), 0);
    on.said.clear();
    EXPECT_EQ(orvel_veldra_update_sizemap(on.session, map), -1);
    EXPECT_EQ(on.said, "Invalid sizemap type for updatable surface meshing\n");
    // A map that is accepted takes the old mesh away; one that is refused must leave it to the
    // caller.
    EXPECT_GT(on.vertex_count(), 0);
}
