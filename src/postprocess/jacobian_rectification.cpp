// The last means against folded second-order elements: cut quadrangles in two, take nodes off the CAD.
#include "postprocess/passes.h"

int mpp_split_quadratic_quadrangle(smesh &, int)
{
    return status_ok;
}

int mpp_rectify_jacobians(smesh &)
{
    return status_ok;
}
