// Periodic classes: the pairs of corresponding faces, edges and points that the CAD declares, gathered into the classes
// that they imply. A pair joins two groups; the groups that are left in the end are the classes, so that the order of
// the pairs does not matter.

#include "run/periodic_mesh.h"

#include "sizing/process.h"

constexpr int class_chains = 20; // of a class in its multimap

// ---- What the CAD declares ----

namespace
{

// How the CAD answers for one kind of entity.
struct declared_pairs {
    const char *name; // of the kind
    int (*count)(orvel_cad *cad, int32_t id, int32_t *count);
    int (*partner)(orvel_cad *cad, int32_t id, int32_t i, int32_t *partner);
};

constexpr declared_pairs face_pairs = {"face", orvel_cad_get_face_id_periodicity_count,
                                       orvel_cad_get_face_id_periodicity};

constexpr declared_pairs edge_pairs = {
    "edge", orvel_cad_get_edge_id_periodicity_count, [](orvel_cad *cad, int32_t id, int32_t i, int32_t *partner) {
        int32_t faces[2], orientation;
        return orvel_cad_get_edge_id_periodicity(cad, id, i, &faces[0], &faces[1], partner, &orientation);
    }};

constexpr declared_pairs point_pairs = {
    "point", orvel_cad_get_point_id_periodicity_count, [](orvel_cad *cad, int32_t id, int32_t i, int32_t *partner) {
        int32_t edges[2];
        return orvel_cad_get_point_id_periodicity(cad, id, i, &edges[0], &edges[1], partner);
    }};

// The entities of one kind that have partners, in the order in which they were met. The value of each is the entry of
// an earlier one of its group, or its own.
struct id_groups {
    const declared_pairs &pairs;
    int_set existing; // ids of the model
    int_set missing;  // ids that only periodicities name
    int_map leaders;

    explicit id_groups(const declared_pairs &kind) : pairs(kind) {}
    int make(int expected)
    {
        expected = std::max(1, expected);
        TRY(hash_resize(existing, expected, expected));
        TRY(hash_resize(missing, 1, 0));
        return hash_resize(leaders, expected, 0);
    }
    int add(int id, int &entry)
    {
        entry = hash_insert(leaders, id, leaders.count() + 1);
        return hash_stored(entry);
    }
    int first_of(int entry)
    {
        while (leaders.value(entry) != entry) {
            leaders.value(entry) = leaders.value(leaders.value(entry));
            entry = leaders.value(entry);
        }
        return entry;
    }
    void join(int a, int b)
    {
        a = first_of(a);
        b = first_of(b);
        leaders.value(std::max(a, b)) = std::min(a, b);
    }
};

} // namespace

static int report_missing(const dcm &model, id_groups &groups, int id, int partner)
{
    if (hash_find(groups.missing, partner))
        return status_ok;
    const char *name = groups.pairs.name;
    veldra_message_format(*model.run, "WARNING : %s %ld is to be periodic with %s %ld, which does not exist\n", name,
                          id, name, partner);
    return hash_stored(hash_insert(groups.missing, partner));
}

// Joins an entity with its partners, and tells whether it has any.
static int join_partners(const dcm &model, id_groups &groups, int id, bool &periodic)
{
    int32_t count = 0;
    TRY(groups.pairs.count(model.cad, id, &count));
    periodic = false;
    for (int i = 1; i <= count; i++) {
        int32_t partner = 0;
        TRY(groups.pairs.partner(model.cad, id, i, &partner));
        if (!hash_find(groups.existing, partner)) {
            TRY(report_missing(model, groups, id, partner));
            continue;
        }
        periodic = true;
        int a = 0, b = 0;
        TRY(groups.add(id, a));
        TRY(groups.add(partner, b));
        groups.join(a, b);
    }
    return status_ok;
}

// ---- Classes ----

// Numbers the groups, from 1 in the order of their first members.
static int number_classes(id_groups &groups, int_map &class_of, multimap &classes)
{
    const int members = groups.leaders.count();
    int count = 0;
    for (int entry = 1; entry <= members; entry++)
        count += groups.leaders.value(entry) == entry;
    if (count == 0)
        return status_ok;
    TRY(hash_resize(class_of, members, members));
    TRY(multimap_init(classes, count, count, class_chains, members / count + 1));
    int next = 1;
    for (int entry = 1; entry <= members; entry++) {
        const int first = groups.first_of(entry), id = groups.leaders.key(entry);
        const int number = first == entry ? next++ : *hash_value(class_of, groups.leaders.key(first));
        TRY(hash_stored(hash_set(class_of, id, number)));
        TRY(hash_stored(multimap_insert(classes, number, id)));
    }
    return status_ok;
}

// ---- Directions of edges ----

static const dcm_edge *first_use(const dcm &model, int curve)
{
    const int_pair *use = nullptr;
    return multimap_get_nth(model.curves, multimap_key_id(model.curves, curve), 1, use) ? &dcm_edge_of(model, *use)
                                                                                        : nullptr;
}

// Whether the CAD tells the direction of a curve. Otherwise the import chose one, which an orientation that the CAD
// declares knows nothing of.
static bool has_direction(const dcm &model, const dcm_edge &edge)
{
    int32_t coorientation = 0;
    (void)orvel_cad_edge_get_coorientation(model.curve_specs[edge.curve_index].reference->cad, &coorientation);
    return coorientation != 0;
}

// Whether the point that corresponds to the start of `partner` is the start of `edge` (1) or its end (-1); 0 when the
// points do not tell.
static int compare_starts(const dcm &model, const dcm_edge &edge, const dcm_edge &partner)
{
    int32_t count = 0;
    if (partner.vertex_ids[0] == partner.vertex_ids[1] ||
        orvel_cad_get_point_id_periodicity_count(model.cad, partner.vertex_ids[0], &count) != status_ok)
        return 0;
    for (int i = 1; i <= count; i++) {
        int32_t from = 0, to = 0, point = 0;
        if (orvel_cad_get_point_id_periodicity(model.cad, partner.vertex_ids[0], i, &from, &to, &point) == status_ok &&
            from == partner.id && to == edge.id)
            return (point == edge.vertex_ids[0] ? 1 : -1) * edge.coorientation * partner.coorientation;
    }
    return 0;
}

static int orient_pair(dcm &model, const dcm_edge &edge, const dcm_edge &partner, int &orientation)
{
    veldra_process &run = *model.run;
    if (orientation != 0 && has_direction(model, edge) && has_direction(model, partner))
        return status_ok;
    if (const int found = compare_starts(model, edge, partner)) {
        orientation = found;
        if (run.verbose >= 100)
            veldra_message_format(run, "orient_per between (%ld, %ld) : %ld\n", edge.id, partner.id, found);
        return status_ok;
    }
    if (orientation != 0)
        return status_ok;
    if (partner.vertex_ids[0] == partner.vertex_ids[1])
        veldra_message_format(run, "WARNING : misses orientation between closed edges %ld and %ld\n", partner.id,
                              edge.id);
    else
        veldra_message_format(run, "ERROR, misses some periodicity information\n");
    return status_error;
}

namespace
{

// Edges of a class in groups: how each runs against an earlier one of its group, or against itself.
struct edge_direction {
    int leader = 0; // entry in the table of edges
    int sign = 1;
};

} // namespace

// The first edge of a group, and the direction against it.
static edge_direction direction_of(const buffer<edge_direction> &edges, int entry)
{
    edge_direction found{entry, 1};
    while (edges[found.leader].leader != found.leader) {
        const edge_direction &next = edges[found.leader];
        found = {next.leader, found.sign * next.sign};
    }
    return found;
}

// The declared pairs tie the edges of a class together: along them each one gets its direction against the first.
static int periodic_mesh_close_classes(dcm &model, const ordered_pair_map &declared)
{
    periodic_mesh_classes &classes = *model.periodicity;
    ordered_pair_map &pairs = classes.edge_pair_orientation;
    const int_map &known = classes.edge_class_of;
    if (model.run->verbose >= 100)
        veldra_message_format(*model.run, "closure iteration : %ld\n", 1);
    buffer<edge_direction> edges; // by their entries in the class map
    buffer<int> sizes;            // of the groups
    TRY(edges.resize(known.count() + 1));
    TRY(sizes.resize(known.count() + 1));
    for (int e = 1; e <= known.count(); e++) {
        edges[e] = {e, 1};
        sizes[e] = 1;
    }
    for (int i = 1; i <= declared.count(); i++) {
        const int a = hash_find(known, declared.key(i).a), b = hash_find(known, declared.key(i).b);
        edge_direction to_a = direction_of(edges, a), to_b = direction_of(edges, b);
        if (to_a.leader == to_b.leader)
            continue;
        if (sizes[to_a.leader] < sizes[to_b.leader])
            std::swap(to_a, to_b);
        edges[to_b.leader] = {to_a.leader, to_a.sign * to_b.sign * declared.value(i)};
        sizes[to_a.leader] += sizes[to_b.leader];
    }
    TRY(hash_resize(pairs, std::max(1, known.count()), known.count()));
    for (int c = 1; c <= classes.edge_classes.keys.count(); c++) {
        int first = 0;
        for (const int id : multimap_items_of_id(classes.edge_classes, c)) {
            first = first ? first : id;
            const edge_direction to_first = direction_of(edges, hash_find(known, first));
            const edge_direction to_id = direction_of(edges, hash_find(known, id));
            if (to_first.leader != to_id.leader)
                return status_error;
            if (id != first)
                TRY(hash_stored(hash_set(pairs, {first, id}, to_first.sign * to_id.sign)));
        }
    }
    return status_ok;
}

// The direction in which an edge runs against each of its partners.
static int orient_partners(dcm &model, int id, ordered_pair_map &declared)
{
    const dcm_edge *edge = first_use(model, id);
    int32_t count = 0;
    TRY(orvel_cad_get_edge_id_periodicity_count(model.cad, id, &count));
    for (int i = 1; i <= count; i++) {
        int32_t faces[2], partner_id = 0, orientation = 0;
        TRY(orvel_cad_get_edge_id_periodicity(model.cad, id, i, &faces[0], &faces[1], &partner_id, &orientation));
        const dcm_edge *partner = first_use(model, partner_id);
        if (partner_id == id || !partner)
            continue;
        TRY(orient_pair(model, *edge, *partner, orientation));
        TRY(hash_stored(hash_set(declared, {id, partner_id}, orientation > 0 ? 1 : -1)));
    }
    return status_ok;
}

static int periodic_mesh_orient_edge_pairs(dcm &model)
{
    const periodic_mesh_classes &classes = *model.periodicity;
    ordered_pair_map declared;
    TRY(hash_resize(declared, 2 * classes.edge_class_of.count() + 1, 0));
    for (int c = 1; c <= classes.edge_classes.keys.count(); c++)
        for (const int id : multimap_items_of_id(classes.edge_classes, c))
            TRY(orient_partners(model, id, declared));
    return periodic_mesh_close_classes(model, declared);
}

// ---- The classes of a model ----

int periodic_mesh_build_classes(dcm &model)
{
    model.flags &= ~dcm_periodic;
    model.periodicity.reset();
    id_groups faces(face_pairs), edges(edge_pairs), points(point_pairs);
    TRY(faces.make(model.faces.count));
    TRY(edges.make(model.curve_count()));
    TRY(points.make(model.vertex_points.count));
    for (const dcm_face &face : model.faces)
        TRY(hash_stored(hash_insert(faces.existing, face.id)));
    for (int curve = 1; curve <= model.curve_count(); curve++)
        TRY(hash_stored(hash_insert(edges.existing, model.curves.keys.key(curve))));
    for (const dcm_vertex_point &point : model.vertex_points)
        TRY(hash_stored(hash_insert(points.existing, point.id)));
    for (dcm_face &face : model.faces) {
        bool periodic = false;
        for (const dcm_face_point &point : face.embedded_points)
            TRY(join_partners(model, points, point.id, periodic));
        for (dcm_edge &edge : face.edges) {
            TRY(join_partners(model, edges, edge.id, periodic));
            edge.flags = periodic ? edge.flags | dcm_edge_periodic : edge.flags & ~dcm_edge_periodic;
            for (const int end : edge.vertex_ids)
                TRY(join_partners(model, points, end, periodic));
        }
        TRY(join_partners(model, faces, face.id, periodic));
        face.flags = periodic ? face.flags | dcm_face_periodic : face.flags & ~dcm_face_periodic;
    }
    if (faces.leaders.count() + edges.leaders.count() + points.leaders.count() == 0)
        return status_ok;

    model.flags |= dcm_periodic;
    model.periodicity = owned<periodic_mesh_classes>::make();
    if (!model.periodicity)
        return status_no_memory;
    periodic_mesh_classes &classes = *model.periodicity;
    TRY(number_classes(points, classes.point_class_of, classes.point_classes));
    TRY(number_classes(edges, classes.edge_class_of, classes.edge_classes));
    TRY(number_classes(faces, classes.face_class_of, classes.face_classes));
    TRY(hash_resize(classes.class_meshed_face, classes.face_classes.keys.count() + 1, 0));
    TRY(hash_resize(classes.face_index_of, model.faces.count, model.faces.count));
    for (const dcm_face &face : model.faces)
        TRY(hash_stored(hash_set(classes.face_index_of, face.id, face.index)));
    return periodic_mesh_orient_edge_pairs(model);
}

void periodic_mesh_leave_class(const dcm_face &face)
{
    periodic_mesh_classes &classes = *face.model->periodicity;
    if (const int *number = hash_value(classes.face_class_of, face.id))
        multimap_remove(classes.face_classes, *number, face.id);
    hash_remove(classes.face_class_of, face.id);
}

// ---- Periodic ids ----

// Points inside the faces: those of a class share their ids, point by point.
static int number_face_points(const dcm &model, periodic_mesh_classes &classes, int &next)
{
    buffer<int> counts, first; // per class: ids that it needs, its first one
    TRY(counts.resize(classes.face_classes.keys.count() + 1));
    TRY(first.resize(counts.count));
    const auto for_each_face = [&](auto visit) {
        for (const dcm_face &face : model.faces)
            if (const int *number = hash_value(classes.face_class_of, face.id); number && face.mesh)
                visit(face, *number, face.mesh->boundary_point_count);
    };
    for_each_face([&](const dcm_face &face, int c, int boundary) {
        counts[c] = std::max(counts[c], face.points.count - boundary);
    });
    for_each_face([&](const dcm_face &face, int c, int boundary) {
        if (!first[c]) {
            first[c] = next;
            next += counts[c];
        }
        for (int k = boundary; k < face.points.count; k++)
            classes.periodic_ids[face.points[k]] = first[c] + k - boundary;
    });
    return status_ok;
}

static void number_edge_points(const dcm &model, periodic_mesh_classes &classes, int &next)
{
    for (int c = 1; c <= classes.edge_classes.keys.count(); c++) {
        const dcm_edge *leader = nullptr;
        int inside = 0; // points of the longest edge
        for (const int id : multimap_items_of_id(classes.edge_classes, c)) {
            const dcm_edge *edge = first_use(model, id);
            if (!edge)
                continue;
            leader = leader ? leader : edge;
            const int last = edge->points.count - 1;
            for (int k = 1; k < last; k++) {
                int &id_of_point = classes.periodic_ids[edge->points[k]];
                if (id_of_point == 0)
                    id_of_point = next + (edge->direction == leader->direction ? k : last - k) - 1;
            }
            inside = std::max(inside, last - 1);
        }
        next += inside;
    }
}

static int number_vertices(const dcm &model, periodic_mesh_classes &classes, int &next)
{
    buffer<int> ids; // per class
    TRY(ids.resize(classes.point_classes.keys.count() + 1));
    for (int i = 0; i < model.vertex_points.count; i++) {
        const int *number = hash_value(classes.point_class_of, model.vertex_points[i].id);
        if (!number)
            continue;
        if (!ids[*number])
            ids[*number] = next++;
        classes.periodic_ids[i] = ids[*number];
    }
    return status_ok;
}

int periodic_mesh_number_points(dcm &model)
{
    if (!model.periodicity)
        return status_ok;
    periodic_mesh_classes &classes = *model.periodicity;
    classes.periodic_ids.clear();
    TRY(classes.periodic_ids.resize(model.point_count()));
    int next = 1;
    TRY(number_face_points(model, classes, next));
    number_edge_points(model, classes, next);
    return number_vertices(model, classes, next);
}
