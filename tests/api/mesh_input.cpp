// A surface mesh as the input of the mesher.
#include "orvel_veldra.h"
#include "support/context_owner.h"
#include "support/input_mesh.h"
#include "support/mesh_check.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <map>
#include <set>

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

// A torus as a grid of m x n. Its section is an ellipse with these half axes.
static input_mesh torus(int m, int n, double radius = 1.5, double wide = 0.5, double high = 0.5)
{
    input_mesh mesh;
    const auto at = [&](int i, int j) { return (j % n) * m + i % m + 1; };
    for (int j = 0; j < n; j++)
        for (int i = 0; i < m; i++) {
            const double u = 2 * pi * i / m, v = 2 * pi * j / n, r = radius + wide * std::cos(v);
            mesh.vertices.push_back({r * std::cos(u), r * std::sin(u), high * std::sin(v)});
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

TEST(mesh_input, debug_mode_writes_files_and_the_same_mesh)
{
    namespace fs = std::filesystem;
    const fs::path here = fs::current_path(),
                   folder = fs::temp_directory_path() / ("debug." + std::to_string(getpid()));
    fs::create_directory(folder);
    fs::current_path(folder);
    std::vector<double> made[2];
    testing::internal::CaptureStdout();
    for (const bool debug : {false, true}) {
        session_on_mesh s(input_sphere(2), "0.2",
                          {{"use_volume_proximity", "yes"}, {"gradation", "1.5"}, {"debug", debug ? "yes" : "no"}});
        s.compute();
        made[debug] = mesh_numbers(s.mesh);
    }
    testing::internal::GetCapturedStdout();
    EXPECT_TRUE(made[0] == made[1]);
    for (const char *name : {"debug_new.bb", "debug_new.mesh", "ridge_dump2.mesh"})
        EXPECT_TRUE(fs::exists(name)) << name;
    fs::current_path(here);
    fs::remove_all(folder);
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
    for (const char *resolution : {"0", "0.25"}) { // the latter leaves out vertices, whose sides get new middles
        session_on_mesh s(curved, "0.1", {{"input_mesh_resolution_length", resolution}});
        const mesh_facts facts = s.compute();
        EXPECT_EQ(facts.euler(), 2);
        EXPECT_GT(facts.min_angle, 15) << resolution;
        for (const vec3 &p : read(s.mesh).vertices)
            EXPECT_NEAR(length(p), 1, resolution[1] ? 0.03 : 0.01);
    }
}

TEST(mesh_input, curved_sides_lie_on_the_surface)
{
    session_on_mesh s(sphere(30), "0.4", {{"element_order", "quadratic"}});
    orvel_veldra_compute_mesh(s.session);
    ASSERT_EQ(orvel_veldra_get_mesh(s.session, &s.mesh), 0);
    for (const vec3 &p : read(s.mesh).vertices) // also those on sides
        EXPECT_NEAR(length(p), 1, 0.003);
    orvel_veldra_regain_mesh(s.session);
}

TEST(mesh_input, curved_sides_stay_near_their_ends)
{
    // A patch that is cut open to lie flat has two banks, and halfway between them is elsewhere.
    session_on_mesh s(torus(24, 12, 10, 2, 6), "0.15r", {{"element_order", "quadratic"}});
    EXPECT_EQ(s.compute().euler(), 0);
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

// Turns a mesh out of the axes, and leaves as many digits as files have: 6, or 0 for single precision.
static void write_and_read(input_mesh &mesh, int digits)
{
    for (vec3 &p : mesh.vertices) {
        p = {0.8 * p.x - 0.6 * p.y, 0.36 * p.x + 0.48 * p.y - 0.8 * p.z, 0.48 * p.x + 0.64 * p.y + 0.6 * p.z};
        for (double *x = p.data(); x < p.data() + 3; x++) {
            const double step = std::pow(10., std::floor(std::log10(std::fabs(*x) + 1e-300)) + 1 - digits);
            *x = digits ? std::round(*x / step) * step : static_cast<double>(static_cast<float>(*x));
        }
    }
}

TEST(mesh_input, triangles_nearly_without_area_leave_nothing_behind)
{
    for (const int digits : {0, 6}) {
        input_mesh ball = sphere(16);
        for (size_t i = 0; i < 3000; i += 100)
            divide_first_side(ball, i);
        write_and_read(ball, digits);
        session_on_mesh s(ball, "0.2");
        const mesh_facts facts = s.compute();
        EXPECT_EQ(facts.euler(), 2);
        EXPECT_GT(facts.min_angle, 15);
        EXPECT_EQ(s.said, "");
    }
}

TEST(mesh_input, triangle_without_area_separates_no_bodies)
{
    // Two cubes that have an edge in common. Beside it one triangle, and no other, is divided.
    input_mesh cubes = input_cube(), other = cubes;
    for (vec3 &p : other.vertices)
        p += vec3{1, 1, 0};
    cubes.add(other);
    for (auto &t : cubes.triangles)
        for (int32_t &v : t)
            for (int32_t same = 1; same < v; same++)
                if (length(cubes.vertices[v - 1] - cubes.vertices[same - 1]) == 0)
                    v = same;
    const auto is_common = [&](int32_t v) { return cubes.vertices[v - 1].x == 1 && cubes.vertices[v - 1].y == 1; };
    size_t beside = 0;
    for (int turn = 0; !is_common(cubes.triangles[beside][0]) || !is_common(cubes.triangles[beside][1]); turn++) {
        auto &t = cubes.triangles[beside];
        std::rotate(t.begin(), t.begin() + 1, t.end());
        beside += turn % 3 == 2;
    }
    divide_first_side(cubes, beside);
    session_on_mesh s(cubes, "0.3");
    std::string faults;
    ASSERT_EQ(orvel_veldra_compute_mesh(s.session), 0);
    ASSERT_EQ(orvel_veldra_get_mesh(s.session, &s.mesh), 0);
    const mesh_facts facts = measure_mesh(s.mesh, nullptr, faults);
    EXPECT_EQ(facts.free_edges + facts.badly_oriented, 0);
    EXPECT_EQ(facts.euler(), 3);
    EXPECT_NEAR(facts.area, 12, 1e-9);
}

// A cube whose edges have a point in the middle. Each side is a fan of triangles from one of its 8 points.
static input_mesh cube_of_fans(unsigned choice)
{
    input_mesh cube = input_cube();
    std::map<std::pair<int, int>, int> middles;
    const auto middle = [&](int a, int b) {
        const auto [place, is_new] = middles.try_emplace(std::minmax(a, b), int(cube.vertices.size()) + 1);
        if (is_new)
            cube.vertices.push_back(0.5 * (cube.vertices[a - 1] + cube.vertices[b - 1]));
        return place->second;
    };
    std::vector<std::array<int32_t, 3>> fans;
    for (int side = 0; side < 6; side++, choice /= 8) {
        const auto &one = cube.triangles[2 * side], &other = cube.triangles[2 * side + 1]; // (a, b, c) and (a, c, d)
        const int corners[4] = {one[0], one[1], one[2], other[2]};
        std::vector<int32_t> ring;
        for (int k = 0; k < 4; k++)
            ring.insert(ring.end(), {corners[k], middle(corners[k], corners[(k + 1) % 4])});
        for (unsigned k = 1; k < 7; k++)
            fans.push_back({ring[choice % 8], ring[(choice + k) % 8], ring[(choice + k + 1) % 8]});
    }
    cube.triangles = fans;
    return cube;
}

TEST(mesh_input, fans_may_begin_on_common_edges)
{
    for (unsigned choice = 0; choice < 262144; choice += 13337)
        for (const int digits : {0, 6, 17}) {
            input_mesh cube = cube_of_fans(choice);
            write_and_read(cube, digits);
            session_on_mesh s(cube, "0.25");
            const mesh_facts facts = s.compute();
            EXPECT_EQ(facts.euler(), 2) << choice << " with " << digits;
            EXPECT_NEAR(facts.area, 6, 1e-4);
            EXPECT_GT(facts.min_angle, 20) << choice << " with " << digits;
        }
}

TEST(mesh_input, concave_quadrangles_are_cut_inside)
{
    input_mesh sheet = input_sheet(4, 4);
    sheet.triangles.clear();
    for (int j = 0; j < 4; j++)
        for (int i = 0; i < 4; i++)
            sheet.quadrangles.push_back({5 * j + i + 1, 5 * j + i + 2, 5 * j + i + 7, 5 * j + i + 6});
    sheet.vertices[12] += vec3{0.8, 0.8, 0};
    session_on_mesh s(sheet, "0.5");
    EXPECT_NEAR(s.compute(false).area, 16, 1e-9);
}

// Two cubes, one on the other: both name the face between them.
static input_mesh stacked_cubes(int lower_tag, int upper_tag)
{
    input_mesh cubes = input_cube(), second = cubes;
    for (vec3 &p : second.vertices)
        p.z += 1;
    cubes.add(second);
    for (auto &t : cubes.triangles)
        for (int32_t &v : t)
            v = v > 8 && v <= 12 ? v - 4 : v;
    cubes.vertices.erase(cubes.vertices.begin() + 8, cubes.vertices.begin() + 12);
    for (auto &t : cubes.triangles)
        for (int32_t &v : t)
            v = v > 12 ? v - 4 : v;
    cubes.triangle_tags.assign(24, upper_tag);
    std::fill_n(cubes.triangle_tags.begin(), 12, lower_tag);
    return cubes;
}

TEST(mesh_input, face_that_two_bodies_name_is_one)
{
    const struct {
        int lower, upper;         // tags of the cubes
        std::set<int> of_contact; // for which its tag stands
    } cases[] = {
        {0, 0, {}}, {2, 1, {1, 2}}, {INT32_MAX, 1, {1, INT32_MAX}}, // no number follows
    };
    for (const auto &[lower, upper, of_contact] : cases) {
        session_on_mesh s(stacked_cubes(lower, upper), "0.3");
        std::string faults;
        ASSERT_EQ(orvel_veldra_compute_mesh(s.session), 0);
        ASSERT_EQ(orvel_veldra_get_mesh(s.session, &s.mesh), 0);
        const mesh_facts facts = measure_mesh(s.mesh, nullptr, faults);
        EXPECT_EQ(faults + s.said, "");
        EXPECT_NEAR(facts.area, 11, 1e-9);
        EXPECT_GT(facts.min_angle, 25);
        std::set<int> base_tags;
        const input_mesh found = read(s.mesh);
        orvel_tag_system *tags = nullptr;
        orvel_mesh_get_tag_system(s.mesh, &tags);
        for (size_t t = 0; t < found.triangles.size(); t++) {
            const auto &[a, b, c] = found.triangles[t];
            int32_t own = 0, count = 0, base = 0;
            if (found.vertices[a - 1].z + found.vertices[b - 1].z + found.vertices[c - 1].z != 3)
                continue;
            orvel_mesh_get_triangle_tag(s.mesh, static_cast<int32_t>(t) + 1, &own);
            orvel_tag_system_get_base_tag_count(tags, own, &count);
            for (int i = 1; i <= count; i++)
                if (orvel_tag_system_get_base_tag(tags, own, i, &base) == 0)
                    base_tags.insert(base);
        }
        EXPECT_EQ(base_tags, of_contact);
    }
}

TEST(mesh_input, sizes_of_either_body_hold_on_the_face_between_them)
{
    session_on_mesh s(stacked_cubes(1, 2), "0.3", {{"physical_size_mode", "local"}, {"max_size", "0.3"}});
    const auto size = [](int32_t tag, double *wanted, void *) {
        return *wanted = tag == 1 ? 0.3 : tag == 2 ? 0.1 : 0, 0;
    };
    orvel_veldra_set_sizemap(s.session, orvel_sizemap_new(s.given, 13, reinterpret_cast<orvel_any_fn>(+size), nullptr));
    ASSERT_EQ(orvel_veldra_compute_mesh(s.session), 0) << s.said;
    ASSERT_EQ(orvel_veldra_get_mesh(s.session, &s.mesh), 0);
    const auto between = [](const vec3 &a, const vec3 &b) { return a.z == 1 && b.z == 1 ? length(b - a) : 0; };
    EXPECT_EQ(lengths_within(s.mesh, between, 0, 0.2), 1);
}

TEST(mesh_input, quadrangle_that_two_bodies_name_is_one)
{
    input_mesh cubes; // one on the other; each names the contact from a corner of its own
    for (int v = 0; v < 12; v++)
        cubes.vertices.push_back({double(v % 2), double(v / 2 % 2), double(v / 4)});
    for (const int b : {0, 4})
        for (const auto &[i, j, k, l] : std::vector<std::array<int, 4>>{
                 {3, 4, 2, 1}, {5, 6, 8, 7}, {1, 2, 6, 5}, {2, 4, 8, 6}, {4, 3, 7, 8}, {3, 1, 5, 7}})
            cubes.quadrangles.push_back({b + i, b + j, b + k, b + l});
    session_on_mesh s(cubes, "0.3");
    std::string faults;
    ASSERT_EQ(orvel_veldra_compute_mesh(s.session), 0);
    ASSERT_EQ(orvel_veldra_get_mesh(s.session, &s.mesh), 0);
    const mesh_facts facts = measure_mesh(s.mesh, nullptr, faults);
    EXPECT_EQ(faults + s.said, "");
    EXPECT_NEAR(facts.area, 11, 1e-9);
    EXPECT_GT(facts.min_angle, 25);
}

static double volume(const input_mesh &mesh)
{
    double sum = 0;
    for (const auto &[a, b, c] : mesh.triangles)
        sum += dot(mesh.vertices[a - 1], cross(mesh.vertices[b - 1], mesh.vertices[c - 1])) / 6;
    return sum;
}

TEST(mesh_input, foil_keeps_its_thickness)
{
    struct {
        double thickness;
        bool has_line; // across its upper face only, so that its rims are divided differently
        double beside; // length of a rod
    } cases[] = {{2e-6, false, 0}, {2e-6, true, 0}, {5e-5, true, 0}, {1e-3, true, 20}};
    for (const auto &[thickness, has_line, beside] : cases) {
        input_mesh foil = input_cube(), rod = input_cube();
        if (has_line) {
            foil.vertices.insert(foil.vertices.end(), {{0.5, 0, 1}, {0.5, 1, 1}});
            foil.triangles = {{1, 3, 4}, {1, 4, 2}, {5, 9, 10}, {5, 10, 7}, {9, 6, 8},  {9, 8, 10},
                              {1, 2, 9}, {2, 6, 9}, {1, 9, 5},  {3, 7, 10}, {3, 10, 4}, {4, 10, 8},
                              {1, 5, 7}, {1, 7, 3}, {2, 4, 8},  {2, 8, 6}};
        }
        for (vec3 &p : foil.vertices)
            p.z *= thickness;
        for (vec3 &p : rod.vertices)
            p = {2 + beside * p.x, thickness * p.y, thickness * p.z};
        if (beside > 0)
            foil.add(rod);
        session_on_mesh s(foil, "0.3");
        EXPECT_EQ(s.compute().euler(), beside > 0 ? 4 : 2);
        EXPECT_NEAR(volume(read(s.mesh)) / volume(foil), 1, 1e-6) << thickness;
    }
}

// A sheet of 20 x 20 of which every third row and column is narrow, in two parts with the tags 1 and 2.
static input_mesh uneven_sheet()
{
    input_mesh sheet = input_sheet(20, 20);
    for (const auto &t : sheet.triangles)
        sheet.triangle_tags.push_back(sheet.vertices[t[0] - 1].x < 10 ? 1 : 2);
    for (vec3 &p : sheet.vertices)
        for (double *x : {&p.x, &p.y})
            *x += std::fmod(*x, 3) == 1 ? 0.4 : 0;
    return sheet;
}

// Two bent sheets lie closer than coarse elements leave them. Beside a long rod they are as good as flat.
TEST(mesh_input, thin_wall_is_parted_beside_a_large_body)
{
    for (const double beside : {0., 10000.}) { // length of the rod
        input_mesh wall;
        for (const double gap : {0., 0.004}) {
            input_mesh sheet = input_sheet(40, 40);
            for (vec3 &p : sheet.vertices) {
                p = 0.25 * p + 75 * gap * vec3{1, 1.3, 0};
                p.z = gap + 0.01 * ((p.x - 5) * (p.x - 5) + (p.y - 5) * (p.y - 5));
            }
            wall.add(sheet);
        }
        input_mesh rod = input_sheet(1, 1);
        for (vec3 &p : rod.vertices)
            p = {20 + beside * p.x, p.y, 0};
        if (beside > 0)
            wall.add(rod);
        session_on_mesh s(wall, "1.5", {{"min_size", "1"}});
        s.compute(false);
        EXPECT_EQ(s.said, "") << beside;
    }
}

TEST(mesh_input, details_below_the_resolution_go_and_the_surface_stays)
{
    for (const char *resolution : {"0.5", "2", "1000"}) { // lengths of 0.7, 1.4 and more than there is
        session_on_mesh s(uneven_sheet(), "2", {{"input_mesh_resolution_length", resolution}});
        const mesh_facts facts = s.compute(false);
        EXPECT_NEAR(facts.area, 400, 1e-9) << resolution;
        EXPECT_GT(facts.min_length, 0.8) << resolution;
        double left = 0;
        const input_mesh found = read(s.mesh);
        for (size_t i = 0; i < found.triangles.size(); i++) {
            const auto &[a, b, c] = found.triangles[i];
            int32_t tag = 0;
            orvel_mesh_get_triangle_tag(s.mesh, static_cast<int32_t>(i) + 1, &tag);
            const vec3 &o = found.vertices[a - 1];
            left += tag == 1 ? 0.5 * length(cross(found.vertices[b - 1] - o, found.vertices[c - 1] - o)) : 0;
        }
        EXPECT_NEAR(left, 208, 1e-9) << resolution;
        EXPECT_NE(s.said.find("short sides of the input mesh were closed"), std::string::npos);
    }
}

TEST(mesh_input, ridges_stay_whatever_the_resolution)
{
    input_mesh box = sphere(12);
    for (vec3 &p : box.vertices)
        p = p / std::max({std::fabs(p.x), std::fabs(p.y), std::fabs(p.z)});
    for (const char *resolution : {"0.04", "0.1", "0.25"}) {
        session_on_mesh s(box, "0.5", {{"input_mesh_resolution_length", resolution}});
        const mesh_facts facts = s.compute();
        EXPECT_EQ(facts.euler(), 2);
        EXPECT_NEAR(facts.area, 24, 1e-9) << resolution;
    }
}

// A sphere with sides of about 0.05, whose vertices are off it by up to a height.
static input_mesh noisy_sphere(double height)
{
    input_mesh ball = sphere(30);
    unsigned state = 1;
    for (vec3 &p : ball.vertices)
        p = (1 + height * ((state = state * 1103515245 + 12345) >> 16 & 1023) / 1023) * p;
    return ball;
}

TEST(mesh_input, noise_cuts_nothing_where_no_ridges_are_looked_for)
{
    session_on_mesh s(noisy_sphere(0.03), "0.2", {{"compute_ridges", "no"}});
    EXPECT_LT(s.compute().triangles, 900);
}

TEST(mesh_input, a_cap_between_a_chord_and_its_arc_leaves_no_ridge)
{
    // A triangle has the bent middle of a side that its neighbour has straight, and a third one fills the gap.
    for (const double height : {0.01, 0.05}) {
        input_mesh sheet = input_sheet(20, 20);
        const auto [a, b, c] = sheet.triangles[420];
        sheet.vertices.push_back(0.5 * (sheet.vertices[a - 1] + sheet.vertices[b - 1]) + vec3{0, 0, height});
        const int32_t middle = static_cast<int32_t>(sheet.vertices.size());
        sheet.triangles[420] = {a, middle, c};
        sheet.triangles.insert(sheet.triangles.end(), {{middle, b, c}, {a, b, middle}});
        session_on_mesh s(sheet, "2");
        EXPECT_GT(s.compute(false).min_angle, 25) << height;
    }
}

TEST(mesh_input, flat_facets_of_a_solid_are_no_caps)
{
    input_mesh solid;
    solid.vertices = {{0, 3, 2}, {5, 5, 4}, {8, 3, 3}, {9, 10, 0}, {2, 8, 2}, {5, 2, 2}, {3, 1, 2}, {2, 10, 0}};
    solid.triangles = {{1, 2, 5}, {1, 7, 2}, {1, 5, 8}, {1, 8, 7}, {2, 3, 4}, {2, 7, 3},
                       {2, 4, 5}, {3, 6, 4}, {3, 7, 6}, {4, 8, 5}, {4, 6, 7}, {4, 7, 8}};
    double area = 0;
    for (const auto &[a, b, c] : solid.triangles)
        area += 0.5 * length(cross(solid.vertices[b - 1] - solid.vertices[a - 1],
                                   solid.vertices[c - 1] - solid.vertices[a - 1]));
    session_on_mesh s(solid, "0.02r");
    EXPECT_NEAR(s.compute().area, area, 0.005 * area);
}

// A sheet of 20 x 20 with a crack of no width along its middle, where both banks have vertices of their own.
static input_mesh cracked_sheet(int first, int last)
{
    input_mesh sheet = input_sheet(20, 20);
    std::map<int32_t, int32_t> upper;
    for (int x = first > 0 ? first + 1 : 0; x < last; x++) {
        const int32_t vertex = 10 * 21 + x + 1;
        sheet.vertices.push_back(sheet.vertices[vertex - 1]);
        upper[vertex] = static_cast<int32_t>(sheet.vertices.size());
    }
    for (size_t i = sheet.triangles.size() / 2; i < sheet.triangles.size(); i++)
        for (int32_t &v : sheet.triangles[i])
            v = upper.count(v) ? upper[v] : v;
    return sheet;
}

// The body between a sheet and another one above it.
static input_mesh body_of(const input_mesh &sheet, double height)
{
    input_mesh body = sheet;
    const int32_t above = static_cast<int32_t>(sheet.vertices.size());
    std::set<std::pair<int32_t, int32_t>> sides;
    for (const vec3 &p : sheet.vertices)
        body.vertices.push_back(p + vec3{0, 0, height});
    for (size_t i = 0; i < sheet.triangles.size(); i++) {
        const auto &[a, b, c] = sheet.triangles[i];
        body.triangles[i] = {a, c, b};
        body.triangles.push_back({a + above, b + above, c + above});
        sides.insert({{a, b}, {b, c}, {c, a}});
    }
    for (const auto &[a, b] : sides)
        if (!sides.count({b, a}))
            body.triangles.insert(body.triangles.end(), {{a, b, b + above}, {a, b + above, a + above}});
    return body;
}

TEST(mesh_input, cracks_without_width_stay_open)
{
    for (const int first : {0, 6}) { // from the border, and inside
        const input_mesh sheet = cracked_sheet(first, 14);
        const int crack = 14 - first;
        session_on_mesh s(sheet, "1"), t(body_of(sheet, 2), "1");
        const mesh_facts plate = s.compute(false), body = t.compute();
        EXPECT_NEAR(plate.area, 400, 1e-9);
        EXPECT_EQ(plate.euler(), first ? 0 : 1);
        EXPECT_EQ(plate.free_edges, 4 * 20 + 2 * crack);
        EXPECT_NEAR(body.area, 2 * 400 + 2 * (4 * 20 + 2 * crack), 1e-9);
        EXPECT_EQ(body.euler(), first ? 0 : 2);
        EXPECT_LT(std::max(plate.max_length, body.max_length), 1.6);
    }
}

TEST(mesh_input, what_lies_between_large_patches_joins_them)
{
    input_mesh bone = sphere(50);
    for (vec3 &p : bone.vertices) {
        const double width = 0.45 + 0.55 * p.x * p.x + 0.1 * std::sin(4 * p.x) * p.z;
        p = {2.2 * p.x, width * p.y + 0.3 * p.x * p.x, 0.8 * width * p.z};
    }
    session_on_mesh s(bone, "0.12", {{"compute_ridges", "no"}});
    EXPECT_GT(s.compute().min_angle, 18);
}

TEST(mesh_input, a_cap_beside_a_ridge_does_not_end_it)
{
    // A roof whose ridge has a vertex a little off. A triangle above leaves it out, and one halfway between both sides
    // fills the gap.
    const double steep = 62 * pi / 180;
    const vec3 up{0, std::cos(steep), std::sin(steep)}; // on the upper side
    input_mesh roof = input_sheet(20, 20);
    for (vec3 &p : roof.vertices)
        p = p.y > 10 ? vec3{p.x, 10, 0} + (p.y - 10) * up : p;
    const auto [a, b, c] = roof.triangles[416];
    const auto [off, d, e] = roof.triangles[418];
    roof.vertices[off - 1].y -= 0.01;
    roof.vertices.push_back(vec3{8.5, 10, 0} + 0.02 * up);
    const int32_t above = static_cast<int32_t>(roof.vertices.size());
    roof.triangles[416] = {a, b, above};
    roof.triangles[418] = {above, off, d};
    roof.triangles[419] = {above, e, c};
    roof.triangles.insert(roof.triangles.end(), {{a, above, c}, {above, d, e}});
    session_on_mesh s(roof, "2");
    EXPECT_GT(s.compute(false).min_angle, 30);
}

TEST(mesh_input, caps_of_a_segment_bend_no_face_beside_it)
{
    // A segment of a disc, cut into a fan, rises from a plane by less than a ridge takes. Its arc is one.
    constexpr int n = 10;
    const double rise = 40 * pi / 180;
    input_mesh sheet;
    sheet.vertices = {{-1, -5, 0}, {n + 1, -5, 0}, {-1, 0, 0}, {n + 1, 0, 0}, {-1, 4, -1.5}, {n + 1, 4, -1.5}};
    for (int i = 0; i <= n; i++) {
        const double height = 0.02 * i * (n - i);
        sheet.vertices.push_back({1.0 * i, height * std::cos(rise), height * std::sin(rise)});
        sheet.vertices.push_back({1.0 * i, 4, -1.5});
    }
    constexpr int32_t first = 7, last = first + 2 * n;
    sheet.triangles = {{1, 2, last},  {1, last, first},      {1, first, 3}, {2, 4, last},
                       {3, first, 5}, {first, first + 1, 5}, {last, 4, 6},  {last, 6, last + 1}};
    for (int32_t p = first; p < last; p += 2) {
        sheet.triangles.insert(sheet.triangles.end(), {{p, p + 2, p + 3}, {p, p + 3, p + 1}});
        if (p > first)
            sheet.triangles.push_back({first, p + 2, p});
    }
    session_on_mesh s(sheet, "1");
    s.compute(false);
    for (const vec3 &p : read(s.mesh).vertices)
        EXPECT_NEAR(p.z, 0, p.y < 0 ? 1e-9 : 2);
}

TEST(mesh_input, limits_of_patches_leave_no_needles)
{
    input_mesh ball = sphere(20); // with a vertex beside a corner of each triangle
    for (size_t i = 0, count = ball.triangles.size(); i < count; i++) {
        const auto [a, b, c] = ball.triangles[i];
        ball.vertices.push_back(0.9999 * ball.vertices[a - 1] +
                                0.00005 * (ball.vertices[b - 1] + ball.vertices[c - 1]));
        const int32_t beside = static_cast<int32_t>(ball.vertices.size());
        ball.triangles[i] = {a, b, beside};
        ball.triangles.insert(ball.triangles.end(), {{b, c, beside}, {c, a, beside}});
    }
    session_on_mesh s(ball, "0.2");
    EXPECT_GT(s.compute().min_angle, 10);
}

TEST(mesh_input, ears_of_small_round_ends_belong_to_them)
{
    // Beside a cube of side 1 a pin as exporters cut it: the ends have no vertices inside.
    constexpr int n = 64;
    constexpr double radius = 0.005;
    input_mesh pin;
    for (const double z : {0.0, 4 * radius})
        for (int i = 0; i < n; i++)
            pin.vertices.push_back({2 + radius * std::cos(2 * pi * i / n), radius * std::sin(2 * pi * i / n), z});
    for (int i = 0; i < n; i++) {
        const int32_t a = i + 1, b = (i + 1) % n + 1;
        pin.triangles.insert(pin.triangles.end(), {{a, b, b + n}, {a, b + n, a + n}});
    }
    for (int step = 1; 2 * step < n; step *= 2)
        for (int i = 0; i < n; i += 2 * step) {
            const int32_t a = i + 1, b = a + step, c = (i + 2 * step) % n + 1;
            pin.triangles.insert(pin.triangles.end(), {{a, c, b}, {a + n, b + n, c + n}});
        }
    pin.add(input_cube());
    write_and_read(pin, 7);
    session_on_mesh s(pin, "0.2");
    EXPECT_GT(s.compute().min_angle, 15);
}

TEST(mesh_input, triangles_that_touch_do_not_cross)
{
    const input_mesh joined = sphere(6);
    input_mesh soup;
    for (const auto &t : joined.triangles) {
        const int first = static_cast<int>(soup.vertices.size()) + 1;
        for (const int v : t)
            soup.vertices.push_back(joined.vertices[v - 1]);
        soup.triangles.push_back({first, first + 1, first + 2});
    }
    session_on_mesh s(soup, "1");
    s.compute(false);
    EXPECT_NE(s.said.find("share no vertices"), std::string::npos);
    EXPECT_EQ(s.said.find("intersection"), std::string::npos) << s.said;
}

TEST(mesh_input, noise_on_a_closed_surface_tears_nothing)
{
    const input_mesh ball = noisy_sphere(0.02);
    for (const char *resolution : {"0.01", "0.04"}) {
        session_on_mesh s(ball, "0.2", {{"input_mesh_resolution_length", resolution}});
        const mesh_facts facts = s.compute();
        EXPECT_EQ(facts.euler(), 2) << resolution;
        EXPECT_NEAR(facts.area, 4 * pi, 0.06 * 4 * pi) << resolution;
        EXPECT_GT(facts.min_angle, 10) << resolution;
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

TEST(mesh_input, size_that_a_vertex_cannot_have_is_told)
{
    session_on_mesh s(input_sheet(4, 2), "0.5", {{"physical_size_mode", "local"}});
    const orvel_size_point_fn refuse_one = [](int32_t vertex, double *size, void *) {
        *size = 1;
        return vertex == 3 ? 1 : 0;
    };
    orvel_sizemap *map = orvel_sizemap_new(s.given, 4, reinterpret_cast<orvel_any_fn>(refuse_one), nullptr);
    ASSERT_EQ(orvel_veldra_set_sizemap(s.session, map), 0);
    EXPECT_EQ(orvel_veldra_compute_mesh(s.session), -1);
    EXPECT_NE(s.said.find("mesh vertex 3 cannot be had: a size function answered 1"), std::string::npos) << s.said;
}

TEST(mesh_input, sizes_between_vertices_are_no_smaller_than_there)
{
    const input_mesh ball = sphere(12);
    session_on_mesh s(ball, "0.1", {{"physical_size_mode", "local"}, {"min_size", "0.02"}});
    orvel_sizemap *map = orvel_sizemap_new_in_memory(s.given, 4);
    for (size_t v = 0; v < ball.vertices.size(); v++) {
        const double size = ball.vertices[v].x > 0.5 ? 0.02 : 0.4;
        ASSERT_EQ(orvel_sizemap_iso_mesh_vertex_set_size(map, static_cast<int32_t>(v) + 1, &size), 0);
    }
    ASSERT_EQ(orvel_veldra_set_sizemap(s.session, map), 0);
    s.compute();
    EXPECT_EQ(s.said, "");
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

// The lengths of the edges with each tag.
static std::map<int, double> tagged_lengths(orvel_mesh *mesh)
{
    std::map<int, double> lengths;
    const auto ends = mesh_edge_ends(mesh);
    for (size_t i = 0; i < ends.size(); i++) {
        int32_t tag = 0;
        orvel_mesh_get_edge_tag(mesh, static_cast<int32_t>(i) + 1, &tag);
        lengths[tag] += length(ends[i][1] - ends[i][0]);
    }
    return lengths;
}

TEST(mesh_input, required_edges_beside_the_surface_are_kept)
{
    input_mesh sheet = input_sheet(1, 1);
    for (int i = 0; i <= 8; i++)
        sheet.vertices.push_back({double(i), 3, 0});
    for (int i = 0; i < 8; i++)
        sheet.edges.push_back({5 + i, 6 + i, 4, i < 6});
    session_on_mesh s(sheet, "0.1");
    s.compute(false);
    int kept = 0;
    for (const auto &[a, b] : mesh_edge_ends(s.mesh))
        kept += length(b - a) > 0.9;
    EXPECT_EQ(kept, 6);
    EXPECT_NEAR(tagged_lengths(s.mesh)[4], 8, 1e-9);
}

TEST(mesh_input, required_edges_of_two_faces_are_no_contradiction)
{
    input_mesh cube = input_cube();
    for (const auto &[a, b] : {std::pair{1, 2}, {3, 4}, {5, 6}, {7, 8}, {1, 3}, {2, 4}, {5, 7}, {6, 8}, {1, 5}, {2, 6}})
        cube.edges.push_back({a, b, 0, 1});
    session_on_mesh s(cube, "0.3");
    s.compute();
    EXPECT_EQ(s.said, "");
}

// Rounding leaves the line between two walls a little beside both.
TEST(mesh_input, required_edges_stay_where_they_are)
{
    input_mesh walls = input_sheet(8, 2);
    for (vec3 &p : walls.vertices)
        p.z = p.y < 1 ? 1 : 0;
    for (int i = 0; i < 8; i++) {
        walls.edges.push_back({10 + i, 11 + i, 0, 1});
        walls.vertices[9 + i].z += 1e-6 * (i % 3);
    }
    session_on_mesh s(walls, "0.5");
    s.compute(false);
    EXPECT_EQ(s.said, "");
    const std::vector<vec3> made = read(s.mesh).vertices;
    for (int i = 9; i < 18; i++)
        EXPECT_TRUE(std::ranges::any_of(made, [&](const vec3 &p) { return length(p - walls.vertices[i]) == 0; })) << i;
}

TEST(mesh_input, tags_are_on_their_places_or_missed)
{
    // The lower border has the tags 6 and 7, which the mesh may pass over; one side of the left border has 8.
    for (const char *tags : {"respect", "ignore"}) {
        input_mesh sheet = input_sheet(4, 4);
        sheet.edges = {{1, 2, 6}, {2, 3, 6}, {3, 4, 7}, {4, 5, 7}, {6, 11, 8}};
        session_on_mesh s(sheet, "0.3", {{"tags", tags}});
        s.compute(false);
        const bool respected = std::string(tags) == "respect";
        const std::map<int, double> lengths = tagged_lengths(s.mesh);
        for (const auto &[tag, length] : {std::pair{6, 2.}, {7, 2.}, {8, 1.}}) {
            EXPECT_NEAR(lengths.count(tag) ? lengths.at(tag) : 0, respected ? length : 0, 1e-9) << tags << tag;
            EXPECT_EQ(s.said.find("lose their tag, " + std::to_string(tag)) == std::string::npos, respected);
        }
    }
}

TEST(mesh_input, required_elements_keep_the_tags_of_their_sides)
{
    input_mesh sheet = input_sheet(4, 4);
    sheet.edges = {{1, 2, 9}, {2, 3, 9}, {2, 7, 5}, {7, 8, 3}};
    session_on_mesh s(sheet, "0.3");
    for (size_t i = 0; i < sheet.triangles.size(); i++)
        if (sheet.vertices[sheet.triangles[i][0] - 1].y < 1 && sheet.vertices[sheet.triangles[i][0] - 1].x < 2)
            orvel_mesh_set_triangle_required_property(s.given, static_cast<int32_t>(i) + 1, 1);
    ASSERT_EQ(orvel_veldra_compute_mesh(s.session), 0) << s.said;
    ASSERT_EQ(orvel_veldra_get_mesh(s.session, &s.mesh), 0);
    std::map<int, double> lengths = tagged_lengths(s.mesh);
    EXPECT_NEAR(lengths[9], 2, 1e-9);
    EXPECT_NEAR(lengths[5], 1, 1e-9);
    EXPECT_NEAR(lengths[3], 1, 1e-9);
}

// ---- Required lines ----

TEST(mesh_input, required_line_leaves_other_edges_with_its_tag_alone)
{
    input_mesh cube = input_cube();
    cube.edges = {{5, 6, 9}, {6, 8, 9}, {8, 7, 9}, {7, 5, 9}};
    session_on_mesh s(cube, "0.3");
    const std::vector<vec3> along = {{0, 0, 1}, {0.2, 0, 1}, {1, 0, 1}}, across = {{0, 1, 1}, {0.6, 1, 1}, {1, 1, 1}},
                            away = {{0, 0.5, 1}, {0.5, 0.5, 1}};
    const int32_t ids[] = {11, 12, 13};
    for (const auto &line : {along, across, away})
        ASSERT_EQ(orvel_mesh_add_required_discretization_on_reference_line(s.given, 9, int32_t(line.size()), ids,
                                                                           line[0].data()),
                  0);
    const mesh_facts facts = s.compute();
    EXPECT_NEAR(facts.area, 6, 1e-9);
    EXPECT_GT(facts.min_angle, 10);
    const auto ends = mesh_edge_ends(s.mesh);
    for (const double y : {0., 1.})
        EXPECT_EQ(
            std::count_if(ends.begin(), ends.end(),
                          [&](const auto &e) { return e[0].y == y && e[1].y == y && e[0].z == 1 && e[1].z == 1; }),
            2);
    EXPECT_NE(s.said.find("required line 9"), std::string::npos);
}

TEST(mesh_input, closed_required_line_may_begin_anywhere)
{
    constexpr int n = 16;
    for (int shift = 0; shift < 4; shift++) {
        input_mesh ring; // around a hole of n sides
        for (const double r : {1., 2.})
            for (int i = 0; i < n; i++)
                ring.vertices.push_back({r * std::cos(2 * pi * i / n), r * std::sin(2 * pi * i / n), 0});
        for (int i = 0; i < n; i++) {
            const int a = i + 1, b = (i + 1) % n + 1;
            ring.triangles.insert(ring.triangles.end(), {{a, b + n, b}, {a, a + n, b + n}});
            ring.edges.push_back({a, b, 7});
        }
        session_on_mesh s(ring, "0.5");
        std::vector<int32_t> line;
        for (int i = 0; i <= n; i += 4)
            line.push_back((i + shift) % n + 1);
        ASSERT_EQ(orvel_mesh_add_required_discretization_on_reference_line(s.given, 7, int32_t(line.size()),
                                                                           line.data(), nullptr),
                  0);
        s.compute(false);
        int on_hole = 0;
        for (const vec3 &p : read(s.mesh).vertices)
            on_hole += length(p) < 1.01;
        EXPECT_EQ(on_hole, 4) << shift;
    }
}

TEST(mesh_input, required_line_may_follow_curved_sides)
{
    constexpr int n = 12;
    input_mesh disc; // a fan of curved triangles
    disc.vertices = {{0, 0, 0}};
    for (int i = 0; i < 2 * n; i++)
        disc.vertices.push_back({std::cos(pi * i / n), std::sin(pi * i / n), 0});
    for (int i = 0; i < 2 * n; i += 2) // the middles of the radii
        disc.vertices.push_back(0.5 * disc.vertices[i + 1]);
    std::vector<int32_t> line;
    for (int i = 0; i < n; i++) {
        const int a = 2 * i + 2, b = (2 * i + 2) % (2 * n) + 2;
        disc.triangles.push_back({1, a, b});
        disc.triangle_nodes.push_back({2 * n + 2 + i, a + 1, 2 * n + 2 + (i + 1) % n});
        disc.edges.push_back({a, b, 7});
        line.insert(line.end(), {a, a + 1});
    }
    line.push_back(line[0]);
    std::vector<vec3> points;
    for (const int32_t v : line)
        points.push_back(disc.vertices[v - 1]);
    for (const double beside : {0., 0.1}) { // one of the points
        points[5] = (1 + beside) * points[5];
        session_on_mesh s(disc, "0.5");
        ASSERT_EQ(orvel_mesh_add_required_discretization_on_reference_line(s.given, 7, int32_t(line.size()),
                                                                           line.data(), points[0].data()),
                  0);
        s.compute(false);
        EXPECT_EQ(s.said.find("at 1 of its points") != std::string::npos, beside > 0);
        const auto edges = mesh_edge_ends(s.mesh);
        EXPECT_EQ(edges.size(), 2u * n - (beside > 0));
        for (const auto &[a, b] : edges)
            EXPECT_NEAR(length(a), 1, 1e-9);
    }
}

TEST(mesh_input, required_line_may_pass_over_a_corner)
{
    input_mesh cube = input_cube();
    cube.edges = {{5, 6, 9}, {6, 8, 9}};
    session_on_mesh s(cube, "0.3");
    const std::vector<vec3> points = {{0, 0, 1}, {1, 0.4, 1}, {1, 1, 1}};
    const int32_t ids[] = {11, 12, 13};
    ASSERT_EQ(orvel_mesh_add_required_discretization_on_reference_line(s.given, 9, 3, ids, points[0].data()), 0);
    s.compute();
    EXPECT_EQ(s.said.find("which the mesh lacks"), std::string::npos); // it has them all
}

TEST(mesh_input, required_line_may_be_no_side_of_a_face)
{
    input_mesh sheet = input_sheet(1, 1);
    sheet.vertices.insert(sheet.vertices.end(), {{0, 3, 0}, {1, 3, 0}, {2, 3, 0}});
    sheet.edges = {{5, 6, 4}, {6, 7, 4}};
    session_on_mesh s(sheet, "0.1");
    const std::vector<vec3> points = {{0, 3, 0}, {0.3, 3, 0}, {1.6, 3, 0}, {2, 3, 0}};
    const int32_t ids[] = {11, 12, 13, 14};
    ASSERT_EQ(orvel_mesh_add_required_discretization_on_reference_line(s.given, 4, 4, ids, points[0].data()), 0);
    s.compute(false);
    std::set<double> found;
    for (const auto &ends : mesh_edge_ends(s.mesh))
        for (const vec3 &p : ends)
            if (p.y == 3)
                found.insert(p.x);
    EXPECT_EQ(found, (std::set<double>{0, 0.3, 1.6, 2}));
}

TEST(mesh_input, nothing_left_to_mesh_is_said)
{
    session_on_mesh s(input_cube(), "0.3");
    for (int t = 1; t <= 12; t++)
        ASSERT_EQ(orvel_mesh_set_triangle_required_property(s.given, t, 1), 0);
    EXPECT_EQ(orvel_veldra_compute_mesh(s.session), -1);
    EXPECT_NE(s.said.find("Nothing is left to mesh"), std::string::npos) << s.said;
}
