// Life of a conversion, of its classes, and the marks of its visits.
#include "mesh2cad/mesh2cad.h"

#include "mesh2cad/hybrid/hybrid.h"

// The mesh is only borrowed here: the destructor frees it when owns_mesh is set, which this
// function leaves alone. Null when memory runs out.
owned<mesh2cad_context> mesh2cad_new(orvel_mesh *mesh, const mesh2cad_settings &settings)
{
    auto context = owned<mesh2cad_context>::make();
    if (context) {
        context->mesh = mesh;
        context->settings = settings;
    }
    return context;
}

mesh2cad_context::~mesh2cad_context()
{
    if (owns_mesh)
        orvel_mesh_delete(mesh);
    orvel_tag_system_delete(tag_system);
}

void mesh2cad_stamps_reset(mesh2cad_context &context)
{
    // Marks and counter go back together. With the counter alone at 0, an old mark could equal a
    // new stamp and its face would pass as visited.
    for (mesh2cad_working_face &face : context.faces)
        face.stamp = 0;
    context.stamp = 0;
}

// A new number makes the marks of all earlier searches stale without touching the faces. At the
// limit the marks are cleared and numbering starts again at 1, so a search still under way would
// lose its marks.
int mesh2cad_new_stamp(mesh2cad_context &context)
{
    constexpr int last_stamp = 10000001;
    if (context.stamp >= last_stamp)
        mesh2cad_stamps_reset(context);
    return ++context.stamp;
}

mesh2cad_class *mesh2cad_class_add(mesh2cad_context &context, int type)
{
    auto made = owned<mesh2cad_class>::make();
    if (!made)
        return nullptr;
    made->type = type;
    made->slot = context.classes.count();
    if (context.classes.append(std::move(made)) != status_ok)
        return nullptr;
    mesh2cad_class *c = context.classes[context.classes.count() - 1];
    c->uid = ++context.last_class_uid;
    return c;
}

void mesh2cad_class_delete(mesh2cad_context &context, mesh2cad_class *c)
{
    if (!c)
        return;
    for (const int id : c->faces) {
        mesh2cad_working_face &face = context.face(id);
        // A face that has moved to another class since keeps that class and its flag.
        if (face.in_class != c)
            continue;
        face.in_class = nullptr;
        face.flags &= ~mesh2cad_face_owns_class;
    }
    buffer<mesh2cad_class *> &slots = context.classes.slots;
    const int slot = c->slot;
    const owned<mesh2cad_class> freed = context.classes.take(slot);
    // The last class fills the gap, so the order of classes changes. Of slots 0 to 4, deleting 1
    // moves the class in 4 to 1 and corrects its slot.
    slots[slot] = slots.back();
    slots.count--;
    if (slot < slots.count)
        slots[slot]->slot = slot;
}

int mesh2cad_input_vertex(const mesh2cad_context &context, int vertex)
{
    if (context.hybrid)
        return context.hybrid->source_vertices[vertex - 1];
    return context.caller_mesh ? context.input_vertices[vertex - 1] : vertex;
}

int mesh2cad_quadrangle_of(const mesh2cad_context &context, int face)
{
    // With 10 triangles, faces 11 and 12 give quadrangle 1, and 13 and 14 give 2; a triangle gives
    // 0.
    return face > context.triangle_count ? (face - context.triangle_count + 1) / 2 : 0;
}

int mesh2cad_other_half(const mesh2cad_context &context, int face)
{
    const int half = face - context.triangle_count - 1;
    // Halves lie in pairs, so flipping the lowest bit finds the partner: after 10 triangles, face
    // 11 gives 12 and 12 gives 11.
    return half < 0 ? 0 : context.triangle_count + 1 + (half ^ 1);
}

void mesh2cad_report(const mesh2cad_context &context, int code, const char *text, const int *data, int data_count)
{
    const mesh2cad_settings &s = context.settings;
    if (s.verbosity >= 0 && s.message)
        (void)s.message(code, text, data, data_count, s.message_sink);
}
