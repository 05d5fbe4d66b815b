// Faces, edges and points that the caller paired by their ids, to be meshed alike, keep their partners under the ids of
// the output. (Groups that he declared with a transformation are matched and written by the periodicity itself.)
//
// An edge may have been cut since: its pieces then correspond in their order along it. Seams that the preprocessing
// drew have no id of the caller's: they correspond when their ends do. The mesher needs pairs for all edges of a face,
// so a pair of faces that lacks one is given up, and meshed as if it had not been declared.
#include "kordo/core/output_build.h"
#include "kordo/core/output_cad.h"

namespace
{

struct declared_pairs {
    const kordo_model &model;
    orvel_cad *cad;
    int_map faces;                      // id -> position of the face that stands for it
    buffer<const kordo_curve *> curves; // that have edges
    multimap curves_of;                 // edge id -> places in `curves`
    ordered_pair_hash paired;           // (output edge, position of the face in which it has a partner)
    ordered_pair_map images;            // (output vertex, position of a face) -> the vertex there
    pair_hash given_up;                 // positions of faces
};

struct edge_pair {
    int32_t face[2], edge[2], orientation;
};

using edge_pieces = buffer<const kordo_curve *>;

} // namespace

static int enter_face(declared_pairs &pairs, const kordo_face &face, int position)
{
    int32_t id = 0;
    TRY(orvel_cad_face_get_id(face.cad_face, &id));
    return hash_stored(hash_insert(pairs.faces, id, position));
}

static int enter_curves(declared_pairs &pairs, const kordo_face &face)
{
    for (const kordo_curve *curve : face.curves) {
        if (!output_has_edge(curve))
            continue;
        TRY(pairs.curves.append(curve));
        for (const kordo_curve_source &source : curve->sources) {
            int32_t id = 0;
            TRY(orvel_cad_edge_get_id(source.cad_edge, &id));
            if (id != 0)
                TRY(hash_stored(multimap_insert(pairs.curves_of, id, pairs.curves.count - 1)));
        }
    }
    return status_ok;
}

static int enter_model(declared_pairs &pairs)
{
    const kordo_model &model = pairs.model;
    const int faces = std::max(model.faces.count(), 1), edges = std::max(model.xyz_edges.count(), 1);
    TRY(hash_resize(pairs.faces, faces, faces));
    TRY(multimap_init(pairs.curves_of, edges, edges, 1, 1));
    TRY(hash_resize(pairs.paired, edges, 0));
    TRY(hash_resize(pairs.images, edges, 0));
    TRY(hash_resize(pairs.given_up, faces, 0));
    for (const kordo_face *face : model.faces) {
        if (!kordo_face_is_present(face))
            continue;
        TRY(enter_face(pairs, *face, face->face_id));
        for (const int merged : face->original_ids)
            TRY(enter_face(pairs, *model.faces[merged - 1], face->face_id));
        TRY(enter_curves(pairs, *face));
    }
    return status_ok;
}

// ---- Edges ----

// What is left of an edge in a face, in order along it. An edge that was merged away is found through its successor.
static int find_pieces(const declared_pairs &pairs, int face_id, int edge_id, edge_pieces &pieces)
{
    const kordo_model &model = pairs.model;
    int position = 0, key = 0;
    int_map_get(pairs.faces, face_id, position);
    pieces.clear();
    for (const int i : multimap_items(pairs.curves_of, edge_id))
        if (pairs.curves[i]->face->face_id == position)
            TRY(pieces.append(pairs.curves[i]));
    if (pieces.empty() && int_map_get(model.input_edge_key_map, edge_id, key) && key > 0 &&
        key <= model.xyz_edges.count())
        if (const kordo_curve *leader = kordo_leading_curve(model, key))
            TRY(pieces.append(leader));
    std::stable_sort(pieces.begin(), pieces.end(),
                     [](const kordo_curve *a, const kordo_curve *b) { return a->lt0 < b->lt0; });
    // A seam is there twice.
    const auto same = [&](const kordo_curve *a, const kordo_curve *b) {
        return output_edge_id(model, a->xyz_edge_id) == output_edge_id(model, b->xyz_edge_id);
    };
    pieces.count = static_cast<int>(std::unique(pieces.begin(), pieces.end(), same) - pieces.begin());
    return status_ok;
}

static int end_vertex(const declared_pairs &pairs, const kordo_curve &curve, int end)
{
    return output_vertex_id(pairs.model, curve.xyz_vertex_ids[end]);
}

// The output vertex that corresponds on the second edge to an end of a curve of the first one; 0 when none was
// declared.
static int image_of_end(const declared_pairs &pairs, const edge_pair &pair, const kordo_curve &curve, int end)
{
    const kordo_model &model = pairs.model;
    int point = 0, vertex = 0;
    int32_t count = 0;
    if (!int_map_get(model.vertex_input_point_map, curve.xyz_vertex_ids[end], point) ||
        orvel_cad_get_point_id_periodicity_count(model.cad, point, &count) != status_ok)
        return 0;
    for (int i = 1; i <= count; i++) {
        int32_t edges[2] = {0, 0}, partner = 0;
        if (orvel_cad_get_point_id_periodicity(model.cad, point, i, &edges[0], &edges[1], &partner) == status_ok &&
            std::equal(edges, edges + 2, pair.edge) && int_map_get(model.input_point_vertex_map, partner, vertex) &&
            vertex <= model.xyz_vertices.count())
            return output_vertex_id(model, vertex);
    }
    return 0;
}

// The direction that the caller told for an edge, 1 when he told none.
static int given_direction(const kordo_curve &curve)
{
    int32_t coorientation = 0;
    if (curve.cad_edge)
        (void)orvel_cad_edge_get_coorientation(curve.cad_edge, &coorientation);
    return coorientation < 0 ? -1 : 1;
}

// Whether the second edge runs as the first one does (1) or against it (-1); 0 when nothing tells.
static int direction(const declared_pairs &pairs, const edge_pair &pair, const edge_pieces &from, const edge_pieces &to)
{
    const int start = end_vertex(pairs, *from[0], kordo_first_end),
              stop = end_vertex(pairs, *from.back(), kordo_last_end);
    const int to_start = end_vertex(pairs, *to[0], kordo_first_end);
    const int to_stop = end_vertex(pairs, *to.back(), kordo_last_end);
    const int image = start != stop ? image_of_end(pairs, pair, *from[0], kordo_first_end) : 0;
    if (image != 0 && to_start != to_stop)
        return image == to_start ? 1 : image == to_stop ? -1 : 0;
    return pair.orientation * given_direction(*from[0]) * given_direction(*to[0]);
}

static int add_pieces(declared_pairs &pairs, const kordo_curve &from, const kordo_curve &to, int same_way)
{
    const kordo_model &model = pairs.model;
    const int edges[2] = {output_edge_id(model, from.xyz_edge_id), output_edge_id(model, to.xyz_edge_id)};
    const bool closed = end_vertex(pairs, from, kordo_first_end) == end_vertex(pairs, from, kordo_last_end);
    // The points tell the direction of open edges; that of closed ones is counted between the curves of the two ids.
    const int orientation = closed ? same_way * output_coorientation(model, from) * output_coorientation(model, to) : 0;
    TRY(orvel_cad_add_edge_periodicity(pairs.cad, from.face->face_id, edges[0], to.face->face_id, edges[1],
                                       orientation));
    TRY(hash_stored(hash_insert(pairs.paired, {edges[0], to.face->face_id})));
    TRY(hash_stored(hash_insert(pairs.paired, {edges[1], from.face->face_id})));
    for (int end = 0; same_way != 0 && end < 2; end++) {
        const int vertex = end_vertex(pairs, from, end), image = end_vertex(pairs, to, same_way > 0 ? end : 1 - end);
        TRY(orvel_cad_add_point_periodicity(pairs.cad, edges[0], vertex, edges[1], image));
        TRY(hash_stored(hash_set(pairs.images, {vertex, to.face->face_id}, image)));
        TRY(hash_stored(hash_set(pairs.images, {image, from.face->face_id}, vertex)));
    }
    return status_ok;
}

static int give_up(declared_pairs &pairs, int a, int b)
{
    if (hash_find(pairs.given_up, {a, b}))
        return status_ok;
    int32_t ids[2] = {0, 0};
    TRY(orvel_cad_face_get_id(pairs.model.faces[a - 1]->cad_face, &ids[0]));
    TRY(orvel_cad_face_get_id(pairs.model.faces[b - 1]->cad_face, &ids[1]));
    kordo_trace(pairs.model, 0,
                "Warning : the edges of the periodic faces %ld and %ld do not correspond : these will not be meshed "
                "alike \n",
                ids[0], ids[1]);
    return hash_stored(hash_insert(pairs.given_up, {a, b}));
}

static int add_edge_partners(declared_pairs &pairs, int id)
{
    int32_t count = 0;
    edge_pieces from, to;
    TRY(orvel_cad_get_edge_id_periodicity_count(pairs.model.cad, id, &count));
    for (int i = 1; i <= count; i++) {
        edge_pair pair{{0, 0}, {id, 0}, 0};
        TRY(orvel_cad_get_edge_id_periodicity(pairs.model.cad, id, i, &pair.face[0], &pair.face[1], &pair.edge[1],
                                              &pair.orientation));
        TRY(find_pieces(pairs, pair.face[0], pair.edge[0], from));
        TRY(find_pieces(pairs, pair.face[1], pair.edge[1], to));
        const int same_way = from.empty() || to.empty() ? 0 : direction(pairs, pair, from, to);
        if (from.count != to.count || (from.count > 1 && same_way == 0))
            continue; // their faces will lack them
        for (int k = 0; k < from.count; k++)
            TRY(add_pieces(pairs, *from[k], *to[same_way < 0 ? to.count - 1 - k : k], same_way));
    }
    return status_ok;
}

// ---- Faces ----

// Whether a curve may correspond to another one: it is as long, and its ends lead to those of the other, as far as
// their images are known. For an edge of the caller's both must be known.
static bool may_correspond(const declared_pairs &pairs, const kordo_curve &from, const kordo_curve &to, int same_way)
{
    constexpr double alike = 0.01;
    const double tolerance = pairs.model.process->options.sewing_tolerance.absolute;
    const double longest = std::max(from.xyz_length, to.xyz_length);
    bool known = true;
    if (std::abs(to.xyz_length - from.xyz_length) > alike * longest + tolerance)
        return false;
    for (int end = 0; end < 2; end++) {
        const int *image = hash_value(pairs.images, {end_vertex(pairs, from, end), to.face->face_id});
        if (image && *image != end_vertex(pairs, to, same_way > 0 ? end : 1 - end))
            return false;
        known &= image != nullptr;
    }
    return known || from.edge_key == 0;
}

// Pairs a curve that nobody declared with one of the other face; `found` is false when there is none for it.
static int pair_closing_curve(declared_pairs &pairs, const kordo_curve &from, const kordo_face &face, bool &found)
{
    found = false;
    for (const kordo_curve *to : face.curves) {
        if (!output_has_edge(to) ||
            hash_find(pairs.paired, {output_edge_id(pairs.model, to->xyz_edge_id), from.face->face_id}))
            continue;
        for (const int same_way : {1, -1})
            if (may_correspond(pairs, from, *to, same_way)) {
                found = true;
                return add_pieces(pairs, from, *to, same_way);
            }
    }
    return status_ok;
}

static int pair_closing_curves(declared_pairs &pairs, int a, int b)
{
    for (const kordo_curve *curve : pairs.model.faces[a - 1]->curves) {
        bool found = true;
        if (output_has_edge(curve) && !hash_find(pairs.paired, {output_edge_id(pairs.model, curve->xyz_edge_id), b}))
            TRY(pair_closing_curve(pairs, *curve, *pairs.model.faces[b - 1], found));
        if (!found)
            return give_up(pairs, a, b);
    }
    return status_ok;
}

static int add_face_partners(declared_pairs &pairs, int id, int position)
{
    int32_t count = 0;
    TRY(orvel_cad_get_face_id_periodicity_count(pairs.model.cad, id, &count));
    for (int i = 1; i <= count; i++) {
        int32_t partner = 0;
        int other = 0;
        TRY(orvel_cad_get_face_id_periodicity(pairs.model.cad, id, i, &partner));
        if (!int_map_get(pairs.faces, partner, other) || other == position)
            continue;
        TRY(pair_closing_curves(pairs, position, other));
        TRY(pair_closing_curves(pairs, other, position));
        if (!hash_find(pairs.given_up, {position, other}))
            TRY(orvel_cad_add_face_periodicity(pairs.cad, position, other));
    }
    return status_ok;
}

int output_copy_periodicities(output_build &build)
{
    declared_pairs pairs{build.model, build.cad, {}, {}, {}, {}, {}, {}};
    TRY(enter_model(pairs));
    for (int i = 1; i <= pairs.curves_of.keys.count(); i++)
        TRY(add_edge_partners(pairs, pairs.curves_of.keys.key(i)));
    for (int i = 1; i <= pairs.faces.count(); i++)
        TRY(add_face_partners(pairs, pairs.faces.key(i), pairs.faces.value(i)));
    return status_ok;
}
