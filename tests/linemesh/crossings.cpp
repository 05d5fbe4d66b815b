// Boundaries that cross themselves come apart, or are marked where no repair helps.
#include "linemesh/crossings.h"
#include "foundation/geometry.h"
#include "linemesh/crossing_repair.h"
#include "linemesh/face_grid.h"
#include "linemesh/fixture.h"
#include "linemesh/line_stage.h"
#include "support/allocation.h"
#include "support/flat_face.h"

#include <random>

static constexpr double pi = 3.141592653589793;

// Tries every two chords of a face that have no point in common, each one across so many segments.
static int count_crossings(const line_mesh_face &face, int segments_per_chord)
{
    std::vector<std::pair<const line_mesh_vertex *, const line_mesh_vertex *>> chords;
    for (const line_mesh_edge &edge : face.edges) {
        int i = 0;
        for (const line_mesh_segment *s = edge.first; s; s = s->next, i++) {
            if (i % segments_per_chord == 0)
                chords.push_back({&line_segment_vertex(*s, 0), nullptr});
            chords.back().second = &line_segment_vertex(*s, 1);
        }
    }
    int count = 0;
    for (const auto &[a, b] : chords) {
        for (const auto &[c, d] : chords) {
            if (a == c)
                break;
            const bool joined = a->face_point == c->face_point || a->face_point == d->face_point ||
                                b->face_point == c->face_point || b->face_point == d->face_point;
            count += !joined && segments_intersect_2d(a->uv, b->uv, c->uv, d->uv, 0);
        }
    }
    return count;
}

static int count_crossings(const line_mesher &mesher)
{
    int count = 0;
    for (const line_mesh_face &face : mesher.faces)
        count += count_crossings(face, 1);
    return count;
}

static bool is_marked(const line_mesh_face &face)
{
    return face.flags & line_face_crossings;
}

template <int percent> static cad_model_ptr quarter_ring(orvel_context *context) // between that radius and 1
{
    constexpr double inner = 0.01 * percent;
    return flat_model(context, {flat_line(1, 1, 2, {inner, 0}, {1, 0}), flat_arc(2, 2, 3, 1, 0, pi / 2),
                                flat_line(3, 3, 4, {0, 1}, {0, inner}), flat_arc(4, 4, 1, inner, pi / 2, 0)});
}

// The inner arc in four, the others in one.
static double ring_size(const line_mesh_edge &edge, double)
{
    return edge.source->id == 4 ? edge.length() / 4 : 10;
}

TEST(crossings, a_chord_that_cuts_off_the_other_side_is_split)
{
    line_fixture f(quarter_ring<90>);
    f.build();
    f.discretise(ring_size);
    EXPECT_GT(count_crossings(f.mesher), 0);
    ASSERT_EQ(line_mesh_fix_crossings(f.mesher), 0);
    f.expect_consistent();
    EXPECT_EQ(count_crossings(f.mesher), 0);
    EXPECT_EQ(segment_count(f.edge(2)), 2);
    EXPECT_EQ(segment_count(f.edge(4)), 4);
    EXPECT_FALSE(is_marked(f.mesher.faces[0]));
}

// Several threads look at a long boundary in stretches: here nothing is wrong in the first ones.
TEST(crossings, several_threads_see_all_of_a_long_boundary)
{
    for (const int threads : {1, 4}) {
        line_fixture f(quarter_ring<97>);
        f.mesher.threads = threads;
        f.build();
        f.discretise([](const line_mesh_edge &edge, double share) {
            return edge.source->id == 4 ? edge.length() / 8 : share < 0.5 ? edge.length() / 800 : 10;
        });
        EXPECT_GT(count_crossings(f.mesher), 0);
        ASSERT_EQ(line_mesh_fix_crossings(f.mesher), 0);
        f.expect_consistent();
        EXPECT_EQ(count_crossings(f.mesher), 0);
    }
}

TEST(crossings, what_the_caller_imposes_stays_and_is_marked)
{
    line_fixture f(quarter_ring<90>);
    f.build();
    f.discretise(ring_size);
    f.edge(2).required_points = 2;
    f.run.model->faces[0].edges[3].flags |= dcm_edge_imposed; // that of id 4
    ASSERT_EQ(line_mesh_fix_crossings(f.mesher), 0);
    f.expect_consistent();
    EXPECT_EQ(segment_count(f.edge(2)), 1);
    EXPECT_EQ(segment_count(f.edge(4)), 4);
    EXPECT_TRUE(is_marked(f.mesher.faces[0]));
}

TEST(crossings, a_free_curve_gives_way_to_an_imposed_one)
{
    for (const int percent : {93, 95, 97})
        for (const int finer : {1, 2, 3, 5}) // the free curve
            for (const bool full_quads : {false, true}) {
                SCOPED_TRACE(std::to_string(percent) + " " + std::to_string(finer) + (full_quads ? " quads" : ""));
                line_fixture f(percent == 93 ? quarter_ring<93> : percent == 95 ? quarter_ring<95> : quarter_ring<97>);
                f.mesher.element_code = full_quads ? "q1.1" : "p1";
                f.build();
                f.discretise([&](const line_mesh_edge &edge, double t) { return ring_size(edge, t) / finer; });
                const int imposed = full_quads ? 2 : 1; // segments: one chord
                ASSERT_EQ(full_quads ? line_mesh_even_segment_counts(f.mesher) : 0, 0);
                ASSERT_EQ(segment_count(f.edge(2)), imposed);
                f.edge(2).required_points = imposed + 1;
                ASSERT_EQ(line_mesh_fix_crossings(f.mesher), 0);
                f.expect_consistent();
                EXPECT_EQ(count_crossings(f.mesher.faces[0], imposed), 0);
                EXPECT_EQ(segment_count(f.edge(2)), imposed);
                EXPECT_EQ(segment_count(f.edge(4)) % imposed, 0);
                EXPECT_FALSE(is_marked(f.mesher.faces[0]));
            }
}

TEST(crossings, faces_that_are_not_to_be_repaired_are_passed_over)
{
    const struct {
        int pass;
        unsigned set, cleared;
        int segments; // of the outer arc afterwards
    } cases[] = {{1, line_face_unmeshed, 0, 1}, {1, 0, line_face_valid, 1}, {2, 0, line_face_rebuilt, 1}, {2, 0, 0, 2}};
    for (const auto &c : cases) {
        line_fixture f(quarter_ring<90>);
        f.build();
        f.discretise(ring_size);
        f.mesher.pass = c.pass;
        unsigned &flags = f.mesher.faces[0].flags;
        flags = (flags | c.set) & ~c.cleared;
        ASSERT_EQ(line_mesh_fix_crossings(f.mesher), 0);
        EXPECT_EQ(segment_count(f.edge(2)), c.segments) << &c - cases;
        EXPECT_FALSE(is_marked(f.mesher.faces[0]));
    }
}

TEST(crossings, a_clean_boundary_is_left_as_it_is)
{
    for (const model_case &c : all_models()) {
        line_fixture f(c.make, {.samples = 64});
        f.mesher.flags |= line_mesher_correct_intersections;
        f.build();
        f.discretise(0.24);
        buffer<line_mesh_vertex> before;
        ASSERT_EQ(before.copy_from(f.mesher.vertices), 0);
        ASSERT_EQ(line_mesh_fix_crossings(f.mesher), 0) << c.name;
        f.expect_consistent();
        ASSERT_EQ(f.mesher.vertices.count, before.count) << c.name;
        EXPECT_EQ(std::memcmp(before.data, f.mesher.vertices.data, sizeof(line_mesh_vertex) * before.count), 0);
        for (const line_mesh_face &face : f.mesher.faces)
            EXPECT_FALSE(is_marked(face)) << c.name;
    }
}

// The two sides of a seam join the same points of the model, also when they come to lie in one cell of the grid.
TEST(crossings, the_sides_of_a_seam_are_apart)
{
    line_fixture f(model_cylinder, {.scale = 100});
    f.build();
    f.discretise([](const line_mesh_edge &edge, double) { return edge.source->id == 3 ? 1000 : 100; });
    f.run.model->faces[0].uv_max.x = 1e6; // one column
    ASSERT_EQ(line_mesh_fix_crossings(f.mesher), 0);
    EXPECT_EQ(segment_count(f.edge(3)), 1);
}

TEST(crossings, full_quadrangle_faces_keep_even_edges)
{
    line_fixture f(quarter_ring<95>);
    f.mesher.element_code = "q1.1";
    f.build();
    f.discretise([](const line_mesh_edge &edge, double) { return edge.source->id == 4 ? edge.length() / 12 : 10; });
    ASSERT_EQ(line_mesh_even_segment_counts(f.mesher), 0);
    EXPECT_GT(count_crossings(f.mesher), 0);
    ASSERT_EQ(line_mesh_fix_crossings(f.mesher), 0);
    f.expect_consistent();
    EXPECT_EQ(count_crossings(f.mesher), 0);
    EXPECT_GT(segment_count(f.edge(2)), 2);
    for (const line_mesh_edge &edge : f.mesher.faces[0].edges)
        EXPECT_EQ(segment_count(edge) % 2, 0);
}

// The corners of a long hole come through the chords of a circle, which follow it sooner than they are given up.
TEST(crossings, bent_sides_are_split_before_points_go)
{
    line_fixture f([](orvel_context *context) {
        const vec2 corners[4] = {{-0.97, -0.14}, {0.97, -0.14}, {0.97, 0.14}, {-0.97, 0.14}};
        std::vector<flat_curve> curves = {flat_arc(1, 1, 1, 1, 0, 2 * pi)};
        for (int i = 0; i < 4; i++)
            curves.push_back(flat_line(i + 2, i + 2, (i + 1) % 4 + 2, corners[i], corners[(i + 1) % 4]));
        return flat_model(context, curves);
    });
    f.mesher.element_code = "q1.1";
    f.build();
    f.discretise([](const line_mesh_edge &edge, double) { return edge.length() / (edge.source->id == 1 ? 24 : 2); });
    ASSERT_EQ(line_mesh_fix_crossings(f.mesher), 0);
    f.expect_consistent();
    EXPECT_EQ(count_crossings(f.mesher), 0);
    EXPECT_GE(segment_count(f.edge(1)), 24);
}

// A wavy strip repairs the curve that it shares with a full-quadrangle face, whose edges must stay even.
TEST(crossings, a_point_that_makes_a_count_even_makes_no_crossing)
{
    line_fixture f([](orvel_context *context) {
        const auto wave = [](double t) { return vec2{t, 0.2 * std::sin(2 * pi * t)}; };
        const vec2 up{0, 0.05}, below{0.5, -3};
        const flat_curve shared{1, {1, 2}, 100, wave};
        auto model = flat_model(context, {shared,
                                          flat_line(2, 2, 3, {1, 0}, {1, 0.05}),
                                          {3, {4, 3}, 100, [=](double t) { return wave(t) + up; }},
                                          flat_line(4, 4, 1, up, {0, 0})});
        add_flat_face(*model, {shared, flat_line(5, 2, 5, {1, 0}, below), flat_line(6, 5, 1, below, {0, 0})});
        return model;
    });
    f.mesher.element_code = "local";
    f.build();
    f.mesher.faces[1].flags |= line_face_full_quads;
    set_backmaps(f.mesher, [](const line_mesh_edge &edge, double) { return edge.length() / edge.source->id; });
    ASSERT_EQ(line_mesh_generate(f.mesher), 0);
    f.expect_consistent();
    EXPECT_EQ(count_crossings(f.mesher), 0);
    for (const line_mesh_edge &edge : f.mesher.faces[1].edges)
        EXPECT_EQ(segment_count(edge) % 2, 0);
}

// Two curves wind round from one corner. As single chords they would stand in the wrong order, and the face inside out.
TEST(crossings, curves_from_one_corner_keep_their_order_at_any_scale)
{
    for (const double scale : {1e-4, 1.0, 1e4}) {
        line_fixture f([scale](orvel_context *context) {
            const auto spiral = [scale](double growth) {
                return [=](double t) {
                    return scale * (1 + growth * t) * vec2{std::cos(1.5 * pi * t), std::sin(1.5 * pi * t)};
                };
            };
            return flat_model(context, {{1, {1, 2}, 200, spiral(0.2)},
                                        flat_line(2, 2, 3, spiral(0.2)(1), spiral(-0.2)(1)),
                                        {3, {1, 3}, 200, spiral(-0.2)}});
        });
        f.build();
        f.discretise(1e9);
        ASSERT_EQ(line_mesh_fix_crossings(f.mesher), 0);
        double area = 0;
        for (const line_mesh_segment *s : f.mesher.faces[0].segments)
            area += (s->edge->source->id == 3 ? -1 : 1) *
                    cross(line_segment_vertex(*s, 0).uv, line_segment_vertex(*s, 1).uv);
        EXPECT_GT(area, 0) << scale;
    }
}

// Chords that don't cross may still stand in the wrong order: those of an open ring, and one that leaves out a bump
// with a hole in it.
TEST(crossings, a_chord_leaves_no_other_curve_behind)
{
    const auto open_ring = [](orvel_context *context) {
        const double end = 4 * pi / 3;
        const vec2 out{std::cos(end), std::sin(end)};
        return flat_model(context, {flat_arc(1, 1, 2, 1, 0, end), flat_line(2, 2, 3, out, 0.9 * out),
                                    flat_arc(3, 3, 4, 0.9, end, 0), flat_line(4, 4, 1, {0.9, 0}, {1, 0})});
    };
    const auto bump = [](orvel_context *context) {
        return flat_model(context, {{1,
                                     {1, 1},
                                     600,
                                     [](double t) {
                                         const double angle = 2 * pi * t, off = angle - pi;
                                         const double radius = 1 + 0.6 * std::exp(-20 * off * off);
                                         return radius * vec2{std::cos(angle), std::sin(angle)};
                                     }},
                                    flat_arc(2, 2, 2, 0.08, 2 * pi, 0, {-1.35, 0})});
    };
    for (const char *code : {"p1", "q1.1"}) {
        for (const bool with_bump : {false, true}) {
            line_fixture f(with_bump ? std::function<cad_model_ptr(orvel_context *)>(bump) : open_ring);
            f.mesher.element_code = code;
            f.build();
            f.discretise(10.0);
            ASSERT_EQ(line_mesh_fix_crossings(f.mesher), 0);
            f.expect_consistent();
            const line_mesh_face &face = f.mesher.faces[0];
            EXPECT_FALSE(is_marked(face));
            for (const line_mesh_segment *s : face.segments)
                for (const line_mesh_segment *other : face.segments)
                    EXPECT_FALSE(s != other && s->next != other && s->previous != other &&
                                 line_chord_cuts_off(*s, *s, line_segment_vertex(*other, 0).uv) &&
                                 line_chord_cuts_off(*s, *s, line_segment_vertex(*other, 1).uv))
                        << with_bump;
            EXPECT_LT(face.segments.count, 40);
        }
    }
}

TEST(crossings, a_boundary_that_runs_over_itself_does_not_grow_without_end)
{
    line_fixture f([](orvel_context *context) {
        return flat_model(context, {{1, {1, 1}, 20000, [](double t) {
                                         return vec2{std::cos(4 * pi * t), std::sin(4 * pi * t)};
                                     }}});
    });
    f.build();
    f.discretise(0.05);
    ASSERT_EQ(line_mesh_fix_crossings(f.mesher), 0);
    EXPECT_LT(f.mesher.vertices.count, 1500);
    EXPECT_TRUE(is_marked(f.mesher.faces[0]));
}

// Straight and curved boundaries that truly cross, with every element type.
TEST(crossings, what_no_repair_can_help_ends_marked)
{
    const auto lens = [](orvel_context *context) { // two arcs, the second one bulges across the first
        return flat_model(context, {flat_arc(1, 4, 2, 1, 0, pi), flat_arc(2, 2, 1, 0.5, pi, 2 * pi, {-0.5, 0}),
                                    flat_line(3, 1, 3, {0, 0}, {0.3, 1.5}), flat_line(4, 3, 2, {0.3, 1.5}, {-1, 0})});
    };
    for (const char *code : {"p1", "q1.0", "q1.1"}) {
        for (const bool curved : {false, true}) {
            line_fixture f(curved ? std::function<cad_model_ptr(orvel_context *)>(lens)
                                  : [](orvel_context *context) { return model_crossed(context); });
            f.mesher.element_code = code;
            f.mesher.flags |= line_mesher_correct_intersections;
            f.build();
            f.discretise(0.3);
            const int before = f.mesher.vertices.count;
            ASSERT_EQ(line_mesh_fix_crossings(f.mesher), 0);
            f.expect_consistent();
            EXPECT_LT(f.mesher.vertices.count, 6 * before);
            for (const line_mesh_face &face : f.mesher.faces)
                EXPECT_EQ(is_marked(face), &face == &f.mesher.faces[f.mesher.faces.count - 1]) << code << curved;
        }
    }
}

// Wavy rings one inside the other, each cut without regard to its neighbours.
TEST(crossings, coarse_rings_that_bite_into_each_other_come_apart)
{
    constexpr int rings = 6;
    std::mt19937 random(7);
    for (int round = 0; round < 40; round++) {
        const int waves = static_cast<int>(random() % 5);
        line_fixture f([&](orvel_context *context) {
            std::vector<flat_curve> curves;
            for (int i = 0; i < rings; i++)
                curves.push_back({i + 1, {i + 1, i + 1}, 400, [=](double t) {
                                      const double angle = 2 * pi * t;
                                      const double radius = 1 + 0.1 * i + 0.2 * std::cos(waves * angle);
                                      return radius * vec2{std::cos(angle), std::sin(angle)};
                                  }});
            return flat_model(context, curves);
        });
        f.mesher.element_code = round % 3 == 0 ? "q1.1" : "p1";
        f.build();
        std::vector<double> sizes;
        for (int i = 0; i < rings; i++)
            sizes.push_back(f.edge(i + 1).length() / (3 + static_cast<int>(random() % 20)));
        f.discretise(
            [&](const line_mesh_edge &edge, double) { return sizes[static_cast<size_t>(edge.source->id - 1)]; });
        ASSERT_EQ(line_mesh_fix_crossings(f.mesher), 0);
        f.expect_consistent();
        EXPECT_EQ(count_crossings(f.mesher), 0) << round;
        EXPECT_FALSE(is_marked(f.mesher.faces[0])) << round;
        EXPECT_LT(f.mesher.vertices.count, rings * 120);
    }
}

// Every second ring has full quadrangles, which start from chords across two segments. The other rings split segments
// that they share with them one by one.
TEST(crossings, chords_of_full_quadrangles_stay_apart_when_neighbours_are_repaired)
{
    constexpr int rings = 4;
    std::mt19937 random(5);
    for (int round = 0; round < 100; round++) {
        const int waves = static_cast<int>(random() % 6);
        const auto curve = [waves](int i) {
            return flat_curve{i + 1, {i + 1, i + 1}, 400, [=](double t) {
                                  const double radius = 1 + 0.07 * i + 0.2 * std::cos(waves * 2 * pi * t);
                                  return radius * vec2{std::cos(2 * pi * t), std::sin(2 * pi * t)};
                              }};
        };
        line_fixture f([&](orvel_context *context) {
            auto model = flat_model(context, {curve(0), curve(1)});
            for (int i = 1; i < rings; i++)
                add_flat_face(*model, {curve(i), curve(i + 1)});
            return model;
        });
        f.mesher.element_code = "local";
        f.build();
        for (int i = round % 2; i < rings; i += 2)
            f.mesher.faces[i].flags |= line_face_full_quads;
        std::vector<int> counts;
        for (int i = 0; i <= rings; i++)
            counts.push_back(3 + static_cast<int>(random() % 30));
        set_backmaps(f.mesher, [&](const line_mesh_edge &edge, double) {
            return edge.length() / counts[static_cast<size_t>(edge.source->id - 1)];
        });
        ASSERT_EQ(line_mesh_generate(f.mesher), 0);
        f.expect_consistent();
        for (int i = round % 2; i < rings; i += 2)
            EXPECT_TRUE(count_crossings(f.mesher.faces[i], 2) == 0 || is_marked(f.mesher.faces[i])) << round;
    }
}

TEST(crossings, the_face_mesher_decides_doubtful_ones)
{
    const auto answer = [](bool separable) {
        return separable ? line_mesh_trial_fn([](line_mesher &, const line_mesh_trial &trial, bool &yes) {
            yes = trial.vertex_count == 4 && trial.segments[1][1] == 3;
            return 0;
        })
                         : line_mesh_trial_fn();
    };
    for (const bool separable : {true, false}) {
        // The middle of a side ends 1e-13 short of the opposite one.
        line_fixture f([](orvel_context *context) {
            const double gap = 0.6e-13;
            return flat_model(context,
                              {flat_line(1, 1, 2, {0, 0}, {1, 0}), flat_line(2, 2, 3, {1, 0}, {0.5, 1 - gap}),
                               flat_line(3, 3, 1, {0.5, 1 - gap}, {0, 0}), flat_line(4, 4, 5, {0, 1}, {1, 1})});
        });
        f.mesher.separable = answer(separable);
        f.build();
        ASSERT_EQ(line_mesh_fix_crossings(f.mesher), 0);
        EXPECT_EQ(is_marked(f.mesher.faces[0]), !separable);
    }
}

// Makes and removes points anywhere.
static void edit_at_random(line_fixture &f)
{
    std::mt19937 random(3);
    for (int i = 0; i < 200; i++) {
        line_mesh_face &face = f.mesher.faces[static_cast<int>(random() % f.mesher.faces.count)];
        const int at = static_cast<int>(random() % face.segments.count);
        int changes = 0;
        if (face.segments[at]->flags & line_segment_removed)
            continue;
        ASSERT_EQ(random() % 2 ? line_mesh_split_segment_in_half(face, at, changes)
                               : line_mesh_coarsen_at_segment(face, at, changes),
                  0);
        f.expect_consistent();
    }
}

// Every second face has full quadrangles, in one of two rounds.
TEST(crossing_repair, keeps_the_line_meshes_together)
{
    for (const model_case &c : all_models()) {
        for (const bool full_quads : {false, true}) {
            line_fixture f(c.make, {.samples = 24, .coorientation = false, .reversed = true});
            f.mesher.element_code = full_quads ? "local" : "p1";
            f.build();
            if (f.mesher.faces.empty())
                continue;
            f.discretise([](const line_mesh_edge &edge, double) { return edge.length() / 9; });
            for (int i = 0; full_quads && i < f.mesher.faces.count; i += 2)
                f.mesher.faces[i].flags |= line_face_full_quads;
            ASSERT_EQ(line_mesh_even_segment_counts(f.mesher), 0);
            for (line_mesh_face &face : f.mesher.faces) {
                ASSERT_EQ(line_mesh_face_build_grid(face), 0);
                ASSERT_EQ(face.flags & line_face_full_quads ? line_mesh_face_build_pairs(face) : 0, 0);
            }
            edit_at_random(f);
            ASSERT_EQ(line_mesh_even_segment_counts(f.mesher), 0);
            f.expect_consistent();
            for (const line_mesh_face &face : f.mesher.faces)
                for (const line_mesh_edge &edge : face.edges) {
                    if (edge.is_degenerated())
                        continue;
                    EXPECT_TRUE(!edge.is_closed() || segment_count(edge) >= 4) << c.name;
                    EXPECT_TRUE(!(face.flags & line_face_full_quads) || segment_count(edge) % 2 == 0) << c.name;
                }
            ASSERT_EQ(line_mesh_recompute(f.mesher), 0);
            f.expect_consistent();
        }
    }
}

// Where curves truly cross they are split again and again. The faces beside them must still tell the points apart.
TEST(crossing_repair, ends_before_points_are_one_to_the_face_mesher)
{
    constexpr double too_close = 1e-8;
    line_fixture f(quarter_ring<90>);
    f.build();
    f.discretise(ring_size);
    line_mesh_face &face = f.mesher.faces[0];
    ASSERT_EQ(line_mesh_face_build_grid(face), 0);
    int changes = 0;
    for (int before = -1; changes > before && changes < 100;) {
        before = changes;
        ASSERT_EQ(line_mesh_split_segment_in_half(face, 0, changes), 0);
    }
    const line_mesh_segment &shortest = *face.segments[0];
    EXPECT_GT(length(line_segment_vertex(shortest, 1).uv - line_segment_vertex(shortest, 0).uv), too_close);
    EXPECT_GT(changes, 10);
    f.expect_consistent();
}

TEST(crossings, exhausted_memory_is_reported)
{
    line_fixture f(quarter_ring<90>);
    f.import();
    for (const char *code : {"p1", "q1.1"}) {
        every_allocation_fails_in_turn([&] {
            f.reset();
            f.mesher.element_code = code;
            f.mesher.flags |= line_mesher_correct_intersections;
            f.mesher.optimise_thin_strips = true;
            const int status = line_mesh_build(f.mesher);
            if (status)
                return status;
            set_backmaps(f.mesher, ring_size);
            return line_mesh_generate(f.mesher);
        });
    }
}
