// Faces that close on themselves: the two sides of a seam stay apart.
#include "facemesh/in_space/seams.h"

#include "front_face.h"

// A cylinder of circumference 2 pi cut along u = 0, with `around` sizes around and 8 along. The vertices of the seam
// have the same reference on both sides.
static void mesh_cylinder(double around, owned<mesh2d> &mesh, test_face &face)
{
    const double size = 2 * M_PI / around;
    const int n = static_cast<int>(around + 0.5), m = 8;
    face.surface = revolved_surface<cylinder_profile>;
    face.size = [size](const vec2 &) { return size; };
    face.loops = {rectangle({0, 0}, {2 * M_PI, m * size}, n, m, n, m)};
    ASSERT_EQ(start_face(face, mesh), 0);
    const int sides[4] = {n, m, n, m};
    for (int side = 0, p = 5; side < 4; side++)
        for (int i = 0; i < sides[side]; i++, p++) {
            mesh->edges[p - 4].reference = side + 1;
            mesh->points[p].reference = p;
        }
    for (int i = 0; i <= m; i++) { // from the bottom up
        const int right = 5 + n + i, left = i == 0 ? 5 : 5 + 2 * n + 2 * m - i;
        mesh->points[left].reference = mesh->points[right].reference;
    }
    mesh->has_periodicity = 1;
    ASSERT_EQ(mesh2d_generate_frontal(*mesh), 0);
    ASSERT_EQ(check_mesh2d(*mesh), "");
}

TEST(seams, three_elements_around_a_thin_cylinder)
{
    for (double around : {2.5, 2.9, 4.0, 8.0}) {
        SCOPED_TRACE(around);
        test_face face;
        owned<mesh2d> mesh;
        mesh_cylinder(around, mesh, face);
        EXPECT_EQ((mesh->flags & mesh2d_seams_treated) != 0, around < 3);
        EXPECT_EQ(measure_face(*mesh).euler(), 1);
        int joined = 0;
        for (const measured_edge &e : measure_edges(*mesh))
            joined += mesh->points[e.a].reference != 0 && mesh->points[e.a].reference == mesh->points[e.b].reference;
        EXPECT_EQ(joined, 0);

        // Every inner seam vertex whose gap was small starts a chain of three constrained edges.
        int chains = 0;
        for (int e = 1; e <= mesh->edges.count(); e++)
            chains += mesh->edges[e].kind == mesh2d_kind_internal && (mesh->edges[e].flags & mesh2d_edge_recovered);
        EXPECT_EQ(chains, around < 3 ? 3 * 7 : 0);
    }
}
