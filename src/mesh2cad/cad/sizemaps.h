// The caller's sizes for the vertices of his mesh and for tags, made to speak of the faces and edges of a CAD.
#pragma once

#include "foundation/hash.h"
#include "mesh2cad/mesh2cad.h"

#include <cmath>

// What a function of the caller's gave. That it failed is told by a size that is no number.
inline double size_given(int status, double size)
{
    return status == status_ok ? size : NAN;
}

// Of several wishes the smallest counts; 0, as at first, is none.
inline void take_smallest(double answer, double &size)
{
    if (answer > 0)
        size = size > 0 ? std::min(size, answer) : answer;
    else if (std::isnan(answer) && !(size > 0))
        size = answer;
}

// The user data of a map that asks the caller's function for another id than it is asked for itself.
struct mesh2cad_sizemap_mapping {
    orvel_any_fn function = nullptr; // the caller's
    void *data = nullptr;
    int_map ids;                      // from the id on the CAD to the one that the function knows, a tag for example
    int last_own_id = INT32_MIN;      // up to this one the function knows the ids as they are
    orvel_tag_system *tags = nullptr; // own; null, or knows those behind one that stands for several bodies

    ~mesh2cad_sizemap_mapping() { orvel_tag_system_delete(tags); }

    // False for an id that the function doesn't know.
    bool find(int id, int &known) const;
};
void mesh2cad_sizemap_mapping_free(void *mapping);

// Makes a map on a CAD out of one of mesh vertices (types 4 and 8), where the CAD is that of the context, or of tags
// (13, 14, 16 and 17), which need no context. -1 for any other type; otherwise 0, -5, the core library's status, or
// what the caller's map answered for a vertex.
[[nodiscard]] int mesh2cad_translate_sizemap(const mesh2cad_context *context, orvel_sizemap *map, orvel_cad *cad,
                                             orvel_sizemap *&made);

// A map with a mapping as its user data, which it owns from then on; null when memory ran out.
[[nodiscard]] orvel_sizemap *mesh2cad_sizemap_new(orvel_cad *cad, int type, orvel_any_fn function, void *data,
                                                  orvel_delete_fn free_data);
