// Plain attributes of CAD entities: defaults, what was set, missing objects; periodicities by id.
#include "orvel_core.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

using ints = std::vector<int32_t>;

// One row of a table: the setter and getter of an attribute with the value expected before
// anything is set, the value given and the value read back. The last two differ where the library
// turns a number into a flag, as with thread safety, where 3 comes back as 1.
template <class T, class V> struct attribute {
    const char *name;
    int (*set)(T *, V);
    int (*get)(T *, V *);
    V before, given, after;
};

// Runs one table on one entity. The default is read first, so a row holds only while nothing has
// changed that attribute earlier in the test. Afterwards a missing entity or a missing place for
// the result must give -1.
template <class T, class V> static void check(T *entity, const std::vector<attribute<T, V>> &list)
{
    for (const auto &a : list) {
        // 77 is no default or result in these tables, so a getter that returns 0 without writing
        // is caught.
        V value = 77;
        EXPECT_EQ(a.get(entity, &value), 0) << a.name;
        EXPECT_EQ(value, a.before) << a.name;
        EXPECT_EQ(a.set(entity, a.given), 0) << a.name;
        EXPECT_EQ(a.get(entity, &value), 0) << a.name;
        EXPECT_EQ(value, a.after) << a.name;
        EXPECT_EQ(a.set(nullptr, a.given), -1) << a.name;
        EXPECT_EQ(a.get(nullptr, &value), -1) << a.name;
        EXPECT_EQ(a.get(entity, nullptr), -1) << a.name;
    }
}

// Members are made in the order they are declared, and the later ones use the earlier: cad needs
// context, the edge and the wire need uv and xyz. Moving a line up can hand over something not yet
// made.
struct cad_attributes : testing::Test {
    orvel_context *context = orvel_context_new();
    orvel_cad *cad = orvel_cad_new(context);
    orvel_cad_face *face = orvel_cad_face_new(cad, 5, nullptr, nullptr);
    // Two points in the plane and the four corners of a unit square in space. Tests also pass
    // parts of them, such as xyz + 3 for the second corner, and the edge and the wire read two
    // points.
    const double uv[4] = {0, 0, 1, 0}, xyz[12] = {0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0};
    orvel_cad_edge *edge = orvel_cad_edge_new_newton1(face, -6, 2, uv, xyz);
    orvel_cad_wire *wire = orvel_cad_wire_new_newton1(cad, 7, 2, xyz);
    orvel_cad_point *point = orvel_cad_point_new(face, 8, uv);

    ~cad_attributes() override
    {
        // The reverse of the order of creation: the cad was made in the context. Face, edge, wire
        // and point are not deleted here one by one.
        orvel_cad_delete(cad);
        orvel_context_delete(context);
    }
};

TEST_F(cad_attributes, single_values)
{
    // The template arguments are written out because the compiler cannot deduce them from a braced
    // list.
    check<orvel_cad, int32_t>(cad, {{"safe", orvel_cad_set_thread_safety, orvel_cad_get_thread_safety, 0, 3, 1}});
    // The id starts as the 5 given at creation and may be negative later. Orientation starts at 1
    // for a face but at 0 for an edge, and "from tessellation" is a flag: 2 is read back as 1.
    check<orvel_cad_face, int32_t>(
        face,
        {{"id", orvel_cad_face_set_id, orvel_cad_face_get_id, 5, -9, -9},
         {"tag", orvel_cad_face_set_tag, orvel_cad_face_get_tag, 0, 4, 4},
         {"orientation", orvel_cad_face_set_orientation, orvel_cad_face_get_orientation, 1, -1, -1},
         {"from tessellation", orvel_cad_face_set_from_tesselation, orvel_cad_face_get_from_tesselation, 0, 2, 1}});
    // 4000000000 does not fit into a signed 32-bit number, whose limit is 2147483647, so a uid
    // that passed through one on its way would come back changed.
    check<orvel_cad_face, uint32_t>(
        face, {{"uid", orvel_cad_face_set_uid, orvel_cad_face_get_uid, 0, 4000000000u, 4000000000u}});
    check<orvel_cad_edge, int32_t>(
        edge,
        {{"id", orvel_cad_edge_set_id, orvel_cad_edge_get_id, -6, 2, 2},
         {"sid", orvel_cad_edge_set_sid, orvel_cad_edge_get_sid, 0, 3, 3},
         {"lsid", orvel_cad_edge_set_lsid, orvel_cad_edge_get_lsid, 0, 4, 4},
         {"tag", orvel_cad_edge_set_tag, orvel_cad_edge_get_tag, 0, 5, 5},
         {"wdef", orvel_cad_edge_set_wdef, orvel_cad_edge_get_wdef, 0, 1, 1},
         {"degenerated", orvel_cad_edge_set_degenerated, orvel_cad_edge_get_degenerated, 0, 1, 1},
         {"orientation", orvel_cad_edge_set_orientation, orvel_cad_edge_get_orientation, 0, -1, -1},
         {"coorientation", orvel_cad_edge_set_coorientation, orvel_cad_edge_get_coorientation, 0, 1, 1},
         {"from tessellation", orvel_cad_edge_set_from_tesselation, orvel_cad_edge_get_from_tesselation, 0, 1, 1}});
    check<orvel_cad_edge, uint32_t>(edge, {{"uid", orvel_cad_edge_set_uid, orvel_cad_edge_get_uid, 0, 6, 6}});
    check<orvel_cad_wire, int32_t>(wire, {{"id", orvel_cad_wire_set_id, orvel_cad_wire_get_id, 7, 2, 2},
                                          {"sid", orvel_cad_wire_set_sid, orvel_cad_wire_get_sid, 0, 3, 3},
                                          {"tag", orvel_cad_wire_set_tag, orvel_cad_wire_get_tag, 0, 5, 5},
                                          {"from tessellation", orvel_cad_wire_set_from_tesselation,
                                           orvel_cad_wire_get_from_tesselation, 0, 1, 1}});
    check<orvel_cad_wire, uint32_t>(wire, {{"uid", orvel_cad_wire_set_uid, orvel_cad_wire_get_uid, 0, 6, 6}});
    check<orvel_cad_point, int32_t>(
        point, {{"tag", orvel_cad_point_set_tag, orvel_cad_point_get_tag, 0, 5, 5},
                {"corner", orvel_cad_point_set_corner_property, orvel_cad_point_get_corner_property, 0, 1, 1},
                {"vertex", orvel_cad_point_set_discrete_definition, orvel_cad_point_get_discrete_definition, 0, 9, 9}});
    // Values outside the allowed set are refused, not rounded: a face does not take 0, nor an edge
    // 2, although an edge whose orientation was never set reads 0.
    EXPECT_EQ(orvel_cad_face_set_orientation(face, 0), -1);
    EXPECT_EQ(orvel_cad_edge_set_orientation(edge, 2), -1);
}

// A row for attributes that come as two values, one for each end. With flags set the two are
// yes-or-no properties and come back as 0 or 1; otherwise the numbers are kept as given.
template <class T> struct end_pair {
    const char *name;
    int (*set)(T *, int32_t, int32_t);
    int (*get)(T *, int32_t *, int32_t *);
    bool flags;
};

// Both ends start at 0. Then 2 and 3 are set: numbers come back unchanged, flags as 0 and 1, which
// is what keeping the lowest bit gives. A flag here is thus not simply "anything but 0", or both
// would read 1.
template <class T> static void check_pairs(T *entity, const std::vector<end_pair<T>> &list)
{
    for (const auto &p : list) {
        int32_t first = 77, last = 77;
        EXPECT_EQ(p.get(entity, &first, &last), 0) << p.name;
        EXPECT_EQ(ints({first, last}), ints({0, 0})) << p.name;
        EXPECT_EQ(p.set(entity, 2, 3), 0) << p.name;
        // Each end is asked for alone with null for the other, so a getter must look at each
        // pointer before it writes.
        EXPECT_EQ(p.get(entity, &first, nullptr), 0) << p.name;
        EXPECT_EQ(p.get(entity, nullptr, &last), 0) << p.name;
        EXPECT_EQ(ints({first, last}), p.flags ? ints({0, 1}) : ints({2, 3})) << p.name;
    }
}

TEST_F(cad_attributes, ends)
{
    check_pairs<orvel_cad_edge>(
        edge, {{"points", orvel_cad_edge_set_extremities, orvel_cad_edge_get_extremities, false},
               {"uv", orvel_cad_edge_set_uv_extremities, orvel_cad_edge_get_uv_extremities, false},
               {"tags", orvel_cad_edge_set_extremities_tag, orvel_cad_edge_get_extremities_tag, false},
               {"required", orvel_cad_edge_set_extremities_required_property,
                orvel_cad_edge_get_extremities_required_property, true},
               {"corner", orvel_cad_edge_set_extremities_corner_property,
                orvel_cad_edge_get_extremities_corner_property, true},
               {"artificial", orvel_cad_edge_set_extremities_artificial_property,
                orvel_cad_edge_get_extremities_artificial_property, true}});
    check_pairs<orvel_cad_wire>(
        wire, {{"points", orvel_cad_wire_set_extremities, orvel_cad_wire_get_extremities, false},
               {"tags", orvel_cad_wire_set_extremities_tag, orvel_cad_wire_get_extremities_tag, false},
               {"artificial", orvel_cad_wire_set_extremities_artificial_property,
                orvel_cad_wire_get_extremities_artificial_property, true}});
}

TEST_F(cad_attributes, properties_are_single_flags)
{
    int32_t present = 7;
    EXPECT_EQ(orvel_cad_edge_set_property(edge, 2), 0);
    EXPECT_EQ(orvel_cad_edge_set_property(edge, 64), 0);
    // Two properties are set by separate calls and one is taken back. The other has to stay, so
    // setting must add to what is there and unsetting must clear no more than its own bit.
    EXPECT_EQ(orvel_cad_edge_unset_property(edge, 2), 0);
    EXPECT_EQ(orvel_cad_edge_query_property(edge, 64, &present), 0);
    EXPECT_EQ(present, 1);
    EXPECT_EQ(orvel_cad_edge_query_property(edge, 2, &present), 0);
    EXPECT_EQ(present, 0);
    // 6 is 4 + 2, two properties at once, and 0 is none. A call takes exactly one bit, so both are
    // refused.
    EXPECT_EQ(orvel_cad_edge_set_property(edge, 6), -1);
    EXPECT_EQ(orvel_cad_edge_set_property(edge, 0), -1);
    EXPECT_EQ(orvel_cad_face_set_property(face, 4), 0);
    EXPECT_EQ(orvel_cad_face_query_property(face, 4, &present), 0);
    EXPECT_EQ(present, 1);
}

TEST_F(cad_attributes, original_ids_start_with_the_creation_id)
{
    orvel_cad_face_set_id(face, 50);
    orvel_cad_face_add_original_id(face, 5);
    // The copy is taken between the addition and the reset. It keeps its own list of two, while
    // the face it came from is left with none, so the list must not be shared.
    orvel_cad_face *copy = orvel_cad_face_new_copy(face);
    orvel_cad_face_reset_original_id(face);
    int32_t count = 7, id = 0;
    EXPECT_EQ(orvel_cad_face_get_original_id_count(face, &count), 0);
    EXPECT_EQ(count, 0);
    // Positions count from 1, and on an empty list even the first is an error and not a 0 with
    // success.
    EXPECT_EQ(orvel_cad_face_get_original_id(face, 1, &id), -1);
    EXPECT_EQ(orvel_cad_face_get_original_id_count(copy, &count), 0);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(orvel_cad_face_get_original_id(copy, 2, &id), 0);
    EXPECT_EQ(id, 5);
    orvel_cad_face_delete(copy);
}

TEST_F(cad_attributes, ranges_and_periods)
{
    double u[2], v[2], period[2], uv_out[2];
    int32_t flag = 7, periodic[2];
    EXPECT_EQ(orvel_cad_face_get_surface_parametric_range(face, u, v), 0);
    // A face without a range has one that is infinite on both sides, so callers can compare with
    // it without asking first whether it exists.
    EXPECT_EQ(u[0], -INFINITY);
    EXPECT_EQ(v[1], INFINITY);
    const double range_u[2] = {1, 7}, range_v[2] = {-1, 1};
    EXPECT_EQ(orvel_cad_face_set_surface_parametric_range(face, range_u, range_v), 0);
    // Periodic in u with 6 and not periodic in v. The 5 given for v has no meaning then and is
    // read back as 0.
    EXPECT_EQ(orvel_cad_face_set_surface_periodicity(face, 1, 0, 6, 5), 0);
    // A period must be positive and finite in a direction that is periodic. The refused calls must
    // also leave the earlier setting alone, as the values read next show.
    for (const double none : {0.0, -1.0, static_cast<double>(NAN), static_cast<double>(INFINITY)})
        EXPECT_EQ(orvel_cad_face_set_surface_periodicity(face, 0, 1, 0, none), -1);
    EXPECT_EQ(orvel_cad_face_get_surface_periodicity(face, &periodic[0], &periodic[1], &period[0], &period[1]), 0);
    EXPECT_EQ(ints({periodic[0], periodic[1]}), ints({1, 0}));
    EXPECT_EQ(period[1], 0);
    EXPECT_EQ(orvel_cad_face_has_surface_periodicity(face, &flag), 0);
    EXPECT_EQ(flag, 1);

    // The u range is 1 to 7 with period 6, so 20 - 3 * 6 = 2 and -10 + 2 * 6 = 2. In v, without a
    // period, the value is cut off at the ends: 3 becomes 1 and -7 becomes -1. The upper end, 7,
    // stays and is not folded to 1.
    const double points[][4] = {{20, 0, 2, 0}, {-10, 3, 2, 1}, {1, -7, 1, -1}, {7, 1, 7, 1}}; // in, out
    for (const auto &p : points) {
        // The check changes the point in place, so it works on a copy of the row's first two
        // numbers.
        std::copy_n(p, 2, uv_out);
        EXPECT_EQ(orvel_cad_face_check_point_parametric_range(face, uv_out, 0), 0);
        EXPECT_DOUBLE_EQ(uv_out[0], p[2]);
        EXPECT_DOUBLE_EQ(uv_out[1], p[3]);
    }
    EXPECT_EQ(orvel_cad_face_check_point_parametric_range(face, uv_out, 1), -1);
    // Null for both directions takes the range away again; the question below then answers 0.
    EXPECT_EQ(orvel_cad_face_set_surface_parametric_range(face, nullptr, nullptr), 0);
    EXPECT_EQ(orvel_cad_face_has_surface_parametric_range(face, &flag), 0);
    EXPECT_EQ(flag, 0);
}

TEST_F(cad_attributes, a_vertex_id_has_one_vertex)
{
    std::vector<orvel_cad_vertex *> made;
    // Six hundred ids from -300000 to 299000, negative ones and zero included and with wide gaps,
    // so neither a small table nor an index equal to the id would do.
    for (int32_t id = -300; id < 300; id++)
        made.push_back(orvel_cad_vertex_new(cad, 1000 * id, xyz));
    // Position 305 holds id 5 * 1000. Asking for a new vertex with a known id gives the old object
    // back but moves it: its x, read below, is now the 1 of the second corner.
    EXPECT_EQ(orvel_cad_vertex_new(cad, 5000, xyz + 3), made[305]);
    orvel_cad_vertex *found = nullptr;
    for (int32_t id = -300; id < 300; id++) {
        EXPECT_EQ(orvel_cad_get_vertex(cad, 1000 * id, &found), 0);
        EXPECT_EQ(found, made[static_cast<size_t>(id + 300)]);
    }
    double at[3];
    EXPECT_EQ(orvel_cad_vertex_get_coordinates(made[305], at), 0);
    EXPECT_EQ(at[0], 1);
    // An id that nobody has is not an error. The call returns 0 and the answer is null, so callers
    // have to look at the pointer.
    EXPECT_EQ(orvel_cad_get_vertex(cad, 1, &found), 0);
    EXPECT_EQ(found, nullptr);
}

TEST_F(cad_attributes, polygonal_faces)
{
    // Five corners are too many, and xyz holds just four points, so the count has to be refused
    // before the points are read.
    EXPECT_EQ(orvel_cad_polygonal_face_new(cad, 1, 5, xyz), nullptr);
    orvel_cad_polygonal_face *triangle = orvel_cad_polygonal_face_new(cad, 1, 3, xyz), *found = nullptr;
    const int32_t ids[4] = {4, 5, 6, 7};
    // The 99 guards the end: for a triangle the getter may write three numbers and must leave the
    // fourth untouched.
    int32_t out[4] = {0, 0, 0, 99}, count = 0;
    EXPECT_EQ(orvel_cad_polygonal_face_set_edges_ids(triangle, ids), 0);
    EXPECT_EQ(orvel_cad_polygonal_face_get_edges_ids(triangle, out), 0);
    EXPECT_EQ(ints(out, out + 4), ints({4, 5, 6, 99}));
    EXPECT_EQ(orvel_cad_get_polygonal_face(cad, 1, &found), 0);
    EXPECT_EQ(found, triangle);
    EXPECT_EQ(orvel_cad_get_face_count(cad, &count), 0);
    // The one face is that of the fixture. Polygonal faces are kept apart and do not enter this
    // count, even with an id of their own.
    EXPECT_EQ(count, 1);
}

TEST_F(cad_attributes, places_that_are_no_numbers_are_refused)
{
    for (const double bad : {NAN, INFINITY}) {
        // The bad value is the y of the third point, so p + 6 starts at that point and serves both
        // as a place in space and as a uv pair. In the straight line it is the z of the second
        // point.
        const double p[12] = {0, 0, 0, 1, 0, 0, 1, bad, 0, 0, 1, 0}, straight[6] = {0, 0, 0, 1, 0, bad};
        EXPECT_EQ(orvel_cad_vertex_new(cad, 1, p + 6), nullptr);
        EXPECT_EQ(orvel_cad_polygonal_face_new(cad, 1, 4, p), nullptr);
        EXPECT_EQ(orvel_cad_point_new(face, 1, p + 6), nullptr);
        EXPECT_EQ(orvel_cad_edge_new_newton1(face, 1, 2, uv, straight), nullptr);
        EXPECT_EQ(orvel_cad_wire_new_newton1(cad, 1, 2, straight), nullptr);
    }
    orvel_cad_vertex *vertex = nullptr;
    // A refused vertex must not leave its id behind: looking for 1 afterwards finds nothing.
    EXPECT_EQ(orvel_cad_get_vertex(cad, 1, &vertex), 0);
    EXPECT_EQ(vertex, nullptr);
}

TEST_F(cad_attributes, lists_keep_their_order_when_entities_go)
{
    std::vector<orvel_cad_edge *> edges{edge};
    for (int32_t id = 1; id < 9; id++)
        edges.push_back(orvel_cad_edge_new_newton1(face, id, 2, uv, xyz));
    // Takes out the last, the first and then a middle one of the nine, and does the same in the
    // test's own list. Filling a gap with the last entry would be quick but would break the order
    // compared below.
    for (const size_t i : {8u, 0u, 4u}) {
        orvel_cad_edge_delete(edges[i]);
        edges.erase(edges.begin() + static_cast<long>(i));
    }
    edges.push_back(orvel_cad_edge_new_newton1(face, 9, 2, uv, xyz));
    int32_t count = 0;
    EXPECT_EQ(orvel_cad_face_get_edge_count(face, &count), 0);
    ASSERT_EQ(count, static_cast<int32_t>(edges.size()));
    for (int32_t i = 1; i <= count; i++) {
        orvel_cad_edge *found = nullptr;
        EXPECT_EQ(orvel_cad_face_get_edge(face, i, &found), 0);
        EXPECT_EQ(found, edges[static_cast<size_t>(i - 1)]);
    }
    // Positions run from 1 to count, so one more is an error. The fixture's edge was deleted above
    // as the first of the list; here the member is just a place for the result.
    EXPECT_EQ(orvel_cad_face_get_edge(face, count + 1, &edge), -1);
}

// Gives the index-th partner of an edge as four numbers, own face first. A failing call gives an
// empty list, so "there is no such partner" can be compared like any other answer.
static ints edge_partner(orvel_cad *cad, int32_t id, int32_t index)
{
    int32_t face = 0, other_face = 0, other = 0, orientation = 0;
    if (orvel_cad_get_edge_id_periodicity(cad, id, index, &face, &other_face, &other, &orientation) != 0)
        return {};
    return {face, other_face, other, orientation};
}

TEST_F(cad_attributes, pairs_are_read_from_both_sides_own_side_first)
{
    // Both rounds declare the same pairs. If a repetition were stored, edge 10 would have four
    // partners instead of the two counted below.
    for (int i = 0; i < 2; i++) { // the second time adds nothing
        EXPECT_EQ(orvel_cad_add_edge_periodicity(cad, 1, 10, 2, 20, -1), 0);
        EXPECT_EQ(orvel_cad_add_edge_periodicity(cad, 3, 30, 1, 10, 1), 0);
        EXPECT_EQ(orvel_cad_add_point_periodicity(cad, 10, 4, 20, 5), 0);
        EXPECT_EQ(orvel_cad_add_face_periodicity(cad, 1, 2), 0);
    }
    int32_t count = 7, edge1 = 0, edge2 = 0, partner = 0;
    EXPECT_EQ(orvel_cad_get_edge_id_periodicity_count(cad, 10, &count), 0);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(edge_partner(cad, 10, 1), ints({1, 2, 20, -1}));
    // This pair was declared with edge 30 first and 10 second. Asked from 10, the sides are
    // exchanged, so the face of the edge asked for comes first: 1, then 3 and 30.
    EXPECT_EQ(edge_partner(cad, 10, 2), ints({1, 3, 30, 1}));
    // The same pair as the first one, seen from edge 20: faces 2 and 1 change places, and the
    // orientation of -1 holds in both directions.
    EXPECT_EQ(edge_partner(cad, 20, 1), ints({2, 1, 10, -1}));
    EXPECT_EQ(edge_partner(cad, 20, 2), ints({}));
    EXPECT_EQ(orvel_cad_get_point_id_periodicity(cad, 5, 1, &edge1, &edge2, &partner), 0);
    // Point 4 on edge 10 was paired with point 5 on edge 20. Asked from 5, its own edge 20 leads,
    // then edge 10 and partner 4.
    EXPECT_EQ(ints({edge1, edge2, partner}), ints({20, 10, 4}));
    EXPECT_EQ(orvel_cad_get_face_id_periodicity(cad, 2, 1, &partner), 0);
    EXPECT_EQ(partner, 1);
    // A face without partners has a count of 0 and no error, so the count can be asked for any id.
    EXPECT_EQ(orvel_cad_get_face_id_periodicity_count(cad, 9, &count), 0);
    EXPECT_EQ(count, 0);
}

static int shift(const double in[3], double out[3], void *)
{
    out[0] = in[0] + 1, out[1] = in[1], out[2] = in[2];
    return 0;
}

TEST_F(cad_attributes, declared_groups_fit_the_generic_buffer)
{
    // A group far larger than the other, and one with the same id twice. Both must come back
    // exactly as given, without sorting and without dropping the repetition.
    ints many(1000), few{3, 3};
    for (size_t i = 0; i < many.size(); i++)
        many[i] = static_cast<int32_t>(i);
    EXPECT_EQ(orvel_cad_add_face_multiple_periodicity_with_transformation_function(cad, few.data(), 2, many.data(),
                                                                                   1000, shift, cad),
              0);
    EXPECT_EQ(orvel_cad_add_edge_multiple_periodicity_with_transformation_function(cad, few.data(), 2, few.data(), 1,
                                                                                   nullptr, nullptr),
              0);
    // The getter below is told no size, so the buffers themselves have to be large enough for the
    // longest group, here 1000 ids. They are taken after the groups are declared and go back
    // through the matching free call.
    int32_t *ids1 = static_cast<int32_t *>(orvel_cad_calloc_generic_buffer(cad));
    int32_t *ids2 = static_cast<int32_t *>(orvel_cad_calloc_generic_buffer(cad));
    int32_t count1 = 0, count2 = 0;
    orvel_cad_transformation_fn fn = nullptr;
    void *data = nullptr;
    EXPECT_EQ(orvel_cad_get_face_multiple_periodicity(cad, 1, ids1, &count1, ids2, &count2, &fn, &data), 0);
    EXPECT_EQ(ints(ids1, ids1 + count1), few);
    EXPECT_EQ(ints(ids2, ids2 + count2), many);
    // The function and its data are handed back as the same pointers. The edge group above was
    // declared with neither, which is allowed.
    EXPECT_EQ(fn, shift);
    EXPECT_EQ(data, cad);
    EXPECT_EQ(orvel_cad_get_edge_multiple_periodicity_count(cad, &count1), 0);
    EXPECT_EQ(count1, 1);
    // Groups are counted from 1 and there is one of edges, so 2 is an error.
    EXPECT_EQ(orvel_cad_get_edge_multiple_periodicity(cad, 2, ids1, &count1, ids2, &count2, &fn, &data), -1);
    orvel_cad_free_generic_buffer(ids1);
    orvel_cad_free_generic_buffer(ids2);
}

TEST_F(cad_attributes, discrete_definitions)
{
    // uv_mesh starts as the mesh and not as null, so the null expected later proves that the
    // getter wrote it.
    orvel_mesh *mesh = orvel_mesh_new_in_memory(context), *uv_mesh = mesh, *found = nullptr;
    int32_t flag = 7, count = 0;
    const int32_t vertices[3] = {4, 2, 9}, *read = nullptr;
    double xyz_out[3];
    EXPECT_EQ(orvel_cad_has_discrete_definition(cad, &flag), 0);
    EXPECT_EQ(flag, 0);
    EXPECT_EQ(orvel_cad_face_get_discrete_definition(face, &uv_mesh, &found), -1);
    // The mesh in the plane may be left out. The one in space is enough to make the face discrete,
    // and with it the whole cad.
    EXPECT_EQ(orvel_cad_face_set_discrete_definition(face, nullptr, mesh), 0);
    EXPECT_EQ(orvel_cad_face_get_discrete_definition(face, &uv_mesh, &found), 0);
    EXPECT_EQ(uv_mesh, nullptr);
    EXPECT_EQ(found, mesh);
    EXPECT_EQ(orvel_cad_has_discrete_definition(cad, &flag), 0);
    EXPECT_EQ(flag, 1);
    // A mesh gives a face its shape but no surface function, and this face was made without one,
    // so evaluation still fails.
    EXPECT_EQ(orvel_cad_face_surface(face, uv, xyz_out, nullptr, nullptr, nullptr, nullptr, nullptr), -1);

    orvel_cad_edge *side = orvel_cad_edge_new(face, 1, 0, 1, nullptr, nullptr);
    // One vertex makes no line, so the shortest list is refused. The three that follow are kept in
    // their order, 4, 2, 9.
    EXPECT_EQ(orvel_cad_edge_set_discrete_definition(side, 1, vertices), -1);
    EXPECT_EQ(orvel_cad_edge_set_discrete_definition(side, 3, vertices), 0);
    EXPECT_EQ(orvel_cad_edge_get_discrete_definition(side, &count, &read), 0);
    EXPECT_EQ(ints(read, read + count), ints({4, 2, 9}));
    EXPECT_EQ(orvel_cad_edge_curve(side, 0.5, xyz_out, nullptr, nullptr), -1);

    orvel_cad_wire *line = orvel_cad_wire_new(cad, 1, 0, 1, nullptr, nullptr);
    EXPECT_EQ(orvel_cad_wire_set_discrete_definition(line, mesh), 0);
    EXPECT_EQ(orvel_cad_wire_curve(line, 0.5, xyz_out, nullptr, nullptr), -1);
    // The same holds for edges and wires: a discrete definition gives neither a curve to evaluate
    // nor support vertices to read.
    EXPECT_EQ(orvel_cad_wire_get_support_vertices(line, &count, nullptr, nullptr), -1);
}
