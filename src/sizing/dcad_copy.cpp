#include "sizing/dcad_copy.h"

#include "foundation/vec.h"
#include "sizing/cad_properties.h"

constexpr int properties[] = {dcad_required, dcad_first_is_inside, dcad_last_is_inside};

int dcad_copy_edge(orvel_dcad *from, orvel_cad_edge *edge, orvel_dcad *to, orvel_cad_edge *copy)
{
    orvel_dcad_edge_discretization *given = nullptr, *made = nullptr;
    int32_t count = 0;
    if (!from)
        return status_ok;
    TRY(orvel_dcad_query_edge_discretization(from, edge, &given));
    if (!given)
        return status_ok;
    TRY(orvel_dcad_get_edge_discretization(to, copy, &made));
    TRY(orvel_dcad_edge_discretization_get_vertex_count(given, &count));
    TRY(orvel_dcad_edge_discretization_set_vertex_count(made, count));
    for (int32_t i = 1; i <= count; i++) {
        double t = 0;
        vec2 uv;
        vec3 xyz;
        int32_t tag = 0;
        TRY(orvel_dcad_edge_discretization_get_vertex_coordinates(given, i, &t, uv.data(), xyz.data()));
        TRY(orvel_dcad_edge_discretization_set_vertex_coordinates(made, i, t, uv.data(), xyz.data()));
        TRY(orvel_dcad_edge_discretization_get_vertex_tag(given, i, &tag));
        TRY(orvel_dcad_edge_discretization_set_vertex_tag(made, i, tag));
    }
    for (const int property : properties) {
        int32_t present = 0;
        TRY(orvel_dcad_edge_discretization_query_property(given, property, &present));
        if (present)
            TRY(orvel_dcad_edge_discretization_set_property(made, property));
    }
    return status_ok;
}

int dcad_copy_wire(orvel_dcad *from, orvel_cad_wire *wire, orvel_dcad *to, orvel_cad_wire *copy)
{
    orvel_dcad_wire_discretization *given = nullptr, *made = nullptr;
    int32_t count = 0;
    if (!from)
        return status_ok;
    TRY(orvel_dcad_query_wire_discretization(from, wire, &given));
    if (!given)
        return status_ok;
    TRY(orvel_dcad_get_wire_discretization(to, copy, &made));
    TRY(orvel_dcad_wire_discretization_get_vertex_count(given, &count));
    TRY(orvel_dcad_wire_discretization_set_vertex_count(made, count));
    for (int32_t i = 1; i <= count; i++) {
        double t = 0;
        vec3 xyz;
        int32_t tag = 0;
        TRY(orvel_dcad_wire_discretization_get_vertex_coordinates(given, i, &t, xyz.data()));
        TRY(orvel_dcad_wire_discretization_set_vertex_coordinates(made, i, t, xyz.data()));
        TRY(orvel_dcad_wire_discretization_get_vertex_tag(given, i, &tag));
        TRY(orvel_dcad_wire_discretization_set_vertex_tag(made, i, tag));
    }
    for (const int property : properties) {
        int32_t present = 0;
        TRY(orvel_dcad_wire_discretization_query_property(given, property, &present));
        if (present)
            TRY(orvel_dcad_wire_discretization_set_property(made, property));
    }
    return status_ok;
}
