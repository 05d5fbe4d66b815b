/* Meshes the surface of a mesh file anew: remesh IN.mesh OUT.mesh SIZE */
#include "orvel_veldra.h"

#include <stdio.h>

static int say(orvel_message *message, void *data)
{
    const char *text = "";
    (void)data;
    orvel_message_get_text(message, &text);
    fputs(text, stderr);
    return 0;
}

int main(int argc, char **argv)
{
    if (argc != 4) {
        fprintf(stderr, "usage: remesh IN.mesh OUT.mesh SIZE\n");
        return 2;
    }
    orvel_context *context = orvel_context_new();
    orvel_context_set_message_callback(context, say, NULL);
    orvel_context_set_banner(context, 0);
    orvel_mesh *given = orvel_mesh_new_in_memory(context);
    orvel_veldra_session *session = orvel_veldra_session_new(context);
    orvel_veldra_set_param(session, "physical_size_mode", "global");

    orvel_mesh *mesh = NULL;
    int done = 0;
    if (orvel_mesh_read_mesh(given, argv[1]) != 0) {
        fprintf(stderr, "Cannot read %s\n", argv[1]);
    } else if (orvel_veldra_set_mesh(session, given) == 0 &&
               orvel_veldra_set_param(session, "global_physical_size", argv[3]) == 0 &&
               orvel_veldra_compute_mesh(session) >= 0 && orvel_veldra_get_mesh(session, &mesh) == 0) {
        done = orvel_mesh_write_mesh(mesh, argv[2]) == 0;
        if (!done)
            fprintf(stderr, "Cannot write %s\n", argv[2]);
    }

    orvel_veldra_session_delete(session);
    orvel_context_delete(context); /* with the meshes */
    return done ? 0 : 1;
}
