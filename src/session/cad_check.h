// What the checks of the caller's CAD share.
#pragma once

#include "foundation/text.h"
#include "kordo/core/parted_edges.h"
#include "session/session.h"

constexpr int doubtful_cad_message = 4210;

// What lies apart: farther than a part of the edge's length, which counts between two parts of the model.
constexpr double apart_on_edge = 0.3;
constexpr double apart_in_model = 0.01;

constexpr int look_count = 5; // places on an edge
constexpr int most_told = 5;  // faults of each kind

// An edge as one face uses it.
struct edge_use {
    orvel_cad_face *face;
    orvel_cad_edge *edge;
    int face_id, id;
    int points[2], corners[2]; // ids of its ends, in space and in the parameter plane; 0 for none
    double t[2];
    vec2 uv[look_count];
    vec3 at[look_count]; // in space
    double length, uv_length;
    double way;          // its length by how fast it moves along: greater where it runs around its surface again
    bool is_known;       // it could be evaluated
    bool is_degenerated; // as the caller says
    bool is_inner;       // likewise: it does not bound the face
    bool is_cut_short;   // it leaves the surface between its points
};

// Kinds of faults.
enum cad_fault {
    of_functions,
    of_surfaces,
    of_outlines,
    of_offsets,
    of_pieces,
    of_curves,
    of_neighbours,
    of_ends,
    cad_fault_count
};

struct cad_check {
    veldra_session &session;
    bool is_repaired;      // by the preprocessing, for which id 0 is none
    buffer<edge_use> uses; // face by face
    double size = 0;       // of the model
    int told[cad_fault_count] = {};

    // How far from an edge something may lie that belongs to it.
    double reach(const edge_use &use) const { return kordo_edge_reach(use.length, size); }

    bool have_one_id(const edge_use &a, const edge_use &b) const { return a.id == b.id && (a.id != 0 || !is_repaired); }

    // Whether there is nothing more to tell of a kind.
    bool is_told(cad_fault kind) const { return told[kind] >= most_told; }

    // The ids go along as data.
    template <class... values>
    void tell(cad_fault kind, std::initializer_list<int> ids, const char *format, const values &...v)
    {
        if (is_told(kind))
            return;
        told[kind]++;
        char text[513];
        format_text(text, format, v...);
        veldra_session_message(&session, doubtful_cad_message, ids.begin(), static_cast<int>(ids.size()), nullptr, 0,
                               text);
        if (is_told(kind))
            veldra_session_message_text(&session, "More faults of this kind are not listed\n");
    }
};

// A place on an edge, `part` of the way; false where it cannot be evaluated.
bool cad_look_at(const edge_use &use, double part, vec2 &uv, vec3 &xyz);

// The surface of every face, and whether its edges can bound one (cad_check_faces.cpp).
[[nodiscard]] int cad_check_faces(cad_check &check);
