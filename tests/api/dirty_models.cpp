// A sheet of many faces as CAD systems export it: parameters stretched and slanted, edges that lie beside their
// surfaces and don't quite meet, sampled anew by every face.
#include "location_check.h"

namespace
{

constexpr double pi = 3.141592653589793;
constexpr int columns = 4, rows = 3;
constexpr double width = 3, height = 2; // of a face, about
constexpr double slip = 1e-3;           // of the edges; the sheet is 13 long

// A face's parameters: x = ux u + vx v + a constant, y = vy v (1 + bend v) + a constant.
struct patch {
    vec2 origin;
    double ux, vx, vy, bend;

    // Undoes the x and y of evaluate. v comes first, from y alone, since x depends on it.
    vec2 parameters(const vec3 &p) const
    {
        // This form of the root also holds without bend, where v is simply y. It needs 1 + 4 bend
        // y not to be negative.
        const double y = (p.y - origin.y) / vy, v = 2 * y / (1 + std::sqrt(1 + 4 * bend * y));
        return {(p.x - origin.x - vx * v) / ux, v};
    }
};

// The sheet over a point: z and its derivatives.
struct bulge {
    double z, x, y, xx, xy, yy;

    // xx and yy read z, which is set before them because it is declared first; keep that order.
    bulge(double px, double py)
        : z(0.1 * std::sin(px) * std::cos(py)), x(0.1 * std::cos(px) * std::cos(py)),
          y(-0.1 * std::sin(px) * std::sin(py)), xx(-z), xy(-0.1 * std::cos(px) * std::sin(py)), yy(-z)
    {
    }
};

int evaluate(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3], double dvv[3],
             void *data)
{
    const patch &p = *static_cast<const patch *>(data);
    const double x = p.origin.x + p.ux * uv[0] + p.vx * uv[1], y = p.origin.y + p.vy * uv[1] * (1 + p.bend * uv[1]);
    const double yv = p.vy * (1 + 2 * p.bend * uv[1]), yvv = 2 * p.vy * p.bend;
    const bulge b(x, y);
    // The chain rule, with y depending on v alone. x is linear in both parameters, hence the zeros
    // among the second derivatives, while y keeps yvv from the bend.
    const double zv = b.x * p.vx + b.y * yv;
    double *const out[6] = {xyz, du, dv, duu, duv, dvv};
    const vec3 values[6] = {{x, y, b.z},
                            {p.ux, 0, b.x * p.ux},
                            {p.vx, yv, zv},
                            {0, 0, b.xx * p.ux * p.ux},
                            {0, 0, (b.xx * p.vx + b.xy * yv) * p.ux},
                            {0, yvv, b.xx * p.vx * p.vx + 2 * b.xy * p.vx * yv + b.yy * yv * yv + b.y * yvv}};
    for (int i = 0; i < 6; i++)
        for (int k = 0; out[i] && k < 3; k++)
            out[i][k] = values[i][k];
    return 0;
}

// Column s and row t of the sheet in space: the lines between the faces are bent, the outer ones straight.
vec3 on_sheet(double s, double t)
{
    // The sine of s vanishes at columns 0 and 4 and that of t at rows 0 and 3, so the outline
    // stays a rectangle of 12 by 6.
    const double x = width * (s + 0.25 * std::sin(pi * s / columns) * std::sin(2 * t));
    const double y = height * (t + 0.25 * std::sin(pi * t / rows) * std::sin(2 * s));
    return {x, y, bulge(x, y).z};
}

cad_model_ptr dirty_sheet(orvel_context *context, const model_options &)
{
    cad_model_ptr model = std::make_unique<cad_model>();
    model->cad = orvel_cad_new(context);
    orvel_cad_set_thread_safety(model->cad, 1);
    // That of the flat rectangle, 72; slopes of at most 0.1 make the sheet less than half a
    // percent larger.
    model->area = columns * width * rows * height;
    model->diagonal = std::hypot(columns * width, rows * height);
    model->euler = 1;
    for (int j = 0; j < rows; j++)
        for (int i = 0; i < columns; i++) {
            const int id = columns * j + i + 1;
            // Lean goes up to 20 and stretch up to 64. On face 4, with 20 and 1, the parameter
            // lines meet at about 3 degrees where v is 0.
            const double lean = 5 * (id % 5), stretch = std::pow(4, id % 4);
            // The origin lies 1 below the row. Lines between rows stray by no more than 0.5, so y
            // stays above the origin and the root in parameters is real.
            patch *p = new patch{{width * i, height * j - 1}, stretch, stretch * lean, stretch, 0.2 * stretch};
            orvel_cad_face *face = orvel_cad_face_new(model->cad, id, evaluate, p);
            // The face owns its patch through this function, so nothing here may delete p.
            orvel_cad_face_set_delete_function(face, [](void *data) { delete static_cast<patch *>(data); });
            orvel_cad_face_set_tag(face, id);
            orvel_cad_face_set_uid(face, static_cast<uint32_t>(id));
            model->surfaces.emplace_back(); // the plane, nearly

            const int corner[4][2] = {{i, j}, {i + 1, j}, {i + 1, j + 1}, {i, j + 1}};
            for (int k = 0; k < 4; k++) {
                const int *from = corner[k], *to = corner[(k + 1) % 4];
                // Faces 1 and 2 sample the edge between them with 30 and 29 points.
                const int count = 12 + (7 * id + 11 * k) % 30;
                std::vector<double> uv, xyz;
                for (int n = 0; n < count; n++) {
                    // Spaces the samples unevenly but keeps 0 and 1 and never turns back, as the
                    // slope stays above 0.37.
                    const double even = static_cast<double>(n) / (count - 1), t = even + 0.1 * std::sin(2 * pi * even);
                    const vec3 q = on_sheet(from[0] + t * (to[0] - from[0]), from[1] + t * (to[1] - from[1]));
                    // The parameters are displaced one way and the points below another, so the
                    // two descriptions of an edge disagree. Both shifts depend on id, so
                    // neighbouring faces disagree too.
                    const vec2 at = p->parameters(q + slip * vec3{std::sin(id + 3 * k), std::cos(5 * id + k), 0});
                    uv.insert(uv.end(), {at.x, at.y});
                    xyz.insert(xyz.end(), {q.x + slip * std::sin(k + 2 * id), q.y, q.z + slip * std::cos(id)});
                }
                const auto point = [](const int *c) { return 1 + c[0] + (columns + 1) * c[1]; };
                // The smaller number comes first, so the direction doesn't matter: face 1 runs
                // from 2 to 7, face 2 from 7 to 2, and both get 207.
                const int a = point(from), b = point(to), curve = 100 * std::min(a, b) + std::max(a, b);
                orvel_cad_edge *edge = orvel_cad_edge_new_newton1(face, curve, count, uv.data(), xyz.data());
                orvel_cad_edge_set_extremities(edge, a, b);
                orvel_cad_edge_set_uv_extremities(edge, a, b);
                orvel_cad_edge_set_uid(edge, static_cast<uint32_t>(curve));
                orvel_cad_edge_set_tag(edge, curve);
            }
        }
    return model;
}

} // namespace

TEST(dirty_models, a_sheet_of_slanted_faces_gets_good_elements)
{
    for (const char *elements : {"triangle", "quad_dominant", "full_quad"}) {
        SCOPED_TRACE(elements);
        session_on_model on(dirty_sheet);
        on.set("element_generation", elements);
        on.set("global_physical_size", "0.06");
        EXPECT_EQ(on.compute(), 0) << on.said;
        EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.01, 0.01), "");
        std::string faults;
        const mesh_facts facts = measure_mesh(on.mesh(), nullptr, faults);
        EXPECT_GT(facts.min_angle, 20);
        EXPECT_LT(facts.mean_deviation, 5.5);
    }
}
