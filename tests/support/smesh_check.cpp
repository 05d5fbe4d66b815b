/*
 * Wraps the mesh checker for tests, with or without a baseline to compare to, and computes the
 * Euler number and the volume from the live elements alone.
 */
#include "support/smesh_check.h"

#include <cstdlib>
#include <set>

std::string check_smesh(const smesh &mesh, double tolerance)
{
    text_buffer faults;
    return smesh_check(mesh, tolerance, nullptr, faults) == status_ok ? faults.c_str() : "out of memory";
}

smesh_watch::smesh_watch(const smesh &watched) : mesh(watched)
{
    // A constructor has no status to return, so a failure ends the program.
    if (smesh_measure(mesh, before) != status_ok)
        std::abort();
}

std::string smesh_watch::check(double tolerance) const
{
    text_buffer faults;
    return smesh_check(mesh, tolerance, &before, faults) == status_ok ? faults.c_str() : "out of memory";
}

int smesh_euler(const smesh &mesh)
{
    std::set<std::pair<int, int>> sides;
    std::set<int> vertices;
    int elements = 0;
    for (const smesh_element &element : mesh.elements) {
        elements += is_live(element);
        for (int k = 0; is_live(element) && k < element.corner_count; k++) {
            const int a = element.corners[k], b = element.corners[element.next(k)];
            vertices.insert(a);
            // With the smaller number first, a side shared by two elements counts once: a cube of
            // six quadrangles gives 8 - 12 + 6 = 2.
            sides.insert({std::min(a, b), std::max(a, b)});
        }
    }
    return static_cast<int>(vertices.size()) - static_cast<int>(sides.size()) + elements;
}

double smesh_volume(const smesh &mesh)
{
    // Each element is a fan of triangles from corner 0, and each triangle adds the signed volume
    // of its tetrahedron with the origin. The place of the origin cancels out when the mesh is
    // closed.
    double volume = 0;
    for (const smesh_element &element : mesh.elements)
        for (int k = 2; is_live(element) && k < element.corner_count; k++)
            volume += dot(mesh.vertex(element.corners[0]).xyz,
                          cross(mesh.vertex(element.corners[k - 1]).xyz, mesh.vertex(element.corners[k]).xyz)) /
                      6;
    return volume;
}
