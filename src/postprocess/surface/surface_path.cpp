// Dijkstra's algorithm on the lattice: each point has eight neighbours, and its place in space is found when the search
// first comes to it. Where the surface is not there, there is no way.

#include "postprocess/surface/surface_path.h"

#include "foundation/surface_inverse.h"

#include <algorithm>

constexpr double beside_end = 1e-5; // of the face's range: so far outside it may a point lie beside an end
constexpr int most_doors = 4;

constexpr double half_side = 0.7; // of the square lattice, in lengths of the line
constexpr int most_subdivisions = 20;

constexpr int steps_along = 16; // of the lattice that follows the line, which has a row more at either end
constexpr int half_width = 10;
constexpr double step_across = 0.33; // in space, of a step along the line
constexpr int most_halvings = 6;

namespace
{

enum class visit { none, open, closed, barred };

struct node {
    vec3 xyz;
    double distance = INFINITY; // from the start
    int previous = -1;
    visit state = visit::none;
};

struct candidate {
    double distance;
    int node;
    bool operator<(const candidate &other) const // for a heap with the nearest one on top
    {
        return distance != other.distance ? distance > other.distance : node > other.node;
    }
};

struct lattice {
    const smesh_face_info &face;
    const smesh_surface_ends &ends;
    int columns = 0, rows = 0;
    vec2 origin{}, along{}, across{};
    int doors[2][most_doors] = {}; // nodes beside the start and the end
    int door_count[2] = {0, 0};
    buffer<node> nodes{};
    buffer<candidate> heap{};

    vec2 uv(int i, int j) const { return origin + i * along + j * across; }
    vec2 uv(int n) const { return uv(n % columns, n / columns); }
    bool has(int i, int j) const { return i >= 0 && i < columns && j >= 0 && j < rows; }
    int number(int i, int j) const { return j * columns + i; }
    bool is_door(int end, int n) const { return std::count(doors[end], doors[end] + door_count[end], n) > 0; }
};

} // namespace

// Whether a place lies in the range of the face, or beside one of the ends.
static bool is_usable(const lattice &l, const vec2 &uv)
{
    const smesh_face_info &face = l.face;
    if (uv.x >= face.uv_min.x && uv.x <= face.uv_max.x && uv.y >= face.uv_min.y && uv.y <= face.uv_max.y)
        return true;
    const double near = beside_end * std::max(face.uv_max.x - face.uv_min.x, face.uv_max.y - face.uv_min.y);
    return std::any_of(l.ends.uv, l.ends.uv + 2, [&](const vec2 &end) {
        return std::abs(uv.x - end.x) <= near && std::abs(uv.y - end.y) <= near;
    });
}

// ---- The search ----

// Offers a node a way of some length from the start; a node met first is put in space.
static int reach(lattice &l, int n, int from, const vec3 &from_xyz, double distance)
{
    node &at = l.nodes[n];
    if (at.state == visit::none) {
        const bool is_there = is_usable(l, l.uv(n)) && surface_point(l.face.cad, l.uv(n), at.xyz) == status_ok;
        at.state = is_there ? visit::open : visit::barred;
    }
    distance += length(at.xyz - from_xyz);
    if (at.state != visit::open || !(distance < at.distance))
        return status_ok;
    at.distance = distance;
    at.previous = from;
    TRY(l.heap.append({distance, n}));
    std::push_heap(l.heap.begin(), l.heap.end());
    return status_ok;
}

static int smesh_path_graph_neighbours(lattice &l, int n)
{
    const int column = n % l.columns, row = n / l.columns;
    for (int i = column - 1; i <= column + 1; i++)
        for (int j = row - 1; j <= row + 1; j++)
            if (l.has(i, j) && l.number(i, j) != n)
                TRY(reach(l, l.number(i, j), n, l.nodes[n].xyz, l.nodes[n].distance));
    return status_ok;
}

// The last node of the shortest way, -1 when there is none, and the length of the way.
static int smesh_path_shortest(lattice &l, int &last, double &way)
{
    last = -1;
    way = INFINITY;
    TRY(l.nodes.reserve_exact(l.columns * l.rows));
    l.nodes.count = l.columns * l.rows;
    l.nodes.fill({});
    for (int k = 0; k < l.door_count[0]; k++)
        TRY(reach(l, l.doors[0][k], -1, l.ends.xyz[0], 0));
    while (!l.heap.empty() && l.heap[0].distance < way) {
        std::pop_heap(l.heap.begin(), l.heap.end());
        const int n = l.heap.data[--l.heap.count].node;
        node &at = l.nodes[n];
        if (at.state == visit::closed)
            continue;
        at.state = visit::closed;
        const double to_end = at.distance + length(l.ends.xyz[1] - at.xyz);
        if (l.is_door(1, n) && to_end < way) {
            way = to_end;
            last = n;
        }
        TRY(smesh_path_graph_neighbours(l, n));
    }
    return status_ok;
}

// Fills a path of at least two nodes between its ends. Without memory there is none, as without a way.
static bool smesh_path_midpoint(lattice &l, smesh_surface_path &path)
{
    int last = -1;
    if (smesh_path_shortest(l, last, path.length) != status_ok || last < 0 || l.nodes[last].previous < 0)
        return false;
    const auto off_middle = [&](int n) { return std::abs(l.nodes[n].distance - 0.5 * path.length); };
    int middle = last;
    for (int n = last; n >= 0; n = l.nodes[n].previous)
        if (off_middle(n) < off_middle(middle))
            middle = n;
    path.uv = l.uv(middle);
    path.xyz = l.nodes[middle].xyz;
    return true;
}

// ---- The square lattice ----

// Cells along the longer side for each one along the shorter.
static int subdivisions(double longer, double shorter)
{
    const double ratio = shorter > 0 ? longer / shorter : longer;
    return static_cast<int>(std::clamp(ratio + 0.5, 1.0, static_cast<double>(most_subdivisions)));
}

// Lets an end into the lattice by the usable corners of its cell, or else of the first cell around that has any.
static void smesh_path_grid_mark(lattice &l, int end)
{
    constexpr int cells[9][2] = {{0, 0}, {-1, -1}, {-1, 0}, {-1, 1}, {0, 1}, {1, 1}, {1, 0}, {1, -1}, {0, -1}};
    const int i0 = static_cast<int>((l.ends.uv[end].x - l.origin.x) / l.along.x);
    const int j0 = static_cast<int>((l.ends.uv[end].y - l.origin.y) / l.across.y);
    for (const auto &cell : cells) {
        const int i = i0 + cell[0], j = j0 + cell[1];
        for (int k = 0; l.has(i, j) && l.has(i + 1, j + 1) && k < most_doors; k++)
            if (is_usable(l, l.uv(i + k % 2, j + k / 2)))
                l.doors[end][l.door_count[end]++] = l.number(i + k % 2, j + k / 2);
        if (l.door_count[end] > 0)
            break;
    }
}

bool smesh_face_path_point(const smesh_face_info &face, const smesh_surface_ends &ends, int points,
                           smesh_surface_path &path)
{
    const vec2 line = ends.uv[1] - ends.uv[0];
    const double side = 2 * half_side * length(line), du = std::abs(line.x), dv = std::abs(line.y);
    if (!(side > 0))
        return false;
    lattice l{face, ends};
    l.columns = du >= dv ? points : points * subdivisions(dv, du);
    l.rows = du >= dv ? points * subdivisions(du, dv) : points;
    l.along = {side / (l.columns - 1), 0};
    l.across = {0, side / (l.rows - 1)};
    l.origin = 0.5 * (ends.uv[0] + ends.uv[1]) - vec2{0.5 * side, 0.5 * side};
    smesh_path_grid_mark(l, 0);
    smesh_path_grid_mark(l, 1);
    return smesh_path_midpoint(l, path);
}

// ---- The lattice along the line ----

// Shortens the steps across the line until they are short enough in space, as long as that helps.
static int smesh_lattice_path_setup(lattice &l)
{
    const vec2 &start = l.ends.uv[0];
    const auto step_length = [&](const vec2 &step, double &result) {
        vec3 xyz;
        TRY(surface_point(l.face.cad, start + step, xyz));
        result = length(xyz - l.ends.xyz[0]);
        return status_ok;
    };
    double wanted = 0, now = 0;
    TRY(step_length(l.along, wanted));
    TRY(step_length(l.across, now));
    wanted *= step_across;
    for (int k = 0; k < most_halvings && now > wanted; k++) {
        double shorter = 0;
        TRY(step_length(0.5 * l.across, shorter));
        if (std::abs(shorter - wanted) > std::abs(now - wanted))
            break;
        l.across = 0.5 * l.across;
        now = shorter;
    }
    return status_ok;
}

bool smesh_lattice_path_point(const smesh_face_info &face, const smesh_surface_ends &ends, smesh_surface_path &path)
{
    lattice l{face, ends};
    l.columns = steps_along + 3;
    l.rows = 2 * half_width + 1;
    l.along = (ends.uv[1] - ends.uv[0]) / steps_along;
    l.across = {-l.along.y, l.along.x};
    if (!(length2(l.along) > 0) || smesh_lattice_path_setup(l) != status_ok)
        return false;
    l.origin = ends.uv[0] - l.along - half_width * l.across;
    l.doors[0][l.door_count[0]++] = l.number(1, half_width);
    l.doors[1][l.door_count[1]++] = l.number(1 + steps_along, half_width);
    return smesh_path_midpoint(l, path);
}
