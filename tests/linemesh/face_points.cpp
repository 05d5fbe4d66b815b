// Points and free edges inside a face lie inside its boundary polygon too.
#include "linemesh/face_points.h"
#include "linemesh/fixture.h"

static const double pi = std::acos(-1);

// Whether a point lies inside the boundary polygon of a disc, which is convex.
static bool is_inside(const line_mesh_face &face, const vec2 &point)
{
    for (const line_mesh_segment *segment : face.segments) {
        const vec2 a = line_segment_vertex(*segment, 0).uv, b = line_segment_vertex(*segment, 1).uv;
        if (cross(b - a, point - a) <= 0)
            return false;
    }
    return true;
}

// A disc whose boundary is a square cuts off points near the circle.
TEST(face_points, the_boundary_gives_way_to_points_inside_the_face)
{
    struct {
        double angle, radius;
        bool interior_edge; // the point is the free end of an edge inside the disc
        int segments;
    } const cases[] = {
        {45, 0.9, false, 5}, {45, 0.9, true, 5}, {225, 0.9, false, 5}, {315, 0.8, false, 5}, {45, 0.3, false, 4}};
    for (const auto &c : cases) {
        line_fixture f(model_disc);
        orvel_cad_face *face = nullptr;
        orvel_cad_get_face(f.model->cad, 1, &face);
        const vec2 point{c.radius * std::cos(c.angle * pi / 180), c.radius * std::sin(c.angle * pi / 180)};
        if (c.interior_edge) {
            const vec2 uv[2] = {{0, 0}, point};
            const vec3 xyz[2] = {{0, 0, 0}, {point.x, point.y, 0}};
            orvel_cad_edge *edge = orvel_cad_edge_new_newton1(face, 7, 2, uv[0].data(), xyz[0].data());
            orvel_cad_edge_set_extremities(edge, 8, 9);
            orvel_cad_edge_set_uv_extremities(edge, 8, 9);
            orvel_cad_edge_set_property(edge, 1);
        } else {
            orvel_cad_point_new(face, 5, point.data());
        }
        f.build();
        f.discretise(100.0);
        ASSERT_EQ(segment_count(f.mesher.faces[0].edges[0]), 4);
        ASSERT_EQ(line_mesh_refine_near_face_points(f.mesher), 0);
        f.expect_consistent();
        EXPECT_EQ(segment_count(f.mesher.faces[0].edges[0]), c.segments);
        if (!c.interior_edge) {
            EXPECT_TRUE(is_inside(f.mesher.faces[0], point));
        }
    }
}

TEST(face_points, the_caller_hears_when_the_points_that_he_requires_cut_one_off)
{
    for (const bool required : {false, true}) {
        line_fixture f(model_disc);
        orvel_cad_face *face = nullptr;
        orvel_cad_get_face(f.model->cad, 1, &face);
        const vec2 point{-0.65, 0.65};
        orvel_cad_point_new(face, 5, point.data());
        f.build();
        f.discretise(100.0);
        f.mesher.faces[0].edges[0].required_points = required ? 4 : 0;
        ASSERT_EQ(line_mesh_refine_near_face_points(f.mesher), 0);
        EXPECT_EQ(segment_count(f.mesher.faces[0].edges[0]), required ? 4 : 5);
        EXPECT_EQ(f.messages.find("leave a point outside the face with id 1") != std::string::npos, required);
    }
}
