// Sizes and remesh marks between two passes: whatever the gradation did on one side of a periodicity happens on the
// other sides too. Points correspond by their place in the meshes of their faces and edges, which are copies of each
// other; a face or an edge whose copy failed has fewer points than the others of its class.

#include "run/periodic_mesh.h"

#include "run/run.h"
#include "sizing/process.h"

constexpr int reported_from = 4; // verbose level

namespace
{

// Gives groups of points the smallest of their sizes, value by value.
struct size_sync {
    dcm &model;
    aniso_metric *sizes;
    int count; // sizes of a record: one, or three
    size_stamp *stamps = nullptr;
    size_stamp stamp = 0;
    double change = 0; // the largest relative decrease so far

    // A size of 0 or below is unset: it constrains nobody.
    void lower(int point, float smallest[3]) const
    {
        for (int i = 0; i < count; i++)
            if (const float size = sizes[point].sizes[i]; size > 0 && size < smallest[i])
                smallest[i] = size;
    }

    // Tells whether a size of the point changed.
    bool assign(int point, const float smallest[3])
    {
        bool changed = false;
        for (int i = 0; i < count; i++) {
            float &size = sizes[point].sizes[i];
            if (smallest[i] == INFINITY || size == smallest[i])
                continue;
            if (size != 0) // a negative one is filled, as a whole change
                change = std::max(change, size < 0 ? 1 : (static_cast<double>(size) - smallest[i]) / size);
            size = smallest[i];
            changed = true;
        }
        return changed;
    }

    void mark(int point)
    {
        if (stamps)
            stamps[point] = stamp;
    }

    void assign_group(const buffer<int> &group)
    {
        float smallest[3] = {INFINITY, INFINITY, INFINITY};
        for (const int point : group)
            lower(point, smallest);
        for (const int point : group) {
            assign(point, smallest);
            mark(point);
        }
    }
};

// The points of a face or an edge of a class, in the order of the class.
struct member_points {
    const int *points;
    int count;
    bool reversed;
};

} // namespace

// Synchronises the first points of all members, then their second ones, and so on.
static int sync_members(size_sync &sync, const buffer<member_points> &members, buffer<int> &group)
{
    int longest = 0;
    for (const member_points &member : members)
        longest = std::max(longest, member.count);
    TRY(group.reserve(members.count));
    for (int k = 0; k < longest; k++) {
        group.clear();
        for (const member_points &member : members)
            if (k < member.count)
                TRY(group.append(member.points[member.reversed ? member.count - 1 - k : k]));
        sync.assign_group(group);
    }
    return status_ok;
}

static int sync_faces(size_sync &sync, buffer<member_points> &members, buffer<int> &group)
{
    const periodic_mesh_classes &classes = *sync.model.periodicity;
    for (int c = 1; c <= classes.face_classes.keys.count(); c++) {
        members.clear();
        for (const int id : multimap_items_of_id(classes.face_classes, c)) {
            const int *index = hash_value(classes.face_index_of, id);
            const dcm_face *face = index ? &sync.model.faces[*index] : nullptr;
            if (!face || !face->mesh || (face->flags & dcm_face_not_meshed))
                continue;
            const int boundary = face->mesh->boundary_point_count;
            TRY(members.append({face->points.data + boundary, face->points.count - boundary, false}));
        }
        TRY(sync_members(sync, members, group));
    }
    return status_ok;
}

static int sync_edges(size_sync &sync, buffer<member_points> &members, buffer<int> &group)
{
    const dcm &model = sync.model;
    const periodic_mesh_classes &classes = *model.periodicity;
    for (int c = 1; c <= classes.edge_classes.keys.count(); c++) {
        members.clear();
        int direction = 0; // of the first member
        for (const int id : multimap_items_of_id(classes.edge_classes, c)) {
            const int_pair *use = nullptr;
            if (!multimap_get_nth(model.curves, multimap_key_id(model.curves, id), 1, use))
                return status_error;
            const dcm_edge &edge = dcm_edge_of(model, *use);
            if (members.empty())
                direction = edge.direction;
            TRY(members.append({edge.points.data, edge.points.count, edge.direction != direction}));
        }
        TRY(sync_members(sync, members, group));
    }
    return status_ok;
}

static int sync_vertices(size_sync &sync)
{
    const dcm &model = sync.model;
    const periodic_mesh_classes &classes = *model.periodicity;
    buffer<float> smallest; // three values a class
    TRY(smallest.resize(3 * (classes.point_classes.keys.count() + 1)));
    smallest.fill(INFINITY);
    for (int i = 0; i < model.vertex_points.count; i++)
        if (const int *number = hash_value(classes.point_class_of, model.vertex_points[i].id))
            sync.lower(i, &smallest[3 * *number]);
    for (int i = 0; i < model.vertex_points.count; i++)
        if (const int *number = hash_value(classes.point_class_of, model.vertex_points[i].id))
            if (sync.assign(i, &smallest[3 * *number]))
                sync.mark(i);
    return status_ok;
}

static int sync_all(size_sync sync, double &change)
{
    change = 0;
    if (!(sync.model.flags & dcm_periodic) || !sync.model.periodicity)
        return status_ok;
    buffer<member_points> members;
    buffer<int> group;
    TRY(sync_faces(sync, members, group));
    TRY(sync_edges(sync, members, group));
    TRY(sync_vertices(sync));
    change = sync.change;
    if (sync.model.run->verbose >= reported_from)
        veldra_message_format(*sync.model.run, "pmove max : %lf\n", change);
    return status_ok;
}

int periodic_mesh_sync_iso_sizes(dcm &model, aniso_metric *sizes, double &change)
{
    return sync_all({model, sizes, 1}, change);
}

int periodic_mesh_sync_aniso_sizes(dcm &model, aniso_metric *metrics, size_stamp *stamps, size_stamp stamp,
                                   double &change)
{
    return sync_all({model, metrics, 3, stamps, stamp}, change);
}

// ---- Remesh marks ----

int periodic_mesh_propagate_remesh_flags(dcm &model)
{
    if (!(model.flags & dcm_periodic) || !model.periodicity)
        return status_ok;
    const periodic_mesh_classes &classes = *model.periodicity;
    for (int c = 1; c <= classes.edge_classes.keys.count(); c++) {
        bool marked = false;
        for (const int id : multimap_items_of_id(classes.edge_classes, c)) {
            if (!multimap_key_id(model.curves, id))
                return status_error;
            for (const int_pair &use : multimap_items(model.curves, id))
                marked = marked || (dcm_edge_of(model, use).flags & dcm_edge_remesh);
        }
        if (!marked)
            continue;
        for (const int id : multimap_items_of_id(classes.edge_classes, c)) // on all their faces, which are meshed anew
            for (const int_pair &use : multimap_items(model.curves, id))
                dcm_edge_of(model, use).flags |= dcm_edge_remesh;
    }
    dcm_mark_faces_of_flagged_edges(model);

    buffer<char> marked; // per face class
    TRY(marked.resize(classes.face_classes.keys.count() + 1));
    for (const dcm_face &face : model.faces)
        if (const int *number = hash_value(classes.face_class_of, face.id); number && (face.flags & dcm_face_to_mesh))
            marked[*number] = 1;
    for (dcm_face &face : model.faces)
        if (const int *number = hash_value(classes.face_class_of, face.id); number && marked[*number])
            face.flags |= dcm_face_to_mesh;
    return status_ok;
}
