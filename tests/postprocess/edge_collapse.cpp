// Collapses on meshes small enough to see what must happen, and thousands of them on whole models.
#include "postprocess/operators/edge_collapse.h"

#include "postprocess/element_grid.h"
#include "run/smesh_setup.h"
#include "run/smesh_shape.h"
#include "sizing/cad_properties.h"
#include "support/context_owner.h"
#include "support/hand_made_smesh.h"
#include "support/models.h"
#include "support/smesh_check.h"
#include "support/smesh_model.h"

#include <cstring>
#include <functional>
#include <map>
#include <random>

namespace
{

// Ends of the lines that the mesh edges form: none unless a curve has a gap.
int loose_ends(const smesh &mesh)
{
    std::map<int, int> degrees;
    for (const smesh_edge &edge : mesh.edges)
        for (int k = 0; is_live(edge) && k < 2; k++)
            degrees[edge.vertices[k]]++;
    return static_cast<int>(
        std::count_if(degrees.begin(), degrees.end(), [](const auto &degree) { return degree.second == 1; }));
}

template <class record> int count_live(const buffer<record> &records)
{
    return static_cast<int>(std::count_if(records.begin(), records.end(), [](const record &r) { return is_live(r); }));
}

// A square of 5 x 5 cells of side 2, each cut from its lower left corner.
struct sheet : context_owner {
    cad_model_ptr model;
    smesh mesh;

    explicit sheet(unsigned options = 0, bool quadrangles = false)
    {
        model = model_square(context);
        mesh.option_flags = options;
        EXPECT_EQ(make_grid_smesh(mesh, context, model->cad, 5, quadrangles), 0);
    }
    int at(double x, double y) const
    {
        for (int v = 1; v <= mesh.vertices.count; v++)
            if (length(mesh.vertex(v).xyz - vec3{x, y, 0}) < 1e-9)
                return v;
        return 0;
    }
    void move(int v, double x, double y)
    {
        mesh.vertex(v).xyz = {x, y, 0};
        mesh.support(mesh.vertex(v), 0).uv = {x, y};
        ASSERT_EQ(smesh_prepare(mesh), 0);
    }
    void add_wire_edge(int a, int b)
    {
        ASSERT_EQ(smesh_reserve(mesh, 0, 1, 0), 0);
        const int e = smesh_new_edge(mesh);
        int ends[2];
        for (int k = 0; k < 2; k++) {
            mesh.edge(e).vertices[k] = k ? b : a;
            ASSERT_EQ(smesh_vertex_add_wire_support(mesh, k ? b : a, reinterpret_cast<orvel_cad_wire *>(&mesh), k), 0);
            mesh.support(mesh.vertex(k ? b : a), mesh.vertex(k ? b : a).supports.count - 1).flags =
                smesh_support_set_aside; // nobody can evaluate the wire
            ends[k] = mesh.vertex_supports.count - 1;
            ASSERT_NE(multimap_insert(mesh.vertex_edges, k ? b : a, e), 0);
        }
        ASSERT_EQ(smesh_edge_add_wire_support(mesh, e, reinterpret_cast<orvel_cad_wire *>(&mesh), ends[0], ends[1]), 0);
        mesh.edge(e).setup_support_count = 1;
    }

    // Tests first, which must change nothing and foretell the answer.
    bool collapse(int a, int b, const smesh_collapse_options &options = {})
    {
        const smesh_watch watch(mesh);
        const std::vector<char> before[3] = {bytes(mesh.vertices), bytes(mesh.edges), bytes(mesh.elements)};
        const auto is_unchanged = [&] {
            return before[0] == bytes(mesh.vertices) && before[1] == bytes(mesh.edges) &&
                   before[2] == bytes(mesh.elements);
        };
        bool possible = false, collapsed = false;
        EXPECT_EQ(smesh_collapse_edge(mesh, a, b, smesh_collapse_mode::test, options, possible), 0);
        EXPECT_TRUE(is_unchanged());
        EXPECT_EQ(smesh_collapse_edge(mesh, a, b, smesh_collapse_mode::collapse, options, collapsed), 0);
        EXPECT_EQ(collapsed, possible);
        EXPECT_EQ(is_unchanged(), !collapsed);
        EXPECT_EQ(watch.check(), "");
        return collapsed;
    }

  private:
    template <class record> static std::vector<char> bytes(const buffer<record> &records)
    {
        std::vector<char> copy(sizeof(record) * static_cast<size_t>(records.count));
        std::memcpy(copy.data(), static_cast<const void *>(records.data), copy.size());
        return copy;
    }
};

} // namespace

TEST(edge_collapse, takes_a_vertex_and_what_lies_between)
{
    for (const bool quadrangles : {false, true}) {
        sheet s(0, quadrangles);
        const int a = s.at(4, 4), b = s.at(6, 4), vertices = count_live(s.mesh.vertices);
        const int elements = count_live(s.mesh.elements);
        EXPECT_TRUE(s.collapse(a, b));
        EXPECT_FALSE(is_live(s.mesh.vertex(a)));
        EXPECT_EQ(count_live(s.mesh.vertices), vertices - 1);
        EXPECT_EQ(count_live(s.mesh.elements), quadrangles ? elements : elements - 2);
        int triangles = 0;
        for (const smesh_element &element : s.mesh.elements)
            triangles += is_live(element) && element.corner_count == 3;
        EXPECT_EQ(triangles, quadrangles ? 2 : elements - 2);
        EXPECT_EQ(s.mesh.collapsed_edges, 1);
    }
}

// Beside the vertex that goes two squares get corners of 45 and 135 degrees.
TEST(edge_collapse, leaves_no_quadrangle_more_skewed_than_wanted)
{
    for (const double limit : {1.0, 0.8, 0.5}) {
        sheet s(0, true);
        s.mesh.quadrangle_skew = limit;
        EXPECT_EQ(s.collapse(s.at(4, 4), s.at(6, 4)), limit > std::sqrt(0.5)) << limit;
    }
}

// On a pipe squares are plane, and those that get a corner of another row aren't.
TEST(edge_collapse, leaves_no_quadrangle_less_plane_than_wanted)
{
    const context_owner owner;
    const cad_model_ptr model = model_cylinder(owner.context);
    for (const double limit : {0.0, 0.99}) {
        smesh mesh;
        mesh.quadrangle_planarity = limit;
        ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 16, true), 0);
        for (int i = 1; i <= mesh.elements.count; i++) {
            const smesh_element &element = mesh.element(i);
            const int k = i % 4; // around the pipe or along it
            bool collapsed = false;
            if (!is_live(element) || element.corner_count < 4)
                continue;
            ASSERT_EQ(smesh_collapse_edge(mesh, element.corners[k], element.corners[element.next(k)],
                                          smesh_collapse_mode::collapse, {}, collapsed),
                      0);
        }
        EXPECT_GT(mesh.collapsed_edges, 3);
        double least = 1; // cosine between the halves
        for (const smesh_element &element : mesh.elements)
            for (int k = 0; k < 2 && is_live(element) && element.corner_count == 4; k++) {
                const auto corner = [&](int n) { return mesh.vertex(element.corners[(k + n) % 4]).xyz; };
                const vec3 diagonal = corner(2) - corner(0);
                const vec3 first = cross(corner(1) - corner(0), diagonal),
                           second = cross(diagonal, corner(3) - corner(0));
                least = std::min(least, dot(first, second) / std::sqrt(length2(first) * length2(second)));
            }
        EXPECT_EQ(least > 0.98, limit > 0) << least;
    }
}

// The middle of a flat fan goes to a corner above it.
TEST(edge_collapse, makes_no_spike)
{
    for (const double height : {0.5, 5.0}) {
        hand_made h;
        for (const vec3 &corner : {vec3{0, 0, 0},
                                   {0.5, 0, height},
                                   {0.5, 0.9, 0},
                                   {-0.5, 0.9, 0},
                                   {-1, 0, 0},
                                   {-0.5, -0.9, 0},
                                   {0.5, -0.9, 0}})
            h.vertex(corner);
        for (int v = 2; v <= 7; v++)
            h.element({1, v, v < 7 ? v + 1 : 2});
        ASSERT_EQ(smesh_prepare(h.mesh), 0);
        bool collapsed = false;
        ASSERT_EQ(smesh_collapse_edge(h.mesh, 1, 2, smesh_collapse_mode::collapse, {.quality_factor = 0}, collapsed),
                  0);
        EXPECT_EQ(collapsed, height < 1) << height;
    }
}

// Where the ends nearly touch, flat elements lie between them: these must go, though sides are too long already.
TEST(edge_collapse, makes_sides_too_long_for_flat_elements_only)
{
    for (const double x : {4.0, 5.995}) {
        sheet s;
        for (aniso_metric &size : s.mesh.sizes)
            size.size() = 1.5F;
        const int removed = s.at(4, 4);
        s.move(removed, x, 4);
        EXPECT_EQ(s.collapse(removed, s.at(6, 4), {.keeps_sizes = true}), x > 4) << x;
    }
}

// Unless it must go, to whatever neighbour.
TEST(edge_collapse, leaves_a_crowded_vertex_where_sides_would_get_too_long)
{
    for (const float size : {1.0F, 3.0F}) {
        sheet s;
        for (aniso_metric &wanted : s.mesh.sizes)
            wanted.size() = size;
        const int crowded = s.at(4, 4);
        s.move(crowded, 5.5, 4);
        bool gone = false;
        EXPECT_EQ(smesh_collapse_vertex_to_neighbour(s.mesh, crowded, 0, false, 1.01, gone), 0);
        EXPECT_EQ(gone, size > 1);
    }
}

// A wire pierces the sheet: beside the vertex that goes, or between it and the other.
TEST(edge_collapse, makes_no_element_cross_that_did_not)
{
    for (const double x : {3.5, 4.9}) {
        sheet s(0, false);
        s.mesh.option_flags |= smesh_option_tiny_edge_avoid_intersections;
        ASSERT_EQ(smesh_reserve(s.mesh, 2, 0, 0), 0);
        const int ends[2] = {smesh_new_vertex(s.mesh), smesh_new_vertex(s.mesh)};
        for (const int k : {0, 1})
            s.mesh.vertex(ends[k]).xyz = {x, 4.2, k - 0.5};
        s.add_wire_edge(ends[0], ends[1]);
        ASSERT_EQ(smesh_make_element_grid(s.mesh), 0);
        EXPECT_EQ(s.collapse(s.at(4, 4), s.at(6, 4), {.check_intersections = true}), x < 4) << x;
    }
}

TEST(edge_collapse, keeps_what_is_held)
{
    const struct {
        const char *name;
        std::function<void(sheet &, int a, int b)> hold;
        bool collapses;
    } cases[] = {
        {"free", [](sheet &, int, int) {}, true},
        {"one protected",
         [](sheet &s, int, int b) {
             ASSERT_EQ(hash_resize(s.mesh.protected_vertices, 3, 3), 0);
             ASSERT_NE(hash_insert(s.mesh.protected_vertices, b), 0);
         },
         true},
        {"both protected",
         [](sheet &s, int a, int b) {
             ASSERT_EQ(hash_resize(s.mesh.protected_vertices, 3, 3), 0);
             for (const int v : {a, b})
                 ASSERT_NE(hash_insert(s.mesh.protected_vertices, v), 0);
         },
         false},
        {"required",
         [](sheet &s, int a, int b) {
             set_kind(s.mesh.vertex(a), smesh_kind_required);
             set_kind(s.mesh.vertex(b), smesh_kind_required);
         },
         false},
        {"required elements",
         [](sheet &s, int, int) {
             for (smesh_element &element : s.mesh.elements)
                 set_kind(element, smesh_kind_required);
         },
         false},
        {"images elsewhere",
         [](sheet &s, int a, int b) { s.mesh.vertex(a).periodic_id = s.mesh.vertex(b).periodic_id = 1; }, false},
        {"too long an edge", [](sheet &s, int, int) { s.mesh.forced_max_size2 = s.mesh.forced_max_size = 1; }, false},
        {"a fold on either side",
         [](sheet &s, int, int) {
             s.move(s.at(6, 6), 4.5, 4.6);
             s.move(s.at(4, 2), 5.5, 3.4);
         },
         false},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        sheet s;
        const int a = s.at(4, 4), b = s.at(6, 4);
        c.hold(s, a, b);
        EXPECT_EQ(s.collapse(a, b, {.either_end = true}), c.collapses);
    }
}

// Without any option that respects something.
TEST(edge_collapse, neither_tears_nor_closes_a_surface)
{
    sheet s;
    EXPECT_FALSE(s.collapse(s.at(4, 0), s.at(6, 2), {.allow_special_ends = true})) << "off the border";
    EXPECT_FALSE(s.collapse(s.at(8, 0), s.at(10, 2), {.allow_special_ends = true})) << "across a corner";
    EXPECT_TRUE(s.collapse(s.at(4, 0), s.at(6, 0), {.allow_special_ends = true})) << "along the border";
    EXPECT_TRUE(s.collapse(s.at(2, 2), s.at(0, 2), {.allow_special_ends = true})) << "onto the border";

    const vec3 corners[4] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    for (const int faces : {1, 4}) { // one triangle, a tetrahedron
        hand_made h;
        for (const vec3 &corner : corners)
            h.vertex(corner);
        for (int skipped = 4; skipped > 4 - faces; skipped--)
            h.element({skipped == 1 ? 4 : 1, skipped == 2 ? 4 : 2, skipped == 3 ? 4 : 3});
        ASSERT_EQ(smesh_prepare(h.mesh), 0);
        for (int a = 1; a <= 4; a++)
            for (int b = 1; b <= 4; b++) {
                bool collapsed = false;
                ASSERT_EQ(smesh_collapse_edge(h.mesh, a, b, smesh_collapse_mode::collapse, {.allow_special_ends = true},
                                              collapsed),
                          0);
                EXPECT_FALSE(collapsed) << a << " " << b;
            }
    }

    // A square over triangles, two of which meet along its diagonal from 2 to 4. Its side from 1 to 4 must not join
    // them.
    hand_made h;
    for (const vec3 &corner : {vec3{0, 0, 0}, vec3{1, 0, 0}, vec3{1, 1, 0}, vec3{0, 1, 0}, vec3{0.4, 0.4, -0.4},
                               vec3{0.7, 0.7, -0.4}, vec3{0.4, 0, -0.4}, vec3{0, 0.4, -0.4}})
        h.vertex(corner);
    h.element({1, 2, 3, 4});
    constexpr int below[][3] = {{2, 1, 7}, {1, 8, 7}, {1, 4, 8}, {4, 5, 8}, {4, 2, 5},
                                {2, 7, 5}, {7, 8, 5}, {2, 4, 6}, {4, 3, 6}, {3, 2, 6}};
    for (const auto &[a, b, c] : below)
        h.element({a, b, c});
    ASSERT_EQ(smesh_prepare(h.mesh), 0);
    bool collapsed = false;
    ASSERT_EQ(smesh_collapse_edge(h.mesh, 1, 2, smesh_collapse_mode::reduced, {.allow_special_ends = true}, collapsed),
              0);
    EXPECT_FALSE(collapsed) << "four elements on one side";
}

// ---- Curves and wires ----

// A mesh of the unit box whose edges along curves are put to the test.
struct meshed_box : context_owner {
    cad_model_ptr model;
    smesh mesh;

    explicit meshed_box(unsigned options = 0)
    {
        model = model_box(context);
        mesh.option_flags = options;
        EXPECT_EQ(make_grid_smesh(mesh, context, model->cad, 5), 0);
    }
    int at(const vec3 &xyz) const
    {
        for (int v = 1; v <= mesh.vertices.count; v++)
            if (is_live(mesh.vertex(v)) && length(mesh.vertex(v).xyz - xyz) < 1e-9)
                return v;
        return 0;
    }
    bool collapse(int a, int b, const smesh_collapse_options &options)
    {
        const smesh_watch watch(mesh);
        bool collapsed = false;
        EXPECT_EQ(smesh_collapse_edge(mesh, a, b, smesh_collapse_mode::collapse, options, collapsed), 0);
        EXPECT_EQ(watch.check(), "");
        EXPECT_EQ(smesh_euler(mesh), 2);
        return collapsed;
    }
};

TEST(edge_collapse, keeps_curves_whole)
{
    const smesh_collapse_options any{.allow_special_ends = true};
    for (const bool may_disappear : {false, true}) {
        meshed_box b;
        const int on_curve = b.at({0.4, 0, 0}), edges = count_live(b.mesh.edges);
        for (const int e : multimap_items(b.mesh.vertex_edges, on_curve))
            for (int k = 0; may_disappear && k < b.mesh.edge(e).supports.count; k++)
                orvel_cad_edge_set_property(b.mesh.support(b.mesh.edge(e), k).cad_edge(), cad_edge_free);
        EXPECT_TRUE(b.collapse(on_curve, b.at({0.4, 0.2, 0}), any)) << "onto a face";
        EXPECT_EQ(loose_ends(b.mesh), may_disappear ? 2 : 0);
        EXPECT_EQ(count_live(b.mesh.edges), may_disappear ? edges - 2 : edges);
    }
    meshed_box b;
    EXPECT_FALSE(b.collapse(b.at({0, 0, 0}), b.at({0.2, 0, 0}), {})) << "where three curves meet";
    EXPECT_TRUE(b.collapse(b.at({0, 0, 0}), b.at({0.2, 0, 0}), any));
    EXPECT_TRUE(b.collapse(b.at({0.2, 0, 0}), b.at({0.4, 0, 0}), any)) << "with what it has taken over";
    EXPECT_EQ(loose_ends(b.mesh), 0);
    for (const auto &[from, to] : {std::pair(vec3{0.4, 0, 0}, vec3{0.4, 0.2, 0}), {{0.4, 0, 0}, {0.6, 0, 0.2}}}) {
        meshed_box held(smesh_option_respect_geometry);
        EXPECT_FALSE(held.collapse(held.at(from), held.at(to), {.constrained = true, .allow_special_ends = true}));
    }
}

TEST(edge_collapse, merges_edges_with_their_tags)
{
    const context_owner owner;
    const cad_model_ptr model = model_tiles(owner.context, 2);
    for (const unsigned options : {0u, smesh_option_create_tag_on_collision})
        for (const int other : {0, 5}) {
            smesh mesh;
            mesh.option_flags = options;
            ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 4), 0);
            int edges[2] = {0, 0}; // two sides of a triangle where four faces meet; the third one collapses
            bool collapsed = false;
            for (int i = 1; i <= mesh.elements.count && !collapsed; i++)
                for (int k = 0; k < 3 && !collapsed; k++) {
                    const smesh_element &element = mesh.element(i);
                    const int corner = element.corners[k], removed = element.corners[element.next(k)],
                              kept = element.corners[element.previous(k)];
                    edges[0] = smesh_find_curve_edge(mesh, corner, removed);
                    edges[1] = smesh_find_curve_edge(mesh, corner, kept);
                    if (!edges[0] || !edges[1])
                        continue;
                    mesh.edge(edges[0]).tag = 3;
                    mesh.edge(edges[1]).tag = other;
                    set_kind(mesh.edge(edges[0]), smesh_kind_required_curve);
                    ASSERT_EQ(smesh_collapse_edge(mesh, removed, kept, smesh_collapse_mode::collapse,
                                                  {.allow_special_ends = true}, collapsed),
                              0);
                }
            ASSERT_TRUE(collapsed);
            EXPECT_EQ(check_smesh(mesh), "");
            EXPECT_FALSE(is_live(mesh.edge(edges[0])));
            const smesh_edge &merged = mesh.edge(edges[1]);
            EXPECT_EQ(kind(merged), smesh_kind_required_curve);
            if (other && options)
                EXPECT_TRUE(merged.tag != 3 && merged.tag != other) << "a composite tag";
            else
                EXPECT_EQ(merged.tag, other ? other : 3);
        }
}

TEST(edge_collapse, moves_the_end_of_a_wire)
{
    sheet s;
    const int end = s.at(4, 4), kept = s.at(6, 4), far = s.at(4, 8);
    s.add_wire_edge(end, far);
    const int wire = s.mesh.edges.count;
    EXPECT_TRUE(s.collapse(end, kept, {.allow_special_ends = true}));
    EXPECT_TRUE(is_live(s.mesh.edge(wire)));
    EXPECT_TRUE(joins(s.mesh.edge(wire), kept, far));
}

TEST(wire_collapse, keeps_the_ends_of_a_wire)
{
    const context_owner owner;
    const cad_model_ptr model = model_wire(owner.context);
    smesh mesh;
    ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 3), 0);
    const int ends[2] = {mesh.edge(1).vertices[0], mesh.edge(3).vertices[1]};
    const smesh_watch watch(mesh);
    for (int left = 3; left > 0; left--) {
        int first = 0;
        for (const int e : multimap_items(mesh.vertex_edges, ends[0]))
            if (is_live(mesh.edge(e)))
                first = e;
        bool collapsed = false;
        ASSERT_EQ(smesh_collapse_tiny_edge(mesh, mesh.edge(first).vertices[0], mesh.edge(first).vertices[1], false,
                                           collapsed),
                  0);
        EXPECT_EQ(collapsed, left > 1);
        EXPECT_EQ(watch.check(), "");
        EXPECT_EQ(count_live(mesh.edges), std::max(left - 1, 1));
        EXPECT_EQ(count_live(mesh.vertices), count_live(mesh.edges) + 1);
    }
    EXPECT_TRUE(is_live(mesh.vertex(ends[0])) && is_live(mesh.vertex(ends[1])));
}

TEST(edge_collapse, tells_when_triangles_would_become_one)
{
    hand_made h;
    for (const vec3 &corner : {vec3{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 1, 1}})
        h.vertex(corner);
    h.element({1, 2, 3});
    h.element({2, 4, 3}); // over the same side as the first one
    h.element({1, 4, 5});
    ASSERT_EQ(smesh_prepare(h.mesh), 0);
    for (const auto &[a, b, expected] : {std::tuple{1, 4, false}, {4, 1, false}, {1, 5, true}, {2, 3, true}}) {
        bool possible = !expected;
        ASSERT_EQ(smesh_can_collapse_edge(h.mesh, a, b, possible), 0);
        EXPECT_EQ(possible, expected) << a << " " << b;
    }
}

// ---- Periodic images ----

TEST(edge_collapse, takes_all_images_or_none)
{
    for (const bool image_is_held : {false, true}) {
        sheet s;
        int ids = 0;
        for (smesh_edge &edge : s.mesh.edges)
            edge.periodic_id = 0;
        for (int i = 0; i <= 5; i++)
            for (const double x : {0.0, 10.0})
                s.mesh.vertex(s.at(x, 2 * i)).periodic_id = i + 1;
        for (int i = 0; i < 5; i++, ids++)
            for (const double x : {0.0, 10.0})
                s.mesh.edge(smesh_find_curve_edge(s.mesh, s.at(x, 2 * i), s.at(x, 2 * i + 2))).periodic_id = ids + 1;
        ASSERT_EQ(smesh_build_periodic_maps(s.mesh), 0);
        if (image_is_held)
            set_kind(s.mesh.vertex(s.at(10, 4)), smesh_kind_required);
        const smesh_watch watch(s.mesh);
        const int removed[2] = {s.at(0, 4), s.at(10, 4)};
        bool collapsed = false;
        ASSERT_EQ(smesh_collapse_edge_periodic(s.mesh, s.at(0, 4), s.at(0, 6), {}, collapsed), 0);
        EXPECT_EQ(watch.check(), "");
        EXPECT_EQ(collapsed, !image_is_held);
        for (const int v : removed)
            EXPECT_EQ(is_live(s.mesh.vertex(v)), image_is_held);
        // Not onto a vertex inside, which has no image.
        ASSERT_EQ(smesh_collapse_edge_periodic(s.mesh, s.at(0, 2), s.at(2, 2), {.either_end = true}, collapsed), 0);
        EXPECT_FALSE(collapsed);
    }
}

// ---- Many ----

// Across curves, seams and poles, with a grid that must follow.
TEST(edge_collapse, keeps_every_mesh_whole_in_any_order)
{
    constexpr unsigned respected =
        smesh_option_respect_geometry | smesh_option_respect_tags | smesh_option_respect_required;
    const context_owner owner;
    for (const auto make : {model_square, model_box, model_cylinder, model_sphere, model_torus, model_cone})
        for (const unsigned options : {0u, respected})
            for (const bool quadrangles : {false, true}) {
                const cad_model_ptr model = make(owner.context, {});
                SCOPED_TRACE(model->name + ", options " + std::to_string(options) + ", " + std::to_string(quadrangles));
                smesh mesh;
                mesh.option_flags = options | smesh_option_tiny_edge_avoid_intersections;
                ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 16, quadrangles), 0);
                if (!quadrangles) {
                    ASSERT_EQ(smesh_make_element_grid(mesh), 0);
                }
                smesh_watch watch(mesh);
                watch.before.uv_areas.clear(); // beside curved borders and poles they change
                std::mt19937 generator(1);
                for (int i = 0; i < 3000; i++) {
                    const smesh_element &element =
                        mesh.element(1 + static_cast<int>(generator() % static_cast<unsigned>(mesh.elements.count)));
                    const int k = static_cast<int>(generator() % 3);
                    if (!is_live(element))
                        continue;
                    bool collapsed = false;
                    ASSERT_EQ(smesh_collapse_edge(mesh, element.corners[k], element.corners[element.next(k)],
                                                  smesh_collapse_mode::collapse,
                                                  {.either_end = i % 2 == 0,
                                                   .constrained = options != 0,
                                                   .allow_special_ends = i % 4 < 2,
                                                   .check_intersections = true},
                                                  collapsed),
                              0);
                }
                EXPECT_EQ(watch.check(1e-2), "");
                EXPECT_EQ(smesh_euler(mesh), model->euler);
                if (options || (make != model_sphere && make != model_cone)) { // whose seams end at poles
                    EXPECT_EQ(loose_ends(mesh), make == model_sphere ? 2 : make == model_cone ? 1 : 0);
                }
                EXPECT_TRUE(options || mesh.collapsed_edges > 10);
            }
}
