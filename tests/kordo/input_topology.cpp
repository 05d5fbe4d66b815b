// Edges that the caller gave one id become one edge of the model, with the same ends and cuts on all their uses.
#include "kordo/xyztopo/input_topology.h"
#include "kordo/core/identities.h"
#include "kordo/xyztopo/coherence.h"
#include "kordo/xyztopo/curve_edits.h"
#include "support/kordo_models.h"

#include <numbers>

namespace
{

constexpr double pi = std::numbers::pi;

void give_id(kordo_curve &curve, int id, int first = 0, int last = 0)
{
    orvel_cad_face *face = nullptr;
    orvel_cad_edge *in_cad = nullptr;
    ASSERT_EQ(orvel_cad_get_face(curve.face->model->cad, curve.face->face_id, &face), 0);
    ASSERT_EQ(orvel_cad_face_get_edge(face, curve.index_in_face + 1, &in_cad), 0);
    for (orvel_cad_edge *edge : {in_cad, curve.cad_edge}) {
        orvel_cad_edge_set_id(edge, id);
        orvel_cad_edge_set_extremities(edge, first, last);
    }
}

// Ends at one place of a parameter plane are one point there, as after the repairs of the boundary.
void close_boundaries(const kordo_fixture &f)
{
    for (kordo_face *face : f.model.faces)
        for (const kordo_curve *a : face->curves)
            for (const kordo_curve *b : face->curves)
                for (const int i : {0, 1})
                    for (const int j : {0, 1})
                        if (length(kordo_curve_end(*a, i).uv - kordo_curve_end(*b, j).uv) < 1e-9)
                            kordo_face_merge_uv_points(*face, a->uv_point_ids[i], b->uv_point_ids[j]);
}

int import_topology(kordo_fixture &f)
{
    close_boundaries(f);
    int status = kordo_report_uv_topology_to_xyz(f.model);
    status = status ? status : kordo_import_input_topology(f.model);
    return status ? status : kordo_adjust_input_topology(f.model);
}

// Edges that n faces use.
int edges_used(const kordo_model &model, int n)
{
    int found = 0;
    for (int id = 1; id <= model.xyz_edges.count(); id++)
        found += model.xyz_edges[id]->id == id && model.xyz_edges[id]->use_count == n;
    return found;
}

kordo_polyline arc(const vec2 &centre, double radius, double from, double to, int n)
{
    kordo_polyline points;
    for (int i = 0; i <= n; i++) {
        const double angle = from + (to - from) * i / n;
        points.push_back(centre + radius * vec2{std::cos(angle), std::sin(angle)});
    }
    return points;
}

} // namespace

// Two squares side by side, a gap between them.
TEST(input_topology, one_id_joins_two_faces)
{
    const struct {
        const char *name;
        double gap;
        int other_id;
        int points[2]; // at the ends of the common side, in both faces
        int shared;
    } cases[] = {
        {"one id", 1e-4, 50, {0, 0}, 1},
        {"two ids", 1e-4, 51, {0, 0}, 0},
        {"too far apart to be one without points", 1e-3, 50, {0, 0}, 0},
        {"the same points, wherever they lie", 1e-2, 50, {7, 8}, 1},
    };
    for (const auto &c : cases) {
        kordo_fixture f;
        kordo_face *left = add_kordo_face(f, {}, kordo_rectangle({0, 0}, {1, 1}));
        kordo_face *right = add_kordo_face(f, {}, kordo_rectangle({1 + c.gap, 0}, {2, 1}));
        give_id(*left->curves[1], 50, c.points[0], c.points[1]);
        give_id(*right->curves[3], c.other_id, c.points[1], c.points[0]);
        number_kordo_model(f);
        ASSERT_EQ(import_topology(f), 0) << c.name;
        EXPECT_EQ(edges_used(f.model, 2), c.shared) << c.name;
        EXPECT_EQ(check_kordo_model(f.model), "") << c.name;
    }
}

// Some programs number the points of every face anew.
TEST(input_topology, one_id_joins_faces_with_points_of_their_own)
{
    kordo_fixture f;
    kordo_face *left = add_kordo_face(f, {}, kordo_rectangle({0, 0}, {1, 1}));
    kordo_face *right = add_kordo_face(f, {}, kordo_rectangle({1, 0}, {2, 1}));
    give_id(*left->curves[1], 50, 7, 8);
    give_id(*right->curves[3], 50, 9, 10);
    number_kordo_model(f);
    ASSERT_EQ(import_topology(f), 0);
    EXPECT_EQ(edges_used(f.model, 2), 1);
}

// Both squares came without their common side, and what closes them has no id. Their other sides have points in common.
TEST(input_topology, one_side_closes_two_faces)
{
    for (const double bulge : {0.0, 0.3}) {
        kordo_fixture f;
        kordo_face *left = add_kordo_face(f, {}, kordo_rectangle({0, 0}, {1, 1}));
        kordo_face *right = add_kordo_face(
            f, {}, {{{1, 0}, {2, 0}}, {{2, 0}, {2, 1}}, {{2, 1}, {1, 1}}, {{1, 1}, {1 + bulge, 0.5}, {1, 0}}});
        give_id(*left->curves[0], 60, 1, 7);
        give_id(*right->curves[0], 61, 7, 2);
        give_id(*right->curves[2], 62, 3, 8);
        give_id(*left->curves[2], 63, 8, 4);
        give_id(*left->curves[1], 0);
        give_id(*right->curves[3], 0);
        number_kordo_model(f);
        ASSERT_EQ(import_topology(f), 0);
        EXPECT_EQ(edges_used(f.model, 2), bulge == 0);
        EXPECT_EQ(check_kordo_model(f.model), "");
    }
}

// A repair cuts the side of one face, and the whole side of its neighbour follows.
TEST(input_topology, a_cut_is_made_on_all_uses)
{
    for (const int cuts : {1, 2}) {
        kordo_fixture f;
        kordo_face *left = add_kordo_face(f, {}, kordo_rectangle({0, 0}, {1, 1}, 4));
        kordo_face *right = add_kordo_face(f, {}, kordo_rectangle({1, 0}, {2, 1}, 3));
        give_id(*left->curves[1], 50);
        give_id(*right->curves[3], 50);
        number_kordo_model(f);
        kordo_curve *piece = nullptr;
        ASSERT_EQ(kordo_curve_split(*left->curves[1], 1, 0, 0.4, false, false, piece), 0);
        if (cuts == 2) {
            ASSERT_EQ(kordo_curve_split(*right->curves[3], 0, 0, 0.5, false, true, piece), 0);
        }
        ASSERT_EQ(import_topology(f), 0);
        EXPECT_EQ(left->curves.count(), 4 + cuts);
        EXPECT_EQ(right->curves.count(), 4 + cuts);
        EXPECT_EQ(edges_used(f.model, 2), 1 + cuts);
        EXPECT_EQ(check_kordo_model(f.model), "");
    }
}

// Each face may have the common side in pieces of its own, also shorter than what is sewn, or little longer than a gap.
TEST(input_topology, a_side_is_joined_however_each_face_divides_it)
{
    for (const auto &[width, gap] : {vec2{0.1, 0}, vec2{4e-4, 0}, vec2{1e-3, 8e-5}}) {
        const double from = 0.3, to = from + width, between = from + 0.5 * width, x = 1 + gap;
        kordo_fixture f;
        kordo_face *left = add_kordo_face(
            f, {}, {{{1, 1}, {0, 1}, {0, 0}, {1, 0}}, {{1, 0}, {1, from}}, {{1, from}, {1, to}}, {{1, to}, {1, 1}}});
        kordo_face *right =
            add_kordo_face(f, {}, {{{x, 0}, {2, 0}, {2, 1}, {x, 1}}, {{x, 1}, {x, between}}, {{x, 0}, {x, between}}});
        for (int i = 1; i < 4; i++)
            give_id(*left->curves[i], 50);
        for (int i = 1; i < 3; i++)
            give_id(*right->curves[i], 50);
        number_kordo_model(f);
        ASSERT_EQ(import_topology(f), 0);
        EXPECT_EQ(edges_used(f.model, 2), 4) << width;
        EXPECT_EQ(check_kordo_model(f.model), "");
    }
}

// Nothing is near a point whose distances have no number.
TEST(input_topology, a_cut_beyond_all_numbers_is_made_nowhere_else)
{
    kordo_fixture f;
    kordo_face *left = add_kordo_face(f, {}, kordo_rectangle({0, 0}, {1, 1}, 4));
    kordo_face *right = add_kordo_face(f, {}, kordo_rectangle({1, 0}, {2, 1}, 3));
    kordo_curve &cut = *left->curves[1];
    give_id(cut, 50);
    give_id(*right->curves[3], 50);
    number_kordo_model(f);
    kordo_curve *piece = nullptr;
    ASSERT_EQ(kordo_curve_split(cut, 1, 0, 0.4, false, false, piece), 0);
    cut.samples[cut.last_sample].xyz.y = 1e300;
    EXPECT_EQ(kordo_import_input_topology(f.model), 0);
    EXPECT_EQ(left->curves.count(), 5);
}

// The circle of a cylinder is cut where the surface closes; the disc on top has it whole, begun somewhere else. Both
// may also have it as two halves with one id.
TEST(input_topology, a_disc_fits_on_a_cylinder)
{
    for (const int pieces : {1, 2})
        for (const double start : {0.0, 1.0}) {
            kordo_fixture f;
            std::vector<kordo_polyline> side = {kordo_segment({0, 0}, {2 * pi, 0}, 64),
                                                kordo_segment({2 * pi, 0}, {2 * pi, 1}, 8)};
            std::vector<kordo_polyline> circle;
            for (int i = 0; i < pieces; i++) {
                side.push_back(kordo_segment({2 * pi * (pieces - i) / pieces, 1},
                                             {2 * pi * (pieces - i - 1) / pieces, 1}, 64 / pieces));
                const double from = pieces == 1 ? start : 0;
                circle.push_back(arc({}, 1, from + 2 * pi * i / pieces, from + 2 * pi * (i + 1) / pieces, 64 / pieces));
            }
            side.push_back(kordo_segment({0, 1}, {0, 0}, 8));
            kordo_face *cylinder = add_kordo_face(f, {.kind = model_surface::cylinder}, side);
            kordo_face *disc = add_kordo_face(f, {.o = {0, 0, 1}}, circle);
            for (int i = 0; i < pieces; i++) {
                give_id(*cylinder->curves[2 + i], 50);
                give_id(*disc->curves[i], 50);
            }
            give_id(*cylinder->curves[1], 60);
            give_id(*cylinder->curves[2 + pieces], 60);
            number_kordo_model(f);
            ASSERT_EQ(import_topology(f), 0);
            const int edges = pieces == 1 && start != 0 ? 2 : pieces;
            EXPECT_EQ(disc->curves.count(), edges);
            EXPECT_EQ(cylinder->curves.count(), 3 + edges);
            EXPECT_EQ(edges_used(f.model, 2), edges + 1) << pieces << " " << start; // and the seam
            EXPECT_EQ(check_kordo_model(f.model), "");
        }
}

// The outline of a wing's section runs around it, and a short edge joins its ends: too close to tell them from one
// point, but for the other use of the outline, which has the same two.
TEST(input_topology, a_blunt_edge_stays_open)
{
    const double width = 4e-4; // below the sewing tolerance
    for (const bool cut : {false, true}) {
        kordo_fixture f;
        std::vector<kordo_polyline> outline = {arc({}, 1, width, 2 * pi, 64)};
        kordo_face *tip = add_kordo_face(f, {}, {outline[0], {outline[0].back(), outline[0].front()}});
        kordo_face *wing =
            add_kordo_face(f, {.kind = model_surface::cylinder}, kordo_rectangle({width, 0}, {2 * pi, 1}, 64));
        give_id(*tip->curves[0], 50);
        give_id(*wing->curves[0], 50);
        number_kordo_model(f);
        kordo_curve *piece = nullptr;
        if (cut) {
            ASSERT_EQ(kordo_curve_split(*wing->curves[0], 30, 0, 0.5, false, false, piece), 0);
        }
        ASSERT_EQ(import_topology(f), 0);
        EXPECT_EQ(edges_used(f.model, 2), 1 + cut);
        EXPECT_NE(kordo_curve_vertex(*tip->curves[1], 0).id, kordo_curve_vertex(*tip->curves[1], 1).id);
        EXPECT_EQ(check_kordo_model(f.model), "");
    }
}

// The ends of a circle lie apart by the last digit: that is no gap.
TEST(input_topology, a_circle_of_three_faces_is_one)
{
    kordo_fixture f;
    for (const double off : {0.0, 0.0, 1e-15}) {
        const auto outline = kordo_rectangle({0, 0}, {2 * pi, 1}, 64);
        give_id(*add_kordo_face(f, {.kind = model_surface::cylinder, .o = {off, 0, 0}}, outline)->curves[0], 50);
    }
    number_kordo_model(f);
    ASSERT_EQ(import_topology(f), 0);
    EXPECT_EQ(edges_used(f.model, 3), 1);
}

// The neighbours of a face that was given up keep their edges; a short edge that a neighbour collapsed goes everywhere.
TEST(input_topology, an_edge_goes_with_its_last_partner_only)
{
    for (const double length : {0.5, 1e-4}) {
        kordo_fixture f;
        const auto sides = [length](double sign) {
            const vec2 a{0, 0}, b{sign, 0}, c{sign, 1}, d{0, 1}, e{0, length};
            return std::vector{kordo_segment(a, b), kordo_segment(b, c), kordo_segment(c, d), kordo_segment(d, e),
                               kordo_segment(e, a)};
        };
        kordo_face *right = add_kordo_face(f, {}, sides(1)), *left = add_kordo_face(f, {}, sides(-1));
        for (kordo_face *face : {right, left}) {
            give_id(*face->curves[3], 50, 1, 2);
            give_id(*face->curves[4], 51, 2, 3);
        }
        number_kordo_model(f);
        for (kordo_face *face : {right, left})
            for (int i = 0; i < 5; i++)
                kordo_face_merge_uv_points(*face, face->curves[i]->uv_point_ids[1],
                                           face->curves[(i + 1) % 5]->uv_point_ids[0]);
        ASSERT_EQ(kordo_report_uv_topology_to_xyz(f.model), 0);
        ASSERT_EQ(kordo_import_input_topology(f.model), 0);
        kordo_curve_collapse(*left->curves[4]);
        ASSERT_EQ(kordo_adjust_input_topology(f.model), 0);
        const kordo_curve &partner = *right->curves[4];
        EXPECT_EQ(kordo_curve_is_present(&partner), length > 1e-3);
        EXPECT_EQ(kordo_curve_vertex(partner, 0).id != kordo_curve_vertex(partner, 1).id, length > 1e-3);
    }
}
