// What a size and a metric cost at a point of a face, beside the bare surface callback.
#include "sizing/process.h"
#include "sizing/size_background.h"
#include "sizing/size_callbacks.h"
#include "sizing/size_face.h"
#include "sizing/size_rules.h"

#include <benchmark/benchmark.h>

// Times single queries at points of a plane, a cylinder and a torus whose derivatives are written
// out. bench_face makes a run with one such face, imports it and resolves its parameters, and
// next() gives the same sequence of points to every benchmark. The queries go from the bare
// surface through the geometric size and metric to the callbacks of the face mesher, so their
// differences show what each adds. Pass 2 of a callback needs the mesh that mesh() builds
// beforehand.
static void set(double *out, const vec3 &value)
{
    // A null pointer means that the caller does not want this value, as when only the point is
    // asked for.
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
    // A cylinder of radius 1 around the z axis, with uv[0] as the angle and uv[1] as the height.
    // Only the second derivative by the angle is not zero.
    const double c = std::cos(uv[0]), s = std::sin(uv[0]);
    set(p, {c, s, uv[1]});
    set(u, {-s, c, 0}), set(v, {0, 0, 1}), set(uu, {-c, -s, 0}), set(w, {}), set(vv, {});
    return 0;
}

static int torus(const double uv[2], double p[3], double u[3], double v[3], double uu[3], double w[3], double vv[3],
                 void *)
{
    // A tube of radius 1 around a circle of radius 3. The distance r from the axis stays between 2
    // and 4, so the derivative by the first parameter does not vanish.
    const double c = std::cos(uv[0]), s = std::sin(uv[0]), a = std::cos(uv[1]), b = std::sin(uv[1]), r = 3 + a;
    set(p, {r * c, r * s, b});
    set(u, {-r * s, r * c, 0}), set(v, {-b * c, -b * s, a});
    set(uu, {-r * c, -r * s, 0}), set(w, {b * s, -b * c, 0}), set(vv, {-a * c, -a * s, -b});
    return 0;
}

// A run on one face with the parameters [0, 1] x [0, 1].
struct bench_face {
    // Members are initialised in the order of their declaration, and `cad` is made from `context`,
    // so this one has to stay before it.
    orvel_context *context = orvel_context_new();
    orvel_cad *cad = orvel_cad_new(context);
    veldra_process run;
    // Stays null if the model could not be made, and becomes null again if mesh() fails.
    dcm_face *face = nullptr;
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
            // Edge i + 1 goes from vertex i + 1 to the next, and the remainder closes the loop:
            // edge 4 goes from vertex 4 back to 1.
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
        // The import fills the model before the parameters are resolved, and a failed import skips
        // the second call.
        if (dcm_import_cad(*run.model) != 0 || size_resolve_params(run) != 0)
            state.SkipWithError("no model");
        else
            face = &run.model->faces[0];
        state.SetLabel(names[state.range(0)]);
    }
    ~bench_face()
    {
        // Members are destroyed only after this body, so without this line the model would outlive
        // the `cad` it points to.
        run.model = nullptr;
        orvel_cad_delete(cad);
        orvel_context_delete(context);
    }

    // Gives the face a mesh of n x n cells and a second pass.
    void mesh(int n)
    {
        face->mesh = owned<dcm_face_mesh>::make();
        dcm_face_mesh &m = *face->mesh;
        // The new points follow those that the model already has: point i of the face mesh is
        // point first + i of the model.
        const int first = run.model->point_count(), rows = n + 1;
        int status = dcm_points_resize(*run.model, first + rows * rows);
        for (int i = 0; i < rows * rows; i++) {
            // The quotient gives the row along u, the remainder the place along v. With n = 150
            // there are 151 points a row, so i = 152 is (1/150, 1/150).
            const vec2 uv{1.0 * (i / rows) / n, 1.0 * (i % rows) / n};
            status |= m.uv.append(uv) | face->points.append(first + i);
            run.model->sizes[first + i] = size_isotropic_metric(0.1, 1);
            status |= orvel_cad_face_surface(face->cad, uv.data(), run.model->xyz[first + i].data(), nullptr, nullptr,
                                             nullptr, nullptr, nullptr);
        }
        m.vertex_count = rows * rows;
        for (int i = 0; i < n * n; i++) {
            // The vertex numbers of an element count from 1, hence the last + 1. With n = 150,
            // cell 151 is in row 1 and column 1, so a = 151 + 1 + 1 = 153.
            const int a = i / n * rows + i % n + 1;
            status |= m.elements.append({4, {a, a + rows, a + rows + 1, a + 1}, dcm_region_inside});
        }
        vec2 min, max;
        status |= size_background_mesh_build(*face) | size_background_locator_build(*face->background, min, max);
        if (status != 0)
            face = nullptr;
        run.pass = 2;
    }

    // The face mesher's record, moved to the next place.
    mesh2d_surface_eval &move(mesh2d_surface_eval &at)
    {
        (void)orvel_cad_face_get_surf(face->cad, &at.surface, &at.surface_data);
        at.umax = at.vmax = at.du = at.dv = 1;
        surface_eval_move(at, next());
        return at;
    }

    vec2 next()
    {
        // 37 and 1000 have no common factor, so all 1000 steps come up before one repeats, and
        // neighbouring queries lie apart. The first point is (0.037, 0.0259).
        step = (step + 37) % 1000;
        return {0.001 * step, 0.0007 * step};
    }
};

static void surface_callback(benchmark::State &state)
{
    bench_face b(state, false);
    for (auto _ : state) {
        vec3 p, d[5];
        // next() is within the timed loop of all the benchmarks here, so its cost drops out when
        // they are compared.
        const vec2 uv = b.next();
        benchmark::DoNotOptimize(orvel_cad_face_surface(b.face->cad, uv.data(), p.data(), d[0].data(), d[1].data(),
                                                        d[2].data(), d[3].data(), d[4].data()));
    }
}
// The range includes both ends: 0 is the plane, 1 the cylinder, 2 the torus.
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

// What the face mesher pays for a size: arguments are the surface and the pass.
static void size_callback(benchmark::State &state)
{
    bench_face b(state, false);
    mesh2d_surface_eval at;
    double size = 0;
    // Built before the loop, so its 22801 points and 22500 quadrangles are not timed.
    if (state.range(1) == 2)
        b.mesh(150);
    for (auto _ : state)
        benchmark::DoNotOptimize(size_iso_at_point(b.move(at), &size, b.face));
}
BENCHMARK(size_callback)->ArgsProduct({{0, 1, 2}, {1, 2}});

static void metric_callback(benchmark::State &state)
{
    bench_face b(state, true);
    mesh2d_surface_eval at;
    double metric[10];
    if (state.range(1) == 2)
        b.mesh(150);
    for (auto _ : state)
        benchmark::DoNotOptimize(size_aniso_at_point(b.move(at), metric, b.face));
}
BENCHMARK(metric_callback)->ArgsProduct({{0, 1, 2}, {1, 2}});
