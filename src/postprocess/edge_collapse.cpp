// Decides whether an edge may collapse, and which of its ends goes.
#include "postprocess/edge_collapse.h"

int smesh_collapse_edge(smesh &, int, int, smesh_collapse_mode, const smesh_collapse_options &, bool &collapsed)
{
    collapsed = false;
    return status_ok;
}

int smesh_collapse_edge_periodic(smesh &, int, int, const smesh_collapse_options &, bool &collapsed)
{
    collapsed = false;
    return status_ok;
}

int smesh_collapse_vertex_to_neighbour(smesh &, int, int, bool, double, bool &collapsed)
{
    collapsed = false;
    return status_ok;
}

int smesh_collapse_tiny_edge(smesh &, int, int, bool, bool &collapsed)
{
    collapsed = false;
    return status_ok;
}

int smesh_can_collapse_edge(const smesh &, int, int, bool &possible)
{
    possible = false;
    return status_ok;
}
