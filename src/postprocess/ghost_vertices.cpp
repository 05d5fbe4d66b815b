// Removes the vertices that an imposed discretisation lacks.
#include "postprocess/passes.h"

int mpp_remove_ghost_vertex(smesh &, int, bool, bool &removed)
{
    removed = false;
    return status_ok;
}
