// The checks count anew what the records claim, in time linear in the model; none changes it.
#include "kordo/core/model_check.h"

#include <cstdlib>

constexpr int most_faults = 20;
constexpr double apart = 0.25; // of the face's size: farther than any step may join ends

namespace
{

struct report {
    text_buffer &lines;
    int count = 0;
    int status = status_ok;

    template <class... values> void add(const char *format, const values &...v)
    {
        if (count++ < most_faults && status == status_ok)
            status = lines.append_format(format, v...);
    }
};

} // namespace

// ---- Tables ----

template <class T> static bool is_known(const kordo_identities<T> &table, int id)
{
    return id > 0 && id <= table.count() && table[id];
}

// Every id leads to a record that lists it, once. A record with id 0 was given up, and its ids mean nothing.
template <class T> static void check_aliases(const kordo_identities<T> &table, const char *name, int face, report &out)
{
    int listed = 0, given_up = 0;
    for (int id = 1; id <= table.count(); id++) {
        const T *record = table[id];
        if (!record) {
            out.add("face %d: %s %d has no record\n", face, name, id);
            return;
        }
        given_up += record->id == 0;
        if (record->id != id)
            continue;
        for (const int alias : record->aliases) {
            listed++;
            if (!is_known(table, alias) || table[alias] != record)
                out.add("face %d: %s %d lists %d, which leads elsewhere\n", face, name, id, alias);
        }
    }
    if (listed + given_up != table.count())
        out.add("face %d: %d of %d ids of a %s are listed\n", face, listed + given_up, table.count(), name);
}

// ---- Curves ----

template <class sample> static bool is_range(const buffer<sample> &samples, int first, int last)
{
    return first >= 0 && first <= last && last < samples.count;
}

static void check_samples(const kordo_curve &curve, report &out)
{
    const int face = curve.face->face_id, i = curve.index_in_face;
    if (!is_range(curve.samples, curve.first_sample, curve.last_sample)) {
        out.add("face %d, curve %d: samples %d to %d of %d\n", face, i, curve.first_sample, curve.last_sample,
                curve.samples.count);
        return;
    }
    for (int k = curve.first_sample; k <= curve.last_sample; k++) {
        const curve_sample &s = curve.samples[k];
        if (!std::isfinite(s.uv.x + s.uv.y + s.xyz.x + s.xyz.y + s.xyz.z))
            out.add("face %d, curve %d: sample %d is not finite\n", face, i, k);
    }
    int reached = 0;
    for (const kordo_curve_source &source : curve.sources) {
        if (source.first < reached || source.last < source.first || source.last >= curve.samples.count)
            out.add("face %d, curve %d: a source of samples %d to %d after %d\n", face, i, source.first, source.last,
                    reached);
        reached = source.last;
    }
}

// Whether the curve can be asked for its uv points.
static bool check_curve(const kordo_face &face, int i, report &out)
{
    const kordo_curve &curve = *face.curves[i];
    if (curve.face != &face || curve.index_in_face != i) {
        out.add("face %d: curve %d says that it is curve %d\n", face.face_id, i, curve.index_in_face);
        return false;
    }
    if (!kordo_curve_is_present(&curve))
        return false;
    check_samples(curve, out);
    if (face.flags & kordo_face_removed)
        out.add("face %d is removed, its curve %d is not\n", face.face_id, i);
    for (const int id : curve.uv_point_ids)
        if (!is_known(face.uv_points, id) || face.uv_points[id]->id == 0) {
            out.add("face %d, curve %d: no uv point %d\n", face.face_id, i, id);
            return false;
        }
    return is_range(curve.samples, curve.first_sample, curve.last_sample);
}

namespace
{

struct curve_end {
    const kordo_curve *curve; // null for none
    int end;

    const curve_sample &sample() const { return kordo_curve_end(*curve, end); }
    int vertex() const
    {
        const kordo_model &model = *curve->face->model;
        const int id = curve->xyz_vertex_ids[end];
        return is_known(model.xyz_vertices, id) ? model.xyz_vertices[id]->id : 0;
    }
};

} // namespace

// Whether two ends lie so far apart that no step may join them by their place. The caller's mistakes can bring them
// together all the same: points beside the surface meet in the parameter plane alone, and wrong ids join whole edges.
static bool are_apart(const curve_end &a, const curve_end &b)
{
    const kordo_face &face = *a.curve->face;
    const kordo_options &options = face.model->process->options;
    const double tolerance = std::max(options.sewing_tolerance.absolute, options.sewing_tolerance_discrete.absolute);
    return length(a.sample().xyz - b.sample().xyz) > std::max(apart * face.size, 10 * tolerance) &&
           length(a.sample().uv - b.sample().uv) > apart * face.uv_diagonal &&
           (a.vertex() == 0 || a.vertex() != b.vertex());
}

// ---- Faces ----

static int check_face(const kordo_face &face, report &out)
{
    check_aliases(face.uv_points, "uv point", face.face_id, out);
    struct ends {
        int count;
        bool are_given; // as one by the caller: they may be apart by his mistake, and not by that of a step
        curve_end first;
        int stray; // a curve that ends far from it, from 1
    };
    buffer<ends> met; // by uv point
    TRY(met.resize(face.uv_points.count() + 1));
    for (int i = 0; i < face.curves.count(); i++) {
        if (!face.curves[i] || !check_curve(face, i, out))
            continue;
        const kordo_curve &curve = *face.curves[i];
        int given = 0;
        for (const int end : {kordo_first_end, kordo_last_end}) {
            ends &here = met[kordo_curve_uv_point(curve, end).id];
            here.count++;
            here.are_given |= (curve.flags & kordo_curve_closed_ends_identified) ||
                              int_map_get(face.uv_point_id_map, curve.uv_point_ids[end], given);
            if (!here.first.curve)
                here.first = {&curve, end};
            else if (are_apart({&curve, end}, here.first))
                here.stray = i + 1;
        }
    }
    for (int id = 1; id < met.count; id++) {
        const kordo_uv_point *point = face.uv_points[id];
        const ends &here = met[id];
        if (point && point->id == id && point->use_count != here.count)
            out.add("face %d: uv point %d has %d ends and counts %d\n", face.face_id, id, here.count, point->use_count);
        if (here.stray && !here.are_given)
            out.add("face %d: curve %d ends at uv point %d, far from another end\n", face.face_id, here.stray - 1, id);
    }
    return status_ok;
}

// ---- The model ----

namespace
{

struct edge_uses {
    int count = 0;
    int_pair vertices; // of the first one, the smaller id first
};

} // namespace

// Counts a use of an xyz edge, and sees that its ends know it and are those of the other uses.
static void check_use(const kordo_model &model, int edge_id, const int (&vertex_ids)[2], int face_id,
                      buffer<edge_uses> &uses, report &out)
{
    if (!is_known(model.xyz_edges, edge_id)) {
        out.add("face %d: a curve on xyz edge %d, which is none\n", face_id, edge_id);
        return;
    }
    const kordo_xyz_edge &edge = *model.xyz_edges[edge_id];
    if (face_id && !hash_find(edge.face_ids, face_id))
        out.add("xyz edge %d does not know its face %d\n", edge.id, face_id);
    for (const int id : vertex_ids)
        if (!is_known(model.xyz_vertices, id) || model.xyz_vertices[id]->id == 0) {
            out.add("face %d, xyz edge %d: ends at vertex %d, which is none\n", face_id, edge_id, id);
            return;
        }
    const auto [a, b] = std::minmax(model.xyz_vertices[vertex_ids[0]]->id, model.xyz_vertices[vertex_ids[1]]->id);
    edge_uses &met = uses[edge.id];
    if (met.count++ == 0)
        met.vertices = {a, b};
    else if (met.vertices.a != a || met.vertices.b != b)
        out.add("xyz edge %d runs from vertex %d to %d, on face %d from %d to %d\n", edge.id, met.vertices.a,
                met.vertices.b, face_id, a, b);
}

static int check_edges(const kordo_model &model, report &out)
{
    check_aliases(model.xyz_edges, "xyz edge", 0, out);
    check_aliases(model.xyz_vertices, "xyz vertex", 0, out);
    if (model.edge_curve_refs.count != model.xyz_edges.slots.count)
        out.add("%d references of xyz edges for %d ids\n", model.edge_curve_refs.count, model.xyz_edges.count());
    buffer<edge_uses> uses;
    TRY(uses.resize(model.xyz_edges.count() + 1));
    for (const kordo_face *face : model.faces)
        for (const kordo_curve *curve : face->curves)
            if (kordo_curve_is_present(curve))
                check_use(model, curve->xyz_edge_id, curve->xyz_vertex_ids, face->face_id, uses, out);
    for (const kordo_wire *wire : model.wires)
        check_use(model, wire->xyz_edge_id, wire->xyz_vertex_ids, 0, uses, out);
    for (int id = 1; id < uses.count; id++)
        if (model.xyz_edges[id]->id == id && model.xyz_edges[id]->use_count != uses[id].count)
            out.add("xyz edge %d has %d uses and counts %d\n", id, uses[id].count, model.xyz_edges[id]->use_count);
    return status_ok;
}

int kordo_model_check(const kordo_model &model, text_buffer &faults)
{
    report out{faults};
    for (int f = 0; f < model.faces.count(); f++) {
        if (model.faces[f]->face_id != f + 1)
            out.add("face %d says that it is face %d\n", f + 1, model.faces[f]->face_id);
        TRY(check_face(*model.faces[f], out));
    }
    if (out.count == 0)
        TRY(check_edges(model, out));
    return out.status;
}

#ifndef NDEBUG
void kordo_expect_sound(const kordo_face &face, const char *step)
{
    text_buffer faults;
    report out{faults};
    if (check_face(face, out) != status_ok || out.status != status_ok || faults.length() == 0)
        return;
    (void)print_text(stderr, "after %s:\n%s", step, faults.c_str());
    std::abort();
}

void kordo_expect_sound(const kordo_model &model, const char *phase)
{
    text_buffer faults;
    if (kordo_model_check(model, faults) != status_ok || faults.length() == 0)
        return;
    (void)print_text(stderr, "after the phase %s\n%s", phase, faults.c_str());
    std::abort();
}
#endif
