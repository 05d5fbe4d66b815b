/* A square plate of side 10, meshed with triangles of size 1. */
#include "orvel_veldra.h"

#include <stdio.h>

static void set(double out[3], double x, double y, double z)
{
    if (!out) /* not wanted */
        return;
    out[0] = x;
    out[1] = y;
    out[2] = z;
}

/* The plane z = 0, with u and v as x and y: the point at uv, and the first and second derivatives. */
static int plane(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                 double dvv[3], void *data)
{
    (void)data;
    set(xyz, uv[0], uv[1], 0);
    set(du, 1, 0, 0);
    set(dv, 0, 1, 0);
    set(duu, 0, 0, 0);
    set(duv, 0, 0, 0);
    set(dvv, 0, 0, 0);
    return 0;
}

/* An edge of the plate in that plane, for t from 0 to 1: straight from the point at data to the next one. */
static int side(double t, double uv[2], double duv[2], double dduv[2], void *data)
{
    const double *a = (const double *)data, *b = a + 2;
    for (int i = 0; i < 2; i++) {
        if (uv)
            uv[i] = a[i] + t * (b[i] - a[i]);
        if (duv)
            duv[i] = b[i] - a[i];
        if (dduv)
            dduv[i] = 0;
    }
    return 0;
}

/* Prints what the mesher has to say about the model. */
static int say(orvel_message *message, void *data)
{
    const char *text = "";
    (void)data;
    orvel_message_get_text(message, &text);
    fputs(text, stderr);
    return 0;
}

int main(void)
{
    orvel_context *context = orvel_context_new();
    orvel_context_set_message_callback(context, say, NULL);
    orvel_context_set_banner(context, 0);

    /* The model: a face and its four edges. */
    double corners[5][2] = {{0, 0}, {10, 0}, {10, 10}, {0, 10}, {0, 0}};
    orvel_cad *cad = orvel_cad_new(context);
    orvel_cad_face *face = orvel_cad_face_new(cad, 1, plane, NULL);
    for (int i = 0; i < 4; i++)
        orvel_cad_edge_new(face, i + 1, 0, 1, side, corners[i]);

    /* The mesh. */
    orvel_veldra_session *session = orvel_veldra_session_new(context);
    orvel_veldra_set_cad(session, cad);
    orvel_veldra_set_param(session, "physical_size_mode", "global");
    orvel_veldra_set_param(session, "global_physical_size", "1");
    orvel_mesh *mesh = NULL;
    int32_t triangles = 0;
    double area = 0;
    if (orvel_veldra_compute_mesh(session) >= 0 && orvel_veldra_get_mesh(session, &mesh) == 0) {
        orvel_mesh_get_triangle_count(mesh, &triangles);
        for (int32_t i = 1; i <= triangles; i++) { /* triangles and vertices count from 1 */
            int32_t vertices[3];
            double p[3][3];
            orvel_mesh_get_triangle_vertices(mesh, i, vertices);
            for (int k = 0; k < 3; k++)
                orvel_mesh_get_vertex_coordinates(mesh, vertices[k], p[k]);
            area += ((p[1][0] - p[0][0]) * (p[2][1] - p[0][1]) - (p[1][1] - p[0][1]) * (p[2][0] - p[0][0])) / 2;
        }
        orvel_mesh_write_mesh(mesh, "plate.mesh");
    }
    printf("%d triangles with an area of %g\n", triangles, area);

    orvel_veldra_session_delete(session);
    orvel_cad_delete(cad);
    orvel_context_delete(context);
    return triangles > 0 ? 0 : 1;
}
