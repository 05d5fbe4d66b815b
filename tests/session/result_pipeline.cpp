// A finished run becomes the mesh that the caller is lent and the surface mesh that the queries read.
#include "patchindep/hyperpatch.h"
#include "postprocess/postprocess.h"
#include "session/session.h"
#include "support/allocation.h"
#include "support/mesh_check.h"
#include "support/messages.h"
#include "support/smesh_check.h"
#include "support/smesh_model.h"

namespace
{

// A session whose run has ended: every face of a box is a grid.
struct finished_run : testing::Test {
    orvel_context *context = orvel_context_new();
    cad_model_ptr model = model_box(context);
    // Declared before the session, so it is destroyed after it: session.run only borrows this
    // pointer.
    owned<veldra_process> run = owned<veldra_process>::make();
    veldra_session session;
    message_texts messages;

    finished_run()
    {
        // The session is filled in by hand instead of being run, with just the fields that
        // producing the results needs here.
        session.context = context;
        session.used.cad = model->cad;
        session.run = run.get();
        session.message_data = &messages;
        session.message = keep_text;
        session.settled.updatable_meshing_mode = 1; // the run keeps its model for the next result
        run->context = context;
        run->model = owned<dcm>::make();
        // The model points back to its run, so both have to be linked before results are produced.
        run->model->run = run.get();
        run->params.max_size = 0.5;
        // Four cells along each side of a face give the counts that the first test expects.
        fill_grid_dcm(*run->model, model->cad, 4);
    }
    ~finished_run() override
    {
        // The mesh is deleted while the context it belongs to still exists.
        orvel_mesh_delete(session.output_mesh);
        orvel_context_delete(context);
    }
};

} // namespace

TEST_F(finished_run, gives_the_session_its_results)
{
    for (int call = 0; call < 2; call++) { // the second one replaces the results of the first
        ASSERT_EQ(smesh_generate_output(&session), 0);
        EXPECT_EQ(check_mesh(session.output_mesh, *model, 1e-12), "");
        EXPECT_EQ(check_smesh(*session.surface), "");
    }
    int32_t vertices = 0, triangles = 0;
    orvel_mesh_get_vertex_count(session.output_mesh, &vertices);
    orvel_mesh_get_triangle_count(session.output_mesh, &triangles);
    // A box with four cells a side has 8 corners, 12 edges with 3 inner points and 6 faces with 9
    // inner points: 8 + 36 + 54 = 98.
    EXPECT_EQ(vertices, 98);
    // Each of the 6 faces has 4 x 4 cells of two triangles, so 6 * 16 * 2 = 192.
    EXPECT_EQ(triangles, 192);
    ASSERT_EQ(run->params.output_vertices.count, 98);
    // Points of the run count from 0, and output_vertices gives the number of each in the mesh.
    // Going through it keeps the test independent of the order of the mesh vertices.
    for (int point = 0; point < 98; point++) {
        vec3 xyz;
        orvel_mesh_get_vertex_coordinates(session.output_mesh, run->params.output_vertices[point], xyz.data());
        EXPECT_LT(length(xyz - run->model->xyz[point]), 1e-12);
    }
    const smesh_vertex_support &support = session.surface->support(session.surface->vertex(1), 0);
    EXPECT_EQ(support.original, support.object); // this CAD is the caller's own
    EXPECT_EQ(support.original_uv.x, support.uv.x);
}

TEST_F(finished_run, refuses_an_angle_that_is_none)
{
    // The angle is beyond 90 but does no harm while splitting is off, so the first call succeeds.
    // It is checked only once the option that uses it is on.
    session.settled.overconstrained_surface_element_threshold_angle = 95;
    EXPECT_EQ(smesh_generate_output(&session), 0);
    session.settled.split_overconstrained_surface_elements = 1;
    EXPECT_EQ(smesh_generate_output(&session), -1);
    EXPECT_EQ(messages,
              (message_texts{"Unvalid argument for overconstrained element angle\n",
                             "The option overconstrained_surface_element_threshold_angle takes 0 to 90 degrees\n"}));
    // The mesh of the first, successful call must be gone too: a failed call leaves no outdated
    // result behind.
    EXPECT_EQ(session.output_mesh, nullptr);
    EXPECT_FALSE(session.surface);
}

// The curve begins with a point that the imposed discretisation lacks.
TEST_F(finished_run, reports_a_discretisation_that_is_not_respected)
{
    dcm &mesh = *run->model;
    mesh.dcad = orvel_dcad_new(model->cad);
    dcm_edge &edge = mesh.faces[1].edges[0];
    edge.flags |= dcm_edge_imposed;
    orvel_dcad_edge_discretization *points = nullptr;
    ASSERT_EQ(orvel_dcad_get_edge_discretization(mesh.dcad, edge.cad, &points), 0);
    // The grid puts 5 points on the curve, but the imposed discretisation gets only 4, so the two
    // can't agree.
    ASSERT_EQ(orvel_dcad_edge_discretization_set_vertex_count(points, 4), 0);
    ASSERT_EQ(orvel_dcad_edge_discretization_set_property(points, 2), 0);
    ASSERT_EQ(smesh_generate_output(&session), 0);
    int32_t known = 0; // two faces have the curve
    ASSERT_EQ(orvel_cad_edge_get_original_id(edge.cad, 1, &known), 0);
    // The whole list is compared, so the curve must be reported once although two faces share it.
    EXPECT_EQ(messages,
              message_texts{"Required discretization cannot be respected for an edge " + std::to_string(known) + "\n"});

    // With groups sewn in, the edges may be a group's own: only what they came from has ids that the caller knows.
    orvel_cad_face *last = nullptr;
    // This edge of another face stands in for the origin of all supports, so its id can't be
    // confused with that of the edge that was flagged.
    orvel_cad_edge *origin = nullptr;
    orvel_cad_get_face(model->cad, 6, &last);
    orvel_cad_face_get_edge(last, 3, &origin);
    int32_t id = 0;
    orvel_cad_edge_get_original_id(origin, 1, &id);
    session.surface->state_flags |= smesh_state_regularise_boundary;
    for (smesh_vertex_support &support : session.surface->vertex_supports)
        support.original = origin;
    buffer<int> ids;
    ASSERT_EQ(mpp_collect_unrespected_required_edges(*session.surface, ids), 0);
    // The collector keeps repeated ids: the same one is expected twice.
    EXPECT_EQ(std::vector<int>(ids.begin(), ids.end()), std::vector<int>(2, id));
    // The test made this discretisation, so it deletes it itself, after the last call that may
    // read it.
    orvel_dcad_delete(mesh.dcad);
}

// Post-processing adds the places of another edge to one that takes it in.
TEST_F(finished_run, takes_no_place_of_another_edge_for_one_of_a_groups_border)
{
    ASSERT_EQ(smesh_generate_output(&session), 0);
    smesh_edge &border = session.surface->edge(1);
    ASSERT_EQ(border.supports.count, 2);
    // Only the first support now counts as present from the setup, which makes the second one look
    // like an addition of post-processing.
    border.setup_support_count = 1;
    session.surface->support(border, 0).hyperpatch_tag = 7;
    hyperpatch_context groups;
    groups.parent = session.surface.get();
    smesh merged;
    ASSERT_EQ(hyperpatch_merged_mesh_setup(groups, merged), 0);
    // The border edge must come out with no support at all, while the last edge, left untouched,
    // keeps its two.
    EXPECT_EQ(merged.edge(1).supports.count, 0);
    EXPECT_EQ(merged.edges.back().supports.count, 2);
}

TEST_F(finished_run, leaves_optimisation_to_patch_independent_meshing)
{
    // The options below ask for the opposite of what is expected, so the checks can pass only if
    // patch independent meshing overrides them: removals are dropped, tags and required entities
    // are respected, and order 2 becomes 1.
    session.settled.allow_patch_independent = 1;
    session.settled.remove_tiny_edges = session.settled.force_bad_surface_element_removal = 1;
    session.settled.respect_tags = session.settled.respect_required_entities = 0;
    session.settled.element_order = 2;
    ASSERT_EQ(smesh_generate_output(&session), 0);
    const unsigned flags = session.surface->option_flags;
    EXPECT_FALSE(flags &
                 (smesh_option_remove_slivers | smesh_option_remove_tiny_edges | smesh_option_optimise_tiny_edges));
    EXPECT_TRUE(flags & smesh_option_respect_tags);
    EXPECT_TRUE(flags & smesh_option_respect_required);
    EXPECT_EQ(session.surface->element_order, 1);
}

TEST_F(finished_run, survives_any_failing_allocation)
{
    every_allocation_fails_in_turn([&] {
        const int status = smesh_generate_output(&session);
        // The mesh must exist exactly when the call succeeded, so a failure half-way can leave
        // neither an unfinished mesh nor one from an earlier round.
        EXPECT_EQ(session.output_mesh != nullptr, status == 0);
        return status;
    });
}
