// Edges: making them, the curve in the parameter plane, the 3D curve, and the way back to the user program's edge.
#include "cad.h"

#include <cmath>

// ---- Making and deleting ----

static orvel_cad_edge *new_edge(int32_t id, double tmin, double tmax)
{
    // The edge has no owner and is in no face's list yet, so a maker that fails later can simply
    // free it.
    orvel_cad_edge *edge = core_make<orvel_cad_edge>();
    if (!edge)
        return nullptr;
    edge->node.kind = node_edge;
    edge->node.record = edge;
    edge->is.id = id;
    edge->is.range[0] = tmin;
    edge->is.range[1] = tmax;
    return edge;
}

void cad_free_edge(orvel_cad_edge *edge)
{
    // A derived edge borrows the shape of its source, so only an edge without a source frees it.
    if (!edge->source)
        core_free(edge->shape);
    core_free(edge);
}

// Gives a finished edge to the face that it is made on; frees it when that fails.
static orvel_cad_edge *put_on_face(orvel_cad_edge *edge, orvel_cad_face *face)
{
    // The id is copied before the edge is listed, so that a failure there cannot leave a freed
    // edge in the face's list. The caller must drop its pointer when this returns null.
    if (edge->original_ids.append(edge->is.id) != core_ok || cad_list_append(face->edges, edge) != core_ok) {
        cad_free_edge(edge);
        return nullptr;
    }
    edge->face = face;
    edge->node.owner = &face->node;
    // Must follow the listing: it raises the face's revision and drops the cached domain, so the
    // next query builds one that includes this edge.
    cad_border_changed(face);
    return edge;
}

orvel_cad_edge *orvel_cad_edge_new(orvel_cad_face *face, int32_t id, double tmin, double tmax, orvel_cad_curve_fn curve,
                                   void *data)
{
    // The range has to increase only when there is a curve to evaluate over it; written this way,
    // the test also refuses NaN. An edge without a curve is accepted and adds nothing to the
    // bounding polygon.
    if (!face || (curve && !(tmin < tmax)))
        return nullptr;
    orvel_cad_edge *edge = new_edge(id, tmin, tmax);
    if (!edge)
        return nullptr;
    edge->curve = curve;
    edge->curve_data = data;
    return put_on_face(edge, face);
}

// Common to both sampled constructors. `edges` and `parameters` are null when the points have no
// known origin on other edges.
static orvel_cad_edge *new_sampled_edge(orvel_cad_face *face, int32_t id, int32_t count, const double *uv,
                                        const double *xyz, orvel_cad_edge *const *edges, const double *parameters)
{
    if (!face || count < 2 || !uv || !xyz)
        return nullptr;
    orvel_cad_edge *edge = new_edge(id, 0, 0);
    if (!edge)
        return nullptr;
    edge->kind = curve_sampled;
    edge->shape = cad_make_shape(face, count, uv, xyz, edges, parameters);
    if (!edge->shape) {
        cad_free_edge(edge);
        return nullptr;
    }
    // The range starts at 0 and ends at the parameter of the last point, which is known only once
    // the shape exists.
    edge->is.range[1] = edge->shape->t()[count - 1];
    edge->curve3d = cad_shape_curve3d;
    // The 3D callback reads the shape itself, so the shape must live as long as any edge that
    // carries this pointer, clones included.
    edge->curve3d_data = edge->shape;
    return put_on_face(edge, face);
}

orvel_cad_edge *orvel_cad_edge_new_newton1(orvel_cad_face *face, int32_t id, int32_t count, const double *uv,
                                           const double *xyz)
{
    return new_sampled_edge(face, id, count, uv, xyz, nullptr, nullptr);
}

orvel_cad_edge *orvel_cad_edge_new_newton1_with_ea(orvel_cad_face *face, int32_t id, int32_t count, const double *uv,
                                                   const double *xyz, orvel_cad_edge *const *edges,
                                                   const double *parameters)
{
    // Both arrays are required here, though new_sampled_edge takes nulls; without this test the
    // edge would silently lose its origins.
    if (!edges || !parameters)
        return nullptr;
    orvel_cad_edge *edge = new_sampled_edge(face, id, count, uv, xyz, edges, parameters);
    if (edge && edge->shape->links.count > 0)
        cad_use_all(edge->node, edge->shape->links.data, edge->shape->links.count);
    return edge;
}

orvel_cad_edge *orvel_cad_edge_new_segment(orvel_context *, orvel_cad_face *face, const double a[2], const double b[2])
{
    if (!a || !b)
        return nullptr;
    orvel_cad_edge *edge = new_edge(0, 0, 1);
    if (!edge)
        return nullptr;
    edge->kind = curve_segment;
    for (int k = 0; k < 2; k++) {
        edge->segment[0][k] = a[k];
        edge->segment[1][k] = b[k];
    }
    // The edge only refers to the face and does not bound it until orvel_cad_edge_attach lists it
    // there. The face may be null.
    edge->face = face;
    if (face)
        cad_use(edge->node, edge->face_link, face->node);
    return edge;
}

// An unattached edge with all that its source has, moved by `map` when there is one.
static orvel_cad_edge *derive(orvel_cad_edge *source, orvel_cad_face *face, const cad_map *map)
{
    orvel_cad_edge *edge = core_make<orvel_cad_edge>();
    if (!edge)
        return nullptr;
    edge->node.kind = node_edge;
    edge->node.record = edge;
    edge->kind = source->kind;
    // Shared, not copied: cad_free_edge leaves it to the source.
    edge->shape = source->shape;
    edge->curve = source->curve;
    edge->curve_data = source->curve_data;
    std::memcpy(edge->segment, source->segment, sizeof edge->segment);
    edge->mapped = source->mapped || map;
    // The source's map comes first, then the new one. Scales of 2 and then 3 act as one scale of 6
    // on the original curve, so evaluation never has to walk the chain of sources.
    edge->map = map ? source->map.then(*map) : source->map;
    edge->curve3d = source->curve3d;
    edge->curve3d_data = source->curve3d_data;
    edge->is = source->is;
    edge->source = source;
    edge->face = face;

    int status = edge->original_ids.append(source->original_ids.data, source->original_ids.count);
    if (status == core_ok)
        status = edge->discrete_vertices.append(source->discrete_vertices.data, source->discrete_vertices.count);
    // The shape keeps its points unmapped, so a mapped edge needs its own copy of their uv. They
    // are computed from the shape with the whole combined map, not from the source's mapped
    // points, which would apply the earlier map twice.
    if (status == core_ok && edge->mapped && edge->shape) {
        const int64_t n = edge->shape->support_count;
        const double *uv = edge->shape->support_points() + n;
        status = edge->mapped_uv.resize(2 * n);
        for (int64_t i = 0; i < 2 * n && status == core_ok; i++)
            edge->mapped_uv[i] = edge->map.forward(i % 2, uv[i]);
    }
    // No link is registered yet and the shape belongs to the source, so freeing the record alone
    // is enough.
    if (status != core_ok) {
        core_free(edge);
        return nullptr;
    }
    cad_use(edge->node, edge->source_link, source->node);
    if (face)
        cad_use(edge->node, edge->face_link, face->node);
    return edge;
}

orvel_cad_edge *orvel_cad_edge_clone(orvel_cad_edge *edge)
{
    // The clone refers to the same face but is not in its list; it has to be attached before it
    // counts as a boundary.
    return edge ? derive(edge, edge->face, nullptr) : nullptr;
}

orvel_cad_edge *orvel_cad_edge_new_copy(orvel_cad_edge *edge)
{
    return orvel_cad_edge_clone(edge);
}

orvel_cad_edge *orvel_cad_edge_new_afftrans(orvel_cad_face *face, orvel_cad_edge *edge, int32_t id,
                                            const double scale[2], const double offset[2])
{
    cad_map map;
    if (!face || !edge || !cad_make_map(scale, offset, map))
        return nullptr;
    orvel_cad_edge *copy = derive(edge, face, &map);
    // Only the id is replaced. The original ids remain those of the source.
    if (copy)
        copy->is.id = id;
    return copy;
}

int orvel_cad_edge_attach(orvel_cad_edge *edge, orvel_cad_face *face)
{
    // An edge belongs to one face at most, so one that already has an owner is refused.
    if (!edge || !face || edge->node.owner || edge->node.deleted)
        return core_bad;
    // Listing can fail, so it comes before any change to the edge.
    CORE_TRY(cad_list_append(face->edges, edge));
    cad_join(edge->node, face->node);
    edge->face = face;
    // Drops the reference held while the edge was unattached; ownership by the face replaces it.
    cad_unuse(edge->face_link);
    cad_border_changed(face);
    return core_ok;
}

void orvel_cad_edge_delete(orvel_cad_edge *edge)
{
    if (!edge || edge->node.deleted)
        return;
    // Without an owner the edge is in no list, and `face` may be null.
    if (edge->node.owner) {
        cad_list_remove(edge->face->edges, edge->face->borrowed_edges, edge);
        cad_border_changed(edge->face);
    }
    cad_give_up(edge->node);
}

// ---- Geometry ----

int orvel_cad_edge_curve(orvel_cad_edge *edge, double t, double uv[2], double duv[2], double dduv[2])
{
    if (!edge)
        return core_bad;
    switch (edge->kind) {
    case curve_callback:
        // An edge made without a curve has a range but nothing to evaluate.
        if (!edge->curve)
            return core_bad;
        CORE_TRY(cad_answered(edge->curve(t, uv, duv, dduv, edge->curve_data), uv, 2));
        break;
    case curve_sampled: edge->shape->curve.evaluate(t, uv, duv, dduv); break;
    case curve_segment:
        // From (0, 0) to (4, 2), t = 0.25 gives (1, 0.5) with derivative (4, 2). This form of the
        // sum meets both ends exactly at t = 0 and t = 1.
        for (int k = 0; k < 2; k++) {
            const double a = edge->segment[0][k], b = edge->segment[1][k];
            if (uv)
                uv[k] = (1 - t) * a + t * b;
            if (duv)
                duv[k] = b - a;
            if (dduv)
                dduv[k] = 0;
        }
        break;
    }
    // All kinds are evaluated in the plane of the original curve and moved here. The offset is
    // constant and t is unchanged, so both derivatives take the scale once: with scale 2, a second
    // derivative of 3 becomes 6.
    for (int k = 0; k < 2 && edge->mapped; k++) {
        if (uv)
            uv[k] = edge->map.forward(k, uv[k]);
        if (duv)
            duv[k] *= edge->map.scale[k];
        if (dduv)
            dduv[k] *= edge->map.scale[k];
    }
    return core_ok;
}

int orvel_cad_edge_get_range(orvel_cad_edge *edge, double *tmin, double *tmax)
{
    if (!edge)
        return core_bad;
    core_put(tmin, edge->is.range[0]);
    core_put(tmax, edge->is.range[1]);
    return core_ok;
}

int orvel_cad_edge_set_range(orvel_cad_edge *edge, double tmin, double tmax)
{
    if (!edge)
        return core_bad;
    edge->is.range[0] = tmin;
    edge->is.range[1] = tmax;
    // With a shape, the border comes from the support vertices, which the range does not affect,
    // so the cached domain stays valid.
    if (edge->node.owner && !edge->shape) // it is sampled over its range
        cad_border_changed(edge->face);
    return core_ok;
}

int orvel_cad_edge_has_curve3d(orvel_cad_edge *edge, int32_t *flag)
{
    return edge ? core_get(flag, edge->curve3d != nullptr) : core_bad;
}

int orvel_cad_edge_curve3d(orvel_cad_edge *edge, double t, double xyz[3])
{
    // Unlike the uv curve, whose outputs are optional in the segment case, the point is required
    // here.
    if (!edge || !edge->curve3d || !xyz)
        return core_bad;
    return cad_answered(edge->curve3d(t, xyz, edge->curve3d_data), xyz, 3);
}

int orvel_cad_edge_get_curve3d(orvel_cad_edge *edge, orvel_cad_curve3d_fn *curve, void **data)
{
    if (!edge)
        return core_bad;
    core_put(curve, edge->curve3d);
    core_put(data, edge->curve3d_data);
    return core_ok;
}

int orvel_cad_edge_set_curve3d(orvel_cad_edge *edge, orvel_cad_curve3d_fn curve, void *data)
{
    if (!edge)
        return core_bad;
    edge->curve3d = curve;
    // Clearing the curve clears its data too, so no pointer to the user's old data stays behind.
    edge->curve3d_data = curve ? data : nullptr;
    return core_ok;
}

int orvel_cad_edge_get_support_vertices(orvel_cad_edge *edge, int32_t *count, const double **t, const double **uv,
                                        const double **xyz)
{
    if (!edge)
        return core_bad;
    // One block holds n parameters, then n uv pairs, then n xyz triples: with n = 4 they begin at
    // 0, 4 and 12. The caller gets pointers into the edge's memory, not copies. Without a shape
    // the count is 0 and the call still succeeds, which add_chain relies on to fall back to
    // sampling.
    const cad_edge_shape *shape = edge->shape;
    const int64_t n = shape ? shape->support_count : 0;
    const double *points = shape ? shape->support_points() : nullptr;
    core_put(count, n);
    core_put(t, points);
    core_put(uv, shape && edge->mapped ? edge->mapped_uv.data : shape ? points + n : nullptr);
    core_put(xyz, shape ? points + 3 * n : nullptr);
    return core_ok;
}

int orvel_cad_edge_get_face(orvel_cad_edge *edge, orvel_cad_face **face)
{
    return edge ? core_get(face, edge->face) : core_bad;
}

// ---- Original geometry ----

// The parameter, on the edge of the second point of interval i, at the first point, which came from another edge.
static double parameter_before(const cad_edge_shape &shape, int32_t i)
{
    const double *t = shape.t();
    const cad_association &second = shape.from[i + 1];
    const double *range = second.edge->is.range;
    // First guess: the curve entered the edge at the nearer end of its range. With a range of 0 to
    // 10 and second.t = 2, that is 0.
    double before = std::fabs(second.t - range[0]) <= std::fabs(second.t - range[1]) ? range[0] : range[1];
    // When the next point lies on the same edge too, its pace is continued backwards. For t = 1,
    // 2, 4 and edge parameters 2 and 5 at the last two points, this gives 2 - 3 * 1 / 2 = 0.5. The
    // test for a growing t keeps the divisor above zero.
    if (i + 2 < shape.count && shape.from[i + 2].edge == second.edge && t[i + 2] > t[i + 1])
        before = second.t - (shape.from[i + 2].t - second.t) * (t[i + 1] - t[i]) / (t[i + 2] - t[i + 1]);
    return std::min(std::max(before, range[0]), range[1]);
}

// From a place on an edge to the edge that its points there came from, with the parameter and the stretch between two
// points on that one; null when it is unknown.
static orvel_cad_edge *edge_below(const cad_edge_shape &shape, double &t, double range[2])
{
    const double *at = shape.t();
    const int32_t i = cad_interval(shape.count, at, t, shape.curve.find(t));
    const cad_association &first = shape.from[i], &second = shape.from[i + 1];
    // The second point decides which edge an interval belongs to. The null ends the caller's loop,
    // with zeros for the parameter and range.
    if (!second.edge) {
        t = range[0] = range[1] = 0;
        return nullptr;
    }
    const double step = at[i + 1] - at[i];
    // Clamped, so a t outside the interval gives one of its ends; an interval of no length gives
    // its start.
    const double part = step > 0 ? std::min(std::max((t - at[i]) / step, 0.0), 1.0) : 0.0;
    range[0] = first.edge == second.edge ? first.t : parameter_before(shape, i);
    range[1] = second.t;
    // Halfway through an interval that maps to 6 to 10 on the edge below, t becomes 8.
    t = (1 - part) * range[0] + part * range[1];
    return second.edge;
}

int orvel_cad_edge_get_original_geometry(orvel_cad_edge *edge, double t, orvel_cad_edge **original, double *original_t,
                                         double *range_start, double *range_end)
{
    if (!edge)
        return core_bad;
    double range[2];
    bool has_range = false;
    // Goes down until an edge has neither recorded origins nor a source. Each sampled level
    // rewrites t and the range; a step to the source keeps t, since maps act on uv and not on the
    // parameter.
    while (edge) {
        if (edge->shape && edge->shape->from.count > 0) {
            edge = edge_below(*edge->shape, t, range);
            has_range = true;
        } else if (edge->source) {
            edge = edge->source;
        } else {
            break;
        }
    }
    // Only edge_below can make the edge null, and has_range is set then, so the edge exists here.
    if (!has_range)
        std::copy_n(edge->is.range, 2, range);
    core_put(original, edge);
    core_put(original_t, t);
    core_put(range_start, range[0]);
    core_put(range_end, range[1]);
    return core_ok;
}
