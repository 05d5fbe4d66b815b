// Wires: free curves in space, given by points or by a callback that is sampled on the first request.
#include "cad.h"

#include <cmath>

// Makes wires, evaluates them and hands out their points as a polyline. Each wire leads through
// `first` to the root of its clones, and the points stand in the root's `shape` alone. A wire
// given by points fills that shape when it is made; for a callback, get_shape() has sample() fill
// one on demand and publishes it by compare-and-exchange. The attribute functions work on the
// record they are given, not on the root, and answer core_bad for a null wire.
constexpr int first_steps = 16;      // of a callback wire
// With 16 first steps of at most 2^8 = 256 pieces each, a callback wire gets between 17 and 16 *
// 256 + 1 = 4097 points.
constexpr int halvings = 8;          // of one step at most
// Relative to the chord's length: a chord of 10 allows 0.02. On a circle run through at even
// speed, the first steps of 22.5 degrees are halved five times, to 0.70 degrees, which gives 513
// points.
constexpr double chord_part = 0.002; // a step is halved while its middle lies farther from the chord,
constexpr double off_middle = 0.382; // or this place: the middle of a zigzag may lie on it

// ---- Making and deleting ----

static orvel_cad_wire *new_wire()
{
    orvel_cad_wire *wire = core_make<orvel_cad_wire>();
    if (!wire)
        return nullptr;
    wire->node.kind = node_wire;
    wire->node.record = wire;
    // A new wire is its own root until orvel_cad_wire_clone() overwrites this; later code follows
    // `first` without a null test.
    wire->first = wire;
    return wire;
}

// A clone holds no shape, since get_shape() stores into the root, so freeing a clone leaves the
// shared points in place.
void cad_free_wire(orvel_cad_wire *wire)
{
    core_free(wire->shape.load());
    core_free(wire);
}

// Takes the wire over: on failure it is freed here and the answer is null, so callers return the
// result as it is. The id also becomes the first original id.
static orvel_cad_wire *put_on_cad(orvel_cad_wire *wire, orvel_cad *cad, int32_t id)
{
    wire->is.id = id;
    if (wire->original_ids.append(id) != core_ok || cad_list_append(cad->wires, wire) != core_ok) {
        cad_free_wire(wire);
        return nullptr;
    }
    wire->node.owner = &cad->node;
    return wire;
}

orvel_cad_wire *orvel_cad_wire_new(orvel_cad *cad, int32_t id, double tmin, double tmax, orvel_cad_wire_fn curve,
                                   void *data)
{
    // The comparison refuses a NaN bound too. Without a callback the range is not checked, but
    // such a wire has no points and evaluating it answers core_bad.
    orvel_cad_wire *wire = cad && (!curve || tmin < tmax) ? new_wire() : nullptr;
    if (!wire)
        return nullptr;
    wire->curve = curve;
    wire->curve_data = data;
    wire->range[0] = tmin;
    wire->range[1] = tmax;
    return put_on_cad(wire, cad, id);
}

static int set_points(cad_wire_shape &shape, int32_t count, const double *xyz)
{
    CORE_TRY(shape.t.resize(count));
    // Widened before the product: from 715,827,883 points on, 3 * count would overflow 32 bits.
    CORE_TRY(shape.xyz.append(xyz, 3 * int64_t{count}));
    cad_cumulative_length(3, count, xyz, shape.t.data);
    // The lengths add up, so an infinite or NaN coordinate, or an overflowing sum, shows in the
    // last entry; one test covers all points.
    if (!std::isfinite(shape.t[count - 1]))
        return core_bad;
    return shape.curve.build(count, shape.t.data, shape.xyz.data, shape.xyz.data);
}

orvel_cad_wire *orvel_cad_wire_new_newton1(orvel_cad *cad, int32_t id, int32_t count, const double *xyz)
{
    orvel_cad_wire *wire = cad && count >= 2 && xyz ? new_wire() : nullptr;
    if (!wire)
        return nullptr;
    cad_wire_shape *shape = core_make<cad_wire_shape>();
    // Handed over before it is filled, so that cad_free_wire() releases both when a later step
    // fails.
    wire->shape = shape;
    if (!shape || set_points(*shape, count, xyz) != core_ok) {
        cad_free_wire(wire);
        return nullptr;
    }
    wire->range[1] = shape->t[count - 1];
    return put_on_cad(wire, cad, id);
}

orvel_cad_wire *orvel_cad_wire_clone(orvel_cad_wire *wire)
{
    orvel_cad_wire *clone = wire ? new_wire() : nullptr;
    if (!clone)
        return nullptr;
    clone->curve = wire->curve;
    clone->curve_data = wire->curve_data;
    std::copy_n(wire->range, 2, clone->range);
    // A clone of a clone goes straight to the root: with B cloned from A and C from B, C has
    // source B but first A.
    clone->first = wire->first;
    clone->is = wire->is;
    clone->source = wire;
    if (clone->original_ids.append(wire->original_ids.data, wire->original_ids.count) != core_ok) {
        cad_free_wire(clone);
        return nullptr;
    }
    // Linked last, because the failure path above frees memory and would not undo the link.
    cad_use(clone->node, clone->source_link, wire->node);
    return clone;
}

orvel_cad_wire *orvel_cad_wire_new_copy(orvel_cad_wire *wire)
{
    return orvel_cad_wire_clone(wire);
}

int orvel_cad_wire_attach(orvel_cad_wire *wire, orvel_cad *cad)
{
    if (!wire || !cad || wire->node.owner || wire->node.deleted)
        return core_bad;
    CORE_TRY(cad_list_append(cad->wires, wire));
    cad_join(wire->node, cad->node);
    return core_ok;
}

void orvel_cad_wire_delete(orvel_cad_wire *wire)
{
    if (!wire || wire->node.deleted)
        return;
    if (wire->node.owner)
        cad_list_remove(static_cast<orvel_cad *>(wire->node.owner->record)->wires, 0, wire);
    cad_give_up(wire->node);
}

// ---- Geometry ----

int orvel_cad_wire_curve(orvel_cad_wire *wire, double t, double xyz[3], double dxyz[3], double ddxyz[3])
{
    if (!wire)
        return core_bad;
    // The callback comes first even when samples exist: sample() fills t and xyz but does not
    // build `curve`, so a callback wire must not reach the evaluation below.
    if (wire->curve)
        return cad_answered(wire->curve(t, xyz, dxyz, ddxyz, wire->curve_data), xyz, 3);
    const cad_wire_shape *shape = wire->first->shape.load(std::memory_order_acquire);
    if (!shape)
        return core_bad;
    shape->curve.evaluate(t, xyz, dxyz, ddxyz);
    return core_ok;
}

static int evaluate(const orvel_cad_wire &wire, double t, double xyz[3])
{
    return cad_answered(wire.curve(t, xyz, nullptr, nullptr, wire.curve_data), xyz, 3);
}

static int append_sample(cad_wire_shape &shape, double t, const double xyz[3])
{
    CORE_TRY(shape.t.append(t));
    return shape.xyz.append(xyz, 3);
}

// Projects p onto the chord and holds the foot between a and b. With a = (0,0,0), b = (4,0,0) and
// p = (5,1,0), along is 1.25 and becomes 1, so the answer is 1.41 and not 1: running past an end
// counts as leaving the chord.
static double distance_from_chord(const double a[3], const double b[3], const double p[3], double length)
{
    double along = 0, square = 0;
    for (int k = 0; k < 3 && length > 0; k++)
        along += (p[k] - a[k]) * (b[k] - a[k]) / (length * length);
    along = std::min(std::max(along, 0.0), 1.0);
    for (int k = 0; k < 3; k++) {
        const double d = p[k] - a[k] - along * (b[k] - a[k]);
        square += d * d;
    }
    return std::sqrt(square);
}

// Appends the samples after a, up to and with b.
static int sample_step(const orvel_cad_wire &wire, double ta, const double a[3], double tb, const double b[3],
                       int depth, cad_wire_shape &shape)
{
    if (depth < halvings) {
        const double middle = ta + (tb - ta) / 2;
        double length = 0, xyz[3], other[3];
        CORE_TRY(evaluate(wire, middle, xyz));
        CORE_TRY(evaluate(wire, ta + off_middle * (tb - ta), other));
        for (int k = 0; k < 3; k++)
            length += (b[k] - a[k]) * (b[k] - a[k]);
        length = std::sqrt(length);
        // A step that ends where it began has a tolerance of zero, so a loop is cut open. The
        // comparison must stay strict: on a wire that stands still both sides are 0, and >= would
        // halve down to the limit.
        if (std::max(distance_from_chord(a, b, xyz, length), distance_from_chord(a, b, other, length)) >
            chord_part * length) {
            // The left half goes first to keep t ascending, which the binary search in
            // orvel_cad_wire_get_original_geometry() needs. Both halves reuse the middle point
            // already evaluated.
            CORE_TRY(sample_step(wire, ta, a, middle, xyz, depth + 1, shape));
            return sample_step(wire, middle, xyz, tb, b, depth + 1, shape);
        }
    }
    // Point a is in the shape already, from sample() or the step before.
    return append_sample(shape, tb, b);
}

static int sample(const orvel_cad_wire &wire, cad_wire_shape &shape)
{
    double t = wire.range[0], xyz[3];
    CORE_TRY(evaluate(wire, t, xyz));
    CORE_TRY(append_sample(shape, t, xyz));
    for (int i = 1; i <= first_steps; i++) {
        // The last step takes the end of the range itself, which rounding in the formula might
        // miss.
        const double next =
            i == first_steps ? wire.range[1] : wire.range[0] + (wire.range[1] - wire.range[0]) * i / first_steps;
        double next_xyz[3];
        CORE_TRY(evaluate(wire, next, next_xyz));
        CORE_TRY(sample_step(wire, t, xyz, next, next_xyz, 0, shape));
        t = next;
        std::copy_n(next_xyz, 3, xyz);
    }
    return core_ok;
}

// The points of a wire. Threads that come first at the same time sample it each, since no lock may be held around the
// callback; one of the results stays.
static int get_shape(orvel_cad_wire *wire, const cad_wire_shape **shape)
{
    orvel_cad_wire &first = *wire->first;
    *shape = first.shape.load(std::memory_order_acquire);
    if (*shape)
        return core_ok;
    if (!first.curve)
        return core_bad;
    cad_wire_shape *made = core_make<cad_wire_shape>();
    if (!made)
        return core_no_memory;
    if (const int status = sample(first, *made)) {
        core_free(made);
        return status;
    }
    cad_wire_shape *other = nullptr;
    // Stores over null alone. A thread that comes second finds the winner's shape in `other`,
    // drops its own and returns the winner's, so pointers given out earlier stay valid. The
    // release half makes the filled arrays visible to the acquire load above.
    if (!first.shape.compare_exchange_strong(other, made, std::memory_order_acq_rel)) {
        core_free(made);
        made = other;
    }
    *shape = made;
    return core_ok;
}

// Hands out the root's own arrays, not copies; xyz has three numbers for each t. They go when the
// root's record is freed.
int orvel_cad_wire_get_support_vertices(orvel_cad_wire *wire, int32_t *count, const double **t, const double **xyz)
{
    if (!wire)
        return core_bad;
    const cad_wire_shape *shape = nullptr;
    CORE_TRY(get_shape(wire, &shape));
    core_put(count, shape->t.count);
    core_put(t, shape->t.data);
    core_put(xyz, shape->xyz.data);
    return core_ok;
}

int orvel_cad_wire_get_original_geometry(orvel_cad_wire *wire, double t, orvel_cad_wire **original, double *original_t,
                                         double *range_start, double *range_end)
{
    if (!wire)
        return core_bad;
    while (wire->source)
        wire = wire->source;
    double range[2] = {wire->range[0], wire->range[1]};
    if (wire->curve || wire->shape.load(std::memory_order_relaxed)) {
        const cad_wire_shape *shape = nullptr;
        CORE_TRY(get_shape(wire, &shape));
        const double *at = shape->t.data;
        // With parameters 0, 1, 3, a t of 1 gives above = 2 and near = 1, the interval from 1 to
        // 3; a t of 5 is held to 1 and one of -1 to 0. Each shape has at least two points, so
        // count - 2 is not negative.
        const int32_t above = static_cast<int32_t>(std::upper_bound(at, at + shape->t.count, t) - at);
        const int32_t near = std::min(std::max(above - 1, 0), shape->t.count - 2);
        const int32_t i = cad_interval(shape->t.count, at, t, near);
        range[0] = at[i];
        range[1] = at[i + 1];
    }
    core_put(original, wire);
    core_put(original_t, t);
    core_put(range_start, range[0]);
    core_put(range_end, range[1]);
    return core_ok;
}

// ---- Attributes ----

int orvel_cad_wire_set_id(orvel_cad_wire *wire, int32_t id)
{
    return wire ? cad_set(wire->is.id, id) : core_bad;
}

int orvel_cad_wire_get_id(orvel_cad_wire *wire, int32_t *id)
{
    return wire ? core_get(id, wire->is.id) : core_bad;
}

int orvel_cad_wire_set_uid(orvel_cad_wire *wire, uint32_t uid)
{
    return wire ? cad_set(wire->is.uid, uid) : core_bad;
}

int orvel_cad_wire_get_uid(orvel_cad_wire *wire, uint32_t *uid)
{
    return wire ? core_get(uid, wire->is.uid) : core_bad;
}

int orvel_cad_wire_set_sid(orvel_cad_wire *wire, int32_t sid)
{
    return wire ? cad_set(wire->is.sid, sid) : core_bad;
}

int orvel_cad_wire_get_sid(orvel_cad_wire *wire, int32_t *sid)
{
    return wire ? core_get(sid, wire->is.sid) : core_bad;
}

int orvel_cad_wire_set_tag(orvel_cad_wire *wire, int32_t tag)
{
    return wire ? cad_set(wire->is.tag, tag) : core_bad;
}

int orvel_cad_wire_get_tag(orvel_cad_wire *wire, int32_t *tag)
{
    return wire ? core_get(tag, wire->is.tag) : core_bad;
}

int orvel_cad_wire_set_from_tesselation(orvel_cad_wire *wire, int32_t flag)
{
    return wire ? cad_set(wire->is.from_tessellation, flag) : core_bad;
}

int orvel_cad_wire_get_from_tesselation(orvel_cad_wire *wire, int32_t *flag)
{
    return wire ? core_get(flag, wire->is.from_tessellation) : core_bad;
}

int orvel_cad_wire_reset_original_id(orvel_cad_wire *wire)
{
    if (!wire)
        return core_bad;
    wire->original_ids.count = 0;
    return core_ok;
}

int orvel_cad_wire_add_original_id(orvel_cad_wire *wire, int32_t id)
{
    return wire ? wire->original_ids.append(id) : core_bad;
}

int orvel_cad_wire_get_original_id_count(orvel_cad_wire *wire, int32_t *count)
{
    return wire ? core_get(count, wire->original_ids.count) : core_bad;
}

int orvel_cad_wire_get_original_id(orvel_cad_wire *wire, int32_t index, int32_t *id)
{
    return wire ? cad_get_entry(wire->original_ids, index, id) : core_bad;
}

int orvel_cad_wire_set_extremities(orvel_cad_wire *wire, int32_t first, int32_t last)
{
    return wire ? cad_set_ends(wire->is.ends, first, last) : core_bad;
}

int orvel_cad_wire_get_extremities(orvel_cad_wire *wire, int32_t *first, int32_t *last)
{
    return wire ? cad_get_ends(wire->is.ends, first, last) : core_bad;
}

int orvel_cad_wire_set_extremities_tag(orvel_cad_wire *wire, int32_t first, int32_t last)
{
    return wire ? cad_set_ends(wire->is.end_tags, first, last) : core_bad;
}

int orvel_cad_wire_get_extremities_tag(orvel_cad_wire *wire, int32_t *first, int32_t *last)
{
    return wire ? cad_get_ends(wire->is.end_tags, first, last) : core_bad;
}

int orvel_cad_wire_set_extremities_artificial_property(orvel_cad_wire *wire, int32_t first, int32_t last)
{
    return wire ? cad_set_end_flags(wire->is.end_artificial, first, last) : core_bad;
}

int orvel_cad_wire_get_extremities_artificial_property(orvel_cad_wire *wire, int32_t *first, int32_t *last)
{
    return wire ? cad_get_ends(wire->is.end_artificial, first, last) : core_bad;
}

int orvel_cad_wire_set_discrete_definition(orvel_cad_wire *wire, orvel_mesh *mesh)
{
    return wire && mesh ? cad_set(wire->is.mesh, mesh) : core_bad;
}

int orvel_cad_wire_has_discrete_definition(orvel_cad_wire *wire, int32_t *flag)
{
    return wire ? core_get(flag, wire->is.mesh != nullptr) : core_bad;
}

int orvel_cad_wire_get_discrete_definition(orvel_cad_wire *wire, orvel_mesh **mesh)
{
    // Without a mesh the answer is core_bad and `mesh` stays unwritten.
    return wire && wire->is.mesh ? core_get(mesh, wire->is.mesh) : core_bad;
}
