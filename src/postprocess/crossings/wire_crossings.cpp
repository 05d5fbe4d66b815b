// Repairs of a triangle and a wire edge that cross. Either the mesh of the face follows the wire too coarsely, and the
// ends of the edge are put into it, or the edge follows its wire too coarsely and is cut.

#include "foundation/geometry.h"
#include "foundation/surface_inverse.h"
#include "postprocess/operators/edge_split.h"
#include "postprocess/operators/edge_swap.h"
#include "postprocess/operators/placement.h"
#include "postprocess/operators/point_insertion.h"
#include "run/smesh_shape.h"

constexpr double straight_share2 = 1e-10; // of the squared length of an edge: its wire is straight there
constexpr double touching2 = 1e-6;        // likewise, of the squared distance to a face
constexpr double ratio_tolerance = 0.1;

static double length2_of(const smesh &mesh, int w)
{
    const smesh_edge &edge = mesh.edge(w);
    return length2(mesh.vertex(edge.vertices[1]).xyz - mesh.vertex(edge.vertices[0]).xyz);
}

static bool is_imposed(const smesh_edge &edge)
{
    return kind(edge) == smesh_kind_imposed_count || kind(edge) == smesh_kind_required;
}

// The largest squared distance from the wire to the edge; 0 when the wire has no points between its ends.
static double mpp_wire_side_deviation(const smesh &mesh, int w)
{
    const smesh_edge &edge = mesh.edge(w);
    const smesh_edge_support &support = mesh.support(edge, 0);
    int count = 0;
    const double *t = nullptr, *xyz = nullptr;
    if (support.ends[0] < 0 || support.ends[1] < 0 ||
        orvel_cad_wire_get_support_vertices(support.wire(), &count, &t, &xyz) != status_ok || count < 1 || !t || !xyz)
        return 0;
    const auto [low, high] =
        std::minmax({mesh.vertex_supports[support.ends[0]].uv.x, mesh.vertex_supports[support.ends[1]].uv.x});
    const vec3 &a = mesh.vertex(edge.vertices[0]).xyz, &b = mesh.vertex(edge.vertices[1]).xyz;
    double largest = 0, s = 0;
    for (auto i = std::upper_bound(t, t + count, low) - t; i < count && t[i] < high; i++)
        largest = std::max(largest, point_segment_dist2({xyz[3 * i], xyz[3 * i + 1], xyz[3 * i + 2]}, a, b, s));
    return largest;
}

static int cut_wire_edge(smesh &mesh, int w, bool &done)
{
    TRY(smesh_place_on_wire(mesh, w, {0.5, ratio_tolerance}, true, done));
    if (done)
        mesh.edge(w).pass_stamp = mesh.pass_stamp;
    return status_ok;
}

// The point of the face in the middle of a triangle's uv; false without a face.
static bool find_centre(const smesh &mesh, int f, mpp_face_point &centre)
{
    const smesh_element_support &support = mesh.support(mesh.element(f), 0);
    if (!support.face)
        return false;
    centre = {};
    for (const int corner : support.corners)
        centre.uv += mesh.vertex_supports[corner].uv / 3;
    return surface_point(support.face->cad, centre.uv, centre.xyz) == status_ok;
}

// ---- The ends of the wire edge in the mesh of the face ----

static int insert(smesh &mesh, const mpp_insertion &how, const mpp_face_point &point,
                  const mpp_intersection_params &params, bool &done)
{
    const int last = mesh.vertices.count;
    int placed = 0;
    TRY(mpp_insert_point(mesh, how, point, params, placed));
    if (placed <= last)
        return status_ok;
    done = true;
    return mpp_link_vertices(mesh, placed, how.vertex);
}

static int mpp_intersection_insert_wire_vertex(smesh &mesh, int f, int w, const mpp_intersection_params &params,
                                               bool &done)
{
    done = false;
    const smesh_face_info *face = mesh.support(mesh.element(f), 0).face;
    if (!face)
        return status_ok;
    const int ends[2] = {mesh.edge(w).vertices[0], mesh.edge(w).vertices[1]};
    if (params.periodic_insertion && face->flags & smesh_face_periodic) {
        mpp_face_point centre;
        return find_centre(mesh, f, centre) ? insert(mesh, {ends[0], f, f, true, false}, centre, params, done)
                                            : status_ok;
    }
    for (const int end : ends) {
        mpp_face_point foot;
        int container = 0;
        TRY(mpp_project_on_element_face(mesh, mesh.vertex(end).xyz, f, params, foot));
        if (!foot.improved)
            continue;
        if (length2(foot.xyz - mesh.vertex(end).xyz) <= touching2 * length2_of(mesh, w)) {
            done = true; // the wire lies on the face: no vertex would part them
            continue;
        }
        TRY(smesh_face_locate_uv(mesh, f, foot.uv, container));
        const bool may_insert = !mpp_vertex_linked_on_face(mesh, end, face->cad);
        TRY(insert(mesh, {end, f, container, may_insert, false}, foot, params, done));
    }
    return status_ok;
}

// ---- Swaps ----

// Swaps the side that strays most from the face, when the two still cross.
static int mpp_intersection_swap_after_wire(smesh &mesh, int f, int w, const mpp_intersection_params &params)
{
    const smesh_element &element = mesh.element(f);
    const smesh_element_support &support = mesh.support(element, 0);
    if (!is_live(element) || !support.face || !smesh_triangle_edge_intersect(mesh, element, mesh.edge(w)))
        return status_ok;
    int worst = -1;
    double largest = 0;
    for (int k = 0; k < 3; k++) {
        double deviation2 = 0;
        if (smesh_find_curve_edge(mesh, element.corners[k], element.corners[element.next(k)]))
            continue;
        TRY(smesh_edge_midpoint_deviation(mesh, mesh.vertex_supports[support.corners[k]],
                                          mesh.vertex_supports[support.corners[element.next(k)]], deviation2));
        if (deviation2 > largest) {
            largest = deviation2;
            worst = k;
        }
    }
    if (worst < 0)
        return status_ok;
    smesh_swap_options options;
    options.quality_factor = params.swap_quality_factor;
    options.deviation_factor = params.swap_geometric_factor;
    options.fold_tolerance = 0.00015;
    options.refuse_parallel = true;
    bool swapped = false;
    return smesh_swap_edge(mesh, f, worst, 0, options, swapped);
}

// ---- The repairs ----

int mpp_intersection_repair_wire_pair(smesh &mesh, int f, int w, const mpp_intersection_params &params)
{
    mpp_face_point centre;
    const double face_distance = find_centre(mesh, f, centre) ? mpp_point_plane_distance(mesh, centre.xyz, f) : -1;
    const smesh_edge &edge = mesh.edge(w);
    const double deviation2 = mpp_wire_side_deviation(mesh, w);
    const bool is_straight = deviation2 <= straight_share2 * length2_of(mesh, w);
    const bool face_strays_more = is_imposed(edge) || is_straight || deviation2 < face_distance * face_distance;
    bool done = false;
    if (face_strays_more)
        TRY(mpp_intersection_insert_wire_vertex(mesh, f, w, params, done));
    if (!done && !is_straight)
        TRY(cut_wire_edge(mesh, w, done));
    return mpp_intersection_swap_after_wire(mesh, f, w, params);
}

int mpp_intersection_split_wire_side(smesh &mesh, int f, int w)
{
    const smesh_element &element = mesh.element(f);
    const smesh_element_support &support = mesh.support(element, 0);
    if (!support.face)
        return status_ok;
    const int a = mesh.edge(w).vertices[0], b = mesh.edge(w).vertices[1];
    const double wire_deviation2 = mpp_wire_side_deviation(mesh, w);
    double face_deviation2 = 0;
    TRY(smesh_edge_midpoint_deviation(mesh, mesh.vertex_supports[support.corners[corner_of(element, a)]],
                                      mesh.vertex_supports[support.corners[corner_of(element, b)]], face_deviation2));
    bool done = false;
    if (wire_deviation2 == 0 && face_deviation2 == 0)
        return status_ok;
    if (wire_deviation2 >= face_deviation2 && !is_imposed(mesh.edge(w)))
        return cut_wire_edge(mesh, w, done);
    smesh_split_options options;
    options.ratio_tolerance = ratio_tolerance;
    int flipped = 0;
    return smesh_split_edge(mesh, f, a, b, options, done, flipped);
}
