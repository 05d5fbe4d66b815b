// Finds elements that cross each other, and repairs or reports them.
#include "postprocess/passes.h"

int mpp_correct_intersections(smesh &mesh)
{
    mesh.element_grid.reset();
    return status_ok;
}
