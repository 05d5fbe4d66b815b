// Faces: making them, evaluating the surface, the parametric range, and the way back to the user program's face.
#include "cad.h"

#include <cmath>
#include <limits>

bool cad_make_map(const double *scale, const double *offset, cad_map &map)
{
    if (!scale || !offset)
        return false;
    for (int k = 0; k < 2; k++) {
        if (scale[k] == 0 || !std::isfinite(scale[k]) || !std::isfinite(offset[k]))
            return false;
        map.scale[k] = scale[k];
        map.offset[k] = offset[k];
    }
    return true;
}

// ---- Making and deleting ----

static orvel_cad_face *new_face()
{
    orvel_cad_face *face = core_make<orvel_cad_face>();
    if (!face)
        return nullptr;
    face->node.kind = node_face;
    face->node.record = face;
    face->data_face = face;
    return face;
}

void cad_free_face(orvel_cad_face *face)
{
    for (int32_t i = face->borrowed_edges; i < face->edges.count; i++)
        cad_free_edge(face->edges[i]);
    while (cad_node *node = face->node.left) {
        face->node.left = node->next_left;
        cad_free_edge(static_cast<orvel_cad_edge *>(node->record));
    }
    for (int32_t i = face->borrowed_points; i < face->points.count; i++)
        core_free(face->points[i]);
    cad_domain_free(face->domain.load());
    if (face->data_face == face && face->delete_data && face->data)
        face->delete_data(face->data);
    core_free(face);
}

orvel_cad_face *orvel_cad_face_new(orvel_cad *cad, int32_t id, orvel_cad_surface_fn surface, void *data)
{
    orvel_cad_face *face = cad ? new_face() : nullptr;
    if (!face)
        return nullptr;
    face->surface = surface;
    face->data = data;
    face->is.id = id;
    if (face->original_ids.append(id) != core_ok || cad_list_append(cad->faces, face) != core_ok) {
        cad_free_face(face);
        return nullptr;
    }
    face->node.owner = &cad->node;
    return face;
}

// An unattached face with the surface and attributes of its source; not yet in use of it.
static orvel_cad_face *derive(const orvel_cad_face *source)
{
    orvel_cad_face *face = new_face();
    if (!face)
        return nullptr;
    face->surface = source->surface;
    face->data = source->data;
    face->mapped = source->mapped;
    face->map = source->map;
    std::copy_n(source->per_scale, 2, face->per_scale);
    std::copy_n(source->per_scale2, 3, face->per_scale2);
    face->data_face = source->data_face;
    face->is = source->is;
    if (face->original_ids.append(source->original_ids.data, source->original_ids.count) == core_ok)
        return face;
    cad_free_face(face);
    return nullptr;
}

static orvel_cad_face *keep_source(orvel_cad_face *face, orvel_cad_face *source)
{
    face->source = source;
    cad_use(face->node, face->source_link, source->node);
    return face;
}

orvel_cad_face *orvel_cad_face_clone(orvel_cad_face *face)
{
    orvel_cad_face *clone = face ? derive(face) : nullptr;
    if (!clone)
        return nullptr;
    clone->border_face = face;
    if (clone->edges.append(face->edges.data, face->edges.count) != core_ok ||
        clone->points.append(face->points.data, face->points.count) != core_ok) {
        clone->borrowed_edges = clone->edges.count;
        cad_free_face(clone);
        return nullptr;
    }
    clone->borrowed_edges = clone->edges.count;
    clone->borrowed_points = clone->points.count;
    return keep_source(clone, face);
}

orvel_cad_face *orvel_cad_face_new_copy(orvel_cad_face *face)
{
    orvel_cad_face *copy = face ? derive(face) : nullptr;
    if (!copy)
        return nullptr;
    const orvel_cad_face *data_face = face->data_face;
    if (data_face->clone_data && face->data) {
        copy->data = data_face->clone_data(face->data);
        if (!copy->data) {
            cad_free_face(copy);
            return nullptr;
        }
        copy->data_face = copy;
        copy->clone_data = data_face->clone_data;
        copy->delete_data = data_face->delete_data;
    }
    return keep_source(copy, face);
}

orvel_cad_face *orvel_cad_face_new_pafftrans(orvel_context *, orvel_cad_face *face, int32_t id, const double scale[2],
                                             const double offset[2])
{
    cad_map map;
    if (!face || !cad_make_map(scale, offset, map))
        return nullptr;
    orvel_cad_face *copy = derive(face);
    if (!copy)
        return nullptr;
    copy->is.id = id;
    copy->source_mapped = copy->mapped = true;
    copy->source_map = map;
    copy->map = face->map.then(map);
    const double u = copy->map.scale[0], v = copy->map.scale[1];
    copy->per_scale[0] = 1 / u;
    copy->per_scale[1] = 1 / v;
    copy->per_scale2[0] = 1 / (u * u);
    copy->per_scale2[1] = 1 / (u * v);
    copy->per_scale2[2] = 1 / (v * v);
    for (int k = 0; k < 2; k++) {
        double *range = copy->is.range[k];
        for (int end = 0; end < 2 && copy->is.has_range; end++)
            range[end] = map.forward(k, range[end]);
        if (range[0] > range[1])
            std::swap(range[0], range[1]);
        copy->is.period[k] *= std::fabs(map.scale[k]);
    }
    return keep_source(copy, face);
}

int orvel_cad_face_attach(orvel_cad_face *face, orvel_cad *cad)
{
    if (!face || !cad || face->node.owner || face->node.deleted)
        return core_bad;
    CORE_TRY(cad_list_append(cad->faces, face));
    cad_join(face->node, cad->node);
    return core_ok;
}

void orvel_cad_face_delete(orvel_cad_face *face)
{
    if (!face || face->node.deleted)
        return;
    if (face->node.owner)
        cad_list_remove(static_cast<orvel_cad *>(face->node.owner->record)->faces, 0, face);
    cad_give_up(face->node);
}

int orvel_cad_face_set_delete_function(orvel_cad_face *face, orvel_cad_delete_fn fn)
{
    if (!face)
        return core_bad;
    face->data_face->delete_data = fn;
    return core_ok;
}

int orvel_cad_face_set_clone_function(orvel_cad_face *face, orvel_cad_clone_fn fn)
{
    if (!face)
        return core_bad;
    face->data_face->clone_data = fn;
    return core_ok;
}

// ---- The surface ----

static void multiply(double *derivative, double factor)
{
    for (int k = 0; k < 3 && derivative; k++)
        derivative[k] *= factor;
}

// Evaluates the surface under an affine copy.
static int mapped_surface(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                          double dvv[3], void *data)
{
    const orvel_cad_face *face = static_cast<const orvel_cad_face *>(data);
    const double from[2] = {face->map.back(0, uv[0]), face->map.back(1, uv[1])};
    CORE_TRY(face->surface(from, xyz, du, dv, duu, duv, dvv, face->data));
    multiply(du, face->per_scale[0]);
    multiply(dv, face->per_scale[1]);
    multiply(duu, face->per_scale2[0]);
    multiply(duv, face->per_scale2[1]);
    multiply(dvv, face->per_scale2[2]);
    return core_ok;
}

int orvel_cad_face_surface(orvel_cad_face *face, const double uv[2], double xyz[3], double du[3], double dv[3],
                           double duu[3], double duv[3], double dvv[3])
{
    if (!face || !face->surface || !uv)
        return core_bad;
    double unwanted[3];
    double *const point = xyz ? xyz : unwanted; // callers' functions may count on it
    const int status = face->mapped ? mapped_surface(uv, point, du, dv, duu, duv, dvv, face)
                                    : face->surface(uv, point, du, dv, duu, duv, dvv, face->data);
    return cad_answered(status, xyz, 3);
}

int orvel_cad_face_get_surf(orvel_cad_face *face, orvel_cad_surface_fn *surface, void **data)
{
    if (!face || !face->surface)
        return core_bad;
    core_put(surface, face->mapped ? mapped_surface : face->surface);
    core_put(data, face->mapped ? face : face->data);
    return core_ok;
}

// ---- Range and periods ----

int orvel_cad_face_set_surface_parametric_range(orvel_cad_face *face, const double u[2], const double v[2])
{
    if (!face || !u != !v || (u && !(u[0] <= u[1] && v[0] <= v[1])))
        return core_bad;
    face->is.has_range = u != nullptr;
    for (int end = 0; end < 2 && u; end++) {
        face->is.range[0][end] = u[end];
        face->is.range[1][end] = v[end];
    }
    return core_ok;
}

int orvel_cad_face_get_surface_parametric_range(orvel_cad_face *face, double u[2], double v[2])
{
    if (!face)
        return core_bad;
    constexpr double endless[2] = {-std::numeric_limits<double>::infinity(), std::numeric_limits<double>::infinity()};
    if (u)
        std::copy_n(face->is.has_range ? face->is.range[0] : endless, 2, u);
    if (v)
        std::copy_n(face->is.has_range ? face->is.range[1] : endless, 2, v);
    return core_ok;
}

int orvel_cad_face_has_surface_parametric_range(orvel_cad_face *face, int32_t *flag)
{
    return face ? core_get(flag, face->is.has_range) : core_bad;
}

int orvel_cad_face_set_surface_periodicity(orvel_cad_face *face, int32_t u_periodic, int32_t v_periodic,
                                           double u_period, double v_period)
{
    const auto is_period = [](double length) { return length > 0 && std::isfinite(length); };
    if (!face || (u_periodic && !is_period(u_period)) || (v_periodic && !is_period(v_period)))
        return core_bad;
    face->is.periodic[0] = u_periodic != 0;
    face->is.periodic[1] = v_periodic != 0;
    face->is.period[0] = u_periodic ? u_period : 0;
    face->is.period[1] = v_periodic ? v_period : 0;
    return core_ok;
}

int orvel_cad_face_get_surface_periodicity(orvel_cad_face *face, int32_t *u_periodic, int32_t *v_periodic,
                                           double *u_period, double *v_period)
{
    if (!face)
        return core_bad;
    core_put(u_periodic, face->is.periodic[0]);
    core_put(v_periodic, face->is.periodic[1]);
    core_put(u_period, face->is.period[0]);
    core_put(v_period, face->is.period[1]);
    return core_ok;
}

int orvel_cad_face_has_surface_periodicity(orvel_cad_face *face, int32_t *flag)
{
    return face ? core_get(flag, face->is.periodic[0] || face->is.periodic[1]) : core_bad;
}

int orvel_cad_face_check_point_parametric_range(orvel_cad_face *face, double uv[2], int32_t mode)
{
    if (!face || !uv || mode != 0)
        return core_bad;
    for (int k = 0; k < 2 && face->is.has_range; k++) {
        const double low = face->is.range[k][0], high = face->is.range[k][1], period = face->is.period[k];
        if (face->is.periodic[k] && (uv[k] < low || uv[k] > high)) {
            const double moved = uv[k] < low ? uv[k] + std::ceil((low - uv[k]) / period) * period
                                             : uv[k] - std::ceil((uv[k] - high) / period) * period;
            if (moved >= low && moved <= high)
                uv[k] = moved;
        }
        if (uv[k] < low)
            uv[k] = low;
        if (uv[k] > high)
            uv[k] = high;
    }
    return core_ok;
}

// ---- Original geometry ----

int orvel_cad_face_set_original_geometry_translator(orvel_cad_face *face, orvel_cad_face_translator_fn fn)
{
    if (!face)
        return core_bad;
    face->translator = fn;
    return core_ok;
}

int orvel_cad_face_get_original_geometry(orvel_cad_face *face, const double uv[2], orvel_cad_face **original,
                                         double original_uv[2])
{
    if (!face || !uv)
        return core_bad;
    double at[2] = {uv[0], uv[1]};
    for (; face->source && !face->translator; face = face->source)
        for (int k = 0; k < 2 && face->source_mapped; k++)
            at[k] = face->source_map.back(k, at[k]);
    if (face->translator) {
        orvel_cad_face *answer = nullptr;
        double answer_uv[2] = {0, 0};
        CORE_TRY(face->translator(at, &answer, answer_uv, face->data));
        face = answer;
        at[0] = answer_uv[0];
        at[1] = answer_uv[1];
    }
    core_put(original, face);
    if (original_uv)
        std::copy_n(at, 2, original_uv);
    return core_ok;
}
