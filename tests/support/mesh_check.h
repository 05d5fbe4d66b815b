// Checks a finished surface mesh on its own and against the model it was made from.
#pragma once

#include "support/models.h"

#include <array>
#include <functional>
#include <string>

struct mesh_facts {
    int vertices = 0; // that are corners of an element
    int nodes = 0;    // of curved elements
    int edges = 0;    // sides of elements
    int triangles = 0, quadrangles = 0;
    int free_edges = 0;     // sides of one element only
    int multiple_edges = 0; // sides of three elements and more
    int badly_oriented = 0; // sides that their two elements run the same way
    int inverted = 0;       // elements whose normal points against that of their face
    double area = 0;
    double min_angle = 180, max_angle = 0; // of element corners, in degrees
    double mean_deviation = 0;             // of the corners from 60 (triangles) or 90 degrees
    double min_length = 0, max_length = 0; // of element sides
    double distance = 0;                   // greatest distance of an element's vertex from its face's surface

    int euler() const { return vertices - edges + triangles + quadrangles; }
};

// What the mesh of a model is like; its elements carry the ids of their faces as tags. `faults` receives a line for
// every index out of range, repeated vertex, unused vertex, duplicate element, and node that is not near its one side.
mesh_facts measure_mesh(orvel_mesh *mesh, const cad_model *model, std::string &faults);

// Empty when the mesh is a valid mesh of the model: topology, orientation, Euler characteristic, area within `relative`
// of the exact one and vertices on their surfaces to 1e-9 of the model size (`tolerance` when edges are sampled arcs).
std::string check_mesh(orvel_mesh *mesh, const cad_model &model, double relative, double tolerance = 1e-9);

// The part of the element sides whose length, as `measure` has it, lies within [low, high].
using length_measure = std::function<double(const vec3 &from, const vec3 &to)>;
double lengths_within(orvel_mesh *mesh, const length_measure &measure, double low, double high);
double lengths_within(orvel_mesh *mesh, double low, double high);

// Where the edges of a mesh begin and end.
std::vector<std::array<vec3, 2>> mesh_edge_ends(orvel_mesh *mesh);

// The coordinates and elements of a mesh, to compare two of them bit by bit.
std::vector<double> mesh_numbers(orvel_mesh *mesh);
