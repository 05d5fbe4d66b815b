// A curve given by functions, as the CAD of a user program gives it, on a face of its own in a model of the
// preprocessing. It counts what its sampling asks of the CAD.
#pragma once

#include "kordo/core/curve_sampling.h"
#include "support/kordo_models.h"

#include <functional>

// The functions answer false to fail.
struct curve_definition {
    std::function<bool(const vec2 &uv, vec3 &xyz)> surface;
    std::function<bool(double t, vec2 &uv)> uv_curve;
    std::function<bool(double t, vec3 &xyz)> curve3d = nullptr; // null for a curve without
    double tmin = 0, tmax = 1;
    vec2 period{0, 0};                                        // 0 for none
    vec2 low{-INFINITY, -INFINITY}, high{INFINITY, INFINITY}; // parametric range of the surface
    bool well_defined = false;
    double model_size = 0; // 0 for that of the curve
    int calls = 0;

    // Where the curve runs in space: its 3D curve, if there is one, counts.
    vec3 at(double t) const
    {
        vec2 uv;
        vec3 xyz;
        if (curve3d)
            curve3d(t, xyz);
        else if (uv_curve(t, uv))
            surface(uv, xyz);
        return xyz;
    }
};

struct sampled_curve : kordo_fixture {
    curve_definition definition;
    kordo_face *face;
    kordo_curve *curve = nullptr;
    int status = 0, done = 0;

    // The face gets the sizes that nine points of the curve tell.
    explicit sampled_curve(const curve_definition &given) : definition(given)
    {
        curve_definition &d = definition;
        constexpr int face_id = 1, edge_id = 5;
        orvel_cad_face *cad_face = orvel_cad_face_new(cad, face_id, surface, &d);
        const double u[2] = {d.low.x, d.high.x}, v[2] = {d.low.y, d.high.y};
        orvel_cad_face_set_surface_parametric_range(cad_face, u, v);
        orvel_cad_face_set_surface_periodicity(cad_face, d.period.x > 0, d.period.y > 0, d.period.x, d.period.y);
        orvel_cad_edge *edge = orvel_cad_edge_new(cad_face, edge_id, d.tmin, d.tmax, uv_curve, &d);
        if (d.curve3d)
            orvel_cad_edge_set_curve3d(edge, curve3d, &d);
        orvel_cad_edge_set_wdef(edge, d.well_defined);

        auto made = owned<kordo_face>::make();
        face = made.get();
        face->model = &model;
        face->face_id = face_id;
        face->cad_face = orvel_cad_face_clone(cad_face);
        auto made_curve = kordo_curve_new(*face, edge);
        curve = made_curve.get();
        for (int k = 0; k <= 8; k++) {
            vec2 uv;
            vec3 xyz;
            if (d.uv_curve(d.tmin + 0.125 * k * (d.tmax - d.tmin), uv) && d.surface(uv, xyz) &&
                std::isfinite(length2(xyz))) {
                face->uv_box.add(uv);
                face->xyz_box.add(xyz);
            }
        }
        model.diagonal = d.model_size > 0 ? d.model_size : length(face->xyz_box.extents());
        kordo_face_update_extents(*face);
        if (face->curves.append(std::move(made_curve)) != 0 || model.faces.append(std::move(made)) != 0)
            std::abort();
    }

    void sample() { status = kordo_curve_discretize(*curve, definition.tmin, definition.tmax, done); }
    int count() const { return curve->last_sample - curve->first_sample + 1; }
    const curve_sample &operator[](int k) const { return curve->samples[curve->first_sample + k]; }

    // The largest distance between the curve and its samples, those in between included.
    double deviation() const
    {
        double largest = 0;
        for (int k = 0; k < count(); k++) {
            const curve_sample &a = (*this)[k];
            largest = std::max(largest, length(a.xyz - definition.at(a.t)));
            for (int part = 1; k + 1 < count() && part < 4; part++) {
                const curve_sample &b = (*this)[k + 1];
                const double s = 0.25 * part;
                largest = std::max(largest, length(a.xyz + s * (b.xyz - a.xyz) - definition.at(a.t + s * (b.t - a.t))));
            }
        }
        return largest;
    }

    // The largest distance between a sample and the place on the face that its uv says.
    double distance_from_face() const
    {
        double largest = 0;
        for (int k = 0; k < count(); k++) {
            vec3 xyz;
            definition.surface((*this)[k].uv, xyz);
            largest = std::max(largest, length((*this)[k].xyz - xyz));
        }
        return largest;
    }

  private:
    static int surface(const double uv[2], double xyz[3], double du[3], double dv[3], double *, double *, double *,
                       void *data)
    {
        auto &d = *static_cast<curve_definition *>(data);
        d.calls++;
        const vec2 at{uv[0], uv[1]};
        vec3 p;
        if (!d.surface(at, p))
            return -1;
        std::copy_n(p.data(), 3, xyz);
        const double step = 1e-6;
        double *derivatives[2] = {du, dv};
        for (int k = 0; k < 2; k++) {
            vec2 after = at, before = at;
            after[k] += step;
            before[k] -= step;
            vec3 a = p, b = p;
            if (derivatives[k] && d.surface(after, a) && d.surface(before, b))
                std::copy_n(((a - b) / (2 * step)).data(), 3, derivatives[k]);
        }
        return 0;
    }
    static int uv_curve(double t, double uv[2], double *, double *, void *data)
    {
        auto &d = *static_cast<curve_definition *>(data);
        d.calls++;
        vec2 p;
        if (!d.uv_curve(t, p))
            return -1;
        std::copy_n(p.data(), 2, uv);
        return 0;
    }
    static int curve3d(double t, double xyz[3], void *data)
    {
        auto &d = *static_cast<curve_definition *>(data);
        d.calls++;
        vec3 p;
        if (!d.curve3d(t, p))
            return -3;
        std::copy_n(p.data(), 3, xyz);
        return 0;
    }
};
