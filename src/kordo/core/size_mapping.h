// Which entities of the caller's CAD an entity of the output stands for, so that his size functions can be asked.
#pragma once

#include "kordo/core/face_image.h"
#include "kordo/core/size_tracks.h"

// The user data of a map on the output. Read only once it is built: any number of threads may ask.
struct kordo_sizemap_mapping {
    orvel_any_fn function = nullptr; // the caller's
    void *data = nullptr;
    multimap ids; // output id -> the caller's ids

    // Of faces that are asked at uv: output id -> places in `images`.
    buffer<face_image> images;
    multimap images_of;

    size_tracks tracks; // of edges

    ~kordo_sizemap_mapping()
    {
        for (face_image &image : images)
            face_image_free(image);
    }
};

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
