// What the import of the caller's topology must not leave behind: a short edge that has collapsed in one of its faces
// and is still there in the others, and loops that its cuts made.
#include "foundation/hash_table.h"
#include "kordo/core/identities.h"
#include "kordo/xyztopo/collapse.h"
#include "kordo/xyztopo/curve_edits.h"
#include "kordo/xyztopo/input_topology.h"

#include <algorithm>

// How the faces of the caller's CAD use an edge.
struct input_use {
    int count = 0; // by faces that are still there
    int_pair ends; // of the first use
    bool incoherent = false;
    bool lacks_ends = false;
};
using input_use_map = hash_table<int, input_use>;

static int count_uses_in_face(orvel_cad_face *face, input_use_map &uses)
{
    int32_t edges = 0;
    TRY(orvel_cad_face_get_edge_count(face, &edges));
    for (int32_t i = 1; i <= edges; i++) {
        orvel_cad_edge *edge = nullptr;
        int32_t id = 0, sid = 0, first = 0, last = 0;
        TRY(orvel_cad_face_get_edge(face, i, &edge));
        TRY(orvel_cad_edge_get_id(edge, &id));
        TRY(orvel_cad_edge_get_sid(edge, &sid));
        TRY(orvel_cad_edge_get_extremities(edge, &first, &last));
        if (id == 0)
            continue;
        const int_pair ends{std::min(first, last), std::max(first, last)};
        const int entry = hash_insert(uses, sid ? sid : id, {0, ends});
        TRY(hash_stored(entry));
        input_use &use = uses.value(entry);
        use.count++;
        use.incoherent |= use.ends != ends;
        use.lacks_ends |= first == 0 || last == 0;
    }
    return status_ok;
}

static int count_uses(const kordo_model &model, input_use_map &uses)
{
    int32_t faces = 0;
    TRY(hash_resize(uses, std::max(2 * model.xyz_edges.count(), 4), model.xyz_edges.count()));
    TRY(orvel_cad_get_face_count(model.cad, &faces));
    for (int32_t i = 1; i <= faces; i++) {
        orvel_cad_face *face = nullptr;
        TRY(orvel_cad_get_face(model.cad, i, &face));
        if (i <= model.faces.count() && kordo_face_is_present(model.faces[i - 1]))
            TRY(count_uses_in_face(face, uses));
    }
    return status_ok;
}

// The curves of an edge that vanished in one face are collapsed in the others, as far as they are short.
static void collapse_with_neighbours(kordo_model &model, const kordo_xyz_edge &edge, const input_use_map &uses)
{
    int input = 0, count = 0;
    for (const int alias : edge.aliases) {
        const kordo_curve *curve = model.edge_curve_refs[alias].curve;
        if (!kordo_curve_is_present(curve))
            continue;
        if (curve->flags & (kordo_curve_seam | kordo_curve_point_curve))
            return;
        if (!input)
            input = kordo_curve_input_edge(*curve);
        count += curve->multiplicity;
    }
    const input_use *use = hash_value(uses, input);
    if (!use || count == 0 || count >= use->count)
        return;
    if (use->incoherent || use->lacks_ends) {
        kordo_trace(model, 20,
                    use->incoherent ? "Warning : suspect class of topology : incoherent data\n"
                                    : "Warning : suspect class of topology : topology is missing\n");
        return;
    }
    bool told = false;
    for (const int alias : edge.aliases) {
        kordo_curve *curve = model.edge_curve_refs[alias].curve;
        if (!kordo_curve_is_present(curve) || curve->xyz_length >= model.process->options.sewing_tolerance.absolute ||
            !kordo_curve_can_collapse(*curve, false))
            continue;
        if (!told)
            kordo_trace(model, 5,
                        "Warning : an edge from imported topology (%ld) has been collapsed : collapsing its associated "
                        "ones\n",
                        input);
        told = true;
        kordo_curve_collapse(*curve);
        // The face that did without the edge may have drawn a side in its place, which is to be one point as well.
        kordo_model_merge_xyz_vertices(model, curve->xyz_vertex_ids[0], curve->xyz_vertex_ids[1]);
    }
}

// A short curve that the cuts of the import alone have closed.
static bool is_closed_by_import(const kordo_model &model, const kordo_curve &curve)
{
    return curve.xyz_vertex_ids[0] > model.imported_xyz_vertex_count &&
           curve.xyz_vertex_ids[1] > model.imported_xyz_vertex_count &&
           kordo_curve_vertex(curve, 0).id == kordo_curve_vertex(curve, 1).id &&
           curve.xyz_length < model.process->options.sewing_tolerance.absolute;
}

int kordo_adjust_input_topology(kordo_model &model)
{
    input_use_map uses;
    TRY(count_uses(model, uses));
    for (int id = 1; id <= model.xyz_edges.count(); id++)
        if (model.xyz_edges[id] && model.xyz_edges[id]->id == id)
            collapse_with_neighbours(model, *model.xyz_edges[id], uses);
    for (const kordo_face *face : model.faces) {
        if (!kordo_face_is_present(face))
            continue;
        for (kordo_curve *curve : face->curves)
            if (kordo_curve_has_length(curve) && !(curve->flags & kordo_curve_point_curve) &&
                is_closed_by_import(model, *curve)) {
                kordo_trace(model, 5,
                            "Warning : collapsing a small artificially created edge during topology import\n");
                kordo_curve_collapse(*curve);
            }
    }
    return status_ok;
}
