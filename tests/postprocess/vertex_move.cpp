// Moved vertices: what allows a move, and that a refused one leaves no trace.
#include "postprocess/operators/vertex_move.h"

#include "postprocess/element_grid.h"
#include "run/smesh_setup.h"
#include "support/context_owner.h"
#include "support/hand_made_smesh.h"
#include "support/smesh_check.h"
#include "support/smesh_model.h"

#include <cmath>

namespace
{

constexpr double pi = 3.14159265358979323846;

// Six equilateral triangles around vertex 1.
struct hexagon : hand_made {
    hexagon()
    {
        vertex({0, 0, 0});
        for (int k = 0; k < 6; k++)
            vertex({std::cos(k * pi / 3), std::sin(k * pi / 3), 0});
        // The rim is vertices 2 to 7 at distance 1. The remainder closes the ring: the last
        // triangle is 1, 7, 2.
        for (int k = 0; k < 6; k++)
            element({1, 2 + k, 2 + (k + 1) % 6});
        // Set by hand so that move() can see it cleared by a move that succeeds and kept by one
        // that is refused.
        mesh.vertex(1).flags |= smesh_vertex_on_original;
    }
    // Apart from the constructor, so that a test can add vertices and elements before the mesh is
    // prepared.
    void finish() { EXPECT_EQ(smesh_prepare(mesh), 0); }
    // Tries to move the centre and checks that position and flag agree with the answer. The target
    // must differ from where the vertex is, or a refused move would look like one that was made.
    bool move(const vec3 &target, const smesh_move_options &options)
    {
        bool moved = false;
        EXPECT_EQ(smesh_move_vertex(mesh, 1, target, options, moved), 0);
        EXPECT_EQ(length(mesh.vertex(1).xyz - target) == 0, moved);
        EXPECT_EQ((mesh.vertex(1).flags & smesh_vertex_on_original) == 0, moved);
        EXPECT_EQ(check_smesh(mesh), "");
        return moved;
    }
};

template <class record> std::string bytes(const buffer<record> &records)
{
    // The length is given, so zero bytes do not end the string. Padding is compared too.
    return {reinterpret_cast<const char *>(records.data), sizeof(record) * static_cast<size_t>(records.count)};
}

} // namespace

TEST(vertex_move, obeys_every_limit)
{
    const smesh_move_options poor{0.3, 0.3, 0.3}, good{0.95, 0.95, 0.9}, short_ones{0, 0, 0, 0.25};
    // The first and third case differ in their limits alone: the same way of 0.5 passes the loose
    // ones and fails the strict ones. At 1.2 the vertex would be outside the rim. The fourth
    // number of short_ones, 0.25, lets 0.2 through and stops 0.3.
    const struct {
        vec3 target;
        // The reference may be bound to the temporary options in the table, because initialising
        // an aggregate in braces extends their life to that of the array.
        const smesh_move_options &options;
        bool moves;
    } cases[] = {
        {{0.5, 0, 0}, poor, true},       {{1.2, 0, 0}, poor, false},       {{0.5, 0, 0}, good, false},
        {{0.02, 0, 0}, good, true},      {{0, 0, 0.4}, poor, true},        {{0, 0, 4}, smesh_move_options{}, false},
        {{0.2, 0, 0}, short_ones, true}, {{0.3, 0, 0}, short_ones, false},
    };
    for (const auto &c : cases) {
        hexagon h;
        h.finish();
        h.mesh.pass_stamp = 7;
        // Taken after finish(), so that what preparing the mesh writes does not count as a trace
        // of the move.
        const std::string vertices = bytes(h.mesh.vertices), elements = bytes(h.mesh.elements);
        EXPECT_EQ(h.move(c.target, c.options), c.moves) << c.target.x << " " << c.target.z;
        EXPECT_EQ(vertices == bytes(h.mesh.vertices) && elements == bytes(h.mesh.elements), !c.moves);
    }
}

// A blade stands over the hexagon, with its point at a third of the height to which the vertex shall go.
TEST(vertex_move, may_not_add_intersections)
{
    for (const bool checked : {false, true}) {
        hexagon h;
        for (const vec3 &p : {vec3{0.05, 0, 0.1}, {0.05, 1, 1}, {0.05, -1, 1}})
            h.vertex(p);
        // The hexagon has seven vertices, so the blade gets 8, 9 and 10.
        h.element({8, 9, 10});
        h.finish();
        smesh_move_options options{0, 0, 0};
        options.check_intersections = checked;
        // Starts as true, so that the call has to write false itself, even when it fails.
        bool moved = true;
        EXPECT_EQ(smesh_move_vertex(h.mesh, 1, {0, 0, 0.3}, options, moved), checked ? -1 : 0); // without a grid
        EXPECT_EQ(moved, !checked);
        // The unchecked vertex has already gone through the blade, which leaves nothing more to
        // try on this mesh.
        if (!checked)
            continue;
        ASSERT_EQ(smesh_make_element_grid(h.mesh), 0);
        // At 0.3 the raised side is about 0.285 high at x = 0.05, above the point of the blade at
        // 0.1. At 0.05 it stays below it.
        EXPECT_FALSE(h.move({0, 0, 0.3}, options));
        EXPECT_TRUE(h.move({0, 0, 0.05}, options));
    }
}

TEST(vertex_move, keeps_the_sense_in_the_parameter_plane)
{
    const context_owner owner;
    for (const auto make : {model_square, model_torus}) {
        const cad_model_ptr model = make(owner.context, {});
        smesh mesh;
        ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 2), 0);
        // Looks for the vertex inside the face: six triangles and a single support. The loop has
        // no other end, so the grid must have such a vertex.
        int centre = 1;
        while (multimap_count(mesh.vertex_elements, hash_find(mesh.vertex_elements.keys, centre)) != 6 ||
               mesh.vertex(centre).supports.count != 1)
            centre++;
        const vec2 at = mesh.support(mesh.vertex(centre), 0).uv;
        bool planar = false;
        // The vertex is halfway across in both parameters, counted from a corner at zero. The
        // factor 1.3 takes it to 0.65 of the way, 2 to the far corner, where triangles lose their
        // area, and 2.1 past it, where they turn over.
        EXPECT_TRUE(smesh_vertex_uv_move_valid(mesh, centre, 1.3 * at, &planar));
        EXPECT_EQ(planar, model->name == "square");
        EXPECT_FALSE(smesh_vertex_uv_move_valid(mesh, centre, 2 * at)); // onto a corner of the face
        EXPECT_FALSE(smesh_vertex_uv_move_valid(mesh, centre, 2.1 * at));
    }
}

TEST(vertex_move, goes_a_short_way_on_a_wire)
{
    const context_owner owner;
    const cad_model_ptr model = model_wire(owner.context);
    smesh mesh;
    ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 10), 0);
    const int vertex = mesh.edge(4).vertices[1];
    const vec3 from = mesh.vertex(vertex).xyz;
    const double side = length(from - mesh.vertex(mesh.edge(4).vertices[0]).xyz);
    // Just under and just over the limit of 0.01, which is a share of the side and not a length.
    for (const double part : {0.0099, 0.0101}) {
        bool moved = false;
        // Puts the vertex back, as the first round has moved it.
        mesh.vertex(vertex).xyz = from;
        ASSERT_EQ(smesh_move_vertex_on_wire(mesh, vertex, from + vec3{0, 0, part * side}, 0.01, moved), 0);
        EXPECT_EQ(moved, part < 0.01);
    }
}
