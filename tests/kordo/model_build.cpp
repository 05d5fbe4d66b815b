// From a CAD to a model, and what its analysis and summary say.
#include "kordo/core/model_build.h"

#include "kordo/core/identities.h"
#include "kordo/core/summary.h"
#include "support/allocation.h"
#include "support/kordo_models.h"

#include <filesystem>

namespace
{

// The model of a ready-made CAD in place of the fixture's own.
struct built_model : kordo_fixture {
    // Borrowed by model.cad below, so it has to live as long as the model is used.
    cad_model_ptr source;

    // The base fixture is complete before this initialiser runs, so its context can already make
    // the CAD.
    explicit built_model(cad_model_ptr (*make)(orvel_context *, const model_options &))
        : source(make(context, model_options{}))
    {
        // Only the model's pointer moves to the ready-made CAD; the fixture's own CAD stays where
        // it is.
        model.cad = source->cad;
    }
    // Members of this struct are destroyed after this body but before the base fixture. The
    // process therefore lets go of its input here, while the CAD in source still exists; left to
    // the base, it would come too late.
    ~built_model() { kordo_process_drop_input(*process); }
};

// A straight edge in uv from the first to the second of two points at data, for t from 0 to 1.
// From (2, 0) to (2, 1), t = 0.5 gives the point (2, 0.5), the derivative (0, 1) and a second
// derivative of zero. Each output may be null when the caller does not want it.
int run_along(double t, double uv[2], double duv[2], double dduv[2], void *data)
{
    const vec2 *ends = static_cast<const vec2 *>(data), step = ends[1] - ends[0], at = ends[0] + t * step;
    for (int k = 0; k < 2; k++) {
        if (uv)
            uv[k] = at[k];
        if (duv)
            duv[k] = step[k];
        if (dduv)
            dduv[k] = 0;
    }
    return 0;
}

// Goes face by face, so an edge between two faces counts once for each of them, and curves of
// wires do not count.
int count_curves(const kordo_model &model)
{
    int count = 0;
    for (const kordo_face *face : model.faces)
        count += face->curves.count();
    return count;
}

// Puts nothing between the texts, as a line brings its own line break; a search can thus include
// the break.
std::string joined(const message_texts &texts)
{
    std::string all;
    for (const std::string &text : texts)
        all += text;
    return all;
}

} // namespace

// Each of the six faces brings four curves of its own and nothing is joined yet: 6 * 4 = 24
// curves, as many edges in space, and two vertices for each, 48. The cube is then sewn by hand and
// analysed again.
TEST(model_build, a_cube_falls_apart_into_free_curves)
{
    built_model f(model_box);
    kordo_model &m = f.model;
    ASSERT_EQ(kordo_model_build(m), 0);
    // The second round shows that initialising starts afresh: the counts have to stay as they are
    // and not double.
    for (int run = 0; run < 2; run++) {
        ASSERT_EQ(kordo_initialise_topology(m), 0);
        EXPECT_EQ(check_kordo_model(m), "");
        EXPECT_EQ(m.faces.count(), 6);
        EXPECT_EQ(count_curves(m), 24);
        EXPECT_EQ(m.xyz_edges.count(), 24);
        EXPECT_EQ(m.xyz_vertices.count(), 48);
        // The square root of 3, for a cube with sides of 1.
        EXPECT_NEAR(m.diagonal, 1.7320508, 1e-7);
        ASSERT_EQ(kordo_model_analyse_topology(m), 0);
        EXPECT_EQ(m.counts.free_curves, 24);
    }
    // Edge ids start at 1. With j below i each pair comes up once and no edge is merged with
    // itself.
    for (int i = 1; i <= 24; i++)
        for (int j = 1; j < i; j++) {
            const kordo_curve &a = *m.edge_curve_refs[i].curve, &b = *m.edge_curve_refs[j].curve;
            // Two curves along one side of the cube may run in opposite directions, so their ends
            // cannot be compared one to one. The middle of the ends does not depend on direction,
            // and the twelve sides of a cube all have different middles.
            if (length(0.5 * (kordo_curve_end(a, 0).xyz + kordo_curve_end(a, 1).xyz) -
                       0.5 * (kordo_curve_end(b, 0).xyz + kordo_curve_end(b, 1).xyz)) < 1e-9)
                kordo_model_merge_xyz_edges(m, i, j);
        }
    // The counts are those of the last analysis, so merging needs another one. Now each edge has
    // exactly two curves: one would be free, three or more would be of high order.
    ASSERT_EQ(kordo_model_analyse_topology(m), 0);
    EXPECT_EQ(m.counts.free_curves, 0);
    EXPECT_EQ(m.counts.high_order_curves, 0);
}

TEST(model_build, sizes_come_from_what_there_is)
{
    // A value of -1 means that the case leaves this number open. The diagonals are those of a
    // square with sides of 2, sqrt(4 + 4), and of one with sides of 10, sqrt(100 + 100).
    const struct {
        cad_model_ptr (*make)(orvel_context *, const model_options &);
        int faces, curves, wires, points;
        double diagonal;
    } cases[] = {{model_disc, 1, -1, 0, 0, std::sqrt(8)},
                 {model_embedded_point, 1, 5, 0, 1, std::sqrt(200)},
                 {model_wire, 0, 0, 1, 0, -1},
                 {model_torus, 1, -1, 0, 0, -1}};
    for (const auto &[make, faces, curves, wires, points, diagonal] : cases) {
        built_model f(make);
        ASSERT_EQ(kordo_model_build(f.model), 0);
        ASSERT_EQ(kordo_initialise_topology(f.model), 0);
        ASSERT_EQ(kordo_model_analyse_topology(f.model), 0);
        EXPECT_EQ(check_kordo_model(f.model), "");
        EXPECT_EQ(f.model.faces.count(), faces);
        EXPECT_EQ(f.model.wires.count(), wires);
        EXPECT_EQ(f.model.counts.internal_points, points);
        if (curves >= 0) {
            EXPECT_EQ(count_curves(f.model), curves);
        }
        if (diagonal >= 0) {
            EXPECT_NEAR(f.model.diagonal, diagonal, 1e-3);
        }
        // Holds for the open cases too: a wire without any face still has to give the model a
        // size.
        EXPECT_GT(f.model.diagonal, 0);
    }
}

TEST(model_build, a_model_without_faces_or_curves_has_a_status)
{
    kordo_fixture f;
    // The fixture has a CAD here, but with nothing in it; below there is no CAD at all. Both end
    // in the same status.
    EXPECT_EQ(kordo_model_build(f.model), -1);
    f.model.cad = nullptr;
    EXPECT_EQ(kordo_model_build(f.model), -1);

    // A whole sphere without an edge: its size comes from the surface.
    model_surface sphere{.kind = model_surface::sphere};
    kordo_fixture g;
    orvel_cad_face *face = orvel_cad_face_new(g.cad, 1, evaluate_model_surface, &sphere);
    // A full turn in u and from pole to pole in v. As the face has no edges, this range alone says
    // how far the surface goes.
    const double u[2] = {0, 6.283185307179586}, v[2] = {-1.5707963267948966, 1.5707963267948966};
    orvel_cad_face_set_surface_parametric_range(face, u, v);
    // Two points coincide and the third is 0.001 away in u. A size taken from their spread would
    // be far too small for the check on the diagonal below.
    for (const double at : {1.0, 1.0, 1.001}) { // points tell nothing of it
        const double uv[2] = {at, 0.5};
        orvel_cad_point_new(face, 9, uv);
    }
    ASSERT_EQ(kordo_model_build(g.model), 0);
    ASSERT_EQ(kordo_initialise_topology(g.model), 0);
    ASSERT_EQ(kordo_model_analyse_topology(g.model), 0);
    EXPECT_GT(g.model.diagonal, 1);
    EXPECT_EQ(check_kordo_model(g.model), "");
}

TEST(model_build, every_failing_allocation_is_reported)
{
    every_allocation_fails_in_turn([] {
        // Suspends the countdown to the failing allocation and keeps what is left of it, so that
        // the fixture is built undisturbed. It is put back right after, and only the three steps
        // under test can fail.
        const int64_t left = orvel_memory_fail_after(-1);
        built_model f(model_embedded_point);
        orvel_memory_fail_after(left);
        // A failing step leaves the function with its status, so the helper sees the first failure
        // whichever step it comes from, and the fixture is destroyed on each path.
        TRY(kordo_model_build(f.model));
        TRY(kordo_initialise_topology(f.model));
        return kordo_model_analyse_topology(f.model);
    });
}

// Gives the surface a growing number of evaluations before it fails, so the failure moves through
// the build and on into the analysis. Either the build reports it, or the model that results has
// to be consistent.
TEST(model_build, a_surface_that_fails_costs_a_face_at_most)
{
    // The first corner is repeated at the end, so that side i can run from corner i to corner i +
    // 1 for all four sides.
    const vec2 corners[5] = {{0, 0}, {2, 0}, {2, 1}, {0, 1}, {0, 0}};
    int built = 0, discarded = 0;
    // Steps by one up to 16 and then ever wider, by 2 at 16 and by 11 at 160: early failures are
    // tried one by one, later ones are sampled. Ten runs with the face intact and evaluations to
    // spare end the loop.
    for (int calls = 0; built < 10; calls += 1 + calls / 16) {
        // Keeps the test from running on for ever if the face never gets through.
        ASSERT_LT(calls, 10000);
        kordo_fixture f;
        failing_surface surface{{.kind = model_surface::cylinder}, calls};
        orvel_cad_face *face = orvel_cad_face_new(f.cad, 1, evaluate_or_fail, &surface);
        for (int i = 0; i < 4; i++)
            orvel_cad_edge_new(face, i + 1, 0, 1, run_along, const_cast<vec2 *>(corners + i));
        // A build that gives up with a status is a permitted outcome; the next run allows more
        // evaluations.
        if (kordo_model_build(f.model) != 0)
            continue;
        ASSERT_EQ(kordo_initialise_topology(f.model), 0);
        ASSERT_EQ(kordo_model_analyse_topology(f.model), 0);
        EXPECT_EQ(check_kordo_model(f.model), "");
        discarded += f.model.removed_face_collapsed_count;
        // Adds one only if the surface never ran out and the face survived.
        built += surface.calls_left > 0 && f.model.counts.removed_faces == 0;
        // With evaluations left over the surface has not failed, so all four sides have to be
        // there, each without a neighbour.
        if (surface.calls_left > 0) {
            EXPECT_EQ(f.model.counts.free_curves, 4);
        }
    }
    // Without this the test could pass although no run had ever lost its face and still gone on.
    EXPECT_GT(discarded, 0);
}

// Seven equal squares give 28 curves. Each change below is meant to show up in particular counts,
// and the analysis has to keep them apart.
TEST(analysis, counts_each_kind_once)
{
    kordo_fixture f;
    for (int i = 0; i < 7; i++)
        add_kordo_face(f, {}, kordo_rectangle({0, 0}, {1, 1}));
    number_kordo_model(f);
    kordo_model &m = f.model;
    // Puts the first curve of each square on one edge: seven curves of high order, but a single
    // edge.
    for (int i = 1; i < 7; i++)
        kordo_model_merge_xyz_edges(m, m.faces[0]->curves[0]->xyz_edge_id, m.faces[i]->curves[0]->xyz_edge_id);
    const kordo_face &face = *m.faces[0];
    // One curve with two flags, which has to appear under both counts.
    face.curves[1]->flags |= kordo_curve_degenerated | kordo_curve_small;
    face.curves[2]->flags &= ~kordo_curve_boundary;
    kordo_curve_remove(*face.curves[3]);
    // The only face marked as right in uv, which leaves the other six to be counted as wrong.
    m.faces[1]->flags |= kordo_face_uv_ok | kordo_face_rescaled;
    m.faces[2]->curves[1]->flags |= kordo_curve_tiny_uv;
    // Both ends become one vertex, which makes the curve a closed one; it still counts as free.
    kordo_model_merge_xyz_vertices(m, m.faces[2]->curves[1]->xyz_vertex_ids[0],
                                   m.faces[2]->curves[1]->xyz_vertex_ids[1]);
    ASSERT_EQ(kordo_model_analyse_topology(m), 0);
    const kordo_topology_counts &c = m.counts;
    EXPECT_EQ(c.high_order_curves, 7);
    EXPECT_EQ(c.whole_high_order_edges(), 1);
    // Of 28 curves, seven are of high order, and the degenerated, the internal and the removed one
    // drop out: 28 - 7 - 3 = 18.
    EXPECT_EQ(c.free_curves, 18);
    EXPECT_EQ(c.degenerated_curves, 1);
    EXPECT_EQ(c.small_curves, 1);
    EXPECT_EQ(c.internal_curves, 1);
    EXPECT_EQ(c.collapsed_curves, 1);
    EXPECT_EQ(c.closed_curves, 1);
    EXPECT_EQ(c.micro_curves, 1);
    EXPECT_EQ(c.uv_wrong_faces, 6);
    EXPECT_EQ(c.tight_faces, 1);
}

TEST(summary, has_lines_for_people_and_for_programs)
{
    // The two options work independently: 14 lines for people and 19 for programs make 33 when
    // both are asked for.
    const struct {
        int verbose, valid;
        size_t lines;
        const char *holds;
    } cases[] = {{0, 0, 0, ""},
                 {5, 0, 5, "** Free curves : 4\n"},
                 {10, 0, 14, "   Removed faces : 0\n"},
                 {0, 1, 19, "VALID.Kordo.free_curve.count = 4\n"},
                 {10, 1, 33, "VALID.Kordo.support.filtering_eps = 0.000000e+00\n"}};
    for (const auto &[verbose, valid, lines, holds] : cases) {
        kordo_fixture f;
        add_kordo_face(f, {}, kordo_rectangle({0, 0}, {1, 1}));
        number_kordo_model(f);
        ASSERT_EQ(kordo_model_analyse_topology(f.model), 0);
        f.process->options.verbose_level = verbose;
        f.process->options.valid = valid;
        // Drops what the steps before have said, so that only the summary is counted.
        f.texts.clear();
        kordo_print_summary(f.model);
        EXPECT_EQ(f.texts.size(), lines) << joined(f.texts);
        EXPECT_NE(joined(f.texts).find(holds), std::string::npos) << joined(f.texts);
        // Conflicts add one line whatever the options say, even where the summary is otherwise
        // silent.
        f.model.required_discretization_conflicts = 3;
        f.texts.clear();
        kordo_print_summary(f.model);
        EXPECT_EQ(f.texts.size(), lines + 1);
    }
}

TEST(summary, dumps_the_curves_as_meshes)
{
    kordo_fixture f;
    kordo_face &face = *add_kordo_face(f, {}, kordo_rectangle({0, 0}, {1, 1}, 5));
    add_kordo_face(f, {.o = {0, 0, 1}}, kordo_rectangle({0, 0}, {1, 1}));
    number_kordo_model(f);
    // A reversed edge gets its number with a minus sign, hence the first tag of -2 below, as curve
    // 1 has been removed.
    orvel_cad_edge_set_orientation(face.curves[1]->cad_edge, -1);
    kordo_curve_remove(*face.curves[0]);
    face.curves[3]->flags |= kordo_curve_degenerated;
    const std::string base = std::filesystem::temp_directory_path() / "kordo_summary_test";
    ASSERT_EQ(kordo_dump_meshes(f.model, base.c_str()), 0);
    // Three curves of five pieces are left in the first face: 3 * 6 vertices and 3 * 5 edges. The
    // second has four curves of one piece. The file of the whole model also leaves out the
    // degenerated curve, so 12 + 8 vertices and 10 + 4 edges, and its tags are the numbers of the
    // faces.
    const struct {
        const char *file;
        int vertices, edges, last_tag;
    } cases[] = {{".xyz.00001.mesh", 18, 15, 4}, {".uv.00002.mesh", 8, 4, 4}, {".mesh", 20, 14, 2}};
    for (const auto &[name, vertices, edges, last_tag] : cases) {
        orvel_mesh *mesh = orvel_mesh_new_in_memory(f.context);
        ASSERT_EQ(orvel_mesh_read_mesh(mesh, (base + name).c_str()), 0) << name;
        int32_t count = 0, tag = 0;
        orvel_mesh_get_vertex_count(mesh, &count);
        EXPECT_EQ(count, vertices) << name;
        orvel_mesh_get_edge_count(mesh, &count);
        EXPECT_EQ(count, edges) << name;
        // The count is that of the edges by now, so this asks for the last one.
        orvel_mesh_get_edge_tag(mesh, count, &tag);
        EXPECT_EQ(tag, last_tag) << name;
        orvel_mesh_get_edge_tag(mesh, 1, &tag);
        EXPECT_EQ(tag, name == cases[0].file ? -2 : 1) << name;
        orvel_mesh_delete(mesh);
    }
    // Goes by the common prefix, so files that the cases above do not read are removed as well.
    for (const auto &entry : std::filesystem::directory_iterator(std::filesystem::temp_directory_path()))
        if (entry.path().string().starts_with(base))
            std::filesystem::remove(entry);

    f.texts.clear();
    f.process->options.verbose_level = 100;
    ASSERT_EQ(kordo_dump_dcad(f.model), 0);
    EXPECT_EQ(f.texts.size(), 17u);
}

// A circle by itself leaves open where its cylinder ends; other curves around it may come in parts, whose points lie in
// any copy of the period.
TEST(model_build, a_border_needs_another_one_around_the_surface)
{
    // The second border has two parts, from 0 to 0.6 of a turn and from there through 0.8 back to
    // 0. The last step looks like a long way back but is a short one forward, as 0 and a full turn
    // are the same place: 0.6 + 0.4 make one turn.
    constexpr double turn = 2 * M_PI, part = 0.6 * turn;
    const kordo_polyline circle = kordo_segment({0, 0}, {turn, 0}, 20);
    const struct {
        std::vector<kordo_polyline> curves;
        bool bounded;
    } cases[] = {{{circle}, false},
                 {{circle, {{0, 2}, {part / 2, 2}, {part, 2}}, {{part, 2}, {0.8 * turn, 2}, {0, 2}}}, true}};
    for (const auto &[curves, bounded] : cases) {
        kordo_fixture f;
        kordo_face &face = *add_kordo_face(f, {.kind = model_surface::cylinder}, curves);
        // Replaces the face's copy by a clone of the one in the CAD, whose edges are there by now.
        // It is a clone again, so the face does not hold the CAD's own object.
        orvel_cad_face_delete(face.cad_face);
        ASSERT_EQ(orvel_cad_get_face(f.cad, 1, &face.cad_face), 0);
        face.cad_face = orvel_cad_face_clone(face.cad_face); // with the edges
        // An open end is no error of the call: the status is 0 in both cases, and only the flag
        // and a message tell that the face is given up.
        ASSERT_EQ(kordo_face_find_periods(face), 0);
        EXPECT_EQ((face.flags & kordo_face_to_discard) == 0, bounded);
        EXPECT_EQ(f.texts.empty(), bounded);
    }
}
