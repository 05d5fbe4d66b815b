// Edges made through points: the points themselves, the edges they came from, and the 3D curve through them.
//
// Between two points that came from one edge, the 3D curve follows the curve of that edge, else the surface of the
// face; what is missing there to the given points (a joining tolerance) is spread over the interval. Such a gap is
// worked out at the first question and kept: without that, an edge of an edge of an edge would evaluate the first one
// 27 times.
#include "cad.h"

#include <cmath>
#include <memory>

constexpr double repeated_point = 1e-9; // of the edge's length in uv

enum gap_base : uint8_t { gap_straight, gap_edge, gap_surface };

struct cad_gap {
    gap_base base;
    orvel_cad_curve3d_fn curve; // of the associated edge when the gap was worked out
    void *data;
    double start[3], end[3];
};

enum gap_state : uint8_t { gap_unknown, gap_being_written, gap_known };

struct cad_kept_gap {
    std::atomic<gap_state> state{gap_unknown};
    cad_gap gap; // once it is known
};

cad_edge_shape::~cad_edge_shape()
{
    orvel_free(gaps.load());
}

// Lists the support vertices when some point is repeated: each place once, the last point always.
static int leave_out_repeated(cad_edge_shape &shape)
{
    const int32_t n = shape.count;
    const double *t = shape.t();
    const double near = repeated_point * t[n - 1];
    core_array<int32_t> kept;
    CORE_TRY(kept.reserve(n));
    for (int32_t i = 0; i < n; i++) {
        if (i + 1 == n) {
            while (kept.count > 1 && t[i] - t[kept[kept.count - 1]] <= near)
                kept.count--;
        } else if (i > 0 && t[i] - t[kept[kept.count - 1]] <= near) {
            continue;
        }
        kept.data[kept.count++] = i;
    }
    shape.support_count = kept.count;
    if (kept.count == n)
        return core_ok;
    CORE_TRY(shape.support.resize(6 * int64_t{kept.count}));
    double *to_t = shape.support.data, *to_uv = to_t + kept.count, *to_xyz = to_uv + 2 * int64_t{kept.count};
    for (const int64_t i : kept) {
        *to_t++ = t[i];
        to_uv = std::copy_n(shape.uv() + 2 * i, 2, to_uv);
        to_xyz = std::copy_n(shape.xyz() + 3 * i, 3, to_xyz);
    }
    return core_ok;
}

static int associate(cad_edge_shape &shape, orvel_cad_edge *const *edges, const double *parameters)
{
    CORE_TRY(shape.from.reserve(shape.count));
    core_array<orvel_cad_edge *> all;
    for (int32_t i = 0; i < shape.count; i++) {
        shape.from.data[shape.from.count++] = {edges[i], edges[i] ? parameters[i] : 0.0};
        if (edges[i] && (i == 0 || edges[i] != edges[i - 1]))
            CORE_TRY(all.append(edges[i]));
    }
    std::sort(all.begin(), all.end(), std::less<>());
    all.count = static_cast<int32_t>(std::unique(all.begin(), all.end()) - all.begin());
    CORE_TRY(shape.links.resize(all.count));
    for (int32_t i = 0; i < all.count; i++)
        shape.links[i].target = &all[i]->node;
    return leave_out_repeated(shape);
}

static int fill_shape(cad_edge_shape &shape, const double *uv, const double *xyz, orvel_cad_edge *const *edges,
                      const double *parameters)
{
    const int64_t n = shape.count;
    CORE_TRY(shape.points.reserve(6 * n));
    shape.points.count = static_cast<int32_t>(6 * n);
    double *t = shape.points.data;
    cad_cumulative_length(2, shape.count, uv, t);
    if (!std::isfinite(t[n - 1]) || !cad_are_numbers(xyz, 3 * n))
        return core_bad;
    std::copy_n(uv, 2 * n, t + n);
    std::copy_n(xyz, 3 * n, t + 3 * n);
    CORE_TRY(shape.curve.build(shape.count, t, shape.uv(), shape.xyz()));
    return edges ? associate(shape, edges, parameters) : core_ok;
}

cad_edge_shape *cad_make_shape(orvel_cad_face *face, int32_t count, const double *uv, const double *xyz,
                               orvel_cad_edge *const *edges, const double *parameters)
{
    cad_edge_shape *shape = core_make<cad_edge_shape>();
    if (!shape)
        return nullptr;
    shape->face = face;
    shape->count = shape->support_count = count;
    if (fill_shape(*shape, uv, xyz, edges, parameters) == core_ok)
        return shape;
    core_free(shape);
    return nullptr;
}

// The edge from which both ends of an interval came.
static orvel_cad_edge *edge_under(const cad_edge_shape &shape, int32_t i)
{
    return shape.from[i].edge == shape.from[i + 1].edge ? shape.from[i].edge : nullptr;
}

// The better curve at a part of interval i, without the gap.
static int evaluate_base(const cad_edge_shape &shape, int32_t i, double part, gap_base base, double xyz[3])
{
    if (base == gap_edge) {
        const double a = shape.from[i].t, b = shape.from[i + 1].t;
        return orvel_cad_edge_curve3d(shape.from[i].edge, (1 - part) * a + part * b, xyz);
    }
    const double *a = shape.uv() + 2 * int64_t{i};
    const double uv[2] = {(1 - part) * a[0] + part * a[2], (1 - part) * a[1] + part * a[3]};
    return orvel_cad_face_surface(shape.face, uv, xyz, nullptr, nullptr, nullptr, nullptr, nullptr);
}

static cad_gap find_gap(const cad_edge_shape &shape, int32_t i)
{
    cad_gap gap{};
    if (orvel_cad_edge *edge = edge_under(shape, i)) {
        gap.curve = edge->curve3d;
        gap.data = edge->curve3d_data;
    }
    const double *given = shape.xyz() + 3 * int64_t{i};
    for (const gap_base base : {gap_edge, gap_surface}) {
        if (base == gap_edge && !gap.curve)
            continue;
        if (evaluate_base(shape, i, 0, base, gap.start) != 0 || evaluate_base(shape, i, 1, base, gap.end) != 0)
            continue;
        gap.base = base;
        for (int k = 0; k < 3; k++) {
            gap.start[k] = given[k] - gap.start[k];
            gap.end[k] = given[3 + k] - gap.end[k];
        }
        break;
    }
    return gap;
}

// Where the gaps of a shape are kept; null without memory.
static cad_kept_gap *gap_table(cad_edge_shape &shape)
{
    cad_kept_gap *table = shape.gaps.load(std::memory_order_acquire);
    if (table)
        return table;
    const auto count = static_cast<size_t>(shape.count - 1);
    table = static_cast<cad_kept_gap *>(orvel_malloc(sizeof(cad_kept_gap) * count));
    if (!table)
        return nullptr;
    std::uninitialized_default_construct_n(table, count);
    cad_kept_gap *other = nullptr;
    if (shape.gaps.compare_exchange_strong(other, table, std::memory_order_acq_rel))
        return table;
    orvel_free(table);
    return other;
}

// The gap of an interval. Every thread that comes before it is known works it out: user functions run meanwhile, so no
// lock may be held.
static cad_gap gap_of(cad_edge_shape &shape, int32_t i)
{
    cad_kept_gap *kept = gap_table(shape);
    if (kept && kept[i].state.load(std::memory_order_acquire) == gap_known) {
        const cad_gap &gap = kept[i].gap;
        const orvel_cad_edge *edge = edge_under(shape, i);
        if (!edge || (edge->curve3d == gap.curve && edge->curve3d_data == gap.data))
            return gap;
    }
    const cad_gap gap = find_gap(shape, i);
    gap_state state = gap_unknown;
    if (kept && kept[i].state.compare_exchange_strong(state, gap_being_written, std::memory_order_relaxed)) {
        kept[i].gap = gap;
        kept[i].state.store(gap_known, std::memory_order_release);
    }
    return gap;
}

int cad_shape_curve3d(double t, double xyz[3], void *data)
{
    cad_edge_shape &shape = *static_cast<cad_edge_shape *>(data);
    const double *at = shape.t();
    t = t > at[0] ? std::min(t, at[shape.count - 1]) : at[0];
    const int32_t i = shape.curve.find(t);
    const double *a = shape.xyz() + 3 * int64_t{i};
    const double step = at[i + 1] - at[i];
    const double part = step > 0 ? (t - at[i]) / step : t >= at[shape.count - 1] ? 1.0 : 0.0;
    if (shape.from.count > 0 && part > 0 && part < 1) {
        const cad_gap gap = gap_of(shape, i);
        if (gap.base != gap_straight && evaluate_base(shape, i, part, gap.base, xyz) == 0) {
            for (int k = 0; k < 3; k++)
                xyz[k] += (1 - part) * gap.start[k] + part * gap.end[k];
            return core_ok;
        }
    }
    for (int k = 0; k < 3; k++)
        xyz[k] = (1 - part) * a[k] + part * a[3 + k];
    return core_ok;
}
