// Analytic CAD models behind the core library's interface, each with the facts that a mesh of it must show.
#pragma once

#include "foundation/vec.h"
#include "orvel_core.h"

#include <deque>
#include <memory>
#include <string>
#include <vector>

// An analytic surface in the frame (x, y, z) at o.
struct model_surface {
    enum kind_t {
        plane,    // o + u x + v y
        cylinder, // radius r, angle u, height v
        cone,     // radius r at v = 0, apex at v = height
        sphere,   // radius r, longitude u, latitude v
        torus,    // radii R and r, u around z, v around the tube
        wave      // o + p x + q y + r (cos 2 pi p + sin pi q) z, p and q from 0 to 1 like u and v
    } kind = plane;
    vec3 o{0, 0, 0}, x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1};
    double r = 1, R = 3, height = 1;
    double uneven = 0;                            // of a wave: how much faster p and q grow at first, less than 1
    bool exchanged = false;                       // u and v
    bool (*is_missing)(const vec2 &uv) = nullptr; // where it cannot be evaluated

    double distance(const vec3 &point) const; // from the unbounded surface
    vec3 normal(const vec3 &point) const;     // along Su x Sv, of any length
};

// The surface function of a face whose data is a model_surface.
int evaluate_model_surface(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                           double dvv[3], void *data);

// A curve in a parameter plane: a segment from a to b, or an arc of `radius` around a from angle b.x to b.y.
struct model_curve {
    vec2 a, b;
    double radius = 0;

    vec2 at(double t) const; // t in [0, 1]
};

struct model_options {
    int samples = 256;         // intervals of a sampled full circle; a straight edge has one
    bool callbacks = false;    // edges by callback instead of sampled ones
    bool coorientation = true; // tell the directions of edges that share a curve
    bool reversed = false;     // the edges of every second face run against their curves
    double scale = 1;          // applied to the whole model, then
    vec3 offset{0, 0, 0};      // the shift
};

struct cad_model {
    std::string name;
    orvel_cad *cad = nullptr;
    double area = 0;                    // of all faces together
    int euler = 0;                      // vertices - edges + elements of any mesh of it
    bool closed = false;                // every mesh edge has two elements
    bool manifold = true;               // no mesh edge has more than two
    double diagonal = 0;                // of the bounding box
    std::deque<model_surface> surfaces; // of face i + 1, whose id and uid are i + 1
    std::deque<model_curve> curves;

    cad_model() = default;
    cad_model(const cad_model &) = delete;
    cad_model &operator=(const cad_model &) = delete;
    ~cad_model() { orvel_cad_delete(cad); }
};

using cad_model_ptr = std::unique_ptr<cad_model>;

cad_model_ptr model_square(orvel_context *, const model_options & = {});   // 10 x 10, one face
cad_model_ptr model_holes(orvel_context *, const model_options & = {});    // the square less a square, with an island
cad_model_ptr model_disc(orvel_context *, const model_options & = {});     // radius 1
cad_model_ptr model_ring(orvel_context *, const model_options & = {});     // radii 1 and 2
cad_model_ptr model_cylinder(orvel_context *, const model_options & = {}); // radius 1, height 2, open
cad_model_ptr model_capped_cylinder(orvel_context *, const model_options & = {});
cad_model_ptr model_cone(orvel_context *, const model_options & = {});   // radius 1, height 2, open below
cad_model_ptr model_sphere(orvel_context *, const model_options & = {}); // radius 1
cad_model_ptr model_sphere_patch(orvel_context *, const model_options & = {});
cad_model_ptr model_torus(orvel_context *, const model_options & = {});          // radii 3 and 1
cad_model_ptr model_box(orvel_context *, const model_options & = {});            // 1 x 1 x 1
cad_model_ptr model_periodic_box(orvel_context *, const model_options & = {});   // the same, periodic in x, y and z
cad_model_ptr model_drilled_box(orvel_context *, const model_options & = {});    // 2 x 2 x 1 with a hole of radius 0.5
cad_model_ptr model_tee(orvel_context *, const model_options & = {});            // a sheet on the middle of another one
// Two squares side by side that look to opposite sides, with a line inside the first and a round hole in the second.
cad_model_ptr model_sheets(orvel_context *, const model_options & = {});
cad_model_ptr model_wire(orvel_context *, const model_options & = {});           // a free helix, no face
cad_model_ptr model_embedded_point(orvel_context *, const model_options & = {}); // the square with a point inside
cad_model_ptr model_sector(orvel_context *, const model_options & = {}); // 60 degrees of a cylinder, sides periodic
cad_model_ptr model_plate(orvel_context *, int holes, const model_options & = {}); // a plate with round holes
cad_model_ptr model_tiles(orvel_context *, int n, const model_options & = {});     // n x n equal faces of 1 x 1
cad_model_ptr model_waves(orvel_context *, const model_options & = {}); // two faces of one sheet, the second is uneven
cad_model_ptr model_divided_box(orvel_context *, int nx, int ny, int nz, const model_options & = {}); // in unit squares
cad_model_ptr model_cut_box(orvel_context *, const std::vector<double> (&cuts)[3], const model_options & = {}); // there
// A cylinder of n faces around it, of radius 1 and height 2, open.
cad_model_ptr model_staves(orvel_context *, int n, const model_options & = {});
// n closed cylinders side by side, each of three faces, of radius 1 and height 2.
cad_model_ptr model_cylinders(orvel_context *, int n, const model_options & = {});
// Five faces and one whose boundary crosses itself.
cad_model_ptr model_crossed(orvel_context *, const model_options & = {});

// Faces that have nothing in common, each over a rectangle of its parameters.
struct model_patch {
    model_surface surface;
    vec2 low, high;
};
cad_model_ptr model_patches(orvel_context *, const std::vector<model_patch> &, const model_options & = {});

// A plane face between closed chains of curves: the outer one counter-clockwise, then the holes clockwise.
using model_loop = std::vector<model_curve>;
cad_model_ptr model_plane(orvel_context *, const std::vector<model_loop> &, const model_options & = {});
model_loop polygon(const std::vector<vec2> &corners);
cad_model_ptr model_open_sphere(orvel_context *, double hole, const model_options & = {}); // less a cap of that angle

// Two equal faces side by side, declared periodic: a whole cylinder, cone, sphere or torus, a wave, or a patch for
// `plane`. Face 2 is face 1 shifted by twin_distance along x; it begins its edges elsewhere, and a wave is uneven
// there.
constexpr double twin_distance = 10;
cad_model_ptr model_twins(orvel_context *, model_surface::kind_t, const model_options & = {});
template <model_surface::kind_t kind> cad_model_ptr model_twins(orvel_context *context, const model_options &options)
{
    return model_twins(context, kind, options);
}

struct model_case {
    const char *name;
    cad_model_ptr (*make)(orvel_context *, const model_options &);
};
const std::vector<model_case> &all_models(); // those up to the sector
