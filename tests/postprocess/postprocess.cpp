// Whole passes and all of post-processing: what they must keep, and what must get better.
#include "postprocess/postprocess.h"

#include "postprocess/passes.h"
#include "run/smesh_setup.h"
#include "support/allocation.h"
#include "support/context_owner.h"
#include "support/messages.h"
#include "support/models.h"
#include "support/smesh_check.h"
#include "support/smesh_model.h"

#include <random>

namespace
{

constexpr unsigned default_options = smesh_option_optimisation | smesh_option_correct_intersections |
                                     smesh_option_tiny_edge_avoid_intersections | smesh_option_respect_geometry |
                                     smesh_option_rectify_jacobian;

// The tests call this before they make the mesh, and then change single options where a case needs
// it.
void set_defaults(smesh &mesh)
{
    mesh.option_flags = default_options;
    mesh.optimisation_level = 1;
    mesh.inverse_aspect_ratio = 0.001;
}

// Deleted elements stay in the array with their last quality, so they have to be skipped. A mesh
// without live elements gives 1.
double worst_quality(const smesh &mesh)
{
    double worst = 1;
    for (const smesh_element &element : mesh.elements)
        if (is_live(element))
            worst = std::min<double>(worst, element.quality);
    return worst;
}

// Points scattered over a square of side 10, badly joined.
face_elements badly_joined_square(int n)
{
    // The fixed seed gives the same points on each run, so that the swap counts can be compared.
    std::mt19937 generator(1);
    std::uniform_real_distribution<double> shift(-0.4, 0.4);
    face_elements face;
    for (int i = 0; i <= n; i++)
        for (int j = 0; j <= n; j++) {
            // Points on the border stay in place, which keeps the outline a square. Inner ones
            // move by at most 0.4 of a cell, so neighbours in a row or column remain at least 0.2
            // of a cell apart. The two draws happen in the order written, as braces guarantee.
            const bool inside = i > 0 && i < n && j > 0 && j < n;
            face.uv.push_back(
                {(i + (inside ? shift(generator) : 0)) * 10 / n, (j + (inside ? shift(generator) : 0)) * 10 / n});
        }
    for (int i = 0; i < n; i++)
        for (int j = 0; j < n; j++) {
            // The corners of a cell in counterclockwise order. With n = 40 a row has 41 points, so
            // cell (1, 2) has a = 43, b = 84, c = 85 and d = 44.
            const int a = i * (n + 1) + j, b = a + n + 1, c = b + 1, d = a + 1;
            const auto at = [&](int k) { return face.uv[static_cast<size_t>(k)]; };
            const auto turns = [&](int p, int q, int r) { return cross(at(q) - at(p), at(r) - at(p)) > 0; };
            // The longer diagonal wherever both are possible.
            const bool ac = turns(a, b, c) && turns(a, c, d), bd = turns(a, b, d) && turns(b, c, d);
            if (ac && (!bd || length(at(c) - at(a)) > length(at(d) - at(b))))
                face.elements.insert(face.elements.end(), {{a, b, c}, {a, c, d}});
            else
                face.elements.insert(face.elements.end(), {{a, b, d}, {b, c, d}});
        }
    return face;
}

void turn(vec3 &p)
{
    // The rows are of length 1 and at right angles, and the determinant is 1, so this is a
    // rotation: lengths, angles and qualities stay. The right side is complete before p is
    // assigned, so each row reads the old coordinates.
    p = {0.6 * p.x - 0.8 * p.y, 0.48 * p.x + 0.36 * p.y - 0.8 * p.z, 0.64 * p.x + 0.48 * p.y + 0.6 * p.z};
}

} // namespace

TEST(swap_pass, improves_a_plane_mesh_however_it_lies)
{
    const context_owner owner;
    int swaps[2] = {0, 0};
    for (const bool tilted : {false, true}) {
        const cad_model_ptr model = model_square(owner.context);
        smesh mesh;
        set_defaults(mesh);
        ASSERT_EQ(make_given_smesh(mesh, owner.context, model->cad, {badly_joined_square(40)}), 0);
        if (tilted) {
            // Vertices and the frame of the surface get the same rotation, so each vertex stays on
            // its surface at the same uv. The bounding box and the preparation come after it
            // because they were last done for the old coordinates.
            for (smesh_vertex &vertex : mesh.vertices)
                turn(vertex.xyz);
            for (vec3 *v : {&model->surfaces[0].o, &model->surfaces[0].x, &model->surfaces[0].y, &model->surfaces[0].z})
                turn(*v);
            smesh_compute_bbox(mesh);
            ASSERT_EQ(smesh_prepare(mesh), 0);
        }
        const double tolerance = tilted ? 20 : 1e-6; // the corners of the CAD did not turn
        const smesh_watch watch(mesh);
        const double worst = worst_quality(mesh);
        mesh.pass_stamp = 0;
        ASSERT_EQ(mpp_swap_pass(mesh, false), 0);
        EXPECT_EQ(watch.check(tolerance), "");
        // A square has the topology of a disc: at the start that is 1681 vertices - 4880 sides +
        // 3200 triangles = 1, and a swap changes none of these counts.
        EXPECT_EQ(smesh_euler(mesh), 1);
        EXPECT_GT(worst_quality(mesh), worst);
        EXPECT_GT(mesh.swapped_edges, 300);
        swaps[tilted] = mesh.swapped_edges;
        // The first count is saved before the second pass, since swapped_edges keeps adding up. Of
        // a pass that has settled, the difference may be no more than 5.
        for (smesh_element &element : mesh.elements)
            element.pass_stamp = mesh.pass_stamp;
        ASSERT_EQ(mpp_swap_pass(mesh, false), 0);
        EXPECT_LE(mesh.swapped_edges - swaps[tilted], 5);
    }
    // Lying at a slant may change some decisions through rounding, but the counts must agree
    // within 2 percent: of 1000 swaps, 20 may differ.
    EXPECT_NEAR(swaps[0], swaps[1], 0.02 * swaps[0]);
}

// Four tiles, whose middle vertices lie near the line x = 1: the two sides on it are the worse diagonals.
TEST(swap_pass, crosses_curves_only_where_geometry_need_not_stay)
{
    const context_owner owner;
    const cad_model_ptr model = model_tiles(owner.context, 2);
    std::vector<face_elements> faces;
    // The middles at 0.9 in one tile and 0.1 in the next are 0.2 apart across a common side of
    // length 1, so the swapped side would be far shorter.
    for (const double x : {0.9, 0.1, 0.9, 0.1})
        faces.push_back({{{0, 0}, {1, 0}, {1, 1}, {0, 1}, {x, 0.5}}, {{0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {3, 0, 4}}});
    for (const bool respected : {true, false}) {
        smesh mesh;
        set_defaults(mesh);
        if (!respected)
            mesh.option_flags &= ~smesh_option_respect_geometry;
        ASSERT_EQ(make_given_smesh(mesh, owner.context, model->cad, faces), 0);
        const smesh_watch watch(mesh);
        // The pass may look across curves in both rounds. With geometry respected it must still
        // leave them alone, otherwise each of the two sides is swapped and its curve edge is
        // deleted.
        ASSERT_EQ(mpp_swap_pass(mesh, true), 0);
        EXPECT_EQ(watch.check(), "");
        EXPECT_EQ(mesh.swapped_edges, respected ? 0 : 2);
        EXPECT_EQ(std::count_if(mesh.edges.begin(), mesh.edges.end(), [](const smesh_edge &e) { return !is_live(e); }),
                  respected ? 0 : 2);
        for (const smesh_element &element : mesh.elements)
            EXPECT_TRUE(element.supports.count == 1 || element.supports.count == 3); // its own, then both faces
    }
}

TEST(postprocess, keeps_every_model_whole)
{
    const context_owner owner;
    for (const auto make : {model_square, model_cylinder, model_sphere, model_torus, model_box, model_periodic_box})
        for (const int order : {1, 2})
            for (const bool quadrangles : {false, true}) {
                // A function pointer carries no default arguments, so the second one has to be
                // written out.
                const cad_model_ptr model = make(owner.context, {});
                SCOPED_TRACE(model->name + " of order " + std::to_string(order) + (quadrangles ? ", quadrangles" : ""));
                smesh mesh;
                set_defaults(mesh);
                mesh.element_order = order;
                ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 12, quadrangles), 0);
                smesh_watch watch(mesh);
                watch.before.uv_areas.clear(); // beside a pole they may change
                EXPECT_EQ(mpp_run(mesh), 0);
                EXPECT_EQ(watch.check(1e-3), ""); // the curves are sampled
                // The models differ in topology, so each brings its own number, such as 2 for a
                // sphere and 0 for a torus. A hole torn by a pass would change it.
                EXPECT_EQ(smesh_euler(mesh), model->euler);
                EXPECT_FALSE(mesh.element_grid);
            }
}

TEST(postprocess, reports_its_counters_in_order)
{
    const context_owner owner;
    const cad_model_ptr model = model_sphere(owner.context);
    smesh mesh;
    message_texts texts;
    set_defaults(mesh);
    mesh.state_flags = smesh_state_counters;
    // The receiver is in place before the mesh is made, so texts may hold more than the counters.
    // That is why just the last seven are compared.
    mesh.message = keep_text;
    mesh.message_data = &texts;
    ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 8), 0);
    EXPECT_EQ(mpp_run(mesh), 0);
    const char *names[] = {"operation.edge_swaped.count",
                           "operation.edge_collapsed.count",
                           "operation.ghost_removed.count",
                           "operation.vertices_inserted",
                           "corrections.folding.count",
                           "corrections.pinch.count",
                           "operation.quadratic.quadrangle.split.count"};
    // Without this check the unsigned subtraction below would wrap round when there are fewer than
    // seven texts. With ten, the loop reads indices 3 to 9. Searching backwards from position 0
    // asks whether a text begins with the name.
    ASSERT_GE(texts.size(), std::size(names));
    for (size_t i = 0; i < std::size(names); i++)
        EXPECT_EQ(texts[texts.size() - std::size(names) + i].rfind(std::string("VALID.Veldra.mpp.") + names[i], 0), 0u);
}

// Two passes within the faces and two across them, also where the first one finds nothing to swap.
TEST(postprocess, tells_of_every_swap_pass_in_debug_mode)
{
    const context_owner owner;
    const cad_model_ptr model = model_square(owner.context);
    smesh mesh;
    set_defaults(mesh);
    mesh.state_flags = smesh_state_debug;
    ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 8), 0);
    // Capturing starts after the mesh is made, so that the count covers the run alone.
    testing::internal::CaptureStdout();
    EXPECT_EQ(mpp_run(mesh), 0);
    const std::string said = testing::internal::GetCapturedStdout(), line = "ns(1) : 0 \n";
    int passes = 0;
    for (size_t at = said.find(line); at != std::string::npos; at = said.find(line, at + 1))
        passes++;
    EXPECT_EQ(passes, 4) << said;
}

// Where elements cross may stay unknown: then the run goes on with a warning.
TEST(postprocess, answers_when_memory_runs_out)
{
    const context_owner owner;
    const cad_model_ptr model = model_box(owner.context);
    int warnings = 0;
    for (const int order : {1, 2})
        every_allocation_fails_in_turn([&] {
            // The call returns the countdown that was set and turns failures off. It is put back
            // just before the run, so that each failure hits the run itself.
            const int64_t failing = orvel_memory_fail_after(-1); // not while the mesh is made
            smesh mesh;
            message_texts texts;
            set_defaults(mesh);
            mesh.element_order = order;
            mesh.message = keep_text;
            mesh.message_data = &texts;
            // The lambda returns a status, and ASSERT can only leave a function that returns
            // nothing, hence EXPECT.
            EXPECT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 2, order == 2), 0);
            orvel_memory_fail_after(failing);
            const int status = mpp_run(mesh);
            // Status 1 means that the run ended with a warning, which must be told exactly once.
            // With any other status there must be no message.
            EXPECT_EQ(texts.size(), status == 1 ? 1u : 0u);
            warnings += status == 1;
            return status;
        });
    // At least one of the failures has to end in a warning, or that way out was never tried.
    EXPECT_GT(warnings, 0);
}

TEST(postprocess, takes_a_mesh_without_elements)
{
    const context_owner owner;
    smesh mesh;
    set_defaults(mesh);
    // No model is involved here to supply the context, so it is set by hand, and the mesh is
    // prepared before the run.
    mesh.context = owner.context;
    ASSERT_EQ(smesh_prepare(mesh), 0);
    EXPECT_EQ(mpp_run(mesh), 0);
}
