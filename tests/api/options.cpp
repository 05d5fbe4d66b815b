// Options do what they promise: what each gives is measured on the mesh of a small model.
#include "session_on_model.h"

#include <cmath>

namespace
{

using settings = std::vector<std::pair<const char *, const char *>>;

// One row of the table: the test builds a session with make, calls prepare on it, sets the options
// in their order, computes, and hands the session to find_fault.
struct promise {
    const char *name;
    session_on_model::maker make;
    // Set after prepare and after physical_size_mode, so a row can replace that mode with its own.
    settings options;
    void (*prepare)(session_on_model &);
    std::string (*find_fault)(session_on_model &); // empty when there is none
};

vec3 position(orvel_mesh *mesh, int32_t vertex)
{
    vec3 p;
    orvel_mesh_get_vertex_coordinates(mesh, vertex, p.data());
    return p;
}

// For rows whose model needs no change: the test calls prepare without asking whether it is null.
void leave(session_on_model &) {}

// ---- Models ----

cad_model_ptr plate(orvel_context *context, const model_options &options)
{
    return model_plate(context, 100, options);
}

// Two squares that lie on each other in part, as where bodies touch.
cad_model_ptr touching_squares(orvel_context *context, const model_options &options)
{
    model_surface plane;
    return model_patches(context, {{plane, {0, 0}, {1, 1}}, {plane, {0.5, 0.5}, {1.5, 1.5}}}, options);
}

// Must run before compute. It takes the number of faces from the surfaces, so it fits models with
// one surface for each face.
void require_edges(session_on_model &on)
{
    for (int32_t f = 1; f <= static_cast<int32_t>(on.model->surfaces.size()); f++) {
        orvel_cad_face *face = nullptr;
        int32_t edges = 0;
        orvel_cad_get_face(on.model->cad, f, &face);
        orvel_cad_face_get_edge_count(face, &edges);
        for (int32_t e = 1; e <= edges; e++) {
            orvel_cad_edge *edge = nullptr;
            orvel_cad_face_get_edge(face, e, &edge);
            orvel_cad_edge_set_property(edge, 2); // required
        }
    }
}

// ---- Faults ----

std::string lost_sides(session_on_model &on)
{
    // The circle at z = 0 has radius 1, and size 0.1 cuts its length of 6.283 into 63 sides. They
    // are shorter than the tiny_edge_length of 0.15, so only the required property keeps them from
    // being joined; the limit of 60 leaves some slack.
    int sides = 0;
    for (const auto &[a, b] : mesh_edge_ends(on.mesh()))
        sides += std::abs(a.z) + std::abs(b.z) < 1e-9;
    return sides < 60 ? "a circle of 63 sides has " + std::to_string(sides) : "";
}

// Elements that are inside out at a corner.
std::string folded_elements(session_on_model &on)
{
    int32_t count = 0, v[3], type = 0, nodes[5];
    int folded = 0;
    orvel_mesh_get_triangle_count(on.mesh(), &count);
    for (int32_t i = 1; i <= count; i++) {
        vec3 p[3], m[3];
        orvel_mesh_get_triangle_vertices(on.mesh(), i, v);
        orvel_mesh_get_triangle_extra_vertices(on.mesh(), i, &type, nodes);
        for (int k = 0; k < 3; k++) {
            p[k] = position(on.mesh(), v[k]);
            m[k] = position(on.mesh(), nodes[k]);
        }
        // The triangle through the corners alone gives the direction that the curved element is
        // compared with.
        const vec3 normal = cross(p[1] - p[0], p[2] - p[0]);
        bool folds = false;
        for (int k = 0; k < 3; k++) { // the derivatives there
            // The side from p[k] over m[k] to the next corner is a parabola, and its derivative at
            // p[k] is 4m - 3p[k] - p[k + 1]. On a straight side from 0 to 1 with its node at 0.5
            // this is 2 - 1 = 1; with the node at 0.25 it is 0, and beyond that it points
            // backwards.
            const vec3 along = 4 * m[k] - p[(k + 1) % 3] - 3 * p[k],
                       back = 4 * m[(k + 2) % 3] - p[(k + 2) % 3] - 3 * p[k];
            // A product of zero counts as folded too, since the element has no area at that
            // corner.
            folds = folds || dot(cross(along, back), normal) <= 0;
        }
        folded += folds;
    }
    return folded ? std::to_string(folded) + " elements are folded" : "";
}

std::string distant_sides(session_on_model &on)
{
    double farthest = 0; // from the cylinder of radius 1
    const auto measure = [&](const vec3 &a, const vec3 &b) {
        const vec3 middle = 0.5 * (a + b);
        // Both ends must be on the round face. Sides in the planes z = 0 and z = 2 are left out,
        // because a chord across a cap may rightly lie far from the cylinder.
        if (std::hypot(a.x, a.y) > 1 - 1e-9 && std::hypot(b.x, b.y) > 1 - 1e-9 && middle.z > 1e-9 &&
            middle.z < 2 - 1e-9)
            farthest = std::max(farthest, 1 - std::hypot(middle.x, middle.y));
        // The lengths do not matter here: the callback is wanted for its visits, and its finding
        // is kept in farthest.
        return 0.0;
    };
    (void)lengths_within(on.mesh(), measure, 0, 1);
    return farthest > 0.04 ? "a side lies " + std::to_string(farthest) + " off" : "";
}

// Compares each side of each triangle with the mesh edges in both directions. The match is exact,
// without a tolerance, so it counts on equal coordinates for the same vertex.
std::string held_triangles(session_on_model &on)
{
    int32_t count = 0, v[3];
    int held = 0;
    orvel_mesh_get_triangle_count(on.mesh(), &count);
    const std::vector<std::array<vec3, 2>> edges = mesh_edge_ends(on.mesh());
    for (int32_t i = 1; i <= count; i++) {
        orvel_mesh_get_triangle_vertices(on.mesh(), i, v);
        int sides = 0;
        for (int k = 0; k < 3; k++) {
            const vec3 a = position(on.mesh(), v[k]), b = position(on.mesh(), v[(k + 1) % 3]);
            sides += std::any_of(edges.begin(), edges.end(), [&](const std::array<vec3, 2> &edge) {
                return length(edge[0] - a) + length(edge[1] - b) == 0 || length(edge[1] - a) + length(edge[0] - b) == 0;
            });
        }
        held += sides > 1;
    }
    return held ? std::to_string(held) + " triangles have two sides on curves" : "";
}

std::string skewed_quadrangles(session_on_model &on)
{
    int32_t count = 0, v[4];
    double most = 0;
    orvel_mesh_get_quadrangle_count(on.mesh(), &count);
    for (int32_t i = 1; i <= count; i++) {
        orvel_mesh_get_quadrangle_vertices(on.mesh(), i, v);
        for (int k = 0; k < 4; k++) {
            const vec3 p = position(on.mesh(), v[k]), a = position(on.mesh(), v[(k + 1) % 4]) - p,
                       b = position(on.mesh(), v[(k + 3) % 4]) - p;
            // The arc sine of the cosine is how far the corner is from a right angle: a corner of
            // 30 or of 150 degrees gives 60.
            most = std::max(most, std::abs(std::asin(dot(a, b) / length(a) / length(b))));
        }
    }
    most *= 180 / 3.14159265358979;
    // A mesh without quadrangles is a fault as well; otherwise most would stay 0 and the check
    // would pass with nothing measured.
    return most > 60.01 || count == 0 ? "a corner is " + std::to_string(most) + " degrees off" : "";
}

std::string no_mesh(session_on_model &on)
{
    return on.vertex_count() > 0 ? "" : "there is no mesh";
}

// Any message will do, whatever it says, and the mesh is not looked at.
std::string no_word(session_on_model &on)
{
    return on.said.empty() ? "no message came" : "";
}

} // namespace

TEST(options, do_what_they_promise)
{
    const promise promises[] = {
        {"required_entities",
         model_capped_cylinder,
         {{"global_physical_size", "0.1"}, {"remove_tiny_edges", "yes"}, {"tiny_edge_length", "0.15"}},
         require_edges,
         lost_sides},
        {"scaled_jacobian_threshold_value",
         plate,
         {{"element_order", "quadratic"}, {"global_physical_size", "0.8"}, {"scaled_jacobian_threshold_value", "0.3"}},
         leave,
         folded_elements},
        {"force_chordal_error",
         model_capped_cylinder,
         {{"global_physical_size", "1"}, {"chordal_error", "0.04"}, {"force_chordal_error", "yes"}},
         leave,
         distant_sides},
        {"split_overconstrained_surface_elements",
         touching_squares,
         {{"global_physical_size", "0.2"}, {"split_overconstrained_surface_elements", "yes"}},
         leave,
         held_triangles},
        {"quadrilateral_near_boundary_equiangle_skew",
         plate,
         {{"element_generation", "quad_dominant"},
          {"global_physical_size", "0.3"},
          {"avoid_triangles_near_boundary", "yes"},
          {"quadrilateral_near_boundary_equiangle_skew", "50"}},
         leave,
         skewed_quadrangles},
        {"force_bad_surface_element_removal",
         model_box,
         {{"force_bad_surface_element_removal", "yes"}, {"bad_surface_element_aspect_ratio", "1.01"}},
         leave,
         no_word},
        {"hyperpatch_processing", model_box, {{"hyperpatch_processing", "yes"}}, leave, no_mesh},
        {"allow_patch_independent", model_box, {{"allow_patch_independent", "yes"}}, leave, no_word},
        {"volume_proximity_algorithm",
         model_box,
         {{"use_volume_proximity", "yes"}, {"volume_proximity_algorithm", "tetra"}},
         leave,
         no_word},
    };
    for (const promise &p : promises) {
        SCOPED_TRACE(p.name);
        session_on_model on(p.make);
        p.prepare(on);
        on.set("physical_size_mode", "global");
        for (const auto &[option, value] : p.options)
            on.set(option, value);
        // The capture has to end in the same round, since googletest allows one at a time. That is
        // why the checks up to its end are EXPECT and not ASSERT, which would leave the test with
        // the capture open.
        testing::internal::CaptureStdout();
        EXPECT_EQ(on.compute(), 0) << on.said;
        EXPECT_EQ(testing::internal::GetCapturedStdout(), "") << "it belongs to the program";
        EXPECT_EQ(p.find_fault(on), "");
    }
}
