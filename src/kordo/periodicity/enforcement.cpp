#include "kordo/periodicity/periodicity.h"

int kordo_enforce_edge_periodicities(kordo_model &)
{
    return 0;
}

int kordo_enforce_face_periodicities(kordo_model &)
{
    return 0;
}
