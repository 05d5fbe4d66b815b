// Groups of faces or edges that the caller declares to be images of one another: however differently his CAD cuts the
// two sides, their meshes are the same, point by point.
#include "function_edges.h"
#include "support/periodic_pairs.h"

#include <array>
#include <map>
#include <random>

namespace
{

using point_function = vec3 (*)(const vec3 &);

// Turns a map into a callback of the library's signature. The map is a template argument because a
// plain function pointer carries no state; the user data stays unused. Returning 0 reports
// success, whereas a failing case below returns -5.
template <point_function map> int transformation(const double in[3], double out[3], void *)
{
    const vec3 image = map({in[0], in[1], in[2]});
    std::copy_n(image.data(), 3, out);
    return 0;
}

// Faces with the ids 7, 14, 21 ... and the tags 1, 2, 3 ...
constexpr int id_step = 7;

// The map serves the comparison in expect_same_mesh, while function is what the library gets. So
// map has to be right even where function is null, and the two may disagree for a declaration
// meant to fail.
struct declaration {
    std::vector<int32_t> from, to;
    point_function map;
    orvel_cad_transformation_fn function; // null: the preprocessing finds the shift
};

void declare_faces(const session_on_model &on, const declaration &d)
{
    ASSERT_EQ(orvel_cad_add_face_multiple_periodicity_with_transformation_function(
                  on.model->cad, d.from.data(), static_cast<int32_t>(d.from.size()), d.to.data(),
                  static_cast<int32_t>(d.to.size()), d.function, nullptr),
              0);
}

// The library gets the address of the stored surface, so the model's container must keep its
// elements in place while more faces follow.
orvel_cad_face *add_face(cad_model &model, const model_surface &surface)
{
    model.surfaces.push_back(surface);
    // Taken after the push, so tags begin at 1 and the third face gets id 21. triangles_of and the
    // declarations rely on this ratio.
    const int tag = static_cast<int>(model.surfaces.size());
    orvel_cad_face *face = orvel_cad_face_new(model.cad, id_step * tag, evaluate_model_surface, &model.surfaces.back());
    orvel_cad_face_set_tag(face, tag);
    orvel_cad_face_set_uid(face, static_cast<uint32_t>(tag));
    return face;
}

using triangle = std::array<vec3, 3>;

std::vector<triangle> triangles_of(orvel_mesh *mesh, const std::vector<int32_t> &faces)
{
    std::vector<triangle> found;
    int32_t count = 0;
    orvel_mesh_get_triangle_count(mesh, &count);
    for (int32_t i = 1; i <= count; i++) {
        int32_t tag = 0, vertices[3];
        triangle corners;
        orvel_mesh_get_triangle_tag(mesh, i, &tag);
        orvel_mesh_get_triangle_vertices(mesh, i, vertices);
        for (size_t k = 0; k < 3; k++)
            orvel_mesh_get_vertex_coordinates(mesh, vertices[k], corners[k].data());
        // The mesh reports tags while declarations speak of ids: tag 2 is looked up as 14.
        if (std::find(faces.begin(), faces.end(), id_step * tag) != faces.end())
            found.push_back(corners);
    }
    return found;
}

// How far the corners of one triangle lie from those of another one.
double distance(const triangle &a, const triangle &b)
{
    // Finds the nearest corner of b for each corner of a and keeps the worst. The corners' order
    // plays no part, which matters because opposite sides of a box face opposite ways and their
    // triangles run in opposite senses.
    double largest = 0;
    for (const vec3 &p : a)
        largest = std::max(largest, std::min({length(p - b[0]), length(p - b[1]), length(p - b[2])}));
    return largest;
}

// Moves one side's triangles by the map and looks for a partner of each on the other side. The
// counts are compared first, so surplus triangles there are noticed too; an empty mesh fails
// instead of passing for want of anything to compare.
void expect_same_mesh(const session_on_model &on, orvel_mesh *mesh, const declaration &d, double tolerance)
{
    const auto from = triangles_of(mesh, d.from), to = triangles_of(mesh, d.to);
    ASSERT_GT(from.size(), 0u);
    ASSERT_EQ(from.size(), to.size()) << on.said;
    for (triangle t : from) {
        for (vec3 &p : t)
            p = d.map(p);
        EXPECT_TRUE(
            std::any_of(to.begin(), to.end(), [&](const triangle &other) { return distance(t, other) < tolerance; }));
    }
}

// A box of unit squares, two a direction, whose edges are cut, each at places of its own. An edge runs along an axis
// from a point of the grid.
constexpr int squares = 2;

// Points of the grid take 1 to 27, the pieces of an edge up to three numbers from first_piece on,
// and the points between pieces lie above 10000. first_id grows by 24000 from one box to the next,
// so their numbers don't collide.
struct lattice {
    int first_id = 0; // of its edges and points; boxes of one model stand one above the other
    vec3 place;
    std::map<std::pair<int, int>, std::vector<double>> cuts; // by point and axis, from 0 to 1
    std::vector<int32_t> sides[3][2];                        // faces across each axis, near and far

    static int point(const int (&at)[3]) { return 1 + at[0] + (squares + 1) * (at[1] + (squares + 1) * at[2]); }
    // Leaves ten numbers for the pieces of an edge: point 1 along y gives 40 to 49.
    static int first_piece(int point, int axis) { return 10 * (3 * point + axis); }
    std::vector<int32_t> all_faces() const
    {
        std::vector<int32_t> all;
        for (const auto &ends : sides)
            for (const std::vector<int32_t> &side : ends)
                all.insert(all.end(), side.begin(), side.end());
        return all;
    }
    // An edge without cuts still yields {0, 1}, one whole piece. The cuts have to be sorted and
    // strictly inside, or pieces would have no length or run backwards.
    std::vector<double> places(int point, int axis) const
    {
        std::vector<double> all = {0};
        if (const auto found = cuts.find({point, axis}); found != cuts.end())
            all.insert(all.end(), found->second.begin(), found->second.end());
        all.push_back(1);
        return all;
    }
    void cut_at_random(unsigned seed)
    {
        std::mt19937 random(seed);
        for (int i = 1; i <= 27; i++)
            for (int axis = 0; axis < 3; axis++) {
                std::vector<double> &places = cuts[{i, axis}];
                // None, one or two cuts at multiples of 1/97, from 1/97 to 96/97, so none falls on
                // an end.
                for (unsigned k = random() % 3; k > 0; k--)
                    places.push_back(static_cast<double>(1 + random() % 96) / 97);
                std::sort(places.begin(), places.end());
                // Equal draws would make a piece of no length. std::unique drops neighbours only,
                // hence the sort before it.
                places.erase(std::unique(places.begin(), places.end()), places.end());
            }
    }
};

// Neighbouring faces call this with the same point and axis and so arrive at the same ids for
// pieces and points, which is what joins them; the parameters alone differ from plane to plane.
void add_edge(orvel_cad_face *face, const model_surface &plane, const lattice &box, const int (&at)[3], int axis)
{
    int next[3] = {at[0], at[1], at[2]};
    next[axis]++;
    const int start = box.point(at), id = box.first_piece(start, axis);
    const vec3 from = box.place + vec3{1.0 * at[0], 1.0 * at[1], 1.0 * at[2]};
    const vec3 to = box.place + vec3{1.0 * next[0], 1.0 * next[1], 1.0 * next[2]};
    const std::vector<double> places = box.places(start, axis);
    const int pieces = static_cast<int>(places.size()) - 1;
    // Names the point at place i. With one cut on the edge from point 1 along y, id is 40 and the
    // places get 1, 10041 and 4: the ends are grid points, shared with other edges.
    const auto end = [&](int i) { return i == 0 ? start : i == pieces ? box.point(next) : 10000 + id + i; };
    for (int i = 0; i < pieces; i++) {
        vec3 xyz[2];
        vec2 uv[2];
        for (int k = 0; k < 2; k++) {
            xyz[k] = from + places[static_cast<size_t>(i + k)] * (to - from);
            uv[k] = {dot(xyz[k] - plane.o, plane.x), dot(xyz[k] - plane.o, plane.y)};
        }
        orvel_cad_edge *edge = orvel_cad_edge_new_newton1(face, box.first_id + id + i, 2, uv[0].data(), xyz[0].data());
        orvel_cad_edge_set_extremities(edge, box.first_id + end(i), box.first_id + end(i + 1));
    }
}

void add_lattice(cad_model &model, lattice &box)
{
    const int first_face = static_cast<int>(model.surfaces.size());
    box.first_id = 1000 * first_face;
    // A box has 24 faces, so the next one stands 4.8 higher and, being 2 high, they keep apart.
    box.place = {0, 0, 0.2 * first_face};
    for (int face = 0; face < 6 * squares * squares; face++) {
        // The number is taken apart into an axis, a side and one of four squares. Face 10 has
        // normal 1, far 1 and square 1, which makes u 2, v 0 and at {0, 2, 1}.
        const int normal = face % 3, far = face / 3 % 2;
        const int u = (normal + (far ? 1 : 2)) % 3, v = (normal + (far ? 2 : 1)) % 3; // u x v points outwards
        int at[3];
        at[normal] = far * squares;
        at[u] = face / 6 % squares;
        at[v] = face / 6 / squares;
        model_surface plane;
        plane.o = box.place + vec3{1.0 * at[0], 1.0 * at[1], 1.0 * at[2]};
        plane.x = plane.y = {};
        plane.x[u] = plane.y[v] = 1;
        orvel_cad_face *cad_face = add_face(model, plane);
        box.sides[normal][far].push_back(id_step * (first_face + face + 1));
        for (const int axis : {u, v})
            for (int side = 0; side < 2; side++) {
                int from[3] = {at[0], at[1], at[2]};
                // The sum less the axis is the other one of u and v, so this steps to the square's
                // opposite edge.
                from[u + v - axis] += side;
                add_edge(cad_face, plane, box, from, axis);
            }
    }
    model.area += 6 * squares * squares;
    model.euler += 2;
    model.closed = true;
    // Measured from the origin and overwritten by each box, so it spans the whole stack because
    // the last box is the highest.
    model.diagonal = length(box.place + squares * vec3{1, 1, 1});
}

template <int axis> vec3 across(const vec3 &p)
{
    vec3 image = p;
    image[axis] += squares;
    return image;
}

constexpr double sixth = 3.141592653589793 / 3;

vec3 sixth_turn(const vec3 &p)
{
    return {std::cos(sixth) * p.x - std::sin(sixth) * p.y, std::sin(sixth) * p.x + std::cos(sixth) * p.y, p.z};
}

// Takes (0, y, z) to (y, 0, z), so the side at x = 0 to the one at y = 0. Their common edge is its
// own image.
vec3 quarter_turn(const vec3 &p)
{
    return {p.y, -p.x, p.z};
}

} // namespace

TEST(declared_periodicity, boxes)
{
    for (unsigned seed = 0; seed < 24; seed++) {
        SCOPED_TRACE(seed);
        lattice box;
        box.cut_at_random(seed);
        session_on_model on(empty_model);
        add_lattice(*on.model, box);
        const auto &sides = box.sides;
        // Seeds take the four cases in turn. Where two directions are periodic, a cut in one edge
        // along z has to appear at all four corners of the box, since each of these edges lies on
        // two declared sides.
        const std::vector<declaration> cases[] = {
            {{sides[0][0], sides[0][1], across<0>, nullptr}},
            {{sides[0][0], sides[0][1], across<0>, transformation<across<0>>},
             {sides[1][0], sides[1][1], across<1>, transformation<across<1>>}},
            {{sides[0][0], sides[0][1], across<0>, nullptr},
             {sides[1][0], sides[1][1], across<1>, nullptr},
             {sides[2][0], sides[2][1], across<2>, nullptr}},
            {{sides[0][0], sides[1][0], quarter_turn, transformation<quarter_turn>}}, // both sides have one edge
        };
        for (const declaration &d : cases[seed % 4])
            declare_faces(on, d);
        on.set("global_physical_size", "0.4");
        ASSERT_EQ(on.compute(), 0);
        EXPECT_EQ(on.said, "");
        EXPECT_EQ(check_mesh(on.mesh(), *on.model, 1e-9), "");
        for (const declaration &d : cases[seed % 4])
            expect_same_mesh(on, on.mesh(), d, 1e-9);
    }
}

// What one declaration cuts, others follow, however many there are.
TEST(declared_periodicity, many_boxes)
{
    session_on_model on(empty_model);
    std::vector<declaration> all;
    for (unsigned seed = 0; seed < 6; seed++) {
        lattice box;
        box.cut_at_random(seed);
        add_lattice(*on.model, box);
        all.push_back({box.sides[0][0], box.sides[0][1], across<0>, nullptr});
        all.push_back({box.sides[1][0], box.sides[1][1], across<1>, nullptr});
        all.push_back({box.sides[2][0], box.sides[2][1], across<2>, nullptr});
    }
    for (const declaration &d : all)
        declare_faces(on, d);
    on.set("global_physical_size", "0.4");
    ASSERT_EQ(on.compute(), 0);
    EXPECT_EQ(on.said, "");
    EXPECT_EQ(check_mesh(on.mesh(), *on.model, 1e-9), "");
    for (const declaration &d : all)
        expect_same_mesh(on, on.mesh(), d, 1e-9);
}

// Whole bodies have no boundary from which to start.
TEST(declared_periodicity, bodies)
{
    session_on_model on(empty_model);
    lattice boxes[2];
    for (unsigned i = 0; i < 2; i++) {
        boxes[i].cut_at_random(i);
        add_lattice(*on.model, boxes[i]);
    }
    // The boxes are cut from different seeds, so cuts of either have to turn up in the other.
    const declaration d{boxes[0].all_faces(), boxes[1].all_faces(),
                        [](const vec3 &p) {
                            // add_lattice puts the second box at 0.2 times the 24 faces before it.
                            return p + vec3{0, 0, 4.8};
                        },
                        nullptr};
    declare_faces(on, d);
    on.set("global_physical_size", "0.4");
    ASSERT_EQ(on.compute(), 0);
    EXPECT_EQ(on.said, "");
    expect_same_mesh(on, on.mesh(), d, 1e-9);
}

// Three rows of six staves of a cylinder, each stave the image of the one before, round to the first. Their edges are
// cut at random.
TEST(declared_periodicity, rings)
{
    constexpr int staves = 6, rows = 3;
    for (unsigned seed = 0; seed < 10; seed++) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        session_on_model on(empty_model);
        std::deque<function_edge> edges;
        std::map<int, std::vector<double>> cuts; // of an edge, by its first id
        const auto corner = [](int row, int stave) { return 1 + 10 * row + stave % staves; };
        // Staves that share an edge reach the same id, even where the ring closes, and with it the
        // same cuts and points.
        const auto add = [&](orvel_cad_face *face, int row, int stave, bool upright) {
            const int id = 1000 * (1 + upright) + 10 * corner(row, stave);
            // The parameters don't wrap though the ids do: the right side of the last stave lies
            // at a full turn, so that the face's outline closes.
            const vec2 a{stave * sixth, 1.0 * row}, b = a + (upright ? vec2{0, 1} : vec2{sixth, 0});
            std::vector<double> &places = cuts[id];
            // The first face to draw an edge picks its cuts and a later one finds them. Without
            // cuts the entry still holds 0 and 1, so it isn't drawn again.
            if (places.empty()) {
                places = {0};
                // At most one cut a quarter, between 0.2 and 0.8 of it: 0.3 to 0.45 for k = 1. So
                // they come out sorted and at least 0.1 apart.
                for (int k = 0; k < 4; k++)
                    if (random() % 2)
                        places.push_back((0.2 + k + random() % 97 / 160.0) / 4);
                places.push_back(1);
            }
            const size_t pieces = places.size() - 1;
            for (size_t i = 0; i < pieces; i++) {
                const int piece = id + static_cast<int>(i), first = corner(row, stave);
                const int last = upright ? corner(row + 1, stave) : corner(row, stave + 1);
                edges.push_back({a + places[i] * (b - a), a + places[i + 1] * (b - a)});
                // An inner point has the id of the piece that begins there, so one piece ends
                // where the next starts.
                edges.back().add_to(face, piece, i == 0 ? first : piece, i + 1 == pieces ? last : piece + 1);
            }
        };
        std::vector<declaration> all;
        for (int i = 0; i < rows * staves; i++) {
            const int row = i / staves, stave = i % staves;
            orvel_cad_face *face = add_face(*on.model, {.kind = model_surface::cylinder});
            add(face, row, stave, false);
            add(face, row, stave + 1, true);
            add(face, row + 1, stave, false);
            add(face, row, stave, true);
            // The last stave leads back to the first of its row: face 12, with id 84, maps to face
            // 7, with id 49.
            const int next = row * staves + (stave + 1) % staves;
            all.push_back({{id_step * (i + 1)}, {id_step * (next + 1)}, sixth_turn, transformation<sixth_turn>});
        }
        for (const declaration &d : all)
            declare_faces(on, d);
        on.set("global_physical_size", "0.3");
        ASSERT_EQ(on.compute(), 0);
        EXPECT_EQ(on.said, "");
        for (const declaration &d : all)
            expect_same_mesh(on, on.mesh(), d, 1e-5);
    }
}

// Faces that the preprocessing closes itself: it draws their seams at the same places, wherever their edges begin.
TEST(declared_periodicity, seams)
{
    constexpr double turn = 2 * 3.141592653589793;
    for (const auto kind : {model_surface::cylinder, model_surface::cone, model_surface::sphere, model_surface::torus})
        for (const double start : {0.0, 1.0, -2.0}) {
            SCOPED_TRACE(std::to_string(kind) + " " + std::to_string(start));
            session_on_model on(empty_model);
            function_edge circles[2][2];
            for (int f = 0; f < 2; f++) {
                orvel_cad_face *face = add_face(*on.model, {.kind = kind, .o = {10.0 * f, 0, 0}, .height = 5});
                const bool is_torus = kind == model_surface::torus;
                orvel_cad_face_set_surface_periodicity(face, 1, is_torus, turn, is_torus ? turn : 0);
                for (int i = 0; i < 2; i++) {
                    const double v = i == 0 ? -0.5 : 1, from = f * start;
                    // A negative start also reverses the circle, so the copy differs in direction
                    // as well as in where it begins.
                    circles[f][i] = {{from, v}, {from + (start < 0 ? -turn : turn), v}};
                    circles[f][i].add_to(face, 10 * f + i + 1, 10 * f + i + 1, 10 * f + i + 1);
                }
            }
            const declaration d{
                {id_step}, {2 * id_step}, shifted<10, 0, 0>, start > 0 ? transformation<shifted<10, 0, 0>> : nullptr};
            declare_faces(on, d);
            on.set("global_physical_size", "0.4");
            ASSERT_EQ(on.compute(), 0);
            EXPECT_EQ(on.said, "");
            expect_same_mesh(on, on.mesh(), d, 1e-5);
        }
}

namespace
{

// A segment of the parameter plane that wavers in u along v; u and v may be exchanged.
struct wavering_edge {
    function_edge straight;
    double wave;
    bool exchanged;

    // u gets a cosine of v, so an edge through a full turn of v comes back to the same u. The
    // first derivative goes into a local because the second needs it even when the caller wants no
    // first.
    static int at(double t, double *uv, double *duv, double *dduv, void *data)
    {
        auto &edge = *static_cast<wavering_edge *>(data);
        double place[2], first[2];
        function_edge::at(t, place, first, dduv, &edge.straight);
        place[0] += edge.wave * std::cos(place[1]);
        first[0] -= edge.wave * std::sin(place[1]) * first[1];
        // v grows evenly along the straight segment, so the term with its second derivative is
        // nil.
        if (dduv)
            dduv[0] -= edge.wave * std::cos(place[1]) * first[1] * first[1];
        if (duv)
            std::copy_n(first, 2, duv);
        std::copy_n(place, 2, uv);
        // Comes last, as the formulas above take u and v unexchanged.
        for (double *out : {uv, duv, dduv})
            if (out && edge.exchanged)
                std::swap(out[0], out[1]);
        return 0;
    }
};

} // namespace

// A ball with a hole between its poles, and a piece of a pipe bend whose ends waver. Copies may have u and v exchanged,
// and circles that begin elsewhere.
TEST(declared_periodicity, balls_and_bends)
{
    constexpr double turn = 2 * 3.141592653589793, quarter = turn / 4;
    for (const bool is_bend : {false, true})
        for (const bool exchanged : {false, true}) {
            SCOPED_TRACE(std::to_string(is_bend) + " " + std::to_string(exchanged));
            session_on_model on(empty_model);
            // The library holds pointers to these edges. A deque leaves its elements in place when
            // it grows at the end; a vector would not.
            std::deque<wavering_edge> edges;
            for (int f = 0; f < 2; f++) {
                const bool swaps = f == 1 && exchanged;
                orvel_cad_face *face =
                    add_face(*on.model, {.kind = is_bend ? model_surface::torus : model_surface::sphere,
                                         .o = {10.0 * f, 0, 0},
                                         .exchanged = swaps});
                double ranges[2][2] = {{0, turn}, {is_bend ? 0 : -quarter, is_bend ? turn : quarter}};
                // Exchanging u and v flips the normal, the cross product of the two derivatives.
                // The signs here and on the edges make up for it, as the sum at the end of the
                // test checks.
                orvel_cad_face_set_orientation(face, swaps ? -1 : 1);
                orvel_cad_face_set_surface_parametric_range(face, ranges[swaps], ranges[!swaps]);
                // A ball is periodic in longitude alone, the first parameter or, once exchanged,
                // the second; a bend is periodic in both.
                orvel_cad_face_set_surface_periodicity(face, is_bend || !swaps, is_bend || swaps, turn, turn);
                const auto add = [&](const vec2 &a, const vec2 &b, double wave, int first, int last) {
                    edges.push_back({{a, b}, wave, swaps});
                    const int id = static_cast<int>(edges.size());
                    orvel_cad_edge *edge =
                        orvel_cad_edge_new(face, id, 0, function_edge::range, wavering_edge::at, &edges.back());
                    orvel_cad_edge_set_extremities(edge, 10 * f + first, 10 * f + last);
                    orvel_cad_edge_set_orientation(edge, swaps ? -1 : 1);
                };
                const double v = 1.3 * f;
                // Clockwise, so that the face, which lies outside the hole, is on the left.
                const vec2 hole[] = {{1.3, -0.3}, {1.3, 0.4}, {2.3, 0.4}, {2.3, -0.3}, {1.3, -0.3}};
                for (int i = 0; i < 4 && !is_bend; i++)
                    add(hole[i], hole[i + 1], 0, i + 1, (i + 1) % 4 + 1);
                if (is_bend) {
                    // Up near u = 1 and down at u = 0 keeps the strip between them on the left.
                    add({1, v}, {1, v + turn}, 0.005, 1, 1);
                    add({0, v + turn}, {0, v}, 0, 2, 2);
                }
            }
            const declaration d{{id_step}, {2 * id_step}, shifted<10, 0, 0>, transformation<shifted<10, 0, 0>>};
            declare_faces(on, d);
            on.set("global_physical_size", "0.3");
            ASSERT_EQ(on.compute(), 0) << on.said;
            EXPECT_EQ(on.said, "");
            expect_same_mesh(on, on.mesh(), d, 1e-5);
            for (const int f : {0, 1}) {
                // Six times the signed volume between the triangles and the centre. Triangles that
                // run the wrong way count negative, so a mesh turned inside out can't pass.
                double outwards = 0;
                for (const triangle &t : triangles_of(on.mesh(), {id_step * (f + 1)}))
                    outwards += dot(t[0] - vec3{10.0 * f, 0, 0}, cross(t[1] - t[0], t[2] - t[0]));
                EXPECT_GT(outwards, 20) << f;
            }
        }
}

// Balls whose only edges bound two small holes close together. The parameters of the copy begin elsewhere, and one of
// its holes lies a period away.
TEST(declared_periodicity, balls_with_small_holes)
{
    constexpr double turn = 2 * 3.141592653589793, width = 0.05;
    session_on_model on(empty_model);
    std::deque<function_edge> edges;
    for (int f = 0; f < 2; f++) {
        // The copy's axes are turned by 2 and the u of its holes lowered by 2, so the holes keep
        // their places in space.
        const double start = 2.0 * f;
        orvel_cad_face *face = add_face(*on.model, {.kind = model_surface::sphere,
                                                    .o = {10.0 * f, 0, 0},
                                                    .x = {std::cos(start), std::sin(start), 0},
                                                    .y = {-std::sin(start), std::cos(start), 0}});
        const double u[] = {0, turn}, v[] = {-turn / 4, turn / 4};
        orvel_cad_face_set_orientation(face, 1);
        orvel_cad_face_set_surface_parametric_range(face, u, v);
        orvel_cad_face_set_surface_periodicity(face, 1, 0, turn, 0);
        for (const int k : {0, 1}) {
            // The holes are 0.05 wide and 0.05 apart. The copy's second one begins at 1.1 less a
            // full turn, about -5.18, outside the range given above.
            const vec2 at = {3 - start + 2 * k * width - f * k * turn, 0.3}, up = {0, width}, right = {width, 0};
            const vec2 hole[] = {at, at + up, at + up + right, at + right, at};
            const int before = static_cast<int>(edges.size());
            for (int i = 0; i < 4; i++) {
                edges.push_back({hole[i], hole[i + 1]});
                orvel_cad_edge_set_orientation(
                    edges.back().add_to(face, before + i + 1, before + i + 1, before + (i + 1) % 4 + 1), 1);
            }
        }
    }
    const declaration d{{id_step}, {2 * id_step}, shifted<10, 0, 0>, transformation<shifted<10, 0, 0>>};
    declare_faces(on, d);
    on.set("global_physical_size", "0.3");
    ASSERT_EQ(on.compute(), 0) << on.said;
    std::string faults;
    // Two balls of radius 1 have 8 pi, about 25.13; the holes take away some 0.01.
    EXPECT_NEAR(measure_mesh(on.mesh(), nullptr, faults).area, 4 * turn, 0.5);
    expect_same_mesh(on, on.mesh(), d, 1e-5);
}

// Edges may correspond though no face does. What is wanted of one of them goes for its image.
TEST(declared_periodicity, edges)
{
    lattice box;
    const int near[3] = {0, 0, 0}, far[3] = {squares, 0, 0};
    const int points[2] = {box.point(near), box.point(far)};
    box.cuts[{points[0], 1}] = {0.3};
    box.cuts[{points[1], 1}] = {0.4, 0.5};
    session_on_model on(empty_model);
    add_lattice(*on.model, box);
    std::vector<int32_t> ids[2];
    // Gives {40, 41} and {100, 101, 102}, as add_edge numbers the pieces.
    for (int side = 0; side < 2; side++)
        for (int i = 0; i < 2 + side; i++)
            ids[side].push_back(box.first_piece(points[side], 1) + i);
    ASSERT_EQ(orvel_cad_add_edge_multiple_periodicity_with_transformation_function(on.model->cad, ids[0].data(), 2,
                                                                                   ids[1].data(), 3, nullptr, nullptr),
              0);
    on.set("physical_size_mode", "local");
    on.set("max_size", "0.5");
    // Asks for 20 points on the piece from 0.5 to 1 at x = 2. The near edge has no such request
    // and must get them through the declaration.
    on.set_sizes(
        sizemap::point_counts,
        [](int32_t id, int32_t *count, void *data) {
            *count = id == *static_cast<int32_t *>(data) ? 20 : 0;
            return 0;
        },
        &ids[1][2]);
    ASSERT_EQ(on.compute(), 0);
    EXPECT_EQ(on.said, "");
    EXPECT_EQ(check_mesh(on.mesh(), *on.model, 1e-9), "");
    std::vector<double> places[2];
    for (int32_t i = 1; i <= on.vertex_count(); i++) {
        vec3 p;
        orvel_mesh_get_vertex_coordinates(on.mesh(), i, p.data());
        // y below 1 leaves out the neighbouring edge, which goes on in the same line.
        for (int side = 0; side < 2; side++)
            if (std::abs(p.x - side * squares) + std::abs(p.z) < 1e-9 && p.y < 1)
                places[side].push_back(p.y);
    }
    ASSERT_EQ(places[0].size(), places[1].size());
    EXPECT_GE(places[0].size(), 20u);
    for (std::vector<double> &side : places)
        std::sort(side.begin(), side.end());
    for (size_t i = 0; i < places[0].size(); i++)
        EXPECT_NEAR(places[0][i], places[1][i], 1e-9);
}

namespace
{

constexpr vec2 square[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}};

struct bulged_square {
    double z = 0, bulge = 0; // the latter in the middle, and none at the sides
};

int evaluate_bulged(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                    double dvv[3], void *data)
{
    const auto [z, bulge] = *static_cast<const bulged_square *>(data);
    // The 16 makes the bulge peak at its given value: for 0.03 at the centre f is 0.12 and g 0.25,
    // with product 0.03.
    const double u = uv[0], v = uv[1], f = 16 * bulge * u * (1 - u), g = v * (1 - v);
    const double df = 16 * bulge * (1 - 2 * u), dg = 1 - 2 * v;
    const std::pair<double *, vec3> values[] = {{xyz, {u, v, z + f * g}}, {du, {1, 0, df * g}},
                                                {dv, {0, 1, f * dg}},     {duu, {0, 0, -32 * bulge * g}},
                                                {duv, {0, 0, df * dg}},   {dvv, {0, 0, -2 * f}}};
    for (const auto &[out, value] : values)
        if (out)
            std::copy_n(value.data(), 3, out);
    return 0;
}

// Two unit squares, the second one above the first, that are declared to correspond. A test adds what lies inside.
struct two_squares : session_on_model {
    bulged_square surfaces[2];
    orvel_cad_face *faces[2];
    std::deque<function_edge> edges;
    const declaration declared;

    // declared.map stays a shift by 1 whatever is passed, so a height of 2, say, yields a
    // declaration that doesn't hold.
    explicit two_squares(double height = 1, double bulge = 0,
                         orvel_cad_transformation_fn function = transformation<shifted<0, 0, 1>>,
                         int32_t other = 2 * id_step)
        : session_on_model(empty_model), declared{{id_step}, {other}, shifted<0, 0, 1>, function}
    {
        for (int f = 0; f < 2; f++) {
            surfaces[f] = {f * height, f * bulge};
            faces[f] = orvel_cad_face_new(model->cad, id_step * (f + 1), evaluate_bulged, &surfaces[f]);
            orvel_cad_face_set_tag(faces[f], f + 1);
            for (int i = 0; i < 4; i++)
                add_edge(f, square[i], square[i + 1], 10 * f + i + 1, 10 * f + (i + 1) % 4 + 1);
        }
        declare_faces(*this, declared);
        set("global_physical_size", "0.3");
    }
    orvel_cad_edge *add_edge(int face, const vec2 &a, const vec2 &b, int first, int last)
    {
        edges.push_back({a, b});
        return edges.back().add_to(faces[face], 100 + static_cast<int>(edges.size()), first, last);
    }
};

} // namespace

TEST(declared_periodicity, inner_edges_and_points)
{
    two_squares on;
    const vec2 ends[2] = {{0.3, 0.5}, {0.7, 0.5}}, middle{0.45, 0.5}, points[2] = {{0.3, 0.8}, {0.71, 0.2}};
    // One segment in two guises: whole below, and above in two pieces running the other way. The
    // lower face has to take over the point at 0.45.
    for (orvel_cad_edge *inside : {on.add_edge(0, ends[0], ends[1], 7, 8), on.add_edge(1, ends[1], middle, 17, 18),
                                   on.add_edge(1, middle, ends[0], 18, 19)})
        orvel_cad_edge_set_property(inside, 1);
    // f == k hands out the points in opposite order: 20 below corresponds to 23 above, and 21 to
    // 22.
    for (int f = 0; f < 2; f++)
        for (int k = 0; k < 2; k++)
            orvel_cad_point_new(on.faces[f], 20 + 2 * f + k, points[f == k].data());
    ASSERT_EQ(on.compute(), 0);
    EXPECT_EQ(on.said, "");
    expect_same_mesh(on, on.mesh(), on.declared, 1e-9);
}

TEST(declared_periodicity, that_is_not_true_is_reported)
{
    const auto listen = [](orvel_message *message, void *data) {
        constexpr int32_t not_respected = 3008005;
        int32_t number = 0, count = 0;
        const int32_t *values = nullptr;
        const char *text = nullptr;
        orvel_message_get_number(message, &number);
        orvel_message_get_text(message, &text);
        orvel_message_get_integer_data(message, &values, &count);
        auto &[reported, said] = *static_cast<std::pair<std::vector<int32_t>, std::string> *>(data);
        if (number == not_respected)
            reported.assign(values, values + count);
        said += text;
        return 0;
    };
    // The defaults describe a pair that holds and each case spoils it in one respect. The shift by
    // -1 takes the lower square to z = -1, which is 2 away from the upper one.
    const struct {
        double height = 1;
        bool point = false; // one too many
        orvel_cad_transformation_fn function = transformation<shifted<0, 0, 1>>;
        int32_t other = 2 * id_step;
        const char *reason = "";
    } cases[] = {
        {.height = 1 + 2e-5 * std::sqrt(3)}, // twice the tolerance
        {.point = true},
        {.function = transformation<shifted<0, 0, -1>>,
         .reason = "The map leads 2 away from the CAD face with id 14 : is it that of the other direction?"},
        {.function = transformation<shifted<0, 5, 1>>, .reason = "The map leads 5 away from the CAD face with id 14\n"},
        {.function = [](const double *, double *, void *) { return -5; }},
        {.other = 15, .reason = "There is no CAD face with id 15"},
    };
    for (const auto &c : cases) {
        two_squares on(c.height, 0, c.function, c.other);
        const vec2 inside{0.4, 0.5};
        if (c.point)
            orvel_cad_point_new(on.faces[1], 20, inside.data());
        std::pair<std::vector<int32_t>, std::string> heard;
        orvel_veldra_set_message_callback(on.session, listen, &heard);
        // A false declaration isn't fatal: a mesh with more than the squares' eight corners has to
        // come out.
        EXPECT_GE(on.compute(), 0);
        EXPECT_GT(on.vertex_count(), 8);
        EXPECT_EQ(heard.first, (std::vector<int32_t>{1, 1, id_step, 1, c.other}));
        EXPECT_NE(heard.second.find(c.reason), std::string::npos) << heard.second;
    }
}

// Boundaries that correspond round surfaces that don't: each face gets a mesh of its own.
TEST(declared_periodicity, of_faces_whose_insides_differ)
{
    // The bulge vanishes along the sides, so the outlines match while the middles differ by 0.03.
    two_squares on(1, 0.03);
    on.set("global_physical_size", "0.1");
    ASSERT_EQ(on.compute(), 1) << on.said;
    EXPECT_NE(on.said.find("The CAD face with id 14 is not like its periodic partners"), std::string::npos) << on.said;
    for (const int32_t id : {id_step, 2 * id_step}) {
        // The bulge adds about 0.003 to an area of 1, so one bound serves both faces.
        double area = 0;
        for (const triangle &t : triangles_of(on.mesh(), {id}))
            area += length(cross(t[1] - t[0], t[2] - t[0])) / 2;
        EXPECT_NEAR(area, 1, 0.01) << id;
    }
}
