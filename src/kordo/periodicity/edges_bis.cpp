// The curves of the two sides, one record for each edge.
#include "kordo/periodicity/periodicity.h"
#include "kordo/periodicity/recovery.h"

kordo_curve *kordo_periodic_curve(const kordo_model &model, int edge_id)
{
    const kordo_xyz_edge &edge = *model.xyz_edges[edge_id];
    kordo_curve *found = model.edge_curve_refs[edge.id].curve;
    if (!kordo_curve_is_present(found)) {
        found = nullptr;
        kordo_all_curves_of_edge(model, edge, [&found](kordo_curve &curve) {
            found = &curve;
            return false;
        });
    }
    return found;
}

int kordo_edges_bis_find(const kordo_recovery_side &side, int edge_id)
{
    int record = -1;
    int_map_get(side.curve_records, edge_id, record);
    return record;
}

// A new record unless the edge has one, or no curve any more.
static int add_record(const kordo_recovery_job &job, int side, int edge_id, kordo_edges_bis_record *&added)
{
    kordo_recovery_side &at = job.recovery().sides[side];
    kordo_curve *curve = kordo_periodic_curve(job.model, edge_id);
    added = nullptr;
    if (!curve || kordo_edges_bis_find(at, edge_id) >= 0)
        return status_ok;
    auto record = owned<kordo_edges_bis_record>::make();
    if (!record)
        return status_no_memory;
    record->curve = curve;
    record->number = (side == 1 ? job.recovery().sides[0].edges_bis.count() : 0) + at.edges_bis.count() + 1;
    TRY(hash_resize(record->face_ids, 2, 2));
    TRY(hash_stored(hash_set(at.curve_records, edge_id, at.edges_bis.count())));
    added = record.get();
    return at.edges_bis.append(std::move(record));
}

// ---- Sides of faces ----

static int collect_faces(const kordo_recovery_job &job, int side, bool &removed)
{
    const int_set &ids = job.spec.ids[side];
    int_set &faces = job.recovery().sides[side].face_ids;
    const int count = std::max(ids.count(), 1);
    TRY(hash_resize(faces, count, count));
    for (int i = 1; i <= ids.count(); i++) {
        const kordo_face *face = kordo_periodicity_face_by_id(job.model, ids.key(i));
        if (!face)
            return status_error;
        if (kordo_face_is_present(face))
            TRY(hash_stored(hash_insert(faces, face->face_id)));
        else
            removed = true;
    }
    return status_ok;
}

// Between two faces of the side a curve is an inner one, and so is what does not bound its face.
static int describe_record(const kordo_recovery_job &job, const kordo_recovery_side &side, const kordo_curve &curve,
                           kordo_edges_bis_record &record)
{
    TRY(hash_stored(hash_insert(record.face_ids, curve.face->face_id)));
    if (!(curve.flags & kordo_curve_boundary)) {
        record.kind = kordo_record_free;
        return status_ok;
    }
    int status = status_ok;
    kordo_all_curves_of_edge(job.model, kordo_curve_xyz_edge(curve), [&](const kordo_curve &use) {
        if (hash_find(side.face_ids, use.face->face_id))
            status = hash_stored(hash_insert(record.face_ids, use.face->face_id));
        return status == status_ok;
    });
    record.kind = record.face_ids.count() > 1 ? kordo_record_inner : kordo_record_boundary;
    return status;
}

static int kordo_edges_bis_init_faces(const kordo_recovery_job &job, int side)
{
    kordo_recovery_side &at = job.recovery().sides[side];
    int curves = 1;
    for (int i = 1; i <= at.face_ids.count(); i++)
        curves += job.model.faces[at.face_ids.key(i) - 1]->curves.count();
    TRY(hash_resize(at.curve_records, curves, curves));
    for (int i = 1; i <= at.face_ids.count(); i++)
        for (const kordo_curve *curve : job.model.faces[at.face_ids.key(i) - 1]->curves) {
            kordo_edges_bis_record *record = nullptr;
            if (!kordo_curve_is_present(curve))
                continue;
            TRY(add_record(job, side, kordo_curve_xyz_edge(*curve).id, record));
            if (record)
                TRY(describe_record(job, at, *curve, *record));
        }
    return status_ok;
}

// ---- Sides of edges ----

// An edge of the caller's may have become several, and these may have been cut for other periodicities.
static int kordo_edges_bis_init_edges(const kordo_recovery_job &job, int side)
{
    const kordo_periodicity_state &state = job.state();
    const int_set &ids = job.spec.ids[side];
    const int edges = 4 * std::max(ids.count(), 1);
    kordo_edges_bis_record *record = nullptr;
    TRY(hash_resize(job.recovery().sides[side].curve_records, edges, edges));
    for (int i = 1; i <= ids.count(); i++) {
        if (!multimap_key_id(state.edge_replacement_map, ids.key(i)))
            return status_error;
        for (const int edge : multimap_items(state.edge_replacement_map, ids.key(i))) {
            const int id = job.model.xyz_edges[edge]->id;
            TRY(add_record(job, side, id, record));
            for (const int piece : multimap_items(state.split_pieces_map, id))
                TRY(add_record(job, side, job.model.xyz_edges[piece]->id, record));
        }
    }
    return status_ok;
}

int kordo_edges_bis_init(const kordo_recovery_job &job, bool &removed)
{
    removed = false;
    if (job.of_faces) {
        TRY(collect_faces(job, 0, removed));
        TRY(collect_faces(job, 1, removed));
    }
    for (int side = 0; side < 2 && !removed; side++)
        TRY(job.of_faces ? kordo_edges_bis_init_faces(job, side) : kordo_edges_bis_init_edges(job, side));
    return status_ok;
}
