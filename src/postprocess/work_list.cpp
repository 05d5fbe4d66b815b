// The lists behind passes that work in rounds.
#include "postprocess/work_list.h"

#include "postprocess/second_order/jacobian.h"
#include "run/smesh_parallel.h"

int mpp_collect_folded(const smesh &mesh, buffer<int> &elements)
{
    buffer<char> folded;
    TRY(folded.resize_for_overwrite(mesh.elements.count));
    smesh_in_parallel(mesh, mesh.elements.count, [&](int i) {
        folded[i] = is_live(mesh.elements[i]) && mesh.elements[i].flags & smesh_element_second_order &&
                    smesh_element_jacobian_invalid(mesh, i + 1);
    });
    for (int i = 0; i < folded.count; i++)
        if (folded[i])
            TRY(elements.append(i + 1));
    return status_ok;
}

int mpp_work_list_start(const smesh &mesh, mpp_work_list &list)
{
    TRY(list.marks.resize(mesh.elements.count + 1));
    return mpp_collect_folded(mesh, list.current);
}

int mpp_work_list_queue(mpp_work_list &list, int element)
{
    if (list.marks[element])
        return status_ok;
    list.marks[element] = 1;
    return list.next.append(element);
}

int mpp_work_list_queue_beside(const smesh &mesh, mpp_work_list &list, int element, int a, int b)
{
    for (const int i : multimap_items(mesh.vertex_elements, a))
        if (i != element && is_live(mesh.element(i)) && corner_of(mesh.element(i), b) >= 0)
            TRY(mpp_work_list_queue(list, i));
    return status_ok;
}

void mpp_work_list_turn(mpp_work_list &list)
{
    for (const int i : list.next)
        list.marks[i] = 0;
    list.current.swap(list.next);
    list.next.clear();
}
