// Where the points of the front go, and which vertices are too close to them.
#include "front_face.h"

#include "foundation/text.h"

#include <random>

// ---- Proximity ----

// The vertex nearest to a place in the size metric.
static int nearest_vertex(mesh2d &mesh, const mesh2d_length_end &place, double &nearest)
{
    int found = 0;
    nearest = 1e30;
    for (int p = 5; p <= mesh.point_count; p++) {
        mesh2d_size size;
        double distance = 0;
        EXPECT_EQ(mesh2d_vertex_size(mesh, p, size), 0);
        EXPECT_EQ(mesh2d_length_3d(mesh, place.xyz, place.size, mesh.points[p].xyz, size, distance), 0);
        if (distance < nearest) {
            nearest = distance;
            found = p;
        }
    }
    return found;
}

TEST(front_point, finds_what_is_too_close)
{
    test_face face = sphere_face(0.1, 1.2, -0.5, 1.3);
    face.size = [](const vec2 &uv) { return 0.002 + 0.1 * length(uv); };
    face.loops = {rectangle({0, -0.5}, {1.2, 1.3}, 2, 2, 2, 2)};
    owned<mesh2d> mesh;
    ASSERT_EQ(start_face(face, mesh), 0);
    ASSERT_EQ(mesh2d_generate_frontal(*mesh), 0);
    mesh2d_frontal_context context;
    context.mesh = mesh.get();
    ASSERT_EQ(mesh2d_frontal_build_point_grid(context), 0);
    for (const mesh2d_point_node &node : context.point_grid.nodes) // also where the vertices crowd
        EXPECT_LE(node.count, 6);

    std::mt19937 random(1);
    const auto between = [&](double low, double high) { return low + (high - low) * (random() / 4294967296.0); };
    int hits = 0, misses = 0;
    for (int i = 0; i < 500; i++) {
        mesh->too_close_distance = between(0.1, 0.6);
        mesh2d_length_end place;
        place.uv = {between(mesh->box_min.x, mesh->box_max.x), between(mesh->box_min.y, mesh->box_max.y)};
        ASSERT_EQ(mesh2d_metric_at_uv(*mesh, mesh->eval, place.uv, &place.metric, place.size), 0);
        ASSERT_EQ(mesh2d_surface_point(mesh->eval, place.xyz), 0);
        double distance;
        const int nearest = nearest_vertex(*mesh, place, distance);
        const bool close = distance <= mesh->too_close_distance;
        (close ? hits : misses)++;

        int vertex;
        format_text(mesh->element_generation, "quad_dominant"); // wants the nearest, triangles take any
        ASSERT_EQ(mesh2d_frontal_too_close(context, place.uv, place.xyz, place.metric, place.size, vertex), 0);
        EXPECT_EQ(vertex, close ? nearest : 0);
        format_text(mesh->element_generation, "triangle");
        ASSERT_EQ(mesh2d_frontal_too_close(context, place.uv, place.xyz, place.metric, place.size, vertex), 0);
        EXPECT_EQ(vertex != 0, close);
        mesh2d_cell_grid_query_begin(context.cell_grid, place.uv, place.xyz, place.size, mesh->too_close_distance);
        EXPECT_EQ(mesh2d_cell_grid_search(context.cell_grid, *mesh) != 0, close);
    }
    EXPECT_GT(std::min(hits, misses), 50);

    // A vertex that left the grid is found no more; taking it out twice changes nothing.
    const int p = mesh->point_count;
    const mesh2d_point &point = mesh->points[p];
    mesh->too_close_distance = 1e-6;
    for (int expected : {p, 0, 0}) {
        int vertex;
        ASSERT_EQ(
            mesh2d_frontal_too_close(context, point.uv, point.xyz, mesh->metrics[p], mesh2d_get_size(*mesh, p), vertex),
            0);
        EXPECT_EQ(vertex, expected);
        mesh2d_point_grid_remove(context.point_grid, p);
    }
}

// ---- Placement ----

TEST(front_point, guesses_equilateral_apexes)
{
    const mesh2d_metric2d unit = {1, 0, 1, mesh2d_size_valid}, flat = {0, 0, 0, mesh2d_size_valid};
    vec2 apex;
    mesh2d_frontal_apex({0, 0}, unit, {1, 0}, unit, apex);
    EXPECT_NEAR(length(apex - vec2{0.5, std::sqrt(0.75)}), 0, 1e-12);
    // Twice as long along x: the triangle stretches with the metric.
    const mesh2d_metric2d stretched = {0.25f, 0, 1, mesh2d_size_valid};
    mesh2d_frontal_apex({0, 0}, stretched, {0, 1}, stretched, apex);
    EXPECT_NEAR(length(apex - vec2{-std::sqrt(3.0), 0.5}), 0, 1e-9);
    // Without a metric the edge's normal and the sizes along it serve.
    mesh2d_frontal_apex({0, 0}, flat, {1, 0}, {4, 0, 4, mesh2d_size_valid}, apex);
    EXPECT_NEAR(length(apex - vec2{0.5, 0.25 * std::sqrt(0.75)}), 0, 1e-9);
}

TEST(front_point, stops_at_unit_length)
{
    mesh2d_length_polyline polyline;
    const vec2 start = {0, 0}, end = {4, 0};
    const auto unit = [&](std::initializer_list<float> lengths) {
        polyline.samples.clear();
        double x = 0;
        for (float l : lengths) {
            EXPECT_EQ(polyline.samples.append({{x, 0}, l, 0}), 0);
            x += 4.0 / static_cast<double>(lengths.size() - 1);
        }
        vec2 uv;
        mesh2d_polyline_unit_point(polyline, start, end, uv);
        return uv.x;
    };
    EXPECT_DOUBLE_EQ(unit({0, 1}), 4);
    EXPECT_DOUBLE_EQ(unit({0, 0.5f}), 8);
    EXPECT_DOUBLE_EQ(unit({0, 0}), 4);
    EXPECT_DOUBLE_EQ(unit({0, 0.5f, 1.5f}), 3);
}

// The candidate of the lower side of the square [0, 10]^2 with size 1 between two vertices half a size apart.
struct short_edge {
    test_face face;
    owned<mesh2d> mesh;
    mesh2d_front_candidate candidate;

    explicit short_edge(int mode)
    {
        face.size = [](const vec2 &) { return 1.0; };
        face.loops = {rectangle({0, 0}, {10, 10}, 20, 10, 10, 10)};
        EXPECT_EQ(start_face(face, mesh), 0);
        for (mesh2d_length_polyline &polyline : mesh->polylines)
            polyline.eval = &mesh->eval;
        mesh->integration_threshold = 0.6;
        mesh->minimum_step = 0.0005;
        mesh->tight_uv_mode = mode;
        candidate.a = 15;
        candidate.b = 16;
        EXPECT_EQ(mesh2d_find_edge(*mesh, 15, 16, candidate.inner_triangle), 0);
        mesh2d_triangle *t = &mesh->triangles[candidate.inner_triangle];
        if (!in_domain(*mesh, *t))
            candidate.inner_triangle = t->neighbours[3 - corner_of(*t, 15) - corner_of(*t, 16)];
    }
    vec2 place() const { return to_real(*mesh, candidate.points[0].uv); }
};

TEST(front_point, goes_to_unit_length_from_both_ends)
{
    short_edge edge(0);
    edge.mesh->optimisation_level = 1;
    int accepted = 0;
    ASSERT_EQ(mesh2d_frontal_ideal_point(*edge.mesh, edge.candidate, accepted), 0);
    ASSERT_EQ(accepted, 1);
    EXPECT_NEAR(length(edge.place() - vec2{5.25, std::sqrt(1 - 0.0625)}), 0, 0.02);

    // Outside the patch there is no place.
    edge.mesh->patch_max.y = to_normalised(*edge.mesh, {0, 0.3}).y;
    accepted = 0;
    ASSERT_EQ(mesh2d_frontal_ideal_point(*edge.mesh, edge.candidate, accepted), 0);
    EXPECT_EQ(accepted, 0);
}

// The corrections stop at the patch's border: mode 1 keeps the last place, mode 2 finds the right one on its grid.
TEST(front_point, searches_the_sampling_grid)
{
    for (int mode : {1, 2}) {
        short_edge edge(mode);
        edge.mesh->patch_max.y = to_normalised(*edge.mesh, {0, 0.6}).y;
        int accepted = 0;
        double length_a = 0, length_b = 0;
        ASSERT_EQ(mesh2d_frontal_tight_point(*edge.mesh, edge.candidate, accepted, length_a, length_b), 0);
        ASSERT_EQ(accepted, 1);
        EXPECT_EQ(static_cast<bool>(edge.mesh->sampling_grid), mode == 2);
        EXPECT_NEAR(length_a, mode == 1 ? 0.5 : 1, 0.0301);
        EXPECT_NEAR(length_b, mode == 1 ? 0.5 : 1, 0.0301);
        EXPECT_NEAR(length(edge.place() - vec2{5, 0}), length_a, 1e-6);
    }
}
