/*
 * Measures a finished surface mesh through the getters of the core library and compares it with
 * what is known of its model. Elements are first copied into one form for triangles and
 * quadrangles, straight or curved. One pass over them gathers area, angles, distances and the uses
 * of every side; a second pass over the sides finds free, multiple and badly oriented edges and
 * the lengths. Faults of structure become text at once, while the other numbers are judged against
 * the model afterwards. Smaller helpers give the share of sides within a range of lengths, the
 * ends of mesh edges and all numbers in a flat list.
 */
#include "support/mesh_check.h"

#include <algorithm>
#include <array>
#include <map>
#include <set>
#include <sstream>

namespace
{

// A triangle leaves v[3] at 0, which is no valid vertex number. A tag from 1 on picks a surface of
// the model.
struct element {
    int corners;
    int32_t v[4];
    int32_t tag;
    int32_t nodes[5]; // of a curved element: on each side, then in the middle of a quadrangle
    int node_count;
};

std::vector<element> elements_of(orvel_mesh *mesh)
{
    std::vector<element> all;
    // Only these two types count as curved; with any other the node count is 0 and the extra
    // vertices are ignored.
    constexpr int32_t curved_triangle = 2003, curved_quadrangle = 3005;
    int32_t triangles = 0, quadrangles = 0, type = 0;
    orvel_mesh_get_triangle_count(mesh, &triangles);
    orvel_mesh_get_quadrangle_count(mesh, &quadrangles);
    for (int32_t i = 1; i <= triangles; i++) {
        element e{3, {}, 0, {}, 0};
        orvel_mesh_get_triangle_vertices(mesh, i, e.v);
        orvel_mesh_get_triangle_tag(mesh, i, &e.tag);
        orvel_mesh_get_triangle_extra_vertices(mesh, i, &type, e.nodes);
        e.node_count = type == curved_triangle ? 3 : 0;
        all.push_back(e);
    }
    for (int32_t i = 1; i <= quadrangles; i++) {
        element e{4, {}, 0, {}, 0};
        orvel_mesh_get_quadrangle_vertices(mesh, i, e.v);
        orvel_mesh_get_quadrangle_tag(mesh, i, &e.tag);
        orvel_mesh_get_quadrangle_extra_vertices(mesh, i, &type, e.nodes);
        e.node_count = type == curved_quadrangle ? 5 : 0;
        all.push_back(e);
    }
    return all;
}

vec3 position(orvel_mesh *mesh, int32_t vertex)
{
    vec3 p;
    orvel_mesh_get_vertex_coordinates(mesh, vertex, p.data());
    return p;
}

// Whether an element's normal points against that of its face. One that spans much of the surface's bend has no side.
bool is_inverted(const cad_model &model, const element &e, const vec3 &normal, const vec3 *p)
{
    // The caller must have checked that the tag is within the surfaces, as is done by `on_model`.
    const model_surface &surface = model.surfaces[static_cast<size_t>(e.tag - 1)];
    vec3 outwards;
    for (int k = 0; k < e.corners; k++) {
        const vec3 n = surface.normal(p[k]), next = surface.normal(p[(k + 1) % e.corners]);
        // Neighbouring corners whose surface normals are 60 degrees or more apart (cosine 0.5)
        // make the element too coarse to judge. The negated test also catches normals that are
        // zero or not a number.
        if (!(dot(n, next) > 0.5 * length(n) * length(next)))
            return false;
        outwards += n;
    }
    int32_t orientation = 1;
    orvel_cad_face *face = nullptr;
    orvel_cad_get_face(model.cad, e.tag, &face);
    orvel_cad_face_get_orientation(face, &orientation);
    // Counts only what is more than 120 degrees off the summed normal, seen in the orientation of
    // the face.
    return orientation * dot(normal, outwards) < -0.5 * length(normal) * length(outwards); // a sliver may stand upright
}

// The nodes of curved elements: on which side each lies, and whether it lies near that.
struct node_table {
    std::map<int32_t, std::pair<int32_t, int32_t>> sides;

    // The first element to bring a node fixes its side, and later ones must name the same two
    // vertices in either order. The node may lie off the middle by at most half the side's length,
    // which leaves room for the bend of a curved side.
    bool take(orvel_mesh *mesh, int32_t node, int32_t a, int32_t b, const vec3 &middle)
    {
        const auto side = std::minmax(a, b);
        return sides.try_emplace(node, side).first->second == std::pair<int32_t, int32_t>(side) &&
               length(position(mesh, node) - middle) <= 0.5 * length(position(mesh, a) - position(mesh, b));
    }
};

double corner_angle(const vec3 &before, const vec3 &at, const vec3 &after)
{
    // The arctangent of sine and cosine stays accurate near 0 and 180 degrees, where an arccosine
    // would lose digits. The answer is in degrees.
    return std::atan2(length(cross(before - at, after - at)), dot(before - at, after - at)) * 57.29577951308232;
}

} // namespace

mesh_facts measure_mesh(orvel_mesh *mesh, const cad_model *model, std::string &faults)
{
    mesh_facts facts;
    std::ostringstream out;
    int32_t vertex_count = 0;
    orvel_mesh_get_vertex_count(mesh, &vertex_count);
    // Indexed by vertex number from 1: 0 for unused, 1 for a corner, 2 for a node of a curved
    // element.
    std::vector<char> used(static_cast<size_t>(vertex_count) + 1);
    std::map<std::pair<int32_t, int32_t>, std::array<int, 2>> sides; // uses of an edge in both directions
    std::set<std::array<int32_t, 4>> seen;
    node_table nodes;
    double deviation = 0;
    int corners = 0;
    facts.min_length = 1e300;
    for (const element &e : elements_of(mesh)) {
        (e.corners == 3 ? facts.triangles : facts.quadrangles)++;
        bool sound = true;
        for (int k = 0; k < e.corners; k++) {
            sound &= e.v[k] >= 1 && e.v[k] <= vertex_count;
            for (int l = 0; l < k; l++)
                sound &= e.v[k] != e.v[l];
        }
        // Sorted, so the same vertices in another order or sense are a duplicate too. The 0 of a
        // triangle keeps it apart from every quadrangle.
        std::array<int32_t, 4> key = {e.v[0], e.v[1], e.v[2], e.corners == 4 ? e.v[3] : 0};
        std::sort(key.begin(), key.end());
        if (!sound || !seen.insert(key).second) {
            out << (sound ? "duplicate" : "broken") << " element " << e.v[0] << " " << e.v[1] << " " << e.v[2] << "\n";
            // Left out before its coordinates are read, as its vertex numbers may be out of range.
            // It adds nothing to sides, area or angles, though it is in the count of elements.
            continue;
        }
        vec3 p[4];
        const bool on_model = model && e.tag >= 1 && e.tag <= static_cast<int32_t>(model->surfaces.size());
        for (int k = 0; k < e.corners; k++) {
            p[k] = position(mesh, e.v[k]);
            used[static_cast<size_t>(e.v[k])] = 1;
            const int32_t a = e.v[k], b = e.v[(k + 1) % e.corners];
            // The key has the lower number first and the index keeps the direction: a side run
            // from 7 to 3 counts at {3, 7} in place 1.
            sides[{std::min(a, b), std::max(a, b)}][a < b ? 0 : 1]++;
            if (on_model)
                facts.distance =
                    std::max(facts.distance, model->surfaces[static_cast<size_t>(e.tag - 1)].distance(p[k]));
        }
        for (int k = 0; k < e.node_count; k++) {
            // Node k lies between corners k and k + 1. The fifth one of a quadrangle is its
            // middle: it is filed under the diagonal from corner 0 to 2 and compared with the mean
            // of all four corners.
            const int next = (k + 1) % e.corners, a = k < e.corners ? k : 0, b = k < e.corners ? next : 2;
            const vec3 middle = k < e.corners ? 0.5 * (p[a] + p[b]) : 0.25 * (p[0] + p[1] + p[2] + p[3]);
            if (e.nodes[k] < 1 || e.nodes[k] > vertex_count || !nodes.take(mesh, e.nodes[k], e.v[a], e.v[b], middle)) {
                out << "node " << e.nodes[k] << " between " << e.v[a] << " and " << e.v[b] << "\n";
                continue;
            }
            used[static_cast<size_t>(e.nodes[k])] = 2;
            if (on_model)
                facts.distance =
                    std::max(facts.distance,
                             model->surfaces[static_cast<size_t>(e.tag - 1)].distance(position(mesh, e.nodes[k])));
        }
        // The cross product of the diagonals is twice the area of a flat quadrangle, as that of
        // two sides is for a triangle: the unit square gives 2, halved below to 1. For a warped
        // one it is the area seen along this normal.
        const vec3 normal = e.corners == 3 ? cross(p[1] - p[0], p[2] - p[0]) : cross(p[2] - p[0], p[3] - p[1]);
        facts.area += 0.5 * length(normal);
        facts.inverted += on_model && is_inverted(*model, e, normal, p);
        for (int k = 0; k < e.corners; k++) {
            const double angle = corner_angle(p[(k + e.corners - 1) % e.corners], p[k], p[(k + 1) % e.corners]);
            facts.min_angle = std::min(facts.min_angle, angle);
            facts.max_angle = std::max(facts.max_angle, angle);
            // Measured from the ideal corner, 60 degrees in a triangle and 90 in a quadrangle.
            deviation += std::abs(angle - (e.corners == 3 ? 60 : 90));
            corners++;
        }
    }
    for (const auto &[edge, uses] : sides) {
        const int all = uses[0] + uses[1];
        // Two elements of the same sense run their common side in opposite directions, so two uses
        // must be one each way. Sides with one use, or more than two, aren't judged for
        // orientation.
        facts.free_edges += all == 1;
        facts.multiple_edges += all > 2;
        facts.badly_oriented += all == 2 && uses[0] != 1;
        const double l = length(position(mesh, edge.first) - position(mesh, edge.second));
        facts.min_length = std::min(facts.min_length, l);
        facts.max_length = std::max(facts.max_length, l);
    }
    // Vertices that belong to mesh edges without any element, such as those of wires, are in use
    // as well.
    std::vector<char> on_wire(used.size());
    int32_t edge_count = 0, ends[2], type = 0, node[5] = {};
    orvel_mesh_get_edge_count(mesh, &edge_count);
    for (int32_t i = 1; i <= edge_count; i++) {
        if (orvel_mesh_get_edge_vertices(mesh, i, ends) == 0)
            for (int32_t v : ends)
                on_wire[static_cast<size_t>(v)] = 1;
        orvel_mesh_get_edge_extra_vertices(mesh, i, &type, node); // none: the last one again
        // With no node read, this marks place 0, which the loop over vertices never visits.
        on_wire[static_cast<size_t>(node[0])] = 1;
    }
    for (int32_t v = 1; v <= vertex_count; v++)
        if (!used[static_cast<size_t>(v)] && !on_wire[static_cast<size_t>(v)])
            out << "vertex " << v << " is used by nothing\n";
    facts.edges = static_cast<int>(sides.size());
    // Corners alone count as vertices; nodes are counted apart, so vertices, sides and elements
    // together describe the straight mesh.
    facts.vertices = static_cast<int>(std::count(used.begin(), used.end(), 1));
    facts.nodes = static_cast<int>(std::count(used.begin(), used.end(), 2));
    facts.mean_deviation = corners ? deviation / corners : 0;
    faults = out.str();
    return facts;
}

std::string check_mesh(orvel_mesh *mesh, const cad_model &model, double relative, double tolerance)
{
    std::string faults;
    if (!mesh)
        return "no mesh";
    const mesh_facts facts = measure_mesh(mesh, &model, faults);
    std::ostringstream out;
    out << faults;
    // Without surfaces there is nothing to compare with, so only the faults of structure are
    // answered.
    if (model.surfaces.empty())
        return out.str();
    if (facts.triangles + facts.quadrangles == 0)
        out << "no elements\n";
    if (facts.euler() != model.euler)
        out << "Euler characteristic " << facts.euler() << ", not " << model.euler << "\n";
    if (model.closed && facts.free_edges)
        out << facts.free_edges << " free edges in a closed model\n";
    if (!model.closed && !facts.free_edges)
        out << "no free edge in an open model\n";
    if (model.manifold && facts.multiple_edges)
        out << facts.multiple_edges << " edges of three elements and more\n";
    if (facts.badly_oriented)
        out << facts.badly_oriented << " edges between elements of opposite orientation\n";
    if (facts.inverted)
        out << facts.inverted << " elements turned over\n";
    // Written as a negation so that an area that is not a number is reported as well; the same
    // goes for the distance below.
    if (!(std::abs(facts.area - model.area) <= relative * model.area))
        out << "area " << facts.area << ", not " << model.area << "\n";
    if (!(facts.distance <= tolerance * model.diagonal))
        out << "a vertex lies " << facts.distance << " from its surface\n";
    return out.str();
}

double lengths_within(orvel_mesh *mesh, const length_measure &measure, double low, double high)
{
    std::set<std::pair<int32_t, int32_t>> sides;
    for (const element &e : elements_of(mesh))
        for (int k = 0; k < e.corners; k++)
            sides.insert(std::minmax(e.v[k], e.v[(k + 1) % e.corners]));
    int within = 0;
    for (const auto &[a, b] : sides) {
        const double l = measure(position(mesh, a), position(mesh, b));
        within += l >= low && l <= high;
    }
    // A share from 0 to 1; a mesh without elements gives 0.
    return sides.empty() ? 0 : static_cast<double>(within) / static_cast<double>(sides.size());
}

double lengths_within(orvel_mesh *mesh, double low, double high)
{
    return lengths_within(
        mesh, [](const vec3 &from, const vec3 &to) { return length(to - from); }, low, high);
}

std::vector<std::array<vec3, 2>> mesh_edge_ends(orvel_mesh *mesh)
{
    int32_t count = 0, ends[2] = {};
    orvel_mesh_get_edge_count(mesh, &count);
    std::vector<std::array<vec3, 2>> edges(static_cast<size_t>(count));
    // Stops at the first edge that can't be read; the entries from there on keep their initial
    // points.
    for (int32_t i = 1; i <= count && orvel_mesh_get_edge_vertices(mesh, i, ends) == 0; i++)
        for (size_t k = 0; k < 2; k++)
            orvel_mesh_get_vertex_coordinates(mesh, ends[k], edges[static_cast<size_t>(i) - 1][k].data());
    return edges;
}

std::vector<double> mesh_numbers(orvel_mesh *mesh)
{
    // Coordinates first, then the corners of triangles and of quadrangles, so two meshes can be
    // compared as plain lists. Vertex numbers of 32 bits fit a double exactly.
    std::vector<double> all;
    int32_t vertices = 0, triangles = 0, quadrangles = 0, v[4];
    orvel_mesh_get_vertex_count(mesh, &vertices);
    orvel_mesh_get_triangle_count(mesh, &triangles);
    orvel_mesh_get_quadrangle_count(mesh, &quadrangles);
    for (int32_t i = 1; i <= vertices; i++) {
        vec3 p;
        orvel_mesh_get_vertex_coordinates(mesh, i, p.data());
        all.insert(all.end(), {p.x, p.y, p.z});
    }
    for (int32_t i = 1; i <= triangles && orvel_mesh_get_triangle_vertices(mesh, i, v) == 0; i++)
        all.insert(all.end(), v, v + 3);
    for (int32_t i = 1; i <= quadrangles && orvel_mesh_get_quadrangle_vertices(mesh, i, v) == 0; i++)
        all.insert(all.end(), v, v + 4);
    return all;
}
