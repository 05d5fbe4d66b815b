// Where the parts of a coarse element meet: at its middle, if that sees all of its outline.
#include "facemesh/quadrangles/full_quad_outline.h"

vec2 mesh2d_fullquad_edge_middle(const mesh2d &mesh, int a, int b)
{
    return 0.5 * (mesh2d_seen_from(mesh, a, mesh.points[b].uv) + mesh2d_seen_from(mesh, b, mesh.points[a].uv));
}

static bool sees_outline(const vec2 &centre, const element_outline &outline)
{
    for (int i = 0; i < 2 * outline.count; i++)
        if (signed_area(centre, outline[i], outline[i + 1]) < 0)
            return false;
    return true;
}

// Whether no part has a corner of more than a half turn.
static bool parts_are_convex(const vec2 &centre, const element_outline &outline)
{
    for (int i = 1; i < 2 * outline.count; i += 2)
        if (signed_area(outline[i], outline[i + 1], outline[i + 2]) < -outline_tolerance ||
            signed_area(outline[i + 2], centre, outline[i]) < -outline_tolerance)
            return false;
    return true;
}

element_parts mesh2d_fullquad_find_centre(const element_outline &outline, vec2 &centre)
{
    vec2 corners, sides;
    for (int i = 0; i < 2 * outline.count; i += 2) {
        corners += outline[i];
        sides += outline[i + 1];
    }
    // First the middle of the curved element, then what keeps away from a side that is bent inwards.
    const vec2 places[5] = {outline.count == 4 ? 0.5 * sides - 0.25 * corners : (4 * sides - corners) / 9,
                            sides / outline.count, 0.5 * (outline[0] + outline[3]), 0.5 * (outline[2] + outline[5]),
                            0.5 * (outline[4] + outline[7])};
    const int count = outline.count == 4 ? 2 : 5;
    element_parts parts = element_parts::folded;
    centre = places[0];
    for (int i = 0; i < count; i++) {
        if (!sees_outline(places[i], outline))
            continue;
        const bool convex = parts_are_convex(places[i], outline);
        if (convex || parts == element_parts::folded)
            centre = places[i];
        if (convex)
            return element_parts::convex;
        parts = element_parts::concave;
    }
    return parts;
}

int mesh2d_fullquad_boundary_midpoint(const mesh2d &mesh, const mesh2d_triangle &t, int k)
{
    if (!t.kinds[k])
        return 0;
    const int *found = hash_value(mesh.midpoints, {t.vertices[next_corner(k)], t.vertices[previous_corner(k)]});
    return found && *found != no_midpoint ? *found : 0;
}
