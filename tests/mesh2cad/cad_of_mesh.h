/*
 * Takes a test's mesh through the whole conversion and owns the resulting CAD and its
 * discretization.
 */
#pragma once

#include "conversion.h"
#include "mesh2cad/cad/build.h"
#include "mesh2cad/classes/classify.h"

// A conversion up to the CAD.
struct cad_of_mesh : conversion {
    orvel_cad *cad = nullptr;
    orvel_dcad *dcad = nullptr;

    ~cad_of_mesh()
    {
        orvel_dcad_delete(dcad);
        orvel_cad_delete(cad);
    }

    // The stages depend on each other in this order, and the first failure ends the build, so cad
    // and dcad can still be null.
    template <class mesh_type> int build(const mesh_type &mesh)
    {
        TRY(import(mesh));
        TRY(mesh2cad_classify(*made));
        TRY(mesh2cad_build_cad(*made, cad, dcad));
        return mesh2cad_import_periodicity(*made, cad);
    }
    int face_count() const
    {
        int32_t count = 0;
        orvel_cad_get_face_count(cad, &count);
        return count;
    }
    int wire_count() const
    {
        int32_t count = 0;
        orvel_cad_get_wire_count(cad, &count);
        return count;
    }
    // Counts from 1; stays null if nothing is found.
    orvel_cad_face *face(int i) const
    {
        orvel_cad_face *face = nullptr;
        orvel_cad_get_face(cad, i, &face);
        return face;
    }
};
