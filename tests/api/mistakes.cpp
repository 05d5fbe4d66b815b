// Models and settings as users get them wrong: the mesher repairs them, or names what is wrong by its ids.
#include "function_edges.h"

#include <cmath>
#include <numbers>
#include <utility>

namespace
{

// ---- A drilled box, to be spoilt ----

// Faces 1 below, 2 above, 3 to 6 around, 7 the hole. Edges 5 to 8 lie around face 2, with the points 5 to 8 at their
// beginnings and the circle 14 inside; each is on a side face too: 5 on face 3, 6 on face 4.

// The plane of an edge mapped: where u and v go, and a shift.
struct uv_map {
    vec2 u{1, 0}, v{0, 1}, shift{0, 0};
};

// A part of another edge, mapped.
struct drawn_edge {
    orvel_cad_edge *old;
    uv_map map;
    double first, last;
    double slope = 1; // of the derivative, in parts of the right one

    ~drawn_edge() { orvel_cad_edge_delete(old); }
    static int at(double t, double *uv, double *duv, double *dduv, void *data)
    {
        const auto &[old, map, first, last, slope] = *static_cast<const drawn_edge *>(data);
        vec2 p[3];
        orvel_cad_edge_curve(old, first + t * (last - first), p[0].data(), p[1].data(), p[2].data());
        double *const out[3] = {uv, duv, dduv};
        for (int i = 0; i < 3; i++)
            for (int k = 0; k < 2 && out[i]; k++)
                out[i][k] =
                    std::pow(last - first, i) * (p[i].x * map.u[k] + p[i].y * map.v[k]) + (i == 0 ? map.shift[k] : 0);
        for (int k = 0; k < 2 && duv; k++)
            duv[k] *= slope;
        return 0;
    }
};

struct spoilt_model : session_on_model {
    static constexpr int most_points = 65;
    bool as_it_is; // edges are points then, and nothing is repaired
    int point_count = most_points;
    std::deque<drawn_edge> drawn;

    spoilt_model(maker make, bool raw) : session_on_model(make, {.callbacks = !raw}), as_it_is(raw)
    {
        set("process_topology", raw ? "0" : "1");
        set("global_physical_size", "0.2");
    }

    orvel_cad_face *face(int id)
    {
        orvel_cad_face *found = nullptr;
        orvel_cad_get_face(model->cad, id, &found);
        return found;
    }
    orvel_cad_edge *edge(int face_id, int id)
    {
        orvel_cad_edge *found = nullptr;
        for (int32_t i = 1, here = -1; here != id; i++) {
            EXPECT_EQ(orvel_cad_face_get_edge(face(face_id), i, &found), 0) << id;
            orvel_cad_edge_get_id(found, &here);
        }
        return found;
    }
    // Another edge on a face, after one that is there; its points in space are shifted.
    orvel_cad_edge *draw(int face_id, int id, orvel_cad_edge *like, const uv_map &map, double part = 1,
                         const vec3 &shift = {})
    {
        double tmin = 0, tmax = 0;
        orvel_cad_edge_get_range(like, &tmin, &tmax);
        drawn.emplace_back(orvel_cad_edge_new_copy(like), map, tmin, tmin + part * (tmax - tmin));
        orvel_cad_edge *made = nullptr;
        if (as_it_is) {
            vec2 uv[most_points];
            vec3 xyz[most_points];
            for (int k = 0; k < point_count; k++) {
                drawn_edge::at(k / (point_count - 1.0), uv[k].data(), nullptr, nullptr, &drawn.back());
                orvel_cad_face_surface(face(face_id), uv[k].data(), xyz[k].data(), nullptr, nullptr, nullptr, nullptr,
                                       nullptr);
                xyz[k] += shift;
            }
            made = orvel_cad_edge_new_newton1(face(face_id), id, point_count, uv[0].data(), xyz[0].data());
        } else {
            made = orvel_cad_edge_new(face(face_id), id, 0, 1, drawn_edge::at, &drawn.back());
        }
        int32_t ends[2];
        orvel_cad_edge_get_extremities(like, &ends[0], &ends[1]);
        orvel_cad_edge_set_extremities(made, ends[0], ends[1]);
        orvel_cad_edge_get_uv_extremities(like, &ends[0], &ends[1]);
        orvel_cad_edge_set_uv_extremities(made, ends[0], ends[1]);
        return made;
    }
    void redraw(int face_id, int id, const uv_map &map, double part = 1, const vec3 &shift = {})
    {
        orvel_cad_edge *old = edge(face_id, id);
        draw(face_id, id, old, map, part, shift);
        orvel_cad_edge_delete(old);
    }
    // A closed edge in parts with its id.
    void cut(int face_id, int id, int parts)
    {
        const int cuts = 50 * face_id; // the points between them
        int32_t end = 0;
        orvel_cad_edge *old = edge(face_id, id);
        orvel_cad_edge_get_extremities(old, &end, nullptr);
        for (int i = 0; i < parts; i++) {
            orvel_cad_edge *part = draw(face_id, id, old, {}, 1.0 / parts);
            orvel_cad_edge_set_extremities(part, i == 0 ? end : cuts + i, i + 1 == parts ? end : cuts + i + 1);
            const double shift = i * (drawn.back().last - drawn.back().first);
            drawn.back().first += shift, drawn.back().last += shift;
        }
        orvel_cad_edge_delete(old);
    }
};

// A surface whose derivatives are a multiple of the right ones.
template <int percent> int surface_with_derivatives(const double uv[2], double xyz[3], double du[3], double dv[3],
                                                    double duu[3], double duv[3], double dvv[3], void *data)
{
    const int status = evaluate_model_surface(uv, xyz, du, dv, duu, duv, dvv, data);
    for (double *d : {du, dv})
        for (int k = 0; k < 3 && d; k++)
            d[k] *= percent / 100.0;
    return status;
}

// A surface without second derivatives, or with Suu and Svv exchanged.
template <bool exchanged> int surface_with_wrong_bends(const double uv[2], double xyz[3], double du[3], double dv[3],
                                                       double duu[3], double duv[3], double dvv[3], void *data)
{
    for (double *d : {duu, dvv})
        std::fill_n(d, d ? 3 : 0, 0);
    return evaluate_model_surface(uv, xyz, du, dv, exchanged ? dvv : nullptr, duv, exchanged ? duu : nullptr, data);
}

// A cylinder whose u is the angle less 10,000 times the height.
int slanted_cylinder(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                     double dvv[3], void *)
{
    constexpr double slant = 1e4;
    const double a = uv[0] + slant * uv[1], x = std::cos(a), y = std::sin(a);
    const auto set = [](double *to, const vec3 &p) {
        if (to)
            std::copy_n(p.data(), 3, to);
    };
    set(xyz, {x, y, uv[1]}), set(du, {-y, x, 0}), set(dv, {-y * slant, x * slant, 1}), set(duu, {-x, -y, 0});
    set(duv, {-x * slant, -y * slant, 0}), set(dvv, {-x * slant * slant, -y * slant * slant, 0});
    return 0;
}

// A surface that stays where it is beyond one turn.
int surface_of_one_turn(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                        double dvv[3], void *data)
{
    const double within[2] = {std::clamp(uv[0], 0.0, 2 * std::numbers::pi), uv[1]};
    return evaluate_model_surface(within, xyz, du, dv, duu, duv, dvv, data);
}

// A surface without a place in the middle of the face: its function says so, or gives no number.
template <bool says_so> int surface_with_a_hole(const double uv[2], double xyz[3], double du[3], double dv[3],
                                                double duu[3], double duv[3], double dvv[3], void *data)
{
    const int status = evaluate_model_surface(uv, xyz, du, dv, duu, duv, dvv, data);
    if (std::hypot(uv[0] - 5, uv[1] - 5) > 2)
        return status;
    if (xyz && !says_so)
        xyz[0] = std::nan("");
    return says_so ? 7 : 0;
}

// Face 1 of a model with another surface and id, and every step-th of its edges.
template <orvel_cad_surface_fn surface> cad_model_ptr with_surface(cad_model_ptr model, int id, int32_t step)
{
    orvel_cad_face *old = nullptr;
    orvel_cad_get_face(model->cad, 1, &old);
    orvel_cad_face *face = orvel_cad_face_new(model->cad, id, surface, &model->surfaces[0]);
    orvel_cad_face_set_tag(face, 1);
    for (int32_t i = 1; i <= 4; i += step) {
        orvel_cad_edge *edge = nullptr;
        orvel_cad_face_get_edge(old, i, &edge);
        orvel_cad_edge_attach(orvel_cad_edge_new_copy(edge), face);
    }
    orvel_cad_face_delete(old);
    return model;
}

template <orvel_cad_surface_fn surface> cad_model_ptr square_of(orvel_context *context, const model_options &options)
{
    return with_surface<surface>(model_square(context, options), 9, 1);
}

template <orvel_cad_surface_fn surface> cad_model_ptr cylinder_of(orvel_context *context, const model_options &options)
{
    return with_surface<surface>(model_cylinder(context, options), 1, 1);
}

// Of the cylinder only the two circles are given.
template <orvel_cad_surface_fn surface>
cad_model_ptr cylinder_without_seam(orvel_context *context, const model_options &options)
{
    return with_surface<surface>(model_cylinder(context, options), 1, 2);
}

cad_model_ptr can_without_seam(orvel_context *context, const model_options &options)
{
    return with_surface<evaluate_model_surface>(model_capped_cylinder(context, options), 1, 2);
}

// ---- The table ----

int size_of_edge_3(int32_t id, double, double *size, void *)
{
    *size = id == 3 ? 1e-10 : 0.1;
    return 0;
}

struct mistake {
    const char *name;
    void (*make)(spoilt_model &);
    const char *said[2]; // with the preprocessing, and without; empty: the mesh is that of the sound model
    session_on_model::maker model = model_drilled_box;
};

constexpr double degrees = 57.29577951308232; // of a radian

const mistake mistakes[] = {
    {"the outline lacks an edge",
     [](auto &on) { orvel_cad_edge_delete(on.edge(2, 6)); },
     {"The boundary of the CAD face with id 2 is open: no other edge meets the CAD edge with id 5 at (2, 0, 1)",
      "The boundary of the CAD face with id 2 is open: no other edge meets the CAD edge with id 5 at (2, 0, 1)"}},
    {"a hole with a gap",
     [](auto &on) { on.redraw(2, 14, {}, 0.85); },
     {"The boundary of the CAD face with id 2 is open: no other edge meets the CAD edge with id 14", ""}},
    {"two curves with one id",
     [](auto &on) { orvel_cad_edge_set_id(on.edge(2, 6), 5), orvel_cad_edge_set_id(on.edge(4, 6), 5); },
     {"The CAD edges with id 5 on the CAD faces with ids 2 and 4 lie 2 apart",
      "The CAD edges with id 5 on the CAD faces with ids 2 and 4 lie 2 apart"}},
    {"a curve with two ids",
     [](auto &on) { orvel_cad_edge_set_id(on.edge(2, 6), 99); },
     {"The CAD edges with ids 6 and 99 on the CAD faces with ids 4 and 2 lie on each other",
      "The CAD edges with ids 6 and 99 on the CAD faces with ids 4 and 2 lie on each other"}},
    {"curves with the id 0",
     [](auto &on) { orvel_cad_edge_set_id(on.edge(2, 6), 0), orvel_cad_edge_set_id(on.edge(4, 6), 0); },
     {"lie on each other, but do not connect the faces: the id 0 is none, and connects nothing", ""}},
    {"an end with the id of another point",
     [](auto &on) { orvel_cad_edge_set_extremities(on.edge(2, 6), 6, 8); },
     {"The CAD edge with id 6 on the CAD face with id 2 ends 2 from the point with id 8",
      "The CAD edge with id 6 on the CAD face with id 2 ends 2 from the point with id 8"}},
    {"ends exchanged",
     [](auto &on) { orvel_cad_edge_set_extremities(on.edge(2, 6), 7, 6); },
     {"The CAD edge with id 6 on the CAD face with id 2 begins 2 from the point with id 7",
      "The CAD edge with id 6 on the CAD face with id 2 begins 2 from the point with id 7"}},
    {"an end at the wrong corner of the parameter plane",
     [](auto &on) {
         int32_t first = 0, last = 0;
         orvel_cad_edge_get_uv_extremities(on.edge(2, 6), &first, &last);
         orvel_cad_edge_set_uv_extremities(on.edge(2, 6), last, first);
     },
     {"", "In the parameter plane of the CAD face with id 2 the CAD edge with id 6 ends 2 from the other edges"}},
    {"one corner of the parameter plane for both ends of a side",
     [](auto &on) {
         int32_t first = 0;
         orvel_cad_edge_get_uv_extremities(on.edge(2, 6), &first, nullptr);
         orvel_cad_edge_set_uv_extremities(on.edge(2, 6), first, first);
         on.set("discard_input_2d_topology", "no");
     },
     {"The CAD face with id 2 cannot be meshed",
      "In the parameter plane of the CAD face with id 2 the CAD edge with id 6 ends 2 from the other edges"}},
    {"an edge twice", [](auto &on) { on.draw(2, 6, on.edge(2, 6), {}); }, {"", ""}},
    {"an edge of another face",
     [](auto &on) { on.draw(3, 7, on.edge(5, 7), {}); },
     {"The CAD edges with id 7 on the CAD faces with ids 2 and 3 lie 2 apart",
      "The CAD edges with id 7 on the CAD faces with ids 2 and 3 lie 2 apart"}},
    {"half of an edge",
     [](auto &on) { on.redraw(3, 5, {}, 0.5); },
     {"The CAD edge with id 5 on the CAD face with id 3 ends 1 from the point with id 6",
      "The CAD edge with id 5 on the CAD face with id 3 ends 1 from the point with id 6"}},
    {"u and v exchanged",
     [](auto &on) {
         on.redraw(3, 5, {{0, 1}, {1, 0}});
     },
     {"The CAD edges with id 5 on the CAD faces with ids 2 and 3 lie 1 apart",
      "The CAD edges with ids 1 and 5 cross on the CAD face with id 3 near (1, 0, 0)"}},
    {"degrees for radians",
     [](auto &on) {
         on.redraw(7, 14, {{degrees, 0}});
     },
     {"The CAD edge with id 14 runs around the CAD face with id 7",
      "The CAD edge with id 14 runs around the CAD face with id 7"}},
    {"a wall that ends too low",
     [](auto &on) {
         for (const int id : {14, 15, 15}) { // the circle and both sides of the seam
             on.redraw(7, id, {{1, 0}, {0, 0.99}});
             orvel_cad_edge_set_extremities(on.edge(7, id), 0, 0); // else one point is one, wherever it lies
         }
     },
     {"The CAD edges with id 14 on the CAD faces with ids 2 and 7 lie 0.01 apart, which is more than sewing_tolerance",
      "does not tell its extremities"}},
    {"ends without ids in the parameter plane",
     [](auto &on) { orvel_cad_edge_set_uv_extremities(on.edge(2, 5), 0, 0); },
     {"", "The CAD edge with id 5 does not tell its uv extremities"}},
    {"a hole outside its face",
     [](auto &on) {
         on.redraw(2, 14, {{1, 0}, {0, 1}, {3, 0}});
     },
     {"The CAD edges with ids 5 and 14 belong to separate loops of the CAD face with id 2",
      "The CAD edges with ids 5 and 14 belong to separate loops of the CAD face with id 2"}},
    {"an inner edge outside its face",
     [](auto &on) {
         orvel_cad_edge_set_property(on.draw(2, 99, on.edge(2, 5), {{1, 0}, {0, 1}, {0, -3}}), 1);
     },
     {"The CAD edge with id 99 lies outside the boundary of the CAD face with id 2",
      "The CAD edge with id 99 lies outside the boundary of the CAD face with id 2"}},
    {"an inner edge in a hole",
     [](auto &on) {
         orvel_cad_edge_set_property(on.draw(2, 99, on.edge(2, 14), {{0.5, 0}, {0, 0.5}, {0.5, 0.5}}), 1);
     },
     {"The CAD edge with id 99 lies outside the boundary of the CAD face with id 2",
      "The CAD edge with id 99 lies outside the boundary of the CAD face with id 2"}},
    {"a seam given once",
     [](auto &on) {
         orvel_cad_face_set_surface_periodicity(on.face(1), 1, 0, 2 * std::numbers::pi, 0);
         orvel_cad_edge_delete(on.edge(1, 3));
     },
     {"The CAD edge with id 3, or one that meets it, belongs to no loop of the CAD face with id 1",
      "The boundary of the CAD face with id 1 is open: no other edge meets the CAD edge with id 1"},
     model_cylinder},
    {"an inner edge a period away from its face",
     [](auto &on) {
         const uv_map map{.shift = {2 * std::numbers::pi, -0.4}};
         orvel_cad_edge_set_property(on.draw(7, 99, on.edge(7, 14), map, 0.5), 1);
     },
     {"The CAD edge with id 99 lies outside the boundary of the CAD face with id 7",
      "The CAD edge with id 99 lies outside the boundary of the CAD face with id 7"}},
    {"a coordinate that is no number",
     [](auto &on) {
         on.redraw(3, 5, {.shift = {std::nan(""), 0}});
     },
     {"The CAD edge with id 5 has no place on the CAD face with id 3 at t = 0, where u = nan",
      "The boundary of the CAD face with id 3 is open"}},
    {"points beside the surface",
     [](auto &on) {
         on.redraw(3, 5, {}, 1, {0, 0, 0.7});
     },
     {"", "The points of the CAD edge with id 5 lie up to 0.7 from where the CAD face with id 3 has their u and v"}},
    {"a circle of five points",
     [](auto &on) { on.point_count = 5, on.redraw(7, 14, {}); },
     {"", "The CAD edge with id 14 on the CAD face with id 7 leaves the surface by 0.146447 between its points"}},
    {"a face without edges",
     [](auto &on) {
         for (const int id : {1, 10, 5, 9})
             orvel_cad_edge_delete(on.edge(3, id));
     },
     {"The CAD face with id 3 has no edges, and its surface does not close", "The CAD face with id 3 has no edges"}},
    {"a wrong period",
     [](auto &on) { orvel_cad_face_set_surface_periodicity(on.face(7), 1, 0, 3, 0); },
     {"The surface of the CAD face with id 7 does not have the period 3 in u",
      "The surface of the CAD face with id 7 does not have the period 3 in u"}},
    {"neither a seam nor a period",
     [](auto &) {},
     {"", "The boundary of the CAD face with id 1 is open"},
     cylinder_without_seam<evaluate_model_surface>},
    {"no seam where a surface ends",
     [](auto &) {},
     {"The surface of the CAD face with id 1 closes in u, where the face has no edge",
      "The boundary of the CAD face with id 1 is open"},
     cylinder_without_seam<surface_of_one_turn>},
    {"one loop on a sphere, without its side",
     [](auto &on) {
         const double u[2] = {0, 2 * std::numbers::pi}, v[2] = {-std::numbers::pi / 2, std::numbers::pi / 2};
         orvel_cad_face_set_surface_parametric_range(on.face(1), u, v);
         for (const int id : {2, 3, 3})
             orvel_cad_edge_delete(on.edge(1, id));
         on.redraw(1, 1, {.shift = {0, 2}});
     },
     {"The CAD edge with id 1 runs around the CAD face with id 1 between two poles",
      "The boundary of the CAD face with id 1 is open"},
     model_sphere},
    {"a pole that is not said to be one",
     [](auto &on) { orvel_cad_edge_set_degenerated(on.edge(1, 2), 0); },
     {"", "The CAD edge with id 2 on the CAD face with id 1 is a single point in space"},
     model_sphere},
    {"a surface that fails inside its face",
     [](auto &) {},
     {"The surface function of the CAD face with id 9 answers 7 at u = 5 and v = 5, inside the face",
      "The surface function of the CAD face with id 9 answers 7 at u = 5 and v = 5, inside the face"},
     square_of<surface_with_a_hole<true>>},
    {"a surface that is no number inside its face",
     [](auto &) {},
     {"with id 9 answers -1, or no numbers, at u = 5 and v = 5",
      "with id 9 answers -1, or no numbers, at u = 5 and v = 5"},
     square_of<surface_with_a_hole<false>>},
    {"derivatives half as long",
     [](auto &) {},
     {"The surface function of the CAD face with id 9 gives a wrong derivative",
      "The surface function of the CAD face with id 9 gives a wrong derivative"},
     square_of<surface_with_derivatives<50>>},
    {"an edge's derivative half as long",
     [](auto &on) { on.redraw(3, 5, {}), on.drawn.back().slope = 0.5; },
     {"The function of the CAD edge with id 5 on the CAD face with id 3 gives a wrong derivative", ""}},
    {"no derivatives",
     [](auto &) {},
     {"The surface function of the CAD face with id 9 gives a wrong derivative",
      "The surface function of the CAD face with id 9 gives a wrong derivative"},
     square_of<surface_with_derivatives<0>>},
    {"no second derivatives",
     [](auto &on) { on.set("geometric_size_mode", "global"); },
     {"face with id 1 gives a wrong second derivative", "face with id 1 gives a wrong second derivative"},
     cylinder_of<surface_with_wrong_bends<false>>},
    {"second derivatives exchanged",
     [](auto &on) { on.set("geometric_size_mode", "global"); },
     {"face with id 1 gives a wrong second derivative", "face with id 1 gives a wrong second derivative"},
     cylinder_of<surface_with_wrong_bends<true>>},
    {"a period that would cut an edge into thousands of pieces",
     [](auto &on) {
         orvel_cad_face *face = nullptr;
         orvel_cad_get_face(on.model->cad, 2, &face);
         orvel_cad_face_set_surface_periodicity(face, 1, 0, 1e-5, 0);
     },
     {"is left aside: an edge is more than 1000 times as long", ""}},
    {"a size that no mesh can have",
     [](auto &on) { on.set("min_size", "1e-9r"), on.set("global_physical_size", "1e-9r"); },
     {"more than a mesh can have", "more than a mesh can have"}},
    {"such a size on one edge",
     [](auto &on) {
         on.set("physical_size_mode", "local");
         on.set("min_size", "0");
         orvel_veldra_set_sizemap_iso_cad_edge(on.session, size_of_edge_3, nullptr);
     },
     {"edge with id 3 ask for", "edge with id 3 ask for"}},
};

int answer_size(int32_t, const double *, double *size, void *)
{
    *size = 0.1;
    return 0;
}

int refuse_size(int32_t, double *, void *)
{
    return 1;
}

int refuse_count(int32_t, int32_t *, void *)
{
    return 1;
}

int refuse_geometric_size(int32_t, double *, double *, double *, double *, void *)
{
    return 1;
}

int answer_no_number(const double *, double *size, void *)
{
    *size = std::nan("");
    return 0;
}

} // namespace

TEST(mistakes, in_a_model_are_repaired_or_named)
{
    for (const mistake &m : mistakes)
        for (const bool as_it_is : {false, true}) {
            SCOPED_TRACE(std::string(m.name) + (as_it_is ? ", as it is" : ""));
            spoilt_model on(m.model, as_it_is);
            m.make(on);
            const int status = on.compute();
            const std::string said = m.said[as_it_is];
            EXPECT_NE(on.said.find(said), std::string::npos) << on.said;
            if (said.empty()) {
                EXPECT_EQ(status, 0) << on.said;
                EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.02, 1e-4), "");
            }
        }
}

// Requires points on an edge: evenly with a power of 1, else closer to its beginning.
static void require_points(orvel_dcad *dcad, orvel_cad_edge *edge, int32_t count, double power)
{
    orvel_dcad_edge_discretization *points = nullptr;
    double first = 0, last = 0;
    orvel_cad_edge_get_range(edge, &first, &last);
    orvel_dcad_get_edge_discretization(dcad, edge, &points);
    orvel_dcad_edge_discretization_set_vertex_count(points, count);
    for (int i = 0; i < count; i++)
        orvel_dcad_edge_discretization_set_vertex_coordinates(
            points, i + 1, first + std::pow(i / (count - 1.0), power) * (last - first), nullptr, nullptr);
    orvel_dcad_edge_discretization_set_property(points, 1);
}

TEST(mistakes, that_open_a_mesh_are_told_by_its_status)
{
    for (const bool imposed : {false, true}) { // the mesh has just these points then
        spoilt_model on(model_drilled_box, true);
        on.point_count = 3;
        on.redraw(7, 14, {});
        orvel_dcad *dcad = orvel_dcad_new(on.model->cad);
        if (imposed)
            require_points(dcad, on.edge(7, 14), 3, 1);
        orvel_veldra_session_delete(on.session); // it has its model already
        on.session = orvel_veldra_session_new(on.context);
        orvel_veldra_set_dcad(on.session, dcad);
        on.set("global_physical_size", "0.2");
        EXPECT_EQ(on.compute(), 1) << on.said;
        EXPECT_NE(on.said.find("leaves the surface by 0.5 between"), std::string::npos) << on.said;
        orvel_dcad_delete(dcad);
    }
}

static cad_model_ptr half_pipe(orvel_context *context, const model_options &)
{
    model_patch half{{}, {0, 0}, {std::acos(-1), 1}};
    half.surface.kind = model_surface::cylinder;
    return model_patches(context, {half}, {.samples = 4}); // arcs of five points
}

TEST(mistakes, in_the_points_of_a_lone_face_are_told_unless_its_mesh_has_just_these)
{
    for (const double power : {1, 2}) { // the mesh has others then
        session_on_model on(half_pipe);
        orvel_dcad *dcad = orvel_dcad_new(on.model->cad);
        orvel_cad_face *face = nullptr;
        orvel_cad_get_face(on.model->cad, 1, &face);
        for (const int32_t arc : {1, 3}) {
            orvel_cad_edge *edge = nullptr;
            orvel_cad_face_get_edge(face, arc, &edge);
            require_points(dcad, edge, 5, power);
        }
        orvel_veldra_session_delete(on.session); // it has its model already
        on.session = orvel_veldra_session_new(on.context);
        orvel_veldra_set_dcad(on.session, dcad);
        on.set("global_physical_size", "0.3");
        EXPECT_EQ(on.compute(), 0) << on.said;
        EXPECT_EQ(on.said.find("leaves the surface by") != std::string::npos, power != 1) << on.said;
        orvel_dcad_delete(dcad);
    }
}

// Faults that are told leave elements of about the size wanted. The ends of edges have no ids, as none are needed.
TEST(mistakes, leave_no_needles)
{
    const mistake faults[] = {
        {"a lid too wide",
         [](auto &on) {
             on.redraw(2, 2, {{1.01, 0}, {0, 1.01}});
         },
         {},
         can_without_seam},
        {"a seam with two ids",
         [](auto &on) {
             orvel_cad_face_set_surface_periodicity(on.face(1), 0, 0, 0, 0);
             orvel_cad_edge_set_id(on.edge(1, 1), 9);
         },
         {},
         model_torus},
        {"derivatives five times as long", [](auto &) {}, {}, cylinder_of<surface_with_derivatives<500>>},
    };
    for (const mistake &m : faults) {
        SCOPED_TRACE(m.name);
        spoilt_model on(m.model, false);
        m.make(on);
        int32_t faces = 0, edges = 0;
        orvel_cad_get_face_count(on.model->cad, &faces);
        for (int32_t f = 1; f <= faces; f++) {
            orvel_cad_face_get_edge_count(on.face(f), &edges);
            for (int32_t i = 1; i <= edges; i++) {
                orvel_cad_edge *edge = nullptr;
                orvel_cad_face_get_edge(on.face(f), i, &edge);
                orvel_cad_edge_set_extremities(edge, 0, 0);
                orvel_cad_edge_set_uv_extremities(edge, 0, 0);
            }
        }
        EXPECT_GE(on.compute(), 0);
        EXPECT_NE(on.said.find("CAD"), std::string::npos);
        std::string broken;
        EXPECT_GT(measure_mesh(on.mesh(), nullptr, broken).min_length, 0.04);
    }
}

TEST(mistakes, are_not_seen_in_sound_models)
{
    for (const model_case &model : all_models())
        for (const bool as_it_is : {false, true}) {
            spoilt_model on(model.make, as_it_is);
            on.set("global_physical_size", "0.1r");
            EXPECT_EQ(on.compute(), 0);
            EXPECT_EQ(on.said, "") << model.name << as_it_is;
        }
}

TEST(mistakes, are_not_seen_in_a_circle_of_parts_with_one_id)
{
    const struct {
        session_on_model::maker make;
        int face, edge, parts, other_face, other_parts;
    } cases[] = {{model_drilled_box, 2, 14, 2, 7, 1}, {model_drilled_box, 2, 14, 6, 7, 3}, {model_disc, 1, 1, 6, 1, 1}};
    for (const auto &c : cases) {
        SCOPED_TRACE(c.parts);
        spoilt_model on(c.make, false);
        on.cut(c.face, c.edge, c.parts);
        if (c.other_parts > 1)
            on.cut(c.other_face, c.edge, c.other_parts);
        EXPECT_EQ(on.compute(), 0);
        EXPECT_EQ(on.said, "");
        EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.02, 1e-4), "");
    }
}

TEST(mistakes, are_not_seen_in_slanted_parameters)
{
    session_on_model on(empty_model);
    const vec2 corners[] = {{0, 0}, {1, 0}, {-9999, 1}, {-10000, 1}};
    function_edge edges[4];
    orvel_cad_face *face = orvel_cad_face_new(on.model->cad, 1, slanted_cylinder, nullptr);
    for (int i = 0; i < 4; i++) {
        edges[i] = {corners[i], corners[(i + 1) % 4]};
        edges[i].add_to(face, i + 1, i + 1, (i + 1) % 4 + 1);
    }
    on.set("global_physical_size", "0.1");
    on.set("physical_size_mode", "global");
    on.set("geometric_size_mode", "global");
    EXPECT_EQ(on.compute(), 0);
    EXPECT_EQ(on.said, "");
    std::string faults;
    EXPECT_NEAR(measure_mesh(on.mesh(), nullptr, faults).area, 1, 0.01);
}

// The preprocessing moves it to where the face is, once it knows the period.
TEST(mistakes, are_not_seen_in_an_inner_edge_a_period_away)
{
    spoilt_model on(model_drilled_box, false);
    constexpr double period = 2 * std::numbers::pi;
    orvel_cad_face_set_surface_periodicity(on.face(7), 1, 0, period, 0);
    orvel_cad_edge *edge = on.draw(7, 99, on.edge(7, 14), {.shift = {period + 1, -0.4}}, 0.5);
    orvel_cad_edge_set_property(edge, 1);
    orvel_cad_edge_set_extremities(edge, 0, 0);
    orvel_cad_edge_set_uv_extremities(edge, 0, 0);
    EXPECT_EQ(on.compute(), 0);
    EXPECT_EQ(on.said, "");
    EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.02, 1e-4), "");
}

// Both faces name the point where they begin their circle.
TEST(mistakes, are_not_seen_in_a_circle_that_begins_at_two_points)
{
    for (const double part : {0.03, 0.07, 0.3, 0.6, 0.95}) {
        spoilt_model on(model_drilled_box, false);
        on.redraw(2, 14, {});
        drawn_edge &circle = on.drawn.back();
        const double shift = part * (circle.last - circle.first);
        circle.first += shift, circle.last += shift;
        orvel_cad_edge_set_extremities(on.edge(2, 14), 50, 50);
        EXPECT_EQ(on.compute(), 0);
        EXPECT_EQ(on.said, "") << part;
        EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.02, 1e-4), "") << part;
    }
}

// What counts for nothing, or not as it was meant.
TEST(mistakes, in_settings_are_told)
{
    session_on_model on(model_box);
    orvel_veldra_set_sizemap_iso_cad_face(on.session, answer_size, nullptr);
    EXPECT_EQ(on.compute(), 0);
    EXPECT_NE(on.said.find("physical_size_mode at \"local\""), std::string::npos) << on.said;
    on.said.clear();
    on.set("physical_size_mode", "local");
    on.set("min_size", "0.2");
    EXPECT_EQ(on.compute(), 0);
    EXPECT_NE(on.said.find("smaller than min_size, 0.2"), std::string::npos) << on.said;
    on.said.clear();
    on.set("min_size", "0.01");
    EXPECT_EQ(on.compute(), 0);
    EXPECT_EQ(on.said, "");
    on.set("process_2d_topology", "no");
    (void)on.compute();
    EXPECT_NE(on.said.find("discard_input_2d_topology must be off, too"), std::string::npos) << on.said;
    on.said.clear();
    orvel_cad_face *face = nullptr;
    orvel_cad_edge *edge = nullptr;
    int32_t corners[2] = {0, 0};
    ASSERT_EQ(orvel_cad_get_face(on.model->cad, 1, &face) + orvel_cad_face_get_edge(face, 1, &edge), 0);
    ASSERT_EQ(orvel_cad_edge_get_uv_extremities(edge, &corners[0], &corners[1]), 0);
    ASSERT_EQ(orvel_cad_edge_set_uv_extremities(edge, 0, 0), 0);
    on.set("discard_input_2d_topology", "no");
    (void)on.compute();
    EXPECT_NE(on.said.find("need their ids as corners of the parameter plane"), std::string::npos) << on.said;
    ASSERT_EQ(orvel_cad_edge_set_uv_extremities(edge, corners[0], corners[1]), 0);
    on.said.clear();
    on.set("use_kordo", "no");
    const int32_t opposite[2] = {1, 2};
    orvel_cad_add_face_multiple_periodicity_with_transformation_function(on.model->cad, opposite, 1, opposite + 1, 1,
                                                                         nullptr, nullptr);
    EXPECT_EQ(on.compute(), 0);
    EXPECT_NE(on.said.find("periodicities between groups of faces or edges count only with"), std::string::npos);
    on.said.clear();

    const auto one_layer = [](int32_t, int32_t *count, double *size, double *height, double *growth, void *) {
        *count = 1, *size = 0.1, *height = 0.05, *growth = 1;
        return 0;
    };
    on.set_sizes(sizemap::layers, one_layer);
    EXPECT_EQ(on.compute(), 0);
    EXPECT_NE(on.said.find("boundary layers count only with"), std::string::npos) << on.said;
    on.said.clear();

    EXPECT_EQ(orvel_veldra_set_param(on.session, "max_sise", "1"), -1);
    EXPECT_EQ(orvel_veldra_set_param(on.session, "physical_size_mode", "1"), -1);
    EXPECT_EQ(orvel_veldra_set_param(on.session, "element_generation", "quads"), 0);
    EXPECT_EQ(orvel_veldra_set_param(on.session, "sewing_tolerance", "small"), -1);
    for (const char *said :
         {"There is no option max_sise\n", "The option physical_size_mode cannot be \"1\": it stays as it is. Sizes",
          "The option element_generation cannot be \"quads\": it stays as it is. Tri",
          "The option sewing_tolerance cannot be \"small\": it stays as it is. Edges closer"})
        EXPECT_NE(on.said.find(said), std::string::npos) << on.said;
}

// What is left out, or not done at all.
TEST(mistakes, in_sizes_and_options_are_told)
{
    using options = std::vector<std::pair<const char *, const char *>>;
    const struct {
        options set;
        void (*prepare)(session_on_model &);
        int status;
        const char *said;
    } cases[] = {
        {{{"geometric_size_mode", "global"}, {"global_physical_size", "0.05"}},
         nullptr,
         0,
         "global_physical_size counts only with the option physical_size_mode at \"global\""},
        {{{"gradation", "0.5"}}, nullptr, 0, "gradation counts only from 1 on"},
        {{{"min_size", "0.1r"}, {"max_size", "0.05r"}}, nullptr, 0, "minimum size is more than maximum size"},
        {{{"force_max_size", "yes"}, {"max_size", "0.2"}, {"min_size", "0.18"}, {"global_physical_size", "0.1"}},
         nullptr,
         0,
         "(global_physical_size 0.1, min_size 0.18)"},
        {{{"min_size", "0.1r"}, {"max_size", "1e-9r"}}, nullptr, -1, "more than a mesh can have"},
        {{{"debug", "yes"}, {"debug_directory", "/no/such/directory"}},
         nullptr,
         -1,
         "debug_directory /no/such/directory"},
        {{{"physical_size_mode", "local"}},
         [](session_on_model &on) { on.set_sizes(sizemap::at_points, refuse_size); },
         0,
         "a size function failed or gave no number"},
        {{{"physical_size_mode", "local"}},
         [](session_on_model &on) { on.set_sizes(sizemap::on_face_tags, refuse_size); },
         0,
         "a size function failed or gave no number"},
        {{{"physical_size_mode", "local"}},
         [](session_on_model &on) { on.set_sizes(sizemap::point_counts, refuse_count); },
         0,
         "a size function failed or gave no number"},
        {{{"physical_size_mode", "local"}, {"use_kordo", "no"}},
         [](session_on_model &on) { on.set_sizes(sizemap::point_counts, refuse_count); },
         0,
         "a size function failed or gave no number"},
        {{{"physical_size_mode", "local"}},
         [](session_on_model &on) { on.set_sizes(sizemap::in_space, answer_no_number); },
         0,
         "a size function failed or gave no number"},
        {{{"geometric_size_mode", "local"}},
         [](session_on_model &on) { on.set_sizes(sizemap::by_curvature_on_faces, refuse_geometric_size); },
         0,
         "a size function failed or gave no number"},
    };
    for (const auto &c : cases) {
        session_on_model on(model_drilled_box);
        for (const auto &[option, value] : c.set)
            on.set(option, value);
        if (c.prepare)
            c.prepare(on);
        testing::internal::CaptureStdout();
        EXPECT_EQ(on.compute(), c.status);
        (void)testing::internal::GetCapturedStdout();
        EXPECT_NE(on.said.find(c.said), std::string::npos) << c.said << '\n' << on.said;
    }
}

TEST(mistakes, in_a_map_for_an_update_leave_the_mesh)
{
    session_on_model on(model_box);
    orvel_sizemap *old = nullptr, *now = nullptr;
    on.set("updatable_meshing_mode", "yes");
    for (const char *size : {"0.2", "0.1", "0.2"}) {
        on.set("global_physical_size", size);
        ASSERT_EQ(on.compute(), 0);
        if (old) {
            EXPECT_EQ(orvel_veldra_update_sizemap(on.session, old), -1);
            EXPECT_NE(on.said.find("belongs to another mesh"), std::string::npos) << on.said;
            EXPECT_GT(on.vertex_count(), 0);
        }
        ASSERT_EQ(orvel_veldra_get_sizemap(on.session, &old), 0);
    }
    ASSERT_EQ(orvel_veldra_get_sizemap(on.session, &now), 0);
    for (orvel_sizemap *map : {old, now}) // both of this mesh
        EXPECT_EQ(orvel_veldra_update_sizemap(on.session, map), 0);
    EXPECT_EQ(orvel_veldra_update_mesh(on.session, 0), 0);
    double size = 1;
    EXPECT_EQ(orvel_veldra_get_vertex_size_iso(on.session, on.vertex_count(), &size), 0);
    EXPECT_EQ(orvel_veldra_get_vertex_size_iso(on.session, on.vertex_count() + 1, &size), -1);
}

TEST(updates, take_metrics_where_no_size_mode_was_set)
{
    session_on_model on(model_box);
    const auto flat = [](const double *, double *metric, void *) {
        const double sizes[6] = {1 / 0.04, 0, 1 / 0.0025, 0, 0, 1 / 0.04}; // finer along y
        std::copy_n(sizes, 6, metric);
        return 0;
    };
    on.set("metric", "anisotropic");
    on.set("updatable_meshing_mode", "yes");
    on.set("global_physical_size", "0.2");
    ASSERT_EQ(on.compute(), 0);
    const int before = on.vertex_count();
    ASSERT_EQ(orvel_veldra_update_sizemap(on.session, on.new_sizemap(sizemap::metric_in_space, flat)), 0);
    ASSERT_EQ(orvel_veldra_update_mesh(on.session, 0), 0);
    EXPECT_EQ(on.said, "");
    EXPECT_GT(on.vertex_count(), 2 * before);
}

TEST(mistakes, in_numbers_of_points_are_told)
{
    constexpr double turn = 2 * 3.141592653589793;
    const auto disc_of_two_edges = [](orvel_context *context, const model_options &) {
        return model_plane(context, {{{{0, 0}, {0, turn / 2}, 1}, {{0, 0}, {turn / 2, turn}, 1}}});
    };
    const auto hole_of_two_edges = [](orvel_context *context, const model_options &) {
        return model_plane(context, {polygon({{-3, -3}, {3, -3}, {3, 3}, {-3, 3}}),
                                     {{{0, 0}, {turn, turn / 2}, 1}, {{0, 0}, {turn / 2, 0}, 1}}});
    };
    const struct {
        session_on_model::maker make;
        int status;
        const char *told;
    } cases[] = {
        {model_disc, 1, "The boundary of the CAD face with id 1 encloses nothing"},
        {disc_of_two_edges, 1, "The CAD edges with ids 1 and 2 enclose nothing on the CAD face with id 1"},
        {hole_of_two_edges, 0, "the points required on the CAD edge with id 5 keep it from being repaired"},
    };
    for (const auto &[make, status, told] : cases) {
        session_on_model on(make);
        on.set("physical_size_mode", "local");
        on.set_sizes(sizemap::point_counts, [](int32_t, int32_t *count, void *) {
            *count = 2;
            return 0;
        });
        EXPECT_EQ(on.compute(), status);
        EXPECT_NE(on.said.find(told), std::string::npos) << on.said;
    }
}

// The preprocessing numbers faces and edges anew; a program knows its own numbers alone.
TEST(mistakes, are_told_by_the_ids_of_the_program)
{
    constexpr int raised = 1000;
    const auto no_height = [](int32_t id, int32_t *count, double *size, double *height, double *growth, void *) {
        *count = id == raised + 6, *size = 0.1, *height = 0, *growth = 1;
        return 0;
    };
    const auto odd_numbers = [](int32_t id, int32_t *points, void *) { return *points = 4 + (id == raised + 5), 0; };
    for (const char *said : {"The surface of the face", "Wrong boundary layers", "The pure quadrilateral"}) {
        session_on_model on(model_drilled_box, {.callbacks = true});
        for (int32_t f = 1; f <= 7; f++) {
            orvel_cad_face *face = nullptr;
            orvel_cad_edge *edge = nullptr;
            ASSERT_EQ(orvel_cad_get_face(on.model->cad, f, &face), 0);
            ASSERT_EQ(orvel_cad_face_set_id(face, raised + f), 0);
            ASSERT_EQ(orvel_cad_face_reset_original_id(face) + orvel_cad_face_add_original_id(face, raised + f), 0);
            for (int32_t e = 1, id = 0; orvel_cad_face_get_edge(face, e, &edge) == 0; e++) {
                ASSERT_EQ(orvel_cad_edge_get_id(edge, &id), 0);
                id += raised;
                ASSERT_EQ(orvel_cad_edge_set_id(edge, id), 0);
                ASSERT_EQ(orvel_cad_edge_reset_original_id(edge) + orvel_cad_edge_add_original_id(edge, id), 0);
            }
        }
        on.set("physical_size_mode", "local");
        on.set("max_size", "0.2");
        if (said[4] == 's')
            on.model->surfaces[1].is_missing = [](const vec2 &uv) { return std::hypot(uv.x - 1.7, uv.y - 1.7) < 0.1; };
        else if (said[0] == 'W')
            on.set("structured_boundary_layers", "yes"), on.set_sizes(sizemap::layers, no_height);
        else
            on.set("element_generation", "full_quad"), on.set_sizes(sizemap::point_counts, odd_numbers);
        EXPECT_GE(on.compute(), 0);
        EXPECT_NE(on.said.find(said), std::string::npos) << on.said;
        for (const char *id : {"id ", "Id "})
            for (size_t at = on.said.find(id); at != std::string::npos; at = on.said.find(id, at + 1))
                EXPECT_GT(std::atoi(on.said.c_str() + at + 3), raised) << on.said;
    }
}
