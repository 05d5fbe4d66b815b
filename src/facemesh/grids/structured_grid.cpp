// Regular quadrangle grids over a closed loop. With four sides: intersections of straight lines between opposite sides
// when their counts match, else rows that lose two points at a time, through a fixed pattern in their middle. Over a
// regular polygon: a block of cells inside rings.
#include "facemesh/grids/structured_grid.h"

#include "foundation/geometry.h"

constexpr double polygon_tolerance = 1e-3;   // on cosines, and on squared lengths
constexpr double parallel_tolerance = 1e-14; // of lines, on the squared sine between them: rounding

int line_intersection_2d(const vec2 &p0, const vec2 &p1, const vec2 &q0, const vec2 &q1, vec2 &point)
{
    const vec2 d = p1 - p0, e = q1 - q0, w = p0 - q0;
    const double dd = dot(d, d), ee = dot(e, e), de = dot(d, e);
    const double determinant = dd * ee - de * de;
    if (!(determinant > parallel_tolerance * dd * ee))
        return status_error;
    point = p0 + d * ((dot(w, e) * de - dot(w, d) * ee) / determinant);
    return status_ok;
}

// ---- The loop ----

static int vertex_count(const structured_quad_patch &patch)
{
    return patch.vertices.count - 1;
}

// Whether every vertex lies on two edges.
static bool link_neighbours(structured_quad_patch &patch)
{
    for (int i = 1; i < patch.edges.count; i++)
        for (int end = 0; end < 2; end++) {
            structured_grid_vertex &v = patch.vertices[patch.edges[i].vertices[end]];
            if (v.neighbour_count == 2)
                return false;
            v.neighbours[v.neighbour_count++] = patch.edges[i].vertices[1 - end];
        }
    for (int i = 1; i < patch.vertices.count; i++)
        if (patch.vertices[i].neighbour_count != 2)
            return false;
    return true;
}

// Whether the walk from vertex 1 along the edges comes by every vertex.
static bool walk_loop(structured_quad_patch &patch)
{
    int count = 0, previous = 0, v = 1;
    do {
        patch.loop[++count] = v;
        const int *next = patch.vertices[v].neighbours;
        const int to = next[0] != previous ? next[0] : next[1];
        previous = v;
        v = to;
    } while (v != 1 && count < vertex_count(patch));
    return v == 1 && count == vertex_count(patch);
}

static bool compute_cosines(structured_quad_patch &patch)
{
    const auto in_space = [&](const vec2 &way) { return way.x * patch.directions[0] + way.y * patch.directions[1]; };
    for (int i = 1; i < patch.vertices.count; i++) {
        structured_grid_vertex &v = patch.vertices[i];
        const vec3 a = in_space(patch.vertices[v.neighbours[0]].uv - v.uv);
        const vec3 b = in_space(patch.vertices[v.neighbours[1]].uv - v.uv);
        const double lengths = length(a) * length(b);
        if (!(lengths > 0))
            return false;
        v.cosine = dot(a, b) / lengths;
    }
    return true;
}

static bool is_regular_polygon(const structured_quad_patch &patch)
{
    const int n = vertex_count(patch);
    if (n < 8 || n % 2 != 0)
        return false;
    const auto at = [&](int k) -> const structured_grid_vertex & { return patch.vertices[patch.loop[k]]; };
    const double side2 = length2(at(1).uv - at(n).uv);
    for (int k = 1; k <= n; k++) {
        if (std::fabs(at(k).cosine - at(1).cosine) > polygon_tolerance)
            return false;
        if (k < n && std::fabs(length2(at(k + 1).uv - at(k).uv) - side2) > polygon_tolerance * side2)
            return false;
    }
    return true;
}

// Corners are the four sharpest angles.
static void find_corners(structured_quad_patch &patch)
{
    int corners[4] = {1, 2, 3, 4};
    const auto cosine = [&](int corner) { return patch.vertices[corner].cosine; };
    for (int i = 5; i < patch.vertices.count; i++) {
        int *flattest = std::min_element(corners, corners + 4, [&](int a, int b) { return cosine(a) < cosine(b); });
        if (cosine(i) > cosine(*flattest))
            *flattest = i;
    }
    for (int corner : corners)
        patch.vertices[corner].flags |= structured_vertex_corner;
}

// Side 0 closes the loop; the others follow in loop order.
static int cut_sides(structured_quad_patch &patch)
{
    const int n = vertex_count(patch);
    int positions[4], found = 0;
    for (int k = 1; k <= n; k++)
        if (patch.vertices[patch.loop[k]].flags & structured_vertex_corner)
            positions[found++] = k;
    int from = positions[3];
    for (int side = 0; side < 4; side++) {
        buffer<int> &vertices = patch.sides[side];
        vertices.clear();
        TRY(vertices.append(patch.loop[from]));
        while (from != positions[side]) {
            from = from == n ? 1 : from + 1;
            TRY(vertices.append(patch.loop[from]));
        }
    }
    return status_ok;
}

static int structured_quad_patch_prepare_trapezoid(structured_quad_patch &patch);

int structured_quad_patch_check_loop(structured_quad_patch &patch)
{
    patch.flags = 0;
    if (vertex_count(patch) < 4)
        return status_ok;
    TRY(patch.loop.resize(patch.vertices.count));
    if (!link_neighbours(patch) || !walk_loop(patch) || !compute_cosines(patch))
        return status_ok;
    if (is_regular_polygon(patch)) {
        patch.flags = structured_usable | structured_polygon;
        return status_ok;
    }
    find_corners(patch);
    TRY(cut_sides(patch));
    const auto count = [&](int side) { return patch.sides[side].count; };
    if (count(0) != count(2))
        return status_ok;
    patch.flags = structured_usable;
    if (count(1) == count(3))
        return status_ok;
    patch.flags |= structured_trapezoid;
    return structured_quad_patch_prepare_trapezoid(patch);
}

// ---- The mesh ----

static int start_mesh(structured_quad_patch &patch)
{
    patch.mesh = orvel_mesh_new_in_memory(patch.context);
    return patch.mesh ? status_ok : status_no_memory;
}

static int write_vertices(const structured_quad_patch &patch)
{
    TRY(orvel_mesh_set_vertex_count(patch.mesh, vertex_count(patch)));
    for (int i = 1; i < patch.vertices.count; i++) {
        const double place[3] = {patch.vertices[i].uv.x, patch.vertices[i].uv.y, 0};
        TRY(orvel_mesh_set_vertex_coordinates(patch.mesh, i, place));
    }
    return status_ok;
}

// Makes room for more vertices; there may be more of them in a grid than an int can count.
static int structured_quad_patch_reserve(structured_quad_patch &patch, int64_t more)
{
    const int64_t wanted = patch.vertices.count + more;
    return wanted <= INT32_MAX ? patch.vertices.reserve_exact(static_cast<int>(wanted)) : status_no_memory;
}

// Adds a point inside the loop.
static int add_vertex(structured_quad_patch &patch, const vec2 &uv)
{
    return patch.vertices.append({uv});
}

// Writes a quadrangle, turned when its first triangle runs clockwise.
static int write_quadrangle(const structured_quad_patch &patch, int quadrangle, int a, int b, int c, int d)
{
    if (orient2d(patch.vertices[a].uv, patch.vertices[b].uv, patch.vertices[c].uv) < 0)
        std::swap(b, d);
    const int corners[4] = {a, b, c, d};
    return orvel_mesh_set_quadrangle_vertices(patch.mesh, quadrangle, corners);
}

// ---- Sides with equal counts face to face ----

// Row 0 is side 3 from its end, the last row side 1; side 0 gives the first vertices of the rows, side 2 the last ones.
int structured_quad_patch_mesh(structured_quad_patch &patch)
{
    const buffer<int> &left = patch.sides[0], &last = patch.sides[1];
    const buffer<int> &right = patch.sides[2], &first = patch.sides[3];
    const int rows = left.count, columns = last.count;
    const auto uv = [&](int vertex) { return patch.vertices[vertex].uv; };

    TRY(structured_quad_patch_reserve(patch, static_cast<int64_t>(rows) * columns - vertex_count(patch)));
    buffer<int> grid;
    TRY(grid.resize(rows * columns));
    for (int i = 0; i < rows; i++)
        for (int j = 0; j < columns; j++) {
            int &vertex = grid[i * columns + j];
            const int row_end = right[rows - 1 - i], column_start = first[columns - 1 - j];
            if (i == 0 || i == rows - 1) {
                vertex = i == 0 ? column_start : last[j];
            } else if (j == 0 || j == columns - 1) {
                vertex = j == 0 ? left[i] : row_end;
            } else {
                vec2 place;
                vertex = patch.vertices.count;
                TRY(line_intersection_2d(uv(left[i]), uv(row_end), uv(last[j]), uv(column_start), place));
                TRY(add_vertex(patch, place));
            }
        }
    TRY(start_mesh(patch));
    TRY(write_vertices(patch));

    const bool turned = orient2d(uv(grid[0]), uv(grid[columns]), uv(grid[columns + 1])) < 0;
    int quadrangle = 0;
    TRY(orvel_mesh_set_quadrangle_count(patch.mesh, (rows - 1) * (columns - 1)));
    for (int i = 0; i + 1 < rows; i++)
        for (int j = 0; j + 1 < columns; j++) {
            const int *low = &grid[i * columns + j], *high = low + columns;
            int corners[4] = {low[0], high[0], high[1], low[1]};
            if (turned)
                std::swap(corners[1], corners[3]);
            TRY(orvel_mesh_set_quadrangle_vertices(patch.mesh, ++quadrangle, corners));
        }
    return status_ok;
}

// ---- One pair of sides with unequal counts ----

// Rows count from 1, the long side, to the short side, and run from the left side to the right one. The long part has
// row_count rows of the long side's count; then each row loses two points until the short side's count is reached.
struct trapezoid {
    const buffer<int> &longer, &right, &shorter, &left;
    int rows;  // in all
    int steps; // rows that lose points

    explicit trapezoid(const structured_quad_patch &patch)
        : longer(patch.sides[patch.side_order[0]]), right(patch.sides[patch.side_order[1]]),
          shorter(patch.sides[patch.side_order[2]]), left(patch.sides[patch.side_order[3]]), rows(left.count),
          steps((longer.count - shorter.count) / 2)
    {
    }

    int first(int row) const { return left[rows - row]; }
    int last(int row) const { return right[row - 1]; }
};

// Lengths of a side's pieces from left to right, as parts of the whole.
static int measure_side(const structured_quad_patch &patch, const buffer<int> &side, bool backwards,
                        buffer<double> &steps)
{
    const int pieces = side.count - 1;
    double total = 0;
    TRY(steps.resize(pieces));
    for (int i = 0; i < pieces; i++) {
        const int k = backwards ? pieces - 1 - i : i;
        steps[i] = length(patch.vertices[side[k + 1]].uv - patch.vertices[side[k]].uv);
        total += steps[i];
    }
    for (double &step : steps)
        step /= total;
    return status_ok;
}

// Finds the sides and the rows of the grid; the loop isn't usable when the rows are too few to lose all the points.
static int structured_quad_patch_prepare_trapezoid(structured_quad_patch &patch)
{
    const int first = patch.sides[1].count > patch.sides[3].count ? 1 : 3;
    for (int i = 0; i < 4; i++)
        patch.side_order[i] = (first + i) % 4;
    const trapezoid t(patch);
    const int missing = t.longer.count - t.shorter.count;
    const int fewest_rows = t.steps + (patch.quad_dominant ? 3 : 1);
    if (missing % 2 != 0 || t.right.count != t.rows || t.rows < fewest_rows) {
        patch.flags &= ~structured_usable;
        return status_ok;
    }
    patch.row_count = (t.rows - t.steps) / 2 + 1;
    TRY(measure_side(patch, t.longer, false, patch.long_steps));
    return measure_side(patch, t.shorter, true, patch.short_steps);
}

// Adds the points between the ends of a row, spaced as on the side that the row copies, or evenly.
static int structured_quad_patch_fill_row(structured_quad_patch &patch, const trapezoid &t, int row,
                                          buffer<int> &points)
{
    const int steps = std::clamp(row - patch.row_count, 0, t.steps);
    const int count = t.longer.count - 2 * steps;
    const buffer<double> *spacing = steps == 0 ? &patch.long_steps : steps == t.steps ? &patch.short_steps : nullptr;
    const vec2 from = patch.vertices[t.first(row)].uv, along = patch.vertices[t.last(row)].uv - from;

    TRY(points.resize(count));
    points[0] = t.first(row);
    points[count - 1] = t.last(row);
    double part = 0;
    for (int j = 1; j < count - 1; j++) {
        part = spacing ? part + (*spacing)[j - 1] : static_cast<double>(j) / (count - 1);
        points[j] = patch.vertices.count;
        TRY(add_vertex(patch, from + along * part));
    }
    return status_ok;
}

// Adds the points of the pattern that takes two points out, half a step above the middle of the row below it.
static int structured_quad_patch_fill_transition_row(structured_quad_patch &patch, const trapezoid &t, int row,
                                                     const buffer<int> &below)
{
    const auto uv = [&](int vertex) { return patch.vertices[vertex].uv; };
    const vec2 right = uv(t.last(row)) - uv(t.last(row - 1)), left = uv(t.first(row)) - uv(t.first(row - 1));
    const vec2 up = 0.5 * (length2(right) < length2(left) ? right : left);
    const int middle = below.count / 2;
    const vec2 before = uv(below[middle - 1]), at = uv(below[middle]);
    if (below.count % 2 == 0) {
        TRY(add_vertex(patch, 0.75 * before + 0.25 * at + up));
        return add_vertex(patch, 0.25 * before + 0.75 * at + up);
    }
    const vec2 after = uv(below[middle + 1]);
    TRY(add_vertex(patch, 0.5 * (before + at) + up));
    TRY(add_vertex(patch, at + up));
    return add_vertex(patch, 0.5 * (at + after) + up);
}

// The next quadrangle; one that is folded along a diagonal ends the grid.
static int add_quadrangle(structured_quad_patch &patch, int a, int b, int c, int d)
{
    const auto side = [&](int i, int j, int k) {
        return orient2d(patch.vertices[i].uv, patch.vertices[j].uv, patch.vertices[k].uv);
    };
    if (side(a, b, c) * side(a, c, d) < 0 || side(a, b, d) * side(b, c, d) < 0)
        return status_error;
    int count = 0;
    TRY(orvel_mesh_get_quadrangle_count(patch.mesh, &count));
    return write_quadrangle(patch, count + 1, a, b, c, d);
}

// The quadrangles between two rows of the same count.
static int structured_quad_patch_write_strip(structured_quad_patch &patch, const buffer<int> &lower,
                                             const buffer<int> &upper)
{
    for (int j = 0; j + 1 < lower.count; j++)
        TRY(add_quadrangle(patch, lower[j], lower[j + 1], upper[j + 1], upper[j]));
    return status_ok;
}

// Those between a row and one with two points less; p is the first of the two or three points of the pattern between.
static int structured_quad_patch_write_transition_strip(structured_quad_patch &patch, const buffer<int> &lower,
                                                        const buffer<int> &upper, int p)
{
    const int points = lower.count % 2 == 0 ? 2 : 3;
    const int left = (lower.count - points) / 2 - 1; // pieces before the pattern, and after it
    const int *l = &lower[left], *u = &upper[left];
    for (int j = 0; j < left; j++)
        TRY(add_quadrangle(patch, lower[j], lower[j + 1], upper[j + 1], upper[j]));
    TRY(add_quadrangle(patch, l[0], l[1], p, u[0]));
    for (int i = 1; i < points; i++) {
        TRY(add_quadrangle(patch, l[i], l[i + 1], p + i, p + i - 1));
        TRY(add_quadrangle(patch, p + i - 1, p + i, u[i], u[i - 1]));
    }
    TRY(add_quadrangle(patch, l[points], l[points + 1], u[points - 1], p + points - 1));
    for (int j = left + points + 1; j + 1 < lower.count; j++)
        TRY(add_quadrangle(patch, lower[j], lower[j + 1], upper[j - 1], upper[j - 2]));
    return status_ok;
}

int structured_quad_patch_mesh_two(structured_quad_patch &patch)
{
    const trapezoid t(patch);
    buffer<int> lower, upper;
    TRY(structured_quad_patch_reserve(patch, static_cast<int64_t>(t.rows) * t.longer.count));
    TRY(start_mesh(patch));
    TRY(lower.copy_from(t.longer));
    for (int row = 2; row <= t.rows; row++) {
        const int pattern = row > patch.row_count && row <= patch.row_count + t.steps ? patch.vertices.count : 0;
        if (pattern)
            TRY(structured_quad_patch_fill_transition_row(patch, t, row, lower));
        if (row < t.rows) {
            TRY(structured_quad_patch_fill_row(patch, t, row, upper));
        } else {
            TRY(upper.copy_from(t.shorter));
            std::reverse(upper.begin(), upper.end());
        }
        TRY(pattern ? structured_quad_patch_write_transition_strip(patch, lower, upper, pattern)
                    : structured_quad_patch_write_strip(patch, lower, upper));
        lower.swap(upper);
    }
    return write_vertices(patch);
}

// ---- A regular polygon ----

// Numbers of the vertices: the boundary's n, the n around the block from its corner 1 on, those inside the block row by
// row, those of the rings from the block outwards. The first side of the block has as many edges as there are columns,
// the second as many as there are rows, and so on.
struct polygon_grid {
    const buffer<int> &loop;
    int columns, rows, rings;
    int n = loop.count - 1;

    // The vertex at line i from 1 to columns + 1 and line j from 1 to rows + 1.
    int block(int i, int j) const
    {
        if (j == 1)
            return n + i;
        if (i == columns + 1)
            return n + columns + j;
        if (j == rows + 1)
            return n + 2 * columns + rows + 2 - i;
        if (i == 1)
            return n + 2 * columns + 2 * rows + 2 - j;
        return 2 * n + (j - 2) * (columns - 1) + i - 1;
    }

    // Ring 0 goes around the block, the last one is the boundary; position k from 1 to n.
    int ring(int r, int k) const
    {
        return r == 0 ? n + k : r == rings ? loop[k] : n + (columns + 1) * (rows + 1) + (r - 1) * n + k;
    }
};

// The factor is lowered a little, to where the rings are most nearly whole cells thick.
int structured_quad_patch_balance_sides(structured_quad_patch &patch, int &columns, int &rows, int &rings,
                                        double &thickness, double &factor)
{
    constexpr double smallest_factor = 0.6;
    constexpr int tries = 20;
    const int n = patch.loop.count - 1;
    const auto at = [&](int k) { return patch.vertices[patch.loop[k]].uv; };
    columns = n / 4;
    rows = (n - 2 * columns) / 2;
    const double side = length(at(2) - at(1)), diameter = length(at(columns + rows + 1) - at(1));
    const double diagonal = std::hypot(columns, rows);
    if (!(side > 0) || !(diameter > 0) || factor < smallest_factor)
        return status_error;
    double least = INFINITY, cells = 0;
    const double start = factor;
    for (int i = 0; i <= tries; i++) {
        const double tried = start - i * (start - smallest_factor) / tries;
        const double left = (diameter - tried * side * diagonal) / 2, cells_left = left / (tried * side);
        const double off = std::min(cells_left - std::floor(cells_left), std::ceil(cells_left) - cells_left);
        if (off < least) {
            least = off;
            cells = cells_left;
            thickness = left;
            factor = tried;
        }
    }
    rings = std::max(1, static_cast<int>(std::ceil(cells - 0.5)));
    return status_ok;
}

// Adds the vertices around the block, pulled from its straight sides towards the boundary.
static int add_perimeter(structured_quad_patch &patch, const polygon_grid &grid, double thickness, double factor)
{
    const int columns = grid.columns, rows = grid.rows;
    const auto at = [&](int k) { return patch.vertices[patch.loop[k]].uv; };
    const vec2 first = at(1), second = at(columns + 1); // the block's corners lie on the diagonals from here
    const vec2 diagonal1 = at(columns + rows + 1) - first, diagonal2 = at(2 * columns + rows + 1) - second;
    const double side = length(at(2) - first), diameter = length(diagonal1);
    const double near = thickness / diameter, far = near + factor * side * std::hypot(columns, rows) / diameter;
    const vec2 corners[4] = {first + diagonal1 * near, second + diagonal2 * near, first + diagonal1 * far,
                             second + diagonal2 * far};
    int k = 1;
    for (int s = 0; s < 4; s++) {
        const int count = s % 2 == 0 ? columns : rows;
        const vec2 along = corners[(s + 1) % 4] - corners[s];
        for (int q = 0; q < count; q++, k++) {
            vec2 p = corners[s] + along * (static_cast<double>(q) / count);
            const vec2 out = at(k) - p;
            const double distance = length(out);
            if (q > 0 && distance > 0)
                p += out * (factor * 0.5 * (distance - thickness) / distance);
            TRY(add_vertex(patch, p));
        }
    }
    return status_ok;
}

// How much of the bulge of the nearer side reaches line i of a block of `cells` cells: 0 in the middle, 1 at a side.
static double bulge_part(int i, int cells)
{
    const double half = (cells + 2) / 2; // lines from the middle to a side
    return 2 * i > cells + 1 ? (i - half) / half : ((cells + 3) / 2 - i) / half;
}

// Adds the vertex where the lines between opposite points of the perimeter meet, moved along with the bulge of the
// sides.
static int add_block_vertex(structured_quad_patch &patch, const polygon_grid &grid, int i, int j)
{
    const int columns = grid.columns, rows = grid.rows;
    const auto at = [&](int column, int row) { return patch.vertices[grid.block(column, row)].uv; };
    const vec2 column[2] = {at(i, 1), at(i, rows + 1)}, row[2] = {at(1, j), at(columns + 1, j)};
    vec2 place, straight;
    TRY(line_intersection_2d(column[0], column[1], row[0], row[1], place));
    vec2 moved = place;
    if (const double part = bulge_part(j, rows); part != 0) {
        const bool upper = 2 * j > rows + 1;
        const int side = upper ? rows + 1 : 1;
        TRY(line_intersection_2d(column[0], column[1], at(1, side), at(columns + 1, side), straight));
        moved += part * (column[upper] - straight);
    }
    if (const double part = bulge_part(i, columns); part != 0) {
        const bool right = 2 * i > columns + 1;
        const int side = right ? columns + 1 : 1;
        TRY(line_intersection_2d(row[0], row[1], at(side, 1), at(side, rows + 1), straight));
        moved += part * (row[right] - straight);
    }
    return add_vertex(patch, moved);
}

int structured_quad_patch_mesh_balanced(structured_quad_patch &patch, int columns, int rows, int rings,
                                        double thickness, double factor)
{
    if (columns < 1 || rows < 1 || rings < 1)
        return status_error;
    const polygon_grid grid{patch.loop, columns, rows, rings};
    TRY(structured_quad_patch_reserve(patch, (columns + 1) * (rows + 1LL) + grid.n * (rings - 1LL)));
    TRY(add_perimeter(patch, grid, thickness, factor));
    for (int j = 2; j <= rows; j++)
        for (int i = 2; i <= columns; i++)
            TRY(add_block_vertex(patch, grid, i, j));
    for (int r = 1; r < rings; r++)
        for (int k = 1; k <= grid.n; k++) {
            const vec2 from = patch.vertices[grid.ring(0, k)].uv, to = patch.vertices[grid.ring(rings, k)].uv;
            TRY(add_vertex(patch, from + (to - from) * (static_cast<double>(r) / rings)));
        }

    TRY(start_mesh(patch));
    TRY(write_vertices(patch));
    TRY(orvel_mesh_set_edge_count(patch.mesh, patch.edges.count - 1));
    for (int i = 1; i < patch.edges.count; i++)
        TRY(orvel_mesh_set_edge_vertices(patch.mesh, i, patch.edges[i].vertices));
    return status_ok;
}

int structured_quad_patch_write_balanced(structured_quad_patch &patch, int columns, int rows, int rings)
{
    const polygon_grid grid{patch.loop, columns, rows, rings};
    int count = 0;
    TRY(orvel_mesh_set_quadrangle_count(patch.mesh, grid.n * rings + columns * rows));
    for (int j = 1; j <= rows; j++)
        for (int i = 1; i <= columns; i++)
            TRY(write_quadrangle(patch, ++count, grid.block(i, j), grid.block(i + 1, j), grid.block(i + 1, j + 1),
                                 grid.block(i, j + 1)));
    for (int r = 1; r <= rings; r++)
        for (int k = 1; k <= grid.n; k++) {
            const int next = k % grid.n + 1;
            TRY(write_quadrangle(patch, ++count, grid.ring(r - 1, k), grid.ring(r - 1, next), grid.ring(r, next),
                                 grid.ring(r, k)));
        }
    return status_ok;
}
