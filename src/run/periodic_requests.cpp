// Of a periodic class one face is meshed, and the others get copies. So that nothing is lost that the caller asks on
// one of those, the face that is meshed learns where they are: its sizes are the smallest of all, and its curves have
// the finest layers that any of them wants.

#include "run/periodic_mesh.h"

#include "run/surface_mesher.h"
#include "sizing/process.h"

namespace
{

// The faces of a class in the order in which declared pairs lead to them.
struct class_member {
    int face = 0;      // index
    int parent = 0;    // the member that led to it
    parameter_map map; // from the first one
};

} // namespace

// The map from a face onto its partner; false when their boundaries do not correspond, which the copy will report.
static int map_parameters(dcm_face &face, dcm_face &partner, parameter_map &map, bool &found)
{
    int_map point_link;
    if (!partner.mesh)
        TRY(surface_mesher_prepare_face(partner));
    TRY(hash_resize(point_link, partner.mesh->boundary_point_count, partner.mesh->boundary_point_count));
    const int status = periodic_mesh_link_boundary_points(partner, face, point_link);
    found = status == status_ok;
    if (found)
        map = periodic_mesh_fit_parameters(*partner.mesh, *face.mesh, point_link);
    return carry_on(status);
}

static parameter_map follow(const parameter_map &first, const parameter_map &next)
{
    return {first.from, next(first.to), next.along(first.u), next.along(first.v)};
}

static int find_members(dcm_face &first, buffer<class_member> &members)
{
    dcm &model = *first.model;
    int_set known;
    TRY(hash_resize(known, 16, 0));
    TRY(hash_stored(hash_insert(known, first.index)));
    TRY(members.append({first.index, 0, {{}, {}, {1, 0}, {0, 1}}}));
    for (int i = 0; i < members.count; i++) {
        dcm_face &face = model.faces[members[i].face];
        int32_t count = 0, id = 0;
        TRY(orvel_cad_get_face_id_periodicity_count(model.cad, face.id, &count));
        for (int k = 1; k <= count; k++) {
            TRY(orvel_cad_get_face_id_periodicity(model.cad, face.id, k, &id));
            const int *index = hash_value(model.periodicity->face_index_of, id);
            if (!index || hash_find(known, *index))
                continue;
            parameter_map map;
            bool found = false;
            TRY(map_parameters(face, model.faces[*index], map, found));
            if (!found)
                continue;
            TRY(hash_stored(hash_insert(known, *index)));
            TRY(members.append({*index, i, follow(members[i].map, map)}));
        }
    }
    return status_ok;
}

// Gives a face the layers of its partner, the finer ones where both have some.
static int take_layers(dcm_face &face, const dcm_face &partner)
{
    for (int i = 1; i <= partner.layer_count(); i++) {
        mesh2d_layer_spec layer = partner.layers[i];
        layer.edge_id = periodic_mesh_partner_curve(partner, face, layer.edge_id);
        int own = face.layer_count();
        while (own > 0 && face.layers[own].edge_id != layer.edge_id)
            own--;
        if (own > 0) {
            if (layer.first_height < face.layers[own].first_height)
                face.layers[own] = layer;
            continue;
        }
        if (face.layers.empty())
            TRY(face.layers.append({})); // they count from 1
        TRY(face.layers.append(layer));
    }
    return status_ok;
}

int periodic_mesh_gather_requests(dcm_face &face)
{
    dcm &model = *face.model;
    const veldra_params &params = model.run->params;
    if (params.physical_mode != size_mode_local && params.geometric_mode != size_mode_local &&
        !model.run->updatable_meshing_mode)
        return status_ok; // the same everywhere, also later
    buffer<class_member> members;
    TRY(find_members(face, members));
    for (int i = members.count - 1; i > 0; i--) // those far from the first one hand theirs on
        TRY(take_layers(model.faces[members[members[i].parent].face], model.faces[members[i].face]));
    face.images.clear();
    for (int i = 1; i < members.count; i++)
        TRY(face.images.append({&model.faces[members[i].face], members[i].map}));
    return status_ok;
}
