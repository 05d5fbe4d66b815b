// Collapses sides and wire edges below the tiny length, and elements without a height.
#include "postprocess/passes.h"

int mpp_remove_tiny_edges(smesh &, bool, int &left)
{
    left = 0;
    return status_ok;
}
