// Contexts: what they own goes in order and once, callbacks reach sub-contexts, several threads may use one; messages.
#include "orvel_core.h"
#include "support/allocation.h"

#include <algorithm>
#include <random>
#include <string>
#include <thread>
#include <vector>

// Checks the lifetime rules of contexts mostly by deleting things in awkward orders. Marked
// objects append a letter to this string as they go, so that one comparison shows both the order
// and that nothing went twice. Other tests look up callbacks through a sub-context, share a
// context between threads, delete handles in shuffled order, and change a message's source data
// after it was made. The last one makes allocations fail.
static std::string deleted; // the marks of deleted objects, in order

// Lives on the heap and is freed by delete_marked. The context is kept because that function calls
// back into it while it is being deleted.
struct marked {
    char mark;
    orvel_context *context;
    std::vector<marked *> others; // deleted by this one's destructor
    std::vector<orvel_mesh *> meshes;
};

// Runs while the context is being deleted and uses it all the same: it takes other objects off,
// deletes meshes and makes a message. The object is freed last because its fields are needed until
// then.
static void delete_marked(void *data)
{
    marked *object = static_cast<marked *>(data);
    deleted += object->mark;
    for (orvel_mesh *mesh : object->meshes) {
        int32_t count = 0;
        EXPECT_EQ(orvel_mesh_get_vertex_count(mesh, &count), 0); // still alive
        EXPECT_EQ(count, 7);
        orvel_mesh_delete(mesh);
    }
    for (marked *other : object->others) {
        // Taking the object off does not run its delete function, so that is called by hand. Left
        // on the context, it would be reached a second time.
        EXPECT_EQ(orvel_context_delete_attached_object(object->context, other), 0);
        delete_marked(other);
    }
    orvel_message *message = orvel_message_new(object->context, 1, "gone", "info");
    EXPECT_NE(message, nullptr);
    orvel_message_delete(message);
    delete object;
}

// The user data is the literal "x" or "y" itself, so nothing needs freeing.
static void mark_map(void *data)
{
    deleted += *static_cast<const char *>(data);
}

static int no_size(int32_t, double *, void *)
{
    return 0;
}

TEST(context, deletes_its_objects_once_and_in_order)
{
    // The string is shared by the whole program and would keep the marks of an earlier run of this
    // test.
    deleted.clear();
    orvel_context *context = orvel_context_new();
    orvel_mesh *mesh = orvel_mesh_new_in_memory(context);
    ASSERT_EQ(orvel_mesh_set_vertex_count(mesh, 7), 0);
    for (const char *mark : {"x", "y"}) {
        orvel_sizemap *map =
            orvel_sizemap_new(mesh, 4, reinterpret_cast<orvel_any_fn>(no_size), const_cast<char *>(mark));
        ASSERT_EQ(orvel_sizemap_set_delete_function(map, mark_map), 0);
    }
    orvel_context *child = orvel_context_new_sub_context(context);
    ASSERT_EQ(orvel_context_attach_object(child, new marked{'c', child, {}, {}}, delete_marked), 0);

    marked *a = new marked{'a', context, {}, {}}, *b = new marked{'b', context, {}, {}};
    // Deleting s also deletes a, which was attached before it, and the mesh, which the two size
    // maps were made for.
    marked *s = new marked{'s', context, {a}, {mesh}}, *t = new marked{'t', context, {}, {}};
    marked *free = new marked{'f', context, {}, {}};
    for (marked *object : {a, b, s, t, free})
        ASSERT_EQ(orvel_context_attach_object(context, object, delete_marked), 0);
    // An object can be attached only once; a second entry would mean a second deletion.
    EXPECT_EQ(orvel_context_attach_object(context, a, delete_marked), -1);
    EXPECT_EQ(orvel_context_detach_object(context, free), 0);
    EXPECT_EQ(orvel_context_detach_object(context, free), -1);
    // The mesh was not attached by orvel_context_attach_object, and this call refuses it.
    EXPECT_EQ(orvel_context_delete_attached_object(context, mesh), -1);
    EXPECT_EQ(deleted, "");
    orvel_context_delete(context);
    // The newest goes first: t, then s, which takes a with it, then b. The child made before them
    // follows with c, and the maps come last as y, x. The mark f is absent because that object was
    // detached.
    EXPECT_EQ(deleted, "tsabcyx");
    // Once detached, the object belongs to the test again.
    delete free;
}

TEST(context, sub_context_answers_its_parents_callbacks_until_it_has_its_own)
{
    // Only the addresses matter, as three user data pointers that can be told apart.
    int data[3];
    const orvel_message_fn parents = [](orvel_message *, void *) { return 0; };
    const orvel_message_fn own = [](orvel_message *, void *) { return 1; };
    const orvel_interrupt_fn interrupt = [](int32_t *, void *) { return 0; };
    orvel_context *context = orvel_context_new();
    ASSERT_EQ(orvel_context_set_banner(context, 0), 0);
    orvel_context *child = orvel_context_new_sub_context(context);
    // Set after the child was made, so the child cannot merely have copied its parent's callbacks
    // at birth.
    ASSERT_EQ(orvel_context_set_message_callback(context, parents, &data[0]), 0);
    ASSERT_EQ(orvel_context_set_interrupt_callback(child, interrupt, &data[2]), 0);

    int32_t banner = 5;
    EXPECT_EQ(orvel_context_get_banner(child, &banner), 0);
    EXPECT_EQ(banner, 0);
    orvel_message_fn message = nullptr;
    void *user_data = nullptr;
    EXPECT_EQ(orvel_context_get_message_callback(child, &message, &user_data), 0);
    EXPECT_TRUE(message == parents && user_data == &data[0]);
    ASSERT_EQ(orvel_context_set_message_callback(child, own, &data[1]), 0);
    EXPECT_EQ(orvel_context_get_message_callback(child, &message, &user_data), 0);
    EXPECT_TRUE(message == own && user_data == &data[1]);
    // Starts non-null so that the null has to be written. The interrupt callback was set on the
    // child and must not show in the parent.
    orvel_interrupt_fn stop = interrupt;
    EXPECT_EQ(orvel_context_get_interrupt_callback(context, &stop, &user_data), 0);
    EXPECT_TRUE(stop == nullptr && user_data == nullptr);
    orvel_context_delete(child);
    orvel_context_delete(context);
}

// What a worker job does with a context that others use too; under the thread sanitizer this is the test of the lock.
TEST(context, several_threads_make_and_delete_objects_on_one_context)
{
    orvel_context *context = orvel_context_new();
    // Each turn leaves a random part of what it made to the context, so deletions by hand mix with
    // objects that stay until the end.
    const auto work = [context](unsigned seed) {
        // A generator for each thread avoids sharing one, and fixed seeds repeat the same choices
        // in every run.
        std::minstd_rand random(seed);
        std::vector<orvel_mesh *> kept;
        for (int i = 0; i < 2000; i++) {
            orvel_mesh *mesh = orvel_mesh_new_in_memory(context);
            orvel_sizemap *map = orvel_sizemap_new_in_memory(mesh, 4);
            orvel_context *child = orvel_context_new_sub_context(context);
            orvel_message_delete(orvel_message_new(child, i, "text", nullptr));
            if (random() % 2)
                orvel_context_delete(child);
            if (random() % 2)
                orvel_sizemap_delete(map);
            // Half of the meshes are detached and then deleted by hand. Of the rest, half stay
            // with the context and half are deleted while still attached.
            if (random() % 2)
                EXPECT_EQ(orvel_context_detach_object(context, mesh), 0);
            else if (random() % 2)
                continue;
            orvel_mesh_delete(mesh);
        }
    };
    std::vector<std::thread> threads;
    for (unsigned seed = 1; seed <= 4; seed++)
        threads.emplace_back(work, seed);
    for (std::thread &thread : threads)
        thread.join();
    orvel_context_delete(context);
}

// Detached objects remember the context, which may go on another thread while they are deleted.
TEST(context, detached_objects_outlive_it)
{
    for (int i = 0; i < 200; i++) {
        orvel_context *context = orvel_context_new();
        std::vector<orvel_mesh *> meshes(20);
        for (orvel_mesh *&mesh : meshes) {
            mesh = orvel_mesh_new_in_memory(context);
            ASSERT_EQ(orvel_context_detach_object(context, mesh), 0);
        }
        std::thread thread([&] {
            // Starts at 1 because meshes[0] is needed after the context has gone.
            for (size_t k = 1; k < meshes.size(); k++)
                orvel_mesh_delete(meshes[k]);
        });
        orvel_context_delete(context);
        thread.join();
        // What is made from them now belongs to whoever made it.
        orvel_mesh *copy = orvel_mesh_new_in_memory_copy(meshes[0]);
        orvel_sizemap *map = orvel_sizemap_new_in_memory(copy, 8);
        ASSERT_NE(map, nullptr);
        // The map is deleted after the mesh it was made for, so it must not depend on this handle.
        orvel_mesh_delete(copy);
        orvel_mesh_delete(meshes[0]);
        orvel_sizemap_delete(map);
    }
}

TEST(context, objects_go_in_any_order)
{
    std::mt19937 random(3);
    const double uv[4] = {0, 0, 1, 0}, xyz[6] = {0, 0, 0, 1, 0, 0}, one[2] = {1, 1}, zero[2] = {0, 0};
    // Handles of different types share one list by keeping each pointer with a function that casts
    // it back and deletes it.
    std::vector<std::pair<void *, void (*)(void *)>> objects;
    for (int i = 0; i < 10000; i++) {
        orvel_context *context = orvel_context_new();
        orvel_cad *cad = orvel_cad_new(context);
        orvel_cad_face *face = orvel_cad_face_new(cad, 1, nullptr, nullptr);
        orvel_cad_edge *edge = orvel_cad_edge_new_newton1(face, 1, 2, uv, xyz);
        orvel_cad_edge *clone = orvel_cad_edge_clone(edge);
        // The copy is made from the clone and the clone from the edge, so deleting one must leave
        // what the others still need.
        orvel_cad_edge *copy = orvel_cad_edge_new_afftrans(face, clone, 2, one, zero);
        orvel_dcad *dcad = orvel_dcad_new(cad);
        orvel_dcad_edge_discretization *discretization = nullptr;
        // Odd rounds put the discretization on the edge, even ones on the copy at the end of the
        // chain.
        ASSERT_EQ(orvel_dcad_get_edge_discretization(dcad, i % 2 ? edge : copy, &discretization), 0);
        ASSERT_EQ(orvel_dcad_edge_discretization_set_vertex_count(discretization, 2), 0);
        orvel_mesh *mesh = orvel_mesh_new_in_memory(context);
        // The mesh and the map are detached because the context would otherwise delete them, and
        // their own entries would do it again.
        ASSERT_EQ(orvel_context_detach_object(context, mesh), 0);
        orvel_sizemap *map = orvel_sizemap_new_in_memory(mesh, 4);
        ASSERT_EQ(orvel_context_detach_object(context, map), 0);

        const size_t first = objects.size();
        objects.push_back({context, [](void *o) { orvel_context_delete(static_cast<orvel_context *>(o)); }});
        objects.push_back({cad, [](void *o) { orvel_cad_delete(static_cast<orvel_cad *>(o)); }});
        objects.push_back({clone, [](void *o) { orvel_cad_edge_delete(static_cast<orvel_cad_edge *>(o)); }});
        objects.push_back({copy, [](void *o) { orvel_cad_edge_delete(static_cast<orvel_cad_edge *>(o)); }});
        objects.push_back({dcad, [](void *o) { orvel_dcad_delete(static_cast<orvel_dcad *>(o)); }});
        objects.push_back({mesh, [](void *o) { orvel_mesh_delete(static_cast<orvel_mesh *>(o)); }});
        objects.push_back({map, [](void *o) { orvel_sizemap_delete(static_cast<orvel_sizemap *>(o)); }});
        for (size_t k = first; k < objects.size(); k++)
            ASSERT_NE(objects[k].first, nullptr);
    }
    // All rounds are shuffled together, so a context may go long before or after its CAD. The
    // fixed seed repeats the order with the same library.
    std::shuffle(objects.begin(), objects.end(), random);
    for (const auto &[object, destroy] : objects)
        destroy(object);
}

TEST(message, copies_what_it_is_given)
{
    orvel_context *context = orvel_context_new();
    // Percent signs would not survive use as a printf format, and the length would show a text cut
    // to a short buffer.
    std::string text(5000, '%');
    orvel_message *message = orvel_message_new(context, -7, text.c_str(), nullptr);
    const std::string expected = text;
    text.assign(text.size(), 'x');
    int32_t integers[2] = {3, 4}, number = 0, count = 9;
    const double real = 0.5;
    ASSERT_EQ(orvel_message_set_integer_data(message, integers, 2), 0);
    ASSERT_EQ(orvel_message_set_real_data(message, &real, 1), 0);
    // Null with a count of 0 is valid and clears the value just set, whereas null with a count of
    // 1 is refused below.
    ASSERT_EQ(orvel_message_set_real_data(message, nullptr, 0), 0);
    EXPECT_EQ(orvel_message_set_integer_data(message, nullptr, 1), -1);
    EXPECT_EQ(orvel_message_set_integer_data(message, integers, -1), -1);
    // The message must still answer 3, from its own copy.
    integers[0] = 0;

    const char *kept = nullptr, *category = nullptr;
    const int32_t *values = nullptr;
    const double *reals = &real;
    EXPECT_EQ(orvel_message_get_number(message, &number), 0);
    EXPECT_EQ(orvel_message_get_text(message, &kept), 0);
    EXPECT_EQ(orvel_message_get_category(message, &category), 0);
    EXPECT_EQ(orvel_message_get_integer_data(message, &values, &count), 0);
    EXPECT_TRUE(number == -7 && kept == expected && category == std::string());
    EXPECT_TRUE(count == 2 && values[0] == 3 && values[1] == 4);
    EXPECT_EQ(orvel_message_get_real_data(message, &reals, &count), 0);
    EXPECT_TRUE(count == 0 && reals == nullptr);
    orvel_message_delete(message);
    orvel_context_delete(context);
}

TEST(context, every_allocation_may_fail)
{
    // The body is run again and again, so each path has to release what it made and return
    // non-zero when something could not be made.
    every_allocation_fails_in_turn([] {
        orvel_context *context = orvel_context_new();
        if (!context)
            return -5;
        int status = 0;
        // Only the addresses are attached. They lie on the stack, hence the delete function that
        // does nothing.
        int objects[20];
        for (int &object : objects)
            if (status == 0)
                status = orvel_context_attach_object(context, &object, [](void *) {});
        const int32_t value = 1;
        orvel_context *child = orvel_context_new_sub_context(context);
        orvel_message *message = orvel_message_new(context, 1, "text", "category");
        if (status == 0 && message)
            status = orvel_message_set_integer_data(message, &value, 1);
        if (!child || !message)
            status = -5;
        // The message may be null here. The child needs no call because it goes with its parent.
        orvel_message_delete(message);
        orvel_context_delete(context);
        return status;
    });
}
