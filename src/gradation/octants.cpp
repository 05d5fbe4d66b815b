// Neighbours through the volume without a mesh of it: around each point, the nearest other one in each of eight
// octants. Only those within the size at the point count, so that a thick body costs little.
#include "gradation/gradation.h"

#include "foundation/octree.h"
#include "foundation/thread_pool.h"
#include "sizing/process.h"

#include <algorithm>

constexpr int octants = 8;
constexpr int least_points = 51; // for a thread of its own

namespace
{

// A box around the points in an octant of the tree.
struct point_box {
    vec3 low{INFINITY, INFINITY, INFINITY}, high = -low;

    void add(const vec3 &from, const vec3 &to)
    {
        for (int axis = 0; axis < 3; axis++) {
            low[axis] = std::min(low[axis], from[axis]);
            high[axis] = std::max(high[axis], to[axis]);
        }
    }
};

// A range of points that one thread searches, with the place of its current search.
struct gradation_octant_range {
    const dcm *model = nullptr;
    octree *tree = nullptr;
    const point_box *boxes = nullptr; // as the octants in the tree
    int first = 0, end = 0;
    int *found = nullptr; // eight per model point, from 1; 0 for none
    int thread = 0;
    int point = 0, octant = 0; // of the current search
};

} // namespace

static int bound_points(const octree &tree, const buffer<vec3> &xyz, buffer<point_box> &boxes)
{
    TRY(boxes.resize(tree.octants.count));
    for (int i = tree.octants.count - 1; i >= 0; i--) { // children stand after their parents
        const octree_octant &octant = tree.octants[i];
        point_box box;
        for (int k = 0; octant.children && k < 8; k++)
            box.add(boxes[octant.children + k].low, boxes[octant.children + k].high);
        for (int k = octant.items[octree_vertex - 1]; !octant.children && k < octant.items[octree_vertex]; k++)
            box.add(xyz[tree.items[k] - 1], xyz[tree.items[k] - 1]);
        boxes[i] = box;
    }
    return status_ok;
}

// Zero counts as negative: a point at the same place lies in the last octant.
static int octant_of(const vec3 &d)
{
    return (d.x > 0 ? 0 : 4) + (d.y > 0 ? 0 : 2) + (d.z > 0 ? 0 : 1);
}

static int gradation_octant_filter(void *data, int candidate)
{
    const gradation_octant_range &range = *static_cast<const gradation_octant_range *>(data);
    const buffer<vec3> &xyz = range.model->xyz;
    return candidate != range.point + 1 && octant_of(xyz[candidate - 1] - xyz[range.point]) == range.octant;
}

// Whether points of a tree's octant may lie in the current one. That is empty before a wall, and each search there
// would look at all points within the size.
static int gradation_box_filter(void *data, int number)
{
    const gradation_octant_range &range = *static_cast<const gradation_octant_range *>(data);
    const point_box &box = range.boxes[number];
    const vec3 &p = range.model->xyz[range.point];
    const int all = octant_of(box.high - p), some = octant_of(box.low - p); // the bits that all points have, or some
    return (all & ~range.octant) == 0 && (range.octant & ~some) == 0;
}

static void search_octants(gradation_octant_range &range)
{
    const dcm &model = *range.model;
    const bool metrics = model.run->params.anisotropic();
    for (int &p = range.point = range.first; p < range.end; p++) {
        const aniso_metric &size = model.sizes[p];
        const float radius = metrics ? *std::min_element(size.sizes, size.sizes + 3) : size.size();
        for (range.octant = 0; range.octant < octants; range.octant++) {
            double distance = 0;
            range.found[octants * p + range.octant] =
                octree_get_nearest(*range.tree, octree_vertex, model.xyz[p], distance, static_cast<double>(radius),
                                   gradation_octant_filter, &range, range.thread, gradation_box_filter);
        }
    }
}

int gradation_volume_pairs_octant(const dcm &model, buffer<int_pair> &pairs)
{
    const int n = model.point_count();
    const int threads = std::clamp(std::min(model.run->max_number_of_threads, n / least_points), 1, octree_max_threads);
    if (n == 0)
        return status_ok;
    octree_mesh points;
    points.vertices = {n, model.xyz.data, sizeof(vec3)};
    owned<octree> tree = octree_new(points, threads);
    buffer<point_box> boxes;
    buffer<int> found;
    buffer<gradation_octant_range> ranges;
    if (!tree)
        return status_no_memory;
    TRY(bound_points(*tree, model.xyz, boxes));
    TRY(found.resize(octants * n));
    for (int k = 0; k < threads; k++) {
        const auto start = [&](int thread) { return static_cast<int>(int64_t{n} * thread / threads); };
        TRY(ranges.append({&model, tree.get(), boxes.data, start(k), start(k + 1), found.data, k}));
    }
    run_in_parallel(threads, threads, [&](int k) { search_octants(ranges[k]); });

    for (int i = 0; i < found.count; i++)
        if (found[i])
            TRY(pairs.append({i / octants + 1, found[i]}));
    return status_ok;
}
