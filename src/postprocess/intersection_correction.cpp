// Finds elements that cross each other, and repairs or reports them.

#include "postprocess/element_grid.h"
#include "postprocess/intersection_repair.h"
#include "postprocess/passes.h"
#include "sizing/process.h"

constexpr int intersections_message = 8100;

// ---- Messages ----

static void report_what_is_left(const smesh &mesh, int first_count)
{
    smesh_report_counter(mesh, "intersection_tested.count", mesh.tested_intersections);
    smesh_report_counter(mesh, "intersection_first.count", first_count);
    smesh_report_counter(mesh, "intersection.count", mesh.intersection_count);
    const int count = mesh.intersecting_elements.count + mesh.intersecting_edges.count;
    if (count > 0)
        smesh_message(mesh, intersections_message, {&count, 1},
                      "Warning : %ld intersection(s) may be still present in the resulting mesh\n", count);
}

static int correct(smesh &mesh)
{
    mesh.intersection_count = 0;
    bool interrupted = mpp_is_interrupted(mesh);
    if (interrupted)
        return status_ok;
    TRY(mpp_list_intersections(mesh, 0, interrupted));
    if (!interrupted)
        report_what_is_left(mesh, mesh.intersection_count);
    return status_ok;
}

int mpp_correct_intersections(smesh &mesh)
{
    if (!mesh.element_grid)
        return status_error;
    const int status = correct(mesh);
    mesh.element_grid.reset();
    return status;
}
