// Faces in a plane whose boundaries are any curves, for what the ready-made models don't show.
#pragma once

#include "support/models.h"

#include <cmath>
#include <functional>
#include <vector>

// A curve from corner `ends[0]` to `ends[1]`, given for t from 0 to 1.
struct flat_curve {
    int id;
    int ends[2];
    int samples;
    std::function<vec2(double)> at;
};

inline flat_curve flat_line(int id, int start, int end, const vec2 &a, const vec2 &b)
{
    return {id, {start, end}, 1, [=](double t) { return a + t * (b - a); }};
}

inline flat_curve flat_arc(int id, int start, int end, double radius, double from, double to, const vec2 &centre = {})
{
    return {id, {start, end}, 256, [=](double t) {
                const double angle = from + t * (to - from);
                return centre + radius * vec2{std::cos(angle), std::sin(angle)};
            }};
}

inline int evaluate_flat(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                         double dvv[3], void *data)
{
    const model_surface &s = *static_cast<const model_surface *>(data);
    const auto set = [](double *to, const vec3 &value) {
        if (to)
            to[0] = value.x, to[1] = value.y, to[2] = value.z;
    };
    set(xyz, s.o + uv[0] * s.x + uv[1] * s.y);
    set(du, s.x), set(dv, s.y), set(duu, {}), set(duv, {}), set(dvv, {});
    return 0;
}

// Winds a plane once round a thin pipe.
inline int evaluate_wound(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                          double dvv[3], void *data)
{
    model_surface pipe{model_surface::cylinder};
    pipe.r = 0.05;
    const auto wind = [](const vec3 &flat) { return vec2{7.5 * flat.y, flat.x - 0.4 * flat.y}; };
    vec3 flat, flat_u, flat_v, round, up;
    (void)evaluate_flat(uv, flat.data(), flat_u.data(), flat_v.data(), duu, duv, dvv, data);
    (void)evaluate_model_surface(wind(flat).data(), xyz, round.data(), up.data(), nullptr, nullptr, nullptr, &pipe);
    for (const auto &[to, along] : {std::pair{du, wind(flat_u)}, std::pair{dv, wind(flat_v)}})
        for (int k = 0; to && k < 3; k++)
            to[k] = along.x * round[k] + along.y * up[k];
    return 0;
}

// Adds a face in the plane of the surface. Corners are points of the model, and each one corner of the face.
inline void add_flat_face(cad_model &model, const std::vector<flat_curve> &curves, const model_surface &plane = {},
                          orvel_cad_surface_fn evaluate = evaluate_flat)
{
    model.surfaces.push_back(plane);
    orvel_cad_face *face =
        orvel_cad_face_new(model.cad, static_cast<int>(model.surfaces.size()), evaluate, &model.surfaces.back());
    for (const flat_curve &curve : curves) {
        std::vector<vec2> uv;
        std::vector<vec3> xyz;
        for (int i = 0; i <= curve.samples; i++) {
            uv.push_back(curve.at(static_cast<double>(i) / curve.samples));
            xyz.emplace_back();
            (void)evaluate(uv.back().data(), xyz.back().data(), nullptr, nullptr, nullptr, nullptr, nullptr,
                           &model.surfaces.back());
        }
        orvel_cad_edge *edge =
            orvel_cad_edge_new_newton1(face, curve.id, curve.samples + 1, uv[0].data(), xyz[0].data());
        orvel_cad_edge_set_extremities(edge, curve.ends[0], curve.ends[1]);
        orvel_cad_edge_set_uv_extremities(edge, curve.ends[0], curve.ends[1]);
        orvel_cad_edge_set_coorientation(edge, 1);
    }
}

inline cad_model_ptr flat_model(orvel_context *context, const std::vector<flat_curve> &curves)
{
    auto model = std::make_unique<cad_model>();
    model->name = "flat face";
    model->cad = orvel_cad_new(context);
    add_flat_face(*model, curves);
    return model;
}

// Adds two kites back to back on the same four curves, whose ids and those of their ends count from `first`: both are
// cut along their short diagonal.
inline void add_kites(cad_model &model, int first, const vec3 &origin,
                      orvel_cad_surface_fn front_surface = evaluate_flat,
                      orvel_cad_surface_fn back_surface = evaluate_flat)
{
    const vec2 corners[4] = {{0, 0}, {1, -0.4}, {2, 0}, {1, 0.4}};
    std::vector<flat_curve> front, back;
    for (int i = 0; i < 4; i++) {
        const int id = first + i, next = first + (i + 1) % 4;
        const vec2 &a = corners[i], &b = corners[(i + 1) % 4];
        front.push_back(flat_line(id, id, next, a, b));
        back.insert(back.begin(), flat_line(id, next, id, {b.y, b.x}, {a.y, a.x}));
    }
    model_surface plane;
    plane.o = origin;
    add_flat_face(model, front, plane, front_surface);
    std::swap(plane.x, plane.y);
    add_flat_face(model, back, plane, back_surface);
}
