// The regions between ridges that lie in one plane. Each region is visited once: its plane is that of all its faces
// together, and it is one class or none. What has a crack is left to the patches that are laid flat: these can be cut.
#include "foundation/geometry.h"
#include "foundation/grid.h"
#include "mesh2cad/classes/classes.h"
#include "mesh2cad/classes/classify.h"
#include "mesh2cad/triangle_shape.h"

constexpr double tolerance = 3e-6; // of the model size: coordinates of six digits may be off by as much

struct plane_search {
    mesh2cad_context &context;
    int stamp = 0;
    int_vector region;
    int plane_faces = 0, dropped = 0;
};

// The faces without a class that no ridge parts from the first one.
static int collect_region(plane_search &search, int first)
{
    mesh2cad_context &context = search.context;
    search.region.clear();
    context.face(first).stamp = search.stamp;
    TRY(search.region.append(first));
    for (int i = 0; i < search.region.count; i++) {
        const mesh2cad_working_face &f = context.face(search.region[i]);
        for (int k = 0; k < 3; k++) {
            const int g = f.neighbours[k];
            if (g == 0 || f.ridge[k] || context.face(g).in_class || context.face(g).stamp == search.stamp)
                continue;
            context.face(g).stamp = search.stamp;
            TRY(search.region.append(g));
        }
    }
    return status_ok;
}

// The plane with the mean normal of the region, weighted by area, through its centre. Faces may be turned either way.
static mesh2cad_plane plane_of(const plane_search &search, int &largest)
{
    const mesh2cad_context &context = search.context;
    const auto area_vector = [&context](int id) {
        const mesh2cad_working_face &f = context.face(id);
        return cross(context.corner(f, 2) - context.corner(f, 0), context.corner(f, 1) - context.corner(f, 0));
    };
    largest = search.region[0];
    for (const int id : search.region)
        if (length2(area_vector(id)) > length2(area_vector(largest)))
            largest = id;
    const vec3 side = area_vector(largest), origin = context.corner(context.face(largest), 0);
    vec3 normal, centre;
    double area = 0;
    for (const int id : search.region) {
        const mesh2cad_working_face &f = context.face(id);
        const vec3 n = area_vector(id);
        normal += dot(n, side) < 0 ? -n : n;
        area += length(n);
        centre += length(n) / 3 * (context.corner(f, 0) + context.corner(f, 1) + context.corner(f, 2) - 3 * origin);
    }
    return mesh2cad_plane_through(normal, origin + centre / area);
}

static bool lies_in(const plane_search &search, const mesh2cad_plane &plane)
{
    const mesh2cad_context &context = search.context;
    const auto is_off = [&](const vec3 &p) {
        return !(std::fabs(dot(plane.n, p) - plane.d) <= tolerance * context.model_size);
    };
    for (const int id : search.region) {
        const mesh2cad_working_face &f = context.face(id);
        if ((is_off(context.corner(f, 0)) || is_off(context.corner(f, 1)) || is_off(context.corner(f, 2))) &&
            mesh2cad_face_quality(context, f) <= mesh2cad_quality_sliver)
            return false;
    }
    return true;
}

namespace
{

struct border_side {
    vec2 a, b;
    unordered_pair vertices;

    vec2 low() const { return {std::min(a.x, b.x), std::min(a.y, b.y)}; }
    vec2 high() const { return {std::max(a.x, b.x), std::max(a.y, b.y)}; }
};

} // namespace

// The sides on which the region ends. Feature edges inside it come twice.
static int collect_border(const plane_search &search, const mesh2cad_plane &plane, buffer<border_side> &sides)
{
    const mesh2cad_context &context = search.context;
    for (const int id : search.region) {
        const mesh2cad_working_face &f = context.face(id);
        for (int k = 0; k < 3; k++)
            if (!f.neighbours[k] || f.ridge[k])
                TRY(sides.append(
                    {plane.uv(context.corner(f, (k + 1) % 3)), plane.uv(context.corner(f, (k + 2) % 3)), f.side(k)}));
    }
    return status_ok;
}

// Whether the border runs along itself: at a crack without width, whose banks have vertices of their own. One plane has
// no room for both.
static int find_crack(const plane_search &search, const mesh2cad_plane &plane, bool &found)
{
    buffer<border_side> sides;
    found = false;
    TRY(collect_border(search, plane, sides));
    if (sides.empty())
        return status_ok;
    vec2 low = sides[0].low(), high = sides[0].high();
    for (const border_side &side : sides)
        for (int axis = 0; axis < 2; axis++) {
            low[axis] = std::min(low[axis], side.low()[axis]);
            high[axis] = std::max(high[axis], side.high()[axis]);
        }
    const owned<grid2d> grid = grid2d_new(low, high, sides.count, 2 * sides.count, 0);
    if (!grid)
        return status_no_memory;
    for (int i = 0; i < sides.count; i++)
        TRY(grid2d_insert_box(*grid, sides[i].low(), sides[i].high(), i));
    for (int i = 0; i < sides.count && !found; i++) {
        const double side = length(sides[i].b - sides[i].a); // a short one is near those beside it
        const double margin = std::min(tolerance * search.context.model_size, 0.01 * side);
        const vec2 middle = 0.5 * (sides[i].a + sides[i].b), around{margin, margin};
        grid2d_box_iter it;
        grid2d_box_iter_begin(it, *grid, middle - around, middle + around);
        while (!found && grid2d_box_iter_next(it)) {
            const border_side &other = sides[it.item()];
            double place;
            found = !(other.vertices == sides[i].vertices) &&
                    point_segment_dist2_2d(middle, other.a, other.b, place) <= margin * margin;
        }
    }
    return status_ok;
}

static int make_class(plane_search &search, const mesh2cad_plane &plane, int largest)
{
    mesh2cad_context &context = search.context;
    mesh2cad_class *c = mesh2cad_class_add(context, mesh2cad_class_plane);
    if (!c)
        return status_no_memory;
    c->plane = plane;
    c->orientation = mesh2cad_turn_in_plane(context, context.face(largest), plane);
    for (const int id : search.region)
        TRY(mesh2cad_class_take(context, *c, id));
    search.plane_faces += search.region.count;
    mesh2cad_trace(context, 70, " Class : face count = %ld area = %e (/%e)\n", search.region.count, -1., -1.);
    mesh2cad_trace(context, 30, " apc : %ld / %ld =  %lf %% || (%ld) \n", search.plane_faces, context.faces.count,
                   100. * search.plane_faces / context.faces.count, search.dropped);
    return status_ok;
}

int mesh2cad_plane_classes(mesh2cad_context &context)
{
    plane_search search{context, mesh2cad_new_stamp(context), {}, 0, 0};
    for (int seed = 1; seed <= context.faces.count; seed++) {
        const mesh2cad_working_face &f = context.face(seed);
        if (f.in_class || f.stamp == search.stamp || mesh2cad_face_quality(context, f) > mesh2cad_quality_seed)
            continue;
        TRY(collect_region(search, seed));
        int largest = 0;
        const mesh2cad_plane plane = plane_of(search, largest);
        if (!lies_in(search, plane))
            continue;
        if (search.region.count == 1) {
            search.dropped++;
            continue;
        }
        bool has_crack;
        TRY(find_crack(search, plane, has_crack));
        if (!has_crack)
            TRY(make_class(search, plane, largest));
    }
    return status_ok;
}
