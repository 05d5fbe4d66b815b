// The mesh of one face from its boundary: it has the given vertices, and nothing beside the face.
#include "orvel_tiskel.h"
#include "support/allocation.h"
#include "support/context_owner.h"
#include "support/mesh_check.h"

#include <algorithm>
#include <cmath>

namespace
{

constexpr double pi = 3.141592653589793;

struct boundary_edge {
    int a, b;
    int tag = 0;
};

struct boundary {
    std::vector<vec2> points; // number 1 first
    std::vector<boundary_edge> edges;
};

// A closed loop round a rectangle; side k has the tag `tag` + k, or none.
void add_rectangle(boundary &to, vec2 low, vec2 high, int along_u, int along_v, int tag = 0)
{
    const vec2 corners[5] = {low, {high.x, low.y}, high, {low.x, high.y}, low};
    const int first = static_cast<int>(to.points.size()) + 1;
    for (int k = 0; k < 4; k++) {
        const int count = k % 2 ? along_v : along_u;
        for (int i = 0; i < count; i++) {
            const int here = static_cast<int>(to.points.size()) + 1;
            to.points.push_back(corners[k] + static_cast<double>(i) / count * (corners[k + 1] - corners[k]));
            to.edges.push_back({here, here + 1, tag ? tag + k : 0});
        }
    }
    to.edges.back().b = first;
}

boundary square(int tag = 0)
{
    boundary made;
    add_rectangle(made, {0, 0}, {1, 1}, 10, 10, tag);
    return made;
}

orvel_mesh *mesh_of(orvel_context *context, const boundary &from)
{
    orvel_mesh *mesh = orvel_mesh_new_in_memory(context);
    for (const vec2 &p : from.points) {
        const int32_t id = static_cast<int32_t>(&p - from.points.data()) + 1;
        const double xyz[3] = {p.x, p.y, 7}; // the third coordinate means nothing
        EXPECT_EQ(orvel_mesh_set_vertex_coordinates(mesh, id, xyz), 0);
    }
    for (const boundary_edge &e : from.edges) {
        const int32_t id = static_cast<int32_t>(&e - from.edges.data()) + 1, ends[2] = {e.a, e.b};
        EXPECT_EQ(orvel_mesh_set_edge_vertices(mesh, id, ends), 0);
        EXPECT_EQ(orvel_mesh_set_edge_tag(mesh, id, e.tag), 0);
    }
    return mesh;
}

// Half a cylinder round the z axis.
int half_cylinder(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double dvv[3],
                  double duv[3], void *)
{
    const double c = std::cos(uv[0]), s = std::sin(uv[0]);
    const auto set = [](double *out, double x, double y, double z) {
        if (out)
            out[0] = x, out[1] = y, out[2] = z;
    };
    set(xyz, c, s, uv[1]), set(du, -s, c, 0), set(dv, 0, 0, 1);
    set(duu, -c, -s, 0), set(dvv, 0, 0, 0), set(duv, 0, 0, 0);
    return 0;
}

struct face_mesher : context_owner {
    orvel_tiskel_session *session = nullptr;
    std::string said;

    face_mesher()
    {
        orvel_context_set_banner(context, 0);
        orvel_context_set_message_callback(context, listen, this);
        session = orvel_tiskel_session_new(context);
    }
    static int listen(orvel_message *message, void *data)
    {
        const char *text = nullptr;
        orvel_message_get_text(message, &text);
        static_cast<face_mesher *>(data)->said += text;
        return 0;
    }
    int give(const boundary &from) { return orvel_tiskel_set_boundary_mesh(session, mesh_of(context, from)); }
    orvel_mesh *mesh()
    {
        orvel_mesh *made = nullptr;
        EXPECT_EQ(orvel_tiskel_get_mesh(session, &made), 0);
        return made;
    }
};

// How many of the points are vertices of the mesh.
int points_kept(orvel_mesh *mesh, const boundary &from)
{
    int32_t count = 0;
    orvel_mesh_get_vertex_count(mesh, &count);
    const auto is_there = [&](const vec2 &p) {
        for (int32_t i = 1; i <= count; i++) {
            double xyz[3];
            orvel_mesh_get_vertex_coordinates(mesh, i, xyz);
            if (xyz[0] == p.x && xyz[1] == p.y && xyz[2] == 0)
                return true;
        }
        return false;
    };
    return static_cast<int>(std::count_if(from.points.begin(), from.points.end(), is_there));
}

TEST(one_face, keeps_its_boundary)
{
    boundary with_hole = square(5), with_line = square();
    add_rectangle(with_hole, {0.4, 0.3}, {0.7, 0.6}, 4, 3);
    for (int i = 1; i < 5; i++) { // from the middle of the lower side into the face
        with_line.points.push_back({0.5, 0.1 * i});
        const int end = static_cast<int>(with_line.points.size());
        with_line.edges.push_back({i == 1 ? 6 : end - 1, end, 3});
    }
    const struct {
        boundary given;
        int first_internal;
        double area;
        int euler, sides;
    } cases[] = {
        {square(), 0, 1, 1, 40},
        {square(5), 0, 1, 1, 40},
        {with_hole, 0, 0.91, 0, 54},
        {with_line, 41, 1, 1, 40},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(&c - cases);
        face_mesher mesher;
        ASSERT_EQ(mesher.give(c.given), 0);
        for (int edge = c.first_internal; edge && edge <= static_cast<int>(c.given.edges.size()); edge++)
            ASSERT_EQ(orvel_tiskel_boundary_edge_is_internal(mesher.session, edge), 0);
        ASSERT_EQ(orvel_tiskel_compute_mesh(mesher.session), 0);
        std::string faults;
        const mesh_facts facts = measure_mesh(mesher.mesh(), nullptr, faults);
        EXPECT_EQ(faults, "");
        EXPECT_NEAR(facts.area, c.area, 1e-12);
        EXPECT_EQ(facts.euler(), c.euler);
        EXPECT_EQ(facts.free_edges, c.sides);
        EXPECT_EQ(points_kept(mesher.mesh(), c.given), static_cast<int>(c.given.points.size()));
        EXPECT_EQ(orvel_tiskel_compute_mesh(mesher.session), -1) << "once is all";
    }
}

TEST(one_face, has_no_needles_beside_long_sides)
{
    boundary ellipses;
    for (const auto &[count, middle, radius] : {std::tuple{7, 0.0, 10.0}, {8, 5.0, 3.0}}) {
        const int first = static_cast<int>(ellipses.points.size()) + 1;
        for (int i = 0; i < count; i++) {
            const double angle = 2 * pi * i / count;
            ellipses.points.push_back({middle + radius * std::cos(angle), 0.2 * radius * std::sin(angle)});
            ellipses.edges.push_back({first + i, first + (i + 1) % count});
        }
    }
    face_mesher mesher;
    ASSERT_EQ(mesher.give(ellipses), 0);
    ASSERT_EQ(orvel_tiskel_compute_mesh(mesher.session), 0);
    std::string faults;
    EXPECT_GT(measure_mesh(mesher.mesh(), nullptr, faults).min_angle, 5);
}

TEST(one_face, lies_on_its_surface)
{
    boundary around;
    add_rectangle(around, {0, 0}, {pi, 1}, 16, 5);
    face_mesher mesher;
    ASSERT_EQ(orvel_tiskel_set_parameterisation(mesher.session, half_cylinder, nullptr), 0);
    ASSERT_EQ(mesher.give(around), 0);
    ASSERT_EQ(orvel_tiskel_compute_mesh(mesher.session), 0);
    std::string faults;
    EXPECT_NEAR(measure_mesh(mesher.mesh(), nullptr, faults).area, pi, 0.01 * pi);
    EXPECT_EQ(faults + mesher.said, "");
    int32_t count = 0;
    orvel_mesh_get_vertex_count(mesher.mesh(), &count);
    for (int32_t i = 1; i <= count; i++) {
        double xyz[3];
        orvel_mesh_get_vertex_coordinates(mesher.mesh(), i, xyz);
        EXPECT_NEAR(std::hypot(xyz[0], xyz[1]), 1, 1e-9);
    }
}

TEST(one_face, refuses_what_is_no_boundary)
{
    boundary twice = square(), point = square(), beyond = square(), nowhere = square();
    nowhere.points[3].x = std::nan("");
    twice.edges.push_back({2, 1});
    point.edges.push_back({3, 3});
    beyond.edges.push_back({1, 41});
    const struct {
        boundary given;
        int answer;
    } cases[] = {{{}, -1}, {beyond, -1}, {nowhere, -1}, {twice, 0}, {point, 0}};
    for (const auto &c : cases) {
        SCOPED_TRACE(&c - cases);
        face_mesher mesher;
        std::string said;
        const auto hear = [](orvel_message *message, void *to) {
            const char *text = nullptr;
            return orvel_message_get_text(message, &text), *static_cast<std::string *>(to) += text, 0;
        };
        EXPECT_EQ(orvel_tiskel_set_message_callback(mesher.session, hear, &said), 0);
        EXPECT_EQ(orvel_tiskel_compute_mesh(mesher.session), -1);
        EXPECT_EQ(mesher.give(c.given), c.answer);
        EXPECT_EQ(mesher.give(square()), -1) << "a boundary is given once";
        EXPECT_EQ(orvel_tiskel_compute_mesh(mesher.session), -1);
        EXPECT_NE(said.find("Invalid input boundary mesh"), std::string::npos);
        orvel_mesh *mesh = nullptr;
        EXPECT_EQ(orvel_tiskel_get_mesh(mesher.session, &mesh), -1);
    }
}

TEST(one_face, returns_to_the_plane_without_a_surface)
{
    face_mesher mesher;
    ASSERT_EQ(orvel_tiskel_set_parameterisation(mesher.session, half_cylinder, nullptr), 0);
    ASSERT_EQ(orvel_tiskel_set_parameterisation(mesher.session, nullptr, nullptr), 0);
    ASSERT_EQ(mesher.give(square()), 0);
    ASSERT_EQ(orvel_tiskel_compute_mesh(mesher.session), 0);
    EXPECT_EQ(points_kept(mesher.mesh(), square()), 40);
}

TEST(one_face, survives_exhausted_memory)
{
    boundary small;
    add_rectangle(small, {0, 0}, {1, 1}, 1, 2, 1);
    context_owner owner;
    orvel_context_set_banner(owner.context, 0);
    orvel_mesh *mesh = mesh_of(owner.context, small);
    testing::internal::CaptureStdout(); // every failure is told there
    every_allocation_fails_in_turn([&] {
        orvel_tiskel_session *session = orvel_tiskel_session_new(owner.context);
        if (!session)
            return -5;
        int status = orvel_tiskel_set_boundary_mesh(session, mesh);
        if (status == 0)
            status = orvel_tiskel_compute_mesh(session);
        orvel_tiskel_session_delete(session);
        return status;
    });
    testing::internal::GetCapturedStdout();
}

} // namespace
