/* A round plate with a hole and a disc in it, whose mesh gets its sizes in four ways at once. */
#include "orvel_veldra.h"

#include <math.h>
#include <stdio.h>
#include <string.h>

/* The plane z = 0, with u and v as x and y. */
static int plane(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                 double dvv[3], void *data)
{
    const double values[6][3] = {{uv[0], uv[1], 0}, {1, 0, 0}, {0, 1, 0}};
    double *const wanted[6] = {xyz, du, dv, duu, duv, dvv};
    (void)data;
    for (int i = 0; i < 6; i++)
        if (wanted[i])
            memcpy(wanted[i], values[i], sizeof values[i]);
    return 0;
}

/* An edge in that plane, given as points. */
static void add_circle(orvel_cad_face *face, int32_t id, double x, double radius)
{
    double uv[201][2], xyz[201][3];
    for (int i = 0; i <= 200; i++) {
        const double angle = i % 200 * 3.141592653589793 / 100;
        uv[i][0] = x + radius * cos(angle);
        uv[i][1] = radius * sin(angle);
        plane(uv[i], xyz[i], NULL, NULL, NULL, NULL, NULL, NULL);
    }
    orvel_cad_edge_new_newton1(face, id, 201, uv[0], xyz[0]);
}

/* Where several sizes are given the smallest one counts; 0 asks for nothing. */
static int size_of_tag(int32_t tag, double *size, void *data)
{
    (void)data;
    *size = tag == 2 ? 0.2 : 0;
    return 0;
}

static int size_at_place(const double *xyz, double *size, void *data)
{
    (void)data;
    *size = 0.1 + 0.2 * hypot(xyz[0], xyz[1] - 2.5);
    return 0;
}

static int points_on_edge(int32_t id, int32_t *count, void *data)
{
    (void)data;
    *count = id == 3 ? 40 : 0;
    return 0;
}

static int layers_at_edge(int32_t id, int32_t *count, double *length, double *height, double *growth, void *data)
{
    (void)data;
    (void)length; /* the points on the edge tell it */
    *count = id == 3 ? 4 : 0;
    *height = 0.05; /* of the first layer */
    *growth = 1.5;
    return 0;
}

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
    orvel_cad *cad = orvel_cad_new(context);
    orvel_cad_face *plate = orvel_cad_face_new(cad, 1, plane, NULL), *disc = orvel_cad_face_new(cad, 2, plane, NULL);
    orvel_cad_face_set_tag(plate, 1);
    orvel_cad_face_set_tag(disc, 2);
    add_circle(plate, 1, 0, 5);
    add_circle(plate, 2, 2, 1);
    add_circle(disc, 2, 2, 1);
    add_circle(plate, 3, -2, 1);

    orvel_veldra_session *session = orvel_veldra_session_new(context);
    orvel_veldra_set_cad(session, cad);
    orvel_veldra_set_param(session, "physical_size_mode", "local");
    orvel_veldra_set_param(session, "structured_boundary_layers", "yes");
    orvel_veldra_set_param(session, "gradation", "1.3");
    orvel_veldra_set_param(session, "max_size", "0.6");
    orvel_veldra_set_sizemap(session, orvel_sizemap_new(cad, 7, (orvel_any_fn)size_at_place, NULL));
    orvel_veldra_set_sizemap(session, orvel_sizemap_new(cad, 10, (orvel_any_fn)points_on_edge, NULL));
    orvel_veldra_set_sizemap(session, orvel_sizemap_new(cad, 13, (orvel_any_fn)size_of_tag, NULL));
    orvel_veldra_set_sizemap(session, orvel_sizemap_new(cad, 15, (orvel_any_fn)layers_at_edge, NULL));
    orvel_mesh *mesh = NULL;
    const int done = orvel_veldra_compute_mesh(session) == 0 && orvel_veldra_get_mesh(session, &mesh) == 0 &&
                     orvel_mesh_write_mesh(mesh, "sizes.mesh") == 0;

    orvel_veldra_session_delete(session);
    orvel_cad_delete(cad);
    orvel_context_delete(context); /* with the size maps */
    return done ? 0 : 1;
}
