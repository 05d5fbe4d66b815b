// What a pass leaves in the model: shared points, periodic curves cut alike, and only what changed done again.
#include "linemesh/line_stage.h"
#include "linemesh/fixture.h"
#include "sizing/process.h"
#include "sizing/size_rules.h"
#include "support/allocation.h"

// A run on one of the models, with one size everywhere.
struct stage_fixture : line_fixture {
    explicit stage_fixture(cad_model_ptr (*make)(orvel_context *, const model_options &),
                           const model_options &options = {}, double size = 0.25)
        : line_fixture(make, options)
    {
        // The run works on the fixture's own mesher, so a test can look into the segments that a
        // stage call on the model has left there.
        run.lines = &mesher;
        run.params.physical_mode = size_mode_global;
        run.params.physical_size = size;
        // With the default size of 0.25 the bounds are 0.00025 and 25, too far away to override
        // the size that a test asks for.
        run.params.min_size = 1e-3 * size;
        run.params.max_size = 100 * size;
        std::strcpy(run.element_code, "p1");
    }

    // Adds the resolving of the sizes to the import of line_fixture, so a test that goes on to
    // generate() has to come through here first. A failed ASSERT leaves only this helper; the test
    // itself runs on.
    void import()
    {
        line_fixture::import();
        ASSERT_EQ(size_resolve_params(run), 0) << model->name;
    }

    // Needs an imported model. It may be called again for a later pass, and each time both checks
    // run on the whole mesher, not only on what that pass changed.
    void generate()
    {
        ASSERT_EQ(dcm_generate_line_mesh(*run.model), 0) << model->name << ' ' << messages;
        expect_consistent();
        expect_points_fit();
    }

    // Every edge finds its own points at the model points that it shares with the other faces.
    void expect_points_fit()
    {
        // Model and mesher keep their faces and edges in the same order, so one pair of indices
        // names the same edge in both. The two counts are asserted first because the loop below
        // indexes the points by segment.
        for (int f = 0; f < run.model->faces.count; f++) {
            for (int e = 0; e < run.model->faces[f].edges.count; e++) {
                const dcm_edge &edge = run.model->faces[f].edges[e];
                const line_mesh_edge &line = mesher.faces[f].edges[e];
                ASSERT_EQ(edge.points.count, line.point_count);
                ASSERT_EQ(edge.discretization.points.count, line.point_count);
                EXPECT_EQ(edge.points[0], edge.vertex_points[0]);
                EXPECT_EQ(edge.points.back(), edge.vertex_points[1]);
                // Point 0 has no segment that ends in it and is held by the vertex check above.
                // From there the end of segment k is point k, so n segments cover points 1 to n.
                int k = 1;
                for (const line_mesh_segment *s = line.first; s; s = s->next, k++) {
                    const vec3 &place = line_segment_vertex(*s, 1).xyz;
                    EXPECT_LT(length(run.model->xyz[edge.points[k]] - place), 1e-6 * model->diagonal) << model->name;
                }
            }
        }
    }
};

TEST(line_stage, faces_share_the_points_of_their_curves)
{
    for (const model_case &c : all_models()) {
        for (const bool coorientation : {true, false}) {
            stage_fixture f(c.make, {.samples = 64, .coorientation = coorientation, .reversed = true});
            f.import();
            f.build();
            // The size falls from a third of the length at the start to a twelfth at the end. Such
            // a cut is not symmetric, so a face that read a shared curve in the wrong direction
            // would miss its points.
            f.discretise([](const line_mesh_edge &edge, double share) { return edge.length() / (3 + 9 * share); });
            ASSERT_EQ(dcm_import_lineic_mesh(*f.run.model), 0);
            f.expect_points_fit();
        }
    }
}

TEST(line_stage, runs_on_every_model)
{
    for (const model_case &c : all_models()) {
        stage_fixture f(c.make, {.samples = 64});
        f.import();
        f.generate();
        EXPECT_EQ(f.messages, "") << c.name;
    }
}

TEST(line_stage, a_wrong_direction_in_the_cad_tears_no_faces_apart)
{
    for (const model_case &c : all_models()) {
        stage_fixture f(c.make, {.samples = 64});
        orvel_cad_face *face = nullptr;
        orvel_cad_edge *edge = nullptr;
        int32_t coorientation = 0;
        // A model without a face of number 1 has no direction to spoil and is passed over.
        if (orvel_cad_get_face(f.model->cad, 1, &face))
            continue;
        ASSERT_EQ(orvel_cad_face_get_edge(face, 1, &edge), 0);
        ASSERT_EQ(orvel_cad_edge_get_coorientation(edge, &coorientation), 0);
        // Has to happen before the import, which reads the direction from the CAD. Just one edge
        // of one face is turned, so it now contradicts the other face on its curve.
        ASSERT_EQ(orvel_cad_edge_set_coorientation(edge, coorientation == 1 ? -1 : 1), 0);
        f.import();
        f.generate();
    }
}

// The curves of a box along each axis, and which of them run against the first one.
constexpr int box_classes[3][4] = {{1, 5, -3, -7}, {2, 6, -4, -8}, {9, 10, 11, 12}};

// A box whose parallel curves all correspond to each other.
struct periodic_box : stage_fixture {
    // Imports the model itself, so tests that use it must not import again. The checks are EXPECT
    // because ASSERT returns from its function, which a constructor does not allow.
    explicit periodic_box(const model_options &options) : stage_fixture(model_box, options)
    {
        import();
        dcm &box = *run.model;
        box.flags |= dcm_periodic;
        box.periodicity = owned<periodic_mesh_classes>::make();
        EXPECT_EQ(multimap_init(box.periodicity->edge_classes, 3, 3, 20, 4), 0);
        EXPECT_EQ(hash_resize(box.periodicity->edge_pair_orientation, 10, 10), 0);
        for (int axis = 0; axis < 3; axis++) {
            for (const int curve : box_classes[axis]) {
                // The first curve of each row stands for its class, and orientations are stored
                // against it: for axis 0 the pairs (1, 1) and (1, 5) get 1, while (1, 3) and (1,
                // 7) get -1. Class keys start at 1, hence axis + 1.
                const int first = box_classes[axis][0], id = std::abs(curve);
                EXPECT_GT(multimap_insert(box.periodicity->edge_classes, axis + 1, id), 0);
                EXPECT_GT(hash_set(box.periodicity->edge_pair_orientation, {first, id}, curve > 0 ? 1 : -1), 0);
            }
        }
    }

    // Where the points of a curve lie along its axis.
    std::vector<double> places(int id, int axis)
    {
        // The start of the first segment, then the end of each one: n segments give n + 1 places.
        std::vector<double> found{line_segment_vertex(*edge(id).first, 0).xyz[axis]};
        for (const line_mesh_segment *s = edge(id).first; s; s = s->next)
            found.push_back(line_segment_vertex(*s, 1).xyz[axis]);
        // Rounding to nine decimals lets the lists be compared for equality although their curves
        // were computed apart.
        for (double &place : found)
            place = std::round(1e9 * place) / 1e9;
        // Curves that run against the first one list their points backwards; sorting removes that
        // difference.
        std::sort(found.begin(), found.end());
        return found;
    }

    void expect_cut_alike()
    {
        for (int axis = 0; axis < 3; axis++)
            for (const int curve : box_classes[axis])
                EXPECT_EQ(places(std::abs(curve), axis), places(box_classes[axis][0], axis)) << curve;
    }
};

TEST(line_stage, corresponding_curves_are_cut_alike)
{
    for (const bool coorientation : {true, false}) {
        periodic_box f({.coorientation = coorientation, .reversed = coorientation});
        ASSERT_EQ(line_mesh_build(f.mesher), 0);
        // The groups exist only after the build, and this call joins those of corresponding
        // curves.
        ASSERT_EQ(dcm_set_periodicities(*f.run.model), 0);
        f.expect_consistent();
        // The twelve curves of the box fall into one group for each axis.
        EXPECT_EQ(f.mesher.groups.count, 3);
        // The size grows along the edge, so a curve that runs the other way matches only if its
        // cut is mirrored.
        f.discretise([](const line_mesh_edge &, double share) { return 0.1 + 0.1 * share; });
        f.expect_cut_alike();
        // Starting the segments again must not lose the correspondence, so the three groups are
        // counted once more.
        ASSERT_EQ(line_mesh_recompute(f.mesher), 0);
        f.expect_consistent();
        EXPECT_EQ(f.mesher.groups.count, 3);
    }
}

TEST(line_stage, points_imposed_on_a_curve_correspond_on_the_others)
{
    periodic_box f({.reversed = true});
    orvel_dcad *dcad = orvel_dcad_new(f.model->cad);
    orvel_dcad_edge_discretization *given = nullptr;
    dcm_edge &imposed = dcm_edge_of(*f.run.model, *multimap_items(f.run.model->curves, 1).begin());
    ASSERT_EQ(orvel_dcad_get_edge_discretization(dcad, imposed.cad, &given), 0);
    ASSERT_EQ(orvel_dcad_edge_discretization_set_vertex_count(given, 1), 0);
    // Weights 0.7 and 0.3 put the point at three tenths of the curve. Mixing the two ends is exact
    // here because the sides of a box are straight. Being off the middle, the point also shows
    // whether reversed curves mirror it.
    const vec2 uv = 0.7 * imposed.support_uv[0] + 0.3 * imposed.support_uv[imposed.support_count - 1];
    const vec3 xyz = 0.7 * imposed.support_xyz[0] + 0.3 * imposed.support_xyz[imposed.support_count - 1];
    const double t = 0.7 * imposed.support_t[0] + 0.3 * imposed.support_t[imposed.support_count - 1];
    ASSERT_EQ(orvel_dcad_edge_discretization_set_vertex_coordinates(given, 1, t, uv.data(), xyz.data()), 0);
    ASSERT_EQ(orvel_dcad_edge_discretization_set_property(given, 2), 0);
    ASSERT_EQ(orvel_dcad_edge_discretization_set_property(given, 4), 0);
    // The model only borrows this object. The test deletes it at the end, after the last use of
    // the model.
    f.run.model->dcad = dcad;
    imposed.flags |= dcm_edge_imposed;
    f.generate();
    f.expect_cut_alike();
    for (const int curve : box_classes[0]) {
        const line_mesh_edge &edge = f.edge(std::abs(curve));
        // One imposed point makes two segments, although the size of 0.25 would cut a side of
        // length 1 into four.
        ASSERT_EQ(segment_count(edge), 2);
        const vec3 &place = line_segment_vertex(*edge.first, 1).xyz;
        for (const int axis : {1, 2}) // it stays on its curve
            EXPECT_EQ(place[axis], edge.source->support_xyz[0][axis]) << curve;
    }
    orvel_dcad_delete(dcad);
}

// Only the curve that changes is cut again, and only its faces are meshed again.
TEST(line_stage, a_later_pass_touches_what_changed)
{
    stage_fixture f(model_box);
    f.import();
    f.generate();
    dcm &model = *f.run.model;
    for (dcm_face &face : model.faces) {
        // Cleared so that a flag found after the second pass must have been set by that pass.
        face.flags &= ~dcm_face_to_mesh;
        for (dcm_edge &edge : face.edges)
            edge.flags = edge.id == 1 ? edge.flags | dcm_edge_remesh : edge.flags & ~dcm_edge_remesh;
    }
    // The size is halved at the points of all edges, not only those of curve 1. The other curves
    // must still keep their cut, because they are not marked for it.
    for (dcm_face &face : model.faces)
        for (const dcm_edge &edge : face.edges)
            for (const int point : edge.points)
                model.sizes[point].size() = 0.125f;
    f.run.pass = 2;
    f.run.flags |= run_update;
    f.generate();
    EXPECT_EQ(f.messages, "");
    for (int i = 0; i < model.faces.count; i++) {
        bool touched = false;
        for (const line_mesh_edge &edge : f.mesher.faces[i].edges) {
            // A face counts as touched if one of its edges lies on curve 1. That edge now has 1 /
            // 0.125 = 8 segments, the others keep 1 / 0.25 = 4.
            touched |= edge.source->id == 1;
            EXPECT_EQ(segment_count(edge), edge.source->id == 1 ? 8 : 4);
        }
        EXPECT_EQ((model.faces[i].flags & dcm_face_to_mesh) != 0, touched);
    }
}

TEST(line_stage, a_curve_that_a_repair_changed_is_announced_and_imported)
{
    stage_fixture f(model_box);
    f.import();
    f.generate();
    // The marks of the first pass are taken off on both sides, model and mesher, so that whatever
    // is marked below comes from the split.
    for (int i = 0; i < 6; i++) {
        for (dcm_edge &edge : f.run.model->faces[i].edges)
            edge.flags &= ~dcm_edge_remesh;
        for (line_mesh_edge &edge : f.mesher.faces[i].edges)
            edge.flags &= ~(line_edge_rediscretise | line_edge_changed);
    }
    line_mesh_segment *rest = nullptr;
    // Splits behind the back of the stage, as a repair would; the import alone has to notice it.
    ASSERT_EQ(line_mesh_segment_split(*f.edge(3).first, 0.1, rest), 0);
    ASSERT_EQ(dcm_import_lineic_mesh(*f.run.model), 0);
    f.expect_points_fit();
    EXPECT_EQ(f.messages, "The edge of id 3 has been rediscretized for correction or intersection purpose | 1\n");
    for (const dcm_face &face : f.run.model->faces)
        for (const dcm_edge &edge : face.edges)
            EXPECT_EQ((edge.flags & dcm_edge_remesh) != 0, edge.id == 3);
}

// Counts are points with both ends included, so 7 asks for 6 segments. Zero asks for nothing.
static int two_curves(int32_t id, int32_t *count, void *)
{
    *count = id == 1 ? 7 : 0;
    return id == 12 ? -1 : 0; // the last one refuses
}

TEST(line_stage, the_caller_may_require_point_counts)
{
    stage_fixture f(model_box);
    f.run.params.physical_mode = size_mode_local;
    f.run.params.sizes.edge_count.call = two_curves;
    // Curves without a required count follow this bound: two segments on a side of length 1. The
    // refusal for curve 12 ends the same way and does not stop the run.
    f.run.params.max_size = 0.5;
    f.import();
    f.generate();
    for (const line_mesh_face &face : f.mesher.faces)
        for (const line_mesh_edge &edge : face.edges)
            EXPECT_EQ(segment_count(edge), edge.source->id == 1 ? 6 : 2);
    EXPECT_TRUE(f.run.model->flags & dcm_imposed);
}

TEST(line_stage, exhausted_memory_is_reported_and_leaks_nothing)
{
    stage_fixture f(model_capped_cylinder, {.samples = 16});
    f.import(); // for the sizes
    every_allocation_fails_in_turn([&] {
        // Each attempt starts from a new model and a reset mesher, so nothing that a failed
        // attempt left half done reaches the next.
        f.run.model = owned<dcm>::make();
        f.reset();
        // This allocation may be the one that fails, and it has to count as a reported failure
        // like those inside the stage.
        if (!f.run.model)
            return -5;
        f.run.model->run = &f.run;
        f.run.model->cad = f.model->cad;
        const int status = dcm_import_cad(*f.run.model);
        return status ? status : dcm_generate_line_mesh(*f.run.model);
    });
}
