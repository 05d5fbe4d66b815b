// The pieces of the surface between feature and cut edges. A patch takes them up one after the other, so that where it
// doesn't fit into the plane, cuts make smaller pieces.
#include "mesh2cad/flattening/flat.h"
#include "mesh2cad/import/adjacency.h"
#include "mesh2cad/import/ridges.h"

// The face across a side with which a face is in one piece, or 0.
static int face_beyond(const mesh2cad_context &context, int face, int k)
{
    const mesh2cad_working_face &f = context.face(face);
    return !f.ridge[k] && !f.cut[k] && f.neighbours[k] && mesh2cad_side_is_manifold(context, face, k) ? f.neighbours[k]
                                                                                                      : 0;
}

// Moves the piece of a face to another component and appends its faces to a list.
static int move_piece(mesh2cad_context &context, int face, int component, int_vector &moved)
{
    const int old = context.face(face).component;
    context.face(face).component = component;
    int next = moved.count;
    TRY(moved.append(face));
    for (; next < moved.count; next++)
        for (int k = 0; k < 3; k++) {
            const int beyond = face_beyond(context, moved[next], k);
            if (!beyond || context.face(beyond).component != old)
                continue;
            context.face(beyond).component = component;
            TRY(moved.append(beyond));
        }
    return status_ok;
}

// Gives the piece of a face the next number.
static int number_piece(mesh2cad_context &context, int face, int_vector &scratch)
{
    scratch.clear();
    TRY(context.components.append({}));
    return move_piece(context, face, context.components.count, scratch);
}

static int list_faces_at_vertices(mesh2cad_context &context)
{
    vertex_graph &faces_at = context.faces_at;
    buffer<int> next;
    TRY(next.resize(context.vertices.count + 2));
    for (const mesh2cad_working_face &f : context.faces)
        for (const int v : f.vertices)
            next[v + 1]++;
    for (int v = 1; v < next.count; v++)
        next[v] += next[v - 1];
    TRY(faces_at.first.copy_from(next));
    TRY(faces_at.neighbours.resize(next.back()));
    for (int f = 1; f <= context.faces.count; f++)
        for (const int v : context.face(f).vertices)
            faces_at.neighbours[next[v]++] = f;
    return status_ok;
}

int mesh2cad_face_components(mesh2cad_context &context)
{
    TRY(list_faces_at_vertices(context));
    context.components.clear();
    for (mesh2cad_working_face &face : context.faces)
        face.component = 0;
    int_vector scratch;
    for (int f = 1; f <= context.faces.count; f++)
        if (!context.face(f).component)
            TRY(number_piece(context, f, scratch));
    return status_ok;
}

int mesh2cad_split_components(mesh2cad_context &context, int first_cut)
{
    int_vector beside, scratch; // faces along the cuts
    for (int id = first_cut; id <= context.cut_edges.count(); id++) {
        const unordered_pair edge = context.cut_edges.key(id);
        for (const int f : context.faces_at.of(edge.a))
            for (int k = 0; k < 3; k++)
                if (edge == unordered_pair(context.face(f).side(k))) {
                    context.face(f).cut[k] = true;
                    TRY(beside.append(f));
                }
    }
    const int known = context.components.count;
    for (const int f : beside)
        if (context.face(f).component <= known)
            TRY(number_piece(context, f, scratch));
    return status_ok;
}

int mesh2cad_add_cut_edge(mesh2cad_context &context, int_pair edge, bool &cut)
{
    const bool is_new = !hash_find(context.feature_edges, edge) && !hash_find(context.cut_edges, edge);
    if (is_new)
        TRY(mesh2cad_mark_feature(context, context.cut_edges, edge));
    context.ridge_samples.clear();
    TRY(context.ridge_samples.append({edge.a, length2(context.vertex(edge.b).xyz - context.vertex(edge.a).xyz)}));
    mesh2cad_extension_params params;
    params.through_lines = true;
    params.straight = false;
    params.take_samples = true;
    TRY(mesh2cad_extend_line(context, edge, params, cut));
    cut |= is_new;
    return cut ? mesh2cad_cross_cut_lines(context) : status_ok;
}
