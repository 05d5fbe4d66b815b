// The spaces that a surface parts. What lies between two triangles around a side is one space: so a sheet has the same
// one before and behind it, a closed surface parts its inside from the rest, and bodies that share a wall have an
// inside each. What lies around such a piece of the surface is the air, or the material of the body whose cavity the
// piece is.
#include "proximity/proximity.h"

#include <algorithm>

namespace
{

// Every component has a space before it and one behind it; those that turn out to be the same are joined.
struct space_finder {
    prox_surface &surface;
    buffer<int> same = {};       // the least number of each space, known after flatten()
    buffer<double> volumes = {}; // six times; not positive for what lies around a piece of the surface
    int shortest = 0, longest = 0; // axes of the surface's box

    static int before(int component) { return 2 * component; } // from 2; 0 is the air
    static int behind(int component) { return 2 * component + 1; }

    void join(int a, int b)
    {
        while (same[a] != a)
            a = same[a];
        while (same[b] != b)
            b = same[b];
        same[std::max(a, b)] = std::min(a, b);
    }
    void flatten()
    {
        for (int &space : same)
            space = same[space];
    }
};

// A line through a piece of the surface, to see what that lies in. It runs along the shortest axis, where it meets the
// fewest other pieces.
struct space_probe {
    int space; // around the piece
    double width = -1;
    vec3 at = {}; // on the triangle that is widest across the line
};

struct probe_hit {
    int probe;
    double at;
    int from, to; // spaces
};

} // namespace

static void join_around(space_finder &spaces, prox_side *first, prox_side *last)
{
    const prox_surface &surface = spaces.surface;
    const vec3 axis = surface.vertices[first->b].xyz - surface.vertices[first->a].xyz;
    const auto runs_along = [&](const prox_side &s) {
        const int(&v)[3] = surface.triangles[s.triangle].vertices;
        return v[(std::find(v, v + 3, s.a) - v + 1) % 3] == s.b;
    };
    const auto inwards = [&](const prox_side &s) { // from the side into the triangle
        return (runs_along(s) ? 1 : -1) * cross(surface.triangles[s.triangle].normal, axis);
    };
    const vec3 x = inwards(*first), y = cross(axis, x) / length(axis);
    const auto angle = [&](const prox_side &s) { return std::atan2(dot(inwards(s), y), dot(inwards(s), x)); };
    std::sort(first, last, [&](const prox_side &p, const prox_side &q) { return angle(p) < angle(q); });
    for (const prox_side *s = first; s < last; s++) {
        const prox_side &next = s + 1 < last ? s[1] : *first;
        const int its = surface.triangles[s->triangle].component, other = surface.triangles[next.triangle].component;
        spaces.join(runs_along(*s) ? spaces.before(its) : spaces.behind(its),
                    runs_along(next) ? spaces.behind(other) : spaces.before(other));
    }
}

static int measure(space_finder &spaces)
{
    const prox_surface &surface = spaces.surface;
    buffer<double> behind; // of a component by itself
    TRY(behind.resize(surface.components.count));
    TRY(spaces.volumes.resize(spaces.same.count));
    for (int i = 1; i < surface.triangles.count; i++) {
        const prox_triangle &t = surface.triangles[i];
        const auto corner = [&](int k) { return surface.vertices[t.vertices[k]].xyz - surface.low; };
        behind[t.component] += dot(corner(0), cross(corner(1), corner(2)));
    }
    for (int c = 1; c < surface.components.count; c++) {
        spaces.volumes[spaces.same[spaces.before(c)]] -= behind[c];
        spaces.volumes[spaces.same[spaces.behind(c)]] += behind[c];
    }
    return status_ok;
}

// One for each space that lies around something, ordered along the longest axis.
static int place_probes(const space_finder &spaces, buffer<space_probe> &probes)
{
    const prox_surface &surface = spaces.surface;
    buffer<int> numbers; // of the probe of each space, from 1
    TRY(numbers.resize(spaces.same.count));
    for (int i = 1; i < surface.triangles.count; i++) {
        const prox_triangle &t = surface.triangles[i];
        const vec3 &a = surface.vertices[t.vertices[0]].xyz, &b = surface.vertices[t.vertices[1]].xyz,
                   &c = surface.vertices[t.vertices[2]].xyz;
        const double width = std::abs(cross(b - a, c - a)[spaces.shortest]);
        for (const int side : {spaces.before(t.component), spaces.behind(t.component)}) {
            const int space = spaces.same[side];
            if (spaces.volumes[space] > 0)
                continue;
            if (!numbers[space]) {
                TRY(probes.append({space}));
                numbers[space] = probes.count;
            }
            if (space_probe &probe = probes[numbers[space] - 1]; width > probe.width) {
                probe.width = width;
                probe.at = 0.31 * a + 0.47 * b + 0.22 * c; // where regular meshes have no side
            }
        }
    }
    std::sort(probes.begin(), probes.end(),
              [axis = spaces.longest](const space_probe &p, const space_probe &q) { return p.at[axis] < q.at[axis]; });
    return status_ok;
}

// Where the probes pass from one space into another, probe by probe and in the order of their way.
static int find_hits(const space_finder &spaces, const buffer<space_probe> &probes, buffer<probe_hit> &hits)
{
    const prox_surface &surface = spaces.surface;
    const int along = spaces.shortest, across = spaces.longest;
    const auto lies_below = [across](const space_probe &probe, double level) { return probe.at[across] < level; };
    for (int i = 1; i < surface.triangles.count; i++) {
        const prox_triangle &t = surface.triangles[i];
        const int before = spaces.same[spaces.before(t.component)], behind = spaces.same[spaces.behind(t.component)];
        if (before == behind)
            continue;
        const vec3 *const corners[3] = {&surface.vertices[t.vertices[0]].xyz, &surface.vertices[t.vertices[1]].xyz,
                                        &surface.vertices[t.vertices[2]].xyz};
        const auto [low, high] = std::minmax({(*corners[0])[across], (*corners[1])[across], (*corners[2])[across]});
        for (const space_probe *probe = std::lower_bound(probes.begin(), probes.end(), low, lies_below);
             probe < probes.end() && probe->at[across] <= high; probe++) {
            double parts[3], whole = 0, height = 0; // of the triangle as seen along the line
            for (int k = 0; k < 3; k++) {
                parts[k] = cross(*corners[(k + 1) % 3] - probe->at, *corners[(k + 2) % 3] - probe->at)[along];
                whole += parts[k];
                height += parts[k] * (*corners[k])[along];
            }
            if (whole == 0 || std::any_of(parts, parts + 3, [&](double part) { return part * whole < 0; }))
                continue;
            const int number = static_cast<int>(probe - probes.begin());
            TRY(hits.append({number, height / whole, whole > 0 ? behind : before, whole > 0 ? before : behind}));
        }
    }
    std::sort(hits.begin(), hits.end(), [](const probe_hit &p, const probe_hit &q) {
        return p.probe != q.probe ? p.probe < q.probe : p.at < q.at;
    });
    return status_ok;
}

// The place on a probe that lies deepest inside the piece of the surface around which its space lies: bodies that touch
// lie a little in each other at their facets.
static double deepest(int space, double start, const probe_hit *first, const probe_hit *last)
{
    double middle = start, entered = start, longest = 0;
    for (const probe_hit *hit = first; hit < last; hit++) {
        if (hit->from == space)
            entered = hit->at;
        else if (hit->to == space && hit->at - entered > longest) {
            longest = hit->at - entered;
            middle = entered + longest / 2;
        }
    }
    return middle;
}

// A piece inside one larger body is a cavity of it. Inside two it is a body of its own, in the cavity of the outer one.
static int find_surroundings(space_finder &spaces)
{
    buffer<space_probe> probes;
    buffer<probe_hit> hits;
    buffer<int> seen; // the last probe, from 1, that met a space
    TRY(place_probes(spaces, probes));
    TRY(find_hits(spaces, probes, hits));
    TRY(seen.resize(spaces.same.count));
    const probe_hit *first = hits.begin(), *last;
    for (int number = 0; number < probes.count; number++, first = last) {
        for (last = first; last < hits.end() && last->probe == number;)
            last++;
        const space_probe &probe = probes[number];
        const double place = deepest(probe.space, probe.at[spaces.shortest], first, last);
        int depth = 0, around = 0;
        const probe_hit *hit = std::partition_point(first, last, [&](const probe_hit &h) { return h.at < place; });
        while (hit > first) {
            hit--;
            for (const int space : {hit->from, hit->to}) {
                const bool is_new = std::exchange(seen[space], number + 1) != number + 1;
                if (!is_new || space == hit->from || !(spaces.volumes[space] > -spaces.volumes[probe.space]))
                    continue;
                depth++;
                if (!around || spaces.volumes[space] < spaces.volumes[around])
                    around = space;
            }
        }
        spaces.join(probe.space, depth % 2 ? around : prox_air);
    }
    return status_ok;
}

int prox_find_spaces(prox_surface &surface)
{
    space_finder spaces{surface};
    const vec3 extent = surface.high - surface.low;
    for (const int axis : {1, 2}) {
        spaces.shortest = extent[axis] < extent[spaces.shortest] ? axis : spaces.shortest;
        spaces.longest = extent[axis] >= extent[spaces.longest] ? axis : spaces.longest; // a cube's differ, too
    }
    TRY(spaces.same.resize(2 * surface.components.count));
    for (int i = 0; i < spaces.same.count; i++)
        spaces.same[i] = i;
    prox_for_each_side(surface, [&](prox_side *first, prox_side *last) {
        if (last - first != 2)
            join_around(spaces, first, last);
    });
    spaces.flatten();
    TRY(measure(spaces));
    TRY(find_surroundings(spaces));
    spaces.flatten();
    for (int c = 1; c < surface.components.count; c++) {
        surface.components[c].before = spaces.same[spaces.before(c)];
        surface.components[c].behind = spaces.same[spaces.behind(c)];
    }
    return status_ok;
}
