// The octree is built from the top: an octant hands each of its entities to the children that it meets. An entity that
// is larger than the octants is listed in many of them; where that happens to crowds of large entities, as in a stack
// of sheets, splitting ends early.
#include "foundation/octree.h"

#include "foundation/geometry.h"

#include <bit>
#include <cfloat>

constexpr int max_level = 10;
constexpr int crowd = 20;         // entities of a kind that make an octant split
constexpr int needle_crowd = 255; // at most, for long thin triangles, which smaller octants hardly separate
constexpr int cell_entities = 300;
constexpr int largest_patch = 200;     // more triangles hardly ever lie flat
constexpr double thinnest_disc = 1e-4; // twice the area of a triangle by the square of its extent
constexpr double disc_rounding = 1e-6; // of what is kept in single precision
constexpr double max_copies = 64;      // of an entity, on the way to an octant that is still split

// ---- Entities ----

static const int *corners(const octree &tree, int kind, int number)
{
    const octree_array &array = tree.entities[kind];
    return reinterpret_cast<const int *>(static_cast<const char *>(array.first) +
                                         array.stride * static_cast<size_t>(number - tree.base));
}

static vec3 vertex(const octree &tree, int number)
{
    const octree_array &array = tree.entities[octree_vertex];
    const double *xyz = reinterpret_cast<const double *>(static_cast<const char *>(array.first) +
                                                         array.stride * static_cast<size_t>(number - tree.base));
    return {xyz[0], xyz[1], xyz[2]};
}

// Writes the corners of an entity and answers their number.
static int corner_points(const octree &tree, int kind, int number, vec3 points[4])
{
    constexpr int counts[octree_kinds + 1] = {0, 1, 2, 3, 4, 4};
    if (kind == octree_vertex) {
        points[0] = vertex(tree, number);
        return 1;
    }
    const int *ids = corners(tree, kind, number);
    for (int i = 0; i < counts[kind]; i++)
        points[i] = vertex(tree, ids[i]);
    return counts[kind];
}

// ---- Building ----

struct octree_build {
    octree &tree;
    double tolerance;              // a length
    int grid_level = 0;            // down to which every octant with entities is split
    int offsets[octree_kinds + 2]; // of the kinds in a common numbering of all entities, from 0
    buffer<uint8_t> triangle_crowds;
    buffer<int> lists;       // of entities in ascending order: those of the octants from the root to the current one
    buffer<uint8_t> targets; // for every place in the lists, a bit for every child that gets the entity
};

struct octree_box {
    vec3 low, high;
};

static octree_box child_box(const octree_box &box, const vec3 &middle, int child)
{
    return {{child & 1 ? middle.x : box.low.x, child & 2 ? middle.y : box.low.y, child & 4 ? middle.z : box.low.z},
            {child & 1 ? box.high.x : middle.x, child & 2 ? box.high.y : middle.y, child & 4 ? box.high.z : middle.z}};
}

// Does a plane across `axis` separate the points from a box around the origin?
static bool separates(const vec3 &axis, const vec3 *points, int n, const vec3 &half)
{
    double low = INFINITY, high = -INFINITY;
    for (int i = 0; i < n; i++) {
        const double x = dot(points[i], axis);
        low = std::min(low, x);
        high = std::max(high, x);
    }
    const double reach = half.x * std::abs(axis.x) + half.y * std::abs(axis.y) + half.z * std::abs(axis.z);
    return low > reach || high < -reach;
}

// Does the segment, triangle or tetrahedron with these corners meet a box? By the theorem of the separating axis; its
// extent along the box's own axes is known to overlap.
static bool meets_box(const vec3 *points, int n, const octree_box &box, double tolerance)
{
    const vec3 centre = 0.5 * (box.low + box.high);
    const vec3 half = 0.5 * (box.high - box.low) + vec3{tolerance, tolerance, tolerance};
    vec3 p[4];
    for (int i = 0; i < n; i++)
        p[i] = points[i] - centre;
    for (int i = 0; i < n; i++)
        for (int j = i + 1; j < n; j++)
            for (int k = j + 1; k < n; k++)
                if (separates(cross(p[j] - p[i], p[k] - p[i]), p, n, half))
                    return false;
    for (int i = 0; i < n; i++) {
        for (int j = i + 1; j < n; j++) {
            const vec3 side = p[j] - p[i];
            if (separates({0, -side.z, side.y}, p, n, half) || separates({side.z, 0, -side.x}, p, n, half) ||
                separates({-side.y, side.x, 0}, p, n, half))
                return false;
        }
    }
    return true;
}

// A bit for every child of an octant that an entity of the octant meets. Children share their common faces.
static uint8_t children_met(const octree_build &build, int kind, int number, const octree_box &box, const vec3 &middle)
{
    vec3 points[4];
    const int n = corner_points(build.tree, kind, number, points);
    const double tolerance = n > 1 ? build.tolerance : 0;
    constexpr uint8_t upper[3] = {0xAA, 0xCC, 0xF0};
    uint8_t met = 0xFF;
    for (int axis = 0; axis < 3; axis++) {
        double low = points[0][axis], high = low;
        for (int i = 1; i < n; i++) {
            low = std::min(low, points[i][axis]);
            high = std::max(high, points[i][axis]);
        }
        if (low > middle[axis] + tolerance)
            met &= upper[axis];
        else if (high < middle[axis] - tolerance)
            met &= static_cast<uint8_t>(~upper[axis]);
    }
    if (n == 1 || (met & (met - 1)) == 0)
        return met;
    uint8_t exact = 0;
    for (int child = 0; child < 8; child++) {
        if (!(met >> child & 1))
            continue;
        const octree_box part = child_box(box, middle, child);
        bool meets;
        if (kind == octree_quadrangle) {
            const vec3 second[3] = {points[0], points[2], points[3]};
            meets = meets_box(points, 3, part, tolerance) || meets_box(second, 3, part, tolerance);
        } else {
            meets = meets_box(points, n, part, tolerance);
        }
        exact |= static_cast<uint8_t>(meets << child);
    }
    return exact ? exact : met;
}

static vec3 centre_of(const octree_ball &ball)
{
    return {ball.centre[0], ball.centre[1], ball.centre[2]};
}

static vec3 normal_of(const octree_ball &ball)
{
    return {ball.normal[0], ball.normal[1], ball.normal[2]};
}

static octree_ball ball_around(const octree &tree, int kind, int number, double tolerance)
{
    vec3 p[4];
    const int n = corner_points(tree, kind, number, p);
    vec3 low = p[0], high = p[0];
    for (int i = 1; i < n; i++) {
        for (int axis = 0; axis < 3; axis++) {
            low[axis] = std::min(low[axis], p[i][axis]);
            high[axis] = std::max(high[axis], p[i][axis]);
        }
    }
    vec3 centre = 0.5 * (low + high), normal;
    if (kind == octree_triangle) {
        const vec3 area = cross(p[1] - p[0], p[2] - p[0]);
        if (length(area) > thinnest_disc * length2(high - low)) {
            normal = area / length(area);
            centre -= dot(centre - p[0], normal) * normal;
        }
    }
    double radius2 = 0;
    for (int i = 0; i < n; i++)
        radius2 = std::max(radius2, length2(p[i] - centre));
    octree_ball ball;
    for (int axis = 0; axis < 3; axis++) {
        ball.centre[axis] = static_cast<float>(centre[axis] - tree.low[axis]);
        ball.normal[axis] = static_cast<float>(normal[axis]);
    }
    ball.radius = static_cast<float>(1.000001 * std::sqrt(radius2) + 2 * tolerance); // for what the rounding takes
    return ball;
}

static uint8_t triangle_crowd(const octree &tree, int number)
{
    vec3 p[4];
    corner_points(tree, octree_triangle, number, p);
    const double longest2 = std::max({length2(p[1] - p[0]), length2(p[2] - p[1]), length2(p[0] - p[2])});
    const double length = std::sqrt(longest2 / triangle_area_3d(p[0], p[1], p[2])); // in widths; may be no number
    return length <= needle_crowd ? static_cast<uint8_t>(std::min(crowd * static_cast<int>(length), needle_crowd))
                                  : needle_crowd;
}

// The cylinder around the triangles and quadrangles in a list, from their balls; its axis is the mean normal.
static int add_patch(octree_build &build, int octant, const int *list, int count)
{
    octree &tree = build.tree;
    const int *first = std::lower_bound(list, list + count, build.offsets[octree_triangle]);
    const int *last = std::lower_bound(first, list + count, build.offsets[octree_quadrangle + 1]);
    if (first == last || last - first > largest_patch)
        return status_ok;
    const auto ball_of = [&](int entity) -> const octree_ball & {
        return tree.balls[entity - build.offsets[octree_triangle]];
    };
    vec3 low{INFINITY, INFINITY, INFINITY}, high = -low, sum;
    for (const int *i = first; i < last; i++) {
        const vec3 centre = centre_of(ball_of(*i)), normal = normal_of(ball_of(*i));
        for (int axis = 0; axis < 3; axis++) {
            low[axis] = std::min(low[axis], centre[axis]);
            high[axis] = std::max(high[axis], centre[axis]);
        }
        sum += dot(normal, sum) < 0 ? -normal : normal; // whichever way they turn
    }
    octree_patch patch;
    patch.centre = 0.5 * (low + high);
    patch.axis = length(sum) > 0 ? sum / length(sum) : vec3{0, 0, 1};
    for (const int *i = first; i < last; i++) {
        const vec3 from = centre_of(ball_of(*i)) - patch.centre, normal = normal_of(ball_of(*i));
        const double radius = ball_of(*i).radius;
        const double rise = length2(normal) > 0 ? radius * length(cross(normal, patch.axis)) : radius;
        patch.half_height = std::max(patch.half_height, std::abs(dot(from, patch.axis)) + rise);
        patch.radius = std::max(patch.radius, length(from) + radius);
    }
    patch.half_height += 2 * build.tolerance;
    tree.octants[octant].patch = tree.patches.count;
    return tree.patches.append(patch);
}

// Are there enough entities of one kind in an octant to split it? Triangles and quadrangles count together.
static bool is_crowded(const octree_build &build, const int *list, int count)
{
    int kind = octree_vertex, limit = crowd, number_of[octree_kinds + 1] = {};
    for (int i = 0; i < count; i++) {
        while (list[i] >= build.offsets[kind + 1])
            kind++;
        if (kind == octree_triangle)
            limit = build.triangle_crowds[list[i] - build.offsets[kind]];
        if (++number_of[kind == octree_quadrangle ? octree_triangle : kind] >= limit)
            return true;
    }
    return false;
}

static int store_leaf(octree_build &build, int octant, int first, int count)
{
    octree &tree = build.tree;
    TRY(tree.items.reserve(tree.items.count + count));
    int i = first;
    tree.octants[octant].items[0] = tree.items.count;
    for (int kind = 1; kind <= octree_kinds; kind++) {
        for (; i < first + count && build.lists[i] < build.offsets[kind + 1]; i++)
            tree.items[tree.items.count++] = build.lists[i] - build.offsets[kind] + tree.base;
        tree.octants[octant].items[kind] = tree.items.count;
    }
    return status_ok;
}

// Builds the octant whose entities stand in the lists from `first` to their end. `copies` tells in how many octants of
// its size an entity is listed around here.
static int build_octant(octree_build &build, int octant, int first, int level, const octree_box &box, double copies)
{
    octree &tree = build.tree;
    const int count = build.lists.count - first;
    const bool splits = count > 0 && level < max_level && copies <= max_copies &&
                        0.5 * (box.high.x - box.low.x) > build.tolerance &&
                        (level < build.grid_level || is_crowded(build, build.lists.data + first, count));
    TRY(add_patch(build, octant, build.lists.data + first, count));
    if (!splits)
        return store_leaf(build, octant, first, count);

    const vec3 middle = 0.5 * (box.low + box.high);
    TRY(build.targets.resize(build.lists.count));
    int64_t handed = 0;
    for (int i = first, kind = octree_vertex; i < first + count; i++) {
        while (build.lists[i] >= build.offsets[kind + 1])
            kind++;
        const int number = build.lists[i] - build.offsets[kind] + tree.base;
        build.targets[i] = children_met(build, kind, number, box, middle);
        handed += std::popcount(build.targets[i]);
    }
    const int children = tree.octants.count;
    TRY(tree.octants.resize(children + 8));
    tree.octants[octant].children = children;
    for (int child = 0; child < 8; child++) {
        const int start = first + count;
        for (int i = first; i < start; i++)
            if (build.targets[i] >> child & 1)
                TRY(build.lists.append(build.lists[i]));
        TRY(build_octant(build, children + child, start, level + 1, child_box(box, middle, child),
                         copies * static_cast<double>(handed) / count));
        build.lists.count = start;
    }
    return status_ok;
}

static int build_cells(octree &tree, int grid_level, const octree_box &root)
{
    const int n = tree.cells_a_side = 1 << grid_level;
    tree.cell_size = (root.high.x - root.low.x) / n;
    TRY(tree.cells.reserve_exact(n * n * n));
    TRY(tree.cells.resize(n * n * n));
    for (int c = 0; c < tree.cells.count; c++) {
        const int index[3] = {c / (n * n), c / n % n, c % n};
        octree_cell &cell = tree.cells[c];
        octree_box box = root;
        for (int bit = n / 2; bit > 0; bit /= 2) {
            const int child = (index[0] & bit ? 1 : 0) | (index[1] & bit ? 2 : 0) | (index[2] & bit ? 4 : 0);
            box = child_box(box, 0.5 * (box.low + box.high), child);
            if (const int children = tree.octants[cell.octant].children)
                cell.octant = children + child;
        }
        cell.low = box.low;
        cell.high = box.high;
    }
    return status_ok;
}

static int build_tree(octree &tree, int threads)
{
    octree_build build{tree, 0, 0, {}, {}, {}, {}};
    int64_t total = 0;
    for (int kind = 1; kind <= octree_kinds; kind++) {
        total += tree.entities[kind].count;
        if (total > INT32_MAX)
            return status_no_memory;
        build.offsets[kind + 1] = static_cast<int>(total);
    }

    vec3 low{INFINITY, INFINITY, INFINITY}, high = -low;
    for (int i = 0; i < tree.entities[octree_vertex].count; i++) {
        const vec3 p = vertex(tree, tree.base + i);
        for (int axis = 0; axis < 3; axis++) {
            low[axis] = std::min(low[axis], p[axis]);
            high[axis] = std::max(high[axis], p[axis]);
        }
    }
    const double size = std::max({high.x - low.x, high.y - low.y, high.z - low.z});
    build.tolerance = size * 0x1p-23;
    // Off the centre, so that the planes of a symmetric model don't lie between octants.
    const vec3 centre = 0.5 * (low + high) + vec3{build.tolerance, build.tolerance, build.tolerance};
    const vec3 half = 0.51 * vec3{size, size, size};
    const octree_box root{centre - half, centre + half};
    tree.low = root.low;
    while (total / cell_entities >> (3 * (build.grid_level + 1)))
        build.grid_level++;

    TRY(build.triangle_crowds.resize(tree.entities[octree_triangle].count));
    for (int i = 0; i < build.triangle_crowds.count; i++)
        build.triangle_crowds[i] = triangle_crowd(tree, tree.base + i);
    TRY(tree.balls.reserve_exact(tree.entities[octree_triangle].count + tree.entities[octree_quadrangle].count));
    for (const int kind : {octree_triangle, octree_quadrangle})
        for (int i = 0; i < tree.entities[kind].count; i++)
            tree.balls[tree.balls.count++] = ball_around(tree, kind, tree.base + i, build.tolerance);
    TRY(build.lists.resize(static_cast<int>(total)));
    for (int i = 0; i < build.lists.count; i++)
        build.lists[i] = i;
    TRY(tree.octants.resize(1));
    TRY(tree.patches.resize(1));
    TRY(build_octant(build, 0, 0, 0, root, 1));
    TRY(build_cells(tree, build.grid_level, root));

    const int faces = std::max(tree.entities[octree_triangle].count, tree.entities[octree_quadrangle].count);
    TRY(tree.threads.make(std::clamp(threads, 1, octree_max_threads)));
    for (octree_query_state &search : tree.threads) {
        TRY(search.cell_stamps.resize(tree.cells.count));
        TRY(search.queue.reserve(tree.cells.count));
        TRY(search.face_stamps.resize(faces));
    }
    return status_ok;
}

owned<octree> octree_new(const octree_mesh &mesh, int threads)
{
    if (mesh.vertices.count < 1 || !mesh.vertices.first || mesh.base < 0 || mesh.base > 1)
        return nullptr;
    owned<octree> tree = owned<octree>::make();
    if (!tree)
        return nullptr;
    tree->entities[octree_vertex] = mesh.vertices;
    tree->entities[octree_edge] = mesh.edges;
    tree->entities[octree_triangle] = mesh.triangles;
    tree->entities[octree_quadrangle] = mesh.quadrangles;
    tree->entities[octree_tetrahedron] = mesh.tetrahedra;
    tree->base = mesh.base;
    if (build_tree(*tree, threads) != status_ok)
        tree.reset();
    return tree;
}

uint64_t octree_free(owned<octree> tree)
{
    if (!tree)
        return 0;
    const auto bytes = [](const auto &b) { return sizeof(*b.data) * static_cast<uint64_t>(b.capacity); };
    uint64_t held =
        bytes(tree->cells) + bytes(tree->octants) + bytes(tree->items) + bytes(tree->balls) + bytes(tree->patches);
    for (const octree_query_state &search : tree->threads)
        held += sizeof(search) + bytes(search.cell_stamps) + bytes(search.queue) + bytes(search.face_stamps);
    return held;
}

// ---- Distances ----

// Infinite for a triangle without area.
static double triangle_distance2(const vec3 &p, const vec3 &a, const vec3 &b, const vec3 &c)
{
    const vec3 normal = cross(b - a, c - a);
    const double normal2 = length2(normal);
    if (!(normal2 > 0))
        return INFINITY;
    const vec3 *const ends[4] = {&a, &b, &c, &a};
    double nearest = INFINITY, t;
    // When p does not lie above the triangle, the nearest point is on a side that has p on its outer side.
    for (int i = 0; i < 3; i++)
        if (dot(cross(*ends[i + 1] - *ends[i], p - *ends[i]), normal) < 0)
            nearest = std::min(nearest, point_segment_dist2(p, *ends[i], *ends[i + 1], t));
    if (nearest < INFINITY)
        return nearest;
    const double height = dot(p - a, normal);
    return height * height / normal2;
}

static bool is_in_tetrahedron(const vec3 &p, const vec3 q[4])
{
    const double volume = tetra_volume(q[0], q[1], q[2], q[3]);
    const double parts[4] = {tetra_volume(p, q[1], q[2], q[3]), tetra_volume(q[0], p, q[2], q[3]),
                             tetra_volume(q[0], q[1], p, q[3]), tetra_volume(q[0], q[1], q[2], p)};
    return volume != 0 && std::all_of(parts, parts + 4, [volume](double part) { return part * volume >= 0; });
}

static double distance2(const octree &tree, int kind, int number, const vec3 &p)
{
    vec3 q[4];
    const int n = corner_points(tree, kind, number, q);
    double t;
    if (kind == octree_edge)
        return point_segment_dist2(p, q[0], q[1], t);
    if (kind == octree_triangle)
        return triangle_distance2(p, q[0], q[1], q[2]);
    if (kind == octree_quadrangle)
        return std::min(triangle_distance2(p, q[0], q[1], q[2]), triangle_distance2(p, q[0], q[2], q[3]));
    if (kind == octree_tetrahedron && is_in_tetrahedron(p, q))
        return 0;
    double nearest = length2(p - q[0]);
    for (int i = 1; i < n; i++)
        nearest = std::min(nearest, length2(p - q[i]));
    return nearest;
}

// ---- Search ----

struct octree_query {
    const octree &tree;
    octree_query_state &search;
    octree_kind kind;
    vec3 point;
    octree_filter filter;
    octree_octant_filter octant_filter;
    void *data;
    int nearest;      // -1 for none
    double distance2; // of the nearest entity so far, or the limit
    double distance = std::sqrt(distance2);
    vec3 from_low = point - tree.low;
    double side = tree.cell_size * tree.cells_a_side; // of the root
    bool is_face = kind == octree_triangle || kind == octree_quadrangle;
};

// Squared distance along one axis from x to an interval.
static double gap2(double x, double low, double high)
{
    return x < low ? square(low - x) : x > high ? square(x - high) : 0;
}

// Whether a ball, or its disc, lies beyond the nearest entity so far.
static bool is_beyond(const octree_query &query, const octree_ball &ball)
{
    const vec3 from = query.from_low - centre_of(ball);
    const double distance2 = length2(from), reach = query.distance + ball.radius;
    if (distance2 > reach * reach)
        return true;
    const double height = dot(from, normal_of(ball));
    const double aside = std::sqrt(std::max(distance2 - height * height, 0.0)) - ball.radius;
    return height * height + (aside > 0 ? aside * aside : 0) >
           query.distance2 + disc_rounding * reach * (reach + query.side);
}

static void search_leaf(octree_query &query, const octree_octant &octant)
{
    const octree_ball *balls =
        query.tree.balls.data + (query.kind == octree_quadrangle ? query.tree.entities[octree_triangle].count : 0);
    for (int i = octant.items[query.kind - 1]; i < octant.items[query.kind]; i++) {
        const int number = query.tree.items[i];
        if (query.is_face) { // it is likely to stand in the next octants too
            uint32_t &stamp = query.search.face_stamps[number - query.tree.base];
            if (stamp == query.search.stamp)
                continue;
            stamp = query.search.stamp;
            if (is_beyond(query, balls[number - query.tree.base]))
                continue;
        }
        if (query.filter && !query.filter(query.data, number))
            continue;
        const double d2 = distance2(query.tree, query.kind, number, query.point);
        // Of several at the same distance the first by number, whatever the order in which they are met.
        if (d2 < query.distance2 || (d2 == query.distance2 && number < query.nearest)) {
            query.distance2 = d2;
            query.distance = std::sqrt(d2);
            query.nearest = number;
        }
    }
}

// Whether a patch is farther away than the nearest entity so far.
static bool is_beyond(const octree_query &query, const octree_patch &patch)
{
    const vec3 from = query.from_low - patch.centre;
    const double height = dot(from, patch.axis);
    const double above = std::max(std::abs(height) - patch.half_height, 0.0);
    const double aside = std::max(length(from - height * patch.axis) - patch.radius, 0.0);
    return above * above + aside * aside > query.distance2;
}

static bool is_refused(const octree_query &query, int octant)
{
    return query.octant_filter && !query.octant_filter(query.data, octant);
}

static void search_octant(octree_query &query, int index, const octree_box &box)
{
    const octree_octant &octant = query.tree.octants[index];
    if (!octant.children) {
        search_leaf(query, octant);
        return;
    }
    const vec3 middle = 0.5 * (box.low + box.high);
    double gaps[3][2]; // to the lower and to the upper half
    int nearest_child = 0;
    for (int axis = 0; axis < 3; axis++) {
        gaps[axis][0] = gap2(query.point[axis], box.low[axis], middle[axis]);
        gaps[axis][1] = gap2(query.point[axis], middle[axis], box.high[axis]);
        nearest_child |= (query.point[axis] >= middle[axis]) << axis;
    }
    for (const int away : {0, 1, 2, 4, 3, 5, 6, 7}) { // what is found early spares the rest
        const int child = nearest_child ^ away;
        const octree_octant &next = query.tree.octants[octant.children + child];
        if (gaps[0][child & 1] + gaps[1][child >> 1 & 1] + gaps[2][child >> 2] > query.distance2 ||
            (next.patch && query.is_face && is_beyond(query, query.tree.patches[next.patch])) ||
            is_refused(query, octant.children + child))
            continue;
        if (next.children)
            search_octant(query, octant.children + child, child_box(box, middle, child));
        else
            search_leaf(query, next);
    }
}

// Searches the cells in the order of their steps from the point's cell, as long as they lie close enough.
static void search_cells(octree_query &query)
{
    const octree &tree = query.tree;
    octree_query_state &search = query.search;
    const int n = tree.cells_a_side;
    const int steps[3] = {n * n, n, 1};
    int start = 0;
    for (int axis = 0; axis < 3; axis++) {
        const double i = (query.point[axis] - tree.low[axis]) / tree.cell_size;
        if (i > 0 && tree.cell_size > 0)
            start += steps[axis] * (i < n ? static_cast<int>(i) : n - 1);
    }
    search.queue.count = 0;
    search.queue[search.queue.count++] = start;
    search.cell_stamps[start] = search.stamp;
    for (int q = 0; q < search.queue.count; q++) {
        const int c = search.queue[q];
        if (!is_refused(query, tree.cells[c].octant))
            search_octant(query, tree.cells[c].octant, {tree.cells[c].low, tree.cells[c].high});
        for (int axis = 0; axis < 3; axis++) {
            const int index = c / steps[axis] % n;
            for (const int step : {-1, 1}) {
                if (index + step < 0 || index + step >= n)
                    continue;
                const int next = c + step * steps[axis];
                const octree_cell &cell = tree.cells[next];
                if (search.cell_stamps[next] == search.stamp || gap2(query.point.x, cell.low.x, cell.high.x) +
                                                                        gap2(query.point.y, cell.low.y, cell.high.y) +
                                                                        gap2(query.point.z, cell.low.z, cell.high.z) >
                                                                    query.distance2)
                    continue;
                search.cell_stamps[next] = search.stamp;
                search.queue[search.queue.count++] = next;
            }
        }
    }
}

int octree_get_nearest(octree &tree, octree_kind kind, const vec3 &point, double &distance, double max_distance,
                       octree_filter filter, void *data, int thread, octree_octant_filter octant_filter)
{
    distance = max_distance > 0 ? max_distance : std::sqrt(DBL_MAX); // until something is found
    if (thread < 0 || thread >= tree.threads.count || kind < octree_vertex || kind > octree_tetrahedron)
        return 0;
    octree_query_state &search = tree.threads[thread];
    if (++search.stamp == 0) { // after four thousand million searches
        search.cell_stamps.fill(0);
        search.face_stamps.fill(0);
        search.stamp = 1;
    }
    const bool any_triangle = kind == octree_triangle && !filter;
    double limit2 = DBL_MAX;
    int nearest = -1;
    if (max_distance > 0) {
        limit2 = square(max_distance);
    } else if (any_triangle && search.last_triangle >= 0) {
        // Points in a row tend to have the same neighbours.
        nearest = search.last_triangle;
        limit2 = distance2(tree, kind, nearest, point);
    }
    octree_query query{tree, search, kind, point, filter, octant_filter, data, nearest, limit2};
    search_cells(query);
    if (any_triangle && query.nearest >= 0)
        search.last_triangle = query.nearest;
    if (query.nearest < 0)
        return 0;
    distance = query.distance;
    return query.nearest;
}
