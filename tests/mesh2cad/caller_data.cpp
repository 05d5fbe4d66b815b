// What the caller said about his mesh acts at the same places of the CAD made from it.
#include "cad_of_mesh.h"
#include "mesh2cad/cad/face_locator.h"
#include "mesh2cad/cad/sizemaps.h"
#include "sizing/cad_properties.h"
#include "support/allocation.h"

#include <cmath>

#include <gtest/gtest.h>

// Checks that size maps, tags and required lines given for a mesh act at the same places of the
// CAD. The tests attach data to a mesh, build the CAD and then ask at a point of a face, given by
// the face's id and parameters, where the answer can be worked out by hand. Size maps go through
// translated_map, tags through a face locator table, and required lines are read back from the
// discretization of the edges.
static const double pi = std::acos(-1);

// A size map of the caller's, as it speaks of the CAD.
struct translated_map {
    // Both maps belong to this object, also the one passed in, so a test must not delete its own
    // map afterwards.
    orvel_sizemap *given = nullptr, *map = nullptr;
    orvel_any_fn call = nullptr;
    void *data = nullptr;

    // The CAD must be built before this. The checks are EXPECT because a fatal assertion cannot be
    // used in a constructor.
    translated_map(const cad_of_mesh &c, orvel_sizemap *from, int type) : given(from)
    {
        int32_t made = 0;
        EXPECT_EQ(mesh2cad_translate_sizemap(c.made.get(), given, c.cad, map), 0);
        orvel_sizemap_get_type(map, &made);
        EXPECT_EQ(made, type);
        // Function and data are taken from the translated map, so they are used only while it is
        // alive.
        orvel_sizemap_get_function(map, &call);
        orvel_sizemap_get_user_data(map, &data);
    }
    ~translated_map()
    {
        orvel_sizemap_delete(map);
        orvel_sizemap_delete(given);
    }
    int at(int face, vec2 uv, double *answer) const
    {
        // The map stores its function under a general type, which has to be cast back before the
        // call. The answer needs room for one size, or for six values with a metric.
        return reinterpret_cast<orvel_size_face_fn>(call)(face, uv.data(), answer, data);
    }
};

// The id of a face and its parameters at a point.
static int locate(const cad_of_mesh &c, int i, const vec3 &p, vec2 &uv)
{
    int32_t id = 0;
    vec3 o, du, dv;
    const double origin[2] = {0, 0};
    orvel_cad_face_get_id(c.face(i), &id);
    orvel_cad_face_surface(c.face(i), origin, o.data(), du.data(), dv.data(), nullptr, nullptr, nullptr);
    // Projecting on the derivatives gives the parameters only on a plane whose derivatives are
    // perpendicular and of length 1. The tests with flattened patches therefore start from
    // parameters instead.
    uv = {dot(p - o, du), dot(p - o, dv)};
    return id;
}

TEST(caller_data, sizes_between_vertices)
{
    cad_of_mesh c;
    const input_mesh sheet = input_sheet(4, 2);
    orvel_mesh *mesh = sheet.make(c.owner.context);
    orvel_sizemap *sizes = orvel_sizemap_new_in_memory(mesh, sizemap_mesh_vertex);
    for (int v = 1; v <= int(sheet.vertices.size()); v++) {
        // A size that is linear in x is reproduced exactly by linear interpolation, so the answer
        // at x = 0.25 has to be 1.25 wherever the triangles run.
        const double size = 1 + sheet.vertices[v - 1].x;
        orvel_sizemap_iso_mesh_vertex_set_size(sizes, v, &size);
    }
    ASSERT_EQ(c.build(mesh), 0);
    const translated_map map(c, sizes, sizemap_face);
    vec2 uv;
    double size = 0;
    const int id = locate(c, 1, {0.25, 1.3, 0}, uv);
    EXPECT_LT(id, 0);
    EXPECT_EQ(map.at(id, uv, &size), 0);
    EXPECT_NEAR(size, 1.25, 1e-12);
    // No face has the id 2, as the one plane has a negative id; the map has to refuse instead of
    // answering for another face.
    EXPECT_EQ(map.at(2, uv, &size), -1);
}

TEST(caller_data, metric_keeps_its_directions)
{
    cad_of_mesh c;
    const input_mesh ball = input_sphere(6); // flattened patches
    orvel_mesh *mesh = ball.make(c.owner.context);
    orvel_sizemap *metrics = orvel_sizemap_new_in_memory(mesh, sizemap_mesh_vertex_metric);
    // Sizes 1, 2 and 4 along the axes, turned by 30 degrees about z, then by 50 about x.
    const double a = pi / 6, b = 5 * pi / 18;
    // The rows are the turned axes: the angle a is 30 degrees and b is 50. They stay perpendicular
    // and of length 1, so the sizes along them are exactly the chosen ones.
    const vec3 axes[3] = {{std::cos(a), std::sin(a) * std::cos(b), std::sin(a) * std::sin(b)},
                          {-std::sin(a), std::cos(a) * std::cos(b), std::cos(a) * std::sin(b)},
                          {0, -std::sin(b), std::cos(b)}};
    double tensor[6] = {0};
    for (int k = 0; k < 3; k++) {
        const vec3 &x = axes[k];
        // The order of the six values is xx, xy, yy, xz, yz, zz.
        const double products[6] = {x.x * x.x, x.x * x.y, x.y * x.y, x.x * x.z, x.y * x.z, x.z * x.z};
        // A metric holds 1 / size² along each axis. The sizes 1, 2 and 4 give 1, 1/4 and 1/16,
        // which is 1 / 4^k.
        for (int i = 0; i < 6; i++)
            tensor[i] += products[i] / std::pow(4, k);
    }
    // The same metric everywhere means that any interpolation has to return it. A difference can
    // then only come from directions turned on the way through a patch.
    for (int v = 1; v <= int(ball.vertices.size()); v++)
        orvel_sizemap_aniso_mesh_vertex_set_metric(metrics, v, tensor);
    ASSERT_EQ(c.build(mesh), 0);
    const translated_map map(c, metrics, sizemap_face_metric);
    for (int i = 1; i <= c.face_count(); i++) {
        int32_t id = 0;
        double answer[6];
        orvel_cad_face_get_id(c.face(i), &id);
        ASSERT_EQ(map.at(id, {0.1, -0.05}, answer), 0);
        for (int k = 0; k < 6; k++)
            EXPECT_NEAR(answer[k], tensor[k], 1e-6) << k;
    }
}

TEST(caller_data, metric_is_missing_at_some_vertices)
{
    cad_of_mesh c;
    input_mesh one;
    one.vertices = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
    one.triangles = {{1, 2, 3}};
    orvel_mesh *mesh = one.make(c.owner.context);
    orvel_sizemap *metrics = orvel_sizemap_new_in_memory(mesh, sizemap_mesh_vertex_metric);
    // Size 1 in all directions, and size 3 in x and y with 1 in z. Vertex 1 gets no metric.
    const double round[6] = {1, 0, 1, 0, 0, 1}, stretched[6] = {1. / 9, 0, 1. / 9, 0, 0, 1};
    orvel_sizemap_aniso_mesh_vertex_set_metric(metrics, 2, round);
    orvel_sizemap_aniso_mesh_vertex_set_metric(metrics, 3, stretched);
    ASSERT_EQ(c.build(mesh), 0);
    const translated_map map(c, metrics, sizemap_face_metric);
    vec2 uv;
    double answer[6];
    const int id = locate(c, 1, {0.25, 0.25, 0}, uv); // as near to vertex 2 as to vertex 3
    ASSERT_EQ(map.at(id, uv, answer), 0);
    // Vertex 1 has to drop out, which leaves equal weights for the other two. The sizes are
    // averaged, not the tensors: (1 + 3) / 2 = 2 gives 1 / 2² = 0.25, while the mean of 1 and 1/9
    // would be about 0.56.
    const double middle[6] = {0.25, 0, 0.25, 0, 0, 1};
    for (int k = 0; k < 6; k++)
        EXPECT_NEAR(answer[k], middle[k], 1e-6) << k;
}

TEST(caller_data, tags_of_a_face_that_has_several)
{
    cad_of_mesh c;
    // The tags do not divide the sheet, so one face covers both. The tag then depends on the place
    // in the face, and the locator has to find the triangle there.
    c.settings.respect_tags = false;
    input_mesh sheet = input_sheet(4, 2);
    for (const auto &t : sheet.triangles)
        sheet.triangle_tags.push_back(sheet.vertices[t[0] - 1].x < 2 ? 1 : 2);
    ASSERT_EQ(c.build(sheet), 0);
    ASSERT_EQ(c.face_count(), 1);
    owned<mesh2cad_face_locator_table> table;
    ASSERT_EQ(mesh2cad_face_locators_new(*c, table), 0);
    int tag = 0;
    vec2 uv;
    // 1.9 and 2.1 lie close to the line x = 2 on either side, where a wrong triangle would show.
    for (const double x : {0.3, 1.9, 2.1, 3.7}) {
        const int id = locate(c, 1, {x, 0.6, 0}, uv);
        EXPECT_EQ(mesh2cad_face_locator_eval(id, uv.data(), &tag, table.get()), 0);
        EXPECT_EQ(tag, x < 2 ? 1 : 2);
    }
    // None of these is the id of the face. INT32_MIN is among them because it has no positive
    // counterpart, so negating it would overflow.
    for (const int unknown : {0, 2, -2, INT32_MIN})
        EXPECT_EQ(mesh2cad_face_locator_eval(unknown, uv.data(), &tag, table.get()), -1);
}

TEST(caller_data, tags_of_many_flattened_faces)
{
    cad_of_mesh c;
    c.settings.respect_tags = false;
    input_mesh ball = input_sphere(6);
    // Each triangle has its own tag, one more than its index, so the tag found names the triangle.
    for (size_t t = 0; t < ball.triangles.size(); t++)
        ball.triangle_tags.push_back(static_cast<int>(t) + 1);
    ASSERT_EQ(c.build(ball), 0);
    ASSERT_GT(c.face_count(), 1);
    owned<mesh2cad_face_locator_table> table;
    ASSERT_EQ(mesh2cad_face_locators_new(*c, table), 0);
    for (int i = 1; i <= c.face_count(); i++) {
        int32_t id = 0;
        int tag = 0;
        vec3 p;
        const vec2 uv{0.1, -0.05};
        orvel_cad_face_get_id(c.face(i), &id);
        orvel_cad_face_surface(c.face(i), uv.data(), p.data(), nullptr, nullptr, nullptr, nullptr, nullptr);
        ASSERT_EQ(mesh2cad_face_locator_eval(id, uv.data(), &tag, table.get()), 0);
        double nearest = INFINITY;
        // The triangle found has to have a corner near the surface point; a triangle from another
        // part of the ball would be too far away.
        for (const int v : ball.triangles[tag - 1])
            nearest = std::min(nearest, length(ball.vertices[v - 1] - p));
        EXPECT_LT(nearest, 0.3) << i; // the sides are as long
    }
}

TEST(caller_data, every_allocation_may_fail)
{
    cad_of_mesh c;
    input_mesh ball = input_sphere(4);
    // The segment is a side of the first triangle and has tag 7, which the required line below
    // refers to.
    ball.edges = {{ball.triangles[0][0], ball.triangles[0][1], 7}};
    orvel_mesh *mesh = ball.make(c.owner.context);
    const int32_t line[2] = {ball.triangles[0][0], ball.triangles[0][1]};
    ASSERT_EQ(orvel_mesh_add_required_discretization_on_reference_line(mesh, 7, 2, line, nullptr), 0);
    ASSERT_EQ(c.build(mesh), 0);
    // The CAD is built once, before any allocation is made to fail, so the runs test these
    // functions alone and repeat on the same CAD.
    every_allocation_fails_in_turn([&] { return mesh2cad_required_discretizations(*c, c.cad, c.dcad); });
    every_allocation_fails_in_turn([&] {
        owned<mesh2cad_face_locator_table> table;
        return mesh2cad_face_locators_new(*c, table);
    });
    const orvel_size_point_fn size = [](int32_t, double *answer, void *) {
        *answer = 1;
        return 0;
    };
    for (const int type : {sizemap_mesh_vertex, sizemap_face_tag, sizemap_edge_tag_geometric}) {
        orvel_sizemap *given = orvel_sizemap_new(mesh, type, reinterpret_cast<orvel_any_fn>(size), nullptr);
        every_allocation_fails_in_turn([&] {
            orvel_sizemap *made = nullptr;
            const int status = mesh2cad_translate_sizemap(c.made.get(), given, c.cad, made);
            // A map has to exist exactly when the status is 0, so a failed translation hands over
            // nothing half made.
            EXPECT_EQ(made != nullptr, status == 0);
            orvel_sizemap_delete(made);
            return status;
        });
    }
}

// ---- Required lines ----

struct imposed_vertex {
    double t;
    int tag;
};

// What is imposed on the edges with a tag, each curve once.
static std::vector<imposed_vertex> imposed_on(const cad_of_mesh &c, int tag, int &properties, double &length)
{
    std::vector<imposed_vertex> found;
    for (int i = 1; i <= c.face_count(); i++) {
        int32_t edges = 0;
        orvel_cad_face_get_edge_count(c.face(i), &edges);
        for (int32_t k = 1; k <= edges; k++) {
            orvel_cad_edge *edge = nullptr;
            orvel_dcad_edge_discretization *given = nullptr;
            int32_t of_edge = 0, count = 0;
            double from = 0;
            orvel_cad_face_get_edge(c.face(i), k, &edge);
            orvel_cad_edge_get_tag(edge, &of_edge);
            orvel_dcad_query_edge_discretization(c.dcad, edge, &given);
            // Skips edges with another tag and those on which nothing is imposed.
            if (of_edge != tag || !given)
                continue;
            // The upper end of the range goes into length. The callers use it as the length, which
            // relies on a range that begins at 0.
            orvel_cad_edge_get_range(edge, &from, &length);
            orvel_dcad_edge_discretization_get_vertex_count(given, &count);
            for (int32_t v = 1; v <= count; v++) {
                imposed_vertex at{0, 0};
                orvel_dcad_edge_discretization_get_vertex_coordinates(given, v, &at.t, nullptr, nullptr);
                orvel_dcad_edge_discretization_get_vertex_tag(given, v, &at.tag);
                found.push_back(at);
            }
            // Collects the properties as bits. They start afresh for each edge, so with several
            // edges the last one decides, while the vertices of all are appended.
            properties = 0;
            for (const int property : {1, 2, 4}) {
                int32_t present = 0;
                orvel_dcad_edge_discretization_query_property(given, property, &present);
                properties |= present ? property : 0;
            }
        }
    }
    return found;
}

TEST(caller_data, required_points_on_an_edge)
{
    cad_of_mesh c;
    input_mesh square = input_sheet(1, 1);
    square.edges = {{1, 2, 7}};
    orvel_mesh *mesh = square.make(c.owner.context);
    const double places[] = {0, 0.1, 0.5, 0.7, 1};
    // The ends are mesh vertices 1 and 2. The three points between them are no vertices of the
    // mesh, so their ids are free and their coordinates have to be given.
    const int32_t ids[] = {1, 31, 32, 33, 2};
    std::vector<vec3> points;
    for (const double x : places)
        points.push_back({x, 0, 0});
    ASSERT_EQ(orvel_mesh_add_required_discretization_on_reference_line(mesh, 7, 5, ids, points[0].data()), 0);
    ASSERT_EQ(c.build(mesh), 0);
    ASSERT_EQ(mesh2cad_required_discretizations(*c, c.cad, c.dcad), 0);
    int properties = 0;
    double length = 0;
    const std::vector<imposed_vertex> found = imposed_on(c, 7, properties, length);
    ASSERT_EQ(found.size(), 5u);
    EXPECT_EQ(properties, 1);
    // The edge may run against the line given. Its first tag shows which way, and the expected
    // order is then reversed: for i = 3 the entry is k = 1, at 1 - 0.1 = 0.9 of the length.
    const bool back = found[0].tag == 2;
    for (int i = 0; i < 5; i++) {
        const int k = back ? 4 - i : i;
        EXPECT_NEAR(found[i].t, length * (back ? 1 - places[k] : places[k]), 1e-12);
        EXPECT_EQ(found[i].tag, ids[k]);
    }
}

TEST(caller_data, required_points_around_a_closed_edge)
{
    constexpr int n = 40;
    input_mesh disc;
    disc.vertices = {{0, 0, 0}};
    for (int i = 0; i < n; i++) {
        disc.vertices.push_back({std::cos(2 * pi * i / n), std::sin(2 * pi * i / n), 0});
        // A fan around vertex 1, with the rim on vertices 2 to 41; the remainder closes it.
        disc.triangles.push_back({1, 2 + i, 2 + (i + 1) % n});
        disc.edges.push_back({2 + i, 2 + (i + 1) % n, 7});
    }
    cad_of_mesh c;
    orvel_mesh *mesh = disc.make(c.owner.context);
    std::vector<int32_t> line;
    // Starts at vertex 15, passes from 41 to 2 and ends at 15 again, so the line has 41 entries
    // for 40 vertices. Its start need not be where the CAD edge begins.
    for (int i = 0; i <= n; i++)
        line.push_back(2 + (i + 13) % n); // begins anywhere
    ASSERT_EQ(orvel_mesh_add_required_discretization_on_reference_line(mesh, 7, n + 1, line.data(), nullptr), 0);
    ASSERT_EQ(c.build(mesh), 0);
    ASSERT_EQ(mesh2cad_required_discretizations(*c, c.cad, c.dcad), 0);
    int properties = 0;
    double length = 0;
    const std::vector<imposed_vertex> found = imposed_on(c, 7, properties, length);
    // The vertex where the edge closes is listed at both ends, with the same tag but with the
    // parameters 0 and length.
    ASSERT_EQ(found.size(), n + 1u);
    EXPECT_EQ(properties, 1);
    EXPECT_EQ(found[0].tag, found[n].tag);
    EXPECT_DOUBLE_EQ(found[0].t, 0);
    EXPECT_DOUBLE_EQ(found[n].t, length);
    // Strictly rising parameters show that the line was shifted to begin where the edge does;
    // otherwise they would jump back once on the way.
    for (int i = 1; i <= n; i++)
        EXPECT_GT(found[i].t, found[i - 1].t);
}
