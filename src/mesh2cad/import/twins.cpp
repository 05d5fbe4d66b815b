// Where two bodies touch, a mesh that names the contact for both has each face of it twice: one does. Two needles
// cancel out when their longest side belongs to them alone.
#include "mesh2cad/import/twins.h"

#include "mesh2cad/import/adjacency.h"
#include "mesh2cad/triangle_shape.h"

// Another face with the same corners, 0 when there is none.
static int twin_of(const mesh2cad_context &context, int face)
{
    const mesh2cad_working_face &f = context.face(face);
    const mesh2cad_side own{face, 0};
    for (mesh2cad_side at = mesh2cad_next_side(context, own); at.face && at != own;
         at = mesh2cad_next_side(context, at))
        if (context.face(at.face).vertices[at.side] == f.vertices[0])
            return at.face;
    return 0;
}

static int make_tag_system(mesh2cad_context &context)
{
    context.tag_system = orvel_tag_system_new(11);
    if (!context.tag_system)
        return status_no_memory;
    const auto declare = [&context](int tag) {
        return tag ? orvel_tag_system_add_base_tag(context.tag_system, tag) : status_ok;
    };
    for (const mesh2cad_working_face &f : context.faces)
        TRY(declare(f.tag));
    for (const mesh2cad_working_vertex &v : context.vertices)
        TRY(declare(v.tag));
    for (int id = 1; id <= context.edge_tags.count(); id++)
        TRY(declare(context.edge_tags.value(id)));
    return status_ok;
}

static void drop(mesh2cad_context &context, int face)
{
    for (int k = 0; k < 3; k++)
        mesh2cad_leave_ring(context, {face, k});
    context.face(face).flags |= mesh2cad_face_dissolved;
}

// Gives a face what is said of its twin, which goes.
static int replace_twin(mesh2cad_context &context, int face, int twin)
{
    mesh2cad_working_face &f = context.face(face);
    const mesh2cad_working_face &g = context.face(twin);
    const bool same_sense = g.vertices[(g.corner_of(f.vertices[0]) + 1) % 3] == f.vertices[1];
    for (mesh2cad_subdomain_record &record : context.subdomains)
        if (record.face == twin)
            record = {face, record.subdomain, same_sense == (record.side == 1) ? 1 : 0};
    if (f.tag != g.tag && context.settings.composite_tags) {
        const int32_t both[2] = {f.tag, g.tag};
        if (!context.tag_system)
            TRY(make_tag_system(context));
        // Where the largest tag there can be is taken, no new one is left for both, and the face keeps its own.
        TRY(carry_on(orvel_tag_system_get_composite_tag(context.tag_system, both, 2, &f.tag)));
    }
    drop(context, twin);
    return status_ok;
}

int mesh2cad_drop_twins(mesh2cad_context &context, bool &changed)
{
    changed = false;
    for (int id = 1; id <= context.faces.count; id++) {
        const mesh2cad_working_face &f = context.face(id);
        const int twin = twin_of(context, id);
        if (!twin || (f.flags | context.face(twin).flags) & mesh2cad_face_required)
            continue;
        if (!mesh2cad_is_needle(context, f)) {
            if (context.hybrid)
                continue; // whoever gave the faces asks for each
            TRY(replace_twin(context, id, twin));
        } else if (mesh2cad_side_is_manifold(context, id, mesh2cad_longest_side(context, f))) {
            drop(context, twin);
            drop(context, id);
        } else {
            continue;
        }
        changed = true;
    }
    return status_ok;
}
