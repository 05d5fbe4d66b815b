// Boundary layers as a program asks for them: options and a size map.
#include "session_on_model.h"

#include <map>
#include <set>

// Tests boundary layers through the programming interface: each test opens a session on a small
// model, hands it one shared callback with a set of edge numbers, computes, and inspects the mesh
// or the messages. The callback gives layers to the edges in that set. It takes their heights from
// the constants below, and the row counter uses the same constants, so a change here moves both
// together. Finished meshes are first read into a struct of neighbours and curve vertices, from
// which rows are climbed vertex by vertex.
constexpr int layer_count = 3;
constexpr double first_height = 0.02, growth_ratio = 1.5;

static int layers_on_edge(int32_t edge, int32_t *count, double *tangential_size, double *height, double *growth,
                          void *curves)
{
    *count = static_cast<const std::set<int32_t> *>(curves)->count(edge) ? layer_count : 0;
    *tangential_size = 1;
    *height = first_height;
    *growth = growth_ratio;
    return 0;
}

// A snapshot: later changes of the mesh don't reach it. A vertex of no triangle or quadrangle has
// no entry in neighbours, nor has a tag without edges one in curves, and at() throws for both.
struct mesh_sides {
    std::map<int32_t, std::set<int32_t>> neighbours; // of vertices, along sides of elements
    std::map<int32_t, std::set<int32_t>> curves;     // their vertices

    explicit mesh_sides(orvel_mesh *mesh)
    {
        int32_t triangles = 0, quadrangles = 0, edges = 0, v[4], tag = 0;
        // Reads the v that the last getter filled, so the getter must run first in the loops
        // below. The remainder closes the outline: 0-1, 1-2, 2-0 for a triangle. Diagonals of
        // quadrangles are no neighbours. Both directions are stored because a side on the boundary
        // belongs to one element only.
        const auto add = [&](int corners) {
            for (int k = 0; k < corners; k++) {
                neighbours[v[k]].insert(v[(k + 1) % corners]);
                neighbours[v[(k + 1) % corners]].insert(v[k]);
            }
        };
        orvel_mesh_get_triangle_count(mesh, &triangles);
        orvel_mesh_get_quadrangle_count(mesh, &quadrangles);
        orvel_mesh_get_edge_count(mesh, &edges);
        for (int32_t i = 1; i <= triangles; i++)
            orvel_mesh_get_triangle_vertices(mesh, i, v), add(3);
        for (int32_t i = 1; i <= quadrangles; i++)
            orvel_mesh_get_quadrangle_vertices(mesh, i, v), add(4);
        for (int32_t i = 1; i <= edges; i++) {
            orvel_mesh_get_edge_vertices(mesh, i, v);
            orvel_mesh_get_edge_tag(mesh, i, &tag);
            curves[tag].insert(v, v + 2);
        }
    }
};

// How many rows of vertices stand on a vertex, one above the other at the heights asked for.
static size_t count_rows(orvel_mesh *mesh, const mesh_sides &sides, int32_t vertex)
{
    vec3 foot, place;
    orvel_mesh_get_vertex_coordinates(mesh, vertex, foot.data());
    // Holds the vertices reached at the current height. It's a set because two vertices below may
    // share a neighbour above, which would otherwise count twice.
    std::set<int32_t> level = {vertex};
    double height = 0, layer = first_height;
    for (int i = 0; i < layer_count; i++, layer *= growth_ratio) {
        height += layer;
        std::set<int32_t> above;
        for (int32_t below : level)
            for (int32_t v : sides.neighbours.at(below)) {
                orvel_mesh_get_vertex_coordinates(mesh, v, place.data());
                // Measured from the foot, not from the vertex below: the heights are 0.02, 0.05
                // and 0.095, so at the second a distance from 0.049 to 0.051 passes. Neighbours
                // along the edge or back down fall outside.
                if (std::abs(length(place - foot) - height) < 0.02 * height)
                    above.insert(v);
            }
        // Once no neighbour fits, the level stays empty and the result is 0, so only rows of full
        // height count.
        level = above;
    }
    return level.size();
}

// The faces at its edge 7 are copies of others.
static cad_model_ptr periodic_box(orvel_context *context, const model_options &)
{
    // The options go unused: the parameter is there to fit the maker type in the table of cases.
    return model_periodic_box(context, {.scale = 10});
}

// Thicker than the face is wide, they can't all be built, and the program hears where.
TEST(layers, that_stop_are_told)
{
    for (const char *size : {"0.02", "1"}) {
        session_on_model on([](orvel_context *context, const model_options &) {
            // Layers from both long sides would need 2 * 0.095 = 0.19, but the patch is only 0.1
            // wide. Computing still has to succeed.
            return model_patches(context, {{{}, {0, 0}, {4, 0.1}}});
        });
        std::set<int32_t> curves = {1, 3};
        on.set_sizes(sizemap::layers, layers_on_edge, &curves);
        on.set("physical_size_mode", "local");
        on.set("structured_boundary_layers", "yes");
        on.set("max_size", size);
        ASSERT_EQ(on.compute(), 0);
        EXPECT_NE(on.said.find("The boundary layers of the face with Id 1 end at "), std::string::npos) << on.said;
    }
}

TEST(layers, have_their_size_along_the_edge)
{
    const auto plate = [](orvel_context *context, const model_options &) {
        return model_plane(context, {polygon({{0, 0}, {30, 0}, {30, 10}, {0, 10}})});
    };
    for (const char *metric : {"isotropic", "anisotropic"}) {
        session_on_model on(plate);
        std::set<int32_t> curves = {1};
        on.set_sizes(sizemap::layers, layers_on_edge, &curves);
        on.set("physical_size_mode", "local");
        on.set("structured_boundary_layers", "yes");
        on.set("metric", metric);
        on.set("max_size", "3");
        ASSERT_EQ(on.compute(), 0) << on.said;
        const mesh_sides sides(on.mesh());
        // Tangential size 1 on a side of 30 gives 30 edges and 31 vertices. The side without
        // layers follows max_size 3, about 11 vertices, so the bound of 20 shows that the fine
        // size doesn't spread there.
        EXPECT_EQ(sides.curves.at(1).size(), 31u);
        EXPECT_LT(sides.curves.at(3).size(), 20u);
    }
}

TEST(layers, stand_on_the_edges_that_ask_for_them)
{
    const struct {
        session_on_model::maker make;
        std::set<int32_t> curves;
        size_t faces; // that meet at each of them
        int ends;     // of layers, at edges without any
    } cases[] = {
        {model_square, {1}, 1, 2},           {model_holes, {5, 6, 7, 8}, 1, 0},
        {model_drilled_box, {13, 14}, 2, 4}, {model_capped_cylinder, {1, 2}, 2, 4},
        {periodic_box, {7}, 2, 8},
    };
    for (const auto &c : cases)
        for (const char *elements : {"triangle", "quad_dominant", "full_quad"})
            for (const char *threads : {"1", "4"}) {
                session_on_model on(c.make);
                SCOPED_TRACE(on.model->name + " " + elements + " " + threads);
                // A copy, since the cases are const and the callback takes a plain pointer.
                std::set<int32_t> curves = c.curves;
                on.set_sizes(sizemap::layers, layers_on_edge, &curves);
                on.set("physical_size_mode", "local");
                on.set("structured_boundary_layers", "yes");
                on.set("max_size", "0.05r");
                on.set("element_generation", elements);
                on.set("max_number_of_threads", threads);
                ASSERT_EQ(on.compute(), 0) << on.said;

                EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.02, 1e-3), "");
                const mesh_sides sides(on.mesh());
                for (int32_t curve : curves) {
                    const std::set<int32_t> &feet = sides.curves.at(curve);
                    size_t complete = 0;
                    for (int32_t foot : feet)
                        complete += count_rows(on.mesh(), sides, foot) == c.faces;
                    EXPECT_GE(feet.size(), 7u);
                    // Adding 2 on the left avoids an unsigned subtraction. Of 7 feet, 5 need a
                    // full row on each face that meets there.
                    EXPECT_GE(complete + 2, feet.size()); // rows lean over at the ends of curves
                }
                if (std::string(elements) == "full_quad") {
                    int32_t triangles = 0;
                    orvel_mesh_get_triangle_count(on.mesh(), &triangles);
                    // Each end of the layers leaves one triangle per layer: 2 ends make 6, and
                    // closed holes with no ends make none.
                    EXPECT_EQ(triangles, c.ends * layer_count);
                }
            }
}

// They are stretched elements then, on the curves beside the edge too.
TEST(layers, stay_in_updates_of_metrics)
{
    session_on_model on(model_square);
    std::set<int32_t> curves = {1};
    on.set_sizes(sizemap::layers, layers_on_edge, &curves);
    on.set("physical_size_mode", "local");
    on.set("metric", "anisotropic");
    on.set("max_size", "1");
    on.set("updatable_meshing_mode", "yes");
    ASSERT_EQ(on.compute(), 0) << on.said;
    const int count = on.vertex_count();
    const size_t beside = mesh_sides(on.mesh()).curves.at(2).size();
    EXPECT_GT(beside, 13U); // 11 without layers
    for (const double size : {0.5, 1.0}) {
        // Static, so that the lambda needs no capture and still converts to a plain function
        // pointer.
        static double wanted;
        wanted = size;
        const auto even = [](const double *, double *metric, void *) {
            std::fill_n(metric, 6, 0);
            // Entries 0, 2 and 5 are the diagonal of the symmetric matrix: size 0.5 gives 4 and
            // size 1 gives 1. The comma makes the lambda return 0.
            return metric[0] = metric[2] = metric[5] = 1 / (wanted * wanted), 0;
        };
        ASSERT_EQ(orvel_veldra_update_sizemap(on.session, on.new_sizemap(sizemap::metric_in_space, even)), 0);
        ASSERT_EQ(orvel_veldra_update_mesh(on.session, 0), 0) << on.said;
    }
    // The last update asks for size 1, the max_size of the first mesh, so the counts can be
    // compared after the detour through 0.5.
    EXPECT_NEAR(on.vertex_count(), count, 0.05 * count);
    EXPECT_EQ(mesh_sides(on.mesh()).curves.at(2).size(), beside);
}
