// Which tetrahedra lie inside a surface whose triangles need not be among their sides. One inner point of each
// tetrahedron stands for it. Whoever goes from inner point to inner point crosses a closed surface on the way in,
// wherever the tetrahedra stand, so nothing can leak; the fewest crossings from the outside tell how deep one is.
#include "ralm.h"

#include <cmath>

constexpr int deepest = 2; // crossings beyond that make no difference
constexpr int leaf_triangles = 4;
constexpr double rounding = 1e-12; // relative, of products of coordinates

namespace
{

// A box around some triangles; its halves follow when there are more than a leaf holds.
struct surface_node {
    double low[3], high[3];
    int32_t first, last; // triangles in the order of the tree
    int32_t second;      // the second half, 0 in a leaf; the first one is the next node
};

struct surface_tree {
    const core_array<ralm_point> &points;
    const core_array<mesh_numbers<3>> &surface;
    core_array<mesh_numbers<3>> triangles; // ordered, so that each node has a run of them
    core_array<surface_node> nodes;
};

} // namespace

static double coordinate(const ralm_point &p, int axis)
{
    return axis == 0 ? p.x : axis == 1 ? p.y : p.z;
}

// Halves the triangles along the longest side of their box. However much their sizes vary, the tree is as deep.
static int build_node(surface_tree &tree, int32_t first, int32_t last)
{
    surface_node node{{INFINITY, INFINITY, INFINITY}, {-INFINITY, -INFINITY, -INFINITY}, first, last, 0};
    for (int32_t i = first; i < last; i++)
        for (const int32_t v : tree.triangles[i])
            for (int axis = 0; axis < 3; axis++) {
                node.low[axis] = std::min(node.low[axis], coordinate(tree.points[v], axis));
                node.high[axis] = std::max(node.high[axis], coordinate(tree.points[v], axis));
            }
    const int32_t id = tree.nodes.count;
    CORE_TRY(tree.nodes.append(node));
    if (last - first <= leaf_triangles)
        return core_ok;
    int longest = 0;
    for (int axis = 1; axis < 3; axis++)
        if (node.high[axis] - node.low[axis] > node.high[longest] - node.low[longest])
            longest = axis;
    const auto place = [&](const mesh_numbers<3> &t) {
        return coordinate(tree.points[t[0]], longest) + coordinate(tree.points[t[1]], longest) +
               coordinate(tree.points[t[2]], longest);
    };
    mesh_numbers<3> *data = tree.triangles.data;
    const int32_t middle = first + (last - first) / 2;
    std::nth_element(data + first, data + middle, data + last,
                     [&](const mesh_numbers<3> &a, const mesh_numbers<3> &b) { return place(a) < place(b); });
    CORE_TRY(build_node(tree, first, middle));
    tree.nodes[id].second = tree.nodes.count;
    return build_node(tree, middle, last);
}

static int build_tree(surface_tree &tree)
{
    CORE_TRY(tree.triangles.append(tree.surface.data, tree.surface.count));
    CORE_TRY(tree.nodes.reserve(tree.surface.count));
    return build_node(tree, 0, tree.surface.count);
}

// ---- Crossings ----

// Whether a segment, given by its middle and half its way, may touch a box.
static bool may_touch(const surface_node &node, const double (&middle)[3], const double (&way)[3])
{
    double from[3], half[3]; // of the box, twice as large
    for (int axis = 0; axis < 3; axis++) {
        from[axis] = 2 * middle[axis] - (node.low[axis] + node.high[axis]);
        half[axis] = node.high[axis] - node.low[axis];
        if (std::abs(from[axis]) > half[axis] + 2 * std::abs(way[axis]))
            return false;
    }
    for (int i = 0; i < 3; i++) { // seen along each axis, the box lies on one side of the line
        const int j = (i + 1) % 3, k = (i + 2) % 3;
        const double left = from[j] * way[k], right = from[k] * way[j];
        const double reach = half[j] * std::abs(way[k]) + half[k] * std::abs(way[j]);
        if (std::abs(left - right) > reach + rounding * (std::abs(left) + std::abs(right) + reach))
            return false;
    }
    return true;
}

// A triangle that is touched on its border counts, so that nothing slips through between two of them.
static bool crosses(const surface_tree &tree, const mesh_numbers<3> &t, const ralm_point &p, const ralm_point &q)
{
    const ralm_point &a = tree.points[t[0]], &b = tree.points[t[1]], &c = tree.points[t[2]];
    const auto apart = [](double a0, double b0, double c0, double p0, double q0) {
        return std::max({a0, b0, c0}) < std::min(p0, q0) || std::min({a0, b0, c0}) > std::max(p0, q0);
    };
    if (apart(a.x, b.x, c.x, p.x, q.x) || apart(a.y, b.y, c.y, p.y, q.y) || apart(a.z, b.z, c.z, p.z, q.z))
        return false;
    const int from = ralm_orientation(a, b, c, p), to = ralm_orientation(a, b, c, q);
    if (from == to)
        return false;
    const int ab = ralm_orientation(p, q, a, b), bc = ralm_orientation(p, q, b, c), ca = ralm_orientation(p, q, c, a);
    return std::min({ab, bc, ca}) >= 0 || std::max({ab, bc, ca}) <= 0;
}

// How many triangles lie between two points.
static int count_crossings(const surface_tree &tree, const ralm_point &p, const ralm_point &q)
{
    double middle[3], way[3];
    for (int axis = 0; axis < 3; axis++) {
        middle[axis] = 0.5 * (coordinate(p, axis) + coordinate(q, axis));
        way[axis] = 0.5 * (coordinate(q, axis) - coordinate(p, axis));
    }
    int32_t open[40]; // second halves of the nodes above
    int waiting = 0, count = 0;
    for (int32_t at = 0; count < deepest;) {
        const surface_node &node = tree.nodes[at];
        const bool touched = may_touch(node, middle, way);
        if (touched && node.second) {
            open[waiting++] = node.second;
            at++;
            continue;
        }
        for (int32_t i = node.first; touched && i < node.last; i++)
            count += crosses(tree, tree.triangles[i], p, q);
        if (waiting == 0)
            break;
        at = open[--waiting];
    }
    return std::min(count, deepest);
}

// ---- Depths ----

// A point inside a tetrahedron, or inside its face opposite a corner. The weights keep it off the planes and edges of
// regular meshes.
static ralm_point inner_point(const core_array<ralm_point> &points, const ralm_tetrahedron &t, int opposite = -1)
{
    constexpr double weights[4] = {0.23, 0.24, 0.26, 0.27};
    const double share = opposite < 0 ? 1 : 1 - weights[opposite];
    ralm_point sum;
    for (int k = 0; k < 4; k++) {
        const ralm_point &p = points[t.v[k]];
        const double w = k == opposite ? 0 : weights[k] / share;
        sum = {sum.x + w * p.x, sum.y + w * p.y, sum.z + w * p.z};
    }
    return {std::nearbyint(sum.x), std::nearbyint(sum.y), std::nearbyint(sum.z)};
}

// The crossings on the way to a neighbour. The straight way may leave both tetrahedra and cross what lies beside them;
// the one through their common face does not.
static int crossings_to_neighbour(const surface_tree &tree, const ralm_tetrahedron &at, int k, const ralm_point &from,
                                  const ralm_point &to)
{
    const int straight = count_crossings(tree, from, to);
    if (straight == 0)
        return 0;
    const ralm_point between = inner_point(tree.points, at, k);
    return std::min(straight, count_crossings(tree, from, between) + count_crossings(tree, between, to));
}

int ralm_find_depths(const core_array<ralm_point> &points, const core_array<mesh_numbers<3>> &surface,
                     const core_array<ralm_tetrahedron> &tetrahedra, ralm_interrupt &interrupt,
                     core_array<int8_t> &depths)
{
    surface_tree tree{points, surface, {}, {}};
    CORE_TRY(build_tree(tree));
    core_array<int32_t> front, deeper; // reached without a crossing, and with one
    CORE_TRY(depths.resize(tetrahedra.count));
    for (int32_t i = 0; i < tetrahedra.count; i++) {
        const int32_t *v = tetrahedra[i].v;
        depths[i] = deepest;
        if (v[0] >= 0 && *std::min_element(v, v + 4) < ralm_corners) {
            depths[i] = 0;
            CORE_TRY(front.append(i));
        }
    }
    for (int8_t depth = 0; depth < deepest; depth++) {
        while (front.count > 0) {
            CORE_TRY(interrupt.poll());
            const ralm_tetrahedron &at = tetrahedra[front[--front.count]];
            const ralm_point from = inner_point(points, at);
            for (int k = 0; k < 4; k++) {
                const int32_t next = at.next[k];
                if (next < 0 || depths[next] < deepest)
                    continue;
                const int crossed = crossings_to_neighbour(tree, at, k, from, inner_point(points, tetrahedra[next]));
                if (crossed == 0) {
                    depths[next] = depth;
                    CORE_TRY(front.append(next));
                } else if (crossed == 1) {
                    CORE_TRY(deeper.append(next));
                }
            }
        }
        for (const int32_t next : deeper)
            if (depth + 1 < deepest && depths[next] == deepest) {
                depths[next] = static_cast<int8_t>(depth + 1);
                CORE_TRY(front.append(next));
            }
        deeper.count = 0;
    }
    return core_ok;
}
