// Storage of the line meshes and what all their operations share.
#include "linemesh/line_mesher.h"

int line_mesh_reserve_segments(line_mesher &mesher, int more)
{
    line_mesh_segment_pool &pool = mesher.pool;
    const int unused = pool.block ? pool.block->segments.count - pool.block->used : 0;
    if (pool.spare_count + unused >= more)
        return status_ok;

    auto block = owned<line_mesh_segment_block>::make();
    if (!block)
        return status_no_memory;
    constexpr int smallest = 256, largest = 1 << 18; // clearing a larger one would take long
    const int size = pool.block ? std::min(2 * pool.block->segments.count, largest) : smallest;
    TRY(block->segments.make(std::max(size, more)));
    for (int i = 0; i < unused; i++)
        line_mesh_return_segment(mesher, &pool.block->segments[pool.block->used++]);
    block->older = std::move(pool.block);
    pool.block = std::move(block);
    return status_ok;
}

line_mesh_segment *line_mesh_take_segment(line_mesher &mesher)
{
    line_mesh_segment_pool &pool = mesher.pool;
    if (!pool.spare)
        return &pool.block->segments[pool.block->used++];
    line_mesh_segment *segment = pool.spare;
    pool.spare = segment->next;
    pool.spare_count--;
    *segment = {};
    return segment;
}

void line_mesh_return_segment(line_mesher &mesher, line_mesh_segment *segment)
{
    segment->next = mesher.pool.spare;
    mesher.pool.spare = segment;
    mesher.pool.spare_count++;
}

void line_mesh_link_twins(line_mesh_segment *const *segments, int count)
{
    for (int i = 0; i < count; i++) {
        segments[i]->first_twin = segments[0];
        segments[i]->next_twin = i + 1 < count ? segments[i + 1] : nullptr;
        segments[i]->twin_count = count;
    }
}

bool line_segment_is_imposed(const line_mesh_segment &segment)
{
    for (const line_mesh_segment *twin = segment.first_twin; twin; twin = twin->next_twin)
        if (twin->edge->is_imposed())
            return true;
    return false;
}

bool line_segment_bounds_full_quads(const line_mesh_segment &segment)
{
    const line_mesher &mesher = *segment.edge->mesher;
    if (line_mesh_full_quads_everywhere(mesher))
        return true;
    if (!segment.edge->face || !line_mesh_full_quads_per_face(mesher))
        return false;
    for (const line_mesh_segment *twin = segment.first_twin; twin; twin = twin->next_twin)
        if (twin->edge->face->flags & line_face_full_quads)
            return true;
    return false;
}

void line_mesh_process_faces_again(const line_mesh_segment &segment)
{
    for (line_mesh_segment *twin = segment.first_twin; twin; twin = twin->next_twin)
        twin->edge->face->flags |= line_face_to_process;
}

void line_mesh_entity_bbox(const line_mesh_segment &segment, vec3 &min, vec3 &max)
{
    const vec3 &a = line_segment_vertex(segment, 0).xyz, &b = line_segment_vertex(segment, 1).xyz;
    for (int k = 0; k < 3; k++) {
        min[k] = std::min(a[k], b[k]);
        max[k] = std::max(a[k], b[k]);
    }
}

void line_mesh_compute_segment_lengths(line_mesher &mesher)
{
    for (line_mesh_face &face : mesher.faces) {
        for (line_mesh_segment *segment : face.segments) {
            if (segment->flags & line_segment_removed)
                continue;
            const line_mesh_vertex &a = line_segment_vertex(*segment, 0), &b = line_segment_vertex(*segment, 1);
            segment->uv_length2 = length2(line_vertex_uv(b) - line_vertex_uv(a));
            segment->xyz_length2 = length2(b.xyz - a.xyz);
        }
    }
}

void line_mesh_send(line_mesher &mesher, int number, const char *text)
{
    if (!mesher.message)
        return;
    if (orvel_message *message = orvel_message_new(mesher.context, number, text, "veldra")) {
        mesher.message(message, mesher.message_data);
        orvel_message_delete(message);
    }
}
