#include "kordo/periodicity/periodicity.h"

int kordo_periodicity_maps_new(kordo_model &, int)
{
    return 0;
}

void kordo_periodicity_maps_delete(kordo_model &) {}
