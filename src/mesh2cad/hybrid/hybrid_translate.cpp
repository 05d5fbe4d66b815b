// From a place on a new face or curve back to the mesh that the caller gave there.
#include "mesh2cad/hybrid/hybrid.h"

template <class record> static const record *find(const owned_row<record> &records, uint32_t uid)
{
    return uid >= 1 && uid <= static_cast<uint32_t>(records.count()) ? records[static_cast<int>(uid) - 1] : nullptr;
}

int hybrid_cad_face_translate(orvel_cad_face *face, const double uv[2], uint32_t *uid, int *triangle, int *quadrangle,
                              void *translation)
{
    uint32_t own = 0;
    TRY(orvel_cad_face_get_uid(face, &own));
    const auto *record = find(static_cast<const hybrid_cad_translation *>(translation)->face_records, own);
    if (!record)
        return status_error;
    const int t = mesh2cad_uv_mesh_locate(record->mesh, {uv[0], uv[1]});
    const int element = t ? record->source_elements[t - 1] : 0;
    *triangle = std::max(element, 0);
    *quadrangle = std::max(-element, 0);
    return orvel_cad_face_get_uid(record->source_face, uid);
}

// The vertices of the given mesh on both sides of a place on a curve.
static void find_interval(const hybrid_cad_curve_record &record, double t, int &first, int &second)
{
    const buffer<double> &all = record.parameters;
    const int after = static_cast<int>(std::upper_bound(all.begin() + 1, all.end() - 1, t) - all.begin());
    first = record.source_vertices[after - 1];
    second = record.source_vertices[after];
}

int hybrid_cad_edge_translate(orvel_cad_edge *edge, double t, uint32_t *uid, int *first, int *second, void *translation)
{
    uint32_t own = 0;
    TRY(orvel_cad_edge_get_uid(edge, &own));
    const auto *record = find(static_cast<const hybrid_cad_translation *>(translation)->edge_records, own);
    if (!record)
        return status_error;
    find_interval(*record, t, *first, *second);
    return orvel_cad_edge_get_uid(record->edge, uid);
}

int hybrid_cad_wire_translate(orvel_cad_wire *wire, double t, uint32_t *uid, int *first, int *second, void *translation)
{
    uint32_t own = 0;
    TRY(orvel_cad_wire_get_uid(wire, &own));
    const auto *record = find(static_cast<const hybrid_cad_translation *>(translation)->wire_records, own);
    if (!record)
        return status_error;
    find_interval(*record, t, *first, *second);
    return orvel_cad_wire_get_uid(record->wire, uid);
}

void hybrid_cad_translation_delete(void *translation)
{
    owned<hybrid_cad_translation>(static_cast<hybrid_cad_translation *>(translation)).reset();
}
