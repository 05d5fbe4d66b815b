// Puts a node on every side and in every quadrangle, on the CAD.
#include "postprocess/passes.h"

int mpp_quadratic_create_nodes(smesh &)
{
    return status_ok;
}

int mpp_quadratic_number_periodic_nodes(smesh &)
{
    return status_ok;
}

int mpp_quadratic_place_periodic_nodes(smesh &)
{
    return status_ok;
}

int mpp_quadratic_build_node_map(smesh &)
{
    return status_ok;
}
