// Joins what was entered twice, and leaves out details that are mere noise. Where an element has a side without length,
// its two ends become one vertex, everywhere; so do those of a short side, as long as the surface stays what it is.
// Elements that lose a side that way are dropped, or become triangles. Points that no side joins stay apart, however
// near they are: parts that touch are not welded.
#include "foundation/geometry.h"
#include "mesh2cad/element_types.h"
#include "mesh2cad/import/import.h"
#include "mesh2cad/import/mesh_reader.h"

#include <cstdio>

struct cleaned_vertex {
    vec3 xyz;
    int tag = 0, required = 0, corner = 0;
    int number = 0; // in the new mesh
    bool removed = false;
    double reach = 0; // to the farthest vertex that became one with it
    vec3 bend;        // of the node of a quadratic element: from the middle of its side, in squares of its length
    int first_use = 0, last_use = 0; // a list of the uses of the vertex, see `cleaning::next_use`
};

struct cleaned_element {
    mesh2cad_element_nodes nodes;
    int count = 0; // of corners
    int tag = 0, required = 0, ridge = 0;
    int number = 0; // in the new mesh, among those of its kind
    bool dropped = false;
};

struct cleaning {
    mesh2cad_context &context;
    mesh2cad_counts counts;
    buffer<cleaned_vertex> vertices;
    buffer<cleaned_element> elements; // triangles, quadrangles, edges
    buffer<int> next_use;             // corner k of element e is the use 4 e + k + 1; 0 ends a list
    int closed = 0;                   // sides

    cleaned_vertex &vertex(int id) { return vertices[id - 1]; }
    const cleaned_vertex &vertex(int id) const { return vertices[id - 1]; }
};

// ---- Is there anything to clean? ----

static bool has_short_side(const buffer<vec3> &xyz, const int *corners, int count, double resolution)
{
    for (int k = 0; k < count; k++) {
        const int u = corners[k], w = corners[(k + 1) % count];
        if (u != w && length2(xyz[w - 1] - xyz[u - 1]) <= resolution)
            return true;
    }
    return false;
}

// Whether some side is to be closed. A mesh with wrong numbers is left to the import, which refuses it.
static int needs_cleaning(orvel_mesh *mesh, const mesh2cad_counts &counts, double resolution, bool &needed)
{
    buffer<vec3> xyz;
    TRY(xyz.resize(counts.vertices));
    for (int v = 1; v <= counts.vertices; v++)
        TRY(orvel_mesh_get_vertex_coordinates(mesh, v, xyz[v - 1].data()));
    bool found = false;
    const auto look = [&](int kind, int count) {
        for (int i = 1; i <= count; i++) {
            mesh2cad_element_nodes nodes;
            TRY(mesh2cad_read_nodes(mesh, kind, i, nodes));
            if (!nodes.is_sound(kind, counts.vertices))
                return status_error;
            found = found || has_short_side(xyz, nodes.corners, kind, resolution);
        }
        return status_ok;
    };
    const bool sound = look(mesh2cad_triangle, counts.triangles) == status_ok &&
                       look(mesh2cad_quadrangle, counts.quadrangles) == status_ok &&
                       look(mesh2cad_edge, counts.edges) == status_ok;
    needed = found && sound;
    return status_ok;
}

// ---- Reading ----

static int read_vertices(cleaning &c)
{
    orvel_mesh *mesh = c.context.mesh;
    TRY(c.vertices.resize(c.counts.vertices));
    for (int i = 1; i <= c.counts.vertices; i++) {
        cleaned_vertex &v = c.vertex(i);
        TRY(orvel_mesh_get_vertex_coordinates(mesh, i, v.xyz.data()));
        v.tag = mesh2cad_ask(orvel_mesh_get_vertex_tag, mesh, i);
        v.required = mesh2cad_ask(orvel_mesh_get_vertex_required_status, mesh, i);
        v.corner = mesh2cad_ask(orvel_mesh_get_vertex_corner_property, mesh, i);
    }
    return status_ok;
}

static int read_elements(cleaning &c, int kind, int count)
{
    orvel_mesh *mesh = c.context.mesh;
    const auto tag_of = kind == mesh2cad_edge       ? orvel_mesh_get_edge_tag
                        : kind == mesh2cad_triangle ? orvel_mesh_get_triangle_tag
                                                    : orvel_mesh_get_quadrangle_tag;
    const auto required_of = kind == mesh2cad_edge       ? orvel_mesh_get_edge_required_status
                             : kind == mesh2cad_triangle ? orvel_mesh_get_triangle_required_status
                                                         : orvel_mesh_get_quadrangle_required_status;
    for (int i = 1; i <= count; i++) {
        cleaned_element e;
        TRY(mesh2cad_read_nodes(mesh, kind, i, e.nodes));
        e.count = kind;
        e.tag = mesh2cad_ask(tag_of, mesh, i);
        e.required = mesh2cad_ask(required_of, mesh, i);
        if (kind == mesh2cad_edge)
            TRY(orvel_mesh_get_edge_ridge_property(mesh, i, &e.ridge));
        TRY(c.elements.append(e));
    }
    return status_ok;
}

static int read_mesh(cleaning &c)
{
    TRY(read_vertices(c));
    TRY(c.elements.reserve(c.counts.elements()));
    TRY(read_elements(c, mesh2cad_triangle, c.counts.triangles));
    TRY(read_elements(c, mesh2cad_quadrangle, c.counts.quadrangles));
    TRY(read_elements(c, mesh2cad_edge, c.counts.edges));
    if (c.elements.count > (INT32_MAX - 1) / 4)
        return status_no_memory;
    return c.next_use.resize(4 * c.elements.count + 1);
}

// ---- Uses of vertices ----

// Puts a use at the end of those of a vertex.
static void append_use(cleaning &c, cleaned_vertex &v, int use)
{
    (v.last_use ? c.next_use[v.last_use] : v.first_use) = use;
    v.last_use = use;
    c.next_use[use] = 0;
}

static bool has_corner(const cleaned_element &e, int v)
{
    return std::find(e.nodes.corners, e.nodes.corners + e.count, v) != e.nodes.corners + e.count;
}

// Every element is listed once at each of its vertices.
static void list_uses(cleaning &c)
{
    for (int i = 0; i < c.elements.count; i++) {
        const int *corners = c.elements[i].nodes.corners;
        for (int k = 0; k < c.elements[i].count; k++)
            if (std::find(corners, corners + k, corners[k]) == corners + k)
                append_use(c, c.vertex(corners[k]), 4 * i + k + 1);
    }
}

// ---- Repair ----

// The node of a side that is closed goes, unless a linear element beside has it as a corner.
static void drop_node(cleaning &c, int node)
{
    cleaned_vertex &v = c.vertex(node);
    v.removed = v.removed || v.first_use == 0;
}

// Closes side k of a quadrangle: one of its two corners goes, with the node between them and the centre.
static void make_triangle(cleaning &c, cleaned_element &e, int k)
{
    mesh2cad_element_nodes &n = e.nodes;
    if (n.node_count > 0) {
        drop_node(c, n.nodes[k]);
        drop_node(c, n.nodes[4]);
        n.node_count = 3;
    }
    const int corner = std::min(k + 1, 3); // the first corner stays the first
    std::copy(n.corners + corner + 1, n.corners + 4, n.corners + corner);
    std::copy(n.nodes + k + 1, n.nodes + 4, n.nodes + k);
    e.count = mesh2cad_triangle;
}

// Closes the sides of an element whose two corners are one.
static void repair(cleaning &c, cleaned_element &e)
{
    for (int k = 0; k < e.count && !e.dropped; k++) {
        if (e.nodes.corners[k] != e.nodes.corners[(k + 1) % e.count])
            continue;
        if (e.count == mesh2cad_quadrangle) {
            make_triangle(c, e, k);
            k = -1;
            continue;
        }
        e.dropped = true;
        if (e.nodes.node_count > 0)
            drop_node(c, e.nodes.nodes[e.count == mesh2cad_edge ? 0 : k]);
    }
}

// ---- Nodes of quadratic elements ----

// Shows a function each node that is no corner elsewhere, with the ends of its side, or of a diagonal for the centre.
template <class function> static void visit_nodes(cleaning &c, const function &visit)
{
    for (const cleaned_element &e : c.elements)
        for (int k = 0; k < e.nodes.node_count && !e.dropped; k++) {
            const int *corners = e.nodes.corners;
            const vec3 &a = c.vertex(corners[k % e.count]).xyz;
            const vec3 &b = c.vertex(k < e.count ? corners[(k + 1) % e.count] : corners[2]).xyz;
            cleaned_vertex &node = c.vertex(e.nodes.nodes[k]);
            if (node.first_use == 0 && length2(b - a) > 0)
                visit(node, a, b);
        }
}

static void note_bends(cleaning &c)
{
    visit_nodes(c, [](cleaned_vertex &node, const vec3 &a, const vec3 &b) {
        node.bend = (node.xyz - 0.5 * (a + b)) / length2(b - a);
    });
}

// Where an end of a side has moved, its node follows, and the side stays as curved as it was.
static void move_nodes(cleaning &c)
{
    visit_nodes(c, [](cleaned_vertex &node, const vec3 &a, const vec3 &b) {
        node.xyz = 0.5 * (a + b) + length2(b - a) * node.bend;
    });
}

// ---- What a merge leaves as it is ----

constexpr double most_turned = 0.7; // cosine of 45 degrees

// How high a triangle is for its longest side.
static double height_of(const vec3 &a, const vec3 &b, const vec3 &c)
{
    return length(cross(b - a, c - a)) / std::max({length2(b - a), length2(c - b), length2(a - c)});
}

// Whether an element neither turns far nor gets flat at any of its corners when one of them goes to the place of
// another vertex. Corners that go with a side don't count.
static bool keeps_shape(const cleaning &c, const cleaned_element &e, int from, int into)
{
    constexpr double least_height = 0.25;
    for (int k = 0; k < e.count; k++) {
        int corners[3];
        vec3 before[3], after[3];
        for (int i = 0; i < 3; i++) {
            const int v = e.nodes.corners[(k + i) % e.count];
            corners[i] = v == from ? into : v;
            before[i] = c.vertex(v).xyz;
            after[i] = c.vertex(corners[i]).xyz;
        }
        if (corners[0] == corners[1] || corners[1] == corners[2] || corners[2] == corners[0])
            continue;
        const vec3 n = cross(before[1] - before[0], before[2] - before[0]);
        const vec3 m = cross(after[1] - after[0], after[2] - after[0]);
        const double height = height_of(after[0], after[1], after[2]);
        if (dot(n, m) < most_turned * length(n) * length(m) ||
            (height < least_height && height < height_of(before[0], before[1], before[2])))
            return false;
    }
    return true;
}

// A side at a vertex.
struct spoke {
    int to = 0;            // the vertex at the other end
    int faces = 0;         // on it
    int tag = 0;           // of these
    int edge_tag = 0;      // of the edge of the input there
    bool is_line = false;  // a border, a limit between tags, or an edge that the caller marked
    bool is_ridge = false; // the faces fold there
    vec3 normal = {};      // of the last of these, turned round when the spoke is its first side and not its last one
};

// Whether two faces on a side, given by the normals of its spokes, make a ridge there. Without an area none does.
static bool folds(const vec3 &n, const vec3 &m, double cosine)
{
    return -dot(n, m) < cosine * length(n) * length(m);
}

static int list_spokes(const cleaning &c, int v, buffer<spoke> &spokes)
{
    const mesh2cad_settings &settings = c.context.settings;
    const bool respect_tags = settings.respect_tags;
    const double ridge_cosine = settings.compute_ridges ? std::cos(settings.ridge_angle * mesh2cad_degree) : -INFINITY;
    spokes.clear();
    for (int use = c.vertex(v).first_use; use; use = c.next_use[use]) {
        const cleaned_element &e = c.elements[(use - 1) / 4];
        const int *corners = e.nodes.corners;
        const int k = static_cast<int>(std::find(corners, corners + e.count, v) - corners);
        if (e.dropped)
            continue;
        if (e.count == mesh2cad_edge) {
            const int tag = respect_tags ? e.tag : 0;
            TRY(spokes.append({corners[1 - k], 0, 0, tag, tag || e.ridge}));
            continue;
        }
        const vec3 &here = c.vertex(v).xyz, &next = c.vertex(corners[(k + 1) % e.count]).xyz;
        const vec3 normal = cross(next - here, c.vertex(corners[(k + e.count - 1) % e.count]).xyz - here);
        for (const int step : {1, e.count - 1})
            TRY(spokes.append(
                {corners[(k + step) % e.count], 1, e.tag, 0, false, false, step == 1 ? -1 * normal : normal}));
    }
    std::sort(spokes.begin(), spokes.end(), [](const spoke &a, const spoke &b) { return a.to < b.to; });
    int kept = 0;
    for (const spoke &s : spokes) {
        if (kept == 0 || spokes[kept - 1].to != s.to) {
            spokes[kept++] = s;
            continue;
        }
        spoke &known = spokes[kept - 1];
        known.is_line |= s.is_line || (respect_tags && known.faces && s.faces && known.tag != s.tag);
        known.is_ridge |= folds(known.normal, s.normal, ridge_cosine);
        known.tag = s.faces ? s.tag : known.tag;
        known.normal = s.faces ? s.normal : known.normal;
        known.edge_tag = s.edge_tag ? s.edge_tag : known.edge_tag;
        known.faces += s.faces;
    }
    spokes.count = kept;
    for (spoke &s : spokes)
        s.is_line |= s.faces != 2;
    return status_ok;
}

// Whether a vertex may go to a neighbour for the lines that it is on: along the only one that runs through it, unless
// it is a corner of that, or its tag changes there. A ridge that ends at the vertex is noise.
static bool keeps_lines(const cleaning &c, int from, int into, const buffer<spoke> &spokes)
{
    int count = 0;
    spoke lines[2];
    for (const spoke &s : spokes)
        if (s.is_line || s.is_ridge)
            lines[count++ % 2] = s;
    if (count != 2)
        return count == 0 || (count == 1 && !lines[0].is_line);
    const vec3 &a = c.vertex(lines[0].to).xyz, &b = c.vertex(lines[1].to).xyz;
    return (lines[0].to == into || lines[1].to == into) && lines[0].edge_tag == lines[1].edge_tag &&
           angle_cosine_3d(a, c.vertex(from).xyz, b) <= -most_turned;
}

// Whether the surface stays in one piece when the ends of a side become one: they have no common neighbours but those
// of the triangles between them, none of these has lines all around, as the last of its tag, and they are no
// tetrahedron.
static bool keeps_connections(const buffer<spoke> &here, const buffer<spoke> &there, int triangles_between)
{
    int common = 0;
    const spoke *other = there.begin();
    for (const spoke &s : here) {
        while (other != there.end() && other->to < s.to)
            other++;
        if (other == there.end() || other->to != s.to)
            continue;
        if (s.is_line && other->is_line)
            return false;
        common++;
    }
    return common == triangles_between && !(common == 2 && here.count == 3 && there.count == 3);
}

// Whether the surface stays what it is when a vertex goes to the place of a neighbour.
static int is_harmless(const cleaning &c, int from, int into, bool &harmless)
{
    const mesh2cad_settings &settings = c.context.settings;
    const double distance = length(c.vertex(into).xyz - c.vertex(from).xyz);
    harmless = distance == 0;
    if (harmless || distance + c.vertex(from).reach > std::sqrt(settings.input_mesh_resolution_length))
        return status_ok;
    int triangles_between = 0;
    for (int use = c.vertex(from).first_use; use; use = c.next_use[use]) {
        const cleaned_element &e = c.elements[(use - 1) / 4];
        if (e.dropped)
            continue;
        triangles_between += e.count == mesh2cad_triangle && has_corner(e, into);
        if ((e.required && settings.respect_required_entities) || !keeps_shape(c, e, from, into))
            return status_ok;
    }
    buffer<spoke> here, there;
    TRY(list_spokes(c, from, here));
    TRY(list_spokes(c, into, there));
    harmless = keeps_lines(c, from, into, here) && keeps_connections(here, there, triangles_between);
    return status_ok;
}

// ---- Merging ----

static void merge(cleaning &c, int from, int into)
{
    cleaned_vertex &gone = c.vertex(from), &stays = c.vertex(into);
    gone.removed = true;
    stays.reach = std::max(stays.reach, gone.reach + length(gone.xyz - stays.xyz));
    for (int use = gone.first_use, next; use; use = next) {
        next = c.next_use[use];
        cleaned_element &e = c.elements[(use - 1) / 4];
        if (e.dropped)
            continue;
        const bool is_listed = has_corner(e, into);
        std::replace(e.nodes.corners, e.nodes.corners + e.count, from, into);
        repair(c, e);
        if (!is_listed)
            append_use(c, stays, use);
    }
    gone.first_use = gone.last_use = 0;
    c.closed++;
}

static bool may_go(const cleaning &c, const cleaned_vertex &v)
{
    return !v.required && !v.corner && !(c.context.settings.respect_tags && v.tag);
}

// Merges the ends of the short sides of an element, whichever may go.
static int close_sides(cleaning &c, cleaned_element &e)
{
    for (int k = 0; k < e.count && !e.dropped; k++) {
        const int u = e.nodes.corners[k], w = e.nodes.corners[(k + 1) % e.count];
        if (!(length2(c.vertex(w).xyz - c.vertex(u).xyz) <= c.context.settings.input_mesh_resolution_length))
            continue; // also when a coordinate is no number: the import refuses that
        for (const int_pair way : {int_pair{u, w}, int_pair{w, u}}) {
            bool harmless = false;
            if (may_go(c, c.vertex(way.a)))
                TRY(is_harmless(c, way.a, way.b, harmless));
            if (!harmless)
                continue;
            merge(c, way.a, way.b);
            break;
        }
    }
    return status_ok;
}

static int close_all_sides(cleaning &c)
{
    for (int before = -1; before != c.closed;) {
        before = c.closed;
        for (cleaned_element &e : c.elements) {
            repair(c, e);
            if (!e.dropped)
                TRY(close_sides(c, e));
        }
    }
    return status_ok;
}

// ---- The new mesh ----

static int write_vertices(cleaning &c, orvel_mesh *mesh, int_vector &input_vertices)
{
    for (int i = 1; i <= c.vertices.count; i++)
        if (!c.vertex(i).removed) {
            TRY(input_vertices.append(i));
            c.vertex(i).number = input_vertices.count;
        }
    TRY(orvel_mesh_set_vertex_count(mesh, input_vertices.count));
    for (const cleaned_vertex &v : c.vertices) {
        if (v.removed)
            continue;
        TRY(orvel_mesh_set_vertex_coordinates(mesh, v.number, v.xyz.data()));
        TRY(orvel_mesh_set_vertex_tag(mesh, v.number, v.tag));
        TRY(orvel_mesh_set_vertex_required_status(mesh, v.number, v.required));
        TRY(orvel_mesh_set_vertex_corner_property(mesh, v.number, v.corner));
    }
    return status_ok;
}

static int write_element(orvel_mesh *mesh, const cleaned_element &e)
{
    const mesh2cad_element_nodes &n = e.nodes;
    const int i = e.number;
    if (e.count == mesh2cad_edge) {
        TRY(orvel_mesh_set_edge_vertices(mesh, i, n.corners));
        if (n.node_count > 0)
            TRY(orvel_mesh_set_edge_extra_vertices(mesh, i, element_edge_quadratic, n.nodes));
        TRY(orvel_mesh_set_edge_tag(mesh, i, e.tag));
        TRY(orvel_mesh_set_edge_required_status(mesh, i, e.required));
        return orvel_mesh_set_edge_ridge_property(mesh, i, e.ridge);
    }
    if (e.count == mesh2cad_triangle) {
        TRY(orvel_mesh_set_triangle_vertices(mesh, i, n.corners));
        if (n.node_count > 0)
            TRY(orvel_mesh_set_triangle_extra_vertices(mesh, i, element_triangle_quadratic, n.nodes));
        TRY(orvel_mesh_set_triangle_tag(mesh, i, e.tag));
        return orvel_mesh_set_triangle_required_status(mesh, i, e.required);
    }
    TRY(orvel_mesh_set_quadrangle_vertices(mesh, i, n.corners));
    if (n.node_count > 0)
        TRY(orvel_mesh_set_quadrangle_extra_vertices(mesh, i, element_quadrangle_quadratic, n.nodes));
    TRY(orvel_mesh_set_quadrangle_tag(mesh, i, e.tag));
    return orvel_mesh_set_quadrangle_required_status(mesh, i, e.required);
}

// Gives the nodes of an element their new numbers. A node that went with a neighbour leaves the element linear.
static void renumber(cleaning &c, cleaned_element &e)
{
    for (int k = 0; k < e.count; k++)
        e.nodes.corners[k] = c.vertex(e.nodes.corners[k]).number;
    for (int k = 0; k < e.nodes.node_count; k++) {
        e.nodes.nodes[k] = c.vertex(e.nodes.nodes[k]).number;
        if (e.nodes.nodes[k] == 0)
            e.nodes.node_count = 0;
    }
}

static int write_elements(cleaning &c, orvel_mesh *mesh)
{
    int counts[mesh2cad_quadrangle + 1] = {};
    for (cleaned_element &e : c.elements)
        if (!e.dropped)
            e.number = ++counts[e.count];
    TRY(orvel_mesh_set_edge_count(mesh, counts[mesh2cad_edge]));
    TRY(orvel_mesh_set_triangle_count(mesh, counts[mesh2cad_triangle]));
    TRY(orvel_mesh_set_quadrangle_count(mesh, counts[mesh2cad_quadrangle]));
    for (cleaned_element &e : c.elements) {
        if (e.dropped)
            continue;
        renumber(c, e);
        TRY(write_element(mesh, e));
    }
    return status_ok;
}

// The element of the input that a description of a subdomain names; null when there is none.
static const cleaned_element *described_element(const cleaning &c, int type, int number)
{
    const bool triangle = element_is_triangle(type), quadrangle = element_is_quadrangle(type);
    const int count = triangle ? c.counts.triangles : quadrangle ? c.counts.quadrangles : 0;
    return number >= 1 && number <= count ? &c.elements[number - 1 + (quadrangle ? c.counts.triangles : 0)] : nullptr;
}

static int write_subdomains(cleaning &c, orvel_mesh *mesh)
{
    int32_t count = 0, kept = 0;
    TRY(orvel_mesh_get_subdomain_count(c.context.mesh, &count));
    TRY(orvel_mesh_set_subdomain_count(mesh, count));
    for (int i = 1; i <= count; i++) {
        int32_t subdomain = 0, type = 0, number = 0, side = 0;
        TRY(orvel_mesh_get_subdomain_description(c.context.mesh, i, &subdomain, &type, &number, &side));
        const cleaned_element *e = described_element(c, type, number);
        if (!e)
            continue;
        if (e->dropped) {
            mesh2cad_report(c.context, 0, "The seed has been filtered by the mesh cleaning process : subdomain lost\n",
                            nullptr, 0);
            continue;
        }
        const int32_t new_type = e->count == mesh2cad_triangle ? element_triangle : element_quadrangle;
        TRY(orvel_mesh_set_subdomain_description(mesh, ++kept, subdomain, new_type, e->number, side));
    }
    return orvel_mesh_set_subdomain_count(mesh, kept);
}

static int write_mesh(cleaning &c, orvel_mesh *mesh, int_vector &input_vertices)
{
    TRY(write_vertices(c, mesh, input_vertices));
    TRY(write_elements(c, mesh));
    TRY(write_subdomains(c, mesh));
    if (c.context.settings.debug)
        (void)orvel_mesh_write_mesh(mesh, "resilient.mesh"); // for a developer: the run does not need it
    return status_ok;
}

// ---- The pass ----

int mesh2cad_resilient_clean(mesh2cad_context &context)
{
    cleaning c{context, {}, {}, {}, {}, 0};
    bool needed = false;
    TRY(mesh2cad_count(context.mesh, c.counts));
    TRY(needs_cleaning(context.mesh, c.counts, context.settings.input_mesh_resolution_length, needed));
    if (!needed)
        return status_ok;
    TRY(read_mesh(c));
    list_uses(c);
    note_bends(c);
    TRY(close_all_sides(c));
    if (c.closed == 0)
        return status_ok;
    move_nodes(c);
    orvel_mesh *mesh = orvel_mesh_new_in_memory(context.settings.context);
    if (!mesh)
        return status_no_memory;
    int_vector input_vertices;
    if (const int status = write_mesh(c, mesh, input_vertices); status != status_ok) {
        orvel_mesh_delete(mesh);
        return status;
    }
    context.caller_mesh = std::exchange(context.mesh, mesh);
    context.owns_mesh = true;
    context.input_vertices = std::move(input_vertices);
    char text[128];
    format_text(text, "%ld short sides of the input mesh were closed\n", c.closed);
    mesh2cad_report(context, 0, text, &c.closed, 1);
    return status_ok;
}
