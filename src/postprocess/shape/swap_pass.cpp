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

// Marks the vertices around which all normals lie so near to one of them that any two are as parallel as `cosine` says.
static int find_flat_vertices(const smesh &mesh, double cosine, buffer<char> &is_flat)
{
    const double least = std::sqrt((1 + cosine) / 2) + 1e-6; // of half the angle
    TRY(is_flat.resize(mesh.vertices.count + 1));
    smesh_visit_stars(mesh, [&](int vertex, const auto &elements) {
        const smesh_element *first = nullptr;
        for (const int i : elements) {
            const smesh_element &element = mesh.element(i);
            if (!is_live(element))
                continue;
            first = first ? first : &element;
            if (!(element.flags & smesh_element_normal_valid) ||
                !(dot(mesh.normal(*first), mesh.normal(element)) >= least))
                return;
        }
        is_flat[vertex] = 1;
    });
    return status_ok;
}

namespace
{

// Hardly any side is swapped, and it pays to find out before a round where none will be. What was found holds for the
// next rounds and passes but around what changes.
struct settled_sides {
    smesh &mesh;
    const smesh_swap_options &options;
    smesh_held_sides &held = mesh.held_sides;
    smesh_hold needed = options.cross_face ? smesh_hold::place : smesh_hold::border;
    buffer<char> is_flat{}; // by vertex; empty in a round that visits few elements

    // A sound element where the mesh is flat. Every side has one of two vertices.
    bool is_flat_and_sound(const smesh_element &element) const
    {
        const int *v = element.corners;
        return !is_flat.empty() && element.quality > options.good_quality &&
               is_flat[v[0]] + is_flat[v[1]] + is_flat[v[2]] > 1;
    }

    // What forbids a swap forbids it from the other triangle as well, unless this one alone was good enough to stay.
    bool speaks_for(const smesh_element &element, const smesh_element &neighbour) const
    {
        return !(element.quality > options.good_quality) || neighbour.quality > options.good_quality;
    }

    int recall()
    {
        if (held.changes != mesh.changes || (held.across_faces && !options.cross_face))
            held.of_element.clear();
        held.across_faces = options.cross_face;
        return held.of_element.resize(mesh.elements.count + 1);
    }
    void keep(bool has_swapped) const
    {
        held.changes = mesh.changes;
        for (int i = 0; has_swapped && i < held.of_element.count; i++)
            for (smesh_hold &hold : held.of_element[i])
                hold = hold == smesh_hold::shape ? hold : smesh_hold::none;
    }

    // Threads look at the sides of which nothing is known, each from the triangle with the higher number where that
    // will do.
    int find(const buffer<int> &elements, int first_stamp)
    {
        const bool asks_cad = mesh.cad_threads > 1 || mesh.threads == 1;
        buffer<int> open;
        TRY(recall());
        for (const int i : elements)
            if (!(has(i, 0) && has(i, 1) && has(i, 2)))
                TRY(open.append(i));
        if (open.count >= mesh.elements.count / 2)
            TRY(find_flat_vertices(mesh, options.coplanar_cos, is_flat));
        const auto is_looked_at = [&](const smesh_element &element) {
            return element.pass_stamp >= first_stamp && !is_flat_and_sound(element);
        };
        const auto look_at_side = [&](int i, int side) {
            const int neighbour = smesh_element_neighbour(mesh, i, side);
            if (!neighbour)
                return add(i, side, smesh_hold::shape);
            const smesh_element &beside = mesh.element(neighbour);
            if (neighbour > i && is_looked_at(beside) && speaks_for(beside, mesh.element(i)))
                return;
            const smesh_hold hold = smesh_find_hold(mesh, i, side, neighbour, options, asks_cad);
            if (hold != smesh_hold::none)
                add_refused(i, side, neighbour, hold);
        };
        const auto look = [&](int k) {
            const int i = open[open.count - 1 - k]; // what these tell, those with lower numbers need not ask
            const bool is_settled = mesh.element(i).corner_count != 3 || is_flat_and_sound(mesh.element(i));
            for (int side = 0; side < 3; side++)
                if (is_settled)
                    add(i, side, smesh_hold::shape);
                else if (!has(i, side))
                    look_at_side(i, side);
        };
        smesh_in_parallel(mesh, open.count, look, asks_cad);
        return status_ok;
    }
    std::atomic_ref<smesh_hold> hold_of(int element, int side) const
    {
        return std::atomic_ref(held.of_element[element][static_cast<size_t>(side)]);
    }
    bool has(int element, int side) const { return hold_of(element, side).load(std::memory_order_relaxed) >= needed; }
    void add(int element, int side, smesh_hold hold) const
    {
        hold_of(element, side).store(hold, std::memory_order_relaxed);
    }

    void add_refused(int element, int side, int neighbour, smesh_hold hold) const
    {
        const smesh_element &t = mesh.element(element), &u = mesh.element(neighbour);
        add(element, side, hold);
        if (!speaks_for(t, u))
            return;
        const int a = corner_of(u, t.corners[side]), b = corner_of(u, t.corners[t.next(side)]);
        add(neighbour, u.next(a) == b ? a : b, hold);
    }

    // What lies around an element that has changed is open again.
    void forget_around(int element) const
    {
        for (int k = 0; k < 3; k++)
            for (const int i : multimap_items(mesh.vertex_elements, mesh.element(element).corners[k]))
                held.of_element[i] = {};
    }
};

} // namespace

// Swaps the first side of an element that allows it and isn't settled; `neighbour` is the other triangle, 0 when none
// does.
static int swap_some_side(smesh &mesh, int element, const settled_sides &settled, int &neighbour)
{
    for (int side = 0; mesh.element(element).corner_count == 3 && side < 3; side++) {
        if (settled.has(element, side))
            continue;
        neighbour = smesh_element_neighbour(mesh, element, side);
        if (!neighbour || (mesh.element(element).pass_stamp == mesh.pass_stamp &&
                           mesh.element(neighbour).pass_stamp == mesh.pass_stamp))
            continue;
        bool swapped = false;
        TRY(smesh_swap_edge(mesh, element, side, neighbour, settled.options, swapped));
        if (swapped)
            return status_ok;
        settled.add_refused(element, side, neighbour, settled.needed);
    }
    neighbour = 0;
    return status_ok;
}

// Whether earlier passes have found that no side can be swapped.
static bool are_all_held(const smesh &mesh, bool across_faces)
{
    const smesh_held_sides &held = mesh.held_sides;
    const smesh_hold needed = across_faces ? smesh_hold::place : smesh_hold::border;
    return held.changes == mesh.changes && held.of_element.count > 1 && (across_faces || !held.across_faces) &&
           std::all_of(held.of_element.begin() + 1, held.of_element.end(), [&](const auto &sides) {
               return sides[0] >= needed && sides[1] >= needed && sides[2] >= needed;
           });
}

static int swap_round(smesh &mesh, const smesh_swap_options &options, buffer<int> &stack, int &swaps)
{
    const int last_stamp = mesh.pass_stamp++;
    swaps = 0;
    if (are_all_held(mesh, options.cross_face))
        return status_ok;
    for (int i = 1; i <= mesh.elements.count; i++)
        if (is_live(mesh.element(i)) && mesh.element(i).pass_stamp >= last_stamp)
            TRY(stack.append(i));
    if (stack.empty())
        return status_ok;
    settled_sides settled{mesh, options};
    TRY(settled.find(stack, last_stamp));
    while (!stack.empty()) {
        const int element = stack.data[--stack.count];
        int neighbour = 0;
        TRY(swap_some_side(mesh, element, settled, neighbour));
        if (!neighbour)
            continue;
        settled.forget_around(element);
        settled.forget_around(neighbour);
        swaps++;
        TRY(stack.append(element));
        TRY(stack.append(neighbour));
    }
    settled.keep(swaps > 0);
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
