/* The first program: a square plate of side 10, meshed with triangles of size 1. */
#include "orvel_veldra.h"

#include <stdio.h>

/* The plane z = 0, with u and v as x and y. */
static int plane(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                 double dvv[3], void *data)
{
    double *const out[6] = {xyz, du, dv, duu, duv, dvv};
    const double value[6][3] = {{uv[0], uv[1], 0}, {1, 0, 0}, {0, 1, 0}};
    (void)data;
    for (int i = 0; i < 6; i++)
        for (int k = 0; out[i] && k < 3; k++)
            out[i][k] = value[i][k];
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
    const double corner[5][2] = {{0, 0}, {10, 0}, {10, 10}, {0, 10}, {0, 0}};
    orvel_context *context = orvel_context_new();
    orvel_context_set_message_callback(context, say, NULL);
    orvel_context_set_banner(context, 0);
    orvel_cad *cad = orvel_cad_new(context);
    orvel_cad_face *face = orvel_cad_face_new(cad, 1, plane, NULL);
    for (int i = 0; i < 4; i++) { /* edge i + 1 runs from point i + 1 to the next one */
        const double *a = corner[i], *b = corner[i + 1];
        const double uv[4] = {a[0], a[1], b[0], b[1]}, xyz[6] = {a[0], a[1], 0, b[0], b[1], 0};
        orvel_cad_edge *edge = orvel_cad_edge_new_newton1(face, i + 1, 2, uv, xyz);
        orvel_cad_edge_set_extremities(edge, i + 1, (i + 1) % 4 + 1);
        orvel_cad_edge_set_uv_extremities(edge, i + 1, (i + 1) % 4 + 1);
    }

    orvel_veldra_session *session = orvel_veldra_session_new(context);
    orvel_veldra_set_cad(session, cad);
    orvel_veldra_set_param(session, "physical_size_mode", "global");
    orvel_veldra_set_param(session, "global_physical_size", "1");
    orvel_mesh *mesh = NULL;
    int32_t triangles = 0;
    if (orvel_veldra_compute_mesh(session) >= 0 && orvel_veldra_get_mesh(session, &mesh) == 0) {
        orvel_mesh_get_triangle_count(mesh, &triangles);
        orvel_mesh_write_mesh(mesh, "plate.mesh");
    }
    printf("%d triangles\n", triangles);
    orvel_veldra_session_delete(session);
    orvel_cad_delete(cad);
    orvel_context_delete(context);
    return triangles > 0 ? 0 : 1;
}
