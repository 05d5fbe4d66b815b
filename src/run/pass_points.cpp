// The points of the model after a pass: those that nothing uses any more are dropped, and the others are numbered in the
// order in which the faces use them, so that the same model gets the same numbers whatever order its faces were meshed
// in.

#include "run/run.h"

#include "foundation/thread_pool.h"
#include "sizing/dcm.h"

#include <tuple>

// Calls visit(point) for every place that names a model point, in the order in which they give numbers.
template <class visitor> static void for_each_point_use(dcm &model, visitor &&visit)
{
    for (dcm_face &face : model.faces)
        for (int &point : face.points)
            visit(point);
    for (dcm_wire &wire : model.wires)
        for (int &point : wire.points)
            visit(point);
    for (dcm_face &face : model.faces) // those of a face that could not be meshed
        for (dcm_edge &edge : face.edges)
            for (int &point : edge.points)
                visit(point);
    for (dcm_polygonal_face &face : model.polygonal_faces)
        for (int k = 0; k < face.side_count; k++)
            visit(face.points[k]);
}

// Moves what is known of every point to its new number; points without one are dropped.
static int move_points(dcm &model, const buffer<int> &numbers, int count)
{
    constexpr int at_once = 1 << 14;
    const int threads = pass_thread_count(model);
    std::tuple<buffer<aniso_metric>, buffer<vec3>, buffer<unsigned>> moved;
    const auto room_for = [&moved](auto &array) -> auto & { return std::get<std::decay_t<decltype(array)>>(moved); };
    TRY(dcm_for_each_point_array(model, [&](auto &array) { return room_for(array).reserve_exact(count); }));
    return dcm_for_each_point_array(model, [&](auto &array) {
        auto &to = room_for(array);
        run_in_parallel(threads, (numbers.count + at_once - 1) / at_once, [&](int part) {
            const int first = part * at_once, end = std::min(numbers.count, first + at_once);
            for (int point = first; point < end; point++)
                if (numbers[point] >= 0)
                    to.data[numbers[point]] = array[point];
        });
        to.count = count;
        array.swap(to);
        return status_ok;
    });
}

int pass_renumber_points(dcm &model)
{
    buffer<int> numbers;
    int count = 0;
    TRY(numbers.resize_for_overwrite(model.point_count()));
    numbers.fill(-1);
    for (int i = 0; i < model.vertex_points.count; i++) // the CAD's own points stay in front
        numbers[i] = count++;
    for_each_point_use(model, [&](int point) {
        if (numbers[point] < 0)
            numbers[point] = count++;
    });
    bool is_same = count == numbers.count;
    for (int i = 0; i < count && is_same; i++)
        is_same = numbers[i] == i;
    if (is_same)
        return status_ok;
    TRY(move_points(model, numbers, count));
    for_each_point_use(model, [&](int &point) { point = numbers[point]; });
    return status_ok;
}
