// Discrete CADs: the vertices imposed on edges and wires, found through the entities that these were made from.
#include "core.h"

// Stores a list of vertices and a set of properties for single edges and wires of a CAD. get()
// makes the record on the first request and keeps the entity alive for as long as the record
// lasts; query() makes nothing and climbs from an entity through its sources until one has
// something imposed. Templates do the work that edges and wires share, and the public functions
// forward to them. Vertices are numbered from 1, and the count must be set before coordinates or
// tags can be stored.
struct dcad_vertex {
    double t;
    double uv[2]; // not of a wire
    double xyz[3];
    int32_t tag;
};

// Single bits, so that they combine in dcad_curve::properties: required with a ghost after the
// last vertex is 1 | 4 = 5.
constexpr int32_t dcad_properties[] = {1, 2, 4}; // required, ghost before the first vertex, ghost after the last one

// What an edge and a wire have in common.
struct dcad_curve {
    core_array<dcad_vertex> vertices;
    int32_t properties = 0;

    // A record that get() made but nobody filled does not count, so query() passes over it to the
    // source.
    bool imposed() const { return vertices.count > 0 || properties != 0; }
    // The guard for each access by number: 0 and count + 1 are refused, and vertex n stands at
    // index n - 1.
    bool has(int32_t vertex) const { return vertex >= 1 && vertex <= vertices.count; }
};

struct orvel_dcad_edge_discretization {
    orvel_cad_edge *entity = nullptr; // kept alive
    dcad_curve curve;
};

struct orvel_dcad_wire_discretization {
    orvel_cad_wire *entity = nullptr;
    dcad_curve curve;
};

struct orvel_dcad {
    // Stored as a bare pointer: orvel_dcad_delete() does not release the CAD.
    orvel_cad *cad = nullptr;
    // Keyed by the entity's address. The tables own their records, which orvel_dcad_delete()
    // frees.
    core_table<orvel_dcad_edge_discretization *> edges;
    core_table<orvel_dcad_wire_discretization *> wires;
};

orvel_dcad *orvel_dcad_new(orvel_cad *cad)
{
    orvel_dcad *dcad = cad ? core_make<orvel_dcad>() : nullptr;
    if (dcad)
        dcad->cad = cad;
    return dcad;
}

void orvel_dcad_delete(orvel_dcad *dcad)
{
    if (!dcad)
        return;
    for (const auto &entry : dcad->edges.entries) {
        if (entry.value) {
            // Released first, because the pointer to the entity is in the record freed next.
            cad_edge_release(entry.value->entity);
            core_free(entry.value);
        }
    }
    for (const auto &entry : dcad->wires.entries) {
        if (entry.value) {
            cad_wire_release(entry.value->entity);
            core_free(entry.value);
        }
    }
    core_free(dcad);
}

int orvel_dcad_get_cad(orvel_dcad *dcad, orvel_cad **cad)
{
    return dcad ? core_get(cad, dcad->cad) : core_bad;
}

// ---- Finding a discretisation ----

template <class D, class E> static int get(core_table<D *> &table, E *entity, void (*keep)(E *), D **discretization)
{
    if (!entity || !discretization)
        return core_bad;
    D *found = table.find(entity);
    if (!found) {
        // Room is made before the record, so that after keep() nothing is left that would have to
        // be undone.
        CORE_TRY(table.reserve(1));
        found = core_make<D>();
        if (!found)
            return core_no_memory;
        // The address is the key: if the entity were freed while its record stands, a new one at
        // the same address would be given the old vertices.
        keep(entity);
        found->entity = entity;
        table.insert(entity, found);
    }
    *discretization = found;
    return core_ok;
}

template <class D, class E>
static int query(const core_table<D *> &table, E *entity, E *(*source)(const E *), D **discretization)
{
    if (!entity || !discretization)
        return core_bad;
    D *found = nullptr;
    // The condition looks at the record found in the round before. Take C made from B and B from
    // A, with an empty record on C and vertices on A: C's record is not imposed, B has none, A's
    // is, and the loop ends. When nothing is imposed, `found` may still hold an empty record of
    // the last source, hence the second test below.
    for (; entity && !(found && found->curve.imposed()); entity = source(entity))
        found = table.find(entity);
    *discretization = found && found->curve.imposed() ? found : nullptr;
    // Finding nothing is no error: the status is core_ok and the pointer null.
    return core_ok;
}

int orvel_dcad_get_edge_discretization(orvel_dcad *dcad, orvel_cad_edge *edge,
                                       orvel_dcad_edge_discretization **discretization)
{
    return dcad ? get(dcad->edges, edge, cad_edge_keep, discretization) : core_bad;
}

int orvel_dcad_get_wire_discretization(orvel_dcad *dcad, orvel_cad_wire *wire,
                                       orvel_dcad_wire_discretization **discretization)
{
    return dcad ? get(dcad->wires, wire, cad_wire_keep, discretization) : core_bad;
}

int orvel_dcad_query_edge_discretization(orvel_dcad *dcad, orvel_cad_edge *edge,
                                         orvel_dcad_edge_discretization **discretization)
{
    return dcad ? query(dcad->edges, edge, cad_edge_source, discretization) : core_bad;
}

int orvel_dcad_query_wire_discretization(orvel_dcad *dcad, orvel_cad_wire *wire,
                                         orvel_dcad_wire_discretization **discretization)
{
    return dcad ? query(dcad->wires, wire, cad_wire_source, discretization) : core_bad;
}

// ---- Vertices and properties of both kinds ----

template <class D> static int set_count(D *discretization, int32_t count)
{
    // A count of 0 drops the vertices but leaves the properties, so the record may still count as
    // imposed.
    return discretization && count >= 0 ? discretization->curve.vertices.resize(count) : core_bad;
}

template <class D> static int get_count(const D *discretization, int32_t *count)
{
    return discretization ? core_get(count, discretization->curve.vertices.count) : core_bad;
}

template <class D> static int set_tag(D *discretization, int32_t vertex, int32_t tag)
{
    if (!discretization || !discretization->curve.has(vertex))
        return core_bad;
    discretization->curve.vertices[vertex - 1].tag = tag;
    return core_ok;
}

template <class D> static int get_tag(const D *discretization, int32_t vertex, int32_t *tag)
{
    // A null `tag` is an error here, whereas get_coordinates() skips the outputs that are null.
    if (!discretization || !tag || !discretization->curve.has(vertex))
        return core_bad;
    *tag = discretization->curve.vertices[vertex - 1].tag;
    return core_ok;
}

static bool is_property(int32_t property)
{
    // Matches one single property: 3 is refused, although it is made of the bits 1 and 2.
    return std::find(std::begin(dcad_properties), std::end(dcad_properties), property) != std::end(dcad_properties);
}

template <class D> static int set_property(D *discretization, int32_t property)
{
    if (!discretization || !is_property(property))
        return core_bad;
    // Bits are added to those already set, and setting one twice changes nothing.
    discretization->curve.properties |= property;
    return core_ok;
}

template <class D> static int query_property(const D *discretization, int32_t property, int32_t *present)
{
    // An unknown property is answered with 0 and not with an error. Without is_property(), asking
    // for 3 would report present as soon as either bit 1 or bit 2 is set.
    return discretization
               ? core_get(present, is_property(property) && (discretization->curve.properties & property) != 0)
               : core_bad;
}

template <class D>
static int get_coordinates(const D *discretization, int32_t vertex, double *t, double *uv, double *xyz)
{
    if (!discretization || !discretization->curve.has(vertex))
        return core_bad;
    const dcad_vertex &v = discretization->curve.vertices[vertex - 1];
    core_put(t, v.t);
    if (uv)
        std::copy_n(v.uv, 2, uv);
    if (xyz)
        std::copy_n(v.xyz, 3, xyz);
    return core_ok;
}

// ---- Edges ----

int orvel_dcad_edge_discretization_set_vertex_count(orvel_dcad_edge_discretization *discretization, int32_t count)
{
    return set_count(discretization, count);
}

int orvel_dcad_edge_discretization_get_vertex_count(orvel_dcad_edge_discretization *discretization, int32_t *count)
{
    return get_count(discretization, count);
}

static int evaluate_edge(orvel_cad_edge *edge, double t, const double uv[2], double xyz[3])
{
    int32_t has_curve3d = 0;
    CORE_TRY(orvel_cad_edge_has_curve3d(edge, &has_curve3d));
    // The edge's own space curve is preferred. Otherwise the point comes from the face's surface
    // at uv, which the caller must have filled by then.
    if (has_curve3d)
        return orvel_cad_edge_curve3d(edge, t, xyz);
    orvel_cad_face *face = nullptr;
    CORE_TRY(orvel_cad_edge_get_face(edge, &face));
    return orvel_cad_face_surface(face, uv, xyz, nullptr, nullptr, nullptr, nullptr, nullptr);
}

int orvel_dcad_edge_discretization_set_vertex_coordinates(orvel_dcad_edge_discretization *discretization,
                                                          int32_t vertex, double t, const double uv[2],
                                                          const double xyz[3])
{
    if (!discretization || !discretization->curve.has(vertex))
        return core_bad;
    orvel_cad_edge *edge = discretization->entity;
    dcad_vertex &stored = discretization->curve.vertices[vertex - 1];
    // Worked on as a copy, so that a failing evaluation leaves the stored vertex as it was. The
    // copy also carries the tag over.
    dcad_vertex v = stored;
    v.t = t;
    // Settled before xyz, since evaluate_edge() may need uv. Given values are stored as they are,
    // without a check that they agree with t.
    if (uv)
        std::copy_n(uv, 2, v.uv);
    else
        CORE_TRY(orvel_cad_edge_curve(edge, t, v.uv, nullptr, nullptr));
    if (xyz)
        std::copy_n(xyz, 3, v.xyz);
    else
        CORE_TRY(evaluate_edge(edge, t, v.uv, v.xyz));
    stored = v;
    return core_ok;
}

int orvel_dcad_edge_discretization_get_vertex_coordinates(orvel_dcad_edge_discretization *discretization,
                                                          int32_t vertex, double *t, double uv[2], double xyz[3])
{
    return get_coordinates(discretization, vertex, t, uv, xyz);
}

int orvel_dcad_edge_discretization_set_vertex_tag(orvel_dcad_edge_discretization *discretization, int32_t vertex,
                                                  int32_t tag)
{
    return set_tag(discretization, vertex, tag);
}

int orvel_dcad_edge_discretization_get_vertex_tag(orvel_dcad_edge_discretization *discretization, int32_t vertex,
                                                  int32_t *tag)
{
    return get_tag(discretization, vertex, tag);
}

int orvel_dcad_edge_discretization_set_property(orvel_dcad_edge_discretization *discretization, int32_t property)
{
    return set_property(discretization, property);
}

int orvel_dcad_edge_discretization_query_property(orvel_dcad_edge_discretization *discretization, int32_t property,
                                                  int32_t *present)
{
    return query_property(discretization, property, present);
}

// ---- Wires ----

int orvel_dcad_wire_discretization_set_vertex_count(orvel_dcad_wire_discretization *discretization, int32_t count)
{
    return set_count(discretization, count);
}

int orvel_dcad_wire_discretization_get_vertex_count(orvel_dcad_wire_discretization *discretization, int32_t *count)
{
    return get_count(discretization, count);
}

int orvel_dcad_wire_discretization_set_vertex_coordinates(orvel_dcad_wire_discretization *discretization,
                                                          int32_t vertex, double t, const double xyz[3])
{
    if (!discretization || !discretization->curve.has(vertex))
        return core_bad;
    // Evaluated into a local array, so a failure leaves the vertex unchanged.
    double at[3];
    if (xyz)
        std::copy_n(xyz, 3, at);
    else
        CORE_TRY(orvel_cad_wire_curve(discretization->entity, t, at, nullptr, nullptr));
    // Writes t and xyz and leaves uv alone; the matching getter passes null for uv and so does not
    // read it. The tag stays too.
    dcad_vertex &stored = discretization->curve.vertices[vertex - 1];
    stored.t = t;
    std::copy_n(at, 3, stored.xyz);
    return core_ok;
}

int orvel_dcad_wire_discretization_get_vertex_coordinates(orvel_dcad_wire_discretization *discretization,
                                                          int32_t vertex, double *t, double xyz[3])
{
    return get_coordinates(discretization, vertex, t, nullptr, xyz);
}

int orvel_dcad_wire_discretization_set_vertex_tag(orvel_dcad_wire_discretization *discretization, int32_t vertex,
                                                  int32_t tag)
{
    return set_tag(discretization, vertex, tag);
}

int orvel_dcad_wire_discretization_get_vertex_tag(orvel_dcad_wire_discretization *discretization, int32_t vertex,
                                                  int32_t *tag)
{
    return get_tag(discretization, vertex, tag);
}

int orvel_dcad_wire_discretization_set_property(orvel_dcad_wire_discretization *discretization, int32_t property)
{
    return set_property(discretization, property);
}

int orvel_dcad_wire_discretization_query_property(orvel_dcad_wire_discretization *discretization, int32_t property,
                                                  int32_t *present)
{
    return query_property(discretization, property, present);
}
