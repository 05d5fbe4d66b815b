// Which entities of the caller's CAD an entity of the output stands for, so that his size functions can be asked.
#pragma once

#include "kordo/core/face_image.h"

// A part of a curve that comes from one edge of the caller's.
struct size_stretch {
    int edge_id = 0;
    double part = 0;     // of that edge
    double length = 0;   // in space
    bool closed = false; // that edge
    bool alone = false;  // is all of an output edge
};

constexpr int no_stretch = -1; // of a point that comes from none of the caller's edges

struct size_track_point {
    double uv_along = 0; // length in uv from the start of the track: the parameter of the output edge
    double along = 0;    // length in space
    double t = 0;        // parameter of the caller's edge
    int stretch = 0;
};

// The way of an output edge along the caller's edges. Ranges are [first, last].
struct size_track {
    int first_point = 0, last_point = 0;
    int first_stretch = 0, last_stretch = 0;
    bool closed = false;
};

// The user data of a map on the output. Read only once it is built: any number of threads may ask.
struct kordo_sizemap_mapping {
    orvel_any_fn function = nullptr; // the caller's
    void *data = nullptr;
    multimap ids; // output id -> the caller's ids

    // Of faces that are asked at uv: output id -> places in `images`.
    buffer<face_image> images;
    multimap images_of;

    // Of edges. The first track of an id is that of the edge that leads the discretisation; the second number is 1 for
    // a track that runs as the first one, -1 for one against it.
    buffer<size_track> tracks;
    buffer<size_track_point> points;
    buffer<size_stretch> stretches;
    int_pair_multimap tracks_of;
    buffer<int> pieces; // the stretches that share out the caller's edges: by edge, the smallest part first

    ~kordo_sizemap_mapping()
    {
        for (face_image &image : images)
            face_image_free(image);
    }
};

// Whether an output edge follows one of the caller's.
inline bool size_track_follows(const kordo_sizemap_mapping &mapping, const size_track &track, int edge_id)
{
    return std::any_of(mapping.stretches.data + track.first_stretch, mapping.stretches.data + track.last_stretch + 1,
                       [edge_id](const size_stretch &stretch) { return stretch.edge_id == edge_id; });
}

// Null when memory ran out. The second one also tells where a place of the output lies on each of the caller's faces.
[[nodiscard]] owned<kordo_sizemap_mapping> kordo_sizemap_face_map_new(const kordo_model &model, orvel_any_fn function,
                                                                      void *data);
[[nodiscard]] owned<kordo_sizemap_mapping> kordo_sizemap_face_map_new2(const kordo_model &model, orvel_any_fn function,
                                                                       void *data);
[[nodiscard]] owned<kordo_sizemap_mapping> kordo_sizemap_edge_map_new(const kordo_model &model, orvel_any_fn function,
                                                                      void *data);
[[nodiscard]] owned<kordo_sizemap_mapping> kordo_sizemap_point_map_new(const kordo_model &model, orvel_any_fn function,
                                                                       void *data);
void kordo_sizemap_mapping_free(void *mapping);
