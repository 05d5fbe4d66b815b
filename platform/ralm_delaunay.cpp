// Delaunay tetrahedra of points, inserted one by one (Bowyer 1981, Watson 1981): the tetrahedra whose sphere holds the
// new point give way to a star around it. The points come in random rounds, each about twice as large as the one
// before, and along a curve within a round: both keep the search for the tetrahedron around a point short.
#include "ralm.h"

#include <random>

namespace
{

struct ordered_point {
    uint64_t code;
    int32_t point;
};

struct tetrahedraliser {
    const core_array<ralm_point> &points;
    core_array<ralm_tetrahedron> &all;
    core_array<int32_t> free_records;
    core_array<int32_t> cavity; // tetrahedra that give way
    core_array<int32_t> made;
    core_array<int32_t> stamps; // of each tetrahedron: the last point whose sphere test it passed
    core_array<int32_t> first;  // of each point: the first one at its place
    int32_t last = 0;           // a tetrahedron near the last point
};

} // namespace

static const ralm_point &corner(const tetrahedraliser &t, int32_t tetrahedron, int k)
{
    return t.points[t.all[tetrahedron].v[k]];
}

// ---- Order ----

// Every third bit of a number with 21 bits.
static uint64_t spread_bits(uint64_t x)
{
    x = (x | x << 32) & 0x001f00000000ffff;
    x = (x | x << 16) & 0x001f0000ff0000ff;
    x = (x | x << 8) & 0x100f00f00f00f00f;
    x = (x | x << 4) & 0x10c30c30c30c30c3;
    return (x | x << 2) & 0x1249249249249249;
}

static int order_points(const core_array<ralm_point> &points, core_array<ordered_point> &order)
{
    ralm_point low = points[ralm_corners], high = low;
    for (int32_t i = ralm_corners; i < points.count; i++) {
        const ralm_point &p = points[i];
        low = {std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
        high = {std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z)};
    }
    const double scale = 0x1fffff / std::max({high.x - low.x, high.y - low.y, high.z - low.z, 1.0});
    const auto bits = [&](double x, double from) { return spread_bits(static_cast<uint64_t>((x - from) * scale)); };
    CORE_TRY(order.reserve(points.count));
    for (int32_t i = ralm_corners; i < points.count; i++) {
        const ralm_point &p = points[i];
        CORE_TRY(order.append({bits(p.x, low.x) | bits(p.y, low.y) << 1 | bits(p.z, low.z) << 2, i}));
    }
    std::minstd_rand random(1);
    for (int32_t i = order.count - 1; i > 0; i--)
        std::swap(order[i], order[static_cast<int32_t>(random() % static_cast<uint32_t>(i + 1))]);
    for (int32_t end = order.count; end > 0; end /= 2)
        std::sort(order.data + end / 2, order.data + end,
                  [](const ordered_point &a, const ordered_point &b) { return a.code < b.code; });
    return core_ok;
}

// ---- Insertion ----

// The sign of the side of the face opposite corner k on which p lies: positive towards the corner.
static int side_of(const tetrahedraliser &t, int32_t tetrahedron, int k, const ralm_point &p)
{
    const ralm_point *v[4];
    for (int i = 0; i < 4; i++)
        v[i] = i == k ? &p : &corner(t, tetrahedron, i);
    return ralm_orientation(*v[0], *v[1], *v[2], *v[3]);
}

// The tetrahedron that holds a point. Among Delaunay tetrahedra the walk never comes back to one that it left.
static int32_t locate(const tetrahedraliser &t, const ralm_point &p)
{
    int32_t at = t.last, from = -1;
    for (int k = 0; k < 4;) {
        const int32_t next = t.all[at].next[k];
        if (next >= 0 && next != from && side_of(t, at, k, p) < 0) {
            from = at;
            at = next;
            k = 0;
        } else {
            k++;
        }
    }
    return at;
}

static int collect_cavity(tetrahedraliser &t, int32_t point, int32_t start)
{
    t.cavity.count = 0;
    CORE_TRY(t.cavity.append(start));
    t.stamps[start] = point;
    for (int32_t i = 0; i < t.cavity.count; i++)
        for (const int32_t next : t.all[t.cavity[i]].next)
            if (next >= 0 && t.stamps[next] != point &&
                ralm_in_sphere(corner(t, next, 0), corner(t, next, 1), corner(t, next, 2), corner(t, next, 3),
                               t.points[point]) > 0) {
                t.stamps[next] = point;
                CORE_TRY(t.cavity.append(next));
            }
    return core_ok;
}

static int new_record(tetrahedraliser &t, int32_t &record)
{
    if (t.free_records.count > 0) {
        record = t.free_records[--t.free_records.count];
        return core_ok;
    }
    record = t.all.count;
    CORE_TRY(t.stamps.append(0));
    return t.all.append(ralm_tetrahedron{});
}

static int index_of(const int32_t values[4], int32_t value)
{
    return static_cast<int>(std::find(values, values + 4, value) - values);
}

// Puts a tetrahedron on every face of the cavity. The faces of the old ones then name the new ones, as -2 - record.
static int make_star(tetrahedraliser &t, int32_t point)
{
    t.made.count = 0;
    for (const int32_t old : t.cavity)
        for (int k = 0; k < 4; k++) {
            const int32_t outer = t.all[old].next[k];
            if (outer >= 0 && t.stamps[outer] == point)
                continue;
            int32_t record = 0;
            CORE_TRY(new_record(t, record));
            CORE_TRY(t.made.append(record));
            ralm_tetrahedron &star = t.all[record];
            star = t.all[old];
            star.v[k] = point;
            star.next[k] = outer;
            t.stamps[record] = 0;
            if (outer >= 0)
                t.all[outer].next[index_of(t.all[outer].next, old)] = record;
            t.all[old].next[k] = -2 - record;
        }
    return core_ok;
}

// The new tetrahedron on the other side of an edge of the cavity's surface: turns around the edge through the cavity,
// from the face opposite corner `out` of a tetrahedron to the next face on the surface.
static int32_t across_edge(const tetrahedraliser &t, int32_t old, int out, int cross)
{
    for (;;) {
        const ralm_tetrahedron &at = t.all[old];
        const int32_t next = at.next[cross];
        if (next < -1)
            return -2 - next;
        const ralm_tetrahedron &beyond = t.all[next];
        const int32_t shared = at.v[out];
        out = index_of(beyond.next, old); // the corner that `at` does not have
        cross = index_of(beyond.v, shared);
        old = next;
    }
}

static void link_star(tetrahedraliser &t)
{
    for (const int32_t old : t.cavity)
        for (int k = 0; k < 4; k++)
            if (const int32_t made = t.all[old].next[k]; made < -1)
                for (int j = 0; j < 4; j++)
                    if (j != k)
                        t.all[-2 - made].next[j] = across_edge(t, old, k, j);
}

static int insert(tetrahedraliser &t, int32_t point)
{
    const int32_t start = locate(t, t.points[point]);
    for (const int32_t v : t.all[start].v)
        if (t.points[v] == t.points[point]) {
            t.first[v] = std::min(t.first[v], point);
            return core_ok;
        }
    CORE_TRY(collect_cavity(t, point, start));
    CORE_TRY(make_star(t, point));
    link_star(t);
    for (const int32_t old : t.cavity) {
        t.all[old].v[0] = -1;
        CORE_TRY(t.free_records.append(old));
    }
    t.last = t.made[0];
    return core_ok;
}

// ---- All points ----

// Corner i of the cube has the coordinates of the bits of i: x, y, z.
static int cut_cube(tetrahedraliser &t)
{
    constexpr ralm_tetrahedron five[] = {{{0, 3, 5, 6}, {4, 3, 2, 1}},
                                         {{1, 0, 3, 5}, {0, -1, -1, -1}},
                                         {{2, 0, 6, 3}, {0, -1, -1, -1}},
                                         {{4, 0, 5, 6}, {0, -1, -1, -1}},
                                         {{7, 3, 6, 5}, {0, -1, -1, -1}}};
    CORE_TRY(t.all.append(five, 5));
    for (int i = 0; i < 5; i++) {
        ralm_tetrahedron &each = t.all[i];
        if (ralm_orientation(corner(t, i, 0), corner(t, i, 1), corner(t, i, 2), corner(t, i, 3)) < 0) {
            std::swap(each.v[2], each.v[3]);
            std::swap(each.next[2], each.next[3]);
        }
    }
    return t.stamps.resize(5);
}

int ralm_tetrahedralise(const core_array<ralm_point> &points, ralm_interrupt &interrupt,
                        core_array<ralm_tetrahedron> &tetrahedra)
{
    tetrahedraliser t{points, tetrahedra, {}, {}, {}, {}, {}};
    core_array<ordered_point> order;
    CORE_TRY(order_points(points, order));
    CORE_TRY(t.first.resize(points.count));
    for (int32_t i = 0; i < points.count; i++)
        t.first[i] = i;
    CORE_TRY(tetrahedra.reserve(int64_t{7} * points.count));
    CORE_TRY(cut_cube(t));
    for (const ordered_point &next : order) {
        CORE_TRY(interrupt.poll());
        CORE_TRY(insert(t, next.point));
    }
    for (ralm_tetrahedron &each : tetrahedra)
        for (int32_t &v : each.v)
            v = v < 0 ? v : t.first[v];
    return core_ok;
}
