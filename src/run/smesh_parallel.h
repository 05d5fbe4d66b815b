// Work on many records of a result mesh that threads can share.
#pragma once

#include "foundation/parallel_steps.h"
#include "run/smesh.h"

// Calls visit(i) for every i from 0 below `count`, in any order and on the threads of the mesh. A visit may change
// record i alone, looks at nothing that others change, and asks the CAD only where that is said.
template <class function>
void smesh_in_parallel(const smesh &mesh, int count, const function &visit, bool asks_cad = false)
{
    constexpr int at_once = 250;
    const int a_thread = asks_cad ? 1000 : 3000; // fewer are not worth a thread
    const auto visit_part = [&](int part) {
        const int begin = part * at_once, end = std::min(count, begin + at_once);
        for (int i = begin; i < end; i++)
            visit(i);
    };
    run_in_parallel(std::min(asks_cad ? mesh.cad_threads : mesh.threads, count / a_thread),
                    (count + at_once - 1) / at_once, visit_part, asks_cad ? mesh.on_thread : thread_callbacks{});
}

// Calls visit(vertex, elements) in the same way for every vertex that some element has or had, and those around it.
template <class function> void smesh_visit_stars(const smesh &mesh, const function &visit)
{
    const multimap &stars = mesh.vertex_elements;
    smesh_in_parallel(mesh, stars.row_count(),
                      [&](int i) { visit(stars.keys.key(i + 1), multimap_items_of_id(stars, i + 1)); });
}

// For visits of vertices that ask the CAD.
constexpr int smesh_vertices_at_once = 100;
constexpr int smesh_vertices_a_thread = 1000; // fewer are not worth one

// Calls visit(begin, end) for ranges that together hold all vertices, in any order and on the threads that may ask the
// CAD. It can fail, and the caller may stop it.
template <class function> [[nodiscard]] int smesh_visit_vertices_with_cad(const smesh &mesh, const function &visit)
{
    constexpr int at_once = smesh_vertices_at_once;
    const int count = mesh.vertices.count;
    TRY(smesh_check_interrupt(mesh));
    return try_in_parallel(
        std::min(mesh.cad_threads, count / smesh_vertices_a_thread), (count + at_once - 1) / at_once,
        [&mesh] { return smesh_check_interrupt_in_loop(mesh); },
        [&](int part) { return visit(part * at_once + 1, std::min(count, (part + 1) * at_once) + 1); }, mesh.on_thread);
}
