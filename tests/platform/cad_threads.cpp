// Several threads use one CAD for the first time at once, while each makes and deletes what it derives from it. Run it
// under the thread sanitizer.
#include "orvel_core.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

// Lets four threads query one face, wire and chord at the same moment, then has each build copies
// in a CAD of its own and delete it. The callbacks keep no state and write only positions, so the
// threads can share them. A second test forks while another thread clones and deletes edges, and
// requires that the child can still do the same.
static int plane(const double uv[2], double xyz[3], double *, double *, double *, double *, double *, void *)
{
    xyz[0] = uv[0], xyz[1] = uv[1], xyz[2] = 0;
    return 0;
}

static int circle(double t, double uv[2], double *, double *, void *)
{
    uv[0] = std::cos(t), uv[1] = std::sin(t);
    return 0;
}

static int helix(double t, double xyz[3], double *, double *, void *)
{
    xyz[2] = t;
    return circle(t, xyz, nullptr, nullptr, nullptr);
}

TEST(cad_threads, first_use_by_all_at_once)
{
    for (int round = 0; round < 20; round++) {
        orvel_context *context = orvel_context_new();
        orvel_cad *cad = orvel_cad_new(context);
        orvel_cad_face *face = orvel_cad_face_new(cad, 1, plane, nullptr);
        orvel_cad_edge *arc = orvel_cad_edge_new(face, 1, 0, 6.283185307179586, circle, nullptr);
        orvel_cad_wire *wire = orvel_cad_wire_new(cad, 2, 0, 5, helix, nullptr);
        // The chord joins the arc's points at t = 0 and t = pi/2: circle gives uv (1, 0) and (0,
        // 1), and plane puts both at z = 0.
        const double uv[4] = {1, 0, 0, 1}, xyz[6] = {1, 0, 0, 0, 1, 0}, t[2] = {0, 1.5707963267948966};
        orvel_cad_edge *const from[2] = {arc, arc};
        orvel_cad_edge *chord = orvel_cad_edge_new_newton1_with_ea(face, 3, 2, uv, xyz, from, t);
        orvel_cad_edge_set_property(chord, 1);

        std::atomic<int> ready{0};
        const double *samples[4] = {};
        std::vector<std::thread> threads;
        for (int i = 0; i < 4; i++)
            threads.emplace_back([&, i] {
                // Each thread counts itself in and spins until all four have, so the calls below
                // start close together. With fewer threads started the loop would never end.
                for (ready++; ready < 4;) {
                }
                const double inside[2] = {0.1, 0.2}, outside[2] = {0.9, 0.9}, scale[2] = {2, 2};
                // These start values differ by -1, so the check below fails if nothing is written.
                // The points lie at radius 0.22 and 1.27, on either side of the unit circle.
                int32_t first = 0, second = 1, count = 0;
                double at[3];
                EXPECT_EQ(orvel_cad_face_check_uv(face, inside, 0, &first), 0);
                EXPECT_EQ(orvel_cad_face_check_uv(face, outside, 0, &second), 0);
                EXPECT_EQ(first - second, 1);
                EXPECT_EQ(orvel_cad_wire_get_support_vertices(wire, &count, &samples[i], nullptr), 0);
                EXPECT_EQ(orvel_cad_edge_curve3d(chord, 0.5, at), 0);

                // An own CAD of copies, gone before or after the others.
                orvel_cad *own = orvel_cad_new(context);
                orvel_cad_face *copy = orvel_cad_face_new_pafftrans(nullptr, face, 1, scale, inside);
                EXPECT_EQ(orvel_cad_face_attach(copy, own), 0);
                orvel_cad_edge *clone = orvel_cad_edge_new_afftrans(copy, chord, 1, scale, inside);
                EXPECT_EQ(orvel_cad_edge_attach(clone, copy), 0);
                orvel_cad_delete(own);
            });
        for (std::thread &thread : threads)
            thread.join();
        // The threads must all have been handed the same array, so addresses are compared.
        for (const double *s : samples)
            EXPECT_EQ(s, samples[0]);
        orvel_cad_delete(cad);
        orvel_context_delete(context);
    }
}

#ifndef __SANITIZE_THREAD__ // it does not follow a program with threads into a child
TEST(cad_threads, serve_a_child_that_was_forked_while_another_one_changes_a_cad)
{
    const double a[2] = {0, 0}, b[2] = {1, 1};
    const auto clone_and_delete = [&](orvel_cad_edge *edge) { orvel_cad_edge_delete(orvel_cad_edge_clone(edge)); };
    orvel_cad_edge *edges[2] = {orvel_cad_edge_new_segment(nullptr, nullptr, a, b),
                                orvel_cad_edge_new_segment(nullptr, nullptr, a, b)};
    std::atomic<bool> ended = false;
    std::thread other([&] {
        while (!ended)
            clone_and_delete(edges[0]);
    });
    int status = 0;
    // fork copies only the calling thread, so a lock held by the other one at that moment would
    // stay locked in the child. Many tries make such a moment likely.
    for (int i = 0; i < 300 && status == 0; i++) {
        const pid_t child = fork();
        if (child == 0) {
            // A child that hangs is killed by SIGALRM, which makes status non-zero and ends the
            // loop.
            alarm(5);
            clone_and_delete(edges[1]);
            _exit(0);
        }
        if (waitpid(child, &status, 0) != child)
            status = -1;
    }
    // The other thread loops until this is set, so it comes before join, and the edges are deleted
    // after both.
    ended = true;
    other.join();
    EXPECT_EQ(status, 0);
    for (orvel_cad_edge *edge : edges)
        orvel_cad_edge_delete(edge);
}
#endif
