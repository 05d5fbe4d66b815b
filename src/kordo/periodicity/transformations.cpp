#include "kordo/periodicity/periodicity.h"

int kordo_point_map_apply(const kordo_point_map &, const vec3 &, vec3 &)
{
    return 0;
}
