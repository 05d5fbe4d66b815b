// Leads from the CAD that is made from the mesh of a patch back to the caller's: every corner of its triangles and
// every end of its border segments was a vertex of the first result, which knows where it lies.
#include "patchindep/hyperpatch.h"

#include "foundation/geometry.h"
#include "mesh2cad/flattening/discrete_face.h"
#include "sizing/cad_properties.h"

static constexpr int lost_origin_message = 100000;

// The pointer is the one that hyperpatch_origins stored, so this holds only for a context whose
// parent came from there.
static const hyperpatch_record &patch_of(const mesh2cad_context &context)
{
    return *static_cast<const hyperpatch_record *>(context.settings.parent->data);
}

static void report(const mesh2cad_context &context)
{
    if (context.settings.verbosity >= 0)
        mesh2cad_report(context, lost_origin_message, "Patch independent error\n", nullptr, 0);
}

// The element of the first result that a triangle of the working mesh is, or is half of.
static const smesh_element &parent_element(const mesh2cad_context &context, int face)
{
    // Goes from the patch to the output of the first run and from there to its element. A
    // quadrangle number of 0 means a plain triangle. Numbers count from 1, but the lists of the
    // patch start at 0, hence the minus one.
    const hyperpatch_record &patch = patch_of(context);
    const smesh_output &output = patch.parent->output;
    const int quadrangle = mesh2cad_quadrangle_of(context, face);
    return patch.parent->element(quadrangle ? output.quadrangles[patch.quadrangles[quadrangle - 1]]
                                            : output.triangles[patch.triangles[face - 1]]);
}

// Turns a patch vertex into an output vertex and that into a parent vertex. The number is not
// checked, so it has to be one of the patch's own.
static int parent_vertex(const hyperpatch_record &patch, int vertex)
{
    return patch.parent->output.vertices[patch.vertices[vertex].parent];
}

// ---- Triangles ----

// Where a corner of an element lies on its face; null when the element was changed after its place had been noted.
static const smesh_vertex_support *find_corner(const smesh &mesh, const smesh_element &element, int vertex)
{
    // Without setup supports the loop does not run at all. A corner shared by both triples of a
    // quadrangle is taken from the first that has it.
    for (int k = 0; k < element.supports.count && has_setup_supports(element); k++)
        for (const int corner : mesh.support(element, k).corners)
            if (corner != smesh_no_support && mesh.vertex_supports[corner].vertex == vertex)
                return &mesh.vertex_supports[corner];
    return nullptr;
}

// Succeeds only if all three corners lie on one and the same original face, as uv values of
// different faces can't be interpolated. The result is gathered in a local and written at the end,
// so a failure leaves the origin untouched.
static bool find_origin(const mesh2cad_context &context, const mesh2cad_discrete_face &face, int triangle,
                        mesh2cad_triangle_origin &origin)
{
    const hyperpatch_record &patch = patch_of(context);
    const smesh_element &element = parent_element(context, face.triangles[triangle].face);
    const int_triple &corners = face.mesh.triangles[triangle];
    const int vertices[3] = {corners.a, corners.b, corners.c};
    mesh2cad_triangle_origin found;
    for (int k = 0; k < 3; k++) {
        const int vertex = parent_vertex(patch, face.mesh.vertex(vertices[k]).vertex);
        const smesh_vertex_support *at = find_corner(*patch.parent, element, vertex);
        if (!at || !at->original || (k > 0 && at->original != found.face))
            return false;
        found.face = static_cast<orvel_cad_face *>(at->original);
        found.uv[k] = at->original_uv;
    }
    origin = found;
    return true;
}

// Messages name a face by its original ids: those of the caller's faces under it.
static int name_face(const mesh2cad_discrete_face &face, orvel_cad_face *made)
{
    // The set drops repeated ids: triangles from faces with the ids 4, 4 and 7 add just 4 and 7.
    // An id of 0 is passed over.
    int_set ids;
    TRY(hash_resize(ids, 111, 111));
    for (const mesh2cad_triangle_origin &origin : face.origins)
        if (const int id = cad_known_id(origin.face))
            TRY(hash_stored(hash_insert(ids, id)));
    TRY(orvel_cad_face_reset_original_id(made));
    for (int i = 1; i <= ids.count(); i++)
        TRY(orvel_cad_face_add_original_id(made, ids.key(i)));
    return status_ok;
}

static int mesh2cad_patch_independent_backmap(const mesh2cad_context &context, mesh2cad_discrete_face &face,
                                              orvel_cad_face *made)
{
    bool complete = true;
    TRY(face.origins.resize(face.triangles.count));
    // find_origin stands before the && so that it is still called for the remaining triangles
    // after one has failed. A lost origin leads to one message for the face, not to an error
    // status.
    for (int t = 0; t < face.triangles.count; t++)
        complete = find_origin(context, face, t, face.origins[t]) && complete;
    if (!complete)
        report(context);
    return name_face(face, made);
}

// ---- Segments ----

// The location of an edge on the border of a face.
static const smesh_edge_support *find_curve(const smesh &mesh, const smesh_edge &edge, const smesh_face_info *face)
{
    if (!is_live(edge))
        return nullptr;
    // An edge whose number of places differs from that of its setup gives no curve.
    for (int k = 0; k < edge.supports.count && edge.supports.count == edge.setup_support_count; k++) {
        const smesh_edge_support &support = mesh.support(edge, k);
        orvel_cad_face *on = nullptr;
        // An edge between two faces can have a curve on each; the one wanted belongs to the given
        // face and has both ends known.
        if (support.kind == smesh_edge_on_curve && support.ends[0] != smesh_no_support &&
            support.ends[1] != smesh_no_support && orvel_cad_edge_get_face(support.cad_edge(), &on) == status_ok &&
            face && on == face->cad)
            return &support;
    }
    return nullptr;
}

// The caller's edges under a segment from a to b, where the preprocessing made one edge of several. Where they meet is
// told by the chord, so that the faces on both sides agree.
static int find_stretches(orvel_cad_edge *edge, const smesh_vertex_support &a, const smesh_vertex_support &b,
                          const vec3 (&ends)[2], buffer<mesh2cad_segment_origin> &origins)
{
    const double *t = nullptr, *xyz = nullptr;
    int32_t count = 0;
    // The stretches are visited from a to b even if the parameter falls that way. With t = 0, 1, 3
    // and a segment from 2.5 to 0.5, k is first 1, covering 1 to 2.5, and then 0, covering 0.5 to
    // 1.
    const bool forward = a.uv.x < b.uv.x;
    const double low = std::min(a.uv.x, b.uv.x), high = std::max(a.uv.x, b.uv.x);
    TRY(orvel_cad_edge_get_support_vertices(edge, &count, &t, nullptr, &xyz));
    for (int i = 0; i + 1 < count; i++) {
        const int k = forward ? i : count - 2 - i;
        const double from = std::max(t[k], low), to = std::min(t[k + 1], high);
        // Skips stretches outside the segment and those that it touches in a single point.
        if (from >= to)
            continue;
        mesh2cad_segment_origin origin;
        double range[2], middle;
        // Asks in the middle of the overlap, since a parameter at a junction would belong to two
        // edges.
        TRY(orvel_cad_edge_get_original_geometry(edge, 0.5 * (from + to), &origin.edge, &middle, &range[0], &range[1]));
        // Maps linearly from the stretch to the range of the original edge. If the stretch from 1
        // to 3 has the range 10 to 14, then 2.5 becomes 10 + 1.5 / 2 * 4 = 13.
        const auto original = [&](double at) {
            return range[0] + (at - t[k]) / (t[k + 1] - t[k]) * (range[1] - range[0]);
        };
        origin.t[0] = original(forward ? from : to);
        origin.t[1] = original(forward ? to : from);
        // Neighbouring stretches of the same original edge become one origin, of which only the
        // end moves on.
        if (!origins.empty() && origins.back().edge == origin.edge) {
            origins.back().t[1] = origin.t[1];
            continue;
        }
        if (!origins.empty()) {
            // The stretch before this one meets it at point k when going forward and at k + 1 when
            // going backward. This is done before the append, while back() is still that earlier
            // stretch.
            const double *junction = xyz + 3 * (forward ? k : k + 1);
            (void)point_segment_dist2({junction[0], junction[1], junction[2]}, ends[0], ends[1], origins.back().end);
        }
        TRY(origins.append(origin));
    }
    // Without any overlap, as when both ends have the same parameter, one empty origin is given.
    return origins.empty() ? origins.append({}) : status_ok;
}

// Finds the edge of the first result that joins the same two vertices and reads the origin from
// its ends. If there is no face, edge or curve to go by, the segment gets one empty origin and the
// status stays ok.
static int mesh2cad_segment_backmap(const mesh2cad_context &context, const mesh2cad_class &c, int_pair segment,
                                    buffer<mesh2cad_segment_origin> &origins)
{
    const hyperpatch_record &patch = patch_of(context);
    const smesh &parent = *patch.parent;
    const int *face = hash_value(c.segment_faces, segment);
    if (!face)
        return origins.append({});
    // Sharp edges inside the patch are no edges of its mesh, but the first result has them.
    const smesh_element &element = parent_element(context, *face);
    const int from = parent_vertex(patch, segment.a), to = parent_vertex(patch, segment.b);
    for (const int e : multimap_items(parent.vertex_edges, from)) {
        const smesh_edge &edge = parent.edge(e);
        const smesh_edge_support *at = joins(edge, from, to) && element.supports.count > 0
                                           ? find_curve(parent, edge, parent.support(element, 0).face)
                                           : nullptr;
        if (!at)
            continue;
        // The ends of a location follow the vertices of its edge. For an edge from 7 to 3 and a
        // segment from 3 to 7, start is 1, so that a still belongs to the segment's first vertex.
        const int start = edge.vertices[0] == from ? 0 : 1;
        const smesh_vertex_support &a = parent.vertex_supports[at->ends[start]];
        const smesh_vertex_support &b = parent.vertex_supports[at->ends[1 - start]];
        // Both ends on one original edge need no search; otherwise the segment may run over
        // several.
        if (a.original && a.original == b.original)
            return origins.append({static_cast<orvel_cad_edge *>(a.original), {a.original_uv.x, b.original_uv.x}});
        return find_stretches(at->cad_edge(), a, b, {parent.vertex(from).xyz, parent.vertex(to).xyz}, origins);
    }
    return origins.append({});
}

// ---- Faces ----

static int mesh2cad_original_geometry_translate(const double uv[2], orvel_cad_face **original, double original_uv[2],
                                                void *data)
{
    // The data here is the discrete face with its origins, not the patch that patch_of reads.
    const mesh2cad_discrete_face &face = *static_cast<const mesh2cad_discrete_face *>(data);
    const vec2 p{uv[0], uv[1]};
    const int t = mesh2cad_uv_mesh_locate(face.mesh, p);
    *original = nullptr;
    original_uv[0] = original_uv[1] = 0;
    // A point outside the mesh, or in a triangle whose origin was not found, gives a null face
    // with status ok, so the caller has to look at the face.
    if (!t || t > face.origins.count || !face.origins[t - 1].face)
        return status_ok;
    const int_triple &corners = face.mesh.triangle(t);
    const vec2 a = face.mesh.vertex(corners.a).uv, b = face.mesh.vertex(corners.b).uv,
               c = face.mesh.vertex(corners.c).uv;
    const mesh2cad_triangle_origin &origin = face.origins[t - 1];
    // Weights the original uv of the corners by partial areas. For a = (0, 0), b = (1, 0), c = (0,
    // 1) and p = (0.25, 0.5) the weights of b and c are 0.25 and 0.5, and a has the rest. A
    // triangle without area gives the place of its first corner.
    const double area = orient2d(a, b, c);
    vec2 at = origin.uv[0];
    if (area != 0)
        at += orient2d(a, p, c) / area * (origin.uv[1] - origin.uv[0]) +
              orient2d(a, b, p) / area * (origin.uv[2] - origin.uv[0]);
    *original = origin.face;
    std::copy_n(at.data(), 2, original_uv);
    return status_ok;
}

mesh2cad_parent hyperpatch_origins(hyperpatch_record &patch)
{
    // Keeps the address of the patch, which therefore has to stay in place as long as the
    // callbacks are used.
    return {mesh2cad_segment_backmap, mesh2cad_patch_independent_backmap, mesh2cad_original_geometry_translate, &patch};
}
