// Result meshes of the analytic models without a mesher: every face is a grid over its box of parameters. For the faces
// whose domain is a whole box (square, cylinder, cone, sphere, torus, box) and for free wires.
#pragma once

#include "run/smesh.h"
#include "sizing/dcm.h"
#include "support/models.h"

// Fills a discrete model as a finished run leaves it, with n x n cells a face, each one quadrangle or two triangles,
// and n segments an edge or wire.
void fill_grid_dcm(dcm &model, orvel_cad *cad, int n, bool quadrangles = false);

// Assembles and sets up the result mesh of such a model. The options that matter are set before.
int make_grid_smesh(smesh &mesh, orvel_context *context, orvel_cad *cad, int n, bool quadrangles = false);

// The elements of one face: points of its parameter plane, and the corners of each element among them, from 0.
struct face_elements {
    std::vector<vec2> uv;
    std::vector<std::vector<int>> elements;
};

// Makes the result mesh of given elements, one entry a face of the model. The edges along the curves of the CAD go
// through the points that lie on them.
int make_given_smesh(smesh &mesh, orvel_context *context, orvel_cad *cad, const std::vector<face_elements> &faces);
