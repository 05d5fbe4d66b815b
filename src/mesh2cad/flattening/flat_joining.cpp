// Small patches join larger ones. What the growth of patches leaves over between them would else become tiny CAD faces,
// whose borders every mesh has to follow.
#include "mesh2cad/flattening/flat.h"
#include "mesh2cad/flattening/flattening.h"

constexpr int small_patch = 64;        // has fewer faces,
constexpr int small_part = 100;        // or less than one in so many of a dense mesh
constexpr double island_allowance = 4; // how much more an island may be stretched than other faces

// The face across a side when that is no feature edge, or 0.
static int face_across(const mesh2cad_working_face &f, int k)
{
    return f.ridge[k] ? 0 : f.neighbours[k];
}

bool mesh2cad_has_open_border(const mesh2cad_context &context, const mesh2cad_class &c)
{
    for (const int member : c.faces)
        for (int k = 0; k < 3; k++) {
            const int beyond = face_across(context.face(member), k);
            if (beyond && context.face(beyond).in_class != &c)
                return true;
        }
    return false;
}

// A growing patch beside some faces.
struct flat_host {
    mesh2cad_class *c = nullptr;
    int sides = 0; // in common
};

// The patches beside some faces of a class, or of none; those with most sides in common come first. `is_island` tells
// whether one patch has them all round.
static int find_hosts(const mesh2cad_context &context, const int_vector &faces, const mesh2cad_class *own,
                      buffer<flat_host> &hosts, bool &is_island)
{
    hosts.clear();
    int border = 0;
    for (const int face : faces)
        for (int k = 0; k < 3; k++) {
            const mesh2cad_working_face &f = context.face(face);
            mesh2cad_class *c = f.neighbours[k] ? context.face(f.neighbours[k]).in_class : nullptr;
            if (c && c == own)
                continue;
            border++;
            if (!c || f.ridge[k] || !c->flat || !c->flat->overlap)
                continue;
            flat_host *known = std::find_if(hosts.begin(), hosts.end(), [c](const flat_host &h) { return h.c == c; });
            if (known == hosts.end())
                TRY(hosts.append({c, 1}));
            else
                known->sides++;
        }
    is_island = hosts.count == 1 && hosts[0].sides == border;
    std::sort(hosts.begin(), hosts.end(), [](const flat_host &a, const flat_host &b) {
        return a.sides > b.sides || (a.sides == b.sides && a.c->uid < b.c->uid);
    });
    return status_ok;
}

// Places the faces that lie beside a patch, as long as they fit; `placed` tells whether there was one.
static int place_beside(mesh2cad_context &context, mesh2cad_class &host, const int_vector &faces, double limit,
                        bool &placed)
{
    placed = false;
    for (const int face : faces) {
        const mesh2cad_working_face &f = context.face(face);
        const auto touches = [&](int k) {
            const int beyond = face_across(f, k);
            return beyond && context.face(beyond).in_class == &host;
        };
        if (f.in_class == &host || !(touches(0) || touches(1) || touches(2)) ||
            mesh2cad_face_nonmanifold_in_class(context, face, host))
            continue;
        bool is_placed;
        TRY(mesh2cad_face_unfold(context, host, face, is_placed));
        placed |= is_placed;
        if (is_placed && host.flat->face->triangles.back().distortion > limit) {
            placed = false;
            return status_ok;
        }
    }
    return status_ok;
}

// Moves faces into a patch, all or none.
static int join(mesh2cad_context &context, mesh2cad_class &host, const int_vector &faces, double limit, bool &joined)
{
    const mesh2cad_flat_snapshot before = mesh2cad_flat_snapshot_of(host);
    bool placed;
    do {
        TRY(place_beside(context, host, faces, limit, placed));
    } while (placed);
    joined =
        host.faces.count == before.triangles + faces.count && host.flat->face->triangles.back().distortion <= limit;
    return joined ? status_ok : mesh2cad_flat_rollback(context, host, before);
}

// Moves the faces of a small patch, or one face without a class, into a patch beside.
static int join_any(mesh2cad_context &context, const int_vector &faces, const mesh2cad_class *own, bool &joined)
{
    buffer<flat_host> hosts;
    bool is_island;
    TRY(find_hosts(context, faces, own, hosts, is_island));
    const double limit = (is_island ? island_allowance : 1) * mesh2cad_largest_distortion(context);
    joined = false;
    for (int i = 0; i < hosts.count && !joined; i++)
        TRY(join(context, *hosts[i].c, faces, limit, joined));
    return status_ok;
}

static int join_patch(mesh2cad_context &context, mesh2cad_class &c)
{
    bool joined;
    TRY(join_any(context, c.faces, &c, joined));
    if (joined) {
        context.face(c.faces[0]).flags &= ~mesh2cad_face_owns_class;
        mesh2cad_class_delete(context, &c);
        return status_ok;
    }
    for (int i = 0; i < c.faces.count; i++) { // were taken out on the way back
        context.face(c.faces[i]).in_class = &c;
        context.face(c.faces[i]).flat_triangle = i + 1;
    }
    return status_ok;
}

int mesh2cad_join_small_flats(mesh2cad_context &context)
{
    int_vector single;
    TRY(single.resize(1));
    for (int f = 1; f <= context.faces.count; f++) {
        bool joined;
        single[0] = f;
        if (!context.face(f).in_class)
            TRY(join_any(context, single, nullptr, joined));
    }
    const int few = std::max(small_patch, context.faces.count / small_part);
    buffer<mesh2cad_class *> small;
    for (mesh2cad_class *c : context.classes)
        if (c->flat && c->flat->overlap && c->faces.count < few)
            TRY(small.append(c));
    std::sort(small.begin(), small.end(), [](const mesh2cad_class *a, const mesh2cad_class *b) {
        return a->faces.count < b->faces.count || (a->faces.count == b->faces.count && a->uid < b->uid);
    });
    for (mesh2cad_class *c : small)
        TRY(join_patch(context, *c));
    return status_ok;
}
