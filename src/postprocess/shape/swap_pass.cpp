// Swaps sides in rounds. A round visits the elements that the one before changed, and those beside them as soon as they
// change, so that the later rounds cost what they gain.

#include "postprocess/operators/edge_swap.h"
#include "postprocess/passes.h"
#include "run/smesh_parallel.h"

constexpr int most_rounds = 111;
constexpr double flat_cosine = 0.9;
constexpr double good_quality = 0.91;
constexpr double good_anisotropic_quality = 0.5;
constexpr double least_gain = 1.01; // of the quality, and of the squared distance to the surface

// Marks the vertices around which all normals lie so near to their mean that any two of them are as parallel as
// `cosine` says.
static int find_flat_vertices(const smesh &mesh, double cosine, buffer<char> &is_flat)
{
    const double least = std::sqrt((1 + cosine) / 2) + 1e-6; // of half the angle
    buffer<vec3> means;
    TRY(means.resize(mesh.vertices.count + 1));
    TRY(is_flat.resize(mesh.vertices.count + 1));
    is_flat.fill(1);
    const auto for_each_corner = [&mesh](auto visit) {
        for (const smesh_element &element : mesh.elements)
            for (int k = 0; is_live(element) && k < element.corner_count; k++)
                visit(element, element.corners[k]);
    };
    for_each_corner([&](const smesh_element &element, int v) { means[v] += mesh.normal(element); });
    for (vec3 &mean : means)
        mean = mean / length(mean);
    for_each_corner([&](const smesh_element &element, int v) {
        if (!(element.flags & smesh_element_normal_valid) || !(dot(means[v], mesh.normal(element)) >= least))
            is_flat[v] = 0;
    });
    return status_ok;
}

namespace
{

// Hardly any side is swapped, and it pays to find out before a round where none will be.
struct settled_sides {
    static constexpr int all = 7;
    buffer<char> marks; // by element, a bit for each side that stays as it is

    // Sound elements where the mesh is flat, in a round that visits most of them.
    int find_flat(const smesh &mesh, const smesh_swap_options &options, const buffer<int> &elements)
    {
        buffer<char> is_flat;
        if (elements.count < mesh.elements.count / 2)
            return status_ok;
        TRY(find_flat_vertices(mesh, options.coplanar_cos, is_flat));
        for (const int i : elements) {
            const smesh_element &element = mesh.element(i);
            const int *v = element.corners;
            // Every side has one of two vertices.
            if (element.quality > options.good_quality && is_flat[v[0]] + is_flat[v[1]] + is_flat[v[2]] > 1)
                marks[i] = all;
        }
        return status_ok;
    }

    // Threads look at all the others.
    int find(smesh &mesh, const smesh_swap_options &options, const buffer<int> &elements)
    {
        TRY(marks.resize(mesh.elements.count + 1));
        TRY(find_flat(mesh, options, elements));
        if (mesh.threads < 2)
            return status_ok;
        const bool asks_cad = mesh.cad_threads > 1;
        const auto look = [&](int i) {
            char &held = marks[elements[i]];
            if (!held)
                held = static_cast<char>(smesh_find_held_sides(mesh, elements[i], options, asks_cad));
        };
        smesh_in_parallel(mesh, elements.count, look, asks_cad);
        return status_ok;
    }
    bool has(int element, int side) const { return marks[element] & 1 << side; }

    // What forbids a swap forbids it from the other triangle as well, unless this one alone was good enough to stay.
    void add_refused(const smesh &mesh, const smesh_swap_options &options, int element, int side, int neighbour)
    {
        const smesh_element &t = mesh.element(element), &u = mesh.element(neighbour);
        if (t.quality > options.good_quality && !(u.quality > options.good_quality))
            return;
        const int a = corner_of(u, t.corners[side]), b = corner_of(u, t.corners[t.next(side)]);
        marks[neighbour] |= static_cast<char>(1 << (u.next(a) == b ? a : b));
    }

    // What lies around an element that has changed is open again.
    void forget_around(const smesh &mesh, int element)
    {
        for (int k = 0; k < 3; k++)
            for (const int i : multimap_items(mesh.vertex_elements, mesh.element(element).corners[k]))
                marks[i] = 0;
    }
};

} // namespace

// Swaps the first side of an element that allows it and isn't settled; `neighbour` is the other triangle, 0 when none
// does.
static int swap_some_side(smesh &mesh, int element, settled_sides &settled, const smesh_swap_options &options,
                          int &neighbour)
{
    for (int side = 0; mesh.element(element).corner_count == 3 && side < 3; side++) {
        if (settled.has(element, side))
            continue;
        neighbour = smesh_element_neighbour(mesh, element, side);
        if (!neighbour || (mesh.element(element).pass_stamp == mesh.pass_stamp &&
                           mesh.element(neighbour).pass_stamp == mesh.pass_stamp))
            continue;
        bool swapped = false;
        TRY(smesh_swap_edge(mesh, element, side, neighbour, options, swapped));
        if (swapped)
            return status_ok;
        settled.add_refused(mesh, options, element, side, neighbour);
    }
    neighbour = 0;
    return status_ok;
}

static int swap_round(smesh &mesh, const smesh_swap_options &options, buffer<int> &stack, int &swaps)
{
    const int last_stamp = mesh.pass_stamp++;
    for (int i = 1; i <= mesh.elements.count; i++)
        if (is_live(mesh.element(i)) && mesh.element(i).pass_stamp >= last_stamp)
            TRY(stack.append(i));
    settled_sides settled;
    TRY(settled.find(mesh, options, stack));
    swaps = 0;
    while (!stack.empty()) {
        const int element = stack.data[--stack.count];
        int neighbour = 0;
        TRY(swap_some_side(mesh, element, settled, options, neighbour));
        if (!neighbour)
            continue;
        settled.forget_around(mesh, element);
        settled.forget_around(mesh, neighbour);
        swaps++;
        TRY(stack.append(element));
        TRY(stack.append(neighbour));
    }
    return status_ok;
}

int mpp_swap_pass(smesh &mesh, bool across_faces)
{
    smesh_swap_options options;
    options.coplanar_cos = flat_cosine;
    options.good_quality = mesh.has_option(smesh_option_anisotropic) ? good_anisotropic_quality : good_quality;
    options.quality_factor = options.deviation_factor = least_gain;
    options.cross_face = options.check_intersections = across_faces;
    options.keeps_sizes = true;
    buffer<int> stack;
    for (int round = 1, swaps = 1; swaps > 0 && round <= most_rounds; round++) {
        TRY(swap_round(mesh, options, stack, swaps));
        if (mesh.state_flags & smesh_state_debug)
            (void)print_text(stdout, "ns(%ld) : %ld \n", round, swaps);
    }
    return status_ok;
}
