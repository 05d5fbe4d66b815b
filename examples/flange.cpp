// A pipe flange with a hub, a fillet and six bolt holes, meshed finer where it is curved and around the holes. Writes
// flange.mesh and prints what became of it. The first argument scales the sizes; options of the mesher may follow:
// flange 0.5 element_generation=quad_dominant
#include "orvel_veldra.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <string>

static constexpr double pi = 3.141592653589793;

// ---- Surfaces ----

// A plane at height z, or the surface swept around the z axis by a vertical line or by an arc.
struct surface {
    enum kind_t { plane, cylinder, fillet } kind;
    double x, y, z; // centre
    double radius;
    double size; // of the elements wanted here
};

static void set(double *out, double x, double y, double z)
{
    if (!out) // not wanted
        return;
    out[0] = x;
    out[1] = y;
    out[2] = z;
}

static int evaluate(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                    double dvv[3], void *data)
{
    const surface &s = *static_cast<const surface *>(data);
    const double u = uv[0], v = uv[1];
    if (s.kind == surface::plane) {
        set(xyz, u, v, s.z);
        set(du, 1, 0, 0);
        set(dv, 0, 1, 0);
        set(duu, 0, 0, 0);
        set(duv, 0, 0, 0);
        set(dvv, 0, 0, 0);
        return 0;
    }
    // The line or arc that is swept: its distance r from the axis, its height z, and their derivatives by v.
    double r = s.radius, r1 = 0, r2 = 0, z = v, z1 = 1, z2 = 0;
    if (s.kind == surface::fillet) {
        const double c = s.radius * std::cos(v), d = s.radius * std::sin(v);
        r = 3 - d, r1 = -c, r2 = d; // a quarter turn inwards and up
        z = s.z + s.radius - c, z1 = d, z2 = c;
    }
    const double cu = std::cos(u), su = std::sin(u);
    set(xyz, s.x + r * cu, s.y + r * su, z);
    set(du, -r * su, r * cu, 0);
    set(dv, r1 * cu, r1 * su, z1);
    set(duu, -r * cu, -r * su, 0);
    set(duv, -r1 * su, r1 * cu, 0);
    set(dvv, r2 * cu, r2 * su, z2);
    return 0;
}

// ---- The model ----

// A circle of the model as a face sees it: around a hole or rim of a plane, or across a surface swept around the axis.
struct circle {
    const surface *on;
    double x, y, radius; // in a plane
    double v;            // on a swept surface
};

static int evaluate_circle(double t, double uv[2], double duv[2], double dduv[2], void *data)
{
    const circle &c = *static_cast<const circle *>(data);
    const bool in_plane = c.on->kind == surface::plane;
    const double x = c.radius * std::cos(t), y = c.radius * std::sin(t);
    const double point[2] = {in_plane ? c.x + x : t, in_plane ? c.y + y : c.v};
    const double first[2] = {in_plane ? -y : 1, in_plane ? x : 0}, second[2] = {in_plane ? -x : 0, in_plane ? -y : 0};
    for (int i = 0; i < 2; i++) {
        if (uv)
            uv[i] = point[i];
        if (duv)
            duv[i] = first[i];
        if (dduv)
            dduv[i] = second[i];
    }
    return 0;
}

struct part {
    orvel_cad *cad;
    std::deque<surface> surfaces; // of face i + 1; deques, since the model points at what they hold
    std::deque<circle> circles;

    // A face with its front outwards (1) or turned round (-1).
    orvel_cad_face *add_face(const surface &s, int orientation)
    {
        surfaces.push_back(s);
        const int id = static_cast<int>(surfaces.size());
        orvel_cad_face *face = orvel_cad_face_new(cad, id, evaluate, &surfaces.back());
        orvel_cad_face_set_orientation(face, orientation);
        orvel_cad_face_set_tag(face, id);
        return face;
    }

    // The two faces at a circle give it the same id: so the mesher knows that they are neighbours.
    void add_edge(orvel_cad_face *face, int id, const circle &c)
    {
        circles.push_back(c);
        circles.back().on = &surfaces.back();
        orvel_cad_edge *edge = orvel_cad_edge_new(face, id, 0, 2 * pi, evaluate_circle, &circles.back());
        orvel_cad_edge_set_tag(edge, id);
    }

    void add_circle(orvel_cad_face *plane, int id, double x, double y, double radius)
    {
        add_edge(plane, id, {nullptr, x, y, radius, 0});
    }

    // A surface around an axis, between the circle `low` at v0 and the circle `high` at v1.
    void add_tube(const surface &s, int orientation, int low, int high, double v0, double v1)
    {
        orvel_cad_face *face = add_face(s, orientation);
        orvel_cad_face_set_surface_periodicity(face, 1, 0, 2 * pi, 0);
        add_edge(face, low, {nullptr, 0, 0, 0, v0});
        add_edge(face, high, {nullptr, 0, 0, 0, v1});
    }
};

static void build_flange(part &flange, double coarse, double fine)
{
    // The circles; those of the bolt holes are six each.
    enum {
        rim_below = 1,
        rim_above,
        bore_below,
        fillet_below,
        fillet_above,
        bore_above,
        hub_above,
        bolt_below = 10,
        bolt_above = 20
    };
    const auto bolt_x = [](int i) { return 4 * std::cos(pi * i / 3); };
    const auto bolt_y = [](int i) { return 4 * std::sin(pi * i / 3); };

    orvel_cad_face *below = flange.add_face({surface::plane, 0, 0, 0, 0, coarse}, -1);
    flange.add_circle(below, rim_below, 0, 0, 5);
    flange.add_circle(below, bore_below, 0, 0, 1.5);
    for (int i = 0; i < 6; i++)
        flange.add_circle(below, bolt_below + i, bolt_x(i), bolt_y(i), 0.5);

    orvel_cad_face *above = flange.add_face({surface::plane, 0, 0, 1, 0, coarse}, 1);
    flange.add_circle(above, rim_above, 0, 0, 5);
    flange.add_circle(above, fillet_below, 0, 0, 3);
    for (int i = 0; i < 6; i++)
        flange.add_circle(above, bolt_above + i, bolt_x(i), bolt_y(i), 0.5);

    orvel_cad_face *end = flange.add_face({surface::plane, 0, 0, 4, 0, coarse}, 1);
    flange.add_circle(end, hub_above, 0, 0, 2.5);
    flange.add_circle(end, bore_above, 0, 0, 1.5);

    flange.add_tube({surface::cylinder, 0, 0, 0, 5, coarse}, 1, rim_below, rim_above, 0, 1);
    flange.add_tube({surface::cylinder, 0, 0, 0, 1.5, coarse}, -1, bore_below, bore_above, 0, 4);
    flange.add_tube({surface::fillet, 0, 0, 1, 0.5, fine}, 1, fillet_below, fillet_above, 0, pi / 2);
    flange.add_tube({surface::cylinder, 0, 0, 0, 2.5, coarse}, 1, fillet_above, hub_above, 1.5, 4);
    for (int i = 0; i < 6; i++)
        flange.add_tube({surface::cylinder, bolt_x(i), bolt_y(i), 0, 0.5, fine}, -1, bolt_below + i, bolt_above + i, 0,
                        1);
    orvel_cad_set_thread_safety(flange.cad, 1); // `evaluate` may run on several threads at once
}

static int size_of_face(int32_t id, const double *, double *size, void *data)
{
    *size = static_cast<part *>(data)->surfaces[static_cast<size_t>(id - 1)].size;
    return 0;
}

// ---- The mesh ----

// The smallest corner of the triangles and quadrangles, in degrees.
static double smallest_angle(orvel_mesh *mesh)
{
    int32_t triangles = 0, quadrangles = 0;
    orvel_mesh_get_triangle_count(mesh, &triangles);
    orvel_mesh_get_quadrangle_count(mesh, &quadrangles);
    double smallest = 180;
    for (int32_t i = 1; i <= triangles + quadrangles; i++) {
        int32_t v[4];
        double p[4][3];
        const int n = i <= triangles ? 3 : 4;
        if (n == 3)
            orvel_mesh_get_triangle_vertices(mesh, i, v);
        else
            orvel_mesh_get_quadrangle_vertices(mesh, i - triangles, v);
        for (int k = 0; k < n; k++)
            orvel_mesh_get_vertex_coordinates(mesh, v[k], p[k]);
        for (int k = 0; k < n; k++) {
            const double *a = p[(k + n - 1) % n], *b = p[k], *c = p[(k + 1) % n];
            double aa = 0, cc = 0, ac = 0; // products of the sides b-a and b-c
            for (int d = 0; d < 3; d++) {
                aa += (a[d] - b[d]) * (a[d] - b[d]);
                cc += (c[d] - b[d]) * (c[d] - b[d]);
                ac += (a[d] - b[d]) * (c[d] - b[d]);
            }
            smallest = std::min(smallest, std::acos(std::clamp(ac / std::sqrt(aa * cc), -1.0, 1.0)) * 180 / pi);
        }
    }
    return smallest;
}

static int say(orvel_message *message, void *)
{
    const char *text = "";
    orvel_message_get_text(message, &text);
    std::fputs(text, stderr);
    return 0;
}

int main(int argc, char **argv)
{
    char *rest = nullptr;
    const double scale = argc > 1 ? std::strtod(argv[1], &rest) : 1;
    if (!(scale > 0) || (rest && *rest)) {
        std::fprintf(stderr, "%s: neither a STEP, IGES or BREP file nor a factor on the sizes of the flange\n",
                     argv[1]);
        return 2;
    }

    orvel_context *context = orvel_context_new();
    orvel_context_set_message_callback(context, say, nullptr);
    orvel_context_set_banner(context, 0);
    part flange{orvel_cad_new(context), {}, {}};
    build_flange(flange, 0.4 * scale, 0.15 * scale);

    orvel_veldra_session *session = orvel_veldra_session_new(context);
    orvel_veldra_set_cad(session, flange.cad);
    orvel_veldra_set_param(session, "physical_size_mode", "local");
    orvel_veldra_set_param(session, "gradation", "1.2");
    orvel_veldra_set_sizemap_iso_cad_face(session, size_of_face, &flange);
    for (int i = 2; i < argc; i++) {
        const std::string option = argv[i];
        const size_t equals = option.find('=');
        if (equals == std::string::npos ||
            orvel_veldra_set_param(session, option.substr(0, equals).c_str(), option.c_str() + equals + 1) != 0) {
            std::printf("Not an option with its value: %s\n", argv[i]);
            return 2;
        }
    }

    const auto start = std::chrono::steady_clock::now();
    const int status = orvel_veldra_compute_mesh(session);
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    orvel_mesh *mesh = nullptr;
    if (status < 0 || orvel_veldra_get_mesh(session, &mesh) != 0) {
        std::printf("no mesh, status %d\n", status);
        return 1;
    }
    int32_t vertices = 0, triangles = 0, quadrangles = 0;
    orvel_mesh_get_vertex_count(mesh, &vertices);
    orvel_mesh_get_triangle_count(mesh, &triangles);
    orvel_mesh_get_quadrangle_count(mesh, &quadrangles);
    std::printf("flange.mesh: %d vertices, %d triangles, %d quadrangles, smallest angle %.1f degrees, %.2f s\n", vertices,
                triangles, quadrangles, smallest_angle(mesh), seconds);
    const int written = orvel_mesh_write_mesh(mesh, "flange.mesh");

    orvel_veldra_session_delete(session);
    orvel_cad_delete(flange.cad);
    orvel_context_delete(context);
    return written == 0 && triangles + quadrangles > 0 ? 0 : 1;
}
