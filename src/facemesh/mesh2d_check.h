// Holds a working mesh against what every stage relies on. Debug builds do it after each step of the face mesher, so
// that the step which broke the mesh is named and not the one that fell over it.
#pragma once

#include "facemesh/mesh2d.h"

#include <string>

// Empty when the mesh is a valid triangulation of its box: neighbours and edge kinds agree on both sides, every
// triangle but those at poles turns counter-clockwise, together they have the box's area, vertices know a triangle of
// theirs, recovered boundary edges are there with their kind, and the halves of quadrangles know each other.
std::string check_mesh2d(const mesh2d &mesh);

// Ends the program with the faults of a mesh, if it has any, and the name of the step that left them.
void mesh2d_expect_sound(const mesh2d &mesh, const char *step);

// TRY for a step that must leave a valid mesh.
#ifdef NDEBUG
#define TRY_STEP(mesh, call) \
    do {                     \
        (void)(mesh);        \
        TRY(call);           \
    } while (0)
#else
#define TRY_STEP(mesh, call)              \
    do {                                  \
        TRY(call);                        \
        mesh2d_expect_sound(mesh, #call); \
    } while (0)
#endif
