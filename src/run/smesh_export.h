// Writes the live part of the result mesh into a mesh of the core library, renumbered without gaps.
#pragma once

#include "run/smesh.h"

// Makes the output mesh, which the caller then owns, and the output numbering. On failure there is none.
[[nodiscard]] int smesh_export(smesh &mesh, orvel_mesh **out);

// Numbers the live elements and the exported edges.
[[nodiscard]] int smesh_number_output(smesh &mesh);

// Sends one message per element of the invalid-jacobian list and empties it.
[[nodiscard]] int smesh_report_invalid_jacobians(smesh &mesh);

// Describes the subdomains beside each CAD face on one of its elements.
[[nodiscard]] int smesh_export_subdomains(smesh &mesh, orvel_mesh *out);

// The second-order node on the side that joins two vertices, 0 when there is none.
int smesh_find_edge_mid_node(const smesh &mesh, int a, int b);

// Sends a message of the mesh's own: its base + code, with one whole number.
void smesh_message(const smesh &mesh, int code, const char *text, int datum);
