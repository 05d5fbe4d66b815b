// A look at everything that crosses. It changes nothing. So it can take the elements cell by cell of the element grid,
// where those around them are still near in memory, and on all threads. The last look at a mesh tells what it finds. It
// leaves out cells where nothing crossed at the first one and nothing has changed since.

#include "foundation/thread_pool.h"
#include "postprocess/crossings/intersection_repair.h"
#include "postprocess/passes.h"

constexpr int intersections_message = 8100;
constexpr int crossing_faces_message = 8101;
constexpr int cells_at_once = 512;
constexpr int elements_a_thread = 1500; // fewer are not worth one

bool mpp_is_interrupted(const smesh &mesh)
{
    return smesh_check_interrupt(mesh) != status_ok;
}

// ---- The look ----

namespace
{

// The triangles that an element consists of. The diagonal of a quadrangle is the one across which it bends less.
struct element_halves {
    smesh_trial triangles[2];
    int count = 1;

    element_halves(const smesh &mesh, const smesh_element &element) : triangles{{element, mesh.normal(element)}, {}}
    {
        const int *v = element.corners;
        double straightest = -INFINITY;
        for (int k = 0; k < 2 && element.corner_count == 4; k++) {
            const smesh_trial halves[2] = {smesh_trial_triangle(mesh, element, v[k], v[k + 1], v[k + 2]),
                                           smesh_trial_triangle(mesh, element, v[k], v[k + 2], v[(k + 3) % 4])};
            if (const double cosine = dot(halves[0].normal, halves[1].normal); cosine > straightest) {
                straightest = cosine;
                std::copy_n(halves, 2, triangles);
                count = 2;
            }
        }
    }
    const smesh_trial *begin() const { return triangles; }
    const smesh_trial *end() const { return triangles + count; }
};

// Whether two elements are neighbours in one face, or a plane across the way from one to the other lies between them.
bool lie_apart(const smesh &mesh, const smesh_element &a, const smesh_element &b)
{
    const vec3 &origin = mesh.vertex(a.corners[0]).xyz;
    const auto at = [&](const smesh_element &element, int k) { return mesh.vertex(element.corners[k]).xyz - origin; };
    const auto middle = [&](const smesh_element &element) { return 0.5 * (at(element, 0) + at(element, 2)); };
    const vec3 across = middle(b) - middle(a);
    double highest = -INFINITY, lowest = INFINITY;
    int shared = 0;
    for (int k = 0; k < a.corner_count; k++) {
        highest = std::max(highest, dot(at(a, k), across));
        shared += corner_of(b, a.corners[k]) >= 0;
    }
    for (int k = 0; k < b.corner_count; k++)
        lowest = std::min(lowest, dot(at(b, k), across));
    return (highest <= lowest && length2(across) > 0) || (shared == 2 && face_of(mesh, a) == face_of(mesh, b));
}

struct look {
    const smesh &mesh;
    mpp_crossings &found;

    bool test(int element, int other) const
    {
        const bool crosses = cross(element, other);
        for (const int item : {element, other})
            if (crosses)
                std::atomic_ref(found.mark(item)) = 1;
        return crosses;
    }

  private:
    bool cross(int element, int other) const
    {
        const smesh_element &a = mesh.element(element);
        if (!(mesh.state_flags & smesh_state_quadrangles))
            return other > 0 ? smesh_triangles_intersect(mesh, a, mesh.element(other))
                             : smesh_triangle_edge_intersect(mesh, a, mesh.edge(-other));
        if (other > 0 && lie_apart(mesh, a, mesh.element(other)))
            return false;
        for (const smesh_trial &half : element_halves(mesh, a)) {
            if (other < 0 && smesh_triangle_edge_intersect(mesh, half, mesh.edge(-other)))
                return true;
            if (other > 0)
                for (const smesh_trial &other_half : element_halves(mesh, mesh.element(other)))
                    if (smesh_triangles_intersect(mesh, half, other_half))
                        return true;
        }
        return false;
    }
};

} // namespace

int mpp_find_intersections(smesh &mesh, mpp_crossings &found, bool &interrupted)
{
    smesh_grid &grid = *mesh.element_grid;
    const int cells = grid.cells->heads.count;
    const int threads = std::min(mesh.threads, mesh.elements.count / elements_a_thread);
    const std::thread::id caller = std::this_thread::get_id(); // it alone asks whether to end
    const look look{mesh, found};
    buffer<uint8_t> suspect;
    std::atomic<int> tested = 0;
    std::atomic<bool> ended = false;
    TRY(suspect.resize(cells));
    found.first = mesh.edges.count;
    TRY(found.marks.resize(mesh.edges.count + mesh.elements.count + 1));
    run_in_parallel(threads, (cells + cells_at_once - 1) / cells_at_once, [&](int part) {
        const int begin = part * cells_at_once, end = std::min(cells, begin + cells_at_once);
        int own_tested = 0;
        smesh_cell_pairs pairs(mesh);
        for (int cell = begin; cell < end && !ended; cell++) {
            if (!grid.cells->heads[cell] || !(grid.suspect.empty() || grid.suspect[cell]))
                continue;
            pairs.enter(cell);
            for (; pairs.next(); own_tested++)
                suspect[cell] |= look.test(pairs.triangle, pairs.other);
        }
        tested += own_tested;
        if (std::this_thread::get_id() == caller && mpp_is_interrupted(mesh))
            ended = true;
    });
    mesh.tested_intersections += tested;
    interrupted = ended;
    if (!interrupted)
        grid.suspect = std::move(suspect);
    return status_ok;
}

// ---- The report ----

// The caller's ids of the faces under an element. Faces that were made from a mesh have none but negative ones.
static int collect_face_ids(const smesh &mesh, const smesh_element &element, buffer<int> &ids)
{
    for (int k = 0; k < element.supports.count; k++) {
        const smesh_face_info *face = mesh.support(element, k).face;
        int32_t count = 0, id = 0;
        if (face)
            (void)orvel_cad_face_get_original_id_count(face->cad, &count);
        for (int i = 1; i <= count; i++)
            if (orvel_cad_face_get_original_id(face->cad, i, &id) == status_ok && id >= 0 &&
                std::find(ids.begin(), ids.end(), id) == ids.end())
                TRY(ids.append(id));
    }
    return status_ok;
}

// Where to look in the CAD: its faces cross, or have wrong edges.
static int report_crossing_faces(const smesh &mesh)
{
    constexpr int most = 10;
    buffer<int> ids;
    text_buffer text;
    for (const int e : mesh.intersecting_elements)
        if (ids.count <= most)
            TRY(collect_face_ids(mesh, mesh.element(e), ids));
    if (ids.empty())
        return status_ok;
    std::sort(ids.begin(), ids.end());
    TRY(text.append(ids.count == 1 ? "They are on the CAD face with id" : "They are on the CAD faces with ids"));
    for (int i = 0; i < std::min(ids.count, most); i++)
        TRY(text.append_format(i == 0 ? " %ld" : ", %ld", ids[i]));
    TRY(text.append(ids.count > most ? " and others\n" : "\n"));
    smesh_message(mesh, crossing_faces_message, {ids.data, std::min(ids.count, most)}, "%s", text.c_str());
    return status_ok;
}

int mpp_report_intersections(smesh &mesh)
{
    mpp_crossings found;
    bool interrupted = false;
    TRY(mpp_find_intersections(mesh, found, interrupted));
    if (interrupted)
        return status_error;
    for (int e = 1; e <= mesh.elements.count; e++)
        if (found.mark(e))
            TRY(mesh.intersecting_elements.append(e));
    for (int w = 1; w <= mesh.edges.count; w++)
        if (found.mark(-w))
            TRY(mesh.intersecting_edges.append(w));
    const int count = mesh.intersecting_elements.count + mesh.intersecting_edges.count;
    smesh_report_counter(mesh, "intersection_tested.count", mesh.tested_intersections);
    smesh_report_counter(mesh, "intersection.count", mesh.intersecting_elements.count);
    if (count == 0)
        return status_ok;
    smesh_message(mesh, intersections_message, {&count, 1},
                  "Warning : %ld intersection(s) may be still present in the resulting mesh\n", count);
    return report_crossing_faces(mesh);
}
