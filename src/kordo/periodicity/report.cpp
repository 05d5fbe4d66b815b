#include "kordo/periodicity/periodicity.h"

void kordo_periodicity_report(const kordo_model &) {}

int kordo_periodicity_write_back(kordo_model &, orvel_cad *)
{
    return 0;
}
