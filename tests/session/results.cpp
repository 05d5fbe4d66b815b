// What a session answers about its mesh: places on the CAD, sizes, intersections.
#include "session/session.h"
#include "support/smesh_model.h"

#include <gtest/gtest.h>

namespace
{

// A session whose compute call has ended with a grid on every face.
struct results {
    // Declared before the model because members are initialised in this order and the constructor
    // makes the model in this context.
    orvel_context *context = orvel_context_new();
    cad_model_ptr model;
    owned<veldra_session> session = owned<veldra_session>::make();

    // The shape is passed as a function so that the context exists before the model is built. The
    // two switches choose quadrangles instead of triangles and a metric instead of plain sizes.
    explicit results(cad_model_ptr (*make)(orvel_context *, const model_options &), bool quadrangles = false,
                     bool anisotropic = false)
        : model(make(context, {}))
    {
        session->context = context;
        session->used.cad = model->cad;
        // Ownership goes to the session as a plain pointer, so the destructor has to drop the run
        // explicitly.
        session->run = owned<veldra_process>::make().release();
        session->run->context = context;
        session->run->model = owned<dcm>::make();
        session->run->model->run = session->run;
        fill_grid_dcm(*session->run->model, model->cad, 6, quadrangles);
        // The flag is set before the results are made, together with the metrics filled in below;
        // without it the sizes would be read as isotropic.
        session->run->params.flags = anisotropic ? params_anisotropic : 0;
        if (anisotropic)
            for (aniso_metric &size : session->run->model->boundary_sizes)
                size = {.direction1 = {0, 1, 0}, .direction2 = {1, 0, 0}, .sizes = {0.5f, 2, 4}, .weight = 1};
        session->settled.updatable_meshing_mode = 1; // the run keeps its model for the next result
        // An EXPECT because a constructor can't use the ASSERT macros, which return from the
        // function. After a failure here the test still goes on.
        EXPECT_EQ(smesh_generate_output(session.get()), 0);
    }
    ~results()
    {
        // Size maps handed out by the session are deleted here, so a test never deletes one
        // itself.
        for (orvel_sizemap *map : session->result_sizemaps)
            orvel_sizemap_delete(map);
        // The order matters: the run is dropped while its session exists, the session goes before
        // the CAD it refers to, and the context goes last because the others were made in it.
        veldra_session_drop_run(session.get());
        session.reset();
        model.reset();
        orvel_context_delete(context);
    }

    // Lets a test pass the fixture straight to the query functions.
    operator veldra_session *() const { return session.get(); }
    int vertex_count() const { return session->surface->output.vertex_count; }
    // Vertices are numbered from 1, as in the output mesh, and not by their internal numbers in
    // the surface mesh.
    vec3 vertex(int32_t i) const
    {
        vec3 xyz;
        orvel_mesh_get_vertex_coordinates(session->output_mesh, i, xyz.data());
        return xyz;
    }
    // The uid is used as the position of the face in the CAD, so this works only for models whose
    // faces carry their position as uid. Only the point is wanted, so the derivatives are passed
    // as null.
    vec3 on_face(uint32_t uid, const vec2 &uv) const
    {
        orvel_cad_face *face = nullptr;
        vec3 xyz;
        orvel_cad_get_face(model->cad, static_cast<int32_t>(uid), &face);
        orvel_cad_face_surface(face, uv.data(), xyz.data(), nullptr, nullptr, nullptr, nullptr, nullptr);
        return xyz;
    }
    static vec3 on_edge(orvel_cad_edge *edge, double t)
    {
        vec3 xyz;
        orvel_cad_edge_curve3d(edge, t, xyz.data());
        return xyz;
    }
};

// A chord that spans an angle a lies up to 1 - cos(a / 2) inside the circle. For one degree that
// is about 3.8e-5, which this bound still admits.
constexpr double sagitta = 1e-4; // of the chords of a sampled circle of radius 1, with some room
// For places on exact geometry, where only floating-point error separates the two points.
constexpr double rounding = 1e-9;

} // namespace

TEST(results, tell_the_faces_under_every_vertex)
{
    for (const auto make : {model_box, model_sphere, model_cylinder}) {
        const results of(make);
        for (int32_t v = 1; v <= of.vertex_count(); v++) {
            uint32_t count = 0, uid = 0, exact = 9;
            ASSERT_EQ(orvel_veldra_get_vertex_location_on_face_count(of, v, &count), 0);
            // The meshes here consist of faces only, so a vertex without one is an error, and the
            // loop below would otherwise check nothing.
            ASSERT_GE(count, 1u) << v;
            vec2 uv;
            for (int32_t i = 1; i <= static_cast<int32_t>(count); i++) {
                ASSERT_EQ(orvel_veldra_get_vertex_location_on_face(of, v, i, &uid, uv.data(), &exact), 0);
                // The place is checked by evaluating the CAD at the returned parameters, so a
                // wrong uid shows up just like a wrong uv.
                EXPECT_LT(length(of.on_face(uid, uv) - of.vertex(v)), sagitta);
            }
            // Positions run from 1 to count; the one after the last and 0 must both be refused.
            const auto beyond = static_cast<int32_t>(count) + 1;
            EXPECT_EQ(orvel_veldra_get_vertex_location_on_face(of, v, beyond, &uid, uv.data(), &exact), -1);
            EXPECT_EQ(orvel_veldra_get_vertex_location_on_face(of, v, 0, &uid, uv.data(), &exact), -1);
        }
    }
}

TEST(results, tell_the_corners_and_edges_of_a_box)
{
    const results of(model_box);
    orvel_cad_face *face = nullptr;
    orvel_cad_edge *edge = nullptr;
    int32_t first = 0, last = 0;
    double start = 0, end = 0;
    orvel_cad_get_face(of.model->cad, 1, &face);
    orvel_cad_face_get_edge(face, 1, &edge);
    orvel_cad_edge_get_extremities(edge, &first, &last);
    orvel_cad_edge_get_range(edge, &start, &end);
    // The new vertex takes the number that the edge already uses for its first end and is put at
    // the point where the edge starts, which ties it to that corner.
    orvel_cad_vertex *corner = orvel_cad_vertex_new(of.model->cad, first, results::on_edge(edge, start).data());
    orvel_cad_vertex_set_uid(corner, 77);
    // The results made by the fixture don't know the vertex yet, so they are generated again.
    ASSERT_EQ(smesh_generate_output(of), 0); // with the vertex that the CAD has now

    int corners = 0, on_edges = 0;
    for (int32_t v = 1; v <= of.vertex_count(); v++) {
        uint32_t count = 0, uid = 0, exact = 0;
        ASSERT_EQ(orvel_veldra_get_vertex_location_on_vertex_count(of, v, &count), 0);
        // Adds one per mesh vertex that lies on a CAD vertex, however many places it has.
        corners += count > 0;
        if (count > 0) {
            EXPECT_EQ(orvel_veldra_get_vertex_location_on_vertex(of, v, 1, &uid, &exact), 0);
            EXPECT_EQ(uid, 77u);
            EXPECT_LT(length(of.vertex(v) - results::on_edge(edge, start)), rounding);
        }
        ASSERT_EQ(orvel_veldra_get_vertex_location_on_edge_count(of, v, &count), 0);
        on_edges += count > 0;
        double t = 0;
        // Asking for the first place succeeds exactly when the count is not zero, so both outcomes
        // are checked in one line.
        EXPECT_EQ(orvel_veldra_get_vertex_location_on_edge(of, v, 1, &uid, &t, &exact), count > 0 ? 0 : -1);
        ASSERT_EQ(orvel_veldra_get_vertex_location_on_wire_count(of, v, &count), 0);
        EXPECT_EQ(count, 0u);
    }
    // The box has eight corners, but only the one created above is a vertex of the CAD.
    EXPECT_EQ(corners, 1);
    // With six cells a side, each of the 12 edges has 5 inner points, and the 8 corners lie on
    // edges too: 68 in all.
    EXPECT_EQ(on_edges, 8 + 12 * 5);
}

TEST(results, tell_the_face_under_every_element)
{
    for (const bool quadrangles : {false, true}) {
        const results of(model_cylinder, quadrangles);
        int32_t elements = 0;
        orvel_mesh *mesh = of.session->output_mesh;
        ASSERT_EQ(quadrangles ? orvel_mesh_get_quadrangle_count(mesh, &elements)
                              : orvel_mesh_get_triangle_count(mesh, &elements),
                  0);
        ASSERT_GT(elements, 0);
        uint32_t found = 0, uid = 0;
        // Room for a quadrangle; triangles leave the last entry unused.
        vec2 uv[4];
        for (int32_t e = 1; e <= elements; e++) {
            int32_t corners[4];
            if (quadrangles) {
                orvel_mesh_get_quadrangle_vertices(mesh, e, corners);
                ASSERT_EQ(orvel_veldra_get_quadrilateral_location_on_face(of, e, &found, &uid, uv[0].data(),
                                                                          uv[1].data(), uv[2].data(), uv[3].data()),
                          0);
            } else {
                orvel_mesh_get_triangle_vertices(mesh, e, corners);
                ASSERT_EQ(orvel_veldra_get_triangle_location_on_face(of, e, &found, &uid, uv[0].data(), uv[1].data(),
                                                                     uv[2].data()),
                          0);
            }
            ASSERT_EQ(found, 1u);
            // The parameters must come in the order of the element's corners: uv[k] is compared
            // with corner k, so a rotated answer fails.
            for (int k = 0; k < (quadrangles ? 4 : 3); k++)
                EXPECT_LT(length(of.on_face(uid, uv[k]) - of.vertex(corners[k])), sagitta);
        }
        // Set to a value that no answer gives, so the 0 below proves that the call wrote it.
        found = 9;
        // A number past the last element is no error here: the call returns 0 and reports nothing
        // found, whereas the vertex queries return -1.
        EXPECT_EQ(orvel_veldra_get_triangle_location_on_face(of, elements + 1, &found, &uid, uv[0].data(), uv[1].data(),
                                                             uv[2].data()),
                  0);
        EXPECT_EQ(found, 0u);
    }
}

TEST(results, tell_the_curve_under_every_edge)
{
    const results of(model_box);
    int32_t edges = 0;
    orvel_mesh_get_edge_count(of.session->output_mesh, &edges);
    // Twelve edges of six segments each. A curve shared by two faces is counted once in the mesh
    // but has two places, one for each face.
    ASSERT_EQ(edges, 12 * 6);
    for (int32_t e = 1; e <= edges; e++) {
        uint32_t count = 0, uid = 0, inside = 0, found = 0;
        ASSERT_EQ(orvel_veldra_get_edge_location_on_edge_count(of, e, &count), 0);
        ASSERT_EQ(count, 2u); // the curve is an edge of two faces
        int32_t ends[2];
        orvel_mesh_get_edge_vertices(of.session->output_mesh, e, ends);
        for (int32_t i = 1; i <= 2; i++) {
            orvel_cad_edge *original = nullptr, *meshed = nullptr;
            double t[2];
            ASSERT_EQ(orvel_veldra_get_edge_location_on_edge_extended(of, e, i, &uid, &original, &meshed, &inside,
                                                                      &found, &t[0], &t[1]),
                      0);
            EXPECT_EQ(original, meshed); // this CAD is the caller's own
            // t[0] belongs to the first end of the mesh edge and t[1] to the second, whichever way
            // the curve runs.
            for (int k = 0; k < 2; k++)
                EXPECT_LT(length(of.on_edge(original, t[k]) - of.vertex(ends[k])), rounding);
        }
    }
}

TEST(results, admit_what_post_processing_changed)
{
    const results of(model_box);
    smesh &mesh = *of.session->surface;
    // The loop below advances this before each query and stops at the first vertex that lies on an
    // edge, so afterwards it holds the number of that vertex.
    int32_t on_edge = 0;
    for (uint32_t count = 0; count == 0;)
        ASSERT_EQ(orvel_veldra_get_vertex_location_on_edge_count(of, ++on_edge, &count), 0);
    // The output numbers are translated to the internal ones, since the flags belong to the
    // surface mesh.
    mesh.vertex(mesh.output.vertices[on_edge]).flags |= smesh_vertex_moved;
    uint32_t uid = 0, exact = 0, found = 9;
    double t = 9;
    ASSERT_EQ(orvel_veldra_get_vertex_location_on_edge(of, on_edge, 1, &uid, &t, &exact), 0);
    EXPECT_EQ(exact, 2u);
    // The 9 from above must have been replaced: a moved vertex still has its edge, but its
    // parameter is given as 0 and exact as 2.
    EXPECT_EQ(t, 0);

    // The element now claims one more support from the setup than before, so its place can no
    // longer be told.
    mesh.element(mesh.output.triangles[5]).setup_support_count++;
    double uv[2] = {9, 9};
    ASSERT_EQ(orvel_veldra_get_triangle_location_on_face(of, 5, &found, &uid, uv, uv, uv), 0);
    EXPECT_EQ(found, 0u);
    // When nothing is found the parameters are left alone, so a caller has to look at found before
    // using them.
    EXPECT_EQ(uv[0], 9);

    // The list holds internal element numbers, and the query has to turn this one back into 7, the
    // number in the output mesh.
    ASSERT_EQ(mesh.intersecting_elements.append(mesh.output.triangles[7]), 0);
    uint32_t count = 0, triangle = 0;
    ASSERT_EQ(orvel_veldra_get_intersecting_face_count(of, &count), 0);
    ASSERT_EQ(orvel_veldra_get_intersecting_face(of, 1, &triangle), 0);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(triangle, 7u);
    EXPECT_EQ(orvel_veldra_get_intersecting_face(of, 2, &triangle), -1);
}

// Faces made from a mesh answer by the caller's own numbers.
TEST(results, translate_places_on_meshes_of_the_caller)
{
    const results of(model_box);
    orvel_cad_face *face = nullptr;
    orvel_cad_get_face(of.model->cad, 1, &face);
    // The face is marked after the mesh was made, so the answers below depend on the CAD as it is
    // at the time of the query.
    orvel_cad_face_set_from_tesselation(face, 1);
    int discrete = 0;
    for (int32_t v = 1; v <= of.vertex_count(); v++) {
        uint32_t count = 0, uid = 0, first = 0, second = 0;
        ASSERT_EQ(orvel_veldra_get_vertex_location_on_discrete_face_count(of, v, &count), 0);
        if (count == 0)
            continue;
        discrete++;
        // Without translator data the query is refused. From the second vertex on the function is
        // already set, so this also shows that the function alone is not enough.
        of.session->translators_data = nullptr;
        EXPECT_EQ(orvel_veldra_get_vertex_location_on_discrete_face(of, v, 1, &uid, &first, &second), -1);
        // The translator ignores its data, so a pointer to something that exists is enough.
        of.session->translators_data = &discrete;
        // The translator receives the uid of the face and changes it in place: 1 becomes 101, and
        // the caller must get that number.
        of.session->translate_face = [](orvel_cad_face *, const double *, uint32_t *id, int *a, int *b, void *) {
            *id += 100;
            *a = 5;
            *b = 0;
            return 0;
        };
        EXPECT_EQ(orvel_veldra_get_vertex_location_on_discrete_face(of, v, 1, &uid, &first, &second), 0);
        EXPECT_EQ(uid, 101u);
        EXPECT_EQ(first, 5u);
    }
    // Six cells a side make 7 points a side, and those on the border belong to the face as well.
    EXPECT_EQ(discrete, 7 * 7);
}

TEST(results, give_the_sizes_back)
{
    const results of(model_box);
    smesh &mesh = *of.session->surface;
    // Sizes are stored from 0 while vertices count from 1, hence the subtraction after translating
    // the output number.
    mesh.sizes[mesh.output.vertices[3] - 1].size() = 2;
    double size = 0, metric[6];
    EXPECT_EQ(orvel_veldra_get_vertex_size_iso(of, 3, &size), 0);
    EXPECT_EQ(size, 2);
    EXPECT_EQ(orvel_veldra_get_vertex_size_aniso(of, 3, metric), 0);
    // A size h is written as a metric with 1 / h² on the diagonal, so 2 gives 0.25. The order is
    // xx, xy, yy, xz, yz, zz, which puts the diagonal at positions 0, 2 and 5.
    EXPECT_EQ(std::vector<double>(metric, metric + 6), (std::vector<double>{0.25, 0, 0.25, 0, 0, 0.25}));
    EXPECT_EQ(orvel_veldra_get_vertex_size_iso(of, 0, &size), -1);
    EXPECT_EQ(orvel_veldra_get_vertex_size_iso(of, of.vertex_count() + 1, &size), -1);

    // Each request must give a map that lasts as long as the session's results, so a second
    // request may not invalidate the first.
    orvel_sizemap *first = nullptr, *second = nullptr;
    ASSERT_EQ(orvel_veldra_get_sizemap(of, &first), 0);
    ASSERT_EQ(orvel_veldra_get_sizemap(of, &second), 0);
    EXPECT_EQ(orvel_sizemap_iso_mesh_vertex_get_size(first, 3, &size), 0); // the first one is still there
    EXPECT_EQ(size, 2);
}

TEST(results, give_metrics_back)
{
    const results of(model_box, false, true);
    double size = 0, metric[6];
    EXPECT_EQ(orvel_veldra_get_vertex_size_iso(of, 1, &size), 0);
    // Asked for a single size, a vertex with the metric sizes 0.5, 2 and 4 answers with the
    // smallest.
    EXPECT_EQ(size, 0.5);
    orvel_sizemap *map = nullptr;
    ASSERT_EQ(orvel_veldra_get_sizemap(of, &map), 0);
    ASSERT_EQ(orvel_sizemap_aniso_mesh_vertex_get_metric(map, 1, metric), 0);
    // Size 0.5 lies along y and 2 along x, which leaves 4 for z. So yy is 1 / 0.25 = 4, xx is 1 /
    // 4 = 0.25 and zz is 1 / 16 = 0.0625.
    const double expected[6] = {0.25, 0, 4, 0, 0, 0.0625}; // xx, xy, yy, xz, yz, zz
    for (int k = 0; k < 6; k++)
        EXPECT_NEAR(metric[k], expected[k], 1e-6);
}

TEST(results, are_refused_without_a_mesh)
{
    orvel_context *context = orvel_context_new();
    orvel_context_set_banner(context, 0);
    // No compute call follows, so the session has neither a mesh nor a surface. Each query below
    // must notice that and return -1 instead of reading them.
    orvel_veldra_session *session = orvel_veldra_session_new(context);
    uint32_t count = 0;
    double size = 0;
    orvel_sizemap *map = nullptr;
    EXPECT_EQ(orvel_veldra_get_vertex_location_on_face_count(session, 1, &count), -1);
    EXPECT_EQ(orvel_veldra_get_intersecting_edge_count(session, &count), -1);
    EXPECT_EQ(orvel_veldra_get_vertex_size_iso(session, 1, &size), -1);
    EXPECT_EQ(orvel_veldra_get_sizemap(session, &map), -1);
    orvel_context_delete(context);
}
