/*
 * Sorts the faces of the working mesh into classes, then derives lines and borders from them. A
 * run first deletes the classes of an earlier one, then lets passes claim faces, from required
 * elements through planes and flattened patches to the leftovers. The passes share the context: a
 * face that has a class is passed over by the plane search and by the last step for leftovers, so
 * their order decides who gets a face. A status other than ok ends the run at once and leaves the
 * classes made so far in the context.
 */
#include "mesh2cad/classes/classify.h"

#include "mesh2cad/classes/classes.h"
#include "mesh2cad/dump.h"
#include "mesh2cad/flattening/flat.h"

// Gives every face that is left a plane of its own.
static int classify_leftovers(mesh2cad_context &context)
{
    for (int id = 1; id <= context.faces.count; id++) {
        if (context.face(id).in_class || context.face(id).flags & mesh2cad_face_dissolved)
            continue;
        // Null means lack of memory only. A face without a plane still gets a class, an unfitted
        // one, and the run goes on.
        const mesh2cad_class *c = mesh2cad_class_new(context, id);
        if (!c)
            return status_no_memory;
        const int *v = context.face(id).vertices;
        if (c->type == mesh2cad_class_unfitted)
            mesh2cad_trace(context, 0, " Unable to classify face %ld (%ld %ld %ld)\n", id, v[0], v[1], v[2]);
    }
    return status_ok;
}

static void print_summary(const mesh2cad_context &context)
{
    struct {
        int classes = 0, faces = 0;
    } plane, flat, single;
    int unclassified = 0;
    for (const mesh2cad_working_face &f : context.faces) {
        const int type = f.in_class ? f.in_class->type : 0;
        unclassified += type == 0 && !(f.flags & mesh2cad_face_dissolved);
        if (type != mesh2cad_class_plane && type != mesh2cad_class_flat)
            continue;
        // Only plane classes are split by size; a flat class of one face still counts as flat.
        auto &kind = type == mesh2cad_class_flat ? flat : f.in_class->faces.count < 2 ? single : plane;
        kind.faces++;
        // One face of a class owns it, so a plane class of 12 faces adds 12 to the faces but 1 to
        // the classes.
        kind.classes += f.flags & mesh2cad_face_owns_class ? 1 : 0;
    }
    constexpr int level = 10;
    mesh2cad_trace(context, level, " Mesh2CAD summary : \n");
    mesh2cad_trace(context, level, "   plane        : %ld entities made of %ld faces \n", plane.classes, plane.faces);
    mesh2cad_trace(context, level, "   flat         : %ld entities made of %ld faces \n", flat.classes, flat.faces);
    mesh2cad_trace(context, level, "   single plane : %ld entities made of %ld faces \n", single.classes, single.faces);
    mesh2cad_trace(context, level, "   unclassified : %ld faces \n", unclassified);
}

static int group_faces(mesh2cad_context &context)
{
    // Planes would lose the nodes at the middles of sides, and the places on the parent's CAD.
    const bool with_planes = !context.quadratic && !context.settings.parent;
    mesh2cad_trace(context, 20, "Creating classes\n");
    // Required elements come first, before the plane search could merge their faces into a larger
    // region.
    TRY(mesh2cad_required_classes(context));
    if (with_planes)
        TRY(mesh2cad_plane_classes(context));
    TRY(mesh2cad_face_components(context));
    TRY(mesh2cad_flat_classes(context));
    return with_planes ? classify_leftovers(context) : mesh2cad_leftover_flats(context);
}

int mesh2cad_classify(mesh2cad_context &context)
{
    mesh2cad_stamps_reset(context);
    // Taking the last class each time means that no other class has to move into the gap.
    while (context.classes.count() > 0)
        mesh2cad_class_delete(context, context.classes[context.classes.count() - 1]);
    TRY(group_faces(context));
    TRY(mesh2cad_ridge_lines(context));
    mesh2cad_trace(context, 20, "finalizing classification\n");
    for (const mesh2cad_class *c : context.classes)
        if (c->flat)
            TRY(mesh2cad_correct_negative_elements(context, *c));
    mesh2cad_trace(context, 20, "Analysing patches boundaries\n");
    TRY(mesh2cad_analyse_boundaries(context));
    print_summary(context);
    if (!context.settings.debug)
        return status_ok;
    // A debug dump that runs out of memory fails the whole classification, though the classes are
    // complete by then.
    TRY(mesh2cad_class_dump(context, mesh2cad_class_plane, "t/m0_plane.mesh"));
    TRY(mesh2cad_class_dump(context, mesh2cad_class_flat, "t/m0_flat.mesh"));
    return mesh2cad_class_dump(context, mesh2cad_class_flat, "ridge_dump2.mesh");
}
