// Faces that only lie beside each other become neighbours.
#include "kordo/xyztopo/sewing.h"

#include "kordo/core/identities.h"
#include "kordo/xyztopo/topology_passes.h"
#include "support/allocation.h"
#include "support/kordo_models.h"

#include <map>
#include <random>
#include <set>

namespace
{

constexpr double pi = 3.141592653589793;

// The uv points of a face as its domain phase leaves them, with the vertices that follow from them.
void close_face(kordo_face &face)
{
    // The curves must form one loop in order, and the model must be numbered, as the ids are read
    // here. A face with a hole needs its loops closed apart.
    const int n = face.curves.count();
    for (int i = 0; i < n; i++) {
        // The remainder joins the last curve to the first; a single curve is joined to itself.
        const kordo_curve &a = *face.curves[i], &b = *face.curves[(i + 1) % n];
        // Points in the parameter plane and vertices in space are separate records, so both are
        // merged.
        kordo_face_merge_uv_points(face, a.uv_point_ids[1], b.uv_point_ids[0]);
        kordo_model_merge_xyz_vertices(*face.model, a.xyz_vertex_ids[1], b.xyz_vertex_ids[0]);
    }
}

// A cube in a slanted frame, from rectangles that are all apart. Each side is cut in `pieces` at random places, and
// each piece is moved off by up to half the gap.
void add_loose_cube(kordo_fixture &f, double gap, int pieces, unsigned seed)
{
    std::mt19937 random(seed);
    // Two pieces can be apart by up to the gap on each axis, thus by 1.73 times the gap in all.
    // With 1e-4 that stays well within the tolerance of 0.0005.
    std::uniform_real_distribution<double> shift(-gap / 2, gap / 2), place(-0.4, 0.4), angle(0, pi);
    const double a = angle(random), b = angle(random);
    const vec3 x{std::cos(a), std::sin(a), 0}, side{-std::sin(a), std::cos(a), 0}, up{0, 0, 1};
    // x, y and z are at right angles and right-handed, turned by a about the vertical and then by
    // b about x.
    const vec3 y = std::cos(b) * side + std::sin(b) * up, z = std::cos(b) * up - std::sin(b) * side;
    // Origin and two axes of each side, in pairs of opposite sides. The order of the axes makes u
    // cross v point out of the cube: y cross x is -z at the origin, x cross y is z at the far
    // side.
    const vec3 frames[6][3] = {{{0, 0, 0}, y, x}, {z, x, y},         {{0, 0, 0}, x, z},
                               {y, z, x},         {{0, 0, 0}, z, y}, {x, y, z}};
    for (const auto &[o, u, v] : frames) {
        std::vector<double> cuts = {0};
        // The offset of at most 0.4 keeps the cuts in order and apart. With 3 pieces the first
        // lies between 0.2 and 0.467 and the second between 0.533 and 0.8.
        for (int i = 1; i < pieces; i++)
            cuts.push_back((i + place(random)) / pieces);
        cuts.push_back(1);
        // The direction of the cuts is drawn for each side, so an edge cut in several pieces may
        // meet a whole one, or one that is cut elsewhere.
        const bool along_u = random() % 2;
        for (int i = 0; i < pieces; i++) {
            const vec2 low = along_u ? vec2{cuts[i], 0} : vec2{0, cuts[i]};
            const vec2 high = along_u ? vec2{cuts[i + 1], 1} : vec2{1, cuts[i + 1]};
            // The shift is drawn anew for each piece, so pieces of the same side are loose from
            // each other too.
            add_kordo_face(f, {.o = o + vec3{shift(random), shift(random), shift(random)}, .x = u, .y = v},
                           kordo_rectangle(low, high));
        }
    }
    // Numbering comes after the last face is added and before the corners are merged, because
    // close_face() works on the ids.
    number_kordo_model(f);
    for (kordo_face *face : f.model.faces)
        close_face(*face);
}

// A square below which two others lie side by side, apart from it and from each other.
void add_tee(kordo_fixture &f)
{
    f.process->options.process_3d_topology = 1;
    add_kordo_face(f, {}, kordo_rectangle({0, 0}, {1, 1}));
    // The upper edges of the two lower squares, 0 to 0.2 and 0.2 to 1, together cover the lower
    // edge of the first one. They coincide in space but share no vertices or edges yet.
    add_kordo_face(f, {}, kordo_rectangle({0, -1}, {0.2, 0}));
    add_kordo_face(f, {}, kordo_rectangle({0.2, -1}, {1, 0}));
    number_kordo_model(f);
    for (kordo_face *face : f.model.faces)
        close_face(*face);
}

kordo_wire *add_wire(kordo_fixture &f, const std::vector<vec3> &points)
{
    auto wire = owned<kordo_wire>::make();
    // The model takes over the wire below, so a plain pointer is kept for the rest of the work and
    // for the caller. It is valid as long as the model keeps the wire.
    kordo_wire *place = wire.get();
    place->model = &f.model;
    EXPECT_EQ(hash_resize(place->cells, 11, 11), 0);
    for (const vec3 &p : points)
        EXPECT_EQ(place->samples.append({place->xyz_length, p}), 0);
    // An index, not a count: four points give 3, and the loop below adds up three segments.
    place->last_sample = place->samples.count - 1;
    for (int i = 0; i < place->last_sample; i++)
        place->xyz_length += length(points[i + 1] - points[i]);
    EXPECT_EQ(f.model.wires.append(std::move(wire)), 0);
    return place;
}

// How many edges are used once, twice, ..
std::map<int, int> count_uses(const kordo_model &m)
{
    // Curves that were sewn share an edge, so its id is remembered and the edge is counted at the
    // first curve that has it. Curves without length are left out.
    std::set<int> seen;
    std::map<int, int> uses;
    for (const kordo_face *face : m.faces)
        for (const kordo_curve *curve : face->curves)
            if (kordo_curve_has_length(curve) && seen.insert(kordo_curve_xyz_edge(*curve).id).second)
                uses[kordo_curve_xyz_edge(*curve).use_count]++;
    return uses;
}

// Counts different vertices at the ends of curves that have length. Merged vertices give one id
// and count once; those that belong to wires alone are not seen.
int count_vertices(const kordo_model &m)
{
    std::set<int> seen;
    for (const kordo_face *face : m.faces)
        for (const kordo_curve *curve : face->curves)
            for (int end = 0; end < 2 && kordo_curve_has_length(curve); end++)
                seen.insert(kordo_curve_vertex(*curve, end).id);
    return static_cast<int>(seen.size());
}

using uses = std::map<int, int>;

} // namespace

TEST(sewing, closes_a_cube_of_loose_pieces)
{
    for (const int pieces : {1, 2, 3})
        for (const double gap : {0.0, 1e-4})
            for (unsigned seed = 1; seed <= 30; seed++) {
                SCOPED_TRACE(testing::Message() << pieces << " pieces, gap " << gap << ", seed " << seed);
                kordo_fixture f;
                f.process->options.process_3d_topology = 1;
                add_loose_cube(f, gap, pieces, seed);
                ASSERT_EQ(kordo_sew_xyz_topology(f.model), 0);
                const uses found = count_uses(f.model);
                // One entry in the map means that all edges are used equally often, and the next
                // check that this is twice: the surface is closed.
                ASSERT_EQ(found.size(), 1u);
                EXPECT_EQ(found.begin()->first, 2);
                // For a closed surface like a sphere, vertices less edges plus faces is 2. A cube
                // of whole sides gives 8 - 12 + 6; each further cut must keep the balance, which a
                // corner left unmerged would upset.
                EXPECT_EQ(count_vertices(f.model) - found.begin()->second + 6 * pieces, 2);
                EXPECT_EQ(check_kordo_model(f.model), "");
            }
}

TEST(sewing, leaves_wide_gaps_open)
{
    kordo_fixture f;
    f.process->options.process_3d_topology = 1;
    // The squares are 0.01 apart, far more than the tolerance, so all 3 * 4 edges stay single.
    for (int i = 0; i < 3; i++)
        add_kordo_face(f, {}, kordo_rectangle({1.01 * i, 0}, {1.01 * i + 1, 1}));
    number_kordo_model(f);
    ASSERT_EQ(kordo_sew_xyz_topology(f.model), 0);
    EXPECT_EQ(count_uses(f.model), (uses{{1, 12}}));
}

TEST(sewing, cuts_a_long_edge_where_two_short_ones_meet_it)
{
    kordo_fixture f;
    add_tee(f);
    ASSERT_EQ(kordo_sew_xyz_topology(f.model), 0);
    // The long edge is cut in two, which makes 13 curves of 12. Two pairs meet along it and one
    // pair between the lower squares, so 3 edges are used twice and 13 - 6 = 7 once.
    EXPECT_EQ(count_uses(f.model), (uses{{1, 7}, {2, 3}}));
    EXPECT_EQ(f.model.faces[0]->curves.count(), 5);
    // Two at the top, three along the cut edge and three at the bottom.
    EXPECT_EQ(count_vertices(f.model), 8);
}

// An edge that runs on past its corner passes a neighbour's corner more closely than the corner itself does.
TEST(sewing, prefers_a_corner_to_an_edge_that_passes_it)
{
    kordo_fixture f;
    f.process->options.process_3d_topology = 1;
    // The first side ends at x = 1.002 and the second starts at (1, 3e-5), yet close_face() makes
    // one corner of them.
    add_kordo_face(f, {}, {{{0, 0}, {1.002, 0}}, {{1, 3e-5}, {1, 1}}, {{1, 1}, {0, 1}}, {{0, 1}, {0, 0}}});
    // This corner is 2e-6 from the side that runs on, but 2.8e-5 from the corner of the first
    // face. Going by the smaller distance would cut that side; the 4 curves expected below show
    // that it stays whole.
    add_kordo_face(f, {.o = {1, 2e-6, 0}, .x = {0, 1, 0}, .y = {0, 0, 1}}, kordo_rectangle({0, 0}, {1, 1}));
    number_kordo_model(f);
    for (kordo_face *face : f.model.faces)
        close_face(*face);
    ASSERT_EQ(kordo_sew_xyz_topology(f.model), 0);
    EXPECT_EQ(count_uses(f.model), (uses{{1, 6}, {2, 1}}));
    EXPECT_EQ(f.model.faces[0]->curves.count(), 4);
}

// The upper face has a notch whose corner lies beside the place where the two lower ones meet its edge.
TEST(sewing, cuts_an_edge_beside_a_corner)
{
    for (const double gap : {0.0, 1e-4}) {
        kordo_fixture f;
        f.process->options.process_3d_topology = 1;
        // The notch comes down to 2e-4 above the lower edge, at x = 0.5 where the lower faces
        // meet. That is within the tolerance, so the corner competes with the edge for their
        // common vertex.
        const vec2 outline[] = {{0, 0}, {1, 0}, {1, 1}, {0.6, 1}, {0.5, 2e-4}, {0.4, 1}, {0, 1}, {0, 0}};
        std::vector<kordo_polyline> sides;
        for (int i = 0; i < 7; i++)
            sides.push_back({outline[i], outline[i + 1]});
        add_kordo_face(f, {}, sides);
        add_kordo_face(f, {.o = {0, 0, gap}}, kordo_rectangle({0, -1}, {0.5, 0}));
        add_kordo_face(f, {.o = {0, 0, gap}}, kordo_rectangle({0.5, -1}, {1, 0}));
        number_kordo_model(f);
        for (kordo_face *face : f.model.faces)
            close_face(*face);
        ASSERT_EQ(kordo_sew_xyz_topology(f.model), 0);
        ASSERT_EQ(kordo_close_self_periodic_faces(f.model), 0);
        // The 15 sides become 16 by the cut. Two pairs lie along the cut edge and one between the
        // lower faces, which leaves 16 - 6 = 10 single.
        EXPECT_EQ(count_uses(f.model), (uses{{1, 10}, {2, 3}})) << gap;
        EXPECT_EQ(check_kordo_model(f.model), "");
    }
}

// The neighbour's edge is within reach of the hole's corners, but sees the edge between them.
TEST(sewing, leaves_a_hole_beside_an_edge_alone)
{
    kordo_fixture f;
    f.process->options.process_3d_topology = 1;
    std::vector<kordo_polyline> sides = kordo_rectangle({0, 0}, {1, 1});
    // The upper side of the hole is 2e-4 below the edge of the square, so its corners are within
    // the tolerance of the neighbour's edge too.
    const vec2 hole[] = {{0.3, 0.5}, {0.3, 0.9998}, {0.7, 0.9998}, {0.7, 0.5}, {0.3, 0.5}};
    for (int i = 0; i < 4; i++)
        sides.push_back({hole[i], hole[i + 1]});
    kordo_face &lower = *add_kordo_face(f, {}, sides);
    add_kordo_face(f, {.o = {0, 0, 1e-5}}, kordo_rectangle({0, 1}, {1, 2}));
    number_kordo_model(f);
    for (int i = 0; i < 8; i++) {
        // The outline and the hole are loops of four curves each, and the index wraps within its
        // own loop: 3 goes to 0, and 7 to 4. close_face() would tie the two loops together.
        const kordo_curve &a = *lower.curves[i], &b = *lower.curves[i / 4 * 4 + (i + 1) % 4];
        kordo_face_merge_uv_points(lower, a.uv_point_ids[1], b.uv_point_ids[0]);
        kordo_model_merge_xyz_vertices(f.model, a.xyz_vertex_ids[1], b.xyz_vertex_ids[0]);
    }
    close_face(*f.model.faces[1]);
    ASSERT_EQ(kordo_sew_xyz_topology(f.model), 0);
    EXPECT_EQ(count_uses(f.model), (uses{{1, 10}, {2, 1}}));
    // 8 + 4 corners, of which the two pairs at the ends of the shared edge become one each; the
    // hole keeps its own.
    EXPECT_EQ(count_vertices(f.model), 10);
}

// A face that is narrower than the tolerance, between one neighbour on one side and three on the other, as where parts
// touch.
TEST(sewing, tells_the_sides_of_a_narrow_face_apart)
{
    const kordo_polyline line = kordo_segment({0, 0}, {1, 0}, 20), right = {{1, 0}, {1, 1}}, slope = {{1, 1}, {0, 0}};
    kordo_polyline arc;
    // The arc rises to 5e-4 in the middle, at k = 10, and meets the straight line at both ends.
    for (int k = 0; k <= 20; k++)
        arc.push_back({k / 20.0, 5e-4 * std::sin(k * pi / 20)});
    const kordo_polyline back(arc.rbegin(), arc.rend());
    for (unsigned seed = 1; seed <= 200; seed++) {
        std::mt19937 random(seed);
        std::uniform_real_distribution<double> shift(-5e-5, 5e-5);
        // The first face is the narrow one, between line and arc. The second lies along its arc,
        // and the other three along its line.
        std::vector<std::pair<vec3, std::vector<kordo_polyline>>> faces = {// second axis and sides
                                                                           {{0, 1, 0}, {line, back}},
                                                                           {{0, 1, 0}, {arc, right, slope}},
                                                                           {{0, -1, 0}, {line, right, slope}},
                                                                           {{0, 0, 1}, {line, right, slope}},
                                                                           {{0, 0, -1}, {line, right, slope}}};
        // The result must not depend on which face is sewn first.
        std::shuffle(faces.begin(), faces.end(), random);
        kordo_fixture f;
        f.process->options.process_3d_topology = 1;
        for (const auto &[y, sides] : faces)
            add_kordo_face(f, {.o = {shift(random), shift(random), shift(random)}, .y = y}, sides);
        number_kordo_model(f);
        for (kordo_face *face : f.model.faces)
            close_face(*face);
        ASSERT_EQ(kordo_sew_xyz_topology(f.model), 0);
        // The arc joins two faces and the line four. The right and sloping sides of the four large
        // faces make the 8 single edges.
        EXPECT_EQ(count_uses(f.model), (uses{{1, 8}, {2, 1}, {4, 1}})) << seed;
    }
}

// The same where the narrow face comes to a point, beside which its neighbours on the one side are divided, each a
// little elsewhere.
TEST(sewing, tells_the_sides_of_a_narrow_face_apart_beside_its_end)
{
    const kordo_polyline right = {{1, 0}, {1, 1}}, slope = {{1, 1}, {0, 0}}, arc = {{0, 0}, {0.5, 5e-4}, {1, 0}};
    for (unsigned seed = 1; seed <= 200; seed++) {
        std::mt19937 random(seed);
        // The three faces are each cut at a place of their own, at most 4e-4 apart, which must
        // become one vertex. There the arc is only 2e-5 above the line, as it rises by 1e-3 per
        // unit of length.
        std::uniform_real_distribution<double> place(0.02, 0.0204);
        std::vector<std::pair<vec3, std::vector<kordo_polyline>>> faces = {
            {{0, 1, 0}, {{{0, 0}, {1, 0}}, {{1, 0}, {0.5, 5e-4}, {0, 0}}}}, {{0, 1, 0}, {arc, right, slope}}};
        for (const vec3 &y : {vec3{0, -1, 0}, vec3{0, 0, 1}, vec3{0, 0, -1}}) {
            const vec2 cut = {place(random), 0};
            faces.push_back({y, {{{0, 0}, cut}, {cut, {1, 0}}, right, slope}});
        }
        std::shuffle(faces.begin(), faces.end(), random);
        kordo_fixture f;
        f.process->options.process_3d_topology = 1;
        for (const auto &[y, sides] : faces)
            add_kordo_face(f, {.y = y}, sides);
        number_kordo_model(f);
        for (kordo_face *face : f.model.faces)
            close_face(*face);
        ASSERT_EQ(kordo_sew_xyz_topology(f.model), 0);
        // The straight side of the narrow face is cut in two, each half used by four faces. The
        // arc is not cut, although the place of the cut is well within its reach.
        EXPECT_EQ(count_uses(f.model), (uses{{1, 8}, {2, 1}, {4, 2}})) << seed;
    }
}

TEST(sewing, closes_a_seam_whose_sides_are_divided_differently)
{
    // One side of the seam is cut at 0.4, the other at the corner. 0 means no cut there, 0.7 is
    // far off, and the last two are 0.00075 and 0.001 away, just too far to count as the same
    // place.
    for (const double corner : {0.0, 0.7, 0.40075, 0.399}) { // of the other side; the tolerance is 0.0005
        kordo_fixture f;
        std::vector<kordo_polyline> sides = {
            kordo_segment({0, 0}, {2 * pi, 0}, 32), kordo_segment({2 * pi, corner}, {2 * pi, 1}),
            kordo_segment({2 * pi, 1}, {0, 1}, 32), kordo_segment({0, 1}, {0, 0.4}), kordo_segment({0, 0.4}, {0, 0})};
        // The piece below the corner belongs before the one above it, right after the lower
        // circle, so that the sides still follow each other as close_face() needs.
        if (corner > 0)
            sides.insert(sides.begin() + 1, kordo_segment({2 * pi, 0}, {2 * pi, corner}));
        kordo_face &face = *add_kordo_face(f, {.kind = model_surface::cylinder}, sides);
        number_kordo_model(f);
        close_face(face);
        ASSERT_EQ(kordo_close_self_periodic_faces(f.model), 0);
        // The two circles stay single. The seam takes the cuts of both sides: at 0.4 alone it has
        // two pieces, with a corner as well three.
        EXPECT_EQ(count_uses(f.model), (uses{{1, 2}, {2, corner > 0 ? 3 : 2}})) << corner;
        EXPECT_EQ(check_kordo_model(f.model), "");
    }
}

// A long pin in the holes of two plates: all seams lie on one line, and the sides of each meet those of the others.
TEST(sewing, closes_seams_that_lie_on_those_of_other_parts)
{
    kordo_fixture f;
    f.process->options.process_3d_topology = 1;
    // The pin reaches from 0 to 1, the plates from 0 to 0.4 and from 0.4 to 1. The ends of the pin
    // meet the outer ends of the plates, and the plates meet each other at 0.4, so no edge is left
    // single.
    for (const auto &[low, high] : {std::pair{0.0, 1.0}, {0.0, 0.4}, {0.4, 1.0}})
        add_kordo_face(f, {.kind = model_surface::cylinder}, kordo_rectangle({0, low}, {2 * pi, high}, 40));
    number_kordo_model(f);
    for (kordo_face *face : f.model.faces)
        close_face(*face);
    ASSERT_EQ(kordo_sew_xyz_topology(f.model), 0);
    ASSERT_EQ(kordo_close_self_periodic_faces(f.model), 0);
    EXPECT_EQ(count_uses(f.model).count(1), 0U);
    EXPECT_EQ(check_kordo_model(f.model), "");
}

// Two pipes and a disc meet at a circle, whose ends only the closure of the pipes joins; and of two pipes on one
// another one stays, although each may have an edge of the other's seam.
TEST(sewing, closes_circles_and_seams_of_several_faces)
{
    const std::vector<kordo_polyline> pipe = kordo_rectangle({0, 0}, {2 * pi, 1}, 40);
    std::vector<vec2> circle;
    for (int k = 0; k <= 40; k++)
        circle.push_back({std::cos(k * pi / 20), std::sin(k * pi / 20)});
    for (const double gap : {0.0, 1e-9, 4e-4}) {
        const struct {
            const char *what;
            std::vector<std::pair<model_surface, std::vector<kordo_polyline>>> faces;
            uses found;
        } cases[] = {
            {"pipes and a disc",
             {{{.kind = model_surface::cylinder}, pipe},
              {{.kind = model_surface::cylinder, .o = {0, gap, -1}}, pipe},
              {{.o = {gap, 0, 0}}, {circle}}},
             {{1, 2}, {2, 2}, {3, 1}}},
            {"a pipe twice",
             {{{.kind = model_surface::cylinder}, pipe}, {{.kind = model_surface::cylinder, .o = {gap, 0, 0}}, pipe}},
             {{1, 2}, {2, 1}}},
        };
        for (const auto &c : cases) {
            kordo_fixture f;
            f.process->options.process_3d_topology = 1;
            for (const auto &[surface, sides] : c.faces)
                add_kordo_face(f, surface, sides);
            number_kordo_model(f);
            for (kordo_face *face : f.model.faces)
                close_face(*face);
            // Sewing between faces comes first; closing the pipes on themselves is left to the
            // topology pass that follows, and the counts hold after both.
            ASSERT_EQ(kordo_sew_xyz_topology(f.model), 0);
            ASSERT_EQ(kordo_process_topology(f.model, 0, 0), 0);
            EXPECT_EQ(count_uses(f.model), c.found) << c.what << ", gap " << gap;
            EXPECT_EQ(check_kordo_model(f.model), "");
        }
    }
}

// Two pipes, a funnel and a disc around a circle that has two parts.
TEST(sewing, joins_all_faces_around_a_circle)
{
    constexpr double turn = 2 * pi, part = 0.4 * turn;
    const kordo_polyline seam = {{turn, 0}, {turn, 1}}, end = kordo_segment({turn, 1}, {0, 1}, 40),
                         back = {{0, 1}, {0, 0}};
    // The lower circle is cut at 0.4 of the turn. With 16 and 24 segments its points are still
    // evenly spaced, as 40 in one piece would be.
    const std::vector<kordo_polyline> pipe = {kordo_segment({0, 0}, {part, 0}, 16),
                                              kordo_segment({part, 0}, {turn, 0}, 24), seam, end, back};
    std::vector<kordo_polyline> disc(2);
    // The disc takes its boundary from the first two sides of the pipe, so it is divided at the
    // same place and has the same points.
    for (int k = 0; k < 2; k++)
        for (const vec2 &uv : pipe[k])
            disc[k].push_back({std::cos(uv.x), std::sin(uv.x)});
    for (unsigned seed = 1; seed <= 100; seed++) {
        std::mt19937 random(seed);
        std::uniform_real_distribution<double> shift(-1e-5, 1e-5);
        std::vector<std::pair<model_surface, std::vector<kordo_polyline>>> faces = {
            {{.kind = model_surface::cylinder}, pipe},
            {{.kind = model_surface::cylinder, .z = {0, 0, -1}}, pipe},
            {{.kind = model_surface::cone, .height = 2}, pipe},
            {{}, disc}};
        std::shuffle(faces.begin(), faces.end(), random);
        kordo_fixture f;
        f.process->options.process_3d_topology = 1;
        for (auto &[surface, sides] : faces) {
            // Set after shuffling, so each face is moved by a shift of its own, up to 2e-5 from
            // another on each axis.
            surface.o = {shift(random), shift(random), shift(random)};
            add_kordo_face(f, surface, sides);
        }
        number_kordo_model(f);
        for (kordo_face *face : f.model.faces)
            close_face(*face);
        ASSERT_EQ(kordo_sew_xyz_topology(f.model), 0);
        ASSERT_EQ(kordo_process_topology(f.model, 0, 0), 0);
        // Both parts of the circle are used by all four faces. The three seams are used twice, and
        // the far ends of the three tubes once.
        EXPECT_EQ(count_uses(f.model), (uses{{1, 3}, {2, 3}, {4, 2}})) << seed;
    }
}

TEST(sewing, joins_any_number_of_faces_along_one_edge)
{
    kordo_fixture f;
    f.process->options.process_3d_topology = 1;
    for (const vec3 &y : {vec3{0, 1, 0}, vec3{0, 0, 1}, vec3{0, -1, 0}})
        add_kordo_face(f, {.y = y}, kordo_rectangle({0, 0}, {1, 1}));
    number_kordo_model(f);
    ASSERT_EQ(kordo_sew_xyz_topology(f.model), 0);
    // The three squares share the side along the x axis only: 12 sides, 3 of which become one
    // edge, leave 9 single.
    EXPECT_EQ(count_uses(f.model), (uses{{1, 9}, {3, 1}}));
}

// Three of the faces have a short piece where the last one, some way off, has two.
TEST(sewing, joins_a_face_to_others_that_are_sewn_already_and_have_less_points)
{
    kordo_fixture f;
    f.process->options.process_3d_topology = 1;
    for (const vec3 &y : {vec3{0, 1, 0}, vec3{0, 0, 1}, vec3{0, 0, -1}, vec3{0, -1, 0}}) {
        const bool is_last = y.y < 0;
        std::vector<kordo_polyline> sides = {
            {{0, 0}, {0.3, 0}}, {{0.3, 0}, {0.303, 0}}, {{0.303, 0}, {1, 0}}, {{1, 0}, {1, 1}}, {{1, 1}, {0, 0}}};
        if (is_last) {
            // The last face has a point at 0.3015, halfway along the short piece. The others have
            // none there and must be cut, although they are sewn to each other already.
            sides[1].back() = {0.3015, 0};
            sides.insert(sides.begin() + 2, {{0.3015, 0}, {0.303, 0}});
        }
        add_kordo_face(f, {.o = {0, is_last ? -2e-4 : 0, 0}, .y = y}, sides);
    }
    number_kordo_model(f);
    for (kordo_face *face : f.model.faces)
        close_face(*face);
    ASSERT_EQ(kordo_sew_xyz_topology(f.model), 0);
    // The common line ends up in four pieces, cut at 0.3, 0.3015 and 0.303, each used by all four
    // faces. The two other sides of each face stay single.
    EXPECT_EQ(count_uses(f.model), (uses{{1, 8}, {4, 4}}));
}

TEST(sewing, leaves_the_tolerances_as_they_were)
{
    every_allocation_fails_in_turn([] {
        // Suspends the countdown to the failing allocation while the model is set up, and keeps
        // its state to put back below. So the failures fall into the sewing.
        const int64_t n = orvel_memory_fail_after(-1);
        kordo_fixture f;
        // This value has no exact binary form, and the comparison below is exact, so a tolerance
        // scaled for the work and scaled back could show by its last digit.
        f.process->options.sewing_tolerance.absolute = 1.0 / 3000;
        add_tee(f);
        orvel_memory_fail_after(n);
        const int status = kordo_sew_xyz_topology(f.model);
        EXPECT_EQ(f.process->options.sewing_tolerance.absolute, 1.0 / 3000);
        EXPECT_EQ(f.process->options.sewing_tolerance_discrete.absolute, 2e-3);
        // A failure may leave the sewing half done, but the model must still be consistent.
        if (status != 0) {
            EXPECT_EQ(check_kordo_model(f.model), "");
        }
        return status;
    });
}

// Whole surfaces, whose sides lie on each other in space.
TEST(sewing, closes_faces_that_meet_themselves)
{
    std::mt19937 random(5);
    std::uniform_real_distribution<double> angle(0, pi);
    for (int i = 0; i < 30; i++) {
        const double a = angle(random);
        const vec3 x{std::cos(a), std::sin(a), 0}, y{-std::sin(a), std::cos(a), 0};
        for (const bool torus : {false, true}) {
            kordo_fixture f;
            kordo_face &face =
                *add_kordo_face(f, {.kind = torus ? model_surface::torus : model_surface::cylinder, .x = x, .y = y},
                                kordo_rectangle({0, 0}, {2 * pi, torus ? 2 * pi : 1}, 40));
            number_kordo_model(f);
            close_face(face);
            ASSERT_EQ(kordo_close_self_periodic_faces(f.model), 0);
            // On a torus both pairs of sides join, which leaves two edges used twice and a single
            // vertex. On a cylinder the seam joins, and the two circles stay single with a vertex
            // each.
            EXPECT_EQ(count_uses(f.model), torus ? (uses{{2, 2}}) : (uses{{1, 2}, {2, 1}})) << i;
            EXPECT_EQ(count_vertices(f.model), torus ? 1 : 2) << i;
        }
    }
    kordo_fixture f; // a way through the parameter plane that stays beside the gap leads round nothing
    // The second curve ends 1e-4 above the start of the first, within the tolerance. close_face()
    // is left out, so that nothing has merged the two ends beforehand.
    kordo_face &plane = *add_kordo_face(f, {}, {{{0, 0}, {1, 0}}, {{1, 0}, {1, 1}, {0, 1}, {0, 1e-4}}});
    number_kordo_model(f);
    ASSERT_EQ(kordo_close_self_periodic_faces(f.model), 0);
    EXPECT_NE(kordo_curve_vertex(*plane.curves[0], 0).id, kordo_curve_vertex(*plane.curves[1], 1).id);
}

TEST(sewing, joins_wires_to_each_other_and_to_edges)
{
    for (const double gap : {0.0, 4e-6, 4e-5, 4e-4}) {
        SCOPED_TRACE(gap);
        kordo_fixture f;
        f.process->options.process_3d_topology = 1;
        add_kordo_face(f, {}, kordo_rectangle({0, 0}, {1, 1}));
        add_kordo_face(f, {.y = {0, 0, 1}}, kordo_rectangle({0, 0}, {1, 1}));
        // Starts beside the middle of an edge, where there is no vertex until the edges of both
        // faces are cut at 0.4. The next wire ends beside an existing corner.
        const kordo_wire &middle = *add_wire(f, {{0.4, -gap, 0}, {0.4, -1, -1}});
        const kordo_wire &corner = *add_wire(f, {{1, -1, -1}, {1, -gap, 0}});
        const kordo_wire &next = *add_wire(f, {{0.4 + gap, -1, -1}, {1, -1, -1 - gap}});
        number_kordo_model(f);
        for (kordo_face *face : f.model.faces)
            close_face(*face);
        ASSERT_EQ(kordo_sew_xyz_topology(f.model), 0);
        ASSERT_EQ(kordo_sew_wires_by_proximity(f.model), 0);
        ASSERT_EQ(kordo_sew_wires_by_projection(f.model), 0);
        const auto vertex = [&f](const kordo_wire &wire, int end) {
            // Merged ids lead to the same vertex, so pointers can be compared below.
            return f.model.xyz_vertices[wire.xyz_vertex_ids[end]];
        };
        EXPECT_EQ(count_uses(f.model), (uses{{1, 6}, {2, 2}}));
        // The two squares have 6 corners together, and the cut at 0.4 adds one.
        EXPECT_EQ(count_vertices(f.model), 7);
        EXPECT_EQ(vertex(middle, 0)->edge_ids.count(), 5); // two curves cut in two, and the wire
        EXPECT_EQ(vertex(middle, 1), vertex(next, 0));
        EXPECT_EQ(vertex(corner, 0), vertex(next, 1));
        EXPECT_EQ(vertex(corner, 1)->id, kordo_curve_vertex(*f.model.faces[0]->curves[1], 0).id);
    }
}

// Beams of a frame, up to six of which meet in a node, and a ring given as one wire.
TEST(sewing, joins_any_number_of_wires)
{
    constexpr int nodes = 3; // along each axis
    std::mt19937 random(3);
    for (const double gap : {0.0, 1e-9, 1e-5, 5e-4})
        for (int frame = 0; frame < 10; frame++) {
            // Two ends at a node differ by up to half the gap on each axis. For 5e-4 that is at
            // most 4.3e-4 in all, still within the tolerance.
            std::uniform_real_distribution<double> shift(-gap / 4, gap / 4);
            const auto near = [&](const vec3 &p) { return p + vec3{shift(random), shift(random), shift(random)}; };
            kordo_fixture f;
            std::vector<const kordo_wire *> wires;
            for (int i = 0; i < nodes * nodes * nodes; i++) {
                // Takes the number apart in base 3, with whole divisions before the product: 14
                // gives (2, 1, 1).
                const vec3 node{i % nodes * 1.0, i / nodes % nodes * 1.0, i / nodes / nodes * 1.0};
                for (int axis = 0; axis < 3; axis++) {
                    vec3 next = node;
                    next[axis]++;
                    // Beams go towards the higher neighbour only, so none is added twice. The 54
                    // beams have 108 ends, which must come down to 27 vertices.
                    if (next[axis] < nodes)
                        wires.push_back(add_wire(f, {near(node), near(next)}));
                }
            }
            // Lies apart from the frame, which ends at 2. Its own two ends are half a gap from
            // each other and must become one vertex.
            const kordo_wire &ring = *add_wire(f, {{5, 0, 0}, {6, 0, 0}, {6, 1, 0}, {5, gap / 2, 0}});
            number_kordo_model(f);
            ASSERT_EQ(kordo_sew_wires_by_proximity(f.model), 0);
            std::set<int> vertices;
            for (const kordo_wire *wire : wires)
                for (const int id : wire->xyz_vertex_ids)
                    vertices.insert(f.model.xyz_vertices[id]->id);
            EXPECT_EQ(vertices.size(), 27U) << gap;
            EXPECT_EQ(f.model.xyz_vertices[ring.xyz_vertex_ids[0]], f.model.xyz_vertices[ring.xyz_vertex_ids[1]]);
        }
}

// Where a rounding runs out, an edge that the caller calls a point may be longer than the tolerance.
TEST(sewing, takes_declared_points_for_points)
{
    for (const uint32_t flags : {0u, kordo_curve_degenerated_candidate}) {
        kordo_fixture f;
        // The short side is 2e-3 long, four times the tolerance, so its length alone does not make
        // it a point.
        kordo_face &face = *add_kordo_face(f, {}, {{{0, 0}, {1, 0}}, {{1, 0}, {1, 2e-3}}, {{1, 2e-3}, {0, 0}}});
        number_kordo_model(f);
        close_face(face);
        kordo_curve &curve = *face.curves[1];
        // Set after the model is built and before the detection reads it. With the flag the side
        // loses its length and its two ends become one vertex; without it both stay as they are.
        curve.flags |= flags;
        ASSERT_EQ(kordo_detect_degenerated_curves(face), 0);
        EXPECT_EQ(kordo_curve_has_length(&curve), flags == 0);
        EXPECT_EQ(kordo_curve_vertex(curve, 0).id == kordo_curve_vertex(curve, 1).id, flags != 0);
    }
}
