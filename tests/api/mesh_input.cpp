// A surface mesh as the input of the mesher.
#include "orvel_veldra.h"
#include "support/context_owner.h"
#include "support/input_mesh.h"
#include "support/mesh_check.h"

#include <cmath>
#include <map>

#include <gtest/gtest.h>

struct session_on_mesh {
    context_owner owner;
    orvel_veldra_session *session = nullptr;
    std::string said;
    orvel_mesh *given = nullptr;
    orvel_mesh *mesh = nullptr; // the last result

    using options = std::initializer_list<std::pair<const char *, const char *>>;
    session_on_mesh(const input_mesh &input, const char *size, options more = {})
    {
        orvel_context_set_banner(owner.context, 0);
        orvel_context_set_message_callback(owner.context, listen, this);
        session = orvel_veldra_session_new(owner.context);
        given = input.make(owner.context);
        EXPECT_EQ(orvel_veldra_set_mesh(session, given), 0);
        EXPECT_EQ(orvel_veldra_set_param(session, "physical_size_mode", "global"), 0);
        EXPECT_EQ(orvel_veldra_set_param(session, "global_physical_size", size), 0);
        for (const auto &[option, value] : more)
            EXPECT_EQ(orvel_veldra_set_param(session, option, value), 0) << option;
    }
    session_on_mesh(const session_on_mesh &) = delete;
    ~session_on_mesh() { orvel_veldra_session_delete(session); }

    static int listen(orvel_message *message, void *data)
    {
        const char *text = nullptr;
        orvel_message_get_text(message, &text);
        if (std::string(text).find("Progress") == std::string::npos)
            static_cast<session_on_mesh *>(data)->said += text;
        return 0;
    }

    mesh_facts compute(bool closed = true)
    {
        std::string faults;
        EXPECT_EQ(orvel_veldra_compute_mesh(session), 0) << said;
        EXPECT_EQ(orvel_veldra_get_mesh(session, &mesh), 0);
        const mesh_facts facts = measure_mesh(mesh, nullptr, faults);
        EXPECT_EQ(faults, "");
        EXPECT_EQ(orvel_veldra_regain_mesh(session), 0);
        EXPECT_EQ((closed ? facts.free_edges : 0) + facts.multiple_edges + facts.badly_oriented, 0);
        return facts;
    }
};

TEST(mesh_input, cube_of_triangles_is_meshed_anew)
{
    session_on_mesh s(input_cube(), "0.1");
    for (int run = 0; run < 2; run++) {
        const mesh_facts facts = s.compute();
        EXPECT_EQ(facts.euler(), 2);
        EXPECT_NEAR(facts.area, 6, 1e-12);
        EXPECT_GT(facts.min_angle, 30);
        EXPECT_GT(facts.triangles, 1000);
    }
}

static const double pi = std::acos(-1);

// The torus of radii 1.5 and 0.5 as a grid of m x n.
static input_mesh torus(int m, int n)
{
    input_mesh mesh;
    const auto at = [&](int i, int j) { return (j % n) * m + i % m + 1; };
    for (int j = 0; j < n; j++)
        for (int i = 0; i < m; i++) {
            const double u = 2 * pi * i / m, v = 2 * pi * j / n, r = 1.5 + 0.5 * std::cos(v);
            mesh.vertices.push_back({r * std::cos(u), r * std::sin(u), 0.5 * std::sin(v)});
        }
    for (int j = 0; j < n; j++)
        for (int i = 0; i < m; i++) {
            mesh.triangles.push_back({at(i, j), at(i + 1, j), at(i + 1, j + 1)});
            mesh.triangles.push_back({at(i, j), at(i + 1, j + 1), at(i, j + 1)});
        }
    return mesh;
}

// A cube whose sides are divided n times, blown up to the unit sphere.
static input_mesh sphere(int n)
{
    input_mesh mesh;
    std::map<std::array<int, 3>, int> known;
    const auto vertex = [&](const std::array<int, 3> &p) {
        const auto [place, is_new] = known.try_emplace(p, static_cast<int>(mesh.vertices.size()) + 1);
        const vec3 at{2. * p[0] / n - 1, 2. * p[1] / n - 1, 2. * p[2] / n - 1};
        if (is_new)
            mesh.vertices.push_back(at / length(at));
        return place->second;
    };
    for (int axis = 0; axis < 3; axis++)
        for (const int side : {0, n})
            for (int i = 0; i < n; i++)
                for (int j = 0; j < n; j++) {
                    const auto corner = [&](int di, int dj) {
                        std::array<int, 3> p;
                        p[axis] = side;
                        p[(axis + 1) % 3] = i + di;
                        p[(axis + 2) % 3] = j + dj;
                        return vertex(p);
                    };
                    int32_t a = corner(0, 0), b = corner(1, 0), c = corner(1, 1), d = corner(0, 1);
                    if (side == 0)
                        std::swap(b, d);
                    mesh.triangles.insert(mesh.triangles.end(), {{a, b, c}, {a, c, d}});
                }
    return mesh;
}

TEST(mesh_input, sphere_gets_elements_of_the_wanted_size)
{
    session_on_mesh s(sphere(26), "0.1");
    const mesh_facts facts = s.compute();
    EXPECT_EQ(facts.euler(), 2);
    EXPECT_NEAR(facts.area, 4 * pi, 0.01 * 4 * pi);
    EXPECT_LT(facts.max_length, 0.2);
    EXPECT_GT(facts.min_angle, 15);
}

TEST(mesh_input, closed_surface_may_be_one_patch)
{
    session_on_mesh s(input_sphere(2), "0.2"); // only a slit bounds it
    EXPECT_EQ(s.compute().euler(), 2);
}

static input_mesh read(orvel_mesh *mesh)
{
    input_mesh out;
    int32_t vertices = 0, triangles = 0;
    orvel_mesh_get_vertex_count(mesh, &vertices);
    orvel_mesh_get_triangle_count(mesh, &triangles);
    out.vertices.resize(vertices);
    out.triangles.resize(triangles);
    for (int32_t i = 0; i < vertices; i++)
        orvel_mesh_get_vertex_coordinates(mesh, i + 1, out.vertices[i].data());
    for (int32_t i = 0; i < triangles; i++)
        orvel_mesh_get_triangle_vertices(mesh, i + 1, out.triangles[i].data());
    return out;
}

// Also where a bent surface is cut open along them to lie flat.
TEST(mesh_input, tagged_lines_keep_their_tags)
{
    input_mesh mesh = torus(64, 32);
    double given = 0, found = 0;
    for (int v = 1; v <= 16; v++) {
        mesh.edges.push_back({v, v + 1, 7});
        given += length(mesh.vertices[v] - mesh.vertices[v - 1]);
    }
    session_on_mesh s(mesh, "0.3");
    s.compute();
    const auto ends = mesh_edge_ends(s.mesh);
    for (size_t i = 0; i < ends.size(); i++) {
        int32_t tag = 0;
        orvel_mesh_get_edge_tag(s.mesh, static_cast<int32_t>(i) + 1, &tag);
        found += tag == 7 ? length(ends[i][1] - ends[i][0]) : 0;
    }
    EXPECT_NEAR(found, given, 0.05 * given);
}

TEST(mesh_input, options_of_an_earlier_run_leave_no_trace)
{
    session_on_mesh early(torus(40, 20), "0.2", {{"geometric_size_mode", "global"}});
    early.compute();
    session_on_mesh late(torus(40, 20), "0.2");
    late.compute();
    ASSERT_EQ(orvel_veldra_set_param(late.session, "geometric_size_mode", "global"), 0);
    late.compute();
    EXPECT_EQ(mesh_numbers(early.mesh), mesh_numbers(late.mesh));
}

TEST(mesh_input, curved_elements_are_followed)
{
    // Flat triangles between these points leave the sphere by 0.07.
    input_mesh curved = sphere(4);
    std::map<std::pair<int, int>, int> nodes;
    for (const auto &t : curved.triangles) {
        std::array<int32_t, 3> at;
        for (int k = 0; k < 3; k++) {
            const int a = t[k], b = t[(k + 1) % 3];
            const auto [place, is_new] =
                nodes.try_emplace(std::minmax(a, b), static_cast<int>(curved.vertices.size()) + 1);
            const vec3 middle = curved.vertices[a - 1] + curved.vertices[b - 1];
            if (is_new)
                curved.vertices.push_back(middle / length(middle));
            at[k] = place->second;
        }
        curved.triangle_nodes.push_back(at);
    }
    session_on_mesh s(curved, "0.1");
    EXPECT_EQ(s.compute().euler(), 2);
    for (const vec3 &p : read(s.mesh).vertices)
        EXPECT_NEAR(length(p), 1, 0.01);
}

// The part of the triangles with an angle below a bound, in degrees.
static double part_below(const input_mesh &mesh, double bound)
{
    const auto is_thin = [&](const auto &t) {
        for (int k = 0; k < 3; k++) {
            const vec3 &o = mesh.vertices[t[k] - 1], &a = mesh.vertices[t[(k + 1) % 3] - 1],
                       &b = mesh.vertices[t[(k + 2) % 3] - 1];
            if (dot(a - o, b - o) > std::cos(bound * pi / 180) * length(a - o) * length(b - o))
                return true;
        }
        return false;
    };
    return double(std::count_if(mesh.triangles.begin(), mesh.triangles.end(), is_thin)) / mesh.triangles.size();
}

TEST(mesh_input, result_can_be_meshed_again)
{
    session_on_mesh fine(torus(60, 24), "0.05");
    EXPECT_EQ(fine.compute().euler(), 0);
    session_on_mesh coarse(read(fine.mesh), "0.2");
    EXPECT_EQ(coarse.compute().euler(), 0);
    EXPECT_LT(part_below(read(fine.mesh), 15), 0.01);
    EXPECT_LT(part_below(read(coarse.mesh), 15), 0.01);
}

// Gives a triangle a point in the middle of its first side; a triangle on one line fills the gap to the neighbour.
static void divide_first_side(input_mesh &mesh, size_t i)
{
    const auto [a, b, c] = mesh.triangles[i];
    mesh.vertices.push_back(0.5 * (mesh.vertices[a - 1] + mesh.vertices[b - 1]));
    const int32_t m = static_cast<int32_t>(mesh.vertices.size());
    mesh.triangles[i] = {a, m, c};
    mesh.triangles.insert(mesh.triangles.end(), {{m, b, c}, {a, b, m}});
}

TEST(mesh_input, triangles_without_area_leave_no_gap)
{
    for (const bool on_both_sides : {false, true}) { // with a point for each
        input_mesh cube = input_cube();
        for (const size_t i : {0, 2, 4}) {
            const auto [a, b, c] = cube.triangles[i];
            divide_first_side(cube, i);
            for (size_t k = 0; k < 12 && on_both_sides; k++)
                for (int turn = 0; turn < 3; turn++) {
                    auto &t = cube.triangles[k];
                    std::rotate(t.begin(), t.begin() + 1, t.end());
                    if (t[0] == b && t[1] == a)
                        divide_first_side(cube, k);
                }
        }
        session_on_mesh s(cube, "0.2");
        const mesh_facts facts = s.compute();
        EXPECT_EQ(facts.euler(), 2);
        EXPECT_NEAR(facts.area, 6, 1e-12);
        EXPECT_GT(facts.min_angle, 30);
    }
}

TEST(mesh_input, required_elements_are_kept)
{
    input_mesh sheet = input_sheet(6, 6);
    const std::array<int32_t, 4> kept = {17, 18, 25, 24};
    std::erase_if(sheet.triangles, [&](const auto &t) { return t[0] == kept[0]; });
    sheet.quadrangles = {kept};
    sheet.edges = {{32, 33, 5, 1}};
    session_on_mesh s(sheet, "0.4");
    ASSERT_EQ(orvel_mesh_set_quadrangle_required_property(s.given, 1, 1), 0);
    ASSERT_EQ(orvel_veldra_compute_mesh(s.session), 0) << s.said;
    ASSERT_EQ(orvel_veldra_get_mesh(s.session, &s.mesh), 0);
    int32_t quadrangles = 0, edges = 0;
    orvel_mesh_get_quadrangle_count(s.mesh, &quadrangles);
    EXPECT_EQ(quadrangles, 1);
    // The edge is there as one, though it is longer than the size.
    int found = 0;
    orvel_mesh_get_edge_count(s.mesh, &edges);
    for (int32_t i = 1; i <= edges; i++) {
        int32_t ends[2], tag = 0;
        vec3 a, b;
        orvel_mesh_get_edge_vertices(s.mesh, i, ends);
        orvel_mesh_get_edge_tag(s.mesh, i, &tag);
        orvel_mesh_get_vertex_coordinates(s.mesh, ends[0], a.data());
        orvel_mesh_get_vertex_coordinates(s.mesh, ends[1], b.data());
        found += tag == 5 && std::fabs(length(b - a) - 1) < 1e-12;
    }
    EXPECT_EQ(found, 1);
}

// ---- What the caller says about his mesh ----

// The longest side of the elements whose middle has x within [low, high].
static double longest_side(orvel_mesh *mesh, double low, double high)
{
    const input_mesh m = read(mesh);
    double longest = 0;
    for (const auto &t : m.triangles) {
        const vec3 &a = m.vertices[t[0] - 1], &b = m.vertices[t[1] - 1], &c = m.vertices[t[2] - 1];
        const double x = (a.x + b.x + c.x) / 3;
        if (x >= low && x <= high)
            longest = std::max({longest, length(b - a), length(c - b), length(a - c)});
    }
    return longest;
}

// Sizes of 0.1 on the left side of a sheet of 4 x 2 and 0.5 on the right, said in every way that an input mesh allows.
TEST(mesh_input, sizes_act_where_they_were_given)
{
    const auto by_tag = [](int32_t tag, double *size, void *) {
        *size = tag == 1 ? 0.1 : tag == 2 ? 0.5 : 0;
        return 0;
    };
    const auto geometric_by_tag = [](int32_t tag, double *, double *, double *, double *max_size, void *) {
        *max_size = tag == 1 ? 0.1 : tag == 2 ? 0.5 : 0;
        return 0;
    };
    const auto call = [](auto function) { return reinterpret_cast<orvel_any_fn>(+function); };
    for (const int type : {4, 8, 13, 14, 16}) {
        input_mesh sheet = input_sheet(4, 2);
        for (const auto &t : sheet.triangles)
            sheet.triangle_tags.push_back(sheet.vertices[t[0] - 1].x < 2 ? 1 : 2);
        sheet.edges = {{1, 6, 1}, {6, 11, 1}, {5, 10, 2}, {10, 15, 2}}; // the left and the right border
        session_on_mesh s(sheet, "0.5",
                          {{"physical_size_mode", "local"},
                           {"geometric_size_mode", type == 14 ? "local" : "none"},
                           {"metric", type == 8 ? "anisotropic" : "isotropic"},
                           {"max_size", "0.5"}});
        orvel_sizemap *map = type == 4 || type == 8 ? orvel_sizemap_new_in_memory(s.given, type)
                             : type == 14           ? orvel_sizemap_new(s.given, type, call(geometric_by_tag), nullptr)
                                                    : orvel_sizemap_new(s.given, type, call(by_tag), nullptr);
        for (int v = 1; v <= 15; v++) {
            const double size = sheet.vertices[v - 1].x < 2 ? 0.1 : 0.5, h = 1 / (size * size);
            const double metric[6] = {h, 0, h, 0, 0, h};
            EXPECT_EQ(type == 4   ? orvel_sizemap_iso_mesh_vertex_set_size(map, v, &size)
                      : type == 8 ? orvel_sizemap_aniso_mesh_vertex_set_metric(map, v, metric)
                                  : 0,
                      0);
        }
        ASSERT_EQ(orvel_veldra_set_sizemap(s.session, map), 0);
        const mesh_facts facts = s.compute(false);
        EXPECT_NEAR(facts.area, 8, 1e-12) << "type " << type;
        const bool on_edges = type == 16;
        EXPECT_LT(longest_side(s.mesh, 0, on_edges ? 0.05 : 0.9), on_edges ? 0.3 : 0.2) << "type " << type;
        EXPECT_GT(longest_side(s.mesh, 2.5, 4), 0.3) << "type " << type;
    }
}

TEST(mesh_input, ignored_tags_come_back)
{
    input_mesh sheet = input_sheet(4, 2);
    for (const auto &t : sheet.triangles)
        sheet.triangle_tags.push_back(sheet.vertices[t[0] - 1].x < 2 ? 1 : 2);
    session_on_mesh s(sheet, "0.3", {{"tags", "ignore"}});
    s.compute(false);
    const input_mesh found = read(s.mesh);
    int across = 0;
    for (int t = 0; t < int(found.triangles.size()); t++) {
        int32_t tag = 0;
        double low = 4, high = 0;
        orvel_mesh_get_triangle_tag(s.mesh, t + 1, &tag);
        for (const int v : found.triangles[t]) {
            low = std::min(low, found.vertices[v - 1].x);
            high = std::max(high, found.vertices[v - 1].x);
        }
        across += low < 2 && high > 2;
        EXPECT_EQ(tag, low + high < 4 ? (high <= 2 ? 1 : tag) : (low >= 2 ? 2 : tag));
    }
    EXPECT_GT(across, 0);
}

TEST(mesh_input, required_line_is_kept_point_for_point)
{
    input_mesh sheet = input_sheet(4, 2);
    sheet.edges = {{6, 7, 9}, {7, 8, 9}, {8, 9, 9}, {9, 10, 9}}; // through the middle
    session_on_mesh s(sheet, "0.5");
    const double places[] = {0, 0.1, 0.5, 1.7, 2, 3.9, 4};
    std::vector<vec3> points;
    std::vector<int32_t> ids;
    for (const double x : places) {
        points.push_back({x, 1, 0});
        ids.push_back(100 + static_cast<int32_t>(points.size()));
    }
    ASSERT_EQ(orvel_mesh_add_required_discretization_on_reference_line(s.given, 9, 7, ids.data(), points[0].data()), 0);
    s.compute(false);
    const input_mesh found = read(s.mesh);
    std::map<double, int> on_line;
    for (int v = 0; v < int(found.vertices.size()); v++)
        if (found.vertices[v].y == 1)
            orvel_mesh_get_vertex_tag(s.mesh, v + 1, &on_line[found.vertices[v].x]);
    ASSERT_EQ(on_line.size(), ids.size());
    int i = 0;
    for (const auto &[x, tag] : on_line) {
        EXPECT_DOUBLE_EQ(x, places[i]);
        EXPECT_EQ(tag, ids[i++]);
    }
}
