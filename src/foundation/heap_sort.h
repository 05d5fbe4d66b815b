// Heap sorts of weighted records. They are not stable, but records of equal weight come out in the same order on every
// machine, which std::sort does not promise: the meshes of all runs are alike.
#pragma once

// What the sorts order by default. Any record with a member `weight` will do; records are moved whole.
struct weighted_id {
    int id = 0;
    double weight = 0;
};

// Sorts by two rules: `right_child(left, right)` chooses the path on which the hole sinks to a leaf, `lifts(value,
// parent)` how far the value then rises from there.
template <class record, class descent, class ascent>
void heap_sort(int n, record *records, descent right_child, ascent lifts)
{
    const auto r = [records](int position) -> record & { return records[position - 1]; };
    const auto sift = [&](int top, int size, const record value) {
        int hole = top, child = 2 * top;
        while (child < size) {
            if (right_child(r(child), r(child + 1)))
                child++;
            r(hole) = r(child);
            hole = child;
            child *= 2;
        }
        if (child == size) {
            r(hole) = r(size);
            hole = size;
        }
        for (int parent = hole / 2; parent >= top && lifts(value, r(parent)); parent /= 2) {
            r(hole) = r(parent);
            hole = parent;
        }
        r(hole) = value;
    };
    for (int top = n / 2; top >= 1; top--)
        sift(top, n, r(top));
    for (int size = n - 1; size >= 1; size--) {
        const record value = r(size + 1);
        r(size + 1) = r(1);
        sift(1, size, value);
    }
}

// Into ascending order of the weight.
template <class record> void heap_sort_by_weight(int n, record *records)
{
    heap_sort(
        n, records, [](const record &left, const record &right) { return right.weight > left.weight; },
        [](const record &value, const record &parent) { return value.weight > parent.weight; });
}

// Into descending order of the weight: the faces to mesh, the costly ones first.
template <class record> void surface_mesher_sort_jobs(int n, record *records)
{
    heap_sort(
        n, records, [](const record &left, const record &right) { return left.weight >= right.weight; },
        [](const record &value, const record &parent) { return parent.weight >= value.weight; });
}
