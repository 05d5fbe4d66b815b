// The caller's sizes speak of his faces, edges and parameters, whatever the preprocessing makes of them.
#include "function_edges.h"

// Mean length of the element sides whose middles lie in a part of space.
template <class function> static double mean_length(orvel_mesh *mesh, function &&holds)
{
    // The callback is only a way to visit the sides: it adds to these two variables and returns a
    // constant, and the result of the whole call is dropped.
    double sum = 0;
    int sides = 0;
    (void)lengths_within(
        mesh,
        [&](const vec3 &a, const vec3 &b) {
            if (holds((a + b) / 2)) {
                sum += length(b - a);
                sides++;
            }
            return 0.0;
        },
        0, 1);
    // If no side qualifies, the divisor is 1 and the mean is 0 rather than not a number.
    return sum / std::max(sides, 1);
}

// Radius and height 100, with an angle and a length for parameters: such a plane is rescaled inside. The size is 5
// below and 20 above.
TEST(preprocessed_sizes, act_at_the_same_places)
{
    constexpr double turn = 2 * 3.141592653589793;
    // The edges are the bottom, the seam at a full turn, the top and the seam at 0. One unit of
    // the angle is 100 long in space, one unit of the height is 1, so the face is about 628 by
    // 100.
    function_edge edges[] = {
        {{0, 0}, {turn, 0}}, {{turn, 0}, {turn, 100}}, {{0, 100}, {turn, 100}}, {{0, 0}, {0, 100}}};
    // Both sides of the seam have the id 2 and the same ends, because they are one curve in space
    // that bounds the face twice.
    const int ids[] = {1, 2, 3, 2}, ends[][2] = {{1, 1}, {1, 2}, {2, 2}, {1, 2}};
    for (const bool on_seam : {false, true}) {
        session_on_model on(empty_model);
        model_surface cylinder;
        cylinder.kind = model_surface::cylinder;
        cylinder.r = 100;
        orvel_cad_face *face = orvel_cad_face_new(on.model->cad, 1, evaluate_model_surface, &cylinder);
        for (int i = 0; i < 4; i++)
            edges[i].add_to(face, ids[i], ends[i][0], ends[i][1]);
        on.set("physical_size_mode", "local");
        // The limit must not hide the answers of the callback: 50 leaves room for its 20. With
        // sizes on the seam alone, nothing else holds the inside of the face to 20.
        on.set("max_size", on_seam ? "20" : "50");
        // The edge callback is asked in the parameter t of the edge, not in the height. The checks
        // below expect the change at t = 5 to fall between the heights 45 and 60.
        if (on_seam)
            on.set_sizes(sizemap::on_edges, [](int32_t id, double t, double *size, void *) {
                *size = id == 2 && t < 5 ? 5 : 20;
                return 0;
            });
        else
            on.set_sizes(sizemap::on_faces, [](int32_t, const double *uv, double *size, void *) {
                *size = uv[1] < 50 ? 5 : 20;
                return 0;
            });
        ASSERT_EQ(on.compute(), 0) << on.said;
        // The seam is at the angle 0, so its points have x = 100 and y = 0. When the sizes are on
        // the face, sides at any angle count.
        const auto counts = [&](const vec3 &p) { return !on_seam || (p.x > 99.99 && std::abs(p.y) < 1e-6); };
        // Sides between 45 and 60 are left out, since lengths change gradually around the step at
        // 50. Both checks allow a fifth of the wanted size.
        EXPECT_NEAR(mean_length(on.mesh(), [&](const vec3 &p) { return p.z < 45 && counts(p); }), 5, 1);
        EXPECT_NEAR(mean_length(on.mesh(), [&](const vec3 &p) { return p.z > 60 && counts(p); }), 20, 4);
    }
}

// A hole lies over the place where the range of the cylinder begins, so the face is moved along it.
TEST(preprocessed_sizes, are_asked_for_within_the_range_of_a_surface)
{
    constexpr double turn = 2 * 3.141592653589793;
    for (const bool declared : {true, false}) {
        session_on_model on(empty_model);
        model_surface cylinder{.kind = model_surface::cylinder};
        orvel_cad_face *face = orvel_cad_face_new(on.model->cad, 1, evaluate_model_surface, &cylinder);
        const double u[2] = {0, turn}, v[2] = {0, 2};
        // Two circles at the heights 0 and 2 bound the face, and the other four edges make a hole
        // from u = -0.4 to 0.4. Half of the hole thus lies below the range that begins at 0.
        function_edge edges[] = {{{0, 0}, {turn, 0}},      {{0, 2}, {turn, 2}},       {{-0.4, 0.5}, {0.4, 0.5}},
                                 {{0.4, 0.5}, {0.4, 1.5}}, {{0.4, 1.5}, {-0.4, 1.5}}, {{-0.4, 1.5}, {-0.4, 0.5}}};
        // The circles close on the points 1 and 2; the hole goes through 3, 4, 5, 6 and back to 3.
        const int ends[][2] = {{1, 1}, {2, 2}, {3, 4}, {4, 5}, {5, 6}, {6, 3}};
        for (int i = 0; i < 6; i++)
            edges[i].add_to(face, i + 1, ends[i][0], ends[i][1]);
        orvel_cad_face_set_surface_periodicity(face, 1, 0, turn, 0);
        if (declared)
            orvel_cad_face_set_surface_parametric_range(face, u, v);
        // Here x is the least and y the greatest angle asked for. They start the wrong way round,
        // so the first call sets both.
        vec2 asked{INFINITY, -INFINITY};
        const auto fine_at_first = [](int32_t, const double *uv, double *size, void *data) {
            vec2 &range = *static_cast<vec2 *>(data);
            range = {std::min(range.x, uv[0]), std::max(range.y, uv[0])};
            *size = uv[0] >= 0.5 && uv[0] <= 1.5 ? 0.05 : 0.5;
            return 0;
        };
        on.set("physical_size_mode", "local");
        on.set("max_size", "0.5");
        // The callback changes the range without a lock, so it must not run on several threads at
        // once.
        on.set("max_number_of_threads", "1");
        on.set_sizes(sizemap::on_faces, fine_at_first, &asked);
        ASSERT_EQ(on.compute(), 0) << on.said;
        // With a declared range no question may leave it. Without one, the questions may follow
        // the edges as given, down to the hole's -0.4, with 0.01 to spare.
        EXPECT_GE(asked.x, declared ? 0 : -0.41);
        EXPECT_LE(asked.y, declared ? turn : turn + 0.01);
        const auto angle = [](const vec3 &p) { return std::atan2(p.y, p.x); };
        // The band from 0.6 to 1.4 keeps 0.1 away from both ends of the fine part. If the angles
        // were shifted on their way to the callback, sides near 0.5 would turn up here.
        EXPECT_LT(mean_length(on.mesh(), [&](const vec3 &p) { return angle(p) > 0.6 && angle(p) < 1.4; }), 0.08);
    }
}

// A point in the middle of a straight side, which is in two parts: a size there, or a number of points on one part.
TEST(preprocessed_sizes, hold_the_point_between_two_edges)
{
    function_edge edges[] = {
        {{0, 0}, {5, 0}}, {{5, 0}, {10, 0}}, {{10, 0}, {10, 10}}, {{10, 10}, {0, 10}}, {{0, 10}, {0, 0}}};
    for (const bool by_count : {false, true}) {
        session_on_model on(empty_model);
        model_surface plane;
        orvel_cad_face *face = orvel_cad_face_new(on.model->cad, 1, evaluate_model_surface, &plane);
        // Edge i + 1 starts at the point of the same number, and the last one returns from point 5
        // to point 1. Point 2 is therefore the one at x = 5 between edges 1 and 2.
        for (int i = 0; i < 5; i++)
            edges[i].add_to(face, i + 1, i + 1, (i + 1) % 5 + 1);
        on.set("physical_size_mode", "local");
        on.set("max_size", "1");
        if (by_count)
            on.set_sizes(sizemap::point_counts, [](int32_t id, int32_t *count, void *) {
                *count = id == 1 ? 41 : 0;
                return 0;
            });
        else
            on.set_sizes(sizemap::at_points, [](int32_t id, double *size, void *) {
                *size = id == 2 ? 0.05 : 0;
                return 0;
            });
        ASSERT_EQ(on.compute(), 0) << on.said;
        // The bounds are copied into the returned function, because it is used after this call has
        // ended.
        const auto along = [](double from, double to) {
            return [=](const vec3 &p) { return p.y == 0 && p.x > from && p.x < to; };
        };
        // 41 points with both ends make 40 sides, so the mean is 5 / 40 = 0.125 however they are
        // spaced.
        if (by_count)
            EXPECT_NEAR(mean_length(on.mesh(), along(0, 5)), 5.0 / 40, 1e-6); // its ends count
        else
            EXPECT_LT(mean_length(on.mesh(), along(4.9, 5.1)), 0.1);
        EXPECT_GT(mean_length(on.mesh(), along(6, 10)), 0.5);
    }
}

// The faces and edges of the box carry their ids as tags: face 1 lies below, face 2 above, and edge 5 on face 2.
TEST(preprocessed_sizes, act_by_tag)
{
    // One callback serves faces and edges: data points to the only tag that gets a size, and all
    // others get 0.
    const auto size = [](int32_t tag, double *answer, void *data) {
        *answer = tag == *static_cast<int *>(data) ? 0.05 : 0;
        return 0;
    };
    for (const char *preprocessing : {"yes", "no"})
        for (const bool on_face : {true, false}) {
            session_on_model on(model_box);
            int tag = on_face ? 2 : 5;
            on.set("use_kordo", preprocessing);
            on.set("physical_size_mode", "local");
            on.set("max_size", "0.3");
            on.set_sizes(on_face ? sizemap::on_face_tags : sizemap::on_edge_tags, size, &tag);
            ASSERT_EQ(on.compute(), 0) << on.said;
            // Face 2 is the plane z = 1 and edge 5 its side at y = 0. Comparing exactly works only
            // for middles of sides that lie fully in the plane.
            const auto above = [&](const vec3 &p) { return p.z == 1 && (on_face || p.y == 0); };
            EXPECT_LT(mean_length(on.mesh(), above), on_face ? 0.06 : 0.12) << preprocessing << on_face;
            EXPECT_GT(mean_length(on.mesh(), [](const vec3 &p) { return p.z == 0; }), 0.2);
        }
}
