// Measures and edits of curves: after each the model is sound, and an edit that fails has changed nothing.
#include "kordo/xyztopo/curve_edits.h"

#include "kordo/core/identities.h"
#include "kordo/xyztopo/collapse.h"
#include "kordo/xyztopo/proximity_grid.h"
#include "support/allocation.h"
#include "support/kordo_models.h"

#include <random>

namespace
{

// Builds small models, edits one or two of their curves and compares the outcome with coordinates
// worked out by hand. Before an edit that may be refused or fail, describe writes the state of the
// model as a text, and an equal text afterwards shows that nothing was touched. After an edit that
// succeeds, check_kordo_model has to return an empty text. Models get their numbers from
// number_kordo_model before they are edited, and the proximity grid, where a test needs it, is
// built after that.
constexpr double pi = 3.141592653589793;

// Everything about a model that an edit may change.
std::string describe(const kordo_model &m)
{
    std::string text;
    const auto put = [&text](const char *what, const auto &...values) {
        text += what;
        ((text += ' ' + std::to_string(values)), ...);
        text += '\n';
    };
    const auto put_all = [&](const char *what, const auto &list) {
        for (int i = 0; i < list.count; i++)
            put(what, list[i]);
    };
    // Keys are written in the order in which the set holds them, counted from 1. An undo that puts
    // a key back at another place therefore shows up as a change.
    const auto put_set = [&](const char *what, const int_set &set) {
        for (int i = 1; i <= set.count(); i++)
            put(what, set.key(i));
    };
    for (const kordo_face *face : m.faces) {
        put("face", face->curves.count(), face->split_mark_counter);
        for (const kordo_curve *c : face->curves) {
            put("curve", c->flags, c->first_sample, c->last_sample, c->xyz_edge_id, c->xyz_vertex_ids[0],
                c->xyz_vertex_ids[1], c->uv_point_ids[0], c->uv_point_ids[1], c->lt0, c->lt1, c->xyz_length);
            for (const curve_sample &s : c->samples)
                put("sample", s.t, s.uv.x, s.uv.y, s.xyz.x, s.xyz.y, s.xyz.z);
            for (const kordo_curve_source &s : c->sources)
                put("source", s.cad_edge != nullptr, s.first, s.last);
            put_set("in cell", c->cells);
        }
        // The index and the id are both written, since they may differ once a point is merged into
        // another.
        for (int id = 1; id <= face->uv_points.count(); id++) {
            const kordo_uv_point &point = *face->uv_points[id];
            put("uv point", id, point.id, point.use_count, point.split_mark);
            put_all("of edge", point.edge_ids);
        }
    }
    for (int id = 1; id <= m.xyz_vertices.count(); id++) {
        put("vertex", id, m.xyz_vertices[id]->id, m.xyz_vertices[id]->mark);
        put_set("of edge", m.xyz_vertices[id]->edge_ids);
        put_set("of face", m.xyz_vertices[id]->face_ids);
        put_all("alias", m.xyz_vertices[id]->aliases);
    }
    for (int id = 1; id <= m.xyz_edges.count(); id++)
        put("edge", id, m.xyz_edges[id]->id, m.xyz_edges[id]->use_count, m.edge_curve_refs[id].curve != nullptr);
    for (const int_set &cell : m.grid_cells)
        put_set("cell", cell);
    put("counts", m.required_discretization_conflicts, m.edge_curve_refs.count);
    return text;
}

// A quarter circle of radius 1 on a cylinder, from n equal steps.
kordo_curve &add_quarter(kordo_fixture &f, int n)
{
    kordo_face &face = *add_kordo_face(f, {.kind = model_surface::cylinder}, {kordo_segment({0, 0}, {pi / 2, 0}, n)});
    number_kordo_model(f);
    return *face.curves[0];
}

void expect_at(const curve_sample &s, const vec3 &p, double tolerance)
{
    EXPECT_LT(length(s.xyz - p), tolerance) << s.xyz.x << ' ' << s.xyz.y << ' ' << s.xyz.z;
}

} // namespace

TEST(curve_edits, lengths_between_places_add_up)
{
    kordo_fixture f;
    std::mt19937 random(3);
    std::uniform_real_distribution<double> coordinate(0, 1);
    kordo_polyline points;
    for (int i = 0; i < 9; i++)
        points.push_back({coordinate(random), coordinate(random)});
    // The surface stretches x by 3, so that lengths in space and in the parameter plane differ and
    // can't be mistaken for each other.
    kordo_curve &curve = *add_kordo_face(f, {.x = {3, 0, 0}}, {points})->curves[0];
    curve.first_sample = 2;
    curve.last_sample = 7;
    kordo_curve_update_lengths(curve);
    for (int k = 2; k < 7; k++)
        for (const double t : {0.0, 0.3, 1.0}) {
            // A place is a segment and a part of it. The valid samples 2 to 7 span the segments 2
            // to 6, and their end has two names: segment 6 at 1, used here, and segment 7 at 0,
            // used for the parameter plane below. Both have to work.
            EXPECT_NEAR(kordo_curve_xyz_polyline_length(curve, 2, 0, k, t) +
                            kordo_curve_xyz_polyline_length(curve, k, t, 6, 1),
                        curve.xyz_length, 1e-14);
            EXPECT_NEAR(kordo_curve_uv_polyline_length(curve, 2, 0, k, t) +
                            kordo_curve_uv_polyline_length(curve, k, t, 7, 0),
                        curve.uv_length, 1e-14);
        }
    // A single valid sample leaves no segment, so all lengths are exactly 0.
    curve.last_sample = 2;
    kordo_curve_update_lengths(curve);
    EXPECT_EQ(curve.xyz_length + curve.uv_length + kordo_curve_xyz_polyline_length(curve, 2, 0, 2, 0), 0);
}

TEST(curve_edits, a_quarter_circle_is_cut_at_half_and_mended)
{
    kordo_fixture f;
    kordo_curve &curve = add_quarter(f, 64), *piece = nullptr;
    // Segment 32 at 0 is the sample in the middle, at an angle of pi / 4. A cut right on a sample
    // is allowed as long as it isn't an end of the curve.
    ASSERT_EQ(kordo_curve_split(curve, 32, 0, 0, false, false, piece), 0);
    ASSERT_TRUE(piece);
    EXPECT_EQ(check_kordo_model(f.model), "");
    expect_at(kordo_curve_end(curve, 1), {std::sqrt(0.5), std::sqrt(0.5), 0}, 1e-12);
    expect_at(kordo_curve_end(*piece, 1), {0, 1, 0}, 1e-12);
    EXPECT_NEAR(curve.xyz_length, pi / 4, 1e-3);
    EXPECT_NEAR(piece->xyz_length, pi / 4, 1e-3);
    EXPECT_EQ(&kordo_curve_vertex(curve, 1), &kordo_curve_vertex(*piece, 0));
    EXPECT_EQ(kordo_curve_vertex(curve, 1).edge_ids.count(), 2);
    EXPECT_EQ(kordo_curve_vertex(*piece, 1).edge_ids.count(), 1);
    EXPECT_NEAR(kordo_curve_merge(curve, *piece)->xyz_length, pi / 2, 1e-3);
}

TEST(curve_edits, both_parts_of_a_cut_keep_their_side)
{
    const kordo_polyline points = {{9, 9}, {0, 0}, {1, 0}, {2, 1}, {3, 1}, {9, 9}}; // the outer ones aren't valid
    for (const bool first_to_new : {false, true})
        for (const bool seam : {false, true}) {
            kordo_fixture f;
            kordo_face &face = *add_kordo_face(f, {}, {points});
            number_kordo_model(f);
            ASSERT_EQ(kordo_proximity_grid_build(f.model), 0);
            kordo_curve &curve = *face.curves[0], *piece = nullptr;
            // The range of the source has to follow that of the samples, as the cut shares out
            // both and they are compared below.
            curve.first_sample = curve.sources[0].first = 1;
            curve.last_sample = curve.sources[0].last = 4;
            kordo_curve_update_lengths(curve);
            curve.lt1 = 10;
            curve.flags |= kordo_curve_end_required[0] | kordo_curve_end_corner[1] | kordo_curve_ridge;
            const double length = curve.xyz_length;
            // Segment 2 runs from (1, 0) to (2, 1), so the cut lies at (1.5, 0.5). With seam set,
            // both parts keep the whole segment instead: the first ends at (2, 1), the second
            // starts at (1, 0), and together they are longer by the square root of 2. They then
            // have two uv points, tied by one split mark, but still a single vertex in space.
            ASSERT_EQ(kordo_curve_split(curve, 2, 0, 0.5, seam, first_to_new, piece), 0);
            ASSERT_TRUE(piece);
            EXPECT_EQ(check_kordo_model(f.model), "");
            EXPECT_EQ(face.curves[piece->index_in_face], piece);

            const kordo_curve &first = first_to_new ? *piece : curve, &second = first_to_new ? curve : *piece;
            expect_at(kordo_curve_end(first, 0), {0, 0, 0}, 1e-12);
            expect_at(kordo_curve_end(first, 1), seam ? vec3{2, 1, 0} : vec3{1.5, 0.5, 0}, 1e-12);
            expect_at(kordo_curve_end(second, 0), seam ? vec3{1, 0, 0} : vec3{1.5, 0.5, 0}, 1e-12);
            expect_at(kordo_curve_end(second, 1), {3, 1, 0}, 1e-12);
            EXPECT_NEAR(first.xyz_length + second.xyz_length, length + (seam ? std::sqrt(2) : 0), 1e-12);
            EXPECT_EQ(first.lt0, 0);
            EXPECT_EQ(first.lt1, second.lt0);
            // The cut halves the length, 1.707 of 3.414, and so also the range of lt, which was
            // set to 0 to 10 above.
            EXPECT_NEAR(first.lt1, 5, 1e-12);
            EXPECT_EQ(second.lt1, 10);

            EXPECT_EQ(kordo_curve_uv_point(first, 1).id == kordo_curve_uv_point(second, 0).id, !seam);
            EXPECT_TRUE(kordo_face_uv_points_same_split(face, first.uv_point_ids[1], second.uv_point_ids[0]));
            EXPECT_EQ(kordo_curve_vertex(first, 1).id, kordo_curve_vertex(second, 0).id);
            constexpr uint32_t ends = 0x3f000000;
            // Flags of an end stay with the part that has this end, and the new ends at the cut
            // get none. The ridge belongs to the whole curve and goes to both parts.
            EXPECT_EQ(first.flags & ends, kordo_curve_end_required[0]);
            EXPECT_EQ(second.flags & ends, kordo_curve_end_corner[1]);
            for (const kordo_curve *part : {&first, &second}) {
                EXPECT_TRUE(part->flags & kordo_curve_ridge);
                EXPECT_EQ(part->sources[0].first, part->first_sample);
                EXPECT_EQ(part->sources[0].last, part->last_sample);
                EXPECT_EQ(kordo_curve_xyz_edge(*part).use_count, 1);
                // The grid was built before the cut, so the split itself has to enter the edges of
                // both parts into the cells.
                const int cell = kordo_proximity_grid_cell_of_point(f.model, kordo_curve_end(*part, 0).xyz);
                EXPECT_TRUE(hash_find(f.model.grid_cells[cell], part->xyz_edge_id));
            }
        }
}

TEST(curve_edits, a_cut_at_an_end_is_refused)
{
    kordo_fixture f;
    kordo_curve &curve = add_quarter(f, 3);
    const std::string before = describe(f.model);
    const struct {
        int k;
        double t;
    } cases[] = {{-1, 0.5}, {3, 0}, {0, 0}, {2, 1}, {1, NAN}, {1, 1.5}};
    for (const auto &[k, t] : cases) {
        // The pointer starts out set, so that the check below proves that a refusal clears it. A
        // refusal is no error, the status stays 0. With three segments, (0, 0) is the first end,
        // (2, 1) and (3, 0) are the last one, and the other places lie outside or are no number.
        kordo_curve *piece = &curve;
        EXPECT_EQ(kordo_curve_split(curve, k, 0, t, false, false, piece), 0);
        EXPECT_EQ(piece, nullptr) << k << ' ' << t;
    }
    EXPECT_EQ(describe(f.model), before);
}

// The edge runs slowly at first, and the cut still lies where it was wanted.
TEST(curve_edits, a_cut_lies_at_its_part_of_the_chord)
{
    kordo_fixture f;
    kordo_curve &curve = add_quarter(f, 1), *piece = nullptr;
    const auto uneven = [](double t, double *uv, double *, double *, void *) {
        // Taking a quarter of the parameter would give 1 / 64 of the angle, about 1.4 degrees. The
        // point of the arc above a quarter of the chord lies at about 24.3 degrees, which this
        // edge reaches at t = 0.65.
        uv[0] = t * t * t * pi / 2;
        uv[1] = 0;
        return 0;
    };
    orvel_cad_edge *edge = orvel_cad_edge_new(curve.face->cad_face, 99, 0, 1, uneven, nullptr);
    ASSERT_TRUE(edge);
    // The swap leaves the former CAD edge in the local pointer, and that is the one deleted. The
    // parameter of the new edge ends at 1, so the last sample has to be set to match.
    std::swap(curve.cad_edge, edge);
    orvel_cad_edge_delete(edge);
    curve.samples[1].t = 1;
    ASSERT_EQ(kordo_curve_split(curve, 0, 0, 0.25, false, false, piece), 0);
    ASSERT_TRUE(piece);
    const vec3 p = kordo_curve_end(curve, 1).xyz;
    EXPECT_NEAR(length(p), 1, 1e-9);
    // The chord is (-1, 1, 0) with a squared length of 2. The product with half of it gives the
    // part of the chord at which the point lies.
    EXPECT_NEAR(dot(p - vec3{1, 0, 0}, {-0.5, 0.5, 0}), 0.25, 1e-4);
}

TEST(curve_edits, a_cut_without_memory_changes_nothing)
{
    for (const bool first_to_new : {false, true}) {
        kordo_fixture f;
        kordo_face &face = *add_kordo_face(f, {}, kordo_rectangle({0, 0}, {1, 1}, 4));
        number_kordo_model(f);
        ASSERT_EQ(kordo_proximity_grid_build(f.model), 0);
        kordo_curve &curve = *face.curves[0], *piece = nullptr;
        const std::string before = describe(f.model);
        const int vertex_id = face.curves[2]->xyz_vertex_ids[0];
        // One text from before serves all rounds, because each failed split has to bring the model
        // back to it. A piece may be handed out on success alone, and the split that succeeds
        // leaves the one checked below.
        every_allocation_fails_in_turn([&] {
            const int status = kordo_curve_split(curve, 2, vertex_id, 0.5, false, first_to_new, piece);
            EXPECT_EQ(piece != nullptr, status == 0);
            if (status != 0) {
                EXPECT_EQ(describe(f.model), before);
            }
            return status;
        });
        ASSERT_TRUE(piece);
        // The split was given a vertex that exists already, and the cut has to use it. The joint
        // is the last end of the curve when the curve keeps the first part, and its first end when
        // that part went to the new one.
        EXPECT_EQ(kordo_curve_vertex(curve, 1 - first_to_new).id, f.model.xyz_vertices[vertex_id]->id);
        EXPECT_EQ(check_kordo_model(f.model), "");
    }
}

TEST(curve_edits, a_merge_runs_from_free_end_to_free_end)
{
    for (const int joint_a : {0, 1})
        for (const int joint_b : {0, 1})
            for (const uint32_t kept : {0u, kordo_curve_end_required[joint_a], kordo_curve_end_corner[joint_a]}) {
                kordo_polyline a = {{0, 0}, {1, 0}, {1, 1}}, b = {{1, 1}, {2, 1}, {2, 3}};
                if (joint_a == 0)
                    std::reverse(a.begin(), a.end());
                if (joint_b == 1)
                    std::reverse(b.begin(), b.end());
                kordo_fixture f;
                kordo_face &face = *add_kordo_face(f, {}, {a, b});
                number_kordo_model(f);
                kordo_curve &ca = *face.curves[0], &cb = *face.curves[1];
                kordo_face_merge_uv_points(face, ca.uv_point_ids[joint_a], cb.uv_point_ids[joint_b]);
                ca.flags |= kept | kordo_curve_end_corner[1 - joint_a];
                cb.flags |= kordo_curve_end_required[1 - joint_b];
                const std::string before = describe(f.model);
                const owned<kordo_curve> merged = kordo_curve_merge(ca, cb);
                ASSERT_EQ(merged.get() != nullptr, kept == 0);
                // A required end or a corner at the joint forbids the merge, which then gives null
                // and leaves the model as it was.
                if (kept) {
                    EXPECT_EQ(describe(f.model), before);
                    continue;
                }
                // The samples run from the free end of a to that of b however the two were stored.
                // The joint (1, 1) comes twice, since the source of each curve keeps its own
                // samples: 0 to 2 and 3 to 5.
                const double xy[6][2] = {{0, 0}, {1, 0}, {1, 1}, {1, 1}, {2, 1}, {2, 3}};
                ASSERT_EQ(merged->samples.count, 6);
                for (int i = 0; i < 6; i++)
                    expect_at(merged->samples[i], {xy[i][0], xy[i][1], 0}, 1e-15);
                ASSERT_EQ(merged->sources.count, 2);
                EXPECT_EQ(merged->sources[0].last, 2);
                EXPECT_EQ(merged->sources[1].first, 3);
                EXPECT_EQ(merged->xyz_vertex_ids[0], ca.xyz_vertex_ids[1 - joint_a]);
                EXPECT_EQ(merged->uv_point_ids[1], cb.uv_point_ids[1 - joint_b]);
                EXPECT_EQ(merged->flags, kordo_curve_boundary | kordo_curve_shifted | kordo_curve_end_corner[0] |
                                             kordo_curve_end_required[1]);
            }
}

TEST(curve_edits, a_trim_ends_on_the_side_that_the_curve_crosses)
{
    const struct {
        const char *name;
        vec2 a, b; // the curve, in a range of 0 to 1
        // The signs tell which way the curve should cross: with 1 it grows, so its first end
        // belongs on the low side and its last end on the high one; with -1 this is the other way
        // round.
        int end, side_u, side_v;
        bool force;
        vec2 expected;
        int side; // of the end's uv point
    } cases[] = {
        {"cut back at the first end", {-1, 0}, {1, 1}, 0, 1, 0, false, {0, 0.5}, kordo_umin},
        {"drawn out to the side", {0.4, 0.2}, {0.8, 0.2}, 0, 1, 0, false, {0, 0.2}, kordo_umin},
        {"cut back at the last end", {0.5, 0.5}, {0.5, 3}, 1, 0, 1, false, {0.5, 1}, kordo_vmax},
        {"downwards", {0.5, 0.5}, {0.7, -0.5}, 1, 0, -1, false, {0.6, 0}, kordo_vmin},
        {"runs the other way", {0.9, 0}, {0.2, 0}, 0, 1, 0, false, {0.9, 0}, kordo_umin},
        {"too steep", {-0.1, 0}, {0.1, 1}, 0, 1, 0, false, {-0.1, 0}, kordo_umin},
        {"steep, but forced", {-0.1, 0}, {0.1, 1}, 0, 1, 0, true, {0, 0.5}, kordo_umin},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        kordo_fixture f;
        kordo_face &face = *add_kordo_face(f, {}, {{c.a, c.b}, {{0, 0}, {1, 0}}});
        number_kordo_model(f);
        face.working_range.add({0, 0});
        face.working_range.add({1, 1});
        kordo_curve &curve = *face.curves[0];
        const int opposite = face.curves[1]->uv_point_ids[0];
        const double old_length = curve.xyz_length;
        ASSERT_TRUE(kordo_curve_trim(curve, c.end, c.side_u, c.side_v, opposite, c.force));
        EXPECT_EQ(check_kordo_model(f.model), "");
        expect_at(kordo_curve_end(curve, c.end), {c.expected.x, c.expected.y, 0}, 1e-15);
        EXPECT_EQ(kordo_curve_uv_point(curve, c.end).side_class[c.side], 2);
        EXPECT_EQ(face.uv_points[opposite]->side_class[c.side ^ 1], 2);
        // Cutting back shortens the range of lt with the curve, but drawing out does not stretch
        // it: in the second case the length goes from 0.4 to 0.8 while the range stays at 0.4.
        EXPECT_NEAR(curve.lt1 - curve.lt0, std::min(old_length, curve.xyz_length), 1e-15);
    }
}

TEST(curve_edits, a_trim_first_brings_the_end_into_the_period)
{
    kordo_fixture f;
    kordo_face &face = *add_kordo_face(f, {.kind = model_surface::cylinder}, {{{6, 0}, {0.2, 0}}});
    number_kordo_model(f);
    face.working_range.add({0, 0});
    face.working_range.add({2 * pi, 1});
    // The end at 0.2 is the same place as 0.2 + 2 pi, about 6.48. Taken there, the curve grows
    // from 6 and crosses the high side at about 6.28; left at 0.2, it would run the other way. The
    // end has to be set to the side exactly.
    ASSERT_TRUE(kordo_curve_trim(*face.curves[0], 1, 1, 0, 0, true));
    EXPECT_EQ(kordo_curve_end(*face.curves[0], 1).uv.x, 2 * pi);
}

TEST(curve_edits, a_curve_collapses_once)
{
    kordo_fixture f;
    kordo_face &face = *add_kordo_face(f, {}, {{{0, 0}, {1e-3, 0}}, {{0, 0}, {1, 1}}});
    number_kordo_model(f);
    kordo_curve &curve = *face.curves[0];
    // The shared edge has two uses, of which the first collapse gives one back. The second
    // collapse must not take the use that belongs to the other curve.
    kordo_model_merge_xyz_edges(f.model, 1, 2);
    for (int time = 0; time < 2; time++) {
        kordo_curve_collapse(curve);
        EXPECT_EQ(kordo_curve_xyz_edge(curve).use_count, 1);
        EXPECT_EQ(kordo_curve_uv_point(curve, 0).id, kordo_curve_uv_point(curve, 1).id);
        EXPECT_EQ(check_kordo_model(f.model), "");
    }
}

TEST(curve_edits, joined_vertices_take_the_curves_between_them_but_no_loop)
{
    kordo_fixture f;
    const kordo_polyline loop = {{0, 0}, {0, 1}, {1, 1}, {1, 0}};
    kordo_face &face = *add_kordo_face(f, {}, {{{0, 0}, {1, 0}}, loop, {{1, 0}, {2, 0}}});
    number_kordo_model(f);
    const auto vertex = [&](int curve, int end) { return face.curves[curve]->xyz_vertex_ids[end]; };
    kordo_model_merge_xyz_vertices(f.model, vertex(0, 0), vertex(1, 0));
    kordo_model_merge_xyz_vertices(f.model, vertex(0, 1), vertex(1, 1));
    kordo_model_merge_xyz_vertices(f.model, vertex(0, 1), vertex(2, 0));
    // Curve 0 is the straight way between the two vertices and collapses. Curve 1 joins the same
    // two but makes a detour of length 3, so it stays as a loop with one vertex at both ends.
    // Curve 2 touches just one of them and stays as well.
    ASSERT_EQ(kordo_merge_vertices_collapsing_curves(f.model, vertex(0, 0), vertex(0, 1)), 0);
    EXPECT_EQ(kordo_curve_vertex(*face.curves[1], 0).id, kordo_curve_vertex(*face.curves[1], 1).id);
    EXPECT_FALSE(kordo_curve_is_present(face.curves[0]));
    EXPECT_TRUE(kordo_curve_is_present(face.curves[1]));
    EXPECT_TRUE(kordo_curve_is_present(face.curves[2]));
}
