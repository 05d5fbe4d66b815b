// The caller's size and element-generation maps, made to speak of the output CAD. The map on the output has the type of
// the caller's; its function finds out which of the caller's entities lie at the place asked about, asks the caller's
// own function for each, and makes one answer of theirs. Those that want nothing never replace a wish.
#include "kordo/core/size_transfer.h"

#include "kordo/core/size_mapping.h"
#include "mesh2cad/cad/sizemaps.h"
#include "sizing/cad_properties.h"

static const kordo_sizemap_mapping &mapping_of(const void *data)
{
    return *static_cast<const kordo_sizemap_mapping *>(data);
}

// Calls `ask` with the caller's function and every id behind an output id.
template <class caller_function, class function> static void ask_all(const void *data, int output_id, function &&ask)
{
    const kordo_sizemap_mapping &mapping = mapping_of(data);
    for (const int id : multimap_items(mapping.ids, output_id))
        ask(reinterpret_cast<caller_function>(mapping.function), id, mapping.data);
}

// ---- Faces ----

// Calls `ask` for every face behind one of the output, with the place in its own parameters.
template <class function> static void ask_at_place(const void *data, int face, const double *uv, function &&ask)
{
    const kordo_sizemap_mapping &mapping = mapping_of(data);
    const auto call = reinterpret_cast<orvel_size_face_fn>(mapping.function);
    for (const int place : multimap_items(mapping.images_of, face)) {
        const face_image &image = mapping.images[place];
        const vec2 at = face_image_uv(image, {uv[0], uv[1]});
        ask([&](double *answer) { return call(image.id, at.data(), answer, mapping.data); });
    }
}

static int kordo_sizemap_iso_face_cb(int32_t face, const double *uv, double *size, void *data)
{
    if (!uv || !size || !data)
        return status_error;
    *size = 0;
    ask_at_place(data, face, uv, [&](auto &&call) {
        double answer = 0;
        const int status = call(&answer);
        take_smallest(size_given(status, answer), *size);
    });
    return status_ok;
}

// A metric on a face.
static int kordo_sizemap_type18_cb(int32_t face, const double *uv, double *metric, void *data)
{
    constexpr int values = 6;
    if (!uv || !metric || !data)
        return status_error;
    int status = status_ok;
    std::fill_n(metric, values, 0.0);
    ask_at_place(data, face, uv, [&](auto &&call) {
        double answer[values] = {0};
        if (status == status_ok)
            status = call(answer);
        if (status == status_ok && std::any_of(answer, answer + values, [](double value) { return value != 0; }))
            std::copy_n(answer, values, metric);
    });
    return status;
}

static int kordo_element_generation_map_cb(int32_t face, int32_t *elements, void *data)
{
    if (!elements || !data)
        return status_error;
    int status = status_ok;
    *elements = 0;
    ask_all<orvel_element_generation_fn>(data, face, [&](orvel_element_generation_fn call, int id, void *user) {
        int32_t answer = 0;
        status = call(id, &answer, user);
        if (status == status_ok)
            *elements = answer;
    });
    return status;
}

// ---- Faces and edges as a whole ----

// Geometric sizes: of two wishes the stricter one.
static int kordo_sizemap_type5_6_cb(int32_t id, double *angle, double *chordal_error, double *min_size,
                                    double *max_size, void *data)
{
    if (!angle || !chordal_error || !min_size || !max_size || !data)
        return status_error;
    double *const values[] = {angle, chordal_error, min_size, max_size};
    for (double *value : values)
        *value = 0;
    ask_all<orvel_size_geometric_fn>(data, id, [&](orvel_size_geometric_fn call, int from, void *user) {
        double answer[4] = {0};
        const int status = call(from, &answer[0], &answer[1], &answer[2], &answer[3], user);
        for (int i = 0; i < 4; i++)
            take_smallest(size_given(status, answer[i]), *values[i]);
    });
    return status_ok;
}

// Sizes along and across an edge.
static int kordo_sizemap_type11_cb(int32_t edge, double *along, double *across, void *data)
{
    if (!along || !across || !data)
        return status_error;
    *along = *across = 0;
    ask_all<orvel_size_pair_fn>(data, edge, [&](orvel_size_pair_fn call, int id, void *user) {
        double answer[2] = {0, 0};
        const int status = call(id, &answer[0], &answer[1], user);
        take_smallest(size_given(status, answer[0]), *along);
        take_smallest(size_given(status, answer[1]), *across);
    });
    return status_ok;
}

// Boundary layers along an edge.
static int kordo_sizemap_type15_cb(int32_t edge, int32_t *layer_count, double *tangential_size, double *first_height,
                                   double *growth_ratio, void *data)
{
    if (!layer_count || !tangential_size || !first_height || !growth_ratio || !data)
        return status_error;
    *layer_count = 0;
    *tangential_size = *first_height = *growth_ratio = 0;
    ask_all<orvel_size_layer_fn>(data, edge, [&](orvel_size_layer_fn call, int id, void *user) {
        int32_t count = 0;
        double answer[3] = {0, 0, 0};
        if (id == 0)
            return;
        const int status = call(id, &count, &answer[0], &answer[1], &answer[2], user);
        if (status != status_ok) { // told as a layer without a height
            count = *layer_count == 0;
            answer[1] = NAN;
        }
        if (count == 0)
            return;
        *layer_count = count;
        *tangential_size = answer[0];
        *first_height = answer[1];
        *growth_ratio = answer[2];
    });
    return status_ok;
}

// ---- Places on edges ----

// The caller's edge under the leading curve answers; those of other curves that it doesn't follow are asked at the same
// fraction of their length.
static int kordo_sizemap_iso_edge_cb(int32_t edge, double t, double *size, void *data)
{
    if (!size || !data)
        return status_error;
    const kordo_sizemap_mapping &mapping = mapping_of(data);
    const size_tracks &tracks = mapping.tracks;
    const auto call = reinterpret_cast<orvel_size_edge_fn>(mapping.function);
    const auto ask = [&](int id, double at) {
        double answer = 0;
        const int status = call(id, at, &answer, mapping.data);
        take_smallest(size_given(status, answer), *size);
    };
    *size = 0;
    const size_track *leader = nullptr;
    double fraction = 0;
    for (const int_pair &use : multimap_items(tracks.of_edge, edge)) {
        const size_track &track = tracks.all[use.a];
        size_track_place place;
        if (!leader) {
            place = size_track_find_place(tracks, track, &size_track_point::uv_along, t);
            fraction = place.fraction;
        } else {
            const double whole = tracks.points[track.last_point].along;
            place = size_track_find_place(tracks, track, &size_track_point::along,
                                          (use.b < 0 ? 1 - fraction : fraction) * whole);
        }
        if (place.stretch && !(leader && size_track_follows(tracks, *leader, place.stretch->edge_id)))
            ask(place.stretch->edge_id, place.t);
        if (!leader)
            leader = &track;
    }
    if (!leader) // a wire, which is measured as the caller's
        for (const int id : multimap_items(mapping.ids, edge))
            ask(id, t);
    return status_ok;
}

static int kordo_sizemap_type10_cb(int32_t edge, int32_t *count, void *data)
{
    if (!count || !data)
        return status_error;
    const kordo_sizemap_mapping &mapping = mapping_of(data);
    const auto call = reinterpret_cast<orvel_size_count_fn>(mapping.function);
    *count = 0;
    bool is_wire = true;
    for (const int_pair &use : multimap_items(mapping.tracks.of_edge, edge)) {
        is_wire = false;
        if (*count <= 0)
            *count = size_track_count_points(mapping.tracks, mapping.tracks.all[use.a], call, mapping.data);
    }
    if (is_wire)
        for (const int id : multimap_items(mapping.ids, edge)) {
            int32_t answer = 0;
            if (call(id, &answer, mapping.data) == 0 && answer > 0)
                *count = answer;
        }
    return *count < 0 ? status_error : status_ok;
}

// ---- Points ----

static int kordo_sizemap_iso_point_cb(int32_t point, double *size, void *data)
{
    if (!size || !data)
        return status_error;
    *size = 0;
    ask_all<orvel_size_point_fn>(data, point, [&](orvel_size_point_fn call, int id, void *user) {
        double answer = 0;
        const int status = call(id, &answer, user);
        take_smallest(size_given(status, answer), *size);
    });
    return status_ok;
}

static int kordo_sizemap_type12_cb(int32_t point, double *first, double *second, void *data)
{
    if (!first || !second || !data)
        return status_error;
    *first = *second = 0;
    ask_all<orvel_size_pair_fn>(data, point, [&](orvel_size_pair_fn call, int id, void *user) {
        double answer[2] = {0, 0};
        const int status = call(id, &answer[0], &answer[1], user);
        take_smallest(size_given(status, answer[0]), *first);
        take_smallest(size_given(status, answer[1]), *second);
    });
    return status_ok;
}

// ---- Transfer ----

namespace
{

using make_mapping = owned<kordo_sizemap_mapping>(const kordo_model &, orvel_any_fn, void *);

struct transferred_type {
    int type;
    make_mapping *make;
    orvel_any_fn function;
};

} // namespace

template <class function> static orvel_any_fn any(function *call)
{
    return reinterpret_cast<orvel_any_fn>(call);
}

static const transferred_type *find_type(int type)
{
    static const transferred_type types[] = {
        {sizemap_face, kordo_sizemap_face_map_new2, any(kordo_sizemap_iso_face_cb)},
        {sizemap_face_metric, kordo_sizemap_face_map_new2, any(kordo_sizemap_type18_cb)},
        {sizemap_face_geometric, kordo_sizemap_face_map_new, any(kordo_sizemap_type5_6_cb)},
        {sizemap_edge, kordo_sizemap_edge_map_new, any(kordo_sizemap_iso_edge_cb)},
        {sizemap_edge_geometric, kordo_sizemap_edge_map_new, any(kordo_sizemap_type5_6_cb)},
        {sizemap_edge_aniso, kordo_sizemap_edge_map_new, any(kordo_sizemap_type11_cb)},
        {sizemap_boundary_layer, kordo_sizemap_edge_map_new, any(kordo_sizemap_type15_cb)},
        {sizemap_edge_count, kordo_sizemap_edge_map_new, any(kordo_sizemap_type10_cb)},
        {sizemap_point, kordo_sizemap_point_map_new, any(kordo_sizemap_iso_point_cb)},
        {sizemap_point_geometric, kordo_sizemap_point_map_new, any(kordo_sizemap_type12_cb)},
    };
    for (const transferred_type &known : types)
        if (known.type == type)
            return &known;
    return nullptr;
}

int kordo_sizemap_transfer(const kordo_model &model, orvel_sizemap *map, orvel_cad *new_cad, orvel_sizemap *&new_map)
{
    int32_t type = 0;
    orvel_any_fn function = nullptr;
    void *data = nullptr;
    new_map = nullptr;
    TRY(orvel_sizemap_get_type(map, &type));
    TRY(orvel_sizemap_get_function(map, &function));
    TRY(orvel_sizemap_get_user_data(map, &data));
    const transferred_type *known = find_type(type);
    if (!known)
        return status_error;
    auto mapping = known->make(model, function, data);
    orvel_sizemap *made = mapping ? orvel_sizemap_new(new_cad, type, known->function, mapping.get()) : nullptr;
    if (!made)
        return status_no_memory;
    const int status = orvel_sizemap_set_delete_function(made, kordo_sizemap_mapping_free);
    if (status != status_ok) {
        orvel_sizemap_delete(made);
        return status;
    }
    (void)mapping.release(); // the map's from now on
    new_map = made;
    return status_ok;
}

int kordo_element_generation_map_transfer(const kordo_model &model, orvel_element_generation_map *map,
                                          orvel_cad *new_cad, orvel_element_generation_map *&new_map)
{
    constexpr int by_face = 2;
    int32_t type = 0;
    orvel_element_generation_fn function = nullptr;
    void *data = nullptr;
    new_map = nullptr;
    TRY(orvel_element_generation_map_get_type(map, &type));
    TRY(orvel_element_generation_map_get_function(map, &function));
    TRY(orvel_element_generation_map_get_user_data(map, &data));
    if (type != by_face)
        return status_error;
    auto mapping = kordo_sizemap_face_map_new(model, any(function), data);
    orvel_element_generation_map *made =
        mapping ? orvel_element_generation_map_new(new_cad, type, kordo_element_generation_map_cb, mapping.get())
                : nullptr;
    if (!made)
        return status_no_memory;
    const int status = orvel_element_generation_map_set_delete_function(made, kordo_sizemap_mapping_free);
    if (status != status_ok) {
        orvel_element_generation_map_delete(made);
        return status;
    }
    (void)mapping.release();
    new_map = made;
    return status_ok;
}
