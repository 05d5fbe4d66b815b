#include "kordo/periodicity/classes.h"

int kordo_face_class_add_pair(kordo_model &, int, int, const kordo_point_map &)
{
    return 0;
}

int kordo_edge_class_add_pair(kordo_model &, int, int, int, int, const kordo_point_map &, int, bool)
{
    return 0;
}

int kordo_edge_class_add_recovered_pairs(kordo_model &, int, const int_map &)
{
    return 0;
}

int kordo_face_class_map(const kordo_model &, int, int, kordo_point_map &)
{
    return 0;
}

kordo_face *kordo_periodicity_face_by_id(const kordo_model &, int)
{
    return {};
}
