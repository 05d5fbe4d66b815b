// What a size and a metric cost at a point of a face, beside the bare surface callback.
#include "sizing/process.h"
#include "sizing/size_face.h"
#include "sizing/size_rules.h"

#include <benchmark/benchmark.h>

static void set(double *out, const vec3 &value)
{
    if (out)
        out[0] = value.x, out[1] = value.y, out[2] = value.z;
}

static int plane(const double uv[2], double p[3], double u[3], double v[3], double uu[3], double w[3], double vv[3],
                 void *)
{
    set(p, {uv[0], uv[1], 0});
    set(u, {1, 0, 0}), set(v, {0, 1, 0}), set(uu, {}), set(w, {}), set(vv, {});
    return 0;
}

static int cylinder(const double uv[2], double p[3], double u[3], double v[3], double uu[3], double w[3], double vv[3],
                    void *)
{
    const double c = std::cos(uv[0]), s = std::sin(uv[0]);
    set(p, {c, s, uv[1]});
    set(u, {-s, c, 0}), set(v, {0, 0, 1}), set(uu, {-c, -s, 0}), set(w, {}), set(vv, {});
    return 0;
}

static int torus(const double uv[2], double p[3], double u[3], double v[3], double uu[3], double w[3], double vv[3],
                 void *)
{
    const double c = std::cos(uv[0]), s = std::sin(uv[0]), a = std::cos(uv[1]), b = std::sin(uv[1]), r = 3 + a;
    set(p, {r * c, r * s, b});
    set(u, {-r * s, r * c, 0}), set(v, {-b * c, -b * s, a});
    set(uu, {-r * c, -r * s, 0}), set(w, {b * s, -b * c, 0}), set(vv, {-a * c, -a * s, -b});
    return 0;
}

// A run on one face with the parameters [0, 1] x [0, 1].
struct bench_face {
    orvel_context *context = orvel_context_new();
    orvel_cad *cad = orvel_cad_new(context);
    veldra_process run;
    const dcm_face *face = nullptr;
    int step = 0;

    bench_face(benchmark::State &state, bool anisotropic)
    {
        constexpr orvel_cad_surface_fn surfaces[] = {plane, cylinder, torus};
        constexpr const char *names[] = {"plane", "cylinder", "torus"};
        const vec2 corners[5] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}};
        orvel_cad_face *made = orvel_cad_face_new(cad, 1, surfaces[state.range(0)], nullptr);
        for (int i = 0; i < 4; i++) {
            vec3 xyz[2];
            for (int k = 0; k < 2; k++)
                orvel_cad_face_surface(made, corners[i + k].data(), xyz[k].data(), nullptr, nullptr, nullptr, nullptr,
                                       nullptr);
            orvel_cad_edge *edge = orvel_cad_edge_new_newton1(made, i + 1, 2, corners[i].data(), xyz[0].data());
            orvel_cad_edge_set_extremities(edge, i + 1, (i + 1) % 4 + 1);
        }
        run.context = context;
        run.params.geometric_mode = size_mode_global;
        run.params.surface_angle = run.params.curve_angle = 8;
        run.params.min_size_relative = 1e-5;
        run.params.max_size_relative = run.params.chordal_error_relative = 1;
        run.params.flags = anisotropic ? params_anisotropic : 0;
        run.model = owned<dcm>::make();
        run.model->run = &run;
        run.model->cad = cad;
        if (dcm_import_cad(*run.model) != 0 || size_resolve_params(run) != 0)
            state.SkipWithError("no model");
        else
            face = &run.model->faces[0];
        state.SetLabel(names[state.range(0)]);
    }
    ~bench_face()
    {
        run.model = nullptr;
        orvel_cad_delete(cad);
        orvel_context_delete(context);
    }

    vec2 next()
    {
        step = (step + 37) % 1000;
        return {0.001 * step, 0.0007 * step};
    }
};

static void surface_callback(benchmark::State &state)
{
    bench_face b(state, false);
    for (auto _ : state) {
        vec3 p, d[5];
        const vec2 uv = b.next();
        benchmark::DoNotOptimize(orvel_cad_face_surface(b.face->cad, uv.data(), p.data(), d[0].data(), d[1].data(),
                                                        d[2].data(), d[3].data(), d[4].data()));
    }
}
BENCHMARK(surface_callback)->DenseRange(0, 2);

static void isotropic_size(benchmark::State &state)
{
    bench_face b(state, false);
    float size = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(size_face_geometric_iso(*b.face, b.next(), size));
}
BENCHMARK(isotropic_size)->DenseRange(0, 2);

static void metric(benchmark::State &state)
{
    bench_face b(state, true);
    aniso_metric out;
    int in_layer = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(size_face_metric(*b.face, b.next(), nullptr, in_layer, out));
}
BENCHMARK(metric)->DenseRange(0, 2);
