// The new CAD: a face for every class, a wire for every free line.
#include "mesh2cad/cad/build.h"
#include "mesh2cad/import/mesh_reader.h"

constexpr int message_periodicity_lost = 8005;

// ---- The CAD ----

// Faces count up from 1. Required elements, which are no faces of the CAD, and classes without a face count down from
// the number of classes, so that the number of a face is also its place in the CAD.
struct face_numbers {
    int next_face = 1;
    int next_other = 0;
};

static int make_face(mesh2cad_context &context, orvel_cad *cad, orvel_dcad *dcad, int f, face_numbers &numbers)
{
    const mesh2cad_working_face &face = context.face(f);
    mesh2cad_class &c = *face.in_class;
    const bool required = c.type == mesh2cad_class_plane && face.flags & mesh2cad_face_required;
    const bool becomes_face = c.type != mesh2cad_class_unfitted && !required;
    c.cad_face = becomes_face ? numbers.next_face++ : numbers.next_other--;
    if (required)
        return mesh2cad_polygonal_face_new(context, cad, c, f);
    if (!becomes_face)
        return status_ok;
    return c.type == mesh2cad_class_flat ? mesh2cad_flat_face_new(context, cad, dcad, c, c.cad_face, face.tag)
                                         : mesh2cad_plane_face_new(context, cad, dcad, c, -c.cad_face, face.tag);
}

static int make_faces(mesh2cad_context &context, orvel_cad *cad, orvel_dcad *dcad)
{
    face_numbers numbers;
    for (const mesh2cad_working_face &f : context.faces)
        numbers.next_other += f.flags & mesh2cad_face_owns_class ? 1 : 0;
    for (int f = 1; f <= context.faces.count; f++) {
        if (!context.face(f).in_class)
            mesh2cad_trace(context, 100, "No structured face found for face %ld \n", f);
        else if (context.face(f).flags & mesh2cad_face_owns_class)
            TRY(make_face(context, cad, dcad, f, numbers));
    }
    return status_ok;
}

static int make_wires(mesh2cad_context &context, orvel_cad *cad, orvel_dcad *dcad)
{
    int id = context.segment_edges.count(); // no edge has a larger one; edges and wires share their ids
    for (mesh2cad_ridge_line &line : context.ridge_lines) {
        line.wire_id = ++id;
        TRY(mesh2cad_wire_new(context, cad, dcad, line));
    }
    return status_ok;
}

// ---- Lost tags ----

static int find_lost_edge_tags(const mesh2cad_context &context, int_set &lost)
{
    for (int id = 1; id <= context.edge_tags.count(); id++)
        if (!hash_find(context.kept_tags, context.edge_tags.key(id)))
            TRY(hash_stored(hash_insert(lost, context.edge_tags.value(id))));
    return status_ok;
}

// The tags of the faces that the CAD has, and those behind composite ones.
static int find_face_tags(const mesh2cad_context &context, int_set &tags)
{
    for (const mesh2cad_working_face &f : context.faces)
        if (f.in_class && f.in_class->type != mesh2cad_class_unfitted)
            TRY(hash_stored(hash_insert(tags, f.tag)));
    for (int id = 1; context.tag_system && id <= tags.count(); id++) {
        const int tag = tags.key(id);
        int32_t count = 0, base = 0;
        TRY(orvel_tag_system_get_base_tag_count(context.tag_system, tag, &count));
        for (int32_t i = 1; i <= count; i++) {
            TRY(orvel_tag_system_get_base_tag(context.tag_system, tag, i, &base));
            TRY(hash_stored(hash_insert(tags, base)));
        }
    }
    return status_ok;
}

static int find_lost_element_tags(const mesh2cad_context &context, int_set &lost)
{
    orvel_mesh *mesh = context.caller_mesh ? context.caller_mesh : context.mesh;
    mesh2cad_counts counts;
    int_set kept;
    TRY(hash_resize(kept, 101, 0));
    TRY(find_face_tags(context, kept));
    TRY(mesh2cad_count(mesh, counts));
    const auto look = [&](int count, int (*get)(orvel_mesh *, int32_t, int32_t *)) {
        for (int i = 1; i <= count; i++)
            if (const int tag = mesh2cad_ask(get, mesh, i); tag && !hash_find(kept, tag))
                TRY(hash_stored(hash_insert(lost, tag)));
        return status_ok;
    };
    TRY(look(counts.triangles, orvel_mesh_get_triangle_tag));
    return look(counts.quadrangles, orvel_mesh_get_quadrangle_tag);
}

// Says which tags the new mesh lacks, those of edges also where it lacks them only here and there.
static int report_lost_tags(const mesh2cad_context &context)
{
    const auto report = [&context](const char *what, int (*find)(const mesh2cad_context &, int_set &)) {
        int_set lost;
        TRY(hash_resize(lost, 11, 0));
        TRY(find(context, lost));
        for (int id = 1; id <= lost.count(); id++) {
            char text[128];
            const int tag = lost.key(id);
            format_text(text, "Some %s of the input mesh lose their tag, %ld\n", what, tag);
            mesh2cad_report(context, 0, text, &tag, 1);
        }
        return status_ok;
    };
    TRY(report("edges", find_lost_edge_tags));
    return report("elements", find_lost_element_tags);
}

int mesh2cad_fill_cad(mesh2cad_context &context, orvel_cad *cad, orvel_dcad *dcad)
{
    TRY(make_faces(context, cad, dcad));
    TRY(make_wires(context, cad, dcad));
    if (!context.settings.parent && !context.settings.clear_tags)
        TRY(report_lost_tags(context));
    return context.tag_system ? orvel_cad_set_tag_system(cad, std::exchange(context.tag_system, nullptr)) : status_ok;
}

int mesh2cad_build_cad(mesh2cad_context &context, orvel_cad *&cad, orvel_dcad *&dcad)
{
    cad = orvel_cad_new(context.settings.context);
    dcad = cad ? orvel_dcad_new(cad) : nullptr;
    int status = dcad ? orvel_cad_set_thread_safety(cad, 1) : status_no_memory;
    if (status == status_ok)
        status = mesh2cad_fill_cad(context, cad, dcad);
    if (status == status_ok)
        return status_ok;
    orvel_dcad_delete(std::exchange(dcad, nullptr));
    orvel_cad_delete(std::exchange(cad, nullptr));
    return status;
}

// ---- Periodicity ----

constexpr int several = 0; // in place of a face that alone has its tag

static int collect_tags(orvel_cad *cad, int_map &face_of)
{
    int32_t count = 0;
    TRY(orvel_cad_get_face_count(cad, &count));
    TRY(hash_resize(face_of, std::max(count, 10), count));
    for (int32_t i = 1; i <= count; i++) {
        orvel_cad_face *face = nullptr;
        int32_t tag = 0, id = 0;
        int other = 0;
        TRY(orvel_cad_get_face(cad, i, &face));
        TRY(orvel_cad_face_get_tag(face, &tag));
        TRY(orvel_cad_face_get_id(face, &id));
        TRY(hash_stored(hash_set(face_of, tag, int_map_get(face_of, tag, other) ? several : id)));
    }
    return status_ok;
}

// One side of a declaration, in a buffer of the mesh that holds it.
struct periodic_side {
    int32_t *tags = nullptr;
    int32_t count = 0;
    int_vector faces;

    explicit periodic_side(orvel_mesh *mesh) : tags(static_cast<int32_t *>(orvel_mesh_calloc_generic_buffer(mesh))) {}
    periodic_side(const periodic_side &) = delete;
    ~periodic_side() { orvel_mesh_free_generic_buffer(tags); }

    // Finds the face of every tag; `found` is false when one has none or several.
    int find_faces(const int_map &face_of, bool &found)
    {
        for (int i = 0; i < count; i++) {
            int face = several;
            found = found && int_map_get(face_of, tags[i], face) && face != several;
            TRY(faces.append(face));
        }
        return status_ok;
    }
};

static int report_lost(const mesh2cad_context &context, int number, const periodic_side &one,
                       const periodic_side &other)
{
    char text[128];
    int_vector data;
    TRY(data.append(number));
    for (const periodic_side *side : {&one, &other}) {
        TRY(data.append(side->count));
        for (int i = 0; i < side->count; i++)
            TRY(data.append(side->tags[i]));
    }
    format_text(text, "Face periodicity #%ld cannot be respected. Issue when processing input mesh\n", number);
    mesh2cad_report(context, message_periodicity_lost, text, data.data, data.count);
    return status_ok;
}

static int import_declaration(const mesh2cad_context &context, orvel_mesh *mesh, orvel_cad *cad, const int_map &face_of,
                              int number)
{
    periodic_side one(mesh), other(mesh);
    orvel_cad_transformation_fn function = nullptr;
    void *data = nullptr;
    bool found = true;
    if (!one.tags || !other.tags)
        return status_no_memory;
    TRY(orvel_mesh_get_face_multiple_periodicity(mesh, number, one.tags, &one.count, other.tags, &other.count,
                                                 &function, &data));
    TRY(one.find_faces(face_of, found));
    TRY(other.find_faces(face_of, found));
    if (!found)
        return report_lost(context, number, one, other);
    return orvel_cad_add_face_multiple_periodicity_with_transformation_function(
        cad, one.faces.data, one.count, other.faces.data, other.count, function, data);
}

int mesh2cad_import_periodicity(mesh2cad_context &context, orvel_cad *cad)
{
    orvel_mesh *mesh = context.caller_mesh ? context.caller_mesh : context.mesh; // a cleaned one has no declarations
    int32_t count = 0;
    TRY(orvel_mesh_get_face_multiple_periodicity_count(mesh, &count));
    if (count == 0)
        return status_ok;
    int_map face_of;
    TRY(collect_tags(cad, face_of));
    for (int32_t i = 1; i <= count; i++)
        TRY(import_declaration(context, mesh, cad, face_of, i));
    return status_ok;
}
