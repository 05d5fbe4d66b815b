// Chains of edges: two that alone meet at a vertex, and go on straight there in every face, become one edge.
#include "kordo/xyztopo/edge_chains.h"

#include "kordo/xyztopo/curve_edits.h"
#include "kordo/xyztopo/proximity_grid.h"

// ---- Two curves into one ----

struct chain_end {
    kordo_curve *curve = nullptr;
    int end = 0;

    int other() const { return 1 - end; }
};

// What the caller marked is not merged away.
static bool is_held(const chain_end &at)
{
    const uint32_t marks = kordo_curve_end_required[at.end] | kordo_curve_end_corner[at.end];
    return at.curve->flags & marks;
}

// Replaces two curves of a face, which meet at the ends given, by one that carries the edge of the first.
static int merge_curves(kordo_model &model, const chain_end &a, const chain_end &b)
{
    kordo_face &face = *a.curve->face;
    const int kept = a.curve->xyz_edge_id, gone = b.curve->xyz_edge_id;
    const int joint = a.curve->xyz_vertex_ids[a.end], far = b.curve->xyz_vertex_ids[b.other()];
    const int uv_joint = a.curve->uv_point_ids[a.end], uv_far = b.curve->uv_point_ids[b.other()];
    const int place = a.curve->index_in_face, free_place = b.curve->index_in_face;

    TRY(kordo_proximity_grid_extend_curve(*a.curve, *b.curve));
    owned<kordo_curve> merged = kordo_curve_merge(*a.curve, *b.curve);
    if (!merged)
        return status_no_memory; // all that it refuses was asked before
    kordo_curve &curve = *merged;
    std::swap(curve.cells, a.curve->cells);
    curve.index_in_face = place;
    buffer<kordo_curve *> &slots = face.curves.slots;
    owned<kordo_curve>(std::exchange(slots[place], merged.release())).reset();
    owned<kordo_curve>(std::exchange(slots[free_place], slots.back())).reset();
    slots.count--;
    if (free_place < slots.count && slots[free_place])
        slots[free_place]->index_in_face = free_place;
    model.edge_curve_refs[kept] = {&curve, nullptr};
    model.edge_curve_refs[gone] = {};
    model.xyz_edges[gone]->use_count--;

    kordo_xyz_vertex &vertex = *model.xyz_vertices[joint];
    hash_remove(vertex.edge_ids, kept);
    hash_remove(vertex.edge_ids, gone);
    hash_remove(model.xyz_vertices[far]->edge_ids, gone);
    for (const int end : {kordo_first_end, kordo_last_end})
        TRY(hash_stored(hash_insert(kordo_curve_vertex(curve, end).edge_ids, kept)));

    kordo_uv_point &point = *face.uv_points[uv_joint];
    int_vector_remove_value(point.edge_ids, kept);
    int_vector_remove_value(point.edge_ids, gone);
    point.use_count -= 2;
    int_vector &far_edges = face.uv_points[uv_far]->edge_ids;
    int_vector_remove_value(far_edges, gone);
    return far_edges.append(kept);
}

// ---- Chains of edges ----

constexpr double cos_of_straight = 0.9848; // 10 degrees

// A vertex that may disappear: the ends there, and the two edges that they belong to.
struct chain_joint {
    buffer<chain_end> ends;
    int edges[2] = {0, 0};
    int uses[2] = {0, 0};
    buffer<int> tags[2]; // where bodies touch, an edge has one from each
};

static bool is_periodic(const kordo_model &model, const kordo_curve &curve)
{
    if (kordo_curve_in_periodicity(curve) || kordo_face_in_periodicity(*curve.face))
        return true;
    for (const kordo_curve_source &source : curve.sources) {
        int32_t id = 0, partners = 0;
        if (orvel_cad_edge_get_id(source.cad_edge, &id) == status_ok && id &&
            orvel_cad_get_edge_id_periodicity_count(model.cad, id, &partners) == status_ok && partners > 0)
            return true;
    }
    return false;
}

// Whether a curve lets its ends go at all.
static bool may_be_merged(const kordo_options &options, const kordo_curve &curve)
{
    uint32_t holding =
        kordo_curve_degenerated | kordo_curve_required_discretization | kordo_curve_point_curve | kordo_curve_seam;
    if (options.respect_required_entities)
        holding |= kordo_curve_required | kordo_curve_ridge;
    return !(curve.flags & holding) && kordo_curve_vertex(curve, 0).id != kordo_curve_vertex(curve, 1).id;
}

static int take_tags(const kordo_curve &curve, buffer<int> &tags)
{
    for (const kordo_curve_source &source : curve.sources) {
        int32_t tag = 0;
        if (source.cad_edge && orvel_cad_edge_get_tag(source.cad_edge, &tag) == status_ok && tag)
            TRY(tags.append(tag));
    }
    return status_ok;
}

static bool have_same_tags(chain_joint &joint)
{
    for (buffer<int> &tags : joint.tags) {
        std::sort(tags.begin(), tags.end());
        tags.count = static_cast<int>(std::unique(tags.begin(), tags.end()) - tags.begin());
    }
    return std::equal(joint.tags[0].begin(), joint.tags[0].end(), joint.tags[1].begin(), joint.tags[1].end());
}

// Whether the caller wants a number of points on an edge of a curve: it is that between its own ends.
static bool has_wanted_count(const kordo_model &model, const kordo_curve &curve)
{
    return std::any_of(curve.sources.begin(), curve.sources.end(), [&](const kordo_curve_source &source) {
        int32_t id = 0;
        return orvel_cad_edge_get_id(source.cad_edge, &id) == status_ok && hash_find(model.process->counted_edges, id);
    });
}

// Collects the ends at a vertex; `possible` when they belong to two edges alone, which nothing holds apart.
static int collect_joint(const kordo_model &model, const kordo_xyz_vertex &vertex, chain_joint &joint, bool &possible)
{
    const kordo_options &options = model.process->options;
    int point = 0;
    possible = false;
    joint.ends.clear();
    for (int k : {0, 1}) {
        joint.edges[k] = joint.uses[k] = 0;
        joint.tags[k].clear();
    }
    if (int_map_get(model.vertex_input_point_map, vertex.id, point) && hash_find(model.process->sized_points, point))
        return status_ok;
    for (int i = 1; i <= vertex.edge_ids.count(); i++) {
        const kordo_edge_curve_ref &ref = model.edge_curve_refs[vertex.edge_ids.key(i)];
        if (ref.wire)
            return status_ok;
        if (!kordo_curve_is_present(ref.curve))
            continue;
        kordo_curve &curve = *ref.curve;
        const int edge = kordo_curve_xyz_edge(curve).id;
        const int k = joint.edges[0] == 0 || joint.edges[0] == edge ? 0 : 1;
        if ((joint.edges[k] && joint.edges[k] != edge) || !may_be_merged(options, curve) ||
            has_wanted_count(model, curve))
            return status_ok;
        const chain_end end{&curve, kordo_curve_vertex(curve, 0).id == vertex.id ? 0 : 1};
        if (is_held(end) || curve.end_tags[end.end])
            return status_ok;
        if (options.respect_tags)
            TRY(take_tags(curve, joint.tags[k]));
        joint.edges[k] = edge;
        joint.uses[k]++;
        TRY(joint.ends.append(end));
    }
    possible = joint.edges[1] && joint.uses[0] == joint.uses[1] && have_same_tags(joint);
    return status_ok;
}

static bool go_on_straight(const chain_end &a, const chain_end &b)
{
    const auto leaving = [](const chain_end &at) {
        const kordo_curve &c = *at.curve;
        const int end = at.end == kordo_first_end ? c.first_sample : c.last_sample;
        const int next = at.end == kordo_first_end ? end + 1 : end - 1;
        return c.first_sample < c.last_sample ? c.samples[next].xyz - c.samples[end].xyz : vec3{};
    };
    const vec3 u = leaving(a), v = leaving(b);
    return dot(u, v) < -cos_of_straight * length(u) * length(v);
}

// Pairs the ends that meet in the plane of a face, the first edge's before the second's: along a seam there are two
// such pairs. False when one doesn't meet exactly one of the other edge or bends there, and when one bounds the face
// and the other does not.
static bool pair_ends(chain_joint &joint)
{
    buffer<chain_end> &ends = joint.ends;
    const auto meet = [](const chain_end &a, const chain_end &b) {
        return a.curve->face == b.curve->face &&
               kordo_curve_uv_point(*a.curve, a.end).id == kordo_curve_uv_point(*b.curve, b.end).id;
    };
    for (int i = 0; i < ends.count; i += 2) {
        int partner = 0;
        for (int j = i + 1; j < ends.count; j++)
            if (meet(ends[i], ends[j])) {
                if (partner)
                    return false;
                partner = j;
            }
        if (!partner)
            return false;
        std::swap(ends[i + 1], ends[partner]);
        if (kordo_curve_xyz_edge(*ends[i].curve).id != joint.edges[0])
            std::swap(ends[i], ends[i + 1]);
        const chain_end &a = ends[i], &b = ends[i + 1];
        const uint32_t differing = (a.curve->flags ^ b.curve->flags) | (a.curve->flags ^ ends[0].curve->flags);
        if (kordo_curve_xyz_edge(*a.curve).id == kordo_curve_xyz_edge(*b.curve).id ||
            differing & kordo_curve_boundary || !go_on_straight(a, b))
            return false;
    }
    return true;
}

// The corners of polygonal faces, by vertex: the model holds no such faces, but they must meet it there.
static int mark_polygonal_corners(const kordo_model &model, buffer<char> &marked)
{
    int32_t faces = 0;
    TRY(marked.resize(model.xyz_vertices.count() + 1));
    TRY(orvel_cad_get_polygonal_face_count(model.cad, &faces));
    for (int32_t i = 1; i <= faces; i++) {
        orvel_cad_polygonal_face *face = nullptr;
        int32_t sides = 0, points[4] = {};
        TRY(orvel_cad_get_polygonal_face(model.cad, i, &face));
        TRY(orvel_cad_polygonal_face_get_side_count(face, &sides));
        TRY(orvel_cad_polygonal_face_get_points_ids(face, points));
        for (int k = 0; k < sides; k++) {
            int vertex = 0;
            if (int_map_get(model.input_point_vertex_map, points[k], vertex))
                marked[model.xyz_vertices[vertex]->id] = 1;
        }
    }
    return status_ok;
}

// Merges the two edges that meet at a vertex, on all their faces.
static int merge_at(kordo_model &model, kordo_xyz_vertex &vertex, chain_joint &joint, int &merged)
{
    bool possible = false;
    TRY(collect_joint(model, vertex, joint, possible));
    if (!possible || !pair_ends(joint))
        return status_ok;
    const auto other_vertex = [](const chain_end &at) { return kordo_curve_vertex(*at.curve, at.other()).id; };
    if (other_vertex(joint.ends[0]) == other_vertex(joint.ends[1]))
        return status_ok; // the two halves of a closed curve
    if (std::any_of(joint.ends.begin(), joint.ends.end(),
                    [&](const chain_end &at) { return is_periodic(model, *at.curve); }))
        return status_ok;
    for (int i = 0; i < joint.ends.count; i += 2)
        TRY(merge_curves(model, joint.ends[i], joint.ends[i + 1]));
    vertex.id = 0;
    merged++;
    return status_ok;
}

int kordo_merge_edge_chains(kordo_model &model)
{
    buffer<char> polygonal;
    TRY(mark_polygonal_corners(model, polygonal));
    buffer<kordo_xyz_vertex *> vertices;
    for (int id = 1; id <= model.xyz_vertices.count(); id++)
        if (kordo_xyz_vertex *vertex = model.xyz_vertices[id]; vertex && vertex->id == id && !polygonal[id])
            TRY(vertices.append(vertex));
    chain_joint joint;
    int merged = 0;
    // Every second vertex first, then every second of the rest: one after the other, a long chain would be copied for
    // each of its pieces.
    for (int64_t step = 1; step <= vertices.count; step *= 2)
        for (int64_t i = step - 1; i < vertices.count; i += 2 * step)
            TRY(merge_at(model, *vertices[static_cast<int>(i)], joint, merged));
    kordo_trace(model, 20, "  number of merge : %ld\n", merged);
    return status_ok;
}

// ---- Degenerated curves ----

// The only other curve that ends at a uv point with `curve`, when it is degenerated too and nothing holds the two
// apart.
static bool find_degenerated_neighbour(const kordo_model &model, const chain_end &at, chain_end &neighbour)
{
    const kordo_uv_point &point = kordo_curve_uv_point(*at.curve, at.end);
    neighbour = {};
    for (const int edge : point.edge_ids) {
        kordo_curve *curve = model.edge_curve_refs[edge].curve;
        if (!kordo_curve_is_present(curve) || curve == at.curve)
            continue;
        if (neighbour.curve && neighbour.curve != curve)
            return false;
        neighbour = {curve, kordo_curve_uv_point(*curve, 0).id == point.id ? 0 : 1};
    }
    const auto is_free = [](const chain_end &e) {
        return !(e.curve->flags & kordo_curve_required_discretization) && !is_held(e) &&
               !kordo_curve_in_periodicity(*e.curve);
    };
    return neighbour.curve && neighbour.curve->flags & kordo_curve_degenerated && is_free(at) && is_free(neighbour);
}

int kordo_merge_degenerated_curves(kordo_model &model)
{
    for (kordo_face *face : model.faces) {
        if (!kordo_face_is_present(face) || kordo_face_in_periodicity(*face))
            continue;
        for (int i = 0; i < face->curves.count(); i++) {
            chain_end at{face->curves[i]}, neighbour;
            if (!kordo_curve_is_present(at.curve) || !(at.curve->flags & kordo_curve_degenerated))
                continue;
            while (at.end < 2 && !find_degenerated_neighbour(model, at, neighbour))
                at.end++;
            if (at.end == 2)
                continue;
            kordo_trace(model, 20, "  merging degenerated curves of face %ld\n", face->face_id);
            const int from = std::min(i, neighbour.curve->index_in_face);
            TRY(merge_curves(model, at, neighbour));
            i = from - 1; // the merged curve may go on, and the last one of the row has taken a free place
        }
    }
    return status_ok;
}
