// One trial of a family: a model with its options, the run that meshes it, and what the mesh falls short of.
#pragma once

#include "families/model.h"
#include "support/context_owner.h"

#include <cstdarg>
#include <cstdio>
#include <ctime>
#include <fstream>
#include <map>

// Meshes a model or a given mesh through the Orvel library and collects in one string what is
// wrong with the result. `play` opens a session, sets the parameters and computes; `mesh_data`
// then copies the mesh into the model's coordinates, and the judges compare it with what the model
// says of areas, curves, periods and topology. Options are settled before `play`, by the family or
// by `draw_options`, which also reads the README. An empty `faults` is both the sign of success
// and the condition for a further round, and `size` changes during the run, so the judges measure
// against its latest value.
struct mesh_data { // in the coordinates of the model's formulas; vertices count from 1
    struct element {
        std::vector<int32_t> corners;
        int32_t tag;
    };
    std::vector<vec3> vertices;
    std::vector<element> elements;                    // triangles first
    std::vector<element> edges;                       // with two corners
    // The key has the lower vertex first, so two elements that run along a side in opposite
    // directions count for the same entry.
    std::map<std::pair<int32_t, int32_t>, int> sides; // how many elements each has
    int triangles = 0;
    std::set<int> told_crossing; // triangles, from 0

    mesh_data(orvel_veldra_session *session, orvel_mesh *mesh, const placement &where)
    {
        int32_t vertex_count = 0, quadrangles = 0, edge_count = 0;
        orvel_mesh_get_vertex_count(mesh, &vertex_count);
        orvel_mesh_get_triangle_count(mesh, &triangles);
        orvel_mesh_get_quadrangle_count(mesh, &quadrangles);
        orvel_mesh_get_edge_count(mesh, &edge_count);
        // One more than the count, since the library numbers vertices from 1 and corners are used
        // as indices without a shift. Entry 0 belongs to no vertex.
        vertices.resize(vertex_count + 1);
        elements.resize(triangles + quadrangles);
        edges.resize(edge_count);
        for (int32_t i = 1; i <= vertex_count; i++) {
            orvel_mesh_get_vertex_coordinates(mesh, i, vertices[i].data());
            // Everything below works in the model's coordinates; `judge_places` reads the raw ones
            // from the library again.
            vertices[i] = where.in(vertices[i]);
        }
        // One index runs through both kinds: with 10 triangles, i = 12 is quadrangle 2 and goes to
        // elements[11]. `crossing` relies on the triangles being the first entries.
        for (int32_t i = 1; i <= triangles + quadrangles; i++) {
            const bool is_triangle = i <= triangles;
            element &e = elements[i - 1];
            e.corners.resize(is_triangle ? 3 : 4);
            (is_triangle ? orvel_mesh_get_triangle_vertices
                         : orvel_mesh_get_quadrangle_vertices)(mesh, is_triangle ? i : i - triangles, e.corners.data());
            (is_triangle ? orvel_mesh_get_triangle_tag
                         : orvel_mesh_get_quadrangle_tag)(mesh, is_triangle ? i : i - triangles, &e.tag);
            // The remainder closes the loop: corners 4, 9, 2 give the sides (4, 9), (2, 9) and (2,
            // 4).
            for (size_t k = 0; k < e.corners.size(); k++)
                sides[std::minmax(e.corners[k], e.corners[(k + 1) % e.corners.size()])]++;
        }
        for (int32_t i = 1; i <= edge_count; i++) {
            edges[i - 1].corners.resize(2);
            orvel_mesh_get_edge_vertices(mesh, i, edges[i - 1].corners.data());
            orvel_mesh_get_edge_tag(mesh, i, &edges[i - 1].tag);
        }
        // The session numbers faces from 1; one is taken off so that the set can be compared with
        // the result of `crossing`. The loop ends early if the session fails to give a face.
        uint32_t crossing = 0, triangle = 0;
        orvel_veldra_get_intersecting_face_count(session, &crossing);
        for (uint32_t i = 1;
             i <= crossing && orvel_veldra_get_intersecting_face(session, static_cast<int32_t>(i), &triangle) == 0; i++)
            told_crossing.insert(static_cast<int>(triangle) - 1);
    }

    double length_of(const std::pair<int32_t, int32_t> &side) const
    {
        return length(vertices[side.first] - vertices[side.second]);
    }
    // A side with one element is a border and one with three or more is a junction; both make this
    // false. A mesh without elements counts as closed.
    bool is_closed() const
    {
        return std::all_of(sides.begin(), sides.end(), [](const auto &side) { return side.second == 2; });
    }

    moments of_tag(int32_t tag) const // 0: of all
    {
        moments all;
        // An element is cut into a fan from its first corner: a triangle gives one piece (k = 2),
        // a quadrangle two (k = 2 and 3). The tag is tested in the loop condition, so elements of
        // other tags add nothing.
        for (const element &e : elements)
            for (size_t k = 2; k < e.corners.size() && (tag == 0 || e.tag == tag); k++) {
                const vec3 &a = vertices[e.corners[0]], &b = vertices[e.corners[k - 1]], &c = vertices[e.corners[k]];
                // The cross product is twice as long as the piece's area, hence the 0.5; the point
                // is the centroid of the piece.
                all.add(0.5, 1 / 3.0 * (a + b + c), cross(b - a, c - a));
            }
        return all;
    }

    // The triangles that cross others, by brute force along x; those that share a vertex with a side don't cross it.
    std::set<int> crossing() const
    {
        std::vector<int> order(triangles);
        for (int i = 0; i < triangles; i++)
            order[i] = i;
        // The lowest coordinate for sign -1 and the highest for 1. With 1, 2 and 5 and sign -1 the
        // largest of -1, -2 and -5 is -1, which gives 1.
        const auto bound = [this](int i, double vec3::*axis, int sign) {
            const std::vector<int32_t> &c = elements[i].corners;
            return sign * std::max({sign * (vertices[c[0]].*axis), sign * (vertices[c[1]].*axis),
                                    sign * (vertices[c[2]].*axis)});
        };
        // Intervals that just touch count as meeting, so flat triangles in one coordinate plane
        // are not lost here.
        const auto meet = [&](int i, int j, double vec3::*axis) {
            return bound(i, axis, -1) <= bound(j, axis, 1) && bound(j, axis, -1) <= bound(i, axis, 1);
        };
        // Sorted by lowest x, the inner loop below can stop at the first triangle that begins
        // beyond the end of the current one, as all later ones begin no earlier. Without this
        // order it would miss pairs.
        std::sort(order.begin(), order.end(),
                  [&](int i, int j) { return bound(i, &vec3::x, -1) < bound(j, &vec3::x, -1); });
        // Both triangles of a pair go in. `enters` is asked both ways because two sides of one
        // triangle may pierce the other while no side of the other pierces the first.
        std::set<int> found;
        for (size_t i = 0; i < order.size(); i++)
            for (size_t j = i + 1; j < order.size() && meet(order[i], order[j], &vec3::x); j++)
                if (const int a = order[i], b = order[j];
                    meet(a, b, &vec3::y) && meet(a, b, &vec3::z) && (enters(a, b) || enters(b, a)))
                    found.insert({a, b});
        return found;
    }

  private:
    // Only the sides of i are tried against the inside of j. Both must be triangles, as three
    // corners are read.
    bool enters(int i, int j) const // whether a side of one triangle passes through the inside of another
    {
        const std::vector<int32_t> &sides_of = elements[i].corners, &through = elements[j].corners;
        const vec3 p[3] = {vertices[through[0]], vertices[through[1]], vertices[through[2]]},
                   n = cross(p[1] - p[0], p[2] - p[0]);
        // `area` is the length of the normal, twice the real area. `from` and `to` below are
        // distances from the plane times `area`, so `least` stands for a distance of 1e-7 times
        // the root of `area`: for 0.04 that is 2e-8. The test thus doesn't depend on the scale of
        // the model.
        const double area = length(n), least = 1e-7 * std::pow(area, 1.5);
        // A triangle without area has no plane to pass through, and the loop is skipped.
        for (int k = 0; k < 3 && area > 0; k++) {
            const int32_t ends[2] = {sides_of[k], sides_of[(k + 1) % 3]};
            const vec3 &a = vertices[ends[0]], &b = vertices[ends[1]];
            const double from = dot(n, a - p[0]), to = dot(n, b - p[0]);
            // A side goes on only if it shares no vertex with the other triangle and its ends lie
            // clearly on both sides of the plane. That also keeps the divisor below away from
            // zero.
            if (std::find_first_of(through.begin(), through.end(), ends, ends + 2) != through.end() ||
                !(std::min(from, to) < -least && std::max(from, to) > least))
                continue;
            // Where the side meets the plane: with `from` -1 and `to` 3 the factor is -1 / -4, a
            // quarter of the way from a to b.
            const vec3 x = a + from / (from - to) * (b - a);
            const auto is_inside = [&](int l) {
                // The left side is `area` times twice the area of the part between side l and x,
                // so each part must be more than 1e-5 of the triangle. A hit on a side or corner
                // doesn't count.
                return dot(cross(p[(l + 1) % 3] - p[l], x - p[l]), n) > 1e-5 * area * area;
            };
            if (is_inside(0) && is_inside(1) && is_inside(2))
                return true;
        }
        return false;
    }
};

// One row of the table, as text without the spaces around it.
struct readme_option {
    std::string name, values, preset;
};
// The path is relative, so the tests have to run in the folder of the README. If it can't be
// opened the list is empty, and `draw_options` goes without these switches.
inline std::vector<readme_option> read_options() // from the table in the README of the checkout
{
    std::vector<readme_option> all;
    std::ifstream file("README.md");
    std::string line;
    // The text after the n-th bar, less one space at both ends. In "| `debug` | yes, no | no |"
    // cell(2) finds its bars at 10 and 20 and returns the 7 characters from 12: "yes, no".
    const auto cell = [&line](int n) {
        size_t at = 0;
        for (int i = 0; i < n; i++)
            at = line.find('|', at) + 1;
        return line.substr(at + 1, line.find('|', at) - at - 2);
    };
    // Set by the heading and not reset, so rows of any table below it are read. The header and the
    // dashes of a table don't begin with a backquote and fall through.
    bool is_there = false;
    while (std::getline(file, line))
        if ((is_there |= line == "## Options") && line.starts_with("| `"))
            all.push_back({line.substr(3, line.find('`', 3) - 3), cell(2), cell(3)});
    return all;
}

struct trial {
    int seed = 0;
    dice d;
    model m;
    // In the model's units; `in_units` converts it for the library. `play` changes it when it
    // updates or meshes again.
    double size = 0.2; // of the elements
    std::vector<std::pair<std::string, std::string>> options;
    // If there are any, the size mode becomes local and `judge_sides` no longer limits the longest
    // side.
    std::vector<std::pair<int32_t, orvel_any_fn>> size_maps; // in place of the size, with size_data
    void *size_data = nullptr;
    // With it there is no CAD, and `judge_places` checks nothing.
    std::function<orvel_mesh *(orvel_context *)> input; // a mesh in place of the model
    // `update` computes once and then changes the size in the same session; `remesh` gives the
    // first mesh to a second session.
    enum { only_once, update, remesh } then = only_once;

    // What the family expects beyond the facts of its model, and what it can't expect.
    std::function<void(const mesh_data &)> also;
    bool draws_options = true;
    bool may_cross = false;  // where elements cross it is told, that is all
    // Anything in `said` wipes out all faults at the end of `play`, including those that have
    // nothing to do with the message.
    bool may_refuse = false; // any message is enough
    bool is_special = false; // the facts of the model don't bind: `also` says everything

    // `tell` adds to the first, `listen` to the second and `fault` to the third.
    std::string about, said, faults;
    std::set<int32_t> told; // the ids and numbers that came with messages
    // Processor time of computing and updating, summed over the rounds; judging is not in it.
    double seconds = 0;

    // Doesn't look for an earlier value of the same name; callers that mind ask `has` first.
    void set(const std::string &name, const std::string &value) { options.emplace_back(name, value); }
    bool has(const std::string &name) const
    {
        return std::any_of(options.begin(), options.end(), [&](const auto &o) { return o.first == name; });
    }
    // 17 digits bring a double back unchanged from its text.
    std::string in_units(double length) const { return written("%.17g", length * m.where.unit); }
    // Text beyond 299 characters is cut off. The function is static, so the format is argument 1
    // for the attribute; a member with an object would need 2 and 3.
    static std::string written(const char *format, ...) __attribute__((format(printf, 1, 2)))
    {
        char text[300];
        va_list arguments;
        va_start(arguments, format);
        std::vsnprintf(text, sizeof text, format, arguments);
        va_end(arguments);
        return text;
    }
    template <class... values> void tell(const char *format, values... all) { about += ", " + written(format, all...); }
    // The values pass through C varargs: give numbers and char pointers, not std::string.
    template <class... values> void fault(const char *format, values... all)
    {
        faults += (faults.empty() ? "" : "; ") + written(format, all...);
    }

    // Half of the trials keep to sizes; the others set what users set, and now and then another switch of the README's.
    void draw_options()
    {
        // A name may stand here twice with different values; the draw takes a name only if it
        // isn't set, so the two can't meet in one trial.
        static const std::vector<std::pair<std::string, std::string>> usual = {{"element_generation", "quad_dominant"},
                                                                               {"element_generation", "full_quad"},
                                                                               {"element_order", "quadratic"},
                                                                               {"gradation", "1.2"},
                                                                               {"gradation", "2"},
                                                                               {"geometric_size_mode", "global"},
                                                                               {"use_volume_proximity", "yes"},
                                                                               {"use_surface_proximity", "yes"},
                                                                               {"process_3d_topology", "yes"},
                                                                               {"force_max_size", "yes"},
                                                                               {"remove_tiny_edges", "yes"},
                                                                               {"optimisation", "no"},
                                                                               {"metric", "anisotropic"}};
        // These change what a mesh shows, need what families don't give, or write files.
        static const std::string others = " debug use_kordo process_2d_topology discard_input_2d_topology "
                                          "discard_input_topology correct_surface_intersections "
                                          "hyperpatch_processing allow_patch_independent manifold_geometry "
                                          "force_bad_surface_element_removal respect_geometry "
                                          "optimise_meshflow preserve_manifoldness generate_rectangle_triangles ";
        if (!draws_options || d.chance(0.5))
            return;
        // One or two draws. A name that is set already is dropped and not drawn again, so a trial
        // may end up with fewer.
        for (int i = 1 + d.one_of(2); i > 0; i--)
            if (const auto &[name, value] = usual[d.one_of(static_cast<int>(usual.size()))]; !has(name))
                set(name, value);
        std::vector<readme_option> switches = read_options();
        // What stays is a plain yes or no switch that is neither listed above nor set. The spaces
        // around the name make it match whole words: "topology" would not be found within
        // "process_2d_topology".
        std::erase_if(switches, [&](const readme_option &o) {
            return o.values != "yes, no" || others.find(" " + o.name + " ") != others.npos || has(o.name);
        });
        if (!switches.empty() && d.chance(0.3)) {
            // The opposite of the preset, since setting the preset itself would try nothing.
            const readme_option &o = switches[d.one_of(static_cast<int>(switches.size()))];
            set(o.name, o.preset == "yes" ? "no" : "yes");
        }
    }

    void play() // makes the mesh and judges it
    {
        // Holds the context until `play` returns, so the sessions and meshes below all live within
        // it.
        const context_owner on;
        orvel_context *context = on.context;
        orvel_context_set_banner(context, 0);
        // `listen` gets this trial as its data, so the trial must not move while the context is in
        // use.
        orvel_context_set_message_callback(context, listen, this);
        orvel_cad *cad = input ? nullptr : m.hand_over(context, d);
        orvel_mesh *mesh = input ? input(context) : nullptr;
        // A second round takes place only for `remesh`, and only if the first left no fault.
        for (int rounds = then == remesh ? 2 : 1; rounds > 0 && faults.empty(); rounds--) {
            orvel_veldra_session *session = orvel_veldra_session_new(context);
            // In the second round `mesh` is the copy of the first result, so the CAD is used in
            // the first round alone.
            if (mesh)
                orvel_veldra_set_mesh(session, mesh);
            else
                orvel_veldra_set_cad(session, cad);
            // The settings of the run come first and those of the trial after them, in the order
            // they were set.
            std::vector<std::pair<std::string, std::string>> all = {
                {"max_number_of_threads", "1"},
                {"max_size", in_units(size)},
                {"physical_size_mode", size_maps.empty() ? "global" : "local"},
                {"global_physical_size", in_units(size)},
                {"updatable_meshing_mode", then == update ? "yes" : "no"}};
            all.insert(all.end(), options.begin(), options.end());
            for (const auto &[name, value] : all)
                orvel_veldra_set_param(session, name.c_str(), value.c_str());
            for (const auto &[type, function] : size_maps)
                orvel_veldra_set_sizemap(session, orvel_sizemap_new(cad, type, function, size_data));
            const std::clock_t start = std::clock();
            int status = orvel_veldra_compute_mesh(session);
            // The new size is stored in the trial before judging, as the mesh judged below is the
            // updated one.
            if (then == update && status >= 0) {
                size *= d.between(0.6, 1.5);
                // The size map reads this through its data pointer while the mesh is updated, so
                // it must live until that call is over.
                double given = size * m.where.unit;
                const auto answer = [](const double *, double *wanted, void *data) {
                    return *wanted = *static_cast<double *>(data), 0;
                };
                // The plus turns the lambda, which captures nothing, into a plain function pointer
                // that can be cast.
                orvel_veldra_update_sizemap(session, orvel_sizemap_new(cad, 7, (orvel_any_fn) + answer, &given));
                status = orvel_veldra_update_mesh(session, 0);
            }
            seconds += static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
            if (orvel_veldra_get_mesh(session, &mesh) == 0 && mesh) {
                // With MESH set in the environment the mesh is written under that name before it
                // is judged, which helps to look at a failure.
                if (const char *name = std::getenv("MESH"))
                    orvel_mesh_write_mesh(mesh, name);
                // Both judges need the session alive: one asks it for crossings, the other for
                // places on faces.
                judge(mesh_data(session, mesh, m.where), status);
                judge_places(session, cad, mesh);
                // The session that gave the mesh is deleted below, and the next round starts from
                // this copy.
                mesh = orvel_mesh_new_in_memory_copy(mesh);
            } else
                fault("no mesh, status %d", status);
            orvel_veldra_session_delete(session);
            // Changed only if another round may follow; the second mesh then has elements 0.7 to
            // 1.3 times as large.
            size *= rounds > 1 ? d.between(0.7, 1.3) : 1;
        }
        orvel_cad_delete(cad);
        // Comes after all rounds, so a refusal also excuses a missing mesh.
        if (may_refuse && !said.empty())
            faults.clear();
    }

  private:
    static int listen(orvel_message *message, void *data)
    {
        trial &t = *static_cast<trial *>(data);
        // Messages with this number are left out of `said` and `told`; otherwise mere progress
        // would count as a refusal for `may_refuse`.
        constexpr int32_t progress = 3009001;
        const char *text = "";
        // With no count and no ids set, a message without integers inserts an empty range.
        int32_t number = 0, count = 0;
        const int32_t *ids = nullptr;
        orvel_message_get_text(message, &text);
        orvel_message_get_number(message, &number);
        orvel_message_get_integer_data(message, &ids, &count);
        if (number != progress) {
            t.said += text;
            t.told.insert(ids, ids + count);
        }
        return 0;
    }
    void judge(const mesh_data &mesh, int status)
    {
        // Runs before the return for special trials, for which it is nearly the whole judgement.
        if (also)
            also(mesh);
        if (mesh.triangles == static_cast<int>(mesh.elements.size())) { // nobody looks for crossings among quadrangles
            const std::set<int> crossing = mesh.crossing();
            // Found here but not told by the session. The reverse, told but not found, is no
            // fault.
            const auto untold =
                std::count_if(crossing.begin(), crossing.end(), [&](int i) { return !mesh.told_crossing.count(i); });
            // With 4 crossing triangles, all told, a trial passes if `may_cross` is set; with one
            // of them untold it fails either way.
            if (untold > 0 || (!crossing.empty() && !may_cross))
                fault("%zu triangles cross, %ld untold", crossing.size(), untold);
        }
        if (is_special)
            return;
        if (status != 0)
            fault("status %d", status);
        judge_faces(mesh);
        judge_sides(mesh);
        for (const model::period &p : m.periods)
            judge_period(mesh, p);
    }

    static constexpr double least_tolerance = 0.04; // of areas and lengths, beside what coarse elements cut off

    void judge_faces(const mesh_data &mesh)
    {
        const double extent = m.extent();
        for (int i = 1; i <= static_cast<int>(m.faces.size()); i++) {
            // Faces are tagged by their place in the model, from 1.
            const moments made = mesh.of_tag(i), truth = m.truth(i);
            // For an area of 2 and a loss of 0.01 this is 0.08 + 0.01 = 0.09.
            const double tolerance = least_tolerance * truth.area + m.loss(i, size, truth.area);
            // Written as a negated comparison so that a NaN is a fault too. The second test is for
            // faces of the right area: one that is turned over keeps its area, but its summed
            // normal changes sign.
            if (!(std::fabs(made.area - truth.area) <= tolerance))
                fault("face %d has %.4g of its area", i, made.area / truth.area);
            else if (!(length(made.normal - truth.normal) <= 2 * tolerance &&
                       std::fabs(made.flux - truth.flux) <= 2 * tolerance * extent))
                fault("face %d is turned or bent", i);
        }
        // Vertices are taken from the sides and not from the vertex list, so one that no element
        // uses doesn't disturb the count.
        std::set<int32_t> used;
        for (const auto &[side, _] : mesh.sides)
            used.insert({side.first, side.second});
        // Vertices less sides plus elements: a tetrahedron has 4 - 6 + 4 = 2.
        const int euler = static_cast<int>(used.size()) - static_cast<int>(mesh.sides.size()) +
                          static_cast<int>(mesh.elements.size());
        if (euler != m.euler())
            fault("Euler number %d for %d", euler, m.euler());
    }

    void judge_sides(const mesh_data &mesh)
    {
        // Grouping by the number of elements needs no tags, so this works for a mesh that was
        // meshed again as well.
        std::map<int, double> made, truth, loss; // the length of the sides with so many elements
        double longest = 0;
        for (const auto &[side, elements] : mesh.sides) {
            made[elements] += mesh.length_of(side);
            longest = std::max(longest, mesh.length_of(side));
        }
        std::map<int32_t, double> of_curve;
        for (const mesh_data::element &e : mesh.edges)
            of_curve[e.tag] += mesh.length_of({e.corners[0], e.corners[1]});
        for (int i = 1; i <= static_cast<int>(m.curves.size()); i++) {
            const shared_curve &c = m.curves[i - 1];
            // A pole is a point and adds no length, but the other curves with as many uses still
            // count.
            truth[c.uses] += c.is_pole ? 0 : c.length;
            loss[c.uses] += c.is_pole ? 0 : c.length * c.loss(size);
            // Checking single edges needs the tags handed over and a mesh made from the CAD; poles
            // and seams are left to the sums.
            if (m.how.tags && then != remesh && !c.is_pole && !c.seams &&
                !(std::fabs(of_curve[i] / c.length - 1) <= least_tolerance + c.loss(size)))
                fault("edge %d has %.4g of its length", i, of_curve[i] / c.length);
        }
        // Two is missing because sides within a face have two elements as well, so their length
        // says nothing of curves. Where the model has no curve with n uses, the tolerance is zero
        // and a single such side is a fault: a closed model allows no border at all.
        for (const int n : {1, 3, 4, 5})
            if (!(std::fabs(made[n] - truth[n]) <= least_tolerance * truth[n] + loss[n]))
                fault("sides with %d elements are %.4g long for %.4g", n, made[n], truth[n]);
        // With size maps `size` is not what was asked for, so there is no limit to compare with.
        if (longest > 2.5 * size && size_maps.empty())
            fault("a side is %.3g sizes long", longest / size);
    }

    void judge_period(const mesh_data &mesh, const model::period &p)
    {
        const double margin = 1e-4 * m.extent();
        // Sets, because neighbouring elements share their vertices.
        std::set<int32_t> first, second;
        for (const mesh_data::element &e : mesh.elements)
            if (e.tag == p.first || e.tag == p.second)
                (e.tag == p.first ? first : second).insert(e.corners.begin(), e.corners.end());
        const auto has_image = [&](int32_t v) {
            const vec3 image = mesh.vertices[v] + p.shift;
            return std::any_of(second.begin(), second.end(),
                               [&](int32_t w) { return length(image - mesh.vertices[w]) < margin; });
        };
        // Images are sought in one direction; the equal numbers stand in for the other.
        if (first.size() != second.size() || !std::all_of(first.begin(), first.end(), has_image))
            fault("face %d is not the image of face %d", p.second, p.first);
    }

    // Vertices, and the nodes of curved elements, lie where the mesher says.
    void judge_places(orvel_veldra_session *session, orvel_cad *cad, orvel_mesh *mesh)
    {
        // In the units of the CAD, as the coordinates compared here come straight from the
        // library.
        const double margin = 1e-4 * m.extent() * m.where.unit;
        int32_t vertices = 0, off = 0;
        orvel_mesh_get_vertex_count(mesh, &vertices);
        // A mesh that was meshed again, or was the input, has no CAD to compare with, and the loop
        // doesn't start.
        for (int32_t i = 1; i <= vertices && then != remesh && cad; i++) {
            uint32_t uid = 0, exact = 0;
            double uv[2];
            vec3 there, x;
            orvel_cad_face *face = nullptr;
            // Vertices without a place on a face, or whose place is not marked exact, are passed
            // over.
            if (orvel_veldra_get_vertex_location_on_face(session, i, 1, &uid, uv, &exact) != 0 || exact != 1 ||
                orvel_cad_get_face(cad, static_cast<int32_t>(uid), &face) != 0)
                continue;
            orvel_cad_face_surface(face, uv, there.data(), nullptr, nullptr, nullptr, nullptr, nullptr);
            orvel_mesh_get_vertex_coordinates(mesh, i, x.data());
            // Negated so that a NaN counts as off.
            off += !(length(x - there) <= margin);
        }
        if (off)
            fault("%d vertices lie elsewhere than the mesher says", off);
    }
};
