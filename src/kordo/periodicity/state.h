// What the preprocessing knows of declared periodicities: the declarations, the search for what corresponds on their
// two sides, and the classes of faces and edges that it leads to. A model has it when the caller declares any.
#pragma once

#include "kordo/core/kordo_model.h"

// y = m (x - c) + t, m by rows.
struct kordo_transformation {
    double m[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
    vec3 c, t;
};

// A map of space onto itself: the caller's function or, without one, an affine map.
struct kordo_point_map {
    orvel_cad_transformation_fn function = nullptr;
    void *data = nullptr;
    kordo_transformation affine;
};

// A periodicity between two groups of faces, or of edges, as the caller declares it. The sides are 0 and 1.
struct kordo_periodicity_spec {
    bool valid = false;
    int group_ids[2] = {0, 0}; // the same for the same group in another specification
    int_set ids[2];            // in the CAD, in the caller's order
    kordo_box<vec3> boxes[2];
    kordo_point_map forward, inverse; // side 0 onto side 1, and back
};

constexpr int kordo_record_boundary = 0; // of the side's faces
constexpr int kordo_record_free = 1;
constexpr int kordo_record_inner = 2;

// A curve of one side, with the trial points on it.
struct kordo_edges_bis_record {
    kordo_curve *curve = nullptr;
    int number = 0;   // from 1; those of side 1 go on after side 0
    int_set face_ids; // places in the model
    int_vector points, handled;
    int kind = kordo_record_boundary;
};

constexpr int kordo_trial_curve_end = 1;
constexpr int kordo_trial_inside_curve = 2;

// A point that may correspond to one of the other side. Its number is its place + 1.
struct kordo_trial_point {
    int kind = 0;
    int vertex = 0; // xyz vertex id, 0 inside a curve
    kordo_curve *curve = nullptr;
    int segment = 0;
    double t = 0; // in the segment
    vec2 uv;
    vec3 xyz;
    int side = 0;
    int image_count = 0;
    int images[3] = {0, 0, 0};
};

// A stretch of a curve between two of its trial points.
struct kordo_piece {
    int side = 0;
    int record = 0;
    int positions[2] = {0, 0}; // in the record's list of points
    int points[2] = {0, 0};
};

struct kordo_piece_match {
    kordo_piece pieces[2];
    double distance = 0;
};

struct kordo_recovery_side {
    owned_row<kordo_edges_bis_record> edges_bis; // its curves
    int_map curve_records;                       // xyz edge id -> record
    int_map vertex_points;                       // xyz vertex id -> number of the trial point
    int_set face_ids;                            // places in the model
    buffer<kordo_piece> candidates;
    owned<grid3d> grid;        // of ends, as the negative numbers of their points, and of places in `segments` + 1
    buffer<int_pair> segments; // record, sample
};

// The search for the correspondence of the two sides of one specification.
struct kordo_periodicity_recovery {
    kordo_recovery_side sides[2];
    buffer<kordo_trial_point> trial_points; // ends of curves first
    int first_side_end_count = 0, end_count = 0;
    int_vector choice; // of an image, by end
    int_vector fixed;  // whose choice stays
    int_vector used;   // trial points that the combination takes
    int_map links;     // ends that change together, by place
    int advance_count = 0;
    int_pair_multimap matched_pairs;
    buffer<kordo_piece_match> best_history, history;
    bool closed_loop = false;
};

struct kordo_periodicity_state {
    // The caller's declarations; ids are those of the CAD.
    int face_periodicity_count = 0, edge_periodicity_count = 0;
    int_map face_index_map; // CAD id -> place in the model
    int_set periodic_face_ids, periodic_edge_ids;
    owned_row<kordo_periodicity_spec> face_specs, edge_specs;
    int face_group_counter = 0, edge_group_counter = 0;

    // Faces that are images of one another, by their places in the model. Transformations between the first member of a
    // class and another one stand under (class, member), the way back under (-class, member).
    int face_class_counter = 0;
    int_map face_class_of_face;
    multimap faces_of_class;
    buffer<kordo_point_map> face_transformations;
    ordered_pair_map face_transformation_index;

    // The same for edges as seen from a face, by the xyz edge ids that stand for them; an edge may be in several
    // classes.
    int edge_class_counter = 0;
    ordered_pair_map pair_class_map;        // (edge, face)
    int_triple_multimap edge_class_members; // edge, face, +1 or -1
    multimap edges_of_class;
    multimap classes_of_edge;
    buffer<kordo_point_map> edge_transformations;
    ordered_pair_map edge_transformation_index;

    int recovery_mode = 0;         // 0 while the input is read, 1 during the recovery
    multimap edge_replacement_map; // CAD edge id -> xyz edge ids
    multimap split_pieces_map;     // xyz edge id -> those of its pieces
    int_map split_origin_map;      // and back
    double early_stop_threshold = 0;
    int rerun_count = 0; // of the specification at work
    kordo_periodicity_recovery recovery;

    // For the report.
    int failed_spec_count = 0;
    int split_count = 0;
    int tolerance_conflict_count = 0;
    buffer<double> distances; // between the sides of what corresponds, one for each search that succeeded
};
