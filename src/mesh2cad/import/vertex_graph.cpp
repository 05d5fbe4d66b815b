#include "mesh2cad/import/vertex_graph.h"

int vertex_graph_build(vertex_graph &graph, int vertex_count, std::span<const int_pair> edges)
{
    vertex_graph made;
    TRY(made.first.reserve_exact(vertex_count + 2));
    TRY(made.first.resize(vertex_count + 2));
    TRY(made.neighbours.resize(2 * static_cast<int>(edges.size())));
    buffer<int> &first = made.first;
    for (const int_pair &e : edges) {
        first[e.a + 1]++;
        first[e.b + 1]++;
    }
    for (int v = 1; v <= vertex_count + 1; v++)
        first[v] += first[v - 1];
    buffer<int> next;
    TRY(next.copy_from(first));
    for (const int_pair &e : edges) {
        made.neighbours[next[e.a]++] = e.b;
        made.neighbours[next[e.b]++] = e.a;
    }
    // Close the gaps that repeated edges leave.
    buffer<int> &seen_from = next;
    seen_from.fill(0);
    int kept = 0;
    for (int v = 1, end = first[1]; v <= vertex_count; v++) {
        const int begin = end;
        end = first[v + 1];
        first[v] = kept;
        for (int i = begin; i < end; i++) {
            const int w = made.neighbours[i];
            if (seen_from[w] != v)
                made.neighbours[kept++] = w;
            seen_from[w] = v;
        }
    }
    first[vertex_count + 1] = kept;
    made.neighbours.count = kept;
    std::swap(graph, made);
    return status_ok;
}
