// New vertices on the CAD, and the cuts made there.
#include "postprocess/operators/edge_split.h"

#include "postprocess/element_grid.h"
#include "postprocess/operators/element_split.h"
#include "postprocess/operators/placement.h"
#include "run/smesh_shape.h"
#include "support/context_owner.h"
#include "support/models.h"
#include "support/smesh_check.h"
#include "support/smesh_model.h"

#include <gtest/gtest.h>

#include <map>

namespace
{

// Runs the split and placement operators on meshes laid over small CAD models, then compares
// entity counts, supports and surface positions with what the geometry demands. The helpers name a
// side by the coordinates of its ends, since vertex numbers come from the mesh builder. A watch is
// taken from the mesh before an operation and asked afterwards whether the mesh still holds
// together. Operators report twice: the status tells whether the call failed, the split flag
// whether anything was cut, so a refusal can come with status 0.
constexpr double pi = 3.14159265358979323846;

// Live elements on every side.
std::map<std::pair<int, int>, int> count_sides(const smesh &mesh)
{
    // The smaller vertex number comes first in the key, so two neighbours that run through their
    // common side in opposite directions add to the same entry. Withdrawn elements count for
    // nothing.
    std::map<std::pair<int, int>, int> sides;
    for (const smesh_element &element : mesh.elements)
        for (int k = 0; is_live(element) && k < element.corner_count; k++) {
            const int a = element.corners[k], b = element.corners[element.next(k)];
            sides[{std::min(a, b), std::max(a, b)}]++;
        }
    return sides;
}

bool nowhere(const vec2 &)
{
    return true;
}

// The side of an element between two places.
struct side {
    int element = 0, a = 0, b = 0;
};

// The direction matters: the side must run from p to q in the element's own corner order. Swapping
// p and q therefore asks for the neighbour that runs the other way. Element and vertex numbers
// start at 1.
side find_side(const smesh &mesh, const vec3 &p, const vec3 &q)
{
    for (int i = 1; i <= mesh.elements.count; i++) {
        const smesh_element &element = mesh.element(i);
        for (int k = 0; is_live(element) && k < element.corner_count; k++) {
            const int a = element.corners[k], b = element.corners[element.next(k)];
            if (length(mesh.vertex(a).xyz - p) < 1e-9 && length(mesh.vertex(b).xyz - q) < 1e-9)
                return {i, a, b};
        }
    }
    // This failure does not stop the test. The caller goes on with a side full of zeros, which
    // names no element.
    ADD_FAILURE() << "no such side";
    return {};
}

// Splits a side in the middle under the checks that every split must pass.
bool split_side(smesh &mesh, const side &s, const smesh_split_options &options = {}, int expected_status = 0)
{
    const smesh_watch watch(mesh);
    const int vertices = mesh.vertices.count, edges = mesh.edges.count, elements = mesh.elements.count;
    bool split = false;
    int flipped = 0;
    EXPECT_EQ(smesh_split_edge(mesh, s.element, s.a, s.b, options, split, flipped), expected_status);
    EXPECT_EQ(watch.check(1e-3), "");
    // The flag counts as 1 or 0 here: a cut adds exactly one vertex and a refusal adds none.
    EXPECT_EQ(mesh.vertices.count, vertices + split);
    // A refusal must leave no trace, so edges and elements are compared as well. After a cut their
    // numbers depend on where the side lies, and the caller checks them if it needs to.
    if (!split) {
        EXPECT_EQ(mesh.edges.count, edges);
        EXPECT_EQ(mesh.elements.count, elements);
    }
    return split;
}

} // namespace

TEST(edge_split, splits_every_side_of_every_model)
{
    const context_owner owner;
    for (const auto make : {model_square, model_cylinder, model_cone, model_sphere, model_torus, model_box})
        for (const bool quadrangles : {false, true}) {
            const cad_model_ptr model = make(owner.context, {});
            SCOPED_TRACE(model->name + (quadrangles ? ", quadrangles" : ""));
            smesh mesh;
            ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 12, quadrangles), 0);
            // Only the triangle meshes carry an element grid, so cuts are tried both with one and
            // without.
            if (!quadrangles) {
                ASSERT_EQ(smesh_make_element_grid(mesh), 0);
            }
            smesh_watch watch(mesh);
            if (model->name == "sphere" || model->name == "cone")
                watch.before.uv_areas.clear(); // beside a pole they change
            // The list is taken before the first cut. Sides that arise from cuts are not visited,
            // and each listed side must still be there when its turn comes.
            const auto sides = count_sides(mesh);
            for (const auto &[side, elements] : sides) {
                const auto [a, b] = side;
                // The element is looked up at the moment of the cut, because earlier cuts nearby
                // may have changed which elements hold this side. Any live one with both ends will
                // do, and the last one found is used.
                int element = 0;
                for (const int i : multimap_items(mesh.vertex_elements, a))
                    if (is_live(mesh.element(i)) && corner_of(mesh.element(i), b) >= 0)
                        element = i;
                bool split = false;
                int flipped = 0;
                ASSERT_EQ(smesh_split_edge(mesh, element, a, b, {}, split, flipped), 0);
                EXPECT_TRUE(split);
            }
            EXPECT_EQ(watch.check(1e-2), "");
            // On a closed model each side has two elements, seams included. An open model may also
            // have border sides with one.
            for (const auto &[side, elements] : count_sides(mesh))
                EXPECT_TRUE(elements == 2 || (!model->closed && elements == 1));
        }
}

TEST(edge_split, gives_the_vertex_its_place_on_every_face)
{
    const context_owner owner;
    const struct {
        const char *name;
        cad_model_ptr (*make)(orvel_context *, const model_options &);
        vec3 p, q;
        // A seam vertex lies twice on the same face, once at either end of the parameter range,
        // hence 2 for one cylinder face. The rim borders only that face and gives 1.
        int new_edges, faces; // on which the new vertex lies, counting a seam twice
    } cases[] = {
        {"inside", model_square, {2.5, 2.5, 0}, {5, 5, 0}, 0, 1},
        {"box edge", model_box, {0.25, 0, 0}, {0.5, 0, 0}, 1, 2},
        {"seam", model_cylinder, {1, 0, 0.5}, {1, 0, 1}, 1, 2},
        {"rim", model_cylinder, {1, 0, 0}, {0, 1, 0}, 1, 1},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        const cad_model_ptr model = c.make(owner.context, {});
        smesh mesh;
        ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 4), 0);
        const side s = find_side(mesh, c.p, c.q);
        const int edges = mesh.edges.count;
        // Sizes are stored from index 0 while vertices count from 1. With 1 and 3 at the ends, the
        // vertex in the middle must get about 2.
        mesh.sizes[s.a - 1].size() = 1;
        mesh.sizes[s.b - 1].size() = 3;
        ASSERT_TRUE(split_side(mesh, s, {.ratio_tolerance = 1e-3}));
        EXPECT_EQ(mesh.edges.count, edges + c.new_edges);
        const smesh_vertex &vertex = mesh.vertices.back();
        int on_faces = 0, on_edges = 0;
        for (int k = 0; k < vertex.supports.count; k++) {
            on_faces += mesh.support(vertex, k).kind == smesh_support_face;
            on_edges += mesh.support(vertex, k).kind == smesh_support_edge;
        }
        EXPECT_EQ(on_faces, c.faces);
        // A vertex on a curve has one edge support beside each face support: 1 * 2 = 2 on the box
        // edge and the seam, 1 * 1 = 1 on the rim, and 0 * 1 = 0 inside a face.
        EXPECT_EQ(on_edges, c.new_edges * c.faces);
        EXPECT_NEAR(mesh.sizes.back().size(), 2, 1e-2);
        if (c.new_edges == 0)
            continue;
        // The edge appended by the cut is compared with the one that joins the first end to the
        // new vertex, whose number equals the vertex count. Tag, number of setup supports and
        // expected elements must agree.
        const smesh_edge &half = mesh.edges.back(),
                         &old = mesh.edge(smesh_find_curve_edge(mesh, s.a, mesh.vertices.count));
        EXPECT_EQ(half.tag, old.tag);
        EXPECT_EQ(half.setup_support_count, old.setup_support_count);
        EXPECT_EQ(mesh.support(half, 0).expected_elements, mesh.support(old, 0).expected_elements);
    }
}

// Two faces of one sheet whose parameters run unlike each other along the common curve.
TEST(edge_split, means_the_same_point_on_both_faces)
{
    const context_owner owner;
    const cad_model_ptr model = model_waves(owner.context, {.samples = 4096});
    smesh mesh;
    ASSERT_EQ(make_given_smesh(mesh, owner.context, model->cad,
                               {{{{0, 0}, {1, 0}, {1, 1}, {0, 1}}, {{0, 1, 2}, {0, 2, 3}}},
                                {{{0, 0}, {1, 0}, {1, 1}, {0, 1}}, {{0, 1, 2}, {0, 2, 3}}}}),
              0);
    // The edge count is fixed before each round, so halves made in one round are cut only in the
    // next. Later rounds thus cut between vertices that were themselves placed by a split.
    for (int round = 0; round < 3; round++)
        for (int i = 1, count = mesh.edges.count; i <= count; i++) {
            const int a = mesh.edge(i).vertices[0], b = mesh.edge(i).vertices[1];
            for (int e = 1; e <= mesh.elements.count; e++)
                if (corner_of(mesh.element(e), a) >= 0 && corner_of(mesh.element(e), b) >= 0) {
                    // At 0.3 the two ends are not interchangeable: a ratio taken from the wrong
                    // end would land at 0.7, which a cut in the middle could not reveal. One
                    // element is enough, since the split deals with the whole side.
                    EXPECT_TRUE(split_side(mesh, {e, a, b}, {.ratio = 0.3}));
                    break;
                }
        }
    for (const smesh_vertex &vertex : mesh.vertices)
        for (int k = 0; k < vertex.supports.count; k++) {
            const smesh_vertex_support &support = mesh.support(vertex, k);
            vec3 xyz;
            // A vertex on the common curve has a support on either face. Each face's own
            // parameters must lead back to the one stored position, or the faces would disagree
            // about the point.
            if (support.kind == smesh_support_face) {
                orvel_cad_face_surface(support.face(), support.uv.data(), xyz.data(), nullptr, nullptr, nullptr,
                                       nullptr, nullptr);
                EXPECT_LT(length(xyz - vertex.xyz), 1e-5);
            }
        }
}

TEST(edge_split, refuses_what_must_stay)
{
    const struct {
        const char *name;
        int status;
        smesh_split_options options;
        // Spoils the mesh, or points the side elsewhere, before the split is tried. Status 0 in
        // the table means a plain refusal, a negative one an error.
        void (*hold)(smesh &, side &);
    } cases[] = {
        {"number of points imposed",
         0,
         {},
         [](smesh &mesh, side &s) {
             set_kind(mesh.edge(smesh_find_curve_edge(mesh, s.a, s.b)), smesh_kind_imposed_count);
         }},
        {"points imposed",
         0,
         {},
         [](smesh &mesh, side &s) { set_kind(mesh.edge(smesh_find_curve_edge(mesh, s.a, s.b)), smesh_kind_required); }},
        {"periodic edge",
         0,
         {},
         [](smesh &mesh, side &s) { mesh.edge(smesh_find_curve_edge(mesh, s.a, s.b)).periodic_id = 1; }},
        {"periodic element", 0, {}, [](smesh &mesh, side &s) { mesh.element(s.element).periodic_id = 1; }},
        {"another element",
         0,
         {},
         [](smesh &mesh, side &s) { s.element = corner_of(mesh.element(1), s.a) < 0 ? 1 : 99; }},
        {"another element, on its face",
         -1,
         {.face_only = true},
         [](smesh &mesh, side &s) { s.element = corner_of(mesh.element(1), s.a) < 0 ? 1 : 99; }},
        {"no surface",
         -7,
         {},
         [](smesh &mesh, side &s) {
             // The edge's own curves are taken away too, so neither they nor the surface can give
             // a position for the new vertex.
             const smesh_edge &edge = mesh.edge(smesh_find_curve_edge(mesh, s.a, s.b));
             for (int k = 0; k < edge.supports.count; k++)
                 orvel_cad_edge_set_curve3d(mesh.support(edge, k).cad_edge(), nullptr, nullptr);
         }},
        {"no surface, inside the face",
         0,
         {},
         [](smesh &mesh, side &s) {
             // Inside a face the same lack of a surface is only a refusal with status 0, where the
             // model edge above reports -7.
             s = find_side(mesh, {0.5, 0.25, 0}, {0.25, 0.25, 0});
         }},
    };
    const context_owner owner;
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        const cad_model_ptr model = model_box(owner.context);
        smesh mesh;
        ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 4), 0);
        side s = find_side(mesh, {0.25, 0, 0}, {0.5, 0, 0});
        c.hold(mesh, s);
        // The case name decides this: names that begin with "no surface" get surfaces that are
        // missing everywhere. Renaming such a case changes what it tests.
        const bool fails = std::string(c.name).rfind("no surface", 0) == 0;
        for (model_surface &surface : model->surfaces)
            surface.is_missing = fails ? nowhere : nullptr;
        // Starts as true, so the function has to write false itself for the check below to pass.
        bool split = true;
        int flipped = 0;
        const int vertices = mesh.vertices.count, elements = mesh.elements.count, edges = mesh.edges.count;
        EXPECT_EQ(smesh_split_edge(mesh, s.element, s.a, s.b, c.options, split, flipped), c.status);
        EXPECT_FALSE(split);
        EXPECT_EQ(flipped, 0);
        EXPECT_EQ(mesh.vertices.count, vertices);
        EXPECT_EQ(mesh.elements.count, elements);
        EXPECT_EQ(mesh.edges.count, edges);
        // The surfaces answer again before the mesh is checked, so the check does not run into the
        // failure staged for the split.
        for (model_surface &surface : model->surfaces)
            surface.is_missing = nullptr;
        EXPECT_EQ(check_smesh(mesh), "");
    }
}

// Two faces that lie on each other meet in a bent line, and each has one quadrangle: from a new vertex on that line
// both would get a side to its other end.
TEST(edge_split, leaves_quadrangles_with_three_corners_in_common)
{
    const context_owner owner;
    orvel_cad *cad = orvel_cad_new(owner.context);
    // The second surface has its y axis turned round, so equal points have opposite second
    // parameters on the two faces.
    model_surface sides[2] = {{}, {.y = {0, -1, 0}}};
    std::vector<face_elements> faces;
    for (int i = 0; i < 2; i++) {
        const double up = i ? -1 : 1;
        // In space the first face gets (0, 0), (1, -1), (2, 0), (1, 2) and the second (0, 0), (1,
        // -1), (2, 0), (1, 3): three corners in common and a fourth of its own. The first point is
        // repeated at the end so that side k can run to k + 1.
        vec2 corners[] = {{0, 0}, {1, -up}, {2, 0}, {1, up * (2 + i)}, {0, 0}};
        orvel_cad_face *face = orvel_cad_face_new(cad, i + 1, evaluate_model_surface, &sides[i]);
        for (int k = 0; k < 4; k++) {
            const vec3 ends[2] = {{corners[k].x, up * corners[k].y, 0}, {corners[k + 1].x, up * corners[k + 1].y, 0}};
            // Sides 0 and 1 get the tags 1 and 2 on both faces, which makes them common curves.
            // The others get 3 and 4 on the first face, 5 and 6 on the second.
            orvel_cad_edge_new_newton1(face, k < 2 ? k + 1 : 2 * i + k + 1, 2, corners[k].data(), ends[0].data());
        }
        // The second face lists its corners backwards, because its outline runs clockwise in its
        // own parameters.
        faces.push_back({{corners, corners + 4}, {i ? std::vector{0, 3, 2, 1} : std::vector{0, 1, 2, 3}}});
    }
    smesh mesh;
    ASSERT_EQ(make_given_smesh(mesh, owner.context, cad, faces), 0);
    EXPECT_FALSE(split_side(mesh, find_side(mesh, {0, 0, 0}, {1, -1, 0})));
    // This side belongs to the first quadrangle alone, so nothing stands against cutting it.
    EXPECT_TRUE(split_side(mesh, find_side(mesh, {2, 0, 0}, {1, 2, 0})));
    orvel_cad_delete(cad);
}

TEST(element_split, cuts_around_a_point_inside)
{
    const context_owner owner;
    const cad_model_ptr model = model_square(owner.context);
    for (const bool quadrangles : {false, true}) {
        const struct {
            vec2 uv; // in the cell from the origin to (5, 5)
            // Only the first point is strictly inside element 1: the second lies beyond the cell
            // and the third on its border. Both of those are refused with status 0.
            bool split;
        } cases[] = {{{4, 1}, true}, {{6, 1}, false}, {{2, 0}, false}};
        for (const auto &c : cases) {
            smesh mesh;
            ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 2, quadrangles), 0);
            const smesh_watch watch(mesh);
            const int elements = mesh.elements.count;
            bool split = false;
            ASSERT_EQ(smesh_split_element_at_point(mesh, 1, c.uv, {c.uv.x, c.uv.y, 0}, split), 0);
            EXPECT_EQ(split, c.split);
            // A triangle becomes three elements, 2 more than before, and a quadrangle four, 3
            // more.
            EXPECT_EQ(mesh.elements.count, elements + (split ? 2 + quadrangles : 0));
            EXPECT_EQ(watch.check(), "");
        }
    }
}

TEST(element_split, cuts_at_the_middle_of_any_element)
{
    const context_owner owner;
    for (const auto make : {model_box, model_cylinder, model_cone, model_sphere}) {
        const cad_model_ptr model = make(owner.context, {});
        SCOPED_TRACE(model->name);
        smesh mesh;
        ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 8), 0);
        const smesh_watch watch(mesh);
        // The count is taken beforehand, so each original element is cut once and the pieces are
        // left alone.
        for (int i = 1, count = mesh.elements.count; i <= count; i++) {
            bool split = false;
            ASSERT_EQ(mpp_split_element_at_centroid(mesh, i, split), 0);
            EXPECT_TRUE(split);
        }
        EXPECT_EQ(watch.check(1e-2), "");
    }
}

TEST(edge_split, copies_a_vertex_that_goes)
{
    const context_owner owner;
    const cad_model_ptr model = model_box(owner.context);
    smesh mesh;
    ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 2), 0);
    ASSERT_EQ(smesh_reserve(mesh, 1, 0, 0), 0);
    // The target is made first, so that the vertex placed next is the last one and can be
    // withdrawn without moving the target.
    const int to = smesh_new_vertex(mesh), a = mesh.edge(1).vertices[0], b = mesh.edge(1).vertices[1];
    bool placed = false;
    ASSERT_EQ(smesh_place_on_edge_curve(mesh, 1, a, b, {}, placed), 0);
    const vec3 xyz = mesh.vertices.back().xyz;
    ASSERT_EQ(smesh_copy_vertex(mesh, mesh.vertices.count, to), 0);
    smesh_withdraw_vertex(mesh);
    // Another placement follows at once. If the copy still relied on anything of the withdrawn
    // vertex, this could overwrite it, and the checks below would show it.
    ASSERT_EQ(smesh_place_on_edge_curve(mesh, 2, mesh.edge(2).vertices[0], mesh.edge(2).vertices[1], {}, placed), 0);
    EXPECT_EQ(length(mesh.vertex(to).xyz - xyz), 0);
    // A point on a box edge lies on two faces, with a face support and an edge support for each.
    EXPECT_EQ(mesh.vertex(to).supports.count, 4);
    EXPECT_EQ(check_smesh(mesh), "");
}
