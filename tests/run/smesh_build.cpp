// The face meshes of a run become one mesh that knows where it lies on the CAD.
#include "run/smesh_build.h"

#include "run/run.h"
#include "run/smesh_setup.h"
#include "sizing/process.h"
#include "support/allocation.h"
#include "support/smesh_check.h"
#include "support/smesh_model.h"

#include <map>
#include <set>

namespace
{

// The context is made anew for each test and deleted only after the test body ends, so the models,
// runs and meshes that a body holds as locals are gone before it.
struct assembled : testing::Test {
    orvel_context *context = orvel_context_new();
    ~assembled() override { orvel_context_delete(context); }
};

// Adds the result of is_live as 0 or 1, so records that are no longer live stay out of the Euler
// sum even though they still occupy a place in mesh.vertices.
int live_vertices(const smesh &mesh)
{
    int count = 0;
    for (const smesh_vertex &vertex : mesh.vertices)
        count += is_live(vertex);
    return count;
}

// Sides of the elements, each counted once.
int sides(const smesh &mesh)
{
    // Neighbours run through a common side in opposite directions. Ordering the pair makes 7-3 and
    // 3-7 the same key (3, 7), so the set keeps one of them.
    std::set<std::pair<int, int>> all;
    for (const smesh_element &element : mesh.elements)
        for (int k = 0; k < element.corner_count; k++)
            all.insert(std::minmax(element.corners[k], element.corners[element.next(k)]));
    return static_cast<int>(all.size());
}

} // namespace

TEST_F(assembled, meshes_have_the_topology_of_their_models)
{
    // Six models, each plain and reversed, each with triangles and with quadrangles, make 24
    // meshes that go through the same checks.
    for (const auto make : {model_square, model_cylinder, model_cone, model_sphere, model_torus, model_box})
        for (const bool reversed : {false, true})
            for (const bool quadrangles : {false, true}) {
                model_options options;
                options.reversed = reversed;
                const cad_model_ptr model = make(context, options);
                // A failure below would otherwise not tell which of the combinations it belongs
                // to.
                SCOPED_TRACE(model->name + (reversed ? " reversed" : "") + (quadrangles ? " quadrangles" : ""));
                smesh mesh;
                mesh.option_flags = smesh_option_respect_required;
                ASSERT_EQ(make_grid_smesh(mesh, context, model->cad, 8, quadrangles), 0);
                EXPECT_EQ(check_smesh(mesh), "");
                // Vertices minus sides plus elements does not depend on how fine the grid is. A
                // box of 8 by 8 quadrangles per face has 386 vertices, 768 sides and 384 elements,
                // which gives 2. A vertex left double along a curve, or wrongly merged, would
                // change the sum.
                EXPECT_EQ(live_vertices(mesh) - sides(mesh) + mesh.elements.count, model->euler);
                EXPECT_EQ(mesh.pinched_edges, 0);
                // Open edges are counted rather than just looked for, but only zero or not zero
                // matters: a closed model must have none and an open one at least one.
                int open = 0;
                for (const smesh_edge &edge : mesh.edges)
                    open += (edge.flags & smesh_edge_open) != 0;
                EXPECT_EQ(open == 0, model->closed);
            }
}

TEST_F(assembled, a_box_is_closed_and_faces_outwards)
{
    const cad_model_ptr model = model_box(context);
    smesh mesh;
    ASSERT_EQ(make_grid_smesh(mesh, context, model->cad, 4), 0);
    // The volume is signed, so 1 shows both the size and that the elements face outwards. Elements
    // facing inwards would give -1.
    EXPECT_NEAR(smesh_volume(mesh), 1, 1e-12);
    // Each of the twelve curves is cut into four and borders two faces, yet its segments are
    // stored once.
    EXPECT_EQ(mesh.edges.count, 12 * 4);
    EXPECT_NEAR(mesh.diagonal, std::sqrt(3.0), 1e-12);
    std::map<int, int> vertices_with_faces;
    for (const smesh_vertex &vertex : mesh.vertices) {
        int faces = 0;
        // A vertex can also have supports on curves, so only those of the face kind are counted.
        for (int k = 0; k < vertex.supports.count; k++)
            faces += mesh.support(vertex, k).kind == smesh_support_face;
        vertices_with_faces[faces]++;
    }
    // With four cells along a side, a face has 3 by 3 vertices inside, a curve has three between
    // its ends, and the box has eight corners: 54 + 36 + 8 = 98 vertices.
    EXPECT_EQ(vertices_with_faces, (std::map<int, int>{{1, 6 * 9}, {2, 12 * 3}, {3, 8}}));
    for (const smesh_edge &edge : mesh.edges) {
        ASSERT_EQ(edge.supports.count, 2);
        EXPECT_NE(mesh.support(edge, 0).object, mesh.support(edge, 1).object);
        // One triangle from each of the two faces meets at a segment of a curve, hence two.
        EXPECT_EQ(mesh.support(edge, 0).expected_elements, 2);
    }
}

// A seam is one curve that a face uses twice, there and back.
TEST_F(assembled, a_seam_is_located_on_both_its_sides)
{
    const cad_model_ptr model = model_cylinder(context);
    smesh mesh;
    ASSERT_EQ(make_grid_smesh(mesh, context, model->cad, 8), 0);
    int seam = 0;
    for (const smesh_edge &edge : mesh.edges) {
        // The segments on the rims have one support, so two supports single out the seam.
        if (edge.supports.count != 2)
            continue;
        seam++;
        // Both supports must list their ends in the same order, although the face runs along the
        // seam there and back. End by end they then name the same mesh vertex, but through two
        // different places on the CAD.
        for (int end = 0; end < 2; end++) {
            const auto &a = mesh.vertex_supports[mesh.support(edge, 0).ends[end]];
            const auto &b = mesh.vertex_supports[mesh.support(edge, 1).ends[end]];
            EXPECT_NE(a.object, b.object);
            EXPECT_EQ(a.vertex, b.vertex);
        }
    }
    // The seam is cut into eight like the other curves. Fewer would mean that some segments were
    // not recognised as lying on both sides.
    EXPECT_EQ(seam, 8);
}

TEST_F(assembled, a_face_of_negative_orientation_is_turned_round)
{
    const cad_model_ptr model = model_box(context);
    for (const bool quadrangles : {false, true}) {
        dcm run;
        fill_grid_dcm(run, model->cad, 3, quadrangles);
        // Only the orientation of the run's faces changes; their meshes stay as filled in. The
        // build itself therefore has to reverse the elements.
        for (dcm_face &face : run.faces)
            face.orientation = -1;
        smesh mesh;
        mesh.context = context;
        ASSERT_EQ(smesh_build(run, mesh), 0);
        EXPECT_EQ(check_smesh(mesh), "");
        // The same unit box turned inside out has volume -1, for triangles and quadrangles alike.
        EXPECT_NEAR(smesh_volume(mesh), -1, 1e-12);
    }
}

TEST_F(assembled, a_quadrangle_with_equal_corners_becomes_a_triangle_or_nothing)
{
    // Corners are vertex numbers of the mesh, counted from 1. The first of two equal corners stays
    // and the order is kept: 5, 6, 5, 9 becomes 5, 6, 9. With only two different corners, as in 5,
    // 5, 9, 9, no element is left and kept holds zeros.
    const struct {
        int corners[4], kept[3];
    } cases[] = {{{5, 5, 7, 9}, {5, 7, 9}}, {{5, 6, 6, 9}, {5, 6, 9}}, {{5, 6, 5, 9}, {5, 6, 9}},
                 {{5, 6, 7, 7}, {5, 6, 7}}, {{5, 6, 7, 6}, {5, 6, 7}}, {{5, 6, 7, 5}, {5, 6, 7}},
                 {{5, 6, 6, 6}, {}},        {{5, 5, 9, 9}, {}}};
    const cad_model_ptr model = model_square(context);
    for (const auto &c : cases) {
        dcm run;
        fill_grid_dcm(run, model->cad, 1, true);
        // One cell gives too few points for corner numbers up to 9, so the run is filled up to
        // ten. The boundary sizes go along with the points, one for each.
        while (run.xyz.count < 10) {
            ASSERT_EQ(run.xyz.append({}), 0);
            ASSERT_EQ(run.boundary_sizes.append({}), 0);
        }
        dcm_face &face = run.faces[0];
        // The quadrangle of the face mesh is not touched; the table from its vertices to the
        // points of the run is. Points count from 0 and mesh vertices from 1, so corner 7 is
        // entered as point 6.
        for (int k = 0; k < 4; k++)
            face.points[face.mesh->elements[0].vertices[k] - 1] = c.corners[k] - 1;
        smesh mesh;
        mesh.context = context;
        ASSERT_EQ(smesh_build(run, mesh), 0);
        // Vertex numbers begin at 1, so a zero in kept[0] marks a row that leaves no element.
        ASSERT_EQ(mesh.elements.count, c.kept[0] ? 1 : 0);
        for (int k = 0; c.kept[0] && k < 3; k++) {
            EXPECT_EQ(mesh.element(1).corners[k], c.kept[k]);
            // The corners of the support must close up in the same way as those of the element, or
            // a corner would get the place of another vertex on the CAD.
            EXPECT_EQ(mesh.vertex_supports[mesh.support(mesh.element(1), 0).corners[k]].vertex, c.kept[k]);
        }
    }
}

// The first curve lacks its start: that vertex is a ghost, and the tags begin behind it.
TEST_F(assembled, an_imposed_discretisation_requires_its_points)
{
    const cad_model_ptr model = model_square(context);
    dcm run;
    fill_grid_dcm(run, model->cad, 4);
    run.dcad = orvel_dcad_new(model->cad);
    // This is a reference into the run, so the flag set next is seen by smesh_build.
    dcm_edge &edge = run.faces[0].edges[0];
    edge.flags |= dcm_edge_imposed;
    orvel_dcad_edge_discretization *points = nullptr;
    ASSERT_EQ(orvel_dcad_get_edge_discretization(run.dcad, edge.cad, &points), 0);
    ASSERT_EQ(orvel_dcad_edge_discretization_set_vertex_count(points, 4), 0);
    // The curve has points 0 to 4 in the run, but only 1 to 4 are imposed. Imposed point k takes
    // the parameter of run point k and the tag 100 + k, so a shift by one in matching them would
    // show in the tags.
    for (int k = 1; k <= 4; k++) {
        ASSERT_EQ(orvel_dcad_edge_discretization_set_vertex_coordinates(points, k, edge.discretization.points[k].t,
                                                                        nullptr, nullptr),
                  0);
        ASSERT_EQ(orvel_dcad_edge_discretization_set_vertex_tag(points, k, 100 + k), 0);
    }
    ASSERT_EQ(orvel_dcad_edge_discretization_set_property(points, 1), 0);
    ASSERT_EQ(orvel_dcad_edge_discretization_set_property(points, 2), 0);
    smesh mesh;
    mesh.context = context;
    ASSERT_EQ(smesh_build(run, mesh), 0);
    EXPECT_EQ(check_smesh(mesh), "");
    // Point indices of the run count from 0, hence the 1 added to get the vertex.
    EXPECT_TRUE(mesh.vertex(edge.points[0] + 1).flags & smesh_vertex_ghost);
    EXPECT_NE(kind(mesh.vertex(edge.points[0] + 1)), smesh_kind_required);
    for (int k = 1; k <= 4; k++) {
        EXPECT_EQ(mesh.vertex(edge.points[k] + 1).tag, 100 + k);
        EXPECT_EQ(kind(mesh.vertex(edge.points[k] + 1)), smesh_kind_required);
    }
    // All edges of the mesh are counted: the four segments of the imposed curve are required, and
    // those of the other three curves must not be.
    int required = 0;
    for (const smesh_edge &e : mesh.edges)
        required += kind(e) == smesh_kind_required;
    EXPECT_EQ(required, 4);
    // The test made this object, and it goes only after the build that reads it through the run.
    orvel_dcad_delete(run.dcad);
}

TEST_F(assembled, a_wire_is_a_line_of_edges)
{
    const cad_model_ptr model = model_wire(context);
    dcm run;
    fill_grid_dcm(run, model->cad, 16);
    // The flag on the wire has to arrive as the imposed count kind on each of its segments, and as
    // a state of the whole mesh.
    run.wires[0].flags = dcm_wire_required_count;
    smesh mesh;
    mesh.context = context;
    mesh.option_flags = smesh_option_respect_required;
    // The order is fixed: build makes the records, setup and prepare then work on them.
    ASSERT_EQ(smesh_build(run, mesh), 0);
    ASSERT_EQ(smesh_setup(mesh, true), 0);
    ASSERT_EQ(smesh_prepare(mesh), 0);
    EXPECT_EQ(check_smesh(mesh), "");
    ASSERT_EQ(mesh.edges.count, 16);
    for (const smesh_edge &edge : mesh.edges) {
        EXPECT_EQ(mesh.support(edge, 0).kind, smesh_edge_on_wire);
        EXPECT_EQ(kind(edge), smesh_kind_imposed_count);
    }
    EXPECT_TRUE(mesh.state_flags & smesh_state_imposed);
}

TEST_F(assembled, a_polygonal_face_is_one_required_element)
{
    const cad_model_ptr model = model_square(context);
    dcm run;
    fill_grid_dcm(run, model->cad, 2);
    // Four corners of three coordinates, all zero. The places that the mesh uses are those of the
    // points appended to the run below.
    const double xyz[12] = {};
    dcm_polygonal_face face;
    face.cad = orvel_cad_polygonal_face_new(model->cad, 8, 4, xyz);
    ASSERT_EQ(orvel_cad_polygonal_face_set_tag(face.cad, 55), 0);
    face.side_count = 4;
    // The corners are (0, 0), (1, 0), (1, 1) and (0, 1) at height 5, away from the square. The
    // index is taken before the append, when the count is still that of the point to come.
    for (int k = 0; k < 4; k++) {
        face.points[k] = run.xyz.count;
        face.tags[k] = k;
        ASSERT_EQ(run.xyz.append({k == 1 || k == 2 ? 1.0 : 0.0, k > 1 ? 1.0 : 0.0, 5}), 0);
        ASSERT_EQ(run.boundary_sizes.append({}), 0);
    }
    face.required[1] = face.corners[2] = 1;
    ASSERT_EQ(run.polygonal_faces.append(face), 0);
    std::fill_n(face.tags, 4, 0); // none: those of the points stay
    ASSERT_EQ(run.polygonal_faces.append(face), 0);
    smesh mesh;
    mesh.context = context;
    ASSERT_EQ(smesh_build(run, mesh), 0);
    ASSERT_EQ(smesh_setup(mesh, true), 0);
    ASSERT_EQ(smesh_prepare(mesh), 0);
    EXPECT_EQ(check_smesh(mesh), "");
    // The last element comes from the second face, which shares its four points with the first but
    // has no tags. Tag 3 at the last corner therefore shows that the zeros did not overwrite what
    // the first face gave.
    const smesh_element &element = mesh.elements.back();
    EXPECT_EQ(element.tag, 55);
    EXPECT_EQ(kind(element), smesh_kind_required);
    EXPECT_EQ(kind(mesh.vertex(element.corners[1])), smesh_kind_required);
    EXPECT_TRUE(mesh.vertex(element.corners[2]).flags & smesh_vertex_corner);
    EXPECT_EQ(mesh.vertex(element.corners[3]).tag, 3);
}

// Opposite sides of a box: the curves of the far side run the other way.
TEST_F(assembled, periodic_edges_share_an_id_with_their_image)
{
    const cad_model_ptr model = model_box(context);
    dcm run;
    fill_grid_dcm(run, model->cad, 4);
    run.periodicity = owned<periodic_mesh_classes>::make();
    periodic_mesh_classes &classes = *run.periodicity;
    // The tables need their room before anything is set in them. Unlike the status calls, hash_set
    // tells success by a value above zero.
    ASSERT_EQ(hash_resize(classes.edge_class_of, 5, 5), 0);
    ASSERT_EQ(hash_resize(classes.face_class_of, 5, 5), 0);
    for (const int curve : {1, 3})
        ASSERT_GT(hash_set(classes.edge_class_of, curve, 1), 0);
    for (const int face : {3, 5})
        ASSERT_GT(hash_set(classes.face_class_of, face, 1), 0);
    // Each use of curve 3 is turned, in whichever face it occurs, so that the faces still agree
    // with each other about its direction.
    for (dcm_face &face : run.faces)
        for (dcm_edge &edge : face.edges)
            if (edge.id == 3)
                edge.direction = -edge.direction; // against the direction of its class
    smesh mesh;
    mesh.context = context;
    ASSERT_EQ(smesh_build(run, mesh), 0);
    std::map<int, std::vector<vec3>> middles;
    for (const smesh_edge &edge : mesh.edges)
        if (edge.periodic_id)
            middles[edge.periodic_id].push_back(
                0.5 * (mesh.vertex(edge.vertices[0]).xyz + mesh.vertex(edge.vertices[1]).xyz));
    // Four segments on each of two curves make four ids, each with two middles. Pairing from the
    // wrong end would put the middle at 0.125 with the one at 0.875, which the comparison of x
    // would find.
    ASSERT_EQ(middles.size(), 4u);
    for (const auto &[id, points] : middles) {
        ASSERT_EQ(points.size(), 2u);
        EXPECT_NEAR(points[0].x, points[1].x, 1e-12) << id;
    }
    int periodic_elements = 0;
    for (const smesh_element &element : mesh.elements)
        periodic_elements += element.periodic_id != 0;
    // Two periodic faces of 4 by 4 cells, each cell cut into two triangles.
    EXPECT_EQ(periodic_elements, 2 * 32);
    ASSERT_EQ(smesh_prepare(mesh), 0);
    // An id leads to the element itself and its image, so to two. Elements without an id must not
    // be listed at all.
    for (int i = 1; i <= mesh.elements.count; i++)
        EXPECT_EQ(
            multimap_count(mesh.element_images, multimap_key_id(mesh.element_images, mesh.element(i).periodic_id)),
            mesh.element(i).periodic_id ? 2 : 0);
}

TEST_F(assembled, the_face_meshes_can_be_written_to_a_file)
{
    const cad_model_ptr model = model_sphere(context);
    veldra_process process;
    process.context = context;
    dcm run;
    // The context for writing comes through the process, so the run must point to it.
    run.run = &process;
    fill_grid_dcm(run, model->cad, 4, true);
    const std::string name = testing::TempDir() + "face_meshes";
    // The pass gets the name without its ending and adds .mesh itself; reading and removing have
    // to spell it out.
    ASSERT_EQ(pass_write_face_meshes(run, name.c_str()), 0);
    orvel_mesh *read = orvel_mesh_new_in_memory(context);
    ASSERT_EQ(orvel_mesh_read_mesh(read, (name + ".mesh").c_str()), 0);
    int32_t triangles = 0, quadrangles = 0, edges = 0;
    orvel_mesh_get_triangle_count(read, &triangles);
    orvel_mesh_get_quadrangle_count(read, &quadrangles);
    orvel_mesh_get_edge_count(read, &edges);
    // Of the 4 by 4 cells, the four at each pole have a side that shrinks to a point and become
    // triangles. The two rows between stay quadrangles.
    EXPECT_EQ(triangles, 8); // around the poles
    EXPECT_EQ(quadrangles, 8);
    EXPECT_EQ(edges, 12);
    std::remove((name + ".mesh").c_str());
}

TEST_F(assembled, running_out_of_memory_leaves_nothing_behind)
{
    const cad_model_ptr model = model_cylinder(context);
    dcm run;
    fill_grid_dcm(run, model->cad, 2);
    // The model and the run are made outside, so only the three steps below meet failing
    // allocations and each attempt starts from the same input. The mesh is local to the attempt,
    // so a half built one is destroyed on the way out.
    every_allocation_fails_in_turn([&] {
        smesh mesh;
        mesh.context = context;
        TRY(smesh_build(run, mesh));
        TRY(smesh_setup(mesh, true));
        return smesh_prepare(mesh);
    });
}
