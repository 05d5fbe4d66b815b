// What may collapse, and what the repairs make of short curves.
#include "kordo/xyztopo/collapse.h"

#include "kordo/core/identities.h"
#include "support/kordo_models.h"

namespace
{

// Joins two ends as the sewing does, in space alone or in the parameter plane too.
void join(kordo_curve &a, int end_a, kordo_curve &b, int end_b, bool uv = false)
{
    kordo_model &m = *a.face->model;
    kordo_model_merge_xyz_vertices(m, a.xyz_vertex_ids[end_a], b.xyz_vertex_ids[end_b]);
    kordo_curve_vertex(a, end_a).mark = kordo_mark_complete;
    if (uv)
        kordo_face_merge_uv_points(*a.face, a.uv_point_ids[end_a], b.uv_point_ids[end_b]);
}

void close_face(kordo_face &face)
{
    const int n = face.curves.count();
    for (int i = 0; i < n; i++)
        join(*face.curves[i], kordo_last_end, *face.curves[(i + 1) % n], kordo_first_end, true);
}

} // namespace

TEST(collapse, respects_what_is_imposed)
{
    const struct {
        uint32_t flags;
        bool respect, allowed;
    } cases[] = {{0, true, true},
                 {kordo_curve_required, true, false},
                 {kordo_curve_required, false, true},
                 {kordo_curve_point_curve, false, false},
                 {kordo_curve_required_discretization, false, false}};
    for (const auto &[flags, respect, allowed] : cases) {
        kordo_fixture f;
        kordo_curve &curve = *add_kordo_face(f, {}, {{{0, 0}, {1, 0}}})->curves[0];
        number_kordo_model(f);
        f.process->options.respect_required_entities = respect;
        curve.flags |= flags;
        EXPECT_EQ(kordo_curve_can_collapse(curve, false), allowed) << flags;
        EXPECT_EQ(f.model.required_discretization_conflicts, flags == kordo_curve_required_discretization);
    }
}

// The curves at both ends of the short one must not cross once its ends are one.
TEST(collapse, keeps_neighbours_apart)
{
    const struct {
        kordo_polyline before, after;
        bool allowed;
    } cases[] = {{{{-1, 1}, {-1, 0}, {0, 0}}, {{0.1, 0}, {1, 0}, {1, 1}}, true},
                 {{{1, -1}, {0.3, 1}, {0, 1}, {0, 0}}, {{0.1, 0}, {1, 0.2}, {1, 1}}, false}};
    for (const auto &[before, after, allowed] : cases) {
        kordo_fixture f;
        kordo_face &face = *add_kordo_face(f, {}, {before, {{0, 0}, {0.1, 0}}, after});
        number_kordo_model(f);
        join(*face.curves[0], 1, *face.curves[1], 0, true);
        join(*face.curves[1], 1, *face.curves[2], 0, true);
        EXPECT_EQ(kordo_curve_can_collapse(*face.curves[1], true), allowed);
    }
}

TEST(collapse, takes_curves_whose_ends_were_sewn_together_by_mistake)
{
    constexpr double pi = 3.141592653589793;
    const struct {
        double angle; // of an arc
        bool collapses;
    } cases[] = {{0.01, true}, {pi / 2, true}, {pi, false}};
    for (const auto &[angle, collapses] : cases) {
        kordo_fixture f;
        f.process->options.process_3d_topology = 1;
        kordo_face &face = *add_kordo_face(
            f, {.kind = model_surface::cylinder},
            {kordo_segment({0, 0}, {angle, 0}, 20), {{angle, 0}, {angle, 1}}, {{angle, 1}, {0, 1}}, {{0, 1}, {0, 0}}});
        number_kordo_model(f);
        close_face(face);
        join(*face.curves[0], 0, *face.curves[0], 1);
        ASSERT_EQ(kordo_collapse_false_closed_curves(f.model), 0);
        EXPECT_EQ(kordo_curve_is_present(face.curves[0]), !collapses) << angle;
    }
}

// Two curves a step apart, joined by a short one of a third face. One is free, the other one an edge of so many faces:
// of one or three, which lack a partner, or of two, which don't.
TEST(collapse, closes_the_gap_that_thin_curves_span)
{
    const struct {
        int pieces, faces;
        double gap;
        bool closes;
    } cases[] = {{1, 1, 4e-4, true},  {1, 1, 6e-4, false}, {2, 1, 4e-4, true}, {2, 1, 6e-4, false},
                 {1, 2, 4e-4, false}, {1, 3, 4e-4, true},  {2, 3, 4e-4, true}, {1, 3, 6e-4, false}};
    for (const auto &[pieces, faces, gap, closes] : cases) {
        SCOPED_TRACE(faces);
        kordo_fixture f;
        std::vector<kordo_polyline> parts;
        for (int i = 0; i < pieces; i++)
            parts.push_back({{0, i * gap / pieces}, {0, (i + 1) * gap / pieces}});
        kordo_face &low = *add_kordo_face(f, {}, {kordo_segment({0, 0}, {1, 0}, 4)});
        kordo_face &high = *add_kordo_face(f, {}, {kordo_segment({0, gap}, {1, gap}, 4)});
        kordo_face &side = *add_kordo_face(f, {}, parts);
        std::vector<kordo_face *> others;
        for (int i = 1; i < faces; i++)
            others.push_back(add_kordo_face(f, {}, {kordo_segment({0, gap}, {1, gap}, 4)}));
        number_kordo_model(f);
        kordo_curve &a = *low.curves[0], &b = *high.curves[0];
        for (const kordo_face *other : others) {
            join(*other->curves[0], 0, b, 0);
            join(*other->curves[0], 1, b, 1);
            kordo_model_merge_xyz_edges(f.model, other->curves[0]->xyz_edge_id, b.xyz_edge_id);
        }
        join(*side.curves[0], 0, a, 0);
        for (int i = 1; i < pieces; i++)
            join(*side.curves[i], 0, *side.curves[i - 1], 1, true);
        join(*side.curves[pieces - 1], 1, b, 0);
        int collapsed = 0;
        for (int round = 0; round < pieces; round++) {
            int count = 0;
            ASSERT_EQ(kordo_collapse_thin_curves(f.model, false, count), 0);
            collapsed += count;
            for (const kordo_curve *curve : side.curves) // as the sewing between two rounds does
                for (const int end : {0, 1})
                    kordo_curve_vertex(*curve, end).mark = kordo_mark_complete;
        }
        EXPECT_EQ(collapsed, closes ? pieces : 0);
        EXPECT_EQ(kordo_curve_vertex(a, 0).id == kordo_curve_vertex(b, 0).id, closes) << pieces;
        // The far ends of free curves follow: both leave one vertex side by side now.
        EXPECT_EQ(kordo_curve_vertex(a, 1).id == kordo_curve_vertex(b, 1).id, closes && faces == 1);
        EXPECT_EQ(check_kordo_model(f.model), "");
    }
}

// Curves that leave one vertex are joined at their far ends when they run together, whichever way they are defined.
TEST(collapse, zips_curves_by_their_place_and_not_by_their_direction)
{
    for (const bool reversed : {false, true}) {
        kordo_fixture f;
        kordo_polyline line = {{0, 0}, {0.3, 1e-4}, {1, 1e-4}};
        if (reversed)
            std::reverse(line.begin(), line.end());
        kordo_curve &a = *add_kordo_face(f, {}, {{{0, 0}, {0.6, 0}, {1, 0}}})->curves[0];
        kordo_curve &b = *add_kordo_face(f, {}, {line})->curves[0];
        number_kordo_model(f);
        join(a, 0, b, reversed);
        int count = 0;
        ASSERT_EQ(kordo_collapse_thin_curves(f.model, false, count), 0);
        EXPECT_EQ(kordo_curve_vertex(a, 1).id, kordo_curve_vertex(b, 1 - reversed).id);
    }
}

TEST(collapse, makes_one_vertex_of_degenerated_curves)
{
    const struct {
        const char *name;
        double height;    // of the curve on a cone with its apex at 1: it has a radius of 1 - height
        uint32_t flags;   // of the curve
        int uses, points; // of its edge; points of the CAD at its ends
        bool degenerates;
        bool joined = false; // its ends are one vertex before
    } cases[] = {{"at the apex", 1, 0, 1, 0, true},
                 {"between ends that became one vertex", 0.5, 0, 1, 0, true, true},
                 {"a step below it", 0.9, 0, 1, 0, false},
                 {"declared by the caller", 0.999, kordo_curve_degenerated_candidate, 2, 0, true},
                 {"shared", 1, 0, 2, 0, false},
                 {"between two points of the CAD", 1, 0, 1, 2, false}};
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        kordo_fixture f;
        kordo_face &face = *add_kordo_face(
            f, {.kind = model_surface::cone},
            {{{0, 0}, {1, 0}}, {{1, 0}, {1, c.height}}, {{1, c.height}, {0, c.height}}, {{0, c.height}, {0, 0}}});
        kordo_curve &curve = *face.curves[2];
        if (c.points)
            orvel_cad_edge_set_extremities(curve.cad_edge, 1, 2);
        number_kordo_model(f);
        curve.flags |= c.flags;
        if (c.uses == 2)
            kordo_model_merge_xyz_edges(f.model, curve.xyz_edge_id, face.curves[0]->xyz_edge_id);
        if (c.joined)
            join(curve, kordo_first_end, curve, kordo_last_end);
        ASSERT_EQ(kordo_face_merge_degenerated_ends(face), 0);
        EXPECT_EQ((curve.flags & kordo_curve_degenerated) != 0, c.degenerates);
        EXPECT_EQ(kordo_curve_vertex(curve, 0).id == kordo_curve_vertex(curve, 1).id, c.degenerates);
        EXPECT_TRUE(kordo_curve_has_length(face.curves[0]));
    }
}
