// Element types of the core library: of elements with nodes beside their corners, and of what describes subdomains.
#pragma once

#include "orvel_core.h"

constexpr int32_t element_triangle = 2000;
constexpr int32_t element_quadrangle = 3000;
constexpr int32_t element_edge_quadratic = 1001;
constexpr int32_t element_triangle_quadratic = 2003;
constexpr int32_t element_quadrangle_quadratic = 3005;

constexpr bool element_is_triangle(int32_t type)
{
    return type == element_triangle || type == element_triangle_quadratic;
}

constexpr bool element_is_quadrangle(int32_t type)
{
    return type == element_quadrangle || type == element_quadrangle_quadratic;
}
