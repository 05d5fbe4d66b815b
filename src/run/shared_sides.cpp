// Faces are meshed one by one. Where two of them meet at a thin wedge, or run side by side, both may join the same two
// points of their boundaries by a side across the face, and a face may do so where another one has a segment of a
// curve. In space that is one side with three elements or more. All but one of these sides get a vertex in their
// middle, and so do the corresponding sides of periodic faces.
#include "run/shared_sides.h"

#include "foundation/geometry.h"
#include "foundation/surface_inverse.h"
#include "foundation/thread_pool.h"
#include "run/face_segments.h"
#include "run/periodic_mesh.h"
#include "run/run.h"
#include "sizing/process.h"

#include <algorithm>

constexpr int box_corners = 4; // behind the vertices of a face mesh

namespace
{

// A side that two elements of a face have in common, between two vertices of its boundary.
struct inner_side {
    int face;
    int ends[2];  // vertices of the face mesh
    int next = 0; // number of the one before it between the same two points, 0 for none
    bool is_to_part = false;
};

// Points at both ends, in any order. Those of a strip are numbered along one bank and back along the other: the sum
// that pairs are looked up by would be the same for all sides across it.
struct side_ends : unordered_pair {
    constexpr side_ends() = default;
    constexpr side_ends(const int_pair &ends) : unordered_pair(ends) {}
};

constexpr uint32_t hash_code(const side_ends &k)
{
    return hash_absolute(static_cast<uint32_t>(k.a) + static_cast<uint32_t>(k.b) +
                         2 * static_cast<uint32_t>(std::max(k.a, k.b)));
}

struct side_search {
    dcm &model;
    buffer<inner_side> sides{};        // by number less 1
    hash_table<side_ends, int> last{}; // the last side there, by number
    buffer<uint8_t> is_end{};          // of every point: some side ends there
};

} // namespace

// ---- Search ----

// Finds the inner sides of a face. Most segments of its boundary join two vertices that follow each other.
static int find_sides(const dcm &model, int index, buffer<inner_side> &sides)
{
    const dcm_face &face = model.faces[index];
    const int boundary_count = face.mesh->boundary_point_count;
    buffer<uint8_t> joined; // whether a segment runs from a vertex to the next one
    pair_hash others;       // the other segments
    TRY(joined.resize(boundary_count + 1));
    TRY(hash_resize(others, 2 * face.edges.count, 2 * face.edges.count));
    TRY(for_each_segment(face, [&](const dcm_edge &, int, int start, int end) -> int {
        if (std::abs(start - end) != 1)
            return hash_stored(hash_insert(others, {start, end}));
        joined[std::min(start, end)] = 1;
        return status_ok;
    }));
    for (int i = 0; i < face.mesh->face_element_count; i++) {
        const dcm_element &element = face.mesh->elements[i];
        for (int k = 0; k < element.kind; k++) {
            const int a = element.vertices[k], b = element.vertices[k + 1 == element.kind ? 0 : k + 1];
            if (a > b || b > boundary_count || (b == a + 1 && joined[a]) || hash_find(others, {a, b}))
                continue; // both elements have it, in opposite senses
            TRY(sides.append({index, {a, b}}));
        }
    }
    return status_ok;
}

static int collect_sides(side_search &search)
{
    struct found_sides {
        int status = status_ok;
        buffer<inner_side> sides;
    };
    records<found_sides> found; // by face
    const records<dcm_face> &faces = search.model.faces;
    TRY(found.make(faces.count));
    run_in_parallel(pass_thread_count(search.model), faces.count, [&](int i) {
        if (faces[i].mesh && faces[i].mesh->face_element_count > 0)
            found[i].status = find_sides(search.model, i, found[i].sides);
    });
    for (const found_sides &of_face : found) {
        TRY(of_face.status);
        for (const inner_side &side : of_face.sides)
            TRY(search.sides.append(side));
    }
    return status_ok;
}

static int_pair points_of(const dcm &model, const inner_side &side)
{
    const dcm_face &face = model.faces[side.face];
    return {face.point_of(side.ends[0]), face.point_of(side.ends[1])};
}

// Chains the sides between the same two points.
static int join_sides(side_search &search)
{
    const int count = search.sides.count;
    TRY(hash_resize(search.last, count, count));
    TRY(search.is_end.resize(search.model.point_count()));
    for (int i = 0; i < count; i++) {
        const int_pair ends = points_of(search.model, search.sides[i]);
        if (const int *before = hash_value(search.last, ends))
            search.sides[i].next = *before;
        TRY(hash_stored(hash_set(search.last, ends, i + 1)));
        search.is_end[ends.a] = search.is_end[ends.b] = 1;
    }
    return status_ok;
}

static void part(side_search &search, int number)
{
    for (; number; number = search.sides[number - 1].next)
        search.sides[number - 1].is_to_part = true;
}

static void part_all_between(side_search &search, int a, int b)
{
    if (search.is_end[a] && search.is_end[b])
        if (const int *number = hash_value(search.last, int_pair{a, b}))
            part(search, *number);
}

// Calls `visit` with the other faces that have the same mesh as one. Ends at the first answer but status_ok.
template <class visitor> static int for_each_image(const dcm_face &face, visitor visit)
{
    dcm &model = *face.model;
    const periodic_mesh_classes *periodicity = model.periodicity.get();
    const int *number = periodicity ? hash_value(periodicity->face_class_of, face.id) : nullptr;
    if (!number)
        return status_ok;
    for (const int id : multimap_items_of_id(periodicity->face_classes, *number)) {
        const int *index = hash_value(periodicity->face_index_of, id);
        if (!index || *index == face.index)
            continue;
        dcm_face &image = model.faces[*index];
        if (image.mesh && image.mesh->face_element_count == face.mesh->face_element_count)
            TRY(visit(image));
    }
    return status_ok;
}

// A given element stays whole, and so do those that correspond.
static bool may_change(const dcm_face &face)
{
    const auto check = [](const dcm_face &one) {
        int32_t imposed = 0;
        TRY(orvel_cad_face_geometry_is_imposed(one.cad, &imposed));
        return imposed ? status_error : status_ok;
    };
    return check(face) == status_ok && for_each_image(face, check) == status_ok;
}

// Marks the sides that must get a vertex: every one that lies along a segment, and else all but one.
static void choose_sides(side_search &search)
{
    const dcm &model = search.model;
    for (const dcm_face &face : model.faces)
        for (const dcm_edge &edge : face.edges)
            for (int i = 1; i < edge.points.count; i++)
                part_all_between(search, edge.points[i - 1], edge.points[i]);
    for (const dcm_polygonal_face &face : model.polygonal_faces)
        for (int k = 0; k < face.side_count; k++)
            part_all_between(search, face.points[k], face.points[(k + 1) % face.side_count]);
    for (int id = 1; id <= search.last.count(); id++) {
        const int last = search.last.value(id);
        if (!search.sides[last - 1].next)
            continue; // the only one between its points
        int kept = last;
        for (int number = last; number; number = search.sides[number - 1].next)
            if (!may_change(model.faces[search.sides[number - 1].face]))
                kept = number;
        if (search.sides[kept - 1].is_to_part)
            continue; // along a segment
        part(search, last);
        search.sides[kept - 1].is_to_part = false;
    }
}

// ---- Change ----

namespace
{

// A face whose sides are parted.
struct face_editor {
    dcm_face &face;
    ordered_pair_map elements{}; // side in the sense of an element -> that element
    buffer<vec2> corners{};      // of the box, taken from behind the vertices
    int given_vertices = 0;      // before the change

    dcm_face_mesh &mesh() { return *face.mesh; }
    const vec3 &xyz(int vertex) const { return face.model->xyz[face.point_of(vertex)]; }

    int add_sides(int element)
    {
        const dcm_element &e = mesh().elements[element];
        for (int k = 0; k < e.kind; k++)
            TRY(hash_stored(hash_set(elements, {e.vertices[k], e.vertices[(k + 1) % e.kind]}, element)));
        return status_ok;
    }

    // Takes the corners of the box away.
    int begin()
    {
        dcm_face_mesh &m = mesh();
        given_vertices = m.vertex_count;
        TRY(corners.reserve(box_corners));
        for (int i = m.vertex_count; i < m.uv.count; i++)
            TRY(corners.append(m.uv[i]));
        m.uv.count = m.vertex_count;
        return status_ok;
    }

    int find_sides()
    {
        const dcm_face_mesh &m = mesh();
        TRY(hash_resize(elements, 3 * m.face_element_count, 4 * m.face_element_count));
        for (int i = 0; i < m.face_element_count; i++)
            TRY(add_sides(i));
        return status_ok;
    }

    // Puts the corners of the box behind the vertices again.
    int end()
    {
        dcm_face_mesh &m = mesh();
        for (const vec2 &corner : corners)
            TRY(m.uv.append(corner));
        for (int i = m.face_element_count; i < m.elements.count; i++)
            for (int &v : m.elements[i].vertices)
                v += v > given_vertices ? m.vertex_count - given_vertices : 0;
        return status_ok;
    }
};

// The elements that take the place of two: at most six triangles around the new vertex.
struct new_elements {
    int count = 0;
    dcm_element elements[6];
    double worst = 0; // shape

    void add(std::initializer_list<int> vertices)
    {
        dcm_element &e = elements[count++];
        e.kind = static_cast<int>(vertices.size());
        std::copy(vertices.begin(), vertices.end(), e.vertices);
    }
};

} // namespace

// Whether a triangle lies on its surface, and not on its back or beside the face. Coarse elements may go half the way
// round a pipe: only the surface between its corners tells.
static bool faces_out(const face_editor &editor, const int (&vertices)[3], const vec3 &normal)
{
    const dcm_face_mesh &mesh = *editor.face.mesh;
    const vec2 &a = mesh.uv_of(vertices[0]), &b = mesh.uv_of(vertices[1]), &c = mesh.uv_of(vertices[2]);
    const vec2 middle = (a + b + c) / 3;
    vec3 xyz, su, sv;
    return orient2d(a, b, c) > 0 &&
           orvel_cad_face_surface(editor.face.cad, middle.data(), xyz.data(), su.data(), sv.data(), nullptr, nullptr,
                                  nullptr) == status_ok &&
           dot(cross(su, sv), normal) > 0;
}

// The worst shape of the triangles that the corners of an element make; infinite when one is turned over.
static double worst_shape(const face_editor &editor, const dcm_element &element)
{
    double worst = 0;
    for (int k = 0; k < (element.kind == 3 ? 1 : element.kind); k++) {
        const int corners[3] = {element.vertices[(k + element.kind - 1) % element.kind], element.vertices[k],
                                element.vertices[(k + 1) % element.kind]};
        const vec3 &a = editor.xyz(corners[0]), &b = editor.xyz(corners[1]), &c = editor.xyz(corners[2]);
        if (!faces_out(editor, corners, cross(b - a, c - a)))
            return INFINITY;
        worst = std::max(worst, triangle_shape_quality(a, b, c));
    }
    return worst;
}

// Joins the new vertex to the corners of a ring, from one of them on: by quadrangles where there are any, and else by
// triangles.
static new_elements fill_ring(const face_editor &editor, const int *ring, int count, int centre, int first, bool quads)
{
    new_elements made;
    const auto corner = [&](int i) { return ring[(first + i) % count]; };
    for (int i = 0; i < count;) {
        const bool quad = quads && i + 2 <= count;
        if (quad)
            made.add({centre, corner(i), corner(i + 1), corner(i + 2)});
        else
            made.add({centre, corner(i), corner(i + 1)});
        i += quad ? 2 : 1;
    }
    for (int i = 0; i < made.count; i++)
        made.worst = std::max(made.worst, worst_shape(editor, made.elements[i]));
    return made;
}

// The way that leaves the best shape to the worst of them.
static new_elements join_to_ring(const face_editor &editor, const int *ring, int count, int centre)
{
    new_elements best;
    best.worst = INFINITY;
    for (int first = 0; first < count && count > 4; first++)
        if (const new_elements made = fill_ring(editor, ring, count, centre, first, true); made.worst < best.worst)
            best = made;
    return best.count > 0 ? best : fill_ring(editor, ring, count, centre, 0, false);
}

// Takes a new vertex in a side into the face mesh and the model: the place of the surface nearest to a given one, or
// that in the middle of the parameters.
static int add_vertex(face_editor &editor, int a, int b, const vec3 *near, int &vertex)
{
    dcm_face &face = editor.face;
    dcm &model = *face.model;
    const int point = model.point_count(), pa = face.point_of(a), pb = face.point_of(b);
    vec2 uv = 0.5 * (face.mesh->uv_of(a) + face.mesh->uv_of(b));
    vec3 xyz;
    surface_projection search;
    search.near[0] = &face.mesh->uv_of(a);
    search.near[1] = &face.mesh->uv_of(b);
    const int status =
        near ? surface_newton_project(face.cad, *near, uv, xyz, 0, &search) : surface_point(face.cad, uv, xyz);
    if (status != status_ok)
        xyz = 0.5 * (model.xyz[pa] + model.xyz[pb]); // better beside the surface than a side of four elements
    TRY(face.points.reserve(face.points.count + 1));
    TRY(face.mesh->uv.reserve(face.mesh->uv.count + 1));
    TRY(dcm_points_resize(model, point + 1));
    (void)face.points.append(point);
    (void)face.mesh->uv.append(uv);
    vertex = ++face.mesh->vertex_count;
    model.xyz[point] = xyz;
    for (buffer<aniso_metric> *sizes : {&model.sizes, &model.boundary_sizes}) {
        (*sizes)[point] = (*sizes)[pa];
        if (!model.run->params.anisotropic())
            (*sizes)[point].size() = 0.5f * ((*sizes)[pa].size() + (*sizes)[pb].size());
    }
    return status_ok;
}

static void remove_last_vertex(dcm_face &face)
{
    face.points.count--;
    face.mesh->uv.count--;
    face.mesh->vertex_count--;
    (void)dcm_points_resize(*face.model, face.model->point_count() - 1);
}

// Puts new elements where two were. The first two take their places, the others come before the elements outside the
// face.
static int replace_elements(dcm_face_mesh &mesh, const int (&old)[2], const new_elements &made)
{
    const int outside = mesh.face_element_count, added = made.count - 2;
    TRY(mesh.elements.resize(mesh.elements.count + added));
    std::copy_backward(mesh.elements.data + outside, mesh.elements.end() - added, mesh.elements.end());
    for (int i = 0; i < made.count; i++) {
        dcm_element &element = mesh.elements[i < 2 ? old[i] : outside + i - 2];
        element = made.elements[i];
        element.region = dcm_region_inside;
    }
    mesh.face_element_count += added;
    return status_ok;
}

namespace
{

// A side that got a vertex, with the two elements that it had.
struct parted_side {
    const dcm_face &face;
    int ends[2], centre;
    int old[2];
    dcm_element given[2];
    new_elements made;
};

} // namespace

// The place in another face that corresponds to that of the new vertex.
static int find_place(const dcm_face &image, const parted_side &side, vec3 &place)
{
    int_map links;
    periodic_transform transform;
    TRY(hash_resize(links, image.points.count, image.points.count));
    TRY(periodic_mesh_link_boundary_points(image, side.face, links));
    TRY(periodic_mesh_compute_transform(image, side.face, links, transform));
    place = periodic_mesh_image_of(transform, side.face.model->xyz[side.face.point_of(side.centre)]);
    return status_ok;
}

// Parts the corresponding side of another face. Its elements have the same numbers, and their corners stand in
// the same order, or from the first one on in the opposite one.
static int part_image(dcm_face &face, const parted_side &side)
{
    face_editor image{face};
    TRY(image.begin());
    const auto find = [&](int vertex, int element, bool turned) {
        const dcm_element &from = side.given[element], &to = image.mesh().elements[side.old[element]];
        const int k = static_cast<int>(std::find(from.vertices, from.vertices + from.kind, vertex) - from.vertices);
        return k == from.kind ? 0 : to.vertices[turned ? (from.kind - k) % from.kind : k];
    };
    const bool turned =
        std::any_of(side.ends, side.ends + 2, [&](int end) { return find(end, 0, false) != find(end, 1, false); });
    const int ends[2] = {find(side.ends[0], 0, turned), find(side.ends[1], 0, turned)};
    vec3 place = 0.5 * (image.xyz(ends[0]) + image.xyz(ends[1])); // unless the faces tell
    int centre;
    if (find_place(face, side, place) == status_no_memory)
        return status_no_memory;
    TRY(add_vertex(image, ends[0], ends[1], &place, centre));
    new_elements made = side.made;
    for (int i = 0; i < made.count; i++) {
        dcm_element &e = made.elements[i];
        for (int k = 0; k < e.kind; k++) {
            const int in_first = find(e.vertices[k], 0, turned);
            e.vertices[k] = e.vertices[k] == side.centre ? centre
                            : in_first                   ? in_first
                                                         : find(e.vertices[k], 1, turned);
        }
        if (turned)
            std::reverse(e.vertices + 1, e.vertices + e.kind);
    }
    TRY(replace_elements(image.mesh(), side.old, made));
    return image.end();
}

// Leaves a side as it is where parting it would turn an element over.
static int part_side(face_editor &editor, const inner_side &shared)
{
    const int a = shared.ends[0], b = shared.ends[1];
    buffer<dcm_element> &elements = editor.mesh().elements;
    const int *first = hash_value(editor.elements, {a, b}), *second = hash_value(editor.elements, {b, a});
    if (!first || !second || // parted with that of a corresponding face
        elements[*first].region != dcm_region_inside || elements[*second].region != dcm_region_inside)
        return status_ok;
    const int old[2] = {*first, *second};

    // The other corners of both elements, around the side.
    int ring[6], count = 0;
    for (int side = 0; side < 2; side++) {
        const dcm_element &e = elements[old[side]];
        const int from = side ? a : b;
        const int at = static_cast<int>(std::find(e.vertices, e.vertices + e.kind, from) - e.vertices);
        for (int k = 0; k < e.kind - 1; k++)
            ring[count++] = e.vertices[(at + k) % e.kind];
    }
    // Where the side cuts through a pipe or a ball, the nearest place may lie on the wall beyond it.
    const vec3 middle = 0.5 * (editor.xyz(a) + editor.xyz(b));
    int centre;
    new_elements best;
    for (const vec3 *near = &middle;; near = nullptr) {
        TRY(add_vertex(editor, a, b, near, centre));
        best = join_to_ring(editor, ring, count, centre);
        if (best.worst < INFINITY)
            break;
        remove_last_vertex(editor.face);
        if (!near)
            return status_ok;
    }
    const parted_side parted = {editor.face, {a, b}, centre, {old[0], old[1]}, {elements[old[0]], elements[old[1]]},
                                best};
    TRY(for_each_image(editor.face, [&](dcm_face &image) { return part_image(image, parted); }));
    const int outside = editor.mesh().face_element_count;
    TRY(replace_elements(editor.mesh(), old, best));
    for (int i = 0; i < best.count; i++)
        TRY(editor.add_sides(i < 2 ? old[i] : outside + i - 2));
    return status_ok;
}

static int part_sides_of_face(dcm_face &face, const inner_side *sides, int count)
{
    face_editor editor{face};
    TRY(editor.begin());
    TRY(editor.find_sides());
    for (int i = 0; i < count; i++)
        if (sides[i].is_to_part)
            TRY(part_side(editor, sides[i]));
    return editor.end();
}

static int part_sides(side_search &search)
{
    const buffer<inner_side> &sides = search.sides;
    for (int i = 0, last = 0; i < sides.count; i = last) {
        bool any = false;
        for (last = i; last < sides.count && sides[last].face == sides[i].face; last++)
            any |= sides[last].is_to_part;
        if (any && may_change(search.model.faces[sides[i].face]))
            TRY(part_sides_of_face(search.model.faces[sides[i].face], &sides[i], last - i));
    }
    return status_ok;
}

int surface_mesher_part_shared_sides(dcm &model)
{
    side_search search{model};
    TRY(collect_sides(search));
    if (search.sides.empty())
        return status_ok;
    TRY(join_sides(search));
    choose_sides(search);
    return part_sides(search);
}
