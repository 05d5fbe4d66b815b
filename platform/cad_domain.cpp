// Whether a point lies in the part of the parameter plane that a face's edges bound.
//
// The bounding polygons are cut into a grid. Each cell knows its segments and whether its centre (a point near the
// middle, off any regular spacing) is inside; a query walks from its point to that centre, first along u, then along v,
// and counts the segments that it crosses.
#include "cad.h"

#include <cmath>

constexpr int callback_steps = 65;   // of a bounding edge without support vertices
constexpr double joint = 1e-8;       // of the domain's extent: ends of edges closer than this are one corner
constexpr double rounding = 1e-14;   // of the coordinates: a point this close to a bounding edge is on it
constexpr double cell_margin = 1e-6; // of a cell: a segment this close to a cell is listed there too
constexpr int32_t most_cells = 1024; // in one direction
constexpr double centre[2] = {0.4871938276401923, 0.5174062918365271}; // of a cell, in parts of it

struct domain_segment {
    double a[2], b[2]; // a comes first in v, then in u, so that equal segments are treated alike
};

struct cad_domain {
    uint32_t revision = 0; // of the edges that it was made from
    cad_domain *previous = nullptr;
    double low[2] = {}, high[2] = {}; // of the bounding edges; empty without any
    double cell[2] = {};              // size of a cell
    double on_edge = 0;               // distance within which a point is on an edge
    int32_t cells = 0;                // in each direction
    core_array<domain_segment> segments;
    core_array<int32_t> first; // of the segments of every cell, in `items`
    core_array<int32_t> items;
    core_array<uint8_t> inside; // the centre of every cell

    double centre_of(int k, int32_t i) const { return low[k] + (i + centre[k]) * cell[k]; }
    int32_t cell_at(int k, double x) const
    {
        const double place = (x - low[k]) / cell[k];
        return place > 0 ? static_cast<int32_t>(std::min(place, cells - 1.0)) : 0;
    }
};

void cad_domain_free(cad_domain *domain)
{
    while (domain) {
        cad_domain *previous = domain->previous;
        core_free(domain);
        domain = previous;
    }
}

void cad_border_changed(orvel_cad_face *face)
{
    face->border_revision.fetch_add(1, std::memory_order_relaxed);
    cad_domain_free(face->domain.exchange(nullptr));
}

// ---- The bounding polygons ----

struct border {
    core_array<double> uv;      // of all chains
    core_array<int32_t> begins; // first point of every chain, then the point count
};

static int add_chain(border &lines, orvel_cad_edge *edge)
{
    const int32_t begin = lines.uv.count / 2;
    int32_t count = 0;
    const double *uv = nullptr;
    CORE_TRY(orvel_cad_edge_get_support_vertices(edge, &count, nullptr, &uv, nullptr));
    if (count > 0) {
        CORE_TRY(lines.uv.append(uv, 2 * int64_t{count}));
    } else if (edge->kind == curve_segment || edge->curve) {
        const int steps = edge->kind == curve_segment ? 1 : callback_steps;
        const double *range = edge->is.range;
        for (int i = 0; i <= steps; i++) {
            const double t = i == steps ? range[1] : range[0] + (range[1] - range[0]) * i / steps;
            double point[2];
            CORE_TRY(orvel_cad_edge_curve(edge, t, point, nullptr, nullptr));
            CORE_TRY(lines.uv.append(point, 2));
        }
    } else {
        return core_ok; // given by a mesh alone
    }
    return lines.begins.append(begin);
}

// Moves the ends of chains that meet to one place, so that no walk slips through a joint.
static int close_joints(border &lines, const double extent[2])
{
    core_array<int32_t> ends;
    double *uv = lines.uv.data;
    for (int32_t i = 0; i + 1 < lines.begins.count; i++) {
        CORE_TRY(ends.append(lines.begins[i]));
        CORE_TRY(ends.append(lines.begins[i + 1] - 1));
    }
    const auto by = [uv](int k) {
        return [uv, k](int32_t a, int32_t b) {
            const double x = uv[2 * int64_t{a} + k], y = uv[2 * int64_t{b} + k];
            return x < y || (x == y && a < b);
        };
    };
    const auto is_near = [&](int32_t a, int32_t b, int k) {
        return std::fabs(uv[2 * int64_t{a} + k] - uv[2 * int64_t{b} + k]) <= joint * extent[k];
    };
    std::sort(ends.begin(), ends.end(), by(0));
    for (int32_t i = 0, j; i < ends.count; i = j) {
        for (j = i + 1; j < ends.count && is_near(ends[j - 1], ends[j], 0);)
            j++;
        std::sort(ends.begin() + i, ends.begin() + j, by(1));
        for (int32_t k = i + 1; k < j; k++)
            if (is_near(ends[k - 1], ends[k], 1))
                std::copy_n(uv + 2 * int64_t{ends[k - 1]}, 2, uv + 2 * int64_t{ends[k]});
    }
    return core_ok;
}

static int make_segments(orvel_cad_face *face, cad_domain &domain)
{
    border lines;
    for (orvel_cad_edge *edge : face->edges)
        if (!(edge->is.properties & cad_edge_internal))
            CORE_TRY(add_chain(lines, edge));
    if (lines.begins.count == 0)
        return core_ok;
    CORE_TRY(lines.begins.append(lines.uv.count / 2));

    double extent[2], size = 0;
    for (int k = 0; k < 2; k++) {
        domain.low[k] = domain.high[k] = lines.uv[k];
        for (int64_t i = k; i < lines.uv.count; i += 2) {
            if (!std::isfinite(lines.uv[i]))
                return core_bad;
            domain.low[k] = std::min(domain.low[k], lines.uv[i]);
            domain.high[k] = std::max(domain.high[k], lines.uv[i]);
        }
        extent[k] = domain.high[k] - domain.low[k];
        size = std::max({size, std::fabs(domain.low[k]), std::fabs(domain.high[k])});
    }
    domain.on_edge = rounding * size;
    CORE_TRY(close_joints(lines, extent));

    CORE_TRY(domain.segments.reserve(lines.uv.count / 2));
    for (int32_t chain = 0; chain + 1 < lines.begins.count; chain++) {
        for (int64_t i = lines.begins[chain]; i + 1 < lines.begins[chain + 1]; i++) {
            const double *a = lines.uv.data + 2 * i, *b = a + 2;
            if (a[1] > b[1] || (a[1] == b[1] && a[0] > b[0]))
                std::swap(a, b);
            domain.segments.data[domain.segments.count++] = {{a[0], a[1]}, {b[0], b[1]}};
        }
    }
    return core_ok;
}

// ---- The grid ----

// Coordinate 1 - k of a segment where its coordinate k is x. The segment is crossed there by `crosses`.
static double across(const domain_segment &s, int k, double x)
{
    return s.a[1 - k] + (x - s.a[k]) / (s.b[k] - s.a[k]) * (s.b[1 - k] - s.a[1 - k]);
}

static bool crosses(const domain_segment &s, int k, double x)
{
    return (s.a[k] > x) != (s.b[k] > x);
}

// Calls visit(cell) for every cell that the segment touches.
template <class function> static void for_each_cell(const cad_domain &domain, const domain_segment &s, function &&visit)
{
    const double margin[2] = {cell_margin * domain.cell[0], cell_margin * domain.cell[1]};
    const int32_t last = domain.cell_at(1, s.b[1] + margin[1]);
    for (int32_t j = domain.cell_at(1, s.a[1] - margin[1]); j <= last; j++) {
        const double below = domain.low[1] + j * domain.cell[1] - margin[1];
        const double above = below + domain.cell[1] + 2 * margin[1];
        const double u1 = crosses(s, 1, below) ? across(s, 1, below) : s.a[0];
        const double u2 = crosses(s, 1, above) ? across(s, 1, above) : s.b[0];
        const int32_t end = domain.cell_at(0, std::max(u1, u2) + margin[0]);
        for (int32_t i = domain.cell_at(0, std::min(u1, u2) - margin[0]); i <= end; i++)
            visit(j * domain.cells + i);
    }
}

static int fill_cells(cad_domain &domain)
{
    const int32_t n = domain.cells * domain.cells;
    CORE_TRY(domain.first.resize(int64_t{n} + 1));
    int64_t total = 0;
    for (const domain_segment &s : domain.segments)
        for_each_cell(domain, s, [&](int32_t cell) {
            domain.first[cell + 1]++;
            total++;
        });
    CORE_TRY(domain.items.resize(total));
    for (int32_t i = 0; i < n; i++)
        domain.first[i + 1] += domain.first[i];
    for (int32_t s = domain.segments.count; s-- > 0;)
        for_each_cell(domain, domain.segments[s], [&](int32_t cell) { domain.items[--domain.first[cell + 1]] = s; });
    // Every entry now holds the begin of the cell before it.
    for (int32_t i = 0; i < n; i++)
        domain.first[i] = domain.first[i + 1];
    domain.first[n] = domain.items.count;
    return core_ok;
}

// Along the line through the centres of each row, the inside changes at every segment.
static int classify_centres(cad_domain &domain)
{
    CORE_TRY(domain.inside.resize(int64_t{domain.cells} * domain.cells));
    for (const domain_segment &s : domain.segments) {
        const int32_t last = domain.cell_at(1, s.b[1]);
        for (int32_t j = domain.cell_at(1, s.a[1]); j <= last; j++) {
            const double v = domain.centre_of(1, j);
            if (!crosses(s, 1, v))
                continue;
            const double u = across(s, 1, v);
            int32_t i = domain.cell_at(0, u);
            while (i < domain.cells && !(u < domain.centre_of(0, i)))
                i++;
            if (i < domain.cells)
                domain.inside[j * domain.cells + i] ^= 1;
        }
    }
    for (int32_t j = 0; j < domain.cells; j++)
        for (int32_t i = 1; i < domain.cells; i++)
            domain.inside[j * domain.cells + i] ^= domain.inside[j * domain.cells + i - 1];
    return core_ok;
}

static int build(orvel_cad_face *face, cad_domain &domain)
{
    CORE_TRY(make_segments(face, domain));
    if (domain.segments.count == 0)
        return core_ok;
    domain.cells = static_cast<int32_t>(std::min(2 * std::sqrt(domain.segments.count) + 1, most_cells + 0.0));
    for (int k = 0; k < 2; k++) {
        const double extent = domain.high[k] - domain.low[k];
        domain.cell[k] = extent > 0 ? extent / domain.cells : 1;
    }
    CORE_TRY(fill_cells(domain));
    return classify_centres(domain);
}

// The domain of the face as its edges are now. Threads that come first at the same time build it each, since no lock
// may be held around the edges' callbacks; one of the results stays. A domain that became old because the source of a
// clone changed is kept until the clone goes: another thread may be looking at its revision.
static int domain_of(orvel_cad_face *face, const cad_domain **domain)
{
    uint32_t revision = 0;
    for (const orvel_cad_face *from = face; from; from = from->border_face)
        revision += from->border_revision.load(std::memory_order_relaxed);
    cad_domain *known = face->domain.load(std::memory_order_acquire);
    while (!known || known->revision != revision) {
        cad_domain *made = core_make<cad_domain>();
        if (!made)
            return core_no_memory;
        if (const int status = build(face, *made)) {
            core_free(made);
            return status;
        }
        made->revision = revision;
        made->previous = known;
        if (face->domain.compare_exchange_strong(known, made, std::memory_order_acq_rel)) {
            known = made;
        } else {
            core_free(made);
        }
    }
    *domain = known;
    return core_ok;
}

// ---- Queries ----

static double square_distance(const domain_segment &s, const double p[2])
{
    const double d[2] = {s.b[0] - s.a[0], s.b[1] - s.a[1]};
    const double length = d[0] * d[0] + d[1] * d[1];
    double along = length > 0 ? ((p[0] - s.a[0]) * d[0] + (p[1] - s.a[1]) * d[1]) / length : 0;
    along = std::min(std::max(along, 0.0), 1.0);
    const double u = p[0] - s.a[0] - along * d[0], v = p[1] - s.a[1] - along * d[1];
    return u * u + v * v;
}

static bool is_near_edge(const cad_domain &domain, const double uv[2], double tolerance)
{
    const int32_t u1 = domain.cell_at(0, uv[0] - tolerance), u2 = domain.cell_at(0, uv[0] + tolerance);
    const int32_t v1 = domain.cell_at(1, uv[1] - tolerance), v2 = domain.cell_at(1, uv[1] + tolerance);
    for (int32_t j = v1; j <= v2; j++)
        for (int32_t k = domain.first[j * domain.cells + u1]; k < domain.first[j * domain.cells + u2 + 1]; k++)
            if (square_distance(domain.segments[domain.items[k]], uv) <= tolerance * tolerance)
                return true;
    return false;
}

static bool is_inside(const cad_domain &domain, const double uv[2])
{
    for (int k = 0; k < 2; k++)
        if (uv[k] < domain.low[k] || uv[k] > domain.high[k])
            return false;
    const int32_t i = domain.cell_at(0, uv[0]), j = domain.cell_at(1, uv[1]);
    const int32_t cell = j * domain.cells + i;
    const double u = domain.centre_of(0, i), v = domain.centre_of(1, j);
    bool inside = domain.inside[cell] != 0;
    for (int32_t k = domain.first[cell]; k < domain.first[cell + 1]; k++) {
        const domain_segment &s = domain.segments[domain.items[k]];
        if (crosses(s, 1, uv[1])) {
            const double at = across(s, 1, uv[1]);
            inside ^= (at > uv[0]) != (at > u);
        }
        if (crosses(s, 0, u)) {
            const double at = across(s, 0, u);
            inside ^= (at > uv[1]) != (at > v);
        }
    }
    return inside;
}

int orvel_cad_face_check_uv(orvel_cad_face *face, const double uv[2], double tolerance, int32_t *inside)
{
    if (!face || !uv || !inside || !(tolerance >= 0) || std::isnan(uv[0]) || std::isnan(uv[1]))
        return core_bad;
    const cad_domain *domain = nullptr;
    CORE_TRY(domain_of(face, &domain));
    if (domain->segments.count > 0) {
        *inside = is_inside(*domain, uv) || is_near_edge(*domain, uv, std::max(tolerance, domain->on_edge));
        return core_ok;
    }
    bool is_in = true;
    for (int k = 0; k < 2 && face->is.has_range; k++)
        is_in &= uv[k] >= face->is.range[k][0] - tolerance && uv[k] <= face->is.range[k][1] + tolerance;
    *inside = is_in;
    return core_ok;
}
