#include "kordo/periodicity/periodicity.h"

int kordo_periodicity_maps_new(kordo_model &model, int mode)
{
    constexpr int sides_of_face = 5; // or so, and each is an edge that may be periodic
    constexpr int chains = 20, members = 2, classes_at_edge = 2;
    kordo_periodicity_state &state = *model.periodicity;
    const int faces = std::max(state.periodic_face_ids.count(), 1);
    const int edges = state.periodic_edge_ids.count() + sides_of_face * faces;
    TRY(hash_resize(state.face_class_of_face, faces, faces));
    TRY(multimap_init(state.faces_of_class, faces, faces, chains, members));
    TRY(hash_resize(state.face_transformation_index, faces, faces));

    TRY(hash_resize(state.pair_class_map, edges, edges));
    TRY(multimap_init(state.edge_class_members, edges, edges, chains, members));
    TRY(multimap_init(state.edges_of_class, edges, edges, chains, members));
    TRY(multimap_init(state.classes_of_edge, edges, edges, classes_at_edge, classes_at_edge));
    TRY(hash_resize(state.edge_transformation_index, edges, edges));
    if (mode == 0)
        return status_ok;
    constexpr int pieces = 4;
    TRY(multimap_init(state.split_pieces_map, edges, edges, pieces, pieces));
    return hash_resize(state.split_origin_map, edges, edges);
}

void kordo_periodicity_maps_delete(kordo_model &model)
{
    kordo_periodicity_state &state = *model.periodicity;
    state.face_class_of_face = {};
    state.faces_of_class = {};
    state.face_transformations = {};
    state.face_transformation_index = {};
    state.pair_class_map = {};
    state.edge_class_members = {};
    state.edges_of_class = {};
    state.classes_of_edge = {};
    state.edge_transformations = {};
    state.edge_transformation_index = {};
    state.split_pieces_map = {};
    state.split_origin_map = {};
    state.face_class_counter = state.edge_class_counter = 0;
}

kordo_face *kordo_periodicity_face_by_id(const kordo_model &model, int cad_id)
{
    int position = 0;
    return int_map_get(model.periodicity->face_index_map, cad_id, position) ? model.faces[position - 1] : nullptr;
}
