// Kinds of models that users have, each drawn at random from a seed: see `run`. A family describes a model, and what it
// expects beyond the facts that the model knows itself; the table at the end lists them all.
#include "families/trial.h"
#include "support/input_mesh.h"

#include <array>

// ---- Solids, sheets and wires ----

static void drilled_plates(trial &t)
{
    const int across = 1 + t.d.one_of(3), along = 1 + t.d.one_of(3);
    std::vector<loop> outline = {rectangle(0, 0, across, along)};
    for (int i = 0; i < across * along; i++)
        if (t.d.chance(0.7))
            outline.push_back(
                hole(circle(i % across + 0.5, i / across + 0.5, t.d.between(0.15, 0.42), t.d.between(0, 6))));
    t.m.prism(outline, 0, t.d.evenly(0.05, 1));
    t.size = t.d.between(0.08, 0.12);
}

// Cups and bells: two sides close together, and a rim between them.
static void shells(trial &t)
{
    const double wall = t.d.evenly(0.02, 0.3), height = t.d.between(0.5, 2), inner = 1 - wall;
    if (t.d.chance(0.5))
        t.m.turn({line(0, 0, 1, 0), line(1, 0, 1, height), line(1, height, inner, height),
                  line(inner, height, inner, wall), line(inner, wall, 0, wall)},
                 t.d.between(0, 6));
    else
        t.m.turn({arc(0, 0, 1, -pi / 2, 0), line(1, 0, inner, 0), arc(0, 0, inner, 0, -pi / 2)}, t.d.between(0, 6));
    t.size = t.d.between(0.1, 0.2);
}

// Strips between neighbours of a row of waving lines, some of them narrower than an element.
static void lofted_strips(trial &t)
{
    using space_curve = std::function<spot(const jet &)>;
    const double up = t.d.between(0, 0.5), phase = t.d.between(0, 6);
    const auto waving = [=](double y, double across, double own_phase) -> space_curve {
        return [=](const jet &u) { return spot{4 * u, y + across * sin(3 * u + own_phase), up * cos(4 * u + phase)}; };
    };
    space_curve from = waving(0, 0, 0);
    double y = 0;
    for (int i = 1 + t.d.one_of(5); i > 0; i--) {
        const double width = t.d.evenly(0.01, 1);
        const space_curve to = waving(y + 1.5 * width, 0.4 * width, t.d.between(0, 6));
        const auto between = [from, to](const jet &u, const jet &v) {
            const spot a = from(u), b = to(u);
            return spot{a.x + v * (b.x - a.x), a.y + v * (b.y - a.y), a.z + v * (b.z - a.z)};
        };
        t.m.patch({between}, 0, 0, 1, 1);
        from = to;
        y += 1.9 * width;
    }
    t.size = t.d.between(0.1, 0.2);
}

// Blunt and sharp ones, on a disc or on one another.
static void cones(trial &t)
{
    const double below = t.d.chance(0.6) ? 0 : t.d.evenly(0.3, 3);
    t.m.turn({line(0, -below, 1, 0), line(1, 0, 0, t.d.evenly(0.3, 10))}, t.d.between(0, 6));
    t.size = t.d.between(0.1, 0.25);
}

// Round ones, in one piece or several, and such with corners.
static void rings(trial &t)
{
    const double big = t.d.between(1.5, 4), turn = t.d.between(0, 2 * pi);
    const int pieces = 1 + t.d.one_of(5);
    loop profile;
    std::vector<vec3> corners;
    for (int i = 0; i < pieces; i++) {
        profile.push_back(arc(big, 0, 1, turn + 2 * pi * i / pieces, turn + 2 * pi * (i + 1) / pieces));
        corners.push_back({profile[i](0).u.f, profile[i](0).v.f});
    }
    t.m.turn(pieces > 2 && t.d.chance(0.5) ? polygon(corners) : profile, t.d.between(0, 6));
    t.size = t.d.between(0.2, 0.3);
}

// Discs that bulge a little or much, on one side or on both: however thin, their faces aren't the same one twice.
static void lenses(trial &t)
{
    const double above = t.d.evenly(0.001, 1), below = t.d.chance(0.4) ? 0 : t.d.evenly(0.001, 1);
    const auto cap = [](double height, double sign) { // over a rim of radius 1
        const double radius = (1 + height * height) / (2 * height), half = 2 * std::atan(height);
        return arc(0, sign * (height - radius), radius, sign * pi / 2, sign * (pi / 2 - half));
    };
    t.m.turn({below > 0 ? cap(below, -1) : line(0, 0, 1, 0), backwards(cap(above, 1))}, t.d.between(0, 6));
    t.tell("bulges %.3g and %.3g", above, below);
    t.m.how.hairs &= above > 0.01;       // thinner ones are a single face where their rims miss each other
    t.set("use_volume_proximity", "no"); // towards the rim they get as thin as can be, and sizes with them
    t.size = t.d.between(0.15, 0.9);
}

// Ellipsoids, whose parameters lie far from evenly: the size holds all round, and at the poles.
static void stretched_balls(trial &t)
{
    const double a = t.d.evenly(0.2, 5), b = t.d.evenly(0.2, 5), start = t.d.between(0, 6);
    surface ball = sphere(1);
    ball.at = [=](const jet &u, const jet &v) { return spot{a * cos(u) * cos(v), b * sin(u) * cos(v), sin(v)}; };
    t.m.patch(ball, start, -pi / 2, start + 2 * pi, pi / 2);
    t.tell("%.3g by %.3g by 1", a, b);
    t.size = t.d.between(0.2, 0.45) * std::min({1.0, a, b});
}

// Pipes and rings part of the way round, between two flat ends: surfaces that could close and don't.
static void cut_turns(trial &t)
{
    const double start = t.d.between(0, 6), angle = t.d.chance(0.4) ? pi : t.d.between(0.2, 6),
                 inner = 1 - t.d.evenly(0.02, 0.5), top = t.d.chance(0.5) ? 1 : inner + t.d.evenly(0.01, 0.5),
                 big = t.d.between(1.3, 3);
    const int pieces = t.d.one_of(4);
    loop profile;
    for (int i = 0; i < pieces; i++)
        profile.push_back(arc(big, 0, 1, 2 * pi * i / pieces, 2 * pi * (i + 1) / pieces));
    if (profile.empty())
        profile = polygon({{inner, 0}, {1, 0}, {top, 1}, {inner, 1}});
    for (const curve &c : profile) {
        surface side = turned(c, -INFINITY, INFINITY, pieces == 1);
        side.periods[0] = t.d.chance(0.5) ? 2 * pi : 0;
        t.m.patch(side, start, 0, start + angle, 1);
    }
    for (const double at : {start, start + angle})
        t.m.add(plane({0, 0, 0}, {std::cos(at), std::sin(at), 0}, {0, 0, 1}), {profile}, at > start);
    t.tell("%s of %.3g", pieces ? "ring" : "pipe", angle);
    t.size = t.d.between(0.1, 0.25);
}

// Rounded at both ends.
static loop slot(double x, double y, double length, double radius, double turn)
{
    loop outline;
    for (int i = 0; i < 2; i++, turn += pi) {
        const double along = std::cos(turn), up = std::sin(turn), dx = length / 2 * along, dy = length / 2 * up;
        outline.push_back(
            line(x - dx + radius * up, y - dy - radius * along, x + dx + radius * up, y + dy - radius * along));
        outline.push_back(arc(x + dx, y + dy, radius, turn - pi / 2, turn + pi / 2));
    }
    return outline;
}

// Slots from far narrower than an element to wider: their ends stay round.
static void slotted_plates(trial &t)
{
    const int slots = 1 + t.d.one_of(5);
    std::vector<loop> outline = {rectangle(0, 0, slots, 1)};
    for (int i = 0; i < slots; i++)
        outline.push_back(hole(slot(i + 0.5, 0.5, t.d.between(0.1, 0.6), t.d.evenly(0.005, 0.12), t.d.between(0, 6))));
    t.m.prism(outline, 0, t.d.evenly(0.01, 1));
    t.size = t.d.between(0.08, 0.15);
}

// Holes and slots in a face that closes.
static void pierced_pipes(trial &t)
{
    const double start = t.d.chance(0.4) ? 0 : t.d.between(0, 6);
    const int holes = 1 + t.d.one_of(4);
    std::vector<loop> outline = {rectangle(start, 0, start + 2 * pi, 3)};
    for (int i = 0; i < holes; i++) {
        const double u = start + 2 * pi * (i + 0.5) / holes, v = t.d.between(0.7, 2.3), r = t.d.evenly(0.01, 0.6),
                     turn = t.d.between(0, 6);
        outline.push_back(hole(t.d.chance(0.5) ? circle(u, v, r, turn) : slot(u, v, r, 0.4 * r, turn)));
    }
    t.m.add(cylinder(1), outline);
    t.size = t.d.between(0.12, 0.3);
}

// Bands wound around themselves, in one face from the inmost turn to the outmost.
static void spirals(trial &t)
{
    const double pitch = t.d.between(0.2, 0.6), width = pitch * t.d.evenly(0.05, 0.7),
                 end = 2 * pi * t.d.between(0.5, 3);
    const auto winding = [=](double from) -> curve {
        return [=](const jet &s) {
            const jet angle = end * s, r = from + pitch / (2 * pi) * angle;
            return place{r * cos(angle), r * sin(angle)};
        };
    };
    const curve inner = winding(0.3), outer = winding(0.3 + width);
    const auto across = [](const place &a, const place &b) { return line(a.u.f, a.v.f, b.u.f, b.v.f); };
    t.m.prism({{outer, across(outer(1), inner(1)), backwards(inner), across(inner(0), outer(0))}}, 0,
              t.d.between(0.1, 1));
    t.size = t.d.between(0.08, 0.15);
}

// Boxes and cylinders that stand on a plate, and smaller ones on them: where they touch, they share a face.
static void assemblies(trial &t)
{
    const int places = 1 + t.d.one_of(4);
    std::vector<loop> top = {rectangle(0, 0, places, 1)};
    t.m.prism(top, 0, 0.3, false);
    for (int i = 0; i < places; i++) {
        double low = 0.3, radius = t.d.between(0.2, 0.45);
        std::vector<loop> *below = &top, own;
        for (int level_count = 1 + t.d.one_of(3); level_count > 0; level_count--) {
            const double x = i + 0.5, half = 0.7 * radius, high = low + t.d.between(0.1, 0.8);
            const loop foot =
                t.d.chance(0.5) ? circle(x, 0.5, radius) : rectangle(x - half, 0.5 - half, x + half, 0.5 + half);
            below->push_back(hole(foot));
            if (below == &own)
                t.m.add(level(low), own);
            t.m.prism({foot}, low, high, level_count == 1);
            own = {foot};
            below = &own;
            low = high;
            radius *= t.d.between(0.4, 0.65);
        }
    }
    t.m.add(level(0.3), top);
    t.size = t.d.between(0.08, 0.12);
}

// A pipe with fins, often one of them where its circles close.
static void finned_pipes(trial &t)
{
    const bool on_closing = t.d.chance(0.6);
    const double height = t.d.between(1.5, 3), start = t.d.chance(0.5) ? 0 : t.d.between(0, 6), end = start + 2 * pi;
    const double low = on_closing && t.d.chance(0.5) ? 0 : t.d.between(0.2, 0.6),
                 high = on_closing && t.d.chance(0.5) ? height : t.d.between(1, 1.4);
    std::set<double> cuts = {0, height}; // where the closing line is parted
    if (on_closing)
        cuts.insert({low, high});
    std::vector<vec3> corners;
    for (const double v : cuts)
        corners.push_back({end, v, 0});
    std::transform(cuts.rbegin(), cuts.rend(), std::back_inserter(corners), [=](double v) {
        return vec3{start, v, 0};
    });
    const int pipe = t.m.add(cylinder(1), {polygon(corners)});
    const int fins = 1 + t.d.one_of(5);
    for (int i = 0; i < fins; i++) {
        const bool is_inner = i > 0 || !on_closing;
        const double at = start + 2 * pi / fins * (i + (on_closing ? 0 : t.d.between(0.2, 0.8))),
                     from = is_inner ? t.d.between(0.2, 0.6) : low, to = is_inner ? t.d.between(1, 1.4) : high;
        if (is_inner)
            t.m.add_inner(pipe, line(at, from, at, to));
        const vec3 outwards = {std::cos(at), std::sin(at), 0};
        t.m.patch(plane(outwards, outwards, {0, 0, 1}), 0, from, t.d.between(0.5, 1.5), to);
    }
    t.size = t.d.between(0.15, 0.25);
}

// Balls, rings and pipes that draw no seam, with lines inside.
static void lines_inside(trial &t)
{
    const surface shapes[] = {cylinder(1), sphere(1), torus(3, 1)};
    const double ranges[][2] = {{0, 2}, {-pi / 2, pi / 2}, {0, 2 * pi}};
    const int kind = t.d.one_of(3), lines = 1 + t.d.one_of(4);
    const auto [low, high] = ranges[kind];
    const double start = t.d.chance(0.5) ? 0 : t.d.between(0, 6), band = (high - low) / lines;
    const int face = t.m.add(shapes[kind], {rectangle(start, low, start + 2 * pi, high)});
    for (int i = 0; i < lines; i++) {
        const double u = t.d.chance(0.4) ? start : t.d.between(0, 6), v = low + (i + 0.2) * band,
                     across = t.d.chance(0.5) ? 0 : t.d.between(0.3, 5);
        t.m.add_inner(face, line(u, v, u + across, across > 0 && t.d.chance(0.5) ? v : v + 0.6 * band));
    }
    t.m.how.seams = false;
    t.size = t.d.between(0.15, 0.3);
}

// Both parts of a ring or a pipe on one surface, with the same rims: they are two faces.
static void halved_turns(trial &t)
{
    const double v = t.d.between(0, 6), part = t.d.chance(0.4) ? pi : t.d.between(1.5, 4.7);
    if (t.d.chance(0.7)) {
        t.m.patch(torus(3, 1), 0, v, 2 * pi, v + part);
        t.m.patch(torus(3, 1), 0, v + part, 2 * pi, v + 2 * pi);
    } else {
        t.m.patch(cylinder(1), v, 0, v + part, 2);
        t.m.patch(cylinder(1), v + part, 0, v + 2 * pi, 2);
    }
    t.m.how.seams = t.m.how.directions = true;
    t.size = t.d.between(0.2, 0.3);
}

// A helix, often with a spoke at its start and a plate beside it.
static void wires(trial &t)
{
    const double pitch = t.d.between(0.1, 1), turns = t.d.between(0.3, 3);
    t.m.add_wire([=](const jet &s) { return spot{cos(2 * pi * turns * s), sin(2 * pi * turns * s), pitch * s}; });
    if (t.d.chance(0.5))
        t.m.add_wire([](const jet &s) { return spot{s, 0, 0}; });
    if (t.d.chance(0.5))
        t.m.patch(plane({2, 0, 0}, {1, 0, 0}, {0, 1, 0}), 0, 0, 1, 1);
    t.size = t.d.between(0.05, 0.2);
}

// ---- Faces declared periodic: with functions, since points of circles that begin elsewhere lie elsewhere, too ----

// Equal balls with holes, whose circles begin elsewhere on the second one.
static void declared_balls(trial &t)
{
    const double latitude = t.d.between(-0.7, 0.7), radius = t.d.between(0.2, 0.8);
    const int holes = 1 + t.d.one_of(2);
    const vec3 shift = {4, t.d.between(-1, 1), 0};
    for (int i = 0; i < 2; i++) {
        std::vector<loop> loops = {rectangle(0, -pi / 2, 2 * pi, pi / 2)};
        for (int k = 0; k < holes; k++)
            loops.push_back(hole(circle(1.5 + 2.5 * k, latitude, radius, t.d.chance(0.5) ? 0 : t.d.between(0, 6))));
        t.m.add(moved(sphere(1), double(i) * shift), loops);
    }
    t.m.periods.push_back({1, 2, shift, {}});
    t.m.how.seams = t.d.chance(0.2), t.m.how.points = 0, t.m.how.hairs = false;
    t.size = t.d.between(0.15, 0.3);
}

// Pieces of a pipe bend whose ends waver, as those of welded pipes do.
static void declared_bends(trial &t)
{
    const double wave = t.d.chance(0.3) ? 0 : t.d.evenly(0.001, 0.1), length = t.d.between(0.5, 3),
                 small = t.d.between(0.5, 1.5);
    for (int i = 0; i < 2; i++) {
        const double start = t.d.chance(0.5) ? 0 : t.d.between(0, 6), end = length + wave * std::cos(start),
                     round = start + 2 * pi;
        const curve waving = [=](const jet &s) {
            const jet v = start + 2 * pi * s;
            return place{length + wave * cos(v), v};
        };
        t.m.add(moved(torus(3, small), {12.0 * i, 0, 0}),
                {{line(0, start, end, start), waving, line(end, round, 0, round), line(0, round, 0, start)}});
    }
    t.tell("ends waver by %.2g", wave);
    t.m.periods.push_back({1, 2, {12, 0, 0}, {}});
    t.m.how.seams = false, t.m.how.points = 0, t.m.how.hairs = false;
    t.size = small * t.d.between(0.2, 0.3);
}

// ---- Faces that come close to each other, or cross ----

// Their outlines cross, too, and their edges are given by many points, as those of scans.
static void crossing_sheets(trial &t)
{
    t.m.patch(level(0), 0, 0, 1, 1);
    t.m.patch(plane({t.d.between(0.2, 0.8), t.d.chance(0.7) ? 0 : 0.3, -t.d.between(0.2, 0.8)}, {0, 0, 1}, {0, 1, 0}),
              0, 0, 1, 1);
    t.m.how.points = static_cast<int>(t.d.evenly(10, 60000));
    t.may_cross = true;
    t.draws_options = false;
    t.size = t.d.evenly(0.1, 1);
}

// Two bent sheets with a gap far below the size of the elements.
static void thin_wall(trial &t)
{
    surface (*const bent)(double radius) = t.d.chance(0.5) ? sphere : cylinder;
    t.size = t.d.between(0.1, 0.3);
    const double wall = t.size * t.d.evenly(0.005, 0.2), u = t.d.between(0.5, 1.5), v = t.d.between(0.3, 0.9);
    t.m.patch(bent(1), -u, -v, u, v);
    t.m.patch(bent(1 + wall), -u - 0.1, -v - 0.05, u + 0.1, v + 0.1);
    t.tell("wall %.3g", wall);
    t.may_cross = true;
    t.draws_options = false;
}

// Sides that are split in the end are as short as they must be, and don't make walls cross untold.
static void split_in_the_end(trial &t)
{
    const bool is_chordal = t.d.chance(0.5);
    const double most = is_chordal ? t.d.evenly(0.001, 0.01) : t.size * t.d.between(0.6, 1);
    t.set(is_chordal ? "force_chordal_error" : "force_max_size", "yes");
    t.set(is_chordal ? "chordal_error" : "max_size", t.in_units(most));
    t.also = [=, &t](const mesh_data &mesh) {
        const auto longer = std::count_if(mesh.sides.begin(), mesh.sides.end(),
                                          [&](const auto &side) { return mesh.length_of(side.first) > 1.001 * most; });
        if (longer > 0 && !is_chordal)
            t.fault("%ld sides are longer than %.3g", longer, most);
    };
}
static void refined_walls(trial &t)
{
    thin_wall(t);
    split_in_the_end(t);
}

// Balls and pipes that overlap, some of them nearly the same: after the last split, too, every crossing is told.
static void refined_overlaps(trial &t)
{
    double x = 0;
    for (int i = 2 + t.d.one_of(2); i > 0; i--) {
        const bool is_ball = t.d.chance(0.5);
        const double end = is_ball ? pi / 2 : 1;
        t.m.patch(moved(is_ball ? sphere(1) : cylinder(0.8), {x, t.d.between(-0.2, 0.2), t.d.between(-0.2, 0.2)}), 0,
                  -end, 2 * pi, end);
        x += t.d.chance(0.4) ? t.d.evenly(0.003, 0.1) : t.d.between(0.5, 2);
    }
    t.size = t.d.between(0.15, 0.3);
    t.may_cross = true;
    t.draws_options = false;
    split_in_the_end(t);
}

// A wall that is parted when it is alone stays so beside bodies that overlap, which nobody can part.
static void walls_beside_overlaps(trial &t)
{
    thin_wall(t);
    t.is_special = true;
    const auto count = [](const mesh_data &mesh) {
        const std::set<int> all = mesh.crossing();
        return std::count_if(all.begin(), all.end(), [&](int i) { return mesh.elements[i].tag <= 2; });
    };
    trial alone = t;
    long crossed = 0;
    alone.also = [&](const mesh_data &mesh) { crossed = count(mesh); };
    alone.play();
    for (int i = 1 + t.d.one_of(3); i > 0; i--)
        for (const double shift : {0.0, 0.3})
            t.m.patch(moved(sphere(0.5), {2 + 2.0 * i + shift, 0, 0}), 0, -pi / 2, 2 * pi, pi / 2);
    t.also = [=, &t](const mesh_data &mesh) {
        if (const long now = count(mesh); now > crossed)
            t.fault("%ld triangles of the wall cross, %ld when it is alone", now, crossed);
    };
}

// ---- Sizes ----

// A number of points for each edge, closed or open, on faces whose parameters are angles.
static void counted_points(trial &t)
{
    const int pieces = 1 + t.d.one_of(3);
    const auto radius = [](int i) { return 1 + 0.3 * (i % 2); };
    loop profile;
    for (int i = 0; i < pieces; i++)
        profile.push_back(line(radius(i), i, radius(i + 1), i + 1));
    if (t.d.chance(0.5))
        profile.push_back(line(radius(pieces), pieces, 0, pieces));
    t.m.turn(profile, t.d.between(0, 6));
    t.m.how.tags = true;
    t.m.how.seams = false;
    t.m.how.uneven = t.d.chance(0.7);
    t.draws_options = false;
    t.size = 0.3;
    const auto answer = [](int32_t id, int32_t *count, void *) { return *count = 9 + id * 7 % 23, 0; };
    t.size_maps = {{10, (orvel_any_fn) + answer}};
    t.also = [&t, answer](const mesh_data &mesh) {
        for (int id = 1; id <= static_cast<int>(t.m.curves.size()); id++) {
            const shared_curve &c = t.m.curves[id - 1];
            int32_t points = 0;
            answer(id, &points, nullptr);
            const auto made = std::count_if(mesh.edges.begin(), mesh.edges.end(),
                                            [&](const mesh_data::element &e) { return e.tag == id; });
            if (!c.is_pole && !c.seams && !t.told.count(id) && made != points - (c.ends[0] != c.ends[1]))
                t.fault("edge %d has %ld sides for %d points", id, made, points);
        }
    };
}

// Boundary layers, in rows or by stretched sizes; 0 and less mean that nothing is wanted.
static void boundary_layers(trial &t)
{
    static struct {
        int32_t count;
        double along, first, growth;
    } wanted;
    t.size = t.d.between(0.1, 0.2);
    const double unit = t.m.where.unit, along[] = {t.size, t.size, 0.5 * t.size, 0, -1};
    wanted = {1 + t.d.one_of(5), unit * along[t.d.one_of(5)], unit * t.size * t.d.between(0.05, 0.3),
              t.d.between(1, 1.5)};
    t.tell("%d layers from %.3g by %.3g, %.3g along", wanted.count, wanted.first / unit, wanted.growth,
           wanted.along / unit);
    if (t.d.chance(0.5))
        t.m.prism({circle(0, 0, 1)}, 0, t.d.between(1, 2));
    else
        t.m.add(level(0), {rectangle(0, 0, 3, 2), hole(circle(1.5, 1, t.d.between(0.3, 0.6)))});
    const bool is_stretched = t.d.chance(0.5);
    t.set(is_stretched ? "metric" : "structured_boundary_layers", is_stretched ? "anisotropic" : "yes");
    const auto answer = [](int32_t edge, int32_t *count, double *size, double *first, double *growth, void *) {
        *count = edge % 3 ? wanted.count : 0, *size = wanted.along, *first = wanted.first, *growth = wanted.growth;
        return 0;
    };
    t.size_maps = {{15, (orvel_any_fn) + answer}};
}

// Elements long in a direction that may turn from place to place, and short across it.
static void turning_metrics(trial &t)
{
    static struct stretching {
        placement where;
        double size, ratio, angle, turn;

        vec3 along(const vec3 &x) const
        {
            return {std::cos(angle + turn * x.x / 10), std::sin(angle + turn * x.x / 10), 0};
        }
        double measure(const vec3 &a, const vec3 &b) const
        {
            const vec3 d = b - a;
            const double l = dot(along(0.5 * (a + b)), d);
            return std::sqrt(l * l + ratio * ratio * (dot(d, d) - l * l)) / size;
        }
    } s;
    s = {t.m.where, t.d.between(0.5, 1), t.d.evenly(1, 20), t.d.between(0, 3),
         t.d.chance(0.5) ? t.d.between(-1.5, 1.5) : 0};
    t.tell("stretched %.3g times at %.3g turning by %.3g", s.ratio, s.angle, s.turn);
    t.m.patch(level(0), 0, 0, 10, 10);
    t.set("metric", "anisotropic");
    t.set("element_generation", std::array{"triangle", "quad_dominant", "full_quad"}[t.d.one_of(3)]);
    t.draws_options = false;
    t.size = s.size;
    const auto answer = [](const double *xyz, double *metric, void *) {
        const vec3 d = s.where.turn(s.along(s.where.in({xyz[0], xyz[1], xyz[2]})));
        const double most = std::pow(s.ratio / s.size / s.where.unit, 2),
                     less = most - std::pow(1 / s.size / s.where.unit, 2);
        const double all[] = {most - less * d.x * d.x, -less * d.x * d.y, most - less * d.y * d.y,
                              -less * d.x * d.z,       -less * d.y * d.z, most - less * d.z * d.z};
        return std::copy(all, all + 6, metric), 0;
    };
    t.size_maps = {{9, (orvel_any_fn) + answer}};
    t.also = [&t](const mesh_data &mesh) {
        double longest = 0;
        for (const auto &[side, _] : mesh.sides)
            longest = std::max(longest, s.measure(mesh.vertices[side.first], mesh.vertices[side.second]));
        const double cells = 100 * s.ratio / s.size / s.size,
                     made = static_cast<double>(mesh.elements.size()) - 0.5 * mesh.triangles;
        if (longest > 4)
            t.fault("a side is %.3g sizes long", longest);
        if (made > 3 * cells)
            t.fault("%.0f cells for %.0f", made, cells);
    };
}

// ---- Elements and options ----

// Quadrangles alone, as fine as the waves of a face ask for.
static void waved_faces(trial &t)
{
    const double height = t.d.between(0.5, 2);
    t.tell("%.3g high", height);
    t.m.patch({[=](const jet &u, const jet &v) {
                  return spot{u, v, height * (cos(2 * pi * u) + sin(pi * v))};
              }},
              0, 0, 3, 1);
    t.set("geometric_size_mode", "global");
    t.draws_options = false;
    t.size = t.d.between(0.5, 1);
    t.is_special = true;
    trial other = t;
    size_t triangles = 0;
    other.also = [&](const mesh_data &mesh) { triangles = mesh.elements.size(); };
    other.play();
    t.set("element_generation", "full_quad");
    t.also = [&t, triangles](const mesh_data &mesh) {
        if (const double part = static_cast<double>(mesh.elements.size()) / static_cast<double>(triangles);
            part > 0.6) // two are as large
            t.fault("%.2g quadrangles for a triangle", part);
        const auto folded = std::count_if(mesh.elements.begin(), mesh.elements.end(), [&](const mesh_data::element &e) {
            bool is_turned[4] = {}; // the corner, as seen from above
            for (size_t n = e.corners.size(), k = 0; k < n; k++) {
                const vec3 &x = mesh.vertices[e.corners[k]], &next = mesh.vertices[e.corners[(k + 1) % n]],
                           &last = mesh.vertices[e.corners[(k + n - 1) % n]];
                is_turned[k] = cross(next - x, last - x).z <= 0;
            }
            return (is_turned[0] || is_turned[2]) && (is_turned[1] || is_turned[3]); // whichever way it is parted
        });
        if (folded > 0)
            t.fault("%ld elements lie folded", folded);
    };
}

// Balls whose quadrangles are nearly as large as they are.
static void coarse_quadrangles(trial &t)
{
    const double shift = t.d.between(2.5, 5);
    const int balls = 1 + t.d.one_of(2);
    for (int i = 0; i < balls; i++)
        t.m.patch(moved(sphere(1), {i * shift, 0, 0}), 0, -pi / 2, 2 * pi, pi / 2);
    if (balls > 1 && t.d.chance(0.7))
        t.m.periods.push_back({1, 2, {shift, 0, 0}, {}});
    t.set("element_generation", "full_quad");
    t.draws_options = false;
    t.size = t.d.chance(0.5) ? t.d.between(0.4, 0.8) : t.d.between(0.685, 0.695);
    t.is_special = true;
    t.also = [=, &t](const mesh_data &mesh) {
        for (int i = 1; i <= balls; i++)
            if (const double part = mesh.of_tag(i).area / t.m.truth(i).area; part < 0.75 || part > 1.02)
                t.fault("ball %d has %.3g of its area", i, part);
    };
}

// One of the README's options after the other, at an end of its range: a whole mesh, or a word on what is wrong.
static void options_at_their_ends(trial &t)
{
    static const std::map<std::string, std::array<std::string, 4>> ends = {{"integer", {"0", "-1", "2147483647", "1"}},
                                                                           {"number", {"0", "-1", "1e9", "1e-9"}},
                                                                           {"length", {"0", "-1", "1r", "1e-9r"}}};
    std::vector<readme_option> all = read_options();
    std::erase_if(all, [](const readme_option &o) { return o.name.starts_with("debug"); }); // they write files
    const size_t round = t.seed / all.size();
    const readme_option &o = all[t.seed % all.size()];
    std::string value = o.values;
    if (const auto found = ends.find(value); found != ends.end())
        value = found->second[round % 4];
    else if (value.find(", ") != value.npos)
        value = round % 2 ? value.substr(0, value.find(',')) : value.substr(value.rfind(' ') + 1);
    drilled_plates(t);
    t.set("min_size", "0.01r"); // of what is asked for, only so much
    t.set(o.name, value);
    t.draws_options = false;
    t.may_cross = t.may_refuse = t.is_special = true;
    t.also = [&t](const mesh_data &mesh) {
        double volume = 0;
        for (size_t i = 1; i <= t.m.faces.size(); i++)
            volume += t.m.truth(static_cast<int>(i)).flux;
        if (const double part = mesh.of_tag(0).flux / volume; !mesh.is_closed() || !(std::fabs(part - 1) < 0.2))
            t.fault("%.3g of the volume, %s", part, mesh.is_closed() ? "closed" : "open");
    };
}

// ---- Input meshes ----

// A plate or a bar upright on a regular polygon, whose two rims are divided differently, as by a line across one side.
static input_mesh upright(dice &d, int corners, double height, int most_cuts)
{
    input_mesh solid;
    const auto add = [&](const vec3 &x) {
        solid.vertices.push_back(x);
        return static_cast<int32_t>(solid.vertices.size());
    };
    std::vector<std::pair<double, int32_t>> rims[2]; // how far round, and the vertex
    for (int k = 0; k < 2; k++) {
        const vec3 middle = {0, 0, k * height};
        const int32_t hub = add(middle);
        for (int i = 0; i < corners; i++) {
            const double a = 2 * pi * i / corners, b = 2 * pi * (i + 1) / corners;
            const vec3 from = {std::cos(a), std::sin(a), 0}, to = {std::cos(b), std::sin(b), 0};
            std::set<double> cuts = {0};
            for (int n = d.one_of(most_cuts + 1); n > 0; n--)
                cuts.insert(d.between(0.1, 0.9));
            for (const double cut : cuts)
                rims[k].emplace_back(i + cut, add(middle + from + cut * (to - from)));
        }
        rims[k].emplace_back(corners, rims[k][0].second);
        for (size_t i = 1; i < rims[k].size(); i++)
            solid.triangles.push_back({hub, rims[k][i - k].second, rims[k][i - 1 + k].second});
    }
    for (size_t i = 0, j = 0; i + 1 < rims[0].size() || j + 1 < rims[1].size();) {
        const bool is_below =
            j + 1 == rims[1].size() || (i + 1 < rims[0].size() && rims[0][i + 1].first <= rims[1][j + 1].first);
        solid.triangles.push_back(
            {rims[0][i].second, is_below ? rims[0][i + 1].second : rims[1][j + 1].second, rims[1][j].second});
        (is_below ? i : j)++;
    }
    solid.triangle_tags.assign(solid.triangles.size(), 1);
    return solid;
}

// Judges the volume of what has the tag 1, after it was meshed anew; 0 when it opens.
static void mesh_anew(trial &t, input_mesh solid, const std::function<void(double volume)> &judge)
{
    for (vec3 &x : solid.vertices)
        x = t.m.where.out(x);
    t.input = [solid](orvel_context *context) { return solid.make(context); };
    t.is_special = true;
    t.draws_options = false;
    t.also = [judge](const mesh_data &mesh) { judge(mesh.is_closed() ? mesh.of_tag(1).flux / 3 : 0); };
}

static void foils(trial &t)
{
    const double thickness = t.d.evenly(1e-5, 0.1);
    const int corners = 3 + t.d.one_of(6);
    const input_mesh foil = upright(t.d, corners, thickness, 3);
    t.size = t.d.between(0.1, 0.3);
    t.tell("%.3g thick", thickness);
    mesh_anew(t, foil, [=, &t](double volume) {
        if (const double part = volume / (thickness * corners / 2 * std::sin(2 * pi / corners));
            !(std::fabs(part - 1) < 0.01))
            t.fault("%.4g of the volume", part);
    });
}

// A small part is meshed alike when it is alone, and when the model is up to some thousand times its size.
static void small_parts(trial &t)
{
    const double away = t.d.evenly(10, 3000);
    const int corners = t.d.chance(0.3) ? 4 : 12 + t.d.one_of(80);
    input_mesh part = upright(t.d, corners, t.d.evenly(0.05, 5), 1);
    t.size = t.d.between(0.15, 0.3);
    t.tell("%.3g away", away);
    t.set("min_size", t.in_units(0.01)); // it is relative to the model
    trial alone = t;
    double kept = 0;
    mesh_anew(alone, part, [&](double volume) { kept = volume; });
    alone.play();
    input_mesh other = upright(t.d, 4, 1, 0);
    for (vec3 &x : other.vertices)
        x.x += away;
    part.add(other);
    part.triangle_tags.resize(part.triangles.size(), 2);
    mesh_anew(t, part, [=, &t](double volume) {
        if (!(std::fabs(volume / kept - 1) < 0.005))
            t.fault("%.4g of the volume when it is alone", volume / kept);
    });
}

// ---- Parts in their sockets ----

// A part that fills its socket has one face in common with it, though both begin their circles where they like.
static void expect_contact(trial &t, int first, int second)
{
    t.is_special = true;
    t.m.how.hairs = false; // they may be wider than the tolerance
    t.set("process_3d_topology", "yes");
    t.set("remove_duplicate_cad_faces", "yes");
    t.also = [&t, first, second](const mesh_data &mesh) {
        double between = mesh.of_tag(0).area; // what is left of two faces may have a tag of its own
        for (int i = 1; i <= static_cast<int>(t.m.faces.size()); i++)
            between -= i == first || i == second ? 0 : t.m.truth(i).area;
        const double layers = between / t.m.truth(first).area;
        double open = 0;
        for (const auto &[side, elements] : mesh.sides)
            open += elements == 1 ? mesh.length_of(side) : 0;
        if (!(std::fabs(layers - 1) < 0.3))
            t.fault("%.3g layers between the parts", layers);
        if (open > 0)
            t.fault("sides of %.3g are open", open);
    };
}

// Pins, cones and rings, turned about their axis.
static void turned_pins(trial &t)
{
    const double start = t.d.between(0, 6), own = t.d.chance(0.2) ? start : t.d.between(0, 6), r = t.d.between(0.3, 1),
                 top = t.d.chance(0.5) ? r : t.d.between(0.3, 1.2);
    t.size = t.d.between(0.1, 0.25);
    if (t.d.chance(0.3)) { // a ring in the groove of a shaft
        const double small = t.d.between(0.15, 0.28);
        t.m.turn({line(0, -1, r, -1), line(r, -1, r, -small), arc(r, 0, small, -pi / 2, -3 * pi / 2),
                  line(r, small, r, 1), line(r, 1, 0, 1)},
                 start);
        t.m.turn({arc(r, 0, small, -pi / 2, pi / 2), arc(r, 0, small, pi / 2, 3 * pi / 2)}, own);
        t.size = 0.5 * small;
        t.tell("ring of %.3g", small);
        expect_contact(t, 3, 7);
        return;
    }
    t.m.turn({line(r, 0, 2, 0), line(2, 0, 2, 1), line(2, 1, top, 1), line(top, 1, r, 0)}, start);
    t.m.turn({line(0, 0, r, 0), line(r, 0, top, 1), line(top, 1, 0, 1)}, own);
    t.tell("%s turned by %.3g", r == top ? "pin" : "cone", own - start);
    expect_contact(t, 4, 6);
}

// Half balls, turned about their axis.
static void turned_balls(trial &t)
{
    const double r = t.d.between(0.5, 1), start = t.d.between(0, 6), own = t.d.between(0, 6);
    t.size = t.d.between(0.15, 0.25) * r;
    t.m.turn({line(0, -2, 2, -2), line(2, -2, 2, 0), line(2, 0, r, 0), arc(0, 0, r, 0, -pi / 2)}, start);
    t.m.turn({arc(0, 0, r, -pi / 2, 0), line(r, 0, 0, 0)}, own);
    t.tell("half a ball turned by %.3g", own - start);
    expect_contact(t, 4, 5);
}

// ---- The same models in other runs ----

static void any_model(trial &t)
{
    void (*const models[])(trial &) = {drilled_plates, shells,     lofted_strips, cones,
                                       rings,          assemblies, finned_pipes,  wires};
    models[t.d.one_of(static_cast<int>(std::size(models)))](t);
}

struct family {
    std::string name;
    void (*draw)(trial &);
};
static const family families[] = {
    {"drilled-plates", drilled_plates},
    {"shells", shells},
    {"lofted-strips", lofted_strips},
    {"cones", cones},
    {"rings", rings},
    {"lenses", lenses},
    {"stretched-balls", stretched_balls},
    {"cut-turns", cut_turns},
    {"slotted-plates", slotted_plates},
    {"pierced-pipes", pierced_pipes},
    {"spirals", spirals},
    {"assemblies", assemblies},
    {"turned-pins", turned_pins},
    {"turned-balls", turned_balls},
    {"finned-pipes", finned_pipes},
    {"lines-inside", lines_inside},
    {"halved-turns", halved_turns},
    {"wires", wires},
    {"declared-balls", declared_balls},
    {"declared-bends", declared_bends},
    {"crossing-sheets", crossing_sheets},
    {"refined-walls", refined_walls},
    {"refined-overlaps", refined_overlaps},
    {"walls-beside-overlaps", walls_beside_overlaps},
    {"counted-points", counted_points},
    {"boundary-layers", boundary_layers},
    {"turning-metrics", turning_metrics},
    {"waved-faces", waved_faces},
    {"coarse-quadrangles", coarse_quadrangles},
    {"options-at-their-ends", options_at_their_ends},
    {"foils", foils},
    {"small-parts", small_parts},
    {"updates", [](trial &t) { any_model(t), t.then = trial::update; }},
    {"curved-elements", [](trial &t) { any_model(t), t.set("element_order", "quadratic"); }},
    {"meshed-again", [](trial &t) { any_model(t), t.then = trial::remesh; }},
};

// Its last line: the family, the seed, seconds, what the mesh falls short of, the model, and what the mesher said
// first.
static bool is_sound(const family &f, int seed, bool is_loud)
{
    trial t;
    t.seed = seed;
    t.d.bits.seed(static_cast<unsigned>(seed));
    t.m.draw_manner(t.d);
    f.draw(t);
    t.draw_options();
    std::string asked = trial::written("size %.4g, unit %.3g, ", t.size, t.m.where.unit) + t.m.how.text() + t.about;
    for (const auto &[option, value] : t.options)
        asked += " " + option + "=" + value;
    std::fprintf(stderr, "%s %d: %s\n", f.name.c_str(), seed, asked.c_str()); // the mesher may crash
    t.play();
    std::printf("%s%s %d %.2f %s | %s | %s\n", is_loud ? t.said.c_str() : "", f.name.c_str(), seed, t.seconds,
                t.faults.empty() ? "ok" : ("SHORT: " + t.faults).c_str(), asked.c_str(),
                t.said.substr(0, t.said.find('\n')).c_str());
    return t.faults.empty();
}

// Arguments: none, for a list of the families; or one of them or `all`, a seed, and `loud` for all that the mesher
// says.
int main(int argc, char **argv)
{
    bool all_sound = true;
    for (const family &f : families)
        if (argc < 3)
            std::puts(f.name.c_str());
        else if (f.name == argv[1] || argv[1] == std::string("all"))
            all_sound &= is_sound(f, std::atoi(argv[2]), argc > 3);
    return all_sound ? 0 : 1;
}
