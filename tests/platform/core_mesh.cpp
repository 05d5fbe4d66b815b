// Meshes: what was stored comes back, whatever the counts did in between; copies; files written and read.
#include "orvel_core.h"
#include "support/allocation.h"

#include <array>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <random>
#include <sstream>
#include <string>
#include <vector>

// Tests the mesh functions of the core through a fixture that gives each test a new context, an
// empty in-memory mesh and a file name of its own. The first tests change entities and check
// statuses and contents against a plain list or fixed values. The later ones mostly start from
// fill, which puts something into many of the mesh's lists, and then copy the mesh, write and read
// it, or let allocations fail. The destructor makes no call for the mesh, just for the context, so
// a test may delete the mesh itself. List numbers start at 1 throughout.
struct mesh_test : testing::Test {
    orvel_context *context = orvel_context_new();
    // Members are initialized in the order they stand here, so the context has to come before the
    // mesh that is made from it.
    orvel_mesh *mesh = orvel_mesh_new_in_memory(context);
    // The name of the running test is part of the file name, so tests that run side by side do not
    // write over each other's files.
    std::string file =
        testing::TempDir() + "core_mesh_" + testing::UnitTest::GetInstance()->current_test_info()->name();

    ~mesh_test() override
    {
        orvel_context_delete(context);
        // The result is ignored because a test that wrote no file has nothing to remove.
        std::remove(file.c_str());
    }
};

// ---- Entities ----

struct triangle_record {
    std::array<int32_t, 3> vertices{};
    // These defaults are what the random test expects of a triangle that was just added or came
    // from a larger count: zeros everywhere, and type 2000 with no extra vertices.
    int32_t tag = 0, periodic_id = 0, required = 0, type = 2000;
    std::array<int32_t, 3> extra{};
    // The defaulted comparison covers each member, so comparing two vectors of records checks all
    // the properties at once.
    bool operator==(const triangle_record &) const = default;
};

// Uses EXPECT, not ASSERT, because ASSERT returns without a value and this function has to return
// a record.
static triangle_record read_triangle(orvel_mesh *mesh, int32_t i)
{
    triangle_record t;
    EXPECT_EQ(orvel_mesh_get_triangle_vertices(mesh, i, t.vertices.data()), 0);
    EXPECT_EQ(orvel_mesh_get_triangle_tag(mesh, i, &t.tag), 0);
    EXPECT_EQ(orvel_mesh_get_triangle_periodic_id(mesh, i, &t.periodic_id), 0);
    EXPECT_EQ(orvel_mesh_get_triangle_required_status(mesh, i, &t.required), 0);
    // The expected record of type 2000 has zeros as extra vertices, so for that type the call has
    // to leave zeros in the array.
    EXPECT_EQ(orvel_mesh_get_triangle_extra_vertices(mesh, i, &t.type, t.extra.data()), 0);
    return t;
}

// Triangle i of the mesh ends up at position i - 1 of the vector.
static std::vector<triangle_record> read_triangles(orvel_mesh *mesh)
{
    int32_t count = 0;
    EXPECT_EQ(orvel_mesh_get_triangle_count(mesh, &count), 0);
    std::vector<triangle_record> triangles;
    for (int32_t i = 1; i <= count; i++)
        triangles.push_back(read_triangle(mesh, i));
    return triangles;
}

// Makes the same random changes to the mesh and to a vector and compares the two in full after
// every 100 steps. The seed is fixed, so a failure comes back at the same step.
TEST_F(mesh_test, random_changes_give_what_a_plain_list_gives)
{
    std::mt19937 random(1);
    const auto pick = [&](size_t n) { return static_cast<int32_t>(random() % n); };
    std::vector<triangle_record> expected;
    for (int step = 0; step < 20000; step++) {
        if (step % 500 == 0) {
            // One time in four the count becomes 0, else 0 to 299. The vector keeps its first
            // records and fills up with default ones, and the mesh has to do the same when its
            // count is set.
            expected.resize(static_cast<size_t>(pick(4) ? pick(300) : 0));
            ASSERT_EQ(orvel_mesh_set_triangle_count(mesh, static_cast<int32_t>(expected.size())), 0);
        }
        // The index runs from 1 to two past the end: with 5 triangles it is 1 to 7, where 6 may
        // still be added by setting vertices and 7 is refused. The value is -1, 0 or 1.
        const int32_t i = 1 + pick(expected.size() + 2), value = pick(3) - 1,
                      count = static_cast<int32_t>(expected.size());
        const int status = i <= count ? 0 : -1;
        const std::array<int32_t, 3> v{value, pick(9), pick(9)};
        // For an index past the end, t refers to a spare record, so the cases below can assign to
        // it without a check of their own.
        triangle_record unused, &t = status == 0 ? expected[static_cast<size_t>(i - 1)] : unused;
        switch (pick(6)) {
        case 0:
            // Growing the vector may move its records, but t is not left dangling: for this index
            // the status is -1 and t refers to the spare record.
            if (i == count + 1)
                expected.push_back({.vertices = v});
            // Setting vertices is the one change that accepts count + 1, where it adds a triangle.
            // The count was taken before the vector grew, so the comparison still holds here.
            ASSERT_EQ(orvel_mesh_set_triangle_vertices(mesh, i, v.data()), i <= count + 1 ? 0 : -1);
            (i == count + 1 ? expected.back() : t).vertices = v;
            break;
        case 1: ASSERT_EQ(orvel_mesh_set_triangle_tag(mesh, i, t.tag = value), status); break;
        case 2: ASSERT_EQ(orvel_mesh_set_triangle_periodic_id(mesh, i, t.periodic_id = value), status); break;
        case 3:
            ASSERT_EQ(orvel_mesh_set_triangle_required_property(mesh, i, value), status);
            // Any value but 0 marks the triangle, so -1 has to read back as 1.
            t.required = value != 0;
            break;
        case 4:
            ASSERT_EQ(orvel_mesh_set_triangle_extra_vertices(mesh, i, t.type = 2003, v.data()), status);
            t.extra = v;
            break;
        case 5:
            // Type 2000 comes with a null pointer and has to clear the extra vertices that an
            // earlier 2003 left.
            ASSERT_EQ(orvel_mesh_set_triangle_extra_vertices(mesh, i, t.type = 2000, nullptr), status);
            t.extra = {};
            break;
        }
        // Steps 499, 999 and so on are among those compared, so the changes are checked just
        // before the next new count cuts some of them off.
        if (step % 100 == 99) {
            ASSERT_EQ(read_triangles(mesh), expected);
        }
    }
}

TEST_F(mesh_test, refuses_what_it_cannot_hold)
{
    const double xyz[3] = {1, 2, 3};
    const int32_t v[5] = {1, 2, 3, 4, 5};
    int32_t value = 9, nodes[5] = {};
    // Each list is empty, so index 1 is one past its end and these calls add an element.
    ASSERT_EQ(orvel_mesh_set_vertex_coordinates(mesh, 1, xyz), 0);
    ASSERT_EQ(orvel_mesh_set_edge_vertices(mesh, 1, v), 0);
    ASSERT_EQ(orvel_mesh_set_quadrangle_vertices(mesh, 1, v), 0);
    // With one vertex in the mesh, index 3 would leave a gap at 2.
    EXPECT_EQ(orvel_mesh_set_vertex_coordinates(mesh, 3, xyz), -1);
    EXPECT_EQ(orvel_mesh_set_vertex_coordinates(mesh, 0, xyz), -1);
    EXPECT_EQ(orvel_mesh_set_vertex_tag(mesh, 2, 1), -1);
    EXPECT_EQ(orvel_mesh_get_vertex_tag(mesh, 2, &value), -1);
    EXPECT_EQ(orvel_mesh_set_vertex_count(mesh, -1), -1);
    EXPECT_EQ(orvel_mesh_set_dimension(mesh, 4), -1);
    EXPECT_EQ(orvel_mesh_get_vertex_count(nullptr, &value), -1);
    // An edge refuses type 2003, which triangles take, and also type 1001 when no vertices are
    // given.
    EXPECT_EQ(orvel_mesh_set_edge_extra_vertices(mesh, 1, 2003, v), -1);
    EXPECT_EQ(orvel_mesh_set_edge_extra_vertices(mesh, 1, 1001, nullptr), -1);
    // The refused getters above were given this variable and must not have written to it.
    EXPECT_EQ(value, 9);
    ASSERT_EQ(orvel_mesh_set_quadrangle_extra_vertices(mesh, 1, 3005, v), 0);
    EXPECT_EQ(orvel_mesh_get_quadrangle_extra_vertices(mesh, 1, &value, nodes), 0);
    EXPECT_TRUE(value == 3005 && nodes[0] == 1 && nodes[4] == 5);
}

// ---- Everything a mesh can carry ----

static int shift(const double in[3], double out[3], void *)
{
    // The comparison counts as 1 for the first coordinate and as 0 for the others, so points move
    // by 1 along x. The copy test recognizes the function by its address.
    for (int k = 0; k < 3; k++)
        out[k] = in[k] + (k == 0);
    return 0;
}

// A unit square of one quadrangle, two triangles below it, a tetrahedron, and something of every list. Answers a
// status.
static int fill(orvel_mesh *mesh, const int32_t *tags, int32_t tag_count)
{
    // The odd values test how numbers are written: 1/3 needs 17 digits, and -1e-300 and 1e21 need
    // an exponent.
    const double xyz[5][3] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 1. / 3}, {0, 1, -1e-300}, {0.1, 12345678.9, 1e21}};
    // The first vertex is repeated at the end, so that windows into this array close the loop:
    // edge 4 starts at the fourth number and is 4 1, triangle 2 starts at the third and is 3 4 1.
    const int32_t numbers[5] = {1, 2, 3, 4, 1};
    int status = orvel_mesh_set_vertex_count(mesh, 5);
    // Keeps the first status that is not 0. The argument is evaluated before the call, so later
    // steps still run after a failed one and have to cope with a mesh that lacks earlier parts.
    const auto run = [&status](int next) { status = status ? status : next; };
    for (int32_t i = 1; i <= 5; i++) {
        run(orvel_mesh_set_vertex_coordinates(mesh, i, xyz[i - 1]));
        run(orvel_mesh_set_vertex_tag(mesh, i, -10 * i));
        run(orvel_mesh_set_vertex_corner_property(mesh, i, i % 2));
        run(orvel_mesh_set_vertex_required_property(mesh, i, i == 4));
    }
    for (int32_t i = 1; i <= 4; i++)
        run(orvel_mesh_set_edge_vertices(mesh, i, numbers + i - 1));
    run(orvel_mesh_set_edge_ridge_property(mesh, 2, 1));
    run(orvel_mesh_set_edge_required_status(mesh, 3, 1));
    run(orvel_mesh_set_edge_tag(mesh, 4, 44));
    run(orvel_mesh_set_triangle_vertices(mesh, 1, numbers));
    run(orvel_mesh_set_triangle_vertices(mesh, 2, numbers + 2));
    run(orvel_mesh_set_triangle_required_status(mesh, 2, 1));
    run(orvel_mesh_set_triangle_tag(mesh, 1, 7));
    run(orvel_mesh_set_quadrangle_vertices(mesh, 1, numbers));
    run(orvel_mesh_set_quadrangle_required_status(mesh, 1, 1));
    run(orvel_mesh_set_tetrahedron_vertices(mesh, 1, numbers + 1));

    run(orvel_mesh_set_subdomain_count(mesh, 2));
    // Subdomain 1 stays as the count made it; the second is the one the copy test reads back.
    run(orvel_mesh_set_subdomain_description(mesh, 2, 5, 2000, 1, -1));
    // The same array serves as a list of one tag and as a list of tag_count tags. The mesh's own
    // address goes along as the data pointer, so the copy test can tell whether it comes back
    // unchanged.
    run(orvel_mesh_add_face_multiple_periodicity_with_transformation_function(mesh, tags, 1, tags, tag_count, shift,
                                                                              mesh));
    // No positions are given; the copy test expects to find the coordinates of the five vertices
    // in their place.
    run(orvel_mesh_add_required_discretization_on_reference_line(mesh, 44, 5, numbers, nullptr));
    orvel_tag_system *system = orvel_tag_system_new(0);
    int32_t composite = 0;
    run(system ? orvel_tag_system_get_composite_tag(system, numbers, 2, &composite) : -5);
    // The mesh owns the system once it has accepted it. After a refusal it still belongs to this
    // function, which has to delete it.
    if (system && orvel_mesh_set_tag_system(mesh, system) != 0)
        orvel_tag_system_delete(system);
    return status;
}

TEST_F(mesh_test, copy_has_everything_and_stands_alone)
{
    std::vector<int32_t> tags(1000);
    for (size_t i = 0; i < tags.size(); i++)
        tags[i] = static_cast<int32_t>(i);
    ASSERT_EQ(fill(mesh, tags.data(), 1000), 0);
    // A line may be given as the mesh lends it.
    int32_t reference = 0, count = 0, count2 = 0, subdomain = 0, type = 0, element = 0, side = 0;
    const int32_t *ids = nullptr;
    const double *positions = nullptr;
    for (int32_t i = 1; i <= 9; i++) {
        ASSERT_EQ(
            orvel_mesh_get_required_discretization_on_reference_line(mesh, i, &reference, &count, &ids, &positions), 0);
        ASSERT_EQ(orvel_mesh_add_required_discretization_on_reference_line(mesh, 44 + i, count, ids, positions), 0);
    }
    const std::vector<triangle_record> triangles = read_triangles(mesh);
    orvel_mesh *copy = orvel_mesh_new_in_memory_copy(mesh);
    // The original goes before the checks, so whatever they find has to belong to the copy.
    orvel_mesh_delete(mesh);

    EXPECT_EQ(read_triangles(copy), triangles);
    EXPECT_EQ(orvel_mesh_get_required_discretization_on_reference_line_count(copy, &count), 0);
    EXPECT_EQ(count, 10);
    ASSERT_EQ(orvel_mesh_get_required_discretization_on_reference_line(copy, 10, &reference, &count, &ids, &positions),
              0);
    // Positions come as three numbers for each vertex: index 3 is x of the second vertex, which is
    // 1, and index 8 is z of the third, which is 1/3.
    EXPECT_TRUE(reference == 53 && count == 5 && ids[3] == 4 && ids[4] == 1 && positions[3] == 1 &&
                positions[8] == 1. / 3);
    EXPECT_EQ(orvel_mesh_get_subdomain_description(copy, 2, &subdomain, &type, &element, &side), 0);
    EXPECT_TRUE(subdomain == 5 && type == 2000 && element == 1 && side == -1);

    int32_t *tags1 = static_cast<int32_t *>(orvel_mesh_calloc_generic_buffer(copy));
    int32_t *tags2 = static_cast<int32_t *>(orvel_mesh_calloc_generic_buffer(copy));
    orvel_cad_transformation_fn function = nullptr;
    void *data = nullptr;
    ASSERT_EQ(orvel_mesh_get_face_multiple_periodicity(copy, 1, tags1, &count, tags2, &count2, &function, &data), 0);
    // The data pointer is compared as an address and not followed, since the mesh it names is
    // already deleted.
    EXPECT_TRUE(count == 1 && tags1[0] == 0 && count2 == 1000 && function == shift && data == mesh);
    EXPECT_EQ(std::vector<int32_t>(tags2, tags2 + count2), tags);
    orvel_mesh_free_generic_buffer(tags1);
    // Both buffers came from the same function, but this one goes back through the other free
    // function, which has to accept it too.
    orvel_cad_free_generic_buffer(tags2);

    orvel_tag_system *system = nullptr;
    EXPECT_EQ(orvel_mesh_get_tag_system(copy, &system), 0);
    // Tag 3 is the composite that fill had made from the base tags 1 and 2, hence two base tags.
    EXPECT_EQ(orvel_tag_system_get_base_tag_count(system, 3, &count), 0);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(orvel_mesh_set_tag_system(copy, system), 0); // its own: stays
    // Asks the system once more, which would fail if setting it again had deleted it as the old
    // one.
    EXPECT_EQ(orvel_tag_system_get_base_tag_count(system, 3, &count), 0);
}

// ---- Files ----

static std::string content(const std::string &file)
{
    // A file that cannot be opened gives an empty string.
    std::ostringstream text;
    text << std::ifstream(file).rdbuf();
    return text.str();
}

TEST_F(mesh_test, file_is_written_and_read_unchanged)
{
    const int32_t tag = 1;
    ASSERT_EQ(fill(mesh, &tag, 1), 0);
    ASSERT_EQ(orvel_mesh_write_mesh(mesh, file.c_str()), 0);
    // The text holds the vertices, elements and marks from fill, but no subdomains, periodicity,
    // reference line or tag system. Coordinates have up to 17 significant digits, enough to get
    // the same double back.
    EXPECT_EQ(content(file), R"(MeshVersionFormatted 2
Dimension 3
Vertices
5
0 0 0 -10
1 0 0 -20
1 1 0.33333333333333331 -30
0 1 -1e-300 -40
0.10000000000000001 12345678.9 1e+21 -50
Edges
4
1 2 0
2 3 0
3 4 0
4 1 44
Triangles
2
1 2 3 7
3 4 1 0
Quadrilaterals
1
1 2 3 4 0
Tetrahedra
1
2 3 4 1 0
Corners
3
1
3
5
Ridges
1
2
RequiredVertices
1
4
RequiredEdges
1
3
RequiredTriangles
1
2
RequiredQuadrilaterals
1
1
End
)");
    orvel_mesh *read = orvel_mesh_new_in_memory(context);
    // The fixture removes just its own file, so this second one is removed below.
    const std::string again = file + "2";
    ASSERT_EQ(orvel_mesh_read_mesh(read, file.c_str()), 0);
    ASSERT_EQ(orvel_mesh_write_mesh(read, again.c_str()), 0);
    EXPECT_EQ(content(again), content(file));
    std::remove(again.c_str());

    // In two dimensions z is not kept: vertex 3 had z = 1/3 and reads back with 0. The file is
    // read into the mesh that fill made, so its dimension of 3 has to be replaced too.
    ASSERT_EQ(orvel_mesh_set_dimension(read, 2), 0);
    ASSERT_EQ(orvel_mesh_write_mesh(read, file.c_str()), 0);
    ASSERT_EQ(orvel_mesh_read_mesh(mesh, file.c_str()), 0);
    double xyz[3];
    int32_t dimension = 0;
    EXPECT_EQ(orvel_mesh_get_vertex_coordinates(mesh, 3, xyz), 0);
    EXPECT_EQ(orvel_mesh_get_dimension(mesh, &dimension), 0);
    EXPECT_TRUE(dimension == 2 && xyz[0] == 1 && xyz[1] == 1 && xyz[2] == 0);
    EXPECT_EQ(orvel_mesh_write_mesh(mesh, (testing::TempDir() + "no/such/folder").c_str()), -1);
}

// Curved elements follow the straight ones, and keep their nodes and marks.
TEST_F(mesh_test, file_has_the_nodes_of_curved_elements)
{
    const int32_t tag = 1, nodes[5] = {5, 4, 3, 2, 1};
    ASSERT_EQ(fill(mesh, &tag, 1), 0);
    // Triangle 1 takes the first three nodes, 5 4 3, and the quadrangle takes all five.
    ASSERT_EQ(orvel_mesh_set_triangle_extra_vertices(mesh, 1, 2003, nodes), 0);
    ASSERT_EQ(orvel_mesh_set_quadrangle_extra_vertices(mesh, 1, 3005, nodes), 0);
    ASSERT_EQ(orvel_mesh_write_mesh(mesh, file.c_str()), 0);
    // Triangle 1 is now curved, so triangle 2 is written first and becomes number 1 in the file.
    // Its required mark has to follow it, which is why RequiredTriangles lists 1 and not 2.
    for (const char *part :
         {"Triangles\n1\n3 4 1 0\nTrianglesP2\n1\n1 2 3 5 4 3 7\nQuadrilateralsQ2\n1\n1 2 3 4 5 4 3 2 1 0\n",
          "RequiredTriangles\n1\n1\n"})
        EXPECT_NE(content(file).find(part), std::string::npos) << content(file);

    // After reading, the numbers are those of the file: the straight triangle is 1 and the curved
    // one is 2.
    ASSERT_EQ(orvel_mesh_read_mesh(mesh, file.c_str()), 0);
    int32_t type = 0, read[5] = {}, required = 0;
    EXPECT_EQ(orvel_mesh_get_triangle_extra_vertices(mesh, 1, &type, read), 0);
    EXPECT_EQ(type, 2000);
    EXPECT_EQ(orvel_mesh_get_triangle_extra_vertices(mesh, 2, &type, read), 0);
    EXPECT_TRUE(type == 2003 && std::equal(read, read + 3, nodes));
    EXPECT_EQ(orvel_mesh_get_quadrangle_extra_vertices(mesh, 1, &type, read), 0);
    EXPECT_TRUE(type == 3005 && std::equal(read, read + 5, nodes));
    EXPECT_EQ(orvel_mesh_get_triangle_required_property(mesh, 1, &required), 0);
    EXPECT_EQ(required, 1);
}

// Larger than the buffers, with coordinates of every size, so that words are cut at their ends.
TEST_F(mesh_test, long_file_comes_back_bit_for_bit)
{
    std::mt19937_64 random(5);
    const int32_t count = 60000;
    std::vector<std::array<double, 3>> points(count);
    ASSERT_EQ(orvel_mesh_set_vertex_count(mesh, count), 0);
    for (int32_t i = 1; i <= count; i++) {
        // A random signed 64-bit number is scaled by a power of two from -160 to 39, so sizes
        // range from tiny fractions to about 2^102, with signs of both kinds.
        for (double &x : points[static_cast<size_t>(i - 1)])
            x = std::ldexp(static_cast<double>(static_cast<int64_t>(random())), static_cast<int>(random() % 200) - 160);
        ASSERT_EQ(orvel_mesh_set_vertex_coordinates(mesh, i, points[static_cast<size_t>(i - 1)].data()), 0);
        ASSERT_EQ(orvel_mesh_set_vertex_tag(mesh, i, static_cast<int32_t>(random())), 0);
    }
    ASSERT_EQ(orvel_mesh_write_mesh(mesh, file.c_str()), 0);
    orvel_mesh *read = orvel_mesh_new_in_memory(context);
    ASSERT_EQ(orvel_mesh_read_mesh(read, file.c_str()), 0);
    for (int32_t i = 1; i <= count; i++) {
        std::array<double, 3> xyz;
        // The two start out different, so a getter that writes nothing cannot make them look
        // equal.
        int32_t tag = 0, expected = 1;
        ASSERT_EQ(orvel_mesh_get_vertex_coordinates(read, i, xyz.data()), 0);
        ASSERT_EQ(xyz, points[static_cast<size_t>(i - 1)]);
        ASSERT_EQ(orvel_mesh_get_vertex_tag(read, i, &tag), 0);
        ASSERT_EQ(orvel_mesh_get_vertex_tag(mesh, i, &expected), 0);
        ASSERT_EQ(tag, expected);
    }
}

TEST_F(mesh_test, reads_files_of_other_programs_and_refuses_broken_ones)
{
    // The temporary stream closes at the end of its statement, so the whole text is in the file
    // before it is read.
    const auto read = [this](const std::string &text) {
        std::ofstream(file) << text;
        return orvel_mesh_read_mesh(mesh, file.c_str());
    };
    const std::string head = " # made elsewhere\r\nMeshVersionFormatted\t1 Dimension\n3\n\n";
    // Corners come before the vertices they name, so the mark for vertex 2 has to wait until it
    // exists. The End after # belongs to a comment and must not stop the reading, and sections the
    // mesh has no use for, such as Normals with its nan, are passed over.
    ASSERT_EQ(read(head + "Corners 1 2\nAngleOfCornerBound 4.5e1 #End\nVertices 2 +1. -.5 0 3 # one\n1E2 0 0 0\n" +
                   "Normals 1\n nan 0 1\nTriangles\n0\nEdges 1 1 2 9 End"),
              0);
    int32_t count = 0, corner = 0, tag = 0;
    double xyz[3] = {};
    EXPECT_EQ(orvel_mesh_get_vertex_count(mesh, &count), 0);
    EXPECT_EQ(orvel_mesh_get_vertex_corner_property(mesh, 2, &corner), 0);
    EXPECT_EQ(orvel_mesh_get_edge_tag(mesh, 1, &tag), 0);
    EXPECT_EQ(orvel_mesh_get_vertex_coordinates(mesh, 1, xyz), 0);
    EXPECT_TRUE(count == 2 && corner == 1 && tag == 9 && xyz[0] == 1 && xyz[1] == -0.5);

    // Among the broken texts are a missing End, a count far beyond the data, a tag above the
    // 32-bit limit of 2147483647, a corner on vertex 2 of 1, a number left over after the list,
    // and a coordinate of 3000 digits, which no double can hold.
    for (const std::string &broken :
         {std::string(), std::string("solid 1"), head, head + "Vertices 1 0 0 0 0",
          head + "Vertices 2000000000 0 0 End", head + "Vertices -1 End", head + "Vertices 1 0 0 x 0 End",
          head + "Vertices 1 0 0 0 3000000000 End", head + "Vertices 1 0 0 0 0 Corners 1 2 End",
          head + "Vertices 1 0 0 0 0 7 End", head + "Dimension 4 End",
          head + "Vertices 1 0 0 " + std::string(3000, '1') + " 0 End"})
        EXPECT_EQ(read(broken), -1) << broken.substr(0, 100);
    EXPECT_EQ(orvel_mesh_read_mesh(mesh, "no such file"), -1);
    EXPECT_EQ(orvel_mesh_get_vertex_count(mesh, &count), 0);
    EXPECT_EQ(count, 2); // as it was
}

TEST_F(mesh_test, every_allocation_may_fail)
{
    const int32_t tags[3] = {1, 2, 3};
    // Each run makes its own meshes, so a failure in one leaves nothing behind for the next. A
    // null mesh or copy is reported as -5, and other failures keep the status they came with.
    every_allocation_fails_in_turn([&] {
        orvel_mesh *made = orvel_mesh_new_in_memory(context);
        int status = made ? fill(made, tags, 3) : -5;
        orvel_mesh *copy = status == 0 ? orvel_mesh_new_in_memory_copy(made) : nullptr;
        if (status == 0 && !copy)
            status = -5;
        if (status == 0)
            status = orvel_mesh_write_mesh(copy, file.c_str());
        if (status == 0)
            status = orvel_mesh_read_mesh(copy, file.c_str());
        // Both deletes run on every path, also with null after a failed creation.
        orvel_mesh_delete(copy);
        orvel_mesh_delete(made);
        return status;
    });
}
