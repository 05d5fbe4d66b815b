// What post-processing relies on, built over the assembled mesh: who surrounds a vertex, how many elements share a
// side, which records are periodic images of each other, the shape of every element.

#include "run/smesh_setup.h"

#include "foundation/geometry.h"
#include "foundation/multimap_fill.h"
#include "run/smesh_parallel.h"
#include "run/smesh_shape.h"
#include "sizing/cad_properties.h"

namespace
{

constexpr int faces_a_thread = 10;    // fewer are not worth one
constexpr double uv_tolerance = 1e-8; // of the uv diagonal
constexpr double degeneracy_tolerance = 1e-12;

double diagonal(const vec2 &min, const vec2 &max)
{
    return length(max - min);
}
double diagonal(const vec3 &min, const vec3 &max)
{
    return length(max - min);
}

void widen(vec3 &min, vec3 &max, const vec3 &point)
{
    for (int k = 0; k < 3; k++) {
        min[k] = std::min(min[k], point[k]);
        max[k] = std::max(max[k], point[k]);
    }
}

} // namespace

// ---- Completion ----

// The boxes and tolerances of a face, from the support points of its edges.
static int measure_face(smesh_face_info &face, bool second_order)
{
    vec2 uv_min{INFINITY, INFINITY}, uv_max{-INFINITY, -INFINITY};
    vec3 min{INFINITY, INFINITY, INFINITY}, max{-INFINITY, -INFINITY, -INFINITY};
    int32_t edge_count = 0;
    TRY(orvel_cad_face_get_edge_count(face.cad, &edge_count));
    for (int i = 1; i <= edge_count; i++) {
        orvel_cad_edge *edge = nullptr;
        int32_t count = 0, degenerated = 0;
        const double *uv = nullptr, *xyz = nullptr;
        TRY(orvel_cad_face_get_edge(face.cad, i, &edge));
        TRY(orvel_cad_edge_get_support_vertices(edge, &count, nullptr, &uv, &xyz));
        TRY(orvel_cad_edge_get_degenerated(edge, &degenerated));
        if (degenerated)
            face.flags |= smesh_face_degenerate;
        if (count < 1 || !uv)
            return status_error;
        for (int k = 0; k < count; k++) {
            uv_min = {std::min(uv_min.x, uv[2 * k]), std::min(uv_min.y, uv[2 * k + 1])};
            uv_max = {std::max(uv_max.x, uv[2 * k]), std::max(uv_max.y, uv[2 * k + 1])};
            if (second_order && xyz)
                widen(min, max, {xyz[3 * k], xyz[3 * k + 1], xyz[3 * k + 2]});
        }
    }
    face.uv_min = uv_min;
    face.uv_max = uv_max;
    const double size = diagonal(uv_min, uv_max);
    if (second_order) {
        face.min = min;
        face.max = max;
        face.degeneracy = size > 0 ? degeneracy_tolerance * diagonal(min, max) / size : 0;
    }
    face.uv_tolerance = uv_tolerance * size;
    return status_ok;
}

static int ask_generation_map(smesh &mesh)
{
    for (smesh_face_info *face : mesh.faces) {
        int32_t id = 0;
        bool full_quads = false;
        TRY(orvel_cad_face_get_id(face->cad, &id));
        TRY(cad_wants_full_quads(mesh.generation_map, id, full_quads));
        if (full_quads)
            face->flags |= smesh_face_full_quads;
    }
    return status_ok;
}

// Puts a vertex on its CAD vertex, or else on the first 3D curve that it lies on.
static int snap_vertex(const smesh &mesh, smesh_vertex &vertex)
{
    for (int k = 0; k < vertex.supports.count; k++) {
        const smesh_vertex_support &support = mesh.support(vertex, k);
        if (support.kind == smesh_support_vertex)
            return orvel_cad_vertex_get_coordinates(support.cad_vertex(), vertex.xyz.data());
        if (support.kind != smesh_support_edge)
            continue;
        int32_t has_curve = 0;
        TRY(orvel_cad_edge_has_curve3d(support.edge(), &has_curve));
        if (has_curve)
            return orvel_cad_edge_curve3d(support.edge(), support.uv.x, vertex.xyz.data());
    }
    return status_ok;
}

static int snap_vertices(smesh &mesh, int begin, int end)
{
    for (int i = begin; i < end; i++) {
        smesh_vertex &vertex = mesh.vertices[i];
        TRY(snap_vertex(mesh, vertex));
        if (kind(vertex) == smesh_kind_required)
            vertex.flags &= ~smesh_vertex_ghost;
    }
    return status_ok;
}

int smesh_setup(smesh &mesh, bool cad_input)
{
    constexpr int at_once = smesh_vertices_at_once;
    if (mesh.has_option(smesh_option_local_generation))
        TRY(ask_generation_map(mesh));
    const int faces = mesh.faces.count, vertices = cad_input ? mesh.vertices.count : 0;
    const auto set_up = [&](int i) {
        if (i < faces)
            return mesh.faces[i]->uv_tolerance < 0 ? measure_face(*mesh.faces[i], mesh.element_order == 2) : status_ok;
        const int begin = (i - faces) * at_once;
        return snap_vertices(mesh, begin, std::min(begin + at_once, vertices));
    };
    TRY(try_in_parallel(
        std::min(mesh.cad_threads, std::max(faces / faces_a_thread, vertices / smesh_vertices_a_thread)),
        faces + (vertices + at_once - 1) / at_once, [&mesh] { return smesh_check_interrupt_in_loop(mesh); }, set_up,
        mesh.on_thread));
    smesh_compute_bbox(mesh);
    return status_ok;
}

// ---- Incidence ----

static int map_elements(smesh &mesh, int threads)
{
    constexpr int chains = 5;
    mesh.vertex_elements = {};
    return multimap_fill(mesh.vertex_elements, mesh.vertices.count, chains, threads, [&mesh](auto visit) {
        for (int i = 1; i <= mesh.elements.count; i++) {
            const smesh_element &element = mesh.element(i);
            for (int k = 0; is_live(element) && k < element.corner_count; k++)
                visit(element.corners[k], i);
        }
    });
}

static int map_edges(smesh &mesh, int threads)
{
    constexpr int chains = 3;
    mesh.vertex_edges = {};
    return multimap_fill(mesh.vertex_edges, mesh.vertices.count, chains, threads, [&mesh](auto visit) {
        for (int i = 1; i <= mesh.edges.count; i++)
            for (int k = 0; is_live(mesh.edge(i)) && k < 2; k++)
                visit(mesh.edge(i).vertices[k], i);
    });
}

int smesh_build_incidence_maps(smesh &mesh)
{
    TRY(map_elements(mesh, mesh.threads));
    TRY(map_edges(mesh, mesh.threads));
    mesh.state_flags |= smesh_state_incidence;
    return status_ok;
}

// Visits the sides of all live elements whose smaller vertex is one from `begin` up to `end`, each once and in order,
// as its two vertices and the number of its elements.
template <class function> static int for_each_side(const smesh &mesh, int begin, int end, function visit)
{
    const int vertices = end - begin;
    buffer<int_pair> sides;    // smaller vertex, from 0, and the other one
    buffer<int> first, others; // those of vertex v begin at others[first[v]]
    TRY(sides.reserve(vertices));
    TRY(first.resize(vertices + 1));
    for (const smesh_element &element : mesh.elements)
        for (int j = 0; is_live(element) && j < element.corner_count; j++) {
            const int a = element.corners[j], b = element.corners[element.next(j)], smaller = std::min(a, b);
            if (smaller >= begin && smaller < end) {
                TRY(sides.append({smaller - begin, std::max(a, b)}));
                first[smaller - begin]++;
            }
        }
    for (int v = 0; v < vertices; v++)
        first[v + 1] += first[v];
    TRY(others.resize_for_overwrite(sides.count));
    for (const int_pair &side : sides)
        others[--first[side.a]] = side.b; // leaves every group at its start
    for (int v = 0; v < vertices; v++) {
        std::sort(others.data + first[v], others.data + first[v + 1]);
        for (int k = first[v], next = k; k < first[v + 1]; k = next) {
            while (next < first[v + 1] && others[next] == others[k])
                next++;
            visit(begin + v, others[k], next - k);
        }
    }
    return status_ok;
}

int smesh_find_crowded_sides(const smesh &mesh, buffer<int_pair> &sides)
{
    int status = status_ok;
    sides.clear();
    TRY(for_each_side(mesh, 1, mesh.vertices.count + 1, [&](int a, int b, int elements) {
        if (elements > 2 && status == status_ok)
            status = sides.append({a, b});
    }));
    return status;
}

namespace
{

// The sides with a wrong number of elements. Threads look for them at once, each from some of the vertices, and then
// the edges there say whether that is a fault.
struct side_count {
    struct side {
        int a, b, elements;
    };
    smesh &mesh;
    bool asks_curves = mesh.state_flags & smesh_state_preserve_manifoldness;
    records<buffer<side>> parts{};

    int begin()
    {
        constexpr int a_part = 10000; // elements; fewer are not worth one, since each looks at all of them
        for (smesh_edge &edge : mesh.edges)
            if (is_live(edge) && !mesh.has_option(smesh_option_respect_required))
                set_kind(edge, smesh_kind_free);
        return parts.make(std::max(1, std::min(mesh.threads, mesh.elements.count / a_part)));
    }

    int find(int part)
    {
        const auto begin_of = [&](int i) {
            return static_cast<int>(int64_t{mesh.vertices.count} * i / parts.count) + 1;
        };
        int status = status_ok;
        TRY(for_each_side(mesh, begin_of(part), begin_of(part + 1), [&](int a, int b, int elements) {
            if ((asks_curves || elements != 2) && status == status_ok)
                status = parts[part].append({a, b, elements});
        }));
        return status;
    }

    // Counts what is wrong with a side: other than two elements, unless an edge makes it a border, and more elements
    // than the curve under it has faces.
    int judge(const side &s) const
    {
        int last = 0;
        for (const int i : multimap_items(mesh.vertex_edges, s.a))
            if (joins(mesh.edge(i), s.a, s.b) && is_live(mesh.edge(i)))
                last = std::max(last, i);
        if (!last)
            return s.elements != 2;
        smesh_edge &edge = mesh.edge(last);
        const bool is_open = s.elements != 2 && kind(edge) == smesh_kind_free;
        if (is_open)
            edge.flags |= smesh_edge_open;
        const bool is_crowded =
            asks_curves && edge.supports.count > 0 && s.elements > mesh.support(edge, 0).expected_elements;
        return is_crowded + (s.elements != 2 && !is_open);
    }

    // Threads may judge at once: each side marks an edge of its own.
    void end() const
    {
        std::atomic<int> wrong = 0;
        run_in_parallel(asks_curves ? parts.count : 1, parts.count, [&](int part) {
            for (const side &s : parts[part])
                wrong += judge(s);
        });
        mesh.pinched_edges = wrong;
        mesh.state_flags |= smesh_state_edge_count;
    }
};

} // namespace

int smesh_stamp_elements_near_edges(smesh &mesh)
{
    buffer<char> is_on_edge; // vertex v at v
    TRY(is_on_edge.resize(mesh.vertices.count + 1));
    for (const smesh_edge &edge : mesh.edges)
        if (is_live(edge))
            is_on_edge[edge.vertices[0]] = is_on_edge[edge.vertices[1]] = 1;
    for (smesh_element &element : mesh.elements)
        if (std::any_of(element.corners, element.corners + element.corner_count, [&](int v) { return is_on_edge[v]; }))
            element.pass_stamp = mesh.pass_stamp;
    return status_ok;
}

// Writes only where the stamp differs: most records have it already, and stay in the caches of all threads.
void smesh_reset_stamps(smesh &mesh)
{
    mesh.pass_stamp = 0;
    const auto reset = [](auto &record) {
        if (record.pass_stamp != 0)
            record.pass_stamp = 0;
    };
    std::for_each(mesh.elements.begin(), mesh.elements.end(), reset);
    std::for_each(mesh.edges.begin(), mesh.edges.end(), reset);
}

void smesh_compute_bbox(smesh &mesh)
{
    mesh.min = {INFINITY, INFINITY, INFINITY};
    mesh.max = {-INFINITY, -INFINITY, -INFINITY};
    for (const smesh_vertex &vertex : mesh.vertices)
        if (is_live(vertex))
            widen(mesh.min, mesh.max, vertex.xyz);
    mesh.extent = mesh.max - mesh.min;
    mesh.diagonal = length(mesh.extent);
    mesh.state_flags |= smesh_state_box;
}

// ---- Periodic images ----

template <class record> static int count_periodic(const buffer<record> &records)
{
    return static_cast<int>(std::count_if(records.begin(), records.end(),
                                          [](const record &r) { return is_live(r) && r.periodic_id != 0; }));
}

// Maps every periodic id to the live records that carry it.
template <class record> static int map_images(const buffer<record> &records, int count, multimap &images)
{
    constexpr int least = 11;
    images = {};
    TRY(multimap_init(images, std::max(count / 2, least), std::max(count / 2, least), 2, 2));
    for (int i = 1; i <= records.count; i++)
        if (const record &r = records[i - 1]; is_live(r) && r.periodic_id != 0)
            TRY(hash_stored(multimap_insert(images, r.periodic_id, i)));
    return status_ok;
}

int smesh_build_periodic_maps(smesh &mesh)
{
    const int vertices = count_periodic(mesh.vertices);
    const int edges = count_periodic(mesh.edges);
    const int elements = count_periodic(mesh.elements);
    if (vertices == 0 && edges == 0 && elements == 0) {
        mesh.state_flags &= ~smesh_state_periodic;
        return status_ok;
    }
    TRY(map_images(mesh.vertices, vertices, mesh.vertex_images));
    TRY(map_images(mesh.edges, edges, mesh.edge_images));
    TRY(map_images(mesh.elements, elements, mesh.element_images));
    mesh.state_flags |= smesh_state_periodic_maps | smesh_state_periodic;
    return status_ok;
}

// ---- All of it ----

static bool has_imposed_records(const smesh &mesh)
{
    const auto imposed = [](const auto &record) {
        return is_live(record) && (kind(record) == smesh_kind_imposed_count || kind(record) == smesh_kind_required);
    };
    return std::any_of(mesh.edges.begin(), mesh.edges.end(), imposed) ||
           std::any_of(mesh.vertices.begin(), mesh.vertices.end(), imposed);
}

namespace
{

// Everything that the records tell without each other's help, as tasks that threads can take at once: first those that
// take one of them the longest. No task writes what another one reads, and these are the flags above all.
struct preparation {
    static constexpr int elements_at_once = 500;

    smesh &mesh;
    bool wants_maps = !(mesh.state_flags & smesh_state_incidence);
    bool wants_count = !(mesh.state_flags & smesh_state_edge_count);
    bool wants_images = !(mesh.state_flags & smesh_state_periodic_maps);
    bool has_imposed = false;
    side_count sides{mesh};

    int begin()
    {
        TRY(smesh_make_normals(mesh));
        return wants_count ? sides.begin() : status_ok;
    }
    int task_count() const
    {
        return 3 + sides.parts.count + (mesh.elements.count + elements_at_once - 1) / elements_at_once;
    }
    int run(int task)
    {
        switch (task) {
        case 0: return wants_maps ? map_elements(mesh, 1) : status_ok;
        case 1: return wants_maps ? map_edges(mesh, 1) : status_ok;
        case 2:
            has_imposed = has_imposed_records(mesh);
            return wants_images ? smesh_build_periodic_maps(mesh) : status_ok;
        default: break;
        }
        if (task < 3 + sides.parts.count)
            return sides.find(task - 3);
        measure_elements((task - 3 - sides.parts.count) * elements_at_once + 1);
        return status_ok;
    }
    void measure_elements(int first)
    {
        for (int i = first; i < first + elements_at_once && i <= mesh.elements.count; i++) {
            smesh_element_update_quality(mesh, i);
            if (is_live(mesh.element(i)) && mesh.element(i).corner_count == 3)
                smesh_triangle_find_normal(mesh, mesh.element(i));
        }
    }
    void end()
    {
        for (smesh_element &element : mesh.elements) {
            if (!has_setup_supports(element))
                element.setup_support_count = element.supports.count;
            if (is_live(element) && element.corner_count == 3)
                smesh_triangle_mark_normal(mesh, element);
        }
        for (smesh_edge &edge : mesh.edges)
            edge.setup_support_count = edge.supports.count;
        mesh.state_flags |= smesh_state_incidence | smesh_state_qualities;
        if (wants_count)
            sides.end();
    }
};

} // namespace

int smesh_prepare(smesh &mesh)
{
    constexpr int a_thread = 1500; // elements; fewer are not worth one
    preparation prepared{mesh};
    TRY(prepared.begin());
    TRY(try_in_parallel(
        std::min(mesh.threads, mesh.elements.count / a_thread), prepared.task_count(), [] { return status_ok; },
        [&](int task) { return prepared.run(task); }, {}));
    prepared.end();
    if (!(mesh.state_flags & smesh_state_kinds_scanned)) {
        mesh.state_flags &= ~smesh_state_imposed;
        mesh.state_flags |= smesh_state_kinds_scanned | (prepared.has_imposed ? smesh_state_imposed : 0);
    }
    if (!(mesh.state_flags & smesh_state_box))
        smesh_compute_bbox(mesh);
    return status_ok;
}
