// CAD models by formula. A family says where the surfaces lie and which curves bound them; the model finds out what
// they share, hands everything over in one of the ways that programs have, and knows what any mesh of it must show.
#pragma once

#include "foundation/vec.h"
#include "orvel_veldra.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <deque>
#include <functional>
#include <random>
#include <set>
#include <string>
#include <vector>

constexpr double pi = 3.14159265358979323846;

// ---- Numbers ----

// A number with its derivatives by u and v, so that one formula gives a surface with all that is asked of it.
struct jet {
    double f = 0, u = 0, v = 0, uu = 0, uv = 0, vv = 0;

    jet(double value = 0) : f(value) {}
    jet(double f_, double u_, double v_, double uu_ = 0, double uv_ = 0, double vv_ = 0)
        : f(f_), u(u_), v(v_), uu(uu_), uv(uv_), vv(vv_)
    {
    }
};
inline jet operator+(const jet &a, const jet &b)
{
    return {a.f + b.f, a.u + b.u, a.v + b.v, a.uu + b.uu, a.uv + b.uv, a.vv + b.vv};
}
inline jet operator*(const jet &a, const jet &b)
{
    return {a.f * b.f,
            a.u * b.f + a.f * b.u,
            a.v * b.f + a.f * b.v,
            a.uu * b.f + 2 * a.u * b.u + a.f * b.uu,
            a.uv * b.f + a.u * b.v + a.v * b.u + a.f * b.uv,
            a.vv * b.f + 2 * a.v * b.v + a.f * b.vv};
}
inline jet operator-(const jet &a, const jet &b)
{
    return a + jet(-1) * b;
}
inline jet chain(const jet &a, double f, double d, double dd) // a function of a, by its value and derivatives there
{
    return {f, d * a.u, d * a.v, dd * a.u * a.u + d * a.uu, dd * a.u * a.v + d * a.uv, dd * a.v * a.v + d * a.vv};
}
inline jet sin(const jet &a)
{
    return chain(a, std::sin(a.f), std::cos(a.f), -std::sin(a.f));
}
inline jet cos(const jet &a)
{
    return chain(a, std::cos(a.f), -std::sin(a.f), -std::cos(a.f));
}

struct dice {
    std::mt19937_64 bits;

    double between(double a, double b) { return a + (b - a) * static_cast<double>(bits() >> 11) * 0x1p-53; }
    double evenly(double a, double b) { return a * std::pow(b / a, between(0, 1)); } // over the powers between
    int one_of(int n) { return static_cast<int>(between(0, n)); }
    bool chance(double p) { return between(0, 1) < p; }
};

// ---- Curves in a parameter plane, and surfaces ----

struct place {
    jet u, v;
};
struct spot {
    jet x, y, z;

    vec3 part(double jet::*which) const { return {x.*which, y.*which, z.*which}; }
};
using curve = std::function<place(const jet &t)>; // t from 0 to 1
using loop = std::vector<curve>;

inline curve line(double u0, double v0, double u1, double v1)
{
    return [=](const jet &t) { return place{u0 + (u1 - u0) * t, v0 + (v1 - v0) * t}; };
}
inline curve arc(double u, double v, double radius, double from, double to)
{
    return [=](const jet &t) {
        const jet angle = from + (to - from) * t;
        return place{u + radius * cos(angle), v + radius * sin(angle)};
    };
}
inline curve backwards(const curve &c)
{
    return [c](const jet &t) { return c(1 - t); };
}

// Loops run counter-clockwise; with the face outside they are holes.
inline loop circle(double x, double y, double radius, double start = 0)
{
    return {arc(x, y, radius, start, start + 2 * pi)};
}
inline loop polygon(const std::vector<vec3> &corners)
{
    loop sides;
    for (size_t i = 0; i < corners.size(); i++) {
        const vec3 &a = corners[i], &b = corners[(i + 1) % corners.size()];
        sides.push_back(line(a.x, a.y, b.x, b.y));
    }
    return sides;
}
inline loop rectangle(double x0, double y0, double x1, double y1)
{
    return polygon({{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}});
}
inline loop hole(const loop &outline)
{
    loop sides;
    for (const curve &c : outline)
        sides.insert(sides.begin(), backwards(c));
    return sides;
}

struct surface {
    std::function<spot(const jet &u, const jet &v)> at;
    double periods[2] = {0, 0};
    double v_low = -INFINITY, v_high = INFINITY; // where it ends, as a sphere does at its poles
};

inline surface plane(const vec3 &o, const vec3 &x, const vec3 &y)
{
    return {[=](const jet &u, const jet &v) {
        return spot{o.x + x.x * u + y.x * v, o.y + x.y * u + y.y * v, o.z + x.z * u + y.z * v};
    }};
}
inline surface level(double z)
{
    return plane({0, 0, z}, {1, 0, 0}, {0, 1, 0});
}
// v runs along the profile (r, z), and u around the axis z.
inline surface turned(const curve &profile, double v_low = 0, double v_high = 1, double v_period = 0)
{
    const auto at = [profile](const jet &u, const jet &v) {
        const place p = profile(v);
        return spot{p.u * cos(u), p.u * sin(u), p.v};
    };
    return {at, {2 * pi, v_period}, v_low, v_high};
}
inline surface cylinder(double r)
{
    return turned(line(r, 0, r, 1), -INFINITY, INFINITY);
}
inline surface sphere(double r)
{
    return turned(arc(0, 0, r, 0, 1), -pi / 2, pi / 2);
} // longitude and latitude
inline surface torus(double big, double small)
{
    return turned(arc(big, 0, small, 0, 1), -INFINITY, INFINITY, 2 * pi);
}
inline surface drawn(const curve &outline) // u runs along the outline (x, y), and v is the height
{
    return {[outline](const jet &u, const jet &v) {
        const place p = outline(u);
        return spot{p.u, p.v, v};
    }};
}
inline surface moved(surface s, const vec3 &shift)
{
    s.at = [at = s.at, shift](const jet &u, const jet &v) {
        const spot p = at(u, v);
        return spot{p.x + shift.x, p.y + shift.y, p.z + shift.z};
    };
    return s;
}

// ---- Models ----

struct placement { // from the coordinates of the formulas to those of the CAD
    double unit = 1;
    vec3 axes[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, origin;

    vec3 turn(const vec3 &a) const { return a.x * axes[0] + a.y * axes[1] + a.z * axes[2]; }
    vec3 out(const vec3 &a) const { return origin + unit * turn(a); }
    vec3 in(const vec3 &a) const
    {
        const vec3 d = 1 / unit * (a - origin);
        return {dot(d, axes[0]), dot(d, axes[1]), dot(d, axes[2])};
    }
};

struct moments { // integrals over a face: of 1, of its unit normal n, and of x n
    double area = 0, flux = 0;
    vec3 normal;

    void add(double weight, const vec3 &x, const vec3 &n)
    {
        area += weight * length(n);
        flux += weight * dot(x, n);
        normal = normal + weight * n;
    }
};

struct shared_curve {
    static constexpr int steps = 48;
    int ends[2];
    vec3 at[steps + 1];
    double length;
    bool is_pole;
    int uses = 0;  // elements at its sides; 0 for a wire
    int seams = 0; // faces that have it on both sides

    double loss(double size) const // the part of its length that sides of this size cut off, at worst
    {
        const int sides = std::max(ends[0] == ends[1] ? 3 : 1, static_cast<int>(0.7 * length / size));
        double made = 0;
        for (int i = 0; i < sides && sides < steps; i++)
            made += ::length(at[(i + 1) * steps / sides] - at[i * steps / sides]);
        return sides < steps ? std::clamp(1 - made / length, 0.0, 0.1) : 0; // no side goes round more than a quarter
    }
};

struct side { // one use of a curve by a face
    curve at;
    int id, corners[2], ends[2]; // in the face's plane, and in space
    bool is_inner, is_along;     // along: it runs as the first use of its curve does
};

struct face {
    surface shape;
    int loops;
    bool looks_back; // its elements look against Su x Sv
    std::vector<side> sides;
    std::vector<place> corners;
};

struct manner {     // how a model is handed over
    int points = 0; // of a bent edge; from 1000 on of every one; 0: edges are functions
    bool curves3d = false, ids = true, directions = true, seams = true, tags = true, reversed = false;
    bool away = false;   // edges lie periods away from each other, where no seams are drawn
    bool uneven = false; // parameters are stretched, shifted and exchanged
    bool hairs = false;  // as readers of CAD files do: short edges, called degenerated, close gaps at corners

    std::string text() const
    {
        const std::pair<bool, const char *> flags[] = {
            {curves3d, " curves3d"}, {!ids, " no-ids"},   {!directions, " no-directions"},
            {!seams, " no-seams"},   {!tags, " no-tags"}, {reversed, " reversed"},
            {away, " away"},         {uneven, " uneven"}, {hairs, " hairs"}};
        std::string all = points ? "points=" + std::to_string(points) : "functions";
        for (const auto &[is_set, name] : flags)
            all += is_set ? name : "";
        return all;
    }
};

struct model {
    placement where;
    manner how;
    std::deque<face> faces;           // with the ids and tags 1, 2, 3 ...
    std::vector<shared_curve> curves; // likewise
    struct period {
        int32_t first, second;
        vec3 shift, given;
    };
    std::deque<period> periods;

    // A face between closed loops, which have it to their left: the outline, then the holes. That of a periodic surface
    // is complete, with seams and poles: what programs leave out is left out when the model is handed over.
    int add(const surface &shape, const std::vector<loop> &loops, bool looks_back = false)
    {
        faces.push_back({shape, static_cast<int>(loops.size()), looks_back, {}, {}});
        for (const loop &l : loops)
            for (const curve &c : l)
                attach(faces.back(), c, false);
        return static_cast<int>(faces.size());
    }
    int patch(const surface &shape, double u0, double v0, double u1, double v1)
    {
        return add(shape, {rectangle(u0, v0, u1, v1)});
    }
    void add_inner(int id, const curve &c) { attach(faces[id - 1], c, true); }
    void add_wire(const std::function<spot(const jet &t)> &at)
    {
        bool is_along;
        wires.push_back(number_of_curve([&](double t) { return at(t).part(&jet::f); }, is_along));
    }

    // Solids that look outwards. A prism stands on its outline; where others touch it, it lacks its top.
    void prism(const std::vector<loop> &outline, double low, double high, bool has_top = true)
    {
        add(level(low), outline, true);
        if (has_top)
            add(level(high), outline);
        for (const loop &l : outline)
            for (const curve &c : l) {
                surface wall = drawn(c);
                wall.periods[0] = l.size() == 1;
                patch(wall, 0, low, 1, high);
            }
    }
    // A turned part has a profile (r, z) that goes upwards outside.
    void turn(const loop &profile, double start)
    {
        for (const curve &c : profile) {
            const place a = c(0), b = c(1);
            const double inner = std::min(a.u.f, b.u.f), outer = std::max(a.u.f, b.u.f);
            const bool is_ring = outer - inner + std::fabs(a.v.f - b.v.f) < 1e-9,
                       is_flat = std::fabs(a.v.f - b.v.f) + std::fabs(a.v.f - c(0.5).v.f) < 1e-9;
            if (!is_flat)
                patch(is_ring ? turned(c, -INFINITY, INFINITY, 1) : turned(c), start, 0, start + 2 * pi, 1);
            else if (inner > 0)
                add(level(a.v.f), {circle(0, 0, outer, start), hole(circle(0, 0, inner, start))}, b.u.f > a.u.f);
            else
                add(level(a.v.f), {circle(0, 0, outer, start)}, b.u.f > a.u.f);
        }
    }

    void draw_manner(dice &d)
    {
        of_hairs.bits.seed(dice(d).bits()); // drawn apart: models without them stay as they were
        how.hairs = of_hairs.chance(0.2);
        if (d.chance(0.5))
            where.unit = d.chance(0.5) ? d.evenly(1e-3, 1e3) : d.chance(0.5) ? 1e-3 : 1e3;
        if (d.chance(0.3))
            where.origin = where.unit * vec3{d.between(-50, 50), d.between(-50, 50), d.between(-50, 50)};
        if (d.chance(0.5)) {
            const double a = d.between(0, 2 * pi), b = d.between(0, 2 * pi);
            where.axes[0] = {std::cos(a) * std::cos(b), std::sin(a) * std::cos(b), std::sin(b)};
            where.axes[1] = {-std::sin(a), std::cos(a), 0};
            where.axes[2] = cross(where.axes[0], where.axes[1]);
        }
        how.points = d.chance(0.3) ? 100 + d.one_of(200) : 0;
        how.seams = d.chance(0.6);
        how.directions = d.chance(0.7);
        if (d.chance(0.5))
            return;
        how.curves3d = d.chance(0.3);
        how.ids = d.chance(0.5);
        how.tags = d.chance(0.8);
        how.reversed = d.chance(0.3);
        how.away = d.chance(0.2);
        how.uneven = d.chance(0.3);
        how.hairs &= how.ids;
    }

    orvel_cad *hand_over(orvel_context *context, dice &d)
    {
        orvel_cad *cad = orvel_cad_new(context);
        orvel_cad_set_thread_safety(cad, 1);
        for (size_t i = 0; i < faces.size(); i++)
            hand_over_face(cad, faces[i], static_cast<int32_t>(i) + 1, d);
        for (const int id : wires) {
            std::vector<vec3> given;
            for (const vec3 &x : curves[id - 1].at)
                given.push_back(where.out(x));
            orvel_cad_wire *out =
                orvel_cad_wire_new_newton1(cad, id, static_cast<int32_t>(given.size()), given[0].data());
            orvel_cad_wire_set_tag(out, id);
            orvel_cad_wire_set_extremities(out, curves[id - 1].ends[0], curves[id - 1].ends[1]);
        }
        for (period &p : periods) {
            p.given = where.unit * where.turn(p.shift);
            orvel_cad_add_face_multiple_periodicity_with_transformation_function(cad, &p.first, 1, &p.second, 1,
                                                                                 shift_by, &p.given);
        }
        return cad;
    }

    // ---- What any mesh of it must show ----

    int euler() const
    {
        std::set<int> ends;
        int sum = 0;
        for (const shared_curve &c : curves)
            if (c.uses > 0)
                ends.insert({c.ends[0], c.ends[1]}), sum -= !c.is_pole;
        for (const face &f : faces)
            sum += 2 - f.loops - static_cast<int>(f.corners.size()) + static_cast<int>(f.sides.size());
        return sum + static_cast<int>(ends.size());
    }

    // By Green's theorem: along the boundary, of what lies between it and one value of v.
    moments truth(int id) const
    {
        constexpr double nodes[5] = {0.04691007703067, 0.23076534494716, 0.5, 0.76923465505284, 0.95308992296933};
        constexpr double weights[5] = {0.11846344252809, 0.23931433524968, 0.28444444444444, 0.23931433524968,
                                       0.11846344252809};
        constexpr int along = 12, across = 6;
        const face &f = faces[id - 1];
        const double base = f.corners[0].v.f, sign = f.looks_back ? -1 : 1;
        moments all;
        for (const side &s : f.sides)
            for (int i = 0; i < 5 * along && !s.is_inner; i++) {
                const place p = s.at(jet((i / 5 + nodes[i % 5]) / along, 1, 0));
                const double du = p.u.u * weights[i % 5] / along, height = p.v.f - base;
                for (int j = 0; j < 5 * across && std::fabs(du * height) > 1e-14; j++) {
                    const spot x =
                        f.shape.at(jet(p.u.f, 1, 0), jet(base + height * (j / 5 + nodes[j % 5]) / across, 0, 1));
                    all.add(-du * height * weights[j % 5] / across, x.part(&jet::f),
                            cross(x.part(&jet::u), x.part(&jet::v)));
                }
            }
        all.normal = sign * all.normal;
        all.flux *= sign;
        return all;
    }

    // The part of a face that sides of this size cut off, at worst: beside its curves, and where it bends with them.
    double loss(int id, double size, double area) const
    {
        double beside = 0, bend = 0;
        for (const side &s : faces[id - 1].sides)
            if (const shared_curve &c = curves[s.id - 1]; !c.is_pole) {
                beside += 0.6 * c.length * std::min(c.length, size / 0.7) * std::sqrt(c.loss(size));
                bend = std::max(bend, c.loss(size));
            }
        return beside + bend * area;
    }

    double extent() const
    {
        double most = 0;
        for (const shared_curve &c : curves)
            for (const vec3 &x : c.at)
                most = std::max(most, length(x - points[0]));
        return most;
    }

  private:
    std::vector<vec3> points;
    std::vector<int> wires; // their curves
    dice of_hairs;

    struct given_face {
        const model *owner;
        const surface *shape;
        double scale[2] = {1, 1}, shift[2] = {0, 0};
        bool exchanged = false;
    };
    struct given_edge {
        given_face *on;
        curve at;
        double away[2] = {0, 0};
    };
    std::deque<given_face> given_faces;
    std::deque<given_edge> given_edges;

    // The number of a thing in a list, from 1, which gets it if it isn't there.
    template <class thing, class same> static int number_of(std::vector<thing> &list, const thing &wanted, same is_same)
    {
        const auto found = std::find_if(list.begin(), list.end(), is_same);
        if (found != list.end())
            return static_cast<int>(found - list.begin()) + 1;
        list.push_back(wanted);
        return static_cast<int>(list.size());
    }
    static bool is_near(const vec3 &a, const vec3 &b) { return length(a - b) < 1e-7; }

    // The curve that runs there, whichever face asks.
    int number_of_curve(const std::function<vec3(double t)> &at, bool &is_along)
    {
        constexpr int steps = shared_curve::steps, quarter = steps / 4, fine = 400;
        shared_curve c{};
        for (int i = 0; i <= steps; i++)
            c.at[i] = at(static_cast<double>(i) / steps);
        for (int i = 0; i < fine; i++)
            c.length += length(at((i + 1.0) / fine) - at(static_cast<double>(i) / fine));
        for (int k = 0; k < 2; k++)
            c.ends[k] = number_of(points, c.at[k * steps], [&](const vec3 &x) { return is_near(c.at[k * steps], x); });
        c.is_pole = c.length < 1e-9;
        bool same = true;
        const int id = number_of(curves, c, [&](const shared_curve &other) {
            const auto meets = [&](int i, int j) { return is_near(other.at[i], c.at[j]); };
            same = meets(quarter, quarter) && meets(3 * quarter, 3 * quarter);
            return meets(2 * quarter, 2 * quarter) &&
                   (same || (meets(quarter, 3 * quarter) && meets(3 * quarter, quarter)));
        });
        is_along = same || curves[id - 1].uses == 0;
        return id;
    }

    void attach(face &f, const curve &at, bool is_inner)
    {
        const auto in_space = [&](double t) {
            const place p = at(t);
            return f.shape.at(p.u, p.v).part(&jet::f);
        };
        side s{at, 0, {}, {}, is_inner, true};
        s.id = number_of_curve(in_space, s.is_along);
        shared_curve &c = curves[s.id - 1];
        for (int k = 0; k < 2; k++) {
            const place p = at(k);
            s.corners[k] = number_of(f.corners, p,
                                     [&](const place &q) { return std::hypot(q.u.f - p.u.f, q.v.f - p.v.f) < 1e-9; });
            s.ends[k] = c.ends[s.is_along ? k : 1 - k];
        }
        c.uses += is_inner ? 2 : 1;
        c.seams += std::any_of(f.sides.begin(), f.sides.end(), [&](const side &other) { return other.id == s.id; });
        f.sides.push_back(s);
    }

    static int surface_at(const double *uv, double *xyz, double *du, double *dv, double *duu, double *duv, double *dvv,
                          void *data)
    {
        const given_face &f = *static_cast<given_face *>(data);
        jet natural[2];
        for (int k = 0; k < 2; k++) {
            jet &p = natural[f.exchanged ? 1 - k : k];
            p.f = (uv[k] - f.shift[k]) / f.scale[k];
            (k == 0 ? p.u : p.v) = 1 / f.scale[k];
        }
        const spot x = f.shape->at(natural[0], natural[1]);
        const placement &where = f.owner->where;
        put(xyz, where.out(x.part(&jet::f)));
        const std::pair<double *, double jet::*> wanted[] = {
            {du, &jet::u}, {dv, &jet::v}, {duu, &jet::uu}, {duv, &jet::uv}, {dvv, &jet::vv}};
        for (const auto &[out, which] : wanted)
            put(out, where.unit * where.turn(x.part(which)));
        return 0;
    }
    static void put(double *out, const vec3 &a)
    {
        if (out)
            std::copy_n(a.data(), 3, out);
    }
    static int edge_at(double t, double *uv, double *duv, double *dduv, void *data)
    {
        const given_edge &e = *static_cast<given_edge *>(data);
        const place p = e.at(jet(t, 1, 0));
        for (int k = 0; k < 2; k++) {
            const jet q = e.on->scale[k] * ((k == 0) != e.on->exchanged ? p.u : p.v) + e.on->shift[k] + e.away[k];
            if (uv)
                uv[k] = q.f;
            if (duv)
                duv[k] = q.u;
            if (dduv)
                dduv[k] = q.uu;
        }
        return 0;
    }
    static int edge_in_space(double t, double *xyz, void *data)
    {
        double uv[2];
        edge_at(t, uv, nullptr, nullptr, data);
        return surface_at(uv, xyz, nullptr, nullptr, nullptr, nullptr, nullptr, static_cast<given_edge *>(data)->on);
    }
    static int shift_by(const double *in, double *out, void *data)
    {
        return put(out, vec3{in[0], in[1], in[2]} + *static_cast<vec3 *>(data)), 0;
    }

    // Whether a loop on the surface bounds two faces, so that only its direction tells which is meant.
    static bool has_two_sides(const surface &s)
    {
        const auto is_pole = [&](double v) {
            return std::isfinite(v) && length(s.at(jet(0, 1, 0), jet(v, 0, 1)).part(&jet::u)) < 1e-9;
        };
        return s.periods[0] > 0 && (s.periods[1] > 0 || (is_pole(s.v_low) && is_pole(s.v_high)));
    }

    void hand_over_edge(orvel_cad_face *out, given_face &on, const face &f, const side &s, dice &d)
    {
        const shared_curve &shared = curves[s.id - 1];
        const bool back = how.reversed && d.chance(0.5);
        given_edges.push_back({&on, back ? backwards(s.at) : s.at});
        given_edge &e = given_edges.back();
        for (int k = 0; k < 2 && how.away; k++)
            e.away[k] =
                (d.one_of(3) - 1) * (how.seams ? 0 : 1) * on.scale[k] * f.shape.periods[on.exchanged ? 1 - k : k];
        orvel_cad_edge *edge = nullptr;
        if (how.points) {
            const bool is_bent = length(shared.at[0] - shared.at[shared_curve::steps]) < shared.length * (1 - 1e-9);
            const int count = is_bent || how.points >= 1000 ? how.points : 1;
            std::vector<double> uv(2 * count + 2), xyz(3 * count + 3);
            for (int i = 0; i <= count; i++) {
                edge_at(static_cast<double>(i) / count, &uv[2 * i], nullptr, nullptr, &e);
                edge_in_space(static_cast<double>(i) / count, &xyz[3 * i], &e);
            }
            edge = orvel_cad_edge_new_newton1(out, s.id, count + 1, uv.data(), xyz.data());
        } else
            edge = orvel_cad_edge_new(out, s.id, 0, 1, edge_at, &e);
        if (how.curves3d && !how.points)
            orvel_cad_edge_set_curve3d(edge, edge_in_space, &e);
        if (s.is_inner)
            orvel_cad_edge_set_property(edge, 1);
        orvel_cad_edge_set_tag(edge, how.tags ? s.id : 0);
        orvel_cad_edge_set_degenerated(edge, shared.is_pole);
        if (how.ids) {
            orvel_cad_edge_set_extremities(edge, s.ends[back], s.ends[!back]);
            orvel_cad_edge_set_uv_extremities(edge, s.corners[back], s.corners[!back]);
        }
        if (how.directions || has_two_sides(f.shape))
            orvel_cad_edge_set_orientation(edge, back != on.exchanged ? -1 : 1);
        if (how.directions && !shared.is_pole)
            orvel_cad_edge_set_coorientation(edge, s.is_along != back ? 1 : -1);
    }

    // Cuts sides short at some corners, and adds the straight edges that close the gaps.
    void cut_corners(std::vector<side> &sides)
    {
        std::vector<side> hairs;
        std::vector<std::array<double, 2>> cut(sides.size()); // parts of each side, at its ends
        const auto cut_end = [&](size_t i, int which, double gap) {
            const shared_curve &c = curves[sides[i].id - 1];
            cut[i][which] = c.is_pole ? 0 : gap / c.length;
            return sides[i].at(which ? 1 - cut[i][1] : cut[i][0]);
        };
        for (size_t i = 0; i < sides.size(); i++)
            for (size_t k = 0; k < sides.size(); k++) {
                const int corner = sides[i].corners[1], end = sides[i].ends[1];
                if (sides[k].corners[0] != corner || sides[i].is_inner || sides[k].is_inner ||
                    cut[i][1] + cut[k][0] > 0 || !of_hairs.chance(0.3))
                    continue;
                double shortest = INFINITY; // of all edges there: none may change its length by much
                for (const shared_curve &c : curves)
                    if (!c.is_pole && (c.ends[0] == end || c.ends[1] == end))
                        shortest = std::min(shortest, c.length);
                const double gap = shortest * of_hairs.evenly(1e-6, 5e-3);
                const place a = cut_end(i, 1, gap), b = cut_end(k, 0, gap * of_hairs.between(0, 1));
                curves.push_back({{end, end}, {}, 0, true});
                std::fill(std::begin(curves.back().at), std::end(curves.back().at), points[end - 1]);
                side hair{line(a.u.f, a.v.f, b.u.f, b.v.f), 0, {corner, corner}, {end, end}, false, true};
                hair.id = static_cast<int>(curves.size());
                hairs.push_back(hair);
            }
        for (size_t i = 0; i < sides.size(); i++)
            sides[i].at = [at = sides[i].at, c = cut[i]](const jet &t) { return at(c[0] + (1 - c[0] - c[1]) * t); };
        sides.insert(sides.end(), hairs.begin(), hairs.end());
    }

    void hand_over_face(orvel_cad *cad, const face &f, int32_t id, dice &d)
    {
        given_faces.push_back({this, &f.shape});
        given_face &given = given_faces.back();
        const bool is_periodic = f.shape.periods[0] > 0 || f.shape.periods[1] > 0, is_endless = d.chance(0.5);
        given.exchanged = how.uneven && d.chance(0.5);
        for (int k = 0; k < 2 && how.uneven; k++) { // angles in degrees
            given.scale[given.exchanged ? 1 - k : k] = f.shape.periods[k] > 0 ? 180 / pi : d.evenly(0.1, 10);
            given.shift[k] = d.between(-9, 9);
        }
        orvel_cad_face *out = orvel_cad_face_new(cad, id, surface_at, &given);
        orvel_cad_face_set_tag(out, id);
        orvel_cad_face_set_uid(out, static_cast<uint32_t>(id));
        orvel_cad_face_set_orientation(out, f.looks_back != given.exchanged ? -1 : 1);
        double ranges[2][2], returns[2];
        for (int k = 0; k < 2; k++) { // of the formula, and g as they are given
            const int g = given.exchanged ? 1 - k : k;
            const double start = (k ? f.corners[0].v : f.corners[0].u).f, turn_round = f.shape.periods[k];
            const bool is_whole = turn_round > 0 && !is_endless;
            ranges[g][0] = given.scale[g] * (is_whole ? start : k ? f.shape.v_low : -INFINITY) + given.shift[g];
            ranges[g][1] = given.scale[g] * (is_whole ? start + turn_round
                                             : k      ? f.shape.v_high
                                                      : INFINITY) +
                           given.shift[g];
            returns[g] = given.scale[g] * turn_round;
        }
        orvel_cad_face_set_surface_parametric_range(out, ranges[0], ranges[1]);
        if (is_periodic)
            orvel_cad_face_set_surface_periodicity(out, returns[0] > 0, returns[1] > 0, returns[0], returns[1]);
        std::set<int> lines; // of seams that aren't drawn, where other faces stand on them
        std::vector<side> drawn;
        for (const side &s : f.sides) {
            const shared_curve &c = curves[s.id - 1];
            const bool is_drawn = how.seams || !(c.is_pole || (c.seams > 0 && is_periodic));
            if (is_drawn || (c.uses > 2 && !c.is_pole && lines.insert(s.id).second)) {
                drawn.push_back(s);
                drawn.back().is_inner |= !is_drawn;
            }
        }
        if (how.hairs)
            cut_corners(drawn);
        for (const side &s : drawn)
            hand_over_edge(out, given, f, s, d);
    }
};
