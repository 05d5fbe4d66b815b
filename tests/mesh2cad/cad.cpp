// The CAD made from a mesh: its faces, their edges, and what neighbours share.
#include "cad_of_mesh.h"
#include "mesh2cad/hybrid/hybrid.h"
#include "mesh2cad/parent.h"
#include "support/allocation.h"

#include <cmath>
#include <map>
#include <set>

#include <gtest/gtest.h>

// Builds CADs from small meshes with known shapes and checks what the CAD interface reports about
// them: counts, ids, ends, tags and the polylines of edges. A test usually fills an input_mesh,
// adjusts the settings, calls build and then walks the edges face by face. An edge shared by two
// faces is met once from either face, so the helpers compare and count by id where they mean
// curves, and count visits where they mean sides. Tests that need a step between the stages call
// these themselves instead of build.
static int id_of(orvel_cad_edge *edge)
{
    int32_t id = 0;
    orvel_cad_edge_get_id(edge, &id);
    return id;
}

// Faces and their edges are numbered from 1. The walk goes by face, so a curve between two faces
// is visited twice. A return inside visit, also the one hidden in an ASSERT, ends that visit and
// not the walk.
template <class function> static void for_every_edge(const cad_of_mesh &c, function &&visit)
{
    for (int i = 1; i <= c.face_count(); i++) {
        int32_t count = 0;
        orvel_cad_face_get_edge_count(c.face(i), &count);
        for (int32_t k = 1; k <= count; k++) {
            orvel_cad_edge *edge = nullptr;
            orvel_cad_face_get_edge(c.face(i), k, &edge);
            visit(c.face(i), edge);
        }
    }
}

// Every edge lies on the surface of its face, edges with one id are one polyline, and their ends are the same points.
static void expect_matching_edges(const cad_of_mesh &c, double tolerance)
{
    // Holds, for each id, the polyline that was met first; later uses of the id are compared with
    // it.
    std::map<int, std::vector<vec3>> curves;
    for_every_edge(c, [&](orvel_cad_face *face, orvel_cad_edge *edge) {
        int32_t count = 0;
        const double *t, *uv, *xyz;
        ASSERT_EQ(orvel_cad_edge_get_support_vertices(edge, &count, &t, &uv, &xyz), 0);
        std::vector<vec3> points;
        for (int i = 0; i < count; i++) {
            vec3 on_face;
            points.push_back({xyz[3 * i], xyz[3 * i + 1], xyz[3 * i + 2]});
            // Parameters come in pairs and positions in triples, hence the different strides. The
            // surface evaluated at the edge's own parameters has to give back its 3D point; the
            // tolerance applies to this distance alone.
            ASSERT_EQ(
                orvel_cad_face_surface(face, uv + 2 * i, on_face.data(), nullptr, nullptr, nullptr, nullptr, nullptr),
                0);
            EXPECT_LE(length(on_face - points.back()), tolerance);
        }
        const auto same = [&](const std::vector<vec3> &other) {
            // Passing both ends of both ranges makes polylines of different length unequal instead
            // of reading past the shorter one. The points must agree exactly, with no tolerance,
            // or two faces would not join without a gap.
            return std::equal(points.begin(), points.end(), other.begin(), other.end(),
                              [](const vec3 &a, const vec3 &b) { return length2(a - b) == 0; });
        };
        // An insertion under a known id changes nothing, so the reference stays the first
        // polyline. On the first visit the edge is compared with itself and passes.
        std::vector<vec3> &known = curves.try_emplace(id_of(edge), points).first->second;
        // Two faces may run along their common edge in opposite directions, so the reversed order
        // counts as the same curve.
        const std::vector<vec3> back(known.rbegin(), known.rend());
        EXPECT_TRUE(same(known) || same(back)) << "edge " << id_of(edge);
    });
}

// V - E + F by the ids of points and edges.
static int euler(const cad_of_mesh &c)
{
    // Sets of ids count a point or curve once however many faces use it. A closed edge has equal
    // ends and adds a single point.
    std::set<int> points, edges;
    for_every_edge(c, [&](orvel_cad_face *, orvel_cad_edge *edge) {
        int32_t first = 0, last = 0;
        orvel_cad_edge_get_extremities(edge, &first, &last);
        points.insert({first, last});
        edges.insert(id_of(edge));
    });
    return static_cast<int>(points.size()) - static_cast<int>(edges.size()) + c.face_count();
}

// Counts the sides of all faces, not the curves: a curve between two faces adds 2.
static int edge_count(const cad_of_mesh &c)
{
    int count = 0;
    for_every_edge(c, [&](orvel_cad_face *, orvel_cad_edge *) { count++; });
    return count;
}

TEST(cad_of_mesh, cube_has_six_planes)
{
    cad_of_mesh c;
    ASSERT_EQ(c.build(input_cube()), 0);
    ASSERT_EQ(c.face_count(), 6);
    // Planes get negative ids here, while the uid counts up from 1 whatever the surface is.
    for (int i = 1; i <= 6; i++) {
        int32_t id = 0;
        uint32_t uid = 0;
        orvel_cad_face_get_id(c.face(i), &id);
        orvel_cad_face_get_uid(c.face(i), &uid);
        EXPECT_EQ(id, -i);
        EXPECT_EQ(uid, unsigned(i));
    }
    // Six faces with four sides each give 24 visits, though there are 12 curves. By ids the sum is
    // 8 - 12 + 6 = 2, the value for a closed surface without handles.
    EXPECT_EQ(edge_count(c), 24);
    EXPECT_EQ(euler(c), 2);
    expect_matching_edges(c, 1e-15);
}

TEST(cad_of_mesh, faces_keep_the_sense_of_their_triangles)
{
    cad_of_mesh c;
    ASSERT_EQ(c.build(input_cube()), 0);
    for (int i = 1; i <= 6; i++) {
        // The normal of a plane is the same everywhere, so one evaluation at the parameter origin
        // is enough.
        const double uv[2] = {0, 0};
        int32_t orientation = 0;
        vec3 p, du, dv;
        ASSERT_EQ(orvel_cad_face_surface(c.face(i), uv, p.data(), du.data(), dv.data(), nullptr, nullptr, nullptr), 0);
        ASSERT_EQ(orvel_cad_face_get_orientation(c.face(i), &orientation), 0);
        const vec3 normal = orientation * cross(du, dv); // outwards, and the plane is at 0 or at 1
        // A unit normal along an axis has one component that is not zero, so the sum of the three
        // is its sign. A point on a plane at 1 is at least 1 away from the origin. For a plane at
        // 0 the test relies on the parameter origin lying within 0.5 of the origin of space.
        EXPECT_DOUBLE_EQ(normal.x + normal.y + normal.z, length(p) > 0.5 ? 1 : -1);
    }
}

// A closed cylinder of radius 1 and height 2 with n sides and fans for caps.
static input_mesh cylinder(int n)
{
    input_mesh m;
    // Vertices 1 and 2 are the centres of the caps. The ring follows in pairs, so corner i has
    // vertex 3 + 2i at the bottom and 4 + 2i at the top.
    m.vertices = {{0, 0, 0}, {0, 0, 2}};
    for (int i = 0; i < n; i++) {
        const double angle = 2 * std::acos(-1) * i / n;
        for (const double z : {0., 2.})
            m.vertices.push_back({std::cos(angle), std::sin(angle), z});
    }
    for (int i = 0; i < n; i++) {
        // The remainder closes the ring: with n = 64 the last side has a = 129 and b = 3.
        const int32_t a = 3 + 2 * i, b = 3 + 2 * ((i + 1) % n);
        // One triangle of each cap and two of the side, all turned so that their normals point
        // outwards. The bottom fan therefore runs from b to a and the top fan from a to b.
        m.triangles.insert(m.triangles.end(), {{1, b, a}, {2, a + 1, b + 1}, {a, b, b + 1}, {a, b + 1, a + 1}});
    }
    return m;
}

TEST(cad_of_mesh, cylinder_matches_its_caps)
{
    cad_of_mesh c;
    ASSERT_EQ(c.build(cylinder(64)), 0);
    // The two caps and the side, whose facets have to stay together as one face.
    EXPECT_EQ(c.face_count(), 3);
    EXPECT_EQ(euler(c), 2);
    // The side is not a plane, so its surface may miss the edge points by a little more than the
    // 1e-15 allowed for the cube.
    expect_matching_edges(c, 3e-9);
    // Counts uses by id. On a closed surface each curve has to be used twice; a count of 1 would
    // mean that two faces made separate curves along the same line.
    std::map<int, int> uses;
    for_every_edge(c, [&](orvel_cad_face *, orvel_cad_edge *edge) { uses[id_of(edge)]++; });
    for (const auto &[id, count] : uses)
        EXPECT_EQ(count, 2) << id; // seams too: once for each bank of the cut
}

TEST(cad_of_mesh, seam_and_ridge_that_cross_end_there)
{
    // The sphere is one patch, cut open along these lines and others.
    cad_of_mesh c;
    input_mesh sphere = input_sphere(4);
    // Two open chains, 30-26-58-61 and 43-44-42-1-3. Neither closes on itself, so they add edges
    // inside the patch without dividing it, and one face is still expected.
    for (const auto &[a, b] : {std::pair{30, 26}, {26, 58}, {58, 61}, {43, 44}, {44, 42}, {42, 1}, {1, 3}})
        sphere.edges.push_back({a, b, 0, 0, 1});
    // Must be set before build, which classifies the mesh with these settings.
    c.settings.ridge_angle = 179;
    ASSERT_EQ(c.build(sphere), 0);
    EXPECT_EQ(c.face_count(), 1);
    expect_matching_edges(c, 1e-12);
}

TEST(cad_of_mesh, plane_with_coordinates_of_six_digits_is_one)
{
    input_mesh sheet = input_sheet(10, 10);
    // The heights are rounded to three decimals: at x = 1 the exact 11.53256 becomes 11.533. The
    // vertices thus leave the ideal plane by up to 0.0005, and the sheet still has to be
    // recognised as one plane.
    for (vec3 &p : sheet.vertices)
        p = {19 * p.x, 19 * p.y, std::round(1e3 * std::sqrt(133) * p.x) / 1e3};
    cad_of_mesh c;
    ASSERT_EQ(c.build(sheet), 0);
    int32_t id = 0;
    orvel_cad_face_get_id(c.face(1), &id);
    EXPECT_EQ(id, -1); // that of a plane
}

TEST(cad_of_mesh, tags_divide_a_plane_when_respected)
{
    for (const bool respect : {true, false}) {
        input_mesh sheet = input_sheet(4, 2);
        // Vertex ids in a triangle count from 1, the vector from 0. The first corner decides the
        // tag, which splits the sheet along x = 2.
        for (const auto &t : sheet.triangles)
            sheet.triangle_tags.push_back(sheet.vertices[t[0] - 1].x < 2 ? 1 : 2);
        cad_of_mesh c;
        c.settings.respect_tags = respect;
        ASSERT_EQ(c.build(sheet), 0);
        // Divided, the sheet is two rectangles of four sides, and the side between them counts
        // twice, which makes 8. Undivided it is one rectangle with 4 sides and carries tag 1,
        // although half of its triangles have tag 2.
        EXPECT_EQ(c.face_count(), respect ? 2 : 1);
        EXPECT_EQ(edge_count(c), respect ? 8 : 4);
        int32_t tag = 0;
        orvel_cad_face_get_tag(c.face(c.face_count()), &tag);
        EXPECT_EQ(tag, respect ? 2 : 1);
        expect_matching_edges(c, 1e-15);
    }
}

TEST(cad_of_mesh, hole_is_a_second_loop)
{
    input_mesh sheet = input_sheet(3, 3);
    // The sheet has rows of four vertices, so vertex 6 is the corner of the middle square nearest
    // the origin, and both triangles of that square begin with it.
    std::erase_if(sheet.triangles, [](const auto &t) { return t[0] == 6; }); // of the square in the middle
    cad_of_mesh c;
    ASSERT_EQ(c.build(sheet), 0);
    EXPECT_EQ(c.face_count(), 1);
    // Four sides around the outside and four around the hole, all belonging to the one face.
    EXPECT_EQ(edge_count(c), 8);
}

TEST(cad_of_mesh, free_edges_become_wires)
{
    const double quarter = std::acos(-1) / 2;
    // Turning the line changes the rounding of its coordinates, so the computed angle can fall
    // just above or just below 90 degrees. The corner has to be found either way.
    for (const double turn : {0., 0.3, 1.1, 2.5}) { // a right angle is one in any position
        input_mesh line;
        for (const vec2 &p : {vec2{0, 2}, {0, 1}, {0, 0}, {1, 0}, {2, 0}})
            line.vertices.push_back(
                {p.x * std::cos(turn) - p.y * std::sin(turn), p.x * std::sin(turn) + p.y * std::cos(turn), 0});
        // All four segments have the same tag, so only the corner at vertex 3 can divide them into
        // two wires.
        line.edges = {{1, 2, 5}, {2, 3, 5}, {3, 4, 5}, {4, 5, 5}};
        cad_of_mesh c;
        ASSERT_EQ(c.build(line), 0);
        EXPECT_EQ(c.wire_count(), 2);
    }
    input_mesh ring;
    // Twenty points in steps of 18 degrees; the last segment goes back to vertex 1. Bends this
    // small do not divide the line, so one closed wire is expected.
    for (int i = 0; i < 20; i++) {
        ring.vertices.push_back({std::cos(i * quarter / 5), std::sin(i * quarter / 5), 0});
        ring.edges.push_back({i + 1, i == 19 ? 1 : i + 2});
    }
    cad_of_mesh c;
    ASSERT_EQ(c.build(ring), 0);
    ASSERT_EQ(c.wire_count(), 1);
    orvel_cad_wire *wire = nullptr;
    int32_t first = 0, last = 0;
    orvel_cad_get_wire(c.cad, 1, &wire);
    orvel_cad_wire_get_extremities(wire, &first, &last);
    // A closed wire reports the same point at both ends.
    EXPECT_EQ(first, last);
}

TEST(cad_of_mesh, wire_meets_the_surface_inside_a_face)
{
    input_mesh sheet = input_sheet(2, 2);
    // Vertex 5 is the middle of the sheet and vertex 10 stands one unit above it, so the wire
    // touches the face away from its boundary.
    sheet.vertices.push_back({1, 1, 1});
    sheet.edges = {{5, 10}};
    cad_of_mesh c;
    ASSERT_EQ(c.build(sheet), 0);
    EXPECT_EQ(c.wire_count(), 1);
    int32_t points = 0, id = 0;
    orvel_cad_face_get_point_count(c.face(1), &points);
    // The face has to list the point where the wire meets it, under the id of the mesh vertex.
    // Without that nothing would tie the two together there.
    ASSERT_EQ(points, 1);
    orvel_cad_point *point = nullptr;
    orvel_cad_face_get_point(c.face(1), 1, &point);
    orvel_cad_point_get_id(point, &id);
    EXPECT_EQ(id, 5);
}

TEST(cad_of_mesh, side_without_length_between_tagged_vertices_is_refused)
{
    input_mesh m;
    // Vertices 2 and 3 lie at the same place, so the side 2-3 of the second triangle has no
    // length.
    m.vertices = {{0, 0, 0}, {1, 0, 0}, {1, 0, 0}, {0, 1, 0}};
    m.triangles = {{1, 2, 4}, {2, 3, 4}};
    cad_of_mesh c;
    orvel_mesh *mesh = m.make(c.owner.context);
    // Each of the two gets its own tag, which makes them distinct points that cannot become one.
    for (const int v : {2, 3})
        ASSERT_EQ(orvel_mesh_set_vertex_tag(mesh, v, v), 0);
    // The refusal has to be complete: a failing status, a single message code and no CAD left
    // behind.
    EXPECT_EQ(c.build(mesh), -1);
    EXPECT_EQ(c.codes, std::vector<int>{-5105});
    EXPECT_EQ(c.cad, nullptr);
}

TEST(cad_of_mesh, required_elements_stay_as_they_are)
{
    input_mesh sheet = input_sheet(3, 1);
    // Each square has two triangles, so the entries 2 and 3 are those of the middle one; the end
    // of the range is not erased. The quadrangle 2, 3, 7, 6 fills the same square.
    sheet.triangles.erase(sheet.triangles.begin() + 2, sheet.triangles.begin() + 4);
    sheet.quadrangles = {{2, 3, 7, 6}};
    cad_of_mesh c;
    orvel_mesh *mesh = sheet.make(c.owner.context);
    ASSERT_EQ(orvel_mesh_set_quadrangle_required_property(mesh, 1, 1), 0);
    ASSERT_EQ(c.build(mesh), 0);
    // The squares on the left and on the right remain faces. The required quadrangle is no face
    // but a polygonal face with its own corners.
    EXPECT_EQ(c.face_count(), 2);
    int32_t polygons = 0, corners = 0, id = 0, edges[4] = {};
    orvel_cad_polygonal_face *polygon = nullptr;
    ASSERT_EQ(orvel_cad_get_polygonal_face_count(c.cad, &polygons), 0);
    ASSERT_EQ(polygons, 1);
    ASSERT_EQ(orvel_cad_get_polygonal_face(c.cad, 1, &polygon), 0);
    orvel_cad_polygonal_face_get_side_count(polygon, &corners);
    orvel_cad_polygonal_face_get_id(polygon, &id);
    orvel_cad_polygonal_face_get_edges_ids(polygon, edges);
    EXPECT_EQ(corners, 4);
    EXPECT_EQ(id, 3);
    std::set<int> shared;
    for_every_edge(c, [&](orvel_cad_face *, orvel_cad_edge *edge) {
        if (std::find(edges, edges + 4, id_of(edge)) != edges + 4)
            shared.insert(id_of(edge));
    });
    // These are the left and right sides of the quadrangle, used by the faces next to it. Its top
    // and bottom border no face and are not met in the walk.
    EXPECT_EQ(shared.size(), 2u); // with the faces on both sides
}

TEST(cad_of_mesh, required_edge_keeps_its_ends)
{
    input_mesh sheet = input_sheet(3, 1);
    // The middle segment of the lower side, with tag 7 and marked as required by the last value.
    // It has to stay an edge of its own instead of merging with its neighbours on the same
    // straight line.
    sheet.edges = {{2, 3, 7, 1}};
    cad_of_mesh c;
    ASSERT_EQ(c.build(sheet), 0);
    int fixed = 0;
    for_every_edge(c, [&](orvel_cad_face *, orvel_cad_edge *edge) {
        orvel_dcad_edge_discretization *given = nullptr;
        int32_t vertices = 0, tag = 0;
        orvel_dcad_query_edge_discretization(c.dcad, edge, &given);
        // The pointer stays null for an edge on which nothing is imposed; such edges are left out
        // of the count.
        if (!given)
            return;
        fixed++;
        orvel_dcad_edge_discretization_get_vertex_count(given, &vertices);
        orvel_cad_edge_get_tag(edge, &tag);
        // Two vertices are just the ends, so no point may be added between them.
        EXPECT_EQ(vertices, 2);
        EXPECT_EQ(tag, 7);
    });
    EXPECT_EQ(fixed, 1);
}

// Moves a point up by 1, which takes the bottom of the cube to its top. The return value 0 reports
// success.
static int shift(const double in[3], double out[3], void *)
{
    out[0] = in[0], out[1] = in[1], out[2] = in[2] + 1;
    return 0;
}

TEST(cad_of_mesh, periodicities_between_tags_come_along)
{
    input_mesh cube = input_cube();
    cube.triangle_tags = {5, 5, 6, 6, 8, 8, 8, 8, 9, 9, 9, 9}; // 8 and 9 have two faces each
    const int32_t below = 5, above = 6, beside = 8;
    cad_of_mesh c;
    orvel_mesh *mesh = cube.make(c.owner.context);
    const auto declare = orvel_mesh_add_face_multiple_periodicity_with_transformation_function;
    ASSERT_EQ(declare(mesh, &below, 1, &above, 1, shift, nullptr), 0);
    // This target tag stands for two faces, while the source tag stands for one.
    ASSERT_EQ(declare(mesh, &below, 1, &beside, 1, shift, nullptr), 0);
    ASSERT_EQ(c.build(mesh), 0);
    int32_t count = 0;
    orvel_cad_get_face_multiple_periodicity_count(c.cad, &count);
    // One of the two declarations comes along. The other leaves the code 8005, which is a message
    // and not a failure, since build still returns 0.
    EXPECT_EQ(count, 1);
    EXPECT_EQ(c.codes, std::vector<int>{8005});
}

TEST(cad_of_mesh, takes_its_place_in_a_cad_that_has_other_entities)
{
    // The bottom of a sheet is edge 40 of the CAD, from point 7 to point 9; its left side is a part of edge 41.
    context_owner owner;
    orvel_cad *given = orvel_cad_new(owner.context);
    orvel_cad_face *face = orvel_cad_face_new(
        given, 30, [](auto...) { return 0; }, nullptr);
    const double uv[4] = {0, 0, 1, 0}, xyz[6] = {0, 0, 0, 1, 0, 0};
    hybrid_cad_translation hybrid;
    // New entities are numbered after these offsets, which keeps them apart from the ids already
    // taken: the first new face gets 30 + 1 = 31, and vertex 7 becomes point 10 + 7 = 17.
    hybrid.point_id_offset = 10, hybrid.edge_id_offset = 50, hybrid.face_id_offset = 30;
    ASSERT_EQ(hybrid.source_vertices.resize(9) + hybrid.point_ids.resize(9) + hybrid.imposed_elements.resize(8), 0);
    // Entry v - 1 belongs to mesh vertex v, so vertex 1 is point 7 and vertex 3 is point 9.
    hybrid.point_ids[0] = 7, hybrid.point_ids[2] = 9;
    for (int i = 0; i < 9; i++)
        hybrid.source_vertices[i] = 100 + i;
    for (const int id : {40, 41})
        ASSERT_EQ(hybrid.discrete_edges.append(orvel_cad_edge_new_newton1(face, id, 2, uv, xyz)), 0);
    ASSERT_EQ(hash_resize(hybrid.edge_segments, 5, 5), 0);
    // Maps each segment, as a pair of vertices, to an index in discrete_edges and not to an id: 0
    // is edge 40 and 1 is edge 41. The bottom runs through vertices 1, 2, 3 and the left side
    // through 1, 4, 7.
    const struct {
        int_pair segment;
        int edge;
    } segments[] = {{{1, 2}, 0}, {{2, 3}, 0}, {{1, 4}, 1}, {{4, 7}, 1}};
    for (const auto &it : segments)
        ASSERT_GT(hash_set(hybrid.edge_segments, it.segment, it.edge), 0);

    cad_of_mesh c;
    // The context is made by hand because hybrid has to be in place before the mesh is imported,
    // and build would leave no moment for that.
    c.made = mesh2cad_new(input_sheet(2, 2).make(c.owner.context), c.settings);
    c->hybrid = &hybrid;
    ASSERT_EQ(mesh2cad_import_mesh(*c) + mesh2cad_classify(*c) + mesh2cad_build_cad(*c, c.cad, c.dcad), 0);
    int32_t id = 0;
    orvel_cad_face_get_id(c.face(1), &id);
    EXPECT_EQ(id, 31);
    std::map<int, std::pair<std::set<int>, int>> edges; // by id: their ends, and the edge that they are a part of
    for_every_edge(c, [&](orvel_cad_face *, orvel_cad_edge *edge) {
        int32_t first = 0, last = 0, source = 0;
        orvel_cad_edge_get_extremities(edge, &first, &last);
        orvel_cad_edge_get_sid(edge, &source);
        edges[id_of(edge)] = {{first, last}, source};
    });
    ASSERT_EQ(edges.size(), 4u);
    // The bottom covers its edge from end to end and so keeps the id 40, with no source edge.
    EXPECT_EQ(edges[40], std::pair(std::set{7, 9}, 0));
    // The left side ends at vertex 7, which is no known point. It becomes a new edge from 7 to 17
    // with an id above 50 and names 41 as its source.
    EXPECT_EQ(std::count_if(edges.begin(), edges.end(),
                            [](const auto &e) {
                                return e.first > 50 && e.second == std::pair(std::set{7, 17}, 41);
                            }),
              1);
    // One record for each given edge that the sheet touches, each with the three vertices along
    // it.
    ASSERT_EQ(hybrid.edge_records.count(), 2);
    for (const hybrid_cad_curve_record *record : hybrid.edge_records)
        EXPECT_EQ(record->source_vertices.count, 3);
    orvel_cad_delete(given);
}

TEST(cad_of_mesh, edges_know_where_a_result_came_from)
{
    // The bottom of the sheet lay on two edges of the parent, which met at x = 1.25, a quarter of the way along a side;
    // nothing is known of the other sides.
    constexpr double junction = 1.25;
    // Static because the function below captures nothing and still has to reach them.
    static orvel_cad_edge *left, *right;
    context_owner owner;
    orvel_cad *given = orvel_cad_new(owner.context);
    orvel_cad_face *face = orvel_cad_face_new(
        given, 1, [](auto...) { return 0; }, nullptr);
    const double uv[4] = {0, 0, 1, 0}, xyz[6] = {0, 0, 0, 1, 0, 0};
    left = orvel_cad_edge_new_newton1(face, 1, 2, uv, xyz);
    right = orvel_cad_edge_new_newton1(face, 2, 2, uv, xyz);
    mesh2cad_parent parent;
    parent.translate = [](auto...) { return 0; };
    parent.locate_triangles = [](const mesh2cad_context &, mesh2cad_discrete_face &, orvel_cad_face *) { return 0; };
    parent.locate_segment = [](const mesh2cad_context &c, const mesh2cad_class &, int_pair s,
                               buffer<mesh2cad_segment_origin> &origins) {
        const vec3 &a = c.vertex(s.a).xyz, &b = c.vertex(s.b).xyz;
        // A segment with an end off the bottom gets an empty origin, which says that its source is
        // unknown.
        if (a.y != 0 || b.y != 0)
            return origins.append({});
        const auto under = [](double x) { return x < junction ? left : right; };
        if (under(a.x) == under(b.x))
            return origins.append({under(a.x), {a.x, b.x}});
        // A segment across the junction gets two origins, in order from a to b, with the fraction
        // where the first ends. From x = 1 to x = 2 this is (1.25 - 1) / (2 - 1) = 0.25; in the
        // other direction it is 0.75.
        TRY(origins.append({under(a.x), {a.x, junction}, (junction - a.x) / (b.x - a.x)}));
        return origins.append({under(b.x), {junction, b.x}});
    };
    cad_of_mesh c;
    c.settings.parent = &parent;
    ASSERT_EQ(c.build(input_sheet(4, 1)), 0);
    int known = 0;
    for_every_edge(c, [&](orvel_cad_face *, orvel_cad_edge *edge) {
        double low = 0, high = 0;
        orvel_cad_edge_get_range(edge, &low, &high);
        // If the bottom runs from x = 0 to x = 4, these are x = 0.4, 1.12, 1.6 and 3.6. The middle
        // two lie in the same segment on different sides of the junction, so the split itself is
        // tested.
        for (const double part : {0.1, 0.28, 0.4, 0.9}) {
            orvel_cad_edge *original = nullptr;
            double t = 0, from = 0, to = 0, point[3];
            orvel_cad_edge_get_original_geometry(edge, low + part * (high - low), &original, &t, &from, &to);
            orvel_cad_edge_curve3d(edge, low + part * (high - low), point);
            // No original, or the edge itself, means that no origin is known, as on the other
            // three sides.
            if (!original || original == edge)
                continue;
            known++;
            // The origins were given with x as the parameter on the parent, so the parameter found
            // has to equal the x of the point.
            EXPECT_NEAR(t, point[0], 1e-12);
            EXPECT_EQ(original, point[0] < junction ? left : right);
        }
    });
    // Four places on the bottom edge, and none on the rest.
    EXPECT_EQ(known, 4);
    orvel_cad_delete(given);
}

TEST(cad_of_mesh, memory_runs_out_cleanly)
{
    context_owner owner;
    // The mesh is made outside the function under test, so that one input serves all the runs.
    orvel_mesh *mesh = cylinder(8).make(owner.context);
    every_allocation_fails_in_turn([&] {
        mesh2cad_settings settings;
        settings.context = owner.context;
        orvel_cad *cad = nullptr;
        orvel_dcad *dcad = nullptr;
        const owned<mesh2cad_context> context = mesh2cad_new(mesh, settings);
        // A failed creation gives a null context, which has to become a status before anything
        // uses it. Each later stage runs only when the one before succeeded.
        int status = context ? mesh2cad_import_mesh(*context) : status_no_memory;
        if (status == 0)
            status = mesh2cad_classify(*context);
        if (status == 0)
            status = mesh2cad_build_cad(*context, cad, dcad);
        // Reached on every path, whether or not the stages got as far as making these, so that a
        // failed run leaves nothing allocated. The discretization goes before the CAD it belongs
        // to.
        orvel_dcad_delete(dcad);
        orvel_cad_delete(cad);
        return status;
    });
}
