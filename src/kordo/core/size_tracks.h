// The ways of the output's edges along those of the caller's. An edge of the output is measured in another way than the
// caller's edges that it follows, and may follow several, in part or backwards: its track tells for every place on it
// which of them lies there, and its own parameter.
#pragma once

#include "kordo/core/kordo_model.h"

// A part of a curve that comes from one edge of the caller's.
struct size_stretch {
    int edge_id = 0;
    double part = 0;     // of that edge
    double length = 0;   // in space
    bool closed = false; // that edge
    bool alone = false;  // is all of an output edge
};

struct size_track_point {
    double uv_along = 0; // length in uv from the start of the track: the parameter of the output edge
    double along = 0;    // length in space
    double t = 0;        // parameter of the caller's edge
    int stretch = 0;     // -1 for a point that comes from none of the caller's edges
};

// The way of an output edge along the caller's edges. Ranges are [first, last].
struct size_track {
    int first_point = 0, last_point = 0;
    int first_stretch = 0, last_stretch = 0;
    bool closed = false;
};

// Read only once they are made: any number of threads may ask.
struct size_tracks {
    buffer<size_track> all;
    buffer<size_track_point> points;
    buffer<size_stretch> stretches;
    buffer<int> pieces; // the stretches that share out the caller's edges: by edge, the smallest part first

    // Output id -> places in `all`, first that of the edge that leads the discretisation; the second number is 1 for
    // a track that runs as the first one, -1 for one against it.
    int_pair_multimap of_edge;
};

// Makes the tracks of all output edges; periodic ones also follow what their partners do.
[[nodiscard]] int size_tracks_make(const kordo_model &model, size_tracks &tracks);

// Whether an output edge follows one of the caller's.
bool size_track_follows(const size_tracks &tracks, const size_track &track, int edge_id);

struct size_track_place {
    const size_stretch *stretch = nullptr; // null: no edge of the caller's lies there
    double t = 0;                          // on the caller's edge
    double fraction = 0;                   // of the length in space
};

// The place at which a length, in uv or in space, is reached.
size_track_place size_track_find_place(const size_tracks &tracks, const size_track &track,
                                       double size_track_point::*length, double at);

// The number of points on an output edge by what the caller's function wants on his edges; 0 when it wants nothing,
// -1 when it refuses.
int size_track_count_points(const size_tracks &tracks, const size_track &track, orvel_size_count_fn wanted, void *data);
