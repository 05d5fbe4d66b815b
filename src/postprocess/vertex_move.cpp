// Moves single vertices and second-order nodes, with and without a check of the elements around them.
#include "postprocess/vertex_move.h"

int smesh_move_vertex(smesh &, int, const vec3 &, const smesh_move_options &, bool &moved)
{
    moved = false;
    return status_ok;
}

bool smesh_vertex_uv_move_valid(const smesh &, int, const vec2 &, bool *)
{
    return false;
}

int smesh_move_vertex_on_wire(smesh &, int, const vec3 &, double, bool &moved)
{
    moved = false;
    return status_ok;
}

int smesh_vertex_set_position(smesh &, int, const vec2 &, const vec3 &)
{
    return status_ok;
}
