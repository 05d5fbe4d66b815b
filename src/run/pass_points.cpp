// The points of the model between two passes: those that nothing uses any more are dropped, and the others are numbered
// in the order in which the faces use them, so that the same model gets the same numbers whatever order its faces were
// meshed in.

#include "run/run.h"

#include "sizing/dcm.h"

// Calls visit(point) for every place that names a model point.
template <class visitor> static void for_each_point_use(dcm &model, visitor &&visit)
{
    for (dcm_face &face : model.faces) {
        for (int &point : face.points)
            visit(point);
        for (dcm_edge &edge : face.edges)
            for (int &point : edge.points)
                visit(point);
    }
    for (dcm_wire &wire : model.wires)
        for (int &point : wire.points)
            visit(point);
    for (dcm_polygonal_face &face : model.polygonal_faces)
        for (int k = 0; k < face.side_count; k++)
            visit(face.points[k]);
}

template <class value>
static int reorder(const buffer<value> &from, const buffer<int> &numbers, int count, buffer<value> &to)
{
    TRY(to.reserve_exact(count));
    to.count = count; // every entry is written
    for (int i = 0; i < from.count; i++)
        if (numbers[i] >= 0)
            to[numbers[i]] = from[i];
    return status_ok;
}

// Gives every point its new number, from 0 to count - 1; -1 drops it.
static int renumber(dcm &model, const buffer<int> &numbers, int count)
{
    int same = 0;
    while (same < numbers.count && numbers[same] == same)
        same++;
    if (same == numbers.count)
        return status_ok;
    buffer<aniso_metric> boundary_sizes, sizes;
    buffer<vec3> xyz;
    buffer<unsigned> flags;
    TRY(reorder(model.boundary_sizes, numbers, count, boundary_sizes));
    TRY(reorder(model.sizes, numbers, count, sizes));
    TRY(reorder(model.xyz, numbers, count, xyz));
    TRY(reorder(model.point_flags, numbers, count, flags));
    model.boundary_sizes.swap(boundary_sizes);
    model.sizes.swap(sizes);
    model.xyz.swap(xyz);
    model.point_flags.swap(flags);
    for_each_point_use(model, [&](int &point) { point = numbers[point]; });
    return status_ok;
}

int pass_compact_points(dcm &model)
{
    buffer<int> numbers;
    TRY(numbers.resize(model.point_count()));
    numbers.fill(-1);
    for (int i = 0; i < model.vertex_points.count; i++)
        numbers[i] = i;
    for_each_point_use(model, [&](int &point) { numbers[point] = 0; });
    int count = 0;
    for (int &number : numbers)
        if (number >= 0)
            number = count++;
    return renumber(model, numbers, count);
}

int pass_renumber_points(dcm &model)
{
    buffer<int> numbers;
    TRY(numbers.resize(model.point_count()));
    numbers.fill(-1);
    int next = 0;
    const auto give_number = [&](int point) {
        if (numbers[point] < 0)
            numbers[point] = next++;
    };
    for (int i = 0; i < model.vertex_points.count; i++) // the CAD's own points stay in front
        give_number(i);
    for (const dcm_face &face : model.faces)
        for (const int point : face.points)
            give_number(point);
    for (const dcm_wire &wire : model.wires)
        for (const int point : wire.points)
            give_number(point);
    for (int i = 0; i < numbers.count; i++)
        give_number(i);
    return renumber(model, numbers, next);
}
