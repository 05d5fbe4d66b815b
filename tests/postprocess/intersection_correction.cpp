// What the pass finds, repairs and reports, compared with a test of every pair.
#include "postprocess/passes.h"

#include "postprocess/crossings/intersection.h"
#include "postprocess/crossings/intersection_repair.h"
#include "postprocess/element_grid.h"
#include "postprocess/postprocess.h"
#include "run/smesh_setup.h"
#include "run/smesh_shape.h"
#include "support/allocation.h"
#include "support/context_owner.h"
#include "support/messages.h"
#include "support/models.h"
#include "support/smesh_check.h"
#include "support/smesh_model.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <random>

namespace
{

struct crossing_items {
    int pairs = 0;
    std::vector<int> elements, edges;
};

void keep_unique(std::vector<int> &items)
{
    std::sort(items.begin(), items.end());
    items.erase(std::unique(items.begin(), items.end()), items.end());
}

// Every triangle against every triangle and wire edge.
crossing_items find_all(const smesh &mesh)
{
    crossing_items found;
    for (int i = 1; i <= mesh.elements.count; i++) {
        if (!is_live(mesh.element(i)))
            continue;
        for (int j = i + 1; j <= mesh.elements.count; j++)
            if (is_live(mesh.element(j)) && smesh_triangles_intersect(mesh, mesh.element(i), mesh.element(j))) {
                found.pairs++;
                found.elements.insert(found.elements.end(), {i, j});
            }
        for (int j = 1; j <= mesh.edges.count; j++)
            if (is_live(mesh.edge(j)) && mesh.support(mesh.edge(j), 0).kind == smesh_edge_on_wire &&
                smesh_triangle_edge_intersect(mesh, mesh.element(i), mesh.edge(j))) {
                found.pairs++;
                found.elements.push_back(i);
                found.edges.push_back(j);
            }
    }
    keep_unique(found.elements);
    keep_unique(found.edges);
    return found;
}

template <class list> std::vector<int> as_vector(const list &items)
{
    return {items.begin(), items.end()};
}

int correct(smesh &mesh, double seconds = 60)
{
    mesh.intersection_seconds = seconds;
    EXPECT_EQ(smesh_make_element_grid(mesh), 0);
    TRY(mpp_correct_intersections(mesh));
    return mpp_report_intersections(mesh);
}

void listen(smesh &mesh, message_texts &texts)
{
    mesh.message = keep_text;
    mesh.message_data = &texts;
}

bool warns(const message_texts &texts, size_t count)
{
    return std::find(texts.begin(), texts.end(),
                     "Warning : " + std::to_string(count) +
                         " intersection(s) may be still present in the resulting mesh\n") != texts.end();
}

// One of the two sides of a thin wall, bent like a bowl: u and v are lengths.
struct bowl {
    double size, height, shift; // of the square that it covers, and along z
};

int evaluate_bowl(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                  double dvv[3], void *data)
{
    const bowl &b = *static_cast<const bowl *>(data);
    const double bend = b.height / (b.size * b.size), u = uv[0], v = uv[1];
    const auto set = [](double *to, const vec3 &value) {
        if (to)
            std::copy_n(value.data(), 3, to);
    };
    set(xyz, {u, v, bend * (u * u + v * v) + b.shift});
    set(du, {1, 0, 2 * bend * u}), set(dv, {0, 1, 2 * bend * v});
    set(duu, {0, 0, 2 * bend}), set(duv, {}), set(dvv, {0, 0, 2 * bend});
    return 0;
}

void add_bowl(orvel_cad *cad, int id, bowl &b)
{
    constexpr int samples = 65;
    orvel_cad_face *face = orvel_cad_face_new(cad, id, evaluate_bowl, &b);
    const double h = 0.5 * b.size;
    const vec2 corners[4] = {{-h, -h}, {h, -h}, {h, h}, {-h, h}};
    for (int k = 0; k < 4; k++) {
        std::vector<vec2> uv;
        std::vector<vec3> xyz(samples);
        for (int i = 0; i < samples; i++) {
            uv.push_back(corners[k] + i / (samples - 1.0) * (corners[(k + 1) % 4] - corners[k]));
            evaluate_bowl(uv.back().data(), xyz[static_cast<size_t>(i)].data(), nullptr, nullptr, nullptr, nullptr,
                          nullptr, &b);
        }
        const int first = 4 * id - 3, next = (k + 1) % 4;
        orvel_cad_edge *edge = orvel_cad_edge_new_newton1(face, first + k, samples, uv[0].data(), xyz[0].data());
        orvel_cad_edge_set_extremities(edge, first + k, first + next);
        orvel_cad_edge_set_uv_extremities(edge, first + k, first + next);
        orvel_cad_edge_set_coorientation(edge, 1);
    }
}

// A square of n x n cells with vertices moved at random inside it, so that two sheets don't match.
face_elements uneven_square(double size, int n, unsigned seed)
{
    std::mt19937 generator(seed);
    std::uniform_real_distribution<double> shift(-0.25, 0.25);
    face_elements face;
    for (int i = 0; i <= n; i++)
        for (int j = 0; j <= n; j++) {
            const auto place = [&](int k) {
                return (k + (k > 0 && k < n ? shift(generator) : 0)) * size / n - size / 2;
            };
            const bool inside = i > 0 && i < n && j > 0 && j < n;
            const vec2 on_grid{i * size / n - size / 2, j * size / n - size / 2};
            face.uv.push_back(inside ? vec2{place(i), place(j)} : on_grid);
        }
    for (int i = 0; i < n; i++)
        for (int j = 0; j < n; j++) {
            const int a = i * (n + 1) + j, b = a + n + 1, c = b + 1, d = a + 1;
            face.elements.insert(face.elements.end(), {{a, b, c}, {a, c, d}});
        }
    return face;
}

// Both sides of a wall.
struct bent_wall : context_owner {
    bowl sides[2];
    orvel_cad *cad = orvel_cad_new(context);

    bent_wall(double size, double height, double thickness) : sides{{size, height, 0}, {size, height, thickness}}
    {
        add_bowl(cad, 1, sides[0]);
        add_bowl(cad, 2, sides[1]);
    }
    ~bent_wall() { orvel_cad_delete(cad); }

    // n x n cells on each side.
    int make_mesh(smesh &mesh, int n, unsigned seed = 2) const
    {
        const double size = sides[0].size;
        return make_given_smesh(mesh, context, cad, {uneven_square(size, n, 1), uneven_square(size, n, seed)});
    }
};

} // namespace

TEST(intersection_correction, leaves_a_clean_mesh_alone)
{
    const context_owner owner;
    const cad_model_ptr model = model_sphere(owner.context);
    smesh mesh;
    message_texts texts;
    ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 12), 0);
    listen(mesh, texts);
    const buffer<smesh_vertex> &vertices = mesh.vertices;
    std::vector<vec3> before;
    for (const smesh_vertex &vertex : vertices)
        before.push_back(vertex.xyz);
    EXPECT_EQ(correct(mesh), 0);
    ASSERT_EQ(static_cast<size_t>(vertices.count), before.size());
    for (int i = 0; i < vertices.count; i++)
        EXPECT_EQ(length(vertices[i].xyz - before[static_cast<size_t>(i)]), 0);
    EXPECT_EQ(mesh.intersecting_elements.count + mesh.intersecting_edges.count, 0);
    EXPECT_TRUE(std::none_of(texts.begin(), texts.end(), [](const auto &t) { return t.find("Warning") == 0; }));
}

// Nothing can help where the CAD crosses itself: every repair would only spoil the mesh.
TEST(intersection_correction, reports_faces_that_cross_and_leaves_them)
{
    const context_owner owner;
    const model_surface flat, upright{model_surface::plane, {0.31, 0.22, -0.47}, {0.6, 0.8, 0}, {0.1, 0, 1}};
    const model_surface ball{model_surface::sphere}, beside{model_surface::sphere, {1.1, 0.3, 0.2}};
    const vec2 low{-1.6, -1.2}, high{1.6, 1.2}, beyond{4.7, 1.2};
    const std::vector<model_patch> cases[] = {{{flat, {0, 0}, {1, 1}}, {upright, {0, 0}, {1, 1}}},
                                              {{ball, low, high}, {beside, {1.5, -1.2}, beyond}}};
    for (const std::vector<model_patch> &patches : cases) {
        const cad_model_ptr model = model_patches(owner.context, patches);
        smesh mesh;
        message_texts texts;
        ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 13), 0);
        listen(mesh, texts);
        const crossing_items before = find_all(mesh);
        EXPECT_GT(before.pairs, 20);
        const int vertices = mesh.vertices.count;
        EXPECT_EQ(correct(mesh), 0);
        EXPECT_EQ(find_all(mesh).pairs, before.pairs);
        EXPECT_EQ(mesh.vertices.count, vertices);
        EXPECT_EQ(mesh.swapped_edges, 0);
        EXPECT_EQ(as_vector(mesh.intersecting_elements), before.elements);
        EXPECT_TRUE(warns(texts, before.elements.size()));
    }
}

TEST(intersection_correction, reports_a_wire_that_pierces_a_face)
{
    const context_owner owner;
    const struct {
        vec3 from, to;
        bool pierces;
    } cases[] = {
        {{0.3, 0.2, 0.1}, {2.1, 1.3, 0.4}, true}, {{1, 0, 0}, {2, 0, 0}, false}, // from a vertex outwards
    };
    for (const auto &c : cases) {
        const cad_model_ptr model = model_sphere(owner.context);
        const vec3 points[2] = {c.from, c.to};
        orvel_cad_wire *wire = orvel_cad_wire_new_newton1(model->cad, 1, 2, points[0].data());
        orvel_cad_wire_set_extremities(wire, 101, 102);
        smesh mesh;
        message_texts texts;
        ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 8), 0);
        listen(mesh, texts);
        EXPECT_EQ(correct(mesh), 0);
        const crossing_items after = find_all(mesh);
        EXPECT_EQ(after.edges.empty(), !c.pierces);
        EXPECT_EQ(as_vector(mesh.intersecting_edges), after.edges);
        EXPECT_EQ(as_vector(mesh.intersecting_elements), after.elements);
        EXPECT_EQ(warns(texts, after.edges.size() + after.elements.size()), c.pierces);
    }
}

// The elements of a bent wall are larger than it is thick. They want a size of 0.5: beside that all points of the small
// wall crowd, and those that the repairs have made go again where they can.
TEST(intersection_correction, repairs_thin_walls_of_any_size)
{
    std::vector<std::ptrdiff_t> elements;
    for (const double size : {10.0, 0.001}) {
        SCOPED_TRACE(size);
        const bent_wall wall(size, 0.5 * size, 0.0008 * size);
        smesh mesh;
        ASSERT_EQ(wall.make_mesh(mesh, 10), 0);
        const crossing_items before = find_all(mesh);
        EXPECT_GT(before.pairs, 50);
        smesh_watch watch(mesh);
        EXPECT_EQ(correct(mesh), 0);
        EXPECT_EQ(find_all(mesh).pairs, 0);
        EXPECT_EQ(mesh.intersecting_elements.count, 0);
        EXPECT_EQ(watch.check(1e-4 * size), "");
        for (const smesh_element &element : mesh.elements)
            EXPECT_TRUE(!is_live(element) || element.quality > 0.02);
        elements.push_back(std::count_if(mesh.elements.begin(), mesh.elements.end(),
                                         [](const smesh_element &element) { return is_live(element); }));
    }
    EXPECT_LT(elements[1], elements[0]);
}

// Most elements of a wall far thinner than they bend cross others: that is no reason to give up.
TEST(intersection_correction, parts_a_wall_that_crosses_nearly_everywhere)
{
    const bent_wall wall(10, 5, 0.0001);
    smesh mesh;
    ASSERT_EQ(wall.make_mesh(mesh, 80), 0);
    EXPECT_EQ(correct(mesh), 0);
    EXPECT_LT(mesh.intersecting_elements.count, mesh.elements.count / 100);
}

// Two more sheets cross each other all along: what is wrong with them leaves the wall alone.
TEST(intersection_correction, parts_a_wall_beside_faces_that_cross)
{
    bowl others[2] = {{10, 5, 100}, {10, 5.2, 99.98}};
    const bent_wall wall(10, 5, 0.008);
    add_bowl(wall.cad, 3, others[0]);
    add_bowl(wall.cad, 4, others[1]);
    smesh mesh;
    ASSERT_EQ(make_given_smesh(mesh, wall.context, wall.cad,
                               {uneven_square(10, 6, 1), uneven_square(10, 6, 2), uneven_square(10, 30, 3),
                                uneven_square(10, 30, 4)}),
              0);
    EXPECT_EQ(correct(mesh), 0);
    const crossing_items left = find_all(mesh);
    EXPECT_FALSE(left.elements.empty());
    EXPECT_EQ(as_vector(mesh.intersecting_elements), left.elements);
    for (const int i : left.elements)
        EXPECT_GT(mesh.vertex(mesh.element(i).corners[0]).xyz.z, 50);
}

// Sides that an option wants split may be those of a wall: the new vertices are parted as well.
TEST(intersection_correction, comes_after_all_that_refines)
{
    const bent_wall wall(10, 5, 0.03);
    for (const bool is_chordal : {true, false}) {
        smesh mesh;
        mesh.option_flags = smesh_option_correct_intersections | smesh_option_tiny_edge_avoid_intersections;
        mesh.intersection_seconds = 60;
        if (is_chordal)
            mesh.forced_chordal_error = 0.05;
        else
            mesh.forced_max_size = 2;
        mesh.forced_max_size2 = mesh.forced_max_size * mesh.forced_max_size;
        ASSERT_EQ(wall.make_mesh(mesh, 8), 0);
        const int elements = mesh.elements.count;
        EXPECT_EQ(mpp_run(mesh), 0);
        EXPECT_GT(mesh.elements.count, elements);
        EXPECT_EQ(find_all(mesh).pairs, 0);
        for (const smesh_element &element : mesh.elements)
            if (is_live(element) && !is_chordal) {
                EXPECT_LE(smesh_side_length2(mesh, element, smesh_longest_side(mesh, element)), mesh.forced_max_size2);
            }
    }
}

// The cells have their diagonals along the way in which sizes are large. The other ones would look better in space.
TEST(intersection_correction, keeps_stretched_elements)
{
    const bent_wall wall(10, 5, 0.008);
    smesh mesh;
    mesh.option_flags = smesh_option_anisotropic;
    ASSERT_EQ(wall.make_mesh(mesh, 10), 0);
    mesh.inverse_anisotropic_ratio = 0.01;
    for (aniso_metric &size : mesh.sizes) {
        metric_set_directions(size, unit(vec3{1, 1, 0}), unit(vec3{1, -1, 0}));
        size.sizes[0] = 1.5F;
        size.sizes[1] = size.sizes[2] = 0.5F;
    }
    const auto count_long = [&mesh] {
        int count = 0;
        for (const smesh_element &element : mesh.elements)
            for (int k = 0; is_live(element) && k < 3; k++) {
                const int a = element.corners[k], b = element.corners[element.next(k)];
                const vec3 way = mesh.vertex(b).xyz - mesh.vertex(a).xyz;
                count += length(way) > 2.5 * smesh_size_along(mesh, a, unit(way));
            }
        return count;
    };
    const int before = count_long();
    EXPECT_GT(find_all(mesh).pairs, 50);
    EXPECT_EQ(correct(mesh), 0);
    EXPECT_EQ(find_all(mesh).pairs, 0);
    EXPECT_LT(count_long(), 2 * before);
}

// So many elements that threads take part in the swaps too.
TEST(intersection_correction, repairs_alike_on_any_number_of_threads)
{
    const bent_wall wall(10, 5, 0.0006);
    std::vector<vec3> made[2]; // the corners of all elements
    for (const int run : {0, 1}) {
        smesh mesh;
        ASSERT_EQ(wall.make_mesh(mesh, 72), 0);
        const int vertices = mesh.vertices.count;
        mesh.threads = run ? 4 : 1;
        EXPECT_EQ(mpp_swap_pass(mesh, false), 0);
        EXPECT_GT(mesh.swapped_edges, 100);
        EXPECT_EQ(correct(mesh), 0);
        EXPECT_GT(mesh.vertices.count, vertices);
        for (const smesh_element &element : mesh.elements)
            for (int k = 0; k < 3; k++)
                made[run].push_back(mesh.vertex(element.corners[k]).xyz);
    }
    EXPECT_TRUE(std::equal(made[0].begin(), made[0].end(), made[1].begin(), made[1].end(),
                           [](const vec3 &a, const vec3 &b) { return length(a - b) == 0; }));
}

// A wire runs closely below a bent sheet: chords of the one cross chords of the other.
TEST(intersection_correction, parts_a_wire_from_a_sheet)
{
    const context_owner owner;
    bowl sheet{10, 5, 0};
    orvel_cad *cad = orvel_cad_new(owner.context);
    add_bowl(cad, 1, sheet);
    std::vector<vec3> points;
    for (int i = 0; i <= 400; i++) {
        const vec2 uv = vec2{-4.3, -1.1} + i / 400.0 * vec2{8.7, 1.9};
        points.push_back({uv.x, uv.y, 0.05 * dot(uv, uv) - 0.002});
    }
    orvel_cad_wire *wire = orvel_cad_wire_new_newton1(cad, 1, 401, points[0].data());
    orvel_cad_wire_set_extremities(wire, 101, 102);
    {
        smesh mesh;
        ASSERT_EQ(make_grid_smesh(mesh, owner.context, cad, 7), 0);
        EXPECT_GT(find_all(mesh).pairs, 3);
        const smesh_watch watch(mesh);
        EXPECT_EQ(correct(mesh), 0);
        EXPECT_EQ(find_all(mesh).pairs, 0);
        EXPECT_EQ(watch.check(1e-3), "");
    }
    orvel_cad_delete(cad);
}

// The only edge of a wire joins two corners of a sheet, and so does the side between its two triangles. The one that
// strays more from what it stands for is cut.
TEST(intersection_correction, parts_a_wire_from_a_side)
{
    const struct {
        double sheet, wire; // how far they sag in the middle
        int segments, triangles;
    } cases[] = {{0, -1, 2, 2}, {1, 0, 1, 4}, {0.5, -1, 2, 2}, {1, -0.5, 1, 4}};
    for (const auto &c : cases) {
        SCOPED_TRACE(testing::Message() << c.sheet << " " << c.wire);
        const context_owner owner;
        bowl sheet{10, 2 * c.sheet, 0};
        orvel_cad *cad = orvel_cad_new(owner.context);
        add_bowl(cad, 1, sheet);
        std::vector<vec3> points;
        for (int i = -20; i <= 20; i++)
            points.push_back({i / 4.0, i / 4.0, c.sheet - c.wire * (1 - i * i / 400.0)});
        orvel_cad_wire *wire = orvel_cad_wire_new_newton1(cad, 5, 41, points[0].data());
        orvel_cad_wire_set_extremities(wire, 1, 3);
        {
            smesh mesh;
            ASSERT_EQ(make_grid_smesh(mesh, owner.context, cad, 1), 0);
            ASSERT_EQ(mesh.vertices.count, 4);
            const smesh_watch watch(mesh);
            EXPECT_EQ(correct(mesh), 0);
            EXPECT_EQ(find_all(mesh).pairs, 0);
            EXPECT_EQ(watch.check(1e-2), "");
            EXPECT_EQ(mesh.edges.count, 4 + c.segments);
            EXPECT_EQ(mesh.elements.count, c.triangles);
        }
        orvel_cad_delete(cad);
    }
}

// A wire winds closely below the surface of a ring whose elements are coarse: these follow, and the wire stays whole.
// Nothing parts it from the surface when it lies on that, and that is told.
TEST(intersection_correction, parts_a_ring_from_a_wire)
{
    for (const double depth : {0.01, 0.0}) {
        SCOPED_TRACE(depth);
        const context_owner owner;
        const cad_model_ptr model = model_torus(owner.context);
        std::vector<vec3> points;
        for (int i = 0; i <= 400; i++) {
            const double along = 5.0 * i / 400, round = 3.0 * i / 400, radial = 3 + (1 - depth) * std::cos(round);
            points.push_back({radial * std::cos(along), radial * std::sin(along), (1 - depth) * std::sin(round)});
        }
        orvel_cad_wire *wire = orvel_cad_wire_new_newton1(model->cad, 1, 401, points[0].data());
        orvel_cad_wire_set_extremities(wire, 101, 102);
        smesh mesh;
        ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 14), 0);
        const int pairs = find_all(mesh).pairs, segments = mesh.edges.count;
        EXPECT_GT(pairs, 10);
        EXPECT_EQ(correct(mesh), 0);
        const crossing_items left = find_all(mesh);
        EXPECT_EQ(left.pairs == 0, depth > 0);
        EXPECT_LE(left.pairs, pairs);
        EXPECT_EQ(as_vector(mesh.intersecting_edges), left.edges);
        EXPECT_LT(mesh.edges.count, 2 * segments);
    }
}

// The lower side of a square is an arc that bulges into it, and the mesh has one edge there. It is cut in the middle,
// also when the arc reaches beyond the triangle at that edge, or beyond the next one as well.
TEST(intersection_correction, cuts_a_side_whose_curve_leaves_its_triangle)
{
    const struct {
        double height; // of the arc
        vec2 first, second;
    } cases[] = {
        {0.2, {0.4, 0.66}, {0.92, 0.83}}, {0.49, {0.92, 0.14}, {0.98, 0.25}}, {0.47, {0.03, 0.84}, {0.95, 0.13}}};
    for (const auto &c : cases) {
        SCOPED_TRACE(c.height);
        const context_owner owner;
        const double below = (0.25 - c.height * c.height) / (2 * c.height); // the centre of the arc
        model_loop sides = polygon({{0, 0}, {1, 0}, {1, 1}, {0, 1}});
        sides[0] = {{0.5, -below}, {std::atan2(below, -0.5), std::atan2(below, 0.5)}, c.height + below};
        const cad_model_ptr model = model_plane(owner.context, {sides});
        smesh mesh;
        ASSERT_EQ(make_given_smesh(mesh, owner.context, model->cad,
                                   {{{{0, 0}, {1, 0}, {1, 1}, {0, 1}, c.first, c.second},
                                     {{0, 1, 4}, {1, 5, 4}, {1, 2, 5}, {2, 3, 5}, {3, 4, 5}, {3, 0, 4}}}}),
                  0);
        const int a = mesh.element(1).corners[0], b = mesh.element(1).corners[1];
        ASSERT_NE(smesh_find_curve_edge(mesh, a, b), 0);
        mpp_intersection_params late;
        late.late_cycles = late.all_curve_sides = true;
        late.swap_quality_factor = 0.001;
        ASSERT_EQ(mpp_intersection_split_curve_side(mesh, 1, 4, late), 0);
        EXPECT_EQ(smesh_find_curve_edge(mesh, a, b), 0);
        EXPECT_EQ(check_smesh(mesh, 1e-3), ""); // the arc is sampled
    }
}

// Whoever stops the pass gets a sound mesh without a report; whoever gives it no time gets the report.
TEST(intersection_correction, can_be_stopped)
{
    for (const bool stopped : {true, false}) {
        const bent_wall wall(10, 5, 0.008);
        smesh mesh;
        ASSERT_EQ(wall.make_mesh(mesh, 10), 0);
        if (stopped)
            mesh.interrupt = [](int32_t *stop, void *) { return *stop = 1, 0; };
        const smesh_watch watch(mesh);
        EXPECT_EQ(correct(mesh, 0), 0);
        EXPECT_EQ(watch.check(1e-3), "");
        EXPECT_EQ(as_vector(mesh.intersecting_elements), find_all(mesh).elements); // which are told all the same
    }
}

// One vertex has gone through the other side of the wall.
TEST(intersection_correction, puts_a_vertex_back_that_pierces_a_sheet)
{
    const bent_wall wall(10, 1, 0.15);
    smesh mesh;
    ASSERT_EQ(wall.make_mesh(mesh, 10, 1), 0);
    EXPECT_EQ(find_all(mesh).pairs, 0);
    int pushed = 0;
    for (int v = 1; v <= mesh.vertices.count; v++)
        if (!pushed && mesh.vertex(v).supports.count == 1 &&
            length(vec2{mesh.vertex(v).xyz.x, mesh.vertex(v).xyz.y}) < 1)
            pushed = v;
    ASSERT_GT(pushed, 0);
    mesh.vertex(pushed).xyz.z += 0.25;
    for (const int i : multimap_items(mesh.vertex_elements, pushed))
        smesh_element_update_quality(mesh, i);
    EXPECT_EQ(smesh_prepare(mesh), 0);
    EXPECT_GT(find_all(mesh).pairs, 0);
    EXPECT_EQ(correct(mesh), 0);
    EXPECT_EQ(find_all(mesh).pairs, 0);
}

TEST(intersection_correction, answers_when_memory_runs_out)
{
    const bent_wall wall(10, 5, 0.03);
    every_allocation_fails_in_turn([&] {
        const int64_t failing = orvel_memory_fail_after(-1); // not while the mesh is made
        smesh mesh;
        EXPECT_EQ(wall.make_mesh(mesh, 5), 0);
        mesh.intersection_seconds = 60;
        EXPECT_EQ(smesh_make_element_grid(mesh), 0);
        orvel_memory_fail_after(failing);
        TRY(mpp_correct_intersections(mesh));
        return mpp_report_intersections(mesh);
    });
}
