// Discrete CADs, size maps, element-generation maps and tag systems.
#include "orvel_core.h"
#include "support/allocation.h"

#include <array>
#include <cstdio>
#include <fstream>
#include <map>
#include <random>
#include <set>
#include <sstream>
#include <string>
#include <vector>

// Gives each test a fresh context, CAD and mesh, and deletes the CAD and the context afterwards;
// the mesh is left to the context or to the test. The derived fixture adds a face, an edge and a
// discrete CAD, on which discretizations are looked up along chains of copied edges. The size map
// tests compare maps that call a function with maps that store values. Tag systems need no fixture
// and are checked by fixed cases and against a model of plain sets.
struct maps_test : testing::Test {
    orvel_context *context = orvel_context_new();
    orvel_cad *cad = orvel_cad_new(context);
    orvel_mesh *mesh = orvel_mesh_new_in_memory(context);

    ~maps_test() override
    {
        orvel_cad_delete(cad);
        orvel_context_delete(context);
    }
};

// ---- Discrete CAD ----

// z = u v over the unit square
static int saddle(const double uv[2], double xyz[3], double *, double *, double *, double *, double *, void *)
{
    xyz[0] = uv[0];
    xyz[1] = uv[1];
    xyz[2] = uv[0] * uv[1];
    return 0;
}

// Fails with 3 beyond t = 1, which lets a test see the status of a callback come out of the
// library call.
static int diagonal(double t, double uv[2], double *, double *, void *)
{
    uv[0] = uv[1] = t;
    return t > 1 ? 3 : 0;
}

// The members build on each other in this order: the edge needs the face, and the face the CAD of
// the base. The discrete CAD is deleted before the base destructor deletes that CAD.
struct dcad_test : maps_test {
    orvel_cad_face *face = orvel_cad_face_new(cad, 1, saddle, nullptr);
    orvel_cad_edge *edge = orvel_cad_edge_new(face, 1, 0, 1, diagonal, nullptr);
    orvel_dcad *dcad = orvel_dcad_new(cad);

    ~dcad_test() override { orvel_dcad_delete(dcad); }

    // Finds without making: the call succeeds with null when there is no discretization or only
    // empty ones.
    orvel_dcad_edge_discretization *query(orvel_cad_edge *of)
    {
        orvel_dcad_edge_discretization *found = nullptr;
        EXPECT_EQ(orvel_dcad_query_edge_discretization(dcad, of, &found), 0);
        return found;
    }

    // Makes the discretization if the edge has none yet; a second call for the same edge returns
    // the same one.
    orvel_dcad_edge_discretization *get(orvel_cad_edge *of)
    {
        orvel_dcad_edge_discretization *found = nullptr;
        EXPECT_EQ(orvel_dcad_get_edge_discretization(dcad, of, &found), 0);
        return found;
    }
};

TEST_F(dcad_test, discretisation_is_found_through_everything_made_from_the_edge)
{
    const double scale[2] = {2, 2}, offset[2] = {0, 1};
    // Builds the chain edge, copy, clone. A query for the clone can end at a discretization of
    // either of the other two.
    orvel_cad_edge *copy = orvel_cad_edge_new_afftrans(face, edge, 2, scale, offset);
    orvel_cad_edge *clone = orvel_cad_edge_clone(copy);
    EXPECT_EQ(query(clone), nullptr);
    orvel_dcad_edge_discretization *imposed = get(edge), *own = get(copy);
    EXPECT_EQ(query(clone), nullptr); // both are empty
    // A property is enough to make a discretization count, even without vertices. The copy's own
    // is still empty, so the clone's query passes it and reaches the edge's.
    ASSERT_EQ(orvel_dcad_edge_discretization_set_property(imposed, 1), 0);
    EXPECT_EQ(query(edge), imposed);
    EXPECT_EQ(query(clone), imposed);
    // With a vertex the nearer one counts too and hides the edge's from the clone, but not from
    // the edge itself.
    ASSERT_EQ(orvel_dcad_edge_discretization_set_vertex_count(own, 1), 0);
    EXPECT_EQ(query(clone), own);
    EXPECT_EQ(query(edge), imposed);
    EXPECT_EQ(get(copy), own);
    orvel_cad_edge_delete(copy);
    // The copy's handle is gone, yet the clone still leads to what was stored for it.
    EXPECT_EQ(query(clone), own);
    orvel_cad_edge_delete(clone);

    int32_t present = 0;
    EXPECT_EQ(orvel_dcad_edge_discretization_set_property(imposed, 4), 0);
    EXPECT_EQ(orvel_dcad_edge_discretization_set_property(imposed, 3), -1);
    // Properties add up, so 1 and 4 are both present, and the refused 3 left no trace. The first
    // element names its type so that the others can be plain braces.
    for (const auto &[property, expected] : {std::array{1, 1}, {2, 0}, {3, 0}, {4, 1}, {5, 0}}) {
        EXPECT_EQ(orvel_dcad_edge_discretization_query_property(imposed, property, &present), 0);
        EXPECT_EQ(present, expected) << property;
    }
}

TEST_F(dcad_test, missing_coordinates_are_computed)
{
    orvel_dcad_edge_discretization *d = get(edge);
    ASSERT_EQ(orvel_dcad_edge_discretization_set_vertex_count(d, 2), 0);
    const double given[3] = {7, 8, 9};
    double t = 0;
    std::array<double, 2> uv;
    std::array<double, 3> xyz;
    // Only t is given: diagonal turns 0.5 into uv (0.5, 0.5) and saddle into z = 0.25. These
    // values are exact in binary, so they can be compared with ==.
    ASSERT_EQ(orvel_dcad_edge_discretization_set_vertex_coordinates(d, 1, 0.5, nullptr, nullptr), 0);
    EXPECT_EQ(orvel_dcad_edge_discretization_get_vertex_coordinates(d, 1, &t, uv.data(), xyz.data()), 0);
    EXPECT_TRUE(t == 0.5 && uv == (std::array{0.5, 0.5}) && xyz == (std::array{0.5, 0.5, 0.25}));
    // The given point is kept although it is off the surface; only uv is computed.
    ASSERT_EQ(orvel_dcad_edge_discretization_set_vertex_coordinates(d, 1, 0.25, nullptr, given), 0);
    // The callback's 3 is passed on for t = 2, and the vertex keeps its former values, as the read
    // below shows.
    EXPECT_EQ(orvel_dcad_edge_discretization_set_vertex_coordinates(d, 1, 2, nullptr, nullptr), 3);
    EXPECT_EQ(orvel_dcad_edge_discretization_set_vertex_coordinates(d, 3, 0, nullptr, nullptr), -1);
    EXPECT_EQ(orvel_dcad_edge_discretization_get_vertex_coordinates(d, 1, &t, uv.data(), xyz.data()), 0);
    EXPECT_TRUE(t == 0.25 && uv == (std::array{0.25, 0.25}) && xyz == (std::array{7., 8., 9.}));

    // The segment runs to z = 4, yet t = 1 is expected at z = 1: the parameter of a wire is a
    // length, not a fraction.
    const double line[6] = {0, 0, 0, 0, 0, 4};
    orvel_cad_wire *wire = orvel_cad_wire_new_newton1(cad, 2, 2, line);
    orvel_cad_wire *clone = orvel_cad_wire_clone(wire);
    orvel_dcad_wire_discretization *w = nullptr, *found = nullptr;
    ASSERT_EQ(orvel_dcad_get_wire_discretization(dcad, wire, &w), 0);
    ASSERT_EQ(orvel_dcad_wire_discretization_set_vertex_count(w, 1), 0);
    ASSERT_EQ(orvel_dcad_wire_discretization_set_vertex_coordinates(w, 1, 1, nullptr), 0);
    ASSERT_EQ(orvel_dcad_wire_discretization_set_vertex_tag(w, 1, -5), 0);
    // The discretization was made for the wire and is found through its clone.
    EXPECT_EQ(orvel_dcad_query_wire_discretization(dcad, clone, &found), 0);
    ASSERT_EQ(found, w);
    int32_t tag = 0;
    EXPECT_EQ(orvel_dcad_wire_discretization_get_vertex_coordinates(w, 1, &t, xyz.data()), 0);
    EXPECT_EQ(orvel_dcad_wire_discretization_get_vertex_tag(w, 1, &tag), 0);
    EXPECT_TRUE(t == 1 && xyz == (std::array{0., 0., 1.}) && tag == -5);
    orvel_cad_wire_delete(clone);
}

TEST_F(dcad_test, every_allocation_may_fail)
{
    every_allocation_fails_in_turn([&] {
        orvel_dcad *made = orvel_dcad_new(cad);
        orvel_dcad_edge_discretization *d = nullptr;
        // Works on a discrete CAD of its own, so a failed run leaves nothing behind in the one of
        // the fixture.
        int status = made ? orvel_dcad_get_edge_discretization(made, edge, &d) : -5;
        if (status == 0)
            status = orvel_dcad_edge_discretization_set_vertex_count(d, 100);
        orvel_dcad_delete(made);
        return status;
    });
}

// ---- Size maps ----

static int size_or_failure(int32_t vertex, double *size, void *data)
{
    *size = vertex * *static_cast<double *>(data);
    // Vertex 2 reports a failure although its size has already been written.
    return vertex == 2 ? 4 : 0;
}

static const auto any_function = reinterpret_cast<orvel_any_fn>(size_or_failure);

TEST_F(maps_test, every_type_has_its_support)
{
    // The character at type - 1 tells whether the type is accepted. Type 4 reads '0' and '1', so
    // it works on a mesh but not on a CAD.
    const std::string on_cad = "111011101111111111", on_mesh = "000100111000110110"; // types 1 to 18
    for (int32_t type = 0; type <= 19; type++) {
        const bool known = type >= 1 && type <= 18;
        // For type 0 this wraps to a huge index, which is not used because known is tested first.
        const size_t i = static_cast<size_t>(type - 1);
        EXPECT_EQ(orvel_sizemap_new(cad, type, any_function, nullptr) != nullptr, known && on_cad[i] == '1') << type;
        EXPECT_EQ(orvel_sizemap_new(mesh, type, any_function, nullptr) != nullptr, known && on_mesh[i] == '1') << type;
    }
    EXPECT_EQ(orvel_sizemap_new(mesh, 4, nullptr, nullptr), nullptr);
    EXPECT_EQ(orvel_sizemap_new(nullptr, 4, any_function, nullptr), nullptr);
    // Type 7 is accepted on both a CAD and a mesh, so only the context can be the reason for the
    // refusal.
    EXPECT_EQ(orvel_sizemap_new(context, 7, any_function, nullptr), nullptr);
}

TEST_F(maps_test, sizes_at_vertices_come_from_memory_or_a_function)
{
    const std::string file = testing::TempDir() + "core_maps.sol";
    const auto written = [&file](orvel_sizemap *map) {
        EXPECT_EQ(orvel_sizemap_write_sol(map, file.c_str()), 0);
        std::ostringstream text;
        // The temporary stream closes at the end of this statement, before the file is removed.
        text << std::ifstream(file).rdbuf();
        std::remove(file.c_str());
        return text.str();
    };
    double factor = 0.5, size = 9, metric[6] = {1, 2, 3, 4, 5, 6}, read[6] = {};
    ASSERT_EQ(orvel_mesh_set_vertex_count(mesh, 2), 0);
    orvel_sizemap *computed = orvel_sizemap_new(mesh, 4, any_function, &factor);
    orvel_sizemap *sizes = orvel_sizemap_new_in_memory(mesh, 4), *metrics = orvel_sizemap_new_in_memory(mesh, 8);
    EXPECT_EQ(orvel_sizemap_new_in_memory(mesh, 7), nullptr);
    // The maps must go on without this handle: the files written later still list two vertices.
    orvel_mesh_delete(mesh);

    // A computed map asks its function even for vertex 3 of a mesh with two: 3 * 0.5 = 1.5.
    EXPECT_EQ(orvel_sizemap_iso_mesh_vertex_get_size(computed, 3, &size), 0);
    EXPECT_EQ(size, 1.5);
    EXPECT_EQ(orvel_sizemap_iso_mesh_vertex_get_size(computed, 2, &size), 4);
    EXPECT_EQ(orvel_sizemap_iso_mesh_vertex_set_size(computed, 1, &size), -1);
    // Vertex 2 fails in the function, so 0 is written in place of 2 * 0.5 = 1, and writing still
    // succeeds.
    EXPECT_EQ(written(computed), "MeshVersionFormatted 2\nDimension 3\nSolAtVertices\n2\n1 1\n0.5\n0\nEnd\n");

    EXPECT_EQ(orvel_sizemap_iso_mesh_vertex_set_size(sizes, 2, &factor), 0);
    // Unlike a computed map, a stored one has a fixed range and refuses vertex 3.
    EXPECT_EQ(orvel_sizemap_iso_mesh_vertex_set_size(sizes, 3, &factor), -1);
    EXPECT_EQ(orvel_sizemap_aniso_mesh_vertex_set_metric(sizes, 1, metric), -1);
    EXPECT_EQ(orvel_sizemap_set_delete_function(sizes, [](void *) {}), -1);
    // Read as the mesher reads an input: by the function and its user data.
    orvel_any_fn function = nullptr;
    void *data = nullptr;
    ASSERT_EQ(orvel_sizemap_get_function(sizes, &function), 0);
    ASSERT_EQ(orvel_sizemap_get_user_data(sizes, &data), 0);
    // The pointer has to be cast back to its real type before the call. The 0.5 is the factor
    // stored above.
    EXPECT_EQ(reinterpret_cast<orvel_size_point_fn>(function)(2, &size, data), 0);
    EXPECT_EQ(size, 0.5);
    EXPECT_EQ(orvel_sizemap_iso_mesh_vertex_get_size(sizes, 1, &size), 0);
    // A vertex that was never set reads as 0; size held 0.5 before, so the 0 was really written.
    EXPECT_EQ(size, 0);
    EXPECT_EQ(orvel_sizemap_iso_mesh_vertex_get_size(sizes, 3, &size), -1);

    EXPECT_EQ(orvel_sizemap_aniso_mesh_vertex_set_metric(metrics, 1, metric), 0);
    EXPECT_EQ(orvel_sizemap_aniso_mesh_vertex_get_metric(metrics, 1, read), 0);
    EXPECT_TRUE(std::equal(metric, metric + 6, read));
    // A metric is marked by "1 3" where a size has "1 1", and its six numbers keep the order in
    // which they were given.
    EXPECT_EQ(written(metrics),
              "MeshVersionFormatted 2\nDimension 3\nSolAtVertices\n2\n1 3\n1 2 3 4 5 6\n0 0 0 0 0 0\nEnd\n");
}

TEST_F(maps_test, element_generation_map_keeps_its_function_and_frees_its_data)
{
    const orvel_element_generation_fn quadrangles = [](int32_t, int32_t *elements, void *) {
        *elements = 2;
        return 0;
    };
    const orvel_delete_fn count_up = [](void *data) { ++*static_cast<int *>(data); };
    // Both maps point to this one counter, so it shows how many deletions ran in total.
    int deleted = 0;
    orvel_element_generation_map *maps[2];
    for (auto &map : maps) {
        map = orvel_element_generation_map_new(cad, 2, quadrangles, &deleted);
        ASSERT_EQ(orvel_element_generation_map_set_delete_function(map, count_up), 0);
    }
    int32_t type = 0;
    void *data = nullptr;
    orvel_element_generation_fn function = nullptr;
    EXPECT_EQ(orvel_element_generation_map_get_type(maps[0], &type), 0);
    EXPECT_EQ(orvel_element_generation_map_get_user_data(maps[0], &data), 0);
    EXPECT_EQ(orvel_element_generation_map_get_function(maps[0], &function), 0);
    EXPECT_TRUE(type == 2 && data == &deleted && function == quadrangles);
    EXPECT_EQ(orvel_element_generation_map_new(cad, 0, quadrangles, nullptr), nullptr);
    orvel_element_generation_map_delete(maps[0]);
    EXPECT_EQ(deleted, 1);
    orvel_context_delete(context); // with the other one
    // The total is 2 and not 3: the map deleted by hand was not deleted again with the context.
    EXPECT_EQ(deleted, 2);
    // The destructor of the fixture deletes a context, so it needs a new one here.
    context = orvel_context_new();
}

TEST_F(maps_test, every_allocation_may_fail)
{
    ASSERT_EQ(orvel_mesh_set_vertex_count(mesh, 100), 0);
    every_allocation_fails_in_turn([&] {
        orvel_sizemap *stored = orvel_sizemap_new_in_memory(mesh, 8);
        orvel_sizemap *computed = orvel_sizemap_new(cad, 1, any_function, nullptr);
        // One failure is enough for -5, but both maps are deleted below, and either may be null
        // there.
        const int status = stored && computed ? 0 : -5;
        orvel_sizemap_delete(stored);
        orvel_sizemap_delete(computed);
        return status;
    });
}

// ---- Tag systems ----

using tags = std::vector<int32_t>;

static int32_t composite(orvel_tag_system *system, const tags &list)
{
    int32_t tag = 0;
    EXPECT_EQ(orvel_tag_system_get_composite_tag(system, list.data(), static_cast<int32_t>(list.size()), &tag), 0);
    return tag;
}

// Base tags are numbered from 1. An unknown tag has a count of 0 and gives an empty list.
static tags base_tags(orvel_tag_system *system, int32_t tag)
{
    int32_t count = 0;
    EXPECT_EQ(orvel_tag_system_get_base_tag_count(system, tag, &count), 0);
    tags list(static_cast<size_t>(count));
    for (int32_t i = 1; i <= count; i++)
        EXPECT_EQ(orvel_tag_system_get_base_tag(system, tag, i, &list[static_cast<size_t>(i - 1)]), 0);
    return list;
}

TEST(tag_system, numbers_sets_whatever_the_order)
{
    orvel_tag_system *system = orvel_tag_system_new(10);
    ASSERT_EQ(orvel_tag_system_add_base_tag(system, 20), 0);
    EXPECT_EQ(composite(system, {}), 0);
    // Zeros and repeats drop out, and a set of one tag is that tag itself, so no new number is
    // used.
    EXPECT_EQ(composite(system, {0, 5, 5}), 5);
    // A new set gets one more than the highest tag so far: 20 was added, so this becomes 21.
    EXPECT_EQ(composite(system, {7, 5}), 21);
    EXPECT_EQ(composite(system, {5, 0, 7, 5}), 21);
    // 21 stands for {5, 7}, so the set is {-3, 5, 7}. The next line names it by its base tags and
    // must get the same 22.
    EXPECT_EQ(composite(system, {21, -3}), 22);
    EXPECT_EQ(composite(system, {7, -3, 5}), 22);
    // 30 is new and above all numbers given so far, so the set gets 31.
    EXPECT_EQ(composite(system, {30, 5}), 31);
    EXPECT_EQ(base_tags(system, 22), (tags{-3, 5, 7}));
    EXPECT_EQ(base_tags(system, 30), tags{30});
    EXPECT_EQ(base_tags(system, 99), tags{});

    // No number follows the last one: sets get the highest that are free.
    EXPECT_EQ(composite(system, {INT32_MAX, 40}), INT32_MAX - 1);
    // INT32_MAX - 2 is now taken as a base tag and INT32_MAX - 1 by the set before, so INT32_MAX -
    // 3 is the highest left.
    EXPECT_EQ(composite(system, {INT32_MAX - 2, 40}), INT32_MAX - 3);
    EXPECT_EQ(composite(system, {40, INT32_MAX}), INT32_MAX - 1);
    EXPECT_EQ(base_tags(system, INT32_MAX - 3), (tags{40, INT32_MAX - 2}));
    orvel_tag_system_delete(system);
}

TEST(tag_system, agrees_with_plain_sets)
{
    std::mt19937 random(2);
    orvel_tag_system *system = orvel_tag_system_new(0);
    // The model is kept in both directions: numbers leads from a set to its tag, sets from a tag
    // to its set.
    std::map<std::set<int32_t>, int32_t> numbers;
    std::map<int32_t, std::set<int32_t>> sets;
    for (int32_t i = 1; i <= 12; i++) {
        ASSERT_EQ(orvel_tag_system_add_base_tag(system, i), 0);
        numbers[{i}] = i;
        sets[i] = {i};
    }
    for (int step = 0; step < 5000; step++) {
        if (step == 2500) { // a clone goes on where its source stood
            orvel_tag_system *clone = orvel_tag_system_clone(system);
            orvel_tag_system_delete(system);
            system = clone;
        }
        tags list(2 + random() % 2);
        std::set<int32_t> set;
        for (int32_t &tag : list) {
            // Tags run from 1 to sets.size() without gaps, so each number drawn already has a set,
            // be it a base tag or a composite.
            tag = 1 + static_cast<int32_t>(random() % sets.size());
            set.insert(sets[tag].begin(), sets[tag].end());
        }
        const int32_t next = static_cast<int32_t>(sets.size()) + 1;
        // A known set keeps its old number and next is dropped; otherwise next is stored. For {3,
        // 3} the set is {3}, and the answer is 3.
        const int32_t expected = numbers.try_emplace(set, next).first->second;
        sets[expected] = set;
        ASSERT_EQ(composite(system, list), expected);
        ASSERT_EQ(base_tags(system, expected), tags(set.begin(), set.end()));
    }
    orvel_tag_system_delete(system);
}

TEST(tag_system, every_allocation_may_fail)
{
    every_allocation_fails_in_turn([] {
        orvel_tag_system *system = orvel_tag_system_new(1);
        int status = system ? 0 : -5;
        for (int32_t i = 1; i <= 30 && status == 0; i++) {
            // Two tags are new in each turn and 200 is shared, so no set comes back and each call
            // has something to store.
            const int32_t list[3] = {i, 100 + i, 200};
            int32_t tag = 0, count = 0;
            status = orvel_tag_system_get_composite_tag(system, list, 3, &tag);
            if (status != 0) {
                // After a failure the new base tag must still be unknown, since a set stored by
                // halves would spoil later answers.
                EXPECT_EQ(orvel_tag_system_get_base_tag_count(system, 100 + i, &count), 0);
                EXPECT_EQ(count, 0); // nothing of it stayed
            }
        }
        // Cloning is tried only once all thirty sets are in, and the clone may be null when it is
        // deleted below.
        orvel_tag_system *clone = status == 0 ? orvel_tag_system_clone(system) : nullptr;
        if (status == 0 && !clone)
            status = -5;
        orvel_tag_system_delete(clone);
        orvel_tag_system_delete(system);
        return status;
    });
}
