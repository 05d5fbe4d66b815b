// Few elements round a surface must still show its shape.
#include "postprocess/operators/edge_swap.h"
#include "postprocess/passes.h"
#include "postprocess/surface/facing.h"
#include "run/smesh_setup.h"
#include "support/context_owner.h"
#include "support/models.h"
#include "support/smesh_check.h"
#include "support/smesh_model.h"

#include <gtest/gtest.h>

static const double pi = std::acos(-1);

namespace
{

// A mesh of some triangles on a cone of radius 1 and height 2.
struct cone_mesh : context_owner {
    cad_model_ptr model = model_cone(context);
    smesh mesh;

    explicit cone_mesh(const face_elements &elements)
    {
        EXPECT_EQ(make_given_smesh(mesh, context, model->cad, {elements}), 0);
        EXPECT_EQ(smesh_prepare(mesh), 0);
    }

    int folded() const
    {
        return static_cast<int>(std::count_if(mesh.elements.begin(), mesh.elements.end(), [this](const auto &element) {
            return is_live(element) && smesh_facing(mesh, mesh.support(element, 0).corners) < 0;
        }));
    }
};

const double third = 2 * pi / 3;

} // namespace

// Sides that take a third of the circle pass under the vertices above them.
TEST(coarse_shape, unfolds_triangles_beside_a_bent_curve)
{
    const double up = 0.1;
    cone_mesh cone({{{0, 0},
                     {third, 0},
                     {2 * third, 0},
                     {3 * third, 0},
                     {0.5 * third, up},
                     {1.5 * third, up},
                     {2.5 * third, up},
                     {0, 1},
                     {2 * pi, 1},
                     {0, 2},
                     {2 * pi, 2}},
                    {{0, 1, 4},
                     {1, 2, 5},
                     {2, 3, 6},
                     {0, 4, 7},
                     {4, 1, 5},
                     {5, 2, 6},
                     {6, 3, 8},
                     {7, 4, 9},
                     {4, 5, 9},
                     {5, 6, 10},
                     {6, 8, 10}}});
    EXPECT_EQ(cone.folded(), 3);
    for (aniso_metric &wanted : cone.mesh.sizes)
        wanted.size() = 1;
    smesh_watch watch(cone.mesh);
    watch.before.uv_areas.clear(); // at the tip
    ASSERT_EQ(mpp_split_folded_triangles(cone.mesh), 0);
    EXPECT_EQ(watch.check(1e-3), "");
    EXPECT_EQ(cone.folded(), 0);
}

// A triangle that goes more than half the way round a tip looks to the other side, however small it is. Only a point on
// the curve opposite to the tip helps.
TEST(coarse_shape, no_triangle_goes_half_round_a_tip)
{
    const double half = 3.2, rest = pi - half / 2;
    cone_mesh cone(
        {{{0, 0}, {rest, 0}, {rest + half, 0}, {2 * pi, 0}, {0, 2}, {2 * pi, 2}}, {{0, 1, 4}, {1, 2, 4}, {2, 3, 5}}});
    ASSERT_EQ(mpp_split_folded_triangles(cone.mesh), 0);
    EXPECT_EQ(cone.mesh.vertices.count, 4 + 1); // three on the circle, the tip, the new one
    EXPECT_NEAR(cone.mesh.vertex(5).xyz.z, 0, 1e-12);
}

// Half a pipe between two curves along it looks like a flat strip. The curves may be given by a few chords, but not run
// far beside the pipe.
TEST(coarse_shape, a_groove_is_no_strip)
{
    for (const auto &[beside, more] : {std::pair{0.0, 3}, {0.2, 3}, {0.5, 0}}) { // one on each side between the curves
        context_owner owner;
        const cad_model_ptr pipe = model_patches(owner.context, {{{model_surface::cylinder}, {0, 0}, {pi, 2}}});
        smesh mesh;
        ASSERT_EQ(make_given_smesh(mesh, owner.context, pipe->cad,
                                   {{{{0, 0}, {pi, 0}, {0, 1}, {pi, 1}, {0, 2}, {pi, 2}},
                                     {{0, 1, 2}, {2, 1, 3}, {2, 3, 4}, {4, 3, 5}}}}),
                  0);
        for (smesh_vertex &vertex : mesh.vertices)
            vertex.xyz.y -= beside;
        EXPECT_EQ(smesh_prepare(mesh), 0);
        for (aniso_metric &wanted : mesh.sizes)
            wanted.size() = 100;
        ASSERT_EQ(mpp_split_folded_triangles(mesh), 0);
        EXPECT_EQ(mesh.vertices.count, 6 + more) << beside;
    }
}

// How many vertices a patch gets that has three pairs of them, on two of its sides.
static int vertices_added_between(const model_surface &surface, const vec2 &high)
{
    context_owner owner;
    const cad_model_ptr patch = model_patches(owner.context, {{surface, {0, 0}, high}});
    const double middle = high.y / 2;
    smesh mesh;
    EXPECT_EQ(make_given_smesh(mesh, owner.context, patch->cad,
                               {{{{0, 0}, {high.x, 0}, {0, middle}, {high.x, middle}, {0, high.y}, high},
                                 {{0, 1, 2}, {2, 1, 3}, {2, 3, 4}, {4, 3, 5}}}}),
              0);
    EXPECT_EQ(smesh_prepare(mesh), 0);
    for (aniso_metric &wanted : mesh.sizes)
        wanted.size() = 1;
    EXPECT_EQ(mpp_split_folded_triangles(mesh), 0);
    return mesh.vertices.count - 6;
}

// Only the sides straight across are a little deeper than a quarter of their length, the slanting ones not quite.
TEST(coarse_shape, a_bead_is_round_all_along)
{
    EXPECT_EQ(vertices_added_between({model_surface::cylinder}, {1.87, 1.6}), 3); // one on each side between the curves
}

// One end of a groove has a point in its middle, and the sides from there lie half as deep as those right across.
TEST(coarse_shape, sides_half_way_across_a_groove_stay)
{
    constexpr double width = 2.2, step = 1.5;
    context_owner owner;
    const cad_model_ptr groove = model_patches(owner.context, {{{model_surface::cylinder}, {0, 0}, {width, 2 * step}}});
    smesh mesh;
    ASSERT_EQ(make_given_smesh(
                  mesh, owner.context, groove->cad,
                  {{{{0, 0}, {width / 2, 0}, {width, 0}, {0, step}, {width, step}, {0, 2 * step}, {width, 2 * step}},
                    {{0, 1, 3}, {1, 4, 3}, {1, 2, 4}, {3, 4, 5}, {5, 4, 6}}}}),
              0);
    EXPECT_EQ(smesh_prepare(mesh), 0);
    for (aniso_metric &wanted : mesh.sizes)
        wanted.size() = 1;
    ASSERT_EQ(mpp_split_folded_triangles(mesh), 0);
    EXPECT_EQ(mesh.vertices.count, 7 + 2); // on the side right across and on the slanting one behind it
}

// The wall of a hole in a thin sheet, where the chords of its two circles lie as deep as the sides between them: a
// point there would be a notch in the sheet, also where a chord takes a third of the circle.
TEST(coarse_shape, the_rim_of_a_hole_has_no_groove)
{
    model_surface ring{model_surface::torus};
    ring.R = 100, ring.r = 1;
    for (const double high : {3.0, 2 * third})
        EXPECT_EQ(vertices_added_between(ring, {0.002, high}), 0) << high;
}

// A third of a circle in a low wall, with flat faces at its foot and its top. Around a hole these lie outside, and a
// point in the wall would fold elements onto them; around a disc it shows the outline.
TEST(coarse_shape, the_rim_of_a_thin_disc_stays_round)
{
    constexpr double height = 0.1;
    const vec3 start{1, 0, 0}, end{std::cos(third), std::sin(third), 0}, outside = start + end;
    for (const auto &[to, more] : {std::pair{outside, 0}, {-outside, 1}}) {
        context_owner owner;
        const model_surface foot{.o = start, .x = end - start, .y = to},
            top{.o = start + vec3{0, 0, height}, .x = end - start, .y = to};
        const cad_model_ptr plate = model_patches(
            owner.context,
            {{{model_surface::cylinder}, {0, 0}, {third, height}}, {foot, {0, 0}, {1, 1}}, {top, {0, 0}, {1, 1}}});
        const std::vector<std::vector<int>> halves{{0, 1, 2}, {2, 1, 3}};
        const face_elements flat{{{0, 0}, {1, 0}, {0, 1}, {1, 1}}, halves};
        smesh mesh;
        ASSERT_EQ(make_given_smesh(mesh, owner.context, plate->cad,
                                   {{{{0, 0}, {third, 0}, {0, height}, {third, height}}, halves}, flat, flat}),
                  0);
        EXPECT_EQ(smesh_prepare(mesh), 0);
        for (aniso_metric &wanted : mesh.sizes)
            wanted.size() = 1;
        const int before = mesh.vertices.count;
        ASSERT_EQ(mpp_split_folded_triangles(mesh), 0);
        EXPECT_EQ(mesh.vertices.count - before, more);
    }
}

// Half the parameter is three quarters of the way across, which is no depth.
TEST(coarse_shape, an_uneven_parameter_bends_nothing)
{
    model_surface sheet{model_surface::wave};
    sheet.r = 0;
    sheet.uneven = 1;
    EXPECT_EQ(vertices_added_between(sheet, {1, 1}), 0);
}

// Its two curves lie closer to each other than to their chords, and the triangles between look folded. Those with the
// other diagonal would lie across the pipe.
TEST(coarse_shape, triangles_stay_in_a_groove_round_a_pipe)
{
    context_owner owner;
    model_surface ring{model_surface::torus};
    ring.R = 1, ring.r = 0.01;
    const double low = pi / 2, high = 3 * low, cut = 1, end = 1.8;
    const cad_model_ptr groove = model_patches(owner.context, {{ring, {0, low}, {end, high}}});
    smesh mesh;
    ASSERT_EQ(make_given_smesh(mesh, owner.context, groove->cad,
                               {{{{0, low}, {cut, low}, {end, low}, {0, high}, {cut, high}, {end, high}},
                                 {{0, 1, 3}, {1, 4, 3}, {1, 2, 4}, {2, 5, 4}}}}),
              0);
    EXPECT_EQ(smesh_prepare(mesh), 0);
    for (aniso_metric &wanted : mesh.sizes)
        wanted.size() = 10;
    ASSERT_EQ(mpp_split_folded_triangles(mesh), 0);
    double area = 0;
    for (const smesh_element &element : mesh.elements) {
        const auto at = [&](int k) { return mesh.vertex(element.corners[k]).xyz; };
        area += is_live(element) ? 0.5 * length(cross(at(1) - at(0), at(2) - at(0))) : 0;
    }
    EXPECT_LT(area, 2 * pi * ring.r * end);
}

// The other diagonal of the first two would leave one of them on its back, though they are sound in the parameter
// plane.
TEST(coarse_shape, no_swap_folds_a_triangle)
{
    cone_mesh cone({{{0, 0},
                     {third, 0},
                     {2 * third, 0},
                     {2 * pi, 0},
                     {2.5, 0.5},
                     {4, 0.1},
                     {3, 1},
                     {0, 1.5},
                     {2 * pi, 1.5},
                     {0, 2},
                     {2 * pi, 2}},
                    {{4, 5, 6},
                     {4, 6, 7},
                     {0, 1, 4},
                     {0, 4, 7},
                     {1, 2, 5},
                     {1, 5, 4},
                     {2, 3, 5},
                     {3, 8, 5},
                     {8, 6, 5},
                     {7, 6, 9},
                     {6, 8, 10}}});
    for (const int side : {0, 1, 2}) {
        bool swapped = false;
        const int folded = cone.folded(), neighbour = smesh_element_neighbour(cone.mesh, 1, side);
        ASSERT_EQ(smesh_swap_edge(cone.mesh, 1, side, neighbour, {.quality_factor = 0}, swapped), 0);
        EXPECT_LE(cone.folded(), folded);
    }
}
