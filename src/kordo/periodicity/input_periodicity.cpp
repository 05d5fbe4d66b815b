#include "kordo/periodicity/periodicity.h"

int kordo_read_input_periodicity(kordo_model &)
{
    return 0;
}

int kordo_build_periodicity_classes(kordo_model &)
{
    return 0;
}
