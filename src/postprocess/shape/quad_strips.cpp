// Where a mesh shall have quadrangles only, a tiny side can't be collapsed alone: the quadrangles beside it would
// become triangles. The whole chord is collapsed, which is all the sides reached from it through opposite sides of
// quadrangles, or the side stays.

#include "postprocess/shape/quad_strips.h"

#include "run/smesh_shape.h"

static bool must_stay(const smesh &mesh, const smesh_element &element)
{
    const smesh_face_info *face = face_of(mesh, element);
    return is_live(element) && element.corner_count == 4 &&
           (mesh.has_option(smesh_option_full_quadrangles) || (face && face->flags & smesh_face_full_quads));
}

static int_pair side_of(const smesh_element &quadrangle, int side)
{
    return {quadrangle.corners[side % 4], quadrangle.corners[(side + 1) % 4]};
}

// Calls visit with the opposite side in every such quadrangle that has the side.
template <class function> static int for_each_opposite(const smesh &mesh, const unordered_pair &side, function visit)
{
    for (const int i : multimap_items(mesh.vertex_elements, side.a))
        for (int k = 0; k < 4 && must_stay(mesh, mesh.element(i)); k++)
            if (unordered_pair(side_of(mesh.element(i), k)) == side)
                TRY(visit(side_of(mesh.element(i), k + 2)));
    return status_ok;
}

bool mpp_is_held_by_quadrangle(const smesh &mesh, int a, int b)
{
    return for_each_opposite(mesh, {a, b}, [](const int_pair &) { return status_warning; }) != status_ok;
}

// Appends the other tiny sides of the strip whose first side is the last of the known ones. `is_tiny` says whether it
// has no longer ones, and none that stayed with another strip before the mesh changed.
static int follow_strip(const smesh &mesh, double longest2, pair_hash &sides, bool &is_tiny)
{
    const int first = sides.count();
    const auto add = [&](const int_pair &side) {
        const bool short_enough = length2(mesh.vertex(side.b).xyz - mesh.vertex(side.a).xyz) <= longest2;
        const int id = short_enough ? hash_insert(sides, side) : 0;
        is_tiny = is_tiny && id >= first;
        return short_enough ? hash_stored(id) : status_ok;
    };
    is_tiny = true;
    for (int id = first; id <= sides.count(); id++) {
        const unordered_pair side = sides.key(id);
        TRY(for_each_opposite(mesh, side, add));
    }
    return status_ok;
}

// Collapses the known sides from one on, unless one of them refuses as things are.
static int remove_strip(smesh &mesh, const pair_hash &sides, int first, const smesh_collapse_options &options)
{
    bool collapsed = false;
    for (int id = first; id <= sides.count(); id++) {
        const auto [a, b] = sides.key(id);
        TRY(smesh_collapse_edge(mesh, a, b, smesh_collapse_mode::test, options, collapsed));
        if (!collapsed && !mesh.vertex(a).periodic_id)
            return status_ok;
    }
    for (int id = first; id <= sides.count(); id++)
        if (const auto [a, b] = sides.key(id); is_live(mesh.vertex(a)) && is_live(mesh.vertex(b)))
            TRY(smesh_collapse_edge_periodic(mesh, a, b, options, collapsed));
    return status_ok;
}

int mpp_remove_tiny_strips(smesh &mesh, double longest2, const smesh_collapse_options &options)
{
    pair_hash sides;
    TRY(hash_resize(sides, std::max(mesh.elements.count, 1), 0));
    for (int i = 1; i <= mesh.elements.count; i++)
        for (int k = 0; k < 4 && must_stay(mesh, mesh.element(i)); k++) {
            const int_pair side = side_of(mesh.element(i), k);
            const int known = sides.count();
            if (smesh_side_length2(mesh, mesh.element(i), k) > longest2)
                continue;
            TRY(hash_stored(hash_insert(sides, side)));
            if (sides.count() == known)
                continue;
            bool is_tiny = false;
            TRY(follow_strip(mesh, longest2, sides, is_tiny));
            if (is_tiny)
                TRY(remove_strip(mesh, sides, known + 1, options));
        }
    return status_ok;
}
