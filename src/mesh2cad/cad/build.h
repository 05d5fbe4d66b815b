// The CAD made from classes.
#pragma once

#include "mesh2cad/mesh2cad.h"

// A new CAD with its discrete CAD; the caller owns both. They are null when it fails.
[[nodiscard]] int mesh2cad_build_cad(mesh2cad_context &context, orvel_cad *&cad, orvel_dcad *&dcad);

// Adds the faces, edges and wires to a CAD.
[[nodiscard]] int mesh2cad_fill_cad(mesh2cad_context &context, orvel_cad *cad, orvel_dcad *dcad);

// Gives the CAD the periodicities that the caller declared between faces of the mesh.
[[nodiscard]] int mesh2cad_import_periodicity(mesh2cad_context &context, orvel_cad *cad);

// Gives the edges of the CAD the points of the lines that the caller requires in the mesh.
[[nodiscard]] int mesh2cad_required_discretizations(const mesh2cad_context &context, orvel_cad *cad, orvel_dcad *dcad);

// The steps of the build.
// A face of a plane or a flat class, with its edges and points.
[[nodiscard]] int mesh2cad_plane_face_new(mesh2cad_context &context, orvel_cad *cad, orvel_dcad *dcad,
                                          mesh2cad_class &c, int id, int tag);
[[nodiscard]] int mesh2cad_flat_face_new(mesh2cad_context &context, orvel_cad *cad, orvel_dcad *dcad, mesh2cad_class &c,
                                         int id, int tag);
// A required element as it is.
[[nodiscard]] int mesh2cad_polygonal_face_new(mesh2cad_context &context, orvel_cad *cad, mesh2cad_class &c, int face);
// The edges along the chains and seams of a class.
[[nodiscard]] int mesh2cad_edges_new(mesh2cad_context &context, orvel_dcad *dcad, orvel_cad_face *face,
                                     mesh2cad_class &c);
// A free line.
[[nodiscard]] int mesh2cad_wire_new(mesh2cad_context &context, orvel_cad *cad, orvel_dcad *dcad,
                                    mesh2cad_ridge_line &line);

// The tag that all edges of the input along a line of vertices have, 0 when they differ: for the curve made there.
// Edges whose tag nobody asked for that way are reported as lost.
[[nodiscard]] int mesh2cad_line_tag(mesh2cad_context &context, std::span<const int> line, int &tag);

// Notes that a vertex has its place on the face that is being made, as the end of an edge or as a point. So the edges
// of a face come first, and then points for the corners that are left. When the face is finished, its places become
// corners for the faces after it.
[[nodiscard]] int mesh2cad_attach(mesh2cad_context &context, int vertex);
