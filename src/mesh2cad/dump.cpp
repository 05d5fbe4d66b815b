/*
 * Writes classes and flattened patches as mesh files for viewing. Each dump states its sizes
 * first, then fills in vertices, edges and triangles with ids from 1, and writes the file last.
 * The counts given at the start must therefore match what the later loops store. A failure while
 * the mesh is built is returned to the caller.
 */
#include "mesh2cad/dump.h"

#include "foundation/mesh_dump.h"

static int dump_edges(orvel_mesh *mesh, const pair_hash &edges, int tag, int &written)
{
    for (int id = 1; id <= edges.count(); id++) {
        const int_pair e = edges.key(id);
        const int32_t ends[2] = {e.a, e.b};
        // The counter belongs to the caller and runs on, so the cut edges get the ids after the
        // feature edges.
        TRY(orvel_mesh_set_edge_vertices(mesh, ++written, ends));
        TRY(orvel_mesh_set_edge_tag(mesh, written, tag));
    }
    return status_ok;
}

int mesh2cad_class_dump(const mesh2cad_context &context, int type, const char *file_name)
{
    constexpr int feature_tag = 1, cut_tag = 10;
    mesh2cad_trace(context, 100, " Writing class %ld to %s \n", type, file_name);
    mesh_dump dump;
    int triangles = 0, edges = 0, classes = 0;
    // Only the owner adds the size of its class: a class of 40 faces adds 40 once and 0 for the
    // other 39. The flag is tested first because a face without a class has a null in_class.
    for (const mesh2cad_working_face &f : context.faces)
        triangles += f.flags & mesh2cad_face_owns_class && f.in_class->type == type ? f.in_class->faces.count : 0;
    TRY(dump.begin(context.settings.context, context.vertices.count,
                   context.feature_edges.count() + context.cut_edges.count(), triangles, 0));
    // Vertices that no dumped triangle uses are written too, so the vertex ids of faces and edges
    // hold unchanged.
    for (int v = 1; v <= context.vertices.count; v++)
        TRY(orvel_mesh_set_vertex_coordinates(dump.mesh, v, context.vertex(v).xyz.data()));
    TRY(dump_edges(dump.mesh, context.feature_edges, feature_tag, edges));
    TRY(dump_edges(dump.mesh, context.cut_edges, cut_tag, edges));
    // From here on this is the id of the last triangle written. The loop must pick the same
    // classes as the count above.
    triangles = 0;
    for (const mesh2cad_working_face &f : context.faces) {
        if (!(f.flags & mesh2cad_face_owns_class) || f.in_class->type != type)
            continue;
        classes++;
        for (const int member : f.in_class->faces) {
            TRY(orvel_mesh_set_triangle_vertices(dump.mesh, ++triangles, context.face(member).vertices));
            // The tag is the running number of the class in this file, in the order of the owning
            // faces, not its uid.
            TRY(orvel_mesh_set_triangle_tag(dump.mesh, triangles, classes));
        }
    }
    return dump.try_write("%s", file_name);
}

static int dump_patch(const mesh2cad_context &context, const mesh2cad_uv_mesh &patch, bool in_space, const char *name)
{
    mesh_dump dump;
    TRY(dump.begin(context.settings.context, patch.vertices.count, 0, patch.triangles.count, 0));
    for (int v = 1; v <= patch.vertices.count; v++) {
        const vec2 &uv = patch.vertex(v).uv;
        const vec3 p = in_space ? patch.vertex(v).xyz : vec3{uv.x, uv.y, 0};
        TRY(orvel_mesh_set_vertex_coordinates(dump.mesh, v, p.data()));
    }
    // Passing the address of the first corner relies on the three corners of an int_triple lying
    // one after another.
    for (int t = 1; t <= patch.triangles.count; t++)
        TRY(orvel_mesh_set_triangle_vertices(dump.mesh, t, &patch.triangle(t).a));
    return dump.try_write("%s", name);
}

int mesh2cad_flat_dump(const mesh2cad_context &context, const mesh2cad_uv_mesh &patch, const char *base)
{
    for (const bool in_space : {false, true}) {
        text_buffer name;
        TRY(name.append_format(in_space ? "%s.xyz.mesh" : "%s.uv.mesh", base));
        TRY(dump_patch(context, patch, in_space, name.c_str()));
    }
    return status_ok;
}

int mesh2cad_flat_debug_dump(const mesh2cad_context &context, const mesh2cad_class &c)
{
    for (const bool in_space : {false, true}) {
        text_buffer name;
        TRY(name.append_format(in_space ? "dump-%ld_xyz.mesh" : "dump-%ld_uv.mesh", c.uid));
        // The class must already have its flattened face, as the pointers are followed without a
        // test. The uid in the name keeps the files of different classes apart.
        TRY(dump_patch(context, c.flat->face->mesh, in_space, name.c_str()));
    }
    return status_ok;
}
