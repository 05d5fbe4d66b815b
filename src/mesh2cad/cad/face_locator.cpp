#include "mesh2cad/cad/face_locator.h"

// ---- The triangles of a class ----

static int gather_plane(const mesh2cad_context &context, const mesh2cad_class &c, int_vector &numbers,
                        mesh2cad_uv_mesh &mesh)
{
    TRY(mesh.triangles.reserve_exact(c.faces.count));
    for (const int f : c.faces) {
        int corners[3];
        for (int k = 0; k < 3; k++) {
            const int v = context.face(f).vertices[k];
            const vec3 &xyz = context.vertex(v).xyz;
            int &number = numbers[v - 1];
            if (number == 0) {
                TRY(mesh.vertices.append({c.plane.uv(xyz), xyz, v}));
                number = mesh.vertices.count;
            }
            corners[k] = number;
        }
        TRY(mesh.triangles.append({corners[0], corners[1], corners[2]}));
    }
    for (const mesh2cad_discrete_vertex &at : mesh.vertices)
        numbers[at.vertex - 1] = 0;
    return mesh2cad_uv_mesh_build_grid(mesh);
}

int mesh2cad_class_mesh(const mesh2cad_context &context, const mesh2cad_class &c, int_vector &numbers,
                        mesh2cad_uv_mesh &mesh, int_vector &faces)
{
    if (c.type != mesh2cad_class_flat) {
        TRY(faces.copy_from(c.faces));
        return c.type == mesh2cad_class_plane ? gather_plane(context, c, numbers, mesh) : status_ok;
    }
    const mesh2cad_discrete_face &flat = *c.flat->face;
    faces.clear();
    TRY(faces.reserve_exact(flat.triangles.count));
    for (const mesh2cad_discrete_triangle &t : flat.triangles)
        TRY(faces.append(t.face));
    return mesh.copy_from(flat.mesh);
}

// ---- Tables ----

// Makes a locator for every class; `fill` gives it its values, from the working faces of its triangles.
template <class function>
static int new_table(const mesh2cad_context &context, owned<mesh2cad_face_locator_table> &made, function &&fill)
{
    auto table = owned<mesh2cad_face_locator_table>::make();
    int_vector numbers, faces;
    if (!table)
        return status_no_memory;
    TRY(table->locators.slots.resize(context.classes.count()));
    TRY(numbers.resize(context.vertices.count));
    for (const mesh2cad_class *c : context.classes) {
        auto locator = owned<mesh2cad_face_locator>::make();
        if (!locator)
            return status_no_memory;
        if (c->cad_face == 0)
            continue;
        TRY(mesh2cad_class_mesh(context, *c, numbers, locator->mesh, faces));
        TRY(fill(*locator, faces));
        table->locators.slots[c->cad_face - 1] = locator.release();
    }
    made = std::move(table);
    return status_ok;
}

int mesh2cad_face_locators_new(const mesh2cad_context &context, owned<mesh2cad_face_locator_table> &table)
{
    return new_table(context, table, [&](mesh2cad_face_locator &locator, const int_vector &faces) {
        for (const int f : faces)
            TRY(locator.tags.append(context.face(f).tag));
        return status_ok;
    });
}

// Asks the caller's function at a vertex. A refusal ends the run.
template <class function>
static int ask(const mesh2cad_context &context, function *get, orvel_sizemap *map, int vertex, double *answer)
{
    const int number = mesh2cad_input_vertex(context, vertex), status = get(map, number, answer);
    if (status != status_ok)
        mesh2cad_trace(context, 0, "The size at the mesh vertex %ld cannot be had: a size function answered %ld\n",
                       number, status);
    return status;
}

static int read_size(const mesh2cad_context &context, orvel_sizemap *map, int vertex, buffer<double> &sizes)
{
    double size = 0;
    TRY(ask(context, orvel_sizemap_iso_mesh_vertex_get_size, map, vertex, &size));
    return sizes.append(size > 0 ? size : std::fabs(context.settings.max_size.absolute));
}

static int read_metric(const mesh2cad_context &context, orvel_sizemap *map, int vertex, buffer<aniso_metric> &metrics)
{
    map_tensor tensor;
    aniso_metric metric;
    TRY(ask(context, orvel_sizemap_aniso_mesh_vertex_get_metric, map, vertex, tensor.data()));
    if (std::any_of(tensor.data(), tensor.data() + 6, [](double value) { return value != 0; }))
        TRY(metric_from_tensor(tensor, metric));
    return metrics.append(metric);
}

int mesh2cad_size_locators_new(const mesh2cad_context &context, orvel_sizemap *map, bool metrics,
                               owned<mesh2cad_face_locator_table> &table)
{
    return new_table(context, table, [&](mesh2cad_face_locator &locator, const int_vector &) {
        for (const mesh2cad_discrete_vertex &at : locator.mesh.vertices)
            TRY(metrics ? read_metric(context, map, at.vertex, locator.metrics)
                        : read_size(context, map, at.vertex, locator.sizes));
        return status_ok;
    });
}

// ---- Questions ----

const mesh2cad_face_locator *mesh2cad_face_locator_table::find(int face_id) const
{
    const int64_t number = std::abs(int64_t{face_id});
    return number >= 1 && number <= locators.count() ? locators[static_cast<int>(number) - 1] : nullptr;
}

int mesh2cad_face_locator_eval(int face_id, const double uv[2], int *tag, void *table)
{
    const mesh2cad_face_locator *locator = static_cast<const mesh2cad_face_locator_table *>(table)->find(face_id);
    if (!locator)
        return status_error;
    const int_vector &tags = locator->tags;
    const int triangle = tags.count == 1 ? 1 : mesh2cad_uv_mesh_locate(locator->mesh, {uv[0], uv[1]});
    if (!triangle)
        return status_error;
    *tag = tags[triangle - 1];
    return status_ok;
}

void mesh2cad_face_locator_delete(void *table)
{
    owned<mesh2cad_face_locator_table>(static_cast<mesh2cad_face_locator_table *>(table)).reset();
}
