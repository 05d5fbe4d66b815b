// The elements of the result mesh. Those of a face are counted first, without the ones that have no area, so that all
// faces can be filled at once, each at its place.

#include "run/smesh_assembly.h"
#include "run/smesh_build.h"

#include "foundation/thread_pool.h"

int smesh_proper_corners(const int vertices[4], int kind, int kept[4])
{
    const auto repeats = [&](int i, int j) { return vertices[i] == vertices[j]; };
    const auto keep = [&](int i, int j, int k) {
        kept[0] = i;
        kept[1] = j;
        kept[2] = k;
        return repeats(i, j) || repeats(j, k) || repeats(k, i) ? 0 : 3;
    };
    if (kind == 3)
        return keep(0, 1, 2);
    if (repeats(0, 1))
        return keep(0, 2, 3);
    if (repeats(1, 2) || repeats(0, 2))
        return keep(0, 1, 3);
    if (repeats(2, 3) || repeats(1, 3) || repeats(0, 3))
        return keep(0, 1, 2);
    for (int k = 0; k < 4; k++)
        kept[k] = k;
    return 4;
}

namespace
{

// The elements that a face adds, and where they go.
struct face_part {
    smesh_face_info *info = nullptr;
    int elements = 0;
    int first_element = 0; // from 0
    int first_support = 0; // which its lists follow
    int tag = 0;
    bool fixed = false; // it is one given element
};

// The corners of an element of a face mesh, there and in the result, and those that are left without repetition.
struct local_corners {
    int local[4] = {0}, vertices[4] = {0}, kept[4] = {0, 1, 2};
    int count = 0; // 0 when it has no area
};

} // namespace

static local_corners read_corners(const dcm_face &face, const dcm_element &local)
{
    local_corners corners;
    for (int k = 0; k < local.kind; k++) {
        corners.local[k] = local.vertices[face.orientation < 0 ? local.kind - 1 - k : k];
        corners.vertices[k] = vertex_of(face.point_of(corners.local[k]));
    }
    const int *v = corners.vertices;
    const bool is_plain = local.kind == 3 && v[0] != v[1] && v[1] != v[2] && v[2] != v[0]; // nearly all are
    corners.count = is_plain ? 3 : smesh_proper_corners(v, local.kind, corners.kept);
    return corners;
}

// ---- Count ----

element_count smesh_count_elements(const dcm_face &face)
{
    element_count count;
    for (int i = 0; i < face.mesh->face_element_count && !count.broken; i++) {
        const dcm_element &local = face.mesh->elements[i];
        count.broken = local.kind != 3 && local.kind != 4;
        const int corners = count.broken ? 0 : read_corners(face, local).count;
        count.elements += corners > 0;
        count.supports += corners == 4 ? 2 : corners > 0;
    }
    return count;
}

static int prepare_part(assembly &a, const dcm_face &face, face_part &part)
{
    int32_t tag = 0, fixed = 0;
    TRY(orvel_cad_face_get_tag(face.cad, &tag));
    TRY(orvel_cad_face_geometry_is_imposed(face.cad, &fixed));
    TRY(add_tag(a, tag));
    part.tag = tag;
    part.fixed = fixed != 0;
    if (part.elements == 0)
        return status_ok;
    TRY(smesh_add_face(a.mesh, face.cad, face.hyperpatch_tag, part.info));
    part.info->element_count = part.elements;
    return status_ok;
}

// Finds the places of all faces and makes room for them.
static int place_parts(assembly &a, buffer<face_part> &parts)
{
    int64_t elements = 0, supports = 0;
    TRY(parts.resize(a.model.faces.count));
    for (const dcm_face &face : a.model.faces) {
        face_part &part = parts[face.index];
        const element_count &count = a.element_counts[face.index];
        if (!is_meshed(face))
            continue;
        if (count.broken)
            return status_error;
        part.elements = count.elements;
        TRY(prepare_part(a, face, part));
        part.first_element = static_cast<int>(elements);
        part.first_support = static_cast<int>(supports);
        elements += count.elements;
        supports += count.supports;
        if (supports + a.mesh.lists.count > INT32_MAX)
            return status_no_memory;
    }
    TRY(a.mesh.elements.resize_for_overwrite(static_cast<int>(elements)));
    TRY(a.mesh.element_supports.resize_for_overwrite(static_cast<int>(supports)));
    return status_ok;
}

// ---- Fill ----

static void fill_elements(assembly &a, const dcm_face &face, const face_part &part, int first_list)
{
    smesh &mesh = a.mesh;
    constexpr int second_half[3] = {0, 2, 3}; // of a quadrangle
    const int first_vertex_support = a.first_support[face.index] - 1;
    int place = part.first_element, support = part.first_support;
    for (int i = 0; i < face.mesh->face_element_count; i++) {
        const dcm_element &local = face.mesh->elements[i];
        const local_corners corners = read_corners(face, local);
        if (corners.count == 0)
            continue;
        smesh_element &element = mesh.elements[place++];
        element = {};
        element.corner_count = corners.count;
        element.tag = part.tag;
        for (int k = 0; k < corners.count; k++)
            element.corners[k] = corners.vertices[corners.kept[k]];
        const int halves = corners.count == 4 ? 2 : 1;
        element.supports = {first_list + support, halves, halves};
        element.setup_support_count = halves;
        const auto at = [&](int k) { return first_vertex_support + corners.local[k]; };
        for (int half = 0; half < halves; half++, support++) {
            const int *kept = half == 0 ? corners.kept : second_half;
            mesh.lists[first_list + support] = support;
            mesh.element_supports[support] = {part.info, {at(kept[0]), at(kept[1]), at(kept[2])}, place};
        }
        if (part.fixed)
            set_kind(element, smesh_kind_required);
        else if (local.region == dcm_region_layer)
            set_kind(element, smesh_kind_boundary_layer);
    }
}

// The corners of boundary layers may belong to other faces too.
static void mark_layer_corners(smesh &mesh, const face_part &part)
{
    for (int i = part.first_element; i < part.first_element + part.elements; i++)
        for (int k = 0; kind(mesh.elements[i]) == smesh_kind_boundary_layer && k < mesh.elements[i].corner_count; k++)
            raise_kind(mesh.vertex(mesh.elements[i].corners[k]), smesh_kind_boundary_layer);
}

// Gives the elements of a face the periodic ids of its class; first_ids has the first one of each class, 0 before its
// first face.
static int number_elements(assembly &a, const dcm_face &face, const face_part &part, buffer<int> &first_ids)
{
    smesh &mesh = a.mesh;
    const periodic_mesh_classes *periodicity = a.model.periodicity.get();
    const int *face_class = periodicity ? hash_value(periodicity->face_class_of, face.id) : nullptr;
    if (!face_class)
        return status_ok;
    if (*face_class >= first_ids.count)
        TRY(first_ids.resize(*face_class + 1));
    int &first_id = first_ids[*face_class];
    if (first_id == 0)
        first_id = part.first_element + 1;
    for (int i = 0; i < part.elements; i++)
        mesh.elements[part.first_element + i].periodic_id = first_id + i;
    mesh.largest_element_id = std::max(mesh.largest_element_id, first_id + part.elements - 1);
    return status_ok;
}

static int add_face_elements(assembly &a)
{
    smesh &mesh = a.mesh;
    buffer<face_part> parts;
    buffer<int> first_ids;
    TRY(place_parts(a, parts));
    const int first_list = mesh.lists.count;
    TRY(mesh.lists.resize_for_overwrite(first_list + mesh.element_supports.count));
    run_in_parallel(a.threads, parts.count, [&](int f) {
        dcm_face &face = a.model.faces[f];
        if (is_meshed(face))
            fill_elements(a, face, parts[f], first_list);
        if (a.is_last_use) {
            face.mesh.reset();
            face.points.release();
        }
    });
    for (const dcm_face &face : a.model.faces) {
        const face_part &part = parts[face.index];
        if (a.element_counts[face.index].supports > part.elements)
            mesh.state_flags |= smesh_state_quadrangles;
        if (face.layer_count() > 0)
            mark_layer_corners(mesh, part);
        TRY(number_elements(a, face, part, first_ids));
    }
    return status_ok;
}

// ---- Given elements ----

static int add_polygonal_element(assembly &a, const dcm_polygonal_face &face)
{
    smesh &mesh = a.mesh;
    int32_t tag = 0;
    TRY(orvel_cad_polygonal_face_get_tag(face.cad, &tag));
    TRY(add_tag(a, tag));
    TRY(smesh_reserve(mesh, 0, 0, 1));
    const int i = smesh_new_element(mesh);
    smesh_element &element = mesh.element(i);
    element.tag = tag;
    element.corner_count = face.side_count;
    for (int k = 0; k < face.side_count; k++)
        element.corners[k] = vertex_of(face.points[k]);
    set_kind(element, smesh_kind_required);
    if (face.side_count == 4)
        mesh.state_flags |= smesh_state_quadrangles;
    return smesh_element_add_empty_support(mesh, i);
}

int smesh_assemble_elements(assembly &a)
{
    TRY(add_face_elements(a));
    for (const dcm_polygonal_face &face : a.model.polygonal_faces)
        TRY(add_polygonal_element(a, face));
    return status_ok;
}
