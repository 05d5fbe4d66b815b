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
    if (count == numbers.count)
        return status_ok;
    TRY(dcm_for_each_point_array(model, [&](auto &array) {
        for (int point = 0; point < numbers.count; point++)
            if (numbers[point] >= 0)
                array[numbers[point]] = array[point];
        return status_ok;
    }));
    for_each_point_use(model, [&](int &point) { point = numbers[point]; });
    return dcm_points_resize(model, count);
}

// Moves every point to its new number, along the rings in which they take each other's places.
static int move_points(dcm &model, const buffer<int> &numbers)
{
    buffer<char> moved;
    TRY(moved.resize(numbers.count));
    TRY(dcm_for_each_point_array(model, [&](auto &array) {
        moved.fill(0);
        for (int first = 0; first < numbers.count; first++) {
            if (moved[first] || numbers[first] == first)
                continue;
            auto carried = array[first];
            int point = first;
            do {
                point = numbers[point];
                std::swap(array[point], carried);
                moved[point] = 1;
            } while (point != first);
        }
        return status_ok;
    }));
    for_each_point_use(model, [&](int &point) { point = numbers[point]; });
    return status_ok;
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
    return move_points(model, numbers);
}
