// Curves are cut alike on all their faces, into as many segments as the size field wants.
#include "linemesh/fixture.h"

TEST(discretise, a_cube_has_the_same_points_on_all_its_faces)
{
    // On a cube with sides of 10, a size of 1 asks for 10 segments on each edge of each face.
    line_fixture f(model_box, {.reversed = true, .scale = 10});
    f.build();
    f.discretise(1.0);
    for (const line_mesh_face &face : f.mesher.faces)
        for (const line_mesh_edge &edge : face.edges)
            EXPECT_EQ(segment_count(edge), 10);
    // The 8 corners and the 9 inner points of each of the 12 curves count once, which gives 116.
    // Points made separately for the two faces at a curve would give 8 + 24 * 9 = 224.
    EXPECT_EQ(f.mesher.point_counter, 8 + 12 * 9);
}

TEST(discretise, points_follow_a_growing_size)
{
    line_fixture f(model_square);
    f.build();
    // The size at x on a side of length 10 is 1 + x / 10. The integral of its inverse over the
    // side is 10 ln 2, about 6.93, hence the 7 segments below.
    f.discretise([](const line_mesh_edge &, double share) { return 1 + share; });
    const line_mesh_edge &edge = f.mesher.faces[0].edges[0];
    ASSERT_EQ(segment_count(edge), 7);
    int k = 1;
    // Each segment takes an equal part of that integral, so 10 ln(1 + x / 10) = k / 7 * 10 ln 2
    // for the end of segment k. Solved for x this is the expected abscissa, which reaches 10 at k
    // = 7.
    for (const line_mesh_segment *s = edge.first; s; s = s->next, k++)
        EXPECT_NEAR(line_segment_vertex(*s, 1).abscissa, 10 * (std::exp2(k / 7.0) - 1), 1e-4);
}

// The size field wants more segments at one end of every curve. All faces must agree on where that is, whatever the
// directions of their edges, and whether the CAD tells them or not.
TEST(discretise, every_model_is_cut_alike_on_all_faces)
{
    for (const model_case &c : all_models()) {
        int points = 0;
        for (const bool coorientation : {true, false}) {
            for (const int samples : {16, 256}) {
                line_fixture f(c.make, {.samples = samples, .coorientation = coorientation, .reversed = true});
                f.build();
                const auto size = [](const line_mesh_edge &edge, double share) {
                    // The inverse of the size integrates to 3 + 9 / 2 = 7.5 segments, whatever the
                    // length of the curve.
                    return edge.length() / (3 + 9 * share);
                };
                f.discretise(size);
                for (const line_mesh_face &face : f.mesher.faces)
                    for (const line_mesh_edge &edge : face.edges)
                        if (!edge.is_degenerated()) {
                            // An ideal of 7.5 lies on the edge of rounding, so both 7 and 8 pass.
                            EXPECT_NEAR(segment_count(edge), 7.5, 0.51) << c.name;
                        }
                // The first variant of a model sets the reference, with 0 standing for none yet.
                points = points ? points : f.mesher.point_counter;
                // A curve may round to 7 in one variant and to 8 in another, so the totals may
                // differ by a few points.
                EXPECT_NEAR(f.mesher.point_counter, points, 12) << c.name;
                ASSERT_EQ(line_mesh_recompute(f.mesher), 0);
                f.expect_consistent();
                // Discretising must also work on meshes that have been recomputed after a first
                // cut, and leave them consistent.
                f.discretise(size);
            }
        }
    }
}

struct count_case {
    const char *element_code;
    double ideal; // segments that the size field wants
    bool forced;  // sizes must be respected
    int required;
    bool closed;
    int segments;
};

TEST(discretise, segment_counts)
{
    // An open p1 edge gets the nearest count but at least one segment: 4.499 gives 4 and 0.4 gives
    // 1. With forced sizes the count goes up instead, so 4.001 gives 5. A closed edge has a
    // minimum, 4 for p1 and 8 for q1.1. Required points override the size: 7 of them make 6
    // segments on an open edge and 7 on a closed one.
    const count_case cases[] = {
        {"p1", 0.4, false, 0, false, 1},  {"p1", 4.499, false, 0, false, 4},   {"p1", 4.51, false, 0, false, 5},
        {"p1", 4.001, true, 0, false, 5}, {"p1", 4.2, true, 0, false, 5},      {"p1", 1.2, false, 0, true, 4},
        {"q1.1", 1.2, false, 0, true, 8}, {"q1.1", 5.001, false, 0, false, 4}, {"q1.1", 4.6, false, 0, false, 6},
        {"p1", 3, false, 7, false, 6},    {"q1.1", 3, false, 7, true, 7},      {"p1", 3, false, 2, false, 1},
    };
    for (const count_case &c : cases) {
        line_fixture f(c.closed ? model_disc : model_square);
        // This comes after the constructor, whose reset sets "p1".
        f.mesher.element_code = c.element_code;
        f.mesher.respect_chordal_error = c.forced;
        f.build();
        line_mesh_edge &edge = f.mesher.faces[0].edges[0];
        edge.required_points = c.required;
        // A constant size of length / ideal makes the wanted count exactly the ideal.
        f.discretise(edge.length() / c.ideal);
        EXPECT_EQ(segment_count(edge), c.segments) << c.element_code << ' ' << c.ideal;
    }
}

TEST(discretise, refuses_a_size_field_without_a_count)
{
    // On a side of 10 the first size asks for 1e13 segments, more than a 32-bit integer holds, and
    // the second gives no number at all.
    for (const double size : {1e-12, std::nan("")}) {
        line_fixture sheet(model_square), wire(model_wire);
        for (line_fixture *f : {&sheet, &wire}) {
            f->build();
            // The fixture's own discretise expects success, so the failing call is made directly.
            set_backmaps(f->mesher, size);
            EXPECT_EQ(line_mesh_discretise_edges(f->mesher), -1);
            // Position 0 means that the text opens with these words and that no other message came
            // before it.
            EXPECT_EQ(f->messages.find("The sizes on the CAD "), 0u) << f->messages;
        }
    }
}

// Two halves of a disc have two edges between the same two points: a single segment each would give no face. Neither
// may two curves fall together that share no face.
TEST(discretise, edges_with_the_same_ends_get_a_point_between)
{
    for (const bool in_space : {false, true}) {
        line_fixture f(model_square);
        f.build();
        records<dcm_edge> &edges = f.run.model->faces[0].edges;
        // The ends are swapped because edge 2 runs the other way round the square: its start takes
        // the end of edge 0.
        for (int end = 0; end < 2; end++) { // edge 2 joins the ends of edge 0
            if (in_space)
                edges[2].vertex_ids[end] = edges[0].vertex_ids[1 - end];
            else
                edges[2].uv_extremities[end] = edges[0].uv_extremities[1 - end];
        }
        // A size of 100 on sides of 10 wants a tenth of a segment, so one segment is left unless
        // another rule adds a point. Only edges 0 and 2 share their ends and get two.
        f.discretise(100.0);
        for (int i = 0; i < 4; i++)
            EXPECT_EQ(segment_count(f.mesher.faces[0].edges[i]), i % 2 ? 1 : 2) << in_space;
    }
}

TEST(discretise, imposed_points_stand_where_the_caller_has_them)
{
    line_fixture f(model_square);
    orvel_dcad *dcad = orvel_dcad_new(f.model->cad);
    orvel_cad_face *face = nullptr;
    orvel_cad_edge *edge = nullptr;
    orvel_cad_get_face(f.model->cad, 1, &face);
    orvel_cad_face_get_edge(face, 1, &edge);
    orvel_dcad_edge_discretization *given = nullptr;
    ASSERT_EQ(orvel_dcad_get_edge_discretization(dcad, edge, &given), 0);
    const double places[] = {0, 1, 1, 4.5, 9}; // the first one is the start of the edge, another comes twice
    orvel_dcad_edge_discretization_set_vertex_count(given, 5);
    // The vertices are numbered from 1. On this side of the square the parameter, u and x are all
    // the same number.
    for (int i = 0; i < 5; i++) {
        const vec2 uv{places[i], 0};
        const vec3 xyz{places[i], 0, 0};
        orvel_dcad_edge_discretization_set_vertex_coordinates(given, i + 1, places[i], uv.data(), xyz.data());
    }
    orvel_dcad_edge_discretization_set_property(given, 2);
    orvel_dcad_edge_discretization_set_property(given, 4);

    // The build imports the CAD and hands this pointer to the model, so it must be set before.
    f.dcad = dcad;
    f.build();
    f.discretise(1.0);
    const line_mesh_edge &imposed = f.mesher.faces[0].edges[0];
    std::vector<double> found;
    for (const line_mesh_segment *s = imposed.first; s; s = s->next)
        found.push_back(line_segment_vertex(*s, 1).xyz.x);
    // The list holds segment ends, so the start at 0 is absent. The repeated 1 makes no segment of
    // zero length, the end at 10 is added, and the size of 1 puts no further point into the gaps.
    EXPECT_EQ(found, (std::vector<double>{1, 4.5, 9, 10}));
    EXPECT_TRUE(line_segment_is_imposed(*imposed.first));
    // A side without given points still follows the size field.
    EXPECT_EQ(segment_count(f.mesher.faces[0].edges[1]), 10);
    // The fixture deletes only its model and context, so the test frees what it made itself.
    orvel_dcad_delete(dcad);
}
