// How far a face is from being plane, and the triangulation of its boundary in the parameter plane.
//
// The plane goes through three far points of the boundary: one, the point farthest from it, and the one that makes the
// largest triangle with both. What leaves the plane most, on the boundary or on the surface inside, is the deviation.
// Where the boundary alone leaves it by more than the sewing tolerance, the surface inside isn't looked at: no plane
// face does.
#include "foundation/geometry.h"
#include "kordo/core/face_geometry.h"

constexpr int first_probe = 3, last_probe = 17; // in steps of 5 % of the uv box, so that its border is left out
constexpr double probe_step = 0.05;

// ---- Deviation from a plane ----

static bool bounds_the_plane(const kordo_curve *curve)
{
    return curve && !(curve->flags & (kordo_curve_degenerated | kordo_curve_removed));
}

// The boundary sample at which `measure` is largest, the first one of equals; false when no measure is a number.
template <class function>
static bool find_largest(const kordo_face &face, function &&measure, vec3 &at, double &largest)
{
    largest = -INFINITY;
    for (const kordo_curve *curve : face.curves) {
        if (!bounds_the_plane(curve))
            continue;
        for (int i = curve->first_sample; i <= curve->last_sample; i++)
            if (const double value = measure(curve->samples[i].xyz); value > largest) {
                largest = value;
                at = curve->samples[i].xyz;
            }
    }
    return largest > -INFINITY;
}

static int abort_analysis(kordo_face &face, int step)
{
    kordo_trace(*face.model, 100, "Plane analysis aborted%d @%ld \n", step, face.face_id);
    face.surface_analysis.deviation = -1;
    return status_ok;
}

int kordo_face_analyse_plane(kordo_face &face)
{
    vec3 origin, second, third, normal, farthest;
    double deviation = 0, largest = 0;
    if (!find_largest(
            face, [](const vec3 &) { return 0.0; }, origin, largest))
        return abort_analysis(face, 1);
    if (!find_largest(
            face, [&](const vec3 &p) { return length2(p - origin); }, second, largest) ||
        !find_largest(
            face, [&](const vec3 &p) { return triangle_area_3d(origin, second, p); }, third, largest))
        return abort_analysis(face, 2);
    triangle_unit_normal(origin, second, third, normal);
    const auto offset = [&](const vec3 &p) { return std::abs(dot(p - origin, normal)); };
    if (!find_largest(face, offset, farthest, deviation))
        return abort_analysis(face, 3);
    face.surface_analysis.deviation = deviation;
    if (deviation > face.model->process->options.sewing_tolerance.absolute)
        return status_ok;

    for (int i = first_probe; i <= last_probe; i++)
        for (int j = first_probe; j <= last_probe; j++) {
            const vec2 uv = face.uv_box.low + probe_step * vec2{i * face.uv_extents.x, j * face.uv_extents.y};
            vec3 point;
            if (surface_point(face.cad_face, uv, point) != status_ok) {
                face.surface_analysis.deviation = INFINITY;
                return status_ok;
            }
            deviation = std::max(deviation, offset(point));
        }
    face.surface_analysis.deviation = deviation;
    return status_ok;
}

// ---- Triangulation ----

namespace
{

struct boundary_triangulation {
    const kordo_face &face;
    d2d &mesh;
    int_map vertex_of_point; // by the representative uv point
    int last_vertex = 4;     // after the corners of the box

    int add_vertex(const curve_sample &sample, int &vertex)
    {
        vertex = ++last_vertex;
        return d2d_set_vertex(mesh, vertex, sample.uv, &sample.xyz);
    }

    // Curves that end at one uv point share its vertex.
    int end_vertex(const kordo_curve &curve, int end, int &vertex)
    {
        const int point = kordo_curve_uv_point(curve, end).id;
        if (int_map_get(vertex_of_point, point, vertex))
            return status_ok;
        TRY(add_vertex(kordo_curve_end(curve, end), vertex));
        return hash_stored(hash_set(vertex_of_point, point, vertex));
    }

    int add_edge(const kordo_curve &curve, int from, int to)
    {
        if (from == to)
            return status_ok;
        const int flags = curve.flags & kordo_curve_boundary ? 0 : d2d_edge_soft;
        return hash_stored(hash_insert(mesh.edges, {from, to}, {flags}));
    }

    int add_curve(const kordo_curve &curve)
    {
        int from = 0, to = 0;
        TRY(end_vertex(curve, kordo_first_end, from));
        if (curve.first_sample >= curve.last_sample)
            return status_ok;
        for (int i = curve.first_sample + 1; i < curve.last_sample; i++, from = to) {
            TRY(add_vertex(curve.samples[i], to));
            TRY(add_edge(curve, from, to));
        }
        TRY(end_vertex(curve, kordo_last_end, to));
        return add_edge(curve, from, to);
    }
};

} // namespace

// While slivers are searched only what bounds the face counts.
static bool is_triangulated(const kordo_curve *curve)
{
    if (!curve || (curve->flags & kordo_curve_removed))
        return false;
    return curve->face->model->process->working_mode != kordo_mode_sliver_recognition ||
           ((curve->flags & kordo_curve_boundary) && !(curve->flags & kordo_curve_point_curve));
}

static void report_rejected(const kordo_face &face, const d2d &mesh)
{
    const kordo_model &model = *face.model;
    if (mesh.rejected_vertices.count > 0)
        kordo_trace(model, 10, "%ld vertices of the boundary have been rejected @%ld \n", mesh.rejected_vertices.count,
                    face.face_id);
    for (const d2d_rejected_vertex &v : mesh.rejected_vertices)
        kordo_trace(model, 100, "rejected vertex %ld, at %ld @%ld \n", v.vertex, v.nearest, face.face_id);
    if (mesh.rejected_edges.count > 0)
        kordo_trace(model, 10, "%ld edges of the boundary have been rejected @%ld \n", mesh.rejected_edges.count,
                    face.face_id);
    for (const d2d_rejected_edge &e : mesh.rejected_edges)
        kordo_trace(model, 100, "rejected edge (%ld, %ld), met (%ld, %ld) @%ld \n", e.vertices[0], e.vertices[1],
                    e.obstacle[0], e.obstacle[1], face.face_id);
}

static int dump(const kordo_face &face, const d2d &mesh)
{
    char uv_file[31], xyz_file[31];
    format_text(uv_file, "t/d2d.uv.%05ld.mesh", face.face_id);
    format_text(xyz_file, "t/d2d.xyz.%05ld.mesh", face.face_id);
    if (tri_debug_write(mesh, uv_file, xyz_file) == status_no_memory) // the folder may be missing
        return status_no_memory;
    d2d_report_small_triangles(mesh);
    return status_ok;
}

int kordo_face_triangulate_uv(kordo_face &face)
{
    int samples = 0;
    for (const kordo_curve *curve : face.curves)
        if (is_triangulated(curve))
            samples += curve->last_sample - curve->first_sample + 1;
    orvel_cad_surface_fn surface = nullptr;
    void *data = nullptr;
    TRY(orvel_cad_face_get_surf(face.cad_face, &surface, &data));
    const int room = std::max(samples, 1);
    face.surface_analysis.triangulation = d2d_new(room, room, 2 * room, surface, data);
    if (!face.surface_analysis.triangulation)
        return status_no_memory;
    d2d &mesh = *face.surface_analysis.triangulation;
    TRY(d2d_set_box(mesh, face.uv_box.low, face.uv_box.high));
    TRY(d2d_set_vertex_count(mesh, 4 + samples));

    boundary_triangulation boundary{face, mesh, {}};
    TRY(hash_resize(boundary.vertex_of_point, face.curves.count() + 1, face.curves.count() + 1));
    for (const kordo_curve *curve : face.curves)
        if (is_triangulated(curve))
            TRY(boundary.add_curve(*curve));

    TRY(d2d_insert_vertices(mesh));
    if (face.model->process->options.debug)
        TRY(dump(face, mesh));
    TRY(d2d_recover_edges(mesh));
    report_rejected(face, mesh);
    TRY(d2d_remove_exterior(mesh));
    return d2d_compact_triangles(mesh);
}
