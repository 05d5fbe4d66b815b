// Faces that the caller declares periodic by their ids, without the seams that only the preprocessing draws.
#include "function_edges.h"

// Centres of the triangles of a face, less its place.
static std::vector<vec3> centres(orvel_mesh *mesh, int face, const vec3 &place)
{
    std::vector<vec3> found;
    int32_t count = 0;
    orvel_mesh_get_triangle_count(mesh, &count);
    // Triangles and their vertices are numbered from 1, so the loop includes count itself. A face
    // without triangles gives an empty vector, which the callers rule out by asking for more than
    // 100.
    for (int32_t i = 1; i <= count; i++) {
        int32_t tag = 0, vertices[3];
        vec3 sum;
        orvel_mesh_get_triangle_tag(mesh, i, &tag);
        orvel_mesh_get_triangle_vertices(mesh, i, vertices);
        // The mean of the corners does not depend on the order in which they are listed, so a copy
        // whose triangles turn the other way still has the same centres.
        for (const int32_t vertex : vertices) {
            vec3 xyz;
            orvel_mesh_get_vertex_coordinates(mesh, vertex, xyz.data());
            sum += xyz;
        }
        if (tag == face)
            found.push_back(sum / 3 - place);
    }
    return found;
}

TEST(preprocessed_periodicity, needs_no_seams)
{
    constexpr double turn = 2 * 3.141592653589793;
    const vec3 places[2] = {{0, 0, 0}, {10, 0, 0}};
    // Ends are given as angle and height, and only the cylinder uses these circles. The sphere and
    // the torus are closed and get no edges at all.
    function_edge circles[2][2] = {{{{0, 0}, {turn, 0}}, {{0, 3}, {turn, 3}}},
                                   {{{turn, 0}, {0, 0}}, {{turn, 3}, {0, 3}}}}; // the second face has them reversed
    for (const auto kind : {model_surface::cylinder, model_surface::sphere, model_surface::torus}) {
        session_on_model on(empty_model);
        orvel_cad *cad = on.model->cad;
        model_surface surfaces[2];
        for (int f = 0; f < 2; f++) {
            // The evaluator receives a pointer to this element, so the array is declared outside
            // the loop and lives until the mesh is computed.
            surfaces[f].kind = kind;
            surfaces[f].o = places[f];
            orvel_cad_face *face = orvel_cad_face_new(cad, f + 1, evaluate_model_surface, &surfaces[f]);
            const double u[2] = {0, turn}, half[2] = {-turn / 4, turn / 4};
            const bool is_torus = kind == model_surface::torus;
            orvel_cad_face_set_tag(face, f + 1);
            // The angle u repeats on all three kinds, but v only on the torus; a direction that
            // does not repeat gets the period 0.
            orvel_cad_face_set_surface_periodicity(face, 1, is_torus, turn, is_torus ? turn : 0);
            if (kind != model_surface::cylinder)
                orvel_cad_face_set_surface_parametric_range(face, u, is_torus ? u : half);
            // The test of the kind is part of the loop condition, so other kinds skip the loop.
            // Edge and both ends share one number: 1 and 2 on the first face, 11 and 12 on the
            // second, so each circle closes on its own point.
            for (int i = 0; kind == model_surface::cylinder && i < 2; i++)
                circles[f][i].add_to(face, 10 * f + i + 1, 10 * f + i + 1, 10 * f + i + 1);
        }
        orvel_cad_add_face_periodicity(cad, 1, 2);
        // Edge 1 is paired with 11 and edge 2 with 12. The -1 says that they run against each
        // other, as the second face's circles go from a full turn back to 0.
        for (int i = 1; kind == model_surface::cylinder && i <= 2; i++) {
            orvel_cad_add_edge_periodicity(cad, 1, i, 2, 10 + i, -1);
            orvel_cad_add_point_periodicity(cad, i, i, 10 + i, 10 + i);
        }
        on.set("global_physical_size", "0.4");
        ASSERT_EQ(on.compute(), 0) << on.said;
        const std::vector<vec3> first = centres(on.mesh(), 1, places[0]), second = centres(on.mesh(), 2, places[1]);
        ASSERT_GT(first.size(), 100u);
        EXPECT_EQ(first.size(), second.size());
        // Triangles may come in any order, so each centre is sought among all of the second face.
        // The equal counts above make this one-way search enough.
        for (const vec3 &centre : first)
            EXPECT_TRUE(std::any_of(second.begin(), second.end(),
                                    [&](const vec3 &other) { return length(centre - other) < 1e-5; }));
    }
}

// The copy can't be cut where its partner is: a line of its own runs there. It is meshed by itself, and that is told.
TEST(preprocessed_periodicity, leaves_lines_where_the_partner_closes)
{
    constexpr double turn = 2 * 3.141592653589793;
    for (const double line : {0.0, 0.003}) {
        session_on_model on(empty_model);
        orvel_cad *cad = on.model->cad;
        model_surface surfaces[2];
        // The second face's circles begin at u = 1 and the first's at u = 0, so the cylinders are
        // not closed at corresponding places.
        function_edge circles[2][2] = {{{{0, 0}, {turn, 0}}, {{0, 3}, {turn, 3}}},
                                       {{{1, 0}, {1 + turn, 0}}, {{1, 3}, {1 + turn, 3}}}};
        // The line goes from v = 1 to v = 2 and touches neither circle, at v = 0 and v = 3. It
        // lies once exactly where the first face's circles close and once just beside it.
        function_edge inner = {{line, 1}, {line, 2}};
        for (int f = 0; f < 2; f++) {
            surfaces[f] = {.kind = model_surface::cylinder, .o = {10.0 * f, 0, 0}};
            orvel_cad_face *face = orvel_cad_face_new(cad, f + 1, evaluate_model_surface, &surfaces[f]);
            orvel_cad_face_set_tag(face, f + 1);
            orvel_cad_face_set_surface_periodicity(face, 1, 0, turn, 0);
            for (int i = 0; i < 2; i++)
                circles[f][i].add_to(face, 10 * f + i + 1, 10 * f + i + 1, 10 * f + i + 1);
            if (f == 1)
                orvel_cad_edge_set_property(inner.add_to(face, 20, 20, 21), 1);
        }
        const int32_t ids[2] = {1, 2};
        orvel_cad_add_face_multiple_periodicity_with_transformation_function(cad, &ids[0], 1, &ids[1], 1, nullptr,
                                                                             nullptr);
        on.set("global_physical_size", "0.4");
        // The result is 1, neither the 0 of a plain success nor the -1 of a refusal: there is a
        // mesh, and it is read below.
        EXPECT_EQ(on.compute(), 1);
        EXPECT_NE(on.said.find("Face periodicity #1 cannot be respected"), std::string::npos) << on.said;
        EXPECT_GT(centres(on.mesh(), 2, {}).size(), 100u) << line;
    }
}
