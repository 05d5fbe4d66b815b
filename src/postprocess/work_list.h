// Elements that a pass treats in rounds: what a change may have spoilt, or what still isn't right, comes again in the
// next round, once.
#pragma once

#include "run/smesh.h"

struct mpp_work_list {
    buffer<int> current, next;
    buffer<char> marks; // whether an element is in `next`
};

// Appends the folded ones among the elements that have second-order nodes.
[[nodiscard]] int mpp_collect_folded(const smesh &mesh, buffer<int> &elements);

// Starts with the folded elements.
[[nodiscard]] int mpp_work_list_start(const smesh &mesh, mpp_work_list &list);

// Queue an element for the next round; those that share a side with it.
[[nodiscard]] int mpp_work_list_queue(mpp_work_list &list, int element);
[[nodiscard]] int mpp_work_list_queue_beside(const smesh &mesh, mpp_work_list &list, int element, int a, int b);

// Begins the next round.
void mpp_work_list_turn(mpp_work_list &list);
