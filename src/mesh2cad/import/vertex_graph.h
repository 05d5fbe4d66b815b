// The neighbours of every vertex in a graph that doesn't change once it is built, one vertex after the other.
#pragma once

#include "foundation/hash.h"

#include <span>

struct vertex_graph {
    buffer<int> first; // of a vertex, by its number from 1; one more at the end. Empty before the graph is built.
    buffer<int> neighbours;

    int vertex_count() const { return first.count > 0 ? first.count - 2 : 0; }
    std::span<const int> of(int vertex) const
    {
        return {neighbours.data + first[vertex], static_cast<size_t>(first[vertex + 1] - first[vertex])};
    }
    int degree(int vertex) const { return first[vertex + 1] - first[vertex]; }
};

// Joins the two vertices of every edge, whose numbers lie from 1 to the vertex count. Neighbours stand in the order of
// the edges; a repeated edge counts once.
[[nodiscard]] int vertex_graph_build(vertex_graph &graph, int vertex_count, std::span<const int_pair> edges);
