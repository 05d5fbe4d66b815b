#include "mesh2cad/flattening/flattening.h"

#include "conversion.h"
#include "foundation/d2d_kernel.h"
#include "foundation/geometry.h"
#include "mesh2cad/flattening/flat.h"
#include "support/allocation.h"

#include <random>
#include <set>

namespace
{

const double pi = std::acos(-1);

// m x n squares, each cut in two, that a function takes from the unit square into space.
template <class function> input_mesh surface(int m, int n, function &&place)
{
    input_mesh mesh = input_sheet(m, n);
    for (vec3 &p : mesh.vertices)
        p = place(vec2{p.x / m, p.y / n});
    return mesh;
}

vec3 cylinder(const vec2 &uv)
{
    return {std::cos(0.5 * pi * uv.x), std::sin(0.5 * pi * uv.x), uv.y};
}

vec3 saddle(const vec2 &uv)
{
    const double x = 2 * uv.x - 1, y = 2 * uv.y - 1;
    return {x, y, x * x - y * y};
}

input_mesh rough_sheet(int n)
{
    std::mt19937 random(3);
    std::uniform_real_distribution<double> noise(-0.3, 0.3);
    return surface(n, n, [&](const vec2 &uv) {
        return vec3{uv.x, uv.y, 0.1 * std::sin(9 * uv.x) * std::cos(7 * uv.y) + noise(random) / n};
    });
}

struct flat_conversion : conversion {
    int flatten(const input_mesh &mesh, int level = mesh2cad_deformation_low)
    {
        settings.deformation_control_level = level;
        TRY(import(mesh));
        mesh2cad_stamps_reset(*made);
        TRY(mesh2cad_face_components(*made));
        return mesh2cad_flat_classes(*made);
    }
    int left() const
    {
        return static_cast<int>(std::count_if(made->faces.begin(), made->faces.end(),
                                              [](const mesh2cad_working_face &f) { return !f.in_class; }));
    }
};

struct uv_triangle {
    vec2 corners[3];
};

std::vector<uv_triangle> uv_triangles(const mesh2cad_class &c)
{
    const mesh2cad_uv_mesh &mesh = c.flat->face->mesh;
    std::vector<uv_triangle> all;
    for (const auto &[i, j, k] : mesh.triangles)
        all.push_back({{mesh.vertex(i).uv, mesh.vertex(j).uv, mesh.vertex(k).uv}});
    return all;
}

// Whether no side of the first triangle, both counter-clockwise, has the second one before it.
bool reaches_into(const uv_triangle &p, const uv_triangle &q)
{
    for (int k = 0; k < 3; k++) {
        const vec2 &a = p.corners[k], &b = p.corners[(k + 1) % 3];
        const auto is_outside = [&](const vec2 &v) { return orient2d(a, b, v) <= 1e-9 * length2(b - a); };
        if (is_outside(q.corners[0]) && is_outside(q.corners[1]) && is_outside(q.corners[2]))
            return false;
    }
    return true;
}

// Every triangle lies in one class at most, is positive, and covers no other one. Hardly any is stretched beyond the
// limit: only those that fill a hole, and by no more than four times.
void check_flats(const mesh2cad_context &context, double limit)
{
    std::set<int> members;
    int stretched = 0;
    for (const mesh2cad_class *c : context.classes) {
        const mesh2cad_discrete_face &face = *c->flat->face;
        ASSERT_EQ(c->faces.count, face.triangles.count);
        ASSERT_EQ(c->faces.count, face.mesh.triangles.count);
        for (int t = 1; t <= face.triangles.count; t++) {
            const int f = face.triangles[t - 1].face;
            EXPECT_TRUE(members.insert(f).second);
            EXPECT_EQ(context.face(f).in_class, c);
            EXPECT_EQ(context.face(f).flat_triangle, t);
            EXPECT_LE(face.triangles[t - 1].distortion, 4 * limit);
            stretched += face.triangles[t - 1].distortion > limit;
        }
        const std::vector<uv_triangle> all = uv_triangles(*c);
        for (size_t i = 0; i < all.size(); i++) {
            EXPECT_GT(orient2d(all[i].corners[0], all[i].corners[1], all[i].corners[2]), 0);
            for (size_t j = i + 1; j < all.size(); j++)
                ASSERT_FALSE(reaches_into(all[i], all[j]) && reaches_into(all[j], all[i])) << i << " " << j;
        }
    }
    EXPECT_LE(stretched, context.faces.count / 200);
}

TEST(flattening, unrolls_a_cylinder)
{
    for (const int level : {mesh2cad_deformation_low, mesh2cad_deformation_high}) {
        flat_conversion c;
        ASSERT_EQ(c.flatten(surface(16, 1, cylinder), level), 0);
        ASSERT_EQ(c->classes.count(), 1);
        EXPECT_EQ(c.left(), 0);
        mesh2cad_discrete_face &face = *c->classes[0]->flat->face;
        ASSERT_EQ(mesh2cad_discrete_face_derivatives(face), 0);
        double area = 0;
        for (const uv_triangle &t : uv_triangles(*c->classes[0]))
            area += triangle_signed_area_2d(t.corners[0], t.corners[1], t.corners[2]);
        EXPECT_NEAR(area, 32 * std::sin(pi / 64), 1e-9);
        for (const mesh2cad_discrete_triangle &t : face.triangles) {
            EXPECT_NEAR(length(t.du), 1, 1e-9);
            EXPECT_NEAR(length(t.dv), 1, 1e-9);
            EXPECT_NEAR(dot(t.du, t.dv), 0, 1e-9);
        }
    }
}

TEST(flattening, lays_out_a_strip_of_many_squares_in_one_piece)
{
    flat_conversion c;
    ASSERT_EQ(c.flatten(surface(1500, 1,
                                [](const vec2 &uv) {
                                    return vec3{std::sin(3 * uv.x) / 3, uv.y / 1500, std::cos(3 * uv.x) / 3};
                                })),
              0);
    EXPECT_EQ(c->classes.count(), 1);
}

TEST(flattening, keeps_triangles_apart_and_bounds_their_stretch)
{
    const struct {
        const char *name;
        input_mesh mesh;
        int most_left;
    } shapes[] = {
        {"sphere", input_sphere(6), 2},
        {"saddle", surface(16, 16, saddle), 0},
        {"rough sheet", rough_sheet(20), 20},
        {"torus",
         surface(
             24, 12,
             [](const vec2 &uv) {
                 const double r = 1.5 + 0.5 * std::cos(2 * pi * uv.y);
                 return vec3{r * std::cos(2 * pi * uv.x), r * std::sin(2 * pi * uv.x), 0.5 * std::sin(2 * pi * uv.y)};
             }),
         6}};
    constexpr double limits[3] = {50, 2.5, 0.2};
    for (const auto &shape : shapes)
        for (const int level : {mesh2cad_deformation_low, mesh2cad_deformation_medium, mesh2cad_deformation_high}) {
            SCOPED_TRACE(shape.name);
            flat_conversion c;
            ASSERT_EQ(c.flatten(shape.mesh, level), 0);
            check_flats(*c, limits[level]);
            EXPECT_LE(c.left(), shape.most_left);
            // The unit doesn't matter.
            flat_conversion scaled;
            input_mesh mesh = shape.mesh;
            for (vec3 &p : mesh.vertices)
                p = 1000 * p;
            ASSERT_EQ(scaled.flatten(mesh, level), 0);
            EXPECT_EQ(scaled->classes.count(), c->classes.count());
        }
}

TEST(flattening, stays_between_feature_edges_and_on_one_sheet)
{
    // Two slopes that meet at a right angle, each bent; and three sheets that share a side.
    flat_conversion roof;
    ASSERT_EQ(roof.flatten(surface(8, 8,
                                   [](const vec2 &uv) {
                                       return vec3{uv.x, 0.1 * uv.y * uv.y, std::min(uv.x, 1 - uv.x)};
                                   })),
              0);
    ASSERT_EQ(roof->classes.count(), 2);
    EXPECT_EQ(roof->classes[0]->faces.count, 64);

    input_mesh fan;
    fan.vertices = {{0, 0, 0}, {1, 0, 0}};
    for (int i = 0; i < 3; i++) {
        const double angle = 2 * pi * i / 3;
        const int32_t near = static_cast<int32_t>(fan.vertices.size()) + 1;
        fan.vertices.push_back({0, std::cos(angle), std::sin(angle)});
        fan.vertices.push_back({1, std::cos(angle), std::sin(angle)});
        fan.triangles.push_back({1, 2, near});
        fan.triangles.push_back({2, near + 1, near});
    }
    flat_conversion sheets;
    ASSERT_EQ(sheets.flatten(fan), 0);
    EXPECT_EQ(sheets->classes.count(), 3);
    EXPECT_EQ(sheets.left(), 0);
}

// Lays the free faces up to a number, except one, beside a patch as long as there is any.
void grow(mesh2cad_context &context, mesh2cad_class &flat, int last, int without = 0)
{
    for (int before = -1; flat.faces.count > before;) {
        before = flat.faces.count;
        for (int f = 1; f <= last; f++) {
            const auto is_member = [&](int n) { return n && context.face(n).in_class == &flat; };
            const int *n = context.face(f).neighbours;
            if (context.face(f).in_class || f == without ||
                !(flat.faces.empty() || is_member(n[0]) || is_member(n[1]) || is_member(n[2])))
                continue;
            bool placed;
            ASSERT_EQ(mesh2cad_face_unfold(context, flat, f, placed), 0);
        }
    }
}

// What a class holds, in a form that can be compared.
struct flat_state {
    std::set<std::array<int, 2>> images, constrained;
    std::set<std::array<int, 4>> sides;
    std::vector<int> members;
    int vertices = 0, overlap_vertices = 0;

    bool operator==(const flat_state &) const = default;

    explicit flat_state(const mesh2cad_class &c)
    {
        const mesh2cad_planar_mesh &patch = *c.flat;
        const d2d &d = *patch.overlap;
        for (int id = 1; id <= patch.vertex_images.keys.count(); id++)
            for (const int image : multimap_items_of_id(patch.vertex_images, id))
                images.insert({patch.vertex_images.keys.key(id), image});
        for (int id = 1; id <= patch.edge_sides.keys.count(); id++)
            for (const int_pair &side : multimap_items_of_id(patch.edge_sides, id))
                sides.insert({patch.edge_sides.keys.key(id).a, patch.edge_sides.keys.key(id).b, side.a, side.b});
        for (const d2d_triangle &t : d.triangles)
            for (int k = 0; k < 3 && t.vertices[0]; k++)
                if (t.marks[k] != d2d_mark_free)
                    constrained.insert({std::min(t.vertices[d2d_next(k)], t.vertices[d2d_previous(k)]),
                                        std::max(t.vertices[d2d_next(k)], t.vertices[d2d_previous(k)])});
        EXPECT_EQ(static_cast<size_t>(d.edges.count()), constrained.size());
        members.assign(c.faces.begin(), c.faces.end());
        vertices = patch.face->mesh.vertices.count;
        overlap_vertices = static_cast<int>(
            std::count_if(d.vertices.begin(), d.vertices.end(), [](const d2d_vertex &v) { return v.triangle != 0; }));
    }
};

TEST(flattening, goes_back_to_a_snapshot)
{
    flat_conversion c;
    ASSERT_EQ(c.import(surface(12, 12, saddle)), 0);
    mesh2cad_class *flat = mesh2cad_flat_class_new(*c, 11);
    ASSERT_NE(flat, nullptr);
    grow(*c, *flat, 100);
    const flat_state before(*flat);
    const mesh2cad_flat_snapshot snapshot = mesh2cad_flat_snapshot_of(*flat);
    grow(*c, *flat, c->faces.count);
    const flat_state after(*flat);
    ASSERT_EQ(mesh2cad_flat_rollback(*c, *flat, snapshot), 0);
    EXPECT_TRUE(flat_state(*flat) == before);
    EXPECT_FALSE(after == before);
    grow(*c, *flat, c->faces.count);
    EXPECT_TRUE(flat_state(*flat) == after);
}

TEST(flattening, small_patches_join_larger_ones)
{
    // One face is left in the middle of a patch, and a few make a patch of their own in a corner of the sheet.
    flat_conversion c;
    ASSERT_EQ(c.import(surface(6, 6, cylinder)), 0);
    grow(*c, *mesh2cad_flat_class_new(*c, 3), 3);
    const int corner = c->classes[0]->faces.count;
    ASSERT_GE(corner, 2);
    grow(*c, *mesh2cad_flat_class_new(*c, 3), c->faces.count, 41);
    ASSERT_EQ(c->classes[1]->faces.count, c->faces.count - corner - 1);
    ASSERT_EQ(mesh2cad_join_small_flats(*c), 0);
    ASSERT_EQ(c->classes.count(), 1);
    EXPECT_EQ(c.left(), 0);
    check_flats(*c, 50);
    EXPECT_EQ(std::count_if(c->faces.begin(), c->faces.end(),
                            [](const mesh2cad_working_face &f) { return f.flags & mesh2cad_face_owns_class; }),
              1);
}

TEST(flattening, cuts_where_a_triangle_is_alone_at_its_vertex)
{
    // Vertex 1 of the sheet belongs to one triangle, so that no inner side leads on from it.
    flat_conversion c;
    ASSERT_EQ(c.import(surface(4, 4, saddle)), 0);
    const auto alone = std::find_if(c->faces.begin(), c->faces.end(), [](const mesh2cad_working_face &f) {
        return (f.neighbours[0] == 0) + (f.neighbours[1] == 0) + (f.neighbours[2] == 0) == 2;
    });
    ASSERT_NE(alone, c->faces.end());
    for (int k = 0; k < 3; k++) {
        bool cut;
        EXPECT_EQ(mesh2cad_add_cut_edge(*c, alone->side(k), cut), 0);
    }
}

TEST(flattening, places_every_face_that_is_left_on_its_own)
{
    // A triangle that is a point stands in between.
    flat_conversion c;
    input_mesh mesh;
    mesh.vertices = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0},  {5, 0, 0}, {6, 0, 0},
                     {5, 1, 0}, {9, 0, 0}, {10, 0, 0}, {9, 1, 0}};
    mesh.triangles = {{1, 2, 3}, {4, 5, 6}, {7, 8, 9}};
    ASSERT_EQ(c.import(mesh), 0);
    c->vertex(5).xyz = c->vertex(6).xyz = c->vertex(4).xyz;
    ASSERT_EQ(mesh2cad_leftover_flats(*c), 0);
    EXPECT_EQ(c->classes.count(), 2);
    EXPECT_NE(c->face(3).in_class, nullptr);
    EXPECT_EQ(c->face(2).in_class, nullptr);
    ASSERT_EQ(c.texts.size(), 1u);
    EXPECT_EQ(c.texts[0], " Unable to classify face 2 (4 5 6)\n");
}

// Two corners almost in one place, in any direction from each other.
TEST(flattening, lays_the_thinnest_triangles_face_up)
{
    for (int degrees = 0; degrees < 180; degrees += 5)
        for (int first = 0; first < 3; first++) {
            const double angle = degrees * pi / 180, apart = 1e-9;
            input_mesh mesh;
            mesh.vertices = {{0, 0, 0}, {1, 0, 0}, {apart * std::cos(angle), apart * std::sin(angle), 0}};
            mesh.triangles = {{first + 1, (first + 1) % 3 + 1, (first + 2) % 3 + 1}};
            flat_conversion c;
            ASSERT_EQ(c.import(mesh), 0);
            ASSERT_EQ(mesh2cad_leftover_flats(*c), 0);
            ASSERT_EQ(c->classes.count(), 1);
            const uv_triangle flat = uv_triangles(*c->classes[0])[0];
            EXPECT_GT(orient2d(flat.corners[0], flat.corners[1], flat.corners[2]), 0) << degrees << " " << first;
        }
}

TEST(flattening, survives_exhausted_memory)
{
    conversion c;
    c.settings.deformation_control_level = mesh2cad_deformation_high;
    orvel_mesh *mesh = surface(3, 3, saddle).make(c.owner.context);
    every_allocation_fails_in_turn([&] {
        TRY(c.import(mesh));
        mesh2cad_stamps_reset(*c);
        TRY(mesh2cad_face_components(*c));
        return mesh2cad_flat_classes(*c);
    });
    EXPECT_GT(c->cut_edges.count(), 0);
}

} // namespace
