/*
 * Finds which face lies across each side of the triangles and records it in both directions where
 * two faces meet. Sides are grouped by their smaller vertex and sorted by the larger one, so that
 * sides with the same two vertices stand in one run. Each run is then linked into a ring. The
 * manifold test reads only these stored links, so they must be up to date when it is asked.
 */
#include "mesh2cad/adjacency.h"

// ---- Neighbours ----

// A side of a face, listed at the smaller of its two vertices.
struct side_use {
    int other = 0; // vertex
    int face = 0, side = 0;
};

// All sides, those of each vertex together and ordered by their other vertex; `first` is indexed as in a vertex_graph.
static int list_sides(const mesh2cad_context &context, buffer<int> &first, buffer<side_use> &sides)
{
    const int vertices = context.vertices.count;
    // Keeps 3 * count within the range of int.
    if (context.faces.count > INT32_MAX / 3)
        return status_no_memory;
    TRY(first.resize(vertices + 2));
    TRY(sides.resize(3 * context.faces.count));
    const auto smaller = [](const int_pair &side) { return std::min(side.a, side.b); };
    // Counts go one place further on, so that after summing, the sides of v lie from first[v] up
    // to first[v + 1]. Two sides at vertex 1 and one at vertex 2 give first[1] = 0, first[2] = 2,
    // first[3] = 3.
    for (const mesh2cad_working_face &f : context.faces)
        for (int k = 0; k < 3 && !(f.flags & mesh2cad_face_dissolved); k++)
            first[smaller(f.side(k)) + 1]++;
    for (int v = 1; v <= vertices + 1; v++)
        first[v] += first[v - 1];
    // A copy serves as the moving write positions, since `first` must keep the bounds.
    buffer<int> next;
    TRY(next.copy_from(first));
    for (int f = 1; f <= context.faces.count; f++)
        for (int k = 0; k < 3 && !(context.face(f).flags & mesh2cad_face_dissolved); k++) {
            const int_pair side = context.face(f).side(k);
            sides[next[smaller(side)]++] = {std::max(side.a, side.b), f, k};
        }
    for (int v = 1; v <= vertices; v++)
        std::sort(sides.begin() + first[v], sides.begin() + first[v + 1], [](const side_use &a, const side_use &b) {
            return a.other != b.other ? a.other < b.other : a.face < b.face;
        });
    return status_ok;
}

// Joins the faces round one side, each with the next one.
static void link(mesh2cad_context &context, const side_use *uses, int count)
{
    // Faces 4, 7, 9 round one side are linked 4 to 7, 7 to 9 and 9 to 4; two faces point at each
    // other. A single face gets neighbour 0.
    for (int i = 0; i < count; i++) {
        const side_use &next = uses[(i + 1) % count];
        mesh2cad_working_face &f = context.face(uses[i].face);
        f.neighbours[uses[i].side] = count > 1 ? next.face : 0;
        f.neighbour_sides[uses[i].side] = static_cast<uint8_t>(next.side);
    }
}

// Dissolved faces are not listed, so their own links are left as they were.
int mesh2cad_face_adjacency(mesh2cad_context &context)
{
    buffer<int> first;
    buffer<side_use> sides;
    TRY(list_sides(context, first, sides));
    context.non_manifold = false;
    for (int v = 1; v <= context.vertices.count; v++)
        for (int i = first[v], end; i < first[v + 1]; i = end) {
            for (end = i + 1; end < first[v + 1] && sides[end].other == sides[i].other;)
                end++;
            link(context, &sides[i], end - i);
            context.non_manifold = context.non_manifold || end - i > 2;
        }
    if (context.non_manifold)
        mesh2cad_trace(context, 30, "non manifold geometry detected\n");
    return status_ok;
}

bool mesh2cad_side_is_manifold(const mesh2cad_context &context, int face, int side)
{
    const mesh2cad_working_face &f = context.face(face);
    const int g = f.neighbours[side];
    const int back = f.neighbour_sides[side];
    // Going across and back returns to the start only in a ring of two; in a ring of three it ends
    // at the third face.
    return g != 0 && context.face(g).neighbours[back] == face && context.face(g).neighbour_sides[back] == side;
}
