// Grows patches that can be laid flat.
//
// A patch begins with a seed and takes up the piece of surface around it, up to the next feature and cut edges. When a
// triangle finds no place in the plane or is stretched too much, the piece is cut there and the patch begins anew.
// Otherwise it goes on with the pieces beside it, those first with which it has the most sides in common; one that
// doesn't fit is left out again. Every restart has made new cut edges, of which there are only so many. In the end
// small patches join larger ones.
#include "foundation/text.h"
#include "mesh2cad/dump.h"
#include "mesh2cad/flattening/flat.h"
#include "mesh2cad/flattening/flattening.h"

struct flat_pass {
    mesh2cad_context &context;
    mesh2cad_flat_seeds seeds;
    int_vector frontier;   // faces met across feature edges, and those that didn't fit
    int_vector pending;    // of them, seeds to come
    int_vector neighbours; // of the patch: the first face met of each other component
    int_vector touched;    // components with contacts
    int_vector placed;     // faces of the piece that is being taken up, from the seed outwards
    int stamp = 0;         // of the faces that were tried
};

// Why a piece can't be taken up: a face doesn't fit. The surface is to be cut at a side of the face before it.
struct misfit {
    int face = 0;
    int cut_face = 0, cut_side = 0;
};

// ---- A piece ----

static int note_contact(flat_pass &pass, int face)
{
    mesh2cad_component &component = pass.context.components[pass.context.face(face).component - 1];
    if (component.contacts++ > 0)
        return status_ok;
    TRY(pass.touched.append(pass.context.face(face).component));
    return pass.neighbours.append(face);
}

// Places the neighbours of a face that belong to the piece.
static int place_around(flat_pass &pass, mesh2cad_class &c, int face, misfit &found)
{
    mesh2cad_context &context = pass.context;
    const mesh2cad_working_face &f = context.face(face);
    for (int k = 0; k < 3; k++) {
        const int n = f.neighbours[k];
        if (!n || context.face(n).stamp == pass.stamp || context.face(n).in_class)
            continue;
        if (f.ridge[k]) {
            TRY(pass.frontier.append(n));
            continue;
        }
        if (context.face(n).component != f.component) {
            TRY(note_contact(pass, n));
            continue;
        }
        if (mesh2cad_face_nonmanifold_in_class(context, n, c))
            continue;
        context.face(n).stamp = pass.stamp;
        bool is_placed;
        TRY(mesh2cad_face_unfold(context, c, n, is_placed));
        if (!is_placed) {
            found = {n, face, k};
            return status_ok;
        }
        TRY(pass.placed.append(n));
    }
    return status_ok;
}

// Takes up the piece of a seed as far as it fits.
static int take_piece(flat_pass &pass, mesh2cad_class &c, int seed, misfit &found)
{
    mesh2cad_context &context = pass.context;
    found = {};
    pass.placed.clear();
    context.face(seed).stamp = pass.stamp;
    bool is_placed = false;
    if (!mesh2cad_face_nonmanifold_in_class(context, seed, c))
        TRY(mesh2cad_face_unfold(context, c, seed, is_placed));
    if (!is_placed)
        return status_ok;
    TRY(pass.placed.append(seed));
    for (int i = 0; i < pass.placed.count && !found.face; i++)
        TRY(place_around(pass, c, pass.placed[i], found));
    const double limit = mesh2cad_largest_distortion(context);
    for (int i = 0; i < pass.placed.count && !found.face; i++) {
        const int face = pass.placed[i];
        if (c.flat->face->triangles[context.face(face).flat_triangle - 1].distortion > limit)
            found = {face, face, 0};
    }
    if (found.face)
        TRY(pass.frontier.append(found.face));
    return status_ok;
}

// ---- A patch ----

// Cuts the surface where a face didn't fit.
static int cut_at(mesh2cad_context &context, const misfit &found)
{
    const int known = context.cut_edges.count();
    bool is_cut = false;
    for (int i = 0; i < 3 && !is_cut; i++)
        TRY(mesh2cad_add_cut_edge(context, context.face(found.cut_face).side((found.cut_side + i) % 3), is_cut));
    return is_cut ? mesh2cad_split_components(context, known + 1) : status_error;
}

// The piece beside the patch that has the most contacts with it, the last one of several.
static int take_best_neighbour(flat_pass &pass)
{
    const auto contacts = [&pass](int face) {
        return pass.context.components[pass.context.face(face).component - 1].contacts;
    };
    int best = 0;
    for (int i = 1; i < pass.neighbours.count; i++)
        if (contacts(pass.neighbours[i]) >= contacts(pass.neighbours[best]))
            best = i;
    const int face = pass.neighbours[best];
    pass.neighbours[best] = pass.neighbours.back();
    pass.neighbours.count--;
    return face;
}

// Fills an empty class from a seed; `is_cut` tells that the surface had to be cut, and that it must begin anew.
static int fill_class(flat_pass &pass, mesh2cad_class &c, int seed, bool &is_cut)
{
    for (const int component : pass.touched)
        pass.context.components[component - 1].contacts = 0;
    pass.touched.clear();
    pass.neighbours.clear();
    pass.stamp = mesh2cad_new_stamp(pass.context);
    misfit found;
    TRY(take_piece(pass, c, seed, found));
    is_cut = found.face;
    if (is_cut)
        return cut_at(pass.context, found);
    while (!pass.neighbours.empty()) {
        const int next = take_best_neighbour(pass), met_before = pass.neighbours.count;
        const mesh2cad_flat_snapshot before = mesh2cad_flat_snapshot_of(c);
        TRY(take_piece(pass, c, next, found));
        if (!found.face)
            continue;
        TRY(mesh2cad_flat_rollback(pass.context, c, before));
        pass.neighbours.count = met_before;
    }
    return status_ok;
}

static int dump_patch(const mesh2cad_context &context, const mesh2cad_class &c)
{
    text_buffer uv_name, xyz_name;
    TRY(uv_name.append_format("delaunay2d_e_%ld_uv.mesh", c.uid));
    TRY(xyz_name.append_format("delaunay2d_e_%ld_xyz.mesh", c.uid));
    if (tri_debug_write(*c.flat->overlap, uv_name.c_str(), xyz_name.c_str()) == status_no_memory)
        return status_no_memory;
    d2d_report_small_triangles(*c.flat->overlap);
    return mesh2cad_flat_debug_dump(context, c);
}

template <class T> static int shrink(buffer<T> &array)
{
    buffer<T> exact;
    TRY(exact.copy_from(array));
    array.swap(exact);
    return status_ok;
}

// Frees what only a growing patch needs.
static int end_growth(mesh2cad_class &c)
{
    mesh2cad_discrete_face &face = *c.flat->face;
    TRY(shrink(face.mesh.vertices));
    TRY(shrink(face.mesh.triangles));
    TRY(shrink(face.triangles));
    c.flat->overlap.reset();
    c.flat->overlap_vertices.release();
    c.flat->front.release();
    return status_ok;
}

static int finish_patch(const mesh2cad_context &context, mesh2cad_class &c)
{
    if (context.settings.debug)
        TRY(dump_patch(context, c));
    return end_growth(c);
}

static int grow_patch(flat_pass &pass, int seed)
{
    constexpr int expected = 11; // most patches are small
    pass.seeds.used[seed - 1] = true;
    for (bool is_cut = true; is_cut;) {
        mesh2cad_class *c = mesh2cad_flat_class_new(pass.context, expected);
        if (!c)
            return status_no_memory;
        TRY(fill_class(pass, *c, seed, is_cut));
        if (is_cut || c->faces.count < 2)
            mesh2cad_class_delete(pass.context, c);
        else if (!mesh2cad_has_open_border(pass.context, *c))
            TRY(finish_patch(pass.context, *c));
    }
    return status_ok;
}

// ---- All patches ----

// The newest face of the frontier that is free, else the best seed anywhere.
static int next_seed(flat_pass &pass, int &seed)
{
    for (const int face : pass.frontier)
        if (!pass.context.face(face).in_class)
            TRY(pass.pending.append(face));
    pass.frontier.clear();
    while (!pass.pending.empty()) {
        seed = pass.pending.back();
        pass.pending.count--;
        if (!pass.context.face(seed).in_class && !pass.seeds.used[seed - 1])
            return status_ok;
    }
    return mesh2cad_flat_seed(pass.context, pass.seeds, seed);
}

int mesh2cad_flat_classes(mesh2cad_context &context)
{
    flat_pass pass{context, {}, {}, {}, {}, {}, {}};
    TRY(pass.seeds.used.resize(context.faces.count));
    for (int f = 1; f <= context.faces.count; f++)
        pass.seeds.used[f - 1] = context.face(f).flags & mesh2cad_face_dissolved;
    for (;;) {
        int seed;
        TRY(next_seed(pass, seed));
        if (!seed)
            break;
        TRY(grow_patch(pass, seed));
    }
    context.faces_at = {};
    TRY(mesh2cad_join_small_flats(context));
    for (mesh2cad_class *c : context.classes)
        if (c->flat && c->flat->overlap)
            TRY(finish_patch(context, *c));
    return status_ok;
}

int mesh2cad_leftover_flats(mesh2cad_context &context)
{
    for (int f = 1; f <= context.faces.count; f++) {
        if (context.face(f).in_class || context.face(f).flags & mesh2cad_face_dissolved)
            continue;
        mesh2cad_class *c = mesh2cad_flat_class_new(context, 3);
        if (!c)
            return status_no_memory;
        bool placed;
        TRY(mesh2cad_face_unfold(context, *c, f, placed));
        if (placed) {
            TRY(end_growth(*c));
            continue;
        }
        mesh2cad_class_delete(context, c);
        const int *v = context.face(f).vertices;
        mesh2cad_trace(context, 0, " Unable to classify face %ld (%ld %ld %ld)\n", f, v[0], v[1], v[2]);
    }
    return status_ok;
}
