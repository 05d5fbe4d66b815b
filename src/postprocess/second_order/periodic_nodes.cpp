// Second-order nodes of periodic elements: those that are images of each other get one periodic id, and are put where
// the first of them lies. Their surfaces may have parameters of their own, so the way goes through space.

#include "foundation/geometry.h"
#include "foundation/surface_inverse.h"
#include "postprocess/operators/vertex_move.h"
#include "postprocess/passes.h"
#include "postprocess/second_order/second_order.h"
#include "run/smesh_export.h"

constexpr int most_steps = 20;       // of a projection
constexpr double same_place = 1e-12; // of the diagonal of the mesh
constexpr double least_sine = 1e-8;  // between two sides that shall span a plane

// ---- From an element to its image ----

// Both run through the same periodic ids, from another corner or the other way round. In a mesh that is one element
// wide several ways fit: then the sides tell, which most images have in common.
bool smesh_match_corners(const smesh &mesh, const smesh_element &element, const smesh_element &image, int (&corners)[4])
{
    const int n = element.corner_count;
    double least = INFINITY;
    if (image.corner_count != n)
        return false;
    for (const int sense : {1, n - 1})
        for (int start = 0; start < n; start++) {
            int found[4] = {0, 0, 0, 0};
            bool fits = true;
            double misfit = 0;
            for (int k = 0; k < n; k++) {
                found[k] = (start + k * sense) % n;
                fits = fits &&
                       mesh.vertex(element.corners[k]).periodic_id == mesh.vertex(image.corners[found[k]]).periodic_id;
            }
            for (int k = 0; fits && k < n; k++) {
                const auto side = [&mesh](const smesh_element &e, int from, int to) {
                    return mesh.vertex(e.corners[to]).xyz - mesh.vertex(e.corners[from]).xyz;
                };
                const int next = element.next(k);
                misfit += length2(side(element, k, next) - side(image, found[k], found[next]));
            }
            if (fits && misfit < least) {
                least = misfit;
                std::copy_n(found, 4, corners);
            }
        }
    return least < INFINITY;
}

// The directions of two sides and of the normal, as the columns of a matrix.
static bool find_frame(const vec3 &origin, const vec3 &first, const vec3 &second, double (&frame)[9])
{
    const vec3 a = first - origin, b = second - origin, normal = cross(a, b);
    if (!(length(normal) > least_sine * length(a) * length(b)))
        return false;
    const vec3 columns[3] = {a / length(a), b / length(b), normal / length(normal)};
    for (int row = 0; row < 3; row++)
        for (int k = 0; k < 3; k++)
            frame[3 * row + k] = columns[k][row];
    return true;
}

bool mpp_periodic_map_point(const smesh &mesh, const smesh_element &element, const smesh_element &image,
                            const int (&corners)[4], const vec3 &point, vec3 &mapped)
{
    vec3 from[3], to[3], along;
    for (int k = 0; k < 3; k++) {
        from[k] = mesh.vertex(element.corners[k]).xyz;
        to[k] = mesh.vertex(image.corners[corners[k]]).xyz;
    }
    double source[9], target[9];
    if (!find_frame(from[0], from[1], from[2], source) || !find_frame(to[0], to[1], to[2], target) ||
        solve3x3(source, point - from[0], along) == 0)
        return false;
    mapped = to[0];
    for (int row = 0; row < 3; row++)
        mapped[row] += target[3 * row] * along.x + target[3 * row + 1] * along.y + target[3 * row + 2] * along.z;
    return true;
}

int mpp_put_on_face(const smesh &mesh, orvel_cad_face *face, const vec3 &point, vec2 &uv, vec3 &xyz)
{
    const double tolerance = same_place * mesh.diagonal;
    const vec2 start = uv;
    surface_projection search;
    search.near[0] = &start;
    search.max_steps = most_steps;
    return surface_newton_project(face, point, uv, xyz, tolerance * tolerance, &search);
}

// ---- Periodic ids ----

namespace
{

// Nodes that are images of each other, as trees: each node names one nearer to the root of its set, which names itself.
// 0 stands for a vertex that is no periodic node. A node on the axis of a rotation is its own image.
struct node_sets {
    buffer<int> parents;

    int root(int node)
    {
        if (!parents[node])
            parents[node] = node;
        while (parents[node] != node)
            node = parents[node] = parents[parents[node]];
        return node;
    }
    void join(int a, int b)
    {
        if (!a || !b)
            return;
        const int first = root(a), second = root(b);
        parents[std::max(first, second)] = std::min(first, second);
    }
};

} // namespace

// Visits every pair of periodic images among live elements once, with the corners that belong together.
template <class function> static int for_each_image(smesh &mesh, function visit)
{
    for (int i = 1; i <= mesh.elements.count; i++) {
        if (!is_live(mesh.element(i)) || !mesh.element(i).periodic_id)
            continue;
        for (const int j : multimap_items(mesh.element_images, mesh.element(i).periodic_id)) {
            int corners[4];
            if (j > i && is_live(mesh.element(j)) &&
                smesh_match_corners(mesh, mesh.element(i), mesh.element(j), corners))
                TRY(visit(mesh.element(i), mesh.element(j), corners));
        }
    }
    return status_ok;
}

// The place of the node in the image of an element that is the image of its node k.
static int image_of_node(const smesh_element &image, const int (&corners)[4], int k)
{
    const int n = image.corner_count;
    if (k == n)
        return n;
    const int from = corners[k], to = corners[k + 1 == n ? 0 : k + 1];
    return image.next(from) == to ? from : to;
}

int mpp_quadratic_number_periodic_nodes(smesh &mesh)
{
    node_sets sets;
    TRY(sets.parents.resize(mesh.vertices.count + 1));
    TRY(for_each_image(mesh, [&](const smesh_element &element, const smesh_element &image, const int(&corners)[4]) {
        for (int k = 0; k < (element.corner_count == 3 ? 3 : 5); k++)
            sets.join(mesh.nodes(element)[k], mesh.nodes(image)[image_of_node(image, corners, k)]);
        return status_ok;
    }));
    // Curves may be periodic where their faces are not.
    for (int i = 1; i <= mesh.edges.count; i++) {
        if (!is_live(mesh.edge(i)) || !mesh.edge(i).periodic_id)
            continue;
        const int *ends = mesh.edge(i).vertices;
        const int node = smesh_find_edge_mid_node(mesh, ends[0], ends[1]);
        for (const int j : multimap_items(mesh.edge_images, mesh.edge(i).periodic_id))
            if (j > i && is_live(mesh.edge(j)))
                sets.join(node, smesh_find_edge_mid_node(mesh, mesh.edge(j).vertices[0], mesh.edge(j).vertices[1]));
    }
    for (int i = 1; i <= mesh.vertices.count; i++) {
        if (!sets.parents[i])
            continue;
        const int root = sets.root(i); // the first node of its set
        mesh.vertex(i).periodic_id = root == i ? ++mesh.largest_vertex_id : mesh.vertex(root).periodic_id;
    }
    return status_ok;
}

// ---- Places ----

static bool lies_on_one_face(const smesh &mesh, int node)
{
    const smesh_vertex &vertex = mesh.vertex(node);
    return vertex.supports.count == 1 && mesh.support(vertex, 0).kind == smesh_support_face;
}

int mpp_quadratic_place_periodic_nodes(smesh &mesh)
{
    buffer<char> placed; // nodes that stay
    TRY(placed.resize(mesh.vertices.count + 1));
    return for_each_image(mesh, [&](const smesh_element &element, const smesh_element &image, const int(&corners)[4]) {
        for (int k = 0; k < (element.corner_count == 3 ? 3 : 5); k++) {
            const int node = mesh.nodes(element)[k], other = mesh.nodes(image)[image_of_node(image, corners, k)];
            vec3 target;
            if (placed[other] || !lies_on_one_face(mesh, node) || !lies_on_one_face(mesh, other) ||
                !mpp_periodic_map_point(mesh, element, image, corners, mesh.vertex(node).xyz, target))
                continue;
            placed[node] = placed[other] = 1;
            const smesh_vertex_support &support = mesh.support(mesh.vertex(other), 0);
            vec2 uv = support.uv;
            vec3 xyz;
            TRY(mpp_put_on_face(mesh, support.face(), target, uv, xyz));
            TRY(smesh_vertex_set_position(mesh, other, uv, xyz));
        }
        return status_ok;
    });
}
