// The caller's mesh as a working mesh: every number is checked before anything is read through it, quadrangles are cut
// in two, and the edges of the input get their roles.
#include "mesh2cad/import/import.h"

#include "foundation/geometry.h"
#include "mesh2cad/element_types.h"
#include "mesh2cad/hybrid/hybrid.h"
#include "mesh2cad/import/adjacency.h"
#include "mesh2cad/import/mesh_reader.h"
#include "mesh2cad/import/needles.h"
#include "mesh2cad/import/ridges.h"

#include <limits>

constexpr int message_empty = -2210;
constexpr int message_bad_number = -2212;
constexpr int message_degenerated = -2222;

// ---- Refusals ----

static int refuse(const mesh2cad_context &context, int code, const char *text)
{
    // Only text goes out here, no entity numbers; the status is returned so that a caller can
    // report and leave in one statement.
    mesh2cad_report(context, code, text, nullptr, 0);
    return status_error;
}

// The number stands in the text alone, since refuse attaches no entity to the report, unlike the
// two refusals below.
static int refuse_numbers(const mesh2cad_context &context, const char *element, int number)
{
    char text[128];
    format_text(text, "Invalid input mesh : %s (%ld) points to an undefined vertex\n", element, number);
    return refuse(context, message_bad_number, text);
}

static int refuse_degenerated(const mesh2cad_context &context, const char *element, int number)
{
    char text[128];
    format_text(text, "Invalid input mesh : %s %ld is degenerated\n", element, number);
    mesh2cad_report(context, message_degenerated, text, &number, 1);
    return status_error;
}

// Shares its code with refuse_numbers; the attached vertex number tells which one it was.
static int refuse_position(const mesh2cad_context &context, int vertex)
{
    char text[128];
    format_text(text, "Invalid input mesh : the coordinates of vertex %ld are no numbers\n", vertex);
    mesh2cad_report(context, message_bad_number, text, &vertex, 1);
    return status_error;
}

// ---- Vertices ----

static void read_vertex_roles(mesh2cad_context &context, int id)
{
    const mesh2cad_settings &s = context.settings;
    mesh2cad_working_vertex &v = context.vertex(id);
    // Adds one to the count for each role, not for each vertex: one that is both required and has
    // the corner property adds 2.
    const auto add_role = [&](uint32_t flags) {
        v.flags |= flags;
        context.special_vertex_count++;
    };
    v.tag = mesh2cad_ask(orvel_mesh_get_vertex_tag, context.mesh, id);
    if (context.hybrid && (v.tag || context.hybrid->point_ids[id - 1])) // a point of the CAD
        add_role(mesh2cad_vertex_corner);
    // Here the required status counts only when both settings are on, while the corner property
    // below is honoured whatever the settings say.
    if (s.respect_tags && s.respect_required_entities &&
        mesh2cad_ask(orvel_mesh_get_vertex_required_status, context.mesh, id))
        add_role(mesh2cad_vertex_corner | mesh2cad_vertex_required);
    if (mesh2cad_ask(orvel_mesh_get_vertex_corner_property, context.mesh, id))
        add_role(mesh2cad_vertex_corner | mesh2cad_vertex_corner_property | mesh2cad_vertex_required);
}

static int read_vertices(mesh2cad_context &context, int count)
{
    constexpr double infinity = std::numeric_limits<double>::infinity();
    // Has to come before the box is measured: without a vertex, low and high would stay infinite
    // and so would the model size.
    if (count == 0)
        return refuse(context, message_empty, "Invalid input mesh : no vertices\n");
    TRY(context.vertices.resize(count));
    // The box starts inside out, so the first vertex sets both of its ends without a special case.
    vec3 low = {infinity, infinity, infinity}, high = -low;
    for (int id = 1; id <= count; id++) {
        vec3 &p = context.vertex(id).xyz;
        TRY(orvel_mesh_get_vertex_coordinates(context.mesh, id, p.data()));
        // One sum tests all three axes: a NaN or an infinity survives the addition, and opposite
        // infinities add up to NaN.
        if (!std::isfinite(p.x + p.y + p.z))
            return refuse_position(context, id);
        for (int axis = 0; axis < 3; axis++) {
            low[axis] = std::min(low[axis], p[axis]);
            high[axis] = std::max(high[axis], p[axis]);
        }
        read_vertex_roles(context, id);
    }
    // The diagonal of the bounding box, which is the length that relative sizes refer to.
    context.model_size = length(high - low);
    length_option &max_size = context.settings.max_size;
    // An absolute size given by the caller wins. Otherwise a diagonal of 200 with a relative size
    // of 0.05 gives 10.
    if (max_size.absolute <= 0)
        max_size.absolute = context.model_size * max_size.relative;
    return status_ok;
}

// ---- Faces ----

static int note_middle(mesh2cad_context &context, int_pair side, int node)
{
    return hash_stored(hash_set(context.mid_edge_vertices, side, node));
}

// The nodes at the middles of the sides; the centre of a quadrangle is the middle of both diagonals.
static int note_middles(mesh2cad_context &context, const mesh2cad_element_nodes &e, int corners)
{
    if (e.node_count == 0)
        return status_ok;
    context.quadratic = true;
    // Done at the first quadratic element only, so a linear mesh never pays for the table. It
    // relies on read_faces having sized the faces already.
    if (context.mid_edge_vertices.heads.empty())
        TRY(hash_resize(context.mid_edge_vertices, context.faces.count, 2 * context.faces.count));
    // Node k belongs to the side from corner k to the next one, wrapping around: in a triangle,
    // node 2 lies between corners 2 and 0.
    for (int k = 0; k < corners; k++)
        TRY(note_middle(context, {e.corners[k], e.corners[(k + 1) % corners]}, e.nodes[k]));
    // The quadrangle will be cut along one of its diagonals, which then is a side of two faces and
    // needs a middle node too. Noting both makes this independent of the cut that was chosen.
    if (corners == mesh2cad_quadrangle) {
        TRY(note_middle(context, {e.corners[0], e.corners[2]}, e.nodes[4]));
        TRY(note_middle(context, {e.corners[1], e.corners[3]}, e.nodes[4]));
    }
    return status_ok;
}

static bool has_equal_corners(const mesh2cad_working_face &f)
{
    return f.vertices[0] == f.vertices[1] || f.vertices[1] == f.vertices[2] || f.vertices[2] == f.vertices[0];
}

// Runs once for each working face, so a required quadrangle adds 2 to the count, one for each
// half.
static void make_required(mesh2cad_context &context, mesh2cad_working_face &f)
{
    f.flags |= mesh2cad_face_required;
    context.required_face_count++;
}

static int read_triangle(mesh2cad_context &context, int t)
{
    const mesh2cad_settings &s = context.settings;
    mesh2cad_working_face &f = context.face(t);
    mesh2cad_element_nodes e;
    TRY(mesh2cad_read_nodes(context.mesh, mesh2cad_triangle, t, e));
    // Has to precede any use of the corners: later steps take them as vertex numbers without
    // another check.
    if (!e.is_sound(mesh2cad_triangle, context.vertices.count))
        return refuse_numbers(context, "a triangle", t);
    std::copy(e.corners, e.corners + 3, f.vertices);
    if (has_equal_corners(f))
        return refuse_degenerated(context, "triangle", t);
    TRY(note_middles(context, e, mesh2cad_triangle));
    // With clear_tags the mesh isn't asked at all, and every face gets tag 0.
    f.tag = s.clear_tags ? 0 : mesh2cad_ask(orvel_mesh_get_triangle_tag, context.mesh, t);
    if (s.respect_required_entities && mesh2cad_ask(orvel_mesh_get_triangle_required_status, context.mesh, t))
        make_required(context, f);
    return status_ok;
}

namespace
{

struct quadrangle_reader {
    pair_hash sides{}; // of all elements, also of the halves of those read before
    pair_map cuts{};   // diagonals of the quadrangles read before -> their numbers
};

} // namespace

static int add_sides(const int *vertices, int count, pair_hash &sides)
{
    for (int k = 0; k < count; k++)
        TRY(hash_stored(hash_insert(sides, {vertices[k], vertices[(k + 1) % count]})));
    return status_ok;
}

// Takes the triangles from the working faces, so they must all have been read. The quadrangles
// come straight from the mesh with their numbers still unchecked, which is fine as they serve as
// keys here and never as indices.
static int collect_sides(const mesh2cad_context &context, int quadrangles, pair_hash &sides)
{
    const int triangles = context.triangle_count, count = triangles + 2 * quadrangles;
    TRY(hash_resize(sides, count, count));
    for (int t = 1; t <= triangles; t++)
        TRY(add_sides(context.face(t).vertices, 3, sides));
    for (int32_t q = 1; q <= quadrangles; q++) {
        int32_t vertices[4];
        TRY(orvel_mesh_get_quadrangle_vertices(context.mesh, q, vertices));
        TRY(add_sides(vertices, 4, sides));
    }
    return status_ok;
}

// How far the worse of the two halves of (a, b, c, d), cut from a to c, is from an equilateral triangle. A cut outside
// of a concave quadrangle, where the halves lie on each other, is the worst, and so is one along a side of other
// elements: all of them would meet there.
static double cut_quality(const mesh2cad_context &context, const pair_hash &sides, int a, int b, int c, int d)
{
    const auto defect = [&context](int i, int j, int k) {
        return std::fabs(1 -
                         triangle_shape_quality(context.vertex(i).xyz, context.vertex(j).xyz, context.vertex(k).xyz));
    };
    // Both cross products point the same way when b and d lie on either side of the cut. With a =
    // (0,0), b = (1,2), c = (2,0), d = (1,1) they are -4 and 2: both corners lie on one side, the
    // product is negative and the cut is outside.
    const vec3 &origin = context.vertex(a).xyz, cut = context.vertex(c).xyz - origin;
    const bool is_outside =
        dot(cross(context.vertex(b).xyz - origin, cut), cross(cut, context.vertex(d).xyz - origin)) < 0;
    // The larger defect counts, so one good half can't make up for a bad one. Infinity loses
    // against any finite defect of the other diagonal.
    return is_outside || hash_find(sides, {a, c}) ? INFINITY : std::max(defect(a, b, c), defect(c, d, a));
}

// Whether a quadrangle read before has the same corners, and was cut from a to c.
static bool was_cut(const mesh2cad_context &context, const pair_map &cuts, int a, int b, int c, int d)
{
    // The diagonal alone isn't enough, as another quadrangle may have been cut between the same
    // two vertices; the corners off the cut have to agree as well.
    const int *q = hash_value(cuts, {a, c});
    if (!q)
        return false;
    // read_quadrangle puts the corner that is off the cut in the middle of each half, so
    // vertices[1] of the two halves are the other two corners. They may come in either order,
    // since the earlier quadrangle may run the other way round.
    const int first = context.face(context.triangle_count + 2 * *q - 1).vertices[1];
    const int second = context.face(context.triangle_count + 2 * *q).vertices[1];
    return (first == b && second == d) || (first == d && second == b);
}

// Two quadrangles over the same corners are cut alike.
static int read_quadrangle(mesh2cad_context &context, int q, quadrangle_reader &reader)
{
    const mesh2cad_settings &s = context.settings;
    // The halves follow all triangles, two for each quadrangle: with 10 triangles, quadrangle 3
    // becomes faces 15 and 16. was_cut and read_subdomains count on the same numbering.
    mesh2cad_working_face *halves[2] = {&context.face(context.triangle_count + 2 * q - 1),
                                        &context.face(context.triangle_count + 2 * q)};
    mesh2cad_element_nodes e;
    TRY(mesh2cad_read_nodes(context.mesh, mesh2cad_quadrangle, q, e));
    if (!e.is_sound(mesh2cad_quadrangle, context.vertices.count))
        return refuse_numbers(context, "a quadrilateral", q);
    const int *v = e.corners;
    // An earlier cut over the same corners decides first, for either diagonal; only without one
    // are the qualities compared. A tie goes to the diagonal from the second corner, also when
    // both are infinite.
    const bool from_second = was_cut(context, reader.cuts, v[1], v[2], v[3], v[0]) ||
                             (!was_cut(context, reader.cuts, v[0], v[1], v[2], v[3]) &&
                              cut_quality(context, reader.sides, v[1], v[2], v[3], v[0]) <=
                                  cut_quality(context, reader.sides, v[0], v[1], v[2], v[3]));
    const int first = from_second ? 1 : 0;
    // Stored only after the choice, so that was_cut finds none but earlier quadrangles, whose
    // halves are already filled in.
    TRY(hash_stored(hash_set(reader.cuts, {v[first], v[first + 2]}, q)));
    // From now on this cut counts as a side, which keeps later quadrangles over other corners from
    // being cut along it if their other diagonal is usable.
    TRY(hash_stored(hash_insert(reader.sides, {v[first], v[first + 2]})));
    // Gives corners 0 1 2 and 2 3 0 for a cut from the first corner, 1 2 3 and 3 0 1 from the
    // second. Both halves keep the sense of rotation of the quadrangle.
    for (int h = 0; h < 2; h++)
        for (int k = 0; k < 3; k++)
            halves[h]->vertices[k] = v[(first + 2 * h + k) % 4];
    if (has_equal_corners(*halves[0]) || has_equal_corners(*halves[1]))
        return refuse_degenerated(context, "quadrilateral", q);
    TRY(note_middles(context, e, mesh2cad_quadrangle));
    const int tag = s.clear_tags ? 0 : mesh2cad_ask(orvel_mesh_get_quadrangle_tag, context.mesh, q);
    const bool required =
        s.respect_required_entities && mesh2cad_ask(orvel_mesh_get_quadrangle_required_status, context.mesh, q);
    // Both halves inherit tag and required status, so nothing of the quadrangle is lost by the
    // cut.
    for (mesh2cad_working_face *f : halves) {
        f->tag = tag;
        if (required)
            make_required(context, *f);
    }
    return status_ok;
}

static int read_faces(mesh2cad_context &context, const mesh2cad_counts &counts)
{
    // Tests by division, as the sum itself could overflow. With 1 triangle, 1073741823 quadrangles
    // still pass and give exactly INT32_MAX faces.
    if (counts.quadrangles > (INT32_MAX - counts.triangles) / 2)
        return status_no_memory;
    // Must be set before any quadrangle is read, because the numbers of the halves start from it.
    context.triangle_count = counts.triangles;
    TRY(context.faces.resize(counts.triangles + 2 * counts.quadrangles));
    for (int t = 1; t <= counts.triangles; t++)
        TRY(read_triangle(context, t));
    quadrangle_reader reader;
    if (counts.quadrangles > 0) {
        TRY(hash_resize(reader.cuts, counts.quadrangles, counts.quadrangles));
        TRY(collect_sides(context, counts.quadrangles, reader.sides));
    }
    // In rising order: was_cut reads the halves of earlier quadrangles, so those must be complete.
    for (int q = 1; q <= counts.quadrangles; q++)
        TRY(read_quadrangle(context, q, reader));
    mesh2cad_trace(context, 20, "Imported %ld vertices and %ld faces \n", counts.vertices, context.faces.count);
    return status_ok;
}

// Where the subdomains begin. An element that doesn't exist leaves its record at 0.
static int read_subdomains(mesh2cad_context &context, const mesh2cad_counts &counts)
{
    int32_t count = 0;
    TRY(orvel_mesh_get_subdomain_count(context.mesh, &count));
    TRY(context.subdomains.resize(count));
    for (int i = 1; i <= count; i++) {
        int32_t subdomain = 0, type = 0, element = 0, side = 0;
        TRY(orvel_mesh_get_subdomain_description(context.mesh, i, &subdomain, &type, &element, &side));
        const bool triangle = element_is_triangle(type), quadrangle = element_is_quadrangle(type);
        // Numbers from the mesh are checked against the counts before they are stored. A
        // quadrangle is represented by its second half: with 10 triangles, quadrangle 3 gives face
        // 16.
        if (element >= 1 &&
            ((triangle && element <= counts.triangles) || (quadrangle && element <= counts.quadrangles)))
            context.subdomains[i - 1] = {triangle ? element : counts.triangles + 2 * element, subdomain, side};
    }
    return status_ok;
}

// ---- Edges of the input ----

static int read_edge(mesh2cad_context &context, int e)
{
    mesh2cad_element_nodes nodes;
    TRY(mesh2cad_read_nodes(context.mesh, mesh2cad_edge, e, nodes));
    // Also covers the middle node of a quadratic edge, although only the two ends are used below.
    if (!nodes.is_sound(mesh2cad_edge, context.vertices.count))
        return refuse_numbers(context, "an edge", e);
    const int_pair edge{nodes.corners[0], nodes.corners[1]};
    if (edge.a == edge.b)
        return status_ok; // joins nothing
    TRY(hash_stored(hash_set(context.edge_numbers, edge, e)));
    // A tag of 0 isn't stored, so an edge missing from the table is the same as an untagged one.
    if (const int tag = mesh2cad_ask(orvel_mesh_get_edge_tag, context.mesh, e))
        TRY(hash_stored(hash_set(context.edge_tags, edge, tag)));
    if (mesh2cad_ask(orvel_mesh_get_edge_ridge_property, context.mesh, e))
        TRY(hash_stored(hash_insert(context.input_ridges, edge)));
    if (context.settings.respect_required_entities &&
        mesh2cad_ask(orvel_mesh_get_edge_required_status, context.mesh, e))
        TRY(hash_stored(hash_insert(context.required_edges, edge)));
    return status_ok;
}

static int read_edges(mesh2cad_context &context, int count)
{
    if (count == 0)
        return status_ok;
    TRY(hash_resize(context.edge_numbers, count, count));
    TRY(hash_resize(context.edge_tags, count, 0));
    TRY(hash_resize(context.input_ridges, count, 0));
    TRY(hash_resize(context.required_edges, count, 0));
    for (int e = 1; e <= count; e++)
        TRY(read_edge(context, e));
    return status_ok;
}

static int mark_required_edges(mesh2cad_context &context, int edge_count)
{
    for (int id = 1; id <= context.required_edges.count(); id++) {
        // The numbers of the table's entries start at 1, as 0 is what a search gives for a missing
        // key.
        const int_pair edge = context.required_edges.key(id);
        TRY(mesh2cad_mark_feature(context, context.feature_edges, edge));
    }
    mesh2cad_trace(context, 30, "Imported %ld required edges over %ld\n", context.feature_edges.count(), edge_count);
    return status_ok;
}

// ---- Graphs ----

static int build_surface_graph(mesh2cad_context &context)
{
    buffer<int_pair> sides;
    // Each face has three sides and a shared one is taken once, so half of three per face is
    // enough; the 3 extra make up for rounding down. For 5 faces this is 9, where at most 7 are
    // needed.
    TRY(sides.reserve_exact(context.faces.count / 2 * 3 + 3));
    for (int f = 1; f <= context.faces.count; f++)
        for (int k = 0; k < 3; k++)
            if (context.face(f).neighbours[k] > f)
                TRY(sides.append(context.face(f).side(k)));
    return vertex_graph_build(context.surface, context.vertices.count, {sides.data, static_cast<size_t>(sides.count)});
}

// Joins the ends of the edges that are no side of a face.
static int build_free_graph(mesh2cad_context &context)
{
    const pair_map &edges = context.edge_numbers;
    buffer<bool> is_side;
    // One more than there are edges: entry 0 takes the writes for sides that aren't in the table,
    // which spares a test in the loop below.
    TRY(is_side.resize(edges.count() + 1));
    for (const mesh2cad_working_face &f : context.faces)
        for (int k = 0; k < 3; k++)
            is_side[hash_find(edges, f.side(k))] = true;
    buffer<int_pair> free;
    for (int id = 1; id <= edges.count(); id++)
        if (!is_side[id])
            TRY(free.append(edges.key(id)));
    // Without such edges the graph in the context is left as it was.
    if (free.empty())
        return status_ok;
    return vertex_graph_build(context.free_edges, context.vertices.count, {free.data, static_cast<size_t>(free.count)});
}

// ---- The import ----

static void note_marks(mesh2cad_context &context)
{
    // Copies the state of both sets at this moment onto the faces, so that later steps needn't
    // search by vertex pair. An edge marked after this call wouldn't show here.
    for (mesh2cad_working_face &f : context.faces)
        for (int k = 0; k < 3; k++) {
            f.ridge[k] = hash_find(context.feature_edges, f.side(k));
            f.cut[k] = hash_find(context.cut_edges, f.side(k));
        }
}

static int make_edge_sets(mesh2cad_context &context)
{
    // A quarter of the faces, but at least 101: 400 faces get 101 buckets, 4000 get 1000.
    const int buckets = std::max(context.faces.count / 4, 101);
    TRY(hash_resize(context.feature_edges, buckets, 0));
    return hash_resize(context.cut_edges, buckets, 0);
}

int mesh2cad_import_mesh(mesh2cad_context &context)
{
    // Comes before anything is counted, since cleaning may put another mesh in the place of
    // context.mesh and the numbers have to be those of the mesh that is read.
    if (!context.settings.parent && !context.hybrid)
        TRY(mesh2cad_resilient_clean(context));
    mesh2cad_counts counts;
    TRY(mesh2cad_count(context.mesh, counts));
    TRY(read_vertices(context, counts.vertices));
    // Edges count as elements, so a mesh of edges without faces goes on.
    if (counts.elements() == 0)
        return refuse(context, message_empty, "Invalid input mesh : empty mesh\n");
    // Vertices come first because the corners are checked against their count, and faces before
    // edges, subdomains and adjacency.
    TRY(read_faces(context, counts));
    TRY(read_subdomains(context, counts));
    TRY(read_edges(context, counts.edges));
    TRY(mesh2cad_face_adjacency(context));
    if (!context.settings.parent) // its triangles must stay those of the parent's result
        TRY(mesh2cad_dissolve_needles(context));
    // Both graphs are built from the faces as they stand after the needles were handled; built
    // earlier, they could describe sides that are gone.
    TRY(build_surface_graph(context));
    TRY(build_free_graph(context));
    // The sets have to be sized before the required edges, the first features, are marked in them.
    TRY(make_edge_sets(context));
    TRY(mark_required_edges(context, counts.edges));
    TRY(mesh2cad_detect_ridges(context));
    TRY(mesh2cad_extend_ridges(context));
    note_marks(context);
    return status_ok;
}
