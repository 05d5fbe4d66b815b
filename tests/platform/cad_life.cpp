// How long CAD entities live: sources, user data, copies attached to the CAD they come from, exhausted memory.
#include "support/allocation.h"

#include <cmath>
#include <random>
#include <vector>

// User data that counts its copies; `alive` is the first member of every copy.
struct counted {
    // Copies made from one another share a single outside counter, so that counter must outlive
    // them; here it is the fixture's int.
    int *alive;
};

// Counts before handing out the block, so a copy is in the count from its birth until
// delete_counted takes it out.
static counted *make_counted(int &alive)
{
    alive++;
    return new counted{&alive};
}

// Dereferences the counter and passes it on by reference, so the new copy points at the same int
// as its source and both show up in one total.
static void *clone_counted(void *data)
{
    return make_counted(*static_cast<counted *>(data)->alive);
}

static void delete_counted(void *data)
{
    counted *c = static_cast<counted *>(data);
    // The counter is reached through c, so it has to go down before c is freed.
    --*c->alive;
    delete c;
}

// Maps (u, v) to (u, v, 0). The check reads the counter through the user data, so evaluating a
// face whose data was already freed touches freed memory, and a counter at 0 gives -1. Null data
// skips the check, which lets a face do without user data.
static int plane(const double uv[2], double xyz[3], double *, double *, double *, double *, double *, void *data)
{
    if (data && *static_cast<counted *>(data)->alive < 1)
        return -1;
    xyz[0] = uv[0], xyz[1] = uv[1], xyz[2] = 0;
    return 0;
}

// The data goes in with the face, but the two functions are set afterwards. From then on, deleting
// the face lowers the count and cloning it raises the count.
static orvel_cad_face *counted_face(orvel_cad *cad, int &alive)
{
    orvel_cad_face *face = orvel_cad_face_new(cad, 1, plane, make_counted(alive));
    orvel_cad_face_set_delete_function(face, delete_counted);
    orvel_cad_face_set_clone_function(face, clone_counted);
    return face;
}

// The uv and xyz points agree under plane: a length of 1 gives uv (0,0) to (1,0) and xyz (0,0,0)
// to (1,0,0). The edge belongs to the face, so a caller may drop the returned pointer.
static orvel_cad_edge *line(orvel_cad_face *face, double length)
{
    const double uv[4] = {0, 0, length, 0}, xyz[6] = {0, 0, 0, length, 0, 0};
    return orvel_cad_edge_new_newton1(face, 1, 2, uv, xyz);
}

// GoogleTest builds a new fixture for each test, so alive starts at 0. The destructor runs after
// the test body, so the context goes after the CADs that the body deletes.
struct cad_life : testing::Test {
    orvel_context *context = orvel_context_new();
    int alive = 0;

    ~cad_life() override { orvel_context_delete(context); }
};

TEST_F(cad_life, user_data_goes_with_the_last_face_that_uses_it)
{
    orvel_cad *cad = orvel_cad_new(context), *other = orvel_cad_new(context);
    orvel_cad_face *face = counted_face(cad, alive);
    orvel_cad_face *clone = orvel_cad_face_clone(face);
    orvel_cad_face *copy = orvel_cad_face_new_copy(clone);
    // The face counts 1 and the clone gets its own data through clone_counted, which makes 2. The
    // copy of the clone adds none.
    EXPECT_EQ(alive, 2);
    EXPECT_EQ(orvel_cad_face_attach(copy, other), 0);
    // A face that already sits in one CAD is refused by another.
    EXPECT_EQ(orvel_cad_face_attach(copy, cad), -1);
    orvel_cad_delete(cad);
    // The clone still needs the source face, so deleting the CAD frees neither set of data.
    EXPECT_EQ(alive, 2);
    orvel_cad_face_delete(clone);
    EXPECT_EQ(alive, 2); // the copy still comes from it
    orvel_cad_delete(other);
    // The copy was the last user: it releases the clone, and the clone releases the first face, so
    // the count falls from 2 to 0 in one call.
    EXPECT_EQ(alive, 0);

    cad = orvel_cad_new(context);
    face = counted_face(cad, alive);
    orvel_cad_face_delete(face); // alone: at once, though its CAD lives on
    EXPECT_EQ(alive, 0);
    face = counted_face(cad, alive);
    // Without a delete function the data stays with the caller. The pointer is fetched while the
    // face still exists, and the test frees it by hand once the CAD is gone.
    orvel_cad_face_set_delete_function(face, nullptr);
    void *data = nullptr;
    orvel_cad_face_get_surf(face, nullptr, &data);
    orvel_cad_delete(cad);
    EXPECT_EQ(alive, 1);
    delete_counted(data);
}

TEST_F(cad_life, a_cad_is_not_kept_by_copies_of_its_own_entities)
{
    orvel_cad *cad = orvel_cad_new(context), *other = orvel_cad_new(context);
    orvel_cad_face *face = counted_face(cad, alive);
    orvel_cad_face *clone = orvel_cad_face_clone(face);
    // This copy closes a loop inside one CAD: cad holds the copy, which comes from the clone,
    // which comes from a face of cad.
    orvel_cad_face_attach(orvel_cad_face_new_copy(clone), cad);
    // And around two CADs: other uses cad, and cad uses other.
    orvel_cad_face *there = orvel_cad_face_new_copy(face);
    orvel_cad_face_attach(there, other);
    orvel_cad_face_attach(orvel_cad_face_new_copy(there), cad);
    EXPECT_EQ(alive, 4);
    orvel_cad_delete(cad);
    orvel_cad_delete(other);
    EXPECT_EQ(alive, 4);
    // With both CADs deleted, the clone is the last thing held from outside. Letting it go must
    // release the loops too, which counting references alone would not do.
    orvel_cad_face_delete(clone);
    EXPECT_EQ(alive, 0);
}

TEST_F(cad_life, a_clone_lists_the_edges_that_its_source_had)
{
    orvel_cad *cad = orvel_cad_new(context);
    orvel_cad_face *face = counted_face(cad, alive), *clone, *found = nullptr;
    orvel_cad_edge *edge = line(face, 1), *read = nullptr;
    clone = orvel_cad_face_clone(face);
    // The edge is deleted, and then its CAD, yet the clone still lists it. The checks compare
    // pointers, so the clone must give back the very same edge, still on its source face, and not
    // a duplicate.
    orvel_cad_edge_delete(edge);
    orvel_cad_delete(cad);
    EXPECT_EQ(orvel_cad_face_get_edge(clone, 1, &read), 0);
    EXPECT_EQ(read, edge);
    EXPECT_EQ(orvel_cad_edge_get_face(read, &found), 0);
    EXPECT_EQ(found, face);
    orvel_cad_face_delete(clone);
    EXPECT_EQ(alive, 0);
}

TEST_F(cad_life, a_discretisation_is_found_through_copies_and_keeps_its_edge)
{
    orvel_cad *cad = orvel_cad_new(context);
    orvel_cad_face *face = counted_face(cad, alive);
    orvel_cad_edge *edge = line(face, 1);
    orvel_dcad *dcad = orvel_dcad_new(cad);
    orvel_dcad_edge_discretization *made = nullptr, *found = nullptr;
    EXPECT_EQ(orvel_dcad_get_edge_discretization(dcad, edge, &made), 0);
    EXPECT_EQ(orvel_dcad_edge_discretization_set_vertex_count(made, 2), 0);
    const double scale[2] = {2, 2}, offset[2] = {0, 1};
    orvel_cad_face *moved = orvel_cad_face_new_pafftrans(context, face, 2, scale, offset);
    orvel_cad_edge *copy = orvel_cad_edge_new_afftrans(moved, edge, 2, scale, offset);
    orvel_cad_edge *clone = orvel_cad_edge_clone(copy);
    // The query starts two steps away from the edge that was discretised: clone leads to copy, and
    // copy to edge, where made is found.
    EXPECT_EQ(orvel_dcad_query_edge_discretization(dcad, clone, &found), 0);
    EXPECT_EQ(found, made);
    orvel_cad_edge_delete(copy);
    orvel_cad_edge_delete(clone);
    orvel_cad_face_delete(moved);
    orvel_cad_delete(cad);
    // Only face carries counted data, so the count is 1. The discretisation holds the edge, the
    // edge needs its face, and so the data survives the CAD until dcad is deleted.
    EXPECT_EQ(alive, 1);
    orvel_dcad_delete(dcad);
    EXPECT_EQ(alive, 0);
}

// Makes, derives, attaches and deletes at random, and walks back to the sources all the time: the address sanitizer
// sees what went too early, the counter what stayed too long.
TEST_F(cad_life, random_webs_of_entities)
{
    for (unsigned seed = 0; seed < 200; seed++) {
        // One generator per seed drives the whole web, so a failing seed can be run again by
        // itself.
        std::mt19937 random(seed);
        // Gives 0 to n - 1. n must not be 0, so callers test for an empty list first.
        const auto pick = [&](size_t n) { return static_cast<size_t>(random() % n); };
        std::vector<orvel_cad *> cads{orvel_cad_new(context)};
        std::vector<orvel_cad_face *> faces; // unattached
        std::vector<orvel_cad_edge *> edges;
        // Removes the entity from the list before the caller attaches or deletes it, so the test
        // never deletes through a pointer it has given away.
        const auto take = [&](auto &list) {
            const size_t i = pick(list.size());
            auto *const entity = list[i];
            list.erase(list.begin() + static_cast<long>(i));
            return entity;
        };
        // Chooses between a face inside a random CAD and an unattached one, by a coin toss when
        // both exist. Faces in a CAD are numbered from 1, hence 1 + pick(count). Returns null when
        // neither is there.
        const auto any_face = [&]() -> orvel_cad_face * {
            orvel_cad *cad = cads.empty() ? nullptr : cads[pick(cads.size())];
            int32_t count = 0;
            orvel_cad_face *face = nullptr;
            orvel_cad_get_face_count(cad, &count);
            if (count > 0 && (faces.empty() || pick(2)))
                orvel_cad_get_face(cad, 1 + static_cast<int32_t>(pick(static_cast<size_t>(count))), &face);
            else if (!faces.empty())
                face = faces[pick(faces.size())];
            return face;
        };
        // Works like any_face, with the attached edges taken from one random face. It can return
        // null although edges exist elsewhere, because that face may have none.
        const auto any_edge = [&]() -> orvel_cad_edge * {
            orvel_cad_face *face = any_face();
            int32_t count = 0;
            orvel_cad_edge *edge = nullptr;
            orvel_cad_face_get_edge_count(face, &count);
            if (count > 0 && (edges.empty() || pick(2)))
                orvel_cad_face_get_edge(face, 1 + static_cast<int32_t>(pick(static_cast<size_t>(count))), &edge);
            else if (!edges.empty())
                edge = edges[pick(edges.size())];
            return edge;
        };
        for (int step = 0; step < 150; step++) {
            // Either may be null, and the edge need not lie on the face, so the cases below check
            // what they use.
            orvel_cad_face *face = any_face();
            orvel_cad_edge *edge = any_edge();
            const double uv[6] = {0, 0, 1, 0, 2, 0}, xyz[9] = {0, 0, 0, 1, 0, 0, 2, 0, 0};
            const double scale[2] = {2, 3}, t[3] = {0, 0.5, 1};
            // Values 0 to 13: case 13 falls to default, which deletes a CAD one time in four. That
            // is 1 step in 56, or two to three of the 150 steps.
            switch (pick(14)) {
            case 0: cads.push_back(orvel_cad_new(context)); break;
            case 1:
            case 2:
                if (!cads.empty())
                    line(counted_face(cads[pick(cads.size())], alive), 1);
                break;
            case 3:
                if (face)
                    faces.push_back(orvel_cad_face_clone(face));
                break;
            case 4:
                if (face)
                    faces.push_back(orvel_cad_face_new_copy(face));
                break;
            case 5:
                if (face)
                    faces.push_back(orvel_cad_face_new_pafftrans(context, face, 9, scale, uv));
                break;
            case 6:
                if (!faces.empty() && !cads.empty()) {
                    EXPECT_EQ(orvel_cad_face_attach(take(faces), cads[pick(cads.size())]), 0);
                }
                break;
            case 7:
                if (edge)
                    edges.push_back(orvel_cad_edge_clone(edge));
                break;
            case 8:
                if (face && edge) {
                    // The middle entry is drawn anew and may be null, which leaves a stretch of
                    // the new edge without a known source.
                    orvel_cad_edge *from[3] = {edge, any_edge(), edge};
                    orvel_cad_edge_new_newton1_with_ea(face, 3, 3, uv, xyz, from, t);
                }
                break;
            case 9:
                if (face)
                    edges.push_back(orvel_cad_edge_new_segment(context, face, uv, uv + 2));
                break;
            case 10:
                if (face && !edges.empty()) {
                    EXPECT_EQ(orvel_cad_edge_attach(take(edges), face), 0);
                }
                break;
            case 11:
                if (!edges.empty())
                    orvel_cad_edge_delete(take(edges));
                break;
            case 12:
                // Prefers an unattached face. When there are none, face can only have come from a
                // CAD, so this also covers deleting an attached face.
                if (!faces.empty())
                    orvel_cad_face_delete(take(faces));
                else if (face)
                    orvel_cad_face_delete(face);
                break;
            default:
                if (!cads.empty() && pick(4) == 0)
                    orvel_cad_delete(take(cads));
            }
            // Draws again, because the step may have deleted the face and edge chosen at its
            // start.
            if (orvel_cad_edge *start = any_edge()) {
                orvel_cad_edge *original = nullptr;
                orvel_cad_face *on = nullptr, *first = nullptr;
                double at = 0, point[3];
                EXPECT_EQ(orvel_cad_edge_get_original_geometry(start, 0.5, &original, &at, nullptr, nullptr), 0);
                if (!original)
                    continue; // the edge under that point was unknown
                EXPECT_EQ(orvel_cad_edge_get_face(original, &on), 0);
                // Evaluating the surface runs plane, which reads the user data; walking the
                // pointers alone would not show that the data is still there.
                EXPECT_EQ(orvel_cad_face_surface(on, uv, point, nullptr, nullptr, nullptr, nullptr, nullptr), 0);
                EXPECT_EQ(orvel_cad_face_get_original_geometry(on, uv, &first, point), 0);
                EXPECT_EQ(orvel_cad_face_surface(first, uv, point, nullptr, nullptr, nullptr, nullptr, nullptr), 0);
            }
        }
        // Tears down in random order, so CADs may go before or after the free entities derived
        // from them. A pass may delete nothing when the coins say no and no CAD is left; the loop
        // then tries again.
        while (!cads.empty() || !faces.empty() || !edges.empty()) {
            if (!edges.empty() && pick(2))
                orvel_cad_edge_delete(take(edges));
            else if (!faces.empty() && pick(2))
                orvel_cad_face_delete(take(faces));
            else if (!cads.empty())
                orvel_cad_delete(take(cads));
        }
        // The counter is shared by the seeds, so it must be back at 0 before the next one; ASSERT
        // stops at the first seed that leaks.
        ASSERT_EQ(alive, 0) << "seed " << seed;
    }
}

TEST_F(cad_life, every_allocation_may_fail)
{
    every_allocation_fails_in_turn([&] {
        // Room for 20 points, as the edge over needs: 20 x 2 and 20 x 3 values. The ones not
        // listed are zero.
        const double uv[40] = {0, 0, 1, 0, 1, 1, 0, 0}, xyz[60] = {0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 0, 0};
        const double scale[2] = {2, 3}, t[20] = {};
        const int32_t ids[2] = {1, 2};
        int32_t inside = 0, count = 0;
        const auto wire_curve = [](double at, double *out, double *, double *, void *) {
            out[0] = at, out[1] = at * at, out[2] = 0;
            return 0;
        };
        orvel_cad *cad = orvel_cad_new(context);
        if (!cad)
            return -5;
        // Only the CAD is checked at once. A null face or edge is passed on to the calls that
        // follow, so they are also tried with null parents.
        orvel_cad_face *face = orvel_cad_face_new(cad, 1, plane, nullptr);
        orvel_cad_edge *edge = orvel_cad_edge_new_newton1(face, 1, 4, uv, xyz);
        orvel_cad_edge *const from[20] = {edge, edge, edge, edge};
        orvel_cad_edge *over = orvel_cad_edge_new_newton1_with_ea(face, 1, 20, uv, xyz, from, t);
        orvel_cad_wire *wire = orvel_cad_wire_new(cad, 1, 0, 1, wire_curve, nullptr);
        orvel_cad_face *clone = orvel_cad_face_clone(face);
        orvel_cad_face *moved = orvel_cad_face_new_pafftrans(context, clone, 1, scale, uv);
        orvel_cad_edge *moved_edge = orvel_cad_edge_new_afftrans(moved, over, 1, scale, uv);
        // Any null result gives -5. The && chain stops at the first null, so the creations after
        // it are not run.
        int status = face && edge && over && wire && clone && moved && moved_edge && orvel_cad_point_new(face, 1, uv) &&
                             orvel_cad_vertex_new(cad, 1, xyz) && orvel_cad_polygonal_face_new(cad, 1, 3, xyz) &&
                             orvel_cad_wire_new_newton1(cad, 1, 3, xyz)
                         ? 0
                         : -5;
        // Keeps the first nonzero status, but its argument is evaluated first, so the later calls
        // still run after a failure.
        const auto also = [&](int next) { status = status == 0 ? next : status; };
        if (status == 0) {
            also(orvel_cad_face_check_uv(face, uv, 0, &inside));
            also(orvel_cad_wire_get_support_vertices(wire, &count, nullptr, nullptr));
            also(orvel_cad_add_edge_periodicity(cad, 1, 1, 2, 2, 1));
            also(orvel_cad_add_face_multiple_periodicity_with_transformation_function(cad, ids, 2, ids, 1, nullptr,
                                                                                      nullptr));
            also(orvel_cad_edge_set_discrete_definition(edge, 2, ids));
            also(orvel_cad_face_attach(moved, cad));
            // On success the CAD owns moved, and clearing the pointer keeps it from being deleted
            // below. After an earlier failure moved may be attached and still be deleted there,
            // which is allowed while its CAD lives.
            if (status == 0)
                moved = nullptr;
        }
        // The rest of the entities belong to cad and go with it. In failed runs some of these
        // pointers are null.
        orvel_cad_edge_delete(moved_edge);
        orvel_cad_face_delete(clone);
        orvel_cad_face_delete(moved);
        orvel_cad_delete(cad);
        return status;
    });
}
