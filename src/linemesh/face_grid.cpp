// The grid holds the uv boxes of a face's segments, and of its pairs under negative numbers. The thin-strip
// optimisation builds it and the crossing repair goes on with it, so whatever splits a segment in between enters the
// parts.
#include "linemesh/face_grid.h"

#include "linemesh/segment.h"

// Fills two lookup structures per face, a grid in the parameter plane and one of boxes in space,
// and numbers neighbouring segments as pairs. A face's grid has to be built before its pairs,
// since each new pair is entered at once. Both builders return early when their structure exists,
// so segments changed afterwards get in only through the two functions at the end, which reach
// other faces through the twin lists.
static int add_segment(const line_mesh_segment &segment)
{
    vec2 low, high;
    line_segment_uv_box(segment, low, high);
    return grid2d_insert_box(*segment.edge->face->grid, low, high, segment.index);
}

static int add_pair(line_mesh_face &face, int pair)
{
    vec2 low, high;
    line_segment_pair_uv_box(face.pairs[pair], low, high);
    return grid2d_insert_box(*face.grid, low, high, -pair);
}

int line_mesh_face_build_grid(line_mesh_face &face)
{
    if (face.grid)
        return status_ok;
    const int count = face.segments.count;
    owned<grid2d> grid =
        grid2d_new(face.source->uv_min, face.source->uv_max, count, count, 1e-9 * face.source->uv_diagonal);
    if (!grid)
        return status_no_memory;
    face.grid = std::move(grid);
    for (const line_mesh_segment *segment : face.segments)
        if (!(segment->flags & line_segment_removed))
            TRY(add_segment(*segment));
    return status_ok;
}

// The box of a segment's curve in space.
static int add_wall(const line_mesh_segment &segment)
{
    vec3 low, high;
    line_mesh_entity_bbox(segment, low, high);
    // The support points strictly between the ends widen the box to hold the curve's bulge: with
    // supports 3 to 6, points 4 and 5 are added.
    for (int i = segment.first_support + 1; i < segment.last_support; i++) {
        for (int k = 0; k < 3; k++) {
            low[k] = std::min(low[k], segment.edge->source->support_xyz[i][k]);
            high[k] = std::max(high[k], segment.edge->source->support_xyz[i][k]);
        }
    }
    return grid3d_insert_box(*segment.edge->face->walls, low, high, segment.index);
}

int line_mesh_face_build_walls(line_mesh_face &face)
{
    if (face.walls)
        return status_ok;
    face.walls = grid3d_new(face.source->min, face.source->max, face.segments.count, face.segments.count);
    if (!face.walls)
        return status_no_memory;
    for (const line_mesh_segment *segment : face.segments)
        if (!(segment->flags & line_segment_removed))
            TRY(add_wall(*segment));
    return status_ok;
}

int line_mesh_face_build_pairs(line_mesh_face &face)
{
    // Room for slot 0 and one pair per segment, because pair_up writes past the count without
    // growing the buffer. Slot 0 stays unused: pair number 0 means no pair, and its negative could
    // not be told from segment 0.
    TRY(face.pairs.reserve(face.segments.count + 1));
    TRY(face.pairs.resize(1));
    const auto pair_up = [&](line_mesh_edge &edge, line_mesh_segment &first, line_mesh_segment &second) {
        first.pair = second.pair = face.pairs.count;
        face.pairs.data[face.pairs.count++] = {&edge, &first, &second};
        return add_pair(face, first.pair);
    };
    for (line_mesh_edge &edge : face.edges) {
        if (edge.is_degenerated()) {
            TRY(pair_up(edge, *edge.first, *edge.first));
            continue;
        }
        // Steps by two, so of five segments the last gets no pair.
        for (line_mesh_segment *segment = edge.first; segment && segment->next; segment = segment->next->next)
            TRY(pair_up(edge, *segment, *segment->next));
    }
    return status_ok;
}

int line_mesh_grid_add_segment_twins(line_mesh_segment &segment)
{
    for (const line_mesh_segment *twin = segment.first_twin; twin; twin = twin->next_twin) {
        // A face without a grid is passed over; a later build reads its segments as they are then.
        if (twin->edge->face && twin->edge->face->grid)
            TRY(add_segment(*twin));
        if (twin->edge->face && twin->edge->face->walls)
            TRY(add_wall(*twin));
    }
    return status_ok;
}

int line_mesh_grid_add_split_pair(const line_mesh_pair &pair)
{
    TRY(line_mesh_grid_add_segment_twins(*pair.first));
    TRY(line_mesh_grid_add_segment_twins(*pair.second));
    // Both halves carry the same pair number, so walking the first one's twins is enough.
    for (const line_mesh_segment *twin = pair.first->first_twin; twin; twin = twin->next_twin)
        if (twin->pair && twin->edge->face->grid)
            TRY(add_pair(*twin->edge->face, twin->pair));
    return status_ok;
}
