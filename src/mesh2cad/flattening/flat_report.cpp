// Tells of triangles that a flattening turned over or left without area. It moves nothing.
#include "foundation/geometry.h"
#include "mesh2cad/classes/classify.h"
#include "mesh2cad/dump.h"

#include <limits>

// Counts the triangles of a flat patch that have negative or practically no area in the parameter
// plane, and writes the counts to the trace. The bounding box of the vertices comes first, because
// the threshold for "no area" is taken from it. In debug mode the patch is dumped before measuring
// and, if a start was found, once more at the end.
struct flat_areas {
    int negative = 0, degenerated = 0;
    int start = 0; // the triangle nearest to the origin that has an area
};

static flat_areas measure(const mesh2cad_uv_mesh &patch)
{
    flat_areas found;
    // Begins at a vertex, not at the origin, which would enlarge the box of a patch lying far
    // away.
    vec2 low = patch.vertices.count ? patch.vertices[0].uv : vec2{}, high = low;
    for (const mesh2cad_discrete_vertex &v : patch.vertices) {
        low = {std::min(low.x, v.uv.x), std::min(low.y, v.uv.y)};
        high = {std::max(high.x, v.uv.x), std::max(high.y, v.uv.y)};
    }
    // Scales with the squared diagonal, so the patch's size doesn't matter: a box of 3 by 4 gives
    // 25e-12.
    const double none = 1e-12 * length2(high - low);
    double nearest = std::numeric_limits<double>::infinity();
    for (int t = 1; t <= patch.triangles.count; t++) {
        const int_triple &k = patch.triangle(t);
        const vec2 &a = patch.vertex(k.a).uv, &b = patch.vertex(k.b).uv, &c = patch.vertex(k.c).uv;
        const double area = triangle_signed_area_2d(a, b, c), distance2 = length2((a + b + c) / 3);
        found.negative += area < 0;
        found.degenerated += area >= 0 && area <= none;
        // Turned over triangles never qualify; of equally near ones the first stays.
        if (area > none && distance2 < nearest) {
            nearest = distance2;
            found.start = t;
        }
    }
    return found;
}

int mesh2cad_correct_negative_elements(const mesh2cad_context &context, const mesh2cad_class &c)
{
    const mesh2cad_uv_mesh &patch = c.flat->face->mesh;
    const int count = patch.triangles.count;
    const auto dump = [&](const char *format) {
        char base[64];
        format_text(base, format, c.uid);
        return context.settings.debug ? mesh2cad_flat_dump(context, patch, base) : status_ok;
    };
    mesh2cad_trace(context, 100, "Correcting negativ elements on flat %ld \n", c.uid);
    TRY(dump("t/m0_flatn_%ld"));
    const flat_areas found = measure(patch);
    mesh2cad_trace(context, 100, "  Found  %ld + %ld / %ld negativ elements \n", found.negative, found.degenerated,
                   count);
    // Triangles count from 1, so 0 means that none qualified, which is no error.
    if (found.start == 0) {
        mesh2cad_trace(context, 100, "  No start found !!\n");
        return status_ok;
    }
    mesh2cad_trace(context, 100, "  Starting with  %ld \n", found.start);
    mesh2cad_trace(context, 100, "  Next layer %ld : %ld / %ld \n", 1, 1, count);
    mesh2cad_trace(context, 70, "Flat %ld : corrected %ld negative elements \n", c.uid, 0);
    return dump("t/m0_flatp_%ld");
}
