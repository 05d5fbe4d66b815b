// Who is the same as whom: merges, the way back, removal, and when two curves may be one.
#include "kordo/core/identities.h"

#include "support/allocation.h"
#include "support/kordo_models.h"

#include <numeric>
#include <random>

namespace
{

// The unit cube, each face in a plane of its own.
void add_cube(kordo_fixture &f)
{
    const vec3 x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1};
    const vec3 frames[6][3] = {{{0, 0, 0}, y, x}, {z, x, y},         {{0, 0, 0}, x, z},
                               {y, z, x},         {{0, 0, 0}, z, y}, {x, y, z}};
    for (const auto &[o, u, v] : frames)
        add_kordo_face(f, {.o = o, .x = u, .y = v}, kordo_rectangle({0, 0}, {1, 1}));
}

int find(std::vector<int> &leader, int i)
{
    while (leader[i] != i)
        i = leader[i] = leader[leader[i]];
    return i;
}

} // namespace

TEST(identities, start_apart_and_merge_into_the_edges_of_a_cube)
{
    kordo_fixture f;
    add_cube(f);
    number_kordo_model(f);
    kordo_model &m = f.model;
    EXPECT_EQ(check_kordo_model(m), "");
    EXPECT_EQ(m.xyz_edges.count(), 24);
    EXPECT_EQ(m.xyz_vertices.count(), 48);
    EXPECT_EQ(m.initial_xyz_vertex_count, 48);
    EXPECT_NEAR(m.diagonal, 1.7320508, 1e-7);

    EXPECT_EQ(kordo_model_merge_xyz_vertices(m, 5, 13) + kordo_model_merge_xyz_vertices(m, 6, 14), 2);
    EXPECT_EQ(kordo_model_merge_xyz_edges(m, 3, 7), 1);
    EXPECT_EQ(kordo_model_merge_xyz_edges(m, 7, 3), 0);
    EXPECT_EQ(m.xyz_edges[7], m.xyz_edges[3]);
    EXPECT_EQ(m.xyz_edges[7]->id, 3);
    EXPECT_EQ(m.xyz_edges[7]->use_count, 2);
    EXPECT_EQ(m.xyz_edges[7]->face_ids.count(), 2);
    EXPECT_EQ(m.edge_curve_refs[7].curve, m.faces[1]->curves[2]);
    EXPECT_EQ(check_kordo_model(m), "");
}

TEST(identities, merged_at_random_are_the_classes_of_a_union_find)
{
    constexpr int curves = 200;
    kordo_fixture f;
    std::vector<kordo_polyline> lines(curves, kordo_segment({0, 0}, {1, 0}));
    kordo_face &face = *add_kordo_face(f, {}, lines);
    number_kordo_model(f);
    std::mt19937 random(1);
    std::vector<int> leader(2 * curves + 1);
    std::iota(leader.begin(), leader.end(), 0);
    const auto curve_of = [&](int id) -> kordo_curve & { return *face.curves[(id - 1) / 2]; };
    for (int step = 0; step < 2000; step++) {
        const int a = 1 + static_cast<int>(random() % (2 * curves)), b = 1 + static_cast<int>(random() % (2 * curves));
        if (step % 3 != 0) {
            const bool apart = find(leader, a) != find(leader, b);
            EXPECT_EQ(kordo_face_merge_uv_points(face, a, b) > 0, apart);
            leader[find(leader, b)] = find(leader, a);
            continue;
        }
        // Takes `a` out; the others of its class keep theirs.
        std::vector<int> others;
        for (int i = 1; i <= 2 * curves; i++)
            if (i != a && find(leader, i) == find(leader, a))
                others.push_back(i);
        const int left = kordo_face_dissociate_uv_point(curve_of(a), a);
        EXPECT_EQ(left != 0, !others.empty());
        leader[a] = a;
        for (const int i : others) {
            leader[i] = others[0];
            EXPECT_EQ(face.uv_points[i]->id, left);
        }
    }
    for (int a = 1; a <= 2 * curves; a++)
        for (int b = 1; b <= 2 * curves; b++)
            ASSERT_EQ(face.uv_points[a] == face.uv_points[b], find(leader, a) == find(leader, b)) << a << ' ' << b;
}

TEST(identities, many_ends_at_one_vertex_are_counted)
{
    constexpr int curves = 35000;
    kordo_fixture f;
    kordo_face &face = *add_kordo_face(f, {}, std::vector<kordo_polyline>(curves, {{0, 0}, {1e-5, 0}}));
    number_kordo_model(f);
    for (int id = 2; id <= 2 * curves; id++) {
        ASSERT_EQ(kordo_model_merge_xyz_vertices(f.model, id, 1), 1);
        ASSERT_EQ(kordo_face_merge_uv_points(face, 1, id), 1);
    }
    EXPECT_EQ(f.model.xyz_vertices[2 * curves]->aliases.count, 2 * curves);
    EXPECT_EQ(f.model.xyz_vertices[1]->edge_ids.count(), curves);
    EXPECT_EQ(face.uv_points[5]->use_count, 2 * curves);
    EXPECT_EQ(face.uv_points[5]->edge_ids.count, 2 * curves); // a curve that is closed there counts twice
    EXPECT_EQ(check_kordo_model(f.model), "");
}

TEST(identities, a_point_of_the_cad_keeps_its_name)
{
    kordo_fixture f;
    kordo_face &face = *add_kordo_face(f, {}, kordo_rectangle({0, 0}, {1, 1}));
    orvel_cad_edge_set_extremities(face.curves[3]->cad_edge, 0, 77);
    number_kordo_model(f);
    EXPECT_EQ(kordo_model_merge_xyz_vertices(f.model, 1, 2), 1);
    EXPECT_EQ(kordo_model_merge_xyz_vertices(f.model, 1, 8), 2);
    EXPECT_EQ(f.model.xyz_vertices[1]->id, 8);
    int point = 0;
    EXPECT_TRUE(int_map_get(f.model.vertex_input_point_map, 8, point));
    EXPECT_EQ(point, 77);
}

TEST(identities, artificial_ends_are_numbered_last)
{
    kordo_fixture f;
    kordo_face &face = *add_kordo_face(f, {}, kordo_rectangle({0, 0}, {1, 1}));
    face.curves[0]->flags |= kordo_curve_end_artificial[kordo_last_end];
    face.curves[1]->flags |= kordo_curve_closed_ends_identified;
    number_kordo_model(f);
    EXPECT_EQ(f.model.initial_xyz_vertex_count, 5);
    EXPECT_EQ(face.curves[0]->xyz_vertex_ids[0], 1);
    EXPECT_EQ(face.curves[0]->xyz_vertex_ids[1], 6);
    EXPECT_EQ(face.curves[1]->xyz_vertex_ids[0], 7);
    EXPECT_EQ(face.curves[2]->xyz_vertex_ids[0], 2);
    EXPECT_EQ(check_kordo_model(f.model), "");
}

TEST(identities, pieces_of_one_edge_share_its_key)
{
    kordo_fixture f;
    kordo_face &face = *add_kordo_face(f, {}, kordo_rectangle({0, 0}, {1, 1}));
    for (const int i : {1, 2}) {
        orvel_cad_edge_set_lsid(face.curves[i]->cad_edge, 9);
        orvel_cad_edge_set_sid(face.curves[i]->cad_edge, 50);
    }
    number_kordo_model(f);
    const auto input_edge = [&](int i) {
        int id = 0;
        int_map_get(f.model.edge_key_map, face.curves[i]->edge_key, id);
        return id;
    };
    EXPECT_EQ(face.curves[0]->edge_key, 1);
    EXPECT_EQ(face.curves[1]->edge_key, -9);
    EXPECT_EQ(face.curves[2]->edge_key, -9);
    EXPECT_EQ(input_edge(0), 1);
    EXPECT_EQ(input_edge(2), 50);
}

TEST(identities, components_are_chains_of_shared_points)
{
    kordo_fixture f;
    std::vector<kordo_polyline> lines = kordo_rectangle({0, 0}, {1, 1});
    for (const kordo_polyline &side : kordo_rectangle({2, 2}, {3, 3}))
        lines.push_back(side);
    kordo_face &face = *add_kordo_face(f, {}, lines);
    number_kordo_model(f);
    for (const int first : {0, 4})
        for (int i = 0; i < 4; i++)
            kordo_face_merge_uv_points(face, face.curves[first + i]->uv_point_ids[1],
                                       face.curves[first + (i + 1) % 4]->uv_point_ids[0]);
    face.curves[2]->side_class[kordo_vmax] = 2;
    for (int run = 0; run < 2; run++) {
        ASSERT_EQ(kordo_face_build_uv_components(face), 0);
        const auto component = [&](int i) { return face.uv_components[face.curves[i]->uv_component_id]; };
        for (int i = 0; i < 8; i++)
            EXPECT_EQ(component(i), component(i / 4 * 4));
        EXPECT_NE(component(0), component(4));
        EXPECT_EQ(component(0)->side_class[kordo_vmax], 2);
        EXPECT_EQ(component(4)->side_class[kordo_vmax], 0);
    }
}

TEST(identities, a_curve_is_removed_once)
{
    kordo_fixture f;
    kordo_face &face = *add_kordo_face(f, {}, kordo_rectangle({0, 0}, {1, 1}));
    number_kordo_model(f);
    kordo_model_merge_xyz_edges(f.model, 1, 2);
    kordo_face_merge_uv_points(face, 2, 3);
    EXPECT_EQ(kordo_curve_remove(*face.curves[0]), 1);
    EXPECT_EQ(kordo_curve_remove(*face.curves[0]), 0);
    EXPECT_EQ(f.model.xyz_edges[1]->use_count, 1);
    EXPECT_EQ(face.uv_points[2]->use_count, 1);
    EXPECT_EQ(check_kordo_model(f.model), "");
}

TEST(identities, imposed_curves_of_different_edges_stay_apart)
{
    kordo_fixture f;
    kordo_face &face = *add_kordo_face(f, {}, kordo_rectangle({0, 0}, {1, 1}));
    number_kordo_model(f);
    kordo_curve &a = *face.curves[0], &b = *face.curves[1];
    EXPECT_TRUE(kordo_curves_can_identify(a, b));
    a.flags |= kordo_curve_required_discretization;
    EXPECT_TRUE(kordo_curves_can_identify(a, b));
    b.flags |= kordo_curve_required_discretization;
    EXPECT_FALSE(kordo_curves_can_identify(a, b));
    EXPECT_TRUE(kordo_curves_can_identify(a, a));
    f.process->options.discard_input_topology = 1;
    EXPECT_TRUE(kordo_curves_can_identify(a, b));
    a.flags |= kordo_curve_required;
    EXPECT_FALSE(kordo_curves_can_identify(a, b));
    f.process->options.respect_required_entities = 0;
    EXPECT_TRUE(kordo_curves_can_identify(a, b));
}

TEST(identities, distance_of_curves_sampled_differently)
{
    constexpr double turn = 2 * 3.141592653589793;
    // A closed curve that is `width` high and 2 long, from its left end.
    const auto loop = [&](double width, int n, double phase) {
        kordo_polyline points;
        for (int i = 0; i <= n; i++) {
            const double angle = turn / 2 + turn * (i == 0 ? 0 : i == n ? 1 : (i + phase) / n);
            points.push_back({std::cos(angle), width / 2 * std::sin(angle)});
        }
        return points;
    };
    const kordo_polyline line = kordo_segment({0, 0}, {2, 0}, 7), shifted = kordo_segment({0, 0.5}, {2, 0.5}, 3);
    const kordo_polyline fine = kordo_segment({0, 0}, {2, 0}, 200);
    kordo_polyline hooked = fine; // runs back at its begin, much further than its samples lie apart
    hooked.insert(hooked.begin() + 1, {{0.04, 0}, {-0.04, 0}});
    const struct {
        kordo_polyline a, b;
        double least, most; // distance
    } cases[] = {{line, kordo_segment({0, 0}, {2, 0}, 31), 0, 1e-12},
                 {line, shifted, 0.5, 0.5 + 1e-12},
                 {line, {{0, 0}, {1, 1}, {2, 0}}, 0.7, 1.0 + 1e-12},
                 {loop(0.5, 40, 0), loop(0.5, 64, 0.3), 0, 0.01},
                 {loop(0.002, 40, 0), loop(0.002, 64, 0.3), 0, 0.01},
                 {loop(0.002, 12, 0), loop(0.002, 200, 0.3), 0, 0.05},
                 {fine, hooked, 0, 0.09}};
    for (const auto &[a, b, least, most] : cases) {
        kordo_fixture f;
        const kordo_polyline back(b.rbegin(), b.rend());
        const kordo_face &face = *add_kordo_face(f, {}, {a, b, back});
        for (const double tolerance : {1.0, 1e30})
            for (const int direction : {1, -1}) {
                double max2 = 0, mean2 = 0;
                EXPECT_TRUE(kordo_curves_xyz_distance(*face.curves[0], *face.curves[direction == 1 ? 1 : 2], tolerance,
                                                      direction, max2, mean2));
                EXPECT_LE(std::sqrt(max2), most) << a.size() << " samples";
                EXPECT_GE(std::sqrt(max2), least);
                EXPECT_LE(mean2, max2);
            }
        EXPECT_EQ(kordo_curves_are_near_in_uv(*face.curves[0], *face.curves[1], 1e-2, 1), least < 0.1);
    }
}

TEST(identities, numbering_meets_every_failing_allocation)
{
    kordo_fixture f;
    add_cube(f);
    every_allocation_fails_in_turn([&] {
        TRY(kordo_model_number_xyz_edges(f.model));
        TRY(kordo_model_number_xyz_vertices(f.model));
        for (kordo_face *face : f.model.faces) {
            TRY(kordo_face_build_uv_points(*face));
            TRY(kordo_face_build_uv_components(*face));
        }
        return 0;
    });
    EXPECT_EQ(check_kordo_model(f.model), "");
}

TEST(identities, a_merge_without_memory_changes_nothing)
{
    kordo_fixture f;
    add_cube(f);
    number_kordo_model(f);
    for (int n = 0, done = 0; !done; n++) {
        orvel_memory_fail_after(n);
        done = kordo_model_merge_xyz_vertices(f.model, 1, 9) && kordo_model_merge_xyz_vertices(f.model, 2, 10) &&
               kordo_face_merge_uv_points(*f.model.faces[0], 2, 3) && kordo_model_merge_xyz_edges(f.model, 1, 5);
        orvel_memory_fail_after(-1);
        EXPECT_EQ(check_kordo_model(f.model), "");
        if (!done)
            number_kordo_model(f);
    }
}
