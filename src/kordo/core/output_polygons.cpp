// The caller's fixed elements, carried over to the output. The repairs don't touch them; their corners and sides only
// learn the ids that the same points and edges have in the output, so that the elements stay joined to the faces.
#include "kordo/core/output_build.h"

constexpr int most_sides = 4;
constexpr int message_lost_element = 8002; // that of a face

namespace
{

// Output ids of the points or edges that elements name. What no face has gets a new id, the same for all elements; what
// has no id, 0, is known to nobody else.
struct joint_ids {
    int_map &known;    // the caller's id -> id in the model, or a new one
    int last_of_model; // greater ones are new
    int last = last_of_model;

    int add(int given, int &id)
    {
        id = ++last;
        return given == 0 ? status_ok : hash_stored(hash_set(known, given, id));
    }
};

} // namespace

// Edges that were given in pieces are not known by an id of the model: finds them by what their pieces have in common,
// a negative key, and by the id of each piece. The first curve that is left stands for the edge.
static int find_pieces(const kordo_model &model, int_map &pieces)
{
    TRY(hash_resize(pieces, std::max(model.xyz_edges.count(), 2), 0));
    for (const kordo_face *face : model.faces)
        for (const kordo_curve *curve : face->curves) {
            int32_t id = 0;
            if (!output_has_edge(curve) || !curve->cad_edge)
                continue;
            const int edge = output_edge_id(model, curve->xyz_edge_id);
            if (curve->edge_key < 0)
                TRY(hash_stored(hash_insert(pieces, curve->edge_key, edge)));
            TRY(orvel_cad_edge_get_id(curve->cad_edge, &id));
            if (id > 0)
                TRY(hash_stored(hash_insert(pieces, id, edge)));
        }
    return status_ok;
}

static int side_id(const kordo_model &model, const int_map &pieces, joint_ids &edges, int given, int &id)
{
    int key = given;
    const bool known = int_map_get(edges.known, given, key);
    id = 0;
    if (known && key > edges.last_of_model)
        id = key;
    else if (known && key > 0)
        id = output_edge_id(model, key);
    else
        int_map_get(pieces, key, id);
    return id ? status_ok : edges.add(given, id);
}

static int corner_id(const kordo_model &model, joint_ids &points, int given, int &id)
{
    int vertex = 0;
    id = 0;
    if (int_map_get(points.known, given, vertex))
        id = vertex > points.last_of_model ? vertex : output_vertex_id(model, vertex);
    return id ? status_ok : points.add(given, id); // the repairs may have taken the vertex out of an edge
}

static int copy_values(orvel_cad_polygonal_face *from, orvel_cad_polygonal_face *to,
                       int (*get)(orvel_cad_polygonal_face *, int32_t *),
                       int (*set)(orvel_cad_polygonal_face *, const int32_t *))
{
    int32_t values[most_sides] = {0};
    TRY(get(from, values));
    return set(to, values);
}

static int copy_face(orvel_cad *cad, orvel_cad_polygonal_face *from, int sides, const int *corner_ids,
                     const int *side_ids)
{
    double xyz[3 * most_sides];
    int32_t id = 0, tag = 0;
    TRY(orvel_cad_polygonal_face_get_points_coordinates(from, xyz));
    TRY(orvel_cad_polygonal_face_get_id(from, &id));
    TRY(orvel_cad_polygonal_face_get_tag(from, &tag));
    orvel_cad_polygonal_face *face = orvel_cad_polygonal_face_new(cad, id, sides, xyz);
    if (!face)
        return status_no_memory;
    TRY(orvel_cad_polygonal_face_set_tag(face, tag));
    TRY(orvel_cad_polygonal_face_set_points_ids(face, corner_ids));
    TRY(orvel_cad_polygonal_face_set_edges_ids(face, side_ids));
    TRY(copy_values(from, face, orvel_cad_polygonal_face_get_points_tags, orvel_cad_polygonal_face_set_points_tags));
    TRY(copy_values(from, face, orvel_cad_polygonal_face_get_points_required_properties,
                    orvel_cad_polygonal_face_set_points_required_properties));
    TRY(copy_values(from, face, orvel_cad_polygonal_face_get_points_corner_properties,
                    orvel_cad_polygonal_face_set_points_corner_properties));
    TRY(copy_values(from, face, orvel_cad_polygonal_face_get_edges_tags, orvel_cad_polygonal_face_set_edges_tags));
    return copy_values(from, face, orvel_cad_polygonal_face_get_edges_required_properties,
                       orvel_cad_polygonal_face_set_edges_required_properties);
}

static bool have_repeated_corner(const int *corners, int sides)
{
    for (int k = 1; k < sides; k++)
        if (std::find(corners, corners + k, corners[k]) != corners + k)
            return true;
    return false;
}

static int report_lost_element(kordo_model &model, orvel_cad_polygonal_face *face)
{
    int32_t id = 0;
    char text[128];
    TRY(orvel_cad_polygonal_face_get_id(face, &id));
    format_text(text, "The polygonal face with id %ld has one point at two corners: the mesh lacks it\n", id);
    kordo_message_emit_data(model.process, message_lost_element, &id, 1, nullptr, 0, text);
    model.lost_count++;
    return status_ok;
}

int kordo_copy_polygonal_faces(kordo_model &model, orvel_cad *cad)
{
    int32_t count = 0;
    TRY(orvel_cad_get_polygonal_face_count(model.cad, &count));
    if (count == 0)
        return status_ok;
    joint_ids edges{model.input_edge_key_map, model.xyz_edges.count()};
    joint_ids points{model.input_point_vertex_map, model.xyz_vertices.count()};
    int_map pieces;
    TRY(find_pieces(model, pieces));
    for (int i = 1; i <= count; i++) {
        orvel_cad_polygonal_face *face = nullptr;
        int32_t sides = 0, given_corners[most_sides], given_sides[most_sides];
        int corners[most_sides] = {0}, side_ids[most_sides] = {0};
        TRY(orvel_cad_get_polygonal_face(model.cad, i, &face));
        TRY(orvel_cad_polygonal_face_get_side_count(face, &sides));
        TRY(orvel_cad_polygonal_face_get_points_ids(face, given_corners));
        TRY(orvel_cad_polygonal_face_get_edges_ids(face, given_sides));
        for (int k = 0; k < sides; k++) {
            TRY(side_id(model, pieces, edges, given_sides[k], side_ids[k]));
            TRY(corner_id(model, points, given_corners[k], corners[k]));
        }
        TRY(have_repeated_corner(corners, sides) ? report_lost_element(model, face)
                                                 : copy_face(cad, face, sides, corners, side_ids));
    }
    return status_ok;
}
