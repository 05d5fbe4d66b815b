// Every model is made of faces in a parameter plane, whose edges are segments and arcs; points, curves and corners of
// the parameter plane get their ids from the maker, as a CAD system's translator would do it.
#include "support/models.h"

#include <array>
#include <cmath>

static constexpr double pi = 3.141592653589793;

// Gives the point and derivatives of a model_curve for t from 0 to 1, leaving out the outputs that
// are null.
static int curve_callback(double t, double uv[2], double duv[2], double dduv[2], void *data)
{
    const model_curve &c = *static_cast<const model_curve *>(data);
    const vec2 p = c.at(t);
    if (uv)
        uv[0] = p.x, uv[1] = p.y;
    const double turn = c.b.y - c.b.x;
    // On an arc p - a is the radius vector, so the first derivative is that vector turned by 90
    // degrees, times the angle swept. `turn` keeps its sign, so clockwise arcs need no case of
    // their own.
    const vec2 first = c.radius == 0 ? c.b - c.a : turn * vec2{c.a.y - p.y, p.x - c.a.x};
    const vec2 second = c.radius == 0 ? vec2{} : -turn * turn * (p - c.a);
    if (duv)
        duv[0] = first.x, duv[1] = first.y;
    if (dduv)
        dduv[0] = second.x, dduv[1] = second.y;
    return 0;
}

namespace
{

// Builds one model step by step. add_face makes a face current, and the edges added afterwards
// belong to it; done() fills in the expected facts and gives the model away, so the maker is of no
// use after that.
struct maker {
    cad_model_ptr model = std::make_unique<cad_model>();
    model_options options;
    // The face that add_edge and on_surface work on; add_face replaces it, and a model may set it
    // back to an earlier face.
    orvel_cad_face *face = nullptr;
    // Last corner id given out. It runs on through the faces of a model, which keeps the ids
    // unique within each face; code that numbers corners itself must move it on.
    int last_uv_id = 0;

    maker(orvel_context *context, const model_options &o, const char *name) : options(o)
    {
        model->name = name;
        model->cad = orvel_cad_new(context);
        orvel_cad_set_thread_safety(model->cad, 1);
    }

    // Scales about the origin first, so the offset is not scaled.
    vec3 place(const vec3 &p) const { return options.scale * p + options.offset; }

    void add_face(model_surface s, int orientation = 1)
    {
        // Lengths are scaled where the parameters are lengths' own: planes by their axes, the rest by radii and z.
        s.o = place(s.o);
        // The parameter rectangles stay as they are at any scale. With scale 2 the square still
        // runs from 0 to 10, but its axes are twice as long and it measures 20. Angles are left
        // alone, so a sphere or torus changes by its radii only.
        if (s.kind == model_surface::plane || s.kind == model_surface::wave)
            s.x *= options.scale, s.y *= options.scale;
        else if (s.kind == model_surface::cylinder || s.kind == model_surface::cone)
            s.z *= options.scale;
        s.r *= options.scale, s.R *= options.scale;
        // The CAD face is given the address of this stored copy as callback data, so the copy must
        // stay in place while more faces are added.
        model->surfaces.push_back(s);
        // Faces are numbered from 1 in the order they are added. The periodicities and the drilled
        // box name their faces by these numbers.
        const int id = static_cast<int>(model->surfaces.size());
        face = orvel_cad_face_new(model->cad, id, evaluate_model_surface, &model->surfaces.back());
        orvel_cad_face_set_uid(face, static_cast<uint32_t>(id));
        orvel_cad_face_set_orientation(face, orientation);
        orvel_cad_face_set_tag(face, id);
    }

    // An edge of the current face along curve `id`, from point p0 to p1, whose ends are the corners q0 and q1 of the
    // parameter plane (unique in the face). `use` is its direction in the loops of the face.
    orvel_cad_edge *add_edge(int id, model_curve curve, int p0, int p1, int q0, int q1, int use = 1)
    {
        int32_t face_id = 0;
        orvel_cad_face_get_id(face, &face_id);
        // With `reversed`, the edges of faces 2, 4 and so on run against their curves. Curve,
        // points and corners are swapped together and the orientation changes sign, so the loop of
        // the face remains the same.
        const int direction = options.reversed && face_id % 2 == 0 ? -1 : 1;
        if (direction < 0) {
            // A segment is reversed by its ends, but an arc by its angles, since `a` is its
            // centre.
            if (curve.radius == 0)
                std::swap(curve.a, curve.b);
            else
                std::swap(curve.b.x, curve.b.y);
            std::swap(p0, p1), std::swap(q0, q1);
        }
        // As with the surfaces, the callback receives the address of the stored curve and not that
        // of the argument.
        model->curves.push_back(curve);
        model_curve &c = model->curves.back();
        orvel_cad_edge *edge =
            options.callbacks ? orvel_cad_edge_new(face, id, 0, 1, curve_callback, &c) : sampled(id, c);
        orvel_cad_edge_set_extremities(edge, p0, p1);
        orvel_cad_edge_set_uv_extremities(edge, q0, q1);
        orvel_cad_edge_set_uid(edge, static_cast<uint32_t>(id));
        orvel_cad_edge_set_tag(edge, id);
        orvel_cad_edge_set_orientation(edge, use * direction);
        // Tells how the edge runs against the curve as the caller gave it: -1 where the swap above
        // took place.
        if (options.coorientation)
            orvel_cad_edge_set_coorientation(edge, direction);
        return edge;
    }

    // Asks the CAD face itself, so scale and offset are already in the answer.
    vec3 on_surface(const vec2 &uv)
    {
        vec3 p;
        orvel_cad_face_surface(face, uv.data(), p.data(), nullptr, nullptr, nullptr, nullptr, nullptr);
        return p;
    }

    // Gives the edge as a polyline in uv and xyz instead of a callback.
    orvel_cad_edge *sampled(int id, const model_curve &c)
    {
        const vec3 start = on_surface(c.at(0)), end = on_surface(c.at(1));
        // An edge counts as straight when its quarter point lies at a quarter of the chord, and
        // then one segment is enough. A full circle fails this, as its chord has no length but its
        // quarter point is elsewhere.
        const bool straight = length(on_surface(c.at(0.25)) - (0.75 * start + 0.25 * end)) < 1e-12 * options.scale;
        const double turn =
            c.radius == 0 ? std::max(std::abs(c.b.x - c.a.x), std::abs(c.b.y - c.a.y)) : std::abs(c.b.y - c.b.x);
        // `samples` is for a full turn of 2 pi, so 100 gives a half circle 50 segments. A bent
        // edge gets no fewer than 4, however short it is.
        const int n = straight ? 1 : std::max(4, static_cast<int>(std::ceil(options.samples * turn / (2 * pi))));
        std::vector<double> uv, xyz;
        for (int i = 0; i <= n; i++) {
            // The last point of a full circle is evaluated at t = 0, because the rounded cosine
            // and sine of 2 pi need not equal those of 0. The polyline then closes bit by bit.
            const bool closes = i == n && c.radius != 0 && std::abs(turn - 2 * pi) < 1e-12;
            const vec2 q = c.at(closes ? 0 : static_cast<double>(i) / n);
            const vec3 p = on_surface(q);
            uv.insert(uv.end(), {q.x, q.y});
            xyz.insert(xyz.end(), {p.x, p.y, p.z});
        }
        return orvel_cad_edge_new_newton1(face, id, n + 1, uv.data(), xyz.data());
    }

    void degenerate(orvel_cad_edge *edge) { orvel_cad_edge_set_degenerated(edge, 1); }

    // A rectangle of the parameter plane, counter-clockwise from its lower left corner, sides on curves `ids` between
    // points `points` with directions; corner ids follow those of the model. Answers the sides.
    std::array<orvel_cad_edge *, 4> add_rectangle(const vec2 &low, const vec2 &high, const int (&ids)[4],
                                                  const int (&points)[4], const int (&directions)[4] = {1, 1, 1, 1})
    {
        std::array<orvel_cad_edge *, 4> sides;
        const vec2 corner[4] = {low, {high.x, low.y}, high, {low.x, high.y}};
        // Each rectangle takes four new corner ids, even where two corners are the same point of
        // the model, as on a seam.
        const int first = last_uv_id + 1;
        last_uv_id += 4;
        for (int k = 0; k < 4; k++) {
            const int next = (k + 1) % 4;
            // A side with direction -1 is stored from the next corner back to this one and used
            // backwards, so the loop still runs counter-clockwise. A curve that bounds two sides
            // can thus run the same way in both.
            sides[k] =
                directions[k] > 0
                    ? add_edge(ids[k], {corner[k], corner[next]}, points[k], points[next], first + k, first + next, 1)
                    : add_edge(ids[k], {corner[next], corner[k]}, points[next], points[k], first + next, first + k, -1);
        }
        return sides;
    }

    // A full circle of the parameter plane, closed at angle 0.
    void add_circle(int id, const vec2 &centre, double radius, int point, int direction = 1)
    {
        // The circle starts and ends at one point, so both ends carry the same corner id.
        // Direction -1 makes it run clockwise, as the models here do for holes.
        const int corner = ++last_uv_id;
        add_edge(id, {centre, direction > 0 ? vec2{0, 2 * pi} : vec2{2 * pi, 0}, radius}, point, point, corner, corner);
    }

    // Area and extent are given for scale 1 and scaled here, the area by the square. With scale 2
    // the square's 100 becomes 400.
    cad_model_ptr done(double area, int euler, bool closed, const vec3 &extent)
    {
        model->area = area * options.scale * options.scale;
        model->euler = euler;
        model->closed = closed;
        model->diagonal = length(extent) * options.scale;
        return std::move(model);
    }
};

} // namespace

cad_model_ptr model_square(orvel_context *context, const model_options &options)
{
    maker m(context, options, "square");
    m.add_face({});
    m.add_rectangle({0, 0}, {10, 10}, {1, 2, 3, 4}, {1, 2, 3, 4});
    return m.done(100, 1, false, {10, 10, 0});
}

// An outer square, a square hole and an island in the hole, each loop counter-clockwise. The area
// is 100 - 16 + 1 = 85; the ring adds 0 to the Euler characteristic and the island 1.
cad_model_ptr model_holes(orvel_context *context, const model_options &options)
{
    maker m(context, options, "holes");
    m.add_face({});
    m.add_rectangle({0, 0}, {10, 10}, {1, 2, 3, 4}, {1, 2, 3, 4});
    m.add_rectangle({3, 3}, {7, 7}, {5, 6, 7, 8}, {5, 6, 7, 8});
    m.add_rectangle({4.5, 4.5}, {5.5, 5.5}, {9, 10, 11, 12}, {9, 10, 11, 12});
    return m.done(100 - 16 + 1, 0 + 1, false, {10, 10, 0});
}

cad_model_ptr model_disc(orvel_context *context, const model_options &options)
{
    maker m(context, options, "disc");
    m.add_face({});
    m.add_circle(1, {0, 0}, 1, 1);
    return m.done(pi, 1, false, {2, 2, 0});
}

// The inner circle runs clockwise. The area is pi (4 - 1), and a ring has Euler characteristic 0.
cad_model_ptr model_ring(orvel_context *context, const model_options &options)
{
    maker m(context, options, "ring");
    m.add_face({});
    m.add_circle(1, {0, 0}, 2, 1);
    m.add_circle(2, {0, 0}, 1, 2, -1);
    return m.done(3 * pi, 0, false, {4, 4, 0});
}

// The side of a cylinder or cone: circles 1 (below, at point 1) and 2 (above, at point 2), seam 3.
static void add_side(maker &m, const model_surface &surface, double height)
{
    m.add_face(surface);
    // The seam appears twice, going up at u = 2 pi and down at u = 0, where -1 makes it the same
    // upward curve. The -1 on the upper circle lets it run with u like the lower one.
    m.add_rectangle({0, 0}, {2 * pi, height}, {1, 3, 2, 3}, {1, 1, 2, 2}, {1, 1, -1, -1});
}

cad_model_ptr model_cylinder(orvel_context *context, const model_options &options)
{
    maker m(context, options, "cylinder");
    add_side(m, {model_surface::cylinder}, 2);
    return m.done(4 * pi, 0, false, {2, 2, 2});
}

cad_model_ptr model_capped_cylinder(orvel_context *context, const model_options &options)
{
    maker m(context, options, "capped cylinder");
    add_side(m, {model_surface::cylinder}, 2);
    // The y axis is turned over so that x cross y points down, out of the solid.
    m.add_face({model_surface::plane, {0, 0, 0}, {1, 0, 0}, {0, -1, 0}, {0, 0, -1}});
    // In that mirrored plane the angle has to go backwards for the circle to run in space as it
    // does on the side.
    m.add_edge(1, {{0, 0}, {0, -2 * pi}, 1}, 1, 1, m.last_uv_id + 1, m.last_uv_id + 1);
    m.last_uv_id++;
    m.add_face({model_surface::plane, {0, 0, 2}});
    m.add_circle(2, {0, 0}, 1, 2);
    return m.done(6 * pi, 2, true, {2, 2, 2});
}

cad_model_ptr model_cylinders(orvel_context *context, int n, const model_options &options)
{
    constexpr double distance = 3;
    maker m(context, options, "cylinders");
    // The cylinders stand in rows of ceil(sqrt(n)). For n = 5 that is 3 in the first row and 2 in
    // the second, giving a width of 3 * 2 + 2 = 8 and a depth of 3 + 2 = 5.
    const int row = static_cast<int>(std::ceil(std::sqrt(n)));
    for (int i = 0; i < n; i++) {
        const vec3 foot{distance * (i % row), distance * (i / row), 0}, top = foot + vec3{0, 0, 2};
        // Each cylinder uses three curves and two points, so the third one has curves 7 to 9 and
        // points 5 and 6.
        const int e = 3 * i, p = 2 * i; // edges and points of those before
        m.add_face({model_surface::cylinder, foot});
        m.add_rectangle({0, 0}, {2 * pi, 2}, {e + 1, e + 3, e + 2, e + 3}, {p + 1, p + 1, p + 2, p + 2}, {1, 1, 1, -1});
        m.add_face({model_surface::plane, foot, {1, 0, 0}, {0, -1, 0}, {0, 0, -1}});
        m.add_edge(e + 1, {{0, 0}, {0, -2 * pi}, 1}, p + 1, p + 1, m.last_uv_id + 1, m.last_uv_id + 1);
        m.last_uv_id++;
        m.add_face({model_surface::plane, top});
        m.add_circle(e + 2, {0, 0}, 1, p + 2);
    }
    const double width = distance * (row - 1) + 2;
    return m.done(6 * pi * n, 2 * n, true, {width, distance * ((n - 1) / row) + 2, 2});
}

cad_model_ptr model_cone(orvel_context *context, const model_options &options)
{
    maker m(context, options, "cone");
    model_surface side{model_surface::cone};
    side.height = 2;
    m.add_face(side);
    // The upper side of the rectangle is the apex, a single point in space, so its edge is
    // degenerated. The area is pi times the slant height, which is sqrt(1 + 4).
    m.degenerate(m.add_rectangle({0, 0}, {2 * pi, 2}, {1, 3, 2, 3}, {1, 1, 2, 2}, {1, 1, 1, -1})[2]);
    return m.done(pi * std::sqrt(5.0), 1, false, {2, 2, 2});
}

cad_model_ptr model_sphere(orvel_context *context, const model_options &options)
{
    maker m(context, options, "sphere");
    m.add_face({model_surface::sphere});
    // The lower and upper sides lie at the latitudes -pi / 2 and pi / 2 and shrink to the poles;
    // only the seam has a length.
    const auto sides = m.add_rectangle({0, -pi / 2}, {2 * pi, pi / 2}, {1, 3, 2, 3}, {1, 1, 2, 2}, {1, 1, 1, -1});
    m.degenerate(sides[0]);
    m.degenerate(sides[2]);
    return m.done(4 * pi, 2, true, {2, 2, 2});
}

cad_model_ptr model_sphere_patch(orvel_context *context, const model_options &options)
{
    maker m(context, options, "sphere patch");
    m.add_face({model_surface::sphere});
    m.add_rectangle({0, -0.5}, {1, 1}, {1, 2, 3, 4}, {1, 2, 3, 4});
    // The area is the integral of cos v from -0.5 to 1 over a width of 1, about 1.32.
    return m.done(std::sin(1) + std::sin(0.5), 1, false, {0.7, 0.9, 1.4});
}

cad_model_ptr model_torus(orvel_context *context, const model_options &options)
{
    maker m(context, options, "torus");
    m.add_face({model_surface::torus});
    // Both pairs of opposite sides are one curve each, and all four corners are point 1. The area
    // is 4 pi^2 R r with R = 3 and r = 1.
    m.add_rectangle({0, 0}, {2 * pi, 2 * pi}, {1, 2, 1, 2}, {1, 1, 1, 1}, {1, 1, -1, -1});
    return m.done(12 * pi * pi, 0, true, {8, 8, 2});
}

// Faces of the unit box: points 1 to 4 below and 5 to 8 above, counter-clockwise from the origin; curves 1 to 4 below,
// 5 to 8 above, 9 to 12 upright. Every normal points outwards.
static void add_box(maker &m, const vec3 &size)
{
    const double a = size.x, b = size.y, c = size.z;
    // The bottom has its axes exchanged so that its normal points down. Its loop then visits 1, 4,
    // 3, 2, against curves 4, 3, 2 and 1, hence four times -1.
    m.add_face({model_surface::plane, {0, 0, 0}, {0, 1, 0}, {1, 0, 0}});
    m.add_rectangle({0, 0}, {b, a}, {4, 3, 2, 1}, {1, 4, 3, 2}, {-1, -1, -1, -1});
    m.add_face({model_surface::plane, {0, 0, c}});
    m.add_rectangle({0, 0}, {a, b}, {5, 6, 7, 8}, {5, 6, 7, 8});
    m.add_face({model_surface::plane, {0, 0, 0}, {1, 0, 0}, {0, 0, 1}});
    m.add_rectangle({0, 0}, {a, c}, {1, 10, 5, 9}, {1, 2, 6, 5}, {1, 1, -1, -1});
    m.add_face({model_surface::plane, {a, 0, 0}, {0, 1, 0}, {0, 0, 1}});
    m.add_rectangle({0, 0}, {b, c}, {2, 11, 6, 10}, {2, 3, 7, 6}, {1, 1, -1, -1});
    m.add_face({model_surface::plane, {a, b, 0}, {-1, 0, 0}, {0, 0, 1}});
    m.add_rectangle({0, 0}, {a, c}, {3, 12, 7, 11}, {3, 4, 8, 7}, {1, 1, -1, -1});
    m.add_face({model_surface::plane, {0, b, 0}, {0, -1, 0}, {0, 0, 1}});
    m.add_rectangle({0, 0}, {b, c}, {4, 9, 8, 12}, {4, 1, 5, 8}, {1, 1, -1, -1});
}

cad_model_ptr model_box(orvel_context *context, const model_options &options)
{
    maker m(context, options, "box");
    add_box(m, {1, 1, 1});
    return m.done(6, 2, true, {1, 1, 1});
}

cad_model_ptr model_periodic_box(orvel_context *context, const model_options &options)
{
    maker m(context, options, "periodic box");
    add_box(m, {1, 1, 1});
    orvel_cad *cad = m.model->cad;
    // One face pair a direction, with the curves and points of the first face and their images; all curves of a pair
    // run the same way but those that the box turns round.
    const struct {
        // Faces 3 and 5 show the orientation: curve 1 runs from point 1 to 2, which moved across
        // the box is 4 to 3, while curve 3 runs from 3 to 4. So that pair has -1.
        int face[2];
        int edge[4][3]; // of side 1, of side 2, orientation
    } pairs[3] = {
        {{1, 2}, {{1, 5, 1}, {2, 6, 1}, {3, 7, 1}, {4, 8, 1}}},
        {{3, 5}, {{1, 3, -1}, {5, 7, -1}, {9, 12, 1}, {10, 11, 1}}},
        {{6, 4}, {{4, 2, -1}, {8, 6, -1}, {9, 10, 1}, {12, 11, 1}}},
    };
    // End points by curve id; the empty first entry lets the ids from 1 serve as indices.
    const int ends[13][2] = {{},     {1, 2}, {2, 3}, {3, 4}, {4, 1}, {5, 6}, {6, 7},
                             {7, 8}, {8, 5}, {1, 5}, {2, 6}, {3, 7}, {4, 8}};
    for (const auto &pair : pairs) {
        orvel_cad_add_face_periodicity(cad, pair.face[0], pair.face[1]);
        for (const auto &edge : pair.edge) {
            orvel_cad_add_edge_periodicity(cad, pair.face[0], edge[0], pair.face[1], edge[1], edge[2]);
            // With orientation -1 the ends are matched crosswise: point 1 of curve 1 gets the
            // second end of curve 3, which is point 4.
            for (int k = 0; k < 2; k++)
                orvel_cad_add_point_periodicity(cad, edge[0], ends[edge[0]][k], edge[1],
                                                ends[edge[1]][edge[2] > 0 ? k : 1 - k]);
        }
    }
    return m.done(6, 2, true, {1, 1, 1});
}

cad_model_ptr model_drilled_box(orvel_context *context, const model_options &options)
{
    maker m(context, options, "drilled box");
    add_box(m, {2, 2, 1});
    for (int end = 0; end < 2; end++) { // the circles of the hole, below on face 1 and above on face 2
        // Face 1 has its axes exchanged, so an angle starting at pi / 2 and going backwards there
        // is one starting at 0 and going forwards in space. Both circles then begin where the hole
        // has its seam, at u = 0.
        const vec2 angles = end == 0 ? vec2{pi / 2, pi / 2 - 2 * pi} : vec2{0, 2 * pi};
        const int corner = ++m.last_uv_id;
        // Makes the bottom or top current again, as add_box left the last side current.
        orvel_cad_get_face(m.model->cad, end + 1, &m.face);
        m.add_edge(13 + end, {{1, 1}, angles, 0.5}, 9 + end, 9 + end, corner, corner);
    }
    model_surface hole{model_surface::cylinder, {1, 1, 0}};
    hole.r = 0.5;
    // The normal of the cylinder points away from its axis and so into the material; -1 turns it
    // into the hole and thus out of the solid.
    m.add_face(hole, -1);
    m.add_rectangle({0, 0}, {2 * pi, 1}, {13, 15, 14, 15}, {9, 9, 10, 10}, {1, 1, -1, -1});
    // The box has 16; two discs of pi / 4 are taken away and the wall of the hole, 2 pi * 0.5 * 1
    // = pi, is added. A solid with a hole through it has Euler characteristic 0.
    return m.done(16 - 2 * pi * 0.25 + pi, 0, true, {2, 2, 1});
}

cad_model_ptr model_tee(orvel_context *context, const model_options &options)
{
    maker m(context, options, "tee");
    m.add_face({});
    m.add_rectangle({0, 0}, {2, 2}, {1, 2, 3, 4}, {1, 2, 3, 4});
    const int q = m.last_uv_id;
    m.last_uv_id += 2;
    // This edge lies inside the square and is no part of its outline. Face 2 stands on the same
    // curve 5, so sides there belong to more than two elements, which is why `manifold` is
    // cleared.
    orvel_cad_edge *inner = m.add_edge(5, {{0.5, 1}, {1.5, 1}}, 5, 6, q + 1, q + 2);
    orvel_cad_edge_set_property(inner, 1);
    m.add_face({model_surface::plane, {0.5, 1, 0}, {1, 0, 0}, {0, 0, 1}});
    m.add_rectangle({0, 0}, {1, 1}, {5, 6, 7, 8}, {5, 6, 7, 8});
    m.model->manifold = false;
    // The area is 4 + 1. Two discs that share a segment have Euler characteristic 1 + 1 - 1 = 1.
    return m.done(5, 1, false, {2, 2, 1});
}

cad_model_ptr model_sheets(orvel_context *context, const model_options &options)
{
    maker m(context, options, "sheets");
    m.add_face({});
    m.add_rectangle({0, 0}, {1, 1}, {1, 2, 3, 4}, {1, 2, 3, 4});
    const int q = m.last_uv_id;
    m.last_uv_id += 2;
    orvel_cad_edge_set_property(m.add_edge(8, {{0.3, 0.5}, {0.7, 0.5}}, 7, 8, q + 1, q + 2), 1);
    // The x axis runs backwards from x = 2, so this sheet faces the other way from the first. Both
    // loops therefore run along the shared curve 2 in the same direction, from point 2 to point 3.
    m.add_face({model_surface::plane, {2, 0, 0}, {-1, 0, 0}, {0, 1, 0}});
    m.add_rectangle({0, 0}, {1, 1}, {5, 2, 6, 7}, {5, 2, 3, 6});
    const int r = m.last_uv_id;
    m.last_uv_id += 2;
    // Two half circles, both clockwise, make one round hole with two corners.
    m.add_edge(9, {{0.5, 0.5}, {2 * pi, pi}, 0.2}, 9, 10, r + 1, r + 2);
    m.add_edge(10, {{0.5, 0.5}, {pi, 0}, 0.2}, 10, 9, r + 2, r + 1);
    // The hole takes away pi * 0.2^2 = 0.04 pi. The Euler characteristic is 1 for the first sheet,
    // 0 for the one with the hole, less 1 for the shared side.
    return m.done(2 - 0.04 * pi, 0, false, {2, 1, 0});
}

// A helix of radius 1 that rises by 0.1 for each radian, before scale and offset. `data` is the
// model_options and is only read.
static int helix(double t, double xyz[3], double dxyz[3], double ddxyz[3], void *data)
{
    const model_options &o = *static_cast<const model_options *>(data);
    const double c = o.scale * std::cos(t), s = o.scale * std::sin(t);
    if (xyz)
        xyz[0] = c + o.offset.x, xyz[1] = s + o.offset.y, xyz[2] = 0.1 * o.scale * t + o.offset.z;
    if (dxyz)
        dxyz[0] = -s, dxyz[1] = c, dxyz[2] = 0.1 * o.scale;
    if (ddxyz)
        ddxyz[0] = -c, ddxyz[1] = -s, ddxyz[2] = 0;
    return 0;
}

cad_model_ptr model_wire(orvel_context *context, const model_options &options)
{
    maker m(context, options, "wire");
    // Two full turns with `samples` segments each. The parameter ends at 4 pi, so the height is
    // 0.4 pi, as in the extent below.
    const int n = 2 * options.samples;
    std::vector<double> xyz(3 * (n + 1));
    for (int i = 0; i <= n; i++)
        helix(4 * pi * i / n, &xyz[3 * i], nullptr, nullptr, const_cast<model_options *>(&options));
    orvel_cad_wire *wire = orvel_cad_wire_new_newton1(m.model->cad, 1, n + 1, xyz.data());
    orvel_cad_wire_set_extremities(wire, 1, 2);
    orvel_cad_wire_set_uid(wire, 1);
    orvel_cad_wire_set_tag(wire, 1);
    return m.done(0, 1, false, {2, 2, 0.4 * pi});
}

cad_model_ptr model_embedded_point(orvel_context *context, const model_options &options)
{
    maker m(context, options, "embedded point");
    m.add_face({});
    m.add_rectangle({0, 0}, {10, 10}, {1, 2, 3, 4}, {1, 2, 3, 4});
    const double uv[2] = {3.3, 6.1};
    // The point is tied to the face by its uv alone and touches no edge of the square.
    orvel_cad_point *point = orvel_cad_point_new(m.face, 5, uv);
    orvel_cad_point_set_tag(point, 5);
    return m.done(100, 1, false, {10, 10, 0});
}

cad_model_ptr model_sector(orvel_context *context, const model_options &options)
{
    // Points 1 to 3 below (axis, start, end of the arc) and 4 to 6 above; curves 1 start side, 2 arc, 3 end side below,
    // 4 to 6 above, 7 to 9 upright at the points 1 to 3. The sides are faces 4 (start) and 5 (end).
    maker m(context, options, "sector");
    const double a = pi / 3, c = std::cos(a), s = std::sin(a);
    for (int top = 0; top < 2; top++) {
        const int p = 3 * top;
        // Both ends use the same axes, so the lower one needs orientation -1 to face downwards.
        m.add_face({model_surface::plane, {0, 0, top ? 1.0 : 0.0}}, top ? 1 : -1);
        const int q = m.last_uv_id;
        m.last_uv_id += 3;
        m.add_edge(1 + p, {{0, 0}, {1, 0}}, 1 + p, 2 + p, q + 1, q + 2);
        m.add_edge(2 + p, {{0, 0}, {0, a}, 1}, 2 + p, 3 + p, q + 2, q + 3);
        // Curve 3 runs from the axis outwards like curve 1, so that turning by 60 degrees takes
        // one onto the other. The loop needs it the other way, hence -1.
        m.add_edge(3 + p, {{0, 0}, {c, s}}, 1 + p, 3 + p, q + 1, q + 3, -1);
    }
    m.add_face({model_surface::cylinder});
    m.add_rectangle({0, 0}, {a, 1}, {2, 9, 5, 8}, {2, 3, 6, 5}, {1, 1, -1, -1});
    m.add_face({model_surface::plane, {0, 0, 0}, {1, 0, 0}, {0, 0, 1}});
    m.add_rectangle({0, 0}, {1, 1}, {1, 8, 4, 7}, {1, 2, 5, 4}, {1, 1, -1, -1});
    // Here x cross z points into the sector, unlike on face 4, so the orientation is reversed.
    m.add_face({model_surface::plane, {0, 0, 0}, {c, s, 0}, {0, 0, 1}}, -1);
    m.add_rectangle({0, 0}, {1, 1}, {3, 9, 6, 7}, {1, 3, 6, 4}, {1, 1, -1, -1});
    orvel_cad *cad = m.model->cad;
    orvel_cad_add_face_periodicity(cad, 4, 5);
    // Each row has a curve of face 4, its image on face 5, and two pairs of points. Curve 7 lies
    // on the axis, which the turn leaves in place, so it and its points are their own images.
    const int pairs[4][6] = {{1, 3, 1, 1, 2, 3}, {8, 9, 2, 3, 5, 6}, {4, 6, 4, 4, 5, 6}, {7, 7, 1, 1, 4, 4}};
    for (const auto &pair : pairs) {
        orvel_cad_add_edge_periodicity(cad, 4, pair[0], 5, pair[1], 1);
        orvel_cad_add_point_periodicity(cad, pair[0], pair[2], pair[1], pair[3]);
        orvel_cad_add_point_periodicity(cad, pair[0], pair[4], pair[1], pair[5]);
    }
    return m.done(2 * a / 2 + a + 2, 2, true, {1, s, 1});
}

cad_model_ptr model_plate(orvel_context *context, int holes, const model_options &options)
{
    maker m(context, options, "plate");
    // The plate is the smallest square of unit cells that holds the holes. For 5 holes it is 3 x
    // 3, with area 9 - 5 pi / 16 and Euler characteristic 1 - 5 = -4. With no holes it would have
    // no size.
    const int columns = static_cast<int>(std::ceil(std::sqrt(holes)));
    m.add_face({});
    m.add_rectangle({0, 0}, {1.0 * columns, 1.0 * columns}, {1, 2, 3, 4}, {1, 2, 3, 4});
    for (int i = 0; i < holes; i++)
        m.add_circle(5 + i, {i % columns + 0.5, i / columns + 0.5}, 0.25, 5 + i, -1);
    return m.done(columns * columns - holes * pi / 16, 1 - holes, false, {1.0 * columns, 1.0 * columns, 0});
}

// Point (i, j) of the grid is 1 + i + j (n + 1); the curves along x come first, then those along y.
static void add_tiles(maker &m, int nx, int ny)
{
    // For nx = 5 and ny = 1 the points are 1 to 6 below and 7 to 12 above, the curves along x 1 to
    // 10 and those along y 11 to 16.
    const auto point = [nx](int i, int j) { return 1 + i + j * (nx + 1); };
    const auto along_x = [nx](int i, int j) { return 1 + i + j * nx; };
    const auto along_y = [nx, ny](int i, int j) { return 1 + nx * (ny + 1) + i + j * (nx + 1); };
    for (int j = 0; j < ny; j++)
        for (int i = 0; i < nx; i++) {
            m.add_face({model_surface::plane, {1.0 * i, 1.0 * j, 0}});
            // The upper and left sides are used backwards, so all curves run towards larger x or y
            // and neighbouring tiles share them by id.
            m.add_rectangle({0, 0}, {1, 1}, {along_x(i, j), along_y(i + 1, j), along_x(i, j + 1), along_y(i, j)},
                            {point(i, j), point(i + 1, j), point(i + 1, j + 1), point(i, j + 1)}, {1, 1, -1, -1});
        }
}

cad_model_ptr model_tiles(orvel_context *context, int n, const model_options &options)
{
    maker m(context, options, "tiles");
    add_tiles(m, n, n);
    return m.done(n * n, 1, false, {1.0 * n, 1.0 * n, 0});
}

constexpr double wave_height = 0.1;

// Sums the area element at the midpoints of n x n cells. `uneven` plays no part, since the speed
// of the parameters does not change the area.
static double wave_area()
{
    constexpr int n = 1000;
    double area = 0;
    for (int i = 0; i < n; i++)
        for (int j = 0; j < n; j++)
            area += std::hypot(1, 2 * pi * wave_height * std::sin(2 * pi * (i + 0.5) / n),
                               pi * wave_height * std::cos(pi * (j + 0.5) / n)) /
                    (n * n);
    return area;
}

cad_model_ptr model_waves(orvel_context *context, const model_options &options)
{
    maker m(context, options, "waves");
    for (int i = 0; i < 2; i++) {
        // The second sheet starts where the first ends. They fit because the height depends on
        // cos(2 pi p), which is the same at p = 1 and p = 0.
        model_surface sheet{model_surface::wave, {1.0 * i, 0, 0}};
        sheet.r = wave_height;
        // Only the second sheet is uneven, so the shared curve 2 has the same shape on both sides
        // but different parameters along it.
        sheet.uneven = 0.7 * i;
        m.add_face(sheet);
        if (i == 0)
            m.add_rectangle({0, 0}, {1, 1}, {1, 2, 3, 4}, {1, 2, 5, 4}, {1, 1, -1, -1});
        else
            m.add_rectangle({0, 0}, {1, 1}, {5, 6, 7, 2}, {2, 3, 6, 5}, {1, 1, -1, -1});
    }
    // The cosine spans -1 to 1 and the sine 0 to 1, so the height covers three times wave_height.
    return m.done(2 * wave_area(), 1, false, {2, 1, 3 * wave_height});
}

// `cuts` holds the coordinates at which each axis is divided, in ascending order and at least two.
// Cell (i, j) of a side becomes a face of its own.
cad_model_ptr model_cut_box(orvel_context *context, const std::vector<double> (&cuts)[3], const model_options &options)
{
    maker m(context, options, "cut box");
    int n[3];
    vec3 extent;
    for (int axis = 0; axis < 3; axis++) {
        n[axis] = static_cast<int>(cuts[axis].size()) - 1;
        extent[axis] = cuts[axis].back() - cuts[axis].front();
    }
    // Curves run along an axis from a point of the grid.
    const auto point = [&](const int(&at)[3]) { return 1 + at[0] + (n[0] + 1) * (at[1] + (n[1] + 1) * at[2]); };
    // Three ids are set aside for each grid point, one for each axis: point 1 has 3, 4 and 5,
    // point 2 has 6, 7 and 8. Ids are unique but have gaps.
    const auto curve = [&](const int(&at)[3], int axis) { return 3 * point(at) + axis; };
    const auto place = [&](const int(&at)[3], int axis) { return cuts[axis][static_cast<size_t>(at[axis])]; };
    for (int normal = 0; normal < 3; normal++)
        for (int far = 0; far < 2; far++) {
            // For the upper side (normal 2, far) this gives u = 0 and v = 1, and x cross y points
            // up. The near side takes them in the other order, so its normal points down.
            const int u = (normal + (far ? 1 : 2)) % 3, v = (normal + (far ? 2 : 1)) % 3; // u x v points outwards
            for (int i = 0; i < n[u]; i++)
                for (int j = 0; j < n[v]; j++) {
                    int corners[4][3];
                    for (int k = 0; k < 4; k++) {
                        // Corners 1 and 2 are one step further in u, and 2 and 3 in v, which makes
                        // the loop counter-clockwise.
                        corners[k][normal] = far * n[normal];
                        corners[k][u] = i + (k == 1 || k == 2);
                        corners[k][v] = j + (k >= 2);
                    }
                    model_surface plane;
                    plane.o = {place(corners[0], 0), place(corners[0], 1), place(corners[0], 2)};
                    plane.x = plane.y = {};
                    plane.x[u] = plane.y[v] = 1;
                    m.add_face(plane);
                    // The curves are named by their lower grid point: those of sides 3 and 4 begin
                    // at corners 3 and 0, against the loop, so they get -1.
                    m.add_rectangle(
                        {0, 0},
                        {place(corners[2], u) - place(corners[0], u), place(corners[2], v) - place(corners[0], v)},
                        {curve(corners[0], u), curve(corners[1], v), curve(corners[3], u), curve(corners[0], v)},
                        {point(corners[0]), point(corners[1]), point(corners[2]), point(corners[3])}, {1, 1, -1, -1});
                }
        }
    return m.done(2 * (extent.x * extent.y + extent.y * extent.z + extent.z * extent.x), 2, true, extent);
}

cad_model_ptr model_staves(orvel_context *context, int n, const model_options &options)
{
    maker m(context, options, "staves");
    for (int i = 0; i < n; i++) {
        // The last stave joins the first again. For n = 3 and i = 2 the right side is curve 3 * 0
        // + 3 = 3, which is the left side of stave 0.
        const int next = (i + 1) % n;
        m.add_face({model_surface::cylinder});
        m.add_rectangle({2 * pi * i / n, 0}, {2 * pi * (i + 1) / n, 2}, {3 * i + 1, 3 * next + 3, 3 * i + 2, 3 * i + 3},
                        {2 * i + 1, 2 * next + 1, 2 * next + 2, 2 * i + 2}, {1, 1, 1, -1});
    }
    return m.done(4 * pi, 0, false, {2, 2, 2});
}

cad_model_ptr model_divided_box(orvel_context *context, int nx, int ny, int nz, const model_options &options)
{
    std::vector<double> cuts[3];
    const int counts[3] = {nx, ny, nz};
    for (int axis = 0; axis < 3; axis++)
        for (int i = 0; i <= counts[axis]; i++)
            cuts[axis].push_back(i);
    return model_cut_box(context, cuts, options);
}

cad_model_ptr model_crossed(orvel_context *context, const model_options &options)
{
    maker m(context, options, "crossed");
    add_tiles(m, 5, 1);
    m.add_face({model_surface::plane, {5, 0, 0}});
    // The corners are out of order on purpose of the shape: two upright sides are joined by both
    // diagonals, so the outline crosses itself in the middle of the cell.
    const vec2 corners[4] = {{0, 0}, {0, 1}, {1, 0}, {1, 1}};
    // Curve 16 is the right side of the fifth tile and runs from point 6 to point 12. The other
    // ids start above 100, clear of those the tiles use.
    const int curves[4] = {16, 101, 102, 103}, points[4] = {6, 12, 101, 102}; // it begins with a side of the last tile
    const int q = m.last_uv_id + 1;
    m.last_uv_id += 4;
    for (int k = 0; k < 4; k++) {
        const int next = (k + 1) % 4;
        m.add_edge(curves[k], {corners[k], corners[next]}, points[k], points[next], q + k, q + next);
    }
    // The area counts the five tiles only.
    return m.done(5, 1, false, {6, 1, 0});
}

cad_model_ptr model_patches(orvel_context *context, const std::vector<model_patch> &patches,
                            const model_options &options)
{
    maker m(context, options, "patches");
    int first = 1;
    for (const model_patch &patch : patches) {
        m.add_face(patch.surface);
        const int ids[4] = {first, first + 1, first + 2, first + 3};
        // A patch has four curves and four points of its own under the same numbers, so patches
        // share nothing and each adds 1 to the Euler characteristic.
        m.add_rectangle(patch.low, patch.high, ids, ids);
        first += 4;
    }
    return m.done(0, static_cast<int>(patches.size()), false, {}); // the area is nobody's business
}

// The last segment leads back to the first corner. Counter-clockwise corners give a loop that adds
// area in model_plane, clockwise ones a loop that takes it away.
model_loop polygon(const std::vector<vec2> &corners)
{
    model_loop loop;
    for (size_t i = 0; i < corners.size(); i++)
        loop.push_back({corners[i], corners[(i + 1) % corners.size()]});
    return loop;
}

cad_model_ptr model_plane(orvel_context *context, const std::vector<model_loop> &loops, const model_options &options)
{
    maker m(context, options, "plane");
    m.add_face({});
    double area = 0;
    vec2 low{INFINITY, INFINITY}, high = -1 * low;
    int first = 1;
    for (const model_loop &loop : loops) {
        const int count = static_cast<int>(loop.size());
        for (int i = 0; i < count; i++) {
            const model_curve &c = loop[static_cast<size_t>(i)];
            // Curve and start point have the same number, and the last curve returns to the first
            // point. Loops of 4 and 3 curves get 1 to 4 and 5 to 7, with curve 7 going from 7 to
            // 5.
            const int a = first + i, b = first + (i + 1) % count;
            m.add_edge(a, c, a, b, a, b);
            const vec2 p = c.at(0), q = c.at(1);
            // Half the cross product of the ends, summed round a loop, is the signed area of its
            // chords.
            area += 0.5 * (p.x * q.y - p.y * q.x);
            if (c.radius != 0) { // between the chord and the arc
                const double turn = c.b.y - c.b.x;
                // Signed like the turn. For a unit half circle it is (pi - 0) / 2; for a full one,
                // whose chord adds nothing, it is pi.
                area += 0.5 * c.radius * c.radius * (turn - std::sin(turn));
            }
            // The bounds come from 17 points of each curve, so an arc may reach slightly beyond
            // them between two points.
            for (int k = 0; k <= 16; k++) {
                const vec2 at = c.at(k / 16.0);
                low = {std::min(low.x, at.x), std::min(low.y, at.y)};
                high = {std::max(high.x, at.x), std::max(high.y, at.y)};
            }
        }
        first += count;
    }
    // Holds for one outer loop with the others as holes in it: one loop gives 1, two give 0.
    return m.done(area, 2 - static_cast<int>(loops.size()), false, {high.x - low.x, high.y - low.y, 0});
}

// `hole` is the angle from the upper pole to the rim. At pi / 2 the area is 2 pi, that of half a
// sphere. Only the lower side shrinks to a pole.
cad_model_ptr model_open_sphere(orvel_context *context, double hole, const model_options &options)
{
    maker m(context, options, "open sphere");
    m.add_face({model_surface::sphere});
    m.degenerate(m.add_rectangle({0, -pi / 2}, {2 * pi, pi / 2 - hole}, {1, 3, 2, 3}, {1, 1, 2, 2}, {1, 1, 1, -1})[0]);
    return m.done(2 * pi * (1 + std::cos(hole)), 1, false, {2, 2, 2});
}

cad_model_ptr model_twins(orvel_context *context, model_surface::kind_t kind, const model_options &options)
{
    // The sides of the parameter rectangle from its lower left corner, all directed along u or v.
    struct rectangle {
        vec2 low, high;
        int curves[4], points[4]; // points at the corners
        bool degenerated[4] = {false, false, false, false};
        double area;
        int euler;
    };
    // Indexed by `kind`, so the entries must stay in the order of the enumerators. The first, for
    // a plane, holds a patch of a sphere instead.
    const rectangle shapes[] = {
        {{0, -0.5}, {1, 1}, {1, 2, 3, 4}, {1, 2, 3, 4}, {}, std::sin(1) + std::sin(0.5), 1}, // of a sphere
        {{0, 0}, {2 * pi, 2}, {1, 3, 2, 3}, {1, 1, 2, 2}, {}, 4 * pi, 0},
        {{0, 0}, {2 * pi, 2}, {1, 3, 2, 3}, {1, 1, 2, 2}, {false, false, true, false}, pi * std::sqrt(5.0), 1},
        {{0, -pi / 2}, {2 * pi, pi / 2}, {1, 3, 2, 3}, {1, 1, 2, 2}, {true, false, true, false}, 4 * pi, 2},
        {{0, 0}, {2 * pi, 2 * pi}, {1, 2, 1, 2}, {1, 1, 1, 1}, {}, 12 * pi * pi, 0},
        {{0, 0}, {1, 1}, {1, 2, 3, 4}, {1, 2, 3, 4}, {}, wave_area(), 1},
    };
    const rectangle &r = shapes[kind];
    maker m(context, options, "twins");
    for (int twin = 0; twin < 2; twin++) {
        model_surface surface{kind == model_surface::plane ? model_surface::sphere : kind,
                              {twin * twin_distance, 0, 0}};
        surface.R = 3;
        surface.height = 2;
        if (kind == model_surface::wave) {
            surface.r = wave_height;
            surface.uneven = 0.7 * twin;
        }
        m.add_face(surface);
        // The second twin has ids 10 above those of the first, so curve 3 is paired with 13; this
        // works while a shape uses fewer than 10.
        const int first = 10 * twin, q = m.last_uv_id + 1;
        m.last_uv_id += 4;
        const vec2 corner[4] = {r.low, {r.high.x, r.low.y}, r.high, {r.low.x, r.high.y}};
        for (int i = 0; i < 4; i++) {
            // The second twin starts with its last side, in the order 3, 0, 1, 2, so matching
            // edges stand at different places in the two faces.
            const int k = (i + 3 * twin) % 4, next = (k + 1) % 4;
            // Sides 2 and 3 are turned round, so the four run towards larger u or v. For k = 3 the
            // edge goes from corner 0 to corner 3 and is used with -1.
            const int a = k < 2 ? k : next, b = k < 2 ? next : k;
            orvel_cad_edge *edge = m.add_edge(first + r.curves[k], {corner[a], corner[b]}, first + r.points[a],
                                              first + r.points[b], q + a, q + b, k < 2 ? 1 : -1);
            if (r.degenerated[k])
                m.degenerate(edge);
            // The pairs are declared while the second twin is made, as only then do both edges
            // exist. The second is a shifted copy of the first, so the orientation is 1.
            if (twin == 0)
                continue;
            orvel_cad_add_edge_periodicity(m.model->cad, 1, r.curves[k], 2, first + r.curves[k], 1);
            for (const int end : {a, b})
                orvel_cad_add_point_periodicity(m.model->cad, r.curves[k], r.points[end], first + r.curves[k],
                                                first + r.points[end]);
        }
    }
    orvel_cad_add_face_periodicity(m.model->cad, 1, 2);
    return m.done(2 * r.area, 2 * r.euler, kind == model_surface::sphere || kind == model_surface::torus,
                  {twin_distance + 2, 2, 2});
}

// The list is built at the first call and lives until the program ends, so the reference may be
// kept.
const std::vector<model_case> &all_models()
{
    static const std::vector<model_case> models = {
        {"square", model_square},
        {"holes", model_holes},
        {"disc", model_disc},
        {"ring", model_ring},
        {"cylinder", model_cylinder},
        {"capped_cylinder", model_capped_cylinder},
        {"cone", model_cone},
        {"sphere", model_sphere},
        {"sphere_patch", model_sphere_patch},
        {"torus", model_torus},
        {"box", model_box},
        {"periodic_box", model_periodic_box},
        {"drilled_box", model_drilled_box},
        {"tee", model_tee},
        {"wire", model_wire},
        {"embedded_point", model_embedded_point},
        {"sector", model_sector},
    };
    return models;
}
