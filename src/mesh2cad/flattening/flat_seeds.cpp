// Where patches begin. Regions of faces that look the same way as their first one are ranked by area; the largest comes
// first.
#include "mesh2cad/flattening/flat.h"
#include "mesh2cad/import/adjacency.h"
#include "mesh2cad/triangle_shape.h"

// Hands out one start face per call, or 0 when none is left. Ranked seeds are served until the
// list runs out, then the faces still outside a class are ranked anew. Once a ranking yields
// nothing, a scan by number gives the rest. Nothing here marks a seed as used: the caller must do
// so or put the face in a class, else it comes back.
constexpr double same_way = 0.75; // cosine between two normals of a region, at least

struct ranked_region {
    int face = 0;
    double area = 0;
};

// Stamps the faces around one that look the same way, and sums up their areas.
static int measure_region(mesh2cad_context &context, int first, int stamp, int_vector &region, double &area)
{
    const vec3 normal = mesh2cad_face_normal(context, context.face(first));
    area = 0;
    region.clear();
    TRY(region.append(first));
    context.face(first).stamp = stamp;
    // The region is its own queue: faces appended below are visited later by this same loop.
    for (int i = 0; i < region.count; i++) {
        const mesh2cad_working_face &f = context.face(region[i]);
        area += mesh2cad_face_area(context, context.face(region[i]));
        for (int k = 0; k < 3; k++) {
            const int beyond = f.neighbours[k];
            if (!beyond || f.ridge[k] || !mesh2cad_side_is_manifold(context, region[i], k))
                continue;
            mesh2cad_working_face &next = context.face(beyond);
            if (next.stamp == stamp || next.in_class)
                continue;
            const bool is_turned = next.side(f.neighbour_sides[k]).a == f.side(k).a;
            // Measured against the first face, not the neighbour, so a gentle curve can't carry
            // the region ever further round.
            if ((is_turned ? -1 : 1) * dot(normal, mesh2cad_face_normal(context, context.face(beyond))) < same_way)
                continue;
            next.stamp = stamp;
            TRY(region.append(beyond));
        }
    }
    return status_ok;
}

static int rank_seeds(mesh2cad_context &context, mesh2cad_flat_seeds &seeds)
{
    // One stamp serves the whole ranking, so no face gets into two regions.
    const int stamp = mesh2cad_new_stamp(context);
    int_vector region;
    buffer<ranked_region> regions;
    for (int f = 1; f <= context.faces.count; f++) {
        if (context.face(f).stamp == stamp || context.face(f).in_class)
            continue;
        double area;
        TRY(measure_region(context, f, stamp, region, area));
        if (area > 0 && !seeds.used[f - 1])
            TRY(regions.append({f, area}));
    }
    // Ascending, since seeds are taken from the back: faces 2, 7 and 4 with areas 5, 5 and 3
    // become 4, 7, 2, and face 2 goes first.
    std::sort(regions.begin(), regions.end(), [](const ranked_region &a, const ranked_region &b) {
        return a.area < b.area || (a.area == b.area && a.face > b.face);
    });
    TRY(seeds.ranked.reserve(regions.count));
    for (const ranked_region &r : regions)
        TRY(seeds.ranked.append(r.face));
    return status_ok;
}

int mesh2cad_flat_seed(mesh2cad_context &context, mesh2cad_flat_seeds &seeds, int &seed)
{
    const auto is_free = [&](int face) { return !context.face(face).in_class && !seeds.used[face - 1]; };
    while (!seeds.is_ranking_over) {
        while (!seeds.ranked.empty()) {
            seed = seeds.ranked.back();
            seeds.ranked.count--;
            // A face may have joined a class since it was ranked.
            if (is_free(seed))
                return status_ok;
        }
        TRY(rank_seeds(context, seeds));
        seeds.is_ranking_over = seeds.ranked.empty();
    }
    // Reaches what rankings leave out, such as regions without area. The position only moves
    // forward, so a face freed behind it isn't found again.
    while (seeds.next_free <= context.faces.count && !is_free(seeds.next_free))
        seeds.next_free++;
    seed = seeds.next_free <= context.faces.count ? seeds.next_free : 0;
    return status_ok;
}
