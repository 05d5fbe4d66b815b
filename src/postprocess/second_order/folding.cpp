// Straightens folded second-order elements by moving one node of the failing corner along the CAD.
//
// Good places lie half way between the ends of the node's side, at whatever distance from it. The search for them
// begins in the triangle across the side and follows that middle line from triangle to triangle in the parameter plane,
// up to a curve; there it still looks between the straight side and the curve.

#include "foundation/geometry.h"
#include "foundation/surface_inverse.h"
#include "postprocess/operators/vertex_move.h"
#include "postprocess/passes.h"
#include "postprocess/second_order/jacobian.h"
#include "postprocess/second_order/second_order.h"
#include "postprocess/work_list.h"
#include "run/smesh_shape.h"

constexpr int most_rounds = 11;
constexpr int first_round_to_give_up = 10;
constexpr int most_density = 10;
constexpr int most_triangles = 20; // of one search

namespace
{

// The side whose node shall move, at the failing corner of an element.
struct node_place {
    int element = 0;
    int slot = 0;             // of the node in the element
    int node = 0;             // 0 when both sides lie on curves
    int pivot = 0, other = 0; // the ends: first the failing corner
};

struct folding {
    smesh &mesh;
    mpp_work_list list{};
    buffer<int> moves{}; // how often a node was tried
    int most_moves = 0;  // of the nodes of the last element
    int density = 2;     // of the samples
    double window = 0.1; // how far from the middle they may lie, relative to the side
    bool spares_beside = false;
};

// An element of the side, to be tried with the node elsewhere.
struct node_element {
    smesh_element_points points;
    int slot = -1; // of the node; -1 for no element
};

// The best sample so far.
struct node_search {
    const smesh &mesh;
    orvel_cad_face *face;
    node_element folded, beside;
    vec3 ends[2];
    double window;
    bool spares_beside; // no place counts that folds the other element of the side
    vec2 start{};       // uv of the node
    bool found = false, is_sound = false;
    double value = 0;            // of the folded element, at most 0 while it stays so
    double distance2 = INFINITY; // in the parameter plane, from the start
    vec2 uv{};
    vec3 xyz{};

    // Of the triangle sampled last: the least weight that each corner has in a sample of the middle line, and whether a
    // sample is as near to the side as that is long.
    double least_weights[3] = {1, 1, 1};
    bool is_near = false;
};

} // namespace

// ---- Which node moves ----

static node_place mpp_untangle_choose_node(const folding &f, int element, int corner)
{
    const smesh_element &e = f.mesh.element(element);
    const int before = e.previous(corner), a = e.corners[corner];
    const node_place after_corner{element, corner, f.mesh.nodes(e)[corner], a, e.corners[e.next(corner)]};
    const node_place before_corner{element, before, f.mesh.nodes(e)[before], a, e.corners[before]};
    const bool is_held[2] = {smesh_find_curve_edge(f.mesh, a, after_corner.other) != 0,
                             smesh_find_curve_edge(f.mesh, a, before_corner.other) != 0};
    if (is_held[0] && is_held[1])
        return {};
    if (is_held[0] || is_held[1])
        return is_held[0] ? before_corner : after_corner;
    return f.moves[after_corner.node] <= f.moves[before_corner.node] ? after_corner : before_corner;
}

// ---- Samples ----

static smesh_jacobian try_node(const smesh &mesh, node_element &element, const vec3 &xyz)
{
    element.points.nodes[element.slot] = xyz;
    return smesh_jacobian_of(mesh, element.points);
}

// How good a place is: best when neither element of the side folds there, else the two would pull their node to and
// fro for ever.
static double judge(node_search &search, const vec3 &xyz)
{
    const smesh_jacobian jacobian = try_node(search.mesh, search.folded, xyz);
    if (!jacobian.valid)
        return std::min(jacobian.worst_value, 0.0);
    const bool both = search.beside.slot < 0 || try_node(search.mesh, search.beside, xyz).valid;
    return both ? 2 : search.spares_beside ? 0 : 1;
}

// The CAD may fail at a sample: then it is none.
static void mpp_untangle_candidate(node_search &search, const vec2 &uv, const double *weights)
{
    vec3 xyz;
    if (surface_point(search.face, uv, xyz) != status_ok)
        return;
    const double from[2] = {length2(xyz - search.ends[0]), length2(xyz - search.ends[1])}, both = from[0] + from[1];
    search.is_near = search.is_near || both < 2.5 * length2(search.ends[1] - search.ends[0]);
    if (!(std::abs(2 * from[0] - both) <= search.window * both))
        return;
    for (int k = 0; weights && k < 3; k++)
        search.least_weights[k] = std::min(search.least_weights[k], weights[k]);
    const double value = judge(search, xyz), distance2 = length2(uv - search.start);
    if (search.found && (value < search.value || (value == search.value && distance2 >= search.distance2)))
        return;
    search.found = true;
    search.is_sound = value > 0;
    search.value = value;
    search.distance2 = distance2;
    search.uv = uv;
    search.xyz = xyz;
}

// A triangle of the parameter plane: an element or half of a quadrangle.
struct uv_triangle {
    int element = 0;
    int half = 0;
    int corners[3] = {0, 0, 0}; // vertices
    vec2 uv[3] = {};
};

// How many samples lie along two sides that meet at the first corner: more where the side is long beside that of the
// node.
static int sample_count(double side2, double node_side2, int density)
{
    constexpr struct {
        double above;
        int count;
    } steps[] = {{0.64, 14}, {0.36, 8}, {0.0625, 6}};
    for (const auto &step : steps)
        if (side2 > step.above * node_side2)
            return density * step.count;
    return density * 4;
}

static void count_samples(const folding &f, const node_search &search, const uv_triangle &triangle, int (&counts)[2])
{
    const auto side2 = [&](int a, int b) {
        return length2(f.mesh.vertex(triangle.corners[b]).xyz - f.mesh.vertex(triangle.corners[a]).xyz);
    };
    const double node_side2 = length2(search.ends[1] - search.ends[0]);
    counts[0] = sample_count(std::min(side2(0, 1), side2(0, 2)), node_side2, f.density);
    counts[1] = sample_count(std::min(side2(0, 1), side2(1, 2)), node_side2, f.density);
}

static void sample_triangle(node_search &search, const uv_triangle &triangle, const int (&counts)[2])
{
    std::fill_n(search.least_weights, 3, 1);
    search.is_near = false;
    for (int i = 0; i <= counts[0]; i++)
        for (int j = 0; j <= counts[1]; j++) {
            const double b = static_cast<double>(i) / counts[0], a = static_cast<double>(j) / counts[1];
            if (a + b > 1)
                break;
            const double weights[3] = {b, a, 1 - a - b};
            mpp_untangle_candidate(search, b * triangle.uv[0] + a * triangle.uv[1] + weights[2] * triangle.uv[2],
                                   weights);
        }
}

// ---- The walk ----

// Fills a triangle with an element or its half; false when it lies on another face, or its corners do.
static bool load_triangle(const smesh &mesh, const orvel_cad_face *face, int element, int half, uv_triangle &triangle)
{
    const smesh_element_support &support = mesh.support(mesh.element(element), half);
    triangle.element = element;
    triangle.half = half;
    for (int k = 0; k < 3; k++) {
        if (support.corners[k] == smesh_no_support || mesh.vertex_supports[support.corners[k]].object != face)
            return false;
        triangle.corners[k] = mesh.vertex_supports[support.corners[k]].vertex;
        triangle.uv[k] = mesh.vertex_supports[support.corners[k]].uv;
    }
    return true;
}

// Which side of a triangle joins two vertices, -1 for none.
static int side_between(const uv_triangle &triangle, int a, int b)
{
    for (int k = 0; k < 3; k++) {
        const int from = triangle.corners[k], to = triangle.corners[(k + 1) % 3];
        if ((from == a && to == b) || (from == b && to == a))
            return k;
    }
    return -1;
}

// Goes to the triangle across a side, and tells the side there. False at a curve, and where the face ends.
static bool step_across(const smesh &mesh, const orvel_cad_face *face, uv_triangle &triangle, int &side)
{
    const int a = triangle.corners[side], b = triangle.corners[(side + 1) % 3], left = triangle.element;
    const smesh_element &element = mesh.element(left);
    const auto enter = [&](int i, int half) {
        uv_triangle next;
        if (!load_triangle(mesh, face, i, half, next) || side_between(next, a, b) < 0)
            return false;
        triangle = next;
        side = side_between(next, a, b);
        return true;
    };
    if (element.corner_count == 4 && (corner_of(element, a) + 2) % 4 == corner_of(element, b))
        return enter(left, 1 - triangle.half);
    if (smesh_find_curve_edge(mesh, a, b))
        return false;
    for (const int i : multimap_items(mesh.vertex_elements, a)) {
        const smesh_element &next = mesh.element(i);
        if (i == left || !is_live(next) || corner_of(next, b) < 0)
            continue;
        for (int half = 0; half < next.corner_count - 2; half++)
            if (enter(i, half))
                return true;
    }
    return false;
}

// ---- Between a side and its curve ----

// How far the curve of a side strays from it in the parameter plane, away from the triangle.
static int find_bulge(const smesh &mesh, orvel_cad_face *face, const uv_triangle &triangle, int side, double &bulge)
{
    const int next = (side + 1) % 3;
    const vec2 &a = triangle.uv[side], &b = triangle.uv[next], &c = triangle.uv[(side + 2) % 3];
    const int edge = smesh_find_curve_edge(mesh, triangle.corners[side], triangle.corners[next]);
    double bulge2 = 0;
    for (int k = 0; edge && k < mesh.edge(edge).supports.count; k++) {
        const smesh_edge_support &support = mesh.support(mesh.edge(edge), k);
        orvel_cad_face *of_edge = nullptr;
        TRY(orvel_cad_edge_get_face(support.cad_edge(), &of_edge));
        if (of_edge != face || support.ends[0] == smesh_no_support || support.ends[1] == smesh_no_support)
            continue;
        int32_t count = 0;
        const double *t = nullptr, *uv = nullptr;
        TRY(orvel_cad_edge_get_support_vertices(support.cad_edge(), &count, &t, &uv, nullptr));
        const double from = mesh.vertex_supports[support.ends[0]].uv.x, to = mesh.vertex_supports[support.ends[1]].uv.x;
        for (int i = 0; i < count; i++) {
            if (!((t[i] - from) * (t[i] - to) < 0))
                continue;
            const vec2 p{uv[2 * i], uv[2 * i + 1]};
            double s = 0;
            const double distance2 = point_segment_dist2_2d(p, a, b, s);
            if (length2(p - c) >= length2(a + s * (b - a) - c))
                bulge2 = std::max(bulge2, distance2);
        }
    }
    bulge = std::sqrt(bulge2);
    return status_ok;
}

// Samples a strip beside a side, away from the triangle, as far as it lies in the face.
static int sample_strip(node_search &search, const uv_triangle &triangle, int side, double width, int count)
{
    const vec2 &a = triangle.uv[side], &c = triangle.uv[(side + 2) % 3];
    const vec2 along = triangle.uv[(side + 1) % 3] - a;
    const double size = length(along);
    if (size == 0)
        return status_ok;
    const vec2 direction = along / size, start = a - width * direction;
    vec2 normal{direction.y, -direction.x};
    if (length2(start + normal - c) < length2(start - normal - c))
        normal = -normal;
    for (int i = 0; i <= count; i++)
        for (int j = 0; j <= count; j++) {
            const vec2 uv = start + (size + 2 * width) * j / count * direction + width * i / count * normal;
            int32_t inside = 0;
            TRY(orvel_cad_face_check_uv(search.face, uv.data(), 0, &inside));
            if (inside)
                mpp_untangle_candidate(search, uv, nullptr);
        }
    return status_ok;
}

// ---- A new place ----

static int find_place(const folding &f, const node_place &place, node_search &search)
{
    const smesh_element_points &folded = search.folded.points;
    if (folded.corner_count == 4 && smesh_quadrangle_folds_beyond(f.mesh, folded, place.slot))
        return status_ok; // wherever the node lies
    uv_triangle triangle;
    triangle.element = place.element;
    triangle.corners[0] = place.pivot;
    triangle.corners[1] = place.other;
    int side = 0, counts[2] = {0, 0}, visited[most_triangles][2], visited_count = 0;
    while (step_across(f.mesh, search.face, triangle, side)) {
        for (int k = 0; k < visited_count; k++)
            if (visited[k][0] == triangle.element && visited[k][1] == triangle.half)
                return status_ok;
        if (visited_count == most_triangles)
            return status_ok;
        visited[visited_count][0] = triangle.element;
        visited[visited_count++][1] = triangle.half;
        count_samples(f, search, triangle, counts);
        sample_triangle(search, triangle, counts);
        if (search.is_sound || !search.is_near)
            return status_ok;
        const int next = (side + 1) % 3; // the side to leave by is that which the middle line comes nearer to
        side = search.least_weights[side] < search.least_weights[next] ? next : (side + 2) % 3;
    }
    double bulge = 0;
    if (counts[0])
        TRY(find_bulge(f.mesh, search.face, triangle, side, bulge));
    return bulge > 0 ? sample_strip(search, triangle, side, bulge, std::max(counts[0], counts[1])) : status_ok;
}

namespace
{

struct node_move {
    node_place place;
    vec2 uv;
    vec3 xyz;
};

} // namespace

// The vertex support that says where a node lies on a face, or that it lies on nothing.
static smesh_vertex_support *find_support(smesh &mesh, int node, const orvel_cad_face *face)
{
    const smesh_vertex &vertex = mesh.vertex(node);
    if (vertex.supports.count != 1)
        return nullptr;
    smesh_vertex_support &support = mesh.support(vertex, 0);
    return support.object == face || support.kind == smesh_support_none ? &support : nullptr;
}

// The same move for the periodic images of a node. False when one of them would fold there: then no node moves.
static int mpp_untangle_periodic_moves(smesh &mesh, const node_move &move, buffer<node_move> &moves, bool &possible)
{
    moves.clear();
    possible = true;
    TRY(moves.append(move));
    const int i = move.place.element;
    if (!mesh.vertex(move.place.node).periodic_id || !mesh.element(i).periodic_id)
        return status_ok;
    for (const int j : multimap_items(mesh.element_images, mesh.element(i).periodic_id)) {
        const smesh_element &image = mesh.element(j);
        int corners[4];
        if (j == i || !is_live(image) || !smesh_match_corners(mesh, mesh.element(i), image, corners))
            continue;
        node_move other;
        other.place.element = j;
        other.place.pivot = image.corners[corners[corner_of(mesh.element(i), move.place.pivot)]];
        other.place.other = image.corners[corners[corner_of(mesh.element(i), move.place.other)]];
        const int from = corner_of(image, other.place.pivot), to = corner_of(image, other.place.other);
        other.place.slot = image.next(from) == to ? from : to;
        other.place.node = mesh.nodes(image)[other.place.slot];
        orvel_cad_face *face = mesh.support(image, 0).face->cad;
        const smesh_vertex_support *support = find_support(mesh, other.place.node, face);
        vec3 target;
        possible = support && mpp_periodic_map_point(mesh, mesh.element(i), image, corners, move.xyz, target);
        if (!possible)
            return status_ok;
        other.uv = support->uv;
        TRY(mpp_put_on_face(mesh, face, target, other.uv, other.xyz));
        smesh_element_points points = smesh_get_element_points(mesh, image);
        points.nodes[other.place.slot] = other.xyz;
        possible = smesh_jacobian_of(mesh, points).valid;
        if (!possible)
            return status_ok;
        TRY(moves.append(other));
    }
    return status_ok;
}

static int apply(folding &f, const node_move &move)
{
    const node_place &place = move.place;
    smesh_vertex_support &support = f.mesh.support(f.mesh.vertex(place.node), 0);
    support.object = f.mesh.support(f.mesh.element(place.element), 0).face->cad; // where it lay on nothing
    support.kind = smesh_support_face;
    TRY(smesh_vertex_set_position(f.mesh, place.node, move.uv, move.xyz));
    f.most_moves = std::max(f.most_moves, ++f.moves[place.node]);
    return mpp_work_list_queue_beside(f.mesh, f.list, place.element, place.pivot, place.other);
}

// The other element of a side.
static node_element find_beside(const smesh &mesh, const node_place &place)
{
    for (const int i : multimap_items(mesh.vertex_elements, place.pivot)) {
        const smesh_element &element = mesh.element(i);
        const int *nodes = mesh.nodes(element).data(), *end = nodes + element.corner_count;
        const int *slot = std::find(nodes, end, place.node);
        if (i != place.element && is_live(element) && slot != end)
            return {smesh_get_element_points(mesh, element), static_cast<int>(slot - nodes)};
    }
    return {};
}

// Moves a node of a folded element, or leaves it for the next round.
static int mpp_untangle_element(folding &f, int element, int corner)
{
    f.most_moves = 0;
    const node_place place = corner < 0 ? node_place{} : mpp_untangle_choose_node(f, element, corner);
    const smesh_face_info *face = f.mesh.support(f.mesh.element(element), 0).face;
    if (!place.node || !face)
        return mpp_work_list_queue(f.list, element);
    if (const smesh_vertex_support *support = find_support(f.mesh, place.node, face->cad)) {
        node_search search{f.mesh,
                           face->cad,
                           {smesh_get_element_points(f.mesh, f.mesh.element(element)), place.slot},
                           find_beside(f.mesh, place),
                           {f.mesh.vertex(place.pivot).xyz, f.mesh.vertex(place.other).xyz},
                           f.window,
                           f.spares_beside};
        search.start = support->uv;
        TRY(find_place(f, place, search));
        buffer<node_move> moves;
        bool possible = search.is_sound;
        if (possible)
            TRY(mpp_untangle_periodic_moves(f.mesh, {place, search.uv, search.xyz}, moves, possible));
        if (possible) {
            for (const node_move &move : moves)
                TRY(apply(f, move));
            return status_ok;
        }
    }
    f.most_moves = ++f.moves[place.node];
    return mpp_work_list_queue(f.list, element);
}

// ---- The pass ----

// Nodes that were tried often need more samples, and more freedom.
static void adapt(folding &f)
{
    if (f.most_moves > 7) {
        f.density = std::min(f.density + 2, most_density);
        f.window = 0.4;
    } else if (f.most_moves >= 5) {
        f.window = 0.3;
    } else if (f.most_moves >= 3) {
        f.window = 0.2;
    }
}

static int unfold(smesh &mesh, bool spares_beside)
{
    folding f{mesh};
    f.spares_beside = spares_beside;
    TRY(f.moves.resize(mesh.vertices.count + 1));
    TRY(mpp_work_list_start(mesh, f.list));
    for (int round = 0; round < most_rounds && !f.list.current.empty(); round++) {
        const int count = f.list.current.count;
        for (const int i : f.list.current) {
            smesh_jacobian jacobian;
            if (smesh_element_jacobian_invalid(mesh, i, &jacobian))
                TRY(mpp_untangle_element(f, i, jacobian.worst_corner));
        }
        mpp_work_list_turn(f.list);
        adapt(f);
        if (round >= first_round_to_give_up - 1 && f.list.current.count == count)
            break;
    }
    return status_ok;
}

int mpp_correct_folding(smesh &mesh)
{
    // A node moves only to places that reach the threshold, and where an element folds the caller's may be out of
    // reach. What falls short of his alone is improved as long as nothing else suffers for it.
    constexpr double folded = 0.001;
    const double wanted = mesh.scaled_jacobian_threshold;
    mesh.scaled_jacobian_threshold = std::min(wanted, folded);
    const int status = unfold(mesh, false);
    mesh.scaled_jacobian_threshold = wanted;
    return status == status_ok && wanted > folded ? unfold(mesh, true) : status;
}
