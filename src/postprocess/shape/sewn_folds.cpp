// In a mesh with groups of faces sewn in, the elements of a group were made on its mesh, and their vertices put on the
// CAD afterwards. Where two curves run closer than the sides of that mesh lie below the surface, and around poles, that
// leaves some elements on their backs. Their vertices move over the surface until the elements look outwards again.

#include "foundation/interrupt.h"
#include "foundation/surface_inverse.h"
#include "postprocess/operators/edge_swap.h"
#include "postprocess/operators/vertex_move.h"
#include "postprocess/passes.h"
#include "postprocess/surface/original_geometry.h"
#include "sizing/cad_properties.h"

namespace
{

// A place of a vertex on a face of the original geometry.
struct place {
    orvel_cad_face *face = nullptr;
    vec2 uv;
    vec3 xyz, outside; // where the front of an element looks; no direction at a pole
};

struct unfolding {
    smesh &mesh;
    buffer<int> ring{}; // the elements around the vertex that moves
};

} // namespace

static int evaluate(place &at)
{
    vec3 su, sv;
    int32_t orientation = 0;
    TRY(orvel_cad_face_get_orientation(at.face, &orientation));
    TRY(orvel_cad_face_surface(at.face, at.uv.data(), at.xyz.data(), su.data(), sv.data(), nullptr, nullptr, nullptr));
    const vec3 normal = orientation < 0 ? cross(sv, su) : cross(su, sv);
    at.outside = length2(normal) > 0 ? normal / length(normal) : vec3{};
    return status_ok;
}

// Puts a place at the point of its face nearest to another one.
static int project(const vec3 &xyz, place &at)
{
    surface_projection search;
    search.near[0] = &at.uv;
    return surface_newton_project(at.face, xyz, at.uv, at.xyz, 0, &search);
}

// ---- How elements lie ----

// The vertex support of a corner on the original face under its element; null when that is not known.
static const smesh_vertex_support *corner_place(const smesh &mesh, const smesh_element &element, int corner)
{
    if (!has_setup_supports(element) || element.supports.count == 0)
        return nullptr;
    const int support = smesh_corner_support(mesh, element, corner);
    const smesh_vertex_support *at = support == smesh_no_support ? nullptr : &mesh.vertex_supports[support];
    return at && at->kind == smesh_support_face && at->original && !(at->flags & smesh_support_set_aside) ? at
                                                                                                          : nullptr;
}

// The sine of each corner, negative where it is turned over, with `vertex` moved to another place. Answers whether the
// whole element lies on its back: its normal looks inwards at every corner.
static bool measure(const smesh &mesh, const smesh_element &element, int vertex, const place &moved, double &least_sine)
{
    const int n = element.corner_count;
    vec3 xyz[4], normal;
    for (int k = 0; k < n; k++)
        xyz[k] = element.corners[k] == vertex ? moved.xyz : mesh.vertex(element.corners[k]).xyz;
    for (int k = 1; k + 1 < n; k++)
        normal += cross(xyz[k] - xyz[0], xyz[k + 1] - xyz[0]);
    bool agrees = false, opposes = false;
    least_sine = 1;
    for (int k = 0; k < n; k++) {
        place at = moved;
        if (element.corners[k] != vertex) {
            const smesh_vertex_support *support = corner_place(mesh, element, k);
            if (!support)
                continue;
            at = {static_cast<orvel_cad_face *>(support->original), support->original_uv, {}, {}};
            if (evaluate(at) != status_ok)
                continue;
        }
        const vec3 next = xyz[element.next(k)] - xyz[k], previous = xyz[element.previous(k)] - xyz[k];
        const double lengths = length(next) * length(previous);
        least_sine = std::min(least_sine, lengths > 0 ? dot(cross(next, previous), at.outside) / lengths : 0);
        agrees = agrees || dot(normal, at.outside) > 0;
        opposes = opposes || dot(normal, at.outside) < 0;
    }
    return opposes && !agrees;
}

static bool is_folded(const smesh &mesh, const smesh_element &element)
{
    double sine;
    return is_live(element) && measure(mesh, element, 0, {}, sine);
}

// How badly the elements around a vertex lie when it is at a place.
static double find_harm(const unfolding &u, int vertex, const place &at)
{
    constexpr double good_sine = 0.1;
    double harm = 0;
    for (const int i : u.ring) {
        double sine;
        const bool folded = measure(u.mesh, u.mesh.element(i), vertex, at, sine);
        const double lack = std::max(0.0, good_sine - sine);
        harm += lack * lack + folded;
    }
    return harm;
}

// ---- Moves ----

// The place of a vertex that may move over its face: it lies on no curve, and on no other face.
static bool find_free_place(const smesh &mesh, const smesh_vertex &vertex, place &at)
{
    if (kind(vertex) != smesh_kind_free || vertex.tag || vertex.periodic_id || vertex.flags & smesh_vertex_moved)
        return false;
    for (int k = 0; k < vertex.supports.count; k++) {
        const smesh_vertex_support &support = mesh.support(vertex, k);
        if (!support.original || support.flags & smesh_support_set_aside)
            continue;
        auto *face = static_cast<orvel_cad_face *>(support.original);
        if (support.kind != smesh_support_face || (at.face && at.face != face))
            return false;
        at.face = face;
        at.uv = support.original_uv;
    }
    return at.face && evaluate(at) == status_ok;
}

static int put(smesh &mesh, int v, const place &at)
{
    TRY(smesh_put_vertex(mesh, v, at.xyz));
    smesh_vertex &vertex = mesh.vertex(v);
    vertex.flags |= smesh_vertex_on_original;
    for (int k = 0; k < vertex.supports.count; k++) {
        smesh_vertex_support &support = mesh.support(vertex, k);
        if (support.original != at.face || support.flags & smesh_support_set_aside)
            continue;
        support.original_uv = at.uv;
        support.flags |= smesh_support_on_original;
    }
    return status_ok;
}

// Puts a vertex on the CAD that its elements have kept away from it so far.
static int put_down(smesh &mesh, int v)
{
    place at;
    if (mesh.vertex(v).flags & smesh_vertex_on_original || !find_free_place(mesh, mesh.vertex(v), at) ||
        project(mesh.vertex(v).xyz, at) != status_ok)
        return status_ok;
    return put(mesh, v, at);
}

// Looks around a vertex, on ever smaller circles, for a place where the elements lie better.
static int move(unfolding &u, int v)
{
    constexpr int directions = 8, circles = 8;
    smesh &mesh = u.mesh;
    const smesh_vertex &vertex = mesh.vertex(v);
    place best;
    if (!find_free_place(mesh, vertex, best))
        return status_ok;
    u.ring.clear();
    double step = 0;
    for (const int i : multimap_items(mesh.vertex_elements, v)) {
        const smesh_element &element = mesh.element(i);
        if (!is_live(element))
            continue;
        TRY(u.ring.append(i));
        for (int k = 0; k < element.corner_count; k++)
            step = std::max(step, length(mesh.vertex(element.corners[k]).xyz - vertex.xyz));
    }
    const double start = find_harm(u, v, best);
    double least = start;
    for (int circle = 0; circle < circles && least > 0; circle++) {
        step *= 0.5;
        const place centre = best;
        const vec3 other = std::fabs(centre.outside.x) < 0.5 ? vec3{1, 0, 0} : vec3{0, 1, 0};
        const vec3 x = cross(centre.outside, other), y = cross(centre.outside, x);
        for (int k = 0; k < directions; k++) {
            const double angle = 2 * M_PI * k / directions;
            place at = centre;
            const vec3 wanted = centre.xyz + step * (std::cos(angle) * x + std::sin(angle) * y);
            if (project(wanted, at) != status_ok || evaluate(at) != status_ok)
                continue;
            if (const double harm = find_harm(u, v, at); harm < least) {
                least = harm;
                best = at;
            }
        }
    }
    return least < start ? put(mesh, v, best) : status_ok;
}

// Gives a folded triangle the other diagonal with a neighbour: where its corners lie on one curve, none of them moves.
static int swap_side(smesh &mesh, int i)
{
    const smesh_swap_options options;
    bool swapped = false;
    for (int side = 0; side < 3 && !swapped && is_folded(mesh, mesh.element(i)); side++)
        TRY(smesh_swap_edge(mesh, i, side, 0, options, swapped));
    return status_ok;
}

int mpp_unfold_sewn_elements(smesh &mesh)
{
    constexpr int most_rounds = 10;
    unfolding u{mesh};
    TRY(mpp_project_on_original_geometry(mesh));
    for (int v = 1; v <= mesh.vertices.count; v++)
        if (is_live(mesh.vertex(v)))
            TRY(put_down(mesh, v));
    for (int i = 1; i <= mesh.elements.count; i++) {
        TRY(check_interrupt_in_loop(mesh.interrupt, mesh.interrupt_data));
        if (!is_folded(mesh, mesh.element(i)))
            continue;
        TRY(swap_side(mesh, i));
        for (int round = 0; round < most_rounds && is_folded(mesh, mesh.element(i)); round++) {
            buffer<int> vertices;
            const smesh_element &element = mesh.element(i);
            for (int k = 0; k < element.corner_count; k++)
                for (const int j : multimap_items(mesh.vertex_elements, element.corners[k]))
                    for (int m = 0; is_live(mesh.element(j)) && m < mesh.element(j).corner_count; m++)
                        TRY(vertices.append(mesh.element(j).corners[m]));
            std::sort(vertices.begin(), vertices.end());
            const int *end = std::unique(vertices.begin(), vertices.end());
            for (const int *v = vertices.begin(); v != end; v++)
                TRY(move(u, *v));
        }
    }
    return status_ok;
}
