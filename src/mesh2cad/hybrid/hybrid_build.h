// The CAD that stands for one of which some faces, edges and wires are given as meshes.
#pragma once

#include "mesh2cad/hybrid/hybrid.h"

struct hybrid_cad {
    orvel_cad *cad = nullptr;
    orvel_dcad *dcad = nullptr;
    owned<hybrid_cad_translation> translation;
    owned<mesh2cad_context> conversion; // of all meshes, gathered into one

    hybrid_cad() = default;
    hybrid_cad(const hybrid_cad &) = delete;
    ~hybrid_cad(); // deletes the CADs, unless somebody took them
};

// Builds it; `dcad` may be null. The answer refers to the given CAD.
[[nodiscard]] int hybrid_cad_build(orvel_cad *cad, orvel_dcad *dcad, const mesh2cad_settings &settings,
                                   hybrid_cad &made);

// ---- The steps of the build ----

struct hybrid_cad_copy {
    hybrid_cad_translation &hybrid;
    orvel_cad *from;
    orvel_dcad *from_dcad; // or null
    orvel_cad *to;
    orvel_dcad *to_dcad;
};

// Copies what is no mesh, and notes the largest ids of the CAD.
[[nodiscard]] int hybrid_cad_copy_geometry(const hybrid_cad_copy &copy);

// Declares on the new CAD, which is complete otherwise, what was declared periodic.
[[nodiscard]] int hybrid_cad_copy_periodicities(const hybrid_cad_copy &copy);

// Gathers the meshes of a CAD into one of the context's own; it has none when they have no vertices.
[[nodiscard]] int hybrid_cad_gather_discrete(mesh2cad_context &context, orvel_cad *cad);
